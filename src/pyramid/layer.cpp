// The sizes of layer states, and their initialisers. These take a kernel up to its middle tap, mirror that, and scale
// it: float taps to a sum of 1, integer taps to a sum of about 2^13, or 2^12 for 16-bit images going down.

#include "pyramid/layer.h"

#include "frame/entry.h"
#include "pyramid/levels.h"
#include "qorcv/pyramid.h"

#include <cfloat>

namespace qor::pyramid {
namespace {

// Answers how many bytes a layer's state and buffer take, and fills the state from the caller's
// kernel. A caller asks for the size, provides the memory, then initialises with the same region,
// kernel size and rate. The initialiser works the size out again and keeps it in the header, where
// `Layer::room` later finds the end of the state. Down and up each choose a rule for normalising
// taps and hand it to `build`, which alone writes to the state.
template<class T>
using TapOf = std::conditional_t<std::is_same_v<T, float>, float, int16_t>;

// ---- Sizes. These numbers are part of the interface: they stay as they are, whatever the runs need.

template<class Size>
bool isHuge(Size size) // the formulas would overflow even `Bytes`
{
    // Multiplied as `Bytes`, since the product may not fit the type of the sides.
    return Bytes(size.width) * size.height >= tooLarge;
}

// Small regions have a formula of their own, without levels; others add one `Size` for each level
// below. For 640x480 gray bytes, 5 taps and rate 2 that is 631310 bytes plus ten sizes, from
// 320x240 down to 1x1.
template<class T, int channels, class Size>
Bytes downStateBytes(Size size, Bytes k, float rate)
{
    if (isHuge(size)) return tooLarge;
    constexpr bool isFloat = std::is_same_v<T, float>, isLong = std::is_same_v<Size, QoriRegionSizeL>;
    constexpr int perEdge = (isFloat ? 8 : 2 * sizeof(T)) * channels;
    const Bytes w = size.width, h = size.height, r = k / 2;
    const Bytes common = perEdge * k * (k + r) + k * int(sizeof(TapOf<T>));
    if (isSmall(size, ptrdiff_t(k))) {
        const Bytes row = roundedUp(channels * w, isFloat ? 4 : 8);
        return common + 4 * (k + h) * (k + row) + 4 * channels * std::max(row, h) + k * (4 * row + 72)
               + (isLong ? 280 : 272);
    }
    // Each side counts as at least twice the kernel: with 5 taps, 7 rows enter as 10.
    const Bytes values = channels * std::max(w, 2 * k), row = roundedUp(values, 4), rows = std::max(h, 2 * k);
    const Bytes image = sizeof(T) == 1 ? 2 * roundedUp(values, 8) * rows : 4 * row * rows;
    const Bytes bytes = common + image + 4 * std::max(row, rows) + k * (4 * row + (isFloat ? 192 : 176) - perEdge)
                        + (isFloat ? 112 * r + (isLong ? 440 : 424) : 96 * r + 408);
    // At a rate barely above 1 a level may lose a single pixel, so counting can take nearly as
    // many rounds as the longer side has pixels. This limit on the bytes bounds that side first.
    if (bytes > std::numeric_limits<IntOf<Size>>::max()) return tooLarge; // before the levels are counted
    return bytes + Bytes(sizeof(Size)) * levelsBelow(size, rate);
}

template<class T, int channels, class Size>
Bytes upStateBytes(Size size, Bytes k)
{
    if (isHuge(size)) return tooLarge;
    // The region grows by the radius at every edge: 4x4 with 3 taps has an area of 36 and a line
    // of 6, hence 808 bytes for one float channel.
    const Bytes area = (size.width + k - 1) * (size.height + k - 1), line = std::max(size.width, size.height) + k - 1;
    if constexpr (std::is_same_v<T, float>)
        return channels * (12 * area + 8 * line) + 8 * k + (std::is_same_v<Size, QoriRegionSizeL> ? 320 : 304);
    else return channels * ((sizeof(T) == 1 ? 10 : 9) * area + 16 * line) + 4 * k + 304;
}

// ---- Taps

// The sum of the symmetric kernel: the centre, then the doubled taps from the outermost on.
template<class Sum, class Tap>
Sum sumOf(const Tap* kernel, ptrdiff_t radius)
{
    // Reads the taps up to the middle only, so the second half of an asymmetric kernel has no
    // influence. 1 4 6 4 1 gives 6 + 2 + 8 = 16.
    Sum sum = kernel[radius];
    for (ptrdiff_t i = 0; i < radius; ++i) sum += 2 * Sum(kernel[i]);
    return sum;
}

// Each of these gives the function that normalises a tap. A kernel whose sum is 0 stays as it is.
auto floatTaps(const float* kernel, ptrdiff_t radius)
{
    // Sums no larger than FLT_MIN count as 0 too, and so does a NaN, for which the comparison
    // fails.
    return [sum = sumOf<float>(kernel, radius)](float tap) { return magnitude(sum) > FLT_MIN ? tap / sum : tap; };
}

template<class T>
auto tapsDown(const TapOf<T>* kernel, ptrdiff_t radius)
{
    if constexpr (std::is_same_v<T, float>) return floatTaps(kernel, radius);
    else
        return [sum = sumOf<int64_t>(kernel, radius)](int tap) {
            // The division cuts towards zero, the shift rounds down. With taps 1 4 6 4 1 the
            // middle becomes 6 * 16384 / 16 = 6144, then 3072 for bytes or 1536 for 16-bit images.
            // The product stays within 32 bits, as a tap has only 16.
            return sum == 0 ? tap : tap * 16384 / sum >> (sizeof(T) == 1 ? 1 : 2);
        };
}

template<class T>
auto tapsUp(const TapOf<T>* kernel, ptrdiff_t radius)
{
    if constexpr (std::is_same_v<T, float>) return floatTaps(kernel, radius);
    else
        return [sum = sumOf<float>(kernel, radius)](int tap) {
            // Rounds to the nearest before halving, unlike `tapsDown`: in the kernel 2 1 2, whose
            // sum is 5, a tap of 2 becomes 6553.6, then 6554 and 3277, where going down yields
            // 3276 for bytes. The shift is the same for both integer types.
            return sum == 0 ? tap : truncated(fma(float(tap) / (0.5f * sum), 8192.0f, 0.5f)) >> 1;
        };
}

template<class Tap>
bool isSymmetric(const Tap* kernel, ptrdiff_t size)
{
    // The middle tap needs no partner, because `checkShape` lets only odd sizes through.
    for (ptrdiff_t i = 0; i < size / 2; ++i)
        if (magnitude(float(kernel[i]) - float(kernel[size - 1 - i])) > FLT_MIN) return false;
    return true;
}

// ---- Checks and initialisers

template<class Size>
QorResult checkShape(Size size, int32_t kernelSize, float rate)
{
    if (isEmpty(size)) return qorResultBadSize;
    if (isBadRate(rate) || kernelSize < 3 || kernelSize % 2 == 0) return qorResultBadArgument;
    return qorResultOk;
}

// Expects a checked kernel size and a block of at least `bytes`. `normalised` has its sum already,
// so it can be applied to one tap after another.
template<class State, class Tap, class Normalised>
QorResult build(State** state, uint8_t* block, int64_t bytes, const Tap* kernel, int32_t size, float rate,
                Normalised normalised)
{
    const ptrdiff_t radius = size / 2;
    if constexpr (std::is_integral_v<Tap>) {
        // Tested before anything is written, so a refusal leaves the block and `*state` untouched.
        // For bytes, the kernel -2 5 -2 has the sum 1 and a middle of 40960, which is refused;
        // going down with 16-bit images it is 20480 and fits.
        auto fits = [&](Tap tap) { return std::in_range<int16_t>(normalised(tap)); };
        if (!std::all_of(kernel, kernel + radius + 1, fits)) return qorResultBadArgument;
    }

    constexpr Tap binomial[] = {1, 4, 6, 4, 1};
    // The ends of both ranges are given, so a kernel of another length is unequal too. 2 8 12 8 2
    // does not count as plain, although it normalises to the same taps.
    const LayerHeader header{bytes, size, rate, std::equal(kernel, kernel + size, binomial, std::end(binomial))};
    // Has to come before `Layer`, which reads the kernel size back from the block to find the
    // places of the taps.
    std::memcpy(block, &header, sizeof header);
    const Layer layer(block);
    for (ptrdiff_t i = 0; i <= radius; ++i) layer.taps[i] = layer.taps[size - 1 - i] = float(normalised(kernel[i]));
    // The 0 makes the number of words even, since `IntegerSmoothing` multiplies them in pairs: 5
    // taps fill three pairs.
    if constexpr (std::is_integral_v<Tap>) *std::copy_n(layer.taps, size, layer.words) = 0;
    *state = reinterpret_cast<State*>(block);
    // The state is complete in either case; the second answer only reports that the mirrored taps
    // differ from the caller's.
    return isSymmetric(kernel, size) ? qorResultOk : qorResultKernelMadeSymmetric;
}

template<class T, int channels, class Size = QoriRegionSize>
QorResult downSizes(Size size, int32_t kernelSize, IntOf<Size>* stateSize, IntOf<Size>* bufferSize, float rate)
{
    if (!stateSize || !bufferSize) return qorResultNullPointer;
    if (const QorResult fault = checkShape(size, kernelSize, rate)) return fault;
    if (const QorResult fault = answerSize(stateSize, downStateBytes<T, channels>(size, kernelSize, rate)))
        return fault;
    // One `Size` for each pixel of the longer side; small regions need no buffer.
    const Bytes sizes = isSmall(size, kernelSize) ? 0 : std::max(size.width, size.height);
    return answerSize(bufferSize, sizes * int(sizeof(Size))); // less than the state, so it fits too
}

template<class T, int channels, class Size = QoriRegionSize>
QorResult initDown(QoriPyramidLayerDownState** state, Size size, const TapOf<T>* kernel, int32_t kernelSize,
                   int32_t mode, uint8_t* block, uint8_t* buffer, float rate)
{
    if (mode != qoriPyramidBilinear) return qorResultBadArgument;
    // An empty region counts as small here, and is refused by `downSizes` below.
    if (!state || !kernel || !block || (!buffer && !isSmall(size, kernelSize))) return qorResultNullPointer;
    IntOf<Size> bytes, bufferBytes;
    // Also refuses bad kernel sizes before `tapsDown` reads a tap.
    if (const QorResult fault = downSizes<T, channels>(size, kernelSize, &bytes, &bufferBytes, rate)) return fault;
    return build(state, block, bytes, kernel, kernelSize, rate, tapsDown<T>(kernel, kernelSize / 2));
}

template<class T, int channels, class Size = QoriRegionSize>
QorResult upSize(Size size, int32_t kernelSize, IntOf<Size>* stateSize, float rate)
{
    // Comes before the null check, the reverse of `downSizes`, and so decides the answer when both
    // would fail.
    if (const QorResult fault = checkShape(size, kernelSize, rate)) return fault;
    if (!stateSize) return qorResultNullPointer;
    return answerSize(stateSize, upStateBytes<T, channels>(size, kernelSize));
}

template<class T, int channels, class Size = QoriRegionSize>
QorResult initUp(QoriPyramidLayerUpState** state, Size size, const TapOf<T>* kernel, int32_t kernelSize, int32_t mode,
                 uint8_t* block, float rate)
{
    // The order is shape, pointers, mode, while `initDown` starts with the mode: given a null
    // kernel and a wrong mode, this answers with the null pointer, the other with the bad
    // argument.
    if (const QorResult fault = checkShape(size, kernelSize, rate)) return fault;
    if (!state || !kernel || !block) return qorResultNullPointer;
    if (mode != qoriPyramidBilinear) return qorResultBadArgument;
    IntOf<Size> bytes;
    // The shape has passed already, so only a size too large to report can fail here.
    if (const QorResult fault = upSize<T, channels>(size, kernelSize, &bytes, rate)) return fault;
    return build(state, block, bytes, kernel, kernelSize, rate, tapsUp<T>(kernel, kernelSize / 2));
}

} // namespace

ENTRY(qoriPyramidLayerDownGetSize_8u_C1R, downSizes<uint8_t, 1>)
ENTRY(qoriPyramidLayerDownGetSize_8u_C3R, downSizes<uint8_t, 3>)
ENTRY(qoriPyramidLayerDownGetSize_16u_C1R, downSizes<uint16_t, 1>)
ENTRY(qoriPyramidLayerDownGetSize_16u_C3R, downSizes<uint16_t, 3>)
ENTRY(qoriPyramidLayerDownGetSize_32f_C1R, downSizes<float, 1>)
ENTRY(qoriPyramidLayerDownGetSize_32f_C3R, downSizes<float, 3>)
ENTRY(qoriPyramidLayerDownGetSize_32f_C1R_L, downSizes<float, 1, QoriRegionSizeL>)

ENTRY(qoriPyramidLayerDownInit_8u_C1R, initDown<uint8_t, 1>)
ENTRY(qoriPyramidLayerDownInit_8u_C3R, initDown<uint8_t, 3>)
ENTRY(qoriPyramidLayerDownInit_16u_C1R, initDown<uint16_t, 1>)
ENTRY(qoriPyramidLayerDownInit_16u_C3R, initDown<uint16_t, 3>)
ENTRY(qoriPyramidLayerDownInit_32f_C1R, initDown<float, 1>)
ENTRY(qoriPyramidLayerDownInit_32f_C3R, initDown<float, 3>)
ENTRY(qoriPyramidLayerDownInit_32f_C1R_L, initDown<float, 1, QoriRegionSizeL>)

ENTRY(qoriPyramidLayerUpGetSize_8u_C1R, upSize<uint8_t, 1>)
ENTRY(qoriPyramidLayerUpGetSize_8u_C3R, upSize<uint8_t, 3>)
ENTRY(qoriPyramidLayerUpGetSize_16u_C1R, upSize<uint16_t, 1>)
ENTRY(qoriPyramidLayerUpGetSize_16u_C3R, upSize<uint16_t, 3>)
ENTRY(qoriPyramidLayerUpGetSize_32f_C1R, upSize<float, 1>)
ENTRY(qoriPyramidLayerUpGetSize_32f_C3R, upSize<float, 3>)
ENTRY(qoriPyramidLayerUpGetSize_32f_C1R_L, upSize<float, 1, QoriRegionSizeL>)

ENTRY(qoriPyramidLayerUpInit_8u_C1R, initUp<uint8_t, 1>)
ENTRY(qoriPyramidLayerUpInit_8u_C3R, initUp<uint8_t, 3>)
ENTRY(qoriPyramidLayerUpInit_16u_C1R, initUp<uint16_t, 1>)
ENTRY(qoriPyramidLayerUpInit_16u_C3R, initUp<uint16_t, 3>)
ENTRY(qoriPyramidLayerUpInit_32f_C1R, initUp<float, 1>)
ENTRY(qoriPyramidLayerUpInit_32f_C3R, initUp<float, 3>)
ENTRY(qoriPyramidLayerUpInit_32f_C1R_L, initUp<float, 1, QoriRegionSizeL>)

} // namespace qor::pyramid
