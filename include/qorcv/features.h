#ifndef QORCV_FEATURES_H
#define QORCV_FEATURES_H

#include "types.h"

#ifdef __cplusplus
extern "C" {
#endif

/* ---- Edges ---- */

/* ---- Straight lines ---- */

/* ---- Corner strength, eigenvalues and peaks ---- */

/* ---- FAST corners ---- */

#ifdef __cplusplus
}
#endif

#endif
