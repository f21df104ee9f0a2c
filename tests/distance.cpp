/*
 * Checks the distance transforms and the fast marching sweeps against slow reference computations
 * and a few hand-picked values. Most tests scatter zeros over an image, work out the expected map
 * by a plain search over the pixels and then ask the library for the same map. The float
 * references repeat one fixed order of additions and sweeps, because another order rounds
 * differently and the maps are compared pixel by pixel. The last tests pin down the buffer sizes
 * and which of several wrong arguments is reported.
 */
#include <qorcv/distance.h>

#include "support/memory.h"
#include "support/pixels.h"
#include "support/traps.h"

using namespace kit;

// A mask of 3x3 pixels has two weights, one of 5x5 three.
template<class Metric>
using Weights = std::vector<Metric>;

// Marks a pixel that no way has reached. At 2^61 it lies above the sums these tests can build,
// less than 2^31 times 1000 pixels, and a 32-bit weight can still be added without overflowing 64
// bits.
static const int64_t none = int64_t(1) << 61;

// The least total weight from a zero to each pixel, by steps that stay inside the region.
static std::vector<int64_t> shortestWays(const TestImage<uint8_t>& source, const Weights<int32_t>& weights)
{
    const int width = source.width, height = source.height;
    std::vector<int64_t> distances;
    // Zeros start at 0 and the region as unreached. With positive weights only region pixels can
    // fall.
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) distances.push_back(source.at(x, y) ? none : 0);
    // Repeats whole passes until one lowers nothing, so the result does not depend on the scan
    // order. Positive weights make it end.
    for (bool fell = true; fell;) {
        fell = false;
        for (int i = 0; i < width * height; ++i)
            for (int dy = -2; dy <= 2; ++dy)
                for (int dx = -2; dx <= 2; ++dx) {
                    // The squared length of a step tells its kind: 1 is an edge step, 2 a
                    // diagonal, 5 a knight's move. The other lengths, 0, 4 and 8, get index 3,
                    // which the size test below drops for both masks.
                    const int kind = dx * dx + dy * dy, x = i % width + dx, y = i / width + dy;
                    const size_t weight = kind == 1 ? 0 : kind == 2 ? 1 : kind == 5 ? 2 : 3;
                    if (weight >= weights.size() || x < 0 || x >= width || y < 0 || y >= height) continue;
                    // An unreached neighbour gives none plus a positive weight, which is not below
                    // none, so unreached pixels cannot lower one another.
                    const int64_t way = distances[y * width + x] + weights[weight];
                    if (way < distances[i]) {
                        distances[i] = way;
                        fell = true;
                    }
                }
    }
    return distances;
}

// The pixel type of the map picks the pair of functions, and the number of weights picks the mask:
// two for 3x3, otherwise 5x5. The weights go over as a bare pointer, so callers must pass exactly
// two or three.
template<class T, class Metric>
static TestImage<T> chamferMap(const TestImage<uint8_t>& src, const Weights<Metric>& weights)
{
    const TestImage<T> map(src.width, src.height);
    auto run = [&](auto transform3x3, auto transform5x5) {
        const auto transform = weights.size() == 2 ? transform3x3 : transform5x5;
        EXPECT_EQ(transform(src.data(), src.step(), map.data(), map.step(), map.size(), weights.data()), 0);
    };
    // These branches must be resolved at compile time: the float functions take float weights and
    // the others int32_t, so a plain if would have to compile calls with the wrong pointer type.
    if constexpr (sizeof(T) == 1) run(qoriDistanceTransform_3x3_8u_C1R, qoriDistanceTransform_5x5_8u_C1R);
    else if constexpr (sizeof(T) == 2) run(qoriDistanceTransform_3x3_8u16u_C1R, qoriDistanceTransform_5x5_8u16u_C1R);
    else run(qoriDistanceTransform_3x3_8u32f_C1R, qoriDistanceTransform_5x5_8u32f_C1R);
    return map;
}

// A zero in about every `every` pixels, none for 0.
static void scatterZeros(const TestImage<uint8_t>& image, Random& random, int every)
{
    // With 0 the test on `every` fails first and no pixel becomes zero; with 1 they all do. The
    // others take values from 1 to 255, since the amount of a non-zero byte must not matter.
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x)
            image.at(x, y) = every && random.value(1, every) == 1 ? 0 : random.value<uint8_t>(1, 255);
}

// The reference is worked out before the library runs, because the in-place call at the end
// overwrites the source. That call has to stay last.
static void checkChamfer(const TestImage<uint8_t>& source, const Weights<int32_t>& weights)
{
    SCOPED_TRACE(testing::Message() << source.width << "x" << source.height << ", weights "
                                    << testing::PrintToString(weights));
    const auto distances = shortestWays(source, weights);
    auto expect = [&](const auto& map, auto farthest) {
        ASSERT_TRUE(samePixels(map, [&](int x, int y, int) {
            const int64_t distance = distances[y * map.width + x];
            // Ways too long for the pixel type are expected to saturate: a distance of 300 becomes
            // 255 in 8 bits but stays 300 in 16. For float the smaller limit is none, so there
            // only unreached pixels give the farthest value.
            return distance < std::min<double>(none, farthest) ? decltype(farthest)(distance) : farthest;
        }));
    };
    expect(chamferMap<uint8_t>(source, weights), uint8_t(255));
    expect(chamferMap<uint16_t>(source, weights), uint16_t(65535));
    // With fewer than 1000 pixels, sums of such weights stay under 2^24, up to which a float holds
    // whole numbers exactly. Larger weights would round and no longer match the integer reference.
    if (*std::max_element(weights.begin(), weights.end()) < 1000) // whole floats are exact
        expect(chamferMap<float>(source, Weights<float>(weights.begin(), weights.end())),
               std::numeric_limits<float>::max());

    const auto inPlace = weights.size() == 2 ? qoriDistanceTransform_3x3_8u_C1IR : qoriDistanceTransform_5x5_8u_C1IR;
    ASSERT_EQ(inPlace(source.data(), source.step(), source.size(), weights.data()), 0);
    expect(source, uint8_t(255));
}

TEST(Chamfer, FindsTheShortestWayInsideTheRegion)
{
    Random random(1);
    for (int i = 0; i < 3000 && !HasFailure(); ++i) {
        // The mask alternates with i % 2 and the density of zeros with i % 3, so the six
        // combinations all occur. At one zero in 400, many of these images of at most 400 pixels
        // have none at all.
        Weights<int32_t> weights(2 + i % 2);
        for (int32_t& weight : weights) weight = random.value(1, 40);
        const TestImage<uint8_t> source(random.value(1, 20), random.value(1, 20));
        scatterZeros(source, random, std::array{5, 50, 400}[i % 3]);
        checkChamfer(source, weights);
    }
    // The list favours awkward ratios and sizes. In {3, 7} a diagonal costs more than two edge
    // steps, in {9, 5} less than one, and in {12, 27, 3} a knight's move is the cheapest. 259 is
    // past 8 bits at the first step, and 2^30 added twice no longer fits an int32_t.
    const int32_t most = INT32_MAX;
    for (const Weights<int32_t>& weights : {Weights<int32_t>{2, 3},
                                            {5, 7, 11},
                                            {3, 7},
                                            {9, 5},
                                            {12, 27, 3},
                                            {259, 300},
                                            {256, 300, 520},
                                            {most, most},
                                            {most, most, most},
                                            {1 << 30, 5},
                                            {(1 << 30) + 5, 7, most},
                                            {most, most, 9}})
        for (int width = 33; width <= 105 && !HasFailure(); width += 9) {
            // The height follows from the width and lies between 3 and 7 rows: 60 gives 3, 69
            // gives 7.
            const TestImage<uint8_t> source(width, 3 + width % 5);
            scatterZeros(source, random, 100);
            checkChamfer(source, weights);
        }
}

// Float distances in the order in which they are added up: pixel by pixel, but on the way down in groups of four.
static std::vector<float> floatWays(const TestImage<uint8_t>& source, const Weights<float>& weights)
{
    const int width = source.width, height = source.height;
    // A diagonal is capped at two edge steps, which reach the same pixel.
    const float a = weights[0], b = std::min(weights[1], a + a), farthest = std::numeric_limits<float>::max();
    // Counts the step kinds that matter. With {0.1, 0.3} the cap makes b equal to a + a, a
    // diagonal gains nothing, and only edge steps are left.
    const int kinds = weights.size() == 3 ? 3 : b < a + a ? 2 : 1;
    // steps[n] is the cost of n edge steps with the brackets that fix the rounding: four steps are
    // the sum of two pairs, not four additions in a row. twoSteps moves two columns along a row,
    // by two edges or by two diagonals.
    const float steps[] = {0, a, a + a, a + (a + a), (a + a) + (a + a)}, twoSteps = 2 * std::min(a, b);
    std::vector<float> map(width * height, farthest);
    // The first pass runs from the top left, the second from the bottom right. Offsets are
    // multiplied by way, so a negative one means an already visited pixel in both passes.
    for (const int way : {1, -1})
        for (int i = 0; i < width * height; ++i) {
            const int p = way > 0 ? i : width * height - 1 - i, x = p % width, y = p / width;
            float& pixel = map[p];
            auto at = [&](int dx, int dy) {
                const int column = x + way * dx, row = y + way * dy;
                // Outside the image the farthest float is returned. Adding one of these small
                // weights to it rounds back to the same value, so unreached pixels keep it
                // exactly.
                return column < 0 || column >= width || row < 0 || row >= height ? farthest : map[row * width + column];
            };
            // The parameter hides the outer way: here it is a candidate distance, not the
            // direction of the pass.
            auto lower = [&](float way) { pixel = std::min(pixel, way); };
            if (way > 0 && !source.at(x, y)) pixel = 0;
            lower(at(0, -1) + a);
            for (const int side : {-1, 1}) {
                if (kinds > 1) lower(at(side, -1) + b);
                // The two knight's moves on one side share a weight, so the nearer neighbour is
                // chosen first and the weight added once.
                if (kinds > 2) lower(std::min(at(2 * side, -1), at(side, -2)) + weights[2]);
            }
            const bool isBottom = kinds == 2 && height > 1 && y == height - 1;
            // In the bottom row a pixel also looks two columns back. On the way up this is the
            // first row visited, with no row before it to lead a pair of diagonals through, so the
            // step is needed there when b < a.
            if (isBottom && (way > 0 || b < a)) lower(at(-2, 0) + twoSteps);
            const int before = x % 4 + 1; // steps from the pixel before the group
            // Groups of four start at column 4 and must leave kinds - 1 columns free on the right.
            // For x = 6, before is 3 and the group ends at 6 - 3 + 4 = 7. The top rows, the first
            // four columns and the rest on the right go pixel by pixel.
            if (way > 0 && !isBottom && y >= std::max(kinds - 1, 1) && x >= 4 && x - before + 4 < width - (kinds - 1)) {
                lower(at(-before, 0) + steps[before]);
                // Inside its own group a pixel looks only for zeros, i steps back. It does not
                // read distances just lowered there, which would add up in another order.
                for (int i = 1; i < before; ++i)
                    if (!source.at(x - i, y)) lower(steps[i]);
            } else {
                lower(at(-1, 0) + a);
            }
        }
    return map;
}

TEST(Chamfer, AddsFloatsInTheirOrder)
{
    Random random(2);
    for (int i = 0; i < 2000; ++i) {
        // The factor from 0.5 to 2.2 makes diagonals cheaper than one edge step, dearer than two,
        // or in between, so one and two step kinds both occur.
        const float a = random.value(0.1f, 1.0f), b = a * random.value(0.5f, 2.2f);
        Weights<float> weights{a, b};
        if (i % 2) weights = {a, a * 1.4f, a * 2.2f};
        // Remainders 0 and 1 are taken so that both masks get large images.
        const bool isLarge = i % 50 < 2; // enough for eight rows to be under way at once
        const TestImage<uint8_t> source(random.value(4, 60) + 170 * isLarge, random.value(4, 12) + 12 * isLarge);
        scatterZeros(source, random, std::array{5, 50, 400}[i % 3]);
        const auto expected = floatWays(source, weights);
        ASSERT_TRUE(samePixels(chamferMap<float>(source, weights), [&](int x, int y, int) {
            return expected[y * source.width + x];
        })) << testing::PrintToString(weights);
    }
}

TEST(Chamfer, GivesTheseFloats)
{
    auto distance = [](int width, int height, QoriPos zero, QoriPos pixel, const Weights<float>& weights) {
        const TestImage<uint8_t> source(width, height);
        for (int y = 0; y < height; ++y) std::fill_n(source.row(y), width, 1);
        source.at(zero.x, zero.y) = 0;
        return chamferMap<float>(source, weights).at(pixel.x, pixel.y);
    };
    // Column 3 of row 1 is at 0.4, and the group of columns 4 to 7 adds (a + a) + (a + a) = 0.4 to
    // it in one go. Adding 0.1 eight times gives the other value.
    EXPECT_EQ(distance(12, 3, {0, 0}, {7, 1}, {0.1f, 0.3f}), 0.800000012f); // not 0.800000072
    // One knight's move to (3, 3) costs 0.22, then two edge steps are added as one 0.2.
    EXPECT_EQ(distance(12, 4, {1, 2}, {5, 3}, {0.1f, 0.14f, 0.22f}), 0.420000017f);
    // Two knight's moves would cost 1.2 and four 2.4, so the single diagonal of 2 wins.
    EXPECT_EQ(distance(4, 4, {0, 0}, {1, 1}, {3, 2, 0.6f}), 2.0f); // a knight would have to leave the image
}

TEST(Chamfer, KnowsTheUsualWeights)
{
    int32_t integers[3] = {};
    EXPECT_EQ(qoriGetDistanceTransformMask_32s(5, qoriNormL2, integers), 0);
    EXPECT_TRUE(sameValues(integers, std::array{5, 7, 11}));
    // A 3x3 mask fills two values only. The 11 is left from the call before and shows that the
    // third was not written; the floats below repeat this with 2.1969.
    EXPECT_EQ(qoriGetDistanceTransformMask_32s(3, qoriNormL1, integers), 0);
    EXPECT_TRUE(sameValues(integers, std::array{1, 2, 11}));

    float floats[3] = {};
    EXPECT_EQ(qoriGetDistanceTransformMask(52, floats), 0);
    EXPECT_TRUE(sameValues(floats, std::array{1.0f, 1.4f, 2.1969f}));
    EXPECT_EQ(qoriGetDistanceTransformMask_32f(3, qoriNormL2, floats), 0);
    EXPECT_TRUE(sameValues(floats, std::array{0.955f, 1.3693f, 2.1969f}));

    // The calls carry several faults at once to fix the order: the pointer first, then the mask
    // size, then the norm.
    EXPECT_EQ(qoriGetDistanceTransformMask_32f(4, 3, nullptr), qorResultNullPointer);
    EXPECT_EQ(qoriGetDistanceTransformMask_32f(4, 3, floats), qorResultBadSize);
    EXPECT_EQ(qoriGetDistanceTransformMask_32f(5, 3, floats), qorResultBadArgument);
    // Here the type is judged before the pointer, so a null pointer does not change the answer.
    for (const int32_t type : {33, 53, -31})
        EXPECT_EQ(qoriGetDistanceTransformMask(type, nullptr), qorResultBadArgument);
    EXPECT_EQ(qoriGetDistanceTransformMask(-30, floats), qorResultBadSize);
}

static void checkEuclidean(const TestImage<uint8_t>& source)
{
    int32_t size = 0;
    ASSERT_EQ(qoriTrueDistanceTransformGetBufferSize_8u32f_C1R(source.size(), &size), 0);
    // The buffer has just the reported size, and its placement changes with the parity of the
    // width.
    const WorkBuffer buffer(size, source.width % 2 ? 1 : WorkBuffer::atPage);
    const TestImage<float> map(source.width, source.height);
    ASSERT_EQ(qoriTrueDistanceTransform_8u32f_C1R(source.data(), source.step(), map.data(), map.step(), map.size(),
                                                  buffer.data()),
              0);
    std::vector<QoriPos> zeros;
    for (int y = 0; y < source.height; ++y)
        for (int x = 0; x < source.width; ++x)
            if (!source.at(x, y)) zeros.push_back({x, y});
    ASSERT_TRUE(samePixels(map, [&](int x, int y, int) {
        // Without a zero in the image the square stays at the largest float, so its root is
        // expected everywhere.
        float square = std::numeric_limits<float>::max();
        // The squares are summed in 64 bits and rounded to float once: 69999 squared is about 4.9
        // billion, too much for 32 bits.
        for (const auto [u, v] : zeros)
            square = std::min(square, float(int64_t(x - u) * (x - u) + int64_t(y - v) * (y - v)));
        return std::sqrt(square);
    }));
}

TEST(Euclidean, FindsTheNearestZero)
{
    Random random(3);
    for (int i = 0; i < 1000 && !HasFailure(); ++i) {
        const TestImage<uint8_t> source(random.value(1, 40), random.value(1, 40));
        scatterZeros(source, random, std::array{0, 2, 30, 400, 1000}[i % 5]);
        checkEuclidean(source);
    }
    // These images are longer than 65535 in one direction, so a 16-bit coordinate would not do.
    // Zeros are rare to keep the pairwise reference affordable.
    for (const auto [width, height] : {QoriRegionSize{70000, 2}, {1, 70000}}) {
        const TestImage<uint8_t> source(width, height);
        scatterZeros(source, random, 30000);
        // Guarantees one zero, whatever the random draw gave.
        source.at(0, 0) = 0;
        checkEuclidean(source);
    }
}

static TestImage<float> marchingMap(const TestImage<uint8_t>& mask, float radius)
{
    int32_t size = 0;
    EXPECT_EQ(qoriFastMarchingGetBufferSize_8u32f_C1R(mask.size(), &size), 0);
    const WorkBuffer buffer(size, mask.width % 2 ? 1 : WorkBuffer::atPage);
    const TestImage<float> map(mask.width, mask.height);
    EXPECT_EQ(
        qoriFastMarching_8u32f_C1R(mask.data(), mask.step(), map.data(), map.step(), map.size(), buffer.data(), radius),
        0);
    return map;
}

// The same sweeps, with every pixel of every row looked at, one by one.
class PlainMarch
{
public:
    // Region pixels start at 1e30 and the others at 0. Row 0 is swept alone first, then passes
    // alternate between going down with the row above as neighbour and going up with the row
    // below. At least three passes run, and then as many as still change something.
    PlainMarch(const TestImage<uint8_t>& mask, float radius) : mask(mask), radius(radius)
    {
        for (int i = 0; i < mask.width * mask.height; ++i)
            map.push_back(mask.at(i % mask.width, i / mask.width) ? 1e30f : 0);
        // The first corner gets a smaller start than the rest, so in an image without zeros finite
        // values spread from it.
        if (mask.at(0, 0)) map[0] = 999999;
        sweepRow(0, 0);
        bool changed = true;
        for (int pass = 0; pass < 3 || changed; ++pass) {
            changed = false;
            for (int i = 1; i < mask.height; ++i)
                if (pass % 2 ? sweepRow(mask.height - 1 - i, 1) : sweepRow(i, -1)) changed = true;
        }
    }
    float at(int x, int y) const { return map[y * mask.width + x]; }

private:
    bool sweepRow(int y, int behind)
    {
        bool changed = false;
        // The |= keeps improve running for each pixel; a short-circuiting || would stop after the
        // first change.
        for (int x = 0; x < mask.width; ++x) changed |= improve(x, y, behind, -1);
        for (int x = mask.width - 2; x >= 0; --x) changed |= improve(x, y, behind, 1);
        return changed;
    }

    // Offers a pixel the distance that follows from its vertical and horizontal neighbour. behind
    // is 0 in the first sweep, where no other row counts, and beside is -1 or 1 against the
    // direction of the sweep.
    bool improve(int x, int y, int behind, int beside)
    {
        float& pixel = map[y * mask.width + x];
        const float before = pixel;
        std::vector<float> neighbours; // one or two
        if (behind) neighbours.push_back(at(x, y + behind));
        if (x + beside >= 0) neighbours.push_back(at(x + beside, y));
        if (mask.at(x, y)) {
            // Distances outside the region are negative. They count as 0 here, so the region grows
            // from its border.
            for (float& v : neighbours) v = std::max(v, 0.0f);
            if (const float found = next(neighbours); found < pixel) pixel = found;
        } else if (radius != 0) {
            if (std::any_of(neighbours.begin(), neighbours.end(), [](float v) { return v > 0; })) {
                // A tiny negative value marks a pixel right at the border: it acts as distance 0
                // but differs from the 0 of a pixel not reached yet.
                pixel = -1e-10f;
            } else {
                // Neighbours still at 0 have no distance to pass on. If none is left, next gives
                // infinity, which no finite radius admits.
                std::erase(neighbours, 0.0f);
                for (float& v : neighbours) v = -v;
                const float found = next(neighbours);
                // Takes the first distance found or a smaller one, up to the radius. With a radius
                // of NaN the comparison fails, so only the border pixels change.
                if ((pixel == 0 || found < -pixel) && found <= radius + 1e-5f) pixel = -found;
            }
        }
        return pixel != before;
    }

    // When the neighbours differ by less than 1, this is the larger solution t of (t - a)^2 + (t -
    // b)^2 = 1; otherwise one step from the nearer. Two neighbours at 1 give (2 + sqrt(2)) / 2 =
    // 1.7071068.
    static float next(const std::vector<float>& v)
    {
        // Happens at the first pixel of the first row, which has neither neighbour yet; infinity
        // leaves it as it is.
        if (v.empty()) return INFINITY;
        if (v.size() == 1 || std::abs(v[0] - v[1]) >= 1) return *std::min_element(v.begin(), v.end()) + 1;
        const float apart = v[0] - v[1];
        return 0.5f * ((v[0] + v[1]) + std::sqrt(std::fma(-apart, apart, 2.0f)));
    }

    // Only a reference is kept, so the mask must outlive this object.
    const TestImage<uint8_t>& mask;
    const float radius;
    std::vector<float> map;
};

TEST(FastMarching, SweepsUntilNothingChanges)
{
    Random random(4);
    for (int i = 0; i < 1500; ++i) {
        const TestImage<uint8_t> mask(random.value(1, 50), random.value(1, 20));
        scatterZeros(mask, random, std::array{0, 1, 2, 30, 400}[i % 5]);
        if (i % 2) // blobs
            for (int y = 0; y < mask.height; ++y)
                for (int x = 0; x < mask.width; ++x)
                    mask.at(x, y) = std::sin(x * 0.01 * (i % 31)) + std::cos(y * 0.01 * (i % 53)) > 0.8;
        // Both zeros and NaN are included because the outside is skipped for a radius equal to 0,
        // and NaN is not equal to it. The blobs above meet only the radii at odd places.
        const float radius = std::array{0.0f, -0.0f, 1.5f, 6.0f, 100.0f, NAN}[i % 6];
        const PlainMarch expected(mask, radius);
        ASSERT_TRUE(samePixels(marchingMap(mask, radius), [&](int x, int y, int) { return expected.at(x, y); }))
            << "radius " << radius;
    }
}

TEST(FastMarching, GrowsByOneAcrossTheFront)
{
    const TestImage<uint8_t> square(5, 5);
    for (int y = 0; y < 5; ++y) std::fill_n(square.row(y), 5, 1);
    square.at(2, 2) = 0;
    const auto map = marchingMap(square, 0);
    // The pixel beside the corner lies between 2 and 1.7071 and gets 2.5453. The corner has two
    // such neighbours and adds sqrt(2) / 2, which gives 3.2524.
    const float corner = 3.252436f, diagonal = 1.7071068f;
    EXPECT_TRUE(sameValues(std::span(map.row(2), 5), std::array{2.0f, 1.0f, 0.0f, 1.0f, 2.0f}));
    EXPECT_FLOAT_EQ(map.at(1, 1), diagonal);
    EXPECT_FLOAT_EQ(map.at(4, 0), corner);

    const TestImage<uint8_t> line(12, 1);
    // Columns 4 to 6 are the region. Column 3 is the border, 2 and 1 follow at -1 and -2, and
    // column 0 would be at 3, beyond the radius of 2.5, so it stays 0.
    for (int x = 0; x < 12; ++x) line.at(x, 0) = 4 <= x && x < 7;
    EXPECT_TRUE(sameValues(std::span(marchingMap(line, 2.5f).data(), 12),
                           std::array<float, 12>{0, -2, -1, -1e-10f, 1, 2, 1, -1e-10f, -1, -2, 0, 0}));
}

TEST(Distance, RaisesNoExceptionOfItsOwn)
{
    Random random(5);
    for (const int size : {8, 40}) {
        const TestImage<uint8_t> source(size, size);
        scatterZeros(source, random, 50);
        // Created after the source is filled and alive until the end of the round, so it spans the
        // calls below.
        const Traps traps;
        for (const Weights<float>& weights : {Weights<float>{1, 2}, {1, 1.4f}, {1, 1.4f, 2.2f}, {3, 2, 0.6f}})
            chamferMap<float>(source, weights);
        for (const float radius : {0, 3}) marchingMap(source, radius);
    }
}

TEST(Distance, ReportsBufferSizes)
{
    int32_t size = 0;
    EXPECT_EQ(qoriTrueDistanceTransformGetBufferSize_8u32f_C1R({640, 480}, &size), 0);
    EXPECT_EQ(size, 46804);
    EXPECT_EQ(qoriFastMarchingGetBufferSize_8u32f_C1R({640, 480}, &size), 0);
    EXPECT_EQ(size, 331570);
    for (const auto query :
         {qoriTrueDistanceTransformGetBufferSize_8u32f_C1R, qoriFastMarchingGetBufferSize_8u32f_C1R}) {
        EXPECT_EQ(query({INT32_MAX, INT32_MAX}, &size), qorResultSizeOver32Bit);
        EXPECT_EQ(query({1, 0}, &size), qorResultBadSize);
        // The null pointer outranks the bad size given with it.
        EXPECT_EQ(query({1, 0}, nullptr), qorResultNullPointer);
    }
}

TEST(Distance, ChecksItsArgumentsInOrder)
{
    const uint8_t source[8] = {};
    uint8_t buffer[2000];
    float map[8];
    // The 3x3 call meets the 0 in second place and the 5x5 call the NaN in third, so both are
    // refused once the other arguments are right.
    const float nothing[] = {1, 0, 1}, weights[] = {1, 1, NAN};
    struct Case
    {
        const uint8_t* source;
        QoriRegionSize size;
        int32_t sourceStep, step;
        QorResult status;
    };
    // Most rows hold more than one fault, and the status names the one found first. Four floats
    // need 16 bytes: 15 is too small, 17 is large enough but no multiple of 4. 2^30 floats need
    // 2^32 bytes, which would wrap to 0 in 32 bits, so a step of 0 must still be too small.
    for (const auto& [from, size, sourceStep, step, status] :
         {Case{nullptr, {0, 2}, 1, 1, qorResultNullPointer},
          {source, {0, 2}, 1, 1, qorResultBadSize},
          {source, {4, 0}, 1, 1, qorResultBadSize},
          {source, {4, 2}, 3, 17, qorResultStepTooSmall},
          {source, {4, 2}, 4, 15, qorResultStepTooSmall},
          {source, {4, 2}, 4, 17, qorResultStepMisaligned},
          {source, {1 << 30, 2}, 1 << 30, 0, qorResultStepTooSmall},
          {source, {4, 2}, 4, 16, 0}}) {
        // A status of 0 means that the shared arguments are good. The wrong weights, and the
        // negative radius below, then come to light, which shows that they are checked last.
        EXPECT_EQ(qoriDistanceTransform_3x3_8u32f_C1R(from, sourceStep, map, step, size, nothing),
                  status ? status : qorResultMetricBelowOne);
        EXPECT_EQ(qoriDistanceTransform_5x5_8u32f_C1R(from, sourceStep, map, step, size, weights),
                  status ? status : qorResultMetricBelowOne);
        EXPECT_EQ(qoriTrueDistanceTransform_8u32f_C1R(from, sourceStep, map, step, size, buffer), status);
        EXPECT_EQ(qoriFastMarching_8u32f_C1R(from, sourceStep, map, step, size, buffer, -1),
                  status ? status : qorResultBadArgument);
    }
    EXPECT_EQ(qoriTrueDistanceTransform_8u32f_C1R(source, 4, map, 16, {4, 2}, nullptr), qorResultNullPointer);
}
