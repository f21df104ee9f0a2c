// Filters with a fixed window: each row is summed along the window once, and the sums of the rows above each other make
// an output row.
#pragma once

#include "filters/ring.h"
#include "frame/cache.h"

#include <concepts>
#include <tuple>

namespace qor {

// Sums of 8- and 16-bit pixels are exact, in integers of twice the size.
template<class Pixel>
using SumOf = std::conditional_t<sizeof(Pixel) == 1, int16_t, std::conditional_t<sizeof(Pixel) == 2, int32_t, float>>;

// A formula that rounds a product and a sum once runs on integers, too.
template<std::same_as<int> Int>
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
//     size                      the width and height of its window
//     sums                      a tuple of the RowSums that it keeps of each row
//     join(y, height, write)    calls write(formula) for row y of the output
// The formula is given `size` values of each sum, the top one first. write(formula, rest) has another formula for the
// last width % 8 columns of float images.

template<class Filter>
constexpr int sumsOf = std::tuple_size_v<decltype(Filter::sums)>;

// The work buffer of a filter for rows of so many values.
template<class Filter, class Pixel>
constexpr Bytes filterBytes(ptrdiff_t values)
{
    return sizeof(SumOf<Pixel>) * Filter::size * sumsOf<Filter> * roundedUp(values, 16) + 63;
}

// The output may take the place of the source. With `keepFourth` every fourth value of it stays as it is.
template<class Filter, int channels = 1, bool keepFourth = false, class From, class To>
void filterWindows(const Image<const From>& from, const Image<To>& to, const Border& border, const From* value,
                   uint8_t* buffer)
{
    using Sum = SumOf<From>;
    constexpr bool floats = std::is_same_v<Sum, float>;
    constexpr int size = Filter::size, reach = size / 2, sums = sumsOf<Filter>;
    const ptrdiff_t width = from.width * channels, plane = ptrdiff_t(roundedUp(width, 16));
    const Sum* window[size];
    const Ring<Sum> ring{Workspace(buffer).take<Sum>(size * sums * plane, 64), sums * plane, size, window};
    From patch[6 * reach * channels];
    const WindowRows<From> rows{from, border.columns, value, reach, reach, patch};
    const Output output(to);

    auto makeRow = [&](ptrdiff_t y, Sum* out) {
        auto put = [=](ptrdiff_t x, const auto& valueOf) {
            const auto values =
                std::apply([&](const auto&... sum) { return std::array{Sum(valueOf(sum))...}; }, Filter::sums);
            for (int i = 0; i < sums; ++i) out[i * plane + x] = values[i];
        };
        if (y == madeUp) {
            for (ptrdiff_t x = 0; x < width; ++x)
                put(x, [&](const auto& sum) { return sum.taps * value[x % channels]; });
            return;
        }
        for (const auto& part : rows.parts(y)) {
            auto windowOf = [&](ptrdiff_t x) {
                std::array<decltype(+From()), size> b;
                for (int i = 0; i < size; ++i) b[i] = part.window[x + i * channels];
                return b;
            };
            if (floats && width <= 10) {
                for (ptrdiff_t x = part.from; x < part.to; ++x) {
                    const bool inMiddle = width >= 8 && x >= 2 && x < 6;
                    put(x, [&](const auto& sum) {
                        return inMiddle ? sum.inItsMiddle(windowOf(x)) : sum.inShortRow(windowOf(x));
                    });
                }
            } else {
                for (ptrdiff_t x = part.from; x < part.to; ++x)
                    put(x, [&](const auto& sum) { return sum.usual(windowOf(x)); });
            }
        }
    };

    auto writeRow = [&](ptrdiff_t y, const Sum* const* results) {
        To* out = to.row(y);
        auto write = [&](ptrdiff_t first, ptrdiff_t last, const auto& formula) {
            auto joined = [=, rows = held<size>(results)](auto at) {
                auto column = [&](int sum) {
                    std::array<decltype(at(rows[0])), size> values;
                    for (int i = 0; i < size; ++i) values[i] = at(rows[i] + sum * plane);
                    return values;
                };
                if constexpr (sums == 1) return formula(column(0));
                else if constexpr (sums == 2) return formula(column(0), column(1));
                else return formula(column(0), column(1), column(2));
            };
            if constexpr (floats && !keepFourth) {
                output.compute(out, first, last, joined);
            } else {
                for (ptrdiff_t x = first; x < last; ++x)
                    if (!keepFourth || x % 4 != 3) out[x] = To(joined([=](const Sum* row) { return +row[x]; }));
            }
        };
        Filter::join(y, from.height, [&](const auto& formula, const auto&... rest) {
            const ptrdiff_t whole = floats && sizeof...(rest) ? width / 8 * 8 : width;
            write(0, whole, formula);
            (write(whole, width, rest), ...);
        });
    };
    filterRows(ring, from.height, reach, border.rows, makeRow, writeRow);
}

} // namespace qor
