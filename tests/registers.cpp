// The words for registers, each against what it means for single elements.
#include "frame/registers.h"
#include "frame/arithmetic.h"
#include "frame/marks.h"
#include "frame/scan.h"

#include "support/pixels.h"

#include <vector>

using namespace qor;

namespace {

// Integers cover their whole range, to meet overflow and sign changes. Floating point stays
// between -50 and 49, with both signs.
template<class T>
Register<T> noise(kit::Random& random)
{
    using Limits = std::numeric_limits<T>;
    Register<T> v{};
    for (int i = 0; i < perRegister<T>; ++i)
        v[i] = Limits::is_integer ? random.value<T>(Limits::min(), Limits::max()) : random.value<T>(0, 99) - 50;
    return v;
}

// Calls expected with each element's index and converts the answer to the element type, so the
// lambdas may return int or another wider type.
template<class V, class Expected>
testing::AssertionResult holds(V v, Expected expected)
{
    auto right = elements(v);
    // The copy of v only supplies an array of the right type and length; each element is
    // overwritten.
    for (size_t i = 0; i < right.size(); ++i) right[i] = Element<V>(expected(int(i)));
    return kit::sameValues(elements(v), right);
}

template<class T>
struct Registers : testing::Test
{
    kit::Random random{1};
    // Members are initialised in the order of declaration, so random has to stand before a and b.
    // The two draw one after the other from it and thus get different noise.
    const Register<T> a = noise<T>(random), b = noise<T>(random);
};
using Types = testing::Types<uint8_t, uint16_t, int16_t, int32_t, float, double>;
TYPED_TEST_SUITE(Registers, Types);

TYPED_TEST(Registers, FirstElementsTouchNothingBehindThem)
{
    using T = TypeParam;
    for (int n = 0; n <= perRegister<T>; ++n) {
        // Has room for just n elements, from none up to a full register. Elements from n on must
        // load as zero.
        const kit::WorkBuffer memory(n * sizeof(T), kit::WorkBuffer::atPage);
        storeFirst((T*)memory.data(), this->a, n);
        EXPECT_TRUE(holds(loadFirst((const T*)memory.data(), n), [&](int i) { return i < n ? this->a[i] : 0; })) << n;
    }
}

TYPED_TEST(Registers, MasksHaveABitForEachElement)
{
    const auto a = this->a, b = this->b;
    uint32_t less = 0;
    // Bit i stands for element i: if only elements 0 and 2 are less, the mask is 5.
    for (int i = 0; i < perRegister<TypeParam>; ++i) less |= uint32_t(a[i] < b[i]) << i;
    EXPECT_EQ(bitsOf(a < b), less);
    EXPECT_EQ(bitsOf(maskOf<TypeParam>(less)), less);
    // The plus turns the elements into plain values, ints for the narrow types, which std::min can
    // compare.
    EXPECT_TRUE(holds(choose(a < b, a, b), [&](int i) { return std::min(+a[i], +b[i]); }));
    const auto one = firstLanes<TypeParam>(1);
    EXPECT_TRUE(any(one) && !all(one) && all(one | ~one) && !any(one & ~one));
}

TYPED_TEST(Registers, MoveAlongARow)
{
    const auto a = this->a, b = this->b;
    constexpr int n = perRegister<TypeParam>, half = n / 2;
    // The first operand shifts by one element and b, the register before it in the direction of
    // the move, fills the gap.
    EXPECT_TRUE(holds(Along<1>::moved(a, b), [&](int i) { return i ? a[i - 1] : b[n - 1]; }));
    EXPECT_TRUE(holds(Along<-1>::moved(a, b), [&](int i) { return i < n - 1 ? a[i + 1] : b[0]; }));
    // Each half shifts on its own: with eight elements, 0 and 4 come from b[3] and b[7].
    EXPECT_TRUE(holds(Along<1>::movedInHalves(a, b), [&](int i) { return i % half ? a[i - 1] : b[i + half - 1]; }));
    EXPECT_TRUE(holds(Along<1>::last(a), [&](int) { return a[n - 1]; }));
    EXPECT_TRUE(holds(Along<-1>::last(a), [&](int) { return a[0]; }));
}

TEST(Registers, NaNAndTwoZerosGiveTheSecondOperand)
{
    // A comparison with NaN or between the two zeros is false either way, so larger and smaller
    // both have to fall back to b, even where b is the NaN.
    const Floats a{NAN, 1, 0.0f, -0.0f}, b{1, NAN, -0.0f, 0.0f};
    EXPECT_TRUE(kit::sameValues(elements(larger(a, b)), elements(b)));
    EXPECT_TRUE(kit::sameValues(elements(smaller(a, b)), elements(b)));
    EXPECT_TRUE(holds(larger(a, -0.0f), [](int i) { return i == 1 ? 1 : -0.0f; }));
}

template<class Narrow, class Wider>
void widenAndPack()
{
    kit::Random random(2);
    constexpr int n = perRegister<Wider>;
    const auto narrow = elements(noise<Narrow>(random));
    EXPECT_TRUE(holds(loadAs<Wider>(narrow.data()), [&](int i) { return narrow[i]; }));

    // The shift leaves two bits more than Narrow has: int16_t to eight bits shifts by 6 and gives
    // -512 to 511. So values fall inside and outside the narrow range on both sides, and negating
    // them cannot overflow.
    const Register<Wider> a = noise<Wider>(random) >> (8 * (sizeof(Wider) - sizeof(Narrow)) - 2), b = -a;
    std::array<Narrow, perRegister<Narrow>> stored{};
    storePacked(stored.data(), a);
    // Only the first n elements may be written; the rest must keep the zeros they started with.
    EXPECT_TRUE(holds(load(stored.data()), [&](int i) { return i < n ? saturated<Narrow>(+a[i]) : 0; }));
    // Two wide registers fill one narrow register only at twice the element size.
    if constexpr (sizeof(Wider) == 2 * sizeof(Narrow)) {
        EXPECT_TRUE(holds(widened<Wider>(load(narrow.data())).high, [&](int i) { return narrow[n + i]; }));
        EXPECT_TRUE(holds(packed<Narrow>(a, b), [&](int i) { return saturated<Narrow>(i < n ? +a[i] : +b[i - n]); }));
    }
}

TEST(Registers, WidenAndPackInOrder)
{
    widenAndPack<uint8_t, int16_t>();
    widenAndPack<int8_t, int16_t>();
    widenAndPack<uint8_t, int32_t>();
    widenAndPack<int8_t, int32_t>();
    widenAndPack<uint16_t, int32_t>();
    widenAndPack<int16_t, int32_t>();
}

TEST(Registers, Transpose)
{
    Ints rows[8];
    // Row y holds 8 * y + x, so each number tells its origin: the 10 from row 1, column 2 gives
    // way to the 17 from row 2, column 1.
    for (int y = 0; y < 8; ++y) rows[y] = laneNumbers<int32_t> + 8 * y;
    transpose(rows);
    for (int y = 0; y < 8; ++y) EXPECT_TRUE(holds(rows[y], [&](int x) { return 8 * x + y; }));
}

TEST(Marks, AreFoundUpToTheEndOfARow)
{
    kit::Random random(3);
    for (int width = 1; width <= 130; ++width) {
        const kit::TestImage<uint8_t> row(width, 1);
        random.fill(row, 0, 1);
        std::vector<int> found, marked;
        // The factor is odd, so a mark stays nonzero even when the product wraps in eight bits: at
        // x = 128 it is 257, stored as 1. Marks thus take many values, not just 1.
        for (int x = 0; x < width; ++x)
            if ((row.at(x, 0) *= 2 * x + 1)) marked.push_back(x);
        // Marks come in blocks of 64 with positions counted from the block's start. A width of 130
        // leaves 130, 66 and 2 pixels at the three calls, and nothing past the end may be
        // reported.
        for (int x = 0; x < width; x += 64)
            for (const int i : SetBits{marksAt(row.data() + x, width - x)}) found.push_back(x + i);
        EXPECT_EQ(found, marked);
    }
}

} // namespace
