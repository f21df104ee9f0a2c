/*
 * Checks a 3x3 peak search against a slow reference that judges one pixel at a time. Random images
 * with stretches of zeros go through both, and the positions must agree in content, order and
 * count, even when the list has too little room. Further tests pin the reported buffer sizes and
 * the statuses given for wrong arguments. The reference computes in double, so differences between
 * extreme 32-bit integers or floats do not overflow.
 */
#include "qorcv/features.h"

#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

using namespace kit;

namespace {

// A positive pixel must be no lower than its neighbours, any other pixel no higher. Equal
// neighbours do not count against it, so two alike side by side can both be peaks. A zero passes
// only under a negative threshold and is then judged as a minimum.
template<class T>
bool isPeak(const TestImage<T>& image, int x, int y, T threshold, QoriNormCode norm)
{
    const double v = image.at(x, y);
    // Negated so that a NaN, as pixel or as threshold, is refused too.
    if (!(std::abs(v) > threshold)) return false;
    for (int j = -1; j <= 1; ++j)
        for (int i = -1; i <= 1; ++i) {
            if (norm == qoriNormL1 && i && j) continue;
            const double neighbour = image.at(x + i, y + j);
            // Differences up to the smallest normal float count as equal: 2e-39 beside 1e-39
            // leaves both as peaks. A NaN neighbour, or an equal infinity, compares false and is
            // passed over.
            if ((v > 0 ? neighbour - v : v - neighbour) > 0x1p-126) return false;
        }
    return true;
}

template<class T>
void checkPeaks(auto* findPeaks, const std::vector<T>& values, const std::vector<T>& thresholds)
{
    Random random(1);
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1})
        for (const T threshold : thresholds)
            for (const int inside : {0, 1, 7, 8, 9, 63, 64, 65, 200}) {
                const int band = random.value(1, 3), width = inside + 2 * band, height = random.value(0, 6) + 2 * band;
                SCOPED_TRACE(testing::Message() << "norm " << norm << ", threshold " << threshold << ", " << width
                                                << "x" << height << ", band " << band);
                const TestImage<T> image(width, height);
                for (int y = 0; y < height; ++y)
                    for (int x = 0; x < width; ++x) // with stretches of nothing
                        image.at(x, y) = (x / 70 + y) % 3 ? values[random.value<int>(0, values.size() - 1)] : 0;
                std::vector<int32_t> expected;
                for (int y = band; y < height - band; ++y)
                    for (int x = band; x < width - band; ++x)
                        if (isPeak(image, x, y, threshold, norm)) expected.insert(expected.end(), {x, y});

                const int32_t all = int32_t(expected.size() / 2);
                // First more room than peaks, then usually less: 10 peaks get room for 12 and for
                // 6. Adding 1 keeps the room above zero, which would be refused.
                for (const int32_t room : {all + 2, all / 2 + 1}) {
                    // One position more than the room stays at -1, which shows a write past the
                    // end.
                    std::vector<int32_t> found(2 * room + 2, -1), listed = found;
                    std::copy_n(expected.begin(), 2 * std::min(all, room), listed.begin());
                    int32_t count = -1;
                    uint8_t buffer[1];
                    const Traps traps;
                    ASSERT_EQ(findPeaks(image.data(), image.step(), image.size(), threshold, (QoriPos*)found.data(),
                                        room, &count, norm, band, buffer),
                              qorResultOk);
                    ASSERT_EQ(count, std::min(all, room));
                    ASSERT_EQ(found, listed);
                }
            }
}

TEST(Peaks, AreTheExtremaOfTheirNeighbourhoods)
{
    checkPeaks<int32_t>(qoriFindPeaks3x3_32s_C1R, {-3, -2, -1, 0, 1, 2, 3}, {-1, 0, 2});
    // The magnitude of INT32_MIN is 2147483648, so it alone exceeds the threshold INT32_MAX.
    checkPeaks<int32_t>(qoriFindPeaks3x3_32s_C1R, {INT32_MIN, -INT32_MAX, 0, 1, INT32_MAX - 1, INT32_MAX},
                        {INT32_MIN, INT32_MAX - 1, INT32_MAX});
    checkPeaks<float>(qoriFindPeaks3x3_32f_C1R, {-3, -2, -1, -0.0f, 0, 1, 2, 3}, {-0.5f, 0, 2, NAN});
    checkPeaks<float>(qoriFindPeaks3x3_32f_C1R, {NAN, NAN, INFINITY, -INFINITY, 3e38f, -3e38f, 1, 2, -1},
                      {-INFINITY, 0, 3e38f, INFINITY});
    checkPeaks<float>(qoriFindPeaks3x3_32f_C1R, {1e-39f, 2e-39f, -1e-39f, 0x1p-126f, 0x1p-125f, 0}, {-1, 0});
}

TEST(Peaks, ReportTheirSize)
{
    int32_t size = 0;
    for (const auto query : {qoriFindPeaks3x3GetBufferSize_32f_C1R, qoriFindPeaks3x3GetBufferSize_32s_C1R})
        for (const auto& [width, expected] : {std::pair{2, 160}, {3, 288}, {640, 20640}, {67108858, 2147483552}}) {
            EXPECT_EQ(query(width, &size), qorResultOk);
            EXPECT_EQ(size, expected);
        }
    EXPECT_EQ(qoriFindPeaks3x3GetBufferSize_32s_C1R(67108859, &size), qorResultSizeOver32Bit);
    EXPECT_EQ(qoriFindPeaks3x3GetBufferSize_32s_C1R(0, &size), qorResultBadSize);
    EXPECT_EQ(qoriFindPeaks3x3GetBufferSize_32s_C1R(0, nullptr), qorResultNullPointer);
}

TEST(Peaks, CheckInOrder)
{
    struct Arguments
    {
        uint8_t *src, *peaks = src, *count = src, *buffer = src; // they lead nowhere: nothing is written
        int32_t step = 64, room = 1, band = 2;
        // Twice the band in both directions, so no pixel is left to search and 3 is already too
        // small.
        QoriRegionSize roi = {4, 4};
        QoriNormCode norm = qoriNormInf;
    };
    auto call = [](const Arguments& a) {
        return qoriFindPeaks3x3_32f_C1R((float*)a.src, a.step, a.roi, 0, (QoriPos*)a.peaks, a.room, (int32_t*)a.count,
                                        a.norm, a.band, a.buffer);
    };
    const GuardedMemory nowhere(0);
    expectFaults<Arguments>({nowhere.end()}, call,
                            {{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.peaks = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.count = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
                             {qorResultBadSize, [](auto& a) { a.room = 0; }},
                             {qorResultBadSize, [](auto& a) { a.band = 0; }},
                             {qorResultBadSize, [](auto& a) { a.roi.width = 3; }},
                             {qorResultBadSize, [](auto& a) { a.roi.height = 3; }},
                             {qorResultStepTooSmall, [](auto& a) { a.step = 15; }},
                             {qorResultStepMisaligned, [](auto& a) { a.step = 18; }},
                             {qorResultBadArgument, [](auto& a) { a.norm = qoriNormL2; }}});
}

} // namespace
