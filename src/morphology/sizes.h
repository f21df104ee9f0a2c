// The sizes that morphology reports. They are promises to the caller: what lies in the memory is up to its users.
#pragma once

#include "frame/image.h"

#include <algorithm>

namespace qor::morphology {

// The bytes of a value, for the types of whole bytes that morphology knows; else 0.
constexpr int valueBytesOf(QorPixelType type)
{
    return type == qorPixel8u ? 1 : type == qorPixel16u || type == qorPixel16s ? 2 : type == qorPixel32f ? 4 : 0;
}

// The spec of a flat dilation or erosion, whatever the pixels. An even side of the mask counts as the next odd one.
constexpr Bytes flatSpecBytes(ptrdiff_t maskWidth, ptrdiff_t maskHeight)
{
    const Bytes columns = maskWidth | 1, rows = maskHeight | 1;
    return rows * (5 * columns + 4) + 136;
}

// Its work buffer, for pixels of `channels` values of `valueBytes` each: a ring of rows, and the larger of the bands
// along the edges or, for a region no larger than the mask, all of it with its border.
constexpr Bytes flatBufferBytes(ptrdiff_t width, ptrdiff_t height, ptrdiff_t maskWidth, ptrdiff_t maskHeight,
                                int valueBytes, int channels)
{
    const Bytes columns = maskWidth | 1, rows = maskHeight | 1, pixel = valueBytes * channels;
    const Bytes ring = rows * roundedUp(width * pixel, 32) + roundedUp(columns * pixel, 32) + 16 * valueBytes;
    const Bytes wide = width + columns - 1, high = height + rows - 1;
    const Bytes bands = 3 * std::max(wide * (rows / 2), high * (columns / 2));
    return ring + roundedUp((columns < width && rows < height ? bands : wide * high) * pixel, 32) + 64;
}

// The work buffer of the largest or smallest value in a rectangle, whose sides count as they are.
constexpr Bytes rectangleBufferBytes(ptrdiff_t width, ptrdiff_t height, ptrdiff_t maskWidth, ptrdiff_t maskHeight,
                                     int valueBytes, int channels)
{
    const Bytes columns = maskWidth, rows = maskHeight, pixel = valueBytes * channels;
    const Bytes ring = rows * roundedUp(width * pixel, 32) + roundedUp(columns * pixel, 32);
    const Bytes wide = width + columns - 1, high = height + rows - 1;
    const Bytes bands = std::max(wide * (rows - 1 + rows / 2), high * (columns - 1 + columns / 2));
    return ring + roundedUp((columns < width && rows < height ? bands : wide * high) * pixel, 32)
           + (valueBytes == 4 ? 96 : 32);
}

// The spec of a dilation or erosion of 1-bit images.
constexpr Bytes bitSpecBytes(ptrdiff_t maskWidth, ptrdiff_t maskHeight)
{
    return 3 * roundedUp(Bytes(maskWidth) * maskHeight, 16) + 144;
}

// So much its work buffer has at least.
constexpr Bytes leastBitBufferBytes(ptrdiff_t width, ptrdiff_t maskWidth, ptrdiff_t maskHeight)
{
    return 2 * Bytes(maskHeight) * roundedUp(4 * (Bytes(width) + maskWidth), 16) + 16;
}

// The work buffer itself. A second term, which grows with the square of the mask's height, counts while it fits 32
// bits.
constexpr Bytes bitBufferBytes(ptrdiff_t width, ptrdiff_t maskWidth, ptrdiff_t maskHeight)
{
    const Bytes rows = maskHeight, least = leastBitBufferBytes(width, maskWidth, maskHeight);
    const Bytes square = (rows * rows + 1) * (width + 32) + 40 * rows + 40;
    const Bytes tables = roundedUp(24 * rows, 16) + roundedUp(maskWidth * rows, 16) + 16 * rows + 64;
    const Bytes second = std::max(rectangleBufferBytes(width, 1, maskWidth, maskHeight, 1, 1), square) + tables;
    return second > INT32_MAX ? least : std::max(least, second);
}

// With 64-bit sizes, one spec and one buffer serve 1-bit images as well as the others.
constexpr Bytes flatSpecBytesL(ptrdiff_t width, ptrdiff_t maskWidth, ptrdiff_t maskHeight)
{
    return flatSpecBytes(maskWidth, maskHeight) + bitBufferBytes(width, maskWidth, maskHeight) + 40;
}
constexpr Bytes flatBufferBytesL(ptrdiff_t width, ptrdiff_t height, ptrdiff_t maskWidth, ptrdiff_t maskHeight,
                                 int valueBytes, int channels)
{
    return std::max(flatBufferBytes(width, height, maskWidth, maskHeight, valueBytes, channels),
                    bitBufferBytes(width, maskWidth, maskHeight));
}

} // namespace qor::morphology
