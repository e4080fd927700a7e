// What is worth sending: every host library tells its peers which events its own filters want, and asks what
// theirs want before it sends one. Under the main lock, which nothing here gives up.
#pragma once

#include "Filter.h"
#include "Peer.h"

#include <vector>

// A filter of another host application.
struct DuzRemoteFilter {
    std::uint32_t un32Number; // the peer's
    std::vector<_DUZ_FILTER_PARAMS> Criteria;
};

struct DuzRemoteFilters {
    // Few enough to be searched one after the other.
    std::vector<DuzRemoteFilter> Filters;
};

// --- This library's filters, told to a peer. A peer too old to know them is told nothing. -------------
DUZ_RESULT DuzSendRemoteFilterClear(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
DUZ_RESULT DuzSendRemoteFilterCreate(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                                     const DuzFilterContext& in_Filter);
// The criteria have changed, but the filter concerns the peer as before.
DUZ_RESULT DuzSendRemoteFilterModify(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                                     const DuzFilterContext& in_Filter);
// For a filter that concerned the peer until now.
DUZ_RESULT DuzSendRemoteFilterDestroy(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer,
                                      const DuzFilterContext& in_Filter);
DUZ_RESULT DuzSendRemoteFilterDone(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
DUZ_RESULT DuzSendRemoteFlowControlLevel(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);

// Whether the filter wants events of the peer. The criteria that say so are collected if there is a place for
// as many as the filter has.
bool DuzAdapterFilterTestMatch(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer,
                               const DuzFilterContext& in_Filter, std::uint32_t* out_pun32Count = nullptr,
                               _DUZ_FILTER_PARAMS* out_aCriteria = nullptr);

// --- The peers' filters --------------------------------------------------------------------------------
DUZ_RESULT DuzRemoteHostFiltersInit(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer);
// Handles messages 0x020D0100 to 0x020D0107 and leaves others alone.
void DuzRemoteFilterReceive(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE* io_phMsg);
// Whether the peer wants this event.
bool DuzRemoteHostFiltersTest(const _DUZ_PEER_CONTEXT& in_Peer, const _DUZ_MSG_HEADER& in_Msg);
