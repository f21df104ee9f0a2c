#pragma once

// What lies beyond the edges of an image, in the plainest form: positions are reflected until they fit.
//
//     const Bordered source{image, border, &value};
//     source(x - 1, y + 2, channel)      // any x and y

#include "support/memory.h"

namespace kit {

constexpr ptrdiff_t constantPixel = PTRDIFF_MIN;

// The position that stands for position i of a line of n pixels, or `constantPixel`. `before` and `behind` tell whether
// the pixels beyond the line's ends are in memory. With `foldInside`, reflections are never read there.
inline ptrdiff_t standsFor(ptrdiff_t i, ptrdiff_t n, QoriBorderWord border, bool before, bool behind,
                           bool foldInside = false)
{
    const QoriBorderWord type = border & 15;
    while (!((i >= 0 || before) && (i < n || behind))) {
        if (type == qoriEdgeConstant || type == qoriEdgeNeutral) return constantPixel;
        if (foldInside) before = behind = false;
        if (type == qoriEdgeReplicate || (n == 1 && !before && !behind)) i = i < 0 ? 0 : n - 1;
        else i = i < 0 ? -i : 2 * (n - 1) - i;
    }
    return i;
}

template<class T>
struct Bordered
{
    const TestImage<T>& image;
    QoriBorderWord border;
    const T* value = nullptr; // of a constant border, one for each channel
    bool foldRows = false;    // mirrored rows come from the image, whatever lies beyond its other end

    T operator()(ptrdiff_t x, ptrdiff_t y, int channel = 0) const
    {
        x = standsFor(x, image.width, border, border & qoriEdgeMemLeft, border & qoriEdgeMemRight);
        y = standsFor(y, image.height, border, border & qoriEdgeMemTop, border & qoriEdgeMemBottom, foldRows);
        return x == constantPixel || y == constantPixel ? value[channel] : image.at(x, y, channel);
    }
};

template<class T>
Bordered(const TestImage<T>&, QoriBorderWord, const T*, bool = false) -> Bordered<T>;
template<class T>
Bordered(const TestImage<T>&, QoriBorderWord) -> Bordered<T>;

} // namespace kit
