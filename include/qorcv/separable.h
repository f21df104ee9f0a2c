#ifndef QORCV_SEPARABLE_H
#define QORCV_SEPARABLE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Filters with a row kernel and a column kernel of the caller's own, for images with one, three or four channels.

   Each tap weighs the pixel at its place in the window; the taps are not reversed. A kernel of n taps reaches (n - 1) /
   2 pixels to the left or up, and the rest to the right or down. The kernels are 16-bit taps with a divisor for 8u and
   16s images, and floats for 16u and 32f images. kernelSize.width counts the taps of the row kernel, its height those
   of the column kernel; dataType is the source's. The sum is divided by the square of the divisor, rounded once and
   saturated: for 1 2 1 both ways, pass 4. To smooth one way only, give the other kernel a single tap, the 4.

   Ask for the sizes of spec and buffer, build the spec, then run. The border is replicated, mirrored or constant.
   Source and destination of one type may be the same image.

   Other types give qorResultDataTypeUnsupported, other channels qorResultChannelsUnsupported. A run whose spec has the
   other kind of taps gives qorResultSpecMismatch: so the 8u runs refuse the spec that the float initialiser builds for
   qorPixel8u. */

/* `tapsType` is qorPixel16s or qorPixel32f. */
QorResult qoriFilterSeparableGetSpecSize(QoriRegionSize kernelSize, QorPixelType tapsType, int32_t channels,
                                         int32_t* specSize);
QorResult qoriFilterSeparableGetBufferSize(QoriRegionSize roi, QoriRegionSize kernelSize, QorPixelType dataType,
                                           QorPixelType tapsType, int32_t channels, int32_t* bufferSize);

/* A divisor of 0 gives qorResultZeroDivisor. `reserved` is any number. */
QorResult qoriFilterSeparableInit_16s(const int16_t* rowKernel, const int16_t* columnKernel, QoriRegionSize kernelSize,
                                      int32_t divisor, int32_t reserved, QorPixelType dataType, int32_t channels,
                                      QoriFilterSeparableSpec* spec);
QorResult qoriFilterSeparableInit_32f(const float* rowKernel, const float* columnKernel, QoriRegionSize kernelSize,
                                      QorPixelType dataType, int32_t channels, QoriFilterSeparableSpec* spec);

/* With three and four channels, `borderValue` points to a value for each of them, and is never null. */
QorResult qoriFilterSeparable_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                     const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u16s_C1R(const uint8_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u16s_C3R(const uint8_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u16s_C4R(const uint8_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16s_C3R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const int16_t* borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16s_C4R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const int16_t* borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16u_C3R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const uint16_t* borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16u_C4R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const uint16_t* borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, float borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                      const QoriFilterSeparableSpec* spec, uint8_t* buffer);

/* With 64-bit sizes. */
QorResult qoriFilterSeparableGetSpecSize_L(QoriRegionSize kernelSize, QorPixelType tapsType, int32_t channels,
                                           int32_t* specSize);
QorResult qoriFilterSeparableGetBufferSize_L(QoriRegionSizeL roi, QoriRegionSize kernelSize, QorPixelType dataType,
                                             QorPixelType tapsType, int32_t channels, int64_t* bufferSize);
QorResult qoriFilterSeparableInit_16s_L(const int16_t* rowKernel, const int16_t* columnKernel,
                                        QoriRegionSize kernelSize, int32_t divisor, int32_t reserved,
                                        QorPixelType dataType, int32_t channels, QoriFilterSeparableSpec* spec);
QorResult qoriFilterSeparableInit_32f_L(const float* rowKernel, const float* columnKernel, QoriRegionSize kernelSize,
                                        QorPixelType dataType, int32_t channels, QoriFilterSeparableSpec* spec);
QorResult qoriFilterSeparable_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, uint8_t borderValue,
                                       const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                       const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                       const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u16s_C1R_L(const uint8_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                          QoriRegionSizeL roi, QoriBorderWord border, uint8_t borderValue,
                                          const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u16s_C3R_L(const uint8_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                          QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                          const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_8u16s_C4R_L(const uint8_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                          QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                          const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, int16_t borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16s_C3R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16s_C4R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, uint16_t borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16u_C3R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_16u_C4R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, float borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);
QorResult qoriFilterSeparable_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                        QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                        const QoriFilterSeparableSpec* spec, uint8_t* buffer);

#ifdef __cplusplus
}
#endif

#endif
