// The largest or smallest element in a window that moves along a row.
#pragma once

#include <algorithm>
#include <cstddef>

namespace qor {

// out[x] is the best of the elements from x - anchor to x - anchor + window - 1 that lie in the row; the two rows are
// apart. First each element covers itself; joined with one at its side, it covers up to twice as many, and so on.
template<class T, class Best>
void bestInWindow(const T* row, T* out, ptrdiff_t width, ptrdiff_t window, ptrdiff_t anchor, Best best)
{
    std::copy_n(row, width, out);
    for (ptrdiff_t covered = 1, step; covered <= anchor; covered += step) {
        step = std::min(covered, anchor + 1 - covered);
        for (ptrdiff_t x = width - 1; x >= step; --x) out[x] = best(out[x], out[x - step]);
    }
    for (ptrdiff_t covered = anchor + 1, step; covered < window; covered += step) {
        step = std::min(covered, window - covered);
        for (ptrdiff_t x = 0; x < width; ++x) out[x] = best(out[x], out[std::min(x + step, width - 1)]);
    }
}

} // namespace qor
