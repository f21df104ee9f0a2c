// Edges grow into the weak pixels that touch them. Both are planes of bits, so they grow a word at a time: a few sweeps
// down and up settle nearly everything, and a stack of words follows the chains that turn more often.
#pragma once

#include "frame/image.h"
#include "frame/marks.h"

namespace qor::features {

using Word = uint32_t;
constexpr int wordBits = 32;

// A row of either plane ends in at least one bit of no pixel, and there is a row of zeros above and below. So the
// neighbours of any word lie 1 and `pitch` words away, with no test for the sides.
class EdgePlanes
{
public:
    EdgePlanes(ptrdiff_t width, ptrdiff_t height, Workspace& memory)
        : pitch(width / wordBits + 1), words(pitch * height), edge(takePlane(memory)), weak(takePlane(memory))
    {
    }

    Word* edgeRow(ptrdiff_t y) const { return edge + y * pitch; }
    Word* weakRow(ptrdiff_t y) const { return weak + y * pitch; }

    // `stack` has room for one entry a pixel: each stands for at least one new edge.
    void grow(int32_t* stack) const
    {
        // A word costs many times as much on the stack as in a sweep: sweeps go on while enough words gain.
        sweep(true);
        for (bool down = false; sweep(down) > words / 16;) down = !down;

        for (ptrdiff_t i = 0; i < words; i += lanes)
            for (const int lane : SetBits{bitsOf(touching(i) != 0)}) follow(i + lane, touching(i)[lane], stack);
    }

    // 255 for an edge, 0 for all other pixels.
    void write(const Image<uint8_t>& dst) const
    {
        const ptrdiff_t whole = dst.width / wordBits, rest = dst.width % wordBits;
        for (ptrdiff_t y = 0; y < dst.height; ++y) {
            auto pixels = [row = edgeRow(y)](ptrdiff_t i) { return Register<uint8_t>(maskOf(row[i])); };
            uint8_t* out = dst.row(y);
            for (ptrdiff_t i = 0; i < whole; ++i) store(out + i * wordBits, pixels(i));
            if (rest > 0) storeFirst(out + whole * wordBits, pixels(whole), rest);
        }
    }

private:
    static constexpr int lanes = perRegister<Word>, longestStretch = 16 * lanes, bands = 4;

    Word* takePlane(Workspace& memory) const
    {
        const ptrdiff_t before = pitch + 1, size = before + words + pitch + lanes;
        Word* plane = memory.take<Word>(size);
        std::fill_n(plane, size, 0);
        return plane + before;
    }

    // The seeds and the runs of weak bits that hold them. For a word or a register of them.
    template<class W>
    static W runsAround(W seeds, W weak)
    {
        W found = seeds | (((weak + seeds) ^ weak) & weak); // the carry runs up
        for (int n = 1; n < wordBits; n *= 2) {
            found |= weak & found >> n;
            weak &= weak >> n;
        }
        return found;
    }

    // The weak bits next to an edge, in the words from i on.
    Register<Word> touching(ptrdiff_t i) const
    {
        auto column = [&](ptrdiff_t at) { return load(edge + at - pitch) | load(edge + at) | load(edge + at + pitch); };
        const auto left = column(i - 1), middle = column(i), right = column(i + 1);
        return (left >> (wordBits - 1) | middle << 1 | middle | middle >> 1 | right << (wordBits - 1)) & load(weak + i);
    }

    // Grows once in every word, about a row at a time, and counts the words that gain. Each row has to wait for the one
    // before it; so a few bands of the image take turns.
    ptrdiff_t sweep(bool down) const
    {
        const ptrdiff_t stretch = std::min<ptrdiff_t>(ptrdiff_t(roundedUp(pitch, lanes)), longestStretch);
        const ptrdiff_t stretches = (words + stretch - 1) / stretch, perBand = (stretches + bands - 1) / bands;
        ptrdiff_t gaining = 0;
        for (ptrdiff_t i = 0; i < perBand; ++i)
            for (ptrdiff_t at = i; at < stretches; at += perBand) {
                const ptrdiff_t first = (down ? at : stretches - 1 - at) * stretch;
                gaining += growTogether(first, std::min(stretch, words - first));
            }
        return gaining;
    }

    // All is read before anything is written: a load would have to wait for a store that it overlaps in part.
    int growTogether(ptrdiff_t first, ptrdiff_t n) const
    {
        Word gains[longestStretch], *edges = edge + first, *weaks = weak + first;
        for (ptrdiff_t i = 0; i < n; i += lanes) store(gains + i, runsAround(touching(first + i), load(weaks + i)));
        int gaining = 0;
        for (ptrdiff_t i = 0; i < n; i += lanes) {
            const auto gain = load(gains + i);
            store(weaks + i, load(weaks + i) ^ gain);
            store(edges + i, load(edges + i) | gain);
            gaining += lanes - std::popcount(bitsOf(gain == 0));
        }
        return gaining;
    }

    // Grows from some bits of a word for as long as there is something to gain.
    void follow(ptrdiff_t start, Word seeds, int32_t* stack) const
    {
        int32_t* top = stack;
        auto offer = [&](ptrdiff_t i, Word bits) {
            if (!(bits & weak[i])) return;
            const Word gain = runsAround(bits & weak[i], weak[i]);
            weak[i] ^= gain;
            edge[i] |= gain;
            *top++ = int32_t(i);
        };
        auto offerBeside = [&](ptrdiff_t i, Word bit) {
            for (const ptrdiff_t at : {i - pitch, i, i + pitch}) offer(at, bit);
        };

        offer(start, seeds);
        while (top > stack) {
            const ptrdiff_t i = *--top;
            const Word bits = edge[i], wider = bits << 1 | bits | bits >> 1;
            offer(i - pitch, wider);
            offer(i + pitch, wider);
            if (const Word first = bits << (wordBits - 1)) offerBeside(i - 1, first);
            if (const Word last = bits >> (wordBits - 1)) offerBeside(i + 1, last);
        }
    }

    const ptrdiff_t pitch, words;
    Word *const edge, *const weak;
};

} // namespace qor::features
