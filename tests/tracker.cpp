/*
 * Checks the exported pyramidal Lucas-Kanade tracker against plainTrack, a scalar model of the
 * same method, and against pictures whose motion is known. Pyramid samples a picture function into
 * levels, track sizes and initialises the state before it runs the library, and both sides give a
 * Track for each point. The model walks from the top level down to level 0 and lets plainSolve
 * iterate on one level at a time. Byte images must agree bit for bit, wider types within a
 * tolerance. The last tests cover lost features, state sizes and the order in which bad arguments
 * are reported.
 */
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <qorcv/motion.h>

#include <cfloat>
#include <deque>
#include <utility>
#include <vector>

using namespace kit;

namespace {

constexpr float infinity = std::numeric_limits<float>::infinity(), notANumber = std::numeric_limits<float>::quiet_NaN();

// Binds a pixel type to its library constant and entry points, so that the templates below are
// written once for bytes, 16-bit pixels and floats.
template<class T>
struct Functions;
template<>
struct Functions<uint8_t>
{
    static constexpr QorPixelType type = qorPixel8u;
    static constexpr auto init = qoriOpticalFlowPyrLKInit_8u_C1R;
    static constexpr auto track = qoriOpticalFlowPyrLK_8u_C1R;
    // The scale factor -7 multiplies by 2^7, so a pixel of 200 is stored as 25600 and an
    // interpolated value keeps seven fraction bits. The largest, 255 * 128 = 32640, fits 16 bits.
    // The lambda appends the factor, which gives the three `cut` members the same argument list.
    static constexpr auto cut = [](auto... all) { return qoriCopySubpixIntersect_8u16u_C1R_Sfs(all..., -7); };
};
template<>
struct Functions<uint16_t>
{
    static constexpr QorPixelType type = qorPixel16u;
    static constexpr auto init = qoriOpticalFlowPyrLKInit_16u_C1R;
    static constexpr auto track = qoriOpticalFlowPyrLK_16u_C1R;
    static constexpr auto cut = qoriCopySubpixIntersect_16u32f_C1R;
};
template<>
struct Functions<float>
{
    static constexpr QorPixelType type = qorPixel32f;
    static constexpr auto init = qoriOpticalFlowPyrLKInit_32f_C1R;
    static constexpr auto track = qoriOpticalFlowPyrLK_32f_C1R;
    static constexpr auto cut = qoriCopySubpixIntersect_32f_C1R;
};

// Every level samples picture(x, y), which takes the coordinates of level 0 and gives 0 to 255.
template<class T>
struct Pyramid
{
    // A deque does not move its elements when it grows at the end, so levels built earlier stay in
    // place while `images` collects pointers to their pixels.
    std::deque<TestImage<T>> levels;
    // These arrays are what the library reads through header(). Tests change them to inject faults
    // and leave the pixels in `levels` alone.
    std::vector<uint8_t*> images;
    std::vector<QoriRegionSize> sizes;
    std::vector<double> scales;
    std::vector<int32_t> steps;
    // The index of the last level, so there are topLevel + 1 of them.
    int32_t topLevel;

    // Level i is scaled by rate^-i and its size is rounded up, so a 1 by 1 image stays 1 by 1. At
    // rate 2, 21 by 30 becomes 11 by 15 and then 6 by 8. Dividing x by the scale leads back to
    // level 0: pixel 3 of level 1 samples the picture at 6.
    template<class Picture>
    Pyramid(QoriRegionSize size, int topLevel, double rate, Picture picture) : topLevel(topLevel)
    {
        for (int i = 0; i <= topLevel; ++i) {
            const double scale = std::pow(rate, -i);
            const auto& level = levels.emplace_back(std::ceil(size.width * scale), std::ceil(size.height * scale));
            for (int y = 0; y < level.height; ++y)
                for (int x = 0; x < level.width; ++x)
                    level.at(x, y) = T(picture(x / scale, y / scale) * (sizeof(T) == 2 ? 257 : 1));
            images.push_back(reinterpret_cast<uint8_t*>(level.data()));
            sizes.push_back(level.size());
            scales.push_back(scale);
            steps.push_back(level.step());
        }
    }

    // Built anew from the members at each call, so edits to the arrays or to topLevel take effect.
    // The result points into this object and is overwritten by the next call. The fields go in by
    // memcpy, which asks for no alignment of the target.
    const QoriPyramidLevels* header(bool hasSizes = true)
    {
        const QoriPyramidLevels fields{
            images.data(), hasSizes ? sizes.data() : nullptr, scales.data(), steps.data(), nullptr, topLevel};
        return static_cast<QoriPyramidLevels*>(std::memcpy(oddPlace.data(), &fields, sizeof fields));
    }
    WorkBuffer oddPlace{sizeof(QoriPyramidLevels)};
};

// A feature at u in waves(0, 0) appears at u + dx in waves(dx, dy), so dx and dy are the move that
// the tracker should find. The sines sum to at most 2.5, which keeps values between 28 and 228,
// and noise of 20 still fits a byte. Waves in several directions give both gradients something to
// work with.
auto waves(double dx, double dy)
{
    return [=](double u, double v) {
        const double x = u - dx, y = v - dy;
        return 128
               + 40 * (std::sin(x / 11 + y / 29) + std::sin(y / 9 - x / 31) + std::sin(x / 5) * std::sin(y / 6) / 2);
    };
}

struct Settings
{
    int winSize, maxLevel;
    // A level smaller than this in both width and height takes its derivatives from the whole
    // level. Levels have at least one pixel a side, so {1, 1} turns that off.
    QoriRegionSize region = {1, 1};
    int maxIter = 30;
    // The length of a step, in pixels of the current level, under which the iteration stops.
    float threshold = 0.01f;
};

struct Track
{
    QoriPos32f next;
    int status = 0;
    float error = 0;

    // Positions go through `same`, because the tests with a NaN guess expect that NaN back and ==
    // would refuse it. The error is compared by ==, so it has to match exactly.
    bool operator==(const Track& other) const
    {
        return same(next.x, other.next.x) && same(next.y, other.next.y) && status == other.status
               && error == other.error;
    }
    friend std::ostream& operator<<(std::ostream& out, const Track& track)
    {
        return out << track.next.x << ", " << track.next.y << ", status " << track.status << ", error " << track.error;
    }
};

using Points = std::vector<QoriPos32f>;

// The guesses are taken by value because the library overwrites them with the positions found.
// Size query and init must get the same window, region and pixel type, and the state lives in
// `block`, so it is good for this call alone.
template<class T>
std::vector<Track> track(Pyramid<T>& first, Pyramid<T>& second, const Points& points, Points guesses, Settings s)
{
    int32_t size = 0;
    EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(s.winSize, s.region, Functions<T>::type, 0, &size), qorResultOk);
    const WorkBuffer block(size, 21);
    QoriOpticalFlowPyrLKState* state = nullptr;
    EXPECT_EQ(Functions<T>::init(&state, s.region, s.winSize, 0, block.data()), qorResultOk);

    // The model gives statuses from 0 up, so a -1 that the library failed to overwrite shows up in
    // a comparison.
    std::vector<int8_t> statuses(points.size(), -1);
    std::vector<float> errors(points.size(), -1);
    {
        // The scope ends the traps before the results are gathered into a vector.
        const Traps traps;
        // For even windows the second pyramid comes without its sizes, which has to succeed and
        // give the same results as with them.
        EXPECT_EQ(Functions<T>::track(first.header(), second.header(s.winSize % 2), points.data(), guesses.data(),
                                      statuses.data(), errors.data(), points.size(), s.winSize, s.maxLevel, s.maxIter,
                                      s.threshold, state),
                  qorResultOk);
    }
    std::vector<Track> tracks;
    for (size_t i = 0; i < points.size(); ++i) tracks.push_back({guesses[i], statuses[i], errors[i]});
    return tracks;
}

template<class T>
Track trackOne(Pyramid<T>& first, Pyramid<T>& second, QoriPos32f point, QoriPos32f guess, Settings settings)
{
    return track(first, second, {point}, {guess}, settings)[0];
}

// ---- The method, sample by sample

// A window from the exported copies; of bytes it holds 128 times the pixels.
template<class T>
struct PlainWindow
{
    int n;
    std::vector<std::conditional_t<sizeof(T) == 1, uint16_t, float>> samples;
    // Window coordinates of the corner samples that lie in the image, both inclusive. plainSolve
    // intersects these ranges and finds a lost window by an empty one.
    QoriPos first, last;

    PlainWindow(const TestImage<T>& image, QoriPos32f centre, int n) : n(n), samples(n * n)
    {
        Functions<T>::cut(image.data(), image.step(), image.size(), samples.data(), n * sizeof samples[0],
                          QoriRegionSize{n, n}, centre, &first, &last);
    }
    double operator()(int x, int y) const { return samples[y * n + x]; }
};

// The weights 3, 10 and 3 sum to 16 and each difference spans two pixels, hence the division by
// 32. A ramp of 2 a pixel has slopes of 4 and gives (12 + 40 + 12) / 32 = 2. `at` may be a window
// or a lambda over pixels, but must be readable one sample beyond (x, y) on each side.
template<class Samples>
double scharr(const Samples& at, int x, int y, bool down)
{
    auto slope = [&](int i) {
        return down ? at(x + i, y + 1) - at(x + i, y - 1) : at(x + 1, y + i) - at(x - 1, y + i);
    };
    return (3 * slope(-1) + 10 * slope(0) + 3 * slope(1)) / 32;
}

// `outside` means that the two windows share no sample inside the images, `singular` that the
// gradients do not fix a step in both directions. plainTrack reports different positions for the
// two.
enum class Outcome { tracked, outside, singular };

// With `wholeLevel` the derivatives are those of the level's pixels, mixed; else those of the window.
template<class T>
Outcome plainSolve(const TestImage<T>& first, const TestImage<T>& second, QoriPos32f p, QoriPos32f& e, float& error,
                   const Settings& s, bool wholeLevel)
{
    const int n = s.winSize;
    const double unit = sizeof(T) == 1 ? 128 : 1;
    // One sample wider on each side, so that scharr has neighbours at the window's edge. Sample
    // (x, y) of the tracked window is therefore (x + 1, y + 1) here.
    const PlainWindow<T> pattern(first, p, n + 2);
    // Coordinates beyond the level repeat its border pixel, so the border itself makes no
    // gradient. The factor brings pixels to the scale of the window samples.
    auto pixel = [&](int x, int y) {
        return unit * first.at(std::clamp(x, 0, first.width - 1), std::clamp(y, 0, first.height - 1));
    };
    // Window sample (x, y) lies at (u, v) in the level: with n = 5 and p.x = 10.25, sample 0 is at
    // 8.25. The whole-level branch takes the derivative at the four pixels around that spot and
    // mixes them bilinearly; the other one differentiates samples that are interpolated already.
    // The two differ at image borders.
    auto derivative = [&](int x, int y, bool down) {
        const double u = p.x - 0.5 * (n - 1) + x, v = p.y - 0.5 * (n - 1) + y;
        auto along = [&](int row) {
            return std::lerp(scharr(pixel, int(u), row, down), scharr(pixel, int(u) + 1, row, down), u - int(u));
        };
        const double exact =
            wholeLevel ? std::lerp(along(int(v)), along(int(v) + 1), v - int(v)) : scharr(pattern, x + 1, y + 1, down);
        // Whole numbers make the sums below exact, which the bit-for-bit comparison rests on. A
        // byte derivative is at most 16320, and 150 * 150 of its squares come to about 6e12, far
        // below the 2^53 up to which a double holds integers exactly.
        return sizeof(T) == 1 ? std::nearbyint(exact) : exact;
    };

    // There is no earlier step yet. This start keeps the test for cancelling steps from taking an
    // ordinary first step for a reversal.
    double beforeX = first.width + first.height, beforeY = beforeX;
    for (int k = 0; k < s.maxIter; ++k) {
        const PlainWindow<T> current(second, e, n);
        // The pattern's corners are moved by its border of one, then the overlap is taken. If the
        // pattern enters the image at its sample 3 and the current window at 0, summing starts at
        // 2. This is redone in each round because `e` moves.
        const int x0 = std::max(current.first.x, pattern.first.x - 1),
                  x1 = std::min(current.last.x, pattern.last.x - 1);
        const int y0 = std::max(current.first.y, pattern.first.y - 1),
                  y1 = std::min(current.last.y, pattern.last.y - 1);
        if (x1 < x0 || y1 < y0) return Outcome::outside;
        double xx = 0, xy = 0, yy = 0, bx = 0, by = 0, squares = 0;
        for (int y = y0; y <= y1; ++y)
            for (int x = x0; x <= x1; ++x) {
                const double gx = derivative(x, y, false), gy = derivative(x, y, true);
                const double d = pattern(x + 1, y + 1) - current(x, y);
                // Collects the normal equations: the matrix from gradients of the first image, the
                // right side from gradient times difference.
                xx += gx * gx, xy += gx * gy, yy += gy * gy, bx += gx * d, by += gy * d;
                // The error leaves out the last row and column of the overlap, in line with its
                // divisor. An overlap of 5 by 5 puts 25 samples into the matrix and 16 into the
                // error. If it is one sample wide or high, `squares` stays 0 and the division by
                // zero is not reached.
                if (x < x1 && y < y1) squares += d * d;
            }
        // fma rounds once where two operations would round twice, so writing this out plainly
        // could change the last bit and break the exact comparison.
        const double det = std::fma(xx, yy, -(xy * xy));
        // Flat areas and pure edges end here, as does a determinant that rounding pushed below
        // zero.
        if (det < DBL_EPSILON) return Outcome::singular;
        // Cramer's rule for the two unknowns.
        const double dx = std::fma(yy, bx, -(xy * by)) / det, dy = std::fma(xx, by, -(xy * bx)) / det;
        e = {float(e.x + dx), float(e.y + dy)};
        // The root mean square difference, back in pixel units. It was measured at the position
        // before this step, not at the one just stored in `e`.
        error = squares > 0 ? std::sqrt(squares / ((x1 - x0) * (y1 - y0))) / unit : 0;
        // Strictly less, so with a threshold of 0 not even a step of 0 ends the loop here.
        if (dx * dx + dy * dy < s.threshold * s.threshold) break;
        // A step that undoes the previous one to within about 0.00035 would bounce between two
        // places until maxIter. Half of it is taken back, which ends midway between them.
        if (std::max(std::abs(beforeX + dx), std::abs(beforeY + dy)) < std::sqrt(FLT_EPSILON)) {
            e = {float(e.x - dx / 2), float(e.y - dy / 2)};
            break;
        }
        beforeX = dx, beforeY = dy;
    }
    return Outcome::tracked;
}

// Each level's result is the next one's start. `point` and `guess` are in pixels of level 0, `e`
// in those of the current level.
template<class T>
Track plainTrack(const Pyramid<T>& first, const Pyramid<T>& second, QoriPos32f point, QoriPos32f guess, Settings s)
{
    auto times = [](QoriPos32f p, double f) { return QoriPos32f{float(p.x * f), float(p.y * f)}; };
    Track track{guess};
    QoriPos32f e{};
    bool wholeLevel = true;
    for (int level = s.maxLevel; level >= 0; --level) {
        const double scale = first.scales[level];
        // `wholeLevel` still speaks of the level above here, and starts true so that the top level
        // begins at the guess. After a whole-level solve the start comes from track.next by way of
        // level 0, else directly from `e`; the two round differently. scales[1] is read only after
        // a level above, so it exists.
        e = wholeLevel ? times(track.next, scale) : times(e, 1 / first.scales[1]);
        // Once a level is as wide or as high as the region, the larger ones below stay with window
        // derivatives. An image of 160 by 120 with that same region uses whole levels on 1 and 2,
        // but not on 0.
        wholeLevel &= first.sizes[level].width < s.region.width && first.sizes[level].height < s.region.height;
        const Outcome outcome =
            plainSolve(first.levels[level], second.levels[level], times(point, scale), e, track.error, s, wholeLevel);
        const QoriPos32f back{float(e.x / scale), float(e.y / scale)};
        // The status is the level of the loss plus one, so 1 means level 0. A window that went
        // outside reports where it went, a singular one what the last whole-level solve or the
        // guess left. The error returns to 0.
        if (outcome != Outcome::tracked) return {outcome == Outcome::outside ? back : track.next, level + 1};
        if (wholeLevel || level == 0) track.next = back;
    }
    return track;
}

// `beyond` lets points lie past the borders, where windows are partly or wholly outside. The
// braces fix the order of the two draws, so a seed gives the same points everywhere.
Points scattered(int count, QoriRegionSize size, float beyond, Random& random)
{
    Points points(count);
    for (QoriPos32f& p : points)
        p = {random.value(-beyond, size.width + beyond), random.value(-beyond, size.height + beyond)};
    return points;
}

TEST(Tracker, BytesFollowTheMethodToTheBit)
{
    Random random(1);
    for (int winSize = 1; winSize <= 35; ++winSize)
        for (const QoriRegionSize size : {QoriRegionSize{1, 1}, {3, 9}, {8, 2}, {9, 9}, {21, 30}, {90, 70}}) {
            // Windows divisible by 3 use a rate of 1.5, whose scales are not powers of two and so
            // round.
            const double rate = winSize % 3 ? 2 : 1.5;
            // The threshold runs from 0 to 0.03 with the window, and 0 makes every fourth window
            // use up its iterations unless steps cancel. The default region of {1, 1} keeps this
            // test on window derivatives.
            const Settings settings{winSize, random.value(0, 2), {1, 1}, random.value(1, 12), winSize % 4 * 0.01f};
            // Noise is drawn once a pixel while a pyramid is built, so library and model read
            // identical images. The generator is captured by reference to keep one running
            // sequence.
            auto noisy = [&](auto picture) {
                return [&random, picture](double x, double y) { return picture(x, y) + random.value(-20., 20.); };
            };
            Pyramid<uint8_t> first(size, settings.maxLevel, rate, noisy(waves(0, 0)));
            Pyramid<uint8_t> second(size, settings.maxLevel, rate, noisy(waves(1.7, -0.6)));
            const Points points = scattered(12, size, winSize / 2.f, random);
            const std::vector<Track> tracks = track(first, second, points, points, settings);
            for (size_t i = 0; i < points.size(); ++i)
                ASSERT_EQ(tracks[i], plainTrack(first, second, points[i], points[i], settings))
                    << "window " << winSize << ", width " << size.width << ", point " << i;
        }
}

template<class T>
class EveryTracker : public testing::Test
{
};
using Types = testing::Types<uint8_t, uint16_t, float>;
TYPED_TEST_SUITE(EveryTracker, Types);

TYPED_TEST(EveryTracker, StaysCloseToTheMethodWithAnyRegion)
{
    const float position = sizeof(TypeParam) == 1 ? 0.01f : 0.001f;
    // 16-bit pictures are 257 times as large, and 0.005 * 257 is about 1.3.
    const float error = sizeof(TypeParam) == 1 ? 0.05f : sizeof(TypeParam) == 2 ? 1.3f : 0.005f;
    const QoriRegionSize size{160, 120};
    Pyramid<TypeParam> first(size, 2, 2, waves(0, 0)), second(size, 2, 2, waves(3.3, -2.2));
    Random random(2);
    const Points points = scattered(100, size, 0, random);
    // The regions cover a change from whole-level to window derivatives, whole levels throughout,
    // and windows throughout.
    for (const Settings settings : {Settings{7, 2, size}, {12, 2, {200, 200}}, {21, 1}, {63, 1, size}}) {
        const std::vector<Track> tracks = track(first, second, points, points, settings);
        int close = 0;
        for (size_t i = 0; i < points.size(); ++i) {
            const Track found = tracks[i], plain = plainTrack(first, second, points[i], points[i], settings);
            close += found.status == plain.status && std::abs(found.error - plain.error) <= 0.01 * plain.error + error
                     && std::hypot(found.next.x - plain.next.x, found.next.y - plain.next.y) <= position;
        }
        // Two points in a hundred may differ, as rounding can decide when an iteration stops or a
        // matrix is singular.
        EXPECT_GE(close, 98) << "window " << settings.winSize;
    }
}

// ---- Moves that are known

TYPED_TEST(EveryTracker, FindsAMoveLargerThanHalfItsWindow)
{
    // The window reaches 7 pixels from its centre, short of the move of 9.3. On level 2 the move
    // is about 2.3, which it can follow, and the levels below refine that.
    Pyramid<TypeParam> first({200, 160}, 2, 2, waves(0, 0)), second({200, 160}, 2, 2, waves(9.3, -6.2));
    const Points points{{50, 60}, {100.4f, 80.7f}, {150, 110}};
    const std::vector<Track> tracks = track(first, second, points, points, {15, 2, {200, 160}});
    for (size_t i = 0; i < points.size(); ++i) {
        EXPECT_EQ(tracks[i].status, 0);
        EXPECT_NEAR(tracks[i].next.x, points[i].x + 9.3, 0.1);
        EXPECT_NEAR(tracks[i].next.y, points[i].y - 6.2, 0.1);
    }
}

TEST(Tracker, SumsOfBytesDoNotWrapOnBlackAndWhite)
{
    // Cells of 2 by 2 pixels, black or white by a generator seeded with the cell's number, moved
    // right by dx. Without the + 2, x - dx would reach -1, and -1 / 2 is 0, which would make the
    // first cell three pixels wide.
    auto cells = [](int dx) {
        return [=](double x, double y) { return 255 * Random(int(x + 2 - dx) / 2 * 1000 + int(y) / 2).value(0, 1); };
    };
    Pyramid<uint8_t> first({200, 200}, 0, 2, cells(0)), second({200, 200}, 0, 2, cells(1));
    // With 150 * 150 samples of such contrast the sums can far exceed 32 bits.
    for (const int winSize : {15, 31, 150}) {
        const Track found = trackOne(first, second, {100, 100}, {100.5f, 100}, {winSize, 0});
        EXPECT_EQ(found, plainTrack(first, second, {100, 100}, {100.5f, 100}, {winSize, 0}));
        EXPECT_NEAR(found.next.x, 101, 0.02);
    }
}

TYPED_TEST(EveryTracker, StepsThatCancelEndHalfway)
{
    // Started at 6.25, the first step is -0.5 and leads to 5.75, the next is +0.5 and cancels it.
    // Half of that step is taken back, which gives 6. With one iteration the result stays at 5.75.
    auto saddle = [](int factor) { return [=](double x, double y) { return 128 + factor * (x - 6) * (y - 6); }; };
    Pyramid<TypeParam> first({13, 13}, 0, 2, saddle(1)), second({13, 13}, 0, 2, saddle(2));
    for (const int maxIter : {1, 2, 9})
        EXPECT_NEAR(trackOne(first, second, {6, 6}, {6.25f, 6}, {7, 0, {1, 1}, maxIter}).next.x,
                    maxIter == 1 ? 5.75 : 6, 1e-3);
}

// ---- Features that are lost

TYPED_TEST(EveryTracker, LostFeatureKeepsWhatTheSmallLevelsFound)
{
    const QoriRegionSize size{256, 256};
    const QoriPos32f point{128, 128};
    Pyramid<TypeParam> first(size, 3, 2, waves(0, 0)), second(size, 3, 2, waves(4, 0));
    // With the small default region the guess comes back untouched. With the region as large as
    // the image, levels 3 and 2 are solved whole and store their result, near 128 + 4 = 132,
    // before level 1 fails with status 2.
    auto expectLostOnLevel1 = [&] {
        EXPECT_EQ(trackOne(first, second, point, point, {9, 3}), (Track{point, 2}));
        const Track found = trackOne(first, second, point, point, {9, 3, size});
        // The position is compared with itself, so this checks the status and that the error is 0.
        EXPECT_EQ(found, (Track{found.next, 2}));
        EXPECT_NEAR(found.next.x, 132, 0.5);
    };

    // Level 1 is lost first by a missing image in the second pyramid, which is no argument fault,
    // then by new content in the first. Both have to look alike to the caller.
    uint8_t* const image = std::exchange(second.images[1], nullptr);
    expectLostOnLevel1();
    second.images[1] = image;
    Random(0).fill(first.levels[1], 77, 77);
    expectLostOnLevel1();
}

TYPED_TEST(EveryTracker, WindowOutsideIsLostOnTheTopLevel)
{
    Pyramid<TypeParam> pyramid({40, 40}, 2, 2, waves(0, 0));
    const QoriPos32f inside{20, 20};
    // Scaling by powers of two is exact, so each of these returns unchanged from level 2, where
    // status 3 comes from.
    for (const float far : {-60.f, 100.f, 3e9f, infinity, -infinity, notANumber}) {
        EXPECT_EQ(trackOne(pyramid, pyramid, inside, {far, 20}, {7, 2}), (Track{{far, 20}, 3}));
        EXPECT_EQ(trackOne(pyramid, pyramid, {20, far}, inside, {7, 2}), (Track{inside, 3}));
    }
}

TYPED_TEST(EveryTracker, EqualRowsAreSingularAtTheEdgesToo)
{
    Random random(3);
    const Points points = scattered(100, {12, 12}, 0, random);
    // The picture depends on x alone, so the vertical gradient is 0 and the determinant with it.
    // That holds at the edges only if pixels are repeated there; zeros beyond the border would add
    // a gradient. The region exceeds the image, which selects whole-level derivatives.
    for (const double contrast : {0., 210.3}) {
        Pyramid<TypeParam> pyramid({12, 12}, 0, 2, [=](double x, double) { return 230.1 - contrast * (x > 5); });
        for (const Track& found : track(pyramid, pyramid, points, points, {9, 0, {20, 20}})) ASSERT_EQ(found.status, 1);
    }
}

TEST(Tracker, NaNsBesideTheWindowsDoNotReachAFeature)
{
    for (const int n : {3, 9, 13}) {
        auto within = [](double reach, auto picture) {
            return [=](double x, double y) {
                return std::max(std::abs(x - 30.5), std::abs(y - 30.5)) < reach ? picture(x, y) : notANumber;
            };
        };
        const QoriRegionSize size{40, 40}; // strips of the widest window move left
        Pyramid<float> first(size, 0, 2, waves(0, 0)), second(size, 0, 2, waves(0.1, 0.1));
        // The holes leave just the pixels that interpolation needs. For n = 3 at 30.4 the pattern
        // has 5 samples, from 28.4 to 32.4, and a reach of 3 keeps pixels 28 to 33. The second
        // window needs 29 to 32, which a reach of 2 keeps.
        Pyramid<float> firstHoled(size, 0, 2, within((n + 3) / 2., waves(0, 0)));
        Pyramid<float> secondHoled(size, 0, 2, within((n + 1) / 2., waves(0.1, 0.1)));
        const Points points{{10, 10}, {30.4f, 30.4f}}; // the first leaves NaNs in the state
        const Track clean = trackOne(first, second, points[1], points[1], {n, 0});
        EXPECT_EQ(clean.status, 0);
        // Only the second point is compared. Its result must equal that of a run on full images
        // with a fresh state.
        EXPECT_EQ(track(firstHoled, secondHoled, points, points, {n, 0})[1], clean);
    }
}

// ---- Sizes and faults

TEST(Tracker, StateSize)
{
    const struct
    {
        QorPixelType type;
        int32_t large, least;
    } cases[] = {{qorPixel8u, 1'274'534, 978}, {qorPixel16u, 3'813'288, 2220}, {qorPixel32f, 2'561'988, 2076}};
    int32_t size = 0;
    for (const auto& c : cases) {
        EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(21, {640, 480}, c.type, 5, &size), qorResultOk);
        EXPECT_EQ(size, c.large);
        EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(1, {1, 1}, c.type, 0, &size), qorResultOk);
        EXPECT_EQ(size, c.least);
        // Sizes past 32 bits are refused rather than wrapped.
        EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(INT32_MAX, {INT32_MAX, INT32_MAX}, c.type, 0, &size),
                  qorResultSizeOver32Bit);
    }
    // Each call drops the fault that the one before reported, which shows the order: size, pixel
    // type, then the null pointer.
    EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(0, {1, 1}, qorPixel16s, 0, nullptr), qorResultBadSize);
    EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(1, {1, 1}, qorPixel16s, 0, nullptr), qorResultDataTypeUnsupported);
    EXPECT_EQ(qoriOpticalFlowPyrLKGetSize(1, {1, 1}, qorPixel8u, 0, nullptr), qorResultNullPointer);
}

// Faults are added from the last to the first.
TEST(Tracker, ReportsTheFirstFaultAndWritesNothing)
{
    const WorkBuffer block(4000);
    QoriOpticalFlowPyrLKState* state = nullptr;
    // The null state pointer is a fault too, but the empty region is reported first.
    EXPECT_EQ(qoriOpticalFlowPyrLKInit_16u_C1R(nullptr, {1, 0}, 3, 0, block.data()), qorResultBadSize);
    EXPECT_EQ(qoriOpticalFlowPyrLKInit_16u_C1R(&state, {1, 1}, 3, 0, nullptr), qorResultNullPointer);
    ASSERT_EQ(qoriOpticalFlowPyrLKInit_16u_C1R(&state, {1, 1}, 3, 0, block.data()), qorResultOk);

    // A rate of 1 keeps 128 levels at 8 by 8, so the refusal of maxLevel 127 below is not for want
    // of levels.
    Pyramid<uint16_t> first({8, 8}, 127, 1, waves(0, 0)), second({8, 8}, 127, 1, waves(0, 0));
    QoriPos32f point{4, 4}, next{5, 5};
    int8_t status = -1;
    float error = -1;
    // Captures by reference, so the faults added to the pyramids and to `state` reach the next
    // call.
    auto run = [&](Settings s, int count = 1) {
        return qoriOpticalFlowPyrLK_16u_C1R(first.header(), second.header(), &point, &next, &status, &error, count,
                                            s.winSize, s.maxLevel, s.maxIter, s.threshold, state);
    };
    second.sizes[3].width = 0;
    EXPECT_EQ(run({3, 3}), qorResultBadSize);
    // Not empty, but unlike the 8 by 8 of the first pyramid.
    second.sizes[3].width = 1, second.sizes[1].height = 3;
    EXPECT_EQ(run({3, 3}), qorResultBadSize);
    // An image missing in the first pyramid is a fault, whereas in the second it just loses the
    // feature on that level.
    first.images[3] = nullptr;
    EXPECT_EQ(run({3, 3}), qorResultNullPointer);
    first.sizes[2].height = 0;
    EXPECT_EQ(run({3, 3}), qorResultBadSize);
    // A row of eight 16-bit pixels takes 16 bytes.
    first.steps[1] = 15;
    EXPECT_EQ(run({3, 3}), qorResultStepTooSmall);
    // Long enough but odd, and on level 0, so it is reported ahead of the short step of level 1.
    first.steps[0] = 17;
    EXPECT_EQ(run({3, 3}), qorResultStepMisaligned);
    const QoriPyramidLevels zeros{};
    for (const auto& [a, b] : {std::pair(&zeros, second.header()), {first.header(), &zeros}})
        EXPECT_EQ(qoriOpticalFlowPyrLK_16u_C1R(a, b, &point, &next, &status, &error, 1, 3, 0, 1, 1, state),
                  qorResultNullPointer);

    for (const Settings bad : {Settings{3, -1}, {3, 127}, {3, 0, {}, 0}, {3, 0, {}, 1, -0.1f}})
        EXPECT_EQ(run(bad), qorResultBadArgument);
    for (Pyramid<uint16_t>* low : {&first, &second}) {
        // The pyramid now ends below the level that is asked for.
        low->topLevel = 2;
        EXPECT_EQ(run({3, 3}), qorResultBadArgument);
        low->topLevel = 3;
    }
    // The state was initialised for a window of 3. The mismatch outranks the negative level, and
    // with a count of 0 in the next call too.
    EXPECT_EQ(run({5, -1}), qorResultBadSize);
    EXPECT_EQ(run({3, -1}, 0), qorResultBadSize);
    state = nullptr;
    EXPECT_EQ(run({5, -1}), qorResultNullPointer);
    EXPECT_EQ((Track{next, status, error}), (Track{{5, 5}, -1, -1}));
}

} // namespace
