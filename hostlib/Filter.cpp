// From the creation of a filter to its end.
//
// Between its calls an application holds a bare address, and some steps here give the main lock up. So a
// handle counts only while it is found on a list of active filters, and is looked up again after every wait.
#include "LibContext.h"
#include "PeerEvents.h"
#include "RemoteFilter.h"
#include "RxPath.h"
#include "TxPump.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <bitset>
#include <new>
#include <span>
#include <utility>

namespace {

constexpr std::uint32_t NB_IMPLICIT_AT_OPEN = 16;

void Append(DuzFilterList& io_List, DuzFilterContext* in_pFilter)
{
    in_pFilter->pNext = nullptr;
    (io_List.pLast ? io_List.pLast->pNext : io_List.pFirst) = in_pFilter;
    io_List.pLast = in_pFilter;
}

// By address only: the filter may be gone.
bool Contains(const DuzFilterList& in_List, const DuzFilterContext* in_pFilter)
{
    const DuzFilterContext* pFilter = in_List.pFirst;
    while (pFilter && pFilter != in_pFilter)
        pFilter = pFilter->pNext;
    return pFilter != nullptr;
}

bool Unlink(DuzFilterList& io_List, DuzFilterContext* in_pFilter)
{
    DuzFilterContext* pBefore = nullptr;
    DuzFilterContext* pFilter = io_List.pFirst;
    while (pFilter && pFilter != in_pFilter)
        pBefore = std::exchange(pFilter, pFilter->pNext);
    if (!pFilter)
        return false;
    (pBefore ? pBefore->pNext : io_List.pFirst) = pFilter->pNext;
    if (io_List.pLast == pFilter)
        io_List.pLast = pBefore;
    pFilter->pNext = nullptr;
    return true;
}

bool IsActive(const DuzFilterTable& in_Filters, const DuzFilterContext* in_pFilter)
{
    return Contains(in_Filters.Implicit, in_pFilter) || Contains(in_Filters.Regular, in_pFilter);
}

// Never an empty array, so that an implicit filter always has room for its one criterion.
std::unique_ptr<_DUZ_FILTER_PARAMS[]> AllocateCriteria(std::uint32_t in_un32Nb)
{
    return std::unique_ptr<_DUZ_FILTER_PARAMS[]>(new (std::nothrow)
                                                     _DUZ_FILTER_PARAMS[std::max(in_un32Nb, 1u)]{});
}

struct Criteria {
    std::unique_ptr<_DUZ_FILTER_PARAMS[]> aParams;
    std::uint32_t un32Nb = 0;
    std::uint32_t un32NbNegative = 0;
};

// The first satisfied criterion decides, and a negative one shall win: so these come first.
Criteria SortedCriteria(std::span<const _DUZ_FILTER_PARAMS> in_Params)
{
    Criteria criteria{AllocateCriteria(static_cast<std::uint32_t>(in_Params.size()))};
    if (!criteria.aParams)
        return criteria;
    for (const bool fNegative : {true, false}) {
        for (const _DUZ_FILTER_PARAMS& params : in_Params)
            if (((params.un32FilterMask & DUZ_FILTER_NEGATIVE) != 0) == fNegative)
                criteria.aParams[criteria.un32Nb++] = params;
        if (fNegative)
            criteria.un32NbNegative = criteria.un32Nb;
    }
    return criteria;
}

void ExchangeCriteria(DuzFilterContext& io_Filter, Criteria& io_Criteria)
{
    std::swap(io_Filter.aParams, io_Criteria.aParams);
    std::swap(io_Filter.un32NbParams, io_Criteria.un32Nb);
    std::swap(io_Filter.un32NbNegative, io_Criteria.un32NbNegative);
}

std::unique_ptr<DuzFilterContext> NewContext(Criteria in_Criteria)
{
    std::unique_ptr<DuzFilterContext> pFilter(new (std::nothrow) DuzFilterContext);
    if (!pFilter || !in_Criteria.aParams || DuzFailed(DUZ_EVENT_CREATE(&pFilter->hEvent, 0)))
        return nullptr;
    ExchangeCriteria(*pFilter, in_Criteria);
    return pFilter;
}

void DeleteContext(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    DUZ_HOSTLIB_EVENT_DESTROY(in_hLib, &in_pFilter->hEvent);
    const std::unique_ptr<DuzFilterContext> pFilter(in_pFilter);
}

// The receive path may give the main lock up in the middle of a batch.
void LeaveBatch(DuzFilterContext* in_pFilter)
{
    DuzFilterBatch* const pBatch = std::exchange(in_pFilter->pBatch, nullptr);
    if (!pBatch)
        return;
    DuzFilterContext* pBefore = nullptr;
    for (DuzFilterContext* pFilter = pBatch->pFirst; pFilter != in_pFilter; pFilter = pFilter->pNextInBatch)
        pBefore = pFilter;
    (pBefore ? pBefore->pNextInBatch : pBatch->pFirst) = in_pFilter->pNextInBatch;
    if (pBatch->pLast == in_pFilter)
        pBatch->pLast = pBefore;
}

// What a new queued-callback has to learn.
struct QueuedInfos {
    std::unique_ptr<_DUZ_MSG_QUEUED_INFO[]> aInfos;
    std::uint32_t un32Nb = 0;
};

bool Collect(DuzFilterQueue& io_Queue, QueuedInfos& out_Infos)
{
    const std::uint32_t un32Max = io_Queue.Count();
    out_Infos.aInfos.reset(new (std::nothrow) _DUZ_MSG_QUEUED_INFO[un32Max]);
    if (!out_Infos.aInfos)
        return false;
    io_Queue.ForEach([&](const _DUZ_MSG_HEADER& msg) {
        out_Infos.aInfos[out_Infos.un32Nb++] = {msg.MsgId, msg.hAdapter, msg.un64UserContext1,
                                                msg.un64UserContext2};
    });
    return true;
}

DUZ_RESULT ValidateChange(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                          std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aParams)
{
    if (!IsActive(in_hLib->Filters, in_pFilter))
        return DuzLogFailure(in_hLib, "DuzFilterModify", DUZ_RESULT_API_INVALID_FIL_HANDLE);
    if (!io_aParams)
        return DUZ_RESULT_API_OK;
    const DUZ_RESULT result = DuzValidateExclusiveFilter(in_hLib, in_pFilter, in_un32NbParams, io_aParams);
    return DuzFailed(result)
               ? DuzLogFailure(in_hLib, "DuzFilterModify", "Filter exclusivity conflict", result)
               : result;
}

// By their place in the table.
using PeersConcerned = std::bitset<DUZ_MAX_PEERS>;

PeersConcerned FindPeersConcerned(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext& in_Filter)
{
    PeersConcerned concerned;
    std::size_t i = 0;
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer), ++i)
        concerned[i] = pPeer->fAnnounced && DuzAdapterFilterTestMatch(in_hLib, *pPeer, in_Filter);
    return concerned;
}

void TellPeersOfChange(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext& in_Filter,
                       const PeersConcerned& in_Before)
{
    const PeersConcerned now = FindPeersConcerned(in_hLib, in_Filter);
    std::size_t i = 0;
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer), ++i) {
        if (!in_Before[i] && !now[i])
            continue;
        if (!in_Before[i])
            (void)DuzSendRemoteFilterCreate(in_hLib, *pPeer, in_Filter);
        else if (!now[i])
            (void)DuzSendRemoteFilterDestroy(in_hLib, *pPeer, in_Filter);
        else
            (void)DuzSendRemoteFilterModify(in_hLib, *pPeer, in_Filter);
        DuzPumpPeer(in_hLib, *pPeer, true);
    }
}

} // namespace

DUZ_RESULT DuzFilterInit(DUZ_LIB_HANDLE in_hLib)
{
    // Fewer are no failure: they are made when they are needed.
    for (std::uint32_t i = 0; i < NB_IMPLICIT_AT_OPEN; ++i) {
        DuzFilterContext* pFilter = nullptr;
        if (DuzFailed(DuzFilterImplicitCreate(in_hLib, &pFilter)))
            break;
        Append(in_hLib->Filters.FreeImplicit, pFilter);
    }
    return DUZ_RESULT_API_OK;
}

void DuzFilterUninit(DUZ_LIB_HANDLE in_hLib)
{
    DuzFilterTable& filters = in_hLib->Filters;
    while (DuzFilterContext* const pFilter = filters.Regular.pFirst) {
        (void)DuzFilterDeactivate(in_hLib, pFilter, nullptr);
        (void)DuzFilterDestroy(in_hLib, pFilter);
    }
    // Responses that nobody waited for to the end.
    while (DuzFilterContext* const pFilter = filters.Implicit.pFirst) {
        (void)DuzFilterDeactivate(in_hLib, pFilter, nullptr);
        (void)DuzFilterImplicitRelease(in_hLib, pFilter);
    }
    while (DuzFilterContext* const pFilter = filters.FreeImplicit.pFirst) {
        (void)Unlink(filters.FreeImplicit, pFilter);
        DeleteContext(in_hLib, pFilter);
    }
}

DUZ_RESULT DuzFilterCreate(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                           _DUZ_FILTER_PARAMS* io_aParams, DuzFilterContext** out_ppFilter)
{
    *out_ppFilter = nullptr;
    DUZ_RESULT result = DuzValidateExclusiveFilter(in_hLib, nullptr, in_un32NbParams, io_aParams);
    if (DuzFailed(result))
        return DuzLogFailure(in_hLib, "DuzFilterCreate", "Filter exclusivity conflict", result);

    std::unique_ptr<DuzFilterContext> pFilter = NewContext(SortedCriteria({io_aParams, in_un32NbParams}));
    if (!pFilter)
        return DuzLogFailure(in_hLib, "DuzFilterCreate", DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    {
        const DuzFilterGate::Closed closed(in_hLib->Filters.Gate);
        result = DuzExclusiveFilterInsertAll(in_hLib, pFilter.get());
    }
    if (DuzFailed(result)) {
        DeleteContext(in_hLib, pFilter.release());
        return DuzLogFailure(in_hLib, "DuzFilterCreate", result);
    }
    pFilter->un32Number = ++in_hLib->Filters.un32LastNumber;
    ++in_hLib->Counters.un32FilterAlloc;
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer))
        if (pPeer->fAnnounced && !DuzFailed(DuzSendRemoteFilterCreate(in_hLib, *pPeer, *pFilter)))
            DuzPumpPeer(in_hLib, *pPeer, true);
    *out_ppFilter = pFilter.release();
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzFilterModify(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter,
                           std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aParams,
                           const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams)
{
    DUZ_RESULT result = ValidateChange(in_hLib, in_pFilter, in_un32NbParams, io_aParams);
    if (DuzFailed(result))
        return result;
    if (in_pFilter->Callbacks.pFctFilterMsgReceived) {
        const std::uint32_t un32Number = in_pFilter->un32Number;
        DuzWaitNoMorePostingToFilters(in_hLib);
        // Meanwhile the filter may have gone, or another one may have claimed the keys.
        if (!DuzFilterIsActive(in_hLib, in_pFilter, un32Number))
            return DuzLogFailure(in_hLib, "DuzFilterModify", DUZ_RESULT_API_INVALID_FIL_HANDLE);
        result = ValidateChange(in_hLib, in_pFilter, in_un32NbParams, io_aParams);
        if (DuzFailed(result))
            return result;
    }

    const DuzFilterGate::Closed closed(in_hLib->Filters.Gate);
    // Everything that can fail comes first.
    _DUZ_FILTER_CALLBACK_PARAMS& callbacks = in_pFilter->Callbacks;
    QueuedInfos infos;
    const bool fFirstQueuedCallback =
        in_pCallbackParams && in_pCallbackParams->pFctFilterMsgQueued && !callbacks.pFctFilterMsgQueued;
    Criteria criteria;
    if (io_aParams)
        criteria = SortedCriteria({io_aParams, in_un32NbParams});
    if ((io_aParams && !criteria.aParams) || (fFirstQueuedCallback && !Collect(in_pFilter->Queue, infos)))
        return DuzLogFailure(in_hLib, "DuzFilterModify", "Failed to allocate tmp memory",
                             DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    PeersConcerned before;
    if (io_aParams) {
        before = FindPeersConcerned(in_hLib, *in_pFilter);
        ExchangeCriteria(*in_pFilter, criteria);
        result = DuzExclusiveFilterInsertAll(in_hLib, in_pFilter);
        if (DuzFailed(result)) {
            ExchangeCriteria(*in_pFilter, criteria);
            return DuzLogFailure(in_hLib, "DuzFilterModify", result);
        }
    }

    if (io_aParams)
        TellPeersOfChange(in_hLib, *in_pFilter, before);

    if (in_pCallbackParams)
        callbacks = *in_pCallbackParams;
    for (std::uint32_t i = 0; i < infos.un32Nb; ++i)
        callbacks.pFctFilterMsgQueued(callbacks.pvFilterMsgQueuedContext, in_hLib, in_pFilter,
                                      &infos.aInfos[i]);
    // For a callback that is new, or for readers when there is none any more.
    if (!in_pFilter->Queue.IsEmpty())
        DuzFilterAnnounce(in_hLib, in_pFilter, nullptr);
    DuzCalculateMsgPostingThreadDelay(in_hLib);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzFilterActivate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    if (in_pFilter->fActive) {
        char szDetail[64];
        const auto unAddress = reinterpret_cast<unsigned long>(in_pFilter);
        const unsigned unState = in_pFilter->fActive;
        if (in_pFilter->fImplicit)
            Snprintf(szDetail, sizeof(szDetail), "(0x%08lX) Implicit, state=0x%08X", unAddress, unState);
        else
            Snprintf(szDetail, sizeof(szDetail), "(0x%08lX) Non-Implicit, state=0x%08X", unAddress, unState);
        DUZ_LOG_ERR(in_hLib, "DuzFilterActivate: %s %s\n", "Filter is in Active state", szDetail);
        return DUZ_RESULT_API_INVALID_STATE;
    }
    in_pFilter->fActive = true;
    if (in_pFilter->fImplicit) {
        Append(in_hLib->Filters.Implicit, in_pFilter);
        // The response comes behind whatever waits on the way here.
        if (_DUZ_PEER_CONTEXT* const pPeer =
                DuzHostAdapterOrHostByHandle(in_hLib, in_pFilter->aParams[0].hAdapter))
            DuzRxResume(in_hLib, *pPeer);
    } else {
        const DuzFilterGate::Closed closed(in_hLib->Filters.Gate);
        Append(in_hLib->Filters.Regular, in_pFilter);
    }
    if (!in_pFilter->fImplicit)
        DuzTellFilterOfPeers(in_hLib, in_pFilter);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzFilterDeactivate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter,
                               std::uint32_t* out_pun32NbFreed)
{
    if (out_pun32NbFreed)
        *out_pun32NbFreed = 0;
    DuzFilterTable& filters = in_hLib->Filters;
    // Two threads that destroy one filter both come here first.
    if (!Unlink(filters.Implicit, in_pFilter)) {
        const DuzFilterGate::Closed closed(filters.Gate);
        if (!Unlink(filters.Regular, in_pFilter))
            return DuzLogFailure(in_hLib, "DuzFilterDeactivate", DUZ_RESULT_API_INVALID_FIL_HANDLE);
    }
    in_pFilter->fActive = false;

    std::uint32_t un32NbFreed = 0;
    (void)DuzFilterFlush(in_hLib, in_pFilter, &un32NbFreed, 0);
    in_pFilter->fError = 0;
    in_pFilter->ErrorResult = DUZ_RESULT_API_OK;
    in_pFilter->fWakePending = false;
    in_pFilter->WakeResult = DUZ_RESULT_API_FILTER_AWAKENED;
    if (in_pFilter->fStamped && un32NbFreed > 0)
        DUZ_LOG_ERR(in_hLib, "\nFreed %d messages waiting on filter 0x%p, Allocated at %s:%d\n",
                    static_cast<int>(un32NbFreed), static_cast<void*>(in_pFilter), in_pFilter->pszFile,
                    static_cast<int>(in_pFilter->un32Line));
    if (out_pun32NbFreed)
        *out_pun32NbFreed = un32NbFreed;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzFilterDestroy(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    if (in_pFilter->fActive)
        return DuzLogFailure(in_hLib, "DuzFilterDestroy", DUZ_RESULT_API_INVALID_STATE);
    if (in_pFilter->fDying)
        return DuzLogFailure(in_hLib, "DuzFilterDestroy", DUZ_RESULT_API_INVALID_FIL_HANDLE);

    // First nothing new may come in by its claims; what came in until then is freed last.
    (void)DuzExclusiveFilterRemoveAll(in_hLib, in_pFilter);
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer)) {
        if (!pPeer->fAnnounced || !DuzAdapterFilterTestMatch(in_hLib, *pPeer, *in_pFilter))
            continue;
        (void)DuzSendRemoteFilterDestroy(in_hLib, *pPeer, *in_pFilter);
        DuzPumpPeer(in_hLib, *pPeer, true);
    }
    DuzFilterExpelUsers(in_hLib, in_pFilter);
    DuzPostingForgetFilter(in_hLib, in_pFilter);
    if (in_pFilter->Callbacks.pFctFilterMsgReceived)
        DuzWaitNoMorePostingToFilters(in_hLib);
    DuzFilterSendPending(in_hLib, in_pFilter);
    LeaveBatch(in_pFilter);
    (void)DuzFilterFlush(in_hLib, in_pFilter, nullptr, 0);

    ++in_hLib->Counters.un32FilterFreed;
    in_hLib->Counters.un64RxMsgQueued += in_pFilter->Queue.TotalAppended();
    in_hLib->Counters.un64RxMsgConsumedByApp += in_pFilter->Queue.TotalTaken();
    DeleteContext(in_hLib, in_pFilter);
    DuzCalculateMsgPostingThreadDelay(in_hLib);
    return DUZ_RESULT_API_OK;
}

bool DuzFilterIsActive(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                       std::uint32_t in_un32Number)
{
    return IsActive(in_hLib->Filters, in_pFilter) && in_pFilter->un32Number == in_un32Number;
}

DUZ_RESULT DuzFilterFlush(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, std::uint32_t* out_pun32Count,
                          DUZ_ADAPTER_HANDLE in_hAdapter)
{
    std::uint32_t un32Count = 0;
    for (DUZ_MSG_HANDLE hMsg = in_pFilter->Queue.Remove(in_hAdapter); hMsg; ++un32Count) {
        const DUZ_MSG_HANDLE hNext = std::exchange(DuzBufHeaderOf(hMsg)->hNext, nullptr);
        DuzFilterUpdateMsgPopStats(in_hLib, in_pFilter, hMsg, false);
        (void)DuzBufFree(in_hLib, hMsg);
        hMsg = hNext;
    }
    if (out_pun32Count)
        *out_pun32Count = un32Count;
    return DUZ_RESULT_API_OK;
}

void DuzFiltersFlushAdapter(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DuzFilterList& in_List)
{
    for (DuzFilterContext* pFilter = in_List.pFirst; pFilter; pFilter = pFilter->pNext) {
        if (!pFilter->fActive || pFilter->un32NbParams == 0)
            continue;
        const DUZ_RESULT result = DuzFilterFlush(in_hLib, pFilter, nullptr, in_pPeer->hPeer);
        if (DuzFailed(result)) {
            (void)DuzLogFailure(in_hLib, "DuzFiltersFlushAdapter", "DuzFilterFlush Failed", result);
            return;
        }
    }
}

DUZ_RESULT DuzFilterImplicitCreate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext** out_ppFilter)
{
    std::unique_ptr<DuzFilterContext> pFilter = NewContext({AllocateCriteria(1), 1, 0});
    if (pFilter) {
        pFilter->fImplicit = true;
        pFilter->un32QueueLimit = 1;
    }
    *out_ppFilter = pFilter.release();
    return *out_ppFilter
               ? DUZ_RESULT_API_OK
               : DuzLogFailure(in_hLib, "DuzFilterImplicitCreate", DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
}

DUZ_RESULT DuzFilterImplicitAllocate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext** out_ppFilter)
{
    DuzFilterTable& filters = in_hLib->Filters;
    *out_ppFilter = filters.FreeImplicit.pFirst;
    if (*out_ppFilter) {
        (void)Unlink(filters.FreeImplicit, *out_ppFilter);
    } else if (const DUZ_RESULT result = DuzFilterImplicitCreate(in_hLib, out_ppFilter); DuzFailed(result)) {
        return DuzLogFailure(in_hLib, "DuzFilterImplicitAllocate", "Implicit filter Alloc failed", result);
    }
    (*out_ppFilter)->un32Number = ++filters.un32LastNumber;
    ++in_hLib->Counters.un32ImpFilterAlloc;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzFilterImplicitRelease(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    if (in_pFilter->fActive)
        return DuzLogFailure(in_hLib, "DuzFilterImplicitRelease", DUZ_RESULT_API_INVALID_STATE);
    // The application may have changed the filter like any other.
    (void)DuzExclusiveFilterRemoveAll(in_hLib, in_pFilter);
    DuzFilterExpelUsers(in_hLib, in_pFilter);
    LeaveBatch(in_pFilter);
    (void)DuzFilterFlush(in_hLib, in_pFilter, nullptr, 0);

    in_pFilter->un32LastTick = 0;
    in_pFilter->Callbacks = {};
    in_pFilter->fStamped = false;
    in_pFilter->aParams[0] = {};
    in_pFilter->un32NbParams = 1;
    in_pFilter->un32NbNegative = 0;
    in_pFilter->fDying = false;
    ++in_hLib->Counters.un32ImpFilterFreed;
    Append(in_hLib->Filters.FreeImplicit, in_pFilter);
    return DUZ_RESULT_API_OK;
}
