#ifndef QORCV_MOTION_H
#define QORCV_MOTION_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Images between their pixels, along lines and through lenses. Pixel (x, y) lies at the whole numbers x and y; between
   pixels, the four neighbours are mixed bilinearly. Source and destination must not overlap unless it is said. */

/* Sub-pixel copy: dst(x, y) is the source at (x + fx, y + fy), where fx and fy, from 0 to 1, are the fractions of dx
   and dy. Move `src` by the whole pixels yourself: -0.25 acts as 0.75, and what is not finite as 0. One more column and
   one more row than the region are always read. A copy into the same type may run in place, with the same pointer and
   step.

   Copies into floats raise a fraction to at least 1e-6 (fy of an integer source: 1e-9), so that they differ a little
   from their source even at offset 0. The _Sfs form multiplies by 2 to the power -scaleFactor and saturates: -8 gives
   eight bits behind the point. A scaleFactor below -13 is qorResultBadArgument. */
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

/* A window of dstSize samples, one pixel apart, around any centre in or outside the image. Beyond the image its edge
   pixels repeat. pMin and pMax receive the first and the last column and row of the window whose samples have all four
   neighbours in the image; a sample on its last column or row has not. Where there is none, pMin exceeds pMax in x or
   y. A NaN lies left of or above the image. Integers are rounded to nearest, but by the 16u form toward zero in rows
   above and below the image. The scaleFactor is that of the copies. */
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
   is not written: fill dst first. With a buffer the positions differ in their last bits from those without. */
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

#ifdef __cplusplus
}
#endif

#endif
