// Messages from this host to itself, and filters that select them by their group.
#pragma once

#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

constexpr std::uint32_t TEST_GROUP = 0x0701;

// The payload is two words: 8 bytes that belong to the library, then the value.
inline DUZ_MSG_HANDLE NewMsg(DUZ_LIB_HANDLE hLib, std::uint64_t un64Value = 0,
                             std::uint32_t un32Group = TEST_GROUP)
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    EXPECT_EQ(DUZGetMsg(hLib, 16, &hMsg), DUZ_RESULT_API_OK);
    hMsg->MsgId = un32Group << 16 | 1;
    hMsg->MsgType = DUZ_MSG_TYPE_OPERATION;
    hMsg->hAdapter = DUZ_HOSTLIB_ADAPTER_HANDLE;
    hMsg->un32PayloadLength = 16;
    std::memcpy(hMsg->Payload() + 8, &un64Value, 8);
    return hMsg;
}

inline std::uint64_t ValueOf(DUZ_MSG_HANDLE hMsg)
{
    std::uint64_t un64Value;
    std::memcpy(&un64Value, hMsg->Payload() + 8, 8);
    return un64Value;
}

inline void SendValue(DUZ_LIB_HANDLE hLib, std::uint64_t un64Value, std::uint32_t un32Group = TEST_GROUP)
{
    DUZ_MSG_HANDLE hMsg = NewMsg(hLib, un64Value, un32Group);
    EXPECT_EQ(DUZSendMsgEx(hLib, &hMsg, nullptr), DUZ_RESULT_API_OK);
    EXPECT_EQ(hMsg, nullptr);
}

inline std::uint64_t TakeValue(DUZ_LIB_HANDLE hLib, DUZ_MSG_HANDLE* io_phMsg)
{
    const std::uint64_t un64Value = ValueOf(*io_phMsg);
    EXPECT_EQ(DUZReleaseMsgEx(hLib, io_phMsg), DUZ_RESULT_OK);
    return un64Value;
}

// What a receive call finds at once; 0 when there is nothing.
inline std::uint64_t ReceiveValue(DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE hFilter,
                                  std::uint32_t un32TimeoutMs = 0)
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    if (DuzFailed(DUZReceiveMsg(hLib, hFilter, un32TimeoutMs, &hMsg)))
        return 0;
    return TakeValue(hLib, &hMsg);
}

inline DUZ_FILTER_HANDLE OpenFilter(DUZ_LIB_HANDLE hLib, std::uint32_t un32Group = TEST_GROUP)
{
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1;
    criterion.un32FilterMask = DUZ_FILTER_MSG_GROUP;
    criterion.MsgGroup = un32Group;
    DUZ_FILTER_HANDLE hFilter = nullptr;
    EXPECT_EQ(DUZCreateMsgFilterEx(hLib, 1, &criterion, &hFilter), DUZ_RESULT_API_OK);
    return hFilter;
}

inline void SetCallback(DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE hFilter, DUZ_FILTER_MSG_RECEIVED_FCT pFct,
                        void* pContext, std::uint32_t un32MaxMsg = 16, std::uint32_t un32DelayMs = 0)
{
    _DUZ_FILTER_CALLBACK_PARAMS callbacks{};
    callbacks.pFctFilterMsgReceived = pFct;
    callbacks.pvFilterMsgReceivedContext = pContext;
    callbacks.un32FilterMaxMsgPerCallback = un32MaxMsg;
    callbacks.un32FilterPostingDelayMs = un32DelayMs;
    EXPECT_EQ(DUZModifyMsgFilter(hLib, hFilter, 0, nullptr, &callbacks), DUZ_RESULT_API_OK);
}

inline std::uint32_t NbAllocated(DUZ_LIB_HANDLE hLib)
{
    _DUZ_LIB_STATS stats{};
    EXPECT_EQ(DUZLibGetStats(hLib, &stats), DUZ_RESULT_API_OK);
    return stats.un32CurrentAllocated;
}

// For a state that another thread brings about; false when it doesn't come.
template <typename Condition> [[nodiscard]] bool Await(Condition&& condition)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(30);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::microseconds(200));
    }
    return true;
}
