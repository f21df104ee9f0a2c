// The pixels that a measure looks at: one channel of an image or of two, all of them or those that a mask selects. They
// are read a register at a time, in their order in the row.
#pragma once

#include "frame/image.h"
#include "frame/lanes.h"

#include <array>
#include <bit>

namespace qor {

template<class T>
constexpr bool isFloat = std::is_same_v<T, float>;

template<int channels, class T>
Image<T> imageOf(T* first, int step, QoriRegionSize roi)
{
    return {first, step, roi.width, roi.height, channels};
}

// First the steps of all images against their rows, then all alignments.
template<class... T>
QorResult checkSteps(const Image<T>&... images)
{
    if (((images.step < rowBytes<T>(images.width, images.channels)) || ...)) return qorResultStepTooSmall;
    if (((images.step % ptrdiff_t(sizeof(T)) != 0) || ...)) return qorResultStepMisaligned;
    return qorResultOk;
}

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

inline __m256 fma(__m256 a, __m256 b, __m256 c) { return _mm256_fmadd_ps(a, b, c); }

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
class Channel
{
public:
    explicit Channel(int index) : index(index)
    {
        if constexpr (channels == 3)
            for (int i = 0; i < 3; ++i)
                shuffles[i] =
                    _mm256_broadcastsi128_si256(_mm_loadu_si128((const __m128i*)channelShuffles<T>[index][i].data()));
    }

    T one(const T* row, ptrdiff_t x) const { return row[x * channels + index]; }

    auto several(const T* row, ptrdiff_t x) const
    {
        const T* p = row + x * channels;
        if constexpr (channels == 1) return asRegister<T>(_mm256_loadu_si256((const __m256i*)p));
        __m256i found = _mm256_setzero_si256();
        for (int i = 0; i < 3; ++i) {
            const __m128i* piece = (const __m128i*)p + i;
            found |= _mm256_shuffle_epi8(_mm256_loadu2_m128i(piece + 3, piece), shuffles[i]);
        }
        return asRegister<T>(found);
    }

private:
    ptrdiff_t index;
    __m256i shuffles[channels == 3 ? 3 : 1];
};

// A row of one image or of two, with its mask.
template<class T, int images, int channels, bool masked>
struct PixelRow
{
    const Channel<T, channels>& channel;
    std::array<const T*, images> pixels;
    const uint8_t* mask;

    // What a formula calls to read the pixel x of an image, or a register of them from there on.
    auto one(ptrdiff_t x) const
    {
        return [this, x](int image) { return channel.one(pixels[image], x); };
    }
    auto several(ptrdiff_t x) const
    {
        return [this, x](int image) { return channel.several(pixels[image], x); };
    }

    bool selectsOne(ptrdiff_t x) const { return !masked || mask[x]; }

    // All ones where the mask is 0.
    __m256i unselected(ptrdiff_t x) const
    {
        const __m256i zero = _mm256_setzero_si256();
        const uint8_t* m = mask + x;
        if constexpr (!masked) return zero;
        else if constexpr (sizeof(T) == 1) return equal<T>(_mm256_loadu_si256((const __m256i*)m), zero);
        else if constexpr (sizeof(T) == 2)
            return equal<T>(_mm256_cvtepu8_epi16(_mm_loadu_si128((const __m128i*)m)), zero);
        else return equal<T>(integers(m), zero);
    }
    int countSelected(ptrdiff_t x) const
    {
        return std::popcount(~unsigned(_mm256_movemask_epi8(unselected(x)))) / int(sizeof(T));
    }
    // The values for the pixels from x on, with 0 for those that are not selected.
    template<class V>
    V keepSelected(ptrdiff_t x, V values) const
    {
        return V(_mm256_andnot_si256(unselected(x), __m256i(values)));
    }
};

// Up to a register of pixels, copied; behind them nothing is selected.
template<class T, int images, int channels>
class Patch
{
public:
    template<bool masked>
    PixelRow<T, images, channels, true> copy(const PixelRow<T, images, channels, masked>& row, ptrdiff_t from,
                                             ptrdiff_t count)
    {
        PixelRow<T, images, channels, true> copy{row.channel, {}, mask};
        for (int i = 0; i < images; ++i) {
            std::copy_n(row.pixels[i] + from * channels, count * channels, pixels[i]);
            copy.pixels[i] = pixels[i];
        }
        if constexpr (masked) std::copy_n(row.mask + from, count, mask);
        else std::fill_n(mask, count, 1);
        std::fill_n(mask + count, perRegister<T> - count, 0);
        return copy;
    }

private:
    T pixels[images][perRegister<T> * channels] = {};
    uint8_t mask[perRegister<T>];
};

template<class T, int images, int channels, bool masked>
struct Area
{
    std::array<Image<const T>, images> pixels;
    Image<const uint8_t> mask;
    Channel<T, channels> channel;
    ptrdiff_t width = pixels[0].width, height = pixels[0].height;

    PixelRow<T, images, channels, masked> row(ptrdiff_t y) const
    {
        PixelRow<T, images, channels, masked> row{channel, {}, masked ? mask.row(y) : nullptr};
        for (int i = 0; i < images; ++i) row.pixels[i] = pixels[i].row(y);
        return row;
    }
    Patch<T, images, channels> patch() const { return {}; }
};

} // namespace qor
