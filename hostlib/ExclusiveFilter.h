// Keys that one filter has claimed: a message that carries one goes to the owner alone, before any other
// filter is looked at. All under the main lock.
#pragma once

#include "Filter.h"
#include "utillib/DuzListSort.h"

struct DuzExclusiveFilters {
    DuzLinkedList Adapter{};
    DuzLinkedList MsgGroup{};
    DuzLinkedList UserContext1{};
    DuzLinkedList UserContext2{};
    DuzLinkedList UserContextPair{};
};

// in_pFilter is null for a filter that is being created. Completes the criteria: an exclusive key is tested.
DUZ_RESULT DuzValidateExclusiveFilter(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                                      std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aParams);
DUZ_RESULT DuzExclusiveFilterInsertAll(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
DUZ_RESULT DuzExclusiveFilterRemoveAll(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
void DuzMsgDispatchToExclusiveFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer,
                                      DuzFilterBatch* io_pBatch, DUZ_MSG_HANDLE* io_phMsg);
// Puts the keys used most since the last call first.
void DuzMsgSortExclusiveFilters(DUZ_LIB_HANDLE in_hLib);
