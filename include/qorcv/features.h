#ifndef QORCV_FEATURES_H
#define QORCV_FEATURES_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
