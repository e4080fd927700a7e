#include "LibContext.h"
#include "LocalMessages.h"
#include "MsgBuffer.h"
#include "RemoteFilter.h"

#include <array>
#include <functional>

namespace {

constexpr DUZ_ADAPTER_HANDLE HOST_1 = 0xCB000001;
constexpr DUZ_ADAPTER_HANDLE HOST_2 = 0xCB000002;
constexpr DUZ_ADAPTER_HANDLE ADAPTER = 0xCA000001;

_DUZ_PEER_CONTEXT* AddPeer(DUZ_LIB_HANDLE hLib, DUZ_ADAPTER_HANDLE hPeer, std::uint32_t un32FifoSize)
{
    DuzMainGuard guard(hLib);
    _DUZ_PEER_CONTEXT* const pPeer = DuzPeerCreate(hLib, hPeer, "peer");
    EXPECT_NE(pPeer, nullptr);
    pPeer->fIsAdapter = hPeer == ADAPTER;
    pPeer->fAnnounced = true;
    pPeer->SendFifo.ahMsg = std::make_unique<DUZ_MSG_HANDLE[]>(un32FifoSize);
    pPeer->SendFifo.un32Capacity = un32FifoSize;
    return pPeer;
}

DUZ_RESULT SendTo(DUZ_LIB_HANDLE hLib, DUZ_ADAPTER_HANDLE hTarget, std::uint64_t un64Value = 1,
                  std::uint32_t un32Type = DUZ_MSG_TYPE_OPERATION)
{
    DUZ_MSG_HANDLE hMsg = NewMsg(hLib, un64Value);
    hMsg->hAdapter = hTarget;
    hMsg->MsgType = un32Type;
    return DUZSendMsgEx(hLib, &hMsg, nullptr);
}

// What the pump would do with the oldest message.
std::uint64_t TakeFromFifo(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT* pPeer)
{
    DuzMainGuard guard(hLib);
    DuzSendFifo& fifo = pPeer->SendFifo;
    if (fifo.un32Count == 0)
        return 0;
    const DUZ_MSG_HANDLE hMsg = fifo.ahMsg[fifo.un32ReadIndex];
    const std::uint64_t un64Value = ValueOf(hMsg);
    fifo.un32ReadIndex = (fifo.un32ReadIndex + 1) % fifo.un32Capacity;
    --fifo.un32Count;
    EXPECT_EQ(DuzBufFree(hLib, hMsg), DUZ_RESULT_OK);
    return un64Value;
}

bool IsSenderBlocked(DUZ_LIB_HANDLE hLib)
{
    DuzMainGuard guard(hLib);
    return hLib->Send.un32NbBlockedSenders > 0;
}

struct HandlerLog {
    std::vector<std::array<std::uint32_t, 4>> calls; // peer, cause, the first two words
    std::uint32_t un32Action = DUZ_LIB_ERROR_ACTION_BLOCK;

    static void Handle(void* pContext, DUZ_LIB_HANDLE, DUZ_ADAPTER_HANDLE hPeer,
                       const _DUZ_LIB_ERROR_INFO* pInfo, std::uint32_t* io_pun32Action)
    {
        auto* const pLog = static_cast<HandlerLog*>(pContext);
        pLog->calls.push_back({hPeer, pInfo->un32Cause, pInfo->aun32Info[0], pInfo->aun32Info[1]});
        *io_pun32Action = pLog->un32Action;
    }
};

} // namespace

TEST(MsgSend, RefusedMessagesAreFreed)
{
    struct Case {
        const char* pszName;
        DUZ_RESULT expected;
        std::function<void(_DUZ_MSG_HEADER&)> change;
    };
    const Case cases[] = {
        {"no type", DUZ_RESULT_API_MSGTYPE_NOT_INITIALIZED, [](auto& msg) { msg.MsgType = 0; }},
        {"no id", DUZ_RESULT_API_MSGID_NOT_INITIALIZED,
         [](auto& msg) { msg.MsgId = DUZ_MSG_ID_NOT_INITIALIZED; }},
        {"huge", DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED,
         [](auto& msg) { msg.un32Length = DUZ_MAX_MSG_SIZE + 1; }},
        {"other capacity", DUZ_RESULT_API_MSGSZ_INVALID, [](auto& msg) { msg.un32PayloadMaxLength = 8; }},
        {"longer than its block", DUZ_RESULT_API_MSGSZ_INVALID,
         [](auto& msg) {
             msg.un32Length = 88 + 4096;
             msg.un32PayloadMaxLength = 4096;
         }},
        {"shorter than a header", DUZ_RESULT_API_MSGSZ_INVALID,
         [](auto& msg) {
             msg.un32Length = 80;
             msg.un32PayloadMaxLength = 0xFFFFFFF8;
         }},
        {"payload beyond capacity", DUZ_RESULT_API_MSGSZ_INVALID,
         [](auto& msg) { msg.un32PayloadLength = 24; }},
        {"payload start", DUZ_RESULT_API_MSGSZ_INVALID, [](auto& msg) { msg.un32PayloadStart = 0x10000000; }},
        {"12 bytes to an adapter", DUZ_RESULT_API_MSGSZ_INVALID,
         [](auto& msg) {
             msg.un32PayloadLength = 12;
             msg.hAdapter = ADAPTER;
         }},
        {"unknown peer", DUZ_RESULT_API_INVALID_ADA_HANDLE, [](auto& msg) { msg.hAdapter = ADAPTER; }},
        {"adapter's group to this host", DUZ_RESULT_API_INVALID_ADA_HANDLE,
         [](auto& msg) { msg.MsgId = 0x04010001; }},
        {"user's group to this host as an adapter", DUZ_RESULT_API_INVALID_ADA_HANDLE,
         [](auto& msg) { msg.hAdapter = 0xEA000005; }},
        {"broadcast of a request", DUZ_RESULT_API_ILLEGAL_BROADCAST_MSG_TYPE,
         [](auto& msg) { msg.hAdapter = DUZ_HOSTLIB_BROADCAST_HANDLE; }},
    };
    OpenLibrary lib;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.pszName);
        for (const bool fMultiple : {false, true}) {
            DUZ_MSG_HANDLE hMsg = NewMsg(lib);
            test.change(*hMsg);
            EXPECT_EQ(fMultiple ? DUZSendMsgMultipleEx(lib, 1, &hMsg) : DUZSendMsgEx(lib, &hMsg, nullptr),
                      test.expected);
            EXPECT_EQ(hMsg, nullptr);
        }
        EXPECT_EQ(NbAllocated(lib), 0u);
    }
}

TEST(MsgSend, DeliversToThisHost)
{
    struct Case {
        std::uint32_t un32Group;
        DUZ_ADAPTER_HANDLE hTarget;
        std::uint32_t un32PayloadLength;
        DUZ_ADAPTER_HANDLE hReceived;
    };
    const Case cases[] = {
        {0x0701, 0xDA000005, 12, 0xDA000005}, // any length is good enough at home
        {0x020F, 0xDA00FFFF, 8, 0xDA00FFFF},
        {0x0401, 0xEA123456, 16, 0xCA123456},
    };
    OpenLibrary lib;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.un32Group);
        DUZ_FILTER_HANDLE hFilter = OpenFilter(lib, test.un32Group);
        DUZ_MSG_HANDLE hMsg = NewMsg(lib, 7, test.un32Group);
        hMsg->hAdapter = test.hTarget;
        hMsg->un32PayloadLength = test.un32PayloadLength;
        ASSERT_EQ(DUZSendMsgEx(lib, &hMsg, nullptr), DUZ_RESULT_API_OK);
        ASSERT_EQ(DUZReceiveMsg(lib, hFilter, 0, &hMsg), DUZ_RESULT_API_OK);
        EXPECT_EQ(hMsg->hAdapter, test.hReceived);
        EXPECT_EQ(hMsg->un32Length, 88 + test.un32PayloadLength);
        EXPECT_EQ(hMsg->un32PayloadMaxLength, test.un32PayloadLength);
        EXPECT_EQ(DUZReleaseMsgEx(lib, &hMsg), DUZ_RESULT_OK);
        EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hFilter), DUZ_RESULT_API_OK);
    }
    SendValue(lib, 1); // nobody wants it
    EXPECT_EQ(NbAllocated(lib), 0u);
}

TEST(MsgSend, OfThreadsThatSendOneMessageOneWins)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    for (int nRound = 0; nRound < 200; ++nRound) {
        const DUZ_MSG_HANDLE hMsg = NewMsg(lib, 5);
        std::atomic<int> nSuccesses = 0;
        std::atomic<int> nAtStart = 0;
        {
            std::vector<std::jthread> threads;
            for (int i = 0; i < 3; ++i)
                threads.emplace_back([&, hCopy = hMsg]() mutable {
                    for (++nAtStart; nAtStart < 3;) {
                    }
                    const DUZ_RESULT result = DUZSendMsgEx(lib, &hCopy, nullptr);
                    nSuccesses += result == DUZ_RESULT_API_OK;
                    EXPECT_TRUE(result == DUZ_RESULT_API_OK || result == DUZ_RESULT_API_FAIL);
                });
        }
        EXPECT_EQ(nSuccesses, 1);
        EXPECT_EQ(ReceiveValue(lib, hFilter), 5u);
        EXPECT_EQ(ReceiveValue(lib, hFilter), 0u);
    }
}

TEST(MsgSend, ResponseGoesToTheFilterThatWaitsForIt)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hRegular = OpenFilter(lib);
    DUZ_MSG_HANDLE hRequest = NewMsg(lib, 3);
    const std::uint32_t un32Serial = hRequest->un32SerialNumber;
    DUZ_FILTER_HANDLE hResponse = nullptr;
    ASSERT_EQ(DUZSendMsgEx(lib, &hRequest, &hResponse), DUZ_RESULT_API_OK);
    ASSERT_NE(hResponse, nullptr);
    ASSERT_EQ(ReceiveValue(lib, hRegular), 3u);

    DUZ_MSG_HANDLE hAnswer = NewMsg(lib, 4);
    hAnswer->MsgType = DUZ_MSG_TYPE_RESPONSE;
    hAnswer->un32SerialNumber = un32Serial;
    ASSERT_EQ(DUZSendMsgEx(lib, &hAnswer, nullptr), DUZ_RESULT_API_OK);
    EXPECT_EQ(ReceiveValue(lib, hRegular), 0u);
    EXPECT_EQ(ReceiveValue(lib, hResponse), 4u);
    EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hResponse), DUZ_RESULT_API_OK);

    DUZ_MSG_HANDLE hLost = NewMsg(lib);
    hLost->hAdapter = ADAPTER;
    EXPECT_EQ(DUZSendMsgEx(lib, &hLost, &hResponse), DUZ_RESULT_API_INVALID_ADA_HANDLE);
    EXPECT_EQ(hResponse, nullptr);
    EXPECT_EQ(lib->Filters.Implicit.pFirst, nullptr);
}

TEST(MsgSend, ChecksWhatAPeerTakes)
{
    OpenLibrary lib;
    AddPeer(lib, ADAPTER, 4);
    AddPeer(lib, HOST_1, 4);
    const auto SendSize = [&](DUZ_ADAPTER_HANDLE hTarget, std::uint32_t un32Size) {
        DUZ_MSG_HANDLE hMsg = nullptr;
        EXPECT_EQ(DUZGetMsg(lib, un32Size - 88, &hMsg), DUZ_RESULT_API_OK);
        hMsg->MsgId = 0x07010001;
        hMsg->MsgType = DUZ_MSG_TYPE_OPERATION;
        hMsg->hAdapter = hTarget;
        hMsg->un32PayloadLength = un32Size - 88;
        return DUZSendMsgEx(lib, &hMsg, nullptr);
    };
    EXPECT_EQ(SendSize(ADAPTER, 64000), DUZ_RESULT_API_OK);
    EXPECT_EQ(SendSize(ADAPTER, 64008), DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED);
    EXPECT_EQ(SendSize(HOST_1, 0x3FFFF8), DUZ_RESULT_API_OK);
    EXPECT_EQ(SendSize(HOST_1, 0x400000), DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED);
    EXPECT_EQ(SendTo(lib, ADAPTER, 1, DUZ_MSG_TYPE_RESPONSE), DUZ_RESULT_API_INVALID_MESSAGE);
    EXPECT_EQ(SendTo(lib, HOST_1, 1, DUZ_MSG_TYPE_RESPONSE), DUZ_RESULT_API_OK);
}

TEST(MsgSend, BroadcastReachesEveryHostApplicationThatWantsIt)
{
    OpenLibrary lib;
    _DUZ_PEER_CONTEXT* const pFirst = AddPeer(lib, HOST_1, 4);
    _DUZ_PEER_CONTEXT* const pSecond = AddPeer(lib, HOST_2, 4);
    _DUZ_PEER_CONTEXT* const pAdapter = AddPeer(lib, ADAPTER, 4);
    AddPeer(lib, HOST_2 + 1, 4); // wants nothing
    for (_DUZ_PEER_CONTEXT* const pPeer : {pFirst, pSecond}) {
        pPeer->pRemoteFilters = std::make_unique<DuzRemoteFilters>();
        pPeer->pRemoteFilters->Filters.push_back({1, {_DUZ_FILTER_PARAMS{}}});
    }
    EXPECT_EQ(SendTo(lib, DUZ_HOSTLIB_BROADCAST_HANDLE, 9, DUZ_MSG_TYPE_NOTIFICATION), DUZ_RESULT_API_OK);
    EXPECT_EQ(pAdapter->SendFifo.un32Count, 0u);
    ASSERT_EQ(pFirst->SendFifo.un32Count, 1u);
    ASSERT_EQ(pSecond->SendFifo.un32Count, 1u);
    EXPECT_NE(pFirst->SendFifo.ahMsg[0]->un32SerialNumber, pSecond->SendFifo.ahMsg[0]->un32SerialNumber);

    pFirst->fAnnounced = false;
    EXPECT_EQ(SendTo(lib, DUZ_HOSTLIB_BROADCAST_HANDLE, 10, DUZ_MSG_TYPE_NOTIFICATION), DUZ_RESULT_API_OK);
    EXPECT_EQ(TakeFromFifo(lib, pFirst), 9u);
    EXPECT_EQ(TakeFromFifo(lib, pFirst), 0u);
    EXPECT_EQ(TakeFromFifo(lib, pSecond), 9u);
    EXPECT_EQ(TakeFromFifo(lib, pSecond), 10u);
    EXPECT_EQ(NbAllocated(lib), 0u);
}

TEST(MsgSend, HighWatermarkIsReportedOnce)
{
    HandlerLog log;
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.un32SendFifoSize = 300;
        params.pFctErrorHandler = HandlerLog::Handle;
        params.pErrorHandlerContext = &log;
    });
    AddPeer(lib, HOST_1, 300);
    for (int i = 0; i < 201; ++i)
        ASSERT_EQ(SendTo(lib, HOST_1), DUZ_RESULT_API_OK);
    EXPECT_TRUE(log.calls.empty());
    for (int i = 0; i < 10; ++i)
        ASSERT_EQ(SendTo(lib, HOST_1), DUZ_RESULT_API_OK);
    ASSERT_EQ(log.calls.size(), 1u);
    EXPECT_EQ(log.calls[0],
              (std::array<std::uint32_t, 4>{HOST_1, DUZ_LIB_ERROR_CAUSE_TX_HIGH_WATERMARK, 202, 1}));
    EXPECT_TRUE(lib.Errors.Wait("High watermark passed for peer (201 Tx msg in send fifo, max is 300)"));
}

TEST(MsgSend, HandlerMayDropWhatAFullFifoCantTake)
{
    HandlerLog log;
    log.un32Action = DUZ_LIB_ERROR_ACTION_NONE;
    OpenLibrary lib([&](_DUZ_LIB_PARAMS& params) {
        params.pFctErrorHandler = HandlerLog::Handle;
        params.pErrorHandlerContext = &log;
    });
    _DUZ_PEER_CONTEXT* const pPeer = AddPeer(lib, HOST_1, 2);
    EXPECT_EQ(SendTo(lib, HOST_1, 1), DUZ_RESULT_API_OK);
    EXPECT_EQ(SendTo(lib, HOST_1, 2), DUZ_RESULT_API_OK);
    EXPECT_EQ(SendTo(lib, HOST_1, 3), DUZ_RESULT_API_TXMSG_DROPPED);
    ASSERT_EQ(log.calls.size(), 1u);
    EXPECT_EQ(log.calls[0][1], std::uint32_t{DUZ_LIB_ERROR_CAUSE_TX_FIFO_FULL});
    EXPECT_EQ(log.calls[0][2], 2u);
    EXPECT_EQ(pPeer->Stats.un32TxMsgDropped, 1u);
    EXPECT_EQ(NbAllocated(lib), 2u);
}

TEST(MsgSend, BlockedSenderGoesOnWhenThereIsRoom)
{
    OpenLibrary lib;
    _DUZ_PEER_CONTEXT* const pPeer = AddPeer(lib, HOST_1, 1);
    ASSERT_EQ(SendTo(lib, HOST_1, 1), DUZ_RESULT_API_OK);
    std::jthread sender([&] { EXPECT_EQ(SendTo(lib, HOST_1, 2), DUZ_RESULT_API_OK); });
    ASSERT_TRUE(Await([&] { return IsSenderBlocked(lib); }));
    EXPECT_EQ(TakeFromFifo(lib, pPeer), 1u);
    sender.join();
    EXPECT_EQ(TakeFromFifo(lib, pPeer), 2u);
}

TEST(MsgSend, BlockedSenderLearnsThatItsPeerHasGone)
{
    OpenLibrary lib;
    _DUZ_PEER_CONTEXT* const pPeer = AddPeer(lib, HOST_1, 1);
    ASSERT_EQ(SendTo(lib, HOST_1), DUZ_RESULT_API_OK);
    std::jthread sender([&] { EXPECT_EQ(SendTo(lib, HOST_1), DUZ_RESULT_API_INVALID_ADA_HANDLE); });
    ASSERT_TRUE(Await([&] { return IsSenderBlocked(lib); }));
    {
        DuzMainGuard guard(lib);
        DuzPeerDestroy(lib, pPeer);
    }
    sender.join();
    EXPECT_EQ(NbAllocated(lib), 0u);
}

// Its record stays in the table without a path, and a message in its FIFO would never leave.
TEST(MsgSend, BlockedSenderLearnsThatItsAdapterHasGone)
{
    OpenLibrary lib;
    _DUZ_PEER_CONTEXT* const pPeer = AddPeer(lib, ADAPTER, 1);
    ASSERT_EQ(SendTo(lib, ADAPTER), DUZ_RESULT_API_OK);
    std::jthread sender([&] { EXPECT_EQ(SendTo(lib, ADAPTER), DUZ_RESULT_API_ADA_NOT_READY); });
    ASSERT_TRUE(Await([&] { return IsSenderBlocked(lib); }));
    {
        DuzMainGuard guard(lib);
        pPeer->fAnnounced = false;
        DuzHostFreeAdapterSendFifo(lib, pPeer);
    }
    sender.join();
    EXPECT_EQ(NbAllocated(lib), 0u);
}

TEST(MsgSend, AFilterCanGoWhileItsReaderStillSends)
{
    OpenLibrary lib;
    _DUZ_PEER_CONTEXT* const pPeer = AddPeer(lib, HOST_1, 1);
    ASSERT_EQ(SendTo(lib, HOST_1, 1), DUZ_RESULT_API_OK);
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    std::jthread sender([&lib, hFilter] {
        DUZ_MSG_HANDLE hMsg = NewMsg(lib, 2);
        hMsg->hAdapter = HOST_1;
        DUZ_MSG_HANDLE hReceived = nullptr;
        std::uint32_t un32Nb = 1;
        EXPECT_EQ(DUZSendReceiveMsgMultiple(lib, 1, &hMsg, hFilter, DUZ_INFINITE, &un32Nb, &hReceived),
                  DUZ_RESULT_API_INVALID_FIL_HANDLE);
    });
    ASSERT_TRUE(Await([&] { return IsSenderBlocked(lib); }));
    EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(TakeFromFifo(lib, pPeer), 1u);
    sender.join();
    EXPECT_EQ(TakeFromFifo(lib, pPeer), 2u);
}

TEST(MsgSend, WaitsUntilEverythingIsSent)
{
    OpenLibrary lib;
    EXPECT_EQ(DUZWaitSentMsg(lib, DUZ_INFINITE), DUZ_RESULT_API_OK);
    _DUZ_PEER_CONTEXT* const pPeer = AddPeer(lib, HOST_1, 4);
    ASSERT_EQ(SendTo(lib, HOST_1), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZWaitSentMsg(lib, 0), DUZ_RESULT_API_TIMEOUT);
    EXPECT_EQ(DUZWaitSentMsg(lib, 20), DUZ_RESULT_API_TIMEOUT);

    std::jthread waiter([&] { EXPECT_EQ(DUZWaitSentMsg(lib, DUZ_INFINITE), DUZ_RESULT_API_OK); });
    ASSERT_TRUE(Await([&] {
        DuzMainGuard guard(lib);
        return lib->Send.un32WaitSentMsgEventUseCount > 0;
    }));
    DuzMainGuard guard(lib);
    DuzHostFreeAdapterSendFifo(lib, pPeer);
}

TEST(MsgSend, PutsOffWhatTheReceivingThreadSends)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hOwn = OpenFilter(lib, 0x0702);
    DUZ_FILTER_HANDLE hTarget = OpenFilter(lib);
    const _DUZ_SEND_OPTIONS options{nullptr, hOwn};
    const auto Send = [&](std::uint64_t un64Value) {
        DUZ_MSG_HANDLE hMsg = NewMsg(lib, un64Value);
        EXPECT_FALSE(DuzFailed(DUZSendMsg2Ex(lib, &hMsg, &options)));
        EXPECT_EQ(hMsg, nullptr);
    };
    Send(1); // nobody receives on the filter yet
    EXPECT_EQ(ReceiveValue(lib, hTarget), 1u);

    EXPECT_EQ(ReceiveValue(lib, hOwn, 1), 0u);
    Send(2);
    Send(3);
    std::jthread(Send, 4).join(); // another thread can't tell when this one comes back
    EXPECT_EQ(ReceiveValue(lib, hTarget), 4u);
    EXPECT_EQ(ReceiveValue(lib, hTarget), 0u);

    SendValue(lib, 5, 0x0702); // also a call that finds a message at once sends them
    EXPECT_EQ(ReceiveValue(lib, hOwn, 1), 5u);
    EXPECT_EQ(ReceiveValue(lib, hTarget), 2u);
    EXPECT_EQ(ReceiveValue(lib, hTarget), 3u);

    Send(6);
    EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hOwn), DUZ_RESULT_API_OK);
    EXPECT_EQ(ReceiveValue(lib, hTarget), 6u);
    EXPECT_EQ(NbAllocated(lib), 0u);
}
