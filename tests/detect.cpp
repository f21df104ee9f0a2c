/*
 * Compares a library's integral tables, window deviations and staged classifiers with slow models
 * written out here. The models repeat the library's order of additions and its points of rounding,
 * so many comparisons can ask for equal values. The three parts build on one another: a table
 * turns a rectangle's sum into four corner reads, deviations are made from such sums, and stages
 * weigh them against a deviation. A stage is initialised in a caller's block, may then have
 * features tilted, and is applied to a mask and a count that go in and come out. The last test
 * runs the whole chain on one picture.
 */
#include <qorcv/detect.h>

#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <cfenv>
#include <numeric>

using namespace kit;

// Integers wrap.
template<class T>
static T plus(T a, T b)
{
    // The sum is taken in 64 bits and narrowed afterwards, so int32_t wraps modulo 2^32. Adding
    // two int32_t directly would overflow, which is undefined.
    if constexpr (std::is_integral_v<T>) return T(int64_t(a) + b);
    else return a + b;
}
template<class T>
static T minus(T a, T b)
{
    if constexpr (std::is_integral_v<T>) return T(int64_t(a) - b);
    else return a - b;
}

// Runs a check in each rounding mode.
static void inEachRounding(auto check)
{
    // Nearest comes last, so the loop leaves the default mode behind for the tests that follow.
    for (const int mode : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO, FE_TONEAREST}) {
        SCOPED_TRACE(testing::Message() << "rounding " << mode);
        std::fesetround(mode);
        check();
    }
}

// ---- Tables

template<class T, class Pixel>
static TestImage<T> uprightTable(const TestImage<Pixel>& src, T added, bool squared)
{
    // The table is one wider and one taller than the image, with the constant along its top and
    // left edges. Entry (x, y) holds that constant plus the pixels above and to the left of it.
    const TestImage<T> table(src.width + 1, src.height + 1);
    std::fill_n(table.row(0), table.width, added);
    for (int y = 0; y < src.height; ++y) {
        table.at(0, y + 1) = added;
        T r = 0;
        for (int x = 0; x < src.width;) {
            auto s = [&](int i) { return T(src.at(x + i, y)) * (squared ? T(src.at(x + i, y)) : 1); };
            std::vector<T> sums = {s(0)};
            // Float sums depend on grouping, so the model fixes it. While eight pixels remain they
            // are taken as two fours, whose prefixes are a, a+b, a+(b+c) and (a+b)+(c+d), and the
            // second four is added to the total of the first. What is left goes pixel by pixel: a
            // row of 11 is one eight and three singles.
            if (x + 8 <= src.width) {
                auto four = [&](int i) {
                    return std::vector<T>{s(i), s(i) + s(i + 1), s(i) + (s(i + 1) + s(i + 2)),
                                          (s(i) + s(i + 1)) + (s(i + 2) + s(i + 3))};
                };
                sums = four(0);
                for (const T t : four(4)) sums.push_back(sums[3] + t);
            }
            for (const T sum : sums) {
                ++x;
                // r is the sum of this row alone, without the added constant, which comes in
                // through the entry above. For floats, (r + sum) + above can differ from r + (sum
                // + above).
                table.at(x, y + 1) = plus(plus(r, sum), table.at(x, y));
            }
            r = plus(r, sums.back());
        }
    }
    return table;
}

// Each entry comes from three earlier ones and two pixels: upper left, minus the one two rows up,
// plus upper right, plus pixels x-1 and x of image row y-2. The terms are gathered in int64_t or
// double and converted to T once at the end, so an integer wraps and a float rounds in one place.
template<class T>
static TestImage<T> tiltedTable(const TestImage<uint8_t>& src, T added, bool squared)
{
    using Exact = std::conditional_t<std::is_integral_v<T>, int64_t, double>;
    const int w = src.width;
    const TestImage<T> t(w + 2, src.height + 2);
    for (int y : {0, 1}) std::fill_n(t.row(y), t.width, added);
    for (int y = 2; y < t.height; ++y) {
        // Column w lies just past the image and counts as zero, which lets the last entry of the
        // recurrence use the same formula as the others.
        auto s = [&](int x) { return x == w ? 0 : src.at(x, y - 2) * (squared ? src.at(x, y - 2) : 1); };
        // The outer columns lack a neighbour on one side, so they copy the entry diagonally above,
        // towards the middle. Column 0 has to be set before the loop and column w+1 after it,
        // since that is the order in which the row is filled.
        t.at(0, y) = t.at(1, y - 1);
        for (int x = 1; x <= w; ++x)
            t.at(x, y) = T(Exact(t.at(x - 1, y - 1)) - t.at(x, y - 2) + t.at(x + 1, y - 1) + s(x - 1) + s(x));
        t.at(w + 1, y) = t.at(w, y - 1);
    }
    return t;
}

static void checkTables(const TestImage<uint8_t>& src)
{
    SCOPED_TRACE(testing::Message() << src.width << "x" << src.height);
    // T is deduced from the constant, so the type of val has to be the table's own type. A second
    // constant selects the functions that also fill a table of squares, and its type becomes the
    // type of that table.
    auto check = [&]<class T, class... Square>(bool tilted, auto function, T val, Square... valSqr) {
        const int width = src.width + 1 + tilted, height = src.height + 1 + tilted;
        auto expect = [&](const auto& table, auto added, bool squared) {
            EXPECT_TRUE(
                samePixels(table, tilted ? tiltedTable(src, added, squared) : uprightTable(src, added, squared)))
                << "tilted " << tilted << ", squared " << squared << ", added " << added;
        };
        const TestImage<T> dst(width, height);
        if constexpr (sizeof...(Square) == 0) {
            EXPECT_EQ(function(src.data(), src.step(), dst.data(), dst.step(), src.size(), val), 0);
        } else {
            const TestImage<Square...> sqr(width, height, 1, {.gap = 0});
            EXPECT_EQ(function(src.data(), src.step(), dst.data(), dst.step(), sqr.data(), sqr.step(), src.size(), val,
                               valSqr...),
                      0);
            expect(sqr, valSqr..., true);
        }
        expect(dst, val, false);
    };
    // The constants start close to a limit so that small images cross it. Two pixels of 255 add
    // 510, which takes a sum past INT32_MAX from here.
    const int32_t wraps = INT32_MAX - 500;
    // Above 2^24 a float can't hold odd integers, so sums that cross this value begin to round and
    // show the order of additions.
    const float rounds = (1 << 24) - 500;
    check(false, qoriIntegral_8u32s_C1R, wraps);
    check(false, qoriIntegral_8u32f_C1R, rounds);
    check(false, qoriSqrIntegral_8u32s_C1R, -7, wraps);
    check(false, qoriSqrIntegral_8u32s64f_C1R, wraps, 1e15);
    check(false, qoriSqrIntegral_8u32f64f_C1R, 0.1f, -3.0);
    check(true, qoriTiltedIntegral_8u32s_C1R, wraps);
    check(true, qoriTiltedIntegral_8u32f_C1R, rounds);
    check(true, qoriTiltedSqrIntegral_8u32s_C1R, -7, wraps);
    check(true, qoriTiltedSqrIntegral_8u32s64f_C1R, wraps, 1e15);
    // This start is near -2^26, where neighbouring floats are 4 apart, so the float table rounds
    // from its first pixels on.
    check(true, qoriTiltedSqrIntegral_8u32f64f_C1R, -rounds * 4, -3.0);
}

TEST(Tables, FollowTheirDefinitions)
{
    Random random(1);
    inEachRounding([&] {
        for (int width = 1; width <= 40; ++width) {
            const TestImage<uint8_t> src(width, 1 + width % 5);
            random.fill(src);
            checkTables(src);

            const TestImage<float> floats(width, 3), table(width + 1, 4);
            // The exponents spread over 19 powers of two, so the result depends on the order in
            // which pixels are added.
            for (int y = 0; y < 3; ++y)
                for (int x = 0; x < width; ++x)
                    floats.at(x, y) = std::ldexp(random.value(-1.f, 1.f), random.value(-9, 9));
            EXPECT_EQ(qoriIntegral_32f_C1R(floats.data(), floats.step(), table.data(), table.step(), floats.size()), 0);
            EXPECT_TRUE(samePixels(table, uprightTable(floats, 0.f, false)));
        }
    });
}

TEST(Tables, TheSumOfOneRowRoundsAndWraps)
{
    // One row is enough to pass both limits. 70,005 pixels of at least 250 sum to more than 17.5
    // million, above 2^24, and their squares to more than 4.37 billion, above 2^32. The length is
    // 8 * 8750 + 5, so five pixels are left for the single steps.
    const TestImage<uint8_t> src(70'005, 1);
    Random(2).fill(src, 250, 255);
    checkTables(src);
}

TEST(Tables, WorkedExample)
{
    const uint8_t src[] = {1, 2, 3, 4, 5, 6};
    int32_t upright[12], tilted[20];
    EXPECT_EQ(qoriIntegral_8u32s_C1R(src, 3, upright, 16, {3, 2}, 0), 0);
    EXPECT_EQ(qoriTiltedIntegral_8u32s_C1R(src, 3, tilted, 20, {3, 2}, 0), 0);
    EXPECT_TRUE(sameValues(upright, std::array{0, 0, 0, 0, 0, 1, 3, 6, 0, 5, 12, 21}));
    // These are the last two rows of five. In the first, 3 = 1 + 2, 5 = 2 + 3 and 3 = 3 + 0. In
    // the second, 14 = 0 - 0 + 5 + 4 + 5 and 17 = 3 - 0 + 3 + 5 + 6, while the outer 3s are copied
    // from the entries diagonally above.
    EXPECT_TRUE(sameValues(std::span(tilted + 10, 10), std::array{0, 3, 5, 3, 0, 3, 14, 17, 11, 3}));
}

TEST(Tables, Refusals)
{
    const uint8_t src[2] = {};
    float dst[8] = {}, floats[2] = {};
    double squares[8] = {};
    struct Arguments
    {
        double* sqr;
        // These are the smallest steps that fit: two pixels make three table entries, which take
        // 12 bytes as floats and 24 as doubles.
        int srcStep = 2, dstStep = 12, sqrStep = 24;
        QoriRegionSize roi = {2, 1};
    };
    auto call = [&](const Arguments& a) {
        return qoriSqrIntegral_8u32f64f_C1R(src, a.srcStep, dst, a.dstStep, a.sqr, a.sqrStep, a.roi, 1, 1);
    };
    // Each entry pairs the expected status with the change that causes it. With a width of
    // INT32_MAX the source step is long enough, but width + 1 no longer fits in an int, and that
    // still has to come out as a step that is too short. A step of 28 is long enough for three
    // doubles but no multiple of 8, hence the different status.
    expectFaults<Arguments>({squares}, call,
                            {{-8, [](auto& a) { a.sqr = nullptr; }},
                             {-6, [](auto& a) { a.roi.height = 0; }},
                             {-16, [](auto& a) { a.srcStep = 1; }},
                             {-16, [](auto& a) { a.dstStep = 11; }},
                             {-16, [](auto& a) { a.sqrStep = 16; }},
                             {-16, [](auto& a) { a.srcStep = a.roi.width = INT32_MAX; }},
                             {-108, [](auto& a) { a.sqrStep = 28; }}});
    // A tilted table has two extra columns, so two pixels need four floats, or 16 bytes, and the
    // 12 that suffice for an upright table are refused.
    EXPECT_EQ(qoriTiltedIntegral_8u32f_C1R(src, 2, dst, 12, {2, 1}, 1), -16);
    EXPECT_EQ(qoriIntegral_32f_C1R(floats, 10, dst, 12, {2, 1}), -108);
    // The constant added in these calls is 1, so a refused call that had begun to write would have
    // left a nonzero first entry.
    EXPECT_EQ(dst[0] + squares[0], 0);
}

// ---- Deviations

// Compares the form for these types with its formula, on tables of noise that end with the last corner.
template<class T, class Square>
static void checkDeviations(Random& random, bool tilted, QoriRegionSize roi, QoriRegion r, int scaleFactor = 0)
{
    SCOPED_TRACE(testing::Message() << "tilted " << tilted << ", " << roi.width << "x" << roi.height << ", rectangle "
                                    << r.x << " " << r.y << " " << r.width << " " << r.height);
    constexpr bool isScaled = std::is_integral_v<Square>;
    // A tilted rectangle is given in turned axes: a step along its width moves (+1, +1) in the
    // table and a step along its height (-1, +1). For {5, 1, 4, 3} the origin is (4, 6) and the
    // other corners are (1, 9), (8, 10) and (5, 13).
    const int x0 = tilted ? r.x - r.y : r.x, y0 = tilted ? r.x + r.y : r.y;
    const int w = r.width, h = r.height;
    const QoriPos upright[] = {{x0, y0}, {x0 + w, y0}, {x0, y0 + h}, {x0 + w, y0 + h}};
    const QoriPos turned[] = {{x0, y0}, {x0 - h, y0 + h}, {x0 + w, y0 + w}, {x0 + w - h, y0 + w + h}};
    const QoriPos* corners = tilted ? turned : upright;
    // The right and bottom margins follow corner 3, so that is where the table ends. Corner 2 of a
    // tilted rectangle lies h columns further right but h rows higher, where its row is followed
    // by more of the table's memory.
    const Layout layout = {.around = {.left = r.y + h, .right = corners[3].x, .bottom = corners[3].y}, .gap = 30};
    const TestImage<T> src(roi.width, roi.height, 1, layout);
    const TestImage<Square> sqr(roi.width, roi.height, 1, layout);
    const TestImage<std::conditional_t<isScaled, int32_t, float>> dst(roi.width, roi.height);
    random.fill(src, -9000, 9000);
    random.fill(sqr, -2'000'000'000, 2'000'000'000);

    auto call = [&](auto function, auto... factor) {
        EXPECT_EQ(function(src.data(), src.step(), sqr.data(), sqr.step(), dst.data(), dst.step(), roi, r, factor...),
                  0);
        // With r = {0, 3, 1, 5} corner 3 has x = -3 + 1 - 5 = -7, so a row of the table can't hold
        // a row of results.
        if (corners[3].x < 0) return; // the table is narrower than the region
        // No corner comes before its pixel in reading order: y0 is 0 only if r.x and r.y are both
        // 0, and then x0 is 0 too. A call that works forwards may therefore write its results over
        // the table it reads, and has to give the same bytes as the call with a separate
        // destination.
        const TestImage table = src;  // which is written over
        auto* const over = reinterpret_cast<decltype(dst.data())>(table.data());
        function(table.data(), table.step(), sqr.data(), sqr.step(), over, table.step(), roi, r, factor...);
        for (int y = 0; y < roi.height; ++y)
            EXPECT_EQ(std::memcmp(table.row(y), dst.row(y), roi.width * sizeof(T)), 0) << "row " << y;
    };
    if constexpr (isScaled) call(tilted ? qoriTiltedRectStdDev_32s_C1RSfs : qoriRectStdDev_32s_C1RSfs, scaleFactor);
    else if constexpr (std::is_integral_v<T>)
        call(tilted ? qoriTiltedRectStdDev_32s32f_C1R : qoriRectStdDev_32s32f_C1R);
    else call(tilted ? qoriTiltedRectStdDev_32f_C1R : qoriRectStdDev_32f_C1R);

    using Real = std::conditional_t<isScaled, float, double>;
    // The area is counted in pixels. A tilted rectangle of w by h covers 2 * w * h of them, so {5,
    // 1, 4, 3} covers 24 instead of 12.
    const Real inverse = 1 / Real(w * h * (1 + tilted));
    EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) {
        auto meanOf = [&](const auto& table) {
            auto at = [&](int i) { return table.at(x + corners[i].x, y + corners[i].y); };
            // The corners are subtracted in pairs, (0 - 1) - (2 - 3). Floats round differently in
            // another order, and integers wrap, which cancels out when the true sum fits.
            return Real(minus(minus(at(0), at(1)), minus(at(2), at(3)))) * inverse;
        };
        const volatile Real mean = meanOf(src); // else a compiler may negate before it rounds
        // The fused step rounds once, so the square of the mean enters unrounded. The result is
        // then narrowed to float before the root is taken.
        const float variance = std::fma(-mean, mean, meanOf(sqr));
        // Rounding can push the variance of a flat window slightly below zero, which is raised to
        // 0. NaN is not below zero and goes on to the root.
        const float deviation = std::sqrt(variance < 0 ? 0 : variance);
        // Adding a half and cutting off the fraction rounds halves up. The scaling and the half
        // are fused into one rounding.
        if constexpr (isScaled) return int32_t(std::fma(deviation, std::ldexp(1.f, -scaleFactor), 0.5f));
        else return deviation;
    }));
}

TEST(Deviations, FollowTheirFormula)
{
    Random random(3);
    inEachRounding([&] {
        for (const bool tilted : {false, true})
            for (int width = 1; width <= 26; ++width) {
                const QoriRegion r = {random.value(0, 3), random.value(0, 3), random.value(1, 5), random.value(1, 5)};
                checkDeviations<float, double>(random, tilted, {width, 3}, r);
                checkDeviations<int32_t, double>(random, tilted, {width, 3}, r);
                // The model converts a float to int32_t, so the scaled value has to stay in range.
                // The variance is at most 2^31, so the deviation is about 46,341 at most, and
                // times 2^14 that is about 760 million.
                checkDeviations<int32_t, int32_t>(random, tilted, {width, 3}, r, random.value(-14, 3));
            }
    });
}

// Rows start at every place in a cache line.
TEST(Deviations, OfLargeImages)
{
    Random random(4);
    checkDeviations<float, double>(random, true, {1030, 1030}, {1, 0, 2, 3});
    checkDeviations<int32_t, int32_t>(random, false, {1024, 1030}, {1, 0, 2, 3});
}

TEST(Deviations, AreThoseOfThePixelsEvenWhereTablesWrap)
{
    const TestImage<uint8_t> src(24, 16);
    Random(5).fill(src);
    for (const bool tilted : {false, true}) {
        // The start of INT32_MAX - 3000 makes the sums wrap within the picture. The window's own
        // sum is at most 24 * 255 = 6120, so the difference of its corners still comes out right
        // modulo 2^32.
        const TestImage<int32_t> sums(25 + tilted, 17 + tilted);
        const TestImage<double> squares(sums.width, sums.height);
        const TestImage<float> dst(10, 4);
        const auto integrate = tilted ? qoriTiltedSqrIntegral_8u32s64f_C1R : qoriSqrIntegral_8u32s64f_C1R;
        const auto deviate = tilted ? qoriTiltedRectStdDev_32s32f_C1R : qoriRectStdDev_32s32f_C1R;
        integrate(src.data(), src.step(), sums.data(), sums.step(), squares.data(), squares.step(), src.size(),
                  INT32_MAX - 3000, 0);
        deviate(sums.data(), sums.step(), squares.data(), squares.step(), dst.data(), dst.step(), dst.size(),
                {5, 1, 4, 3});
        for (int y = 0; y < dst.height; ++y)
            for (int x = 0; x < dst.width; ++x) {
                double n = 0, sum = 0, sumOfSquares = 0;
                for (int j = 0; j < src.height; ++j)
                    for (int i = 0; i < src.width; ++i) {
                        const int dx = i - x, dy = j - y;
                        // This turns a pixel's offset into the rectangle's own axes without using
                        // a table. Offsets can be negative, and the shift rounds them down where a
                        // division would round towards zero and put pixels in the wrong cell.
                        const int across = tilted ? (dx + dy + 1) >> 1 : dx, down = tilted ? (dy - dx) >> 1 : dy;
                        if (across < 5 || across >= 9 || down < 1 || down >= 4) continue;
                        n += 1, sum += src.at(i, j), sumOfSquares += src.at(i, j) * src.at(i, j);
                    }
                // A smaller count would mean that the window leaves the picture, and then the
                // comparison below would not be between the same pixels.
                ASSERT_EQ(n, tilted ? 24 : 12);
                ASSERT_NEAR(dst.at(x, y), std::sqrt(sumOfSquares / n - sum / n * sum / n), 1e-4);
            }
    }
}

// The reciprocal rounds, and the squared mean does not.
TEST(Deviations, AFlatWindowLeavesARestAndNaNPasses)
{
    float sums[8][9] = {}, dst[2];
    double squares[8][9] = {};
    // Entry [7][8] is a corner of the second window alone, so the NaN can't reach the first
    // result.
    sums[7][7] = 49 * 255, squares[7][7] = 49 * 255 * 255, sums[7][8] = NAN;
    EXPECT_EQ(qoriRectStdDev_32f_C1R(sums[0], 36, squares[0], 72, dst, 8, {2, 1}, {0, 0, 7, 7}), 0);
    EXPECT_TRUE(sameValues(dst, std::array{2.6868408e-06f, NAN}));
}

TEST(Deviations, ScaleFactors)
{
    // The tables of the pixels 0, 5 and 5.
    const int32_t sums[] = {0, 0, 0, 0, 0, 0, 5, 10}, squares[] = {0, 0, 0, 0, 0, 0, 25, 50};
    // The first window holds 0 and 5, so its deviation is 2.5. Factor 0 gives 2.5 + 0.5 = 3,
    // factor 1 gives 1.25 + 0.5, cut to 1, and factor -1 gives 5.5, cut to 5. From -30 on the
    // value exceeds int32_t and becomes INT32_MIN. The second window is flat and has to stay 0
    // even where 2^200 is beyond a float.
    const std::pair<int32_t, int32_t> cases[] = {
        {0, 3}, {1, 1}, {-1, 5}, {-30, INT32_MIN}, {-200, INT32_MIN}, {INT32_MIN, INT32_MIN}, {200, 0}};
    for (const auto& [factor, expected] : cases) {
        int32_t dst[2];
        EXPECT_EQ(qoriRectStdDev_32s_C1RSfs(sums, 16, squares, 16, dst, 8, {2, 1}, {0, 0, 2, 1}, factor), 0);
        EXPECT_TRUE(sameValues(dst, std::array{expected, 0})) << factor;
    }
}

TEST(Deviations, Refusals)
{
    const float src[64] = {};
    const double squares[64] = {};
    float dst[2];
    struct Arguments
    {
        const double* sqr;
        int srcStep, sqrStep, dstStep = 8, height = 1;
        QoriRegion rect = {1, 1, 2, 2};
    };
    for (const auto& form : {std::pair{&qoriRectStdDev_32f_C1R, 5}, {&qoriTiltedRectStdDev_32f_C1R, 7}}) {
        // Five or seven entries are the least a table row may have for two pixels and this
        // rectangle. In the upright form that is 2 pixels + x 1 + width 2.
        const Arguments tight = {squares, 4 * form.second, 8 * form.second};
        auto call = [&](const Arguments& a) {
            return form.first(src, a.srcStep, a.sqr, a.sqrStep, dst, a.dstStep, {2, a.height}, a.rect);
        };
        EXPECT_EQ(call(tight), 0);
        expectFaults<Arguments>(tight, call,
                                {{-8, [](auto& a) { a.sqr = nullptr; }},
                                 {-6, [](auto& a) { a.height = 0; }},
                                 {-16,
                                  [](auto& a) {
                                      // The least step depends on the rectangle, so it is set here
                                      // together with the step, which is now one float too short
                                      // for it.
                                      a.srcStep -= 4, a.rect = {1, 1, 2, 2};
                                  }},
                                 {-16,
                                  [](auto& a) {
                                      a.sqrStep -= 8, a.rect = {1, 1, 2, 2};
                                  }},
                                 {-16, [](auto& a) { a.dstStep = 4; }},
                                 {-16,
                                  [](auto& a) {
                                      // y is negative here, which alone gives -6, but the step is
                                      // judged first. The sum x + width exceeds an int and must
                                      // not wrap to a small width that the step would satisfy.
                                      a.rect = {INT32_MAX, -1, INT32_MAX, 2};
                                  }},
                                 {-108, [](auto& a) { a.sqrStep |= 4; }},
                                 {-6, [](auto& a) { a.rect.x = -1; }},
                                 {-6, [](auto& a) { a.rect.y = -1; }},
                                 {-6, [](auto& a) { a.rect.height = 0; }}});
    }
}

// ---- Stages

enum class Turn { none, byInitialiser, downwards, upwards };

// A stage as the caller describes it.
template<class Value>
struct Description
{
    std::vector<QoriRegion> rectangles;
    std::vector<Value> weights, thresholds, val1, val2;
    std::vector<int32_t> counts;
    // none leaves the stage upright, and byInitialiser uses the initialiser for tilted stages. The
    // other two initialise an upright stage and then turn the features flagged in tilted, down or
    // up.
    Turn turn = Turn::none;
    // The default takes its length from counts, so counts has to stay declared before it.
    std::vector<uint8_t> tilted = std::vector<uint8_t>(counts.size());

    // Gives the four table positions in the order in which the sum (0 - 1) - (2 - 3) uses them.
    // Unlike for deviations, x and y are table coordinates here and are not turned. Downwards, (x,
    // y) is the top of the diamond, which reaches down to y + w + h. Upwards, its lowest point is
    // (x, y + h) and the width climbs to y - w.
    std::array<QoriPos, 4> corners(int classifier, int rectangle) const
    {
        const auto [x, y, w, h] = rectangles[rectangle];
        if (!tilted[classifier]) return {{{x + w, y + h}, {x, y + h}, {x + w, y}, {x, y}}};
        if (turn == Turn::upwards) return {{{x, y + h}, {x - h, y}, {x + w, y + h - w}, {x + w - h, y - w}}};
        return {{{x + w - h, y + w + h}, {x - h, y + h}, {x + w, y + w}, {x, y}}};
    }
    // Rectangles and weights of all classifiers lie in one list. Passing the number of classifiers
    // gives the end of that list, so i and i + 1 bound the range of classifier i.
    int firstRectangle(int classifier) const { return std::accumulate(counts.begin(), counts.begin() + classifier, 0); }

    std::vector<int> order() const
    {
        std::vector<int> all(counts.size());
        std::iota(all.begin(), all.end(), 0);
        // Stages from the upright initialiser add their pair classifiers first, then the triples,
        // then the rest, each group in its given order. Counts {4, 3, 2, 3} are visited as 2, 1,
        // 3, 0. It matters because float sums of the values round by order.
        if (turn != Turn::byInitialiser)
            for (int count : {3, 2})
                std::stable_partition(all.begin(), all.end(), [&](int i) { return counts[i] == count; });
        return all;
    }
};

// Its state, in a block of the size for a region of one pixel, at an odd address.
template<class Value>
struct State
{
    static constexpr bool isFloat = std::is_same_v<Value, float>;
    WorkBuffer block;
    // It points into block, so block has to be declared first and the state can't outlive this
    // object.
    QoriHaarStageState* get = reinterpret_cast<QoriHaarStageState*>(block.data());
    QorResult status;

    static int32_t sizeOf(const std::vector<int32_t>& counts)
    {
        int32_t size = 0;
        qoriHaarClassifierGetSize(isFloat ? qorPixel32f : qorPixel32s, {1, 1}, counts.data(), counts.size(), &size);
        return size;
    }
    explicit State(const Description<Value>& d) : block(sizeOf(d.counts))
    {
        auto initialise = [&](auto upright, auto tilted) {
            status = (d.turn == Turn::byInitialiser ? tilted : upright)(
                get, d.rectangles.data(), d.weights.data(), d.thresholds.data(), d.val1.data(), d.val2.data(),
                d.counts.data(), d.counts.size());
        };
        if constexpr (isFloat) initialise(qoriHaarClassifierInit_32f, qoriTiltedHaarClassifierInit_32f);
        else initialise(qoriHaarClassifierInit_32s, qoriTiltedHaarClassifierInit_32s);
        // Turning works on a state that is already initialised, so it comes second, and its status
        // replaces that of the initialiser. Any nonzero flag, here -2, means downwards, and 0
        // means upwards.
        if (d.turn == Turn::downwards || d.turn == Turn::upwards)
            status = (isFloat ? qoriTiltHaarFeatures_32f
                              : qoriTiltHaarFeatures_32s)(d.tilted.data(), d.turn == Turn::downwards ? -2 : 0, get);
    }
};

static Description<float> oneRectangle(QoriRegion r, Turn turn = Turn::none)
{
    return {{r}, {1}, {1}, {0}, {1}, {1}, turn, {turn != Turn::none}};
}

TEST(States, Sizes)
{
    // A refusal should leave size at 0, so the sum is the plain status. A size written along with
    // an error would show.
    auto sizeOf = [](QorPixelType type, int width, std::vector<int32_t> counts) {
        int32_t size = 0;
        const QorResult status = qoriHaarClassifierGetSize(type, {width, 1}, counts.data(), counts.size(), &size);
        return status + size;
    };
    EXPECT_EQ(sizeOf(qorPixel32f, 10, {2}), 376);
    EXPECT_EQ(sizeOf(qorPixel32s, 10, {2}), 264);
    EXPECT_EQ(sizeOf(qorPixel32s, INT32_MAX, {1, 3, 2}), 536);
    EXPECT_EQ(sizeOf(qorPixel32s, 0, {}), -8);
    EXPECT_EQ(sizeOf(qorPixel16s, 0, {2}), -6);
    EXPECT_EQ(sizeOf(qorPixel16s, 10, {2, 0}), -6);
    EXPECT_EQ(sizeOf(qorPixel16s, 10, {INT32_MAX}), -59);
    // The counts add up to 2^32 + 2, which a 32-bit total would take for 2.
    EXPECT_EQ(sizeOf(qorPixel32s, 10, {INT32_MAX, INT32_MAX, 4}), -232);
    EXPECT_EQ(sizeOf(qorPixel32f, 1 << 29, {2}), -232);
}

TEST(States, Windows)
{
    // The window reaches to the largest x + w, which is 3 + 3 = 6. Its height is the largest y + h
    // upright or upwards, 4 + 4 = 8, and the largest y + w + h downwards, 7 + 4 + 1 = 12 from the
    // second rectangle.
    for (const auto& [turn, height] :
         {std::pair{Turn::none, 8}, {Turn::byInitialiser, 12}, {Turn::downwards, 12}, {Turn::upwards, 8}}) {
        const State<float> state(
            {{{3, 4, 3, 4}, {0, 7, 4, 1}, {1, 0, 1, 1}}, {1, 1, 1}, {1}, {1}, {1}, {3}, turn, {1}});
        QoriRegionSize size;
        EXPECT_EQ(qoriGetHaarClassifierSize_32f(state.get, &size), 0);
        EXPECT_EQ(std::pair(size.width, size.height), std::pair(6, height));
    }
}

TEST(States, Refusals)
{
    // The last rectangle ends at y + h = INT32_MAX, which still fits in an int and is refused all
    // the same. The first case below ends one lower and is accepted, although its x + w is
    // INT32_MAX.
    for (const QoriRegion r : {QoriRegion{-1, 0, 1, 1},
                               {0, -1, 1, 1},
                               {0, 0, 0, 1},
                               {0, 0, 1, 0},
                               {INT32_MAX, 0, 1, 1},
                               {0, INT32_MAX - 2, 1, 2}})
        EXPECT_EQ(State(oneRectangle(r)).status, -5);
    EXPECT_EQ(State(oneRectangle({INT32_MAX - 1, INT32_MAX - 2, 1, 1}, Turn::upwards)).status, 0);
    // A tilted rectangle may reach one column left of its window. A height of 4 at x = 3 gives x -
    // h = -1 and passes, and a height of 5 gives -2.
    EXPECT_EQ(State(oneRectangle({3, 0, 1, 4}, Turn::byInitialiser)).status, 0);
    EXPECT_EQ(State(oneRectangle({3, 0, 1, 5}, Turn::byInitialiser)).status, -5);

    const State state(oneRectangle({0, 0, 1, 1}));
    const QoriRegion bad[2] = {};
    const int32_t values[] = {1, 0};
    EXPECT_EQ(qoriHaarClassifierInit_32s(state.get, bad, values, values, values, nullptr, values, 0), -8);
    EXPECT_EQ(qoriHaarClassifierInit_32s(state.get, bad, values, values, values, values, values, 0), -6);
    // The rectangles are bad too, which would give -5, so -6 shows that the second count of 0 is
    // found before they are looked at.
    EXPECT_EQ(qoriHaarClassifierInit_32s(state.get, bad, values, values, values, values, values, 2), -6);
    EXPECT_EQ(qoriGetHaarClassifierSize_32s(state.get, nullptr), -8);

    const uint8_t no = 0, yes = 9;
    EXPECT_EQ(qoriTiltHaarFeatures_32f(nullptr, 1, state.get), -8);
    // A call that selects no feature succeeds and leaves the state open to turning. Once one has
    // been turned, by the next call or by the tilted initialiser, a further call is refused, even
    // one that selects nothing.
    EXPECT_EQ(qoriTiltHaarFeatures_32f(&no, 1, state.get), 0);
    EXPECT_EQ(qoriTiltHaarFeatures_32f(&yes, 1, state.get), 0);
    EXPECT_EQ(qoriTiltHaarFeatures_32f(&no, 1, state.get), -5);
    EXPECT_EQ(qoriTiltHaarFeatures_32f(&yes, 1, State(oneRectangle({0, 0, 1, 1}, Turn::byInitialiser)).get), -5);
}

template<class T>
static T oneOf(Random& random, std::initializer_list<T> values)
{
    return values.begin()[random.value<int>(0, values.size() - 1)];
}

// Small whole numbers make ties. Large ones beside them show the order of floats and the width of integers; weights of
// a tenth show the fusing.
template<class Value>
static Description<Value> randomStage(Random& random, Turn turn)
{
    auto weight = [&] {
        if constexpr (std::is_integral_v<Value>) return oneOf(random, {1, -1, 2, 70'000, INT32_MIN});
        else return oneOf(random, {1.f, -1.f, 0.1f, -0.1f});
    };
    Description<Value> d;
    d.turn = turn;
    for (int i = random.value(1, 6); i > 0; --i) {
        d.counts.push_back(oneOf(random, {1, 2, 2, 3, 3, 4, 6}));
        d.tilted.push_back(turn == Turn::byInitialiser || (turn != Turn::none && random.value(0, 1)));
        d.thresholds.push_back(random.value(0, 1) * weight());
        // In float, a 1 beside 2^30 is lost to rounding, so the order of the classifiers shows. In
        // int32_t several of the large values wrap.
        d.val1.push_back(oneOf<Value>(random, {-1, 1, 1 << 30}));
        d.val2.push_back(oneOf<Value>(random, {-1, 2, -(1 << 30)}));
        for (int k = 0; k < d.counts.back(); ++k) {
            const int x = random.value(0, 3);
            // The tilted initialiser accepts heights up to x + 1, so this keeps its rectangles
            // valid.
            d.rectangles.push_back(
                {x, random.value(0, 3), random.value(1, 3), random.value(1, turn == Turn::byInitialiser ? x + 1 : 4)});
            d.weights.push_back(weight());
        }
    }
    return d;
}

// Applies a stage to tables that end with its last corner, and compares with the rule, pixel by pixel.
template<class T, class Value>
static void checkStage(Random& random, const Description<Value>& d, bool isMixed, QoriRegionSize roi, int oneIn,
                       int32_t announced)
{
    constexpr bool isScaled = std::is_integral_v<Value>;
    // The margins of the upright and the tilted table, grown until they hold the corners read from
    // each. In a mixed call tilted features read the second table one column and one row further
    // on, hence the added second. In a plain call even tilted features read the first table.
    Around reach[2];
    for (size_t i = 0; i < d.counts.size(); ++i)
        for (int k = d.firstRectangle(i); k < d.firstRectangle(i + 1); ++k)
            for (const auto [x, y] : d.corners(i, k)) {
                const bool second = isMixed && d.tilted[i];
                Around& a = reach[second];
                a = {std::max(a.left, -x), std::max(a.top, -y), std::max(a.right, x + second),
                     std::max(a.bottom, y + second)};
            }
    const TestImage<T> src(roi.width, roi.height, 1, {.around = reach[0]}),
        tilt(roi.width, roi.height, 1, {.around = reach[1], .gap = 9});
    const TestImage<Value> norm(roi.width, roi.height);
    const TestImage<uint8_t> before(roi.width, roi.height);
    // 2^25 beside 1 and 3 makes floats round, and INT32_MIN makes differences of integers wrap.
    for (const auto* table : {&src, &tilt})
        for (int y = table->top(); y < table->bottom(); ++y)
            for (int x = table->left(); x < table->right(); ++x)
                table->at(x, y) = oneOf<T>(random, {0, 0, 1, 1, 3, 1 << 25, 1 << 25, T(INT32_MIN)});
    for (int y = 0; y < roi.height; ++y)
        for (int x = 0; x < roi.width; ++x) {
            // For an integer Value quiet_NaN() is 0, so this list suits both kinds. A NaN norm
            // makes the comparison false and selects val2.
            norm.at(x, y) = oneOf<Value>(random, {0, 1, 1, -3, 1 << 26, std::numeric_limits<Value>::quiet_NaN()});
            before.at(x, y) = random.value(1, oneIn) == 1 ? random.value(1, 255) : 0;
        }
    const Value threshold = random.value(-1, 2);
    // Negative factors shift the feature left, with the count taken modulo 64: -64 shifts by 0 and
    // -65 by 1. Positive ones are refused, so none is drawn.
    const int scaleFactor = oneOf(random, {0, 0, -1, -20, -64, -65, INT32_MIN});

    const State state(d);
    // Applying must not write to the state, which is compared byte for byte after the call.
    const std::vector<uint8_t> stateBefore(state.block.data(), state.block.data() + state.block.size);
    const TestImage mask = before;
    // The count goes in as the announced number of candidates and comes out as the number of
    // survivors.
    int32_t count = announced;
    auto call = [&](auto plain, auto mixed, auto... factor) {
        auto with = [&](auto function, auto... second) {
            return function(src.data(), src.step(), second..., norm.data(), norm.step(), mask.data(), mask.step(), roi,
                            &count, threshold, state.get, factor...);
        };
        EXPECT_EQ(isMixed ? with(mixed, tilt.data(), tilt.step()) : with(plain), 0);
    };
    if constexpr (isScaled)
        call(qoriApplyHaarClassifier_32s_C1RSfs, qoriApplyMixedHaarClassifier_32s_C1RSfs, scaleFactor);
    else if constexpr (std::is_integral_v<T>)
        call(qoriApplyHaarClassifier_32s32f_C1R, qoriApplyMixedHaarClassifier_32s32f_C1R);
    else call(qoriApplyHaarClassifier_32f_C1R, qoriApplyMixedHaarClassifier_32f_C1R);
    EXPECT_TRUE(std::equal(stateBefore.begin(), stateBefore.end(), state.block.data()));

    const int area = roi.width * roi.height;
    // With plain float tables the announced count decides how many columns of a row combine their
    // corners from left to right: the whole row from a quarter of the area on, whole groups of 4
    // from an eighth on, and below that whole groups of 16. The remaining columns subtract in
    // pairs.
    int leftToRight = announced >= area >> 2 ? roi.width : announced >= area >> 3 ? roi.width & ~3 : roi.width & ~15;
    if (isMixed || std::is_integral_v<T>) leftToRight = 0;
    auto isBelow = [&](int i, int x, int y) {
        std::conditional_t<isScaled, uint64_t, float> feature = 0;
        for (int k = d.firstRectangle(i); k < d.firstRectangle(i + 1); ++k) {
            auto at = [&](int corner) {
                const QoriPos p = d.corners(i, k)[corner];
                return isMixed && d.tilted[i] ? tilt.at(x + p.x + 1, y + p.y + 1) : src.at(x + p.x, y + p.y);
            };
            // For floats a - b - c + d and (a - b) - (c - d) can round differently. Integers take
            // the second branch, where minus wraps, because leftToRight is 0 for them.
            const T t =
                x < leftToRight ? at(0) - at(1) - at(2) + at(3) : minus(minus(at(0), at(1)), minus(at(2), at(3)));
            if constexpr (isScaled) feature += int64_t(t) * d.weights[k];
            else feature = std::fma(float(t), d.weights[k], feature);
        }
        // A feature exactly at its limit is not below it and takes val2. The integer sum is kept
        // unsigned so that it can wrap, and is read as signed after the shift. The factor is
        // widened before it is negated, since -INT32_MIN does not fit in an int.
        if constexpr (isScaled)
            return int64_t(feature << (-int64_t(scaleFactor) & 63)) < int64_t(d.thresholds[i]) * norm.at(x, y);
        else return norm.at(x, y) * d.thresholds[i] > feature;
    };
    int survivors = 0;
    const std::vector<int> order = d.order();
    EXPECT_TRUE(samePixels(mask, [&](int x, int y, int) -> uint8_t {
        if (!before.at(x, y)) return 0;
        Value sum = 0;
        for (const int i : order) sum = plus(sum, isBelow(i, x, y) ? d.val1[i] : d.val2[i]);
        // Written this way round, a sum equal to the threshold survives, and so does a NaN.
        if (threshold > sum) return 0;
        ++survivors;
        return before.at(x, y);
    }));
    // survivors is counted while the masks are compared above, so this check has to come after
    // that one.
    EXPECT_EQ(count, survivors);
}

TEST(Stages, FollowTheRule)
{
    Random random(6);
    inEachRounding([&] {
        for (int width = 1; width <= 140; width += width < 72 ? 1 : 17)
            for (const Turn turn : {Turn::none, Turn::byInitialiser, Turn::downwards, Turn::upwards}) {
                const bool isMixed = random.value(0, 1);
                const int oneIn = oneOf(random, {1, 1, 2, 9, 60});
                SCOPED_TRACE(testing::Message() << "width " << width << ", turn " << int(turn) << ", mixed " << isMixed
                                                << ", one in " << oneIn);
                const QoriRegionSize roi = {width, random.value(1, 5)};
                // The range reaches from below zero to a third of the area and so covers all three
                // ways of combining the corners.
                const int announced = random.value(-1, width * roi.height / 3);
                checkStage<float>(random, randomStage<float>(random, turn), isMixed, roi, oneIn, announced);
                checkStage<int32_t>(random, randomStage<float>(random, turn), isMixed, roi, oneIn, announced);
                checkStage<int32_t>(random, randomStage<int32_t>(random, turn), isMixed, roi, oneIn, announced);
            }
    });
}

TEST(Stages, TheAnnouncedCountChoosesTheOrderOfCorners)
{
    Random random(7);
    const Description<float> stage = {{{0, 0, 1, 1}}, {1}, {0}, {-2}, {2}, {1}};
    // The area is 2480, so the limits are 620 and 310. An announced 309 treats 16 columns from
    // left to right, 310 and 619 treat 28, and 620 treats all 31.
    for (const int announced : {309, 310, 619, 620}) checkStage<float>(random, stage, false, {31, 80}, 1, announced);
}

TEST(Stages, OnlyCandidatesCount)
{
    // The second pixel would subtract infinities.
    const float src[] = {0, 0, INFINITY, 0, 1, INFINITY}, norm[] = {1, 1};
    uint8_t mask[] = {7, 0};
    Description<float> stage = oneRectangle({0, 0, 1, 1});
    // The first pixel's feature is 1, which is not below 1 * 1, so this NaN becomes its sum, and
    // threshold 5 does not remove it.
    stage.val2 = {NAN};
    const State state(stage);
    int32_t count = 1;
    {
        // The inner scope ends the traps before the expectations run.
        Traps traps;
        qoriApplyHaarClassifier_32f_C1R(src, 12, norm, 8, mask, 2, {2, 1}, &count, 5, state.get);
    }
    EXPECT_EQ(count, 1) << "a sum that is NaN survives";
    EXPECT_TRUE(sameValues(mask, std::array<uint8_t, 2>{7, 0}));
}

TEST(Stages, CornersMayLieGigabytesApart)
{
    // The rectangle spans nine rows, each with a gap of 2^28, so the distance between its corners
    // exceeds 2^31 and doesn't fit in an int.
    const TestImage<float> src(2, 10, 1, {.gap = 1 << 28});
    Random(8).fill(src, 0, 0);
    src.at(1, 9) = 1;
    const float norm = 1;
    uint8_t mask = 1;
    int32_t count = 0;
    const State state(oneRectangle({0, 0, 1, 9}));
    // The feature is 1 only if the far corner is read. With 0 it would fall below the limit of 1,
    // val1 = 0 would be the sum, and the pixel would be dropped.
    qoriApplyHaarClassifier_32f_C1R(src.data(), src.step(), &norm, 4, &mask, 1, {1, 1}, &count, 1, state.get);
    EXPECT_EQ(count, 1);
}

TEST(Stages, RefusalsAndABlockOfZeros)
{
    uint8_t zeros[128] = {}, mask[] = {1, 1};
    const auto state = reinterpret_cast<QoriHaarStageState*>(zeros);
    const int32_t table[8] = {};
    int32_t count = 77;
    struct Arguments
    {
        int32_t* positive;
        int width = 2, srcStep = 8, normStep = 8, maskStep = 2, scaleFactor = 0;
    };
    auto plain = [&](const Arguments& a) {
        return qoriApplyHaarClassifier_32s_C1RSfs(table, a.srcStep, table, a.normStep, mask, a.maskStep, {a.width, 1},
                                                  a.positive, 1, state, a.scaleFactor);
    };
    // With a width of 2^30 the mask's step is long enough, but a table row takes 2^32 bytes, which
    // is 0 in 32 bits. The check has to see that 8 bytes are too few.
    expectFaults<Arguments>({&count}, plain,
                            {{-8, [](auto& a) { a.positive = nullptr; }},
                             {-6, [](auto& a) { a.width = 0; }},
                             {-16, [](auto& a) { a.maskStep = 1; }},
                             {-16, [](auto& a) { a.normStep = 4; }},
                             {-16, [](auto& a) { a.width = a.maskStep = 1 << 30; }},
                             {-108, [](auto& a) { a.srcStep = 10; }},
                             {-5, [](auto& a) { a.scaleFactor = 1; }},
                             {-8, [](auto&) {}}}); // the state of zeros
    auto mixed = [&](const int32_t* tilt, int tiltStep, int threshold) {
        return qoriApplyMixedHaarClassifier_32s_C1RSfs(table, 8, tilt, tiltStep, table, 8, mask, 2, {2, 1}, &count,
                                                       threshold, state, 0);
    };
    EXPECT_EQ(mixed(nullptr, 4, 1), -8);
    EXPECT_EQ(mixed(table, 4, 1), -16);
    EXPECT_EQ(mixed(table, 10, 1), -108);
    // The count of 77 and the two mask values of 1 have to survive the refused calls above.
    EXPECT_EQ(count + mask[0] + mask[1], 79);

    QoriRegionSize size = {1, 1};
    EXPECT_EQ(qoriTiltHaarFeatures_32s(mask, 1, state), 0);
    EXPECT_EQ(qoriGetHaarClassifierSize_32s(state, &size), 0);
    EXPECT_EQ(size.width | size.height, 0);
    EXPECT_EQ(mixed(table, 8, 0), 0);
    // No classifier adds anything, so the sum is 0, which a threshold of 0 doesn't exceed, and
    // both pixels stay.
    EXPECT_EQ(count, 2);
}

// The calls that the header shows find a patch that is dark above and bright below, brightest to the right.
TEST(Cascade, FindsAPatch)
{
    // The mask has one pixel for each place where an 8 by 8 window fits: 90 - 7 = 83 across and 40
    // - 7 = 33 down.
    const TestImage<uint8_t> picture(90, 40), mask(83, 33);
    Random(8).fill(picture, 90, 110);
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) picture.at(61 + x, 17 + y) = y < 4 ? 0 : x < 4 ? 180 : 250;
    const TestImage<int32_t> sums(91, 41);
    const TestImage<double> squares(91, 41);
    const TestImage<float> norms(83, 33);
    qoriSqrIntegral_8u32s64f_C1R(picture.data(), picture.step(), sums.data(), sums.step(), squares.data(),
                                 squares.step(), picture.size(), 0, 0);
    qoriRectStdDev_32s32f_C1R(sums.data(), sums.step(), squares.data(), squares.step(), norms.data(), norms.step(),
                              norms.size(), {0, 0, 8, 8});
    Random(9).fill(mask, 1, 1);

    // Over the patch the first feature is 16 * 180 + 16 * 250 = 6880. The deviation is about
    // 110.3, so its limit is 58 * 110.3, about 6398, and val2 = 1 meets the stage threshold. The
    // second looks at the bright quarter: 4000 against 34 * 110.3, about 3751. There the weight of
    // -9 punishes light in the upper half.
    const Description<float> stages[] = {{{{0, 0, 8, 4}, {0, 4, 8, 4}}, {-1, 1}, {58}, {0}, {1}, {2}},
                                         {{{0, 0, 8, 4}, {4, 4, 4, 4}}, {-9, 1}, {34}, {0}, {1}, {2}}};
    int32_t alive = mask.width * mask.height;
    // Each stage narrows the same mask, and alive carries the survivors of one stage into the next
    // as its announced count. The temporary State lives until the call has returned, which is as
    // long as its block is needed.
    for (const auto& stage : stages)
        qoriApplyHaarClassifier_32s32f_C1R(sums.data(), sums.step(), norms.data(), norms.step(), mask.data(),
                                           mask.step(), mask.size(), &alive, 1, State(stage).get);
    EXPECT_EQ(alive, 1);
    EXPECT_EQ(mask.at(61, 17), 1);
}
