// What the initialiser (prepare.cpp) leaves for the runs (fill.cpp).
//
// All work is done in a box: the rectangle of the masked pixels with a margin of reach + 1, cut to the picture. The box
// of a few long scratches is the whole picture, so its planes hold something only in the tiles near a masked pixel.
#pragma once

#include "frame/image.h"

#include <algorithm>
#include <span>

namespace qor::distance::inpaint {

// The flag of the public functions: what the weight of a neighbour follows.
enum Guide { byDistances, byLevelLines };

// A masked pixel. The pixels are filled by rising rank, and those of one rank don't see each other.
struct Turn
{
    uint32_t place, rank;

    // A round has two ranks, since its pixels at the edge of the picture are filled in another way.
    static uint32_t rankOf(uint32_t round, bool isClipped) { return 2 * round + isClipped; }
    bool isClipped() const { return rank % 2; }
};

// A pixel of the disk, as seen from its centre.
struct Neighbour
{
    int32_t dx, dy;
    float factor;  // the part of its weight that follows from dx and dy alone
    int32_t inRow; // how many neighbours lie side by side from this one on
};

constexpr int tileWidth = 32, tileHeight = 4;

struct State
{
    QoriRegionSize roi;
    int channels;    // for so many there is room
    ptrdiff_t count; // of masked pixels. Without any, nothing below is set
    Guide guide;
    int reach; // the radius without its fraction
    QoriRegion box;

    std::span<Neighbour> disk; // in row order, without the centre
    Turn* turns;
    bool* isNear; // for each tile
    uint8_t* mask;
    float* distances; // finite; for `byDistances` only
    int32_t* donors;  // room for a plane for each channel, made anew by every run: see donors.h

    // A place counts the elements of a plane, whose rows are a whole number of registers long.
    uint32_t pitch() const { return (box.width + 7) & ~7; }
    ptrdiff_t placeOf(ptrdiff_t x, ptrdiff_t y) const { return y * pitch() + x; }
    QoriPos positionOf(uint32_t place) const { return {int32_t(place % pitch()), int32_t(place / pitch())}; }
    ptrdiff_t places() const { return placeOf(0, box.height); }
    int32_t* donorsOf(int channel) const { return donors + channel * places(); }

    template<class T>
    Image<T> boxOf(const Image<T>& picture) const
    {
        return picture.part(box.x, box.y, box.width, box.height);
    }

    int tileColumns() const { return (box.width + tileWidth - 1) / tileWidth; }
    int tileRows() const { return (box.height + tileHeight - 1) / tileHeight; }

    // Calls `work(left, right, top, bottom)` for each unbroken row of near tiles; right and bottom lie beyond it.
    template<class Work>
    void forNearTiles(int tileRow, Work work) const
    {
        const bool *first = isNear + tileRow * tileColumns(), *end = first + tileColumns();
        const int top = tileRow * tileHeight, bottom = std::min(top + tileHeight, box.height);
        for (const bool *from = first, *to = first; (from = std::find(to, end, true)) != end;) {
            to = std::find(from, end, false);
            work(int(from - first) * tileWidth, std::min(int(to - first) * tileWidth, box.width), top, bottom);
        }
    }
};

// The caller's block may lie at any address.
inline State* stateIn(void* block) { return Workspace(block).take<State>(1); }

} // namespace qor::distance::inpaint
