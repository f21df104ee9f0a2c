// Harris's corner response, and the suppression of features on lines: two last steps on the trace and the determinant
// of the structure tensor, for windows of any size.

#include "features/tensor/sweep.h"
#include "filters/box/box.h"
#include "filters/derivative/derivative.h"
#include "frame/cache.h"
#include "frame/checks.h"
#include "frame/entry.h"

#include "qorcv/features.h"

namespace qor::features::tensor {
namespace {

// `scale` is for the response of the window's sums, where the tensor has their means.
template<class Pixel>
void writeResponses(const Gradient<Pixel>& gradient, const Window& window, const Image<float>& dst, float k,
                    float scale, uint8_t* buffer)
{
    // A sum is the mean times the area, and the response is of second degree in the tensor, so it
    // grows with the area squared: a window of 3 gives 9 * 9 = 81 times `scale`. The product is
    // formed in double and rounded to float once.
    const double area = double(window.size) * double(window.size);
    const float factor = float(area * area * scale);
    const Output output(dst);
    sweep(gradient, window, buffer, [&](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, const auto& tensor) {
        output.compute(dst.row(y) + x, 0, n, [=](auto at) {
            const auto t = tensor(at);
            // The determinant minus k times the squared trace, with the sign put on one factor so
            // that a single fma does the subtraction.
            return factor * fma(k * t.trace(), -t.trace(), t.determinant());
        });
    });
}

// Copies a feature unless determinant * threshold is less than the squared trace; then it writes
// 0. With a threshold of 10, xx = 9, yy = 1 and xy = 0 give 90 < 100, a line, while xx = yy = 5
// gives 250 against 100 and the feature stays. Both sides are of second degree in the tensor, so
// means serve as well as sums. Where the image is flat, 0 < 0 fails and the feature is kept.
void suppressLines(const Gradient<uint8_t>& gradient, const Window& window, const Image<const uint8_t>& features,
                   const Image<uint8_t>& dst, float threshold, uint8_t* buffer)
{
    sweep(gradient, window, buffer, [&](ptrdiff_t y, ptrdiff_t x, ptrdiff_t n, const auto& tensor) {
        // `feature` starts at the same x and y as the destination, so one `at` addresses the
        // tensor, the feature and the result alike.
        computeRow(dst.row(y) + x, 0, n, [=, feature = features.row(y) + x](auto at) {
            const auto t = tensor(at);
            return choose(t.determinant() * threshold < t.trace() * t.trace(), 0.0f, at(feature));
        });
    });
}

// ---- The reported size: enough to work on whole planes of a tile, or of a band along a side. That always covers the
// `stripBytes` of a sweep that does not fit on the stack, for a few narrow images only just.

template<class Pixel>
class PlaneSizes
{
public:
    PlaneSizes(int kernelSize, int window) : kernelSize(kernelSize), window(window) {}

    // Takes the largest need among the four bands along the sides and the tiles, as the buffer
    // serves one of them at a time. Width, height and window must be at least 1, which bufferSize
    // checks.
    Bytes ofImage(ptrdiff_t width, ptrdiff_t height) const
    {
        // An even window reaches one pixel further after its centre than before it: with a window
        // of 4 and a kernel of 3, before is 2 and after is 3. An image of 5 pixels or fewer on its
        // shorter side then has no interior, and counts as border throughout.
        const ptrdiff_t before = (window - 1) / 2 + kernelSize / 2, after = window / 2 + kernelSize / 2;
        if (std::min(width, height) <= before + after) return bordered(width, height);

        constexpr ptrdiff_t tilePixels = sizeof(Pixel) == 1 ? 8827 : 7111, tileSide = sizeof(Pixel) == 1 ? 93 : 84;
        const ptrdiff_t reach = window - 1, least = 8 * ptrdiff_t(window);
        // For bytes and a window of 5, reach is 4 and the width 89 rounded up to 96; the height is
        // 8827 / 100 - 4 = 84. Once the window outgrows tileSide, usualWidth is 0 and the quotient
        // may fall below reach, so `least` takes over. The divisor stays positive, since
        // usualWidth is 0 only where reach is not.
        const auto usualWidth = ptrdiff_t(roundedUp(std::max<ptrdiff_t>(tileSide - reach, 0), 16));
        const ptrdiff_t tileWidth = std::min(std::max(usualWidth, least), width);
        const ptrdiff_t tileHeight = std::min(std::max(tilePixels / (usualWidth + reach) - reach, least), height);

        Bytes most = std::max(
            {bordered(width, before), bordered(before, height), bordered(after, height), bordered(width, after)});
        // The last column and row of tiles may be narrower or lower. At 640 x 480, tiles of 96 x
        // 84 leave 64 and 60. A remainder of 0 stands for no tile and is skipped.
        for (const ptrdiff_t w : {tileWidth, width % tileWidth})
            for (const ptrdiff_t h : {tileHeight, height % tileHeight})
                if (w > 0 && h > 0) most = std::max(most, planesAnd(w, h, box(w, h)));
        return most;
    }

private:
    template<class T>
    Bytes plane(ptrdiff_t width, ptrdiff_t height) const
    {
        return roundedUp(rowBytes<T>(width + window - 1, 1), 32) * (height + window - 1);
    }
    Bytes box(ptrdiff_t width, ptrdiff_t height) const { return boxMeanBufferSize(width, height, {window, window}); }

    // Three float planes are for the products and two for the derivatives. The gradient's scratch
    // memory and `work` share one place, so only the larger counts.
    Bytes planesAnd(ptrdiff_t width, ptrdiff_t height, Bytes work) const
    {
        const Bytes gradient = gradientBufferSize<Pixel>(width + window - 1, height + window - 1, kernelSize);
        return 3 * plane<float>(width, height) + 2 * plane<Derived<Pixel>>(width, height) + std::max(gradient, work)
               + 64;
    }
    Bytes bordered(ptrdiff_t width, ptrdiff_t height) const
    {
        // Only an image one pixel wide or high needs this room, for its pixels with one more on
        // every side.
        const Bytes framedLine = width == 1 || height == 1 ? rowBytes<Pixel>(width + 2, 1) * (height + 2) : 0;
        return planesAnd(width, height, std::max(framedLine, plane<float>(width, height) + box(width, height)));
    }

    int kernelSize, window;
};

QorResult bufferSize(QoriRegionSize roi, QoriMaskCode mask, int32_t window, QorPixelType type, int32_t channels,
                     int32_t* size)
{
    // K is 0 for a mask that is not supported, but this is reported only after a null pointer and
    // an empty region. The order of the checks decides which code a caller with several errors
    // gets.
    const int K = sizeOfMask(mask);
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (!K) return qorResultMaskSizeUnsupported;
    if (type != qorPixel8u && type != qorPixel32f) return qorResultDataTypeUnsupported;
    if (channels != 1) return qorResultChannelCountUnsupported;
    if (window < 1) return qorResultBadSize;
    return answerSize(size, type == qorPixel8u ? PlaneSizes<uint8_t>(K, window).ofImage(roi.width, roi.height)
                                               : PlaneSizes<float>(K, window).ofImage(roi.width, roi.height));
}

// ---- Checks

QorResult checkKernel(QoriDerivKernel kernel, QoriMaskCode mask)
{
    if (kernel != qoriDerivSobel && kernel != qoriDerivScharr && kernel != qoriDerivCentral)
        return qorResultKernelTypeUnsupported;
    // Only Sobel comes in 5 x 5; the other two kernels are limited to 3 x 3.
    const bool accepted = mask == qoriMask3x3 || (mask == qoriMask5x5 && kernel == qoriDerivSobel);
    return accepted ? qorResultOk : qorResultMaskSizeUnsupported;
}

// Rows that are only read may overlap, down to a step of 0.
template<class T>
bool rowsCollide(const Image<T>& dst)
{
    // A single row has no next one to run into, so a step of 0 will do for it.
    return dst.step < (dst.height > 1 ? rowBytes<T>(dst.width, 1) : 0);
}

template<class Pixel>
QorResult harris(const Pixel* src, int32_t srcStep, float* dst, int32_t dstStep, QoriRegionSize roi,
                 QoriDerivKernel kernel, QoriMaskCode mask, int32_t window, float k, float scale, QoriBorderWord border,
                 Pixel borderValue, uint8_t* buffer)
{
    const auto to = imageOf(dst, dstStep, roi);
    if (!src || !dst || !buffer) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (srcStep % sizeof(Pixel) || dstStep % sizeof(float)) return qorResultStepMisaligned;
    if (const QorResult fault = checkKernel(kernel, mask)) return fault;
    if (!Border::accepts(border)) return qorResultBorderUnsupported;
    if (window < 1) return qorResultBadSize;
    if (srcStep < 0 || rowsCollide(to)) return qorResultStepTooSmall;
    // The sweep goes strip by strip, and a later strip still reads source columns beside those the
    // one before has written.
    if ((const void*)src == dst) return qorResultInPlaceUnsupported;

    // `borderValue` stands for pixels outside the source. The products beyond a constant border
    // are zero, which is the empty tensor in the window.
    writeResponses<Pixel>({imageOf(src, srcStep, roi), Border(border), borderValue, kernel, sizeOfMask(mask)},
                          {window, Border(border), {}}, to, k, scale, buffer);
    return qorResultOk;
}

QorResult lineSuppression(const uint8_t* src, int32_t srcStep, const uint8_t* features, int32_t featureStep,
                          uint8_t* dst, int32_t dstStep, QoriRegionSize roi, QoriDerivKernel kernel, QoriMaskCode mask,
                          int32_t window, float threshold, QoriBorderWord border, uint8_t borderValue, uint8_t* buffer)
{
    const auto to = imageOf(dst, dstStep, roi);
    if (!src || !features || !dst || !buffer) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (const QorResult fault = checkKernel(kernel, mask)) return fault;
    // Unlike harris, this also refuses a mirrored border. The word is tested by `accepts` first,
    // and only then taken apart.
    if (!Border::accepts(border) || Border(border).rows.edge == Edge::mirror) return qorResultBorderUnsupported;
    if (window < 1) return qorResultBadSize;
    if (srcStep < 0 || featureStep < 0 || rowsCollide(to)) return qorResultStepTooSmall;
    if (features == dst || src == dst) return qorResultInPlaceUnsupported;

    suppressLines({imageOf(src, srcStep, roi), Border(border), borderValue, kernel, sizeOfMask(mask)},
                  {window, Border(border), {}}, imageOf(features, featureStep, roi), to, threshold, buffer);
    return qorResultOk;
}

} // namespace

// Both functions report their size through the same bufferSize, so equal arguments give equal
// answers.
ENTRY(qoriHarrisCornerGetBufferSize, bufferSize)
ENTRY(qoriHarrisCorner_8u32f_C1R, harris<uint8_t>)
ENTRY(qoriHarrisCorner_32f_C1R, harris<float>)

ENTRY(qoriLineSuppressionGetBufferSize, bufferSize)
ENTRY(qoriLineSuppression_8u_C1R, lineSuppression)

} // namespace qor::features::tensor
