// The counters as records and as a printed dump.
#include "hostlib/DuzLibStats.h"

#include "LibContext.h"
#include "MsgBuffer.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>

namespace {

// Messages in and through the filters. Filters that are gone have left their part in the library's counters.
struct FilterTotals {
    std::uint32_t un32Queued = 0;
    std::uint64_t un64Appended = 0;
    std::uint64_t un64Taken = 0;
};

FilterTotals SumFilters(DUZ_LIB_HANDLE hLib)
{
    FilterTotals totals;
    totals.un64Appended = hLib->Counters.un64RxMsgQueued;
    totals.un64Taken = hLib->Counters.un64RxMsgConsumedByApp;
    for (const DuzFilterList* const pList :
         {&hLib->Filters.Regular, &hLib->Filters.Implicit, &hLib->Filters.FreeImplicit})
        for (const DuzFilterContext* pFilter = pList->pFirst; pFilter; pFilter = pFilter->pNext) {
            totals.un32Queued += pFilter->Queue.Count();
            totals.un64Appended += pFilter->Queue.TotalAppended();
            totals.un64Taken += pFilter->Queue.TotalTaken();
        }
    return totals;
}

void FillStats(DUZ_LIB_HANDLE hLib, _DUZ_LIB_STATS& stats, std::uint32_t* pun32MsgSerial = nullptr)
{
    const DuzCounters& counters = hLib->Counters;
    stats = {};
    stats.un32Version = 1;
    DuzBufGetCounters(hLib, &stats, pun32MsgSerial);
    stats.un32CurrentAllocated =
        static_cast<std::uint32_t>(stats.un64BufPoolHit + stats.un64BufPoolMissMalloc -
                                   stats.un64BufPoolHitRelease - stats.un64BufPoolMissFree);
    stats.un64RxMsg = counters.un64RxMsg;
    stats.un64RxMsgRedundant = counters.un64RxMsgRedundant;
    stats.un64RxMsgNotQueued = counters.un64RxMsgNotQueued;
    const FilterTotals totals = SumFilters(hLib);
    stats.un64RxMsgQueued = totals.un64Appended;
    stats.un64RxMsgConsumedByApp = totals.un64Taken;
    stats.un64RxMsgDroppedFilter = counters.un64RxMsgDroppedFilter;
    stats.un64TxMsg = counters.un64TxMsg;
    stats.un32TxMsgQueued = counters.un32TxMsgQueued;
    stats.un32RxOverflow = counters.un32RxOverflow;
    stats.un32TxMsgDropped = counters.un32TxMsgDropped;
    stats.un32TxRetransmit = counters.un32TxRetransmit;
    stats.un32FilterAlloc = counters.un32FilterAlloc;
    stats.un32FilterFreed = counters.un32FilterFreed;
    stats.un32ImpFilterAlloc = counters.un32ImpFilterAlloc;
    stats.un32ImpFilterFreed = counters.un32ImpFilterFreed;
}

// Collects lines and writes them in blocks, so that a dump takes few places in the trace queue.
class Dump {
  public:
    explicit Dump(DUZ_LIB_HANDLE hLib) : mhLib(hLib) {}
    ~Dump() { Flush(); }
    Dump(const Dump&) = delete;
    Dump& operator=(const Dump&) = delete;

    __attribute__((format(printf, 2, 3))) void Print(const char* pszFormat, ...)
    {
        char szLine[MAX_BLOCK];
        va_list args;
        va_start(args, pszFormat);
        const std::uint32_t un32Length = Vsnprintf(szLine, sizeof(szLine), pszFormat, args);
        va_end(args);
        if (mun32Length + un32Length >= MAX_BLOCK)
            Flush();
        mun32Length += duz_snprintf(mszBlock + mun32Length, MAX_BLOCK - mun32Length, "%s", szLine);
    }

    struct Counter {
        const char* pszName;
        std::uint64_t un64Value;
    };
    void Counters(int nIndent, int nWidth, std::initializer_list<Counter> counters)
    {
        for (const Counter& counter : counters)
            Print("%*s%-*s = %llu\n", nIndent, "", nWidth, counter.pszName,
                  static_cast<unsigned long long>(counter.un64Value));
    }

    void Flush()
    {
        if (mun32Length > 0)
            DUZ_LOG_ERR(mhLib, "%s\n", mszBlock);
        mun32Length = 0;
    }

  private:
    static constexpr std::uint32_t MAX_BLOCK = 1024;
    DUZ_LIB_HANDLE mhLib;
    std::uint32_t mun32Length = 0;
    char mszBlock[MAX_BLOCK];
};

void DumpBuffers(DUZ_LIB_HANDLE hLib, const _DUZ_LIB_STATS& stats, Dump& dump)
{
    dump.Print("DUZLibStats:\n");
    dump.Counters(2, 19,
                  {{"BufPoolHit", stats.un64BufPoolHit},
                   {"BufPoolHit release", stats.un64BufPoolHitRelease},
                   {"BufPoolMiss(malloc)", stats.un64BufPoolMissMalloc},
                   {"BufPoolMiss(free)", stats.un64BufPoolMissFree},
                   {"CurrentAllocated", stats.un32CurrentAllocated}});

    // What no pool accounts for came from the heap because it was larger than every pool's blocks.
    std::uint64_t un64Malloc = stats.un64BufPoolMissMalloc;
    std::uint64_t un64Free = stats.un64BufPoolMissFree;
    std::uint32_t un32LargestSize = 0;
    for (std::uint32_t i = 0; i < stats.un32NbPools; ++i) {
        const _DUZ_LIB_STATS_POOL& pool = stats.aPools[i];
        const _DUZ_PREALLOC_BUF_POOL& size = hLib->Params.aun32PreAllocBufferPools[i];
        dump.Print("  BufPool size %u: (%u/%u in pool)\n", size.un32BufSize, pool.un32NbFree, size.un32NbBuf);
        dump.Counters(4, 19,
                      {{"BufPoolHit", pool.un64Hit},
                       {"BufPoolHit release", pool.un64HitRelease},
                       {"BufPoolMiss(malloc)", pool.un64MissMalloc},
                       {"BufPoolMiss(free)", pool.un64MissFree}});
        un64Malloc -= std::min(un64Malloc, pool.un64MissMalloc);
        un64Free -= std::min(un64Free, pool.un64MissFree);
        un32LargestSize = std::max(un32LargestSize, size.un32BufSize);
    }
    dump.Print("  BufPool size > %u: (no buffer pool)\n", un32LargestSize);
    dump.Counters(4, 19, {{"BufPoolMiss(malloc)", un64Malloc}, {"BufPoolMiss(free)", un64Free}});
}

void DumpMessages(DUZ_LIB_HANDLE hLib, const _DUZ_LIB_STATS& stats, std::uint32_t un32MsgSerial, Dump& dump)
{
    const DuzCounters& counters = hLib->Counters;
    dump.Counters(2, 18,
                  {{"RxMsg", stats.un64RxMsg},
                   {"RxMsgRedundant", stats.un64RxMsgRedundant},
                   {"RxMsgQueued", stats.un64RxMsgQueued},
                   {"RxMsgNotQueued", stats.un64RxMsgNotQueued},
                   {"RxMsgConsumedByApp", stats.un64RxMsgConsumedByApp},
                   {"RxMsgDroppedFilter", stats.un64RxMsgDroppedFilter},
                   {"TxMsg", stats.un64TxMsg},
                   {"TxMsgQueued", stats.un32TxMsgQueued},
                   {"TxMsgDropped", stats.un32TxMsgDropped},
                   {"TxRetransmit", stats.un32TxRetransmit},
                   {"TxPureAck", counters.un32TxPureAck},
                   {"RxOverflow", stats.un32RxOverflow},
                   {"RxMsgMatchNoQ", stats.un64RxMsgNotQueued}});
    dump.Print("  SignoMatchNoQ      = 0x%X\n", counters.un32LastMsgIdNotQueued);
    dump.Counters(2, 18, {{"RxMsgCopy", counters.un32RxMsgCopy}, {"RxPureAck", counters.un32RxPureAck}});
    dump.Print("\n");
    dump.Counters(2, 18, {{"MsgSerial", un32MsgSerial}});
    dump.Print("\n");
}

void DumpTables(DUZ_LIB_HANDLE hLib, const _DUZ_LIB_STATS& stats, Dump& dump)
{
    const DuzCounters& counters = hLib->Counters;
    std::uint32_t un32NbPeers = 0;
    DUZPoolOfBuffersGetUsage(hLib->Peers.hPool, nullptr, &un32NbPeers);
    dump.Counters(2, 18,
                  {{"FilterAlloc", stats.un32FilterAlloc},
                   {"FilterFreed", stats.un32FilterFreed},
                   {"ImpFilterAlloc", stats.un32ImpFilterAlloc},
                   {"ImpFilterFreed", stats.un32ImpFilterFreed},
                   {"FilterOwned", SumFilters(hLib).un32Queued}});
    dump.Print("\n");
    dump.Counters(2, 18,
                  {{"AdapterList", un32NbPeers},
                   {"AdapterAdd", counters.un32AdapterAdd},
                   {"AdapterHAAdd", counters.un32AdapterHaAdd},
                   {"AdapterRem", counters.un32AdapterRemoved},
                   {"DebugHashItems", hLib->Debug.un32NbItems}});
    dump.Print("\n");
}

void DumpPeer(const _DUZ_PEER_CONTEXT& peer, Dump& dump)
{
    dump.Print("    %s:\n", DuzPeerDisplayName(peer).c_str());
    dump.Counters(6, 16,
                  {{"TxMsg", peer.Stats.un32TxMsg},
                   {"TxMsgRedundant", peer.Stats.un32TxMsgRedundant},
                   {"TxMsgQueued", peer.Stats.un32TxMsgQueued},
                   {"TxPureAck", peer.Stats.un32TxPureAck},
                   {"TxMsgDropped", peer.Stats.un32TxMsgDropped},
                   {"TxRetransmit", peer.Stats.un32TxRetransmit},
                   {"RxMsg", peer.Stats.un32RxMsg},
                   {"RxMsgRedundant", peer.Stats.un32RxMsgRedundant},
                   {"RxPureAck", peer.Stats.un32RxPureAck},
                   {"RxSeq", peer.un32RxSeq},
                   {"TxSeq", peer.un32TxSeq},
                   {"RxAckSeq", peer.un32RxAckSeq}});
    dump.Print("      TxAckSeq         = %u (to retransmit) %u (to free)\n", peer.un32TxAckSeqRetransmit,
               peer.un32TxAckSeqFree);
}

} // namespace

DUZ_RESULT DUZLibStats(DUZ_LIB_HANDLE in_hLib)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZLibStats", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    const DuzMainGuard guard(in_hLib);
    _DUZ_LIB_STATS stats;
    std::uint32_t un32MsgSerial = 0;
    FillStats(in_hLib, stats, &un32MsgSerial);

    Dump dump(in_hLib);
    DumpBuffers(in_hLib, stats, dump);
    dump.Flush();
    DumpMessages(in_hLib, stats, un32MsgSerial, dump);
    dump.Flush();
    DumpTables(in_hLib, stats, dump);
    dump.Flush();
    dump.Print("  Adapters:\n");
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer))
        DumpPeer(*pPeer, dump);
    dump.Print("DUZLibStats end\n\n");
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZLibGetStats(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_STATS* out_pStats)
{
    if (out_pStats)
        *out_pStats = {};
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZLibGetStats", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!out_pStats)
        return DuzLogFailure(in_hLib, "DUZLibGetStats", DUZ_RESULT_API_NULL_PARAM);
    const DuzMainGuard guard(in_hLib);
    FillStats(in_hLib, *out_pStats);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZLibGetFilterStats(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                _DUZ_FILTER_STATS* out_pStats)
{
    if (out_pStats)
        *out_pStats = {};
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZLibGetFilterStats", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!in_hFilter || !out_pStats)
        return DuzLogFailure(in_hLib, "DUZLibGetFilterStats", DUZ_RESULT_API_NULL_PARAM);
    const DuzMainGuard guard(in_hLib);
    out_pStats->un32Version = 1;
    out_pStats->un64NbMsgQueuedTotal = in_hFilter->Queue.TotalAppended();
    out_pStats->un32NbMsgQueued = in_hFilter->Queue.Count();
    out_pStats->un32NbMsgQueuedMax = in_hFilter->un32NbQueuedMax;
    out_pStats->un64NbReceiveWithMsg = in_hFilter->un64NbReceiveWithMsg;
    out_pStats->un64NbReceiveWithoutMsg = in_hFilter->un64NbReceiveWithoutMsg;
    out_pStats->fError = in_hFilter->fError;
    out_pStats->ErrorResult = in_hFilter->ErrorResult;
    return DUZ_RESULT_API_OK;
}
