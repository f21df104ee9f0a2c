// The general separable filter: a row kernel and a column kernel of the caller's own.
//
// Each source row is filtered along itself into a ring of floats, from which the output rows are formed. The orders in
// which both passes add their products stand apart, in orders.h.

#include "qorcv/separable.h"

#include "filters/ring.h"
#include "filters/separable/orders.h"
#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/rounding.h"

#include <initializer_list>
#include <utility>

namespace qor::filters::separable {
namespace {

// Filters row y of the source along itself.
template<class S, int channels, class... Sums>
void filterRow(const WindowRows<S, channels>& rows, const std::tuple<Stretch<Sums>...>& sums, ptrdiff_t y, float* out)
{
    const RowOfSums run(rows, y, out);
    ptrdiff_t done = 0;
    // A stretch's end counts pixels and the run counts values, hence the factor. The old `done`
    // becomes the new start, so the stretches join without a gap. For 8u with three channels, five
    // taps and a width of 100, the ends 2, 90 and 100 give the values 0 to 6, 6 to 270 and 270 to
    // 300.
    auto runNext = [&](const auto& stretch) {
        const ptrdiff_t end = stretch.end * channels;
        run(std::exchange(done, end), end, stretch.sum);
    };
    // The fold over the comma goes from left to right, as it must: each call starts where the one
    // before it left `done`.
    std::apply([&](const auto&... stretches) { (runNext(stretches), ...); }, sums);
}

// Forms an output row from those in the window.
template<class D, int N>
void filterColumns(const Output& output, const ColumnKernel<D>& kernel, const float* const* window, D* out,
                   ptrdiff_t values)
{
    // Channels play no part here, because each value is summed only with those in its own column.
    // Integer taps come already divided, so no factor follows the sum.
    output.compute(out, 0, values, [sum = columnSum<D, N>(kernel), where = downColumns<N>(window)](auto at) {
        return sum(Samples{at, where});
    });
}

// With integer taps both passes divide: the ring holds row sums over the divisor, and the column
// taps are divided again. Kernels 1 2 1 in both directions with divisor 4 therefore have a total
// weight of 16 / 16. Between the passes the sums stay floats and are not rounded to D.
template<class S, class D, int channels>
void filter(const Image<const S>& src, const Image<D>& dst, const Border& border, const S* value, const Spec& spec,
            uint8_t* buffer)
{
    const ptrdiff_t kh = spec.kernelHeight, values = dst.values();
    Workspace memory(buffer);
    const float** const window = memory.take<const float*>(kh);
    // One slot for each row of a window and no spare: a new row replaces the oldest, which no
    // later output needs. The rows lie `values` elements apart, without padding.
    const Ring<float> ring{memory.take<float>(kh * values, 32), values, kh, window};
    // For 8u and 16s the kernels take room for float copies of the taps. In every case they also
    // keep pointers to the taps behind the caller's spec, which must stay in place until the last
    // row is written.
    const RowKernel<S> row(spec, memory);
    // S selects the row taps and D the column taps, while `run` compares the spec with S alone. So
    // S and D must agree in `wholeTaps`, as they do in the entries below; otherwise the column
    // pointer would be the null one.
    const ColumnKernel<D> column(spec, memory);

    // An even kernel reaches one pixel further to the right: four taps give 1 before and 2 after.
    const ptrdiff_t before = (row.count - 1) / 2, after = row.count - 1 - before;
    Ends rowEnds = border.columns, columnEnds = border.rows;
    rowEnds.low = std::min(rowEnds.low, before); // no window reaches further
    rowEnds.high = std::min(rowEnds.high, after);
    // `filterRows` asks for this when kh is even. The columns of the image get the same effect
    // from the clamped ends above, the rows from mirroring inside.
    columnEnds.mirrorInside = true;
    S* const patch = memory.take<S>(3 * (before + after) * channels);
    const WindowRows<S, channels> rows{src, rowEnds, value, before, after, patch};

    auto makeConstantRow = [&](float* out) {
        // Filtering a constant row gives the same pixel everywhere, so one product per channel is
        // enough. Like the other rows in the ring it is already divided: the value 100 with taps 1
        // 2 1 and divisor 4 gives 100 * 4 / 4 = 100. Float specs have divisor 1.
        const float sum = tapSum<S, channels>(row);
        float pixel[channels];
        for (int c = 0; c < channels; ++c) pixel[c] = value[c] * sum / float(spec.divisor);
        copyPixels<float>(out, nullptr, 0, dst.width, 0, channels, {Edge::constant}, pixel);
    };
    const Output output(dst);
    // The column length is settled once, as a pointer to a function that is called for each row.
    // The row length instead encloses the whole loop, since the type of `sums` depends on it. Thus
    // the loop is instantiated per row length, not per pair of lengths.
    const auto writeRow = withLength<3, 5, 7, 9>(kh, [](auto n) { return filterColumns<D, n>; });
    withLength<3, 5, 7, 9>(row.count, [&](auto n) {
        // The stretches depend on the width and the kernel but not on y, so one tuple serves all
        // rows.
        const auto sums = rowSums<S, channels, n>(row, dst.width);
        filterRows(
            ring, dst.height, (kh - 1) / 2, columnEnds,
            [&](ptrdiff_t y, float* out) {
                // `madeUp` is no row number, so the source must not be read for it.
                if (y == madeUp) makeConstantRow(out);
                else filterRow(rows, sums, y, out);
            },
            [&](ptrdiff_t y, const float* const* rows) { writeRow(output, column, rows, dst.row(y), values); });
    });
}

template<class S, class D, int channels>
QorResult run(const S* src, int64_t srcStep, D* dst, int64_t dstStep, QoriRegionSizeL roi, QoriBorderWord border,
              GivenPixel<S, channels> borderValue, const QoriFilterSeparableSpec* spec, uint8_t* buffer)
{
    if (!src || !dst || !buffer || !spec) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    // This test comes before the border is looked at, so a null here is refused whatever border is
    // asked for.
    const S* value = channelsOf(borderValue);
    if (!value) return qorResultNullPointer;
    const auto from = imageOf<channels>(src, srcStep, roi);
    const auto to = imageOf<channels>(dst, dstStep, roi);
    if (const QorResult fault = checkSteps(from, to)) return fault;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;
    const auto header = valueAt<Spec>(spec);
    // Sources of 8u and 16s need integer taps, those of 16u and 32f need floats.
    if (header.tapsKind != (wholeTaps<S> ? Spec::taps16s : Spec::taps32f)) return qorResultSpecMismatch;
    // The kind alone does not reveal a zeroed spec, as `taps16s` is 0 and would match 8u and 16s.
    // The divisor does: `init` refuses 0, and float specs are given 1.
    if (header.divisor == 0) return qorResultSpecMismatch; // a spec of zeros

    // The array stands outside the lambda because `value` may point to it while the filter runs.
    S copy[channels];
    value = copiedValue(value, border, copy);
    // Integers are clamped from below when they are converted.
    runWithDenormals([&] { filter<S, D, channels>(from, to, Border(border), value, header, buffer); },
                     std::is_integral_v<D> ? _MM_MASK_INVALID : 0);
    return qorResultOk;
}

template<class S, class D, int channels>
QorResult run32(const S* src, int32_t srcStep, D* dst, int32_t dstStep, QoriRegionSize roi, QoriBorderWord border,
                GivenPixel<S, channels> borderValue, const QoriFilterSeparableSpec* spec, uint8_t* buffer)
{
    return run<S, D, channels>(src, srcStep, dst, dstStep, {roi.width, roi.height}, border, borderValue, spec, buffer);
}

bool isOneOf(int32_t value, std::initializer_list<int32_t> choices)
{
    return std::find(choices.begin(), choices.end(), value) != choices.end();
}

// An empty kernel is reported before a null `size`. The 32-bit form below tests the pointer first,
// so with both faults the two answers differ. The buffer sizes follow the same pattern.
QorResult specSize(QoriRegionSize kernel, QorPixelType tapsType, int32_t channels, int32_t* size)
{
    if (isEmpty(kernel)) return qorResultBadSize;
    if (!size) return qorResultNullPointer;
    if (!isOneOf(tapsType, {qorPixel16s, qorPixel32f})) return qorResultDataTypeUnsupported;
    if (!isOneOf(channels, {1, 3, 4})) return qorResultChannelsUnsupported;
    const Bytes taps = Bytes(kernel.width) + kernel.height;
    // `init` stores the taps once, whatever the channels, so this is more than it fills. For 5 + 3
    // integer taps and one channel it is 4 * 8 + 127 = 159 bytes, of which the taps use 16 and the
    // header, with 64-bit pointers, 64.
    return answerSize(size, (tapsType == qorPixel16s ? 4 : 8) * taps * channels + 127);
}
QorResult specSize32(QoriRegionSize kernel, QorPixelType tapsType, int32_t channels, int32_t* size)
{
    return size ? specSize(kernel, tapsType, channels, size) : qorResultNullPointer;
}

template<class Int>
QorResult bufferSize(QoriRegionSizeL roi, QoriRegionSize kernel, QorPixelType dataType, QorPixelType tapsType,
                     int32_t channels, Int* size)
{
    if (isEmpty(roi) || isEmpty(kernel)) return qorResultBadSize;
    if (!size) return qorResultNullPointer;
    if (!isOneOf(dataType, {qorPixel8u, qorPixel16u, qorPixel16s, qorPixel32f})) return qorResultDataTypeUnsupported;
    if (!isOneOf(tapsType, {qorPixel16s, qorPixel32f})) return qorResultDataTypeUnsupported;
    if (!isOneOf(channels, {1, 3, 4})) return qorResultChannelsUnsupported;
    const Bytes kw = kernel.width, kh = kernel.height, tapBytes = tapsType == qorPixel16s ? 2 : 4;
    // 8 * kh is for the window pointers and 4 * channels * width * kh for the ring; the rest
    // serves the kernels and the patch. With kw = 1 the term (kw - 1) * kh vanishes, and with it
    // the room that grows with kh, which is why `ColumnKernel` then keeps at most 48 taps. A width
    // of 100, a 5 x 3 integer kernel and one channel give 1280 + 24 + 4 * (10 + 312) = 2592. The
    // height has no influence.
    return answerSize(size, 256 * kw + 8 * kh + 4 * channels * (tapBytes * kw + (roi.width + kw - 1) * kh));
}
QorResult bufferSize32(QoriRegionSize roi, QoriRegionSize kernel, QorPixelType dataType, QorPixelType tapsType,
                       int32_t channels, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    return bufferSize<int32_t>({roi.width, roi.height}, kernel, dataType, tapsType, channels, size);
}

// All checks precede the first write, so a refused call leaves the spec as it was. The data type
// is checked but not stored.
template<class Tap>
QorResult init(const Tap* row, const Tap* column, QoriRegionSize kernel, int32_t divisor, int32_t reserved,
               QorPixelType dataType, std::initializer_list<int32_t> dataTypes, int32_t channels,
               QoriFilterSeparableSpec* spec)
{
    if (!row || !column || !spec) return qorResultNullPointer;
    if (isEmpty(kernel)) return qorResultBadSize;
    if (!isOneOf(dataType, dataTypes)) return qorResultDataTypeUnsupported;
    if (!isOneOf(channels, {1, 3, 4})) return qorResultChannelsUnsupported;
    if (divisor == 0) return qorResultZeroDivisor;

    const ptrdiff_t kw = kernel.width, kh = kernel.height;
    Tap* const taps = Workspace(reinterpret_cast<char*>(spec) + sizeof(Spec)).take<Tap>(kw + kh, 32);
    // The inner copy returns the end of the row taps, which is where the column taps begin: at
    // taps + kw, as the header records below.
    std::copy_n(column, kh, std::copy_n(row, kw, taps));
    Spec header{};
    header.kernelWidth = kernel.width;
    header.kernelHeight = kernel.height;
    header.divisor = divisor;
    header.reserved = reserved;
    header.channels = channels;
    if constexpr (std::is_same_v<Tap, float>) {
        // These are addresses, not offsets: a spec copied elsewhere still refers to the taps at
        // the first place.
        header.tapsKind = Spec::taps32f;
        header.rowTaps32f = taps;
        header.columnTaps32f = taps + kw;
    } else {
        header.tapsKind = Spec::taps16s;
        header.rowTaps16s = taps;
        header.columnTaps16s = taps + kw;
    }
    // The header is built apart and copied as bytes, so `spec` itself need not be aligned for it.
    std::memcpy(spec, &header, sizeof header);
    return qorResultOk;
}
QorResult init16s(const int16_t* row, const int16_t* column, QoriRegionSize kernel, int32_t divisor, int32_t reserved,
                  QorPixelType dataType, int32_t channels, QoriFilterSeparableSpec* spec)
{
    return init(row, column, kernel, divisor, reserved, dataType, {qorPixel8u, qorPixel16s}, channels, spec);
}
QorResult init32f(const float* row, const float* column, QoriRegionSize kernel, QorPixelType dataType, int32_t channels,
                  QoriFilterSeparableSpec* spec)
{
    // Divisor 1 passes the zero test and makes every later division neutral.
    return init(row, column, kernel, 1, 0, dataType, {qorPixel8u, qorPixel16u, qorPixel32f}, channels, spec);
}

} // namespace

// The `_L` filters take 64-bit steps and sizes; the others widen theirs in `run32` and share all
// checks. The `init` functions have no such arguments, so both names lead to the same one.
ENTRY(qoriFilterSeparableGetSpecSize, specSize32)
ENTRY(qoriFilterSeparableGetSpecSize_L, specSize)
ENTRY(qoriFilterSeparableGetBufferSize, bufferSize32)
ENTRY(qoriFilterSeparableGetBufferSize_L, bufferSize<int64_t>)
ENTRY(qoriFilterSeparableInit_16s, init16s)
ENTRY(qoriFilterSeparableInit_16s_L, init16s)
ENTRY(qoriFilterSeparableInit_32f, init32f)
ENTRY(qoriFilterSeparableInit_32f_L, init32f)

ENTRY(qoriFilterSeparable_8u_C1R, run32<uint8_t, uint8_t, 1>)
ENTRY(qoriFilterSeparable_8u_C1R_L, run<uint8_t, uint8_t, 1>)
ENTRY(qoriFilterSeparable_8u_C3R, run32<uint8_t, uint8_t, 3>)
ENTRY(qoriFilterSeparable_8u_C3R_L, run<uint8_t, uint8_t, 3>)
ENTRY(qoriFilterSeparable_8u_C4R, run32<uint8_t, uint8_t, 4>)
ENTRY(qoriFilterSeparable_8u_C4R_L, run<uint8_t, uint8_t, 4>)
ENTRY(qoriFilterSeparable_8u16s_C1R, run32<uint8_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_8u16s_C1R_L, run<uint8_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_8u16s_C3R, run32<uint8_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_8u16s_C3R_L, run<uint8_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_8u16s_C4R, run32<uint8_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_8u16s_C4R_L, run<uint8_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_16s_C1R, run32<int16_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_16s_C1R_L, run<int16_t, int16_t, 1>)
ENTRY(qoriFilterSeparable_16s_C3R, run32<int16_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_16s_C3R_L, run<int16_t, int16_t, 3>)
ENTRY(qoriFilterSeparable_16s_C4R, run32<int16_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_16s_C4R_L, run<int16_t, int16_t, 4>)
ENTRY(qoriFilterSeparable_16u_C1R, run32<uint16_t, uint16_t, 1>)
ENTRY(qoriFilterSeparable_16u_C1R_L, run<uint16_t, uint16_t, 1>)
ENTRY(qoriFilterSeparable_16u_C3R, run32<uint16_t, uint16_t, 3>)
ENTRY(qoriFilterSeparable_16u_C3R_L, run<uint16_t, uint16_t, 3>)
ENTRY(qoriFilterSeparable_16u_C4R, run32<uint16_t, uint16_t, 4>)
ENTRY(qoriFilterSeparable_16u_C4R_L, run<uint16_t, uint16_t, 4>)
ENTRY(qoriFilterSeparable_32f_C1R, run32<float, float, 1>)
ENTRY(qoriFilterSeparable_32f_C1R_L, run<float, float, 1>)
ENTRY(qoriFilterSeparable_32f_C3R, run32<float, float, 3>)
ENTRY(qoriFilterSeparable_32f_C3R_L, run<float, float, 3>)
ENTRY(qoriFilterSeparable_32f_C4R, run32<float, float, 4>)
ENTRY(qoriFilterSeparable_32f_C4R_L, run<float, float, 4>)

} // namespace qor::filters::separable
