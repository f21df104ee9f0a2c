// The eigenvalues of a structure tensor, and its eigenvectors: two last steps. The order of their roundings counts.
#pragma once

#include "features/tensor/sweep.h"
#include "frame/cache.h"

namespace qor::features::tensor {

// Each step writes `channels` floats for the n pixels of a stretch. Its eigenvalues are multiplied by `scale`.
struct SmallerEigenvalue
{
    static constexpr int channels = 1;

    static void write(const Output& output, float* out, ptrdiff_t n, const auto& tensor, float scale, float /*xSign*/)
    {
        output.compute(out, 0, n, [=, half = scale * 0.5f](auto at) {
            const auto t = tensor(at);
            const auto difference = t.xx - t.yy;
            return half * (t.trace() - root(fma(difference, difference, 4 * (t.xy * t.xy))));
        });
    }
};

// The larger eigenvalue, the smaller one, and a unit vector for each, whose x is multiplied by `xSign`.
class Eigenvectors
{
public:
    static constexpr int channels = 6;

    static void write(const Output& output, float* out, ptrdiff_t n, const auto& tensor, float scale, float xSign)
    {
        auto valuesAt = [=](ptrdiff_t x) {
            return values(tensor([x](const float* p) { return load(p + x); }), scale, xSign);
        };
        auto writeFew = [&](ptrdiff_t from, ptrdiff_t to) {
            if (from < to)
                std::memcpy(out + from * channels, records(valuesAt(from)).data(), (to - from) * recordBytes);
        };

        // Stores that bypass the caches begin at the first record that lies at a multiple of 32 bytes.
        const bool streamed = output.isStreamed() && uintptr_t(out) % 8 == 0;
        const ptrdiff_t first = streamed ? std::min<ptrdiff_t>(uintptr_t(out) / 8 % 4, n) : 0;
        const ptrdiff_t last = n - (n - first) % lanes;
        writeFew(0, first);
        for (ptrdiff_t x = first; x < last; x += batch * lanes) {
            // Values first and vectors then: one chain of roots and quotients a pixel takes up to a third longer.
            Values found[batch];
            const ptrdiff_t count = std::min(batch, (last - x) / lanes);
            for (ptrdiff_t i = 0; i < count; ++i) found[i] = valuesAt(x + i * lanes);
            writeRecords(found, count, out + x * channels, streamed);
        }
        writeFew(last, n);
    }

private:
    static constexpr ptrdiff_t lanes = perRegister<float>, batch = 8, recordBytes = channels * sizeof(float);
    using Records = std::array<Floats, channels>;

    // The vector of eigenvalue i points along (x, y[i]).
    struct Values
    {
        Floats lambda[2], x, y[2];
        Mask<float> isWeak, isDiagonal, xxIsLarger;
    };

    static Values values(const Tensor<Floats>& t, float scale, float xSign)
    {
        const Floats s = filled(scale), a = s * t.xx, b = s * t.yy, c = s * t.xy;
        const Floats negligible = 0.001f * larger(a, b);
        const Floats trace = fma(s, t.xx, b), difference = fma(s, t.xx, -b);
        const Floats spread = root(fma(difference, difference, 4 * (c * c)));
        const Floats first = 0.5f * (trace + spread), second = 0.5f * (trace - spread);
        return {.lambda = {first, second},
                .x = xSign * c,
                .y = {fma(-s, t.xx, first), fma(-s, t.xx, second)},
                .isWeak = (negligible > smaller(a, b)) | (negligible > fma(a, b, -(c * c))),
                .isDiagonal = negligible > magnitude(c),
                .xxIsLarger = a > b};
    }

    static Records records(const Values& v)
    {
        const Floats zero{}, one = filled(1.0f);
        const Floats axis[2] = {choose(v.xxIsLarger, one, zero), choose(v.xxIsLarger, zero, one)};
        Records planes{v.lambda[0], v.lambda[1]};
        for (int i = 0; i < 2; ++i) {
            const Floats toUnit = 1 / larger(0x1p-23f, root(fma(v.y[i], v.y[i], v.x * v.x)));
            planes[2 + 2 * i] = choose(v.isDiagonal, axis[i], toUnit * v.x);
            planes[3 + 2 * i] = choose(v.isDiagonal, axis[1 - i], toUnit * v.y[i]);
        }
        for (Floats& plane : planes) plane = Floats(Ints(plane) & ~v.isWeak);
        return interleaved(planes);
    }

    // Six planes of eight pixels become eight records: pairs of floats, then pairs of these, then halves.
    static Records interleaved(const Records& planes)
    {
        Pair<float> pairs[3];
        for (int i = 0; i < 3; ++i) pairs[i] = interleavedInHalves(planes[2 * i], planes[2 * i + 1]);
        Doubles quads[6];
        auto weave = [](Floats first, Floats second, Floats third, Doubles* out) {
            const auto p = Doubles(first), q = Doubles(second), r = Doubles(third);
            out[0] = interleavedInHalves(p, q).low;
            out[1] = laneNumbers<int64_t> % 2 ? p : r;
            out[2] = interleavedInHalves(q, r).high;
        };
        weave(pairs[0].low, pairs[1].low, pairs[2].low, quads);
        weave(pairs[0].high, pairs[1].high, pairs[2].high, quads + 3);
        Records records;
        for (int i = 0; i < 3; ++i) {
            records[i] = Floats(halves<0, 2>(quads[2 * i], quads[2 * i + 1]));
            records[i + 3] = Floats(halves<1, 3>(quads[2 * i], quads[2 * i + 1]));
        }
        return records;
    }

    static void writeRecords(const Values* found, ptrdiff_t count, float* out, bool streamed)
    {
        for (ptrdiff_t i = 0; i < count; ++i)
            for (const Floats part : records(found[i])) {
                streamed ? stream(out, part) : store(out, part);
                out += lanes;
            }
    }
};

} // namespace qor::features::tensor
