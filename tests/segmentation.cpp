/*
 * Tests flood fills, the numbering of connected parts and the marking of speckles against a slow
 * but simple search. That search, connected, grows a set of pixels from a start by a joining rule,
 * and the tests paint or number its result to get the expected image. Random images come from
 * onRandomImages, which hands each one to a callback; forEachType does the same with the fill
 * functions of each pixel type. As most of the functions work in place, a copy of the image is
 * taken before the call and the search runs on that copy. Further tests compare fixed inputs with
 * written-out areas, error codes and buffer sizes.
 */
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <array>
#include <functional>
#include <vector>

#include <qorcv.h>

using namespace kit;

namespace {

// Whether a pixel joins from a neighbour that has joined.
template<class T>
using Joins = std::function<bool(const T* pixel, const T* neighbour)>;

// The pixels that are connected with a start, one after the other.
template<class T>
std::vector<QoriPos> connected(const TestImage<T>& image, QoriPos start, bool diagonal, const Joins<T>& joins)
{
    // The list is the result and the queue at once: the loop below reads it while it grows. The
    // start is in it without being asked whether it joins, so the result is never empty, even if
    // the start is a NaN.
    std::vector<QoriPos> found{start};
    std::vector<bool> seen(image.width * image.height);
    seen[start.y * image.width + start.x] = true;
    // An index is needed here, since push_back may move the elements and would invalidate
    // iterators.
    for (size_t i = 0; i < found.size(); ++i)
        for (int dy = -1; dy <= 1; ++dy)
            for (int dx = -1; dx <= 1; ++dx) {
                const int x = found[i].x + dx, y = found[i].y + dy;
                // The bounds have to be tested before seen and the pixels are accessed. The case
                // dx = dy = 0 needs no test of its own, as that pixel has been seen.
                if ((dx && dy && !diagonal) || x < 0 || x >= image.width || y < 0 || y >= image.height) continue;
                // A refused pixel is not marked as seen, because another neighbour may still let
                // it join. Gradients depend on this: a pixel of 110 may be too far from 100 but
                // near enough to 108.
                if (seen[y * image.width + x] || !joins(&image.at(x, y), &image.at(found[i].x, found[i].y))) continue;
                // Marked when it is found, not when its turn comes, so that no pixel enters the
                // list twice and the length of the list is the area.
                seen[y * image.width + x] = true;
                found.push_back({x, y});
            }
    return found;
}

// Put into the area before a call to tell whether the call wrote it. A real area is a count of
// pixels and cannot be negative.
constexpr double untouched = -77;

// What a fill must do with the pixels that it paints.
template<class T>
void expectPainted(const TestImage<T>& result, const TestImage<T>& source, const std::vector<QoriPos>& pixels,
                   const T* newVal, const QoriFillRegion& region)
{
    // Painting a copy of the whole source also checks that the pixels outside the filled part keep
    // their values.
    TestImage expected = source;
    // The bounds start out inverted, so that the first pixel sets all four. The list of pixels
    // must not be empty, which connected guarantees.
    int left = source.width, top = source.height, right = 0, bottom = 0;
    for (const auto [x, y] : pixels) {
        std::copy_n(newVal, source.channels, &expected.at(x, y));
        left = std::min(left, x), top = std::min(top, y), right = std::max(right, x), bottom = std::max(bottom, y);
    }
    EXPECT_TRUE(samePixels(result, expected));
    EXPECT_EQ(region.area, pixels.size());
    // The record has three values whatever the number of channels, and those beyond the channels
    // must be 0. The new value may be NaN in the gradient test, and a plain == would never accept
    // that.
    for (int c = 0; c < 3; ++c) EXPECT_TRUE(same(region.value[c], c < source.channels ? double(newVal[c]) : 0.0));
    // Right and bottom are the last pixels inside, hence the + 1: columns 3 to 5 give a width of
    // 3.
    EXPECT_EQ((std::array{region.bounds.x, region.bounds.y, region.bounds.width, region.bounds.height}),
              (std::array{left, top, right - left + 1, bottom - top + 1}));
}

// A value as the functions for one channel and for three take it.
template<class T>
struct Given
{
    // The parameter type of the called function picks one of the two conversions, so a single call
    // in a test fits both signatures. Only the pointer is kept; the array has to outlive the call.
    const T* values;
    operator T() const { return *values; }
    operator const T*() const { return values; }
};

template<class T, int channels>
using Value = std::conditional_t<channels == 1, T, const T*>;
// These are function types, not pointers; Fills adds the pointer. The parameters must match the
// library's declarations exactly, or the tables in forEachType do not compile.
template<class T, int channels>
using FillEqual = QorResult(T*, int32_t, QoriRegionSize, QoriPos, Value<T, channels>, QoriFillRegion*, uint8_t*);
// The three values are the new value, the tolerance downwards and the tolerance upwards, in this
// order.
template<class T, int channels>
using FillBand = QorResult(T*, int32_t, QoriRegionSize, QoriPos, Value<T, channels>, Value<T, channels>,
                           Value<T, channels>, QoriFillRegion*, uint8_t*);

// The fills of one pixel type, with 4 and with 8 neighbours.
template<class T, int channels>
struct Fills
{
    const char* name;
    // Indexed with the flag diagonal: false takes the function for 4 neighbours, true the one for
    // 8.
    FillEqual<T, channels>* equal[2];
    // Null where a pixel type has no such fill. Tests that use range or gradient must look at the
    // first entry before they call.
    FillBand<T, channels>* range[2];
    FillBand<T, channels>* gradient[2];
};

// Each call passes a different type, so work has to be a generic lambda that deduces T and
// channels from its argument.
template<class Work>
void forEachType(Work work)
{
    work(Fills<uint8_t, 1>{"8u_C1",
                           {qoriFloodFill_4Con_8u_C1IR, qoriFloodFill_8Con_8u_C1IR},
                           {qoriFloodFill_Range4Con_8u_C1IR, qoriFloodFill_Range8Con_8u_C1IR},
                           {qoriFloodFill_Grad4Con_8u_C1IR, qoriFloodFill_Grad8Con_8u_C1IR}});
    work(Fills<uint16_t, 1>{"16u_C1",
                            {qoriFloodFill_4Con_16u_C1IR, qoriFloodFill_8Con_16u_C1IR},
                            {qoriFloodFill_Range4Con_16u_C1IR, qoriFloodFill_Range8Con_16u_C1IR},
                            {qoriFloodFill_Grad4Con_16u_C1IR, qoriFloodFill_Grad8Con_16u_C1IR}});
    // The empty braces leave the range and gradient pointers null, and the tests for those two
    // skip this type.
    work(Fills<int32_t, 1>{"32s_C1", {qoriFloodFill_4Con_32s_C1IR, qoriFloodFill_8Con_32s_C1IR}, {}, {}});
    work(Fills<float, 1>{"32f_C1",
                         {qoriFloodFill_4Con_32f_C1IR, qoriFloodFill_8Con_32f_C1IR},
                         {qoriFloodFill_Range4Con_32f_C1IR, qoriFloodFill_Range8Con_32f_C1IR},
                         {qoriFloodFill_Grad4Con_32f_C1IR, qoriFloodFill_Grad8Con_32f_C1IR}});
    work(Fills<uint8_t, 3>{"8u_C3",
                           {qoriFloodFill_4Con_8u_C3IR, qoriFloodFill_8Con_8u_C3IR},
                           {qoriFloodFill_Range4Con_8u_C3IR, qoriFloodFill_Range8Con_8u_C3IR},
                           {qoriFloodFill_Grad4Con_8u_C3IR, qoriFloodFill_Grad8Con_8u_C3IR}});
    work(Fills<uint16_t, 3>{"16u_C3",
                            {qoriFloodFill_4Con_16u_C3IR, qoriFloodFill_8Con_16u_C3IR},
                            {qoriFloodFill_Range4Con_16u_C3IR, qoriFloodFill_Range8Con_16u_C3IR},
                            {qoriFloodFill_Grad4Con_16u_C3IR, qoriFloodFill_Grad8Con_16u_C3IR}});
    work(Fills<float, 3>{"32f_C3",
                         {qoriFloodFill_4Con_32f_C3IR, qoriFloodFill_8Con_32f_C3IR},
                         {qoriFloodFill_Range4Con_32f_C3IR, qoriFloodFill_Range8Con_32f_C3IR},
                         {qoriFloodFill_Grad4Con_32f_C3IR, qoriFloodFill_Grad8Con_32f_C3IR}});
}

// If the query fails, the failure is recorded and the size remains 0.
int32_t fillBuffer(QoriRegionSize roi)
{
    int32_t size = 0;
    EXPECT_EQ(qoriFloodFillGetSize(roi, &size), qorResultOk);
    return size;
}
// Gradient fills have a size query of their own, and it asks for more: 5224708 bytes against
// 1843232 for 640 x 480 pixels. The two must not be mixed up.
int32_t gradientBuffer(QoriRegionSize roi)
{
    int32_t size = 0;
    EXPECT_EQ(qoriFloodFillGetSize_Grad(roi, &size), qorResultOk);
    return size;
}

// Random images, tall, wide and small, wild and calm, for both neighbourhoods: run(image, seed, diagonal, random).
template<class T, int channels, class Run>
void onRandomImages(const char* name, int grays, Run run)
{
    // The seed is fixed, so a given number of image in the trace means the same image in the next
    // run, as long as the callback draws its numbers in the same order.
    Random random(11);
    for (int n = 0; n < 400; ++n) {
        // Two of eight images are calm, one with an even and one with an odd number, so that both
        // neighbourhoods get some.
        const bool calm = n % 8 < 2;
        // Every fourth image is 20 or more pixels wide, and every third is at most 4 high.
        const int width = n % 4 ? random.value(1, 20) : random.value(20, 200), height = random.value(1, n % 3 ? 20 : 4);
        const bool diagonal = n % 2;
        SCOPED_TRACE(testing::Message() << name << ", " << width << "x" << height << ", diagonal " << diagonal
                                        << ", image " << n);
        TestImage<T> image(width, height, channels);
        // Values run from 100 to 99 + grays. In a calm image about 50 of 51 are exactly 100, which
        // gives large connected parts with a few holes.
        for (int y = 0; y < height; ++y)
            for (int i = 0; i < width * channels; ++i)
                image.row(y)[i] = T(100 + (calm && random.value(0, 50) ? 0 : random.value(0, grays - 1)));
        // Braces evaluate from left to right, so x is drawn before y with every compiler.
        run(image, QoriPos{random.value(0, width - 1), random.value(0, height - 1)}, diagonal, random);
        // An ASSERT in the callback leaves only the callback, so the loop has to ask for itself.
        // Failures of an earlier pixel type in the same test count too: later types then stop
        // after their first image.
        if (testing::Test::HasFailure()) return;
    }
}

// From one pixel to another. Between equal infinities, too, it is 0.
double riseOf(double from, double to) { return from == to ? 0 : to - from; }

// Turns 101 into infinity and 102 into minus infinity, so it has an effect only where the image
// has those grays. The image is const, but its pixels can still be written through row.
void giveInfinities(const TestImage<float>& image)
{
    for (int y = 0; y < image.height; ++y)
        for (int i = 0; i < image.width * image.channels; ++i) {
            float& value = image.row(y)[i];
            // Both cases are decided from the old value in one expression; two assignments in a
            // row would have to take care not to test a changed value.
            if (value == 101 || value == 102) value = value == 101 ? INFINITY : -INFINITY;
        }
}

} // namespace

TEST(FloodFill, PaintsWhatEqualsTheSeed)
{
    forEachType([]<class T, int channels>(const Fills<T, channels>& fills) {
        // One channel gets the values 100 and 101. Three channels start out all at 100, because
        // with two random grays in each, only one pixel in eight would match the seed.
        onRandomImages<T, channels>(
            fills.name, channels == 1 ? 2 : 1, [&](auto& image, auto seed, bool diagonal, auto& random) {
                if (channels == 3) // a third of the pixels differ in one channel
                    for (int y = 0; y < image.height; ++y)
                        for (int x = 0; x < image.width; ++x)
                            if (!random.value(0, 2)) image.at(x, y, random.value(0, 2)) = 101;
                // The range includes 100 and 101, so at times the new value is the seed's own and
                // the branch for nothing to do is reached.
                const T newVal[] = {T(random.value(99, 102)), 100, 100};
                const TestImage source = image;
                // Must point into the copy: the fill overwrites the seed in the image itself.
                const T* value = &source.at(seed.x, seed.y);
                const WorkBuffer buffer(fillBuffer(image.size()), random.value(0, 7));
                QoriFillRegion region{untouched, {}, {}};
                ASSERT_EQ(fills.equal[diagonal](image.data(), image.step(), image.size(), seed, Given<T>{newVal},
                                                &region, buffer.data()),
                          qorResultOk);
                // If all channels of the seed have the new value already, the call succeeds but
                // writes neither pixels nor the record. The area set beforehand shows that.
                if (std::equal(newVal, newVal + channels, value)) { // nothing to do
                    EXPECT_EQ(region.area, untouched);
                    EXPECT_TRUE(samePixels(image, source));
                    return;
                }
                // Compares with the seed and ignores the neighbour, so the order of the search
                // does not matter.
                const auto equal = [=](const T* pixel, const T*) { return std::equal(pixel, pixel + channels, value); };
                expectPainted(image, source, connected<T>(source, seed, diagonal, equal), newVal, region);
            });
    });
}

TEST(FloodFill, PaintsWhatLiesInARangeAroundTheSeed)
{
    forEachType([]<class T, int channels>(const Fills<T, channels>& fills) {
        // There are no range fills for 32-bit integers.
        if (!fills.range[0]) return;
        onRandomImages<T, channels>(fills.name, 10, [&](auto& image, auto seed, bool diagonal, auto& random) {
            // A new value that lies in the range itself is no reason to go on for ever.
            const T newVal[] = {T(random.value(95, 115)), 104, 105};
            // The third channel has an upper tolerance of 200, so for 8 bits the limit is at least
            // 100 + 200 = 300 and beyond the type. Wrapped round to 44 it would shut out the seed
            // itself.
            const T low[] = {T(random.value(0, 5)), T(random.value(0, 9)), 7}, up[] = {T(random.value(0, 5)), 8, 200};
            const TestImage source = image;
            const T* value = &source.at(seed.x, seed.y);
            const WorkBuffer buffer(fillBuffer(image.size()), random.value(0, 7));
            QoriFillRegion region;
            ASSERT_EQ(fills.range[diagonal](image.data(), image.step(), image.size(), seed, Given<T>{newVal},
                                            Given<T>{low}, Given<T>{up}, &region, buffer.data()),
                      qorResultOk);
            // The limits are fixed by the seed's value in the copy. The sums are not computed in T
            // for small integers but in int, so 100 + 200 stays 300 here.
            const auto inside = [=](const T* pixel, const T*) {
                bool all = true;
                for (int c = 0; c < channels; ++c) all &= pixel[c] >= value[c] - low[c] && pixel[c] <= value[c] + up[c];
                return all;
            };
            expectPainted(image, source, connected<T>(source, seed, diagonal, inside), newVal, region);
        });
    });
}

TEST(FloodFill, FollowsAGradient)
{
    forEachType([]<class T, int channels>(const Fills<T, channels>& fills) {
        if (!fills.gradient[0]) return;
        onRandomImages<T, channels>(fills.name, 20, [&](auto& image, auto seed, bool diagonal, auto& random) {
            // Not const, unlike in the range test, because floats get special values below.
            T newVal[] = {T(random.value(100, 120)), 104, 105};
            T low[] = {T(random.value(0, 5)), T(random.value(0, 40)), 15}, up[] = {T(random.value(0, 9)), 15, 200};
            // Decided at compile time, since giveInfinities takes float images only. Each special
            // value comes in about one image of four. An infinite tolerance admits any step in its
            // direction, and a NaN as new value must be painted like any other.
            if constexpr (std::is_floating_point_v<T>) {
                giveInfinities(image);
                if (random.value(0, 3) == 0) newVal[0] = NAN;
                if (random.value(0, 3) == 0) low[0] = INFINITY;
                if (random.value(0, 3) == 0) up[0] = INFINITY;
            }
            const TestImage source = image;
            const WorkBuffer buffer(gradientBuffer(image.size()), random.value(0, 7));
            QoriFillRegion region;
            {
                // The block ends the life of the traps right after the call, so that the search
                // and the comparison run without them.
                const Traps traps;
                ASSERT_EQ(fills.gradient[diagonal](image.data(), image.step(), image.size(), seed, Given<T>{newVal},
                                                   Given<T>{low}, Given<T>{up}, &region, buffer.data()),
                          qorResultOk);
            }
            // The step is taken from the joined pixel to the new one, and falling and rising have
            // separate limits. With low = 5 and up = 9, 108 joins from 100, but 100 does not join
            // from 108. Swapping the two arguments would therefore change the result.
            const auto near = [&](const T* pixel, const T* neighbour) {
                bool all = true;
                for (int c = 0; c < channels; ++c) {
                    const double rise = riseOf(neighbour[c], pixel[c]);
                    all &= -rise <= low[c] && rise <= up[c];
                }
                return all;
            };
            expectPainted(image, source, connected<T>(source, seed, diagonal, near), newVal, region);
        });
    });
}

// Checkerboards and combs have the most runs for their size.
TEST(FloodFill, StaysInsideItsBufferWhateverTheShape)
{
    // True stands for 99, false for 4. The shapes are a checkerboard, a comb with upright teeth,
    // one with level teeth, columns that are linked in rows 1, 5, 9 and so on, and an even area.
    bool (*const shapes[])(int, int) = {
        [](int x, int y) { return (x + y) % 2 == 0; },
        [](int x, int y) { return x % 2 && y; },
        [](int x, int y) { return y % 2 && x; },
        [](int x, int y) { return x % 2 && y % 4 != 1; },
        [](int, int) { return false; },
    };
    // Takes the sizes 1 to 9 and then 9 + 31 = 40; the next step leads to 71 and ends the loop.
    // The height does the same.
    for (int width = 1; width <= 40; width += width < 9 ? 1 : 31)
        for (int height = 1; height <= 40; height += height < 9 ? 1 : 31)
            for (const auto shape : shapes)
                for (const uint8_t newVal : {20, 5}) { // 5 lies in the range that is filled
                    SCOPED_TRACE(testing::Message() << width << "x" << height << ", new value " << +newVal);
                    TestImage<uint8_t> image(width, height);
                    for (int y = 0; y < height; ++y)
                        for (int x = 0; x < width; ++x) image.at(x, y) = shape(x, y) ? 99 : 4;
                    const TestImage source = image;
                    const QoriPos seed{width / 2, height / 2};
                    // Kept as a number before the fill, to compare the pixels of the copy with it.
                    const int value = source.at(seed.x, seed.y);
                    const WorkBuffer buffer(height > 1 ? fillBuffer(image.size()) : 0, 1); // a single row needs none
                    QoriFillRegion region;
                    // With tolerances of 1 the range is 3 to 5 or 98 to 100, depending on the
                    // seed.
                    ASSERT_EQ(qoriFloodFill_Range8Con_8u_C1IR(image.data(), image.step(), image.size(), seed, newVal, 1,
                                                              1, &region, buffer.data()),
                              qorResultOk);
                    // The copy holds nothing but 4 and 99, so lying in the range is the same as
                    // being equal to the seed. The search takes diagonal neighbours because the
                    // function does.
                    const auto equal = [=](const uint8_t* pixel, const uint8_t*) { return *pixel == value; };
                    expectPainted(image, source, connected<uint8_t>(source, seed, true, equal), &newVal, region);
                }
}

TEST(FloodFill, ZerosAreEqualAndNaNStopsAllButTheFirstRunOfAGradient)
{
    const float nan = std::numeric_limits<float>::quiet_NaN();
    constexpr int width = 12;
    using Row = std::array<float, width>;
    // Shared by the three lambdas below. Only the first one resets the area before its call.
    QoriFillRegion region;
    uint8_t buffer[2048];
    // The row is passed by value, so each call paints a copy of its own. Elements that are not
    // listed are 0.
    auto equal = [&](Row row, int seed, float newVal) {
        region.area = untouched;
        const Traps traps;
        qoriFloodFill_4Con_32f_C1IR(row.data(), sizeof row, {width, 1}, {seed, 0}, newVal, &region, buffer);
        return region.area;
    };
    // A NaN equals nothing, not even the other NaN beside it, but the seed is painted all the
    // same.
    EXPECT_EQ(equal({1, nan, nan, 1}, 1, 5), 1);            // the seed alone
    EXPECT_EQ(equal({1, 0.0f, -0.0f, 0.0f, 1}, 1, nan), 3); // zeros are equal
    // The seed is -0 and the new value 0. They count as equal, so there is nothing to do and the
    // area stays as it was set.
    EXPECT_EQ(equal({-0.0f, 0.0f}, 0, 0.0f), untouched);

    auto range = [&](Row row, int seed, float low, float up) {
        const Traps traps;
        qoriFloodFill_Range4Con_32f_C1IR(row.data(), sizeof row, {width, 1}, {seed, 0}, 9, low, up, &region, buffer);
        return region.area;
    };
    EXPECT_EQ(range({1, nan, nan, 1}, 1, 5, 5), 1);
    // A lower tolerance of -1 moves the lower limit up: 3 + 1 = 4 to 3 + 1 = 4. The seed is
    // painted without being tested, the 4 after it joins, and the 5 and the other 3s do not.
    EXPECT_EQ(range({3, 3, 3, 4, 5, 3}, 2, -1, 1), 2); // the seed does not lie in its own range, but the 4 does

    // Two rows: a NaN joins the run of the seed, and so does the pixel behind it, but from there no other row is
    // reached.
    auto gradient = [&](int seed, float low, float up) {
        std::array<Row, 2> rows{
            {{1, 1, nan, 50, 50, 90, 1, 1, 1, 1, 1, 1}, {1, nan, nan, 50, 80, 90, 2, 2, 2, 2, 2, 2}}};
        qoriFloodFill_Grad4Con_32f_C1IR(rows[0].data(), sizeof rows[0], {width, 2}, {seed, 0}, 9, low, up, &region,
                                        buffer);
        return region.area;
    };
    // The first row gives 1, 1, NaN, 50, 50 and stops at the 90. The second gives the 1 below the
    // first pixel and the 50 below the first 50; there a NaN ends the run.
    EXPECT_EQ(gradient(0, 0, 0), 5 + 2);
    // A NaN as either tolerance lets in the whole row of the seed, 12 pixels, whatever the other
    // tolerance is, and nothing of the second row.
    for (const float other : {1.0f, INFINITY}) {
        EXPECT_EQ(gradient(0, nan, other), width); // the row of the seed
        EXPECT_EQ(gradient(0, other, nan), width);
    }
    // This has to follow the loop: the area is still the 12 that the last call there left, as this
    // lambda does not reset it.
    EXPECT_EQ(gradient(0, -1, 1), width); // refused: the record is as before
}

TEST(FloodFill, RefusesWhatItCannotWorkOn)
{
    uint16_t image[64] = {};
    uint8_t buffer[512];
    const uint16_t three[3] = {};
    QoriFillRegion region;
    // Three channels of 16 bits make 6 bytes a pixel, so a row of 4 pixels needs a step of 24.
    auto fill = [&](uint16_t* pixels, int step, QoriRegionSize roi, QoriPos seed, const uint16_t* low) {
        return qoriFloodFill_Range4Con_16u_C3IR(pixels, step, roi, seed, three, low, three, &region, buffer);
    };
    // Most of these calls have more than one bad argument, which pins down the order of the tests:
    // pointers, size, length of the step, its alignment, then the seed.
    EXPECT_EQ(fill(nullptr, 0, {0, 0}, {9, 9}, three), qorResultNullPointer);
    EXPECT_EQ(fill(image, 0, {0, 0}, {9, 9}, nullptr), qorResultNullPointer);
    EXPECT_EQ(fill(image, 0, {4, 0}, {9, 9}, three), qorResultBadSize);
    EXPECT_EQ(fill(image, 23, {4, 2}, {9, 9}, three), qorResultStepTooSmall);
    EXPECT_EQ(fill(image, 24, {178956971, 2}, {9, 9}, three), qorResultStepTooSmall); // times 24 wraps to 8
    // 25 bytes are enough for the row but not a multiple of 2.
    EXPECT_EQ(fill(image, 25, {4, 2}, {9, 9}, three), qorResultStepMisaligned);
    // The seed is just outside: x = 4 is one past the last column, and in the next call y is one
    // above the first row.
    EXPECT_EQ(fill(image, 24, {4, 2}, {4, 1}, three), qorResultValueOutOfRange);
    EXPECT_EQ(fill(image, 24, {4, 2}, {3, -1}, three), qorResultValueOutOfRange);

    // Only the last channel is negative, so all three have to be tested. Gradient fills refuse a
    // negative tolerance, while a range fill accepts one, as shown above.
    const float tolerances[] = {0, 0, -1};
    float floats[3] = {};
    EXPECT_EQ(qoriFloodFill_Grad8Con_32f_C3IR(floats, 12, {1, 1}, {0, 0}, floats, floats, tolerances, &region, buffer),
              qorResultValueOutOfRange);
}

// 1, 2, 3, ... for the connected pixels that are not 0, in the order of their first pixels.
template<class T>
static std::vector<int> numberedParts(const TestImage<T>& image, bool diagonal)
{
    // 0 means not numbered yet and also remains for the pixels that are 0.
    std::vector<int> numbers(image.width * image.height);
    int count = 0;
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) {
            // The first pixel of a part in reading order numbers the whole part at once. Later
            // pixels of it are skipped here, which gives the order of the numbers.
            if (!image.at(x, y) || numbers[y * image.width + x]) continue;
            ++count;
            const auto part =
                connected<T>(image, {x, y}, diagonal, [](const T* pixel, const T*) { return *pixel != 0; });
            for (const auto at : part) numbers[at.y * image.width + at.x] = count;
        }
    return numbers;
}

// Label is called with the image and the remaining arguments and returns the image with the
// labels. This hides whether the function works in place or writes to a second image.
template<class T, class Label>
static void checkLabels(const char* name, Label label, QorResult (*bufferSize)(QoriRegionSize, int32_t*))
{
    for (const int zeros : {1, 2, 5}) // of ten pixels
        onRandomImages<T, 1>(name, 10, [&](auto& image, auto, bool diagonal, auto& random) {
            // The values 100 to 109 are moved down and cut off at 0, so that as many of ten grays
            // become 0 as the loop says. For 2, 100 and 101 give 0, and 102 gives 1.
            for (int y = 0; y < image.height; ++y)
                for (int x = 0; x < image.width; ++x) image.at(x, y) = std::max(image.at(x, y) - 99 - zeros, 0);
            // The range holds 1 to 21 labels, often fewer than there are parts, so that labels
            // have to be used again.
            const int minLabel = random.value(1, 3), maxLabel = minLabel + random.value(0, 20);
            // Has to be done before the call, since labelling in place destroys the image.
            const std::vector<int> numbers = numberedParts(image, diagonal);
            // The count starts at -1, so that a missing result differs from 0 for an image without
            // parts.
            int32_t size = 0, count = -1;
            ASSERT_EQ(bufferSize(image.size(), &size), qorResultOk);
            const WorkBuffer buffer(size, random.value(0, 7));
            // The maximum norm stands for 8 neighbours, the L1 norm for 4.
            const auto result =
                label(image, minLabel, maxLabel, diagonal ? qoriNormInf : qoriNormL1, &count, buffer.data());
            // The count is that of the parts, not the highest label, and goes on when the labels
            // start again.
            EXPECT_EQ(count, *std::max_element(numbers.begin(), numbers.end()));
            EXPECT_TRUE(samePixels(result, [&](int x, int y, int) {
                const int number = numbers[y * image.width + x];
                // Labels start again after the highest one: with 2 to 4, the parts 1, 2, 3, 4 get
                // 2, 3, 4, 2.
                return number ? minLabel + (number - 1) % (maxLabel - minLabel + 1) : 0;
            }));
        });
}

TEST(LabelMarkers, NumbersTheConnectedParts)
{
    // Makes a function that works in place look like one that returns its result.
    auto inPlace = [](auto function) {
        return [=](const auto& image, auto... arguments) {
            EXPECT_EQ(function(image.data(), image.step(), image.size(), arguments...), qorResultOk);
            return image;
        };
    };
    checkLabels<uint8_t>("8u", inPlace(qoriLabelMarkers_8u_C1IR), qoriLabelMarkersGetBufferSize_8u_C1R);
    checkLabels<uint16_t>("16u", inPlace(qoriLabelMarkers_16u_C1IR), qoriLabelMarkersGetBufferSize_16u_C1R);
    // Has a second image for the labels and so can also check that the first one is left as it
    // was.
    auto apart = [](const TestImage<uint8_t>& image, auto... arguments) {
        const TestImage source = image;
        TestImage<int32_t> labels(image.width, image.height);
        EXPECT_EQ(qoriLabelMarkers_8u32s_C1R(image.data(), image.step(), labels.data(), labels.step(), image.size(),
                                             arguments...),
                  qorResultOk);
        EXPECT_TRUE(samePixels(image, source));
        return labels;
    };
    checkLabels<uint8_t>("8u32s", apart, qoriLabelMarkersGetBufferSize_8u32s_C1R);
}

template<class T>
static void checkSpeckles(const char* name, QorPixelType type,
                          QorResult (*mark)(T*, int32_t, QoriRegionSize, T, int32_t, T, QoriNormCode, uint8_t*))
{
    // Speckles are searched with 4 neighbours only, so the flag for diagonals is free to choose
    // the direction of the rows instead.
    onRandomImages<T, 1>(name, 6, [&](auto& image, auto, bool upsideDown, auto& random) {
        // With a difference of -1, which unsigned types cannot have, not even equal pixels join,
        // and each blob is a single pixel.
        const T speckleVal = 100, maxDiff = T(random.value(std::is_signed_v<T> ? -1 : 0, 2));
        const int maxSize = random.value(-1, 12);
        if constexpr (std::is_floating_point_v<T>) {
            giveInfinities(image);
            // A difference from NaN is NaN and passes no limit, so this pixel is a blob of one and
            // is replaced if the size limit is at least 1.
            image.at(0, 0) = NAN; // joins nothing
        }
        const TestImage source = image;
        // In seen, a pixel that has been dealt with gets the speckle value. It has to be separate
        // from expected, or the blobs that are too large would be searched again from each of
        // their pixels.
        TestImage expected = source, seen = source;
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x) {
                if (seen.at(x, y) == speckleVal) continue;
                // The size of the difference is the same in both directions, so a blob comes out
                // the same from whichever of its pixels the search starts. The search runs on the
                // unchanged copy.
                const auto blob = connected<T>(source, {x, y}, false, [=](const T* pixel, const T* neighbour) {
                    return *pixel != speckleVal && std::abs(riseOf(*neighbour, *pixel)) <= maxDiff;
                });
                for (const auto at : blob) seen.at(at.x, at.y) = speckleVal;
                // The cast matters: compared as unsigned, a limit of -1 would be larger than any
                // size. With -1 and 0, nothing is replaced.
                if (int(blob.size()) > maxSize) continue;
                for (const auto at : blob) expected.at(at.x, at.y) = speckleVal;
            }
        int32_t size = 0;
        ASSERT_EQ(qoriMarkSpecklesGetBufferSize(image.size(), type, 1, &size), qorResultOk);
        const WorkBuffer buffer(size, random.value(0, 63));
        // From the last row up, an image has a negative step.
        T* first = upsideDown ? image.row(image.height - 1) : image.data();
        const int32_t step = upsideDown ? -image.step() : image.step();
        {
            const Traps traps;
            ASSERT_EQ(mark(first, step, image.size(), speckleVal, maxSize, maxDiff, qoriNormL1, buffer.data()),
                      qorResultOk);
        }
        EXPECT_TRUE(samePixels(image, expected));
    });
}

TEST(MarkSpeckles, ReplacesSmallBlobs)
{
    // T follows from the function, but the pixel type for the size query is a separate argument
    // and has to fit it.
    checkSpeckles("8u", qorPixel8u, qoriMarkSpeckles_8u_C1IR);
    checkSpeckles("16u", qorPixel16u, qoriMarkSpeckles_16u_C1IR);
    checkSpeckles("16s", qorPixel16s, qoriMarkSpeckles_16s_C1IR);
    checkSpeckles("32f", qorPixel32f, qoriMarkSpeckles_32f_C1IR);
}

TEST(Segmentation, RefusesLabelsNormsAndSteps)
{
    uint8_t image[64] = {}, buffer[1024];
    int32_t number = 0, labels[64];
    // The default step of 8 is exactly one row of 8 pixels.
    auto label = [&](int minLabel, int maxLabel, int norm, int step = 8) {
        return qoriLabelMarkers_8u_C1IR(image, step, {8, 8}, minLabel, maxLabel, norm, &number, buffer);
    };
    // Label 0 is refused, as it marks the pixels that belong to no part. At the other end 255 is
    // refused and 254 accepted.
    EXPECT_EQ(label(0, 9, 1), qorResultBadArgument);
    EXPECT_EQ(label(1, 255, 1), qorResultBadArgument);
    EXPECT_EQ(label(5, 4, 1), qorResultBadArgument);
    EXPECT_EQ(label(1, 254, 2), qorResultBadArgument);
    // The lowest label is wrong here too, but the step is tested first.
    EXPECT_EQ(label(0, 9, 1, 7), qorResultStepTooSmall);
    EXPECT_EQ(label(1, 254, 1), qorResultOk);
    // 34 bytes hold 8 labels of 4 bytes but are not a multiple of 4.
    EXPECT_EQ(qoriLabelMarkers_8u32s_C1R(image, 8, labels, 34, {8, 8}, 0, 9, 1, &number, buffer),
              qorResultStepMisaligned);
    // As with 255 for 8 bits, the largest value of the label type is refused.
    EXPECT_EQ(qoriLabelMarkers_8u32s_C1R(image, 8, labels, 32, {8, 8}, 1, INT32_MAX, 1, &number, buffer),
              qorResultBadArgument);

    // A norm that is not supported has an error code of its own here, unlike in the labelling
    // above. The next two calls add a bad size and then a null pointer, and each is reported
    // before the norm.
    EXPECT_EQ(qoriMarkSpeckles_8u_C1IR(image, 8, {8, 8}, 0, 1, 1, 0, buffer), qorResultNormUnsupported);
    EXPECT_EQ(qoriMarkSpeckles_8u_C1IR(image, 8, {8, 0}, 0, 1, 1, 0, buffer), qorResultBadSize);
    EXPECT_EQ(qoriMarkSpeckles_8u_C1IR(image, 8, {8, 0}, 0, 1, 1, 0, nullptr), qorResultNullPointer);
}

TEST(Segmentation, TellsItsBufferSizes)
{
    // Fixes type and channels, so that this query can be passed to size like the others.
    auto speckles = [](int type, int channels) {
        return
            [=](QoriRegionSize roi, int32_t* size) { return qoriMarkSpecklesGetBufferSize(roi, type, channels, size); };
    };
    // Gives the error code if there is one and the bytes otherwise, so that one comparison covers
    // both.
    auto size = [](auto query, QoriRegionSize roi) {
        int32_t bytes = 0;
        const QorResult result = query(roi, &bytes);
        return result ? result : bytes;
    };
    // The size must stay the same, as callers allocate by it: 640 * 480 = 307200 pixels, and 6 *
    // 307200 + 32 = 1843232.
    EXPECT_EQ(size(qoriFloodFillGetSize, {640, 480}), 1843232);
    EXPECT_EQ(size(qoriLabelMarkersGetBufferSize_16u_C1R, {640, 480}), 1843232);
    EXPECT_EQ(size(qoriFloodFillGetSize_Grad, {640, 480}), 5224708);
    // For this size it comes to 13 * 307200 + 64.
    EXPECT_EQ(size(speckles(qorPixel16s, 1), {640, 480}), 3993664);
    // Neither the type nor the channels are supported, and the type is reported.
    EXPECT_EQ(size(speckles(qorPixel32s, 3), {640, 480}), qorResultDataTypeUnsupported);
    EXPECT_EQ(size(speckles(qorPixel8u, 3), {640, 480}), qorResultChannelCountUnsupported);
    EXPECT_EQ(size(qoriFloodFillGetSize, {640, 0}), qorResultBadSize);
    // Calls the query directly, because size always passes a valid pointer. The null pointer is
    // reported before the bad size.
    EXPECT_EQ(qoriFloodFillGetSize({640, 0}, nullptr), qorResultNullPointer);
    // Both sides are valid numbers, but they make 2^34 pixels, so even one byte for each would not
    // fit into 32 bits. The size has to be reported as too large, not wrapped round.
    for (const auto query : {qoriFloodFillGetSize, qoriFloodFillGetSize_Grad})
        EXPECT_EQ(size(query, {1 << 20, 1 << 14}), qorResultSizeOver32Bit);
    EXPECT_EQ(size(speckles(qorPixel8u, 1), {1 << 20, 1 << 14}), qorResultSizeOver32Bit);
}
