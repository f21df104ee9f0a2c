/*
 * Times the search for peaks among 3 by 3 neighbours, for float and int32_t pixels. The threshold
 * sets how much of the noise qualifies, and one case replaces the noise by a constant picture.
 */
#include "qorcv/features.h"

#include "support/bench.h"

// The noise goes from 0 to 255.
template<class T>
static void measurePeaks(const std::string& name, auto* findPeaks)
{
    auto measure = [&](const std::string& what, T threshold, bool plateau = false) {
        bench::measure<T>(name + ", " + what, [=](auto src) {
            // With a threshold of 0 each pixel of the constant 1 passes it, yet none stands above
            // its neighbours.
            for (int y = 0; plateau && y < src.size.height; ++y) std::fill_n(src.row(y), src.size.width, 1);
            int32_t bytes = 0;
            qoriFindPeaks3x3GetBufferSize_32f_C1R(src.size.width, &bytes);
            // One entry per pixel, so the list can hold whatever is found.
            const int32_t room = src.size.width * src.size.height;
            return [=, peaks = std::vector<QoriPos>(room), buffer = std::vector<uint8_t>(bytes)]() mutable {
                int32_t count = 0;
                return findPeaks(src.data, src.step, src.size, threshold, peaks.data(), room, &count, qoriNormInf, 1,
                                 buffer.data());
            };
        });
    };
    measure("none above the threshold", 255);
    // Of the values up to 255, just 255 itself lies above 254.
    measure("one in 256", 254);
    measure("noise", 0);
    measure("a plateau", 0, true);
}

void bench::cases()
{
    measurePeaks<float>("qoriFindPeaks3x3_32f_C1R", qoriFindPeaks3x3_32f_C1R);
    measurePeaks<int32_t>("qoriFindPeaks3x3_32s_C1R", qoriFindPeaks3x3_32s_C1R);
}
