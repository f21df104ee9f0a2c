// The kernels of derivatives over 3x3 and 5x5 pixels, on registers of floats or of 16-bit integers.
#pragma once

#include "frame/registers.h"

namespace qor::filters::derivative {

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
inline Floats join(int16_t k, Floats a, Floats c) { return fma(filled<float>(k), a, c); }
inline Register<int16_t> join(int16_t k, Register<int16_t> a, Register<int16_t> c) { return k * a + c; }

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
inline constexpr Factor centre{[](auto, auto b1, auto) { return b1; }};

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
inline constexpr Derivative centralX{factors::rising, factors::centre};
inline constexpr Derivative centralY{factors::centre, factors::rising};
inline constexpr Derivative prewittX{factors::falling, factors::sum};
inline constexpr Derivative prewittY{factors::sum, factors::rising};
inline constexpr Derivative sobelSecondX{factors::second, factors::smooth};
inline constexpr Derivative sobelSecondY{factors::smooth, factors::second};

} // namespace qor::filters::derivative
