#include "hostlib/DuzHaNames.h"

#include <gtest/gtest.h>

#include <string>

namespace {

constexpr std::uint64_t ALL_ENDED = 4'347'792'138'496ULL * 38 * 38 * 38 * 38 - 1; // 38^12 - 1

struct Pair {
    std::uint64_t un64First = 5;
    std::uint64_t un64Second = 5;
};

std::string Extract(const Pair& pair, std::uint32_t un32Size = 25)
{
    std::string buffer(32, '#');
    EXPECT_EQ(HaManagerExtractUserContexts(pair.un64First, pair.un64Second, buffer.data(), un32Size),
              DUZ_RESULT_OK);
    EXPECT_EQ(buffer[un32Size], '#');
    return buffer.c_str();
}

TEST(HaNames, SurviveTheTwoContexts)
{
    for (const char* pszName : {"", "A", "AAAAAAAAAAAA", "Z09_AZ09_AZ0", "ABCDEFGHIJKLM",
                                "ABCDEFGHIJKLMNOPQRSTUVWX", "999999999999999999999999", "[Undefined]"}) {
        Pair pair;
        EXPECT_EQ(HaManagerBuildUserContexts(pszName, &pair.un64First, &pair.un64Second), DUZ_RESULT_OK);
        EXPECT_EQ(Extract(pair), pszName);
    }
}

TEST(HaNames, HaveTheirFixedValues)
{
    Pair pair;
    HaManagerBuildUserContexts("", &pair.un64First, &pair.un64Second);
    EXPECT_EQ(pair.un64First, ALL_ENDED);
    EXPECT_EQ(pair.un64Second, ALL_ENDED);

    HaManagerBuildUserContexts("A", &pair.un64First, &pair.un64Second);
    EXPECT_EQ(pair.un64First, (ALL_ENDED + 1) / 38 - 1);
    EXPECT_EQ(pair.un64Second, ALL_ENDED);

    HaManagerBuildUserContexts("AAAAAAAAAAAAB", &pair.un64First, &pair.un64Second);
    EXPECT_EQ(pair.un64First, 0u);
    EXPECT_EQ(pair.un64Second, 2 * ((ALL_ENDED + 1) / 38) - 1);

    HaManagerBuildUserContexts("[Undefined]", &pair.un64First, &pair.un64Second);
    EXPECT_EQ(pair.un64First | pair.un64Second, 0u);
    EXPECT_EQ(Extract({0, 1}), "AAAAAAAAAAAAAAAAAAAAAAAB");
}

TEST(HaNames, RefuseWhatDoesNotFit)
{
    Pair pair;
    EXPECT_EQ(HaManagerBuildUserContexts(std::string(25, 'A').c_str(), &pair.un64First, &pair.un64Second),
              DUZ_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(HaManagerBuildUserContexts("ABc", &pair.un64First, &pair.un64Second), DUZ_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(HaManagerBuildOneUserContext("A B", &pair.un64First), DUZ_RESULT_NOT_SUPPORTED);
    EXPECT_EQ(HaManagerBuildOneUserContext("ABCDEFGHIJKLM", &pair.un64First), DUZ_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(pair.un64First, 5u);
    EXPECT_EQ(pair.un64Second, 5u);
}

TEST(HaNames, AreCutToTheBuffer)
{
    Pair pair;
    HaManagerBuildUserContexts("ABCDEFGH", &pair.un64First, &pair.un64Second);
    EXPECT_EQ(Extract(pair, 5), "ABCD");
    EXPECT_EQ(Extract({0, 0}, 5), "[Und");

    char buffer[13];
    EXPECT_EQ(HaManagerExtractOneUserContext(pair.un64First, buffer, sizeof(buffer)), DUZ_RESULT_OK);
    EXPECT_STREQ(buffer, "ABCDEFGH");
    HaManagerExtractOneUserContext(0, buffer, sizeof(buffer));
    EXPECT_STREQ(buffer, "AAAAAAAAAAAA");
}

} // namespace
