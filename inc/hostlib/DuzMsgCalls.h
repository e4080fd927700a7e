// What the message calls need beside messages and filters, with or without the debug layer.
#pragma once

#include "hostlib/DuzFilterParams.h"

struct DuzPoolOfMessages;
using DUZ_POOL_OF_MESSAGES = DuzPoolOfMessages*;

constexpr std::uint32_t DUZ_RECEIVE_MULTIPLE_MAX = 16;

// One of the two at most.
struct _DUZ_SEND_OPTIONS {
    // Receives a filter that waits for the response to this message.
    DUZ_FILTER_HANDLE* phImplicitFilter;
    // The message may wait until the thread that receives on this filter enters its next receive call.
    DUZ_FILTER_HANDLE hCoalescingFilter;
};

// Returns when everything sent has been written to the network, or DUZ_RESULT_API_TIMEOUT.
DUZ_RESULT DUZWaitSentMsg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32TimeoutMs);
