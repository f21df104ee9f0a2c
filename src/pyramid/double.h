// The shortcut for doubling with the taps 1 4 6 4 1. Along each axis a sample b between a and c becomes the two
// values a + 6b + c and 4b + 4c, in eighths. Source rows are expanded so into a ring of three, as words for 8-bit
// images, and each of them gives two destination rows.
#pragma once

#include "frame/cache.h"
#include "pyramid/rows.h"

namespace qor::pyramid {

template<class T>
bool canDouble(const Image<const T>& src, const Image<T>& dst, const Layer& layer)
{
    constexpr float sixteenth = sizeof(T) == 1 ? 512 : 0.0625f;
    const float* taps = layer.taps;
    if (layer.rate != 2 || layer.kernelSize != 5) return false;
    if (dst.width > 2 * src.width) return false; // sizes are rounded as floats, so a huge one may be more than twice
    return taps[0] == sixteenth && taps[1] == 4 * sixteenth && taps[2] == 6 * sixteenth;
}

// Expands the pixels of a row that has one more at each end. It reads up to 16 bytes beyond that,
// and writes up to 8 values more than it should.
template<int channels>
void expandRow(const uint8_t* row, ptrdiff_t width, uint16_t* out)
{
    // With each pixel written twice, every value is 1 3 3 1 over four neighbours: two products of pairs.
    constexpr int perHalf = channels == 1 ? 8 : 6;
    constexpr auto pairsFrom = [](int neighbour) {
        return placesOf([=](int byte) {
            const int value = byte / 16 * perHalf + byte % 16 / 2;
            return (value / channels + 1 + neighbour + byte % 2) / 2 * channels + value % channels;
        });
    };
    constexpr auto left = pairsFrom(0), right = pairsFrom(2);
    constexpr auto rising = placesOf([](int byte) { return byte % 2 ? 3 : 1; }), falling = 4 - rising;
    for (ptrdiff_t i = 0; i < width * channels; i += perHalf) {
        const Register<uint8_t> pixels = loadHalves(row + i, row + i);
        const auto values = Register<uint16_t>(pairProducts(shuffledInHalves(pixels, left), rising)
                                               + pairProducts(shuffledInHalves(pixels, right), falling));
        if constexpr (channels == 1) store(out + 2 * i, values);
        else storeHalves(out + 2 * i, out + 2 * i + perHalf, values);
    }
}

template<int channels>
void expandRow(const float* row, ptrdiff_t width, float* out)
{
    static_assert(channels == 1);
    for (ptrdiff_t i = 0; i < width; ++i) {
        out[2 * i] = fma(row[i + 1], 6.0f, row[i]) + row[i + 2];
        out[2 * i + 1] = 4 * (row[i + 1] + row[i + 2]);
    }
}

// The destination row on expanded row b, and the one between b and c.
inline void writeOn(const uint16_t* a, const uint16_t* b, const uint16_t* c, uint8_t* out, ptrdiff_t n, const Output&)
{
    for (ptrdiff_t i = 0; i < n; ++i) out[i] = uint16_t(a[i] + 6 * b[i] + c[i] + 32) >> 6;
}
inline void writeBetween(const uint16_t* b, const uint16_t* c, uint8_t* out, ptrdiff_t n, const Output&)
{
    for (ptrdiff_t i = 0; i < n; ++i) out[i] = uint16_t(b[i] + c[i] + 8) >> 4;
}
inline void writeOn(const float* a, const float* b, const float* c, float* out, ptrdiff_t n, const Output& output)
{
    output.compute(out, 0, n, [=](auto at) { return (fma(at(b), 6.0f, at(a)) + at(c)) * (1.0f / 64); });
}
inline void writeBetween(const float* b, const float* c, float* out, ptrdiff_t n, const Output& output)
{
    output.compute(out, 0, n, [=](auto at) { return (at(b) + at(c)) * (1.0f / 16); });
}

template<class T, int channels>
class Doubling
{
    using Value = std::conditional_t<sizeof(T) == 1, uint16_t, float>;

public:
    // Gray bytes with the caller's very taps 1 4 6 4 1, and floats in a single row or column, repeat their last sample
    // at the right and the bottom. All other edges are mirrored.
    Doubling(const Image<const T>& src, const Image<T>&, const Layer& layer, Room& room)
        : repeatsEnd(sizeof(T) == 1 ? channels == 1 && layer.isPlainBinomial : src.width == 1 || src.height == 1),
          expanded(room, std::min<ptrdiff_t>(3, src.height), 2 * src.values() + 8),
          line(room.take<T>((src.width + 2) * channels + 16))
    {
    }

    void run(const Image<const T>& src, const Image<T>& dst) const
    {
        auto expand = [&](ptrdiff_t y, Value* out) {
            copyLine<channels>(src, y, 1, 1, line);
            if (repeatsEnd) line[src.width + 1] = line[src.width];
            expandRow<channels>(line, src.width, out);
        };
        auto row = [&](ptrdiff_t y) {
            return expanded.row(repeatsEnd && y == src.height ? y - 1 : mirrored(y, src.height), expand);
        };

        expanded.clear();
        const Output output(dst);
        const Value *a = row(-1), *b = row(0);
        for (ptrdiff_t y = 0; 2 * y < dst.height; ++y) {
            const Value* c = row(y + 1);
            writeOn(a, b, c, dst.row(2 * y), dst.values(), output);
            if (2 * y + 1 < dst.height) writeBetween(b, c, dst.row(2 * y + 1), dst.values(), output);
            a = std::exchange(b, c);
        }
    }

private:
    bool repeatsEnd;
    RecentRows<Value> expanded;
    T* line;
};

} // namespace qor::pyramid
