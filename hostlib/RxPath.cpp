#include "RxPath.h"

#include "Fragments.h"
#include "LibContext.h"
#include "LibraryMsg.h"
#include "MsgBuffer.h"
#include "PeerEvents.h"
#include "RemoteFilter.h"
#include "RxSequence.h"
#include "TxPump.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr std::uint32_t MAX_LENGTH = 0xA00000;

// The header's lengths against the bytes that came, before any of them is used.
bool HasSoundLengths(DUZ_LIB_HANDLE in_hLib, _DUZ_MSG_HEADER& io_Msg, std::uint32_t in_un32Size)
{
    const std::uint32_t un32Length = io_Msg.un32Length;
    const std::uint32_t un32Payload = io_Msg.un32PayloadLength;
    const std::uint32_t un32PayloadMax = io_Msg.un32PayloadMaxLength;
    const std::uint32_t un32Start = io_Msg.un32PayloadStart;
    if (un32PayloadMax > MAX_LENGTH) {
        DUZ_LOG_ERR(in_hLib, "Received corrupted message (un32PayloadMaxLength = %u, > %u)\n", un32PayloadMax,
                    MAX_LENGTH);
    } else if (un32Length > std::min(in_un32Size, MAX_LENGTH)) {
        DUZ_LOG_ERR(in_hLib, "Received corrupted message (un32Length = %u, > %u)\n", un32Length,
                    std::min(in_un32Size, MAX_LENGTH));
    } else if (un32Payload > un32PayloadMax) {
        DUZ_LOG_ERR(in_hLib,
                    "Received corrupted message (un32PayloadLength(%u) > un32PayloadMaxLength(%u))\n",
                    un32Payload, un32PayloadMax);
    } else if (un32Start > un32Length) {
        DUZ_LOG_ERR(in_hLib, "Received corrupted message (un32PayloadStart(%u) > un32Length(%u))\n",
                    un32Start, un32Length);
    } else if (un32Start > DUZ_MSG_HEADER_SIZE) {
        DUZ_LOG_ERR(in_hLib, "Message received has unsupported payload start! (%d > %d)\n",
                    static_cast<int>(un32Start), static_cast<int>(DUZ_MSG_HEADER_SIZE));
    } else if (un32Payload > un32Length - un32Start) {
        DUZ_LOG_ERR(in_hLib,
                    "Received corrupted message (un32PayloadLength(%u) > un32PayloadMaxLength(%u))\n",
                    un32Payload, un32Length - un32Start);
    } else if (un32Start >= DUZ_MIN_HEADER_SIZE) {
        // Whoever writes into the payload believes this.
        io_Msg.un32PayloadMaxLength = std::min(un32PayloadMax, un32Length - un32Start);
        return true;
    }
    return false;
}

// An older peer's header is shorter: its payload moves to where everybody looks for it.
bool Widen(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg)
{
    const DUZ_MSG_HANDLE hOld = *io_phMsg;
    const std::uint32_t un32Start = hOld->un32PayloadStart;
    const std::uint32_t un32Added = DUZ_MSG_HEADER_SIZE - un32Start;
    const std::uint32_t un32Length = hOld->un32Length;
    auto* const pun8New = static_cast<std::uint8_t*>(DuzBufMalloc(in_hLib, un32Length + un32Added, false));
    if (!pun8New)
        return false;
    const auto* const pun8Old = reinterpret_cast<const std::uint8_t*>(hOld);
    std::memcpy(pun8New, pun8Old, un32Start);
    std::memset(pun8New + un32Start, 0, un32Added);
    std::memcpy(pun8New + DUZ_MSG_HEADER_SIZE, pun8Old + un32Start, un32Length - un32Start);

    const auto hNew = reinterpret_cast<DUZ_MSG_HANDLE>(pun8New);
    hNew->un32PayloadStart = DUZ_MSG_HEADER_SIZE;
    hNew->un32Length = un32Length + un32Added;
    DuzBufHeaderOf(hNew)->un32ReceivedSize = un32Length + un32Added;
    (void)DuzBufFree(in_hLib, std::exchange(*io_phMsg, hNew));
    ++in_hLib->Counters.un32RxWidened;
    return true;
}

void Trace(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER& in_Msg)
{
    if (!DuzTracesLevel(in_hLib, 2))
        return;
    DUZ_LOG_TRC(in_hLib, 2, "RX 0x%08X Serial=0x%08X, Len=0x%08X, Pay=0x%08X, ptr=%p", in_Msg.MsgId.Get(),
                in_Msg.un32SerialNumber.Get(), in_Msg.un32Length.Get(), in_Msg.un32PayloadLength.Get(),
                static_cast<const void*>(&in_Msg));
    DuzMsgTracePayload(in_hLib, in_Msg);
}

// What an adapter tells about the host applications connected to it.
struct ConnectedList {
    be32 un32Version; // 1: the entries are there
    be32 un32Total;
    be32 un32Active;
    std::uint8_t un8SharedLimit;
    std::uint8_t un8Reserved;
    be16 un16Total; // of other versions
};
static_assert(sizeof(ConnectedList) == 16);

struct ConnectedHost {
    char szHostName[128];
    char szApplicationName[128];
    char szIpAddress0[64];
    char szIpAddress1[64];
    char szBuild[128];
};
static_assert(sizeof(ConnectedHost) == 512);

void TakeConnectedList(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, _DUZ_MSG_HEADER& in_Msg)
{
    constexpr std::uint32_t HEAD_SIZE = DUZ_MSG_HEADER_SIZE + DUZ_PAYLOAD_LINK_SIZE + sizeof(ConnectedList);
    if (in_Msg.un32Length < HEAD_SIZE)
        return;
    const auto& List = DuzLibraryMsgBody<ConnectedList>(in_Msg);
    const std::uint32_t un32Total = List.un32Version == 1 ? List.un32Total.Get() : List.un16Total.Get();
    DUZ_LOG_TRC(in_hLib, 7, "List of hosts connected to adapter %s (%u total, %u active):\n",
                io_Peer.strName.c_str(), un32Total, List.un32Active.Get());
    if (List.un32Version == 1) {
        const std::uint32_t un32There =
            (in_Msg.un32Length - HEAD_SIZE) / static_cast<std::uint32_t>(sizeof(ConnectedHost));
        const auto* const aHosts = reinterpret_cast<const ConnectedHost*>(&List + 1);
        for (const ConnectedHost& Host : std::span(aHosts, std::min(un32Total, un32There)))
            DUZ_LOG_TRC(in_hLib, 7, "    %.128s.%.128s, %.64s/%.64s, build %.128s\n", Host.szHostName,
                        Host.szApplicationName, Host.szIpAddress0, Host.szIpAddress1, Host.szBuild);
    }

    io_Peer.FlowControl.fSharedLimit = List.un8SharedLimit != 0;
    if (io_Peer.un32FlowControlConfigured == 0) {
        io_Peer.un32FlowControlEffective = std::clamp(List.un32Active.Get(), 1u, 16u);
        DUZ_LOG_TRC(in_hLib, 9, "Adapter %s: Effective flow-control level set now %u\n",
                    io_Peer.strName.c_str(), io_Peer.un32FlowControlEffective);
    }
    DuzFlowControlLimitsUpdate(io_Peer);
}

// Messages between libraries end here.
void TakeLibraryMsg(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE* io_phMsg)
{
    if ((*io_phMsg)->MsgId != DUZ_MSG_ID_GW_OP_HOST_CONNECTED_LIST) {
        DuzRemoteFilterReceive(in_hLib, io_Peer, io_phMsg);
        return;
    }
    TakeConnectedList(in_hLib, io_Peer, **io_phMsg);
    (void)DuzBufFree(in_hLib, std::exchange(*io_phMsg, nullptr));
}

// A message whose turn it is.
DUZ_RESULT Deliver(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE* io_phMsg,
                   DuzFilterBatch* io_pBatch)
{
    if (!HasSoundLengths(in_hLib, **io_phMsg, DuzBufHeaderOf(*io_phMsg)->un32ReceivedSize) ||
        ((*io_phMsg)->un32PayloadStart < DUZ_MSG_HEADER_SIZE && !Widen(in_hLib, io_phMsg))) {
        (void)DuzBufFree(in_hLib, std::exchange(*io_phMsg, nullptr));
        return DuzLogFailure(in_hLib, "DuzFilterApply",
                             "Invalid message (sent by adapter running more recent build?), dropping.",
                             DUZ_RESULT_API_UNSUPPORTED_VERSION);
    }
    if ((*io_phMsg)->un16Fragment != 0) {
        (void)DuzFragReassemble(in_hLib, io_Peer, io_phMsg);
        if (!*io_phMsg)
            return DUZ_RESULT_API_OK;
    }

    _DUZ_MSG_HEADER& Msg = **io_phMsg;
    Msg.un32DebugMark = 0;
    Msg.hAdapter = io_Peer.hPeer;
    if (io_Peer.fIsAdapter && Msg.MsgType == DUZ_MSG_TYPE_RESPONSE && Msg.un32SerialNumber != 0)
        DuzPopRspAwaitedFromPool(in_hLib, io_Peer, Msg.un32SerialNumber);
    Trace(in_hLib, Msg);

    if (Msg.MsgGroup() == DUZ_GW_MSG_GROUP)
        TakeLibraryMsg(in_hLib, io_Peer, io_phMsg);
    if (*io_phMsg)
        DuzMsgDispatchToExclusiveFilters(in_hLib, &io_Peer, io_pBatch, io_phMsg);
    if (*io_phMsg && in_hLib->Filters.Implicit.pFirst)
        DuzMsgDispatchToFilters(in_hLib, &io_Peer, nullptr, &in_hLib->Filters.Implicit, io_pBatch, io_phMsg);
    if (*io_phMsg)
        DuzMsgDispatchToFilters(in_hLib, &io_Peer, nullptr, &in_hLib->Filters.Regular, io_pBatch, io_phMsg);
    return DUZ_RESULT_API_OK;
}

void FreeUnwanted(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    ++in_hLib->Counters.un64RxMsgNotQueued;
    in_hLib->Counters.un32LastMsgIdNotQueued = in_hMsg->MsgId;
    (void)DuzBufFree(in_hLib, in_hMsg);
}

void DeliverParked(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DuzFilterBatch* io_pBatch)
{
    while (DUZ_MSG_HANDLE hMsg = DuzRxSequenceNextParked(in_hLib, io_Peer)) {
        (void)Deliver(in_hLib, io_Peer, &hMsg, io_pBatch);
        if (hMsg)
            FreeUnwanted(in_hLib, hMsg);
    }
}

void ReceiveOne(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0, DUZ_MSG_HANDLE in_hMsg,
                DuzFilterBatch* io_pBatch)
{
    DUZ_MSG_HANDLE hMsg = in_hMsg;
    const DuzTransportWords Words = DuzTransportWordsOf(*hMsg);
    if (Words.un32Acked != 0 && DuzSequenceDistance(io_Peer.un32TxSeq, Words.un32Acked) >= 0 &&
        (io_Peer.un32TxAckSeqRetransmit == 0 ||
         DuzSequenceDistance(Words.un32Acked, io_Peer.un32TxAckSeqRetransmit) > 0)) {
        io_Peer.un32TxAckSeqRetransmit = Words.un32Acked;
        DuzTxAcknowledged(in_hLib, io_Peer, Words.un32Acked);
    }
    if (hMsg->MsgId == DUZ_MSG_ID_GW_OP_HOST_ACK) {
        ++io_Peer.Stats.un32RxPureAck;
        ++in_hLib->Counters.un32RxPureAck;
        (void)DuzBufFree(in_hLib, hMsg);
        return;
    }
    if (!io_Peer.fAddedEventSent && hMsg->MsgGroup() != DUZ_GW_MSG_GROUP) {
        DUZ_LOG_ERR(in_hLib,
                    "DuzHostGwLibRxHandler: Warning: Received 0x%08X msg before "
                    "DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE. Please recompile application %s\n",
                    hMsg->MsgId.Get(), io_Peer.strName.c_str());
        DUZ_LOG_ERR(in_hLib, "DuzHostGwLibRxHandler: Messages previously received: %s\n", "");
        DuzHostSendAddedEvent(in_hLib, io_Peer, nullptr);
    }

    bool fDropped = false;
    (void)DuzFilterApply(in_hLib, io_Peer, in_fGw0, &hMsg, io_pBatch, &fDropped);
    if (hMsg) {
        FreeUnwanted(in_hLib, hMsg);
    } else if (fDropped) {
        ++io_Peer.Stats.un32RxMsgRedundant;
        ++in_hLib->Counters.un64RxMsgRedundant;
    } else {
        ++io_Peer.Stats.un32RxMsg;
        ++in_hLib->Counters.un64RxMsg;
    }
}

bool IsResponseAwaited(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer)
{
    for (DuzFilterContext* p = in_hLib->Filters.Implicit.pFirst; p; p = p->pNext)
        if (p->aParams[0].hAdapter == in_Peer.hPeer && p->Queue.IsEmpty())
            return true;
    return false;
}

// Too many of the peer's messages wait in the filters.
void HoldBack(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer, std::uint32_t in_un32Action)
{
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
    if (!pPeer) {
        DUZ_LOG_ERR(in_hLib, "DuzHostGwLibRxHandler: %s\n", "Peer disconnected while calling error handler!");
        return;
    }
    const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, *pPeer);
    switch (in_un32Action) {
    case DUZ_LIB_ERROR_ACTION_FLUSH_AND_DISCONNECT:
        DuzFiltersFlushAdapter(in_hLib, pPeer, in_hLib->Filters.Regular);
        [[fallthrough]];
    case DUZ_LIB_ERROR_ACTION_DISCONNECT:
        if (hGwLib)
            DuzGwLibForceDisconnect(hGwLib, in_hPeer, true, true);
        break;
    case DUZ_LIB_ERROR_ACTION_SLEEP:
        // The application may be waiting for what comes behind.
        if (!hGwLib || pPeer->un32NbRxPending < in_hLib->Params.un32ReceiveFifoSize ||
            IsResponseAwaited(in_hLib, *pPeer))
            break;
        pPeer->fRxPaused = true;
        DuzGwLibPausePeer(hGwLib, in_hPeer, true);
        break;
    default:
        break;
    }
}

void CheckNbPending(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    const DUZ_ADAPTER_HANDLE hPeer = io_Peer.hPeer;
    const bool fTooMany = io_Peer.un32NbRxPending >= in_hLib->Params.un32ReceiveFifoSize;
    if (!fTooMany && io_Peer.fRxHighWatermark == io_Peer.fRxHighWatermarkReported)
        return;
    _DUZ_LIB_ERROR_INFO info{};
    info.aun32Info[0] = io_Peer.un32NbRxPending;
    std::uint32_t un32Action = DUZ_LIB_ERROR_ACTION_NONE;
    if (fTooMany) {
        info.un32Cause = DUZ_LIB_ERROR_CAUSE_RX_FIFO_FULL;
        un32Action = DUZ_LIB_ERROR_ACTION_SLEEP;
    } else {
        io_Peer.fRxHighWatermarkReported = io_Peer.fRxHighWatermark;
        info.un32Cause = DUZ_LIB_ERROR_CAUSE_RX_HIGH_WATERMARK;
        info.aun32Info[1] = io_Peer.fRxHighWatermark;
    }
    if (in_hLib->Params.pFctErrorHandler)
        un32Action = DuzCallErrorHandler(in_hLib, hPeer, info, un32Action);
    if (fTooMany)
        HoldBack(in_hLib, hPeer, un32Action);
}

} // namespace

DUZ_RESULT DuzFilterApply(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                          DUZ_MSG_HANDLE* io_phMsg, DuzFilterBatch* io_pBatch, bool* out_pfDropped)
{
    // The number first: a malformed message has had its turn too, or every later one would be out of order.
    if (!DuzRxSequenceAccept(in_hLib, io_Peer, in_fGw0, io_phMsg)) {
        if (out_pfDropped)
            *out_pfDropped = true;
        DeliverParked(in_hLib, io_Peer, io_pBatch);
        return DUZ_RESULT_API_OK;
    }
    const DUZ_RESULT result = Deliver(in_hLib, io_Peer, io_phMsg, io_pBatch);
    DeliverParked(in_hLib, io_Peer, io_pBatch);
    return result;
}

void DuzRxPathLost(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0)
{
    const std::size_t lost = in_fGw0 ? 0 : 1;
    DuzRxSequenceSkipGap(io_Peer, 1 - lost);
    DeliverParked(in_hLib, io_Peer, nullptr);
    if (io_Peer.IsUp())
        return;
    DuzRxSequenceSkipGap(io_Peer, lost);
    DeliverParked(in_hLib, io_Peer, nullptr);
}

void DuzRxResume(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    if (!std::exchange(io_Peer.fRxPaused, false))
        return;
    if (const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, io_Peer))
        DuzGwLibPausePeer(hGwLib, io_Peer.hPeer, false);
}

void DuzHostGwLibRxHandlerMultiple(void* in_pLib, DUZ_ADAPTER_HANDLE in_hPeer, bool in_fGw0,
                                   std::uint32_t in_un32Count, void** in_apMsg,
                                   const std::uint32_t* in_aun32Size, std::uint32_t*)
{
    const auto hLib = static_cast<DUZ_LIB_HANDLE>(in_pLib);
    const std::span apMsg(in_apMsg, in_un32Count);
    const DuzMainGuard guard(hLib);
    // It stays until this returns, even if an application's callback gives the lock up: only this thread
    // reports that the peer has gone.
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(hLib, in_hPeer);
    if (!pPeer || !pPeer->IsUp()) {
        DUZ_LOG_ERR(hLib, "DuzHostGwLibRxHandler: %s\n", "Unknown peer handle!");
        for (void* const pMsg : apMsg)
            (void)DuzBufFree(hLib, pMsg);
        return;
    }

    const bool fWasFlowControlled = pPeer->fFlowControlled;
    DuzFilterBatch batch;
    for (std::uint32_t i = 0; i < in_un32Count; ++i) {
        const auto hMsg = static_cast<DUZ_MSG_HANDLE>(apMsg[i]);
        DuzBufHeaderOf(hMsg)->un32ReceivedSize = in_aun32Size[i];
        if (in_aun32Size[i] >= DUZ_MIN_HEADER_SIZE && !pPeer->fRxRefused)
            ReceiveOne(hLib, *pPeer, in_fGw0, hMsg, &batch);
        else
            (void)DuzBufFree(hLib, hMsg);
    }
    DuzFilterBatchSignal(hLib, batch);

    if (pPeer->fAckPending || pPeer->SendFifo.un32Count > 0)
        DuzPumpPeer(hLib, *pPeer, fWasFlowControlled && !pPeer->fFlowControlled);
    CheckNbPending(hLib, *pPeer);
}

void* DuzHostGwLibAllocMsg(void* in_pLib, std::uint32_t in_un32Size)
{
    return DuzBufMalloc(static_cast<DUZ_LIB_HANDLE>(in_pLib), in_un32Size, false);
}

void DuzHostGwLibFreeMsgMultiple(void* in_pLib, std::uint32_t in_un32Count, void** io_apMsg)
{
    for (void*& pMsg : std::span(io_apMsg, in_un32Count))
        DuzBufLetGo(static_cast<DUZ_LIB_HANDLE>(in_pLib),
                    static_cast<DUZ_MSG_HANDLE>(std::exchange(pMsg, nullptr)));
}
