// The sizes that morphology reports. They are promises to the caller: what lies in the memory is up to its users.
#pragma once

#include "frame/image.h"

#include <algorithm>

namespace qor::morphology {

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

} // namespace qor::morphology
