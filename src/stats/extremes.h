// The smallest and the largest of the selected pixels, and the first pixels that hold them: the topmost, and of these
// the leftmost.
#pragma once

#include "stats/pixels.h"

namespace qor::stats {

// The best value so far, and the first row that holds it.
template<class T, bool largest>
struct Extreme
{
    T value;
    ptrdiff_t row;

    // Each lane holds the best of `value` and some pixels of row y.
    void meet(Register<T> lanes, ptrdiff_t y)
    {
        if (sameBits(lanes, filled(value))) return;
        value = largest ? std::ranges::max(elements(lanes)) : std::ranges::min(elements(lanes));
        row = y;
    }
    bool isFinal() const
    {
        using Limits = std::numeric_limits<T>;
        return Limits::is_integer && value == (largest ? Limits::max() : Limits::min());
    }
};

// The first selected pixel of a row whose value `fits`, or the width of the row.
template<class T, int channels, bool masked, class Fits>
ptrdiff_t firstPixel(const Area<T, 1, channels, masked>& area, ptrdiff_t y, Fits fits)
{
    auto find = [&](const auto& pixels) {
        return std::countr_zero(uint64_t(bitsOf(fits(pixels(0)) & ~pixels.unselected())));
    };
    const auto row = area.row(y);
    ptrdiff_t x = 0;
    for (; x + perRegister<T> <= area.width; x += perRegister<T>)
        if (const ptrdiff_t i = find(row.from(x)); i < perRegister<T>) return x + i;
    if (x < area.width) x += find(row.from(x, area.width - x));
    return std::min(x, area.width);
}

// Writes the results that are not null. False if no pixel is selected. Without `flatten`, small 16-bit images take a
// fifth longer.
template<class T, int channels, bool masked, class Value>
[[gnu::flatten]] bool findExtremes(const Area<T, 1, channels, masked>& area, Value* leastResult, Value* mostResult,
                                   QoriPos* leastAt, QoriPos* mostAt)
{
    ptrdiff_t x = area.width, y = -1;
    while (x == area.width) {
        if (++y == area.height) return false;
        x = firstPixel(area, y, [](auto) { return ~Mask<T>{}; });
    }

    const T first = area.row(y).one(x)(0);
    const Register<T> neutral = filled(first);
    Extreme<T, false> least{first, y};
    Extreme<T, true> most{first, y};
    const bool wantsLeast = leastResult || leastAt, wantsMost = mostResult || mostAt;
    for (; y < area.height; ++y) {
        Register<T> low = filled(least.value), high = filled(most.value);
        auto meet = [&](const auto& pixels) {
            const Register<T> selected = choose(pixels.unselected(), neutral, pixels(0));
            low = smaller(selected, low);
            high = larger(selected, high);
        };
        const auto row = area.row(y);
#pragma GCC unroll 2 // else bytes take up to a third longer
        for (x = 0; x + perRegister<T> <= area.width; x += perRegister<T>) meet(row.from(x));
        if (x < area.width) meet(row.from(x, area.width - x));
        least.meet(low, y);
        most.meet(high, y);
        if ((!wantsLeast || least.isFinal()) && (!wantsMost || most.isFinal())) break;
    }

    auto positionOf = [&](T value, ptrdiff_t row) {
        const ptrdiff_t column = firstPixel(area, row, [=](Register<T> pixels) { return pixels == value; });
        // A NaN equals no pixel, not even itself.
        return QoriPos{int32_t(std::min(column, area.width - 1)), int32_t(row)};
    };
    if (leastResult) *leastResult = least.value;
    if (mostResult) *mostResult = most.value;
    if (leastAt) *leastAt = positionOf(least.value, least.row);
    if (mostAt) *mostAt = positionOf(most.value, most.row);
    return true;
}

// The extremes of all three channels: three of each result.
template<class T>
void findExtremesOfChannels(const Image<const T>& image, T* least, T* most, QoriPos* leastAt, QoriPos* mostAt)
{
    for (int i = 0; i < 3; ++i) {
        const Area<T, 1, 3, false> area{{image}, {}, Channel<T, 3>(i)};
        findExtremes(area, least + i, most + i, leastAt + i, mostAt + i);
    }
}

} // namespace qor::stats
