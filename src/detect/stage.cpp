// Builds the state of a Haar stage from the caller's arrays, tilts chosen classifiers, and tells how far it reaches.
// A rectangle is upright or tilted, as its classifier says: both ways to turn one lead to the same tilted kind.
#include "qorcv/detect.h"

#include "detect/stage.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include <algorithm>
#include <numeric>

namespace qor::detect {
namespace {

bool areValid(const int32_t* counts, int32_t length)
{
    return length > 0 && std::all_of(counts, counts + length, [](int32_t count) { return count > 0; });
}

int64_t sumOf(const int32_t* counts, int32_t length) { return std::accumulate(counts, counts + length, int64_t(0)); }

// The reported sizes are part of the interface, and more than a state needs.
QorResult stateSize(QorPixelType type, QoriRegionSize roi, const int32_t* counts, int32_t length, int32_t* size)
{
    constexpr Bytes perStage = 128, perClassifier = 32, perRectangle = 52;
    static_assert(sizeof(Classifier<float>) <= perClassifier && sizeof(Rectangle<float>) <= perRectangle);

    if (!counts || !size) return qorResultNullPointer;
    if (isEmpty(roi) || !areValid(counts, length)) return qorResultBadSize;
    if (type != qorPixel32s && type != qorPixel32f) return qorResultDataTypeUnsupported;
    const Bytes forFloats = type == qorPixel32f ? 16 + 2 * roundedUp(rowBytes<float>(roi.width, 1), 16) : 0;
    return answerSize(size, perStage + perClassifier * length + perRectangle * sumOf(counts, length) + forFloats);
}

// No corner leaves 32 bits, however the rectangle is tilted later.
bool isValid(QoriRegion r, bool isTilted)
{
    if (r.x < 0 || r.y < 0 || isEmpty(r)) return false;
    if (int64_t(r.x) + r.width > INT32_MAX || int64_t(r.y) + r.width + r.height > INT32_MAX) return false;
    return !isTilted || r.height <= r.x + 1;
}

// The order of classifiers is part of the results, for floats are added in it. An upright stage takes those of two
// rectangles, then those of three, then the rest; a tilted one keeps the caller's order.
constexpr int ranks = 3;
int rankOf(int32_t rectangleCount, bool isTilted)
{
    return isTilted || rectangleCount == 2 ? 0 : rectangleCount == 3 ? 1 : 2;
}

template<class Value, bool isTilted>
QorResult initialise(QoriHaarStageState* state, const QoriRegion* regions, const Value* weights,
                     const Value* thresholds, const Value* val1, const Value* val2, const int32_t* counts,
                     int32_t length)
{
    if (!state || !regions || !weights || !thresholds || !val1 || !val2 || !counts) return qorResultNullPointer;
    if (!areValid(counts, length)) return qorResultBadSize;
    if (!std::all_of(regions, regions + sumOf(counts, length), [](QoriRegion r) { return isValid(r, isTilted); }))
        return qorResultBadArgument;

    const auto stage = Stage<Value>::start(state, length);
    auto next = stage.classifiers.begin();
    for (int rank = 0; rank < ranks; ++rank)
        for (int32_t i = 0, first = 0; i < length; first += counts[i++]) {
            if (rankOf(counts[i], isTilted) != rank) continue;
            *next = {i, first, counts[i], isTilted, thresholds[i], val1[i], val2[i]};
            const auto rectangles = stage.rectanglesOf(*next++);
            for (int32_t k = 0; k < counts[i]; ++k) rectangles[k] = {regions[first + k], weights[first + k]};
        }
    return qorResultOk;
}

// Turned about its top left corner, a rectangle keeps its numbers. Turned about the bottom left one, its top right
// corner comes to the top, and its sides change places.
QoriRegion turnedUpwards(QoriRegion r) { return {r.x + r.width - r.height, r.y - r.width, r.height, r.width}; }

template<class Value>
QorResult tilt(const uint8_t* chosen, int32_t downwards, QoriHaarStageState* state)
{
    if (!state || !chosen) return qorResultNullPointer;
    const Stage<Value> stage(state);
    if (std::ranges::any_of(stage.classifiers, &Classifier<Value>::isTilted)) return qorResultBadArgument;

    for (auto& classifier : stage.classifiers) {
        classifier.isTilted = chosen[classifier.index] != 0;
        if (classifier.isTilted && !downwards)
            for (auto& rectangle : stage.rectanglesOf(classifier)) rectangle.region = turnedUpwards(rectangle.region);
    }
    return qorResultOk;
}

template<class Value>
QorResult windowSize(const QoriHaarStageState* state, QoriRegionSize* size)
{
    if (!state || !size) return qorResultNullPointer;
    *size = Stage<Value>(state).window();
    return qorResultOk;
}

} // namespace

ENTRY(qoriHaarClassifierGetSize, stateSize)
ENTRY(qoriHaarClassifierInit_32f, initialise<float, false>)
ENTRY(qoriHaarClassifierInit_32s, initialise<int32_t, false>)
ENTRY(qoriTiltedHaarClassifierInit_32f, initialise<float, true>)
ENTRY(qoriTiltedHaarClassifierInit_32s, initialise<int32_t, true>)
ENTRY(qoriTiltHaarFeatures_32f, tilt<float>)
ENTRY(qoriTiltHaarFeatures_32s, tilt<int32_t>)
ENTRY(qoriGetHaarClassifierSize_32f, windowSize<float>)
ENTRY(qoriGetHaarClassifierSize_32s, windowSize<int32_t>)

} // namespace qor::detect
