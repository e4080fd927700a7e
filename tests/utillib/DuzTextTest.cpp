#include "utillib/DuzText.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>
#include <vector>

namespace {

TEST(Hex, ReadsDigitsUpToTheCapacity)
{
    const struct {
        const char* pszHex;
        std::uint32_t un32Capacity;
        std::uint32_t un32Digits;
        std::uint32_t un32Count;
        std::vector<std::uint8_t> bytes; // 0xEE is untouched
    } CASES[] = {
        {"0aFf", 4, 4, 2, {0x0A, 0xFF, 0xEE}}, {"0aFf", 1, 2, 1, {0x0A, 0xEE}}, {"0aFf", 0, 0, 0, {0xEE}},
        {"123", 2, 3, 1, {0x12, 0x30, 0xEE}},  {"", 4, 0, 0, {0xEE}},           {"9g", 4, 2, 1, {0x90, 0xEE}},
    };
    for (const auto& test : CASES) {
        std::vector<std::uint8_t> bytes(test.bytes.size(), 0xEE);
        std::uint32_t un32Count = test.un32Capacity;
        EXPECT_EQ(HexStringToByteArray(test.pszHex, bytes.data(), &un32Count), test.un32Digits);
        EXPECT_EQ(un32Count, test.un32Count);
        EXPECT_EQ(bytes, test.bytes) << test.pszHex;
    }
}

TEST(Hex, WritesLowerCase)
{
    const std::uint8_t BYTES[] = {0x0A, 0xFF, 0x19};
    char text[7];
    EXPECT_EQ(ByteArrayToHexString(BYTES, 3, text), 3u);
    EXPECT_STREQ(text, "0aff19");
    EXPECT_EQ(ByteToHexChar(16), '0');
}

TEST(StrTok, SplitsAndLeavesTheTextWhole)
{
    const struct {
        const char* pszText;
        const char* pszDelimiters;
        bool fSkipWhiteSpace;
        std::vector<std::string> fields;
    } CASES[] = {
        {"a, b ,c", ",", true, {"a", "b", "c"}},
        {"a, b ,c", ",", false, {"a", " b", "c"}},
        {"  one two \t", ",", true, {"one two"}},
        {"one  two", " ", true, {"one", "two"}},
        {"a,,b;", ",;", false, {"a", "b"}},
        {"a, ,b", ",", false, {"a", "", "b"}},
        {"a, ,b", ",", true, {"a", "", "b"}},
        {" , ", ",", true, {}},
        {"", ",", false, {}},
    };
    for (const auto& test : CASES) {
        std::string text = test.pszText;
        char* pszCursor = text.data();
        char cSaved = 0;
        std::vector<std::string> fields;
        while (const char* pszField =
                   DuzStrTok(&pszCursor, &cSaved, test.pszDelimiters, test.fSkipWhiteSpace)) {
            fields.emplace_back(pszField);
            ASSERT_LE(fields.size(), test.fields.size()) << test.pszText;
        }
        EXPECT_EQ(fields, test.fields) << test.pszText;
        EXPECT_EQ(text, test.pszText);
        EXPECT_EQ(DuzStrTok(&pszCursor, &cSaved, test.pszDelimiters, 0), nullptr);
    }
}

// Without the compiler's check, which would refuse some of the formats below.
int Validate(const char* pszFormat, ...)
{
    va_list args;
    va_start(args, pszFormat);
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    const int nFirst = DuzValidatePrintfFormat(pszFormat, args);
    const int nSecond = DuzValidatePrintfFormat(pszFormat, args);
#pragma GCC diagnostic pop
    va_end(args);
    EXPECT_EQ(nFirst, nSecond) << "the check used up the caller's arguments";
    return nFirst;
}

TEST(PrintfFormat, FindsTheNullText)
{
    const char* const pszNull = nullptr;
    EXPECT_EQ(Validate("%s", "text"), 1);
    EXPECT_EQ(Validate("%s", pszNull), 0);
    EXPECT_EQ(Validate("100%% %-08.3ld %s", 1L, pszNull), 0);
    EXPECT_EQ(Validate("%Id", 1), 0);
    EXPECT_EQ(Validate("%y%", pszNull), 1);
    EXPECT_EQ(Validate("%"), 1);
    EXPECT_EQ(Validate(nullptr), 0);
}

// Each argument before the text is taken with its type. More than six of them, so that they lie on the
// stack too, where a wrong width shifts all that follow.
TEST(PrintfFormat, StaysInStepWithTheArguments)
{
    const char* const pszNull = nullptr;
    for (const char* pszText : {"text", pszNull}) {
        const int nExpected = pszText != nullptr;
        EXPECT_EQ(Validate("%*d %-*.*f %s", 0, 0, 0, 0, 0.0, pszText), nExpected);
        EXPECT_EQ(Validate("%#x % d %hhd %hd %zu %jd %td %llu %ld %s", 0, 0, 0, 0, std::size_t{0},
                           std::intmax_t{0}, std::ptrdiff_t{0}, 0ULL, 0L, pszText),
                  nExpected);
        EXPECT_EQ(Validate("%Lf %d %d %d %d %d %Lg %p %c %s", 0.0L, 0, 0, 0, 0, 0, 0.0L, nullptr, 0, pszText),
                  nExpected);
        EXPECT_EQ(Validate("%a %A %F %g %e %f %E %G %f %s", 0., 0., 0., 0., 0., 0., 0., 0., 0., pszText),
                  nExpected);
    }
}

TEST(Snprintf, NeverPassesTheBuffer)
{
    char buffer[9];
    std::memset(buffer, '#', sizeof(buffer));
    EXPECT_EQ(Snprintf(buffer, 8, "%s", "12345678901234567890"), 7u);
    EXPECT_STREQ(buffer, "1234567");
    EXPECT_EQ(buffer[8], '#');
    EXPECT_EQ(Snprintf(buffer, 8, "%d", 42), 2u);
    EXPECT_STREQ(buffer, "42");
    EXPECT_EQ(Snprintf(buffer, 0, "%d", 7), 0u);
    EXPECT_STREQ(buffer, "42");

    // A wide character that the C locale can't write makes the platform's function fail.
    std::memset(buffer, '#', sizeof(buffer));
    EXPECT_EQ(Snprintf(buffer, 8, "%ls", L"\x20AC"), 7u);
    EXPECT_EQ(buffer[7], '\0');
    EXPECT_EQ(buffer[8], '#');
}

TEST(NoCase, Compares)
{
    EXPECT_LT(Stricmp("abc", "ABD"), 0);
    EXPECT_EQ(Stricmp("abc", "ABC"), 0);
    EXPECT_GT(Stricmp("abc", "AB"), 0);
    EXPECT_GT(Stricmp("\xE9", "z"), 0);
    EXPECT_GT(Stricmp("_", "a"), 0); // upper case is compared, and '_' lies behind 'A'
    EXPECT_EQ(Strnicmp("abcX", "ABCy", 3), 0);
    EXPECT_LT(Strnicmp("abcX", "ABCy", 4), 0);
    EXPECT_EQ(Strnicmp("ab", "AB", 10), 0);
    EXPECT_EQ(Strnicmp("a", "b", 0), 0);
}

TEST(NoCase, Finds)
{
    const char* const pszText = "Hello World";
    EXPECT_EQ(Stristr(pszText, "WORLD"), pszText + 6);
    EXPECT_EQ(Stristr(pszText, "lo w"), pszText + 3);
    EXPECT_EQ(Stristr(pszText, "worlds"), nullptr);
    EXPECT_EQ(Stristr(pszText, ""), pszText);
    EXPECT_EQ(Strnistr(pszText, "WORLD", 8), nullptr);
    EXPECT_EQ(Strnistr(pszText, "WORLD", 10), nullptr);
    EXPECT_EQ(Strnistr(pszText, "WORLD", 11), pszText + 6);
    EXPECT_EQ(Strnistr(pszText, "H", -1), nullptr);
}

} // namespace
