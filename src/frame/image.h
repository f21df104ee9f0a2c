// What every function needs first: images and work buffers in the caller's memory, and sizes that cannot wrap.
#pragma once

#include "qorcv/types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace qor {

// Wide enough for any product of a step, a width and a height.
__extension__ typedef __int128 Bytes;

// A region of interleaved pixels. The step is in bytes and may be negative.
template<class T>
struct Image
{
    T* first;
    ptrdiff_t step, width, height, channels = 1;

    T* row(ptrdiff_t y) const
    {
        using Byte = std::conditional_t<std::is_const_v<T>, const char, char>;
        return reinterpret_cast<T*>(reinterpret_cast<Byte*>(first) + y * step);
    }
    ptrdiff_t values() const { return width * channels; } // in a row

    // So many columns and rows from pixel (x, y) on.
    Image part(ptrdiff_t x, ptrdiff_t y, ptrdiff_t columns, ptrdiff_t rows) const
    {
        return {row(y) + x * channels, step, columns, rows, channels};
    }
};

// An image as a caller names it, with either kind of size.
template<int channels = 1, class T, class Size>
Image<T> imageOf(T* first, ptrdiff_t step, Size roi)
{
    return {first, step, roi.width, roi.height, channels};
}

// Whether the bytes of two images meet, each taken from its first to its last. The steps are positive.
template<class A, class B>
bool overlap(const Image<A>& a, const Image<B>& b)
{
    auto end = [](const auto& image) { return uintptr_t(image.row(image.height - 1) + image.values()); };
    return uintptr_t(a.first) < end(b) && uintptr_t(b.first) < end(a);
}

// The least step of a row.
template<class T>
constexpr Bytes rowBytes(ptrdiff_t width, ptrdiff_t channels)
{
    return Bytes(sizeof(T)) * width * channels;
}

// The multiple is a power of two.
constexpr Bytes roundedUp(Bytes size, int multiple) { return (size + multiple - 1) & -multiple; }

constexpr ptrdiff_t roundedDown(ptrdiff_t count, ptrdiff_t multiple) { return count / multiple * multiple; }

// Stores a size for the caller, unless it does not fit.
template<class Int>
QorResult answerSize(Int* size, Bytes bytes)
{
    if (bytes > std::numeric_limits<Int>::max()) return qorResultSizeOver32Bit;
    *size = Int(bytes);
    return qorResultOk;
}

// Hands out the caller's work buffer piece by piece.
class Workspace
{
public:
    explicit Workspace(void* buffer) : next(static_cast<char*>(buffer)) {}

    template<class T>
    T* take(ptrdiff_t count, size_t alignment = alignof(T))
    {
        char* piece = next + (-reinterpret_cast<uintptr_t>(next) & (alignment - 1));
        next = piece + count * ptrdiff_t(sizeof(T));
        return reinterpret_cast<T*>(piece);
    }
    // All that is left, for whoever knows how much that is.
    template<class T>
    T* rest(size_t alignment = alignof(T))
    {
        return take<T>(0, alignment);
    }

private:
    char* next;
};

// N taps or row pointers as a value, which the compiler keeps in registers; for N = 0 the array itself.
template<int N, class T>
using Held = std::conditional_t<N == 0, const T*, std::array<T, N>>;
template<int N, class T>
Held<N, T> held(const T* array)
{
    if constexpr (N == 0) {
        return array;
    } else {
        std::array<T, N> copy;
        for (int i = 0; i < N; ++i) {
            asm(""); // one by one: else small pictures take up to a quarter longer
            copy[i] = array[i];
        }
        return copy;
    }
}

// Calls work(length) with a length that is known when compiling: n, if it is one of those listed, else 0 for any.
template<int listed, int... others, class Work>
auto withLength(ptrdiff_t n, const Work& work)
{
    if (n == listed) return work(std::integral_constant<int, listed>());
    if constexpr (sizeof...(others) > 0) return withLength<others...>(n, work);
    else return work(std::integral_constant<int, 0>());
}

// A pixel as a caller hands it over, such as a border value: one channel by value, several through a pointer.
template<class T, int channels>
using GivenPixel = std::conditional_t<channels == 1, T, const T*>;

template<class Given>
auto channelsOf(const Given& pixel)
{
    if constexpr (std::is_pointer_v<Given>) return pixel;
    else return &pixel;
}

} // namespace qor
