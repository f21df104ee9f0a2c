/*
 * Pins what two informational calls report: the fields of the version record, which has to be the
 * same object on a repeated call, and the size of the largest cache.
 */
#include <gtest/gtest.h>
#include <qorcore.h>
#include <qorcv.h>

TEST(Version, NamesTheLibrary)
{
    const QorVersionRecord* version = qorcvGetLibVersion();
    EXPECT_EQ(version, qorcvGetLibVersion());
    EXPECT_EQ(version->major, 2021);
    EXPECT_EQ(version->build, 0x4FF293FB);
    EXPECT_STREQ(version->editionCode, "z6");
    EXPECT_STREQ(version->libraryName, "qorCV AVX2 (z6)");
    EXPECT_STREQ(version->versionText, "2021.9.0 (r0x4ff293fb)");
    EXPECT_STREQ(version->buildDate, "May 30 2023");
}

TEST(Core, TellsTheLargestCache)
{
    int32_t size = -1;
    const bool known = qorGetMaxCacheSizeB(&size) == 0;
    // An unknown size must still be written, as 0 over the initial -1.
    EXPECT_TRUE(known ? size > 0 : size == 0);
    EXPECT_EQ(qorGetMaxCacheSizeB(nullptr), -8);
}
