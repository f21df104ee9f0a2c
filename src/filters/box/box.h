// The mean of a rectangle around each pixel.
#pragma once

#include "filters/box/sums.h"

namespace qor::filters::box {

// The bytes of a work buffer for `boxMean`. The size that Harris's query reports is built on it. Pixels that `boxMean`
// does not take have sizes of their own.
template<class Pixel = float>
constexpr Bytes boxMeanBufferSize(ptrdiff_t width, ptrdiff_t height, QoriRegionSize mask, int channels = 1)
{
    const Bytes w = mask.width, h = mask.height, outerWidth = width + w - 1, outerHeight = height + h - 1;
    const Bytes strips = 2 * (h / 2 + h - 1) * outerWidth + 2 * (w / 2 + w - 1) * outerHeight
                         + (h == 2 ? outerWidth : 0) + (w == 2 ? outerHeight : 0);

    Bytes row = (channels == 1 ? 4 : 16) * (width + w + 3);
    if (sizeof(Pixel) == 2 && channels == 1) {
        if (w == 3 && h == 3) row = roundedUp(8 * Bytes(width), 64) + 64;
        else if (w == 5 && h == 5) row = roundedUp(16 * Bytes(width), 128) + 64;
        else row += 4 * (width + w) + 140;
    }

    const Bytes pixelBytes = sizeof(Pixel) * channels, upperRows = (h + 1) / 2;
    const bool large = outerWidth - 2 * (w - 1) > w && outerHeight - 2 * (h - 1) > h;
    Bytes inside = upperRows * roundedUp(pixelBytes * width, 32) + 64;
    if (!large) inside = std::max(inside, pixelBytes * outerWidth * outerHeight);
    inside += 8 * upperRows;
    if (large && std::is_same_v<Pixel, float> && channels == 1) inside = 4 * roundedUp(width, 8) * h + 64;
    return 4 * channels * strips + row + inside;
}

// The terms of a window are its pixels.
struct PixelTerms
{
    static constexpr int planes = 1, sums = 1, block = 1;
    static void add(auto& total, const auto& pixel) { total[0] = total[0] + pixel[0]; }
};

// The means of the windows of `mask` pixels. The source may be the destination.
inline void boxMean(const Image<const float>& src, const Image<float>& dst, QoriRegionSize mask, const Border& border,
                    float value, void* buffer)
{
    const WindowLine columns(mask.width, src.width, border.columns), rows(mask.height, src.height, border.rows);
    WindowSums<PixelTerms> windows(columns, rows, 0, src.width, {value}, buffer);
    auto write = [&, scale = 1 / (float(mask.width) * float(mask.height))](ptrdiff_t y, const auto& sums) {
        computeRow(dst.row(y), 0, dst.width, [=](auto at) { return sums(at)[0] * scale; });
    };
    for (ptrdiff_t y = rows.begin; y < rows.end; ++y) {
        std::copy(src.row(y) + windows.left, src.row(y) + windows.right, windows.nextRow());
        windows.enter(write);
    }
}

} // namespace qor::filters::box
