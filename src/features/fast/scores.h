// Kinds and scores of 32 neighbouring pixels at once: point k of all their circles is one load. No candidate is ever
// taken out of its register, so a group full of corners costs no more than a group with one.
//
// All rests on an arc being more than half its circle: it has a point of every opposite pair, and both of some pair.
#pragma once

#include "features/fast/spec.h"

namespace qor::features::fast {

// A byte for each of 32 neighbouring pixels.
using Group = Register<uint8_t>;
constexpr int groupWidth = perRegister<uint8_t>;

// Kind and score are both 0 where there is no corner.
struct CornerGroup
{
    Group kinds, scores;
};
constexpr CornerGroup noCorners{Group{}, Group{}};

struct CornerRow
{
    uint8_t *kinds, *scores;

    CornerRow from(ptrdiff_t x) const { return {kinds + x, scores + x}; }
    void put(ptrdiff_t x, CornerGroup corners) const
    {
        store(kinds + x, corners.kinds);
        store(scores + x, corners.scores);
    }
    void putFirst(ptrdiff_t x, CornerGroup corners, ptrdiff_t n) const
    {
        storeFirst(kinds + x, corners.kinds, n);
        storeFirst(scores + x, corners.scores, n);
    }
    void clear(ptrdiff_t n) const
    {
        std::fill_n(kinds, n, 0);
        std::fill_n(scores, n, 0);
    }
};

// What makes a corner, in rows that lie a certain step apart.
struct ArcTest
{
    ArcTest(const Spec& spec, ptrdiff_t step) : arcLength(spec.arcLength), threshold(spec.threshold)
    {
        const Circle& circle = circleOf(spec.circleRadius);
        for (int k = 0; k < circle.length; ++k) offsets[k] = circle.offset(k, step);
        std::copy_n(offsets, circle.length / 2, offsets + circle.length);
    }

    int arcLength;
    uint8_t threshold;
    ptrdiff_t offsets[Circle::longest * 3 / 2]; // once and a half round, so that no arc has to wrap
};

// What some opposite pairs of points tell about every arc.
struct ArcBounds
{
    Group brightAtMost = filled<uint8_t>(255); // no arc is brighter than this all along
    Group darkAtLeast = {};                    // nor darker than this

    void add(Group point, Group opposite)
    {
        brightAtMost = smaller(brightAtMost, larger(point, opposite));
        darkAtLeast = larger(darkAtLeast, smaller(point, opposite));
    }
    bool ruleOutCorners(Group centres, Group threshold) const
    {
        const Group above = saturatedDifference(brightAtMost, centres);
        const Group below = saturatedDifference(centres, darkAtLeast);
        return isBlank(saturatedDifference(larger(above, below), threshold));
    }
};

// The largest minimum of `arcLength` points in a row, among the arcs that start in the half circle before a cut: point
// 0 or `half`. Each is a stretch up to the cut and one from there on; from arc to arc the first shrinks and the second
// grows. (Left to itself, GCC may call this and `scoreGroup`: up to three quarters slower.)
template<int half, class Point>
[[gnu::always_inline]] inline Group brightestArc(Point point, int cut, int arcLength)
{
    const int firstStart = half - cut, firstEnd = cut + arcLength - half - 1; // the first arc's outermost points
    Group upToCut[half], least = filled<uint8_t>(255);
    for (int arc = half - 1; arc >= 0; --arc) upToCut[arc] = least = smaller(least, point(firstStart + arc));

    Group fromCut = filled<uint8_t>(255), best = {};
    for (int k = cut; k < firstEnd; ++k) fromCut = smaller(fromCut, point(k));
    for (int arc = 0; arc < half; ++arc) {
        fromCut = smaller(fromCut, point(firstEnd + arc));
        best = larger(best, smaller(upToCut[arc], fromCut));
    }
    return best;
}

template<int length>
[[gnu::always_inline]] inline CornerGroup scoreGroup(const uint8_t* first, const ptrdiff_t* offsets, int arcLength,
                                                     Group threshold)
{
    constexpr int half = length / 2, quarter = length / 4;
    auto point = [=](int k) { return load(first + offsets[k]); };
    const Group centres = load(first);

    // Most groups end at the four quarter points. On a large circle it pays to ask again, with all of them.
    ArcBounds bounds;
    bounds.add(point(0), point(half));
    bounds.add(point(quarter), point(quarter + half));
    if (bounds.ruleOutCorners(centres, threshold)) return noCorners;
    for (int k = 1; k < quarter; ++k) {
        bounds.add(point(k), point(k + half));
        bounds.add(point(k + quarter), point(k + quarter + half));
    }
    if (length > 16 && bounds.ruleOutCorners(centres, threshold)) return noCorners;
    asm("" : "+r"(arcLength)); // else what follows from it is prepared for every row: up to a third slower

    // A pixel with a brighter point in every pair has no dark arc, and any other has no bright one. Once those others
    // are inverted, there are only bright arcs to look for.
    const Group isDark = Group(saturatedDifference(bounds.brightAtMost, centres) == 0);
    auto brightPoint = [=](int k) { return point(k) ^ isDark; };
    const Group brightest =
        larger(brightestArc<half>(brightPoint, 0, arcLength), brightestArc<half>(brightPoint, half, arcLength));

    const Group scores = saturatedDifference(brightest, centres ^ isDark);
    const Group kinds = brightArc ^ (isDark & uint8_t(brightArc ^ darkArc));
    const Group isNone = Group(saturatedDifference(scores, threshold) == 0);
    return {kinds & ~isNone, scores & ~isNone};
}

// Scores 32 pixels or more, whose circles lie in the image. The last group overlaps the one before.
// (Which loops to unroll is left to the compiler: those of the large circles, unrolled in full, run slower.)
template<int length>
void scoreGroups(const ArcTest& test, const uint8_t* first, ptrdiff_t width, CornerRow out)
{
    const int arcLength = test.arcLength;
    const Group threshold = filled(test.threshold);
    for (ptrdiff_t next = 0; next < width; next += groupWidth) {
        const ptrdiff_t x = std::min(next, width - groupWidth);
        out.put(x, scoreGroup<length>(first + x, test.offsets, arcLength, threshold));
    }
}

using ScoreGroups = void (*)(const ArcTest&, const uint8_t*, ptrdiff_t, CornerRow);

inline ScoreGroups scoreGroupsFor(const Spec& spec)
{
    switch (circleOf(spec.circleRadius).length) {
    case 8: return scoreGroups<8>;
    case 12: return scoreGroups<12>;
    case 16: return scoreGroups<16>;
    case 28: return scoreGroups<28>;
    case 40: return scoreGroups<40>;
    default: return scoreGroups<52>;
    }
}

} // namespace qor::features::fast
