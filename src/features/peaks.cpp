// The local extrema of an image, in scan order. Of 64 pixels at a time, most often none passes the threshold; else they
// are compared with their neighbours where these lie, and the peaks among them come as bits.

#include "frame/checks.h"
#include "frame/entry.h"
#include "frame/marks.h"
#include "frame/rounding.h"

#include "qorcv/features.h"

namespace qor::features {
namespace {

constexpr ptrdiff_t atOnce = 64;

// Floats that differ by no more than the least normal number count as equal; so do two infinities.
Mask<float> isEqual(Floats a, Floats b) { return ~(magnitude(a - b) > std::numeric_limits<float>::min()); }
Mask<int32_t> isEqual(Ints a, Ints b) { return a == b; }

// Whether a magnitude exceeds the threshold. That of the lowest integer fits its type only once it is less by 1.
Mask<float> isCandidate(Floats v, float threshold) { return magnitude(v) > threshold; }
Mask<int32_t> isCandidate(Ints v, int32_t threshold) { return Ints(Register<uint32_t>(magnitude(v)) - 1) >= threshold; }

// A bit for each peak among n pixels. read(p, i) gives the register at p + i.
template<bool diagonals, class T, class Read>
uint64_t peaksAmong(const T* pixels, ptrdiff_t n, ptrdiff_t pitch, T threshold, Read read)
{
    Mask<T> candidates{};
    for (ptrdiff_t i = 0; i < n; i += perRegister<T>) candidates |= isCandidate(read(pixels, i), threshold);
    if (!any(candidates)) return 0;

    uint64_t peaks = 0;
    for (ptrdiff_t i = 0; i < n; i += perRegister<T>) {
        const Register<T> v = read(pixels, i);
        Register<T> highest = v, lowest = v;
        auto meet = [&](ptrdiff_t distance) {
            for (const ptrdiff_t offset : {-distance, distance}) {
                const Register<T> neighbour = read(pixels + offset, i);
                highest = larger(neighbour, highest); // a NaN is passed over
                lowest = smaller(neighbour, lowest);
            }
        };
        meet(1), meet(pitch);
        if (diagonals) meet(pitch - 1), meet(pitch + 1);
        peaks |= uint64_t(bitsOf(isCandidate(v, threshold) & isEqual(v, v > 0 ? highest : lowest))) << i;
    }
    return peaks & ~uint64_t(0) >> (atOnce - n);
}

// Searches all but a band along the sides until `room` peaks are found, and counts them.
template<bool diagonals, class T>
int32_t search(const Image<const T>& image, ptrdiff_t band, T threshold, QoriPos* peaks, int32_t room)
{
    const ptrdiff_t pitch = image.step / ptrdiff_t(sizeof(T)), end = image.width - band;
    int32_t count = 0;
    for (ptrdiff_t y = band; y < image.height - band; ++y)
        for (ptrdiff_t x = band; x < end; x += atOnce) {
            const T* pixels = image.row(y) + x;
            const ptrdiff_t left = end - x;
            for (ptrdiff_t line = 0; line < atOnce * ptrdiff_t(sizeof(T)); line += 64)
                prefetch(pixels, 2 * image.step + line);
            auto whole = [](const T* p, ptrdiff_t i) { return load(p + i); };
            auto part = [=](const T* p, ptrdiff_t i) {
                return loadWhere(p + i, laneNumbers<int32_t> < int32_t(left - i));
            };
            const uint64_t found = left >= atOnce ? peaksAmong<diagonals>(pixels, atOnce, pitch, threshold, whole)
                                                  : peaksAmong<diagonals>(pixels, left, pitch, threshold, part);
            for (const int i : SetBits{found}) {
                peaks[count] = {int32_t(x + i), int32_t(y)};
                if (++count == room) return count;
            }
        }
    return count;
}

// The search needs none of it.
QorResult bufferSize(int32_t width, int32_t* size)
{
    return answerBufferSize({width, 1}, size, 128 * ((Bytes(width) + 5) / 4) + 32);
}

template<class T>
QorResult findPeaks(const T* src, int32_t srcStep, QoriRegionSize roi, T threshold, QoriPos* peaks, int32_t maxCount,
                    int32_t* count, QoriNormCode norm, int32_t band, uint8_t* buffer)
{
    const auto image = imageOf(src, srcStep, roi);
    if (!src || !peaks || !count || !buffer) return qorResultNullPointer;
    if (isEmpty(roi) || maxCount < 1 || band < 1) return qorResultBadSize;
    if (float(band) > 0.5f * float(std::min(roi.width, roi.height))) return qorResultBadSize;
    if (const QorResult fault = checkSteps(image)) return fault;
    if (!countsNeighbours(norm)) return qorResultBadArgument;

    // Quietly, for the sake of infinity minus infinity.
    runQuietly([&] {
        *count = (norm == qoriNormInf ? search<true, T> : search<false, T>)(image, band, threshold, peaks, maxCount);
    });
    return qorResultOk;
}

} // namespace

ENTRY(qoriFindPeaks3x3GetBufferSize_32f_C1R, bufferSize)
ENTRY(qoriFindPeaks3x3GetBufferSize_32s_C1R, bufferSize)
ENTRY(qoriFindPeaks3x3_32f_C1R, findPeaks<float>)
ENTRY(qoriFindPeaks3x3_32s_C1R, findPeaks<int32_t>)

} // namespace qor::features
