#ifndef QORCV_PIPELINE_H
#define QORCV_PIPELINE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Filters one pass at a time, for callers who keep the rows between the passes themselves: first along the rows, then
   down the columns. Each output is the sum of the pixels in its window, each weighted by the tap at its place (the taps
   are not reversed), over the divisor; it is rounded to nearest and saturated. Unless the divisor is a power of two,
   halves go either way, even within a row. Floats have no divisor, and 16u taps are unsigned. Along rows the border is
   replicated, mirrored or constant. Each pass needs a buffer: see the queries at the end.

   A divisor of 0 gives qorResultBadArgument, and so does a negative one along 16u rows. An anchor other than 0 to
   kernelSize - 1 gives qorResultAnchorOutside.

   Low precision is quick and works in integers alone: results are up to 3 too low or 2 too high, a divisor beyond 16384
   gives 0, and sums that leave 16 bits wrap. */

/* Along rows: row y of the region goes to dst[y]. The rows of dst may lie anywhere but in the source. The anchor is the
   tap that meets the pixel itself. Pixels in memory beyond the region are read as far as the window reaches, and up to
   kernelSize - 1 of them where a narrower region is mirrored. With three channels, `borderValue` points to a value for
   each of them and is never null. */
QorResult qoriFilterRowBorderPipeline_8u16s_C1R(const uint8_t* src, int32_t srcStep, int16_t* const* dst,
                                                QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                                int32_t anchor, QoriBorderWord border, uint8_t borderValue,
                                                int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_8u16s_C3R(const uint8_t* src, int32_t srcStep, int16_t* const* dst,
                                                QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                                int32_t anchor, QoriBorderWord border, const uint8_t* borderValue,
                                                int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* const* dst,
                                              QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                              int32_t anchor, QoriBorderWord border, int16_t borderValue,
                                              int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_16s_C3R(const int16_t* src, int32_t srcStep, int16_t* const* dst,
                                              QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                              int32_t anchor, QoriBorderWord border, const int16_t* borderValue,
                                              int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* const* dst,
                                              QoriRegionSize roi, const uint16_t* kernel, int32_t kernelSize,
                                              int32_t anchor, QoriBorderWord border, uint16_t borderValue,
                                              int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_16u_C3R(const uint16_t* src, int32_t srcStep, uint16_t* const* dst,
                                              QoriRegionSize roi, const uint16_t* kernel, int32_t kernelSize,
                                              int32_t anchor, QoriBorderWord border, const uint16_t* borderValue,
                                              int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_32f_C1R(const float* src, int32_t srcStep, float* const* dst, QoriRegionSize roi,
                                              const float* kernel, int32_t kernelSize, int32_t anchor,
                                              QoriBorderWord border, float borderValue, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_32f_C3R(const float* src, int32_t srcStep, float* const* dst, QoriRegionSize roi,
                                              const float* kernel, int32_t kernelSize, int32_t anchor,
                                              QoriBorderWord border, const float* borderValue, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_Low_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* const* dst,
                                                  QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                                  int32_t anchor, QoriBorderWord border, int16_t borderValue,
                                                  int32_t divisor, uint8_t* buffer);
QorResult qoriFilterRowBorderPipeline_Low_16s_C3R(const int16_t* src, int32_t srcStep, int16_t* const* dst,
                                                  QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                                  int32_t anchor, QoriBorderWord border, const int16_t* borderValue,
                                                  int32_t divisor, uint8_t* buffer);

/* Down columns: row y of the region is made of the rows src[y] to src[y + kernelSize - 1]. There is no border: give
   roi.height + kernelSize - 1 pointers, and repeat the first and the last to replicate. (C wants the array cast to its
   const type.) Rows of src may be the same, and with 16-bit pixels and floats src[y], the top row of the window, may be
   row y of the destination. A later row may not: no centred kernel works in place. */
QorResult qoriFilterColumnPipeline_16s_C1R(const int16_t* const* src, int16_t* dst, int32_t dstStep, QoriRegionSize roi,
                                           const int16_t* kernel, int32_t kernelSize, int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16s_C3R(const int16_t* const* src, int16_t* dst, int32_t dstStep, QoriRegionSize roi,
                                           const int16_t* kernel, int32_t kernelSize, int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16s8u_C1R(const int16_t* const* src, uint8_t* dst, int32_t dstStep,
                                             QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                             int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16s8u_C3R(const int16_t* const* src, uint8_t* dst, int32_t dstStep,
                                             QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                             int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16s8s_C1R(const int16_t* const* src, int8_t* dst, int32_t dstStep,
                                             QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                             int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16s8s_C3R(const int16_t* const* src, int8_t* dst, int32_t dstStep,
                                             QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                             int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16u_C1R(const uint16_t* const* src, uint16_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, const uint16_t* kernel, int32_t kernelSize,
                                           int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_16u_C3R(const uint16_t* const* src, uint16_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, const uint16_t* kernel, int32_t kernelSize,
                                           int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_32f_C1R(const float* const* src, float* dst, int32_t dstStep, QoriRegionSize roi,
                                           const float* kernel, int32_t kernelSize, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_32f_C3R(const float* const* src, float* dst, int32_t dstStep, QoriRegionSize roi,
                                           const float* kernel, int32_t kernelSize, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_Low_16s_C1R(const int16_t* const* src, int16_t* dst, int32_t dstStep,
                                               QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                               int32_t divisor, uint8_t* buffer);
QorResult qoriFilterColumnPipeline_Low_16s_C3R(const int16_t* const* src, int16_t* dst, int32_t dstStep,
                                               QoriRegionSize roi, const int16_t* kernel, int32_t kernelSize,
                                               int32_t divisor, uint8_t* buffer);

/* The bytes that the buffer of a pass needs. */
QorResult qoriFilterRowBorderPipelineGetBufferSize_8u16s_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_8u16s_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_16s_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_16s_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_16u_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_16u_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_32f_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_32f_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterRowBorderPipelineGetBufferSize_Low_16s_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16s_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16s_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16s8u_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16s8u_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16s8s_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16s8s_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16u_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_16u_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_32f_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_32f_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_Low_16s_C1R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);
QorResult qoriFilterColumnPipelineGetBufferSize_Low_16s_C3R(QoriRegionSize roi, int32_t kernelSize, int32_t* size);

#ifdef __cplusplus
}
#endif

#endif
