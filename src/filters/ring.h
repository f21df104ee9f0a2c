// Filters that combine rows. Each row of the source is filtered along itself once, into a ring of the last results,
// from which the output rows are formed.
#pragma once

#include "border/border.h"

namespace qor {

// Room for the results of `count` rows, `stride` elements each, and for as many pointers to them. With a spare row,
// each output waits until one more is made. That helps where single results of a row are written once more: registers
// of what was just stored in pieces are slow to load.
template<class T>
struct Ring
{
    T* memory;
    ptrdiff_t stride, count;
    const T** window;
    ptrdiff_t spare = 0; // or 1
};

// Calls make(y, results) once for each row that is in memory, in order, and make(madeUp, results) for a constant row;
// then write(y, window) for each output row, whose window holds the results of ring.count rows, `above` of them above
// it. When row y is written, no row up to it is needed any more: the output may take the place of the source.
//
// Without a spare row, `make` may leave the results of any row below row `above` to the `write` that follows: its
// window ends with them, and nothing reads them sooner. Those up to `above` may be copied at once, for rows above the
// image.
//
// The window is centred or, if even, has one row more below than above. With an even one, `ends` must either mirror
// inside or have no more rows in memory than the window reaches: else a row below may stand for one that never enters.
template<class T, class Make, class Write>
void filterRows(const Ring<T>& ring, ptrdiff_t height, ptrdiff_t above, const Ends& ends, Make make, Write write)
{
    const ptrdiff_t count = ring.count, slots = count + ring.spare, below = count - 1 - above;
    auto slot = [&](ptrdiff_t y) { return ring.memory + (y + above) % slots * ring.stride; };
    // The slot behind another, without a division.
    auto next = [&, end = slot(-above) + slots * ring.stride](T* row) {
        return row + ring.stride == end ? ring.memory : row + ring.stride;
    };
    // The results of a row that stands for another one, which is still in the ring. In an even window perhaps in the
    // very slot of its copy.
    auto copyRow = [&](ptrdiff_t y) {
        const ptrdiff_t source = ends.source(y, height);
        if (source != y && source != madeUp && slot(source) != slot(y)) std::copy_n(slot(source), ring.stride, slot(y));
    };

    T* newest = ring.memory;
    for (ptrdiff_t y = -above; y < height + below + ring.spare; ++y, newest = next(newest)) {
        if (const ptrdiff_t source = ends.source(y, height); y < height + below) {
            if (source == y || source == madeUp) make(source, newest);
            else if (y > 0) copyRow(y);
        }
        const ptrdiff_t out = y - below - ring.spare;
        if (out < 0) continue;
        if (out == 0) // now the originals of the rows above the image are there
            for (ptrdiff_t top = -above; top < 0; ++top) copyRow(top);

        T* row = next(newest);
        for (ptrdiff_t i = 0; i < count; ++i, row = next(row)) ring.window[i] = row;
        write(out, ring.window);
    }
}

} // namespace qor
