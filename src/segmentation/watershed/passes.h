// What all sweeps share. Passes go down and up by turns and sweep each row both ways; a pixel hears the one behind it
// and the row that the pass comes from. Few pixels change after the first passes, so those worth a look are kept as
// bits.
#pragma once

#include "segmentation/watershed/neighbours.h"

#include <bit>

namespace qor::segmentation::watershed {

struct SweepPass
{
    ptrdiff_t number;

    // The row that is heard lies so many rows on.
    int side() const { return number % 2 ? 1 : -1; }
    // The first pass down and the first pass up look at everything.
    bool isFirst() const { return number < 2; }
};

// Of n places, up to 64, examines those whose bits are `left`, to the right (way 1) or to the left (way -1), and after
// each change the next one. Returns those that changed.
template<int way, class Examine>
uint64_t examineBits(uint64_t left, ptrdiff_t n, Examine examine)
{
    const uint64_t places = ~uint64_t(0) >> (64 - n);
    uint64_t changes = 0;
    for (left &= places; left;) {
        int place = way > 0 ? std::countr_zero(left) : 63 - std::countl_zero(left);
        for (uint64_t bit = uint64_t(1) << place; bit & places; bit = way > 0 ? bit << 1 : bit >> 1, place += way) {
            left &= ~bit;
            if (!examine(place)) break;
            changes |= bit;
        }
    }
    return changes;
}

// Fast marching: how far a straight front that has passed two neighbours, `gap` apart, goes from the earlier one to the
// pixel beside both. That is (gap + sqrt(2 step^2 - gap^2)) / 2, rounded, for gaps up to a step.
template<int step>
inline constexpr auto frontSteps = [] {
    auto square = [](int v) { return v * v; };
    std::array<int32_t, step + 1> steps{};
    for (int gap = 0, length = step / 2; gap <= step; ++gap) {
        while (square(2 * length + 1 - gap) <= 2 * square(step) - square(gap)) ++length;
        steps[gap] = length;
    }
    return steps;
}();

} // namespace qor::segmentation::watershed
