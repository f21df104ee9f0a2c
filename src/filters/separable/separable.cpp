// The general separable filter: a row kernel and a column kernel of the caller's own.
//
// Each source row is filtered along itself into a ring of floats, from which the output rows are formed. A float sum
// depends on the order of its additions, and here this order depends on the pixel type, the channels, the number of
// taps and the place in the row. `rowSums` and `filterColumns` are the tables of the orders.

#include "qorcv/separable.h"

#include "filters/ring.h"
#include "frame/cache.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "frame/sums.h"

#include <initializer_list>
#include <numeric>
#include <tuple>
#include <utility>

namespace qor {
namespace {

// The terms in turn, but the second one before the first.
template<class Taps, class X>
auto fromSecond(ptrdiff_t n, const Taps& k, X x)
{
    return addFused(fma(k[0], x(0), k[1] * x(1)), 2, n, k, x);
}

// Adds whole blocks of terms, from term i on, to eight partial sums, which are then joined. The first partial sum
// starts with what was added before.
template<int size, class V, class Add>
V addBlocks(V start, ptrdiff_t& i, ptrdiff_t n, Add add)
{
    if (n - i < size) return start;
    V partial[8] = {start, 0, 0, 0, 0, 0, 0, 0};
    for (; n - i >= size; i += size)
        for (int j = 0; j < 8; ++j) partial[j] = add(partial[j], i + j);
    for (int j = 0; j < 4; ++j) partial[j] = partial[j] + partial[j + 4];
    return (partial[0] + partial[2]) + (partial[1] + partial[3]);
}

// Blocks of sixteen terms, then one of eight; the rest one by one.
template<class Taps, class X>
auto inBlocks(ptrdiff_t n, const Taps& k, X x)
{
    using V = decltype(x(0));
    ptrdiff_t i = 0;
    V sum = addBlocks<16, V>(0, i, n, [&](V s, ptrdiff_t j) { return s + fma(k[j], x(j), k[j + 8] * x(j + 8)); });
    sum = addBlocks<8, V>(sum, i, n, [&](V s, ptrdiff_t j) { return fma(k[j], x(j), s); });
    return addRounded(sum, i, n, k, x);
}

// Sixteen values of which the first eight are from a and the others from b; a single value is from b.
inline float joined(float, float b) { return b; }
inline Wide joined(Wide a, Wide b) { return {a.low, b.high}; }

// Like `inThrees`, but in the first six of each eight pixels a group starts with its middle term. `place` is that of
// the first value in a stretch of four-channel pixels: eight of them are 32 values, and among sixteen values the order
// changes in the middle or not at all.
template<class Taps, class X>
auto inThreesFromMiddle(ptrdiff_t n, const Taps& k, X x, ptrdiff_t place)
{
    using V = decltype(x(0));
    const ptrdiff_t last = place % 32 + ptrdiff_t(sizeof(V) / sizeof(float)) - 1;
    const ptrdiff_t start = last < 24 ? 1 : 2, next = 3 - start; // for the second half
    V sum = k[0] * x(0);
    ptrdiff_t i = 1;
    for (; i + 3 <= n; i += 3) {
        auto tap = [&](ptrdiff_t a, ptrdiff_t b) { return joined(V(k[i + a]), V(k[i + b])); };
        auto sample = [&](ptrdiff_t a, ptrdiff_t b) { return joined(x(i + a), x(i + b)); };
        const V group = fma(tap(2, next), sample(2, next), tap(1, start) * sample(1, start));
        sum = sum + fma(k[i], x(i), group);
    }
    return addFused(sum, i, n, k, x);
}

// Pairs of products are added as integers and join the sum two at a time. The last one to four terms follow singly.
template<class Taps, class X>
auto inPairs(ptrdiff_t n, const Taps& k, X x)
{
    decltype(exactSum(0, 1, k, x)) sum = 0;
    ptrdiff_t i = 0;
    for (; n - i > 4; i += 4) sum = sum + (exactSum(i, i + 2, k, x) + exactSum(i + 2, i + 4, k, x));
    for (; i < n; ++i) sum = sum + exactSum(i, i + 1, k, x);
    return sum;
}

// Three terms around the place in the row that x is for. Two neighbouring products are added as integers: those of the
// pair that starts at an even place of the row.
template<int N, class Where>
float withEvenPair(const ExactTaps<N>& k, Samples<One, Where> x)
{
    const int pairEnd = x.at.x % 2 ? 2 : 1;
    return exactSum(0, pairEnd, k, x) + exactSum(pairEnd, 3, k, x);
}
template<int N, class Where>
Woven withEvenPair(const ExactTaps<N>& k, Samples<SixteenFrom, Where> x)
{
    if (!k.narrow) [[unlikely]] {
        float sums[16];
        for (int i = 0; i < 16; ++i) sums[i] = withEvenPair(k, Samples{One{x.at.x + i}, x.where});
        return woven(sixteen(sums));
    }
    auto words = [&](ptrdiff_t i) { return sixteenWords(x.where(i) + x.at.x); };
    auto sum = [](__m256i a, __m256i b, int taps) {
        const __m256i both = _mm256_set1_epi32(taps);
        return Woven(_mm256_cvtepi32_ps(_mm256_madd_epi16(_mm256_unpacklo_epi16(a, b), both)),
                     _mm256_cvtepi32_ps(_mm256_madd_epi16(_mm256_unpackhi_epi16(a, b), both)));
    };
    const __m256i odd = _mm256_set1_epi32(x.at.x % 2 ? 0xFFFF : 0xFFFF0000), middle = words(1);
    return sum(words(0), _mm256_and_si256(odd, middle), k.pair(0))
           + sum(_mm256_andnot_si256(odd, middle), words(2), k.pair(1));
}

// The kernels of 8u and 16s images are 16-bit integers with a divisor, those of the others floats.
template<class T>
constexpr bool wholeTaps = std::is_same_v<T, uint8_t> || std::is_same_v<T, int16_t>;
template<class T>
using TapOf = std::conditional_t<wholeTaps<T>, int16_t, float>;

// The start of the caller's spec; the taps lie behind it. The pointers to taps of the other kind are null.
struct Spec
{
    enum Kind : uint32_t { taps16s, taps32f } tapsKind;
    int32_t kernelWidth, kernelHeight, divisor, reserved;
    const int16_t* rowTaps16s;
    const float* rowTaps32f;
    const int16_t* columnTaps16s;
    const float* columnTaps32f;
    int32_t channels;

    float factor() const { return 1.0f / float(divisor); }
};

// Integer taps as floats, times a factor.
const float* floats(Workspace& memory, const int16_t* taps, ptrdiff_t count, float factor)
{
    float* const result = memory.take<float>(count);
    std::transform(taps, taps + count, result, [=](int16_t tap) { return tap * factor; });
    return result;
}

template<class T>
struct RowKernel
{
    ptrdiff_t count;
    const TapOf<T>* taps;
    const float *plain, *divided; // the taps as floats
    float factor;                 // 1 / divisor
    bool narrow = true;           // the products that are added as integers, all or two at a time, fit into 32 bits

    RowKernel(const Spec& spec, Workspace& memory) : count(spec.kernelWidth), factor(spec.factor())
    {
        if constexpr (wholeTaps<T>) {
            taps = spec.rowTaps16s;
            plain = floats(memory, taps, count, 1);
            divided = floats(memory, taps, count, factor);
            const ptrdiff_t added = sizeof(T) == 1 ? count : std::min<ptrdiff_t>(count, 2);
            for (ptrdiff_t i = 0; i + added <= count; ++i) narrow &= exactTaps<T, 0>(taps + i, added).narrow;
        } else {
            plain = divided = taps = spec.rowTaps32f;
        }
    }
};

// Pixels of a row that are summed in one way: those from the end of the stretch before on.
template<class Sum>
struct Stretch
{
    ptrdiff_t end;
    Sum sum;
};
template<class Sum>
Stretch(ptrdiff_t, Sum) -> Stretch<Sum>;

// The lengths for which most pixels have orders of their own.
template<int length>
constexpr bool isShort = length == 3 || length == 5;

// How the pixels of a row are summed, as a tuple of stretches. N is the number of taps, or 0 for any. The pixels whose
// windows lie in the row are its inside; the first of them often take another order than all others.
template<class S, int channels, int N>
auto rowSums(const RowKernel<S>& kernel, ptrdiff_t width)
{
    const ptrdiff_t n = N > 0 ? N : kernel.count, begin = (n - 1) / 2, inside = std::max<ptrdiff_t>(0, width - n + 1);
    const ptrdiff_t eights = std::max<ptrdiff_t>(0, inside - 1) / 8 * 8, sixteens = inside / 16 * 16;
    const auto k = held<N>(kernel.plain), t = held<N>(kernel.divided);
    const float f = kernel.factor;

    auto everywhere = [=](const auto& sum) { return std::tuple(Stretch{width, sum}); };
    auto innerFirst = [=](ptrdiff_t pixels, const auto& inner, const auto& others) {
        return std::tuple(Stretch{begin, others}, Stretch{begin + pixels, inner}, Stretch{width, others});
    };

    if constexpr (std::is_same_v<S, uint8_t>) {
        const ExactTaps<N> taps{held<N>(kernel.taps), kernel.narrow};
        auto exact = [=](auto x) { return f * exactSum(0, n, taps, x); };
        auto inner = [=](auto x) {
            if constexpr (isShort<N>) return inTurn(n, t, x);
            else if constexpr (channels == 3) return inThrees(n, t, x);
            else return inThreesFromMiddle(n, t, x, x.at.x - begin * channels);
        };
        if constexpr (channels == 1) return everywhere(exact);
        else return innerFirst(eights, inner, exact);
    } else if constexpr (std::is_same_v<S, int16_t> && channels == 1) {
        const ExactTaps<N> taps{held<N>(kernel.taps), kernel.narrow};
        auto pairs = [=](auto x) { return f * inPairs(n, taps, x); };
        if constexpr (N == 3) {
            auto evenPair = [=](auto x) { return f * withEvenPair(taps, x); };
            auto second = [=](auto x) { return f * fromSecond(n, k, x); };
            auto others = [=](auto x) { return fma(f, fused<2, 1>(k, x), k[0] * (f * x(0))); };
            const bool isWide = width > 16;
            return std::tuple(Stretch{begin, others}, Stretch{begin + (isWide ? inside : 0), evenPair},
                              Stretch{begin + (isWide ? inside : inside / 4 * 4), second}, Stretch{width, others});
        } else if constexpr (N == 5) {
            auto rest = [=](auto x) { return f * fma(k[4], x(4), fused<2, 1>(k, x) + fused<3, 0>(k, x)); };
            auto ends = [=](auto x) {
                return f * fma(k[4], x(4), (k[0] * x(0) + k[2] * x(2)) + (k[1] * x(1) + k[3] * x(3)));
            };
            return std::tuple(Stretch{begin, ends}, Stretch{begin + sixteens, pairs}, Stretch{begin + inside, rest},
                              Stretch{width, ends});
        } else {
            auto rest = [=](auto x) { return f * inLanes<8, true, true>(n, k, x); };
            auto others = [=](auto x) { return f * inLanes<16, true, false>(n, k, x); };
            return std::tuple(Stretch{begin, others}, Stretch{begin + sixteens, pairs},
                              Stretch{begin + inside / 2 * 2, rest}, Stretch{width, others});
        }
    } else if constexpr (channels == 1) {
        auto inner = [=](auto x) {
            if constexpr (N == 5) return fused<4, 3, 2, 1, 0>(k, x);
            else return addRounded(0, 0, n, k, x);
        };
        auto others = [=](auto x) {
            if constexpr (isShort<N>) return fromSecond(n, k, x);
            else return inLanes<16, true, false>(n, k, x);
        };
        if constexpr (N == 3) return everywhere(others);
        else return innerFirst(eights, inner, others);
    } else if constexpr (channels == 4) {
        return everywhere([=](auto x) {
            if constexpr (wholeTaps<S>) return f * inLanes<8, false, false>(n, k, x);
            else return inLanes<8, true, true>(n, k, x);
        });
    } else {
        const ptrdiff_t four = N == 3 && inside - eights > 4 ? 4 : 0;
        auto inner = [=](auto x) {
            if constexpr (isShort<N>) return inTurn(n, t, x);
            else return inThrees(n, t, x);
        };
        auto others = [=](auto x) {
            if constexpr (isShort<N>) return f * fromSecond(n, k, x);
            else if constexpr (std::is_same_v<S, float>) return inBlocks(n, k, x);
            else return f * inLanes<8, true, true>(n, k, x);
        };
        if constexpr (isShort<N> && std::is_same_v<S, float>) return everywhere(others);
        else return innerFirst(eights + four, inner, others);
    }
}

// Filters row y of the source along itself.
template<class S, class... Sums>
void filterRow(const WindowRows<S>& rows, const std::tuple<Stretch<Sums>...>& sums, ptrdiff_t y, float* out)
{
    sumRow(rows, y, out, [&](auto run) {
        ptrdiff_t done = 0;
        auto runNext = [&](const auto& stretch) {
            const ptrdiff_t end = stretch.end * rows.image.channels;
            run(std::exchange(done, end), end, stretch.sum);
        };
        std::apply([&](const auto&... stretches) { (runNext(stretches), ...); }, sums);
    });
}

// The sum of the row taps, which makes a constant row from its pixel.
template<class T, int channels>
float tapSum(const RowKernel<T>& kernel)
{
    const ptrdiff_t n = kernel.count;
    const auto k = kernel.taps;
    auto one = [](ptrdiff_t) { return 1.0f; };
    if constexpr (wholeTaps<T>) {
        return float(std::accumulate(k, k + n, int64_t(0)));
    } else if constexpr (channels == 1) {
        return inLanes<16, true, false>(n, k, one);
    } else {
        ptrdiff_t i = 0;
        const float sum = addBlocks<16, float>(0, i, n, [=](float s, ptrdiff_t j) { return s + (k[j + 8] + k[j]); });
        return addRounded(sum, i, n, k, one);
    }
}

// Integer taps that are divided when they are needed.
struct DividedTaps
{
    const int16_t* taps;
    float factor;
    float operator[](ptrdiff_t i) const { return taps[i] * factor; }
};

template<class T>
struct ColumnKernel
{
    ptrdiff_t count, kept;
    const float* taps; // the first `kept` of them, divided
    DividedTaps all;

    ColumnKernel(const Spec& spec, Workspace& memory) : count(spec.kernelHeight), kept(count)
    {
        if constexpr (wholeTaps<T>) {
            if (spec.kernelWidth == 1) kept = std::min<ptrdiff_t>(count, 48); // the buffer has no room for more
            all = {spec.columnTaps16s, spec.factor()};
            taps = floats(memory, all.taps, kept, all.factor);
        } else {
            taps = spec.columnTaps32f;
        }
    }
};

// Forms an output row from those in the window.
template<class D, int N>
void filterColumns(const Output& output, const ColumnKernel<D>& kernel, const float* const* window, D* out,
                   ptrdiff_t values)
{
    const ptrdiff_t n = N > 0 ? N : kernel.count;
    const auto k = held<N>(kernel.taps);
    output.compute(out, 0, values, [=, where = downColumns<N>(window), kept = kernel.kept, all = kernel.all](auto at) {
        const Samples x{at, where};
        if constexpr (wholeTaps<D> && N == 0) return addFused(inTurn(kept, k, x), kept, n, all, x);
        else if constexpr (isShort<N> && std::is_same_v<D, float>) return fromSecond(n, k, x);
        else if constexpr (isShort<N> || wholeTaps<D>) return inTurn(n, k, x);
        else return addRounded(k[0] * x(0), 1, n, k, x);
    });
}

// Calls work(n) with a usual number of taps, which are then kept in registers, or with 0.
template<class Work>
auto withLength(ptrdiff_t length, const Work& work)
{
    switch (length) {
    case 3: return work(std::integral_constant<int, 3>());
    case 5: return work(std::integral_constant<int, 5>());
    case 7: return work(std::integral_constant<int, 7>());
    case 9: return work(std::integral_constant<int, 9>());
    default: return work(std::integral_constant<int, 0>());
    }
}

template<class S, class D, int channels>
void filter(const Image<const S>& src, const Image<D>& dst, const Border& border, const S* value, const Spec& spec,
            uint8_t* buffer)
{
    const ptrdiff_t kh = spec.kernelHeight, values = dst.values();
    Workspace memory(buffer);
    const float** const window = memory.take<const float*>(kh);
    const Ring<float> ring{memory.take<float>(kh * values, 32), values, kh, window};
    const RowKernel<S> row(spec, memory);
    const ColumnKernel<D> column(spec, memory);

    const ptrdiff_t before = (row.count - 1) / 2, after = row.count - 1 - before;
    Ends rowEnds = border.columns, columnEnds = border.rows;
    rowEnds.low = std::min(rowEnds.low, before); // no window reaches further
    rowEnds.high = std::min(rowEnds.high, after);
    columnEnds.mirrorInside = true;
    const WindowRows<S> rows{src, rowEnds, value, before, after, memory.take<S>(3 * (before + after) * channels)};

    auto makeConstantRow = [&](float* out) {
        const float sum = tapSum<S, channels>(row);
        float pixel[channels];
        for (int c = 0; c < channels; ++c) pixel[c] = value[c] * sum / float(spec.divisor);
        copyPixels<float>(out, nullptr, 0, dst.width, 0, channels, {Edge::constant}, pixel);
    };
    const Output output(dst);
    const auto writeRow = withLength(kh, [](auto n) { return filterColumns<D, n>; });
    withLength(row.count, [&](auto n) {
        const auto sums = rowSums<S, channels, n>(row, dst.width);
        filterRows(
            ring, dst.height, (kh - 1) / 2, columnEnds,
            [&](ptrdiff_t y, float* out) {
                if (y == madeUp) makeConstantRow(out);
                else filterRow(rows, sums, y, out);
            },
            [&](ptrdiff_t y, const float* const* rows) { writeRow(output, column, rows, dst.row(y), values); });
    });
}

// Runs `work` with the exception of denormal numbers masked. The caller's control word comes back, and with it the
// flags as they were, unless he masks this exception himself and none occurred: then he keeps the flags that the work
// raised.
template<class Work>
void withDenormals(const Work& work)
{
    const unsigned callers = _mm_getcsr(), left = runWith(callers | _MM_MASK_DENORM, work);
    if (((left ^ callers) & (_MM_MASK_DENORM | _MM_EXCEPT_DENORM)) == 0) _mm_setcsr(left);
}

template<class S, int channels>
using BorderValue = std::conditional_t<channels == 1, S, const S*>;

template<class S, class D, int channels>
QorResult run(const S* src, int64_t srcStep, D* dst, int64_t dstStep, QoriRegionSizeL roi, QoriBorderWord border,
              BorderValue<S, channels> borderValue, const QoriFilterSeparableSpec* spec, uint8_t* buffer)
{
    if (!src || !dst || !buffer || !spec) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    const S* value;
    if constexpr (channels == 1) value = &borderValue;
    else value = borderValue;
    if (!value) return qorResultNullPointer;
    if (srcStep < rowBytes<S>(roi.width, channels)) return qorResultStepTooSmall;
    if (dstStep < rowBytes<D>(roi.width, channels)) return qorResultStepTooSmall;
    if (srcStep % sizeof(S) || dstStep % sizeof(D)) return qorResultStepMisaligned;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;
    Spec header;
    std::memcpy(&header, spec, sizeof header);
    if (header.tapsKind != (wholeTaps<S> ? Spec::taps16s : Spec::taps32f)) return qorResultSpecMismatch;

    const Image<const S> from{src, srcStep, roi.width, roi.height, channels};
    const Image<D> to{dst, dstStep, roi.width, roi.height, channels};
    withDenormals([&] { filter<S, D, channels>(from, to, Border(border), value, header, buffer); });
    return qorResultOk;
}

template<class S, class D, int channels>
QorResult run32(const S* src, int32_t srcStep, D* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
                BorderValue<S, channels> borderValue, const QoriFilterSeparableSpec* spec, uint8_t* buffer)
{
    return run<S, D, channels>(src, srcStep, dst, dstStep, {roi.width, roi.height}, border, borderValue, spec, buffer);
}

bool isOneOf(int32_t value, std::initializer_list<int32_t> choices)
{
    return std::find(choices.begin(), choices.end(), value) != choices.end();
}

QorResult specSize(QoriRegionSize kernel, QorPixelType tapsType, int32_t channels, int32_t* size)
{
    if (kernel.width < 1 || kernel.height < 1) return qorResultBadSize;
    if (!size) return qorResultNullPointer;
    if (!isOneOf(tapsType, {qorPixel16s, qorPixel32f})) return qorResultDataTypeUnsupported;
    if (!isOneOf(channels, {1, 3, 4})) return qorResultChannelsUnsupported;
    const Bytes taps = Bytes(kernel.width) + kernel.height;
    return answerSize(size, (tapsType == qorPixel16s ? 4 : 8) * taps * channels + 127);
}
QorResult specSize32(QoriRegionSize kernel, QorPixelType tapsType, int32_t channels, int32_t* size)
{
    return size ? specSize(kernel, tapsType, channels, size) : qorResultNullPointer;
}

template<class Int>
QorResult bufferSize(QoriRegionSizeL roi, QoriRegionSize kernel, QorPixelType dataType, QorPixelType tapsType,
                     int32_t channels, Int* size)
{
    if (roi.width < 1 || roi.height < 1 || kernel.width < 1 || kernel.height < 1) return qorResultBadSize;
    if (!size) return qorResultNullPointer;
    if (!isOneOf(dataType, {qorPixel8u, qorPixel16u, qorPixel16s, qorPixel32f})) return qorResultDataTypeUnsupported;
    if (!isOneOf(tapsType, {qorPixel16s, qorPixel32f})) return qorResultDataTypeUnsupported;
    if (!isOneOf(channels, {1, 3, 4})) return qorResultChannelsUnsupported;
    const Bytes kw = kernel.width, kh = kernel.height, tapBytes = tapsType == qorPixel16s ? 2 : 4;
    return answerSize(size, 256 * kw + 8 * kh + 4 * channels * (tapBytes * kw + (roi.width + kw - 1) * kh));
}
QorResult bufferSize32(QoriRegionSize roi, QoriRegionSize kernel, QorPixelType dataType, QorPixelType tapsType,
                       int32_t channels, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    return bufferSize<int32_t>({roi.width, roi.height}, kernel, dataType, tapsType, channels, size);
}

template<class Tap>
QorResult init(const Tap* row, const Tap* column, QoriRegionSize kernel, int32_t divisor, int32_t reserved,
               QorPixelType dataType, std::initializer_list<int32_t> dataTypes, int32_t channels,
               QoriFilterSeparableSpec* spec)
{
    if (!row || !column || !spec) return qorResultNullPointer;
    if (kernel.width < 1 || kernel.height < 1) return qorResultBadSize;
    if (!isOneOf(dataType, dataTypes)) return qorResultDataTypeUnsupported;
    if (!isOneOf(channels, {1, 3, 4})) return qorResultChannelsUnsupported;
    if (divisor == 0) return qorResultZeroDivisor;

    const ptrdiff_t kw = kernel.width, kh = kernel.height;
    Tap* const taps = Workspace(reinterpret_cast<char*>(spec) + sizeof(Spec)).take<Tap>(kw + kh, 32);
    std::copy_n(column, kh, std::copy_n(row, kw, taps));
    Spec header{};
    header.kernelWidth = kernel.width;
    header.kernelHeight = kernel.height;
    header.divisor = divisor;
    header.reserved = reserved;
    header.channels = channels;
    if constexpr (std::is_same_v<Tap, float>) {
        header.tapsKind = Spec::taps32f;
        header.rowTaps32f = taps;
        header.columnTaps32f = taps + kw;
    } else {
        header.tapsKind = Spec::taps16s;
        header.rowTaps16s = taps;
        header.columnTaps16s = taps + kw;
    }
    std::memcpy(spec, &header, sizeof header);
    return qorResultOk;
}
QorResult init16s(const int16_t* row, const int16_t* column, QoriRegionSize kernel, int32_t divisor, int32_t reserved,
                  QorPixelType dataType, int32_t channels, QoriFilterSeparableSpec* spec)
{
    return init(row, column, kernel, divisor, reserved, dataType, {qorPixel8u, qorPixel16s}, channels, spec);
}
QorResult init32f(const float* row, const float* column, QoriRegionSize kernel, QorPixelType dataType, int32_t channels,
                  QoriFilterSeparableSpec* spec)
{
    return init(row, column, kernel, 1, 0, dataType, {qorPixel8u, qorPixel16u, qorPixel32f}, channels, spec);
}

} // namespace
} // namespace qor

ENTRY(qoriFilterSeparableGetSpecSize, qor::specSize32)
ENTRY(qoriFilterSeparableGetSpecSize_L, qor::specSize)
ENTRY(qoriFilterSeparableGetBufferSize, qor::bufferSize32)
ENTRY(qoriFilterSeparableGetBufferSize_L, qor::bufferSize<int64_t>)
ENTRY(qoriFilterSeparableInit_16s, qor::init16s)
ENTRY(qoriFilterSeparableInit_16s_L, qor::init16s)
ENTRY(qoriFilterSeparableInit_32f, qor::init32f)
ENTRY(qoriFilterSeparableInit_32f_L, qor::init32f)

ENTRY(qoriFilterSeparable_8u_C1R, qor::run32<uint8_t, uint8_t, 1>)
ENTRY(qoriFilterSeparable_8u_C1R_L, qor::run<uint8_t, uint8_t, 1>)
ENTRY(qoriFilterSeparable_8u_C3R, qor::run32<uint8_t, uint8_t, 3>)
ENTRY(qoriFilterSeparable_8u_C3R_L, qor::run<uint8_t, uint8_t, 3>)
ENTRY(qoriFilterSeparable_8u_C4R, qor::run32<uint8_t, uint8_t, 4>)
ENTRY(qoriFilterSeparable_8u_C4R_L, qor::run<uint8_t, uint8_t, 4>)
ENTRY(qoriFilterSeparable_8u16s_C1R, qor::run32<uint8_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_8u16s_C1R_L, qor::run<uint8_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_8u16s_C3R, qor::run32<uint8_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_8u16s_C3R_L, qor::run<uint8_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_8u16s_C4R, qor::run32<uint8_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_8u16s_C4R_L, qor::run<uint8_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_16s_C1R, qor::run32<int16_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_16s_C1R_L, qor::run<int16_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_16s_C3R, qor::run32<int16_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_16s_C3R_L, qor::run<int16_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_16s_C4R, qor::run32<int16_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_16s_C4R_L, qor::run<int16_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_16u_C1R, qor::run32<uint16_t, uint16_t, 1>)
ENTRY(qoriFilterSeparable_16u_C1R_L, qor::run<uint16_t, uint16_t, 1>)
ENTRY(qoriFilterSeparable_16u_C3R, qor::run32<uint16_t, uint16_t, 3>)
ENTRY(qoriFilterSeparable_16u_C3R_L, qor::run<uint16_t, uint16_t, 3>)
ENTRY(qoriFilterSeparable_16u_C4R, qor::run32<uint16_t, uint16_t, 4>)
ENTRY(qoriFilterSeparable_16u_C4R_L, qor::run<uint16_t, uint16_t, 4>)
ENTRY(qoriFilterSeparable_32f_C1R, qor::run32<float, float, 1>)
ENTRY(qoriFilterSeparable_32f_C1R_L, qor::run<float, float, 1>)
ENTRY(qoriFilterSeparable_32f_C3R, qor::run32<float, float, 3>)
ENTRY(qoriFilterSeparable_32f_C3R_L, qor::run<float, float, 3>)
ENTRY(qoriFilterSeparable_32f_C4R, qor::run32<float, float, 4>)
ENTRY(qoriFilterSeparable_32f_C4R_L, qor::run<float, float, 4>)
