#include "FilterQueue.h"

#include "MsgBuffer.h"

DuzFilterQueue::~DuzFilterQueue()
{
    if (mhReadLock)
        DUZ_CRITICAL_SECTION_DESTROY(mhReadLock);
}

void DuzFilterQueue::Append(DUZ_MSG_HANDLE in_hMsg)
{
    DuzBufHeaderOf(in_hMsg)->hNext = nullptr;
    if (mIncoming.hTail)
        DuzBufHeaderOf(mIncoming.hTail)->hNext = in_hMsg;
    else
        mIncoming.hHead = in_hMsg;
    mIncoming.hTail = in_hMsg;
    mun64Appended.store(mun64Appended.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

std::uint32_t DuzFilterQueue::TakeFromOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg)
{
    std::uint32_t un32Nb = 0;
    while (un32Nb < in_un32Max && mOutgoing.hHead) {
        const DUZ_MSG_HANDLE hMsg = mOutgoing.hHead;
        DuzBufHeader* pHeader = DuzBufHeaderOf(hMsg);
        mOutgoing.hHead = pHeader->hNext;
        pHeader->hNext = nullptr;
        out_ahMsg[un32Nb++] = hMsg;
    }
    if (!mOutgoing.hHead)
        mOutgoing.hTail = nullptr;
    if (un32Nb > 0)
        mun64Taken.store(mun64Taken.load(std::memory_order_relaxed) + un32Nb, std::memory_order_release);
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
    if (mIncoming.hHead) {
        if (mOutgoing.hTail)
            DuzBufHeaderOf(mOutgoing.hTail)->hNext = mIncoming.hHead;
        else
            mOutgoing.hHead = mIncoming.hHead;
        mOutgoing.hTail = mIncoming.hTail;
        mIncoming = {};
    }
    return TakeFromOutgoing(in_un32Max, out_ahMsg);
}
