// The two passes of smoothing, for float images, integer images and small integer images. `filter` goes along a source
// row and `combine` down a window of its results, which are floats for all types.
//
// At a pace of 1 every pixel is smoothed, into a row of floats that is then sampled; for integer images these count
// eighths of a pixel value. At a pace of 2 only the even pixels are, and go straight into the destination.
#pragma once

#include "frame/arithmetic.h"
#include "frame/cache.h"
#include "pyramid/orders.h"

#include <numeric>

namespace qor::pyramid {

// Eighths as a pixel value, which has yet to be saturated.
constexpr auto fromEighths = [](auto eighths) { return (eighths + 4) >> 3; };

template<class T, int channels, int pace>
struct Smoothing
{
    using Result = std::conditional_t<pace == 1, float, T>;

    Image<const T> src;
    const Layer& layer;
    float* line; // for a copy of the source row, or of its ends

    // A row, the patch that `WindowRows` needs at its ends, and three steps of sixteen values to spare.
    static Bytes lineLength(ptrdiff_t width, ptrdiff_t radius) { return (Bytes(width) + 6 * radius) * channels + 48; }
    ptrdiff_t pixels() const { return (src.width + pace - 1) / pace; }
    ptrdiff_t values() const { return pixels() * channels; }

    // The processor's own fetching starts anew at every page: the next row is fetched while one is filtered.
    auto fetcher(ptrdiff_t y) const
    {
        return [row = src.row(y), step = src.step](ptrdiff_t x) {
            for (size_t ahead = 0; ahead < 16 * pace * sizeof(T); ahead += 64) prefetch(row + pace * x, step + ahead);
        };
    }

    // Copies a row as pairs of neighbours: the pixel at which the first window starts with the next one, and so on at
    // the pace, as far as the last window goes. For a row of the pixels a to f and a radius of 2:
    //
    //     pixel     -2 -1  0  1  2  3  4  5  6  7  8
    //                c  b  a  b  c  d  e  f  e  d  c      mirrored beyond its ends
    //     pace 1    cb ba ab bc cd de ef fe ed dc         each pair stands under its left pixel
    //     pace 2    cb    ab    cd    ef    ed
    //
    // `copy.put(i, a, b)` takes one channel of a pair, at i = pair * channels + channel. `putFourPixels` takes two
    // whole pairs of three channels, and may write one value more.
    template<class Copy>
    void copyNeighbours(ptrdiff_t y, const Copy copy) const
    {
        const T* row = src.row(y);
        const ptrdiff_t width = src.width, radius = layer.radius(), pairs = pixels() + 2 * radius / pace;
        auto leftPixelOf = [=](ptrdiff_t pair) { return pace * pair - radius; };
        auto putMirrored = [&](ptrdiff_t pair) {
            const T* a = row + mirrored(leftPixelOf(pair), width) * channels;
            const T* b = row + mirrored(leftPixelOf(pair) + 1, width) * channels;
            for (int c = 0; c < channels; ++c) copy.put(pair * channels + c, a[c], b[c]);
        };

        ptrdiff_t pair = 0;
        for (; leftPixelOf(pair) < 0; ++pair) putMirrored(pair);
        if constexpr (pace == 2 && channels == 3) {
            constexpr int pixelsRead = 8; // sixteen bytes from the third pixel on

#pragma GCC unroll 2 // else 16-bit images take 5 % longer
            for (ptrdiff_t left = leftPixelOf(pair); left + pixelsRead <= width; left += 4, pair += 2)
                copy.putFourPixels(pair * channels, row + left * channels);
        } else { // with a pace or a channel count of 1, the left values lie evenly apart
            const ptrdiff_t lastLeftPixel = width - 2, firstBeyond = (lastLeftPixel + radius + pace) / pace;
            for (ptrdiff_t i = pair * channels; i < firstBeyond * channels; ++i) {
                const ptrdiff_t left = pace * i - radius * channels;
                copy.put(i, row[left], row[left + channels]);
            }
            pair = std::max(pair, firstBeyond);
        }
        for (; pair < pairs; ++pair) putMirrored(pair);
    }
};

// ---- Floats

// The even and the odd pixels of a row, apart: the samples of every second window lie in one and the other by turns.
template<int channels>
struct SplitRow
{
    float *even, *odd;

    void put(ptrdiff_t i, float a, float b) const { even[i] = a, odd[i] = b; }
    void putFourPixels(ptrdiff_t i, const float* from) const
    {
        storeHalves(even + i, even + i + 3, loadHalves(from, from + 6));
        storeHalves(odd + i, odd + i + 3, loadHalves(from + 3, from + 9));
    }
    const float* operator()(ptrdiff_t i) const { return (i & 1 ? odd : even) + (i >> 1) * channels; }
};

template<class T, int channels, int pace>
struct FloatSmoothing : Smoothing<T, channels, pace>
{
    void filter(ptrdiff_t y, float* out) const
    {
        const ptrdiff_t n = this->values(), radius = this->layer.radius();
        withKernel(this->layer, [&](auto k) {
            auto sum = [k](auto x) { return floatsAlongRow<channels>(k, x); };
            if constexpr (pace == 1) {
                const WindowRows<float, channels> rows{this->src, mirroredEnds, nullptr, radius, radius, this->line};
                RowOfSums(rows, y, out)(0, n, sum);
            } else {
                const SplitRow<channels> split{this->line, this->line + roundedUp(n + radius * channels + 1, 16)};
                this->copyNeighbours(y, split);
                computeRow(out, 0, n, [=, fetch = this->fetcher(y)](auto at) {
                    fetch(at.x);
                    return sum(Samples{at, split});
                });
            }
        });
    }

    void combine(const float* const* window, float* out, const Output& output) const
    {
        withKernel(this->layer, [&](auto k) {
            auto sum = [k, rows = rowsUnder(k, window)](auto at) { return floatsDownColumn(k, Samples{at, rows}); };
            if constexpr (pace == 1) computeRow(out, 0, this->values(), sum);
            else output.compute(out, 0, this->values(), sum);
        });
    }
};

// ---- Integers

// The bits that the two passes drop, which leaves eighths.
template<class T>
constexpr int rowShift = sizeof(T) == 1 ? 8 : 10;
template<class T>
constexpr int columnShift = sizeof(T) == 1 ? 15 : 11;

// What `combine` stores for a number of eighths. Those of 8-bit images have 16 bits.
template<class T, class Result>
Result resultOf(int64_t eighths)
{
    if constexpr (std::is_same_v<Result, T>) return saturated<T>(fromEighths(eighths));
    else return float(sizeof(T) == 1 ? saturated<int16_t>(eighths) : eighths);
}

// Each value of a row beside that of the next pixel, as signed words: one multiplication weighs both.
template<class T>
struct WordPairs
{
    static constexpr uint16_t offset = sizeof(T) == 2 ? 32768 : 0; // what the words lack

    uint16_t* words;

    void put(ptrdiff_t i, T a, T b) const { words[2 * i] = a ^ offset, words[2 * i + 1] = b ^ offset; }
    void putFourPixels(ptrdiff_t i, const T* from) const
    {
        constexpr auto places = placesOf([](int byte) {
            const int word = byte % 16 / 2, value = word / 2 + word % 2 * 3;
            return sizeof(T) == 2 ? 2 * value + byte % 2 : byte % 2 ? -1 : value;
        });
        const auto pairs = Register<uint16_t>(shuffledInHalves(loadHalves(from, from + 6), places));
        storeHalves(words + 2 * i, words + 2 * i + 6, pairs ^ offset);
    }
    Register<int16_t> operator()(ptrdiff_t i) const { return Register<int16_t>(load(words + 2 * i)); }
};

template<class T, int channels, int pace>
struct IntegerSmoothing : Smoothing<T, channels, pace>
{
    using Result = typename Smoothing<T, channels, pace>::Result;
    using Sums = Register<uint32_t>; // they wrap

    void filter(ptrdiff_t y, float* out) const
    {
        const Layer& layer = this->layer;
        const WordPairs<T> pairs{reinterpret_cast<uint16_t*>(this->line)};
        this->copyNeighbours(y, pairs);
        const uint32_t lacking =
            WordPairs<T>::offset * std::accumulate(layer.words, layer.words + layer.kernelSize, 0u);
        withLength<4, 6, 8>(layer.kernelSize + 1, [&](auto fixed) {
            auto result = [=](Sums sum) { return toFloats(Ints(sizeof(T) == 2 ? sum + lacking : sum) >> rowShift<T>); };
            const ptrdiff_t n = this->values(), count = layer.kernelSize + 1;
            const auto taps = held<fixed>(layer.words);
            const auto fetch = this->fetcher(y);
            for (ptrdiff_t x = 0; x < n; x += 16) { // both rows have room for whole steps
                fetch(x);
                Sums low{}, high{};
                for (ptrdiff_t i = 0; i < (fixed ? fixed : count); i += 2) {
                    const auto both = Register<int16_t>(filled(valueAt<int32_t>(&taps[i])));
                    low += Sums(pairProducts(pairs(x + i / pace * channels), both));
                    high += Sums(pairProducts(pairs(x + i / pace * channels + 8), both));
                }
                store(out + x, result(low));
                store(out + x + 8, result(high));
            }
        });
    }

    // There are three rules of rounding: one for gray bytes that five taps halve, and for all other images one for the
    // bulk of a row and one for its rest.
    void combine(const float* const* window, Result* out, const Output&) const
    {
        constexpr bool halvesGrayBytes = std::is_same_v<T, uint8_t> && channels == 1 && pace == 2;
        if constexpr (halvesGrayBytes)
            if (this->layer.kernelSize == 5) return combineFiveExactly(window, out);

        const ptrdiff_t bulk = valuesInBulk();
        withKernel(this->layer, [&](auto k) {
            const auto rows = rowsUnder(k, window);
            computeRow(out, 0, bulk, [=](SixteenFrom at) {
                return halfByHalf(integersDownColumn(k, Samples{at, rows}) * (1.0f / eighth),
                                  [](Floats eighths) { return roundedInCallersMode(eighths); });
            });
            for (ptrdiff_t x = bulk; x < this->values(); ++x) {
                oneByOne();
                out[x] = roundedHalvesUp(restDownColumn(k, Samples{One{x}, rows}));
            }
        });
    }

private:
    static constexpr int eighth = 1 << columnShift<T>; // of a pixel value, in a sum down a column

    // The bulk is what comes from whole groups of eight values of the source row. Of every `pace` pixels there the
    // first one is kept; the last group may end within it.
    ptrdiff_t valuesInBulk() const
    {
        constexpr int valuesOfPace = pace * channels;
        const ptrdiff_t inGroups = roundedDown(this->src.values(), 8);
        const ptrdiff_t wholePixels = inGroups / valuesOfPace, leftOver = inGroups % valuesOfPace;
        return wholePixels * channels + std::min<ptrdiff_t>(leftOver, channels);
    }

    // `resultOf` for a register. Pixels saturate when they are stored.
    static auto roundedInCallersMode(Floats eighths)
    {
        if constexpr (std::is_same_v<Result, T>) return fromEighths(rounded(eighths));
        else if constexpr (sizeof(T) == 1) return toFloats(rounded(larger(smaller(eighths, INT16_MAX), INT16_MIN)));
        else return toFloats(rounded(eighths));
    }
    static Result roundedHalvesUp(int64_t sum) { return resultOf<T, Result>((sum + eighth / 2) >> columnShift<T>); }

    // Gray bytes with five taps at rate 2 are rounded only once, with three quarters of a unit.
    void combineFiveExactly(const float* const* window, uint8_t* out) const
    {
        const Kernel<5, float> k(this->layer.taps, this->layer.kernelSize);
        const auto rows = rowsUnder(k, window);
        constexpr int shift = 18, rounding = 3 << (shift - 2);
        const float gain = magnitude(k[2]) + 2 * (magnitude(k[1]) + magnitude(k[0]));
        if (gain > 46000) { // its square bounds the sums, which then may leave 32 bits
            for (ptrdiff_t x = 0; x < this->values(); ++x)
                out[x] = saturated<uint8_t>((exactlyDownColumn(k, Samples{One{x}, rows}) + rounding) >> shift);
            return;
        }
        computeRow(out, 0, this->values(), [=](SixteenFrom at) {
            const Folded terms{k, Samples{at, rows}};
            Pair<uint32_t> sum{};
            for (int d = 0; d <= 2; ++d) {
                sum.low += Sums(truncated(terms(d).low)) * uint32_t(int(terms[d]));
                sum.high += Sums(truncated(terms(d).high)) * uint32_t(int(terms[d]));
            }
            return halfByHalf(sum, [](Sums v) { return Ints(v + rounding) >> shift; });
        });
    }
};

// Images with a side no longer than the kernel shift each product by itself, and round only with one channel.
template<class T, int channels, int pace>
struct SmallSmoothing : Smoothing<T, channels, pace>
{
    using Result = typename Smoothing<T, channels, pace>::Result;

    void filter(ptrdiff_t y, float* out) const
    {
        const Layer& layer = this->layer;
        T* const copy = reinterpret_cast<T*>(this->line);
        copyLine<channels>(this->src, y, layer.radius(), layer.radius(), copy);
        for (ptrdiff_t x = 0; x < this->src.width; x += pace)
            for (int c = 0; c < channels; ++c) {
                int64_t sum = 0;
                for (ptrdiff_t i = 0; i < layer.kernelSize; ++i)
                    sum += layer.words[i] * copy[(x + i) * channels + c] >> rowShift<T>;
                *out++ = float(sum);
            }
    }

    void combine(const float* const* window, Result* out, const Output&) const
    {
        constexpr int half = channels == 1 ? 1 << (columnShift<T> - 1) : 0;
        const Kernel<0, float> k(this->layer.taps, this->layer.kernelSize);
        for (ptrdiff_t x = 0; x < this->values(); ++x) {
            const int64_t sum = exactlyDownColumn(k, Samples{One{x}, rowsUnder(k, window)});
            out[x] = resultOf<T, Result>((sum + half) >> columnShift<T>);
        }
    }
};

} // namespace qor::pyramid
