/*
 * Reports the level 3 cache's size in bytes, or level 2's where that is unknown, from sysctl or
 * sysconf.
 */
#include <qorcore.h>

#include <algorithm>

#include <qorcv/types.h>

// The size of a cache, not above 0 where the system doesn't know it.
#ifdef __APPLE__
#include <sys/sysctl.h>

static int64_t cacheBytes(int level)
{
    // Stays 0 if the call fails, since its result is ignored.
    int64_t bytes = 0;
    size_t length = sizeof bytes;
    sysctlbyname(level == 3 ? "hw.l3cachesize" : "hw.l2cachesize", &bytes, &length, nullptr, 0);
    return bytes;
}
#else
#include <unistd.h>

static int64_t cacheBytes(int level) { return sysconf(level == 3 ? _SC_LEVEL3_CACHE_SIZE : _SC_LEVEL2_CACHE_SIZE); }
#endif

int32_t qorGetMaxCacheSizeB(int32_t* size)
{
    if (!size) return qorResultNullPointer;
    int64_t bytes = cacheBytes(3);
    if (bytes <= 0) bytes = cacheBytes(2);
    *size = int32_t(std::clamp<int64_t>(bytes, 0, INT32_MAX));
    // The clamp turned sysconf's -1 into 0, which is stored even with the error.
    return *size ? qorResultOk : qorResultBadSize;
}
