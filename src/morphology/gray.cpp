// Gray-scale dilation and erosion: the best sum of a pixel and the element's value above it. A stretch of outputs stays
// in registers while the values pass by. The image goes tile by tile, so narrow that a row of one is a stretch at most.
// Where the element leaves the image, the pixels under it are copied to the stack with their margins, row behind row:
// then short rows share a stretch.

#include "border/border.h"
#include "frame/arithmetic.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "morphology/line.h"
#include "qorcv/morphology.h"

namespace qor::morphology {
namespace {

// The state: this head, and the values from byte 32 on. It has no room to be aligned, so both are read by `valueAt`.
struct GrayHead
{
    QoriRegionSize size;
    QoriPos anchor;
    QoriRegionSize largestRoi;
};
constexpr ptrdiff_t headBytes = 32, valueBytes = 4;

template<class Value>
struct ElementValues
{
    const uint8_t* first;
    QoriRegionSize size;

    Value at(ptrdiff_t column, ptrdiff_t row) const
    {
        return valueAt<Value>(first + (row * size.width + column) * valueBytes);
    }
};

// The sums of float pixels and the value of a cell.
struct FloatSums
{
    const ElementValues<float> values;

    auto with(ptrdiff_t column, ptrdiff_t row) const
    {
        return [value = values.at(column, row)](Floats pixels) { return pixels + value; };
    }
    Floats result(Floats best) const { return best; }
};

// Sums of bytes stay bytes: the best of all values is added last, and until then a pixel only loses what its value
// falls short of that one. Where this saturates, the pixel under the best value wins anyway.
template<class Best>
struct ByteSums
{
    using V = Register<uint8_t>;
    const ElementValues<int32_t> values;
    int64_t bestValue;

    ByteSums(const ElementValues<int32_t>& values) : values(values), bestValue(values.at(0, 0))
    {
        for (ptrdiff_t y = 0; y < values.size.height; ++y)
            for (ptrdiff_t x = 0; x < values.size.width; ++x) bestValue = Best::of(bestValue, int64_t(values.at(x, y)));
    }
    auto with(ptrdiff_t column, ptrdiff_t row) const
    {
        return [loss = amountOf(bestValue - values.at(column, row))](V pixels) {
            return Best::neutral == 0 ? saturatedDifference(pixels, loss) : saturatedSum(pixels, loss);
        };
    }
    V result(V best) const
    {
        return bestValue < 0 ? saturatedDifference(best, amountOf(bestValue)) : saturatedSum(best, amountOf(bestValue));
    }

private:
    static V amountOf(int64_t value) { return filled(saturated<uint8_t>(magnitude(value))); }
};

constexpr int registers = 8;
template<class T>
constexpr ptrdiff_t stretch = registers* perRegister<T>;

// Joins the sums under some cells of the element to the best ones of a stretch so far. `pixels` lie under the first
// cell, those under the next row of cells `step` further on.
template<class Best, class T>
void joinSums(T* best, const T* pixels, ptrdiff_t step, const QoriRegion& cells, const auto& sums)
{
    constexpr int lanes = perRegister<T>;
    const bool isFirst = cells.x + cells.y == 0;
    Register<T> joined[registers];
    for (int r = 0; r < registers; ++r) joined[r] = isFirst ? filled(Best::neutral) : load(best + r * lanes);
    for (ptrdiff_t j = 0; j < cells.height; ++j, pixels += step)
        for (ptrdiff_t i = 0; i < cells.width; ++i) {
            const auto sum = sums.with(cells.x + i, cells.y + j);
            for (int r = 0; r < registers; ++r) // in this order a NaN is passed over
                joined[r] = Best::of(sum(load(pixels + i + r * lanes)), joined[r]);
        }
    for (int r = 0; r < registers; ++r) store(best + r * lanes, joined[r]);
    // The stretch below reads one more row: waiting for it would cost floats up to 8 %.
    for (ptrdiff_t x = 0; x <= stretch<T>; x += 64 / sizeof(T)) prefetch(pixels + x);
}

// Without `flatten`, small elements take up to a third longer.
template<class Best, class T>
[[gnu::flatten]] void filterGray(const Image<const T>& src, const Image<T>& dst, const GrayHead& element,
                                 const auto& sums)
{
    constexpr ptrdiff_t room = (16 << 10) / sizeof(T);
    T copy[room + stretch<T>], best[room + stretch<T>];

    // Floats can tell the order of the cells. They go some whole rows at a time or, if these are long, in pieces of
    // one.
    const auto [columns, rows] = element.size;
    const int32_t mostColumns = std::min(columns, 128), mostRows = mostColumns < columns ? 1 : std::min(rows, 16);

    const ptrdiff_t width = std::min(src.width, stretch<T>), pitch = width + mostColumns - 1;
    const ptrdiff_t height = room / pitch - mostRows + 1;
    auto nextStretch = [](ptrdiff_t step) { return std::max(step, stretch<T>); };

    for (ptrdiff_t y = 0; y < src.height; y += height)
        for (ptrdiff_t column = 0; column < src.width; column += width) {
            const ptrdiff_t x = std::min(column, src.width - width), count = std::min(height, src.height - y);
            for (int32_t j = 0; j < rows; j += mostRows)
                for (int32_t i = 0; i < columns; i += mostColumns) {
                    const QoriRegion cells{i, j, std::min(mostColumns, columns - i), std::min(mostRows, rows - j)};
                    const ptrdiff_t left = x + i - element.anchor.x, right = left + pitch;
                    const ptrdiff_t top = y + j - element.anchor.y, bottom = top + count + cells.height - 1;
                    const bool isInside =
                        width == stretch<T> && left >= 0 && right <= src.width && top >= 0 && bottom <= src.height;
                    for (ptrdiff_t k = top; !isInside && k < bottom; ++k)
                        copyPixels<T>(copy + (k - top) * pitch, src.row(std::clamp<ptrdiff_t>(k, 0, src.height - 1)),
                                      left, right, src.width, 1, {Edge::replicate}, nullptr);

                    const T* const pixels = isInside ? src.row(top) + left : copy;
                    const ptrdiff_t step = isInside ? src.step / ptrdiff_t(sizeof(T)) : pitch;
                    for (ptrdiff_t k = 0; k * nextStretch(pitch) < (count - 1) * pitch + width; ++k)
                        joinSums<Best>(best + k * nextStretch(pitch), pixels + k * nextStretch(step), step, cells,
                                       sums);
                }
            for (ptrdiff_t k = 0; k < count; ++k)
                combineRows(dst.row(y + k) + x, 0, width, [&](auto at) { return sums.result(at(best + k * pitch)); });
        }
}

template<class Best, class T = typename Best::Value>
QorResult gray(const T* src, int32_t srcStep, T* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
               const QoriGrayMorphState* state)
{
    const Image<const T> from = imageOf(src, srcStep, roi);
    const Image<T> to = imageOf(dst, dstStep, roi);
    if (!state) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, to)) return fault;
    if (border != qoriEdgeReplicate) return qorResultBadArgument;
    const auto element = valueAt<GrayHead>(state);
    if (roi.width > element.largestRoi.width || roi.height > element.largestRoi.height) return qorResultBadSize;
    if (src == dst) return qorResultInPlaceUnsupported;

    using Sums = std::conditional_t<std::is_same_v<T, float>, FloatSums, ByteSums<Best>>;
    const Sums sums{{(const uint8_t*)state + headBytes, element.size}};
    // Between the rows of a tile, values are added to pixels that no output adds them to.
    runQuietly([&] { filterGray<Best>(from, to, element, sums); });
    return qorResultOk;
}

template<class Value>
QorResult stateSize(QoriRegionSize roi, const Value* values, QoriRegionSize size, int32_t* stateSize)
{
    if (!values || !stateSize) return qorResultNullPointer;
    if (isEmpty(roi) || isEmpty(size)) return qorResultBadSize;
    return answerSize(stateSize, headBytes + Bytes(size.width) * size.height * valueBytes);
}

template<class Value>
QorResult initialise(QoriGrayMorphState* state, QoriRegionSize roi, const Value* values, QoriRegionSize size,
                     QoriPos anchor)
{
    if (!values || !state) return qorResultNullPointer;
    if (isEmpty(roi) || isEmpty(size)) return qorResultBadSize;
    if (anchor.x < 0 || anchor.x >= size.width || anchor.y < 0 || anchor.y >= size.height)
        return qorResultAnchorOutside;

    const GrayHead head{size, anchor, roi};
    std::memcpy(state, &head, sizeof head);
    std::memcpy((uint8_t*)state + headBytes, values, valueBytes * size.width * size.height);
    return qorResultOk;
}

} // namespace

ENTRY(qoriMorphGrayGetSize_8u_C1R, stateSize<int32_t>)
ENTRY(qoriMorphGrayGetSize_32f_C1R, stateSize<float>)
ENTRY(qoriMorphGrayInit_8u_C1R, initialise<int32_t>)
ENTRY(qoriMorphGrayInit_32f_C1R, initialise<float>)
ENTRY(qoriGrayDilateBorder_8u_C1R, gray<Maximum<uint8_t>>)
ENTRY(qoriGrayDilateBorder_32f_C1R, gray<Maximum<float>>)
ENTRY(qoriGrayErodeBorder_8u_C1R, gray<Minimum<uint8_t>>)
ENTRY(qoriGrayErodeBorder_32f_C1R, gray<Minimum<float>>)

} // namespace qor::morphology
