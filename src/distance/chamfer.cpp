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
        : first(way > 0 ? map.first : map.row(map.height - 1) + map.width - 1),
          stride(way * map.step / ptrdiff_t(sizeof(T))), width(map.width), height(map.height), mask(mask)
    {
    }

    // Lowers one row or more, and returns the next.
    ptrdiff_t lowerRows(ptrdiff_t y) const
    {
        constexpr ptrdiff_t margin = kinds - 1; // pixels at the ends, and rows, that lack some of their neighbours
        const ptrdiff_t from = inFours ? 4 : std::max<ptrdiff_t>(margin, 1), to = width - margin;
        const ptrdiff_t inGroups = inFours ? to / 4 * 4 : 0;
        if (y < std::max<ptrdiff_t>(margin, 1)) {
            lowerPixels(y, 0, width);
        } else if (to - from < V::count) {
            lowerPixels(y, 0, width, inGroups);
        } else if constexpr (isFloat && !inFours) {
            const ptrdiff_t rows = std::min<ptrdiff_t>(8, height - y);
            lowerTogether(y, rows, from, to);
            return y + rows;
        } else {
            lowerPixels(y, 0, from);
            lowerPixels(y, lowerGroups(y, from, to), width, inGroups);
        }
        return y + 1;
    }

    // Pixels [from, to) of a row one by one. Two steps along the row may have a weight of their own.
    void lowerPixels(ptrdiff_t y, ptrdiff_t from, ptrdiff_t to, ptrdiff_t inGroups = 0,
                     Weight<T> twoSteps = farthest<T>) const
    {
        for (ptrdiff_t x = from; x < to; ++x) {
            const int back = inFours && x >= 4 && x < inGroups ? x % 4 + 1 : 1; // to the pixel before the group
            const bool isInner = x >= 2 && x < width - 2 && y >= std::max(kinds - 1, 1);
            if (isInner) lowerPixel<true>(x, y, back, twoSteps);
            else lowerPixel<false>(x, y, back, twoSteps);
        }
    }

private:
    using V = Pixels<T>;

    // Float sums round, so their order counts: on the way down they are formed in groups of four from column 4 on.
    static constexpr bool isFloat = std::is_same_v<T, float>, inFours = isFloat && way > 0;
    static constexpr int group = V::count / 2;

    T* pixel(ptrdiff_t x, ptrdiff_t y) const { return first + way * x + y * stride; }
    // The register from pixel x on, as it lies in memory.
    T* place(ptrdiff_t x, ptrdiff_t y) const { return pixel(x, y) - (way > 0 ? 0 : V::count - 1); }

    template<bool isInner>
    void lowerPixel(ptrdiff_t x, ptrdiff_t y, int back, Weight<T> twoSteps) const
    {
        Weight<T> lowest = *pixel(x, y);
        auto term = [&](int dx, int dy, Weight<T> weight) {
            if (isInner || (x + dx >= 0 && x + dx < width && y + dy >= 0))
                lowest = std::min(lowest, *pixel(x + dx, y + dy) + weight);
        };
        for (const int side : {-1, 1}) {
            if (kinds > 1) term(side, -1, mask.diagonal);
            if (kinds > 2) term(2 * side, -1, mask.knight);
            if (kinds > 2) term(side, -2, mask.knight);
        }
        term(0, -1, mask.axial);
        for (int i = 1; i < back; ++i)
            if (*pixel(x - i, y) == 0) lowest = std::min(lowest, i * mask.axial);
        term(-2, 0, twoSteps);
        term(-back, 0, back * mask.axial);
        *pixel(x, y) = T(lowest);
    }

    // Lowers the pixels of a place by their neighbours in the rows before.
    V fromRowsBefore(V lowest, const T* place) const
    {
        auto at = [&](int dx, int dy) { return V::load(place + way * dx + dy * stride); };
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
        const Pass pass = *this; // a copy that no store can change: its weights stay in registers
        T steps[V::count];
        uint8_t lastOfGroup[32];
        for (int i = 0; i < V::count; ++i)
            steps[i] = T(std::min<Weight<T>>(farthest<T>, ((way > 0 ? i : V::count - 1 - i) % group + 1) * mask.axial));
        for (int i = 0; i < 32; ++i) lastOfGroup[i] = (way > 0 ? 16 - sizeof(T) : 0) + i % sizeof(T);
        const __m256i lastPlaces = _mm256_loadu_si256((const __m256i*)lastOfGroup);
        const V ramp = V::load(steps), whole = V::all(group * mask.axial);

        V entry = V::all(*pixel(from - 1, y)); // the pixel before the register
        for (ptrdiff_t x = from;; x += V::count) {
            if (x > to - V::count) {
                if (inFours || x == to) return x;
                x = to - V::count;
                entry = V::all(*pixel(x - 1, y));
            }
            T* const here = pass.place(x, y);
            V v = V::load(here);
            v = inFours ? pass.fromRowsBefore(pass.chained(v), here) : pass.chained(pass.fromRowsBefore(v, here));
            const __m256i lasts = _mm256_shuffle_epi8(v.v, lastPlaces);
            const V middle = least({_mm256_permute2x128_si256(lasts, lasts, way > 0 ? 0x00 : 0x11)}, entry + whole);
            const V entries{_mm256_blend_epi32(entry.v, middle.v, way > 0 ? 0xF0 : 0x0F)};
            least(v, entries + ramp).store(here);
            entry = least({_mm256_permute2x128_si256(lasts, lasts, way > 0 ? 0x11 : 0x00)}, middle + whole);
        }
    }

    // Floats on the way up: every pixel takes from the one just done, which is slow one by one. So up to eight rows go
    // together, each two registers behind the one before it, and take these steps side by side.
    void lowerTogether(ptrdiff_t y, ptrdiff_t rows, ptrdiff_t from, ptrdiff_t to) const
    {
        const ptrdiff_t count = (to - from) / V::count; // registers in a row
        const Pass pass = *this;
        const __m256 axial = _mm256_set1_ps(mask.axial);
        __m256 v[8] = {};
        T last[8] = {};
        for (ptrdiff_t step = -1; step <= count + 2 * (rows - 1); ++step) {
            auto forEachRow = [&](auto work) {
                for (ptrdiff_t i = 0; i < rows; ++i) work(i, step - 2 * i, from + (step - 2 * i) * V::count);
            };
            forEachRow([&](ptrdiff_t i, ptrdiff_t at, ptrdiff_t x) {
                if (at < 0 || at >= count) return;
                const T* const here = pass.place(x, y + i);
                v[i] = (__m256)pass.fromRowsBefore(V::load(here), here).v;
            });
            transpose(v);
            __m256 before = _mm256_loadu_ps(last);
            for (int i = 7; i >= 0; --i) before = v[i] = _mm256_min_ps(v[i], before + axial);
            _mm256_storeu_ps(last, before);
            transpose(v);
            forEachRow([&](ptrdiff_t i, ptrdiff_t at, ptrdiff_t x) {
                if (0 <= at && at < count) _mm256_storeu_ps(pass.place(x, y + i), v[i]);
                if (at == -1) {
                    lowerPixels(y + i, 0, from);
                    last[i] = *pixel(from - 1, y + i);
                }
                if (at == count) lowerPixels(y + i, x, width);
            });
        }
    }

    T* const first;
    const ptrdiff_t stride, width, height;
    const Mask<T> mask;
};

// Marks the zeros of a row; every other pixel is still out of reach.
template<class T>
void start(const uint8_t* src, T* row, ptrdiff_t width)
{
    for (ptrdiff_t x = 0; x < width; ++x) row[x] = src[x] ? farthest<T> : T(0);
}

// One pass down and one up. prepare(y) comes before the pass down lowers a row.
template<int kinds, class T, class Prepare>
void passBothWays(const Image<T>& map, const Mask<T>& mask, const Prepare& prepare)
{
    const Pass<T, 1, kinds> down(map, mask);
    const Pass<T, -1, kinds> up(map, mask);
    // Two diagonal steps may be the cheapest way along a row. In the bottom row they lead through the row above, which
    // the pass up has yet to reach.
    const bool bottom = kinds == 2 && map.height > 1;
    const Weight<T> twoSteps = 2 * std::min(mask.axial, mask.diagonal);
    for (ptrdiff_t y = 0; y < map.height; ++y) {
        prepare(y);
        if (bottom && y == map.height - 1) down.lowerPixels(y, 0, map.width, 0, twoSteps);
        else down.lowerRows(y);
    }
    ptrdiff_t y = 0;
    if (bottom && mask.diagonal < mask.axial) up.lowerPixels(y++, 0, map.width, 0, twoSteps);
    while (y < map.height) y = up.lowerRows(y);
}

// Float distances where a detour of knight's steps may be cheaper than a plain step, or where the image is thin. Each
// sweep looks at the twelve pixels around that it has visited, and takes the cheapest way from each as one step.
class DetourSweeps
{
public:
    DetourSweeps(const Image<float>& map, const Mask<float>& mask) : map(map), mask(mask) {}

    void runThin(bool isRegular)
    {
        const bool byColumns = !isRegular && map.width >= 4;
        while (byColumns ? sweepBothWays<true>() : sweepBothWays<false>())
            if (isRegular) return;
    }

    void run()
    {
        const float knights = mask.knight + mask.knight;
        mask.axial = std::min(3 * mask.knight, mask.axial);
        detour = std::min(knights, mask.diagonal);
        twoAxial = std::min(knights, std::min(detour + detour, mask.axial + mask.axial));
        twoDiagonal = std::min(mask.knight + mask.axial, detour + detour);

        sweep<1, false>(map.height);
        top = map.height - 4; // the cheapest ways to the last rows may lead through each other
        while (sweepBothWays<true>()) continue;
        top = 0;
        sweep<-1, false>(map.height - 4);
    }

private:
    template<bool byColumns>
    bool sweepBothWays() const
    {
        const bool there = sweep<1, byColumns>(map.height), back = sweep<-1, byColumns>(map.height);
        return there || back;
    }

    // Lowers the pixels from row `top` to `bottom`, row by row or column by column, and tells whether any fell.
    template<int way, bool byColumns>
    bool sweep(ptrdiff_t bottom) const
    {
        bool fell = false;
        const ptrdiff_t rows = bottom - top, lines = byColumns ? map.width : rows,
                        pixels = byColumns ? rows : map.width;
        for (ptrdiff_t i = 0; i < lines; ++i)
            for (ptrdiff_t j = 0; j < pixels; ++j) {
                const ptrdiff_t column = byColumns ? i : j, row = byColumns ? j : i;
                const ptrdiff_t x = way > 0 ? column : map.width - 1 - column,
                                y = way > 0 ? top + row : bottom - 1 - row;
                const bool isInner = !byColumns && x >= 2 && x < map.width - 2 && y >= 2 && y < map.height - 2;
                if (isInner ? lower<way, byColumns, true>(x, y) : lower<way, byColumns, false>(x, y)) fell = true;
            }
        return fell;
    }

    template<int way, bool byColumns, bool isInner>
    bool lower(ptrdiff_t x, ptrdiff_t y) const
    {
        float& pixel = map.row(y)[x];
        float lowest = pixel;
        auto term = [&](int along, int across, float weight) {
            const ptrdiff_t fromX = x + way * (byColumns ? across : along);
            const ptrdiff_t fromY = y + way * (byColumns ? along : across);
            if (isInner || (isInside(fromX, fromY) && fromY >= top))
                lowest = std::min(lowest, map.row(fromY)[fromX] + weight);
        };
        for (const int side : {-1, 1}) {
            // Two knight's steps make a diagonal one if the pixel between them is inside.
            const int right = way * (byColumns ? 1 : -side), down = way * (byColumns ? -side : 1);
            const bool hasDetour = isInner || isInside(x + right, y - 2 * down) || isInside(x - 2 * right, y + down);
            term(side, -1, hasDetour ? detour : mask.diagonal);
            term(2 * side, -1, mask.knight);
            term(side, -2, mask.knight);
            term(2 * side, -2, twoDiagonal);
        }
        term(0, -1, mask.axial);
        term(0, -2, twoAxial);
        term(-2, 0, twoAxial);
        term(-1, 0, mask.axial);
        if (lowest >= pixel) return false;
        pixel = lowest;
        return true;
    }

    bool isInside(ptrdiff_t x, ptrdiff_t y) const { return 0 <= x && x < map.width && 0 <= y && y < map.height; }

    const Image<float> map;
    Mask<float> mask;
    float detour = mask.diagonal, twoAxial = mask.axial + mask.axial, twoDiagonal = mask.diagonal + mask.diagonal;
    ptrdiff_t top = 0; // rows above it are left alone
};

template<class T>
uint64_t sum(const Image<T>& map)
{
    uint64_t all = 0;
    for (ptrdiff_t y = 0; y < map.height; ++y)
        for (ptrdiff_t x = 0; x < map.width; ++x) all += map.row(y)[x];
    return all;
}

template<class T>
void transform3x3(const Image<const uint8_t>& src, const Image<T>& map, const Mask<T>& mask)
{
    auto startRow = [&](ptrdiff_t y) { start(src.row(y), map.row(y), map.width); };
    if (mask.diagonal < mask.axial + mask.axial) passBothWays<2>(map, mask, startRow);
    else passBothWays<1>(map, mask, startRow);
}

template<class T>
void transform5x5(const Image<const uint8_t>& src, const Image<T>& map, const Mask<T>& given)
{
    auto startRow = [&](ptrdiff_t y) { start(src.row(y), map.row(y), map.width); };
    // The comparisons have a tolerance, for weights that were rounded. Integer weights as close as that are beyond all
    // distances that a map can hold.
    auto reaches = [](double difference, double of) { return difference > -1e-7 * std::abs(of); };
    const Mask<T> mask{given.axial, std::min(given.axial + given.axial, given.diagonal), given.knight};
    const auto [a, b, c] = mask;
    if (reaches((c - a) - b, a + b)) return transform3x3(src, map, given);

    const bool isRegular =
        !reaches(a - b, b) && !reaches((a + a) - c, c) && !reaches(std::fma(1.5, double(b), -double(c)), c);
    const bool isThin = map.width < 4 || map.height < 4;
    if (isRegular && !isThin) return passBothWays<3>(map, mask, startRow);

    for (ptrdiff_t y = 0; y < map.height; ++y) startRow(y);
    if constexpr (std::is_same_v<T, float>) {
        DetourSweeps sweeps(map, mask);
        if (isThin) sweeps.runThin(isRegular);
        else sweeps.run();
    } else {
        // Detours change their direction, so they take some more passes.
        for (uint64_t before = 0, now = sum(map); now != before; now = sum(map)) {
            before = now;
            passBothWays<3>(map, mask, [](ptrdiff_t) {});
        }
    }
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
