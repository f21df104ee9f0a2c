#ifndef QORCV_MORPHOLOGY_H
#define QORCV_MORPHOLOGY_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
