// Large images are written past the caches.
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

// The elements of [from, to) that are streamed. A cache line that gets both kinds of store costs as much as fifty
// others, so these fill whole lines; what they leave at each end is nothing, or `least` elements at least.
template<class T>
std::array<ptrdiff_t, 2> wholeLines(const T* row, ptrdiff_t from, ptrdiff_t to, ptrdiff_t least)
{
    constexpr ptrdiff_t line = 64 / sizeof(T);
    const auto address = reinterpret_cast<uintptr_t>(row + from);
    if (to - from < 4 * line || address % sizeof(T)) return {to, to};
    auto end = [=](ptrdiff_t rest) { return rest == 0 || rest >= least ? rest : rest + line; };
    const ptrdiff_t first = from + end(-address % 64 / sizeof(T));
    return {first, to - end((to - first) % line)};
}

// `computeRow` with stores that bypass the caches. Without `flatten`, even small pictures take up to a sixth longer.
template<class Value>
[[gnu::flatten, gnu::noinline]] void streamRow(float* out, ptrdiff_t from, ptrdiff_t to, const Value& formula)
{
    const Value value = formula;
    const auto [first, last] = wholeLines(out, from, to, 16);
    computeRow(out, from, first, formula);
    for (ptrdiff_t x = first; x < last; x += 16) {
        const Wide v = inOrder(value(SixteenFrom{x}));
        stream(out + x, v.low);
        stream(out + x + 8, v.high);
    }
    computeRow(out, last, to, formula);
}

// The rows of one call's output: writes those of a large image past the caches, and orders these writes when the
// call ends.
class Output
{
public:
    // Narrow pixels only lose by it, unless a filter names the size from which they gain.
    template<class T>
    explicit Output(const Image<T>& image, int large = sizeof(T) >= 4 ? 4 << 20 : 0)
    {
        if (large == 0) return;
        const int32_t cache = largestCache();
        streamed = cache > 0 && rowBytes<T>(image.width, image.channels) * image.height >= std::min(large, cache);
    }
    Output(const Output&) = delete;
    ~Output()
    {
        if (streamed) _mm_sfence();
    }

    bool isStreamed() const { return streamed; }

    // `computeRow` and `combineRows` for a row of this output. The former writes only floats past the caches.
    template<class T, class Value>
    void compute(T* out, ptrdiff_t from, ptrdiff_t to, const Value& value) const
    {
        if constexpr (std::is_same_v<T, float>) {
            if (streamed) return streamRow(out, from, to, value);
        }
        computeRow(out, from, to, value);
    }

    template<class T, class Formula>
    void combine(T* out, ptrdiff_t from, ptrdiff_t to, const Formula formula) const
    {
        constexpr ptrdiff_t lanes = perRegister<T>;
        const auto [first, last] = streamed ? wholeLines(out, from, to, lanes) : std::array{to, to};
        if (from < first) combineRows(out, from, first, formula);
        for (ptrdiff_t x = first; x < last; x += lanes) stream(out + x, formula(RegisterFrom{x}));
        if (last < to) combineRows(out, last, to, formula);
    }

private:
    bool streamed = false;
};

} // namespace qor
