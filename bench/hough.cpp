/*
 * Times three searches for lines in a byte picture where 255 marks an edge and 0 the rest. A scene
 * function paints the picture, measureOnEdges counts its edge pixels, and a prepare function
 * allocates what the search needs and returns the closure to be timed, so allocation stays out of
 * the time. lineSearch builds such a prepare function from its settings, while segmentSearch is
 * one itself. The random scenes start from fixed seeds and so come out the same each time.
 */
#include "support/bench.h"

#include <cmath>
#include <random>

#include <qorcv.h>

using namespace bench;

using Edges = Picture<uint8_t>;
constexpr QoriPolarPos delta{1, 3.14159265f / 180};

// Writes each pixel, so nothing of the earlier contents remains. The calls go row by row from the
// left, an order that a predicate with state, such as the one in noise, depends on for a
// repeatable picture.
template<class IsEdge>
static void draw(Edges edges, IsEdge isEdge)
{
    for (int y = 0; y < edges.size.height; ++y)
        for (int x = 0; x < edges.size.width; ++x) edges.row(y)[x] = isEdge(x, y) ? 255 : 0;
}

template<int oneIn>
static void noise(Edges edges)
{
    draw(edges, [random = std::mt19937(1)](int, int) mutable { return random() % oneIn == 0; });
}

static void grid(Edges edges)
{
    draw(edges, [](int x, int y) { return x % 40 == 0 || y % 40 == 0; });
}

// Like the edges of a photograph, 8 pixels in 100: many short curves, and some long straight ones.
static void outlines(Edges edges)
{
    // The curves only set pixels, so the picture has to be black first.
    draw(edges, [](int, int) { return false; });
    std::mt19937 random(1);
    // The generator gives 32 bits, which 0x1p-32 scales to a value from 0 up to but excluding
    // `most`.
    auto upTo = [&](double most) { return most * 0x1p-32 * random(); };
    for (int curve = 0; curve < 4500; ++curve) {
        // Curves 0, 40, 80 and so on are long: 113 of the 4500.
        const bool isLong = curve % 40 == 0;
        double x = upTo(edges.size.width), y = upTo(edges.size.height), heading = upTo(6.28);
        for (double left = upTo(isLong ? 900 : 80); left > 0; --left) {
            // Tested before the write: a curve ends where it leaves the picture, and the casts
            // below get no negative value.
            if (x < 0 || y < 0 || x >= edges.size.width || y >= edges.size.height) break;
            edges.row(int(y))[int(x)] = 255;
            x += std::cos(heading), y += std::sin(heading);
            // Turns by up to 0.3 radians either way after each step of one pixel; long curves keep
            // their heading.
            if (!isLong) heading += upTo(0.6) - 0.3;
        }
    }
}

// The time goes with the edge pixels, so ns/pixel counts only these. `prepare` returns the function to be timed.
template<class Prepare>
static void measureOnEdges(const std::string& name, void (*scene)(Edges), Prepare prepare, Format format = {})
{
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
        const Noise<uint8_t> memory(format);
        const Edges edges = memory.picture();
        scene(edges);
        int edgePixels = 0;
        for (int y = 0; y < edges.size.height; ++y)
            edgePixels += int(std::count(edges.row(y), edges.row(y) + edges.size.width, 255));
        time(state, prepare(edges), {.width = edgePixels, .height = 1}, 2 * memory.bytes());
    })->MinTime(0.5);
}

static auto lineSearch(bool inRegion, int threshold, int maxLines)
{
    return [=](Edges edges) {
        int32_t size = 0;
        qoriHoughLineGetSize_8u_C1R(edges.size, delta, maxLines, &size);
        std::vector<uint8_t> buffer(size);
        std::vector<QoriPolarPos> lines(maxLines);
        // The closure owns copies of the buffers, and is mutable so that the search can write to
        // them and to count.
        return [=, count = 0]() mutable {
            QoriPolarPos corners[] = {{-3000, 0}, {3000, 4}};
            return inRegion ? qoriHoughLine_Region_8u32f_C1R(edges.data, edges.step, edges.size, delta, lines.data(),
                                                             corners, maxLines, &count, threshold, buffer.data())
                            : qoriHoughLine_8u32f_C1R(edges.data, edges.step, edges.size, delta, threshold,
                                                      lines.data(), maxLines, &count, buffer.data());
        };
    };
}

static auto segmentSearch(Edges edges)
{
    constexpr int maxLines = 100'000;
    int32_t specSize = 0, bufferSize = 0;
    qoriHoughProbLineGetSize_8u_C1R(edges.size, delta, &specSize, &bufferSize);
    std::vector<uint8_t> memory(specSize), buffer(bufferSize);
    // Two end points for each segment, so 200'000 positions for 100'000 segments.
    std::vector<QoriPos> ends(2 * maxLines);
    return [=, count = 0]() mutable {
        // The spec is set up anew in each run, in the closure's own copy of the memory, so the
        // time includes it.
        auto* const spec = reinterpret_cast<QoriHoughProbLineSpec*>(memory.data());
        qoriHoughProbLineInit_8u32f_C1R(edges.size, delta, 0, spec);
        return qoriHoughProbLine_8u32f_C1R(edges.data, edges.step, edges.size, 80, 30, 5, ends.data(), maxLines, &count,
                                           buffer.data(), spec);
    };
}

void bench::cases()
{
    const std::pair<std::string, void (*)(Edges)> scenes[] = {{"outlines", outlines},
                                                              {"grid", grid},
                                                              {"1 in 20", noise<20>},
                                                              {"1 in 2", noise<2>},
                                                              {"1 in 1000", noise<1000>}};
    for (const auto& [name, scene] : scenes) {
        measureOnEdges("qoriHoughLine_8u32f_C1R, " + name, scene, lineSearch(false, 100, 100));
        measureOnEdges("qoriHoughLine_Region_8u32f_C1R, " + name, scene, lineSearch(true, 100, 100));
        measureOnEdges("qoriHoughProbLine_8u32f_C1R, " + name, scene, segmentSearch);
    }
    // A threshold of 1 and room for 100'000 lines, against 100 and 100 above, let far more lines
    // through.
    measureOnEdges("qoriHoughLine_8u32f_C1R, 1 in 1000, all lines", noise<1000>, lineSearch(false, 1, 100'000));
    for (const int side : {496, 512, 1024}) // at powers of two the rows of counters could crowd the cache
        measureOnEdges("qoriHoughProbLine_8u32f_C1R, 1 in 20, side " + std::to_string(side), noise<20>, segmentSearch,
                       {.width = side, .height = side});
}
