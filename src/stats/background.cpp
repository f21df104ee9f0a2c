// A background that is learned from frame to frame. Each pixel keeps up to `capacity` colours, the heaviest first: a
// weight, a mean colour and one variance for its three channels. Eight pixels are worked on at once, one a lane.
#include "qorcv/stats.h"

#include "frame/entry.h"
#include "stats/pixels.h"

namespace qor::stats {
namespace {

// ---- Lanes. A choice of lanes has all bits set in those that it means.

using Lanes = __m256i;

__m256 all(float value) { return _mm256_set1_ps(value); }
template<int predicate>
Lanes compare(__m256 a, __m256 b)
{
    return _mm256_castps_si256(_mm256_cmp_ps(a, b, predicate));
}
Lanes less(__m256 a, __m256 b) { return compare<_CMP_LT_OQ>(a, b); }
Lanes atMost(__m256 a, __m256 b) { return compare<_CMP_LE_OQ>(a, b); }
Lanes isZero(__m256 a) { return compare<_CMP_EQ_OQ>(a, __m256{}); }
Lanes above(__m256i a, int b) { return _mm256_cmpgt_epi32(a, _mm256_set1_epi32(b)); }
bool any(Lanes lanes) { return _mm256_movemask_epi8(lanes); }

__m256 choose(Lanes which, __m256 yes, __m256 no) { return _mm256_blendv_ps(no, yes, _mm256_castsi256_ps(which)); }
__m256i choose(Lanes which, __m256i yes, __m256i no) { return _mm256_blendv_epi8(no, yes, which); }

// Writes some of eight values. What the others hold at this moment is written back: they may belong to another plane.
void put(float* p, Lanes which, __m256 values) { _mm256_storeu_ps(p, choose(which, values, _mm256_loadu_ps(p))); }

__m128i asBytes(__m256i values)
{
    const __m128i words = _mm_packus_epi32(_mm256_castsi256_si128(values), _mm256_extracti128_si256(values, 1));
    return _mm_packus_epi16(words, words);
}

struct Colour
{
    __m256 channels[3];

    __m256& operator[](int i) { return channels[i]; }
    const __m256& operator[](int i) const { return channels[i]; }
};

// x2 * y2 + (x0 * y0 + x1 * y1)
__m256 product(const Colour& x, const Colour& y) { return fma(x[2], y[2], fma(x[0], y[0], x[1] * y[1])); }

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

    Colour colour(ptrdiff_t rank) const
    {
        return {_mm256_loadu_ps(mean(rank, 0)), _mm256_loadu_ps(mean(rank, 1)), _mm256_loadu_ps(mean(rank, 2))};
    }
    void put(ptrdiff_t rank, Lanes which, const Colour& colour, __m256 variance) const
    {
        for (int i = 0; i < 3; ++i) stats::put(mean(rank, i), which, colour[i]);
        stats::put(this->variance(rank), which, variance);
    }
    void swapWithAbove(ptrdiff_t rank, Lanes which) const
    {
        for (int i = 0; i < members; ++i) {
            float *lower = weight(rank) + i * pixels, *upper = weight(rank - 1) + i * pixels;
            const __m256 risen = _mm256_loadu_ps(lower);
            stats::put(lower, which, _mm256_loadu_ps(upper));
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

Bytes stateBytes(QoriRegionSize roi, int capacity)
{
    const Bytes pixels = Bytes(roi.width) * roi.height, components = pixels * capacity;
    return 3 * roundedUp(8 * capacity, 32) + roundedUp(pixels, 32) + 2 * roundedUp(4 * components, 32)
           + roundedUp(16 * components, 32) + 416;
}

QorResult checkCapacity(QoriRegionSize roi, int capacity)
{
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    if (capacity < 1 || capacity > mostComponents) return qorResultBadArgument;
    return qorResultOk;
}

QorResult stateSize(QoriRegionSize roi, int capacity, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (const QorResult fault = checkCapacity(roi, capacity)) return fault;
    return answerSize(size, stateBytes(roi, capacity));
}

QorResult init(QoriRegionSize roi, int capacity, const QoriBackgroundMixtureModel* model,
               QoriBackgroundMixtureState* state)
{
    if (!model || !state) return qorResultNullPointer;
    if (const QorResult fault = checkCapacity(roi, capacity)) return fault;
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
    __m256 learning, keeping, pruning;
};

Rates ratesOf(const Mixture& mixture, double learningRate)
{
    double rate = learningRate;
    if (!(rate >= 0) || mixture.frames == 1) {
        const int64_t frames = std::min<int64_t>(2 * int64_t(mixture.frames), mixture.model.frameWindow);
        rate = 1 / double(std::max<int64_t>(frames, 1));
    }
    return {all(float(rate)), all(1 - float(rate)), all(float(mixture.model.weightDecay * rate))};
}

struct Found
{
    Lanes background{}; // pixels that show their background
    Lanes matched{};    // pixels that a component has learned
};

// The components adapt to the colours of their pixels.
Found adapt(const Components& at, __m256i remaining, const Colour& colour, const QoriBackgroundMixtureModel& model,
            const Rates& rates)
{
    Found found;
    __m256 total{};
    for (int rank = 0;; ++rank) {
        const Lanes live = above(remaining, rank);
        if (!any(live)) break;
        __m256 weight = _mm256_fmsub_ps(_mm256_loadu_ps(at.weight(rank)), rates.keeping, rates.pruning);
        Lanes matches{};
        if (const Lanes searching = live & ~found.matched; any(searching)) {
            Colour mean = at.colour(rank), away;
            __m256 variance = _mm256_loadu_ps(at.variance(rank));
            for (int i = 0; i < 3; ++i) away[i] = mean[i] - colour[i];
            const __m256 distance = product(away, away);
            found.background |= searching & less(total, all(model.backgroundWeightShare))
                                & less(distance, all(model.backgroundMatchFactor) * variance);
            matches = searching & less(distance, all(model.updateMatchFactor) * variance);
            if (any(matches)) {
                found.matched |= matches;
                weight = choose(matches, weight + rates.learning, weight);
                // At a rate of 0 a component may still have no weight at all; then it stays as it is.
                const __m256 part = choose(isZero(weight), __m256{}, rates.learning / weight);
                for (int i = 0; i < 3; ++i) mean[i] = _mm256_fnmadd_ps(away[i], part, mean[i]);
                variance = fma(distance - variance, part, variance);
                variance = _mm256_min_ps(all(model.maxVariance), _mm256_max_ps(all(model.minVariance), variance));
                at.put(rank, matches, mean, variance);
            }
        }
        const Lanes pruned = live & less(weight, rates.pruning);
        put(at.weight(rank), live, choose(pruned & ~matches, __m256{}, weight));
        total += choose(live & ~pruned, weight, __m256{});
        remaining = _mm256_add_epi32(remaining, pruned);

        Lanes rising = matches;
        for (int r = rank; r > 0; --r) {
            rising &= atMost(_mm256_loadu_ps(at.weight(r - 1)), weight);
            if (!any(rising)) break;
            at.swapWithAbove(r, rising);
        }
    }

    const __m256 divisor = choose(isZero(total), all(1), total);
    for (int rank = 0; any(above(remaining, rank)); ++rank)
        put(at.weight(rank), above(remaining, rank), _mm256_loadu_ps(at.weight(rank)) / divisor);
    return found;
}

// A new component for some pixels: their last one, of `count`.
void create(const Components& at, Lanes which, __m256i count, const Colour& colour,
            const QoriBackgroundMixtureModel& model, const Rates& rates)
{
    int ranks = 0;
    for (Lanes live; any(live = which & above(count, ranks)); ++ranks) {
        const Lanes heavier = above(count, ranks + 1), last = live & ~heavier;
        const __m256 first = ranks ? rates.learning : all(1);
        put(at.weight(ranks), live, choose(heavier, _mm256_loadu_ps(at.weight(ranks)) * rates.keeping, first));
        at.put(ranks, last, colour, all(model.initialVariance));
    }
    for (int rank = ranks - 1; rank > 0; --rank) {
        const Lanes notAbove = compare<_CMP_NGT_UQ>(_mm256_loadu_ps(at.weight(rank - 1)), rates.learning);
        const Lanes rising = which & above(count, rank) & notAbove;
        if (any(rising)) at.swapWithAbove(rank, rising);
    }
}

// Shadows are darker than the background, but of its colour.
Lanes findShadows(const Components& at, Lanes searching, __m256i count, const Colour& colour,
                  const QoriBackgroundMixtureModel& model)
{
    Lanes shadows{};
    __m256 total{};
    for (int rank = 0; any(searching &= above(count, rank)); ++rank) {
        const Colour mean = at.colour(rank);
        const __m256 size = product(mean, mean);
        const __m256 projected = product(colour, mean);
        searching &= ~isZero(size);
        const Lanes darker =
            searching & atMost(projected, size) & atMost(all(model.shadowBrightnessMin) * size, projected);
        if (any(darker)) {
            const __m256 brightness = projected / size;
            Colour away;
            for (int i = 0; i < 3; ++i) away[i] = _mm256_fmsub_ps(brightness, mean[i], colour[i]);
            const __m256 variance = _mm256_loadu_ps(at.variance(rank));
            const __m256 limit = all(model.backgroundMatchFactor) * variance * brightness * brightness;
            shadows |= darker & less(product(away, away), limit);
            searching &= ~shadows;
        }
        total += _mm256_loadu_ps(at.weight(rank));
        searching &= ~less(all(model.backgroundWeightShare), total);
    }
    return shadows;
}

Colour coloursOf(const uint8_t* eightPixels)
{
    const __m256i bytes = _mm256_loadu2_m128i((const __m128i*)(eightPixels + 8), (const __m128i*)eightPixels);
    Colour colour;
    for (int i = 0; i < 3; ++i) {
        // Four pixels in each half: from its first byte on, and from its fifth.
        const __m256i places = _mm256_add_epi32(_mm256_setr_epi32(0, 3, 6, 9, 4, 7, 10, 13), _mm256_set1_epi32(i));
        colour[i] = _mm256_cvtepi32_ps(_mm256_shuffle_epi8(bytes, places | _mm256_set1_epi32(int(0x80808000))));
    }
    return colour;
}

// ---- Frames

template<class... T>
QorResult checkFrame(const QoriBackgroundMixtureState* state, QoriRegionSize roi, const Image<T>&... images)
{
    if (!state || (!images.first || ...)) return qorResultNullPointer;
    if (((images.step < 1) || ...)) return qorResultStepTooSmall;
    if (roi.width < 1 || roi.height < 1) return qorResultBadSize;
    if (ptrdiff_t(roi.width) * roi.height > mixtureIn(state)->pixels) return qorResultBadSize;
    return checkSteps(images...);
}

// Calls work(y, x, n, index, inside) for every eight pixels of a row, and for the `n` left over at its end. `index` is
// their place in the planes, `inside` chooses their lanes.
template<class Work>
void forEachEight(QoriRegionSize roi, Work work)
{
    const __m256i lane = _mm256_setr_epi32(0, 1, 2, 3, 4, 5, 6, 7);
    for (ptrdiff_t y = 0; y < roi.height; ++y)
        for (ptrdiff_t x = 0; x < roi.width; x += 8) {
            const ptrdiff_t n = std::min<ptrdiff_t>(8, roi.width - x);
            work(y, x, n, y * roi.width + x, _mm256_cmpgt_epi32(_mm256_set1_epi32(int(n)), lane));
        }
}

QorResult markForeground(const uint8_t* src, int srcStep, uint8_t* dst, int dstStep, QoriRegionSize roi,
                         QoriBackgroundMixtureState* state, const QoriBackgroundMixtureModel* newModel,
                         double learningRate)
{
    const auto frame = imageOf<3>(src, srcStep, roi);
    const auto marks = imageOf<1>(dst, dstStep, roi);
    if (const QorResult fault = checkFrame(state, roi, frame, marks)) return fault;
    Mixture& mixture = *mixtureIn(state);
    if (newModel && (newModel->numGaussians < 1 || newModel->numGaussians > mixture.capacity))
        return qorResultBadArgument;

    if (newModel) mixture.model = *newModel;
    mixture.frames += mixture.frames < std::numeric_limits<uint32_t>::max();
    const QoriBackgroundMixtureModel model = mixture.model;
    const Rates rates = ratesOf(mixture, learningRate);
    const __m256i most = _mm256_set1_epi32(model.numGaussians);

    forEachEight(roi, [&](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, ptrdiff_t index, Lanes inside) {
        uint8_t copy[24] = {};
        const uint8_t* pixels = frame.row(y) + 3 * x;
        if (n < 8) {
            std::copy_n(pixels, 3 * n, copy);
            pixels = copy;
        }
        const Colour colour = coloursOf(pixels);

        const Components at{mixture.components + index, mixture.pixels};
        uint8_t* counts = mixture.counts + index;
        const __m256i countsBefore = integers(counts);
        __m256i count = _mm256_min_epi32(countsBefore, most);
        const Found found = adapt(at, count & inside, colour, model, rates);
        if (const Lanes unknown = inside & ~found.matched; any(unknown)) {
            count = _mm256_min_epi32(_mm256_sub_epi32(count, unknown), most);
            create(at, unknown, count, colour, model, rates);
        }
        _mm_storel_epi64((__m128i*)counts, asBytes(choose(inside, count, countsBefore)));

        const Lanes foreground = inside & ~found.background;
        __m256i mark = foreground & _mm256_set1_epi32(255);
        if (model.detectShadows && any(foreground))
            mark = choose(findShadows(at, foreground, count, colour, model), _mm256_set1_epi32(model.shadowMaskValue),
                          mark);
        uint8_t bytes[16];
        _mm_storeu_si128((__m128i*)bytes, asBytes(mark));
        std::copy_n(bytes, n, marks.row(y) + x);
    });
    return qorResultOk;
}

QorResult renderBackground(uint8_t* dst, int dstStep, QoriRegionSize roi, const QoriBackgroundMixtureState* state)
{
    const auto image = imageOf<3>(dst, dstStep, roi);
    if (const QorResult fault = checkFrame(state, roi, image)) return fault;
    const Mixture& mixture = *mixtureIn(state);

    forEachEight(roi, [&](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, ptrdiff_t index, Lanes inside) {
        const Components at{mixture.components + index, mixture.pixels};
        const __m256i count = integers(mixture.counts + index);
        __m256 total{};
        Colour sums{};
        Lanes live = inside;
        for (int rank = 0; any(live &= above(count, rank)); ++rank) {
            const __m256 weight = choose(live, _mm256_loadu_ps(at.weight(rank)), __m256{});
            const Colour mean = at.colour(rank);
            total += weight;
            for (int i = 0; i < 3; ++i) sums[i] = choose(live, fma(weight, mean[i], sums[i]), sums[i]);
            live &= ~less(all(mixture.model.backgroundWeightShare), total);
        }
        const Lanes empty = isZero(total); // no components, or none with a weight
        __m256i pixels{};
        for (int i = 0; i < 3; ++i) {
            const __m256 mean = choose(empty, __m256{}, sums[i] / total);
            const __m256i value = _mm256_cvtps_epi32(_mm256_min_ps(all(255), mean));
            pixels |= _mm256_slli_epi32(_mm256_max_epi32(value, __m256i{}), 8 * i);
        }
        const __m256i close =
            _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 2, 4, 5, 6, 8, 9, 10, 12, 13, 14, -1, -1, -1, -1));
        pixels = _mm256_shuffle_epi8(pixels, close);
        uint8_t bytes[28];
        _mm_storeu_si128((__m128i*)bytes, _mm256_castsi256_si128(pixels));
        _mm_storeu_si128((__m128i*)(bytes + 12), _mm256_extracti128_si256(pixels, 1));
        std::copy_n(bytes, 3 * n, image.row(y) + 3 * x);
    });
    return qorResultOk;
}

} // namespace

ENTRY(qoriFGMMGetBufferSize_8u_C3R, stateSize)
ENTRY(qoriFGMMInit_8u_C3R, init)
ENTRY(qoriFGMMForeground_8u_C3R, markForeground)
ENTRY(qoriFGMMBackground_8u_C3R, renderBackground)

} // namespace qor::stats
