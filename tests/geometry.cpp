/*
 * Compares sub-pixel copies and windows, line sampling and lens undistortion with plain scalar
 * models of the same arithmetic. A typical test fills a random source image, runs the library
 * function, recomputes the samples with plainSample, radialSource or plainSource, and compares the
 * results. The models fix the order of the floating-point steps and how they round, since another
 * grouping can change the last bits. The thread's rounding mode is shared state: where it is set
 * toward zero, it goes back to nearest before anything is compared. The closing tests cover rows
 * that lie far apart, buffer sizes and refused arguments.
 */
#include "motion/subpixel.h"
#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <qorcv/motion.h>

#include <array>

using namespace kit;

namespace {

// Used as offsets, centres and lens coefficients, where a plain conversion to int would be
// undefined.
constexpr float infinity = std::numeric_limits<float>::infinity(), notANumber = std::numeric_limits<float>::quiet_NaN();

// ---- Between the pixels

// Runs check(In(), Out(), copy, window, scale) for all forms; the functions have their scale factor bound.
template<class Check>
void forEachForm(Check check)
{
    // The first two arguments carry only their types, which the generic lambdas of the tests
    // deduce. Forms without a scale factor pass 0, for which plainSample just removes its 14
    // fraction bits.
    check(uint8_t(), uint8_t(), qoriCopySubpix_8u_C1R, qoriCopySubpixIntersect_8u_C1R, 0);
    check(uint16_t(), uint16_t(), qoriCopySubpix_16u_C1R, qoriCopySubpixIntersect_16u_C1R, 0);
    check(float(), float(), qoriCopySubpix_32f_C1R, qoriCopySubpixIntersect_32f_C1R, 0);
    check(uint8_t(), float(), qoriCopySubpix_8u32f_C1R, qoriCopySubpixIntersect_8u32f_C1R, 0);
    check(uint16_t(), float(), qoriCopySubpix_16u32f_C1R, qoriCopySubpixIntersect_16u32f_C1R, 0);
    // A scale of -13 is the lowest plainSample can model: its rounding term is then 1 << 0 and its
    // shift 1. At 40 the shift is 54, so any sum of 8-bit samples gives 0.
    for (const int scale : {-13, -9, -7, 3, 40})
        check(
            uint8_t(), uint16_t(), [=](auto... all) { return qoriCopySubpix_8u16u_C1R_Sfs(all..., scale); },
            [=](auto... all) { return qoriCopySubpixIntersect_8u16u_C1R_Sfs(all..., scale); }, scale);
}

// Which of a sample's neighbours lie in the image.
struct Inside
{
    // False means that the two neighbours along that axis are one repeated edge pixel. The default
    // suits checkCopy, whose source has a margin to read from.
    bool columns = true, rows = true;
};

// A sample from its neighbours: upper left, lower left, upper right, lower right. Beyond an edge they come twice.
template<class In, class Out>
Out plainSample(std::array<In, 4> p, float fx, float fy, int scale, Inside inside = {})
{
    // Bytes to integers go through fixed point with 14 fraction bits. The other forms mix in
    // float, so the two branches round differently and can't be merged.
    if constexpr (std::is_same_v<In, uint8_t> && std::is_integral_v<Out>) {
        // A negative fraction wraps round by one whole pixel: -0.25 gives -4096 + 16384.5, cut to
        // 12288, which is 0.75. A tiny one such as -1e-10 gives 16384, so the whole weight moves
        // to the right or lower neighbour.
        auto weight = [](float f) { return int(std::fma(f, 16384.f, f < 0 ? 16384.5f : 0.5f)); };
        const int wx = weight(fx), wy = weight(fy), ux = 16384 - wx, uy = 16384 - wy;
        std::array a{ux * uy, ux * wy, wx * uy, wx * wy};
        // Adds a whole unit, not half of one, before the shift, so even a product of 0 becomes a
        // weight of 1.
        for (int& each : a) each = (each + 16384) >> 14;
        int largest = 0;
        // The comparison is strict, so among equal weights the first one takes the correction. The
        // correction brings the sum to exactly 16384, which keeps a uniform area unchanged.
        for (int i = 1; i < 4; ++i) largest = a[i] > a[largest] ? i : largest;
        a[largest] += 16384 - (a[0] + a[1] + a[2] + a[3]);
        // Along an edge only two weights count, and they need no correction because they already
        // add up to 16384. With both flags false the second line wins, and p[0] equals p[2] there,
        // so the result is still that pixel.
        if (!inside.columns) a = {uy, wy, 0, 0};
        if (!inside.rows) a = {ux, 0, wx, 0};
        const int64_t sum = a[0] * p[0] + a[1] * p[1] + a[2] * p[2] + a[3] * p[3];
        // The cap matters for negative scales: 255 at scale -13 would be 2088960. At scale 0 the
        // result can't pass 255, so the same line serves byte output.
        return Out(std::min<int64_t>((sum + (int64_t(1) << (13 + scale))) >> (14 + scale), 65535));
    } else {
        // nearbyint follows the current rounding mode; to nearest, halves go to the even number.
        auto converted = [](float v) { return Out(std::is_integral_v<Out> ? std::nearbyint(v) : v); };
        if (!inside.columns && !inside.rows) return p[0];
        // Above or below the image an integer result is cut off, not rounded: 0.75 becomes 0 here,
        // but 1 in the two returns that use converted.
        if (!inside.rows) return Out(std::fma(1 - fx, float(p[0]), fx * p[2]));
        if (!inside.columns) return converted((1 - fy) * p[0] + fy * p[1]);
        // Each product of two weights is taken as a difference in one fused step, for example (1 -
        // fy) - (1 - fy) * fx for the upper left. Writing it as (1 - fx) * (1 - fy) would round
        // differently.
        const float w00 = std::fma(-(1 - fy), fx, 1 - fy), w10 = std::fma(-fy, fx, fx), w01 = std::fma(-fy, fx, fy);
        return converted((w00 * p[0] + w10 * p[2]) + (w01 * p[1] + fx * fy * p[3]));
    }
}

// Runs one copy and compares it with plainSample. Only the fraction of the offset enters the
// expected value, so dx = 2.3 must give the same pixels as 0.3.
template<class In, class Out, class Copy>
void checkCopy(Copy copy, int scale, QoriRegionSize size, float dx, float dy, Random& random)
{
    SCOPED_TRACE(testing::Message() << sizeof(In) << " into " << sizeof(Out) << " bytes, scale " << scale << ", offset "
                                    << dx << ", " << dy);
    // The last column and row mix with pixels just past the region, so the source needs one more
    // on the right and at the bottom.
    const TestImage<In> src(size.width, size.height, 1, {.around = {.right = 1, .bottom = 1}});
    const TestImage<Out> dst(size.width, size.height);
    random.fill(src);
    auto fraction = [](float offset, float least) {
        // Offsets too large for int, infinities and NaN count as 0. NaN gets there because its
        // comparison is false.
        const float f = std::abs(offset) < 1e9 ? offset - int(offset) : 0;
        // Bytes to integers keep the sign, as plainSample wraps negative fractions itself. For the
        // other forms the wrapping happens below, and -1e-10 + 1 rounds to exactly 1.
        if (sizeof(In) == 1 && std::is_integral_v<Out>) return f;
        // Float results never use a fraction of exactly 0. The lower limit is 1e-6, except
        // vertically for integer sources, where it is 1e-9.
        return std::max(f < 0 ? f + 1 : f, std::is_integral_v<Out> ? 0 : least);
    };
    const float fx = fraction(dx, 1e-6f), fy = fraction(dy, std::is_integral_v<In> ? 1e-9f : 1e-6f);

    ASSERT_EQ(copy(src.data(), src.step(), dst.data(), dst.step(), size, dx, dy), qorResultOk);
    EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) {
        return plainSample<In, Out>({src.at(x, y), src.at(x, y + 1), src.at(x + 1, y), src.at(x + 1, y + 1)}, fx, fy,
                                    scale);
    }));
    // Source and destination can share memory only if their pixels have the same type. This has to
    // come last: it overwrites src, and dst, already checked, serves as the expected image.
    if constexpr (std::is_same_v<In, Out>) {
        ASSERT_EQ(copy(src.data(), src.step(), src.data(), src.step(), size, dx, dy), qorResultOk);
        EXPECT_TRUE(samePixels(src, dst)) << "in place";
    }
}

TEST(SubpixelCopy, MixesFourNeighbours)
{
    Random random(1);
    forEachForm([&]<class In, class Out>(In, Out, auto copy, auto, int scale) {
        // Widths 1 to 70 cover the remainders that a loop over blocks of pixels can leave. Widths
        // 2, 11, 20 and so on get 65 rows, the others 1 to 4.
        for (int width = 1; width <= 70; ++width)
            checkCopy<In, Out>(copy, scale, {width, width % 9 == 2 ? 65 : 1 + width % 4}, random.value(-3.f, 3.f),
                               random.value(-3.f, 3.f), random);
        for (const float offset : {0.f, 0.5f, -0.25f, -1e-10f, 3e9f, -infinity, notANumber})
            for (const int width : {11, 99}) checkCopy<In, Out>(copy, scale, {width, 3}, offset, offset, random);
    });
    checkCopy<uint8_t, float>(qoriCopySubpix_8u32f_C1R, 0, {1111, 1000}, 0.3f, 0.6f, random); // past the caches
}

// No exported function has these.
TEST(SubpixelCopy, MixesSignedWords)
{
    // Gives mixBlock the signature that checkCopy expects. Signed words take the float branch of
    // plainSample and are rounded to nearest.
    auto copy = [](const int16_t* src, int srcStep, int16_t* dst, int dstStep, QoriRegionSize roi, float fx, float fy) {
        qor::motion::mixBlock(qor::imageOf(src, srcStep, roi), qor::imageOf(dst, dstStep, roi),
                              qor::motion::RoundedMix(fx, fy));
        return qorResultOk;
    };
    Random random(5);
    for (const int width : {1, 5, 21, 70})
        for (const auto& [fx, fy] : {std::pair{0.f, 0.f}, {0.3f, 0.6f}, {0.5f, 0.5f}})
            checkCopy<int16_t, int16_t>(copy, 0, {width, 3}, fx, fy, random);
}

// The first and last sample with both neighbours in a line, and the pixel before sample 0.
struct PlainAxis
{
    // Sample i lies between pixels origin + i and origin + i + 1, at the same fraction for the
    // whole line. If first > last, no sample has both neighbours inside.
    int origin, first, last;
    float fraction;

    PlainAxis(float centre, int n, int size)
    {
        // The window is centred, so sample 0 lies (n - 1) / 2 before the centre. The fused step
        // rounds only once.
        const float start = std::fma(-0.5f, float(n - 1), centre);
        // Conversion to int cuts toward zero; adding n first makes it round down for starts from
        // -n upward. A start of -0.5 with n = 5 gives int(4.5) - 5 = -1 and a fraction of 0.5.
        // Further left no sample is inside, and the fraction has no effect.
        origin = int(start + n) - n;
        fraction = start - origin;
        // For n = 5, size = 4 and origin -1, first is 1 and last is 3: sample 0 reaches left of
        // pixel 0, and sample 4 reaches past pixel 3.
        first = std::min(std::max(-origin, 0), n);
        // The last usable pair starts at pixel size - 2. Without the test for origin >= size, a
        // window far to the right would give values below -1.
        last = origin >= size ? -1 : std::min(n - 1, size - 2 - origin);
    }
};

TEST(SubpixelWindow, GoesOnBeyondEveryEdge)
{
    Random random(2);
    forEachForm([&]<class In, class Out>(In, Out, auto, auto window, int scale) {
        for (const QoriRegionSize size : {QoriRegionSize{1, 1}, {1, 6}, {9, 1}, {5, 4}, {30, 17}, {90, 70}}) {
            const TestImage<In> src(size.width, size.height);
            random.fill(src);
            for (int i = 0; i < 60; ++i) {
                const TestImage<Out> dst(random.value(2, size.width + 20), random.value(2, size.height + 6));
                auto anywhere = [&](int n, int pixels) {
                    // The centre may lie 0.6 windows outside the image, enough for the whole
                    // window to miss it.
                    const float centre = random.value(-0.6f * n, pixels + 0.6f * n);
                    // Every fourth centre is moved to a multiple of 0.5, so that fractions of
                    // exactly 0 and 0.5 occur too.
                    return i % 4 ? centre : std::round(2 * centre) / 2;
                };
                const QoriPos32f centre{anywhere(dst.width, src.width), anywhere(dst.height, src.height)};
                SCOPED_TRACE(testing::Message() << sizeof(In) << " into " << sizeof(Out) << " bytes, scale " << scale
                                                << ", width " << size.width << ", " << centre.x << ", " << centre.y);
                const Traps traps;
                QoriPos first, last;
                ASSERT_EQ(
                    window(src.data(), src.step(), size, dst.data(), dst.step(), dst.size(), centre, &first, &last),
                    qorResultOk);

                const PlainAxis h(centre.x, dst.width, src.width), v(centre.y, dst.height, src.height);
                EXPECT_TRUE(sameValues(std::array{first.x, first.y, last.x, last.y},
                                       std::array{h.first, v.first, h.last, v.last}));
                // Clamping repeats the edge pixels, so plainSample gets equal neighbours wherever
                // the flags passed below are false.
                auto pixel = [&](int x, int y) {
                    return src.at(std::clamp(h.origin + x, 0, src.width - 1),
                                  std::clamp(v.origin + y, 0, src.height - 1));
                };
                EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) {
                    return plainSample<In, Out>({pixel(x, y), pixel(x, y + 1), pixel(x + 1, y), pixel(x + 1, y + 1)},
                                                h.fraction, v.fraction, scale,
                                                {x >= h.first && x <= h.last, y >= v.first && y <= v.last});
                }));
            }
        }
    });
}

TEST(SubpixelWindow, TakesAnyCentre)
{
    const uint8_t src[] = {1, 2, 3, 4};
    for (const float far : {3e9f, 3e38f, infinity, -3e9f, -infinity, notANumber}) {
        std::array<uint8_t, 6> dst;
        QoriPos first, last;
        ASSERT_EQ(qoriCopySubpixIntersect_8u_C1R(src, 2, {2, 2}, dst.data(), 3, {3, 2}, {far, far}, &first, &last), 0);
        // A centre far to the right and below repeats the last pixel, 4. One far to the left and
        // above repeats the first, 1, and NaN counts as such because far > 0 is false.
        EXPECT_EQ(std::count(dst.begin(), dst.end(), far > 0 ? 4 : 1), 6) << far;
        // Both results are empty ranges: 0 to -1 past the end, and the window size down to one
        // less before the start.
        EXPECT_EQ((std::array{first.x, first.y, last.x, last.y}),
                  (far > 0 ? std::array{0, 0, -1, -1} : std::array{3, 2, 2, 1}));
    }
}

TEST(SubpixelWindow, StartThatRoundsUpIsAWholePixel)
{
    // The float nearest 2044.9999 is 2045 - 2^-13, so the window of 11 starts at 2040 - 2^-13.
    // Adding 11 gives 2051 - 2^-13, but floats above 2048 are 2^-12 apart, and the tie goes to
    // 2051. Both centres must then give the same pixels.
    const TestImage<uint8_t> src(2100, 2), below(11, 1), at(11, 1);
    Random(3).fill(src);
    QoriPos first, last;
    for (const auto& [dst, x] : {std::pair{&below, 2044.9999f}, {&at, 2045.f}})
        qoriCopySubpixIntersect_8u_C1R(src.data(), src.step(), src.size(), dst->data(), dst->step(), dst->size(),
                                       {x, 0}, &first, &last);
    EXPECT_TRUE(samePixels(below, at));
}

TEST(Subpixel, WorkedNumbers)
{
    const uint8_t lone[] = {255, 0, 0, 0};
    uint16_t out[2];
    // Each product gives 4096 + 1 = 4097, four make 16388, and the first drops to 4093. 255 * 4093
    // = 1043715, and (1043715 + 32) >> 6 is 16308.
    qoriCopySubpix_8u16u_C1R_Sfs(lone, 2, out, 2, {1, 1}, 0.5f, 0.5f, -8);
    EXPECT_EQ(out[0], 16308); // the first of four equal weights makes up for their rounding
    // The weights are 16385, 1, 1 and 1, and the first is corrected to 16381. 255 * 16381 =
    // 4177155, and (4177155 + 64) >> 7 is 32634.
    qoriCopySubpix_8u16u_C1R_Sfs(lone, 2, out, 2, {1, 1}, 0, 0, -7);
    EXPECT_EQ(out[0], 32634); // no weight is 0

    const uint16_t ramp[] = {0, 1, 0, 1};
    QoriPos first, last;
    // The two samples start at row -1. The upper one lies outside, so its 0.75 is cut to 0; the
    // lower one has four neighbours and rounds to 1.
    qoriCopySubpixIntersect_16u_C1R(ramp, 4, {2, 2}, out, 2, {1, 2}, {0.75f, -0.5f}, &first, &last);
    EXPECT_EQ(out[0], 0); // cut off above the image
    EXPECT_EQ(out[1], 1);
    EXPECT_EQ((std::array{first.x, first.y, last.x, last.y}), (std::array{0, 1, 0, 1}));
}

TEST(SubpixelCopy, FormsWeightsInTheCallersRoundingMode)
{
    // With 1 as the only non-zero pixel, the result is the upper left weight itself.
    const uint8_t lone[] = {1, 0, 0, 0};
    float weight;
    // Toward zero, 1 - 1e-9 becomes 1 - 2^-24. Times 1 - 1e-6 this is about 1 - 17.8 * 2^-24, cut
    // to 1 - 18 * 2^-24.
    _MM_SET_ROUNDING_MODE(_MM_ROUND_TOWARD_ZERO);
    qoriCopySubpix_8u32f_C1R(lone, 2, &weight, 4, {1, 1}, 0, 0);
    _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
    EXPECT_EQ(weight, 0x1.ffffdcp-1f); // to nearest, 1 - 1e-9 would be 1, and this 0x1.ffffdep-1
}

// ---- Lines

template<class T, class Sample>
void checkLines(Sample sample, int channels)
{
    const TestImage<T> src(9, 9, channels);
    Random(4).fill(src);
    for (const QoriPos from : {QoriPos{4, 4}, {0, 0}, {8, 8}})
        for (int i = 0; i < 81; ++i) {
            const QoriPos to{i % 9, i / 9};
            // The longer axis sets the number of moves, and both ends are sampled, so a line from
            // a point to itself has one pixel.
            const int moves = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
            const TestImage<T> dst(moves + 1, 1, channels);
            ASSERT_EQ(sample(src.data(), src.step(), src.size(), dst.data(), from, to), qorResultOk);
            EXPECT_TRUE(samePixels(dst,
                                   [&](int k, int, int c) {
                                       auto nearest = [&](int a, int b) { // halves go back to a
                                           // On the shorter axis, going from 4 to 5 in two moves
                                           // gives ceil(0.5 - 0.5) = 0 and then 1, so the halfway
                                           // sample stays at 4. The test of k avoids 0 / 0 when
                                           // both ends are the same.
                                           const int gone =
                                               k ? int(std::ceil(double(k * std::abs(b - a)) / moves - 0.5)) : 0;
                                           return b < a ? a - gone : a + gone;
                                       };
                                       return src.at(nearest(from.x, to.x), nearest(from.y, to.y), c);
                                   }))
                << from.x << " to " << to.x << ", " << to.y;
        }
}

TEST(Line, TakesTheNearestPixels)
{
    checkLines<uint8_t>(qoriSampleLine_8u_C1R, 1);
    checkLines<uint8_t>(qoriSampleLine_8u_C3R, 3);
    checkLines<uint16_t>(qoriSampleLine_16u_C1R, 1);
    checkLines<uint16_t>(qoriSampleLine_16u_C3R, 3);
    checkLines<float>(qoriSampleLine_32f_C1R, 1);
    checkLines<float>(qoriSampleLine_32f_C3R, 3);
}

// ---- Lenses

struct Camera
{
    // Initialised by position, so the order of the members matters. Leaving out the last two gives
    // a purely radial camera.
    float fx, fy, cx, cy, k1, k2, p1 = 0, p2 = 0;
};

// Runs work with rounding toward zero, then sets rounding to nearest, whatever the mode was
// before.
template<class Work>
[[gnu::noinline]] void towardZero(Work work)
{
    // The compiler may not see that arithmetic depends on the rounding mode. The call through a
    // volatile pointer keeps it from moving or precomputing the work across the mode changes.
    static void (*volatile call)(Work&) = [](Work& apart) { apart(); };
    _MM_SET_ROUNDING_MODE(_MM_ROUND_TOWARD_ZERO);
    call(work);
    _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
}

// How the radial terms are grouped.
enum class Grouping { withoutBuffer, integersWithBuffer, maps };

// Finds where pixel (x, y) comes from in the distorted image. The three groupings are equal in
// algebra but differ in their last bits, so each code path needs its own.
QoriPos32f radialSource(float x, float y, const Camera& c, float perFx2, float perFy2, Grouping grouping)
{
    const float dx = x - c.cx, dy = y - c.cy;
    const float rx = grouping == Grouping::withoutBuffer ? perFx2 * dx * dx : dx * dx * perFx2;
    const float ry = grouping == Grouping::maps ? dy * dy * perFy2 : perFy2 * dy * dy;
    // With r2 = rx + ry, the factor k1 * r2 + k2 * r2 * r2 splits into gx for the column, gy for
    // the row and the cross term t * rx.
    const float gx = (c.k2 * rx + c.k1) * rx, gy = (c.k2 * ry + c.k1) * ry, t = 2 * c.k2 * ry;
    const float f = grouping == Grouping::maps ? t * rx + (gx + gy) : gx + (t * rx + gy);
    return {dx * f + x, dy * f + y};
}

template<class T>
void plainUndistort(const TestImage<T>& src, const TestImage<T>& dst, const Camera& camera, Grouping grouping)
{
    // Computed outside towardZero on purpose: the reciprocals are rounded to nearest, the work on
    // the pixels toward zero.
    const float perFx2 = 1 / (camera.fx * camera.fx), perFy2 = 1 / (camera.fy * camera.fy);
    towardZero([&] {
        for (int y = 0; y < src.height; ++y)
            for (int x = 0; x < src.width; ++x) {
                const auto [u, v] = radialSource(x, y, camera, perFx2, perFy2, grouping);
                // Written as a negation so that NaN is skipped as well. The strict upper limits
                // keep iu + 1 and iv + 1 inside, so an image one pixel wide is never written.
                // Skipped pixels keep their old contents.
                if (!(u >= 0 && v >= 0 && u < src.width - 1 && v < src.height - 1)) continue;
                const int iu = int(u), iv = int(v);
                const float fu = u - iu, fv = v - iv;
                for (int c = 0; c < src.channels; ++c) {
                    // The left and right columns are summed separately and then added. Another
                    // order could change the last bit.
                    const float sum =
                        (src.at(iu, iv, c) * ((1 - fv) * (1 - fu)) + src.at(iu, iv + 1, c) * ((1 - fu) * fv))
                        + (src.at(iu + 1, iv, c) * (fu * (1 - fv)) + src.at(iu + 1, iv + 1, c) * (fv * fu));
                    dst.at(x, y, c) = T(std::is_integral_v<T> ? sum + 0.5f : sum);
                }
            }
    });
}

template<class T, class Undistort>
void checkUndistort(Undistort undistort, int channels)
{
    Random random(5);
    for (const QoriRegionSize size : {QoriRegionSize{1, 5}, {9, 1}, {2, 2}, {13, 9}, {64, 5}, {150, 40}, {2200, 4}})
        for (const float k1 : {0.f, -0.3f, 0.4f, 1e30f, notANumber})
            for (const bool buffered : {false, true}) {
                SCOPED_TRACE(testing::Message() << sizeof(T) << " bytes, " << channels << " channels, k1 " << k1
                                                << ", buffer " << buffered);
                const TestImage<T> src(size.width, size.height, channels), dst(size.width, size.height, channels);
                random.fill(src);
                random.fill(dst);
                // Starts from the random contents of dst, so a pixel that should have been left
                // alone shows up if it was written.
                const TestImage<T> expected = dst;
                // A negative focal length is fine here because only its square is used. With k1 =
                // NaN no source is inside, and the whole destination must stay as it was.
                const Camera c{
                    0.7f * size.width, -0.6f * size.width, 0.47f * size.width, 0.52f * size.height, k1, k1 / 3};
                plainUndistort(src, expected, c,
                               !buffered               ? Grouping::withoutBuffer
                               : std::is_integral_v<T> ? Grouping::integersWithBuffer
                                                       : Grouping::maps);

                int32_t bytes = 0;
                ASSERT_EQ(qoriUndistortGetSize(size, &bytes), qorResultOk);
                const WorkBuffer buffer(bytes);
                {
                    const Traps traps;
                    ASSERT_EQ(undistort(src.data(), src.step(), dst.data(), dst.step(), size, c.fx, c.fy, c.cx, c.cy,
                                        c.k1, c.k2, buffered ? buffer.data() : nullptr),
                              qorResultOk);
                }
                EXPECT_TRUE(samePixels(dst, expected));
            }
}

TEST(Undistort, MixesThePixelsWhoseSourceIsInside)
{
    checkUndistort<uint8_t>(qoriUndistortRadial_8u_C1R, 1);
    checkUndistort<uint8_t>(qoriUndistortRadial_8u_C3R, 3);
    checkUndistort<uint16_t>(qoriUndistortRadial_16u_C1R, 1);
    checkUndistort<uint16_t>(qoriUndistortRadial_16u_C3R, 3);
    checkUndistort<float>(qoriUndistortRadial_32f_C1R, 1);
    checkUndistort<float>(qoriUndistortRadial_32f_C3R, 3);
}

// The reciprocals of the squared focal lengths are rounded; that of the second one is infinite.
TEST(Undistort, LeavesTheControlWordAsItWas)
{
    const TestImage<uint8_t> src(9, 3), dst(9, 3);
    for (const float fx : {3.0f, 1e-25f}) {
        const Traps traps;
        // The control word also holds sticky exception flags, so equality rules out more than a
        // changed rounding mode. 1 / 9 is inexact, and 1e-25 squared underflows to 0, so its
        // reciprocal divides by zero.
        const unsigned before = _mm_getcsr();
        qoriUndistortRadial_8u_C1R(src.data(), src.step(), dst.data(), dst.step(), src.size(), fx, 7, 4, 1, 0.1f, 0,
                                   nullptr);
        EXPECT_EQ(_mm_getcsr(), before);
    }
}

QoriPos32f plainSource(float x, float y, const Camera& c)
{
    // Without tangential terms the maps use the split radial form. The general form below would
    // round differently, so the choice has to match exactly; -0 counts as 0.
    if (c.p1 == 0 && c.p2 == 0) return radialSource(x, y, c, 1 / (c.fx * c.fx), 1 / (c.fy * c.fy), Grouping::maps);
    const float dx = x - c.cx, dy = y - c.cy, a = dx * (1 / c.fx), b = dy * (1 / c.fy), r2 = a * a + b * b;
    const float f = ((c.k2 * r2 + c.k1) * r2 + a * (2 * c.p2)) + b * (2 * c.p1);
    return {f * dx + (c.fx * c.p2 * r2 + x), f * dy + (c.fy * c.p1 * r2 + y)};
}

struct Maps
{
    TestImage<float> x, y;

    Maps(QoriRegionSize size, const Camera& c) : x(size.width, size.height), y(size.width, size.height, 1, {.gap = 0})
    {
        // ASSERT_EQ can't be used in a constructor because it returns a value, so a failure is
        // recorded and the test goes on.
        EXPECT_EQ(qoriCreateMapCameraUndistort_32f_C1R(x.data(), x.step(), y.data(), y.step(), size, c.fx, c.fy, c.cx,
                                                       c.cy, c.k1, c.k2, c.p1, c.p2, nullptr),
                  qorResultOk);
    }
};

TEST(CameraMaps, HoldTheSourceOfEveryPixel)
{
    for (const QoriRegionSize size : {QoriRegionSize{1, 1}, {15, 3}, {37, 20}, {2053, 520}})
        for (const QoriPos32f p : {QoriPos32f{-0.f, 0}, {0.01f, 0}, {0, 0.03f}, {0.01f, -0.02f}}) {
            const Camera camera{0.8f * size.width, 0.9f * size.width, 0.45f * size.width, 7.3f, -0.2f, 0.05f, p.x, p.y};
            const Maps maps(size, camera);
            EXPECT_TRUE(samePixels(maps.x, [&](int x, int y, int) { return plainSource(x, y, camera).x; }));
            EXPECT_TRUE(samePixels(maps.y, [&](int x, int y, int) { return plainSource(x, y, camera).y; }));
        }
}

TEST(CameraMaps, WorkedNumbers)
{
    // Here dx = -320, dy = -240 and r2 = 0.4096 + 0.2304 = 0.64. The factor is -0.128 + 0.02048 =
    // -0.10752, which moves x by 34.4064 and y by 25.8048.
    const Maps radial({1, 1}, {500, 500, 320, 240, -0.2f, 0.05f});
    EXPECT_EQ(radial.x.at(0, 0), 34.406403f);
    EXPECT_EQ(radial.y.at(0, 0), 25.804802f);
    // The factor gains 0.0256 - 0.0096 and becomes -0.09152. x is then 29.2864 - 6.4, and y is
    // 21.9648 + 3.2.
    const Maps tangential({1, 1}, {500, 500, 320, 240, -0.2f, 0.05f, 0.01f, -0.02f});
    EXPECT_EQ(tangential.x.at(0, 0), 22.886402f);
    EXPECT_EQ(tangential.y.at(0, 0), 25.164803f);
}

// ---- All of them

TEST(Geometry, RowsLieFarApart)
{
    // From row 2 on, the distance to the first row no longer fits in 32 bits, so offsets must be
    // computed in a wider type.
    const TestImage<uint8_t> src(2, 5, 1, {.gap = 2'000'000'000}), dst(2, 5);
    for (int y = 0; y < 5; ++y) src.at(0, y) = src.at(1, y) = uint8_t(10 * y);

    // Both coefficients are 0, so each pixel is its own source and (0, 3) keeps the 30 of its row.
    ASSERT_EQ(qoriUndistortRadial_8u_C1R(src.data(), src.step(), dst.data(), dst.step(), src.size(), 1, 1, 0, 0, 0, 0,
                                         nullptr),
              qorResultOk);
    EXPECT_EQ(dst.at(0, 3), 30);
    QoriPos first, last;
    // Halfway between rows 3 and 4 the result is the mean of 30 and 40.
    qoriCopySubpixIntersect_8u_C1R(src.data(), src.step(), src.size(), dst.data(), 1, {1, 1}, {0, 3.5f}, &first, &last);
    EXPECT_EQ(dst.at(0, 0), 35);
    qoriSampleLine_8u_C1R(src.data(), src.step(), src.size(), dst.data(), {0, 4}, {1, 3});
    EXPECT_EQ(dst.at(1, 0), 30);
}

TEST(Geometry, BufferSize)
{
    int32_t size = 0;
    for (const auto& [width, bytes] : {std::pair{1, 128}, {5, 224}, {1920, 46112}}) {
        EXPECT_EQ(qoriUndistortGetSize({width, 7}, &size), qorResultOk);
        EXPECT_EQ(size, bytes);
    }
    // The failing calls leave size alone, so it still holds the last good value at the end. A null
    // pointer is reported ahead of the bad height.
    EXPECT_EQ(qoriUndistortGetSize({100'000'000, 1}, &size), qorResultSizeOver32Bit);
    EXPECT_EQ(qoriUndistortGetSize({1, 0}, &size), qorResultBadSize);
    EXPECT_EQ(qoriUndistortGetSize({1, 0}, nullptr), qorResultNullPointer);
    EXPECT_EQ(size, 46112);
}

TEST(Geometry, ReportsTheFirstFault)
{
    // Gathers the arguments of differing functions, so that a fault is one small change to a good
    // set.
    struct Arguments
    {
        void *src, *dst;
        QoriRegionSize size;
        // 24 bytes is exactly a row of two pixels with three floats each, the largest rows used
        // here.
        int32_t srcStep = 24, dstStep = 24;
        QoriPos* last;
        int32_t scale = 0;
        QoriPos end = {};
        float fx = 1, fy = 1;
    };
    float in[18] = {}, out[18] = {};
    QoriPos first{7, 7}, last{7, 7};
    const Arguments good{.src = in, .dst = out, .size = {2, 2}, .last = &last};
    using Faults = std::vector<Fault<Arguments>>;
    // Puts the faults shared by the functions before those of one function. Line sampling takes no
    // destination step, so it leaves that fault out.
    auto check = [&](auto call, const Faults& own, bool hasDstStep = true) {
        Faults faults{{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                      {qorResultNullPointer, [](auto& a) { a.dst = nullptr; }},
                      {qorResultBadSize, [](auto& a) { a.size.height = 0; }},
                      {qorResultStepTooSmall, [](auto& a) { a.srcStep = 1; }}};
        if (hasDstStep) faults.push_back({qorResultStepMisaligned, [](auto& a) { a.dstStep = 25; }});
        faults.insert(faults.end(), own.begin(), own.end());
        expectFaults(good, call, faults);
    };

    // One below -13, the lowest scale the copy tests use.
    const Faults scale{{qorResultBadArgument, [](auto& a) { a.scale = -14; }}};
    auto copy = [](const Arguments& a) {
        return qoriCopySubpix_8u16u_C1R_Sfs((uint8_t*)a.src, a.srcStep, (uint16_t*)a.dst, a.dstStep, a.size, 0, 0,
                                            a.scale);
    };
    auto window = [&](const Arguments& a) {
        return qoriCopySubpixIntersect_8u16u_C1R_Sfs((uint8_t*)a.src, a.srcStep, {2, 2}, (uint16_t*)a.dst, a.dstStep,
                                                     a.size, {1, 1}, &first, a.last, a.scale);
    };
    check(copy, scale);
    check(window, scale);
    // Both the size and a pointer are bad, and the pointer must be reported. The two positions
    // still hold 7, so the refused calls wrote neither.
    EXPECT_EQ(window({.src = in, .dst = out, .size = {}, .last = nullptr}), qorResultNullPointer);
    EXPECT_TRUE(first.x == 7 && last.x == 7);

    auto line = [](const Arguments& a) {
        return qoriSampleLine_32f_C3R((float*)a.src, a.srcStep, a.size, (float*)a.dst, {0, 0}, a.end);
    };
    // For a 2 x 2 image, 2 and -1 are the nearest values outside on either side.
    check(line,
          {{qorResultStepMisaligned, [](auto& a) { a.srcStep = 25; }},
           {qorResultValueOutOfRange, [](auto& a) { a.end.x = 2; }},
           {qorResultValueOutOfRange, [](auto& a) { a.end.y = 2; }},
           {qorResultValueOutOfRange, [](auto& a) { a.end.x = -1; }},
           {qorResultValueOutOfRange, [](auto& a) { a.end.y = -1; }}},
          false);

    // Negative zero has to be refused as well, as its reciprocal is infinite too.
    const Faults focalLengths{{qorResultBadArgument, [](auto& a) { a.fx = -0.f; }},
                              {qorResultBadArgument, [](auto& a) { a.fy = 0; }}};
    auto undistort = [](const Arguments& a) {
        return qoriUndistortRadial_32f_C3R((float*)a.src, a.srcStep, (float*)a.dst, a.dstStep, a.size, a.fx, a.fy, 0, 0,
                                           0, 0, nullptr);
    };
    // Both pointers are outputs here: src stands for the map of x and dst for the map of y.
    auto maps = [](const Arguments& a) {
        return qoriCreateMapCameraUndistort_32f_C1R((float*)a.src, a.srcStep, (float*)a.dst, a.dstStep, a.size, a.fx,
                                                    a.fy, 0, 0, 0, 0, 0, 0, nullptr);
    };
    check(undistort, focalLengths);
    check(maps, focalLengths);
}

} // namespace
