#ifndef QORCV_SEPARABLE_H
#define QORCV_SEPARABLE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
