// The strongest straight lines. All edge pixels vote for one angle after the other, into a row of counters, one for
// each distance. A line is a peak among its four neighbours, so three rows are enough: as soon as one is complete, the
// one before it is searched. A heap keeps the best peaks.

#include "features/hough/grid.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/features.h"

#include <span>
#include <tuple>

namespace qor::features::hough {
namespace {

// ---- Votes. Distances are counted in steps from the origin, to either side.

constexpr int fractionBits = 10;
constexpr int32_t one = 1 << fractionBits;
constexpr int32_t mostDistances = 4'000'000; // with their fraction they still fit 32 bits

// The two searches form x * normal.x + y * normal.y in these types. Beyond 2^24 the results differ.
using WholeSum = float;
using RegionSum = int32_t;

template<class Sum>
struct FixedNormal
{
    Sum x, y;

    explicit FixedNormal(const Normals& normal) : x(Sum(int32_t(normal.x() * one))), y(Sum(int32_t(normal.y() * one)))
    {
    }

    int32_t distanceOf(int32_t column, int32_t row) const
    {
        return (int32_t(Sum(column) * x + Sum(row) * y) + one / 2) >> fractionBits;
    }
};

// The edge pixels, each as y << columnBits | x. Where the buffer's size fits 31 bits, so does that.
struct Points
{
    std::span<const int32_t> list;
    int columnBits;
    QoriPos farCorner;
};

Points listPoints(const Image<const uint8_t>& image, int32_t* list)
{
    const QoriPos farCorner{int32_t(image.width - 1), int32_t(image.height - 1)};
    const int columnBits = std::bit_width(uint32_t(farCorner.x));
    int32_t* end = list;
    forEachEdgePixel(image, [&](int32_t x, int32_t y) { *end++ = y << columnBits | x; });
    return {{list, end}, columnBits, farCorner};
}

// From `first` up to, but without, `end`.
struct Distances
{
    int32_t first = 0, end = 0;
};

// The counters of one angle.
struct Tally
{
    int32_t* votes;  // of distance 0; the others lie on both sides
    Distances voted; // all other counters are 0

    void keepOnly(Distances kept)
    {
        const int32_t first = std::clamp(kept.first, voted.first, voted.end);
        const int32_t end = std::clamp(kept.end, first, voted.end);
        std::fill(votes + voted.first, votes + first, 0);
        std::fill(votes + end, votes + voted.end, 0);
        voted = {first, end};
    }
    void clear() { keepOnly({}); }
};

// Votes into counters that are all 0. Returns the distances that the corners of the image enclose.
template<class Sum>
Distances vote(const Points& points, const FixedNormal<Sum> normal, int32_t* votes)
{
    const int32_t columnBits = points.columnBits, columnMask = (1 << columnBits) - 1;
    for (auto left = points.list; !left.empty();) {
        const size_t n = std::min<size_t>(batch, left.size());
        int32_t distances[batch];
        for (size_t i = 0; i < n; ++i) distances[i] = normal.distanceOf(left[i] & columnMask, left[i] >> columnBits);
#pragma GCC unroll 8 // else up to a quarter slower
        for (size_t i = 0; i < n; ++i) ++votes[distances[i]];
        left = left.subspan(n);
    }
    const auto [right, bottom] = points.farCorner;
    return {normal.distanceOf(normal.x < 0 ? right : 0, normal.y < 0 ? bottom : 0),
            normal.distanceOf(normal.x < 0 ? 0 : right, normal.y < 0 ? 0 : bottom) + 1};
}

// ---- Peaks

struct Peak
{
    int32_t votes, angle, distance;
};

constexpr auto ranksBefore = [](const Peak& a, const Peak& b) {
    return std::tie(b.votes, a.angle, a.distance) < std::tie(a.votes, b.angle, b.distance);
};

// The best of the peaks, which come by rising angle and distance. Once there is no more room they form a heap with the
// weakest on top, and a further one needs more votes than that.
class BestPeaks
{
public:
    BestPeaks(Peak* memory, int32_t room, int32_t threshold) : peaks(memory), room(room), toBeat(threshold) {}

    int32_t votesToBeat() const { return toBeat; }

    void offer(Peak peak)
    {
        if (peak.votes <= toBeat) return;
        if (count < room) {
            peaks[count++] = peak;
            if (count < room) return;
            std::make_heap(peaks, peaks + room, ranksBefore);
        } else {
            std::pop_heap(peaks, peaks + room, ranksBefore);
            peaks[room - 1] = peak;
            std::push_heap(peaks, peaks + room, ranksBefore);
        }
        toBeat = peaks[0].votes;
    }

    std::span<const Peak> ranked()
    {
        std::sort(peaks, peaks + count, ranksBefore);
        return {peaks, peaks + count};
    }

private:
    Peak* peaks;
    int32_t room, toBeat, count = 0;
};

// Of neighbours with equal votes, the lower angle or distance is the peak.
void findPeaks(const Tally& before, const Tally tally, const Tally& after, int32_t angle, BestPeaks& best)
{
    for (int32_t d = tally.voted.first; d < tally.voted.end; d += perRegister<int32_t>) {
        const Ints votes = load(tally.votes + d);
        if (!any(votes > best.votesToBeat())) continue;
        const Ints lower = larger(load(tally.votes + d - 1), load(before.votes + d));
        const Ints higher = larger(load(tally.votes + d + 1), load(after.votes + d));
        for (const int i : SetBits{bitsOf((votes > larger(lower, best.votesToBeat())) & (votes >= higher))})
            best.offer({tally.votes[d + i], angle, d + i});
    }
}

// ---- The search

// What a caller asks for, with the counts that follow from it.
struct Search
{
    Image<const uint8_t> image;
    QoriPolarPos delta;
    int32_t threshold, maxLines;

    QoriRegionSize roi() const { return {int32_t(image.width), int32_t(image.height)}; }
    int64_t angles() const { return angleCount(delta.theta); }
    int64_t distances() const { return distanceCount(roi(), delta.rho); }
};

// Cells outside have no votes.
struct PolarBounds
{
    float firstAngle = 0, lastAngle = INFINITY;
    Distances distances{-mostDistances, mostDistances};
};

// The bounds of distance lose their fraction as indices into all distances, of which the origin's is the middle one.
PolarBounds boundsOf(QoriPolarPos first, QoriPolarPos last, const Search& search)
{
    const int32_t origin = int32_t(search.distances() - 1) / 2;
    auto cellOf = [&](float rho) {
        constexpr float beyond = 2 * mostDistances; // the cells of any row
        return int32_t(std::clamp(float(origin) + rho / search.delta.rho, -beyond, beyond)) - origin;
    };
    PolarBounds bounds{first.theta, last.theta};
    runQuietly([&] { bounds.distances = {cellOf(first.rho), cellOf(last.rho) + 1}; }); // "no bound" may overflow
    return bounds;
}

Bytes bufferBytes(QoriRegionSize roi, QoriPolarPos delta, int32_t maxLines)
{
    return 16 * (distanceCount(roi, delta.rho) + maxLines) + 8 * (angleCount(delta.theta) - 1)
           + roi.height * (Bytes(4) * roi.width + 64) + 296;
}

Tally emptyTally(Workspace& memory, int32_t distances)
{
    // Coarse steps and rounding carry a vote two cells further at most, and `findPeaks` reads one before it and a
    // register behind it.
    const int32_t below = distances / 2 + 3, cells = 2 * below + perRegister<int32_t>;
    int32_t* const row = memory.take<int32_t>(cells);
    std::fill_n(row, cells, 0);
    return {row + below, {}};
}

// Returns the number of lines.
template<class Sum>
int32_t findLines(const Search& search, const PolarBounds& bounds, QoriPolarPos* lines, uint8_t* buffer)
{
    const QoriPolarPos delta = search.delta;
    const int32_t angles = int32_t(search.angles()), distances = int32_t(search.distances());
    Workspace memory(buffer);
    Tally before = emptyTally(memory, distances), middle = emptyTally(memory, distances);
    Tally newest = emptyTally(memory, distances);
    BestPeaks best(memory.take<Peak>(search.maxLines), search.maxLines, search.threshold);
    const Points points = listPoints(search.image, memory.take<int32_t>(search.image.width * search.image.height));

    Normals normal(delta);
    for (int32_t angle = 0; angle <= angles; ++angle, normal.turn()) { // an empty row follows the last one
        const float theta = delta.theta * float(angle);
        if (angle < angles && bounds.firstAngle <= theta && theta <= bounds.lastAngle) {
            newest.voted = vote(points, FixedNormal<Sum>(normal), newest.votes);
            newest.keepOnly(bounds.distances);
        }
        findPeaks(before, middle, newest, angle - 1, best);
        before.clear();
        std::swap(before, middle);
        std::swap(middle, newest);
    }

    const auto peaks = best.ranked();
    for (const Peak& peak : peaks) *lines++ = {delta.rho * float(peak.distance), delta.theta * float(peak.angle)};
    return int32_t(peaks.size());
}

// ---- Checks

QorResult checkRanges(const Search& search)
{
    const auto [image, delta, threshold, maxLines] = search;
    if (image.step < 1) return qorResultStepTooSmall;
    if (isEmpty(image) || maxLines < 1) return qorResultBadSize;
    if (!arePositive(delta) || delta.rho > float(image.width + image.height) || delta.theta > halfTurn || threshold < 1)
        return qorResultBadArgument;
    return qorResultOk;
}

bool isTooLarge(const Search& search)
{
    return bufferBytes(search.roi(), search.delta, search.maxLines) > INT32_MAX || search.distances() > mostDistances;
}

QorResult linesBufferSize(QoriRegionSize roi, QoriPolarPos delta, int32_t maxLines, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (!arePositive(delta)) return qorResultBadArgument;
    const Bytes bytes = bufferBytes(roi, delta, maxLines);
    *size = int32_t(bytes);
    return bytes > INT32_MAX ? qorResultSizeOverflow : qorResultOk;
}

QorResult allLines(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, QoriPolarPos delta, int32_t threshold,
                   QoriPolarPos* lines, int32_t maxLines, int32_t* count, uint8_t* buffer)
{
    const Search search{imageOf(src, srcStep, roi), delta, threshold, maxLines};
    if (!src || !lines || !count || !buffer) return qorResultNullPointer;
    if (const QorResult fault = checkRanges(search)) return fault;
    if (isTooLarge(search)) return qorResultSizeOver32Bit;

    *count = findLines<WholeSum>(search, {}, lines, buffer);
    return qorResultOk;
}

QorResult linesInRegion(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, QoriPolarPos delta,
                        QoriPolarPos* lines, QoriPolarPos* corners, int32_t maxLines, int32_t* count, int32_t threshold,
                        uint8_t* buffer)
{
    const Search search{imageOf(src, srcStep, roi), delta, threshold, maxLines};
    if (!src || !lines || !corners || !count || !buffer) return qorResultNullPointer;
    if (const QorResult fault = checkRanges(search)) return fault;
    if (!(corners[0].theta <= corners[1].theta && corners[0].rho <= corners[1].rho)) {
        *count = 0;
        return qorResultRegionReversed;
    }
    if (isTooLarge(search)) return qorResultSizeOver32Bit;

    for (QoriPolarPos& corner : std::span(corners, 2)) {
        double theta = smaller<double>(corner.theta, halfTurn);
        // Else GCC 12 and Clang convert the constant when compiling, whatever the caller's rounding mode.
        asm("" : "+x"(theta));
        corner.theta = larger(float(theta), 0.0f);
    }
    *count = findLines<RegionSum>(search, boundsOf(corners[0], corners[1], search), lines, buffer);
    return qorResultOk;
}

} // namespace

ENTRY(qoriHoughLineGetSize_8u_C1R, linesBufferSize)
ENTRY(qoriHoughLine_8u32f_C1R, allLines)
ENTRY(qoriHoughLine_Region_8u32f_C1R, linesInRegion)

} // namespace qor::features::hough
