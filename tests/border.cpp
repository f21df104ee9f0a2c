/*
 * Tests what is read beyond the edges of an image, from single indices up to whole images. The
 * index tests pin Ends::source and mirroredWithEdge with strings written out by hand. The row test
 * then takes source() as the rule that copyPixels and copyRuns must follow, and the image tests
 * hold copyWithBorder against Bordered or, for rows far apart, against a clamp. A mistake in
 * source() is therefore best looked for in the index tests first.
 */
#include "border/border.h"

#include "support/border.h"
#include "support/pixels.h"

#include <string>

using namespace kit;
using qor::Border;
using qor::Edge;
using qor::Ends;

TEST(Border, MirrorsWithoutRepeatingTheEdge)
{
    // Spells out the pixels at the indices from -before up to size + behind - 1. With three pixels
    // the reflections repeat after 2 * (3 - 1) = 4 indices, so index -5 falls on b, -4 on a and -2
    // on c.
    auto line = [](const std::string& pixels, int before, int behind) {
        std::string result;
        for (int i = -before; i < int(pixels.size()) + behind; ++i)
            result += pixels[Ends{Edge::mirror}.source(i, pixels.size())];
        return result;
    };
    EXPECT_EQ(line("abc", 5, 6), "babcbabcbabcba");
    EXPECT_EQ(line("abc", 12, 12), "abcbabcbabcbabcbabcbabcbabc");
    EXPECT_EQ(line("ab", 2, 2), "ababab");
    // A single pixel has no neighbour to reflect to, and the period 2 * (n - 1) would be zero, so
    // the rule needs an answer of its own here.
    EXPECT_EQ(line("a", 2, 2), "aaaaa");

    // One row, the rows below it in memory: row -1 is row 1.
    EXPECT_EQ((Ends{Edge::mirror, 0, Ends::endless}.source(-1, 1)), 1);
    // With the fourth member set, the same index stays on pixel 0 although the row is still
    // declared endless behind.
    EXPECT_EQ((Ends{Edge::mirror, 0, Ends::endless, true}.source(-1, 1)), 0);
}

TEST(Border, TheOtherMirrorRepeatsTheEdge)
{
    std::string line;
    // The period is now 2 * 3 = 6, because both edge pixels occur twice: index -1 gives a again,
    // and -4 counts as 2 and gives c.
    for (int i = -4; i < 7; ++i) line += "abc"[qor::mirroredWithEdge(i, 3)];
    EXPECT_EQ(line, "ccbaabccbaa");
}

TEST(Border, AcceptsTheUsualWords)
{
    for (const QoriBorderWord word : {1, 3, 6, 0x31, 0x96, 0xF0, 0xF1, 0xF3, 0xF6})
        EXPECT_TRUE(Border::accepts(word)) << word;
    // Among these words a low digit of 0 passes only below an F, the low digits 2, 4 and 5 fail
    // even there, and bits above the lowest eight are refused.
    for (const QoriBorderWord word : {0, 2, 5, 0x10, 0x70, 0xF2, 0xF4, 0xF5, 0x101, 0x1F0})
        EXPECT_FALSE(Border::accepts(word)) << word;
}

// Every run of a row against the rule, pixel by pixel, also where reflections reach into memory and end there.
TEST(Border, CopiesStretchesOfARow)
{
    uint16_t memory[101];
    // The values 1000 to 1100 are all different and none is 7, so a wrong pixel in a copy tells
    // which position it was read from.
    for (int i = 0; i < 101; ++i) memory[i] = 1000 + i;
    const uint16_t value = 7;
    for (const Edge edge : {Edge::replicate, Edge::mirror, Edge::constant})
        for (const int low : {0, 1, 5})
            for (const int high : {0, 2, 7})
                for (int n = 1; n <= 9; ++n) {
                    // That many pixels before and behind the row count as present in memory. Pixel
                    // 0 lies at memory + 50, which leaves room for them on both sides.
                    const Ends ends{edge, low, high};
                    uint16_t copy[80], runs[80], expected[80];
                    qor::copyPixels(copy, memory + 50, -40, 40, n, 1, ends, &value);
                    using Pixel = qor::PixelBits<uint16_t, 1>;
                    qor::copyRuns((Pixel*)runs, (Pixel*)memory + 50, -40, 40, n, ends, (const Pixel*)&value);
                    for (int i = -40; i < 40; ++i) {
                        // The result madeUp stands for a pixel that is nowhere in memory, so it
                        // has to be sorted out before it is used as an index.
                        const ptrdiff_t source = ends.source(i, n);
                        expected[i + 40] = source == qor::madeUp ? value : memory[50 + source];
                    }
                    SCOPED_TRACE(testing::Message() << "edge " << int(edge) << ", " << low << " and " << high
                                                    << " pixels in memory around " << n);
                    ASSERT_TRUE(sameValues(copy, expected));
                    ASSERT_TRUE(sameValues(runs, expected));
                }
}

template<class T, int channels>
static void checkBorderedCopies()
{
    Random random(3);
    // One value for each of up to four channels, all different, so that swapped channels show in
    // the margins.
    const std::array<T, 4> value{T(1), T(2), T(3), T(4)};
    for (const QoriBorderWord border : {1, 3, 6})
        for (int width = 1; width <= 9; ++width)
            for (int height = 1; height <= 7; ++height)
                for (const int margin : {0, 1, 2, 5, 12, 30}) {
                    // The remainders keep each margin between 0 and 30 and make the four sides
                    // differ. With margin 12, width 3 and height 2 they are left 12, top 87 % 31 =
                    // 25, right 38 % 31 = 7 and bottom 18, so reflections run over such a small
                    // image several times.
                    const int left = margin, top = (margin * 7 + width) % 31, right = (margin * 3 + height) % 31,
                              bottom = 30 - margin;
                    SCOPED_TRACE(testing::Message()
                                 << sizeof(T) * channels << " bytes, border " << border << ", margins " << left << ' '
                                 << top << ' ' << right << ' ' << bottom);
                    TestImage<T> source(width, height, channels);
                    random.fill(source);
                    const Bordered pixel{source, border, value.data()};
                    // The position is given in the target, where the image begins at (left, top).
                    // Bordered counts from the image's own first pixel.
                    auto expected = [&](int x, int y, int c) { return pixel(x - left, y - top, c); };

                    const TestImage<T> apart(left + width + right, top + height + bottom, channels), inside = apart;
                    const qor::Image<const T> from{source.data(), source.step(), width, height, channels};
                    auto target = [](const TestImage<T>& image) {
                        return qor::Image<T>{image.data(), image.step(), image.width, image.height, channels};
                    };
                    qor::copyWithBorder(from, target(apart), left, top, Border(border), value.data());
                    ASSERT_TRUE(samePixels(apart, expected));

                    // Puts the image where it belongs inside the larger one, so that source and
                    // target of the next call overlap and only the margins are still to be filled.
                    for (int y = 0; y < height; ++y)
                        std::copy_n(source.row(y), width * channels, &inside.at(left, top + y));
                    const qor::Image<const T> inPlace{&inside.at(left, top), inside.step(), width, height, channels};
                    qor::copyWithBorder(inPlace, target(inside), left, top, Border(border), value.data());
                    ASSERT_TRUE(samePixels(inside, expected));
                }
}

// The pixels take 1, 2, 3, 4, 6, 8, 12 and 16 bytes, in this order, so each size is covered once.
TEST(Border, CopiesImagesWithMarginsOfAnySize)
{
    checkBorderedCopies<uint8_t, 1>();
    checkBorderedCopies<uint16_t, 1>();
    checkBorderedCopies<uint8_t, 3>();
    checkBorderedCopies<float, 1>();
    checkBorderedCopies<uint16_t, 3>();
    checkBorderedCopies<uint16_t, 4>();
    checkBorderedCopies<float, 3>();
    checkBorderedCopies<float, 4>();
}

// Rows four GiB apart in address space, of which only the pages in use take memory.
TEST(Border, ReachesRowsFarBeyond32Bits)
{
    // Cut to 32 bits this step would be 4096. That address is mapped as well and holds zero, so a
    // truncated offset gives a wrong pixel and not a crash.
    constexpr ptrdiff_t step = (ptrdiff_t(1) << 32) + 4096;
    void* memory = mmap(nullptr, 3 * step, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    ASSERT_NE(memory, MAP_FAILED);
    const qor::Image<uint8_t> far{static_cast<uint8_t*>(memory), step, 2, 3};
    for (int y = 0; y < 3; ++y) far.row(y)[0] = far.row(y)[1] = uint8_t(10 + y);
    uint8_t copy[4 * 5];
    const uint8_t value = 0;
    // Starts at the last row and steps backwards, so negative offsets beyond 32 bits are tested
    // too. The 2 by 3 image lies in a 4 by 5 target with one pixel of margin on each side.
    qor::copyWithBorder<uint8_t>({far.row(2), -step, 2, 3}, {copy, 4, 4, 5}, 1, 1, Border(qoriEdgeReplicate), &value);
    // The first column is all margin. From top to bottom it should read 12, 12, 11, 10, 10.
    for (int y = 0; y < 5; ++y) EXPECT_EQ(copy[4 * y], 12 - std::clamp(y - 1, 0, 2));
    munmap(memory, 3 * step);
}
