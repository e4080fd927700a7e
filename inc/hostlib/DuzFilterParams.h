// What a filter selects. Applications fill these in, and the library passes them on to its peers so that
// they send only what somebody here wants: the struct is the wire format.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/BigEndian.h"
#include "utillib/DuzResult.h"

struct DuzFilterContext;
using DUZ_FILTER_HANDLE = DuzFilterContext*;

constexpr std::uint32_t DUZ_MAX_FILTER_PARAMS = 128;
constexpr std::uint32_t DUZ_MAX_MSG_PER_RECEIVE_LOOP = 1024;

// Bits of un32FilterMask. Every test that the mask names must pass; a mask of 0 selects everything.
enum _DUZ_FILTER_MASK : std::uint32_t {
    DUZ_FILTER_ADAPTER = 0x00000001,
    DUZ_FILTER_MSG_TYPE = 0x00000002,
    DUZ_FILTER_MSG_ID = 0x00000004,
    DUZ_FILTER_MSG_GROUP = 0x00000008,
    DUZ_FILTER_SERIAL_NUMBER = 0x00000010,
    DUZ_FILTER_USER_CONTEXT1 = 0x00000020,
    DUZ_FILTER_USER_CONTEXT2 = 0x00000040,
    DUZ_FILTER_NOT_ADAPTER = 0x00000100, // each "not" bit is its test's bit shifted left by 8
    DUZ_FILTER_NOT_MSG_TYPE = 0x00000200,
    DUZ_FILTER_NOT_MSG_ID = 0x00000400,
    DUZ_FILTER_NOT_MSG_GROUP = 0x00000800,
    DUZ_FILTER_NOT_SERIAL_NUMBER = 0x00001000,
    DUZ_FILTER_NOT_USER_CONTEXT1 = 0x00002000,
    DUZ_FILTER_NOT_USER_CONTEXT2 = 0x00004000,
    // Messages with this key go to the filter alone.
    DUZ_FILTER_EXCLUSIVE_ADAPTER = 0x00200000,
    DUZ_FILTER_EXCLUSIVE_MSG_GROUP = 0x00800000,
    DUZ_FILTER_EXCLUSIVE_USER_CONTEXT1 = 0x02000000,
    DUZ_FILTER_EXCLUSIVE_USER_CONTEXT2 = 0x04000000,
    // What satisfies the criterion is refused by the whole filter.
    DUZ_FILTER_NEGATIVE = 0x40000000,
};

struct _DUZ_FILTER_PARAMS {
    be32 un32Version; // 1
    be32 un32FilterMask;
    be32 hAdapter;
    be32 MsgTypeMask;
    be32 MsgId;
    be32 MsgGroup;
    be32 un32SerialNumber;
    be32 un32Reserved;
    be64 un64UserContext1;
    be64 un64UserContext2;
};
static_assert(sizeof(_DUZ_FILTER_PARAMS) == 48);
static_assert(offsetof(_DUZ_FILTER_PARAMS, MsgGroup) == 20);
static_assert(offsetof(_DUZ_FILTER_PARAMS, un64UserContext1) == 32);

// What a queued-callback is told of the message.
struct _DUZ_MSG_QUEUED_INFO {
    std::uint32_t MsgId;
    DUZ_ADAPTER_HANDLE hAdapter;
    std::uint64_t un64UserContext1;
    std::uint64_t un64UserContext2;
};

// Runs under the library's main lock and must not block.
using DUZ_FILTER_MSG_QUEUED_FCT = void (*)(void* in_pContext, DUZ_LIB_HANDLE in_hLib,
                                           DUZ_FILTER_HANDLE in_hFilter,
                                           const _DUZ_MSG_QUEUED_INFO* in_pInfo);
// In: the messages, which the callback owns from here (0 for a timer call). Out: the messages that the
// library shall send on the callback's behalf, from the first entry on.
using DUZ_FILTER_MSG_RECEIVED_FCT = void (*)(void* in_pContext, DUZ_LIB_HANDLE in_hLib,
                                             DUZ_FILTER_HANDLE in_hFilter, std::uint32_t* io_pun32NbMsg,
                                             DUZ_MSG_HANDLE* io_ahMsg);

struct _DUZ_FILTER_CALLBACK_PARAMS {
    DUZ_FILTER_MSG_QUEUED_FCT pFctFilterMsgQueued;
    void* pvFilterMsgQueuedContext;
    DUZ_FILTER_MSG_RECEIVED_FCT pFctFilterMsgReceived;
    void* pvFilterMsgReceivedContext;
    std::uint32_t un32FilterPostingDelayMs;
    std::uint32_t un32FilterMaxMsgPerCallback; // 1 to DUZ_MAX_MSG_PER_RECEIVE_LOOP
};
