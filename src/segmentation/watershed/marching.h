// Sweeps over 8-bit reliefs pixel by pixel, which fast marching needs. It joins the keys of two neighbours, the one
// behind and one in another row, so a key depends on when its pixel is looked at. That makes the agenda part of the
// result, and as a mere change of label puts pixels on it, labels travel with the keys.
#pragma once

#include "segmentation/watershed/keys.h"

namespace qor::segmentation::watershed {

struct KeyOffer
{
    int64_t key;
    Neighbour giver;
};

inline constexpr int marchingStep = 64;

// What two neighbours with these keys offer together. The giver is the lower one, on a tie the first.
inline KeyOffer marchedFrom(KeyOffer first, KeyOffer second)
{
    const int64_t gap = std::min<int64_t>(std::abs(first.key - second.key), marchingStep);
    return {std::min(first.key, second.key) + frontSteps<marchingStep>[gap],
            second.key < first.key ? second.giver : first.giver};
}

// The offer of the pixel behind and of the one in the row that is heard.
struct MarchingOffer
{
    static constexpr bool hearsDiagonals = false;
    ptrdiff_t toHeard;
    Neighbour heard;

    KeyOffer operator()(const uint32_t* key, ptrdiff_t, int way) const
    {
        return marchedFrom({key[-way], neighbourAt(-way, 0)}, {key[toHeard], heard});
    }
};

// The offer to a row that is swept on its own, and hears the rows above and below it at once.
template<QoriNormCode norm>
struct OfferOfBothSides
{
    static constexpr bool hearsDiagonals = hasDiagonals(norm);
    const KeyPlanes& planes;
    ptrdiff_t y;

    KeyOffer operator()(const uint32_t* key, ptrdiff_t x, int way) const
    {
        constexpr bool marches = norm == qoriNormFastMarching;
        KeyOffer best{key[-way] + (marches ? marchingStep : axialStep(norm)), neighbourAt(-way, 0)};
        for (const Neighbour giver : {northWest, north, northEast, southWest, south, southEast}) {
            const bool isDiagonal = columnsTo[giver] != 0, exists = size_t(y + rowsTo[giver]) < size_t(planes.height);
            if (!exists || (isDiagonal && (!hearsDiagonals || x == 0))) continue;
            const int64_t other = key[offsetsIn(planes.pitch)[giver]];
            const int64_t stepped = other + (isDiagonal ? diagonalStep(norm) : axialStep(norm));
            if (marches) best = marchedFrom({best.key - marchingStep, best.giver}, {other, giver});
            else if (way > 0 && stepped < best.key) best = {stepped, giver};
        }
        return best;
    }
};

template<class Label, class Offer>
class RowOfPixels
{
public:
    static constexpr bool hasBlocks = false, hearsDiagonals = Offer::hearsDiagonals;

    RowOfPixels(const KeyPlanes& planes, const Image<Label>& marker, ptrdiff_t y, Offer offer)
        : keys(planes.keys + y * planes.pitch), floors(planes.floors + y * planes.pitch),
          parents(planes.parents + y * planes.pitch), labels(marker.row(y)), to(offsetsIn(marker)), offer(offer)
    {
    }

    // A pixel takes a lower key. With it or without, it follows its parent's label. Without `flatten`,
    // the sweeps take a third longer.
    template<int way>
    [[gnu::flatten]] bool examine(ptrdiff_t x) const
    {
        const KeyOffer best = offer(keys + x, x, way);
        const int64_t key = std::max(best.key, int64_t(floors[x]) << KeyPlanes::floorShift);
        if (key < keys[x]) {
            labels[x] = labels[x + to[best.giver]];
            parents[x] = best.giver;
            keys[x] = uint32_t(key);
            return true;
        }
        const Label label = labels[x + to[parents[x]]];
        if (label == labels[x]) return false;
        labels[x] = label;
        return true;
    }

private:
    uint32_t* const keys;
    const uint16_t* const floors;
    uint8_t* const parents;
    Label* const labels;
    const NeighbourOffsets to;
    const Offer offer;
};

template<class Label>
void sweepMarching(const KeyPlanes& planes, const Image<Label>& marker, Workspace memory)
{
    const Agenda agenda(memory, planes.width, planes.height);
    auto sweepRow = [&](ptrdiff_t y, int side, bool all) {
        const MarchingOffer offer{side * planes.pitch, neighbourAt(0, side)};
        return agenda.sweep(y, all, RowOfPixels(planes, marker, y, offer));
    };
    sweepRow(0, 0, true); // the top row hears itself, which lowers nothing
    passUntilSettled(planes.height,
                     [&](ptrdiff_t y, SweepPass pass) { return sweepRow(y, pass.side(), pass.isFirst()); });
}

} // namespace qor::segmentation::watershed
