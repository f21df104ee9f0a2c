#ifndef QORCV_FIXED_H
#define QORCV_FIXED_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/*
 * Filters with a fixed window: qoriMask3x3 or qoriMask5x5, else qorResultMaskSizeUnsupported. The border is replicated,
 * mirrored or constant. Where source and destination have the same type they may be the same image.
 */

/*
 * The mean of the window. Of 8-bit pixels the 3x3 mean is rounded to nearest; the 5x5 mean is rounded down, and flat
 * areas come out a gray level darker.
 */
QorResult qoriFilterLowpassGetBufferSize_8u_C1R(QoriRegionSize roi, QoriMaskCode mask, int32_t* size);
QorResult qoriFilterLowpassGetBufferSize_32f_C1R(QoriRegionSize roi, QoriMaskCode mask, int32_t* size);
QorResult qoriFilterLowpassBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriMaskCode mask, QoriBorderWord border,
                                         uint8_t borderValue, uint8_t* buffer);
QorResult qoriFilterLowpassBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriMaskCode mask, QoriBorderWord border,
                                          float borderValue, uint8_t* buffer);

/*
 * The Laplacian, times 4 (3x3) and 64 (5x5): divide by that before you subtract it from a picture.
 *
 *                               2  4   4  4  2
 *                 2  0  2       4  0  -8  0  4
 *                 0 -8  0  and  4 -8 -24 -8  4
 *                 2  0  2       4  0  -8  0  4
 *                               2  4   4  4  2
 */
QorResult qoriFilterLaplacianGetBufferSize_8u16s_C1R(QoriRegionSize roi, QoriMaskCode mask, int32_t* size);
QorResult qoriFilterLaplacianGetBufferSize_32f_C1R(QoriRegionSize roi, QoriMaskCode mask, int32_t* size);
QorResult qoriFilterLaplacianBorder_8u16s_C1R(const uint8_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                              QoriRegionSize roi, QoriMaskCode mask, QoriBorderWord border,
                                              uint8_t borderValue, uint8_t* buffer);
QorResult qoriFilterLaplacianBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                            QoriRegionSize roi, QoriMaskCode mask, QoriBorderWord border,
                                            float borderValue, uint8_t* buffer);

/*
 * The mixed second derivative, times -4 and -64:
 *
 *                                            -1 -2  0  2  1
 *                              -1  0  1      -2 -4  0  4  2
 *                               0  0  0  and  0  0  0  0  0
 *                               1  0 -1       2  4  0 -4 -2
 *                                             1  2  0 -2 -1
 */
QorResult qoriFilterSobelCrossGetBufferSize_8u16s_C1R(QoriRegionSize roi, QoriMaskCode mask, int32_t* size);
QorResult qoriFilterSobelCrossGetBufferSize_32f_C1R(QoriRegionSize roi, QoriMaskCode mask, int32_t* size);
QorResult qoriFilterSobelCrossBorder_8u16s_C1R(const uint8_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                               QoriRegionSize roi, QoriMaskCode mask, QoriBorderWord border,
                                               uint8_t borderValue, uint8_t* buffer);
QorResult qoriFilterSobelCrossBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                             QoriRegionSize roi, QoriMaskCode mask, QoriBorderWord border,
                                             float borderValue, uint8_t* buffer);

/*
 * The Sobel kernel of an odd length for the filters of separable.h. Its order is that of the derivative, and below the
 * length; 0 smooths. A negative sign negates it. It makes results 2^(length - 1 - order) times too large: from 7x7 on,
 * those of photographs need a divisor to fit 16 bits. The taps themselves wrap around from a length of 19 on. Other
 * lengths and orders give qorResultBadSize.
 */
QorResult qoriGenSobelKernel_16s(int16_t* kernel, int32_t length, int32_t order, int32_t sign);
QorResult qoriGenSobelKernel_32f(float* kernel, int32_t length, int32_t order, int32_t sign);

#ifdef __cplusplus
}
#endif

#endif
