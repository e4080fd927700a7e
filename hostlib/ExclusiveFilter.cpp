#include "ExclusiveFilter.h"

#include "LibContext.h"

#include <algorithm>
#include <array>
#include <memory>
#include <new>
#include <span>
#include <utility>

namespace {

// How a key of one kind is found in a criterion, and what is said when two filters want it.
struct SingleKey {
    std::uint32_t un32ExclusiveBit;
    std::uint32_t un32TestBit;
    be32 _DUZ_FILTER_PARAMS::*pCriterionField;
    be32 DuzExclusiveKey::*pKeyField;
    DuzLinkedList DuzExclusiveFilters::*pList;
    const char* pszInsert;
    const char* pszAlsoExclusive;
    const char* pszAlreadyTested;
    const char* pszAlreadyOwned;
};

constexpr std::array<SingleKey, 2> SINGLE_KEYS{{
    {DUZ_FILTER_EXCLUSIVE_ADAPTER, DUZ_FILTER_ADAPTER, &_DUZ_FILTER_PARAMS::hAdapter,
     &DuzExclusiveKey::hAdapter, &DuzExclusiveFilters::Adapter, "DuzExclusiveAdapterFilterInsert",
     "Another filter has conflicting adapter exclusivity", "Another filter uses same hAdapter",
     "Another filter already owns this adapter's exclusivity"},
    {DUZ_FILTER_EXCLUSIVE_MSG_GROUP, DUZ_FILTER_MSG_GROUP, &_DUZ_FILTER_PARAMS::MsgGroup,
     &DuzExclusiveKey::MsgGroup, &DuzExclusiveFilters::MsgGroup, "DuzExclusiveMsgGroupFilterInsert",
     "Another filter has conflicting MsgGroup exclusivity", "Another filter uses same MsgGroup",
     "Another filter already owns this MsgGroup's exclusivity"},
}};

// The values of a criterion's fields whose bits are in its mask, 0 for the others.
DuzExclusiveKey KeysOf(const _DUZ_FILTER_PARAMS& in_Params, bool in_fExclusive)
{
    const std::uint32_t un32Mask = in_Params.un32FilterMask;
    const auto has = [&](std::uint32_t un32ExclusiveBit, std::uint32_t un32TestBit) {
        return (un32Mask & (in_fExclusive ? un32ExclusiveBit : un32TestBit)) != 0;
    };
    DuzExclusiveKey keys;
    for (const SingleKey& single : SINGLE_KEYS)
        if (has(single.un32ExclusiveBit, single.un32TestBit))
            keys.*single.pKeyField = in_Params.*single.pCriterionField;
    if (has(DUZ_FILTER_EXCLUSIVE_USER_CONTEXT1, DUZ_FILTER_USER_CONTEXT1))
        keys.un64UserContext1 = in_Params.un64UserContext1;
    if (has(DUZ_FILTER_EXCLUSIVE_USER_CONTEXT2, DUZ_FILTER_USER_CONTEXT2))
        keys.un64UserContext2 = in_Params.un64UserContext2;
    return keys;
}

DuzExclusiveFilter* EntryOf(DuzLink* in_pLink)
{
    static_assert(offsetof(DuzExclusiveFilter, Link) == 0);
    return reinterpret_cast<DuzExclusiveFilter*>(in_pLink);
}

DuzExclusiveFilter* Find(const DuzLinkedList& in_List, const DuzExclusiveKey& in_Key)
{
    for (DuzLink* pLink = in_List.pFirst; pLink; pLink = pLink->pNext)
        if (EntryOf(pLink)->Key == in_Key)
            return EntryOf(pLink);
    return nullptr;
}

DuzExclusiveKey ContextKey(be64 in_un64Context1, be64 in_un64Context2)
{
    return {.un64UserContext1 = in_un64Context1, .un64UserContext2 = in_un64Context2};
}

// Whoever gets the messages that carry these user contexts: the owner of the pair before the owners of one.
DuzExclusiveFilter* FindUserContexts(const DuzExclusiveFilters& in_Lists, be64 in_un64Context1,
                                     be64 in_un64Context2)
{
    DuzExclusiveFilter* pEntry = nullptr;
    if (in_un64Context1 != 0 && in_un64Context2 != 0 && in_Lists.UserContextPair.pFirst)
        pEntry = Find(in_Lists.UserContextPair, ContextKey(in_un64Context1, in_un64Context2));
    if (!pEntry && in_un64Context1 != 0 && in_Lists.UserContext1.pFirst)
        pEntry = Find(in_Lists.UserContext1, ContextKey(in_un64Context1, 0));
    if (!pEntry && in_un64Context2 != 0 && in_Lists.UserContext2.pFirst)
        pEntry = Find(in_Lists.UserContext2, ContextKey(0, in_un64Context2));
    return pEntry;
}

DUZ_RESULT Conflict(DUZ_LIB_HANDLE in_hLib, const char* in_pszReason, const DuzExclusiveKey& in_Keys,
                    const DuzFilterContext* in_pOther)
{
    const bool fStamped = in_pOther && in_pOther->fStamped;
    DUZ_LOG_ERR(in_hLib,
                "DuzValidateExclusiveFilter: %s (Adapter 0x%08X, MsgGroup 0x%08X, UserContexts 0x%llx, "
                "0x%llx). Other filter %u:%s\n",
                in_pszReason, in_Keys.hAdapter.Get(), in_Keys.MsgGroup.Get(),
                static_cast<unsigned long long>(in_Keys.un64UserContext1),
                static_cast<unsigned long long>(in_Keys.un64UserContext2), fStamped ? in_pOther->un32Line : 0,
                fStamped ? in_pOther->pszFile : "");
    return DUZ_RESULT_API_ACCESS_DENIED;
}

// What another filter's criterion tests without claiming it, and the new criterion wants to claim.
const char* FindSharedKey(const _DUZ_FILTER_PARAMS& in_Other, const DuzExclusiveKey& in_Keys)
{
    const std::uint32_t un32Mask = in_Other.un32FilterMask;
    const auto testsOnly = [&](std::uint32_t un32ExclusiveBit, std::uint32_t un32TestBit) {
        return (un32Mask & (un32ExclusiveBit | un32TestBit)) == un32TestBit;
    };
    for (const SingleKey& single : SINGLE_KEYS)
        if (in_Keys.*single.pKeyField != 0 && testsOnly(single.un32ExclusiveBit, single.un32TestBit) &&
            in_Other.*single.pCriterionField == in_Keys.*single.pKeyField)
            return single.pszAlreadyTested;

    const bool fContext1 = in_Keys.un64UserContext1 != 0;
    const bool fContext2 = in_Keys.un64UserContext2 != 0;
    const bool fSame1 = in_Other.un64UserContext1 == in_Keys.un64UserContext1;
    const bool fSame2 = in_Other.un64UserContext2 == in_Keys.un64UserContext2;
    constexpr std::uint32_t BOTH = DUZ_FILTER_USER_CONTEXT1 | DUZ_FILTER_USER_CONTEXT2;
    if (fContext1 && fContext2)
        return (un32Mask & BOTH) == BOTH && fSame1 && fSame2
                   ? "Another filter uses same match on un64UserContext1 + un64UserContext1"
                   : nullptr;
    if (fContext1 && fSame1 && testsOnly(DUZ_FILTER_EXCLUSIVE_USER_CONTEXT1, DUZ_FILTER_USER_CONTEXT1))
        return "Another filter uses same un64UserContext1";
    if (fContext2 && fSame2 && testsOnly(DUZ_FILTER_EXCLUSIVE_USER_CONTEXT2, DUZ_FILTER_USER_CONTEXT2))
        return "Another filter uses same un64UserContext2";
    return nullptr;
}

// A key that another filter owns: one that a criterion claims too, or one that it only tests.
DUZ_RESULT CheckOwners(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                       const _DUZ_FILTER_PARAMS& in_Params, bool in_fExclusive)
{
    const DuzExclusiveFilters& lists = in_hLib->Exclusive;
    const DuzExclusiveKey keys = KeysOf(in_Params, in_fExclusive);
    const auto isForeign = [&](const DuzExclusiveFilter* pEntry) {
        return pEntry && pEntry->pFilter != in_pFilter;
    };
    for (const SingleKey& single : SINGLE_KEYS) {
        if (keys.*single.pKeyField == 0)
            continue;
        DuzExclusiveKey key;
        key.*single.pKeyField = keys.*single.pKeyField;
        if (const DuzExclusiveFilter* pEntry = Find(lists.*single.pList, key); isForeign(pEntry))
            return Conflict(in_hLib, in_fExclusive ? single.pszAlsoExclusive : single.pszAlreadyOwned, keys,
                            pEntry->pFilter);
    }
    const DuzExclusiveFilter* pEntry = FindUserContexts(lists, keys.un64UserContext1, keys.un64UserContext2);
    if (isForeign(pEntry))
        return Conflict(in_hLib,
                        in_fExclusive ? "Another filter has conflicting user context exclusivity"
                                      : "Another filter already owns this user context's exclusivity",
                        keys, pEntry->pFilter);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT CheckSharedKeys(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                           const _DUZ_FILTER_PARAMS& in_Params)
{
    const DuzExclusiveKey keys = KeysOf(in_Params, true);
    if (keys == DuzExclusiveKey{})
        return DUZ_RESULT_API_OK;
    for (const DuzFilterContext* pOther = in_hLib->Filters.Regular.pFirst; pOther; pOther = pOther->pNext) {
        if (pOther == in_pFilter)
            continue;
        for (std::uint32_t i = 0; i < pOther->un32NbParams; ++i)
            if (const char* pszReason = FindSharedKey(pOther->aParams[i], keys))
                return Conflict(in_hLib, pszReason, keys, pOther);
    }
    return DUZ_RESULT_API_OK;
}

// Calls in_Visit(list, key, name for log lines) for each key that a criterion claims, until it returns false.
template <typename Visitor>
bool VisitClaims(DuzExclusiveFilters& io_Lists, const _DUZ_FILTER_PARAMS& in_Params, Visitor&& in_Visit)
{
    const DuzExclusiveKey keys = KeysOf(in_Params, true);
    for (const SingleKey& single : SINGLE_KEYS) {
        if (keys.*single.pKeyField == 0)
            continue;
        DuzExclusiveKey key;
        key.*single.pKeyField = keys.*single.pKeyField;
        if (!in_Visit(io_Lists.*single.pList, key, single.pszInsert))
            return false;
    }
    const DuzExclusiveKey contexts = ContextKey(keys.un64UserContext1, keys.un64UserContext2);
    if (contexts == DuzExclusiveKey{})
        return true;
    DuzLinkedList& list = contexts.un64UserContext1 == 0   ? io_Lists.UserContext2
                          : contexts.un64UserContext2 == 0 ? io_Lists.UserContext1
                                                           : io_Lists.UserContextPair;
    return in_Visit(list, contexts, "DuzExclusiveUserContextFilterInsert");
}

// Unlinks and frees the claim that a link of the owner's chain refers to.
void ReleaseClaim(DuzExclusiveFilter** io_ppLink)
{
    const std::unique_ptr<DuzExclusiveFilter> pClaim(*io_ppLink);
    *io_ppLink = pClaim->pNextOfFilter;
    pClaim->pList->Remove(&pClaim->Link);
}

} // namespace

DUZ_RESULT DuzValidateExclusiveFilter(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                                      std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aParams)
{
    const std::span params(io_aParams, in_un32NbParams);
    for (const _DUZ_FILTER_PARAMS& criterion : params) {
        DUZ_RESULT result = CheckOwners(in_hLib, in_pFilter, criterion, true);
        if (!DuzFailed(result))
            result = CheckSharedKeys(in_hLib, in_pFilter, criterion);
        if (DuzFailed(result))
            return result;
    }
    for (const _DUZ_FILTER_PARAMS& criterion : params)
        if (const DUZ_RESULT result = CheckOwners(in_hLib, in_pFilter, criterion, false); DuzFailed(result))
            return result;

    // An exclusive key is tested as well, so that the filter still selects by it when its claims are gone.
    constexpr std::pair<std::uint32_t, std::uint32_t> TESTS[] = {
        {DUZ_FILTER_EXCLUSIVE_ADAPTER, DUZ_FILTER_ADAPTER},
        {DUZ_FILTER_EXCLUSIVE_MSG_GROUP, DUZ_FILTER_MSG_GROUP},
        {DUZ_FILTER_EXCLUSIVE_USER_CONTEXT1, DUZ_FILTER_USER_CONTEXT1},
        {DUZ_FILTER_EXCLUSIVE_USER_CONTEXT2, DUZ_FILTER_USER_CONTEXT2},
    };
    for (_DUZ_FILTER_PARAMS& criterion : params)
        for (const auto& [un32ExclusiveBit, un32TestBit] : TESTS)
            if (criterion.un32FilterMask & un32ExclusiveBit)
                criterion.un32FilterMask |= un32TestBit;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzExclusiveFilterInsertAll(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    DuzExclusiveFilters& lists = in_hLib->Exclusive;
    const std::span criteria(in_pFilter->aParams.get(), in_pFilter->un32NbParams);
    DuzExclusiveFilter* const pOldClaims = in_pFilter->pFirstClaim;

    const auto insert = [&](DuzLinkedList& list, const DuzExclusiveKey& key, const char* pszCall) {
        if (const DuzExclusiveFilter* pEntry = Find(list, key)) {
            if (pEntry->pFilter != in_pFilter)
                DUZ_LOG_ERR(in_hLib, "%s: %s\n", pszCall,
                            "Bug: Trying to insert conflicting exclusive filter. Should have been validated "
                            "already!");
            return true;
        }
        auto* const pEntry = new (std::nothrow) DuzExclusiveFilter{
            .Key = key, .pFilter = in_pFilter, .pList = &list, .pNextOfFilter = in_pFilter->pFirstClaim};
        if (!pEntry) {
            DUZ_LOG_ERR(in_hLib, "%s: %s\n", pszCall, "Failed to allocate pExclusiveFilter");
            return false;
        }
        in_pFilter->pFirstClaim = pEntry;
        list.PushBack(&pEntry->Link);
        return true;
    };
    for (const _DUZ_FILTER_PARAMS& criterion : criteria) {
        if (VisitClaims(lists, criterion, insert))
            continue;
        while (in_pFilter->pFirstClaim != pOldClaims)
            ReleaseClaim(&in_pFilter->pFirstClaim);
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    }

    const auto isNamed = [&](const DuzExclusiveFilter& claim) {
        const auto differs = [&](const DuzLinkedList& list, const DuzExclusiveKey& key, const char*) {
            return &list != claim.pList || key != claim.Key;
        };
        return std::any_of(criteria.begin(), criteria.end(), [&](const _DUZ_FILTER_PARAMS& criterion) {
            return !VisitClaims(lists, criterion, differs);
        });
    };
    for (DuzExclusiveFilter** ppClaim = &in_pFilter->pFirstClaim; *ppClaim;) {
        if (isNamed(**ppClaim))
            ppClaim = &(*ppClaim)->pNextOfFilter;
        else
            ReleaseClaim(ppClaim);
    }
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzExclusiveFilterRemoveAll(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    if (!in_pFilter->pFirstClaim)
        return DUZ_RESULT_OK;
    const DuzFilterGate::Closed closed(in_hLib->Filters.Gate);
    while (in_pFilter->pFirstClaim)
        ReleaseClaim(&in_pFilter->pFirstClaim);
    return DUZ_RESULT_OK;
}

void DuzMsgDispatchToExclusiveFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer,
                                      DuzFilterBatch* io_pBatch, DUZ_MSG_HANDLE* io_phMsg)
{
    const DuzExclusiveFilters& lists = in_hLib->Exclusive;
    const _DUZ_MSG_HEADER& msg = **io_phMsg;

    DuzExclusiveFilter* pEntry = FindUserContexts(lists, msg.un64UserContext1, msg.un64UserContext2);
    if (!pEntry && lists.Adapter.pFirst && msg.hAdapter != 0)
        pEntry = Find(lists.Adapter, {.hAdapter = msg.hAdapter});
    if (!pEntry && lists.MsgGroup.pFirst && msg.MsgGroup() != 0)
        pEntry = Find(lists.MsgGroup, {.MsgGroup = msg.MsgGroup()});
    if (!pEntry)
        return;
    ++pEntry->un32NbHits;
    DuzMsgPostToFilter(in_hLib, in_pPeer, pEntry->pFilter, io_phMsg, io_pBatch);
}

int DuzMsgSortExclusiveFiltersListCompare(void*, void* in_pA, void* in_pB)
{
    return static_cast<DuzExclusiveFilter*>(in_pA)->un32NbHits <
           static_cast<DuzExclusiveFilter*>(in_pB)->un32NbHits;
}

void DuzMsgSortExclusiveFilters(DUZ_LIB_HANDLE in_hLib)
{
    DuzExclusiveFilters& lists = in_hLib->Exclusive;
    for (DuzLinkedList* pList : {&lists.Adapter, &lists.MsgGroup, &lists.UserContext1, &lists.UserContext2,
                                 &lists.UserContextPair}) {
        if (pList->un32Count > 1) {
            const DuzFilterGate::Closed closed(in_hLib->Filters.Gate);
            DuzLink* pFirst = pList->pFirst;
            DuzLink* pLast = pList->pLast;
            DuzListSortInternal(pList, DuzMsgSortExclusiveFiltersListCompare, nullptr, &pFirst, &pLast);
        }
        for (DuzLink* pLink = pList->pFirst; pLink; pLink = pLink->pNext)
            EntryOf(pLink)->un32NbHits = 0;
    }
}
