// A donor is all that a pixel of one channel gives to its neighbours, in 32 bits: that it is known (unmasked or
// filled), its value and its two gradients. An unknown pixel is 0. `Int` is one donor or a register of them.
//
// A gradient is made of known pixels only. It is 0 at first and changes when the pixel meets a known neighbour along
// its axis: to a one-sided form with the first, to a central one with the second. The same rule makes the gradients
// around the mask and keeps them up as it is filled.
#pragma once

#include "distance/inpaint/state.h"
#include "frame/registers.h"

namespace qor::distance::inpaint {

// ---- The bits, from the lowest up: 8 of the value; for each axis 10 of the gradient, with its sign, and one that is
// set once a neighbour has been met; the highest for being known.

enum Axis { horizontal, vertical };
constexpr int valueBits = 8, gradientBits = 10;
constexpr int lowestBitOf(Axis axis) { return valueBits + axis * (gradientBits + 1); }

// clang-format off
template<class Int> Int donorOf(Int value) { return value | INT32_MIN; }
template<class Int> auto isKnown(Int donor) { return donor < 0; }
template<class Int> Int valueOf(Int donor) { return donor & ((1 << valueBits) - 1); }
// clang-format on

template<Axis axis, class Int>
Int gradientOf(Int donor)
{
    return donor << (32 - gradientBits - lowestBitOf(axis)) >> (32 - gradientBits);
}

// ---- The rule. A rise is the later of two values along the axis less the earlier one.

// Four times the slope where central, once where one-sided.
struct SignedGradients
{
    static auto oneSided(auto rise) { return rise; }
    static auto central(auto oneSided, auto otherRise) { return 2 * (oneSided + otherRise); }
};

// Twice the mean steepness.
struct AbsoluteGradients
{
    static auto oneSided(auto rise) { return 2 * magnitude(rise); }
    static auto central(auto oneSided, auto otherRise) { return (oneSided >> 1) + magnitude(otherRise); }
};

// The donor after it has met the neighbour before it (way -1) or behind it (way 1). Both must be known to meet.
template<class Gradients, Axis axis, int way, class Int>
Int met(Int donor, Int neighbour)
{
    constexpr int shift = lowestBitOf(axis);
    constexpr int bits = ((1 << gradientBits) - 1) << shift, hasMet = 1 << gradientBits << shift;
    const Int rise = way > 0 ? valueOf(neighbour) - valueOf(donor) : valueOf(donor) - valueOf(neighbour);
    const Int gradient =
        (donor & hasMet) == 0 ? Gradients::oneSided(rise) : Gradients::central(gradientOf<axis>(donor), rise);
    return isKnown(donor & neighbour) ? (donor & ~bits) | (gradient << shift & bits) | hasMet : donor;
}

// The four neighbours along the axes.
template<class V>
struct Cross
{
    V above, left, right, below;
};

// A donor that has met no one yet, after it has met them all.
template<class Gradients, class Int>
Int metAll(Int donor, const Cross<Int>& cross)
{
    return met<Gradients, horizontal, 1>(met<Gradients, horizontal, -1>(donor, cross.left), cross.right)
           | met<Gradients, vertical, 1>(met<Gradients, vertical, -1>(donor, cross.above), cross.below);
}

// The other way round: the four neighbours after each has met the donor in their middle.
template<class Gradients, class Int>
Cross<Int> allMet(const Cross<Int>& cross, Int donor)
{
    return {met<Gradients, vertical, 1>(cross.above, donor), met<Gradients, horizontal, 1>(cross.left, donor),
            met<Gradients, horizontal, -1>(cross.right, donor), met<Gradients, vertical, -1>(cross.below, donor)};
}

// ---- The donors of a picture, before anything is filled

// Of the first channels of a picture, as many as there are planes.
template<int planes, int channels>
void takeValues(const State& state, const Image<uint8_t>& picture, int tileRow)
{
    const ptrdiff_t places = state.places();
    state.forNearTiles(tileRow, [&](ptrdiff_t left, ptrdiff_t right, int top, int bottom) {
        for (int y = top; y < bottom; ++y) {
            const uint8_t *values = picture.row(y), *mask = state.mask + state.placeOf(0, y);
            int32_t* const donors = state.donors + state.placeOf(0, y);
            for (ptrdiff_t x = left; x < right; ++x)
                for (int c = 0; c < planes; ++c) {
                    const int32_t donor = donorOf<int32_t>(values[channels * x + c]);
                    donors[c * places + x] = mask[x] ? 0 : donor;
                }
        }
    });
}

// The outermost pixels of the near tiles meet whatever lies beyond these, but they are too far from the mask to give.
template<class Gradients>
void takeGradients(const State& state, int32_t* plane, int tileRow)
{
    const ptrdiff_t pitch = state.pitch();
    const int lastColumn = state.box.width - 1, lastRow = state.box.height - 1;
    state.forNearTiles(tileRow, [=](int left, int right, int top, int bottom) {
        for (int x = left; x < right; x += 8) {
            const Ints columns = x + laneNumbers<int32_t>;
            for (int y = top; y < bottom; ++y) {
                int32_t* const p = plane + y * pitch + x;
                const Cross<Ints> cross{y > 0 ? load(p - pitch) : Ints{}, load(p - 1) & (columns > 0),
                                        load(p + 1) & (columns < lastColumn), y < lastRow ? load(p + pitch) : Ints{}};
                store(p, metAll<Gradients>(load(p), cross));
            }
        }
    });
}

// `picture` is the box. The gradients follow a row of tiles behind the values, which are then still in the cache.
template<class Gradients, int planes, int channels>
void makeDonors(const State& state, const Image<uint8_t>& picture)
{
    takeValues<planes, channels>(state, picture, 0);
    for (int tileRow = 0; tileRow < state.tileRows(); ++tileRow) {
        if (tileRow + 1 < state.tileRows()) takeValues<planes, channels>(state, picture, tileRow + 1);
        for (int c = 0; c < planes; ++c) takeGradients<Gradients>(state, state.donorsOf(c), tileRow);
    }
}

} // namespace qor::distance::inpaint
