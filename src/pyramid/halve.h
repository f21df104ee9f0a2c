// The shortcut down for 8-bit images at rate 2, with at most five taps that are whole sixteenths, like 1 4 6 4 1 and
// 1 2 1. Then no pass drops a bit, and the sum over a window fits a word. Rows are read where they lie: in one loop two
// source rows enter the partial sums of each column, and a destination row leaves them.
#pragma once

#include "pyramid/rows.h"

#include <numeric>
#include <span>

namespace qor::pyramid {

template<int channels>
class Halving
{
    using Sums = Register<uint16_t>;

    // A register holds a block of destination pixels; with three channels, two in each half.
    static constexpr int perBlock = channels == 1 ? 16 : 4;
    // The source pixels that a block reads, from the one under its first pixel on.
    static constexpr int reach = channels == 1 ? 34 : 12;
    // The pixels at both ends of a row that no block can take.
    static constexpr int mostAtEnds = 5;

public:
    // Gives the pixels of the general way, provided that this rounds to nearest or not at all.
    static bool serves(const Image<const uint8_t>& src, const Layer& layer)
    {
        if (layer.kernelSize > 5 || src.width < reach + 2) return false;
        if (!roundsOnce(layer) && _MM_GET_ROUNDING_MODE() != _MM_ROUND_NEAREST) return false;
        const std::span taps(layer.words, layer.kernelSize);
        return std::all_of(taps.begin(), taps.end(), [](int tap) { return tap >= 0 && tap % sixteenth == 0; })
               && std::accumulate(taps.begin(), taps.end(), 0) == 16 * sixteenth;
    }

    // The buffer need not be longer than a source row of floats.
    static void run(const Image<const uint8_t>& src, const Image<uint8_t>& dst, const Layer& layer, void* buffer)
    {
        const ptrdiff_t lastBlock = (src.width - reach) / 2, blocks = (lastBlock + perBlock - 2) / perBlock + 1;
        Workspace memory(buffer);
        Partial<Sums>* const inside = memory.take<Partial<Sums>>(blocks);
        uint8_t* const unwanted = memory.take<uint8_t>(dst.values());

        std::fill_n(inside, blocks, Partial<Sums>{});
        EndPixel ends[mostAtEnds] = {};
        int endCount = 0;
        auto addEnd = [&](ptrdiff_t x) {
            EndPixel& pixel = ends[endCount++];
            pixel.place = x * channels;
            for (int i = 0; i < 5; ++i) pixel.sources[i] = mirrored(2 * x + i - 2, src.width) * channels;
        };
        addEnd(0);
        for (ptrdiff_t x = lastBlock + perBlock; x < dst.width; ++x) addEnd(x);

        const Halving taps(layer);
        for (ptrdiff_t y = -2; y < dst.height; ++y) { // two steps fill the partial sums
            const uint8_t* odd = src.row(mirrored(2 * y + 1, src.height));
            const uint8_t* even = src.row(mirrored(2 * y + 2, src.height));
            uint8_t* out = y < 0 ? unwanted : dst.row(y);
            taps.stepInside(odd, even, 2 * src.step, out, inside, lastBlock);
            for (int i = 0; i < endCount; ++i) taps.stepPixel(odd, even, out, ends[i]);
        }
    }

private:
    static constexpr int sixteenth = 512;

    // What the rows so far have added to the next destination row, and to the one after it.
    template<class V>
    struct Partial
    {
        V next, afterNext;
    };

    // A pixel that no block takes, and where it reads the row.
    struct EndPixel
    {
        ptrdiff_t place, sources[5];
        Partial<uint16_t> partial[channels];
    };

    uint16_t centre, inner, outer, rounding;

    static bool roundsOnce(const Layer& layer) { return channels == 1 && layer.kernelSize == 5; }

    // Rounding to eighths and then to pixels adds 1/16 and 1/2. Ties of the first step cannot show after the second.
    explicit Halving(const Layer& layer)
        : centre(layer.words[layer.radius()] / sixteenth), inner(layer.words[layer.radius() + 1] / sixteenth),
          outer(layer.words[layer.radius() + 2] / sixteenth), rounding(roundsOnce(layer) ? 192 : 16 + 128)
    {
    }

    // Takes the next two filtered rows in, and gives 256 times a pixel.
    template<class V>
    V step(Partial<V>& partial, V odd, V even) const
    {
        const V fromOdd = odd * inner, fromEven = even * outer, sum = partial.next + fromOdd + fromEven;
        partial = {V(partial.afterNext + fromOdd + even * centre), V(fromEven + rounding)};
        return sum;
    }

    void stepPixel(const uint8_t* odd, const uint8_t* even, uint8_t* out, EndPixel& pixel) const
    {
        auto filtered = [&](const uint8_t* row) {
            auto at = [&](int i) { return row[pixel.sources[i]]; };
            return uint16_t(centre * at(2) + inner * (at(1) + at(3)) + outer * (at(0) + at(4)));
        };
        for (int c = 0; c < channels; ++c)
            out[pixel.place + c] = step(pixel.partial[c], filtered(odd + c), filtered(even + c)) >> 8;
    }

    // The values of every second pixel of a block, each beside that of the next pixel.
    static Register<uint8_t> neighbours(const uint8_t* from)
    {
        if constexpr (channels == 1) return load(from);
        constexpr auto places = placesOf([](int byte) { return byte % 16 / 6 * 6 + byte % 16 % 6 / 2 + byte % 2 * 3; });
        return shuffledInHalves(loadHalves(from, from + 12), places);
    }

    // With three channels, two bytes of the next pixel are written too.
    static void storeBlock(uint8_t* to, Sums sums)
    {
        if constexpr (channels == 1) return storePacked(to, Register<int16_t>(sums >> 8));
        constexpr auto highBytes = placesOf([](int byte) { return byte % 8 * 2 + 1; });
        const auto pixels = Register<uint64_t>(shuffledInHalves(sums, highBytes));
        const uint64_t low = pixels[0], high = pixels[2];
        std::memcpy(to, &low, sizeof low);
        std::memcpy(to + 6, &high, sizeof high);
    }

    // The blocks from pixel 1 on. The last one overlaps the one before it, but has partial sums of its own.
    void stepInside(const uint8_t* odd, const uint8_t* even, ptrdiff_t toNextRows, uint8_t* out, Partial<Sums>* partial,
                    ptrdiff_t lastBlock) const
    {
        auto twoTaps = [](int first, int second) { return Register<int8_t>(filled(uint16_t(first | second << 8))); };
        const auto left = twoTaps(outer, inner), middle = twoTaps(centre, inner), right = twoTaps(outer, 0);
        auto filtered = [&](const uint8_t* from) {
            prefetch(from, toNextRows);
            return Sums(pairProducts(neighbours(from - 2 * channels), left) + pairProducts(neighbours(from), middle)
                        + pairProducts(neighbours(from + 2 * channels), right));
        };
        auto block = [&](ptrdiff_t x) {
            const ptrdiff_t i = x * channels;
            storeBlock(out + i, step(*partial++, filtered(odd + 2 * i), filtered(even + 2 * i)));
        };
        for (ptrdiff_t x = 1; x < lastBlock; x += perBlock) block(x);
        block(lastBlock);
    }
};

} // namespace qor::pyramid
