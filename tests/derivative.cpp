/*
 * Checks the derivative filters, the gradients built on them and the conversion of color to gray.
 * The filters are compared with a plain double sum over the window, first with whole numbers and
 * then with floats in a fixed order of rounding. The gradient tests take derive as their
 * reference, so a failure there is best read after those of the filters. The gray tests compare
 * three public functions with plainGray, which reproduces their integer rounding.
 */
#include "filters/derivative/derivative.h"
#include "qorcv/derivative.h"

#include "support/border.h"
#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"

using namespace kit;
using namespace qor;
using namespace qor::filters::derivative;

// Wraps the test images for the library function of the same name, which takes Image arguments. K
// cannot be deduced and has to be given at each call.
template<int K, class Which, class Pixel, class Result>
static void derive(const Which& which, const TestImage<Pixel>& src, const TestImage<Result>& dst, QoriBorderWord border,
                   Pixel value)
{
    derive<K>(which, Image<const Pixel>{src.data(), src.step(), src.width, src.height},
              Image<Result>{dst.data(), dst.step(), dst.width, dst.height}, Border(border), value);
}

// Whole numbers, with which every order of additions is exact, against the sum over the window. The image may be turned
// upside down in memory.
template<int K, class Pixel, class Result, class Which>
static void checkWindowSum(const Which& which, const std::array<int, K>& along, const std::array<int, K>& down,
                           int width, int height, QoriBorderWord border, bool upsideDown = false)
{
    SCOPED_TRACE(testing::Message() << width << "x" << height << ", border " << std::hex << border);
    // Lies inside the range of a byte, so that it converts to both pixel types unchanged.
    const Pixel value = 200;
    const TestImage<Pixel> src(width, height, 1, {.around = inMemory(border, K / 2), .upsideDown = upsideDown});
    const TestImage<Result> dst(width, height, 1, {.upsideDown = !upsideDown});
    Random random(width * height);
    // Also fills the K / 2 pixels around the image that some borders read from memory. With values
    // up to 255 the sums stay within 48 * 255 = 12240, which fits int16_t.
    for (int y = src.top(); y < src.bottom(); ++y)
        for (int x = src.left(); x < src.right(); ++x) src.at(x, y) = Pixel(random.value<int>(0, 255));
    derive<K>(which, src, dst, border, value);
    const Bordered pixel{src, border, &value};
    ASSERT_TRUE(samePixels(dst, [&](int x, int y, int) {
        int sum = 0;
        // The weights are not reversed: along[0] belongs to the leftmost pixel of the window and
        // down[0] to the topmost.
        for (int j = 0; j < K; ++j)
            for (int i = 0; i < K; ++i) sum += down[j] * along[i] * int(pixel(x + i - K / 2, y + j - K / 2));
        return Result(sum);
    }));
}

// Runs one kernel over small sizes, where windows hang over both edges at once, and then over tall
// and long images. The odd widths use a source that is upside down in memory.
template<int K, class Which>
static void checkDerivative(const char* name, const Which& which, const std::array<int, K>& along,
                            const std::array<int, K>& down)
{
    SCOPED_TRACE(testing::Message() << name << " " << K << "x" << K);
    for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x31, 0x53, 0x96, 0xC1}) {
        for (const int height : {1, 2, 3, 4, 5, 9})
            for (const int width : {1, 2, 3, 4, 5, 7, 16, 17, 40}) {
                checkWindowSum<K, uint8_t, int16_t>(which, along, down, width, height, border, width % 2);
                checkWindowSum<K, float, float>(which, along, down, width, height, border, width % 2);
            }
        checkWindowSum<K, uint8_t, int16_t>(which, along, down, 5, 2500, border);
        checkWindowSum<K, uint8_t, int16_t>(which, along, down, 4100, 4, border); // two tiles of long ones
        checkWindowSum<K, float, float>(which, along, down, 2050, 4, border);
        checkWindowSum<K, float, float>(which, along, down, 300, 1, border);
    }
}

TEST(Derivative, IsTheWeightedSumOfItsWindow)
{
    // The first list holds the weights along a row, the second those down a column. Sobel X is
    // left minus right: rows of 10, 20, 30 give (10 - 30) * 4 = -80. Its negated form and Scharr X
    // are right minus left, and the Y kernels are lower minus upper.
    checkDerivative<3>("Sobel X", sobelX, {1, 0, -1}, {1, 2, 1});
    checkDerivative<3>("negated Sobel X", sobelNegatedX, {-1, 0, 1}, {1, 2, 1});
    checkDerivative<3>("Sobel Y", sobelY, {1, 2, 1}, {-1, 0, 1});
    checkDerivative<3>("Scharr X", scharrX, {-1, 0, 1}, {3, 10, 3});
    checkDerivative<3>("Scharr Y", scharrY, {3, 10, 3}, {-1, 0, 1});
    checkDerivative<3>("Prewitt X", prewittX, {1, 0, -1}, {1, 1, 1});
    checkDerivative<3>("Prewitt Y", prewittY, {1, 1, 1}, {-1, 0, 1});
    checkDerivative<3>("second Sobel X", sobelSecondX, {1, -2, 1}, {1, 2, 1});
    checkDerivative<3>("second Sobel Y", sobelSecondY, {1, 2, 1}, {1, -2, 1});
    checkDerivative<5>("Sobel X", sobelX, {1, 2, 0, -2, -1}, {1, 4, 6, 4, 1});
    checkDerivative<5>("negated Sobel X", sobelNegatedX, {-1, -2, 0, 2, 1}, {1, 4, 6, 4, 1});
    checkDerivative<5>("Sobel Y", sobelY, {1, 4, 6, 4, 1}, {-1, -2, 0, 2, 1});
    checkDerivative<5>("second Sobel X", sobelSecondX, {1, 0, -2, 0, 1}, {1, 4, 6, 4, 1});
    checkDerivative<5>("second Sobel Y", sobelSecondY, {1, 4, 6, 4, 1}, {1, 0, -2, 0, 1});
}

TEST(Derivative, RoundsInOneOrderForEveryImage)
{
    // One small, one tall and one wide image, which all have to round alike.
    for (const auto& [width, height] : {std::pair{9, 4}, {9, 1000}, {700, 4}}) {
        SCOPED_TRACE(testing::Message() << width << "x" << height);
        const TestImage<float> src(width, height, 1, {.around = inMemory(qoriEdgeMemAll, 2)}), dst(width, height);
        Random(3).fill(src);
        auto s = [&](int x, int y) { return src.at(x, y); };

        derive<3>(scharrY, src, dst, qoriEdgeMemAll, 0.0f);
        EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) {
            // Floats of any size make each order of operations round differently, so this fixes
            // one. The side pixels are added and tripled first, then the fused step adds ten times
            // the middle with a single rounding.
            auto row = [&](int y) { return std::fma(10.0f, s(x, y), 3 * (s(x - 1, y) + s(x + 1, y))); };
            return row(y + 1) - row(y - 1);
        }));
        derive<5>(sobelX, src, dst, qoriEdgeMemAll, 0.0f);
        EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) {
            auto row = [&](int y) { return std::fma(2.0f, s(x - 1, y) - s(x + 1, y), s(x - 2, y) - s(x + 2, y)); };
            // The inner step joins the outer rows with six times the middle row, and the outer one
            // adds four times the rows between. Regrouping these terms can change the last bit.
            return std::fma(4.0f, row(y - 1) + row(y + 1), std::fma(6.0f, row(y), row(y - 2) + row(y + 2)));
        }));
    }
}

TEST(Derivative, InfiniteBorderReachesOnlyItsWindows)
{
    const float infinity = std::numeric_limits<float>::infinity();
    for (const int width : {9, 700}) {
        SCOPED_TRACE(testing::Message() << "width " << width);
        const TestImage<float> src(width, 3), dst(width, 3);
        Random(4).fill(src, 1, 1);
        // The image is all ones, so only the border can bring infinity in. Column 0 has it on the
        // positive side and the last column on the negative side. In the top and bottom rows plain
        // arithmetic would subtract infinity from infinity and give NaN, where 0 is expected.
        derive<3>(sobelX, src, dst, qoriEdgeConstant, infinity);
        EXPECT_TRUE(samePixels(dst, [&](int x, int, int) {
            return x == 0 ? infinity : x == width - 1 ? -infinity : 0; // rows above and below the image count as level
        }));
    }
}

TEST(Derivative, WorksInPlace)
{
    for (const QoriBorderWord border : {1, 3, 6, 0xF0, 0x93})
        for (const auto& [width, height] : {std::pair{1, 1}, {5, 2}, {33, 7}, {700, 6}}) {
            SCOPED_TRACE(testing::Message() << width << "x" << height << ", border " << std::hex << border);
            const TestImage<float> image(width, height, 1, {.around = inMemory(border, 2)}), apart(width, height);
            Random(5).fill(image);
            // The reference has to be made first, since the call in place destroys the image.
            derive<5>(sobelY, image, apart, border, 9.0f);
            // The size depends on the width and the kernel but not on the height.
            const WorkBuffer buffer(size_t(derivativeBufferSize<float>(width, 5)));
            deriveInPlace<5>(sobelY, Image<float>{image.data(), image.step(), width, height}, Border(border), 9,
                             buffer.data());
            EXPECT_TRUE(samePixels(image, apart));
        }
}

TEST(Derivative, ReportsTheSizesOfWorkBuffers)
{
    EXPECT_EQ(derivativeBufferSize<uint8_t>(17, 5), 32);
    EXPECT_EQ(derivativeBufferSize<int16_t>(100, 3), 1376);
    EXPECT_EQ(derivativeBufferSize<float>(17, 3), 416);
    EXPECT_EQ(derivativeBufferSize<float>(17, 5), 672);
    EXPECT_EQ(gradientBufferSize<uint8_t>(640, 480, 3), 4486);
    EXPECT_EQ(gradientBufferSize<uint8_t>(640, 480, 3, 3), 8338);
    EXPECT_EQ(gradientBufferSize<int16_t>(640, 480, 3), 8972);
    EXPECT_EQ(gradientBufferSize<uint8_t>(3, 100, 3), 522);
    EXPECT_EQ(gradientBufferSize<float>(640, 480, 5), 20576);
    // A smaller image may need more: 7 by 7 reports 540, but 8 by 8 only 352.
    EXPECT_EQ(gradientBufferSize<float>(7, 7, 5), 540);
    EXPECT_EQ(gradientBufferSize<float>(8, 8, 5), 352);
    // About 21.5 billion, so the calculation has to be done in 64 bits.
    EXPECT_EQ(int64_t(gradientBufferSize<float>(1 << 30, 9, 3)), int64_t(20) * (1 << 30) + 24);
}

TEST(Gradient, HasLengthAndDirection)
{
    EXPECT_EQ(magnitudeL1<int16_t>(-1020, 1020), 2040);
    EXPECT_EQ(magnitudeL1(-0.5f, 0.25f), 0.75f);
    // The root of 5 is 2.236 and rounds to 2. The next line has 17309.97, which rounds up to
    // 17310.
    EXPECT_EQ(magnitudeL2(int16_t(1), int16_t(2)), 2);
    EXPECT_EQ(magnitudeL2(int16_t(12240), int16_t(12240)), 17310);
    // The length would be 46341, beyond int16_t, so it is held at 32767.
    EXPECT_EQ(magnitudeL2(int16_t(-32768), int16_t(-32768)), 32767);
    EXPECT_EQ(magnitudeL2(3.0f, -4.0f), 5);
    EXPECT_EQ(magnitudeL2(0.2f, 0.1f), 0x1.C9F25Cp-3f); // rounded once less than plain products
    EXPECT_FLOAT_EQ(angle(-1020, 0), float(M_PI));
    EXPECT_FLOAT_EQ(angle(0, 1020), float(M_PI_2));
}

// Checks that gradient, which does both directions in one call, gives the same values as two calls
// of derive with magnitudes and angles computed from them.
template<int K, class Pixel, class X, class Y>
static void checkGradient(const X& acrossColumns, const Y& acrossRows, QoriBorderWord border)
{
    using T = Derived<Pixel>;
    const int width = 530, height = 4;
    const TestImage<Pixel> src(width, height, 1, {.around = inMemory(border, K / 2)});
    const TestImage<T> dx(width, height), dy(width, height), gx(width, height), gy(width, height),
        length(width, height);
    const TestImage<float> direction(width, height);
    Random(6).fill(src, 0, 255);
    derive<K>(acrossColumns, src, dx, border, Pixel(9));
    derive<K>(acrossRows, src, dy, border, Pixel(9));

    auto of = [](const auto& image) { return imageOf(image.data(), image.step(), image.size()); };
    auto run = [&](const GradientImages<T>& wanted, QoriNormFlag norm) {
        const Image<const Pixel> from{src.data(), src.step(), width, height};
        gradient<K>(acrossColumns, acrossRows, from, wanted, norm, Border(border), Pixel(9));
    };
    // An empty image means that this result is not wanted, here the direction.
    run({of(gx), of(gy), of(length), {}}, qoriNormFlagL1);
    EXPECT_TRUE(samePixels(gx, dx));
    EXPECT_TRUE(samePixels(gy, dy));
    EXPECT_TRUE(samePixels(length, [&](int x, int y, int) { return magnitudeL1(dx.at(x, y), dy.at(x, y)); }));
    // Length and direction must come out right even when the derivatives are not stored. This run
    // replaces the L1 lengths in the same image.
    run({{}, {}, of(length), of(direction)}, qoriNormFlagL2);
    EXPECT_TRUE(samePixels(length, [&](int x, int y, int) { return magnitudeL2(dx.at(x, y), dy.at(x, y)); }));
    EXPECT_TRUE(samePixels(direction, [&](int x, int y, int) { return angle(dx.at(x, y), dy.at(x, y)); }));
}

TEST(Gradient, FillsTheImagesThatAreWanted)
{
    checkGradient<5, uint8_t>(sobelX, sobelY, 0x53);
    checkGradient<3, float>(scharrX, scharrY, 0x96);
}

// A function type, not a pointer, so the tests can deduce T from the function passed to them.
template<class T>
using GrayFunction = QorResult(const T*, int32_t, T*, int32_t, QoriRegionSize, QoriNormCode);

// The expected gray value of one pixel. For integers all three norms stay within the pixel's
// range. For floats L1 is the plain sum, while L2 divides by 3 under the root.
template<class T>
static T plainGray(QoriNormCode norm, const T* c)
{
    if constexpr (std::is_floating_point_v<T>) {
        // The maximum keeps its first argument if a comparison with NaN fails, so NaN survives in
        // the first channel and is passed over in the others.
        if (norm == qoriNormInf) return std::max({std::abs(c[0]), std::abs(c[1]), std::abs(c[2])});
        if (norm == qoriNormL1) return std::abs(c[0]) + std::abs(c[1]) + std::abs(c[2]);
        return std::sqrt(std::fma(c[2], c[2], std::fma(c[0], c[0], c[1] * c[1])) / 3);
    } else {
        const int64_t c0 = c[0], c1 = c[1], c2 = c[2], bits = sizeof(T) == 1 ? 12 : 14;
        if (norm == qoriNormInf) return T(std::max({c0, c1, c2}));
        // Divides by 3 through a rounded-down factor and adds half a unit. For bytes it is 4096 /
        // 3 = 1365, and white gives (765 * 1365 + 2048) >> 12 = 255.
        if (norm == qoriNormL1) return T(((c0 + c1 + c2) * ((1 << bits) / 3) + (1 << (bits - 1))) >> bits);
        return T(std::nearbyint(std::sqrt(float(c0 * c0 + c1 * c1 + c2 * c2) / 3)));
    }
}

template<class T>
static void checkGray(GrayFunction<T>* gray)
{
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1, qoriNormL2})
        for (int width = 1; width < 1500; width += 1 + width / 16) {
            SCOPED_TRACE(testing::Message() << "norm " << norm << ", width " << width);
            const TestImage<T> src(width, 3, 3), dst(width, 3);
            Random(width).fill(src);
            ASSERT_EQ(gray(src.data(), src.step(), dst.data(), dst.step(), dst.size(), norm), qorResultOk);
            ASSERT_TRUE(samePixels(dst, [&](int x, int y, int) { return plainGray(norm, &src.at(x, y)); }));
        }

    struct Arguments
    {
        const T* src;
        int srcStep;
        T* dst;
        int dstStep;
        QoriRegionSize roi;
        QoriNormCode norm;
    };
    // The region is two pixels wide, so a source row has 6 values and a target row 2. One byte
    // less is too small, and one byte more is large enough but no multiple of the value size.
    std::vector<Fault<Arguments>> faults{
        {qorResultNullPointer, [](Arguments& a) { a.src = nullptr; }},
        {qorResultNullPointer, [](Arguments& a) { a.dst = nullptr; }},
        {qorResultBadSize, [](Arguments& a) { a.roi.width = 0; }},
        {qorResultBadSize, [](Arguments& a) { a.roi.height = -1; }},
        {qorResultStepTooSmall, [](Arguments& a) { a.srcStep = 6 * sizeof(T) - 1; }},
        {qorResultStepTooSmall, [](Arguments& a) { a.dstStep = 2 * sizeof(T) - 1; }},
        {qorResultStepMisaligned, [](Arguments& a) { a.srcStep = 6 * sizeof(T) + 1; }},
        {qorResultStepMisaligned, [](Arguments& a) { a.dstStep = 2 * sizeof(T) + 1; }},
        {qorResultBadArgument, [](Arguments& a) { a.norm = 3; }},
    };
    // A step in bytes cannot be misaligned, so those two calls would be valid and write to the
    // target.
    if (sizeof(T) == 1) std::erase_if(faults, [](const auto& f) { return f.status == qorResultStepMisaligned; });
    const T src[12] = {};
    const T untouched[4] = {7, 7, 7, 7};
    T dst[4] = {7, 7, 7, 7};
    auto call = [&](const Arguments& a) { return gray(a.src, a.srcStep, a.dst, a.dstStep, a.roi, a.norm); };
    expectFaults<Arguments>({src, 6 * sizeof(T), dst, 2 * sizeof(T), {2, 2}, qoriNormInf}, call, faults);
    // Refused calls must leave the target as it was.
    EXPECT_TRUE(sameValues(dst, untouched));
}

TEST(ColorToGray, TakesTheNormOfThreeChannels)
{
    checkGray<uint8_t>(qoriGradientColorToGray_8u_C3C1R);
    checkGray<uint16_t>(qoriGradientColorToGray_16u_C3C1R);
    checkGray<float>(qoriGradientColorToGray_32f_C3C1R);
}

TEST(ColorToGray, KeepsTheExtremes)
{
    auto gray = []<class T>(GrayFunction<T>* function, std::array<T, 3> pixel, QoriNormCode norm) {
        T result = 0;
        EXPECT_EQ(function(pixel.data(), sizeof(pixel), &result, sizeof(T), {1, 1}, norm), qorResultOk);
        return result;
    };
    const uint8_t white8 = 255;
    const uint16_t white16 = 65535;
    // The mean square of (3, 0, 0) is 3 and its root 1.73. Under this mode truncation would give
    // 1, but the function has to round to nearest whatever the caller has set. plainGray could not
    // serve here, because nearbyint follows the mode.
    _mm_setcsr(_mm_getcsr() | _MM_ROUND_TOWARD_ZERO);
    EXPECT_EQ(gray(qoriGradientColorToGray_8u_C3C1R, std::array<uint8_t, 3>{3, 0, 0}, qoriNormL2), 2); // root of 3
    // Clearing both bits selects rounding to nearest again, on which the remaining expectations
    // depend.
    _mm_setcsr(_mm_getcsr() & ~_MM_ROUND_MASK);

    const float nan = NAN;
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1, qoriNormL2}) {
        EXPECT_EQ(gray(qoriGradientColorToGray_8u_C3C1R, std::array{white8, white8, white8}, norm), 255);
        // White loses a little in the 16-bit L1 norm, because 16384 / 3 is cut to 5461: (196605 *
        // 5461 + 8192) >> 14 = 65531.
        EXPECT_EQ(gray(qoriGradientColorToGray_16u_C3C1R, std::array{white16, white16, white16}, norm),
                  norm == qoriNormL1 ? 65531 : 65535);
    }
    // The result depends on the channel in which NaN stands: the first one passes it on, the other
    // two do not.
    EXPECT_TRUE(std::isnan(gray(qoriGradientColorToGray_32f_C3C1R, std::array{nan, 1.0f, 2.0f}, qoriNormInf)));
    EXPECT_EQ(gray(qoriGradientColorToGray_32f_C3C1R, std::array{1.0f, nan, 2.0f}, qoriNormInf), 2);
    EXPECT_EQ(gray(qoriGradientColorToGray_32f_C3C1R, std::array{1.0f, 2.0f, nan}, qoriNormInf), 2);
}
