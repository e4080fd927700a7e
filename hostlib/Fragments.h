// Large messages that a peer sends in pieces: they are kept until the last one has come. Under the main lock.
#pragma once

#include "Peer.h"

// The pieces of one message so far.
struct DuzReassembly {
    DuzReassembly* pPrev;
    DuzReassembly* pNext;
    std::uint32_t un32SerialNumber; // all pieces carry it
    DUZ_MSG_HANDLE hFirst;
    DUZ_MSG_HANDLE hLast;
    std::uint32_t un32Count;
    std::uint32_t un32PayloadLength; // of all together
    bool fLost;                      // a piece is missing: the others are dropped too
};

struct DuzFragments {
    DUZ_HASH_HANDLE hBySerialNumber = nullptr;
    DuzReassembly* pFirst = nullptr;
    std::uint64_t un64Bytes = 0; // kept for this peer
};

DUZ_RESULT DuzFragInit(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
void DuzFragUninit(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
void DuzFragPendingFree(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// Takes a piece. The last one comes back as the whole message; otherwise, and after an error, the message is
// null. Its lengths have been checked.
DUZ_RESULT DuzFragReassemble(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE* io_phMsg);
