// Applies a Haar stage to the candidates of a mask. They are gathered in groups of eight neighbouring pixels, each
// starting at the next candidate, and four groups from anywhere in the region go through all classifiers together,
// with their sums in registers. So one evaluator serves full masks and nearly empty ones; its loads are the limit.
#include "qorcv/detect.h"

#include "detect/stage.h"
#include "detect/table.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"
#include "frame/rounding.h"

namespace qor::detect {
namespace {

// ---- The arithmetic of a feature: it adds up weighted rectangles from 0, and is compared with threshold * norm

struct InFloats
{
    using Feature = Floats;

    static Floats rectangleSum(Floats a, Floats b, Floats c, Floats d) { return inPairs(a, b, c, d); }
    static Floats rectangleSum(Ints a, Ints b, Ints c, Ints d) { return toFloats(inPairs(a, b, c, d)); }
    static void add(Feature& feature, Floats sum, float weight) { feature = fma(sum, filled(weight), feature); }
    static Ints isBelow(Feature feature, float threshold, Floats norm) { return feature < norm * threshold; }
};

// The same with another order of the corners: see `columnsLeftToRight`.
struct LeftToRight : InFloats
{
    static Floats rectangleSum(Floats a, Floats b, Floats c, Floats d) { return ((a - b) - c) + d; }
};

// Products and their sums have 64 bits, and wrap.
struct InIntegers
{
    struct Feature
    {
        Register<uint64_t> even, odd;
    };
    int shift; // of the feature, to the left

    static Feature products(Ints v, int32_t factor)
    {
        auto ofLowHalves = [&](auto pairs) {
            return Register<uint64_t>(_mm256_mul_epi32(__m256i(pairs), __m256i(filled(factor))));
        };
        return {ofLowHalves(v), ofLowHalves(Register<uint64_t>(v) >> 32)};
    }
    static Ints rectangleSum(Ints a, Ints b, Ints c, Ints d) { return inPairs(a, b, c, d); }
    static void add(Feature& feature, Ints sum, int32_t weight)
    {
        const Feature terms = products(sum, weight);
        feature = {feature.even + terms.even, feature.odd + terms.odd};
    }
    Ints isBelow(Feature feature, int32_t threshold, Ints norm) const
    {
        using Signed = Register<int64_t>;
        const Feature limit = products(norm, threshold);
        const Ints even = Ints(Signed(feature.even << shift) < Signed(limit.even));
        const Ints odd = Ints(Signed(feature.odd << shift) < Signed(limit.odd));
        return __builtin_shufflevector(even, odd, 0, 9, 2, 11, 4, 13, 6, 15);
    }
};

// ---- The evaluator

// What one call works on. With a single table, `upright` and `tilted` are the same.
template<class T, class Value>
struct Scene
{
    Image<const T> upright, tilted;
    Image<const Value> norms;
    Image<uint8_t> mask;
    Stage<Value> stage;
    Value threshold;
};

// Neighbouring pixels from (x, y) on, with a bit for each candidate that the group answers for.
struct Group
{
    ptrdiff_t x, y;
    uint32_t candidates;
};
constexpr int groupsAtOnce = 4; // more are no faster
using Batch = std::array<Group, groupsAtOnce>;

// Two ways to read the elements of a group: eight, and the few that a narrower region has.
struct EightPixels
{
    static constexpr ptrdiff_t count = 8;
    auto operator()(const auto* p) const { return load(p); }
};
struct FewPixels
{
    ptrdiff_t count;
    auto operator()(const auto* p) const { return loadFirst(p, count); }
};

// Sets those of up to eight bytes to 0 whose bit is set, without a branch.
void clearBytes(uint8_t* p, ptrdiff_t count, uint32_t bits)
{
    uint64_t bytes = 0;
    std::memcpy(&bytes, p, count);
    bytes &= ~Register<uint64_t>(maskOf(bits))[0];
    std::memcpy(p, &bytes, count);
}

// Takes the rejected candidates of a batch from the mask, and counts the others. Without the attributes it takes a
// twentieth longer where few are left.
template<class Arithmetic, class T, class Value>
[[gnu::flatten, gnu::noinline]] int judge(const Scene<T, Value>& scene, Arithmetic arithmetic, const Batch& batch,
                                          auto read)
{
    const T* places[2][groupsAtOnce]; // in the upright table and in the tilted one
    Register<Value> norms[groupsAtOnce];
    for (int i = 0; i < groupsAtOnce; ++i) {
        const auto [x, y, candidates] = batch[i];
        places[0][i] = scene.upright.row(y) + x;
        places[1][i] = scene.tilted.row(y) + x;
        norms[i] = read(scene.norms.row(y) + x);
    }

    using Votes = Register<Wrapping<Value>>;
    Votes votes[groupsAtOnce] = {};
    for (const auto& classifier : scene.stage.classifiers) {
        const bool isTilted = classifier.isTilted;
        const auto at = held<groupsAtOnce>(places[isTilted]);
        typename Arithmetic::Feature feature[groupsAtOnce] = {};
        for (const auto& rectangle : scene.stage.rectanglesOf(classifier)) {
            const Corners corners = cornersOf(rectangle.region, isTilted, isTilted ? scene.tilted : scene.upright);
            for (int i = 0; i < groupsAtOnce; ++i) {
                auto corner = [&](ptrdiff_t offset) { return read(cornerAt(at[i], offset)); };
                const auto sum = arithmetic.rectangleSum(corner(corners.opposite), corner(corners.down),
                                                         corner(corners.across), corner(corners.origin));
                arithmetic.add(feature[i], sum, rectangle.weight);
            }
        }
        for (int i = 0; i < groupsAtOnce; ++i)
            votes[i] += Votes(choose(arithmetic.isBelow(feature[i], classifier.threshold, norms[i]),
                                     filled(classifier.ifBelow), filled(classifier.otherwise)));
    }

    int survivors = 0;
    for (int i = 0; i < groupsAtOnce; ++i) {
        const auto [x, y, candidates] = batch[i];
        const uint32_t rejected = candidates & bitsOf(Register<Value>(votes[i]) < scene.threshold);
        clearBytes(scene.mask.row(y) + x, read.count, rejected);
        survivors += std::popcount(candidates & ~rejected);
    }
    return survivors;
}

// ---- The walk over the mask

// With few candidates the time goes to cache misses. This asks for what the next row needs anew, below 64 pixels.
void prefetchBelow(const auto& scene, ptrdiff_t x, ptrdiff_t y, ptrdiff_t windowHeight)
{
    auto fetch = [x](const auto& image, ptrdiff_t row) {
        for (int line = 0; line < 4; ++line) prefetch(image.first + x, row * image.step + 64 * line);
    };
    fetch(scene.norms, y + 1);
    fetch(scene.upright, y + 1 + windowHeight);
    if (scene.tilted.first != scene.upright.first) fetch(scene.tilted, y + 1 + windowHeight);
}

// Gathers the candidates of the columns [from, to), which `read` fits into, and returns the number of survivors.
int64_t walk(const auto& scene, auto arithmetic, ptrdiff_t from, ptrdiff_t to, auto read)
{
    const ptrdiff_t windowHeight = scene.stage.window().height;
    Batch batch;
    int waiting = 0, groupsInRow = 0;
    int64_t survivors = 0;
    for (ptrdiff_t y = 0; y < scene.mask.height; ++y) {
        const bool isBusy = groupsInRow > 2; // going by the row above; an empty mask must not pay for prefetching
        groupsInRow = 0;
        const uint8_t* row = scene.mask.row(y);
        for (ptrdiff_t x = from; x < to; x += 64) {
            if (isBusy) prefetchBelow(scene, x, y, windowHeight);
            for (uint64_t marks = marksAt(row + x, to - x); marks; ++groupsInRow) {
                // At the end of a row a group moves left until it fits.
                const int first = std::countr_zero(marks);
                const ptrdiff_t start = std::min(x + first, to - read.count);
                batch[waiting++] = {start, y, uint32_t(uint8_t(marks >> first)) << (x + first - start)};
                marks &= ~(uint64_t(0xFF) << first);
                if (waiting == groupsAtOnce) {
                    survivors += judge(scene, arithmetic, batch, read);
                    waiting = 0;
                }
            }
        }
    }
    if (waiting == 0) return survivors;
    std::fill(batch.begin() + waiting, batch.end(), Group{batch[0].x, batch[0].y, 0}); // groups without candidates
    return survivors + judge(scene, arithmetic, batch, read);
}

// Pixels that are no candidates are evaluated too: what they raise must not reach the caller.
int64_t applyToColumns(const auto& scene, auto arithmetic, ptrdiff_t from, ptrdiff_t to)
{
    int64_t survivors = 0;
    runQuietly([&] {
        if (to - from >= EightPixels::count) survivors = walk(scene, arithmetic, from, to, EightPixels{});
        else if (to > from) survivors = walk(scene, arithmetic, from, to, FewPixels{to - from});
    });
    return survivors;
}

// With a single table of floats, the order of the corners depends on the column, and on the number of candidates that
// the caller announces: left to right in so many columns, in pairs in the rest.
ptrdiff_t columnsLeftToRight(QoriRegionSize roi, int32_t announced)
{
    const int64_t area = int64_t(roi.width) * roi.height;
    return roundedDown(roi.width, announced >= area / 4 ? 1 : announced >= area / 8 ? 4 : 16);
}

// ---- The calls

template<bool isMixed, class T, class Value>
QorResult apply(const T* src, int32_t srcStep, const T* tilt, int32_t tiltStep, const Value* norm, int32_t normStep,
                uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t* positive, Value threshold,
                const QoriHaarStageState* state, int32_t scaleFactor = 0)
{
    if (!positive || !state) return qorResultNullPointer;
    const auto upright = imageOf(src, srcStep, roi);
    auto tilted = imageOf(tilt, tiltStep, roi);
    const auto norms = imageOf(norm, normStep, roi);
    const auto candidates = imageOf(mask, maskStep, roi);
    if (const QorResult fault = checkImages(upright, tilted, norms, candidates)) return fault;
    if (scaleFactor > 0) return qorResultBadArgument;
    const Stage<Value> stage(state);
    if (!isMixed && stage.classifiers.empty()) return qorResultNullPointer;

    if (isMixed) tilted.first = tilted.row(1) + 1; // only a table of its own is read with this shift
    const Scene<T, Value> scene{upright, tilted, norms, candidates, stage, threshold};
    if constexpr (std::is_same_v<Value, int32_t>) {
        *positive = int32_t(applyToColumns(scene, InIntegers{int(-int64_t(scaleFactor) % 64)}, 0, roi.width));
    } else if constexpr (isMixed || std::is_same_v<T, int32_t>) {
        *positive = int32_t(applyToColumns(scene, InFloats{}, 0, roi.width));
    } else {
        const ptrdiff_t split = columnsLeftToRight(roi, *positive);
        *positive = int32_t(applyToColumns(scene, LeftToRight{}, 0, split)
                            + applyToColumns(scene, InFloats{}, split, roi.width));
    }
    return qorResultOk;
}

// The integer forms have a scale factor as their last argument.
template<class T, class Value, class... Factor>
QorResult applyMixed(const T* src, int32_t srcStep, const T* tilt, int32_t tiltStep, const Value* norm,
                     int32_t normStep, uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t* positive,
                     Value threshold, const QoriHaarStageState* state, Factor... scaleFactor)
{
    return apply<true>(src, srcStep, tilt, tiltStep, norm, normStep, mask, maskStep, roi, positive, threshold, state,
                       scaleFactor...);
}

template<class T, class Value, class... Factor>
QorResult applyPlain(const T* src, int32_t srcStep, const Value* norm, int32_t normStep, uint8_t* mask,
                     int32_t maskStep, QoriRegionSize roi, int32_t* positive, Value threshold,
                     const QoriHaarStageState* state, Factor... scaleFactor)
{
    return apply<false>(src, srcStep, src, srcStep, norm, normStep, mask, maskStep, roi, positive, threshold, state,
                        scaleFactor...);
}

} // namespace

ENTRY(qoriApplyHaarClassifier_32f_C1R, applyPlain<float, float>)
ENTRY(qoriApplyHaarClassifier_32s32f_C1R, applyPlain<int32_t, float>)
ENTRY(qoriApplyHaarClassifier_32s_C1RSfs, applyPlain<int32_t, int32_t, int32_t>)
ENTRY(qoriApplyMixedHaarClassifier_32f_C1R, applyMixed<float, float>)
ENTRY(qoriApplyMixedHaarClassifier_32s32f_C1R, applyMixed<int32_t, float>)
ENTRY(qoriApplyMixedHaarClassifier_32s_C1RSfs, applyMixed<int32_t, int32_t, int32_t>)

} // namespace qor::detect
