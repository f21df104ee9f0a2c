// Narrow images. A short row costs more by itself than its pixels do, so many rows are filtered at a time: one behind
// the other, each with its ends, they are like one long row, in which the pixel below lies `pitch` further on.
#pragma once

#include "border/border.h"

#include <immintrin.h>

namespace qor {

// How far a window reaches from its pixel.
struct Reach
{
    ptrdiff_t left, right, above, below;

    ptrdiff_t pitch(ptrdiff_t width) const { return left + width + right; }
    ptrdiff_t rowsIn(ptrdiff_t room, ptrdiff_t width) const { return room / pitch(width) - above - below; }

    static constexpr ptrdiff_t mostAlongRow = 64; // left and right together
};

// Copies sixteen bytes at a time, the last of which overlap those before them: for a short row, any call costs more.
template<class Pixel>
void copyShortRow(const Pixel* row, ptrdiff_t width, Pixel* out)
{
    constexpr ptrdiff_t step = 16 / sizeof(Pixel);
    auto copy = [&](ptrdiff_t x) { _mm_storeu_si128((__m128i*)(out + x), _mm_loadu_si128((const __m128i*)(row + x))); };
    if (width < step) {
        for (ptrdiff_t x = 0; x < width; ++x) {
            asm("");
            out[x] = row[x];
        }
        return;
    }
    for (ptrdiff_t x = 0; x < width - step; x += step) {
        asm("");
        copy(x);
    }
    copy(width - step);
}

// Calls filter(top, bottom, pixels) for one block of rows after the other. `pixels` holds the rows from top - above to
// bottom + below, at most `room` pixels. Beyond the ends of a row, a constant border is `value`; rows above and below
// the image are `constantRow` all along. The output may take the place of the source where a block has room for more
// than twice `below` rows.
template<ptrdiff_t room, class Pixel, class Filter>
void filterShortRows(const Image<const Pixel>& src, const Reach& reach, const Border& border, Pixel value,
                     Pixel constantRow, const Filter& filter)
{
    const ptrdiff_t width = src.width, pitch = reach.pitch(width);
    ptrdiff_t ends[Reach::mostAlongRow]; // the sources of the pixels beyond the ends
    for (ptrdiff_t i = 0; i < reach.left; ++i) ends[i] = border.columns.source(i - reach.left, width);
    for (ptrdiff_t i = 0; i < reach.right; ++i) ends[reach.left + i] = border.columns.source(width + i, width);

    auto copyRow = [&](ptrdiff_t y, Pixel* out) {
        const ptrdiff_t source = border.rows.source(y, src.height);
        if (source == madeUp) {
            std::fill_n(out, pitch, constantRow);
            return;
        }
        const Pixel* row = src.row(source);
        auto end = [&](ptrdiff_t i) { return *(ends[i] == madeUp ? &value : row + ends[i]); };
        copyShortRow(row, width, out + reach.left);
        for (ptrdiff_t i = 0; i < reach.left; ++i) out[i] = end(i);
        for (ptrdiff_t i = reach.left; i < reach.left + reach.right; ++i) out[width + i] = end(i);
    };

    Pixel pixels[room];
    const ptrdiff_t most = reach.rowsIn(room, width), blocks = (src.height + most - 1) / most;
    ptrdiff_t next = -reach.above; // the first row that was not copied yet
    for (ptrdiff_t block = 0; block < blocks; ++block) {
        const ptrdiff_t top = src.height * block / blocks, bottom = src.height * (block + 1) / blocks;
        for (; next < bottom + reach.below; ++next) copyRow(next, pixels + (next - top + reach.above) * pitch);
        filter(top, bottom, pixels);
        std::copy_n(pixels + (bottom - top) * pitch, (reach.above + reach.below) * pitch, pixels);
    }
}

} // namespace qor
