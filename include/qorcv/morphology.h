#ifndef QORCV_MORPHOLOGY_H
#define QORCV_MORPHOLOGY_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Reconstruction by dilation grows the marker image into its neighbours until nothing changes, and holds it at or below
   the mask image all the time; by erosion it shrinks and is held at or above the mask. The norm tells the neighbours:
   qoriNormL1 for 4, qoriNormInf for 8. A marker pixel on the wrong side of its mask pixel starts at the mask. A NaN in
   the mask limits nothing, and one in the marker does not spread. */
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
