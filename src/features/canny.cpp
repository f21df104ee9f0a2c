// Canny's edge detector. It takes rows of derivatives, the caller's or those of an image, thins them to two planes of
// bits and lets one plane grow into the other. Only then is the destination written: it may be the source.

#include "features/thinning.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include "qorcv/features.h"

namespace qor::features {
namespace {

using namespace filters::derivative;

template<class Magnitude>
using Limits = typename Thinning<Magnitude>::Limits;

template<class Magnitude>
Limits<Magnitude> above(float low, float high)
{
    return {Magnitude::limit(low), Magnitude::limit(high)};
}

// feed(thinning, memory) adds all rows, and takes `feedBytes` of the memory for that.
//
// The buffer holds the planes, and behind them first the rows and later the stack, which takes 4 of its 5 bytes a
// pixel. Even for an image one pixel high it has enough for each column of the rows, but not for the padding of narrow
// ones: these lie in a local array.
template<class Magnitude, class Feed>
void detect(const Image<uint8_t>& dst, Limits<Magnitude> limits, uint8_t* buffer, Bytes feedBytes, const Feed& feed)
{
    Workspace memory(buffer);
    const EdgePlanes planes(dst.width, dst.height, memory);

    uint8_t forNarrowRows[48 * 1024];
    const bool narrow = Thinning<Magnitude>::bytes(dst.width) + feedBytes <= Bytes(sizeof forNarrowRows);
    Workspace rows = narrow ? Workspace(forNarrowRows) : memory;
    Thinning<Magnitude> thinning(dst.width, dst.height, limits, planes, rows);
    feed(thinning, rows);

    planes.grow(memory.take<int32_t>(dst.width * dst.height));
    planes.write(dst);
}

template<class Magnitude, class T>
void edgesOfDerivatives(const Image<const T>& dx, const Image<const T>& dy, const Image<uint8_t>& dst,
                        Limits<Magnitude> limits, uint8_t* buffer)
{
    detect<Magnitude>(dst, limits, buffer, 0, [&](Thinning<Magnitude>& thinning, Workspace&) {
        for (ptrdiff_t y = 0; y < dst.height; ++y) thinning.add(y, dx.row(y), dy.row(y));
    });
}

template<class Magnitude>
void edgesOfImage(const Strip<uint8_t>& src, QoriDerivKernel kernel, int size, const Image<uint8_t>& dst, float low,
                  float high, uint8_t* buffer)
{
    const ptrdiff_t pitch = derivedPitch(dst.width), twoGradients = 4 * pitch; // dx and dy of the last two rows
    const Bytes ringBytes = derivedRowsBytes<uint8_t>(dst.width, size, 2);
    auto feed = [&](Thinning<Magnitude>& thinning, Workspace& memory) {
        int16_t* rows = memory.take<int16_t>(twoGradients); // aligned like the magnitudes before them
        gradientRows(kernel, size, src, memory.take<uint8_t>(ptrdiff_t(ringBytes)), [&](ptrdiff_t y, auto dx, auto dy) {
            int16_t* row = rows + y % 2 * 2 * pitch;
            dx.copyTo(row, pitch);
            dy.copyTo(row + pitch, pitch);
            thinning.add(y, row, row + pitch);
        });
    };
    detect<Magnitude>(dst, above<Magnitude>(low, high), buffer, twoGradients * sizeof(int16_t) + ringBytes, feed);
}

// ---- Sizes and checks

constexpr bool exceeds32Bits(auto... values) { return ((values > INT32_MAX) || ...); }
constexpr Bytes framedArea(auto roi) { return (Bytes(roi.width) + 2) * (Bytes(roi.height) + 2); }
constexpr bool areThresholds(float low, float high) { return low >= 0 && low <= high; }
constexpr bool isNorm(QoriNormFlag norm) { return norm == qoriNormFlagL1 || norm == qoriNormFlagL2; }

template<class Size, class Int>
QorResult bufferSize(Size roi, Int* size)
{
    if (!size) return qorResultNullPointer;
    if (exceeds32Bits(roi.width, roi.height)) return qorResultSizeOver32Bit;
    if (isEmpty(roi)) return qorResultBadSize;
    const int perPixel = std::max(roi.width, roi.height) < 65533 ? 5 : 9;
    return answerSize(size, perPixel * framedArea(roi) + 16 * Bytes(roi.width) + 160);
}

QorResult borderedBufferSize(QoriRegionSize roi, int32_t, QoriMaskCode mask, int32_t, int32_t* size)
{
    const int K = sizeOfMask(mask);
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (!K) return qorResultMaskSizeUnsupported;
    const Bytes width = Bytes(roi.width) + K - 1, area = width * (Bytes(roi.height) + K - 1);
    const int planes = std::min(roi.width, roi.height) < K ? 2 : 1;
    return answerSize(size, planes * roundedUp(area, 32) + roundedUp(16 * width, 32) + roundedUp(4 * area, 32) + 64);
}

// With the L2 norm, squares are compared. `keepLow` keeps float magnitudes that equal the low threshold.
template<class T, bool keepLow = false>
QorResult canny(const T* srcDx, int64_t dxStep, const T* srcDy, int64_t dyStep, uint8_t* dst, int64_t dstStep,
                QoriRegionSizeL roi, float low, float high, QoriNormFlag norm, uint8_t* buffer)
{
    const auto dx = imageOf(srcDx, dxStep, roi), dy = imageOf(srcDy, dyStep, roi);
    const auto to = imageOf(dst, dstStep, roi);
    if (!srcDx || !srcDy || !dst || !buffer) return qorResultNullPointer;
    if (exceeds32Bits(roi.width, roi.height, dxStep, dyStep, dstStep)) return qorResultSizeOver32Bit;
    if (isEmpty(roi)) return qorResultBadSize;
    if (const QorResult fault = checkSteps(dx, dy, to)) return fault;
    if (!areThresholds(low, high)) return qorResultBadArgument;
    if (!isNorm(norm)) return qorResultNormUnsupported;
    if (exceeds32Bits(framedArea(roi))) return qorResultSizeOver32Bit;

    using Sum = std::conditional_t<std::is_same_v<T, float>, SumOf32f, SumOf16s>;
    using Square = std::conditional_t<std::is_same_v<T, float>, SquareOf32f, SquareOf16s>;
    if (norm == qoriNormFlagL2) {
        edgesOfDerivatives<Square>(dx, dy, to, above<Square>(low * low, high * high), buffer);
    } else {
        Limits<Sum> limits = above<Sum>(low, high);
        if (keepLow) --limits.low;
        edgesOfDerivatives<Sum>(dx, dy, to, limits, buffer);
    }
    return qorResultOk;
}

template<class T>
QorResult classicCanny(const T* dx, int32_t dxStep, const T* dy, int32_t dyStep, uint8_t* dst, int32_t dstStep,
                       QoriRegionSize roi, float low, float high, uint8_t* buffer)
{
    return canny<T, std::is_same_v<T, float>>(dx, dxStep, dy, dyStep, dst, dstStep, {roi.width, roi.height}, low, high,
                                              qoriNormFlagL1, buffer);
}

QorResult borderedCanny(const uint8_t* src, int32_t srcStep, uint8_t* dst, int32_t dstStep, QoriRegionSize roi,
                        QoriDerivKernel kernel, QoriMaskCode mask, QoriBorderWord border, uint8_t borderValue,
                        float low, float high, QoriNormFlag norm, uint8_t* buffer)
{
    const int size = sizeOfMask(mask);
    if (!size || (kernel == qoriDerivScharr && size != 3)) return qorResultMaskSizeUnsupported;
    if (!src || !dst || !buffer) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (kernel != qoriDerivSobel && kernel != qoriDerivScharr) return qorResultBadArgument;
    if (!isNorm(norm) || !areThresholds(low, high)) return qorResultBadArgument;
    if (!Border::accepts(border) || Border(border).rows.edge == Edge::mirror) return qorResultBorderUnsupported;
    if (exceeds32Bits(framedArea(roi))) return qorResultSizeOver32Bit;

    const Strip<uint8_t> from{imageOf(src, srcStep, roi), Border(border), borderValue, 0, roi.width};
    const auto to = imageOf(dst, dstStep, roi);
    if (norm == qoriNormFlagL1) edgesOfImage<SumOf16s>(from, kernel, size, to, low, high, buffer);
    else edgesOfImage<LengthOf16s>(from, kernel, size, to, low, high, buffer);
    return qorResultOk;
}

} // namespace

ENTRY(qoriCannyGetSize, bufferSize<QoriRegionSize, int32_t>)
ENTRY(qoriCanny_16s8u_C1R, classicCanny<int16_t>)
ENTRY(qoriCanny_32f8u_C1R, classicCanny<float>)

ENTRY(qoriCannyGetSize_L, bufferSize<QoriRegionSizeL, int64_t>)
ENTRY(qoriCanny_16s8u_C1R_L, canny<int16_t>)
ENTRY(qoriCanny_32f8u_C1R_L, canny<float>)

ENTRY(qoriCannyBorderGetSize, borderedBufferSize)
ENTRY(qoriCannyBorder_8u_C1R, borderedCanny)

} // namespace qor::features
