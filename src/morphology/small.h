// The smallest and most common elements, in one pass and in registers. The rows under the element are joined; the
// neighbours along the row are shifted in from the registers before and behind, and at the ends of the row from one
// that holds the few pixels beyond it.
#pragma once

#include "frame/scan.h"
#include "morphology/line.h"
#include "morphology/source.h"

namespace qor::morphology {

// A window has two steps. `down` gives the values whose neighbours along the row count, `across` the results from the
// registers of these: left(one) is the one a pixel before v. In both, at(i) reads row i of the window.
template<class Best, int reach>
struct FullSquare
{
    static constexpr int side = 2 * reach + 1;

    static auto down(auto at)
    {
        auto best = at(0);
        for (int i = 1; i < side; ++i) best = Best::of(best, at(i));
        return best;
    }
    template<class V>
    static V across(const auto& left, V v, const auto& right, auto)
    {
        const V best = Best::of(Best::of(left(one), v), right(one));
        if constexpr (reach == 1) return best;
        else return Best::of(Best::of(left(two), best), right(two));
    }
};

// The members of the plus go in the order of the mask, which floats can tell.
template<class Best>
struct Plus
{
    static constexpr int side = 3;

    static auto down(auto at) { return at(1); }
    template<class V>
    static V across(const auto& left, V v, const auto& right, auto at)
    {
        V best = filled(Best::neutral);
        for (const V member : {at(0), left(one), v, right(one), at(2)}) best = Best::of(best, member);
        return best;
    }
};

// A row for which `suitsSmallElements` holds.
template<class Window, int channels, class T>
void filterSmallRow(T* out, ptrdiff_t n, const T* const* window, const T* beforeRow, const T* behindRow)
{
    using V = Register<T>;
    constexpr int lanes = perRegister<T>, reach = Window::side / 2 * channels;
    const auto rows = held<Window::side>(window);
    auto at = [&](ptrdiff_t x) { return [&rows, x](int i) { return load(rows[i] + x); }; };
    auto down = [&](ptrdiff_t x) { return Window::down(at(x)); };
    auto write = [&](ptrdiff_t x, const auto& left, V v, const auto& right) {
        store(out + x, Window::across(left, v, right, at(x)));
    };
    // Neighbours are shifted in from the registers beside v.
    auto shiftedUp = [](V v, V before) {
        return [=](auto by) { return movedUp<by * channels * sizeof(T)>(v, before); };
    };
    auto shiftedDown = [](V v, V behind) {
        return [=](auto by) { return movedDown<by * channels * sizeof(T)>(v, behind); };
    };

    V before = load(beforeRow), v = down(0);
    ptrdiff_t x = 0;
#pragma GCC unroll 2
    for (; x + 2 * lanes <= n; x += lanes) {
        const V behind = down(x + lanes);
        write(x, shiftedUp(v, before), v, shiftedDown(v, behind));
        before = v, v = behind;
    }
    const ptrdiff_t last = n - lanes, lastButOne = last - lanes;
    if (x < last) {
        // Only results from x to last are missing. If these are few, all their neighbours behind lie in v; and the
        // other way might read before the row.
        if (last - x <= lanes - reach) {
            write(x, shiftedUp(v, before), v, shiftedDown(v, v));
        } else {
            auto read = [&](auto by) { return down(lastButOne - by * channels); };
            write(lastButOne, read, down(lastButOne), shiftedDown(down(lastButOne), down(last)));
        }
        before = down(lastButOne), v = down(last);
    }
    write(last, shiftedUp(v, before), v, shiftedDown(v, load(behindRow)));
}

// Two registers are enough, but of wide pixels three.
template<class T>
bool suitsSmallElements(const Image<T>& image)
{
    return image.values() >= (image.channels * sizeof(T) <= 8 ? 2 : 3) * perRegister<T>;
}

// Without `flatten`, small pictures take a fifth longer.
template<class Window, int channels, class T>
[[gnu::flatten]] void filterSmall(const Source<T>& source, const Image<T>& dst, Workspace work)
{
    constexpr int side = Window::side, reach = side / 2, lanes = perRegister<T>;
    ptrdiff_t columns[2 * reach]; // that stand for those before the row and behind it
    for (int i = 0; i < 2 * reach; ++i)
        columns[i] = source.columns.source(i - reach + (i < reach ? 0 : dst.width), dst.width);
    const bool areAlike = std::ranges::count(columns, madeUp) == 2 * reach; // in all rows

    // The pixels beyond the ends are made for a few rows at once: a register waits long if its elements were written
    // just before it is read. Row by row, small pictures take up to twice as long.
    constexpr int band = 8;
    const RowsOf<T> rowAt(source, -reach, side, work);
    const T* rows[band + side - 1];
    T ends[band][2 * lanes] = {}; // which meet in the middle
    for (ptrdiff_t y = 0; y < dst.height; y += band) {
        const ptrdiff_t count = std::min<ptrdiff_t>(band, dst.height - y);
        for (ptrdiff_t i = 0; i < count + side - 1; ++i) {
            rows[i] = rowAt(y + i - reach) + source.columns.low * channels;
            prefetch(rows[i]); // the processor's own fetching starts anew at every row and page
            prefetch(rows[i] + dst.values() - 1);
        }
        // Those that are alike are made once.
        const ptrdiff_t newEnds = !areAlike ? count : y == 0 ? band : 0;
        for (ptrdiff_t i = 0; i < newEnds; ++i) {
            T* end = ends[i] + lanes - reach * channels;
            for (const ptrdiff_t column : columns)
                for (int c = 0; c < channels; ++c)
                    *end++ = column == madeUp ? source.value[c]
                                              : Window::down([&](int k) { return rows[i + k][column * channels + c]; });
        }
        for (ptrdiff_t i = 0; i < count; ++i)
            filterSmallRow<Window, channels>(dst.row(y + i), dst.values(), rows + i, ends[i], ends[i] + lanes);
    }
}

template<class Window, class T>
void filterSmall(const Source<T>& source, const Image<T>& dst, Workspace work)
{
    if constexpr (sizeof(T) != 2) { // pixels of 16 bits have one channel
        if (dst.channels == 3) return filterSmall<Window, 3>(source, dst, work);
        if (dst.channels == 4) return filterSmall<Window, 4>(source, dst, work);
    }
    filterSmall<Window, 1>(source, dst, work);
}

} // namespace qor::morphology
