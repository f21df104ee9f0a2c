// Speckles: small blobs that differ from all around them get a marker value.

#include "frame/entry.h"
#include "frame/rounding.h"
#include "qorcv/segmentation.h"
#include "segmentation/runs.h"

namespace qor::segmentation {
namespace {

// Replaces small blobs by a marker value, in place. Pixels found equal to the marker first go into
// a set of taken ones, so that no blob starts at them or grows into them. A raster scan then seeds
// a blob at each pixel still free, and growRegion extends it run by run to the four neighbours of
// its pixels. The set and the runs share the caller's buffer, which speckleBufferSize measures.
template<class T, class Joins>
void markBlobs(const Image<T>& image, T speckleVal, ptrdiff_t maxSize, const Joins& near, uint8_t* buffer)
{
    const ptrdiff_t width = image.width, pixels = width * image.height;
    Workspace memory(buffer);
    const ElementSet taken(memory.take<uint8_t>(ElementSet::bytes(pixels)), pixels);
    Run* const waiting = memory.take<Run>(pixels);

    const Between<T> marked{filled(speckleVal), filled(speckleVal)};
    const NoSet none;
    const RunFinder<T, 1, Between<T>, NoSet> marks{image, marked, none};
    for (ptrdiff_t y = 0; y < image.height; ++y)
        for (ptrdiff_t x = 0; (x = marks.next(x, width, y)) < width;) {
            const ptrdiff_t end = marks.template next<false>(x, width, y);
            taken.add(y * width + x, y * width + end);
            x = end;
        }

    const RunFinder<T, 1, Joins, ElementSet> finder{image, near, taken};
    for (ptrdiff_t first = 0; (first = taken.nextWithout(first, pixels)) < pixels;) {
        // Waiting runs fill the same memory from its start. A run is in one of the two lists at
        // most and has at least one pixel of its own, so `pixels` entries are enough for both and
        // they never meet.
        Run* found = waiting + pixels; // the runs of the blob, from the other end of the memory
        auto take = [&](Run run) { taken.add(run.first, run.first + run.length); };
        auto keep = [&](Run run) { *--found = run; };
        const Run seed = finder.through(first % width, first / width);
        // Painting waits for the whole blob: its area is unknown before, and joining compares
        // pixel values. With a maxDiff of 2, the row 10 11 13 is one blob of 3, which stays if
        // maxSize is 2.
        if (growRegion(finder, seed, false, waiting, take, keep).area <= maxSize)
            for (; found < waiting + pixels; ++found) std::fill_n(pixelsOf(image, *found), found->length, speckleVal);
        first = seed.first + seed.length;
    }
}

template<class T>
QorResult markSpeckles(T* image, int32_t step, QoriRegionSize roi, T speckleVal, int32_t maxSpeckleSize, T maxDiff,
                       QoriNormCode norm, uint8_t* buffer)
{
    if (!image || !buffer) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (norm != qoriNormL1) return qorResultNormUnsupported;

    const auto pixels = imageOf(image, step, roi);
    if constexpr (std::is_same_v<T, float>) {
        const NearFloat<> near{filled(0.0f), filled(-maxDiff), filled(maxDiff)};
        runQuietly([&] { markBlobs(pixels, speckleVal, maxSpeckleSize, near, buffer); }); // a mark may be a NaN
    } else if (maxDiff >= 0) {
        // Near takes its limits as unsigned numbers: a 16-bit -1 would turn into 65535 and let all
        // pixels join, so negative limits go to the branch below.
        markBlobs(pixels, speckleVal, maxSpeckleSize, Near<T>{filled(maxDiff), filled(maxDiff)}, buffer);
    } else if (maxSpeckleSize > 0) { // each pixel is a blob
        for (ptrdiff_t y = 0; y < roi.height; ++y) std::fill_n(pixels.row(y), roi.width, speckleVal);
    }
    return qorResultOk;
}

QorResult speckleBufferSize(QoriRegionSize roi, QorPixelType type, int32_t channels, int32_t* size)
{
    if (!size) return qorResultNullPointer;
    if (isEmpty(roi)) return qorResultBadSize;
    if (type != qorPixel8u && type != qorPixel16u && type != qorPixel16s && type != qorPixel32f)
        return qorResultDataTypeUnsupported;
    if (channels != 1) return qorResultChannelCountUnsupported;
    return answerSize(size, Bytes(13) * roi.width * roi.height + 64);
}

} // namespace

ENTRY(qoriMarkSpecklesGetBufferSize, speckleBufferSize)
ENTRY(qoriMarkSpeckles_8u_C1IR, markSpeckles<uint8_t>)
ENTRY(qoriMarkSpeckles_16u_C1IR, markSpeckles<uint16_t>)
ENTRY(qoriMarkSpeckles_16s_C1IR, markSpeckles<int16_t>)
ENTRY(qoriMarkSpeckles_32f_C1IR, markSpeckles<float>)

} // namespace qor::segmentation
