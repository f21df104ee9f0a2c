/* The small library that qorCV itself depends on. A program that calls it must link it as well: with -lqorcore, or in
   CMake with qorcv::core. */
#ifndef QORCORE_H
#define QORCORE_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

/* Stores the bytes of the largest processor cache, at most 2^31 - 1, and returns 0. A null pointer gives -8. Where the
   system does not tell the size, the result is another status and 0 is stored. */
int32_t qorGetMaxCacheSizeB(int32_t* size);

#ifdef __cplusplus
}
#endif

#endif
