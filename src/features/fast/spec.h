// The settings of a search for corners, where they lie in the caller's block, and their checks. They are checked anew
// at every use, so that a damaged block is refused.
#pragma once

#include "features/fast/circles.h"
#include "frame/registers.h"
#include "qorcv/features.h"

namespace qor::features::fast {

// A corner's byte in the map: its kind, and its direction's bin.
constexpr uint8_t brightArc = 0x40, darkArc = 0x80, binBits = 0x3F;

struct Spec
{
    static constexpr uint32_t identifier = 0x4B617390;
    static constexpr int alignment = 8; // the block's first byte holds the distance to the spec: 1 to this

    uint32_t idWord;
    QorPixelType dataType;
    int32_t numChannels;
    QoriRegionSize srcSize;
    int32_t circleRadius, arcLength, orientationBins, options;
    float binScale = 0; // bins in a radian
    uint8_t threshold = 0;

    bool has(int32_t option) const { return options & option; }
};

inline QorResult checkPixels(const Spec& spec)
{
    if (spec.dataType != qorPixel8u) return qorResultDataTypeUnsupported;
    if (spec.numChannels != 1) return qorResultChannelCountUnsupported;
    return qorResultOk;
}

inline QorResult checkOptions(const Spec& spec)
{
    constexpr int32_t optional = qoriFastNOrientation | qoriFastNSuppress | qoriFastNScore;
    if ((spec.options & ~optional) != qoriFastNCircle) return qorResultBadArgument;
    if (spec.has(qoriFastNSuppress) && !spec.has(qoriFastNScore)) return qorResultBadArgument;
    if (spec.has(qoriFastNOrientation) && (spec.orientationBins < 1 || spec.orientationBins > binBits + 1))
        return qorResultValueOutOfRange;
    return qorResultOk;
}

inline QorResult checkCircle(const Spec& spec)
{
    const int length = circleOf(spec.circleRadius).length;
    if (length == 0) return qorResultBadArgument;
    if (spec.arcLength <= length / 2 || spec.arcLength > length) return qorResultValueOutOfRange;
    return qorResultOk;
}

// Copies the spec out of its block, if that holds one for pixels that can be searched.
inline QorResult readSpec(const QoriFastNSpec* block, Spec& spec)
{
    const auto bytes = reinterpret_cast<const uint8_t*>(block);
    if (bytes[0] < 1 || bytes[0] > Spec::alignment) return qorResultSpecMismatch;
    spec = valueAt<Spec>(bytes + bytes[0]);
    if (spec.idWord != Spec::identifier) return qorResultSpecMismatch;
    return checkPixels(spec);
}

} // namespace qor::features::fast
