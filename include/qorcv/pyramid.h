#ifndef QORCV_PYRAMID_H
#define QORCV_PYRAMID_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Image pyramids. Level 0 is the caller's image; each further level is smaller by a rate above 1 and at most 10, and by
   at least one pixel, until it is 1x1. Another rate gives qorResultBadArgument. Pixel i of a level lies on position
   rate * i of the finer one. The usual choice is rate 2 with the kernel 1 4 6 4 1. For a higher whole rate r, take
   2r - 1 taps that rise and fall evenly, such as 1 2 3 2 1 at rate 3: fewer leave false patterns. Unless r is a power
   of two, 16u images lose up to 0.8 % of their brightness a level.

       qoriPyramidGetSize(&blockSize, &bufferSize, 4, size, 2);
       qoriPyramidInit(&pyramid, 4, size, block, buffer, 2);
       ... set pyramid->images[i] and pyramid->steps[i] for i from 0 to pyramid->topLevel ...

       const int16_t kernel[] = {1, 4, 6, 4, 1};
       qoriPyramidLayerDownGetSize_8u_C1R(size, 5, &stateSize, &layerBufferSize, 2);
       qoriPyramidLayerDownInit_8u_C1R(&state, size, kernel, 5, qoriPyramidBilinear, stateBlock, layerBuffer, 2);
       for (i = 0; i < pyramid->topLevel; ++i)
           qoriPyramidLayerDown_8u_C1R(pyramid->images[i], pyramid->steps[i], pyramid->sizes[i],
                                       pyramid->images[i + 1], pyramid->steps[i + 1], pyramid->sizes[i + 1], state); */

/* The size of the next coarser level. */
QorResult qoriGetPyramidDownROI(QoriRegionSize srcRoi, QoriRegionSize* dstRoi, float rate);
QorResult qoriGetPyramidDownROI_L(QoriRegionSizeL srcRoi, QoriRegionSizeL* dstRoi, float rate);

/* The smallest and the largest size of the next finer level: those that go down to srcRoi. */
QorResult qoriGetPyramidUpROI(QoriRegionSize srcRoi, QoriRegionSize* dstRoiMin, QoriRegionSize* dstRoiMax, float rate);
QorResult qoriGetPyramidUpROI_L(QoriRegionSizeL srcRoi, QoriRegionSizeL* dstRoiMin, QoriRegionSizeL* dstRoiMax,
                                float rate);

/* The descriptor of levels 0 to topLevel (at least 1), or of fewer if one of them is 1x1. It holds their sizes and
   scales, but no images. It is built at the very address of the block, so give that the alignment of a pointer, as
   malloc does. The buffer is free again after the call. */
QorResult qoriPyramidGetSize(int32_t* blockSize, int32_t* bufferSize, int32_t topLevel, QoriRegionSize roi, float rate);
QorResult qoriPyramidGetSize_L(int64_t* blockSize, int64_t* bufferSize, int32_t topLevel, QoriRegionSizeL roi,
                               float rate);
QorResult qoriPyramidInit(QoriPyramidLevels** pyramid, int32_t topLevel, QoriRegionSize roi, uint8_t* block,
                          uint8_t* buffer, float rate);
QorResult qoriPyramidInit_L(QoriPyramidLevelsL** pyramid, int32_t topLevel, QoriRegionSizeL roi, uint8_t* block,
                            uint8_t* buffer, float rate);

/* A layer makes one level from its neighbour. Its state is built for the finest level and serves all of them, one run
   at a time, with the functions of its own pixel type and channels. A run on a larger image than that may answer
   qorResultBadSize.

   The kernel has an odd number of taps, at least 3, and serves both axes; the image is mirrored at its edges. The taps
   are divided by their sum, unless that is 0. Only the first half and the centre are used: if the second half differs,
   the initialiser warns with qorResultKernelMadeSymmetric. It answers qorResultBadArgument for another mode than the
   one below, and for an integer tap of about four times the sum or more (eight times for 16u going down). */
enum { qoriPyramidBilinear = 2 };

/* Down: the source is smoothed with the kernel, and then sampled between four pixels. With the usual choice above,
   8u_C1R lifts the mean by a quarter of a gray level on each level. The buffer serves the initialiser only; where its
   size is 0, it may be null. */
QorResult qoriPyramidLayerDownGetSize_8u_C1R(QoriRegionSize srcRoi, int32_t kernelSize, int32_t* stateSize,
                                             int32_t* bufferSize, float rate);
QorResult qoriPyramidLayerDownGetSize_8u_C3R(QoriRegionSize srcRoi, int32_t kernelSize, int32_t* stateSize,
                                             int32_t* bufferSize, float rate);
QorResult qoriPyramidLayerDownGetSize_16u_C1R(QoriRegionSize srcRoi, int32_t kernelSize, int32_t* stateSize,
                                              int32_t* bufferSize, float rate);
QorResult qoriPyramidLayerDownGetSize_16u_C3R(QoriRegionSize srcRoi, int32_t kernelSize, int32_t* stateSize,
                                              int32_t* bufferSize, float rate);
QorResult qoriPyramidLayerDownGetSize_32f_C1R(QoriRegionSize srcRoi, int32_t kernelSize, int32_t* stateSize,
                                              int32_t* bufferSize, float rate);
QorResult qoriPyramidLayerDownGetSize_32f_C3R(QoriRegionSize srcRoi, int32_t kernelSize, int32_t* stateSize,
                                              int32_t* bufferSize, float rate);
QorResult qoriPyramidLayerDownGetSize_32f_C1R_L(QoriRegionSizeL srcRoi, int32_t kernelSize, int64_t* stateSize,
                                                int64_t* bufferSize, float rate);

QorResult qoriPyramidLayerDownInit_8u_C1R(QoriPyramidLayerDownState** state, QoriRegionSize srcRoi,
                                          const int16_t* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                          uint8_t* buffer, float rate);
QorResult qoriPyramidLayerDownInit_8u_C3R(QoriPyramidLayerDownState** state, QoriRegionSize srcRoi,
                                          const int16_t* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                          uint8_t* buffer, float rate);
QorResult qoriPyramidLayerDownInit_16u_C1R(QoriPyramidLayerDownState** state, QoriRegionSize srcRoi,
                                           const int16_t* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                           uint8_t* buffer, float rate);
QorResult qoriPyramidLayerDownInit_16u_C3R(QoriPyramidLayerDownState** state, QoriRegionSize srcRoi,
                                           const int16_t* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                           uint8_t* buffer, float rate);
QorResult qoriPyramidLayerDownInit_32f_C1R(QoriPyramidLayerDownState** state, QoriRegionSize srcRoi,
                                           const float* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                           uint8_t* buffer, float rate);
QorResult qoriPyramidLayerDownInit_32f_C3R(QoriPyramidLayerDownState** state, QoriRegionSize srcRoi,
                                           const float* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                           uint8_t* buffer, float rate);
QorResult qoriPyramidLayerDownInit_32f_C1R_L(QoriPyramidLayerDownState** state, QoriRegionSizeL srcRoi,
                                             const float* kernel, int32_t kernelSize, int32_t mode, uint8_t* block,
                                             uint8_t* buffer, float rate);

/* dstRoi must be what qoriGetPyramidDownROI answers: else qorResultBadSize. The images may share their first pixel and
   their step, but must not overlap in another way. */
QorResult qoriPyramidLayerDown_8u_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint8_t* dst,
                                      int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerDownState* state);
QorResult qoriPyramidLayerDown_8u_C3R(const uint8_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint8_t* dst,
                                      int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerDownState* state);
QorResult qoriPyramidLayerDown_16u_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint16_t* dst,
                                       int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerDownState* state);
QorResult qoriPyramidLayerDown_16u_C3R(const uint16_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint16_t* dst,
                                       int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerDownState* state);
QorResult qoriPyramidLayerDown_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize srcRoi, float* dst,
                                       int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerDownState* state);
QorResult qoriPyramidLayerDown_32f_C3R(const float* src, int32_t srcStep, QoriRegionSize srcRoi, float* dst,
                                       int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerDownState* state);
QorResult qoriPyramidLayerDown_32f_C1R_L(const float* src, int64_t srcStep, QoriRegionSizeL srcRoi, float* dst,
                                         int64_t dstStep, QoriRegionSizeL dstRoi, QoriPyramidLayerDownState* state);

/* Up: each source pixel is spread over the destination with the kernel, whose taps lie a destination pixel apart, and
   each result is divided by the weights that reached it. A pixel that none reaches is 0: take at least rate + 1 taps,
   or the 2r - 1 above to enlarge bilinearly. 16u results are truncated. With 1 4 6 4 1 at rate 2, 8u_C1R repeats the
   last column and row instead of mirroring them, as 32f_C1R does for a single row or column. */
QorResult qoriPyramidLayerUpGetSize_8u_C1R(QoriRegionSize dstRoi, int32_t kernelSize, int32_t* stateSize, float rate);
QorResult qoriPyramidLayerUpGetSize_8u_C3R(QoriRegionSize dstRoi, int32_t kernelSize, int32_t* stateSize, float rate);
QorResult qoriPyramidLayerUpGetSize_16u_C1R(QoriRegionSize dstRoi, int32_t kernelSize, int32_t* stateSize, float rate);
QorResult qoriPyramidLayerUpGetSize_16u_C3R(QoriRegionSize dstRoi, int32_t kernelSize, int32_t* stateSize, float rate);
QorResult qoriPyramidLayerUpGetSize_32f_C1R(QoriRegionSize dstRoi, int32_t kernelSize, int32_t* stateSize, float rate);
QorResult qoriPyramidLayerUpGetSize_32f_C3R(QoriRegionSize dstRoi, int32_t kernelSize, int32_t* stateSize, float rate);
QorResult qoriPyramidLayerUpGetSize_32f_C1R_L(QoriRegionSizeL dstRoi, int32_t kernelSize, int64_t* stateSize,
                                              float rate);

QorResult qoriPyramidLayerUpInit_8u_C1R(QoriPyramidLayerUpState** state, QoriRegionSize dstRoi, const int16_t* kernel,
                                        int32_t kernelSize, int32_t mode, uint8_t* block, float rate);
QorResult qoriPyramidLayerUpInit_8u_C3R(QoriPyramidLayerUpState** state, QoriRegionSize dstRoi, const int16_t* kernel,
                                        int32_t kernelSize, int32_t mode, uint8_t* block, float rate);
QorResult qoriPyramidLayerUpInit_16u_C1R(QoriPyramidLayerUpState** state, QoriRegionSize dstRoi, const int16_t* kernel,
                                         int32_t kernelSize, int32_t mode, uint8_t* block, float rate);
QorResult qoriPyramidLayerUpInit_16u_C3R(QoriPyramidLayerUpState** state, QoriRegionSize dstRoi, const int16_t* kernel,
                                         int32_t kernelSize, int32_t mode, uint8_t* block, float rate);
QorResult qoriPyramidLayerUpInit_32f_C1R(QoriPyramidLayerUpState** state, QoriRegionSize dstRoi, const float* kernel,
                                         int32_t kernelSize, int32_t mode, uint8_t* block, float rate);
QorResult qoriPyramidLayerUpInit_32f_C3R(QoriPyramidLayerUpState** state, QoriRegionSize dstRoi, const float* kernel,
                                         int32_t kernelSize, int32_t mode, uint8_t* block, float rate);
QorResult qoriPyramidLayerUpInit_32f_C1R_L(QoriPyramidLayerUpState** state, QoriRegionSizeL dstRoi, const float* kernel,
                                           int32_t kernelSize, int32_t mode, uint8_t* block, float rate);

/* dstRoi must lie within what qoriGetPyramidUpROI answers: else qorResultBadSize. The images may overlap. */
QorResult qoriPyramidLayerUp_8u_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint8_t* dst,
                                    int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerUpState* state);
QorResult qoriPyramidLayerUp_8u_C3R(const uint8_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint8_t* dst,
                                    int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerUpState* state);
QorResult qoriPyramidLayerUp_16u_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint16_t* dst,
                                     int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerUpState* state);
QorResult qoriPyramidLayerUp_16u_C3R(const uint16_t* src, int32_t srcStep, QoriRegionSize srcRoi, uint16_t* dst,
                                     int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerUpState* state);
QorResult qoriPyramidLayerUp_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize srcRoi, float* dst,
                                     int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerUpState* state);
QorResult qoriPyramidLayerUp_32f_C3R(const float* src, int32_t srcStep, QoriRegionSize srcRoi, float* dst,
                                     int32_t dstStep, QoriRegionSize dstRoi, QoriPyramidLayerUpState* state);
QorResult qoriPyramidLayerUp_32f_C1R_L(const float* src, int64_t srcStep, QoriRegionSizeL srcRoi, float* dst,
                                       int64_t dstStep, QoriRegionSizeL dstRoi, QoriPyramidLayerUpState* state);

#ifdef __cplusplus
}
#endif

#endif
