// Chamfer distances where a detour of knight's steps may be cheaper than a plain step, and in thin images.
#pragma once

#include "distance/passes.h"

namespace qor::distance {

// Each sweep looks at the twelve pixels around that it has visited, with the cheapest way from each as a single step.
template<class T>
class DetourSweeps
{
public:
    DetourSweeps(const Image<T>& map, const Chamfer<T>& mask)
        : map(map), stride(map.step / ptrdiff_t(sizeof(T))), axial(mask.axial), diagonal(mask.diagonal),
          knight(mask.knight)
    {
    }

    // For images of less than four rows or columns. With regular weights a single sweep each way will do.
    void runThin(bool isRegular)
    {
        const bool byColumns = !isRegular && map.width >= 4;
        while (byColumns ? sweepBothWays<true>() : sweepBothWays<false>())
            if (isRegular) return;
    }

    void run()
    {
        axial = std::min(3 * knight, axial);
        detour = std::min(2 * knight, diagonal);
        twoAxial = std::min(2 * knight, std::min(2 * detour, 2 * axial));
        twoDiagonal = std::min(knight + axial, 2 * detour);

        sweep<1, false>(map.height);
        top = map.height - 4; // the cheapest ways to the last rows may lead back and forth between them
        while (sweepBothWays<true>()) continue;
        top = 0;
        sweep<-1, false>(map.height - 4);
    }

private:
    template<bool byColumns>
    bool sweepBothWays() const
    {
        const bool there = sweep<1, byColumns>(map.height), back = sweep<-1, byColumns>(map.height);
        return there || back;
    }

    // Lowers the pixels of rows [top, bottom), row by row or column by column, and tells whether any fell.
    template<int way, bool byColumns>
    bool sweep(ptrdiff_t bottom) const
    {
        const DetourSweeps sweeps = *this; // a copy that no store can change: 5 % faster
        bool fell = false;
        const ptrdiff_t rows = bottom - top, lines = byColumns ? map.width : rows;
        const ptrdiff_t pixels = byColumns ? rows : map.width;
        for (ptrdiff_t i = 0; i < lines; ++i)
            for (ptrdiff_t j = 0; j < pixels; ++j) {
                const ptrdiff_t column = byColumns ? i : j, row = byColumns ? j : i;
                const ptrdiff_t x = way > 0 ? column : map.width - 1 - column;
                const ptrdiff_t y = way > 0 ? top + row : bottom - 1 - row;
                const bool isInner = !byColumns && 2 <= x && x < map.width - 2 && 2 <= y && y < map.height - 2;
                if (isInner) fell |= sweeps.lower<way, byColumns, true>(x, y);
                else fell |= sweeps.lower<way, byColumns, false>(x, y);
            }
        return fell;
    }

    // As a call it makes small maps take up to half as long again.
    template<int way, bool byColumns, bool isInner>
    [[gnu::always_inline]] bool lower(ptrdiff_t x, ptrdiff_t y) const
    {
        T& pixel = map.row(y)[x];
        Weight<T> lowest = pixel;
        auto term = [&](int along, int across, Weight<T> weight) {
            const int dx = way * (byColumns ? across : along), dy = way * (byColumns ? along : across);
            if (isInner || (isInside(x + dx, y + dy) && y + dy >= top))
                lowest = std::min(lowest, (&pixel)[dx + dy * stride] + weight);
        };
        for (const int side : {-1, 1}) {
            // Two knight's steps make a diagonal one if the pixel between them is inside.
            const int right = way * (byColumns ? 1 : -side), down = way * (byColumns ? -side : 1);
            const bool hasDetour = isInner || isInside(x + right, y - 2 * down) || isInside(x - 2 * right, y + down);
            term(side, -1, hasDetour ? detour : diagonal);
            term(2 * side, -1, knight);
            term(side, -2, knight);
            term(2 * side, -2, twoDiagonal);
        }
        term(0, -1, axial);
        term(0, -2, twoAxial);
        term(-2, 0, twoAxial);
        term(-1, 0, axial);
        if (lowest >= pixel) return false;
        pixel = T(lowest);
        return true;
    }

    bool isInside(ptrdiff_t x, ptrdiff_t y) const { return 0 <= x && x < map.width && 0 <= y && y < map.height; }

    const Image<T> map;
    const ptrdiff_t stride; // elements from one row to the next
    Weight<T> axial, diagonal, knight;
    Weight<T> detour = diagonal, twoAxial = 2 * axial, twoDiagonal = 2 * diagonal;
    ptrdiff_t top = 0; // rows above it are left alone
};

} // namespace qor::distance
