#ifndef QORCV_H
#define QORCV_H

#include "qorcv/types.h"

#include "qorcv/derivative.h"
#include "qorcv/detect.h"
#include "qorcv/distance.h"
#include "qorcv/features.h"
#include "qorcv/fixed.h"
#include "qorcv/gaussian.h"
#include "qorcv/morphology.h"
#include "qorcv/motion.h"
#include "qorcv/pipeline.h"
#include "qorcv/pyramid.h"
#include "qorcv/segmentation.h"
#include "qorcv/separable.h"
#include "qorcv/stats.h"

#ifdef __cplusplus
extern "C" {
#endif

/* The version of the library, the same record at every call. */
const QorVersionRecord* qorcvGetLibVersion(void);

#ifdef __cplusplus
}
#endif

#endif
