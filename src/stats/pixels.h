// The pixels that a measure looks at: one channel of an image or of two, all of them or those that a mask selects. They
// are read a register at a time, in their order in the row.
#pragma once

#include "frame/checks.h"
#include "frame/lanes.h"
#include "frame/bare.h"

#include <array>
#include <bit>

namespace qor::stats {

template<class T>
constexpr bool isFloat = std::is_same_v<T, float>;

// Null pointers, the size, the steps. Some functions look at their sources' steps completely before the others.
template<bool sourcesFirst, class T, size_t n, class... Others>
QorResult checkImages(const std::array<Image<T>, n>& sources, const Image<Others>&... others)
{
    const Image<T>&first = sources.front(), &last = sources.back();
    if (!first.first || !last.first || (!others.first || ...)) return qorResultNullPointer;
    if (first.width < 1 || first.height < 1) return qorResultBadSize;
    if (sourcesFirst)
        if (const QorResult fault = checkSteps(first, last)) return fault;
    return checkSteps(first, last, others...);
}

// Eight floats, or as many integers as fill a register.
template<class T>
auto asRegister(__m256i bits)
{
    if constexpr (isFloat<T>) return _mm256_castsi256_ps(bits);
    else return bits;
}

template<class T>
constexpr ptrdiff_t perRegister = 32 / sizeof(T);

// The elements of a register. (A `bit_cast` would keep the register in memory all along.)
template<class T, class V>
auto elements(V bits)
{
    std::array<T, perRegister<T>> values;
    _mm256_storeu_si256((__m256i*)values.data(), __m256i(bits));
    return values;
}

template<class T>
__m256i equal(__m256i a, __m256i b)
{
    if constexpr (sizeof(T) == 1) return _mm256_cmpeq_epi8(a, b);
    else if constexpr (sizeof(T) == 2) return _mm256_cmpeq_epi16(a, b);
    else return _mm256_cmpeq_epi32(a, b);
}

template<class V>
V load(const uint8_t* p)
{
    V value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// The first `count` of 16 bytes, with 0 behind them. Nothing beyond them is read.
[[gnu::noinline]] inline __m128i firstBytes(const uint8_t* p, ptrdiff_t count)
{
    if (count >= 16) return _mm_loadu_si128((const __m128i*)p);
    if (count > 8) return _mm_set_epi64x(load<uint64_t>(p + count - 8) >> 8 * (16 - count), load<uint64_t>(p));
    if (count >= 4)
        return _mm_cvtsi64_si128(load<uint32_t>(p) | uint64_t(load<uint32_t>(p + count - 4)) << 8 * (count - 4));
    if (count > 0) return _mm_cvtsi32_si128(p[0] | p[count / 2] << 8 * (count / 2) | p[count - 1] << 8 * (count - 1));
    return _mm_setzero_si128();
}
inline __m256i firstBytesOf32(const uint8_t* p, ptrdiff_t count)
{
    return _mm256_set_m128i(firstBytes(p + 16, count - 16), firstBytes(p, count));
}

// How many bytes are not selected away.
inline int countSelectedBytes(__m256i unselected) { return std::popcount(~unsigned(_mm256_movemask_epi8(unselected))); }

// The elements of three-channel pixels that fill half a register lie in three pieces of 16 bytes. These shuffles, for
// each channel one a piece, move its elements to their places and clear the others.
template<class T>
constexpr auto channelShuffles = [] {
    constexpr int held = 16 / sizeof(T);
    std::array<std::array<std::array<int8_t, 16>, 3>, 3> shuffles;
    for (int channel = 0; channel < 3; ++channel) {
        for (auto& shuffle : shuffles[channel]) shuffle.fill(-1);
        for (int i = 0; i < 16; ++i) {
            const int element = i / int(sizeof(T)) * 3 + channel;
            shuffles[channel][element / held][i] = int8_t(element % held * int(sizeof(T)) + i % int(sizeof(T)));
        }
    }
    return shuffles;
}();

template<class T, int channels>
struct Channel
{
    explicit Channel(int index) : index(index)
    {
        if constexpr (channels == 3)
            for (int i = 0; i < 3; ++i)
                shuffles[i] =
                    _mm256_broadcastsi128_si256(_mm_loadu_si128((const __m128i*)channelShuffles<T>[index][i].data()));
    }

    // Its elements of the pixels that fill a register; piece(i) gives the bytes from 16 * i on.
    template<class Piece>
    __m256i gather(const Piece& piece) const
    {
        __m256i found = _mm256_setzero_si256();
        for (int i = 0; i < 3; ++i) found |= _mm256_shuffle_epi8(_mm256_set_m128i(piece(i + 3), piece(i)), shuffles[i]);
        return found;
    }

    ptrdiff_t index;
    __m256i shuffles[channels == 3 ? 3 : 1];
};

// A row of one image or of two, with its mask.
template<class T, int images, int channels, bool masked>
struct PixelRow
{
    const Channel<T, channels>& channel;
    std::array<const T*, images> first;
    std::array<ptrdiff_t, images> toNext; // bytes to the next row; none behind the last
    const uint8_t* mask;

    bool selects(ptrdiff_t x) const { return !masked || mask[x]; }
    auto one(ptrdiff_t x) const
    {
        return [this, x](int image) { return first[image][x * channels + channel.index]; };
    }
    ptrdiff_t countSelected(ptrdiff_t width) const
    {
        if (!masked) return width;
        auto count = [](__m256i bytes) { return countSelectedBytes(equal<uint8_t>(bytes, _mm256_setzero_si256())); };
        ptrdiff_t selected = 0, x = 0;
        for (; x + 32 <= width; x += 32) selected += count(_mm256_loadu_si256((const __m256i*)(mask + x)));
        return selected + count(firstBytesOf32(mask + x, width - x));
    }
};

// The pixels of a row from x on, as many as fill a register or, if `partial`, only `count`. The missing ones are 0 and
// not selected.
template<bool partial, class T, int images, int channels, bool masked>
struct Pixels
{
    const PixelRow<T, images, channels, masked>& row;
    ptrdiff_t x, count;

    auto operator()(int image) const
    {
        const uint8_t* p = (const uint8_t*)(row.first[image] + x * channels);
        const ptrdiff_t bytes = count * channels * ptrdiff_t(sizeof(T));
        // The same pixels of the next row are fetched ahead: beyond the caches that doubles the speed.
        if constexpr (!partial && sizeof(T) * channels > 1)
            for (int i = 0; i < channels; i += 2)
                _mm_prefetch((const char*)p + row.toNext[image] + 64 * i, _MM_HINT_T0);
        if constexpr (channels == 1)
            return asRegister<T>(partial ? firstBytesOf32(p, bytes) : _mm256_loadu_si256((const __m256i*)p));
        else
            return asRegister<T>(row.channel.gather([=](int i) {
                return partial ? firstBytes(p + 16 * i, bytes - 16 * i) : _mm_loadu_si128((const __m128i*)p + i);
            }));
    }

    // All ones for the pixels that are not selected.
    __m256i unselected() const
    {
        const __m256i zero = _mm256_setzero_si256();
        const uint8_t* mask = row.mask + x;
        if constexpr (!masked && !partial) return zero;
        else if constexpr (!masked)
            return _mm256_cmpgt_epi8(_mm256_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 18,
                                                      19, 20, 21, 22, 23, 24, 25, 26, 27, 28, 29, 30, 31),
                                     _mm256_set1_epi8(char(count * ptrdiff_t(sizeof(T)) - 1)));
        else if constexpr (sizeof(T) == 1)
            return equal<T>(partial ? firstBytesOf32(mask, count) : _mm256_loadu_si256((const __m256i*)mask), zero);
        else if constexpr (sizeof(T) == 2) {
            const __m128i bytes = partial ? firstBytes(mask, count) : _mm_loadu_si128((const __m128i*)mask);
            return equal<T>(_mm256_cvtepu8_epi16(bytes), zero);
        } else {
            const __m128i bytes = partial ? firstBytes(mask, count) : _mm_loadl_epi64((const __m128i*)mask);
            return equal<T>(_mm256_cvtepu8_epi32(bytes), zero);
        }
    }
    int countSelected() const { return countSelectedBytes(unselected()) / int(sizeof(T)); }
    template<class V>
    V keepSelected(V values) const
    {
        return V(_mm256_andnot_si256(unselected(), __m256i(values)));
    }
};

template<class T, int images, int channels, bool masked>
Pixels<false, T, images, channels, masked> pixelsFrom(const PixelRow<T, images, channels, masked>& row, ptrdiff_t x)
{
    return {row, x, perRegister<T>};
}
template<class T, int images, int channels, bool masked>
Pixels<true, T, images, channels, masked> pixelsFrom(const PixelRow<T, images, channels, masked>& row, ptrdiff_t x,
                                                     ptrdiff_t count)
{
    return {row, x, count};
}

// The region to be measured.
template<class T, int count, int channels, bool masked>
struct Area
{
    std::array<Image<const T>, count> images;
    Image<const uint8_t> mask;
    Channel<T, channels> channel;
    ptrdiff_t width = images[0].width, height = images[0].height;

    PixelRow<T, count, channels, masked> row(ptrdiff_t y) const
    {
        PixelRow<T, count, channels, masked> row{channel, {}, {}, masked ? mask.row(y) : nullptr};
        for (int i = 0; i < count; ++i) {
            row.first[i] = images[i].row(y);
            row.toNext[i] = y + 1 < height ? images[i].step : 0;
        }
        return row;
    }
};

} // namespace qor::stats
