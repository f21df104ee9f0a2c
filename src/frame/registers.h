// Registers that know the type of their elements. Arithmetic, comparisons and `?:` are written as they are for one
// number, and a number beside a register stands for all its elements; here and in shuffles.h is what the language
// lacks. A cast between registers keeps the bits.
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
    asm("" : "+x"(v)); // else GCC keeps what v came from in memory: extremes take up to three times as long
    store(values.data(), v);
    return values;
}

// Asks for the memory at an address, which need not exist, to be brought into the cache.
inline void prefetch(const void* p, ptrdiff_t bytesOn = 0)
{
    __builtin_prefetch((const void*)(uintptr_t(p) + bytesOn));
}

// In the body of a loop of few steps, keeps the compiler from making vectors or a call of it: these take a third more
// code, and small pictures 5 % longer.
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

// Each eight bytes added up.
inline Register<uint64_t> sumsOfEight(Register<uint8_t> v)
{
    return Register<uint64_t>(_mm256_sad_epu8(__m256i(v), __m256i{}));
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

// ---- Rows

// What a formula calls to read the elements at its place in a row: a register of them, or the n that a short row has.
struct RegisterFrom
{
    ptrdiff_t x;

    template<class T>
    Register<T> operator()(const T* row) const
    {
        return load(row + x);
    }
    RegisterFrom skip(ptrdiff_t elements) const { return {x + elements}; }
};
struct FewFrom
{
    ptrdiff_t x, n;

    template<class T>
    Register<T> operator()(const T* row) const
    {
        return loadFirst(row + x, n);
    }
    FewFrom skip(ptrdiff_t elements) const { return {x + elements, std::max<ptrdiff_t>(n - elements, 0)}; }
};

// out[x] = formula(at) for x in [from, to), a register at a time, where at(row) are the elements of a row from x on. No
// byte is touched that these outputs don't need, and `out` may be a row that the formula reads, at x or further on: the
// last register, which overlaps the one before it, is computed first and stored last. A formula that loads from `at.x`
// by itself reads whole registers: give it only rows that fill one.
template<class T, class Formula>
[[gnu::always_inline]] inline void combineRows(T* out, ptrdiff_t from, ptrdiff_t to, const Formula formula)
{
    const ptrdiff_t lastPlace = to - perRegister<T>;
    if (lastPlace < from) return storeFirst(out + from, formula(FewFrom{from, to - from}), to - from);
    const Register<T> last = formula(RegisterFrom{lastPlace});
#pragma GCC unroll 2 // else rows of bytes take up to a third longer
    for (ptrdiff_t x = from; x < lastPlace; x += perRegister<T>) store(out + x, formula(RegisterFrom{x}));
    store(out + lastPlace, last);
}

} // namespace qor
