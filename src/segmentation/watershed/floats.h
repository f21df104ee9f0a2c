// Sweeps over float reliefs. A pixel holds a level, a distance on that level and a label. It hears the pixel behind it
// and the row that the pass comes from, and takes their best offer if that is better; else it follows its parent's
// label. Following may lower a distance, so parents can form rings, and labels must travel with the passes.
//
// Eight pixels are decided at once, as if those behind them stayed as they are; then again with what those have become,
// until nothing moves. Each round makes at least one more pixel final, and mostly the second ends it.
#pragma once

#include "segmentation/watershed/keys.h"

namespace qor::segmentation {

// Eight pixels, or what is offered to them. The label 0 offers nothing. Levels are the bits of floats: they are equal
// when their bits are, but higher only as floats.
struct Water
{
    Ints label, level, distance;
};

inline Ints isHigher(Ints level, Ints other) { return Floats(level) > Floats(other); }

inline Water chooseWater(Ints which, const Water& yes, const Water& no)
{
    return {choose(which, yes.label, no.label), choose(which, yes.level, no.level),
            choose(which, yes.distance, no.distance)};
}

// Rows are padded to four pixels; the lanes of a block that lie beyond them are read, and written back as they were.
struct LevelPlanes
{
    static constexpr int block = perRegister<float>, padding = 4;
    static constexpr uint8_t dueGoingDown = 0x30, dueGoingUp = 0xC0;
    static constexpr int32_t farthest = 0x7FFF0000; // distances stop growing here

    const ptrdiff_t pitch;
    int32_t *levels, *distances;
    uint8_t* parents;

    LevelPlanes(const Image<const float>& relief, const Image<uint16_t>& marker, Workspace& memory)
        : pitch(ptrdiff_t(roundedUp(marker.width, padding)))
    {
        const ptrdiff_t width = marker.width, size = pitch * marker.height + block - padding;
        levels = memory.take<int32_t>(1 + size + 1) + 1;
        distances = memory.take<int32_t>(1 + size + 1) + 1;
        parents = memory.take<uint8_t>(size);
        std::fill_n(distances, size, 0);
        for (ptrdiff_t y = 0; y < marker.height; ++y) {
            std::memcpy(levels + y * pitch, relief.row(y), width * sizeof(float));
            std::transform(marker.row(y), marker.row(y) + width, parents + y * pitch,
                           [](uint16_t label) { return (label ? itself : west) | dueGoingDown | dueGoingUp; }); // any but `itself` will do
        }
    }

    bool isLater(ptrdiff_t p, ptrdiff_t q) const
    {
        return levels[p] == levels[q] ? distances[p] > distances[q]
                                      : valueAt<float>(levels + p) > valueAt<float>(levels + q);
    }
};

template<QoriNormCode norm>
class RowOfLevels
{
public:
    // The row `side` rows on is heard; with 0, none.
    RowOfLevels(const LevelPlanes& planes, const Image<const float>& relief, const Image<uint16_t>& marker, ptrdiff_t y,
                int side)
        : width(marker.width), side(side), ground(relief.row(y)),
          above(rowAt(planes, marker, std::max<ptrdiff_t>(y - 1, 0))), own(rowAt(planes, marker, y)),
          below(rowAt(planes, marker, std::min(y + 1, marker.height - 1))), heard(rowAt(planes, marker, y + side))
    {
    }

    // Tells whether any pixel changed.
    template<int way>
    [[gnu::flatten]] bool sweep() const
    {
        const ptrdiff_t last = (width - 1) / block * block;
        const uint8_t thisSweep = (side > 0 ? LevelPlanes::dueGoingUp : LevelPlanes::dueGoingDown) & (way > 0 ? 0x50 : 0xA0);
        bool changed = false;
        for (ptrdiff_t i = 0; i <= last; i += block) {
            const ptrdiff_t x = way > 0 ? i : last - i;
            if (!(own.parents[x] & thisSweep)) continue;
            const uint32_t changes = x > 0 && x < last ? examine<way, false>(x) : examine<way, true>(x);
            if (changes) makeDue(x, changes), changed = true;
            else own.parents[x] &= ~thisSweep;
        }
        return changed;
    }

private:
    static constexpr int block = LevelPlanes::block;
    static constexpr bool marches = norm == qoriNormFastMarching;
    static constexpr int32_t axial = marches ? 256 : axialStep(norm), diagonal = diagonalStep(norm);

    void makeDue(ptrdiff_t x, uint32_t changes) const
    {
        const ptrdiff_t left = changes & 1 && x > 0 ? x - block : x, right = changes >> 7 && x + block < width ? x + block : x;
        for (const ptrdiff_t at : {left, x, right}) {
            own.parents[at] |= LevelPlanes::dueGoingDown | LevelPlanes::dueGoingUp;
            above.parents[hasDiagonals(norm) ? at : x] |= LevelPlanes::dueGoingUp;
            below.parents[hasDiagonals(norm) ? at : x] |= LevelPlanes::dueGoingDown;
        }
    }

    struct Pixels
    {
        uint16_t* labels;
        int32_t *levels, *distances;
        uint8_t* parents;
    };
    static Pixels rowAt(const LevelPlanes& planes, const Image<uint16_t>& marker, ptrdiff_t y)
    {
        return {marker.row(y), planes.levels + y * planes.pitch, planes.distances + y * planes.pitch, planes.parents + y * planes.pitch};
    }

    template<bool atEnd>
    Water waterAt(const Pixels& row, ptrdiff_t x) const
    {
        const Ints labels = atEnd ? widened<int32_t>(loadClipped(row.labels, x, width)).low
                                  : loadAs<int32_t>(row.labels + x);
        return {labels, load(row.levels + x), load(row.distances + x)};
    }

    // The parents as they stand in memory.
    template<bool atEnd>
    Water waterOfParents(Ints parent, ptrdiff_t x) const
    {
        Water water{};
#pragma GCC unroll 8
        for (int i = 0; i < (hasDiagonals(norm) ? 8 : 4); ++i) {
            const Pixels& row = rowsTo[i] < 0 ? above : rowsTo[i] > 0 ? below : own;
            water = chooseWater(parent == i, waterAt<atEnd>(row, x + columnsTo[i]), water);
        }
        return water;
    }

    struct Offer
    {
        Water water; // with the step added
        Ints giver;
    };

    template<bool atEnd>
    Offer offerOfHeard(ptrdiff_t x, int columns) const
    {
        Water water = waterAt<atEnd>(heard, x + columns);
        water.label &= side ? -1 : 0;
        water.distance = Ints(Register<uint32_t>(water.distance) + uint32_t(columns ? diagonal : axial));
        return {water, filled<int32_t>(neighbourAt(columns, side))};
    }

    // The lower level, or on one level the shorter distance; else the first.
    static Offer better(const Offer& first, const Offer& second)
    {
        const Water &a = first.water, &b = second.water;
        const Ints isNearer = (a.level == b.level) & (b.distance < a.distance);
        const Ints wins = (b.label != 0) & ((a.label == 0) | isHigher(a.level, b.level) | isNearer);
        return {chooseWater(wins, b, a), choose(wins, second.giver, first.giver)};
    }

    // Two neighbours on one level, less than a step apart, offer together what a straight front through both would.
    static Offer marched(const Offer& first, const Offer& second)
    {
        const Water &a = first.water, &b = second.water;
        const Ints gap = Ints(Register<uint32_t>(larger(a.distance, b.distance)) - Register<uint32_t>(smaller(a.distance, b.distance)));
        const Floats g = toFloats(gap & (axial - 1));
        const Ints step = truncated(fma(root(fma(g, -g, filled(2.0f * axial * axial))), filled(0.5f), 0.5f * g + 1.5f));
        const Ints together = (a.label != 0) & (b.label != 0) & (a.level == b.level) & (gap < axial);
        Offer best = better(first, second);
        best.water.distance += together & (step - axial);
        return best;
    }

    template<int way, bool atEnd>
    uint32_t examine(ptrdiff_t x) const
    {
        const ptrdiff_t back = way > 0 ? x - 1 : x + block;
        Water before{};
        if (!atEnd || (back >= 0 && back < width))
            before = {filled<int32_t>(own.labels[back]), filled(own.levels[back]), filled(own.distances[back])};
        const Water old = waterAt<atEnd>(own, x);
        const Ints floor = Ints(atEnd ? loadClipped(ground, x, width) : load(ground + x));
        const Ints code = loadAs<int32_t>(own.parents + x), parent = code & 15, hasParentBehind = parent == int(neighbourAt(-way, 0));
        const Ints parentsLabel = waterOfParents<atEnd>(parent, x).label;
        const Ints columns = laneNumbers<int32_t> + int32_t(x);
        Ints isFree = parent != int(itself);
        if (atEnd) isFree &= columns < int32_t(width);

        const Offer straight = offerOfHeard<atEnd>(x, 0);
        Offer slantBehind{}, slantAhead{};
        if (hasDiagonals(norm)) slantBehind = offerOfHeard<atEnd>(x, -way), slantAhead = offerOfHeard<atEnd>(x, way);
        if (atEnd) slantAhead.water.label &= columns != int32_t(way > 0 ? 0 : width - 1); // the first looks straight

        for (Water now = old;;) {
            const Water behind{Along<way>::moved(now.label, before.label), Along<way>::moved(now.level, before.level),
                               Along<way>::moved(now.distance, before.distance)};
            Offer best{{behind.label, behind.level, behind.distance + axial}, filled<int32_t>(neighbourAt(-way, 0))};
            if (hasDiagonals(norm)) best = better(better(better(best, slantBehind), straight), slantAhead);
            else best = marches ? marched(best, straight) : better(best, straight);

            const Ints looks = isFree & (best.water.label != 0), takes = looks & improves(best.water, old, floor);
            const Ints follows = looks & ~takes & (choose(hasParentBehind, behind.label, parentsLabel) != old.label);
            if (!any(takes | follows)) return 0;

            Water next = chooseWater(takes, taken(best.water, floor), old);
            if (any(follows)) {
                const Water leader = chooseWater(hasParentBehind, behind, waterOfParents<atEnd>(parent, x));
                next = chooseWater(follows, followed(leader, old, floor), next);
            }
            if (all((next.label == now.label) & (next.level == now.level) & (next.distance == now.distance))) {
                keep<atEnd>(x, next, choose(takes, best.giver, code));
                return bitsOf(takes | follows);
            }
            now = next;
        }
    }

    // A pixel that lies on its floor, at a distance of 0 or 1, gains nothing from a lower level.
    static Ints improves(const Water& offer, const Water& old, Ints floor)
    {
        const Ints isLower = isHigher(old.level, offer.level) & ((old.level != floor) | (old.distance > 1));
        const Ints isNearer = (old.level == offer.level) & (old.distance > offer.distance);
        return (old.label == 0) | isLower | isNearer;
    }

    static Water taken(const Water& offer, Ints floor)
    {
        const Ints climbs = isHigher(floor, offer.level);
        return {offer.label, choose(climbs, floor, offer.level), ~climbs & smaller(offer.distance, LevelPlanes::farthest)};
    }

    // Whatever the norm, a follower is 1 further than its parent; or at 0, where their levels differed.
    static Water followed(const Water& parent, const Water& old, Ints floor)
    {
        return taken({parent.label, parent.level, (parent.level == old.level) & (parent.distance + 1)}, floor);
    }

    template<bool atEnd>
    void keep(ptrdiff_t x, const Water& water, Ints parent) const
    {
        if (!atEnd) storePacked(own.labels + x, water.label);
        else storeFirst(own.labels + x, packed<uint16_t>(water.label, Ints{}), std::min<ptrdiff_t>(width - x, block));
        store(own.levels + x, water.level);
        store(own.distances + x, water.distance);
        storePacked(own.parents + x, parent);
    }

    const ptrdiff_t width;
    const int side;
    const float* const ground;
    const Pixels above, own, below, heard;
};

// Going down a row is swept to the right first, going up to the left. After the first pass each way, a row is swept
// only if it or a row beside it has changed; sweeping more would give other labels.
template<QoriNormCode norm>
void sweepLevels(const LevelPlanes& planes, const Image<const float>& relief, const Image<uint16_t>& marker,
                 Workspace memory)
{
    const ptrdiff_t height = marker.height;
    uint8_t* const due = memory.take<uint8_t>(1 + height + 1) + 1;
    std::fill_n(due - 1, 1 + height + 1, 0);

    auto sweepRow = [&](ptrdiff_t y, int side) {
        const RowOfLevels<norm> row(planes, relief, marker, y, side);
        bool changed = false;
        for (const bool toTheRight : {side <= 0, side > 0})
            changed |= toTheRight ? row.template sweep<1>() : row.template sweep<-1>();
        due[y] = changed;
        due[y - 1] |= changed;
        due[y + 1] |= changed;
        return changed;
    };
    bool changed = false;
    for (SweepPass pass{0}; changed || pass.number <= 2; ++pass.number) {
        changed = false;
        for (ptrdiff_t i = pass.side() < 0 ? 0 : 1; i < height; ++i) {
            const ptrdiff_t y = pass.side() < 0 ? i : height - 1 - i;
            if (pass.isFirst() || due[y]) changed |= sweepRow(y, i == 0 ? 0 : pass.side());
        }
    }
}

} // namespace qor::segmentation
