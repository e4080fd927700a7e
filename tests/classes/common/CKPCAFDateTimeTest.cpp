#include "classes/common/CKPCAFDateTime.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <limits>

namespace {

TEST(DateTime, ShowsLocalTimeWithItsOffset)
{
    setenv("TZ", "EST5", 1);
    tzset();
    const CKPCAFDateTime moment(1236279731, 82);
    EXPECT_STREQ(moment.ToString(nullptr), "2009-03-05 14:02:11-0500");
    EXPECT_STREQ(moment.ToString("%H%z"), "14-0500");
    const CKPCAFDateTime never(std::numeric_limits<std::time_t>::max(), 0);
    EXPECT_STREQ(never.ToString(nullptr), "Failed to convert time to string.");
}

TEST(DateTime, WritesTheCurrentDateAndTime)
{
    setenv("TZ", "IST-5:30", 1);
    tzset();
    char szDate[64], szTime[64], szShort[64];
    CKPCAFDateTime before;
    do { // all within one second
        before = CKPCAFDateTime();
        ASSERT_EQ(CKPCAFDateTime::GetStringDateTime(szDate, szTime, 1), DUZ_RESULT_OK);
        ASSERT_EQ(CKPCAFDateTime::GetStringDateTime(szDate, szShort, 0), DUZ_RESULT_OK);
    } while (CKPCAFDateTime().GetSeconds() != before.GetSeconds());
    EXPECT_STREQ(szDate, before.ToString("%Y-%m-%d"));
    EXPECT_STREQ(szShort, before.ToString("%H:%M:%S"));
    // 09:05:02 and .048+0530
    int nMilliseconds = -1;
    char szZone[8] = {};
    ASSERT_EQ(std::strncmp(szTime, szShort, 8), 0);
    EXPECT_EQ(std::sscanf(szTime + 8, ".%3d%7s", &nMilliseconds, szZone), 2);
    EXPECT_EQ(std::strlen(szTime), 17u);
    EXPECT_GE(nMilliseconds, 0);
    EXPECT_STREQ(szZone, "+0530");
    EXPECT_EQ(CKPCAFDateTime::GetStringDateTime(nullptr, szTime, 1), DUZ_RESULT_NULL_PARAM);
}

} // namespace
