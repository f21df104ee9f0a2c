#ifndef QORCV_MOTION_H
#define QORCV_MOTION_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
