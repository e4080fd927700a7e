// The calls with which applications send.
#include "LibContext.h"
#include "MsgBufferCache.h"
#include "hostlib/DuzPlainApi.h"

namespace {

// The header fields that only the application can know. Null when they are there.
const char* MissingField(const _DUZ_MSG_HEADER& in_Msg, DUZ_RESULT* out_pResult)
{
    if (in_Msg.MsgType < 1 || in_Msg.MsgType > 4) {
        *out_pResult = DUZ_RESULT_API_MSGTYPE_NOT_INITIALIZED;
        return "DUZ_RESULT_API_MSGTYPE_NOT_INITIALIZED";
    }
    if (in_Msg.MsgId == DUZ_MSG_ID_NOT_INITIALIZED) {
        *out_pResult = DUZ_RESULT_API_MSGID_NOT_INITIALIZED;
        return "DUZ_RESULT_API_MSGID_NOT_INITIALIZED";
    }
    return nullptr;
}

// A filter for the one response that carries the message's serial number.
DUZ_RESULT CreateResponseFilter(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER& in_Msg,
                                DuzFilterContext** out_ppFilter)
{
    DuzFilterContext* pFilter = nullptr;
    DUZ_RESULT result = DuzFilterImplicitAllocate(in_hLib, &pFilter);
    if (DuzFailed(result))
        return result;
    _DUZ_FILTER_PARAMS& Criterion = pFilter->aParams[0];
    Criterion = {};
    Criterion.un32Version = 1;
    Criterion.un32FilterMask = DUZ_FILTER_ADAPTER | DUZ_FILTER_SERIAL_NUMBER;
    Criterion.hAdapter = in_Msg.hAdapter;
    Criterion.un32SerialNumber = in_Msg.un32SerialNumber;
    pFilter->un32NbParams = 1;
    pFilter->un32NbNegative = 0;
    result = DuzFilterActivate(in_hLib, pFilter);
    if (DuzFailed(result)) {
        (void)DuzFilterImplicitRelease(in_hLib, pFilter);
        return result;
    }
    *out_ppFilter = pFilter;
    return result;
}

// Under the main lock where the message got that far: a close may wait for this thread to give it back, and
// the library is gone then.
DUZ_RESULT ReportFailure(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall, DUZ_RESULT in_Result)
{
    // An unknown peer is no news: it may have gone at any time.
    if (DuzFailed(in_Result) && in_Result != DUZ_RESULT_API_INVALID_ADA_HANDLE)
        (void)DuzLogFailure(in_hLib, in_pszCall, "Failed to send message", in_Result);
    return in_Result;
}

DUZ_RESULT SendWithResponseFilter(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, const char* in_pszCall,
                                  DUZ_FILTER_HANDLE* out_phImplicitFilter)
{
    DuzMainGuard guard(in_hLib);
    DuzFilterContext* pFilter = nullptr;
    DUZ_RESULT result = CreateResponseFilter(in_hLib, *in_hMsg, &pFilter);
    if (DuzFailed(result)) {
        (void)DuzBufFree(in_hLib, in_hMsg);
        return DuzLogFailure(in_hLib, in_pszCall, "Failed to create implicit filter", result);
    }
    result = DuzMsgRoute(in_hLib, in_hMsg, true);
    if (DuzFailed(result)) {
        (void)DuzFilterDeactivate(in_hLib, pFilter, nullptr);
        (void)DuzFilterImplicitRelease(in_hLib, pFilter);
        return ReportFailure(in_hLib, in_pszCall, result);
    }
    *out_phImplicitFilter = pFilter;
    return result;
}

// Whether the message now waits for this thread's next receive call on the filter.
bool PutOff(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, DUZ_MSG_HANDLE in_hMsg)
{
    const std::uint64_t un64Thread = DuzThisThread();
    if (in_pFilter->un64WaitingThread != un64Thread)
        return false;
    DuzBufHeader* const pHeader = DuzBufHeaderOf(in_hMsg);
    pHeader->hNext = in_pFilter->hPendingSend;
    while (!in_pFilter->hPendingSend.compare_exchange_weak(pHeader->hNext, in_hMsg)) {
    }
    // Another thread may have taken over this moment, and block there without having seen the message.
    if (in_pFilter->un64WaitingThread != un64Thread) {
        DuzMainGuard guard(in_hLib);
        DuzFilterSendPending(in_hLib, in_pFilter);
    }
    return true;
}

DUZ_RESULT SendOne(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg, const _DUZ_SEND_OPTIONS& in_Options,
                   const char* in_pszCall)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, in_pszCall, DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (in_Options.phImplicitFilter)
        *in_Options.phImplicitFilter = nullptr;
    if (!io_phMsg || !*io_phMsg)
        return DuzLogFailure(in_hLib, in_pszCall, DUZ_RESULT_API_INVALID_MSG_HANDLE);

    const DUZ_MSG_HANDLE hMsg = *io_phMsg;
    *io_phMsg = nullptr;
    DuzBufPrefetchNext(in_hLib, *DuzBufHeaderOf(hMsg));
    // Of two threads that send or release the same message only one may look at it.
    if (DuzFailed(DuzBufMarkSent(in_hLib, hMsg)))
        return DuzLogFailure(in_hLib, in_pszCall, "Can't Send Message, already sent/freed ?",
                             DUZ_RESULT_API_FAIL);

    DUZ_RESULT result = DUZ_RESULT_OK;
    const char* pszReason = MissingField(*hMsg, &result);
    if (!pszReason && in_Options.phImplicitFilter && in_Options.hCoalescingFilter) {
        pszReason = "Can't use both phImplicitFilter and hCoalescingFilter at the same time";
        result = DUZ_RESULT_API_INVALID_PARAM;
    }
    if (pszReason) {
        (void)DuzBufFree(in_hLib, hMsg);
        return DuzLogFailure(in_hLib, in_pszCall, pszReason, result);
    }

    result = DuzMsgPrepare(in_hLib, hMsg);
    if (DuzFailed(result))
        return ReportFailure(in_hLib, in_pszCall, result);
    if (in_Options.phImplicitFilter)
        return SendWithResponseFilter(in_hLib, hMsg, in_pszCall, in_Options.phImplicitFilter);
    if (in_Options.hCoalescingFilter && PutOff(in_hLib, in_Options.hCoalescingFilter, hMsg))
        return DUZ_RESULT_OK;
    if (DuzMsgRouteQuickly(in_hLib, hMsg))
        return DUZ_RESULT_API_OK;
    DuzMainGuard guard(in_hLib);
    return ReportFailure(in_hLib, in_pszCall, DuzMsgRoute(in_hLib, hMsg, true));
}

// Leaves in the array what can be routed. Needs no lock.
DUZ_RESULT PrepareAll(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg)
{
    DUZ_RESULT lastFailure = DUZ_RESULT_OK;
    for (std::uint32_t i = 0; i < in_un32NbMsg; ++i) {
        if (!io_ahMsg[i])
            continue;
        DUZ_RESULT result = DuzBufMarkSent(in_hLib, io_ahMsg[i]);
        if (!DuzFailed(result)) {
            if (const char* const pszReason = MissingField(*io_ahMsg[i], &result)) {
                DUZ_LOG_ERR(in_hLib, "DUZSendMsgMultiple[%u]: %s\n", i, pszReason);
                (void)DuzBufFree(in_hLib, io_ahMsg[i]);
            } else {
                result = DuzMsgPrepare(in_hLib, io_ahMsg[i]);
            }
        }
        if (DuzFailed(result)) {
            io_ahMsg[i] = nullptr;
            lastFailure = result;
        }
    }
    return lastFailure;
}

DUZ_RESULT RouteAll(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg,
                    bool in_fKick)
{
    DUZ_RESULT lastFailure = DUZ_RESULT_OK;
    for (std::uint32_t i = 0; i < in_un32NbMsg; ++i) {
        if (!io_ahMsg[i])
            continue;
        const DUZ_RESULT result = DuzMsgRoute(in_hLib, io_ahMsg[i], false);
        io_ahMsg[i] = nullptr;
        if (DuzFailed(result))
            lastFailure = result;
    }
    if (in_fKick)
        DuzKickMsgSendToGwLib(in_hLib, false);
    return lastFailure;
}

} // namespace

DUZ_RESULT DuzMsgSendMultiple(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg,
                              bool in_fKick)
{
    const DUZ_RESULT prepared = PrepareAll(in_hLib, in_un32NbMsg, io_ahMsg);
    const DUZ_RESULT routed = RouteAll(in_hLib, in_un32NbMsg, io_ahMsg, in_fKick);
    return DuzFailed(routed) ? routed : prepared;
}

void DuzFilterSendPending(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    DUZ_MSG_HANDLE hNewest = in_pFilter->hPendingSend.exchange(nullptr);
    if (!hNewest)
        return;
    DUZ_MSG_HANDLE hOldest = nullptr;
    while (hNewest) {
        const DUZ_MSG_HANDLE hOlder = DuzBufHeaderOf(hNewest)->hNext;
        DuzBufHeaderOf(hNewest)->hNext = hOldest;
        hOldest = hNewest;
        hNewest = hOlder;
    }
    while (hOldest) {
        const DUZ_MSG_HANDLE hMsg = hOldest;
        hOldest = DuzBufHeaderOf(hMsg)->hNext;
        (void)DuzMsgRoute(in_hLib, hMsg, false);
    }
    DuzKickMsgSendToGwLib(in_hLib, false);
}

DUZ_RESULT DUZSendMsgEx(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                        DUZ_FILTER_HANDLE* out_phImplicitFilter)
{
    return SendOne(in_hLib, io_phMsg, {out_phImplicitFilter, nullptr}, "DUZSendMsg");
}

DUZ_RESULT DUZSendMsg2Ex(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                         const _DUZ_SEND_OPTIONS* in_pOptions)
{
    return SendOne(in_hLib, io_phMsg, in_pOptions ? *in_pOptions : _DUZ_SEND_OPTIONS{}, "DUZSendMsg2");
}

DUZ_RESULT DUZSendMsgMultipleEx(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZSendMsgMultiple", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!io_ahMsg)
        return DuzLogFailure(in_hLib, "DUZSendMsgMultiple", DUZ_RESULT_API_NULL_PARAM);

    const DUZ_RESULT prepared = PrepareAll(in_hLib, in_un32NbMsg, io_ahMsg);
    DuzMainGuard guard(in_hLib);
    const DUZ_RESULT routed = RouteAll(in_hLib, in_un32NbMsg, io_ahMsg, true);
    return DuzFailed(routed) ? routed : prepared;
}

DUZ_RESULT DUZWaitSentMsg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32TimeoutMs)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZWaitSentMsg", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    DuzMainGuard guard(in_hLib);
    return DuzMsgSentWait(in_hLib, in_un32TimeoutMs);
}
