// Means, Laplacians and mixed second derivatives of 3x3 and 5x5 pixels.

#include "filters/fixed/bytes.h"
#include "filters/fixed/sizes.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include "qorcv/fixed.h"

namespace qor::filters::fixed {
namespace {

// Each window type describes a filter by two parts: `sums` tells what to add up along a row, and
// `join` combines those sums down the columns. `filter` checks its arguments, turns the mask into
// one of these types and hands it to `ByteWindows` for bytes or to `filterWindows` for floats,
// both working in the caller's buffer. `bufferSize` answers for that buffer from the width and the
// mask. `sobelKernel` stands apart and only fills an array with weights.
template<int size>
struct Laplacian;

template<>
struct Laplacian<3>
{
    static constexpr int size = 3;
    // A RowSum starts with the total of its weights, which a row of constant border is filled
    // from. Here 2 and -8 join to 2 * (2 + 2) - 8 = 0 on equal pixels of 1.
    static constexpr std::tuple sums{RowSum{2, [](auto b) { return b[0] + b[2]; }},
                                     RowSum{-8, [](auto b) { return -8 * b[1]; }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](auto sides, auto centre) { return fma(2, sides[0] + sides[2], centre[1]); });
    }
};

// The smoothed rows s are differentiated twice down the columns, and the second derivatives d of the rows smoothed.
template<>
struct Laplacian<5>
{
    static constexpr int size = 5;
    // The formulas of a sum differ only in the order of their steps, which floats can tell by
    // their rounding. For bytes the positive weights of the whole window add up to 56, as do the
    // negative ones, so results stay within 56 * 255 = 14280 of 0 and fit a signed word.
    static constexpr std::tuple sums{
        RowSum{16, [](auto b) { return ((b[0] + b[4]) + 6 * b[2]) + 4 * (b[1] + b[3]); },
               [](auto b) { return fma(4, b[1] + b[3], b[0]) + fma(6, b[2], b[4]); },
               [](auto b) { return fma(6, b[2], fma(4, b[1] + b[3], b[0])) + b[4]; }},
        RowSum{0, [](auto b) { return (b[0] + b[4]) - 2 * b[2]; }, [](auto b) { return fma(-2, b[2], b[0]) + b[4]; }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        auto down = [](auto s) { return (s[0] + s[4]) - 2 * s[2]; };
        write([=](auto s, auto d) { return (fma(4, d[1] + d[3], d[0]) + fma(6, d[2], d[4])) + down(s); },
              [=](auto s, auto d) { return fma(4, d[1] + d[3], d[4] + down(s)) + fma(6, d[2], d[0]); });
    }
};

template<int size>
struct CrossDerivative;

template<>
struct CrossDerivative<3>
{
    static constexpr int size = 3;
    static constexpr std::tuple sums{RowSum{0, [](auto b) { return b[0] - b[2]; }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        // With left minus right along the rows, lower minus upper gives the upper left corner -1,
        // the upper right 1, and the lower two the opposite signs.
        write([](auto r) { return r[2] - r[0]; });
    }
};

template<>
struct CrossDerivative<5>
{
    static constexpr int size = 5;
    // The weights 1 2 0 -2 -1 cancel, so a constant row sums to 0 whatever its value.
    static constexpr std::tuple sums{RowSum{0, [](auto b) { return (b[0] - b[4]) + 2 * (b[1] - b[3]); }}};

    static void join(ptrdiff_t, ptrdiff_t, auto write)
    {
        write([](auto r) { return (r[4] - r[0]) + 2 * (r[3] - r[1]); });
    }
};

template<template<int> class Filter, class From, class To>
QorResult filter(const From* src, int32_t srcStep, To* dst, int32_t dstStep, QoriRegionSize roi, QoriMaskCode mask,
                 QoriBorderWord border, From borderValue, uint8_t* buffer)
{
    const auto from = imageOf(src, srcStep, roi);
    const auto to = imageOf(dst, dstStep, roi);
    // The first check to fail decides the result: a missing buffer is reported before a fault of
    // the images, and a bad border before a bad mask.
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, to)) return fault;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;
    if (!sizeOfMask(mask)) return qorResultMaskSizeUnsupported;

    auto filterWith = [&]<class Chosen>(Chosen) {
        if constexpr (std::is_same_v<From, uint8_t>)
            ByteWindows<Chosen, To>::filter(from, to, Border(border), borderValue, buffer);
        else filterWindows<Chosen>(from, to, Border(border), &borderValue, buffer);
    };
    // The mask is known only at run time, the window type must be at compile time, so each size
    // gets its own instance.
    if (mask == qoriMask3x3) filterWith(Filter<3>());
    else filterWith(Filter<5>());
    return qorResultOk;
}

template<Bytes bytesFor(ptrdiff_t width, int taps)>
QorResult bufferSize(QoriRegionSize roi, QoriMaskCode mask, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (!sizeOfMask(mask)) return qorResultMaskSizeUnsupported;
    return answerSize(size, bytesFor(roi.width, sizeOfMask(mask)));
}

// Sums and then differences of neighbours, from a single 1 on. In the element's own arithmetic large kernels wrap
// around or round.
template<class T>
QorResult sobelKernel(T* kernel, int32_t length, int32_t order, int32_t sign)
{
    if (!kernel) return qorResultNullPointer;
    if (length < 1 || length % 2 == 0 || order < 0 || order >= length) return qorResultBadSize;

    // For length 5 and order 1, three passes of sums turn 0 0 0 0 1 into 0 1 3 3 1, and one of
    // differences makes that -1 -2 0 2 1. Going upwards, a pass reads each right neighbour before
    // changing it, so no second array is needed.
    const int last = length - 1, sums = last - order;
    std::fill_n(kernel, last, T(0));
    kernel[last] = 1;
    for (int pass = 1; pass <= sums; ++pass)
        for (int i = last - pass; i < last; ++i) kernel[i] = T(kernel[i] + kernel[i + 1]);
    for (int pass = 1; pass <= order; ++pass)
        for (int i = order - pass; i < last; ++i) kernel[i] = T(kernel[i] - kernel[i + 1]);
    // The last weight is 1 until here; a negative sign turns the whole kernel round, while 0
    // counts as positive.
    if (sign < 0)
        for (int i = 0; i < length; ++i) kernel[i] = T(-kernel[i]);
    return qorResultOk;
}

} // namespace

// Second derivatives of bytes can be negative and go to signed words; a mean of bytes stays a
// byte.
ENTRY(qoriFilterLowpassBorder_8u_C1R, filter<Mean, uint8_t, uint8_t>)
ENTRY(qoriFilterLowpassBorder_32f_C1R, filter<Mean, float, float>)
ENTRY(qoriFilterLaplacianBorder_8u16s_C1R, filter<Laplacian, uint8_t, int16_t>)
ENTRY(qoriFilterLaplacianBorder_32f_C1R, filter<Laplacian, float, float>)
ENTRY(qoriFilterSobelCrossBorder_8u16s_C1R, filter<CrossDerivative, uint8_t, int16_t>)
ENTRY(qoriFilterSobelCrossBorder_32f_C1R, filter<CrossDerivative, float, float>)

ENTRY(qoriFilterLowpassGetBufferSize_8u_C1R, bufferSize<reportedBytes<uint8_t, 1, 368>>)
ENTRY(qoriFilterLowpassGetBufferSize_32f_C1R, bufferSize<floatLowpassBytes>)
ENTRY(qoriFilterLaplacianGetBufferSize_8u16s_C1R, bufferSize<reportedBytes<uint8_t, 2, 576>>)
ENTRY(qoriFilterLaplacianGetBufferSize_32f_C1R, bufferSize<reportedBytes<float, 2, 576>>)
ENTRY(qoriFilterSobelCrossGetBufferSize_8u16s_C1R, bufferSize<reportedBytes<uint8_t, 1, 368>>)
ENTRY(qoriFilterSobelCrossGetBufferSize_32f_C1R, bufferSize<reportedBytes<float, 1, 368>>)

ENTRY(qoriGenSobelKernel_16s, sobelKernel<int16_t>)
ENTRY(qoriGenSobelKernel_32f, sobelKernel<float>)

} // namespace qor::filters::fixed
