// On macOS these are of type `long long`.
typedef __INT64_TYPE__ int64_t;
typedef __UINT64_TYPE__ uint64_t;
#define __DEFINED_int64_t
#define __DEFINED_uint64_t
#include_next <bits/alltypes.h>
