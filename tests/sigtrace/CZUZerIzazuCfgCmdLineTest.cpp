#include "CZUZerIzazuCfgCmdLine.h"

#include "../classes/common/LogCapture.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

DUZ_RESULT Parse(CZUZerIzazuCfgCmdLine& cmdLine, const std::string& line)
{
    std::vector<std::string> args{"tool"};
    for (std::size_t at = 0; at < line.size();) {
        const std::size_t end = std::min(line.find(' ', at), line.size());
        args.push_back(line.substr(at, end - at));
        at = end + 1;
    }
    std::vector<char*> pointers;
    for (std::string& arg : args)
        pointers.push_back(arg.data());
    return cmdLine.ParseCmdLineArgs(static_cast<int>(pointers.size()), pointers.data());
}

// The protocols that are on, and the other choices that differ from the defaults.
std::string Choices(const CZUZerIzazuCfgCmdLine& c)
{
    std::string text;
    for (const auto& [fOn, pszName] : {std::pair{c.mfSs7, "ss7 "},
                                       {c.mfIsdn, "isdn "},
                                       {c.mfCasr2, "casr2 "},
                                       {c.mfIp, "ip "},
                                       {c.mfH248, "h248 "},
                                       {!c.mfPcap, "text "},
                                       {c.mfStdout, "stdout "},
                                       {c.mfOldIsdn, "old "},
                                       {c.mfCasr2Extended, "extended "},
                                       {!c.mfRegroup, "single "}})
        text += fOn ? pszName : "";
    return text;
}

} // namespace

TEST(CZUZerIzazuCfgCmdLine, ChoosesWhatToTraceAndHow)
{
    const struct {
        const char* pszLine;
        const char* pszChoices;
    } CASES[] = {
        {"other", "ss7 isdn casr2 ip h248 "},
        {"-SS7 -Isdn", "ss7 isdn "},
        {"-lapd", "isdn "},
        {"-casr2 -x", "casr2 extended "},
        {"-ip", "ip "},
        {"-h248 -sip", "ip h248 "},
        {"-c a.xml", ""},
        {"-ss7 -c a.xml", "ss7 "},
        {"-single", "ss7 isdn casr2 ip h248 single "},
        {"-ss7 -single -regroup -format -cap", "ss7 "},
        {"-isdn -old -format", "isdn text old "},
        {"-isdn -format -old", "isdn old "},
        {"-ss7 -Stdout -single", "ss7 stdout "},
        {"-c a.xml -stdout", "stdout "},
    };
    for (const auto& c : CASES) {
        CZUZerIzazuCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, c.pszLine), DUZ_RESULT_OK) << c.pszLine;
        EXPECT_EQ(Choices(cmdLine), c.pszChoices) << c.pszLine;
    }
}

TEST(CZUZerIzazuCfgCmdLine, ReadsTheDuration)
{
    const struct {
        const char* pszLine;
        std::uint32_t un32DurationMs;
    } CASES[] = {
        {"-e 3000", 3000},
        {"-e 0x3E8", 1000},
        {"-e 0", 0},
        {"-e -1", 0xFFFFFFFF},
        {"-e 4294967296", 0xFFFFFFFF},
        {"-ss7 -e", 0xFFFFFFFF},
        {"-e 1 -E 2", 2},
    };
    for (const auto& c : CASES) {
        CZUZerIzazuCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, c.pszLine), DUZ_RESULT_OK) << c.pszLine;
        EXPECT_EQ(cmdLine.mun32DurationMs, c.un32DurationMs) << c.pszLine;
    }
    LogCapture log;
    for (const char* const pszLine : {"-e abc", "-e 10s", "-e -ss7"}) {
        CZUZerIzazuCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, pszLine), DUZ_RESULT_INVALID_PARAM) << pszLine;
    }
    EXPECT_TRUE(log.Contains("Invalid argument '10s' for option '-e'"));
}

TEST(CZUZerIzazuCfgCmdLine, RefusesWhatCantWork)
{
    const struct {
        const char* pszLine;
        const char* pszReason;
    } CASES[] = {
        {"", "No parameter to parse on the command line"},
        {"-stdout", "Only one (1) protocol is allowed at a time when \"stdout\" mode is being used"},
        {"-stdout -ss7 -ip", "Only one (1) protocol is allowed at a time"},
        {"-ss7 -adapter", "Missing argument for option '-adapter'"},
        {"-gw port -ss7", "Invalid argument 'port' for option '-gw'"},
    };
    for (const auto& c : CASES) {
        LogCapture log;
        CZUZerIzazuCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, c.pszLine), DUZ_RESULT_INVALID_PARAM) << c.pszLine;
        EXPECT_TRUE(log.Contains(c.pszReason)) << c.pszLine;
    }
}

TEST(CZUZerIzazuCfgCmdLine, HelpGoesFirst)
{
    for (const char* const pszLine :
         {"-help", "--help", "-h", "-?", "/h", "/?", "?", "-HELP", "-name -help", "-stdout -gw x -h"}) {
        LogCapture log;
        CZUZerIzazuCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, pszLine), DUZ_RESULT_FAIL) << pszLine;
        EXPECT_TRUE(log.Contains("   -e XXXX        Execution time in milliseconds")) << pszLine;
        EXPECT_TRUE(log.Contains("\n                  Examples:\n")) << pszLine;
    }
}

TEST(CZUZerIzazuCfgCmdLine, KeepsTheTextsOfTheCommonOptions)
{
    CZUZerIzazuCfgCmdLine cmdLine;
    EXPECT_EQ(Parse(cmdLine, "-SS7 -adapter board_1 -name MyTool -c Dir/My.xml -D"), DUZ_RESULT_OK);
    EXPECT_EQ(cmdLine.mstrAdapter, "BOARD_1");
    EXPECT_EQ(cmdLine.mstrApplicationName, "MyTool");
    EXPECT_EQ(cmdLine.mstrConfigFile, "Dir/My.xml");
    EXPECT_EQ(cmdLine.mfDaemon, 0u) << "the common options keep their case";
}
