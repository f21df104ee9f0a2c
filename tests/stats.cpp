/*
 * Tests the statistics functions of qorcv, mostly against reference results that repeat the order
 * of their float additions. A Scene makes random images and a mask and calls any of the functions
 * with the arguments that fit; Values picks the selected pixels of one channel from it, and
 * inOrder adds them up or finds the highest, as Sum, Rest and Join prescribe. The check templates
 * take lists of functions whose position tells them the channels, masking and kind of result, so
 * the lists must keep their order. Further tests use figures worked out by hand, very large
 * regions and calls with several faults.
 */
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <qorcv/stats.h>

#include "stats/extremes.h"
#include "stats/totals.h"

#include <cpuid.h>
#include <numeric>
#include <optional>

using namespace kit;

namespace {

// One or two images and a mask, all with random pixels. What must not enter a result is odd in float images, and may
// raise no exception: pixels that are not selected, and the channels that nobody asks for.
template<class T>
struct Scene
{
    // The channel asked for follows from the width, so with three channels successive widths go
    // through all of them. With one channel it is 0.
    Scene(Random& random, int width, int height, int channels, T low, T high, bool masked = true)
        : a(width, height, channels), b(width, height, channels), mask(width, height), channel(width % channels)
    {
        // The share of selected pixels is density fifths: at 0 the mask is empty, at 4 about four
        // of five pixels are selected. Any value from 1 to 255 has to count as selected, not just
        // 1 or 255.
        const int density = random.value(0, 4);
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) {
                mask.at(x, y) = random.value(0, 4) < density ? random.value(1, 255) : 0;
                for (const auto* image : {&a, &b})
                    for (int c = 0; c < channels; ++c) {
                        T& pixel = image->at(x, y, c);
                        pixel = random.value(low, high);
                        if constexpr (std::is_same_v<T, float>) {
                            if (width % 3 == 0) pixel = std::ldexp(pixel, random.value(-40, 0)); // few sums are exact
                            // These values would show in any result that they entered: NaN and the
                            // infinities spread, and 1e30 squared exceeds the range of float.
                            // Without masking, just the channels not asked for are filled this
                            // way.
                            if (c != channel || (masked && !mask.at(x, y)))
                                pixel = std::array{NAN, INFINITY, -INFINITY, 1e30f, -3e38f}[random.value(0, 4)];
                        }
                    }
            }
    }

    // Calls a function with those arguments that it takes.
    template<class Function, class... Results>
    QorResult operator()(Function function, Results*... results) const
    {
        const auto size = a.size();
        // The library counts channels from 1, the scene from 0.
        const int coi = channel + 1, step = int(a.step()), maskStep = int(mask.step());
        const T *p = a.data(), *q = b.data();
        const uint8_t* m = mask.data();
        // Lives until the function has returned, so the call runs under it, whichever branch is
        // taken.
        const Traps traps;
        // The first form that compiles is called, and the number and types of the arguments keep
        // the forms apart. The last branch has no test, so a function that fits none of them is a
        // compile error there.
        if constexpr (requires { function(p, step, size, results...); }) return function(p, step, size, results...);
        else if constexpr (requires { function(p, step, size, coi, results...); })
            return function(p, step, size, coi, results...);
        else if constexpr (requires { function(p, step, m, maskStep, size, results...); })
            return function(p, step, m, maskStep, size, results...);
        else if constexpr (requires { function(p, step, m, maskStep, size, coi, results...); })
            return function(p, step, m, maskStep, size, coi, results...);
        else if constexpr (requires { function(p, step, q, step, m, maskStep, size, results...); })
            return function(p, step, q, step, m, maskStep, size, results...);
        else return function(p, step, q, step, m, maskStep, size, coi, results...);
    }

    TestImage<T> a, b;
    TestImage<uint8_t> mask;
    const int channel;
};

// The values of a region in the order of its pixels, none where a pixel is not selected.
template<class T>
struct Values
{
    // The width is kept because the order of additions starts anew with each row, while the pixels
    // lie in one sequence without gaps.
    int width, channels;
    std::vector<std::optional<T>> pixels;

    template<class Value>
    Values(const Scene<T>& scene, bool masked, Value value) : width(scene.a.width), channels(scene.a.channels)
    {
        // value receives the pixels of both images at the same place and makes the number to be
        // added, such as a magnitude or a difference. An unselected pixel still takes its place in
        // the sequence, since it also takes up a lane.
        for (int y = 0; y < scene.a.height; ++y)
            for (int x = 0; x < width; ++x) {
                const int c = scene.channel;
                if (masked && !scene.mask.at(x, y)) pixels.emplace_back();
                else pixels.emplace_back(value(scene.a.at(x, y, c), scene.b.at(x, y, c)));
            }
    }
    // The number of selected pixels, by which means and deviations divide. It can be 0, and the
    // callers check for that.
    double count() const { return double(pixels.size() - std::count(pixels.begin(), pixels.end(), std::nullopt)); }
};

// The order of float additions: eight lanes take a row's groups of eight pixels, two groups at a time; the pixels left
// over have a sum of their own.
enum class Sum { running, plain, squares, squaresApart, highest };
// What happens to the pixels after the last whole group of eight: they are added singly, singly
// with squares rounded before the addition, four of them as half a group and the rest singly, or
// all as one group filled up with zeros.
enum class Rest { singles, roundedSingles, fourFirst, oneGroup };
// How the lanes become one number at the end. A relative norm uses difference for its numerator
// and reference for its denominator; for sums these two are alike, for the highest value they
// differ in the order of the operands.
enum class Join { alone, difference, reference };

// Gives b if either operand is NaN, because the comparison is then false: higher(5, NaN) is NaN,
// but higher(NaN, 1) is 1. So the order of the arguments decides whether a NaN survives, and it
// must not be swapped.
float higher(float a, float b) { return a > b ? a : b; }

double inOrder(const Values<float>& values, Sum sum, Rest rest, Join join = Join::alone)
{
    // With three channels lane l takes pixel ownOrder[l] of its group, so lane 1 gets the fourth
    // pixel. With one channel the lanes follow the pixels.
    const int ownOrder[] = {0, 3, 6, 1, 4, 7, 2, 5};
    const bool squares = sum == Sum::squares || sum == Sum::squaresApart;
    float lanes[2][8] = {}, highestRest = 0;
    double totals[4] = {}, restTotal = 0;
    int groups = 0;

    auto next = [&](float& into, float v) {
        if (sum == Sum::highest) into = higher(into, v);
        else into = squares ? std::fma(v, v, into) : into + v;
    };
    // Moves the float lanes into four double totals and clears them. Lanes k of both sets are
    // added as floats; the upper half then meets the old total before the lower half is added.
    // Changing these brackets changes the rounding.
    auto flush = [&] {
        for (int k = 0; k < 4; ++k)
            totals[k] = double(lanes[0][k] + lanes[1][k]) + (double(lanes[0][k + 4] + lanes[1][k + 4]) + totals[k]);
        std::fill_n(lanes[0], 16, 0.0f);
        groups = 0;
    };
    for (size_t row = 0; row < values.pixels.size(); row += values.width) {
        const auto* pixels = values.pixels.data() + row;
        // Unselected pixels and those from end onwards count as 0, which is how a partly filled
        // group is padded.
        auto at = [&](int x, int end) { return x < end ? pixels[x].value_or(0.0f) : 0.0f; };
        int x = 0;
        // Adds one group of eight to the first set of lanes. If end is less than 8 pixels away,
        // the lanes beyond it receive zeros.
        auto addGroup = [&](int end) {
            for (int l = 0; l < 8; ++l) next(lanes[0][l], at(x + (values.channels == 3 ? ownOrder[l] : l), end));
            x = end;
            ++groups;
        };
        for (; x + 16 <= values.width; x += 16) {
            for (int l = 0; l < 8; ++l) {
                const int i = x + (values.channels == 3 ? ownOrder[l] : l);
                const float a = at(i, values.width), b = at(i + 8, values.width);
                // Two groups meet in different ways: plain adds the two pixels first, squares
                // fuses one square onto the other, rounded one, and the remaining kinds take them
                // one after the other. The comparison used as an index sends the second group to
                // the second set of lanes for squaresApart.
                if (sum == Sum::plain) lanes[0][l] += a + b;
                else if (sum == Sum::squares) lanes[0][l] += std::fma(a, a, b * b);
                else next(lanes[0][l], a), next(lanes[sum == Sum::squaresApart][l], b);
            }
            // The pair just added is flushed too but is counted afterwards. In an unbroken run the
            // first flush thus comes with the 241st pair of groups, and later ones after 240 more.
            if (sum == Sum::running && groups >= 480) flush();
            groups += 2;
        }
        // At most 15 pixels are left here. With 15 and fourFirst, a group of eight and one of four
        // go to the lanes and 3 pixels stay for the loop below. oneGroup leaves none.
        if (x + 8 <= values.width) addGroup(x + 8);
        if (rest == Rest::fourFirst && x + 4 <= values.width) addGroup(x + 4);
        if (rest == Rest::oneGroup && x < values.width) addGroup(values.width);
        float restOfRow = 0;
        // The leftover pixels of a row have a float sum of their own, which enters a double total
        // at the end of the row. Unselected ones are skipped.
        for (; x < values.width; ++x)
            if (const auto v = pixels[x]) {
                if (sum == Sum::highest) next(highestRest, *v);
                else if (rest == Rest::roundedSingles && squares) restOfRow += *v * *v;
                else next(restOfRow, *v);
            }
        restTotal += restOfRow;
        // Plain sums and squares empty their lanes after each row. A running sum carries them over
        // to the next row, and the highest value is never moved to the totals.
        if (sum != Sum::running && sum != Sum::highest) flush();
    }
    if (sum == Sum::highest) {
        const float* m = lanes[0];
        // A single norm compares the lower half of the lanes with the upper, a relative one
        // compares neighbours. Without NaN the order makes no difference; with NaN it decides
        // which values are lost. The leftover pixels are compared last in each case.
        if (join == Join::alone) {
            float e[4];
            for (int k = 0; k < 4; ++k) e[k] = higher(m[k], m[k + 4]);
            return higher(higher(higher(e[0], e[2]), higher(e[1], e[3])), highestRest);
        }
        auto two = [&](int k) { return join == Join::reference ? higher(m[k + 1], m[k]) : higher(m[k], m[k + 1]); };
        return higher(higher(higher(two(0), two(4)), higher(two(2), two(6))), highestRest);
    }
    // Fetches what a running sum still has in its lanes. The other sums were flushed after their
    // last row, so this adds zeros. The leftovers come last and the four totals are joined either
    // crosswise, 0 with 2, or as neighbours.
    flush();
    if (join == Join::alone) return ((totals[0] + totals[2]) + (totals[1] + totals[3])) + restTotal;
    return restTotal + ((totals[0] + totals[1]) + (totals[2] + totals[3]));
}

// Integer sums are exact.
template<class T>
double inOrder(const Values<T>& values, Sum sum, Rest, Join = Join::alone)
{
    // No order is needed here, so Rest and Join are ignored. Sums stay in 64 bits and are rounded
    // once, when they become a double.
    uint64_t total = 0;
    for (const auto& pixel : values.pixels) {
        const uint64_t v = pixel.value_or(0);
        if (sum == Sum::highest) total = std::max(total, v);
        else total += sum == Sum::running || sum == Sum::plain ? v : v * v;
    }
    return double(total);
}

// Every width up to two vectors and more, and a region large enough for every intermediate sum to be added up.
template<class Check>
void forEverySize(Check check)
{
    for (int width = 1; width <= 70; ++width)
        for (int height : {1, 3}) check(width, height);
    // 691 pixels are 43 pairs of groups and 3 single pixels; 13 rows make 559 pairs, enough for a
    // running sum to be flushed twice before its end.
    check(691, 13);
}

// Integers use their whole range from 0, floats stay between -1000 and 1000, so that the selected
// pixels can be squared and summed without overflow.
template<class T>
constexpr T highest = std::is_same_v<T, float> ? T(1000) : std::numeric_limits<T>::max();
template<class T>
constexpr T lowest = std::is_same_v<T, float> ? T(-1000) : T(0);

// The position of a function is its form: odd ones have three channels, 0 and 1 are norms of one
// image, 2 and 3 of a difference, 4 and 5 relative norms. All are masked.
template<class T, class... Functions>
void checkNorms(Sum sum, Functions... functions)
{
    Random random(8);
    auto check = [&](auto function, int form) {
        forEverySize([&](int width, int height) {
            const int channels = form % 2 ? 3 : 1;
            const bool relative = form > 3;
            SCOPED_TRACE(testing::Message() << "form " << form << ", " << width << "x" << height);
            const Scene<T> scene(random, width, height, channels, lowest<T>, highest<T>);
            // NaN is put into the asked channel of both images, which sums could not bear, as all
            // results would be NaN. One draw is made for every eight pixels, so very small images
            // have none.
            if (std::is_same_v<T, float> && sum == Sum::highest) // which NaN survive depends on the order
                for (const auto* image : {&scene.a, &scene.b})
                    for (int i = 0; i < width * height / 8; ++i)
                        image->at(random.value(0, width - 1), random.value(0, height - 1), scene.channel) = T(NAN);

            const bool squares = sum == Sum::squares;
            // Squares need no absolute value. Integer differences are taken as larger minus
            // smaller, since T is unsigned and a negative difference would wrap around.
            auto magnitude = [&](T v) { return squares ? v : T(std::fabs(v)); };
            auto difference = [&](T a, T b) { return magnitude(std::is_same_v<T, float> || a > b ? a - b : b - a); };
            const Values<T> differences(scene, true, difference);
            const Values<T> first(scene, true, [&](T a, T) { return magnitude(a); });
            const Values<T> second(scene, true, [&](T, T b) { return magnitude(b); });

            // One channel adds four leftover pixels as half a group, except for squares. Squares
            // of one channel also use two sets of lanes, unless the norm is relative.
            const Rest rest = channels == 1 && !squares ? Rest::fourFirst : Rest::singles;
            const Sum order = squares && channels == 1 && !relative ? Sum::squaresApart : sum;
            double expected =
                inOrder(form < 2 ? first : differences, order, rest, relative ? Join::difference : Join::alone);
            // For norms that are not relative a reference of 1 leaves the result as it is and
            // makes the expected status qorResultOk.
            const double reference = relative ? inOrder(second, order, rest, Join::reference) : 1;
            // With a zero reference, NaN must become minus infinity, a positive norm becomes
            // infinity and 0 / 0 stays NaN. The library is expected to write this result even
            // though it reports the zero reference. The root is taken after the division, not of
            // each norm.
            expected = reference == 0 && std::isnan(expected) ? -INFINITY : expected / reference;
            if (squares) expected = std::sqrt(expected);

            double norm = -1;
            EXPECT_EQ(scene(function, &norm), reference ? qorResultOk : qorResultZeroReference);
            EXPECT_TRUE(same(norm, expected)) << norm << " instead of " << expected;
        });
    };
    // The comma fold runs from left to right, so form numbers the functions in the order in which
    // they were given.
    int form = 0;
    (check(functions, form++), ...);
}

// Pixels that differ little from their mean, as every other size has them, make the deviations of floats need a second
// pass.
template<class T, class... Functions>
void checkDeviations(Functions... functions)
{
    Random random(9);
    auto check = [&](auto function, int form) {
        forEverySize([&](int width, int height) {
            // Forms 0 and 1 have one channel, 2 and 3 have three; the odd ones are masked.
            const int channels = form < 2 ? 1 : 3;
            const bool masked = form % 2, narrow = width % 2;
            SCOPED_TRACE(testing::Message() << "form " << form << ", " << width << "x" << height);
            // Odd widths draw from the top tenth of the range: from 225 to 255 for 8 bits, from
            // 900 to 1000 for floats. Even widths use all of it.
            const Scene<T> scene(random, width, height, channels, narrow ? highest<T> / 10 * 9 : lowest<T>, highest<T>,
                                 masked);

            // Masked pixels are left over singly. Without a mask, one channel pads them to a
            // group, and three channels round each square before it is added.
            const Rest rest = masked ? Rest::singles : channels == 1 ? Rest::oneGroup : Rest::roundedSingles;
            const Values<T> values(scene, masked, [](T v, T) { return v; });
            const double n = values.count(), mean = n ? inOrder(values, Sum::plain, rest) / n : 0;
            double deviation = n ? inOrder(values, Sum::squares, rest) / n : 0;
            // The mean of the squares less the square of the mean, rounded once. The difference
            // may come out slightly negative, and fabs keeps the root from giving NaN.
            deviation = std::sqrt(std::fabs(std::fma(-mean, mean, deviation)));
            // If the variance is below a twentieth of the squared mean, too many digits have
            // cancelled. Floats from 900 to 1000 have a variance near 833 against about 45000, so
            // the deviations from the mean are summed instead. An empty mask has mean 0, which
            // fails the comparison and so avoids a division by 0.
            if (std::is_same_v<T, float> && mean * 0.05 * mean > deviation * deviation) {
                const Values<T> apart(scene, masked, [&](T v, T) { return T(v - T(mean)); });
                deviation = std::sqrt(inOrder(apart, Sum::squares, rest) / n);
            }

            // An empty mask is no error here: both results must become 0, not stay at -1.
            double results[2] = {-1, -1};
            EXPECT_EQ(scene(function, &results[0], &results[1]), qorResultOk);
            EXPECT_TRUE(sameValues(results, std::array{mean, deviation}));
        });
    };
    int form = 0;
    (check(functions, form++), ...);
}

template<class T, class... Functions>
void checkMeans(Functions... functions)
{
    Random random(10);
    auto check = [&](auto function, int channels) {
        forEverySize([&](int width, int height) {
            SCOPED_TRACE(testing::Message() << channels << " channels, " << width << "x" << height);
            const Scene<T> scene(random, width, height, channels, lowest<T>, highest<T>);
            const Values<T> values(scene, true, [](T v, T) { return v; });
            const double n = values.count();
            double mean = -1;
            EXPECT_EQ(scene(function, &mean), qorResultOk);
            // The mean alone keeps a running sum across rows, unlike the mean that comes with a
            // deviation, so the two may differ in their last digits.
            EXPECT_TRUE(same(mean, n ? inOrder(values, Sum::running, Rest::singles) / n : 0));
        });
    };
    // exchange returns 1 for the first function and 3 afterwards. The list must therefore start
    // with the one-channel function.
    int channels = 1;
    (check(functions, std::exchange(channels, 3)), ...);
}

// Few different values, so that the extremes occur several times; every subset of the four results.
template<class T, class... Functions>
void checkExtremes(Functions... functions)
{
    Random random(11);
    auto check = [&](auto function, int form) {
        forEverySize([&](int width, int height) {
            SCOPED_TRACE(testing::Message() << "form " << form << ", " << width << "x" << height);
            // The values span at most 30 below either the type's highest value or 30 itself, so in
            // a large region they repeat often and the lower case reaches down to 0.
            const T high = random.value(0, 1) ? highest<T> : T(30);
            const Scene<T> scene(random, width, height, form < 2 ? 1 : 3, T(high - random.value(0, 30)), high,
                                 form % 2);
            const Values<T> values(scene, form % 2, [](T v, T) { return v; });
            // If no pixel is selected, these zeros are what the function has to write, together
            // with qorResultMaskEmpty.
            float least = 0, most = 0;
            QoriPos leastAt{}, mostAt{};
            bool found = false;
            for (int i = 0; i < int(values.pixels.size()); ++i)
                if (const auto v = values.pixels[i]) {
                    const QoriPos here{i % width, i / width};
                    // Strict comparisons keep the first place of an extreme in the order of the
                    // rows. found makes the first selected pixel count whatever its value.
                    if (!found || *v < least) least = float(*v), leastAt = here;
                    if (!found || *v > most) most = float(*v), mostAt = here;
                    found = true;
                }
            // Each bit of wanted asks for one result; the others are passed as null pointers.
            // Their variables must still hold -7, a value no pixel or position can have here.
            for (int wanted = 0; wanted < 16; ++wanted) {
                float values[] = {-7, -7};
                QoriPos positions[] = {{-7, -7}, {-7, -7}};
                EXPECT_EQ(scene(function, wanted & 1 ? &values[0] : nullptr, wanted & 2 ? &values[1] : nullptr,
                                wanted & 4 ? &positions[0] : nullptr, wanted & 8 ? &positions[1] : nullptr),
                          found ? qorResultOk : qorResultMaskEmpty);
                auto expect = [&](bool asked, auto expected) { return asked ? float(expected) : -7.0f; };
                EXPECT_TRUE(sameValues(std::array{values[0], values[1], float(positions[0].x), float(positions[0].y),
                                                  float(positions[1].x), float(positions[1].y)},
                                       std::array{expect(wanted & 1, least), expect(wanted & 2, most),
                                                  expect(wanted & 4, leastAt.x), expect(wanted & 4, leastAt.y),
                                                  expect(wanted & 8, mostAt.x), expect(wanted & 8, mostAt.y)}));
            }
        });
    };
    int form = 0;
    (check(functions, form++), ...);
}

// `grown` gives a selected pixel of the accumulator from its old value and the sources. The others keep their bits.
template<class T, int sources, bool masked, class Function, class... Weight>
void checkAccumulation(Function function, float (*grown)(float, float, float), Weight... weight)
{
    Random random(12);
    for (int width = 1; width <= 40; ++width) {
        SCOPED_TRACE(testing::Message() << "width " << width);
        const Scene<T> scene(random, width, 3, 1, lowest<T>, highest<T>, masked);
        const TestImage<float> sum(width, 3);
        random.fill(sum);
        // Adding 0 to -0.0 gives +0.0, so this pixel shows whether an unselected one was really
        // left alone or had a zero added to it.
        sum.at(width / 2, 1) = -0.0f;
        const TestImage before = sum;

        const T *p = scene.a.data(), *q = scene.b.data();
        const uint8_t* m = scene.mask.data();
        const int step = int(scene.a.step()), maskStep = int(scene.mask.step());
        // The accumulator is read and written by the function; its size and the weight, if there
        // is one, follow the sources and the mask.
        auto run = [&](auto... images) {
            return function(images..., sum.data(), int(sum.step()), sum.size(), weight...);
        };
        {
            // The block ends before the comparison, so just the tested call runs under the traps.
            const Traps traps;
            QorResult result;
            if constexpr (sources == 2 && masked) result = run(p, step, q, step, m, maskStep);
            else if constexpr (sources == 2) result = run(p, step, q, step);
            else if constexpr (masked) result = run(p, step, m, maskStep);
            else result = run(p, step);
            EXPECT_EQ(result, qorResultOk);
        }
        EXPECT_TRUE(samePixels(sum, [&](int x, int y, int) {
            const float old = before.at(x, y);
            // The second image is passed to grown even if the function has one source; those
            // lambdas ignore it.
            return masked && !scene.mask.at(x, y) ? old : grown(old, scene.a.at(x, y), scene.b.at(x, y));
        }));
    }
}

} // namespace

// Each list has six functions in the order that checkNorms counts on: the norm, the norm of a
// difference and the relative norm, each first for one channel and then for three.
TEST(Stats, NormsInTheirOrder)
{
    checkNorms<uint8_t>(Sum::highest, qoriNorm_Inf_8u_C1MR, qoriNorm_Inf_8u_C3CMR, qoriNormDiff_Inf_8u_C1MR,
                        qoriNormDiff_Inf_8u_C3CMR, qoriNormRel_Inf_8u_C1MR, qoriNormRel_Inf_8u_C3CMR);
    checkNorms<uint8_t>(Sum::plain, qoriNorm_L1_8u_C1MR, qoriNorm_L1_8u_C3CMR, qoriNormDiff_L1_8u_C1MR,
                        qoriNormDiff_L1_8u_C3CMR, qoriNormRel_L1_8u_C1MR, qoriNormRel_L1_8u_C3CMR);
    checkNorms<uint8_t>(Sum::squares, qoriNorm_L2_8u_C1MR, qoriNorm_L2_8u_C3CMR, qoriNormDiff_L2_8u_C1MR,
                        qoriNormDiff_L2_8u_C3CMR, qoriNormRel_L2_8u_C1MR, qoriNormRel_L2_8u_C3CMR);
    checkNorms<uint16_t>(Sum::highest, qoriNorm_Inf_16u_C1MR, qoriNorm_Inf_16u_C3CMR, qoriNormDiff_Inf_16u_C1MR,
                         qoriNormDiff_Inf_16u_C3CMR, qoriNormRel_Inf_16u_C1MR, qoriNormRel_Inf_16u_C3CMR);
    checkNorms<uint16_t>(Sum::plain, qoriNorm_L1_16u_C1MR, qoriNorm_L1_16u_C3CMR, qoriNormDiff_L1_16u_C1MR,
                         qoriNormDiff_L1_16u_C3CMR, qoriNormRel_L1_16u_C1MR, qoriNormRel_L1_16u_C3CMR);
    checkNorms<uint16_t>(Sum::squares, qoriNorm_L2_16u_C1MR, qoriNorm_L2_16u_C3CMR, qoriNormDiff_L2_16u_C1MR,
                         qoriNormDiff_L2_16u_C3CMR, qoriNormRel_L2_16u_C1MR, qoriNormRel_L2_16u_C3CMR);
    checkNorms<float>(Sum::highest, qoriNorm_Inf_32f_C1MR, qoriNorm_Inf_32f_C3CMR, qoriNormDiff_Inf_32f_C1MR,
                      qoriNormDiff_Inf_32f_C3CMR, qoriNormRel_Inf_32f_C1MR, qoriNormRel_Inf_32f_C3CMR);
    checkNorms<float>(Sum::plain, qoriNorm_L1_32f_C1MR, qoriNorm_L1_32f_C3CMR, qoriNormDiff_L1_32f_C1MR,
                      qoriNormDiff_L1_32f_C3CMR, qoriNormRel_L1_32f_C1MR, qoriNormRel_L1_32f_C3CMR);
    checkNorms<float>(Sum::squares, qoriNorm_L2_32f_C1MR, qoriNorm_L2_32f_C3CMR, qoriNormDiff_L2_32f_C1MR,
                      qoriNormDiff_L2_32f_C3CMR, qoriNormRel_L2_32f_C1MR, qoriNormRel_L2_32f_C3CMR);
}

// The lists for deviations go from one channel to three, each without and then with a mask. The
// lists for means hold the masked functions for one and three channels.
TEST(Stats, MeansAndDeviationsInTheirOrder)
{
    checkDeviations<uint8_t>(qoriMean_StdDev_8u_C1R, qoriMean_StdDev_8u_C1MR, qoriMean_StdDev_8u_C3CR,
                             qoriMean_StdDev_8u_C3CMR);
    checkDeviations<uint16_t>(qoriMean_StdDev_16u_C1R, qoriMean_StdDev_16u_C1MR, qoriMean_StdDev_16u_C3CR,
                              qoriMean_StdDev_16u_C3CMR);
    checkDeviations<float>(qoriMean_StdDev_32f_C1R, qoriMean_StdDev_32f_C1MR, qoriMean_StdDev_32f_C3CR,
                           qoriMean_StdDev_32f_C3CMR);
    checkMeans<uint8_t>(qoriMean_8u_C1MR, qoriMean_8u_C3CMR);
    checkMeans<uint16_t>(qoriMean_16u_C1MR, qoriMean_16u_C3CMR);
    checkMeans<float>(qoriMean_32f_C1MR, qoriMean_32f_C3CMR);
}

TEST(Stats, ExtremesAreFoundWhereTheyComeFirst)
{
    checkExtremes<uint8_t>(qoriMinMaxIndx_8u_C1R, qoriMinMaxIndx_8u_C1MR, qoriMinMaxIndx_8u_C3CR,
                           qoriMinMaxIndx_8u_C3CMR);
    checkExtremes<uint16_t>(qoriMinMaxIndx_16u_C1R, qoriMinMaxIndx_16u_C1MR, qoriMinMaxIndx_16u_C3CR,
                            qoriMinMaxIndx_16u_C3CMR);
    checkExtremes<float>(qoriMinMaxIndx_32f_C1R, qoriMinMaxIndx_32f_C1MR, qoriMinMaxIndx_32f_C3CR,
                         qoriMinMaxIndx_32f_C3CMR);
}

TEST(Stats, AccumulatorsGrowWhereTheMaskIsSet)
{
    auto sum = [](float old, float s, float) { return old + s; };
    checkAccumulation<uint8_t, 1, false>(qoriAdd_8u32f_C1IR, sum);
    checkAccumulation<uint16_t, 1, false>(qoriAdd_16u32f_C1IR, sum);
    checkAccumulation<uint8_t, 1, true>(qoriAdd_8u32f_C1IMR, sum);
    checkAccumulation<uint16_t, 1, true>(qoriAdd_16u32f_C1IMR, sum);
    checkAccumulation<float, 1, true>(qoriAdd_32f_C1IMR, sum);

    // The functions without a mask fuse the product with the old value, the masked ones round the
    // product first. The products of two sources below are divided in the same way.
    auto square = [](float old, float s, float) { return std::fma(s, s, old); };
    auto roundedSquare = [](float old, float s, float) { return old + s * s; };
    checkAccumulation<uint8_t, 1, false>(qoriAddSquare_8u32f_C1IR, square);
    checkAccumulation<uint16_t, 1, false>(qoriAddSquare_16u32f_C1IR, square);
    checkAccumulation<float, 1, false>(qoriAddSquare_32f_C1IR, square);
    checkAccumulation<uint8_t, 1, true>(qoriAddSquare_8u32f_C1IMR, roundedSquare);
    checkAccumulation<uint16_t, 1, true>(qoriAddSquare_16u32f_C1IMR, roundedSquare);
    checkAccumulation<float, 1, true>(qoriAddSquare_32f_C1IMR, roundedSquare);

    auto product = [](float old, float s, float t) { return std::fma(s, t, old); };
    auto roundedProduct = [](float old, float s, float t) { return old + s * t; };
    checkAccumulation<uint8_t, 2, false>(qoriAddProduct_8u32f_C1IR, product);
    checkAccumulation<uint16_t, 2, false>(qoriAddProduct_16u32f_C1IR, product);
    checkAccumulation<float, 2, false>(qoriAddProduct_32f_C1IR, product);
    checkAccumulation<uint8_t, 2, true>(qoriAddProduct_8u32f_C1IMR, roundedProduct);
    checkAccumulation<uint16_t, 2, true>(qoriAddProduct_16u32f_C1IMR, roundedProduct);
    checkAccumulation<float, 2, true>(qoriAddProduct_32f_C1IMR, roundedProduct);

    // Moves the old value by 0.3 of its distance from the pixel: 10 and a pixel of 20 give 13.
    // Here the masked and unmasked functions round alike.
    auto average = [](float old, float s, float) { return std::fma(s - old, 0.3f, old); };
    checkAccumulation<uint8_t, 1, false>(qoriAddWeighted_8u32f_C1IR, average, 0.3f);
    checkAccumulation<uint16_t, 1, false>(qoriAddWeighted_16u32f_C1IR, average, 0.3f);
    checkAccumulation<float, 1, false>(qoriAddWeighted_32f_C1IR, average, 0.3f);
    checkAccumulation<uint8_t, 1, true>(qoriAddWeighted_8u32f_C1IMR, average, 0.3f);
    checkAccumulation<uint16_t, 1, true>(qoriAddWeighted_16u32f_C1IMR, average, 0.3f);
    checkAccumulation<float, 1, true>(qoriAddWeighted_32f_C1IMR, average, 0.3f);
    // This one writes a separate destination, so the old value plays no part: the result lies 0.3
    // of the way from the second source to the first.
    checkAccumulation<float, 2, false>(
        qoriAddWeighted_32f_C1R, [](float, float s, float t) { return std::fma(s - t, 0.3f, t); }, 0.3f);
}

template<class T, class Function, class ConstantFunction, class Value>
static void checkDifferences(Function function, ConstantFunction withConstant, std::initializer_list<Value> constants,
                             int channels = 1)
{
    // Unsigned pixels need the larger minus the smaller, or the difference would wrap around: 3
    // and 5 are 2 apart, not 254.
    auto distance = [](T a, T b) { return std::is_same_v<T, float> ? T(std::fabs(a - b)) : T(a > b ? a - b : b - a); };
    Random random(13);
    for (int width = 1; width <= 70; ++width) {
        SCOPED_TRACE(testing::Message() << channels << " channels, width " << width);
        const TestImage<T> a(width, 2, channels), b(width, 2, channels);
        random.fill(a);
        random.fill(b);
        // At least one pair of pixels is equal and has to give 0.
        b.at(0, 0) = a.at(0, 0);
        const int step = int(a.step());
        // Runs a call twice, into a separate image and over its own source, and both must give the
        // same pixels. The copy keeps a unchanged for the expected values.
        auto check = [&](auto call, auto expected) {
            const TestImage<T> result(width, 2, channels), inPlace = a;
            EXPECT_EQ(call(a.data(), result.data()), 0);
            EXPECT_EQ(call(inPlace.data(), inPlace.data()), 0);
            EXPECT_TRUE(samePixels(result, expected));
            EXPECT_TRUE(samePixels(inPlace, expected));
        };
        check([&](const T* src, T* dst) { return function(src, step, b.data(), step, dst, step, a.size()); },
              [&](int x, int y, int c) { return distance(a.at(x, y, c), b.at(x, y, c)); });
        for (const Value value : constants) {
            // The constant is brought into the range of the pixels before the difference is taken:
            // for 8 bits 300 counts as 255 and -5 as 0. Only the first channel is read below, as
            // the list of constants is empty for three channels.
            const T constant = std::is_same_v<T, float> ? T(value) : T(std::clamp<Value>(value, lowest<T>, highest<T>));
            check([&](const T* src, T* dst) { return withConstant(src, step, dst, step, a.size(), value); },
                  [&](int x, int y, int) { return distance(a.at(x, y), constant); });
        }
    }
}

TEST(Stats, AbsoluteDifferences)
{
    checkDifferences<uint8_t>(qoriAbsDiff_8u_C1R, qoriAbsDiffC_8u_C1R, {-5, 100, 300});
    // The empty list needs its type spelled out, because Value can't be deduced from empty braces.
    // The function for constants is then passed but not called.
    checkDifferences<uint8_t>(qoriAbsDiff_8u_C3R, qoriAbsDiffC_8u_C1R, std::initializer_list<int>{}, 3);
    checkDifferences<uint16_t>(qoriAbsDiff_16u_C1R, qoriAbsDiffC_16u_C1R, {-5, 1000, 70000});
    checkDifferences<float>(qoriAbsDiff_32f_C1R, qoriAbsDiffC_32f_C1R, {-0.5f, 7.0f});
}

template<class T>
static void checkMotionHistory(QorResult (*update)(const T*, int32_t, float*, int32_t, QoriRegionSize, float, float))
{
    // For floats a NaN in the silhouette counts as moving and -0.0 as still. For integers these
    // are plain 1 and 0.
    const T moving = std::is_same_v<T, float> ? std::numeric_limits<T>::quiet_NaN() : T(1), still = T(-0.0f);
    for (const int repeated : {1, 9}) { // at one pixel at a time, and sixteen
        // With time 15 and duration 10, entries before 5 are cleared: 4.9 and -1 become 0, while 5
        // itself stays and so does 20, which lies later than the present. Moving pixels become 15
        // even where the history holds NaN.
        const float history[] = {0, 4.9f, 5, 9, 20, -1}, kept[] = {0, 0, 5, 9, 20, 0};
        const TestImage<T> silhouette(6 * repeated, 2);
        const TestImage<float> result(6 * repeated, 2);
        for (int x = 0; x < 6 * repeated; ++x) {
            silhouette.at(x, 0) = still, silhouette.at(x, 1) = moving;
            result.at(x, 0) = history[x % 6], result.at(x, 1) = NAN;
        }
        auto updateFor = [&](float duration) {
            return update(silhouette.data(), int(silhouette.step()), result.data(), int(result.step()), result.size(),
                          15, duration);
        };
        {
            const Traps traps;
            // 15 - 1000 is below all entries, so nothing is cleared. The NaN duration that follows
            // clears nothing either, but it is tried outside the traps.
            EXPECT_EQ(updateFor(1000), qorResultOk);
        }
        EXPECT_EQ(updateFor(NAN), qorResultOk);
        EXPECT_TRUE(samePixels(result, [&](int x, int y, int) { return y ? 15 : history[x % 6]; }));
        EXPECT_EQ(updateFor(10), qorResultOk);
        EXPECT_TRUE(samePixels(result, [&](int x, int y, int) { return y ? 15 : kept[x % 6]; }));
        EXPECT_EQ(updateFor(-1), qorResultValueOutOfRange);
    }
}

TEST(Stats, MotionHistory)
{
    checkMotionHistory(qoriUpdateMotionHistory_8u32f_C1IR);
    checkMotionHistory(qoriUpdateMotionHistory_16u32f_C1IR);
    checkMotionHistory(qoriUpdateMotionHistory_32f_C1IR);
}

// Figures worked out by hand.
TEST(Stats, KnownResults)
{
    const std::vector<uint8_t> mask(64, 1), none(64, 0);
    double norm, deviation;

    // At 2^24 a float can't hold the next odd number. The norm first adds the two ones, which
    // share a lane, and gets 16777218. The running mean adds them singly, and each is rounded
    // away: 16777216 / 32 = 524288. The mean with deviation adds like the norm, hence 16777218 /
    // 32.
    float row[48] = {16777216};
    row[16] = row[24] = 1;
    qoriNorm_L1_32f_C1MR(row, 128, mask.data(), 32, {32, 1}, &norm);
    EXPECT_EQ(norm, 16777218);
    qoriMean_32f_C1MR(row, 128, mask.data(), 32, {32, 1}, &norm);
    EXPECT_EQ(norm, 524288);
    qoriMean_StdDev_32f_C1R(row, 128, {32, 1}, &norm, nullptr);
    EXPECT_EQ(norm, 524288.0625);

    const float nan = std::numeric_limits<float>::quiet_NaN(), infinity = std::numeric_limits<float>::infinity();
    // These pixels share lane 0. NaN replaces the 5, the zero at pixel 24 then replaces the NaN,
    // and 1 is the highest after that. So the result is 1, though 5 was there.
    float overtaken[48] = {5};
    overtaken[16] = nan;
    overtaken[32] = 1;
    qoriNorm_Inf_32f_C1MR(overtaken, 192, mask.data(), 48, {48, 1}, &norm);
    EXPECT_EQ(norm, 1);

    // The mean square is (1 + 9) / 2 = 5, less 2 * 2 leaves a deviation of 1. The relative norm is
    // the root of (9 + 16) / 16.
    const uint8_t oneAndThree[] = {1, 3}, a[] = {3, 0}, b[] = {0, 4};
    qoriMean_StdDev_8u_C1R(oneAndThree, 2, {2, 1}, &norm, &deviation);
    EXPECT_EQ(norm, 2);
    EXPECT_EQ(deviation, 1);
    EXPECT_EQ(qoriNormRel_L2_8u_C1MR(a, 2, b, 2, mask.data(), 2, {2, 1}, &norm), qorResultOk);
    EXPECT_EQ(norm, 1.25);

    // Three results of a zero reference: 1 / 0 is infinity, NaN over 0 is reported as minus
    // infinity, and with nothing selected 0 / 0 gives the NaN of x86 processors, whose sign bit is
    // set.
    const float zero = 0, one = 1;
    EXPECT_EQ(qoriNormRel_L1_32f_C1MR(&one, 4, &zero, 4, mask.data(), 1, {1, 1}, &norm), qorResultZeroReference);
    EXPECT_EQ(norm, infinity);
    EXPECT_EQ(qoriNormRel_L1_32f_C1MR(&nan, 4, &zero, 4, mask.data(), 1, {1, 1}, &norm), qorResultZeroReference);
    EXPECT_EQ(norm, -infinity);
    EXPECT_EQ(qoriNormRel_L1_32f_C1MR(&one, 4, &one, 4, none.data(), 1, {1, 1}, &norm), qorResultZeroReference);
    EXPECT_TRUE(std::isnan(norm) && std::signbit(norm));
}

// Partial sums of 32 bits would overflow within these rows, and products of a row and a step of 32 bits between them.
TEST(Stats, LargeRegions)
{
    const int width = 1100000;
    const std::vector<uint8_t> mask(width, 1), bytes(width, 255);
    const std::vector<uint16_t> words(width, 65535);
    double norm;
    qoriNorm_L2_8u_C1MR(bytes.data(), width, mask.data(), width, {width, 1}, &norm);
    // The sum is about 7.2e10, far above 2^32. Even the squares of 16 bits add up to about 4.7e15,
    // still below 2^53, so all expected sums are exact in a double.
    EXPECT_EQ(norm, std::sqrt(width * 65025.0));
    qoriNorm_L1_16u_C1MR(words.data(), 2 * width, mask.data(), width, {width, 1}, &norm);
    EXPECT_EQ(norm, width * 65535.0);
    qoriNorm_L2_16u_C1MR(words.data(), 2 * width, mask.data(), width, {width, 1}, &norm);
    EXPECT_EQ(norm, std::sqrt(width * 65535.0 * 65535.0));

    // Rows lie about 10^9 bytes apart: the step fits into 32 bits, but the last row starts some 3
    // * 10^9 bytes in, which a signed 32-bit offset can't hold. The highest value is in that row.
    const TestImage<uint8_t> farApart(1, 4, 1, {.gap = 1000000000});
    for (int y = 0; y < 4; ++y) farApart.at(0, y) = uint8_t(y);
    float most;
    QoriPos at;
    EXPECT_EQ(qoriMinMaxIndx_8u_C1R(farApart.data(), int(farApart.step()), {1, 4}, nullptr, &most, nullptr, &at), 0);
    EXPECT_EQ(most, 3);
    EXPECT_EQ(at.y, 3);
}

// As many white pixels as 65536x65540, whose squares pass 2^64.
TEST(Stats, SquaresOfAnyRegionAreSummedExactly)
{
    using namespace qor::stats;
    // Sixteen 16-bit pixels fill a register, so this loop stands for the whole region without
    // needing memory for it.
    constexpr int64_t registers = 65540 * (65536 / 16);
    Squares<uint16_t> squares;
    for (int64_t i = 1; i <= registers; ++i) {
        squares.add(qor::filled<uint16_t>(65535));
        // widen has to be called after at most stepsHeld additions. What was added since the last
        // call, if anything, is left for total to take in.
        if (i % ExactSum::stepsHeld == 0) squares.widen();
    }
    EXPECT_EQ(toDouble(squares.total()), 65536.0 * 65540 * 65535 * 65535);
}

// Upper halves of registers that stay in use slow a caller's SSE code.
TEST(Stats, LeaveTheUpperHalvesFree)
{
#ifndef NDEBUG
    GTEST_SKIP() << "GCC frees them only in a release build";
#endif
    unsigned eax, other;
    // Bit 2 of eax in this leaf of cpuid tells whether xgetbv accepts 1 in ecx. Without it the
    // instruction below would fault, so the test is skipped.
    if (!__get_cpuid_count(13, 1, &eax, &other, &other, &other) || !(eax & 4))
        GTEST_SKIP() << "the processor won't tell";
    auto areInUse = [] {
        unsigned states, high;
        // With 1 in ecx, xgetbv returns the register states that are in use; bit 2 stands for the
        // upper halves of the 256-bit registers. The memory clobber keeps the compiler from moving
        // memory accesses across it.
        asm volatile("xgetbv" : "=a"(states), "=d"(high) : "c"(1) : "memory");
        return states & 4;
    };
    // 21 pixels are more than one round of sixteen, so the vector loop and the handling of
    // leftover pixels both run.
    const std::vector<uint8_t> mask(21, 1);
    const std::vector<float> row(21, 1);
    double norm;
    float most;
    qoriNorm_L1_32f_C1MR(row.data(), 84, mask.data(), 21, {21, 1}, &norm);
    EXPECT_FALSE(areInUse());
    qoriMinMaxIndx_8u_C1R(mask.data(), 21, {21, 1}, nullptr, &most, nullptr, nullptr);
    EXPECT_FALSE(areInUse());
}

TEST(Stats, ExtremesOfAllChannels)
{
    const TestImage<uint16_t> image(6, 6, 3);
    for (int y = 0; y < 6; ++y)
        for (int x = 0; x < 6; ++x)
            for (int c = 0; c < 3; ++c) image.at(x, y, c) = 50;
    // Each channel has its extremes at places of its own, and their values differ by the channel
    // number, so mixed-up channels would show. 60000 exceeds the signed 16-bit range and would
    // look negative in a signed comparison.
    const QoriPos low[] = {{2, 3}, {4, 0}, {0, 5}}, high[] = {{5, 5}, {0, 0}, {1, 2}};
    for (int c = 0; c < 3; ++c) {
        image.at(low[c].x, low[c].y, c) = uint16_t(c);
        image.at(high[c].x, high[c].y, c) = uint16_t(60000 + c);
    }
    uint16_t least[3], most[3];
    QoriPos leastAt[3], mostAt[3];
    qor::stats::findExtremesOfChannels<uint16_t>({image.data(), image.step(), 6, 6, 3}, least, most, leastAt, mostAt);
    for (int c = 0; c < 3; ++c) {
        EXPECT_EQ(least[c], c);
        EXPECT_EQ(most[c], 60000 + c);
        EXPECT_TRUE(leastAt[c].x == low[c].x && leastAt[c].y == low[c].y);
        EXPECT_TRUE(mostAt[c].x == high[c].x && mostAt[c].y == high[c].y);
    }
}

// Which fault is reported when there are several.
TEST(Stats, FaultsInTheirOrder)
{
    const std::vector<uint8_t> mask(64), bytes(64);
    const std::vector<uint16_t> words(64);
    const std::vector<float> floats(64), sum(64);
    const uint8_t *m = mask.data(), *u8 = bytes.data();
    const uint16_t* u16 = words.data();
    const float* f = floats.data();
    float* to = const_cast<float*>(sum.data());
    uint8_t* out = const_cast<uint8_t*>(bytes.data());
    double r;
    // A row of four pixels takes 4 bytes in the mask, 8 for 16 bits, 16 for floats and 48 for
    // three float channels. So in the table 47 is too small, 50 is misaligned, and a mask step of
    // 3 is too small.
    const QoriRegionSize size{4, 4}, none{4, 0};
    const QorResult null = qorResultNullPointer, bad = qorResultBadSize, small = qorResultStepTooSmall,
                    odd = qorResultStepMisaligned, channel = qorResultChannelOfInterestOutside;

    // The calls run while the table is built. The functions disagree on a misaligned source with a
    // small mask step, so each is listed with its own answer. In the last two rows 357913942 * 12
    // is 2^32 + 8 and 1431655766 * 3 is 2^32 + 2: cut to 32 bits, the row lengths would equal the
    // steps 8 and 2 and seem to fit.
    const struct
    {
        // Names the table row in a failure message, since all rows are checked by the same
        // statement.
        int line;
        QorResult result, expected;
    } cases[] = {
        // null pointers, sizes, steps, channels
        {__LINE__, qoriNorm_L1_8u_C1MR(u8, 0, m, 0, none, nullptr), null},
        {__LINE__, qoriMean_32f_C1MR(f, 0, nullptr, 0, none, &r), null},
        {__LINE__, qoriMean_StdDev_32f_C3CR(f, 0, none, 0, nullptr, nullptr), bad},
        {__LINE__, qoriMean_StdDev_32f_C3CR(f, 47, size, 0, nullptr, nullptr), small},
        {__LINE__, qoriMean_StdDev_32f_C3CR(f, 50, size, 0, nullptr, nullptr), odd},
        {__LINE__, qoriMean_StdDev_32f_C3CR(f, 48, size, 4, nullptr, nullptr), channel},
        {__LINE__, qoriNormRel_Inf_8u_C3CMR(u8, 12, u8, 12, m, 4, size, 0, &r), channel},
        {__LINE__, qoriAdd_8u32f_C1IR(u8, 0, nullptr, 0, none), null},
        // a misaligned source and a mask that is too small: the sources come first, or all small steps
        {__LINE__, qoriMean_16u_C1MR(u16, 9, m, 3, size, &r), odd},
        {__LINE__, qoriMean_32f_C1MR(f, 17, m, 3, size, &r), small},
        {__LINE__, qoriMean_StdDev_16u_C3CMR(u16, 25, m, 3, size, 1, &r, &r), odd},
        {__LINE__, qoriNorm_L2_32f_C1MR(f, 17, m, 3, size, &r), odd},
        {__LINE__, qoriNormDiff_L2_16u_C1MR(u16, 9, u16, 8, m, 3, size, &r), small},
        {__LINE__, qoriMinMaxIndx_16u_C1MR(u16, 9, m, 3, size, nullptr, nullptr, nullptr, nullptr), small},
        {__LINE__, qoriAddProduct_16u32f_C1IMR(u16, 8, u16, 9, m, 3, to, 16, size), odd},
        {__LINE__, qoriAddSquare_32f_C1IMR(f, 17, m, 3, to, 16, size), small},
        {__LINE__, qoriAdd_16u32f_C1IMR(u16, 8, m, 4, to, 18, size), odd},
        {__LINE__, qoriUpdateMotionHistory_8u32f_C1IR(u8, 5, to, 18, size, 1, -1), odd},
        // rows whose bytes leave 32 bits
        {__LINE__, qoriMean_StdDev_32f_C3CR(f, 8, {357913942, 1}, 1, &r, &r), small},
        {__LINE__, qoriAbsDiff_8u_C3R(u8, 2, u8, 2, out, 2, {1431655766, 1}), small},
    };
    for (const auto& check : cases) EXPECT_EQ(check.result, check.expected) << "line " << check.line;
}
