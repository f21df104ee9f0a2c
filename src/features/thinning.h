// Rows of derivatives are thinned to the pixels whose magnitude is a maximum across the edge. Three rows of magnitudes
// are kept, with zeros around them; once a row is measured, the one above it becomes bits: edges and weak pixels.
#pragma once

#include "features/hysteresis.h"
#include "filters/derivative/rows.h"
#include "frame/shuffles.h"

namespace qor::features {

using filters::derivative::squaredLength;

// ---- Magnitudes: of(dx, dy) gives a register of `Value`s; one is above a threshold t if it exceeds limit(t).

template<class D, class V>
struct WholeMagnitude
{
    using Derivative = D;
    using Value = V;

    // In a register: a single float the compiler may convert before it is cut, which raises an exception.
    static Value limit(float threshold)
    {
        constexpr float highest = sizeof(Value) == 2 ? UINT16_MAX : 0x1.FFFFFEp30f; // no magnitude exceeds it
        return Value(truncated(smaller(filled(threshold), highest))[0]);
    }
};

// Floats that are not negative compare like their bits.
template<class D>
struct FloatMagnitude
{
    using Derivative = D;
    using Value = int32_t;
    static Value limit(float threshold) { return std::bit_cast<Value>(magnitude(threshold)); }
    static Ints withoutNaN(Floats m) { return Ints(larger(m, 0.0f)); }
};

inline Register<uint16_t> unsignedMagnitudes(const int16_t* p) { return Register<uint16_t>(magnitude(load(p))); }

struct SumOf16s : WholeMagnitude<int16_t, uint16_t>
{
    static auto of(const int16_t* dx, const int16_t* dy)
    {
        return saturatedSum(unsignedMagnitudes(dx), unsignedMagnitudes(dy));
    }
};

struct SquareOf16s : WholeMagnitude<int16_t, int32_t>
{
    static Ints of(const int16_t* dx, const int16_t* dy)
    {
        auto bits = [](const int16_t* p) { return loadAs<uint32_t>((const uint16_t*)p); };
        const auto pairs = larger(Register<int16_t>(bits(dx) | bits(dy) << 16), -INT16_MAX); // two squares must fit
        return pairProducts(pairs, pairs);
    }
};

struct LengthOf16s : FloatMagnitude<int16_t>
{
    static Ints of(const int16_t* dx, const int16_t* dy)
    {
        return Ints(root(squaredLength(loadAs<float>(dx), loadAs<float>(dy))));
    }
};

struct SumOf32f : FloatMagnitude<float>
{
    static Ints of(const float* dx, const float* dy) { return withoutNaN(magnitude(load(dx)) + magnitude(load(dy))); }
};

struct SquareOf32f : FloatMagnitude<float>
{
    static Ints of(const float* dx, const float* dy) { return withoutNaN(squaredLength(load(dx), load(dy))); }
};

// ---- Sectors

// Where gradients point, as masks. Those that are neither vertical nor horizontal are diagonal.
template<class Value>
struct Sectors
{
    Mask<Value> vertical, horizontal, signsDiffer;
};

// The products are rounded: no ratio of integers gives the same verdicts.
inline Sectors<int32_t> sectorsOfSizes(Floats x, Floats y, Ints signsDiffer = Ints{})
{
    constexpr float tan22_5 = 0.41421357f, tan67_5 = 2.4142137f;
    return {x * tan67_5 < y, y < x * tan22_5, signsDiffer};
}

template<class Value, class Derivative>
Sectors<Value> sectorsAt(const Derivative* dx, const Derivative* dy)
{
    if constexpr (std::is_same_v<Derivative, float>) {
        const Floats x = load(dx), y = load(dy);
        return sectorsOfSizes(magnitude(x), magnitude(y), (Ints(x) ^ Ints(y)) < 0);
    } else if constexpr (sizeof(Value) == 4) {
        const Ints x = loadAs<int32_t>(dx), y = loadAs<int32_t>(dy);
        return sectorsOfSizes(toFloats(magnitude(x)), toFloats(magnitude(y)), (x ^ y) < 0);
    } else {
        auto sizes = [](const int16_t* p) { return interleavedInHalves(unsignedMagnitudes(p), Register<uint16_t>{}); };
        const auto x = sizes(dx), y = sizes(dy);
        const auto low = sectorsOfSizes(toFloats(Ints(x.low)), toFloats(Ints(y.low)));
        const auto high = sectorsOfSizes(toFloats(Ints(x.high)), toFloats(Ints(y.high)));
        return {packedInHalves<int16_t>(low.vertical, high.vertical),
                packedInHalves<int16_t>(low.horizontal, high.horizontal), (load(dx) ^ load(dy)) < 0};
    }
}

// ---- Thinning

template<class Magnitude>
class Thinning
{
public:
    using Derivative = typename Magnitude::Derivative;
    using Value = typename Magnitude::Value;

    // Candidates exceed `low`; those that exceed `high` are edges at once.
    struct Limits
    {
        Value low, high;
    };

    static constexpr Bytes bytes(ptrdiff_t width) { return valuesFor(width) * sizeof(Value) + 32; }

    Thinning(ptrdiff_t width, ptrdiff_t height, Limits limits, const EdgePlanes& planes, Workspace& memory)
        : width(width), height(height), limits(limits), planes(planes)
    {
        Value* values = memory.take<Value>(valuesFor(width), 32);
        std::fill_n(values, valuesFor(width), 0);
        for (int i = 0; i < 3; ++i) rows[i] = values + lanes + i * pitchFor(width);
    }

    // Takes the rows from the top. Each is read again when the next one comes.
    void add(ptrdiff_t y, const Derivative* dx, const Derivative* dy)
    {
        measure({dx, dy}, nextRow());
        if (y > 0) thin(y - 1, previous);
        previous = {dx, dy};
        if (y < height - 1) return;
        std::fill_n(nextRow(), width, 0);
        thin(y, previous);
    }

private:
    static constexpr int lanes = perRegister<Value>;
    static constexpr ptrdiff_t pitchFor(ptrdiff_t width) { return ptrdiff_t(roundedUp(width, wordBits)) + lanes; }
    static constexpr ptrdiff_t valuesFor(ptrdiff_t width) { return lanes + 3 * pitchFor(width); }

    struct Gradients
    {
        const Derivative *dx, *dy;
    };

    Value* nextRow()
    {
        rows = {rows[1], rows[2], rows[0]};
        return rows[2];
    }

    // Calls work(x, gradients from x on) for a word of pixels after the other. Zeros fill up the last one.
    template<class Work>
    void forWords(Gradients row, Work work) const
    {
        const ptrdiff_t whole = width - width % wordBits;
        for (ptrdiff_t x = 0; x < whole; x += wordBits) work(x, Gradients{row.dx + x, row.dy + x});
        if (whole == width) return;
        Derivative dx[wordBits] = {}, dy[wordBits] = {};
        std::copy(row.dx + whole, row.dx + width, dx);
        std::copy(row.dy + whole, row.dy + width, dy);
        work(whole, Gradients{dx, dy});
    }

    void measure(Gradients row, Value* out) const
    {
        forWords(row, [out](ptrdiff_t x, Gradients at) {
            for (int i = 0; i < wordBits; i += lanes) store(out + x + i, Magnitude::of(at.dx + i, at.dy + i));
        });
    }

    // Of two equal neighbours across an edge the left or upper one is a candidate; across a diagonal edge neither is.
    // Magnitudes below `low` need not be 0: they lose against every candidate anyway.
    static Mask<Value> candidates(const std::array<Value*, 3>& rows, ptrdiff_t x, const Sectors<Value>& sector,
                                  Value low)
    {
        auto neighbour = [&](const Value* otherRow, int way) { // the one before (way -1) or after the pixel
            const auto diagonal = choose(sector.signsDiffer, load(otherRow + x - way), load(otherRow + x + way));
            return choose(sector.vertical, load(otherRow + x),
                          choose(sector.horizontal, load(rows[1] + x + way), diagonal));
        };
        const auto m = load(rows[1] + x);
        const auto lessOneIfDiagonal = m + Register<Value>(~(sector.vertical | sector.horizontal));
        return (m > larger(neighbour(rows[0], -1), low)) & (lessOneIfDiagonal >= neighbour(rows[2], 1));
    }

    void thin(ptrdiff_t y, Gradients row) const
    {
        Word *edge = planes.edgeRow(y), *weak = planes.weakRow(y);
        forWords(row, [=, rows = rows, limits = limits](ptrdiff_t x, Gradients at) {
            auto largest = load(rows[1] + x);
            for (int i = lanes; i < wordBits; i += lanes) largest = larger(largest, load(rows[1] + x + i));
            if (all(largest <= limits.low)) return;

            Word kept = 0, faint = 0;
            for (int i = 0; i < wordBits; i += lanes) {
                kept |= bitsOf(candidates(rows, x + i, sectorsAt<Value>(at.dx + i, at.dy + i), limits.low)) << i;
                faint |= bitsOf(load(rows[1] + x + i) <= limits.high) << i;
            }
            edge[size_t(x) / wordBits] = kept & ~faint;
            weak[size_t(x) / wordBits] = kept & faint;
        });
    }

    const ptrdiff_t width, height;
    const Limits limits;
    const EdgePlanes planes;
    std::array<Value*, 3> rows; // the last ones that were measured, from the top
    Gradients previous = {};
};

} // namespace qor::features
