// Exact Euclidean distances. Passes up and down the columns find the nearest zero in each column. The square of a
// pixel's distance is then the least sum along its row: the distance to a column squared, plus that column's squared.

#include "distance/map.h"
#include "frame/entry.h"
#include "frame/lanes.h"
#include "qorcv/distance.h"

#include <bit>
#include <cmath>
#include <immintrin.h>

namespace qor::distance {
namespace {

QorResult euclideanBufferSize(QoriRegionSize roi, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    return answerSize(size, Bytes(28) * roi.height + 52 * roundedUp(std::max(roi.width, roi.height), 4) + 84);
}

// What a column adds up to along a row. The nearest column of a pixel is the one whose parabola is lowest there.
struct Parabola
{
    int32_t column, first; // lowest from pixel `first` on
    int64_t height;

    int64_t at(int64_t x) const { return (x - column) * (x - column) + height; }
};

class Columns
{
public:
    Columns(void* buffer, ptrdiff_t width, ptrdiff_t height)
        : width(width), none(uint32_t(height)), margin(std::min<ptrdiff_t>(32, width))
    {
        Workspace space(buffer);
        envelope = space.take<Parabola>(width);
        counts = space.take<uint32_t>(width);
        squares = space.take<float>(width + 2 * margin) + margin;
        std::fill_n(counts, width, none);
        std::fill_n(squares - margin, width + 2 * margin, farthest<float>);
    }

    // On the way up the rows get the distance to the nearest zero at or below them, as the bits of an integer.
    void passUp(const uint8_t* pixels, float* row)
    {
        for (ptrdiff_t x = 0; x < width; ++x) {
            counts[x] = pixels[x] ? counts[x] + 1 : 0;
            row[x] = std::bit_cast<float>(counts[x]);
        }
    }

    // On the way down they get their distances.
    void passDown(float* row)
    {
        for (ptrdiff_t x = 0; x < width; ++x) {
            counts[x] = std::min(counts[x] + 1, std::bit_cast<uint32_t>(row[x]));
            const float distance = float(int32_t(counts[x]));
            squares[x] = counts[x] < none ? distance * distance : farthest<float>;
        }
        if (!search(row)) followEnvelope(row);
    }

private:
    // Looks further and further to both sides: the quicker way where zeros are close. Gives up where they are not.
    bool search(float* row) const
    {
        if (width < 16) return false;
        auto lower = [](Wide a, Wide b) { return Wide(_mm256_min_ps(a.low, b.low), _mm256_min_ps(a.high, b.high)); };
        auto isAny = [](auto choice) { return _mm256_movemask_ps(_mm256_or_ps(choice.low, choice.high)) != 0; };
        auto square = [](ptrdiff_t r) { return Wide(float(r * r)); };
        for (ptrdiff_t x = 0;; x = std::min(x + 16, width - 16)) {
            Wide least = sixteen(squares + x);
            for (ptrdiff_t r = 1; isAny(square(r) < least); r += 2) {
                if (r >= margin) return false;
                for (const ptrdiff_t aside : {r, r + 1})
                    least =
                        lower(least, lower(sixteen(squares + x - aside), sixteen(squares + x + aside)) + square(aside));
            }
            store(row + x, Wide(_mm256_sqrt_ps(least.low), _mm256_sqrt_ps(least.high)));
            if (x == width - 16) return true;
        }
    }

    // Builds the lower envelope of the parabolas, which are exact for images of any size.
    void followEnvelope(float* row) const
    {
        Parabola* end = envelope;
        for (ptrdiff_t x = 0; x < width; ++x) {
            if (counts[x] >= none) continue;
            Parabola next{int32_t(x), 0, int64_t(counts[x]) * counts[x]};
            while (end > envelope && next.at(end[-1].first) < end[-1].at(end[-1].first)) --end;
            if (end > envelope) {
                const int64_t above = next.at(0) - end[-1].at(0), apart = x - end[-1].column;
                next.first = int32_t(std::min<int64_t>(above / (2 * apart) + 1, width));
            }
            if (next.first < width) *end++ = next;
        }
        if (end == envelope) std::fill_n(row, width, std::sqrt(farthest<float>));
        for (const Parabola* p = envelope; p < end; ++p) {
            const ptrdiff_t to = p + 1 < end ? p[1].first : width;
            const double column = p->column, height = double(p->height);
            for (ptrdiff_t x = p->first; x < to; ++x) {
                const double aside = int32_t(x) - column;
                row[x] = std::sqrt(float(aside * aside + height));
            }
        }
    }

    const ptrdiff_t width;
    const uint32_t none;    // counts from here on mean that the column has no zero
    const ptrdiff_t margin; // squares beyond both ends of the row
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
    Columns columns(buffer, map.width, map.height);
    for (ptrdiff_t y = map.height - 1; y >= 0; --y) columns.passUp(from.row(y), map.row(y));
    for (ptrdiff_t y = 0; y < map.height; ++y) columns.passDown(map.row(y));
    return qorResultOk;
}

} // namespace
} // namespace qor::distance

ENTRY(qoriTrueDistanceTransformGetBufferSize_8u32f_C1R, qor::distance::euclideanBufferSize)
ENTRY(qoriTrueDistanceTransform_8u32f_C1R, qor::distance::euclidean)
