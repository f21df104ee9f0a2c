// Chamfer distances in two passes over the map: one carries them down and to the right, the other up and to the left.
#pragma once

#include "distance/map.h"
#include "frame/arithmetic.h"
#include "frame/scan.h"

namespace qor::distance {

// Holds sums and multiples of any weights.
template<class T>
using Weight = std::conditional_t<std::is_same_v<T, float>, float, int64_t>;

// The weights of a mask.
template<class T>
struct Chamfer
{
    Weight<T> axial, diagonal, knight;
};

// One pass: from the top left down (way 1), or from the bottom right up (way -1). Rows and columns count in its order.
// The mask has the first `kinds` kinds of steps: axial, diagonal, knight's.
template<class T, int way, int kinds>
class Pass
{
public:
    Pass(const Image<T>& map, const Chamfer<T>& mask)
        : first(way > 0 ? map.first : map.row(map.height - 1) + map.width - 1),
          stride(way * map.step / ptrdiff_t(sizeof(T))), width(map.width), height(map.height), mask(mask)
    {
        for (int i = 0; i < lanes; ++i)
            ramp[way > 0 ? i : lanes - 1 - i] = T(std::min<Weight<T>>(farthest<T>, (i % group + 1) * mask.axial));
    }

    // Lowers row y, and perhaps some more. Returns the next.
    ptrdiff_t lowerRows(ptrdiff_t y) const
    {
        const int inner = std::max(margin, 1); // the first row and column whose neighbours before them all exist
        const ptrdiff_t from = inFours ? 4 : inner,
                        to = width - margin; // for registers of floats; integers fill the row
        if (y < inner || isBottom(y) || width < lanes + (isFloat ? from + margin : inner)) {
            lowerPixels(y, 0, width);
        } else if constexpr (!isFloat) {
            lowerRow(y);
        } else if constexpr (way < 0) {
            const ptrdiff_t rows = std::min<ptrdiff_t>(8, height - y);
            lowerTogether(y, rows, from, to);
            return y + rows;
        } else {
            lowerPixels(y, 0, from);
            lowerPixels(y, lowerGroups(y, from, to), width);
        }
        return y + 1;
    }

private:
    using V = Register<T>;
    using Row = Along<way>;

    static constexpr int margin = kinds - 1; // pixels at the ends, and rows, that lack some of their neighbours
    static constexpr int lanes = perRegister<T>, group = lanes / 2;

    // Float sums round, so their order counts. On the way down they are formed in groups of four from column 4 on: a
    // pixel takes from a zero in its group or from the pixel before the group, by as many steps at once.
    static constexpr bool isFloat = std::is_same_v<T, float>, inFours = isFloat && way > 0;

    // Integers saturate.
    static V weights(Weight<T> weight) { return filled(isFloat ? T(weight) : saturated<T>(weight)); }
    static V plus(V a, V b)
    {
        if constexpr (isFloat) return a + b;
        else return saturatedSum(a, b);
    }

    T* pixel(ptrdiff_t x, ptrdiff_t y) const { return first + way * x + y * stride; }
    // The register from pixel x on, as it lies in memory.
    T* place(ptrdiff_t x, ptrdiff_t y) const { return pixel(x, y) - (way > 0 ? 0 : lanes - 1); }

    // Two diagonal steps may be the cheapest way along a row. In the bottom row they lead through the row above, which
    // the pass up has yet to reach, so there they count as one step.
    bool isBottom(ptrdiff_t y) const
    {
        if (kinds != 2 || height == 1) return false;
        return way > 0 ? y == height - 1 : y == 0 && mask.diagonal < mask.axial;
    }

    // Pixels [from, to) of a row one by one.
    void lowerPixels(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to) const
    {
        const bool isWhole = y >= std::max(margin, 1);
        const ptrdiff_t inGroups = inFours && isWhole && !isBottom(y) ? (width - margin) / 4 * 4 : 0;
        const Weight<T> twoSteps = isBottom(y) ? 2 * std::min(mask.axial, mask.diagonal) : farthest<T>;
        for (ptrdiff_t x = from; x < to; ++x) {
            const int back = 4 <= x && x < inGroups ? x % 4 + 1 : 1; // to the pixel before the group
            if (isWhole && 2 <= x && x < width - 2) lowerPixel<true>(x, y, back, twoSteps);
            else lowerPixel<false>(x, y, back, twoSteps);
        }
    }

    // As a call it makes a pass take up to twice as long.
    template<bool isInner>
    [[gnu::always_inline]] void lowerPixel(ptrdiff_t x, ptrdiff_t y, int back, Weight<T> twoSteps) const
    {
        Weight<T> lowest = *pixel(x, y);
        auto term = [&](int dx, int dy, Weight<T> weight) {
            if (isInner || (x + dx >= 0 && x + dx < width && y + dy >= 0))
                lowest = std::min(lowest, *pixel(x + dx, y + dy) + weight);
        };
        for (const int side : {-1, 1}) {
            if (kinds > 1) term(side, -1, mask.diagonal);
            if (kinds > 2) term(2 * side, -1, mask.knight);
            if (kinds > 2) term(side, -2, mask.knight);
        }
        term(0, -1, mask.axial);
        for (int i = 1; i < back; ++i)
            if (*pixel(x - i, y) == 0) lowest = std::min(lowest, i * mask.axial);
        term(-2, 0, twoSteps);
        term(-back, 0, back * mask.axial);
        *pixel(x, y) = T(lowest);
    }

    // Lowers the pixels from `here` on by their neighbours in the rows before.
    V fromRowsBefore(V v, const T* here, RowPart part) const
    {
        // The lower one of the two that lie so far to the sides of each pixel.
        auto beside = [&](auto distance, int dy) {
            const T* const row = here + dy * stride;
            const V none = filled(farthest<T>);
            return smaller(part == RowPart::first ? Row::template moved<distance>(load(row), none)
                                                  : load(row - way * distance),
                           part == RowPart::last ? Along<-way>::template moved<distance>(load(row), none)
                                                 : load(row + way * distance));
        };
        v = smaller(v, plus(load(here - stride), weights(mask.axial)));
        if constexpr (kinds > 1) v = smaller(v, plus(beside(one, -1), weights(mask.diagonal)));
        if constexpr (kinds > 2) v = smaller(v, plus(smaller(beside(two, -1), beside(one, -2)), weights(mask.knight)));
        return v;
    }

    // Lowers each pixel by those before it in its group: by the one before it, then by the two before, ...
    template<int n = 1>
    V chained(V v) const
    {
        if constexpr (n >= group) {
            return v;
        } else {
            const V before = Row::template movedInHalves<n>(v, filled(farthest<T>));
            return chained<2 * n>(smaller(v, plus(before, weights(n * mask.axial))));
        }
    }

    // A register of groups, each lowered by the rows before and by its own pixels.
    V withinGroups(const T* here, RowPart part) const
    {
        const V v = load(here);
        return inFours ? fromRowsBefore(chained(v), here, part) : chained(fromRowsBefore(v, here, part));
    }

    // Lowers these groups by the pixel before them as well, and stores them. Their last pixel takes its place.
    void storeGroups(T* here, V v, V& before) const
    {
        const V whole = weights(group * mask.axial);
        const V ends = Row::lastOfHalves(v), low = halves<0, 0>(ends, ends), high = halves<1, 1>(ends, ends);
        const V between = smaller(way > 0 ? low : high, plus(before, whole));
        const V entries = way > 0 ? halves<0, 3>(before, between) : halves<0, 3>(between, before);
        store(here, smaller(v, plus(entries, ramp)));
        before = smaller(way > 0 ? high : low, plus(between, whole));
    }

    // Floats on the way down: whole groups of the pixels [from, to). Returns the first pixel that is left.
    [[gnu::flatten]] ptrdiff_t lowerGroups(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to) const
    {
        const Pass pass = *this; // a copy that no store can change
        V before = filled(*pixel(from - 1, y));
        ptrdiff_t x = from;
        for (; x <= to - lanes; x += lanes)
            pass.storeGroups(pass.place(x, y), pass.withinGroups(pass.place(x, y), RowPart::inside), before);
        return x;
    }

    // A row of integers. Without `flatten`, those of 16 bits take a third longer.
    [[gnu::flatten]] void lowerRow(ptrdiff_t y) const
    {
        const Pass pass = *this; // a copy that no store can change: else this takes up to 40 % longer
        V before = filled(farthest<T>);
        // What is read now need not wait until the register before it is stored: on small maps this saves a quarter.
        const V last = pass.withinGroups(pass.place(width - lanes, y), RowPart::last);
        forEachRegister<lanes, margin>(width, [&](ptrdiff_t x, ptrdiff_t next, RowPart part) {
            T* const here = pass.place(x, y);
            if (x < next) before = filled(*pass.pixel(x - 1, y));
            pass.storeGroups(here, part == RowPart::last ? last : pass.withinGroups(here, part), before);
        });
    }

    // Floats on the way up: every pixel takes from the one just done, which is slow one by one. So up to eight rows go
    // together, each two registers behind the one before it, and take these steps side by side.
    void lowerTogether(ptrdiff_t y, ptrdiff_t rows, ptrdiff_t from, ptrdiff_t to) const
    {
        const ptrdiff_t count = (to - from) / lanes; // registers in a row
        V v[8] = {};
        T last[8] = {};
        for (ptrdiff_t step = -1; step <= count + 2 * (rows - 1); ++step) {
            auto reached = [=](int i) { return step - 2 * i; }; // the register that row i has come to
            // Told apart, or large maps would take a tenth longer.
            const bool areAllInside = rows == 8 && reached(7) >= 0 && reached(0) < count;
            auto forEachInside = [&](auto work) {
                if (areAllInside)
                    for (int i = 0; i < 8; ++i) work(i);
                else
                    for (int i = 0; i < rows; ++i)
                        if (0 <= reached(i) && reached(i) < count) work(i);
            };
            auto here = [&](int i) { return place(from + reached(i) * lanes, y + i); };
            forEachInside([&](int i) { v[i] = fromRowsBefore(load(here(i)), here(i), RowPart::inside); });
            transpose(v);
            V before = load(last);
            for (int i = 7; i >= 0; --i) before = v[i] = smaller(v[i], before + mask.axial);
            store(last, before);
            transpose(v);
            forEachInside([&](int i) { store(here(i), v[i]); });
            if (areAllInside) continue;
            for (int i = 0; i < rows; ++i) {
                if (reached(i) == count) lowerPixels(y + i, from + count * lanes, width);
                if (reached(i) != -1) continue;
                lowerPixels(y + i, 0, from);
                last[i] = *pixel(from - 1, y + i);
            }
        }
    }

    T* const first;
    const ptrdiff_t stride, width, height;
    const Chamfer<T> mask;
    V ramp{}; // the weight of the steps from the last pixel before a group
};

// Lowers every pixel to the cheapest way from those that are already low. prepare(y) comes before the first pass takes
// on row y.
template<int kinds, class T, class Prepare>
void passBothWays(const Image<T>& map, const Chamfer<T>& mask, const Prepare& prepare)
{
    const Pass<T, 1, kinds> down(map, mask);
    const Pass<T, -1, kinds> up(map, mask);
    prepare(0);
    for (ptrdiff_t y = 0; y < map.height; y = down.lowerRows(y))
        if (y + 1 < map.height) prepare(y + 1); // one row ahead: what was just stored is slow to load at other places
    for (ptrdiff_t y = 0; y < map.height;) y = up.lowerRows(y);
}

} // namespace qor::distance
