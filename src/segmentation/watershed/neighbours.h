// The neighbours of a pixel, what a step to them costs, and rows of labels that are read up to their ends.
#pragma once

#include "frame/image.h"
#include "frame/scan.h"
#include "qorcv/segmentation.h"

namespace qor::segmentation::watershed {

// In the order in which queues visit them: the first four, or all eight. A pixel's parent is the neighbour from which
// it has its label; that of a seed is the pixel itself.
enum Neighbour : uint8_t { west, east, north, south, northWest, northEast, southWest, southEast, itself };
inline constexpr int columnsTo[] = {-1, 1, 0, 0, -1, 1, -1, 1, 0};
inline constexpr int rowsTo[] = {0, 0, -1, 1, -1, -1, 1, 1, 0};

constexpr Neighbour neighbourAt(int columns, int rows)
{
    if (rows == 0) return columns == 0 ? itself : columns < 0 ? west : east;
    if (rows < 0) return columns == 0 ? north : columns < 0 ? northWest : northEast;
    return columns == 0 ? south : columns < 0 ? southWest : southEast;
}

// How many elements on they lie, where rows are `pitch` elements apart.
using NeighbourOffsets = std::array<ptrdiff_t, itself + 1>;
constexpr NeighbourOffsets offsetsIn(ptrdiff_t pitch)
{
    return {-1, 1, -pitch, pitch, -pitch - 1, -pitch + 1, pitch - 1, pitch + 1, 0};
}
template<class T>
NeighbourOffsets offsetsIn(const Image<T>& image)
{
    return offsetsIn(image.step / ptrdiff_t(sizeof(T)));
}

constexpr bool hasDiagonals(QoriNormCode norm) { return norm == qoriNormInf || norm == qoriNormL2; }
constexpr int axialStep(QoriNormCode norm) { return norm == qoriNormL2 ? 11 : 1; }
constexpr int diagonalStep(QoriNormCode norm) { return norm == qoriNormL2 ? 15 : 1; }

// The value of a watershed's lines.
template<class Label>
constexpr Label lineLabel = std::numeric_limits<Label>::max();

template<class T>
Register<T> loadAtRowEnd(const T* row, ptrdiff_t x, ptrdiff_t width, T outside)
{
    const ptrdiff_t from = std::max<ptrdiff_t>(x, 0), n = std::min<ptrdiff_t>(width - from, perRegister<T>);
    const Register<T> inside = choose(firstLanes<T>(n), loadFirst(row + from, n), filled(outside));
    return x < 0 ? Along<1>::moved(inside, filled(outside)) : inside;
}

// A register from column x on, for x from -1 to the width. What lies outside the row is not read.
template<class T>
Register<T> loadClipped(const T* row, ptrdiff_t x, ptrdiff_t width, std::type_identity_t<T> outside = 0)
{
    if (x >= 0 && x + perRegister<T> <= width) [[likely]]
        return load(row + x);
    return loadAtRowEnd(row, x, width, outside);
}

} // namespace qor::segmentation::watershed
