// Numbers the messages of a peer's send FIFO and hands them to the gateway, acknowledgements with them. Under
// the main lock.
#pragma once

#include "FlowControl.h"
#include "Peer.h"

// Does the work without ever giving the lock up, so peers and filters stay what they are.
void DuzPumpPeer(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fWriteNow);
// The same, and then tells the application of a change of the FIFO's high watermark, without the lock: the
// peer may be gone afterwards.
void DUZHostPostReadyMessagesToGwLib(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, bool in_fWriteNow);

// Queues one of the library's own messages. It never waits for room; it leaves with the next pump.
void DuzQueueLibraryMsg(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE in_hMsg);

// The peer has all messages up to this number.
void DuzTxAcknowledged(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, std::uint32_t in_un32Sequence);
// Whether an acknowledgement is to leave soon; to be called after every change of what it depends on.
void DuzAckPendingUpdate(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// A network path was lost or joined: what the peer may miss is sent again, and it hears once more what has
// arrived here.
void DuzTxPathChanged(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// Frees everything that the peer should still get.
void DuzTxClear(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);

// The number after this one; 0 stands for "no number".
constexpr std::uint32_t DuzNextSequence(std::uint32_t un32Sequence)
{
    return un32Sequence == 0xFFFFFFFF ? 1 : un32Sequence + 1;
}
// How far a number is ahead of another one, less than 0 when it is behind.
constexpr std::int32_t DuzSequenceDistance(std::uint32_t un32Sequence, std::uint32_t un32From)
{
    return static_cast<std::int32_t>(un32Sequence - un32From);
}
