// The state of an inpainting: all that follows from the mask, the distances and the radius, so that it is found once
// for any number of pictures. That is the box, the disk of neighbours, the tiles near the mask with their copies of
// mask and distances, and the order of filling.

#include "distance/inpaint/order.h"
#include "distance/map.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"
#include "frame/rounding.h"
#include "morphology/sizes.h"
#include "qorcv/distance.h"

#include <new>

namespace qor::distance::inpaint {
namespace {

// ---- Box and sizes

// Calls `work(x, y, marks)` for each 64 pixels of a row that hold a masked one, in row order.
template<class Work>
void forMarks(const Image<const uint8_t>& mask, Work work)
{
    for (ptrdiff_t y = 0; y < mask.height; ++y)
        for (ptrdiff_t x = 0; x < mask.width; x += 64)
            if (const uint64_t marks = marksAt(mask.row(y) + x, mask.width - x)) work(x, y, marks);
}

// A rectangle by its outermost pixels.
struct Bounds
{
    ptrdiff_t left, top, right, bottom;

    static Bounds ofMarks(ptrdiff_t x, ptrdiff_t y, uint64_t marks)
    {
        return {x + std::countr_zero(marks), y, x + 63 - std::countl_zero(marks), y};
    }
    Bounds with(const Bounds& other) const
    {
        return {std::min(left, other.left), std::min(top, other.top), std::max(right, other.right),
                std::max(bottom, other.bottom)};
    }
    Bounds grownWithin(const Image<const uint8_t>& image, ptrdiff_t margin) const
    {
        return {std::max<ptrdiff_t>(left - margin, 0), std::max<ptrdiff_t>(top - margin, 0),
                std::min(right + margin, image.width - 1), std::min(bottom + margin, image.height - 1)};
    }
};

struct Extent
{
    ptrdiff_t count;
    Bounds masked;
};

Extent survey(const Image<const uint8_t>& mask)
{
    Extent extent{0, {mask.width, mask.height, 0, 0}};
    forMarks(mask, [&](ptrdiff_t x, ptrdiff_t y, uint64_t marks) {
        extent = {extent.count + std::popcount(marks), extent.masked.with(Bounds::ofMarks(x, y, marks))};
    });
    return extent;
}

// A state with its numbers, but without memory.
State outline(const Image<const uint8_t>& mask, const Extent& extent, float radius, int32_t flag, int channels)
{
    constexpr float tooLarge = 1e6; // no state of such a radius has a size of 32 bits
    State state{};
    state.roi = {int32_t(mask.width), int32_t(mask.height)};
    state.channels = channels;
    state.count = extent.count;
    if (extent.count == 0) return state;

    state.guide = Guide(flag);
    state.reach = int(std::min(radius, tooLarge));
    const auto [left, top, right, bottom] = extent.masked.grownWithin(mask, state.reach + 1);
    state.box = {int32_t(left), int32_t(top), int32_t(right - left + 1), int32_t(bottom - top + 1)};
    return state;
}

constexpr int emptyStateBytes = 192;
static_assert(sizeof(State) + alignof(State) <= emptyStateBytes);

// The reported sizes are a promise to callers and larger than what is needed; the buffer is not used at all. Each term
// names what `layOut` puts into it.
QorResult answerSizes(const State& state, int32_t* stateSize, int32_t* bufferSize)
{
    Bytes stateBytes = emptyStateBytes, bufferBytes = 0;
    if (state.count > 0) {
        using morphology::flatBufferBytes, morphology::flatSpecBytes;
        const ptrdiff_t side = 2 * state.reach + 1, width = state.box.width, height = state.box.height;
        auto plane = [=](int pixelBytes) { return roundedUp(Bytes(pixelBytes) * width, 64) * height; };
        const Bytes specs = roundedUp(flatSpecBytes(side, side), 16) + roundedUp(flatSpecBytes(3, 3), 16);
        stateBytes = roundedUp(specs + 144, 64) + 64               // the `State`, alignment, loads beyond a plane
                     + roundedUp(28 * side * side, 64)             // the disk
                     + roundedUp(8 * Bytes(state.count), 64)       // the turns
                     + 2 * plane(1)                                // the tiles and the mask
                     + (state.guide == byDistances ? plane(4) : 0) // the distances
                     + plane(4) + plane(4 * state.channels);       // the donors, and before them `orderTurns`
        bufferBytes =
            flatBufferBytes(width, height, side, side, 1, 1) + flatBufferBytes(width, height, 3, 3, 1, 1) + side * side;
    }
    if (std::max(stateBytes, bufferBytes) > INT32_MAX) return qorResultSizeOver32Bit;
    *stateSize = int32_t(stateBytes);
    *bufferSize = int32_t(bufferBytes);
    return qorResultOk;
}

void layOut(State& state)
{
    const ptrdiff_t side = 2 * state.reach + 1;
    Workspace space(&state + 1);
    state.disk = {space.take<Neighbour>(side * side), 0};
    state.turns = space.take<Turn>(state.count);
    state.isNear = space.take<bool>(state.tileRows() * state.tileColumns());
    state.mask = space.take<uint8_t>(state.places(), 32);
    if (state.guide == byDistances) state.distances = space.take<float>(state.places(), 32);
    state.donors = space.rest<int32_t>(32);
}

// ---- Contents

void makeDisk(State& state, float radius)
{
    Neighbour* next = state.disk.data();
    for (int dy = -state.reach; dy <= state.reach; ++dy) {
        int half = state.reach;
        while (float(half * half + dy * dy) > radius * radius) --half;
        for (int dx = -half; dx <= half; ++dx) {
            if (dx == 0 && dy == 0) continue;
            const float d2 = float(dx * dx + dy * dy);
            const float factor = 1 / (root(d2) * (state.guide == byDistances ? d2 : fma(d2, d2, 1.0f)));
            *next++ = {dx, dy, factor, dx < 0 && dy == 0 ? -dx : half - dx + 1};
        }
    }
    state.disk = {state.disk.data(), next};
}

float finite(float distance)
{
    return std::isnan(distance) ? 0 : smaller(larger(distance, -farthest<float>), farthest<float>);
}

void markTiles(const State& state, const Bounds& near)
{
    for (ptrdiff_t row = near.top / tileHeight; row <= near.bottom / tileHeight; ++row)
        for (ptrdiff_t column = near.left / tileWidth; column <= near.right / tileWidth; ++column)
            state.isNear[row * state.tileColumns() + column] = true;
}

// From here on the images are those of the box. Floats from +0 up have the order of their bits.
void collectTurnsAndTiles(const State& state, const Image<const uint8_t>& mask, const Image<const float>& distances)
{
    std::fill_n(state.isNear, state.tileRows() * state.tileColumns(), false);
    Turn* turn = state.turns;
    forMarks(mask, [&](ptrdiff_t x, ptrdiff_t y, uint64_t marks) {
        markTiles(state, Bounds::ofMarks(x, y, marks).grownWithin(mask, state.reach + 1));
        for (const int i : SetBits{marks}) {
            const float distance = larger(finite(distances.row(y)[x + i]), 0.0f);
            *turn++ = {uint32_t(state.placeOf(x + i, y)), std::bit_cast<uint32_t>(distance)};
        }
    });
}

void copyNearTiles(const State& state, const Image<const uint8_t>& mask, const Image<const float>& distances)
{
    for (int tileRow = 0; tileRow < state.tileRows(); ++tileRow)
        state.forNearTiles(tileRow, [&](int left, int right, int top, int bottom) {
            for (int y = top; y < bottom; ++y) {
                const ptrdiff_t place = state.placeOf(left, y);
                std::copy(mask.row(y) + left, mask.row(y) + right, state.mask + place);
                if (state.guide == byDistances)
                    std::transform(distances.row(y) + left, distances.row(y) + right, state.distances + place, finite);
            }
        });
}

// ---- Checks and entries

bool accepts(float radius, int32_t flag) { return radius >= 1 && (flag == byDistances || flag == byLevelLines); }

QorResult getSize(const uint8_t* maskPixels, int32_t maskStep, QoriRegionSize roi, float radius, int32_t flag,
                  int32_t channels, int32_t* stateSize, int32_t* bufferSize)
{
    if (!maskPixels) return qorResultNullPointer;
    if (maskStep < roi.width) return qorResultStepTooSmall;
    if (isEmpty(roi)) return qorResultBadSize;
    if (!stateSize || !bufferSize) return qorResultNullPointer;
    if (!accepts(radius, flag)) return qorResultBadArgument;
    if (channels != 1 && channels != 3) return qorResultChannelsUnsupported;

    const auto mask = imageOf(maskPixels, maskStep, roi);
    return answerSizes(outline(mask, survey(mask), radius, flag, channels), stateSize, bufferSize);
}

template<int channels>
QorResult initialise(QoriInpaintState** result, const float* distancePixels, int32_t distanceStep,
                     const uint8_t* maskPixels, int32_t maskStep, QoriRegionSize roi, float radius, int32_t flag,
                     uint8_t* block, uint8_t* buffer)
{
    const auto mask = imageOf(maskPixels, maskStep, roi);
    const auto distances = imageOf(distancePixels, distanceStep, roi);
    if (const QorResult fault = checkImages(mask)) return fault;
    if (!result) return qorResultNullPointer;
    if (const QorResult fault = checkImages(distances)) return fault;
    if (!block) return qorResultNullPointer;
    const Extent extent = survey(mask);
    if (extent.count > 0 && !buffer) return qorResultNullPointer;
    if (!accepts(radius, flag)) return qorResultBadArgument;
    const State outlined = outline(mask, extent, radius, flag, channels);
    int32_t stateSize, bufferSize;
    if (const QorResult fault = answerSizes(outlined, &stateSize, &bufferSize)) return fault;

    State& state = *new (stateIn(block)) State(outlined);
    *result = reinterpret_cast<QoriInpaintState*>(block);
    if (state.count == 0) return qorResultOk;

    layOut(state);
    makeDisk(state, radius);
    runQuietly([&] { // a NaN among the distances is no fault
        collectTurnsAndTiles(state, state.boxOf(mask), state.boxOf(distances));
        copyNearTiles(state, state.boxOf(mask), state.boxOf(distances));
    });
    orderTurns(state);
    return qorResultOk;
}

} // namespace

ENTRY(qoriInpaintGetSize, getSize)
ENTRY(qoriInpaintInit_8u_C1R, initialise<1>)
ENTRY(qoriInpaintInit_8u_C3R, initialise<3>)

} // namespace qor::distance::inpaint
