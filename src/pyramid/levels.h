// The sizes of levels. A side of the coarser level stands for a range of finer sides, which end at its product with the
// rate. These ranges follow each other without a gap, so each finer side lies in exactly one.
#pragma once

#include "frame/image.h"

#include <algorithm>
#include <cmath>

namespace qor::pyramid {

// The type of steps and byte counts that goes with a kind of size.
template<class Size>
using IntOf = decltype(Size::width);

// Larger than any number that a caller can be told.
constexpr Bytes tooLarge = Bytes(1) << 63;

// A NaN passes; only runs refuse it.
inline bool isBadRate(float rate) { return rate <= 1 || rate > 10; }

// At least one more than the side, so that going down always ends at 1.
inline Bytes largestFiner(int64_t side, float rate)
{
    const float product = std::isnan(rate) ? 0 : float(side) * rate;
    return product < float(tooLarge) ? std::max<Bytes>(int64_t(product), Bytes(side) + 1) : tooLarge;
}

inline Bytes smallestFiner(int64_t side, float rate) { return side == 1 ? 1 : largestFiner(side - 1, rate) + 1; }

// Whether two images are neighbouring levels.
template<class A, class B>
bool isFiner(const Image<A>& fine, const Image<B>& coarse, float rate)
{
    auto fits = [&](int64_t a, int64_t b) { return smallestFiner(b, rate) <= a && a <= largestFiner(b, rate); };
    return fits(fine.width, coarse.width) && fits(fine.height, coarse.height);
}

// The least side whose range reaches the given one.
template<class Int>
Int coarser(Int side, float rate)
{
    Int low = 1, high = side;
    while (low < high) {
        const Int middle = low + (high - low) / 2;
        if (largestFiner(middle, rate) < side) low = middle + 1;
        else high = middle;
    }
    return low;
}

// How many levels follow an image until one is 1x1; no more than `limit` are counted.
template<class Size>
int64_t levelsBelow(Size size, float rate, int64_t limit = INT64_MAX)
{
    int64_t side = std::max(size.width, size.height), levels = 0;
    if (std::isnan(rate)) return std::min(side - 1, limit); // one pixel a level: counting them might never end
    for (; side > 1 && levels < limit; ++levels) side = coarser(side, rate);
    return levels;
}

} // namespace qor::pyramid
