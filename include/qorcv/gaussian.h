/*
 * Smooths images with a Gaussian kernel in three steps: queries tell how large the spec and the
 * work buffer must be, an initialiser fills the spec for one kernel size, sigma, pixel type and
 * channel count, and a run filters a region with it. The caller allocates the memory between the
 * first two steps and keeps it; no function here releases it. There are two parallel sets, one
 * with 64-bit sizes and one with 32-bit sizes, whose spec types differ, so a spec goes only to
 * runs of its own set. C linkage rules out overloads, hence the type and channels in the names.
 */
#ifndef QORCV_GAUSSIAN_H
#define QORCV_GAUSSIAN_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Gaussian smoothing of 8u, 16u, 16s and 32f images with one or three channels. Source and destination may be the same
   image. The border is replicated, mirrored or constant.

       qoriFilterGaussianGetBufferSize(roi, 5, qorPixel8u, 1, &specSize, &bufferSize);
       ... allocate spec and buffer ...
       qoriFilterGaussianInit(roi, 5, 1.0f, qoriEdgeReplicate, qorPixel8u, 1, spec, buffer);
       qoriFilterGaussianBorder_8u_C1R(src, srcStep, dst, dstStep, roi, 0, spec, buffer);

   The kernel size is odd and at least 3, and sigma is above 0: else qorResultBadArgument. A size of 6 sigmas holds the
   bell; one of 4 cuts it, and smooths by up to 12 % less than sigma asks. Other types give
   qorResultDataTypeUnsupported, other channels qorResultChannelsUnsupported. An initialiser wants a buffer that is not
   null; the run's will do. A spec serves every region, with a buffer for it.

   A border value that is a pointer points to one value for each channel; it is read for a constant border only. */

/* With 64-bit sizes. */
QorResult qoriFilterGaussianGetSpecSize_L(int32_t kernelSize, QorPixelType dataType, int32_t channels,
                                          int64_t* specSize, int64_t* initBufferSize);
/* Tells the buffer for the runs; that for the initialiser comes from
   qoriFilterGaussianGetSpecSize_L. The answer belongs to the region passed in, so ask again before
   a run on a larger one, though the spec can stay as it is. */
QorResult qoriFilterGaussianGetBufferSize_L(QoriRegionSizeL roi, int32_t kernelSize, QorPixelType dataType,
                                            QoriBorderWord border, int32_t channels, int64_t* bufferSize);
/* Comes after the queries and before the first run, with the kernel size, type and channels that
   the queries were given, since the spec was allocated for those. Sigma is fixed here: another
   strength of smoothing needs another initialisation. For a sigma of 2.5, a kernel size of 15
   spans 6 sigmas, while 11 spans 4.4 and cuts off the tails. */
QorResult qoriFilterGaussianInit_L(QoriRegionSizeL roi, int32_t kernelSize, float sigma, QoriBorderWord border,
                                   QorPixelType dataType, int32_t channels, QoriFilterGaussianSpecL* spec,
                                   uint8_t* initBuffer);

/* The spec is const here, while the buffer is open to writes: runs that overlap in time need a
   buffer each. */
QorResult qoriFilterGaussian_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                      const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
/* The border value has the type of the pixels, here 0 to 65535. Casting a pointer to an 8-bit
   value would make a constant border read one byte too many. */
QorResult qoriFilterGaussian_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                       const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
/* Pixels are signed, so a constant border may lie below 0, down to -32768. */
QorResult qoriFilterGaussian_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                       const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                       const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
/* For a constant border, borderValue must point to three values in the order of the channels, such
   as {255, 0, 0}. With a pointer to a single byte the run would read two bytes past it. */
QorResult qoriFilterGaussian_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                      const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_16u_C3R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                       const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_16s_C3R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                       const QoriFilterGaussianSpecL* spec, uint8_t* buffer);
/* The three border values take 12 bytes here, one float for each channel. */
QorResult qoriFilterGaussian_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                       QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                       const QoriFilterGaussianSpecL* spec, uint8_t* buffer);

/* With 32-bit sizes. Both queries tell the same spec size; the buffer size of the second also serves the runs. */
QorResult qoriFilterGaussianGetSpecSize(int32_t kernelSize, QorPixelType dataType, int32_t channels, int32_t* specSize,
                                        int32_t* initBufferSize);
/* One call tells both sizes. It takes no border, so the same answer has to do for whichever border
   the initialiser or the run is given later. */
QorResult qoriFilterGaussianGetBufferSize(QoriRegionSize roi, int32_t kernelSize, QorPixelType dataType,
                                          int32_t channels, int32_t* specSize, int32_t* bufferSize);
/* The buffer must already be allocated at this point, with the size from the query above; it can
   then be handed on to the runs. The border given here matters to the qoriFilterGaussianBorder
   functions, which have no border parameter and take it from the spec. */
QorResult qoriFilterGaussianInit(QoriRegionSize roi, int32_t kernelSize, float sigma, QoriBorderWord border,
                                 QorPixelType dataType, int32_t channels, QoriFilterGaussianSpec* spec,
                                 uint8_t* buffer);

/* This group takes the border with the call, like the _L runs, and a pointer for the border value
   even with one channel. */
QorResult qoriFilterGaussian_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                    QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                    const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const uint16_t* borderValue,
                                     const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const int16_t* borderValue,
                                     const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                     QoriBorderWord border, const float* borderValue,
                                     const QoriFilterGaussianSpec* spec, uint8_t* buffer);
/* As in the _L set, three channels need three border values behind the pointer when the border is
   constant. */
QorResult qoriFilterGaussian_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                    QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                    const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_16u_C3R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const uint16_t* borderValue,
                                     const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_16s_C3R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const int16_t* borderValue,
                                     const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussian_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                     QoriBorderWord border, const float* borderValue,
                                     const QoriFilterGaussianSpec* spec, uint8_t* buffer);

/* With the border that the spec was built for. */
QorResult qoriFilterGaussianBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                          QoriRegionSize roi, uint8_t borderValue, const QoriFilterGaussianSpec* spec,
                                          uint8_t* buffer);
/* One channel needs one value, so it is passed directly and converted to the pixel type: 65536
   would arrive as 0, and -1 as 65535. */
QorResult qoriFilterGaussianBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, uint16_t borderValue, const QoriFilterGaussianSpec* spec,
                                           uint8_t* buffer);
/* The value must lie in -32768 to 32767; a white of 65535 from 16u data does not fit. */
QorResult qoriFilterGaussianBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, int16_t borderValue, const QoriFilterGaussianSpec* spec,
                                           uint8_t* buffer);
QorResult qoriFilterGaussianBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                           QoriRegionSize roi, float borderValue, const QoriFilterGaussianSpec* spec,
                                           uint8_t* buffer);
/* Here the border value is a pointer again, unlike in the one-channel functions above. A literal 0
   still compiles, but means a null pointer and not black, so a spec built for a constant border
   needs an array such as {0, 0, 0}. */
QorResult qoriFilterGaussianBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                          QoriRegionSize roi, const uint8_t* borderValue,
                                          const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussianBorder_16u_C3R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, const uint16_t* borderValue,
                                           const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussianBorder_16s_C3R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, const int16_t* borderValue,
                                           const QoriFilterGaussianSpec* spec, uint8_t* buffer);
QorResult qoriFilterGaussianBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                           QoriRegionSize roi, const float* borderValue,
                                           const QoriFilterGaussianSpec* spec, uint8_t* buffer);

#ifdef __cplusplus
}
#endif

#endif
