// The taps of a pass, and the orders of addition that rows and columns share.
#pragma once

#include "frame/sums.h"

namespace qor::filters::pipeline {

// Any number of taps as floats, times a factor. The first ones are ready; those of a longer kernel are made as they
// come, since no buffer has room for them.
template<class Tap>
struct LongKernel
{
    static constexpr int ready = 32;

    const float* first;
    const Tap* taps;
    float factor;

    float operator[](ptrdiff_t i) const { return i < ready ? first[i] : factor * float(taps[i]); }
};

// K taps, or any number for K = 0.
template<int K, class Tap>
struct Weights
{
    using Taps = std::conditional_t<K != 0, std::array<float, K>, LongKernel<Tap>>;

    const Tap* taps;
    ptrdiff_t count;
    float f;   // one over the divisor
    Taps k, t; // the taps as floats, and those times f

    ptrdiff_t n() const { return K ? K : count; }

    // The sum of the magnitudes of integer taps: no part of a sum exceeds this many times the largest sample.
    int64_t total() const
    {
        int64_t sum = 0;
        for (ptrdiff_t i = 0; i < n(); ++i) sum += std::abs(int(taps[i]));
        return sum;
    }
};

template<class Tap, class Work>
void withWeights(const Tap* taps, ptrdiff_t count, int divisor, const Work& work)
{
    const float f = 1.0f / float(divisor);
    float k[LongKernel<Tap>::ready] = {}, t[LongKernel<Tap>::ready] = {};
    for (ptrdiff_t i = 0; i < std::min<ptrdiff_t>(count, LongKernel<Tap>::ready); ++i) {
        k[i] = float(taps[i]);
        t[i] = f * k[i];
    }
    if (count == 3) work(Weights<3, Tap>{taps, count, f, held<3>(k), held<3>(t)});
    else if (count == 5) work(Weights<5, Tap>{taps, count, f, held<5>(k), held<5>(t)});
    else work(Weights<0, Tap>{taps, count, f, {k, taps, 1}, {t, taps, f}});
}

// Single outputs of three and five taps, behind or before those that go many at a time.
template<class W, class X>
auto singleOfThree(const W& w, X x)
{
    return fma(w.f, fused<2, 1>(w.k, x), w.k[0] * (w.f * x(0)));
}
template<class W, class X>
auto singleOfFive(const W& w, X x)
{
    return w.f * fma(w.k[4], x(4), fused<2, 1>(w.k, x) + fused<3, 0>(w.k, x));
}

} // namespace qor::filters::pipeline
