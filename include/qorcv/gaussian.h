#ifndef QORCV_GAUSSIAN_H
#define QORCV_GAUSSIAN_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
