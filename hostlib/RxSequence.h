// Which message of a peer is next, and what happens to the others. Under the main lock.
#pragma once

#include "Peer.h"

constexpr std::uint32_t DUZ_MIN_HEADER_SIZE =
    24; // up to and with the word that tells where the payload starts

// A message's transport words. Those that an older peer's shorter header lacks are 0.
struct DuzTransportWords {
    std::uint32_t un32Sequence;
    std::uint16_t un16ConnectionCount;
    std::uint32_t un32Acked;
};
DuzTransportWords DuzTransportWordsOf(const _DUZ_MSG_HEADER& in_Msg);

// True when it is the message's turn; its number is used up then. Otherwise the message is taken.
bool DuzRxSequenceAccept(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                         DUZ_MSG_HANDLE* io_phMsg);
// A parked message whose turn has come, or null.
DUZ_MSG_HANDLE DuzRxSequenceNextParked(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// What is missing before the messages parked by this path (0 or 1) will never come.
void DuzRxSequenceSkipGap(_DUZ_PEER_CONTEXT& io_Peer, std::size_t in_Path);
