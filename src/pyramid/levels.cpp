// What callers learn of the sizes of levels: one step down or up, or a whole pyramid in a descriptor. The descriptor
// lies at the caller's address, aligned or not, and its four arrays follow it.

#include "pyramid/levels.h"

#include "frame/checks.h"
#include "frame/entry.h"
#include "qorcv/pyramid.h"

#include <cstring>

namespace qor::pyramid {
namespace {

// Answers the size of the next coarser level, the range of sizes of the next finer one, and the
// memory for a whole pyramid, which it then lays out. Callers ask `descriptorSize` first and pass
// the same top level, size and rate to `layOut`, as both derive the number of levels from them
// through `levelsBelow`. Pointers are checked first, then the region, then the other arguments.
template<class Size>
QorResult sizeDown(Size size, Size* below, float rate)
{
    if (!below) return qorResultNullPointer;
    if (isEmpty(size)) return qorResultBadSize;
    if (isBadRate(rate)) return qorResultBadArgument;
    *below = {coarser(size.width, rate), coarser(size.height, rate)};
    return qorResultOk;
}

// Gives the bounds of all finer sizes that belong to this one. At rate 2 a side of 5 stands for 9
// to 10, since 4 reaches up to 8; a side of 1 stands for 1 to 2.
template<class Size>
QorResult sizesUp(Size size, Size* smallest, Size* largest, float rate)
{
    using Int = IntOf<Size>;
    if (!smallest || !largest) return qorResultNullPointer;
    if (isEmpty(size)) return qorResultBadSize;
    if (isBadRate(rate)) return qorResultBadArgument;
    const Bytes width = largestFiner(size.width, rate), height = largestFiner(size.height, rate);
    const Bytes leastWidth = smallestFiner(size.width, rate), leastHeight = smallestFiner(size.height, rate);
    // Tested while still `Bytes`, before the casts could cut anything off; on failure neither
    // result is written.
    if (std::max({width, height, leastWidth, leastHeight}) > std::numeric_limits<Int>::max())
        return qorResultSizeOver32Bit;
    *smallest = {Int(leastWidth), Int(leastHeight)};
    *largest = {Int(width), Int(height)};
    return qorResultOk;
}

template<class Size>
QorResult descriptorSize(IntOf<Size>* blockSize, IntOf<Size>* bufferSize, int32_t topLevel, Size size, float rate)
{
    if (!blockSize || !bufferSize) return qorResultNullPointer;
    if (isEmpty(size)) return qorResultBadSize;
    if (topLevel < 1 || isBadRate(rate)) return qorResultBadArgument;
    const Bytes buffer = Bytes(sizeof(Size)) * std::max(size.width, size.height);
    // Refused before `blockSize` is written, so that it is not answered alone.
    if (buffer > std::numeric_limits<IntOf<Size>>::max()) return qorResultSizeOver32Bit;
    // `topLevel` is only a limit: 640x480 at rate 2 has 10 levels below it, so asking for 20 gives
    // 152 + 520 = 672, and asking for 4 gives 360.
    if (const QorResult fault = answerSize(blockSize, 152 + 52 * levelsBelow(size, rate, topLevel))) return fault;
    return answerSize(bufferSize, buffer);
}

template<class Levels, class Size>
QorResult layOut(Levels** pyramid, int32_t topLevel, Size size, uint8_t* block, uint8_t* buffer, float rate)
{
    if (!pyramid || !block || !buffer) return qorResultNullPointer;
    if (isEmpty(size)) return qorResultBadSize;
    if (topLevel < 1 || isBadRate(rate)) return qorResultBadArgument;

    // The levels run from 0 to `top`, so `top + 2` leaves one spare entry, which the loop below
    // does not fill.
    const ptrdiff_t top = levelsBelow(size, rate, topLevel), withSpare = top + 2;
    Workspace arrays(block + sizeof(Levels));
    // Built as a local and copied at the end, because the block may be unaligned for this type.
    Levels levels{};
    levels.sizes = arrays.take<Size>(withSpare, sizeof(Size));
    levels.images = arrays.take<uint8_t*>(withSpare);
    levels.scales = arrays.take<double>(withSpare);
    levels.steps = arrays.take<IntOf<Size>>(top + 1);
    levels.topLevel = int32_t(top);

    const double factor = 1 / double(rate);
    double scale = 1;
    // Level 0 is the region itself at scale 1. Each size comes from the one before, not from the
    // first: at rate 2 a side of 5 goes to 3, 2 and 1, with scales 0.5, 0.25 and 0.125.
    for (ptrdiff_t level = 0; level <= top; ++level) {
        levels.sizes[level] = size;
        levels.images[level] = nullptr;
        levels.scales[level] = scale;
        levels.steps[level] = 0;
        size = {coarser(size.width, rate), coarser(size.height, rate)};
        scale *= factor;
    }
    // The pointers lead into this same block, so a copy of the descriptor elsewhere still refers
    // to the arrays here.
    std::memcpy(block, &levels, offsetof(Levels, topLevel) + sizeof levels.topLevel); // not the padding
    *pyramid = reinterpret_cast<Levels*>(block);
    return qorResultOk;
}

} // namespace

ENTRY(qoriGetPyramidDownROI, sizeDown<QoriRegionSize>)
ENTRY(qoriGetPyramidDownROI_L, sizeDown<QoriRegionSizeL>)
ENTRY(qoriGetPyramidUpROI, sizesUp<QoriRegionSize>)
ENTRY(qoriGetPyramidUpROI_L, sizesUp<QoriRegionSizeL>)
ENTRY(qoriPyramidGetSize, descriptorSize<QoriRegionSize>)
ENTRY(qoriPyramidGetSize_L, descriptorSize<QoriRegionSizeL>)
ENTRY(qoriPyramidInit, layOut<QoriPyramidLevels, QoriRegionSize>)
ENTRY(qoriPyramidInit_L, layOut<QoriPyramidLevelsL, QoriRegionSizeL>)

} // namespace qor::pyramid
