#include "Configuration.h"

#include "../classes/cfg/TempDir.h"
#include "../classes/common/LogCapture.h"
#include "classes/common/RevudDataFile.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <cstdio>
#include <filesystem>
#include <string>

namespace {

struct ControllerLog : CKPCAFLogTrace {
    ControllerLog() : CKPCAFLogTrace(REVUD_SUBMODULE_KPLT) {}
    using CKPCAFLogTrace::LogTrace;
    __attribute__((format(printf, 3, 4))) void LogTrace(_DUZ_TRACE_LEVEL, const char* pszFormat, ...) override
    {
        char aLine[1024];
        va_list args;
        va_start(args, pszFormat);
        std::vsnprintf(aLine, sizeof(aLine), pszFormat, args);
        va_end(args);
        Text += std::string(aLine) + "\n";
    }

    std::string Text;
};

class ConfigurationTest : public testing::Test {
  protected:
    ConfigurationTest()
    {
        mCmdLine.mstrConfigFile = (mDir.Path() + "/my.xml").c_str();
        mCmdLine.mstrAdapter = "ALL";
    }

    void Write(const std::string& content)
    {
        mDir.Write("my.xml", "<zuzerizazu>" + content + "</zuzerizazu>");
    }
    DUZ_RESULT Load(Configuration& configuration)
    {
        return configuration.LoadFromXml(mCmdLine.mstrConfigFile, mCmdLine, mLog);
    }
    // With the framework up, but no module.
    DUZ_RESULT Reload(Configuration& configuration)
    {
        EXPECT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK);
        CKPCAFGlobalsParams params;
        const DUZ_RESULT result = configuration.Reload(params, mCmdLine, mLog);
        EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);
        return result;
    }

    TempDir mDir;
    LogCapture mFrameworkLog;
    ControllerLog mLog;
    CZUZerIzazuCfgCmdLine mCmdLine;
};

} // namespace

TEST_F(ConfigurationTest, TheCommandLineHoldsAfterEveryLoad)
{
    Write("<params><log console='1' level='3'/><comm gwPort='1000' gwAddress0='10.0.0.1' "
          "gwAddress1='10.1.0.1'/>"
          "<cli maxPromptLines='1' remoteControl='0' logLines='500'/></params>");
    mCmdLine.mun16GwPort = 5000;
    mCmdLine.mstrGwAddress0 = "10.0.0.2";
    mCmdLine.mstrApplicationName = "my tool";
    mCmdLine.mfStdout = 1;
    Configuration configuration(mCmdLine);
    const auto Check = [&](std::uint32_t un32LogLines, const char* pszGwAddress1) {
        EXPECT_EQ(configuration.mLogParams.mstrApplicationName, "my tool");
        EXPECT_EQ(configuration.mLogParams.mfConsoleEcho, 0u);
        EXPECT_EQ(configuration.mCommParams.mstrApplicationName, "my tool");
        EXPECT_EQ(configuration.mCommParams.mun16GwPort, 5000);
        EXPECT_STREQ(configuration.mCommParams.mszGwAddress0, "10.0.0.2");
        EXPECT_STREQ(configuration.mCommParams.mszGwAddress1, pszGwAddress1);
        EXPECT_EQ(configuration.mCliParams.mun32MaxPromptLines, 4u);
        EXPECT_EQ(configuration.mCliParams.mfRemoteControl, 1u);
        EXPECT_EQ(configuration.mCliParams.mfHeadless, 1u);
        EXPECT_EQ(configuration.mCliParams.mun32LogLines, un32LogLines);
    };
    Check(10000, "");
    EXPECT_EQ(Load(configuration), DUZ_RESULT_OK);
    Check(500, "10.1.0.1");
    EXPECT_EQ(configuration.mLogParams.mLevel, KPLV3);
    EXPECT_EQ(Reload(configuration), DUZ_RESULT_OK);
    Check(500, "10.1.0.1");

    Write("");
    EXPECT_EQ(Reload(configuration), DUZ_RESULT_OK);
    Check(10000, "");
    EXPECT_EQ(configuration.mLogParams.mLevel, KPLV2) << "the file no longer says it";
}

TEST_F(ConfigurationTest, OnlyTheLogOfAManagedToolIsNotTheFilesMatter)
{
    Write("<params><log console='0' level='3'/><comm gwPort='1000'/></params><signaling><h248/></signaling>");
    Configuration configuration(mCmdLine);
    EXPECT_EQ(Load(configuration), DUZ_RESULT_OK);
    EXPECT_EQ(configuration.mLogParams.mfConsoleEcho, 0u);

    mCmdLine.mfDb = 1;
    configuration = Configuration(mCmdLine);
    EXPECT_EQ(Load(configuration), DUZ_RESULT_OK);
    EXPECT_EQ(configuration.mLogParams.mLevel, KPLV2);
    EXPECT_EQ(configuration.mLogParams.mfConsoleEcho, 1u);
    EXPECT_EQ(configuration.mCommParams.mun16GwPort, 1000);
    EXPECT_EQ(configuration.mSigTraceParams.mEntities.size(), 1u);
}

TEST_F(ConfigurationTest, ABadFileLeavesARunningConfigurationAlone)
{
    const std::string GOOD =
        "<params><cli logLines='500'/></params><signaling><sysmgr name='a'/></signaling>";
    const struct {
        const char* pszContent;
        const char* pszError;
        std::size_t NbUsedAtStart; // entities; 0 when the whole file is refused there, too
    } CASES[] = {
        {"<signaling><h248/></signalin>", "my.xml:1: ", 0},
        {"<signaling><h248/><h249/></signaling>", "my.xml:1: ", 0},
        {"<signaling><h248/></signaling><params><log level='7'/></params>", "Load(LogParams) failed", 0},
        {"<signaling><h248/></signaling><params><comm gwPort='70000'/></params>", "Load(CommParams) failed",
         0},
        {"<signaling><sysmgr/><sysmgr/><ss7/></signaling>", "'adapter' value missing", 2},
        {"<signaling><sysmgr/><ip/><h248/></signaling>", "'adapter' value missing", 2},
    };
    for (const auto& test : CASES) {
        Write(GOOD);
        Configuration running(mCmdLine);
        EXPECT_EQ(Load(running), DUZ_RESULT_OK);
        Write(test.pszContent);
        EXPECT_TRUE(DuzFailed(Reload(running))) << test.pszContent;
        EXPECT_TRUE(mFrameworkLog.Contains(test.pszError)) << test.pszContent;
        EXPECT_TRUE(mFrameworkLog.Contains("CZUZerIzazu::ReloadConfig: LoadFromFile failed"));
        EXPECT_EQ(running.mCliParams.mun32LogLines, 500u);
        ASSERT_EQ(running.mSigTraceParams.mEntities.size(), 1u);
        EXPECT_EQ(running.mSigTraceParams.mEntities[0].mstrEntityName, "A");

        Configuration starting(mCmdLine);
        EXPECT_EQ(DuzFailed(Load(starting)), test.NbUsedAtStart == 0) << test.pszContent;
        EXPECT_EQ(starting.mSigTraceParams.mEntities.size(), test.NbUsedAtStart) << test.pszContent;
        mFrameworkLog.Text();
    }
    EXPECT_EQ(mLog.Text.find("reloaded"), std::string::npos);
}

TEST_F(ConfigurationTest, WhatTheFrameworkRefusesIsTakenBack)
{
    Configuration configuration(mCmdLine);
    Write("<signaling><h248/></signaling>");
    CKPCAFGlobalsParams params;
    EXPECT_EQ(configuration.Reload(params, mCmdLine, mLog), DUZ_RESULT_INVALID_STATE) << "it isn't up";
    EXPECT_TRUE(mFrameworkLog.Contains("CZUZerIzazu::ReloadConfig: GlobalSetParam Failed"));
    EXPECT_TRUE(configuration.mSigTraceParams.mEntities.empty());
}

TEST_F(ConfigurationTest, AMissingFileChangesNothing)
{
    Configuration configuration(mCmdLine);
    EXPECT_EQ(Load(configuration), DUZ_RESULT_OK);
    Write("<signaling><h248/></signaling>");
    EXPECT_EQ(Load(configuration), DUZ_RESULT_OK);
    std::filesystem::remove(mDir.Path() + "/my.xml");
    mLog.Text.clear();
    EXPECT_EQ(Reload(configuration), DUZ_RESULT_OK);
    EXPECT_EQ(configuration.mSigTraceParams.mEntities.size(), 1u);
    EXPECT_EQ(mLog.Text.find("Config file (" + mDir.Path() + "/my.xml) not found (using cmd line args)\n"),
              0u);
}

// It also shows what PrintCfg makes of every kind of entity.
TEST_F(ConfigurationTest, TheExampleLoadsAndGivesTheDefaults)
{
    const CKPCAFString strExample = REVUD::FindDataFile("zuzerizazu.xml.example");
    Configuration configuration(mCmdLine);
    const Configuration defaults = configuration;
    EXPECT_EQ(configuration.LoadFromXml(strExample, mCmdLine, mLog), DUZ_RESULT_OK);
    EXPECT_EQ(mFrameworkLog.Text() + mLog.Text, "");

    EXPECT_EQ(configuration.mLogParams.mfConsoleEcho, defaults.mLogParams.mfConsoleEcho);
    EXPECT_EQ(configuration.mLogParams.mLevel, defaults.mLogParams.mLevel);
    EXPECT_EQ(configuration.mLogParams.mun32MaxFileSize, defaults.mLogParams.mun32MaxFileSize);
    EXPECT_EQ(configuration.mLogParams.mun32MaxFilesPerDay, defaults.mLogParams.mun32MaxFilesPerDay);
    EXPECT_EQ(configuration.mLogParams.mfCompress, defaults.mLogParams.mfCompress);
    EXPECT_EQ(configuration.mCommParams.mun16GwPort, defaults.mCommParams.mun16GwPort);
    EXPECT_EQ(configuration.mCommParams.mun32PollDelayMs, defaults.mCommParams.mun32PollDelayMs);
    EXPECT_EQ(configuration.mCliParams.mun32LogLines, defaults.mCliParams.mun32LogLines);
    EXPECT_EQ(configuration.mCliParams.mun32MaxRefreshMs, defaults.mCliParams.mun32MaxRefreshMs);

    EXPECT_EQ(configuration.PrintCfg("x", mCmdLine, mLog), DUZ_RESULT_OK);
    EXPECT_EQ(mLog.Text, "\033[35mCmdLineArgs adapter='ALL' SS7 ISDN CASR2 IP H248 CAP REGROUP\n"
                         "\033[35mx: SS7_LINK_1\n"
                         "\033[35mx: SS7  (adapter=BOARD_1 trk= 1 tsmask=00010000-FF)\n"
                         "\033[35mx: SS7  (adapter=BOARD_1 trk= 2 tsmask=00010000-FE)\n"
                         "\033[35mx: ISDN (adapter=BOARD_1 trk= 3 tsmask=00010000-FF)\n"
                         "\033[35mx: CASR2 (adapter=BOARD_2 trk= 1 ts=0)\n"
                         "\033[35mx: LAPD (adapter=BOARD_1 trk= 4 tsmask=00000002-FF)\n"
                         "\033[35mx: IP  (adapter=BOARD_2 any 255.255.255.255:5060)\n"
                         "\033[35mx: H248 capturing to pcap\n");

    mLog.Text.clear();
    mCmdLine.mfPcap = mCmdLine.mfRegroup = mCmdLine.mfSs7 = mCmdLine.mfIsdn = mCmdLine.mfIp = 0;
    mCmdLine.mfOldIsdn = mCmdLine.mfCasr2Extended = 1;
    configuration.PrintCfg("x", mCmdLine, mLog);
    EXPECT_EQ(mLog.Text.find("\033[35mCmdLineArgs adapter='ALL' OLD CASR2 EXTENDED H248FORMATSINGLE\n"), 0u);
    EXPECT_NE(mLog.Text.find("H248 capturing to text\n"), std::string::npos);
}
