/*
 * Times geometric operations: copies at fractional positions, small windows around a point,
 * samples along a line, and the correction of lens distortion. Work on whole images goes through
 * the usual harness. A window or a line is too short for that, so many calls are timed together
 * and the result is given for a call or a sample. The templates are instantiated once for each
 * pixel type, with the functions that belong to it.
 */
#include "support/bench.h"

#include <qorcv/motion.h>
#include <random>

using namespace bench;

// Times `call(image, i)` for i from 0 up to `calls`. The column of ns a pixel then holds ns for each of `units`.
template<class T, class Call>
static void measureCalls(const std::string& name, int channels, int calls, int units, Call call)
{
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) mutable {
        const Noise<T> noise({.channels = channels});
        auto work = [&] {
            QorResult status = qorResultOk;
            // Combining the results with | keeps an error from any call visible, where an
            // assignment would keep only the last.
            for (int i = 0; i < calls; ++i) status |= call(noise.picture(), i);
            return status;
        };
        // A made-up image of `units` by 1 makes the harness divide by units: 10 lines of 1920
        // samples count as 19200 pixels.
        time(state, work, {.width = units, .height = 1}, noise.bytes());
    })->MinTime(0.1);
}

template<class In, class Out, class Copy, class Window, class... Scale>
static void copies(const std::string& types, Copy copy, Window window, Scale... scale)
{
    measure<In, Out>("qoriCopySubpix_" + types, [=](auto src, auto dst) {
        return copy(src.data, src.step, dst.data, dst.step, src.size, 0.3f, 0.6f, scale...);
    });
    // Only possible if both types are equal, as source and destination are then the same picture;
    // for others the call would not compile.
    if constexpr (std::is_same_v<In, Out>)
        measure<In>("qoriCopySubpix_" + types + ", in place", [=](auto image) {
            return copy(image.data, image.step, image.data, image.step, image.size, 0.3f, 0.6f);
        });

    constexpr int calls = 1000;
    for (const int n : {5, 11, 23})
        for (const float corner : {100, 0}) {
            // The default seed repeats the same centres for each window size. They are drawn
            // ahead, one for each call, to keep the generator out of the timing.
            std::minstd_rand random;
            std::uniform_real_distribution<float> fraction;
            std::vector<QoriPos32f> centres(calls);
            for (QoriPos32f& centre : centres) centre = {corner + fraction(random), corner + fraction(random)};
            const std::string name = "qoriCopySubpixIntersect_" + types + ", " + std::to_string(n)
                                     + (corner ? " inside" : " at a corner") + ", a call";
            // The closure owns the window's pixels, in packed rows of n * sizeof(Out) bytes, and
            // has to be mutable to write to them.
            measureCalls<In>(name, 1, calls, calls, [=, out = std::vector<Out>(n * n)](auto src, int i) mutable {
                QoriPos first, last;
                return window(src.data, src.step, src.size, out.data(), n * sizeof(Out), {n, n}, centres[i], &first,
                              &last, scale...);
            });
        }
}

template<class T, class Line, class Undistort>
static void lineAndLens(const std::string& type, int channels, Line line, Undistort undistort)
{
    measureCalls<T>("qoriSampleLine_" + type + ", a sample", channels, 10, 10 * 1920,
                    [=, out = std::vector<T>(1920 * channels)](auto src, int) mutable {
                        // From corner to corner of 1920x1080 the longer axis sets the number of
                        // samples, 1920, which is what `out` holds for each channel.
                        return line(src.data, src.step, src.size, out.data(), {0, 0}, {1919, 1079});
                    });

    const struct
    {
        const char* name;
        float focalLength, k1;
    } lenses[] = {{"barrel", 1500, -0.2f}, {"pincushion", 1500, 0.2f}, {"strong", 800, -0.45f}};
    for (const auto lens : lenses)
        measure<T, T>("qoriUndistortRadial_" + type + ", " + lens.name,
                      [=](auto src, auto dst) {
                          // The centre is the middle of 1920x1080, about 1101 pixels from a
                          // corner. In the usual model, 1 + k1 r^2 + k2 r^4 with r in focal
                          // lengths, the barrel lens scales the corner by about 0.91 and the
                          // strong one by 0.33, so the latter reads from a much smaller area.
                          return undistort(src.data, src.step, dst.data, dst.step, src.size, lens.focalLength,
                                           lens.focalLength, 960, 540, lens.k1, 0.05f, nullptr);
                      },
                      {.channels = channels});
}

void bench::cases()
{
    copies<uint8_t, uint8_t>("8u_C1R", qoriCopySubpix_8u_C1R, qoriCopySubpixIntersect_8u_C1R);
    copies<uint16_t, uint16_t>("16u_C1R", qoriCopySubpix_16u_C1R, qoriCopySubpixIntersect_16u_C1R);
    copies<float, float>("32f_C1R", qoriCopySubpix_32f_C1R, qoriCopySubpixIntersect_32f_C1R);
    copies<uint8_t, float>("8u32f_C1R", qoriCopySubpix_8u32f_C1R, qoriCopySubpixIntersect_8u32f_C1R);
    copies<uint16_t, float>("16u32f_C1R", qoriCopySubpix_16u32f_C1R, qoriCopySubpixIntersect_16u32f_C1R);
    // The -7 forms the `scale` pack and reaches both functions; for the other types the pack is
    // empty.
    copies<uint8_t, uint16_t>("8u16u_C1R_Sfs", qoriCopySubpix_8u16u_C1R_Sfs, qoriCopySubpixIntersect_8u16u_C1R_Sfs, -7);

    lineAndLens<uint8_t>("8u_C1R", 1, qoriSampleLine_8u_C1R, qoriUndistortRadial_8u_C1R);
    lineAndLens<uint8_t>("8u_C3R", 3, qoriSampleLine_8u_C3R, qoriUndistortRadial_8u_C3R);
    lineAndLens<uint16_t>("16u_C1R", 1, qoriSampleLine_16u_C1R, qoriUndistortRadial_16u_C1R);
    lineAndLens<uint16_t>("16u_C3R", 3, qoriSampleLine_16u_C3R, qoriUndistortRadial_16u_C3R);
    lineAndLens<float>("32f_C1R", 1, qoriSampleLine_32f_C1R, qoriUndistortRadial_32f_C1R);
    lineAndLens<float>("32f_C3R", 3, qoriSampleLine_32f_C3R, qoriUndistortRadial_32f_C3R);

    // With p = 0 the two tangential terms vanish; otherwise they are 0.01 and -0.01.
    for (const float p : {0.f, 0.01f})
        measure<float, float>(
            std::string("qoriCreateMapCameraUndistort_32f_C1R") + (p ? ", tangential" : ""), [=](auto xs, auto ys) {
                // Both pictures are outputs here, the x and the y coordinates of the map, so no
                // source is read.
                return qoriCreateMapCameraUndistort_32f_C1R(xs.data, xs.step, ys.data, ys.step, xs.size, 1500, 1500,
                                                            960, 540, -0.2f, 0.05f, p, -p, nullptr);
            });
}
