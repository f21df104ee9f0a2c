// A background that is learned from frame to frame. Each pixel keeps up to `capacity` colours, the heaviest first: a
// weight, a mean colour and one variance for its three channels. Eight pixels are worked on at once, one a lane.
#include "qorcv/stats.h"

#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "frame/shuffles.h"

namespace qor::stats {
namespace {

using Lanes = Mask<float>; // some of the eight pixels

// Writes some of eight values. What the others hold at this moment is written back: they may belong to another plane.
void put(float* p, Lanes which, Floats values) { store(p, choose(which, values, load(p))); }

struct Colour
{
    Floats channels[3];

    Floats& operator[](int i) { return channels[i]; }
    const Floats& operator[](int i) const { return channels[i]; }
};

// x2 * y2 + (x0 * y0 + x1 * y1)
Floats product(const Colour& x, const Colour& y) { return fma(x[2], y[2], fma(x[0], y[0], x[1] * y[1])); }

// ---- The state in the caller's memory

// One plane of floats for each member of a component and each rank. The planes touch.
struct Components
{
    float* first;
    ptrdiff_t pixels;

    static constexpr int members = 5;

    float* weight(ptrdiff_t rank) const { return first + rank * members * pixels; }
    float* mean(ptrdiff_t rank, int channel) const { return weight(rank) + (1 + channel) * pixels; }
    float* variance(ptrdiff_t rank) const { return mean(rank, 3); }

    Colour colour(ptrdiff_t rank) const { return {load(mean(rank, 0)), load(mean(rank, 1)), load(mean(rank, 2))}; }
    void put(ptrdiff_t rank, Lanes which, const Colour& colour, Floats variance) const
    {
        for (int i = 0; i < 3; ++i) stats::put(mean(rank, i), which, colour[i]);
        stats::put(this->variance(rank), which, variance);
    }
    void swapWithAbove(ptrdiff_t rank, Lanes which) const
    {
        for (int i = 0; i < members; ++i) {
            float *lower = weight(rank) + i * pixels, *upper = weight(rank - 1) + i * pixels;
            const Floats risen = load(lower);
            stats::put(lower, which, load(upper));
            stats::put(upper, which, risen);
        }
    }
};

struct Mixture
{
    QoriBackgroundMixtureModel model; // in force, with the number of components in use
    int32_t capacity;
    uint32_t frames;
    ptrdiff_t pixels;
    uint8_t* counts; // of the components of each pixel
    float* components;
};

Mixture* mixtureIn(const QoriBackgroundMixtureState* state)
{
    return Workspace(const_cast<QoriBackgroundMixtureState*>(state)).take<Mixture>(1, 32);
}

constexpr int mostComponents = 255;

QorResult stateSize(QoriRegionSize roi, int capacity, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (capacity < 1 || capacity > mostComponents) return qorResultBadArgument;
    const Bytes pixels = Bytes(roi.width) * roi.height, components = pixels * capacity;
    return answerSize(size, 3 * roundedUp(8 * capacity, 32) + roundedUp(pixels, 32) + 2 * roundedUp(4 * components, 32)
                                + roundedUp(16 * components, 32) + 416);
}

QorResult init(QoriRegionSize roi, int capacity, const QoriBackgroundMixtureModel* model,
               QoriBackgroundMixtureState* state)
{
    if (!model || !state) return qorResultNullPointer;
    int32_t size;
    if (const QorResult fault = stateSize(roi, capacity, &size)) return fault;
    const ptrdiff_t pixels = ptrdiff_t(roi.width) * roi.height;
    Workspace block(state);
    Mixture& mixture = *block.take<Mixture>(1, 32);
    uint8_t* counts = block.take<uint8_t>(pixels + 7); // eight are read and written at once, also at the end
    mixture = {*model, capacity, 0, pixels, counts, block.take<float>(pixels * capacity * Components::members)};
    mixture.model.numGaussians = capacity;
    std::fill_n(counts, pixels, 0);
    return qorResultOk;
}

// ---- Learning a frame

struct Rates
{
    Floats learning, keeping, pruning;
};

Rates ratesOf(const Mixture& mixture, double learningRate)
{
    double rate = learningRate;
    if (!(rate >= 0) || mixture.frames == 1) {
        const int64_t frames = std::min<int64_t>(2 * int64_t(mixture.frames), mixture.model.frameWindow);
        rate = 1 / double(std::max<int64_t>(frames, 1));
    }
    return {filled(float(rate)), filled(1 - float(rate)), filled(float(mixture.model.weightDecay * rate))};
}

struct Found
{
    Lanes background{}; // pixels that show their background
    Lanes matched{};    // pixels that a component has learned
};

// The components adapt to the colours of their pixels.
Found adapt(const Components& at, Ints remaining, const Colour& colour, const QoriBackgroundMixtureModel& model,
            const Rates& rates)
{
    Found found;
    Floats total{};
    for (int rank = 0;; ++rank) {
        const Lanes live = remaining > rank;
        if (!any(live)) break;
        Floats weight = fma(load(at.weight(rank)), rates.keeping, -rates.pruning);
        Lanes matches{};
        if (const Lanes searching = live & ~found.matched; any(searching)) {
            Colour mean = at.colour(rank), away;
            Floats variance = load(at.variance(rank));
            for (int i = 0; i < 3; ++i) away[i] = mean[i] - colour[i];
            const Floats distance = product(away, away);
            found.background |=
                searching & (total < model.backgroundWeightShare) & (distance < model.backgroundMatchFactor * variance);
            matches = searching & (distance < model.updateMatchFactor * variance);
            if (any(matches)) {
                found.matched |= matches;
                weight = choose(matches, weight + rates.learning, weight);
                // At a rate of 0 a component may still have no weight at all; then it stays as it is.
                const Floats part = weight == 0 ? 0 : rates.learning / weight;
                for (int i = 0; i < 3; ++i) mean[i] = fma(-away[i], part, mean[i]);
                variance = fma(distance - variance, part, variance);
                variance = smaller(model.maxVariance, larger(model.minVariance, variance));
                at.put(rank, matches, mean, variance);
            }
        }
        const Lanes pruned = live & (weight < rates.pruning);
        put(at.weight(rank), live, choose(pruned & ~matches, Floats{}, weight));
        total += choose(live & ~pruned, weight, Floats{});
        remaining += pruned; // a mask counts -1

        Lanes rising = matches;
        for (int r = rank; r > 0; --r) {
            rising &= load(at.weight(r - 1)) <= weight;
            if (!any(rising)) break;
            at.swapWithAbove(r, rising);
        }
    }

    const Floats divisor = total == 0 ? 1 : total;
    for (int rank = 0; any(remaining > rank); ++rank)
        put(at.weight(rank), remaining > rank, load(at.weight(rank)) / divisor);
    return found;
}

// A new component for some pixels: their last one, of `count`.
void create(const Components& at, Lanes which, Ints count, const Colour& colour,
            const QoriBackgroundMixtureModel& model, const Rates& rates)
{
    int ranks = 0;
    for (Lanes live; any(live = which & (count > ranks)); ++ranks) {
        const Lanes heavier = count > ranks + 1, last = live & ~heavier;
        const Floats first = ranks ? rates.learning : filled(1.0f);
        put(at.weight(ranks), live, choose(heavier, load(at.weight(ranks)) * rates.keeping, first));
        at.put(ranks, last, colour, filled(model.initialVariance));
    }
    for (int rank = ranks - 1; rank > 0; --rank) {
        const Lanes notAbove = ~(load(at.weight(rank - 1)) > rates.learning);
        const Lanes rising = which & (count > rank) & notAbove;
        if (any(rising)) at.swapWithAbove(rank, rising);
    }
}

// Shadows are darker than the background, but of its colour.
Lanes findShadows(const Components& at, Lanes searching, Ints count, const Colour& colour,
                  const QoriBackgroundMixtureModel& model)
{
    Lanes shadows{};
    Floats total{};
    for (int rank = 0; any(searching &= count > rank); ++rank) {
        const Colour mean = at.colour(rank);
        const Floats size = product(mean, mean);
        const Floats projected = product(colour, mean);
        searching &= size != 0;
        const Lanes darker = searching & (projected <= size) & (model.shadowBrightnessMin * size <= projected);
        if (any(darker)) {
            const Floats brightness = projected / size;
            Colour away;
            for (int i = 0; i < 3; ++i) away[i] = fma(brightness, mean[i], -colour[i]);
            const Floats variance = load(at.variance(rank));
            const Floats limit = model.backgroundMatchFactor * variance * brightness * brightness;
            shadows |= darker & (product(away, away) < limit);
            searching &= ~shadows;
        }
        total += load(at.weight(rank));
        searching &= ~(total > model.backgroundWeightShare);
    }
    return shadows;
}

Colour coloursOf(const uint8_t* eightPixels)
{
    const auto bytes = loadHalves(eightPixels, eightPixels + 8);
    // Four pixels in each half: from its first byte on, and from its fifth. The upper bytes of a lane are cleared.
    constexpr Ints places = Ints{0, 3, 6, 9, 4, 7, 10, 13} | int(0x80808000);
    Colour colour;
    for (int i = 0; i < 3; ++i) colour[i] = toFloats(Ints(shuffledInHalves(bytes, Register<int8_t>(places + i))));
    return colour;
}

// Writes the first n of eight pixels, each of which lies in the lower three bytes of a lane.
void storeColours(uint8_t* out, Ints pixels, ptrdiff_t n)
{
    constexpr int8_t close[16] = {0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14};
    uint8_t bytes[28];
    storeHalves(bytes, bytes + 12, shuffledInHalves(Register<uint8_t>(pixels), loadHalves(close, close)));
    std::copy_n(bytes, 3 * n, out);
}

// ---- Frames

template<class... T>
QorResult checkFrame(const QoriBackgroundMixtureState* state, QoriRegionSize roi, const Image<T>&... images)
{
    if (!state || (!images.first || ...)) return qorResultNullPointer;
    if (((images.step < 1) || ...)) return qorResultStepTooSmall;
    if (isEmpty(roi)) return qorResultBadSize;
    if (ptrdiff_t(roi.width) * roi.height > mixtureIn(state)->pixels) return qorResultBadSize;
    return checkSteps(images...);
}

// Calls work(y, x, n, index, inside) for every eight pixels of a row, and for the `n` left over at its end. `index` is
// their place in the planes, `inside` chooses their lanes.
template<class Work>
void forEachEight(QoriRegionSize roi, const Work& work)
{
    runQuietly([&] {           // lanes that have no component divide all the same, and compute with stale memory
        const Work own = work; // no store can change a copy: else a still scene takes a tenth longer
        const ptrdiff_t width = roi.width, height = roi.height;
        for (ptrdiff_t y = 0; y < height; ++y) {
            for (ptrdiff_t x = 0; x < width; x += 8) {
                const ptrdiff_t n = std::min<ptrdiff_t>(8, width - x);
                own(y, x, n, y * width + x, firstLanes<float>(n));
            }
        }
    });
}

QorResult markForeground(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, QoriRegionSize roi,
                         QoriBackgroundMixtureState* state, const QoriBackgroundMixtureModel* newModel,
                         double learningRate)
{
    const auto frame = imageOf<3>(src, srcStep, roi);
    const auto marks = imageOf(dst, dstStep, roi);
    if (const QorResult fault = checkFrame(state, roi, frame, marks)) return fault;
    Mixture& mixture = *mixtureIn(state);
    if (newModel && (newModel->numGaussians < 1 || newModel->numGaussians > mixture.capacity))
        return qorResultBadArgument;

    if (newModel) mixture.model = *newModel;
    mixture.frames += mixture.frames < std::numeric_limits<uint32_t>::max();
    const QoriBackgroundMixtureModel model = mixture.model;
    const Rates rates = ratesOf(mixture, learningRate);
    const Ints most = filled(model.numGaussians);

    forEachEight(roi, [=, &mixture](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, ptrdiff_t index, Lanes inside) {
        uint8_t copy[24] = {};
        const uint8_t* pixels = frame.row(y) + 3 * x;
        if (n < 8) {
            std::copy_n(pixels, 3 * n, copy);
            pixels = copy;
        }
        const Colour colour = coloursOf(pixels);

        const Components at{mixture.components + index, mixture.pixels};
        uint8_t* counts = mixture.counts + index;
        const Ints countsBefore = loadAs<int32_t>(counts);
        Ints count = smaller(countsBefore, most);
        const Found found = adapt(at, count & inside, colour, model, rates);
        if (const Lanes unknown = inside & ~found.matched; any(unknown)) {
            count = smaller(count - unknown, most);
            create(at, unknown, count, colour, model, rates);
        }
        storePacked(counts, choose(inside, count, countsBefore));

        const Lanes foreground = inside & ~found.background;
        Ints mark = foreground & 255;
        if (model.detectShadows && any(foreground))
            mark =
                choose(findShadows(at, foreground, count, colour, model), filled<int32_t>(model.shadowMaskValue), mark);
        storePacked(n == 8 ? marks.row(y) + x : copy, mark);
        if (n < 8) std::copy_n(copy, n, marks.row(y) + x);
    });
    return qorResultOk;
}

QorResult renderBackground(uint8_t* dst, int dstStep, QoriRegionSize roi, const QoriBackgroundMixtureState* state)
{
    const auto image = imageOf<3>(dst, dstStep, roi);
    if (const QorResult fault = checkFrame(state, roi, image)) return fault;
    const Mixture& mixture = *mixtureIn(state);

    forEachEight(roi, [=, &mixture](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, ptrdiff_t index, Lanes inside) {
        const Components at{mixture.components + index, mixture.pixels};
        const Ints count = loadAs<int32_t>(mixture.counts + index);
        Floats total{};
        Colour sums{};
        Lanes live = inside;
        for (int rank = 0; any(live &= count > rank); ++rank) {
            const Floats weight = choose(live, load(at.weight(rank)), Floats{});
            const Colour mean = at.colour(rank);
            total += weight;
            for (int i = 0; i < 3; ++i) sums[i] = choose(live, fma(weight, mean[i], sums[i]), sums[i]);
            live &= ~(total > mixture.model.backgroundWeightShare);
        }
        Ints pixels{};
        for (int i = 0; i < 3; ++i) {
            const Floats mean = total == 0 ? 0 : sums[i] / total; // no components, or none with a weight
            pixels |= larger(rounded(smaller(255, mean)), 0) << 8 * i;
        }
        storeColours(image.row(y) + 3 * x, pixels, n);
    });
    return qorResultOk;
}

} // namespace

ENTRY(qoriFGMMGetBufferSize_8u_C3R, stateSize)
ENTRY(qoriFGMMInit_8u_C3R, init)
ENTRY(qoriFGMMForeground_8u_C3R, markForeground)
ENTRY(qoriFGMMBackground_8u_C3R, renderBackground)

} // namespace qor::stats
