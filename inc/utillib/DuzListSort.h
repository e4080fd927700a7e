// Doubly linked lists whose links lie inside their elements, and the sort that the pools and filters use.
#pragma once

#include <cstdint>

struct DuzLink {
    DuzLink* pPrev;
    DuzLink* pNext;
};

struct DuzLinkedList {
    DuzLink* pFirst;
    DuzLink* pLast;
    std::uint32_t un32Count;
    std::uint32_t un32LinkOffset; // from the start of an element to its link

    void PushFront(DuzLink* in_pLink);
    void PushBack(DuzLink* in_pLink);
    void Remove(DuzLink* in_pLink);
};

// Not 0 when element A must come after element B.
using DUZ_LIST_COMPARE = int (*)(void* in_pContext, void* in_pElementA, void* in_pElementB);

// Sorts the run from the first to the last given link, which may be a part of the list, and gives back its
// new ends. Equal elements keep their order; nothing is allocated.
void DuzListSortInternal(DuzLinkedList* io_pList, DUZ_LIST_COMPARE in_pFctCompare, void* in_pContext,
                         DuzLink** io_ppFirst, DuzLink** io_ppLast);

inline void DuzLinkedList::PushFront(DuzLink* in_pLink)
{
    in_pLink->pPrev = nullptr;
    in_pLink->pNext = pFirst;
    (pFirst ? pFirst->pPrev : pLast) = in_pLink;
    pFirst = in_pLink;
    ++un32Count;
}

inline void DuzLinkedList::PushBack(DuzLink* in_pLink)
{
    in_pLink->pPrev = pLast;
    in_pLink->pNext = nullptr;
    (pLast ? pLast->pNext : pFirst) = in_pLink;
    pLast = in_pLink;
    ++un32Count;
}

inline void DuzLinkedList::Remove(DuzLink* in_pLink)
{
    (in_pLink->pPrev ? in_pLink->pPrev->pNext : pFirst) = in_pLink->pNext;
    (in_pLink->pNext ? in_pLink->pNext->pPrev : pLast) = in_pLink->pPrev;
    --un32Count;
}
