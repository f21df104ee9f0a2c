// Lines after sweeps: of two neighbours with different labels, the one that the flood reached later becomes line, on a
// tie the one that comes later in the image. Each pair sees the lines drawn so far, which keeps them thin, so the order
// of the pairs is part of the result. Registers find the few pixels that have a pair to decide.
#pragma once

#include "frame/marks.h"
#include "segmentation/watershed/neighbours.h"

namespace qor::segmentation::watershed {

// `flood.isLater(p, q)` compares two pixels, given as y * flood.pitch + x.
template<class Label, class Flood>
struct WatershedLines
{
    Image<Label> marker;
    const Flood& flood;

    // These draw the rows from `first` to before `end`, and may draw into the row above them.
    void drawBySides(ptrdiff_t first, ptrdiff_t end) const
    {
        for (ptrdiff_t y = first; y < end; ++y) partSides(y, true);
    }
    void drawBySidesAndCorners(ptrdiff_t first, ptrdiff_t end, bool withLastColumn) const
    {
        for (ptrdiff_t y = first; y < end; ++y) {
            partSides(y, withLastColumn);
            if (y > 0) partCorners(y);
        }
    }

    // Closes the gaps that are left where the rows were drawn without the vertical pairs of the last column.
    void closeLastColumn() const
    {
        const ptrdiff_t x = marker.width - 1;
        for (ptrdiff_t y = 1; y < marker.height; ++y)
            if (marker.row(y)[x] != line) partFromAbove(x, y, x);
    }

private:
    static constexpr Label line = lineLabel<Label>;
    static constexpr int lanes = perRegister<Label>;

    // Decides a pair, and tells whether its second pixel became line.
    bool decide(ptrdiff_t x, ptrdiff_t y, ptrdiff_t secondX, ptrdiff_t secondY) const
    {
        const bool second = !flood.isLater(y * flood.pitch + x, secondY * flood.pitch + secondX);
        *(second ? marker.row(secondY) + secondX : marker.row(y) + x) = line;
        return second;
    }

    // Decides (x, y) against a pixel of the row above, if they touch. Tells whether (x, y) became line.
    bool partFromAbove(ptrdiff_t x, ptrdiff_t y, ptrdiff_t column) const
    {
        const Label other = marker.row(y - 1)[column];
        return other != line && other != marker.row(y)[x] && decide(column, y - 1, x, y);
    }

    // The lanes that would have such a pair with the pixels from `column` on.
    Mask<Label> touchAbove(Register<Label> labels, ptrdiff_t y, ptrdiff_t column) const
    {
        const Register<Label> other = loadClipped(marker.row(y - 1), column, marker.width, line);
        return (other != line) & (other != labels);
    }

    // Each pixel against the one above it, then against the next. One that has become line has no further pairs.
    void partSides(ptrdiff_t y, bool withLastColumn) const
    {
        const Label* const row = marker.row(y);
        const ptrdiff_t last = marker.width - 1;
        ptrdiff_t done = -1;
        for (ptrdiff_t from = 0; from < last; from += lanes) {
            const Register<Label> labels = loadClipped(row, from, marker.width);
            Mask<Label> touch = labels != loadClipped(row, from + 1, marker.width);
            if (y > 0) touch |= touchAbove(labels, y, from);
            for (const int i : SetBits{bitsOf(touch)}) {
                const ptrdiff_t x = from + i;
                if (x == done || x >= last || (y > 0 && partFromAbove(x, y, x))) continue;
                if (row[x] != row[x + 1] && decide(x, y, x + 1, y)) done = x + 1;
            }
        }
        if (withLastColumn && y > 0 && done != last) partFromAbove(last, y, last);
    }

    void partCorners(ptrdiff_t y) const
    {
        for (ptrdiff_t from = 0; from < marker.width; from += lanes) {
            const Register<Label> labels = loadClipped(marker.row(y), from, marker.width, line);
            const Mask<Label> touch = touchAbove(labels, y, from - 1) | touchAbove(labels, y, from + 1);
            for (const int i : SetBits{bitsOf(touch & (labels != line))}) {
                const ptrdiff_t x = from + i;
                if (x > 0 && partFromAbove(x, y, x - 1)) continue;
                if (x + 1 < marker.width) partFromAbove(x, y, x + 1);
            }
        }
    }
};

} // namespace qor::segmentation::watershed
