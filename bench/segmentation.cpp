/*
 * Times flood fills, the labelling of markers and the marking of speckles, functions that change
 * the image in place. A scene is a pure function of the position, from which run paints a source
 * image once; the timed closure then restores the image where needed and makes the call. The fill
 * value, the region and the number are static and shared by the benchmarks: run changes the first
 * of these, and the library writes to the other two.
 */
#include "support/bench.h"

#include <qorcv.h>

using namespace bench;

template<class T>
static void copy(Picture<T> from, Picture<T> to)
{
    // The width counts pixels, so it is multiplied by the channels to give the elements of a row.
    for (int y = 0; y < from.size.height; ++y) std::copy_n(from.row(y), from.size.width * from.channels, to.row(y));
}

using Scene = int(int x, int y);

static int flat(int, int) { return 0; }
// Adjacent pixels differ by at most 1, so a fill that allows steps of 1 can cross the whole ramp.
// At 1920 by 1080 the highest value is 249, below the fill values.
static int ramp(int x, int y) { return (x + y) / 12; }
// A hash of the position whose top bit gives 0 or 1. It keeps no state, so the order of the calls
// doesn't matter.
static int noise(int x, int y) { return (x * 0x9E3779B1u ^ y * 0x85EBCA77u) * 0xC2B2AE3Du >> 31; }

// Two thousand disks.
static int disks(int x, int y)
{
    const int cell = 32, i = x / cell, j = y / cell;
    // The centre lies 13 to 18 pixels into its cell and the radius is 12, so a disk covers at most
    // 1 to 30 of 0 to 31 and never touches its neighbours.
    const int dx = x % cell - 13 - (i * 7 + j * 3) % 6, dy = y % cell - 13 - (i * 5 + j) % 6;
    return dx * dx + dy * dy <= 12 * 12;
}

// A disparity map that descends slowly; one pixel in fifty is an outlier.
static int disparities(int x, int y)
{
    // The shift leaves 24 bits, which serve twice: the remainder by 50 picks the outliers, the one
    // by 2048 gives their value.
    const uint32_t random = (x * 0x9E3779B1u ^ y * 0x85EBCA77u) * 0xC2B2AE3Du >> 8;
    return random % 50 ? (x + y) / 4 : random % 2048;
}

static const uint8_t one[] = {1, 1, 1};
static uint8_t value[] = {254, 1, 1}; // what is filled in; no scene of the fills has it
static QoriFillRegion region;
static int32_t number;

// Runs call(image, buffer) on a fresh copy of the scene each time; the copy is measured, too. What is flat stays flat
// and gets 255 and 254 in turn: to fill with the value that is there takes no time.
template<class T, class Call>
static void run(const std::string& name, Scene* scene, size_t bytesPerPixel, Call call, int channels = 1)
{
    auto prepare = [=](auto source, auto image) {
        // x counts elements, and x / channels is the pixel, so the channels of a pixel get the
        // same value: with three channels, element 7 belongs to pixel 2.
        for (int y = 0; y < source.size.height; ++y)
            for (int x = 0; x < source.size.width * channels; ++x) source.row(y)[x] = T(scene(x / channels, y));
        copy(source, image);
        // Sized for a picture of 1920 by 1080, not from the image itself: a larger format would
        // need more. At 6 bytes per pixel this is 12'449'792 bytes.
        return [=, buffer = std::vector<uint8_t>(bytesPerPixel * 1920 * 1080 + 8192)]() mutable {
            // Flips the lowest bit: 254 becomes 255 for the first run, then 254 again. The calls
            // read this static at the time they run, so they see the change.
            value[0] ^= 1;
            if (scene != flat) copy(source, image);
            return call(image, buffer.data());
        };
    };
    measure<T, T>(name, prepare, {.channels = channels});
}

void bench::cases()
{
    constexpr QoriPos centre{960, 540};

    run<uint8_t>("qoriFloodFill_4Con_8u_C1IR, flat", flat, 6, [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_4Con_8u_C1IR(image.data, image.step, image.size, centre, value[0], &region, buffer);
    });
    run<uint8_t>("qoriFloodFill_8Con_8u_C1IR, noise", noise, 6, [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_8Con_8u_C1IR(image.data, image.step, image.size, centre, value[0], &region, buffer);
    });
    // Three channels take the fill value as a pointer to the whole array, of which only the first
    // element alternates.
    auto three = [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_4Con_8u_C3IR(image.data, image.step, image.size, centre, value, &region, buffer);
    };
    run<uint8_t>("qoriFloodFill_4Con_8u_C3IR, flat", flat, 6, three, 3);
    run<float>("qoriFloodFill_Range8Con_32f_C1IR, flat", flat, 6, [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_Range8Con_32f_C1IR(image.data, image.step, image.size, centre, value[0], 1, 1, &region,
                                                buffer);
    });
    run<uint8_t>("qoriFloodFill_Grad4Con_8u_C1IR, ramp", ramp, 17, [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_Grad4Con_8u_C1IR(image.data, image.step, image.size, centre, value[0], 1, 1, &region,
                                              buffer);
    });
    run<float>("qoriFloodFill_Grad8Con_32f_C1IR, ramp", ramp, 17, [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_Grad8Con_32f_C1IR(image.data, image.step, image.size, centre, value[0], 1, 1, &region,
                                               buffer);
    });
    auto threeGradients = [=](auto image, uint8_t* buffer) {
        return qoriFloodFill_Grad4Con_8u_C3IR(image.data, image.step, image.size, centre, value, one, one, &region,
                                              buffer);
    };
    run<uint8_t>("qoriFloodFill_Grad4Con_8u_C3IR, ramp", ramp, 17, threeGradients, 3);

    // Either scene holds just 0 and 1. The disks are separate shapes of one size, while the noise
    // breaks up into irregular ones.
    for (Scene* scene : {disks, noise}) {
        const std::string kind = scene == disks ? ", disks" : ", noise";
        run<uint8_t>("qoriLabelMarkers_8u_C1IR" + kind, scene, 6, [](auto image, uint8_t* buffer) {
            return qoriLabelMarkers_8u_C1IR(image.data, image.step, image.size, 1, 254, qoriNormL1, &number, buffer);
        });
        run<uint16_t>("qoriLabelMarkers_16u_C1IR" + kind, scene, 6, [](auto image, uint8_t* buffer) {
            return qoriLabelMarkers_16u_C1IR(image.data, image.step, image.size, 1, 65534, qoriNormL1, &number, buffer);
        });
    }
    run<int16_t>("qoriMarkSpeckles_16s_C1IR, outliers", disparities, 13, [](auto image, uint8_t* buffer) {
        return qoriMarkSpeckles_16s_C1IR(image.data, image.step, image.size, -16, 100, 4, qoriNormL1, buffer);
    });
}
