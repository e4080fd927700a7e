#include "classes/dao/CKPCAFAppCommonParamsDaoXml.h"

#include "../cfg/TempDir.h"
#include "../common/LogCapture.h"
#include "classes/cfg/CKPCAFCfgFileXml.h"

#include <gtest/gtest.h>

#include <cstring>
#include <string>

namespace {

class CommonParamsTest : public testing::Test {
  protected:
    void Load(const std::string& params)
    {
        mpFile->SetDbName(mDir.Write("tool.xml", "<tool>\n<params>\n" + params + "</params></tool>").c_str());
        ASSERT_EQ(mpFile->Open(CKPCAF_CFG_MODE_READ), DUZ_RESULT_OK);
    }

    TempDir mDir;
    LogCapture mLog;
    CKPCAFPtr<IKPCAFCfgFile> mpFile{new CKPCAFCfgFileXml("", 0)};
    CKPCAFAppCommonParamsDaoXml mDao{mpFile, "tool"};
    CKPCAFLogParams mLogParams;
    CKPCAFCommParams mComm;
    CKPCAFCliParams mCli;
};

} // namespace

TEST_F(CommonParamsTest, NeedsAnOpenFile)
{
    EXPECT_EQ(CKPCAFAppCommonParamsDaoXml({}, "tool").Init(), DUZ_RESULT_INVALID_STATE);
    EXPECT_EQ(mDao.Init(), DUZ_RESULT_INVALID_STATE);
    EXPECT_EQ(mDao.GetParams(mCli), DUZ_RESULT_INVALID_STATE);
    Load("");
    EXPECT_EQ(mDao.Init(), DUZ_RESULT_OK);
}

TEST_F(CommonParamsTest, ReadsWhatIsThereAndLeavesTheRest)
{
    Load("<log path='/tmp/x' format='xml' console='off' level='3' maxFileSize='10240' maxFilesPerDay='7'"
         " compress='0'><submodule id='4' level='0'/><submodule id='64' level='4'/></log>"
         "<comm gwPort='5000' gwAddress0='10.0.0.1' remoteAddr='(10.0.0.9:0)' pollDelayMs='1000'"
         " adapterDownDelayMs='11000'/>"
         "<cli maxPromptLines='5' showLogWindow='0' hideCommandLine='1' minRefreshMs='60' maxRefreshMs='300'"
         " clsDelay='11' logLines='500' remoteControl='1' headless='1'/>");
    EXPECT_EQ(mDao.GetParams(mLogParams), DUZ_RESULT_OK);
    EXPECT_EQ(mLogParams.mstrPath, "/tmp/x");
    EXPECT_EQ(mLogParams.mFormat, CKPCAFLogFormat::Xml);
    EXPECT_EQ(mLogParams.mfConsoleEcho, 0u);
    EXPECT_EQ(mLogParams.mLevel, KPLV3);
    EXPECT_EQ(mLogParams.mun32MaxFileSize, 10240u);
    EXPECT_EQ(mLogParams.mun32MaxFilesPerDay, 7u);
    EXPECT_EQ(mLogParams.mfCompress, 0u);
    EXPECT_EQ(mLogParams.maSubModuleLevels[4], KPLV0);
    EXPECT_EQ(mLogParams.maSubModuleLevels[5], CKPCAFLogParams::COMMON_LEVEL);
    EXPECT_EQ(mLogParams.maSubModuleLevels[64], KPLV4);

    std::strcpy(mComm.mszGwAddress1, "10.1.0.1");
    EXPECT_EQ(mDao.GetParams(mComm, 1), DUZ_RESULT_OK);
    EXPECT_EQ(mComm.mun16GwPort, 5000);
    EXPECT_STREQ(mComm.mszGwAddress0, "10.0.0.1");
    EXPECT_STREQ(mComm.mszGwAddress1, "10.1.0.1");
    EXPECT_EQ(mComm.mstrRemoteAddr, "(10.0.0.9:0)");
    EXPECT_EQ(mComm.mun32PollDelayMs, 1000u);
    EXPECT_EQ(mComm.mun32NetworkDownDelayMs, 4500u);
    EXPECT_EQ(mComm.mun32AdapterDownDelayMs, 11000u);

    EXPECT_EQ(mDao.GetParams(mCli), DUZ_RESULT_OK);
    EXPECT_EQ(mCli.mun32MaxPromptLines, 5u);
    EXPECT_EQ(mCli.mfShowLogWindow, 0u);
    EXPECT_EQ(mCli.mfHideCommandLine, 1u);
    EXPECT_EQ(mCli.mun32MinRefreshMs, 60u);
    EXPECT_EQ(mCli.mun32MaxRefreshMs, 300u);
    EXPECT_EQ(mCli.mun32ClsDelay, 11u);
    EXPECT_EQ(mCli.mun32LogLines, 500u);
    EXPECT_EQ(mCli.mfRemoteControl, 1u);
    EXPECT_EQ(mCli.mfHeadless, 0u) << "a file must not draw a console into the application's output";

    Load("");
    EXPECT_EQ(mDao.GetParams(mLogParams), DUZ_RESULT_OK);
    EXPECT_EQ(mDao.GetParams(mComm, 1), DUZ_RESULT_OK);
    EXPECT_EQ(mDao.GetParams(mCli), DUZ_RESULT_OK);
    EXPECT_EQ(mLogParams.mLevel, KPLV3);
    EXPECT_EQ(mComm.mun16GwPort, 5000);
    EXPECT_EQ(mCli.mun32MaxPromptLines, 5u);
    EXPECT_EQ(mLog.Text(), "");
}

TEST_F(CommonParamsTest, NamesFileAndLineOfAWrongValueAndChangesNothing)
{
    const char* const LOGS[] = {
        "<log path='/tmp/y' level='5'/>",
        "<log path='/tmp/y' format='html'/>",
        "<log path='/tmp/y' maxFileSize='1'/>",
        "<log path='/tmp/y' maxFileSize='104857601'/>",
        "<log path='/tmp/y'><submodule id='65' level='1'/></log>",
        "<log path='/tmp/y'><submodule level='1'/></log>",
        "<log path='/tmp/y'><submodule id='1' level='5'/></log>",
    };
    for (const char* const pszLog : LOGS) {
        Load(pszLog);
        EXPECT_EQ(mDao.GetParams(mLogParams), DUZ_RESULT_INVALID_CONFIG) << pszLog;
        EXPECT_NE(mLog.Text().find("/tool.xml:3)"), std::string::npos) << pszLog;
        EXPECT_EQ(mLogParams.mstrPath, "");
    }
    const std::string longAddress(64, '1');
    const std::string COMMS[] = {
        "<comm pollDelayMs='999' gwPort='65536'/>",
        "<comm pollDelayMs='999' gwAddress0='" + longAddress + "'/>",
        "<comm pollDelayMs='999' adapterDownDelayMs='15001'/>",
        "<comm pollDelayMs='999' remoteAddr='(10.0.0.1)'/>",
    };
    for (const std::string& comm : COMMS) {
        Load(comm);
        EXPECT_EQ(mDao.GetParams(mComm, 1), DUZ_RESULT_INVALID_CONFIG) << comm;
        EXPECT_NE(mLog.Text().find("/tool.xml:3)"), std::string::npos) << comm;
        EXPECT_EQ(mComm.mun32PollDelayMs, 2000u);
    }
}
