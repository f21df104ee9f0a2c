// Registers that do not know their elements, for the families that have yet to take up those of registers.h.
#pragma once

#include <cstdint>
#include <immintrin.h>
#include <type_traits>

namespace qor::bare {

template<class T>
__m256i load(const T* p)
{
    return _mm256_loadu_si256((const __m256i*)p);
}

template<class T>
__m256i filled(T value)
{
    if constexpr (std::is_same_v<T, float>) return (__m256i)_mm256_set1_ps(value);
    else if constexpr (std::is_same_v<T, double>) return (__m256i)_mm256_set1_pd(value);
    else if constexpr (sizeof(T) == 1) return _mm256_set1_epi8(char(value));
    else if constexpr (sizeof(T) == 2) return _mm256_set1_epi16(short(value));
    else return _mm256_set1_epi32(value);
}

// Of equal elements, two zeros among them, and where one is a NaN, both return b.
template<class T>
__m256i larger(__m256i a, __m256i b)
{
    static_assert(std::is_floating_point_v<T> || (std::is_unsigned_v<T> && sizeof(T) < 4));
    if constexpr (std::is_same_v<T, float>) return (__m256i)_mm256_max_ps((__m256)a, (__m256)b);
    else if constexpr (std::is_same_v<T, double>) return (__m256i)_mm256_max_pd((__m256d)a, (__m256d)b);
    else if constexpr (std::is_same_v<T, uint8_t>) return _mm256_max_epu8(a, b);
    else return _mm256_max_epu16(a, b);
}
template<class T>
__m256i smaller(__m256i a, __m256i b)
{
    static_assert(std::is_floating_point_v<T> || (std::is_unsigned_v<T> && sizeof(T) < 4));
    if constexpr (std::is_same_v<T, float>) return (__m256i)_mm256_min_ps((__m256)a, (__m256)b);
    else if constexpr (std::is_same_v<T, double>) return (__m256i)_mm256_min_pd((__m256d)a, (__m256d)b);
    else if constexpr (std::is_same_v<T, uint8_t>) return _mm256_min_epu8(a, b);
    else return _mm256_min_epu16(a, b);
}

} // namespace qor::bare
