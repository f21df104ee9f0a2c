// Weighted sums of 16-bit pixels in integers alone. The divisor becomes a factor with 14 fractional bits.
#pragma once

#include "frame/arithmetic.h"
#include "frame/sums.h"

namespace qor {

// K taps, or any number for K = 0.
template<int K>
struct IntegerKernel
{
    decltype(held<K>((const int16_t*)nullptr)) taps;
    ptrdiff_t count;
    int16_t factor;

    IntegerKernel(const int16_t* taps, ptrdiff_t count, int divisor)
        : taps(held<K>(taps)), count(count), factor(int16_t(16384 / divisor))
    {
    }
    ptrdiff_t n() const { return K ? K : count; }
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
    for (ptrdiff_t i = 0; i < k.n(); ++i) sum = sum + Words(sixteenWords(x.where(i) + x.at.x)) * Words(k.taps[i]);
    const __m256i factor = _mm256_set1_epi16(k.factor);
    const __m256i low = _mm256_mullo_epi16(sum.all, factor), high = _mm256_mulhi_epi16(sum.all, factor);
    return {_mm256_packs_epi32(_mm256_srai_epi32(_mm256_unpacklo_epi16(low, high), 14),
                               _mm256_srai_epi32(_mm256_unpackhi_epi16(low, high), 14))};
}
template<int K, class Where>
int16_t narrowSum(const IntegerKernel<K>& k, Samples<One, Where> x)
{
    uint32_t sum = 0;
    for (ptrdiff_t i = 0; i < k.n(); ++i) sum += uint32_t(k.taps[i]) * uint32_t(x.where(i)[x.at.x]);
    return saturated<int16_t>(int16_t(sum) * k.factor >> 14);
}

// A sum that wraps in 32 bits, before it is scaled and after.
template<int K, class Where>
int16_t wideSum(const IntegerKernel<K>& k, Samples<One, Where> x)
{
    uint32_t sum = 0;
    for (ptrdiff_t i = 0; i < k.n(); ++i) sum += uint32_t(k.taps[i]) * uint32_t(x.where(i)[x.at.x]);
    return int16_t(int32_t(sum * uint32_t(k.factor)) >> 14);
}
template<int K, class Where>
Words wideSum(const IntegerKernel<K>& k, Samples<SixteenFrom, Where> x)
{
    __m256i low = _mm256_setzero_si256(), high = low;
    for (ptrdiff_t i = 0; i < k.n(); ++i) {
        const __m256i words = sixteenWords(x.where(i) + x.at.x), tap = _mm256_set1_epi32(uint16_t(k.taps[i]));
        low = _mm256_add_epi32(low, _mm256_madd_epi16(_mm256_unpacklo_epi16(words, words), tap));
        high = _mm256_add_epi32(high, _mm256_madd_epi16(_mm256_unpackhi_epi16(words, words), tap));
    }
    auto scaled = [factor = _mm256_set1_epi32(k.factor)](__m256i sum) {
        return _mm256_srai_epi32(_mm256_slli_epi32(_mm256_mullo_epi32(sum, factor), 2), 16);
    };
    return {_mm256_packs_epi32(scaled(low), scaled(high))};
}

} // namespace qor
