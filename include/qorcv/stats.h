#ifndef QORCV_STATS_H
#define QORCV_STATS_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

#ifdef __cplusplus
}
#endif

#endif
