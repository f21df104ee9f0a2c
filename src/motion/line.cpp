// The pixels along a straight line. Every sample goes one pixel along the major axis, that of the longer distance, and
// one along the minor axis as well when an integer error term says that the line has passed the middle between two.
#include "border/border.h"
#include "frame/checks.h"
#include "frame/entry.h"
#include "qorcv/motion.h"

namespace qor::motion {
namespace {

// The course from one end to the other along an axis: so many moves of so many bytes.
struct Course
{
    ptrdiff_t moves, bytes;

    Course(ptrdiff_t from, ptrdiff_t to, ptrdiff_t pitch)
        : moves(std::abs(to - from)), bytes(to < from ? -pitch : pitch)
    {
    }
};

template<class Pixel>
void walk(const void* start, Course major, Course minor, Pixel* out)
{
    ptrdiff_t offset = 0, error = major.moves;
    for (ptrdiff_t k = 0; k <= major.moves; ++k) {
        out[k] = *(const Pixel*)((const char*)start + offset);
        error -= 2 * minor.moves;
        const ptrdiff_t passed = error >> 63; // a mask: a branch would be hard to foresee
        error += passed & 2 * major.moves;
        offset += major.bytes + (passed & minor.bytes);
    }
}

template<class T, int channels>
QorResult sampleLine(const T* src, int32_t srcStep, QoriRegionSize roi, T* dst, QoriPos from, QoriPos to)
{
    const auto image = imageOf<channels>(src, srcStep, roi);
    if (!dst) return qorResultNullPointer;
    if (const QorResult fault = checkImages(image)) return fault;
    for (const QoriPos end : {from, to})
        if (end.x < 0 || end.x >= roi.width || end.y < 0 || end.y >= roi.height) return qorResultValueOutOfRange;

    using Pixel = PixelBits<std::conditional_t<std::is_integral_v<T>, T, uint32_t>, channels>;
    Course major(from.y, to.y, srcStep), minor(from.x, to.x, sizeof(Pixel));
    if (minor.moves > major.moves) std::swap(major, minor);
    walk(image.row(from.y) + ptrdiff_t(from.x) * channels, major, minor, (Pixel*)dst);
    return qorResultOk;
}

} // namespace

ENTRY(qoriSampleLine_8u_C1R, sampleLine<uint8_t, 1>)
ENTRY(qoriSampleLine_8u_C3R, sampleLine<uint8_t, 3>)
ENTRY(qoriSampleLine_16u_C1R, sampleLine<uint16_t, 1>)
ENTRY(qoriSampleLine_16u_C3R, sampleLine<uint16_t, 3>)
ENTRY(qoriSampleLine_32f_C1R, sampleLine<float, 1>)
ENTRY(qoriSampleLine_32f_C3R, sampleLine<float, 3>)

} // namespace qor::motion
