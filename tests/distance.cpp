#include <qorcv/distance.h>

#include "support/memory.h"
#include "support/pixels.h"

using namespace kit;

// A mask of 3x3 pixels has two weights, one of 5x5 three.
template<class Metric>
using Weights = std::vector<Metric>;

static const int64_t none = INT64_MAX / 2;

// The least total weight from a zero to each pixel, by steps that stay inside the region.
static std::vector<int64_t> shortestWays(const TestImage<uint8_t>& source, const Weights<int32_t>& weights)
{
    const int width = source.width, height = source.height;
    std::vector<int64_t> distances;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) distances.push_back(source.at(x, y) ? none : 0);
    for (bool fell = true; fell;) {
        fell = false;
        for (int i = 0; i < width * height; ++i)
            for (int dy = -2; dy <= 2; ++dy)
                for (int dx = -2; dx <= 2; ++dx) {
                    const int kind = dx * dx + dy * dy, x = i % width + dx, y = i / width + dy;
                    const size_t weight = kind == 1 ? 0 : kind == 2 ? 1 : kind == 5 ? 2 : 3;
                    if (weight >= weights.size() || x < 0 || x >= width || y < 0 || y >= height) continue;
                    const int64_t way = distances[y * width + x] + weights[weight];
                    if (way < distances[i]) {
                        distances[i] = way;
                        fell = true;
                    }
                }
    }
    return distances;
}

static QorResult transform(const TestImage<uint8_t>& src, const TestImage<uint8_t>& dst,
                           const Weights<int32_t>& weights)
{
    const auto run = weights.size() == 2 ? qoriDistanceTransform_3x3_8u_C1R : qoriDistanceTransform_5x5_8u_C1R;
    return run(src.data(), src.step(), dst.data(), dst.step(), src.size(), weights.data());
}
static QorResult transform(const TestImage<uint8_t>& src, const TestImage<uint16_t>& dst,
                           const Weights<int32_t>& weights)
{
    const auto run = weights.size() == 2 ? qoriDistanceTransform_3x3_8u16u_C1R : qoriDistanceTransform_5x5_8u16u_C1R;
    return run(src.data(), src.step(), dst.data(), dst.step(), src.size(), weights.data());
}
static QorResult transform(const TestImage<uint8_t>& src, const TestImage<float>& dst, const Weights<float>& weights)
{
    const auto run = weights.size() == 2 ? qoriDistanceTransform_3x3_8u32f_C1R : qoriDistanceTransform_5x5_8u32f_C1R;
    return run(src.data(), src.step(), dst.data(), dst.step(), src.size(), weights.data());
}
static QorResult transformInPlace(const TestImage<uint8_t>& image, const Weights<int32_t>& weights)
{
    const auto run = weights.size() == 2 ? qoriDistanceTransform_3x3_8u_C1IR : qoriDistanceTransform_5x5_8u_C1IR;
    return run(image.data(), image.step(), image.size(), weights.data());
}

// A zero in about every `every` pixels, none for 0.
static void scatterZeros(const TestImage<uint8_t>& image, Random& random, int every)
{
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x)
            image.at(x, y) = every && random.value(1, every) == 1 ? 0 : random.value<uint8_t>(1, 255);
}

static void checkChamfer(const TestImage<uint8_t>& source, const Weights<int32_t>& weights)
{
    SCOPED_TRACE(testing::Message() << source.width << "x" << source.height << ", weights "
                                    << testing::PrintToString(weights));
    const auto distances = shortestWays(source, weights);
    auto expect = [&](const auto& map, auto farthest) {
        return samePixels(map, [&](int x, int y, int) {
            const int64_t distance = distances[y * map.width + x];
            return distance < std::min<double>(none, farthest) ? decltype(farthest)(distance) : farthest;
        });
    };
    const TestImage<uint8_t> bytes(source.width, source.height);
    ASSERT_EQ(transform(source, bytes, weights), 0);
    ASSERT_TRUE(expect(bytes, uint8_t(255)));
    const TestImage<uint16_t> words(source.width, source.height);
    ASSERT_EQ(transform(source, words, weights), 0);
    ASSERT_TRUE(expect(words, uint16_t(65535)));
    const TestImage<float> floats(source.width, source.height);
    ASSERT_EQ(transform(source, floats, Weights<float>(weights.begin(), weights.end())), 0);
    ASSERT_TRUE(expect(floats, std::numeric_limits<float>::max()));
    const TestImage<uint8_t> inPlace = source;
    ASSERT_EQ(transformInPlace(inPlace, weights), 0);
    ASSERT_TRUE(samePixels(inPlace, bytes));
}

TEST(Chamfer, FindsTheShortestWayInsideTheRegion)
{
    Random random(1);
    for (int i = 0; i < 3000; ++i) {
        Weights<int32_t> weights(2 + i % 2);
        for (int32_t& weight : weights) weight = random.value(1, 40);
        const TestImage<uint8_t> source(random.value(1, 20), random.value(1, 20));
        scatterZeros(source, random, std::array{5, 50, 400}[i % 3]);
        checkChamfer(source, weights);
        if (HasFatalFailure()) return;
    }
}

// Float distances in the order in which they are added up: pixel by pixel, but on the way down in groups of four.
static std::vector<float> floatWays(const TestImage<uint8_t>& source, const Weights<float>& weights)
{
    const int width = source.width, height = source.height;
    const float a = weights[0], b = std::min(weights[1], a + a), farthest = std::numeric_limits<float>::max();
    const int kinds = weights.size() == 3 ? 3 : b < a + a ? 2 : 1;
    const float steps[] = {0, a, a + a, a + (a + a), (a + a) + (a + a)}, twoSteps = 2 * std::min(a, b);
    std::vector<float> map(width * height, farthest);
    for (const int way : {1, -1})
        for (int i = 0; i < width * height; ++i) {
            const int p = way > 0 ? i : width * height - 1 - i, x = p % width, y = p / width;
            float& pixel = map[p];
            auto at = [&](int dx, int dy) {
                const int column = x + way * dx, row = y + way * dy;
                return column < 0 || column >= width || row < 0 || row >= height ? farthest : map[row * width + column];
            };
            auto lower = [&](float way) { pixel = std::min(pixel, way); };
            if (way > 0 && !source.at(x, y)) pixel = 0;
            lower(at(0, -1) + a);
            for (const int side : {-1, 1}) {
                if (kinds > 1) lower(at(side, -1) + b);
                if (kinds > 2) lower(std::min(at(2 * side, -1), at(side, -2)) + weights[2]);
            }
            const bool isBottom = kinds == 2 && height > 1 && y == height - 1;
            if (isBottom && (way > 0 || b < a)) lower(at(-2, 0) + twoSteps);
            const int before = x % 4 + 1; // steps from the pixel before the group
            if (way > 0 && !isBottom && y >= std::max(kinds - 1, 1) && x >= 4 && x - before + 4 < width - (kinds - 1)) {
                lower(at(-before, 0) + steps[before]);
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
        const float a = random.value(0.1f, 1.0f), b = a * random.value(0.5f, 2.2f);
        Weights<float> weights{a, b};
        if (i % 2) weights = {a, a * 1.4f, a * 2.2f};
        const TestImage<uint8_t> source(random.value(4, 60), random.value(4, 12));
        scatterZeros(source, random, std::array{5, 50, 400}[i % 3]);
        const TestImage<float> map(source.width, source.height);
        ASSERT_EQ(transform(source, map, weights), 0);
        const auto expected = floatWays(source, weights);
        ASSERT_TRUE(samePixels(map, [&](int x, int y, int) { return expected[y * map.width + x]; }))
            << testing::PrintToString(weights);
    }
}
