// Labelling: the connected parts of an image, those of its pixels that are not 0, are numbered.
//
// A part is a set of runs that touch across rows. The first pass over the image joins them: each run points to an
// earlier one of its part, the first to itself. The second pass gives the first run of a part the next label, and each
// other one the label of the run that it points to.

#include "frame/entry.h"
#include "frame/marks.h"
#include "qorcv/segmentation.h"
#include "segmentation/runs.h"

#include <numeric>

namespace qor::segmentation {
namespace {

// The columns of a run, without `end`.
struct Span
{
    int32_t begin, end;
};

// Lists the runs of a row, and behind them one beyond all others. Returns how many there are.
template<class T>
ptrdiff_t findRuns(const T* row, ptrdiff_t width, Span* runs)
{
    constexpr int lanes = perRegister<T>;
    constexpr uint32_t every = ~0u >> (32 - lanes);
    int32_t *const edges = (int32_t*)runs, *next = edges; // each change along the row begins a run or ends one
    uint32_t before = 0;
    auto find = [&](Register<T> pixels, ptrdiff_t x) {
        const uint32_t parts = bitsOf(pixels == 0) ^ every;
        for (const int i : SetBits{(parts ^ (parts << 1 | before)) & every}) *next++ = int32_t(x) + i;
        before = parts >> (lanes - 1);
    };
    ptrdiff_t x = 0;
    for (; x + lanes <= width; x += lanes) find(load(row + x), x);
    find(loadFirst(row + x, width - x), x);
    next[0] = next[1] = INT32_MAX;
    return (next - edges) / 2;
}

template<class Source, class T>
int32_t numberParts(const Image<const Source>& source, const Image<T>& image, int32_t minLabel, int32_t maxLabel,
                    bool diagonal, uint8_t* buffer)
{
    const ptrdiff_t mostInRow = (image.width + 1) / 2, rowLength = mostInRow + 1, reach = diagonal;
    Workspace memory(buffer); // of fillBufferSize
    int32_t* const pointers = memory.take<int32_t>(mostInRow * image.height);
    Span* const rows = memory.take<Span>(2 * rowLength); // the runs of two; a single row uses the first half

    auto origin = [&](int32_t run) {
        while (pointers[run] != run) run = pointers[run] = pointers[pointers[run]];
        return run;
    };
    ptrdiff_t first = 0, firstAbove = 0; // the numbers of the first runs in the row and in the one above it
    for (ptrdiff_t y = 0; y < image.height; ++y) {
        Span *const runs = rows + y % 2 * rowLength, *const above = rows + (y + 1) % 2 * rowLength;
        const ptrdiff_t count = findRuns(source.row(y), image.width, runs);
        std::iota(pointers + first, pointers + first + count, first);
        const Span* touching = above;
        for (ptrdiff_t i = 0; i < count && y > 0; ++i) {
            int32_t part = int32_t(first + i);
            while (touching->end <= runs[i].begin - reach) ++touching;
            for (const Span* run = touching; run->begin < runs[i].end + reach; ++run) {
                const int32_t other = origin(int32_t(firstAbove + (run - above)));
                pointers[std::max(part, other)] = std::min(part, other);
                part = std::min(part, other);
            }
        }
        firstAbove = first;
        first += count;
    }

    int32_t label = minLabel, parts = 0, run = 0;
    for (ptrdiff_t y = 0; y < image.height; ++y) {
        const ptrdiff_t count = findRuns(source.row(y), image.width, rows);
        T* row = image.row(y);
        if constexpr (!std::is_same_v<Source, T>) std::fill_n(row, image.width, 0);
        for (ptrdiff_t i = 0; i < count; ++i, ++run) {
            if (pointers[run] == run) {
                pointers[run] = label;
                label = label == maxLabel ? minLabel : label + 1;
                ++parts;
            } else {
                pointers[run] = pointers[pointers[run]];
            }
            std::fill(row + rows[i].begin, row + rows[i].end, T(pointers[run]));
        }
    }
    return parts;
}

template<class Source, class T>
QorResult labelParts(const Source* source, int32_t sourceStep, T* image, int32_t step, QoriRegionSize roi,
                     int32_t minLabel, int32_t maxLabel, QoriNormCode norm, int32_t* number, uint8_t* buffer)
{
    const auto from = imageOf(source, sourceStep, roi);
    const auto labels = imageOf(image, step, roi);
    if (!buffer || !number) return qorResultNullPointer;
    if (const QorResult fault = checkImages(from, labels)) return fault;
    if (minLabel < 1 || maxLabel >= std::numeric_limits<T>::max() || minLabel > maxLabel) return qorResultBadArgument;
    if (!countsNeighbours(norm)) return qorResultBadArgument;

    *number = numberParts(from, labels, minLabel, maxLabel, norm == qoriNormInf, buffer);
    return qorResultOk;
}

template<class T>
QorResult labelInPlace(T* marker, int32_t step, QoriRegionSize roi, int32_t minLabel, int32_t maxLabel,
                       QoriNormCode norm, int32_t* number, uint8_t* buffer)
{
    return labelParts<T, T>(marker, step, marker, step, roi, minLabel, maxLabel, norm, number, buffer);
}

} // namespace

ENTRY(qoriLabelMarkersGetBufferSize_8u_C1R, fillBufferSize)
ENTRY(qoriLabelMarkersGetBufferSize_16u_C1R, fillBufferSize)
ENTRY(qoriLabelMarkersGetBufferSize_8u32s_C1R, fillBufferSize)
ENTRY(qoriLabelMarkers_8u_C1IR, labelInPlace<uint8_t>)
ENTRY(qoriLabelMarkers_16u_C1IR, labelInPlace<uint16_t>)
ENTRY(qoriLabelMarkers_8u32s_C1R, labelParts<uint8_t, int32_t>)

} // namespace qor::segmentation
