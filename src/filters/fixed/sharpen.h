// Filters that set a pixel off against those around it, for 8- and 16-bit pixels and floats of one, three or four
// channels. Their sums are floats, which hold every sum of integers exactly. No exported function uses them yet.
#pragma once

#include "filters/fixed/window.h"

namespace qor::filters::fixed {

inline constexpr auto total = [](const auto& values) {
    auto sum = values[0];
    for (size_t i = 1; i < values.size(); ++i) sum = sum + values[i];
    return sum;
};

// The kernel has size * size - 1 at its centre and -1 around it.
template<int length>
struct HighPass
{
    static constexpr int size = length;
    static constexpr std::tuple sums{RowSum{size, total}, RowSum{1, [](const auto& b) { return b[size / 2]; }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](const auto& rows, const auto& centres) { return size * size * centres[size / 2] - total(rows); });
    }
};

// Twice the pixel less an eighth of its neighbours.
struct Sharpen
{
    static constexpr int size = 3;
    static constexpr auto sums = HighPass<size>::sums;

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](const auto& rows, const auto& centres) { return (17 * centres[1] - total(rows)) * 0.125f; });
    }
};

// Images of four channels keep their fourth one.
//     -1 -3 -4 -3 -1
//     -3  0  6  0 -3
//     -4  6 20  6 -4
//     -3  0  6  0 -3
//     -1 -3 -4 -3 -1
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
            return ((outer[0] + outer[4]) + (inner[1] + inner[3])) + centre[2];
        });
    }
};

} // namespace qor::filters::fixed
