// What lies beyond the edges of an image.
#pragma once

#include "frame/image.h"
#include "frame/scan.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace qor {

enum class Edge : uint32_t {
    replicate = qoriEdgeReplicate,
    mirror = qoriEdgeMirror,
    neutral = qoriEdgeNeutral,
    constant = qoriEdgeConstant,
};

// The source of a pixel that stands for the border value.
inline constexpr ptrdiff_t madeUp = PTRDIFF_MIN;

// How a line of pixels goes on: `low` and `high` pixels beyond it are in memory, the others are made up.
struct Ends
{
    static constexpr ptrdiff_t endless = PTRDIFF_MAX / 4;

    Edge edge;
    ptrdiff_t low = 0, high = 0;
    bool mirrorInside = false; // mirrored pixels fold back into the line, whatever lies beyond its far end

    // The position that stands for position i of a line of n pixels. This is the border rule of the whole library.
    constexpr ptrdiff_t source(ptrdiff_t i, ptrdiff_t n) const
    {
        auto inMemory = [&](ptrdiff_t p) { return p >= -low && p < n + high; };
        if (inMemory(i)) return i;
        if (edge == Edge::constant || edge == Edge::neutral) return madeUp;
        if (edge == Edge::replicate) return i < 0 ? 0 : n - 1;
        const ptrdiff_t mirrored = i < 0 ? -i : 2 * (n - 1) - i;  // the edge pixel is not repeated
        if (!mirrorInside && inMemory(mirrored)) return mirrored; // may lie in the memory beyond the far end
        if (n == 1) return 0;
        const ptrdiff_t period = 2 * (n - 1), folded = (i % period + period) % period;
        return folded < n ? folded : period - folded;
    }

    // The end of the run from i on in which the sources stay the same or follow each other in one direction.
    constexpr ptrdiff_t runEnd(ptrdiff_t i, ptrdiff_t n) const
    {
        if (i >= -low && i < n + high) return n + high;
        ptrdiff_t end = i < 0 ? -low : endless;
        if (edge != Edge::mirror) return end;
        const ptrdiff_t span = n - 1;
        if (span > 0) { // a mirrored line turns at every multiple
            const ptrdiff_t turn = i / span * span;
            end = std::min(end, turn > i ? turn : turn + span);
        }
        for (const ptrdiff_t fold : {-span - high, 2 * span + low + 1}) // reflections land in memory between these
            if (i < fold) end = std::min(end, fold);
        return end;
    }
};

// The other mirror, which repeats the edge pixel: the position that stands for position i. No border word names it.
constexpr ptrdiff_t mirroredWithEdge(ptrdiff_t i, ptrdiff_t n)
{
    const ptrdiff_t folded = (i % (2 * n) + 2 * n) % (2 * n);
    return std::min(folded, 2 * n - 1 - folded);
}

struct Border
{
    Ends rows, columns; // how columns go on with rows above and below, and rows with columns to the left and right

    explicit constexpr Border(QoriBorderWord word)
        : rows{Edge(word & 15), memory(word & qoriEdgeMemTop), memory(word & qoriEdgeMemBottom)},
          columns{Edge(word & 15), memory(word & qoriEdgeMemLeft), memory(word & qoriEdgeMemRight)}
    {
    }

    // The usual check: replicated, mirrored or constant with any sides in memory, or simply all of them.
    static constexpr bool accepts(QoriBorderWord word)
    {
        const QoriBorderWord edge = word & 15;
        return word <= 255
               && (edge == qoriEdgeReplicate || edge == qoriEdgeMirror || edge == qoriEdgeConstant
                   || word == qoriEdgeMemAll);
    }

private:
    static constexpr ptrdiff_t memory(QoriBorderWord flag) { return flag ? Ends::endless : 0; }
};

// A constant border's value, copied: the caller may name a pixel that the run overwrites. Others are not read.
template<class T, size_t channels>
const T* copiedValue(const T* value, QoriBorderWord border, T (&copy)[channels])
{
    if (!value || (border & 15) != qoriEdgeConstant) return value;
    std::copy_n(value, channels, copy);
    return copy;
}

// A pixel as nothing but its bits, at any address.
template<class Int, int n>
struct [[gnu::packed, gnu::may_alias]] PixelBits
{
    static constexpr int count = n;
    Int parts[n];
};

// Runs work(pixel) for a pixel of so many bytes, a number that is then known when compiling.
template<class Work>
void withPixelBits(ptrdiff_t bytes, const Work& work)
{
    switch (bytes) {
    case 1: return work(PixelBits<uint8_t, 1>());
    case 2: return work(PixelBits<uint16_t, 1>());
    case 3: return work(PixelBits<uint8_t, 3>());
    case 4: return work(PixelBits<uint32_t, 1>());
    case 6: return work(PixelBits<uint16_t, 3>());
    case 8: return work(PixelBits<uint64_t, 1>());
    case 12: return work(PixelBits<uint32_t, 3>());
    case 16: return work(PixelBits<uint64_t, 2>());
    }
}

// Writes the pixels at positions [from, to) of a row of n pixels that goes on as `ends` say. For the ends of windows:
// margins of many pixels go faster in runs.
template<class T>
void copyPixels(T* out, const T* row, ptrdiff_t from, ptrdiff_t to, ptrdiff_t n, ptrdiff_t channels, const Ends& ends,
                const T* value)
{
    auto copyMadeUp = [&](ptrdiff_t first, ptrdiff_t last) {
        const T* pixel = value;
        for (ptrdiff_t i = first; i < last; ++i) {
            if (i == first || ends.edge == Edge::mirror) // all others on a side are the same
                if (const ptrdiff_t source = ends.source(i, n); source != madeUp) pixel = row + source * channels;
            for (ptrdiff_t c = 0; c < channels; ++c) {
                oneByOne();
                out[(i - from) * channels + c] = pixel[c];
            }
        }
    };
    const ptrdiff_t first = std::clamp(-ends.low, from, to), last = std::clamp(n + ends.high, first, to);
    copyMadeUp(from, first);
    combineRows(out + (first - from) * channels, 0, (last - first) * channels,
                [stored = row + first * channels](auto at) { return at(stored); });
    copyMadeUp(last, to);
}

// The same in runs of pixels whose sources follow each other.
template<class Pixel>
void copyRuns(Pixel* out, const Pixel* row, ptrdiff_t from, ptrdiff_t to, ptrdiff_t n, const Ends& ends,
              const Pixel* value)
{
    for (ptrdiff_t i = from, end; i < to; i = end) {
        end = std::min(to, ends.runEnd(i, n));
        const ptrdiff_t count = end - i, source = ends.source(i, n);
        const ptrdiff_t pace = count > 1 ? ends.source(i + 1, n) - source : 0;
        const Pixel* first = source == madeUp ? value : row + source;
        if (count < 16) {
            for (ptrdiff_t k = 0; k < count; ++k) out[k] = first[k * pace];
        } else if (pace > 0) {
            std::copy_n(first, count, out);
        } else if (pace == 0) {
            const Pixel pixel = *first;
            for (ptrdiff_t k = 0; k < count; ++k)
                for (int part = 0; part < Pixel::count; ++part) out[k].parts[part] = pixel.parts[part];
        } else if constexpr (Pixel::count == 1) {
            for (ptrdiff_t k = 0; k < count; ++k) out[k].parts[0] = first[-k].parts[0];
        } else {
            // One store a pixel: what it writes beyond the pixel, the next one puts right.
            out[0] = first[0];
            for (ptrdiff_t k = 1; k < count - 1; ++k) std::memcpy(out + k, first - k, std::bit_ceil(sizeof(Pixel)));
            out[count - 1] = first[1 - count];
        }
        out += count;
    }
}

// Copies an image into a larger one, whose pixel (left, top) is the image's first, and fills the margins. The image may
// already lie in its place: then only the margins are written.
template<class T>
void copyWithBorder(const Image<const T>& src, const Image<T>& dst, ptrdiff_t left, ptrdiff_t top, const Border& border,
                    const T* value)
{
    withPixelBits(src.channels * ptrdiff_t(sizeof(T)), [&](auto bits) {
        using Pixel = decltype(bits);
        const ptrdiff_t width = src.width, bottom = dst.height - top, right = dst.width - left;
        const auto constant = (const Pixel*)value;
        auto source = [&](ptrdiff_t y) { return border.rows.source(y, src.height); };
        auto target = [&](ptrdiff_t y) { return (Pixel*)dst.row(top + y) + left; };
        auto copy = [&](ptrdiff_t sourceY, ptrdiff_t y, ptrdiff_t from, ptrdiff_t to) {
            copyRuns(target(y) + from, (const Pixel*)src.row(sourceY), from, to, width, border.columns, constant);
        };

        for (ptrdiff_t y = -top; y < bottom; ++y) {
            if (source(y) != y) continue;
            const bool inPlace = (const void*)src.row(y) == target(y);
            copy(y, y, -left, inPlace ? 0 : right);
            if (inPlace) copy(y, y, width, right);
        }
        for (ptrdiff_t y = -top; y < bottom; ++y) {
            const ptrdiff_t from = source(y);
            if (from == madeUp) copyRuns<Pixel>(target(y) - left, nullptr, 0, dst.width, 0, {Edge::constant}, constant);
            else if (from < -top || from >= bottom) copy(from, y, -left, right);
            else if (from != y) std::copy_n(target(from) - left, dst.width, target(y) - left);
        }
    });
}

// Windows of K pixels along a row, in registers of V. The row is read where it lies, as `forEachRegister` goes along
// it; the pixels beyond its ends are shifted in.
template<int K, class V, class T>
class PixelsAround
{
public:
    // For the columns [from, to) of rows of n pixels.
    PixelsAround(const Ends& ends, ptrdiff_t from, ptrdiff_t to, ptrdiff_t n, T value) : value(value)
    {
        for (int i = 0; i < reach; ++i) {
            before[i] = ends.source(from - reach + i, n);
            behind[i] = ends.source(to + i, n);
        }
    }

    // Gives around(p, part), which reads the K registers around the one at p in a row, from the left.
    auto in(const T* row) const
    {
        return [left = repeated(row, before), right = repeated(row, behind)](const T* p, RowPart part) {
            const V centre = loadAs<Element<V>>(p);
            auto at = [&]<int i>(std::integral_constant<int, i>) {
                constexpr int bytes = (i < 0 ? -i : i) * sizeof(Element<V>);
                if constexpr (i < 0) {
                    if (part == RowPart::first) return movedUp<bytes>(centre, left);
                } else if constexpr (i > 0) {
                    if (part == RowPart::last) return movedDown<bytes>(centre, right);
                }
                return loadAs<Element<V>>(p + i);
            };
            return [&]<int... i>(std::integer_sequence<int, i...>)
            {
                return std::array<V, K>{at(std::integral_constant<int, i - reach>())...};
            }
            (std::make_integer_sequence<int, K>());
        };
    }

private:
    static constexpr int reach = K / 2; // 1 or 2
    using Columns = std::array<ptrdiff_t, reach>;

    // The pixels beyond one end, over and over: any shift brings in the right ones.
    V repeated(const T* row, const Columns& columns) const
    {
        auto pixel = [&](int i) { return filled(Element<V>(columns[i] == madeUp ? value : row[columns[i]])); };
        return laneNumbers<Element<Mask<Element<V>>>> % 2 == 0 ? pixel(0) : pixel(reach - 1);
    }

    Columns before, behind; // that stand for the pixels beyond the ends
    T value;
};

// The rows of an image for a window of `before` + 1 + `after` pixels. A long row is read where it lies, and only the
// windows that leave it are copied. A short one is copied whole, with its ends: one pass instead of three saves a third
// of the time on 64 pixels.
template<class T, int channelCount>
struct WindowRows
{
    static constexpr ptrdiff_t channels = channelCount;

    Image<const T> image;
    Ends ends;
    const T* value;
    ptrdiff_t before, after;
    T* patch; // room for 3 * (before + after) pixels, unless a `Copy` holds as many

    using Copy = std::array<T, 512>;

    // The windows of the values [from, to) of a row: value v has its first sample at window[v].
    struct Part
    {
        ptrdiff_t from, to;
        const T* window;
    };

    // The left end, the inside and the right end of a row, or all of a short one. They are valid until the next call.
    std::array<Part, 3> parts(ptrdiff_t y, Copy& copy) const
    {
        const T* row = image.row(y);
        const ptrdiff_t n = image.width, reach = before + after;
        if ((n + reach) * channels <= ptrdiff_t(copy.size())) {
            copyPixels(copy.data(), row, -before, n + after, n, channels, ends, value);
            return {Part{0, n * channels, copy.data()}};
        }

        ptrdiff_t left = ends.low < before ? before : 0, right = ends.high < after ? n - after : n;
        if (n < 2 * reach && (left > 0 || right < n)) left = right = n; // few windows stay inside: all is copied
        T* free = 3 * reach * channels <= ptrdiff_t(copy.size()) ? copy.data() : patch;
        auto copied = [&](ptrdiff_t from, ptrdiff_t to) {
            const Part part{from * channels, to * channels, free - from * channels};
            if (from < to) {
                copyPixels(free, row, from - before, to + after, n, channels, ends, value);
                free += (to - from + reach) * channels;
            }
            return part;
        };
        const Part inside{left * channels, right * channels, row - before * channels};
        return {copied(0, left), inside, copied(right, n)};
    }
};

} // namespace qor
