// Where a camera shows each pixel of the straight picture: a map for either coordinate. Without tangential terms the
// stretch is put together from those of the column and the row; with them it is worked out for every pixel.
#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "motion/lens.h"
#include "qorcv/motion.h"

namespace qor::motion {
namespace {

// One axis of a lens with tangential terms: its own share of the stretch is that of its tangential coefficient.
struct TangentialAxis
{
    float centre, perLength, twiceCoefficient;

    Terms operator()(float index) const
    {
        const float d = index - centre, normalised = d * perLength;
        return {index, d, normalised * normalised, normalised * twiceCoefficient};
    }
};

// Fills both maps with position(at, tile, row, isX), the formula of either coordinate.
template<class LensAxis, class Position>
void fillMaps(const Image<float>& xMap, const Image<float>& yMap, LensAxis columns, LensAxis rows, Position position)
{
    const Output output(xMap);
    forEachTileRow({int32_t(xMap.width), int32_t(xMap.height)}, columns, [&](const Tile& tile, ptrdiff_t y) {
        auto fill = [&](const Image<float>& map, auto isX) {
            output.compute(map.row(y) + tile.left, 0, tile.width,
                           [=, &tile, row = rows(float(y))](auto at) { return position(at, tile, row, isX); });
        };
        fill(xMap, std::true_type());
        fill(yMap, std::false_type());
    });
}

QorResult createMaps(float* xs, int32_t xStep, float* ys, int32_t yStep, QoriRegionSize roi, float fx, float fy,
                     float cx, float cy, float k1, float k2, float p1, float p2, uint8_t*)
{
    const auto xMap = imageOf(xs, xStep, roi), yMap = imageOf(ys, yStep, roi);
    if (const QorResult fault = checkImages(xMap, yMap)) return fault;
    if (fx == 0 || fy == 0) return qorResultBadArgument;

    const Radial radial{k1, k2};
    if (p1 == 0 && p2 == 0) {
        fillMaps(xMap, yMap, RadialAxis(radial, fx, cx, true), RadialAxis(radial, fy, cy, true),
                 [=](auto at, const Tile& tile, Terms row, bool isX) {
                     const auto stretch = at(tile.square) * (row.square * (k2 + k2)) + (at(tile.own) + row.own);
                     return isX ? stretch * at(tile.distance) + at(tile.index) : stretch * row.distance + row.index;
                 });
    } else {
        fillMaps(xMap, yMap, TangentialAxis{cx, 1 / fx, p2 + p2}, TangentialAxis{cy, 1 / fy, p1 + p1},
                 [=](auto at, const Tile& tile, Terms row, bool isX) {
                     const auto square = at(tile.square) + row.square;
                     const auto stretch = (radial.stretch(square) + at(tile.own)) + row.own;
                     return isX ? stretch * at(tile.distance) + ((fx * p2) * square + at(tile.index))
                                : stretch * row.distance + ((fy * p1) * square + row.index);
                 });
    }
    return qorResultOk;
}

} // namespace

ENTRY(qoriCreateMapCameraUndistort_32f_C1R, createMaps)

} // namespace qor::motion
