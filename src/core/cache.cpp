#include <qorcore.h>

#include <algorithm>
#include <unistd.h>

#include <qorcv/types.h>

int32_t qorGetMaxCacheSizeB(int32_t* size)
{
    if (!size) return qorResultNullPointer;
    long bytes = sysconf(_SC_LEVEL3_CACHE_SIZE);
    if (bytes <= 0) bytes = sysconf(_SC_LEVEL2_CACHE_SIZE);
    *size = int32_t(std::clamp(bytes, 0L, long(INT32_MAX)));
    return *size ? qorResultOk : qorResultBadSize;
}
