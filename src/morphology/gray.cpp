// Gray-scale dilation and erosion: the best sum of a pixel and the element's value above it. A stretch of outputs stays
// in registers while all values pass by. Rows beyond the image are its edge rows; where a stretch leaves a row, the
// pixels are copied to the stack with their ends filled.

#include "frame/arithmetic.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"
#include "morphology/line.h"
#include "morphology/source.h"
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

// The sums of float pixels and the value of a cell.
struct FloatSums
{
    const uint8_t* values;

    FloatSums(const uint8_t* values, ptrdiff_t) : values(values) {}
    auto with(ptrdiff_t cell) const
    {
        return [value = valueAt<float>(values + cell * valueBytes)](Floats pixels) { return pixels + value; };
    }
    Floats result(Floats best) const { return best; }
};

// Sums of bytes stay bytes: the best of all values is added last, and until then a pixel only loses what its value
// falls short of that one. Where this saturates, the pixel under the best value wins anyway.
template<class Best>
struct ByteSums
{
    using V = Register<uint8_t>;
    const uint8_t* values;
    int64_t bestValue;

    ByteSums(const uint8_t* values, ptrdiff_t cells) : values(values), bestValue(valueOf(0))
    {
        for (ptrdiff_t cell = 1; cell < cells; ++cell) bestValue = Best::of(bestValue, valueOf(cell));
    }
    auto with(ptrdiff_t cell) const
    {
        return [loss = amountOf(bestValue - valueOf(cell))](V pixels) {
            return Best::neutral == 0 ? saturatedDifference(pixels, loss) : saturatedSum(pixels, loss);
        };
    }
    V result(V best) const
    {
        return bestValue < 0 ? saturatedDifference(best, amountOf(bestValue)) : saturatedSum(best, amountOf(bestValue));
    }

private:
    int64_t valueOf(ptrdiff_t cell) const { return valueAt<int32_t>(values + cell * valueBytes); }
    static V amountOf(int64_t value) { return filled(saturated<uint8_t>(magnitude(value))); }
};

// So many registers of outputs from (x, y) on, or as many outputs as the row has. Inside the row no call comes between
// the sums, so that they never leave their registers.
template<class Best, int registers, bool mayLeaveRow, class T>
[[gnu::flatten, gnu::noinline]] void filterStretch(const Image<const T>& src, const GrayHead& element, const auto& sums,
                                                   ptrdiff_t x, ptrdiff_t y, T* out)
{
    constexpr ptrdiff_t lanes = perRegister<T>, stretch = registers * lanes, columnsAtOnce = 64;
    Register<T> best[registers];
#pragma GCC unroll 8 // else they are cleared as memory
    for (Register<T>& each : best) each = filled(Best::neutral);

    for (ptrdiff_t j = 0; j < element.size.height; ++j) {
        const T* const row = src.row(std::clamp<ptrdiff_t>(y + j - element.anchor.y, 0, src.height - 1));
        for (ptrdiff_t i = 0; i < element.size.width; i += columnsAtOnce) {
            const ptrdiff_t columns = std::min(columnsAtOnce, element.size.width - i);
            const ptrdiff_t from = x + i - element.anchor.x, to = from + stretch + columns - 1;
            T patch[stretch + columnsAtOnce];
            const bool leavesRow = mayLeaveRow && (from < 0 || to > src.width);
            if (leavesRow) continueRow(patch, row, from, to, src.width, {Edge::replicate}, nullptr, sizeof(T));

            const T* const pixels = leavesRow ? patch : row + from;
            for (ptrdiff_t k = 0; k < columns; ++k) {
                const auto sum = sums.with(j * element.size.width + i + k);
                for (int r = 0; r < registers; ++r) // in this order a NaN is passed over
                    best[r] = Best::of(sum(load(pixels + k + r * lanes)), best[r]);
            }
        }
    }

    if (registers == 1 && src.width < lanes) return storeFirst(out, sums.result(best[0]), src.width);
    for (int r = 0; r < registers; ++r) store(out + x + r * lanes, sums.result(best[r]));
}

template<class Best, int registers, class T>
void filterGray(const Image<const T>& src, const Image<T>& dst, const GrayHead& element, const auto& sums)
{
    constexpr ptrdiff_t stretch = registers * perRegister<T>;
    if constexpr (registers > 1)
        if (src.width < stretch) return filterGray<Best, 1>(src, dst, element, sums);
    const ptrdiff_t last = std::max<ptrdiff_t>(src.width - stretch, 0);
    for (ptrdiff_t y = 0; y < src.height; ++y)
        for (ptrdiff_t x = 0; x < src.width; x += stretch) {
            const ptrdiff_t from = x - element.anchor.x, to = from + stretch + element.size.width - 1;
            const bool leavesRow = from < 0 || to > src.width;
            if (leavesRow) filterStretch<Best, registers, true>(src, element, sums, std::min(x, last), y, dst.row(y));
            else filterStretch<Best, registers, false>(src, element, sums, x, y, dst.row(y));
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
    const Sums sums((const uint8_t*)state + headBytes, ptrdiff_t(element.size.width) * element.size.height);
    // Lanes behind a narrow row add values to its last pixel that no output adds to it.
    runQuietly([&] { filterGray<Best, 8>(from, to, element, sums); });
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
