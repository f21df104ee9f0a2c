#ifndef QORCV_PYRAMID_H
#define QORCV_PYRAMID_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
