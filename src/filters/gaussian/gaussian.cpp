// Gaussian smoothing: along the rows into a ring of floats, then down its columns.
//
// Both passes add up a window folded about its centre. Where the order of these additions changes along a row, it does
// so by the place in the row, so that every way to run the filter gives the same bits.

#include "qorcv/gaussian.h"

#include "filters/pipeline/sizes.h"
#include "filters/ring.h"
#include "frame/cache.h"
#include "frame/entry.h"
#include "frame/sums.h"

namespace qor {
namespace {

// The taps of a symmetric window: first that of the outermost pair, last that of the centre. N of them are kept in
// registers, or any number for N = 0.
template<int N>
struct HalfKernel
{
    decltype(held<N>((const float*)nullptr)) taps;
    ptrdiff_t count;

    HalfKernel(const float* taps, ptrdiff_t count) : taps(held<N>(taps)), count(count) {}
    ptrdiff_t radius() const { return (N > 0 ? N : count) - 1; }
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
    if constexpr (std::is_same_v<T, float>) {
        return at(a) + at(b);
    } else {
        auto eightSums = [=](ptrdiff_t x) {
            return _mm256_cvtepi32_ps(_mm256_add_epi32(integers(a + x), integers(b + x)));
        };
        return {eightSums(at.x), eightSums(at.x + 8)};
    }
}

// The samples that the taps of half a kernel meet: x(i) is a pair of them, or the centre for i = radius.
template<class Samples>
struct Folded
{
    Samples samples;
    ptrdiff_t radius;

    auto operator()(ptrdiff_t i) const
    {
        if (i == radius) return samples(i);
        return pairSum(samples.at, samples.where(i), samples.where(2 * radius - i));
    }
};

// The weighted sum of a window, added up in the given order.
template<int... order, int N>
auto inOrder(const HalfKernel<N>& k)
{
    return [k](auto samples) { return fused<order...>(k.taps, Folded<decltype(samples)>{samples, k.radius()}); };
}

// The order of most sums.
template<int N>
auto mainOrder(const HalfKernel<N>& k)
{
    if constexpr (N == 2) return inOrder<1, 0>(k);
    else if constexpr (N == 3) return inOrder<1, 0, 2>(k);
    else if constexpr (N == 4) return inOrder<1, 0, 2, 3>(k);
    else
        return [k](auto samples) {
            const Folded<decltype(samples)> x{samples, k.radius()};
            return fma(k.taps[x.radius], x(x.radius), addFused(k.taps[0] * x(0), 1, x.radius, k.taps, x));
        };
}

// Runs the values of a stretch that belong to no block: blocks begin at a multiple of eight values if the stretch is
// long.
template<class T, class Run, class Sum>
void runSingles(const Run& run, ptrdiff_t from, ptrdiff_t to, const Sum& sum)
{
    const ptrdiff_t n = to - from, head = -from & 7, block = sizeof(T) == 1 ? 8 : 4;
    const bool isLong = n >= (sizeof(T) == 1 ? 32 + head : 29);
    const ptrdiff_t first = isLong ? from + head : from;
    run(from, first, sum);
    run(to - (to - first) % block, to, sum);
}

// The recipe for a row of `width` pixels.
template<class T, int channels, int N, class Run>
void sumAlongRow(const Run& run, ptrdiff_t width, const Ends& ends, const HalfKernel<N>& k)
{
    constexpr bool isFloat = std::is_same_v<T, float>;
    const ptrdiff_t n = width * channels, r = k.radius();
    const bool wide = width >= 2 * r, leftEnd = wide && ends.low == 0, rightEnd = wide && ends.high == 0;

    run(0, n, mainOrder(k));
    if constexpr (isFloat ? N == 3 : N == 4) {
        const ptrdiff_t left = leftEnd ? r * channels : 0, right = rightEnd ? n - r * channels : n;
        auto sum = [k](auto samples) {
            if constexpr (isFloat) return inOrder<2, 0, 1>(k)(samples);
            else return inOrder<2, 1>(k)(samples) + inOrder<3, 0>(k)(samples);
        };
        runSingles<T>(run, 0, left, sum);
        runSingles<T>(run, left, right, sum);
        runSingles<T>(run, right, n, sum);
    } else if constexpr (N == 2 && !isFloat && channels == 1) {
        if (leftEnd) run(0, 1, inOrder<0, 1>(k));
        if (rightEnd) run(n - 1, n, inOrder<0, 1>(k));
    } else if constexpr (N == 3 && !isFloat && channels == 1) {
        const bool constant = ends.edge == Edge::constant;
        if (leftEnd) {
            run(0, 2, inOrder<1, 2, 0>(k));
            if (constant) run(0, 1, inOrder<0, 2, 1>(k));
        }
        if (rightEnd) {
            if (constant) run(n - 2, n - 1, inOrder<1, 2, 0>(k)), run(n - 1, n, inOrder<0, 2, 1>(k));
            else if (ends.edge == Edge::replicate) run(n - 2, n - 1, inOrder<0, 2, 1>(k));
            else run(n - 2, n - 1, inOrder<2, 0, 1>(k));
        }
    }
}

template<class T, int channels, int N>
void smooth(const Image<const T>& src, const Image<T>& dst, const Border& border, const T* value,
            const HalfKernel<N>& k, uint8_t* buffer)
{
    const ptrdiff_t n = dst.values(), r = k.radius(), size = 2 * r + 1, stride = (n + 15) / 16 * 16;
    Workspace memory(buffer);
    float* const ringMemory = memory.take<float>(size * stride, 64);
    // The patch and the window take turns: rows are made in between the writing of others.
    const float** const window = memory.take<const float*>(0);
    T* const patch = memory.take<T>(0);
    const Ring<float> ring{ringMemory, stride, size, window};
    const WindowRows<T> rows{src, border.columns, value, r, r, patch};
    const Output output(dst);

    auto makeRow = [&](ptrdiff_t y, float* out) {
        if (y == madeUp) {
            for (float* pixel = out; pixel < out + n; pixel += channels) std::copy_n(value, channels, pixel);
        } else {
            sumRow(rows, y, out, [&](auto run) { sumAlongRow<T, channels>(run, src.width, border.columns, k); });
        }
    };
    auto writeRow = [&](ptrdiff_t y, const float* const* results) {
        auto sums = [where = downColumns < N == 0 ? 0 : 2 * N - 1 > (results)](auto sum) {
            return [=](auto at) { return sum(Samples{at, where}); };
        };
        const ptrdiff_t singles = N == 3 ? n % 4 : 0;
        output.compute(dst.row(y), 0, n - singles, sums(mainOrder(k)));
        if constexpr (N == 3) output.compute(dst.row(y), n - singles, n, sums(inOrder<2, 0, 1>(k)));
    };
    filterRows(ring, src.height, r, border.rows, makeRow, writeRow);
}

// How both kinds of spec begin, at any address.
struct Header
{
    int32_t kernelSize, tapsOffset;
    QorPixelType dataType;
    QoriBorderWord border;
    int32_t shift;
};

Header headerOf(const void* spec)
{
    Header header;
    std::memcpy(&header, spec, sizeof header);
    return header;
}

// The taps follow the header from an aligned address on.
template<class T>
T* tapsOf(const void* spec, size_t alignment)
{
    return Workspace((char*)spec + sizeof(Header)).take<T>(0, alignment);
}
float* tapsOf(const QoriFilterGaussianSpecL* spec) { return tapsOf<float>(spec, 64); }

Bytes specBytes(int32_t kernelSize) { return rowBytes<float>(kernelSize / 2 + 1, 1) + 128; }

// The classic spec holds the whole kernel, which no run reads. Then follows the other kind of spec.
Bytes classicPartBytes(const Header& header)
{
    return Bytes(header.dataType == qorPixel32f ? 32 : 16) * header.kernelSize + 36;
}
auto* innerSpec(const QoriFilterGaussianSpec* spec)
{
    return (QoriFilterGaussianSpecL*)((char*)spec + ptrdiff_t(classicPartBytes(headerOf(spec))));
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

bool accepts(QoriBorderWord word)
{
    return Border::accepts(word) || (word <= 255 && (word & qoriEdgeMemAll) == qoriEdgeMemAll);
}

// A Gaussian whose centre is 1, however narrow it is.
float bell(ptrdiff_t distance, float sigma)
{
    const float x = distance;
    return distance == 0 ? 1 : std::exp(-(x * x) / (sigma * (sigma + sigma)));
}

QorResult getSpecSizeL(int32_t kernelSize, QorPixelType type, int32_t channels, int64_t* specSize,
                       int64_t* initBufferSize)
{
    if (!specSize || !initBufferSize) return qorResultNullPointer;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    *specSize = int64_t(specBytes(kernelSize));
    *initBufferSize = 64;
    return qorResultOk;
}

QorResult getSpecSize(int32_t kernelSize, QorPixelType type, int32_t channels, int32_t* specSize,
                      int32_t* initBufferSize)
{
    if (!specSize || !initBufferSize) return qorResultNullPointer;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    if (const QorResult fault =
            answerSize(specSize, classicPartBytes({kernelSize, 0, type, 0, 0}) + specBytes(kernelSize)))
        return fault;
    *initBufferSize = 64;
    return qorResultOk;
}

template<class Roi>
Bytes bufferBytes(Roi roi, int32_t kernelSize, int32_t channels)
{
    return (Bytes(kernelSize) + 1) * roundedUp(rowBytes<float>(roi.width, channels), 64) + Bytes(12) * kernelSize + 64;
}

QorResult getBufferSizeL(QoriRegionSizeL roi, int32_t kernelSize, QorPixelType type, QoriBorderWord border,
                         int32_t channels, int64_t* bufferSize)
{
    if (!bufferSize) return qorResultNullPointer;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    if (!accepts(border)) return qorResultBorderUnsupported;
    return answerSize(bufferSize, bufferBytes(roi, kernelSize, channels));
}

// The classic buffer has room for pipelines, although smoothing does without them.
template<class T, int channels>
Bytes pipelineBytes(QoriRegionSize roi, Bytes kernelSize)
{
    const Bytes rows = std::min<Bytes>(roi.height, kernelSize);
    const Bytes width = roundedUp((roi.width + kernelSize) * channels, 8);
    const Bytes held = std::is_same_v<T, float> ? 4 * (rows + 2 * kernelSize) : 2 * (rows + 2 * kernelSize - 1);
    return held * width + rowPipelineBytes<T, channels>(kernelSize)
           + columnPipelineBytes<T, channels>(roi.width, kernelSize) + 8 * (rows + kernelSize) + 192;
}

QorResult getBufferSize(QoriRegionSize roi, int32_t kernelSize, QorPixelType type, int32_t channels, int32_t* specSize,
                        int32_t* bufferSize)
{
    if (!specSize || !bufferSize) return qorResultNullPointer;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;

    auto pipelines = [&](auto pixel) {
        using T = decltype(pixel);
        return channels == 1 ? pipelineBytes<T, 1>(roi, kernelSize) : pipelineBytes<T, 3>(roi, kernelSize);
    };
    const Bytes classic = type == qorPixel8u    ? pipelines(uint8_t())
                          : type == qorPixel16u ? pipelines(uint16_t())
                          : type == qorPixel16s ? pipelines(int16_t())
                                                : pipelines(float());
    int32_t size = 0, unused = 0;
    if (const QorResult fault = answerSize(&size, std::max(classic, bufferBytes(roi, kernelSize, channels))))
        return fault;
    if (const QorResult fault = getSpecSize(kernelSize, type, channels, specSize, &unused)) return fault;
    *bufferSize = size;
    return qorResultOk;
}

QorResult initL(QoriRegionSizeL roi, int32_t kernelSize, float sigma, QoriBorderWord border, QorPixelType type,
                int32_t channels, QoriFilterGaussianSpecL* spec, uint8_t* buffer)
{
    if (!spec || !buffer) return qorResultNullPointer;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (const QorResult fault = checkFormat(kernelSize, type, channels)) return fault;
    if (!(sigma > 0)) return qorResultBadArgument;
    if (!accepts(border)) return qorResultBorderUnsupported;

    const ptrdiff_t r = kernelSize / 2;
    float* const taps = tapsOf(spec);
    float pairs = 0;
    for (ptrdiff_t i = 0; i <= r; ++i) {
        taps[i] = bell(r - i, sigma);
        if (i < r) pairs = fma(taps[i], 2, pairs);
    }
    const float scale = 1 / (1 + pairs);
    for (ptrdiff_t i = 0; i <= r; ++i) taps[i] *= scale;

    Header header = headerOf(spec); // the border is not part of it
    header = {kernelSize, 64, type, header.border, 0};
    std::memcpy(spec, &header, sizeof header);
    return qorResultOk;
}

QorResult init(QoriRegionSize roi, int32_t kernelSize, float sigma, QoriBorderWord border, QorPixelType type,
               int32_t channels, QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!spec || !buffer) return qorResultNullPointer;
    int32_t specSize, bufferSize;
    if (const QorResult fault = getBufferSize(roi, kernelSize, type, channels, &specSize, &bufferSize)) return fault;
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
    return initL({roi.width, roi.height}, kernelSize, sigma, border, type, channels, innerSpec(spec), buffer);
}

template<class T, int channels>
QorResult filterL(const T* src, int64_t srcStep, T* dst, int64_t dstStep, QoriRegionSizeL roi, QoriBorderWord border,
                  const T* value, const QoriFilterGaussianSpecL* spec, uint8_t* buffer)
{
    if (!src || !dst || !buffer || !spec) return qorResultNullPointer;
    if (std::min(srcStep, dstStep) < rowBytes<T>(roi.width, channels)) return qorResultStepTooSmall;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (srcStep % sizeof(T) || dstStep % sizeof(T)) return qorResultStepMisaligned;
    if (!accepts(border)) return qorResultBorderUnsupported;
    const bool allInMemory = (border & qoriEdgeMemAll) == qoriEdgeMemAll;
    if (!allInMemory && (border & 15) == qoriEdgeConstant && !value) return qorResultNullPointer;
    const int32_t kernelSize = headerOf(spec).kernelSize;
    if (!isKernelSize(kernelSize)) return qorResultBadArgument;

    auto run = [&]<int N>(std::integral_constant<int, N>) {
        smooth<T, channels>({src, srcStep, roi.width, roi.height, channels},
                            {dst, dstStep, roi.width, roi.height, channels}, Border(border), value,
                            HalfKernel<N>(tapsOf(spec), kernelSize / 2 + 1), buffer);
    };
    switch (kernelSize) {
    case 3: run(std::integral_constant<int, 2>()); break;
    case 5: run(std::integral_constant<int, 3>()); break;
    case 7: run(std::integral_constant<int, 4>()); break;
    default: run(std::integral_constant<int, 0>());
    }
    return qorResultOk;
}

template<class T, int channels>
QorResult filter(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
                 const T* value, const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!src || !dst || !spec || !buffer) return qorResultNullPointer;
    if (srcStep < 1 || dstStep < 1) return qorResultStepTooSmall;
    if (roi.height < 1 || roi.width < 1) return qorResultBadSize;
    if (!isKernelSize(headerOf(spec).kernelSize)) return qorResultBadArgument;
    return filterL<T, channels>(src, srcStep, dst, dstStep, {roi.width, roi.height}, border, value, innerSpec(spec),
                                buffer);
}

template<class T>
QorResult filterWithValue(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, T value,
                          const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!spec) return qorResultNullPointer;
    return filter<T, 1>(src, srcStep, dst, dstStep, roi, headerOf(spec).border, &value, spec, buffer);
}
template<class T>
QorResult filterWithValues(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, const T* value,
                           const QoriFilterGaussianSpec* spec, uint8_t* buffer)
{
    if (!spec) return qorResultNullPointer;
    return filter<T, 3>(src, srcStep, dst, dstStep, roi, headerOf(spec).border, value, spec, buffer);
}

} // namespace
} // namespace qor

ENTRY(qoriFilterGaussianGetSpecSize, qor::getSpecSize)
ENTRY(qoriFilterGaussianGetSpecSize_L, qor::getSpecSizeL)
ENTRY(qoriFilterGaussianGetBufferSize, qor::getBufferSize)
ENTRY(qoriFilterGaussianGetBufferSize_L, qor::getBufferSizeL)
ENTRY(qoriFilterGaussianInit, qor::init)
ENTRY(qoriFilterGaussianInit_L, qor::initL)

ENTRY(qoriFilterGaussian_8u_C1R_L, qor::filterL<uint8_t, 1>)
ENTRY(qoriFilterGaussian_16u_C1R_L, qor::filterL<uint16_t, 1>)
ENTRY(qoriFilterGaussian_16s_C1R_L, qor::filterL<int16_t, 1>)
ENTRY(qoriFilterGaussian_32f_C1R_L, qor::filterL<float, 1>)
ENTRY(qoriFilterGaussian_8u_C3R_L, qor::filterL<uint8_t, 3>)
ENTRY(qoriFilterGaussian_16u_C3R_L, qor::filterL<uint16_t, 3>)
ENTRY(qoriFilterGaussian_16s_C3R_L, qor::filterL<int16_t, 3>)
ENTRY(qoriFilterGaussian_32f_C3R_L, qor::filterL<float, 3>)

ENTRY(qoriFilterGaussian_8u_C1R, qor::filter<uint8_t, 1>)
ENTRY(qoriFilterGaussian_16u_C1R, qor::filter<uint16_t, 1>)
ENTRY(qoriFilterGaussian_16s_C1R, qor::filter<int16_t, 1>)
ENTRY(qoriFilterGaussian_32f_C1R, qor::filter<float, 1>)
ENTRY(qoriFilterGaussian_8u_C3R, qor::filter<uint8_t, 3>)
ENTRY(qoriFilterGaussian_16u_C3R, qor::filter<uint16_t, 3>)
ENTRY(qoriFilterGaussian_16s_C3R, qor::filter<int16_t, 3>)
ENTRY(qoriFilterGaussian_32f_C3R, qor::filter<float, 3>)

ENTRY(qoriFilterGaussianBorder_8u_C1R, qor::filterWithValue<uint8_t>)
ENTRY(qoriFilterGaussianBorder_16u_C1R, qor::filterWithValue<uint16_t>)
ENTRY(qoriFilterGaussianBorder_16s_C1R, qor::filterWithValue<int16_t>)
ENTRY(qoriFilterGaussianBorder_32f_C1R, qor::filterWithValue<float>)
ENTRY(qoriFilterGaussianBorder_8u_C3R, qor::filterWithValues<uint8_t>)
ENTRY(qoriFilterGaussianBorder_16u_C3R, qor::filterWithValues<uint16_t>)
ENTRY(qoriFilterGaussianBorder_16s_C3R, qor::filterWithValues<int16_t>)
ENTRY(qoriFilterGaussianBorder_32f_C3R, qor::filterWithValues<float>)
