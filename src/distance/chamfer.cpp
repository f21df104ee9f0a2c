// Chamfer distances: what the cheapest way from a zero of the source to a pixel costs, within the region.
// Each kind of step has its price: to one of the four neighbours (axial), to a diagonal one, or like a chess knight.

#include "distance/detours.h"
#include "distance/passes.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/distance.h"

#include <cmath>
#include <utility>

namespace qor::distance {
namespace {

template<class T>
void transform3x3(const Image<const uint8_t>& src, const Image<T>& map, const Chamfer<T>& mask)
{
    auto startRow = [&](ptrdiff_t y) { start(src.row(y), map.row(y), map.width); };
    if (mask.diagonal < mask.axial + mask.axial) passBothWays<2>(map, mask, startRow);
    else passBothWays<1>(map, mask, startRow);
}

// A way that turns up and down again takes more than one pass each way: few in most images, many where rows are long
// and few.
template<class T>
void passUntilSettled(const Image<T>& map, const Chamfer<T>& mask)
{
    for (uint64_t sum = 0, before = 1; sum != before;) {
        passBothWays<3>(map, mask, [](ptrdiff_t) {});
        before = std::exchange(sum, 0);
        for (ptrdiff_t y = 0; y < map.height; ++y)
            for (ptrdiff_t x = 0; x < map.width; ++x) sum += map.row(y)[x];
    }
}

template<class T>
void transform5x5(const Image<const uint8_t>& src, const Image<T>& map, const Chamfer<T>& given)
{
    // The comparisons have a tolerance, for weights that were rounded. Integer weights as close as that are beyond all
    // distances that a map can hold.
    auto reaches = [](double difference, double of) { return difference > -1e-7 * std::abs(of); };
    const Chamfer<T> mask{given.axial, std::min(given.axial + given.axial, given.diagonal), given.knight};
    const auto [a, b, c] = mask;
    if (reaches((c - a) - b, a + b)) return transform3x3(src, map, given);

    auto startRow = [&](ptrdiff_t y) { start(src.row(y), map.row(y), map.width); };
    const bool isRegular =
        !reaches(a - b, b) && !reaches((a + a) - c, c) && !reaches(std::fma(1.5, double(b), -double(c)), c);
    const bool isThin = map.width < 4 || map.height < 4;
    if (isRegular && !isThin) return passBothWays<3>(map, mask, startRow);

    for (ptrdiff_t y = 0; y < map.height; ++y) startRow(y);
    if constexpr (!std::is_same_v<T, float>)
        if (map.width <= 16 * map.height) return passUntilSettled(map, mask);
    DetourSweeps<T> sweeps(map, mask);
    if (isThin) sweeps.runThin(isRegular);
    else sweeps.run();
}

template<int size, class T, class Metric>
QorResult transform(const uint8_t* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi,
                    const Metric* weights)
{
    const auto from = imageOf(src, srcStep, roi);
    const auto map = imageOf(dst, dstStep, roi);
    if (!weights) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, map)) return fault;
    for (int i = 0; i < size / 2 + 1; ++i)
        if (!(weights[i] > 0)) return qorResultMetricBelowOne;

    runQuietly([&] { // the largest float stands for "not reached", and weights are added to it
        if constexpr (size == 3) transform3x3<T>(from, map, {weights[0], weights[1], 0});
        else transform5x5<T>(from, map, {weights[0], weights[1], weights[2]});
    });
    return qorResultOk;
}

template<int size>
QorResult transformInPlace(uint8_t* map, int32_t step, QoriRegionSize roi, const int32_t* weights)
{
    return transform<size>(map, step, map, step, roi, weights);
}

// For each norm the two weights of 3x3 pixels and the three of 5x5.
template<class Metric>
constexpr Metric usual[][5] = {{1, 1, 1, 1, 2}, {1, 2, 1, 2, 3}, {2, 3, 5, 7, 11}};
template<>
constexpr float usual<float>[][5] = {{1, 1, 1, 1, 2}, {1, 2, 1, 2, 3}, {0.955f, 1.3693f, 1, 1.4f, 2.1969f}};

template<class Metric>
QorResult usualWeights(int32_t size, int32_t norm, Metric* weights)
{
    if (!weights) return qorResultNullPointer;
    if (size != 3 && size != 5) return qorResultBadSize;
    if (norm < qoriNormInf || norm > qoriNormL2) return qorResultBadArgument;
    if (size == 3) std::copy_n(usual<Metric>[norm], 2, weights);
    else std::copy_n(usual<Metric>[norm] + 2, 3, weights);
    return qorResultOk;
}

QorResult usualWeightsOfType(int32_t sizeAndNorm, float* weights)
{
    const int32_t norm = sizeAndNorm % 10;
    if (norm < qoriNormInf || norm > qoriNormL2) return qorResultBadArgument;
    return usualWeights(sizeAndNorm / 10, norm, weights);
}

} // namespace

ENTRY(qoriGetDistanceTransformMask_32s, usualWeights)
ENTRY(qoriGetDistanceTransformMask_32f, usualWeights)
ENTRY(qoriGetDistanceTransformMask, usualWeightsOfType)

ENTRY(qoriDistanceTransform_3x3_8u_C1R, transform<3>)
ENTRY(qoriDistanceTransform_3x3_8u_C1IR, transformInPlace<3>)
ENTRY(qoriDistanceTransform_3x3_8u16u_C1R, transform<3>)
ENTRY(qoriDistanceTransform_3x3_8u32f_C1R, transform<3>)
ENTRY(qoriDistanceTransform_5x5_8u_C1R, transform<5>)
ENTRY(qoriDistanceTransform_5x5_8u_C1IR, transformInPlace<5>)
ENTRY(qoriDistanceTransform_5x5_8u16u_C1R, transform<5>)
ENTRY(qoriDistanceTransform_5x5_8u32f_C1R, transform<5>)

} // namespace qor::distance
