// The mean of 3x3 and 5x5 pixels.
#pragma once

#include "filters/fixed/window.h"

namespace qor {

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
        write([](auto s) { return ninth((s[0] + s[1]) + s[2]); });
    }

private:
    static Words ninth(Words sum) { return _mm256_mulhi_epi16((sum + 5).all, _mm256_set1_epi16(7280)); }
    static auto ninth(auto sum) { return sum * (1.0f / 9); }
};

template<>
struct Mean<5>
{
    static constexpr int size = 5;
    static constexpr std::tuple sums{RowSum{5, [](auto b) { return ((b[0] + b[4]) + b[2]) + (b[1] + b[3]); },
                                            [](auto b) { return (((b[0] + b[1]) + b[2]) + b[3]) + b[4]; },
                                            [](auto b) { return (b[2] + b[3]) + ((b[0] + b[1]) + b[4]); }}};

    // Output rows go in pairs that share the sum of four rows. The last two are a pair; with an odd height the row
    // above them is alone.
    static void join(ptrdiff_t y, ptrdiff_t height, auto write)
    {
        const bool odd = height % 2, lastPair = y >= height - 2;
        auto inOrder = [](auto s) { return part((((s[0] + s[1]) + s[2]) + s[3]) + s[4]); };
        if (odd && y == std::max<ptrdiff_t>(height - 3, 0))
            write([](auto s) { return part(((s[1] + s[2]) + s[0]) + (s[3] + s[4])); }, inOrder);
        else if (y % 2 == (odd && lastPair))
            write([](auto s) { return part(((s[1] + s[2]) + (s[3] + s[4])) + s[0]); }, inOrder);
        else
            write([](auto s) { return part(((s[0] + s[1]) + (s[2] + s[3])) + s[4]); },
                  [](auto s) { return part((((s[4] + s[0]) + s[1]) + s[2]) + s[3]); });
    }

private:
    static Words part(Words sum) { return _mm256_mulhi_epi16(sum.all, _mm256_set1_epi16(2621)); }
    static auto part(auto sum) { return sum * (1.0f / 25); }
};

} // namespace qor
