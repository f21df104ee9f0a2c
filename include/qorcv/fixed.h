#ifndef QORCV_FIXED_H
#define QORCV_FIXED_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
