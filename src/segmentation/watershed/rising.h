// The watershed by queues. The water rises level by level; a pixel gets its label when a neighbour reaches it, and
// waits for its own turn at its level, or at the water's if that is higher. Label and level of a pixel lie side by
// side, in a plane with a frame of line: one fetch brings both, and no neighbour needs a test against the edges.
#pragma once

#include "frame/marks.h"
#include "segmentation/watershed/neighbours.h"
#include "segmentation/watershed/queues.h"

namespace qor::segmentation::watershed {

template<class Label>
class RisingWater
{
public:
    RisingWater(const Image<const uint8_t>& relief, const Image<Label>& marker, Workspace memory)
        : marker(marker), pitch(marker.width + 2), queues(memory, marker.width * marker.height),
          cells(memory.take<Cell>(pitch * (marker.height + 2)))
    {
        const ptrdiff_t width = marker.width;
        std::fill_n(cells, pitch, frame);
        std::fill_n(cells + pixelAt(-1, marker.height), pitch, frame);
        for (ptrdiff_t y = 0; y < marker.height; ++y) {
            const uint8_t* const levels = relief.row(y);
            const Label* const labels = marker.row(y);
            Cell* const row = cells + pixelAt(0, y);
            for (ptrdiff_t x = 0; x < width; ++x) row[x] = {labels[x], levels[x]};
            row[-1] = row[width] = frame;
        }
    }

    template<int neighbours>
    void flood(int32_t flag)
    {
        queueSeeds<neighbours>(flag);
        if (flag & qoriSegmentLines4) rise<neighbours, 4>();
        else if (flag & qoriSegmentLines8) rise<neighbours, 8>();
        else rise<neighbours, 0>();

        for (ptrdiff_t y = 0; y < marker.height; ++y)
            std::transform(cells + pixelAt(0, y), cells + pixelAt(marker.width, y), marker.row(y),
                           [](const Cell& cell) { return cell.label; });
    }

private:
    struct Cell
    {
        Label label, level;
    };
    static constexpr Label line = lineLabel<Label>;
    static constexpr Cell frame{line, 0};

    ptrdiff_t pixelAt(ptrdiff_t x, ptrdiff_t y) const { return (y + 1) * pitch + x + 1; }

    // A bit for each neighbour without a label.
    template<int neighbours>
    static uint32_t dryAround(const Cell* cell, const NeighbourOffsets& to)
    {
        uint32_t dry = 0;
        for (int i = neighbours - 1; i >= 0; --i) dry = 2 * dry + (cell[to[i]].label == 0);
        return dry;
    }

    // The one label that a pixel and its neighbours hold; line where they hold several, or none. Wrapping round, 0 and
    // line are the largest of the labels less 1, and the least of the labels plus 1.
    template<int neighbours>
    static Label soleLabel(Label own, const Cell* cell, const NeighbourOffsets& to)
    {
        Label least = own - 1, largest = own + 1;
        for (int i = 0; i < neighbours; ++i) {
            least = smaller<Label>(least, cell[to[i]].label - 1);
            largest = larger<Label>(largest, cell[to[i]].label + 1);
        }
        return Label(least + 2) == largest ? least + 1 : line;
    }

    // With lines, the earlier of two seeds that touch becomes line.
    template<int neighbours>
    void queueSeeds(int32_t flag)
    {
        const NeighbourOffsets to = offsetsIn(pitch);
        for (ptrdiff_t y = 0; y < marker.height; ++y)
            for (ptrdiff_t x = 0; x < marker.width; x += perRegister<Label>)
                for (const int i : SetBits{bitsOf(loadClipped(marker.row(y), x, marker.width) != 0)}) {
                    Cell* const seed = cells + pixelAt(x + i, y);
                    if (dryAround<neighbours>(seed, to)) queues.push(seed->level, seed - cells);
                    if (seed->label == line) continue;
                    if (flag & qoriSegmentLines8) seed->label = soleLabel<8>(seed->label, seed, to);
                    else if (flag & qoriSegmentLines4) seed->label = soleLabel<4>(seed->label, seed, to);
                }
    }

    // Lines look at `lineNeighbours`; with none there are no lines.
    template<int neighbours, int lineNeighbours>
    void rise()
    {
        const NeighbourOffsets to = offsetsIn(pitch);
        for (int level = 0; level < LevelQueues::levels; ++level)
            while (!queues.isEmpty(level)) {
                const ptrdiff_t pixel = queues.pop(level, cells, to[south]);
                const Label label = cells[pixel].label;
                for (const int i : SetBits{dryAround<neighbours>(cells + pixel, to)}) {
                    Cell* const reached = cells + pixel + to[i];
                    reached->label = lineNeighbours ? soleLabel<lineNeighbours>(0, reached, to) : label;
                    queues.push(larger<int>(reached->level, level), pixel + to[i]);
                }
            }
    }

    const Image<Label> marker;
    const ptrdiff_t pitch;
    LevelQueues queues;
    Cell* const cells;
};

} // namespace qor::segmentation::watershed
