// Derivatives of whole images: of 8-bit pixels as 16-bit signed numbers, and of floats.
//
//     derive<3>(sobelX, source, result, border, value);      // 3x3 pixels; 5 for 5x5
//     gradient<3>(scharrX, scharrY, source, results, norm, border, value);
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

// The bytes of a work buffer for one derivative.
template<class Pixel>
constexpr Bytes derivativeBufferSize(ptrdiff_t width, int K)
{
    return sizeof(Pixel) == 1 ? 32 : roundedUp(width, 16) * K * sizeof(float) + 32;
}

// The same for both derivatives of an image together: a copy with its border, of a small image as a whole and of others
// a band, and a row of each derivative.
template<class Pixel>
constexpr Bytes gradientBufferSize(ptrdiff_t width, ptrdiff_t height, int K, int channels = 1)
{
    const ptrdiff_t shorter = std::min(width, height), longer = std::max(width, height);
    const int few = K == 3 ? 4 : 8, band = K == 3 ? 3 : 6, resultBytes = sizeof(Pixel) == 1 ? 2 : 4;
    const ptrdiff_t rows = shorter < few ? shorter + K - 1 : band;
    return Bytes(longer + K - 1) * rows * channels * sizeof(Pixel) + Bytes(2) * width * resultBytes;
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

// Those whose first pixel is null are not wanted.
template<class T>
struct GradientImages
{
    Image<T> gx, gy, magnitude;
    Image<float> angle;
};

// Two derivatives of an image in one pass, with the length and the direction of their vector.
template<int K, class X, class Y, class Pixel>
void gradient(const X& acrossColumns, const Y& acrossRows, const Image<const Pixel>& src,
              const GradientImages<Derived<Pixel>>& dst, QoriNormFlag norm, const Border& border, Pixel value)
{
    using T = Derived<Pixel>;
    constexpr ptrdiff_t widest = 512;
    uint8_t memory[size_t(derivedRowsBytes<Pixel>(widest, K, 2))];
    for (ptrdiff_t from = 0; from < src.width; from += widest) {
        const ptrdiff_t n = std::min(widest, src.width - from);
        auto write = [&](ptrdiff_t y, const auto& rowX, const auto& rowY) {
            T gx[widest], gy[widest];
            rowX.copyTo(gx, n);
            rowY.copyTo(gy, n);
            auto fill = [&](const auto& image, auto formula) {
                if (image.first) std::transform(gx, gx + n, gy, image.row(y) + from, formula);
            };
            fill(dst.gx, [](T a, T) { return a; });
            fill(dst.gy, [](T, T b) { return b; });
            fill(dst.magnitude,
                 [=](T a, T b) { return norm == qoriNormFlagL1 ? magnitudeL1(a, b) : magnitudeL2(a, b); });
            fill(dst.angle, angle);
        };
        deriveRows<K>(Strip<Pixel>{src, border, value, from, from + n}, memory, write, acrossColumns, acrossRows);
    }
}

} // namespace qor::filters::derivative
