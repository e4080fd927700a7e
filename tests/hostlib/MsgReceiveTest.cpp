#include "LibContext.h"
#include "LocalMessages.h"

#include <array>

namespace {

std::uint32_t NbBlocked(DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE hFilter)
{
    DuzMainGuard guard(hLib);
    return hFilter->un32NbBlocked;
}

} // namespace

TEST(MsgReceive, TakesWhatWaits)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    DUZ_MSG_HANDLE hNone = nullptr;
    EXPECT_EQ(DUZReceiveMsg(lib, hFilter, 0, &hNone), DUZ_RESULT_API_TIMEOUT);
    std::uint32_t un32Nb = 9;
    EXPECT_EQ(DUZWaitMsg(lib, hFilter, 0, &un32Nb), DUZ_RESULT_API_TIMEOUT);
    EXPECT_EQ(un32Nb, 0u);

    for (std::uint64_t i = 1; i <= 20; ++i)
        SendValue(lib, i);
    EXPECT_EQ(DUZWaitMsg(lib, hFilter, DUZ_INFINITE, &un32Nb), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Nb, 20u);

    std::uint64_t un64Expected = 1;
    for (const std::uint32_t un32Expected : {16u, 4u}) {
        std::array<DUZ_MSG_HANDLE, DUZ_RECEIVE_MULTIPLE_MAX> ahMsg;
        ahMsg.fill(reinterpret_cast<DUZ_MSG_HANDLE>(8));
        ASSERT_EQ(DUZReceiveMsgMultiple(lib, hFilter, 0, &un32Nb, ahMsg.data()), DUZ_RESULT_API_OK);
        ASSERT_EQ(un32Nb, un32Expected);
        for (std::uint32_t i = 0; i < un32Nb; ++i)
            EXPECT_EQ(TakeValue(lib, &ahMsg[i]), un64Expected++);
        for (const DUZ_MSG_HANDLE hMsg : ahMsg)
            EXPECT_EQ(hMsg, nullptr);
    }

    SendValue(lib, 1);
    EXPECT_EQ(DUZFlushMsgs(lib, hFilter, &un32Nb), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Nb, 1u);
    EXPECT_EQ(ReceiveValue(lib, hFilter), 0u);
    EXPECT_EQ(NbAllocated(lib), 0u);
}

TEST(MsgReceive, SendsAndReceivesInOneCall)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    std::array<DUZ_MSG_HANDLE, 3> ahSend = {NewMsg(lib, 1), NewMsg(lib, 2), NewMsg(lib, 3)};
    std::array<DUZ_MSG_HANDLE, 2> ahMsg{};
    std::uint32_t un32Nb = 2;
    EXPECT_EQ(DUZSendReceiveMsgMultiple(lib, 3, ahSend.data(), nullptr, 0, &un32Nb, ahMsg.data()),
              DUZ_RESULT_API_INVALID_FIL_HANDLE);
    EXPECT_NE(ahSend[0], nullptr) << "a call with wrong arguments leaves the messages with the caller";

    un32Nb = 2;
    ASSERT_EQ(DUZSendReceiveMsgMultiple(lib, 3, ahSend.data(), hFilter, 100, &un32Nb, ahMsg.data()),
              DUZ_RESULT_API_OK);
    ASSERT_EQ(un32Nb, 2u);
    EXPECT_EQ(ahSend[2], nullptr);
    EXPECT_EQ(TakeValue(lib, &ahMsg[0]), 1u);
    EXPECT_EQ(TakeValue(lib, &ahMsg[1]), 2u);
    un32Nb = 0;
    EXPECT_EQ(DUZSendReceiveMsgMultiple(lib, 0, nullptr, hFilter, 100, &un32Nb, nullptr), DUZ_RESULT_API_OK);
    EXPECT_EQ(ReceiveValue(lib, hFilter), 3u);
}

TEST(MsgReceive, WakeReachesEveryBlockedReader)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    for (int nRound = 0; nRound < 20; ++nRound) {
        std::vector<std::jthread> readers;
        for (int i = 0; i < 4; ++i)
            readers.emplace_back([&] {
                DUZ_MSG_HANDLE hMsg = nullptr;
                EXPECT_EQ(DUZReceiveMsg(lib, hFilter, DUZ_INFINITE, &hMsg), DUZ_RESULT_API_FILTER_AWAKENED);
                EXPECT_EQ(hMsg, nullptr);
            });
        ASSERT_TRUE(Await([&] { return NbBlocked(lib, hFilter) == 4; }));
        EXPECT_EQ(DUZWakeMsgFilter(lib, hFilter), DUZ_RESULT_API_OK);
        readers.clear();
        EXPECT_EQ(ReceiveValue(lib, hFilter, 1), 0u);
    }
    // With nobody there it waits for the next call, and for that one only.
    EXPECT_EQ(DUZWakeMsgFilter(lib, hFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZWaitMsg(lib, hFilter, DUZ_INFINITE, nullptr), DUZ_RESULT_API_FILTER_AWAKENED);
    EXPECT_EQ(DUZWaitMsg(lib, hFilter, 1, nullptr), DUZ_RESULT_API_TIMEOUT);
}

// A peer may answer and leave before the reader has run.
TEST(MsgReceive, AnswerComesBeforeTheEndOfItsSender)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hRequests = OpenFilter(lib);
    DUZ_MSG_HANDLE hRequest = NewMsg(lib);
    const std::uint32_t un32Serial = hRequest->un32SerialNumber;
    DUZ_FILTER_HANDLE hResponse = nullptr;
    ASSERT_EQ(DUZSendMsgEx(lib, &hRequest, &hResponse), DUZ_RESULT_API_OK);
    EXPECT_EQ(DUZFlushMsgs(lib, hRequests, nullptr), DUZ_RESULT_API_OK);
    std::jthread reader([&] { EXPECT_EQ(ReceiveValue(lib, hResponse, DUZ_INFINITE), 5u); });
    ASSERT_TRUE(Await([&] { return NbBlocked(lib, hResponse) == 1; }));
    {
        DuzMainGuard guard(lib);
        DUZ_MSG_HANDLE hAnswer = NewMsg(lib, 5);
        hAnswer->MsgType = DUZ_MSG_TYPE_RESPONSE;
        hAnswer->un32SerialNumber = un32Serial;
        EXPECT_EQ(DUZSendMsgEx(lib, &hAnswer, nullptr), DUZ_RESULT_API_OK);
        DuzFilterWake(lib, hResponse, DUZ_RESULT_API_ADA_NOT_READY);
    }
    reader.join();
    EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hResponse), DUZ_RESULT_API_OK);
}

// A stale handle may stand for a message that still waits to be sent.
TEST(MsgReceive, FilterThatHasGoneFreesOnlyWhatTheCallerOwns)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hTarget = OpenFilter(lib);
    DUZ_FILTER_HANDLE hGoing = OpenFilter(lib, 0x0702);
    DUZ_MSG_HANDLE hSent = NewMsg(lib, 6);
    std::array<DUZ_MSG_HANDLE, 2> ahStale = {hSent, NewMsg(lib)};
    ASSERT_EQ(DUZSendMsgEx(lib, &hSent, nullptr), DUZ_RESULT_API_OK);
    const DuzMainGuard guard(lib);
    ASSERT_EQ(DuzFilterDeactivate(lib, hGoing, nullptr), DUZ_RESULT_API_OK);
    std::uint32_t un32Nb = 0;
    EXPECT_EQ(DUZSendReceiveMsgMultiple(lib, 2, ahStale.data(), hGoing, 0, &un32Nb, nullptr),
              DUZ_RESULT_API_INVALID_FIL_HANDLE);
    EXPECT_EQ(NbAllocated(lib), 1u);
    EXPECT_EQ(ReceiveValue(lib, hTarget), 6u);
    EXPECT_EQ(DuzFilterDestroy(lib, hGoing), DUZ_RESULT_API_OK);
}

TEST(MsgReceive, ReaderThatFindsNothingWaitsOn)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
    std::atomic<std::uint64_t> un64Sum = 0;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 2; ++i)
        readers.emplace_back([&] { un64Sum += ReceiveValue(lib, hFilter, 60'000); });
    ASSERT_TRUE(Await([&] { return NbBlocked(lib, hFilter) == 2; }));
    SendValue(lib, 1); // wakes both
    ASSERT_TRUE(Await([&] { return un64Sum == 1 && NbBlocked(lib, hFilter) == 1; }));
    SendValue(lib, 2);
    readers.clear();
    EXPECT_EQ(un64Sum, 3u);
}

TEST(MsgReceive, EndOfTheFilterOrTheLibraryEndsTheWait)
{
    for (const bool fLibrary : {false, true}) {
        OpenLibrary lib;
        DUZ_FILTER_HANDLE hFilter = OpenFilter(lib);
        std::vector<std::jthread> readers;
        for (int i = 0; i < 3; ++i)
            readers.emplace_back([&lib = lib.hLib, hFilter] {
                DUZ_MSG_HANDLE hMsg = nullptr;
                EXPECT_TRUE(DuzFailed(DUZReceiveMsg(lib, hFilter, DUZ_INFINITE, &hMsg)));
            });
        ASSERT_TRUE(Await([&] { return NbBlocked(lib, hFilter) == 3; }));
        if (fLibrary)
            lib.Close();
        else
            EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &hFilter), DUZ_RESULT_API_OK);
    }
}

TEST(MsgReceive, RefusesWrongFilters)
{
    OpenLibrary lib;
    std::vector<_DUZ_FILTER_PARAMS> criteria(129);
    DUZ_FILTER_HANDLE hFilter = nullptr;
    EXPECT_EQ(DUZCreateMsgFilterEx(lib, 129, criteria.data(), &hFilter), DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_EQ(DUZCreateMsgFilterEx(lib, 0, criteria.data(), &hFilter), DUZ_RESULT_API_INVALID_PARAM);
    for (std::uint32_t un32Bit = 1; un32Bit <= 0x40; un32Bit <<= 1) {
        criteria[1].un32FilterMask = un32Bit | un32Bit << 8;
        EXPECT_EQ(DUZCreateMsgFilterEx(lib, 2, criteria.data(), &hFilter), DUZ_RESULT_API_INVALID_PARAM);
    }
    EXPECT_EQ(hFilter, nullptr);

    hFilter = OpenFilter(lib);
    _DUZ_FILTER_CALLBACK_PARAMS callbacks{};
    callbacks.pFctFilterMsgReceived = [](void*, DUZ_LIB_HANDLE, DUZ_FILTER_HANDLE, std::uint32_t*,
                                         DUZ_MSG_HANDLE*) {};
    for (const std::uint32_t un32Max : {0u, 1025u}) {
        callbacks.un32FilterMaxMsgPerCallback = un32Max;
        EXPECT_EQ(DUZModifyMsgFilter(lib, hFilter, 0, nullptr, &callbacks), DUZ_RESULT_API_INVALID_PARAM);
    }
}
