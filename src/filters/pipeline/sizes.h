// The reported sizes of the work buffers of the row and column pipelines. The sizes of other filters contain them.
#pragma once

#include "frame/image.h"

namespace qor::filters::pipeline {

// For a pass along rows of `Pixel`.
template<class Pixel, int channels>
constexpr Bytes rowPipelineBytes(Bytes taps)
{
    static_assert(channels == 1 || channels == 3);
    if constexpr (std::is_same_v<Pixel, uint8_t>)
        return channels == 1 ? 34 * taps + 32 * (taps / 4) + 66 : 60 * taps + 144;
    else if constexpr (std::is_same_v<Pixel, int16_t>) return channels == 1 ? 48 * taps + 112 : 40 * taps + 96;
    else if constexpr (std::is_same_v<Pixel, uint16_t>) return (channels == 1 ? 64 : 128) * taps + 96;
    else return (channels == 1 ? 96 : 288) * taps + 96;
}

// For a pass down the columns, to `Pixel`. 8-bit pixels come from 16-bit rows.
template<class Pixel, int channels>
constexpr Bytes columnPipelineBytes(Bytes width, Bytes taps)
{
    static_assert(channels == 1 || channels == 3);
    if constexpr (std::is_same_v<Pixel, float>) return 32 * taps + 32;
    else if constexpr (std::is_same_v<Pixel, uint16_t>) return 32 * ((channels * width + 3) / 4 + taps) + 64;
    else return 12 * channels * roundedUp(width, 4) + 64;
}

template<int channels>
constexpr Bytes lowPrecisionRowBytes(Bytes taps)
{
    return (channels == 1 ? 24 : 208) * taps + 96;
}

template<int channels>
constexpr Bytes lowPrecisionColumnBytes(Bytes width, Bytes /*taps*/)
{
    return 12 * channels * roundedUp(width, 8) + 64;
}

} // namespace qor::filters::pipeline
