/*
 * Prints the version text and the cache size in bytes.
 */
#include <iostream>
#include <qorcore.h>
#include <qorcv.h>

int main()
{
    int32_t cache = 0;
    qorGetMaxCacheSizeB(&cache);
    std::cout << qorcvGetLibVersion()->versionText << ", " << cache << " bytes of cache\n";
}
