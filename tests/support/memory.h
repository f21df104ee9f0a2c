#pragma once

// Images and work buffers that end at an unreadable page: whoever reads or writes past them crashes. Up to 64 bytes on
// either side of each row and of a buffer are marked, and a test fails when they have changed by the time the memory is
// given back. Before it is written, all of it holds marks, so that an output nobody wrote shows up as well.
//
//     TestImage<uint16_t> image(width, height, 3);              // three channels, rows a few elements apart
//     TestImage<float> source(width, height, 1, {.around = inMemory(border, 2)});   // two more pixels where it says so
//     qoriSomething_16u_C3R(image.data(), image.step(), ..., image.size(), buffer.data());
//     image.at(x, y, channel), image.row(y)                     // pixels around the image too: x and y may be negative
//     TestImage copy = image;                                   // for results in place
//
//     WorkBuffer buffer(reportedSize);                          // exactly so many bytes, at an odd address
//     WorkBuffer spec(reportedSize, 8);                         // at 8 bytes past a multiple of 64
//     WorkBuffer buffer(reportedSize, WorkBuffer::atPage);      // no byte between its end and the unreadable page
//
// Declare SCOPED_TRACE first: its text then names the case in failures of these checks, too.

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>

#include <gtest/gtest.h>
#include <qorcv/types.h>
#include <sys/mman.h>

namespace kit {

// `size` bytes that end at an unreadable page.
class GuardedMemory
{
public:
    explicit GuardedMemory(size_t size) : length((size + page - 1) / page * page + 2 * page)
    {
        void* memory = mmap(nullptr, length, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        if (memory == MAP_FAILED) throw std::bad_alloc();
        start = static_cast<uint8_t*>(memory);
        if (mprotect(start + page, length - 2 * page, PROT_READ | PROT_WRITE)) throw std::bad_alloc();
    }
    GuardedMemory(const GuardedMemory&) = delete;
    GuardedMemory& operator=(const GuardedMemory&) = delete;
    ~GuardedMemory() { munmap(start, length); }

    uint8_t* end() const { return start + length - page; }

    void mark(uint8_t* from, uint8_t* to) const
    {
        for (; from < to; ++from) *from = markAt(from);
    }
    void expectMarks(const uint8_t* from, const uint8_t* to, const char* where, ptrdiff_t row) const
    {
        const uint8_t* p = from;
        while (p < to && *p == markAt(p)) ++p;
        if (p < to)
            ADD_FAILURE() << "byte " << p - from << " of the " << to - from << " " << where << " " << row
                          << " was overwritten";
    }

    static constexpr ptrdiff_t marked = 64;

private:
    static constexpr size_t page = 4096;
    uint8_t markAt(const uint8_t* p) const { return uint8_t((end() - p) * 89 + 0xC5); }

    size_t length;
    uint8_t* start;
};

// Pixels beyond the sides of an image that are in memory.
struct Around
{
    int left = 0, top = 0, right = 0, bottom = 0;
};

inline Around inMemory(QoriBorderWord border, int reach)
{
    return {border & qoriEdgeMemLeft ? reach : 0, border & qoriEdgeMemTop ? reach : 0,
            border & qoriEdgeMemRight ? reach : 0, border & qoriEdgeMemBottom ? reach : 0};
}

struct Layout
{
    Around around = {};
    ptrdiff_t gap = 3;       // elements between one row and the next
    bool upsideDown = false; // a negative step: the last row comes first in memory
};

template<class T>
class TestImage
{
public:
    TestImage(int width, int height, int channels = 1, const Layout& layout = {})
        : width(width), height(height), channels(channels), layout(layout),
          memory(rows() * pitch() + GuardedMemory::marked)
    {
        forEachRow([&](uint8_t* from, uint8_t* to, ptrdiff_t before, ptrdiff_t behind, ptrdiff_t) {
            memory.mark(from - before, to + behind);
        });
    }
    TestImage(const TestImage& other) : TestImage(other.width, other.height, other.channels, other.layout)
    {
        for (int y = top(); y < bottom(); ++y)
            std::copy_n(other.row(y) + left() * channels, lineValues(), row(y) + left() * channels);
    }
    ~TestImage()
    {
        forEachRow([&](uint8_t* from, uint8_t* to, ptrdiff_t before, ptrdiff_t behind, ptrdiff_t y) {
            memory.expectMarks(from - before, from, "bytes before row", y);
            memory.expectMarks(to, to + behind, "bytes behind row", y);
        });
    }

    T* data() const { return row(0); }
    ptrdiff_t step() const { return layout.upsideDown ? -pitch() : pitch(); }
    QoriRegionSize size() const { return {width, height}; }

    T* row(ptrdiff_t y) const
    {
        const ptrdiff_t rowsBehind = layout.upsideDown ? y - top() : bottom() - 1 - y;
        return reinterpret_cast<T*>(memory.end() - rowsBehind * pitch()) - right() * channels;
    }
    T& at(ptrdiff_t x, ptrdiff_t y, int channel = 0) const { return row(y)[x * channels + channel]; }

    // The pixels in memory: x from left() to right() - 1, y from top() to bottom() - 1.
    int left() const { return -layout.around.left; }
    int right() const { return width + layout.around.right; }
    int top() const { return -layout.around.top; }
    int bottom() const { return height + layout.around.bottom; }

    const int width, height, channels;

private:
    ptrdiff_t rows() const { return bottom() - top(); }
    ptrdiff_t lineValues() const { return ptrdiff_t(right() - left()) * channels; }
    ptrdiff_t pitch() const { return (lineValues() + layout.gap) * ptrdiff_t(sizeof(T)); }

    template<class Work>
    void forEachRow(Work work) const
    {
        const ptrdiff_t gap = std::min(layout.gap * ptrdiff_t(sizeof(T)), GuardedMemory::marked);
        const int first = layout.upsideDown ? bottom() - 1 : top(), last = layout.upsideDown ? top() : bottom() - 1;
        for (int y = top(); y < bottom(); ++y) {
            auto* line = reinterpret_cast<uint8_t*>(row(y) + left() * channels);
            work(line, line + lineValues() * sizeof(T), y == first ? GuardedMemory::marked : gap, y == last ? 0 : gap,
                 y);
        }
    }

    const Layout layout;
    GuardedMemory memory;
};

class WorkBuffer
{
public:
    static constexpr int atPage = -1;

    // The address lies `offset` bytes (0 to 63) past a multiple of 64.
    explicit WorkBuffer(size_t size, int offset = 1)
        : size(size), memory(size + 3 * GuardedMemory::marked),
          first(memory.end() - (offset == atPage ? size : (size + offset + 63) / 64 * 64 - offset))
    {
        memory.mark(first - GuardedMemory::marked, memory.end());
    }
    ~WorkBuffer()
    {
        memory.expectMarks(first - GuardedMemory::marked, first, "bytes before the work buffer, size", size);
        memory.expectMarks(first + size, memory.end(), "bytes behind the work buffer, size", size);
    }

    uint8_t* data() const { return first; }

    const size_t size;

private:
    GuardedMemory memory;
    uint8_t* const first;
};

} // namespace kit
