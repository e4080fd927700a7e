// Keys that one filter has claimed: a message that carries one goes to the owner alone, before any other
// filter is looked at. All under the main lock.
#pragma once

#include "Filter.h"
#include "utillib/DuzListSort.h"

// What a filter claims. The fields that don't belong to the kind of key are 0.
struct DuzExclusiveKey {
    be32 hAdapter = 0;
    be32 MsgGroup = 0;
    be64 un64UserContext1 = 0;
    be64 un64UserContext2 = 0;

    bool operator==(const DuzExclusiveKey&) const = default;
};

struct DuzExclusiveFilter {
    DuzLink Link{}; // first: the lists' link offset is 0
    DuzExclusiveKey Key;
    DuzFilterContext* pFilter = nullptr;
    std::uint32_t un32NbHits = 0; // since the last sorting
    DuzLinkedList* pList = nullptr;
    DuzExclusiveFilter* pNextOfFilter = nullptr;
};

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
// Makes the filter's claims those of its criteria. When memory runs out nothing has changed.
DUZ_RESULT DuzExclusiveFilterInsertAll(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
DUZ_RESULT DuzExclusiveFilterRemoveAll(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
void DuzMsgDispatchToExclusiveFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer,
                                      DuzFilterBatch* io_pBatch, DUZ_MSG_HANDLE* io_phMsg);
// Not 0 when key B was used more often than key A.
int DuzMsgSortExclusiveFiltersListCompare(void* in_pContext, void* in_pA, void* in_pB);
// Puts the keys used most since the last call first.
void DuzMsgSortExclusiveFilters(DUZ_LIB_HANDLE in_hLib);
