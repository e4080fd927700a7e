#include "classes/comm/CKPCAFComm.h"

#include "../../board/BoardProcess.h"
#include "../common/LogCapture.h"
#include "hostlib/DuzApi.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <thread>

namespace {

class CKPCAFCommTest : public testing::Test {
  protected:
    CKPCAFCommTest()
    {
        mParams.mstrApplicationName = "comm test";
        mParams.mun16GwPort = 23580;
        std::strcpy(mParams.mszGwAddress0, "127.0.0.1");
    }
    ~CKPCAFCommTest() override { EXPECT_EQ(CKPCAFComm::Uninit(), DUZ_RESULT_OK); }

    // As the library has them now.
    static _DUZ_LIB_PARAMS LibParams()
    {
        _DUZ_LIB_PARAMS params{};
        EXPECT_EQ(DUZGetLibParams(CKPCAFComm::GetHostLibInstance(), &params), DUZ_RESULT_API_OK);
        CKPCAFComm::ReleaseHostLibInstance();
        return params;
    }

    LogCapture mLog;
    CKPCAFCommParams mParams;
};

} // namespace

TEST_F(CKPCAFCommTest, WithoutAConnectionThereIsNothingToBorrow)
{
    std::uint32_t un32Port = 1;
    EXPECT_EQ(CKPCAFComm::GetHostLibInstance(), nullptr);
    CKPCAFComm::ReleaseHostLibInstance();
    EXPECT_EQ(CKPCAFComm::GetGwPort(&un32Port), DUZ_RESULT_FAIL);
    EXPECT_EQ(un32Port, 0u);
    EXPECT_EQ(mLog.Text(), "");
    EXPECT_EQ(CKPCAFComm::Start(), DUZ_RESULT_NOT_READY);
    EXPECT_EQ(CKPCAFComm::SetParam(mParams), DUZ_RESULT_NOT_READY);
}

TEST_F(CKPCAFCommTest, ALentLibraryStaysOpen)
{
    ASSERT_EQ(CKPCAFComm::Init(mParams), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFComm::Init(mParams), DUZ_RESULT_INVALID_OPERATION);
    const DUZ_LIB_HANDLE hLib = CKPCAFComm::GetHostLibInstance();
    ASSERT_NE(hLib, nullptr);
    EXPECT_EQ(CKPCAFComm::Uninit(), DUZ_RESULT_INVALID_STATE);
    EXPECT_TRUE(mLog.Contains("BUG"));
    EXPECT_EQ(DUZPollLibrary(hLib), DUZ_RESULT_API_OK);

    CKPCAFComm::ReleaseHostLibInstance();
    mLog.Text();
    CKPCAFComm::ReleaseHostLibInstance();
    EXPECT_TRUE(mLog.Contains("CKPCAFComm::ReleaseHostLibInstance() called too many times!"));
}

// The library's callbacks borrow the handle too, and changes of the library wait for them.
TEST_F(CKPCAFCommTest, LendsTheHandleToCallbacksDuringChanges)
{
    ASSERT_EQ(CKPCAFComm::Init(mParams), DUZ_RESULT_OK);
    static std::atomic<std::uint32_t> snNbLoans;
    snNbLoans = 0;
    _DUZ_LIB_PARAMS params = LibParams();
    params.pFctErrorPrint = [](void*, DUZ_LIB_HANDLE, const char*) {
        if (CKPCAFComm::GetHostLibInstance())
            ++snNbLoans;
        CKPCAFComm::ReleaseHostLibInstance();
    };
    ASSERT_EQ(DUZModifLibParams(CKPCAFComm::GetHostLibInstance(), &params), DUZ_RESULT_API_OK);
    CKPCAFComm::ReleaseHostLibInstance();

    CKPCAFCommParams wrong = mParams;
    wrong.mun32AdapterDownDelayMs = wrong.mun32NetworkDownDelayMs;
    while (snNbLoans < 1000) {
        EXPECT_TRUE(DuzFailed(CKPCAFComm::SetParam(wrong)));
        EXPECT_EQ(CKPCAFComm::SetParam(mParams), DUZ_RESULT_OK);
    }
    // What is printed from now on borrows nothing that the end would have to wait for.
    params = LibParams();
    params.pFctErrorPrint = nullptr;
    ASSERT_EQ(DUZModifLibParams(CKPCAFComm::GetHostLibInstance(), &params), DUZ_RESULT_API_OK);
    CKPCAFComm::ReleaseHostLibInstance();
}

TEST_F(CKPCAFCommTest, ConnectsWhenItIsStarted)
{
    ASSERT_EQ(CKPCAFComm::Init(mParams), DUZ_RESULT_OK);
    EXPECT_EQ(LibParams().fEnableHostComm, 0u);
    EXPECT_EQ(LibParams().fDisableAdapterComm, 1u);
    EXPECT_EQ(CKPCAFComm::SetParam(mParams), DUZ_RESULT_OK);
    EXPECT_EQ(LibParams().fEnableHostComm, 0u);
    EXPECT_EQ(CKPCAFComm::Start(), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFComm::SetParam(mParams), DUZ_RESULT_OK);
    EXPECT_EQ(LibParams().fEnableHostComm, 1u);
    EXPECT_EQ(LibParams().fDisableAdapterComm, 0u);
}

TEST_F(CKPCAFCommTest, FindsAnAdapterAfterTheStart)
{
    board::BoardProcess simulated;
    mParams.mszGwAddress0[0] = '\0';
    mParams.mun16GwPort = simulated.udpPort();
    mParams.mstrRemoteAddr = "(127.0.0.2/127.0.0.3:0)";
    ASSERT_EQ(CKPCAFComm::Init(mParams), DUZ_RESULT_OK);
    ASSERT_EQ(CKPCAFComm::Start(), DUZ_RESULT_OK);
    const DUZ_LIB_HANDLE hLib = CKPCAFComm::GetHostLibInstance();
    const auto CountAdapters = [hLib] {
        std::uint32_t un32Count = 0;
        DUZ_ADAPTER_HANDLE hAdapter = 0;
        DUZGetAdaptersList(hLib, 1, &un32Count, &hAdapter);
        return un32Count;
    };
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
    while (CountAdapters() == 0 && std::chrono::steady_clock::now() < end)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_EQ(CountAdapters(), 1u);
    CKPCAFComm::ReleaseHostLibInstance();
}

TEST_F(CKPCAFCommTest, ChangesWhatCanChangeAndSaysWhatCant)
{
    mParams.mstrRemoteAddr = "(10.0.0.1/10.1.0.1:0)(10.0.0.2:5000)";
    ASSERT_EQ(CKPCAFComm::Init(mParams), DUZ_RESULT_OK);
    const auto ExpectGateways = [](std::uint32_t un32FirstPort) {
        const _DUZ_LIB_PARAMS params = LibParams();
        ASSERT_EQ(params.un32NbExtraGwAddr, 2u);
        EXPECT_EQ(params.paExtraGwAddr[0].un16Port, un32FirstPort);
        EXPECT_EQ(params.paExtraGwAddr[1].un16Port, 5000);
    };
    ExpectGateways(23580);

    mParams.mun32PollDelayMs = 1000;
    mParams.mun16GwPort = 23581;
    mLog.Text();
    EXPECT_EQ(CKPCAFComm::SetParam(mParams), DUZ_RESULT_OK);
    EXPECT_EQ(mLog.Text(), "");
    EXPECT_EQ(LibParams().NetworkRedundancy.un32PollDelayMs, 1000u);
    std::uint32_t un32Port = 0;
    EXPECT_EQ(CKPCAFComm::GetGwPort(&un32Port), DUZ_RESULT_OK);
    EXPECT_EQ(un32Port, 23581u);
    ExpectGateways(23581);

    std::strcpy(mParams.mszGwAddress0, "127.0.0.2");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(CKPCAFComm::SetParam(mParams), DUZ_RESULT_OK);
        EXPECT_NE(mLog.Text().find("next start"), std::string::npos);
        EXPECT_STREQ(LibParams().szGwAddress0, "127.0.0.1");
    }
}

TEST_F(CKPCAFCommTest, RefusesWhatTheLibraryWouldRefuse)
{
    mParams.mstrRemoteAddr = "(10.0.0.1)";
    EXPECT_TRUE(DuzFailed(CKPCAFComm::ValidateParam(mParams)));
    EXPECT_TRUE(DuzFailed(CKPCAFComm::Init(mParams)));
    mParams.mstrRemoteAddr = "";
    mParams.mun32AdapterDownDelayMs = mParams.mun32NetworkDownDelayMs;
    EXPECT_TRUE(DuzFailed(CKPCAFComm::ValidateParam(mParams)));
    EXPECT_TRUE(DuzFailed(CKPCAFComm::Init(mParams)));
    EXPECT_EQ(CKPCAFComm::IsInitialized(), 0u);
}
