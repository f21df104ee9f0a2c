#ifndef QORCV_PIPELINE_H
#define QORCV_PIPELINE_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
