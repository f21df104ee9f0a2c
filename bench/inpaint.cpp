/*
 * Times the filling of masked pixels in a picture of 1920 by 1080, along with the steps that
 * prepare it. Damage holds a mask and the distances computed from it. Inpainter refers to one and
 * must go through allocate, initialise and run in this order, since the later steps use the block,
 * buffer and state that the earlier ones left. The closures that add registers run later, which is
 * why cases keeps the damages in static variables.
 */
#include "support/bench.h"

#include <functional>
#include <memory>
#include <qorcv/distance.h>
#include <random>

using namespace bench;

namespace {

constexpr QoriRegionSize roi{1920, 1080};

struct Damage
{
    // One byte per pixel, 1 where masked and 0 elsewhere, without padding. It must be declared
    // before distances, whose size is taken from it.
    std::vector<uint8_t> mask = std::vector<uint8_t>(roi.width * roi.height);
    std::vector<float> distances = std::vector<float>(mask.size());

    explicit Damage(const std::function<bool(int, int)>& isMasked)
    {
        // The index splits into column and row: 1921 gives x = 1, y = 1.
        for (size_t i = 0; i < mask.size(); ++i) mask[i] = isMasked(i % roi.width, i / roi.width);
        int32_t size = 0;
        qoriFastMarchingGetBufferSize_8u32f_C1R(roi, &size);
        // Steps are in bytes, hence 4 * 1920 = 7680 for the floats. The temporary work buffer
        // lives until the call has returned.
        qoriFastMarching_8u32f_C1R(mask.data(), roi.width, distances.data(), 4 * roi.width, roi,
                                   std::vector<uint8_t>(size).data(), 0);
    }
    int masked() const { return std::count(mask.begin(), mask.end(), 1); }
};

struct Inpainter
{
    const Damage& damage;
    float radius;
    int flag, channels;
    // The defaults let callers give just the four settings above; allocate sizes both vectors
    // later.
    std::vector<uint8_t> block = {}, buffer = {};
    QoriInpaintState* state = nullptr;

    QorResult allocate()
    {
        int32_t stateSize = 0, bufferSize = 0;
        const QorResult result =
            qoriInpaintGetSize(damage.mask.data(), roi.width, roi, radius, flag, channels, &stateSize, &bufferSize);
        block.resize(stateSize), buffer.resize(bufferSize);
        return result;
    }
    QorResult initialise()
    {
        // Both forms have the same signature, so the channel count can pick the function to call.
        return (channels == 1 ? qoriInpaintInit_8u_C1R : qoriInpaintInit_8u_C3R)(
            &state, damage.distances.data(), 4 * roi.width, damage.mask.data(), roi.width, roi, radius, flag,
            block.data(), buffer.data());
    }
    QorResult run(const Picture<uint8_t>& src, const Picture<uint8_t>& dst)
    {
        return (channels == 1 ? qoriInpaint_8u_C1R : qoriInpaint_8u_C3R)(src.data, src.step, dst.data, dst.step, roi,
                                                                         state, buffer.data());
    }
};

// Times `step(inpainter, src, dst)` on a state that is ready, per `pixels` in place of those of the picture.
template<class Step>
void add(const std::string& name, const Inpainter& settings, int pixels, Step step)
{
    benchmark::RegisterBenchmark(name.c_str(), [=](benchmark::State& state) {
        const Noise<uint8_t> src({.channels = settings.channels}), dst({.channels = settings.channels});
        // The captured settings are const, so each call of this closure fills a copy with its own
        // memory and state. The copy still refers to the same Damage.
        Inpainter inpainter = settings;
        inpainter.allocate();
        inpainter.initialise();
        auto work = [&] { return step(inpainter, src.picture(), dst.picture()); };
        time(state, work, {.width = pixels, .height = 1}, 2 * src.bytes());
    })->MinTime(0.2);
}

void addAll(const std::string& name, const Damage& damage, int radius, int pixels)
{
    const std::string tail = ", " + name + ", radius " + std::to_string(radius);
    for (const int channels : {1, 3})
        for (const int flag : {0, 1})
            add("qoriInpaint_8u_C" + std::to_string(channels) + "R, flag " + std::to_string(flag) + tail,
                {damage, float(radius), flag, channels}, pixels, std::mem_fn(&Inpainter::run));
    add("qoriInpaintInit_8u_C1R" + tail, {damage, float(radius), 0, 1}, pixels,
        [](Inpainter& inpainter, auto, auto) { return inpainter.initialise(); });
}

// Twenty lines between random points, three pixels wide.
std::function<bool(int, int)> scratches()
{
    std::vector<bool> hit(roi.width * roi.height);
    std::minstd_rand random(1);
    // From 1 to 1918 across and 1 to 1078 down, so that the 3 by 3 stamp below stays inside the
    // picture.
    auto point = [&] { return QoriPos{int(1 + random() % (roi.width - 2)), int(1 + random() % (roi.height - 2))}; };
    for (int line = 0; line < 20; ++line) {
        const QoriPos from = point(), to = point();
        // More steps than the 1917 pixels that a line can span, so successive stamps leave no gap.
        constexpr int steps = 2000;
        for (int i = 0; i <= steps; ++i) {
            const int x = from.x + (to.x - from.x) * i / steps, y = from.y + (to.y - from.y) * i / steps;
            // j counts through the 3 by 3 block around the point: 5 gives row 0, column +1.
            for (int j = 0; j < 9; ++j) hit[(y + j / 3 - 1) * roi.width + x + j % 3 - 1] = true;
        }
    }
    // The map is captured by copy, as the returned function outlives this one.
    return [=](int x, int y) { return hit[y * roi.width + x]; };
}

} // namespace

// The times are those of a masked pixel; for the two corners, those of a pixel of the picture.
void bench::cases()
{
    static const Damage lines(scratches());
    static const Damage hole([](int x, int y) { return (x - 900) * (x - 900) + (y - 500) * (y - 500) <= 200 * 200; });
    static const Damage dust([random = std::minstd_rand(2)](int, int) mutable { return random() % 10 == 0; });
    static const Damage row([](int, int y) { return y == 500; });
    static const Damage edge([](int, int y) { return y < 3; });
    // The sum is 0 only at (0, 0) and 2998 only at (1919, 1079), so exactly two pixels are masked.
    static const Damage corners([](int x, int y) { return x + y == 0 || x + y == roi.width + roi.height - 2; });

    for (const int radius : {3, 5, 10}) addAll("twenty lines", lines, radius, lines.masked());
    addAll("a disk", hole, 3, hole.masked());
    addAll("one pixel in ten", dust, 3, dust.masked());
    addAll("one row", row, 3, row.masked());
    addAll("the top edge", edge, 3, edge.masked());
    addAll("two corners", corners, 3, roi.width * roi.height);
    // add has already called allocate once, so the resizes in the timed calls meet vectors that
    // have their size.
    add("qoriInpaintGetSize, two corners", {corners, 3, 0, 1}, roi.width * roi.height,
        [](Inpainter& inpainter, auto, auto) { return inpainter.allocate(); });
}
