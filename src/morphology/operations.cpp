// Dilation, erosion and what is made of them. Opening and closing run two stages through an image that lies first in
// the buffer, the hats subtract one of these and the source, and the gradient subtracts the two stages. Each stage is a
// whole dilation or erosion with its checks, whose status is passed on.

#include "border/border.h"
#include "frame/entry.h"
#include "morphology/oddities.h"
#include "qorcv/morphology.h"

namespace qor::morphology {
namespace {

// Steps are not limited before a stage has checked them, so the address may wrap.
Plane moved(const Plane& plane, const Form& form, ptrdiff_t right, ptrdiff_t down)
{
    // The distance to the right is counted in bits, so that pixels narrower than a byte move as
    // well. The shift rounds down and the mask keeps the remainder from 0 to 7, also for moves to
    // the left: with 1-bit pixels, a bit offset of 2 and a move by -3, bits is -1, which gives one
    // byte back and bit 7.
    const ptrdiff_t bits = plane.bitOffset + right * form.pixelBits;
    return {(uint8_t*)(uintptr_t(plane.first) + uintptr_t(plane.step) * down + (bits >> 3)), plane.step, bits & 7};
}

// Takes an image of the call's size from its buffer, and leaves it the rest. The limit on steps holds for this one too.
Plane takeImage(Call& call, int stepMultiple = 32)
{
    // The region must have its final size before this, since step and height are taken from it. A
    // row of 100 bytes gets a step of 128, or of 100 if the multiple is 1.
    const auto step = ptrdiff_t(roundedUp(call.form.rowBytes(call.roi.width), stepMultiple));
    const Plane image{Workspace(call.buffer).rest<uint8_t>(64), step};
    // Whoever takes the buffer next starts behind the last row of the image. The call is changed
    // by this, so callers pass their own copy and the original keeps the whole buffer.
    call.buffer = moved(image, call.form, 0, call.roi.height).first;
    return image;
}

// With all sides in memory no type is needed, and none is looked at.
bool suitsTwoStages(QoriBorderWord word)
{
    // The sides are compared with the full mask, not just tested for being there: if only some are
    // in memory, the others still need an edge type to say what lies beyond them.
    return word <= highestBorderWord && (hasEdgeType(word) || (word & qoriEdgeMemAll) == qoriEdgeMemAll);
}

// Here the spec holds a StructuringElement itself, while the compound operations read a
// CompoundSpec from it. Only the pointers are checked before it is read; the other checks are
// those of the stage that runs.
QorResult oneStage(const Call& call, Stage stage)
{
    if (call.lacksPointer()) return qorResultNullPointer;
    return call.form.run(call, stage, headOf<StructuringElement>(call.spec));
}

// ---- Opening and closing

QorResult checkTwoStages(const Call& call, Stage first)
{
    // The order of these checks is part of the result: with several faults at once, the caller
    // gets the status of the first one met. Moving a line therefore changes answers, even though
    // the same calls are refused.
    if (call.lacksPointer() || call.lacksValue()) return qorResultNullPointer;
    if (isEmpty(call.roi)) return qorResultBadSize;
    // Among the functions that come here, this concerns the classic opening and top hat. The
    // classic closing and black hat look at the offset only after the steps, the 64-bit ones at
    // the very end.
    if (checksOffsetsBeforeSteps(call, first) && call.hasNegativeOffset()) return qorResultBadSize;
    if (call.longerSide() > INT32_MAX) return qorResultSizeOver32Bit;
    // With the stricter rule, a row of 100 one-bit pixels needs a step of at least 100 bytes,
    // though its pixels would fit in 13.
    const Bytes leastStep = refusesTightSteps(call) ? call.roi.width : call.form.rowBytes(call.roi.width);
    if (const QorResult fault = call.checkSteps(leastStep)) return fault;
    if (checksOffsetsBeforeBorder(call) && call.hasNegativeOffset()) return qorResultBadSize;
    if (!suitsTwoStages(call.border)) return qorResultBorderUnsupported;
    if (refusesMirrorItself(call) && call.edge() == qoriEdgeMirror) return qorResultBorderUnsupported;
    // A side of exactly 2^31 - 1 has passed the earlier comparison, which refuses only longer
    // ones. For the 64-bit functions it is a fault too, but one that steps and border come before.
    if (!call.isClassic && call.longerSide() == INT32_MAX) return qorResultSizeOver32Bit;
    // Only the 64-bit functions can still have a negative offset here, because the classic ones
    // have returned before the border was checked.
    return call.hasNegativeOffset() ? qorResultBadSize : qorResultOk;
}

// With 64-bit sizes, sides in memory serve both stages: there the first one goes as far beyond the region as the second
// one reads. In the classic functions they serve the first one alone.
QorResult runTwoStages(const Call& call, Stage stage)
{
    const CompoundSpec& spec = headOf<CompoundSpec>(call.spec);
    const StructuringElement& element = spec.first();
    const Form& form = call.form;
    // A word without an edge type gets this far only if all sides are in memory. The stages are
    // then given the neutral edge, so that their border word names a type.
    const QoriBorderWord edge = hasEdgeType(call.border) ? call.edge() : QoriBorderWord(qoriEdgeNeutral);
    const QoriBorderWord sides = call.isClassic ? 0 : call.border & qoriEdgeMemAll;
    // A side that is not in memory grows by nothing, and in the classic functions none does, as
    // `sides` is 0 there. With an element of 5 x 3, all sides in memory and a region of 100 x 50,
    // left is 2 and top is 1, and the first stage computes 104 x 52 pixels.
    auto growth = [&](QoriBorderWord side, ptrdiff_t maskSide) { return sides & side ? maskSide / 2 : 0; };
    const ptrdiff_t left = growth(qoriEdgeMemLeft, element.width), top = growth(qoriEdgeMemTop, element.height);

    Call first = call;
    // The source moves by the same margin by which the region grows on the left and at the top.
    // Thus pixel (left, top) of the intermediate image belongs to the first pixel of the caller's
    // region.
    first.src = moved(call.src, form, -left, -top);
    first.roi.width += left + growth(qoriEdgeMemRight, element.width);
    first.roi.height += top + growth(qoriEdgeMemBottom, element.height);
    // With sides in memory, every row that is itself within the limit on steps is served.
    const bool namesSides = call.border != call.edge(), isLongRow = form.rowBytes(first.roi.width) > INT32_MAX - 32;
    // This has to follow the growth of the region, as the image is made for the grown one.
    // Rounding is what could push a long row over the limit: 2147483640 bytes would become
    // 2147483648, one more than 2^31 - 1, while a multiple of 1 leaves them as they are.
    first.dst = takeImage(first, namesSides && isLongRow ? 1 : 32);
    // A classic call keeps its border word as it came, sides included. Otherwise the word is put
    // together anew from the edge type and the sides that hold for the first stage.
    if (!call.isClassic) first.border = edge | (withStageOneSides(call.border) & qoriEdgeMemAll);
    if (const QorResult fault = form.run(first, stage, element)) return fault;

    // It starts from the caller's call, not from `first`, and so has the region without margins
    // and the real destination again.
    Call second = call;
    // Skipping the margin puts it just outside the region, where the second stage finds it as its
    // sides in memory. Margin and `sides` must agree: a side named without a margin would be read
    // from outside the image.
    second.src = moved(first.dst, form, left, top);
    second.border = edge | sides;
    // The rest of the buffer begins behind the intermediate image. With the buffer of `call`, the
    // second stage would work on top of its own source.
    second.buffer = first.buffer;
    return form.run(second, stage == Stage::erosion ? Stage::dilation : Stage::erosion, spec.second());
}

// The first stage alone tells the operations apart: erosion first makes an opening, dilation first
// a closing.
QorResult twoStages(const Call& call, Stage first)
{
    if (const QorResult fault = checkTwoStages(call, first)) return fault;
    return runTwoStages(call, first);
}

// ---- Differences

QorResult hat(const Call& call, Stage first)
{
    // This comes before even the missing pointers, whereas checkTwoStages reports a side of
    // exactly 2^31 - 1 only after steps and border.
    if (!call.isClassic && call.longerSide() >= INT32_MAX) return qorResultSizeOver32Bit;
    if (const QorResult fault = checkTwoStages(call, first)) return fault;
    // Two images of bits may lie side by side in one bitmap.
    if (call.src.first == call.dst.first && std::abs(call.src.bitOffset - call.dst.bitOffset) < call.roi.width)
        return qorResultInPlaceUnsupported;

    // The second stage fills the destination while the source is still needed for the difference,
    // hence the refusal above. Bit offsets of 0 and 4 in the same byte pass with a width of 4, but
    // not with 5.
    if (const QorResult fault = runTwoStages(call, first)) return fault;
    // The operands change places with the operation: the top hat is the source less its opening,
    // the black hat the closing less the source. The destination is both an operand and the place
    // of the result.
    if (first == Stage::erosion) call.form.subtract(call, call.src, call.dst, hatKeepsNegatives(call));
    else call.form.subtract(call, call.dst, call.src, hatKeepsNegatives(call));
    return qorResultOk;
}

QorResult checkGradient(const Call& call)
{
    // The border is judged first but reported later, at one of two places: before the size for
    // 64-bit floats of several channels, and behind all other checks for the rest.
    const bool borderSuits = call.isClassic ? Border::accepts(call.border) : suitsTwoStages(call.border);
    if (!call.isClassic && call.longerSide() >= INT32_MAX) return qorResultSizeOver32Bit;
    if (call.lacksPointer()) return qorResultNullPointer;
    if (call.hasNegativeOffset()) return qorResultBadSize;
    if (call.lacksValue()) return qorResultNullPointer;
    if (checksBorderBeforeSize(call) && !borderSuits) return qorResultBorderUnsupported;
    if (isEmpty(call.roi)) return qorResultBadSize;
    if (const QorResult fault = call.checkSteps()) return fault;
    return borderSuits ? qorResultOk : qorResultBorderUnsupported;
}

} // namespace

// These six fix the stage, so that all operations have the one signature by which the entries
// below pass them as template arguments.
QorResult dilation(const Call& call) { return oneStage(call, Stage::dilation); }
QorResult erosion(const Call& call) { return oneStage(call, Stage::erosion); }
QorResult opening(const Call& call) { return twoStages(call, Stage::erosion); }
QorResult closing(const Call& call) { return twoStages(call, Stage::dilation); }
QorResult topHat(const Call& call) { return hat(call, Stage::erosion); }
QorResult blackHat(const Call& call) { return hat(call, Stage::dilation); }

// Both stages read the source, so no intermediate image is needed: the dilation goes straight to
// the destination, the erosion to the buffer, and their difference replaces the dilation.
QorResult gradient(const Call& call)
{
    if (const QorResult fault = checkGradient(call)) return fault;
    const CompoundSpec& spec = headOf<CompoundSpec>(call.spec);

    Call stage = call;
    // Only the low eight bits of the word stay, which drops the sides of a first stage. For bits
    // they are left in, for the dilation to judge.
    if (!passesStageOneSidesOn(call)) stage.border &= 0xFF;
    // Taken before either stage runs, so that both work in the buffer behind this image. They may
    // share that part, since they run one after the other.
    const Plane eroded = takeImage(stage);
    if (const QorResult fault = call.form.run(stage, Stage::dilation, spec.first())) return fault;
    stage.dst = eroded;
    // If this stage fails, the destination already holds the dilation. The classic functions use
    // the first element for both stages, the 64-bit ones have a second for the erosion.
    if (const QorResult fault = call.form.run(stage, Stage::erosion, call.isClassic ? spec.first() : spec.second()))
        return fault;
    // This takes `call`, not `stage`, whose destination is the eroded image by now.
    call.form.subtract(call, call.dst, eroded, gradientKeepsNegatives(call));
    return qorResultOk;
}

// The suffix of a name and the template arguments belong together: 8u_C3R goes with uint8_t and 3,
// names with Border go with `classic`, and names ending in _L with `large`.
ENTRY(qoriDilateBorder_8u_C1R, classic<dilation, uint8_t, 1>)
ENTRY(qoriDilateBorder_8u_C3R, classic<dilation, uint8_t, 3>)
ENTRY(qoriDilateBorder_8u_C4R, classic<dilation, uint8_t, 4>)
ENTRY(qoriDilateBorder_16u_C1R, classic<dilation, uint16_t, 1>)
ENTRY(qoriDilateBorder_16s_C1R, classic<dilation, int16_t, 1>)
ENTRY(qoriDilateBorder_32f_C1R, classic<dilation, float, 1>)
ENTRY(qoriDilateBorder_32f_C3R, classic<dilation, float, 3>)
ENTRY(qoriDilateBorder_32f_C4R, classic<dilation, float, 4>)
ENTRY(qoriDilate_8u_C1R_L, large<dilation, uint8_t, 1>)
ENTRY(qoriDilate_8u_C3R_L, large<dilation, uint8_t, 3>)
ENTRY(qoriDilate_8u_C4R_L, large<dilation, uint8_t, 4>)
ENTRY(qoriDilate_16u_C1R_L, large<dilation, uint16_t, 1>)
ENTRY(qoriDilate_16s_C1R_L, large<dilation, int16_t, 1>)
ENTRY(qoriDilate_32f_C1R_L, large<dilation, float, 1>)
ENTRY(qoriDilate_32f_C3R_L, large<dilation, float, 3>)
ENTRY(qoriDilate_32f_C4R_L, large<dilation, float, 4>)

ENTRY(qoriErodeBorder_8u_C1R, classic<erosion, uint8_t, 1>)
ENTRY(qoriErodeBorder_8u_C3R, classic<erosion, uint8_t, 3>)
ENTRY(qoriErodeBorder_8u_C4R, classic<erosion, uint8_t, 4>)
ENTRY(qoriErodeBorder_16u_C1R, classic<erosion, uint16_t, 1>)
ENTRY(qoriErodeBorder_16s_C1R, classic<erosion, int16_t, 1>)
ENTRY(qoriErodeBorder_32f_C1R, classic<erosion, float, 1>)
ENTRY(qoriErodeBorder_32f_C3R, classic<erosion, float, 3>)
ENTRY(qoriErodeBorder_32f_C4R, classic<erosion, float, 4>)
ENTRY(qoriErode_8u_C1R_L, large<erosion, uint8_t, 1>)
ENTRY(qoriErode_8u_C3R_L, large<erosion, uint8_t, 3>)
ENTRY(qoriErode_8u_C4R_L, large<erosion, uint8_t, 4>)
ENTRY(qoriErode_16u_C1R_L, large<erosion, uint16_t, 1>)
ENTRY(qoriErode_16s_C1R_L, large<erosion, int16_t, 1>)
ENTRY(qoriErode_32f_C1R_L, large<erosion, float, 1>)
ENTRY(qoriErode_32f_C3R_L, large<erosion, float, 3>)
ENTRY(qoriErode_32f_C4R_L, large<erosion, float, 4>)

ENTRY(qoriMorphOpenBorder_8u_C1R, classic<opening, uint8_t, 1>)
ENTRY(qoriMorphOpenBorder_8u_C3R, classic<opening, uint8_t, 3>)
ENTRY(qoriMorphOpenBorder_8u_C4R, classic<opening, uint8_t, 4>)
ENTRY(qoriMorphOpenBorder_16u_C1R, classic<opening, uint16_t, 1>)
ENTRY(qoriMorphOpenBorder_16s_C1R, classic<opening, int16_t, 1>)
ENTRY(qoriMorphOpenBorder_32f_C1R, classic<opening, float, 1>)
ENTRY(qoriMorphOpenBorder_32f_C3R, classic<opening, float, 3>)
ENTRY(qoriMorphOpenBorder_32f_C4R, classic<opening, float, 4>)
ENTRY(qoriMorphOpen_8u_C1R_L, large<opening, uint8_t, 1>)
ENTRY(qoriMorphOpen_8u_C3R_L, large<opening, uint8_t, 3>)
ENTRY(qoriMorphOpen_8u_C4R_L, large<opening, uint8_t, 4>)
ENTRY(qoriMorphOpen_16u_C1R_L, large<opening, uint16_t, 1>)
ENTRY(qoriMorphOpen_16s_C1R_L, large<opening, int16_t, 1>)
ENTRY(qoriMorphOpen_32f_C1R_L, large<opening, float, 1>)
ENTRY(qoriMorphOpen_32f_C3R_L, large<opening, float, 3>)
ENTRY(qoriMorphOpen_32f_C4R_L, large<opening, float, 4>)

ENTRY(qoriMorphCloseBorder_8u_C1R, classic<closing, uint8_t, 1>)
ENTRY(qoriMorphCloseBorder_8u_C3R, classic<closing, uint8_t, 3>)
ENTRY(qoriMorphCloseBorder_8u_C4R, classic<closing, uint8_t, 4>)
ENTRY(qoriMorphCloseBorder_16u_C1R, classic<closing, uint16_t, 1>)
ENTRY(qoriMorphCloseBorder_16s_C1R, classic<closing, int16_t, 1>)
ENTRY(qoriMorphCloseBorder_32f_C1R, classic<closing, float, 1>)
ENTRY(qoriMorphCloseBorder_32f_C3R, classic<closing, float, 3>)
ENTRY(qoriMorphCloseBorder_32f_C4R, classic<closing, float, 4>)
ENTRY(qoriMorphClose_8u_C1R_L, large<closing, uint8_t, 1>)
ENTRY(qoriMorphClose_8u_C3R_L, large<closing, uint8_t, 3>)
ENTRY(qoriMorphClose_8u_C4R_L, large<closing, uint8_t, 4>)
ENTRY(qoriMorphClose_16u_C1R_L, large<closing, uint16_t, 1>)
ENTRY(qoriMorphClose_16s_C1R_L, large<closing, int16_t, 1>)
ENTRY(qoriMorphClose_32f_C1R_L, large<closing, float, 1>)
ENTRY(qoriMorphClose_32f_C3R_L, large<closing, float, 3>)
ENTRY(qoriMorphClose_32f_C4R_L, large<closing, float, 4>)

ENTRY(qoriMorphTophatBorder_8u_C1R, classic<topHat, uint8_t, 1>)
ENTRY(qoriMorphTophatBorder_8u_C3R, classic<topHat, uint8_t, 3>)
ENTRY(qoriMorphTophatBorder_8u_C4R, classic<topHat, uint8_t, 4>)
ENTRY(qoriMorphTophatBorder_16u_C1R, classic<topHat, uint16_t, 1>)
ENTRY(qoriMorphTophatBorder_16s_C1R, classic<topHat, int16_t, 1>)
ENTRY(qoriMorphTophatBorder_32f_C1R, classic<topHat, float, 1>)
ENTRY(qoriMorphTophatBorder_32f_C3R, classic<topHat, float, 3>)
ENTRY(qoriMorphTophatBorder_32f_C4R, classic<topHat, float, 4>)
ENTRY(qoriMorphTophat_8u_C1R_L, large<topHat, uint8_t, 1>)
ENTRY(qoriMorphTophat_8u_C3R_L, large<topHat, uint8_t, 3>)
ENTRY(qoriMorphTophat_8u_C4R_L, large<topHat, uint8_t, 4>)
ENTRY(qoriMorphTophat_16u_C1R_L, large<topHat, uint16_t, 1>)
ENTRY(qoriMorphTophat_16s_C1R_L, large<topHat, int16_t, 1>)
ENTRY(qoriMorphTophat_32f_C1R_L, large<topHat, float, 1>)
ENTRY(qoriMorphTophat_32f_C3R_L, large<topHat, float, 3>)
ENTRY(qoriMorphTophat_32f_C4R_L, large<topHat, float, 4>)

ENTRY(qoriMorphBlackhatBorder_8u_C1R, classic<blackHat, uint8_t, 1>)
ENTRY(qoriMorphBlackhatBorder_8u_C3R, classic<blackHat, uint8_t, 3>)
ENTRY(qoriMorphBlackhatBorder_8u_C4R, classic<blackHat, uint8_t, 4>)
ENTRY(qoriMorphBlackhatBorder_16u_C1R, classic<blackHat, uint16_t, 1>)
ENTRY(qoriMorphBlackhatBorder_16s_C1R, classic<blackHat, int16_t, 1>)
ENTRY(qoriMorphBlackhatBorder_32f_C1R, classic<blackHat, float, 1>)
ENTRY(qoriMorphBlackhatBorder_32f_C3R, classic<blackHat, float, 3>)
ENTRY(qoriMorphBlackhatBorder_32f_C4R, classic<blackHat, float, 4>)
ENTRY(qoriMorphBlackhat_8u_C1R_L, large<blackHat, uint8_t, 1>)
ENTRY(qoriMorphBlackhat_8u_C3R_L, large<blackHat, uint8_t, 3>)
ENTRY(qoriMorphBlackhat_8u_C4R_L, large<blackHat, uint8_t, 4>)
ENTRY(qoriMorphBlackhat_16u_C1R_L, large<blackHat, uint16_t, 1>)
ENTRY(qoriMorphBlackhat_16s_C1R_L, large<blackHat, int16_t, 1>)
ENTRY(qoriMorphBlackhat_32f_C1R_L, large<blackHat, float, 1>)
ENTRY(qoriMorphBlackhat_32f_C3R_L, large<blackHat, float, 3>)
ENTRY(qoriMorphBlackhat_32f_C4R_L, large<blackHat, float, 4>)

ENTRY(qoriMorphGradientBorder_8u_C1R, classic<gradient, uint8_t, 1>)
ENTRY(qoriMorphGradientBorder_8u_C3R, classic<gradient, uint8_t, 3>)
ENTRY(qoriMorphGradientBorder_8u_C4R, classic<gradient, uint8_t, 4>)
ENTRY(qoriMorphGradientBorder_16u_C1R, classic<gradient, uint16_t, 1>)
ENTRY(qoriMorphGradientBorder_16s_C1R, classic<gradient, int16_t, 1>)
ENTRY(qoriMorphGradientBorder_32f_C1R, classic<gradient, float, 1>)
ENTRY(qoriMorphGradientBorder_32f_C3R, classic<gradient, float, 3>)
ENTRY(qoriMorphGradientBorder_32f_C4R, classic<gradient, float, 4>)
ENTRY(qoriMorphGradient_8u_C1R_L, large<gradient, uint8_t, 1>)
ENTRY(qoriMorphGradient_8u_C3R_L, large<gradient, uint8_t, 3>)
ENTRY(qoriMorphGradient_8u_C4R_L, large<gradient, uint8_t, 4>)
ENTRY(qoriMorphGradient_16u_C1R_L, large<gradient, uint16_t, 1>)
ENTRY(qoriMorphGradient_16s_C1R_L, large<gradient, int16_t, 1>)
ENTRY(qoriMorphGradient_32f_C1R_L, large<gradient, float, 1>)
ENTRY(qoriMorphGradient_32f_C3R_L, large<gradient, float, 3>)
ENTRY(qoriMorphGradient_32f_C4R_L, large<gradient, float, 4>)

} // namespace qor::morphology
