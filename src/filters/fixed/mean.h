// The mean of 3x3 and 5x5 pixels.
#pragma once

#include "filters/fixed/window.h"

namespace qor::filters::fixed {

// Sums each row of the window, adds these sums down the columns and lets `part` multiply the total
// by a reciprocal. Words and floats each have their own overload of `part`. The order of additions
// is spelled out since floats round differently in another one.
template<int size>
struct Mean;

template<>
struct Mean<3>
{
    static constexpr int size = 3;
    static constexpr std::tuple sums{
        RowSum{3, [](auto b) { return (b[0] + b[2]) + b[1]; }, [](auto b) { return (b[0] + b[1]) + b[2]; }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](auto s) { return part((s[0] + s[1]) + s[2]); });
    }

    // Rounds to the nearest: a sum of 4 gives 9 * 7280 = 65520, just below 65536, hence 0, and a
    // sum of 5 gives 72800, hence 1. A factor of 7282 would already lift the 4 to 1.
    static Words part(Words sum) { return highProduct((sum + 5).bits, filled<uint16_t>(7280)); }
    static auto part(auto sum) { return sum * (1.0f / 9); }
};

template<>
struct Mean<5>
{
    static constexpr int size = 5;
    static constexpr std::tuple sums{RowSum{5, [](auto b) { return ((b[0] + b[4]) + b[2]) + (b[1] + b[3]); },
                                            [](auto b) { return (((b[0] + b[1]) + b[2]) + b[3]) + b[4]; },
                                            [](auto b) { return (b[2] + b[3]) + ((b[0] + b[1]) + b[4]); }}};

    // Output rows go in pairs, which share the sum of four rows: first those above the last two, then these. Of an odd
    // number one is left alone.
    static void join(ptrdiff_t y, ptrdiff_t height, auto write)
    {
        // Of 7 rows, 0 to 4 form the pairs 0-1 and 2-3 with 4 alone, and 5-6 are the last pair. A
        // single row is alone, too.
        const ptrdiff_t lastPair = std::max<ptrdiff_t>(height - 2, 0);
        const ptrdiff_t top = y < lastPair ? 0 : lastPair, bottom = y < lastPair ? lastPair : height;
        auto fromTop = [](auto s) { return part((((s[0] + s[1]) + s[2]) + s[3]) + s[4]); };
        if ((y - top) % 2)
            write([](auto s) { return part(((s[0] + s[1]) + (s[2] + s[3])) + s[4]); },
                  [](auto s) { return part((((s[4] + s[0]) + s[1]) + s[2]) + s[3]); });
        else if (y + 1 < bottom) write([](auto s) { return part(((s[1] + s[2]) + (s[3] + s[4])) + s[0]); }, fromTop);
        else write([](auto s) { return part(((s[1] + s[2]) + s[0]) + (s[3] + s[4])); }, fromTop);
    }

    static Words part(Words sum) { return highProduct(sum.bits, filled<uint16_t>(2621)); }
    static auto part(auto sum) { return sum * (1.0f / 25); }
};

} // namespace qor::filters::fixed
