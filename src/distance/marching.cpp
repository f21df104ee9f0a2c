// Fast marching: distances that grow by one for each pixel across their own front. Sweeps over the rows, down and up in
// turn, carry them on until nothing changes. A pixel takes its distance from two neighbours: the one in the row that
// the sweep did before and the one beside it, first to the left, then to the right.
//
// Pixels inside the mask hold positive distances. Those outside hold 0, or, in a band around the inside, their negative
// distance from the ring of pixels that touch it.

#include "distance/map.h"
#include "frame/entry.h"
#include "frame/scan.h"
#include "qorcv/distance.h"

#include <immintrin.h>

namespace qor::distance {
namespace {

constexpr float withoutOutside = 999999; // the top left pixel, where no pixel is outside
constexpr float ring = -1e-10f;

QorResult marchingBufferSize(QoriRegionSize roi, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    return answerSize(size, (Bytes(roi.height) + 34) * (roundedUp(roi.width, 32) + 5) + 40);
}

__m256 all(float value) { return _mm256_set1_ps(value); }
__m256 choose(__m256 which, __m256 yes, __m256 no) { return _mm256_blendv_ps(no, yes, which); }

// The distance that follows from those of two neighbours, one across and one along.
__m256 next(__m256 a, __m256 b)
{
    const __m256 apart = a - b, size = _mm256_andnot_ps(all(-0.0f), apart);
    const __m256 across = all(0.5f) * ((a + b) + _mm256_sqrt_ps(_mm256_fnmadd_ps(apart, apart, all(2))));
    return choose(_mm256_cmp_ps(size, all(1), _CMP_GE_OQ), _mm256_min_ps(a, b) + all(1), across);
}

// What a pixel takes for a neighbour that isn't there: nothing that would reach it.
float missing(float pixel) { return pixel > 0 ? farthest<float> : 0; }

// Pixels outside stay 0.
struct Inside
{
    __m256 improve(__m256 pixel, __m256 a, __m256 b) const { return _mm256_min_ps(next(a, b), pixel); }
};

// The distances outside march away from the ring as those inside do, up to `width`.
struct InsideAndBand
{
    __m256 width;

    __m256 improve(__m256 pixel, __m256 a, __m256 b) const
    {
        const __m256 zero = all(0), isInside = _mm256_cmp_ps(pixel, zero, _CMP_GT_OQ);
        auto distance = [&](__m256 v) {
            const __m256 outward = choose(_mm256_cmp_ps(v, zero, _CMP_LT_OQ), zero - v, all(farthest<float>));
            return choose(isInside, _mm256_max_ps(v, zero), outward);
        };
        const __m256 found = next(distance(a), distance(b));
        const __m256 isNearer = _mm256_cmp_ps(found, distance(pixel), _CMP_LT_OQ);
        const __m256 inBand = _mm256_and_ps(isNearer, _mm256_cmp_ps(found, width, _CMP_LE_OQ));
        const __m256 touches = _mm256_cmp_ps(_mm256_max_ps(a, b), zero, _CMP_GT_OQ);
        const __m256 outside = choose(touches, all(ring), choose(inBand, zero - found, pixel));
        return choose(isInside, choose(isNearer, found, pixel), outside);
    }
};

// Improves `count` pixels of a row one after the other, to the right (way 1) or to the left (way -1), and tells whether
// any changed. `before` is the pixel before the first. Eight pixels are tried at once until they stay as they are.
template<int way, class Rule>
bool sweepAlong(const Rule& rule, float* row, const float* behind, ptrdiff_t count, float before)
{
    const __m256i order =
        way > 0 ? _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7) : _mm256_setr_epi32(7, 6, 5, 4, 3, 2, 1, 0);
    bool changed = false;
    __m256 last = all(before);
    for (ptrdiff_t x = 0; x < count; x += 8) {
        const ptrdiff_t place = way > 0 ? x : -x - 7;
        const bool isWhole = count - x >= 8;
        const __m256i present = _mm256_cmpgt_epi32(_mm256_set1_epi32(int(std::min<ptrdiff_t>(count - x, 8))), order);
        auto load = [&](const float* p) { return isWhole ? _mm256_loadu_ps(p) : _mm256_maskload_ps(p, present); };
        auto beside = [&](__m256 v) { return way > 0 ? movedUp<4>(v, last) : movedDown<4>(v, last); };

        const __m256 pixels = load(row + place), a = load(behind + place);
        __m256 v = pixels;
        const __m256i around = (__m256i)_mm256_or_ps(_mm256_or_ps(pixels, a), beside(pixels));
        if (!_mm256_testz_si256(around, around)) { // else all is outside
            for (bool isSettled = false; !isSettled;) {
                const __m256 improved = rule.improve(pixels, a, beside(v));
                isSettled = _mm256_movemask_ps(_mm256_cmp_ps(improved, v, _CMP_NEQ_OQ)) == 0;
                v = improved;
            }
        }
        last = v;
        if (_mm256_testz_ps(_mm256_cmp_ps(pixels, v, _CMP_NEQ_OQ), (__m256)present)) continue;
        changed = true;
        if (isWhole) _mm256_storeu_ps(row + place, v);
        else _mm256_maskstore_ps(row + place, present, v);
    }
    return changed;
}

template<class Rule>
bool sweepRow(const Rule& rule, float* row, const float* behind, ptrdiff_t width)
{
    const bool changed = sweepAlong<1>(rule, row, behind, width, missing(row[0]));
    const ptrdiff_t last = width - 1;
    return sweepAlong<-1>(rule, row + last - 1, behind + last - 1, last, row[last]) || changed;
}

// `behindFirst` has room for a row, `due` for a flag a row and two more.
template<class Rule>
void march(const Rule& rule, const Image<float>& map, float* behindFirst, bool* due)
{
    std::transform(map.first, map.first + map.width, behindFirst, missing);
    sweepRow(rule, map.first, behindFirst, map.width);

    // A row is due if it changed the last time, or if one beside it has changed since.
    std::fill_n(due++, map.height + 2, true);
    bool changed = true;
    for (int pass = 0; pass < 3 || changed; ++pass) {
        changed = false;
        const ptrdiff_t way = pass % 2 ? -1 : 1;
        for (ptrdiff_t i = 1; i < map.height; ++i) {
            const ptrdiff_t y = way > 0 ? i : map.height - 1 - i;
            if (!due[y]) continue;
            due[y] = sweepRow(rule, map.row(y), map.row(y - way), map.width);
            if (due[y]) due[y - 1] = due[y + 1] = changed = true;
        }
    }
}

QorResult marching(const uint8_t* mask, int32_t maskStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                   uint8_t* buffer, float radius)
{
    if (const QorResult fault = checkMap(mask, maskStep, dst, dstStep, roi, buffer)) return fault;
    if (radius < 0) return qorResultBadArgument;

    const Image<const uint8_t> from{mask, maskStep, roi.width, roi.height};
    const Image<float> map{dst, dstStep, roi.width, roi.height};
    for (ptrdiff_t y = 0; y < map.height; ++y) start(from.row(y), map.row(y), map.width);
    if (mask[0]) dst[0] = withoutOutside;

    Workspace space(buffer);
    float* const row = space.take<float>(map.width);
    bool* const due = space.take<bool>(map.height + 2);
    if (radius == 0) march(Inside{}, map, row, due);
    else march(InsideAndBand{all(radius + 1e-5f)}, map, row, due);
    return qorResultOk;
}

} // namespace
} // namespace qor::distance

ENTRY(qoriFastMarchingGetBufferSize_8u32f_C1R, qor::distance::marchingBufferSize)
ENTRY(qoriFastMarching_8u32f_C1R, qor::distance::marching)
