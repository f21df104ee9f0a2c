/*
 * Checks the box mean against sums taken from a table of whole rectangles, which needs no sliding
 * window and so shares no rounding or carry-over with one. A local boxMean wraps the images and
 * allocates the work buffer for the call under test. Each case runs into a separate image first
 * and then in place, where the first result is the reference. Two further tests cover infinity and
 * the reported buffer sizes.
 */
#include "filters/box/box.h"

#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"

using namespace kit;
using namespace qor;
using namespace qor::filters::box;

// Allocates exactly the size that boxMeanBufferSize reports for this image and mask, so the tests
// also depend on that size being enough.
static void boxMean(const TestImage<float>& src, const TestImage<float>& dst, QoriRegionSize mask,
                    QoriBorderWord border, float value)
{
    const WorkBuffer buffer(size_t(boxMeanBufferSize(src.width, src.height, mask)));
    boxMean({src.data(), src.step(), src.width, src.height}, {dst.data(), dst.step(), dst.width, dst.height}, mask,
            Border(border), value, buffer.data());
}

// The sums of whole numbers are exact.
TEST(BoxMean, IsTheMeanOfItsWindow)
{
    const QoriRegionSize masks[] = {{1, 1}, {2, 2}, {3, 3}, {4, 7}, {15, 1}, {1, 6}, {15, 15}, {70, 3}};
    const QoriRegionSize sizes[] = {{2, 2}, {3, 9}, {16, 5}, {17, 700}, {250, 33}, {300, 4}, {300, 40}};
    for (const QoriRegionSize mask : masks)
        for (const QoriRegionSize size : sizes)
            for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x31, 0x53, 0x96}) {
                SCOPED_TRACE(testing::Message() << mask.width << "x" << mask.height << " in " << size.width << "x"
                                                << size.height << ", border " << std::hex << border);
                // Half the longer side covers both directions. An even mask reaches further to the
                // right: width 6 takes 2 pixels on the left and 3 on the right.
                const int reach = std::max(mask.width, mask.height) / 2;
                const float value = 300;
                const TestImage<float> src(size.width, size.height, 1, {.around = inMemory(border, reach)});
                const TestImage<float> dst(size.width, size.height, 1, {.upsideDown = true});
                Random random(7);
                // Fills the pixels around the image too, since some borders read them. The largest
                // sum, 15 * 15 * 300 = 67500 with the border value, is far below 2^24, so float
                // holds it exactly.
                for (int y = src.top(); y < src.bottom(); ++y)
                    for (int x = src.left(); x < src.right(); ++x) src.at(x, y) = float(random.value<int>(0, 255));
                boxMean(src, dst, mask, border, value);

                // Sums over all rectangles that begin at the window of the first pixel.
                const int left = (mask.width - 1) / 2, above = (mask.height - 1) / 2;
                // Row 0 and column 0 of the table stay zero, which spares the sums a special case
                // at the upper and left ends.
                const int columns = size.width + mask.width;
                std::vector<int> sums(columns * (size.height + mask.height));
                const Bordered pixel{src, border, &value};
                for (int y = 1; y < size.height + mask.height; ++y)
                    for (int x = 1; x < columns; ++x) {
                        // The sums to the left and above both contain the rectangle up to the
                        // diagonal neighbour, so that one is taken off once.
                        int* sum = &sums[y * columns + x];
                        *sum = int(pixel(x - 1 - left, y - 1 - above)) + sum[-1] + sum[-columns] - sum[-columns - 1];
                    }
                ASSERT_TRUE(samePixels(dst, [&](int x, int y, int) {
                    // For a 3 by 3 mask at pixel (0, 0) the four corners are columns 0 and 3 of
                    // table rows 0 and 3.
                    const int* upper = &sums[y * columns + x];
                    const int* lower = upper + mask.height * columns;
                    const int sum = lower[mask.width] - lower[0] - upper[mask.width] + upper[0];
                    // The sum is multiplied by the rounded reciprocal, which can differ in the
                    // last bit from dividing by the count.
                    return float(sum) * (1 / float(mask.width * mask.height));
                }));
                // This overwrites the source, so it has to come after the comparison with the
                // table.
                boxMean(src, src, mask, border, value);
                ASSERT_TRUE(samePixels(src, dst));
            }
}

TEST(BoxMean, KeepsInfinityWithinItsWindows)
{
    for (const int width : {20, 300}) {
        SCOPED_TRACE(testing::Message() << "width " << width);
        const TestImage<float> src(width, 20), dst(width, 20);
        Random(1).fill(src, 1, 1);
        // A running sum that adds infinity and later subtracts it becomes NaN and spoils the rest
        // of the row or column. Pixels more than two away in either direction must still be
        // exactly 1.
        const float infinity = src.at(9, 8) = std::numeric_limits<float>::infinity();
        boxMean(src, dst, {5, 5}, qoriEdgeReplicate, 0);
        EXPECT_TRUE(samePixels(
            dst, [&](int x, int y, int) { return std::abs(x - 9) <= 2 && std::abs(y - 8) <= 2 ? infinity : 1; }));
    }
}

TEST(BoxMean, ReportsTheSizeOfItsWorkBuffer)
{
    // Callers allocate by these numbers, so a change in the layout of the buffer has to show here.
    EXPECT_EQ(boxMeanBufferSize(640, 480, {5, 5}), 69600);
    EXPECT_EQ(boxMeanBufferSize(640, 480, {400, 5}), 4384900);
    EXPECT_EQ(boxMeanBufferSize<float>(9, 7, {5, 5}, 3), 5468);
    EXPECT_EQ(boxMeanBufferSize<uint8_t>(641, 480, {5, 5}), 58892);
    EXPECT_EQ(boxMeanBufferSize<uint8_t>(9, 7, {6, 5}, 4), 6432);
    EXPECT_EQ(boxMeanBufferSize<int16_t>(641, 480, {3, 3}), 34952);
    EXPECT_EQ(boxMeanBufferSize<int16_t>(641, 480, {3, 3}, 3), 99176);
    EXPECT_EQ(boxMeanBufferSize<uint16_t>(641, 480, {5, 5}), 68648);
    EXPECT_EQ(boxMeanBufferSize<uint16_t>(641, 480, {2, 4}), 43340);
}
