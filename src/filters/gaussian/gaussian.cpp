// Gaussian smoothing: along the rows into a ring of floats, then down its columns.
//
// Both passes fold a window about its centre: the two samples at each distance are added before they are weighed.
// Results are defined to the bit. So each sum has its order of additions, which depends on the kernel size, the pixel
// type and the place in the row, never on addresses.

#include "qorcv/gaussian.h"

#include "filters/pipeline/sizes.h"
#include "filters/ring.h"
#include "frame/arithmetic.h"
#include "frame/cache.h"
#include "frame/entry.h"
#include "frame/sums.h"

#include <numbers>

namespace qor {
namespace {

// Half of a symmetric kernel: the taps of the pairs, the outermost first, then that of the centre. Those of a known
// size are kept in registers; 0 stands for any size.
template<int size>
struct HalfKernel
{
    decltype(held<(size + 1) / 2>((const float*)nullptr)) taps;
    ptrdiff_t anyRadius;

    HalfKernel(const float* taps, ptrdiff_t radius) : taps(held<(size + 1) / 2>(taps)), anyRadius(radius) {}
    ptrdiff_t radius() const { return size > 0 ? size / 2 : anyRadius; }
};

// The sum of two elements at one place of their rows; integers are added as such.
template<class T>
float pairSum(One at, const T* a, const T* b)
{
    return float(a[at.x] + b[at.x]);
}
template<class T>
Wide pairSum(SixteenFrom at, const T* a, const T* b)
{
    auto eightSums = [=](ptrdiff_t x) {
        return _mm256_cvtepi32_ps(_mm256_add_epi32(integers(a + x), integers(b + x)));
    };
    return {eightSums(at.x), eightSums(at.x + 8)};
}
inline Wide pairSum(SixteenFrom at, const float* a, const float* b) { return at(a) + at(b); }

// What the taps of half a kernel meet in a window: x(i) is a pair of samples, or the centre for i = radius.
template<class Samples>
auto folded(Samples x, ptrdiff_t radius)
{
    return [=](ptrdiff_t i) { return i == radius ? x(i) : pairSum(x.at, x.where(i), x.where(2 * radius - i)); };
}

// The sum of a window, added up in the given order.
template<int... order, int size>
auto inOrder(const HalfKernel<size>& k)
{
    return [k](auto window) { return fused<order...>(k.taps, folded(window, k.radius())); };
}

// The order of all sums but a few.
template<int size>
auto mainOrder(const HalfKernel<size>& k)
{
    if constexpr (size == 3) return inOrder<1, 0>(k);
    else if constexpr (size == 5) return inOrder<1, 0, 2>(k);
    else if constexpr (size == 7) return inOrder<1, 0, 2, 3>(k);
    else
        return [k](auto window) {
            const ptrdiff_t r = k.radius();
            const auto x = folded(window, r);
            return fma(k.taps[r], x(r), addFused(k.taps[0] * x(0), 1, r, k.taps, x));
        };
}

// Runs the values of a stretch that fill no block. Blocks follow each other from the first value on; in a long stretch,
// from the next multiple of eight.
template<class T, class Run, class Sum>
void runSingles(const Run& run, ptrdiff_t from, ptrdiff_t to, const Sum& sum)
{
    const ptrdiff_t block = sizeof(T) == 1 ? 8 : 4, aligned = (from + 7) / 8 * 8;
    const bool isLong = sizeof(T) == 1 ? to - aligned >= 32 : to - from >= 29;
    const ptrdiff_t first = isLong ? aligned : from;
    run(from, first, sum);
    run(to - (to - first) % block, to, sum);
}

// The recipe for the sums along a row: the main order everywhere, then again those that have another.
template<class T, int channels, int size, class Run>
void sumAlongRow(const Run& run, const HalfKernel<size>& k, ptrdiff_t width, const Ends& ends)
{
    constexpr bool isFloat = std::is_same_v<T, float>, isGray = !isFloat && channels == 1;
    const ptrdiff_t r = k.radius(), n = width * channels;
    const bool leftEnd = ends.low == 0 && width >= 2 * r, rightEnd = ends.high == 0 && width >= 2 * r; // made up

    run(0, n, mainOrder(k));
    if constexpr (size == (isFloat ? 5 : 7)) {
        const auto sum = [k](auto window) {
            if constexpr (isFloat) return inOrder<2, 0, 1>(k)(window);
            else return inOrder<2, 1>(k)(window) + inOrder<3, 0>(k)(window);
        };
        const ptrdiff_t left = leftEnd ? r * channels : 0, right = rightEnd ? n - r * channels : n;
        runSingles<T>(run, 0, left, sum);
        runSingles<T>(run, left, right, sum);
        runSingles<T>(run, right, n, sum);
    } else if constexpr (size == 3 && isGray) {
        if (leftEnd) run(0, 1, inOrder<0, 1>(k));
        if (rightEnd) run(n - 1, n, inOrder<0, 1>(k));
    } else if constexpr (size == 5 && isGray) {
        if (leftEnd) run(0, 2, inOrder<1, 2, 0>(k));
        if (ends.edge == Edge::constant) {
            if (leftEnd) run(0, 1, inOrder<0, 2, 1>(k));
            if (rightEnd) run(n - 2, n - 1, inOrder<1, 2, 0>(k));
            if (rightEnd) run(n - 1, n, inOrder<0, 2, 1>(k));
        } else if (rightEnd) {
            if (ends.edge == Edge::replicate) run(n - 2, n - 1, inOrder<0, 2, 1>(k));
            else run(n - 2, n - 1, inOrder<2, 0, 1>(k));
        }
    }
}

template<class T, int channels, int size>
void smooth(const Image<const T>& src, const Image<T>& dst, const Border& border, const T* value,
            const HalfKernel<size>& k, uint8_t* buffer)
{
    const ptrdiff_t n = dst.values(), r = k.radius(), rowCount = 2 * r + 1, stride = (n + 15) / 16 * 16;
    Workspace memory(buffer);
    float* const results = memory.take<float>(rowCount * stride, 64);
    // The window and the patch share the rest: a row is made before the window is set up for the next output.
    const float** const window = memory.take<const float*>(0);
    T* const patch = memory.take<T>(0);
    const Ring<float> ring{results, stride, rowCount, window};
    const WindowRows<T> rows{src, border.columns, value, r, r, patch};
    const Output output(dst);

    auto makeRow = [&](ptrdiff_t y, float* out) {
        if (y == madeUp) {
            for (ptrdiff_t x = 0; x < n; x += channels) std::copy_n(value, channels, out + x);
        } else {
            sumRow(rows, y, out, [&](const auto& run) { sumAlongRow<T, channels>(run, k, src.width, border.columns); });
        }
    };
    auto writeRow = [&](ptrdiff_t y, const float* const* filtered) {
        auto write = [&, where = downColumns<size>(filtered)](ptrdiff_t from, ptrdiff_t to, const auto& sum) {
            output.compute(dst.row(y), from, to, [=](auto at) { return sum(Samples{at, where}); });
        };
        const ptrdiff_t blocks = size == 5 ? n / 4 * 4 : n;
        write(0, blocks, mainOrder(k));
        if constexpr (size == 5) write(blocks, n, inOrder<2, 0, 1>(k));
    };
    filterRows(ring, src.height, r, border.rows, makeRow, writeRow);
}

// How specs begin, at any address. Their taps follow from an aligned address on.
struct Header
{
    int32_t kernelSize, tapsOffset;
    QorPixelType type;
    QoriBorderWord border;
    int32_t shift;
};

Header headerOf(const void* spec)
{
    Header header;
    std::memcpy(&header, spec, sizeof header);
    return header;
}

template<class Tap>
Tap* tapsOf(const void* spec, size_t alignment)
{
    return Workspace((char*)spec + sizeof(Header)).take<Tap>(0, alignment);
}

Bytes specBytes(int32_t kernelSize) { return rowBytes<float>(kernelSize / 2 + 1, 1) + 128; }

// A classic spec has a whole kernel, which no run reads. Behind it lies a spec of the other form.
Bytes classicPartBytes(int32_t kernelSize, QorPixelType type)
{
    return Bytes(type == qorPixel32f ? 32 : 16) * kernelSize + 36;
}
QoriFilterGaussianSpecL* innerSpec(const QoriFilterGaussianSpec* spec)
{
    const Header header = headerOf(spec);
    return (QoriFilterGaussianSpecL*)((char*)spec + ptrdiff_t(classicPartBytes(header.kernelSize, header.type)));
}

bool isKernelSize(int32_t size) { return size >= 3 && size % 2 == 1; }

QorResult checkFormat(int32_t kernelSize, QorPixelType type, int32_t channels)
{
    if (!isKernelSize(kernelSize)) return qorResultBadArgument;
    if (type != qorPixel8u && type != qorPixel16u && type != qorPixel16s && type != qorPixel32f)
        return qorResultDataTypeUnsupported;
    if (channels != 1 && channels != 3) return qorResultChannelsUnsupported;
    return qorResultOk;
}

bool allInMemory(QoriBorderWord border) { return (border & qoriEdgeMemAll) == qoriEdgeMemAll; }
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
    if (const QorResult fault = answerSize(specSize, bytes)) return fault;
    *initBufferSize = initBufferBytes;
    return qorResultOk;
}

Bytes bufferBytes(ptrdiff_t width, int32_t kernelSize, int32_t channels)
{
    const Bytes row = roundedUp(rowBytes<float>(width, channels), 64);
    return (Bytes(kernelSize) + 1) * row + Bytes(12) * kernelSize + 64;
}

QorResult getBufferSize(QoriRegionSizeL roi, int32_t kernelSize, QorPixelType type, QoriBorderWord border,
                        int32_t channels, int64_t* bufferSize)
{
    if (!bufferSize) return qorResultNullPointer;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    if (!accepts(border)) return qorResultBorderUnsupported;
    return answerSize(bufferSize, bufferBytes(roi.width, kernelSize, channels));
}

// The classic buffer size counts pipelines, although no run needs them.
template<class T, int channels>
Bytes classicBufferBytes(QoriRegionSize roi, Bytes kernelSize)
{
    const Bytes rows = std::min<Bytes>(roi.height, kernelSize);
    const Bytes width = roundedUp((roi.width + kernelSize) * channels, 8);
    const Bytes held = std::is_same_v<T, float> ? 4 * (rows + 2 * kernelSize) : 2 * (rows + 2 * kernelSize - 1);
    return held * width + rowPipelineBytes<T, channels>(kernelSize)
           + columnPipelineBytes<T, channels>(roi.width, kernelSize) + 8 * (rows + kernelSize) + 192;
}
template<class T>
Bytes classicBufferBytes(QoriRegionSize roi, Bytes kernelSize, int32_t channels)
{
    return channels == 1 ? classicBufferBytes<T, 1>(roi, kernelSize) : classicBufferBytes<T, 3>(roi, kernelSize);
}

QorResult getBufferSize32(QoriRegionSize roi, int32_t kernelSize, QorPixelType type, int32_t channels,
                          int32_t* specSize, int32_t* bufferSize)
{
    if (!specSize || !bufferSize) return qorResultNullPointer;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;

    const auto classic = type == qorPixel8u    ? classicBufferBytes<uint8_t>
                         : type == qorPixel16u ? classicBufferBytes<uint16_t>
                         : type == qorPixel16s ? classicBufferBytes<int16_t>
                                               : classicBufferBytes<float>;
    const Bytes bytes = std::max(classic(roi, kernelSize, channels), bufferBytes(roi.width, kernelSize, channels));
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
    const double x = std::max(exponent, -128.0f); // from there on the result is 0
    const double steps = std::nearbyint(x * (32 * std::numbers::log2e));
    const double rest = std::fma(-steps, std::numbers::ln2 / 32, x), power = std::exp2(steps / 32);
    const double slope = std::fma(std::fma(0.16666813289786442, rest, 0.5000048874384722), rest, 0.9999999999426712);
    return float(std::fma(power * rest, slope, power));
}

// The Gaussian before it is scaled. Its centre is 1, however narrow it is.
float bell(ptrdiff_t distance, float sigma)
{
    const float x = distance;
    return distance == 0 ? 1 : exponential(-(x * x) / (sigma * (sigma + sigma)));
}

QorResult init(QoriRegionSizeL roi, int32_t kernelSize, float sigma, QoriBorderWord border, QorPixelType type,
               int32_t channels, QoriFilterGaussianSpecL* spec, uint8_t* buffer)
{
    if (!spec || !buffer) return qorResultNullPointer;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    if (!(sigma > 0)) return qorResultBadArgument;
    if (!accepts(border)) return qorResultBorderUnsupported;

    const ptrdiff_t r = kernelSize / 2;
    float* const taps = tapsOf<float>(spec, 64);
    float pairs = 0;
    for (ptrdiff_t i = 0; i < r; ++i) {
        taps[i] = bell(r - i, sigma);
        pairs = fma(taps[i], 2, pairs);
    }
    taps[r] = 1;
    divide(taps, r + 1, 1 + pairs);

    const Header header{kernelSize, 64, type, headerOf(spec).border, 0}; // the border stays as it was
    std::memcpy(spec, &header, sizeof header);
    return qorResultOk;
}

QorResult init32(QoriRegionSize roi, int32_t kernelSize, float sigma, QoriBorderWord border, QorPixelType type,
                 int32_t channels, QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!spec || !buffer) return qorResultNullPointer;
    int32_t specSize, bufferSize;
    if (const QorResult fault = getBufferSize32(roi, kernelSize, type, channels, &specSize, &bufferSize)) return fault;
    if (!(sigma > 0)) return qorResultBadArgument;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;

    const int shift = type == qorPixel32f ? 0 : type == qorPixel8u ? 12 : 15;
    const Header header{kernelSize, sizeof header, type, border, shift};
    std::memcpy(spec, &header, sizeof header);

    const ptrdiff_t r = kernelSize / 2;
    float sum = 0;
    for (ptrdiff_t x = -r; x <= r; ++x) sum += bell(x, sigma);
    for (ptrdiff_t x = -r; x <= r; ++x) {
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
    if (std::min(srcStep, dstStep) < rowBytes<T>(roi.width, channels)) return qorResultStepTooSmall;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (srcStep % sizeof(T) || dstStep % sizeof(T)) return qorResultStepMisaligned;
    if (!accepts(border)) return qorResultBorderUnsupported;
    if (!value && (border & 15) == qoriEdgeConstant && !allInMemory(border)) return qorResultNullPointer;
    const int32_t kernelSize = headerOf(spec).kernelSize;
    if (!isKernelSize(kernelSize)) return qorResultBadArgument;

    auto smoothWith = [&](auto size) {
        const HalfKernel<size> k(tapsOf<float>(spec, 64), kernelSize / 2);
        smooth<T, channels>({src, srcStep, roi.width, roi.height, channels},
                            {dst, dstStep, roi.width, roi.height, channels}, Border(border), value, k, buffer);
    };
    switch (kernelSize) {
    case 3: smoothWith(std::integral_constant<int, 3>()); break;
    case 5: smoothWith(std::integral_constant<int, 5>()); break;
    case 7: smoothWith(std::integral_constant<int, 7>()); break;
    case 9: smoothWith(std::integral_constant<int, 9>()); break;
    default: smoothWith(std::integral_constant<int, 0>());
    }
    return qorResultOk;
}

template<class T, int channels>
QorResult run32(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
                const T* value, const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!src || !dst || !spec || !buffer) return qorResultNullPointer;
    if (srcStep < 1 || dstStep < 1) return qorResultStepTooSmall;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (!isKernelSize(headerOf(spec).kernelSize)) return qorResultBadArgument;
    return run<T, channels>(src, srcStep, dst, dstStep, {roi.width, roi.height}, border, value, innerSpec(spec),
                            buffer);
}

template<class T, int channels>
using BorderValue = std::conditional_t<channels == 1, T, const T*>;

template<class T, int channels>
QorResult runWithValue(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi,
                       BorderValue<T, channels> borderValue, const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!spec) return qorResultNullPointer;
    const T* value;
    if constexpr (channels == 1) value = &borderValue;
    else value = borderValue;
    return run32<T, channels>(src, srcStep, dst, dstStep, roi, headerOf(spec).border, value, spec, buffer);
}

} // namespace
} // namespace qor

ENTRY(qoriFilterGaussianGetSpecSize, qor::getSpecSize32)
ENTRY(qoriFilterGaussianGetSpecSize_L, qor::getSpecSize)
ENTRY(qoriFilterGaussianGetBufferSize, qor::getBufferSize32)
ENTRY(qoriFilterGaussianGetBufferSize_L, qor::getBufferSize)
ENTRY(qoriFilterGaussianInit, qor::init32)
ENTRY(qoriFilterGaussianInit_L, qor::init)

ENTRY(qoriFilterGaussian_8u_C1R, qor::run32<uint8_t, 1>)
ENTRY(qoriFilterGaussian_8u_C1R_L, qor::run<uint8_t, 1>)
ENTRY(qoriFilterGaussianBorder_8u_C1R, qor::runWithValue<uint8_t, 1>)
ENTRY(qoriFilterGaussian_8u_C3R, qor::run32<uint8_t, 3>)
ENTRY(qoriFilterGaussian_8u_C3R_L, qor::run<uint8_t, 3>)
ENTRY(qoriFilterGaussianBorder_8u_C3R, qor::runWithValue<uint8_t, 3>)
ENTRY(qoriFilterGaussian_16u_C1R, qor::run32<uint16_t, 1>)
ENTRY(qoriFilterGaussian_16u_C1R_L, qor::run<uint16_t, 1>)
ENTRY(qoriFilterGaussianBorder_16u_C1R, qor::runWithValue<uint16_t, 1>)
ENTRY(qoriFilterGaussian_16u_C3R, qor::run32<uint16_t, 3>)
ENTRY(qoriFilterGaussian_16u_C3R_L, qor::run<uint16_t, 3>)
ENTRY(qoriFilterGaussianBorder_16u_C3R, qor::runWithValue<uint16_t, 3>)
ENTRY(qoriFilterGaussian_16s_C1R, qor::run32<int16_t, 1>)
ENTRY(qoriFilterGaussian_16s_C1R_L, qor::run<int16_t, 1>)
ENTRY(qoriFilterGaussianBorder_16s_C1R, qor::runWithValue<int16_t, 1>)
ENTRY(qoriFilterGaussian_16s_C3R, qor::run32<int16_t, 3>)
ENTRY(qoriFilterGaussian_16s_C3R_L, qor::run<int16_t, 3>)
ENTRY(qoriFilterGaussianBorder_16s_C3R, qor::runWithValue<int16_t, 3>)
ENTRY(qoriFilterGaussian_32f_C1R, qor::run32<float, 1>)
ENTRY(qoriFilterGaussian_32f_C1R_L, qor::run<float, 1>)
ENTRY(qoriFilterGaussianBorder_32f_C1R, qor::runWithValue<float, 1>)
ENTRY(qoriFilterGaussian_32f_C3R, qor::run32<float, 3>)
ENTRY(qoriFilterGaussian_32f_C3R_L, qor::run<float, 3>)
ENTRY(qoriFilterGaussianBorder_32f_C3R, qor::runWithValue<float, 3>)
