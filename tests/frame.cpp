/*
 * Checks arithmetic, vector and processor helpers against results worked out by hand or by plain
 * scalar loops. The row functions get a lambda that computes outputs from a position, and rows of
 * many lengths make them go through whole vectors as well as remainders. Comparisons are largely
 * exact, since the order of additions and the rounding of ties may show just in the last bit.
 * Tests that change a rounding mode or control word also put it back, because the tests after them
 * run under the same state.
 */
#include "frame/arithmetic.h"
#include "frame/cache.h"
#include "frame/elementary.h"
#include "frame/lanes.h"
#include "frame/processor.h"
#include "frame/rounding.h"
#include "frame/scan.h"
#include "frame/sums.h"

#include "support/pixels.h"

#include <cfenv>
#include <fstream>
#include <iterator>
#include <set>
#include <sstream>

using namespace kit;
using namespace qor;

// Ten values repeat along the row, and as ten is no multiple of a vector's length, a value meets
// several vector positions. The lengths from 1 to 50 cover rows shorter than a vector, whole
// vectors and remainders.
template<class T>
static void checkStore(std::array<float, 10> values, std::array<T, 10> expected)
{
    float row[50];
    for (int i = 0; i < 50; ++i) row[i] = values[i % 10];
    for (int n = 1; n <= 50; ++n) {
        const WorkBuffer buffer(n * sizeof(T), sizeof(T));
        T* out = reinterpret_cast<T*>(buffer.data());
        computeRow(out, 0, n, [&](auto at) { return at(row) * 1.0f; });
        for (int i = 0; i < n; ++i) ASSERT_EQ(out[i], expected[i % 10]) << row[i] << " at " << i << " of " << n;
    }
}

TEST(Lanes, StoreRoundsToEvenAndSaturates)
{
    const float nan = NAN;
    // Ties go to the even neighbour: 254.5 gives 254, 2.5 gives 2 and 3.5 gives 4. Both 255.5,
    // which rounds to 256, and 3e9 end at 255, while -0.7 rounds to -1 and ends at 0.
    checkStore<uint8_t>({254.5f, 255.5f, 3e9f, -0.7f, nan, 2.5f, 3.5f, -3e9f, INFINITY, -INFINITY},
                        {254, 255, 255, 0, 0, 2, 4, 0, 255, 0});
    checkStore<int8_t>({126.5f, 127.5f, 3e9f, -0.7f, nan, 2.5f, -128.5f, -3e9f, INFINITY, -INFINITY},
                       {126, 127, 127, -1, -128, 2, -128, -128, 127, -128});
    checkStore<uint16_t>({65534.5f, 65535.5f, 3e9f, -0.7f, nan, 2.5f, 40000, -3e9f, INFINITY, -INFINITY},
                         {65534, 65535, 65535, 0, 0, 2, 40000, 0, 65535, 0});
    // 2147483648 is the first float beyond the range of int32_t. The processor's conversion turns
    // such a value into the lowest integer, so it has to be limited before the conversion to end
    // at 32767. NaN becomes the lowest value of the type.
    checkStore<int16_t>({32766.5f, 32767.5f, 2147483648.0f, -0.7f, nan, 2.5f, -32768.5f, -3e9f, INFINITY, -INFINITY},
                        {32766, 32767, 32767, -1, -32768, 2, -32768, -32768, 32767, -32768});
}

TEST(Lanes, ARowMayBeWrittenOverOneThatIsRead)
{
    // Place i is read for outputs i - 3 and i, so it must not be overwritten before both have
    // loaded it. A remainder done as one more vector that overlaps the last one would read sums in
    // place of inputs.
    for (int n = 1; n <= 120; ++n) // from 64 on they are streamed
        for (const bool stream : {false, true}) {
            float row[123], expected[120];
            for (int i = 0; i < 123; ++i) row[i] = float(i * i);
            for (int i = 0; i < n; ++i) expected[i] = row[i] + row[i + 3];
            auto sum = [&row](auto at) { return at(row) + at(row + 3); };
            if (stream) streamRow(row, 0, n, sum);
            else computeRow(row, 0, n, sum);
            ASSERT_TRUE(sameValues(std::span(row, n), std::span(expected, n))) << n << (stream ? " streamed" : "");
            ASSERT_EQ(row[n], n * n);
        }
}

// Each order written out by hand, for a vector of outputs and for single ones.
TEST(Sums, AddInTheOrderTheyName)
{
    Random random(1);
    constexpr int n = 37;
    float taps[n], samples[n + 20];
    for (float& k : taps) k = random.value<float>(-1, 1);
    for (float& x : samples) x = random.value<float>(-1, 1);

    auto check = [&](const char* name, auto sum, auto expected) {
        float result[17];
        computeRow(result, 0, 17, [&](auto at) { return sum(Samples{at, AlongRow<float>{samples, 1}}); });
        computeRow(result, 16, 17, [&](auto at) { return sum(Samples{at, AlongRow<float>{samples, 1}}); });
        for (int x = 0; x < 17; ++x) ASSERT_EQ(result[x], expected(samples + x)) << name << ", output " << x;
    };
    const float* k = taps;
    check(
        "fused", [=](auto x) { return fused<1, 0, 2>(k, x); },
        [&](const float* x) { return std::fma(k[2], x[2], std::fma(k[0], x[0], k[1] * x[1])); });
    // Tap 0 is a plain product, and taps 1 to 3 form a group that is summed from its last tap.
    // Taps 4 and 5 don't fill another group, so they are fused on one by one.
    check(
        "in threes", [=](auto x) { return inThrees(6, k, x); },
        [&](const float* x) {
            const float group = std::fma(k[1], x[1], std::fma(k[2], x[2], k[3] * x[3]));
            return std::fma(k[5], x[5], std::fma(k[4], x[4], k[0] * x[0] + group));
        });
    check(
        "in threes, one group", [=](auto x) { return inThrees(4, k, x); },
        [&](const float* x) { return k[0] * x[0] + std::fma(k[1], x[1], std::fma(k[2], x[2], k[3] * x[3])); });
    // Sixteen taps go twice round the eight lanes. The lanes are joined at a distance of four,
    // then two, then one, and tap 16 is fused on at the end.
    check(
        "eight lanes", [=](auto x) { return inLanes<8, true, true>(17, k, x); },
        [&](const float* x) {
            float lane[8] = {};
            for (int i = 0; i < 16; ++i) lane[i % 8] = std::fma(k[i], x[i], lane[i % 8]);
            const float sum = ((lane[0] + lane[4]) + (lane[2] + lane[6])) + ((lane[1] + lane[5]) + (lane[3] + lane[7]));
            return std::fma(k[16], x[16], sum);
        });
    check(
        "thirty-two lanes", [=](auto x) { return inLanes<32, false, false>(n, k, x); },
        [&](const float* x) {
            float lane[8];
            for (int j = 0; j < 8; ++j)
                lane[j] = ((k[j] * x[j] + k[j + 8] * x[j + 8]) + k[j + 16] * x[j + 16]) + k[j + 24] * x[j + 24];
            float sum = ((lane[0] + lane[4]) + (lane[2] + lane[6])) + ((lane[1] + lane[5]) + (lane[3] + lane[7]));
            for (int i = 32; i < n; ++i) sum += k[i] * x[i];
            return sum;
        });
}

// Compares exactSum with a 64-bit sum that is rounded to float once, at the end. The calls below
// give N either the number of taps or 0, which goes with several lengths. Samples close to the
// type's maximum make the sums large: seven taps of -32768 on int16_t samples reach about -7.5e9,
// far outside 32 bits.
template<class T, int N>
static void checkExactSum(int n, int16_t low, int16_t high)
{
    Random random(n);
    int16_t taps[300];
    T samples[300 + 20];
    for (int16_t& k : taps) k = random.value<int16_t>(low, high);
    for (T& x : samples) x = random.value<T>(std::numeric_limits<T>::max() - 9, std::numeric_limits<T>::max());
    float result[17];
    computeRow(result, 0, 17, [=, k = exactTaps<T, N>(taps, n), where = AlongRow<T>{samples, 1}](auto at) {
        return exactSum(0, n, k, Samples{at, where});
    });
    for (int x = 0; x < 17; ++x) {
        int64_t sum = 0;
        for (int i = 0; i < n; ++i) sum += int64_t(taps[i]) * samples[x + i];
        ASSERT_EQ(result[x], float(sum)) << n << " taps, output " << x;
    }
}

TEST(Sums, IntegersAreExactHoweverLarge)
{
    checkExactSum<uint8_t, 3>(3, -9, 9);
    checkExactSum<int16_t, 5>(5, -9, 9);
    for (const int n : {1, 2, 7, 300}) {
        checkExactSum<uint8_t, 0>(n, 32000, 32767);
        checkExactSum<int16_t, 0>(n, 32000, 32767);
        checkExactSum<int16_t, 0>(n, -32768, -32768);
    }
}

// The row holds its own indices, so a byte tells where it came from. The results are windows on
// the row: one starts the given number of bytes before the second register, the other as far
// behind the start of the first. For 20 they start at 12 and at 20.
template<int bytes>
static void checkMoved()
{
    uint8_t row[64], up[32], down[32];
    for (int i = 0; i < 64; ++i) row[i] = uint8_t(i);
    const __m256i first = _mm256_loadu_si256((__m256i*)row), second = _mm256_loadu_si256((__m256i*)(row + 32));
    _mm256_storeu_si256((__m256i*)up, movedUp<bytes>(second, first));
    _mm256_storeu_si256((__m256i*)down, movedDown<bytes>(first, second));
    for (int i = 0; i < 32; ++i) {
        ASSERT_EQ(up[i], 32 + i - bytes);
        ASSERT_EQ(down[i], i + bytes);
    }
}

TEST(Scan, MovesARegisterAlongItsRow)
{
    checkMoved<1>();
    // AVX2 shifts bytes within halves of 16, so a move by 16, one across that limit and one by the
    // whole register are cases of their own.
    checkMoved<16>();
    checkMoved<20>();
    checkMoved<32>();
}

TEST(Rounding, TheCallersModeComesBack)
{
    float x = -1, inside = 0;
    // Toward zero, -1/3 is cut to -0.33333331, while the nearest float is -0.33333334, so the two
    // results tell which mode was in force.
    runWith(controlWith(_MM_ROUND_TOWARD_ZERO), [&] { inside = x / 3; });
    EXPECT_EQ(inside, -0.33333331f);
    EXPECT_EQ(x / 3, -0.33333334f);
    EXPECT_EQ(_MM_GET_ROUNDING_MODE(), unsigned(_MM_ROUND_NEAREST));
}

TEST(Arithmetic, ScalesWithTiesToEvenInAnyRoundingMode)
{
    volatile int values[] = {4, 12, 13, 20, 28, -4, -12, -13, 2147483647}; // not for the compiler to work out
    const uint8_t bytes[] = {0, 2, 2, 2, 4, 0, 0, 0, 255};
    const int16_t words[] = {0, 2, 2, 2, 4, 0, -2, -2, 32767};
    // FE_TONEAREST comes last, so the loop leaves the usual mode to the tests that follow.
    for (const int mode : {FE_UPWARD, FE_DOWNWARD, FE_TOWARDZERO, FE_TONEAREST}) {
        std::fesetround(mode);
        // A factor of 3 divides by 8: 12 becomes 1.5 and gives 2, 20 becomes 2.5 and gives 2 as
        // well, and -12 gives -2 as a word but 0 as a byte.
        for (int i = 0; i < 9; ++i) {
            EXPECT_EQ(scaled<uint8_t>(values[i], 3), bytes[i]) << values[i] << ", mode " << mode;
            EXPECT_EQ(scaled<int16_t>(values[i], 3), words[i]) << values[i] << ", mode " << mode;
        }
    }
    EXPECT_EQ(scaled<int16_t>(3, -2), 12);
    EXPECT_EQ(scaled<int16_t>(-3, -40), -32768);
    EXPECT_EQ(scaled<int16_t>(2147483647, 31), 1);
    EXPECT_EQ(scaled<int16_t>(2147483647, 32), 0);
}

TEST(Arithmetic, ScalesRealNumbersWithEachRounding)
{
    struct Case
    {
        double value;
        int factor;
        uint8_t tiesToEven, towardZero, halvesUp;
    };
    // The factor is a power of two to divide by: 3 with factor 1 is 1.5, which gives 2, 1 and 2,
    // and 1.3 with factor -2 is 5.2. For 0.49999997, adding a half in float and cutting off would
    // give 1.
    for (const auto& [value, factor, tiesToEven, towardZero, halvesUp] : {Case{254.5, 0, 254, 254, 255},
                                                                          {3, 1, 2, 1, 2},
                                                                          {1.3, -2, 5, 5, 5},
                                                                          {0.49999997, 0, 0, 0, 0},
                                                                          {-0.7, 0, 0, 0, 0},
                                                                          {INFINITY, 3, 255, 255, 255},
                                                                          {NAN, 0, 0, 0, 0}}) {
        EXPECT_EQ(scaled<uint8_t>(value, factor), tiesToEven) << value;
        EXPECT_EQ((scaled<uint8_t, Rounding::towardZero>(value, factor)), towardZero) << value;
        EXPECT_EQ((scaled<uint8_t, Rounding::halvesUp>(value, factor)), halvesUp) << value;
    }
}

TEST(Arithmetic, ScalesExactDifferencesProductsAndMagnitudes)
{
    for (const auto& [difference, half] : {std::pair(1, 0), {3, 2}, {5, 2}, {7, 4}})
        EXPECT_EQ(scaledDifference<int16_t>(difference + 9, 9, 1), half);
    for (const auto& [factor, product] : {std::pair(0, 32767), {30, 1}, {31, 0}})
        EXPECT_EQ(scaledProduct<int16_t>(-32768, -32768, factor), product) << factor;
    EXPECT_EQ(scaledMagnitude(3, 4, 0), 5);
    EXPECT_EQ(scaledMagnitude(-32768, -32768, 0), 32767);
    EXPECT_EQ(scaledMagnitude(5, 0, 1), 2);
}

TEST(Arithmetic, RoundsHalvesAwayFromZero)
{
    constexpr auto away = Rounding::halvesAway;
    for (const auto& [value, result] : {std::pair(2.5f, 3), {-2.5f, -3}, {0.49999997f, 0}, {300, 127}, {-300, -128}})
        EXPECT_EQ((scaled<int8_t, away>(value, 0)), result) << value;
    EXPECT_EQ((scaled<int32_t, away>(-5.0, 1)), -3);
    EXPECT_EQ((scaled<int32_t, away>(1e10, 0)), INT32_MAX);
    EXPECT_EQ((scaled<int32_t, away>(int64_t(5) << 59, 60)), 3);
    EXPECT_EQ((scaled<int32_t, away>((int64_t(5) << 59) - 1, 60)), 2); // a double would make it a half
}

TEST(Arithmetic, RootsTellOfNegativeValues)
{
    // A negative value makes the result false, but neither -0 nor NaN does. The roots are taken
    // all the same: 49 becomes 7 in place in the failing case too.
    for (const auto& [value, real] : {std::pair(0.25f, true), {-0.0f, true}, {NAN, true}, {-1, false}}) {
        float values[] = {49, value};
        EXPECT_EQ(roots(values, values, 2), real) << value;
        EXPECT_EQ(values[0], 7);
    }
}

TEST(Arithmetic, MeasuresInterleavedPairs)
{
    float lengths[2];
    magnitudesOfPairs(std::array<float, 4>{3, -4, -5, 12}.data(), lengths, 2);
    EXPECT_TRUE(sameValues(lengths, std::array{5.0f, 13.0f}));
    int16_t halves[2];
    // The second pair has a length of about 46341, too much for int16_t, but half of it fits. The
    // factor therefore has to be applied before the result is limited.
    magnitudesOfPairs(std::array<int16_t, 4>{3, -4, -32768, -32768}.data(), halves, 2, 1);
    EXPECT_TRUE(sameValues(halves, std::array<int16_t, 2>{2, 23170}));
}

TEST(Arithmetic, ReplacesWhatLiesBeyondAThreshold)
{
    for (const auto& [x, result] : {std::pair(-1.0f, 0.0f), {2, 2}, {NAN, 0}})
        EXPECT_EQ(thresholded<Beyond::below>(x, 0.0f, 0.0f), result);
    EXPECT_FALSE(std::signbit(thresholded<Beyond::below>(-0.0f, 0.0f, 0.0f)));
    EXPECT_EQ(thresholded<Beyond::above>(uint8_t(7), uint8_t(7), uint8_t(255)), 7);
    EXPECT_EQ(thresholded<Beyond::above>(uint8_t(8), uint8_t(7), uint8_t(255)), 255);
}

TEST(Arithmetic, SpreadsBytesToEveryFourthPlace)
{
    uint8_t pixels[] = {9, 9, 9, 9, 9}, back[2];
    spreadToFourths(std::array<uint8_t, 2>{1, 2}.data(), pixels, 2);
    EXPECT_TRUE(sameValues(pixels, std::array<uint8_t, 5>{1, 9, 9, 9, 2}));
    gatherFourths(pixels, back, 2);
    EXPECT_TRUE(sameValues(back, std::array<uint8_t, 2>{1, 2}));
}

TEST(Arithmetic, FunctionsOfDoublesHoldFarOut)
{
    // The exponential of 700 is close to the largest double. An angle of 1e22 has to be reduced
    // with far more digits of pi than a double holds, or no digit of the sine would be right.
    volatile double power = 700, angle = 1e22; // not for the compiler to work out
    EXPECT_DOUBLE_EQ(exponential(power), 1.0142320547350045e304);
    EXPECT_DOUBLE_EQ(sineAndCosine(angle)[0], -0.8522008497671888);
    EXPECT_DOUBLE_EQ(sineAndCosine(angle)[1], 0.5232147853951389);
}

TEST(Arithmetic, DividesByTheReciprocal)
{
    float values[] = {5, 0};
    EXPECT_EQ(divide(values, 2, 3), qorResultOk);
    // The reciprocal of 3 is rounded first, so the product is 1.6666667461, where 5 / 3 itself
    // would round to 1.6666666269.
    EXPECT_EQ(values[0], 1.6666667461f);
    EXPECT_EQ(divide(values, 2, 0), qorResultDivideByZero);
    EXPECT_EQ(values[0], 1.6666667461f);

    for (const float infinity : {INFINITY, -INFINITY}) {
        float odd[] = {-5, NAN, INFINITY};
        EXPECT_EQ(divide(odd, 3, infinity), qorResultOk);
        EXPECT_TRUE(sameValues(odd, std::array<float, 3>{}));
    }
}

TEST(Arithmetic, TheFourthChannelKeepsItsValues)
{
    uint16_t to[] = {9, 9, 9, 9, 9, 9, 9, 9};
    copyThreeOfFour(std::array<uint16_t, 8>{1, 2, 3, 4, 5, 6, 7, 8}.data(), to, 2);
    EXPECT_TRUE(sameValues(to, std::array<uint16_t, 8>{1, 2, 3, 9, 5, 6, 7, 9}));
}

TEST(Arithmetic, PowersOfHalfReachFromInfinityToZero)
{
    // Up to n = -128 the result is infinity. From 127 to 149 it is a denormal number, and from 150
    // on it is 0.
    for (int n = -140; n <= 160; ++n) EXPECT_EQ(powerOfHalf(n), std::ldexp(1.0f, -n)) << n;
    EXPECT_EQ(powerOfHalf(INT32_MIN), INFINITY);
    EXPECT_EQ(powerOfHalf(INT32_MAX), 0);
}

TEST(Image, FindsARowThatIsNotAligned)
{
    alignas(64) const char memory[64] = {};
    const char* const rows[] = {memory, memory + 32, memory + 16, memory};
    for (const int count : {-1, 0, 2, 3, 4}) EXPECT_EQ(anyUnaligned(rows, count), count > 2) << count;
}

TEST(Processor, ControlWordsChangeUnderTheirMasks)
{
    constexpr uint16_t x87Rounding = 0xC00;
    // The call returns the word from before the change, which is needed to restore it. Both
    // rounding bits set mean rounding toward zero.
    const uint16_t before = setX87Control(0xFFFF, x87Rounding);
    EXPECT_EQ(std::fegetround(), FE_TOWARDZERO);
    EXPECT_EQ(setX87Control(before, 0xFFFF), before | x87Rounding);
    EXPECT_EQ(x87Control(), before);

    // long double is computed on the x87 unit, whose inexact flag outlives the reset of the vector
    // unit. std::fetestexcept looks at the flags of both.
    volatile long double third = 1;
    third = third / 3;
    resetVectorControl();
    EXPECT_TRUE(std::fetestexcept(FE_INEXACT));
    clearX87Flags();
    EXPECT_EQ(std::fetestexcept(FE_ALL_EXCEPT), 0);

    EXPECT_EQ(setVectorControl(0xFFFF, _MM_ROUND_MASK), 0x1F80u);
    EXPECT_EQ(setVectorControl(0, _MM_ROUND_DOWN), 0x7F80u);
    EXPECT_EQ(vectorControl(), 0x5F80u);
    resetVectorControl();
    EXPECT_EQ(_mm_getcsr(), 0x1F80u);
    EXPECT_TRUE(canReadDenormalsAsZero()); // as all with AVX2 can
}

// What the kernel says of the first processor.
static std::string kernelsLine(const std::string& name)
{
    std::ifstream file("/proc/cpuinfo");
    for (std::string line; std::getline(file, line);)
        if (line.starts_with(name)) return line.substr(line.find(':') + 2);
    return "";
}

TEST(Processor, IsTheOneThatTheKernelSees)
{
    const Features has;
    std::istringstream words(kernelsLine("flags"));
    const std::set<std::string> flags{std::istream_iterator<std::string>(words), {}};
    const std::pair<std::string, bool> cases[] = {
        {"tsc", has.timeStamps}, {"mmx", has.mmx},     {"sse", has.sse},        {"sse2", has.sse2},
        {"pni", has.sse3},       {"ssse3", has.ssse3}, {"sse4_1", has.sse41},   {"sse4_2", has.sse42},
        {"movbe", has.movbe},    {"avx", has.avx},     {"avx512f", has.avx512}, {"lm", has.longMode}};
    for (const auto& [flag, isThere] : cases) EXPECT_EQ(isThere, flags.contains(flag)) << flag;

    EXPECT_TRUE(isMadeBy(kernelsLine("vendor_id")));
    EXPECT_FALSE(isMadeBy("SomebodyElse"));
    EXPECT_EQ(Identification(0x7FFFFFFF).eax, 0u);

    // The kernel counts only those that it uses. Of cores of two kinds, the helper can tell just the threads.
    const size_t cores = std::stoul(kernelsLine("cpu cores")), threads = std::stoul(kernelsLine("siblings"));
    const bool twoKindsOfCores = Identification(7).edx & 1 << 15;
    EXPECT_GE(package().threads, threads);
    if (!twoKindsOfCores) {
        EXPECT_GE(package().cores, cores);
        // Several threads a core must be reported where the kernel sees them. They may also be
        // reported where it sees one thread a core, since the processor can do more than the
        // kernel uses.
        EXPECT_GE(has.severalThreadsACore, threads > cores);
    }
    EXPECT_EQ(threadCount, 1);
}

TEST(Processor, TimeStampsRise)
{
    const uint64_t first = timeStamp(), second = serialisedTimeStamp();
    EXPECT_LE(first, second);
    EXPECT_LT(second, serialisedTimeStamp());
}

TEST(Image, SizesThatDoNotFitAreRefused)
{
    int32_t size = 5;
    // 357913942 * 3 * 4 bytes are 2^32 + 8, which would look like 8 if cut to 32 bits. The refusal
    // leaves size at 5.
    EXPECT_EQ(answerSize(&size, rowBytes<float>(357913942, 3)), qorResultSizeOver32Bit);
    EXPECT_EQ(size, 5);
    EXPECT_EQ(answerSize(&size, 2147483647), qorResultOk);
    EXPECT_EQ(size, 2147483647);
}
