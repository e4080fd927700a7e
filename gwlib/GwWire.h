// The units that a connection carries.
//
// Between host applications, and from an adapter to a host: a 64-byte header, then as many message images as
// it counts; or the header alone, which is a poll or the reply to one. To an adapter: bare images, and one
// block that serves as poll and as reply and that the adapter knows by its first word, 0.
#pragma once

#include "utillib/BigEndian.h"

#include <array>
#include <cstddef>
#include <cstdint>

constexpr std::uint32_t DUZ_GW_MAX_BATCH = 15;

struct DuzGwMultiHeader {
    be32 un32Count;                    // of images, or one of the two below
    be32 aun32Sizes[DUZ_GW_MAX_BATCH]; // those after the count hold anything
};
static_assert(sizeof(DuzGwMultiHeader) == 64);

constexpr std::uint32_t DUZ_GW_COUNT_POLL = 0;
constexpr std::uint32_t DUZ_GW_COUNT_POLL_REPLY = 0xFFFFFFFF;

struct DuzGwAdapterPoll {
    std::uint8_t aun8Zero[56];
    be32 un32BodyLength; // 32
    be32 un32MsgId;
    be32 un32Zero;
    be32 aun32HostId[2];
    be32 un32NetworkDownDelayMs;
    be32 un32AdapterDownDelayMs;
    be32 un32PollDelayMs;
    be32 un32PreferredGateway;
};
static_assert(sizeof(DuzGwAdapterPoll) == 92);
static_assert(offsetof(DuzGwAdapterPoll, un32BodyLength) == 56);
static_assert(offsetof(DuzGwAdapterPoll, un32NetworkDownDelayMs) == 76);
constexpr std::uint32_t DUZ_GW_ADAPTER_POLL_ID = 0x020D0006;
