// Large float images are written past the caches.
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

// `computeRow` with stores that bypass the caches.
template<class Value>
[[gnu::flatten, gnu::noinline]] void streamRow(float* out, ptrdiff_t from, ptrdiff_t to, const Value& formula)
{
    const Value value = formula;
    const ptrdiff_t aligned = from + ptrdiff_t(-(reinterpret_cast<uintptr_t>(out + from) / sizeof(float)) & 7);
    if (to - aligned < 16 || reinterpret_cast<uintptr_t>(out) % sizeof(float)) return computeRow(out, from, to, value);
    for (ptrdiff_t x = from; x < aligned; ++x) {
        asm("");
        store(out + x, value(One{x}));
    }
    const Wide last = inOrder(value(SixteenFrom{to - 16}));
    for (ptrdiff_t x = aligned; x < to - 16; x += 16) {
        const Wide v = inOrder(value(SixteenFrom{x}));
        _mm256_stream_ps(out + x, v.low);
        _mm256_stream_ps(out + x + 8, v.high);
    }
    store(out + to - 16, last);
}

// The rows of one call's output: writes those of a large float image past the caches, and orders these writes when the
// call ends.
class Output
{
public:
    template<class T>
    explicit Output(const Image<T>& image)
    {
        if constexpr (std::is_same_v<T, float>) { // narrow pixels only lose by it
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

    template<class T, class Value>
    void compute(T* out, ptrdiff_t from, ptrdiff_t to, const Value& value) const
    {
        if constexpr (std::is_same_v<T, float>) {
            if (streamed) return streamRow(out, from, to, value);
        }
        computeRow(out, from, to, value);
    }

private:
    bool streamed = false;
};

} // namespace qor
