// Boundaries by labels alone: in raster order, a pixel is marked when an earlier neighbour holds another label and is
// not marked. The row above is finished, so its verdicts come a register at a time. Along the row each verdict waits
// for the last, but that only means every second pixel of a run of changing labels, which an addition finds.
#pragma once

#include "segmentation/watershed/neighbours.h"

namespace qor::segmentation {

// Of each run of set bits the first, the third and so on. Adding its first bit to a run clears it.
constexpr uint32_t everySecondOfRuns(uint32_t bits)
{
    constexpr uint32_t even = 0x55555555;
    const uint32_t starts = bits & ~(bits << 1), runsFromEvenBits = bits & ~(bits + (starts & even));
    return bits & (runsFromEvenBits ^ ~even);
}

// `neighbours` is 4 or 8, or 2 for a row that has none above it.
template<int neighbours, class Label>
void markBoundariesOfRow(Label* row, const Label* above, ptrdiff_t width, Label mark)
{
    constexpr int lanes = perRegister<Label>;
    Register<Label> before = filled(mark);
    uint32_t lastIsMarked = 1;
    for (ptrdiff_t x = 0; x < width; x += lanes) {
        const Register<Label> labels = loadClipped(row, x, width);
        auto agreesWithAbove = [&](ptrdiff_t column) {
            const Register<Label> other = loadClipped(above, column, width, mark);
            return (other == labels) | (other == mark);
        };
        Mask<Label> spared = labels != mark;
        if constexpr (neighbours >= 4) spared &= agreesWithAbove(x);
        if constexpr (neighbours == 8) spared &= agreesWithAbove(x - 1) & agreesWithAbove(x + 1);

        const uint32_t open = bitsOf(spared), changes = ~bitsOf(labels == Along<1>::moved(labels, before));
        const uint32_t kept = open & ~everySecondOfRuns(changes & open & (open << 1 | (lastIsMarked ^ 1)));
        const Register<Label> result = choose(maskOf<Label>(kept), labels, filled(mark));
        if (x + lanes <= width) store(row + x, result);
        else storeFirst(row + x, result, width - x);
        before = labels;
        lastIsMarked = ~kept >> (lanes - 1) & 1;
    }
}

// The rows from `first` to before `end`. The row above them is only read.
template<class Label>
void markBoundaries(const Image<Label>& labels, ptrdiff_t first, ptrdiff_t end, Label mark, bool diagonals)
{
    for (ptrdiff_t y = first; y < end; ++y) {
        if (y == 0) markBoundariesOfRow<2, Label>(labels.row(y), nullptr, labels.width, mark);
        else if (diagonals) markBoundariesOfRow<8>(labels.row(y), labels.row(y - 1), labels.width, mark);
        else markBoundariesOfRow<4>(labels.row(y), labels.row(y - 1), labels.width, mark);
    }
}

} // namespace qor::segmentation
