// A layer down smooths the source and samples it at the multiples of the rate, between four pixels each. It works as a
// stream of rows, each made on demand: a destination row asks for two sampled rows, a sampled row for its smoothed row,
// and that for a window of filtered source rows. So a source row is read before the destination row over it is written.
// At rate 2 there is nothing to interpolate, and only the pixels that are kept are smoothed.

#include "frame/entry.h"
#include "frame/rounding.h"
#include "pyramid/halve.h"
#include "pyramid/levels.h"
#include "pyramid/smoothing.h"
#include "qorcv/pyramid.h"

namespace qor::pyramid {
namespace {

// ---- Smoothed rows

template<class Passes>
class SmoothedRows
{
public:
    template<class T>
    SmoothedRows(const Image<const T>& src, const Layer& layer, Room& room)
        : passes{{src, layer, room.take<float, Room::alignment>(Passes::lineLength(src.width, layer.radius()))}},
          filtered(room, layer.kernelSize, passes.values()), window(room.take<const float*>(layer.kernelSize))
    {
    }

    void clear() const { filtered.clear(); }

    // Long enough for a smoothed row and a register more, and free between the calls of `make`.
    float* line() const { return passes.line; }

    // Without `flatten` small images take up to a third longer.
    [[gnu::flatten]] void make(ptrdiff_t y, typename Passes::Result* out, const Output& output) const
    {
        auto filter = [&](ptrdiff_t row, float* values) { passes.filter(row, values); };
        for (ptrdiff_t i = 0; i < passes.layer.kernelSize; ++i)
            window[i] = filtered.row(mirrored(y - passes.layer.radius() + i, passes.src.height), filter);
        passes.combine(window, out, output);
    }

private:
    Passes passes;
    RecentRows<float> filtered;
    const float** window;
};

// ---- Sampling

// Where pixel i of `count` samples a line of n.
struct Position
{
    ptrdiff_t index;
    float fraction; // may be slightly below 0
    bool hasNeighbour;

    Position(ptrdiff_t i, ptrdiff_t count, ptrdiff_t n, float rate)
    {
        const float product = rate * float(i);
        index = std::min(ptrdiff_t(product), n - 1);
        fraction = i == count - 1 ? product - float(index) : fma(float(i), rate, -float(index));
        hasNeighbour = index + 1 < n;
    }
};

// For integer images a half is added, and the result is to be truncated.
template<class T, class V>
V between(V a, V b, V fraction)
{
    if constexpr (std::is_same_v<T, float>) return fma(-0.0f - fraction, a - b, a);
    else return fma(1.0f - fraction, a, fma(fraction, b, V{} + 0.5f));
}

// The samples at eight indices and those behind them; with three channels, two pixels and their neighbours.
template<int channels>
Pair<float> samplesAt(const float* row, const uint32_t* indices)
{
    if constexpr (channels == 3) {
        const float *first = row + 3 * size_t(indices[0]), *second = row + 3 * size_t(indices[1]);
        return {loadHalves(first, second), loadHalves(first + 3, second + 3)};
    } else { // one load brings both neighbours, which is faster than gathering them
        auto both = [&](int i) { return valueAt<double>(row + indices[i]); };
        const auto a = Floats(Doubles{both(0), both(1), both(4), both(5)});
        const auto b = Floats(Doubles{both(2), both(3), both(6), both(7)});
        return {__builtin_shufflevector(a, b, 0, 2, 8, 10, 4, 6, 12, 14),
                __builtin_shufflevector(a, b, 1, 3, 9, 11, 5, 7, 13, 15)};
    }
}

template<class T, int channels>
void sampleRow(const float* row, ptrdiff_t width, float* out, ptrdiff_t count, const uint32_t* indices, float rate)
{
    auto sample = [](auto a, auto b, auto fraction) {
        const auto value = between<T>(a, b, fraction);
        return std::is_same_v<T, float> ? value : toFloats(truncated(value));
    };

    constexpr int perStep = channels == 1 ? 8 : 2;
    Floats pixels = toFloats(laneNumbers<int32_t> / (8 / perStep));
    for (ptrdiff_t i = 0; i < count - 1; i += perStep, pixels += float(perStep)) {
        const Pair<float> samples = samplesAt<channels>(row, indices + i);
        const Floats fractions = fma(pixels, filled(rate), -toFloats(truncated(pixels * rate)));
        const Floats values = sample(samples.low, samples.high, fractions);
        if constexpr (channels == 1) store(out + i, values);
        else storeHalves(out + 3 * i, out + 3 * i + 3, values);
    }

    const Position last(count - 1, count, width, rate);
    const float* from = row + last.index * channels;
    for (int c = 0; c < channels; ++c)
        out[(count - 1) * channels + c] =
            last.hasNeighbour ? sample(from[c], from[c + channels], last.fraction) : from[c];
}

// Writes a destination row from a formula over sampled rows.
template<class T, class Value>
void writeRow(T* out, ptrdiff_t n, const Output& output, const Value& value)
{
    if constexpr (std::is_same_v<T, float>) output.compute(out, 0, n, value);
    else
        computeRow(out, 0, n, [=](SixteenFrom at) {
            return halfByHalf(value(at), [](Floats eighths) { return fromEighths(truncated(eighths)); });
        });
}

// ---- The two ways down

template<class Passes, int channels, class T>
QorResult smoothAndSample(const Image<const T>& src, const Image<T>& dst, const Layer& layer)
{
    Room room = layer.room();
    const SmoothedRows<Passes> smoothed(src, layer, room);
    const RecentRows<float> sampled(room, 2, dst.values() + 1); // a pixel of three channels is stored as four values
    const ptrdiff_t indexCount = ptrdiff_t(roundedUp(dst.width, 8));
    uint32_t* const indices = room.take<uint32_t>(indexCount);
    if (!room.suffices()) return qorResultBadSize;

    smoothed.clear();
    sampled.clear();
    for (ptrdiff_t i = 0; i < indexCount; ++i)
        indices[i] = uint32_t(Position(i, dst.width, src.width, layer.rate).index);
    const Output output(dst);
    auto sample = [&](ptrdiff_t y, float* out) {
        smoothed.make(y, smoothed.line(), output);
        sampleRow<T, channels>(smoothed.line(), src.width, out, dst.width, indices, layer.rate);
    };
    for (ptrdiff_t y = 0; y < dst.height; ++y) {
        const Position place(y, dst.height, src.height, layer.rate);
        const float* upper = sampled.row(place.index, sample);
        if (place.hasNeighbour && place.fraction != 0) {
            const float* lower = sampled.row(place.index + 1, sample);
            writeRow(dst.row(y), dst.values(), output, [=, fraction = place.fraction](auto at) {
                return between<T, decltype(at(upper))>(at(upper), at(lower), fraction);
            });
        } else {
            writeRow(dst.row(y), dst.values(), output, [=](auto at) { return at(upper); });
        }
    }
    return qorResultOk;
}

template<class Passes, int channels, class T>
QorResult smoothEverySecond(const Image<const T>& src, const Image<T>& dst, const Layer& layer)
{
    Room room = layer.room();
    const SmoothedRows<Passes> smoothed(src, layer, room);
    if (!room.suffices()) return qorResultBadSize;

    if constexpr (std::is_same_v<Passes, IntegerSmoothing<uint8_t, channels, 2>>) {
        if (Halving<channels>::serves(src, layer)) {
            Halving<channels>::run(src, dst, layer, smoothed.line());
            return qorResultOk;
        }
    }
    smoothed.clear();
    const Output output(dst);
    for (ptrdiff_t y = 0; y < dst.height; ++y) smoothed.make(2 * y, dst.row(y), output);
    return qorResultOk;
}

template<template<class, int, int> class Passes, int channels, class T>
QorResult shrinkWith(const Image<const T>& src, const Image<T>& dst, const Layer& layer, bool halves)
{
    return halves ? smoothEverySecond<Passes<T, channels, 2>, channels>(src, dst, layer)
                  : smoothAndSample<Passes<T, channels, 1>, channels>(src, dst, layer);
}

template<int channels, class T>
QorResult shrink(const Image<const T>& src, const Image<T>& dst, const Layer& layer)
{
    // A rate that is nearly 2 counts as 2 where it leads to the same size.
    const bool halves = layer.rate > 1.99998 && layer.rate < 2.00002 && dst.width == src.width - src.width / 2
                        && dst.height == src.height - src.height / 2;
    if constexpr (std::is_same_v<T, float>) {
        return shrinkWith<FloatSmoothing, channels>(src, dst, layer, halves);
    } else {
        if (isSmall(src, layer.kernelSize)) return shrinkWith<SmallSmoothing, channels>(src, dst, layer, halves);
        return shrinkWith<IntegerSmoothing, channels>(src, dst, layer, halves);
    }
}

template<class T, int channels, class Size = QoriRegionSize>
QorResult layerDown(const T* source, IntOf<Size> srcStep, Size srcSize, T* destination, IntOf<Size> dstStep,
                    Size dstSize, QoriPyramidLayerDownState* state)
{
    const Image<const T> src = imageOf<channels>(source, srcStep, srcSize);
    const Image<T> dst = imageOf<channels>(destination, dstStep, dstSize);
    if (const QorResult fault = checkRun(src, dst, state)) return fault;
    const Layer layer(state);
    if (isEmpty(dst) || !isFiner(src, dst, layer.rate)) return qorResultBadSize;

    QorResult result;
    runQuietly([&] { result = shrink<channels>(src, dst, layer); });
    return result;
}

} // namespace

ENTRY(qoriPyramidLayerDown_8u_C1R, layerDown<uint8_t, 1>)
ENTRY(qoriPyramidLayerDown_8u_C3R, layerDown<uint8_t, 3>)
ENTRY(qoriPyramidLayerDown_16u_C1R, layerDown<uint16_t, 1>)
ENTRY(qoriPyramidLayerDown_16u_C3R, layerDown<uint16_t, 3>)
ENTRY(qoriPyramidLayerDown_32f_C1R, layerDown<float, 1>)
ENTRY(qoriPyramidLayerDown_32f_C3R, layerDown<float, 3>)
ENTRY(qoriPyramidLayerDown_32f_C1R_L, layerDown<float, 1, QoriRegionSizeL>)

} // namespace qor::pyramid
