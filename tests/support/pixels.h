#pragma once

// Random pixels from a seed, and the comparison of results.
//
//     Random random(7);
//     random.fill(image);                  // every value of the type; floats from -1000 to 1000
//     random.fill(image, 0, 9);            // 0 to 9; the pixels in memory around the image as well
//     random.value<float>(-1, 1)
//
//     EXPECT_TRUE(samePixels(result, [&](int x, int y, int channel) { return ...; }));
//     EXPECT_TRUE(samePixels(result, otherImage));
//     EXPECT_TRUE(sameValues(results, expected));      // vectors, arrays, spans
//
// Bits are compared, but a NaN equals every other: 0 differs from -0. Failures tell position, value and expected value.

#include <cmath>
#include <limits>
#include <span>
#include <type_traits>

#include "support/memory.h"

namespace kit {

class Random
{
public:
    explicit Random(uint64_t seed) : state(seed) {}

    template<class T>
    T value(T low, T high)
    {
        state += 0x9E3779B97F4A7C15;
        uint64_t bits = (state ^ state >> 30) * 0xBF58476D1CE4E5B9;
        bits = (bits ^ bits >> 27) * 0x94D049BB133111EB;
        const uint32_t drawn = uint32_t(bits >> 32);
        if constexpr (std::is_floating_point_v<T>) return T(low + (double(high) - low) * drawn / 0xFFFFFFFF);
        else return T(low + int64_t(drawn * (uint64_t(int64_t(high) - low) + 1) >> 32));
    }

    template<class T>
    void fill(const TestImage<T>& image, std::type_identity_t<T> low, std::type_identity_t<T> high)
    {
        for (int y = image.top(); y < image.bottom(); ++y)
            for (int x = image.left(); x < image.right(); ++x)
                for (int c = 0; c < image.channels; ++c) image.at(x, y, c) = value(low, high);
    }
    template<class T>
    void fill(const TestImage<T>& image)
    {
        if constexpr (std::is_floating_point_v<T>) fill(image, -1000, 1000);
        else fill(image, std::numeric_limits<T>::min(), std::numeric_limits<T>::max());
    }

private:
    uint64_t state;
};

template<class T>
bool same(T a, T b)
{
    if constexpr (std::is_floating_point_v<T>) return a == b ? std::signbit(a) == std::signbit(b) : a != a && b != b;
    else return a == b;
}

template<class T, class Expected>
testing::AssertionResult samePixels(const TestImage<T>& image, Expected expected)
{
    int wrong = 0;
    testing::Message first;
    for (int y = 0; y < image.height; ++y)
        for (int x = 0; x < image.width; ++x)
            for (int c = 0; c < image.channels; ++c) {
                const T value = image.at(x, y, c), right = expected(x, y, c);
                if (!same(value, right) && !wrong++)
                    first << "x " << x << ", y " << y << ", channel " << c << " is " << +value << " instead of "
                          << +right;
            }
    if (!wrong) return testing::AssertionSuccess();
    return testing::AssertionFailure() << first << "; " << wrong << " values differ in " << image.width << "x"
                                       << image.height;
}

template<class T>
testing::AssertionResult samePixels(const TestImage<T>& image, const TestImage<T>& expected)
{
    return samePixels(image, [&](int x, int y, int c) { return expected.at(x, y, c); });
}

template<class Values, class Expected>
testing::AssertionResult sameValues(const Values& values, const Expected& expected)
{
    const std::span a(values);
    const std::span b(expected);
    if (a.size() != b.size()) return testing::AssertionFailure() << a.size() << " values instead of " << b.size();
    for (size_t i = 0; i < a.size(); ++i)
        if (!same(a[i], b[i]))
            return testing::AssertionFailure() << "value " << i << " is " << +a[i] << " instead of " << +b[i];
    return testing::AssertionSuccess();
}

} // namespace kit
