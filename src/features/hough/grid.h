// What the searches for lines and for segments share. A line is x cos(angle) + y sin(angle) = distance. The caller's
// two steps cut angles and distances into a grid of cells; an edge pixel votes at every angle for the cell of the line
// that runs through it.
#pragma once

#include "frame/image.h"
#include "frame/marks.h"

namespace qor::features::hough {

constexpr double halfTurn = 3.14159; // not pi: the number of angles depends on it

inline bool arePositive(QoriPolarPos delta) { return delta.rho > 0 && delta.theta > 0; }

// Tiny steps give any quotient up to infinity. A huge one may become another huge one with the same low 32 bits, which
// a size query reports.
inline int64_t wholeSteps(double quotient)
{
    constexpr int64_t huge = int64_t(1) << 40;
    if (quotient < huge) return int64_t(quotient);
    return huge + (std::isinf(quotient) ? 0 : int64_t(std::fmod(quotient, huge)));
}

inline int64_t angleCount(float step) { return wholeSteps(halfTurn / step) + 1; }

// From -(width + height) to width + height.
inline int64_t distanceCount(QoriRegionSize roi, float step)
{
    return wholeSteps(float(2 * (int64_t(roi.width) + roi.height) + 1) / step);
}

// The normals of the angles, one after the other: what a pixel to the right and one down add to the distance, in steps.
class Normals
{
public:
    explicit Normals(QoriPolarPos delta) : step(delta.theta), length(1 / delta.rho) {}

    double x() const { return std::cos(double(angle)) * length; }
    double y() const { return std::sin(double(angle)) * length; }
    void turn() { angle += step; } // drifts from the product of the step, and the results depend on that

private:
    float step, length, angle = 0;
};

// Calls found(x, y), row by row from left to right.
template<class Found>
void forEachEdgePixel(Image<const uint8_t> image, Found found)
{
    for (int32_t y = 0; y < image.height; ++y)
        for (ptrdiff_t x = 0; x < image.width; x += 64)
            for (const int i : SetBits{marksAt(image.row(y) + x, image.width - x)}) found(int32_t(x + i), y);
}

// Votes are cast in two loops: one finds a batch of cells, and becomes vectors; the next raises their counters.
constexpr int32_t batch = 256;

} // namespace qor::features::hough
