#include "RxSequence.h"

#include "LibContext.h"
#include "MsgBuffer.h"
#include "RxPath.h"
#include "TxPump.h"

#include <algorithm>
#include <utility>

namespace {

constexpr std::int32_t MAX_PARKED_DISTANCE = 65534;
constexpr std::uint32_t MAX_PARKED = 4096;
constexpr std::uint64_t MAX_PARKED_BYTES = 0x1000000;

constexpr std::uint32_t SequenceBefore(std::uint32_t un32Sequence)
{
    return un32Sequence == 1 ? 0xFFFFFFFF : un32Sequence - 1;
}

DUZ_MSG_HANDLE TakeFirst(DuzParkedMsgs& io_Parked)
{
    const DUZ_MSG_HANDLE hMsg = io_Parked.hFirst;
    io_Parked.hFirst = std::exchange(DuzBufHeaderOf(hMsg)->hNext, nullptr);
    --io_Parked.un32Count;
    io_Parked.un64Bytes -= DuzBufHeaderOf(hMsg)->un32ReceivedSize;
    return hMsg;
}

void Park(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, std::size_t in_Path, DUZ_MSG_HANDLE in_hMsg)
{
    DuzParkedMsgs& Parked = io_Peer.Parked[in_Path];
    (Parked.hFirst ? DuzBufHeaderOf(Parked.hLast)->hNext : Parked.hFirst) = in_hMsg;
    Parked.hLast = in_hMsg;
    DuzBufHeaderOf(in_hMsg)->hNext = nullptr;
    Parked.un64Bytes += DuzBufHeaderOf(in_hMsg)->un32ReceivedSize;
    if (++Parked.un32Count < MAX_PARKED && Parked.un64Bytes < MAX_PARKED_BYTES)
        return;
    DUZ_LOG_ERR(in_hLib, "BUG! Double reception of message in the future from gw%d!\n",
                static_cast<int>(in_Path));
    DuzRxSequenceSkipGap(io_Peer, in_Path);
}

// False when the peer has started to count anew without having been away.
bool CheckConnectionCount(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                          const DuzTransportWords& in_Words)
{
    const std::uint16_t un16Count = in_Words.un16ConnectionCount;
    const std::uint16_t un16Known = io_Peer.un16RxConnectionCount;
    if (un16Count == 0 || un16Count == un16Known || io_Peer.un32Build < DUZ_BUILD_COUNTS_CONNECTIONS)
        return true;
    if (un16Known == 0) {
        io_Peer.un16RxConnectionCount = un16Count;
        io_Peer.fRxBaseKnown = false;
        return true;
    }
    DUZ_LOG_ERR(in_hLib,
                "WARNING: Adapter un16ConnectionCount changed %d -> %d. Reseting sequence numbering.\n",
                un16Known, un16Count);
    io_Peer.fRxRefused = true;
    if (const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, io_Peer))
        DuzGwLibForceDisconnect(hGwLib, io_Peer.hPeer, true, true);
    return false;
}

void Advance(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, const _DUZ_MSG_HEADER& in_Msg,
             std::uint32_t in_un32Sequence)
{
    io_Peer.un32RxSeq = in_un32Sequence;
    const std::uint32_t un32Size = DuzBufHeaderOf(const_cast<DUZ_MSG_HANDLE>(&in_Msg))->un32ReceivedSize;
    io_Peer.un32RxBytesUnacked += std::min(in_Msg.un32PayloadLength.Get(), un32Size);
    DuzAckPendingUpdate(in_hLib, io_Peer);
}

} // namespace

DuzTransportWords DuzTransportWordsOf(const _DUZ_MSG_HEADER& in_Msg)
{
    const std::uint32_t un32Size = DuzBufHeaderOf(const_cast<DUZ_MSG_HANDLE>(&in_Msg))->un32ReceivedSize;
    // A header can't be shorter than up to the word that tells its length. Such a message is malformed, but
    // its number counts.
    const std::uint32_t un32Start = in_Msg.un32PayloadStart;
    const std::uint32_t un32Header =
        std::min(un32Size, un32Start < DUZ_MIN_HEADER_SIZE ? DUZ_MSG_HEADER_SIZE : un32Start);
    const auto IsThere = [un32Header](std::size_t offset, std::size_t size) {
        return offset + size <= un32Header;
    };
    DuzTransportWords words{};
    if (IsThere(offsetof(_DUZ_MSG_HEADER, un32TxSequence), 4))
        words.un32Sequence = in_Msg.un32TxSequence;
    if (IsThere(offsetof(_DUZ_MSG_HEADER, un16ConnectionCount), 2))
        words.un16ConnectionCount = in_Msg.un16ConnectionCount;
    if (IsThere(offsetof(_DUZ_MSG_HEADER, un32AckedRxSequence), 4))
        words.un32Acked = in_Msg.un32AckedRxSequence;
    return words;
}

bool DuzRxSequenceAccept(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                         DUZ_MSG_HANDLE* io_phMsg)
{
    const _DUZ_MSG_HEADER& Msg = **io_phMsg;
    const DuzTransportWords Words = DuzTransportWordsOf(Msg);
    const std::uint32_t un32Sequence = Words.un32Sequence;
    if (!CheckConnectionCount(in_hLib, io_Peer, Words)) {
        (void)DuzBufFree(in_hLib, std::exchange(*io_phMsg, nullptr));
        return false;
    }
    if (un32Sequence == 0)
        return true;

    // Whatever the first number is, the next one follows it.
    if (!io_Peer.fRxBaseKnown && io_Peer.Acknowledges()) {
        io_Peer.fRxBaseKnown = true;
        io_Peer.un32RxSeq = SequenceBefore(un32Sequence);
    }
    const std::int32_t n32Distance = DuzSequenceDistance(un32Sequence, io_Peer.un32RxSeq);
    const bool fInOrder = un32Sequence == DuzNextSequence(io_Peer.un32RxSeq);
    const bool fAhead =
        !fInOrder && !io_Peer.Acknowledges() && n32Distance >= 2 && n32Distance <= MAX_PARKED_DISTANCE;
    const std::size_t path = in_fGw0 ? 0 : 1;
    // Only the other network can still bring what an old peer has sent before.
    if (fInOrder || (fAhead && !(in_fGw0 ? io_Peer.fGw1Up : io_Peer.fGw0Up))) {
        Advance(in_hLib, io_Peer, Msg, un32Sequence);
        return true;
    }
    const DUZ_MSG_HANDLE hMsg = std::exchange(*io_phMsg, nullptr);
    if (fAhead)
        Park(in_hLib, io_Peer, path, hMsg);
    else
        (void)DuzBufFree(in_hLib, hMsg);
    return false;
}

DUZ_MSG_HANDLE DuzRxSequenceNextParked(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    for (DuzParkedMsgs& Parked : io_Peer.Parked) {
        while (Parked.hFirst) {
            const std::uint32_t un32Sequence = Parked.hFirst->un32TxSequence;
            if (un32Sequence == DuzNextSequence(io_Peer.un32RxSeq)) {
                const DUZ_MSG_HANDLE hMsg = TakeFirst(Parked);
                Advance(in_hLib, io_Peer, *hMsg, un32Sequence);
                return hMsg;
            }
            if (DuzSequenceDistance(un32Sequence, io_Peer.un32RxSeq) > 0)
                break;
            (void)DuzBufFree(in_hLib, TakeFirst(Parked)); // the other network was faster
        }
    }
    return nullptr;
}

void DuzRxSequenceSkipGap(_DUZ_PEER_CONTEXT& io_Peer, std::size_t in_Path)
{
    if (const DUZ_MSG_HANDLE hFirst = io_Peer.Parked[in_Path].hFirst)
        if (DuzSequenceDistance(hFirst->un32TxSequence, io_Peer.un32RxSeq) > 0)
            io_Peer.un32RxSeq = SequenceBefore(hFirst->un32TxSequence);
}

void DuzRxFreeParked(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    for (DuzParkedMsgs& Parked : io_Peer.Parked)
        while (Parked.hFirst)
            (void)DuzBufFree(in_hLib, TakeFirst(Parked));
}
