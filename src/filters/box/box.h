// The mean of a rectangle around each pixel.
#pragma once

#include "filters/derivative/short_rows.h"
#include "filters/ring.h"
#include "frame/lanes.h"

#include <bit>

namespace qor {

// The pixels that a block of a narrow image may have. No power of two: arrays at equal offsets in a page delay each
// other.
constexpr ptrdiff_t boxRoom = 3840;

// out[x] = p[x] + p[x + distance] + ... with `count` terms. The binary digits of `count` are taken one more at a time:
// sums of so many terms come from sums of half as many. `partial` has room for n + (count - 2) * distance of these.
inline void sumNeighbours(const float* p, ptrdiff_t n, int count, ptrdiff_t distance, float* partial, float* out)
{
    if (count == 1) {
        std::copy_n(p, n, out);
        return;
    }
    const float* sums = p;
    int length = 1;
    for (int digit = std::bit_width(unsigned(count)) - 2; digit >= 0; --digit) {
        const float *next = sums + length * distance, *single = p + 2 * length * distance;
        const bool odd = count >> digit & 1;
        length = 2 * length + odd;
        float* longer = digit == 0 ? out : partial;
        const ptrdiff_t places = n + (count - length) * distance;
        if (odd) computeRow(longer, 0, places, [=](auto at) { return at(sums) + at(next) + at(single); });
        else computeRow(longer, 0, places, [=](auto at) { return at(sums) + at(next); });
        sums = partial;
    }
}

// What the interface reports as the size of the work buffer of `boxMean`.
constexpr Bytes boxMeanBufferSize(ptrdiff_t width, ptrdiff_t height, QoriRegionSize mask)
{
    const Bytes w = mask.width, h = mask.height, outerWidth = width + w - 1, outerHeight = height + h - 1;
    const Bytes strips = 2 * (h / 2 + h - 1) * outerWidth + 2 * (w / 2 + w - 1) * outerHeight
                         + (h == 2 ? outerWidth : 0) + (w == 2 ? outerHeight : 0);
    const Bytes row = width + w + 3, upperRows = (h + 1) / 2;
    const bool large = outerWidth - 2 * (w - 1) > w && outerHeight - 2 * (h - 1) > h;
    const Bytes inside =
        large ? 4 * roundedUp(width, 8) * h + 64
              : std::max(upperRows * roundedUp(4 * width, 32) + 64, 4 * outerWidth * outerHeight) + 8 * upperRows;
    return 4 * (strips + row) + inside;
}

// A window of even length reaches one pixel further right and down than left and up.
struct Box
{
    int width, height;
    Reach reach{(width - 1) / 2, width / 2, (height - 1) / 2, height / 2};
    float scale = 1 / (float(width) * float(height));
};

inline void boxMeanOfNarrow(const Image<const float>& src, const Image<float>& dst, const Box& box,
                            const Border& border, float value)
{
    const ptrdiff_t pitch = box.reach.pitch(src.width);
    float partial[boxRoom], sums[boxRoom];
    filterShortRows<boxRoom>(src, box.reach, border, value, value,
                             [&, scale = box.scale](ptrdiff_t top, ptrdiff_t bottom, const float* pixels) {
                                 const ptrdiff_t places = (bottom - top) * pitch - box.width + 1;
                                 sumNeighbours(pixels, places + (box.height - 1) * pitch, box.width, 1, partial, sums);
                                 sumNeighbours(sums, places, box.height, pitch, partial, partial);
                                 for (ptrdiff_t y = top; y < bottom; ++y) {
                                     const float* sum = partial + (y - top) * pitch;
                                     float* out = dst.row(y);
                                     for (ptrdiff_t x = 0; x < src.width; ++x) out[x] = sum[x] * scale;
                                 }
                             });
}

inline void boxMeanOfWide(const Image<const float>& src, const Image<float>& dst, const Box& box, const Border& border,
                          float value, void* buffer)
{
    const ptrdiff_t width = src.width, height = box.height;
    Workspace memory(buffer);
    const float** window = memory.take<const float*>(height);
    const Ring<float> ring{memory.take<float>(height * width), width, height, window};
    float* partial = memory.take<float>(width + box.width - 1);
    float* patch = memory.take<float>(3 * (box.width - 1));
    const WindowRows<float> rows{src, border.columns, &value, box.reach.left, box.reach.right, patch};
    auto makeRow = [&](ptrdiff_t y, float* out) {
        if (y == madeUp) {
            std::fill_n(out, width, value * float(box.width));
            return;
        }
        for (const auto& part : rows.parts(y))
            if (part.from < part.to)
                sumNeighbours(part.window + part.from, part.to - part.from, box.width, 1, partial, out + part.from);
    };

    // Take the rows in blocks as high as a window. A window is then the last rows of one block and the first of the
    // next: `lasts` has the sums of the last rows of a block, for any number of them, and `firsts` grows row by row.
    float* lasts = memory.take<float>(height > 1 ? height * width : 0);
    float* firsts = memory.take<float>(height > 1 ? width : 0);
    auto writeRow = [&, scale = box.scale](ptrdiff_t y, const float* const* sums) {
        float* out = dst.row(y);
        const float* newest = sums[height - 1];
        const float* last = lasts + y % height * width;
        if (height == 1) {
            for (ptrdiff_t x = 0; x < width; ++x) out[x] = newest[x] * scale;
        } else if (last == lasts) {
            std::copy_n(newest, width, lasts + (height - 1) * width);
            for (ptrdiff_t i = height - 2; i >= 0; --i) {
                const float* row = sums[i];
                float* sum = lasts + i * width;
                for (ptrdiff_t x = 0; x < width; ++x) sum[x] = row[x] + sum[x + width];
            }
            for (ptrdiff_t x = 0; x < width; ++x) out[x] = lasts[x] * scale;
            std::fill_n(firsts, width, 0.0f);
        } else {
            for (ptrdiff_t x = 0; x < width; ++x) {
                firsts[x] += newest[x];
                out[x] = (last[x] + firsts[x]) * scale;
            }
        }
    };
    filterRows(ring, src.height, box.reach.above, border.rows, makeRow, writeRow);
}

// The means of the windows of `mask` pixels. The source may be the destination. Nothing is ever subtracted: a pixel has
// no part in the means of other windows, however large it is.
inline void boxMean(const Image<const float>& src, const Image<float>& dst, QoriRegionSize mask, const Border& border,
                    float value, void* buffer)
{
    const Box box{mask.width, mask.height};
    auto within = [](Ends ends, ptrdiff_t low, ptrdiff_t high) {
        return Ends{ends.edge, std::min(ends.low, low), std::min(ends.high, high)};
    };
    Border near = border; // no more is in memory for certain than the windows need
    near.rows = within(border.rows, box.reach.above, box.reach.below);
    near.columns = within(border.columns, box.reach.left, box.reach.right);

    const bool narrow =
        src.width <= 256 && mask.width <= Reach::mostAlongRow && box.reach.rowsIn(boxRoom, src.width) > mask.height + 1;
    if (narrow) boxMeanOfNarrow(src, dst, box, near, value);
    else boxMeanOfWide(src, dst, box, near, value, buffer);
}

} // namespace qor
