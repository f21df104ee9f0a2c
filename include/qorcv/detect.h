#ifndef QORCV_DETECT_H
#define QORCV_DETECT_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
