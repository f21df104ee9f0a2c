// Filters with a fixed window: each row is summed along the window once, and the sums of the rows above each other make
// an output row. Both go sixteen values at a time.
#pragma once

#include "filters/ring.h"
#include "frame/cache.h"
#include "frame/sums.h"

#include <tuple>

namespace qor::filters::fixed {

// Reads 8-bit pixels as `Words`, which hold all their sums.
struct WordsFrom
{
    ptrdiff_t x;
    template<class T>
    Words operator()(const T* row) const
    {
        return loadAs<int16_t>(row + x);
    }
};

// Calls work(x) for each block of sixteen that fits, and returns where the rest begins. `work` is a copy, whose values
// no store can change: they stay in registers.
template<class Work>
ptrdiff_t forBlocks(ptrdiff_t x, ptrdiff_t end, Work work)
{
#pragma GCC unroll 4
    for (; x + 16 <= end; x += 16) work(x);
    return x;
}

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

// The distance between two sums of a row. Blocks may begin at any value.
constexpr ptrdiff_t sumStride(ptrdiff_t width) { return ptrdiff_t(roundedUp(width + 15, 16)); }

// The sums along the rows of an image, for a filter: floats, or int16_t for 8-bit pixels.
template<class Filter, class Sum, class Pixel, int channels>
class SummedRows
{
public:
    SummedRows(const Image<const Pixel>& image, const Ends& ends, const Pixel* value)
        : image(image), ends(ends), value(value), width(image.width * channels), stride(sumStride(width))
    {
    }

    void make(ptrdiff_t y, Sum* out)
    {
        if (y == madeUp) {
            forEachSum<Filter>([&](int i, const auto& sum) {
                for (ptrdiff_t x = 0; x < width; ++x) out[i * stride + x] = Sum(sum.taps * value[x % channels]);
            });
            return;
        }
        // Both ends are copied, because their windows may leave the row. The others are read where they lie.
        const Pixel* row = image.row(y);
        makeEnd(row, 0, std::min<ptrdiff_t>(image.width, 16), out);
        const ptrdiff_t rest = forBlocks(16 * channels, width - reach * channels, [=, stride = stride](ptrdiff_t x) {
            makeAt(Block{x}, row - reach * channels, out, stride);
        });
        if (rest < width) makeEnd(row, rest / channels, image.width, out);
        if constexpr (std::is_same_v<Sum, float>)
            for (ptrdiff_t x = 0; x < width && width <= 10; ++x)
                makeAt(One{x}, patch, out, stride,
                       width >= 8 && x >= 2 && x < 6 ? RowOrder::itsMiddle : RowOrder::shortRow);
    }

private:
    static constexpr int size = Filter::size, reach = size / 2;
    using Block = std::conditional_t<std::is_same_v<Sum, float>, SixteenFrom, WordsFrom>;

    // The sums at one place, whose windows begin there in the row `first`.
    template<class At>
    static void makeAt(At at, const Pixel* first, Sum* out, ptrdiff_t stride, RowOrder order = RowOrder::usual)
    {
        std::array<decltype(at(first)), size> b;
        for (int i = 0; i < size; ++i) b[i] = at(first + i * channels);
        forEachSum<Filter>([&](int i, const auto& sum) { store(out + i * stride + at.x, sum(b, order)); });
    }
    // The sums of the pixels [from, to) of an end.
    void makeEnd(const Pixel* row, ptrdiff_t from, ptrdiff_t to, Sum* out)
    {
        copyPixels(patch, row, from - reach, to + reach, image.width, channels, ends, value);
        for (ptrdiff_t i = 0; i < (to - from) * channels; i += 16)
            makeAt(Block{i}, patch, out + from * channels, stride);
    }

    Image<const Pixel> image;
    Ends ends;
    const Pixel* value;
    ptrdiff_t width, stride;
    Pixel patch[(32 + 2 * reach) * channels] = {};
};

// The work buffer of a filter for rows of so many values.
template<class Filter, class Sum>
constexpr Bytes filterBytes(ptrdiff_t width)
{
    return Bytes(sizeof(Sum)) * Filter::size * sumsOf<Filter> * sumStride(width) + 63;
}

// The output may take the place of the source. With `keepFourth` every fourth value of it stays as it is.
template<class Filter, class Sum, int channels = 1, bool keepFourth = false, class From, class To>
void filterWindows(const Image<const From>& from, const Image<To>& to, const Border& border, const From* value,
                   uint8_t* buffer)
{
    constexpr bool floats = std::is_same_v<Sum, float>;
    constexpr int size = Filter::size, sums = sumsOf<Filter>;
    const ptrdiff_t width = from.width * channels, stride = sumStride(width);
    const Sum* window[size];
    const Ring<Sum> ring{Workspace(buffer).take<Sum>(size * sums * stride, 64), sums * stride, size, window};
    SummedRows<Filter, Sum, From, channels> rows(from, border.columns, value);
    const Output output(to);

    auto writeRow = [&](ptrdiff_t y, const Sum* const* results) {
        To* out = to.row(y);
        auto write = [&](ptrdiff_t first, ptrdiff_t last, const auto& formula) {
            auto joined = [=, rows = held<size>(results)](auto at) {
                auto column = [&](int sum) {
                    std::array<decltype(at(rows[0])), size> values;
                    for (int i = 0; i < size; ++i) values[i] = at(rows[i] + sum * stride);
                    return values;
                };
                if constexpr (sums == 1) return formula(column(0));
                else if constexpr (sums == 2) return formula(column(0), column(1));
                else return formula(column(0), column(1), column(2));
            };
            if constexpr (keepFourth) {
                static constexpr float fourth[19] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 1};
                output.compute(out, first, last, [=](auto at) {
                    return choose(decltype(at){at.x % 4}(fourth) != 0, at(out), joined(at));
                });
            } else if constexpr (floats) {
                output.compute(out, first, last, joined);
            } else {
                auto block = [=](ptrdiff_t x) { return joined(WordsFrom{x}); };
                const ptrdiff_t rest = forBlocks(first, last, [=](ptrdiff_t x) { store(out + x, block(x)); });
                if (rest < last) {
                    To values[16];
                    store(values, block(rest));
                    std::copy_n(values, last - rest, out + rest);
                }
            }
        };
        Filter::join(y, from.height, [&](const auto& formula, const auto&... rest) {
            const ptrdiff_t whole = floats && sizeof...(rest) ? width / 8 * 8 : width;
            write(0, whole, formula);
            if constexpr (floats) (write(whole, width, rest), ...);
        });
    };
    auto makeRow = [&](ptrdiff_t y, Sum* out) { rows.make(y, out); };
    filterRows(ring, from.height, size / 2, border.rows, makeRow, writeRow);
}

} // namespace qor::filters::fixed
