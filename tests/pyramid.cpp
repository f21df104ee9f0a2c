/*
 * Checks image pyramid layers by running them and comparing each pixel with a slow definition that
 * follows the same order of operations, roundings and shifts. A form bundles the entry points of
 * one pixel format; a Layer asks for the size of the state, allocates it, initialises it and only
 * then runs it. expectDefinition splits the source into one Plane per channel, puts each through
 * PlainDown or PlainUp and compares the results with the layer's output, so kernel and rate must
 * agree on both sides. Later tests pin worked numbers, state sizes, statuses for bad arguments and
 * the byte layout of pyramid descriptors.
 */
#include "frame/registers.h"

#include "support/border.h"
#include "support/faults.h"
#include "support/pixels.h"
#include "support/traps.h"

#include <cfenv>
#include <cfloat>
#include <qorcv/pyramid.h>
#include <vector>

using namespace kit;
using std::fma;

namespace {

using Kernel = std::vector<int>;
// The sums are 4, 16, 45 and 63. The first two divide the fixed-point scale evenly, while 45 and
// 63 leave remainders, so they also exercise the rounding of the taps.
const Kernel three{1, 2, 1}, binomial{1, 4, 6, 4, 1}, five{3, 11, 17, 11, 3}, seven{2, 7, 13, 19, 13, 7, 2};
// Negative outer taps let a result leave the pixel range, which brings the final clamp into play.
const Kernel sharp{-3, 5, 21, 5, -3}, fifteen{-1, -2, 0, 3, 8, 13, 18, 21, 18, 13, 8, 3, 0, -2, -1};

// ---- The seven forms, and their states

#define FORM(Name, Pixel, channelCount, SizeType, suffix)                                                              \
    struct Name                                                                                                        \
    {                                                                                                                  \
        using T = Pixel;                                                                                               \
        using Tap = std::conditional_t<sizeof(T) == 4, float, int16_t>;                                                \
        using Size = SizeType;                                                                                         \
        using Int = decltype(Size::width);                                                                             \
        static constexpr int channels = channelCount;                                                                  \
        static constexpr auto name = #suffix;                                                                          \
        static constexpr auto downSize = qoriPyramidLayerDownGetSize_##suffix;                                         \
        static constexpr auto downInit = qoriPyramidLayerDownInit_##suffix;                                            \
        static constexpr auto down = qoriPyramidLayerDown_##suffix;                                                    \
        static constexpr auto upSize = qoriPyramidLayerUpGetSize_##suffix;                                             \
        static constexpr auto upInit = qoriPyramidLayerUpInit_##suffix;                                                \
        static constexpr auto up = qoriPyramidLayerUp_##suffix;                                                        \
    }
// Tap follows the pixel: float for 4-byte pixels, int16_t for the others. Int follows the width
// field of Size, so byte counts have the same type as image sides.
FORM(Gray8, uint8_t, 1, QoriRegionSize, 8u_C1R);
FORM(Colour8, uint8_t, 3, QoriRegionSize, 8u_C3R);
FORM(Gray16, uint16_t, 1, QoriRegionSize, 16u_C1R);
FORM(Colour16, uint16_t, 3, QoriRegionSize, 16u_C3R);
FORM(GrayFloat, float, 1, QoriRegionSize, 32f_C1R);
FORM(ColourFloat, float, 3, QoriRegionSize, 32f_C3R);
// Same pixels as GrayFloat, but with 64-bit sides and byte counts. PlainUp recognises this form by
// the 8-byte Int, because its tap interpolation rounds differently.
FORM(GrayFloatL, float, 1, QoriRegionSizeL, 32f_C1R_L);

// The enumerators share their names with the form's members: plain down is the direction, F::down
// is the function.
enum Way { down, up };

// A state of exactly the reported size, which ends at an unreadable page.
template<class F, Way way>
struct Layer
{
    using T = typename F::T;

    // It is initialised first, from the static bytes(), and must live as long as state is used,
    // since the initialiser is given this memory for the state.
    WorkBuffer block;
    std::conditional_t<way == down, QoriPyramidLayerDownState, QoriPyramidLayerUpState>* state = nullptr;
    // Kept instead of asserted, because some kernels give a nonzero status and still a usable
    // state, as with asymmetric kernels.
    QorResult status;

    // The scratch size that the down query also reports is dropped here; the constructor sizes its
    // own scratch buffer.
    static size_t bytes(QoriRegionSize finest, int taps, float rate)
    {
        typename F::Int state = 0, buffer;
        if constexpr (way == down) F::downSize({finest.width, finest.height}, taps, &state, &buffer, rate);
        else F::upSize({finest.width, finest.height}, taps, &state, rate);
        return state;
    }

    Layer(QoriRegionSize finest, const Kernel& kernel, float rate, int offset = WorkBuffer::atPage)
        : block(bytes(finest, kernel.size(), rate), offset)
    {
        const std::vector<typename F::Tap> taps(kernel.begin(), kernel.end());
        const typename F::Size size{finest.width, finest.height};
        // Only going down needs scratch memory, here 16 bytes per pixel of the longer side. It is
        // freed when the constructor ends, so a run cannot rely on it.
        std::vector<uint8_t> buffer(way == down ? 16 * std::max(size.width, size.height) : 0);
        if constexpr (way == down)
            status = F::downInit(&state, size, taps.data(), taps.size(), 2, block.data(), buffer.data(), rate);
        else status = F::upInit(&state, size, taps.data(), taps.size(), 2, block.data(), rate);
    }

    // Sizes are passed apart from the images so that one image can be both source and destination,
    // or only a corner of an image can be used.
    QorResult run(const TestImage<T>& src, QoriRegionSize from, const TestImage<T>& dst, QoriRegionSize to) const
    {
        // Lives until the return, so it spans the library call and nothing of the comparison that
        // follows.
        const Traps traps;
        const typename F::Size a{from.width, from.height}, b{to.width, to.height};
        if constexpr (way == down) return F::down(src.data(), src.step(), a, dst.data(), dst.step(), b, state);
        else return F::up(src.data(), src.step(), a, dst.data(), dst.step(), b, state);
    }
    QorResult run(const TestImage<T>& src, const TestImage<T>& dst) const
    {
        return run(src, src.size(), dst, dst.size());
    }
};

template<class F>
TestImage<typename F::T> blank(QoriRegionSize size)
{
    return {size.width, size.height, F::channels};
}
// The seed depends on the size alone, so two calls with the same size give equal images.
// ServeLargerImagesOnlyWhereTheyFit uses this to keep a copy of what an image held before.
template<class F>
TestImage<typename F::T> noise(QoriRegionSize size)
{
    const auto image = blank<F>(size);
    Random(size.width * 1000 + size.height).fill(image);
    return image;
}

// The parameter is a copy, so it can serve as input and output of the same call without touching
// the caller's size.
QoriRegionSize below(QoriRegionSize size, float rate)
{
    EXPECT_EQ(qoriGetPyramidDownROI(size, &size, rate), 0);
    return size;
}

std::string describe(QoriRegionSize size, const Kernel& kernel, float rate)
{
    return (testing::Message() << size.width << "x" << size.height << " at rate " << rate << " with "
                               << testing::PrintToString(kernel))
        .GetString();
}

// ---- The definitions, one value at a time

// Doubles hold every intermediate value exactly.
struct Plane
{
    int width, height;
    std::vector<double> values;

    // Calls value for every pixel at once, row by row, and keeps only the numbers. Lambdas that
    // capture locals by reference are therefore fine here, even when the Plane is returned.
    Plane(int width, int height, auto value) : width(width), height(height)
    {
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) values.push_back(value(x, y));
    }
    // Accepts coordinates outside the plane and folds each axis back on its own, without repeating
    // the edge: with two samples, position -1 reads sample 1 and position 2 reads sample 0.
    // Filters can therefore ask for x + d without checking.
    double operator()(int x, int y) const
    {
        auto mirrored = [](int i, int n) { return standsFor(i, n, qoriEdgeMirror, false, false); };
        return values[mirrored(y, height) * width + mirrored(x, width)];
    }
};

// Scales the integer taps as the initialisers are expected to: floats to a sum of 1, integers to
// fixed point. The fixed-point scale is 8192, except for 16-bit images going down, where it is
// 4096.
template<class F>
std::vector<float> normalised(const Kernel& kernel, Way way)
{
    int sum = 0;
    for (const int tap : kernel) sum += tap;
    std::vector<float> taps;
    for (const int tap : kernel) {
        // A sum of 0 cannot be divided by, so the taps stay as they are. Otherwise, for binomial,
        // tap 4 of 16 going down gives 4 * 16384 / 16 = 4096, then 2048 for bytes (shift 1) or
        // 1024 for 16-bit pixels (shift 2). Going up, 4 * 4 / 32 * 8192 = 4096 is halved to 2048
        // for both.
        if (sum == 0) taps.push_back(tap);
        else if (sizeof(typename F::T) == 4) taps.push_back(float(tap) / sum);
        else if (way == down) taps.push_back(tap * 16384 / sum >> sizeof(typename F::T));
        else taps.push_back(int(fma(4.0f * tap / (2.0f * sum), 8192.0f, 0.5f)) >> 1);
    }
    return taps;
}

// Smooths rows, then columns, over the whole source, and only then picks or interpolates the
// coarser pixels. Integer forms carry eight times the pixel value between the column pass and the
// last step, to keep three fractional bits for the interpolation.
template<class F>
struct PlainDown
{
    using T = typename F::T;
    static constexpr bool isByte = sizeof(T) == 1, isFloat = sizeof(T) == 4;
    // The two shifts remove all but three bits of the tap scale. Bytes: two passes at 2^13 make
    // 2^26, and 8 + 15 = 23 leaves a factor of 8. 16-bit pixels: 2^24 less 10 + 11 = 21 leaves 8
    // as well.
    static constexpr int rowShift = isByte ? 8 : 10, shift = isByte ? 15 : 11;

    std::vector<float> taps;
    float rate;
    // Both are derived from taps, which must stay declared before them. Callers give only taps and
    // rate and let these defaults follow. The kernel length is odd, so r is the distance from the
    // centre to either end.
    int k = taps.size(), r = k / 2;

    // In all sums s(d) is the sample at distance d from the centre.
    float tap(int d) const { return taps[r + d]; }
    // The first product is rounded by itself, and each later one is added with a single rounding.
    // The order of the distances therefore changes the last bits and is part of the definition.
    // The order must not be empty.
    float fusedInOrder(std::vector<int> order, auto term) const
    {
        float sum = tap(order[0]) * float(term(order[0]));
        for (size_t i = 1; i < order.size(); ++i) sum = fma(tap(order[i]), float(term(order[i])), sum);
        return sum;
    }
    // Adds the two samples at the same distance first and multiplies once, by the tap on the
    // positive side. This needs a symmetric kernel, and the order lists distances from 0 up only.
    float fusedPairs(std::vector<int> order, auto s) const
    {
        return fusedInOrder(order, [&](int d) { return d == 0 ? float(s(0)) : float(s(-d)) + float(s(d)); });
    }
    // The shift applies to each product before it is added, which differs from shifting the sum:
    // two products of 200 with a shift of 8 give 0 + 0, while 400 >> 8 is 1.
    int64_t exactSum(auto s, int shiftEach = 0) const
    {
        int64_t sum = 0;
        for (int d = -r; d <= r; ++d) sum += int64_t(tap(d)) * int64_t(s(d)) >> shiftEach;
        return sum;
    }

    // One value of the row pass. Integers differ only in where the shift happens: small images
    // shift every product, others shift the finished sum. Floats add in an order that depends on
    // kernel length and channel count.
    double alongRow(auto s, bool small) const
    {
        if (!isFloat) return small ? exactSum(s, rowShift) : exactSum(s) >> rowShift;
        if (k == 3) return fusedInOrder({0, -1, 1}, s);
        if (F::channels == 3) {
            // Pairs at distances 1 and 2, then the centre, then from the far end inwards. For 15
            // taps that is 1, 2, 0, 7, 6, 5, 4, 3.
            std::vector order{1, 2, 0};
            for (int d = r; d >= 3; --d) order.push_back(d);
            return fusedPairs(order, s);
        }
        if (k == 5) return fusedInOrder({-2, -1, 0, 1, 2}, s);
        float sum = 0;
        int d = -r;
        // Whole groups of six are summed by themselves, from the highest distance down, and then
        // added. Seven taps make one group, 2 down to -3, and leave distance 3 for the loop below;
        // fifteen make two groups and leave 5, 6 and 7.
        for (int group = 0; group < (k - 1) / 6; ++group, d += 6)
            sum += fusedInOrder({d + 5, d + 4, d + 3, d + 2, d + 1, d}, s);
        for (; d <= r; ++d) sum += tap(d) * float(s(d));
        return sum;
    }

    // Unlike the row pass, this one does not depend on the channel count. Three taps start at the
    // centre, five use pairs in the order 1, 0, 2, and longer kernels add from top to bottom.
    float floatColumn(auto s) const
    {
        if (k <= 5) return k == 3 ? fusedInOrder({0, -1, 1}, s) : fusedPairs({1, 0, 2}, s);
        float sum = tap(-r) * float(s(-r));
        for (int d = 1 - r; d <= r; ++d) sum += tap(d) * float(s(d));
        return sum;
    }

    // One value of the column pass, as eight times the pixel. Grouped values are those in the full
    // groups of eight at the start of a row; the rest of the row is rounded by another rule.
    int64_t integerColumn(auto s, bool small, bool grouped) const
    {
        const int half = 1 << (shift - 1);
        // Small images use the exact sum, but only one-channel images are rounded to nearest;
        // three-channel ones round down.
        if (small) return (exactSum(s) + (F::channels == 1 ? half : 0)) >> shift;
        std::vector<int> order;
        for (int d = 0; d <= r; ++d) order.push_back(d);
        if (k == 5) order = grouped ? std::vector{2, 1, 0} : std::vector{1, 2, 0};
        // lrint follows the current rounding mode, while the return below always adds a half and
        // shifts. With the default mode a sum worth 2.5 gives 2 here and 3 there.
        if (grouped) return std::lrint(std::ldexp(fusedPairs(order, s), -shift));
        // Up to five taps the sum is made in floats and loses low bits before the half is added.
        // Longer kernels use the exact integer sum.
        return ((k <= 5 ? int64_t(fusedPairs(order, s)) : exactSum(s)) + half) >> shift;
    }

    // Interpolates sample i of count on a line of n, at position rate * i. The position must lie
    // within the line.
    double sample(int i, int count, int n, auto s) const
    {
        const float place = rate * i;
        const int index = place;
        // The last sample has no right neighbour, so it is taken as it is.
        if (index + 1 == n) return s(index);
        // The last output takes its fraction from the already rounded position, the others from a
        // fused product with one rounding. The two can differ in the last bits.
        const float f = i == count - 1 ? place - index : fma(float(i), rate, float(-index));
        const float a = s(index), b = s(index + 1);
        // With rate 1.5 and i = 1, index is 1 and f is 0.5. Integer samples 80 and 88 give 40 +
        // 44.5 = 84.5, truncated to 84. Floats are not rounded to whole numbers.
        return isFloat ? fma(-f, a - b, a) : std::trunc(fma(1 - f, a, fma(f, b, 0.5f)));
    }

    Plane operator()(const Plane& src, int channel, int width, int height) const
    {
        // Counts values, not pixels: a colour row of 23 pixels has 69 values, of which 64 are in
        // full groups of eight.
        const int w = src.width, h = src.height, groupedValues = w * F::channels / 8 * 8;
        // A side no longer than the kernel is enough. This is decided for each source, not for
        // each state, so it can change from one level to the next.
        const bool small = w <= k || h <= k;
        // Rates this close to 2 count as exactly 2 if the sides are halved, rounding up. Then
        // every second pixel is taken and nothing is interpolated: 1.99999 qualifies, 2.00003 does
        // not.
        const bool halves = std::abs(rate - 2.0) < 0.00002 && width == (w + 1) / 2 && height == (h + 1) / 2;
        const Plane rows(w, h, [&](int x, int y) { return alongRow([&](int d) { return src(x + d, y); }, small); });
        if (isByte && F::channels == 1 && k == 5 && halves && !small)
            return {width, height, [&](int x, int y) {
                        // This case goes from the column sum to the pixel in one step, with a
                        // shift of 15 + 3 = 18. The added 196608 is three quarters of 2^18, so a
                        // sum worth 10.25 already becomes 11.
                        const int64_t sum = exactSum([&](int d) { return rows(2 * x, 2 * y + d); });
                        return std::clamp<int64_t>((sum + 196608) >> 18, 0, 255);
                    }};

        const Plane smoothed(w, h, [&](int x, int y) -> double {
            auto s = [&](int d) { return rows(x, y + d); };
            if (isFloat) return floatColumn(s);
            // Bytes keep their eighths within 16 signed bits, so large taps saturate here, before
            // the interpolation. 16-bit pixels keep the wider value.
            const int64_t eighths = integerColumn(s, small, x * F::channels + channel < groupedValues);
            return isByte ? std::clamp<int64_t>(eighths, -32768, 32767) : eighths;
        });
        // Interpolates across for every source row, because the vertical step below needs two
        // neighbouring rows of the narrowed image.
        const Plane narrow(width, h,
                           [&](int x, int y) { return sample(x, width, w, [&](int i) { return smoothed(i, y); }); });
        return {width, height, [&](int x, int y) {
                    const double v =
                        halves ? smoothed(2 * x, 2 * y) : sample(y, height, h, [&](int i) { return narrow(x, i); });
                    // Integers are brought back from eighths, with halves rounded up: 84 becomes
                    // 88 >> 3 = 11. The clamp comes last, after all interpolation.
                    return isFloat ? v : std::clamp<double>((int(v) + 4) >> 3, 0, std::numeric_limits<T>::max());
                }};
    }
};

// Places each source sample at rate * t on the finer line and adds it to all positions the kernel
// reaches. Each position is then divided by the weights it received. Rows come first, then
// columns. One-channel images doubled with the binomial kernel take a shorter path with its own
// edge rule and rounding.
template<class F>
struct PlainUp
{
    using T = typename F::T;
    static constexpr bool isByte = sizeof(T) == 1, isFloat = sizeof(T) == 4, isLong = sizeof(typename F::Int) == 8;

    Kernel kernel;
    float rate;
    // Made from kernel, which must stay declared before it. The raw kernel is kept too, because
    // the choice of the doubling path compares it.
    std::vector<float> taps = normalised<F>(kernel, up);
    int half = taps.size() / 2;

    // What one sample adds to a sum, with tap j and a fraction f.
    double added(double sum, float v, int j, float f, bool alongRow) const
    {
        // Between two positions the weight is interpolated: with taps 2048 and 4096 and f = 0.5 it
        // is 3072. The branches compute the same weight with different roundings, one for each
        // kind of form. A nonzero f needs j to be at least 1, as tap j - 1 is read.
        const float tap = taps[j];
        if (f == 0) return isByte ? sum + double(tap) * v : fma(tap, v, float(sum));
        const float before = taps[j - 1];
        if (isLong) return fma(fma(f, before, (1 - f) * tap), v, float(sum));
        if (!isByte) return fma(-fma(f, tap - before, -tap), v, float(sum));
        // One channel multiplies both taps by the sample and then interpolates; three channels
        // interpolate the weight first.
        const float g = F::channels == 1 ? fma(f, fma(before, v, -(tap * v)), tap * v) : fma(f, before - tap, tap) * v;
        // Each contribution of a byte sample becomes a whole number before it is added: rounded
        // along rows, cut off along columns.
        return sum + std::trunc(double(g) + (alongRow ? 0.5 : 0));
    }

    // Scatters the samples s(t) over a line of n.
    std::vector<double> spread(int n, auto s, bool alongRow) const
    {
        std::vector<double> sums(n);
        std::vector<float> weights(n);
        // Samples this far outside the line can still reach into it; the source plane mirrors
        // them. Two taps on each side at rate 2 give 1 extra sample.
        const int r = half / rate + 0.5;
        // Runs further than the source needs, as n is the finer length. Samples without a position
        // on the line add nothing.
        for (int t = -r; t < n + r; ++t) {
            // Adding 100 in float can round the position onto a whole number. At rate 1.0000001
            // and t = -1 the sum becomes 99 and base is -1, although a plain floor would give -2;
            // f is then slightly below 0.
            const int base = std::floor(fma(rate, float(t), 100.0f)) - 100;
            const float f = fma(float(t), rate, float(-base));
            // With a fraction, position 0 of the kernel would need a tap before the first, so it
            // is left out.
            for (int j = f == 0 ? 0 : 1; j <= 2 * half; ++j) {
                const int p = base + j - half;
                if (p < 0 || p >= n) continue;
                sums[p] = added(sums[p], s(t), j, f, alongRow);
                if (f == 0) weights[p] += taps[j];
                else if (isLong) weights[p] = fma(1 - f, taps[j], fma(f, taps[j - 1], weights[p]));
                else weights[p] = fma(-f, taps[j] - taps[j - 1], weights[p] + taps[j]);
            }
        }
        for (int p = 0; p < n; ++p) {
            // A position that no sample reaches has weight 0. The weight then serves as the factor
            // itself, so the result is 0 and not a division of 0 by 0.
            const float inverse = std::abs(weights[p]) > FLT_MIN ? (isByte ? 32768 : 1) / weights[p] : weights[p];
            // The row pass leaves bytes at 2^15 >> 8 = 128 times their value, and the column pass
            // removes that together with its own 2^15, hence 7 + 15 = 22. A flat 100 with weight
            // 8192 is 819200 * 4 >> 8 = 12800 after the rows and 100 again after the columns.
            const int bits = alongRow ? 8 : 22;
            if (isByte) sums[p] = qor::truncated(fma(float(sums[p]), inverse, float(1 << (bits - 1)))) >> bits;
            else sums[p] = float(sums[p]) * inverse;
        }
        return sums;
    }

    // Eight times the values.
    static std::vector<double> doubled(int n, int samples, bool repeats, auto s)
    {
        std::vector<double> values;
        for (int p = 0, i = 0; p < n; i = ++p / 2) {
            // At the last sample the next one is either the same again or the mirrored one. For
            // the samples 0 and 64 this decides between 56 and 48 at position 2.
            const float a = s(i - 1), b = s(i), c = s(repeats && i + 1 == samples ? i : i + 1);
            // Even positions lie on a sample and see the taps 1, 6, 1; odd ones lie between two
            // samples and see 4, 4. Both sets add up to 8.
            values.push_back(p % 2 ? 4 * (b + c) : fma(b, 6.0f, a) + c);
        }
        return values;
    }

    // The channel is unused here, since rounding going up does not depend on a value's place in
    // the row.
    Plane operator()(const Plane& src, int, int width, int height) const
    {
        // Floats compare the scaled taps, so a multiple such as 2, 8, 12, 8, 2 also qualifies.
        // Bytes need exactly binomial, and 16-bit pixels never take this path.
        const bool doubles = F::channels == 1 && rate == 2
                             && (isFloat ? taps == normalised<F>(binomial, up) : isByte && kernel == binomial);
        const bool repeats = isByte || src.width == 1 || src.height == 1;
        std::vector<std::vector<double>> rows, columns;
        for (int y = 0; y < src.height; ++y) {
            auto s = [&](int t) { return src(t, y); };
            rows.push_back(doubles ? doubled(width, src.width, repeats, s) : spread(width, s, true));
        }
        const Plane wide(width, src.height, [&](int x, int y) { return rows[y][x]; });
        for (int x = 0; x < width; ++x) {
            auto s = [&](int t) { return wide(x, t); };
            columns.push_back(doubles ? doubled(height, src.height, repeats, s) : spread(height, s, false));
        }
        return {width, height, [&](int x, int y) {
                    // Two doubling passes leave 64 times the value; bytes add 32 to round to
                    // nearest. The general path has already divided by its weights.
                    const double v = doubles ? (columns[x][y] + (isByte ? 32 : 0)) / 64 : columns[x][y];
                    return isFloat ? v : std::clamp<double>(std::trunc(v), 0, std::numeric_limits<T>::max());
                }};
    }
};

// Runs a layer from one image into the other, and holds the result against the definition.
template<class F, Way way, class T>
void expectDefinition(const Layer<F, way>& layer, const TestImage<T>& src, const TestImage<T>& dst,
                      const Kernel& kernel, float rate)
{
    SCOPED_TRACE(F::name + (" from " + describe(src.size(), kernel, rate)));
    // Returns from this helper when the run fails, so an unwritten destination is never compared.
    ASSERT_EQ(layer.run(src, dst), 0);
    std::vector<Plane> expected;
    for (int c = 0; c < F::channels; ++c) {
        // Each channel is filtered as a plane of its own, yet all channels of a pixel come from
        // one run of the layer.
        const Plane plane(src.width, src.height, [&](int x, int y) { return src.at(x, y, c); });
        if (way == down)
            expected.push_back(PlainDown<F>{normalised<F>(kernel, down), rate}(plane, c, dst.width, dst.height));
        else expected.push_back(PlainUp<F>{kernel, rate}(plane, c, dst.width, dst.height));
    }
    EXPECT_TRUE(samePixels(dst, [&](int x, int y, int c) { return T(expected[c](x, y)); }));
}

// The size given is the finer one in both directions; the coarser side follows from the rate, so
// going up starts from the smaller image.
template<class F, Way way>
void expectDefinition(QoriRegionSize fine, const Kernel& kernel, float rate)
{
    const QoriRegionSize coarse = below(fine, rate);
    expectDefinition(Layer<F, way>(fine, kernel, rate), noise<F>(way == down ? fine : coarse),
                     blank<F>(way == down ? coarse : fine), kernel, rate);
}

// ---- Layers of every form

template<class F>
struct Layers : testing::Test
{
};
using Forms = testing::Types<Gray8, Colour8, Gray16, Colour16, GrayFloat, ColourFloat, GrayFloatL>;
TYPED_TEST_SUITE(Layers, Forms);

template<class F, Way way>
void expectDefinitionEverywhere()
{
    // 2, 8, 12, 8, 2 scales to the same taps as binomial. Bytes still take the general path for it
    // going up, which shows that the two paths are told apart by the raw kernel.
    for (const Kernel& kernel : {three, binomial, {2, 8, 12, 8, 2}, {1, 1, 1}, five, sharp, seven, fifteen})
        for (const float rate : {2.0f, 1.3f, 1.5f, 3.0f, 3.7f}) {
            const int k = kernel.size();
            // The sizes depend on k to fall on both sides of the limit for small images: a side of
            // k is small, a side of k + 1 no longer is.
            for (const QoriRegionSize size : {QoriRegionSize{1, 1},
                                              {2, 9},
                                              {23, 2},
                                              {k, k + 4},
                                              {37, k},
                                              {k + 1, k + 1},
                                              {k + 6, 18},
                                              {36, k + 2},
                                              {71, 20},
                                              {136, k + 1}})
                expectDefinition<F, way>(size, kernel, rate);
        }
}
TYPED_TEST(Layers, GoDownByTheDefinition) { expectDefinitionEverywhere<TypeParam, down>(); }
TYPED_TEST(Layers, GoUpByTheDefinition) { expectDefinitionEverywhere<TypeParam, up>(); }

TYPED_TEST(Layers, HaveRightRowEndsAtEveryWidth)
{
    // Covers all remainders of a row divided by eight, for one and three channels. Going down, the
    // heights 8 and 9 exceed the longest kernel, so only the width decides whether the image is
    // small.
    for (int width = 1; width <= 72; ++width)
        for (const Kernel& kernel : {three, binomial, seven}) {
            expectDefinition<TypeParam, down>({width, 8 + width % 2}, kernel, 2);
            expectDefinition<TypeParam, up>({width, 3 + width % 3}, kernel, 2);
        }
}

TYPED_TEST(Layers, ServeTheOddestRatesAndKernels)
{
    // 1.99999 and 2.00001 count as halving, 2.00003 does not. 1.0000001 is just above the rejected
    // rate 1, and 10 is the largest rate used here.
    for (const float rate : {1.99999f, 2.00001f, 2.00003f, 1.0000001f, 10.0f}) {
        for (const QoriRegionSize size : {QoriRegionSize{40, 12}, {41, 13}})
            expectDefinition<TypeParam, down>(size, binomial, rate);
        expectDefinition<TypeParam, up>({41, 32}, three, rate);
    }
    expectDefinition<TypeParam, down>({19, 9}, {100, -200, 100}, 1.5f); // a sum of 0
    expectDefinition<TypeParam, up>({19, 9}, {100, -200, 100}, 1.5f);
    Kernel wide(231);
    for (int i = 0; i < 231; ++i) wide[i] = 1 + std::min(i, 230 - i) % 7;
    // The kernel reaches 115 positions, so the first sample is t = -88, at -114.4. Adding 100
    // leaves it negative, where floor and truncation differ.
    expectDefinition<TypeParam, up>({9, 5}, wide, 1.3f); // samples land before position -100
}

TYPED_TEST(Layers, FillAllLevelsWithOneState)
{
    using F = TypeParam;
    const std::tuple<QoriRegionSize, Kernel, float> cases[] = {
        {{8, 100}, seven, 1.1f}, {{20, 150}, three, 1.1f}, {{3, 100}, three, 2}, {{150, 70}, binomial, 2}};
    // Each state is made once for the finest size and then serves all coarser levels. Sides shrink
    // past the kernel length on the way, so the state must handle both small and other images.
    for (const auto& [finest, kernel, rate] : cases) {
        const Layer<F, down> shrinking(finest, kernel, rate, 1);
        const Layer<F, up> growing(finest, kernel, rate, 1);
        // Ends at a single pixel. A side above 1 loses at least one pixel per level, even at rate
        // 1.1, so the loop terminates.
        for (QoriRegionSize size = finest; size.width * size.height > 1; size = below(size, rate)) {
            const auto fine = noise<F>(size);
            const auto coarse = blank<F>(below(size, rate));
            expectDefinition(shrinking, fine, coarse, kernel, rate);
            expectDefinition(growing, coarse, fine, kernel, rate);
        }
    }
}

// The room is tightest for thin images, short kernels and rates near 1.
TYPED_TEST(Layers, WorkInPlaceInTheTightestStates)
{
    using F = TypeParam;
    for (const auto& [kernel, rate] :
         {std::pair{three, 1.001f}, {binomial, 1.001f}, {binomial, 2}, {three, 2}, {seven, 10}})
        for (const int width : {1, 2, 3, 4, 6, 9, 17, 700})
            for (const int height : {1, 2, 3, 4, 6, 7, 33}) {
                const QoriRegionSize fine{width, height}, coarse = below(fine, rate);
                SCOPED_TRACE(describe(fine, kernel, rate));
                const auto image = noise<F>(fine);
                const auto lower = blank<F>(coarse), upper = blank<F>(fine);
                const Layer<F, down> shrinking(fine, kernel, rate);
                // The run into a separate image must come first, because the run in place
                // overwrites the corner of its own source.
                ASSERT_EQ(shrinking.run(image, lower), 0);
                ASSERT_EQ(shrinking.run(image, fine, image, coarse), 0);
                EXPECT_TRUE(samePixels(lower, image));
                const Layer<F, up> growing(fine, kernel, rate);
                ASSERT_EQ(growing.run(lower, upper), 0);
                // The corner of image now holds the coarse level, just compared with lower, so
                // both runs up start from the same pixels.
                ASSERT_EQ(growing.run(image, coarse, image, fine), 0);
                EXPECT_TRUE(samePixels(upper, image));
            }
}

TYPED_TEST(Layers, ServeLargerImagesOnlyWhereTheyFit)
{
    using F = TypeParam;
    const QoriRegionSize large{320, 480}, small{160, 240};
    for (const Kernel& kernel : {binomial, five}) {
        const auto fine = noise<F>(large), coarse = noise<F>(small), fineBefore = noise<F>(large),
                   coarseBefore = noise<F>(small);
        // A state made for one pixel must refuse the larger image instead of writing past its end.
        EXPECT_EQ((Layer<F, down>({1, 1}, kernel, 2).run(fine, coarse)), -6);
        EXPECT_EQ((Layer<F, down>({1, 1}, kernel, 1.5f).run(fine, large, fine, below(large, 1.5f))), -6);
        EXPECT_EQ((Layer<F, up>({1, 1}, kernel, 2).run(coarse, fine)), -6);
        EXPECT_EQ((Layer<F, up>({320, 1}, kernel, 2).run(fine, small, fine, large)), -6); // no room for a copy
        // Refused runs must leave both images untouched. This has to be checked before the two
        // runs below, which do succeed and write to fine.
        EXPECT_TRUE(samePixels(fine, fineBefore) && samePixels(coarse, coarseBefore));
        // The state has the width but only one row of height, and that is enough as long as source
        // and destination are separate.
        EXPECT_EQ((Layer<F, up>({320, 1}, kernel, 2).run(coarse, fine)), 0);
        EXPECT_EQ((Layer<F, up>(small, kernel, 2).run(fine, small, fine, large)), 0);
    }
}

TYPED_TEST(Layers, UseTheFirstHalfOfAnAsymmetricKernel)
{
    using F = TypeParam;
    const Layer<F, down> shrinking({20, 9}, {1, 2, 3}, 2);
    // This status comes with a working state, which is why the runs go ahead. Only the first half
    // and the centre count: 1, 2, 3 acts as 1, 2, 1.
    EXPECT_EQ(shrinking.status, 38);
    expectDefinition(shrinking, noise<F>({20, 9}), blank<F>({10, 5}), three, 2);
    const Layer<F, up> growing({20, 9}, {1, 4, 6, 4, 2}, 2);
    EXPECT_EQ(growing.status, 38);
    // Expected as 2, 8, 12, 8, 2 and not as binomial, because bytes must take the general path:
    // the kernel that was given is not exactly 1, 4, 6, 4, 1.
    expectDefinition(growing, noise<F>({10, 5}), blank<F>({20, 9}), {2, 8, 12, 8, 2}, 2);
}

// ---- What shows in few pixels

TEST(Down, RoundsTheLastValuesOfARowInTheirOwnWay)
{
    for (const Kernel& kernel : {five, seven}) {
        // Of 15 values, 8 form a full group and 7 are left for the other rounding. Bright pixels
        // make column sums near 2^28 to 2^30, beyond the 24 bits a float holds, so the order of
        // addition shows.
        const auto bright = blank<Gray16>({15, 3000});
        Random(1).fill(bright, 50000, 65535);
        expectDefinition(Layer<Gray16, down>(bright.size(), kernel, 1.1f), bright,
                         blank<Gray16>(below(bright.size(), 1.1f)), kernel, 1.1f);
    }
    // 12 and 21 colour pixels have 36 and 63 values, which leaves 4 and 7 after the full groups.
    for (const int width : {12, 21}) expectDefinition<Colour16, down>({width, 3000}, five, 2);
}

TEST(Down, FollowsTheCallersRoundingMode)
{
    // 64 colour pixels are 192 values, all in full groups, so each one goes through lrint and
    // depends on the mode.
    const auto src = noise<Colour8>({64, 40});
    const Layer<Colour8, down> layer(src.size(), binomial, 2);
    // Set after the state is made. The definition runs under the same mode, so its own fused sums
    // and lrint change along with the layer.
    std::fesetround(FE_DOWNWARD);
    expectDefinition(layer, src, blank<Colour8>({32, 20}), binomial, 2);
    // The mode belongs to the thread and would carry over to later tests. A failed assertion in
    // expectDefinition returns only from that helper, so this line is still reached.
    std::fesetround(FE_TONEAREST);
}

TEST(Down, SaturatesWithLargeTaps)
{
    expectDefinition<Gray8, down>({45, 40}, {0, -2, 2, 1, 2, -2, 0}, 1.3f);
    expectDefinition<Gray16, down>({45, 40}, {-1, 3, -1}, 1.3f);
    // The taps 2, 3, 2 alone can take a row to 7 * 8192 * 255 >> 8 = 57120, and in the column pass
    // the same three make 3275489280 of it, above 2^31.
    const Kernel wild{-3, 2, 3, 2, -3}; // some column sums leave 32 bits
    const auto src = blank<Gray8>({45, 40});
    // Fills with 0 and 1, then scales to 0 and 255, so that the extremes meet often.
    Random(1).fill(src, 0, 1);
    for (int y = 0; y < src.height; ++y)
        for (int x = 0; x < src.width; ++x) src.at(x, y) *= 255;
    expectDefinition(Layer<Gray8, down>(src.size(), wild, 2), src, blank<Gray8>({23, 20}), wild, 2);
}

TEST(Up, WritesLargeImagesPastTheCaches) { expectDefinition<GrayFloat, up>({1101, 1000}, binomial, 2); }

TEST(Up, KeepsAnInfinityWithinItsReach)
{
    const auto src = noise<ColourFloat>({12, 9});
    // Only one channel of one inner pixel is infinite. Multiplying it by a zero weight outside the
    // kernel's reach would give a NaN there, which the comparison would show.
    src.at(5, 4, 1) = INFINITY;
    expectDefinition(Layer<ColourFloat, up>({18, 13}, five, 1.5f), src, blank<ColourFloat>({18, 13}), five, 1.5f);
}

// Uses rows that are all alike and the same value in each channel, so the vertical pass does not
// disturb the numbers. The result is the first channel of the last row.
template<class F>
std::vector<float> lastRowUp(std::vector<float> row, int rows, const Kernel& kernel, int rate)
{
    const int width = row.size();
    // A single row stays a single row, which is a valid finer size for a side of 1.
    const auto src = blank<F>({width, rows}), dst = blank<F>({width * rate, rows == 1 ? 1 : rows * rate});
    for (int y = 0; y < rows; ++y)
        for (int i = 0; i < src.width * F::channels; ++i) src.row(y)[i] = row[i / F::channels];
    EXPECT_EQ((Layer<F, up>(dst.size(), kernel, rate).run(src, dst)), 0);
    row.clear();
    for (int x = 0; x < dst.width; ++x) row.push_back(dst.at(x, dst.height - 1));
    return row;
}

TEST(Up, GivesWorkedNumbers)
{
    using Row = std::vector<float>;
    // Sample -1 mirrors to 64, so the row is (64 + 0 + 64) / 8 = 16, then 4 * 64 / 8 = 32. At the
    // end the last sample is repeated: (0 + 384 + 64) / 8 = 56 and 4 * 128 / 8 = 64.
    EXPECT_EQ(lastRowUp<Gray8>({0, 64}, 2, binomial, 2), (Row{16, 32, 56, 64}));
    // The same input without repetition: past the end the mirror gives 0, so the last two values
    // are 384 / 8 = 48 and 256 / 8 = 32.
    EXPECT_EQ(lastRowUp<Colour8>({0, 64}, 2, binomial, 2), (Row{16, 32, 48, 32}));
    EXPECT_EQ(lastRowUp<GrayFloat>({0, 64}, 2, binomial, 2), (Row{16, 32, 48, 32}));
    // With only one row floats repeat the last sample as well: (20 + 180 + 30) / 8 = 28.75.
    EXPECT_EQ(lastRowUp<GrayFloat>({10, 20, 30}, 1, binomial, 2), (Row{12.5, 15, 20, 25, 28.75, 30}));
    EXPECT_EQ(lastRowUp<Gray16>({65535, 65535}, 2, binomial, 2), Row(4, 65535));
    // Samples land at 0 and 10 and reach one position each way; positions without weight stay 0.
    // The last 100 comes from a mirrored sample at position 20.
    EXPECT_EQ(lastRowUp<Gray8>({100, 200}, 1, three, 10),
              (Row{100, 100, 0, 0, 0, 0, 0, 0, 0, 200, 200, 200, 0, 0, 0, 0, 0, 0, 0, 100}));
}

// ---- Sizes and statuses

template<class F>
std::array<size_t, 4> stateSizes()
{
    using Down = Layer<F, down>;
    using Up = Layer<F, up>;
    return {Down::bytes({640, 480}, 5, 2), Down::bytes({9, 101}, 7, 1.5f), Down::bytes({5, 101}, 7, 2),
            Up::bytes({640, 480}, 5, 2)};
}

TEST(States, HaveTheirSizes)
{
    using Sizes = std::array<size_t, 4>;
    // Exact byte counts, since a caller allocates just this much. A change to what the state holds
    // shows up here first.
    EXPECT_EQ(stateSizes<Gray8>(), (Sizes{631390, 6248, 8038, 3127588}));
    EXPECT_EQ(stateSizes<Colour8>(), (Sizes{1891030, 13748, 12806, 9382116}));
    EXPECT_EQ(stateSizes<Gray16>(), (Sizes{1245850, 9606, 8178, 2815892}));
    EXPECT_EQ(stateSizes<Colour16>(), (Sizes{3734410, 22206, 13226, 8447028}));
    EXPECT_EQ(stateSizes<GrayFloat>(), (Sizes{1246108, 10048, 8472, 3745848}));
    EXPECT_EQ(stateSizes<ColourFloat>(), (Sizes{3734908, 23152, 14080, 11236856}));
    EXPECT_EQ(stateSizes<GrayFloatL>(), (Sizes{1246204, 10160, 8480, 3745864}));

    int32_t state = 0, buffer = -1;
    EXPECT_EQ(Gray8::downSize({5, 100}, 5, &state, &buffer, 2), 0);
    // A side no longer than the kernel needs no scratch buffer. One pixel wider it does, at 8
    // bytes per pixel of the longer side: 8 * 100 = 800.
    EXPECT_EQ(buffer, 0);
    EXPECT_EQ(Gray8::downSize({6, 100}, 5, &state, &buffer, 2), 0);
    EXPECT_EQ(buffer, 800);

    // Starts from -1 so that the check below can tell that refused queries write nothing.
    state = buffer = -1;
    // The pixels alone take 24000 * 15000 * 12 = 4320000000 bytes, more than a 32-bit count can
    // hold.
    EXPECT_EQ(ColourFloat::downSize({24000, 15000}, 5, &state, &buffer, 2), -232);
    EXPECT_EQ(Gray8::upSize({1, 1}, INT32_MAX, &state, 2), -232);
    EXPECT_TRUE(state == -1 && buffer == -1);
    int64_t longState, longBuffer;
    EXPECT_EQ(GrayFloatL::downSize({INT64_MAX, INT64_MAX}, 5, &longState, &longBuffer, 2), -232);
    EXPECT_EQ(GrayFloatL::upSize({INT64_MAX, INT64_MAX}, 5, &longState, 2), -232);
    // A NaN rate passes the size query, as does a huge width, because the count is 64 bits wide.
    // The run is what refuses NaN, with -5.
    EXPECT_EQ(GrayFloatL::downSize({1LL << 50, 9}, 5, &longState, &longBuffer, NAN), 0);
}

// The arguments of size queries and initialisers, and what may be wrong with them.
struct Arguments
{
    // The defaults form a valid call; each fault below changes one thing in it.
    QoriRegionSize size{9, 9};
    float rate = 2;
    int kernelSize = 3, mode = 2, topLevel = 1;
    std::array<int16_t, 3> taps{1, 2, 1};
    int missing = -1; // the number of a pointer that is null

    // Gives the pointer itself, or null when its number is the one marked missing. The numbers are
    // chosen by each lambda and count only the pointers that must not be null.
    template<class T>
    T* pointer(int number, T* p) const
    {
        return number == missing ? nullptr : p;
    }
};
template<int number>
const Fault<Arguments> null{-8, [](auto& a) { a.missing = number; }};
const Fault<Arguments> empty{-6, [](auto&a) { a.size.height = 0; }},
    huge{-232,
         [](auto&a) {
             a.size = {1 << 30, 9};
         }},
    lowRate{-5, [](auto&a) { a.rate = 1; }}, highRate{-5, [](auto&a) { a.rate = 10.5f; }},
    evenKernel{-5, [](auto&a) { a.kernelSize = 4; }}, shortKernel{-5, [](auto&a) { a.kernelSize = 1; }},
    badMode{-5, [](auto&a) { a.mode = 1; }},
    largeTap{-5,
             [](auto&a) {
                 // The sum is 1, so 5 becomes 5 * 16384 >> 1 = 40960 for bytes going down, and the
                 // same for any integer form going up. That does not fit in 16 signed bits.
                 a.taps = {-2, 5, -2};
             }},
    noLevels{-5, [](auto&a) { a.topLevel = 0; }};

TEST(States, AreCheckedInOrder)
{
    int32_t bytes = 0;
    QoriPyramidLayerDownState* shrinking = nullptr;
    QoriPyramidLayerUpState* growing = nullptr;
    uint8_t block[2000] = {};
    expectFaults<Arguments>({},
                            [&](auto a) {
                                return Gray8::downSize(a.size, a.kernelSize, a.pointer(0, &bytes), a.pointer(1, &bytes),
                                                       a.rate);
                            },
                            {null<0>, null<1>, empty, lowRate, highRate, evenKernel, shortKernel, huge});
    expectFaults<Arguments>({},
                            [&](auto a) { return Gray8::upSize(a.size, a.kernelSize, a.pointer(0, &bytes), a.rate); },
                            {empty, lowRate, evenKernel, null<0>, huge});
    expectFaults<Arguments>({},
                            [&](auto a) {
                                // The scratch buffer has no number here, since it may be null when
                                // the image is small.
                                return Gray8::downInit(a.pointer(0, &shrinking), a.size, a.pointer(1, a.taps.data()),
                                                       a.kernelSize, a.mode, a.pointer(2, block), block, a.rate);
                            },
                            {badMode, null<0>, null<1>, null<2>, empty, lowRate, evenKernel, huge, largeTap});
    expectFaults<Arguments>({},
                            [&](auto a) {
                                // The expected order differs between entry points: the mode comes
                                // last among the simple arguments here, but first in downInit.
                                return Gray16::upInit(a.pointer(0, &growing), a.size, a.pointer(1, a.taps.data()),
                                                      a.kernelSize, a.mode, a.pointer(2, block), a.rate);
                            },
                            {empty, lowRate, evenKernel, null<0>, null<1>, null<2>, badMode, huge, largeTap});
    // All outputs started at zero, so this shows that no refused call wrote a size, a state
    // pointer or a byte of the block.
    EXPECT_TRUE(!bytes && !shrinking && !growing && std::ranges::count(block, 0) == sizeof block);

    const int16_t taps[] = {-2, 5, -2}; // they fit at the scale of 16-bit images
    // Width 4 exceeds the three taps, so the missing scratch buffer is an error. Width 3 needs
    // none, and null is accepted.
    EXPECT_EQ(Gray16::downInit(&shrinking, {4, 9}, taps, 3, 2, block, nullptr, 2), -8);
    EXPECT_EQ(Gray16::downInit(&shrinking, {3, 9}, taps, 3, 2, block, nullptr, 2), 0);
    expectDefinition<Gray16, up>({9, 9}, {-1, 3, -1}, 2); // these fit once they are halved
}

template<Way way>
void expectChecksOfRun(auto run, QoriRegionSize from, QoriRegionSize to)
{
    // The second state is initialised with a NaN rate; only running with it gives an error.
    const Layer<Gray16, way> layer({8, 8}, three, 2), withNaN({8, 8}, three, NAN);
    uint16_t pixels[2][100] = {};
    struct Run
    {
        uint16_t *src, *dst;
        int srcStep, dstStep;
        QoriRegionSize from, to;
        decltype(layer.state) state, stateWithNaN;
    };
    // Steps of 20 bytes leave room for a width of 9, so the wrong width is reported as a size and
    // not as a step. The height drops by 2 because, going up from 4 at rate 2, both 7 and 8 are
    // allowed; 6 is the first to fail. A step of 21 is long enough but not a whole number of
    // 2-byte pixels.
    expectFaults<Run>({pixels[0], pixels[1], 20, 20, from, to, layer.state, withNaN.state},
                      [&](const Run& a) { return run(a.src, a.srcStep, a.from, a.dst, a.dstStep, a.to, a.state); },
                      {{-8, [](auto& a) { a.src = nullptr; }},
                       {-8, [](auto& a) { a.dst = nullptr; }},
                       {-8, [](auto& a) { a.state = nullptr; }},
                       {-6, [](auto& a) { a.from.width = 0; }},
                       {-16, [](auto& a) { a.srcStep = 2 * a.from.width - 2; }},
                       {-16, [](auto& a) { a.dstStep = 2 * a.to.width - 2; }},
                       {-108, [](auto& a) { a.srcStep = 21; }},
                       {-108, [](auto& a) { a.dstStep = 21; }},
                       {-5, [](auto& a) { a.state = a.stateWithNaN; }},
                       {-6, [](auto& a) { a.to.width += 1; }},
                       {-6, [](auto& a) { a.to.height -= 2; }},
                       {-6, [](auto& a) { a.to.height = 0; }}});
}

TEST(Runs, AreCheckedInOrder)
{
    expectChecksOfRun<down>(Gray16::down, {8, 8}, {4, 4});
    expectChecksOfRun<up>(Gray16::up, {4, 4}, {8, 8});
}

// ---- Levels

TEST(Levels, EverySideLiesInTheRangeAboveItsCoarserSide)
{
    for (const float rate : {1.0001f, 1.1f, 1.5f, 1.99999f, 2.0f, 3.7f, 10.0f})
        for (int side = 1; side < 3000; ++side) {
            // Goes up to 209932999, still within int but far beyond 2^24, where floats no longer
            // hold every whole number.
            const int tall = side * 70001;
            const QoriRegionSize coarse = below({side, tall}, rate);
            QoriRegionSize least, most;
            ASSERT_EQ(qoriGetPyramidUpROI(coarse, &least, &most, rate), 0);
            const int s = coarse.width;
            // At rate 2 a coarse side of 4 may come from 7 or 8. The s + 1 matters for rates near
            // 1, where the product alone would allow a finer side that is not larger. A side of 1
            // may also stay 1.
            ASSERT_EQ(least.width, s == 1 ? 1 : std::max(int((s - 1) * rate) + 1, s + 1));
            ASSERT_EQ(most.width, std::max(int(s * rate), s + 1));
            ASSERT_TRUE(least.width <= side && side <= most.width && least.height <= tall && tall <= most.height);
        }
    EXPECT_EQ(below({100, 6}, 1.1f).width, 91);
    EXPECT_EQ(below({100, 6}, NAN).height, 5);

    QoriRegionSizeL coarse, least{}, most{};
    EXPECT_EQ(qoriGetPyramidDownROI_L({INT64_MAX, 1LL << 40}, &coarse, 2), 0);
    // The coarse width is about 2^62, and doubling it leaves the 64-bit range. The outputs stay as
    // they were.
    EXPECT_EQ(qoriGetPyramidUpROI_L(coarse, &least, &most, 2), -232);
    EXPECT_EQ(least.height, 0);
    // With the width set to 1 the same height passes, and 2^39 doubles back to 2^40.
    EXPECT_EQ(qoriGetPyramidUpROI_L({1, coarse.height}, &least, &most, 2), 0);
    EXPECT_EQ(most.height, 1LL << 40);
}

template<class Levels, class Size>
void expectDescriptor(auto getSize, auto init, int wanted, int top)
{
    decltype(Size::width) bytes, bufferBytes;
    ASSERT_EQ(getSize(&bytes, &bufferBytes, wanted, {640, 480}, 2), 0);
    EXPECT_EQ(bytes, 152 + 52 * top);
    EXPECT_EQ(bufferBytes, 640 * int(sizeof(Size)));
    const WorkBuffer block(bytes, 1), buffer(bufferBytes);
    // Copies the block before init runs, so bytes that init should leave alone are compared as
    // well, not just the fields written.
    std::vector<uint8_t> expected(block.data(), block.data() + bytes);
    Levels* pyramid;
    ASSERT_EQ(init(&pyramid, wanted, {640, 480}, block.data(), buffer.data(), 2), 0);
    EXPECT_EQ((void*)pyramid, block.data());

    // Copies bytes instead of assigning through a pointer, because the offsets below are odd.
    auto put = [&](size_t offset, auto value) { std::memcpy(&expected[offset], &value, sizeof value); };
    // The tables follow each other: sizes, image pointers, scales, steps. With top 10 and 8-byte
    // sizes they begin at 55, 151, 247 and 343.
    const size_t sizes = 47 + sizeof(Size), images = sizes + sizeof(Size) * (top + 2);
    const size_t scales = images + 8 * top + 16, steps = scales + 8 * top + 16;
    // Four of the five pointers are given; the fifth is therefore null and is expected to be so.
    put(0,
        std::array<void*, 5>{block.data() + images, block.data() + sizes, block.data() + scales, block.data() + steps});
    put(40, top);
    for (int i = 0; i <= top; ++i) {
        // Halves the side and rounds up at each level: 480, 240, 120, 60, 30, 15, 8. Level 0 gives
        // back 640 by 480.
        put(sizes + sizeof(Size) * i, Size{(639 >> i) + 1, (479 >> i) + 1});
        put(images + 8 * i, (void*)nullptr);
        put(scales + 8 * i, std::ldexp(1.0, -i));
        put(steps + sizeof bytes * i, decltype(bytes)(0));
    }
    EXPECT_TRUE(sameValues(std::span(block.data(), bytes), expected));
}

TEST(Levels, AreLaidOutBehindTheirHeader)
{
    // Asking for 20 levels gives 10, since 640 reaches a side of 1 after ten halvings.
    for (const auto& [wanted, top] : {std::pair{20, 10}, {1, 1}}) {
        expectDescriptor<QoriPyramidLevels, QoriRegionSize>(qoriPyramidGetSize, qoriPyramidInit, wanted, top);
        expectDescriptor<QoriPyramidLevelsL, QoriRegionSizeL>(qoriPyramidGetSize_L, qoriPyramidInit_L, wanted, top);
    }
}

TEST(Levels, AreCheckedInOrder)
{
    QoriRegionSize size{};
    int32_t bytes = 0;
    QoriPyramidLevels* pyramid = nullptr;
    // Exactly the size for one level above the finest: 152 + 52 * 1 = 204.
    uint8_t block[204];
    expectFaults<Arguments>({}, [&](auto a) { return qoriGetPyramidDownROI(a.size, a.pointer(0, &size), a.rate); },
                            {null<0>, empty, lowRate});
    expectFaults<Arguments>(
        {}, [&](auto a) { return qoriGetPyramidUpROI(a.size, a.pointer(0, &size), a.pointer(1, &size), a.rate); },
        {null<0>, null<1>, empty, highRate, huge});
    expectFaults<Arguments>({},
                            [&](auto a) {
                                return qoriPyramidGetSize(a.pointer(0, &bytes), a.pointer(1, &bytes), a.topLevel,
                                                          a.size, a.rate);
                            },
                            {null<0>, null<1>, empty, noLevels, lowRate, huge});
    expectFaults<Arguments>({},
                            [&](auto a) {
                                return qoriPyramidInit(a.pointer(0, &pyramid), a.topLevel, a.size, a.pointer(1, block),
                                                       a.pointer(2, block), a.rate);
                            },
                            {null<0>, null<1>, null<2>, empty, lowRate, noLevels});
    // Refused calls must leave all outputs at their starting values.
    EXPECT_TRUE(!size.width && !bytes && !pyramid);
}

} // namespace
