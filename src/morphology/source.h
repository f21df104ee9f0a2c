// The image that a flat dilation or erosion reads, with what lies around it.
#pragma once

#include "border/border.h"
#include "morphology/element.h"

namespace qor::morphology {

// Whether each window that holds a pixel repeated beyond an end of its row holds the original, too. Then the neutral
// value does as well there, and all rows have the same margins.
inline bool holdsOriginals(const StructuringElement& element, Edge edge)
{
    auto doMembers = [=](int32_t first, int32_t count) { // side by side in a row of the mask
        return edge == Edge::mirror ? 2 * first + count == 1 : first <= 0 && first + count > 0;
    };
    if (element.isBox()) return doMembers(element.bounds.x, element.bounds.width);
    return std::ranges::all_of(element.runs, [&](Run run) { return doMembers(element.startOf(run).x, run.length); });
}

// Writes the positions [from, to) of a row of n pixels that goes on as `ends` say. One copy serves all types;
// inlined, it slows small pictures by a tenth.
[[gnu::noinline]] inline void continueRow(void* out, const void* row, ptrdiff_t from, ptrdiff_t to, ptrdiff_t n,
                                          const Ends& ends, const void* value, ptrdiff_t pixelBytes)
{
    withPixelBits(pixelBytes, [&](auto bits) {
        using Pixel = decltype(bits);
        copyRuns((Pixel*)out, (const Pixel*)row, from, to, n, ends, (const Pixel*)value);
    });
}

// A padded row is a row of the region with `before` and `after` more pixels at its ends. Of these, `columns` tells how
// many are in memory; the others, its margins, are made up.
template<class T>
struct Source
{
    Image<const T> image;
    Ends rows, columns;
    const T* value; // of a constant border, or the neutral one
    ptrdiff_t before, after;

    ptrdiff_t paddedValues() const { return (before + image.width + after) * image.channels; }

    // The values of row y that are in memory, and their place in a padded row.
    const T* stored(ptrdiff_t y) const { return image.row(y) - columns.low * image.channels; }
    ptrdiff_t storedValues() const { return (columns.low + image.width + columns.high) * image.channels; }
    ptrdiff_t storedFrom() const { return (before - columns.low) * image.channels; }

    bool hasSameMargins() const { return columns.edge == Edge::constant || columns.edge == Edge::neutral; }
    void makeMargins(T* padded) const
    {
        const ptrdiff_t n = image.width, channels = image.channels;
        T* const row = padded + before * channels;
        auto make = [&](ptrdiff_t from, ptrdiff_t to) {
            continueRow(row + from * channels, row, from, to, n, columns, value, channels * sizeof(T));
        };
        make(-before, -columns.low);
        make(n + columns.high, n + after);
    }

    // Row y, whether it is in memory or made up. Its margins may be there already.
    void makeRow(ptrdiff_t y, T* padded, bool hasMargins) const
    {
        const ptrdiff_t row = rows.source(y, image.height);
        if (row == madeUp) return makeConstantRow(padded);
        if (hasMargins) std::copy_n(stored(row), storedValues(), padded + storedFrom());
        else
            continueRow(padded, image.row(row), -before, image.width + after, image.width, columns, value,
                        image.channels * sizeof(T));
    }

    void makeConstantRow(T* padded) const
    {
        const ptrdiff_t pixels = before + image.width + after;
        continueRow(padded, nullptr, 0, pixels, 0, {Edge::constant}, value, image.channels * sizeof(T));
    }
};

// The rows of a source where they lie, for windows of `count` rows that begin `first` rows below the output. Takes a
// padded row if one of them is constant.
template<class T>
class RowsOf
{
public:
    RowsOf(const Source<T>& source, ptrdiff_t first, ptrdiff_t count, Workspace& work) : source(source)
    {
        if (standsFor(first) != madeUp && standsFor(source.image.height + first + count - 2) != madeUp) return;
        constantRow = work.take<T>(source.paddedValues());
        source.makeConstantRow(constantRow);
    }

    // The values of a row that are in memory.
    const T* operator()(ptrdiff_t y) const
    {
        const ptrdiff_t row = standsFor(y);
        return row == madeUp ? constantRow : source.stored(row);
    }

private:
    ptrdiff_t standsFor(ptrdiff_t y) const { return source.rows.source(y, source.image.height); }

    const Source<T>& source;
    T* constantRow = nullptr;
};

} // namespace qor::morphology
