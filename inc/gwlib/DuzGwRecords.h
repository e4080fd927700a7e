// How a node introduces itself: the info records that go out as datagrams and open every connection, and the
// other datagrams of the search for peers.
#pragma once

#include "utillib/BigEndian.h"

#include <cstddef>

constexpr std::uint32_t DUZ_GW_MAX_DATAGRAM = 1464;

constexpr std::uint32_t DuzGwPacketId(const char (&text)[5])
{
    std::uint32_t un32Id = 0;
    for (int i = 0; i < 4; ++i)
        un32Id = un32Id << 8 | static_cast<std::uint8_t>(text[i]);
    return un32Id;
}

struct _DUZ_GW_ADAPTER_PARAMS {
    be32 aun32Info[3];
    char szName[128];
    char szSerialNumber[128]; // the adapter's identity
    be32 un32FormatVersion;   // 1: only the first address is valid; 3: the alternate name is valid too
    char szIpAddress0[64];
    char szIpAddress1[64];
    be32 un32Capability0; // only the low byte counts
    be32 un32Capability1;
    be32 un32BuildNumber;
    be32 un32Unread;
    be32 un32AdapterType;
    char szAlternateName[128];
};
static_assert(sizeof(_DUZ_GW_ADAPTER_PARAMS) == 548);

struct _DUZ_GW_ADAPTER_RECORD {
    be32 un32Id;
    std::uint8_t aun8Zero[3];
    std::uint8_t un8One;
    be32 un32TcpPort;
    _DUZ_GW_ADAPTER_PARAMS Params;
};
static_assert(sizeof(_DUZ_GW_ADAPTER_RECORD) == 560);
static_assert(offsetof(_DUZ_GW_ADAPTER_RECORD, Params.szSerialNumber) == 152);
static_assert(offsetof(_DUZ_GW_ADAPTER_RECORD, Params.szIpAddress0) == 284);
static_assert(offsetof(_DUZ_GW_ADAPTER_RECORD, Params.un32BuildNumber) == 420);
static_assert(offsetof(_DUZ_GW_ADAPTER_RECORD, Params.szAlternateName) == 432);
constexpr std::size_t DUZ_GW_ADAPTER_RECORD_MIN = 420; // older adapters leave the end out

struct _DUZ_GW_HOST_PARAMS {
    be32 aun32HostId[2]; // address, process id; not on an 8-byte boundary in every copy
    be32 un32Unread;
    be32 un32Version; // 2
    char szHostName[128];
    char szApplicationName[128];
    be32 aun32HostParams[4];
    char szIpAddress0[64];
    char szIpAddress1[64];
    be32 un32BuildNumber;
    std::uint8_t un8MsgFormat; // 1
    std::uint8_t aun8Zero[3];

    std::uint64_t HostId() const { return std::uint64_t{aun32HostId[0]} << 32 | aun32HostId[1]; }
};
static_assert(sizeof(_DUZ_GW_HOST_PARAMS) == 424);

enum _DUZ_GW_HOST_RECORD_KIND : std::uint8_t {
    DUZ_GW_HOST_RECORD_CONNECT = 0,
    DUZ_GW_HOST_RECORD_REPLY = 1,
    DUZ_GW_HOST_RECORD_ANNOUNCE = 2,
};

struct _DUZ_GW_HOST_RECORD {
    be32 un32Id;
    std::uint8_t un8Kind;
    std::uint8_t un8HostType; // not 0: an application that acts as an adapter
    std::uint8_t un8Zero;
    std::uint8_t un8One;
    be32 un32TcpPort;
    be32 un32Zero;
    _DUZ_GW_HOST_PARAMS Params;
};
static_assert(sizeof(_DUZ_GW_HOST_RECORD) == 440);
static_assert(offsetof(_DUZ_GW_HOST_RECORD, Params.szHostName) == 32);
static_assert(offsetof(_DUZ_GW_HOST_RECORD, Params.szIpAddress0) == 304);
static_assert(offsetof(_DUZ_GW_HOST_RECORD, Params.un32BuildNumber) == 432);
static_assert(offsetof(_DUZ_GW_HOST_RECORD, Params.un8MsgFormat) == 436);

// Asks whoever hears it to answer with its record.
struct _DUZ_GW_WHO_IS_THERE {
    be32 un32Id;
};

// Asks one named node.
struct _DUZ_GW_ARE_YOU {
    be32 un32Id;
    be32 fForced; // the node that recognises itself also looks for peers
    char szHostName[128];
    char szApplicationName[128];
};
static_assert(sizeof(_DUZ_GW_ARE_YOU) == 264);

// Keeps peers informed that are too old for polls over TCP.
struct _DUZ_GW_POLL {
    be32 un32Id;
    be32 un32Unused;
    be32 aun32HostId[2];
    be32 un32NetworkDownDelayMs;
    be32 un32AdapterDownDelayMs;
    be32 un32PollDelayMs;
    be32 un32PreferredGateway;
};
static_assert(sizeof(_DUZ_GW_POLL) == 32);
