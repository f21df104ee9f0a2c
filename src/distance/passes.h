// Chamfer distances in two passes over the map: one carries them down and to the right, the other up and to the left.
#pragma once

#include "distance/map.h"
#include "frame/arithmetic.h"
#include "frame/bare.h"

#include <immintrin.h>

namespace qor::distance {

// Holds sums and multiples of any weights.
template<class T>
using Weight = std::conditional_t<std::is_same_v<T, float>, float, int64_t>;

template<class T>
struct Mask
{
    Weight<T> axial, diagonal, knight;
};

// A register of pixels. Integers saturate.
template<class T>
struct Pixels
{
    static constexpr int count = 32 / sizeof(T);
    __m256i v;

    static Pixels all(Weight<T> value)
    {
        if constexpr (std::is_same_v<T, float>) return {bare::filled(value)};
        else return {bare::filled(saturated<T>(value))};
    }
    static Pixels load(const T* p) { return {bare::load(p)}; }
    void store(T* p) const { _mm256_storeu_si256((__m256i*)p, v); }

    friend Pixels operator+(Pixels a, Pixels b)
    {
        if constexpr (std::is_same_v<T, float>) return {(__m256i)((__m256)a.v + (__m256)b.v)};
        else return {sizeof(T) == 2 ? _mm256_adds_epu16(a.v, b.v) : _mm256_adds_epu8(a.v, b.v)};
    }
    friend Pixels least(Pixels a, Pixels b) { return {bare::smaller<T>(a.v, b.v)}; }
};

[[gnu::always_inline]] inline void transpose(Pixels<float> (&rows)[8])
{
    __m256 joined[8]; // the first halves of rows 0 and 4, 1 and 5, ..., then their second halves
    for (int i = 0; i < 4; ++i) {
        joined[i] = _mm256_permute2f128_ps((__m256)rows[i].v, (__m256)rows[i + 4].v, 0x20);
        joined[i + 4] = _mm256_permute2f128_ps((__m256)rows[i].v, (__m256)rows[i + 4].v, 0x31);
    }
    for (int i = 0; i < 8; i += 4) {
        const __m256 *in = joined + i, low = _mm256_unpacklo_ps(in[0], in[2]), high = _mm256_unpackhi_ps(in[0], in[2]);
        const __m256 nextLow = _mm256_unpacklo_ps(in[1], in[3]), nextHigh = _mm256_unpackhi_ps(in[1], in[3]);
        rows[i].v = (__m256i)_mm256_unpacklo_ps(low, nextLow);
        rows[i + 1].v = (__m256i)_mm256_unpackhi_ps(low, nextLow);
        rows[i + 2].v = (__m256i)_mm256_unpacklo_ps(high, nextHigh);
        rows[i + 3].v = (__m256i)_mm256_unpackhi_ps(high, nextHigh);
    }
}

// One pass: from the top left down (way 1), or from the bottom right up (way -1). Rows and columns count in its order.
// The mask has the first `kinds` kinds of steps: axial, diagonal, knight's.
template<class T, int way, int kinds>
class Pass
{
public:
    Pass(const Image<T>& map, const Mask<T>& mask)
        : first(way > 0 ? map.first : map.row(map.height - 1) + map.width - 1),
          stride(way * map.step / ptrdiff_t(sizeof(T))), width(map.width), height(map.height), mask(mask)
    {
        T steps[V::count];
        uint8_t lastOfGroup[32];
        for (int i = 0; i < V::count; ++i) {
            const int place = way > 0 ? i : V::count - 1 - i;
            steps[place] = T(std::min<Weight<T>>(farthest<T>, (i % group + 1) * mask.axial));
        }
        for (int i = 0; i < 32; ++i) lastOfGroup[i] = uint8_t((way > 0 ? 16 - sizeof(T) : 0) + i % sizeof(T));
        ramp = V::load(steps);
        lasts = _mm256_loadu_si256((const __m256i*)lastOfGroup);
    }

    // Lowers row y, and perhaps some more. Returns the next.
    ptrdiff_t lowerRows(ptrdiff_t y) const
    {
        const ptrdiff_t from = inFours ? 4 : std::max(margin, 1), to = width - margin;
        if (y < std::max(margin, 1) || isBottom(y) || to - from < V::count) {
            lowerPixels(y, 0, width);
        } else if constexpr (isFloat && way < 0) {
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
    using V = Pixels<T>;

    static constexpr int margin = kinds - 1;     // pixels at the ends, and rows, that lack some of their neighbours
    static constexpr int group = 16 / sizeof(T); // half a register

    // Float sums round, so their order counts. On the way down they are formed in groups of four from column 4 on: a
    // pixel takes from a zero in its group or from the pixel before the group, by as many steps at once.
    static constexpr bool isFloat = std::is_same_v<T, float>, inFours = isFloat && way > 0;

    T* pixel(ptrdiff_t x, ptrdiff_t y) const { return first + way * x + y * stride; }
    // The register from pixel x on, as it lies in memory.
    T* place(ptrdiff_t x, ptrdiff_t y) const { return pixel(x, y) - (way > 0 ? 0 : V::count - 1); }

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

    // Lowers the pixels at a place by their neighbours in the rows before.
    V fromRowsBefore(V v, const T* place) const
    {
        auto at = [&](int dx, int dy) { return V::load(place + way * dx + dy * stride); };
        v = least(v, at(0, -1) + V::all(mask.axial));
        if constexpr (kinds > 1) v = least(v, least(at(-1, -1), at(1, -1)) + V::all(mask.diagonal));
        if constexpr (kinds > 2) {
            const V knights = least(least(at(-2, -1), at(2, -1)), least(at(-1, -2), at(1, -2)));
            v = least(v, knights + V::all(mask.knight));
        }
        return v;
    }

    // Lowers each pixel by those before it in its group: by the one before it, then by the two before, ...
    template<int n = 1>
    V chained(V v) const
    {
        if constexpr (n >= group) {
            return v;
        } else {
            constexpr int bytes = n * sizeof(T);
            const __m256i none = V::all(farthest<T>).v;
            const V before{way > 0 ? _mm256_alignr_epi8(v.v, none, 16 - bytes) : _mm256_alignr_epi8(none, v.v, bytes)};
            return chained<2 * n>(least(v, before + V::all(n * mask.axial)));
        }
    }

    // Whole groups of the pixels [from, to). Returns the first pixel that is left.
    ptrdiff_t lowerGroups(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to) const
    {
        const Pass pass = *this; // a copy that no store can change: its weights stay in registers
        const V whole = V::all(group * mask.axial);
        V before = V::all(*pixel(from - 1, y)); // the last pixel before the group
        for (ptrdiff_t x = from;; x += V::count) {
            if (x > to - V::count) {
                if (inFours || x == to) return x;
                x = to - V::count;
                before = V::all(*pixel(x - 1, y));
            }
            T* const here = pass.place(x, y);
            V v = V::load(here);
            v = inFours ? pass.fromRowsBefore(pass.chained(v), here) : pass.chained(pass.fromRowsBefore(v, here));
            const __m256i ends = _mm256_shuffle_epi8(v.v, pass.lasts);
            const V firstEnd{_mm256_permute2x128_si256(ends, ends, way > 0 ? 0x00 : 0x11)};
            const V secondEnd{_mm256_permute2x128_si256(ends, ends, way > 0 ? 0x11 : 0x00)};
            const V between = least(firstEnd, before + whole);
            const V entries{_mm256_blend_epi32(before.v, between.v, way > 0 ? 0xF0 : 0x0F)};
            least(v, entries + pass.ramp).store(here);
            before = least(secondEnd, between + whole);
        }
    }

    // Floats on the way up: every pixel takes from the one just done, which is slow one by one. So up to eight rows go
    // together, each two registers behind the one before it, and take these steps side by side.
    void lowerTogether(ptrdiff_t y, ptrdiff_t rows, ptrdiff_t from, ptrdiff_t to) const
    {
        const Pass pass = *this;
        const ptrdiff_t count = (to - from) / V::count; // registers in a row
        V v[8] = {};
        T last[8] = {};
        for (ptrdiff_t step = -1; step <= count + 2 * (rows - 1); ++step) {
            // Row i has come to register step - 2 * i.
            const bool areAllInside = rows == 8 && step >= 14 && step < count;
            auto forEachInside = [&](auto work) {
                if (areAllInside)
                    for (int i = 0; i < 8; ++i) work(i);
                else
                    for (int i = 0; i < rows; ++i)
                        if (0 <= step - 2 * i && step - 2 * i < count) work(i);
            };
            auto here = [&](int i) { return pass.place(from + (step - 2 * i) * V::count, y + i); };
            forEachInside([&](int i) { v[i] = pass.fromRowsBefore(V::load(here(i)), here(i)); });
            transpose(v);
            V before = V::load(last);
            for (int i = 7; i >= 0; --i) before = v[i] = least(v[i], before + V::all(mask.axial));
            before.store(last);
            transpose(v);
            forEachInside([&](int i) { v[i].store(here(i)); });
            if (areAllInside) continue;
            for (int i = 0; i < rows; ++i) {
                if (step - 2 * i == count) lowerPixels(y + i, from + count * V::count, width);
                if (step - 2 * i != -1) continue;
                lowerPixels(y + i, 0, from);
                last[i] = *pixel(from - 1, y + i);
            }
        }
    }

    T* const first;
    const ptrdiff_t stride, width, height;
    const Mask<T> mask;
    V ramp;        // the weight of the steps from the last pixel before a group
    __m256i lasts; // shuffles the last pixel of each group to all of its places
};

// Lowers every pixel to the cheapest way from those that are already low. prepare(y) comes before the first pass takes
// on row y.
template<int kinds, class T, class Prepare>
void passBothWays(const Image<T>& map, const Mask<T>& mask, const Prepare& prepare)
{
    const Pass<T, 1, kinds> down(map, mask);
    const Pass<T, -1, kinds> up(map, mask);
    for (ptrdiff_t y = 0; y < map.height; y = down.lowerRows(y)) prepare(y);
    for (ptrdiff_t y = 0; y < map.height;) y = up.lowerRows(y);
}

} // namespace qor::distance
