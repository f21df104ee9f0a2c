#ifndef QORCV_FEATURES_H
#define QORCV_FEATURES_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Edges ---- */

/* Canny's detector writes 255 for each pixel of an edge and 0 for all others. A pixel is a candidate where the
   magnitude of its gradient is above `lowThresh` (or equals it, in qoriCanny_32f8u_C1R) and a maximum across the edge;
   beyond the region magnitudes count as 0. The candidates above `highThresh` are edges, and so are all that a chain of
   touching candidates joins to one of them.

   The magnitude is |dx| + |dy| (qoriNormFlagL1) or the length of the gradient (qoriNormFlagL2). Derivatives are not
   scaled: for photographs and Sobel's 3x3 kernel, thresholds of 100 and 250 are a start; Scharr's kernel wants 4 times
   and the 5x5 kernel 12 times as much. Smooth a noisy image first, and halve the thresholds then.

   Thresholds other than 0 <= lowThresh <= highThresh give qorResultBadArgument. (width + 2) * (height + 2) must be
   below 2^31, or the answer is qorResultSizeOver32Bit; the 32-bit size queries give that from some 400 million pixels
   on, sooner with a very long side. */

/* From an 8-bit image, in place or not, with steps of either sign. The kernel is qoriDerivSobel with either mask or
   qoriDerivScharr with qoriMask3x3: another mask gives qorResultMaskSizeUnsupported, another kernel or norm
   qorResultBadArgument. The border is replicated or constant, or 1 (5x5: 2) pixels of it are in memory; the mirror
   gives qorResultBorderUnsupported. */
QorResult qoriCannyBorderGetSize(QoriRegionSize roi, QoriDerivKernel kernel, QoriMaskCode mask, QorPixelType type,
                                 int32_t* bufferSize);
QorResult qoriCannyBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                                 QoriDerivKernel kernel, QoriMaskCode mask, QoriBorderWord border, uint8_t borderValue,
                                 float lowThresh, float highThresh, QoriNormFlag norm, uint8_t* buffer);

/* From the caller's derivatives, with the L1 norm: dx is right minus left and dy lower minus upper, or both the other
   way round. 16-bit magnitudes stop at 65535; a NaN counts as 0. */
QorResult qoriCannyGetSize(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriCanny_16s8u_C1R(const int16_t* dx, int32_t dxStep, const int16_t* dy, int32_t dyStep, uint8_t* dst,
                              int32_t dstStep, QoriRegionSize roi, float lowThresh, float highThresh, uint8_t* buffer);
QorResult qoriCanny_32f8u_C1R(const float* dx, int32_t dxStep, const float* dy, int32_t dyStep, uint8_t* dst,
                              int32_t dstStep, QoriRegionSize roi, float lowThresh, float highThresh, uint8_t* buffer);

/* The same with either norm; another gives qorResultNormUnsupported. Sizes and steps must still be below 2^31. */
QorResult qoriCannyGetSize_L(QoriRegionSizeL roi, int64_t* bufferSize);
QorResult qoriCanny_16s8u_C1R_L(const int16_t* dx, int64_t dxStep, const int16_t* dy, int64_t dyStep, uint8_t* dst,
                                int64_t dstStep, QoriRegionSizeL roi, float lowThresh, float highThresh,
                                QoriNormFlag norm, uint8_t* buffer);
QorResult qoriCanny_32f8u_C1R_L(const float* dx, int64_t dxStep, const float* dy, int64_t dyStep, uint8_t* dst,
                                int64_t dstStep, QoriRegionSizeL roi, float lowThresh, float highThresh,
                                QoriNormFlag norm, uint8_t* buffer);

/* ---- Straight lines ---- */

/* The Hough transform finds the straight lines on which many edge pixels lie: those of `src` that are not 0. A line is
   x cos(theta) + y sin(theta) = rho, with rho in pixels, to either side of the region's first pixel, and theta in
   radians from 0 to 3.14159. The angles do not wrap round: an upright line, theta 0, may be found at both ends.

   `delta` holds the steps of rho and theta; start from {1, 3.14159265f / 180} and a threshold of 80, or of 40 for
   pictures of some 250 pixels a side. At each angle every edge pixel votes for the nearest rho. A line that lies
   between two angles gets no more than 90 to 130 votes, however long it is; finer steps of theta give it more. A line
   has MORE votes than `threshold`, which is 1 or more, and is a peak among the four cells beside it. Weaker lines a few
   steps away are mostly echoes of a stronger one. `lines` gets the `maxLines` strongest ones at most, the strongest
   first. Rho comes out short by up to (x + y) / 1024 steps.

   The region form searches from corners[0] to corners[1] in rho and theta, both included. Cells outside count as 0, so
   a line at the limit can be the flank of one outside: search a little wider. The angles are clamped to 0 ... 3.14159
   and written back.

   Ask for the buffer's size with the same roi, delta and maxLines.
     qorResultStepTooSmall     only for a `srcStep` below 1
     qorResultBadArgument      a part of delta is not above 0. In a search also: delta.rho above width + height,
                               delta.theta above 3.14159, or a threshold below 1
     qorResultRegionReversed   corners[1] lies before corners[0], or one holds a NaN; *count is 0
     qorResultSizeOverflow     the query's warning that the size does not fit
     qorResultSizeOver32Bit    a search of such a size, or (2 (width + height) + 1) / delta.rho above 4,000,000 */
QorResult qoriHoughLineGetSize_8u_C1R(QoriRegionSize roi, QoriPolarPos delta, int32_t maxLines, int32_t* bufferSize);
QorResult qoriHoughLine_8u32f_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, QoriPolarPos delta,
                                  int32_t threshold, QoriPolarPos* lines, int32_t maxLines, int32_t* count,
                                  uint8_t* buffer);
QorResult qoriHoughLine_Region_8u32f_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, QoriPolarPos delta,
                                         QoriPolarPos* lines, QoriPolarPos* corners, int32_t maxLines, int32_t* count,
                                         int32_t threshold, uint8_t* buffer);

/* The probabilistic Hough transform finds segments with their two ends. The edge pixels vote in a random order, the
   same at every call. When a line has `threshold` votes, it is followed from the last voter to both sides, across gaps
   of up to `lineGap` pixels. What is found is a segment if its ends lie `lineLength` or more apart in x or in y. No
   pixel serves two segments. Votes spread over neighbouring cells, so a line needs about twice as many pixels as the
   threshold, however short `lineLength` is. For lines of 80 pixels and more, start from threshold 40, length 40, gap 5
   (in textures 2, or many chance segments follow) and {1, 3.14159265f / 720} for `delta`: whole degrees break most long
   lines, and even these quarters many.

       qoriHoughProbLineGetSize_8u_C1R(roi, delta, &specSize, &bufferSize);
       spec = malloc(specSize); buffer = malloc(bufferSize); ends = malloc(2 * maxLines * sizeof(QoriPos));
       qoriHoughProbLineInit_8u32f_C1R(roi, delta, 0, spec);
       qoriHoughProbLine_8u32f_C1R(src, srcStep, roi, 40, 40, 5, ends, maxLines, &count, buffer, spec);

   Segment i runs from ends[2 * i] to ends[2 * i + 1]; they come as they are found, not by strength. `srcStep` is not
   checked, and may be negative. A spec serves any region whose buffer was sized with the same delta.
     qorResultOutputTruncated  a further segment had no room, and the search ended there
     qorResultBadArgument      a part of delta is not above 0. In a search: a threshold below 1, a length or gap below
                               0, or delta.rho above 2 (width + height) + 1
     qorResultSizeOver32Bit    also a search in more than 65535 columns or rows */
QorResult qoriHoughProbLineGetSize_8u_C1R(QoriRegionSize roi, QoriPolarPos delta, int32_t* specSize,
                                          int32_t* bufferSize);
QorResult qoriHoughProbLineInit_8u32f_C1R(QoriRegionSize roi, QoriPolarPos delta, QorAccuracyHint hint,
                                          QoriHoughProbLineSpec* spec);
QorResult qoriHoughProbLine_8u32f_C1R(const uint8_t* src, int32_t srcStep, QoriRegionSize roi, int32_t threshold,
                                      int32_t lineLength, int32_t lineGap, QoriPos* ends, int32_t maxLines,
                                      int32_t* count, uint8_t* buffer, const QoriHoughProbLineSpec* spec);

/* ---- Corner strength, eigenvalues and peaks ---- */

/* The structure tensor of a pixel holds the means of dx * dx, dx * dy and dy * dy over `window` x `window` pixels
   around it. Both its eigenvalues are large at a corner, one along an edge, none in a flat area. To find corners,
   smooth a noisy image first, map qoriMinEigenVal or qoriHarrisCorner and give the map to qoriFindPeaks3x3. Start from
   a threshold of a tenth of the largest eigenvalue, or a hundredth of the largest value of Harris's map. Set its
   negative values to 0 first: they are edges, and would be peaks too. Peaks a few pixels apart are often one corner:
   keep the strongest. */

/* Harris's response, scale * (determinant - k * trace^2), for the sums of the window rather than its means, and for
   derivatives that are not scaled. It is positive at corners and negative along edges. Start from qoriDerivSobel,
   qoriMask3x3, a window of 3, k = 0.04 and scale = 1.

   The window is 1 or more (else qorResultBadSize); an even one reaches a pixel further right and down. qoriDerivScharr
   and qoriDerivCentral want qoriMask3x3 (else qorResultMaskSizeUnsupported); unknown kernels give
   qorResultKernelTypeUnsupported. A side in memory is read as far as window and kernel reach together. Beyond a
   constant border the products are 0; the other borders continue the products as they do the pixels, so the rim, half a
   window wide, differs from that of a padded image. The source as destination gives qorResultInPlaceUnsupported. The
   size query takes the source's type, qorPixel8u or qorPixel32f, and 1 channel. */
QorResult qoriHarrisCornerGetBufferSize(QoriRegionSize roi, QoriMaskCode mask, int32_t window, QorPixelType type,
                                        int32_t channels, int32_t* bufferSize);
QorResult qoriHarrisCorner_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriDerivKernel kernel, QoriMaskCode mask, int32_t window,
                                     float k, float scale, QoriBorderWord border, uint8_t borderValue, uint8_t* buffer);
QorResult qoriHarrisCorner_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                   QoriDerivKernel kernel, QoriMaskCode mask, int32_t window, float k, float scale,
                                   QoriBorderWord border, float borderValue, uint8_t* buffer);

/* Copies an image of features, with 0 for those that lie on a line of the source: where trace^2 > threshold *
   determinant. To keep eigenvalues up to a ratio of r, take (r + 1)^2 / r: 12.1 for 10. All else is as for Harris's
   response, but the mirror gives qorResultBorderUnsupported, and neither input may be the destination. */
QorResult qoriLineSuppressionGetBufferSize(QoriRegionSize roi, QoriMaskCode mask, int32_t window, QorPixelType type,
                                           int32_t channels, int32_t* bufferSize);
QorResult qoriLineSuppression_8u_C1R(const uint8_t* src, int32_t srcStep, const uint8_t* features, int32_t featureStep,
                                     uint8_t* dst, int32_t dstStep, QoriRegionSize roi, QoriDerivKernel kernel,
                                     QoriMaskCode mask, int32_t window, float threshold, QoriBorderWord border,
                                     uint8_t borderValue, uint8_t* buffer);

/* The smaller eigenvalue, which may round to a little below 0. For bytes and floats alike the tensor is scaled by
   1 / 4080; by 1 / 65280 for an aperture of 5, and by 0.6125 / 4080 for qoriEigenScharr.

   `aperture`, the size of the kernel, and `window` are 3 or 5, and qoriEigenScharr wants an aperture of 3 (else
   qorResultBadSize); unknown kernels give qorResultBadArgument. Without a border word the border is replicated. Of a
   side in memory only aperture / 2 pixels are read: products are made up beyond every side, by the border type; each is
   `borderValue` itself for a constant border, and qoriEdgeMemAll alone mirrors them. So tiles need window / 2 pixels
   more on every side, which are then dropped. The destination may overlap the source in any way. */
QorResult qoriMinEigenValGetBufferSize_8u32f_C1R(QoriRegionSize roi, int32_t aperture, int32_t window,
                                                 int32_t* bufferSize);
QorResult qoriMinEigenValGetBufferSize_32f_C1R(QoriRegionSize roi, int32_t aperture, int32_t window,
                                               int32_t* bufferSize);
QorResult qoriMinEigenVal_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                    QoriRegionSize roi, QoriEigenKernel kernel, int32_t aperture, int32_t window,
                                    uint8_t* buffer);
QorResult qoriMinEigenVal_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                  QoriEigenKernel kernel, int32_t aperture, int32_t window, uint8_t* buffer);
QorResult qoriMinEigenValBorder_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriEigenKernel kernel, int32_t aperture, int32_t window,
                                          QoriBorderWord border, uint8_t borderValue, uint8_t* buffer);
QorResult qoriMinEigenValBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriEigenKernel kernel, int32_t aperture, int32_t window,
                                        QoriBorderWord border, float borderValue, uint8_t* buffer);

/* The same with six floats a pixel: the larger eigenvalue, the smaller one, and x and y of a unit eigenvector for each.
   x points right (with qoriEigenSobelNegated: left) and y down. All six are 0 where the smaller diagonal term of the
   scaled tensor, or its determinant, is below a thousandth of the larger diagonal term: nearly everywhere for floats
   from 0 to 1 (take 0 to 255), and on the upright and level edges of drawn pictures. */
QorResult qoriEigenValsVecsGetBufferSize_8u32f_C1R(QoriRegionSize roi, int32_t aperture, int32_t window,
                                                   int32_t* bufferSize);
QorResult qoriEigenValsVecsGetBufferSize_32f_C1R(QoriRegionSize roi, int32_t aperture, int32_t window,
                                                 int32_t* bufferSize);
QorResult qoriEigenValsVecs_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriEigenKernel kernel, int32_t aperture, int32_t window,
                                      uint8_t* buffer);
QorResult qoriEigenValsVecs_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                    QoriEigenKernel kernel, int32_t aperture, int32_t window, uint8_t* buffer);
QorResult qoriEigenValsVecsBorder_8u32f_C1R(const uint8_t* src, int32_t srcStep, float* dst, int32_t dstStep,
                                            QoriRegionSize roi, QoriEigenKernel kernel, int32_t aperture,
                                            int32_t window, QoriBorderWord border, uint8_t borderValue,
                                            uint8_t* buffer);
QorResult qoriEigenValsVecsBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriEigenKernel kernel, int32_t aperture, int32_t window,
                                          QoriBorderWord border, float borderValue, uint8_t* buffer);

/* Lists the pixels whose absolute value is above the threshold and that no neighbour exceeds: upwards for a positive
   pixel, downwards for the others. Every pixel of a plateau is a peak; a NaN is none, and hides none. `norm` is
   qoriNormInf for eight neighbours or qoriNormL1 for four (else qorResultBadArgument). `band` pixels along each side
   are not searched: at least 1, at most half the width and the height (else qorResultBadSize). Peaks come row by row;
   the search ends without a warning when *count reaches `maxCount`, which is 1 or more. */
QorResult qoriFindPeaks3x3GetBufferSize_32f_C1R(int32_t width, int32_t* bufferSize);
QorResult qoriFindPeaks3x3GetBufferSize_32s_C1R(int32_t width, int32_t* bufferSize);
QorResult qoriFindPeaks3x3_32f_C1R(const float* src, int32_t srcStep, QoriRegionSize roi, float threshold,
                                   QoriPos* peaks, int32_t maxCount, int32_t* count, QoriNormCode norm, int32_t band,
                                   uint8_t* buffer);
QorResult qoriFindPeaks3x3_32s_C1R(const int32_t* src, int32_t srcStep, QoriRegionSize roi, int32_t threshold,
                                   QoriPos* peaks, int32_t maxCount, int32_t* count, QoriNormCode norm, int32_t band,
                                   uint8_t* buffer);

/* ---- FAST corners ---- */

/* A pixel of an 8-bit image is a corner where arcLength points in a row, on a circle around it, are all brighter than
   it by more than a threshold, or all darker. Its score is the least such contrast along the best of these arcs. A
   pixel whose circle leaves the image is no corner. Smooth a noisy image first, with a Gaussian of size 5 and sigma 1:
   else most corners are noise, whatever the threshold.

       const int32_t options = qoriFastNCircle | qoriFastNScore | qoriFastNSuppress;
       const QoriPos origin = {0, 0};
       qoriFastNGetSize(size, 3, 9, 0, options, qorPixel8u, 1, &specSize);     then allocate spec
       qoriFastNInit(size, 3, 9, 0, options, 20.f, qorPixel8u, 1, spec);
       qoriFastNGetBufferSize(spec, size, &bufferSize);                        then allocate buffer
       qoriFastN_8u_C1R(src, srcStep, map, mapStep, scores, scoresStep, &count, origin, size, spec, buffer);
       qoriFastN2DToVec_8u(map, mapStep, scores, scoresStep, corners, size, maxLen, &count, spec);

   No step is checked, and any may be negative. A spec that was never built gives qorResultSpecMismatch. */

/* The options of a search; a word that breaks these rules gives qorResultBadArgument. */
enum {
    qoriFastNOrientation = 0x01, /* corners get the bin of their direction */
    qoriFastNSuppress = 0x02,    /* drops a corner beside one of a higher score, of either kind; needs qoriFastNScore */
    qoriFastNCircle = 0x04,      /* must always be set */
    qoriFastNScore = 0x20        /* there is an image of scores; without this option it may be null */
};

/* A spec for images of srcSize, of the type qorPixel8u and one channel. Start from the values above.

       circleRadius    1      2       3       5        7        9        others: qorResultBadArgument
       its points      8      12      16      28       40       52
       arcLength       5-8    7-12    9-16    15-28    21-40    27-52    others: qorResultValueOutOfRange

   With qoriFastNOrientation there are 1 to 64 orientationBins (else qorResultValueOutOfRange); without it their number
   is ignored. The threshold is at least 0 (else qorResultNegativeThreshold, for NaN too) and loses its fraction; from
   255 on nothing is found. */
QorResult qoriFastNGetSize(QoriRegionSize srcSize, int32_t circleRadius, int32_t arcLength, int32_t orientationBins,
                           int32_t options, QorPixelType dataType, int32_t channels, int32_t* specSize);
QorResult qoriFastNInit(QoriRegionSize srcSize, int32_t circleRadius, int32_t arcLength, int32_t orientationBins,
                        int32_t options, float threshold, QorPixelType dataType, int32_t channels, QoriFastNSpec* spec);

/* Searches a region and counts its corners. src is the first pixel of the whole image, while the map and the scores
   begin at the region's. They hold what a search of the whole image has there, with suppression too. Both are 0 where
   there is no corner. At a corner the map has bit 0x40 set if the arc is brighter than the pixel, 0x80 if it is darker.

   With qoriFastNOrientation its low six bits are the bin of the direction in which the circle is brightest. Bin 0
   begins at the left, and a quarter turn on lies down. An angle just below a full turn can round up to the bin
   orientationBins itself (0 if that is 64): give a histogram one entry more.

   A region that reaches beyond the image is clipped, the outputs begin at the first pixel of what is left, and the
   answer is qorResultRegionClipped. List only what is left: the rest of the map is not written. If nothing is left,
   nothing is written, not even the count. */
QorResult qoriFastNGetBufferSize(const QoriFastNSpec* spec, QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriFastN_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* map, int32_t mapStep, uint8_t* scores,
                           int32_t scoresStep, int32_t* count, QoriPos roiOffset, QoriRegionSize roi,
                           const QoriFastNSpec* spec, uint8_t* buffer);

typedef struct QoriFastNCorner
{
    int32_t x, y;        /* in the map */
    int32_t cornerType;  /* 1 for a dark arc, 0 for a bright one */
    int32_t orientation; /* the bin; -1 without qoriFastNOrientation */
    float angle;         /* where that bin begins, from 0 to 360 degrees; or -1 */
    float score;         /* -1 without qoriFastNScore */
} QoriFastNCorner;
#ifdef __cplusplus
static_assert(sizeof(QoriFastNCorner) == 24, "the record's layout is part of the interface");
#endif

/* Lists the first maxLen corners of a map, row by row; every byte but 0 is one. The count is that of all corners: where
   it exceeds maxLen, some were left out, and no status says so. maxLen may be 0, but the array may never be null. */
QorResult qoriFastN2DToVec_8u(const uint8_t* map, int32_t mapStep, const uint8_t* scores, int32_t scoresStep,
                              QoriFastNCorner* corners, QoriRegionSize roi, int32_t maxLen, int32_t* count,
                              const QoriFastNSpec* spec);

#ifdef __cplusplus
}
#endif

#endif
