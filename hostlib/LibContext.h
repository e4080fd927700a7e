// One open host library: everything that belongs to it, in the order in which it is opened.
#pragma once

#include "DebugLayer.h"
#include "ExclusiveFilter.h"
#include "Filter.h"
#include "Gateway.h"
#include "MainLock.h"
#include "MsgBufferPools.h"
#include "MsgSend.h"
#include "Peer.h"
#include "PostingThread.h"
#include "Trace.h"
#include "TraceQueue.h"
#include "hostlib/DuzLib.h"

// What the statistics print. Written under the main lock, or by one thread at a time otherwise.
struct alignas(64) DuzCounters {
    std::uint64_t un64RxMsg = 0;
    std::uint64_t un64RxMsgRedundant = 0;
    std::uint64_t un64RxMsgQueued = 0; // of filters that are gone; living ones count their own
    std::uint64_t un64RxMsgNotQueued = 0;
    std::uint32_t un32LastMsgIdNotQueued = 0;
    std::atomic<std::uint64_t> un64RxMsgConsumedByApp =
        0; // of filters that are gone; living ones count their own
    std::uint64_t un64RxMsgDroppedFilter = 0;
    std::uint64_t un64TxMsg = 0;
    std::uint32_t un32TxMsgQueued = 0;
    std::uint32_t un32TxMsgDropped = 0;
    std::uint32_t un32TxRetransmit = 0;
    std::uint32_t un32TxPureAck = 0;
    std::uint32_t un32RxWidened = 0; // messages with an older, shorter header
    std::uint32_t un32RxOverflow = 0;
    std::uint32_t un32RxPureAck = 0;
    std::atomic<std::uint32_t> un32RxMsgCopy = 0;
    std::uint32_t un32FilterAlloc = 0;
    std::uint32_t un32FilterFreed = 0;
    std::uint32_t un32ImpFilterAlloc = 0;
    std::uint32_t un32ImpFilterFreed = 0;
    std::uint32_t un32AdapterAdd = 0;
    std::uint32_t un32AdapterHaAdd = 0;
    std::uint32_t un32AdapterRemoved = 0;
    // Numbers the events in delivery order. Apart from the others because receivers write it.
    alignas(64) std::atomic<std::uint32_t> un32NotificationsTaken = 0;
};

// Refreshed by the library's threads, so that hot paths read a variable instead of the clock.
struct DuzLibClock {
    std::uint64_t un64OpenMs = 0;
    std::uint64_t un64OpenCalendar = 0;
    std::atomic<std::uint64_t> un64NowMs = 0;
    std::atomic<std::uint64_t> un64NowCalendar = 0;
};

struct DuzLibContext {
    _DUZ_LIB_PARAMS Params{}; // the working copy; changed under the main lock
    DuzMainLock MainLock;
    DuzTraceQueue Trace;
    DuzMsgBufferPools Buffers;
    DuzLibClock Clock;
    DuzCounters Counters;
    DuzNetwork Network;
    DuzPeerTable Peers;
    DuzFilterTable Filters;
    DuzExclusiveFilters Exclusive;
    DuzSendState Send;
    DuzPostingThread Posting;
    DuzDebugLayer Debug;
    std::atomic<bool> fClosing = false;
};
