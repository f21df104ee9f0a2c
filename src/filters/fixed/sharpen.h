// Filters that set a pixel off against those around it, for 8- and 16-bit pixels and floats of one, three or four
// channels. Integers are saturated. No exported function uses them yet.
#pragma once

#include "filters/fixed/window.h"
#include "frame/arithmetic.h"

namespace qor {

inline constexpr auto total = [](const auto& values) {
    auto sum = values[0];
    for (size_t i = 1; i < values.size(); ++i) sum = sum + values[i];
    return sum;
};

// value / 2^shift: saturated integers, rounded to nearest with ties to even, or floats.
template<class Pixel, int shift, class Value>
auto shifted(Value value)
{
    if constexpr (std::is_same_v<Value, int>) return scaled<Pixel>(value, shift);
    else return value * (1.0f / (1 << shift));
}

// The kernel has size * size - 1 at its centre and -1 around it.
template<class Pixel, int length>
struct HighPass
{
    static constexpr int size = length;
    static constexpr std::tuple sums{RowSum{size, total}, RowSum{1, [](const auto& b) { return b[size / 2]; }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](const auto& rows, const auto& centres) {
            return shifted<Pixel, 0>(size * size * centres[size / 2] - total(rows));
        });
    }
};

// Twice the pixel less an eighth of its neighbours.
template<class Pixel>
struct Sharpen
{
    static constexpr int size = 3;
    static constexpr auto sums = HighPass<Pixel, size>::sums;

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](const auto& rows, const auto& centres) { return shifted<Pixel, 3>(17 * centres[1] - total(rows)); });
    }
};

// Pixels of four channels keep their fourth value.
//     -1 -3 -4 -3 -1
//     -3  0  6  0 -3
//     -4  6 20  6 -4
//     -3  0  6  0 -3
//     -1 -3 -4 -3 -1
template<class Pixel>
struct RoundLaplacian
{
    static constexpr int size = 5;
    static constexpr std::tuple sums{
        RowSum{-12, [](const auto& b) { return -1 * (b[0] + b[4]) - 3 * (b[1] + b[3]) - 4 * b[2]; }},
        RowSum{0, [](const auto& b) { return 6 * b[2] - 3 * (b[0] + b[4]); }},
        RowSum{24, [](const auto& b) { return 20 * b[2] + 6 * (b[1] + b[3]) - 4 * (b[0] + b[4]); }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](const auto& outer, const auto& inner, const auto& centre) {
            return shifted<Pixel, 0>(((outer[0] + outer[4]) + (inner[1] + inner[3])) + centre[2]);
        });
    }
};

} // namespace qor
