#ifndef QORCV_DETECT_H
#define QORCV_DETECT_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Finding objects with a cascade of Haar stages. Every position of a window in the picture starts as a candidate; each
   stage weighs sums over rectangles of the window and rejects some candidates; those that are left are the detections.
   The sums come from integral images, "tables" for short, and the thresholds grow with the window's deviation.

   Once for each stage i, for a picture of width x height pixels and a window of 24x24:

       QoriRegion window = {0, 0, 24, 24};
       QoriRegionSize picture = {width, height}, roi = {width - 23, height - 23};      (the window's positions)
       qoriHaarClassifierGetSize(qorPixel32f, roi, counts, length, &size);
       stages[i] = malloc(size);
       qoriHaarClassifierInit_32f(stages[i], rectangles, weights, thresholds, val1, val2, counts, length);

   Then for each picture, with tables of (width + 1) x (height + 1) elements, and norms and a mask of the size roi:

       qoriSqrIntegral_8u32s64f_C1R(src, srcStep, sums, sumStep, squares, squareStep, picture, 0, 0);
       qoriRectStdDev_32s32f_C1R(sums, sumStep, squares, squareStep, norms, normStep, roi, window);
       int32_t alive = 0;
       for (y = 0; y < roi.height; ++y)
           for (x = 0; x < roi.width; ++x)
               alive += mask[y * maskStep + x] = norms[y * (normStep / 4) + x] >= 2;
       for (i = 0; i < stageCount && alive > 0; ++i)
           qoriApplyHaarClassifier_32s32f_C1R(sums, sumStep, norms, normStep, mask, maskStep, roi, &alive,
                                              stageThresholds[i], stages[i]);

   The mask starts as 0 where the norm is small, here below 2 gray levels: a flat window has the norm 0, and then no
   classifier's threshold counts, so that a white patch can pass as thousands of objects.

   Where the mask is not 0 in the end, an object has its top left corner. For larger ones shrink the picture and repeat.
   With tilted classifiers, call qoriTiltHaarFeatures after the initialiser, make a tilted table of each picture as
   well, and apply the stages with qoriApplyMixedHaarClassifier. Nothing checks that tilted rectangles stay inside the
   window: see qoriTiltHaarFeatures, or shrink roi and move all pointers inwards. */

/* Upright tables, of (width + 1) x (height + 1) elements. I(x, y) is val plus the sum of the pixels left of column x
   and above row y; in sqr it is valSqr plus the sum of their squares. The added values cancel in the sum over a
   rectangle, I(x + w, y + h) - I(x, y + h) - I(x + w, y) + I(x, y): take 0.

   Integer tables wrap, and sums over rectangles are right all the same while they are below 2^31. Float tables round
   once they pass 2^24, which 66,000 white pixels do: for large pictures take the 32s forms. */
QorResult qoriIntegral_8u32s_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep, QoriRegionSize roi,
                                 int32_t val);
QorResult qoriIntegral_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                 float val);
QorResult qoriIntegral_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi);
QorResult qoriSqrIntegral_8u32s_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep, int32_t* sqr,
                                    int32_t sqrStep, QoriRegionSize roi, int32_t val, int32_t valSqr);
QorResult qoriSqrIntegral_8u32s64f_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep, double* sqr,
                                       int32_t sqrStep, QoriRegionSize roi, int32_t val, double valSqr);
QorResult qoriSqrIntegral_8u32f64f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep, double* sqr,
                                       int32_t sqrStep, QoriRegionSize roi, float val, double valSqr);

/* Tilted tables, of (width + 2) x (height + 2) elements, for rectangles that are turned by 45 degrees. T(x, y) is val
   plus the sum over a cone: the pixels x - 1 and x of row y - 2, and one more on either side in each row further up.
   A cone that passes the left edge leaves out every other pixel of column 0; this cancels for rectangles inside.

   The tilted rectangle with its top corner at (x, y), a side of w steps down to the right and one of h steps down to
   the left holds 2wh pixels, the topmost being x - 1 and x of row y. Their sum is
   T(x + w - h, y + w + h) - T(x - h, y + h) - T(x + w, y + w) + T(x, y).

   The rounding errors of a float table add up, to thousands over 1920x1080 pixels: take the 32s forms there. */
QorResult qoriTiltedIntegral_8u32s_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, int32_t val);
QorResult qoriTiltedIntegral_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                       QoriRegionSize roi, float val);
QorResult qoriTiltedSqrIntegral_8u32s_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep,
                                          int32_t* sqr, int32_t sqrStep, QoriRegionSize roi, int32_t val,
                                          int32_t valSqr);
QorResult qoriTiltedSqrIntegral_8u32s64f_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep,
                                             double* sqr, int32_t sqrStep, QoriRegionSize roi, int32_t val,
                                             double valSqr);
QorResult qoriTiltedSqrIntegral_8u32f64f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                             double* sqr, int32_t sqrStep, QoriRegionSize roi, float val,
                                             double valSqr);

/* The standard deviation of the pixels in a rectangle that moves with each pixel of dst, from the upright tables of
   sums (src) and squares (sqr). rect.x and rect.y are at least 0, its sides at least 1 (else qorResultBadSize). The
   tables hold rect.x + rect.width + roi.width columns and rect.y + rect.height + roi.height rows. Rounding may leave a
   little above 0 for a flat rectangle, and many gray levels where a float table has passed 2^24.

   The Sfs form multiplies by 2^-scaleFactor and rounds halves up; 2^31 or more is stored as -2^31. Its squares must
   sum to less than 2^31, as those of 33,025 pixels always do. */
QorResult qoriRectStdDev_32f_C1R(const float* src, int32_t srcStep, const double* sqr, int32_t sqrStep, float* dst,
                                 int32_t dstStep, QoriRegionSize roi, QoriRegion rect);
QorResult qoriRectStdDev_32s32f_C1R(const int32_t* src, int32_t srcStep, const double* sqr, int32_t sqrStep, float* dst,
                                    int32_t dstStep, QoriRegionSize roi, QoriRegion rect);
QorResult qoriRectStdDev_32s_C1RSfs(const int32_t* src, int32_t srcStep, const int32_t* sqr, int32_t sqrStep,
                                    int32_t* dst, int32_t dstStep, QoriRegionSize roi, QoriRegion rect,
                                    int32_t scaleFactor);

/* The same from tilted tables. Here rect.x and rect.y count steps along the tilted sides: the top corner lies
   rect.x - rect.y columns right of the pixel and rect.x + rect.y rows below it. The left corner lies rect.height
   columns left of that: let src and sqr point far enough into their tables. With n the sum of the four fields of rect,
   the steps cover n + roi.width - 1 elements, and n + roi.height rows are read. */
QorResult qoriTiltedRectStdDev_32f_C1R(const float* src, int32_t srcStep, const double* sqr, int32_t sqrStep,
                                       float* dst, int32_t dstStep, QoriRegionSize roi, QoriRegion rect);
QorResult qoriTiltedRectStdDev_32s32f_C1R(const int32_t* src, int32_t srcStep, const double* sqr, int32_t sqrStep,
                                          float* dst, int32_t dstStep, QoriRegionSize roi, QoriRegion rect);
QorResult qoriTiltedRectStdDev_32s_C1RSfs(const int32_t* src, int32_t srcStep, const int32_t* sqr, int32_t sqrStep,
                                          int32_t* dst, int32_t dstStep, QoriRegionSize roi, QoriRegion rect,
                                          int32_t scaleFactor);

/* A stage has `length` classifiers, and classifier i has counts[i] rectangles; both are at least 1. This gives the
   bytes of its state. dataType is qorPixel32f for the 32f initialisers and qorPixel32s for the 32s ones (else
   qorResultDataTypeUnsupported). The state serves regions of any size, whatever roi was. */
QorResult qoriHaarClassifierGetSize(QorPixelType dataType, QoriRegionSize roi, const int32_t* counts, int32_t length,
                                    int32_t* size);

/* Builds a stage. rectangles and weights hold those of classifier 0, then those of classifier 1, and so on; the other
   arrays have an entry for each classifier. All are copied. A rectangle is given relative to the candidate, with x and
   y from 0, sides from 1, and x + width and y + width + height below 2^31 (else qorResultBadArgument).

   The Tilted initialisers make all rectangles tilted ones, with (x, y) as the top corner. They take heights of up to
   x + 1, but one of more than x leaves the window. Apply such a stage with qoriApplyHaarClassifier and the tilted table
   as src. */
QorResult qoriHaarClassifierInit_32f(QoriHaarStageState* state, const QoriRegion* rectangles, const float* weights,
                                     const float* thresholds, const float* val1, const float* val2,
                                     const int32_t* counts, int32_t length);
QorResult qoriHaarClassifierInit_32s(QoriHaarStageState* state, const QoriRegion* rectangles, const int32_t* weights,
                                     const int32_t* thresholds, const int32_t* val1, const int32_t* val2,
                                     const int32_t* counts, int32_t length);
QorResult qoriTiltedHaarClassifierInit_32f(QoriHaarStageState* state, const QoriRegion* rectangles,
                                           const float* weights, const float* thresholds, const float* val1,
                                           const float* val2, const int32_t* counts, int32_t length);
QorResult qoriTiltedHaarClassifierInit_32s(QoriHaarStageState* state, const QoriRegion* rectangles,
                                           const int32_t* weights, const int32_t* thresholds, const int32_t* val1,
                                           const int32_t* val2, const int32_t* counts, int32_t length);

/* Tilts the classifiers whose byte in `chosen` is not 0. With a flag other than 0 their rectangles turn clockwise about
   the top left corner, with 0 anticlockwise about the bottom left one. So {x, y, w, h} becomes the tilted rectangle
   with the top corner (x, y) and the sides w and h; or, with 0, the one with (x + w - h, y - w), h and w. It holds
   twice as many pixels, and its weight stays. A tilted rectangle (x, y), w and h lies inside a window of W x H pixels
   if x + w < W, y + w + h <= H, and x - h and y are at least -1. A stage that has tilted classifiers already gives
   qorResultBadArgument. */
QorResult qoriTiltHaarFeatures_32f(const uint8_t* chosen, int32_t flag, QoriHaarStageState* state);
QorResult qoriTiltHaarFeatures_32s(const uint8_t* chosen, int32_t flag, QoriHaarStageState* state);

/* How far the corners of a stage's rectangles reach to the right of a candidate and below it. */
QorResult qoriGetHaarClassifierSize_32f(const QoriHaarStageState* state, QoriRegionSize* size);
QorResult qoriGetHaarClassifierSize_32s(const QoriHaarStageState* state, QoriRegionSize* size);

/* Applies a stage to the candidates, the pixels whose byte in the mask is not 0. A classifier's feature is the weighted
   sum of its rectangles' sums, read from the table src. It gives val1 if the feature is below its threshold times the
   pixel's norm, else val2; neither side is divided by the window's area. Where these values add up to less than
   stageThreshold, the mask's byte becomes 0; the other bytes stay. *positive receives the number of candidates left.

   The table must hold the corners of all pixels of the region, candidates or not. The state is only read: threads may
   share it. One that is all zeros gives qorResultNullPointer.

   The 32f and 32s32f forms take a 32f state. The Sfs form takes a 32s one and multiplies the features by
   2^-scaleFactor, in 64 bits; scaleFactor is that of the norms, from 0 down to -63 (above 0: qorResultBadArgument).

   qoriApplyHaarClassifier_32f_C1R also reads *positive: pass the number of candidates. The rounding in the last columns
   depends on it. */
QorResult qoriApplyHaarClassifier_32f_C1R(const float* src, int32_t srcStep, const float* norm, int32_t normStep,
                                          uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t* positive,
                                          float stageThreshold, const QoriHaarStageState* state);
QorResult qoriApplyHaarClassifier_32s32f_C1R(const int32_t* src, int32_t srcStep, const float* norm, int32_t normStep,
                                             uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t* positive,
                                             float stageThreshold, const QoriHaarStageState* state);
QorResult qoriApplyHaarClassifier_32s_C1RSfs(const int32_t* src, int32_t srcStep, const int32_t* norm, int32_t normStep,
                                             uint8_t* mask, int32_t maskStep, QoriRegionSize roi, int32_t* positive,
                                             int32_t stageThreshold, const QoriHaarStageState* state,
                                             int32_t scaleFactor);

/* The same with two tables: upright classifiers read src, tilted ones read the tilted table, one row further down and
   one column further right than their corners say. A state of zeros counts as a stage without classifiers. */
QorResult qoriApplyMixedHaarClassifier_32f_C1R(const float* src, int32_t srcStep, const float* tilt, int32_t tiltStep,
                                               const float* norm, int32_t normStep, uint8_t* mask, int32_t maskStep,
                                               QoriRegionSize roi, int32_t* positive, float stageThreshold,
                                               const QoriHaarStageState* state);
QorResult qoriApplyMixedHaarClassifier_32s32f_C1R(const int32_t* src, int32_t srcStep, const int32_t* tilt,
                                                  int32_t tiltStep, const float* norm, int32_t normStep, uint8_t* mask,
                                                  int32_t maskStep, QoriRegionSize roi, int32_t* positive,
                                                  float stageThreshold, const QoriHaarStageState* state);
QorResult qoriApplyMixedHaarClassifier_32s_C1RSfs(const int32_t* src, int32_t srcStep, const int32_t* tilt,
                                                  int32_t tiltStep, const int32_t* norm, int32_t normStep,
                                                  uint8_t* mask, int32_t maskStep, QoriRegionSize roi,
                                                  int32_t* positive, int32_t stageThreshold,
                                                  const QoriHaarStageState* state, int32_t scaleFactor);

#ifdef __cplusplus
}
#endif

#endif
