// Exact Euclidean distances. Passes up and down the columns find the nearest zero in each column. The square of a
// pixel's distance is then the least sum along its row: the distance to a column squared, plus that column's squared.
//
// From one pixel of a row to the next, the column that gives the least sum never goes back. So those of a few pixels,
// the posts, leave little to look through for all the others.

#include "distance/map.h"
#include "frame/entry.h"
#include "frame/lanes.h"
#include "qorcv/distance.h"

#include <bit>

namespace qor::distance {
namespace {

QorResult euclideanBufferSize(QoriRegionSize roi, int32_t* size)
{
    const Bytes longer = std::max(roi.width, roi.height);
    return answerBufferSize(roi, size, Bytes(28) * roi.height + 52 * roundedUp(longer, 4) + 84);
}

constexpr ptrdiff_t spacing = 16; // from one post to the next

Wide ascending() { return {laneNumbers<float>, laneNumbers<float> + 8}; }

// Sums, and how far aside their columns are.
struct Nearest
{
    Floats sum, aside;

    friend Nearest lower(Nearest a, Nearest b) { return {smaller(a.sum, b.sum), a.sum < b.sum ? a.aside : b.aside}; }
};

class Columns
{
public:
    Columns(void* buffer, ptrdiff_t width, ptrdiff_t height) : width(width), none(uint32_t(height))
    {
        Workspace space(buffer);
        posts = space.take<int32_t>(width / spacing + 1);
        counts = space.take<uint32_t>(width);
        squares = space.take<float>(width + 16);
        std::fill_n(counts, width, none);
        std::fill_n(squares + width, 16, farthest<float>);
    }

    // On the way up the rows get the distance to the nearest zero at or below them, as the bits of an integer.
    void passUp(const uint8_t* pixels, float* row)
    {
        for (ptrdiff_t x = 0; x < width; ++x) {
            counts[x] = pixels[x] ? counts[x] + 1 : 0;
            row[x] = std::bit_cast<float>(counts[x]);
        }
    }

    // On the way down they get their distances. `above` is the row before, if there is one.
    void passDown(float* row, const float* above)
    {
        for (ptrdiff_t x = 0; x < width; ++x) {
            counts[x] = std::min(counts[x] + 1, std::bit_cast<uint32_t>(row[x]));
            const float distance = float(int32_t(counts[x]));
            squares[x] = counts[x] < none ? distance * distance : farthest<float>;
        }
        setPosts(above);
        for (ptrdiff_t x = 0; x < width; x += spacing) {
            const ptrdiff_t place = std::max<ptrdiff_t>(std::min(x, width - 16), 0);
            const Wide least = leastSums(place, posts[place / spacing], lastColumn(x + spacing));
            const Wide distances = root(least);
            if (width >= 16) {
                store(row + place, distances);
            } else {
                float whole[16];
                store(whole, distances);
                std::copy_n(whole, width, row);
            }
        }
    }

private:
    // The nearest column of the post at x, or the last column of the row.
    ptrdiff_t lastColumn(ptrdiff_t x) const { return x < width ? posts[x / spacing] : width - 1; }

    // The first post looks through the whole row, each other one between two that are known.
    void setPosts(const float* above)
    {
        posts[0] = nearestColumn(0, 0, width - 1, above);
        for (ptrdiff_t step = std::bit_ceil(size_t(width)) / 2; step >= spacing; step /= 2)
            for (ptrdiff_t x = step; x < width; x += 2 * step)
                posts[x / spacing] = nearestColumn(x, posts[(x - step) / spacing], lastColumn(x + step), above);
    }

    int32_t nearestColumn(ptrdiff_t x, ptrdiff_t from, ptrdiff_t to, const float* above) const
    {
        if (squares[x] == 0) return int32_t(x);
        if (above) { // the distance grows by one at most
            const ptrdiff_t reach = ptrdiff_t(std::min(above[x] * 1.001f + 2, float(width)));
            from = std::max(from, x - reach);
            to = std::min(to, x + reach);
        }
        Wide least = farthest<float>, at = 0, aside = ascending() + float(from - x);
        for (ptrdiff_t column = from; column <= to; column += 16) {
            const Wide sum = fma(aside, aside, sixteen(squares + column));
            const auto isLower = sum < least;
            least = choose(isLower, sum, least);
            at = choose(isLower, aside, at);
            aside = aside + 16;
        }
        Nearest found = lower(Nearest{least.low, at.low}, Nearest{least.high, at.high});
        for (const int apart : {4, 2, 1}) {
            const Ints other = laneNumbers<int32_t> ^ apart;
            found = lower(found, {permuted(found.sum, other), permuted(found.aside, other)});
        }
        return int32_t(std::clamp(x + ptrdiff_t(found.aside[0]), from, to));
    }

    // The least sums of sixteen pixels from x on, over the columns [from, to].
    Wide leastSums(ptrdiff_t x, ptrdiff_t from, ptrdiff_t to) const
    {
        Wide least = sixteen(squares + x), other = least;
        const auto isAway = Wide(0) < least;
        if (!any(isAway.low | isAway.high)) return least;
        Wide aside = ascending() + float(x - from), next = aside - 1;
        for (ptrdiff_t column = from; column <= to; column += 2) { // in pairs, so that few steps wait for another
            least = smaller(least, fma(aside, aside, Wide(squares[column])));
            other = smaller(other, fma(next, next, Wide(squares[column + 1])));
            aside = aside - 2;
            next = next - 2;
        }
        return smaller(least, other);
    }

    const ptrdiff_t width;
    const uint32_t none; // counts from here on mean that the column has no zero
    int32_t* posts;      // the nearest column of every sixteenth pixel
    uint32_t* counts;
    float* squares;
};

QorResult euclidean(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                    uint8_t* buffer)
{
    const auto from = imageOf(src, srcStep, roi);
    const auto map = imageOf(dst, dstStep, roi);
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, map)) return fault;

    Columns columns(buffer, map.width, map.height);
    for (ptrdiff_t y = map.height - 1; y >= 0; --y) columns.passUp(from.row(y), map.row(y));
    for (ptrdiff_t y = 0; y < map.height; ++y) columns.passDown(map.row(y), y > 0 ? map.row(y - 1) : nullptr);
    return qorResultOk;
}

} // namespace

ENTRY(qoriTrueDistanceTransformGetBufferSize_8u32f_C1R, euclideanBufferSize)
ENTRY(qoriTrueDistanceTransform_8u32f_C1R, euclidean)

} // namespace qor::distance
