#include "LibContext.h"
#include "MsgBuffer.h"
#include "OpenLibrary.h"
#include "hostlib/DuzApi.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

namespace {

std::string Here(std::uint32_t in_un32Line)
{
    return std::string(__FILE__) + ":" + std::to_string(in_un32Line);
}

bool Contains(const std::string& in_strText, const std::string& in_strPart)
{
    return in_strText.find(in_strPart) != std::string::npos;
}

class DebugLayer : public testing::Test {
  protected:
    void TearDown() override
    {
        if (mhLib) {
            EXPECT_EQ(DUZCloseLib(&mhLib), DUZ_RESULT_API_OK);
        }
        EXPECT_EQ(g_pContextLib.load(), nullptr);
    }

    _DUZ_LIB_PARAMS Params()
    {
        _DUZ_LIB_PARAMS Result{};
        Result.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        Result.fDisableAdapterComm = 1;
        Result.un32TraceMode = 2; // written by the caller, at once
        Result.pFctErrorPrint = OpenLibrary::Collect;
        Result.pErrorPrintContext = &mLog;
        return Result;
    }
    void Open()
    {
        _DUZ_LIB_PARAMS LibParams = Params();
        ASSERT_EQ(DUZOpenLib(&LibParams, &mhLib), DUZ_RESULT_API_OK);
    }
    void OpenWithLayer()
    {
        _DUZ_LIB_PARAMS LibParams = Params();
        ASSERT_EQ(DUZOpenLibDbg(&LibParams, &mhLib, DUZ_VERSION_STRING, DUZ_BUILD_NUMBER), DUZ_RESULT_API_OK);
    }

    // A filter for one message of this process's own.
    DUZ_FILTER_HANDLE Filter(std::uint32_t in_un32MsgId = g_un32MsgId)
    {
        _DUZ_FILTER_PARAMS Criterion{};
        Criterion.un32Version = 1;
        Criterion.un32FilterMask = DUZ_FILTER_MSG_ID;
        Criterion.MsgId = in_un32MsgId;
        DUZ_FILTER_HANDLE hFilter = nullptr;
        EXPECT_EQ(DUZCreateMsgFilter(mhLib, 1, &Criterion, &hFilter), DUZ_RESULT_API_OK);
        return hFilter;
    }
    DUZ_MSG_HANDLE Message()
    {
        DUZ_MSG_HANDLE hMsg = nullptr;
        EXPECT_EQ(DUZGetMsg(mhLib, 64, &hMsg), DUZ_RESULT_API_OK);
        hMsg->MsgId = g_un32MsgId;
        hMsg->MsgType = DUZ_MSG_TYPE_OPERATION;
        hMsg->hAdapter = DUZ_HOSTLIB_ADAPTER_HANDLE;
        return hMsg;
    }
    // What the library has written since the last time.
    std::string TakeLog()
    {
        std::string strText;
        const std::vector<std::string> Lines = mLog.Lines();
        for (; mnbTaken < Lines.size(); ++mnbTaken)
            strText += Lines[mnbTaken];
        return strText;
    }
    std::uint32_t NbTracked() const { return mhLib->Debug.un32NbItems; }

    static constexpr std::uint32_t g_un32MsgId = 0x06010001;
    LineCollector mLog;
    std::size_t mnbTaken = 0;
    DUZ_LIB_HANDLE mhLib = nullptr;
};

TEST_F(DebugLayer, OffItOnlyStampsFilters)
{
    Open();
    _DUZ_FILTER_PARAMS Criterion{};
    DUZ_FILTER_HANDLE hFilter = nullptr;
    ASSERT_EQ(DUZCreateMsgFilter(mhLib, 1, &Criterion, &hFilter), DUZ_RESULT_API_OK);
    const std::uint32_t un32Line = __LINE__ - 1;
    EXPECT_TRUE(hFilter->fStamped);
    EXPECT_EQ(hFilter->un32Line, un32Line);
    EXPECT_STREQ(hFilter->pszFile, __FILE__);

    DUZ_MSG_HANDLE hMsg = Message();
    EXPECT_EQ(hMsg->un32DebugMark, 0u);
    EXPECT_EQ(DUZSendMsg(mhLib, &hMsg, nullptr), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZReceiveMsg(mhLib, hFilter, 0, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_OK);

    TakeLog();
    Criterion.un32FilterMask = DUZ_FILTER_ADAPTER | DUZ_FILTER_NOT_ADAPTER;
    DUZ_FILTER_HANDLE hBad = hFilter;
    EXPECT_EQ(DUZCreateMsgFilter(mhLib, 1, &Criterion, &hBad), DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_TRUE(Contains(TakeLog(), Here(__LINE__ - 1) + "> DuzCreateMsgFilterDbg: "));
    EXPECT_EQ(hBad, nullptr);

    EXPECT_EQ(DUZPrintLeakDbg(mhLib), DUZ_RESULT_OK);
    EXPECT_EQ(DUZPrintFiltersDbg(mhLib), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hFilter), DUZ_RESULT_API_OK);
}

TEST_F(DebugLayer, TracksMessagesWhileTheApplicationOwnsThem)
{
    OpenWithLayer();
    DUZ_FILTER_HANDLE hFilter = Filter();
    EXPECT_EQ(NbTracked(), 1u);

    DUZ_MSG_HANDLE hMsg = Message();
    EXPECT_EQ(DUZTestMsgDbg(mhLib, hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(hMsg->un32DebugTag, DUZ_MSG_DEBUG_TAG);
    EXPECT_EQ(DUZSendMsg(mhLib, &hMsg, nullptr), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 1u);
    ASSERT_EQ(DUZReceiveMsg(mhLib, hFilter, DUZ_INFINITE, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 2u);
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);

    DUZ_MSG_HANDLE ahSent[] = {Message(), Message(), Message()};
    EXPECT_EQ(NbTracked(), 4u);
    EXPECT_EQ(DUZSendMsgMultiple(mhLib, 2, ahSent), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 2u);
    DUZ_MSG_HANDLE ahMsg[DUZ_RECEIVE_MULTIPLE_MAX];
    std::uint32_t un32NbMsg = DUZ_RECEIVE_MULTIPLE_MAX;
    ASSERT_EQ(DUZSendReceiveMsgMultiple(mhLib, 1, ahSent + 2, hFilter, DUZ_INFINITE, &un32NbMsg, ahMsg),
              DUZ_RESULT_API_OK);
    ASSERT_EQ(un32NbMsg, 3u);
    EXPECT_EQ(NbTracked(), 4u);
    for (std::uint32_t i = 0; i < un32NbMsg; ++i)
        EXPECT_EQ(DUZReleaseMsg(mhLib, &ahMsg[i]), DUZ_RESULT_API_OK);

    // The messages that a call refuses to take must stay known.
    ahSent[0] = Message();
    EXPECT_EQ(DUZSendReceiveMsgMultiple(mhLib, 1, ahSent, hFilter, 0, &un32NbMsg, nullptr),
              DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(DUZReleaseMsg(mhLib, &ahSent[0]), DUZ_RESULT_API_OK);

    ASSERT_EQ(DUZGetMsgFromPool(mhLib, nullptr, 64, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 2u);
    EXPECT_EQ(hMsg->Payload()[hMsg->un32PayloadMaxLength - 1], 0xCF);
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);

    // A filter that waits for a response is the application's like any other.
    hMsg = Message();
    DUZ_FILTER_HANDLE hResponse = nullptr;
    EXPECT_EQ(DUZSendMsg(mhLib, &hMsg, &hResponse), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 2u);
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hResponse), DUZ_RESULT_API_OK);

    TakeLog();
    std::uint32_t un32NbFlushed = 0;
    EXPECT_EQ(DUZFlushMsgs(mhLib, hFilter, &un32NbFlushed), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32NbFlushed, 1u);
    EXPECT_EQ(DUZReceiveMsg(mhLib, hFilter, 0, &hMsg), DUZ_RESULT_API_TIMEOUT);
    EXPECT_EQ(TakeLog(), "");
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 0u);
}

TEST_F(DebugLayer, TracksWhatACallbackGets)
{
    OpenWithLayer();
    DUZ_FILTER_HANDLE hFilter = Filter();
    struct Calls {
        std::atomic<std::uint32_t> un32NbReleased = 0;
        std::atomic<std::uint32_t> un32NbTracked = 0;
        std::atomic<std::uint32_t> un32Result = 0;
    } Seen;
    _DUZ_FILTER_CALLBACK_PARAMS Callbacks{};
    Callbacks.un32FilterMaxMsgPerCallback = 1;
    Callbacks.pvFilterMsgReceivedContext = &Seen;
    // The first message is sent again, the second released.
    Callbacks.pFctFilterMsgReceived = [](void* in_pCalls, DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE,
                                         std::uint32_t* io_pun32NbMsg, DUZ_MSG_HANDLE* io_ahMsg) {
        auto& Context = *static_cast<Calls*>(in_pCalls);
        if (*io_pun32NbMsg == 0)
            return;
        Context.un32NbTracked += DUZTestMsgDbg(in_hLib, io_ahMsg[0]) == DUZ_RESULT_API_OK;
        if (io_ahMsg[0]->un64UserContext1 == 0) {
            io_ahMsg[0]->un64UserContext1 = 1;
            return;
        }
        *io_pun32NbMsg = 0;
        Context.un32Result = DUZReleaseMsg(in_hLib, &io_ahMsg[0]);
        ++Context.un32NbReleased;
        Context.un32NbReleased.notify_one();
    };
    ASSERT_EQ(DUZModifyMsgFilter(mhLib, hFilter, 0, nullptr, &Callbacks), DUZ_RESULT_API_OK);
    DUZ_MSG_HANDLE hMsg = Message();
    EXPECT_EQ(DUZSendMsg(mhLib, &hMsg, nullptr), DUZ_RESULT_API_OK);
    Seen.un32NbReleased.wait(0);
    EXPECT_EQ(Seen.un32NbTracked, 2u);
    EXPECT_EQ(Seen.un32Result, DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 0u);
}

TEST_F(DebugLayer, RefusesWhatIsNotAlive)
{
    OpenWithLayer();
    DUZ_MSG_HANDLE hMsg = Message();
    DUZ_MSG_HANDLE hCopy = hMsg;
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);
    TakeLog();
    EXPECT_EQ(DUZTestMsgDbg(mhLib, hCopy), DUZ_RESULT_API_INVALID_MSG_HANDLE);
    EXPECT_TRUE(Contains(TakeLog(), "Unknown message handle\n"));
    hMsg = hCopy;
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_INVALID_MSG_HANDLE);

    DUZ_FILTER_HANDLE hFilter = Filter();
    DUZ_FILTER_HANDLE hGone = hFilter;
    EXPECT_EQ(DUZTestMsgDbg(mhLib, reinterpret_cast<DUZ_MSG_HANDLE>(hFilter)), DUZ_RESULT_API_INVALID_HANDLE);
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hFilter), DUZ_RESULT_API_OK);
    char szHandle[32];
    std::snprintf(szHandle, sizeof(szHandle), " (0x%08lX)\n", reinterpret_cast<unsigned long>(hGone));
    TakeLog();
    hMsg = hCopy;
    EXPECT_EQ(DUZReceiveMsg(mhLib, hGone, 0, &hMsg), DUZ_RESULT_API_INVALID_FIL_HANDLE);
    const std::string strLine = TakeLog();
    EXPECT_EQ(strLine.find(Here(__LINE__ - 2) + "> DUZReceiveMsgDbg: DUZ_RESULT_"), 0u) << strLine;
    EXPECT_TRUE(strLine.ends_with(szHandle)) << strLine;
    EXPECT_EQ(hMsg, nullptr);
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hGone), DUZ_RESULT_API_INVALID_FIL_HANDLE);

    // Nobody knows what else of the message is overwritten: it is left where it is.
    hMsg = hCopy = Message();
    hMsg->un32DebugTag = 0;
    EXPECT_EQ(DUZSendMsg(mhLib, &hMsg, nullptr), DUZ_RESULT_API_CORRUPTED_MSG);
    EXPECT_EQ(hMsg, nullptr);
    EXPECT_EQ(DuzBufFree(mhLib, hCopy), DUZ_RESULT_OK);
    EXPECT_EQ(NbTracked(), 0u);

    // A whole header written over the message's own is no damage.
    hMsg = Message();
    _DUZ_MSG_HEADER Other{};
    Other.un32Length = hMsg->un32Length;
    Other.un32PayloadMaxLength = hMsg->un32PayloadMaxLength;
    Other.un32PayloadStart = DUZ_MSG_HEADER_SIZE;
    *hMsg = Other;
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 0u);
}

TEST_F(DebugLayer, IsForOneLibraryOfThisVersion)
{
    _DUZ_LIB_PARAMS LibParams = Params();
    DUZ_LIB_HANDLE hOther = nullptr;
    EXPECT_EQ(DUZOpenLibDbg(&LibParams, &hOther, "RELEASE_V2_7_9", DUZ_BUILD_NUMBER),
              DUZ_RESULT_API_MISMATCH);
    EXPECT_EQ(DUZOpenLibDbg(&LibParams, &hOther, DUZ_VERSION_STRING, 1), DUZ_RESULT_API_MISMATCH);
    OpenWithLayer();
    EXPECT_EQ(DUZOpenLibDbg(&LibParams, &hOther, DUZ_VERSION_STRING, DUZ_BUILD_NUMBER), DUZ_RESULT_API_FAIL);
    EXPECT_EQ(hOther, nullptr);

    ASSERT_EQ(DUZOpenLib(&LibParams, &hOther), DUZ_RESULT_API_OK);
    DUZ_MSG_HANDLE hMsg = nullptr;
    EXPECT_EQ(DUZGetMsg(hOther, 8, &hMsg), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZCloseLib(&hOther), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZCloseLibEx(&hOther), DUZ_RESULT_API_OK);
}

TEST_F(DebugLayer, ListsWhatIsAlive)
{
    OpenWithLayer();
    DUZ_MSG_HANDLE hMsg = Message();
    hMsg->un64UserContext2 = 0xABC;
    _DUZ_FILTER_PARAMS aCriteria[2] = {};
    aCriteria[0].un32FilterMask = DUZ_FILTER_SERIAL_NUMBER | DUZ_FILTER_NOT_MSG_TYPE;
    aCriteria[0].un32SerialNumber = 17;
    aCriteria[0].MsgTypeMask = DUZ_MSG_TYPE_RESPONSE;
    aCriteria[1].un32FilterMask = DUZ_FILTER_NEGATIVE | DUZ_FILTER_USER_CONTEXT1;
    aCriteria[1].un64UserContext1 = 0x1234500000001;
    DUZ_FILTER_HANDLE hFilter = nullptr;
    ASSERT_EQ(DUZCreateMsgFilter(mhLib, 2, aCriteria, &hFilter), DUZ_RESULT_API_OK);
    const std::string strPlace = Here(__LINE__ - 1);

    TakeLog();
    EXPECT_EQ(DUZPrintFiltersDbg(mhLib), DUZ_RESULT_API_OK);
    const std::string strFilters = TakeLog();
    for (const char* pszPart :
         {" ( active )\n    0 / -1 Msg waiting, 0 msg received\n    0 + 0 calls to DUZReceiveMsg\n",
          "    Params 0 / 2 [NEGATIVE]:\n        un64UserContext1     : 0x1234500000001\n",
          "    Params 1 / 2:\n        un32SerialNumber     : 17\n        NOT MsgType          : 0x00000002\n",
          "Total cumulative alloc:  ", "    Pool 0 ( 384 bytes):\n"})
        EXPECT_TRUE(Contains(strFilters, pszPart)) << pszPart << "\nnot in\n" << strFilters;

    EXPECT_EQ(DUZPrintLeakDbg(mhLib), DUZ_RESULT_API_OK);
    const std::string strLeaks = TakeLog();
    for (const std::string& strPart :
         {std::string("*** DUZ_DEBUG_API ***"), std::string("MsgId 0x06010001 (addr 0x"),
          std::string(", type 1, from 0xDA000000), allocated "),
          std::string("UserCtx1 0x0, UserCtx2 0xabc\n"),
          strPlace + "\n    0 [NEGATIVE] User1=0x0001234500000001 \n  "
                     "    1 Serial=0x00000011 NOT MsgType=0x00000002 \n  \n",
          std::string("*** end DUZ_DEBUG_API dump ***")})
        EXPECT_TRUE(Contains(strLeaks, strPart)) << strPart << "\nnot in\n" << strLeaks;

    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZCloseLib(&mhLib), DUZ_RESULT_API_OK);
    const std::string strAtClose = TakeLog();
    EXPECT_TRUE(Contains(strAtClose, strPlace));
    EXPECT_FALSE(Contains(strAtClose, "MsgId"));
}

TEST_F(DebugLayer, AFullTableCostsNoMessage)
{
    OpenWithLayer();
    DUZ_FILTER_HANDLE hFilter = Filter();
    DUZ_MSG_HANDLE hMsg = Message();
    EXPECT_EQ(DUZSendMsg(mhLib, &hMsg, nullptr), DUZ_RESULT_API_OK);
    std::vector<DUZ_MSG_HANDLE> Messages(DUZ_MAX_DEBUG_RECORDS - 1);
    std::ranges::generate(Messages, [this] { return Message(); });
    TakeLog();
    hMsg = Message();
    ASSERT_NE(hMsg, nullptr);
    EXPECT_TRUE(Contains(TakeLog(), "> Warning: DUZGetMsgDbg: Debug Hash table is full\n"));
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);
    // This one has been in the table before, and still must not pass for one that is gone.
    ASSERT_EQ(DUZReceiveMsg(mhLib, hFilter, 0, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_TRUE(Contains(TakeLog(), "> Warning: DUZReceiveMsgDbg: Debug Hash table is full\n"));
    EXPECT_EQ(DUZReleaseMsg(mhLib, &hMsg), DUZ_RESULT_API_OK);

    _DUZ_FILTER_PARAMS Criterion{};
    DUZ_FILTER_HANDLE hRefused = nullptr;
    EXPECT_EQ(DUZCreateMsgFilter(mhLib, 1, &Criterion, &hRefused), DUZ_RESULT_API_OUT_OF_RESOURCE);
    EXPECT_EQ(hRefused, nullptr);
    EXPECT_EQ(mhLib->Filters.Regular.pLast, hFilter);
    for (DUZ_MSG_HANDLE& hTracked : Messages)
        EXPECT_EQ(DUZReleaseMsg(mhLib, &hTracked), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZDestroyMsgFilter(mhLib, &hFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(NbTracked(), 0u);
}

// The receive call returns into the layer when the library is already gone.
TEST_F(DebugLayer, CloseWakesAReceiver)
{
    OpenWithLayer();
    const DUZ_FILTER_HANDLE hFilter = Filter();
    const DUZ_LIB_HANDLE hLib = mhLib;
    std::thread Receiver([hLib, hFilter] {
        DUZ_MSG_HANDLE hMsg = nullptr;
        EXPECT_TRUE(DuzFailed(DUZReceiveMsg(hLib, hFilter, DUZ_INFINITE, &hMsg)));
        EXPECT_EQ(hMsg, nullptr);
    });
    while (hFilter->un32NbUsers == 0)
        std::this_thread::yield();
    EXPECT_EQ(DUZCloseLib(&mhLib), DUZ_RESULT_API_OK);
    Receiver.join();
}

} // namespace
