// Elementary operations that no exported function needs as they stand here. Each takes single elements: a plain loop
// makes it one of rows or images.
#pragma once

#include "frame/arithmetic.h"
#include "frame/registers.h"

#include <concepts>

namespace qor {

enum class Rounding { tiesToEven, towardZero, halvesUp, halvesAway };

// value times 2 to the power -factor, rounded and saturated, whatever the caller's rounding mode. NaN gives 0.
template<class T, Rounding rounding = Rounding::tiesToEven>
T scaled(long double value, int factor) // holds every integer of 64 bits
{
    long double v = std::ldexp(value, -std::clamp(factor, -4096, 4096));
    if (rounding == Rounding::tiesToEven && std::isfinite(v)) v -= std::remainder(v, 1.0L);
    if constexpr (rounding == Rounding::halvesUp) v = std::floor(v + 0.5L);
    if constexpr (rounding == Rounding::halvesAway) v = std::round(v);
    return std::isnan(v) ? T(0) : saturated<T>(v); // the conversion drops a fraction
}

// Of integers of 8 or 16 bits: the exact result is scaled.
template<std::integral T>
T scaledDifference(T minuend, T subtrahend, int factor)
{
    return scaled<T>(minuend - subtrahend, factor);
}
template<std::integral T>
T scaledProduct(T a, T b, int factor)
{
    return scaled<T>(int64_t(a) * b, factor);
}
inline int16_t scaledMagnitude(int16_t x, int16_t y, int factor)
{
    return scaled<int16_t>(root(double(x) * x + double(y) * y), factor);
}

// The square roots of n values, which they may replace. False if one was below 0: its root is a NaN.
inline bool roots(const float* values, float* out, ptrdiff_t n)
{
    const bool real = std::none_of(values, values + n, [](float value) { return value < 0; });
    for (ptrdiff_t i = 0; i < n; ++i) out[i] = root(values[i]);
    return real;
}

// The magnitudes of n pairs that lie side by side.
inline void magnitudesOfPairs(const float* pairs, float* out, ptrdiff_t n)
{
    for (ptrdiff_t i = 0; i < n; ++i)
        out[i] = root(fma(pairs[2 * i], pairs[2 * i], pairs[2 * i + 1] * pairs[2 * i + 1]));
}
inline void magnitudesOfPairs(const int16_t* pairs, int16_t* out, ptrdiff_t n, int factor)
{
    for (ptrdiff_t i = 0; i < n; ++i) out[i] = scaledMagnitude(pairs[2 * i], pairs[2 * i + 1], factor);
}

// What lies beyond a threshold becomes `value`, and so does a NaN. With the threshold as the value, that is a clamp.
enum class Beyond { below, above };
template<Beyond side, class T>
T thresholded(T x, T threshold, T value)
{
    if (x == threshold) return threshold; // a zero takes its sign
    return (side == Beyond::below ? x > threshold : x < threshold) ? x : value;
}

// n bytes to every fourth place, and back.
inline void spreadToFourths(const uint8_t* from, uint8_t* to, ptrdiff_t n)
{
    for (ptrdiff_t i = 0; i < n; ++i) to[4 * i] = from[i];
}
inline void gatherFourths(const uint8_t* from, uint8_t* to, ptrdiff_t n)
{
    for (ptrdiff_t i = 0; i < n; ++i) to[i] = from[4 * i];
}

// The C library's functions of doubles are right to an ulp for every argument, huge angles too.
inline double exponential(double x) { return std::exp(x); }
inline std::array<double, 2> sineAndCosine(double angle) { return {std::sin(angle), std::cos(angle)}; }

} // namespace qor
