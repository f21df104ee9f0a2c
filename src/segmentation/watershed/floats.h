// Sweeps over float reliefs. A pixel holds a level, a distance on that level and a label. It takes the best offer of
// the neighbours that it hears, if that is better; else it follows its parent's label. Following may lower a distance,
// so parents can form rings, and labels must travel with the passes. Offers are written once, for one pixel and for
// eight: registers find the pixels that would change as their neighbours stand, and these go one by one.
#pragma once

#include "segmentation/watershed/passes.h"

namespace qor::segmentation::watershed {

// The bits of a float as a level: an integer in the order of the floats, where -0 is 0 and a NaN is minus infinity. Of
// any two levels one is the higher or they are equal, also for a caller who flushes denormals.
template<class V>
V levelOf(V bits)
{
    constexpr int32_t infinity = 0x7F800000;
    const V size = bits & INT32_MAX;
    return size > infinity ? V{} - infinity : bits < 0 ? -size : size;
}

// When the flood arrives at one pixel (V is `int32_t`) or at eight (`Ints`), and from which neighbour.
template<class V>
struct Arrival
{
    V level, distance, giver = {};

    auto isLaterThan(const Arrival& other) const { return (level > other.level) | isFartherThan(other); }
    auto isFartherThan(const Arrival& other) const { return (level == other.level) & (distance > other.distance); }

    Arrival orEarlier(const Arrival& other) const
    {
        const auto loses = isLaterThan(other);
        return {choose(loses, other.level, level), choose(loses, other.distance, distance),
                choose(loses, other.giver, giver)};
    }

    // A pixel that lies on its floor, at a distance of 0 or 1, gains nothing from a lower level.
    auto yieldsTo(const Arrival& offer, V floor) const
    {
        return ((level > offer.level) & ((level != floor) | (distance > 1))) | isFartherThan(offer);
    }
};

struct LevelPlanes
{
    const ptrdiff_t pitch;
    int32_t *const levels, *const distances;
    uint8_t* const parents;

    LevelPlanes(const Image<const float>& relief, const Image<uint16_t>& marker, Workspace& memory)
        : pitch(marker.width), levels(memory.take<int32_t>(pitch * marker.height)),
          distances(memory.take<int32_t>(pitch * marker.height)), parents(memory.take<uint8_t>(pitch * marker.height))
    {
        std::fill_n(distances, pitch * marker.height, 0);
        for (ptrdiff_t y = 0; y < marker.height; ++y) {
            std::transform(relief.row(y), relief.row(y) + pitch, levels + y * pitch,
                           [](float height) { return levelOf(std::bit_cast<int32_t>(height)); });
            std::transform(marker.row(y), marker.row(y) + pitch, parents + y * pitch,
                           [](uint16_t label) { return label ? itself : west; }); // any but a seed's will do
        }
    }

    bool isLater(ptrdiff_t p, ptrdiff_t q) const
    {
        return Arrival<int32_t>{levels[p], distances[p]}.isLaterThan({levels[q], distances[q]});
    }
};

// Row y, for a sweep to the right (way 1) or to the left (way -1) that hears the row `side` rows on.
template<QoriNormCode norm, int way, int side>
class RowOfLevels
{
public:
    // Tells whether any pixel changed. Without `flatten` it takes a tenth longer.
    [[gnu::flatten]] static bool sweep(const LevelPlanes& planes, const Image<const float>& relief,
                                       const Image<uint16_t>& marker, ptrdiff_t y)
    {
        const RowOfLevels row(planes, relief, marker, y);
        // A row that has been swept has labels everywhere, or nowhere.
        return y + side >= 0 && marker.row(y + side)[0] ? row.sweepHearing() : row.sweepAlone();
    }

private:
    static constexpr bool marches = norm == qoriNormFastMarching;
    static constexpr int32_t axial = marches ? 256 : axialStep(norm), diagonal = diagonalStep(norm);
    static constexpr int32_t farthest = 0x7FFF0000; // distances stop growing here

    RowOfLevels(const LevelPlanes& planes, const Image<const float>& relief, const Image<uint16_t>& marker, ptrdiff_t y)
        : width(marker.width), first(way > 0 ? 0 : width - 1), last(width - 1 - first), floors(relief.row(y)),
          levels(planes.levels + y * width), distances(planes.distances + y * width),
          parents(planes.parents + y * width), labels(marker.row(y)), above(y > 0 ? marker.row(y - 1) : labels),
          below(y + 1 < marker.height ? marker.row(y + 1) : labels), inPlane(offsetsIn(width)),
          inMarker(offsetsIn(marker))
    {
    }

    bool sweepAlone() const
    {
        bool changed = false;
        for (ptrdiff_t x = first; x != last; x += way)
            if (labels[x]) changed |= examine(x + way, offerOf<int32_t>(x + way, -way, 0));
        return changed;
    }

    // The first pixel hears only the one straight across.
    bool sweepHearing() const
    {
        bool changed = examine(first, offerOf<int32_t>(first, 0, side));
        for (ptrdiff_t left = width - 2; left > 0; left -= 64) {
            const ptrdiff_t n = std::min<ptrdiff_t>(left, 64), x = way > 0 ? width - 1 - left : 1 + left - n;
            auto examineAt = [&](int i) { return examine(x + i, bestOffer<int32_t>(x + i)); };
            changed |= examineBits<way>(mayChange(x, n), n, examineAt) != 0;
        }
        if (width > 1) changed |= examine(last, bestOffer<int32_t>(last, false));
        return changed;
    }

    template<class V>
    Arrival<V> arrivalAt(ptrdiff_t x) const
    {
        if constexpr (Number<V>) return {levels[x], distances[x]};
        else return {load(levels + x), load(distances + x)};
    }

    // That of the neighbour so many columns and rows on.
    template<class V>
    Arrival<V> offerOf(ptrdiff_t x, int columns, int rows) const
    {
        const Arrival<V> other = arrivalAt<V>(x + columns + rows * width);
        return {other.level, other.distance + (columns && rows ? diagonal : axial),
                V{} + int(neighbourAt(columns, rows))};
    }

    template<class V>
    Arrival<V> bestOffer(ptrdiff_t x, bool withDiagonalAhead = true) const
    {
        const Arrival<V> behind = offerOf<V>(x, -way, 0), across = offerOf<V>(x, 0, side);
        if constexpr (hasDiagonals(norm)) {
            const Arrival<V> best = behind.orEarlier(offerOf<V>(x, -way, side)).orEarlier(across);
            return withDiagonalAhead ? best.orEarlier(offerOf<V>(x, way, side)) : best;
        }
        Arrival<V> best = behind.orEarlier(across);
        if constexpr (marches) { // neighbours on one level, less than a step apart, offer a front's step plus 1
            const V gap = smaller(magnitude(behind.distance - across.distance), V{} + axial);
            best.distance += choose((behind.level == across.level) & (gap < axial), frontStep(gap) + 1 - axial, V{});
        }
        return best;
    }

    // Floats give the numbers of the table, in every rounding mode.
    static int32_t frontStep(int32_t gap) { return frontSteps<axial>[gap]; }
    static Ints frontStep(Ints gap)
    {
        const Floats g = toFloats(gap);
        return truncated(0.5f * (g + root(2.0f * axial * axial - g * g)) + 0.5f);
    }

    // A bit for each of n pixels between the ends of the row. Those that fill no register are not tested.
    uint64_t mayChange(ptrdiff_t x, ptrdiff_t n) const
    {
        uint64_t settled = 0;
        for (int i = 0; i + 8 <= n; i += 8) settled |= uint64_t(bitsOf(areSettled(x + i))) << i;
        return ~settled;
    }

    Ints areSettled(ptrdiff_t x) const
    {
        const Ints parent = loadAs<int32_t>(parents + x), label = loadAs<int32_t>(labels + x);
        Ints parentsLabel{};
        for (int i = 0; i < (hasDiagonals(norm) ? 8 : 4); ++i) {
            const uint16_t* const row = rowsTo[i] < 0 ? above : rowsTo[i] > 0 ? below : labels;
            parentsLabel |= (parent == i) & loadAs<int32_t>(row + x + columnsTo[i]);
        }
        const Ints floor = levelOf(Ints(load(floors + x)));
        const Ints takes = (label == 0) | arrivalAt<Ints>(x).yieldsTo(bestOffer<Ints>(x), floor);
        return (parent == int(itself)) | (~takes & (label == parentsLabel));
    }

    bool examine(ptrdiff_t x, const Arrival<int32_t>& offer) const
    {
        const int parent = parents[x];
        if (parent == itself) return false;
        const int32_t floor = levelOf(valueAt<int32_t>(floors + x));
        if ((labels[x] == 0) | arrivalAt<int32_t>(x).yieldsTo(offer, floor)) {
            take(x, offer, floor);
            return true;
        }
        if (labels[x] == labels[x + inMarker[parent]]) return false;

        // Whatever the norm, a follower is 1 farther than its parent; or at 0, where their levels differed.
        const Arrival<int32_t> followed = arrivalAt<int32_t>(x + inPlane[parent]);
        take(x, {followed.level, followed.level == levels[x] ? followed.distance + 1 : 0, parent}, floor);
        return true;
    }

    void take(ptrdiff_t x, const Arrival<int32_t>& offer, int32_t floor) const
    {
        const bool climbs = floor > offer.level;
        levels[x] = climbs ? floor : offer.level;
        distances[x] = climbs ? 0 : std::min(offer.distance, farthest);
        labels[x] = labels[x + inMarker[offer.giver]];
        parents[x] = uint8_t(offer.giver);
    }

    const ptrdiff_t width, first, last;
    const float* const floors;
    int32_t *const levels, *const distances;
    uint8_t* const parents;
    uint16_t* const labels;
    const uint16_t *const above, *const below; // where there is none, no parent lies there
    const NeighbourOffsets inPlane, inMarker;
};

// Going down a row is swept to the right first, going up to the left.
template<QoriNormCode norm, int side>
bool sweepBothWays(const LevelPlanes& planes, const Image<const float>& relief, const Image<uint16_t>& marker,
                   ptrdiff_t y)
{
    const bool changed = RowOfLevels<norm, -side, side>::sweep(planes, relief, marker, y);
    return RowOfLevels<norm, side, side>::sweep(planes, relief, marker, y) || changed;
}

// After the first pass each way, a row is swept only if it or a row beside it has changed. Sweeping more would give
// other labels.
//
// The passes end without a limit. No level is below its parent's, so levels only fall, and come to rest. From then on a
// pixel always gets a later arrival than its giver has, as long as ways stay short of `farthest`. If changes went on
// for ever, some arrival would be given again and again, for the pixels at rest keep making the same offers. Take the
// earliest of these: its giver is earlier still and so at rest, which leaves the taker nothing more to follow.
template<QoriNormCode norm>
void sweepLevels(const LevelPlanes& planes, const Image<const float>& relief, const Image<uint16_t>& marker,
                 Workspace memory)
{
    const ptrdiff_t height = marker.height;
    uint8_t* const due = memory.take<uint8_t>(1 + height + 1) + 1;
    std::fill_n(due - 1, 1 + height + 1, 0);

    for (SweepPass pass{0};; ++pass.number) {
        const bool down = pass.side() < 0;
        const auto sweepRow = down ? sweepBothWays<norm, -1> : sweepBothWays<norm, 1>;
        bool anyChanged = false;
        for (ptrdiff_t y = down ? 0 : height - 2; y >= 0 && y < height; y -= pass.side()) {
            if (!pass.isFirst() && !due[y]) continue;
            const bool changed = sweepRow(planes, relief, marker, y);
            due[y] = changed;
            due[y - 1] |= changed;
            due[y + 1] |= changed;
            anyChanged |= changed;
        }
        if (!anyChanged && !pass.isFirst()) return;
    }
}

} // namespace qor::segmentation::watershed
