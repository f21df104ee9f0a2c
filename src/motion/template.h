// The window around a feature in the first image, its derivatives, and the sums over them that a step of the tracker
// needs. The window in the second image is never stored: it is mixed, subtracted and summed in one pass. Sums go down
// strips of a register's width; lanes that do not count are cleared at the end of a strip, whatever they hold by then.
#pragma once

#include "motion/subpixel.h"

namespace qor::motion {

// Samples of a window: the columns from `left` up to `right` in the rows from `top` up to `bottom`.
struct WindowPart
{
    ptrdiff_t left, top, right, bottom;

    bool operator==(const WindowPart&) const = default;
    bool isEmpty() const { return right <= left || bottom <= top; }
    friend WindowPart operator&(const WindowPart& a, const WindowPart& b)
    {
        return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
                std::min(a.bottom, b.bottom)};
    }
};

// A square window at its place in an image.
template<class Pixel>
struct Placed
{
    Image<const Pixel> image;
    WindowAxis columns, rows;

    Placed(const Image<const Pixel>& image, QoriPos32f centre, ptrdiff_t n)
        : image(image), columns(centre.x, n, image.width), rows(centre.y, n, image.height)
    {
    }
    WindowPart inside() const { return {columns.from, rows.from, columns.to, rows.to}; }
};

// Pixels of 16 bits and floats are tracked in floats.
struct InFloats
{
    using Sample = float;
    static constexpr double perUnit = 1;

    static FloatMix mixAt(float fx, float fy) { return {fx, fy}; }
    static Floats samplesOf(Floats v) { return v; }

    // Sums of products, lane by lane.
    struct LaneSums
    {
        Floats sums = {};

        void add(Floats a, Floats b) { sums += a * b; }
        Doubles of(Ints counted) const
        {
            const Pair<double> lanes = widened<double>(Floats(Ints(sums) & counted));
            return lanes.low + lanes.high;
        }
    };
};

// Bytes are tracked in integers with seven bits behind the point, and every sum is exact.
struct InIntegers
{
    using Sample = int32_t;
    static constexpr int fractionBits = 7;
    static constexpr double perUnit = 1 << fractionBits;

    static FixedMix mixAt(float fx, float fy) { return {fx, fy, -fractionBits}; }
    static Ints samplesOf(Floats v) { return rounded(v); }

    // A product takes 31 bits. The sum of their upper halves tells how often the sum of the whole products has wrapped,
    // for up to 32,768 of them: no state is large enough for so tall a window.
    struct LaneSums
    {
        Register<uint32_t> wrapping = {};
        Ints upperHalves = {};

        void add(Ints a, Ints b)
        {
            wrapping += Register<uint32_t>(a * b);
            upperHalves += a * b >> 16;
        }
        Doubles of(Ints counted) const
        {
            const Ints lowerHalves = Ints(wrapping - (Register<uint32_t>(upperHalves) << 16));
            const Pair<double> upper = widened<double>(upperHalves & counted);
            const Pair<double> lower = widened<double>(lowerHalves & counted);
            return (upper.low + upper.high) * 65536 + (lower.low + lower.high);
        }
    };
};

template<class Pixel>
class Template
{
    using Numbers = std::conditional_t<std::is_same_v<Pixel, uint8_t>, InIntegers, InFloats>;
    using Sample = typename Numbers::Sample;
    using LaneSums = typename Numbers::LaneSums;

public:
    // Three windows of n x n samples; the first has a frame of one sample for the derivatives. A strip may reach seven
    // samples beyond either end of a row: they exist, and never hold anything but numbers that cannot overflow.
    Template(void* memory, ptrdiff_t n) : n(n), pitch(ptrdiff_t(roundedUp(n, 8)) + 8)
    {
        const ptrdiff_t count = 8 + (3 * n + 2) * pitch;
        Sample* first = Workspace(memory).take<Sample>(count, 32);
        std::fill_n(first, count, 0);
        samples = first + 8 + pitch;
        dx = samples + (n + 1) * pitch;
        dy = dx + n * pitch;
    }

    // Returns the samples that have all their neighbours in the image. Margins are mixed evenly, lest the edge make up
    // a derivative. Only bytes on a large level take the margins of the exported windows: their bits are promised.
    WindowPart cut(const Image<const Pixel>& image, QoriPos32f centre, bool isLarge) const
    {
        const Placed<Pixel> framed(image, centre, n + 2);
        const Image<Sample> window{samples - pitch - 1, pitch * ptrdiff_t(sizeof(Sample)), n + 2, n + 2};
        auto mix = Numbers::mixAt(framed.columns.fraction, framed.rows.fraction);
        if (std::is_integral_v<Sample> && isLarge) cutWindow(image, window, framed.columns, framed.rows, mix);
        else cutWindow(image, window, framed.columns, framed.rows, Evenly<decltype(mix)>{mix});
        derive();
        const WindowPart inside = framed.inside();
        return WindowPart{inside.left - 1, inside.top - 1, inside.right - 1, inside.bottom - 1}
               & WindowPart{0, 0, n, n};
    }

    // The sums of dx dx, dx dy and dy dy.
    std::array<double, 3> structure(const WindowPart& area) const
    {
        return sumStrips<3>(area, 8, area.right, [&](ptrdiff_t x, LaneSums* sums) {
            for (ptrdiff_t y = area.top; y < area.bottom; ++y) {
                const auto gx = load(dx + y * pitch + x), gy = load(dy + y * pitch + x);
                sums[0].add(gx, gx);
                sums[1].add(gx, gy);
                sums[2].add(gy, gy);
            }
        });
    }

    // The sums of dx and of dy times the difference from another window.
    std::array<double, 2> mismatch(const Placed<Pixel>& other, const WindowPart& area) const
    {
        return sumDifferences<2>(other, area, [&](ptrdiff_t i, auto difference, LaneSums* sums) {
            sums[0].add(load(dx + i), difference);
            sums[1].add(load(dy + i), difference);
        });
    }

    // The root of the mean squared difference, without the last column and row of the area. NaN gives 0.
    float error(const Placed<Pixel>& other, WindowPart area) const
    {
        --area.right, --area.bottom;
        if (area.isEmpty()) return 0;
        const auto squares = sumDifferences<1>(
            other, area, [](ptrdiff_t, auto difference, LaneSums* sums) { sums[0].add(difference, difference); });
        const double count = double((area.right - area.left) * (area.bottom - area.top));
        return squares[0] > 0 ? float(root(squares[0] / count) / Numbers::perUnit) : 0;
    }

private:
    // The Scharr derivatives for a step of one pixel. Of integer samples the floats are exact, and rounded once.
    void derive() const
    {
        struct Row
        {
            Floats slope, smooth;
        };
        auto smoothed = [](Floats a, Floats b, Floats c) { return fma(a + c, filled(3.f / 32), b * (10.f / 32)); };
        auto rowAt = [&](const Sample* p) {
            const Floats left = loadAs<float>(p - 1), right = loadAs<float>(p + 1);
            return Row{right - left, smoothed(left, loadAs<float>(p), right)};
        };
        for (ptrdiff_t x = 0; x < n; x += 8) {
            Row above = rowAt(samples + x - pitch), middle = rowAt(samples + x);
            for (ptrdiff_t i = x; i < n * pitch; i += pitch) {
                const Row below = rowAt(samples + i + pitch);
                store(dx + i, Numbers::samplesOf(smoothed(above.slope, middle.slope, below.slope)));
                store(dy + i, Numbers::samplesOf(below.smooth - above.smooth));
                above = middle;
                middle = below;
            }
        }
    }

    // The totals of sumStrip(x, sums) over strips of so many columns. None starts beyond `lastStart`.
    template<int count, class SumStrip>
    static std::array<double, count> sumStrips(const WindowPart& area, ptrdiff_t columns, ptrdiff_t lastStart,
                                               const SumStrip& sumStrip)
    {
        Doubles lanes[count] = {};
        for (ptrdiff_t next = area.left; next < area.right; next += columns) {
            const ptrdiff_t x = std::min(next, lastStart);
            const Ints counted =
                firstLanes<int32_t>(std::min(area.right - x, columns)) & ~firstLanes<int32_t>(next - x);
            LaneSums sums[count];
            sumStrip(x, sums);
            for (int i = 0; i < count; ++i) lanes[i] += sums[i].of(counted);
        }
        std::array<double, count> totals;
        for (int i = 0; i < count; ++i) {
            const auto each = elements(lanes[i]);
            totals[i] = (each[0] + each[1]) + (each[2] + each[3]);
        }
        return totals;
    }

    // Runs add(i, difference, sums) for each row of each strip, which begins at sample i. A strip that would leave the
    // image's row moves left.
    template<int count, class Add>
    std::array<double, count> sumDifferences(const Placed<Pixel>& other, const WindowPart& area, const Add& add) const
    {
        const auto mix = Numbers::mixAt(other.columns.fraction, other.rows.fraction);
        const ptrdiff_t origin = other.columns.origin, rows = area.bottom - area.top, width = other.image.width;
        const Image<const Pixel> pixels = other.image.part(0, other.rows.origin + area.top, width, rows + 1);
        std::array<double, count> totals = {};
        withPiece(width - 1, [&](auto columns) {
            totals = sumStrips<count>(area, columns, width - 1 - columns - origin, [&](ptrdiff_t x, LaneSums* sums) {
                walkDown<decltype(columns)::value>(pixels, origin + x, rows, mix, [&](ptrdiff_t y, auto mixed) {
                    const ptrdiff_t i = (area.top + y) * pitch + x;
                    add(i, load(samples + i) - mixed, sums);
                });
            });
        });
        return totals;
    }

    ptrdiff_t n, pitch;
    Sample *samples, *dx, *dy;
};

} // namespace qor::motion
