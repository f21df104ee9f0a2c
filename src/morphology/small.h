// The smallest and most common elements, in one pass and in registers. The rows under the element are joined; the
// neighbours along the row are shifted in from the registers before and behind, and at the ends of the row from one
// that holds the few pixels beyond it.
#pragma once

#include "frame/scan.h"
#include "morphology/line.h"
#include "morphology/source.h"

namespace qor::morphology {

// A window has two steps. `down` gives the values whose neighbours along the row count, `across` the results from three
// registers of these. In both, at(i) reads row i of the window.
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
    template<int pixelBytes, class V>
    static V across(V before, V v, V behind, auto)
    {
        const V best = Best::of(Best::of(movedUp<pixelBytes>(v, before), v), movedDown<pixelBytes>(v, behind));
        if constexpr (reach == 1) return best;
        else return Best::of(Best::of(movedUp<2 * pixelBytes>(v, before), best), movedDown<2 * pixelBytes>(v, behind));
    }
};

// The members of the plus go in the order of the mask, which floats can tell.
template<class Best>
struct Plus
{
    static constexpr int side = 3;

    static auto down(auto at) { return at(1); }
    template<int pixelBytes, class V>
    static V across(V before, V v, V behind, auto at)
    {
        V best = filled(Best::neutral);
        for (const V member : {at(0), movedUp<pixelBytes>(v, before), v, movedDown<pixelBytes>(v, behind), at(2)})
            best = Best::of(best, member);
        return best;
    }
};

// A row of three registers or more, the last two of which overlap those before them.
template<class Window, int channels, class T>
[[gnu::flatten]] void filterSmallRow(T* out, ptrdiff_t n, const T* const* window, const T* beforeRow,
                                     const T* behindRow)
{
    using V = Register<T>;
    constexpr int lanes = perRegister<T>;
    const auto rows = held<Window::side>(window);
    auto at = [&](ptrdiff_t x) { return [&rows, x](int i) { return load(rows[i] + x); }; };
    auto down = [&](ptrdiff_t x) { return Window::down(at(x)); };
    auto write = [&](ptrdiff_t x, V before, V v, V behind) {
        store(out + x, Window::template across<channels * sizeof(T)>(before, v, behind, at(x)));
    };

    V before = load(beforeRow), v = down(0);
    for (ptrdiff_t x = 0; x < n - 2 * lanes; x += lanes) {
        const V behind = down(x + lanes);
        write(x, before, v, behind);
        before = v, v = behind;
    }
    const V lastButOne = down(n - 2 * lanes), last = down(n - lanes);
    write(n - 2 * lanes, down(n - 3 * lanes), lastButOne, last);
    write(n - lanes, lastButOne, last, load(behindRow));
}

template<class T>
bool suitsSmallElements(const Image<T>& image)
{
    return image.values() >= 3 * perRegister<T>;
}

template<class Window, class T>
void filterSmall(const Source<T>& source, const Image<T>& dst, Workspace work)
{
    constexpr int side = Window::side, reach = side / 2, lanes = perRegister<T>;
    const ptrdiff_t channels = dst.channels;
    auto filterRow = filterSmallRow<Window, 1, T>;
    if constexpr (sizeof(T) != 2) // pixels of 16 bits have one channel
        if (channels > 1) filterRow = channels == 3 ? filterSmallRow<Window, 3, T> : filterSmallRow<Window, 4, T>;

    ptrdiff_t columns[2 * reach]; // that stand for those before the row and behind it
    for (int i = 0; i < 2 * reach; ++i)
        columns[i] = source.columns.source(i - reach + (i < reach ? 0 : dst.width), dst.width);
    T ends[2 * lanes] = {}; // their values, which meet in the middle

    const RowsOf<T> rowAt(source, -reach, side, work);
    const T* rows[side] = {};
    for (ptrdiff_t y = 1 - side; y < dst.height; ++y) {
        for (int i = 1; i < side; ++i) rows[i - 1] = rows[i];
        rows[side - 1] = rowAt(y + reach) + source.columns.low * channels;
        if (y < 0) continue;

        T* end = ends + lanes - reach * channels;
        for (const ptrdiff_t column : columns)
            for (ptrdiff_t c = 0; c < channels; ++c) {
                oneByOne();
                *end++ = column == madeUp ? source.value[c]
                                          : Window::down([&](int i) { return rows[i][column * channels + c]; });
            }
        filterRow(dst.row(y), dst.values(), rows, ends, ends + lanes);
    }
}

} // namespace qor::morphology
