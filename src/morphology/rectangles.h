// The largest or smallest value in a rectangle, without a spec. No exported function uses these.
#pragma once

#include "frame/arithmetic.h"
#include "frame/checks.h"
#include "morphology/boxes.h"
#include "morphology/sizes.h"

namespace qor::morphology {

inline QorResult rectangleBufferSize(QoriRegionSize roi, QoriRegionSize mask, QorPixelType type, int32_t channels,
                                     int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (isEmpty(mask)) return qorResultMaskSizeUnsupported;
    if (channels != 1 && channels != 3 && channels != 4) return qorResultChannelCountUnsupported;
    const int valueBytes = valueBytesOf(type);
    if (!valueBytes) return qorResultDataTypeUnsupported;
    return answerSize(size, rectangleBufferBytes(roi.width, roi.height, mask.width, mask.height, valueBytes, channels));
}

enum class Alpha { filtered, kept }; // the fourth channel

// All pixels under the mask are in memory. An even side reaches one pixel further behind than before.
template<class Best, class T>
void bestInRectangle(const Image<const T>& src, const Image<T>& dst, QoriRegionSize mask, uint8_t* buffer,
                     Alpha alpha = Alpha::filtered)
{
    const int32_t left = (mask.width - 1) / 2, right = mask.width / 2, top = (mask.height - 1) / 2;
    const Source<T> source{src,  {Edge::replicate, top, mask.height / 2}, {Edge::replicate, left, right}, nullptr, left,
                           right};
    const QoriRegion box{-left, -top, mask.width, mask.height};
    if (alpha == Alpha::filtered) return filterBox<Best>(source, dst, box, Workspace(buffer));
    forEachLineOfBox<Best>(source, box, Workspace(buffer),
                           [&](ptrdiff_t y, ptrdiff_t count, auto& line, ptrdiff_t stride) {
                               const T* const rows = line.settle();
                               for (ptrdiff_t i = 0; i < count; ++i)
                                   copyThreeOfFour(rows + i * stride, dst.row(y + i), dst.width);
                           });
}

// out[x] is the best of those values from x - anchor to x - anchor + window - 1 that lie in the row. Repeating the ends
// changes none of these; the room takes width + window - 1 values.
template<class Best, class T>
void bestInWindow(const T* row, T* out, ptrdiff_t width, ptrdiff_t window, ptrdiff_t anchor, T* room)
{
    continueRow(room, row, -anchor, width + window - 1 - anchor, width, {Edge::replicate}, nullptr, sizeof(T));
    Line<PixelPass<Best>> line(room, width + window - 1);
    line.add(room);
    line.widen(window, 1);
    line.writeTo(out);
}

} // namespace qor::morphology
