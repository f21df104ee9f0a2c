// Exact Euclidean distances. Passes down and up the columns find the nearest zero in each column. A pixel's nearest
// zero is then the least of squares along its row: the distance to a column squared, plus the column's own distance
// squared.

#include "distance/map.h"
#include "frame/entry.h"
#include "qorcv/distance.h"

#include <bit>
#include <cmath>
#include <immintrin.h>

namespace qor {
namespace {

constexpr float farthest = std::numeric_limits<float>::max();

// Zeros this close are searched for; beyond, the envelope is quicker.
constexpr ptrdiff_t longestSearch = 30;

QorResult euclideanBufferSize(QoriRegionSize roi, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    return answerSize(size, Bytes(28) * roi.height + 52 * roundedUp(std::max(roi.width, roi.height), 4) + 84);
}

// The squares of a column's distances over a row: least at the column itself, lower than all others from `first` on.
struct Parabola
{
    int32_t column, first;
    int64_t height;

    int64_t at(int64_t x) const { return (x - column) * (x - column) + height; }
};

// The distances of a row from those of its columns.
class Row
{
public:
    Row(void* buffer, ptrdiff_t width, ptrdiff_t height)
        : width(width), height(height), margin(std::min(longestSearch, width))
    {
        Workspace space(buffer);
        envelope = space.take<Parabola>(width);
        counts = space.take<uint32_t>(width);
        squares = space.take<float>(width + 2 * margin) + margin;
        std::fill_n(counts, width, uint32_t(height));
        std::fill_n(squares - margin, width + 2 * margin, farthest);
    }

    // Takes the distances to the nearest zero below, as integers in the row, and leaves those to the nearest zero of
    // all.
    void finish(float* row)
    {
        for (ptrdiff_t x = 0; x < width; ++x) {
            counts[x] = std::min(counts[x] + 1, std::bit_cast<uint32_t>(row[x]));
            squares[x] = counts[x] < height ? float(int32_t(counts[x])) * float(int32_t(counts[x])) : farthest;
        }
        if (!search(row)) followEnvelope(row);
    }

private:
    // Looks further and further to both sides. Gives up on zeros that are far away.
    bool search(float* row) const
    {
        if (width < 8) return false;
        for (ptrdiff_t x = 0;; x = std::min(x + 8, width - 8)) {
            __m256 least = _mm256_loadu_ps(squares + x);
            for (ptrdiff_t r = 1;; ++r) {
                const __m256 square = _mm256_set1_ps(float(r * r));
                if (_mm256_movemask_ps(_mm256_cmp_ps(least, square, _CMP_GT_OQ)) == 0) break;
                if (r > margin) return false;
                const __m256 sides = _mm256_min_ps(_mm256_loadu_ps(squares + x - r), _mm256_loadu_ps(squares + x + r));
                least = _mm256_min_ps(least, sides + square);
            }
            _mm256_storeu_ps(row + x, _mm256_sqrt_ps(least));
            if (x == width - 8) return true;
        }
    }

    void followEnvelope(float* row) const
    {
        Parabola* last = envelope - 1;
        for (ptrdiff_t x = 0; x < width; ++x) {
            if (counts[x] >= height) continue;
            Parabola next{int32_t(x), 0, int64_t(counts[x]) * counts[x]};
            while (last >= envelope && next.at(last->first) < last->at(last->first)) --last;
            if (last >= envelope) {
                const int64_t ahead = next.at(0) - last->at(0), apart = 2 * (x - last->column);
                next.first = int32_t(std::min<int64_t>(ahead / apart + 1, width));
            }
            if (next.first < width) *++last = next;
        }
        if (last < envelope) return std::fill_n(row, width, std::sqrt(farthest)), void();
        for (const Parabola* p = envelope; p <= last; ++p) {
            const ptrdiff_t end = p < last ? p[1].first : width;
            const double column = p->column, height = double(p->height);
            for (ptrdiff_t x = p->first; x < end; ++x) {
                const double across = int32_t(x) - column;
                row[x] = std::sqrt(float(across * across + height));
            }
        }
    }

    const ptrdiff_t width, height, margin;
    Parabola* envelope;
    uint32_t* counts;
    float* squares;
};

QorResult euclidean(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                    uint8_t* buffer)
{
    if (const QorResult fault = checkMap(src, srcStep, dst, dstStep, roi, buffer)) return fault;

    const Image<const uint8_t> from{src, srcStep, roi.width, roi.height};
    const Image<float> map{dst, dstStep, roi.width, roi.height};
    // Counts stand as bits in the map. From the number of rows on they mean that there is no zero.
    const uint32_t none = roi.height;
    for (ptrdiff_t y = map.height - 1; y >= 0; --y) {
        const uint8_t* pixels = from.row(y);
        float* row = map.row(y);
        if (y == map.height - 1) {
            for (ptrdiff_t x = 0; x < map.width; ++x) row[x] = std::bit_cast<float>(pixels[x] ? none : 0);
        } else {
            const float* below = map.row(y + 1);
            for (ptrdiff_t x = 0; x < map.width; ++x)
                row[x] = std::bit_cast<float>(pixels[x] ? std::bit_cast<uint32_t>(below[x]) + 1 : 0);
        }
    }
    Row row(buffer, roi.width, roi.height);
    for (ptrdiff_t y = 0; y < map.height; ++y) row.finish(map.row(y));
    return qorResultOk;
}

} // namespace
} // namespace qor

ENTRY(qoriTrueDistanceTransformGetBufferSize_8u32f_C1R, qor::euclideanBufferSize)
ENTRY(qoriTrueDistanceTransform_8u32f_C1R, qor::euclidean)
