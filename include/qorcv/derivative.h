#ifndef QORCV_DERIVATIVE_H
#define QORCV_DERIVATIVE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* Three channels of a colour gradient become one: the largest (qoriNormInf), the mean (qoriNormL1; of floats the sum)
   or the root of the mean square (qoriNormL2) of their absolute values. Integers count as unsigned: pass signed
   derivatives as floats. The 16-bit mean is up to 4 too low. Another norm gives qorResultBadArgument. */
QorResult qoriGradientColorToGray_8u_C3C1R(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep,
                                           QoriRegionSize roi, QoriNormCode norm);
QorResult qoriGradientColorToGray_16u_C3C1R(const uint16_t* src, int32_t srcStep, uint16_t* dst, int32_t dstStep,
                                            QoriRegionSize roi, QoriNormCode norm);
QorResult qoriGradientColorToGray_32f_C3C1R(const float* src, int32_t srcStep, float* dst, int32_t dstStep,
                                            QoriRegionSize roi, QoriNormCode norm);

#ifdef __cplusplus
}
#endif

#endif
