// Copies that move a region by a fraction of a pixel, and windows around any point in or outside an image. The types
// choose the mix of the four neighbours.
#include "motion/subpixel.h"

#include "frame/checks.h"
#include "frame/entry.h"
#include "qorcv/motion.h"

namespace qor::motion {
namespace {

// Each entry point checks its images and scale first, then reduces the shift or centre to one
// fraction per axis, builds a single mix from both and hands it to `mixBlock` or `cutWindow`.
// Bytes going to an integer type take fixed weights, the sole mix that uses the scale. Other
// integer outputs are rounded, and float outputs stay floats.
template<class In, class Out>
constexpr bool isFixed = std::is_same_v<In, uint8_t>&& std::is_integral_v<Out>;

template<class In, class Out>
auto mixFor(float fx, float fy, int scale)
{
    // Only the upper end is capped here, as the callers have already refused scales below the
    // lowest.
    if constexpr (isFixed<In, Out>) return FixedMix(fx, fy, std::min(scale, FixedMix::highestScale));
    else if constexpr (std::is_integral_v<Out>) return RoundedMix(fx, fy);
    else return FloatMix(fx, fy);
}

// The fraction by which a copy moves. Only fixed weights take a negative one as it is.
template<class In, class Out>
float fractionOf(float offset, float leastForFloats)
{
    // Truncation keeps the sign: 2.75 gives 0.75 and -1.25 gives -0.25. The whole pixels are
    // dropped, and infinity or NaN counts as no move.
    float fraction = std::isfinite(offset) ? offset - std::trunc(offset) : 0;
    // So -0.25 becomes 0.75, and a tiny negative such as -1e-9 rounds to exactly 1.
    if (!isFixed<In, Out> && fraction < 0) fraction += 1;
    // Else GCC 12 forms the weights of this bound when compiling, whatever the caller's rounding mode.
    asm("" : "+x"(leastForFloats));
    // With float output even a whole offset is mixed, with the bound as its fraction.
    return std::is_same_v<Out, float> ? larger(fraction, leastForFloats) : fraction;
}

template<class In, class Out>
[[gnu::flatten]] QorResult copyScaled(const In* src, int32_t srcStep, Out* dst, int32_t dstStep, QoriRegionSize roi,
                                      float dx, float dy, int32_t scale)
{
    const auto from = imageOf(src, srcStep, roi);
    const auto to = imageOf(dst, dstStep, roi);
    if (const QorResult fault = checkImages(from, to)) return fault;
    if (scale < FixedMix::lowestScale) return qorResultBadArgument;

    const float fx = fractionOf<In, Out>(dx, 1e-6f);
    // The smaller bound matters only from integers to floats, since integer outputs ignore it.
    const float fy = fractionOf<In, Out>(dy, std::is_integral_v<In> ? 1e-9f : 1e-6f);
    // The source needs a column and a row beyond `roi`: a 4 x 3 region is mixed from 5 x 4 pixels.
    mixBlock(from, to, mixFor<In, Out>(fx, fy, scale));
    return qorResultOk;
}

template<class In, class Out>
QorResult copy(const In* src, int32_t srcStep, Out* dst, int32_t dstStep, QoriRegionSize roi, float dx, float dy)
{
    return copyScaled(src, srcStep, dst, dstStep, roi, dx, dy, 0);
}

// Without `flatten`, small windows take a tenth longer.
template<class In, class Out>
[[gnu::flatten]] QorResult windowScaled(const In* src, int32_t srcStep, QoriRegionSize srcSize, Out* dst,
                                        int32_t dstStep, QoriRegionSize dstSize, QoriPos32f centre, QoriPos* first,
                                        QoriPos* last, int32_t scale)
{
    const auto image = imageOf(src, srcStep, srcSize);
    const auto window = imageOf(dst, dstStep, dstSize);
    if (!first || !last) return qorResultNullPointer;
    if (const QorResult fault = checkImages(image, window)) return fault;
    if (scale < FixedMix::lowestScale) return qorResultBadArgument;

    // Four samples around 0.5 in a line of ten start at -1, so `first` is 1 and `last` is 3. Where
    // no sample has both neighbours, `last` is one less than `first`.
    const WindowAxis columns(centre.x, window.width, image.width), rows(centre.y, window.height, image.height);
    *first = {int32_t(columns.from), int32_t(rows.from)};
    *last = {int32_t(columns.to - 1), int32_t(rows.to - 1)};
    // `WindowAxis` already keeps its fractions within 0 to 1, so `fractionOf` is not needed.
    cutWindow(image, window, columns, rows, mixFor<In, Out>(columns.fraction, rows.fraction, scale));
    return qorResultOk;
}

template<class In, class Out>
QorResult window(const In* src, int32_t srcStep, QoriRegionSize srcSize, Out* dst, int32_t dstStep,
                 QoriRegionSize dstSize, QoriPos32f centre, QoriPos* first, QoriPos* last)
{
    return windowScaled(src, srcStep, srcSize, dst, dstStep, dstSize, centre, first, last, 0);
}

} // namespace

ENTRY(qoriCopySubpix_8u_C1R, copy<uint8_t, uint8_t>)
ENTRY(qoriCopySubpix_16u_C1R, copy<uint16_t, uint16_t>)
ENTRY(qoriCopySubpix_32f_C1R, copy<float, float>)
ENTRY(qoriCopySubpix_8u32f_C1R, copy<uint8_t, float>)
ENTRY(qoriCopySubpix_16u32f_C1R, copy<uint16_t, float>)
ENTRY(qoriCopySubpix_8u16u_C1R_Sfs, copyScaled<uint8_t, uint16_t>)

ENTRY(qoriCopySubpixIntersect_8u_C1R, window<uint8_t, uint8_t>)
ENTRY(qoriCopySubpixIntersect_16u_C1R, window<uint16_t, uint16_t>)
ENTRY(qoriCopySubpixIntersect_32f_C1R, window<float, float>)
ENTRY(qoriCopySubpixIntersect_8u32f_C1R, window<uint8_t, float>)
ENTRY(qoriCopySubpixIntersect_16u32f_C1R, window<uint16_t, float>)
ENTRY(qoriCopySubpixIntersect_8u16u_C1R_Sfs, windowScaled<uint8_t, uint16_t>)

} // namespace qor::motion
