// Morphology of 1-bit images, against the definition on bytes of 0 and 255. Its statuses and sizes stand with the
// others, in morphology_statuses.cpp.

#include "morphology_calls.h"

using namespace kit;

namespace {

// An image packed among random bits, with as short a step as is allowed. Its first or its last byte lies at an
// unreadable page.
class Packed
{
public:
    // The step counts the bits of a row without the offset, so rows may share a byte: 8 pixels
    // from bit 1 have a step of 1, and the last pixel of a row lies in bit 0 of the byte where the
    // next row starts.
    Packed(const TestImage<uint8_t>& image, int offset, int leastStep, Random& random)
        : offset(offset), step(std::max((image.right() - image.left() + 7) / 8, leastStep)),
          lowest(byteOf(image.left(), image.top())), size(byteOf(image.right() - 1, image.bottom() - 1) + 1 - lowest),
          memory(size), start(memory.end() - (random.value(0, 1) ? size : (size + 4095) / 4096 * 4096))
    {
        for (ptrdiff_t i = 0; i < size; ++i) start[i] = random.value(0, 255);
        for (int y = image.top(); y < image.bottom(); ++y)
            for (int x = image.left(); x < image.right(); ++x) set(start, x, y, image.at(x, y));
    }

    // Points to the byte that bit offsets count from, which may lie outside the memory: behind its
    // start if the image has a margin, before it if the offset skips whole bytes.
    uint8_t* data() const { return start - lowest; }
    std::vector<uint8_t> bytes() const { return {start, start + size}; }

    // What the bytes will be once the region holds these pixels.
    std::vector<uint8_t> bytesWith(const TestImage<uint8_t>& image) const
    {
        // Starting from the present bytes keeps the bits around the region, so a comparison also
        // finds writes outside it.
        std::vector<uint8_t> result = bytes();
        for (int y = 0; y < image.height; ++y)
            for (int x = 0; x < image.width; ++x) set(result.data(), x, y, image.at(x, y));
        return result;
    }

    // These must stay declared before the private members, whose initialisers use them through
    // byteOf.
    const int offset, step;

private:
    // The shift rounds down where a division would round towards zero: pixel -3 at offset 0 is bit
    // 5 of byte -1, not of byte 0.
    ptrdiff_t byteOf(int x, int y) const { return ptrdiff_t(y) * step + ((offset + x) >> 3); }
    void set(uint8_t* bytes, int x, int y, bool pixel) const
    {
        uint8_t& byte = bytes[byteOf(x, y) - lowest];
        const int bit = 1 << ((offset + x) & 7);
        byte = pixel ? byte | bit : byte & ~bit;
    }

    const ptrdiff_t lowest, size;
    const GuardedMemory memory;
    // Five bytes start either 5 or 4096 bytes before the end of the memory.
    uint8_t* const start;
};

void check(const Case& c, Random& random, int dstOffset)
{
    SCOPED_TRACE(testing::Message() << c << ", destination from bit " << dstOffset);
    const TestImage<uint8_t> image(c.roi.width, c.roi.height, 1,
                                   {.around = reachOf(c.api, c.operation, c.mask, c.border, c.roi)});
    const bool erodesFirst = c.operation == erosion || c.operation == opening || c.operation == topHat;
    for (int y = image.top(); y < image.bottom();
         ++y) // about one pixel a window stands out, else all results are alike
        for (int x = image.left(); x < image.right(); ++x)
            image.at(x, y) = (random.value(0, c.mask.members() + 1) == 0) != erodesFirst ? 255 : 0;
    // The border value is 0 or has a single bit set at random, as any byte but 0 has to count as
    // white.
    const uint8_t value = random.value(0, 1) << random.value(0, 7), unpackedValue = value ? 255 : 0;
    const TestImage<uint8_t> result = byDefinition(image, c.api, c.operation, c.mode, c.mask, c.border, &unpackedValue);

    // These operations of the large calls get at least a byte of step per pixel: 9 pixels take 9
    // bytes instead of 2.
    const int leastStep = c.api == large && c.operation > erosion && c.operation != gradient ? c.roi.width : 0;
    const TestImage<uint8_t> old(c.roi.width, c.roi.height);
    random.fill(old, 0, 1);
    const Packed src(image, random.value(0, 15), leastStep, random), separate(old, dstOffset, leastStep, random);
    // Opening and closing also run in place at times; the offset is then that of the source, not
    // dstOffset.
    const Packed& dst = (c.operation == opening || c.operation == closing) && random.value(0, 1) ? src : separate;
    // Must be worked out before the run, which overwrites the old bytes.
    const std::vector<uint8_t> expected = dst.bytesWith(result);
    const Prepared prepared(bits, c.api, c.operation, c.mask, c.roi, c.mode);
    ASSERT_EQ(prepared.run({src.data(),
                            src.step,
                            dst.data(),
                            dst.step,
                            {c.roi.width, c.roi.height},
                            c.border,
                            (c.border & 15) == qoriEdgeConstant ? &value : nullptr,
                            src.offset,
                            dst.offset}),
              qorResultOk);
    ASSERT_TRUE(sameValues(dst.bytes(), expected));
}

void checkAtRandom(Operation operation, const std::vector<Cells>& masks, int times)
{
    // Seeded by the operation, so each one repeats its own cases whatever runs before it.
    Random random(operation);
    for (const Cells& mask : masks)
        for (int i = 0; i < times && !testing::Test::HasFailure(); ++i)
            check(randomCase(random, operation, mask, i % 2 ? 240 : 600, {1, 5, 6}), random, random.value(0, 15));
}

} // namespace

TEST(Bits, DilationAndErosionFollowTheDefinition)
{
    for (const Operation operation : {dilation, erosion}) checkAtRandom(operation, allKindsOfMasks(), 30);
}

TEST(Bits, CompoundOperationsFollowTheDefinition)
{
    for (const Operation operation : {opening, closing, topHat, blackHat, gradient})
        checkAtRandom(operation, {scattered(6, 4), full(19, 2), ring(3)}, 50);
}

TEST(Bits, ImagesOfSeveralBands)
{
    Random random(1);
    for (const Cells& mask : {full(3, 3), scattered(5, 4), full(2, 1)})
        for (const int width : {9, 2000}) check({classic, dilation, mask, {width, 220}, 0x41}, random, 3);
}

TEST(Bits, FitTheirBuffers)
{
    Random random(2);
    const Cells checkerboard = cellsOf(9, 9, [](int x, int y) { return (x + y) % 2 == 0; });
    for (const Cells& mask : {full(129, 1), scattered(129, 3), scattered(28, 2), checkerboard, Cells{1, 3, {1, 0, 1}}})
        for (const Operation operation : {erosion, closing}) check({classic, operation, mask, {1, 50}, 1}, random, 0);
    // Bit 5000 lies 625 bytes behind the pointer that is passed.
    check({classic, gradient, ring(1), {9, 4}, 1}, random, 5000);
}

TEST(Bits, WorkedNumbers)
{
    // The lowest bit is the leftmost pixel. From bit 2 the first row reads 1 0 1 0 0, with a 1 on
    // either side, and the second 0 0 0 1 0. The mask takes the left and right neighbours and the
    // pixel below. Dilation gives 1 1 0 1 1 and erosion only zeros; stored from bit 3, they leave
    // the low bits 010 of 0xAA and the whole second byte as they were.
    const uint8_t rows[] = {0x96, 0x01, 0x20, 0x00};
    for (const Operation operation : {dilation, erosion}) {
        std::array<uint8_t, 2> result{0xAA, 0x55};
        const Prepared prepared(bits, classic, operation, {3, 2, {1, 0, 1, 0, 1, 0}}, {5, 1});
        prepared.run({rows, 2, result.data(), 2, {5, 1}, qoriEdgeMemAll, nullptr, 2, 3});
        EXPECT_EQ(result, (std::array<uint8_t, 2>{uint8_t(operation == dilation ? 0xDA : 0x02), 0x55}));
    }

    // Pixels 0 to 2 are as wide as the mask and survive the opening. Pixel 5 stands alone and is
    // all that the top hat keeps.
    uint8_t bitmap[] = {0x27, 0xFF}; // the source, and beside it the destination
    Prepared(bits, classic, topHat, full(3, 1), {8, 1}).run({bitmap, 2, bitmap, 2, {8, 1}, 1, nullptr, 0, 8});
    EXPECT_EQ(bitmap[1], 0x20);

    // The border value is read from the byte that receives the result, so it must be fetched
    // before the first write. Black beyond the edges erodes only pixels 0 and 7, which gives 0x81.
    uint8_t white = 0xFF, valueAndResult = 0;
    Prepared(bits, large, gradient, full(3, 1), {8, 1})
        .run({&white, 8, &valueAndResult, 8, {8, 1}, qoriEdgeConstant, &valueAndResult});
    EXPECT_EQ(valueAndResult, 0x81);
}
