// Filters with a fixed window: each row is summed along the window once, and the sums of the rows above each other make
// an output row.
#pragma once

#include "border/border.h"
#include "filters/ring.h"
#include "frame/cache.h"
#include "frame/lanes.h"

#include <concepts>
#include <tuple>

namespace qor {

// Sums of pixels: integers that hold each of them exactly, or floats.
template<class Pixel>
using SumOf = std::conditional_t<sizeof(Pixel) == 1, int16_t, std::conditional_t<sizeof(Pixel) == 2, int32_t, float>>;

// With this a formula runs on integers as well as on floats.
template<std::integral Int>
Int fma(Int a, Int b, Int c)
{
    return a * b + c;
}

// A sum along the window b. The order of its additions is part of a float result: rows of at most ten pixels have one
// of their own, and those of eight to ten another one in columns 2 to 5.
template<class Usual, class Short = Usual, class Middle = Short>
struct RowSum
{
    int taps; // their sum: what a row of ones is worth
    Usual usual;
    Short inShortRow = {};
    Middle inItsMiddle = {};
};

// A filter has
//     size        the width and height of its window
//     sums        a tuple of the RowSums that it keeps of each row
//     join(y, height, write)
// which calls write(formula) for row y of the output. The formula is given the `size` values of each sum, the top one
// first. write(formula, rest) has another one for the last width % 8 columns, where floats add up in another order.
//
// The output may be the source. Room for filterBytes is enough for the buffer.
template<class Filter, int channels = 1, bool keepFourth = false, class From, class To>
void filterWindows(const Image<const From>& from, const Image<To>& to, const Border& border, const From* value,
                   uint8_t* buffer)
{
    constexpr int size = Filter::size, reach = size / 2, sums = std::tuple_size_v<decltype(Filter::sums)>;
    using Sum = SumOf<From>;
    const ptrdiff_t width = from.width * channels, plane = ptrdiff_t(roundedUp(width, 16));
    From patch[6 * reach * channels];
    const Sum* window[size];
    const Ring<Sum> ring{Workspace(buffer).take<Sum>(size * sums * plane, 64), sums * plane, size, window};
    const WindowRows<From> rows{from, border.columns, value, reach, reach, patch};
    const Output output(to);

    auto sumRow = [&](ptrdiff_t y, Sum* out) {
        auto eachSum = [&](auto work) {
            return std::apply([&](const auto&... sum) { return std::array{Sum(work(sum))...}; }, Filter::sums);
        };
        auto put = [=](ptrdiff_t x, const std::array<Sum, sums>& results) {
            for (int i = 0; i < sums; ++i) out[i * plane + x] = results[i];
        };
        if (y == madeUp) {
            for (ptrdiff_t x = 0; x < width; ++x)
                put(x, eachSum([&](const auto& sum) { return sum.taps * value[x % channels]; }));
            return;
        }
        for (const auto& part : rows.parts(y)) {
            auto samples = [&](ptrdiff_t x) {
                using Value = std::conditional_t<std::is_same_v<From, float>, float, int>;
                std::array<Value, size> b;
                for (int i = 0; i < size; ++i) b[i] = part.window[x + i * channels];
                return b;
            };
            if (std::is_same_v<From, float> && width <= 10) {
                for (ptrdiff_t x = part.from; x < part.to; ++x) {
                    const bool middle = width >= 8 && x >= 2 && x < 6;
                    put(x, eachSum([&](const auto& sum) {
                            return middle ? sum.inItsMiddle(samples(x)) : sum.inShortRow(samples(x));
                        }));
                }
            } else {
                for (ptrdiff_t x = part.from; x < part.to; ++x)
                    put(x, eachSum([&](const auto& sum) { return sum.usual(samples(x)); }));
            }
        }
    };

    filterRows(ring, from.height, reach, border.rows, sumRow, [&](ptrdiff_t y, const Sum* const* results) {
        To* out = to.row(y);
        auto write = [&](ptrdiff_t first, ptrdiff_t last, auto formula) {
            auto value = [=, rows = held<size>(results)](auto at) {
                auto column = [&](int sum) {
                    std::array<decltype(at(rows[0])), size> values;
                    for (int i = 0; i < size; ++i) values[i] = at(rows[i] + sum * plane);
                    return values;
                };
                if constexpr (sums == 1) return formula(column(0));
                else if constexpr (sums == 2) return formula(column(0), column(1));
                else return formula(column(0), column(1), column(2));
            };
            if constexpr (std::is_same_v<To, float>) {
                output.compute(out, first, last, value);
            } else {
                for (ptrdiff_t x = first; x < last; ++x)
                    out[x] = To(value([=](const Sum* row) { return int(row[x]); }));
            }
        };
        Filter::join(y, from.height, [&](auto formula, auto... rest) {
            const ptrdiff_t whole = sizeof...(rest) && std::is_same_v<To, float> ? width / 8 * 8 : width;
            write(0, whole, formula);
            (write(whole, width, rest), ...);
        });
    });
}

} // namespace qor
