// How a layer going up spreads the samples of an axis. Sample t lands at rate * t, and reaches the positions within the
// kernel's radius; where it lands between two positions, the kernel is read between two taps. Seen from a position, the
// samples that reach it are consecutive. Its value is their weighted sum, divided by the sum of the weights.
#pragma once

#include "pyramid/layer.h"

#include <cfloat>

namespace qor::pyramid {

// The weight of a sample at a position lies a fraction of the way from a tap to the previous one.
struct Term
{
    float tap, previous, fraction;
};

// The forms with 32-bit sizes and the one with 64-bit sizes round the same weights in different ways.
struct BySlope
{
    static float weight(Term t) { return -fma(t.fraction, t.tap - t.previous, -t.tap); }
    static float add(float sum, Term t) { return fma(-t.fraction, t.tap - t.previous, sum + t.tap); }
};
struct ByShares
{
    static float weight(Term t) { return fma(t.fraction, t.previous, (1 - t.fraction) * t.tap); }
    static float add(float sum, Term t) { return fma(1 - t.fraction, t.tap, fma(t.fraction, t.previous, sum)); }
};

// The samples that reach a position.
struct Reach
{
    ptrdiff_t first, count;
    float weightSum;

    // What divides by the sum of the weights and multiplies by a unit. Where nothing reaches, all is 0.
    float inverse(float unit) const { return magnitude(weightSum) > FLT_MIN ? unit / weightSum : weightSum; }
};

// At a whole rate all fractions are 0.
inline bool isWhole(float rate) { return std::floor(rate) == rate; }

// The samples that reach a position land within k - 1 of each other, and rounding moves them by less than a half.
inline ptrdiff_t mostTerms(const Layer& layer) { return ptrdiff_t(std::ceil((layer.kernelSize - 0.5) / layer.rate)); }

// Walks along an axis.
class Spread
{
public:
    explicit Spread(const Layer& layer)
        : taps(layer.taps), rate(layer.rate), radius(layer.radius()), terms(mostTerms(layer)), first(-radius)
    {
    }

    struct Landing
    {
        ptrdiff_t position;
        float fraction; // may be slightly below 0
    };

    Landing landing(ptrdiff_t t) const
    {
        if (isWhole(rate)) return {t * ptrdiff_t(rate), 0};
        const ptrdiff_t position = ptrdiff_t(std::floor(fma(rate, float(t), 100.0f))) - 100; // as that sum rounds
        return {position, fma(float(t), rate, -float(position))};
    }

    // Calls use(i, term) for sample `first + i` of those that reach a position. Positions must not go back.
    template<class Weights, class Use>
    Reach reach(ptrdiff_t position, const Use& use)
    {
        while (landing(first).position + radius < position) ++first;
        Reach reach{first, 0, 0};
        for (; reach.count < terms; ++reach.count) {
            const Landing sample = landing(first + reach.count);
            const ptrdiff_t tap = position - sample.position + radius;
            if (tap < (sample.fraction == 0 ? 0 : 1)) break;
            const Term term{taps[tap], tap > 0 ? taps[tap - 1] : 0, sample.fraction};
            reach.weightSum = Weights::add(reach.weightSum, term);
            use(reach.count, term);
        }
        return reach;
    }

private:
    const float* taps;
    float rate;
    ptrdiff_t radius, terms;
    ptrdiff_t first; // the first sample that reached the last position
};

} // namespace qor::pyramid
