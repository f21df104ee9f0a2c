/*
 * Times distance transforms, from the chamfer ones with 3x3 and 5x5 masks to the exact one and
 * fast marching. Each case draws its mask while it is prepared, and the closure then transforms
 * that same mask again and again. The chamfer functions run with few and with many zeros, which
 * changes how far the distances reach.
 */
#include "support/bench.h"

#include <array>
#include <qorcv/distance.h>

using namespace bench;

// One pixel in `every` is zero, at random places.
static void scatter(const Picture<uint8_t>& image, uint32_t every)
{
    // The fixed start gives pictures of equal size the same zeros. The shift drops the generator's
    // lowest bits, which repeat after a few steps; the lowest one merely alternates.
    uint32_t state = 1;
    for (int y = 0; y < image.size.height; ++y)
        for (int x = 0; x < image.size.width; ++x)
            image.row(y)[x] = ((state = state * 1664525 + 1013904223) >> 8) % every ? 255 : 0;
}

void bench::cases()
{
    for (const uint32_t every : {3000, 30}) {
        const std::string zeros = ", one pixel in " + std::to_string(every) + " is zero";
        // The unnamed parameter only carries the type of the distances, as in uint8_t(), since a
        // template argument is awkward to give to a lambda. The weights are copied into the
        // closure, so the pointer passed on stays valid after `add` returns.
        auto add = [&]<class T, class Transform, class Weights>(const std::string& name, T, Transform transform,
                                                                Weights weights) {
            measure<uint8_t, T>(name + zeros, [=](auto src, auto dst) {
                scatter(src, every);
                return [=] { return transform(src.data, src.step, dst.data, dst.step, src.size, weights.data()); };
            });
        };
        // A 3x3 mask takes two weights, for a straight and a diagonal step; a 5x5 mask takes a
        // third for the knight's move. Their ratios approximate 1, 1.414 and 2.236: 7 / 5 is 1.4
        // and 11 / 5 is 2.2.
        add("qoriDistanceTransform_3x3_8u_C1R", uint8_t(), qoriDistanceTransform_3x3_8u_C1R, std::array{2, 3});
        add("qoriDistanceTransform_3x3_8u16u_C1R", uint16_t(), qoriDistanceTransform_3x3_8u16u_C1R, std::array{2, 3});
        add("qoriDistanceTransform_3x3_8u32f_C1R", float(), qoriDistanceTransform_3x3_8u32f_C1R,
            std::array{0.955f, 1.3693f});
        add("qoriDistanceTransform_5x5_8u_C1R", uint8_t(), qoriDistanceTransform_5x5_8u_C1R, std::array{5, 7, 11});
        add("qoriDistanceTransform_5x5_8u16u_C1R", uint16_t(), qoriDistanceTransform_5x5_8u16u_C1R,
            std::array{5, 7, 11});
        add("qoriDistanceTransform_5x5_8u32f_C1R", float(), qoriDistanceTransform_5x5_8u32f_C1R,
            std::array{1.0f, 1.4f, 2.1969f});
        measure<uint8_t, float>("qoriTrueDistanceTransform_8u32f_C1R" + zeros, [=](auto src, auto dst) {
            scatter(src, every);
            int32_t size = 0;
            // The exact transform works in a buffer that depends on the size, so this is asked for
            // before timing.
            qoriTrueDistanceTransformGetBufferSize_8u32f_C1R(src.size, &size);
            return [=, buffer = std::vector<uint8_t>(size)]() mutable {
                return qoriTrueDistanceTransform_8u32f_C1R(src.data, src.step, dst.data, dst.step, src.size,
                                                           buffer.data());
            };
        });
    }

    auto march = [](const std::string& name, float radius, auto mark) {
        measure<uint8_t, float>("qoriFastMarching_8u32f_C1R, " + name, [=](auto mask, auto dst) {
            mark(mask);
            int32_t size = 0;
            qoriFastMarchingGetBufferSize_8u32f_C1R(mask.size, &size);
            return [=, buffer = std::vector<uint8_t>(size)]() mutable {
                return qoriFastMarching_8u32f_C1R(mask.data, mask.step, dst.data, dst.step, mask.size, buffer.data(),
                                                  radius);
            };
        });
    };
    march("all inside", 0, [](auto mask) {
        for (int y = 0; y < mask.size.height; ++y) std::fill_n(mask.row(y), mask.size.width, 1);
    });
    auto squares = [](auto mask) {
        // On 1920x1080 pixels this makes 1920 / 240 = 8 squares across and 1080 / 216 = 5 down,
        // the forty of the name.
        for (int y = 0; y < mask.size.height; ++y)
            for (int x = 0; x < mask.size.width; ++x) mask.row(y)[x] = x % 240 < 40 && y % 216 < 40;
    };
    march("forty squares", 0, squares);
    // Same mask as before, so the difference in time is due to the radius alone.
    march("forty squares and a band", 5, squares);
}
