/*
 * Builds square masks of 0 and 1, and the memory that a morphology call needs to apply one. The
 * shapes differ in the test they hand to cellsOf, which stores the answers row by row. flatMemory
 * and compoundMemory then ask for the sizes, allocate, and initialise the spec in place, for
 * dilation and for the compound operations respectively.
 */
#pragma once

// The masks that morphology is measured with, and specs and buffers for them.

#include "support/bench.h"

#include <qorcv.h>

namespace bench {

struct Cells
{
    std::string name;
    int side;
    std::vector<uint8_t> cells;
};

// isMember(x, y) counts from the centre.
inline Cells cellsOf(const std::string& name, int side, auto isMember)
{
    Cells mask{name + " " + std::to_string(side), side, {}};
    // The side must be odd: 3 runs from -1 to 1, while 4 would run from -2 to 2 and give 25 cells
    // instead of 16.
    for (int y = -side / 2; y <= side / 2; ++y)
        for (int x = -side / 2; x <= side / 2; ++x) mask.cells.push_back(isMember(x, y));
    return mask;
}
inline Cells square(int side)
{
    return cellsOf("square", side, [](int, int) { return true; });
}
inline Cells disc(int side)
{
    // The radius is rounded down, so side 3 has radius 1 and keeps 5 of its 9 cells.
    return cellsOf("disc", side, [radius = side / 2](int x, int y) { return x * x + y * y <= radius * radius; });
}
inline Cells cross(int side)
{
    return cellsOf("cross", side, [](int x, int y) { return x == 0 || y == 0; });
}
inline Cells scattered(int side)
{
    // Takes the top bit of a 32-bit generator that wraps on overflow. It starts from 1 for each
    // mask, so a side has the same cells each time; the first one is 0.
    return cellsOf("scattered", side,
                   [state = 1u](int, int) mutable { return (state = state * 1664525 + 1013904223) >> 31; });
}

// To be moved, never copied: a spec stays where it was built.
struct Memory
{
    std::vector<uint8_t> spec, buffer;
};

inline Memory flatMemory(QoriRegionSizeL roi, const Cells& mask, QorPixelType type, int channels = 1)
{
    const QoriRegionSizeL size{mask.side, mask.side};
    int64_t specSize = 0, bufferSize = 0;
    qoriDilateGetSpecSize_L(roi, size, &specSize);
    qoriDilateGetBufferSize_L(roi, size, type, channels, &bufferSize);
    Memory memory{std::vector<uint8_t>(specSize), std::vector<uint8_t>(bufferSize)};
    qoriDilateInit_L(roi, mask.cells.data(), size, (QoriMorphSpecL*)memory.spec.data());
    // Whether built in place or moved out, the vectors keep their storage, and so the spec keeps
    // its address.
    return memory;
}

// Fixed at one channel, and the spec has another type than that of flatMemory, so the two are not
// interchangeable.
inline Memory compoundMemory(QoriRegionSizeL roi, const Cells& mask, QorPixelType type)
{
    const QoriRegionSizeL size{mask.side, mask.side};
    int64_t specSize = 0, bufferSize = 0;
    qoriMorphGetSpecSize_L(roi, size, type, 1, &specSize);
    qoriMorphGetBufferSize_L(roi, size, type, 1, &bufferSize);
    Memory memory{std::vector<uint8_t>(specSize), std::vector<uint8_t>(bufferSize)};
    qoriMorphInit_L(roi, mask.cells.data(), size, type, 1, (QoriMorphAdvSpecL*)memory.spec.data());
    return memory;
}

} // namespace bench
