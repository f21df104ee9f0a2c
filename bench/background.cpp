/*
 * Times the foreground step of a mixture model that is already running. The closure given to the
 * harness owns the model's memory and counts the frames.
 */
#include "support/bench.h"

#include <qorcv/stats.h>

// A scene in which each pixel changes between as many colours. Frames of noise that start at different pixels serve as
// such.
static void foreground(const char* name, int colours)
{
    bench::measure<uint8_t, uint8_t>(
        name,
        [=](auto scene, auto marks) {
            const QoriBackgroundMixtureModel model{200, 5, 15, 4, 75, 16, 0.75f, 9, 0, 127, 1, 0.5f};
            int bytes = 0;
            qoriFGMMGetBufferSize_8u_C3R(scene.size, 5, &bytes);
            std::vector<uint8_t> memory(bytes);
            auto* state = reinterpret_cast<QoriBackgroundMixtureState*>(memory.data());
            qoriFGMMInit_8u_C3R(scene.size, 5, &model, state);
            // Moving a vector keeps its heap block, so `state`, taken before the move, still
            // points into `memory`. Copying this closure would break that link.
            auto next = [=, frame = 0, memory = std::move(memory)]() mutable {
                // With 4 colours, frame 5 starts at pixel 1, which is byte 3.
                return qoriFGMMForeground_8u_C3R(scene.data + frame++ % colours * 3, scene.step, marks.data, marks.step,
                                                 scene.size, state, nullptr, 0.01);
            };
            // Warms the model up untimed: 4 colours take 20 frames, five from each start.
            for (int i = 0; i < 5 * colours; ++i) next();
            return next;
        },
        {.channels = 3});
}

void bench::cases()
{
    foreground("qoriFGMMForeground_8u_C3R, still scene", 1);
    foreground("qoriFGMMForeground_8u_C3R, 4 colours", 4);
}
