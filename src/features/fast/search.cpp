// The search for corners in a region, row by row. A row's kinds and scores go straight to the caller's images or, with
// suppression, into a ring of three rows that reach one pixel beyond the region on all sides. Each finished row of the
// map is then read once more, to count its corners and to give them their directions.

#include "features/fast/directions.h"
#include "features/fast/scores.h"
#include "frame/arithmetic.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"
#include "frame/scan.h"

namespace qor::features::fast {
namespace {

// Columns or rows of the source, without `to`.
struct Span
{
    ptrdiff_t from, to;

    ptrdiff_t size() const { return to - from; }
    bool contains(ptrdiff_t i) const { return from <= i && i < to; }
    // What it has in common with another; if nothing, an empty span within this one.
    Span within(Span other) const
    {
        const ptrdiff_t first = std::clamp(other.from, from, to);
        return {first, std::clamp(other.to, first, to)};
    }
};

// ---- Scores of any pixels

class Scorer
{
public:
    Scorer(const Spec& spec, Image<const uint8_t> src)
        : src(src), radius(spec.circleRadius), testableColumns(testable(src.width)), testableRows(testable(src.height)),
          isNarrow(testableColumns.size() < groupWidth), test(spec, isNarrow ? patchStep : src.step),
          scoreGroups(scoreGroupsFor(spec))
    {
    }

    // Pixels whose circle leaves the image are no corners; nor are those beyond it.
    void scoreRow(ptrdiff_t y, Span columns, CornerRow out) const
    {
        const Span tested = testableRows.contains(y) ? columns.within(testableColumns) : Span{};
        if (tested.size() < groupWidth) {
            out.clear(columns.size());
            if (tested.size() > 0) scoreFew(y, tested, out.from(tested.from - columns.from));
            return;
        }
        // What is not tested lies within the first and the last group.
        out.put(0, noCorners);
        out.put(columns.size() - groupWidth, noCorners);
        scoreGroups(test, src.row(y) + tested.from, tested.size(), out.from(tested.from - columns.from));
    }

private:
    static constexpr ptrdiff_t patchStep = groupWidth + 2 * Circle::largestRadius;
    static constexpr ptrdiff_t patchRows = 1 + 2 * Circle::largestRadius;

    Span testable(ptrdiff_t size) const { return {radius, size - radius}; }

    // Less than a group is cut from a whole one: in the image or, if that is too narrow, in a wider patch.
    void scoreFew(ptrdiff_t y, Span tested, CornerRow out) const
    {
        uint8_t kinds[groupWidth], scores[groupWidth];
        const ptrdiff_t first = isNarrow ? radius : std::min(tested.from, testableColumns.to - groupWidth);
        if (isNarrow) {
            uint8_t patch[patchRows * patchStep] = {};
            for (ptrdiff_t i = 0; i <= 2 * radius; ++i)
                std::copy_n(src.row(y - radius + i), src.width, patch + i * patchStep);
            scoreGroups(test, patch + radius * patchStep + first, groupWidth, {kinds, scores});
        } else {
            scoreGroups(test, src.row(y) + first, groupWidth, {kinds, scores});
        }
        std::copy_n(kinds + (tested.from - first), tested.size(), out.kinds);
        std::copy_n(scores + (tested.from - first), tested.size(), out.scores);
    }

    const Image<const uint8_t> src;
    const ptrdiff_t radius;
    const Span testableColumns, testableRows;
    const bool isNarrow;
    const ArcTest test;
    const ScoreGroups scoreGroups;
};

// ---- Suppression

// Keeps the corners of a row that no neighbour outscores. The rows need a spare group on either side.
void suppress(CornerRow above, CornerRow row, CornerRow below, ptrdiff_t width, CornerRow out)
{
    auto bestOfColumns = [=](ptrdiff_t x) {
        return larger(larger(load(above.scores + x), load(row.scores + x)), load(below.scores + x));
    };
    Group before = bestOfColumns(-groupWidth), here = bestOfColumns(0);
    for (ptrdiff_t x = 0; x < width; x += groupWidth) {
        const Group after = bestOfColumns(x + groupWidth);
        const Group best = larger(larger(movedUp<1>(here, before), here), movedDown<1>(here, after));
        const Group stays = Group(load(row.scores + x) == best);
        const CornerGroup survivors{load(row.kinds + x) & stays, best & stays};
        if (x + groupWidth <= width) [[likely]]
            out.put(x, survivors);
        else out.putFirst(x, survivors, width - x);
        before = std::exchange(here, after);
    }
}

// ---- The search

// The buffer holds six rows. Each is made of aligned groups, with a spare one on either side: that takes no more than
// 95 bytes beyond the width, and 31 once for the alignment.
QorResult getBufferSize(const QoriFastNSpec* spec, QoriRegionSize roi, int32_t* bufferSize)
{
    if (!spec) return qorResultNullPointer;
    return answerBufferSize(roi, bufferSize, 6 * Bytes(roi.width) + 636);
}

CornerRow takeRow(Workspace& workspace, ptrdiff_t width)
{
    auto take = [&] {
        return workspace.take<uint8_t>(roundedUp(width, groupWidth) + 2 * groupWidth, groupWidth) + groupWidth;
    };
    return {take(), take()};
}

// Returns the number of corners.
ptrdiff_t search(const Spec& spec, Image<const uint8_t> src, Span columns, Span rows, Image<uint8_t> map,
                 Image<uint8_t> scores, Workspace workspace)
{
    const ptrdiff_t width = columns.size();
    const Scorer scorer(spec, src);
    Directions directions(spec, src.step);

    CornerRow above = takeRow(workspace, width), middle = takeRow(workspace, width), below = takeRow(workspace, width);
    auto enterRing = [&](ptrdiff_t y) {
        std::swap(above, middle);
        std::swap(middle, below); // the oldest row makes room
        scorer.scoreRow(y, {columns.from - 1, columns.to + 1}, below.from(-1));
    };
    if (spec.has(qoriFastNSuppress)) {
        enterRing(rows.from - 1);
        enterRing(rows.from);
    }

    ptrdiff_t count = 0;
    auto collect = [&](ptrdiff_t y) {
        uint8_t* found = map.row(y - rows.from);
        const uint8_t* centres = src.row(y) + columns.from;
        for (ptrdiff_t x = 0; x < width; x += 64) {
            const uint64_t corners = marksAt(found + x, width - x);
            count += std::popcount(corners);
            if (spec.has(qoriFastNOrientation))
                for (const int i : SetBits{corners}) directions.add(centres + x + i, found + x + i);
        }
    };
    for (ptrdiff_t y = rows.from; y < rows.to; ++y) {
        // Scores that nobody wants go into the ring, which is idle then.
        const CornerRow out{map.row(y - rows.from),
                            spec.has(qoriFastNScore) ? scores.row(y - rows.from) : middle.scores};
        if (spec.has(qoriFastNSuppress)) {
            enterRing(y + 1);
            suppress(above, middle, below, width, out);
        } else {
            scorer.scoreRow(y, columns, out);
        }
        if (y > rows.from) collect(y - 1); // not y: what was just stored in other pieces is slow to load
    }
    collect(rows.to - 1);
    directions.finish();
    return count;
}

QorResult findCorners(const uint8_t* src, int32_t srcStep, uint8_t* map, int32_t mapStep, uint8_t* scores,
                      int32_t scoresStep, int32_t* count, QoriPos offset, QoriRegionSize roi,
                      const QoriFastNSpec* block, uint8_t* buffer)
{
    Spec spec;
    if (!src || !map || !block || !buffer || !count) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (const QorResult fault = readSpec(block, spec)) return fault;
    if (isEmpty(spec.srcSize)) return qorResultBadSize;
    if (const QorResult fault = checkOptions(spec)) return fault;
    if (spec.has(qoriFastNScore) && !scores) return qorResultNullPointer;
    if (const QorResult fault = checkCircle(spec)) return fault;

    const Span columns = Span{0, spec.srcSize.width}.within({offset.x, ptrdiff_t(offset.x) + roi.width});
    const Span rows = Span{0, spec.srcSize.height}.within({offset.y, ptrdiff_t(offset.y) + roi.height});
    const QoriRegionSizeL clipped{columns.size(), rows.size()};
    if (isEmpty(clipped)) return qorResultRegionClipped;

    *count = saturated<int32_t>(search(spec, imageOf(src, srcStep, spec.srcSize), columns, rows,
                                       imageOf(map, mapStep, clipped), imageOf(scores, scoresStep, clipped),
                                       Workspace(buffer)));
    return clipped.width < roi.width || clipped.height < roi.height ? qorResultRegionClipped : qorResultOk;
}

} // namespace

ENTRY(qoriFastNGetBufferSize, getBufferSize)
ENTRY(qoriFastN_8u_C1R, findCorners)

} // namespace qor::features::fast
