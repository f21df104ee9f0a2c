/*
 * Checks the FAST corner detector by working out its answers a second, slower way. Block asks for
 * a spec's size and initialises it there, and Search runs the detector over a region into outputs
 * of its own. Definition tries the arcs around each pixel with room for a circle and compares its
 * corners, scores and directions with a Search. One Definition covers a whole image and serves
 * several option words and regions, so the picture must be drawn first and then left alone.
 * Further tests cover the corner list, the sizes and the refusal of wrong settings and damaged
 * specs.
 */
#include "features/fast/spec.h"

#include "support/faults.h"
#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <functional>
#include <map>
#include <numbers>
#include <qorcv.h>

using namespace kit;
using qor::features::fast::Spec;

namespace {

using Picture = TestImage<uint8_t>;

// The words build on one another: scores include the circle bit, and suppression includes scores.
// The direction bit stands alone and has to be combined with one of them.
constexpr int32_t mapOnly = qoriFastNCircle, scored = mapOnly | qoriFastNScore, suppressed = scored | qoriFastNSuppress,
                  directed = qoriFastNOrientation;
constexpr int32_t optionWords[] = {mapOnly,           mapOnly | directed, scored,
                                   scored | directed, suppressed,         suppressed | directed};
// A negative number that no count or size can take, so an output still holding it was not written.
constexpr int untouched = -77;

struct Settings
{
    int radius = 3, arc = 9;
    int32_t options = scored;
    float threshold = 20;
    int bins = 36;
    QorPixelType type = qorPixel8u;
    int channels = 1;
};

std::ostream& operator<<(std::ostream& out, const Settings& s)
{
    return out << "radius " << s.radius << ", arc " << s.arc << ", options " << s.options << ", threshold "
               << s.threshold << ", bins " << s.bins;
}

QorResult getSize(QoriRegionSize size, const Settings& s, int32_t* bytes)
{
    return qoriFastNGetSize(size, s.radius, s.arc, s.bins, s.options, s.type, s.channels, bytes);
}
QorResult init(QoriRegionSize size, const Settings& s, void* block)
{
    return qoriFastNInit(size, s.radius, s.arc, s.bins, s.options, s.threshold, s.type, s.channels,
                         (QoriFastNSpec*)block);
}

// A spec in a block of the reported size.
struct Block : WorkBuffer
{
    // The base is built first, so the size query runs before the block exists, which is why bytes
    // is static. Only then is the spec initialised in place.
    Block(QoriRegionSize size, const Settings& settings, int offset = 1) : WorkBuffer(bytes(size, settings), offset)
    {
        EXPECT_EQ(init(size, settings, data()), qorResultOk);
    }
    static int32_t bytes(QoriRegionSize size, const Settings& settings)
    {
        int32_t bytes = 0;
        EXPECT_EQ(getSize(size, settings, &bytes), qorResultOk);
        return bytes;
    }
    QoriFastNSpec* spec() const { return (QoriFastNSpec*)data(); }
    // The first byte of a block holds the distance from its start to the Spec, which depends on
    // where the block lies: at offset 3 it is 5, at offset 0 it is 8.
    Spec& stored() const { return *(Spec*)(data() + *data()); }
};

// A search, with outputs for the part of the region that lies in the image.
struct Search
{
    Search(const Picture& src, const Settings& settings) : Search(src, settings, {0, 0, src.width, src.height}) {}
    // The outputs cover only the part of the region inside the image, and first is where that part
    // begins. The ends are added in 64 bits because a region may have a height of INT32_MAX, which
    // would overflow once y is added.
    Search(const Picture& src, const Settings& settings, QoriRegion region)
        : first{std::max(region.x, 0), std::max(region.y, 0)},
          map(std::min<int64_t>(int64_t(region.x) + region.width, src.width) - first.x,
              std::min<int64_t>(int64_t(region.y) + region.height, src.height) - first.y),
          scores(map.width, map.height, 1, {.gap = 5, .upsideDown = true})
    {
        // Shared by the searches of the whole run, so that blocks and buffers keep changing their
        // placement: the block takes offsets 0 to 7 in turn, and one buffer in three goes to
        // atPage.
        static int offset = 0;
        const Block block(src.size(), settings, ++offset % 8);
        int32_t bytes = 0;
        EXPECT_EQ(qoriFastNGetBufferSize(block.spec(), {region.width, region.height}, &bytes), qorResultOk);
        const WorkBuffer buffer(bytes, offset % 3 ? offset % 64 : WorkBuffer::atPage);
        // When no scores are asked for, searches alternate between a null pointer and a real
        // image. The first must be accepted, the second left as it was.
        uint8_t* const scoresOrNone = settings.options & qoriFastNScore || offset % 2 ? scores.data() : nullptr;
        // Lives until the constructor ends, so it covers the search but not the setting up before
        // it.
        const Traps traps;
        status = qoriFastN_8u_C1R(src.data(), src.step(), map.data(), map.step(), scoresOrNone, scores.step(), &count,
                                  {region.x, region.y}, {region.width, region.height}, block.spec(), buffer.data());
    }

    // The order of these members matters: the size of map is computed from first, and that of
    // scores from map.
    QoriPos first;
    Picture map, scores;
    int32_t count = untouched;
    QorResult status;
};

// ---- The definitions

// For each row from the centre outwards, how far the circle's pixels lie to the left and right. It is walked from
// straight below through the left side.
std::vector<QoriPos> circleOf(int radius)
{
    // For radius 3 the rows read: 3 to either side in the centre row and the next, 2 in the one
    // after, and 0 and 1 in the outermost. Mirrored up and down that makes 2 + 4 + 4 + 6 = 16
    // pixels. A radius without an entry makes rows.at throw.
    const std::map<int, std::vector<std::vector<int>>> rows = {
        {1, {{1}, {0, 1}}},
        {2, {{2}, {2}, {0, 1}}},
        {3, {{3}, {3}, {2}, {0, 1}}},
        {5, {{5}, {5}, {5}, {4}, {3}, {0, 1, 2}}},
        {7, {{7}, {7}, {7}, {6}, {6}, {5}, {3, 4}, {0, 1, 2}}},
        {9, {{9}, {9}, {9}, {9}, {8}, {8}, {7}, {6}, {4, 5}, {0, 1, 2, 3}}}};
    std::vector<QoriPos> points;
    for (int y = -radius; y <= radius; ++y)
        for (int x = -radius; x <= radius; ++x)
            if (std::ranges::count(rows.at(radius)[std::abs(y)], std::abs(x))) points.push_back({x, y});
    // y grows downwards, so straight below has angle 0, the left side runs up to pi, and the right
    // side, negative at first, is lifted by a full turn. For radius 3 this puts (0, 3) at index 0,
    // (-3, 0) at 4, (0, -3) at 8 and (3, 0) at 12.
    std::ranges::sort(points, {},
                      [](QoriPos p) { return std::atan2(-p.x, p.y) + (p.x > 0 ? 2 * std::numbers::pi : 0); });
    return points;
}

// kind is 0 for no corner, 0x40 where the arc is brighter than the centre and 0x80 where it is
// darker. These are the upper two bits of a map byte; the lower six have room for a direction.
struct Corner
{
    int kind = 0, score = 0;
};

// Tries every arc.
Corner cornerOf(const std::vector<int>& contrasts, const Settings& settings)
{
    Corner best;
    for (const int sign : {1, -1})
        for (size_t start = 0; start < contrasts.size(); ++start) {
            // Starts at the largest contrast two bytes can have. The loop below may stop at 0,
            // since such an arc cannot exceed a threshold that is not negative.
            int least = 255;
            for (int k = 0; k < settings.arc && least > 0; ++k)
                least = std::min(least, sign * contrasts[(start + k) % contrasts.size()]);
            // The score is the weakest contrast of the best arc, and it must be strictly above the
            // threshold. At 20.9 a contrast of 20 fails and 21 passes with score 21.
            if (least > settings.threshold && least > best.score) best = {sign > 0 ? 0x40 : 0x80, least};
        }
    return best;
}

// Weighs the contrasts by the sine and cosine of their place on the circle. The sums stay in float
// and in this order because rounding can decide the bin.
float directionOf(const std::vector<int>& d, const Settings& settings)
{
    float sines = 0, cosines = 0;
    if (settings.radius == 3 && settings.arc == 9) {
        // The cosines of 22.5, 45 and 67.5 degrees. By symmetry four of the 16 pixels share each
        // of them, so their contrasts are added first and multiplied once.
        const float c1 = 0.9238795f, c2 = 0.70710677f, c3 = 0.38268343f;
        auto group = [&](int a, int b, int c, int e) { return float(d[a] + d[b] - d[c] - d[e]); };
        cosines = std::fma(c1, group(1, 15, 7, 9), float(d[0] - d[8]));
        cosines = std::fma(c3, group(3, 13, 5, 11), std::fma(c2, group(2, 14, 6, 10), cosines));
        sines = std::fma(c2, group(2, 6, 10, 14), float(d[4] - d[12]));
        // The small term keeps the sines from being 0 when the contrasts cancel out. The angle is
        // then 0 instead of being left to chance.
        sines = std::fma(c3, group(1, 7, 9, 15), std::fma(c1, group(3, 5, 11, 13), sines)) + 1e-6f;
    } else {
        for (size_t k = 0; k < d.size(); ++k) {
            const double angle = float(k) * (6.2831855f / float(d.size()));
            sines += float(d[k] * std::sin(angle));
            cosines += float(d[k] * std::cos(angle));
        }
    }
    // The cosines are the first argument, so angle 0 points left, a quarter turn down, a half turn
    // right and three quarters up.
    const float angle = std::atan2(double(cosines), double(sines));
    return angle < 0 ? angle + 2 * std::numbers::pi : angle;
}

// The corners of a whole image, before suppression.
class Definition
{
public:
    // The options in the settings play no part in finding the corners. They are passed to expectIn
    // instead, so one Definition can answer for several option words.
    Definition(const Picture& src, const Settings& settings)
        : src(src), settings(settings), circle(circleOf(settings.radius))
    {
        // Centres closer to the edge than the radius have no full circle and keep the empty
        // corner. In an image too small for one circle the loops do not run.
        for (int y = settings.radius; y < src.height - settings.radius; ++y)
            for (int x = settings.radius; x < src.width - settings.radius; ++x)
                corners[(y + 1) * (src.width + 2) + x + 1] = cornerOf(contrasts(x, y), settings);
    }

    // Compares a search with the definition, moving its coordinates by the start of the clipped
    // region. The count is gathered while the map is compared, so that comparison has to come
    // first.
    void expectIn(const Search& search, int32_t options) const
    {
        auto expected = [&](int x, int y) { return kept(search.first.x + x, search.first.y + y, options); };
        int count = 0;
        EXPECT_TRUE(samePixels(search.map, [&](int x, int y, int) {
            const int kind = expected(x, y).kind;
            count += kind != 0;
            if (!kind || !(options & directed)) return kind;
            const float angle = directionOf(contrasts(search.first.x + x, search.first.y + y), settings);
            const float binScale = settings.bins * (std::numbers::inv_pi / 2);
            // The mask keeps the bin within six bits. With 64 bins an angle that rounds up to a
            // full turn would give 64 and spill into the kind; masked, it becomes 0.
            auto byteAt = [&](float a) { return kind | (int(a * binScale) & 63); };
            // With this circle, at the very end of a bin, the one beside it will do.
            const float leeway = settings.radius == 3 && settings.arc == 9 ? 2e-6f : 0;
            // Tries the bin just below the angle and falls back to the one just above. For the
            // other circles the leeway is 0 and both are the same.
            return search.map.at(x, y) == byteAt(angle - leeway) ? byteAt(angle - leeway) : byteAt(angle + leeway);
        }));
        EXPECT_EQ(search.count, count);
        // Without the score option the scores must still equal a freshly made image of the same
        // layout, which shows that nothing was written there.
        if (options & qoriFastNScore)
            EXPECT_TRUE(samePixels(search.scores, [&](int x, int y, int) { return expected(x, y).score; }));
        else
            EXPECT_TRUE(samePixels(search.scores,
                                   Picture(search.map.width, search.map.height, 1, {.gap = 5, .upsideDown = true})));
    }

private:
    std::vector<int> contrasts(int x, int y) const
    {
        std::vector<int> all;
        for (const QoriPos p : circle) all.push_back(src.at(x + p.x, y + p.y) - src.at(x, y));
        return all;
    }
    // One empty corner surrounds the image in this table, so x and y may run from -1 to the width
    // and height when neighbours are looked up.
    Corner at(int x, int y) const { return corners[(y + 1) * (src.width + 2) + x + 1]; }
    Corner kept(int x, int y, int32_t options) const
    {
        // A corner goes only if one of its eight neighbours scores strictly higher, so equal
        // neighbours both stay. Comparing it with itself, at i = 4, changes nothing. The
        // neighbours come from the whole image, even beyond the searched region.
        for (int i = 0; i < 9 && options & qoriFastNSuppress; ++i)
            if (at(x + i % 3 - 1, y + i / 3 - 1).score > at(x, y).score) return {};
        return at(x, y);
    }

    const Picture& src;
    const Settings settings;
    const std::vector<QoriPos> circle;
    // Sized from src, which is declared further up and therefore already set. The constructor then
    // fills in the inner part.
    std::vector<Corner> corners = std::vector<Corner>((src.width + 2) * (src.height + 2));
};

template<class Pixel>
void draw(const Picture& image, Pixel pixel)
{
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x) image.at(x, y) = uint8_t(pixel(x, y));
}

} // namespace

TEST(Fast, FindsWhatASearchOfEveryArcFinds)
{
    Random random(1);
    auto upTo = [&](int most) { return random.value(0, most); };
    // Some thresholds sit at the limits. At 254 only a full contrast of 255 passes, at 255 nothing
    // can, and 1e20 does not even fit an integer.
    const struct
    {
        float threshold;
        std::function<int(int, int)> pixel;
    } scenes[] = {
        {20, [&](int, int) { return upTo(255); }},
        {20.9f, [&](int, int) { return 100 + 20 * upTo(3) + upTo(1); }},         // contrasts at the threshold, and ties
        {0, [&](int, int) { return upTo(60) ? 7 : 6 + upTo(2); }},               // groups without a candidate
        {254, [&](int x, int) { return (x % 64 < 32) == !upTo(20) ? 255 : 0; }}, // long arcs of both kinds
        {255, [&](int, int) { return upTo(20) ? 255 : 0; }},
        {1e20f, [&](int, int) { return upTo(1); }}};

    for (const int radius : {1, 2, 3, 5, 7, 9}) {
        // The arcs tried go from the shortest one over half the circle to the full circle: 9, 10,
        // 13 and 16 for 16 pixels. The columns count the centres with room for a circle, from none
        // at all to either side of 32.
        const int length = int(circleOf(radius).size());
        for (const int arc : {length / 2 + 1, length / 2 + 2, length * 3 / 4 + 1, length})
            for (const int columns : {-1, 0, 1, 31, 32, 33, 100})
                for (const auto& scene : scenes) {
                    // The options are still the default here; they are set in the loop below,
                    // after the definition has been built.
                    Settings settings{radius, arc, 0, scene.threshold, upTo(1) ? 64 : 1 + upTo(63)};
                    const Picture src(columns + 2 * radius, 2 * radius + upTo(7), 1,
                                      {.gap = upTo(3), .upsideDown = !upTo(1)});
                    draw(src, scene.pixel);
                    const Definition definition(src, settings);
                    for (const int32_t options : optionWords) {
                        settings.options = options;
                        SCOPED_TRACE(testing::Message() << settings << ", " << src.width << "x" << src.height);
                        const Search search(src, settings);
                        EXPECT_EQ(search.status, qorResultOk);
                        definition.expectIn(search, options);
                        // Stops at the first failure, whose trace already names the settings.
                        if (HasFailure()) return;
                    }
                }
    }
}

TEST(Fast, ARegionHasTheCornersOfTheWholeImage)
{
    // Includes regions that touch the edges without crossing them, one too narrow for any circle
    // of radius 3 to fit inside it, and some reaching out on each side. Only crossing the edge
    // counts as clipped. The last overflows 32 bits when y and height are added.
    const struct
    {
        QoriRegion region;
        bool isClipped;
    } cases[] = {{{12, 11, 1, 1}, false},  {{10, 10, 30, 9}, false},     {{11, 12, 7, 5}, false},
                 {{0, 0, 2, 30}, false},   {{25, 25, 15, 5}, false},     {{3, 2, 33, 2}, false},
                 {{-2, 0, 10, 20}, true},  {{4, -5, 35, 17}, true},      {{20, 3, 90, 20}, true},
                 {{-1, -1, 99, 99}, true}, {{5, 5, 20, INT32_MAX}, true}};
    Random random(2);
    // For radius 9 a width of 40 leaves 22 centres in a row, a width of 90 leaves 72.
    for (const int width : {40, 90}) // the first has no room for 32 large circles
        for (Settings settings : {Settings{1, 5}, Settings{3, 9}, Settings{9, 27}}) {
            const Picture src(width, 30);
            random.fill(src);
            const Definition definition(src, settings);
            for (const auto& [region, isClipped] : cases)
                for (const int32_t options : {mapOnly | directed, suppressed | directed}) {
                    settings.options = options;
                    SCOPED_TRACE(testing::Message()
                                 << settings << ", at " << region.x << ", " << region.y << " of " << width);
                    const Search search(src, settings, region);
                    EXPECT_EQ(search.status, isClipped ? qorResultRegionClipped : qorResultOk);
                    definition.expectIn(search, options);
                }
        }
}

TEST(Fast, ARegionOutsideTheImageWritesNothing)
{
    const Picture src(20, 10);
    const Block block(src.size(), {});
    // The outputs and the work buffer have no bytes at all, so the search must return before it
    // touches them.
    const WorkBuffer nothing(0);
    // The regions are 8 by 8, so an offset of -8 ends just before the image and 20 starts just
    // behind it. The extreme offsets would wrap if their ends were computed in 32 bits.
    for (const QoriPos offset : {QoriPos{20, 0}, {0, 10}, {-8, 0}, {0, -8}, {INT32_MAX, 0}, {0, INT32_MIN}}) {
        int32_t count = untouched;
        EXPECT_EQ(qoriFastN_8u_C1R(src.data(), src.step(), nothing.data(), 8, nothing.data(), 8, &count, offset, {8, 8},
                                   block.spec(), nothing.data()),
                  qorResultRegionClipped);
        EXPECT_EQ(count, untouched);
    }
}

TEST(Fast, CirclesSpanMoreThan32BitsOfLongRows)
{
    // Rows lie more than 2^28 bytes apart, and a circle of radius 9 spans 18 of them, about 4.8
    // billion bytes, while 32 bits end at 4.3 billion.
    const Picture src(60, 20, 1, {.gap = 1 << 28});
    Random(3).fill(src);
    const Settings settings{9, 27, suppressed | directed, 5};
    Definition(src, settings).expectIn(Search(src, settings), settings.options);
}

TEST(Fast, ASquareHasFourCornersThatPointIntoIt)
{
    const Picture src(40, 40);
    draw(src, [](int x, int y) { return x >= 10 && x < 30 && y >= 10 && y < 30 ? 255 : 0; });
    const Search search(src, {.options = suppressed | directed});
    // Six pixels at each corner of the square. They all score 255, so suppression removes none of
    // them.
    EXPECT_EQ(search.count, 24);
    EXPECT_EQ(search.scores.at(10, 10), 255);
    // The dark part of the circle lies outside, so the direction points into the square, down and
    // to the right: 3/8 of a turn, and 36 * 3/8 = 13.5 falls into bin 13. The other corners follow
    // at 4.5, 22.5 and 31.5.
    EXPECT_EQ(search.map.at(10, 10), 0x80 | 13);
    EXPECT_EQ(search.map.at(29, 10), 0x80 | 4);
    EXPECT_EQ(search.map.at(10, 29), 0x80 | 22);
    EXPECT_EQ(search.map.at(29, 29), 0x80 | 31);
    EXPECT_EQ(Search(src, {.arc = 10}).count, 12);
}

TEST(Fast, RoundingDecidesTheDirectionOfADot)
{
    const Picture src(21, 21);
    draw(src, [](int x, int y) { return x == 10 && y == 10 ? 255 : 0; });
    // All contrasts around the dot are -255, so the exact sums would cancel. For radius 3 the
    // small term added to the sines gives bin 0; for the others the direction is that of the
    // rounding errors left over.
    for (const auto& [radius, arc, bin] : {std::tuple{3, 9, 0}, {1, 5, 22}, {5, 15, 25}}) {
        const Search search(src, {radius, arc, mapOnly | directed});
        EXPECT_EQ(search.count, 1);
        EXPECT_EQ(search.map.at(10, 10), 0x80 | bin);
    }
}

TEST(Fast, ListsCornersInScanOrderWhileThereIsRoom)
{
    Random random(4);
    for (int width = 1; width <= 135; ++width) {
        const Settings settings{.options = optionWords[width % 6], .bins = random.value(1, 64)};
        SCOPED_TRACE(testing::Message() << settings << ", width " << width);
        const bool hasBins = settings.options & directed, hasScores = settings.options & qoriFastNScore;
        const Block block({1, 1}, settings);
        // Values that a search refuses, put straight into the stored spec to show that listing
        // gets by without them.
        block.stored().srcSize = {0, 0}, block.stored().circleRadius = 4; // neither matters to a list
        const Picture map(width, 3, 1, {.upsideDown = width % 5 == 0}), scores(width, 3, 1, {.gap = 9});
        // About a third of the pixels get an arbitrary byte, including ones without a kind bit,
        // because the list takes any byte that is not 0.
        draw(map, [&](int, int) { return random.value(0, 2) ? 0 : random.value(1, 255); });
        random.fill(scores);

        std::vector<QoriFastNCorner> expected;
        for (int y = 0; y < map.height; ++y)
            for (int x = 0; x < width; ++x)
                if (const int byte = map.at(x, y))
                    expected.push_back({x, y, byte / 128, hasBins ? byte % 64 : -1,
                                        hasBins ? byte % 64 * (360.f / settings.bins) : -1,
                                        hasScores ? scores.at(x, y) : -1.f});

        const int all = int(expected.size());
        for (const int maxLen : {0, all / 2, all, all + 3}) {
            // Holds no more records than may be written, even when maxLen promises room for three
            // more.
            const WorkBuffer records(std::min(maxLen, all) * sizeof(QoriFastNCorner), 4);
            int32_t count = untouched;
            ASSERT_EQ(qoriFastN2DToVec_8u(map.data(), map.step(), hasScores ? scores.data() : nullptr, scores.step(),
                                          (QoriFastNCorner*)records.data(), map.size(), maxLen, &count, block.spec()),
                      qorResultOk);
            // The count tells how many corners there are, not how many were stored, so it stays
            // the same when maxLen is 0.
            EXPECT_EQ(count, all);
            EXPECT_TRUE(std::equal(records.data(), records.data() + records.size, (const uint8_t*)expected.data()));
        }
    }
}

TEST(Fast, ReportsItsSizes)
{
    // The sizes grow by 8 bytes for each pixel of the circle on top of 68: 16 pixels give 196, 52
    // give 484. The arc has no influence.
    for (const auto& [radius, arc, bytes] :
         {std::tuple{1, 5, 132}, {2, 12, 164}, {3, 16, 196}, {5, 15, 292}, {7, 40, 388}, {9, 27, 484}})
        EXPECT_EQ(Block::bytes({1, 1}, {radius, arc}), bytes);
    // The distance in the first byte makes up for the offset, so the spec ends up 8 bytes past the
    // unshifted start each time.
    for (int offset = 0; offset < 8; ++offset) EXPECT_EQ(*Block({1, 1}, {}, offset).data(), 8 - offset);

    // There is no spec behind this pointer. The size query may compare it with null but not read
    // from it.
    const WorkBuffer noSpec(0, WorkBuffer::atPage);
    const auto spec = (const QoriFastNSpec*)noSpec.data();
    // The sizes fit 636 + 6 * width: 642 for 1 and 4476 for 640. At 357913835 that is INT32_MAX -
    // 1, and one more column passes the limit, which must leave the output unwritten.
    for (const auto& [width, status, expected] : {std::tuple{1, qorResultOk, 642},
                                                  {640, qorResultOk, 4476},
                                                  {357913835, qorResultOk, INT32_MAX - 1},
                                                  {357913836, qorResultSizeOver32Bit, untouched},
                                                  {0, qorResultBadSize, untouched}}) {
        int32_t bytes = untouched;
        EXPECT_EQ(qoriFastNGetBufferSize(spec, {width, 9}, &bytes), status);
        EXPECT_EQ(bytes, expected);
    }
    int32_t bytes = 0;
    EXPECT_EQ(qoriFastNGetBufferSize(nullptr, {0, 0}, &bytes), qorResultNullPointer);
    EXPECT_EQ(qoriFastNGetBufferSize(spec, {0, 0}, nullptr), qorResultNullPointer);
}

TEST(Fast, RefusesWrongSettings)
{
    const WorkBuffer nothing(0);
    // One set of arguments serves both calls: out is the place for the size in the query and the
    // block in the initialisation.
    struct Arguments : Settings
    {
        QoriRegionSize size;
        uint8_t* out;
    };
    // The scores and directions are switched on so that the faults in the options and bins below
    // can show.
    const Arguments good{{.options = scored | directed}, {9, 9}, nothing.data()};
    std::vector<Fault<Arguments>> faults = {
        {qorResultNullPointer, [](auto& a) { a.out = nullptr; }},
        {qorResultBadSize, [](auto& a) { a.size.height = 0; }},
        {qorResultDataTypeUnsupported, [](auto& a) { a.type = qorPixel16u; }},
        {qorResultChannelCountUnsupported, [](auto& a) { a.channels = 3; }},
        {qorResultBadArgument, [](auto& a) { a.options &= ~qoriFastNCircle; }},
        {qorResultBadArgument, [](auto& a) { a.options |= 8; }},
        {qorResultBadArgument, [](auto& a) { a.options = mapOnly | directed | qoriFastNSuppress; }},
        {qorResultValueOutOfRange, [](auto& a) { a.bins = 0; }},
        {qorResultValueOutOfRange, [](auto& a) { a.bins = 65; }},
        {qorResultBadArgument, [](auto& a) { a.radius = 4; }},
        {qorResultBadArgument, [](auto& a) { a.radius = 0; }},
        {qorResultValueOutOfRange, [](auto& a) { a.arc = 8; }},
        {qorResultValueOutOfRange, [](auto& a) { a.arc = 17; }}};
    auto sizeQuery = [](const Arguments& a) { return getSize(a.size, a, (int32_t*)a.out); };
    expectFaults(good, sizeQuery, faults);

    // Only the initialisation takes a threshold, so these two faults are added after the size
    // query has been tested. They go behind the null pointer and the bad size.
    faults.insert(faults.begin() + 2, {{qorResultNegativeThreshold, [](auto& a) { a.threshold = -0.5f; }},
                                       {qorResultNegativeThreshold, [](auto& a) { a.threshold = NAN; }}});
    auto initialiser = [](const Arguments& a) { return init(a.size, a, a.out); };
    expectFaults(good, initialiser, faults);

    // Without the direction bit the number of bins is not checked, and a threshold of -0 does not
    // count as negative.
    const Block accepted({9, 9}, {.options = mapOnly, .threshold = -0.f, .bins = 1000});
}

TEST(Fast, RefusesWrongArgumentsAndDamagedSpecs)
{
    const WorkBuffer nothing(0, 0), block(132, WorkBuffer::atPage);
    struct Arguments
    {
        uint8_t *src, *map, *scores, *buffer, *records, *count, *block;
        Spec spec;
        uint8_t distance = 8;
        QoriRegionSize roi = {8, 8};
        int32_t maxLen = 0;

        // Writes the block anew before a call, with the distance in its first byte and the spec 8
        // bytes in, so damage from an earlier case does not linger. A null block is passed on as
        // null.
        const QoriFastNSpec* written() const
        {
            if (block) block[0] = distance, std::memcpy(block + 8, &spec, sizeof spec);
            return (const QoriFastNSpec*)block;
        }
    };
    uint8_t* const p = nothing.data();
    // The spec is copied out of a Block that exists only for this statement. Its options ask for
    // scores, which is why a null scores pointer counts as a fault in both lists below.
    const Arguments good{p, p, p, p, p, p, block.data(), Block({8, 8}, {.options = scored | directed}).stored()};

    auto search = [](const Arguments& a) {
        return qoriFastN_8u_C1R(a.src, 8, a.map, 8, a.scores, 8, (int32_t*)a.count, {0, 0}, a.roi, a.written(),
                                a.buffer);
    };
    expectFaults(good, search,
                 {{qorResultNullPointer, [](auto& a) { a.src = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.map = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.count = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.block = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.buffer = nullptr; }},
                  {qorResultBadSize, [](auto& a) { a.roi.height = 0; }},
                  {qorResultSpecMismatch, [](auto& a) { a.distance = 0; }},
                  {qorResultSpecMismatch, [](auto& a) { a.distance = 0xFF; }},
                  {qorResultSpecMismatch, [](auto& a) { ++a.spec.idWord; }},
                  {qorResultDataTypeUnsupported, [](auto& a) { a.spec.dataType = qorPixel16u; }},
                  {qorResultChannelCountUnsupported, [](auto& a) { a.spec.numChannels = 3; }},
                  {qorResultBadSize, [](auto& a) { a.spec.srcSize.width = 0; }},
                  {qorResultBadArgument, [](auto& a) { a.spec.options |= 8; }},
                  {qorResultValueOutOfRange, [](auto& a) { a.spec.orientationBins = 0; }},
                  {qorResultNullPointer, [](auto& a) { a.scores = nullptr; }},
                  {qorResultBadArgument, [](auto& a) { a.spec.circleRadius = 4; }},
                  {qorResultValueOutOfRange, [](auto& a) { a.spec.arcLength = 17; }}});

    // Listing reads the same damaged specs as the search, but the faults in the image size, the
    // radius and the arc are left out here, since a list does not depend on them.
    auto list = [](const Arguments& a) {
        return qoriFastN2DToVec_8u(a.map, 8, a.scores, 8, (QoriFastNCorner*)a.records, a.roi, a.maxLen,
                                   (int32_t*)a.count, a.written());
    };
    expectFaults(good, list,
                 {{qorResultNullPointer, [](auto& a) { a.map = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.records = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.count = nullptr; }},
                  {qorResultNullPointer, [](auto& a) { a.block = nullptr; }},
                  {qorResultBadSize, [](auto& a) { a.roi.width = 0; }},
                  {qorResultBadSize, [](auto& a) { a.maxLen = -1; }},
                  {qorResultSpecMismatch, [](auto& a) { a.distance = 0xFF; }},
                  {qorResultChannelCountUnsupported, [](auto& a) { a.spec.numChannels = 3; }},
                  {qorResultBadArgument, [](auto& a) { a.spec.options |= 8; }},
                  {qorResultValueOutOfRange, [](auto& a) { a.spec.orientationBins = 0; }},
                  {qorResultNullPointer, [](auto& a) { a.scores = nullptr; }}});
}
