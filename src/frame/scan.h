// A register shifted along its row. With it a recurrence whose steps compose (clamps, a minimum plus a step, running
// sums) goes a register at a time: join each element with those 1, 2, 4, ... places before it, then with the carry.
#pragma once

#include "frame/shuffles.h"

namespace qor {

// Distances that are known when compiling.
constexpr std::integral_constant<int, 1> one;
constexpr std::integral_constant<int, 2> two;

// The elements of v moved up by some bytes; the last ones of `before`, the register before v in the row, follow them
// in.
template<int bytes, AnyRegister V>
V movedUp(V v, V before)
{
    static_assert(0 < bytes && bytes <= 32);
    const __m256i middle = __m256i(halves<1, 2>(before, v));
    if constexpr (bytes <= 16) return V(_mm256_alignr_epi8(__m256i(v), middle, 16 - bytes));
    else return V(_mm256_alignr_epi8(middle, __m256i(before), 32 - bytes));
}

// The elements of v moved down by some bytes; the first ones of `after`, the register behind v in the row, follow them
// in.
template<int bytes, AnyRegister V>
V movedDown(V v, V after)
{
    static_assert(0 < bytes && bytes <= 32);
    const __m256i middle = __m256i(halves<1, 2>(v, after));
    if constexpr (bytes <= 16) return V(_mm256_alignr_epi8(middle, __m256i(v), bytes));
    else return V(_mm256_alignr_epi8(__m256i(after), middle, bytes - 16));
}

// Where a register lies in its row: the first and the last one lack neighbours.
enum class RowPart { first, inside, last };

// Covers a row of n elements with registers, and calls work(x, place, part) for each from the left. x is its first
// element; `place` is what that would be if all lay end to end. Results that are kept by `place` never overlap, but
// need room for whole registers.
//
// Only the first and the last register come closer than `reach` to an end of the row. So the last two may begin before
// their place, and hold elements of the one before once more. The row is longer than a register, by `reach` at least.
template<int lanes, int reach, class Work>
[[gnu::always_inline]] inline void forEachRegister(ptrdiff_t n, const Work& work)
{
    work(0, 0, RowPart::first);
    ptrdiff_t place = lanes;
    for (; place + lanes + std::max(reach, 1) <= n; place += lanes) work(place, place, RowPart::inside);
    if (place + lanes < n) {
        work(n - lanes - reach, place, RowPart::inside);
        place += lanes;
    }
    work(n - lanes, place, RowPart::last);
}

// The moves of a sweep along a row: to the right (way 1) or to the left (way -1). "Before" and "last" count in its
// order.
template<int way>
struct Along
{
    // The elements moved on by some places; the last ones of `before` follow them in.
    template<int places = 1, AnyRegister V>
    static V moved(V v, V before)
    {
        constexpr int bytes = places * sizeof(Element<V>);
        return way > 0 ? movedUp<bytes>(v, before) : movedDown<bytes>(v, before);
    }
    // The same in each half of the registers alone, which is faster.
    template<int places = 1, AnyRegister V>
    static V movedInHalves(V v, V before)
    {
        constexpr int bytes = places * sizeof(Element<V>);
        if constexpr (way > 0) return V(_mm256_alignr_epi8(__m256i(v), __m256i(before), 16 - bytes));
        else return V(_mm256_alignr_epi8(__m256i(before), __m256i(v), bytes));
    }

    // Each half filled with its last element.
    template<AnyRegister V>
    static V lastOfHalves(V v)
    {
        constexpr int8_t size = sizeof(Element<V>), last = way > 0 ? 16 - size : 0;
        return shuffledInHalves(v, (laneNumbers<int8_t> & int8_t(size - 1)) + last);
    }
    // The whole register filled with it.
    template<AnyRegister V>
    static V last(V v)
    {
        if constexpr (sizeof(Element<V>) == 4) return permuted(v, filled(way > 0 ? 7 : 0));
        const V both = lastOfHalves(v);
        return way > 0 ? halves<1, 1>(both, both) : halves<0, 0>(both, both);
    }
};

} // namespace qor
