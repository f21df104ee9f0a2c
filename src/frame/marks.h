// Rows of bytes in which few are marked, by any value but 0: the marks as bits, and the walk over those.
//
//     for (ptrdiff_t x = 0; x < width; x += 64)
//         for (const int i : SetBits{marksAt(row + x, width - x)}) found(x + i);
#pragma once

#include "frame/registers.h"

#include <bit>

namespace qor {

// A bit for each of the next 64 bytes that is not 0, or of the n that are left. No byte behind these is read.
inline uint64_t marksAt(const uint8_t* p, ptrdiff_t n)
{
    auto marks = [](Register<uint8_t> bytes) { return uint64_t(~bitsOf(bytes == 0)); };
    if (n >= 64) [[likely]]
        return marks(load(p)) | marks(load(p + 32)) << 32;
    if (n >= 32) return marks(load(p)) | marks(load(p + n - 32)) << (n - 32);
    return marks(loadFirst(p, n));
}

// The places of the bits that are set, from the lowest up, as a range.
struct SetBits
{
    uint64_t left;

    SetBits begin() const { return *this; }
    SetBits end() const { return {0}; }
    bool operator==(const SetBits&) const = default;
    int operator*() const { return __builtin_ctzll(left); }
    void operator++() { left &= left - 1; }
};

} // namespace qor
