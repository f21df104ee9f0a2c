// The column of ns a pixel holds ns a feature.
#include "support/bench.h"

#include <cmath>
#include <numeric>
#include <qorcv/motion.h>
#include <random>

using namespace bench;

namespace {

constexpr int width = 1920, height = 1080, levels = 4;

// A float image that can be read beyond its edges: at() repeats the nearest edge pixel, so blurred
// and moved need no border code.
struct Plane
{
    int width, height;
    // This uses width and height, so it must stay declared after them.
    std::vector<float> values = std::vector<float>(size_t(width) * height);

    float at(int x, int y) const { return values[std::clamp(y, 0, height - 1) * width + std::clamp(x, 0, width - 1)]; }
};

// Calls value row by row from left to right. The order matters for noise, where each call advances
// the generator.
template<class Value>
Plane planeOf(int width, int height, Value value)
{
    Plane plane{width, height};
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) plane.values[y * width + x] = value(x, y);
    return plane;
}

Plane blurred(Plane plane, float sigma)
{
    // Sigma 1.5 gives a reach of 4 and so 9 taps, sigma 4.5 a reach of 13 and 27 taps.
    const int reach = int(3 * sigma);
    std::vector<float> taps;
    for (int i = -reach; i <= reach; ++i) taps.push_back(std::exp(-i * i / (2 * sigma * sigma)));
    const float total = std::accumulate(taps.begin(), taps.end(), 0.f);
    // Along the rows first, then down the columns of that result. planeOf completes its new plane
    // before the assignment, so the lambda reads the old one throughout.
    for (const int down : {0, 1})
        plane = planeOf(plane.width, plane.height, [&](int x, int y) {
            float sum = 0;
            for (int i = -reach; i <= reach; ++i) sum += taps[i + reach] * plane.at(x + i * !down, y + i * down);
            return sum / total;
        });
    return plane;
}

Plane texture(unsigned seed)
{
    std::mt19937 random(seed);
    // planeOf copies this lambda, but random is held by reference, so the coarse plane continues
    // the sequence instead of repeating the noise of the fine one.
    auto noise = [&](int, int) { return std::uniform_real_distribution<float>(-1, 1)(random); };
    const Plane fine = blurred(planeOf(width, height, noise), 1.5f),
                coarse = blurred(planeOf(width, height, noise), 4.5f);
    // Blurring shrinks the spread of noise roughly in proportion to sigma. Multiplying by 1.5 and
    // 4.5 makes up for it, so both scales weigh about the same.
    return planeOf(width, height, [&](int x, int y) {
        return std::clamp(128 + 120 * (1.5f * fine.at(x, y) + 4.5f * coarse.at(x, y)), 0.f, 255.f);
    });
}

// By (5.3, -3.2).
Plane moved(const Plane& plane)
{
    // Samples bilinearly at (x - 5.3, y + 3.2): columns x - 6 and x - 5 count 0.3 and 0.7, rows y
    // + 3 and y + 4 count 0.8 and 0.2.
    return planeOf(width, height, [&](int x, int y) {
        auto row = [&](int v) { return 0.3f * plane.at(x - 6, v) + 0.7f * plane.at(x - 5, v); };
        return 0.8f * row(y + 3) + 0.2f * row(y + 4);
    });
}

// The header points into the arrays of its own object, so a Pyramid must stay where it was built;
// the header of a copy would still point at the original.
template<class T>
struct Pyramid
{
    std::vector<T> pixels[levels];
    uint8_t* images[levels];
    QoriRegionSize sizes[levels];
    double scales[levels];
    int32_t steps[levels];
    QoriPyramidLevels header{images, sizes, scales, steps, nullptr, levels - 1};

    explicit Pyramid(Plane plane)
    {
        for (int level = 0; level < levels; ++level) {
            // 255 * 257 is 65535, so 16-bit pixels use their full range while the others keep 0 to
            // 255. The address is taken after this loop, as push_back may move the pixels.
            for (const float value : plane.values) pixels[level].push_back(T(sizeof(T) == 2 ? 257 * value : value));
            images[level] = reinterpret_cast<uint8_t*>(pixels[level].data());
            sizes[level] = {plane.width, plane.height};
            scales[level] = std::ldexp(1, -level);
            steps[level] = plane.width * sizeof(T);
            // Without the blur, dropping every second pixel would alias fine detail. The levels
            // are 1920x1080, 960x540, 480x270 and 240x135.
            const Plane smooth = blurred(plane, 1);
            plane = planeOf(plane.width / 2, plane.height / 2, [&](int x, int y) { return smooth.at(2 * x, 2 * y); });
        }
    }
};

struct Case
{
    const char* name;
    int winSize, points = 2000;
    bool atAnEdge = false, unrelated = false;
};

std::vector<QoriPos32f> pointsFor(const Case& c)
{
    // The seed is fixed, so a case gets the same points for every pixel type.
    std::mt19937 random(3);
    auto upTo = [&](float end) { return std::uniform_real_distribution<float>(0, end)(random); };
    std::vector<QoriPos32f> points;
    while (int(points.size()) < c.points) {
        const QoriPos32f p{upTo(width - 1), upTo(height - 1)};
        // A window of 21 reaches 10 pixels to each side of its centre, so around such a point it
        // hangs over the edge. Only about 3 draws in 100 pass, hence a loop until there are
        // enough.
        if (!c.atAnEdge || std::min({p.x, p.y, width - 1 - p.x, height - 1 - p.y}) < 10) points.push_back(p);
    }
    return points;
}

template<class T, class Init, class Track>
void trackers(const std::string& name, QorPixelType type, Init init, Track track)
{
    const Case cases[] = {{"", 7},
                          {"", 15},
                          {"", 21},
                          {"", 31},
                          {.name = ", 50 points", .winSize = 21, .points = 50},
                          {.name = ", at an edge", .winSize = 21, .atAnEdge = true},
                          {.name = ", unrelated images", .winSize = 21, .unrelated = true}};
    for (const Case c : cases) {
        auto run = [=](benchmark::State& timing) {
            // Static, so the cases of one pixel type share the pyramids; the first case to run
            // builds them, before its timing starts.
            static const Pyramid<T> first(texture(1)), second(moved(texture(1))), unrelated(texture(2));
            int32_t size = 0;
            qoriOpticalFlowPyrLKGetSize(c.winSize, {width, height}, type, 0, &size);
            std::vector<uint8_t> block(size);
            QoriOpticalFlowPyrLKState* state;
            init(&state, {width, height}, c.winSize, 0, block.data());

            const std::vector<QoriPos32f> points = pointsFor(c);
            std::vector<QoriPos32f> next;
            std::vector<int8_t> status(c.points);
            std::vector<float> error(c.points);
            auto work = [&] {
                // Tracking writes to next, so each run must begin again from the same positions.
                next = points;
                return track(&first.header, &(c.unrelated ? unrelated : second).header, points.data(), next.data(),
                             status.data(), error.data(), c.points, c.winSize, levels - 1, 30, 0.01f, state);
            };
            // An image of c.points by 1 turns time per pixel into time per point. The bytes are
            // those of two full images, so the memcpy copies one, however few the points.
            time(timing, work, {.width = c.points, .height = 1}, 2 * sizeof(T) * width * height);
        };
        benchmark::RegisterBenchmark((name + ", window " + std::to_string(c.winSize) + c.name).c_str(), run)
            ->Iterations(20);
    }
}

} // namespace

void bench::cases()
{
    // The pixel type is given twice, as T and as a code, and both must fit the two functions.
    trackers<uint8_t>("qoriOpticalFlowPyrLK_8u_C1R", qorPixel8u, qoriOpticalFlowPyrLKInit_8u_C1R,
                      qoriOpticalFlowPyrLK_8u_C1R);
    trackers<uint16_t>("qoriOpticalFlowPyrLK_16u_C1R", qorPixel16u, qoriOpticalFlowPyrLKInit_16u_C1R,
                       qoriOpticalFlowPyrLK_16u_C1R);
    trackers<float>("qoriOpticalFlowPyrLK_32f_C1R", qorPixel32f, qoriOpticalFlowPyrLKInit_32f_C1R,
                    qoriOpticalFlowPyrLK_32f_C1R);
}
