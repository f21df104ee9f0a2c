// The corners of a map as records, in scan order. Those for which there is no room are only counted.

#include "features/fast/spec.h"
#include "frame/arithmetic.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"

namespace qor::features::fast {
namespace {

// Returns the number of all corners.
ptrdiff_t list(const Spec& spec, Image<const uint8_t> map, Image<const uint8_t> scores, QoriFastNCorner* records,
               ptrdiff_t room)
{
    const bool hasBins = spec.has(qoriFastNOrientation), hasScores = spec.has(qoriFastNScore);
    // Without orientation no bin is read, so the number of bins is not divided by. With 36 bins
    // each is 10 degrees wide, and bin 9 is given the angle 90.
    const float degreesInBin = hasBins ? 360 / float(spec.orientationBins) : 0;
    // One map byte holds both the kind and the bin. Fields the spec does not ask for become -1,
    // and scores are then never read.
    auto recordOf = [=](ptrdiff_t x, ptrdiff_t y) {
        const uint8_t corner = map.row(y)[x];
        return QoriFastNCorner{.x = int32_t(x),
                               .y = int32_t(y),
                               .cornerType = (corner & darkArc) != 0,
                               .orientation = hasBins ? corner & binBits : -1,
                               .angle = hasBins ? float(corner & binBits) * degreesInBin : -1,
                               .score = hasScores ? float(scores.row(y)[x]) : -1};
    };

    ptrdiff_t count = 0;
    for (ptrdiff_t y = 0; y < map.height; ++y)
        for (ptrdiff_t x = 0; x < map.width; x += 64) {
            // The width still left bounds the last group: in a row of 100, the second one has 36
            // pixels.
            SetBits corners{marksAt(map.row(y) + x, map.width - x)};
            for (; corners.left && count < room; ++corners) records[count++] = recordOf(x + *corners, y);
            // Corners already recorded have left the set, so none counts twice. With room for 10,
            // 8 recorded and 5 found here, two are stored and three added, which makes 13; later
            // groups are only counted.
            count += std::popcount(corners.left);
        }
    return count;
}

// The count may exceed maxLen, so only the smaller of the two tells how many records are filled.
// On an error it is left as it was.
QorResult listCorners(const uint8_t* map, int32_t mapStep, const uint8_t* scores, int32_t scoresStep,
                      QoriFastNCorner* records, QoriRegionSize roi, int32_t maxLen, int32_t* count,
                      const QoriFastNSpec* block)
{
    Spec spec;
    if (!map || !records || !count || !block) return qorResultNullPointer;
    if (isEmpty(roi) || maxLen < 0) return qorResultBadSize;
    if (const QorResult fault = readSpec(block, spec)) return fault;
    if (const QorResult fault = checkOptions(spec)) return fault;
    // This has to follow readSpec, as the options decide whether scores may be null.
    if (spec.has(qoriFastNScore) && !scores) return qorResultNullPointer;

    *count =
        saturated<int32_t>(list(spec, imageOf(map, mapStep, roi), imageOf(scores, scoresStep, roi), records, maxLen));
    return qorResultOk;
}

} // namespace

ENTRY(qoriFastN2DToVec_8u, listCorners)

} // namespace qor::features::fast
