// What the distance maps share: each is made from an 8-bit image, of which only the zeros count.
#pragma once

#include "frame/image.h"

#include <algorithm>

namespace qor::distance {

// Stands for every distance that the map can't hold, and for pixels that nothing has reached yet.
template<class T>
constexpr T farthest = std::numeric_limits<T>::max();

// The checks that every map begins with. `other` is what the call needs besides the images.
template<class T>
QorResult checkMap(const uint8_t* src, int32_t srcStep, const T* dst, int32_t dstStep, QoriRegionSize roi,
                   const void* other)
{
    if (!src || !dst || !other) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    if (srcStep < roi.width || dstStep < rowBytes<T>(roi.width, 1)) return qorResultStepTooSmall;
    if (dstStep % sizeof(T)) return qorResultStepMisaligned;
    return qorResultOk;
}

// A row in which nothing but the zeros has been reached.
template<class T>
void start(const uint8_t* src, T* row, ptrdiff_t width)
{
    for (ptrdiff_t x = 0; x < width; ++x) row[x] = src[x] ? farthest<T> : T(0);
}

} // namespace qor::distance
