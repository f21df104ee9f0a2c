// The mean of 8-bit pixels without a shuffle. Of 32 pixels, the even and the odd ones are summed in a register each;
// neighbours share most of their sums along the row. A row is summed in the same loop that writes the output row whose
// window it completes.
#pragma once

#include "filters/fixed/mean.h"
#include "frame/scan.h"

namespace qor::filters::fixed {

template<int size>
class ByteMean
{
public:
    static constexpr ptrdiff_t leastWidth = 64;

    // The output may take the place of the source. The buffer is that of `filterWindows`.
    static void filter(const Image<const uint8_t>& from, const Image<uint8_t>& to, const Border& border, uint8_t value,
                       uint8_t* buffer)
    {
        const ptrdiff_t width = from.width, stride = ptrdiff_t(roundedUp(width, 32));
        const int16_t* window[size];
        const Ring<int16_t> ring{Workspace(buffer).take<int16_t>(size * stride, 64), stride, size, window};

        const uint8_t* waiting = nullptr; // the last row of the next window, if it has yet to be summed
        int16_t* itsSums = nullptr;
        auto makeRow = [&](ptrdiff_t y, int16_t* sums) {
            if (y == madeUp) {
                std::fill_n(sums, stride, size * value);
            } else if (y <= reach) { // the border may copy these at once
                sumAlong(from.row(y), width, border.columns, value, sums, [](ptrdiff_t, ptrdiff_t, Sums) {});
            } else {
                waiting = from.row(y);
                itsSums = sums;
            }
        };
        auto writeRow = [&](ptrdiff_t y, const int16_t* const* sums) {
            auto write = [above = held<size - 1>(sums), out = to.row(y)](ptrdiff_t x, ptrdiff_t place, Sums total) {
                for (const int16_t* row : above) {
                    total.low += load(row + place);
                    total.high += load(row + place + 16);
                }
                store(out + x,
                      Pixels(Mean<size>::part(Words(total.low)).bits | Mean<size>::part(Words(total.high)).bits << 8));
            };
            if (waiting) return sumAlong(std::exchange(waiting, nullptr), width, border.columns, value, itsSums, write);
            const int16_t* last = sums[size - 1];
            forEachBlock(width, [&](ptrdiff_t x, ptrdiff_t place, auto) {
                write(x, place, {load(last + place), load(last + place + 16)});
            });
        };
        filterRows(ring, from.height, reach, border.rows, makeRow, writeRow);
    }

private:
    static constexpr int reach = size / 2;
    using Pixels = Register<uint8_t>;
    using Sums = Pair<int16_t>; // of the even pixels, and of the odd ones
    enum class Side { left, none, right };

    // Calls work(x, place, side) for blocks of 32 pixels, whose sums lie at `place`. Only the windows of the first and
    // the last block leave the row; for that the last two may overlap those before them.
    template<class Work>
    static void forEachBlock(ptrdiff_t width, Work work)
    {
        work(0, 0, Side::left);
        ptrdiff_t place = 32;
        for (; place + 32 + reach <= width; place += 32) work(place, place, Side::none);
        if (place + 32 < width) work(width - 32 - reach, std::exchange(place, place + 32), Side::none);
        work(width - 32, place, Side::right);
    }

    // The pixels of a block, and those `reach` further left and right.
    static Sums sumsAround(Pixels left, Pixels centre, Pixels right)
    {
        auto pairs = [](Pixels v) { return pairProducts(v, filled<int8_t>(1)); };
        const auto shared = pairs(centre);
        if constexpr (size == 3) return {shared + evenAndOdd(left).low, shared + evenAndOdd(right).high};
        else return {shared + pairs(left) + evenAndOdd(right).low, shared + pairs(right) + evenAndOdd(left).high};
    }

    // Stores the sums along a row, and hands each block of them to use(x, place, sums).
    template<class Use>
    [[gnu::flatten, gnu::noinline]] static void sumAlong(const uint8_t* row, ptrdiff_t width, const Ends& ends,
                                                         uint8_t value, int16_t* out, const Use& use)
    {
        auto pixel = [&](ptrdiff_t x) {
            const ptrdiff_t source = ends.source(x, width);
            return source == madeUp ? value : row[source];
        };
        auto repeated = [&](ptrdiff_t x) { return Pixels(filled<uint16_t>(pixel(x) | pixel(x + reach - 1) << 8)); };
        const Pixels before = repeated(-reach), after = repeated(width);
        forEachBlock(width, [=](ptrdiff_t x, ptrdiff_t place, Side side) {
            const Pixels centre = load(row + x);
            const Sums sums =
                sumsAround(side == Side::left ? movedUp<reach>(centre, before) : load(row + x - reach), centre,
                           side == Side::right ? movedDown<reach>(centre, after) : load(row + x + reach));
            use(x, place, sums);
            store(out + place, sums.low);
            store(out + place + 16, sums.high);
        });
    }
};

} // namespace qor::filters::fixed
