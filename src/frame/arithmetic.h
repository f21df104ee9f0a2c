// Arithmetic of one element that several families share; a plain loop over it vectorises.
#pragma once

#include "qorcv/types.h"

#include <algorithm>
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

// Division by a constant multiplies by its rounded reciprocal. By an infinity everything becomes +0, even a NaN.
inline QorResult divide(float* values, ptrdiff_t n, float divisor)
{
    if (divisor == 0) return qorResultDivideByZero;
    const float factor = 1 / divisor;
    for (ptrdiff_t i = 0; i < n; ++i) values[i] = factor == 0 ? 0 : values[i] * factor;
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
