/*
 * Checks Harris corner responses, line suppression and eigenvalue results against slow, direct
 * definitions. meansOf forms the products of derivatives and returns a function that averages them
 * over the window at a pixel; response, isLine, smallerEigenvalue and eigenRecord turn such means
 * into expected results. The check functions fill a source with small whole numbers, call the
 * library through harris or eigen with a buffer of the reported size, and compare bit for bit
 * apart from the sign of zeros, so the definitions must round in the same steps as the library.
 * The last tests cover reported buffer sizes and the order in which bad arguments are noticed.
 */
#include "qorcv/features.h"

#include "support/border.h"
#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

using namespace kit;

namespace {

// ---- The definitions. Pixels are small whole numbers, with which every order of additions is exact.

constexpr int brightest = 5, borderValue = 2;
// The low four bits hold the kind of border, as the mask 15 in checkHarris shows. inMemory tests
// the word for sides whose outer pixels are to be read from memory.
const std::vector<QoriBorderWord> borders{1, 3, 6, 0xF0, 0x31, 0x53, 0x96, 0xA3};

// A derivative kernel as two factors: the weight at column i and row j is slope[i] * smoothing[j]
// for the x derivative and smoothing[i] * slope[j] for the y derivative. Both lists need the same
// odd length, since size() looks at slope alone and meansOf indexes both with it.
struct Kernel
{
    // Handed to the library as it is, so it has to come from the enumeration of the function under
    // test: qoriDeriv for Harris and suppression, qoriEigen for eigenvalues.
    int32_t code;
    std::vector<int> smoothing, slope;
    // Applies to the x derivative only. A value of -1 negates the mixed product xy and leaves xx
    // and yy alone, so eigenvalues stay the same and only the vectors change.
    int xSign = 1;

    int size() const { return int(slope.size()); }
};
const Kernel sobel3{qoriDerivSobel, {1, 2, 1}, {-1, 0, 1}};

// Holds dx * dx, dx * dy and dy * dy: in meansOf first for one pixel, then as a sum, and in the
// result as the mean over a window.
struct Means
{
    float xx, xy, yy;
};

// Products are formed in the region and in `formed` pixels around it. Beyond these they go on by `edge`.
template<class Pixel>
auto meansOf(const TestImage<Pixel>& src, const Kernel& kernel, QoriBorderWord border, int window, Around formed,
             QoriBorderWord edge, float constantProduct)
{
    const Pixel value = borderValue;
    const Bordered pixel{src, border, &value};
    const int width = formed.left + src.width + formed.right, height = formed.top + src.height + formed.bottom;
    // Stored row by row from the top left of the formed area, so the product at column u and row v
    // of that area is products[v * width + u].
    std::vector<Means> products;
    for (int y = -formed.top; y < src.height + formed.bottom; ++y)
        for (int x = -formed.left; x < src.width + formed.right; ++x) {
            float dx = 0, dy = 0;
            for (int j = 0; j < kernel.size(); ++j)
                for (int i = 0; i < kernel.size(); ++i) {
                    const float p = pixel(x + i - kernel.size() / 2, y + j - kernel.size() / 2);
                    // Sums stay exact in float: with the 5x5 Sobel kernel and pixels up to 5, a
                    // derivative is at most 3 * 16 * 5 = 240 and its square 57600. A 16x16 window
                    // of these adds up to 14745600, still below 2^24.
                    dx += kernel.xSign * kernel.slope[i] * kernel.smoothing[j] * p;
                    dy += kernel.smoothing[i] * kernel.slope[j] * p;
                }
            products.push_back({dx * dx, dx * dy, dy * dy});
        }
    // The capture copies the products, so the result may outlive this call and no longer depends
    // on the pixels of src, even if they are overwritten later.
    return [=](int x, int y) {
        Means sum{};
        // An even window reaches one pixel further to the right and down: 4 covers -1 to 2, while
        // 3 covers -1 to 1.
        for (int j = -(window - 1) / 2; j <= window / 2; ++j)
            for (int i = -(window - 1) / 2; i <= window / 2; ++i) {
                // Window positions count from the region and indices from the formed area, hence
                // the added margin. standsFor then gives the index whose product is used beyond
                // the area, or constantPixel.
                const ptrdiff_t u = standsFor(x + i + formed.left, width, edge, false, false);
                const ptrdiff_t v = standsFor(y + j + formed.top, height, edge, false, false);
                const Means p = u == constantPixel || v == constantPixel
                                    ? Means{constantProduct, constantProduct, constantProduct}
                                    : products[v * width + u];
                sum = {sum.xx + p.xx, sum.xy + p.xy, sum.yy + p.yy};
            }
        // The reciprocal is rounded first and then multiplied. Dividing by window * window could
        // differ in the last bit, for instance with 1/9, and the comparison would notice.
        const float share = 1 / float(window * window);
        return Means{sum.xx * share, sum.xy * share, sum.yy * share};
    };
}

// Determinant minus k times the squared trace. Both are quadratic in the means, each of which was
// divided by window^2, so the factor window^4 brings the result back to that of plain sums.
float response(Means m, int window, float k, float scale)
{
    const float trace = m.xx + m.yy, determinant = std::fma(m.yy, m.xx, -(m.xy * m.xy));
    // When rounding upwards, -(k * trace) and (-k) * trace can differ in the last bit. The
    // volatile variable keeps a compiler from exchanging one for the other.
    const volatile float weighted = k * trace; // rounded before it is negated
    return float(std::pow(window, 4) * scale) * std::fma(-weighted, trace, determinant);
}

// Compares the squared trace with the determinant times the threshold, without a division.
// Eigenvalues 10 and 1 give 121 > 10 * 4.3, a line; two equal ones give a ratio of 4, no line at
// 4.3. In a flat area 0 > 0 is false, so features there are kept.
bool isLine(Means m, float threshold)
{
    return (m.xx + m.yy) * (m.xx + m.yy) > std::fma(m.yy, m.xx, -(m.xy * m.xy)) * threshold;
}

// Half of the trace minus the root of (xx - yy)^2 + 4 xy^2. For xx = yy = 3 and xy = 1 that is (6
// - 2) / 2 = 2, before scaling.
float smallerEigenvalue(Means m, float scale)
{
    return scale * 0.5f * ((m.xx + m.yy) - std::sqrt(std::fma(m.xx - m.yy, m.xx - m.yy, 4 * (m.xy * m.xy))));
}

// Gives the larger eigenvalue, the smaller one, then a unit vector for each, x before y. For a = b
// = 2, c = 1 and sign 1 the values are 3 and 1, the vectors (0.707, 0.707) and (0.707, -0.707).
std::array<float, 6> eigenRecord(Means m, float scale, float sign)
{
    const float a = scale * m.xx, b = scale * m.yy, c = scale * m.xy, least = 0.001f * std::max(a, b);
    // All six values are zero when the smaller diagonal entry or the determinant is below a
    // thousandth of the larger entry. With a = 2 the limit is 0.002, so b = 0.001 gives an empty
    // record.
    if (least > std::min(a, b) || least > std::fma(a, b, -(c * c))) return {};
    // These start from m.xx instead of the rounded a, so that product and sum are rounded once
    // together. Using a here could change the last bit.
    const float trace = std::fma(scale, m.xx, b), d = std::fma(m.xx, scale, -b),
                r = std::sqrt(std::fma(d, d, 4 * (c * c)));
    // The vectors start out as the axes, the one with the larger entry first. They remain so if c
    // is below the limit, where the direction is taken as not turned.
    std::array<float, 6> record{0.5f * (trace + r), 0.5f * (trace - r), float(a > b),
                                float(a <= b),      float(a <= b),      float(a > b)};
    for (int i = 0; i < 2 && least <= std::abs(c); ++i) {
        // (c, e) with e = eigenvalue - a solves the eigenvector equation. In a flat area c, e and
        // the limit are all 0, so the loop does run; the lower bound of 2^-23 then yields zeros
        // where 1 / 0 * 0 would yield NaN.
        const float e = std::fma(-scale, m.xx, record[i]), u = 1 / std::max(std::sqrt(std::fma(e, e, c * c)), 0x1p-23f);
        record[2 + 2 * i] = u * (sign * c);
        record[3 + 2 * i] = u * e;
    }
    return record;
}

// The sign of a zero is free.
template<class Expected>
testing::AssertionResult sameNumbers(const TestImage<float>& image, Expected expected)
{
    // Where both numbers compare equal, the image's own value is returned as the expected one, so
    // 0 and -0 pass the bitwise comparison. A NaN equals nothing and is passed on, and samePixels
    // accepts it against another NaN.
    return samePixels(image, [&](int x, int y, int c) {
        const float value = expected(x, y, c);
        return value == image.at(x, y, c) ? image.at(x, y, c) : value;
    });
}

// Fills the pixels in memory around the image too, with values from 0 to brightest inclusive. The
// seed depends on the size alone, so a failing case can be repeated by itself.
template<class Pixel>
void fillWithWholeNumbers(const TestImage<Pixel>& image)
{
    Random random(image.width * image.height);
    for (int y = image.top(); y < image.bottom(); ++y)
        for (int x = image.left(); x < image.right(); ++x) image.at(x, y) = Pixel(random.value(0, brightest));
}

// Of two functions, that for the pixel type.
template<class Pixel>
auto forType(auto* forBytes, auto* forFloats)
{
    // The two functions have different pointer types, so a conditional expression could not choose
    // between them. The comparison serves as tuple index: 0 for bytes, 1 for floats.
    return std::get<std::is_same_v<Pixel, float>>(std::tuple{forBytes, forFloats});
}

// ---- Harris's response and line suppression

template<class Pixel>
size_t harrisBytes(QoriRegionSize roi, int kernelSize, int window)
{
    // Stays 0 if the query fails. EXPECT is used because ASSERT needs a function that returns
    // void.
    int32_t size = 0;
    const QorPixelType type = sizeof(Pixel) == 1 ? qorPixel8u : qorPixel32f;
    // The mask is coded as the digit written twice, 11 * 3 = 33 or 11 * 5 = 55.
    EXPECT_EQ(qoriHarrisCornerGetBufferSize(roi, 11 * kernelSize, window, type, 1, &size), qorResultOk);
    return size;
}

// k is fixed at 0.04 here, so whoever compares with response must pass the same. A failed ASSERT
// leaves only this function; the caller goes on.
template<class Pixel>
void harris(const TestImage<Pixel>& src, const TestImage<float>& dst, const Kernel& kernel, int window,
            QoriBorderWord border = qoriEdgeReplicate, float scale = 1)
{
    const WorkBuffer buffer(harrisBytes<Pixel>(src.size(), kernel.size(), window));
    ASSERT_EQ(forType<Pixel>(qoriHarrisCorner_8u32f_C1R, qoriHarrisCorner_32f_C1R)(
                  src.data(), src.step(), dst.data(), dst.step(), src.size(), kernel.code, 11 * kernel.size(), window,
                  0.04f, scale, border, borderValue, buffer.data()),
              qorResultOk);
}

template<class Pixel>
void checkHarris(const Kernel& kernel, int window, QoriBorderWord border, QoriRegionSize size)
{
    SCOPED_TRACE(testing::Message() << sizeof(Pixel) << " bytes, kernel " << kernel.code << " of " << kernel.size()
                                    << ", window " << window << ", " << size.width << "x" << size.height << ", border "
                                    << std::hex << border);
    // Pixels needed on each side that the border word takes from memory. For window 4 and a 3x3
    // kernel that is 1 + 1 = 2 at the left and top and 2 + 1 = 3 at the right and bottom;
    // around(0) leaves out the kernel's share and gives the margin in which products are formed.
    auto around = [&](int more) {
        const Around before = inMemory(border, (window - 1) / 2 + more), after = inMemory(border, window / 2 + more);
        return Around{before.left, before.top, after.right, after.bottom};
    };
    const TestImage<Pixel> src(size.width, size.height, 1, {.around = around(kernel.size() / 2)});
    fillWithWholeNumbers(src);
    // Beyond the formed area a constant border counts as products of 0, unlike in checkEigen.
    const auto means = meansOf(src, kernel, border, window, around(0), border, 0);

    const TestImage<float> dst(size.width, size.height);
    harris(src, dst, kernel, window, border, 0.3f);
    ASSERT_TRUE(sameNumbers(dst, [&](int x, int y, int) { return response(means(x, y), window, 0.04f, 0.3f); }));

    if constexpr (sizeof(Pixel) == 1) {
        // Leaves out the suppression only; the response has been compared by now.
        if ((border & 15) == qoriEdgeMirror) return;
        const TestImage<uint8_t> features(size.width, size.height), kept(size.width, size.height, 1, {.gap = 1});
        const WorkBuffer buffer(harrisBytes<Pixel>(size, kernel.size(), window));
        Random(1).fill(features);
        ASSERT_EQ(qoriLineSuppression_8u_C1R(src.data(), src.step(), features.data(), features.step(), kept.data(),
                                             kept.step(), size, kernel.code, 11 * kernel.size(), window, 4.3f, border,
                                             borderValue, buffer.data()),
                  qorResultOk);
        ASSERT_TRUE(
            samePixels(kept, [&](int x, int y, int) { return isLine(means(x, y), 4.3f) ? 0 : features.at(x, y); }));
    }
}

TEST(Harris, FollowsItsDefinition)
{
    const Kernel kernels[] = {sobel3,
                              {qoriDerivSobel, {1, 4, 6, 4, 1}, {-1, -2, 0, 2, 1}},
                              {qoriDerivScharr, {3, 10, 3}, {-1, 0, 1}},
                              {qoriDerivCentral, {0, 1, 0}, {-1, 0, 1}}};
    const QoriRegionSize sizes[] = {{1, 1},  {2, 3},   {1, 20}, {5, 2},   {15, 4},
                                    {16, 1}, {17, 35}, {47, 6}, {490, 1}, {975, 2}};
    int turn = 0;
    for (const int window : {1, 2, 3, 4, 5, 6, 7, 8, 9, 16})
        for (const QoriBorderWord border : borders)
            for (const QoriRegionSize size : sizes) { // the kernels take turns
                // The first line advances the turn and the second reuses it. Bytes change kernel
                // after three turns, floats follow turn % 7, so within the 80 cases of one window
                // each kernel meets each size for both pixel types.
                ASSERT_NO_FATAL_FAILURE(checkHarris<uint8_t>(kernels[++turn / 3 % 4], window, border, size));
                ASSERT_NO_FATAL_FAILURE(checkHarris<float>(kernels[turn % 7 % 4], window, border, size));
            }
    checkHarris<uint8_t>(kernels[1], 30, qoriEdgeMemAll, {6, 1}); // no other case leaves less of the buffer unused
    checkHarris<float>(sobel3, 131, 0x53, {1100, 2});             // strips grow with the window
}

TEST(Harris, RoundsInTheCallersMode)
{
    // The library and the definition both run in this mode. A failed ASSERT inside checkHarris
    // returns only from there, so the mode is still reset below.
    _MM_SET_ROUNDING_MODE(_MM_ROUND_UP);
    checkHarris<float>(sobel3, 4, qoriEdgeReplicate, {40, 3});
    _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
}

TEST(Harris, ReadsOneRowWithAStepOfZero)
{
    const TestImage<uint8_t> row(40, 1), rows(40, 5), kept(40, 5), expected(40, 5);
    Random(1).fill(row);
    for (int y = 0; y < 5; ++y) std::copy_n(row.data(), 40, rows.row(y));
    const WorkBuffer buffer(harrisBytes<uint8_t>(rows.size(), 3, 3));
    // The source also serves as the features, so a step of 0 is tried for both inputs at once. The
    // expected result comes from five real copies of the row.
    auto suppress = [&](const uint8_t* src, int step, const TestImage<uint8_t>& dst) {
        return qoriLineSuppression_8u_C1R(src, step, src, step, dst.data(), dst.step(), dst.size(), qoriDerivSobel,
                                          qoriMask3x3, 3, 12, qoriEdgeConstant, 0, buffer.data());
    };
    ASSERT_EQ(suppress(row.data(), 0, kept), qorResultOk);
    ASSERT_EQ(suppress(rows.data(), rows.step(), expected), qorResultOk);
    EXPECT_TRUE(samePixels(kept, expected));
}

TEST(Harris, ForgetsWhatLiesBeyondItsWindows)
{
    // Large values and an infinity fill the top left corner, and 0.1 the rest. A running sum that
    // merely subtracts what leaves the window would keep rounding errors, or NaN from infinity
    // minus infinity.
    for (const int window : {3, 20}) {
        const TestImage<float> src(60, 70), dst(60, 70);
        Random random(2);
        random.fill(src, 0.1f, 0.1f);
        for (int y = 0; y < 10; ++y)
            for (int x = 0; x < 10; ++x) src.at(x, y) = random.value(-1e6f, 1e6f);
        src.at(9, 9) = INFINITY;
        harris(src, dst, sobel3, window);
        // The 3x3 kernel carries column 9 into the products of column 10, and a window reaches
        // (window - 1) / 2 back. The last affected column is thus 11 for window 3 and 19 for
        // window 20.
        const int reached = 10 + (window - 1) / 2;
        EXPECT_TRUE(std::isnan(dst.at(reached, reached)));
        EXPECT_TRUE(
            sameNumbers(dst, [&](int x, int y, int) { return std::max(x, y) > reached ? 0 : dst.at(x, y, 0); }));
    }
}

// The window holds all there is.
TEST(Harris, RespondsToOnePixelInAnyWindow)
{
    const TestImage<uint8_t> src(7, 7);
    const TestImage<float> dst(7, 7);
    Random(1).fill(src, 0, 0);
    src.at(3, 3) = 10;
    for (const int window : {3, 256}) {
        harris(src, dst, sobel3, window);
        // The eight neighbours give squared derivatives of 12 * 100 = 1200 for x and for y, and
        // their mixed products cancel. So 1200 * 1200 - 0.04 * 2400 * 2400 = 1209600, whatever the
        // window.
        EXPECT_FLOAT_EQ(dst.at(3, 3), 1209600);
    }
}

// ---- Eigenvalues

template<class Pixel>
void eigen(const TestImage<Pixel>& src, float* dst, int dstStep, int channels, QoriEigenKernel kernel, int aperture,
           int window, QoriBorderWord border)
{
    int32_t size = 0;
    // One query per pixel type sizes the buffer for both the single eigenvalue and the full
    // record, so its answer has to suffice for either.
    forType<Pixel>(qoriMinEigenValGetBufferSize_8u32f_C1R, qoriEigenValsVecsGetBufferSize_32f_C1R)(src.size(), aperture,
                                                                                                   window, &size);
    const WorkBuffer buffer(size);
    const auto plain = channels == 1 ? forType<Pixel>(qoriMinEigenVal_8u32f_C1R, qoriMinEigenVal_32f_C1R)
                                     : forType<Pixel>(qoriEigenValsVecs_8u32f_C1R, qoriEigenValsVecs_32f_C1R);
    const auto bordered = channels == 1
                              ? forType<Pixel>(qoriMinEigenValBorder_8u32f_C1R, qoriMinEigenValBorder_32f_C1R)
                              : forType<Pixel>(qoriEigenValsVecsBorder_8u32f_C1R, qoriEigenValsVecsBorder_32f_C1R);
    // Declared after the buffer, so the caller's exception masks are back before the buffer's
    // marks are checked.
    const Traps traps;
    // The replicate border goes to the functions without a border argument, which is how these get
    // tested as well.
    ASSERT_EQ(border == qoriEdgeReplicate
                  ? plain(src.data(), src.step(), dst, dstStep, src.size(), kernel, aperture, window, buffer.data())
                  : bordered(src.data(), src.step(), dst, dstStep, src.size(), kernel, aperture, window, border,
                             borderValue, buffer.data()),
              qorResultOk);
}

template<class Pixel>
void checkEigen(const Kernel& kernel, int window, QoriBorderWord border, QoriRegionSize size)
{
    SCOPED_TRACE(testing::Message() << sizeof(Pixel) << " bytes, kernel " << kernel.code << " of " << kernel.size()
                                    << ", window " << window << ", " << size.width << "x" << size.height << ", border "
                                    << std::hex << border);
    // Only the kernel reads pixels around the region. Products are formed inside it alone, so the
    // window adds nothing to this margin.
    const TestImage<Pixel> src(size.width, size.height, 1, {.around = inMemory(border, kernel.size() / 2)});
    fillWithWholeNumbers(src);
    // 0xF0 names no kind in its low bits, but the window still needs products beyond the region;
    // they go on as for kind 3. With a constant border the products themselves take the border
    // value.
    const auto means = meansOf(src, kernel, border, window, {}, border == 0xF0 ? 0xF3 : border, borderValue);
    const bool isScharr = kernel.code == qoriEigenScharr;
    const float scale = kernel.size() == 5 ? 1 / 65280.0f : isScharr ? 1 / 4080.0f * 0.6125f : 1 / 4080.0f;

    const TestImage<float> values(size.width, size.height), records(size.width, size.height, 6);
    eigen(src, values.data(), values.step(), 1, kernel.code, kernel.size(), window, border);
    ASSERT_TRUE(sameNumbers(values, [&](int x, int y, int) { return smallerEigenvalue(means(x, y), scale); }));
    eigen(src, records.data(), records.step(), 6, kernel.code, kernel.size(), window, border);
    std::array<float, 6> record;
    ASSERT_TRUE(sameNumbers(records, [&](int x, int y, int c) {
        // samePixels visits the channels of a pixel in order from 0, so the record computed at
        // channel 0 serves the next five.
        if (c == 0) record = eigenRecord(means(x, y), scale, isScharr ? 1 : -1);
        return record[c];
    }));
}

// Unlike for Harris, all combinations are run: 5 kernels, 2 windows, 8 borders and 5 sizes make
// 400 cases per pixel type.
TEST(Eigenvalues, FollowTheirDefinition)
{
    const Kernel kernels[] = {{qoriEigenSobel, {1, 2, 1}, {-1, 0, 1}, -1},
                              {qoriEigenSobel, {1, 4, 6, 4, 1}, {-1, -2, 0, 2, 1}, -1},
                              {qoriEigenSobelNegated, {1, 2, 1}, {-1, 0, 1}},
                              {qoriEigenSobelNegated, {1, 4, 6, 4, 1}, {-1, -2, 0, 2, 1}},
                              {qoriEigenScharr, {3, 10, 3}, {-1, 0, 1}}};
    for (const Kernel& kernel : kernels)
        for (const int window : {3, 5})
            for (const QoriBorderWord border : borders)
                for (const QoriRegionSize size : {QoriRegionSize{1, 1}, {2, 7}, {8, 2}, {21, 9}, {500, 3}}) {
                    ASSERT_NO_FATAL_FAILURE(checkEigen<uint8_t>(kernel, window, border, size));
                    ASSERT_NO_FATAL_FAILURE(checkEigen<float>(kernel, window, border, size));
                }
    // Its records bypass the caches, from rows at every alignment.
    checkEigen<uint8_t>(kernels[0], 3, qoriEdgeReplicate, {501, 350});
}

TEST(Eigenvalues, HaveVectorsAlongTheAxesOfABowl)
{
    struct Case
    {
        // Coefficients of the surface 100 + xx x^2 + xy x y + yy y^2, with its origin at pixel (2,
        // 2).
        int xx, xy, yy;
        QoriEigenKernel kernel;
        std::array<float, 6> record;
    };
    const float r = std::sqrt(0.5f);
    for (const Case& c : {Case{2, 0, -1, qoriEigenSobel, {0.16732028f, 0.04183007f, 1, 0, 0, 1}},
                          {-1, 0, 2, qoriEigenSobel, {0.16732028f, 0.04183007f, 0, 1, 1, 0}},
                          {2, 2, 2, qoriEigenSobel, {0.3764706f, 0.04183005f, r, r, r, -r}},
                          {2, 2, 2, qoriEigenSobelNegated, {0.3764706f, 0.04183005f, -r, r, -r, -r}}}) {
        const TestImage<uint8_t> src(5, 5);
        const TestImage<float> dst(5, 5, 6);
        for (int y = -2; y <= 2; ++y)
            for (int x = -2; x <= 2; ++x)
                src.at(x + 2, y + 2) = uint8_t(100 + c.xx * x * x + c.xy * x * y + c.yy * y * y);
        // In the first case the derivatives are 32x and -16y, whose squares average 6144 / 9 and
        // 1536 / 9 over the window. Divided by 4080 these are the expected 0.1673 and 0.0418.
        eigen(src, dst.data(), dst.step(), 6, c.kernel, 3, 3, qoriEdgeReplicate);
        for (int i = 0; i < 6; ++i) EXPECT_NEAR(dst.at(2, 2, i), c.record[i], 2e-7) << c.xx << " " << c.xy << ", " << i;
    }
}

TEST(Eigenvalues, MayOverwriteTheirSource)
{
    const int width = 600, height = 6;
    // The 5x5 kernel reads rows -2 to 7. Output from row 7 covers 7 to 12 and shares the last row
    // read; output from -7 covers -7 to -2 and shares the first.
    for (const int row : {0, height + 1, -height - 1}) { // in place; touching the lower margin, and the upper one
        SCOPED_TRACE(testing::Message() << "from row " << row);
        const TestImage<float> src(width, height, 1, {.around = {2, height + 1, 2, height + 1}}), apart(width, height);
        Random(3).fill(src);
        // Has to come first, as the next call destroys the source.
        eigen(src, apart.data(), apart.step(), 1, qoriEigenSobel, 5, 3, qoriEdgeMemAll);
        eigen(src, src.row(row), src.step(), 1, qoriEigenSobel, 5, 3, qoriEdgeMemAll);
        EXPECT_TRUE(samePixels(apart, [&](int x, int y, int) { return src.at(x, row + y); }));
    }
}

// ---- Sizes and checks

TEST(Tensor, ReportsSizes)
{
    // The size, or the status where nothing was stored.
    auto answer = [](auto query, QoriRegionSize roi, auto... arguments) {
        // 0 marks that nothing was stored, so a query that stores a size and also fails would show
        // up as the size.
        int32_t size = 0;
        const QorResult status = query(roi, arguments..., &size);
        return size ? size : status;
    };
    EXPECT_EQ(answer(qoriEigenValsVecsGetBufferSize_8u32f_C1R, {640, 480}, 3, 3), 4970072);
    EXPECT_EQ(answer(qoriMinEigenValGetBufferSize_32f_C1R, {640, 480}, 5, 5), 6209416);
    EXPECT_EQ(answer(qoriMinEigenValGetBufferSize_32f_C1R, {11000, 11000}, 5, 5), qorResultSizeOver32Bit);
    EXPECT_EQ(answer(qoriMinEigenValGetBufferSize_32f_C1R, {1, 1}, 4, 5), qorResultBadSize);
    EXPECT_EQ(answer(qoriMinEigenValGetBufferSize_32f_C1R, {1, 1}, 5, 7), qorResultBadSize);
    EXPECT_EQ(qoriMinEigenValGetBufferSize_32f_C1R({0, 0}, 0, 0, nullptr), qorResultNullPointer);

    const auto query = qoriLineSuppressionGetBufferSize;
    EXPECT_EQ(answer(query, {640, 480}, 33, 3, qorPixel8u, 1), 158840);
    EXPECT_EQ(answer(query, {640, 480}, 55, 15, qorPixel32f, 1), 538776);
    EXPECT_EQ(answer(query, {1, 1}, 33, 1, qorPixel8u, 1), 380);
    EXPECT_EQ(answer(query, {INT32_MAX, INT32_MAX}, 33, 1 << 30, qorPixel8u, 1), qorResultSizeOver32Bit);
    // Starts with all faults at once. Each line below mends the one just reported, which shows the
    // order: pointer, region, mask, type, channels, window.
    EXPECT_EQ(query({0, 1}, 0, -1, 0, 0, nullptr), qorResultNullPointer);
    EXPECT_EQ(answer(query, {0, 1}, 0, -1, 0, 0), qorResultBadSize);
    EXPECT_EQ(answer(query, {1, 1}, 0, -1, 0, 0), qorResultMaskSizeUnsupported);
    EXPECT_EQ(answer(query, {1, 1}, 33, -1, 0, 0), qorResultDataTypeUnsupported);
    EXPECT_EQ(answer(query, {1, 1}, 33, -1, qorPixel8u, 0), qorResultChannelCountUnsupported);
    EXPECT_EQ(answer(query, {1, 1}, 33, -1, qorPixel8u, 1), qorResultBadSize);
}

// Nothing is written after a fault, so these pointers lead nowhere.
struct Arguments
{
    // Only src is given; the others are derived from it at construction and keep their values when
    // a fault later clears src.
    uint8_t *src, *features = src + 64, *dst = src + 128, *buffer = src;
    // A dstStep of 96 is exactly one row of records: 4 pixels of 6 floats. The images of one
    // channel need less.
    int32_t srcStep = 96, featureStep = 96, dstStep = 96, kernel = 2, size = 3, window = 3;
    QoriRegionSize roi = {4, 4};
    QoriBorderWord border = qoriEdgeReplicate;
};

TEST(Tensor, ChecksInOrder)
{
    // With size 0 the end lies directly at an unreadable page, so a function that touches its
    // arguments' memory crashes.
    const GuardedMemory nowhere(0);
    auto expectAfterPointersAndSize = [&](auto call, std::vector<Fault<Arguments>> faults) {
        // Put in front because the order of the list is the order of precedence that expectFaults
        // demands.
        faults.insert(faults.begin(), {{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                                       {qorResultNullPointer, [](auto& a) { a.dst = nullptr; }},
                                       {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
                                       {qorResultBadSize, [](auto& a) { a.roi.height = 0; }}});
        expectFaults<Arguments>({nowhere.end()}, call, faults);
    };
    auto harris = [](const Arguments& a) {
        return qoriHarrisCorner_32f_C1R((float*)a.src, a.srcStep, (float*)a.dst, a.dstStep, a.roi, a.kernel,
                                        11 * a.size, a.window, 0, 1, a.border, 0, a.buffer);
    };
    // A step of 2 is both misaligned and too small for 16 bytes, and must be reported as
    // misaligned. Where two faults set the same field, expectFaults applies the earlier one last,
    // so that one counts.
    expectAfterPointersAndSize(
        harris, {{qorResultStepMisaligned, [](auto& a) { a.srcStep = 2; }},
                 {qorResultStepMisaligned, [](auto& a) { a.dstStep = 2; }},
                 {qorResultKernelTypeUnsupported, [](auto& a) { a.kernel = 3; }},
                 {qorResultMaskSizeUnsupported, [](auto& a) { a.size = 7; }},
                 {qorResultMaskSizeUnsupported, [](auto& a) { a.kernel = qoriDerivCentral, a.size = 5; }},
                 {qorResultBorderUnsupported, [](auto& a) { a.border = 0x12; }},
                 {qorResultBadSize, [](auto& a) { a.window = 0; }},
                 {qorResultStepTooSmall, [](auto& a) { a.srcStep = -96; }},
                 {qorResultStepTooSmall, [](auto& a) { a.dstStep = 12; }},
                 {qorResultInPlaceUnsupported, [](auto& a) { a.dst = a.src; }}});

    auto suppress = [](const Arguments& a) {
        return qoriLineSuppression_8u_C1R(a.src, a.srcStep, a.features, a.featureStep, a.dst, a.dstStep, a.roi,
                                          a.kernel, 11 * a.size, a.window, 12, a.border, 0, a.buffer);
    };
    expectAfterPointersAndSize(suppress, {{qorResultKernelTypeUnsupported, [](auto& a) { a.kernel = 3; }},
                                          {qorResultBorderUnsupported, [](auto& a) { a.border = 0xF3; }},
                                          {qorResultBadSize, [](auto& a) { a.window = -1; }},
                                          {qorResultStepTooSmall, [](auto& a) { a.featureStep = -1; }},
                                          {qorResultStepTooSmall, [](auto& a) { a.dstStep = 3; }},
                                          {qorResultInPlaceUnsupported, [](auto& a) { a.dst = a.features; }},
                                          {qorResultInPlaceUnsupported, [](auto& a) { a.dst = a.src; }}});

    auto solve = [](const Arguments& a) {
        // The eigenvalue functions take the aperture itself, 3 and not 33.
        return qoriEigenValsVecsBorder_32f_C1R((float*)a.src, a.srcStep, (float*)a.dst, a.dstStep, a.roi, a.kernel,
                                               a.size, a.window, a.border, 0, a.buffer);
    };
    // Here the width is checked before the alignment: 92 is a multiple of 4 but short of 96, while
    // 98 is long enough and only misaligned.
    expectAfterPointersAndSize(solve, {{qorResultStepTooSmall, [](auto& a) { a.srcStep = 12; }},
                                       {qorResultStepTooSmall, [](auto& a) { a.dstStep = 92; }},
                                       {qorResultStepMisaligned, [](auto& a) { a.dstStep = 98; }},
                                       {qorResultBadArgument, [](auto& a) { a.kernel = 3; }},
                                       {qorResultBadSize, [](auto& a) { a.size = 4; }},
                                       {qorResultBadSize, [](auto& a) { a.kernel = qoriEigenScharr, a.size = 5; }},
                                       {qorResultBadSize, [](auto& a) { a.window = 4; }},
                                       {qorResultBorderUnsupported, [](auto& a) { a.border = 0xF5; }}});
}

} // namespace
