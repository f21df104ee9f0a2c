// Element by element: absolute differences, accumulation in a float image, motion history.
#include "qorcv/stats.h"

#include "frame/arithmetic.h"
#include "frame/entry.h"
#include "frame/lanes.h"
#include "frame/rounding.h"
#include "stats/pixels.h"

namespace qor::stats {
namespace {

// ---- Absolute differences

template<class T>
Register<T> distance(Register<T> a, Register<T> b)
{
    // For floats the sign is dropped after subtracting. Unsigned integers would wrap below 0, so
    // both orders are subtracted with a stop at 0 and joined: 3 and 10 give 0 | 7 = 7, with no
    // wider type needed.
    if constexpr (isFloat<T>) return magnitude(a - b);
    else return saturatedDifference(a, b) | saturatedDifference(b, a); // one of them is 0
}

// The channels do not influence one another, so a row is worked through as one run of values;
// `channels` serves only to describe the images. A fault returns before the first row is written.
template<class T, int channels>
QorResult absDiff(const T* src1, int src1Step, const T* src2, int src2Step, T* dst, int dstStep, QoriRegionSize roi)
{
    const std::array sources{imageOf<channels>(src1, src1Step, roi), imageOf<channels>(src2, src2Step, roi)};
    const Image<T> to = imageOf<channels>(dst, dstStep, roi);
    if (const QorResult fault = checkImages(sources[0], sources[1], to)) return fault;
    for (ptrdiff_t y = 0; y < to.height; ++y) {
        const T *a = sources[0].row(y), *b = sources[1].row(y);
        combineRows(to.row(y), 0, to.values(), [=](auto at) { return distance<T>(at(a), at(b)); });
    }
    return qorResultOk;
}

template<class T, class Value>
QorResult absDiffC(const T* src, int srcStep, T* dst, int dstStep, QoriRegionSize roi, Value value)
{
    const auto source = imageOf(src, srcStep, roi);
    const Image<T> to = imageOf(dst, dstStep, roi);
    if (const QorResult fault = checkImages(source, to)) return fault;
    // Made once, before the rows. An integer constant is first clipped to the range of T: with 8
    // bits 300 counts as 255, and a pixel of 10 gives 245. A float is only converted.
    const Register<T> constant = filled(isFloat<T> ? T(value) : saturated<T>(value));
    for (ptrdiff_t y = 0; y < to.height; ++y) {
        const T* a = source.row(y);
        combineRows(to.row(y), 0, to.width, [=](auto at) { return distance<T>(at(a), constant); });
    }
    return qorResultOk;
}

// ---- Accumulation. A rule forms the new value from the old one, the sources and perhaps a weight.

constexpr auto add = [](auto old, auto s) { return old + s; };
// One rounding for product and sum together, so bits of the square that a float cannot hold still
// count. With old 10 and s 3 the result is 19.
constexpr auto addSquare = [](auto old, auto s) { return fma(s, s, old); };
constexpr auto addProduct = [](auto old, auto s, auto t) { return fma(s, t, old); };
// Moves the old value towards s by the share `weight`: from 10 towards 20 with 0.25 gives 12.5.
// The cast gives the scalar weight the type of s, as `fma` gets operands of one type.
constexpr auto addWeighted = [](auto old, auto s, float weight) { return fma(s - old, decltype(s)(weight), old); };

// Under a mask the product is rounded before it is added.
constexpr auto addSquareMasked = [](auto old, auto s) { return old + s * s; };
// A mask that selects all pixels can therefore give another last bit than addProduct does; do not
// merge the two sets of rules.
constexpr auto addProductMasked = [](auto old, auto s, auto t) { return old + s * t; };

// The images come by value, which no store can change: else masked sums of small pictures take a third longer.
template<auto rule, bool masked, class T, size_t images, class... Weight>
void accumulateRows(const std::array<Image<const T>, images> sources, const Image<const uint8_t> mask,
                    const Image<float> sum, Weight... weight)
{
    for (ptrdiff_t y = 0; y < sum.height; ++y) {
        // With a single source, front and back are the same image, and t stays unused.
        const T *s = sources.front().row(y), *t = sources.back().row(y);
        const uint8_t* selected = masked ? mask.row(y) : nullptr;
        float* out = sum.row(y);
        computeRow(out, 0, sum.width, [=](auto at) {
            const auto old = at(out);
            auto added = old;
            // The number of images picks the form of the rule at compile time: two sources and no
            // weight, or one source and whatever weight came along, perhaps none.
            if constexpr (images == 2) added = rule(old, at(s), at(t));
            else added = rule(old, at(s), weight...);
            // Any mask value but 0 selects. Pixels left out get their old value back, so the whole
            // row is stored to, not only what is selected.
            if constexpr (masked) return choose(at(selected) != 0.0f, added, old);
            else return added;
        });
    }
}

template<auto rule, bool masked, class T, size_t images, class... Weight>
QorResult accumulateImages(const std::array<Image<const T>, images>& sources, const Image<const uint8_t>& mask,
                           const Image<float>& sum, Weight... weight)
{
    // Decides only which of several faults is reported: after the null test of the other images,
    // integer sources are checked on their own first, float sources along with the rest.
    constexpr bool sourcesFirst = !isFloat<T>;
    // An unmasked call leaves the mask out here, since its callers pass an empty image, whose null
    // pointer would be reported as a fault.
    if (const QorResult fault =
            masked ? checkWithSources<sourcesFirst>(sources, mask, sum) : checkWithSources<sourcesFirst>(sources, sum))
        return fault;
    // What the mask leaves out is computed, too.
    runQuietlyIf<masked>([&] { accumulateRows<rule, masked>(sources, mask, sum, weight...); });
    return qorResultOk;
}

// `weight` is an empty pack for add and addSquare, and one float for addWeighted. The accumulator
// srcDst is read and written in place.
template<auto rule, class T, class... Weight>
QorResult accumulate(const T* src, int srcStep, float* srcDst, int srcDstStep, QoriRegionSize roi, Weight... weight)
{
    return accumulateImages<rule, false>(std::array{imageOf(src, srcStep, roi)}, {}, imageOf(srcDst, srcDstStep, roi),
                                         weight...);
}
template<auto rule, class T, class... Weight>
QorResult accumulate(const T* src, int srcStep, const uint8_t* mask, int maskStep, float* srcDst, int srcDstStep,
                     QoriRegionSize roi, Weight... weight)
{
    return accumulateImages<rule, true>(std::array{imageOf(src, srcStep, roi)}, imageOf(mask, maskStep, roi),
                                        imageOf(srcDst, srcDstStep, roi), weight...);
}
template<auto rule, class T>
QorResult accumulateBoth(const T* src1, int src1Step, const T* src2, int src2Step, float* srcDst, int srcDstStep,
                         QoriRegionSize roi)
{
    return accumulateImages<rule, false>(std::array{imageOf(src1, src1Step, roi), imageOf(src2, src2Step, roi)}, {},
                                         imageOf(srcDst, srcDstStep, roi));
}
template<auto rule, class T>
QorResult accumulateBoth(const T* src1, int src1Step, const T* src2, int src2Step, const uint8_t* mask, int maskStep,
                         float* srcDst, int srcDstStep, QoriRegionSize roi)
{
    return accumulateImages<rule, true>(std::array{imageOf(src1, src1Step, roi), imageOf(src2, src2Step, roi)},
                                        imageOf(mask, maskStep, roi), imageOf(srcDst, srcDstStep, roi));
}

// src2 takes the part of the old value and src1 that of the new one: with src1 20, src2 10 and
// alpha 0.25, dst becomes 12.5. Unlike the accumulating forms it has a target of its own.
QorResult weightedAverage(const float* src1, int src1Step, const float* src2, int src2Step, float* dst, int dstStep,
                          QoriRegionSize roi, float alpha)
{
    const std::array sources{imageOf(src1, src1Step, roi), imageOf(src2, src2Step, roi)};
    const Image<float> to = imageOf(dst, dstStep, roi);
    if (const QorResult fault = checkImages(sources[0], sources[1], to)) return fault;
    for (ptrdiff_t y = 0; y < to.height; ++y) {
        const float *s = sources[0].row(y), *old = sources[1].row(y);
        computeRow(to.row(y), 0, to.width, [=](auto at) { return addWeighted(at(old), at(s), alpha); });
    }
    return qorResultOk;
}

// ---- Motion history

template<class T>
void updateRows(const Image<const T> source, const Image<float> to, float timestamp, float limit)
{
    for (ptrdiff_t y = 0; y < to.height; ++y) {
        const T* moves = source.row(y);
        float* out = to.row(y);
        computeRow(out, 0, to.width, [=](auto at) {
            const auto old = at(out);
            using V = decltype(at(out));
            // Movement stamps the pixel; otherwise a stamp older than `limit` is cleared and the
            // rest kept. With timestamp 100 and duration 30 the limit is 70: 69 becomes 0, 70
            // stays. A NaN in the history compares as not less and stays, too.
            return choose(at(moves) != V(0.0f), V(timestamp), choose(old < V(limit), V(0.0f), old));
        });
    }
}

template<class T>
QorResult updateMotionHistory(const T* silhouette, int silhouetteStep, float* history, int historyStep,
                              QoriRegionSize roi, float timestamp, float duration)
{
    const auto source = imageOf(silhouette, silhouetteStep, roi);
    const Image<float> to = imageOf(history, historyStep, roi);
    if (const QorResult fault = checkImages(source, to)) return fault;
    // Checked after the images, whose faults thus go first. A duration of 0 is allowed and clears
    // whatever is older than the timestamp, unless the pixel moves.
    if (duration < 0) return qorResultValueOutOfRange;
    const float limit = timestamp - duration;                      // with a NaN, nothing is cleared
    runQuietly([&] { updateRows(source, to, timestamp, limit); }); // old values are compared under moving pixels, too
    return qorResultOk;
}

} // namespace

// The channel count appears in no parameter type of absDiff, so it cannot be deduced and is
// spelled out here.
ENTRY(qoriAbsDiff_8u_C1R, absDiff<uint8_t, 1>)
ENTRY(qoriAbsDiff_8u_C3R, absDiff<uint8_t, 3>)
ENTRY(qoriAbsDiff_16u_C1R, absDiff<uint16_t, 1>)
ENTRY(qoriAbsDiff_32f_C1R, absDiff<float, 1>)
ENTRY(qoriAbsDiffC_8u_C1R, absDiffC)
ENTRY(qoriAbsDiffC_16u_C1R, absDiffC)
ENTRY(qoriAbsDiffC_32f_C1R, absDiffC)

ENTRY(qoriAdd_8u32f_C1IR, accumulate<add>)
ENTRY(qoriAdd_16u32f_C1IR, accumulate<add>)
ENTRY(qoriAddSquare_8u32f_C1IR, accumulate<addSquare>)
ENTRY(qoriAddSquare_16u32f_C1IR, accumulate<addSquare>)
ENTRY(qoriAddSquare_32f_C1IR, accumulate<addSquare>)
ENTRY(qoriAddProduct_8u32f_C1IR, accumulateBoth<addProduct>)
ENTRY(qoriAddProduct_16u32f_C1IR, accumulateBoth<addProduct>)
ENTRY(qoriAddProduct_32f_C1IR, accumulateBoth<addProduct>)
ENTRY(qoriAddWeighted_8u32f_C1IR, accumulate<addWeighted>)
ENTRY(qoriAddWeighted_16u32f_C1IR, accumulate<addWeighted>)
ENTRY(qoriAddWeighted_32f_C1IR, accumulate<addWeighted>)

ENTRY(qoriAdd_8u32f_C1IMR, accumulate<add>)
ENTRY(qoriAdd_16u32f_C1IMR, accumulate<add>)
ENTRY(qoriAdd_32f_C1IMR, accumulate<add>)
ENTRY(qoriAddSquare_8u32f_C1IMR, accumulate<addSquareMasked>)
ENTRY(qoriAddSquare_16u32f_C1IMR, accumulate<addSquareMasked>)
ENTRY(qoriAddSquare_32f_C1IMR, accumulate<addSquareMasked>)
ENTRY(qoriAddProduct_8u32f_C1IMR, accumulateBoth<addProductMasked>)
ENTRY(qoriAddProduct_16u32f_C1IMR, accumulateBoth<addProductMasked>)
ENTRY(qoriAddProduct_32f_C1IMR, accumulateBoth<addProductMasked>)
ENTRY(qoriAddWeighted_8u32f_C1IMR, accumulate<addWeighted>)
ENTRY(qoriAddWeighted_16u32f_C1IMR, accumulate<addWeighted>)
ENTRY(qoriAddWeighted_32f_C1IMR, accumulate<addWeighted>)
ENTRY(qoriAddWeighted_32f_C1R, weightedAverage)

ENTRY(qoriUpdateMotionHistory_8u32f_C1IR, updateMotionHistory)
ENTRY(qoriUpdateMotionHistory_16u32f_C1IR, updateMotionHistory)
ENTRY(qoriUpdateMotionHistory_32f_C1IR, updateMotionHistory)

} // namespace qor::stats
