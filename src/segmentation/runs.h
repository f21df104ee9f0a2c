// Regions grown by runs: stretches of a row whose pixels belong together. Which pixels do is told for a register of
// them at once, a bit for each.
#pragma once

#include "frame/checks.h"
#include "frame/registers.h"

#include <algorithm>
#include <bit>

namespace qor::segmentation {

// ---- Which pixels join

// A register filled with one pixel over and over again.
template<class T, size_t channels>
Register<T> repeated(const std::array<T, channels>& pixel)
{
    Register<T> v{};
    for (int i = 0; i < perRegister<T>; ++i) v[i] = pixel[i % channels];
    return v;
}

// The rules below tell it for one element, and for a register of them with a bit for each.

// Pixels between two limits join, whichever neighbour they are reached from.
template<class T>
struct Between
{
    static constexpr bool asksNeighbour = false;
    Register<T> low, high;

    bool one(T value, T, int channel) const { return low[channel] <= value && value <= high[channel]; }
    uint32_t many(const T* values, const T*) const
    {
        const Register<T> v = load(values);
        if constexpr (std::is_unsigned_v<T>)
            return bitsOf((saturatedDifference(low, v) | saturatedDifference(v, high)) == 0);
        else return bitsOf((low <= v) & (v <= high));
    }
};

// Pixels that lie at most `down` below and `up` above the neighbour that they are reached from.
template<class T>
struct Near
{
    static constexpr bool asksNeighbour = true;
    Register<T> down, up;

    bool one(T value, T neighbour, int channel) const
    {
        return neighbour - value <= down[channel] && value - neighbour <= up[channel];
    }
    uint32_t many(const T* values, const T* neighbours) const
    {
        using Unsigned = Register<std::make_unsigned_t<T>>;
        constexpr T lowest = std::numeric_limits<T>::min(); // gives signed numbers the order of unsigned ones
        const auto to = Unsigned(load(values) ^ lowest), from = Unsigned(load(neighbours) ^ lowest);
        const Unsigned fall = saturatedDifference(from, to), rise = saturatedDifference(to, from);
        return bitsOf((saturatedDifference(fall, Unsigned(down)) | saturatedDifference(rise, Unsigned(up))) == 0);
    }
};

// The same for floats: the step plus `offset` lies from `low` to `high`. With `lenient`, a NaN is no reason to refuse.
template<bool lenient = false>
struct NearFloat
{
    static constexpr bool asksNeighbour = true;
    Floats offset, low, high, reach = smaller(-low, high); // both ways

    bool one(float value, float neighbour, int channel) const
    {
        const float step = value == neighbour ? 0 : value - neighbour; // between equal infinities, too
        const float moved = step + offset[channel];
        return lenient ? !(moved < low[channel] || moved > high[channel])
                       : low[channel] <= moved && moved <= high[channel];
    }
    uint32_t many(const float* values, const float* neighbours) const
    {
        const Floats to = load(values), from = load(neighbours);
        const uint32_t near = bitsOf(magnitude(to - from + offset) <= reach);
        if (near == 0xFF) return near; // as mostly: that is quick to tell
        const Floats moved = (to == from ? Floats{} : to - from) + offset;
        return bitsOf(lenient ? ~((moved < low) | (moved > high)) : (low <= moved) & (moved <= high));
    }
};

// ---- Which pixels have joined

// A set of the elements of an image, a bit for each, row after row.
class ElementSet
{
public:
    static constexpr ptrdiff_t bytes(ptrdiff_t elements) { return elements / 8 + 9; } // `without` reads eight bytes

    ElementSet(uint8_t* memory, ptrdiff_t elements) : bits(memory) { std::fill_n(bits, bytes(elements), 0); }

    void add(ptrdiff_t from, ptrdiff_t to) const
    {
        uint8_t *first = bits + from / 8, *last = bits + to / 8;
        const int head = 0xFF << from % 8, tail = ~(0xFF << to % 8);
        if (first == last) {
            *first |= head & tail;
        } else {
            *first |= head;
            std::fill(first + 1, last, 0xFF);
            *last |= tail;
        }
    }
    // A bit for each of 32 elements from there on that is not in the set.
    uint32_t without(ptrdiff_t element) const
    {
        return uint32_t(~valueAt<uint64_t>(bits + element / 8) >> element % 8);
    }

    // The first element in [from, to) that is not in the set, or `to`.
    ptrdiff_t nextWithout(ptrdiff_t from, ptrdiff_t to) const
    {
        for (; from < to; from += 32)
            if (const uint32_t free = without(from)) return std::min(to, from + std::countr_zero(free));
        return to;
    }

private:
    uint8_t* bits;
};

// For regions that are painted while they grow, with a value that does not join: the image itself remembers them.
struct NoSet
{
    void add(ptrdiff_t, ptrdiff_t) const {}
    uint32_t without(ptrdiff_t) const { return ~0u; }
};

// ---- Runs

struct Run
{
    uint32_t first, length; // from pixel y * width + x on
};

template<class T>
T* pixelsOf(const Image<T>& image, Run run)
{
    const uint32_t width = image.width;
    return image.row(run.first / width) + run.first % width * image.channels;
}

// Finds runs in an image.
template<class T, int channels, class Joins, class Taken>
struct RunFinder
{
    static constexpr bool asksNeighbour = Joins::asksNeighbour;
    // A register holds the elements of so many whole pixels, and reaches into so many.
    static constexpr int lanes = perRegister<T>, whole = lanes / channels, reached = (lanes - 1) / channels + 1;
    // The lowest bit of each whole pixel.
    static constexpr uint32_t every = channels == 1 ? ~0u >> (32 - lanes) : 0x09249249 & ((1u << 3 * whole) - 1);

    Image<T> image;
    const Joins& joins;
    const Taken& taken;

    // Whether pixel (x, y) is free and joins from the pixel (dx, dy) away from it.
    bool one(ptrdiff_t x, ptrdiff_t y, ptrdiff_t dx, ptrdiff_t dy) const
    {
        const T *pixel = image.row(y) + x * channels, *neighbour = image.row(y + dy) + (x + dx) * channels;
        bool all = taken.without((y * image.width + x) * channels) & 1;
        for (int c = 0; c < channels; ++c) all &= joins.one(pixel[c], neighbour[c], c);
        return all;
    }
    // The same for all whole pixels of a register: `every` has their bits.
    uint32_t many(ptrdiff_t x, ptrdiff_t y, ptrdiff_t dx, ptrdiff_t dy) const
    {
        uint32_t bits = joins.many(image.row(y) + x * channels, image.row(y + dy) + (x + dx) * channels)
                        & taken.without((y * image.width + x) * channels);
        if constexpr (channels == 3) bits &= bits >> 1 & bits >> 2;
        return bits & every;
    }

    // The first pixel of row y in [from, to) that joins from its neighbour, or that doesn't; `to` if there is none.
    template<bool wanted = true>
    ptrdiff_t next(ptrdiff_t from, ptrdiff_t to, ptrdiff_t y, ptrdiff_t dx = 0, ptrdiff_t dy = 0) const
    {
        const ptrdiff_t end = std::min(to, image.width - reached - (dx > 0) + 1); // registers stay within the row
#pragma GCC unroll 2 // else the speed hangs on where the loop lies in the code
        for (; from < end; from += whole)
            if (const uint32_t found = many(from, y, dx, dy) ^ (wanted ? 0 : every))
                return std::min(to, from + std::countr_zero(found) / channels);
        while (from < to && one(from, y, dx, dy) != wanted) ++from;
        return std::min(from, to);
    }

    // The whole run of a pixel: it goes on as long as the next pixel joins from its end.
    Run through(ptrdiff_t x, ptrdiff_t y) const
    {
        const ptrdiff_t right = next<false>(x + 1, image.width, y, -1);
        ptrdiff_t left = x;
        while (left > 0) {
            if (left >= whole && left - whole + reached < image.width) {
                const uint32_t missing = many(left - whole, y, 1, 0) ^ every;
                left -= whole;
                if (!missing) continue;
                left += (31 - std::countl_zero(missing)) / channels + 1;
                break;
            }
            if (!one(left - 1, y, 1, 0)) break;
            --left;
        }
        return {uint32_t(y * image.width + left), uint32_t(right - left)};
    }

    // Calls found(run) for each run that has pixels in [from, to), if a register can tell them. Short runs are found
    // twice as fast as one after the other. Only for pixels that join whichever neighbour they are reached from.
    template<class Found>
    bool findAtOnce(ptrdiff_t from, ptrdiff_t to, ptrdiff_t y, const Found& found) const
    {
        const ptrdiff_t start = std::max<ptrdiff_t>(std::min((from + to - whole) / 2, image.width - reached), 0);
        if (from < start || to > start + whole || image.width < reached) return false;

        constexpr uint64_t ones = ~uint64_t(0);
        const uint64_t pixels = many(start, y, 0, 0), elements = channels == 3 ? pixels * 7 : pixels;
        uint64_t left = pixels & ones << (from - start) * channels & ~(ones << (to - start) * channels);
        while (left) {
            const int at = std::countr_zero(left), end = at + std::countr_zero(~(elements >> at));
            const int begin = at + 1 - std::countl_zero(~(elements << (63 - at)));
            if (begin == 0 || end == whole * channels) found(through(start + at / channels, y)); // may go on
            else found(Run{uint32_t(y * image.width + start + begin / channels), uint32_t((end - begin) / channels)});
            left &= ones << end;
        }
        return true;
    }
};

// For regions whose pixels join whatever they are reached from: a row has at most every second pixel in runs of its
// own, and in an image one pixel wide two runs wait at most. An ElementSet fits as well.
inline QorResult fillBufferSize(QoriRegionSize roi, int32_t* size)
{
    return answerBufferSize(roi, size, Bytes(6) * roi.width * roi.height + 32);
}

struct Region
{
    ptrdiff_t area = 0, left = PTRDIFF_MAX, top = PTRDIFF_MAX, right = 0, bottom = 0;

    void add(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to)
    {
        area += to - from;
        left = std::min(left, from), right = std::max(right, to);
        top = std::min(top, y), bottom = std::max(bottom, y + 1);
    }
};

// Grows a region from a run into the rows above and below. take(run) is called when a run is found, done(run) when all
// that joins from it has been found. The runs in between are kept in `waiting`: no more of them than pixels.
template<class Finder, class Take, class Done>
Region growRegion(const Finder& finder, Run seed, bool diagonal, Run* waiting, const Take& take, const Done& done)
{
    const ptrdiff_t width = finder.image.width, height = finder.image.height, reach = diagonal;
    Region region;
    Run* end = waiting;
    ptrdiff_t lastY = -1, lastLeft = 0, lastRight = 0; // the run before, which needs no second look
    take(seed);
    for (Run run = seed;; run = *--end) {
        const ptrdiff_t y = run.first / uint32_t(width), left = run.first % uint32_t(width), right = left + run.length;
        region.add(y, left, right);

        auto add = [&](Run found) {
            take(found);
            *end++ = found;
        };
        // Adds the runs of a row that join from this one by a pixel in [from, to).
        auto search = [&](ptrdiff_t from, ptrdiff_t to, ptrdiff_t row, ptrdiff_t dx) {
            while ((from = finder.next(from, to, row, dx, y - row)) < to) {
                const Run found = finder.through(from, row);
                add(found);
                from = found.first + found.length - row * width;
            }
        };
        auto searchRow = [&](ptrdiff_t from, ptrdiff_t to, ptrdiff_t row, ptrdiff_t dx) {
            from = std::max<ptrdiff_t>(from, 0);
            to = std::min(to, width);
            if constexpr (!Finder::asksNeighbour)
                if (finder.findAtOnce(from, to, row, add)) return;
            if (row == lastY) {
                search(from, std::min(to, lastLeft), row, dx);
                from = std::max(from, lastRight);
            }
            search(from, to, row, dx);
        };
        for (const ptrdiff_t row : {y - 1, y + 1}) {
            if (row < 0 || row >= height) continue;
            if constexpr (Finder::asksNeighbour)
                for (ptrdiff_t dx = -reach; dx <= reach; ++dx) searchRow(left - dx, right - dx, row, dx);
            else searchRow(left - reach, right + reach, row, 0);
        }
        done(run);
        if (end == waiting) return region;
        lastY = y;
        lastLeft = left;
        lastRight = right;
    }
}

} // namespace qor::segmentation
