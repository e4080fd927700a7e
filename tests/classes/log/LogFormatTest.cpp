#include "LogFormat.h"
#include "LogPrintf.h"

#include "utillib/DuzText.h"

#include <gtest/gtest.h>

#include <climits>
#include <cstdarg>
#include <cstdlib>
#include <string>

namespace {

constexpr std::timespec TIME{1'797'170'702, 48'999'999}; // 2026-12-13 14:05:02 UTC

class Format : public testing::Test {
  protected:
    Format()
    {
        setenv("TZ", "EST5", 1);
        tzset();
        mClock.Set(TIME);
    }
    std::string Line(CKPCAFLogFormat format, _REVUD_SUBMODULE_TYPE subModule, _DUZ_TRACE_LEVEL level,
                     const char* pszText) const
    {
        std::string line;
        LogFormat::Get(format).AppendLine(line, mClock, {level, subModule, TIME, pszText});
        return line;
    }

    LogClock mClock;
};

TEST_F(Format, Text)
{
    const auto Text = [&](_REVUD_SUBMODULE_TYPE subModule, _DUZ_TRACE_LEVEL level, const char* pszText) {
        return Line(CKPCAFLogFormat::Text, subModule, level, pszText);
    };
    EXPECT_EQ(Text(REVUD_SUBMODULE_KPLT, KPMSG, "text"), "2026-12-13 09:05:02.048-0500 KPLT MSG text\n");
    EXPECT_EQ(Text(REVUD_SUBMODULE_SERVICE, KPERR, "\033[31mred\033[m, plain"),
              "2026-12-13 09:05:02.048-0500 SER  ERR red, plain\n");
    EXPECT_EQ(Text(static_cast<_REVUD_SUBMODULE_TYPE>(64), KPLV3, "cut \033[31"),
              "2026-12-13 09:05:02.048-0500 M64  3 cut \n");
}

TEST_F(Format, ClockFollowsMinutesAndDays)
{
    mClock.Set({TIME.tv_sec + 54 * 60 + 58, 0});
    EXPECT_EQ(mClock.DateTime(), "2026-12-13 10:00:00.000-0500");
    mClock.Set({TIME.tv_sec + 14 * 3600 + 54 * 60 + 57, 999'000'000});
    EXPECT_EQ(mClock.DateTime(), "2026-12-13 23:59:59.999-0500");
    mClock.Set({TIME.tv_sec + 14 * 3600 + 54 * 60 + 58, 0});
    EXPECT_EQ(mClock.Date(), "2026-12-14");
    EXPECT_EQ(mClock.Time(), "00:00:00.000-0500");
}

TEST_F(Format, Xml)
{
    const std::string strStart =
        "<trace date=\"2026-12-13\" time=\"09:05:02.048-0500\" mod=\"BASE\" level=\"MSG\" color=\"";
    struct Case {
        const char* mpszText;
        const char* mpszXml;
    };
    for (const Case& testCase : {
             Case{"\033[33mwarning\033[m", "yellow\">warning"},
             Case{"\033[mplain", "\">plain"},
             Case{"<a> & \"b\"\ttab", "\">&lt;a&gt; &amp; &quot;b&quot;\ttab"},
             Case{"bell \a, caf\u00E9 \u20AC \U0001F600", "\">bell \uFFFD, caf\u00E9 \u20AC \U0001F600"},
             // Latin-1, a lone and a missing continuation, too long a form, a surrogate, U+FFFF, too large.
             Case{"\xE9t\xE9", "\">\uFFFDt\uFFFD"},
             Case{"\x80.\xE2\x82", "\">\uFFFD.\uFFFD\uFFFD"},
             Case{"\xC0\x80.\xE0\x80\x80", "\">\uFFFD\uFFFD.\uFFFD\uFFFD\uFFFD"},
             Case{"\xED\xA0\x80", "\">\uFFFD\uFFFD\uFFFD"},
             Case{"\xEF\xBF\xBF", "\">\uFFFD\uFFFD\uFFFD"},
             Case{"\xF4\x90\x80\x80", "\">\uFFFD\uFFFD\uFFFD\uFFFD"},
         })
        EXPECT_EQ(Line(CKPCAFLogFormat::Xml, REVUD_SUBMODULE_BASE, KPMSG, testCase.mpszText),
                  strStart + testCase.mpszXml + "</trace>\n");
}

// Both formatters get the same arguments.
__attribute__((format(printf, 2, 3))) void ExpectSame(std::uint32_t un32Size, const char* pszFormat, ...)
{
    char aOurs[256];
    char aExpected[256];
    va_list args;
    va_start(args, pszFormat);
    va_list again;
    va_copy(again, args);
    const std::uint32_t un32Ours = LogPrintf(aOurs, un32Size, pszFormat, args);
    const std::uint32_t un32Expected = Vsnprintf(aExpected, un32Size, pszFormat, again);
    va_end(again);
    va_end(args);
    EXPECT_EQ(un32Ours, un32Expected) << pszFormat;
    EXPECT_STREQ(aOurs, aExpected) << pszFormat;
}

TEST(LogPrintf, IsPrintf)
{
    for (const std::uint32_t un32Size : {256u, 20u, 10u, 4u, 1u}) {
        ExpectSame(un32Size, "plain, 100%%, %s|%s", "a text that is longer than some", "");
        ExpectSame(un32Size, "%u %d %i %x %X", UINT_MAX, INT_MIN, INT_MAX, 0xabcdef01u, 0xabcdef01u);
        ExpectSame(un32Size, "%lu %ld %lx %llu %lld %llX", ULONG_MAX, LONG_MIN, 0xfedcba9876543210ul,
                   ULLONG_MAX, LLONG_MIN, 0xfedcba9876543210ull);
        ExpectSame(un32Size, "0x%08X|%02x|%5u|%5d|%3u|%010lu|%05d|%u", 0xABCu, 0x123u, 42u, -42, 12345u, 7ul,
                   -42, 0u);
        // What the C library has to do, in the middle of what it hasn't.
        ExpectSame(un32Size, "%u %-5u|%.3s|%*d|%5s|%c|%hhu|%.2f|%zu|%s", 1u, 2u, "abcdef", 4, 3, "x", 'c',
                   300 & 0xFF, 1.5, sizeof(int), "end");
        ExpectSame(un32Size, "%u %p %123u", 1u, static_cast<void*>(nullptr), 5u);
    }
}

} // namespace
