// Fast marching: distances that grow by one for each pixel across their own front. Sweeps over the rows, down and up in
// turn, carry them on until nothing changes. A pixel takes its distance from two neighbours: the one in the row that
// the sweep did before and the one beside it, first to the left, then to the right.
//
// Pixels inside the mask hold positive distances. Those outside hold 0, or, in a band around the inside, their negative
// distance from the ring of pixels that touch it.

#include "distance/map.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "frame/scan.h"
#include "qorcv/distance.h"

namespace qor::distance {
namespace {

constexpr float withoutOutside = 999999; // the top left pixel, where no pixel is outside
constexpr float ring = -1e-10f;

QorResult marchingBufferSize(QoriRegionSize roi, int32_t* size)
{
    return answerBufferSize(roi, size, (Bytes(roi.height) + 34) * (roundedUp(roi.width, 32) + 5) + 40);
}

// The distance that follows from those of two neighbours, one across and one along.
Floats next(Floats a, Floats b)
{
    const Floats apart = a - b, across = 0.5f * ((a + b) + root(fma(-apart, apart, filled(2.0f))));
    return magnitude(apart) >= 1 ? smaller(a, b) + 1 : across;
}

// What a pixel takes for a neighbour that isn't there: nothing that would reach it.
float missing(float pixel) { return pixel > 0 ? farthest<float> : 0; }

// Pixels outside stay 0.
struct Inside
{
    Floats improve(Floats pixel, Floats a, Floats b) const { return smaller(next(a, b), pixel); }
};

// The distances outside march away from the ring as those inside do, up to `width`.
struct InsideAndBand
{
    float width;

    Floats improve(Floats pixel, Floats a, Floats b) const
    {
        const auto isInside = pixel > 0;
        auto distance = [&](Floats v) { return choose(isInside, larger(v, 0), v < 0 ? 0 - v : farthest<float>); };
        const Floats found = next(distance(a), distance(b));
        const auto isNearer = found < distance(pixel), inBand = isNearer & (found <= width);
        const Floats outside = larger(a, b) > 0 ? ring : choose(inBand, 0 - found, pixel);
        return choose(isInside, choose(isNearer, found, pixel), outside);
    }
};

// Improves `count` pixels of a row one after the other, to the right (way 1) or to the left (way -1), and tells whether
// any changed. `before` is the pixel before the first. Eight pixels are tried at once until they stay as they are.
template<int way, class Rule>
bool sweepAlong(const Rule& rule, float* row, const float* behind, ptrdiff_t count, float before)
{
    bool changed = false;
    Floats last = filled(before);
    for (ptrdiff_t x = 0; x < count; x += 8) {
        const ptrdiff_t place = way > 0 ? x : -x - 7, left = count - x;
        auto present = [left] { return way > 0 ? firstLanes<float>(left) : ~firstLanes<float>(8 - left); };
        auto at = [&](const float* p) { return left >= 8 ? load(p + place) : loadWhere(p + place, present()); };

        const Floats pixels = at(row), a = at(behind);
        if (isBlank(Ints(pixels) | Ints(a) | Ints(Along<way>::moved(pixels, last)))) { // all is outside
            last = pixels;
            continue;
        }
        Floats v = pixels;
        for (bool isSettled = false; !isSettled;) {
            const Floats improved = rule.improve(pixels, a, Along<way>::moved(v, last));
            isSettled = !any(improved != v);
            v = improved;
        }
        last = v;
        if (!any(left >= 8 ? v != pixels : (v != pixels) & present())) continue;
        changed = true;
        if (left >= 8) store(row + place, v);
        else storeWhere(row + place, v, present());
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
    std::fill_n(due, map.height + 2, true);
    ++due; // row -1 has a flag, too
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
    const auto from = imageOf(mask, maskStep, roi);
    const auto map = imageOf(dst, dstStep, roi);
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, map)) return fault;
    if (radius < 0) return qorResultBadArgument;

    for (ptrdiff_t y = 0; y < map.height; ++y) start(from.row(y), map.row(y), map.width);
    if (mask[0]) dst[0] = withoutOutside;

    Workspace space(buffer);
    float* const row = space.take<float>(map.width);
    bool* const due = space.take<bool>(map.height + 2);
    runQuietly([&] { // `next` takes both of its ways in every lane
        if (radius == 0) march(Inside{}, map, row, due);
        else march(InsideAndBand{radius + 1e-5f}, map, row, due);
    });
    return qorResultOk;
}

} // namespace

ENTRY(qoriFastMarchingGetBufferSize_8u32f_C1R, marchingBufferSize)
ENTRY(qoriFastMarching_8u32f_C1R, marching)

} // namespace qor::distance
