// Derivatives of 8-bit images, as 16-bit signed numbers, and of float images.
//
//     derive<3>(sobelX, source, result, border, value);      // 3x3 pixels; 5 for 5x5
//     magnitudeL2(gx, gy), angle(gx, gy)                     // of the gradient at one pixel
#pragma once

#include "filters/derivative/short_rows.h"
#include "filters/ring.h"
#include "frame/arithmetic.h"

#include <cmath>
#include <cstdlib>
#include <tuple>

namespace qor {

// A weighted sum of neighbours b0, b1, ..., one for three and one for five of them. The order of operations counts:
// floats round after each of them.
template<class... Sums>
struct Factor : Sums...
{
    using Sums::operator()...;
};
template<class... Sums>
Factor(Sums...) -> Factor<Sums...>;

namespace factors {

// k * a + c, for floats with one rounding.
template<class T>
constexpr T join(int k, T a, T c)
{
    if constexpr (std::is_floating_point_v<T>) return std::fma(float(k), a, c);
    else return k * a + c;
}

inline constexpr Factor falling{
    [](auto b0, auto, auto b2) { return b0 - b2; },
    [](auto b0, auto b1, auto, auto b3, auto b4) { return join(2, b1 - b3, b0 - b4); },
};
inline constexpr Factor rising{
    [](auto b0, auto, auto b2) { return b2 - b0; },
    [](auto b0, auto b1, auto, auto b3, auto b4) { return join(2, b3 - b1, b4 - b0); },
};
inline constexpr Factor smooth{
    [](auto b0, auto b1, auto b2) { return join(2, b1, b0 + b2); },
    [](auto b0, auto b1, auto b2, auto b3, auto b4) { return join(4, b1 + b3, join(6, b2, b0 + b4)); },
};
inline constexpr Factor second{
    [](auto b0, auto b1, auto b2) { return join(-2, b1, b0 + b2); },
    [](auto b0, auto, auto b2, auto, auto b4) { return join(-2, b2, b0 + b4); },
};
inline constexpr Factor scharr{[](auto b0, auto b1, auto b2) { return join(10, b1, 3 * (b0 + b2)); }};
inline constexpr Factor sum{[](auto b0, auto b1, auto b2) { return b0 + b1 + b2; }};

} // namespace factors

// A derivative is one factor along the rows and then one down the columns.
template<class Along, class Down>
struct Derivative
{
    Along along;
    Down down;
};
template<class Along, class Down>
Derivative(Along, Down) -> Derivative<Along, Down>;

// Across columns (X) the signs differ: left minus right, or right minus left. Across rows (Y) it is lower minus upper.
inline constexpr Derivative sobelX{factors::falling, factors::smooth};
inline constexpr Derivative sobelNegatedX{factors::rising, factors::smooth};
inline constexpr Derivative sobelY{factors::smooth, factors::rising};
inline constexpr Derivative scharrX{factors::rising, factors::scharr};
inline constexpr Derivative scharrY{factors::scharr, factors::rising};
inline constexpr Derivative prewittX{factors::falling, factors::sum};
inline constexpr Derivative prewittY{factors::sum, factors::rising};
inline constexpr Derivative sobelSecondX{factors::second, factors::smooth};
inline constexpr Derivative sobelSecondY{factors::smooth, factors::second};

// out[x] = the factor of the elements x of K rows.
template<int K, class Factor, class T, class Result>
void combineRows(const Factor& factor, const std::array<const T*, K>& rows, Result* out, ptrdiff_t from, ptrdiff_t to)
{
    auto combine = [&](auto... row) {
        for (ptrdiff_t x = from; x < to; ++x) out[x] = Result(factor(+row[x]...));
    };
    std::apply(combine, rows);
}

template<int K, class T>
std::array<const T*, K> spaced(const T* first, ptrdiff_t distance)
{
    std::array<const T*, K> rows;
    for (int i = 0; i < K; ++i) rows[i] = first + i * distance;
    return rows;
}

template<int K, class Factor, class T>
T ofEqualNeighbours(const Factor& factor, T value)
{
    std::array<T, K> neighbours;
    neighbours.fill(value);
    return std::apply(factor, neighbours);
}

// The pixel that a constant row is filtered as. Where the weights sum up to 0 it is 0, so that an infinite border value
// gives 0 and not NaN.
template<int K, class Factor, class Pixel>
Pixel constantRow(const Factor& along, Pixel value)
{
    return ofEqualNeighbours<K>(along, 1) == 0 ? Pixel(0) : value;
}

// The width up to which rows are so short that each costs more by itself than its pixels do.
template<class Result>
constexpr ptrdiff_t narrowWidth = 1024 / sizeof(Result);

// The columns [from, to) of a derivative, with memory for K rows of results.
template<int K, class Along, class Down, class Pixel, class Result>
void deriveColumns(const Derivative<Along, Down>& derivative, const Image<const Pixel>& src, const Image<Result>& dst,
                   const Border& border, Pixel value, ptrdiff_t from, ptrdiff_t to, Result* memory)
{
    constexpr int reach = K / 2;
    Pixel patch[6 * reach];
    const Result* window[K];
    const Ring<Result> ring{memory, to - from, K, window};
    const WindowRows<Pixel> rows{src, border.columns, &value, reach, reach, patch};
    const auto constant = ofEqualNeighbours<K>(derivative.along, +constantRow<K>(derivative.along, value));

    auto makeRow = [&](ptrdiff_t y, Result* out) {
        if (y == madeUp) {
            std::fill_n(out, to - from, Result(constant));
            return;
        }
        for (const auto& part : rows.parts(y))
            combineRows<K>(derivative.along, spaced<K>(part.window, 1), out - from, std::max(from, part.from),
                           std::min(to, part.to));
    };
    auto writeRow = [&](ptrdiff_t y, const Result* const* results) {
        combineRows<K>(derivative.down, held<K>(results), dst.row(y) + from, 0, to - from);
    };
    filterRows(ring, src.height, reach, border.rows, makeRow, writeRow);
}

template<int K, class Along, class Down, class Pixel, class Result>
void deriveNarrow(const Derivative<Along, Down>& derivative, const Image<const Pixel>& src, const Image<Result>& dst,
                  const Border& border, Pixel value)
{
    constexpr ptrdiff_t side = K / 2, room = 16 * narrowWidth<Result>;
    constexpr Reach reach{side, side, side, side};
    const ptrdiff_t pitch = reach.pitch(src.width);
    Result results[room];
    filterShortRows<room>(src, reach, border, value, constantRow<K>(derivative.along, value),
                          [&](ptrdiff_t top, ptrdiff_t bottom, const Pixel* pixels) {
                              combineRows<K>(derivative.along, spaced<K>(pixels, 1), results, 0,
                                             (bottom - top + 2 * side) * pitch - 2 * side);
                              for (ptrdiff_t y = top; y < bottom; ++y)
                                  combineRows<K>(derivative.down, spaced<K>(results + (y - top) * pitch, pitch),
                                                 dst.row(y), 0, src.width);
                          });
}

// Derives over K x K pixels, K being 3 or 5, into another image.
template<int K, class Along, class Down, class Pixel, class Result>
void derive(const Derivative<Along, Down>& derivative, const Image<const Pixel>& src, const Image<Result>& dst,
            const Border& border, Pixel value)
{
    if (src.width <= narrowWidth<Result>) return deriveNarrow<K>(derivative, src, dst, border, value);
    constexpr ptrdiff_t widest = 8192 / sizeof(Result); // K rows of results stay in the first cache
    Result results[K * widest];
    const ptrdiff_t tiles = (src.width + widest - 1) / widest;
    for (ptrdiff_t i = 0; i < tiles; ++i)
        deriveColumns<K>(derivative, src, dst, border, value, src.width * i / tiles, src.width * (i + 1) / tiles,
                         results);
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

// Derives a float image in place, with a work buffer of `derivativeBufferSize` bytes.
template<int K, class Along, class Down>
void deriveInPlace(const Derivative<Along, Down>& derivative, const Image<float>& image, const Border& border,
                   float value, void* buffer)
{
    const Image<const float> src{image.first, image.step, image.width, image.height};
    deriveColumns<K>(derivative, src, image, border, value, 0, image.width,
                     Workspace(buffer).take<float>(K * image.width));
}

// The length of a gradient, in the type of its two parts.
template<class T>
T magnitudeL1(T gx, T gy)
{
    return T(std::abs(gx) + std::abs(gy));
}
inline float magnitudeL2(float gx, float gy) { return std::sqrt(std::fma(gx, gx, gy * gy)); }
inline int16_t magnitudeL2(int16_t gx, int16_t gy)
{
    const double x = gx, y = gy;
    return saturated<int16_t>(int(std::sqrt(x * x + y * y) + 0.5)); // never halfway between two integers
}

// Its direction, from -pi to pi.
inline float angle(float gx, float gy) { return std::atan2(gy, gx); }

} // namespace qor
