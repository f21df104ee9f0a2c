// The checks that most functions begin with. One whose checks come in another order lists them line by line.
#pragma once

#include "frame/image.h"

namespace qor {

// For a size, or an image.
template<class Size>
constexpr bool isEmpty(const Size& size)
{
    return size.width < 1 || size.height < 1;
}

// The side of the window that a mask code names, or 0.
constexpr int sizeOfMask(QoriMaskCode mask) { return mask == qoriMask3x3 ? 3 : mask == qoriMask5x5 ? 5 : 0; }

// Whether a norm just tells 4 neighbours from 8.
constexpr bool countsNeighbours(QoriNormCode norm) { return norm == qoriNormL1 || norm == qoriNormInf; }

// First the steps of all images against their rows, then against their elements.
template<class... T>
QorResult checkSteps(const Image<T>&... images)
{
    if (((images.step < rowBytes<T>(images.width, images.channels)) || ...)) return qorResultStepTooSmall;
    if (((images.step % ptrdiff_t(sizeof(T)) != 0) || ...)) return qorResultStepMisaligned;
    return qorResultOk;
}

// Null pointers, sizes, steps. The caller tests its other pointers before. A call would have the images in memory: with
// one, a norm of 64x48 pixels takes two fifths longer.
template<class... T>
[[gnu::always_inline]] inline QorResult checkImages(const Image<T>&... images)
{
    if ((!images.first || ...)) return qorResultNullPointer;
    if ((isEmpty(images) || ...)) return qorResultBadSize;
    return checkSteps(images...);
}

// The whole of a size query that knows nothing but the region.
inline QorResult answerBufferSize(QoriRegionSize roi, int32_t* size, Bytes bytes)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    return answerSize(size, bytes);
}

} // namespace qor
