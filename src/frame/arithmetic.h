// Arithmetic of one element that several families share; a plain loop over it vectorises.
#pragma once

#include "qorcv/types.h"

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <limits>

namespace qor {

template<class T, class Value>
constexpr T saturated(Value value)
{
    using Limits = std::numeric_limits<T>;
    return T(std::clamp<Value>(value, Limits::min(), Limits::max()));
}

// value times 2 to the power -factor, rounded to nearest with ties to even and saturated.
template<class T>
T scaled(int32_t value, int factor)
{
    const int64_t v = value;
    if (factor > 31) return 0;
    if (factor > 0) return saturated<T>((v + (int64_t(1) << (factor - 1)) - 1 + (v >> factor & 1)) >> factor);
    return saturated<T>(v * (int64_t(1) << std::min(-factor, 31)));
}

// The same for a real number, with a choice of roundings. NaN gives 0.
enum class Rounding { tiesToEven, towardZero, halvesUp };
template<class T, Rounding rounding = Rounding::tiesToEven>
T scaled(double value, int factor)
{
    double v = std::ldexp(value, -factor);
    if constexpr (rounding == Rounding::tiesToEven) v = std::nearbyint(v);
    if constexpr (rounding == Rounding::halvesUp) v = std::floor(v + 0.5);
    return std::isnan(v) ? T(0) : saturated<T>(v); // the conversion drops a fraction
}

// Division by a constant multiplies by its rounded reciprocal.
inline QorResult divide(float* values, ptrdiff_t n, float divisor)
{
    if (divisor == 0) return qorResultDivideByZero;
    const float factor = 1 / divisor;
    for (ptrdiff_t i = 0; i < n; ++i) values[i] *= factor;
    return qorResultOk;
}

// Copies pixels of four channels, of which the last one keeps its value.
template<class T>
void copyThreeOfFour(const T* from, T* to, ptrdiff_t pixels)
{
    for (ptrdiff_t i = 0; i < pixels; ++i)
        for (int c = 0; c < 3; ++c) to[4 * i + c] = from[4 * i + c];
}

} // namespace qor
