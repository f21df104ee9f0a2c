#ifndef QORCV_DERIVATIVE_H
#define QORCV_DERIVATIVE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
