// Rows filtered along themselves into rows that the caller keeps.
//
// Every output is the sum of the pixels in its window, weighted by the taps, over the divisor. The orders in which
// the products are added stand apart, in row_orders.h.

#include "filters/pipeline/lowprecision.h"
#include "filters/pipeline/row_orders.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"

#include "qorcv/pipeline.h"

namespace qor::filters::pipeline {
namespace {

// The overload of sumRows is chosen by the pixel types, the channels and the length held in the
// type of the weights, so the order of addition is settled there and not here.
template<class Src, class Dst, int channels, class Tap>
void passInFloats(const RowPass<Src, Dst, channels>& pass, const Tap* taps, int kernelSize, int divisor)
{
    runQuietlyIf<std::is_integral_v<Dst>>([&] { // these are clamped from below when they are converted
        withWeights(taps, kernelSize, divisor, [&](const auto& weights) { sumRows(pass, weights); });
    });
}

// Outputs inside the row are narrow sums, its ends wide ones. Symmetric sixteenths over replicated edges begin with
// whole blocks of narrow sums at the very edge.
template<int channels>
void passInIntegers(const RowPass<int16_t, int16_t, channels>& pass, const int16_t* taps, int kernelSize, int divisor)
{
    // K arrives as an object whose value is part of its type, which lets it serve as a template
    // argument below.
    withLength<3, 5>(kernelSize, [&](auto K) {
        // The factor is cut down to a whole number, so quotients can fall one short: a divisor of
        // 3 gives 5461, and a sum of 300 then yields 300 * 5461 >> 14 = 99. The divisor must not
        // be zero here; rowPipeline has refused that already.
        const IntegerKernel<K> kernel(taps, kernelSize, divisor);
        auto narrow = [=](auto x) { return narrowSum(kernel, x); };
        auto wide = [=](auto x) { return wideSum(kernel, x); };
        RowPass<int16_t, int16_t, channels> stretches = pass;
        // Which outputs are narrow shows in the results: over 16, a sum of 40000 wraps to -25536
        // and gives -1596 when narrow, but 2500 when wide. A width of 11 makes outputs 0 to 7
        // narrow and 8 to 10 wide.
        if (channels == 1 && areSymmetricSixteenths(taps, kernelSize, divisor) && pass.border == qoriEdgeReplicate
            && pass.start == 2 && pass.width() >= 11) {
            stretches.start = 0;
            stretches.inside = roundedDown(pass.width() - 2, 8);
        }
        // With the count equal to `inside` no remainder is left between the stretches, so the wide
        // sums serve the ends alone.
        stretches(stretches.inside, narrow, wide);
    });
}

// Matters only when divisor and border are both bad: it decides which of the two results the
// caller gets.
enum Checks { divisorFirst, borderFirst };

// Checks the arguments, describes the rows in a RowPass and hands that to `filter`, which is fixed
// at compile time. The checks run in a set order, since a call with several faults reports the
// first one found.
template<class Src, class Dst, class Tap, int channels, Checks order = divisorFirst,
         auto filter = passInFloats<Src, Dst, channels, Tap>>
QorResult rowPipeline(const Src* src, int srcStep, Dst* const* dst, QoriRegionSize roi, const Tap* taps, int kernelSize,
                      int anchor, QoriBorderWord border, GivenPixel<Src, channels> value, int divisor, uint8_t* buffer)
{
    if (!src || !dst || !taps || !buffer) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    // The size has to be checked before this, as the height bounds the search. One null row
    // refuses the call before any output is written.
    if (std::find(dst, dst + roi.height, nullptr) != dst + roi.height) return qorResultNullPointer;
    const Src* values = channelsOf(value);
    // Asked for whatever the border is, even one that is not constant.
    if (!values) return qorResultNullPointer;
    if (kernelSize < 1) return qorResultBadSize;
    if (anchor < 0 || anchor >= kernelSize) return qorResultAnchorOutside;
    const auto image = imageOf<channels>(src, srcStep, roi);
    if (const QorResult fault = checkSteps(image)) return fault;
    if (order == borderFirst && !Border::accepts(border)) return qorResultBorderUnsupported;
    // Unsigned taps need a positive divisor, while the other types refuse zero alone and let
    // negative ones through.
    if (std::is_same_v<Tap, uint16_t> ? divisor < 1 : divisor == 0) return qorResultBadArgument;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;

    // Lives in this frame, so the pass that holds `values` must not outlast the call.
    Src copy[channels];
    values = copiedValue(values, border, copy);
    const ptrdiff_t reach = kernelSize - 1;
    // With 5 taps, anchor 1 and width 10, outputs 1 to 6 have their whole window in the row; 0 and
    // 7 to 9 are ends. The two limits keep rows shorter than the window valid: `inside` becomes 0
    // and every output an end.
    const RowPass<Src, Dst, channels> pass{{image, Border(border).columns, values, anchor, reach - anchor,
                                            Workspace(buffer).take<Src>(3 * reach * channels)},
                                           dst,
                                           border,
                                           std::min<ptrdiff_t>(anchor, image.width),
                                           std::max<ptrdiff_t>(0, image.width - reach)};
    filter(pass, taps, kernelSize, divisor);
    return qorResultOk;
}

// These entries take no divisor; passing 1 satisfies the shared check.
template<int channels>
QorResult floatRowPipeline(const float* src, int srcStep, float* const* dst, QoriRegionSize roi, const float* taps,
                           int kernelSize, int anchor, QoriBorderWord border, GivenPixel<float, channels> value,
                           uint8_t* buffer)
{
    return rowPipeline<float, float, float, channels>(src, srcStep, dst, roi, taps, kernelSize, anchor, border, value,
                                                      1, buffer);
}

} // namespace

ENTRY(qoriFilterRowBorderPipeline_8u16s_C1R, rowPipeline<uint8_t, int16_t, int16_t, 1, borderFirst>)
ENTRY(qoriFilterRowBorderPipeline_8u16s_C3R, rowPipeline<uint8_t, int16_t, int16_t, 3>)
ENTRY(qoriFilterRowBorderPipeline_16s_C1R, rowPipeline<int16_t, int16_t, int16_t, 1>)
ENTRY(qoriFilterRowBorderPipeline_16s_C3R, rowPipeline<int16_t, int16_t, int16_t, 3, borderFirst>)
ENTRY(qoriFilterRowBorderPipeline_16u_C1R, rowPipeline<uint16_t, uint16_t, uint16_t, 1>)
ENTRY(qoriFilterRowBorderPipeline_16u_C3R, rowPipeline<uint16_t, uint16_t, uint16_t, 3>)
ENTRY(qoriFilterRowBorderPipeline_32f_C1R, floatRowPipeline<1>)
ENTRY(qoriFilterRowBorderPipeline_32f_C3R, floatRowPipeline<3>)
ENTRY(qoriFilterRowBorderPipeline_Low_16s_C1R,
      rowPipeline<int16_t, int16_t, int16_t, 1, divisorFirst, passInIntegers<1>>)
ENTRY(qoriFilterRowBorderPipeline_Low_16s_C3R,
      rowPipeline<int16_t, int16_t, int16_t, 3, divisorFirst, passInIntegers<3>>)

} // namespace qor::filters::pipeline
