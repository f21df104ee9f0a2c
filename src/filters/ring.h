// Filters that combine rows. Each row of the source is filtered along itself once, into a ring of the last results,
// from which the output rows are formed.
#pragma once

#include "border/border.h"

namespace qor {

// Room for the results of `count` rows, `stride` elements each, and for as many pointers to them.
template<class T>
struct Ring
{
    T* memory;
    ptrdiff_t stride, count;
    const T** window;
};

// Calls make(y, results) once for each row that is in memory, in order, and make(madeUp, results) for a constant row;
// then write(y, window) for each output row, whose window holds the results of ring.count rows, `above` of them above
// it. When row y is written, no row up to it is needed any more: the output may take the place of the source.
// The window is centred or, if even, has one row more below than above; then `ends` must not reach beyond it in memory,
// or mirror inside.
template<class T, class Make, class Write>
void filterRows(const Ring<T>& ring, ptrdiff_t height, ptrdiff_t above, const Ends& ends, Make make, Write write)
{
    const ptrdiff_t below = ring.count - 1 - above;
    auto slot = [&](ptrdiff_t y) { return ring.memory + (y + above) % ring.count * ring.stride; };
    auto enter = [&](ptrdiff_t y, bool copies) {
        const ptrdiff_t source = ends.source(y, height);
        const bool isCopy = source != y && source != madeUp;
        if (isCopy != copies) return;
        if (!isCopy) make(source, slot(y));
        else if (slot(source) != slot(y)) std::copy_n(slot(source), ring.stride, slot(y));
    };

    for (ptrdiff_t y = 0, entered = -above; y < height; ++y) {
        // The rows around the first output enter together, and in two turns: a copy may stand above its original. From
        // then on an original is always still in the ring when it is copied; in an even window perhaps in the very slot
        // of its copy.
        for (const bool copies : {false, true})
            for (ptrdiff_t next = entered; next <= y + below; ++next) enter(next, copies);
        entered = y + below + 1;

        for (ptrdiff_t i = 0, at = y % ring.count; i < ring.count; ++i) {
            ring.window[i] = ring.memory + at * ring.stride;
            if (++at == ring.count) at = 0;
        }
        write(y, ring.window);
    }
}

} // namespace qor
