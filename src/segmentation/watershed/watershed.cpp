// Watersheds: seeds flood a relief, and every pixel gets the label of the flood that reaches it first. There are three
// methods, each with its own verdicts on ties and slopes: queues (rising.h), sweeps over 8-bit reliefs (keys.h, with
// blocks.h or marching.h by the norm) and sweeps over floats (floats.h). After sweeps, lines.h draws the lines.

#include "frame/checks.h"
#include "frame/entry.h"
#include "segmentation/watershed/blocks.h"
#include "segmentation/watershed/floats.h"
#include "segmentation/watershed/lines.h"
#include "segmentation/watershed/marching.h"
#include "segmentation/watershed/rising.h"

namespace qor::segmentation::watershed {
namespace {

template<class Label>
void floodByQueues(const Image<const uint8_t>& relief, const Image<Label>& marker, QoriNormCode norm, int32_t flag,
                   Workspace memory)
{
    RisingWater<Label> water(relief, marker, memory);
    if (hasDiagonals(norm)) water.template flood<8>(flag);
    else water.template flood<4>(flag);
}

template<class Label>
void floodBySweeps(const Image<const uint8_t>& relief, const Image<Label>& marker, QoriNormCode norm, int32_t flag,
                   Workspace memory)
{
    const KeyPlanes planes(relief, marker, memory);
    switch (norm) {
    case qoriNormInf: sweepBlocks<qoriNormInf>(planes, memory); break;
    case qoriNormL1: sweepBlocks<qoriNormL1>(planes, memory); break;
    case qoriNormL2: sweepBlocks<qoriNormL2>(planes, memory); break;
    default: sweepMarching(planes, marker, memory);
    }
    if (norm != qoriNormFastMarching) handOutLabels(planes, marker);

    const WatershedLines<Label, KeyPlanes> lines{marker, planes};
    if (flag & qoriSegmentLines4 || (flag & qoriSegmentLines8 && marker.width == 1)) {
        lines.drawBySides(0, marker.height);
    } else if (flag & qoriSegmentLines8) {
        lines.drawBySidesAndCorners(0, marker.height, false);
        lines.closeLastColumn();
    }
}

void floodBySweeps(const Image<const float>& relief, const Image<uint16_t>& marker, QoriNormCode norm, int32_t flag,
                   Workspace memory)
{
    const LevelPlanes planes(relief, marker, memory);
    switch (norm) {
    case qoriNormInf: sweepLevels<qoriNormInf>(planes, relief, marker, memory); break;
    case qoriNormL1: sweepLevels<qoriNormL1>(planes, relief, marker, memory); break;
    case qoriNormL2: sweepLevels<qoriNormL2>(planes, relief, marker, memory); break;
    default: sweepLevels<qoriNormFastMarching>(planes, relief, marker, memory);
    }

    const WatershedLines<uint16_t, LevelPlanes> lines{marker, planes};
    if (flag & qoriSegmentLines8) lines.drawBySidesAndCorners(0, marker.height, true);
    else if (flag & qoriSegmentLines4) lines.drawBySides(0, marker.height);
}

// The queues take 8 bytes a pixel and two labels for each of a framed image. The sweeps take 7 bytes and a bit for each
// pixel of rows that are up to 15 longer, and 70 bytes and a row of bits more.
template<class Label>
QorResult watershedBufferSize(QoriRegionSize roi, int32_t* size)
{
    const Bytes width = roi.width, height = roi.height, label = sizeof(Label);
    const Bytes forNarrow = (6 * height + 2) * roundedUp(label * width, 32) + height + 66;
    const Bytes forWide = 16 * width * height + label * (width + 2) * (height + 2) + 48;
    return answerBufferSize(roi, size, std::max(forNarrow, forWide));
}

// The planes take 9 bytes a pixel, and the rows that are due h + 2.
QorResult floatWatershedBufferSize(QoriRegionSize roi, int32_t* size)
{
    const Bytes height = roi.height;
    return answerBufferSize(roi, size, 9 * height * roundedUp(roi.width, 4) + height + 66);
}

template<class Level, class Label>
QorResult flood(const Level* src, int32_t srcStep, Label* marker, int32_t markerStep, QoriRegionSize roi,
                QoriNormCode norm, int32_t flag, uint8_t* buffer)
{
    const auto relief = imageOf(src, srcStep, roi);
    const auto labels = imageOf(marker, markerStep, roi);
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(relief, labels)) return fault;

    if (flag & qoriSegmentByQueues) {
        if constexpr (std::is_same_v<Level, float>) return qorResultModeUnsupported;
        else if (!countsNeighbours(norm)) return qorResultBadArgument;
        else floodByQueues(relief, labels, norm, flag, Workspace(buffer));
    } else {
        if (!(flag & qoriSegmentBySweeps)) return qorResultBadArgument;
        if (norm < qoriNormInf || norm > qoriNormFastMarching) return qorResultBadArgument;
        floodBySweeps(relief, labels, roi.width == 1 ? qoriNormL1 : norm, flag, Workspace(buffer));
    }
    return qorResultOk;
}

} // namespace

ENTRY(qoriSegmentWatershedGetBufferSize_8u_C1R, watershedBufferSize<uint8_t>)
ENTRY(qoriSegmentWatershedGetBufferSize_8u16u_C1R, watershedBufferSize<uint16_t>)
ENTRY(qoriSegmentWatershedGetBufferSize_32f16u_C1R, floatWatershedBufferSize)
ENTRY(qoriSegmentWatershed_8u_C1IR, flood<uint8_t, uint8_t>)
ENTRY(qoriSegmentWatershed_8u16u_C1IR, flood<uint8_t, uint16_t>)
ENTRY(qoriSegmentWatershed_32f16u_C1IR, flood<float, uint16_t>)

} // namespace qor::segmentation::watershed
