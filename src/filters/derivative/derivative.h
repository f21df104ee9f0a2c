// Derivatives of whole images: of 8-bit pixels as 16-bit signed numbers, and of floats.
//
//     derive<3>(sobelX, source, result, border, value);      // 3x3 pixels; 5 for 5x5
//     magnitudeL2(gx, gy), angle(gx, gy)                     // of the gradient at one pixel
#pragma once

#include "filters/derivative/rows.h"
#include "frame/arithmetic.h"

#include <cmath>
#include <cstdlib>

namespace qor::filters::derivative {

// Derives over K x K pixels, K being 3 or 5, into another image.
template<int K, class Derivative, class Pixel>
void derive(const Derivative& derivative, const Image<const Pixel>& src, const Image<Derived<Pixel>>& dst,
            const Border& border, Pixel value)
{
    constexpr ptrdiff_t widest = 8000 / sizeof(Derived<Pixel>); // K rows of results stay in the first cache
    uint8_t memory[size_t(derivedRowsBytes<Pixel>(widest, K, 1))];
    for (ptrdiff_t from = 0; from < src.width; from += widest) {
        const ptrdiff_t to = std::min(from + widest, src.width);
        auto write = [&](ptrdiff_t y, const auto& row) { row.copyTo(dst.row(y) + from, to - from); };
        deriveRows<K>(Strip<Pixel>{src, border, value, from, to}, memory, write, derivative);
    }
}

// Derives a float image in place, with a work buffer of `derivativeBufferSize` bytes.
template<int K, class Derivative>
void deriveInPlace(const Derivative& derivative, const Image<float>& image, const Border& border, float value,
                   void* buffer)
{
    const Image<const float> src{image.first, image.step, image.width, image.height};
    auto write = [&](ptrdiff_t y, const auto& row) { row.copyTo(image.row(y), image.width); };
    deriveRows<K>(Strip<float>{src, border, value, 0, image.width}, buffer, write, derivative);
}

// What the interface reports as the size of a derivative's work buffer.
template<class Pixel>
constexpr Bytes derivativeBufferSize(ptrdiff_t width, int K)
{
    return std::is_floating_point_v<Pixel> ? roundedUp(width, 16) * K * sizeof(float) + 32 : 32;
}

// The same for both derivatives of an image together: a copy with its border, of a small image as a whole and of others
// a band, and a row of each derivative.
template<class Pixel>
constexpr Bytes gradientBufferSize(ptrdiff_t width, ptrdiff_t height, int K)
{
    const ptrdiff_t shorter = std::min(width, height), longer = std::max(width, height);
    const int few = K == 3 ? 4 : 8, band = K == 3 ? 3 : 6, resultBytes = std::is_floating_point_v<Pixel> ? 4 : 2;
    const ptrdiff_t rows = shorter < few ? shorter + K - 1 : band;
    return Bytes(longer + K - 1) * rows * sizeof(Pixel) + Bytes(2) * width * resultBytes;
}

// The length of a gradient, in the type of its two parts.
template<class T>
T magnitudeL1(T gx, T gy)
{
    return T(std::abs(gx) + std::abs(gy));
}
inline float magnitudeL2(float gx, float gy) { return root(squaredLength(gx, gy)); }
inline int16_t magnitudeL2(int16_t gx, int16_t gy)
{
    const double x = gx, y = gy;
    return saturated<int16_t>(int(std::sqrt(x * x + y * y) + 0.5)); // never halfway between two integers
}

// Its direction, from -pi to pi.
inline float angle(float gx, float gy) { return std::atan2(gy, gx); }

} // namespace qor::filters::derivative
