// Chamfer distances: the least total weight of a chain of steps that leads from a zero of the source to a pixel and
// stays inside the region. A step goes to one of the four neighbours (axial), to a diagonal one, or like a chess
// knight. One pass over the rows carries the distances down and to the right, another one back up and to the left.

#include "distance/map.h"
#include "frame/arithmetic.h"
#include "frame/entry.h"
#include "frame/lanes.h"
#include "frame/scan.h"
#include "qorcv/distance.h"

#include <cmath>

namespace qor {
namespace {

// The largest value stands for every distance that the map can't hold. All minima start from it.
template<class T>
constexpr T farthest = std::numeric_limits<T>::max();

// Holds sums and multiples of any weights.
template<class T>
using Weight = std::conditional_t<std::is_same_v<T, float>, float, int64_t>;

template<class T>
struct Mask
{
    Weight<T> axial, diagonal, knight;
};

// A register of pixels. Integers saturate.
template<class T>
struct Pixels
{
    static constexpr int count = 32 / sizeof(T);
    __m256i v;

    static Pixels all(Weight<T> value)
    {
        if constexpr (std::is_same_v<T, float>) return {(__m256i)_mm256_set1_ps(value)};
        else if constexpr (sizeof(T) == 2) return {_mm256_set1_epi16(short(saturated<T>(value)))};
        else return {_mm256_set1_epi8(char(saturated<T>(value)))};
    }
    static Pixels load(const T* p) { return {_mm256_loadu_si256((const __m256i*)p)}; }
    void store(T* p) const { _mm256_storeu_si256((__m256i*)p, v); }

    friend Pixels operator+(Pixels a, Pixels b)
    {
        if constexpr (std::is_same_v<T, float>) return {(__m256i)((__m256)a.v + (__m256)b.v)};
        else return {sizeof(T) == 2 ? _mm256_adds_epu16(a.v, b.v) : _mm256_adds_epu8(a.v, b.v)};
    }
    friend Pixels least(Pixels a, Pixels b)
    {
        if constexpr (std::is_same_v<T, float>) return {(__m256i)_mm256_min_ps((__m256)a.v, (__m256)b.v)};
        else return {sizeof(T) == 2 ? _mm256_min_epu16(a.v, b.v) : _mm256_min_epu8(a.v, b.v)};
    }
};

[[gnu::always_inline]] inline void transpose(__m256 (&v)[8])
{
    __m256 rows[8];
    std::copy_n(v, 8, rows);
    for (const int half : {0, 1}) {
        auto joined = [&](int i) {
            return half ? _mm256_permute2f128_ps(rows[i], rows[i + 4], 0x31)
                        : _mm256_permute2f128_ps(rows[i], rows[i + 4], 0x20);
        };
        const __m256 low02 = _mm256_unpacklo_ps(joined(0), joined(2)),
                     high02 = _mm256_unpackhi_ps(joined(0), joined(2));
        const __m256 low13 = _mm256_unpacklo_ps(joined(1), joined(3)),
                     high13 = _mm256_unpackhi_ps(joined(1), joined(3));
        __m256* const out = v + 4 * half;
        out[0] = _mm256_unpacklo_ps(low02, low13);
        out[1] = _mm256_unpackhi_ps(low02, low13);
        out[2] = _mm256_unpacklo_ps(high02, high13);
        out[3] = _mm256_unpackhi_ps(high02, high13);
    }
}

// A pass over the map: from the top left down (way 1), or from the bottom right up (way -1). Rows and columns count in
// the order of the pass. The mask has the first `kinds` kinds of steps: axial, diagonal, knight's.
template<class T, int way, int kinds>
class Pass
{
public:
    Pass(const Image<T>& map, const Mask<T>& mask)
        : map{way > 0 ? map.first : map.row(map.height - 1) + map.width - 1, way * map.step, map.width, map.height},
          mask(mask)
    {
    }

    // Lowers one row or more, and returns the next.
    ptrdiff_t lowerRows(ptrdiff_t y) const
    {
        constexpr ptrdiff_t margin = kinds - 1; // pixels at the ends, and rows, that lack some of their neighbours
        const ptrdiff_t from = inFours ? 4 : std::max<ptrdiff_t>(margin, 1), to = map.width - margin;
        const ptrdiff_t inGroups = inFours ? to / 4 * 4 : 0;
        if (y < std::max<ptrdiff_t>(margin, 1)) {
            lowerPixels(y, 0, map.width);
        } else if (to - from < V::count) {
            lowerPixels(y, 0, map.width, inGroups);
        } else if constexpr (isFloat && !inFours) {
            const ptrdiff_t rows = std::min<ptrdiff_t>(8, map.height - y);
            lowerTogether(y, rows, from, to);
            return y + rows;
        } else {
            lowerPixels(y, 0, from);
            lowerPixels(y, lowerGroups(y, from, to), map.width, inGroups);
        }
        return y + 1;
    }

    // Pixels [from, to) of a row one by one. Two steps along the row may have a weight of their own.
    void lowerPixels(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to, ptrdiff_t inGroups = 0,
                     Weight<T> twoSteps = farthest<T>) const
    {
        T* row = map.row(y);
        for (ptrdiff_t x = from; x < to; ++x) {
            Weight<T> lowest = row[way * x];
            auto term = [&](int dx, int dy, Weight<T> weight) {
                if (x + dx >= 0 && x + dx < map.width && y + dy >= 0)
                    lowest = std::min(lowest, map.row(y + dy)[way * (x + dx)] + weight);
            };
            const int back = inFours && x >= 4 && x < inGroups ? x % 4 + 1 : 1;
            term(-back, 0, back * mask.axial);
            for (int i = 1; i < back; ++i)
                if (row[x - i] == 0) lowest = std::min(lowest, i * mask.axial);
            term(-2, 0, twoSteps);
            term(0, -1, mask.axial);
            for (const int side : {-1, 1}) {
                if (kinds > 1) term(side, -1, mask.diagonal);
                if (kinds > 2) term(2 * side, -1, mask.knight);
                if (kinds > 2) term(side, -2, mask.knight);
            }
            row[way * x] = T(lowest);
        }
    }

private:
    using V = Pixels<T>;

    // Float sums round, so their order counts: on the way down they are formed in groups of four from column 4 on.
    static constexpr bool isFloat = std::is_same_v<T, float>, inFours = isFloat && way > 0;
    static constexpr int group = V::count / 2;

    static T* place(T* row, ptrdiff_t x) { return way > 0 ? row + x : row - x - (V::count - 1); }

    // Lowers the pixels from x on by their neighbours in the rows before.
    V fromRowsBefore(V lowest, ptrdiff_t x, ptrdiff_t y) const
    {
        auto at = [&](int dx, int dy) { return V::load(place(map.row(y + dy), x + dx)); };
        lowest = least(lowest, at(0, -1) + V::all(mask.axial));
        if constexpr (kinds > 1) lowest = least(lowest, least(at(-1, -1), at(1, -1)) + V::all(mask.diagonal));
        if constexpr (kinds > 2) {
            const V knights = least(least(at(-2, -1), at(2, -1)), least(at(-1, -2), at(1, -2)));
            lowest = least(lowest, knights + V::all(mask.knight));
        }
        return lowest;
    }

    // Lowers each pixel by those before it in its group, half a register.
    template<int n = 1>
    V chained(V v) const
    {
        if constexpr (n >= group) {
            return v;
        } else {
            constexpr int bytes = n * sizeof(T);
            const __m256i none = V::all(farthest<T>).v;
            const V before{way > 0 ? _mm256_alignr_epi8(v.v, none, 16 - bytes) : _mm256_alignr_epi8(none, v.v, bytes)};
            return chained<2 * n>(least(v, before + V::all(n * mask.axial)));
        }
    }

    // Whole groups of the pixels [from, to). Returns the first pixel that is left.
    ptrdiff_t lowerGroups(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to) const
    {
        T* const row = map.row(y);
        T steps[V::count];
        uint8_t lastOfGroup[32];
        for (int i = 0; i < V::count; ++i)
            steps[i] = T(std::min<Weight<T>>(farthest<T>, ((way > 0 ? i : V::count - 1 - i) % group + 1) * mask.axial));
        for (int i = 0; i < 32; ++i) lastOfGroup[i] = (way > 0 ? 16 - sizeof(T) : 0) + i % sizeof(T);
        const __m256i lastPlaces = _mm256_loadu_si256((const __m256i*)lastOfGroup);
        const V ramp = V::load(steps), whole = V::all(group * mask.axial);

        V entry = V::all(row[way * (from - 1)]); // the pixel before the register
        for (ptrdiff_t x = from;; x += V::count) {
            if (x > to - V::count) {
                if (inFours || x == to) return x;
                x = to - V::count;
                entry = V::all(row[way * (x - 1)]);
            }
            V v = V::load(place(row, x));
            v = inFours ? fromRowsBefore(chained(v), x, y) : chained(fromRowsBefore(v, x, y));
            const __m256i lasts = _mm256_shuffle_epi8(v.v, lastPlaces);
            const V middle = least({_mm256_permute2x128_si256(lasts, lasts, way > 0 ? 0x00 : 0x11)}, entry + whole);
            const V entries{_mm256_blend_epi32(entry.v, middle.v, way > 0 ? 0xF0 : 0x0F)};
            least(v, entries + ramp).store(place(row, x));
            entry = least({_mm256_permute2x128_si256(lasts, lasts, way > 0 ? 0x11 : 0x00)}, middle + whole);
        }
    }

    // Floats on the way up: every pixel takes from the one just done, which is slow one by one. So up to eight rows go
    // together, each two registers behind the one before it, and take these steps side by side.
    void lowerTogether(ptrdiff_t y, ptrdiff_t rows, ptrdiff_t from, ptrdiff_t to) const
    {
        const ptrdiff_t count = (to - from) / V::count; // registers in a row
        const __m256 axial = _mm256_set1_ps(mask.axial);
        __m256 v[8] = {};
        T last[8] = {};
        for (ptrdiff_t step = -1; step <= count + 2 * (rows - 1); ++step) {
            auto forEachRow = [&](auto work) {
                for (ptrdiff_t i = 0; i < rows; ++i) work(i, step - 2 * i, from + (step - 2 * i) * V::count);
            };
            forEachRow([&](ptrdiff_t i, ptrdiff_t at, ptrdiff_t x) {
                if (0 <= at && at < count) v[i] = (__m256)fromRowsBefore(V::load(place(map.row(y + i), x)), x, y + i).v;
            });
            transpose(v);
            __m256 before = _mm256_loadu_ps(last);
            for (int i = 7; i >= 0; --i) before = v[i] = _mm256_min_ps(v[i], before + axial);
            _mm256_storeu_ps(last, before);
            transpose(v);
            forEachRow([&](ptrdiff_t i, ptrdiff_t at, ptrdiff_t x) {
                T* const row = map.row(y + i);
                if (0 <= at && at < count) _mm256_storeu_ps(place(row, x), v[i]);
                if (at == -1) {
                    lowerPixels(y + i, 0, from);
                    last[i] = row[way * (from - 1)];
                }
                if (at == count) lowerPixels(y + i, x, map.width);
            });
        }
    }

    const Image<T> map;
    const Mask<T> mask;
};

template<class T>
void start(const uint8_t* src, T* row, ptrdiff_t width)
{
    for (ptrdiff_t x = 0; x < width; ++x) row[x] = src[x] ? farthest<T> : T(0);
}

// A single pass each way. It needs a diagonal step to cost less than two axial ones, or a mask without diagonals.
template<int kinds, class T>
void twoPasses(const Image<const uint8_t>& src, const Image<T>& map, const Mask<T>& mask)
{
    const Pass<T, 1, kinds> down(map, mask);
    const Pass<T, -1, kinds> up(map, mask);
    // Two diagonal steps may be the cheapest way along a row. The pass up comes too late to the bottom row for the way
    // through the row above it.
    const bool bottom = kinds == 2 && map.height > 1;
    const Weight<T> twoSteps = 2 * std::min(mask.axial, mask.diagonal);
    for (ptrdiff_t y = 0; y < map.height; ++y) {
        start(src.row(y), map.row(y), map.width);
        if (bottom && y == map.height - 1) down.lowerPixels(y, 0, map.width, 0, twoSteps);
        else down.lowerRows(y);
    }
    ptrdiff_t y = 0;
    if (bottom && mask.diagonal < mask.axial) up.lowerPixels(y++, 0, map.width, 0, twoSteps);
    while (y < map.height) y = up.lowerRows(y);
}

template<class T>
void transform3x3(const Image<const uint8_t>& src, const Image<T>& map, Mask<T> mask)
{
    if (mask.diagonal < mask.axial + mask.axial) twoPasses<2>(src, map, mask);
    else twoPasses<1>(src, map, mask);
}

// Some masks make a detour of knight's steps cheaper than a plain step. Then, and for thin images, each pass looks at
// the twelve pixels around that it has visited, with the cheapest way from each of them as a step of its own.
template<class T>
class DetourTransform
{
public:
    DetourTransform(const Image<T>& map, const Mask<T>& mask, bool isRegular)
        : map(map), isThin(map.width < 4 || map.height < 4), isRegular(isRegular), axial(mask.axial),
          diagonal(mask.diagonal), knight(mask.knight)
    {
        if (!isThin) {
            axial = std::min(3 * knight, axial);
            detour = std::min(knight + knight, diagonal);
            twoAxial = std::min(knight + knight, std::min(detour + detour, axial + axial));
            twoDiagonal = std::min(knight + axial, detour + detour);
        }
    }

    void run()
    {
        const ptrdiff_t height = map.height;
        if (isThin) {
            const bool byColumns = !isRegular && map.width >= 4;
            while (byColumns ? sweepBothWays<true>(0) : sweepBothWays<false>(0))
                if (isRegular) break;
        } else {
            sweep<1, false>(0, height);
            top = height - 4; // the last rows lack those below them, through which their cheapest ways may lead
            while (sweepBothWays<true>(top)) {
            }
            top = 0;
            sweep<-1, false>(0, height - 4);
        }
    }

private:
    template<bool byColumns>
    bool sweepBothWays(ptrdiff_t from) const
    {
        const bool there = sweep<1, byColumns>(from, map.height);
        return sweep<-1, byColumns>(from, map.height) || there;
    }

    // Lowers the pixels of rows [from, to), row by row or column by column, and tells whether any fell.
    template<int way, bool byColumns>
    bool sweep(ptrdiff_t from, ptrdiff_t to) const
    {
        bool fell = false;
        const ptrdiff_t lines = byColumns ? map.width : to - from, pixels = byColumns ? to - from : map.width;
        for (ptrdiff_t i = 0; i < lines; ++i)
            for (ptrdiff_t j = 0; j < pixels; ++j) {
                const ptrdiff_t x = byColumns ? i : j, y = byColumns ? j : i;
                if (way > 0 ? lower<way, byColumns>(x, from + y) : lower<way, byColumns>(map.width - 1 - x, to - 1 - y))
                    fell = true;
            }
        return fell;
    }

    template<int way, bool byColumns>
    bool lower(ptrdiff_t x, ptrdiff_t y) const
    {
        T& pixel = map.row(y)[x];
        Weight<T> lowest = pixel;
        auto term = [&](int along, int across, auto weight) {
            const ptrdiff_t fromX = x + way * (byColumns ? across : along);
            const ptrdiff_t fromY = y + way * (byColumns ? along : across);
            if (isInside(fromX, fromY) && fromY >= top)
                lowest = std::min(lowest, map.row(fromY)[fromX] + weight(fromX, fromY));
        };
        auto always = [](Weight<T> weight) { return [=](ptrdiff_t, ptrdiff_t) { return weight; }; };
        term(-1, 0, always(axial));
        term(-2, 0, always(twoAxial));
        term(0, -1, always(axial));
        term(0, -2, always(twoAxial));
        for (const int side : {-1, 1}) {
            term(side, -1, [&](ptrdiff_t fromX, ptrdiff_t fromY) { return diagonalStep(fromX, fromY, x, y); });
            term(2 * side, -1, always(knight));
            term(side, -2, always(knight));
            term(2 * side, -2, always(twoDiagonal));
        }
        if (lowest >= pixel) return false;
        pixel = T(lowest);
        return true;
    }

    // Two knight's steps make a diagonal one if the pixel between them is inside.
    Weight<T> diagonalStep(ptrdiff_t fromX, ptrdiff_t fromY, ptrdiff_t x, ptrdiff_t y) const
    {
        const ptrdiff_t right = x - fromX, down = y - fromY;
        const bool hasDetour = isInside(fromX + 2 * right, fromY - down) || isInside(fromX - right, fromY + 2 * down);
        return hasDetour ? detour : diagonal;
    }

    bool isInside(ptrdiff_t x, ptrdiff_t y) const { return 0 <= x && x < map.width && 0 <= y && y < map.height; }

    const Image<T> map;
    const bool isThin, isRegular;
    ptrdiff_t top = 0; // rows above it are left alone
    Weight<T> axial, diagonal, knight;
    Weight<T> detour = diagonal, twoAxial = axial + axial, twoDiagonal = diagonal + diagonal;
};

// The comparisons have a tolerance, for weights that were rounded. Integer weights so large and so close give distances
// that no map can hold.
template<class T>
void transform5x5(const Image<const uint8_t>& src, const Image<T>& map, const Mask<T>& given)
{
    auto reaches = [](double difference, double of) { return difference > -1e-7 * std::abs(of); };
    const Mask<T> mask{given.axial, std::min(given.axial + given.axial, given.diagonal), given.knight};
    const auto [a, b, c] = mask;
    if (reaches((c - a) - b, a + b)) return transform3x3(src, map, given);
    const bool isRegular =
        !reaches(a - b, b) && !reaches((a + a) - c, c) && !reaches(std::fma(1.5, double(b), -double(c)), c);
    if (isRegular && map.width >= 4 && map.height >= 4) return twoPasses<3>(src, map, mask);
    for (ptrdiff_t y = 0; y < map.height; ++y) start(src.row(y), map.row(y), map.width);
    DetourTransform<T>(map, mask, isRegular).run();
}

template<int size, class T, class Metric>
QorResult chamfer(const uint8_t* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi,
                  const Metric* weights)
{
    if (const QorResult fault = checkMap(src, srcStep, dst, dstStep, roi, weights)) return fault;
    for (int i = 0; i < size / 2 + 1; ++i)
        if (!(weights[i] > 0)) return qorResultMetricBelowOne;

    const Image<const uint8_t> from{src, srcStep, roi.width, roi.height};
    const Image<T> map{dst, dstStep, roi.width, roi.height};
    if constexpr (size == 3) transform3x3<T>(from, map, {weights[0], weights[1], 0});
    else transform5x5<T>(from, map, {weights[0], weights[1], weights[2]});
    return qorResultOk;
}

template<int size>
QorResult chamferInPlace(uint8_t* map, int32_t step, QoriRegionSize roi, const int32_t* weights)
{
    return chamfer<size>(map, step, map, step, roi, weights);
}

// For each norm the two weights of 3x3 pixels and the three of 5x5.
template<class Metric>
constexpr Metric usual[][5] = {{1, 1, 1, 1, 2}, {1, 2, 1, 2, 3}, {2, 3, 5, 7, 11}};
template<>
constexpr float usual<float>[][5] = {{1, 1, 1, 1, 2}, {1, 2, 1, 2, 3}, {0.955f, 1.3693f, 1, 1.4f, 2.1969f}};

template<class Metric>
QorResult usualWeights(int32_t size, int32_t norm, Metric* weights)
{
    if (!weights) return qorResultNullPointer;
    if (size != 3 && size != 5) return qorResultBadSize;
    if (norm < qoriNormInf || norm > qoriNormL2) return qorResultBadArgument;
    if (size == 3) std::copy_n(usual<Metric>[norm], 2, weights);
    else std::copy_n(usual<Metric>[norm] + 2, 3, weights);
    return qorResultOk;
}

QorResult usualWeightsOfType(int32_t sizeAndNorm, float* weights)
{
    const int32_t norm = sizeAndNorm % 10;
    if (norm < qoriNormInf || norm > qoriNormL2) return qorResultBadArgument;
    return usualWeights(sizeAndNorm / 10, norm, weights);
}

} // namespace
} // namespace qor

ENTRY(qoriGetDistanceTransformMask_32s, qor::usualWeights)
ENTRY(qoriGetDistanceTransformMask_32f, qor::usualWeights)
ENTRY(qoriGetDistanceTransformMask, qor::usualWeightsOfType)

ENTRY(qoriDistanceTransform_3x3_8u_C1R, qor::chamfer<3>)
ENTRY(qoriDistanceTransform_3x3_8u_C1IR, qor::chamferInPlace<3>)
ENTRY(qoriDistanceTransform_3x3_8u16u_C1R, qor::chamfer<3>)
ENTRY(qoriDistanceTransform_3x3_8u32f_C1R, qor::chamfer<3>)
ENTRY(qoriDistanceTransform_5x5_8u_C1R, qor::chamfer<5>)
ENTRY(qoriDistanceTransform_5x5_8u_C1IR, qor::chamferInPlace<5>)
ENTRY(qoriDistanceTransform_5x5_8u16u_C1R, qor::chamfer<5>)
ENTRY(qoriDistanceTransform_5x5_8u32f_C1R, qor::chamfer<5>)
