// The caller's two kernels: as the spec keeps them, and in the forms that a run needs.
#pragma once

#include "frame/sums.h"

namespace qor::filters::separable {

// The kernels of 8u and 16s images are 16-bit integers with a divisor, those of the others floats.
template<class T>
constexpr bool wholeTaps = std::is_same_v<T, uint8_t> || std::is_same_v<T, int16_t>;
template<class T>
using TapOf = std::conditional_t<wholeTaps<T>, int16_t, float>;

// The start of the caller's spec; the taps lie behind it. The pointers to taps of the other kind are null.
struct Spec
{
    enum Kind : uint32_t { taps16s, taps32f } tapsKind;
    int32_t kernelWidth, kernelHeight, divisor, reserved;
    const int16_t* rowTaps16s;
    const float* rowTaps32f;
    const int16_t* columnTaps16s;
    const float* columnTaps32f;
    int32_t channels;

    float factor() const { return 1.0f / float(divisor); }
};

// Integer taps as floats, times a factor.
inline const float* floats(Workspace& memory, const int16_t* taps, ptrdiff_t count, float factor)
{
    float* const result = memory.take<float>(count);
    std::transform(taps, taps + count, result, [=](int16_t tap) { return tap * factor; });
    return result;
}

template<class T>
struct RowKernel
{
    ptrdiff_t count;
    const TapOf<T>* taps;
    const float *plain, *divided; // the taps as floats
    float factor;                 // 1 / divisor
    bool narrow = true;           // the products that are added as integers, all or two at a time, fit into 32 bits

    RowKernel(const Spec& spec, Workspace& memory) : count(spec.kernelWidth), factor(spec.factor())
    {
        if constexpr (wholeTaps<T>) {
            taps = spec.rowTaps16s;
            plain = floats(memory, taps, count, 1);
            divided = floats(memory, taps, count, factor);
            const ptrdiff_t added = sizeof(T) == 1 ? count : std::min<ptrdiff_t>(count, 2);
            for (ptrdiff_t i = 0; i + added <= count; ++i) narrow &= exactTaps<T, 0>(taps + i, added).narrow;
        } else {
            plain = divided = taps = spec.rowTaps32f;
        }
    }
};

// Integer taps that are divided when they are needed.
struct DividedTaps
{
    const int16_t* taps;
    float factor;
    float operator[](ptrdiff_t i) const { return taps[i] * factor; }
};

template<class T>
struct ColumnKernel
{
    ptrdiff_t count, kept;
    const float* taps; // the first `kept` of them, divided
    DividedTaps all;

    ColumnKernel(const Spec& spec, Workspace& memory) : count(spec.kernelHeight), kept(count)
    {
        if constexpr (wholeTaps<T>) {
            if (spec.kernelWidth == 1) kept = std::min<ptrdiff_t>(count, 48); // the buffer has no room for more
            all = {spec.columnTaps16s, spec.factor()};
            taps = floats(memory, all.taps, kept, all.factor);
        } else {
            taps = spec.columnTaps32f;
        }
    }
};

} // namespace qor::filters::separable
