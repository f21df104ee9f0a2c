// 256 first-in-first-out queues of pixels, one for each level. A queue is a chain of chunks, in which its pixels stand
// side by side: those that come next can be fetched ahead. No pixel waits twice, so no chunk need be given back.
#pragma once

#include "frame/image.h"
#include "frame/registers.h"

#include <bit>

namespace qor::segmentation::watershed {

class LevelQueues
{
public:
    static constexpr int levels = 256;

    // Takes 8 bytes a pixel: the last chunks of all queues together are no longer than the image.
    LevelQueues(Workspace& memory, ptrdiff_t pixels)
        : entries(memory.take<uint32_t>(2 * pixels)), chunkBits(std::bit_width(size_t(pixels / levels) | 1) - 1),
          inChunk((1u << chunkBits) - 1)
    {
        // A queue starts at the end of a chunk that is its own, but has no entries.
        for (uint32_t level = 0; level < levels; ++level)
            lastIn[level] = lastOut[level] = (mostChunks + level) << chunkBits | inChunk;
    }

    bool isEmpty(int level) const { return lastOut[level] == lastIn[level]; }

    void push(int level, ptrdiff_t pixel)
    {
        const uint32_t last = lastIn[level];
        if (endsChunk(last)) [[unlikely]]
            nextChunk[last >> chunkBits] = openedChunks++;
        entries[lastIn[level] = behind(last)] = uint32_t(pixel);
    }

    // Also asks for the three rows of `plane` around a pixel that will probably come soon.
    template<class Cell>
    ptrdiff_t pop(int level, const Cell* plane, ptrdiff_t pitch)
    {
        constexpr uint32_t ahead = 10;
        const uint32_t place = lastOut[level] = behind(lastOut[level]);
        const ptrdiff_t soon = entries[std::min(place + ahead, lastIn[level])];
        for (const ptrdiff_t cell : {soon - pitch, soon, soon + pitch}) prefetch(plane, cell * sizeof(Cell));
        return entries[place];
    }

private:
    static constexpr int mostChunks = 3 * levels; // fewer than 512 full ones, and the last of each queue

    bool endsChunk(uint32_t place) const { return (place & inChunk) == inChunk; }
    uint32_t behind(uint32_t place) const
    {
        if (endsChunk(place)) [[unlikely]]
            return uint32_t(nextChunk[place >> chunkBits]) << chunkBits;
        return place + 1;
    }

    uint32_t* const entries;
    const size_t chunkBits, inChunk;
    uint32_t lastIn[levels], lastOut[levels]; // places among the entries
    uint16_t openedChunks = 0, nextChunk[mostChunks + levels];
};

} // namespace qor::segmentation::watershed
