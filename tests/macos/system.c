// What macOS offers to the library and Linux doesn't.
#include <math.h>
#include <stdint.h>
#include <stdlib.h>
#include <string.h>

uint64_t __stack_chk_guard = 0x5BD1E995;

struct SineAndCosine
{
    double sine, cosine;
};
struct SineAndCosine __sincos_stret(double x) { return (struct SineAndCosine){sin(x), cos(x)}; }

void memset_pattern16(char* p, const char* pattern, size_t n)
{
    for (size_t i = 0; i < n; ++i) p[i] = pattern[i % 16];
}

int sysctlbyname(const char* name, int64_t* value, const size_t* size)
{
    if (!strcmp(name, "hw.l3cachesize")) return -1; // not every Mac has one
    if (strcmp(name, "hw.l2cachesize") || *size != sizeof *value) abort();
    *value = 4 << 20;
    return 0;
}
