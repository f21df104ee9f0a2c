#ifndef QORCV_STATS_H
#define QORCV_STATS_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* dst = |src1 - src2|, or |src - value|. For 8- and 16-bit images `value` is first clamped to the type. Images may be
   the same. */
QorResult qoriAbsDiff_8u_C1R(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step, uint8_t* dst,
                             int32_t dstStep, QoriRegionSize roi);
QorResult qoriAbsDiff_8u_C3R(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step, uint8_t* dst,
                             int32_t dstStep, QoriRegionSize roi);
QorResult qoriAbsDiff_16u_C1R(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                              uint16_t* dst, int32_t dstStep, QoriRegionSize roi);
QorResult qoriAbsDiff_32f_C1R(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step, float* dst,
                              int32_t dstStep, QoriRegionSize roi);
QorResult qoriAbsDiffC_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                              int32_t value);
QorResult qoriAbsDiffC_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep, QoriRegionSize roi,
                               int32_t value);
QorResult qoriAbsDiffC_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                               float value);

/* Accumulation in a float image: srcDst += src, += src * src, += src1 * src2, or += (src - srcDst) * alpha. With a mask
   only where its byte is not 0. Sums round above 2^24, and a variance can then come out negative, even that of 8-bit
   pixels from frame 261 on. Add squares of differences from the first frame instead, and take (mean - first frame)^2
   off their mean. */
QorResult qoriAdd_8u32f_C1IR(const uint8_t* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                             QoriRegionSize roi);
QorResult qoriAdd_16u32f_C1IR(const uint16_t* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                              QoriRegionSize roi);
QorResult qoriAddSquare_8u32f_C1IR(const uint8_t* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                                   QoriRegionSize roi);
QorResult qoriAddSquare_16u32f_C1IR(const uint16_t* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                                    QoriRegionSize roi);
QorResult qoriAddSquare_32f_C1IR(const float* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                                 QoriRegionSize roi);
QorResult qoriAddProduct_8u32f_C1IR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                    float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddProduct_16u32f_C1IR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                     float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddProduct_32f_C1IR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                  float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddWeighted_8u32f_C1IR(const uint8_t* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                                     QoriRegionSize roi, float alpha);
QorResult qoriAddWeighted_16u32f_C1IR(const uint16_t* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                                      QoriRegionSize roi, float alpha);
QorResult qoriAddWeighted_32f_C1IR(const float* src, int32_t srcStep, float* srcDst, int32_t srcDstStep,
                                   QoriRegionSize roi, float alpha);
QorResult qoriAdd_8u32f_C1IMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep, float* srcDst,
                              int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAdd_16u32f_C1IMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAdd_32f_C1IMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep, float* srcDst,
                            int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddSquare_8u32f_C1IMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                    float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddSquare_16u32f_C1IMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                     float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddSquare_32f_C1IMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                  float* srcDst, int32_t srcDstStep, QoriRegionSize roi);
QorResult qoriAddProduct_8u32f_C1IMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                     const uint8_t* mask, int32_t maskStep, float* srcDst, int32_t srcDstStep,
                                     QoriRegionSize roi);
QorResult qoriAddProduct_16u32f_C1IMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                      const uint8_t* mask, int32_t maskStep, float* srcDst, int32_t srcDstStep,
                                      QoriRegionSize roi);
QorResult qoriAddProduct_32f_C1IMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, float* srcDst, int32_t srcDstStep,
                                   QoriRegionSize roi);
QorResult qoriAddWeighted_8u32f_C1IMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                      float* srcDst, int32_t srcDstStep, QoriRegionSize roi, float alpha);
QorResult qoriAddWeighted_16u32f_C1IMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                       float* srcDst, int32_t srcDstStep, QoriRegionSize roi, float alpha);
QorResult qoriAddWeighted_32f_C1IMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                    float* srcDst, int32_t srcDstStep, QoriRegionSize roi, float alpha);

/* dst = src2 + (src1 - src2) * alpha */
QorResult qoriAddWeighted_32f_C1R(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step, float* dst,
                                  int32_t dstStep, QoriRegionSize roi, float alpha);

/* Where the silhouette is not 0, the history becomes `timestamp`; elsewhere what is older than `duration` becomes 0.
   Count timestamps from the start of the recording, and from above 0: floats can't hold the seconds since 1970.
   A negative duration gives qorResultValueOutOfRange. */
QorResult qoriUpdateMotionHistory_32f_C1IR(const float* silhouette, int32_t silhouetteStep, float* history,
                                           int32_t historyStep, QoriRegionSize roi, float timestamp, float duration);
QorResult qoriUpdateMotionHistory_8u32f_C1IR(const uint8_t* silhouette, int32_t silhouetteStep, float* history,
                                             int32_t historyStep, QoriRegionSize roi, float timestamp, float duration);
QorResult qoriUpdateMotionHistory_16u32f_C1IR(const uint16_t* silhouette, int32_t silhouetteStep, float* history,
                                              int32_t historyStep, QoriRegionSize roi, float timestamp, float duration);

/* Measures of the pixels whose mask byte is not 0, or of all in functions without a mask. For the norm of a whole image
   pass a mask of ones. One NaN can spoil the result: mask NaNs out. C3C: of the channel `coi`, 1 to 3 (else
   qorResultChannelOfInterestOutside). */

/* The mean; 0 when the mask selects nothing. */
QorResult qoriMean_8u_C1MR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                           QoriRegionSize roi, double* mean);
QorResult qoriMean_16u_C1MR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                            QoriRegionSize roi, double* mean);
QorResult qoriMean_32f_C1MR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                            QoriRegionSize roi, double* mean);
QorResult qoriMean_8u_C3CMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                            QoriRegionSize roi, int32_t coi, double* mean);
QorResult qoriMean_16u_C3CMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                             QoriRegionSize roi, int32_t coi, double* mean);
QorResult qoriMean_32f_C3CMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                             QoriRegionSize roi, int32_t coi, double* mean);

/* The mean and the deviation, whose variance is divided by n. Either result may be null. */
QorResult qoriMean_StdDev_8u_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_16u_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize roi, double* mean,
                                  double* stdDev);
QorResult qoriMean_StdDev_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize roi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_8u_C1MR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                  QoriRegionSize roi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_16u_C1MR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                   QoriRegionSize roi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_32f_C1MR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                   QoriRegionSize roi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_8u_C3CR(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, int32_t coi, double* mean,
                                  double* stdDev);
QorResult qoriMean_StdDev_16u_C3CR(const uint16_t* src, int32_t srcStep, QoriRegionSize roi, int32_t coi, double* mean,
                                   double* stdDev);
QorResult qoriMean_StdDev_32f_C3CR(const float* src, int32_t srcStep, QoriRegionSize roi, int32_t coi, double* mean,
                                   double* stdDev);
QorResult qoriMean_StdDev_8u_C3CMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                   QoriRegionSize roi, int32_t coi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_16u_C3CMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                    QoriRegionSize roi, int32_t coi, double* mean, double* stdDev);
QorResult qoriMean_StdDev_32f_C3CMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                    QoriRegionSize roi, int32_t coi, double* mean, double* stdDev);

/* The smallest and the largest value, and the first pixels that hold them: the topmost, and of these the leftmost. Any
   result may be null. A mask that selects nothing gives 0 at (0, 0) and qorResultMaskEmpty. */
QorResult qoriMinMaxIndx_8u_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, float* minVal, float* maxVal,
                                QoriPos* minIndex, QoriPos* maxIndex);
QorResult qoriMinMaxIndx_16u_C1R(const uint16_t* src, int32_t srcStep, QoriRegionSize roi, float* minVal, float* maxVal,
                                 QoriPos* minIndex, QoriPos* maxIndex);
QorResult qoriMinMaxIndx_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize roi, float* minVal, float* maxVal,
                                 QoriPos* minIndex, QoriPos* maxIndex);
QorResult qoriMinMaxIndx_8u_C1MR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                 QoriRegionSize roi, float* minVal, float* maxVal, QoriPos* minIndex,
                                 QoriPos* maxIndex);
QorResult qoriMinMaxIndx_16u_C1MR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                  QoriRegionSize roi, float* minVal, float* maxVal, QoriPos* minIndex,
                                  QoriPos* maxIndex);
QorResult qoriMinMaxIndx_32f_C1MR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                  QoriRegionSize roi, float* minVal, float* maxVal, QoriPos* minIndex,
                                  QoriPos* maxIndex);
QorResult qoriMinMaxIndx_8u_C3CR(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, int32_t coi, float* minVal,
                                 float* maxVal, QoriPos* minIndex, QoriPos* maxIndex);
QorResult qoriMinMaxIndx_16u_C3CR(const uint16_t* src, int32_t srcStep, QoriRegionSize roi, int32_t coi, float* minVal,
                                  float* maxVal, QoriPos* minIndex, QoriPos* maxIndex);
QorResult qoriMinMaxIndx_32f_C3CR(const float* src, int32_t srcStep, QoriRegionSize roi, int32_t coi, float* minVal,
                                  float* maxVal, QoriPos* minIndex, QoriPos* maxIndex);
QorResult qoriMinMaxIndx_8u_C3CMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                  QoriRegionSize roi, int32_t coi, float* minVal, float* maxVal, QoriPos* minIndex,
                                  QoriPos* maxIndex);
QorResult qoriMinMaxIndx_16u_C3CMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                   QoriRegionSize roi, int32_t coi, float* minVal, float* maxVal, QoriPos* minIndex,
                                   QoriPos* maxIndex);
QorResult qoriMinMaxIndx_32f_C3CMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                   QoriRegionSize roi, int32_t coi, float* minVal, float* maxVal, QoriPos* minIndex,
                                   QoriPos* maxIndex);

/* Norms: the largest absolute value (Inf), the sum of absolute values (L1), the root of the sum of squares (L2). */
QorResult qoriNorm_Inf_8u_C1MR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, double* norm);
QorResult qoriNorm_Inf_16u_C1MR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, double* norm);
QorResult qoriNorm_Inf_32f_C1MR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, double* norm);
QorResult qoriNorm_Inf_8u_C3CMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_Inf_16u_C3CMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                 QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_Inf_32f_C3CMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                 QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_L1_8u_C1MR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                              QoriRegionSize roi, double* norm);
QorResult qoriNorm_L1_16u_C1MR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, double* norm);
QorResult qoriNorm_L1_32f_C1MR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, double* norm);
QorResult qoriNorm_L1_8u_C3CMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_L1_16u_C3CMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_L1_32f_C3CMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_L2_8u_C1MR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                              QoriRegionSize roi, double* norm);
QorResult qoriNorm_L2_16u_C1MR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, double* norm);
QorResult qoriNorm_L2_32f_C1MR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, double* norm);
QorResult qoriNorm_L2_8u_C3CMR(const uint8_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                               QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_L2_16u_C3CMR(const uint16_t* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNorm_L2_32f_C3CMR(const float* src, int32_t srcStep, const uint8_t* mask, int32_t maskStep,
                                QoriRegionSize roi, int32_t coi, double* norm);

/* The same norms of src1 - src2. */
QorResult qoriNormDiff_Inf_8u_C1MR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_Inf_16u_C1MR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_Inf_32f_C1MR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_Inf_8u_C3CMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);
QorResult qoriNormDiff_Inf_16u_C3CMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                     const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                     double* norm);
QorResult qoriNormDiff_Inf_32f_C3CMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                     const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                     double* norm);
QorResult qoriNormDiff_L1_8u_C1MR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_L1_16u_C1MR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_L1_32f_C1MR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_L1_8u_C3CMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);
QorResult qoriNormDiff_L1_16u_C3CMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);
QorResult qoriNormDiff_L1_32f_C3CMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);
QorResult qoriNormDiff_L2_8u_C1MR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_L2_16u_C1MR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_L2_32f_C1MR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormDiff_L2_8u_C3CMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);
QorResult qoriNormDiff_L2_16u_C3CMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);
QorResult qoriNormDiff_L2_32f_C3CMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);

/* The norm of src1 - src2 divided by that of src2. When the latter is 0, the result is qorResultZeroReference, and the
   norm infinite, or NaN where the images are equal. */
QorResult qoriNormRel_Inf_8u_C1MR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_Inf_16u_C1MR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_Inf_32f_C1MR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_Inf_8u_C3CMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);
QorResult qoriNormRel_Inf_16u_C3CMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);
QorResult qoriNormRel_Inf_32f_C3CMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                    const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                    double* norm);
QorResult qoriNormRel_L1_8u_C1MR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                 const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_L1_16u_C1MR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_L1_32f_C1MR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_L1_8u_C3CMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNormRel_L1_16u_C3CMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);
QorResult qoriNormRel_L1_32f_C3CMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);
QorResult qoriNormRel_L2_8u_C1MR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                 const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_L2_16u_C1MR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_L2_32f_C1MR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, double* norm);
QorResult qoriNormRel_L2_8u_C3CMR(const uint8_t* src1, int32_t src1Step, const uint8_t* src2, int32_t src2Step,
                                  const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi, double* norm);
QorResult qoriNormRel_L2_16u_C3CMR(const uint16_t* src1, int32_t src1Step, const uint16_t* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);
QorResult qoriNormRel_L2_32f_C3CMR(const float* src1, int32_t src1Step, const float* src2, int32_t src2Step,
                                   const uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t coi,
                                   double* norm);

/* A model of the background that learns from frame to frame: each pixel keeps a mixture of colours, each with a weight
   and a variance.

       QoriBackgroundMixtureModel model = {500, 5, 15, 4, 75, 16, 0.9f, 9, 0.05f, 127, 1, 0.5f};  (values to start from)
       qoriFGMMGetBufferSize_8u_C3R(roi, 5, &stateSize);
       ... allocate the state ...
       qoriFGMMInit_8u_C3R(roi, 5, &model, state);
       for frame n = 1, 2, ...:
           qoriFGMMForeground_8u_C3R(frame, frameStep, marks, marksStep, roi, state, NULL, n > 20 ? 0.002 : -1);

   The model is copied. Variances are in gray levels squared. */
struct QoriBackgroundMixtureModel
{
    uint32_t frameWindow;  /* the automatic learning rate falls to 1 / frameWindow */
    int32_t numGaussians;  /* colours a pixel, at most as many as the state has room for */
    float initialVariance; /* of a new colour: that of the camera's noise */
    float minVariance;     /* bounds of a learned variance, the upper one at least twice the initial one */
    float maxVariance;
    float backgroundMatchFactor; /* a pixel shows a colour up to a squared distance of this many variances */
    float backgroundWeightShare; /* the background: the heaviest colours, until they reach this share of the weight */
    float updateMatchFactor;     /* a colour learns from pixels up to a squared distance of this many variances */
    float weightDecay;           /* colours seen in a smaller share of the frames are forgotten */
    uint8_t shadowMaskValue;     /* marks shadows; unless 0, masked functions take them for foreground */
    uint8_t detectShadows;       /* 0: shadows are foreground; for gray film, where darker objects look like shadows */
    float shadowBrightnessMin;   /* a shadow has at least this share of the background's brightness */
};

/* The state has room for `maxNumGaussians` colours a pixel: 1 to 255, else qorResultBadArgument. It uses all of them
   until an update is given a model: the initialiser needs one, but ignores its `numGaussians`. */
QorResult qoriFGMMGetBufferSize_8u_C3R(QoriRegionSize roi, int32_t maxNumGaussians, int32_t* stateSize);
QorResult qoriFGMMInit_8u_C3R(QoriRegionSize roi, int32_t maxNumGaussians, const QoriBackgroundMixtureModel* model,
                              QoriBackgroundMixtureState* state);

/* Learns a frame and marks its foreground: 0 for background, 255 for foreground, the model's value for shadows. `dst`
   has one channel. The first frame, of which nothing is known, is all foreground or shadow. Without a model the last
   one stays in force; one with more colours than the state has room for, or none, gives qorResultBadArgument. The
   region is that of the initialiser: one of more pixels gives qorResultBadSize.

   The learning rate, 0 to 1, is the weight of this frame: with the values above, what stands still is background after
   about 0.1 / rate frames. Even at 0 a new colour replaces the one of least weight. A negative rate asks for the
   automatic one, 1 / min(2n, frameWindow) in frame n. It suits the first frames: later, until it stops falling, it
   makes background of what covers a pixel for a fifth of the frames so far, and slow things vanish. */
QorResult qoriFGMMForeground_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                    QoriRegionSize roi, QoriBackgroundMixtureState* state,
                                    const QoriBackgroundMixtureModel* model, double learningRate);

/* The background as the model sees it: the mean of each pixel's background colours, by their weights. */
QorResult qoriFGMMBackground_8u_C3R(uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                                    const QoriBackgroundMixtureState* state);

#ifdef __cplusplus
}

static_assert(sizeof(QoriBackgroundMixtureModel) == 44, "the record's layout is part of the interface");
#endif

#endif
