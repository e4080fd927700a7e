#include "FilterQueue.h"

#include <algorithm>
#include <utility>

namespace {

// The message lies in its sender's cache. While the receiver works on the one before, it can come over.
void Prefetch(const _DUZ_MSG_HEADER& in_Msg)
{
    constexpr std::uint32_t LINE = 64;
    constexpr std::uint32_t MAX_LENGTH = 32 * LINE;
    const auto* const pStart = reinterpret_cast<const char*>(&in_Msg);
    const std::uint32_t un32Length = std::min(in_Msg.un32Length.Get(), MAX_LENGTH);
    for (std::uint32_t i = LINE; i < un32Length; i += LINE)
        __builtin_prefetch(pStart + i);
}

} // namespace

void DuzFilterQueue::FetchRecent()
{
    const std::uint64_t un64Appended = mun64Appended.load(std::memory_order_relaxed);
    const std::uint64_t un64Nb = std::min<std::uint64_t>(un64Appended - mun64Fetched, mapRecent.size());
    for (std::uint64_t i = un64Appended - un64Nb; i != un64Appended; ++i)
        __builtin_prefetch(mapRecent[i % mapRecent.size()].load(std::memory_order_relaxed), 1);
    mun64Fetched = un64Appended;
}

void DuzFilterQueue::TakeOver()
{
    if (!mhNewest.load())
        return;
    FetchRecent();
    const DUZ_MSG_HANDLE hNewest = mhNewest.exchange(nullptr);
    DUZ_MSG_HANDLE hOldest = nullptr;
    for (DUZ_MSG_HANDLE hMsg = hNewest; hMsg;)
        hMsg = std::exchange(DuzBufHeaderOf(hMsg)->hNext, std::exchange(hOldest, hMsg));
    (mhHead ? DuzBufHeaderOf(mhTail)->hNext : mhHead) = hOldest;
    mhTail = hNewest;
}

bool DuzFilterQueue::IsEmpty()
{
    const std::lock_guard guard(mLock);
    return !mhHead && !mhNewest.load();
}

std::uint32_t DuzFilterQueue::Take(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg,
                                   std::atomic<std::uint64_t>* io_pun64NbCalls)
{
    const std::lock_guard guard(mLock);
    std::uint32_t un32Nb = 0;
    while (un32Nb < in_un32Max) {
        if (!mhHead)
            TakeOver();
        if (!mhHead)
            break;
        out_ahMsg[un32Nb++] = mhHead;
        mhHead = std::exchange(DuzBufHeaderOf(mhHead)->hNext, nullptr);
    }
    if (un32Nb > 0) {
        CountTaken(un32Nb);
        if (io_pun64NbCalls)
            io_pun64NbCalls->store(io_pun64NbCalls->load(std::memory_order_relaxed) + 1,
                                   std::memory_order_relaxed);
    }
    if (mhHead)
        Prefetch(*mhHead);
    return un32Nb;
}

void DuzFilterQueue::PutBack(std::span<const DUZ_MSG_HANDLE> in_Messages)
{
    const std::lock_guard guard(mLock);
    for (std::size_t i = in_Messages.size(); i-- > 0;) {
        if (!mhHead)
            mhTail = in_Messages[i];
        DuzBufHeaderOf(in_Messages[i])->hNext = std::exchange(mhHead, in_Messages[i]);
    }
    CountTaken(-in_Messages.size());
}

DUZ_MSG_HANDLE DuzFilterQueue::Remove(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    const std::lock_guard guard(mLock);
    TakeOver();

    DUZ_MSG_HANDLE hRemoved = nullptr;
    DUZ_MSG_HANDLE* phRemovedEnd = &hRemoved;
    DUZ_MSG_HANDLE* phKeptEnd = &mhHead;
    std::uint32_t un32Nb = 0;
    for (DUZ_MSG_HANDLE hMsg = mhHead; hMsg; hMsg = DuzBufHeaderOf(hMsg)->hNext) {
        if (in_hAdapter == 0 || hMsg->hAdapter == in_hAdapter) {
            *phRemovedEnd = hMsg;
            phRemovedEnd = &DuzBufHeaderOf(hMsg)->hNext;
            ++un32Nb;
        } else {
            *phKeptEnd = hMsg;
            phKeptEnd = &DuzBufHeaderOf(hMsg)->hNext;
            mhTail = hMsg;
        }
    }
    *phRemovedEnd = nullptr;
    *phKeptEnd = nullptr;
    CountTaken(un32Nb);
    return hRemoved;
}
