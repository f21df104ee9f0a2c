// Registers that know the type of their elements. Arithmetic, comparisons and `?:` are written as they are for one
// number, and a number beside a register stands for all its elements; here is what the language lacks. A cast between
// registers keeps the bits.
//
// A comparison gives a mask: signed integers of the elements' size, -1 where it holds and 0 elsewhere.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <immintrin.h>
#include <type_traits>
#include <utility>

namespace qor {

template<class T>
struct RegisterOf
{
    typedef T Type [[gnu::vector_size(32)]];
};
template<class T>
using Register = typename RegisterOf<T>::Type;

using Floats = Register<float>;
using Doubles = Register<double>;
using Ints = Register<int32_t>;

// A template cannot deduce T from a `Register<T>`: it takes `AnyRegister V` and asks for `Element<V>`.
template<class V>
concept AnyRegister = sizeof(V) == 32 && !std::is_class_v<V> && !std::is_array_v<V>;
template<class T>
concept Number = std::is_arithmetic_v<T>;
template<AnyRegister V>
using Element = std::remove_cvref_t<decltype(std::declval<V&>()[0])>;
template<class T>
using Mask = decltype(Register<T>{} < Register<T>{});

template<class T>
constexpr int perRegister = 32 / sizeof(T);

// ---- Making registers

template<class T>
Register<T> filled(T value)
{
    return [value]<size_t... i>(std::index_sequence<i...>) { return Register<T>{(void(i), value)...}; }
    (std::make_index_sequence<perRegister<T>>());
}

// 0, 1, 2, ...
template<class T>
constexpr Register<T> laneNumbers = []<size_t... i>(std::index_sequence<i...>)
{
    return Register<T>{T(i)...};
}
(std::make_index_sequence<perRegister<T>>());

// The mask of the first n elements, for n from 0 to all.
template<class T>
Mask<T> firstLanes(ptrdiff_t n)
{
    using Lane = Element<Mask<T>>;
    return laneNumbers<Lane> < Lane(n);
}

// ---- Memory, at any address

template<class T>
Register<T> load(const T* p)
{
    if constexpr (std::is_same_v<T, float>) return _mm256_loadu_ps(p);
    else if constexpr (std::is_same_v<T, double>) return _mm256_loadu_pd(p);
    else return Register<T>(_mm256_loadu_si256((const __m256i_u*)p));
}

template<class T>
void store(T* p, Register<T> v)
{
    if constexpr (std::is_same_v<T, float>) _mm256_storeu_ps(p, v);
    else if constexpr (std::is_same_v<T, double>) _mm256_storeu_pd(p, v);
    else _mm256_storeu_si256((__m256i_u*)p, __m256i(v));
}

// One value of any type.
template<class T>
T valueAt(const void* p)
{
    T value;
    std::memcpy(&value, p, sizeof value);
    return value;
}

// Sixteen bytes at each of two places. Where these overlap, the high half is stored last.
template<class T>
Register<T> loadHalves(const T* low, const T* high)
{
    return Register<T>(_mm256_loadu2_m128i((const __m128i_u*)high, (const __m128i_u*)low));
}
template<class T>
void storeHalves(T* low, T* high, Register<T> v)
{
    _mm_storeu_si128((__m128i_u*)low, _mm256_castsi256_si128(__m256i(v)));
    _mm_storeu_si128((__m128i_u*)high, _mm256_extracti128_si256(__m256i(v), 1));
}

// The elements of 32 or 64 bits that a mask selects; the others load as 0, and their memory need not exist.
template<class T>
Register<T> loadWhere(const T* p, Mask<T> which)
{
    static_assert(sizeof(T) >= 4);
    return Register<T>(_mm256_maskload_epi32((const int*)p, __m256i(which)));
}
template<class T>
void storeWhere(T* p, Register<T> v, Mask<T> which)
{
    static_assert(sizeof(T) >= 4);
    _mm256_maskstore_epi32((int*)p, __m256i(which), __m256i(v));
}

// The first n elements, from none to all; the others load as 0. No byte behind them is touched.
template<class T>
Register<T> loadFirst(const T* p, ptrdiff_t n)
{
    if constexpr (sizeof(T) >= 4) {
        return loadWhere(p, firstLanes<T>(n));
    } else {
        const size_t bytes = n * sizeof(T), whole = bytes / 4;
        const uint8_t* rest = (const uint8_t*)p + 4 * whole;
        int32_t last = bytes & 1 ? rest[bytes & 2] : 0;
        if (bytes & 2) last = last << 16 | valueAt<uint16_t>(rest);
        return Register<T>(loadFirst((const int32_t*)p, whole) | (last & (laneNumbers<int32_t> == int32_t(whole))));
    }
}
template<class T>
void storeFirst(T* p, Register<T> v, ptrdiff_t n)
{
    if constexpr (sizeof(T) >= 4) storeWhere(p, v, firstLanes<T>(n));
    else std::memcpy(p, &v, n * sizeof(T));
}

template<AnyRegister V>
auto elements(V v)
{
    std::array<Element<V>, perRegister<Element<V>>> values;
    asm("" : "+x"(v)); // else GCC keeps the variable that v came from in memory all along
    store(values.data(), v);
    return values;
}

// Asks for the memory at an address, which need not exist, to be brought into the cache.
inline void prefetch(const void* p, ptrdiff_t bytesOn = 0)
{
    __builtin_prefetch((const void*)(uintptr_t(p) + bytesOn));
}

// In the body of a loop, keeps the compiler from making vectors or a call of it: for a few steps they only cost.
inline void oneByOne() { asm(""); }

// ---- Arithmetic: each word serves one number as well

// Of equal elements, two zeros among them, and where one is a NaN, both give b.
template<class V>
V larger(V a, V b)
{
    if constexpr (std::is_same_v<V, Floats>) return _mm256_max_ps(a, b); // the compiler would miss it for constants
    else return a > b ? a : b;
}
template<class V>
V smaller(V a, V b)
{
    if constexpr (std::is_same_v<V, Floats>) return _mm256_min_ps(a, b);
    else return a < b ? a : b;
}
// clang-format off
template<AnyRegister V> V larger(V a, Element<V> b) { return larger(a, filled(b)); }
template<AnyRegister V> V larger(Element<V> a, V b) { return larger(filled(a), b); }
template<AnyRegister V> V smaller(V a, Element<V> b) { return smaller(a, filled(b)); }
template<AnyRegister V> V smaller(Element<V> a, V b) { return smaller(filled(a), b); }
// clang-format on

// In a register the lowest integer keeps its bits, which are right as an unsigned number.
template<class V>
V magnitude(V v)
{
    if constexpr (Number<V>) return V(std::abs(v));
    else if constexpr (std::is_same_v<V, Floats>) return _mm256_andnot_ps(filled(-0.0f), v);
    else if constexpr (std::is_same_v<V, Doubles>) return _mm256_andnot_pd(filled(-0.0), v);
    else if constexpr (std::is_same_v<V, Ints>) return V(_mm256_abs_epi32(__m256i(v)));
    else return Register<int16_t>(_mm256_abs_epi16(__m256i(v)));
}

template<class V>
V root(V v)
{
    if constexpr (Number<V>) return std::sqrt(v);
    else if constexpr (std::is_same_v<V, Floats>) return _mm256_sqrt_ps(v);
    else return _mm256_sqrt_pd(v);
}

// a * b + c, rounded once.
inline float fma(float a, float b, float c) { return std::fma(a, b, c); }
inline double fma(double a, double b, double c) { return std::fma(a, b, c); }
inline Floats fma(Floats a, Floats b, Floats c) { return _mm256_fmadd_ps(a, b, c); }
inline Doubles fma(Doubles a, Doubles b, Doubles c) { return _mm256_fmadd_pd(a, b, c); }

// To integers: in the caller's rounding mode, or toward zero. NaN and what does not fit give the lowest one.
inline int32_t rounded(float v) { return _mm_cvtss_si32(_mm_set_ss(v)); }
inline int32_t truncated(float v) { return _mm_cvttss_si32(_mm_set_ss(v)); }
inline Ints rounded(Floats v) { return Ints(_mm256_cvtps_epi32(v)); }
inline Ints truncated(Floats v) { return Ints(_mm256_cvttps_epi32(v)); }

inline float toFloats(int32_t v) { return float(v); }
inline Floats toFloats(Ints v) { return _mm256_cvtepi32_ps(__m256i(v)); }
inline Floats toFloats(Doubles low, Doubles high)
{
    return _mm256_set_m128(_mm256_cvtpd_ps(high), _mm256_cvtpd_ps(low));
}

// ---- Arithmetic of narrow integers. Signed elements must not overflow in `+ - *`: cast what wraps to unsigned ones.

template<AnyRegister V>
V saturatedSum(V a, V b)
{
    const __m256i x = __m256i(a), y = __m256i(b);
    if constexpr (std::is_same_v<Element<V>, uint8_t>) return V(_mm256_adds_epu8(x, y));
    else if constexpr (std::is_same_v<Element<V>, uint16_t>) return V(_mm256_adds_epu16(x, y));
    else return Register<int16_t>(_mm256_adds_epi16(x, y));
}
template<AnyRegister V>
V saturatedDifference(V a, V b)
{
    const __m256i x = __m256i(a), y = __m256i(b);
    if constexpr (std::is_same_v<Element<V>, uint8_t>) return V(_mm256_subs_epu8(x, y));
    else if constexpr (std::is_same_v<Element<V>, uint16_t>) return V(_mm256_subs_epu16(x, y));
    else return Register<int16_t>(_mm256_subs_epi16(x, y));
}

// The upper 16 bits of the products.
inline Register<int16_t> highProduct(Register<int16_t> a, Register<int16_t> b)
{
    return Register<int16_t>(_mm256_mulhi_epi16(__m256i(a), __m256i(b)));
}
inline Register<uint16_t> highProduct(Register<uint16_t> a, Register<uint16_t> b)
{
    return Register<uint16_t>(_mm256_mulhi_epu16(__m256i(a), __m256i(b)));
}

// a[2i] * b[2i] + a[2i + 1] * b[2i + 1]. That of bytes saturates.
inline Ints pairProducts(Register<int16_t> a, Register<int16_t> b)
{
    return Ints(_mm256_madd_epi16(__m256i(a), __m256i(b)));
}
inline Register<int16_t> pairProducts(Register<uint8_t> a, Register<int8_t> b)
{
    return Register<int16_t>(_mm256_maddubs_epi16(__m256i(a), __m256i(b)));
}

// ---- Masks

// A bit for each element, the first one's lowest.
template<AnyRegister M>
uint32_t bitsOf(M mask)
{
    const __m256i m = __m256i(mask);
    if constexpr (sizeof(Element<M>) == 1) return _mm256_movemask_epi8(m);
    else if constexpr (sizeof(Element<M>) == 4) return _mm256_movemask_ps(__m256(m));
    else if constexpr (sizeof(Element<M>) == 8) return _mm256_movemask_pd(__m256d(m));
    else return _mm_movemask_epi8(_mm_packs_epi16(_mm256_castsi256_si128(m), _mm256_extracti128_si256(m, 1)));
}

// The reverse, for elements of type T.
template<class T = uint8_t>
Mask<T> maskOf(uint32_t bits)
{
    using Lane = std::make_unsigned_t<Element<Mask<T>>>;
    constexpr Register<Lane> bit = 1 << (laneNumbers<Lane> & Lane(8 * sizeof(T) - 1));
    if constexpr (sizeof(T) > 1) return (filled(Lane(bits)) & bit) == bit;
    else
        return (Register<Lane>(_mm256_shuffle_epi8(__m256i(filled(bits)), __m256i(laneNumbers<Lane> >> 3))) & bit)
               == bit;
}

template<AnyRegister M>
bool any(M mask)
{
    return _mm256_movemask_epi8(__m256i(mask)) != 0;
}
template<AnyRegister M>
bool all(M mask)
{
    return _mm256_movemask_epi8(__m256i(mask)) == -1;
}
// For registers of values: no bit is set.
template<AnyRegister V>
bool isBlank(V v)
{
    return _mm256_testz_si256(__m256i(v), __m256i(v));
}
template<AnyRegister V>
bool sameBits(V a, V b)
{
    return isBlank(Ints(a) ^ Ints(b));
}

// `which ? yes : no` for a mask that was kept in a variable, which the compiler would compare with 0 once more.
template<AnyRegister M, AnyRegister V>
V choose(M which, V yes, V no)
{
    static_assert(sizeof(Element<M>) == sizeof(Element<V>));
    if constexpr (sizeof(Element<V>) == 4) return V(_mm256_blendv_ps(__m256(no), __m256(yes), __m256(which)));
    else return V(_mm256_blendv_epi8(__m256i(no), __m256i(yes), __m256i(which)));
}
template<Number T>
T choose(bool which, T yes, T no)
{
    return which ? yes : no;
}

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
    if constexpr (!std::is_same_v<T, Element<V>>) {
        __m128i narrow;
        storePacked((T*)&narrow, v);
        std::memcpy(p, &narrow, n * sizeof(T));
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
