// Boundaries between the segments of any image of labels.

#include "segmentation/watershed/boundaries.h"

#include "frame/checks.h"
#include "frame/entry.h"

namespace qor::segmentation::watershed {
namespace {

// Checks the image and the norm, then marks in place where segments meet; the norm decides whether
// diagonal neighbours count.
template<class Label>
QorResult boundSegments(Label* marker, int32_t markerStep, QoriRegionSize roi, Label val, QoriNormCode norm)
{
    const Image<Label> labels = imageOf(marker, markerStep, roi);
    if (const QorResult fault = checkImages(labels)) return fault;
    if (!countsNeighbours(norm)) return qorResultBadArgument;

    // Starts at row 0, which has no row above; each later row is judged by the finished one before
    // it.
    markBoundaries(labels, 0, labels.height, val, hasDiagonals(norm));
    return qorResultOk;
}

} // namespace

ENTRY(qoriBoundSegments_8u_C1IR, boundSegments<uint8_t>)
ENTRY(qoriBoundSegments_16u_C1IR, boundSegments<uint16_t>)

} // namespace qor::segmentation::watershed
