// Dilation and erosion of pixels of whole bytes: their checks, and the choice of a kernel for the element. And the
// difference that compound operations end with.

#include "morphology/boxes.h"
#include "morphology/oddities.h"
#include "morphology/shapes.h"
#include "morphology/small.h"

namespace qor::morphology {
namespace {

template<class T>
Image<T> pixelsOf(const Plane& plane, const Call& call)
{
    return {(T*)plane.first, plane.step, call.roi.width, call.roi.height, call.form.channels};
}

// The ends of a line of n pixels, with no more of them in memory than a side of the mask needs. An even side is padded
// by a cell that holds no member: before the line, its pixel is made up, not read.
Ends withinReach(Ends ends, ptrdiff_t n, ptrdiff_t side, ptrdiff_t anchor)
{
    const bool mirroredFromBefore = ends.edge == Edge::mirror && n == 1 && !ends.high;
    ends.low = std::min(ends.low, mirroredFromBefore ? side / 2 : anchor);
    ends.high = std::min(ends.high, side / 2);
    return ends;
}

template<class Best, class T = typename Best::Value>
void filter(const Call& call, QoriBorderWord word, const StructuringElement& element)
{
    const Image<const T> src = pixelsOf<const T>(call.src, call);
    const Image<T> dst = pixelsOf<T>(call.dst, call);
    if (element.onlyCopies()) {
        for (ptrdiff_t y = 0; y < dst.height; ++y) std::copy_n(src.row(y), dst.values(), dst.row(y));
        return;
    }

    const Border border(hasEdgeType(word) ? word : word | qoriEdgeReplicate);
    Ends columns = withinReach(border.columns, src.width, element.width, element.anchor.x);
    // Floats would tell neutral pixels from repeated ones, by their NaNs and zeros.
    if (std::is_integral_v<T> && holdsOriginals(element, columns.edge)) columns.edge = Edge::neutral;
    const T neutral[] = {Best::neutral, Best::neutral, Best::neutral, Best::neutral};
    const Source<T> source{src,
                           withinReach(border.rows, src.height, element.height, element.anchor.y),
                           columns,
                           call.edge() == qoriEdgeConstant ? (const T*)call.value : neutral,
                           element.width / 2,
                           element.width / 2};

    // Floats keep to the order of the members, which a box does not, under all masks but the full ones of odd sides.
    const bool isFullAndOdd = element.members == (element.width | 1) * (element.height | 1);
    const bool isBox = std::is_floating_point_v<T> ? isFullAndOdd : element.isBox();
    const Workspace work(call.buffer);
    if (suitsSmallElements(dst)) {
        if (element.isPlus()) return filterSmall<Plus<Best>>(source, dst, work);
        if (isBox && element.reachesAround(1)) return filterSmall<FullSquare<Best, 1>>(source, dst, work);
        if (isBox && element.reachesAround(2)) return filterSmall<FullSquare<Best, 2>>(source, dst, work);
    }
    if (isBox) filterBox<Best>(source, dst, element.bounds, work);
    else filterShape<Best>(source, dst, element, work);
}

// With 64-bit sizes, sides and steps stay below 2^31 - 1.
QorResult checkLimits(const Call& call, Stage stage)
{
    const bool asIfTooSmall = callsTheLimitTooSmall(call, stage);
    if (call.longerSide() == INT32_MAX) return asIfTooSmall ? qorResultBadSize : qorResultSizeOver32Bit;
    if (std::max(call.src.step, call.dst.step) >= INT32_MAX)
        return asIfTooSmall ? qorResultStepTooSmall : qorResultSizeOver32Bit;
    return qorResultOk;
}

QorResult check(const Call& call, Stage stage, const StructuringElement& element)
{
    if (checksValueFirst(call) && call.lacksValue()) return qorResultNullPointer;
    if (isEmpty(call.roi)) return qorResultBadSize;
    if (call.longerSide() > INT32_MAX) return qorResultSizeOver32Bit;
    if (const QorResult fault = call.checkSteps()) return fault;
    if (!suitsOneStage(call.isClassic ? call.border : withStageOneSides(call.border)))
        return qorResultBorderUnsupported;
    if (call.src.first == call.dst.first) return qorResultInPlaceUnsupported;
    if (const QorResult fault = call.isClassic ? qorResultOk : checkLimits(call, stage)) return fault;
    if (call.lacksValue()) return qorResultNullPointer;
    const int32_t longerOddSide = std::max(element.width, element.height) | 1;
    if (!call.isClassic && longerOddSide == INT32_MAX) return qorResultSizeOver32Bit;
    return element.runs.data() ? qorResultOk : qorResultSpecMismatch; // a spec of zeros, or for 1-bit images
}

template<bool clamped, class T>
void subtractRow(T* out, const T* a, const T* b, ptrdiff_t n)
{
    combineRows(out, 0, n, [=](auto at) {
        Register<T> difference;
        if constexpr (std::is_floating_point_v<T>) difference = at(a) - at(b);
        else difference = saturatedDifference(at(a), at(b));
        return clamped ? larger(difference, T(0)) : difference; // NaN and -0 become 0, too
    });
}

} // namespace

template<class T>
QorResult runOnPixels(const Call& call, Stage stage, const StructuringElement& element)
{
    if (const QorResult fault = check(call, stage, element)) return fault;
    const QoriBorderWord word = honoursStageOneSides(call, stage) ? withStageOneSides(call.border) : call.border;
    if (stage == Stage::dilation) filter<Maximum<T>>(call, word, element);
    else filter<Minimum<T>>(call, word, element);
    return qorResultOk;
}

template<class T>
void subtractPixels(const Call& call, const Plane& a, const Plane& b, bool keepsNegatives)
{
    const Image<T> from = pixelsOf<T>(a, call), taken = pixelsOf<T>(b, call), dst = pixelsOf<T>(call.dst, call);
    const auto subtract = keepsNegatives ? subtractRow<false, T> : subtractRow<std::is_signed_v<T>, T>;
    for (ptrdiff_t y = 0; y < dst.height; ++y) subtract(dst.row(y), from.row(y), taken.row(y), dst.values());
}

template QorResult runOnPixels<uint8_t>(const Call&, Stage, const StructuringElement&);
template QorResult runOnPixels<uint16_t>(const Call&, Stage, const StructuringElement&);
template QorResult runOnPixels<int16_t>(const Call&, Stage, const StructuringElement&);
template QorResult runOnPixels<float>(const Call&, Stage, const StructuringElement&);
template void subtractPixels<uint8_t>(const Call&, const Plane&, const Plane&, bool);
template void subtractPixels<uint16_t>(const Call&, const Plane&, const Plane&, bool);
template void subtractPixels<int16_t>(const Call&, const Plane&, const Plane&, bool);
template void subtractPixels<float>(const Call&, const Plane&, const Plane&, bool);

} // namespace qor::morphology
