// Arithmetic of one element that several families share; a plain loop over it vectorises.
#pragma once

#include <algorithm>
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

} // namespace qor
