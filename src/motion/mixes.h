// A sample between pixels is a mix of its four neighbours. All samples of a window lie at the same fractions of a
// pixel, so one set of weights serves them. Every mix gives up to eight samples as a register of 32-bit elements:
//
//     among(upper, lower)    from two rows of pixels and their right neighbours, as `neighboursAt` loads them
//     along(row)             from one row alone: above and below the image
//     down(upper, lower)     from two pixels of a column, in all elements: left and right of the image
//     corner(pixel)          from one pixel, in all elements
#pragma once

#include "frame/lanes.h"

namespace qor::motion {

// For bytes into integers. The weights have 14 bits behind the point and add up to exactly 1.
class FixedMix
{
public:
    static constexpr int bits = 14, one = 1 << bits;
    static constexpr int lowestScale = 1 - bits, highestScale = 31 - bits;

    // A negative fraction counts back from the next pixel. Results are multiplied by 2 to the power -scale.
    FixedMix(float fx, float fy, int scale)
        : right(weightOf(fx)), below(weightOf(fy)), shift(bits + scale), half(1 << (shift - 1))
    {
        auto product = [](int a, int b) { return (a * b >> bits) + 1; };
        const int left = one - right, above = one - below;
        int weights[] = {product(left, above), product(left, below), product(right, above), product(right, below)};
        *std::max_element(weights, weights + 4) += one - (weights[0] + weights[1] + weights[2] + weights[3]);
        upperWeights = inTurns(weights[0], weights[2]);
        lowerWeights = inTurns(weights[1], weights[3]);
    }

    using Neighbours = Register<int16_t>; // each pixel is followed by its right neighbour

    template<int n>
    static Neighbours neighboursAt(const uint8_t* p)
    {
        return widened<int16_t>(interleavedInHalves(loadFirstAs<uint8_t, n>(p), loadFirstAs<uint8_t, n>(p + 1)).low)
            .low;
    }
    static Neighbours repeated(int pixel) { return inTurns(pixel, pixel); }

    Ints among(Neighbours upper, Neighbours lower) const
    {
        return result(pairProducts(upper, upperWeights) + pairProducts(lower, lowerWeights));
    }
    // Sixteen samples at once, saturated: a long row goes faster so.
    template<class Out>
    auto sixteenAmong(const uint8_t* upper, const uint8_t* lower) const
    {
        using Word = std::conditional_t<sizeof(Out) == 2, Out, int16_t>;
        using Result = std::conditional_t<sizeof(Out) == 2, Register<Out>, Words>;
        auto inHalves = [](const uint8_t* p) {
            return interleavedInHalves(loadAs<int16_t>(p), loadAs<int16_t>(p + 1));
        };
        const Pair<int16_t> a = inHalves(upper), b = inHalves(lower);
        return Result(packedInHalves<Word>(among(a.low, b.low), among(a.high, b.high)));
    }
    Ints along(Neighbours row) const { return result(pairProducts(row, inTurns(one - right, right))); }
    Ints down(int upper, int lower) const { return result(filled((one - below) * upper + below * lower)); }
    Ints corner(int pixel) const { return result(filled(one * pixel)); }

private:
    friend class ByteMix;

    static int weightOf(float fraction) { return truncated(fma(fraction, one, fraction < 0 ? one + 0.5f : 0.5f)); }
    static Register<int16_t> inTurns(int a, int b) { return Register<int16_t>(filled(a | b << 16)); }
    Ints result(Ints sum) const { return (sum + half) >> filled(shift); }

    int right, below, shift, half;
    Register<int16_t> upperWeights, lowerWeights;
};

// The samples of a `FixedMix` of scale 0 for long rows of bytes, 32 at once. Each weight is split into 128 * high +
// low, so that pixels are multiplied by bytes and both sums fit words: the highs add up to 128, and the lows to 0, of
// which the positive ones make 128 at most.
class ByteMix
{
public:
    explicit ByteMix(const FixedMix& mix)
    {
        int low[] = {mix.upperWeights[0], mix.upperWeights[1], mix.lowerWeights[0], mix.lowerWeights[1]}, high[4];
        for (int i = 0; i < 4; ++i) high[i] = low[i] / 128, low[i] %= 128;
        while (low[0] + low[1] + low[2] + low[3] > 0) {
            const ptrdiff_t largest = std::max_element(low, low + 4) - low;
            ++high[largest], low[largest] -= 128;
        }
        lows = {inTurns(low[0], low[1]), inTurns(low[2], low[3])};
        negatedHighs = {inTurns(-high[0], -high[1]), inTurns(-high[2], -high[3])}; // 128 would not fit
    }

    Register<uint8_t> thirtyTwoAmong(auto at, const uint8_t* upper, const uint8_t* lower) const
    {
        return Register<uint8_t>(everySecond(at(upper), at(lower)) | everySecond(at(upper + 1), at(lower + 1)) << 8);
    }

private:
    struct Weights
    {
        Register<int8_t> upper, lower;
    };

    static Register<int8_t> inTurns(int a, int b) { return Register<int8_t>(filled(uint16_t(uint8_t(a) | b << 8))); }

    // The samples 0, 2, 4, ...: the two neighbours of each lie side by side already.
    Register<uint16_t> everySecond(Register<uint8_t> upper, Register<uint8_t> lower) const
    {
        auto sum = [&](Weights w) { return pairProducts(upper, w.upper) + pairProducts(lower, w.lower); };
        return Register<uint16_t>((sum(lows) >> 7) - sum(negatedHighs) + 64) >> 7;
    }

    Weights lows, negatedHighs;
};

// For any pixels into floats.
class FloatMix
{
public:
    FloatMix(float fx, float fy)
        : fx(fx), fy(fy), upperLeft(fma(-fx, 1 - fy, 1 - fy)), upperRight(fma(-fy, fx, fx)),
          lowerLeft(fma(-fx, fy, fy)), lowerRight(fx * fy)
    {
    }

    struct Neighbours
    {
        Floats left, right;
    };

    template<int n, class T>
    static Neighbours neighboursAt(const T* p)
    {
        return {loadFirstAs<float, n>(p), loadFirstAs<float, n>(p + 1)};
    }
    static Neighbours repeated(float pixel) { return {filled(pixel), filled(pixel)}; }

    // Nothing is fused: the integers of `RoundedMix` depend on it.
    Floats among(Neighbours upper, Neighbours lower) const
    {
        return (upperLeft * upper.left + upperRight * upper.right)
               + (lowerLeft * lower.left + lowerRight * lower.right);
    }
    Floats along(Neighbours row) const { return fma(filled(1 - fx), row.left, fx * row.right); }
    Floats down(float upper, float lower) const { return filled((1 - fy) * upper + fy * lower); }
    Floats corner(float pixel) const { return filled(pixel); }

private:
    float fx, fy, upperLeft, upperRight, lowerLeft, lowerRight;
};

// For 16-bit pixels into their own type. Above and below the image the fraction of a result is cut off.
struct RoundedMix : FloatMix
{
    using FloatMix::FloatMix;

    Ints among(Neighbours upper, Neighbours lower) const { return rounded(FloatMix::among(upper, lower)); }
    Ints along(Neighbours row) const { return truncated(FloatMix::along(row)); }
    Ints down(float upper, float lower) const { return rounded(FloatMix::down(upper, lower)); }
    Ints corner(int pixel) const { return filled(pixel); }
};

// The same arithmetic beyond the image as in it: equal rows of pixels give equal rows of samples, to the last bit.
template<class Mix>
struct Evenly : Mix
{
    auto along(typename Mix::Neighbours row) const { return this->among(row, row); }
    auto down(auto upper, auto lower) const { return this->among(Mix::repeated(upper), Mix::repeated(lower)); }
    auto corner(auto pixel) const { return down(pixel, pixel); }
};

} // namespace qor::motion
