// Members that fill a rectangle. The rows under it are joined where they lie, into one padded row; only that one gets
// margins, for the border rule commutes with the joining; then it is widened.
#pragma once

#include "morphology/line.h"
#include "morphology/source.h"

namespace qor::morphology {

// The best of `height` rows, for one first row after the other. A high window costs three passes, whatever its height:
// the outputs go in blocks of that many, and each joins the lower part of its block's first window, prepared from the
// bottom up, with the running best of the rows that have entered since.
template<class Best, class T = typename Best::Value>
class SlidingRows
{
public:
    SlidingRows(const RowsOf<T>& rows, ptrdiff_t n, ptrdiff_t height, Workspace& work)
        : rows(rows), n(n), height(height), kept(work.take<T>(height > lowWindow ? (height - 1) * n : 0))
    {
    }

    void next(ptrdiff_t first, T* out)
    {
        if (height <= lowWindow) {
            Line<PixelPass<Best>> line(out, n);
            for (ptrdiff_t i = 0; i < height; ++i) line.add(rows(first + i));
            return line.writeTo(out);
        }

        const T* const newest = rows(first + height - 1);
        if (inBlock == 0) {
            lastOfFirstWindow = newest;
            for (ptrdiff_t i = height - 2; i > 0; --i) join(kept + i * n, rows(first + i), lowerPart(i + 1));
            join(out, rows(first), lowerPart(1));
        } else {
            entered = inBlock == 1 ? newest : join(kept, entered, newest);
            join(out, lowerPart(inBlock), entered);
        }
        if (++inBlock == height) inBlock = 0;
    }

private:
    // So many rows are joined in one pass. Floats keep to it for longer, where a NaN would tell another order.
    static constexpr ptrdiff_t lowWindow = std::is_floating_point_v<T> ? 7 : 4;

    // The best of the block's first window from its row i down.
    const T* lowerPart(ptrdiff_t i) const { return i == height - 1 ? lastOfFirstWindow : kept + i * n; }

    const T* join(T* out, const T* a, const T* b) const
    {
        combineRows(out, 0, n, [=](auto at) { return Best::of(at(a), at(b)); });
        return out;
    }

    const RowsOf<T>& rows;
    const ptrdiff_t n, height;
    T* const kept; // the running best, then the lower parts
    const T *lastOfFirstWindow = nullptr, *entered = nullptr;
    ptrdiff_t inBlock = 0;
};

// Floats are held to the neutral value, except under a single cell, which copies, and under sides of 3 and 5.
constexpr Neutral neutralUnder(const QoriRegion& box)
{
    auto isShort = [](int32_t side) { return side == 3 || side == 5; };
    const bool copies = box.width == 1 && box.height == 1;
    return copies || (isShort(box.width) && isShort(box.height)) ? Neutral::nowhere : Neutral::last;
}

// Calls write(y, count, line, stride) for lines of `count` rows of results. The box lies relative to the output pixel.
// Takes one padded row more than the box is high.
template<class Best, class T, class Write>
void forEachLineOfBox(const Source<T>& source, const QoriRegion& box, Workspace work, Write write)
{
    const ptrdiff_t channels = source.image.channels, stride = source.paddedValues();
    const ptrdiff_t together = rowsTogether<T>(stride);
    T shortRows[sharedLine<T>], theirResults[sharedLine<T>];
    T* const padded = together > 1 ? shortRows : work.take<T>(stride, 32);
    T* const room = together > 1 ? theirResults : padded;
    const bool keepsMargins = room != padded && source.hasSameMargins();
    if (keepsMargins)
        for (ptrdiff_t i = 0; i < together; ++i) source.makeMargins(padded + i * stride);
    const RowsOf<T> rows(source, box.y, box.height, work);
    SlidingRows<Best> window(rows, source.storedValues(), box.height, work);

    for (ptrdiff_t y = 0, count; y < source.image.height; y += count) {
        count = std::min(together, source.image.height - y);
        for (ptrdiff_t i = 0; i < count; ++i) {
            window.next(y + i + box.y, padded + i * stride + source.storedFrom());
            if (!keepsMargins) source.makeMargins(padded + i * stride);
        }
        Line<PixelPass<Best>> line(room, (count - 1) * stride + (source.image.width + box.width - 1) * channels);
        line.add(padded + (source.before + box.x) * channels);
        line.widen(box.width, channels);
        line.pass.neutral = neutralUnder(box);
        write(y, count, line, stride);
    }
}

template<class Best, class T>
void filterBox(const Source<T>& source, const Image<T>& dst, const QoriRegion& box, Workspace work)
{
    forEachLineOfBox<Best>(source, box, work, [&](ptrdiff_t y, ptrdiff_t count, auto& line, ptrdiff_t stride) {
        writeRows(line, dst, y, count, stride);
    });
}

} // namespace qor::morphology
