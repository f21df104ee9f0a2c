/*
 * Times segmentation functions, which grow labels from seeds over a relief, and functions that
 * mark the boundaries of segments. A Scene pairs two functions of the position, one for the relief
 * and one for the seeds; paint turns them into images before the clock starts. The timed closures
 * then copy the labels into a marker image and let the function work on that in place, so every
 * run meets the same input.
 */
#include "support/bench.h"

#include <qorcv/segmentation.h>

using namespace bench;

namespace {

// A hash of the position, without state, so a pixel gets the same value in whatever order the
// scene is painted. Without the + 1, position (0, 0) would stay zero through every step.
uint32_t randomAt(uint32_t x, uint32_t y)
{
    uint64_t bits = (uint64_t(y) << 32 | x) * 0x9E3779B97F4A7C15 + 1;
    bits = (bits ^ bits >> 30) * 0xBF58476D1CE4E5B9;
    return uint32_t((bits ^ bits >> 27) * 0x94D049BB133111EB >> 32);
}

int flat(int, int) { return 0; }
int noise(int x, int y) { return randomAt(x, y) % 256; }
int hills(int x, int y)
{
    // Falls from period to 0 and climbs back over 2 * period steps. Feeding one zigzag into the
    // other bends the ridges; the sum is at most 61 + 53 + 7 = 121 and fits a byte.
    auto zigzag = [](int v, int period) { return std::abs(v % (2 * period) - period); };
    return zigzag(x + zigzag(y, 97), 61) + zigzag(y + zigzag(x, 83), 53) + noise(x, y) % 8;
}
// A wall in every 16th column, open in the last and in the first row by turns.
int maze(int x, int y) { return x % 16 == 15 && y != (x / 16 % 2 ? 0 : 1079) ? 255 : 0; }

// One at random in every square of 32x32.
int manySeeds(int x, int y)
{
    // All pixels of a square get the same number. The 5000 keeps these hash inputs apart from
    // those of the pixels, whose y stays far below.
    const uint32_t random = randomAt(x / 32, y / 32 + 5000);
    // The remainder picks one of the 32 * 32 places, the rest of the number a label from 1 to 253,
    // so never the 0 of unlabelled pixels. Squares may share a label, and the bottom ones, cut to
    // 24 rows, may miss their seed.
    return random % 1024 == uint32_t(y % 32 * 32 + x % 32) ? 1 + random / 1024 % 253 : 0;
}
// At one quarter and at three quarters of 1920x1080.
int twoSeeds(int x, int y) { return x == 480 && y == 270 ? 1 : x == 1440 && y == 810 ? 2 : 0; }
int seedInCorner(int x, int y) { return x == 0 && y == 0; }

struct Scene
{
    std::string name;
    int (*relief)(int x, int y), (*seeds)(int x, int y);
};
// bound picks the first three by index, so their order matters.
const Scene scenes[] = {{"flat", flat, manySeeds},
                        {"hills", hills, manySeeds},
                        {"noise", noise, manySeeds},
                        {"two seeds", noise, twoSeeds},
                        {"maze", maze, seedInCorner}};

// Further channels show the scene further down.
template<class T, class Value>
void paint(Picture<T> image, Value value)
{
    for (int y = 0; y < image.size.height; ++y)
        for (int x = 0; x < image.size.width; ++x)
            for (int c = 0; c < image.channels; ++c) image.row(y)[x * image.channels + c] = T(value(x, y + 7 * c));
}

// Every run starts from a fresh copy of the labels, which is measured too.
template<class T>
void copy(Picture<T> from, Picture<T> to)
{
    // Copies one label per pixel, whatever the channels of the images.
    for (int y = 0; y < from.size.height; ++y) std::copy_n(from.row(y), from.size.width, to.row(y));
}

template<class Level, class Label, class Query>
void segment(const std::string& name, Query query,
             QorResult run(const Level*, int32_t, Label*, int32_t, QoriRegionSize, QoriNormCode, int32_t, uint8_t*),
             QoriNormCode norm, int32_t flag, int channels = 1)
{
    for (const Scene& scene : scenes) {
        if (name.starts_with("gradient") && scene.seeds == seedInCorner) continue; // its outer ring does not grow
        auto prepare = [=](auto src, auto seeds, auto marker) {
            // The format gives this image as many channels as the source, but labels are one per
            // pixel. Changing the local Picture makes paint pack them at the start of each row;
            // the step stays.
            seeds.channels = 1;
            paint(src, scene.relief);
            paint(seeds, scene.seeds);
            int32_t size = 0;
            query(src.size, &size);
            return [=, buffer = std::vector<uint8_t>(size)]() mutable {
                copy(seeds, marker);
                return run(src.data, src.step, marker.data, marker.step, src.size, norm, flag, buffer.data());
            };
        };
        // The lines are part of the name, because the same function is also timed without them.
        const std::string lines = flag & qoriSegmentLines4 ? " lines 4" : flag & qoriSegmentLines8 ? " lines 8" : "";
        measure<Level, Label, Label>(name + " norm " + std::to_string(norm) + lines + ", " + scene.name, prepare,
                                     {.channels = channels});
    }
}

template<class Label>
void bound(const std::string& name, QorResult run(Label*, int32_t, QoriRegionSize, Label, QoriNormCode),
           QoriNormCode norm)
{
    for (const Scene& scene : {scenes[0], scenes[1], scenes[2]})
        measure<Label, Label>(name + " norm " + std::to_string(norm) + ", " + scene.name,
                              [=](auto labels, auto marker) {
                                  // Relief values up to 255 give labels from 1 to 4, flat ground a
                                  // single one, so the 255 passed below differs from every label.
                                  paint(labels, [&](int x, int y) { return 1 + scene.relief(x, y) / 64; });
                                  return [=] {
                                      copy(labels, marker);
                                      return run(marker.data, marker.step, marker.size, 255, norm);
                                  };
                              });
}

} // namespace

void bench::cases()
{
    // Declared together, both must have the same pointer type, which lets segment call any of
    // these queries in one way.
    const auto bytes = qoriSegmentWatershedGetBufferSize_8u_C1R, words = qoriSegmentWatershedGetBufferSize_8u16u_C1R;
    const auto floats = qoriSegmentWatershedGetBufferSize_32f16u_C1R, cells = qoriSegmentGradientGetBufferSize_8u_C1R;
    for (const QoriNormCode norm : {qoriNormInf, qoriNormL1, qoriNormL2, qoriNormFastMarching}) {
        segment("sweeps 8u", bytes, qoriSegmentWatershed_8u_C1IR, norm, qoriSegmentBySweeps);
        segment("sweeps 32f", floats, qoriSegmentWatershed_32f16u_C1IR, norm, qoriSegmentBySweeps);
    }
    for (const QoriNormCode norm : {qoriNormL1, qoriNormInf}) {
        // The flag for lines goes with the norm: 4 with L1, 8 with Inf.
        const int32_t lines = norm == qoriNormL1 ? qoriSegmentLines4 : qoriSegmentLines8;
        segment("sweeps 8u", bytes, qoriSegmentWatershed_8u_C1IR, norm, qoriSegmentBySweeps | lines);
        segment("queues 8u", bytes, qoriSegmentWatershed_8u_C1IR, norm, qoriSegmentByQueues);
        segment("queues 8u", bytes, qoriSegmentWatershed_8u_C1IR, norm, qoriSegmentByQueues | lines);
        segment("queues 8u16u", words, qoriSegmentWatershed_8u16u_C1IR, norm, qoriSegmentByQueues | lines);
        segment("gradient C1", cells, qoriSegmentGradient_8u_C1IR, norm, lines);
        // The 3 must match the C3 function, as it sets the channels of the painted source.
        segment("gradient C3", cells, qoriSegmentGradient_8u_C3IR, norm, lines, 3);
        bound("boundaries 8u", qoriBoundSegments_8u_C1IR, norm);
        bound("boundaries 16u", qoriBoundSegments_16u_C1IR, norm);
    }
}
