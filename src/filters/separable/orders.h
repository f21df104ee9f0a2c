// The orders of addition of the separable filter. Only who needs its last bit has to read this.
//
// A float sum depends on the order of its additions, and callers rely on the filter's results to the bit. The order
// depends on the pixel type, the channels, the number of taps and the place in the row. `rowSums` and `columnSum` are
// the tables; every entry is the same weighted sum but for rounding.
#pragma once

#include "filters/separable/kernels.h"

#include <numeric>
#include <tuple>

namespace qor::filters::separable {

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
auto inSixteensAndEights(ptrdiff_t n, const Taps& k, X x)
{
    using V = decltype(x(0));
    ptrdiff_t i = 0;
    V sum = addBlocks<16, V>(0, i, n, [&](V s, ptrdiff_t j) { return s + fma(k[j], x(j), k[j + 8] * x(j + 8)); });
    sum = addBlocks<8, V>(sum, i, n, [&](V s, ptrdiff_t j) { return fma(k[j], x(j), s); });
    return addRounded(sum, i, n, k, x);
}

// Sixteen values of which the first eight are from a and the others from b; a single value is from b.
inline float spliced(float, float b) { return b; }
inline Wide spliced(Wide a, Wide b) { return {a.low, b.high}; }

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
        auto tap = [&](ptrdiff_t a, ptrdiff_t b) { return spliced(V(k[i + a]), V(k[i + b])); };
        auto sample = [&](ptrdiff_t a, ptrdiff_t b) { return spliced(x(i + a), x(i + b)); };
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
#pragma GCC unroll 2 // else nine taps take a twentieth longer
    for (; n - i > 4; i += 4) sum = sum + (exactSum(i, i + 2, k, x) + exactSum(i + 2, i + 4, k, x));
#pragma GCC unroll 4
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
    const auto odd = Register<int16_t>(filled<uint32_t>(x.at.x % 2 ? 0xFFFF : 0xFFFF0000)), middle = wordsOf(x, 1);
    IntegerSums first, second;
    first.add(wordsOf(x, 0), middle & odd, k.pair(0));
    second.add(middle & ~odd, wordsOf(x, 2), k.pair(1));
    return first.floats() + second.floats();
}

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
        const ExactTaps<N> taps{{kernel.taps, n}, kernel.narrow};
        auto exact = [=](auto x) { return f * exactSum(0, n, taps, x); };
        auto inner = [=](auto x) {
            if constexpr (isShort<N>) return inTurn(n, t, x);
            else if constexpr (channels == 3) return inThrees(n, t, x);
            else return inThreesFromMiddle(n, t, x, x.at.x - begin * channels);
        };
        if constexpr (channels == 1) return everywhere(exact);
        else return innerFirst(eights, inner, exact);
    } else if constexpr (std::is_same_v<S, int16_t> && channels == 1) {
        const ExactTaps<N> taps{{kernel.taps, n}, kernel.narrow};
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
            else if constexpr (std::is_same_v<S, float>) return inSixteensAndEights(n, k, x);
            else return f * inLanes<8, true, true>(n, k, x);
        };
        if constexpr (isShort<N> && std::is_same_v<S, float>) return everywhere(others);
        else return innerFirst(eights + four, inner, others);
    }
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

// How the values of an output row are summed down their columns.
template<class D, int N>
auto columnSum(const ColumnKernel<D>& kernel)
{
    return [k = held<N>(kernel.taps), kernel](auto x) {
        const ptrdiff_t n = N > 0 ? N : kernel.count, kept = kernel.kept;
        if constexpr (wholeTaps<D> && N == 0) return addFused(inTurn(kept, k, x), kept, n, kernel.all, x);
        else if constexpr (isShort<N> && std::is_same_v<D, float>) return fromSecond(n, k, x);
        else if constexpr (isShort<N> || wholeTaps<D>) return inTurn(n, k, x);
        else return addRounded(k[0] * x(0), 1, n, k, x);
    };
}

} // namespace qor::filters::separable
