/*
 * Times the copy of an image into a larger one whose margins are filled by replication or
 * mirroring, for a narrow and a wide margin.
 */
#include "border/border.h"

#include "support/bench.h"

template<class T>
static void measureCopies(const std::string& pixels, int channels)
{
    for (const auto& [border, name] : {std::pair(qoriEdgeReplicate, "replicated"), {qoriEdgeMirror, "mirrored"}})
        for (const int margin : {8, 200})
            bench::measure<T, T>("bordered copy " + pixels + ", " + name + ", margin " + std::to_string(margin),
                                 [=, border = border](auto src, auto dst) {
                                     const auto [width, height] = dst.size;
                                     // The margin comes off both sides, so that the bordered
                                     // result just fills the destination: 1920x1080 with a margin
                                     // of 200 leaves 1520x680 to copy. Pictures must therefore be
                                     // more than 400 pixels wide and high.
                                     const qor::Image<const T> inner{src.data, src.step, width - 2 * margin,
                                                                     height - 2 * margin, channels};
                                     qor::copyWithBorder<T>(inner, {dst.data, dst.step, width, height, channels},
                                                            margin, margin, qor::Border(border), nullptr);
                                 },
                                 {.channels = channels});
}

void bench::cases()
{
    measureCopies<uint8_t>("8u C1", 1);
    measureCopies<uint16_t>("16u C1", 1);
    measureCopies<float>("32f C1", 1);
    measureCopies<uint8_t>("8u C3", 3);
    measureCopies<float>("32f C3", 3);
}
