// The six circles on which corners are sought. Each is a closed chain of touching pixels, listed clockwise from the one
// straight below its centre. Points half its length apart lie opposite.
#pragma once

#include <cstddef>
#include <cstdint>
#include <initializer_list>

namespace qor::features::fast {

struct Circle
{
    static constexpr int largestRadius = 9, longest = 52;

    struct Point
    {
        int8_t x, y;
    };

    int radius = 0, length = 0;
    Point points[longest] = {};

    // From the centre to point k, in bytes.
    constexpr ptrdiff_t offset(int k, ptrdiff_t step) const { return points[k].y * step + points[k].x; }
};

constexpr Circle fromQuarter(std::initializer_list<Circle::Point> quarter)
{
    Circle circle{.radius = quarter.begin()->y};
    for (const Circle::Point point : quarter) circle.points[circle.length++] = point;
    for (size_t k = 0; k < 3 * quarter.size(); ++k)
        circle.points[circle.length++] = {int8_t(-circle.points[k].y), circle.points[k].x};
    return circle;
}

// clang-format off
inline constexpr Circle noCircle, allCircles[] = {
    fromQuarter({{0, 1}, {-1, 1}}),
    fromQuarter({{0, 2}, {-1, 2}, {-2, 1}}),
    fromQuarter({{0, 3}, {-1, 3}, {-2, 2}, {-3, 1}}),
    fromQuarter({{0, 5}, {-1, 5}, {-2, 5}, {-3, 4}, {-4, 3}, {-5, 2}, {-5, 1}}),
    fromQuarter({{0, 7}, {-1, 7}, {-2, 7}, {-3, 6}, {-4, 6}, {-5, 5}, {-6, 4}, {-6, 3}, {-7, 2}, {-7, 1}}),
    fromQuarter({{0, 9}, {-1, 9}, {-2, 9}, {-3, 9}, {-4, 8}, {-5, 8}, {-6, 7}, {-7, 6}, {-8, 5}, {-8, 4}, {-9, 3},
                 {-9, 2}, {-9, 1}})};
// clang-format on

// One of length 0 where there is none.
constexpr const Circle& circleOf(int radius)
{
    for (const Circle& circle : allCircles)
        if (circle.radius == radius) return circle;
    return noCircle;
}

} // namespace qor::features::fast
