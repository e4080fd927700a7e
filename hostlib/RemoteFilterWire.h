// The messages that tell peers which events are wanted: what follows the first 8 bytes of their payload.
#pragma once

#include "LibraryMsg.h"
#include "hostlib/DuzFilterParams.h"

constexpr std::uint32_t DUZ_REMOTE_FILTER_VERSION = 5;

// How each of them begins, and the whole of an answer.
struct DuzRemoteFilterHead {
    be32 un32Version;
    be32 un32Value; // answer: the result
};

struct DuzRemoteFilterClearBody {
    be32 un32Version;
    be32 un32EchoValue;
    char szHostName[128];
    char szApplicationName[128];
    char szGwAddress0[64];
    char szGwAddress1[64];
    char szVersion[128];
};
static_assert(sizeof(DuzRemoteFilterClearBody) == 520);

struct DuzRemoteFilterCreateBody {
    be32 un32Version;
    be32 un32Result;
    be32 un32Number;
    be32 un32Count; // of criteria, which follow
};
static_assert(sizeof(DuzRemoteFilterCreateBody) == 16);

// The whole message.
template <typename Body>
constexpr std::uint32_t DUZ_LIBRARY_MSG_SIZE = DUZ_MSG_HEADER_SIZE + DUZ_PAYLOAD_LINK_SIZE + sizeof(Body);
static_assert(DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterHead> == 104);
static_assert(DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterClearBody> == 616);
static_assert(DUZ_LIBRARY_MSG_SIZE<DuzRemoteFilterCreateBody> == 112);
