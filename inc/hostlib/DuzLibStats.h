// Counters of a library and of one filter, as records and as a printed dump.
#pragma once

#include "hostlib/DuzFilterParams.h"
#include "hostlib/DuzLibParams.h"

struct _DUZ_LIB_STATS_POOL {
    std::uint64_t un64Hit;
    std::uint64_t un64HitRelease;
    std::uint64_t un64MissMalloc;
    std::uint64_t un64MissFree;
    std::uint32_t un32NbFree;
};

struct _DUZ_LIB_STATS {
    std::uint32_t un32Version; // 1
    std::uint32_t aun32Reserved0[5];
    std::uint32_t un32NbPools;
    std::uint32_t un32Reserved1;
    _DUZ_LIB_STATS_POOL aPools[DUZ_API_MAX_PREALLOC_BUF_POOLS];
    std::uint64_t un64BufPoolHit;
    std::uint64_t un64BufPoolHitRelease;
    std::uint64_t un64BufPoolMissMalloc;
    std::uint64_t un64BufPoolMissFree;
    std::uint32_t un32CurrentAllocated;
    std::uint64_t un64RxMsg;
    std::uint64_t un64RxMsgRedundant;
    std::uint64_t un64RxMsgQueued;
    std::uint64_t un64RxMsgNotQueued;
    std::uint64_t un64RxMsgConsumedByApp;
    std::uint64_t un64RxMsgDroppedFilter;
    std::uint64_t un64Reserved2;
    std::uint64_t un64TxMsg;
    std::uint32_t un32TxMsgQueued;
    std::uint32_t un32Reserved3;
    std::uint32_t un32RxOverflow;
    std::uint32_t un32TxMsgDropped;
    std::uint32_t un32TxRetransmit;
    std::uint32_t un32Reserved4;
    std::uint32_t un32FilterAlloc;
    std::uint32_t un32FilterFreed;
    std::uint32_t un32ImpFilterAlloc;
    std::uint32_t un32ImpFilterFreed;
};

struct _DUZ_FILTER_STATS {
    std::uint32_t un32Version; // 1
    std::uint32_t un32Reserved;
    std::uint64_t un64NbMsgQueuedTotal;
    std::uint32_t un32NbMsgQueued;
    std::uint32_t un32NbMsgQueuedMax;
    std::uint64_t un64NbReceiveWithMsg;
    std::uint64_t un64NbReceiveWithoutMsg;
    std::uint32_t fError;
    DUZ_RESULT ErrorResult;
};

DUZ_RESULT DUZLibStats(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DUZLibGetStats(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_STATS* out_pStats);
DUZ_RESULT DUZLibGetFilterStats(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                _DUZ_FILTER_STATS* out_pStats);
