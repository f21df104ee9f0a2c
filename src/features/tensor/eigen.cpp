// Maps of the structure tensor's eigenvalues, for windows of 3 and 5. The products of derivatives are made up beyond
// every side of the region, also where the pixels there are in memory.

#include "features/tensor/eigen.h"

#include "filters/fixed/sizes.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include "qorcv/features.h"

namespace qor::features::tensor {
namespace {

// A sweep would read what it has overwritten: a source that overlaps the destination is copied first.
template<class Pixel>
Image<const Pixel> apartFrom(const Image<float>& dst, const Gradient<Pixel>& gradient, Workspace& memory)
{
    const Image<const Pixel>& src = gradient.image;
    const WindowLine columns(gradient.size, src.width, gradient.border.columns);
    const WindowLine rows(gradient.size, src.height, gradient.border.rows);
    const ptrdiff_t width = columns.end - columns.begin, height = rows.end - rows.begin;
    const Image<const Pixel> read = src.part(columns.begin, rows.begin, width, height);
    if (!overlap(read, dst)) return src;

    const Image<Pixel> copy{memory.take<Pixel>(width * height), width * ptrdiff_t(sizeof(Pixel)), width, height};
    for (ptrdiff_t y = 0; y < height; ++y) std::copy_n(read.row(y), width, copy.row(y));
    return {copy.row(-rows.begin) - columns.begin, copy.step, src.width, src.height};
}

template<class Step, class Pixel>
void solve(Gradient<Pixel> gradient, QoriEigenKernel kernel, int window, QoriBorderWord border, const Image<float>& dst,
           uint8_t* buffer)
{
    Workspace memory(buffer);
    gradient.image = apartFrom(dst, gradient, memory);

    // A constant border has the border value for each product. With qoriEigenSobel the value stands for products with a
    // dx of left minus right. The sweep forms right minus left, so there the mixed product takes the other sign.
    const float value = gradient.borderValue, mixed = kernel == qoriEigenSobel ? -value : value;
    const QoriBorderWord edge = border == qoriEdgeMemAll ? QoriBorderWord(qoriEdgeMirror) : border & ~qoriEdgeMemAll;
    const Window means{window, Border(edge), {value, mixed, value}};
    const float scale = 1 / float(255 << (2 * gradient.size - 2)) * (kernel == qoriEigenScharr ? 0.6125f : 1);
    const float xSign = kernel == qoriEigenSobelNegated ? -1 : 1;
    const Output output(dst);
    sweep(gradient, means, memory.rest<uint8_t>(), [&](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, const auto& tensor) {
        Step::write(output, dst.row(y) + x * Step::channels, n, tensor, scale, xSign);
    });
}

constexpr bool isThreeOrFive(int32_t size) { return size == 3 || size == 5; }

// Enough for planes of both derivatives and their products, of which the copy of a source takes less than half.
template<class Pixel>
QorResult bufferSize(QoriRegionSize roi, int32_t aperture, int32_t window, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi) || !isThreeOrFive(aperture) || !isThreeOrFive(window)) return qorResultBadSize;
    const Bytes planes = (2 * sizeof(Derived<Pixel>) + 3 * sizeof(float)) * roundedUp(roi.width, 16) * roi.height;
    return answerSize(size, planes + filters::fixed::floatLowpassBytes(roi.width, window) + 224);
}

template<class Step, class Pixel>
QorResult bordered(const Pixel* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                   QoriEigenKernel kernel, int32_t aperture, int32_t window, QoriBorderWord border, Pixel borderValue,
                   uint8_t* buffer)
{
    const auto from = imageOf(src, srcStep, roi);
    const auto to = imageOf<Step::channels>(dst, dstStep, roi);
    const bool isScharr = kernel == qoriEigenScharr;
    if (!buffer) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, to)) return fault;
    if (!isScharr && kernel != qoriEigenSobel && kernel != qoriEigenSobelNegated) return qorResultBadArgument;
    if (!isThreeOrFive(aperture) || (isScharr && aperture != 3) || !isThreeOrFive(window)) return qorResultBadSize;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;

    const Gradient<Pixel> gradient{from, Border(border), borderValue, isScharr ? qoriDerivScharr : qoriDerivSobel,
                                   aperture};
    solve<Step>(gradient, kernel, window, border, to, buffer);
    return qorResultOk;
}

template<class Step, class Pixel>
QorResult replicated(const Pixel* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                     QoriEigenKernel kernel, int32_t aperture, int32_t window, uint8_t* buffer)
{
    return bordered<Step, Pixel>(src, srcStep, dst, dstStep, roi, kernel, aperture, window, qoriEdgeReplicate, 0,
                                 buffer);
}

} // namespace

ENTRY(qoriMinEigenValGetBufferSize_8u32f_C1R, bufferSize<uint8_t>)
ENTRY(qoriMinEigenValGetBufferSize_32f_C1R, bufferSize<float>)
ENTRY(qoriMinEigenVal_8u32f_C1R, replicated<SmallerEigenvalue, uint8_t>)
ENTRY(qoriMinEigenVal_32f_C1R, replicated<SmallerEigenvalue, float>)
ENTRY(qoriMinEigenValBorder_8u32f_C1R, bordered<SmallerEigenvalue, uint8_t>)
ENTRY(qoriMinEigenValBorder_32f_C1R, bordered<SmallerEigenvalue, float>)

ENTRY(qoriEigenValsVecsGetBufferSize_8u32f_C1R, bufferSize<uint8_t>)
ENTRY(qoriEigenValsVecsGetBufferSize_32f_C1R, bufferSize<float>)
ENTRY(qoriEigenValsVecs_8u32f_C1R, replicated<Eigenvectors, uint8_t>)
ENTRY(qoriEigenValsVecs_32f_C1R, replicated<Eigenvectors, float>)
ENTRY(qoriEigenValsVecsBorder_8u32f_C1R, bordered<Eigenvectors, uint8_t>)
ENTRY(qoriEigenValsVecsBorder_32f_C1R, bordered<Eigenvectors, float>)

} // namespace qor::features::tensor
