// Gaussian smoothing: along the rows into a ring of floats, then down its columns.
//
// Both passes fold a window about its centre: the two samples at each distance are added before they are weighed.
// The orders of the other additions stand apart, in orders.h.

#include "qorcv/gaussian.h"

#include "filters/gaussian/orders.h"
#include "filters/pipeline/sizes.h"
#include "filters/ring.h"
#include "frame/arithmetic.h"
#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include <numbers>

namespace qor::filters::gaussian {
namespace {

// Without `flatten`, small pictures take up to a quarter longer.
template<class T, int channels, int size>
[[gnu::flatten]] void smooth(const Image<const T>& src, const Image<T>& dst, const Border& border, const T* value,
                             const HalfKernel<size>& k, uint8_t* buffer)
{
    // n counts values, so three for a pixel of three channels. The stride rounds it up to whole
    // groups of sixteen floats, which keeps the start of each ring row on a multiple of 64 bytes:
    // 100 values give 112 floats.
    const ptrdiff_t n = dst.values(), r = k.radius(), rowCount = 2 * r + 1, stride = (n + 15) / 16 * 16;
    Workspace memory(buffer);
    constexpr int spare = size == 3 || size == 5; // a fifth faster on 64 columns
    float* const results = memory.take<float>((rowCount + spare) * stride, 64);
    // The window and the patch share the rest: a row is made before the window is set up for the next output. The
    // reported size has one row more than the window: the spare one of short kernels, or the patch of long ones. Both
    // at once would overrun the buffer.
    const float** const window = memory.rest<const float*>();
    T* const patch = memory.rest<T>();
    const Ring<float> ring{results, stride, rowCount, window, spare};
    const WindowRows<T, channels> rows{src, border.columns, value, r, r, patch};
    const Output output(dst);

    // Makes one row of the ring, already filtered along its length. A made-up row lies wholly in a
    // constant border, so it is filled with the value and not summed: the taps add up to 1 but for
    // rounding, so filtering such a row would give the same value again.
    auto makeRow = [&](ptrdiff_t y, float* out) {
        if (y == madeUp) {
            for (ptrdiff_t x = 0; x < n; x += channels) std::copy_n(value, channels, out + x);
        } else {
            sumAlongRow<T, channels>(RowOfSums(rows, y, out), k, src.width, border.columns);
        }
    };
    // Makes one output row from the filtered rows of its window. sumDownColumns decides which
    // stretch takes which order of additions and calls write for it, and write turns that order
    // into values of the output.
    auto writeRow = [&](ptrdiff_t y, const float* const* filtered) {
        auto write = [&, where = downColumns<size>(filtered)](ptrdiff_t from, ptrdiff_t to, const auto& sum) {
            output.compute(dst.row(y), from, to, [=](auto at) { return sum(Samples{at, where}); });
        };
        sumDownColumns(write, k, n);
    };
    filterRows(ring, src.height, r, border.rows, makeRow, writeRow);
}

// How specs begin, at any address. Their taps follow from an aligned address on.
struct Header
{
    int32_t kernelSize, tapsOffset;
    QorPixelType type;
    // runWithValue reads the border from here, while run and run32 get theirs as an argument.
    QoriBorderWord border;
    // The integer taps of a classic spec are fractions of 1 << shift. It is 0 for floats and in
    // the large form.
    int32_t shift;
};

// Either form begins with an offset of its own, which no run needs but to tell them apart.
constexpr int32_t classicTapsOffset = sizeof(Header), largeTapsOffset = 64;

Header headerOf(const void* spec) { return valueAt<Header>(spec); }

// The place is worked out anew from the spec's own address, not from tapsOffset. Init and run
// therefore agree only while the address leaves the same remainder by the alignment, and both must
// ask for the same alignment.
template<class Tap>
Tap* tapsOf(const void* spec, size_t alignment)
{
    return Workspace((char*)spec + sizeof(Header)).rest<Tap>(alignment);
}

// Holds the taps of half a kernel with its centre. The 128 bytes on top cover the header and up to
// 63 bytes skipped to reach an aligned address. A kernel of 5 has three taps and takes 12 + 128 =
// 140 bytes.
Bytes specBytes(int32_t kernelSize) { return rowBytes<float>(kernelSize / 2 + 1, 1) + 128; }

// A classic spec, that of the functions with 32-bit sizes, has a whole kernel, which no run reads. Behind it lies a
// spec of the other form.
Bytes classicPartBytes(int32_t kernelSize, QorPixelType type)
{
    // A float tap takes 32 bytes, because init32 stores eight copies of it. The constant covers
    // the header and the padding before the taps. A float kernel of 5 comes to 32 * 5 + 36 = 196
    // bytes, which is also the offset of the inner spec.
    return Bytes(type == qorPixel32f ? 32 : 16) * kernelSize + 36;
}
QoriFilterGaussianSpecL* innerSpec(const QoriFilterGaussianSpec* spec)
{
    // The offset depends on the kernel size and the type in the classic header, so that header has
    // to be written, or checked with isSpec, before this is called.
    const Header header = headerOf(spec);
    return (QoriFilterGaussianSpecL*)((char*)spec + ptrdiff_t(classicPartBytes(header.kernelSize, header.type)));
}

// Odd, so that the window has a centre, and at least 3, so that there is a pair around it.
bool isKernelSize(int32_t size) { return size >= 3 && size % 2 == 1; }
bool isSpec(const Header& header, int32_t tapsOffset)
{
    // The offset tells the two forms apart: a classic spec handed to run, or a large one handed to
    // run32, fails here.
    return isKernelSize(header.kernelSize) && header.tapsOffset == tapsOffset;
}

// With several bad arguments the first check decides the result: the size, then the type, then the
// channels. The callers rely on it to leave just four types and one or three channels.
QorResult checkFormat(int32_t kernelSize, QorPixelType type, int32_t channels)
{
    if (!isKernelSize(kernelSize)) return qorResultBadArgument;
    if (type != qorPixel8u && type != qorPixel16u && type != qorPixel16s && type != qorPixel32f)
        return qorResultDataTypeUnsupported;
    if (channels != 1 && channels != 3) return qorResultChannelsUnsupported;
    return qorResultOk;
}

// The flag is compared as a whole, since a border with a part of its bits set does not count.
bool allInMemory(QoriBorderWord border) { return (border & qoriEdgeMemAll) == qoriEdgeMemAll; }
// When all neighbours are in memory the kind of edge does not matter, so whatever fits in a byte
// is taken. init32 is stricter and asks Border::accepts alone.
bool accepts(QoriBorderWord border) { return Border::accepts(border) || (border <= 255 && allInMemory(border)); }

constexpr int initBufferBytes = 64; // which no initialiser uses

QorResult getSpecSize(int32_t kernelSize, QorPixelType type, int32_t channels, int64_t* specSize,
                      int64_t* initBufferSize)
{
    if (!specSize || !initBufferSize) return qorResultNullPointer;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    *initBufferSize = initBufferBytes;
    return answerSize(specSize, specBytes(kernelSize));
}

QorResult getSpecSize32(int32_t kernelSize, QorPixelType type, int32_t channels, int32_t* specSize,
                        int32_t* initBufferSize)
{
    if (!specSize || !initBufferSize) return qorResultNullPointer;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    const Bytes bytes = classicPartBytes(kernelSize, type) + specBytes(kernelSize);
    // The other size is written after this, so a spec size that is refused leaves it untouched.
    if (const QorResult fault = answerSize(specSize, bytes)) return fault;
    *initBufferSize = initBufferBytes;
    return qorResultOk;
}

// Must cover what smooth takes: the rows of the window and one more, a pointer for each row of the
// window, and the bytes skipped for alignment. A gray width of 100 with a kernel of 5 has rows of
// 400 bytes, rounded to 448, and needs 6 * 448 + 60 + 64 = 2812 bytes.
Bytes bufferBytes(ptrdiff_t width, int32_t kernelSize, int32_t channels)
{
    const Bytes row = roundedUp(rowBytes<float>(width, channels), 64);
    return (Bytes(kernelSize) + 1) * row + Bytes(12) * kernelSize + 64;
}

QorResult getBufferSize(QoriRegionSizeL roi, int32_t kernelSize, QorPixelType type, QoriBorderWord border,
                        int32_t channels, int64_t* bufferSize)
{
    if (!bufferSize) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    if (!accepts(border)) return qorResultBorderUnsupported;
    // The height plays no part, since the ring holds a window of rows however tall the image is.
    // Nor does the type, since the sums are floats for all of them.
    return answerSize(bufferSize, bufferBytes(roi.width, kernelSize, channels));
}

// The classic buffer size counts pipelines, although no run needs them.
template<class T, int channels>
Bytes classicBufferBytes(QoriRegionSize roi, Bytes kernelSize)
{
    // A gray 8-bit image of 100 by 20 with a kernel of 5 has rows = 5, width = 105 rounded up to
    // 112 and held = 2 * (5 + 10 - 1) = 28, so 28 * 112 = 3136 bytes before the pipelines and the
    // rest are added.
    const Bytes rows = std::min<Bytes>(roi.height, kernelSize);
    const Bytes width = roundedUp((roi.width + kernelSize) * channels, 8);
    const Bytes held = std::is_same_v<T, float> ? 4 * (rows + 2 * kernelSize) : 2 * (rows + 2 * kernelSize - 1);
    return held * width + pipeline::rowPipelineBytes<T, channels>(kernelSize)
           + pipeline::columnPipelineBytes<T, channels>(roi.width, kernelSize) + 8 * (rows + kernelSize) + 192;
}
template<class T>
Bytes classicBufferBytes(QoriRegionSize roi, Bytes kernelSize, int32_t channels)
{
    // checkFormat has let through one or three channels, so anything but 1 is 3 here.
    return channels == 1 ? classicBufferBytes<T, 1>(roi, kernelSize) : classicBufferBytes<T, 3>(roi, kernelSize);
}

QorResult getBufferSize32(QoriRegionSize roi, int32_t kernelSize, QorPixelType type, int32_t channels,
                          int32_t* specSize, int32_t* bufferSize)
{
    if (!specSize || !bufferSize) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;

    const auto classic = type == qorPixel8u    ? classicBufferBytes<uint8_t>
                         : type == qorPixel16u ? classicBufferBytes<uint16_t>
                         : type == qorPixel16s ? classicBufferBytes<int16_t>
                                               : classicBufferBytes<float>;
    // The larger of the two, because run32 ends in the same smooth as the functions with 64-bit
    // sizes and needs all of bufferBytes, whatever the classic formula says.
    const Bytes bytes = std::max(classic(roi, kernelSize, channels), bufferBytes(roi.width, kernelSize, channels));
    // The buffer size waits here until the spec size has succeeded too, so a fault leaves
    // bufferSize unwritten.
    int32_t size, initBufferSize;
    if (const QorResult fault = answerSize(&size, bytes)) return fault;
    if (const QorResult fault = getSpecSize32(kernelSize, type, channels, specSize, &initBufferSize)) return fault;
    *bufferSize = size;
    return qorResultOk;
}

// e to a power of at most 0. Written out, since the last bit of `std::exp` depends on the C library: a power of the
// 32nd root of two, times a series for what remains.
float exponential(float exponent)
{
    // A sigma whose square underflows makes the exponent minus infinity. The bound turns that into
    // a finite number, so that the steps below stay finite too.
    const double x = std::max(exponent, -128.0f); // from there on the result is 0
    // Splits x into whole steps of ln 2 / 32 and a rest of at most half a step, about 0.011. For x
    // = -1 there are -46 steps, a power of 0.3692 and a rest of -0.0036, which together give
    // 0.3679.
    const double steps = std::nearbyint(x * (32 * std::numbers::log2e));
    // Fused, so that the product is not rounded before x is added: the two nearly cancel, and a
    // rounding error would be large beside the rest.
    const double rest = std::fma(-steps, std::numbers::ln2 / 32, x), power = std::exp2(steps / 32);
    // Close to 1 + rest / 2 + rest * rest / 6, which is (e^rest - 1) / rest. The power is added
    // last, so the small correction is rounded once with it.
    const double slope = std::fma(std::fma(0.16666813289786442, rest, 0.5000048874384722), rest, 0.9999999999426712);
    return float(std::fma(power * rest, slope, power));
}

// The Gaussian before it is scaled. Its centre is 1, however narrow it is.
float bell(ptrdiff_t distance, float sigma)
{
    const float x = distance;
    // Without the case of its own, a sigma whose square underflows would divide 0 by 0 at the
    // centre and make all taps NaN.
    return distance == 0 ? 1 : exponential(-(x * x) / (sigma * (sigma + sigma)));
}

// Writes the half kernel that smooth reads, the outermost tap first. The region, the border and
// the buffer are checked but otherwise unused. For a kernel of 5 and a sigma of 1 the bells are
// 0.1353, 0.6065 and 1, their whole sum is 2.4837, and the taps become 0.0545, 0.2442 and 0.4026.
QorResult init(QoriRegionSizeL roi, int32_t kernelSize, float sigma, QoriBorderWord border, QorPixelType type,
               int32_t channels, QoriFilterGaussianSpecL* spec, uint8_t* buffer)
{
    if (!spec || !buffer) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    // Written as a negation so that NaN is refused as well.
    if (!(sigma > 0)) return qorResultBadArgument;
    if (!accepts(border)) return qorResultBorderUnsupported;

    const ptrdiff_t r = kernelSize / 2;
    float* const taps = tapsOf<float>(spec, 64);
    float pairs = 0;
    for (ptrdiff_t i = 0; i < r; ++i) {
        taps[i] = bell(r - i, sigma);
        // Each tap off the centre stands for two samples, so it counts twice in the sum.
        pairs = fma(taps[i], 2, pairs);
    }
    taps[r] = 1;
    divide(taps, r + 1, 1 + pairs);

    const Header header{kernelSize, largeTapsOffset, type, headerOf(spec).border, 0}; // the border stays as it was
    std::memcpy(spec, &header, sizeof header);
    return qorResultOk;
}

// Fills both parts of a classic spec: the header with the whole kernel, then the inner spec that
// the runs use.
QorResult init32(QoriRegionSize roi, int32_t kernelSize, float sigma, QoriBorderWord border, QorPixelType type,
                 int32_t channels, QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!spec || !buffer) return qorResultNullPointer;
    int32_t specSize, bufferSize;
    // Called for its checks; the sizes themselves are dropped. A region whose buffer size cannot
    // be reported is thus refused here too.
    if (const QorResult fault = getBufferSize32(roi, kernelSize, type, channels, &specSize, &bufferSize)) return fault;
    if (!(sigma > 0)) return qorResultBadArgument;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;

    const int shift = type == qorPixel32f ? 0 : type == qorPixel8u ? 12 : 15;
    const Header header{kernelSize, classicTapsOffset, type, border, shift};
    // Has to come before innerSpec below, which reads the kernel size and the type back from this
    // header.
    std::memcpy(spec, &header, sizeof header);

    const ptrdiff_t r = kernelSize / 2;
    float sum = 0;
    for (ptrdiff_t x = -r; x <= r; ++x) sum += bell(x, sigma);
    for (ptrdiff_t x = -r; x <= r; ++x) {
        // Integer taps are rounded to the nearest fraction of 1 << shift: a tap of 0.4026 for
        // 8-bit pixels is 1649 of 4096. Here the full kernel is summed from left to right, so the
        // last bits may differ from those of the half kernel.
        const float tap = bell(x, sigma) / sum;
        if (type == qorPixel32f) std::fill_n(tapsOf<float>(spec, 16) + 8 * (x + r), 8, tap);
        else tapsOf<uint16_t>(spec, 16)[x + r] = uint16_t(double(tap * (1 << shift)) + 0.5);
    }
    return init({roi.width, roi.height}, kernelSize, sigma, border, type, channels, innerSpec(spec), buffer);
}

template<class T, int channels>
QorResult run(const T* src, int64_t srcStep, T* dst, int64_t dstStep, QoriRegionSizeL roi, QoriBorderWord border,
              const T* value, const QoriFilterGaussianSpecL* spec, uint8_t* buffer)
{
    if (!src || !dst || !buffer || !spec) return qorResultNullPointer;
    // One comparison covers both steps, since the smaller one has to hold a row as well.
    if (std::min(srcStep, dstStep) < rowBytes<T>(roi.width, channels)) return qorResultStepTooSmall;
    if (isEmpty(roi)) return qorResultBadSize;
    if (srcStep % sizeof(T) || dstStep % sizeof(T)) return qorResultStepMisaligned;
    if (!accepts(border)) return qorResultBorderUnsupported;
    // The value is read just for a constant border with pixels to make up. In all other cases it
    // may be null.
    if (!value && (border & 15) == qoriEdgeConstant && !allInMemory(border)) return qorResultNullPointer;
    if (!isSpec(headerOf(spec), largeTapsOffset)) return qorResultBadArgument;

    const int32_t kernelSize = headerOf(spec).kernelSize;
    // Has to live until smooth returns, since value may point into it from the next line on.
    T copy[channels];
    value = copiedValue(value, border, copy);
    // Kernels of 3 to 9 get code for their own size, in which the orders of addition are chosen at
    // compile time. Longer ones share the code for size 0 and take their length from the half
    // kernel.
    withLength<3, 5, 7, 9>(kernelSize, [&](auto size) {
        const HalfKernel<size> k{{tapsOf<float>(spec, 64), kernelSize / 2 + 1}};
        smooth<T, channels>(imageOf<channels>(src, srcStep, roi), imageOf<channels>(dst, dstStep, roi), Border(border),
                            value, k, buffer);
    });
    return qorResultOk;
}

template<class T, int channels>
QorResult run32(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
                const T* value, const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!src || !dst || !spec || !buffer) return qorResultNullPointer;
    // A first, rough check. run compares the steps with the bytes of a row once the spec has been
    // accepted.
    if (srcStep < 1 || dstStep < 1) return qorResultStepTooSmall;
    if (isEmpty(roi)) return qorResultBadSize;
    // Must precede innerSpec, which would otherwise work out an address from a header of another
    // form or from memory that was not initialised.
    if (!isSpec(headerOf(spec), classicTapsOffset)) return qorResultBadArgument;
    return run<T, channels>(src, srcStep, dst, dstStep, {roi.width, roi.height}, border, value, innerSpec(spec),
                            buffer);
}

template<class T, int channels>
QorResult runWithValue(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi,
                       GivenPixel<T, channels> borderValue, const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    // Checked ahead of run32, because the border is read from the spec before run32 gets to its
    // own checks.
    if (!spec) return qorResultNullPointer;
    return run32<T, channels>(src, srcStep, dst, dstStep, roi, headerOf(spec).border, channelsOf(borderValue), spec,
                              buffer);
}

} // namespace

ENTRY(qoriFilterGaussianGetSpecSize, getSpecSize32)
ENTRY(qoriFilterGaussianGetSpecSize_L, getSpecSize)
ENTRY(qoriFilterGaussianGetBufferSize, getBufferSize32)
ENTRY(qoriFilterGaussianGetBufferSize_L, getBufferSize)
ENTRY(qoriFilterGaussianInit, init32)
ENTRY(qoriFilterGaussianInit_L, init)

ENTRY(qoriFilterGaussian_8u_C1R, run32<uint8_t, 1>)
ENTRY(qoriFilterGaussian_8u_C1R_L, run<uint8_t, 1>)
ENTRY(qoriFilterGaussianBorder_8u_C1R, runWithValue<uint8_t, 1>)
ENTRY(qoriFilterGaussian_8u_C3R, run32<uint8_t, 3>)
ENTRY(qoriFilterGaussian_8u_C3R_L, run<uint8_t, 3>)
ENTRY(qoriFilterGaussianBorder_8u_C3R, runWithValue<uint8_t, 3>)
ENTRY(qoriFilterGaussian_16u_C1R, run32<uint16_t, 1>)
ENTRY(qoriFilterGaussian_16u_C1R_L, run<uint16_t, 1>)
ENTRY(qoriFilterGaussianBorder_16u_C1R, runWithValue<uint16_t, 1>)
ENTRY(qoriFilterGaussian_16u_C3R, run32<uint16_t, 3>)
ENTRY(qoriFilterGaussian_16u_C3R_L, run<uint16_t, 3>)
ENTRY(qoriFilterGaussianBorder_16u_C3R, runWithValue<uint16_t, 3>)
ENTRY(qoriFilterGaussian_16s_C1R, run32<int16_t, 1>)
ENTRY(qoriFilterGaussian_16s_C1R_L, run<int16_t, 1>)
ENTRY(qoriFilterGaussianBorder_16s_C1R, runWithValue<int16_t, 1>)
ENTRY(qoriFilterGaussian_16s_C3R, run32<int16_t, 3>)
ENTRY(qoriFilterGaussian_16s_C3R_L, run<int16_t, 3>)
ENTRY(qoriFilterGaussianBorder_16s_C3R, runWithValue<int16_t, 3>)
ENTRY(qoriFilterGaussian_32f_C1R, run32<float, 1>)
ENTRY(qoriFilterGaussian_32f_C1R_L, run<float, 1>)
ENTRY(qoriFilterGaussianBorder_32f_C1R, runWithValue<float, 1>)
ENTRY(qoriFilterGaussian_32f_C3R, run32<float, 3>)
ENTRY(qoriFilterGaussian_32f_C3R_L, run<float, 3>)
ENTRY(qoriFilterGaussianBorder_32f_C3R, runWithValue<float, 3>)

} // namespace qor::filters::gaussian
