#include "LibContext.h"
#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"

#include <atomic>
#include <cstring>
#include <thread>

namespace {

TEST(Open, CompletesTheCallersRecord)
{
    OpenLibrary lib;
    EXPECT_NE(lib.Params.szHostName[0], '\0');
    const std::string application = lib.Params.szApplicationName;
    EXPECT_EQ(application.substr(0, 12), "Unnamed_app_");
    EXPECT_EQ(application.size(), 20u);
    EXPECT_EQ(application.find_first_not_of("0123456789ABCDEF", 12), std::string::npos);
    EXPECT_STREQ(lib.Params.szVersion, "RELEASE_V2_7_10_RC1");
    EXPECT_EQ(lib.Params.aun16GwPorts[0], 12358);

    _DUZ_LIB_INFO info;
    ASSERT_EQ(DUZGetLibInfo(lib, &info), DUZ_RESULT_API_OK);
    EXPECT_STREQ(info.szHostName, lib.Params.szHostName);
    EXPECT_STREQ(info.szApplicationName, lib.Params.szApplicationName);
    EXPECT_EQ(info.un32HostBuildNumber, DUZ_BUILD_NUMBER);
    EXPECT_EQ(static_cast<std::uint32_t>(info.un64HostId), static_cast<std::uint32_t>(getpid()));
    EXPECT_EQ(lib.Params.un32BuildNumber, static_cast<std::uint32_t>(info.un64HostId));
}

TEST(Open, RefusesWhatItCantUse)
{
    _DUZ_LIB_PARAMS params{};
    auto hLib = reinterpret_cast<DUZ_LIB_HANDLE>(&params);
    testing::internal::CaptureStderr();
    EXPECT_EQ(DUZOpenLib(nullptr, &hLib), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(hLib, nullptr);
    EXPECT_EQ(DUZOpenLib(&params, nullptr), DUZ_RESULT_API_NULL_PARAM);
    hLib = reinterpret_cast<DUZ_LIB_HANDLE>(&params);
    EXPECT_EQ(DUZOpenLib(&params, &hLib), DUZ_RESULT_API_INVALID_TRANSPORT_TYPE);
    EXPECT_EQ(hLib, nullptr);
    EXPECT_EQ(DUZCloseLibEx(&hLib), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "DUZOpenLib: DUZ_RESULT_API_NULL_PARAM\n"
              "DUZOpenLib: DUZ_RESULT_API_NULL_PARAM\n"
              "DUZValidateLibParams: DUZ_RESULT_API_INVALID_TRANSPORT_TYPE\n"
              "DUZOpenLib: DUZValidateLibParams failed\n"
              "DUZCloseLib: DUZ_RESULT_API_INVALID_LIB_HANDLE\n");
}

TEST(Open, CopiesTheExtraGateways)
{
    _DUZ_EXTRA_GW_ADDR aEntries[3]{};
    std::strcpy(aEntries[0].szFirst, "10.0.0.1");
    std::strcpy(aEntries[1].szFirst, "10.0.0.2");
    std::strcpy(aEntries[1].szSecond, "10.1.0.2");
    aEntries[1].un16Port = 999;
    std::memset(aEntries[2].szFirst, 'n', sizeof(aEntries[2].szFirst)); // lacks its end
    aEntries[2].un16Port = 999;
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.un32NbExtraGwAddr = 3;
        params.paExtraGwAddr = aEntries;
        params.fExtraGwLibPortOnly = 1;
    });
    EXPECT_EQ(lib.Params.paExtraGwAddr, aEntries);
    EXPECT_EQ(aEntries[0].un16Port, 0);
    ASSERT_NE(lib->Params.paExtraGwAddr, aEntries);
    EXPECT_EQ(lib->Params.paExtraGwAddr[0].un16Port, 12358);
    EXPECT_EQ(lib->Params.paExtraGwAddr[1].un16Port, 0);
    EXPECT_TRUE(
        lib.Errors.Wait("Removing 10.0.0.2/10.1.0.2 from GW remote address (not on DUZ_GW_PORT=12358)\n"));
    EXPECT_TRUE(
        lib.Errors.Wait("Removing " + std::string(64, 'n') + "/ from GW remote address (not on DUZ_GW_PORT"));
}

TEST(Close, WakesThreadsThatWaitForMessages)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = nullptr;
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1u;
    ASSERT_EQ(DUZCreateMsgFilterEx(lib, 1, &criterion, &hFilter), DUZ_RESULT_API_OK);
    std::atomic<DUZ_RESULT> result = DUZ_RESULT_API_OK;
    std::thread receiver([&, hLib = lib.hLib] {
        DUZ_MSG_HANDLE hMsg = nullptr;
        result = DUZReceiveMsg(hLib, hFilter, DUZ_INFINITE, &hMsg);
    });
    for (bool fBlocked = false; !fBlocked;) {
        const DuzMainGuard guard(lib);
        fBlocked = hFilter->un32NbBlocked == 1;
    }
    lib.Close();
    receiver.join();
    EXPECT_TRUE(DuzFailed(result));
}

struct CloseFromCallback {
    std::atomic<bool> fCalled = false;
    std::atomic<DUZ_RESULT> result = DUZ_RESULT_API_OK;

    void Close(DUZ_LIB_HANDLE hLib)
    {
        result = DUZCloseLibEx(&hLib);
        fCalled = true;
    }
};

// On the library's own thread the close would wait for itself; under the main lock it would destroy the lock
// that its caller holds.
TEST(Close, IsRefusedInsideMessageCallbacks)
{
    CloseFromCallback received;
    CloseFromCallback queued;
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = nullptr;
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1u;
    ASSERT_EQ(DUZCreateMsgFilterEx(lib, 1, &criterion, &hFilter), DUZ_RESULT_API_OK);
    _DUZ_FILTER_CALLBACK_PARAMS callbacks{};
    callbacks.un32FilterMaxMsgPerCallback = 1;
    callbacks.pvFilterMsgQueuedContext = &queued;
    callbacks.pFctFilterMsgQueued = [](void* pContext, DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE,
                                       const _DUZ_MSG_QUEUED_INFO*) {
        static_cast<CloseFromCallback*>(pContext)->Close(hLib);
    };
    callbacks.pvFilterMsgReceivedContext = &received;
    callbacks.pFctFilterMsgReceived = [](void* pContext, DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE,
                                         std::uint32_t* pun32NbMsg, DUZ_MSG_HANDLE* ahMsg) {
        for (; *pun32NbMsg > 0; --*pun32NbMsg)
            DUZReleaseMsgEx(hLib, &ahMsg[*pun32NbMsg - 1]);
        static_cast<CloseFromCallback*>(pContext)->Close(hLib);
    };
    ASSERT_EQ(DUZModifyMsgFilter(lib, hFilter, 1, &criterion, &callbacks), DUZ_RESULT_API_OK);

    DUZ_MSG_HANDLE hMsg = nullptr;
    ASSERT_EQ(DUZGetMsg(lib, 16, &hMsg), DUZ_RESULT_API_OK);
    hMsg->MsgId = 0x09990001u;
    hMsg->MsgType = std::uint32_t{DUZ_MSG_TYPE_NOTIFICATION};
    hMsg->hAdapter = DUZ_HOSTLIB_ADAPTER_HANDLE;
    ASSERT_EQ(DUZSendMsgEx(lib, &hMsg, nullptr), DUZ_RESULT_API_OK);
    while (!received.fCalled || !queued.fCalled)
        std::this_thread::yield();
    EXPECT_EQ(received.result, DUZ_RESULT_API_INVALID_STATE);
    EXPECT_EQ(queued.result, DUZ_RESULT_API_INVALID_STATE);
}

TEST(Library, AnswersSmallCalls)
{
    OpenLibrary lib;
    EXPECT_EQ(DUZPollAdapters(lib), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZPollLibrary(lib), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZCreateAssociation(lib), DUZ_RESULT_API_NOT_SUPPORTED);
    EXPECT_EQ(DUZDestroyAssociation(nullptr), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_TRUE(lib.Errors.Wait("DUZCreateAssociation: DUZ_RESULT_API_NOT_SUPPORTED\n"));
}

} // namespace
