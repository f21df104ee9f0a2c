/*
 * Times the reconstruction of a marker image under or above a mask, with 4 and with 8 neighbours.
 * hills makes both images from one random surface, and reconstruct keeps the marker as a start
 * image from which each timed run begins.
 */
#include "support/bench.h"

#include <qorcv.h>

using namespace bench;

// A smooth random image over the type's whole range (floats: 0 to 1), and itself changed by an eighth of that towards
// `sign`.
template<class T>
static void hills(Picture<T> mask, Picture<T> marker, int sign)
{
    const double range = std::is_floating_point_v<T> ? 1.0 : double(std::numeric_limits<T>::max());
    const int width = mask.size.width, height = mask.size.height, cell = 24;
    uint32_t state = 5;
    // One lattice point per 24 pixels, plus two, since the last cell also needs the points to its
    // right and below. A width of 1920 gives 82 points per row.
    std::vector<double> corners((width / cell + 2) * (height / cell + 2));
    // Keeps 24 random bits and scales them to 0 up to but excluding 1.
    for (double& corner : corners) corner = ((state = state * 1664525 + 1013904223) >> 8) * 0x1p-24;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            const double* corner = &corners[y / cell * (width / cell + 2) + x / cell];
            const double* below = corner + width / cell + 2;
            // The position within the cell, as a fraction: x = 30 lies in cell 1 with right = 6 /
            // 24 = 0.25.
            const double right = x % cell / double(cell), down = y % cell / double(cell);
            const double value = (1 - down) * ((1 - right) * corner[0] + right * corner[1])
                                 + down * ((1 - right) * below[0] + right * below[1]);
            mask.row(y)[x] = T(value * range);
            // Clamped before the conversion, since a negative value would not fit an unsigned
            // type. For uint8_t, 0.5 with sign -1 gives 127 in the mask and 95 here.
            marker.row(y)[x] = T(std::clamp(value + sign / 8.0, 0.0, 1.0) * range);
        }
}

template<class T, class Function>
static void reconstruct(const char* name, Function function, QorPixelType type, int sign)
{
    for (const QoriNormCode norm : {qoriNormL1, qoriNormInf})
        measure<T, T, T>(
            name + std::string(norm == qoriNormL1 ? ", 4" : ", 8"), [=](auto mask, auto start, auto marker) {
                hills(mask, start, sign);
                int32_t size = 0;
                qoriMorphReconstructGetBufferSize(mask.size, type, 1, &size);
                return [=, buffer = std::vector<uint8_t>(size)]() mutable {
                    // The function works in place on the marker, so without this copy later runs
                    // would begin with a finished result. The time includes the copy.
                    for (int y = 0; y < mask.size.height; ++y)
                        std::copy_n(start.row(y), mask.size.width, marker.row(y));
                    return function(mask.data, mask.step, marker.data, marker.step, mask.size, buffer.data(), norm);
                };
            });
}

void bench::cases()
{
    reconstruct<uint8_t>("qoriMorphReconstructDilate_8u_C1IR", qoriMorphReconstructDilate_8u_C1IR, qorPixel8u, -1);
    reconstruct<uint16_t>("qoriMorphReconstructDilate_16u_C1IR", qoriMorphReconstructDilate_16u_C1IR, qorPixel16u, -1);
    reconstruct<float>("qoriMorphReconstructDilate_32f_C1IR", qoriMorphReconstructDilate_32f_C1IR, qorPixel32f, -1);
    // Erosion comes down to the mask from above, so its marker has to lie above: sign is 1 here
    // and -1 for dilation.
    reconstruct<double>("qoriMorphReconstructErode_64f_C1IR", qoriMorphReconstructErode_64f_C1IR, qorPixel64f, 1);
}
