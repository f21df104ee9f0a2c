// A spec is sized and built. It holds the settings and nothing else, so most of its reported size is spare.

#include "features/fast/spec.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include <numbers>

namespace qor::features::fast {
namespace {

constexpr int specBytes(const Circle& circle) { return 8 * circle.length + 68; }
// The distance in front of the spec can be a full 8 bytes, so the whole alignment has to fit, not
// just 7.
static_assert(Spec::alignment + sizeof(Spec) <= specBytes(circleOf(1)));

// The first fault wins: a wrong data type is reported ahead of bad options or a bad arc.
QorResult checkSettings(const Spec& spec)
{
    if (const QorResult fault = checkPixels(spec)) return fault;
    if (const QorResult fault = checkOptions(spec)) return fault;
    return checkCircle(spec);
}

QorResult getSpecSize(QoriRegionSize srcSize, int32_t radius, int32_t arcLength, int32_t bins, int32_t options,
                      QorPixelType dataType, int32_t channels, int32_t* specSize)
{
    // Threshold and bin scale stay 0 here, as no check reads them.
    const Spec spec{Spec::identifier, dataType, channels, srcSize, radius, arcLength, bins, options};
    if (!specSize) return qorResultNullPointer;
    if (isEmpty(srcSize)) return qorResultBadSize;
    if (const QorResult fault = checkSettings(spec)) return fault;
    return answerSize(specSize, specBytes(circleOf(radius)));
}

QorResult initSpec(QoriRegionSize srcSize, int32_t radius, int32_t arcLength, int32_t bins, int32_t options,
                   float threshold, QorPixelType dataType, int32_t channels, QoriFastNSpec* block)
{
    Spec spec{Spec::identifier, dataType, channels, srcSize, radius, arcLength, bins, options};
    if (!block) return qorResultNullPointer;
    if (isEmpty(srcSize)) return qorResultBadSize;
    // Negated so that NaN is refused too.
    if (!(threshold >= 0)) return qorResultNegativeThreshold;
    if (const QorResult fault = checkSettings(spec)) return fault;

    // Clamped first, since converting a float beyond the byte's range is undefined. The fraction
    // is dropped: 300 gives 255, 7.9 gives 7.
    spec.threshold = uint8_t(std::min(threshold, 255.f));
    // Bins over a full turn of 2 pi: 8 bins give about 1.27.
    spec.binScale = float(bins * (std::numbers::inv_pi / 2));
    const auto bytes = reinterpret_cast<uint8_t*>(block);
    // From 1 to 8, so the copy leaves this byte alone: an address with remainder 3 gives 5, an
    // aligned one 8.
    bytes[0] = uint8_t(Spec::alignment - reinterpret_cast<uintptr_t>(block) % Spec::alignment);
    std::memcpy(bytes + bytes[0], &spec, sizeof spec);
    return qorResultOk;
}

} // namespace

ENTRY(qoriFastNGetSize, getSpecSize)
ENTRY(qoriFastNInit, initSpec)

} // namespace qor::features::fast
