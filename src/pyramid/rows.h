// What going down and going up share: both make rows on demand, keep the last few, and mirror the image at its edges.
//
// Their formulas read whole registers, also at the end of a row in the state. What lies there enters no pixel, but it
// may raise exceptions: runs work quietly.
#pragma once

#include "border/border.h"
#include "frame/lanes.h"
#include "pyramid/layer.h"

namespace qor::pyramid {

constexpr Ends mirroredEnds{Edge::mirror};
inline ptrdiff_t mirrored(ptrdiff_t i, ptrdiff_t n) { return mirroredEnds.source(i, n); }

// Copies a row, as it is or as floats, with some mirrored pixels before and behind it.
template<int channels, class T, class Value>
void copyLine(const Image<const T>& src, ptrdiff_t y, ptrdiff_t before, ptrdiff_t behind, Value* line)
{
    const T* const row = src.row(y);
    Value* const inside = line + before * channels;
    auto copyMirrored = [&](ptrdiff_t from, ptrdiff_t to) {
        for (ptrdiff_t x = from; x < to; ++x)
            for (int c = 0; c < channels; ++c) inside[x * channels + c] = row[mirrored(x, src.width) * channels + c];
    };
    copyMirrored(-before, 0);
    copyMirrored(src.width, src.width + behind);
    if constexpr (std::is_same_v<Value, float>) { // a memcpy is slow behind stores that bypass the caches
        computeRow(inside, 0, src.values(), [row, step = src.step](auto at) {
            prefetch(row + at.x, step);
            return at(row);
        });
    } else {
        combineRows(inside, 0, src.values(), [=](auto at) { return at(row); });
    }
}

// A ring of rows that are made when they are first asked for. Any `slots` consecutive ones can be held at once. Each
// is long enough for whole steps of sixteen values.
template<class T>
class RecentRows
{
public:
    RecentRows(Room& room, ptrdiff_t slots, ptrdiff_t values)
        : slots(slots), pitch(ptrdiff_t(roundedUp(values, 16))),
          rows(room.take<T, Room::alignment>(Bytes(slots) * pitch)), numbers(room.take<ptrdiff_t>(slots))
    {
    }

    // Comes before the first row.
    void clear() const { std::fill_n(numbers, slots, -1); }

    // make(y, row) fills a row that is not held.
    template<class Make>
    const T* row(ptrdiff_t y, const Make& make) const
    {
        const ptrdiff_t slot = y % slots;
        T* const values = rows + slot * pitch;
        if (std::exchange(numbers[slot], y) != y) make(y, values);
        return values;
    }

private:
    ptrdiff_t slots, pitch;
    T* rows;
    ptrdiff_t* numbers; // of the rows in the slots
};

// The places for `shuffledInHalves`: place(i) for each byte i of the register.
template<class Place>
constexpr Register<int8_t> placesOf(Place place)
{
    return [=]<size_t... i>(std::index_sequence<i...>) { return Register<int8_t>{int8_t(place(int(i)))...}; }
    (std::make_index_sequence<32>());
}

} // namespace qor::pyramid
