// The sizes that morphology reports, and what it refuses.

#include "morphology_calls.h"
#include "support/faults.h"

using namespace kit;

namespace {

// Held in 64 bits, so that limit + 1 is a real size and does not overflow.
constexpr int64_t limit = INT32_MAX;

// A size, or the status where there is none; then nothing was stored.
std::pair<int32_t, int32_t> sizes(Query* query, QoriRegionSize roi, QoriRegionSize mask)
{
    int32_t spec = 0, buffer = 0;
    const QorResult result = query(roi, mask, &spec, &buffer);
    // Success is 0 and leaves the sizes as they are. After a failure both must equal the status: a
    // query that stored 193 and then returned -232 would show up as -39.
    return {spec + result, buffer + result};
}
// The pack carries type and channels for the queries that take them and is empty for the flat spec
// size.
int64_t size(auto query, QoriRegionSizeL roi, QoriRegionSizeL mask, auto... pixels)
{
    int64_t bytes = 0;
    const QorResult result = query(roi, mask, pixels..., &bytes);
    return bytes + result;
}

// What is wrong with a call that would work.
using Mistake = std::function<void(Arguments&)>;
const Mistake noSpec = [](Arguments& a) { a.spec = nullptr; };
// The zeros are static because the pointer is used after the lambda has returned.
const Mistake emptySpec = [](Arguments& a) {
    static const uint8_t zeros[200] = {};
    a.spec = zeros;
};
const Mistake noBuffer = [](Arguments& a) { a.buffer = nullptr; };
// The border value matters for the constant edge alone, so the edge is set along with the null
// pointer.
const Mistake noValue = [](Arguments& a) { a.border = qoriEdgeConstant, a.value = nullptr; };
const Mistake inPlace = [](Arguments& a) { a.dst = const_cast<void*>(a.src); };
const Mistake negativeOffset = [](Arguments& a) { a.srcOffset = -1; };
// This and the factories below capture the number by value, since the mistake is applied long
// after the factory has returned.
Mistake width(int64_t n)
{
    return [=](Arguments& a) { a.roi.width = n; };
}
Mistake height(int64_t n)
{
    return [=](Arguments& a) { a.roi.height = n; };
}
Mistake srcStep(int64_t n)
{
    return [=](Arguments& a) { a.srcStep = n; };
}
Mistake dstStep(int64_t n)
{
    return [=](Arguments& a) { a.dstStep = n; };
}
Mistake dstOffset(int32_t n)
{
    return [=](Arguments& a) { a.dstOffset = n; };
}
Mistake border(QoriBorderWord word)
{
    return [=](Arguments& a) { a.border = word; };
}

// For 16x2 pixels under 3x3, the status of each operation: dilation, erosion, opening, closing, the hats, gradient.
struct Row
{
    const Form& form;
    Api api;
    // Applied in order to one good call. Two mistakes together show which is reported first:
    // {noSpec, width(0)} gives -8, so the missing spec comes before the empty region.
    std::vector<Mistake> mistakes;
    // Indexed by Operation.
    std::array<QorResult, 7> statuses;
};

constexpr std::array<QorResult, 7> always(QorResult status)
{
    return {status, status, status, status, status, status, status};
}

// Builds a working call for every row and operation, spoils it with the mistakes of the row, and
// compares the status.
void checkStatuses(const std::vector<Row>& rows)
{
    for (const Row& row : rows)
        for (const Operation operation : operations) {
            SCOPED_TRACE(testing::Message()
                         << "row " << &row - rows.data() << ", " << row.form.name << ", operation " << operation);
            // Steps of 512 bytes are 128 floats, enough for the widest row here, 16 pixels of 4
            // floats or 256 bytes. The region starts in row 3 of 8, so three rows above and three
            // below can be read when sides are in memory. The ones in dst reveal a write.
            std::vector<float> src(128 * 8), dst(src.size(), 1), value(4);
            // Made for the unspoiled 16x2 region, so a wrong size appears in the call alone.
            const Prepared prepared(row.form, row.api, operation, full(3, 3), {16, 2});
            Arguments arguments = prepared.completed({&src[3 * 128], 512, dst.data(), 512, {16, 2}, 1, value.data()});
            for (const Mistake& mistake : row.mistakes) mistake(arguments);
            // Called through the table and not through run, which would put back the spec and
            // buffer that a mistake has taken away.
            const QorResult status = row.form.functions[operation][row.api](arguments);
            EXPECT_EQ(status, row.statuses[operation]);
            // A refused call must leave the first destination value at 1.
            EXPECT_TRUE(status == qorResultOk || dst[0] == 1);
        }
}

} // namespace

TEST(Sizes, Classic)
{
    using Sizes = std::pair<int32_t, int32_t>;
    EXPECT_EQ(sizes(bytes1.flatSizes, {10, 10}, {3, 3}), Sizes(193, 272));
    EXPECT_EQ(sizes(bytes1.flatSizes, {100, 1}, {2, 2}), Sizes(193, 816));
    EXPECT_EQ(sizes(bytes4.flatSizes, {20, 10}, {7, 1}), Sizes(175, 592));
    EXPECT_EQ(sizes(floats3.flatSizes, {640, 480}, {5, 5}), Sizes(281, 84960));
    EXPECT_EQ(sizes(bytes1.compoundSizes, {10, 10}, {3, 3}), Sizes(459, 928));
    EXPECT_EQ(sizes(shorts.compoundSizes, {20, 10}, {2, 3}), Sizes(459, 12 * 64 + 2 * 480));
    EXPECT_EQ(sizes(bits.flatSizes, {64, 32}, {3, 3}), Sizes(192, 1648));
    EXPECT_EQ(sizes(bits.flatSizes, {1, 1}, {1, 1}), Sizes(192, 274));
    EXPECT_EQ(sizes(bits.flatSizes, {100, 1}, {1, 10}), Sizes(192, 14252));
    EXPECT_EQ(sizes(bits.flatSizes, {20000, 1}, {401, 401}).second, 65456048);
    EXPECT_EQ(sizes(bits.compoundSizes, {64, 32}, {3, 3}), Sizes(457, 6560));

    // An image of this size takes 12000 * 12000 * 16 = 2304000000 bytes, more than an int32_t can
    // hold.
    EXPECT_EQ(sizes(floats4.compoundSizes, {12000, 12000}, {3, 3}), Sizes(-232, -232));
    EXPECT_EQ(sizes(bits.flatSizes, {INT32_MAX, INT32_MAX}, {INT32_MAX, INT32_MAX}), Sizes(-232, -232));
    EXPECT_EQ(sizes(words.flatSizes, {1, 1}, {1, 0}), Sizes(-6, -6));
    // Left without a value, as the call must fail first: the null pointer is reported before the
    // width of 0.
    int32_t spec;
    EXPECT_EQ(bytes1.flatSizes({0, 1}, {1, 1}, &spec, nullptr), qorResultNullPointer);
}

TEST(Sizes, Large)
{
    EXPECT_EQ(size(qoriErodeGetSpecSize_L, {64, 32}, {3, 3}), 1881);
    EXPECT_EQ(size(qoriErodeGetBufferSize_L, {64, 32}, {3, 3}, qorPixel8u, 1), 1648);
    // The same buffer size as the classic query reports for this format, region and mask.
    EXPECT_EQ(size(qoriErodeGetBufferSize_L, {640, 480}, {5, 5}, qorPixel32f, 3), 84960);
    EXPECT_EQ(size(qoriMorphGetSpecSize_L, {64, 32}, {3, 3}, qorPixel8u, 1), 4027);
    EXPECT_EQ(size(qoriMorphGetBufferSize_L, {64, 32}, {3, 3}, qorPixel1u, 1), 6944);

    // The width beyond 32 bits is reported before the height of 0; the compound queries below
    // report the height first.
    EXPECT_EQ(size(qoriErodeGetSpecSize_L, {limit + 1, 0}, {3, 3}), -232);
    EXPECT_EQ(size(qoriErodeGetSpecSize_L, {1, 1}, {INT64_MAX, INT64_MAX}), -6);
    // Cut to 32 bits this height would be 3, a valid one, so the check has to see all 64 bits.
    EXPECT_EQ(size(qoriErodeGetSpecSize_L, {1, 1}, {3, (int64_t(1) << 32) + 3}), -232);
    EXPECT_EQ(size(qoriErodeGetBufferSize_L, {1, 1}, {3, limit + 1}, qorPixel8u, 1), -6);
    // Mask, type and channels are all refused here, and the mask is reported. With a good mask the
    // next line gets the status for the type, ahead of that for the channels.
    EXPECT_EQ(size(qoriErodeGetBufferSize_L, {1, 1}, {0, 3}, qorPixel32s, 2), -6);
    EXPECT_EQ(size(qoriErodeGetBufferSize_L, {1, 1}, {3, 3}, qorPixel32s, 2), -59);
    EXPECT_EQ(size(qoriErodeGetBufferSize_L, {1, 1}, {limit, 2}, qorPixel8u, 2), -47);
    for (const auto query : {qoriMorphGetSpecSize_L, qoriMorphGetBufferSize_L}) {
        EXPECT_EQ(size(query, {limit + 1, 0}, {3, 3}, qorPixel8u, 1), -6);
        EXPECT_EQ(size(query, {limit + 1, 1}, {3, 3}, qorPixel32s, 1), -232);
        // The border between refused and accepted widths lies here: limit - 3 fails and limit - 4
        // works, with a size that needs more than 32 bits.
        EXPECT_EQ(size(query, {limit - 3, 1}, {3, 3}, qorPixel16s, 3), -232);
        EXPECT_GT(size(query, {limit - 4, 1}, {3, 3}, qorPixel16s, 3), limit);
        EXPECT_EQ(query({0, 1}, {3, 3}, qorPixel8u, 1, nullptr), -8);
    }
    // The pixels alone would take nearly 2^62 * 16 = 2^66 bytes, beyond int64_t as well, so the
    // product must not be allowed to wrap.
    EXPECT_EQ(size(qoriMorphGetBufferSize_L, {limit, limit}, {1, 1}, qorPixel32f, 4), -232);
}

TEST(Statuses, InitialisersAndModes)
{
    // One byte is far too small for a spec, so each call below has to fail before it stores
    // anything.
    uint8_t mask[9] = {}, memory[1];
    const AnySpec spec{memory}; // nothing may be written
    EXPECT_EQ(qoriMorphologyBorderInit_8u_C1R({0, 1}, mask, {3, 3}, spec, nullptr), -8);
    EXPECT_EQ(qoriMorphAdvInit_1u_C1R({1, 1}, mask, {3, 0}, spec, memory), -6);
    EXPECT_EQ(qoriErodeInit_L({limit + 1, 1}, mask, {3, 3}, nullptr), -8);
    EXPECT_EQ(qoriErodeInit_L({limit + 1, 0}, mask, {3, 3}, spec), -6);
    // 46340 * 46340 = 2147395600 cells still fit an int32_t, yet the status is -232. The mask has
    // 9 bytes, so the refusal must also come before the cells are read.
    EXPECT_EQ(qoriErodeInit_L({1, 1}, mask, {46340, 46340}, spec), -232);
    // Here the oversized width is reported before the null mask and the height of 0, unlike in the
    // flat initialiser above.
    EXPECT_EQ(qoriMorphInit_L({limit + 1, 0}, nullptr, {3, 3}, qorPixel8u, 1, spec), -232);
    EXPECT_EQ(qoriMorphInit_L({limit, 1}, mask, {3, 3}, qorPixel8u, 2, spec), -47);
    EXPECT_EQ(qoriMorphInit_L({limit, 1}, mask, {3, 3}, qorPixel8u, 1, spec), -232);
    EXPECT_EQ(qoriMorphSetMode(2, nullptr), -8);
    // The accepted modes that randomCase draws are 0, 1, 4 and 5.
    for (const int mode : {-1, 2, 3, 6, 8}) EXPECT_EQ(qoriMorphSetMode_L(mode, spec), -14);
}

// Many rows hold two mistakes to pin down the order of the checks, which differs between the apis
// and between operations. Classic calls refuse sides for a first stage, as in 0x1F0, while the
// large ones take them.
TEST(Statuses, Pixels)
{
    // Sixteen shorts take 32 bytes, so a step of 31 is too short and gives -16 before the odd step
    // of 33 can give -108. A width of 1 << 28 at 16 bytes a pixel makes 2^32 bytes, which would be
    // 0 in 32 bits and must still count as too long. A step of 16 holds a row of bytes1, but with
    // side 0x40 in memory the large two-stage operations need more.
    checkStatuses({
        {bytes1, classic, {noSpec, width(0)}, always(-8)},
        {floats3, large, {noBuffer, width(0)}, always(-8)},
        {bytes3, classic, {noValue, width(0)}, always(-8)},
        {bytes4, large, {noValue, width(0)}, always(-8)},
        {words, large, {noValue, width(0)}, {-6, -6, -8, -8, -8, -8, -8}},
        {words, large, {noValue, inPlace}, {-9998, -9998, -8, -8, -8, -8, -8}},
        {words, large, {noValue}, always(-8)},
        {shorts, classic, {height(0), dstStep(0)}, always(-6)},
        {shorts, classic, {srcStep(33), dstStep(31)}, always(-16)},
        {floats4, classic, {width(1 << 28)}, always(-16)},
        {floats1, classic, {dstStep(66), border(2)}, always(-108)},
        {floats1, large, {dstStep(66), border(2)}, always(-108)},
        {floats3, large, {height(0), border(2)}, {-6, -6, -6, -6, -6, -6, -225}},

        {bytes1, classic, {border(7), inPlace}, always(-225)},
        {bytes1, classic, {border(0x1001)}, always(-225)},
        {bytes1, large, {border(0x1001)}, {0, 0, -225, -225, -225, -225, -225}},
        {bytes1, classic, {border(0x1F0)}, always(-225)},
        {bytes1, large, {border(0x1F0)}, always(0)},
        {bytes1, large, {border(0xF00)}, {0, 0, -225, -225, -225, -225, -225}},
        {bytes1, classic, {border(0xF2), inPlace}, {-225, -225, -225, -225, -9998, -9998, -225}},
        {bytes1, large, {border(0xF2)}, {-225, -225, 0, 0, 0, 0, -225}},
        {bytes1, classic, {border(5)}, {0, 0, 0, 0, 0, 0, -225}},
        {bytes1, classic, {border(0x101)}, {0, 0, 0, 0, 0, 0, -225}},
        {floats1, classic, {inPlace}, {-9998, -9998, 0, 0, -9998, -9998, -9998}},

        {bytes1, large, {height(limit + 1), noSpec}, {-8, -8, -8, -8, -232, -232, -232}},
        {bytes1, large, {height(limit + 1), srcStep(0)}, always(-232)},
        {bytes1, large, {height(limit), border(2)}, {-225, -225, -225, -225, -232, -232, -232}},
        {bytes3, large, {height(limit)}, {-232, -6, -232, -232, -232, -232, -232}},
        {bytes1, large, {srcStep(INT64_MAX), border(0xF1)}, always(-16)},
        {bytes4, large, {dstStep(limit)}, always(-232)},
        {words, large, {srcStep(limit + 1)}, {-16, -232, -232, -16, -232, -16, -16}},
        {words, large, {dstStep(limit + 1)}, {-16, -232, -16, -232, -16, -232, -16}},
        {bytes1, large, {srcStep(16), border(0x41)}, {0, 0, -16, -16, -16, -16, 0}},

        {bytes3, classic, {emptySpec}, always(-13)},
        {floats1, large, {emptySpec}, always(-13)},
    });
}

TEST(Statuses, AStateForBitsDoesNotServePixels)
{
    uint16_t src[32] = {}, dst[32];
    // The mask and the region suit the calls below, so the pixel format the state was made for is
    // what they can object to.
    const Prepared forBits(bits, classic, opening, full(3, 3), {16, 2});
    const Arguments arguments = forBits.completed({src, 32, dst, 32, {16, 2}, qoriEdgeReplicate, nullptr});
    // Dilation and erosion are left out, because they take the flat spec and not this state.
    for (const Operation operation : {opening, closing, topHat, blackHat, gradient})
        EXPECT_EQ(words.functions[operation][classic](arguments), -13);
}

TEST(Statuses, Bits)
{
    // Sixteen pixels are 2 bytes, so a step of 2 is enough. In place, a destination offset of 15
    // still shares the last source bit of a row, while 16 starts just after it and the classic
    // hats accept that. With a single row even a step of INT64_MAX passes, as no second row has to
    // be found.
    checkStatuses({
        {bits, classic, {noBuffer, negativeOffset}, always(-8)},
        {bits, classic, {negativeOffset, srcStep(1)}, {-6, -6, -6, -16, -6, -16, -6}},
        {bits, classic, {dstOffset(-1), border(2)}, always(-6)},
        {bits, large, {negativeOffset, border(2)}, {-6, -6, -225, -225, -225, -225, -6}},
        {bits, large, {negativeOffset, border(0xF0)}, always(-6)},
        {bits, large, {negativeOffset, noValue}, {-6, -6, -8, -8, -8, -8, -6}},
        {bits, large, {noValue, inPlace}, {-9998, -8, -8, -8, -8, -8, -8}},
        {bits, classic, {srcStep(2), dstOffset(7)}, always(0)},
        {bits, large, {dstStep(15)}, {0, 0, -16, -16, -16, -16, 0}},
        {bits, classic, {width(limit)}, always(-16)},
        {bits, large, {height(limit + 1), srcStep(1)}, always(-232)},
        {bits, large, {height(limit), inPlace}, {-9998, -9998, -232, -232, -232, -232, -232}},
        {bits, large, {height(1), srcStep(INT64_MAX)}, always(0)},
        {bits, classic, {emptySpec}, always(-13)},
        {bits, large, {emptySpec}, always(-13)},

        {bits, classic, {border(0xF3), inPlace}, always(-225)},
        {bits, large, {border(0xF3), inPlace}, {-225, -225, -225, -225, -9998, -9998, -225}},
        {bits, classic, {border(0x1F0)}, always(-225)},
        {bits, large, {border(0x1F0)}, {-225, -225, 0, 0, 0, 0, -225}},
        {bits, large, {border(0x1001)}, always(-225)},
        {bits, classic, {border(0x105)}, {0, 0, 0, 0, 0, 0, -225}},
        {bits, classic, {inPlace, dstOffset(15)}, {-9998, -9998, 0, 0, -9998, -9998, -9998}},
        {bits, classic, {inPlace, dstOffset(16)}, {-9998, -9998, 0, 0, 0, 0, -9998}},
    });
}

TEST(Statuses, Gray)
{
    const float values[3] = {};
    float src[8] = {}, dst[8];
    int32_t bytes = 0;
    EXPECT_EQ(qoriMorphGrayGetSize_32f_C1R({0, 2}, nullptr, {3, 1}, &bytes), -8);
    EXPECT_EQ(qoriMorphGrayGetSize_32f_C1R({2, 2}, values, {3, 0}, &bytes), -6);
    // 2^15 * 2^14 = 2^29 floats take 2^31 bytes, one more than INT32_MAX.
    EXPECT_EQ(qoriMorphGrayGetSize_32f_C1R({2, 2}, values, {1 << 15, 1 << 14}, &bytes), -232);
    EXPECT_EQ(qoriMorphGrayGetSize_32f_C1R({2, 2}, values, {3, 1}, &bytes), 0);
    EXPECT_EQ(bytes, 44);

    // Exactly the reported size, so this has to follow the successful query that set bytes.
    const WorkBuffer memory(bytes);
    const AnySpec state{memory.data()};
    EXPECT_EQ(qoriMorphGrayInit_32f_C1R(nullptr, {0, 2}, values, {3, 1}, {3, 0}), -8);
    EXPECT_EQ(qoriMorphGrayInit_32f_C1R(state, {0, 2}, values, {3, 1}, {3, 0}), -6);
    // The anchor must be a cell of the 3x1 mask, so x runs from 0 to 2 and y is 0. These four lie
    // one step outside on each side, and {2, 0} below is the last one allowed.
    for (const QoriPos anchor : {QoriPos{3, 0}, {-1, 0}, {0, 1}, {0, -1}})
        EXPECT_EQ(qoriMorphGrayInit_32f_C1R(state, {2, 2}, values, {3, 1}, anchor), -34);
    // An assertion, because the erosion below needs an initialised state.
    ASSERT_EQ(qoriMorphGrayInit_32f_C1R(state, {2, 2}, values, {3, 1}, {2, 0}), 0);

    // Brings the gray erosion to the signature that expectFaults is given, with the state
    // travelling in the spec field.
    auto erode = [](const Arguments& a) {
        return qoriGrayErodeBorder_32f_C1R((const float*)a.src, a.srcStep, (float*)a.dst, a.dstStep,
                                           {int32_t(a.roi.width), int32_t(a.roi.height)}, a.border,
                                           (const QoriGrayMorphState*)a.spec);
    };
    // The steps of 12 bytes are 3 floats, so a width of 3 would still fit a row; it is refused
    // because the state was initialised for 2x2, and a height of 3 likewise. A step of 4 is
    // shorter than the 8 bytes of a row, and 13 is not a multiple of a float.
    expectFaults<Arguments>({src, 12, dst, 12, {2, 2}, qoriEdgeReplicate, nullptr, 0, 0, memory.data()}, erode,
                            {{-8, [](auto& a) { a.spec = nullptr; }},
                             {-6, [](auto& a) { a.roi.width = 0; }},
                             {-16, [](auto& a) { a.dstStep = 4; }},
                             {-108, [](auto& a) { a.srcStep = 13; }},
                             {-5, [](auto& a) { a.border = 0x11; }},
                             {-6, [](auto& a) { a.roi.width = 3; }},
                             {-6, [](auto& a) { a.roi.height = 3; }},
                             {-9998, [](auto& a) { a.src = a.dst; }}});
}
