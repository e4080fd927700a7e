// Where the host library's parameters come from: the command line goes before the configuration file, the
// file before the environment, and so it stays when the file is read again.
#include "classes/RevudGlobal.h"

#include "cfg/TempDir.h"
#include "classes/cfg/CKPCAFCfgFileXml.h"
#include "classes/comm/CKPCAFComm.h"
#include "classes/dao/CKPCAFAppCommonParamsDaoXml.h"
#include "common/LogCapture.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// An application as far as it concerns the connection.
class Application {
  public:
    Application() { EXPECT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK); }
    ~Application() { EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK); }

    void Load(const std::string& attributes)
    {
        mpFile->SetDbName(
            mDir.Write("app.xml", "<app><params><comm " + attributes + "/></params></app>").c_str());
        ASSERT_EQ(mpFile->Open(CKPCAF_CFG_MODE_READ), DUZ_RESULT_OK);
        ASSERT_EQ(mDao.GetParams(mCommParams, 1), DUZ_RESULT_OK);
        mCommParams.Apply(mCmdLine);
        CKPCAFGlobalsParams params;
        params.mfStartComm = 0;
        params.mpCommParams = &mCommParams;
        ASSERT_EQ(REVUD::GlobalSetParam(params), DUZ_RESULT_OK);
    }
    // Port, both addresses, and the further gateways with their ports.
    static std::string Used()
    {
        _DUZ_LIB_PARAMS params{};
        DUZGetLibParams(CKPCAFComm::GetHostLibInstance(), &params);
        CKPCAFComm::ReleaseHostLibInstance();
        std::string text =
            std::to_string(params.aun16GwPorts[0]) + " " + params.szGwAddress0 + " " + params.szGwAddress1;
        for (std::uint32_t i = 0; i < params.un32NbExtraGwAddr; ++i)
            text += std::string(" ") + params.paExtraGwAddr[i].szFirst + ":" +
                    std::to_string(params.paExtraGwAddr[i].un16Port);
        return text;
    }

    CKPCAFCfgCmdLine mCmdLine;

  private:
    TempDir mDir;
    LogCapture mLog;
    CKPCAFPtr<IKPCAFCfgFile> mpFile{new CKPCAFCfgFileXml("", 0)};
    CKPCAFAppCommonParamsDaoXml mDao{mpFile, "app"};
    CKPCAFCommParams mCommParams;
};

class HostLibParams : public testing::Test {
  protected:
    HostLibParams()
    {
        setenv("DUZ_GW_PORT", "1001", 1);
        setenv("DUZ_GW_ADDRESS_0", "192.0.2.1", 1);
        setenv("DUZ_GW_ADDRESS_1", "192.0.2.2", 1);
        setenv("DUZ_GW_REMOTE_ADDR", "(192.0.2.3:0)", 1);
    }
    ~HostLibParams() override
    {
        for (const char* const pszName :
             {"DUZ_GW_PORT", "DUZ_GW_ADDRESS_0", "DUZ_GW_ADDRESS_1", "DUZ_GW_REMOTE_ADDR"})
            unsetenv(pszName);
    }

    Application mApplication;
};

} // namespace

TEST_F(HostLibParams, TheEnvironmentFillsWhatNobodyElseSays)
{
    mApplication.Load("pollDelayMs='2000'");
    EXPECT_EQ(Application::Used(), "1001 192.0.2.1 192.0.2.2 192.0.2.3:1001");
    mApplication.Load("pollDelayMs='1000'");
    EXPECT_EQ(Application::Used(), "1001 192.0.2.1 192.0.2.2 192.0.2.3:1001");
    mApplication.Load("gwPort='2001' remoteAddr='(192.0.2.13:5)'");
    EXPECT_EQ(Application::Used(), "2001 192.0.2.1 192.0.2.2 192.0.2.13:5");
    mApplication.Load("gwPort='2002' remoteAddr=''");
    EXPECT_EQ(Application::Used(), "2002 192.0.2.1 192.0.2.2 192.0.2.3:2002");
}

TEST_F(HostLibParams, TheFileGoesBeforeTheEnvironment)
{
    const std::string ATTRIBUTES = "gwPort='2001' gwAddress0='192.0.2.11' remoteAddr='(192.0.2.13:0)'";
    for (int i = 0; i < 2; ++i) {
        mApplication.Load(ATTRIBUTES);
        EXPECT_EQ(Application::Used(), "2001 192.0.2.11 192.0.2.2 192.0.2.13:2001");
    }
}

TEST_F(HostLibParams, TheCommandLineGoesBeforeTheFile)
{
    mApplication.mCmdLine.mun16GwPort = 3001;
    mApplication.mCmdLine.mstrGwAddress1 = "192.0.2.22";
    for (const char* const pszPort : {"2001", "2002"}) {
        mApplication.Load("gwPort='" + std::string(pszPort) +
                          "' gwAddress0='192.0.2.11' gwAddress1='192.0.2.12'");
        EXPECT_EQ(Application::Used(), "3001 192.0.2.11 192.0.2.22 192.0.2.3:3001");
    }
}
