// What the sweeps over 8-bit reliefs share. The key of a pixel tells when the flood reaches it: the level in the upper
// bits, the distance on that level below. Neighbours offer their key plus a step, but no less than the pixel's floor,
// its own level at distance 0. A pixel takes what is lower, and the neighbour that offered it becomes its parent.
#pragma once

#include "segmentation/watershed/passes.h"

namespace qor::segmentation::watershed {

// Rows are whole blocks, and one more. The pixels beyond the width have the floor `unreached`: they stay as they are.
struct KeyPlanes
{
    static constexpr int block = perRegister<uint32_t>;
    static constexpr int levelShift = 23, floorShift = 16;
    static constexpr uint32_t unreached = 0xFFFF0000; // leaves room for steps

    const ptrdiff_t width, height, pitch;
    uint32_t* const keys;
    uint16_t* const floors; // the upper 16 bits: the others are 0
    uint8_t* const parents;

    template<class Label>
    KeyPlanes(const Image<const uint8_t>& relief, const Image<Label>& marker, Workspace& memory)
        : width(marker.width), height(marker.height), pitch(ptrdiff_t(roundedUp(width, block)) + block),
          keys(memory.take<uint32_t>(block + pitch * height, 32) + block),
          floors(memory.take<uint16_t>(pitch * height)), parents(memory.take<uint8_t>(pitch * height))
    {
        std::fill_n(keys - block, block, unreached);
        std::fill_n(parents, pitch * height, itself);
        for (ptrdiff_t y = 0; y < height; ++y) startRow(y, relief.row(y), marker.row(y));
    }

    bool isLater(ptrdiff_t p, ptrdiff_t q) const { return keys[p] > keys[q]; }

private:
    template<class Label>
    void startRow(ptrdiff_t y, const uint8_t* levels, const Label* labels) const
    {
        uint32_t* const key = keys + y * pitch;
        uint16_t* const floor = floors + y * pitch;
        for (ptrdiff_t x = 0; x < width; ++x) {
            const uint32_t lowest = uint32_t(levels[x]) << levelShift;
            floor[x] = lowest >> floorShift;
            key[x] = labels[x] ? lowest : unreached;
        }
        std::fill(floor + width, floor + pitch, unreached >> floorShift);
        std::fill(key + width, key + pitch, unreached);
    }
};

// What is due for a look, as a bit for each unit of each row. A unit is a pixel, or a block of them. It is due when
// the one above or below it has changed since its row was swept, or the one behind it while its row is swept.
class Agenda
{
public:
    Agenda(Workspace& memory, ptrdiff_t units, ptrdiff_t height)
        : units(units), height(height), words((units + 63) / 64), due(memory.take<uint64_t>(words * height)),
          changed(memory.take<uint64_t>(words))
    {
        std::fill_n(due, words * height, 0);
    }

    // Sweeps row y to the right and back, over all units or those that are due, and tells whether any changed.
    // `row.examine<way>(unit)` does so for one. With `Row::hearsDiagonals` the units diagonal to a change are due as
    // well; with `Row::hasBlocks` a unit that changed going right is itself due going left.
    template<class Row>
    bool sweep(ptrdiff_t y, bool all, const Row& row) const
    {
        const uint64_t everything = all ? ~uint64_t(0) : 0;
        uint64_t anyChange = 0;
        for (ptrdiff_t i = 0; i < words; ++i) {
            const uint64_t first = std::exchange(due[y * words + i], 0) | everything | changesBefore(i);
            anyChange |= changed[i] = visit<1>(i, first, row);
        }
        if (!anyChange && !all) return false;

        for (ptrdiff_t i = words - 1; i >= 0; --i) {
            const uint64_t first = changed[i] >> 1 | changesBehind(i) | (Row::hasBlocks ? changed[i] : 0) | everything;
            anyChange |= changed[i] |= visit<-1>(i, first, row);
        }
        for (ptrdiff_t i = 0; i < words; ++i) {
            uint64_t news = changed[i];
            if (Row::hearsDiagonals) news |= news << 1 | news >> 1 | changesBefore(i) | changesBehind(i);
            if (y > 0) due[(y - 1) * words + i] |= news;
            if (y + 1 < height) due[(y + 1) * words + i] |= news;
        }
        return anyChange;
    }

private:
    // The unit at either end of word i, if its neighbour in the next word has changed.
    uint64_t changesBefore(ptrdiff_t i) const { return i > 0 ? changed[i - 1] >> 63 : 0; }
    uint64_t changesBehind(ptrdiff_t i) const { return i + 1 < words ? changed[i + 1] << 63 : 0; }

    // The row is a copy that no store can change: else fast marching takes up to 9 % longer.
    template<int way, class Row>
    uint64_t visit(ptrdiff_t i, uint64_t first, const Row row) const
    {
        return examineBits<way>(first, std::min<ptrdiff_t>(units - 64 * i, 64),
                                [&](int place) { return row.template examine<way>(64 * i + place); });
    }

    const ptrdiff_t units, height, words;
    uint64_t* const due;
    uint64_t* const changed; // in the row at hand
};

// Calls `sweepRow(y, pass)`, which tells whether the row changed, until a pass changes nothing.
template<class SweepRow>
void passUntilSettled(ptrdiff_t height, SweepRow sweepRow)
{
    for (SweepPass pass{0};; ++pass.number) {
        bool changed = false;
        for (ptrdiff_t i = 1; i < height; ++i) changed |= sweepRow(pass.side() < 0 ? i : height - 1 - i, pass);
        if (!changed && !pass.isFirst()) return;
    }
}

} // namespace qor::segmentation::watershed
