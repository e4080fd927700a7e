#include "utillib/DuzListSort.h"

namespace {

struct Order {
    DUZ_LIST_COMPARE mpFctCompare;
    void* mpContext;
    std::uint32_t mun32LinkOffset;

    bool SecondComesFirst(DuzLink* pA, DuzLink* pB) const
    {
        return mpFctCompare(mpContext, Element(pA), Element(pB)) != 0;
    }
    void* Element(DuzLink* pLink) const { return reinterpret_cast<char*>(pLink) - mun32LinkOffset; }
};

// Sorts un32Count links from pFirst on, along their next pointers only, and ends the result with null.
DuzLink* MergeSort(DuzLink* pFirst, std::uint32_t un32Count, const Order& order)
{
    if (un32Count == 1) {
        pFirst->pNext = nullptr;
        return pFirst;
    }
    const std::uint32_t un32Half = un32Count - un32Count / 2;
    DuzLink* pB = pFirst;
    for (std::uint32_t i = 0; i < un32Half; ++i)
        pB = pB->pNext;
    pB = MergeSort(pB, un32Count - un32Half, order);
    DuzLink* pA = MergeSort(pFirst, un32Half, order);

    DuzLink* pMerged = nullptr;
    DuzLink** ppEnd = &pMerged;
    while (pA && pB) {
        DuzLink*& pTaken = order.SecondComesFirst(pA, pB) ? pB : pA;
        *ppEnd = pTaken;
        ppEnd = &pTaken->pNext;
        pTaken = pTaken->pNext;
    }
    *ppEnd = pA ? pA : pB;
    return pMerged;
}

} // namespace

void DuzListSortInternal(DuzLinkedList* io_pList, DUZ_LIST_COMPARE in_pFctCompare, void* in_pContext,
                         DuzLink** io_ppFirst, DuzLink** io_ppLast)
{
    DuzLink* const pFirst = *io_ppFirst;
    DuzLink* const pLast = *io_ppLast;
    if (!pFirst || !pLast || pFirst == pLast)
        return;

    DuzLink* const pBefore = pFirst->pPrev;
    DuzLink* const pAfter = pLast->pNext;
    std::uint32_t un32Count = 1;
    for (const DuzLink* pLink = pFirst; pLink != pLast; pLink = pLink->pNext)
        ++un32Count;

    DuzLink* const pSorted =
        MergeSort(pFirst, un32Count, {in_pFctCompare, in_pContext, io_pList->un32LinkOffset});

    DuzLink* pPrev = pBefore;
    for (DuzLink* pLink = pSorted; pLink; pLink = pLink->pNext) {
        pLink->pPrev = pPrev;
        pPrev = pLink;
    }
    pPrev->pNext = pAfter;
    (pBefore ? pBefore->pNext : io_pList->pFirst) = pSorted;
    (pAfter ? pAfter->pPrev : io_pList->pLast) = pPrev;
    *io_ppFirst = pSorted;
    *io_ppLast = pPrev;
}
