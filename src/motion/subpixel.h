// Windows whose samples lie between the pixels of an image. Those with all four neighbours in the image form a block;
// around it the image's edge goes on. Rows are cut into pieces of eight, four or one sample, the last of which overlaps
// the one before, so nothing is read or written that the samples do not need.
#pragma once

#include "frame/cache.h"
#include "frame/image.h"
#include "motion/mixes.h"

namespace qor::motion {

// Where n samples around a centre lie in a line of pixels: sample i at origin + i + fraction. Those from `from` up to
// `to` have both neighbours in the line. Any centre will do; NaN lies before the line.
struct WindowAxis
{
    ptrdiff_t origin, from, to;
    float fraction;

    WindowAxis(float centre, ptrdiff_t n, ptrdiff_t pixels)
    {
        constexpr float beyondAnyLine = 0x1p33f;
        const float start = fma(-0.5f, float(n - 1), centre);
        // Not the floor of `start`: where this sum rounds up to a whole number, the window begins at that pixel.
        const float end = smaller(larger(start + float(n), 0.f), beyondAnyLine);
        origin = std::min(ptrdiff_t(end) - n, pixels);
        fraction = smaller(larger(start - float(origin), 0.f), 1.f);
        from = std::max<ptrdiff_t>(-origin, 0);
        to = std::clamp<ptrdiff_t>(pixels - 1 - origin, 0, n);
    }
};

// A number of samples that is known when compiling.
template<int n>
using PieceOf = std::integral_constant<int, n>;

// Runs work(n) with the widest piece that fits into `width` samples.
template<class Work>
void withPiece(ptrdiff_t width, const Work& work)
{
    if (width >= 8) work(PieceOf<8>());
    else if (width >= 4) work(PieceOf<4>());
    else if (width >= 1) work(PieceOf<1>());
}

// Writes the n samples `piece(x, n)` to out + x, all along a row, n being known when compiling. They may be mixed from
// `out` itself, at x and further on: the last piece is computed first.
template<class Out, class Piece>
void writePieces(Out* out, ptrdiff_t width, const Piece& piece)
{
    withPiece(width, [&](auto n) {
        const auto last = piece(width - n, n);
        for (ptrdiff_t x = 0; x < width - n; x += n) storeFirstAs<n>(out + x, piece(x, n));
        storeFirstAs<n>(out + width - n, last);
    });
}

// Goes down a strip of n columns and hands the samples of each row to take(y, samples). The lower neighbours of one row
// are the upper ones of the next.
template<int n, class In, class Mix, class Take>
void walkDown(const Image<const In>& src, ptrdiff_t x, ptrdiff_t rows, const Mix& mix, const Take& take)
{
    auto upper = Mix::template neighboursAt<n>(src.row(0) + x);
#pragma GCC unroll 2 // else up to a sixth slower, depending on where the loop lies in the code
    for (ptrdiff_t y = 0; y < rows; ++y) {
        const auto lower = Mix::template neighboursAt<n>(src.row(y + 1) + x);
        take(y, mix.among(upper, lower));
        upper = lower;
    }
}

template<class In, class Out>
bool isInPlace(const Image<const In>& src, const Image<Out>& dst)
{
    return (const void*)src.first == dst.first;
}

// The functions below take images and mixes by value: by reference, windows at a corner take up to a tenth longer.

// Not in place: a strip would read the results of the one that it overlaps.
template<class In, class Out, class Mix>
void mixStrips(const Image<const In> src, const Image<Out> dst, const Mix mix)
{
    withPiece(dst.width, [&](auto n) {
        for (ptrdiff_t next = 0; next < dst.width; next += n) {
            const ptrdiff_t x = std::min(next, dst.width - n);
            walkDown<n>(src, x, dst.height, mix,
                        [&](ptrdiff_t y, auto samples) { storeFirstAs<decltype(n)::value>(dst.row(y) + x, samples); });
        }
    });
}

inline void mixByteRows(const Image<const uint8_t> src, const Image<uint8_t> dst, const ByteMix mix)
{
    for (ptrdiff_t y = 0; y < dst.height; ++y) {
        const uint8_t *upper = src.row(y), *lower = src.row(y + 1);
        combineRows(dst.row(y), 0, dst.width, [=](auto at) { return mix.thirtyTwoAmong(at, upper, lower); });
    }
}

template<class In, class Out, class Mix>
void mixRows(const Image<const In> src, const Image<Out> dst, const Mix mix)
{
    if constexpr (std::is_same_v<Out, uint8_t>)
        if (dst.width >= 32) return mixByteRows(src, dst, ByteMix(mix));

    const Output output(dst);
    auto mixRow = [&](const In* upper, const In* lower, Out* out) {
        auto piece = [=](ptrdiff_t x, auto n) {
            return mix.among(Mix::template neighboursAt<n>(upper + x), Mix::template neighboursAt<n>(lower + x));
        };
        if constexpr (std::is_same_v<Out, float>) {
            if (dst.width >= 8 && !isInPlace(src, dst))
                return output.combine(out, 0, dst.width, [=](auto at) { return piece(at.x, PieceOf<8>()); });
        } else if constexpr (std::is_same_v<Mix, FixedMix> && sizeof(Out) <= 2) {
            if (dst.width >= 16)
                return computeRow(out, 0, dst.width, [=](SixteenFrom at) {
                    return mix.template sixteenAmong<Out>(upper + at.x, lower + at.x);
                });
        }
        writePieces(out, dst.width, piece);
    };
    for (ptrdiff_t y = 0; y < dst.height; ++y) mixRow(src.row(y), src.row(y + 1), dst.row(y));
}

// Fills `dst` from a source that has one column and one row more. Both may be the same image.
template<class In, class Out, class Mix>
void mixBlock(const Image<const In>& src, const Image<Out>& dst, const Mix& mix)
{
    constexpr ptrdiff_t small = 64; // so many rows stay in the cache from one strip to the next
    if (dst.width <= small && dst.height <= small && !isInPlace(src, dst)) mixStrips(src, dst, mix);
    else mixRows(src, dst, mix);
}

// The samples of a window that lie beyond the image's edges.
template<class In, class Out, class Mix>
void mixMargins(const Image<const In> src, const Image<Out> dst, const WindowAxis columns, const WindowAxis rows,
                const Mix mix)
{
    const ptrdiff_t lastColumn = src.width - 1;
    auto fill = [](Out* out, ptrdiff_t width, auto samples) {
        writePieces(out, width, [&](ptrdiff_t, auto) { return samples; });
    };
    auto fillSides = [&](Out* out, auto samplesOfColumn) {
        if (columns.from > 0) fill(out, columns.from, samplesOfColumn(0));
        if (columns.to < dst.width) fill(out + columns.to, dst.width - columns.to, samplesOfColumn(lastColumn));
    };

    for (ptrdiff_t y = 0; y < dst.height; ++y) {
        if (y >= rows.from && y < rows.to) {
            const In *upper = src.row(rows.origin + y), *lower = src.row(rows.origin + y + 1);
            fillSides(dst.row(y), [&](ptrdiff_t x) { return mix.down(upper[x], lower[x]); });
        } else {
            const In* edge = src.row(y < rows.from ? 0 : src.height - 1);
            fillSides(dst.row(y), [&](ptrdiff_t x) { return mix.corner(edge[x]); });
            writePieces(dst.row(y) + columns.from, columns.to - columns.from, [&](ptrdiff_t x, auto n) {
                return mix.along(Mix::template neighboursAt<n>(edge + (columns.origin + columns.from + x)));
            });
        }
    }
}

// Fills a whole window, wherever it lies. Without `flatten`, as in `copyScaled`, small ones take up to twice as long.
template<class In, class Out, class Mix>
[[gnu::flatten]] void cutWindow(const Image<const In>& src, const Image<Out>& dst, const WindowAxis& columns,
                                const WindowAxis& rows, const Mix& mix)
{
    const ptrdiff_t width = columns.to - columns.from, height = rows.to - rows.from;
    if (width > 0 && height > 0)
        mixBlock(src.part(columns.origin + columns.from, rows.origin + rows.from, width + 1, height + 1),
                 dst.part(columns.from, rows.from, width, height), mix);
    if (width < dst.width || height < dst.height) mixMargins(src, dst, columns, rows, mix);
}

} // namespace qor::motion
