// Gradient segmentation. A pixel beside the segments waits in the queue of its difference from the neighbour that found
// it; the lowest queue is served first, and the pixel takes the label of its most similar neighbour. Label and channels
// of a pixel are the bytes of one cell, and the cells of its eight neighbours fill a register.

#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"
#include "segmentation/watershed/neighbours.h"
#include "segmentation/watershed/queues.h"

namespace qor::segmentation::watershed {
namespace {

constexpr uint8_t boundary = 254; // grows like a label, but wins no tie and causes no further boundary
constexpr uint8_t closed = 255;   // barriers, the outer ring, and pixels that wait

struct Least
{
    int value, lane;
};

// Of numbers from 0 to 65535; the first of equal ones.
Least leastOf(Ints v)
{
    const __m128i words = _mm256_castsi256_si128(__m256i(packed<uint16_t>(v, v)));
    const int found = _mm_cvtsi128_si32(_mm_minpos_epu16(words));
    return {found & 0xFFFF, found >> 16};
}

// The eight neighbours of a pixel: their labels, and the largest difference of a channel from the pixel's.
struct Surroundings
{
    Ints labels, differences;

    template<class Cell>
    Surroundings(const Cell* cell, const NeighbourOffsets& to)
    {
        const Register<uint32_t> cells{cell[to[0]], cell[to[1]], cell[to[2]], cell[to[3]],
                                       cell[to[4]], cell[to[5]], cell[to[6]], cell[to[7]]};
        const auto others = Register<uint8_t>(cells), own = Register<uint8_t>(filled<uint32_t>(*cell));
        const auto gaps = Register<uint32_t>(larger(others, own) - smaller(others, own));
        labels = Ints(cells & 0xFF);
        differences = Ints(gaps >> 8 & 0xFF);
        if constexpr (sizeof(Cell) == 4) differences = larger(differences, Ints(larger(gaps >> 16 & 0xFF, gaps >> 24)));
    }

    Ints areLabelled() const { return (labels > 0) & (labels < closed); }
};

template<int channels>
class GrowingSegments
{
public:
    GrowingSegments(const Image<const uint8_t>& source, const Image<uint8_t>& marker, QoriNormCode norm,
                    Workspace memory)
        : marker(marker), width(marker.width), to(offsetsIn(width)),
          inReach(firstLanes<int32_t>(hasDiagonals(norm) ? 8 : 4)), queues(memory, width * marker.height),
          cells(memory.take<Cell>(width * marker.height))
    {
        for (ptrdiff_t y = 0; y < marker.height; ++y) {
            Cell* const row = cells + y * width;
            if (y == 0 || y == marker.height - 1) std::fill_n(row, width, closed);
            else makeCells(source.row(y), marker.row(y), width, row);
            row[0] = row[width - 1] = closed;
        }
    }

    // Boundaries look at the first `lineNeighbours`.
    void segment(int lineNeighbours)
    {
        for (ptrdiff_t y = 1; y < marker.height - 1; ++y) queueBesideSeeds(y);
        if (lowestLevel() == LevelQueues::levels) return;

        const Ints seenByLines = firstLanes<int32_t>(lineNeighbours);
        for (int level; (level = lowestLevel()) < LevelQueues::levels;) growFrom(pop(level), seenByLines);
        for (ptrdiff_t y = 0; y < marker.height; ++y) std::copy_n(cells + y * width, width, marker.row(y));
    }

private:
    using Cell = std::conditional_t<channels == 1, uint16_t, uint32_t>; // the label is the lowest byte

    static void makeCells(const uint8_t* source, const uint8_t* labels, ptrdiff_t width, Cell* row)
    {
        for (ptrdiff_t x = 0; x < width - 1; ++x) // a byte of the next pixel is read, too
            row[x] = Cell(valueAt<Cell>(source + channels * x) << 8 | labels[x]);
    }

    // The level may fall with every pixel, so a bit tells of each queue whether it holds any.
    void push(int level, ptrdiff_t pixel)
    {
        cells[pixel] |= closed;
        queues.push(level, pixel);
        occupied[level / 64u] |= uint64_t(1) << level % 64u;
    }
    ptrdiff_t pop(int level)
    {
        const ptrdiff_t pixel = queues.pop(level, cells, width);
        occupied[level / 64u] ^= uint64_t(queues.isEmpty(level)) << level % 64u;
        return pixel;
    }
    int lowestLevel() const
    {
        for (int i = 0; i < LevelQueues::levels / 64; ++i)
            if (occupied[i]) return 64 * i + std::countr_zero(occupied[i]);
        return LevelQueues::levels;
    }

    void queueBesideSeeds(ptrdiff_t y)
    {
        for (ptrdiff_t x = 1; x < width - 1; x += 32) {
            auto labelsOf = [&](int i) { return loadClipped(marker.row(y + rowsTo[i]), x + columnsTo[i], width); };
            Register<uint8_t> nearby{};
            for (int i = 0; i < 8; ++i) nearby |= labelsOf(i);
            const auto inside = firstLanes<uint8_t>(std::min<ptrdiff_t>(width - 1 - x, 32));
            for (const int i : SetBits{bitsOf(inside & (labelsOf(itself) == 0) & (nearby != 0))}) {
                const ptrdiff_t pixel = y * width + x + i;
                const Surroundings around(cells + pixel, to);
                const Ints seeds = around.areLabelled() & inReach;
                if (any(seeds)) push(leastOf(choose(seeds, around.differences, filled(0xFFFF))).value, pixel);
            }
        }
    }

    void growFrom(ptrdiff_t pixel, Ints seenByLines)
    {
        Cell* const cell = cells + pixel;
        const Surroundings around(cell, to);
        const Ints labelled = around.areLabelled(), isBoundary = around.labels == boundary;

        // Of equally similar neighbours the later one wins, unless it is boundary.
        const Ints ranks = 16 * around.differences + ((7 - laneNumbers<int32_t>) | (isBoundary & 8));
        const uint8_t label = uint8_t(cell[to[leastOf(choose(labelled & inReach, ranks, filled(0xFFFF))).lane]]);
        const bool meetsAnother = any(labelled & ~isBoundary & seenByLines & (around.labels != label));
        *cell = Cell(*cell - closed + (meetsAnother ? boundary : label));

        const auto differences = elements(around.differences);
        for (const int i : SetBits{bitsOf((around.labels == 0) & inReach)}) push(differences[i], pixel + to[i]);
    }

    const Image<uint8_t> marker;
    const ptrdiff_t width;
    const NeighbourOffsets to;
    const Ints inReach;
    LevelQueues queues;
    Cell* const cells;
    uint64_t occupied[LevelQueues::levels / 64] = {};
};

// Queues and cells take at most 12 bytes a pixel.
QorResult gradientBufferSize(QoriRegionSize roi, int32_t* size)
{
    return answerBufferSize(roi, size, Bytes(17) * roi.width * roi.height + 115);
}

template<int channels>
QorResult segmentGradient(const uint8_t* src, int32_t srcStep, uint8_t* marker, int32_t markerStep, QoriRegionSize roi,
                          QoriNormCode norm, int32_t flag, uint8_t* buffer)
{
    const auto source = imageOf<channels>(src, srcStep, roi);
    const auto labels = imageOf(marker, markerStep, roi);
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(source, labels)) return fault;
    if (!countsNeighbours(norm)) return qorResultBadArgument;

    const int lineNeighbours = flag & qoriSegmentLines8 ? 8 : flag & qoriSegmentLines4 ? 4 : 0;
    GrowingSegments<channels>(source, labels, norm, Workspace(buffer)).segment(lineNeighbours);
    return qorResultOk;
}

} // namespace

ENTRY(qoriSegmentGradientGetBufferSize_8u_C1R, gradientBufferSize)
ENTRY(qoriSegmentGradientGetBufferSize_8u_C3R, gradientBufferSize)
ENTRY(qoriSegmentGradient_8u_C1IR, segmentGradient<1>)
ENTRY(qoriSegmentGradient_8u_C3IR, segmentGradient<3>)

} // namespace qor::segmentation::watershed
