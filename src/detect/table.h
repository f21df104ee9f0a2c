// Integral images, "tables" for short: the sum over a rectangle is the difference of the elements at its four corners.
// The corners of neighbouring pixels are neighbours, so four loads serve eight pixels.
#pragma once

#include "frame/image.h"
#include "frame/registers.h"

namespace qor::detect {

// The type in which elements are added: integer tables wrap.
template<class T>
using Wrapping = std::conditional_t<std::is_same_v<T, int32_t>, uint32_t, T>;

// The corners of a rectangle, in bytes from a pixel's element. From its origin, the top left corner of an upright
// rectangle and the top one of a tilted rectangle, the width runs across and the height down.
struct Corners
{
    ptrdiff_t origin, across, down, opposite;
};

// Tilted, a step across also goes down, and a step down also goes left.
template<class T>
Corners cornersOf(QoriRegion rectangle, bool isTilted, const Image<T>& table)
{
    constexpr ptrdiff_t element = sizeof(T);
    const ptrdiff_t origin = rectangle.y * table.step + rectangle.x * element;
    const ptrdiff_t across = rectangle.width * (isTilted ? element + table.step : element);
    const ptrdiff_t down = rectangle.height * (isTilted ? table.step - element : table.step);
    return {origin, origin + across, origin + down, origin + across + down};
}

template<class T>
const T* cornerAt(const T* element, ptrdiff_t corner)
{
    return reinterpret_cast<const T*>(reinterpret_cast<const char*>(element) + corner);
}

// (a - b) - (c - d), the usual order of the corners.
template<AnyRegister V>
V inPairs(V a, V b, V c, V d)
{
    using W = Register<Wrapping<Element<V>>>;
    return V((W(a) - W(b)) - (W(c) - W(d)));
}

} // namespace qor::detect
