// The processor and its floating-point control words, and three small questions that go with them. No family needs
// these: the library runs on one kind of processor, and changes the control word through rounding.h.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cpuid.h>
#include <cstdint>
#include <string_view>
#include <x86intrin.h>

namespace qor {

// All work is done on the caller's thread.
constexpr int threadCount = 1;

// 2 to the power -n: infinity up to n = -128, subnormal from 127 on, 0 from 150 on.
constexpr float powerOfHalf(int n)
{
    const int exponent = 127 - std::clamp(n, -128, 150);
    return std::bit_cast<float>(exponent > 0 ? exponent << 23 : 1 << 22 >> -exponent);
}

// Whether one of the rows does not begin at a multiple of 32 bytes.
template<class T>
bool anyUnaligned(T* const* rows, int count)
{
    return std::any_of(rows, rows + std::max(count, 0), [](T* row) { return uintptr_t(row) % 32 != 0; });
}

// ---- The calling thread's control words. A setter changes the bits of its mask, and returns the word as it was.

inline uint16_t x87Control()
{
    uint16_t word;
    asm volatile("fnstcw %0" : "=m"(word));
    return word;
}
inline uint16_t setX87Control(uint16_t value, uint16_t mask)
{
    const uint16_t old = x87Control(), word = (old & ~mask) | (value & mask);
    asm volatile("fldcw %0" : : "m"(word));
    return old;
}
inline void clearX87Flags() { asm volatile("fnclex"); }

// MXCSR, which holds the flags too.
inline unsigned vectorControl() { return _mm_getcsr(); }
inline unsigned setVectorControl(unsigned value, unsigned mask)
{
    const unsigned old = vectorControl();
    _mm_setcsr((old & ~mask) | (value & mask));
    return old;
}
// To nearest, with all exceptions masked and no flag set.
inline void resetVectorControl() { _mm_setcsr(0x1F80); }

inline bool canReadDenormalsAsZero()
{
    alignas(16) uint32_t saved[128] = {};
    _fxsave(saved);
    return saved[7] & _MM_DENORMALS_ZERO_MASK; // among the bits of MXCSR that may be set
}

// ---- What the processor tells of itself

// A leaf of its identification; all 0 for one that it does not have.
struct Identification
{
    unsigned eax = 0, ebx = 0, ecx = 0, edx = 0;

    explicit Identification(unsigned leaf, unsigned subleaf = 0)
    {
        __get_cpuid_count(leaf, subleaf, &eax, &ebx, &ecx, &edx);
    }
};

inline bool isMadeBy(std::string_view maker)
{
    const Identification first(0);
    const auto letters = std::bit_cast<std::array<char, 12>>(std::array{first.ebx, first.edx, first.ecx});
    return maker == std::string_view(letters.data(), letters.size());
}

struct Package
{
    unsigned cores, threads;
};

// Where cores are of two kinds, these are counted as if all were like the caller's.
inline Package package()
{
    // Older processors lack the leaf of the topology, and tell the two numbers in others.
    constexpr unsigned topology = 11;
    unsigned ofCore = Identification(topology, 0).ebx & 0xFFFF, threads = Identification(topology, 1).ebx & 0xFFFF;
    if (ofCore == 0) ofCore = (Identification(0x8000001E).ebx >> 8 & 0xFF) + 1;
    if (threads == 0) threads = std::max(Identification(1).ebx >> 16 & 0xFF, ofCore);
    return {threads / ofCore, threads};
}

// Where the system has to save more registers for a feature, it counts only if the system does.
struct Features
{
    bool timeStamps = Identification(1).edx & 1 << 4;
    bool mmx = __builtin_cpu_supports("mmx"), sse = __builtin_cpu_supports("sse");
    bool sse2 = __builtin_cpu_supports("sse2"), sse3 = __builtin_cpu_supports("sse3");
    bool ssse3 = __builtin_cpu_supports("ssse3");
    bool sse41 = __builtin_cpu_supports("sse4.1"), sse42 = __builtin_cpu_supports("sse4.2");
    bool movbe = Identification(1).ecx & bit_MOVBE;
    bool avx = __builtin_cpu_supports("avx"), avx512 = __builtin_cpu_supports("avx512f");
    bool longMode = Identification(0x80000001).edx & bit_LM;
    bool severalThreadsACore = package().threads > package().cores;
};

// The counter of cycles. The plain read may pass the instructions around it; the serialised one stays between them.
inline uint64_t timeStamp() { return __rdtsc(); }
inline uint64_t serialisedTimeStamp()
{
    _mm_lfence();
    const uint64_t now = __rdtsc();
    _mm_lfence();
    return now;
}

} // namespace qor
