/* qorCV: image processing and computer vision for x86-64 with AVX2 and FMA. This page holds for every function; the
   header of each family tells the rest.

   IMAGES lie in the caller's memory, and are named by three things:
     a pointer    to the first (top left) pixel of the region to work on, which may lie inside a larger image
     a step       from one row to the next, in BYTES, whatever the pixels are: 4 * width for packed floats.
                  It is a multiple of the element's size, and no shorter than a row unless a family allows that
     a region     `roi`: the width and height in pixels
   The channels of a pixel lie side by side. x runs to the right, y down. Source and destination must not overlap unless
   a family allows it. Pixels need no alignment beyond that of their type. With a step that is a multiple of 2048
   bytes, functions with tall windows can take up to twice as long; 64 bytes more a row cure that.

   NAMES read qori<Operation>_<types>_<layout>:
     8u 8s 16u 16s 32s 32f 64f   bits of an element; unsigned, signed or float. 1u: eight pixels a byte
     8u16s                       from the first type to the second
     C1 C3 C4                    channels. C3C1: from three to one. C3C: one of three, the "channel of interest"
     M                           with a mask of one byte a pixel, which selects those where it is not 0
     I                           in place
     R                           on a region, with steps
     Sfs                         integer results are multiplied by 2 to the power -scaleFactor
     _L                          sizes and steps have 64 bits

   MEMORY is never allocated by the library. What a function needs besides its images comes in three steps:
     1. A size query (...GetSize, ...GetBufferSize) tells the bytes of a spec or state, and of a work buffer.
     2. You allocate them, at any address (but for a pyramid's descriptor): malloc will do. An initialiser (...Init)
        builds the spec or state there. It must stay where it is, neither moved nor copied, until you free the memory.
     3. The function runs as often as you like. A work buffer keeps nothing from one call to the next.

   THREADS may call any functions at once. They may share sources and specs, and fill separate regions of one
   destination (of 1-bit images: separate bytes), but share no work buffer and no state that a run writes: that of the
   background model, the tracker, a pyramid's layer or inpainting. A call takes up to 64 KiB of its thread's stack.

   BORDERS: a filter's window reaches beyond its region, and a QoriBorderWord tells what it finds there. That is one
   border type, such as qoriEdgeReplicate, OR-ed with the sides on which the real pixels are in memory, as far as the
   window reaches: qoriEdgeReplicate | qoriEdgeMemTop. They are read without a check: so tiles along the edges of a
   picture must be at least as thick as that reach (one pixel thicker with qoriEdgeMirror), and no tile may be filtered
   in place. Only qoriEdgeMemAll needs no type beside it. Other words give qorResultBorderUnsupported. The border value
   counts for qoriEdgeConstant alone.

   STATUSES: 0 is success. Above 0 is a warning, and the results are there, but for a size after qorResultSizeOverflow
   and for a region that lies wholly outside its image. Below 0 is an error, and as a rule nothing was written. Every
   function may give
     qorResultNullPointer      a pointer that it needs is null
     qorResultBadSize          a width, height, length or count is below 1
     qorResultStepTooSmall     a step is shorter than its row
     qorResultStepMisaligned   a step is no multiple of the element's size
     qorResultSizeOver32Bit    a size does not fit the integer that is to hold it
   The families name their others; qorcv/types.h has the numbers. */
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
