#ifndef QORCV_MOTION_H
#define QORCV_MOTION_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Images between their pixels, along lines, through lenses and in motion. Pixel (x, y) lies at the whole numbers x and
   y; between pixels, the four neighbours are mixed bilinearly. Source and destination must not overlap unless it is
   said. */

/* Sub-pixel copy: samples the source a fraction fx of a pixel further right, and fy further down: dx and dy without
   their whole pixels. Move `src` by those yourself: 1 acts as 0, -0.25 as 0.75, and what is not finite as 0. One more
   column and one more row than the region are always read. A copy into the same type may run in place, with the same
   pointer and step.

   Copies into floats raise a fraction to at least 1e-6 (fy of an integer source: 1e-9), so that they differ a little
   from their source even at offset 0. The _Sfs form multiplies by 2 to the power -scaleFactor and saturates: -8 gives
   eight bits behind the point, the last three inexact. A scaleFactor below -13 is qorResultBadArgument. */
QorResult qoriCopySubpix_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                                float dx, float dy);
QorResult qoriCopySubpix_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                 QoriRegionSize roi, float dx, float dy);
QorResult qoriCopySubpix_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                 float dx, float dy);
QorResult qoriCopySubpix_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                   float dx, float dy);
QorResult qoriCopySubpix_16u32f_C1R(const uint16_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                    QoriRegionSize roi, float dx, float dy);
QorResult qoriCopySubpix_8u16u_C1R_Sfs(const uint8_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, float dx, float dy, int32_t scaleFactor);

/* A window of dstSize samples, one pixel apart, around any centre in or outside the image. Around a whole pixel, take
   an odd size: the samples of an even one lie between pixels. Beyond the image its edge pixels repeat. pMin and pMax
   receive the first and the last column and row of the window whose samples have all four neighbours in the image; a
   sample on its last column or row has not. Where there is none, pMin exceeds pMax in x or y. Integers are rounded to
   nearest, but by the 16u form toward zero in rows above and below the image. The scaleFactor is that of the copies. */
QorResult qoriCopySubpixIntersect_8u_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize srcSize, uint8_t* dst,
                                         int32_t dstStep, QoriRegionSize dstSize, QoriPos32f centre, QoriPos* pMin,
                                         QoriPos* pMax);
QorResult qoriCopySubpixIntersect_16u_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize srcSize, uint16_t* dst,
                                          int32_t dstStep, QoriRegionSize dstSize, QoriPos32f centre, QoriPos* pMin,
                                          QoriPos* pMax);
QorResult qoriCopySubpixIntersect_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize srcSize, float* dst,
                                          int32_t dstStep, QoriRegionSize dstSize, QoriPos32f centre, QoriPos* pMin,
                                          QoriPos* pMax);
QorResult qoriCopySubpixIntersect_8u32f_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize srcSize, float* dst,
                                            int32_t dstStep, QoriRegionSize dstSize, QoriPos32f centre, QoriPos* pMin,
                                            QoriPos* pMax);
QorResult qoriCopySubpixIntersect_16u32f_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize srcSize, float* dst,
                                             int32_t dstStep, QoriRegionSize dstSize, QoriPos32f centre, QoriPos* pMin,
                                             QoriPos* pMax);
QorResult qoriCopySubpixIntersect_8u16u_C1R_Sfs(const uint8_t* src, int32_t srcStep, QoriRegionSize srcSize,
                                                uint16_t* dst, int32_t dstStep, QoriRegionSize dstSize,
                                                QoriPos32f centre, QoriPos* pMin, QoriPos* pMax, int32_t scaleFactor);

/* The pixels on the straight line between two points, both included and in that order: dst needs room for
   max(|to.x - from.x|, |to.y - from.y|) + 1 of them. Nothing is mixed. Of two pixels that are equally near, the line
   takes the one nearer to `from`. A point outside the region is qorResultValueOutOfRange. */
QorResult qoriSampleLine_8u_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, uint8_t* dst, QoriPos from,
                                QoriPos to);
QorResult qoriSampleLine_8u_C3R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, uint8_t* dst, QoriPos from,
                                QoriPos to);
QorResult qoriSampleLine_16u_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize roi, uint16_t* dst, QoriPos from,
                                 QoriPos to);
QorResult qoriSampleLine_16u_C3R(const uint16_t* src, int32_t srcStep, QoriRegionSize roi, uint16_t* dst, QoriPos from,
                                 QoriPos to);
QorResult qoriSampleLine_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize roi, float* dst, QoriPos from,
                                 QoriPos to);
QorResult qoriSampleLine_32f_C3R(const float* src, int32_t srcStep, QoriRegionSize roi, float* dst, QoriPos from,
                                 QoriPos to);

/* Lenses. A camera has the focal lengths fx and fy and the principal point (cx, cy), all in pixels, the radial
   coefficients k1 and k2 and the tangential ones p1 and p2. With a = (x - cx) / fx, b = (y - cy) / fy, r2 = a^2 + b^2
   and s = k1 r2 + k2 r2^2, it shows pixel (x, y) of the straight picture at

       x + fx (a s + 2 p1 a b + p2 (r2 + 2 a^2)),   y + fy (b s + 2 p2 a b + p1 (r2 + 2 b^2)).

   Without a calibration, start from the width for both focal lengths, the middle of the picture, k1 = -0.2 against a
   barrel or 0.2 against a pincushion, and 0 for the rest. A focal length of 0 is qorResultBadArgument.
   The buffer may be null; these functions are as fast without it. */
QorResult qoriUndistortGetSize(QoriRegionSize roi, int32_t* bufferSize);

/* Straightens a picture, with p1 = p2 = 0. A pixel whose source lies outside the region, or on its last column or row,
   is not written: fill dst first. */
QorResult qoriUndistortRadial_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1, float k2,
                                     uint8_t* buffer);
QorResult qoriUndistortRadial_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1, float k2,
                                     uint8_t* buffer);
QorResult qoriUndistortRadial_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1, float k2,
                                      uint8_t* buffer);
QorResult qoriUndistortRadial_16u_C3R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1, float k2,
                                      uint8_t* buffer);
QorResult qoriUndistortRadial_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1, float k2,
                                      uint8_t* buffer);
QorResult qoriUndistortRadial_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1, float k2,
                                      uint8_t* buffer);

/* The two coordinates of that position for every pixel, also where it lies outside the region. */
QorResult qoriCreateMapCameraUndistort_32f_C1R(float* xMap, int32_t xMapStep, float* yMap, int32_t yMapStep,
                                               QoriRegionSize roi, float fx, float fy, float cx, float cy, float k1,
                                               float k2, float p1, float p2, uint8_t* buffer);

/* The pyramidal Lucas-Kanade tracker follows points from one image to the next: from level maxLev down to 0, it moves a
   window of winSize x winSize samples in the second image until it matches the one around the point in the first. Take
   corners: where a point lacks texture in one direction, noise decides, and neither status nor error tells. Both images
   must be equally bright: 15 gray levels between them cost many points. With the pyramids of pyramid.h, and `size` that
   of the images:

       const int16_t kernel[] = {1, 4, 6, 4, 1};
       qoriPyramidGetSize(&blockSize, &bufferSize, 3, size, 2);
       qoriPyramidLayerDownGetSize_8u_C1R(size, 5, &layerSize, &layerBufferSize, 2);
       qoriOpticalFlowPyrLKGetSize(21, size, qorPixel8u, 0, &stateSize);
       ... allocate them, the pyramid's block twice ...
       qoriPyramidLayerDownInit_8u_C1R(&layer, size, kernel, 5, qoriPyramidBilinear, layerBlock, layerBuffer, 2);
       qoriOpticalFlowPyrLKInit_8u_C1R(&state, size, 21, 0, stateBlock);

       for (k = 0; k < 2; ++k) {
           qoriPyramidInit(&pyramids[k], 3, size, blocks[k], buffer, 2);
           p = pyramids[k];
           ... set p->images[i] and p->steps[i]: image k for i = 0, room for p->sizes[i] up to p->topLevel ...
           for (i = 0; i < p->topLevel; ++i)
               qoriPyramidLayerDown_8u_C1R(p->images[i], p->steps[i], p->sizes[i],
                                           p->images[i + 1], p->steps[i + 1], p->sizes[i + 1], layer);
       }

       memcpy(next, prev, count * sizeof *next);
       qoriOpticalFlowPyrLK_8u_C1R(pyramids[0], pyramids[1], prev, next, status, error, count,
                                   21, pyramids[0]->topLevel, 30, 0.01f, state);

   In a video, the second pyramid becomes the first, and only the other is filled anew.

   A state serves any number of runs of its own pixel type and winSize, one at a time. Any roi serves images of any
   size; it only decides what `next` holds for a lost point, and last bits. A type other than qorPixel8u, qorPixel16u
   and qorPixel32f is qorResultDataTypeUnsupported. */
QorResult qoriOpticalFlowPyrLKGetSize(int32_t winSize, QoriRegionSize roi, QorPixelType type, QorAccuracyHint hint,
                                      int32_t* stateSize);
QorResult qoriOpticalFlowPyrLKInit_8u_C1R(QoriOpticalFlowPyrLKState** state, QoriRegionSize roi, int32_t winSize,
                                          QorAccuracyHint hint, uint8_t* block);
QorResult qoriOpticalFlowPyrLKInit_16u_C1R(QoriOpticalFlowPyrLKState** state, QoriRegionSize roi, int32_t winSize,
                                           QorAccuracyHint hint, uint8_t* block);
QorResult qoriOpticalFlowPyrLKInit_32f_C1R(QoriOpticalFlowPyrLKState** state, QoriRegionSize roi, int32_t winSize,
                                           QorAccuracyHint hint, uint8_t* block);

/* `prev` holds the points in the first image. `next` holds a guess for each on entry, such as the point itself, and its
   place in the second image on return; both in pixels of level 0. On each level a point takes up to maxIter steps (at
   least 1), and stops at one shorter than `threshold` pixels of that level (at least 0). Each level at rate 2 doubles
   the move that can be found, which is a few pixels on level 0 alone. Take no more levels than the move needs: one of
   2x2 pixels loses every point.

   Status 0: tracked, even if the steps have not settled or the last one has left the image. The error is then the root
   of the mean squared difference of the two windows, in pixel values: reject a point whose error is large. A window
   that lies partly outside is still tracked: see for yourself that `next` lies in the image.

   Status k > 0: lost on level k - 1, with error 0. Either a window lay wholly outside the image, and `next` holds the
   estimate at that moment; or there was no texture, or the second pyramid has no valid image on that level. Then `next`
   holds what was found on the levels smaller than the state's roi in both directions, or else the guess.

   The sizes and scales of the first pyramid serve both. Its levels 0 to maxLev are checked like any image. A winSize
   other than the state's, a numFeat below 1, or a level whose size in the second pyramid is smaller, is
   qorResultBadSize. A maxLev below 0, above 126 or above either topLevel is qorResultBadArgument, and so is a maxIter
   or a threshold out of its range. */
QorResult qoriOpticalFlowPyrLK_8u_C1R(const QoriPyramidLevels* first, const QoriPyramidLevels* second,
                                      const QoriPos32f* prev, QoriPos32f* next, int8_t* status, float* error,
                                      int32_t numFeat, int32_t winSize, int32_t maxLev, int32_t maxIter,
                                      float threshold, QoriOpticalFlowPyrLKState* state);
QorResult qoriOpticalFlowPyrLK_16u_C1R(const QoriPyramidLevels* first, const QoriPyramidLevels* second,
                                       const QoriPos32f* prev, QoriPos32f* next, int8_t* status, float* error,
                                       int32_t numFeat, int32_t winSize, int32_t maxLev, int32_t maxIter,
                                       float threshold, QoriOpticalFlowPyrLKState* state);
QorResult qoriOpticalFlowPyrLK_32f_C1R(const QoriPyramidLevels* first, const QoriPyramidLevels* second,
                                       const QoriPos32f* prev, QoriPos32f* next, int8_t* status, float* error,
                                       int32_t numFeat, int32_t winSize, int32_t maxLev, int32_t maxIter,
                                       float threshold, QoriOpticalFlowPyrLKState* state);

#ifdef __cplusplus
}
#endif

#endif
