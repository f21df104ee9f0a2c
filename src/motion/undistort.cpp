// Straightens a picture: every pixel is mixed from the four around the place where the lens has put it. A row goes in
// runs of 64 pixels and three passes: the places, eight at a time; their pixels, one by one into rows of their own; the
// mix, eight elements at a time whatever the channels.
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"
#include "frame/rounding.h"
#include "frame/shuffles.h"
#include "motion/lens.h"
#include "qorcv/motion.h"

namespace qor::motion {
namespace {

// The sources of a run of pixels in a row. Those outside the image stand at its first pixel.
struct Sources
{
    static constexpr int capacity = 64;

    int count;       // a multiple of eight
    uint64_t inside; // a bit for each pixel
    alignas(32) int32_t column[capacity], row[capacity];
    alignas(32) float fx[capacity], fy[capacity];
};

struct Lens
{
    RadialAxis columns, rows;
    float twiceK2, lastColumn, lastRow;
    bool ownTermsFirst;

    void findSources(const Tile& tile, ptrdiff_t from, Terms row, Sources& sources) const
    {
        const int pixels = int(std::min<ptrdiff_t>(tile.width - from, Sources::capacity));
        const float cross = twiceK2 * row.square;
        uint64_t insideBits = 0;
        for (int i = 0; i < pixels; i += 8) {
            const Floats own = load(tile.own + from + i), shared = cross * load(tile.square + from + i);
            const Floats stretch = ownTermsFirst ? shared + (own + row.own) : own + (shared + row.own);
            const Floats x = stretch * load(tile.distance + from + i) + load(tile.index + from + i);
            const Floats y = stretch * row.distance + row.index;
            const Ints inside = (x >= 0) & (y >= 0) & (x < lastColumn) & (y < lastRow);
            auto split = [&](Floats position, int32_t* wholes, float* fractions) {
                const Ints whole = truncated(position) & inside;
                store(wholes + i, whole);
                store(fractions + i, position - toFloats(whole));
            };
            split(x, sources.column, sources.fx);
            split(y, sources.row, sources.fy);
            insideBits |= uint64_t(bitsOf(inside)) << i;
        }
        sources.count = int(roundedUp(pixels, 8));
        sources.inside = insideBits & ~uint64_t(0) >> (Sources::capacity - pixels);
    }
};

// The four pixels around each source, gathered into rows by plain moves: the processor's gather is slower, and its
// offsets have 32 bits. `at(side, i)` gives eight elements from the i-th on: `low` left of the sources, `high` right.
template<class T, int channels>
class Gathered;

enum Side { above, below };

// With one channel, the left and the right pixel move as one.
template<class T>
class Gathered<T, 1>
{
public:
    Gathered(const Image<const T> src, const Sources& sources)
    {
        for (ptrdiff_t i = 0, count = sources.count; i < count; ++i) {
            oneByOne();
            const T* upper = src.row(sources.row[i]) + sources.column[i];
            std::memcpy(pairs[above] + 2 * i, upper, 2 * sizeof(T));
            std::memcpy(pairs[below] + 2 * i, (const char*)upper + src.step, 2 * sizeof(T));
        }
    }

    Pair<float> at(Side side, int i) const
    {
        const T* p = pairs[side] + 2 * i;
        if constexpr (std::is_same_v<T, float>) { // interleaving twice sorts four pairs
            const Pair<float> once = interleavedInHalves(loadHalves(p, p + 8), loadHalves(p + 4, p + 12));
            return interleavedInHalves(once.low, once.high);
        } else {
            using Both = std::conditional_t<sizeof(T) == 1, uint16_t, uint32_t>;
            const Register<uint32_t> both = loadAs<uint32_t>((const Both*)p);
            return {toFloats(Ints(both & std::numeric_limits<T>::max())), toFloats(Ints(both >> 8 * sizeof(T)))};
        }
    }

private:
    alignas(32) T pairs[2][2 * Sources::capacity];
};

// A pixel of three elements moves as four, with the adjoining one of its partner. The next move overwrites that: so the
// left pixels go forwards, and the right ones backwards.
template<class T>
class Gathered<T, 3>
{
public:
    Gathered(const Image<const T> src, const Sources& sources)
    {
        auto move = [&](ptrdiff_t i, int from, Row* rows, int to) {
            oneByOne();
            const T* upper = src.row(sources.row[i]) + 3 * ptrdiff_t(sources.column[i]) + from;
            std::memcpy(rows[above] + 3 * i + to, upper, 4 * sizeof(T));
            std::memcpy(rows[below] + 3 * i + to, (const char*)upper + src.step, 4 * sizeof(T));
        };
        const ptrdiff_t count = sources.count;
        for (ptrdiff_t i = 0; i < count; ++i) move(i, 0, left, 0);
        for (ptrdiff_t i = count - 1; i >= 0; --i) move(i, 2, right, margin - 1);
    }

    Pair<float> at(Side side, int i) const
    {
        return {loadAs<float>(left[side] + i), loadAs<float>(right[side] + margin + i)};
    }

private:
    static constexpr int margin = 8;
    using Row = T[3 * Sources::capacity + margin];
    alignas(32) Row left[2], right[2];
};

template<class T, int channels>
void resample(const Image<const T>& src, const Sources& sources, T* out)
{
    const Gathered<T, channels> pixels(src, sources);
    for (int i = 0, count = sources.count; i < count; i += 8)
        for (int part = 0; part < channels; ++part) {
            auto perElement = [&](const float* fractions) {
                const Floats perPixel = load(fractions + i);
                return channels == 1 ? perPixel : permuted(perPixel, (laneNumbers<int32_t> + 8 * part) / channels);
            };
            const int first = i * channels + 8 * part;
            const Floats fx = perElement(sources.fx), fy = perElement(sources.fy);
            const Pair<float> upper = pixels.at(above, first), lower = pixels.at(below, first);
            const Floats left = upper.low * ((1 - fx) * (1 - fy)) + lower.low * ((1 - fx) * fy);
            const Floats right = upper.high * (fx * (1 - fy)) + lower.high * (fx * fy);
            if constexpr (std::is_integral_v<T>) storePacked(out + first, truncated((left + right) + 0.5f));
            else store(out + first, left + right);
        }
}

// Without `flatten`, and with the lens behind a reference, colour floats take up to a sixth longer.
template<class T, int channels>
[[gnu::flatten]] void undistortRow(const Image<const T>& src, const Lens lens, const Tile& tile, ptrdiff_t y, T* out)
{
    const Terms row = lens.rows(float(y));
    for (ptrdiff_t x = 0; x < tile.width; x += Sources::capacity) {
        Sources sources;
        lens.findSources(tile, x, row, sources);
        if (!sources.inside) continue; // so an image of one row or column is never read

        T aside[Sources::capacity * channels];
        const bool whole = sources.inside == ~uint64_t(0);
        resample<T, channels>(src, sources, whole ? out + x * channels : aside);
        if (whole) continue;
        for (const int i : SetBits{sources.inside})
            std::memcpy(out + (x + i) * channels, aside + i * channels, channels * sizeof(T));
    }
}

// The buffer is never touched, but it chooses the grouping of the terms.
template<class T, int channels>
QorResult undistort(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, float fx, float fy,
                    float cx, float cy, float k1, float k2, uint8_t* buffer)
{
    const auto from = imageOf<channels>(src, srcStep, roi);
    const auto to = imageOf<channels>(dst, dstStep, roi);
    if (const QorResult fault = checkImages(from, to)) return fault;
    if (fx == 0 || fy == 0) return qorResultBadArgument;

    runQuietly([&] { // the terms of the lens are rounded as the caller rounds
        const bool likeMaps = buffer && std::is_same_v<T, float>;
        const Lens lens{.columns = {{k1, k2}, fx, cx, buffer != nullptr},
                        .rows = {{k1, k2}, fy, cy, likeMaps},
                        .twiceK2 = k2 + k2,
                        .lastColumn = float(roi.width - 1),
                        .lastRow = float(roi.height - 1),
                        .ownTermsFirst = likeMaps};
        // Rounded toward zero, no mix exceeds its largest pixel.
        runWith(controlWith(_MM_ROUND_TOWARD_ZERO), [&] {
            forEachTileRow(roi, lens.columns, [&](const Tile& tile, ptrdiff_t y) {
                undistortRow<T, channels>(from, lens, tile, y, to.row(y) + tile.left * channels);
            });
        });
    });
    return qorResultOk;
}

QorResult bufferSize(QoriRegionSize roi, int32_t* size)
{
    return answerBufferSize(roi, size, 24 * roundedUp(roi.width, 4) + 32);
}

} // namespace

ENTRY(qoriUndistortGetSize, bufferSize)
ENTRY(qoriUndistortRadial_8u_C1R, undistort<uint8_t, 1>)
ENTRY(qoriUndistortRadial_8u_C3R, undistort<uint8_t, 3>)
ENTRY(qoriUndistortRadial_16u_C1R, undistort<uint16_t, 1>)
ENTRY(qoriUndistortRadial_16u_C3R, undistort<uint16_t, 3>)
ENTRY(qoriUndistortRadial_32f_C1R, undistort<float, 1>)
ENTRY(qoriUndistortRadial_32f_C3R, undistort<float, 3>)

} // namespace qor::motion
