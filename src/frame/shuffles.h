// Elements of registers that change their size or their place. Moves within each half of a register are the fast ones.
#pragma once

#include "frame/registers.h"

namespace qor {

// ---- Wider and narrower elements

template<class T>
struct Pair
{
    Register<T> low, high;
};

// As many elements as fill a register of the wider type.
template<class Wider, class T>
Register<Wider> loadAs(const T* p)
{
    constexpr bool isSigned = std::is_signed_v<T>;
    constexpr int bytes = perRegister<Wider> * sizeof(T);
    using V = Register<Wider>;
    if constexpr (std::is_same_v<T, Wider>) {
        return load(p);
    } else if constexpr (std::is_same_v<Wider, float>) {
        return toFloats(loadAs<int32_t>(p));
    } else {
        static_assert(bytes == 16 || (bytes == 8 && sizeof(T) == 1));
        const __m128i v = bytes == 8 ? _mm_loadl_epi64((const __m128i_u*)p) : _mm_loadu_si128((const __m128i_u*)p);
        if constexpr (std::is_same_v<T, float>) return _mm256_cvtps_pd(__m128(v));
        else if constexpr (std::is_same_v<Wider, double>) return _mm256_cvtepi32_pd(v);
        else if constexpr (sizeof(T) == 4) return V(isSigned ? _mm256_cvtepi32_epi64(v) : _mm256_cvtepu32_epi64(v));
        else if constexpr (sizeof(T) == 2) return V(isSigned ? _mm256_cvtepi16_epi32(v) : _mm256_cvtepu16_epi32(v));
        else if constexpr (bytes == 8) return V(isSigned ? _mm256_cvtepi8_epi32(v) : _mm256_cvtepu8_epi32(v));
        else return V(isSigned ? _mm256_cvtepi8_epi16(v) : _mm256_cvtepu8_epi16(v));
    }
}

// The elements in a type of twice their size, in their order.
template<class Wider, AnyRegister V>
Pair<Wider> widened(V v)
{
    using T = Element<V>;
    static_assert(sizeof(Wider) == 2 * sizeof(T));
    const __m128i low = _mm256_castsi256_si128(__m256i(v)), high = _mm256_extracti128_si256(__m256i(v), 1);
    return {loadAs<Wider>((const T*)&low), loadAs<Wider>((const T*)&high)};
}

// The bytes at the even places, and those at the odd ones, as words. That takes no shuffle.
inline Pair<int16_t> evenAndOdd(Register<uint8_t> v)
{
    const auto pairs = Register<uint16_t>(v);
    return {Register<int16_t>(pairs & 255), Register<int16_t>(pairs >> 8)};
}

// a[0], b[0], a[1], b[1], ... within each half of the registers: `low` takes the first elements of both halves, `high`
// the last ones. That is faster than keeping the order, and `packedInHalves` restores it.
template<AnyRegister V>
Pair<Element<V>> interleavedInHalves(V a, V b)
{
    const __m256i x = __m256i(a), y = __m256i(b);
    constexpr int size = sizeof(Element<V>);
    if constexpr (size == 1) return {V(_mm256_unpacklo_epi8(x, y)), V(_mm256_unpackhi_epi8(x, y))};
    else if constexpr (size == 2) return {V(_mm256_unpacklo_epi16(x, y)), V(_mm256_unpackhi_epi16(x, y))};
    else if constexpr (size == 4) return {V(_mm256_unpacklo_epi32(x, y)), V(_mm256_unpackhi_epi32(x, y))};
    else return {V(_mm256_unpacklo_epi64(x, y)), V(_mm256_unpackhi_epi64(x, y))};
}

// Signed integers saturated to a type of half their size. Each half of the result takes that half of `low`, then of
// `high`.
template<class Narrow, AnyRegister V>
Register<Narrow> packedInHalves(V low, V high)
{
    static_assert(std::is_signed_v<Element<V>> && sizeof(Element<V>) == 2 * sizeof(Narrow));
    const __m256i x = __m256i(low), y = __m256i(high);
    constexpr bool isSigned = std::is_signed_v<Narrow>;
    using N = Register<Narrow>;
    if constexpr (sizeof(Narrow) == 1) return N(isSigned ? _mm256_packs_epi16(x, y) : _mm256_packus_epi16(x, y));
    else return N(isSigned ? _mm256_packs_epi32(x, y) : _mm256_packus_epi32(x, y));
}
// The same in their order: all of `low`, then all of `high`.
template<class Narrow, AnyRegister V>
Register<Narrow> packed(V low, V high)
{
    return Register<Narrow>(_mm256_permute4x64_epi64(__m256i(packedInHalves<Narrow>(low, high)), 0xD8));
}

// Stores signed integers, saturated to a narrower type: the reverse of `loadAs`.
template<class Narrow, AnyRegister V>
void storePacked(Narrow* p, V v)
{
    static_assert(std::is_signed_v<Element<V>> && sizeof(Narrow) < sizeof(Element<V>));
    constexpr bool isSigned = std::is_signed_v<Narrow>;
    auto bytes = [](__m128i a, __m128i b) { return isSigned ? _mm_packs_epi16(a, b) : _mm_packus_epi16(a, b); };
    const __m128i low = _mm256_castsi256_si128(__m256i(v)), high = _mm256_extracti128_si256(__m256i(v), 1);
    if constexpr (sizeof(Element<V>) == 2) _mm_storeu_si128((__m128i_u*)p, bytes(low, high));
    else if constexpr (sizeof(Narrow) == 1) _mm_storel_epi64((__m128i_u*)p, bytes(_mm_packs_epi32(low, high), low));
    else _mm_storeu_si128((__m128i_u*)p, isSigned ? _mm_packs_epi32(low, high) : _mm_packus_epi32(low, high));
}

// `loadAs` for the first n elements alone, n being a power of two; the others load as 0. For strips narrower than a
// register: one plain load, where `loadFirst` needs a mask.
template<class Wider, int n, class T>
Register<Wider> loadFirstAs(const T* p)
{
    constexpr int bytes = n * sizeof(T);
    if constexpr (n == perRegister<Wider>) {
        return loadAs<Wider>(p);
    } else {
        __m128i few;
        if constexpr (bytes == 16) few = _mm_loadu_si128((const __m128i_u*)p);
        else if constexpr (bytes == 8) few = _mm_loadl_epi64((const __m128i_u*)p);
        else if constexpr (bytes == 4) few = _mm_cvtsi32_si128(valueAt<int32_t>(p));
        else few = _mm_cvtsi32_si128(valueAt<std::conditional_t<bytes == 2, uint16_t, uint8_t>>(p));
        if constexpr (std::is_same_v<T, Wider>) return Register<T>(_mm256_zextsi128_si256(few));
        else return loadAs<Wider>((const T*)&few);
    }
}
// The reverse: stores the first n elements as they are, or saturated to a narrower type.
template<int n, class T, AnyRegister V>
void storeFirstAs(T* p, V v)
{
    // Else Clang fills the others with whatever there is, and that may stop a caller who has unmasked exceptions.
    asm("" : "+x"(v));
    if constexpr (!std::is_same_v<T, Element<V>>) {
        T narrow[perRegister<Element<V>>];
        storePacked(narrow, v);
        std::memcpy(p, narrow, n * sizeof(T));
    } else if constexpr (n < perRegister<T>) {
        const __m128i low = _mm256_castsi256_si128(__m256i(v));
        std::memcpy(p, &low, n * sizeof(T));
    } else {
        store(p, v);
    }
}

// ---- Other orders

// Elements of 32 bits: v[from[0]], v[from[1]], ...
template<AnyRegister V>
V permuted(V v, Ints from)
{
    static_assert(sizeof(Element<V>) == 4);
    return V(_mm256_permutevar8x32_ps(__m256(v), __m256i(from)));
}
// The same for bytes, within each half of the register. A negative place gives 0.
template<AnyRegister V>
V shuffledInHalves(V v, Register<int8_t> from)
{
    return V(_mm256_shuffle_epi8(__m256i(v), __m256i(from)));
}
// Two of the four halves of a and b, counted from 0.
template<int low, int high, AnyRegister V>
V halves(V a, V b)
{
    if constexpr (low == 0 && high == 3) return V(_mm256_blend_epi32(__m256i(a), __m256i(b), 0xF0));
    else return V(_mm256_permute2x128_si256(__m256i(a), __m256i(b), low | high << 4));
}

// Picks one channel of as many pixels of three as fill a register. Each half of these lies in three pieces of 16 bytes,
// and in each place only one piece holds the channel.
template<class T>
class ChannelOfThree
{
public:
    explicit ChannelOfThree(int channel)
        : index(channel), isInFirst(place % 3 == int8_t(channel)), isInSecond((place + held) % 3 == int8_t(channel)),
          from((3 * place + int8_t(channel)) % held * size + byte % size)
    {
    }

    Register<T> operator()(const T* pixels) const
    {
        auto piece = [=](int i) { return Places(loadHalves(pixels + i * held, pixels + (i + 3) * held)); };
        return Register<T>(shuffledInHalves(choose(isInFirst, piece(0), choose(isInSecond, piece(1), piece(2))), from));
    }

    const ptrdiff_t index;

private:
    using Places = Register<int8_t>;
    static constexpr int8_t size = sizeof(T), held = 16 / size;
    static constexpr Places byte = laneNumbers<int8_t> % 16, place = byte / size;

    Places isInFirst, isInSecond, from;
};

// Four registers of 32-bit elements as two squares of 4x4, one in each half: both are transposed.
template<AnyRegister V>
[[gnu::always_inline]] inline void transposeHalves(V* rows)
{
    static_assert(sizeof(Element<V>) == 4);
    const auto even = interleavedInHalves(rows[0], rows[2]), odd = interleavedInHalves(rows[1], rows[3]);
    const auto first = interleavedInHalves(even.low, odd.low), last = interleavedInHalves(even.high, odd.high);
    rows[0] = first.low, rows[1] = first.high, rows[2] = last.low, rows[3] = last.high;
}
// Eight of them as one square of 8x8.
template<AnyRegister V>
[[gnu::always_inline]] inline void transpose(V (&rows)[8])
{
    for (int i = 0; i < 4; ++i) {
        const V upper = rows[i], lower = rows[i + 4];
        rows[i] = halves<0, 2>(upper, lower);
        rows[i + 4] = halves<1, 3>(upper, lower);
    }
    transposeHalves(rows);
    transposeHalves(rows + 4);
}

} // namespace qor
