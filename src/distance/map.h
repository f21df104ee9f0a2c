// What the distance maps share: each is made from an 8-bit image, of which only the zeros count.
#pragma once

#include "frame/checks.h"

namespace qor::distance {

// Stands for every distance that the map can't hold, and for pixels that nothing has reached yet.
template<class T>
constexpr T farthest = std::numeric_limits<T>::max();

// A row in which nothing but the zeros has been reached.
template<class T>
void start(const uint8_t* src, T* row, ptrdiff_t width)
{
    for (ptrdiff_t x = 0; x < width; ++x) row[x] = src[x] ? farthest<T> : T(0);
}

} // namespace qor::distance
