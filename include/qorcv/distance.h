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
   for qoriNormL2 are 2, 3 and 5, 7, 11: divide the distances by 2 or 5 for pixels, right to 12 % or 2 %. `weights` gets
   two or three numbers. Another size gives qorResultBadSize, another norm qorResultBadArgument. */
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
   are 0. Where the mask has no zero, distances count from 999999 in the top left corner. A negative radius gives
   qorResultBadArgument. */
QorResult qoriFastMarchingGetBufferSize_8u32f_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriFastMarching_8u32f_C1R(const uint8_t* mask, int32_t maskStep, float* dst, int32_t dstStep,
                                     QoriRegionSize roi, uint8_t* buffer, float radius);

/* Inpainting: the pixels where the mask is not 0 are filled from their surroundings, the others are copied. They are
   filled one after the other by rising distance, each with a weighted mean of the unmasked or already filled pixels
   within `radius` of it. Let the mask reach a pixel beyond the damage, or its soft edge spreads into the hole. A state
   is built once for a mask:

       qoriFastMarching_8u32f_C1R(mask, maskStep, distances, distanceStep, roi, marchingBuffer, 0);
       qoriInpaintGetSize(mask, maskStep, roi, 3, 1, 1, &stateSize, &bufferSize);
       uint8_t *block = malloc(stateSize), *buffer = malloc(bufferSize);
       qoriInpaintInit_8u_C1R(&state, distances, distanceStep, mask, maskStep, roi, 3, 1, block, buffer);
       qoriInpaint_8u_C1R(src, srcStep, dst, dstStep, roi, state, buffer);       (for any number of pictures)

   radius     At least 1, else qorResultBadArgument. Start from 3: a larger one blurs, and time grows with its square.
   flag       0: the neighbours weigh most that lie straight out of the hole; results may pass theirs, in
              large holes by a few gray levels.
              1: those weigh most whose level lines point to the pixel; a good one to start from. Its run is a
              quarter faster with one channel, but marching and the initialiser often take longer than either.
              Others give qorResultBadArgument.
   channels   1 or 3, else qorResultChannelsUnsupported. Initialiser and run must be those for this number.
   distances  How deep each pixel lies in the mask: above 0 inside, 0 or less outside. In the maps of fast marching and
              of the Euclidean and L1 distance each masked pixel has a nearer one beside it. With other maps a pixel
              may find no known one within the radius, and becomes 0. A NaN counts as 0.

   The sizes hold for this very mask, radius and flag; where one is beyond 2^31 - 1, size query and initialiser answer
   qorResultSizeOver32Bit. The initialiser sets `*state` to `block`, which must then stay where it is; mask and
   distances are no longer needed. A run takes pictures of the state's size only (qorResultBadSize), and dst may be src
   with the same step. */
QorResult qoriInpaintGetSize(const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, float radius, int32_t flag,
                             int32_t channels, int32_t* stateSize, int32_t* bufferSize);
QorResult qoriInpaintInit_8u_C1R(QoriInpaintState** state, const float* distances, int32_t distanceStep,
                                 const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, float radius, int32_t flag,
                                 uint8_t* block, uint8_t* buffer);
QorResult qoriInpaintInit_8u_C3R(QoriInpaintState** state, const float* distances, int32_t distanceStep,
                                 const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, float radius, int32_t flag,
                                 uint8_t* block, uint8_t* buffer);
QorResult qoriInpaint_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                             QoriInpaintState* state, uint8_t* buffer);
QorResult qoriInpaint_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                             QoriInpaintState* state, uint8_t* buffer);

#ifdef __cplusplus
}
#endif

#endif
