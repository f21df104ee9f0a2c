// Filters with a fixed window in floats: each row is summed along the window once, and the sums of the rows above each
// other make an output row.
#pragma once

#include "filters/ring.h"
#include "frame/cache.h"
#include "frame/sums.h"

#include <tuple>

namespace qor::filters::fixed {

// The order of additions is part of a float result. Rows of at most ten floats have one of their own, and those of
// eight to ten another one in columns 2 to 5.
enum class RowOrder { usual, shortRow, itsMiddle };

// A sum along the window b.
template<class Usual, class Short = Usual, class Middle = Short>
struct RowSum
{
    int taps; // their sum: what a row of ones is worth
    Usual usual;
    Short inShortRow = {};
    Middle inItsMiddle = {};

    auto operator()(const auto& b, RowOrder order) const
    {
        if (order == RowOrder::usual) return usual(b);
        return order == RowOrder::shortRow ? inShortRow(b) : inItsMiddle(b);
    }
};
template<class Usual, class... Others>
RowSum(int, Usual, Others...) -> RowSum<Usual, Others...>;

// A filter has
//     size                      the width and height of its window
//     sums                      a tuple of the RowSums that it keeps of each row
//     join(y, height, write)    calls write(formula) for row y of the output
// The formula is given `size` values of each sum, the top one first. write(formula, rest) has another formula for the
// last width % 8 columns of float images.
template<class Filter>
constexpr int sumsOf = std::tuple_size_v<decltype(Filter::sums)>;

template<class Filter, class Work>
void forEachSum(const Work& work)
{
    auto number = [&](const auto&... sum) {
        int i = 0;
        (work(i++, sum), ...);
    };
    std::apply(number, Filter::sums);
}

// The distance between two sums of a row of so many values. Whole cache lines: elsewhere rows take a quarter longer.
constexpr ptrdiff_t sumStride(ptrdiff_t width) { return ptrdiff_t(roundedUp(width, 16)); }

// The work buffer of a filter.
template<class Filter>
constexpr Bytes filterBytes(ptrdiff_t width)
{
    return rowBytes<float>(sumStride(width), 1) * Filter::size * sumsOf<Filter> + 63;
}

// The samples x(i) of a window as the array that formulas take.
template<int size>
auto windowOf(const auto& x)
{
    std::array<decltype(x(0)), size> samples;
    for (int i = 0; i < size; ++i) samples[i] = x(i);
    return samples;
}

// Calls work(at) for the places [from, to): sixteen at a time, the last of which overlap those before them. Fewer go
// one by one.
template<class Work>
void forEachPlace(ptrdiff_t from, ptrdiff_t to, Work work)
{
    if (to - from < 16) {
        for (ptrdiff_t x = from; x < to; ++x) work(One{x});
        return;
    }
    for (ptrdiff_t x = from; x < to - 16; x += 16) work(SixteenFrom{x});
    work(SixteenFrom{to - 16});
}

// The order in which the sum at a place of a row is added up.
inline RowOrder orderAt(One at, ptrdiff_t width)
{
    if (width > 10) return RowOrder::usual;
    return width >= 8 && at.x >= 2 && at.x < 6 ? RowOrder::itsMiddle : RowOrder::shortRow;
}
inline RowOrder orderAt(SixteenFrom, ptrdiff_t) { return RowOrder::usual; }

// A filter's formula for one place of an output row, from the columns of sums there.
template<class Filter>
auto joined(const float* const* results, ptrdiff_t stride, const auto& formula)
{
    return [=, rows = held<Filter::size>(results)](auto at) {
        auto column = [&](int sum) {
            return windowOf<Filter::size>([&](int i) { return at(rows[i] + sum * stride); });
        };
        if constexpr (sumsOf<Filter> == 1) return formula(column(0));
        else if constexpr (sumsOf<Filter> == 2) return formula(column(0), column(1));
        else return formula(column(0), column(1), column(2));
    };
}

// The same, but every fourth value of the row stays as it is.
auto exceptFourths(const auto* row, const auto& value)
{
    return [=](auto at) {
        static constexpr float fourth[19] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1}; // read from x % 4 on
        return choose(decltype(at){at.x % 4}(fourth) != 0, at(row), value(at));
    };
}

// The output may take the place of the source. With `keepFourth` every fourth value of it stays as it is. Without
// `flatten`, means of small pictures take three times as long.
template<class Filter, int channels = 1, bool keepFourth = false, class From, class To>
[[gnu::flatten]] void filterWindows(const Image<const From>& from, const Image<To>& to, const Border& border,
                                    const From* value, uint8_t* buffer)
{
    constexpr int size = Filter::size, reach = size / 2, sums = sumsOf<Filter>;
    const ptrdiff_t width = from.width * channels, stride = sumStride(width);
    const float* window[size];
    const Ring<float> ring{Workspace(buffer).take<float>(size * sums * stride, 64), sums * stride, size, window};
    const WindowRows<From, channels> rows{from, border.columns, value, reach, reach, nullptr};
    const Output output(to);

    auto makeConstantRow = [&](float* out) {
        forEachSum<Filter>([&](int i, const auto& sum) {
            for (ptrdiff_t x = 0; x < width; ++x) out[i * stride + x] = float(sum.taps * value[x % channels]);
        });
    };
    auto makeRow = [&](ptrdiff_t y, float* out) {
        if (y == madeUp) return makeConstantRow(out);
        typename WindowRows<From, channels>::Copy copy;
        for (const auto& part : rows.parts(y, copy))
            forEachPlace(part.from, part.to, [=](auto at) {
                const auto samples = windowOf<size>([=](int i) { return at(part.window + i * channels); });
                forEachSum<Filter>(
                    [&](int i, const auto& sum) { store(out + i * stride + at.x, sum(samples, orderAt(at, width))); });
            });
    };
    auto writeRow = [&](ptrdiff_t y, const float* const* results) {
        auto write = [&, out = to.row(y)](ptrdiff_t first, ptrdiff_t last, const auto& formula) {
            const auto value = joined<Filter>(results, stride, formula);
            if constexpr (keepFourth) output.compute(out, first, last, exceptFourths(out, value));
            else output.compute(out, first, last, value);
        };
        Filter::join(y, from.height, [&](const auto& formula, const auto&... rest) {
            const ptrdiff_t whole = sizeof...(rest) ? width / 8 * 8 : width;
            write(0, whole, formula);
            (write(whole, width, rest), ...);
        });
    };
    filterRows(ring, from.height, reach, border.rows, makeRow, writeRow);
}

} // namespace qor::filters::fixed
