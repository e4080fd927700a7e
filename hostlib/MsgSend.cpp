#include "MsgSend.h"

#include "LibContext.h"
#include "MsgBuffer.h"
#include "RemoteFilter.h"

#include <algorithm>

namespace {

DUZ_RESULT Refuse(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, const char* in_pszReason,
                  DUZ_RESULT in_Result)
{
    DUZ_LOG_ERR(in_hLib, "DuzMsgSend: Msg=0x%08x %s\n", in_hMsg->MsgId.Get(), in_pszReason);
    (void)DuzBufFree(in_hLib, in_hMsg);
    return in_Result;
}

bool IsThisHost(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    return (in_hAdapter & 0xFFFF0000) == DUZ_HOSTLIB_ADAPTER_HANDLE;
}
bool IsThisHostAsAdapter(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    return in_hAdapter >> 24 == 0xEA;
}

// Messages between applications; adapters know none of these groups.
bool IsUserDefined(std::uint32_t in_un32Group)
{
    return in_un32Group == 0x020F || (in_un32Group >= 0x0300 && in_un32Group <= 0x03FF) ||
           (in_un32Group >= 0x0600 && in_un32Group <= 0x0BFF);
}
bool IsForAdapters(std::uint32_t in_un32Group)
{
    return in_un32Group >= 0x0400 && in_un32Group <= 0x05FF;
}
bool MayHaveOddLength(const _DUZ_MSG_HEADER& in_Msg)
{
    return (in_Msg.MsgGroup() >= 0x0B00 && in_Msg.MsgGroup() <= 0x0BFF) || IsThisHost(in_Msg.hAdapter);
}

DUZ_RESULT DeliverHere(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    const bool fResponse = in_hMsg->MsgType == DUZ_MSG_TYPE_RESPONSE;
    DUZ_MSG_HANDLE hMsg = in_hMsg;
    DuzMsgDispatchToExclusiveFilters(in_hLib, nullptr, nullptr, &hMsg);
    if (hMsg && fResponse)
        DuzMsgDispatchToFilters(in_hLib, nullptr, nullptr, &in_hLib->Filters.Implicit, nullptr, &hMsg);
    if (hMsg)
        DuzMsgDispatchToFilters(in_hLib, nullptr, nullptr, &in_hLib->Filters.Regular, nullptr, &hMsg);
    if (hMsg)
        (void)DuzBufFree(in_hLib, hMsg);
    return DUZ_RESULT_API_OK;
}

// The next host application that wants this event; null after the last.
_DUZ_PEER_CONTEXT* DuzMsgFindNextTargetHost(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPrevious,
                                            const _DUZ_MSG_HEADER& in_Msg)
{
    _DUZ_PEER_CONTEXT* pPeer = in_pPrevious ? DuzPeerNext(in_hLib, in_pPrevious) : DuzPeerFirst(in_hLib);
    while (pPeer && (pPeer->fIsAdapter || !pPeer->fAnnounced || !DuzRemoteHostFiltersTest(*pPeer, in_Msg)))
        pPeer = DuzPeerNext(in_hLib, pPeer);
    return pPeer;
}

DUZ_RESULT Broadcast(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fKick)
{
    // Sending may give the main lock up, and peers may go meanwhile: so their handles are noted first.
    std::array<DUZ_ADAPTER_HANDLE, DUZ_MAX_PEERS> ahTargets;
    std::size_t nbTargets = 0;
    for (_DUZ_PEER_CONTEXT* pPeer = DuzMsgFindNextTargetHost(in_hLib, nullptr, *in_hMsg);
         pPeer && nbTargets < ahTargets.size(); pPeer = DuzMsgFindNextTargetHost(in_hLib, pPeer, *in_hMsg))
        ahTargets[nbTargets++] = pPeer->hPeer;

    for (std::size_t i = 0; i < nbTargets; ++i) {
        _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, ahTargets[i]);
        if (!pPeer)
            continue;
        if (i + 1 == nbTargets)
            return DuzMsgSendTo(in_hLib, pPeer, in_hMsg, in_fKick), DUZ_RESULT_API_OK;
        if (const DUZ_MSG_HANDLE hCopy = DuzMsgCopyCreate(in_hLib, in_hMsg))
            (void)DuzMsgSendTo(in_hLib, pPeer, hCopy, in_fKick);
    }
    (void)DuzBufFree(in_hLib, in_hMsg);
    return DUZ_RESULT_API_OK;
}

} // namespace

void DuzMsgTracePayload(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER& in_Msg)
{
    constexpr std::uint32_t MAX_TRACED_BYTES = 21 * 4;
    // The first 8 bytes belong to the library.
    const std::uint32_t un32Length = in_Msg.un32PayloadLength;
    const std::uint32_t un32Traced = un32Length > 8 ? std::min(un32Length - 8, MAX_TRACED_BYTES) : 0;
    for (std::uint32_t i = 0; i < un32Traced; i += 4) {
        std::uint8_t aun8Word[4] = {}; // a last word may be incomplete
        std::memcpy(aun8Word, in_Msg.Payload() + 8 + i, std::min(un32Traced - i, 4u));
        DUZ_LOG_TRC(in_hLib, 1, "%08x ", LoadBe32(aun8Word));
    }
    DUZ_LOG_TRC(in_hLib, 2, "\n");
}

DUZ_RESULT DuzMsgPrepare(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    _DUZ_MSG_HEADER& Msg = *in_hMsg;
    const std::uint32_t un32Length = Msg.un32Length;
    const std::uint32_t un32PayloadLength = Msg.un32PayloadLength;
    const std::uint32_t un32PayloadRoom = un32Length - DUZ_MSG_HEADER_SIZE;

    if (un32Length > DUZ_MAX_MSG_SIZE)
        return Refuse(in_hLib, in_hMsg, "DuzMsgSend: This message is too huge",
                      DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED);
    if (un32Length < DUZ_MSG_HEADER_SIZE || Msg.un32PayloadMaxLength != un32PayloadRoom ||
        un32Length > DuzBufHeaderOf(in_hMsg)->un32RequestedSize)
        return Refuse(in_hLib, in_hMsg, "invalid un32PayloadMaxLength", DUZ_RESULT_API_MSGSZ_INVALID);
    if (un32PayloadLength > un32PayloadRoom)
        return Refuse(in_hLib, in_hMsg, "invalid un32PayloadLength", DUZ_RESULT_API_MSGSZ_INVALID);
    if (Msg.un32PayloadStart != DUZ_MSG_HEADER_SIZE)
        return Refuse(in_hLib, in_hMsg, "invalid un32PayloadStart", DUZ_RESULT_API_MSGSZ_INVALID);
    if (un32PayloadLength % 8 != 0 && !MayHaveOddLength(Msg))
        return Refuse(in_hLib, in_hMsg, "message is not 64 bits", DUZ_RESULT_API_MSGSZ_INVALID);

    if (DuzTracesLevel(in_hLib, 2)) {
        DUZ_LOG_TRC(in_hLib, 2, "TX 0x%08X Serial=0x%08X, Len=0x%08X, Pay=0x%08X, ", Msg.MsgId.Get(),
                    Msg.un32SerialNumber.Get(), un32Length, un32PayloadLength);
        DuzMsgTracePayload(in_hLib, Msg);
    }

    Msg.un32Length = DUZ_MSG_HEADER_SIZE + un32PayloadLength;
    Msg.un32PayloadMaxLength = un32PayloadLength;
    return DUZ_RESULT_API_OK;
}

bool DuzMsgRouteQuickly(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    return IsThisHost(in_hMsg->hAdapter) && in_hMsg->MsgType != DUZ_MSG_TYPE_RESPONSE &&
           IsUserDefined(in_hMsg->MsgGroup()) && DuzMsgDispatchQuickly(in_hLib, in_hMsg);
}

DUZ_RESULT DuzMsgRoute(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fKick)
{
    const DUZ_ADAPTER_HANDLE hTarget = in_hMsg->hAdapter;

    if (IsThisHost(hTarget)) {
        if (!IsUserDefined(in_hMsg->MsgGroup()))
            return Refuse(in_hLib, in_hMsg,
                          "DUZ_HOSTLIB_ADAPTER_HANDLE must have DUZ_ID_CLASS_USER_DEFINE MsId Group ",
                          DUZ_RESULT_API_INVALID_ADA_HANDLE);
        return DeliverHere(in_hLib, in_hMsg);
    }
    if (hTarget == DUZ_HOSTLIB_BROADCAST_HANDLE) {
        if (in_hMsg->MsgType != DUZ_MSG_TYPE_NOTIFICATION)
            return Refuse(in_hLib, in_hMsg, "Only events can only broadcasted!",
                          DUZ_RESULT_API_ILLEGAL_BROADCAST_MSG_TYPE);
        return Broadcast(in_hLib, in_hMsg, in_fKick);
    }
    if (IsThisHostAsAdapter(hTarget)) {
        if (!IsForAdapters(in_hMsg->MsgGroup()))
            return Refuse(in_hLib, in_hMsg,
                          "DUZ_HOSTLIB_ADAPTER_HANDLE must have DUZ_ID_CLASS_KPB MsId Group ",
                          DUZ_RESULT_API_INVALID_ADA_HANDLE);
        // Receivers see the handle that the adapter itself would have.
        in_hMsg->hAdapter = hTarget & ~0x20000000u;
        return DeliverHere(in_hLib, in_hMsg);
    }
    if (_DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, hTarget))
        return DuzMsgSendTo(in_hLib, pPeer, in_hMsg, in_fKick);
    // No line: senders learn of a peer's end by trying.
    (void)DuzBufFree(in_hLib, in_hMsg);
    return DUZ_RESULT_API_INVALID_ADA_HANDLE;
}

DUZ_RESULT DuzMsgSend(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fKick)
{
    if (DuzFailed(DuzBufMarkSent(in_hLib, in_hMsg)))
        return DuzLogFailure(in_hLib, "DuzMsgSend", "Can't Send Message, already sent/freed ?",
                             DUZ_RESULT_API_FAIL);
    const DUZ_RESULT result = DuzMsgPrepare(in_hLib, in_hMsg);
    return DuzFailed(result) ? result : DuzMsgRoute(in_hLib, in_hMsg, in_fKick);
}
