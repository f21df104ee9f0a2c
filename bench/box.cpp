#include "filters/box/box.h"

#include "support/bench.h"

using namespace qor;

// Means of square windows in 1600x1000 pixels, and in as many of a narrow image in the same memory.
void bench::cases()
{
    for (const int side : {2, 5, 15, 31})
        for (const ptrdiff_t width : {1600, 16}) {
            const ptrdiff_t height = 1600000 / width;
            auto prepare = [=](auto src, auto dst) {
                const ptrdiff_t step = width * sizeof(float);
                const Image<const float> from{src.data, step, width, height};
                const Image<float> to{dst.data, step, width, height};
                return [=, buffer = std::vector<uint8_t>(boxMeanBufferSize(width, height, {side, side}))]() mutable {
                    boxMean(from, to, {side, side}, Border(qoriEdgeReplicate), 0, buffer.data());
                };
            };
            measure<float, float>("mean of " + std::to_string(side) + "x" + std::to_string(side) + " in "
                                      + std::to_string(width) + "x" + std::to_string(height),
                                  prepare, {.width = 1600, .height = 1000});
        }
}
