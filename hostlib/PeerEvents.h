// The events by which applications learn of peers. Under the main lock, which nothing here gives up.
//
// in_pFilter: a filter that has just become active and shall learn of the peers that are there; null for
// news, which every regular filter is offered.
#pragma once

#include "Filter.h"
#include "Peer.h"

void DuzHostSendAddedEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DuzFilterContext* in_pFilter);
void DuzHostSendRemovedEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
void DuzHostSendGwUpEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                          DuzFilterContext* in_pFilter);
void DuzHostSendGwDownEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                            std::uint32_t in_un32Cause);
// All peers that applications know of.
void DuzTellFilterOfPeers(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
