// A complete filter on the shared headers: a 3x3 window weighted 1 2 1 both ways, in place or not.

#include "filters/ring.h"
#include "border/border.h"
#include "frame/entry.h"
#include "frame/image.h"
#include "frame/sums.h"

#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"

// This C name is what the second test calls; ENTRY further down ties it to smooth<uint16_t, 1>.
// The two parameter lists have to stay the same.
extern "C" QorResult qoriSmooth_16u_C1R(const uint16_t* src, int srcStep, uint16_t* dst, int dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, uint16_t value, uint8_t* buffer);

namespace qor {

// Works in two passes. makeRow weighs a source row sideways into a row of floats in the ring, and
// writeRow weighs three such rows downwards into the destination. The buffer must hold three rows
// of floats; the tests add 3 bytes to that.
template<class T, int channels>
QorResult smooth(const T* src, int srcStep, T* dst, int dstStep, QoriRegionSize roi, QoriBorderWord border, T value,
                 uint8_t* buffer)
{
    if (!src || !dst || !buffer) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    // The smaller of the two steps stands for both. The size test has to come first, so that the
    // row length is computed from a positive width.
    if (std::min(srcStep, dstStep) < rowBytes<T>(roi.width, channels)) return qorResultStepTooSmall;
    if (srcStep % sizeof(T) || dstStep % sizeof(T)) return qorResultStepMisaligned;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;

    const Border edges(border);
    const Image<T> to{dst, dstStep, roi.width, roi.height, channels};
    const ptrdiff_t width = to.values();
    // The constant border value is repeated for each channel, since a pixel outside the image
    // needs all its channels.
    T patch[6 * channels], values[channels];
    std::fill_n(values, channels, value);
    const float* window[3];
    const Ring<float> ring{Workspace(buffer).take<float>(3 * width), width, 3, window};
    const WindowRows<T, channels> rows{
        {src, srcStep, roi.width, roi.height, channels}, edges.columns, values, 1, 1, patch};

    // Both passes share these weights, so a corner counts 0.25 * 0.25 = 1/16 and the middle 0.5 *
    // 0.5 = 4/16. They add up to 1, which keeps a flat area as it is.
    auto weigh = [k = std::array{0.25f, 0.5f, 0.25f}](auto x) { return fused<1, 0, 2>(k, x); };
    auto makeRow = [&](ptrdiff_t y, float* out) {
        // A row that lies wholly in the constant border needs no weighing: 0.25v + 0.5v + 0.25v is
        // v again.
        if (y == madeUp) std::fill_n(out, width, float(value));
        else RowOfSums(rows, y, out)(0, width, weigh);
    };
    // Row y is computed from ring rows, not from source pixels. That is what lets the destination
    // be the source: what the window needs from a row is in the ring before the row is
    // overwritten.
    auto writeRow = [&](ptrdiff_t y, const float* const* results) {
        computeRow(to.row(y), 0, width, [=, where = downColumns<3>(results)](auto at) {
            return weigh(Samples{at, where});
        });
    };
    filterRows(ring, roi.height, 1, edges.rows, makeRow, writeRow);
    return qorResultOk;
}

} // namespace qor

ENTRY(qoriSmooth_16u_C1R, qor::smooth<uint16_t, 1>)

using namespace kit;

// Compares smooth with a direct sum over the nine pixels, for widths from 1 up, so that images
// narrower or lower than the window are covered too.
template<class T, int channels>
static void checkSmooth()
{
    Random random(5);
    for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x31, 0x53, 0x96, 0x26})
        for (int width = 1; width <= 50; ++width)
            for (int height = 1; height <= 6; ++height) {
                SCOPED_TRACE(testing::Message() << "border " << std::hex << border << ", width " << std::dec << width
                                                << ", height " << height);
                TestImage<T> source(width, height, channels, {.around = inMemory(border, 1)});
                // Goes from top() to bottom() and left() to right(), not from 0, so that the
                // pixels asked for around the image get random values as well.
                for (int y = source.top(); y < source.bottom(); ++y)
                    for (int x = source.left() * channels; x < source.right() * channels; ++x)
                        source.row(y)[x] = T(random.value<int>(0, 255));
                const T value = 77;
                const T values[] = {value, value, value};
                const Bordered pixel{source, border, values};
                // Whole numbers up to 255: every order of additions is exact.
                auto expected = [&](int x, int y, int c) {
                    float sum = 0;
                    // The weights are 4 in the middle, 2 at the sides and 1 in the corners, 16 in
                    // all. The sum is at most 16 * 255 = 4080.
                    for (int j = -1; j <= 1; ++j)
                        for (int i = -1; i <= 1; ++i)
                            sum += (2 - abs(i)) * (2 - abs(j)) * float(pixel(x + i, y + j, c));
                    // Halves go to the even neighbour in the default rounding mode: a sum of 40
                    // gives 2.5 and so 2, a sum of 56 gives 3.5 and so 4.
                    return std::is_same_v<T, float> ? T(sum / 16) : T(std::nearbyint(sum / 16));
                };
                const WorkBuffer buffer(3 * width * channels * sizeof(float) + 3);
                auto smooth = [&](const TestImage<T>& to) {
                    return qor::smooth<T, channels>(source.data(), source.step(), to.data(), to.step(), source.size(),
                                                    border, value, buffer.data());
                };
                const TestImage<T> result(width, height, channels);
                ASSERT_EQ(smooth(result), 0);
                ASSERT_TRUE(samePixels(result, expected));
                // This has to come last, because it overwrites the source that the expected values
                // are computed from. The result checked just before serves as the reference
                // instead.
                if (border < 16) {
                    ASSERT_EQ(smooth(source), 0);
                    ASSERT_TRUE(samePixels(source, result));
                }
            }
}

TEST(Ring, FiltersEveryImageWithEveryBorderAndInPlace)
{
    checkSmooth<uint8_t, 1>();
    checkSmooth<uint16_t, 1>();
    checkSmooth<float, 1>();
    checkSmooth<uint8_t, 3>();
    checkSmooth<uint16_t, 3>();
    checkSmooth<float, 3>();
}

TEST(Ring, EntryJumpsToItsImplementation)
{
    // With one row and replicated edges the downward pass changes nothing. Sideways, (8 + 2 * 8 +
    // 16) / 4 = 10, (8 + 2 * 16 + 32) / 4 = 18 and (16 + 2 * 32 + 32) / 4 = 28.
    const uint16_t source[] = {8, 16, 32};
    uint16_t result[3] = {};
    const WorkBuffer buffer(3 * 3 * sizeof(float) + 3);
    EXPECT_EQ(qoriSmooth_16u_C1R(source, 6, result, 6, {3, 1}, qoriEdgeReplicate, 0, buffer.data()), 0);
    EXPECT_TRUE(sameValues(result, std::array<uint16_t, 3>{10, 18, 28}));
    // A row takes 3 * 2 = 6 bytes. A step of 5 is odd as well, but the length is tested before the
    // alignment.
    EXPECT_EQ(qoriSmooth_16u_C1R(source, 5, result, 6, {3, 1}, qoriEdgeReplicate, 0, buffer.data()),
              qorResultStepTooSmall);
}
