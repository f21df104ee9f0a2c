// Sums over the rectangle around each pixel, a row at a time. Rows enter a ring; their sums down the columns make one
// row, which goes on by the border rule and is summed along itself. Nothing is ever subtracted: a value has no part in
// the sums of other windows, however large it is.
//
// What is summed, the `Terms` say:
//     planes, sums           how many values a place has in the ring, and how many sums come from them
//     block                  rows are padded to a multiple of so many places, which all get values
//     add(sums, values)      adds the terms of one place
#pragma once

#include "border/border.h"
#include "frame/lanes.h"

#include <bit>

namespace qor::filters::box {

// From this length on, windows are not summed term by term.
constexpr ptrdiff_t longWindow = 8;

// Windows along a line of n pixels. One of even length reaches a pixel further ahead than back. There are terms at the
// positions [begin, end): the line, and as much of the memory around it as the windows reach.
struct WindowLine
{
    ptrdiff_t length, n, before, after, begin, end;
    Edge edge;

    WindowLine(ptrdiff_t length, ptrdiff_t n, const Ends& ends)
        : length(length), n(n), before((length - 1) / 2), after(length / 2), begin(-std::min(ends.low, before)),
          end(n + std::min(ends.high, after)), edge(ends.edge)
    {
    }

    // The position whose term stands for that of position i, or `madeUp`.
    ptrdiff_t source(ptrdiff_t i) const
    {
        const ptrdiff_t found = Ends{edge}.source(i - begin, end - begin);
        return found == madeUp ? madeUp : found + begin;
    }
};

// p[x] += p[x + 1] + ... for n places, with `count` terms each. The binary digits of `count` are taken one more at a
// time: sums of so many terms come from sums of half as many. `partial` has room for n + count - 2 of these.
inline void sumNeighbours(float* p, ptrdiff_t n, ptrdiff_t count, float* partial)
{
    const float* sums = p;
    ptrdiff_t length = 1;
    for (int digit = int(std::bit_width(size_t(count))) - 2; digit >= 0; --digit) {
        const float *next = sums + length, *single = p + 2 * length;
        const bool odd = count >> digit & 1;
        length = 2 * length + odd;
        float* longer = digit == 0 ? p : partial;
        const ptrdiff_t places = n + count - length;
        if (odd) computeRow(longer, 0, places, [=](auto at) { return at(sums) + at(next) + at(single); });
        else computeRow(longer, 0, places, [=](auto at) { return at(sums) + at(next); });
        sums = partial;
    }
}

// The values at one place of some rows that lie `pitch` apart.
template<int count, class At>
auto ofPlanes(At at, const float* first, ptrdiff_t pitch)
{
    std::array<decltype(at(first)), count> values;
    for (int k = 0; k < count; ++k) values[k] = at(first + k * pitch);
    return values;
}

// The sums of the windows of one row, as a formula: sums(at) gives an array of them.
template<int count, int knownLength>
struct BoxSums
{
    const float* first;
    ptrdiff_t pitch;
    ptrdiff_t length; // of what is left to be summed

    template<class At>
    auto operator()(At at) const
    {
        auto sums = ofPlanes<count>(at, first, pitch);
        for (ptrdiff_t i = 1; i < (knownLength ? knownLength : length); ++i)
            for (int k = 0; k < count; ++k) sums[k] = sums[k] + at(first + k * pitch + i);
        return sums;
    }
};

// The windows of the columns [from, to), of which there are at least two unless they are the whole line. For each of
// the rows [begin, end) a caller writes the columns [left, right) to `nextRow()`, its planes `pitch` apart, and calls
// `enter`.
template<class Terms>
class WindowSums
{
public:
    static constexpr int planes = Terms::planes, sums = Terms::sums, block = Terms::block;
    using Constant = std::array<float, sums>; // the terms of a constant border

    // The memory for so many columns of windows, at any address.
    static constexpr Bytes bytes(ptrdiff_t width, ptrdiff_t windowWidth, ptrdiff_t windowHeight)
    {
        const Bytes rows = windowHeight * planes + rowsOfBlock(windowHeight) * sums + sums + (windowHeight > 1);
        return (rows * linePitchFor(width + windowWidth - 1) + block) * sizeof(float);
    }

    WindowSums(const WindowLine& columns, const WindowLine& rows, ptrdiff_t from, ptrdiff_t to,
               const Constant& constant, void* buffer)
        : left(std::max(from - columns.before, columns.begin)), right(std::min(to + columns.after, columns.end)),
          pitch(padded(right - left)), columns(columns), rows(rows), width(to - from),
          margin(left - (from - columns.before)), linePitch(linePitchFor(width + columns.length - 1)),
          constant(constant), entered(rows.begin)
    {
        Workspace memory(buffer);
        line = memory.take<float>(sums * linePitch, block * sizeof(float));
        std::fill_n(line, sums * linePitch, 0.0f);
        line += padded(margin);
        ring = memory.take<float>(rows.length * planes * linePitch);
        partial = rows.length > 1 ? memory.take<float>(linePitch) : ring; // a single row is done with by then
        blockSums = memory.take<float>(rowsOfBlock(rows.length) * sums * pitch);
    }

    float* nextRow() const { return ring + nextSlot * planes * pitch; }

    // Calls write(y, BoxSums) for the rows whose windows are now complete. Its column 0 is `from`; a register may
    // reach beyond the last one if rows are padded. Inlined, it makes small pictures take a tenth longer.
    template<class Write>
    [[gnu::noinline]] void enter(const Write& write)
    {
        ++entered;
        if (++nextSlot == rows.length) nextSlot = 0;
        for (; done < rows.n && (done + rows.after < entered || entered == rows.end); ++done) {
            const ptrdiff_t length = prepareLine(done);
            withLength<3, 5>(length, [&](auto known) {
                write(done, BoxSums<sums, known>{line - margin, linePitch, length});
            });
        }
    }

    const ptrdiff_t left, right, pitch;

private:
    static constexpr ptrdiff_t padded(ptrdiff_t n) { return (n + block - 1) / block * block; }
    // The margin of a line is padded, and so are the columns behind it.
    static constexpr ptrdiff_t linePitchFor(ptrdiff_t n) { return padded(n + 2 * (block - 1)); }
    static constexpr ptrdiff_t rowsOfBlock(ptrdiff_t height) { return height < longWindow ? 0 : height + 1; }

    // Fills the line for row y, and tells how many neighbours in it make the sum of a window. Without `flatten`,
    // small pictures take up to a fifth longer.
    [[gnu::flatten]] ptrdiff_t prepareLine(ptrdiff_t y)
    {
        if (rows.length < longWindow) sumShortColumns(y);
        else sumLongColumns(y);

        for (ptrdiff_t x = -margin; x < 0; ++x) makeUpColumn(x);
        for (ptrdiff_t x = right - left; x < width + columns.length - 1 - margin; ++x) makeUpColumn(x);

        if (columns.length < longWindow) return columns.length;
        for (int k = 0; k < sums; ++k) sumNeighbours(line + k * linePitch - margin, width, columns.length, partial);
        return 1;
    }

    void makeUpColumn(ptrdiff_t x) const
    {
        const ptrdiff_t source = Ends{columns.edge}.source(x, right - left);
        for (int k = 0; k < sums; ++k) {
            float* row = line + k * linePitch;
            row[x] = source == madeUp ? constant[k] * float(rows.length) : row[source];
        }
    }

    // The values that stand for row y, which are always still in the ring; null for a row of a constant border.
    const float* valuesOf(ptrdiff_t y) const
    {
        const ptrdiff_t source = rows.source(y);
        if (source == madeUp) return nullptr;
        const ptrdiff_t slot = nextSlot - (entered - source);
        return ring + (slot < 0 ? slot + rows.length : slot) * planes * pitch;
    }

    void sumShortColumns(ptrdiff_t y) const
    {
        std::array<const float*, longWindow> window;
        ptrdiff_t count = 0;
        Constant start{};
        for (ptrdiff_t i = y - rows.before; i <= y + rows.after; ++i) {
            if (const float* values = valuesOf(i)) window[count++] = values;
            else
                for (int k = 0; k < sums; ++k) start[k] += constant[k];
        }
        withLength<3, 5>(count, [&](auto known) {
            computeSums(line, linePitch, [=, pitch = pitch](auto at, auto& total) {
                for (int k = 0; k < sums; ++k) total[k] = start[k];
                for (ptrdiff_t i = 0; i < (known ? known : count); ++i)
                    Terms::add(total, ofPlanes<planes>(at, window[i], pitch));
            });
        });
    }

    // Take the rows in blocks as high as a window. A window is then the last rows of one block and the first of the
    // next: `lasts` has the sums of the last rows of a block, for any number of them, and `firsts` grows row by row.
    void sumLongColumns(ptrdiff_t y) const
    {
        auto lasts = [&](ptrdiff_t skipped) { return blockSums + skipped * sums * pitch; };
        float* firsts = lasts(rows.length);
        const ptrdiff_t skipped = y % rows.length;
        if (skipped == 0) {
            std::fill_n(firsts, sums * pitch, 0.0f);
            for (ptrdiff_t i = rows.length - 1; i >= 0; --i) addRow(y - rows.before + i, lasts(i + 1), lasts(i));
        } else {
            addRow(y + rows.after, firsts, firsts);
        }
        computeSums(line, linePitch, [=, last = lasts(skipped), pitch = pitch](auto at, auto& total) {
            for (int k = 0; k < sums; ++k) total[k] = at(last + k * pitch) + at(firsts + k * pitch);
        });
    }

    void addRow(ptrdiff_t y, const float* soFar, float* out) const
    {
        computeSums(out, pitch, [=, values = valuesOf(y), constant = constant, pitch = pitch](auto at, auto& total) {
            total = ofPlanes<sums>(at, soFar, pitch);
            if (values) Terms::add(total, ofPlanes<planes>(at, values, pitch));
            else
                for (int k = 0; k < sums; ++k) total[k] = total[k] + constant[k];
        });
    }

    // `computeRow` for all sums at once, which formula(at, total) sets.
    template<class Formula>
    void computeSums(float* out, ptrdiff_t outPitch, Formula formula) const
    {
        auto compute = [=](auto at) {
            std::array<decltype(at(out)), sums> total;
            formula(at, total);
            for (int k = 0; k < sums; ++k) store(out + k * outPitch + at.x, total[k]);
        };
        const ptrdiff_t n = pitch;
        ptrdiff_t x = 0;
        for (; x + 16 <= n; x += 16) compute(SixteenFrom{x});
        for (; block % 16 != 0 && x < n; ++x) compute(One{x});
    }

    const WindowLine columns, rows;
    const ptrdiff_t width, margin, linePitch; // `margin` columns are made up to the left of the line
    const Constant constant;
    float* ring;      // the last `rows.length` rows that have entered
    float* line;      // each sum down the columns, from column `left` on, with room for those that are made up
    float* partial;   // for `sumNeighbours`
    float* blockSums; // for `sumLongColumns`
    ptrdiff_t entered, nextSlot = 0; // the next row to enter, and its place in the ring
    ptrdiff_t done = 0;              // the next row to be written
};

} // namespace qor::filters::box
