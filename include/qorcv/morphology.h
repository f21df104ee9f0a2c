#ifndef QORCV_MORPHOLOGY_H
#define QORCV_MORPHOLOGY_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Dilation and erosion

   A dilation gives each pixel the largest value under a structuring element, an erosion the smallest, channel by
   channel. The element is a mask of maskSize.width x maskSize.height bytes, row after row without gaps; those that are
   not 0 are its members. Its anchor, the cell ((width - 1) / 2, (height - 1) / 2), lies on the output pixel; neither
   operation turns it. A 3x3 square of ones is the usual start; a mask without members copies the source. The time grows
   with the width of a disc, and hardly at all with a rectangle; where rows of floats hold a NaN or -0, it grows with
   the members, unless they fill a mask of odd sides.

       qoriMorphologyBorderGetSize_8u_C1R(roi, maskSize, &specSize, &bufferSize);
       spec = malloc(specSize);
       buffer = malloc(bufferSize);
       qoriMorphologyBorderInit_8u_C1R(roi, mask, maskSize, spec, buffer);
       qoriDilateBorder_8u_C1R(src, srcStep, dst, dstStep, roi, qoriEdgeReplicate, 0, spec, buffer);

   The spec keeps a copy of the mask. It serves both operations and every region, with a buffer of the size reported for
   that region, or for one at least as wide and as high. Equal pointers for source and destination give
   qorResultInPlaceUnsupported.

   The border is qoriEdgeReplicate, qoriEdgeMirror, qoriEdgeConstant or qoriEdgeNeutral, whose pixels never win, with
   any sides in memory; or qoriEdgeMemAll alone. For a mask side of m, (m - 1) / 2 pixels before the region and m / 2
   behind it are read there (m / 2 before it, too, where a single row or column is mirrored behind). The border value,
   one for each channel, is read for a constant border only. The sides qoriEdgeStage1Mem... count as in memory in the _L
   functions and in dilations of 8u_C1R, also those that a closing or black-hat begins with; the others ignore them.

   Floats: a dilation gives at least -FLT_MAX and an erosion at most FLT_MAX, except under a mask of one cell or without
   members, and a full one whose sides are 3 or 5. A window with a NaN gives a NaN or one of its other members. */
QorResult qoriMorphologyBorderGetSize_8u_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                             int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_8u_C3R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                             int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_8u_C4R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                             int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_16u_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                              int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_16s_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                              int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_32f_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                              int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_32f_C3R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                              int32_t* bufferSize);
QorResult qoriMorphologyBorderGetSize_32f_C4R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                              int32_t* bufferSize);
QorResult qoriMorphologyBorderInit_8u_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                          QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_8u_C3R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                          QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_8u_C4R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                          QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_16u_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                           QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_16s_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                           QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_32f_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                           QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_32f_C3R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                           QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriMorphologyBorderInit_32f_C4R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                           QoriMorphBorderSpec* spec, uint8_t* buffer);

QorResult qoriDilateBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                  QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                  const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriDilateBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                  QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                  const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriDilateBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                  QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                  const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriDilateBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                   QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                   const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriDilateBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                   QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                   const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriDilateBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                   QoriBorderWord border, float borderValue, const QoriMorphBorderSpec* spec,
                                   uint8_t* buffer);
QorResult qoriDilateBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                   QoriBorderWord border, const float* borderValue, const QoriMorphBorderSpec* spec,
                                   uint8_t* buffer);
QorResult qoriDilateBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                   QoriBorderWord border, const float* borderValue, const QoriMorphBorderSpec* spec,
                                   uint8_t* buffer);

QorResult qoriErodeBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                                 QoriBorderWord border, uint8_t borderValue, const QoriMorphBorderSpec* spec,
                                 uint8_t* buffer);
QorResult qoriErodeBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                                 QoriBorderWord border, const uint8_t* borderValue, const QoriMorphBorderSpec* spec,
                                 uint8_t* buffer);
QorResult qoriErodeBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                                 QoriBorderWord border, const uint8_t* borderValue, const QoriMorphBorderSpec* spec,
                                 uint8_t* buffer);
QorResult qoriErodeBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                  QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                  const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriErodeBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                  QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                  const QoriMorphBorderSpec* spec, uint8_t* buffer);
QorResult qoriErodeBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                  QoriBorderWord border, float borderValue, const QoriMorphBorderSpec* spec,
                                  uint8_t* buffer);
QorResult qoriErodeBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                  QoriBorderWord border, const float* borderValue, const QoriMorphBorderSpec* spec,
                                  uint8_t* buffer);
QorResult qoriErodeBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                                  QoriBorderWord border, const float* borderValue, const QoriMorphBorderSpec* spec,
                                  uint8_t* buffer);

/* The same with 64-bit sizes; sides and steps must stay below 2^31 - 1, and a mask, with its sides made odd, below 2^31
   cells. One spec serves both operations and all pixel types, qorPixel1u among them; the buffer is that for qorPixel1u,
   8u, 16u, 16s or 32f (else qorResultDataTypeUnsupported) and for 1, 3 or 4 channels (else
   qorResultChannelsUnsupported).

       qoriDilateGetSpecSize_L(roi, maskSize, &specSize);
       qoriDilateGetBufferSize_L(roi, maskSize, qorPixel8u, 1, &bufferSize);
       qoriDilateInit_L(roi, mask, maskSize, spec);
       qoriDilate_8u_C1R_L(src, srcStep, dst, dstStep, roi, qoriEdgeReplicate, NULL, spec, buffer); */
QorResult qoriDilateGetSpecSize_L(QoriRegionSizeL roi, QoriRegionSizeL maskSize, int64_t* specSize);
QorResult qoriDilateGetBufferSize_L(QoriRegionSizeL roi, QoriRegionSizeL maskSize, QorPixelType dataType,
                                    int32_t channels, int64_t* bufferSize);
QorResult qoriDilateInit_L(QoriRegionSizeL roi, const uint8_t* mask, QoriRegionSizeL maskSize, QoriMorphSpecL* spec);
QorResult qoriErodeGetSpecSize_L(QoriRegionSizeL roi, QoriRegionSizeL maskSize, int64_t* specSize);
QorResult qoriErodeGetBufferSize_L(QoriRegionSizeL roi, QoriRegionSizeL maskSize, QorPixelType dataType,
                                   int32_t channels, int64_t* bufferSize);
QorResult qoriErodeInit_L(QoriRegionSizeL roi, const uint8_t* mask, QoriRegionSizeL maskSize, QoriMorphSpecL* spec);

QorResult qoriDilate_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const uint8_t* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriDilate_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const uint8_t* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriDilate_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const uint8_t* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriDilate_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                               QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                               const QoriMorphSpecL* spec, uint8_t* buffer);
QorResult qoriDilate_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                               QoriBorderWord border, const int16_t* borderValue, const QoriMorphSpecL* spec,
                               uint8_t* buffer);
QorResult qoriDilate_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                               QoriBorderWord border, const float* borderValue, const QoriMorphSpecL* spec,
                               uint8_t* buffer);
QorResult qoriDilate_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                               QoriBorderWord border, const float* borderValue, const QoriMorphSpecL* spec,
                               uint8_t* buffer);
QorResult qoriDilate_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                               QoriBorderWord border, const float* borderValue, const QoriMorphSpecL* spec,
                               uint8_t* buffer);

QorResult qoriErode_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                             QoriBorderWord border, const uint8_t* borderValue, const QoriMorphSpecL* spec,
                             uint8_t* buffer);
QorResult qoriErode_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                             QoriBorderWord border, const uint8_t* borderValue, const QoriMorphSpecL* spec,
                             uint8_t* buffer);
QorResult qoriErode_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                             QoriBorderWord border, const uint8_t* borderValue, const QoriMorphSpecL* spec,
                             uint8_t* buffer);
QorResult qoriErode_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const uint16_t* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriErode_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const int16_t* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriErode_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const float* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriErode_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const float* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);
QorResult qoriErode_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                              QoriBorderWord border, const float* borderValue, const QoriMorphSpecL* spec,
                              uint8_t* buffer);

/* ---- Compound morphology

       Open       erosion, then dilation     removes bright details that the element does not fit into
       Close      dilation, then erosion     fills dark ones
       Tophat     source - opening           those bright details alone
       Blackhat   closing - source           those dark ones
       Gradient   dilation - erosion         edges

   Masks, borders, floats and buffers are as for dilation and erosion, with queries of their own. Take qoriEdgeNeutral
   for all but the gradient: with other borders an opening can brighten pixels, and a closing darken them. One state
   serves all five operations and every region:

       qoriMorphAdvGetSize_8u_C1R(roi, maskSize, &stateSize, &bufferSize);
       state = malloc(stateSize);
       buffer = malloc(bufferSize);
       qoriMorphAdvInit_8u_C1R(roi, mask, maskSize, state, buffer);
       qoriMorphOpenBorder_8u_C1R(src, srcStep, dst, dstStep, roi, qoriEdgeNeutral, 0, state, buffer);

   Opening and closing may work in place, the others answer qorResultInPlaceUnsupported. Sides in memory serve the first
   stage alone; the second one makes up its border by the type (qoriEdgeMemAll: neutral). The gradient uses the element
   as it is in both stages, and takes neither qoriEdgeNeutral nor the sides qoriEdgeStage1Mem.... Differences of
   integers saturate, so that only 16s can be negative; differences of floats that are not above 0, -0 and NaN among
   them, become 0. */
QorResult qoriMorphAdvGetSize_8u_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                     int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_8u_C3R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                     int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_8u_C4R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                     int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_16u_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                      int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_16s_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                      int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_32f_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                      int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_32f_C3R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                      int32_t* bufferSize);
QorResult qoriMorphAdvGetSize_32f_C4R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                      int32_t* bufferSize);
QorResult qoriMorphAdvInit_8u_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                  QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_8u_C3R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                  QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_8u_C4R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                  QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_16u_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                   QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_16s_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                   QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_32f_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                   QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_32f_C3R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                   QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphAdvInit_32f_C4R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                   QoriMorphAdvState* state, uint8_t* buffer);

/* The mode of a state or spec is 0 after its initialiser. In modes 0 and 4 the second stage uses the element turned by
   180 degrees about its anchor, which makes a true opening or closing; in modes 1 and 5 it uses the element as it is.
   In modes 4 and 5 the _L hats keep negative differences. Any other mode gives qorResultModeUnsupported. */
QorResult qoriMorphSetMode(int32_t mode, QoriMorphAdvState* state);
QorResult qoriMorphSetMode_L(int32_t mode, QoriMorphAdvSpecL* spec);

QorResult qoriMorphOpenBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                     const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, float borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphOpenBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);

QorResult qoriMorphCloseBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                      const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, float borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);

QorResult qoriMorphTophatBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                       const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                        const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                        const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, float borderValue,
                                        const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                        const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                        QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                        const QoriMorphAdvState* state, uint8_t* buffer);

QorResult qoriMorphBlackhatBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                         const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                         const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                         const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, float borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);

QorResult qoriMorphGradientBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriBorderWord border, uint8_t borderValue,
                                         const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_8u_C3R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                         const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_8u_C4R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                         QoriRegionSize roi, QoriBorderWord border, const uint8_t* borderValue,
                                         const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_16u_C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, uint16_t borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_16s_C1R(const int16_t* src, int32_t srcStep, int16_t* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, int16_t borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, float borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_32f_C3R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphGradientBorder_32f_C4R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                          QoriRegionSize roi, QoriBorderWord border, const float* borderValue,
                                          const QoriMorphAdvState* state, uint8_t* buffer);

/* The same with 64-bit sizes; types, channels and limits as for qoriDilateGetBufferSize_L.

       qoriMorphGetSpecSize_L(roi, maskSize, qorPixel8u, 1, &specSize);
       qoriMorphGetBufferSize_L(roi, maskSize, qorPixel8u, 1, &bufferSize);
       qoriMorphInit_L(roi, mask, maskSize, qorPixel8u, 1, spec);
       qoriMorphTophat_8u_C1R_L(src, srcStep, dst, dstStep, roi, qoriEdgeNeutral, NULL, spec, buffer);

   Here sides in memory serve both stages, so a tile gives what the whole image would: up to 2 * (m / 2) pixels are read
   beyond them, for a mask side of m, and the source step must hold a row with m / 2 of them. The sides
   qoriEdgeStage1Mem... serve the first stage alone. The hats turn negative differences, -0 and NaN into 0, unless the
   mode keeps them. The gradient erodes with the element of the second stage, reads m / 2 pixels beyond sides in memory,
   ignores those of a first stage and keeps every difference as it is. */
QorResult qoriMorphGetSpecSize_L(QoriRegionSizeL roi, QoriRegionSizeL maskSize, QorPixelType dataType, int32_t channels,
                                 int64_t* specSize);
QorResult qoriMorphGetBufferSize_L(QoriRegionSizeL roi, QoriRegionSizeL maskSize, QorPixelType dataType,
                                   int32_t channels, int64_t* bufferSize);
QorResult qoriMorphInit_L(QoriRegionSizeL roi, const uint8_t* mask, QoriRegionSizeL maskSize, QorPixelType dataType,
                          int32_t channels, QoriMorphAdvSpecL* spec);

QorResult qoriMorphOpen_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                 QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                 const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphOpen_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                 QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                 const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphOpen_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                 QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                 const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphOpen_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                  QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                  const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphOpen_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                  QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                  const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphOpen_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                  QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                  uint8_t* buffer);
QorResult qoriMorphOpen_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                  QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                  uint8_t* buffer);
QorResult qoriMorphOpen_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                  QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                  uint8_t* buffer);

QorResult qoriMorphClose_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                  QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                  const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphClose_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                  QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                  const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphClose_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                  QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                  const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphClose_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                   QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                   const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphClose_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                   QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                   const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphClose_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                   QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                   uint8_t* buffer);
QorResult qoriMorphClose_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                   QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                   uint8_t* buffer);
QorResult qoriMorphClose_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                   QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                   uint8_t* buffer);

QorResult qoriMorphTophat_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                   QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                   const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphTophat_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                   QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                   const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphTophat_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                   QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                   const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphTophat_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                    QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                    const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphTophat_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                    QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                    const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphTophat_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                    QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                    uint8_t* buffer);
QorResult qoriMorphTophat_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                    QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                    uint8_t* buffer);
QorResult qoriMorphTophat_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep, QoriRegionSizeL roi,
                                    QoriBorderWord border, const float* borderValue, const QoriMorphAdvSpecL* spec,
                                    uint8_t* buffer);

QorResult qoriMorphBlackhat_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                     QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                     QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                     QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);

QorResult qoriMorphGradient_8u_C1R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                     QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_8u_C3R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                     QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_8u_C4R_L(const uint8_t* src, int64_t srcStep, uint8_t* dst, int64_t dstStep,
                                     QoriRegionSizeL roi, QoriBorderWord border, const uint8_t* borderValue,
                                     const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_16u_C1R_L(const uint16_t* src, int64_t srcStep, uint16_t* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const uint16_t* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_16s_C1R_L(const int16_t* src, int64_t srcStep, int16_t* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const int16_t* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_32f_C1R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_32f_C3R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_32f_C4R_L(const float* src, int64_t srcStep, float* dst, int64_t dstStep,
                                      QoriRegionSizeL roi, QoriBorderWord border, const float* borderValue,
                                      const QoriMorphAdvSpecL* spec, uint8_t* buffer);

/* ---- Images of 1 bit

   The same seven operations on eight pixels a byte: pixel x of a row is bit (bitOffset + x) % 8, counted from the
   lowest, of its byte (bitOffset + x) / 8. An offset is 0 or more (else qorResultBadSize). No bit outside the region
   changes. The mask still has a byte a cell; a border value other than 0 is a set pixel; there is no mirrored border.
   The classic functions have the queries and initialisers below, the _L ones those above with qorPixel1u and 1 channel.

   A step holds at least (width + 7) / 8 bytes, but those of the _L opening, closing and hats `width` BYTES, though a
   row uses an eighth of that. Only these four honour the sides qoriEdgeStage1Mem.... The hats accept equal pointers
   with bit offsets at least the width apart, if the steps hold both images. */
QorResult qoriMorphologyBorderGetSize_1u_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* specSize,
                                             int32_t* bufferSize);
QorResult qoriMorphologyBorderInit_1u_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                          QoriMorphSpec1u* spec, uint8_t* buffer);
QorResult qoriMorphAdvGetSize_1u_C1R(QoriRegionSize roi, QoriRegionSize maskSize, int32_t* stateSize,
                                     int32_t* bufferSize);
QorResult qoriMorphAdvInit_1u_C1R(QoriRegionSize roi, const uint8_t* mask, QoriRegionSize maskSize,
                                  QoriMorphAdvState* state, uint8_t* buffer);

QorResult qoriDilateBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                  int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi, QoriBorderWord border,
                                  uint8_t borderValue, const QoriMorphSpec1u* spec, uint8_t* buffer);
QorResult qoriErodeBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                 int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi, QoriBorderWord border,
                                 uint8_t borderValue, const QoriMorphSpec1u* spec, uint8_t* buffer);
QorResult qoriMorphOpenBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                     int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi, QoriBorderWord border,
                                     uint8_t borderValue, const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphCloseBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                      int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi, QoriBorderWord border,
                                      uint8_t borderValue, const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphTophatBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                       int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi, QoriBorderWord border,
                                       uint8_t borderValue, const QoriMorphAdvState* state, uint8_t* buffer);
QorResult qoriMorphBlackhatBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                         int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi,
                                         QoriBorderWord border, uint8_t borderValue, const QoriMorphAdvState* state,
                                         uint8_t* buffer);
QorResult qoriMorphGradientBorder_1u_C1R(const uint8_t* src, int32_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                         int32_t dstStep, int32_t dstBitOffset, QoriRegionSize roi,
                                         QoriBorderWord border, uint8_t borderValue, const QoriMorphAdvState* state,
                                         uint8_t* buffer);

QorResult qoriDilate_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst, int64_t dstStep,
                              int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                              const uint8_t* borderValue, const QoriMorphSpecL* spec, uint8_t* buffer);
QorResult qoriErode_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst, int64_t dstStep,
                             int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                             const uint8_t* borderValue, const QoriMorphSpecL* spec, uint8_t* buffer);
QorResult qoriMorphOpen_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                 int64_t dstStep, int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                                 const uint8_t* borderValue, const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphClose_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                  int64_t dstStep, int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                                  const uint8_t* borderValue, const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphTophat_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                   int64_t dstStep, int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                                   const uint8_t* borderValue, const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphBlackhat_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                     int64_t dstStep, int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                                     const uint8_t* borderValue, const QoriMorphAdvSpecL* spec, uint8_t* buffer);
QorResult qoriMorphGradient_1u_C1R_L(const uint8_t* src, int64_t srcStep, int32_t srcBitOffset, uint8_t* dst,
                                     int64_t dstStep, int32_t dstBitOffset, QoriRegionSizeL roi, QoriBorderWord border,
                                     const uint8_t* borderValue, const QoriMorphAdvSpecL* spec, uint8_t* buffer);

/* ---- Gray-scale morphology

   The element is maskSize.width x maskSize.height values, row after row, with its anchor on the output pixel. Each
   value is added to the pixel under it, for an erosion too; a dilation gives the largest of these sums, an erosion the
   smallest. 8u results saturate. A float dilation gives at least -FLT_MAX, an erosion at most FLT_MAX, and a sum that
   is NaN is passed over. A cell of -255 is left out of a dilation, one of 255 out of an erosion; of floats, the
   infinities.

       qoriMorphGrayGetSize_8u_C1R(roi, values, maskSize, &stateSize);
       qoriMorphGrayInit_8u_C1R(state, roi, values, maskSize, anchor);
       qoriGrayDilateBorder_8u_C1R(src, srcStep, dst, dstStep, roi, qoriEdgeReplicate, state);

   The anchor is a cell of the element (else qorResultAnchorOutside). The border is qoriEdgeReplicate and nothing else
   (qorResultBadArgument), the region no wider and no higher than the initialiser's (qorResultBadSize). Equal pointers
   for source and destination give qorResultInPlaceUnsupported. */
QorResult qoriMorphGrayGetSize_8u_C1R(QoriRegionSize roi, const int32_t* values, QoriRegionSize maskSize,
                                      int32_t* stateSize);
QorResult qoriMorphGrayGetSize_32f_C1R(QoriRegionSize roi, const float* values, QoriRegionSize maskSize,
                                       int32_t* stateSize);
QorResult qoriMorphGrayInit_8u_C1R(QoriGrayMorphState* state, QoriRegionSize roi, const int32_t* values,
                                   QoriRegionSize maskSize, QoriPos anchor);
QorResult qoriMorphGrayInit_32f_C1R(QoriGrayMorphState* state, QoriRegionSize roi, const float* values,
                                    QoriRegionSize maskSize, QoriPos anchor);
QorResult qoriGrayDilateBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const QoriGrayMorphState* state);
QorResult qoriGrayDilateBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                       QoriRegionSize roi, QoriBorderWord border, const QoriGrayMorphState* state);
QorResult qoriGrayErodeBorder_8u_C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                     QoriRegionSize roi, QoriBorderWord border, const QoriGrayMorphState* state);
QorResult qoriGrayErodeBorder_32f_C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                      QoriRegionSize roi, QoriBorderWord border, const QoriGrayMorphState* state);

/* ---- Reconstruction

   Reconstruction by dilation grows the marker image into its neighbours until nothing changes, and holds it at or below
   the mask image all the time; by erosion it shrinks and is held at or above the mask. The norm tells the neighbours:
   qoriNormL1 for 4, qoriNormInf for 8 (else qorResultBadArgument). A marker pixel on the wrong side of its mask pixel
   starts at the mask. A NaN in the mask limits nothing; one in the marker takes the value that reaches it, else an
   infinity. The query takes the four types below (else qorResultDataTypeUnsupported) and one channel (else
   qorResultChannelCountUnsupported).

   The time grows with the pixels times the turns of the longest way along which a value spreads. A photograph takes
   milliseconds, but a corridor that winds through all of 1024x1024 pixels can take many seconds. */
QorResult qoriMorphReconstructGetBufferSize(QoriRegionSize roi, QorPixelType dataType, int32_t channels,
                                            int32_t* bufferSize);
QorResult qoriMorphReconstructDilate_8u_C1IR(const uint8_t* mask, int32_t maskStep, uint8_t* marker, int32_t markerStep,
                                             QoriRegionSize roi, uint8_t* buffer, QoriNormCode norm);
QorResult qoriMorphReconstructDilate_16u_C1IR(const uint16_t* mask, int32_t maskStep, uint16_t* marker,
                                              int32_t markerStep, QoriRegionSize roi, uint8_t* buffer,
                                              QoriNormCode norm);
QorResult qoriMorphReconstructDilate_32f_C1IR(const float* mask, int32_t maskStep, float* marker, int32_t markerStep,
                                              QoriRegionSize roi, uint8_t* buffer, QoriNormCode norm);
QorResult qoriMorphReconstructDilate_64f_C1IR(const double* mask, int32_t maskStep, double* marker, int32_t markerStep,
                                              QoriRegionSize roi, uint8_t* buffer, QoriNormCode norm);
QorResult qoriMorphReconstructErode_8u_C1IR(const uint8_t* mask, int32_t maskStep, uint8_t* marker, int32_t markerStep,
                                            QoriRegionSize roi, uint8_t* buffer, QoriNormCode norm);
QorResult qoriMorphReconstructErode_16u_C1IR(const uint16_t* mask, int32_t maskStep, uint16_t* marker,
                                             int32_t markerStep, QoriRegionSize roi, uint8_t* buffer,
                                             QoriNormCode norm);
QorResult qoriMorphReconstructErode_32f_C1IR(const float* mask, int32_t maskStep, float* marker, int32_t markerStep,
                                             QoriRegionSize roi, uint8_t* buffer, QoriNormCode norm);
QorResult qoriMorphReconstructErode_64f_C1IR(const double* mask, int32_t maskStep, double* marker, int32_t markerStep,
                                             QoriRegionSize roi, uint8_t* buffer, QoriNormCode norm);

#ifdef __cplusplus
}
#endif

#endif
