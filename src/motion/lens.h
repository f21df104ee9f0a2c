// A lens moves a pixel away from the principal point by a share of its distance, the stretch k1 r^2 + k2 r^4. With
// r^2 = rx + ry that is g(rx) + g(ry) + 2 k2 rx ry, where g(s) = k1 s + k2 s^2: terms of the row, and terms of the
// column, which are kept on the stack for a tile of columns. The grouping of every product and sum is part of the
// results.
#pragma once

#include "frame/image.h"

#include <algorithm>

namespace qor::motion {

// What a column or a row adds to the positions of its pixels.
struct Terms
{
    float index, distance; // in pixels, from the first one and from the principal point
    float square;          // of the distance in focal lengths
    float own;             // the share of the stretch that does not depend on the other axis
};

// The terms of some columns, side by side.
struct Tile
{
    static constexpr ptrdiff_t capacity = 2048;

    ptrdiff_t left, width;
    alignas(32) float index[capacity], distance[capacity], square[capacity], own[capacity];
};

// Runs work(tile, y) for every row of every tile. The terms go on to the end of a register.
template<class ColumnTerms, class Work>
void forEachTileRow(QoriRegionSize roi, const ColumnTerms& columnTerms, const Work& work)
{
    Tile tile;
    for (tile.left = 0; tile.left < roi.width; tile.left += Tile::capacity) {
        tile.width = std::min(Tile::capacity, roi.width - tile.left);
        for (int32_t i = 0; i < int32_t(roundedUp(tile.width, 8)); ++i) {
            const Terms terms = columnTerms(float(std::min(int32_t(tile.left) + i, roi.width - 1)));
            tile.index[i] = terms.index;
            tile.distance[i] = terms.distance;
            tile.square[i] = terms.square;
            tile.own[i] = terms.own;
        }
        for (ptrdiff_t y = 0; y < roi.height; ++y) work(tile, y);
    }
}

struct Radial
{
    float k1, k2;

    template<class V>
    V stretch(V square) const
    {
        return (k2 * square + k1) * square;
    }
};

// One axis of a lens without tangential terms.
struct RadialAxis
{
    Radial radial;
    float centre, perSquare;
    bool squareFirst;

    RadialAxis(Radial radial, float focalLength, float centre, bool squareFirst)
        : radial(radial), centre(centre), perSquare(1 / (focalLength * focalLength)), squareFirst(squareFirst)
    {
    }
    Terms operator()(float index) const
    {
        const float d = index - centre, square = squareFirst ? (d * d) * perSquare : (perSquare * d) * d;
        return {index, d, square, radial.stretch(square)};
    }
};

} // namespace qor::motion
