/*
 * Checks the edge detector against a slow and simple one, for derivatives given by the caller and
 * for images from which the detector computes them. Plain holds one gradient per pixel, draws
 * thresholds from the magnitudes that occur and compares a result image with its own edges. The
 * detect overloads ask for the buffer size, allocate it and run the library function, so each run
 * also tests the size query. The remaining tests cover long chains, buffer sizes, refused
 * arguments and the behaviour on a small stack.
 */
#include "qorcv/features.h"

#include "support/border.h"
#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <functional>
#include <pthread.h>

using namespace kit;

namespace {

// The magnitude is a double because it may be a sum of two squares, up to 2147352578 for 16-bit
// derivatives, which float cannot hold exactly.
struct Gradient
{
    float dx, dy;
    double magnitude;
};

// The detector in its plainest form.
struct Plain
{
    int width, height;
    std::vector<Gradient> gradients;

    // Calls gradientAt once per pixel, row by row. checkDerivatives relies on this, because its
    // function also draws the derivatives and writes them into the images.
    Plain(int width, int height, const std::function<Gradient(int, int)>& gradientAt) : width(width), height(height)
    {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) gradients.push_back(gradientAt(x, y));
    }

    // Compares the result with the edges found here. With keepLow, a magnitude equal to the low
    // threshold still counts as weak, otherwise it has to exceed it.
    testing::AssertionResult finds(const TestImage<uint8_t>& result, double low, double high,
                                   bool keepLow = false) const
    {
        // Pixels outside the image, at or below the low threshold, or with a NaN magnitude all
        // count as 0, so the comparisons below need no cases for them.
        auto kept = [&](int x, int y) {
            if (x < 0 || y < 0 || x >= width || y >= height) return 0.0;
            const double m = gradients[y * width + x].magnitude;
            return m > low || (keepLow && m == low) ? m : 0;
        };
        // A candidate is a local maximum along its gradient. The two factors are the tangents of
        // 67.5 and 22.5 degrees and divide the directions into vertical, horizontal and diagonal.
        auto isCandidate = [&](int x, int y) {
            const double m = kept(x, y);
            if (m == 0) return false;
            const Gradient& g = gradients[y * width + x];
            // The comparison is strict on one side only, so of two equal pixels, one above the
            // other, just the upper one remains. In the next case it is the left one.
            if (std::abs(g.dx) * 2.4142137f < std::abs(g.dy)) return m > kept(x, y - 1) && m >= kept(x, y + 1);
            if (std::abs(g.dy) < std::abs(g.dx) * 0.41421357f) return m > kept(x - 1, y) && m >= kept(x + 1, y);
            // Equal signs mean that the gradient runs from upper left to lower right. Here both
            // comparisons are strict, so two equal neighbours on the diagonal remove each other.
            const int way = std::signbit(g.dx) == std::signbit(g.dy) ? 1 : -1;
            return m > kept(x - way, y - 1) && m > kept(x + way, y + 1);
        };

        std::vector<uint8_t> edges(gradients.size());
        std::vector<QoriPos> open;
        // Strong pixels are only starting points. One that is no local maximum is dropped when it
        // is taken from the stack, and nothing spreads from it.
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                if (kept(x, y) > high) open.push_back({x, y});
        while (!open.empty()) {
            const auto [x, y] = open.back();
            open.pop_back();
            // The order matters: isCandidate refuses positions outside the image before edges is
            // indexed. The exchange marks the pixel and tells whether it was marked already, which
            // ends the loop.
            if (!isCandidate(x, y) || std::exchange(edges[y * width + x], 255)) continue;
            // Pushes the pixel and its eight neighbours. For i = 5 the offset is (5 % 3 - 1, 5 / 3
            // - 1) = (1, 0). The pixel itself, i = 4, is already marked and falls out again.
            for (int i = 0; i < 9; ++i) open.push_back({x + i % 3 - 1, y + i / 3 - 1});
        }
        return samePixels(result, [&](int x, int y, int) { return edges[y * width + x]; });
    }

    // Two magnitudes that occur, or their roots.
    std::pair<float, float> thresholds(Random& random, bool roots = false) const
    {
        auto drawn = [&] {
            const double m = gradients[random.value<int>(0, width * height - 1)].magnitude;
            // NaN would make the minimum and maximum below depend on the order of their arguments.
            return std::isnan(m) ? 0 : float(roots ? std::sqrt(m) : m);
        };
        const float a = drawn(), b = drawn(), c = drawn();
        // Taking the smallest and largest of three keeps low at or below high, as the detector
        // demands. Because both occur in the image, the comparisons for equality are really
        // exercised. Negative zero has to be accepted as a threshold too.
        return {random.value(0, 3) ? std::min({a, b, c}) : -0.0f, std::max({a, b, c})};
    }
};

// The classic functions have no argument for the norm, and their magnitudes are expected to be L1.
// The long ones take the norm as a flag.
enum class Form { classic, longL1, longL2 };

template<class T>
void detect(Form form, const TestImage<T>& dx, const TestImage<T>& dy, const TestImage<uint8_t>& dst, float low,
            float high)
{
    // Selects from the pairs of functions below: 0 is the one for 16-bit derivatives, 1 the one
    // for float.
    constexpr int which = std::is_same_v<T, float>;
    int32_t size = 0;
    ASSERT_EQ(qoriCannyGetSize(dst.size(), &size), qorResultOk);
    const WorkBuffer buffer(size);
    const QoriNormFlag norm = form == Form::longL2 ? qoriNormFlagL2 : qoriNormFlagL1;
    ASSERT_EQ(
        form == Form::classic ? std::get<which>(std::tuple{&qoriCanny_16s8u_C1R, &qoriCanny_32f8u_C1R})(
            dx.data(), dx.step(), dy.data(), dy.step(), dst.data(), dst.step(), dst.size(), low, high, buffer.data())
                              : std::get<which>(std::tuple{&qoriCanny_16s8u_C1R_L, &qoriCanny_32f8u_C1R_L})(
                                  dx.data(), dx.step(), dy.data(), dy.step(), dst.data(), dst.step(),
                                  {dst.width, dst.height}, low, high, norm, buffer.data()),
        qorResultOk);
}

// The expected limits for 16 bits. In L2 the derivative -32768 counts as -32767, which keeps the
// sum of squares at 2147352578, whereas two full squares would make 2^31 and overflow a signed
// 32-bit number. In L1 the sum 65536 is capped at 65535. The L2 result is left squared, without a
// root.
double magnitudeOf(Form form, int16_t dx, int16_t dy)
{
    auto square = [](int d) { return std::pow(std::max(d, -32767), 2); };
    return form == Form::longL2 ? square(dx) + square(dy) : std::min(std::abs(dx) + std::abs(dy), 65535);
}
double magnitudeOf(Form form, float dx, float dy)
{
    // Only dy * dy is rounded before the addition. The result has to match to the last bit, since
    // thresholds are drawn from these magnitudes.
    return form == Form::longL2 ? std::fma(dx, dx, dy * dy) : std::abs(dx) + std::abs(dy);
}

// Derivatives are drawn from `values`, or from all there are if it is empty.
template<class T>
void checkDerivatives(const std::vector<T>& values)
{
    std::vector<QoriRegionSize> sizes{{1, 1}, {1, 300}, {300, 40}, {4200, 1}, {4500, 3}};
    // The heights vary between 1 and 11 with the width, for example 1 + 15 % 11 = 5 for width 3,
    // without multiplying the number of cases.
    for (int width = 1; width <= 70; ++width) sizes.push_back({width, 1 + width * 5 % 11});
    Random random(1);
    for (const Form form : {Form::classic, Form::longL1, Form::longL2})
        for (const QoriRegionSize size : sizes) {
            SCOPED_TRACE(testing::Message() << "form " << int(form) << ", " << size.width << "x" << size.height);
            const TestImage<T> dx(size.width, size.height), dy(size.width, size.height, 1, {.gap = 0});
            const TestImage<uint8_t> dst(size.width, size.height);
            random.fill(dx);
            random.fill(dy);
            // Replaces the random derivatives by values from the list, if there is one, while
            // Plain collects them. The images are therefore complete only once plain is
            // constructed, and detect has to come later.
            const Plain plain(size.width, size.height, [&](int x, int y) {
                if (!values.empty())
                    for (T* d : {&dx.at(x, y), &dy.at(x, y)}) *d = values[random.value<int>(0, values.size() - 1)];
                return Gradient{float(dx.at(x, y)), float(dy.at(x, y)), magnitudeOf(form, dx.at(x, y), dy.at(x, y))};
            });
            const auto [low, high] = plain.thresholds(random, form == Form::longL2);
            detect(form, dx, dy, dst, low, high);
            // The magnitudes in plain are squares here, while the detector was given roots, so the
            // thresholds are squared in float for the comparison.
            if (form == Form::longL2) ASSERT_TRUE(plain.finds(dst, low * low, high * high));
            else ASSERT_TRUE(plain.finds(dst, low, high, form == Form::classic && std::is_same_v<T, float>));
        }
}

TEST(Canny, FindsEdgesInDerivatives)
{
    checkDerivatives<int16_t>({});
    checkDerivatives<int16_t>({-3, -2, -1, 0, 1, 2, 3});
    // With 32767 as the other derivative the line between two sectors lies at 32767 * 0.41421357,
    // about 13572.5, so 13573 falls just on the diagonal side.
    checkDerivatives<int16_t>({-32768, -32767, 32767, 32766, 13573, 0});
    checkDerivatives<int16_t>({1393, 577, 576, -1393, 3363, 3771, 9104}); // on the lines between the sectors
    checkDerivatives<float>({});
    checkDerivatives<float>({-3, -2, -1, -0.0f, 0, 1, 2, 3});
    // Two derivatives of 3e38 add up to infinity in float, and 1e-42 is subnormal. NaN magnitudes
    // must not become edges.
    checkDerivatives<float>({NAN, INFINITY, -INFINITY, 3e38f, 1e-42f, 0, 1, -1, 2, -2, 5});
}

TEST(Canny, TakesThresholdsAsNumbers)
{
    struct Case
    {
        Form form;
        float low, high;
        uint8_t result;
    };
    const TestImage<int16_t> lowest(1, 1);
    const TestImage<uint8_t> dst(1, 1);
    // Serves as both derivatives. The L1 magnitude is capped at 65535 and the L2 magnitude is
    // about 46339.5.
    lowest.at(0, 0) = -32768;
    // A magnitude of 65535 exceeds 65534.9 but not 65535, so fractions must not be rounded up.
    // Thresholds of 65536 and 1e10 must not wrap around in 16 or 32 bits. For L2, 46339 lies just
    // below the magnitude, and the square of 46341, 2147488281, no longer fits a signed 32-bit
    // number.
    for (const Case& c : {Case{Form::classic, 65534.5f, 65534.9f, 255},
                          {Form::classic, 0, 65535, 0},
                          {Form::classic, 0, 65536, 0},
                          {Form::classic, 0, 1e10f, 0},
                          {Form::longL2, 0, 46339, 255},
                          {Form::longL2, 0, 46341, 0},
                          {Form::longL2, 0, INFINITY, 0}}) {
        const Traps traps;
        detect(c.form, lowest, lowest, dst, c.low, c.high);
        EXPECT_EQ(dst.at(0, 0), c.result) << c.high;
    }
}

// A weak line winds inwards across several words, from one strong pixel.
TEST(Canny, FollowsAChainThroughEveryTurn)
{
    const int side = 131;
    const TestImage<int16_t> dx(side, side), dy(side, side);
    const TestImage<uint8_t> dst(side, side);
    Random(1).fill(dx, 0, 0);
    Random(1).fill(dy, 0, 0);
    QoriPos at{0, 0}, way{1, 0};
    // The legs have the lengths 130, 130, 130, 127, 127, 124, 124 and so on. Dropping 3 after
    // every second leg keeps neighbouring turns apart, so the chain can only be followed along the
    // line and not by a short cut.
    for (int leg = 0, length = side - 1; length > 4; length -= leg >= 2 && leg % 2 == 0 ? 3 : 0, ++leg) {
        for (int i = 1; i <= length; ++i) {
            at = {at.x + way.x, at.y + way.y};
            // A horizontal stretch needs a vertical gradient and the other way round, otherwise
            // its pixels would be compared along the line and suppress each other. Without the
            // corner pixel, the chain continues diagonally.
            if (i < length) (way.x ? dy : dx).at(at.x, at.y) = 10; // corners are cut
        }
        // A quarter turn: right, down, left, up, with y growing downwards.
        way = {-way.y, way.x};
    }
    // The only magnitude above 50, at the outer end of the spiral. All other pixels have 10 and
    // become edges only through their connection to it.
    dy.at(1, 0) = 100;
    detect(Form::classic, dx, dy, dst, 5, 50);
    EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) { return dx.at(x, y) || dy.at(x, y) ? 255 : 0; }));
}

// The kernel is a product of two rows of weights. The slope runs along the direction of the
// derivative and the smoothing across it.
struct Kernel
{
    QoriDerivKernel type;
    QoriMaskCode mask;
    std::vector<int> smoothing, slope;
};
const Kernel sobel3{qoriDerivSobel, qoriMask3x3, {1, 2, 1}, {-1, 0, 1}},
    scharr{qoriDerivScharr, qoriMask3x3, {3, 10, 3}, {-1, 0, 1}},
    sobel5{qoriDerivSobel, qoriMask5x5, {1, 4, 6, 4, 1}, {-1, -2, 0, 2, 1}};
const uint8_t borderValue = 3;

void detect(const TestImage<uint8_t>& src, const TestImage<uint8_t>& dst, const Kernel& kernel, QoriBorderWord border,
            float low, float high, QoriNormFlag norm)
{
    int32_t size = 0;
    ASSERT_EQ(qoriCannyBorderGetSize(src.size(), 0, kernel.mask, 0, &size), qorResultOk);
    const WorkBuffer buffer(size);
    ASSERT_EQ(qoriCannyBorder_8u_C1R(src.data(), src.step(), dst.data(), dst.step(), src.size(), kernel.type,
                                     kernel.mask, border, borderValue, low, high, norm, buffer.data()),
              qorResultOk);
}

// Compares one image with the plain detector and then repeats the run in place. Source and target
// lie in opposite vertical orders in memory, so one of the two steps has the other sign.
void checkImage(const Kernel& kernel, QoriNormFlag norm, QoriBorderWord border, QoriRegionSize size, Random& random)
{
    SCOPED_TRACE(testing::Message() << "kernel " << kernel.type << ", mask " << kernel.mask << ", norm " << norm << ", "
                                    << size.width << "x" << size.height << ", border " << std::hex << border);
    const int reach = int(kernel.slope.size()) / 2;
    const bool upsideDown = random.value(0, 1);
    const TestImage<uint8_t> src(size.width, size.height, 1,
                                 {.around = inMemory(border, reach), .upsideDown = upsideDown});
    const TestImage<uint8_t> dst(size.width, size.height, 1, {.upsideDown = !upsideDown});
    // Small values give many equal magnitudes and zero gradients, where the rules for ties decide.
    // The full range reaches the largest sums.
    random.fill(src, 0, random.value(0, 1) ? 255 : 2);
    const Bordered pixel{src, border, &borderValue};
    const Plain plain(size.width, size.height, [&](int x, int y) {
        float dx = 0, dy = 0;
        for (int j = 0; j <= 2 * reach; ++j)
            for (int i = 0; i <= 2 * reach; ++i) {
                // The sums are whole numbers of at most 48 * 255 = 12240 for the 5 by 5 kernel, so
                // float adds them exactly in any order.
                dx += kernel.slope[i] * kernel.smoothing[j] * pixel(x + i - reach, y + j - reach);
                dy += kernel.smoothing[i] * kernel.slope[j] * pixel(x + i - reach, y + j - reach);
            }
        // Unlike magnitudeOf, this takes the root for L2, so the thresholds need no squaring
        // afterwards.
        return Gradient{dx, dy,
                        norm == qoriNormFlagL1 ? std::abs(dx) + std::abs(dy) : std::sqrt(std::fma(dx, dx, dy * dy))};
    });
    const auto [low, high] = plain.thresholds(random);
    detect(src, dst, kernel, border, low, high, norm);
    ASSERT_TRUE(plain.finds(dst, low, high));
    // Plain took its gradients from the source already, so the source may now be overwritten.
    detect(src, src, kernel, border, low, high, norm);
    ASSERT_TRUE(samePixels(src, dst));
}

TEST(Canny, FindsEdgesInImages)
{
    std::vector<QoriRegionSize> sizes{{1, 200}, {200, 30}, {1217, 1}, {1537, 1}, {2401, 2}}; // rows fill the buffer
    for (const int width : {1, 2, 3, 4, 15, 16, 17, 18, 19, 31, 32, 33, 34, 50, 64})
        for (const int height : {1, 2, 3, 4, 7}) sizes.push_back({width, height});
    Random random(2);
    for (const Kernel& kernel : {sobel3, scharr, sobel5})
        for (const QoriNormFlag norm : {qoriNormFlagL1, qoriNormFlagL2})
            for (const QoriBorderWord border : {1, 6, 0xF0, 0x51, 0xA6})
                for (const QoriRegionSize size : sizes)
                    ASSERT_NO_FATAL_FAILURE(checkImage(kernel, norm, border, size, random));
}

TEST(Canny, HasRoomForThreeEdgesInFourPixels)
{
    const uint8_t tile[4][4] = {{143, 1, 88, 4}, {200, 193, 52, 193}, {161, 5, 55, 13}, {26, 182, 16, 178}};
    const TestImage<uint8_t> image(64, 64, 1, {.gap = 0});
    for (int y = 0; y < 64; ++y)
        for (int x = 0; x < 64; ++x) image.at(x, y) = tile[y % 4][x % 4];
    // With both thresholds at zero each candidate with a gradient is strong at once, so as many
    // edges as possible are in the work buffer together.
    detect(image, image, sobel3, qoriEdgeReplicate, 0, 0, qoriNormFlagL1);
    // Three quarters of 64 * 64 pixels. Counting straight through the memory works because the
    // image has no gaps between its rows.
    EXPECT_EQ(std::count(image.data(), image.data() + 64 * 64, 255), 3072);
}

TEST(Canny, ReportsSizes)
{
    // The size, or the status where nothing was stored.
    auto answer = [](auto size, auto query, auto... arguments) {
        const QorResult status = query(arguments..., &size);
        return size ? size : status;
    };
    auto classic = [&](QoriRegionSize roi) { return answer(int32_t(), qoriCannyGetSize, roi); };
    auto wide = [&](QoriRegionSizeL roi) { return answer(int64_t(), qoriCannyGetSize_L, roi); };
    auto bordered = [&](QoriRegionSize roi, int mask) {
        return answer(int32_t(), qoriCannyBorderGetSize, roi, -1, mask, -1);
    };

    // The value is 5 * (width + 2) * (height + 2) + 16 * width + 160, here 5 * 642 * 482 + 10240 +
    // 160.
    EXPECT_EQ(classic({640, 480}), 1557620);
    EXPECT_EQ(classic({1, 1}), 221);
    // A side of 65534 with its frame still takes 5 per pixel, while 65535 in the next line takes
    // 9.
    EXPECT_EQ(classic({65532, 1}), 5 * 65534 * 3 + 16 * 65532 + 160);
    EXPECT_EQ(classic({1, 65533}), 9 * 65535 * 3 + 16 + 160);
    // The full size would be 2205756180, as the 64-bit query below confirms, and that exceeds
    // INT32_MAX.
    EXPECT_EQ(classic({21000, 21000}), qorResultSizeOver32Bit);
    EXPECT_EQ(classic({5, 0}), qorResultBadSize);
    EXPECT_EQ(wide({21000, 21000}), 2205756180);
    EXPECT_EQ(wide({INT32_MAX, INT32_MAX}), qorResultSizeOver32Bit);
    // A side beyond 32 bits is reported before the other side of zero.
    EXPECT_EQ(wide({0, int64_t(1) << 31}), qorResultSizeOver32Bit);
    EXPECT_EQ(bordered({640, 480}, 33), 1557600);
    EXPECT_EQ(bordered({640, 480}, 55), 1568864);
    EXPECT_EQ(bordered({1, 1}, 33), 256);
    EXPECT_EQ(bordered({21000, 21000}, 33), qorResultSizeOver32Bit);
    // Both the size and the mask are wrong: the size is reported first. With a valid size the same
    // mask gives its own status.
    EXPECT_EQ(bordered({0, 1}, 77), qorResultBadSize);
    EXPECT_EQ(bordered({1, 1}, 77), qorResultMaskSizeUnsupported);
    EXPECT_EQ(qoriCannyGetSize({0, 0}, nullptr), qorResultNullPointer);
    EXPECT_EQ(qoriCannyBorderGetSize({0, 0}, 0, 0, 0, nullptr), qorResultNullPointer);
}

// Nothing is written after a fault, so these pointers lead nowhere.
struct Arguments
{
    // Pointers and steps that are not given repeat the first one, so the tests have to supply a
    // single address.
    uint8_t *src, *dy = src, *dst = src, *buffer = src;
    int64_t srcStep = 1 << 20, dyStep = srcStep, dstStep = srcStep;
    QoriRegionSizeL roi = {4, 4};
    float low = 1, high = 2;
    QoriNormFlag norm = qoriNormFlagL2;
    QoriDerivKernel kernel = qoriDerivSobel;
    QoriMaskCode mask = qoriMask3x3;
    QoriBorderWord border = qoriEdgeReplicate;
};

TEST(Canny, ChecksInOrder)
{
    const GuardedMemory nowhere(0);
    auto ofDerivatives = [](const Arguments& a) {
        return qoriCanny_16s8u_C1R_L((int16_t*)a.src, a.srcStep, (int16_t*)a.dy, a.dyStep, a.dst, a.dstStep, a.roi,
                                     a.low, a.high, a.norm, a.buffer);
    };
    // Each entry spoils the arguments in one way and names the expected status. A row of four
    // 16-bit values takes 8 bytes, so a step of 7 is too small, and an odd step is misaligned. The
    // last size grows to 65536 by 32768 with its frame, exactly 2^31 pixels.
    expectFaults<Arguments>({nowhere.end()}, ofDerivatives,
                            {{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.dy = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.dst = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
                             {qorResultSizeOver32Bit, [](auto& a) { a.roi.width = int64_t(1) << 31; }},
                             {qorResultSizeOver32Bit, [](auto& a) { a.dstStep = int64_t(1) << 31; }},
                             {qorResultBadSize, [](auto& a) { a.roi.height = 0; }},
                             {qorResultStepTooSmall, [](auto& a) { a.srcStep = 7; }},
                             {qorResultStepTooSmall, [](auto& a) { a.dstStep = 3; }},
                             {qorResultStepMisaligned, [](auto& a) { a.dyStep |= 1; }},
                             {qorResultBadArgument, [](auto& a) { a.low = -1; }},
                             {qorResultBadArgument, [](auto& a) { a.low = 3; }},
                             {qorResultBadArgument, [](auto& a) { a.high = NAN; }},
                             {qorResultNormUnsupported, [](auto& a) { a.norm = 3; }},
                             {qorResultSizeOver32Bit, [](auto& a) { a.roi.width = 65534, a.roi.height = 32766; }}});

    auto ofImage = [](const Arguments& a) {
        return qoriCannyBorder_8u_C1R(a.src, 0, a.dst, 0, {int(a.roi.width), int(a.roi.height)}, a.kernel, a.mask,
                                      a.border, 0, a.low, a.high, a.norm, a.buffer);
    };
    // For images an unsupported mask is listed ahead of null pointers. Scharr with a 5 by 5 mask
    // counts as such, although both values are valid with other partners.
    expectFaults<Arguments>(
        {nowhere.end()}, ofImage,
        {{qorResultMaskSizeUnsupported, [](auto& a) { a.mask = 77; }},
         {qorResultMaskSizeUnsupported, [](auto& a) { a.kernel = qoriDerivScharr, a.mask = qoriMask5x5; }},
         {qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
         {qorResultNullPointer, [](auto& a) { a.dst = nullptr; }},
         {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
         {qorResultBadSize, [](auto& a) { a.roi.width = 0; }},
         {qorResultBadArgument, [](auto& a) { a.kernel = qoriDerivCentral; }},
         {qorResultBadArgument, [](auto& a) { a.norm = 1; }},
         {qorResultBadArgument, [](auto& a) { a.low = NAN; }},
         {qorResultBorderUnsupported, [](auto& a) { a.border = 0xF3; }},
         {qorResultBorderUnsupported, [](auto& a) { a.border = 0x30; }},
         {qorResultSizeOver32Bit, [](auto& a) { a.roi.width = 65534, a.roi.height = 32766; }}});
}

// The detector's frame is larger than this thread's stack and guard page together.
TEST(CannyDeathTest, StopsAtTheGuardPageOfASmallStack)
{
    // From low to high addresses: 64 KiB that show stray writes, one guard page of 4 KiB and the
    // stack of 32 KiB. The stack grows downwards, so a frame set up in one step could jump over
    // the guard page and write into the lowest part.
    constexpr size_t below = 64 << 10, guard = 4 << 10, stack = 32 << 10, all = below + guard + stack;
    // Shared, so that it shows what the dying process has written.
    auto* const memory = (uint8_t*)mmap(nullptr, all, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    ASSERT_EQ(mprotect(memory + below, guard, PROT_NONE), 0);
    std::fill_n(memory, below, 0xA5);

    auto detect = [](void*) -> void* {
        // Static, because the buffer alone is twice as large as the stack.
        static uint8_t image[16 * 16], buffer[1 << 16];
        qoriCannyBorder_8u_C1R(image, 16, image, 16, {16, 16}, qoriDerivSobel, qoriMask3x3, qoriEdgeReplicate, 0, 1, 2,
                               qoriNormFlagL1, buffer);
        return nullptr;
    };
    auto onSmallStack = [&] {
        pthread_attr_t attributes;
        pthread_attr_init(&attributes);
        // For a stack supplied by the caller the thread library adds no guard page, which is why
        // one was set up by hand above.
        pthread_attr_setstack(&attributes, memory + below + guard, stack);
        pthread_t thread;
        if (pthread_create(&thread, &attributes, detect, nullptr) == 0) pthread_join(thread, nullptr);
    };
    // The statement runs in a child process. If the thread could not be created, nothing would die
    // and the expectation would fail.
    EXPECT_DEATH(onSmallStack(), "");
    // Dying is not enough: the thread has to stop at the guard page before anything below it is
    // changed.
    EXPECT_EQ(std::count(memory, memory + below, 0xA5), below);
    munmap(memory, all);
}

} // namespace
