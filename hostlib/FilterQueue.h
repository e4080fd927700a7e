// The messages that wait in one filter.
//
// Senders and receivers would meet at the main lock for every single message. So the queue has two parts:
// senders append to the incoming part under the main lock, receivers take from the outgoing part under the
// queue's own lock, and only a receiver that finds its part empty takes the main lock, to move over all that
// has come in meanwhile. The messages stay in order.
#pragma once

#include "MsgBuffer.h"
#include "utillib/DuzPlatform.h"

#include <algorithm>

class DuzFilterQueue {
  public:
    DUZ_RESULT Create() { return DUZ_CRITICAL_SECTION_CREATE(&mhReadLock); }
    DuzFilterQueue() = default;
    ~DuzFilterQueue();
    DuzFilterQueue(const DuzFilterQueue&) = delete;
    DuzFilterQueue& operator=(const DuzFilterQueue&) = delete;

    // --- under the main lock ---
    void Append(DUZ_MSG_HANDLE in_hMsg);
    // Up to in_un32Max messages from the head. For whoever already holds the main lock.
    std::uint32_t TakeLocked(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg);
    // Gives back what was taken last, in the same order.
    void PutBack(std::span<const DUZ_MSG_HANDLE> in_Messages);
    // Takes out every message of a peer, or every one for 0. They come as a chain through hNext.
    DUZ_MSG_HANDLE Remove(DUZ_ADAPTER_HANDLE in_hAdapter);
    // From the head, with the queue's lock held: the visitor must not call into the application.
    template <typename Visitor> void ForEach(Visitor&& in_Visit)
    {
        DuzSectionGuard guard(mhReadLock);
        MoveIncoming();
        for (DUZ_MSG_HANDLE hMsg = mOutgoing.hHead; hMsg; hMsg = DuzBufHeaderOf(hMsg)->hNext)
            in_Visit(*hMsg);
    }
    // Looks at the receivers' part only when the incoming one is empty.
    bool IsEmpty() const { return !mIncoming.hHead && Count() == 0; }
    // Raises a maximum to the number of messages that wait.
    void RaiseMaximum(std::uint32_t& io_un32Maximum);

    // --- without the main lock ---
    // Only what is in the outgoing part; 0 says nothing about the incoming one.
    std::uint32_t TakeOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg);

    // Exact for whoever holds the main lock while nobody receives; a recent value for anybody else.
    std::uint32_t Count() const
    {
        // In this order: every message that counts as taken then counts as appended too.
        const std::uint64_t un64Taken = mun64Taken.load(std::memory_order_acquire);
        return static_cast<std::uint32_t>(mun64Appended.load(std::memory_order_acquire) - un64Taken);
    }
    std::uint64_t TotalAppended() const { return mun64Appended.load(std::memory_order_relaxed); }
    std::uint64_t TotalTaken() const { return mun64Taken.load(std::memory_order_relaxed); }

  private:
    struct List {
        DUZ_MSG_HANDLE hHead = nullptr;
        DUZ_MSG_HANDLE hTail = nullptr;
    };
    void MoveIncoming();
    std::uint32_t TakeFromOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg);
    void CountTaken(std::uint32_t in_un32Nb)
    {
        mun64Taken.store(mun64Taken.load(std::memory_order_relaxed) + in_un32Nb, std::memory_order_release);
    }

    // On a cache line of their own, because only senders write them.
    alignas(64) List mIncoming;                   // guarded by the main lock
    std::atomic<std::uint64_t> mun64Appended = 0; // written under the main lock
    std::uint64_t mun64TakenBefore = 0;           // an older mun64Taken; guarded by the main lock

    alignas(64) DUZ_CRITICAL_SECTION mhReadLock = nullptr; // taken after the main lock
    List mOutgoing;                                        // guarded by mhReadLock
    std::atomic<std::uint64_t> mun64Taken = 0;             // written under mhReadLock
};

inline void DuzFilterQueue::Append(DUZ_MSG_HANDLE in_hMsg)
{
    DuzBufHeaderOf(in_hMsg)->hNext = nullptr;
    if (mIncoming.hTail)
        DuzBufHeaderOf(mIncoming.hTail)->hNext = in_hMsg;
    else
        mIncoming.hHead = in_hMsg;
    mIncoming.hTail = in_hMsg;
    mun64Appended.store(mun64Appended.load(std::memory_order_relaxed) + 1, std::memory_order_release);
}

inline void DuzFilterQueue::RaiseMaximum(std::uint32_t& io_un32Maximum)
{
    // The receivers' counter is read only when the count could be a new maximum.
    const std::uint64_t un64Appended = mun64Appended.load(std::memory_order_relaxed);
    if (un64Appended - mun64TakenBefore <= io_un32Maximum)
        return;
    mun64TakenBefore = mun64Taken.load(std::memory_order_relaxed);
    io_un32Maximum = std::max(io_un32Maximum, static_cast<std::uint32_t>(un64Appended - mun64TakenBefore));
}
