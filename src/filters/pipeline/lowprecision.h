// Weighted sums of 16-bit pixels in integers alone. The divisor becomes a factor with 14 fractional bits.
#pragma once

#include "frame/arithmetic.h"

#include <algorithm>
#include <cstddef>

namespace qor {

constexpr int16_t lowPrecisionFactor(int divisor) { return int16_t(16384 / divisor); }

// A sum that wraps in 16 bits, and saturates when it is scaled.
struct NarrowSum
{
    using Int = uint16_t;
    int32_t factor;

    int16_t scaled(Int sum) const { return saturated<int16_t>(int16_t(sum) * factor >> 14); }
};

// A sum that wraps in 32 bits, before it is scaled and after.
struct WideSum
{
    using Int = uint32_t;
    int32_t factor;

    int16_t scaled(Int sum) const { return int16_t(int32_t(sum * uint32_t(factor)) >> 14); }
};

// out[x] for x in [from, to), whose sample i is where(i)[x]. `out` may be a row of samples.
template<class Sum, class Where>
void sumInIntegers(int16_t* out, ptrdiff_t from, ptrdiff_t to, const int16_t* taps, ptrdiff_t count, Sum sum,
                   Where where)
{
    using Int = typename Sum::Int;
    constexpr ptrdiff_t most = 1024; // tap by tap over a piece of the row, which the compiler turns into vectors
    Int sums[most];
    for (; from < to; from += most) {
        const ptrdiff_t n = std::min(most, to - from);
        std::fill_n(sums, n, Int(0));
        for (ptrdiff_t i = 0; i < count; ++i) {
            const int16_t* samples = where(i) + from;
            const uint32_t tap = uint32_t(taps[i]);
            for (ptrdiff_t x = 0; x < n; ++x) sums[x] = Int(sums[x] + tap * uint32_t(samples[x]));
        }
        for (ptrdiff_t x = 0; x < n; ++x) out[from + x] = sum.scaled(sums[x]);
    }
}

} // namespace qor
