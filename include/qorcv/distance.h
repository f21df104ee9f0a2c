#ifndef QORCV_DISTANCE_H
#define QORCV_DISTANCE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
