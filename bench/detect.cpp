/*
 * Times the parts of a Haar detector: integral images with and without squares, standard
 * deviations over a rectangle, and classifier stages. The small templates deduce pixel and table
 * types from the signature of the function they are given, so one call adds one benchmark. The
 * deviations and stages read the pictures as they come instead of tables built from an image.
 * Stages need more preparation: a random but repeatable classifier and a mask with a chosen share
 * of live candidates.
 */
#include "support/bench.h"

#include <qorcv/detect.h>
#include <random>

using namespace bench;

// The tables' extra rows and columns, and the corners beyond the region, lie in the images' margins.
#define NAMED(function) #function, function

template<class Pixel, class T>
static void integral(const char* name, QorResult (*function)(const Pixel*, int, T*, int, QoriRegionSize, T))
{
    measure<Pixel, T>(
        name, [=](auto src, auto dst) { return function(src.data, src.step, dst.data, dst.step, src.size, 0); });
}

template<class T, class Square>
static void withSquares(const char* name,
                        QorResult (*function)(const uint8_t*, int, T*, int, Square*, int, QoriRegionSize, T, Square))
{
    measure<uint8_t, T, Square>(name, [=](auto src, auto dst, auto sqr) {
        return function(src.data, src.step, dst.data, dst.step, sqr.data, sqr.step, src.size, 0, 0);
    });
}

template<class T, class Square, class Result, class... Factor>
static void deviation(const char* name, QorResult (*function)(const T*, int, const Square*, int, Result*, int,
                                                              QoriRegionSize, QoriRegion, Factor...))
{
    measure<T, Square, Result>(name, [=](auto src, auto sqr, auto dst) {
        // Factor is empty for functions without a scale factor. For the Sfs ones it holds one
        // type, whose value Factor() is 0.
        return function(src.data, src.step, sqr.data, sqr.step, dst.data, dst.step, dst.size, {0, 0, 24, 24},
                        Factor()...);
    });
}

// Ten classifiers of two rectangles and ten of three, spread over a window of 24x24.
template<class Value>
static std::vector<uint8_t> makeStage(bool tiltAThird)
{
    // The fixed seed yields the same stage for each benchmark, so that their times compare.
    std::minstd_rand random(1);
    std::vector<int32_t> counts;
    std::vector<uint8_t> tilted;
    std::vector<QoriRegion> rectangles;
    for (int i = 0; i < 20; ++i) {
        counts.push_back(2 + i % 2);
        // Takes classifiers 0, 3 and so on up to 18, seven of the 20.
        tilted.push_back(tiltAThird && i % 3 == 0);
        for (int k = 0; k < counts.back(); ++k) {
            const int width = 1 + random() % 11, height = 1 + random() % 11;
            // A tilted rectangle reaches `height` columns to the left of its corner and width +
            // height rows down. With both sides 11, x stays within 11 to 13 and y within 0 to 2,
            // which keeps it inside the 24x24 window. An upright one of that size may start
            // anywhere from 0 to 13. As no side exceeds 11, both divisors stay positive.
            const int left = tilted.back() ? height : 0, rows = tilted.back() ? width + height : height;
            rectangles.push_back(
                {left + int(random() % (25 - width - left)), int(random() % (25 - rows)), width, height});
        }
    }
    constexpr bool isFloat = std::is_same_v<Value, float>;
    int32_t size = 0;
    qoriHaarClassifierGetSize(isFloat ? qorPixel32f : qorPixel32s, {1, 1}, counts.data(), 20, &size);
    std::vector<uint8_t> block(size);
    const auto state = reinterpret_cast<QoriHaarStageState*>(block.data());
    // The same ones serve as four parameter arrays. They are as many as the rectangles, 10 * 2 +
    // 10 * 3 = 50, which is more than the 20 classifiers.
    const std::vector<Value> ones(rectangles.size(), 1);
    const Value* one = ones.data();
    // `one` has the type of Value, so the call for the other type would not compile and must be
    // discarded. Marking the tilted classifiers comes after this, as it changes the initialised
    // state.
    if constexpr (isFloat) qoriHaarClassifierInit_32f(state, rectangles.data(), one, one, one, one, counts.data(), 20);
    else qoriHaarClassifierInit_32s(state, rectangles.data(), one, one, one, one, counts.data(), 20);
    (isFloat ? qoriTiltHaarFeatures_32f : qoriTiltHaarFeatures_32s)(tilted.data(), 1, state);
    return block;
}

// All candidates survive, so that every run meets the same mask; a rejection costs no more.
template<class T, class Value, bool isMixed, class... Factor>
static void stage(const std::string& name, auto function, Factor... scaleFactor)
{
    for (const unsigned every : {1, 10, 100, 1000, 0}) {
        const std::string alive = every ? ", 1 in " + std::to_string(every) : ", none";
        measure<T, T, Value, uint8_t>(name + alive, [=](auto src, auto tilt, auto norm, auto mask) {
            std::minstd_rand random(1);
            int32_t count = 0;
            // Marks the live candidates and counts them in one go. If `every` is 1 the remainder
            // is always 0 and all live; if it is 0, the && stops before the division and none do.
            for (int y = 0; y < mask.size.height; ++y)
                for (int x = 0; x < mask.size.width; ++x) count += mask.row(y)[x] = every && random() % every == 0;
            // The closure owns the state's block and its own copy of `count`, which the function
            // gets by address. Since no candidate dies, mask and count still agree on the next
            // run.
            return [=, block = makeStage<Value>(isMixed)]() mutable {
                const auto state = reinterpret_cast<QoriHaarStageState*>(block.data());
                // The mixed functions take a second table right after the first. The pack adds its
                // pointer and step there, or nothing for the upright ones.
                auto apply = [&](auto... tilted) {
                    return function(src.data, src.step, tilted..., norm.data, norm.step, mask.data, mask.step,
                                    mask.size, &count, 0, state, scaleFactor...);
                };
                if constexpr (isMixed) return apply(tilt.data, tilt.step);
                else return apply();
            };
        });
    }
}

void bench::cases()
{
    // NAMED passes two arguments, the function's name as text and the function itself.
    integral(NAMED(qoriIntegral_8u32s_C1R));
    integral(NAMED(qoriIntegral_8u32f_C1R));
    measure<float, float>("qoriIntegral_32f_C1R", [](auto src, auto dst) {
        return qoriIntegral_32f_C1R(src.data, src.step, dst.data, dst.step, src.size);
    });
    withSquares(NAMED(qoriSqrIntegral_8u32s_C1R));
    withSquares(NAMED(qoriSqrIntegral_8u32s64f_C1R));
    withSquares(NAMED(qoriSqrIntegral_8u32f64f_C1R));
    integral(NAMED(qoriTiltedIntegral_8u32s_C1R));
    integral(NAMED(qoriTiltedIntegral_8u32f_C1R));
    withSquares(NAMED(qoriTiltedSqrIntegral_8u32s_C1R));
    withSquares(NAMED(qoriTiltedSqrIntegral_8u32s64f_C1R));
    withSquares(NAMED(qoriTiltedSqrIntegral_8u32f64f_C1R));

    deviation(NAMED(qoriRectStdDev_32s_C1RSfs));
    deviation(NAMED(qoriRectStdDev_32s32f_C1R));
    deviation(NAMED(qoriRectStdDev_32f_C1R));
    deviation(NAMED(qoriTiltedRectStdDev_32s_C1RSfs));
    deviation(NAMED(qoriTiltedRectStdDev_32s32f_C1R));
    deviation(NAMED(qoriTiltedRectStdDev_32f_C1R));

    stage<float, float, false>(NAMED(qoriApplyHaarClassifier_32f_C1R));
    stage<int32_t, float, false>(NAMED(qoriApplyHaarClassifier_32s32f_C1R));
    // The -1 ends up in `scaleFactor`, which stays empty for the functions without one.
    stage<int32_t, int32_t, false>(NAMED(qoriApplyHaarClassifier_32s_C1RSfs), -1);
    stage<float, float, true>(NAMED(qoriApplyMixedHaarClassifier_32f_C1R));
    stage<int32_t, float, true>(NAMED(qoriApplyMixedHaarClassifier_32s32f_C1R));
    stage<int32_t, int32_t, true>(NAMED(qoriApplyMixedHaarClassifier_32s_C1RSfs), -1);
}
