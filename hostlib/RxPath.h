// What the gateway's receive threads bring: each message of a peer is accepted once and in order, whichever
// of the two networks is the first to bring it, and then offered to the filters.
//
// One thread reads for all peers of an instance, so nothing here waits: a peer whose messages nobody takes is
// not read any more until somebody does.
#pragma once

#include "Peer.h"

#include <span>

// --- The gateway's callbacks; in_pLib is the library's handle ---------------------------------------
void DuzHostGwLibRxHandlerMultiple(void* in_pLib, DUZ_ADAPTER_HANDLE in_hPeer, bool in_fGw0,
                                   std::uint32_t in_un32Count, void** in_apMsg,
                                   const std::uint32_t* in_aun32Size, std::uint32_t* out_pfClose);
void* DuzHostGwLibAllocMsg(void* in_pLib, std::uint32_t in_un32Size);
void DuzHostGwLibFreeMsgMultiple(void* in_pLib, std::uint32_t in_un32Count, void** io_apMsg);

// --- Under the main lock, which they never give up --------------------------------------------------
// Takes a message whose received size is in its buffer header. It becomes null unless no filter wanted it.
// DUZ_RESULT_API_UNSUPPORTED_VERSION: it was malformed. out_pfDropped: it was out of order.
DUZ_RESULT DuzFilterApply(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                          DUZ_MSG_HANDLE* io_phMsg, DuzFilterBatch* io_pBatch, bool* out_pfDropped);
// Old peers send nothing again: once this path can't bring what is missing any more, the messages that wait
// for it go on.
void DuzRxPathLost(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0);
void DuzRxFreeParked(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// Reads on from a peer that was paused.
void DuzRxResume(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
