/*
 * Tests the separable filters of qorcv against slow reference sums. forEachFilter hands each pixel
 * format, as a Filter that holds the classic and the 64-bit function, to a check, which fills a
 * Kernel and images, runs the filter and compares the pixels. checkWindows asks which pixels enter
 * a window and uses small whole numbers, so that rounding plays no part; checkOrders repeats the
 * rounding of each addition through Terms, first along the rows with alongRow, then down the
 * columns with downColumn. Filter's call operator builds the spec and the buffer in the sizes that
 * the library reports. The remaining tests cover large sums, the rounding mode, exception flags,
 * sizes and which error code wins.
 */
#include "support/border.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <vector>

#include <qorcv/separable.h>

using namespace kit;

namespace {

// True for the source types whose taps are int16_t with a divisor. The other two source types
// tested here, uint16_t and float, take float taps. The reference sums also ask this about
// destination types.
template<class T>
constexpr bool wholeTaps = std::is_same_v<T, uint8_t> || std::is_same_v<T, int16_t>;
template<class T>
using Tap = std::conditional_t<wholeTaps<T>, int16_t, float>;

// The tap at column i and row j of the window weighs row[i] * column[j]. Both vectors need at
// least one tap, since the library refuses a size of 0.
template<class T>
struct Kernel
{
    std::vector<Tap<T>> row, column;
    // Applied once along the row and once down the column, so a result is divided by its square:
    // taps 1 and 9 with divisor 2 turn a pixel of 3 into 27 / 4. The initialiser for float taps
    // takes no divisor, so it has to stay 1 there.
    int divisor = 1;

    QoriRegionSize size() const { return {int(row.size()), int(column.size())}; }
    QorPixelType tapsType() const { return wholeTaps<T> ? qorPixel16s : qorPixel32f; }
};

// A spec in memory of exactly the reported size, at any address. At even ones the _L initialisers build it.
template<class T>
class Spec
{
public:
    // The parity of the offset picks the initialiser: 1, the default, takes the classic one and 40
    // the _L one. A failure is reported but does not stop the test, because a constructor can't
    // use the ASSERT macros.
    Spec(const Kernel<T>& kernel, int channels, int offset = 1) : memory(size(kernel, channels), offset)
    {
        const Tap<T>*row = kernel.row.data(), *column = kernel.column.data();
        if constexpr (wholeTaps<T>) {
            const auto init = offset % 2 ? qoriFilterSeparableInit_16s : qoriFilterSeparableInit_16s_L;
            // The type given here is 8u even if S is int16_t, and the 16-bit filters must accept
            // such a spec. In the same way the float branch names 32f for uint16_t sources too.
            EXPECT_EQ(init(row, column, kernel.size(), kernel.divisor, 0, qorPixel8u, channels, get()), qorResultOk);
        } else {
            const auto init = offset % 2 ? qoriFilterSeparableInit_32f : qoriFilterSeparableInit_32f_L;
            EXPECT_EQ(init(row, column, kernel.size(), qorPixel32f, channels, get()), qorResultOk);
        }
    }
    QoriFilterSeparableSpec* get() const { return reinterpret_cast<QoriFilterSeparableSpec*>(memory.data()); }

private:
    // Static because it runs in the constructor's initialiser, before the object has any member to
    // use. If the library reports a failure, the size stays 0.
    static int32_t size(const Kernel<T>& kernel, int channels)
    {
        int32_t size = 0;
        EXPECT_EQ(qoriFilterSeparableGetSpecSize(kernel.size(), kernel.tapsType(), channels, &size), qorResultOk);
        return size;
    }
    const WorkBuffer memory;
};

// The two functions of a pixel format.
template<class S, class D, class Value>
struct Filter
{
    // One signature for both functions, which differ just in the type of the steps and of the
    // region. Value is the pixel type itself for filters that take one border value, and a pointer
    // to one value for each channel for the others.
    template<class Step, class Size>
    using Function = QorResult(const S*, Step, D*, Step, Size, QoriBorderWord, Value, const QoriFilterSeparableSpec*,
                               uint8_t*);
    const char* name;
    int channels;
    Function<int32_t, QoriRegionSize>* classic;
    Function<int64_t, QoriRegionSizeL>* large;

    // Runs one of them with a buffer of exactly the reported size.
    void operator()(const TestImage<S>& src, const TestImage<D>& dst, QoriBorderWord border, const S* values,
                    const Kernel<S>& kernel) const
    {
        // The width decides everything that varies between calls. Since 64 is even, the offset has
        // the parity of the width: 17 gives an odd address, the classic initialiser and the
        // classic function, 40 an even address and the _L versions of both. A test that wants both
        // interfaces must therefore use odd and even widths.
        const int offset = src.width % 64;
        const Spec<S> spec(kernel, channels, offset);
        const QoriRegionSizeL roi{src.width, src.height};
        int64_t size = 0;
        ASSERT_EQ(
            qoriFilterSeparableGetBufferSize_L(roi, kernel.size(), qorPixel8u, kernel.tapsType(), channels, &size),
            qorResultOk);
        const WorkBuffer buffer(size, offset);
        // The border values matter only for a constant edge, which the low four bits of the border
        // word select. For other edges a filter that takes a pointer gets the end of a guarded
        // block instead, so that reading values it has no use for does not go unnoticed.
        static const GuardedMemory unreadable(1);
        Value value;
        if constexpr (!std::is_pointer_v<Value>) value = *values;
        else if ((border & 15) == qoriEdgeConstant) value = values;
        else value = reinterpret_cast<const S*>(unreadable.end());
        // Created after the spec and the buffer, so that it is in force for the filter but not for
        // their preparation.
        const Traps traps;
        const QorResult result = src.width % 2 ? classic(src.data(), src.step(), dst.data(), dst.step(), src.size(),
                                                         border, value, spec.get(), buffer.data())
                                               : large(src.data(), src.step(), dst.data(), dst.step(), roi, border,
                                                       value, spec.get(), buffer.data());
        ASSERT_EQ(result, qorResultOk);
    }
};
// Deduces S, D and Value from the two functions, so that Filter{...} can be written without naming
// them. Both functions must agree in all three, otherwise the initialisation does not compile.
template<class S, class D, class Value>
Filter(const char*, int,
       QorResult (*)(const S*, int32_t, D*, int32_t, QoriRegionSize, QoriBorderWord, Value,
                     const QoriFilterSeparableSpec*, uint8_t*),
       QorResult (*)(const S*, int64_t, D*, int64_t, QoriRegionSizeL, QoriBorderWord, Value,
                     const QoriFilterSeparableSpec*, uint8_t*)) -> Filter<S, D, Value>;

// Calls check(filter) for each of them, with the types of its source and destination.
template<class Check>
void forEachFilter(Check check)
{
    // The filters have different types, so check must be generic, and S and D may differ: the
    // 8u16s filters read uint8_t and write int16_t.
    check(Filter{"8u C1", 1, qoriFilterSeparable_8u_C1R, qoriFilterSeparable_8u_C1R_L});
    check(Filter{"8u C3", 3, qoriFilterSeparable_8u_C3R, qoriFilterSeparable_8u_C3R_L});
    check(Filter{"8u C4", 4, qoriFilterSeparable_8u_C4R, qoriFilterSeparable_8u_C4R_L});
    check(Filter{"8u16s C1", 1, qoriFilterSeparable_8u16s_C1R, qoriFilterSeparable_8u16s_C1R_L});
    check(Filter{"8u16s C3", 3, qoriFilterSeparable_8u16s_C3R, qoriFilterSeparable_8u16s_C3R_L});
    check(Filter{"8u16s C4", 4, qoriFilterSeparable_8u16s_C4R, qoriFilterSeparable_8u16s_C4R_L});
    check(Filter{"16s C1", 1, qoriFilterSeparable_16s_C1R, qoriFilterSeparable_16s_C1R_L});
    check(Filter{"16s C3", 3, qoriFilterSeparable_16s_C3R, qoriFilterSeparable_16s_C3R_L});
    check(Filter{"16s C4", 4, qoriFilterSeparable_16s_C4R, qoriFilterSeparable_16s_C4R_L});
    check(Filter{"16u C1", 1, qoriFilterSeparable_16u_C1R, qoriFilterSeparable_16u_C1R_L});
    check(Filter{"16u C3", 3, qoriFilterSeparable_16u_C3R, qoriFilterSeparable_16u_C3R_L});
    check(Filter{"16u C4", 4, qoriFilterSeparable_16u_C4R, qoriFilterSeparable_16u_C4R_L});
    check(Filter{"32f C1", 1, qoriFilterSeparable_32f_C1R, qoriFilterSeparable_32f_C1R_L});
    check(Filter{"32f C3", 3, qoriFilterSeparable_32f_C3R, qoriFilterSeparable_32f_C3R_L});
    check(Filter{"32f C4", 4, qoriFilterSeparable_32f_C4R, qoriFilterSeparable_32f_C4R_L});
}

} // namespace

// Small whole numbers, whose sums no order of additions changes.
template<class S, class D, class Value>
static void checkWindows(const Filter<S, D, Value>& filter, std::pair<int, int> kernelSize, QoriBorderWord border,
                         int width, int height)
{
    const auto [kw, kh] = kernelSize;
    SCOPED_TRACE(testing::Message() << "kernel " << kw << "x" << kh << ", border 0x" << std::hex << border << std::dec
                                    << ", " << width << "x" << height);
    // Seeded with the width, so that a failing case gives the same pixels and taps when it is
    // repeated.
    Random random(width);
    auto small = [&](auto& value) { value = std::decay_t<decltype(value)>(random.value<int>(1, 5)); };
    Kernel<S> kernel{std::vector<Tap<S>>(kw), std::vector<Tap<S>>(kh)};
    std::for_each(kernel.row.begin(), kernel.row.end(), small);
    std::for_each(kernel.column.begin(), kernel.column.end(), small);
    // One negative tap lets sums fall below zero, where unsigned destinations must stop at 0. With
    // a single tap of -3 in the row every sum is negative unless the pixels outside count as 0.
    kernel.row[0] = -3;
    // The anchor of an even kernel lies left of and above its middle. Four taps reach 1 pixel to
    // the left and 4 / 2 = 2 to the right; five reach 2 to both sides.
    const int left = (kw - 1) / 2, top = (kh - 1) / 2;
    // inMemory gives the sides on which real pixels surround the region; multiplied by the reach
    // of the kernel they become the margins that the image needs. No more than a window can touch
    // is allocated.
    const Around before = inMemory(border, 1);
    const TestImage<S> src(
        width, height, filter.channels,
        {.around = {before.left * left, before.top * top, before.right * (kw / 2), before.bottom * (kh / 2)}});
    for (int y = src.top(); y < src.bottom(); ++y)
        for (int x = src.left(); x < src.right(); ++x)
            for (int c = 0; c < filter.channels; ++c) small(src.at(x, y, c));
    const TestImage<D> dst(width, height, filter.channels);
    const S values[] = {9, 5, 7, 3};
    // Gives the first pixel the border values. The call in place below passes the address of that
    // pixel as its values, so both calls see the same constants.
    std::copy_n(values, filter.channels, src.data());
    filter(src, dst, border, values, kernel);

    const Bordered source{src, border, values, true};
    // A single pixel is mirrored into the memory to its left only as far as a window reaches.
    const bool foldsLast = width == 1 && (border & 0xCF) == (qoriEdgeMirror | qoriEdgeMemLeft) && kw % 2 == 0;
    // kw and kh are structured bindings, which not every compiler lets a lambda capture directly;
    // the initialisers make plain copies. The sum itself is exact: even 63 taps stay within 63 * 5
    // * 5 * 9 = 14175.
    ASSERT_TRUE(samePixels(dst, [&, kw = kw, kh = kh](int x, int y, int c) {
        double sum = 0;
        for (int j = 0; j < kh; ++j)
            for (int i = 0; i < kw; ++i)
                sum += kernel.row[i] * kernel.column[j]
                       * source(foldsLast && i == kw - 1 ? 0 : x + i - left, y + j - top, c);
        return D(std::clamp<double>(sum, std::numeric_limits<D>::lowest(), std::numeric_limits<D>::max()));
    }));
    if constexpr (std::is_same_v<S, D>) {
        // The filter is run in place only if no side is taken from memory. The result must then
        // equal that of separate images, although the source is overwritten on the way.
        if (border > 15) return;
        filter(src, src, border, src.data(), kernel); // the value is overwritten
        ASSERT_TRUE(samePixels(src, dst));
    }
}

TEST(Separable, WeighsEachWindow)
{
    forEachFilter([](auto filter) {
        SCOPED_TRACE(filter.name);
        // 9 kernels, 9 borders, 8 widths and 4 heights make 2592 cases for each filter. The
        // kernels include even sizes, single rows and columns, and 60 rows on images of at most
        // 10, where a window goes far beyond both ends. The widths 2 and 40 are even and so
        // exercise the _L functions.
        for (const auto& kernelSize :
             {std::pair(1, 1), {2, 3}, {3, 2}, {3, 3}, {4, 5}, {5, 4}, {6, 1}, {9, 7}, {1, 60}})
            for (const QoriBorderWord border : {0x01, 0x03, 0x06, 0x43, 0x83, 0x26, 0x91, 0x63, 0xF0})
                for (const int width : {1, 2, 3, 9, 13, 17, 31, 40})
                    for (const int height : {1, 2, 3, 10}) checkWindows(filter, kernelSize, border, width, height);
    });
}

// The terms of a window, added in plain steps.
struct Terms
{
    // Parallel vectors: taps[i] belongs to samples[i], and both need the same length. The samples
    // are already those that stand for pixels beyond the border.
    std::vector<float> taps, samples;

    int count() const { return int(taps.size()); }
    float product(int i) const { return taps[i] * samples[i]; }
    // The result of integer arithmetic: nothing is rounded until the finished sum becomes a float.
    // A sum of 16777217 thus turns into 16777216 in a single step.
    float whole(int from, int to) const
    {
        double sum = 0; // exact for 16-bit taps and samples
        for (int i = from; i < to; ++i) sum += double(taps[i]) * samples[i];
        return float(sum);
    }
    // Continues a sum with fused steps, each of which rounds once, after the addition. add below
    // rounds the product and then the sum, and the two can differ in the last bit, which is what
    // these tests look for.
    float fuse(float sum, int from, int to) const
    {
        for (int i = from; i < to; ++i) sum = std::fma(taps[i], samples[i], sum);
        return sum;
    }
    float add(float sum, int from, int to) const
    {
        for (int i = from; i < to; ++i) sum += product(i);
        return sum;
    }
    // The first product is rounded by itself and the others are fused onto it in rising order.
    float upwards() const { return fuse(product(0), 1, count()); }
    // Takes the terms in the order 1, 0, 2, 3 and so on. It needs at least two terms; the callers
    // use it for 3 and 5.
    float secondFirst() const { return fuse(fuse(product(1), 0, 1), 2, count()); }
    // Term 0 comes first, then groups of three, each fused by itself and added as a whole; at most
    // two terms are left and are fused at the end. With 9 taps the groups are 1 to 3 and 4 to 6,
    // and 7 and 8 remain. Within the first group the order is 3, 2, 1, or 2, 3, 1 if the middle
    // one goes first.
    float threes(bool middleFirst) const
    {
        float sum = product(0);
        int i = 1;
        for (; i + 2 < count(); i += 3) {
            const int start = middleFirst ? i + 1 : i + 2, next = middleFirst ? i + 2 : i + 1;
            sum += fuse(fuse(product(start), next, next + 1), i, i + 1);
        }
        return fuse(sum, i, count());
    }
    // Adds the upper half of the sums to the lower until one is left: of eight, 0+4, 1+5, 2+6 and
    // 3+7, then the first with the third and the second with the fourth, then those two. The
    // number of sums must be a power of two, or some would be left out. The vector is taken by
    // value because it is overwritten.
    static float join(std::vector<float> sums)
    {
        for (size_t half = sums.size() / 2; half > 0; half /= 2)
            for (size_t i = 0; i < half; ++i) sums[i] += sums[i + half];
        return sums[0];
    }
    // Term i goes to lane i % width, as in a vector register. Terms that don't fill a register
    // come after the lanes are joined: of 17 taps in 8 lanes, the last. With fewer taps than lanes
    // all of them are such leftovers, added to a sum of 0.
    float lanes(int width, bool fuses, bool fusesRest) const
    {
        const int whole = count() / width * width;
        std::vector<float> sums(width);
        for (int i = 0; i < whole; ++i) {
            float& sum = sums[i % width];
            sum = fuses ? fuse(sum, i, i + 1) : add(sum, i, i + 1);
        }
        return fusesRest ? fuse(join(sums), whole, count()) : add(join(sums), whole, count());
    }
    // Takes sixteen terms at a time: lane j fuses term j onto the rounded product of term j + 8,
    // and this pair is added to the lane in a step of its own. With thenEight a further eight are
    // fused one to a lane. For 24 taps that uses up all of them; without it, eight would be added
    // singly.
    float blocks(bool thenEight) const
    {
        std::vector<float> sums(8);
        int i = 0;
        for (; i + 16 <= count(); i += 16)
            for (int j = i; j < i + 8; ++j) sums[j - i] += fuse(product(j + 8), j, j + 1);
        if (thenEight && i + 8 <= count()) {
            // The sum so far continues in lane 0, so the next product of that lane is fused onto
            // it while the other lanes start from 0.
            sums = {join(sums), 0, 0, 0, 0, 0, 0, 0};
            for (const int end = i + 8; i < end; ++i) sums[i % 8] = fuse(sums[i % 8], i, i + 1);
        }
        return add(join(sums), i, count());
    }
    // Scaling the taps before the sum rounds differently from scaling the sum afterwards, so
    // callers have to choose the one that the filter does at that place.
    Terms times(float factor) const
    {
        Terms result = *this;
        for (float& tap : result.taps) tap *= factor;
        return result;
    }
};

// The sum of a window along a row, in the order for the place of pixel x.
template<class S>
static float alongRow(const Terms& terms, float factor, int channels, int width, int x)
{
    // inside counts the windows that lie wholly within the row, and place is the number of this
    // window among them. With width 17 and 5 taps there are 13, and x = 2 has place 0. If the
    // kernel is wider than the row, inside is zero or negative and no pixel counts as inside.
    const int n = terms.count(), inside = width - n + 1, place = x - (n - 1) / 2;
    const bool isInside = place >= 0 && place < inside, isFixed = n == 3 || n == 5;
    // Whole groups of eight, but with at least one inside pixel left over: 17 inside pixels give
    // 16, yet 16 give just 8.
    const int eights = (inside - 1) / 8 * 8;
    // Three taps on three channels of 16 bits have one more group of four if more than four pixels
    // remain. Width 16 has 14 inside, 8 in the first group and 6 left, so places up to 11 are in
    // groups; width 14 leaves exactly 4 and gets none.
    const int four = n == 3 && channels == 3 && sizeof(S) == 2 && inside - eights > 4 ? 4 : 0;
    const bool inGroup = isInside && place < eights + four;
    const auto& k = terms.taps;
    const auto& s = terms.samples;
    auto pair = [&](int i, int j) { return terms.fuse(terms.product(i), j, j + 1); };

    // 8-bit sums are exact, and a single scaling follows, except in the groups of three and four
    // channels. There the taps are scaled first, so each step rounds. With four channels the first
    // six places of each eight start their threes in the middle.
    if (std::is_same_v<S, uint8_t>) {
        if (channels == 1 || !inGroup) return terms.whole(0, n) * factor;
        return isFixed ? terms.times(factor).upwards() : terms.times(factor).threes(channels == 4 && place % 8 < 6);
    }
    // int16_t samples are multiplied and added in separate steps, uint16_t and float samples are
    // fused. For float taps the factor is 1 and changes nothing here or below.
    if (channels == 4) {
        const bool fuses = !std::is_same_v<S, int16_t>;
        return terms.lanes(8, fuses, fuses) * factor;
    }
    if (channels == 3) {
        if (std::is_same_v<S, float> && isFixed) return terms.secondFirst();
        if (inGroup) return isFixed ? terms.times(factor).upwards() : terms.times(factor).threes(false);
        if (std::is_same_v<S, float>) return terms.blocks(true);
        return (isFixed ? terms.secondFirst() : terms.lanes(8, true, true)) * factor;
    }
    // One channel with float taps. Five taps inside a group run downwards from the last to the
    // first, while at the other places the second tap leads.
    if (!wholeTaps<S>) {
        if (n == 3 || (n == 5 && !inGroup)) return terms.secondFirst();
        if (n == 5) return std::fma(k[0], s[0], std::fma(k[1], s[1], std::fma(k[2], s[2], pair(4, 3))));
        return inGroup ? terms.add(0, 0, n) : terms.lanes(16, true, false);
    }
    // Only int16_t with one channel is left from here on. In rows wider than 16, two neighbouring
    // products are added exactly as integers and the third joins as a float; whether the pair is
    // the first two or the last two depends on whether the place is even.
    if (n == 3) {
        if (isInside && width > 16 && place % 2 == 0) return (terms.whole(0, 2) + terms.product(2)) * factor;
        if (isInside && width > 16) return (terms.product(0) + terms.whole(1, 3)) * factor;
        if (isInside && place < inside / 4 * 4) return terms.secondFirst() * factor;
        return std::fma(pair(2, 1), factor, s[0] * factor * k[0]);
    }
    // Groups of sixteen places add exact pairs of products, two pairs at a time. The condition i +
    // 4 < n keeps at least one tap for the single steps: 9 taps give two rounds and one single, 8
    // taps give one round and four singles.
    if (isInside && place < inside / 16 * 16) {
        float sum = 0;
        int i = 0;
        for (; i + 4 < n; i += 4) sum += terms.whole(i, i + 2) + terms.whole(i + 2, i + 4);
        return terms.add(sum, i, n) * factor;
    }
    // Five taps outside those groups: the four first terms are paired differently inside the row
    // and at its ends, and the fifth is fused last in both cases.
    if (n == 5) {
        const float others = isInside ? pair(2, 1) + pair(3, 0)
                                      : (terms.product(0) + terms.product(2)) + (terms.product(1) + terms.product(3));
        return std::fma(k[4], s[4], others) * factor;
    }
    return isInside && place < inside / 2 * 2 ? terms.lanes(8, true, true) * factor
                                              : terms.lanes(16, true, false) * factor;
}

// The order depends on the destination, since the samples are by now the float sums of the rows.
// Whole taps are scaled first; float taps have divisor 1 and ignore the factor. Kernels of 3 and 5
// rows have orders of their own, for which float starts with the second row and uint16_t with the
// first.
template<class D>
static float downColumn(const Terms& terms, float factor)
{
    const int n = terms.count();
    if (wholeTaps<D>) return terms.times(factor).upwards();
    if (n != 3 && n != 5) return terms.add(terms.product(0), 1, n);
    return std::is_same_v<D, float> ? terms.secondFirst() : terms.upwards();
}

// The pixels of a constant row, for a border value.
template<class S>
static float constantRow(const Kernel<S>& kernel, int channels, S value)
{
    // Multiplying by samples of 1 is exact, so just the order of the taps counts. The value is
    // multiplied in afterwards and the product is divided, not multiplied by the reciprocal as in
    // the other rows, which can differ in the last bit.
    const int n = kernel.size().width;
    const Terms ones{{kernel.row.begin(), kernel.row.end()}, std::vector<float>(n, 1)};
    const float sum = wholeTaps<S>    ? ones.whole(0, n)
                      : channels == 1 ? ones.lanes(16, true, false)
                                      : ones.blocks(false);
    return value * sum / kernel.divisor;
}

// Clamps before converting, because a float outside the range of an integer type has no defined
// conversion. nearbyint follows the current rounding mode; by default ties go to the even number,
// so 2.5 becomes 2 and 3.5 becomes 4.
template<class D>
static D rounded(float value)
{
    if constexpr (std::is_same_v<D, float>) return value;
    using Limits = std::numeric_limits<D>;
    return D(std::nearbyint(std::clamp<float>(value, Limits::min(), Limits::max())));
}

template<class S, class D, class Value>
static void checkOrders(const Filter<S, D, Value>& filter, int kw, int kh, QoriBorderWord border, int width)
{
    SCOPED_TRACE(testing::Message() << "kernel " << kw << "x" << kh << ", border 0x" << std::hex << border << std::dec
                                    << ", width " << width);
    // Rows that hardly differ, under column taps that add up to nothing: what is left of their sums are the last bits.
    Random random(kw * width);
    // A third has no exact float, so with divisor 3 it shows whether the taps or the sum were
    // scaled.
    Kernel<S> kernel{std::vector<Tap<S>>(kw), std::vector<Tap<S>>(kh), wholeTaps<S> ? 3 : 1};
    for (auto& tap : kernel.row)
        tap = wholeTaps<S> ? random.value<int16_t>(INT16_MIN, INT16_MAX) : random.value<float>(0, 2.0f / kw);
    // The last tap takes the negative sum of the others: after 2 and -3 it is 1. This needs at
    // least two rows, as all callers have. The factor 256 for float taps enlarges the differences
    // that survive.
    for (int j = 0; j < kh - 1; ++j) {
        kernel.column[j] = random.value<int>(-4, 4) * (wholeTaps<S> ? 1 : 256);
        kernel.column[kh - 1] -= kernel.column[j];
    }
    const float factor = 1.0f / kernel.divisor;
    const int channels = filter.channels, height = 12;
    const TestImage<S> src(width, height, channels, {.around = inMemory(border, kw / 2)});
    // The upper limit is 255 for 8-bit pixels and 255 << 7 = 32640 for the wider types, which
    // still fits int16_t.
    random.fill(src, 0, 255 << 7 * (sizeof(S) > 1));
    // The other rows differ from row 0 by at most 1, also in the pixels beside the region. The
    // clamp keeps that step from leaving the range of S.
    for (int y = 1; y < height; ++y)
        for (int i = src.left() * channels; i < src.right() * channels; ++i)
            src.row(y)[i] =
                std::clamp<double>(src.row(0)[i] + random.value<int>(-1, 1), 0, std::numeric_limits<S>::max());
    const S values[] = {S(200), S(100), S(50), S(25)};
    const TestImage<D> dst(width, height, channels);
    filter(src, dst, border, values, kernel);

    const Bordered source{src, border, values};
    const std::vector<float> row(kernel.row.begin(), kernel.row.end()),
        column(kernel.column.begin(), kernel.column.end());
    // Each row sum is rounded to float before the column pass uses it, as the order of both passes
    // requires.
    const TestImage<float> along(width, height, channels);
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            for (int c = 0; c < channels; ++c) {
                Terms terms{row, std::vector<float>(kw)};
                for (int i = 0; i < kw; ++i) terms.samples[i] = source(x + i - (kw - 1) / 2, y, c);
                along.at(x, y, c) = alongRow<S>(terms, factor, channels, width, x);
            }
    ASSERT_TRUE(samePixels(dst, [&](int x, int y, int c) {
        Terms terms{column, std::vector<float>(kh)};
        for (int j = 0; j < kh; ++j) {
            const ptrdiff_t from = standsFor(y + j - (kh - 1) / 2, height, border, false, false);
            // A row above or below the region is not computed from constant samples by alongRow,
            // because the filter has a different order of additions for it.
            terms.samples[j] = from == constantPixel ? constantRow(kernel, channels, values[c]) : along.at(x, from, c);
        }
        return rounded<D>(downColumn<D>(terms, factor));
    }));
}

TEST(Separable, AddsInTheOrderOfEachPlace)
{
    forEachFilter([](auto filter) {
        SCOPED_TRACE(filter.name);
        for (const auto [kw, kh] : {std::array{1, 2},
                                    {3, 5},
                                    {4, 4},
                                    {5, 3},
                                    {6, 8},
                                    {7, 9},
                                    {8, 7},
                                    {9, 2},
                                    {16, 3},
                                    {17, 4},
                                    {24, 5},
                                    {33, 6}})
            for (const int width : {12, 14, 16, 17, 29, 64}) {
                // The pairs of kernel and width reach each kind of place: 33 taps don't fit into a
                // row of 12 at all, while in a row of 64 they leave 32 windows inside, 24 of them
                // in groups. Widths 17 and 29 go to the classic functions.
                checkOrders(filter, kw, kh, qoriEdgeReplicate, width);
                checkOrders(filter, kw, kh, qoriEdgeConstant | qoriEdgeMemLeft, width);
            }
    });
}

TEST(Separable, MakesUpConstantRows)
{
    forEachFilter([]<class S, class D, class Value>(const Filter<S, D, Value>& filter) {
        SCOPED_TRACE(filter.name);
        Random random(1);
        // The only output row is the constant one above it. Half of the integers are ties, where the way to divide
        // shows.
        Kernel<S> kernel{{1, 1, 1}, {wholeTaps<S> ? 6 : 1, 0, 0}, wholeTaps<S> ? 6 : 1};
        // 47 taps are two blocks of sixteen and 15 left over, so both the lanes and the single
        // steps take part.
        if (!wholeTaps<S>) kernel.row.resize(47);
        const TestImage<S> src(1, 1, filter.channels);
        const TestImage<D> dst(1, 1, filter.channels);
        // For whole taps the row is i * 3 / 6, and the column tap 6 over the divisor 6 keeps it: i
        // = 5 gives 2.5 and must become 2, i = 7 gives 3.5 and must become 4.
        for (int i = 1; i < 100; ++i) {
            if constexpr (!wholeTaps<S>)
                for (float& tap : kernel.row) tap = random.value<float>(0, 1);
            const S values[] = {S(i), S(i + 1), S(i + 2), S(i + 3)};
            filter(src, dst, qoriEdgeConstant, values, kernel);
            ASSERT_TRUE(samePixels(
                dst, [&](int, int, int c) { return rounded<D>(constantRow(kernel, filter.channels, values[c])); }));
        }
    });
}

TEST(Separable, AddsLargeProductsExactly)
{
    // The divisor 1 << 14 counts twice, hence the exponent -28. Two products of INT16_MIN by
    // itself are already 2^31, one more than a signed 32-bit sum can hold; the expected pixel is
    // 2^31 / 2^28 = 8.
    auto check = [](const auto& filter, auto pixel, int16_t tap, int kw) {
        const TestImage<decltype(pixel)> src(40, 1);
        const TestImage<int16_t> dst(40, 1);
        Random(1).fill(src, pixel, pixel);
        filter(src, dst, qoriEdgeReplicate, &pixel, {std::vector<int16_t>(kw, tap), {1}, 1 << 14});
        const double expected = std::nearbyint(std::ldexp(double(pixel) * tap * kw, -28));
        EXPECT_TRUE(samePixels(dst, [&](int, int, int) { return expected; })) << kw << " taps";
    };
    for (const int kw : {2, 3, 5, 6, 9})
        check(Filter{"", 1, qoriFilterSeparable_16s_C1R, qoriFilterSeparable_16s_C1R_L}, int16_t(INT16_MIN), INT16_MIN,
              kw);
    // 300 * 255 * 32767 is 2506675500, also beyond 2^31, though each product is small. Divided by
    // 2^28 it is about 9.3, so 9 is expected.
    check(Filter{"", 1, qoriFilterSeparable_8u16s_C1R, qoriFilterSeparable_8u16s_C1R_L}, uint8_t(255), INT16_MAX, 300);
}

TEST(Separable, SaturatesSumsBelow32Bits)
{
    forEachFilter([]<class S, class D, class Value>(const Filter<S, D, Value>& filter) {
        SCOPED_TRACE(filter.name);
        const TestImage<S> src(20, 2, filter.channels);
        const TestImage<D> dst(20, 2, filter.channels);
        Random(1).fill(src, 255, 255);
        const S values[4] = {};
        // 255 * -32768 * 32767 is about -2.7e11, far below the least 32-bit integer. Integer
        // destinations must end at their lowest value, 0 or -32768, and float keeps the whole
        // product.
        filter(src, dst, qoriEdgeReplicate, values, {{-32768}, {32767}});
        const double least = std::numeric_limits<D>::lowest();
        EXPECT_TRUE(samePixels(dst, [=](int, int, int) { return D(std::max(255. * -32768 * 32767, least)); }));
    });
}

TEST(Separable, RoundsInTheCallersMode)
{
    const TestImage<uint8_t> src(1, 1), dst(1, 1);
    src.at(0, 0) = 3;
    const uint8_t value = 0;
    for (const auto& [mode, expected] : {std::pair(_MM_ROUND_NEAREST, 7), {_MM_ROUND_TOWARD_ZERO, 6}}) {
        _MM_SET_ROUNDING_MODE(mode);
        Filter{"", 1, qoriFilterSeparable_8u_C1R, qoriFilterSeparable_8u_C1R_L}(src, dst, qoriEdgeReplicate, &value,
                                                                                {{1}, {9}, 2}); // 27 / 4
        // Reset before the check, so that neither it nor a later test runs in the other mode. The
        // exact quotient is 6.75: 7 to nearest and 6 towards zero.
        _MM_SET_ROUNDING_MODE(_MM_ROUND_NEAREST);
        EXPECT_EQ(dst.at(0, 0), expected);
    }
}

TEST(Separable, TakesDenormalPixelsWithoutAnException)
{
    const TestImage<float> src(1, 1), dst(1, 1);
    const Spec<float> spec({{0.3f}, {1}}, 1);
    const WorkBuffer buffer(1000);
    // Leaves the denormal exception as the one that would interrupt the program. 2^-140 lies below
    // the smallest normal float, 2^-126, and so would set it off.
    const unsigned masked = _MM_MASK_MASK, unmasked = masked & ~_MM_MASK_DENORM;
    const float denormal = 0x1p-140f;
    // The control register before the call and what must be found after it. A denormal pixel
    // leaves no flag behind in either state, whereas 7 * 0.3f is inexact and leaves that flag if
    // all exceptions are masked.
    struct
    {
        float pixel;
        unsigned before, after;
    } const cases[] = {{denormal, unmasked, unmasked},
                       {denormal, masked, masked},
                       {7, unmasked, unmasked},
                       {7, masked, masked | _MM_EXCEPT_INEXACT}};
    for (const auto& [pixel, before, after] : cases) {
        src.at(0, 0) = pixel;
        const unsigned callers = _mm_getcsr();
        _mm_setcsr(before);
        const QorResult result = qoriFilterSeparable_32f_C1R(src.data(), src.step(), dst.data(), dst.step(), src.size(),
                                                             qoriEdgeReplicate, 0, spec.get(), buffer.data());
        // Read directly after the call and put back at once, as any other float operation could
        // add flags, and the checks should run in the caller's state.
        const unsigned left = _mm_getcsr();
        _mm_setcsr(callers);
        EXPECT_EQ(result, qorResultOk);
        EXPECT_EQ(left, after);
        EXPECT_EQ(dst.at(0, 0), pixel * 0.3f);
    }
}

TEST(Separable, ReportsSizes)
{
    const QorPixelType whole = qorPixel16s, real = qorPixel32f, image = qorPixel8u;
    int32_t size = -1;
    int64_t large = -1;
    EXPECT_EQ(qoriFilterSeparableGetSpecSize({3, 3}, whole, 3, &size), qorResultOk);
    EXPECT_EQ(size, 199);
    EXPECT_EQ(qoriFilterSeparableGetSpecSize_L({3, 3}, real, 3, &size), qorResultOk);
    EXPECT_EQ(size, 271);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize({100, 1}, {5, 3}, image, real, 1, &size), qorResultOk);
    EXPECT_EQ(size, 2632);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize_L({int64_t(1) << 40, 1}, {5, 3}, image, whole, 4, &large), qorResultOk);
    EXPECT_EQ(large, 256 * 5 + 8 * 3 + 16 * (2 * 5 + ((int64_t(1) << 40) + 4) * 3));

    // Refused calls must leave the results alone; the two checks at the end look for these values.
    size = large = -1;
    const int huge = 1 << 30;
    EXPECT_EQ(qoriFilterSeparableGetSpecSize({huge, huge}, whole, 1, &size), qorResultSizeOver32Bit);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize({huge, 1}, {3, 3}, image, whole, 1, &size), qorResultSizeOver32Bit);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize_L({INT64_MAX, 1}, {3, 3}, image, whole, 1, &large),
              qorResultSizeOver32Bit);
    // With a bad size and a null pointer at once, the _L function reports the size and the classic
    // one the pointer. The buffer sizes below follow the same rule.
    EXPECT_EQ(qoriFilterSeparableGetSpecSize_L({0, 3}, whole, 1, nullptr), qorResultBadSize);
    EXPECT_EQ(qoriFilterSeparableGetSpecSize({0, 3}, whole, 1, nullptr), qorResultNullPointer);
    EXPECT_EQ(qoriFilterSeparableGetSpecSize({3, 3}, image, 2, &size), qorResultDataTypeUnsupported);
    EXPECT_EQ(qoriFilterSeparableGetSpecSize({3, 3}, whole, 2, &size), qorResultChannelsUnsupported);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize_L({3, 0}, {3, 3}, image, whole, 1, nullptr), qorResultBadSize);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize({3, 0}, {3, 3}, image, whole, 1, nullptr), qorResultNullPointer);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize({3, 3}, {3, 3}, qorPixel32s, whole, 1, &size),
              qorResultDataTypeUnsupported);
    EXPECT_EQ(qoriFilterSeparableGetBufferSize({3, 3}, {3, 3}, image, whole, 2, &size), qorResultChannelsUnsupported);
    EXPECT_EQ(size, -1);
    EXPECT_EQ(large, -1);
}

TEST(Separable, RefusesUnsuitableKernels)
{
    const int16_t taps[3] = {};
    const float floats[3] = {};
    const WorkBuffer memory(300);
    auto* spec = reinterpret_cast<QoriFilterSeparableSpec*>(memory.data());
    auto init = [&](const int16_t* row, QoriRegionSize size, int divisor, QorPixelType type, int channels) {
        return qoriFilterSeparableInit_16s_L(row, taps, size, divisor, 0, type, channels, spec);
    };
    // Most calls have two faults, to show which is reported: null pointers come before sizes, then
    // the pixel type, the channels and last the divisor. Float taps are refused for 16s images but
    // accepted for 16u.
    EXPECT_EQ(init(nullptr, {0, 3}, 1, qorPixel8u, 1), qorResultNullPointer);
    EXPECT_EQ(init(taps, {3, 0}, 1, qorPixel16u, 1), qorResultBadSize);
    EXPECT_EQ(init(taps, {3, 3}, 1, qorPixel16u, 2), qorResultDataTypeUnsupported);
    EXPECT_EQ(init(taps, {3, 3}, 0, qorPixel16s, 2), qorResultChannelsUnsupported);
    EXPECT_EQ(init(taps, {3, 3}, 0, qorPixel16s, 1), qorResultZeroDivisor);
    EXPECT_EQ(qoriFilterSeparableInit_32f(floats, floats, {3, 3}, qorPixel16s, 1, spec), qorResultDataTypeUnsupported);
    EXPECT_EQ(qoriFilterSeparableInit_32f_L(floats, floats, {3, 3}, qorPixel16u, 4, spec), qorResultOk);
}

TEST(Separable, RefusesUnsuitableImages)
{
    const Spec<uint8_t> whole({{1, 1}, {1, 1}}, 3);
    const Spec<float> real({{1, 1}, {1, 1}}, 3);
    const TestImage<int16_t> src(4, 2, 3), dst(4, 2, 3);
    // A copy of the destination from before the calls, to show that refused calls write nothing.
    const TestImage<int16_t> untouched = dst;
    const WorkBuffer buffer(2000);
    const int16_t values[3] = {};
    struct Call
    {
        const int16_t* src;
        int srcStep;
        int16_t* dst;
        int dstStep;
        QoriRegionSize roi;
        QoriBorderWord border;
        const int16_t* values;
        const QoriFilterSeparableSpec* spec;
    };
    const int step = int(src.step());
    // A valid call, of which each case spoils a copy. A row has 4 * 3 * 2 = 24 bytes, so a step of
    // 23 is too small and one of 25 is large enough but not a multiple of the pixel size.
    const Call good{src.data(), step, dst.data(), step, {4, 2}, qoriEdgeReplicate, values, whole.get()};
    auto expect = [&](QorResult expected, auto spoil) {
        Call c = good;
        spoil(c);
        EXPECT_EQ(qoriFilterSeparable_16s_C3R(c.src, c.srcStep, c.dst, c.dstStep, c.roi, c.border, c.values, c.spec,
                                              buffer.data()),
                  expected);
    };
    // Again the faults are paired. Images and spec come before the region, the region before the
    // values, then small steps, misaligned steps, the border and finally the kind of spec.
    expect(qorResultNullPointer, [](Call& c) { c.src = nullptr, c.roi.width = 0; });
    expect(qorResultNullPointer, [](Call& c) { c.spec = nullptr; });
    expect(qorResultBadSize, [](Call& c) { c.values = nullptr, c.roi.width = 0; });
    expect(qorResultNullPointer, [](Call& c) { c.values = nullptr, c.srcStep = 23; });
    expect(qorResultStepTooSmall, [](Call& c) { c.srcStep = 25, c.dstStep = 23; });
    expect(qorResultStepMisaligned, [](Call& c) { c.dstStep = 25, c.border = 0; });
    expect(qorResultBorderUnsupported, [&](Call& c) { c.border = 0x70, c.spec = real.get(); });
    expect(qorResultSpecMismatch, [&](Call& c) { c.spec = real.get(); });
    const uint8_t zeros[300] = {};
    expect(qorResultSpecMismatch, [&](Call& c) { c.spec = (const QoriFilterSeparableSpec*)zeros; });
    EXPECT_TRUE(samePixels(dst, untouched));
    // The unspoilt call succeeds, so each refusal above came from what its case had changed.
    expect(qorResultOk, [](Call&) {});
}
