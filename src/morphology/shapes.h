// Any other element. A ring holds padded copies of the rows under it, from which output rows are joined run by run.
// Member by member it goes where these are few, and where their order shows: with floats, if a NaN or a -0 is near.
#pragma once

#include "morphology/line.h"
#include "morphology/source.h"

#include <concepts>

namespace qor::morphology {

// The members in the order of the mask. A few are listed, for a large mask would take longer to search than to apply.
class Members
{
public:
    explicit Members(const StructuringElement& element) : element(element)
    {
        QoriPos* next = listed.data();
        if (areFew()) element.forEachMember([&](QoriPos member) { *next++ = member; });
    }

    bool areFew() const { return size_t(element.members) <= listed.size(); }

    void forEach(auto visit) const
    {
        if (areFew()) std::for_each_n(listed.begin(), element.members, visit);
        else element.forEachMember(visit);
    }

private:
    const StructuringElement& element;
    std::array<QoriPos, 9> listed;
};

// Whether the best of some of these values may depend on their order.
inline bool orderShows(const float* values, ptrdiff_t n)
{
    constexpr int32_t infinity = 0x7F800000, negativeZero = INT32_MIN;
    auto isNaNOrMinusZero = [](Floats v) { return (Ints(magnitude(v)) > infinity) | (Ints(v) == negativeZero); };
    const ptrdiff_t whole = roundedDown(n, perRegister<float>);
    Ints found = isNaNOrMinusZero(loadFirst(values + whole, n - whole));
    for (ptrdiff_t x = 0; x < whole; x += perRegister<float>) found |= isNaNOrMinusZero(load(values + x));
    return any(found);
}
constexpr bool orderShows(const std::integral auto*, ptrdiff_t) { return false; }

// Takes a padded row for each row of the mask and, for a mask of several, one more.
template<class Best, class T>
void filterShape(const Source<T>& source, const Image<T>& dst, const StructuringElement& element, Workspace work)
{
    using Pass = PixelPass<Best>;
    const ptrdiff_t channels = dst.channels, stride = source.paddedValues(), shared = element.height - 1;

    // For rows that share a line, the ring goes on behind its end with copies of its first ones. All that lies on the
    // stack: the buffer may be that of a larger region, which need not have more room.
    T shortRows[16 * sharedLine<T>];
    const ptrdiff_t fitting =
        ptrdiff_t(sizeof shortRows - 2 * 32) / ptrdiff_t(stride * sizeof(T)); // to align the ring and the room
    // The ring, its copies and the room take a row each for each row that goes together.
    const ptrdiff_t together = shared ? std::clamp<ptrdiff_t>((fitting - shared) / 3, 1, rowsTogether<T>(stride)) : 1;
    if (together > 1) work = Workspace(shortRows);
    const ptrdiff_t repeated = together - 1, ringValues = (shared + together) * stride;
    T* const ring = work.take<T>(ringValues + repeated * stride, 32);
    // A mask of one row has no room but that of the ring, which a single run may use up.
    T* const room = shared ? work.take<T>(together * stride, 32) : ring;
    auto wrapped = [=](auto* row) { return row < ring + ringValues ? row : row - ringValues; };
    const bool keepsMargins = room != ring && source.hasSameMargins();

    const Members members(element);
    const bool alwaysByMembers = members.areFew() || (!shared && element.runs.size() > 1);
    ptrdiff_t made = 0, lastByMembers = -1; // rows, counted from the first one under the element
    T *next = ring, *oldest = ring;         // of those under the next line
    for (ptrdiff_t y = 0, count; y < dst.height; y += count) {
        count = std::min(together, dst.height - y);
        for (; made < y + count + shared; ++made) {
            const bool hasMargins = keepsMargins && made >= shared + together; // from the row whose place it takes
            source.makeRow(made - element.anchor.y, next, hasMargins);
            if (!alwaysByMembers && orderShows(next, stride)) lastByMembers = made;
            if (next < ring + repeated * stride) std::copy_n(next, stride, next + ringValues);
            next = wrapped(next + stride);
        }

        auto tapAt = [=, anchor = element.anchor, before = source.before](QoriPos cell) {
            return wrapped(oldest + (anchor.y + cell.y) * stride) + (before + cell.x) * channels;
        };
        const ptrdiff_t length = (count - 1) * stride + dst.values();
        if (alwaysByMembers || lastByMembers >= y) {
            Line<Pass> line(count == 1 ? dst.row(y) : room, length, {Neutral::first});
            members.forEach([&](QoriPos member) { line.add(tapAt(member)); });
            writeRows(line, dst, y, count, stride);
        } else {
            Line<Pass> line = lineOfRuns<Pass>(element, room, length, channels, tapAt);
            line.pass.neutral = Neutral::last;
            writeRows(line, dst, y, count, stride);
        }
        oldest = wrapped(oldest + count * stride);
    }
}

} // namespace qor::morphology
