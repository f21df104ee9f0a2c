// A call of flat or compound morphology, free of the type of its pixels: the checks and the compound operations stand
// once for all forms, classic and with 64-bit sizes. What depends on the type is reached through its `Form`.
#pragma once

#include "border/border.h"
#include "frame/checks.h"
#include "morphology/element.h"

namespace qor::morphology {

// The pixels of an image, whose size is the call's.
struct Plane
{
    uint8_t* first;
    ptrdiff_t step, bitOffset = 0;
};

enum class Stage { dilation, erosion };

struct Call;

struct Form
{
    QorPixelType type;
    int valueBytes, channels, pixelBits;
    // A dilation or an erosion, with its checks but those of `lacksPointer`.
    QorResult (*run)(const Call&, Stage, const StructuringElement&);
    // Writes a - b into the call's destination; one of the two is `call.dst` itself.
    void (*subtract)(const Call&, const Plane& a, const Plane& b, bool keepsNegatives);

    bool isPacked() const { return type == qorPixel1u; }
    Bytes rowBytes(ptrdiff_t width) const { return (Bytes(width) * pixelBits + 7) / 8; }
};

struct Call
{
    const Form& form;
    bool isClassic;
    Plane src, dst;
    QoriRegionSizeL roi;
    QoriBorderWord border;
    const void *value, *spec;
    uint8_t* buffer;

    QoriBorderWord edge() const { return border & 15; }
    ptrdiff_t longerSide() const { return std::max(roi.width, roi.height); }

    bool lacksPointer() const { return !src.first || !dst.first || !spec || !buffer; }
    bool lacksValue() const { return edge() == qoriEdgeConstant && !value; }
    bool hasNegativeOffset() const { return src.bitOffset < 0 || dst.bitOffset < 0; }

    QorResult checkSteps(Bytes least) const
    {
        if (std::min(src.step, dst.step) < least) return qorResultStepTooSmall;
        return src.step % form.valueBytes || dst.step % form.valueBytes ? qorResultStepMisaligned : qorResultOk;
    }
    QorResult checkSteps() const { return checkSteps(form.rowBytes(roi.width)); }
};

// ---- Border words

constexpr QoriBorderWord highestBorderWord = 0xFFF;

constexpr bool hasEdgeType(QoriBorderWord word)
{
    const QoriBorderWord edge = word & 15;
    return edge == qoriEdgeReplicate || edge == qoriEdgeMirror || edge == qoriEdgeNeutral || edge == qoriEdgeConstant;
}

constexpr bool suitsOneStage(QoriBorderWord word)
{
    return word <= highestBorderWord && (hasEdgeType(word) || word == qoriEdgeMemAll);
}

// The sides that are in memory for a first stage count as in memory.
constexpr QoriBorderWord withStageOneSides(QoriBorderWord word) { return (word & 0xFF) | (word >> 4 & qoriEdgeMemAll); }

// ---- The operations. The first two take a flat spec, the others a compound one.

using Operation = QorResult(const Call&);
Operation dilation, erosion, opening, closing, topHat, blackHat, gradient;

// ---- Whole bytes and more

template<class T>
QorResult runOnPixels(const Call&, Stage, const StructuringElement&);
template<class T>
void subtractPixels(const Call&, const Plane& a, const Plane& b, bool keepsNegatives);

template<class T>
constexpr QorPixelType typeOf = std::is_same_v<T, uint8_t>    ? qorPixel8u
                                : std::is_same_v<T, uint16_t> ? qorPixel16u
                                : std::is_same_v<T, int16_t>  ? qorPixel16s
                                                              : qorPixel32f;

template<class T, int channels>
inline constexpr Form formOf{typeOf<T>,      sizeof(T),        channels, 8 * sizeof(T) * channels,
                             runOnPixels<T>, subtractPixels<T>};

template<Operation operation, class T, int channels, class Spec>
QorResult classic(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
                  GivenPixel<T, channels> given, const Spec* spec, uint8_t* buffer)
{
    const Plane from{(uint8_t*)src, srcStep}, to{(uint8_t*)dst, dstStep};
    T copy[channels];
    const T* const value = copiedValue(channelsOf(given), border, copy);
    return operation({formOf<T, channels>, true, from, to, {roi.width, roi.height}, border, value, spec, buffer});
}

template<Operation operation, class T, int channels, class Spec>
QorResult large(const T* src, int64_t srcStep, T* dst, int64_t dstStep, QoriRegionSizeL roi, QoriBorderWord border,
                const T* given, const Spec* spec, uint8_t* buffer)
{
    const Plane from{(uint8_t*)src, srcStep}, to{(uint8_t*)dst, dstStep};
    T copy[channels];
    const T* const value = copiedValue(given, border, copy);
    return operation({formOf<T, channels>, false, from, to, roi, border, value, spec, buffer});
}

} // namespace qor::morphology
