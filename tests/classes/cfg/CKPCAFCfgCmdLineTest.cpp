#include "classes/cfg/CKPCAFCfgCmdLine.h"

#include "../common/LogCapture.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

DUZ_RESULT Parse(CKPCAFCfgCmdLine& cmdLine, std::vector<std::string> args)
{
    std::vector<char*> pointers{args.front().data()};
    for (std::size_t i = 1; i < args.size(); ++i)
        pointers.push_back(args[i].data());
    return cmdLine.ParseCmdLineArgs(static_cast<int>(pointers.size()), pointers.data());
}

} // namespace

TEST(CKPCAFCfgCmdLine, TakesItsOptionsAndSkipsTheOthers)
{
    CKPCAFCfgCmdLine cmdLine;
    EXPECT_EQ(Parse(cmdLine, {"tool",  "-ss7", "-name", "Tool",       "-D",       "-db",        "-c",
                              "a.xml", "-gw",  "65535", "-gw_addr_0", "10.0.0.1", "-gw_addr_1", "10.1.0.1",
                              "-port", "-d",   "-pid",  "-c",         "-adapter", "a,B,,c"}),
              DUZ_RESULT_OK);
    EXPECT_EQ(cmdLine.mstrApplicationName, "Tool");
    EXPECT_EQ(cmdLine.mfDb, 1u);
    EXPECT_EQ(cmdLine.mfDaemon, 0u) << "-D is no option, and -d was the value of another";
    EXPECT_EQ(cmdLine.mstrConfigFile, "a.xml");
    EXPECT_EQ(cmdLine.mstrDbConfigFile, "");
    EXPECT_EQ(cmdLine.mun16GwPort, 65535);
    EXPECT_EQ(cmdLine.mstrGwAddress0, "10.0.0.1");
    EXPECT_EQ(cmdLine.mstrGwAddress1, "10.1.0.1");
    EXPECT_EQ(cmdLine.mstrAdapter, "a,B,,c");
    EXPECT_EQ(cmdLine.mstrAdapters, (std::vector<CKPCAFString>{"a", "B", "c"}));
}

TEST(CKPCAFCfgCmdLine, SaysWhatIsWrong)
{
    LogCapture log;
    CKPCAFCfgCmdLine cmdLine;
    EXPECT_EQ(Parse(cmdLine, {"tool"}), DUZ_RESULT_INVALID_PARAM);
    EXPECT_TRUE(log.Contains("No parameter to parse on the command line"));
    for (const char* const pszOption :
         {"-name", "-c", "-gw", "-gw_addr_0", "-gw_addr_1", "-port", "-pid", "-adapter"}) {
        EXPECT_EQ(Parse(cmdLine, {"tool", pszOption}), DUZ_RESULT_INVALID_PARAM);
        EXPECT_TRUE(log.Contains(("Missing argument for option '" + std::string(pszOption) + "'").c_str()));
    }
}

TEST(CKPCAFCfgCmdLine, RefusesAPortInsteadOfCuttingItAndReadsOn)
{
    LogCapture log;
    for (const char* const pszPort : {"65536", "77894", "-1", "port", ""}) {
        CKPCAFCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, {"tool", "-gw", pszPort, "-c", "a.xml"}), DUZ_RESULT_INVALID_PARAM);
        EXPECT_EQ(cmdLine.mun16GwPort, 0) << pszPort;
        EXPECT_EQ(cmdLine.mstrConfigFile, "a.xml");
    }
    EXPECT_TRUE(log.Contains("'77894' for option '-gw'"));
}

TEST(CKPCAFCfgCmdLine, StopsAtHelp)
{
    for (const char* const pszHelp : {"-help", "--help", "/?", "?"}) {
        LogCapture log;
        CKPCAFCfgCmdLine cmdLine;
        EXPECT_EQ(Parse(cmdLine, {"tool", "-d", pszHelp, "-db"}), DUZ_RESULT_FAIL);
        EXPECT_EQ(cmdLine.mfDaemon, 1u);
        EXPECT_EQ(cmdLine.mfDb, 0u);
        EXPECT_TRUE(log.Contains("Options available:"));
        EXPECT_TRUE(log.Contains("-gw_addr_1"));
    }
}
