// Boundaries by labels alone: in raster order, a pixel is marked when an earlier neighbour holds another label and is
// not marked. The row above is finished, so its verdicts come a register at a time. Along the row each verdict waits
// for the last, but that only means every second pixel of a run of changing labels, which an addition finds.
#pragma once

#include "segmentation/watershed/neighbours.h"

namespace qor::segmentation::watershed {

// Of each run of set bits the first, the third and so on. Adding its first bit to a run clears it.
constexpr uint64_t everySecondOfRuns(uint64_t bits)
{
    constexpr uint64_t even = 0x5555555555555555;
    const uint64_t starts = bits & ~(bits << 1), runsFromEvenBits = bits & ~(bits + (starts & even));
    return bits & (runsFromEvenBits ^ ~even);
}

// `neighbours` is 4 or 8, or 2 for a row that has none above it. Without `flatten`, 16-bit labels take a third longer.
template<int neighbours, class Label>
[[gnu::flatten]] void markBoundariesOfRow(Label* row, const Label* above, ptrdiff_t width, Label mark)
{
    constexpr int lanes = perRegister<Label>;
    Register<Label> before{};
    uint64_t lastIsKept = 0;

    // Up to 64 pixels from x on. `read(row, x)` gives a register.
    auto markStretch = [&](ptrdiff_t x, ptrdiff_t n, auto read) {
        uint64_t spared = 0;   // neither marked already nor by the row above
        uint64_t likeLeft = 0; // as the row was
        for (int i = 0; i < n; i += lanes) {
            const Register<Label> labels = read(row, x + i);
            auto agreeWith = [&](Register<Label> others) { return (others == labels) | (others == mark); };
            Mask<Label> agree = labels != mark;
            if constexpr (neighbours >= 4) agree &= agreeWith(read(above, x + i));
            if constexpr (neighbours == 8)
                agree &= agreeWith(read(above, x + i - 1)) & agreeWith(read(above, x + i + 1));
            spared |= uint64_t(bitsOf(agree)) << i;
            likeLeft |= uint64_t(bitsOf(labels == Along<1>::moved(labels, before))) << i;
            before = labels;
        }
        const uint64_t kept = spared & ~everySecondOfRuns(~likeLeft & spared & (spared << 1 | lastIsKept));
        lastIsKept = kept >> 63;
        if (kept == ~uint64_t(0)) return;
        for (int i = 0; i < n; i += lanes) {
            const Register<Label> result = choose(maskOf<Label>(uint32_t(kept >> i)), read(row, x + i), filled(mark));
            if (i + lanes <= n) store(row + x + i, result);
            else storeFirst(row + x + i, result, n - i);
        }
    };
    auto atEnd = [=](const Label* labels, ptrdiff_t x) { return loadClipped(labels, x, width, mark); };
    auto inside = [](const Label* labels, ptrdiff_t x) { return load(labels + x); };
    ptrdiff_t x = 64;
    markStretch(0, std::min(x, width), atEnd);
    for (; x + 64 < width; x += 64) markStretch(x, 64, inside);
    if (x < width) markStretch(x, width - x, atEnd);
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

} // namespace qor::segmentation::watershed
