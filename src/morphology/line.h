// The one loop of flat morphology: a line of values that is the best, place by place, of a few others, its taps. A
// window along the line takes a few such passes, in place: with taps 1, then 4, then 16 places apart, and so on.
#pragma once

#include "frame/image.h"
#include "frame/registers.h"
#include "morphology/element.h"

namespace qor::morphology {

// What "best" means. Of equal values, and where one is a NaN, b is taken. The neutral value of floats is finite.
template<class T>
struct Maximum
{
    using Value = T;
    static constexpr T neutral = std::numeric_limits<T>::lowest();
    static auto of(auto a, auto b) { return larger(a, b); }
};
template<class T>
struct Minimum
{
    using Value = T;
    static constexpr T neutral = std::numeric_limits<T>::max();
    static auto of(auto a, auto b) { return smaller(a, b); }
};

// Where the neutral value stands in a chain of comparisons. Only infinities and NaNs can tell.
enum class Neutral { nowhere, first, last };

// A pass over rows of pixels.
template<class Best>
struct PixelPass
{
    using Value = typename Best::Value;
    using Tap = const Value*;
    static constexpr int mostTaps = 12, wideningTaps = 4;

    Neutral neutral = Neutral::nowhere; // in the next pass alone

    void operator()(Value* out, ptrdiff_t n, std::span<const Tap> taps)
    {
        const Neutral where = std::exchange(neutral, Neutral::nowhere);
        withLength<1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11>(taps.size(), [&](auto listed) {
            constexpr int count = listed() ? listed() : mostTaps;
            if constexpr (std::is_floating_point_v<Value>) {
                if (where == Neutral::first) return join<count, Neutral::first>(out, n, taps.data());
                if (where == Neutral::last) return join<count, Neutral::last>(out, n, taps.data());
            }
            join<count, Neutral::nowhere>(out, n, taps.data());
        });
    }

private:
    template<int count, Neutral where>
    static void join(Value* out, ptrdiff_t n, const Tap* taps)
    {
        combineRows(out, 0, n, [rows = held<count>(taps)](auto at) {
            auto best = where == Neutral::first ? Best::of(Best::neutral, at(rows[0])) : at(rows[0]);
            for (int i = 1; i < count; ++i) best = Best::of(best, at(rows[i]));
            return where == Neutral::last ? Best::of(Best::neutral, best) : best;
        });
    }
};

// A line that is the best of its taps, in the order in which they were added. It is computed no sooner than it must be,
// and then into its `room`: what can share a pass does.
template<class Pass>
class Line
{
public:
    using Value = typename Pass::Value;
    using Tap = typename Pass::Tap;

    Line(Value* room, ptrdiff_t length, Pass pass = {}) : pass(pass), room(room), length(length) {}

    void add(Tap tap)
    {
        if (count == Pass::mostTaps) settle();
        taps[count++] = tap;
    }

    // Each place becomes the best of a window that starts there, of places `distance` apart. The line gets shorter.
    void widen(ptrdiff_t window, ptrdiff_t distance)
    {
        for (ptrdiff_t covered = 1, gain; covered < window; covered += gain) {
            if (count > 1) settle();
            gain = std::min((Pass::wideningTaps - 1) * covered, window - covered);
            for (ptrdiff_t offset = covered; offset < gain; offset += covered) add(taps[0] + offset * distance);
            add(taps[0] + gain * distance);
            length -= gain * distance;
        }
    }

    // Leaves out the first places.
    void skip(ptrdiff_t places)
    {
        if (count > 1) settle();
        taps[0] = taps[0] + places;
        length -= places;
    }

    void writeTo(Value* out) { pass(out, length, {taps, count}); }

    // Computes the line in its room.
    const Value* settle()
    {
        writeTo(room);
        taps[0] = {room}, count = 1;
        return room;
    }

    Pass pass;

private:
    Value* room;
    ptrdiff_t length;
    Tap taps[Pass::mostTaps];
    size_t count = 0;
};

// The line of n results of any element, built from its runs like a polynomial in nested form: the longest ones join,
// the line widens by what they exceed the next ones by, these join, and so on. Thus the time for a disc grows with its
// width, not with its area. tapAt(position) tells where the pixels under a cell begin.
template<class Pass, class TapAt>
Line<Pass> lineOfRuns(const StructuringElement element, typename Pass::Value* room, ptrdiff_t n, ptrdiff_t distance,
                      TapAt tapAt)
{
    ptrdiff_t length = element.runs.front().length;
    Line<Pass> line(room, n + (length - 1) * distance);
    for (const Run run : element.runs) {
        line.widen(length - run.length + 1, distance);
        length = run.length;
        line.add(tapAt(element.startOf(run)));
    }
    line.widen(length, distance);
    return line;
}

// Short rows of pixels share a line, in which they lie `stride` values apart: alone, rows of 64 bytes would take up to
// three times as long. So many values are enough.
template<class T>
constexpr ptrdiff_t sharedLine = 2048 / sizeof(T);

template<class T>
constexpr ptrdiff_t rowsTogether(ptrdiff_t stride)
{
    return std::max<ptrdiff_t>(sharedLine<T> / stride, 1);
}

// Writes such a line to `count` rows of an image.
template<class Pass, class T>
void writeRows(Line<Pass>& line, const Image<T>& dst, ptrdiff_t y, ptrdiff_t count, ptrdiff_t stride)
{
    if (count == 1) return line.writeTo(dst.row(y));
    const T* const rows = line.settle();
    for (ptrdiff_t i = 0; i < count; ++i) std::copy_n(rows + i * stride, dst.values(), dst.row(y + i));
}

} // namespace qor::morphology
