// The header in front of every message. It is what an application fills in, and it travels unchanged
// over the network, so the struct is the wire format.
#pragma once

#include "utillib/BigEndian.h"

#include <cstddef>
#include <cstdint>

enum _DUZ_MSG_TYPE : std::uint32_t {
    DUZ_MSG_TYPE_OPERATION = 1,
    DUZ_MSG_TYPE_RESPONSE = 2,
    DUZ_MSG_TYPE_NOTIFICATION = 4,
};

// A peer: an adapter, another host application, or this host itself.
using DUZ_ADAPTER_HANDLE = std::uint32_t;

constexpr DUZ_ADAPTER_HANDLE DUZ_HOSTLIB_ADAPTER_HANDLE = 0xDA000000; // this host, up to 0xDA00FFFF
constexpr DUZ_ADAPTER_HANDLE DUZ_HOSTLIB_BROADCAST_HANDLE = 0xFFFFFFFF;
constexpr std::uint32_t DUZ_MSG_ID_NOT_INITIALIZED = 0x0201DEAD;

struct _DUZ_MSG_HEADER {
    be32 MsgId; // the upper 16 bits are the message group
    be32 MsgType;
    be32 un32Length; // the whole image: header and payload
    be32 un32PayloadLength;
    be32 un32PayloadMaxLength;
    be32 un32PayloadStart; // from the start of the header
    be32 un32SerialNumber;
    be32 hAdapter; // the target of a message sent, the source of one received
    be64 un64UserContext1;
    be32 un32DebugTag; // 1, or "HMSG" while the debug layer tracks the message
    be32 un32Format;   // 1: this library's format, big-endian
    be64 un64UserContext2;
    be32 un32SendTime;
    be32 un32Transport;
    be32 un32TxSequence;
    be32 un32DebugMark;
    be64 un64SenderHostId;
    be16 un16Fragment;
    be16 un16ConnectionCount;
    be32 un32AckedRxSequence;

    std::uint16_t MsgGroup() const { return static_cast<std::uint16_t>(MsgId >> 16); }
    // Valid only once un32PayloadStart has been checked against the message's real size.
    std::uint8_t* Payload() { return reinterpret_cast<std::uint8_t*>(this) + un32PayloadStart; }
    const std::uint8_t* Payload() const
    {
        return reinterpret_cast<const std::uint8_t*>(this) + un32PayloadStart;
    }
};

constexpr std::uint32_t DUZ_MSG_HEADER_SIZE = 88;
static_assert(sizeof(_DUZ_MSG_HEADER) == DUZ_MSG_HEADER_SIZE);
static_assert(offsetof(_DUZ_MSG_HEADER, un32PayloadStart) == 20);
static_assert(offsetof(_DUZ_MSG_HEADER, hAdapter) == 28);
static_assert(offsetof(_DUZ_MSG_HEADER, un32Format) == 44);
static_assert(offsetof(_DUZ_MSG_HEADER, un64UserContext2) == 48);
static_assert(offsetof(_DUZ_MSG_HEADER, un32TxSequence) == 64);
static_assert(offsetof(_DUZ_MSG_HEADER, un16Fragment) == 80);
static_assert(offsetof(_DUZ_MSG_HEADER, un32AckedRxSequence) == 84);

// The address of the header. It belongs to the application from the call that hands the message over
// until the call that sends or releases it.
using DUZ_MSG_HANDLE = _DUZ_MSG_HEADER*;
struct DuzLibContext;
using DUZ_LIB_HANDLE = DuzLibContext*;
