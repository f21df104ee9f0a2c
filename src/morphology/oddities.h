// Where single entries differ from their siblings. Callers can see each of these, and may rely on it.
#pragma once

#include "morphology/call.h"

namespace qor::morphology {

// ---- In their results

// The sides of a first stage count as in memory. The other dilations and erosions accept them, and do nothing.
inline bool honoursStageOneSides(const Call& call, Stage stage)
{
    return !call.isClassic || (stage == Stage::dilation && call.form.type == qorPixel8u && call.form.channels == 1);
}

// The classic functions clamp floats at 0, and let signed integers be.
inline bool gradientKeepsNegatives(const Call& call) { return !call.isClassic || call.form.type != qorPixel32f; }
inline bool hatKeepsNegatives(const Call& call)
{
    if (call.isClassic) return call.form.type != qorPixel32f;
    return headOf<CompoundSpec>(call.spec).mode & CompoundSpec::unclamped;
}

// ---- In what a dilation or an erosion answers

// A missing border value comes before the other faults, not behind them.
inline bool checksValueFirst(const Call& call) { return call.form.channels > 1; }
// Of bits, it comes before a source that is the destination.
inline bool checksValueBeforeInPlace(Stage stage) { return stage == Stage::erosion; }

// A side or a step at the limit of 2^31 - 1 is reported as if it were too small.
inline bool callsTheLimitTooSmall(const Call& call, Stage stage)
{
    if (stage == Stage::dilation) return call.form.channels == 1;
    return call.form.type == qorPixel8u && (call.form.channels == 1 || call.form.channels == 3);
}

// ---- In what an opening, a closing or a hat answers

inline bool checksOffsetsBeforeSteps(const Call& call, Stage first)
{
    return call.isClassic && first == Stage::erosion;
}
inline bool checksOffsetsBeforeBorder(const Call& call) { return call.isClassic; }

// A step must hold a byte for each pixel, even of one bit.
inline bool refusesTightSteps(const Call& call) { return !call.isClassic && call.form.isPacked(); }

// No image of bits is mirrored, but the other functions leave it to their first stage to say so.
inline bool refusesMirrorItself(const Call& call) { return call.isClassic && call.form.isPacked(); }

// ---- In what a gradient answers

inline bool checksBorderBeforeSize(const Call& call)
{
    return !call.isClassic && call.form.type == qorPixel32f && call.form.channels > 1;
}

// It has no first stage, but that of bits passes the sides of one on to the checks of its dilation.
inline bool passesStageOneSidesOn(const Call& call) { return call.form.isPacked(); }

} // namespace qor::morphology
