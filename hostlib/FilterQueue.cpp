#include "FilterQueue.h"

#include <utility>

DuzFilterQueue::~DuzFilterQueue()
{
    if (mhReadLock)
        DUZ_CRITICAL_SECTION_DESTROY(mhReadLock);
}

void DuzFilterQueue::MoveIncoming()
{
    if (!mIncoming.hHead)
        return;
    if (mOutgoing.hTail)
        DuzBufHeaderOf(mOutgoing.hTail)->hNext = mIncoming.hHead;
    else
        mOutgoing.hHead = mIncoming.hHead;
    mOutgoing.hTail = mIncoming.hTail;
    mIncoming = {};
}

std::uint32_t DuzFilterQueue::TakeFromOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg)
{
    std::uint32_t un32Nb = 0;
    while (un32Nb < in_un32Max && mOutgoing.hHead) {
        const DUZ_MSG_HANDLE hMsg = mOutgoing.hHead;
        mOutgoing.hHead = std::exchange(DuzBufHeaderOf(hMsg)->hNext, nullptr);
        out_ahMsg[un32Nb++] = hMsg;
    }
    if (!mOutgoing.hHead)
        mOutgoing.hTail = nullptr;
    if (un32Nb > 0)
        CountTaken(un32Nb);
    return un32Nb;
}

std::uint32_t DuzFilterQueue::TakeOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg)
{
    DuzSectionGuard guard(mhReadLock);
    return TakeFromOutgoing(in_un32Max, out_ahMsg);
}

std::uint32_t DuzFilterQueue::TakeLocked(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg)
{
    DuzSectionGuard guard(mhReadLock);
    MoveIncoming();
    return TakeFromOutgoing(in_un32Max, out_ahMsg);
}

void DuzFilterQueue::PutBack(std::span<const DUZ_MSG_HANDLE> in_Messages)
{
    DuzSectionGuard guard(mhReadLock);
    for (std::size_t i = in_Messages.size(); i-- > 0;) {
        DuzBufHeaderOf(in_Messages[i])->hNext = mOutgoing.hHead;
        if (!mOutgoing.hHead)
            mOutgoing.hTail = in_Messages[i];
        mOutgoing.hHead = in_Messages[i];
    }
    mun64Taken.store(mun64Taken.load(std::memory_order_relaxed) - in_Messages.size(),
                     std::memory_order_release);
}

DUZ_MSG_HANDLE DuzFilterQueue::Remove(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    DuzSectionGuard guard(mhReadLock);
    MoveIncoming();

    DUZ_MSG_HANDLE hRemoved = nullptr;
    DUZ_MSG_HANDLE* phRemovedEnd = &hRemoved;
    DUZ_MSG_HANDLE* phKeptEnd = &mOutgoing.hHead;
    std::uint32_t un32Nb = 0;
    mOutgoing.hTail = nullptr;
    for (DUZ_MSG_HANDLE hMsg = mOutgoing.hHead; hMsg; hMsg = DuzBufHeaderOf(hMsg)->hNext) {
        if (in_hAdapter == 0 || hMsg->hAdapter == in_hAdapter) {
            *phRemovedEnd = hMsg;
            phRemovedEnd = &DuzBufHeaderOf(hMsg)->hNext;
            ++un32Nb;
        } else {
            *phKeptEnd = hMsg;
            phKeptEnd = &DuzBufHeaderOf(hMsg)->hNext;
            mOutgoing.hTail = hMsg;
        }
    }
    *phRemovedEnd = nullptr;
    *phKeptEnd = nullptr;
    CountTaken(un32Nb);
    return hRemoved;
}
