// The reported sizes of the work buffers of filters with a fixed window. Those of the eigenvalues contain one.
#pragma once

#include "filters/pipeline/sizes.h"

namespace qor::filters::fixed {

template<class Pixel>
using SumOf = std::conditional_t<std::is_same_v<Pixel, float>, float, int16_t>;

// The filters need less than half of these sizes.
template<class Pixel, int sums, int extra>
constexpr Bytes reportedBytes(ptrdiff_t width, int taps)
{
    const Bytes row = roundedUp(width, 16) * sizeof(SumOf<Pixel>);
    return sums * (row * (2 * taps + 15) + 24 * taps) + extra + pipeline::rowPipelineBytes<Pixel, 1>(taps)
           + pipeline::columnPipelineBytes<Pixel, 1>(width, taps);
}

constexpr Bytes floatLowpassBytes(ptrdiff_t width, int taps) { return reportedBytes<float, 1, 304>(width, taps); }

} // namespace qor::filters::fixed
