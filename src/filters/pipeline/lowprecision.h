// Weighted sums of 16-bit pixels in integers alone. The divisor becomes a factor with 14 fractional bits.
#pragma once

#include "frame/arithmetic.h"
#include "frame/sums.h"

namespace qor::filters::pipeline {

template<int K>
struct IntegerKernel : Kernel<K, int16_t>
{
    int16_t factor;

    IntegerKernel(const int16_t* taps, ptrdiff_t count, int divisor)
        : Kernel<K, int16_t>(taps, count), factor(int16_t(16384 / divisor))
    {
    }
};

// Five symmetric taps over 16, the usual smoothing, have more narrow sums than others.
inline bool areSymmetricSixteenths(const int16_t* taps, ptrdiff_t count, int divisor)
{
    return count == 5 && taps[0] == taps[4] && taps[1] == taps[3] && divisor == 16;
}

// A sum that wraps in 16 bits, and saturates when it is scaled.
template<int K, class Where>
Words narrowSum(const IntegerKernel<K>& k, Samples<SixteenFrom, Where> x)
{
    Words sum = 0;
    for (ptrdiff_t i = 0; i < k.length(); ++i) sum = sum + Words(load(x.address(i))) * k[i];
    const auto products = interleavedInHalves((sum * k.factor).values(), highProduct(sum.values(), filled(k.factor)));
    return packedInHalves<int16_t>(Ints(products.low) >> 14, Ints(products.high) >> 14);
}
template<int K, class Where>
int16_t narrowSum(const IntegerKernel<K>& k, Samples<One, Where> x)
{
    uint32_t sum = 0;
    for (ptrdiff_t i = 0; i < k.length(); ++i) sum += uint32_t(k[i]) * uint32_t(*x.address(i));
    return saturated<int16_t>(int16_t(sum) * k.factor >> 14);
}

// A sum that wraps in 32 bits, before it is scaled and after.
template<int K, class Where>
int16_t wideSum(const IntegerKernel<K>& k, Samples<One, Where> x)
{
    uint32_t sum = 0;
    for (ptrdiff_t i = 0; i < k.length(); ++i) sum += uint32_t(k[i]) * uint32_t(*x.address(i));
    return int16_t(int32_t(sum * uint32_t(k.factor)) >> 14);
}
template<int K, class Where>
Words wideSum(const IntegerKernel<K>& k, Samples<SixteenFrom, Where> x)
{
    IntegerSums sums;
    for (ptrdiff_t i = 0; i < k.length(); ++i) {
        const auto words = wordsOf(x, i);
        sums.add(words, words, uint16_t(k[i]));
    }
    auto scaled = [&](Register<uint32_t> sum) { return Ints(sum * uint32_t(k.factor) << 2) >> 16; };
    return packedInHalves<int16_t>(scaled(sums.low), scaled(sums.high));
}

} // namespace qor::filters::pipeline
