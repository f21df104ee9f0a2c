#pragma once

// A caller who has unmasked the invalid, division and overflow exceptions: while this lives, each of them is a crash.
//
//     { Traps traps; status = qoriSomething(...); }

#include <immintrin.h>

namespace kit {

class Traps
{
public:
    Traps() { _mm_setcsr(before & ~(_MM_MASK_INVALID | _MM_MASK_DIV_ZERO | _MM_MASK_OVERFLOW | _MM_EXCEPT_MASK)); }
    ~Traps() { _mm_setcsr(before); }

private:
    const unsigned before = _mm_getcsr();
};

} // namespace kit
