#ifndef QORCV_SEGMENTATION_H
#define QORCV_SEGMENTATION_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
