/*
 * Checks the library's inpainting against a slow reference that works out each masked pixel from
 * the definition. The reference fills pixels in order of distance and lets each filled pixel feed
 * the later ones. The library is asked for its sizes, prepares a state from mask and distances,
 * and then runs that state on pictures. expectPlainFill brings the two together over many masks,
 * distance maps and radii, while other tests hold the library to worked numbers, sizes and error
 * codes. Results must agree exactly, so the reference's order of float operations matters.
 */
#include <qorcv/distance.h>

#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <cfloat>

using namespace kit;

using Picture = TestImage<uint8_t>;

// ---- The definition: one channel, pixel by pixel, with every gradient taken afresh

class PlainFill
{
public:
    // The constructor does the whole fill and writes into picture, so a temporary object is
    // enough. Three channels take three objects, each starting again from the full mask.
    PlainFill(const Picture& picture, int channel, const Picture& mask, const TestImage<float>& distances, float radius,
              int flag)
        : picture(picture), pending(mask), distances(distances), channel(channel), flag(flag), radius(radius)
    {
        // Sorting the tuples puts the smallest distance first and breaks ties by row, then column.
        // Equal distances are thus filled in reading order.
        std::vector<std::tuple<float, int, int>> order;
        for (int y = 0; y < mask.height; ++y)
            for (int x = 0; x < mask.width; ++x)
                if (mask.at(x, y)) order.emplace_back(std::max(distance(x, y), 0.0f), y, x);
        std::sort(order.begin(), order.end());
        for (const auto& [_, y, x] : order) {
            picture.at(x, y, channel) = filling(x, y);
            // The pixel stays pending until its value is stored. isKnown is therefore false for
            // the centre of the window during filling, which keeps a length of 0 out of the
            // divisions in weight.
            pending.at(x, y) = 0;
        }
    }

private:
    bool isInside(int x, int y) const { return x >= 0 && y >= 0 && x < picture.width && y < picture.height; }
    bool isKnown(int x, int y) const { return isInside(x, y) && !pending.at(x, y); }
    int value(int x, int y) const { return picture.at(x, y, channel); }
    // NaN would break the strict order that std::sort needs, and two infinities could subtract to
    // NaN in slope. A difference of two finite values can still overflow to infinity, which the
    // clamp in slope takes.
    float distance(int x, int y) const
    {
        return std::isnan(distances.at(x, y)) ? 0 : std::clamp(distances.at(x, y), -FLT_MAX, FLT_MAX);
    }

    // Both along the axis (u, v).
    int gradient(int x, int y, int u, int v) const
    {
        // A neighbour that is pending or outside is replaced by the pixel itself, so that side
        // adds no difference. For 10, 20, 40 with both sides known, flag 0 gives 2 * 30 = 60 and
        // flag 1 gives 20 + 10 = 30. With only the 40 known they give 20 and 40.
        const bool before = isKnown(x - u, y - v), behind = isKnown(x + u, y + v);
        const int b = value(x, y), a = before ? value(x - u, y - v) : b, c = behind ? value(x + u, y + v) : b;
        if (before && behind) return flag == 0 ? 2 * (c - a) : abs(c - b) + abs(b - a);
        return flag == 0 ? c - a : 2 * abs(c - a);
    }
    int slope(int x, int y, int u, int v) const
    {
        const int before = isInside(x - u, y - v), behind = isInside(x + u, y + v);
        const float rise = distance(x + behind * u, y + behind * v) - distance(x - before * u, y - before * v);
        // The unit is 1/4096 per pixel. A rise of 2 across two pixels gives 2 * 4096 / 2 = 4096,
        // and 8 or more per pixel ends at 32767. The clamp must precede the conversion, since
        // infinity has no int value.
        return int(std::clamp(rise * 4096 / (before && behind ? 2 : 1), -32768.0f, 32767.0f));
    }

    float weight(int x, int y, int dx, int dy, bool isClipped) const
    {
        const float d2 = dx * dx + dy * dy, s = std::sqrt(d2);
        if (flag == 0) {
            const int product = slope(x, y, 1, 0) * -dx + slope(x, y, 0, 1) * -dy;
            // On flat distances, or across the slope, a neighbour would weigh exactly 0. The tiny
            // value keeps the sum of weights above 0, so that s / w is still a mean.
            const float dot = product ? float(product) : 2.5e-25f;
            const float e = 0x1p-12f / (1 + std::abs(distance(x + dx, y + dy) - distance(x, y)));
            // Both forms are one formula, but they round differently, and the library is compared
            // to the last bit.
            return std::abs((isClipped ? e / (s * d2) : e * (1 / (d2 * s))) * dot);
        }
        const int h = gradient(x + dx, y + dy, 1, 0), v = gradient(x + dx, y + dy, 0, 1);
        // Neighbours reached along an edge weigh most: at dx = 1, dy = 0 with h = 0 and v = 60, c
        // is 60 and c / sqrt(g) is 1. If g is 0, c is 0 too, so testing c also prevents 0 / 0.
        const float c = abs(-dy * h + dx * v), g = h * h + v * v;
        if (isClipped) return (c ? c / std::sqrt(d2 * g) : 1e-6f) * (1 / std::fma(d2, d2, 1.0f));
        return (c ? c / std::sqrt(g) : 1e-6f) * (1 / (s * std::fma(d2, d2, 1.0f)));
    }

    uint8_t filling(int x, int y) const
    {
        std::vector<int> beside;
        for (const auto& [u, v] : {QoriPos{0, -1}, {-1, 0}, {1, 0}, {0, 1}})
            if (isKnown(x + u, y + v)) beside.push_back(value(x + u, y + v));

        // The window drops the fraction of the radius. An infinite radius has no int value, but
        // with an empty mask no pixel is filled and this is not reached.
        const int r = int(radius);
        const bool isClipped = !isInside(x - r, y - r) || !isInside(x + r, y + r);
        float w = beside.empty() ? 0 : 1e-30f, s = 0, a = 0, b = 0;
        for (int dy = -r; dy <= r; ++dy)
            for (int dx = -r; dx <= r; ++dx) {
                // A whole window uses the full radius, a clipped one the truncated radius. Radius
                // 1.5 gives 2.25, which admits the corners at squared length 2, but 1 in a clipped
                // window, which drops them.
                if (!isKnown(x + dx, y + dy) || dx * dx + dy * dy > (isClipped ? r * r : radius * radius)) continue;
                const float share = weight(x, y, dx, dy, isClipped);
                w += share;
                s += share * value(x + dx, y + dy);
                a += share * (gradient(x + dx, y + dy, 1, 0) * dx);
                b += share * (gradient(x + dx, y + dy, 0, 1) * dy);
            }
        // Sums this weak are left to the pixels beside. A clipped window adds each of them with
        // weight 1 to what it has; a whole one discards the weighted values in s but keeps their
        // weights in w. Without a known pixel beside, s and w stay as they are.
        if (w < 1e-4f) {
            a = b = 0;
            if (isClipped) {
                for (const int one : beside) w += 1, s += one;
            } else if (!beside.empty()) {
                s = 0, w += 255 * int(beside.size());
                for (const int one : beside) s += 255 * one;
            }
        }
        if (w == 0) return 0;
        if (flag == 1) return uint8_t(s / w + 0.5f);
        const double length = float(std::sqrt(double(a) * a + double(b) * b));
        // The gradient term lies between about -1.41 and 1.41. For a = 3, b = 4 and a mean of 100
        // the sum is 1.4 + 0.5 + 100 = 101.9, cut to 101. The 1e-20 makes the term 0 when a and b
        // are both 0.
        return std::clamp(int((a + b) / (length + 1e-20) + 0.5 + s / w), 0, 255);
    }

    // The & belongs to picture alone, which is the caller's and receives the result. pending is a
    // copy of the mask that empties as the fill goes on.
    const Picture &picture, pending;
    const TestImage<float>& distances;
    const int channel, flag;
    const float radius;
};

// ---- The library

struct Sizes
{
    int32_t state = -1, buffer = -1;
    bool operator==(const Sizes&) const = default;
};

static Sizes sizesFor(const Picture& mask, float radius, int flag, int channels)
{
    Sizes sizes;
    EXPECT_EQ(
        qoriInpaintGetSize(mask.data(), mask.step(), mask.size(), radius, flag, channels, &sizes.state, &sizes.buffer),
        0);
    return sizes;
}

// Mask and distances are copies, which are gone before the first run. No floating-point exception may get out.
class Inpainter
{
public:
    Inpainter(const Picture mask, const TestImage<float> distances, float radius, int flag, int channels = 1)
        : sizes(sizesFor(mask, radius, flag, channels)),
          block(sizes.state, mask.width % 2 ? WorkBuffer::atPage : mask.height % 64), buffer(sizes.buffer)
    {
        const Traps traps;
        const auto initialise = channels == 1 ? qoriInpaintInit_8u_C1R : qoriInpaintInit_8u_C3R;
        EXPECT_EQ(initialise(&state, distances.data(), distances.step(), mask.data(), mask.step(), mask.size(), radius,
                             flag, block.data(), scratch()),
                  0);
        // The state is expected at the very start of its block. The test of faults relies on this
        // when it casts a block to a state.
        EXPECT_EQ((void*)state, block.data());
    }

    void mend(const Picture& src, const Picture& dst) const
    {
        const Traps traps;
        const auto run = src.channels == 1 ? qoriInpaint_8u_C1R : qoriInpaint_8u_C3R;
        EXPECT_EQ(run(src.data(), src.step(), dst.data(), dst.step(), src.size(), state, scratch()), 0);
    }

private:
    uint8_t* scratch() const { return sizes.buffer ? buffer.data() : nullptr; }

    // Members are initialised in the order of declaration, and block and buffer take their lengths
    // from sizes, so sizes has to stay first.
    const Sizes sizes;
    const WorkBuffer block, buffer;
    QoriInpaintState* state = nullptr;
};

// The formula runs once per channel in reading order, so a random one gives each channel its own
// values. Conversion to bytes wraps: 1162 becomes 138.
template<class T = uint8_t, class Formula>
static TestImage<T> drawn(QoriRegionSize size, Formula formula, int channels = 1)
{
    const TestImage<T> image(size.width, size.height, channels);
    for (int y = 0; y < size.height; ++y)
        for (int x = 0; x < size.width; ++x)
            for (int c = 0; c < channels; ++c) image.at(x, y, c) = T(formula(x, y));
    return image;
}

static TestImage<float> marched(const Picture& mask, float band = 0)
{
    int32_t size = 0;
    qoriFastMarchingGetBufferSize_8u32f_C1R(mask.size(), &size);
    const TestImage<float> map(mask.width, mask.height);
    qoriFastMarching_8u32f_C1R(mask.data(), mask.step(), map.data(), map.step(), mask.size(), WorkBuffer(size).data(),
                               band);
    return map;
}

static TestImage<float> allAlike(const Picture& mask)
{
    return drawn<float>(mask.size(), [&](int x, int y) { return mask.at(x, y) != 0; });
}

// One state serves two pictures: noise, and in place one with ramps and flat parts.
static void expectPlainFill(const Picture& mask, const TestImage<float>& distances, float radius, Random& random)
{
    for (const int flag : {0, 1})
        for (const int channels : {1, 3}) {
            SCOPED_TRACE(testing::Message() << "radius " << radius << ", flag " << flag << ", channels " << channels);
            const Inpainter inpainter(mask, distances, radius, flag, channels);
            auto check = [&](const Picture& src, const Picture& dst) {
                // The copy has to be taken before mend, which overwrites src when both are one
                // picture.
                const Picture expected = src;
                for (int c = 0; c < channels; ++c) PlainFill(expected, c, mask, distances, radius, flag);
                inpainter.mend(src, dst);
                EXPECT_TRUE(samePixels(dst, expected));
            };
            const Picture noise(mask.width, mask.height, channels, {.gap = 8});
            random.fill(noise);
            check(noise, Picture(mask.width, mask.height, channels));

            // Before the clamp the values run from -150 to 450, which makes the flat parts: in the
            // top row x = 0 gives 0, x = 10 gives 80 or 81, and x = 20 gives 255.
            auto ramps = [&](int x, int y) {
                return std::clamp((x * 23 + y * 9) % 600 - 150 + random.value(0, 1), 0, 255);
            };
            const Picture smooth = drawn(mask.size(), ramps, channels);
            check(smooth, smooth);
        }
}

enum Shape { dust, blob, bars, shapes };

static Picture damage(QoriRegionSize size, int shape, Random& random)
{
    const int cx = random.value(0, size.width - 1), cy = random.value(0, size.height - 1), n = random.value(2, 12);
    return drawn(size, [&](int x, int y) {
        // dust masks about one pixel in n, blob a disc of radius n, and bars a column three pixels
        // wide with a thin line that climbs one row every n columns. Masked pixels get varied
        // values, since any nonzero one counts.
        const bool isMasked = shape == dust   ? random.value(1, n) == 1
                              : shape == blob ? (x - cx) * (x - cx) + (y - cy) * (y - cy) < n * n
                                              : abs(x - cx) < 2 || abs(y - cy + x / n) < 1;
        return isMasked ? random.value(1, 255) : 0;
    });
}

TEST(Inpaint, EqualsThePlainFill)
{
    Random random(1);
    for (const QoriRegionSize size :
         {QoriRegionSize{1, 1}, {2, 1}, {1, 9}, {3, 3}, {8, 7}, {17, 12}, {33, 21}, {70, 26}})
        for (int shape = 0; shape < shapes; ++shape)
            for (const float radius : {1.0f, 1.5f, 2.5f, 3.0f, 9.0f}) {
                SCOPED_TRACE(testing::Message() << "shape " << shape);
                const Picture mask = damage(size, shape, random);
                const int map = random.value(0, 2);
                expectPlainFill(mask, map == 2 ? allAlike(mask) : marched(mask, 4 * map), radius, random);
            }
}

// Most tiles are far from the mask, and the pixels lie at every distance from the edges of the near ones.
TEST(Inpaint, FindsLonePixelsInALargeBox)
{
    Random random(2);
    const Picture mask = drawn({300, 220}, [](int x, int y) { return y % 13 == 6 && (x + 7 * y) % 149 == 0; });
    for (const float radius : {1, 2, 5}) expectPlainFill(mask, marched(mask, 4), radius, random);
}

// Around each masked pixel, opposite neighbours weigh the same and add up to 255. The true mean is 127.5 and the
// weighted gradients cancel, so that the last bits decide. In three rows the windows are clipped.
TEST(Inpaint, RoundsLikeThePlainFill)
{
    Random random(7);
    for (const int height : {7, 3})
        for (const int flag : {0, 1}) {
            // Each tile of seven columns has one masked pixel at its centre. Radius 2.5 reaches
            // two columns and the gradients one more, so no tile sees into the next.
            const Picture mask = drawn({7 * 200, height}, [=](int x, int y) { return x % 7 == 3 && y == height / 2; });
            const Picture picture(mask.width, height);
            const TestImage<float> distances(mask.width, height);
            for (int y = 0; y < height; ++y)
                for (int x = 0; x < mask.width; ++x) {
                    // The opposite point lies within the same tile: x = 9 gives 11. Each pair is
                    // visited twice, and the second visit sets both again, so the sums still hold.
                    const int oppositeX = x / 7 * 7 + 6 - x % 7, oppositeY = height - 1 - y;
                    picture.at(oppositeX, oppositeY) = 255 - (picture.at(x, y) = random.value(0, 255));
                    distances.at(oppositeX, oppositeY) =
                        -(distances.at(x, y) = mask.at(x, y) ? 0 : random.value<float>(-2, 2));
                }
            const Picture expected = picture;
            PlainFill(expected, 0, mask, distances, 2.5f, flag);
            Inpainter(mask, distances, 2.5f, flag).mend(picture, picture);
            EXPECT_TRUE(samePixels(picture, expected)) << "flag " << flag;
        }
}

TEST(Inpaint, TakesAnyDistances)
{
    Random random(3);
    const Picture mask = damage({40, 30}, dust, random),
                  hole = drawn({30, 30}, [](int x, int y) { return x > 8 && y > 8; });
    const float odd[] = {0, -0.0f, -3, NAN, INFINITY, -INFINITY, FLT_MAX, 1e-40f, 1, 2.5f};
    const auto wild =
        drawn<float>(mask.size(), [&](int, int) { return odd[random.value<int>(0, std::size(odd) - 1)]; });
    expectPlainFill(mask, wild, 2, random);

    const auto map = marched(hole);
    // Slopes are clamped from 8 per pixel on, so after the factor of 1000 a rise of 0.008 already
    // reaches the limit.
    expectPlainFill(hole, drawn<float>(hole.size(), [&](int x, int y) { return 1000 * map.at(x, y); }), 3, random);
    expectPlainFill(hole, drawn<float>(hole.size(), [&](int, int) { return random.value<float>(0, 9); }), 2, random);
}

// These leave the least room in their blocks.
TEST(Inpaint, FullestStatesStayInTheirBlocks)
{
    Random random(4);
    for (const QoriRegionSize size :
         {QoriRegionSize{1, 999}, {9, 99}, {17, 1}, {999, 1}, {1024, 1}, {64, 3}, {64, 40}}) {
        const Picture mask = drawn(size, [](int x, int y) { return x + y > 0; });
        expectPlainFill(mask, marched(mask), 1, random);
    }
}

TEST(Inpaint, WorkedExamples)
{
    // The zeros are masked and filled in line order, as their distances are equal. With flag 0 the
    // first sees only the 20, with a gradient term of -1, and 20 - 1 + 0.5 is cut to 19. The
    // second weighs that 19 with 0.5 and the 50 with 0.25, and 29.33 + 1 + 0.5 is cut to 30. With
    // flag 1 the weights stay below 1e-4, so the pixels beside decide: 20, then (20 + 50) / 2 =
    // 35.
    const uint8_t line[] = {10, 20, 0, 0, 50, 60, 70}, fromLine[2][2] = {{19, 30}, {20, 35}};
    const std::vector<int> fromPattern[] = {{122, 105, 117, 119, 134, 121, 93}, {109, 138, 127, 110, 138, 121, 85}};
    for (const int flag : {0, 1}) {
        for (const QoriRegionSize size : {QoriRegionSize{7, 1}, {1, 7}}) {
            const Picture picture = drawn(size, [&](int x, int y) { return line[x + y]; });
            const Picture mask = drawn(size, [&](int x, int y) { return !line[x + y]; });
            Inpainter(mask, allAlike(mask), 1, flag).mend(picture, picture);
            EXPECT_TRUE(samePixels(
                picture, [&](int x, int y, int) { return line[x + y] ? line[x + y] : fromLine[flag][x + y - 2]; }));
        }

        const Picture picture = drawn({9, 7}, [](int x, int y) { return 7 * x * x + 31 * y + 11 * x * y; });
        const Picture mask =
            drawn({9, 7}, [](int x, int y) { return (x == 8 && y == 0) || (abs(x - 4) < 2 && y / 2 == 1); });
        Inpainter(mask, marched(mask), 2.5f, flag).mend(picture, picture);
        std::vector<int> filled;
        for (int i = 0; i < 9 * 7; ++i)
            if (mask.at(i % 9, i / 9)) filled.push_back(picture.at(i % 9, i / 9));
        EXPECT_EQ(filled, fromPattern[flag]);
    }
}

TEST(Inpaint, FlatStaysFlatWhereNoPixelBesideIsKnown)
{
    auto expectAll = [](int result, const Picture& mask, const TestImage<float>& distances, int flag) {
        const Picture picture = drawn(mask.size(), [](int, int) { return 200; });
        Inpainter(mask, distances, 2, flag).mend(picture, picture);
        EXPECT_TRUE(samePixels(picture, [=](int, int, int) { return result; }));
    };
    auto chessboard = [](int x, int y) { return std::max(abs(x - 4), abs(y - 4)); };
    // Mask and distances come from one function, which is 0 at the centre, so just that pixel is
    // known. The first pixel filled is 3, 3, which touches it only diagonally.
    expectAll(200, drawn({9, 9}, chessboard), drawn<float>({9, 9}, chessboard), 1);
    const Picture corner = drawn({9, 9}, [](int x, int y) { return x < 2 && y < 2; });
    // At 0, 0 the distances are flat, so the weights come from the 2.5e-25 in the definition. They
    // are tiny but not 0, and their mean is still 200.
    expectAll(200, corner, allAlike(corner), 0);
    const Picture everything = drawn({9, 9}, [](int, int) { return 1; });
    for (const int flag : {0, 1}) expectAll(0, everything, allAlike(everything), flag);
}

// The weights add up to 6e-5, and the four pixels beside have the mean 0.5. A whole window keeps its weights but
// forgets the bright corners, and ends just below that; a clipped one keeps both, and ends above.
TEST(Inpaint, WeakWeightsStillDecideATie)
{
    const uint8_t pixels[3][3] = {{255, 0, 255}, {0, 99, 1}, {255, 1, 255}};
    // The left value makes the slope 2^-11 * 4096 / 2 = 1, the smallest above 0, and the 13
    // divides the weights by about 14.
    const float map[3][3] = {{0, 0, 0}, {-0x1p-11f, 13, 0}, {0, 0, 0}};
    const Picture mask = drawn({3, 3}, [](int x, int y) { return x == 1 && y == 1; });
    const auto distances = drawn<float>({3, 3}, [&](int x, int y) { return map[y][x]; });
    // Radius 1.5 fits and 2 is clipped, but both take in the corners. The whole window gets 510 /
    // 1020.00006 + 0.5, just under 1, which is cut to 0. The clipped one gets about 2.006 /
    // 4.00006 + 0.5, which is cut to 1.
    for (const auto& [radius, expected] : {std::pair{1.5f, 0}, {2.0f, 1}}) {
        const Picture picture = drawn({3, 3}, [&](int x, int y) { return pixels[y][x]; });
        Inpainter(mask, distances, radius, 0).mend(picture, picture);
        EXPECT_EQ(picture.at(1, 1), expected) << "radius " << radius;
    }
}

TEST(Inpaint, AnEmptyMaskOnlyCopies)
{
    Random random(5);
    const Picture mask = drawn({70, 3}, [](int, int) { return 0; });
    // With nothing masked, no buffer is needed and even an infinite radius is accepted.
    EXPECT_EQ(sizesFor(mask, INFINITY, 0, 3), (Sizes{192, 0}));
    expectPlainFill(mask, allAlike(mask), INFINITY, random);
}

TEST(Inpaint, ReportsSizes)
{
    const Picture mask = drawn({640, 480}, [](int x, int y) { return x >= 310 && x < 330 && y >= 235 && y < 245; });
    // Flag 0 takes 2304 bytes more than flag 1 with one channel and with three. A change to the
    // layout of the state shows up in these numbers.
    EXPECT_EQ(sizesFor(mask, 3, 0, 1), (Sizes{13056, 1009}));
    EXPECT_EQ(sizesFor(mask, 3, 1, 1), (Sizes{10752, 1009}));
    EXPECT_EQ(sizesFor(mask, 3.9f, 0, 3), (Sizes{17664, 1009}));
    EXPECT_EQ(sizesFor(mask, 3, 1, 3), (Sizes{15360, 1009}));
}

TEST(Inpaint, RefusesFaultsInOrder)
{
    static const uint8_t mask[12] = {0, 1}, zeros[12] = {};
    static const float map[4] = {0, 1};
    static struct Outputs
    {
        uint8_t block[4096], buffer[1024], dst[12];
        int32_t size;
        QoriInpaintState* state;
        bool operator==(const Outputs&) const = default;
    } out;
    struct Arguments
    {
        const uint8_t* input = mask;
        const float* distances = map;
        // step belongs to input, which is the mask or, in run, the picture; otherStep belongs to
        // the distances or to dst. 6 is two pixels of three bytes and 8 is two floats, so 5 is too
        // short for either use.
        int32_t step = 6, otherStep = 8, flag = 0, channels = 3, *stateSize = &out.size, *bufferSize = &out.size;
        QoriRegionSize roi{2, 2};
        float radius = 1;
        uint8_t *block = out.block, *buffer = out.buffer, *dst = out.dst;
        QoriInpaintState** state = &out.state;
    };
    const Fault<Arguments> noInput{qorResultNullPointer, [](auto& a) { a.input = nullptr; }};
    const Fault<Arguments> noBlock{qorResultNullPointer, [](auto& a) { a.block = nullptr; }};
    const Fault<Arguments> noBuffer{qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }};
    const Fault<Arguments> empty{qorResultBadSize, [](auto& a) { a.roi.height = 0; }};
    const Fault<Arguments> shortStep{qorResultStepTooSmall, [](auto& a) { a.step = 1; }};
    const Fault<Arguments> shortOtherStep{qorResultStepTooSmall, [](auto& a) { a.otherStep = 5; }};
    const Fault<Arguments> smallRadius{qorResultBadArgument, [](auto& a) { a.radius = 0.99f; }};
    const Fault<Arguments> noRadius{qorResultBadArgument, [](auto& a) { a.radius = NAN; }};
    const Fault<Arguments> badFlag{qorResultBadArgument, [](auto& a) { a.flag = 2; }};
    const Fault<Arguments> largeRadius{qorResultSizeOver32Bit, [](auto& a) { a.radius = 4400; }};
    const Fault<Arguments> endlessRadius{qorResultSizeOver32Bit, [](auto& a) { a.radius = INFINITY; }};

    auto getSize = [](const Arguments& a) {
        return qoriInpaintGetSize(a.input, a.step, a.roi, a.radius, a.flag, a.channels, a.stateSize, a.bufferSize);
    };
    // The order of each list matters: here a short step comes before an empty region, while the
    // initialiser has them the other way round.
    expectFaults<Arguments>({}, getSize,
                            {noInput,
                             shortStep,
                             empty,
                             {qorResultNullPointer, [](auto& a) { a.stateSize = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.bufferSize = nullptr; }},
                             smallRadius,
                             noRadius,
                             badFlag,
                             {qorResultChannelsUnsupported, [](auto& a) { a.channels = 2; }},
                             largeRadius,
                             endlessRadius});

    auto initialise = [](const Arguments& a) {
        return qoriInpaintInit_8u_C3R(a.state, a.distances, a.otherStep, a.input, a.step, a.roi, a.radius, a.flag,
                                      a.block, a.buffer);
    };
    expectFaults<Arguments>({}, initialise,
                            {noInput,
                             empty,
                             shortStep,
                             {qorResultNullPointer, [](auto& a) { a.state = nullptr; }},
                             {qorResultNullPointer, [](auto& a) { a.distances = nullptr; }},
                             shortOtherStep,
                             {qorResultStepMisaligned, [](auto& a) { a.otherStep = 9; }},
                             noBlock,
                             noBuffer,
                             smallRadius,
                             noRadius,
                             badFlag,
                             largeRadius,
                             endlessRadius});
    // Without masked pixels a null buffer is no fault, while the block, the radius and the flag
    // are still checked.
    expectFaults<Arguments>({.input = zeros, .buffer = nullptr}, initialise,
                            {noBlock, smallRadius, badFlag}); // an empty mask
    EXPECT_TRUE(out == Outputs{});

    ASSERT_EQ(initialise({}), qorResultOk);
    const Outputs initialised = out;
    static uint8_t blockForGray[4096];
    QoriInpaintState* forGray;
    ASSERT_EQ(qoriInpaintInit_8u_C1R(&forGray, map, 8, mask, 6, {2, 2}, 1, 0, blockForGray, blockForGray), qorResultOk);
    auto run = [](const Arguments& a) {
        return qoriInpaint_8u_C3R(a.input, a.step, a.dst, a.otherStep, a.roi, (QoriInpaintState*)a.block, a.buffer);
    };
    // The state is bound to the region it was made for: a width of 1 would fit both images and is
    // still refused.
    expectFaults<Arguments>({}, run,
                            {noInput,
                             {qorResultNullPointer, [](auto& a) { a.dst = nullptr; }},
                             noBlock,
                             empty,
                             {qorResultBadSize, [](auto& a) { a.roi.width = 1; }},
                             {qorResultStepTooSmall, [](auto& a) { a.step = 5; }},
                             shortOtherStep,
                             noBuffer,
                             {qorResultSpecMismatch, [](auto& a) { a.block = blockForGray; }}});
    EXPECT_TRUE(out == initialised);
}

TEST(Inpaint, ReachesRowsBeyondTwoGigabytes)
{
    Random random(6);
    // The masked pixels lie in rows 3 and 4. With a gap of 2^30 bytes, row 2 already begins past
    // what a signed 32-bit offset can hold.
    const Picture mask = drawn({5, 5}, [](int x, int y) { return x == 2 && y > 2; }), near(5, 5);
    const Picture far(5, 5, 1, {.gap = 1 << 30});
    random.fill(near);
    const Inpainter inpainter(mask, marched(mask), 1, 0);
    // The run in place must come second, since it overwrites the source of the first.
    inpainter.mend(near, far);
    inpainter.mend(near, near);
    EXPECT_TRUE(samePixels(far, near));
}
