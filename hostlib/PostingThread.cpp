#include "PostingThread.h"

#include "LibContext.h"
#include "MsgBuffer.h"

#include <algorithm>
#include <span>
#include <utility>

namespace {

constexpr std::uint32_t MIN_DELAY_MS = 10;
constexpr std::uint32_t MAX_DELAY_MS = 400;
constexpr std::uint32_t SORT_PERIOD_MS = 1000;

std::uint64_t RefreshClock(DUZ_LIB_HANDLE in_hLib)
{
    const std::uint64_t un64Now = DuzGetClock64();
    in_hLib->Clock.un64NowMs.store(un64Now, std::memory_order_relaxed);
    return un64Now;
}

bool IsTimerDue(const DuzFilterContext& in_Filter, std::uint64_t in_un64Now)
{
    const std::uint32_t un32DelayMs = in_Filter.Callbacks.un32FilterPostingDelayMs;
    return un32DelayMs != 0 && in_un64Now - in_Filter.un64LastCallbackMs >= un32DelayMs;
}

// False when the filter needs no callback now.
bool FillBatch(DuzPostingBatch& out_Batch, DuzFilterContext& io_Filter, std::uint64_t in_un64Now)
{
    io_Filter.un32LastTick = static_cast<std::uint32_t>(in_un64Now);
    out_Batch.un32NbMsg =
        io_Filter.Queue.Take(io_Filter.Callbacks.un32FilterMaxMsgPerCallback, out_Batch.ahMsg.data());
    if (out_Batch.un32NbMsg == 0) {
        if (!IsTimerDue(io_Filter, in_un64Now))
            return false;
        out_Batch.ahMsg[0] = nullptr;
    }
    out_Batch.pFilter = &io_Filter;
    out_Batch.un32NbReplies = 0;
    out_Batch.pszFile = io_Filter.pszFile;
    out_Batch.un32Line = io_Filter.un32Line;
    return true;
}

// A pass serves few filters. When more have work, the next pass starts where this one stopped.
void Collect(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64Now)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    Posting.un32NextBatch = 0;
    Posting.un32NbBatches = 0;
    const std::uint32_t un32First = std::exchange(Posting.un32FirstNumber, 0);
    for (const bool fBeforeFirst : {false, true}) {
        for (DuzFilterContext* pFilter = in_hLib->Filters.Regular.pFirst; pFilter; pFilter = pFilter->pNext) {
            if (!pFilter->Callbacks.pFctFilterMsgReceived ||
                (pFilter->un32Number < un32First) != fBeforeFirst)
                continue;
            if (Posting.un32NbBatches == DUZ_MAX_POSTING_BATCHES) {
                Posting.un32FirstNumber = pFilter->un32Number;
                return;
            }
            if (FillBatch(Posting.aBatches[Posting.un32NbBatches], *pFilter, in_un64Now))
                ++Posting.un32NbBatches;
        }
    }
}

void CallBack(DUZ_LIB_HANDLE in_hLib, DuzPostingBatch& io_Batch)
{
    DuzFilterContext* const pFilter = io_Batch.pFilter;
    const _DUZ_FILTER_CALLBACK_PARAMS Callbacks = pFilter->Callbacks;
    const std::span Messages(io_Batch.ahMsg.data(), io_Batch.un32NbMsg);
    if (!Callbacks.pFctFilterMsgReceived) {
        // An earlier callback of this pass has turned this one off: the messages are for a receive call now.
        pFilter->Queue.PutBack(Messages);
        DuzFilterAnnounce(in_hLib, pFilter, nullptr);
        return;
    }
    for (const DUZ_MSG_HANDLE hMsg : Messages) {
        DuzBufMarkReceived(hMsg);
        DuzFilterUpdateMsgPopStats(in_hLib, pFilter, hMsg, true);
        (void)DuzDebugMsgAdd(in_hLib, hMsg, io_Batch.pszFile, io_Batch.un32Line);
    }
    pFilter->un64LastCallbackMs = RefreshClock(in_hLib);

    std::uint32_t un32Nb = io_Batch.un32NbMsg;
    {
        DuzMainRelease release(in_hLib);
        Callbacks.pFctFilterMsgReceived(Callbacks.pvFilterMsgReceivedContext, in_hLib, pFilter, &un32Nb,
                                        io_Batch.ahMsg.data());
    }
    io_Batch.un32NbReplies = std::min(un32Nb, DUZ_MAX_MSG_PER_RECEIVE_LOOP);
}

void Post(DUZ_LIB_HANDLE in_hLib)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    DUZ_EVENT_RESET(Posting.hDoneEvent);
    Posting.fPosting = true;
    while (Posting.un32NextBatch < Posting.un32NbBatches) {
        DuzPostingBatch& Batch = Posting.aBatches[Posting.un32NextBatch++];
        if (Batch.pFilter)
            CallBack(in_hLib, Batch);
    }
    Posting.fPosting = false;
    if (Posting.un32EventDoneNbWaiting > 0)
        DUZ_HOSTLIB_EVENT_SET(in_hLib, Posting.hDoneEvent);
}

void DoHousekeeping(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64Now)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    const bool fAll = in_un64Now - Posting.un64LastFullKickMs >= MIN_DELAY_MS;
    if (fAll)
        Posting.un64LastFullKickMs = in_un64Now;
    DuzKickMsgSendToGwLib(in_hLib, fAll);
    if (in_un64Now - Posting.un64LastSortMs >= SORT_PERIOD_MS) {
        Posting.un64LastSortMs = in_un64Now;
        DuzMsgSortExclusiveFilters(in_hLib);
    }
}

// Until a filter's timer may be due, and not longer than housekeeping can wait.
std::uint32_t SleepTime(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64Now)
{
    if (in_hLib->Peers.un32NbWithPendingAck > 0)
        return MIN_DELAY_MS;
    if (in_hLib->Posting.un32DelayMs == DUZ_INFINITE)
        return MAX_DELAY_MS;
    std::uint64_t un64SleepMs = MAX_DELAY_MS;
    for (const DuzFilterContext* pFilter = in_hLib->Filters.Regular.pFirst; pFilter;
         pFilter = pFilter->pNext) {
        const _DUZ_FILTER_CALLBACK_PARAMS& Callbacks = pFilter->Callbacks;
        if (!Callbacks.pFctFilterMsgReceived || Callbacks.un32FilterPostingDelayMs == 0)
            continue;
        const std::uint64_t un64Period = std::max(Callbacks.un32FilterPostingDelayMs, MIN_DELAY_MS);
        const std::uint64_t un64Passed = in_un64Now - pFilter->un64LastCallbackMs;
        un64SleepMs = std::min(un64SleepMs, un64Passed < un64Period ? un64Period - un64Passed : 1);
    }
    return static_cast<std::uint32_t>(un64SleepMs);
}

std::uint32_t DUZMsgReceiveThread(void* in_pArgument)
{
    const auto hLib = static_cast<DUZ_LIB_HANDLE>(in_pArgument);
    DuzPostingThread& Posting = hLib->Posting;
    DuzMainGuard guard(hLib);
    Posting.un64ThreadId = DuzThisThread();
    while (Posting.fRunning || Posting.un32EventDoneNbWaiting > 0) {
        // Reset before looking for work: what comes during the pass, also while it gives the lock up, sets
        // the event again.
        DUZ_EVENT_RESET(Posting.hWakeEvent);
        std::uint32_t un32SleepMs = MAX_DELAY_MS;
        if (Posting.un32EventDoneNbWaiting == 0) {
            const std::uint64_t un64Now = RefreshClock(hLib);
            Collect(hLib, un64Now);
            if (Posting.un32NbBatches > 0) {
                Post(hLib);
                DuzSendPendingFilterMsg(hLib);
            }
            // By the clock and not in idle moments: under constant load there are none.
            DoHousekeeping(hLib, un64Now);
            if (Posting.un32NbBatches > 0)
                continue;
            un32SleepMs = SleepTime(hLib, un64Now);
        }
        DuzMainRelease release(hLib);
        (void)DUZ_EVENT_WAIT(Posting.hWakeEvent, un32SleepMs);
    }
    return 0;
}

} // namespace

bool DuzIsPostingThread(DUZ_LIB_HANDLE in_hLib)
{
    return in_hLib->Posting.un64ThreadId == DuzThisThread();
}

void DuzWakeMsgPostingThread(DUZ_LIB_HANDLE in_hLib)
{
    const DuzPostingThread& Posting = in_hLib->Posting;
    // After the callbacks of a pass the thread looks again anyway.
    if (Posting.hWakeEvent && !Posting.fPosting && !DUZ_EVENT_IS_SET(Posting.hWakeEvent))
        DUZ_HOSTLIB_EVENT_SET(in_hLib, Posting.hWakeEvent);
}

void DuzCalculateMsgPostingThreadDelay(DUZ_LIB_HANDLE in_hLib)
{
    std::uint32_t un32DelayMs = DUZ_INFINITE;
    for (const DuzFilterContext* pFilter = in_hLib->Filters.Regular.pFirst; pFilter;
         pFilter = pFilter->pNext) {
        const _DUZ_FILTER_CALLBACK_PARAMS& Callbacks = pFilter->Callbacks;
        if (Callbacks.pFctFilterMsgReceived && Callbacks.un32FilterPostingDelayMs != 0)
            un32DelayMs = std::min(un32DelayMs, Callbacks.un32FilterPostingDelayMs);
    }
    in_hLib->Posting.un32DelayMs = un32DelayMs;
    if (un32DelayMs != DUZ_INFINITE)
        DuzWakeMsgPostingThread(in_hLib);
}

void DuzWaitNoMorePostingToFilters(DUZ_LIB_HANDLE in_hLib)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    if (!Posting.fPosting || DuzIsPostingThread(in_hLib))
        return;
    ++Posting.un32EventDoneNbWaiting;
    while (Posting.fPosting) {
        DuzMainRelease release(in_hLib);
        (void)DUZ_EVENT_WAIT(Posting.hDoneEvent, DUZ_INFINITE);
    }
    if (--Posting.un32EventDoneNbWaiting == 0)
        DUZ_HOSTLIB_EVENT_SET(in_hLib, Posting.hWakeEvent);
}

void DuzPostingForgetFilter(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    for (std::uint32_t i = Posting.un32NextBatch; i < Posting.un32NbBatches; ++i) {
        DuzPostingBatch& Batch = Posting.aBatches[i];
        if (Batch.pFilter != in_pFilter)
            continue;
        Batch.pFilter = nullptr;
        const std::span Messages(Batch.ahMsg.data(), Batch.un32NbMsg);
        for (const DUZ_MSG_HANDLE hMsg : Messages)
            DuzFilterUpdateMsgPopStats(in_hLib, in_pFilter, hMsg, false);
        (void)DuzBufFreeMultiple(in_hLib, Messages);
    }
}

void DuzSendPendingFilterMsg(DUZ_LIB_HANDLE in_hLib)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    // Sending may give the lock up, and another thread may come here then.
    if (Posting.fPosting || Posting.fSendingReplies)
        return;
    Posting.fSendingReplies = true;
    for (DuzPostingBatch& Batch : std::span(Posting.aBatches.data(), Posting.un32NbBatches)) {
        const std::uint32_t un32Nb = std::exchange(Batch.un32NbReplies, 0);
        for (DUZ_MSG_HANDLE& hMsg : std::span(Batch.ahMsg.data(), un32Nb)) {
            if (hMsg && DuzFailed(DuzDebugMsgRemove(in_hLib, hMsg, true))) {
                DUZ_LOG_ERR(in_hLib, "%s:%d> invalid message 0x%p\n", Batch.pszFile,
                            static_cast<int>(Batch.un32Line), static_cast<void*>(hMsg));
                hMsg = nullptr;
            }
        }
        if (un32Nb > 0)
            (void)DuzMsgSendMultiple(in_hLib, un32Nb, Batch.ahMsg.data(), false);
    }
    Posting.fSendingReplies = false;
}

DUZ_RESULT DuzCreateMsgReceiveThread(DUZ_LIB_HANDLE in_hLib)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    DUZ_RESULT result = DUZ_EVENT_CREATE(&Posting.hWakeEvent, 0);
    if (!DuzFailed(result))
        result = DUZ_EVENT_CREATE(&Posting.hDoneEvent, 0);
    if (!DuzFailed(result)) {
        Posting.fRunning = true;
        result = DUZ_THREAD_CREATE_ACTUAL(&Posting.hThread, DUZMsgReceiveThread, in_hLib);
    }
    if (DuzFailed(result))
        DuzDestroyMsgReceiveThread(in_hLib);
    return result;
}

void DuzDestroyMsgReceiveThread(DUZ_LIB_HANDLE in_hLib)
{
    DuzPostingThread& Posting = in_hLib->Posting;
    if (Posting.hThread) {
        // The closing flag sends senders to the main lock; those who came before it may still set the event.
        {
            const DuzFilterGate::Closed closed(in_hLib->Filters.Gate);
        }
        Posting.fRunning = false;
        DUZ_HOSTLIB_EVENT_SET(in_hLib, Posting.hWakeEvent);
        DuzMainRelease release(in_hLib);
        (void)DUZ_THREAD_JOIN(&Posting.hThread);
    }
    for (DUZ_EVENT* phEvent : {&Posting.hWakeEvent, &Posting.hDoneEvent})
        if (*phEvent)
            DUZ_HOSTLIB_EVENT_DESTROY(in_hLib, phEvent);
}
