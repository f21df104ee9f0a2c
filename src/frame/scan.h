// A register shifted along its row. With it a recurrence whose steps compose (clamps, a minimum plus a step, running
// sums) goes a register at a time: join each element with those 1, 2, 4, ... places before it, then with the carry.
#pragma once

#include <immintrin.h>

namespace qor {

// The elements of v moved up by some bytes; the last ones of `before`, the register before v in the row, follow them
// in.
template<int bytes, class Register>
Register movedUp(Register v, Register before)
{
    static_assert(0 < bytes && bytes <= 32);
    const __m256i own = (__m256i)v, middle = _mm256_permute2x128_si256((__m256i)before, own, 0x21);
    if constexpr (bytes <= 16) return (Register)_mm256_alignr_epi8(own, middle, 16 - bytes);
    else return (Register)_mm256_alignr_epi8(middle, (__m256i)before, 32 - bytes);
}

// The elements of v moved down by some bytes; the first ones of `after`, the register behind v in the row, follow them
// in.
template<int bytes, class Register>
Register movedDown(Register v, Register after)
{
    static_assert(0 < bytes && bytes <= 32);
    const __m256i own = (__m256i)v, middle = _mm256_permute2x128_si256(own, (__m256i)after, 0x21);
    if constexpr (bytes <= 16) return (Register)_mm256_alignr_epi8(middle, own, bytes);
    else return (Register)_mm256_alignr_epi8((__m256i)after, middle, bytes - 16);
}

} // namespace qor
