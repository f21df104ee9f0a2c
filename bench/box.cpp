/*
 * Times the box mean of floats for small to large square masks, with replicated borders.
 */
#include "filters/box/box.h"

#include "support/bench.h"

using namespace qor;
using namespace qor::filters::box;

void bench::cases()
{
    for (const int side : {2, 5, 15, 31})
        measure<float, float>("mean of " + std::to_string(side) + "x" + std::to_string(side), [=](auto src, auto dst) {
            const Bytes bytes = boxMeanBufferSize(src.size.width, src.size.height, {side, side});
            // The buffer's size depends on the image and the mask, so each mask gets its own,
            // allocated before the timed calls.
            return [=, buffer = std::vector<uint8_t>(size_t(bytes))]() mutable {
                boxMean(imageOf<1, const float>(src.data, src.step, src.size), imageOf(dst.data, dst.step, dst.size),
                        {side, side}, Border(qoriEdgeReplicate), 0, buffer.data());
            };
        });
}
