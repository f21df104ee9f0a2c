#include "support/bench.h"

#include <qorcv.h>

using namespace bench;

template<class T, class Value>
static void paint(Picture<T> image, Value value)
{
    for (int y = 0; y < image.size.height; ++y)
        for (int x = 0; x < image.size.width; ++x)
            for (int c = 0; c < image.channels; ++c) image.row(y)[x * image.channels + c] = T(value(x, y));
}

template<class T>
static void copy(Picture<T> from, Picture<T> to)
{
    for (int y = 0; y < from.size.height; ++y) std::copy_n(from.row(y), from.size.width * from.channels, to.row(y));
}

static int flat(int, int) { return 1; }
static int ramp(int x, int y) { return (x + y) / 12; }
static int noise(int x, int y) { return (x * 0x9E3779B1u ^ y * 0x85EBCA77u) * 0xC2B2AE3Du >> 31; }

// Two thousand disks of radius 12 on a jittered grid.
static int disks(int x, int y)
{
    const int cell = 32, i = x / cell, j = y / cell;
    const int dx = x % cell - 13 - (i * 7 + j * 3) % 6, dy = y % cell - 13 - (i * 5 + j) % 6;
    return dx * dx + dy * dy <= 12 * 12;
}

template<class T, class Function>
static void label(const std::string& name, Function function, int32_t maxLabel, int (*picture)(int, int))
{
    measure<T, T>(name, [=](auto source, auto image) {
        paint(source, picture);
        return [=, buffer = std::vector<uint8_t>(6 * 1920 * 1080 + 32), number = 0]() mutable {
            copy(source, image);
            return function(image.data, image.step, image.size, 1, maxLabel, qoriNormL1, &number, buffer.data());
        };
    });
}

// A disparity map that descends slowly; one pixel in fifty is an outlier.
static int disparities(int x, int y)
{
    const uint32_t random = (x * 0x9E3779B1u ^ y * 0x85EBCA77u) * 0xC2B2AE3Du >> 8;
    return random % 50 ? (x + y) / 4 : random % 2048;
}

void bench::cases()
{
    const size_t fillBuffer = 6 * 1920 * 1080 + 32, gradientBuffer = 1922 * 1082 + 16 * 1920 * 1080 + 64;
    // Fills paint their own result over and over again, from value to value.
    measure<uint8_t>("qoriFloodFill_4Con_8u_C1IR, flat", [=](auto image) {
        paint(image, flat);
        return [=, buffer = std::vector<uint8_t>(fillBuffer), value = uint8_t(1), region = QoriFillRegion()]() mutable {
            return qoriFloodFill_4Con_8u_C1IR(image.data, image.step, image.size, {960, 540}, ++value, &region,
                                              buffer.data());
        };
    });
    measure<float>("qoriFloodFill_Range8Con_32f_C1IR, flat", [=](auto image) {
        paint(image, flat);
        return [=, buffer = std::vector<uint8_t>(fillBuffer), value = 1, region = QoriFillRegion()]() mutable {
            return qoriFloodFill_Range8Con_32f_C1IR(image.data, image.step, image.size, {960, 540}, ++value, 0.5f, 0.5f,
                                                    &region, buffer.data());
        };
    });
    measure<uint8_t>("qoriFloodFill_4Con_8u_C3IR, flat",
                     [=](auto image) {
                         paint(image, flat);
                         return [=, buffer = std::vector<uint8_t>(fillBuffer), value = uint8_t(1),
                                 region = QoriFillRegion()]() mutable {
                             const uint8_t values[] = {++value, 1, 1};
                             return qoriFloodFill_4Con_8u_C3IR(image.data, image.step, image.size, {960, 540}, values,
                                                               &region, buffer.data());
                         };
                     },
                     {.channels = 3});
    measure<uint8_t, uint8_t>("qoriFloodFill_Grad4Con_8u_C1IR, ramp", [=](auto source, auto image) {
        paint(source, ramp);
        return [=, buffer = std::vector<uint8_t>(gradientBuffer), region = QoriFillRegion()]() mutable {
            copy(source, image);
            return qoriFloodFill_Grad4Con_8u_C1IR(image.data, image.step, image.size, {960, 540}, 255, 1, 1, &region,
                                                  buffer.data());
        };
    });
    measure<float, float>("qoriFloodFill_Grad8Con_32f_C1IR, ramp", [=](auto source, auto image) {
        paint(source, ramp);
        return [=, buffer = std::vector<uint8_t>(gradientBuffer), region = QoriFillRegion()]() mutable {
            copy(source, image);
            return qoriFloodFill_Grad8Con_32f_C1IR(image.data, image.step, image.size, {960, 540}, 999, 1, 1, &region,
                                                   buffer.data());
        };
    });
    measure<uint8_t, uint8_t>(
        "qoriFloodFill_Grad4Con_8u_C3IR, ramp",
        [=](auto source, auto image) {
            paint(source, ramp);
            return [=, buffer = std::vector<uint8_t>(gradientBuffer), region = QoriFillRegion()]() mutable {
                const uint8_t values[] = {255, 1, 1}, one[] = {1, 1, 1};
                copy(source, image);
                return qoriFloodFill_Grad4Con_8u_C3IR(image.data, image.step, image.size, {960, 540}, values, one, one,
                                                      &region, buffer.data());
            };
        },
        {.channels = 3});
    label<uint8_t>("qoriLabelMarkers_8u_C1IR, disks", qoriLabelMarkers_8u_C1IR, 254, disks);
    label<uint8_t>("qoriLabelMarkers_8u_C1IR, noise", qoriLabelMarkers_8u_C1IR, 254, noise);
    label<uint16_t>("qoriLabelMarkers_16u_C1IR, disks", qoriLabelMarkers_16u_C1IR, 65534, disks);
    label<uint16_t>("qoriLabelMarkers_16u_C1IR, noise", qoriLabelMarkers_16u_C1IR, 65534, noise);
    measure<int16_t, int16_t>("qoriMarkSpeckles_16s_C1IR, outliers", [=](auto source, auto image) {
        paint(source, disparities);
        return [=, buffer = std::vector<uint8_t>(13 * 1920 * 1080 + 64)]() mutable {
            copy(source, image);
            return qoriMarkSpeckles_16s_C1IR(image.data, image.step, image.size, -16, 100, 4, qoriNormL1,
                                             buffer.data());
        };
    });
}
