// The orders of addition along rows. Only who needs the last bit of a pipeline has to read this.
//
// The order in which the products are added changes the last bit of a sum, and callers rely on it. It depends on the
// taps, the width of the row and the output's place in it, never on addresses: the functions `sumRows` tell it for each
// type of pixel, by handing their sums to a `RowPass`.
#pragma once

#include "border/border.h"
#include "filters/pipeline/weights.h"

namespace qor::filters::pipeline {

template<class Src, class Dst, int channels>
struct RowPass
{
    WindowRows<Src, channels> rows;
    Dst* const* out;
    QoriBorderWord border;
    ptrdiff_t start, inside; // where the windows within the row begin, and their number; the others are its ends

    ptrdiff_t width() const { return rows.image.width; }

    // One sum for all outputs.
    template<class Sum>
    void operator()(const Sum& sum) const
    {
        for (ptrdiff_t y = 0; y < rows.image.height; ++y) RowOfSums(rows, y, out[y])(0, width() * channels, sum);
    }

    // One sum for so many outputs from the first one inside the row on, and others for the rest of them and the ends.
    template<class First, class Others, class AtEnds>
    void operator()(ptrdiff_t count, const First& first, const Others& others, const AtEnds& atEnds) const
    {
        const ptrdiff_t begin = start * channels, middle = begin + count * channels, end = begin + inside * channels;
        for (ptrdiff_t y = 0; y < rows.image.height; ++y) {
            const RowOfSums run(rows, y, out[y]);
            run(0, begin, atEnds);
            run(begin, middle, first);
            run(middle, end, others);
            run(end, width() * channels, atEnds);
        }
    }
    template<class First, class Others>
    void operator()(ptrdiff_t count, const First& first, const Others& others) const
    {
        (*this)(count, first, others, others);
    }
};

// Whether floats hold every part of a sum: then it is exact in any order.
template<class Src, int K>
bool isAlwaysExact(const Weights<K, int16_t>& w)
{
    return w.total() * std::max<int>(std::numeric_limits<Src>::max(), -std::numeric_limits<Src>::min()) <= 1 << 24;
}

template<int K>
void sumRows(const RowPass<uint8_t, int16_t, 1>& pass, const Weights<K, int16_t>& w)
{
    const auto e = exactTaps<uint8_t, K>(w.taps, w.n());
    auto exact = [=](auto x) { return w.f * exactSum(0, w.n(), e, x); };
    const ptrdiff_t count = roundedDown(pass.inside, 16);
    if (K == 3 || pass.width() < 256 || count == 0 || !e.narrow || isAlwaysExact<uint8_t>(w)) return pass(exact);
    if constexpr (K == 5) {
        auto first = [=](auto x) { return w.f * (exactSum(0, 4, e, x) + exactSum(4, 5, e, x)); };
        pass(count, first, exact);
    } else if constexpr (K == 0) {
        auto others = [=](auto x) { return w.f * addRounded(0.0f, 0, w.count, w.k, x); };
        pass(count, exact, others, exact);
    }
}

template<class Src, int K>
void sumRows(const RowPass<Src, int16_t, 3>& pass, const Weights<K, int16_t>& w)
{
    if constexpr (std::is_same_v<Src, uint8_t>) {
        const auto e = exactTaps<uint8_t, K>(w.taps, w.n());
        if (pass.width() <= 512) return pass([=](auto x) { return w.f * exactSum(0, w.n(), e, x); });
    }
    const ptrdiff_t count = roundedDown(pass.inside - 1, 8);
    if constexpr (K == 3) {
        auto first = [=](auto x) { return inTurn(3, w.t, x); };
        auto others = [=](auto x) { return w.f * fused<1, 0, 2>(w.k, x); };
        pass(pass.inside - count < 5 ? count : count + 4, first, others);
    } else if constexpr (K == 5) {
        auto first = [=](auto x) { return inTurn(5, w.t, x); };
        auto others = [=](auto x) { return w.f * fused<1, 0, 2, 3, 4>(w.k, x); };
        pass(count, first, others);
    } else {
        constexpr int lanes = std::is_same_v<Src, uint8_t> ? 32 : 8;
        auto first = [=](auto x) { return inThrees(w.count, w.t, x); };
        auto others = [=](auto x) { return w.f * inLanes<lanes, false, false>(w.count, w.k, x); };
        pass(count, first, others);
    }
}

inline void sumRows(const RowPass<int16_t, int16_t, 1>& pass, const Weights<3, int16_t>& w)
{
    auto others = [=](auto x) { return singleOfThree(w, x); };
    if (pass.width() > 16) {
        auto inside = [=, e = exactTaps<int16_t, 3>(w.taps, 3)](auto x) { return w.f * exactSum(0, 3, e, x); };
        pass(pass.inside, inside, others);
    } else {
        auto first = [=](auto x) { return w.f * fused<1, 0, 2>(w.k, x); };
        pass(roundedDown(pass.inside, 4), first, others);
    }
}

template<class Taps, class X>
auto fiveProducts(const Taps& k, X x)
{
    return std::array{k[0] * x(0), k[1] * x(1), k[2] * x(2), k[3] * x(3), k[4] * x(4)};
}

inline void sumRows(const RowPass<int16_t, int16_t, 1>& pass, const Weights<5, int16_t>& w)
{
    const auto e = exactTaps<int16_t, 5>(w.taps, 5);
    auto exact = [=](auto x) { return w.f * exactSum(0, 5, e, x); };
    auto single = [=](auto x) { return singleOfFive(w, x); };
    if (isAlwaysExact<int16_t>(w)) return pass(exact);
    if (pass.width() >= 256) {
        auto first = [=](auto x) { return w.f * (exactSum(0, 4, e, x) + exactSum(4, 5, e, x)); };
        auto ends = [=](auto x) {
            const auto p = fiveProducts(w.k, x);
            return w.f * fma(w.k[4], x(4), (p[0] + p[2]) + (p[1] + p[3]));
        };
        return pass(roundedDown(pass.inside, 16), first, single, ends);
    }
    if (w.total() < 65535) return pass(pass.inside, exact, single);

    const ptrdiff_t count = pass.inside < 8 ? 0 : roundedDown(pass.inside - 4, 4);
    auto others = [=](auto x) {
        const auto p = fiveProducts(w.t, x);
        return (p[2] + p[3]) + ((p[0] + p[1]) + p[4]);
    };
    if (w.taps[0] == w.taps[4] && w.taps[1] == w.taps[3]) {
        auto first = [=](auto x) { return w.t[4] * (x(0) + x(4)) + (w.t[3] * (x(1) + x(3)) + w.t[2] * x(2)); };
        pass(count, first, others, single);
    } else {
        auto first = [=](auto x) {
            const auto p = fiveProducts(w.t, x);
            return ((p[0] + p[3]) + p[4]) + (p[1] + p[2]);
        };
        pass(count, first, others, single);
    }
}

// Groups of four terms while more than four remain, each summed exactly, then the others one by one.
template<class X>
auto inExactFours(ptrdiff_t n, const ExactTaps<0>& k, X x)
{
    decltype(exactSum(0, 4, k, x)) sum = 0;
    ptrdiff_t i = 0;
    for (; i + 4 < n; i += 4) sum = sum + exactSum(i, i + 4, k, x);
    for (; i < n; ++i) sum = sum + exactSum(i, i + 1, k, x);
    return sum;
}

inline void sumRows(const RowPass<int16_t, int16_t, 1>& pass, const Weights<0, int16_t>& w)
{
    const auto e = exactTaps<int16_t, 0>(w.taps, w.count);
    if (isAlwaysExact<int16_t>(w)) return pass([=](auto x) { return w.f * exactSum(0, w.count, e, x); });
    auto first = [=](auto x) { return w.f * inExactFours(w.count, e, x); };
    auto others = [=](auto x) { return w.f * inLanes<8, true, true>(w.count, w.k, x); };
    auto ends = [=](auto x) { return w.f * inLanes<16, true, false>(w.count, w.k, x); };
    RowPass<int16_t, int16_t, 1> even = pass;
    even.inside = roundedDown(pass.inside, 2); // an odd last output counts as an end
    even(roundedDown(pass.inside, 16), first, others, ends);
}

// Groups of six terms while more than six remain, each summed from its last term to its first; then the others.
template<bool fuseRest, class Taps, class X>
auto inSixes(ptrdiff_t n, const Taps& k, X x)
{
    decltype(x(0)) sum = 0;
    ptrdiff_t i = 0;
    for (; i + 6 < n; i += 6) {
        auto group = k[i + 5] * x(i + 5);
        for (int j = 4; j >= 0; --j) group = fma(k[i + j], x(i + j), group);
        sum = sum + group;
    }
    return fuseRest ? addFused(sum, i, n, k, x) : addRounded(sum, i, n, k, x);
}

template<int K>
void sumRows(const RowPass<uint16_t, uint16_t, 1>& pass, const Weights<K, uint16_t>& w)
{
    if constexpr (K == 3) {
        auto first = [=](auto x) { return w.f * fused<1, 0, 2>(w.k, x); };
        auto others = [=](auto x) { return singleOfThree(w, x); };
        pass(roundedDown(pass.inside, 4), first, others);
    } else if constexpr (K == 5) {
        auto first = [=](auto x) { return w.f * fused<4, 3, 2, 1, 0>(w.k, x); };
        auto others = [=](auto x) { return singleOfFive(w, x); };
        pass(roundedDown(pass.inside, 4), first, others);
    } else {
        auto first = [=](auto x) { return w.f * inSixes<true>(w.count, w.k, x); };
        auto others = [=](auto x) { return w.f * inLanes<16, true, false>(w.count, w.k, x); };
        pass(roundedDown(pass.inside - 1, 8), first, others);
    }
}

template<int K>
void sumRows(const RowPass<uint16_t, uint16_t, 3>& pass, const Weights<K, uint16_t>& w)
{
    const ptrdiff_t count = roundedDown(pass.inside - 1, K == 3 && pass.width() < 256 ? 4 : 8);
    if constexpr (K == 3) {
        auto first = [=](auto x) { return w.f * fused<1, 0, 2>(w.k, x); };
        auto others = [=](auto x) { return w.f * fused<2, 1, 0>(w.k, x); };
        pass(count, first, others);
    } else if constexpr (K == 5) {
        auto first = [=](auto x) { return w.f * fused<1, 0, 2, 3, 4>(w.k, x); };
        auto others = [=](auto x) { return w.f * fused<4, 3, 2, 1, 0>(w.k, x); };
        pass(count, first, others);
    } else {
        auto first = [=](auto x) { return w.f * inThrees(w.count, w.k, x); };
        auto others = [=](auto x) { return w.f * inLanes<8, true, true>(w.count, w.k, x); };
        pass(count, first, others);
    }
}

// Groups of three terms while more than three remain, the last term of each on its own; then the others.
template<class Taps, class X>
auto inPairsAndSingles(ptrdiff_t n, const Taps& k, X x)
{
    decltype(x(0)) sum = 0;
    ptrdiff_t i = 0;
    for (; i + 3 < n; i += 3) sum = (sum + k[i + 2] * x(i + 2)) + fma(k[i], x(i), k[i + 1] * x(i + 1));
    return addRounded(sum, i, n, k, x);
}

template<int K>
void sumRows(const RowPass<float, float, 1>& pass, const Weights<K, float>& w)
{
    if constexpr (K == 3) {
        pass([=](auto x) { return fused<1, 0, 2>(w.k, x); });
    } else if constexpr (K == 5) {
        pass([=](auto x) { return fused<1, 0, 2, 3, 4>(w.k, x); });
    } else {
        auto ends = [=](auto x) { return inLanes<16, true, false>(w.count, w.k, x); };
        if (pass.width() <= 32 || pass.width() <= w.count) return pass(ends);
        auto first = [=](auto x) { return inSixes<false>(w.count, w.k, x); };
        auto others = [=](auto x) { return inPairsAndSingles(w.count, w.k, x); };
        pass(roundedDown(pass.inside - 1, 8), first, others, ends);
    }
}

// Whole groups of eight terms go to four partial sums, two terms to each; the others follow one by one.
template<class Taps, class X>
auto inFourPairs(ptrdiff_t n, const Taps& k, X x)
{
    using V = decltype(x(0));
    V sum = 0;
    const ptrdiff_t whole = n / 8 * 8;
    if (whole > 0) {
        V partial[4] = {0, 0, 0, 0};
        for (ptrdiff_t i = 0; i < whole; i += 8)
            for (ptrdiff_t j = i; j < i + 4; ++j)
                partial[j - i] = partial[j - i] + fma(k[j], x(j), k[j + 4] * x(j + 4));
        sum = (partial[0] + partial[2]) + (partial[1] + partial[3]);
    }
    return addFused(sum, whole, n, k, x);
}

template<int K>
void sumRows(const RowPass<float, float, 3>& pass, const Weights<K, float>& w)
{
    const ptrdiff_t count = roundedDown(pass.inside - 1, 8);
    if constexpr (K == 3) {
        auto first = [=](auto x) { return fused<1, 0, 2>(w.k, x); };
        auto others = [=](auto x) { return fused<2, 1, 0>(w.k, x); };
        pass(count, first, others);
    } else if constexpr (K == 5) {
        auto first = [=](auto x) { return fused<1, 0, 2, 3, 4>(w.k, x); };
        auto others = [=](auto x) { return fused<4, 3, 2, 1, 0>(w.k, x); };
        pass(count, first, others);
    } else {
        auto first = [=](auto x) { return inThrees(w.count, w.k, x); };
        auto others = [=](auto x) { return inFourPairs(w.count, w.k, x); };
        pass(count, first, others);
    }
}

} // namespace qor::filters::pipeline
