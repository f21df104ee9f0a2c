#ifndef QORCV_SEGMENTATION_H
#define QORCV_SEGMENTATION_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* What a fill has painted. */
typedef struct QoriFillRegion
{
    double area;     /* the number of pixels */
    double value[3]; /* the new value, a number for each channel */
    QoriRegion bounds;
} QoriFillRegion;

/* Flood fills give a new value to the seed pixel and to all that is connected with it, through 4 or 8 neighbours.
   Values and differences of three-channel images are pointers to three numbers. The record `region` must not be null;
   it is written at the end. A seed outside the image gives qorResultValueOutOfRange.

   Pixels that are equal to the seed. Where the seed holds the new value already, nothing is written, nor is the
   record. Among floats -0 equals 0, and a NaN equals nothing and lies in no range: a seed on one is filled alone. */
QorResult qoriFloodFillGetSize(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriFloodFill_4Con_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, uint8_t newVal,
                                     QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, uint8_t newVal,
                                     QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_4Con_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, uint16_t newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, uint16_t newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_4Con_32s_C1IR(int32_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, int32_t newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_32s_C1IR(int32_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, int32_t newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_4Con_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, float newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, float newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_4Con_8u_C3IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                     const uint8_t* newVal, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_8u_C3IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                     const uint8_t* newVal, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_4Con_16u_C3IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                      const uint16_t* newVal, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_16u_C3IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                      const uint16_t* newVal, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_4Con_32f_C3IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, const float* newVal,
                                      QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_8Con_32f_C3IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, const float* newVal,
                                      QoriFillRegion* region, uint8_t* buffer);

/* Pixels from `lowDiff` below the seed's value to `upDiff` above it, with the buffer of the fills above. */
QorResult qoriFloodFill_Range4Con_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          uint8_t newVal, uint8_t lowDiff, uint8_t upDiff, QoriFillRegion* region,
                                          uint8_t* buffer);
QorResult qoriFloodFill_Range8Con_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          uint8_t newVal, uint8_t lowDiff, uint8_t upDiff, QoriFillRegion* region,
                                          uint8_t* buffer);
QorResult qoriFloodFill_Range4Con_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                           uint16_t newVal, uint16_t lowDiff, uint16_t upDiff, QoriFillRegion* region,
                                           uint8_t* buffer);
QorResult qoriFloodFill_Range8Con_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                           uint16_t newVal, uint16_t lowDiff, uint16_t upDiff, QoriFillRegion* region,
                                           uint8_t* buffer);
QorResult qoriFloodFill_Range4Con_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, float newVal,
                                           float lowDiff, float upDiff, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range8Con_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, float newVal,
                                           float lowDiff, float upDiff, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range4Con_8u_C3IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          const uint8_t* newVal, const uint8_t* lowDiff, const uint8_t* upDiff,
                                          QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range8Con_8u_C3IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          const uint8_t* newVal, const uint8_t* lowDiff, const uint8_t* upDiff,
                                          QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range4Con_16u_C3IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                           const uint16_t* newVal, const uint16_t* lowDiff, const uint16_t* upDiff,
                                           QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range8Con_16u_C3IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                           const uint16_t* newVal, const uint16_t* lowDiff, const uint16_t* upDiff,
                                           QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range4Con_32f_C3IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                           const float* newVal, const float* lowDiff, const float* upDiff,
                                           QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Range8Con_32f_C3IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                           const float* newVal, const float* lowDiff, const float* upDiff,
                                           QoriFillRegion* region, uint8_t* buffer);

/* Pixels from `lowDiff` below the value of a neighbour that has joined to `upDiff` above it. Differences of floats
   round: allow a little more than the step. A negative difference gives qorResultValueOutOfRange. A NaN stops the fill,
   but not straight to the left and right of the seed: there it joins, and the next pixel, too, whatever it holds.
   Replace NaNs first, or the fill leaks. */
QorResult qoriFloodFillGetSize_Grad(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriFloodFill_Grad4Con_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, uint8_t newVal,
                                         uint8_t lowDiff, uint8_t upDiff, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad8Con_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed, uint8_t newVal,
                                         uint8_t lowDiff, uint8_t upDiff, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad4Con_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          uint16_t newVal, uint16_t lowDiff, uint16_t upDiff, QoriFillRegion* region,
                                          uint8_t* buffer);
QorResult qoriFloodFill_Grad8Con_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          uint16_t newVal, uint16_t lowDiff, uint16_t upDiff, QoriFillRegion* region,
                                          uint8_t* buffer);
QorResult qoriFloodFill_Grad4Con_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, float newVal,
                                          float lowDiff, float upDiff, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad8Con_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed, float newVal,
                                          float lowDiff, float upDiff, QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad4Con_8u_C3IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                         const uint8_t* newVal, const uint8_t* lowDiff, const uint8_t* upDiff,
                                         QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad8Con_8u_C3IR(uint8_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                         const uint8_t* newVal, const uint8_t* lowDiff, const uint8_t* upDiff,
                                         QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad4Con_16u_C3IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          const uint16_t* newVal, const uint16_t* lowDiff, const uint16_t* upDiff,
                                          QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad8Con_16u_C3IR(uint16_t* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          const uint16_t* newVal, const uint16_t* lowDiff, const uint16_t* upDiff,
                                          QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad4Con_32f_C3IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          const float* newVal, const float* lowDiff, const float* upDiff,
                                          QoriFillRegion* region, uint8_t* buffer);
QorResult qoriFloodFill_Grad8Con_32f_C3IR(float* image, int32_t step, QoriRegionSize roi, QoriPos seed,
                                          const float* newVal, const float* lowDiff, const float* upDiff,
                                          QoriFillRegion* region, uint8_t* buffer);

/* Numbers the connected parts of the pixels that are not 0, in the order of their first pixels, from `minLabel` to
   `maxLabel` and then from `minLabel` again; `number` counts the parts. The norm tells the neighbours: qoriNormL1 for
   4, qoriNormInf for 8. Labels go from 1 to one below the largest value of the type, 254 for 8u. Other labels and
   norms give qorResultBadArgument. */
QorResult qoriLabelMarkersGetBufferSize_8u_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriLabelMarkersGetBufferSize_16u_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriLabelMarkersGetBufferSize_8u32s_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriLabelMarkers_8u_C1IR(uint8_t* marker, int32_t step, QoriRegionSize roi, int32_t minLabel,
                                   int32_t maxLabel, QoriNormCode norm, int32_t* number, uint8_t* buffer);
QorResult qoriLabelMarkers_16u_C1IR(uint16_t* marker, int32_t step, QoriRegionSize roi, int32_t minLabel,
                                    int32_t maxLabel, QoriNormCode norm, int32_t* number, uint8_t* buffer);
QorResult qoriLabelMarkers_8u32s_C1R(const uint8_t* src, int32_t srcStep, int32_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, int32_t minLabel, int32_t maxLabel, QoriNormCode norm,
                                     int32_t* number, uint8_t* buffer);

/* Gives `speckleVal` to the blobs of at most `maxSpeckleSize` pixels. Neighbours belong to one blob when they differ by
   at most `maxDiff`; pixels that hold `speckleVal` belong to none. The norm is qoriNormL1, 4 neighbours;
   others give qorResultNormUnsupported. The query takes the four types below (qorResultDataTypeUnsupported) and one
   channel (qorResultChannelCountUnsupported). Steps are not checked. */
QorResult qoriMarkSpecklesGetBufferSize(QoriRegionSize roi, QorPixelType dataType, int32_t channels,
                                        int32_t* bufferSize);
QorResult qoriMarkSpeckles_8u_C1IR(uint8_t* image, int32_t step, QoriRegionSize roi, uint8_t speckleVal,
                                   int32_t maxSpeckleSize, uint8_t maxDiff, QoriNormCode norm, uint8_t* buffer);
QorResult qoriMarkSpeckles_16u_C1IR(uint16_t* image, int32_t step, QoriRegionSize roi, uint16_t speckleVal,
                                    int32_t maxSpeckleSize, uint16_t maxDiff, QoriNormCode norm, uint8_t* buffer);
QorResult qoriMarkSpeckles_16s_C1IR(int16_t* image, int32_t step, QoriRegionSize roi, int16_t speckleVal,
                                    int32_t maxSpeckleSize, int16_t maxDiff, QoriNormCode norm, uint8_t* buffer);
QorResult qoriMarkSpeckles_32f_C1IR(float* image, int32_t step, QoriRegionSize roi, float speckleVal,
                                    int32_t maxSpeckleSize, float maxDiff, QoriNormCode norm, uint8_t* buffer);

/* The flags of watersheds and gradient segmentations. */
enum {
    qoriSegmentByQueues = 1, /* wins over the next */
    qoriSegmentBySweeps = 2,
    qoriSegmentLines4 = 0x40, /* draw lines where segments touch at a side */
    qoriSegmentLines8 = 0x80  /* where they touch at a side or a corner */
};

/* Watersheds flood the relief `src` from seeds, the pixels of `marker` that are not 0. Every other pixel gets the label
   of the flood that reaches it first: at the lowest level, and on that level by the shortest way. Without any seed
   nothing changes. Lines get the largest label, 255 or 65535, which is best kept from seeds. They may run over seeds,
   so that small ones vanish with their segments: label seeds with qoriNormInf, and for sweeps make them 3x3 pixels
   large. The relief should be high on the boundaries, like the magnitude of a gradient. Start from qoriNormL1 and
   qoriSegmentByQueues | qoriSegmentLines4; without a line flag no lines are drawn. `flag` names one of two methods,
   which differ on ties and slopes:

   qoriSegmentByQueues: with qoriNormL1 (4 neighbours) or qoriNormInf (8). The time grows with the pixels alone. Start
   with these, and stay with them for mazes and for noise with few seeds. With both line flags, lines look at 4
   neighbours, but at 8 where seeds touch each other.

   qoriSegmentBySweeps: also with qoriNormL2 (8 neighbours, in steps of 11 and 15) and qoriNormFastMarching (4), which
   part a plateau more nearly by the Euclidean distance. The time grows with the pixels times the turns, up and down, of
   the longest way. With both line flags, lines look at 4 neighbours, for floats at 8. Sweeps cut a slope in steps,
   which can lie far from its ridge: to split touching objects at their neck, scale their negated distances to bytes and
   use queues.

   Any other norm, or no method, gives qorResultBadArgument. Floats are flooded by sweeps only: queues give
   qorResultModeUnsupported. They may be infinite; a NaN counts as minus infinity, and -0 as 0. */
QorResult qoriSegmentWatershedGetBufferSize_8u_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriSegmentWatershedGetBufferSize_8u16u_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriSegmentWatershedGetBufferSize_32f16u_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriSegmentWatershed_8u_C1IR(const uint8_t* src, int32_t srcStep, uint8_t* marker, int32_t markerStep,
                                       QoriRegionSize roi, QoriNormCode norm, int32_t flag, uint8_t* buffer);
QorResult qoriSegmentWatershed_8u16u_C1IR(const uint8_t* src, int32_t srcStep, uint16_t* marker, int32_t markerStep,
                                          QoriRegionSize roi, QoriNormCode norm, int32_t flag, uint8_t* buffer);
QorResult qoriSegmentWatershed_32f16u_C1IR(const float* src, int32_t srcStep, uint16_t* marker, int32_t markerStep,
                                           QoriRegionSize roi, QoriNormCode norm, int32_t flag, uint8_t* buffer);

/* Gradient segmentations grow the labels 1 to 253 of `marker` into its zeros, across the least differences between
   neighbours in `src` first; of three channels the largest difference counts. A pixel takes the label of its most
   similar neighbour. 255 is a barrier. So is the outer ring of the marker, whatever it holds: it comes back as 255,
   unless no label can grow, and then nothing is written. Smooth a noisy image first, start from `flag` 0, and draw
   boundaries of 255 afterwards. The line flags (both: by 8 neighbours) give lines of 254 that grow like a label: in
   photographs they swell into patches, and none lies between touching seeds. The norm is qoriNormL1 (4 neighbours) or
   qoriNormInf (8); any other gives qorResultBadArgument. */
QorResult qoriSegmentGradientGetBufferSize_8u_C1R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriSegmentGradientGetBufferSize_8u_C3R(QoriRegionSize roi, int32_t* bufferSize);
QorResult qoriSegmentGradient_8u_C1IR(const uint8_t* src, int32_t srcStep, uint8_t* marker, int32_t markerStep,
                                      QoriRegionSize roi, QoriNormCode norm, int32_t flag, uint8_t* buffer);
QorResult qoriSegmentGradient_8u_C3IR(const uint8_t* src, int32_t srcStep, uint8_t* marker, int32_t markerStep,
                                      QoriRegionSize roi, QoriNormCode norm, int32_t flag, uint8_t* buffer);

/* Draws boundaries, one pixel wide, between the segments of any image of labels; 0 is a label like the others. Row by
   row, a pixel gets `val` when a neighbour to its left or in the row above holds neither its label nor, by then, `val`.
   Segments one pixel wide can vanish, and with qoriNormInf those two pixels wide. The norm is qoriNormL1 (4 neighbours)
   or qoriNormInf (8); any other gives qorResultBadArgument. */
QorResult qoriBoundSegments_8u_C1IR(uint8_t* marker, int32_t markerStep, QoriRegionSize roi, uint8_t val,
                                    QoriNormCode norm);
QorResult qoriBoundSegments_16u_C1IR(uint16_t* marker, int32_t markerStep, QoriRegionSize roi, uint16_t val,
                                     QoriNormCode norm);

#ifdef __cplusplus
}

static_assert(sizeof(QoriFillRegion) == 48, "the record's layout is part of the interface");
#endif

#endif
