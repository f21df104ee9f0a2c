// The direction of a corner is that of the first moment of its circle, on which point k of n stands for the angle
// 2 pi k / n. Corners are few and far apart: their circles are collected side by side, each in a lane, and the moments
// and angles of a whole batch are formed at once.
#pragma once

#include "features/fast/spec.h"
#include "frame/image.h"
#include "frame/marks.h"
#include "frame/shuffles.h"

#include <numbers>

namespace qor::features::fast {

constexpr float pi = std::numbers::pi_v<float>;

// The angles of points (x, y) from 0 to 2 pi, within 5.1e-7; 0 at the origin.
inline Floats anglesOf(Floats x, Floats y)
{
    // atan(q) = q + q^3 P(q^2) from 0 to 1; the highest power of P comes first.
    constexpr float coefficients[] = {0.00282363896f, -0.0159569028f, 0.0425049886f, -0.0748900920f,
                                      0.106347933f,   -0.142027363f,  0.199926957f,  -0.333331018f};
    const Floats width = magnitude(x), height = magnitude(y);
    const Floats q = smaller(width, height) / larger(larger(width, height), std::numeric_limits<float>::min());
    const Floats square = q * q;
    Floats p = {};
    for (const float coefficient : coefficients) p = fma(p, square, filled(coefficient));

    const Floats inOctant = fma(q * square, p, q);
    const Floats inQuadrant = height > width ? pi / 2 - inOctant : inOctant;
    const Floats inHalf = x < 0 ? pi - inQuadrant : inQuadrant;
    return y < 0 ? 2 * pi - inHalf : inHalf;
}

// Adds the bins of their directions to corners in a map. The last ones get theirs by `finish`.
class Directions
{
public:
    Directions(const Spec& spec, ptrdiff_t srcStep)
        : length(circleOf(spec.circleRadius).length), isNineOfSixteen(length == 16 && spec.arcLength == 9),
          binScale(spec.binScale)
    {
        if (!spec.has(qoriFastNOrientation)) return; // no corner will be added
        const Circle& circle = circleOf(spec.circleRadius);
        for (int k = 0; k < length; ++k) offsets[k] = circle.offset(k, srcStep);
        if (isNineOfSixteen) return;
        for (int k = 0; k < length; ++k) {
            const double angle = float(k) * (2 * pi / float(length));
            cosines[k] = std::cos(angle);
            sines[k] = std::sin(angle);
        }
    }

    void add(const uint8_t* centre, uint8_t* inMap)
    {
        centres[waiting] = centre;
        places[waiting] = inMap;
        if (++waiting == batch) finish();
    }

    void finish()
    {
        const int corners = std::exchange(waiting, 0);
        for (int i = corners; i < roundedUp(corners, lanes); ++i) centres[i] = centres[0]; // for idle lanes

        // All are collected first: bytes that were just stored one by one are slow to load together.
        Surroundings collected[batch / lanes];
        for (int first = 0; first < corners; first += lanes) collect(centres + first, collected[first / lanes]);
        int32_t bins[batch];
        for (int first = 0; first < corners; first += lanes) {
            const Surroundings& eight = collected[first / lanes];
            const Moments moments = isNineOfSixteen ? momentsOfNineOfSixteen(eight) : momentsOfAny(eight);
            store(bins + first, binsOf(moments) & binBits);
        }
        for (int i = 0; i < corners; ++i) *places[i] |= uint8_t(bins[i]);
    }

private:
    static constexpr int lanes = perRegister<float>, batch = 8 * lanes;

    // The centre and the circle of a corner in each lane.
    struct Surroundings
    {
        uint8_t centres[lanes], points[Circle::longest][lanes];

        Ints point(int k) const { return loadAs<int32_t>(points[k]); }
    };
    struct Moments
    {
        Floats left, down; // the sums with sines and with cosines
    };

    // At the very end of a bin the last bit of the angle decides. Only the usual setting leaves it open.
    Ints binsOf(const Moments& moments) const
    {
        const Floats place = anglesOf(moments.left, moments.down) * binScale;
        Ints bins = truncated(place);
        if (isNineOfSixteen) return bins;
        for (const int i : SetBits{bitsOf(magnitude(place - toFloats(bins) - 0.5f) > 0.4999f)}) {
            float angle = float(std::atan2(double(moments.down[i]), double(moments.left[i])));
            if (angle < 0) angle = float(angle + 2 * std::numbers::pi);
            bins[i] = int32_t(angle * binScale);
        }
        return bins;
    }

    void collect(const uint8_t* const* where, Surroundings& pixels) const
    {
        auto pick = [centre = held<lanes>(where)](ptrdiff_t offset, uint8_t* to) {
            for (int i = 0; i < lanes; ++i) {
                oneByOne();
                to[i] = centre[i][offset];
            }
        };
        pick(0, pixels.centres);
        for (int k = 0, n = length; k < n; ++k) pick(offsets[k], pixels.points[k]);
    }

    // Where a circle is even, what is left of the roundings decides the bin: each product is rounded to a float.
    Moments momentsOfAny(const Surroundings& pixels) const
    {
        const Ints centres = loadAs<int32_t>(pixels.centres);
        Moments sums{Floats{}, Floats{}};
        for (int k = 0; k < length; ++k) {
            const Pair<double> contrasts = widened<double>(pixels.point(k) - centres);
            sums.left += toFloats(contrasts.low * sines[k], contrasts.high * sines[k]);
            sums.down += toFloats(contrasts.low * cosines[k], contrasts.high * cosines[k]);
        }
        return sums;
    }

    // The usual setting has sums of its own. Points of equal weight are joined exactly, so an even circle has no
    // moment at all; it then points left.
    static Moments momentsOfNineOfSixteen(const Surroundings& pixels)
    {
        Floats d[8]; // each point of the left half less its opposite
        for (int k = 0; k < 8; ++k) d[k] = toFloats(pixels.point(k) - pixels.point(k + 8));
        const Floats c1 = filled(0.9238795f), c2 = filled(0.70710677f), c3 = filled(0.38268343f); // cos(k pi / 8)
        return {.left = fma(c3, d[1] + d[7], fma(c1, d[3] + d[5], fma(c2, d[2] + d[6], d[4]))) + 1e-6f,
                .down = fma(c3, d[3] - d[5], fma(c2, d[2] - d[6], fma(c1, d[1] - d[7], d[0])))};
    }

    const int length;
    const bool isNineOfSixteen;
    const float binScale;
    ptrdiff_t offsets[Circle::longest];
    double cosines[Circle::longest], sines[Circle::longest];

    int waiting = 0;
    const uint8_t* centres[batch];
    uint8_t* places[batch];
};

} // namespace qor::features::fast
