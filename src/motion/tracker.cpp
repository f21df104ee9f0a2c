// The pyramidal Lucas-Kanade tracker. Near a feature, the second image is taken for the first one moved a little: then
// the difference of their windows is the derivatives times that move, and least squares give it from a 2x2 system. The
// step is repeated until it is short. Coarse levels find the large moves and hand their estimate down to finer ones.
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "motion/template.h"
#include "qorcv/motion.h"

#include <cfloat>

namespace qor::motion {
namespace {

// The start of the caller's block, at any address. The rest of it is scratch for the template.
struct State
{
    QoriRegionSize roi;
    int32_t winSize;
};

template<class Pixel>
struct Pyramids
{
    QoriPyramidLevels first, second; // the sizes and scales of the first serve both

    Image<const Pixel> level(const QoriPyramidLevels& of, int level) const
    {
        return imageOf((const Pixel*)of.images[level], of.steps[level], first.sizes[level]);
    }
};

QoriPos32f times(QoriPos32f p, double factor) { return {float(p.x * factor), float(p.y * factor)}; }
QoriPos32f over(QoriPos32f p, double divisor) { return {float(p.x / divisor), float(p.y / divisor)}; }

struct Step
{
    double x, y;

    QoriPos32f from(QoriPos32f p, double share) const { return {float(p.x + share * x), float(p.y + share * y)}; }
    bool undoes(Step before) const
    {
        constexpr double near = 0x1.6a09e6p-12; // the root of FLT_EPSILON
        return magnitude(before.x + x) < near && magnitude(before.y + y) < near;
    }
};

enum class Outcome { tracked, leftTheImage, unsolvable };

template<class Pixel>
struct Tracker
{
    Pyramids<Pixel> pyramids;
    Template<Pixel> window;
    int32_t winSize, topLevel, maxIter;
    int32_t firstLargeLevel; // from the top: the first that reaches the state's region in width or height, or -1
    double shortSquare;      // of a step that ends the iteration

    // Moves an estimate on one level until it settles, and stores the error if asked for. Without `flatten` 3 % slower.
    [[gnu::flatten]] Outcome solve(int level, QoriPos32f feature, QoriPos32f& estimate, float* error) const
    {
        const Image<const Pixel> next = pyramids.level(pyramids.second, level);
        if (checkImages(next)) return Outcome::unsolvable;
        const WindowPart valid = window.cut(pyramids.level(pyramids.first, level), feature, level <= firstLargeLevel);

        WindowPart summed{};
        std::array<double, 3> matrix{};
        Step before{double(next.width + next.height), double(next.width + next.height)};
        for (int32_t remaining = maxIter;;) {
            const Placed<Pixel> current(next, estimate, winSize);
            const WindowPart area = valid & current.inside();
            if (area.isEmpty()) return Outcome::leftTheImage;
            if (area != summed) matrix = window.structure(summed = area);

            const auto [xx, xy, yy] = matrix;
            const double determinant = fma(xx, yy, -(xy * xy));
            if (determinant < DBL_EPSILON) return Outcome::unsolvable;
            const auto [bx, by] = window.mismatch(current, area);
            const Step step{fma(yy, bx, -(xy * by)) / determinant, fma(xx, by, -(xy * bx)) / determinant};
            estimate = step.from(estimate, 1);

            const bool isShort = step.x * step.x + step.y * step.y < shortSquare;
            const bool swings = !isShort && step.undoes(before);
            if (swings) estimate = step.from(estimate, -0.5);
            if (isShort || swings || --remaining == 0) {
                if (error) *error = window.error(current, area);
                return Outcome::tracked;
            }
            before = step;
        }
    }

    // Returns the status. Above the first large level an estimate travels through `position`, where it stays if the
    // feature is lost further down.
    int8_t track(QoriPos32f feature, QoriPos32f& position, float& error) const
    {
        const double* scales = pyramids.first.scales;
        QoriPos32f estimate{};
        error = 0;
        for (int level = topLevel; level >= 0; --level) {
            estimate = level >= firstLargeLevel ? times(position, scales[level]) : times(estimate, 1 / scales[1]);
            const Outcome outcome =
                solve(level, times(feature, scales[level]), estimate, level == 0 ? &error : nullptr);
            const bool tracked = outcome == Outcome::tracked;
            if (outcome == Outcome::leftTheImage || (tracked && (level > firstLargeLevel || level == 0)))
                position = over(estimate, scales[level]);
            if (!tracked) return int8_t(level + 1);
        }
        return 0;
    }
};

template<class Pixel>
QorResult trackAll(const QoriPyramidLevels* first, const QoriPyramidLevels* second, const QoriPos32f* features,
                   QoriPos32f* positions, int8_t* statuses, float* errors, int32_t count, int32_t winSize,
                   int32_t maxLevel, int32_t maxIter, float threshold, QoriOpticalFlowPyrLKState* block)
{
    if (!first || !second || !block || !features || !positions || !statuses || !errors) return qorResultNullPointer;
    const auto state = valueAt<State>(block);
    const Pyramids<Pixel> pyramids{valueAt<QoriPyramidLevels>(first), valueAt<QoriPyramidLevels>(second)};
    if (count < 1 || winSize < 1 || winSize != state.winSize) return qorResultBadSize;
    if (maxLevel < 0 || maxIter < 1 || threshold < 0) return qorResultBadArgument;
    if (maxLevel > std::min({INT8_MAX - 1, pyramids.first.topLevel, pyramids.second.topLevel}))
        return qorResultBadArgument;
    if (!pyramids.first.images || !pyramids.second.images) return qorResultNullPointer;
    for (int level = 0; level <= maxLevel; ++level)
        if (const QorResult fault = checkImages(pyramids.level(pyramids.first, level))) return fault;
    const QoriRegionSize *sizes = pyramids.first.sizes, *others = pyramids.second.sizes; // those may be missing
    for (int level = 0; others && level <= maxLevel; ++level)
        if (others[level].width < sizes[level].width || others[level].height < sizes[level].height)
            return qorResultBadSize;

    auto isSmall = [&](QoriRegionSize size) { return size.width < state.roi.width && size.height < state.roi.height; };
    int32_t firstLargeLevel = maxLevel;
    while (firstLargeLevel >= 0 && isSmall(pyramids.first.sizes[firstLargeLevel])) --firstLargeLevel;

    const Tracker<Pixel> tracker{.pyramids = pyramids,
                                 .window = {(char*)block + sizeof(State), winSize},
                                 .winSize = winSize,
                                 .topLevel = maxLevel,
                                 .maxIter = maxIter,
                                 .firstLargeLevel = firstLargeLevel,
                                 .shortSquare = threshold * threshold};
    runQuietly([&] { // idle lanes mix pixels that no window needs
        for (int32_t i = 0; i < count; ++i) statuses[i] = tracker.track(features[i], positions[i], errors[i]);
    });
    return qorResultOk;
}

// The sizes are part of the interface. A `State` and a `Template` take less than the terms of the window alone.
QorResult stateSize(int32_t winSize, QoriRegionSize roi, QorPixelType type, QorAccuracyHint, int32_t* size)
{
    if (winSize < 1 || isEmpty(roi)) return qorResultBadSize;
    if (type != qorPixel8u && type != qorPixel16u && type != qorPixel32f) return qorResultDataTypeUnsupported;
    if (!size) return qorResultNullPointer;

    const Bytes side = Bytes(winSize) + 3, width = Bytes(roi.width) + 5, pixels = width * (Bytes(roi.height) + 5);
    if (type == qorPixel8u) return answerSize(size, 194 + 40 * side * side + 4 * pixels);
    return answerSize(size,
                      252 + 48 * side * side + (type == qorPixel16u ? 12 : 8) * pixels + 48 * roundedUp(width, 16));
}

QorResult initState(QoriOpticalFlowPyrLKState** state, QoriRegionSize roi, int32_t winSize, QorAccuracyHint,
                    uint8_t* block)
{
    if (winSize < 1 || isEmpty(roi)) return qorResultBadSize;
    if (!state || !block) return qorResultNullPointer;
    const State header{roi, winSize};
    std::memcpy(block, &header, sizeof header);
    *state = reinterpret_cast<QoriOpticalFlowPyrLKState*>(block);
    return qorResultOk;
}

} // namespace

ENTRY(qoriOpticalFlowPyrLKGetSize, stateSize)
ENTRY(qoriOpticalFlowPyrLKInit_8u_C1R, initState)
ENTRY(qoriOpticalFlowPyrLKInit_16u_C1R, initState)
ENTRY(qoriOpticalFlowPyrLKInit_32f_C1R, initState)
ENTRY(qoriOpticalFlowPyrLK_8u_C1R, trackAll<uint8_t>)
ENTRY(qoriOpticalFlowPyrLK_16u_C1R, trackAll<uint16_t>)
ENTRY(qoriOpticalFlowPyrLK_32f_C1R, trackAll<float>)

} // namespace qor::motion
