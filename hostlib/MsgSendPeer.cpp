// The part of sending that concerns peers: their send FIFOs, the push to the network, and the wait until the
// network has drained.
//
// Whenever the main lock is given up, peers may disappear. So a peer is looked up again by its handle after
// every such moment, and never kept across one.
#include "Deadline.h"
#include "LibContext.h"
#include "MsgBuffer.h"
#include "RxPath.h"
#include "TxPump.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace {

DUZ_RESULT Refuse(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, const char* in_pszReason,
                  DUZ_RESULT in_Result)
{
    DUZ_LOG_ERR(in_hLib, "DuzMsgSendTo: Msg=0x%08x %s\n", in_hMsg->MsgId.Get(), in_pszReason);
    (void)DuzBufFree(in_hLib, in_hMsg);
    return in_Result;
}

DUZ_RESULT Drop(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, _DUZ_PEER_CONTEXT* in_pPeer)
{
    if (in_pPeer)
        ++in_pPeer->Stats.un32TxMsgDropped;
    ++in_hLib->Counters.un32TxMsgDropped;
    (void)DuzBufFree(in_hLib, in_hMsg);
    return DUZ_RESULT_API_TXMSG_DROPPED;
}

// Gives the main lock up in the middle of a send. The close waits for these threads.
class SenderAway {
  public:
    explicit SenderAway(DUZ_LIB_HANDLE in_hLib)
        : mCount(in_hLib->Send.un32NbBlockedSenders), mRelease(in_hLib)
    {
    }

  private:
    // Outlives the release, so that it is changed with the lock held.
    struct Count {
        explicit Count(std::uint32_t& io_un32Count) : mun32Count(io_un32Count) { ++mun32Count; }
        ~Count() { --mun32Count; }
        Count(const Count&) = delete;
        Count& operator=(const Count&) = delete;
        std::uint32_t& mun32Count;
    } mCount;
    DuzMainRelease mRelease;
};

// The error handlers that the calling thread is in, the innermost first. One may use another library.
struct HandlerCall {
    DUZ_LIB_HANDLE hLib;
    const HandlerCall* pOuter;
};
constinit thread_local const HandlerCall* tpHandlerCall = nullptr;

} // namespace

bool DuzIsErrorHandler(DUZ_LIB_HANDLE in_hLib)
{
    const HandlerCall* pCall = tpHandlerCall;
    while (pCall && pCall->hLib != in_hLib)
        pCall = pCall->pOuter;
    return pCall != nullptr;
}

std::uint32_t DuzCallErrorHandler(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                  const _DUZ_LIB_ERROR_INFO& in_Info, std::uint32_t in_un32PresetAction)
{
    const DUZ_ERROR_HANDLER_FCT pFctHandler = in_hLib->Params.pFctErrorHandler;
    void* const pContext = in_hLib->Params.pErrorHandlerContext;
    std::uint32_t un32Action = in_un32PresetAction;
    SenderAway away(in_hLib);
    const HandlerCall call{in_hLib, tpHandlerCall};
    tpHandlerCall = &call;
    pFctHandler(pContext, in_hLib, in_hPeer, &in_Info, &un32Action);
    tpHandlerCall = call.pOuter;
    return un32Action;
}

namespace {

bool IsFull(const DuzSendFifo& in_Fifo)
{
    return in_Fifo.un32Count >= std::min(in_Fifo.un32Capacity, in_Fifo.un32Limit);
}

// The peer once its FIFO has room; null when it has gone or the library closes.
_DUZ_PEER_CONTEXT* WaitForRoom(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer)
{
    while (!in_hLib->fClosing) {
        _DUZ_PEER_CONTEXT* pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
        if (!pPeer || !IsFull(pPeer->SendFifo))
            return pPeer;
        // The peer may be waiting for this host to read before it reads itself.
        DuzRxResume(in_hLib, *pPeer);
        // The blocked thread may be the one that would push this queue on, so it does that itself.
        DUZHostPostReadyMessagesToGwLib(in_hLib, pPeer, true);
        pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
        if (pPeer)
            DuzCheckRspAwaitedTimeout(in_hLib, pPeer);
        pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
        if (!pPeer || !IsFull(pPeer->SendFifo))
            return pPeer;
        // Not longer, because nobody tells of a peer's end or of the close.
        constexpr std::uint32_t ROUND_MS = 10;
        DUZ_EVENT& hRoomEvent = in_hLib->Send.hRoomEvent;
        if (!hRoomEvent && DuzFailed(DUZ_EVENT_CREATE(&hRoomEvent, 0)))
            hRoomEvent = nullptr;
        if (hRoomEvent)
            DUZ_EVENT_RESET(hRoomEvent);
        const DUZ_EVENT hEvent = hRoomEvent;
        SenderAway away(in_hLib);
        if (hEvent)
            (void)DUZ_EVENT_WAIT(hEvent, ROUND_MS);
        else
            std::this_thread::sleep_for(std::chrono::milliseconds(ROUND_MS));
    }
    return nullptr;
}

// A send FIFO is full: the application decides whether the message is dropped or its sender waits.
bool ShallWait(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer)
{
    if (in_hLib->Params.pFctErrorHandler) {
        _DUZ_LIB_ERROR_INFO info{};
        info.un32Cause = DUZ_LIB_ERROR_CAUSE_TX_FIFO_FULL;
        info.aun32Info[0] = in_Peer.SendFifo.un32Count;
        info.aun32Info[1] = static_cast<std::uint32_t>(in_hLib->Clock.un64NowMs - in_Peer.un64LastTxMs);
        return DuzCallErrorHandler(in_hLib, in_Peer.hPeer, info, DUZ_LIB_ERROR_ACTION_BLOCK) ==
               DUZ_LIB_ERROR_ACTION_BLOCK;
    }
    DUZ_LOG_ERR(in_hLib, "DuzMsgSendTo: Warning: too many messages in queue (max %d). Waiting...\n",
                static_cast<int>(in_Peer.SendFifo.un32Capacity));
    return true;
}

} // namespace

void DuzSendFifoHasRoom(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer)
{
    const DuzSendState& Send = in_hLib->Send;
    const DuzSendFifo& Fifo = in_Peer.SendFifo;
    if (Send.hRoomEvent && Send.un32NbBlockedSenders > 0 &&
        Fifo.un32Count <= std::min(Fifo.un32Capacity, Fifo.un32Limit) / 2)
        DUZ_HOSTLIB_EVENT_SET(in_hLib, Send.hRoomEvent);
}

void DuzReportTxHighWatermark(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    if (!in_hLib->Params.pFctErrorHandler || io_Peer.fTxHighWatermark == io_Peer.fTxHighWatermarkReported)
        return;
    io_Peer.fTxHighWatermarkReported = io_Peer.fTxHighWatermark;
    _DUZ_LIB_ERROR_INFO info{};
    info.un32Cause = DUZ_LIB_ERROR_CAUSE_TX_HIGH_WATERMARK;
    info.aun32Info[0] = io_Peer.SendFifo.un32Count;
    info.aun32Info[1] = io_Peer.fTxHighWatermark;
    (void)DuzCallErrorHandler(in_hLib, io_Peer.hPeer, info, DUZ_LIB_ERROR_ACTION_NONE);
}

namespace {

void TellMessageTaken(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer, DUZ_MSG_HANDLE in_hMsg)
{
    const _DUZ_LIB_PARAMS& Params = in_hLib->Params;
    if (!Params.pFctMsgTaken || in_hMsg->MsgGroup() == 0x0201 || in_hMsg->MsgGroup() == 0x020D)
        return;
    const bool fAll = Params.fMsgTakenIncludeAdapters != 0;
    if (fAll || (!in_Peer.fIsAdapter && in_hMsg->un32Format != in_Peer.un32Format))
        Params.pFctMsgTaken(Params.pMsgTakenContext, in_hLib, in_hMsg);
}

} // namespace

void DuzSendFifoAppend(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE in_hMsg)
{
    DuzSendFifo& Fifo = io_Peer.SendFifo;
    const std::uint32_t un32CountBefore = Fifo.un32Count;
    DuzBufHeaderOf(in_hMsg)->un32NbMoreHolders = 0;
    Fifo.ahMsg[(Fifo.un32ReadIndex + un32CountBefore) % Fifo.un32Capacity] = in_hMsg;
    ++Fifo.un32Count;
    ++io_Peer.Stats.un32TxMsgQueued;
    ++in_hLib->Counters.un32TxMsgQueued;

    const std::uint32_t un32Size = in_hLib->Params.un32SendFifoSize;
    const std::uint64_t un64Watermark = 2 * (std::uint64_t{un32Size} + 2) / 3;
    if (un32CountBefore == un64Watermark && !io_Peer.fTxHighWatermark) {
        io_Peer.fTxHighWatermark = true;
        DUZ_LOG_ERR(in_hLib, "WARNING: High watermark passed for %s (%u Tx msg in send fifo, max is %u)\n",
                    io_Peer.strName.c_str(), un32CountBefore, un32Size);
    }

    if (un32CountBefore == 0 && !io_Peer.fReady) {
        DuzPeerTable& Peers = in_hLib->Peers;
        io_Peer.fReady = true;
        io_Peer.pNextReady = nullptr;
        (Peers.pLastReady ? Peers.pLastReady->pNextReady : Peers.pFirstReady) = &io_Peer;
        Peers.pLastReady = &io_Peer;
        ++Peers.un32NbReady;
    }
}

DUZ_RESULT DuzMsgSendTo(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DUZ_MSG_HANDLE in_hMsg,
                        bool in_fKick)
{
    const DUZ_ADAPTER_HANDLE hPeer = in_pPeer->hPeer;
    if (!in_pPeer->fAnnounced)
        return Refuse(in_hLib, in_hMsg, "DUZ_RESULT_API_ADA_NOT_READY", DUZ_RESULT_API_ADA_NOT_READY);
    if (in_pPeer->fIsAdapter) {
        if (in_hMsg->un32Length > DUZ_MAX_ADAPTER_MSG_SIZE)
            return Refuse(in_hLib, in_hMsg, "DuzMsgSendTo: This message is too big to be sent to an adapter",
                          DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED);
        if (in_hMsg->MsgType == DUZ_MSG_TYPE_RESPONSE)
            return Refuse(in_hLib, in_hMsg,
                          "DUZ_RESULT_API_INVALID_MESSAGE (can't send 'response' to adapter)",
                          DUZ_RESULT_API_INVALID_MESSAGE);
    } else if (in_hMsg->un32Length > DUZ_MAX_REMOTE_MSG_SIZE) {
        return Refuse(in_hLib, in_hMsg, "DuzMsgSendTo: This message is too big to be sent to a host",
                      DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED);
    }
    if (!in_pPeer->SendFifo.ahMsg)
        return Refuse(in_hLib, in_hMsg, "adapter not ready, can't send message",
                      DUZ_RESULT_API_ADA_NOT_READY);

    TellMessageTaken(in_hLib, *in_pPeer, in_hMsg);
    const DuzLibClock& Clock = in_hLib->Clock;
    in_hMsg->un32SendTime = static_cast<std::uint32_t>(
        in_pPeer->fIsAdapter ? Clock.un64NowCalendar.load() : Clock.un64NowMs - Clock.un64OpenMs);

    _DUZ_PEER_CONTEXT* pPeer = in_pPeer;
    if (IsFull(pPeer->SendFifo)) {
        if (!ShallWait(in_hLib, *pPeer))
            return Drop(in_hLib, in_hMsg, DuzHostAdapterOrHostByHandle(in_hLib, hPeer));
        pPeer = WaitForRoom(in_hLib, hPeer);
        // An adapter that has gone keeps its record.
        if (pPeer ? !pPeer->fAnnounced : in_hLib->fClosing.load())
            return Refuse(in_hLib, in_hMsg, "DUZ_RESULT_API_ADA_NOT_READY", DUZ_RESULT_API_ADA_NOT_READY);
        if (!pPeer)
            return Refuse(in_hLib, in_hMsg, "DUZ_RESULT_API_INVALID_ADA_HANDLE",
                          DUZ_RESULT_API_INVALID_ADA_HANDLE);
    }

    DuzSendFifoAppend(in_hLib, *pPeer, in_hMsg);
    if (in_fKick) {
        DUZHostPostReadyMessagesToGwLib(in_hLib, pPeer, true);
        pPeer = DuzHostAdapterOrHostByHandle(in_hLib, hPeer);
    }
    if (pPeer)
        DuzReportTxHighWatermark(in_hLib, *pPeer);
    return DUZ_RESULT_API_OK;
}

void DuzKickMsgSendToGwLib(DUZ_LIB_HANDLE in_hLib, bool in_fAll)
{
    if (!in_fAll && !in_hLib->Peers.pFirstReady)
        return;

    std::array<DUZ_ADAPTER_HANDLE, DUZ_MAX_PEERS> ahPeers;
    std::size_t nbPeers = 0;
    for (_DUZ_PEER_CONTEXT* pPeer = in_fAll ? DuzPeerFirst(in_hLib) : in_hLib->Peers.pFirstReady;
         pPeer && nbPeers < ahPeers.size(); pPeer = in_fAll ? DuzPeerNext(in_hLib, pPeer) : pPeer->pNextReady)
        ahPeers[nbPeers++] = pPeer->hPeer;

    for (std::size_t i = 0; i < nbPeers; ++i) {
        _DUZ_PEER_CONTEXT* pPeer = DuzHostAdapterOrHostByHandle(in_hLib, ahPeers[i]);
        if (!pPeer || (!in_fAll && pPeer->fFlowControlled))
            continue;
        DUZHostPostReadyMessagesToGwLib(in_hLib, pPeer, true);
        if (!in_fAll)
            continue;
        pPeer = DuzHostAdapterOrHostByHandle(in_hLib, ahPeers[i]);
        if (pPeer)
            DuzCheckRspAwaitedTimeout(in_hLib, pPeer);
    }
}

DUZ_RESULT DuzMsgSentWait(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32TimeoutMs)
{
    DuzSendState& Send = in_hLib->Send;
    if (!in_hLib->Peers.pFirstReady)
        return DUZ_RESULT_API_OK;
    if (!Send.hWaitSentMsgEvent && DuzFailed(DUZ_EVENT_CREATE(&Send.hWaitSentMsgEvent, 0))) {
        Send.hWaitSentMsgEvent = nullptr;
        DUZ_LOG_ERR(in_hLib, "Failed to allocate hWaitSentMsgEvent!");
        return DUZ_RESULT_API_OUT_OF_RESOURCE;
    }

    ++Send.un32WaitSentMsgEventUseCount;
    const std::uint64_t un64Deadline = DuzDeadlineIn(in_un32TimeoutMs);
    DUZ_RESULT result = DUZ_RESULT_API_OK;
    while (in_hLib->Peers.pFirstReady) {
        const std::uint32_t un32LeftMs = DuzTimeUntil(un64Deadline);
        if (in_hLib->fClosing || un32LeftMs == 0) {
            result = in_hLib->fClosing ? DUZ_RESULT_API_ADA_NOT_READY : DUZ_RESULT_API_TIMEOUT;
            break;
        }
        DUZ_EVENT_RESET(Send.hWaitSentMsgEvent);
        const DUZ_EVENT hEvent = Send.hWaitSentMsgEvent;
        DuzMainRelease release(in_hLib);
        (void)DUZ_EVENT_WAIT(hEvent, un32LeftMs);
    }
    if (--Send.un32WaitSentMsgEventUseCount == 0)
        DUZ_HOSTLIB_EVENT_DESTROY(in_hLib, &Send.hWaitSentMsgEvent);
    return result;
}

void DuzMsgSentWaitWake(DUZ_LIB_HANDLE in_hLib)
{
    if (in_hLib->Send.hWaitSentMsgEvent && !in_hLib->Peers.pFirstReady)
        DUZ_HOSTLIB_EVENT_SET(in_hLib, in_hLib->Send.hWaitSentMsgEvent);
}

void DuzMsgSendUninit(DUZ_LIB_HANDLE in_hLib)
{
    while (in_hLib->Send.un32NbBlockedSenders > 0 || in_hLib->Send.un32WaitSentMsgEventUseCount > 0) {
        if (in_hLib->Send.hWaitSentMsgEvent)
            DUZ_HOSTLIB_EVENT_SET(in_hLib, in_hLib->Send.hWaitSentMsgEvent);
        DuzMainRelease release(in_hLib);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    DUZ_HOSTLIB_EVENT_DESTROY(in_hLib, &in_hLib->Send.hRoomEvent);
}
