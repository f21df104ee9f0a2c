// Sweeps over 8-bit reliefs with steps of a fixed cost, eight pixels at a time. A key becomes that of the pixel behind
// plus a step, clamped between its floor and the best that it has otherwise; and clamps compose. Looking at more pixels
// than are due does no harm here, and every label ends as that of the parent: so labels are handed out last.
#pragma once

#include "frame/marks.h"
#include "segmentation/watershed/keys.h"

namespace qor::segmentation::watershed {

using Keys = Register<uint32_t>;

// key[i] = the key before it plus `step`, clamped between low[i] and high[i]; all lanes of `carry` hold the key before
// the first. A ramp takes the steps out, and each clamp is joined with those 1, 2 and 4 places before it.
template<int way>
Keys clampedSteps(Keys carry, Keys low, Keys high, uint32_t step)
{
    const Keys ramp = (way > 0 ? 7 - laneNumbers<uint32_t> : laneNumbers<uint32_t>)*step;
    low += ramp;
    high += ramp;
    auto clamped = [&](Keys keys) { return smaller(high, larger(low, keys)); };
    auto join = [&](Keys lowBefore, Keys highBefore) {
        const Keys joinedLow = clamped(lowBefore);
        high = clamped(highBefore);
        low = joinedLow;
    };
    const Keys none{}, all = ~none;
    join(Along<way>::template moved<1>(low, none), Along<way>::template moved<1>(high, all));
    join(Along<way>::template moved<2>(low, none), Along<way>::template moved<2>(high, all));
    join(Along<way>::template moved<4>(low, none), Along<way>::template moved<4>(high, all));
    return clamped(carry + 8 * step) - ramp;
}

template<QoriNormCode norm, bool diagonals = hasDiagonals(norm)>
class RowOfBlocks
{
public:
    static constexpr bool hasBlocks = true, hearsDiagonals = diagonals;

    // The row `side` rows on is heard. Of its equal offers the most western wins, or with `eastFirst` the most eastern.
    RowOfBlocks(const KeyPlanes& planes, ptrdiff_t y, int side, bool eastFirst)
        : keys(planes.keys + y * planes.pitch), heard(keys + side * planes.pitch),
          floors(planes.floors + y * planes.pitch), parents(planes.parents + y * planes.pitch),
          eastFirstBefore(eastFirst ? planes.width - 1 : 0), // the last column always prefers the west
          toWest(neighbourAt(-1, side)), toMiddle(neighbourAt(0, side)), toEast(neighbourAt(1, side))
    {
    }

    // Going right a pixel hears the one behind it, which wins ties, and the other row. Going left, only the one behind.
    template<int way>
    bool examine(ptrdiff_t block) const
    {
        const ptrdiff_t x = block * KeyPlanes::block;
        const Keys old = load(keys + x), floor = loadAs<uint32_t>(floors + x) << KeyPlanes::floorShift;
        const Keys carry = filled(keys[way > 0 ? x - 1 : x + KeyPlanes::block]);
        auto fromBehind = [&](Keys row) { return Along<way>::moved(row, carry) + axial; };
        const Offers offers = offersAt(x);
        const Keys high = way > 0 ? smaller(old, larger(floor, offers.least)) : old;
        if (all(smaller(high, larger(floor, fromBehind(old))) == old)) return false;

        const Keys fallen = clampedSteps<way>(carry, floor, high, axial);
        Ints parent = filled<int32_t>(neighbourAt(-way, 0));
        if (way > 0) parent = choose(fromBehind(fallen) <= offers.least, parent, giverOf(offers, x));
        store(keys + x, fallen);
        storePacked(parents + x, choose(fallen == old, loadAs<int32_t>(parents + x), parent));
        return true;
    }

private:
    static constexpr uint32_t axial = axialStep(norm), diagonal = diagonalStep(norm);

    struct Offers
    {
        Keys least, western, middle, eastern;
    };

    Offers offersAt(ptrdiff_t x) const
    {
        const Keys middle = load(heard + x) + axial;
        if (!hearsDiagonals) return {middle, Keys{}, middle, Keys{}};
        const Keys western = load(heard + x - 1) + diagonal;
        Keys eastern = load(heard + x + 1) + diagonal;
        if (x == 0) eastern |= Keys(firstLanes<uint32_t>(1)); // no diagonal step leads into column 0
        return {smaller(middle, smaller(western, eastern)), western, middle, eastern};
    }

    Ints giverOf(const Offers& offers, ptrdiff_t x) const
    {
        if (!hearsDiagonals) return filled(toMiddle);
        const Ints eastFirst = laneNumbers<int32_t> < int32_t(eastFirstBefore - x);
        const Ints first = choose(eastFirst, filled(toEast), filled(toWest)), last = (toEast + toWest) - first;
        const Ints other = choose(offers.middle == offers.least, filled(toMiddle), last);
        return choose(choose(eastFirst, offers.eastern, offers.western) == offers.least, first, other);
    }

    uint32_t* const keys;
    const uint32_t* const heard;
    const uint16_t* const floors;
    uint8_t* const parents;
    const ptrdiff_t eastFirstBefore;
    const int32_t toWest, toMiddle, toEast;
};

template<QoriNormCode norm>
void sweepBlocks(const KeyPlanes& planes, Workspace memory)
{
    const Agenda agenda(memory, planes.pitch / KeyPlanes::block - 1, planes.height);
    // The top row hears itself, which lowers nothing as long as there are no diagonals.
    agenda.sweep(0, true, RowOfBlocks<norm, false>(planes, 0, 0, false));
    passUntilSettled(planes.height, [&](ptrdiff_t y, SweepPass pass) {
        const bool eastFirst = pass.side() > 0 && !pass.isFirst();
        return agenda.sweep(y, pass.isFirst(), RowOfBlocks<norm>(planes, y, pass.side(), eastFirst));
    });
}

// A pixel without a label walks along its parents to one that has a label, and walks again to hand that out. A parent's
// key is lower than its child's, so the walk ends.
template<class Label>
void handOutLabels(const KeyPlanes& planes, const Image<Label>& marker)
{
    const NeighbourOffsets inPlane = offsetsIn(planes.pitch), inMarker = offsetsIn(marker);
    auto walk = [&](uint8_t* parent, Label* label, auto atEach) {
        for (int to; (to = *parent) != itself; parent += inPlane[to], label += inMarker[to]) atEach(*parent, *label);
        return *label;
    };
    for (ptrdiff_t y = 0; y < marker.height; ++y) {
        uint8_t* const parents = planes.parents + y * planes.pitch;
        Label* const labels = marker.row(y);
        for (ptrdiff_t x = 0; x < marker.width; ++x) {
            const Label found = walk(parents + x, labels + x, [](uint8_t&, Label&) {});
            walk(parents + x, labels + x, [found](uint8_t& parent, Label& label) { parent = itself, label = found; });
        }
    }
}

} // namespace qor::segmentation::watershed
