// Any other element. A ring holds padded copies of the rows under it, from which an output row is joined run by run.
// Member by member it goes where these are few, and where their order shows: with floats, if a NaN or a -0 is near.
#pragma once

#include "filters/ring.h"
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

// Takes a padded row and a pointer for each row of the mask, made odd, and for a mask of several rows one more row.
template<class Best, class T>
void filterShape(const Source<T>& source, const Image<T>& dst, const StructuringElement& element, Workspace work)
{
    using Pass = PixelPass<Best>;
    const ptrdiff_t channels = dst.channels, stride = source.paddedValues();
    const ptrdiff_t above = element.height / 2, count = 2 * above + 1;
    const T** const pointers = work.take<const T*>(count);
    const Ring<T> ring{work.take<T>(count * stride, 32), stride, count, pointers};

    // A mask of one row has no room but that of the ring, which a single run may use up.
    T* const room = count > 1 ? work.take<T>(stride, 32) : ring.memory;
    const Members members(element);
    const bool alwaysByMembers = members.areFew() || (count == 1 && element.runs.size() > 1);
    ptrdiff_t rowsByMembers = 0; // those to come; copies of a row leave the ring no later than it does

    auto makeRow = [&](ptrdiff_t y, T* padded) {
        if (y == madeUp) {
            source.makeConstantRow(padded);
        } else {
            std::copy_n(source.stored(y), source.storedValues(), padded + source.storedFrom());
            source.makeMargins(padded);
        }
        if (!alwaysByMembers && orderShows(padded, stride)) rowsByMembers = count;
    };
    auto writeRow = [&](ptrdiff_t y, const T* const* window) {
        auto tapAt = [=, before = source.before](QoriPos cell) {
            return window[above + cell.y] + (before + cell.x) * channels;
        };
        if (alwaysByMembers || rowsByMembers-- > 0) {
            Line<Pass> line(dst.row(y), dst.values(), {Neutral::first});
            members.forEach([&](QoriPos member) { line.add(tapAt(member)); });
            line.settle();
        } else {
            Line<Pass> line = lineOfRuns<Pass>(element, room, dst.values(), channels, tapAt);
            line.pass.neutral = Neutral::last;
            line.writeTo(dst.row(y));
        }
    };
    filterRows(ring, dst.height, above, source.rows, makeRow, writeRow);
}

} // namespace qor::morphology
