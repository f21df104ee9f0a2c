// The arithmetic of a layer going up, for each pixel type. Along a row, `addTerm` takes eight samples with a
// `RowWeight` each, and `divided` turns the sums into a row of `Value`s. `combine` weighs such rows, with a
// `ColumnWeight` each, into a destination row. The weights' sums come inverted, and multiplied by `unit`.
#pragma once

#include "frame/cache.h"
#include "frame/sums.h"
#include "pyramid/rows.h"
#include "pyramid/spread.h"

namespace qor::pyramid {

// 16-bit and float images are summed as floats.
template<class T, class Rounding>
struct FloatSums
{
    using Weights = Rounding;
    using Value = float;
    using RowWeight = float;
    using ColumnWeight = float;
    static constexpr float unit = 1;
    static constexpr bool needsFractions = false;

    static float rowWeight(Term term) { return Weights::weight(term); }
    static float columnWeight(Term term) { return Weights::weight(term); }

    static Floats addTerm(Floats sum, Floats weights, Floats samples, Floats)
    {
        const Floats more = fma(weights, samples, sum);
        if constexpr (std::is_same_v<T, float>) return weights != 0 ? more : sum; // an infinity stays within its reach
        else return more;
    }
    static Floats divided(Floats sum, Floats inverse) { return sum * inverse; }

    template<class Rows, class Taps>
    static void combine(Rows rows, Taps weights, auto count, float inverse, T* out, ptrdiff_t n, const Output& output)
    {
        auto value = [=](auto at) { return addFused(0.0f, 0, count(), weights, Samples{at, rows}) * inverse; };
        if constexpr (std::is_same_v<T, float>) output.compute(out, 0, n, value);
        else
            computeRow(out, 0, n, [=](SixteenFrom at) {
                return halfByHalf(value(at), [](Floats v) { return truncated(smaller(v, UINT16_MAX)); });
            });
    }
};

// 8-bit images are summed as integers, each term made whole by itself. Between the passes they count 128ths.
template<int channels, bool hasFractions>
struct ByteSums
{
    using Weights = BySlope;
    using Value = uint32_t;     // sums wrap
    using RowWeight = uint32_t; // the tap in its upper half, the previous one in its lower half
    using ColumnWeight = Term;
    using Sums = Register<uint32_t>;
    static constexpr float unit = 32768;
    static constexpr bool needsFractions = hasFractions;

    static uint32_t rowWeight(Term term) { return uint32_t(int(term.tap)) << 16 | uint16_t(int(term.previous)); }
    static Term columnWeight(Term term) { return term; }

    static Floats product(Floats tap, Floats previous, Floats fraction, Floats sample)
    {
        if constexpr (channels == 1) return fma(fraction, fma(previous, sample, -(tap * sample)), tap * sample);
        else return fma(fraction, previous - tap, tap) * sample;
    }

    // A term with a fraction gets a half before it is truncated. The float just below a half must not: the sum would
    // round up to 1.
    static Sums addTerm(Sums sum, Sums weights, Floats samples, Floats fractions)
    {
        const Floats tap = toFloats(Ints(weights) >> 16), previous = toFloats(Ints(weights << 16) >> 16);
        if constexpr (!hasFractions) return sum + Sums(truncated(tap * samples));
        const Floats term = product(tap, previous, fractions, samples);
        const Mask<float> getsHalf = (fractions != 0) & (term != 0.49999997f);
        return sum + Sums(truncated(term + Floats(getsHalf & Ints(filled(0.5f)))));
    }

    // Divides by the weights' sum, and drops some bits of the result with rounding.
    template<int bits>
    static Ints dividedDropping(Sums sum, Floats inverse)
    {
        return truncated(fma(toFloats(Ints(sum)), inverse, filled(float(1 << (bits - 1))))) >> bits;
    }
    static Sums divided(Sums sum, Floats inverse) { return Sums(dividedDropping<8>(sum, inverse)); }

    template<class Rows, class Terms>
    static void combine(Rows rows, Terms terms, auto count, float inverse, uint8_t* out, ptrdiff_t n, const Output&)
    {
        auto weighed = [](Term term, Sums samples) {
            if (!hasFractions || term.fraction == 0) return samples * uint32_t(int(term.tap));
            const Floats values = toFloats(Ints(samples));
            return Sums(truncated(product(filled(term.tap), filled(term.previous), filled(term.fraction), values)));
        };
        computeRow(out, 0, n, [=](SixteenFrom at) {
            Pair<uint32_t> sum{};
            for (ptrdiff_t i = 0; i < count(); ++i) {
                sum.low += weighed(terms[i], load(rows(i) + at.x));
                sum.high += weighed(terms[i], load(rows(i) + at.x + 8));
            }
            return halfByHalf(sum, [&](Sums v) { return dividedDropping<22>(v, filled(inverse)); });
        });
    }
};

} // namespace qor::pyramid
