// Work under another rounding mode or exception mask than the caller's.
#pragma once

#include <immintrin.h>

namespace qor {

// The caller's control word (MXCSR) with another rounding mode, such as _MM_ROUND_TOWARD_ZERO.
inline unsigned controlWith(unsigned rounding) { return (_mm_getcsr() & ~_MM_ROUND_MASK) | rounding; }

// Keeps the arithmetic of `work` between the two changes of the control word: the compiler knows nothing of the call.
template<class Work>
void callApart(Work& work)
{
    void (*volatile call)(Work&) = [](Work& apart) { apart(); };
    call(work);
}

// Runs `work` under a control word and puts the caller's back. Returns the word as the work left it, with its flags.
// What the work reads and writes must lie in memory: let its closure hold references.
template<class Work>
unsigned runWith(unsigned control, Work work)
{
    const unsigned callers = _mm_getcsr();
    _mm_setcsr(control);
    callApart(work);
    const unsigned left = _mm_getcsr();
    _mm_setcsr(callers);
    return left;
}

// Runs `work` with all floating-point exceptions masked. For code whose idle lanes or stand-in values raise what the
// plain formula would not: a caller who has unmasked an exception is not stopped by that.
template<class Work>
void runQuietly(Work work)
{
    runWith(_mm_getcsr() | _MM_MASK_MASK, work);
}

// For a template whose instances do not all need that.
template<bool needed, class Work>
void runQuietlyIf(Work work)
{
    if constexpr (needed) runQuietly(work);
    else work();
}

// Runs `work` with the exception of denormal numbers masked, and others if they are named. The caller's control word
// comes back, and with it the flags as they were, unless the caller masks denormals too and none occurred: then the
// flags of the work stay.
template<class Work>
void runWithDenormals(Work work, unsigned alsoMasked = 0)
{
    const unsigned callers = _mm_getcsr(), left = runWith(callers | _MM_MASK_DENORM | alsoMasked, work);
    if (((left ^ callers) & (_MM_MASK_DENORM | _MM_EXCEPT_DENORM)) == 0) _mm_setcsr(callers | (left & _MM_EXCEPT_MASK));
}

} // namespace qor
