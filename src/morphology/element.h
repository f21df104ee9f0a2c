// A structuring element: which cells of a mask are members, and what the kernels want to know about them.
#pragma once

#include "frame/image.h"
#include "frame/marks.h"

#include <span>

namespace qor::morphology {

// Members side by side in a row of the mask. A spec has room for no more than these 8 bytes.
struct Run
{
    uint32_t start; // its row, and in the lower bits its column
    int32_t length;
};

// Columns and rows count from the anchor, the cell that lies on the output pixel.
struct StructuringElement
{
    const uint8_t* cells; // row after row, not 0 for a member
    int32_t width, height;
    QoriPos anchor; // from the first cell
    int32_t members = 0;
    QoriRegion bounds = {};         // the smallest rectangle that holds them
    std::span<const Run> runs = {}; // longest first, once they are listed

    bool onlyCopies() const { return members == 0 || width * height == 1; }
    bool isBox() const { return members == bounds.width * bounds.height; }
    bool reachesAround(int reach) const
    {
        return bounds.x == -reach && bounds.y == -reach && bounds.width == 2 * reach + 1
               && bounds.height == bounds.width;
    }
    bool isPlus() const
    {
        auto at = [&](int column, int row) { return cells[(anchor.y + row) * width + anchor.x + column]; };
        return members == 5 && reachesAround(1) && !(at(-1, -1) | at(1, -1) | at(-1, 1) | at(1, 1));
    }

    // Calls visit(position) for the members, in the order of the mask.
    template<class Visit>
    void forEachMember(Visit visit) const
    {
        for (ptrdiff_t y = 0; y < height; ++y)
            for (ptrdiff_t x = 0; x < width; x += 64)
                for (const int i : SetBits{marksAt(cells + y * width + x, width - x)})
                    visit(QoriPos{int32_t(x + i - anchor.x), int32_t(y - anchor.y)});
    }

    // There is at most one for every second cell of a row.
    void listRuns(Workspace& memory)
    {
        Run* const first = memory.rest<Run>();
        Run* end = first;
        forEachMember([&](QoriPos member) {
            const uint32_t column = anchor.x + member.x, row = anchor.y + member.y;
            if (column > 0 && cells[row * width + column - 1]) ++end[-1].length;
            else *end++ = {row << columnBits() | column, 1};
        });
        std::sort(first, end,
                  [](Run a, Run b) { return a.length != b.length ? a.length > b.length : a.start < b.start; });
        runs = {memory.take<Run>(end - first), end};
    }

    QoriPos startOf(Run run) const
    {
        const uint32_t row = run.start >> columnBits(), column = run.start - (row << columnBits());
        return {int32_t(column) - anchor.x, int32_t(row) - anchor.y};
    }

private:
    int columnBits() const { return std::bit_width(uint32_t(width - 1)); }
};

enum class Orientation { asGiven, turned }; // by 180 degrees, about the anchor

// Builds an element, without its runs, in the memory of a spec. In an even side the anchor lies before the middle.
inline StructuringElement& buildElement(Workspace& memory, const uint8_t* mask, int32_t width, int32_t height,
                                        Orientation orientation = Orientation::asGiven)
{
    StructuringElement& element = *memory.take<StructuringElement>(1);
    uint8_t* const cells = memory.take<uint8_t>(width * height);
    if (orientation == Orientation::turned) {
        std::reverse_copy(mask, mask + width * height, cells);
        element = {cells, width, height, {width / 2, height / 2}};
    } else {
        std::copy_n(mask, width * height, cells);
        element = {cells, width, height, {(width - 1) / 2, (height - 1) / 2}};
    }

    int32_t left = width, top = height, right = -width, bottom = 0;
    element.forEachMember([&](QoriPos member) {
        ++element.members;
        left = std::min(left, member.x), right = std::max(right, member.x + 1);
        top = std::min(top, member.y), bottom = member.y + 1;
    });
    if (element.members > 0) element.bounds = {left, top, right - left, bottom - top};
    return element;
}

// A flat spec begins with its element, a compound one with this.
struct CompoundSpec
{
    static constexpr int32_t unturned = 1, unclamped = 4; // the bits of the mode

    const StructuringElement *given, *turned;
    int32_t mode = 0;

    // In a spec that was never built it has no cells, which the first stage refuses.
    const StructuringElement& first() const
    {
        static constexpr StructuringElement unbuilt{};
        return given ? *given : unbuilt;
    }
    const StructuringElement& second() const { return mode & unturned ? *given : *turned; }
};

// What an initialiser took first from the memory of a spec.
template<class T>
T& headOf(const void* spec)
{
    return *Workspace(const_cast<void*>(spec)).take<T>(1);
}

} // namespace qor::morphology
