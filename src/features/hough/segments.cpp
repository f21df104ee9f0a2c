// Line segments. The edge pixels are drawn in a random order that is the same at every call, and each votes for all
// angles. When a cell reaches the threshold, its line is followed from that pixel to both sides, across short gaps. The
// pixels on the way leave the search; if they span enough, they are a segment, and a vote is taken back for each.
//
// All arithmetic of the search rounds toward zero.

#include "features/hough/grid.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/features.h"

#include <optional>
#include <span>

namespace qor::features::hough {
namespace {

// Neither the spec nor the buffer has a byte to spare for alignment.
template<class T>
struct [[gnu::packed]] Unaligned
{
    T value;
};

// Behind it lie the x of all normals, then their y.
struct [[gnu::packed]] Spec
{
    float distanceStep;
    int32_t angles;
};

constexpr int32_t longestSide = UINT16_MAX;

// A bit for each edge pixel that no walk has met yet. Copies share the bits.
class InPlay
{
public:
    InPlay(QoriRegionSize roi, Workspace& memory) : width(roi.width), height(roi.height)
    {
        const ptrdiff_t bytes = (width * height + 7) / 8;
        bits = memory.take<uint8_t>(bytes);
        std::fill_n(bits, bytes, 0);
    }

    bool covers(QoriPos p) const { return size_t(p.x) < width && size_t(p.y) < height; }
    bool has(QoriPos p) const { return bits[placeOf(p) / 8] >> placeOf(p) % 8 & 1; }
    void add(QoriPos p) { bits[placeOf(p) / 8] |= 1 << placeOf(p) % 8; }
    void remove(QoriPos p) { bits[placeOf(p) / 8] &= ~(1 << placeOf(p) % 8); }

private:
    size_t placeOf(QoriPos p) const { return p.y * width + p.x; }

    size_t width, height;
    uint8_t* bits;
};

struct [[gnu::packed]] Seed
{
    uint16_t x, y;
};

// Puts the edge pixels into play and draws them all, filling the list from its end. Drawn one by one between the
// votes, each would wait for the memory.
std::span<const Seed> drawSeeds(const Image<const uint8_t>& image, InPlay pixels, Seed* seeds)
{
    uint32_t count = 0;
    forEachEdgePixel(image, [&](int32_t x, int32_t y) {
        pixels.add({x, y});
        seeds[count++] = {uint16_t(x), uint16_t(y)};
    });
    uint64_t random = UINT64_MAX;
    for (uint32_t left = count; left > 0; --left) {
        random = uint32_t(random) * uint64_t(4164903690) + (random >> 32); // multiply with carry
        std::swap(seeds[uint32_t(random) % left], seeds[left - 1]);
    }
    return {seeds, count};
}

// A row of counters for each angle. It begins at the least distance in the image, that of a corner, and so needs only
// half of all distances. Copies share the counters.
class Accumulator
{
public:
    Accumulator(const Spec* spec, QoriRegionSize roi, int32_t distances, Workspace& memory)
        : angles(spec->angles), rowLength(rowLengthFor(distances)), right(float(roi.width - 1)),
          bottom(float(roi.height - 1)), normalX(reinterpret_cast<const Unaligned<float>*>(spec + 1)),
          normalY(normalX + angles), counters(memory.take<Unaligned<int32_t>>(angles * rowLength))
    {
        std::memset(counters, 0, sizeof *counters * angles * rowLength);
    }

    QoriPos32f normal(int32_t angle) const { return {normalX[angle].value, normalY[angle].value}; }

    // Returns the first angle at which the pixel's cell has most votes, if these reach the threshold.
    std::optional<int32_t> vote(QoriPos p, int32_t threshold)
    {
        std::optional<int32_t> best;
        for (int32_t first = 0, toBeat = threshold - 1; first < angles; first += batch) {
            uint32_t cells[batch];
            int32_t votes[batch], most = 0;
            const int32_t n = findCells(p, first, cells);
#pragma GCC unroll 4 // else a seventh slower
            for (int32_t i = 0; i < n; ++i) votes[i] = ++counters[cells[i]].value;
            for (int32_t i = 0; i < n; ++i) most = larger(most, votes[i]);
            if (most <= toBeat) continue;
            toBeat = most;
            best = first + int32_t(std::find(votes, votes + n, most) - votes);
        }
        return best;
    }

    // Also for a pixel that has not voted yet: counters may fall below 0.
    void takeBack(QoriPos p)
    {
        for (int32_t first = 0; first < angles; first += batch) {
            uint32_t cells[batch];
            const int32_t n = findCells(p, first, cells);
#pragma GCC unroll 4
            for (int32_t i = 0; i < n; ++i) --counters[cells[i]].value;
        }
    }

private:
    // A pixel votes in every row. Rows of an odd number of cache lines spread these votes over all sets of the cache.
    static int32_t rowLengthFor(int32_t distances)
    {
        constexpr int32_t line = 64 / sizeof(int32_t);
        const int32_t needed = distances / 2 + 1, spread = int32_t(roundedUp(needed, line)) | line;
        return spread <= distances ? spread : needed; // the buffer has room for all distances
    }

    uint32_t cellOf(QoriPos p, int32_t angle) const
    {
        const auto [x, y] = normal(angle);
        const int32_t distance = int32_t(fma(x, float(p.x), y * float(p.y)));
        const int32_t least = int32_t(fma(smaller(x, 0.0f), right, smaller(y, 0.0f) * bottom));
        return uint32_t(angle) * rowLength + distance - least;
    }

    // Finds the pixel's cells for a batch of angles, and returns their number.
    int32_t findCells(QoriPos p, int32_t first, uint32_t* cells) const
    {
        const int32_t n = std::min(batch, angles - first);
        for (int32_t i = 0; i < n; ++i) cells[i] = cellOf(p, first + i);
        return n;
    }

    const int32_t angles, rowLength;
    const float right, bottom;
    const Unaligned<float>* const normalX;
    const Unaligned<float>* const normalY;
    Unaligned<int32_t>* const counters;
};

// The pixels of a line through a seed: a step moves by a whole pixel along one axis, and by a fraction along the other.
class Walk
{
public:
    Walk(QoriPos seed, QoriPos32f normal) : seed(seed)
    {
        const float major = larger(magnitude(normal.x), magnitude(normal.y));
        stepX = int64_t(one * -normal.y / major);
        stepY = int64_t(one * normal.x / major);
    }

    // So many steps from the centre of the seed, forward or back.
    QoriPos at(int32_t steps) const
    {
        auto moved = [steps](int64_t step) { return int32_t((one / 2 + steps * step) >> fractionBits); };
        return {seed.x + moved(stepX), seed.y + moved(stepY)};
    }

    // The steps to the last pixel in play before a longer gap, forward (way 1) or back (way -1).
    int32_t end(const InPlay& pixels, int32_t way, int32_t longestGap) const
    {
        int32_t last = 0;
        for (int32_t steps = 1; steps - last - 1 <= longestGap && pixels.covers(at(way * steps)); ++steps)
            if (pixels.has(at(way * steps))) last = steps;
        return way * last;
    }

private:
    static constexpr int fractionBits = 16;
    static constexpr int32_t one = 1 << fractionBits;

    QoriPos seed;
    int64_t stepX, stepY;
};

struct Limits
{
    int32_t threshold, leastLength, longestGap, maxLines;
};

QorResult findSegments(std::span<const Seed> seeds, InPlay pixels, Accumulator accumulator, Limits limits,
                       QoriPos* ends, int32_t& count)
{
    count = 0;
    for (auto next = seeds.rbegin(); next != seeds.rend(); ++next) {
        const QoriPos seed{next->x, next->y};
        if (!pixels.has(seed)) continue;
        const std::optional angle = accumulator.vote(seed, limits.threshold);
        if (!angle) continue;

        const Walk walk(seed, accumulator.normal(*angle));
        const int32_t front = walk.end(pixels, 1, limits.longestGap), back = walk.end(pixels, -1, limits.longestGap);
        const bool isSegment = front - back >= limits.leastLength;
        for (int32_t steps = back; steps <= front; ++steps) {
            const QoriPos p = walk.at(steps);
            if (!pixels.has(p)) continue;
            pixels.remove(p);
            if (isSegment) accumulator.takeBack(p);
        }
        if (!isSegment) continue;
        if (count >= limits.maxLines) return qorResultOutputTruncated;
        *ends++ = walk.at(front);
        *ends++ = walk.at(back);
        ++count;
    }
    return qorResultOk;
}

// ---- Sizes and checks

Bytes specBytes(int64_t angles) { return 8 * angles + 16; }

Bytes bufferBytes(QoriRegionSize roi, int64_t angles, int64_t distances)
{
    return Bytes(4) * angles * distances + (Bytes(4) * roi.width + roi.width / 8 + 1) * roi.height;
}

QorResult segmentsSizes(QoriRegionSize roi, QoriPolarPos delta, int32_t* specSize, int32_t* bufferSize)
{
    if (!specSize || !bufferSize) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (!arePositive(delta)) return qorResultBadArgument;
    const int64_t angles = angleCount(delta.theta);
    if (specBytes(angles) > INT32_MAX) return qorResultSizeOver32Bit;
    if (const QorResult fault = answerSize(bufferSize, bufferBytes(roi, angles, distanceCount(roi, delta.rho))))
        return fault;
    return answerSize(specSize, specBytes(angles));
}

QorResult initSegments(QoriRegionSize roi, QoriPolarPos delta, QorAccuracyHint, QoriHoughProbLineSpec* memory)
{
    if (isEmpty(roi)) return qorResultBadSize;
    if (!arePositive(delta)) return qorResultBadArgument;
    if (!memory) return qorResultNullPointer;
    if (specBytes(angleCount(delta.theta)) > INT32_MAX) return qorResultSizeOver32Bit;

    const int32_t angles = int32_t(angleCount(delta.theta));
    Spec* const spec = reinterpret_cast<Spec*>(memory);
    *spec = {delta.rho, angles};
    auto* const normals = reinterpret_cast<Unaligned<float>*>(spec + 1);
    Normals normal(delta);
    for (int32_t i = 0; i < angles; ++i, normal.turn()) {
        normals[i] = {float(normal.x())};
        normals[angles + i] = {float(normal.y())};
    }
    return qorResultOk;
}

QorResult segments(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, int32_t threshold, int32_t lineLength,
                   int32_t lineGap, QoriPos* ends, int32_t maxLines, int32_t* count, uint8_t* buffer,
                   const QoriHoughProbLineSpec* specMemory)
{
    if (!src || !ends || !count || !buffer || !specMemory) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (threshold < 1 || lineLength < 0 || lineGap < 0) return qorResultBadArgument;
    const Spec* const spec = reinterpret_cast<const Spec*>(specMemory);
    const int64_t distances = distanceCount(roi, spec->distanceStep);
    if (distances == 0) return qorResultBadArgument;
    if (std::max(roi.width, roi.height) > longestSide || bufferBytes(roi, spec->angles, distances) > INT32_MAX)
        return qorResultSizeOver32Bit;

    QorResult result;
    runWith(controlWith(_MM_ROUND_TOWARD_ZERO), [&] {
        Workspace memory(buffer);
        const Accumulator accumulator(spec, roi, int32_t(distances), memory);
        const InPlay pixels(roi, memory);
        const auto seeds = drawSeeds(imageOf(src, srcStep, roi), pixels, memory.take<Seed>(roi.width * roi.height));
        result = findSegments(seeds, pixels, accumulator, {threshold, lineLength, lineGap, maxLines}, ends, *count);
    });
    return result;
}

} // namespace

ENTRY(qoriHoughProbLineGetSize_8u_C1R, segmentsSizes)
ENTRY(qoriHoughProbLineInit_8u32f_C1R, initSegments)
ENTRY(qoriHoughProbLine_8u32f_C1R, segments)

} // namespace qor::features::hough
