// The way of a message into the filters that select it, and the accounting when it leaves one.
#include "LibContext.h"
#include "RxPath.h"

#include <utility>

namespace {

constexpr std::int32_t LEAK_WARNING_MS = 5000;

// The library clock as the filters keep it; never 0, which stands for "no time".
std::uint32_t Tick(DUZ_LIB_HANDLE in_hLib)
{
    const auto un32Now = static_cast<std::uint32_t>(in_hLib->Clock.un64NowMs.load(std::memory_order_relaxed));
    return un32Now != 0 ? un32Now : 1;
}

// The tests that most criteria name come first. Equal values have equal bytes, so the compiler compares the
// fields as they lie in memory.
bool Satisfies(const _DUZ_MSG_HEADER& in_Msg, const _DUZ_FILTER_PARAMS& in_Criterion)
{
    const std::uint32_t un32Mask = in_Criterion.un32FilterMask;
    const auto fails = [un32Mask](std::uint32_t un32Test, auto isSame) {
        return ((un32Mask & un32Test) != 0 && !isSame()) || ((un32Mask & (un32Test << 8)) != 0 && isSame());
    };
    const _DUZ_FILTER_PARAMS& c = in_Criterion;
    return !fails(DUZ_FILTER_MSG_GROUP, [&] { return in_Msg.MsgGroup() == c.MsgGroup; }) &&
           !fails(DUZ_FILTER_MSG_ID, [&] { return in_Msg.MsgId == c.MsgId; }) &&
           !fails(DUZ_FILTER_ADAPTER, [&] { return in_Msg.hAdapter == c.hAdapter; }) &&
           !fails(DUZ_FILTER_SERIAL_NUMBER, [&] { return in_Msg.un32SerialNumber == c.un32SerialNumber; }) &&
           !fails(DUZ_FILTER_MSG_TYPE, [&] { return (in_Msg.MsgType & c.MsgTypeMask) != 0; }) &&
           !fails(DUZ_FILTER_USER_CONTEXT1, [&] { return in_Msg.un64UserContext1 == c.un64UserContext1; }) &&
           !fails(DUZ_FILTER_USER_CONTEXT2, [&] { return in_Msg.un64UserContext2 == c.un64UserContext2; });
}

bool Selects(const DuzFilterContext& in_Filter, const _DUZ_MSG_HEADER& in_Msg)
{
    if (!in_Filter.fActive.load(std::memory_order_relaxed))
        return false;
    for (std::uint32_t i = 0; i < in_Filter.un32NbParams; ++i)
        if (Satisfies(in_Msg, in_Filter.aParams[i]))
            return i >= in_Filter.un32NbNegative;
    return false;
}

// Mostly the clock has not gone on: then the line stays in the caches of all who read it.
void SetLastTick(DUZ_LIB_HANDLE in_hLib, DuzFilterContext& io_Filter)
{
    const std::uint32_t un32Now = Tick(in_hLib);
    if (io_Filter.un32LastTick.load(std::memory_order_relaxed) != un32Now)
        io_Filter.un32LastTick.store(un32Now, std::memory_order_relaxed);
}

void WarnOfLeak(DUZ_LIB_HANDLE in_hLib, DuzFilterContext& in_Filter, std::uint32_t in_un32Now)
{
    const std::uint32_t un32LastTick = in_Filter.un32LastTick;
    // Signed: a receiver may have set a newer time since this thread read the clock.
    const auto n32WaitedMs = static_cast<std::int32_t>(in_un32Now - un32LastTick);
    if (un32LastTick == 0 || n32WaitedMs <= LEAK_WARNING_MS || in_Filter.Queue.IsEmpty())
        return;
    const auto nbWaiting = static_cast<int>(in_Filter.Queue.Count());
    void* const pFilter = &in_Filter;
    DUZ_LOG_ERR(in_hLib, "\nFilter LastTick=0x%08X   new=0x%08X\n", un32LastTick, in_un32Now);
    if (in_Filter.fStamped)
        DUZ_LOG_ERR(in_hLib,
                    "\nPossible leak (%d) Msg waiting in filter 0x%p for more than 5 seconds, Allocated at "
                    "%s:%d\n",
                    nbWaiting, pFilter, in_Filter.pszFile, static_cast<int>(in_Filter.un32Line));
    else
        DUZ_LOG_ERR(in_hLib,
                    "\nPossible leak (%d) Msg waiting in filter 0x%p for more than 5 seconds. Use "
                    "DUZ_API_DEBUG to know which file/line\n",
                    nbWaiting, pFilter);
    in_Filter.un32LastTick = in_un32Now;
}

// Once for each step of the library clock: for the messages in between the answer is the same.
void WarnOfLeaks(DUZ_LIB_HANDLE in_hLib, DuzFilterList& io_List)
{
    const std::uint32_t un32Now = Tick(in_hLib);
    if (io_List.un32LastLeakCheck.load(std::memory_order_relaxed) == un32Now)
        return;
    io_List.un32LastLeakCheck.store(un32Now, std::memory_order_relaxed);
    for (DuzFilterContext* pFilter = io_List.pFirst; pFilter; pFilter = pFilter->pNext)
        WarnOfLeak(in_hLib, *pFilter, un32Now);
}

void CountAsPending(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    const std::uint32_t un32Limit = in_hLib->Params.un32ReceiveFifoSize;
    const auto un32HighWatermark = static_cast<std::uint32_t>(2 * (std::uint64_t{un32Limit} + 2) / 3);
    if (io_Peer.un32NbRxPending == un32HighWatermark && !io_Peer.fRxHighWatermark) {
        io_Peer.fRxHighWatermark = true;
        DUZ_LOG_ERR(in_hLib,
                    "WARNING: High watermark passed for %s (%u Rx msg pending in filters, max is %u)\n",
                    io_Peer.strName.c_str(), un32HighWatermark, un32Limit);
    }
    ++io_Peer.un32NbRxPending;
}

void CountAsTaken(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    if (io_Peer.un32NbRxPending == in_hLib->Params.un32ReceiveFifoSize / 2 && io_Peer.fRxHighWatermark) {
        io_Peer.fRxHighWatermark = false;
        DUZ_LOG_ERR(
            in_hLib,
            "NOTE: High watermark warning cleared for %s (now down to %u Rx msg pending in filters)\n",
            io_Peer.strName.c_str(), io_Peer.un32NbRxPending);
    }
    if (io_Peer.un32NbRxPending > 0)
        --io_Peer.un32NbRxPending;
    if (io_Peer.fRxPaused && io_Peer.un32NbRxPending <= in_hLib->Params.un32ReceiveFifoSize / 2)
        DuzRxResume(in_hLib, io_Peer);
}

bool IsTakenReported(const _DUZ_LIB_PARAMS& in_Params, const _DUZ_PEER_CONTEXT& in_Peer,
                     const _DUZ_MSG_HEADER& in_Msg)
{
    if (!in_Params.pFctMsgTaken || in_Msg.MsgGroup() == 0x0201 || in_Msg.MsgGroup() == 0x020D)
        return false;
    return in_Params.fMsgTakenIncludeAdapters || (!in_Peer.fIsAdapter && in_Msg.un32Format != 1);
}

} // namespace

bool DuzFilterSatisfies(const _DUZ_MSG_HEADER& in_Msg, const _DUZ_FILTER_PARAMS& in_Criterion)
{
    return Satisfies(in_Msg, in_Criterion);
}

void DuzMsgDispatchToFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer,
                             DuzFilterContext* in_pSingle, DuzFilterList* in_pList, DuzFilterBatch* io_pBatch,
                             DUZ_MSG_HANDLE* io_phMsg)
{
    if (in_pSingle) {
        if (Selects(*in_pSingle, **io_phMsg))
            DuzMsgPostToFilter(in_hLib, in_pPeer, in_pSingle, io_phMsg, io_pBatch);
        return;
    }

    WarnOfLeaks(in_hLib, *in_pList);
    // Only the last filter that selects the message gets the message itself, and no copy is made before it is
    // known that one is needed.
    DuzFilterContext* pSelected = nullptr;
    for (DuzFilterContext* pFilter = in_pList->pFirst; pFilter; pFilter = pFilter->pNext) {
        if (!Selects(*pFilter, **io_phMsg))
            continue;
        if (DuzFilterContext* const pBefore = std::exchange(pSelected, pFilter)) {
            DUZ_MSG_HANDLE hCopy = DuzMsgCopyCreate(in_hLib, *io_phMsg);
            if (hCopy) {
                DuzMsgPostToFilter(in_hLib, in_pPeer, pBefore, &hCopy, io_pBatch);
            } else {
                pBefore->fError = 1;
                pBefore->ErrorResult = DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
            }
        }
    }
    if (pSelected)
        DuzMsgPostToFilter(in_hLib, in_pPeer, pSelected, io_phMsg, io_pBatch);
}

bool DuzMsgDispatchQuickly(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    DuzFilterTable& filters = in_hLib->Filters;
    const DuzExclusiveFilters& claims = in_hLib->Exclusive;
    const DuzFilterGate::Reader reader(filters.Gate);
    if (!reader || in_hLib->fClosing || claims.Adapter.pFirst || claims.MsgGroup.pFirst ||
        claims.UserContext1.pFirst || claims.UserContext2.pFirst || claims.UserContextPair.pFirst ||
        filters.Regular.un32LastLeakCheck.load(std::memory_order_relaxed) != Tick(in_hLib))
        return false;

    DuzFilterContext* pSelected = nullptr;
    for (DuzFilterContext* pFilter = filters.Regular.pFirst; pFilter; pFilter = pFilter->pNext)
        if (Selects(*pFilter, *in_hMsg) && std::exchange(pSelected, pFilter))
            return false;
    if (!pSelected || pSelected->Callbacks.pFctFilterMsgQueued)
        return false;

    if (!pSelected->Queue.HasNew())
        SetLastTick(in_hLib, *pSelected);
    DuzBufHeaderOf(in_hMsg)->un32ReceivedSize = 0;
    pSelected->Queue.Append(in_hMsg);
    pSelected->Queue.RaiseMaximum(pSelected->un32NbQueuedMax);
    if (pSelected->Callbacks.pFctFilterMsgReceived)
        DUZ_EVENT_SET(in_hLib->Posting.hWakeEvent);
    else if (pSelected->un32NbBlocked > 0)
        DUZ_EVENT_SET(pSelected->hEvent);
    return true;
}

void DuzMsgPostToFilter(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DuzFilterContext* in_pFilter,
                        DUZ_MSG_HANDLE* io_phMsg, DuzFilterBatch* io_pBatch)
{
    const DUZ_MSG_HANDLE hMsg = std::exchange(*io_phMsg, nullptr);
    DuzFilterQueue& queue = in_pFilter->Queue;

    if (in_pFilter->un32QueueLimit != DUZ_NO_QUEUE_LIMIT && queue.Count() >= in_pFilter->un32QueueLimit) {
        ++in_hLib->Counters.un64RxMsgDroppedFilter;
        ++in_hLib->Counters.un32RxOverflow;
        in_pFilter->fError = 1;
        in_pFilter->ErrorResult = DUZ_RESULT_API_RXFIFO_OVERFLOW;
        DUZ_LOG_ERR(in_hLib, "ERROR: DUZ_FIFO_PUT: fifo is FULL. Dropping message 0x%X\n", hMsg->MsgId.Get());
        (void)DuzBufFree(in_hLib, hMsg);
        return;
    }

    if (!queue.HasNew())
        SetLastTick(in_hLib, *in_pFilter);
    // From here on the size says whether a peer's count includes the message. An application may have
    // received it once and sent it on to this host.
    std::uint32_t& un32ReceivedSize = DuzBufHeaderOf(hMsg)->un32ReceivedSize;
    if (!in_pPeer)
        un32ReceivedSize = 0;
    else if (un32ReceivedSize != 0)
        CountAsPending(in_hLib, *in_pPeer);
    // Once it is in the queue a receiver may have it.
    const _DUZ_MSG_QUEUED_INFO info{hMsg->MsgId, hMsg->hAdapter, hMsg->un64UserContext1,
                                    hMsg->un64UserContext2};
    queue.Append(hMsg);
    queue.RaiseMaximum(in_pFilter->un32NbQueuedMax);

    DuzFilterAnnounce(in_hLib, in_pFilter, io_pBatch);

    // Last, because the callback may even destroy the filter.
    if (in_pFilter->Callbacks.pFctFilterMsgQueued)
        in_pFilter->Callbacks.pFctFilterMsgQueued(in_pFilter->Callbacks.pvFilterMsgQueuedContext, in_hLib,
                                                  in_pFilter, &info);
}

void DuzFilterAnnounce(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, DuzFilterBatch* io_pBatch)
{
    if (in_pFilter->Callbacks.pFctFilterMsgReceived) {
        DuzWakeMsgPostingThread(in_hLib);
        return;
    }
    // A thread that comes to wait later finds the message by itself.
    if (in_pFilter->un32NbBlocked == 0)
        return;
    if (!io_pBatch) {
        DUZ_HOSTLIB_EVENT_SET(in_hLib, in_pFilter->hEvent);
        return;
    }
    if (in_pFilter->pBatch)
        return;
    in_pFilter->pBatch = io_pBatch;
    in_pFilter->pNextInBatch = nullptr;
    (io_pBatch->pLast ? io_pBatch->pLast->pNextInBatch : io_pBatch->pFirst) = in_pFilter;
    io_pBatch->pLast = in_pFilter;
}

void DuzFilterBatchSignal(DUZ_LIB_HANDLE in_hLib, DuzFilterBatch& io_Batch)
{
    for (DuzFilterContext* pFilter = io_Batch.pFirst; pFilter;) {
        DuzFilterContext* const pNext = std::exchange(pFilter->pNextInBatch, nullptr);
        pFilter->pBatch = nullptr;
        DUZ_HOSTLIB_EVENT_SET(in_hLib, pFilter->hEvent);
        pFilter = pNext;
    }
    io_Batch = {};
}

void DuzFilterUpdateMsgPopStats(DUZ_LIB_HANDLE in_hLib, DuzFilterContext*, DUZ_MSG_HANDLE in_hMsg,
                                bool in_fNotify)
{
    if (in_hMsg->MsgType == DUZ_MSG_TYPE_NOTIFICATION)
        in_hMsg->un32SerialNumber = ++in_hLib->Counters.un32NotificationsTaken;

    if (DuzBufHeaderOf(in_hMsg)->un32ReceivedSize == 0)
        return;
    DuzMainGuard guard(in_hLib);
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hMsg->hAdapter);
    if (!pPeer)
        return;
    CountAsTaken(in_hLib, *pPeer);
    const _DUZ_LIB_PARAMS& params = in_hLib->Params;
    if (in_fNotify && IsTakenReported(params, *pPeer, *in_hMsg))
        params.pFctMsgTaken(params.pMsgTakenContext, in_hLib, in_hMsg);
}
