// The results of flat, compound and gray-scale morphology.

#include "morphology/rectangles.h"

#include "morphology_calls.h"
#include "support/traps.h"

using namespace kit;

namespace {

constexpr float infinity = INFINITY, largest = std::numeric_limits<float>::max();

template<class T>
Arguments argumentsOf(const TestImage<T>& src, const TestImage<T>& dst, QoriBorderWord border, const T* value = nullptr)
{
    return {src.data(), src.step(), dst.data(), dst.step(), {src.width, src.height}, border, value};
}

// Extreme values are rare, or every large window would give the same.
template<class T>
void fillWithBell(Random& random, const TestImage<T>& image)
{
    random.fill(image);
    const TestImage<T> other = image, third = image;
    random.fill(other), random.fill(third);
    // Integer types are summed as int, so three values of 255 do not overflow before the division.
    // The loops also cover the pixels around the image, which windows may read.
    for (int y = image.top(); y < image.bottom(); ++y)
        for (int x = image.left() * image.channels; x < image.right() * image.channels; ++x)
            image.row(y)[x] = (image.row(y)[x] + other.row(y)[x] + third.row(y)[x]) / 3;
}

// Few enough that some windows have none.
void sprinkleOddFloats(Random& random, const TestImage<float>& image)
{
    // About one image in four is 0 in its upper half and infinite below, with a single sign, so
    // that whole windows can hold nothing but infinity.
    if (random.value(0, 3) == 0) {
        const float sign = random.value(0, 1) ? 1 : -1;
        for (int y = image.top(); y < image.bottom(); ++y)
            for (int x = image.left() * image.channels; x < image.right() * image.channels; ++x)
                image.row(y)[x] = y < image.height / 2 ? 0 : sign * infinity;
    }
    for (const float odd : {NAN, -0.0f, -infinity, infinity})
        if (random.value(0, 1))
            image.at(random.value(image.left(), image.right() - 1), random.value(image.top(), image.bottom() - 1)) =
                odd;
}

// Compares one run with the definition. The border value goes into dst first, then the expected
// image is worked out, then the function runs. In place, dst is src, so the border value changes
// the input too: the definition must see that change, but must be done before the run overwrites
// the image.
template<class T>
void check(const Form& form, const Case& c, Random& random)
{
    SCOPED_TRACE(testing::Message() << form.name << ", " << c);
    const Around around = reachOf(c.api, c.operation, c.mask, c.border, c.roi);
    const TestImage<T> src(c.roi.width, c.roi.height, form.channels, {.around = around}), value(1, 1, form.channels);
    const TestImage<T> separate(c.roi.width, c.roi.height, form.channels);
    fillWithBell(random, src);
    random.fill(value);
    if constexpr (std::is_floating_point_v<T>)
        if (!c.mask.isFullAndOdd()) sprinkleOddFloats(random, src);

    // The border value is a pixel that is overwritten.
    const bool inPlace = (c.operation == opening || c.operation == closing) && random.value(0, 1);
    const TestImage<T>& dst = inPlace ? src : separate;
    std::copy_n(value.data(), form.channels, dst.data());
    const TestImage<T> expected = byDefinition(src, c.api, c.operation, c.mode, c.mask, c.border, value.data());
    // The low four bits of the border word hold its kind, so flags above them do not matter here.
    // Other kinds get a null pointer.
    const T* const valueIfNeeded = (c.border & 15) == qoriEdgeConstant ? dst.data() : nullptr;
    const Prepared prepared(form, c.api, c.operation, c.mask, c.roi, c.mode);
    ASSERT_EQ(prepared.run(argumentsOf(src, dst, c.border, valueIfNeeded)), qorResultOk);
    ASSERT_TRUE(samePixels(dst, expected));
}

template<class T>
void checkAtRandom(const Form& form, Operation operation, const std::vector<Cells>& masks, int times)
{
    // The seed comes from the operation and the form, so each combination draws the same cases
    // whatever ran before it.
    Random random(operation * 100 + form.type * 5 + form.channels);
    for (const Cells& mask : masks)
        for (int i = 0; i < times && !testing::Test::HasFailure(); ++i)
            check<T>(form, randomCase(random, operation, mask, 100 / form.channels, {1, 3, 5, 6}), random);
}

void checkAllForms(Operation operation, const std::vector<Cells>& masks, int times)
{
    for (const Form* form : {&bytes1, &bytes3, &bytes4}) checkAtRandom<uint8_t>(*form, operation, masks, times);
    checkAtRandom<uint16_t>(words, operation, masks, times);
    checkAtRandom<int16_t>(shorts, operation, masks, times);
    for (const Form* form : {&floats1, &floats3, &floats4}) checkAtRandom<float>(*form, operation, masks, times);
}

// The one row that an operation makes of some values.
template<class T>
std::vector<T> resultOf(const Form& form, Case c, std::vector<T> row, T value = 0)
{
    // The region is the row itself, one pixel high. c.roi is not used, and callers leave it empty.
    const int width = int(row.size());
    std::vector<T> result(width);
    const int64_t step = width * sizeof(T);
    const Prepared prepared(form, c.api, c.operation, c.mask, {width, 1}, c.mode);
    EXPECT_EQ(prepared.run({row.data(), step, result.data(), step, {width, 1}, c.border, &value}), qorResultOk);
    return result;
}

} // namespace

TEST(Flat, FollowsTheDefinition)
{
    for (const Operation operation : {dilation, erosion}) checkAllForms(operation, allKindsOfMasks(), 12);
}

TEST(Flat, TakesTheSidesOfAFirstStageInSomeFunctionsOnly)
{
    // The region is the 5 alone. A result of 9 or 1 shows that a neighbour in memory was used, a 5
    // that it was not. Closing dilates first and opening erodes first, so they repeat the results
    // of those two.
    const uint8_t row[] = {9, 5, 1};
    auto run = [&](const Form& form, Api api, Operation operation) {
        uint8_t result = 0;
        Prepared(form, api, operation, full(3, 1), {1, 1}).run({row + 1, 1, &result, 1, {1, 1}, 0xC01, nullptr});
        return result;
    };
    EXPECT_EQ(run(bytes1, classic, dilation), 9);
    EXPECT_EQ(run(bytes1, classic, erosion), 5);
    EXPECT_EQ(run(bytes1, classic, closing), 9);
    EXPECT_EQ(run(bytes1, classic, opening), 5);
    EXPECT_EQ(run(bytes1, large, erosion), 1);
}

TEST(Flat, ReadsNothingForTheCellsThatMakeAMaskOdd)
{
    const GuardedMemory memory(4096);
    uint8_t* const page = memory.end() - 4096; // behind an unreadable one
    // The region starts at the first byte of the page, so a read to the left of that byte or above
    // the first row faults. The step of 41 leaves a column to the right, and the row below still
    // lies in the page.
    for (const Cells& mask : {full(2, 2), Cells{2, 2, {1, 0, 0, 1}}}) {
        const TestImage<uint8_t> dst(40, 2);
        const Prepared prepared(bytes1, classic, dilation, mask, dst.size());
        EXPECT_EQ(prepared.run({page, 41, dst.data(), dst.step(), {40, 2}, qoriEdgeMemAll, nullptr}), qorResultOk);
    }
}

TEST(Flat, FullMasksOfFloats)
{
    auto dilated = [](const Cells& mask, float all) {
        return resultOf(floats1, {classic, dilation, mask, {}, qoriEdgeReplicate}, std::vector(30, all));
    };
    for (const Cells& mask : {full(3, 3), full(7, 7), full(9, 9)})
        EXPECT_TRUE(sameValues(dilated(mask, NAN), std::vector(30, NAN)));
    for (const Cells& mask : {full(3, 3), full(5, 5), full(5, 3)})
        EXPECT_EQ(dilated(mask, -infinity), std::vector(30, -infinity));
    // These sizes behave like a maximum that starts from the lowest finite float: it is greater
    // than -infinity and comes out instead. The sizes above keep the infinity.
    for (const Cells& mask : {full(3, 1), full(7, 7)}) EXPECT_EQ(dilated(mask, -infinity), std::vector(30, -largest));

    // A NaN does not outlast its windows.
    const TestImage<float> src(20, 40), dst(20, 40);
    Random(1).fill(src);
    const TestImage<float> expected = byDefinition<float>(src, classic, erosion, 0, full(9, 9), 1, nullptr);
    // The expected image is made before the NaN goes in. Windows of 9 by 9 reach 4 pixels, so
    // nothing further away may change. Nearer pixels are compared with themselves, which leaves
    // their values open.
    const float hidden = std::exchange(src.at(10, 12), NAN);
    Prepared(floats1, classic, erosion, full(9, 9), src.size()).run(argumentsOf(src, dst, 1));
    src.at(10, 12) = hidden;
    EXPECT_TRUE(samePixels(dst, [&](int x, int y, int) {
        return std::abs(x - 10) > 4 || std::abs(y - 12) > 4 ? expected.at(x, y) : dst.at(x, y);
    }));
}

TEST(Flat, OtherMasksTakeFloatsInTheirOrder)
{
    // Each pixel is expected to keep its own value. At one end of the row the window holds 10, NaN
    // and 3, yet the result is not NaN: a comparison with NaN is false, so the value taken after
    // it replaces it. The result thus depends on the order of the cells.
    const Case c{classic, dilation, {5, 1, {1, 1, 1, 0, 0}}, {}, qoriEdgeReplicate};
    EXPECT_TRUE(sameValues(resultOf<float>(floats1, c, {10, NAN, 3}), std::array{10.f, NAN, 3.f}));
}

TEST(Flat, RaisesNothingOnOrdinaryFloats)
{
    for (const Cells& mask : allKindsOfMasks())
        for (const int width : {3, 29}) {
            const TestImage<float> src(width, 5), dst(width, 5);
            Random(1).fill(src);
            const Prepared prepared(floats1, large, topHat, mask, src.size());
            const Arguments arguments = prepared.completed(argumentsOf(src, dst, qoriEdgeMirror));
            std::fill_n(arguments.buffer, 200, 0xFF); // NaNs
            // The traps are set after all preparation, so just the run is watched. If it compared
            // or added the NaNs left in the buffer, that could show here.
            const Traps traps;
            EXPECT_EQ(prepared.run(arguments), qorResultOk);
        }
}

TEST(Compound, FollowsTheDefinition)
{
    for (const Operation operation : {opening, closing, topHat, blackHat, gradient})
        checkAllForms(operation, {scattered(6, 4), full(2, 3), full(3, 3), ring(3), {2, 2, {0, 0, 0, 0}}}, 8);
}

TEST(Compound, FitsItsBufferWhereTheRegionGrowsMost)
{
    // An opening's first stage must also cover what the second one reads around the region. A mask
    // of 1 by 10 turns 480 rows into up to 489, and one of 41 by 15 turns 1 by 39 pixels into up
    // to 41 by 53.
    Random random(2);
    check<uint8_t>(bytes1, {large, opening, full(1, 10), {640, 480}, qoriEdgeMemAll}, random);
    check<float>(floats1, {large, opening, scattered(41, 15), {1, 39}, 0xD1}, random);
}

TEST(Compound, NegativeDifferences)
{
    auto hatOfFives = [](Api api, int mode) {
        return resultOf<int16_t>(shorts, {api, topHat, full(3, 3), {}, qoriEdgeConstant, mode}, {5, 5}, 100)[0];
    };
    // The border of 100 enters the dilation, so the opening of the fives is 100 and the top hat 5
    // - 100 = -95. The large functions cut that to 0 in mode 0, and mode 4 lets it through.
    EXPECT_EQ(hatOfFives(classic, 0), -95);
    EXPECT_EQ(hatOfFives(large, 0), 0);
    EXPECT_EQ(hatOfFives(large, 4), -95);
    // The difference, 32767 + 32768 = 65535, does not fit the type and saturates.
    EXPECT_EQ(resultOf<int16_t>(shorts, {classic, gradient, full(3, 3), {}, 1}, {-32768, 32767})[0], 32767);
}

TEST(Compound, ClampedFloatsLoseNaNAndTheSignOfZero)
{
    // The mask of one cell copies, so this is infinity minus itself.
    auto ofInfinity = [](Api api, Operation operation, int mode) {
        return resultOf<float>(floats1, {api, operation, full(1, 1), {}, qoriEdgeReplicate, mode}, {infinity})[0];
    };
    for (const Operation operation : {topHat, blackHat, gradient}) {
        EXPECT_TRUE(same(ofInfinity(classic, operation, 0), 0.0f)) << operation;
        // Infinity minus itself is NaN. In mode 0 the large functions turn it into 0 for the two
        // hats, but not for the gradient.
        EXPECT_TRUE(same(ofInfinity(large, operation, 0), operation == gradient ? NAN : 0.0f)) << operation;
        EXPECT_TRUE(same(ofInfinity(large, operation, 4), NAN)) << operation;
    }

    // The opening is the border value here: -0 minus 0.
    auto ofNegativeZero = [](int mode) {
        // The one cell lies beside the centre, so in a region of one pixel both stages read
        // nothing but the border value, 0.
        return resultOf<float>(floats1, {large, topHat, {3, 1, {1, 0, 0}}, {}, qoriEdgeConstant, mode}, {-0.0f})[0];
    };
    EXPECT_TRUE(same(ofNegativeZero(0), 0.0f));
    EXPECT_TRUE(same(ofNegativeZero(4), -0.0f));
}

// ---- Gray-scale

namespace {

// Takes the gray-scale functions of one pixel type through their three steps: ask for the size,
// initialise a state, run it. The operation is the index into run, so only dilation and erosion
// may be passed, and the pairs below must stand in that order.
template<class T, class Value>
struct Gray
{
    QorResult (*size)(QoriRegionSize, const Value*, QoriRegionSize, int32_t*);
    QorResult (*initialise)(QoriGrayMorphState*, QoriRegionSize, const Value*, QoriRegionSize, QoriPos);
    QorResult (*run[2])(const T*, int32_t, T*, int32_t, QoriRegionSize, QoriBorderWord, const QoriGrayMorphState*);

    TestImage<T> operator()(Operation operation, const TestImage<T>& src, const std::vector<Value>& values,
                            QoriRegionSize element, QoriPos anchor) const
    {
        int32_t bytes = 0;
        EXPECT_EQ(size(src.size(), values.data(), element, &bytes), qorResultOk);
        const WorkBuffer state(bytes);
        // The state is made for a region one pixel wider than the one it runs on, so the run has
        // to go by its own size.
        EXPECT_EQ(initialise(AnySpec{state.data()}, {src.width + 1, src.height}, values.data(), element, anchor),
                  qorResultOk);
        TestImage<T> dst(src.width, src.height);
        EXPECT_EQ(run[operation](src.data(), src.step(), dst.data(), dst.step(), src.size(), 1, AnySpec{state.data()}),
                  qorResultOk);
        return dst;
    }
};
const Gray<uint8_t, int32_t> grayBytes{
    qoriMorphGrayGetSize_8u_C1R, qoriMorphGrayInit_8u_C1R, {qoriGrayDilateBorder_8u_C1R, qoriGrayErodeBorder_8u_C1R}};
const Gray<float, float> grayFloats{qoriMorphGrayGetSize_32f_C1R,
                                    qoriMorphGrayInit_32f_C1R,
                                    {qoriGrayDilateBorder_32f_C1R, qoriGrayErodeBorder_32f_C1R}};

template<class T, class Value>
void checkGray(const Gray<T, Value>& gray)
{
    using Limits = std::numeric_limits<T>;
    Random random(3);
    // The last three images are higher than a tile.
    const QoriRegionSize images[] = {{1, 9}, {31, 1}, {32, 4}, {256, 2}, {700, 9}, {7, 600}, {70, 240}, {300, 70}};
    for (const QoriRegionSize element : {QoriRegionSize{1, 1}, {3, 3}, {4, 7}, {2, 19}, {130, 2}})
        for (const QoriRegionSize image : images)
            for (const Operation operation : {dilation, erosion}) {
                SCOPED_TRACE(testing::Message()
                             << "element " << element.width << "x" << element.height << ", operation " << operation);
                const TestImage<T> src(image.width, image.height);
                fillWithBell(random, src);
                if constexpr (std::is_floating_point_v<T>) sprinkleOddFloats(random, src);
                std::vector<Value> values(element.width * element.height);
                // Dilation gets values from -300 to 40 and erosion from -40 to 300. With the signs
                // the other way round, large elements would push the results to 255 or 0 and hide
                // differences.
                for (Value& value : values) value = random.value<Value>(-40, 300) * (operation == dilation ? -1 : 1);
                const QoriPos anchor{random.value(0, element.width - 1), random.value(0, element.height - 1)};

                ASSERT_TRUE(samePixels(gray(operation, src, values, element, anchor), [&](int x, int y, int) {
                    // The search starts from a finite extreme and compares strictly, so a NaN is
                    // never taken, and a float dilation that sees nothing but -infinity gives the
                    // lowest finite value.
                    Value best = operation == dilation ? Limits::lowest() : Limits::max();
                    for (int i = 0; i < int(values.size()); ++i) {
                        const Value sum =
                            Bordered{src, 1}(x + i % element.width - anchor.x, y + i / element.width - anchor.y)
                            + values[i];
                        if (operation == dilation ? sum > best : sum < best) best = sum;
                    }
                    // Integer sums are clamped before they are narrowed, so 300 becomes 255 and
                    // not 44.
                    return std::is_integral_v<T> ? T(std::clamp<Value>(best, 0, 255)) : T(best);
                }));
            }
}

} // namespace

TEST(Gray, FollowsTheDefinition)
{
    checkGray(grayBytes);
    checkGray(grayFloats);
}

TEST(Gray, WorkedNumbers)
{
    const TestImage<uint8_t> src(3, 1);
    for (const int x : {0, 1, 2}) src.at(x, 0) = x + 1;
    auto gives = [&](Operation operation, std::vector<int32_t> values, std::array<uint8_t, 3> expected) {
        return samePixels(grayBytes(operation, src, values, {3, 1}, {1, 0}),
                          [&](int x, int, int) { return expected[x]; });
    };
    // The 100 belongs to the left neighbour, and the edge pixel repeats: 1 + 100, 1 + 100, 2 +
    // 100. The erosion passes over these large sums and keeps 1, 2, 3. Further down, INT32_MAX
    // plus a pixel would overflow a plain 32-bit sum and has to end at 255.
    EXPECT_TRUE(gives(dilation, {100, 0, 0}, {101, 101, 102}));
    EXPECT_TRUE(gives(erosion, {100, 0, 0}, {1, 2, 3}));
    EXPECT_TRUE(gives(dilation, {INT32_MAX, 0, 0}, {255, 255, 255}));
    EXPECT_TRUE(gives(erosion, {INT32_MIN, 0, 0}, {0, 0, 0}));
}

TEST(Gray, IdleLanesStopNobody)
{
    const TestImage<float> src(2, 1);
    // The sums needed for the second pixel are 0 + largest and largest + 0, which are exact. A
    // spare vector lane that formed largest + largest would overflow and set off the traps.
    src.at(0, 0) = 0, src.at(1, 0) = largest; // no output adds the first value to this one
    const Traps traps;
    EXPECT_EQ(grayFloats(dilation, src, {largest, 0}, {2, 1}, {1, 0}).at(1, 0), largest);
}

// ---- What nothing exported reaches

namespace morphology = qor::morphology;

// Best, type and operation have to agree, and the compiler does not check it: Maximum goes with
// dilation, Minimum with erosion.
template<class Best, class T = typename Best::Value>
static void checkRectangles(QorPixelType type, Operation operation)
{
    Random random(type);
    for (const QoriRegionSize size : {QoriRegionSize{1, 1}, {2, 2}, {3, 3}, {7, 1}, {4, 10}})
        for (const int channels : {1, 3, 4})
            for (const int width : {1, 5, 100}) {
                const Case c{
                    classic, operation, full(size.width, size.height), {width, random.value(1, 25)}, qoriEdgeMemAll};
                SCOPED_TRACE(testing::Message() << c << ", channels " << channels);
                const bool keepsAlpha = channels == 4 && random.value(0, 1), upsideDown = random.value(0, 1);
                const TestImage<T> src(width, c.roi.height, channels,
                                       {reachOf(classic, operation, c.mask, c.border, c.roi), 3, upsideDown});
                // before keeps what dst held, since the fourth channel must come out untouched
                // when alpha is kept.
                const TestImage<T> dst(width, c.roi.height, channels, {.upsideDown = upsideDown}), before = dst;
                fillWithBell(random, src);
                int32_t bytes = 0;
                ASSERT_EQ(morphology::rectangleBufferSize(c.roi, size, type, channels, &bytes), qorResultOk);
                morphology::bestInRectangle<Best, T>({src.data(), src.step(), width, src.height, channels},
                                                     {dst.data(), dst.step(), width, dst.height, channels}, size,
                                                     WorkBuffer(bytes).data(), morphology::Alpha(keepsAlpha));
                const TestImage<T> best = stageByDefinition<T>(src, operation, c.mask, false, c.border, nullptr);
                ASSERT_TRUE(samePixels(dst, [&](int x, int y, int channel) {
                    return (keepsAlpha && channel == 3 ? before : best).at(x, y, channel);
                }));
            }
}

TEST(Rectangle, FollowsTheDefinition)
{
    checkRectangles<morphology::Maximum<uint8_t>>(qorPixel8u, dilation);
    checkRectangles<morphology::Minimum<int16_t>>(qorPixel16s, erosion);
    checkRectangles<morphology::Maximum<float>>(qorPixel32f, dilation);
}

TEST(Rectangle, OneCellCopiesAnInfinity)
{
    // A maximum that started from the lowest finite float would return that instead of -infinity.
    const float src = -std::numeric_limits<float>::infinity();
    float dst = 0;
    morphology::bestInRectangle<morphology::Maximum<float>, float>({&src, 4, 1, 1}, {&dst, 4, 1, 1}, {1, 1},
                                                                   WorkBuffer(192).data());
    EXPECT_EQ(dst, src);
}

TEST(Rectangle, BufferSize)
{
    auto size = [](QoriRegionSize roi, QoriRegionSize mask, QorPixelType type, int channels) {
        int32_t bytes = 0;
        const QorResult result = morphology::rectangleBufferSize(roi, mask, type, channels, &bytes);
        // An error code takes the place of the size, so one helper serves both kinds of
        // expectation.
        return result ? result : bytes;
    };
    EXPECT_EQ(size({10, 10}, {3, 3}, qorPixel8u, 1), 224);
    EXPECT_EQ(size({10, 10}, {3, 3}, qorPixel32f, 3), 992);
    EXPECT_EQ(size({4, 4}, {5, 3}, qorPixel16u, 4), 576);
    EXPECT_EQ(size({100, 50}, {4, 6}, qorPixel16s, 1), 3072);
    // The calls with several faults fix the order of the checks: the null pointer first, then the
    // region, the mask, the channels and last the type.
    EXPECT_EQ(morphology::rectangleBufferSize({0, 1}, {1, 1}, qorPixel8u, 1, nullptr), qorResultNullPointer);
    EXPECT_EQ(size({0, 1}, {1, 0}, qorPixel8u, 1), qorResultBadSize);
    EXPECT_EQ(size({1, 1}, {1, 0}, qorPixel8u, 2), qorResultMaskSizeUnsupported);
    EXPECT_EQ(size({1, 1}, {1, 1}, qorPixel1u, 2), qorResultChannelCountUnsupported);
    EXPECT_EQ(size({1, 1}, {1, 1}, qorPixel1u, 1), qorResultDataTypeUnsupported);
}

template<class T>
static void checkWindows()
{
    Random random(9);
    for (const int width : {1, 2, 3, 4, 31, 128, 300})
        for (const int window : {1, 2, 3, 5, 63, 64, 200, 700})
            for (const int anchor : {0, 1, window / 2, window - 1}) {
                if (anchor >= window) continue;
                SCOPED_TRACE(testing::Message() << "width " << width << ", window " << window << ", anchor " << anchor);
                // The scratch row grows with the window: width 4 and window 3 take 6 values.
                const TestImage<T> row(width, 1), result(width, 1), room(width + window - 1, 1);
                random.fill(row);
                morphology::bestInWindow<morphology::Maximum<T>>(row.data(), result.data(), width, window, anchor,
                                                                 room.data());
                ASSERT_TRUE(samePixels(result, [&](int x, int, int) {
                    // The window is cut off at the ends of the row, not filled from a border. As
                    // anchor is less than window, it still holds x itself: with width 4, window 3
                    // and anchor 0, x = 3 sees just its own value.
                    const int first = std::max(x - anchor, 0), end = std::min(x - anchor + window, width);
                    return *std::max_element(row.data() + first, row.data() + end);
                }));
            }
}

TEST(BestInWindow, CoversAnyWindow)
{
    checkWindows<uint8_t>();
    checkWindows<uint16_t>();
    checkWindows<float>();
    checkWindows<double>();
}
