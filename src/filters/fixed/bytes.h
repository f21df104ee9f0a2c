// Filters with a fixed window on 8-bit pixels, without a shuffle. Of 32 pixels, the even and the odd ones are summed as
// words in a register each. A row is summed in the same loop that writes the output row whose window it completes.
#pragma once

#include "filters/fixed/mean.h"
#include "frame/scan.h"

namespace qor::filters::fixed {

template<class Filter, class To>
class ByteWindows
{
public:
    // The output may take the place of the source. Without `flatten`, the mean of 5x5 pixels takes three times as long.
    [[gnu::flatten]] static void filter(const Image<const uint8_t>& from, const Image<To>& to, const Border& border,
                                        uint8_t value, uint8_t* buffer)
    {
        const ptrdiff_t width = widthOfBlocks(from.width), stride = ptrdiff_t(roundedUp(width, 32));
        const int16_t* window[size];
        const Ring<int16_t> ring{Workspace(buffer).take<int16_t>(size * kept * stride, 64), kept * stride, size,
                                 window};
        const SourceRows rows(from, border.columns, value);

        const Output output(to, sizeof(To) == 2 ? 8 << 20 : 0); // words of 4000x3000 pixels take half the time so

        ptrdiff_t waiting = madeUp; // the last row of the next window, if `writeRow` has yet to sum it: see filterRows
        int16_t* itsSums = nullptr;
        auto makeRow = [&](ptrdiff_t y, int16_t* out) {
            if (y == madeUp) {
                forEachSum<Filter>(
                    [&](int i, const auto& sum) { std::fill_n(out + i * stride, stride, sum.taps * value); });
            } else if (y <= reach) {
                rows.sumAlong(
                    y, [=](ptrdiff_t, ptrdiff_t place, const Sums& sums) { storeSums(out + place, stride, sums); });
            } else {
                waiting = y;
                itsSums = out;
            }
        };
        auto writeRow = [&](ptrdiff_t y, const int16_t* const* sums) {
            To narrow[copiedWidth];
            To* const out = from.width < leastWidth ? narrow : to.row(y);
            // Whole cache lines, and none that the last blocks of the row, which overlap, would write once more.
            const ptrdiff_t streamedTo = output.isStreamed() && uintptr_t(out) % 64 == 0 ? width - 3 * 32 - reach : 0;
            auto write = [=, above = held<size - 1>(sums)](ptrdiff_t x, ptrdiff_t place, const Sums& newest) {
                std::array<Sums, size> window;
                for (int i = 0; i + 1 < size; ++i) window[i] = loadSums(above[i] + place, stride);
                window[size - 1] = newest;
                storeBlock(out + x, joined(window, &Halves::even), joined(window, &Halves::odd), x < streamedTo);
            };
            if (waiting != madeUp) {
                rows.sumAlong(std::exchange(waiting, madeUp), [=](ptrdiff_t x, ptrdiff_t place, const Sums& sums) {
                    write(x, place, sums);
                    storeSums(itsSums + place, stride, sums);
                });
            } else {
                forEachRegister<32, reach>(width, [=, last = sums[size - 1]](ptrdiff_t x, ptrdiff_t place, auto) {
                    write(x, place, loadSums(last + place, stride));
                });
            }
            if (out == narrow) std::copy_n(narrow, to.width, to.row(y));
        };
        filterRows(ring, from.height, reach, border.rows, makeRow, writeRow);
    }

private:
    static constexpr int size = Filter::size, reach = size / 2, kept = sumsOf<Filter>;
    // Narrow rows are copied into wider ones.
    static constexpr ptrdiff_t leastWidth = 32 + reach, copiedWidth = 64;

    static constexpr ptrdiff_t widthOfBlocks(ptrdiff_t width) { return width < leastWidth ? copiedWidth : width; }

    using Pixels = Register<uint8_t>;
    struct Halves // of 32 pixels
    {
        Words even, odd;
    };
    using Sums = std::array<Halves, kept>;

    static void storeSums(int16_t* out, ptrdiff_t stride, const Sums& sums)
    {
        for (int i = 0; i < kept; ++i) {
            store(out + i * stride, sums[i].even);
            store(out + i * stride + 16, sums[i].odd);
        }
    }
    static Sums loadSums(const int16_t* row, ptrdiff_t stride)
    {
        Sums sums;
        for (int i = 0; i < kept; ++i) sums[i] = {load(row + i * stride), load(row + i * stride + 16)};
        return sums;
    }

    // Applies the filter's formula to the sums of the rows in a window. Any row's will do: they differ in the order of
    // additions alone, which whole numbers can't tell.
    static Words joined(const std::array<Sums, size>& window, Words Halves::*half)
    {
        auto column = [&](int sum) { return windowOf<size>([&](int i) { return window[i][sum].*half; }); };
        Words result;
        Filter::join(0, 0, [&](const auto& formula, const auto&...) {
            if constexpr (kept == 1) result = formula(column(0));
            else result = formula(column(0), column(1));
        });
        return result;
    }
    static void storeBlock(uint8_t* out, Words even, Words odd, bool) { store(out, Pixels(even.bits | odd.bits << 8)); }
    static void storeBlock(int16_t* out, Words even, Words odd, bool isStreamed)
    {
        const auto [low, high] = interleavedInHalves(even.values(), odd.values());
        const auto first = halves<0, 2>(low, high), second = halves<1, 3>(low, high);
        if (isStreamed) {
            stream(out, first);
            stream(out + 16, second);
        } else {
            store(out, first);
            store(out + 16, second);
        }
    }

    class SourceRows
    {
    public:
        SourceRows(const Image<const uint8_t>& image, const Ends& ends, uint8_t value)
            : image(image), ends(ends), value(value), pixelsAround(ends, 0, image.width, image.width, value)
        {
        }

        // Hands the sums along a row to use(x, place, sums), block by block.
        template<class Use>
        void sumAlong(ptrdiff_t y, Use use) const
        {
            const uint8_t* row = image.row(y);
            const auto around = pixelsAround.in(row);
            uint8_t copy[copiedWidth];
            if (image.width < leastWidth) {
                copyPixels(copy, row, 0, image.width + reach, image.width, 1, ends, &value);
                row = copy;
            }
            forEachRegister<32, reach>(widthOfBlocks(image.width), [=](ptrdiff_t x, ptrdiff_t place, RowPart part) {
                use(x, place, sumsAround(around(row + x, part)));
            });
        }

    private:
        Image<const uint8_t> image;
        Ends ends;
        uint8_t value;
        PixelsAround<size, Pixels, uint8_t> pixelsAround;
    };

    // The sums along the windows of a block, whose samples i are the pixels around[i].
    static Sums sumsAround(const std::array<Pixels, size>& around)
    {
        Sums sums;
        if constexpr (std::is_same_v<Filter, Mean<size>>) { // neighbours share most of theirs
            auto pairs = [&](int i) { return Words(pairProducts(around[i], filled<int8_t>(1))); };
            const auto first = evenAndOdd(around[0]), last = evenAndOdd(around[size - 1]);
            const Words shared = pairs(reach);
            if constexpr (size == 3) sums[0] = {shared + first.low, shared + last.high};
            else sums[0] = {shared + pairs(0) + last.low, shared + pairs(size - 1) + first.high};
        } else {
            std::array<Words, size> even, odd;
            for (int i = 0; i < size; ++i) {
                const auto [low, high] = evenAndOdd(around[i]);
                even[i] = low, odd[i] = high;
            }
            forEachSum<Filter>([&](int i, const auto& sum) { sums[i] = {sum.usual(even), sum.usual(odd)}; });
        }
        return sums;
    }
};

} // namespace qor::filters::fixed
