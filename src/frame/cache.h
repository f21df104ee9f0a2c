// Large images of 32-bit elements or wider ones are written past the caches.
#pragma once

#include "frame/image.h"
#include "frame/lanes.h"
#include "qorcore.h"

namespace qor {

// The bytes of the largest processor cache; 0 where the system does not know.
inline int32_t largestCache()
{
    int32_t size = 0;
    return qorGetMaxCacheSizeB(&size) == 0 ? size : 0;
}

// A store that bypasses the caches, at a multiple of 32 bytes. Only for the rows of an `Output` that `isStreamed`.
template<class T>
void stream(T* p, Register<T> v)
{
    if constexpr (std::is_same_v<T, float>) _mm256_stream_ps(p, v);
    else _mm256_stream_si256((__m256i*)p, __m256i(v));
}

// `computeRow` with stores that bypass the caches.
template<class Value>
[[gnu::flatten, gnu::noinline]] void streamRow(float* out, ptrdiff_t from, ptrdiff_t to, const Value& formula)
{
    const Value value = formula;
    const ptrdiff_t aligned = from + ptrdiff_t(-(reinterpret_cast<uintptr_t>(out + from) / sizeof(float)) & 7);
    if (to - aligned < 16 || reinterpret_cast<uintptr_t>(out) % sizeof(float)) return computeRow(out, from, to, value);
    for (ptrdiff_t x = from; x < aligned; ++x) {
        oneByOne();
        store(out + x, value(One{x}));
    }
    const Wide last = inOrder(value(SixteenFrom{to - 16}));
    for (ptrdiff_t x = aligned; x < to - 16; x += 16) {
        const Wide v = inOrder(value(SixteenFrom{x}));
        stream(out + x, v.low);
        stream(out + x + 8, v.high);
    }
    store(out + to - 16, last);
}

// The rows of one call's output: writes those of a large image past the caches, and orders these writes when the
// call ends.
class Output
{
public:
    template<class T>
    explicit Output(const Image<T>& image)
    {
        if constexpr (sizeof(T) >= 4) { // narrow pixels only lose by it
            constexpr Bytes large = 4 << 20;
            const Bytes bytes = rowBytes<T>(image.width, image.channels) * image.height;
            const int32_t cache = largestCache();
            streamed = cache > 0 && bytes >= std::min<Bytes>(large, cache);
        }
    }
    Output(const Output&) = delete;
    ~Output()
    {
        if (streamed) _mm_sfence();
    }

    bool isStreamed() const { return streamed; }

    template<class T, class Value>
    void compute(T* out, ptrdiff_t from, ptrdiff_t to, const Value& value) const
    {
        if constexpr (std::is_same_v<T, float>) {
            if (streamed) return streamRow(out, from, to, value);
        }
        computeRow(out, from, to, value);
    }

    // A row of n elements, which fill a register at least: `formula(x)` gives the register that starts at out[x]. The
    // registers at the ends overlap their neighbours, so the formula must not read `out`.
    template<class T, class Formula>
    [[gnu::flatten, gnu::noinline]] void computeRegisters(T* out, ptrdiff_t n, const Formula& formula) const
    {
        const Formula value = formula; // see computeRow
        const ptrdiff_t last = n - perRegister<T>, toAligned = -reinterpret_cast<uintptr_t>(out) % 32;
        if (streamed && toAligned % sizeof(T) == 0) {
            if (toAligned) store(out, value(0));
            for (ptrdiff_t x = toAligned / sizeof(T); x < last; x += perRegister<T>) stream(out + x, value(x));
        } else {
            for (ptrdiff_t x = 0; x < last; x += perRegister<T>) store(out + x, value(x));
        }
        store(out + last, value(last));
    }

private:
    bool streamed = false;
};

} // namespace qor
