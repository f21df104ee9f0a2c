/*
 * Times functions that reduce one or two images to a few numbers, that add an image to a float
 * one, or that write the difference of two. Each helper stands for one kind of signature: it takes
 * the function as a pointer, deduces the element and result types from it, and registers a closure
 * that passes on pointers, steps and size. Nothing needs preparing, so that closure is itself the
 * timed work, and the status it returns reaches the table if negative.
 */
#include "support/bench.h"

#include <qorcv/stats.h>

using Size = QoriRegionSize;

// A measure of one image under a mask that selects nearly everything; of one channel where there are three.
template<class T, class... Result>
static void image(const char* name, QorResult (*function)(const T*, int, const uint8_t*, int, Size, Result*...))
{
    // The mask is 8-bit noise, the top byte of a 32-bit state, so only about one value in 256 is
    // zero.
    bench::measure<T, uint8_t>(name, [=](auto src, auto mask) {
        // One slot for each output of the function, whatever their number and types. std::apply
        // unpacks them as references, whose addresses end the argument list.
        std::tuple<Result...> results;
        return std::apply(
            [&](auto&... r) { return function(src.data, src.step, mask.data, mask.step, src.size, &r...); }, results);
    });
}

template<class T>
static void difference(const char* name,
                       QorResult (*function)(const T*, int, const T*, int, const uint8_t*, int, Size, double*),
                       bench::Format format = {})
{
    auto measured = [=](auto a, auto b, auto mask) {
        double norm;
        return function(a.data, a.step, b.data, b.step, mask.data, mask.step, a.size, &norm);
    };
    // The mask counts as a third image, so for 8-bit pixels the memcpy beside it copies one and a
    // half images.
    bench::measure<T, T, uint8_t>(name, measured, format);
}

// The memcpy that it is compared with moves a three-channel mask.
template<class T, class... Result>
static void channel(const char* name, QorResult (*function)(const T*, int, const uint8_t*, int, Size, int, Result*...))
{
    auto measured = [=](auto src, auto mask) {
        std::tuple<Result...> results;
        return std::apply(
            [&](auto&... r) { return function(src.data, src.step, mask.data, mask.step, src.size, 2, &r...); },
            results);
    };
    // One format serves all images of a case, so the mask's rows are three channels wide in
    // memory, too, and mask.step is the step of those wider rows.
    bench::measure<T, uint8_t>(name, measured, {.channels = 3});
}

// The sum is not reset between runs: it starts as noise, and each run works on what the one before
// it left.
template<class T>
static void accumulation(const char* name, QorResult (*plain)(const T*, int, float*, int, Size),
                         QorResult (*masked)(const T*, int, const uint8_t*, int, float*, int, Size))
{
    // A null plain leaves just the masked case, so a function without an unmasked form can be
    // listed as well.
    if (plain)
        bench::measure<T, float>(
            name, [=](auto src, auto sum) { return plain(src.data, src.step, sum.data, sum.step, src.size); });
    bench::measure<T, uint8_t, float>(std::string(name) + ", masked", [=](auto src, auto mask, auto sum) {
        return masked(src.data, src.step, mask.data, mask.step, sum.data, sum.step, src.size);
    });
}

template<class T>
static void absoluteDifference(const char* name, QorResult (*function)(const T*, int, const T*, int, T*, int, Size))
{
    bench::measure<T, T, T>(name, [=](auto a, auto b, auto dst) {
        return function(a.data, a.step, b.data, b.step, dst.data, dst.step, a.size);
    });
}

void bench::cases()
{
    image("qoriNorm_Inf_8u_C1MR", qoriNorm_Inf_8u_C1MR);
    image("qoriNorm_L1_8u_C1MR", qoriNorm_L1_8u_C1MR);
    image("qoriNorm_L2_8u_C1MR", qoriNorm_L2_8u_C1MR);
    image("qoriMean_8u_C1MR", qoriMean_8u_C1MR);
    image("qoriMean_StdDev_8u_C1MR", qoriMean_StdDev_8u_C1MR);
    image("qoriMinMaxIndx_8u_C1MR", qoriMinMaxIndx_8u_C1MR);
    image("qoriNorm_L2_16u_C1MR", qoriNorm_L2_16u_C1MR);
    image("qoriMean_StdDev_16u_C1MR", qoriMean_StdDev_16u_C1MR);
    image("qoriMinMaxIndx_16u_C1MR", qoriMinMaxIndx_16u_C1MR);
    image("qoriNorm_Inf_32f_C1MR", qoriNorm_Inf_32f_C1MR);
    image("qoriNorm_L1_32f_C1MR", qoriNorm_L1_32f_C1MR);
    image("qoriNorm_L2_32f_C1MR", qoriNorm_L2_32f_C1MR);
    image("qoriMean_32f_C1MR", qoriMean_32f_C1MR);
    image("qoriMean_StdDev_32f_C1MR", qoriMean_StdDev_32f_C1MR);
    image("qoriMinMaxIndx_32f_C1MR", qoriMinMaxIndx_32f_C1MR);

    difference("qoriNormDiff_L1_8u_C1MR", qoriNormDiff_L1_8u_C1MR);
    difference("qoriNormRel_L2_8u_C1MR", qoriNormRel_L2_8u_C1MR);
    difference("qoriNormDiff_L2_32f_C1MR", qoriNormDiff_L2_32f_C1MR);
    difference("qoriNormRel_L2_32f_C1MR", qoriNormRel_L2_32f_C1MR);
    // The size goes into the name because the table has no column for it. Three images of 64x48
    // bytes make 9216, so a run repeats the call 1 + 100000 / 9216 = 11 times and reports the
    // average.
    difference("64x48, qoriNormDiff_L1_8u_C1MR", qoriNormDiff_L1_8u_C1MR, bench::small);

    channel("qoriNorm_L1_8u_C3CMR", qoriNorm_L1_8u_C3CMR);
    channel("qoriMean_StdDev_8u_C3CMR", qoriMean_StdDev_8u_C3CMR);
    channel("qoriMinMaxIndx_16u_C3CMR", qoriMinMaxIndx_16u_C3CMR);
    channel("qoriNorm_L1_32f_C3CMR", qoriNorm_L1_32f_C3CMR);
    channel("qoriMean_StdDev_32f_C3CMR", qoriMean_StdDev_32f_C3CMR);
    channel("qoriMinMaxIndx_32f_C3CMR", qoriMinMaxIndx_32f_C3CMR);

    accumulation("qoriAdd_8u32f_C1I", qoriAdd_8u32f_C1IR, qoriAdd_8u32f_C1IMR);
    accumulation("qoriAddSquare_32f_C1I", qoriAddSquare_32f_C1IR, qoriAddSquare_32f_C1IMR);

    absoluteDifference("qoriAbsDiff_8u_C1R", qoriAbsDiff_8u_C1R);
    absoluteDifference("qoriAbsDiff_16u_C1R", qoriAbsDiff_16u_C1R);
    absoluteDifference("qoriAbsDiff_32f_C1R", qoriAbsDiff_32f_C1R);
    // The destination is the first source, so each run after the first reads its predecessor's
    // output instead of fresh noise. measure needs no prefix here, as cases belongs to bench.
    measure<uint8_t, uint8_t>("qoriAbsDiff_8u_C1R, in place", [](auto a, auto b) {
        return qoriAbsDiff_8u_C1R(a.data, a.step, b.data, b.step, a.data, a.step, a.size);
    });
    measure<float, float>("qoriAbsDiff_32f_C1R, in place", [](auto a, auto b) {
        return qoriAbsDiff_32f_C1R(a.data, a.step, b.data, b.step, a.data, a.step, a.size);
    });
    // With a single image the memcpy copies half of it, 1,036,800 bytes.
    measure<uint8_t>("qoriAbsDiffC_8u_C1R, in place", [](auto image) {
        return qoriAbsDiffC_8u_C1R(image.data, image.step, image.data, image.step, image.size, 100);
    });
}
