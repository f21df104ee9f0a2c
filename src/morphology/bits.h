// Strings of bits that begin anywhere in a byte. The first bit is the lowest.
#pragma once

#include "morphology/line.h"

namespace qor::morphology {

template<class Byte>
struct BitsFrom
{
    Byte* bytes;
    ptrdiff_t offset = 0; // of either sign

    BitsFrom operator+(ptrdiff_t bits) const { return {bytes, offset + bits}; }
    Byte* firstByte() const { return bytes + (offset >> 3); }
    int firstBit() const { return offset & 7; }
};

// Reads a string in whole bytes, in a formula of `combineRows`. Each has bits of two bytes in memory, unless the string
// begins with a byte: then the second one, which may not exist, is not read.
class BytesOfBits
{
public:
    BytesOfBits() = default;
    explicit BytesOfBits(BitsFrom<const uint8_t> bits)
        : low(bits.firstByte()), high(low + (bits.firstBit() > 0)), down(filled<uint64_t>(bits.firstBit())),
          up(-down & 7)
    {
    }

    Register<uint8_t> operator()(auto at) const
    {
        return Register<uint8_t>(Quads(at(low)) >> down | Quads(at(high)) << up);
    }
    Register<uint8_t> unshifted(auto at) const { return at(low); }

private:
    using Quads = Register<uint64_t>;
    const uint8_t *low, *high;
    Quads down, up;
};

// Gives a byte those of some bits that a mask selects.
inline void replaceBits(uint8_t& byte, int bits, int which) { byte ^= (byte ^ bits) & which; }

// Replaces `count` bits by rule(old, new), a formula for bytes and registers of them. No other bit changes, and no byte
// is touched that holds none of them.
template<class Rule>
void combineBits(BitsFrom<uint8_t> to, BitsFrom<const uint8_t> from, ptrdiff_t count, Rule rule)
{
    auto withinByte = [&](ptrdiff_t first, int n) {
        if (n == 0) return;
        const uint8_t* const source = (from + first).firstByte();
        const int shift = (from + first).firstBit(), place = (to + first).firstBit();
        const int bits = (source[0] | source[shift + n > 8] << 8) >> shift << place, changed = ((1 << n) - 1) << place;
        uint8_t& byte = *(to + first).firstByte();
        replaceBits(byte, rule(int(byte), bits), changed);
    };
    const ptrdiff_t head = std::min(-to.offset & 7, count), wholeBytes = (count - head) >> 3, tail = (count - head) & 7;
    uint8_t* const out = (to + head).firstByte();
    withinByte(0, head);
    combineRows(out, 0, wholeBytes, [=, bits = BytesOfBits(from + head)](auto at) { return rule(at(out), bits(at)); });
    withinByte(count - tail, tail);
}

// What "best" means of bits.
struct AnyBit
{
    static constexpr uint8_t neutral = 0;
    static auto of(auto a, auto b) { return a | b; }
};
struct AllBits
{
    static constexpr uint8_t neutral = 0xFF;
    static auto of(auto a, auto b) { return a & b; }
};

// A pass of a `Line` of bits. Its lengths count bits.
template<class Best>
struct BitPass
{
    using Value = uint8_t;
    using Tap = BitsFrom<const uint8_t>;
    static constexpr int mostTaps = 6, wideningTaps = 3;

    // Shifts are what costs. The first tap is mostly the line itself, and those down a box are whole rows apart.
    void operator()(uint8_t* out, ptrdiff_t length, std::span<const Tap> taps) const
    {
        const ptrdiff_t bytes = (length + 7) / 8;
        auto beginsByte = [](Tap tap) { return tap.firstBit() == 0; };
        withLength<1, 2, 3, 4, 5>(taps.size(), [&](auto listed) {
            constexpr int count = listed() ? listed() : mostTaps;
            if (std::all_of(taps.begin(), taps.end(), beginsByte)) join<count, count>(out, bytes, taps.data());
            else if (beginsByte(taps[0])) join<count, 1>(out, bytes, taps.data());
            else join<count, 0>(out, bytes, taps.data());
        });
    }

private:
    template<int count, int unshifted>
    static void join(uint8_t* out, ptrdiff_t bytes, const Tap* taps)
    {
        std::array<BytesOfBits, count> strings;
        for (int i = 0; i < count; ++i) strings[i] = BytesOfBits(taps[i]);
        combineRows(out, 0, bytes, [strings](auto at) {
            Register<uint8_t> joined = filled(Best::neutral);
            for (int i = 0; i < count; ++i)
                joined = Best::of(joined, i < unshifted ? strings[i].unshifted(at) : strings[i](at));
            return joined;
        });
    }
};

} // namespace qor::morphology
