#include "TxPump.h"

#include "LibContext.h"
#include "LibraryMsg.h"
#include "MsgBuffer.h"

#include <algorithm>
#include <array>
#include <new>
#include <utility>

namespace {

constexpr std::uint32_t MAX_BATCH = 256;
constexpr std::uint32_t ACK_AFTER_MSGS = 16;
constexpr std::uint32_t ACK_AFTER_BYTES = 16384;
constexpr std::uint64_t ACK_AFTER_MS = 400;
constexpr std::uint32_t SPARE_SLOTS = 64;

class TxBatch {
  public:
    explicit TxBatch(std::uint32_t in_un32Room) : mun32Room(std::min(in_un32Room, MAX_BATCH)) {}
    bool HasRoom() const { return mun32Count < mun32Room; }
    // The gateway lets the message go when it is done with it.
    void Add(DUZ_MSG_HANDLE in_hMsg)
    {
        mEntries[mun32Count++] = {in_hMsg, in_hMsg->un32Length, in_hMsg->un32TxSequence, 1};
    }
    void Send(DUZ_LIB_HANDLE in_hLib, DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_ADAPTER_HANDLE in_hPeer,
              bool in_fWriteNow)
    {
        if (mun32Count == 0)
            return;
        const DUZ_RESULT result =
            DuzGwLibSendMsgs(in_hGwLib, in_hPeer, mun32Count, mEntries.data(), in_fWriteNow);
        // There was room for all of them, so the only reason is that the gateway has lost the peer.
        if (result == DUZ_RESULT_NOT_ACCESSIBLE)
            for (std::uint32_t i = 0; i < mun32Count; ++i)
                DuzBufLetGo(in_hLib, static_cast<DUZ_MSG_HANDLE>(mEntries[i].pMsg));
    }

  private:
    std::uint32_t mun32Room;
    std::uint32_t mun32Count = 0;
    std::array<_DUZ_GW_TX_ENTRY, MAX_BATCH> mEntries;
};

bool IsNumbered(const _DUZ_MSG_HEADER& in_Msg)
{
    if (in_Msg.MsgId == DUZ_MSG_ID_GW_OP_HOST_ACK)
        return false;
    constexpr std::uint32_t FLAG_OFFSET = 104;
    return in_Msg.MsgId != DUZ_MSG_ID_GW_OP_UNNUMBERED || in_Msg.un32Length < FLAG_OFFSET + 4 ||
           LoadBe32(reinterpret_cast<const std::uint8_t*>(&in_Msg) + FLAG_OFFSET) == 0;
}

std::uint32_t NbUnacked(const _DUZ_PEER_CONTEXT& in_Peer)
{
    return in_Peer.un32RxSeq - in_Peer.un32RxAckSeq;
}

bool IsAckDue(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer)
{
    return in_Peer.Acknowledges() &&
           (in_Peer.fAckPending ||
            (NbUnacked(in_Peer) != 0 && in_hLib->Clock.un64NowMs >= in_Peer.un64LastAckMs + ACK_AFTER_MS));
}

// The gateway concludes from what was written later that a message has arrived. The peer itself knows better,
// but while nothing is read from it, its acknowledgements don't come.
void FreeWhatMustHaveArrived(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    DuzRetransmitRing& Ring = io_Peer.Retransmit;
    while ((Ring.IsFull() || (io_Peer.fRxPaused && Ring.HoldsTooMuch())) && io_Peer.un32TxAckSeqFree != 0 &&
           DuzSequenceDistance(io_Peer.un32TxAckSeqFree, Ring.Oldest()->un32TxSequence) >= 0)
        DuzBufLetGo(in_hLib, Ring.TakeOldest());
}

void Keep(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE in_hMsg)
{
    DuzRetransmitRing& Ring = io_Peer.Retransmit;
    FreeWhatMustHaveArrived(in_hLib, io_Peer);
    if (Ring.IsFull()) {
        // Should a path be lost now, the peer may miss a message for ever.
        if (!io_Peer.fTxMayLose)
            DUZ_LOG_ERR(in_hLib, "ERROR: TxPending fifo full, network redundancy may not work properly\n");
        io_Peer.fTxMayLose = true;
        io_Peer.un32TxDroppedSeq = Ring.Oldest()->un32TxSequence;
        DuzBufLetGo(in_hLib, Ring.TakeOldest());
    }
    DuzBufHold(in_hMsg);
    Ring.Append(in_hMsg);
}

// What only the moment of sending can tell.
void Stamp(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE in_hMsg)
{
    const bool fNumbered = IsNumbered(*in_hMsg);
    if (fNumbered)
        io_Peer.un32TxSeq = DuzNextSequence(io_Peer.un32TxSeq);
    in_hMsg->un32TxSequence = fNumbered ? io_Peer.un32TxSeq : 0;
    in_hMsg->un16ConnectionCount = fNumbered ? io_Peer.un16ConnectionCount : std::uint16_t{0};
    in_hMsg->un32Transport = 0;
    in_hMsg->un64SenderHostId = in_hLib->Network.un64HostId;
    in_hMsg->un32AckedRxSequence = io_Peer.un32RxSeq;

    if (io_Peer.un32RxSeq != 0)
        io_Peer.un32RxBytesUnacked = 0;
    io_Peer.un32RxAckSeq = io_Peer.un32RxSeq;
    DuzAckPendingUpdate(in_hLib, io_Peer);
    io_Peer.un64LastAckMs = io_Peer.un64LastTxMs = in_hLib->Clock.un64NowMs;

    ++io_Peer.Stats.un32TxMsg;
    ++in_hLib->Counters.un64TxMsg;
    if (fNumbered && io_Peer.Acknowledges())
        Keep(in_hLib, io_Peer, in_hMsg);
}

DUZ_MSG_HANDLE CreateAck(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    const DUZ_MSG_HANDLE hAck =
        DuzLibraryMsgCreate(in_hLib, DUZ_MSG_ID_GW_OP_HOST_ACK, DUZ_MSG_TYPE_OPERATION, io_Peer.hPeer, 0);
    if (hAck) {
        Stamp(in_hLib, io_Peer, hAck);
        ++io_Peer.Stats.un32TxPureAck;
        ++in_hLib->Counters.un32TxPureAck;
    }
    return hAck;
}

DUZ_MSG_HANDLE TakeFromFifo(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    DuzSendFifo& Fifo = io_Peer.SendFifo;
    if (Fifo.un32Count == in_hLib->Params.un32SendFifoSize / 2 && io_Peer.fTxHighWatermark) {
        io_Peer.fTxHighWatermark = false;
        DUZ_LOG_ERR(in_hLib,
                    "NOTE: High watermark warning cleared for %s (now down to %u Tx in send fifo filters)\n",
                    io_Peer.strName.c_str(), Fifo.un32Count);
    }
    const DUZ_MSG_HANDLE hMsg = Fifo.ahMsg[Fifo.un32ReadIndex];
    Fifo.un32ReadIndex = Fifo.un32ReadIndex + 1 == Fifo.un32Capacity ? 0 : Fifo.un32ReadIndex + 1;
    if (--Fifo.un32Count == 0)
        DuzPeerHasSentAll(in_hLib, &io_Peer);
    return hMsg;
}

void SendAgain(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, TxBatch& io_Batch)
{
    const DUZ_MSG_HANDLE hMsg = io_Peer.Retransmit.NextToSendAgain();
    // Its acknowledgement is an old one. If the gateway still holds the message it has to stay as it is.
    if (DuzBufHasOneHolder(hMsg))
        hMsg->un32AckedRxSequence = 0;
    DuzBufHold(hMsg);
    io_Batch.Add(hMsg);
    ++io_Peer.Stats.un32TxRetransmit;
    ++in_hLib->Counters.un32TxRetransmit;
}

bool EnlargeFifo(DuzSendFifo& io_Fifo)
{
    DuzSendFifo larger;
    larger.un32Capacity = io_Fifo.un32Capacity + SPARE_SLOTS;
    larger.ahMsg.reset(new (std::nothrow) DUZ_MSG_HANDLE[larger.un32Capacity]);
    if (!larger.ahMsg)
        return false;
    larger.un32Limit = io_Fifo.un32Limit;
    larger.un32Count = io_Fifo.un32Count;
    for (std::uint32_t i = 0; i < io_Fifo.un32Count; ++i)
        larger.ahMsg[i] = io_Fifo.ahMsg[(io_Fifo.un32ReadIndex + i) % io_Fifo.un32Capacity];
    io_Fifo = std::move(larger);
    return true;
}

} // namespace

void DuzPumpPeer(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fWriteNow)
{
    const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, io_Peer);
    if (!hGwLib || !io_Peer.IsUp())
        return;
    std::uint32_t un32Delivered = 0;
    TxBatch batch(DuzGwLibCanSendMsg(hGwLib, io_Peer.hPeer, &un32Delivered));
    if (un32Delivered != 0 &&
        (io_Peer.un32TxAckSeqFree == 0 || DuzSequenceDistance(un32Delivered, io_Peer.un32TxAckSeqFree) > 0))
        io_Peer.un32TxAckSeqFree = un32Delivered;

    FreeWhatMustHaveArrived(in_hLib, io_Peer);
    const DuzSendFifo& Fifo = io_Peer.SendFifo;
    while (batch.HasRoom()) {
        if (io_Peer.Retransmit.HasToSendAgain()) {
            SendAgain(in_hLib, io_Peer, batch);
            continue;
        }
        DUZHostCheckAdapterFlowControl(in_hLib, io_Peer);
        if (io_Peer.fFlowControlled || Fifo.un32Count == 0 || io_Peer.Retransmit.HoldsTooMuch()) {
            if (IsAckDue(in_hLib, io_Peer))
                if (const DUZ_MSG_HANDLE hAck = CreateAck(in_hLib, io_Peer))
                    batch.Add(hAck);
            break;
        }
        const DUZ_MSG_HANDLE hMsg = TakeFromFifo(in_hLib, io_Peer);
        DuzPushRspAwaited(in_hLib, io_Peer, *hMsg);
        Stamp(in_hLib, io_Peer, hMsg);
        batch.Add(hMsg);
    }
    DuzSendFifoHasRoom(in_hLib, io_Peer);
    batch.Send(in_hLib, hGwLib, io_Peer.hPeer, in_fWriteNow);
}

void DUZHostPostReadyMessagesToGwLib(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, bool in_fWriteNow)
{
    DuzPumpPeer(in_hLib, *in_pPeer, in_fWriteNow);
    DuzReportTxHighWatermark(in_hLib, *in_pPeer);
}

void DuzQueueLibraryMsg(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE in_hMsg)
{
    DuzSendFifo& Fifo = io_Peer.SendFifo;
    if (Fifo.ahMsg && (Fifo.un32Count < Fifo.un32Capacity || EnlargeFifo(Fifo)))
        DuzSendFifoAppend(in_hLib, io_Peer, in_hMsg);
    else
        (void)DuzBufFree(in_hLib, in_hMsg);
}

void DuzTxAcknowledged(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, std::uint32_t in_un32Sequence)
{
    DuzRetransmitRing& Ring = io_Peer.Retransmit;
    while (!Ring.IsEmpty() && DuzSequenceDistance(in_un32Sequence, Ring.Oldest()->un32TxSequence) >= 0)
        DuzBufLetGo(in_hLib, Ring.TakeOldest());
    if (DuzSequenceDistance(in_un32Sequence, io_Peer.un32TxDroppedSeq) >= 0)
        io_Peer.fTxMayLose = false;
}

void DuzAckPendingUpdate(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    const bool fPending = io_Peer.Acknowledges() && (NbUnacked(io_Peer) >= ACK_AFTER_MSGS ||
                                                     io_Peer.un32RxBytesUnacked >= ACK_AFTER_BYTES);
    if (fPending == io_Peer.fAckPending)
        return;
    io_Peer.fAckPending = fPending;
    std::uint32_t& un32NbPending = in_hLib->Peers.un32NbWithPendingAck;
    if (fPending)
        ++un32NbPending;
    else if (un32NbPending > 0)
        --un32NbPending;
    else
        DUZ_LOG_ERR(in_hLib, "Bug: un32NbAdpWithPendingAck was decremented too many times\n");
}

void DuzTxPathChanged(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    io_Peer.Retransmit.SendAllAgain();
    io_Peer.un32TxAckSeqFree = 0; // the gateway starts anew as well
    io_Peer.un32RxAckSeq = 0;
    DuzAckPendingUpdate(in_hLib, io_Peer);
}

void DuzTxClear(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    while (!io_Peer.Retransmit.IsEmpty())
        DuzBufLetGo(in_hLib, io_Peer.Retransmit.TakeOldest());
    io_Peer.fTxMayLose = false;
    DuzHostFreeAdapterSendFifo(in_hLib, &io_Peer);
}
