/*
 * Checks the 3x3 and 5x5 border filters, the sharpening filters and the Sobel kernel generator
 * against slow reference calculations written out here. A Filter pairs a run function with its
 * size query, so that the same templates serve 8-bit and float versions. The general check fills a
 * source, runs the filter for each border word and compares each pixel with a callback that reads
 * the source through Bordered. That callback is either an exact integer sum over a Kernel or, for
 * fractions, a sum of rowSums in a prescribed order of additions. The remaining tests pin down
 * what such comparisons leave out: seams between parts of an image, statuses, buffer sizes and
 * infinities.
 */
#include <qorcv/fixed.h>

#include "filters/fixed/sharpen.h"
#include "frame/arithmetic.h"

#include "support/border.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <array>

using namespace kit;
using namespace qor::filters::fixed;

// Binds the two C functions that belong together: size must be asked with the same region and mask
// as run, since its answer is the length of the buffer that run receives. From also types the
// constant border value.
template<class From, class To>
struct Filter
{
    const char* name;
    QorResult (*run)(const From*, int32_t, To*, int32_t, QoriRegionSize, QoriMaskCode, QoriBorderWord, From, uint8_t*);
    QorResult (*size)(QoriRegionSize, QoriMaskCode, int32_t*);

    // Returns void because ASSERT_EQ leaves a function with a plain return. A failure therefore
    // ends only this call, and the caller goes on with its own comparison.
    void operator()(const TestImage<From>& src, const TestImage<To>& dst, int window, QoriBorderWord border,
                    From value) const
    {
        int32_t bytes = 0;
        // The mask code is the window side written twice: 11 * 3 = 33 and 11 * 5 = 55.
        ASSERT_EQ(size(src.size(), 11 * window, &bytes), 0);
        const WorkBuffer buffer(bytes);
        // Constructed after the size query and the allocation and destroyed at the end of the
        // function, so its scope spans the run and not the preparations.
        const Traps traps;
        ASSERT_EQ(
            run(src.data(), src.step(), dst.data(), dst.step(), src.size(), 11 * window, border, value, buffer.data()),
            0);
    }
};

const Filter<uint8_t, uint8_t> lowpass8u{"lowpass 8u", qoriFilterLowpassBorder_8u_C1R,
                                         qoriFilterLowpassGetBufferSize_8u_C1R};
const Filter<float, float> lowpass32f{"lowpass 32f", qoriFilterLowpassBorder_32f_C1R,
                                      qoriFilterLowpassGetBufferSize_32f_C1R};
const Filter<uint8_t, int16_t> laplacian8u{"Laplacian 8u", qoriFilterLaplacianBorder_8u16s_C1R,
                                           qoriFilterLaplacianGetBufferSize_8u16s_C1R};
const Filter<float, float> laplacian32f{"Laplacian 32f", qoriFilterLaplacianBorder_32f_C1R,
                                        qoriFilterLaplacianGetBufferSize_32f_C1R};
const Filter<uint8_t, int16_t> cross8u{"cross 8u", qoriFilterSobelCrossBorder_8u16s_C1R,
                                       qoriFilterSobelCrossGetBufferSize_8u16s_C1R};
const Filter<float, float> cross32f{"cross 32f", qoriFilterSobelCrossBorder_32f_C1R,
                                    qoriFilterSobelCrossGetBufferSize_32f_C1R};

// Each word goes both to the filter and to inMemory, which settles what the source holds around
// the image, and to Bordered, which the expected values are read through. The three must agree, or
// the reference would read other pixels than the filter.
constexpr QoriBorderWord borders[] = {1, 3, 6, 0xF0, 0x31, 0x53, 0x96};

// Whole values keep float sums exact, so they can be compared with integer arithmetic. Fractions
// make the order of additions visible in the last bits.
enum class Pixels { whole, fractions };

// Works on the surroundings as well as on the image, because filters read those when a border lies
// in memory.
template<class T>
static void fill(const TestImage<T>& image, Pixels pixels)
{
    // The seed depends on the size alone, so a failing case can be repeated with the same pixels.
    Random random(image.width * image.height);
    random.fill(image);
    if (pixels == Pixels::fractions) return;
    // Cuts every value towards zero, from top() to bottom() and left() to right(), not just from 0
    // to the width and height. A fraction left in the surroundings would spoil the integer sums
    // near the edges. For integer types this changes nothing.
    for (int y = image.top(); y < image.bottom(); ++y)
        for (int x = image.left() * image.channels; x < image.right() * image.channels; ++x)
            image.row(y)[x] = T(int(image.row(y)[x]));
}

// Runs a filter on an image for every border, also in place, and compares it with expected(source, x, y).
template<class From, class To, class Expected>
static void check(const Filter<From, To>& filter, int window, int width, int height, Pixels pixels, Expected expected)
{
    for (const QoriBorderWord border : borders) {
        SCOPED_TRACE(testing::Message() << filter.name << ' ' << window << "x" << window << ", border " << std::hex
                                        << border << std::dec << ", " << width << "x" << height);
        const TestImage<From> src(width, height, 1, {.around = inMemory(border, window / 2)});
        const TestImage<To> dst(width, height);
        fill(src, pixels);
        // The constant follows the kind of pixels: 77 keeps sums exact, while 77.7 has to be
        // rounded like any other fraction.
        const From value = pixels == Pixels::whole ? From(77) : From(77.7);
        filter(src, dst, window, border, value);
        ASSERT_TRUE(samePixels(dst, [&](int x, int y, int) { return expected(Bordered{src, border, &value}, x, y); }));
        // Filtering in place needs equal pixel types. It comes last because it overwrites src,
        // which expected still reads in the comparison above; dst has just been verified and can
        // now stand in as the reference.
        if constexpr (std::is_same_v<From, To>) {
            filter(src, src, window, border, value);
            ASSERT_TRUE(samePixels(src, dst));
        }
    }
}

// The reference filter: a plain weighted sum in int, with no rounding. It cuts pixels to int, so
// it fits float images only if they were filled with whole numbers.
struct Kernel
{
    int window;
    // Row by row from the top left. A 3x3 kernel fills the first nine, and the loop over window *
    // window never reaches the rest.
    std::array<int, 25> taps;

    template<class T>
    int operator()(const Bordered<T>& source, int x, int y, int channel = 0) const
    {
        int sum = 0;
        // One index walks the window: with window 3, i = 5 gives column 5 % 3 - 1 = 1 and row 5 /
        // 3 - 1 = 0, the right neighbour. Coordinates outside the image are left to source, which
        // applies the border.
        for (int i = 0; i < window * window; ++i)
            sum += taps[i] * int(source(x + i % window - window / 2, y + i / window - window / 2, channel));
        return sum;
    }
};

// Whole numbers leave no rounding but the mean's.
TEST(Fixed, AppliesItsKernels)
{
    // No result of the 16-bit outputs needs saturation: the positive taps of the 5x5 Laplacian add
    // up to 56 and the negative ones to -56, so 8-bit pixels stay within 56 * 255 = 14280 either
    // way.
    const struct
    {
        Kernel box, laplacian, cross;
    } kernels[] = {
        {{3, {1, 1, 1, 1, 1, 1, 1, 1, 1}}, {3, {2, 0, 2, 0, -8, 0, 2, 0, 2}}, {3, {-1, 0, 1, 0, 0, 0, 1, 0, -1}}},
        {{5, {1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1}},
         {5, {2, 4, 4, 4, 2, 4, 0, -8, 0, 4, 4, -8, -24, -8, 4, 4, 0, -8, 0, 4, 2, 4, 4, 4, 2}},
         {5, {-1, -2, 0, 2, 1, -2, -4, 0, 4, 2, 0, 0, 0, 0, 0, 2, 4, 0, -4, -2, 1, 2, 0, -2, -1}}},
    };
    // Together with 1 to 40 these include images narrower than the window, every remainder of a
    // division by 32, and widths just around 64 and 96.
    std::vector<int> widths{63, 64, 65, 66, 96, 97, 98, 257};
    for (int width = 1; width <= 40; ++width) widths.push_back(width);
    for (const auto& [box, laplacian, cross] : kernels) {
        const int window = box.window;
        // The capture names box explicitly because a default capture doesn't reach structured
        // bindings before C++20.
        auto mean8u = [&, &box = box](const auto& source, int x, int y) {
            const int sum = box(source, x, y);
            // The two windows round differently. For 3x3 the mean goes to the nearest: 13 gives 17
            // / 9 = 1 and 14 gives 18 / 9 = 2. For 5x5 it is cut, and 2621 / 65536 is slightly
            // less than 1 / 25: a sum of 25 gives 65525 / 65536 = 0, and a window full of 255
            // gives 254.
            return window == 3 ? (sum + 4) / 9 : sum * 2621 / 65536;
        };
        auto mean32f = [&, &box = box](const auto& source, int x, int y) {
            // Multiplies by the rounded reciprocal instead of dividing by 9 or 25, as the two can
            // differ in the last bit.
            return box(source, x, y) * (1.0f / (window * window));
        };
        for (const int width : widths)
            for (int height = 1; height <= 6; ++height) {
                check(lowpass8u, window, width, height, Pixels::whole, mean8u);
                check(laplacian8u, window, width, height, Pixels::whole, laplacian);
                check(cross8u, window, width, height, Pixels::whole, cross);
                check(lowpass32f, window, width, height, Pixels::whole, mean32f);
                check(laplacian32f, window, width, height, Pixels::whole, laplacian);
                check(cross32f, window, width, height, Pixels::whole, cross);
            }
    }
}

// The words of large images go past the caches, where their rows begin with a cache line. Those of their halves don't.
TEST(Fixed, LargeImagesEqualTheirHalves)
{
    // The pitch counts 16-bit words: 2080 of them are 4160 bytes, or 65 lines of 64 bytes, so
    // every row starts at the same offset in a line as the first.
    constexpr int width = 2061, height = 2048, half = height / 2, pitch = 2080; // a multiple of 32
    // The buffer is sized by hand rather than by the size query, so a larger width may need a
    // larger one. ReportsSizes expects 185272 bytes for this filter at a width of 1920, against
    // the 262144 here.
    std::vector<uint8_t> src(width * height), buffer(1 << 18);
    for (size_t i = 0; i < src.size(); ++i) src[i] = uint8_t(i * i >> 7);
    std::vector<int16_t> memory(pitch * height + 32), halves(pitch * height);
    // Moves up to the next 64-byte boundary. The negated address modulo 64 is the distance in
    // bytes, and half of it the distance in words: an address 16 past a boundary gives 48 bytes,
    // or 24 words. The distance is at most 31 words, which the 32 extra ones in memory cover.
    int16_t* const whole = memory.data() + (-uintptr_t(memory.data()) % 64) / 2;
    // Source and destination are offset by the same y, so a part lands in the rows it has in the
    // whole image. Steps are in bytes, hence twice the pitch for the output.
    auto filter = [&](int16_t* dst, int y, int rows, QoriBorderWord border) {
        return laplacian8u.run(&src[y * width], width, dst + y * pitch, 2 * pitch, {width, rows}, qoriMask3x3, border,
                               0, buffer.data());
    };
    ASSERT_EQ(filter(whole, 0, height, qoriEdgeReplicate), 0);
    // The halves meet inside the image, so each must read its neighbour's row across the seam from
    // memory. Replicating there instead would change rows 1023 and 1024.
    ASSERT_EQ(filter(halves.data(), 0, half, qoriEdgeReplicate | qoriEdgeMemBottom), 0);
    ASSERT_EQ(filter(halves.data(), half, half, qoriEdgeReplicate | qoriEdgeMemTop), 0);
    // Compares only the width; the words between it and the pitch are padding.
    for (int y = 0; y < height; ++y)
        ASSERT_TRUE(std::equal(whole + y * pitch, whole + y * pitch + width, &halves[y * pitch])) << "row " << y;
}

// Covers every sum a window of bytes can have, 0 to 25 * 255 = 6375, since the mean depends on
// nothing else.
TEST(Fixed, RoundsTheMeansOfAllSums)
{
    for (int sum = 0; sum <= 25 * 255; ++sum) {
        SCOPED_TRACE(testing::Message() << "sum " << sum);
        uint8_t pixels[25], buffer[2000];
        // Spreads the sum over as many full pixels as it takes: 600 becomes 255, 255, 90 and then
        // zeros. The values fill up from the front, so the first nine alone hold any sum up to
        // 2295.
        for (int i = 0; i < 25; ++i) pixels[i] = uint8_t(std::clamp(sum - 255 * i, 0, 255));
        for (const int window : {3, 5}) {
            // Nine bytes can't hold more than 2295, so larger sums are tried with 5x5 only.
            if (sum > window * window * 255) continue;
            uint8_t means[25];
            ASSERT_EQ(lowpass8u.run(pixels, window, means, window, {window, window}, 11 * window, qoriEdgeConstant, 0,
                                    buffer),
                      0);
            // Only the centre pixel has its whole window inside the image; the others also take in
            // the constant zeros of the border.
            ASSERT_EQ(means[window * window / 2], window == 3 ? (sum + 4) / 9 : sum * 2621 / 65536);
        }
    }
}

// A sum of each row of a window, from the top. A constant row is worth its value times the sum of the taps.
template<class Sum>
static std::array<float, 5> rowSums(const Bordered<float>& source, int window, int x, int y, int taps, Sum sum)
{
    std::array<float, 5> sums{}, b{};
    for (int j = 0; j < window; ++j) {
        const int row = y + j - window / 2;
        for (int i = 0; i < window; ++i) b[i] = source(x + i - window / 2, row);
        // The row may be negative or beyond the height. Where it stands for the constant, it is
        // computed with one multiplication, because adding up the same fraction several times can
        // round differently.
        const bool constant = standsFor(row, source.image.height, source.border, source.border & qoriEdgeMemTop,
                                        source.border & qoriEdgeMemBottom)
                              == constantPixel;
        sums[j] = constant ? taps * *source.value : sum(b);
    }
    return sums;
}

// Fractions round differently in every other order of additions.
TEST(Fixed, AddsFloatsInTheSameOrderEverywhere)
{
    // The widths lie on both sides of the limits below, 8 and 10, and around 16 and 32, the ends
    // of whole groups of eight.
    for (const int width : {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 16, 17, 33})
        for (const int height : {1, 2, 3, 4, 5, 6, 17, 18}) {
            const bool narrow = width <= 10;
            // Only widths 8 to 10 have such a middle, the four columns 2 to 5, whose windows lie
            // inside the row.
            auto inMiddle = [=](int x) { return narrow && width >= 8 && x >= 2 && x < 6; };
            // Columns in complete groups of eight: at width 17 these are 0 to 15, and column 16 is
            // added up in the other order. Below width 8 there are none.
            auto inWhole = [=](int x) { return x < width / 8 * 8; };
            // The rows of a 5x5 mean go in pairs: first those above the last two, then these.
            std::string places;
            // Gives each row a mark for its part in a pair, 1 for first, 2 for second and x for
            // one left alone. Height 5 has three rows above the last two and yields 12x12; height
            // 1 yields just x. The string is always as long as the image is high, so places[y]
            // below is valid.
            const int above = std::max(height - 2, 0);
            for (int rows : {above, height - above}) {
                for (; rows >= 2; rows -= 2) places += "12";
                if (rows) places += 'x';
            }

            check(lowpass32f, 3, width, height, Pixels::fractions, [&](const auto& source, int x, int y) {
                const auto s = rowSums(source, 3, x, y, 3, [&](const auto& b) {
                    return narrow ? (b[0] + b[1]) + b[2] : (b[0] + b[2]) + b[1];
                });
                return ((s[0] + s[1]) + s[2]) * (1.0f / 9);
            });
            check(lowpass32f, 5, width, height, Pixels::fractions, [&](const auto& source, int x, int y) {
                const auto s = rowSums(source, 5, x, y, 5, [&](const auto& b) {
                    return inMiddle(x) ? (b[2] + b[3]) + ((b[0] + b[1]) + b[4])
                           : narrow    ? (((b[0] + b[1]) + b[2]) + b[3]) + b[4]
                                       : ((b[0] + b[4]) + b[2]) + (b[1] + b[3]);
                });
                const bool second = places[y] == '2', alone = places[y] == 'x';
                // Being alone matters only within the groups of eight; in the remaining columns
                // such a row is added up like the first of a pair.
                const float sum = !inWhole(x) ? second ? (((s[4] + s[0]) + s[1]) + s[2]) + s[3]
                                                       : (((s[0] + s[1]) + s[2]) + s[3]) + s[4]
                                  : second ? ((s[0] + s[1]) + (s[2] + s[3])) + s[4]
                                  : alone     ? ((s[1] + s[2]) + s[0]) + (s[3] + s[4])
                                              : ((s[1] + s[2]) + (s[3] + s[4])) + s[0];
                return sum * (1.0f / 25);
            });
            check(laplacian32f, 3, width, height, Pixels::fractions, [&](const auto& source, int x, int y) {
                const auto a = rowSums(source, 3, x, y, 2, [](const auto& b) { return b[0] + b[2]; });
                // The fused operation rounds once, after doubling the corners and taking off eight
                // times the centre. Doubling and subtracting separately would round the sum
                // differently.
                return std::fma(a[0] + a[2], 2.0f, -(8 * source(x, y)));
            });
            // The kernel is split into two products of a column and a row: s smooths with 1 4 6 4
            // 1 and is differenced downwards with 1 0 -2 0 1, while d swaps the roles. For the
            // centre tap this gives -2 * 6 + 6 * -2 = -24, as in the kernel table above.
            check(laplacian32f, 5, width, height, Pixels::fractions, [&](const auto& source, int x, int y) {
                const auto s = rowSums(source, 5, x, y, 16, [&](const auto& b) {
                    const float inner = b[1] + b[3];
                    return inMiddle(x) ? std::fma(6.0f, b[2], std::fma(4.0f, inner, b[0])) + b[4]
                           : narrow    ? std::fma(4.0f, inner, b[0]) + std::fma(6.0f, b[2], b[4])
                                       : ((b[0] + b[4]) + 6 * b[2]) + 4 * inner;
                });
                // The weights 1, -2 and 1 cancel, so a constant row counts as exactly zero, hence
                // taps of 0.
                const auto d = rowSums(source, 5, x, y, 0, [&](const auto& b) {
                    return narrow ? std::fma(-2.0f, b[2], b[0]) + b[4] : (b[0] + b[4]) - 2 * b[2];
                });
                const float down = (s[0] + s[4]) - 2 * s[2];
                return inWhole(x) ? (std::fma(d[1] + d[3], 4.0f, d[0]) + std::fma(d[2], 6.0f, d[4])) + down
                                  : std::fma(d[1] + d[3], 4.0f, d[4] + down) + std::fma(d[2], 6.0f, d[0]);
            });
            check(cross32f, 3, width, height, Pixels::fractions, [&](const auto& source, int x, int y) {
                const auto r = rowSums(source, 3, x, y, 0, [](const auto& b) { return b[0] - b[2]; });
                return r[2] - r[0];
            });
            check(cross32f, 5, width, height, Pixels::fractions, [&](const auto& source, int x, int y) {
                const auto r =
                    rowSums(source, 5, x, y, 0, [](const auto& b) { return (b[0] - b[4]) + 2 * (b[1] - b[3]); });
                return (r[4] - r[0]) + 2 * (r[3] - r[1]);
            });
        }
}

// Windows that begin in a row and end behind it hold infinities whose sum is none.
TEST(Fixed, RaisesNothingThatNoWindowHolds)
{
    // Infinity minus infinity is an invalid operation, so the last pixel takes both signs:
    // whichever signs the taps have, one of the two would clash with the infinity at column 5. The
    // columns are 14 apart, so no 3x3 window holds both. Only the status is asserted, not the
    // pixels.
    for (const auto& filter : {lowpass32f, laplacian32f, cross32f})
        for (const float last : {INFINITY, -INFINITY}) {
            const TestImage<float> src(20, 3), dst(20, 3);
            Random(1).fill(src);
            src.at(5, 1) = INFINITY, src.at(19, 1) = last;
            filter(src, dst, 3, qoriEdgeConstant, 0);
        }
}

// Passes arguments with several faults at once to learn which is reported first: null pointers,
// then an empty region, short steps, misaligned steps, the border and last the mask. The mask
// stays at 35, neither 33 nor 55, so that no call succeeds.
template<class From, class To>
static void checkStatuses(const Filter<From, To>& filter, int misalignedStep)
{
    SCOPED_TRACE(filter.name);
    const TestImage<From> src(8, 4);
    const TestImage<To> dst(8, 4);
    const int srcRow = 8 * sizeof(From), dstRow = 8 * sizeof(To);
    // A single byte is enough because every call has to fail before it uses the buffer.
    uint8_t buffer = 0;
    // Each call has one fault less than the one before it.
    const struct
    {
        QorResult status;
        const From* src;
        To* dst;
        uint8_t* buffer;
        QoriRegionSize roi;
        int srcStep, dstStep;
        QoriBorderWord border;
    } calls[] = {
        {-8, nullptr, dst.data(), &buffer, {0, 0}, 0, 0, 0},
        {-8, src.data(), nullptr, &buffer, {0, 0}, 0, 0, 0},
        {-8, src.data(), dst.data(), nullptr, {0, 0}, 0, 0, 0},
        {-6, src.data(), dst.data(), &buffer, {0, 4}, 0, 0, 0},
        {-6, src.data(), dst.data(), &buffer, {8, 0}, 0, 0, 0},
        {-16, src.data(), dst.data(), &buffer, {8, 4}, srcRow - 1, dstRow + 1, 0},
        {-16, src.data(), dst.data(), &buffer, {8, 4}, srcRow + 1, dstRow - 1, 0},
        {misalignedStep, src.data(), dst.data(), &buffer, {8, 4}, srcRow, dstRow + 1, 0},
        {-225, src.data(), dst.data(), &buffer, {8, 4}, srcRow, dstRow, 0x70},
        {-33, src.data(), dst.data(), &buffer, {8, 4}, srcRow, dstRow, 0xF0},
    };
    for (const auto& call : calls)
        EXPECT_EQ(filter.run(call.src, call.srcStep, call.dst, call.dstStep, call.roi, 35, call.border, 0, call.buffer),
                  call.status);
    // A failed call must not have written anything, so dst still has to equal an image built the
    // same way.
    const TestImage<To> untouched(8, 4);
    EXPECT_TRUE(samePixels(dst, untouched));

    // The 7 must survive all the failing queries, which shows that they leave the output alone.
    // The mask is judged before the excessive width, as the two queries with INT32_MAX tell.
    int32_t size = 7;
    EXPECT_EQ(filter.size({0, 0}, 35, nullptr), -8);
    EXPECT_EQ(filter.size({0, 1}, 35, &size), -6);
    EXPECT_EQ(filter.size({1, 0}, 35, &size), -6);
    EXPECT_EQ(filter.size({INT32_MAX, 1}, 35, &size), -33);
    EXPECT_EQ(filter.size({INT32_MAX, 1}, 33, &size), -232);
    EXPECT_EQ(size, 7);
}

TEST(Fixed, ReportsTheFirstFault)
{
    // One byte more than a row is a valid step for 8-bit output, so here the next fault is
    // reported instead, the border of 0. The other outputs have pixels of two or four bytes, which
    // the odd step misaligns.
    checkStatuses(lowpass8u, -225);
    checkStatuses(lowpass32f, -108);
    checkStatuses(laplacian8u, -108);
    checkStatuses(laplacian32f, -108);
    checkStatuses(cross8u, -108);
    checkStatuses(cross32f, -108);
}

TEST(Fixed, ReportsSizes)
{
    // The statuses are ignored: a query that fails and writes nothing leaves a zero, which matches
    // none of the sizes below.
    auto sizes = [](const auto& filter) {
        std::array<int32_t, 4> bytes{};
        filter.size({1, 1}, 33, &bytes[0]);
        filter.size({1920, 1}, 33, &bytes[1]);
        filter.size({1, 1}, 55, &bytes[2]);
        filter.size({1920, 1}, 55, &bytes[3]);
        return bytes;
    };
    using Sizes = std::array<int32_t, 4>;
    EXPECT_EQ(sizes(lowpass8u), (Sizes{1392, 104352, 1668, 119860}));
    EXPECT_EQ(sizes(lowpass32f), (Sizes{2232, 162168, 2792, 193192}));
    EXPECT_EQ(sizes(laplacian8u), (Sizes{2344, 185272, 2796, 216188}));
    EXPECT_EQ(sizes(laplacian32f), (Sizes{3920, 323792, 4784, 385584}));
    EXPECT_EQ(sizes(cross8u), (Sizes{1392, 104352, 1668, 119860}));
    EXPECT_EQ(sizes(cross32f), (Sizes{2296, 162232, 2856, 193256}));

    int32_t size = 0;
    // Adjacent widths that mark the limit: one more pixel turns success into the status that
    // INT32_MAX gets in checkStatuses.
    EXPECT_EQ(lowpass8u.size({34636816, 1}, 55, &size), 0);
    EXPECT_EQ(lowpass8u.size({34636817, 1}, 55, &size), -232);
}

TEST(Fixed, MakesSobelKernels)
{
    // Each factor (1 + z) or (z - 1) adds a row of the kernel to itself, shifted.
    auto expected = [](int length, int order) {
        std::vector<int64_t> kernel(length);
        kernel[0] = 1;
        // The first factors, as many as the order, subtract and the rest add. Going from the end
        // down keeps kernel[i - 1] at its old value while kernel[i] is replaced. For length 3 and
        // order 1, the 1 becomes -1 1 and then -1 0 1.
        for (int factor = 1; factor < length; ++factor)
            for (int i = factor; i >= 0; --i)
                kernel[i] = (i ? kernel[i - 1] : 0) + (factor <= order ? -kernel[i] : kernel[i]);
        return kernel;
    };
    EXPECT_EQ(expected(7, 1), (std::vector<int64_t>{-1, -4, -5, 0, 5, 4, 1}));
    for (int length = 1; length <= 21; length += 2)
        for (int order = 0; order < length; ++order)
            for (const int sign : {0, -1}) {
                SCOPED_TRACE(testing::Message() << "length " << length << ", order " << order << ", sign " << sign);
                std::vector<int16_t> integers(length), wrapped(length);
                std::vector<float> floats(length), exact(length);
                const auto kernel = expected(length, order);
                for (int i = 0; i < length; ++i) {
                    // Long kernels exceed 16 bits and are expected to wrap, not to saturate: the
                    // middle tap for length 21 and order 0 is 184756, which becomes -11852.
                    wrapped[i] = int16_t(sign ? -kernel[i] : kernel[i]);
                    // Exact, since no tap exceeds 2 to the power of 20. Negating after the
                    // conversion makes a zero tap -0.0, which negating the integer would not.
                    exact[i] = sign ? -float(kernel[i]) : float(kernel[i]);
                }
                ASSERT_EQ(qoriGenSobelKernel_16s(integers.data(), length, order, sign), 0);
                ASSERT_EQ(qoriGenSobelKernel_32f(floats.data(), length, order, sign), 0);
                EXPECT_TRUE(sameValues(integers, wrapped));
                EXPECT_TRUE(sameValues(floats, exact));
            }

    float kernel[5] = {};
    EXPECT_EQ(qoriGenSobelKernel_32f(nullptr, 0, 0, 0), -8);
    // Refused are a length of zero, an even length, a negative order and an order that isn't below
    // the length.
    for (const auto& [length, order] : {std::pair(0, 0), {4, 0}, {5, -1}, {5, 5}})
        EXPECT_EQ(qoriGenSobelKernel_32f(kernel, length, order, 0), -6);
}

// Filter is a template parameter here and hides the struct of that name. These filters are called
// directly as templates, with images and a Border instead of pointers, steps and codes.
template<class T, class Filter, int channels, bool keepFourth = false>
static void checkSharpening(const Kernel& kernel, int divisor = 1)
{
    for (const QoriBorderWord border : {1, 6, 0xF0})
        for (const int width : {1, 2, 5, 21}) {
            SCOPED_TRACE(testing::Message() << kernel.window << "x" << kernel.window << ", " << sizeof(T) << " bytes, "
                                            << channels << " channels, border " << border << ", width " << width);
            const TestImage<T> src(width, 4, channels, {.around = inMemory(border, 2)}), dst(width, 4, channels);
            fill(src, Pixels::whole);
            // The destination gets known pixels beforehand, so that a fourth channel which the
            // filter has to keep can be compared with before.
            fill(dst, Pixels::whole);
            const TestImage before = dst;
            // One constant for each channel, all different, so that a mix-up of channels shows at
            // the borders.
            const T value[]{7, 8, 9, 10};
            // The size is asked in elements, not pixels: a width of 21 with 4 channels counts as
            // 84.
            const WorkBuffer buffer(size_t(filterBytes<Filter>(width * channels)));
            filterWindows<Filter, channels, keepFourth>(qor::Image<const T>{src.data(), src.step(), width, 4, channels},
                                                        qor::Image<T>{dst.data(), dst.step(), width, 4, channels},
                                                        qor::Border(border), value, buffer.data());
            const Bordered source{src, border, value};
            ASSERT_TRUE(samePixels(dst, [&](int x, int y, int channel) {
                if (keepFourth && channel == 3) return before.at(x, y, 3);
                const float result = float(kernel(source, x, y, channel)) / divisor;
                // Floats stay unrounded. Integers are rounded first and then limited to their
                // type; in the default rounding mode halves go to the even neighbour, so 20 / 8
                // gives 2 and 28 / 8 gives 4.
                if constexpr (std::is_same_v<T, float>) return result;
                else return qor::saturated<T>(std::nearbyint(result));
            }));
        }
}

template<class T>
static void checkSharpenings()
{
    // The taps of sharpen add up to 16 - 8 = 8, so its divisor of 8 leaves even areas as they are.
    // Those of the other three add up to zero, so even areas become zero.
    const Kernel laplace{3, {-1, -1, -1, -1, 8, -1, -1, -1, -1}}, sharpen{3, {-1, -1, -1, -1, 16, -1, -1, -1, -1}},
        highPass{5,
                 {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, 24, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1}},
        round{5, {-1, -3, -4, -3, -1, -3, 0, 6, 0, -3, -4, 6, 20, 6, -4, -3, 0, 6, 0, -3, -1, -3, -4, -3, -1}};
    checkSharpening<T, HighPass<3>, 1>(laplace);
    checkSharpening<T, HighPass<3>, 4, true>(laplace);
    checkSharpening<T, HighPass<5>, 3>(highPass);
    checkSharpening<T, HighPass<5>, 4>(highPass);
    checkSharpening<T, Sharpen, 1>(sharpen, 8);
    checkSharpening<T, RoundLaplacian, 3>(round);
    checkSharpening<T, RoundLaplacian, 4, true>(round);
}

TEST(Fixed, SetsPixelsOffAgainstTheirSurroundings)
{
    checkSharpenings<uint8_t>();
    checkSharpenings<int16_t>();
    checkSharpenings<float>();
}
