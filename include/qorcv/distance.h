#ifndef QORCV_DISTANCE_H
#define QORCV_DISTANCE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* How far each pixel is from the nearest zero of an 8-bit image. The other values of the image are alike. */

/* Chamfer distances: the least total weight of a chain of steps from a zero to the pixel, inside the region. A mask has
   a weight for a step to one of the four neighbours, one for a diagonal step and, with 5x5 pixels, one for a step like
   a chess knight's. Integer weights are at least 1 and distances stop at the largest value of the map; float weights
   are above 0. Others give qorResultMetricBelowOne. Where there is no zero, the map holds the largest value of its
   type. */

/* The usual weights for a mask size (3 or 5) and a norm (qoriNormInf, qoriNormL1 or qoriNormL2). The integer weights
   for qoriNormL2 are 2, 3 and 5, 7, 11: divide the distances by 2 or 5 for pixels. `weights` gets two or three numbers.
   Another size gives qorResultBadSize, another norm qorResultBadArgument. */
QorResult qoriGetDistanceTransformMask_32s(int32_t kerSize, int32_t norm, int32_t* weights);
QorResult qoriGetDistanceTransformMask_32f(int32_t kerSize, int32_t norm, float* weights);
/* The same with mask size and norm as the two digits of a number: 52 for 5x5 and qoriNormL2. */
QorResult qoriGetDistanceTransformMask(int32_t maskType, float* weights);

QorResult qoriDistanceTransform_3x3_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, const int32_t* weights);
QorResult qoriDistanceTransform_3x3_8u_C1IR(uint8_t* srcDst, int32_t srcDstStep, QoriRegionSize roi,
                                            const int32_t* weights);
QorResult qoriDistanceTransform_3x3_8u16u_C1R(const uint8_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                              QoriRegionSize roi, const int32_t* weights);
QorResult qoriDistanceTransform_3x3_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                              QoriRegionSize roi, const float* weights);

QorResult qoriDistanceTransform_5x5_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, const int32_t* weights);
QorResult qoriDistanceTransform_5x5_8u_C1IR(uint8_t* srcDst, int32_t srcDstStep, QoriRegionSize roi,
                                            const int32_t* weights);
QorResult qoriDistanceTransform_5x5_8u16u_C1R(const uint8_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                              QoriRegionSize roi, const int32_t* weights);
QorResult qoriDistanceTransform_5x5_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                              QoriRegionSize roi, const float* weights);

/* The exact Euclidean distance. Where there is no zero, the map holds the root of the largest float. */
QorResult qoriTrueDistanceTransformGetBufferSize_8u32f_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriTrueDistanceTransform_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                              QoriRegionSize roi, uint8_t* buffer);

/* The distance by fast marching: each pixel where the mask is not 0 takes it from its neighbours, so that it grows by
   one across its own front. With a radius above 0, the pixels outside get a band of negative distances as wide: -1e-10
   where they touch the inside, and minus the distance from there further out. Beyond the band, and without one, they
   are 0. A negative radius gives qorResultBadArgument. */
QorResult qoriFastMarchingGetBufferSize_8u32f_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriFastMarching_8u32f_C1R(const uint8_t* mask, int32_t maskStep, float* dst, int32_t dstStep,
                                     QoriRegionSize roi, uint8_t* buffer, float radius);

#ifdef __cplusplus
}
#endif

#endif
