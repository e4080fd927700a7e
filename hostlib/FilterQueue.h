// The messages that wait in one filter.
//
// Senders push onto a chain, the newest first, and touch nothing else that receivers use. A receiver takes
// from a list of its own side, under the queue's lock; when that is empty it takes the whole chain over and
// turns it round. So the messages stay in order, and neither side needs the main lock.
#pragma once

#include "MsgBuffer.h"

#include <array>
#include <mutex>

class DuzFilterQueue {
  public:
    void Append(DUZ_MSG_HANDLE in_hMsg)
    {
        // Counted first, so that the message can't be taken before it counts.
        const std::uint64_t un64Index = mun64Appended.fetch_add(1, std::memory_order_relaxed);
        DuzBufHeader* const pHeader = DuzBufHeaderOf(in_hMsg);
        mapRecent[un64Index % mapRecent.size()].store(pHeader, std::memory_order_relaxed);
        DUZ_MSG_HANDLE& hNext = pHeader->hNext;
        hNext = mhNewest.load(std::memory_order_relaxed);
        while (!mhNewest.compare_exchange_weak(hNext, in_hMsg)) {
        }
    }
    // Up to in_un32Max messages from the head. Counts the calls that found some, which costs nothing with the
    // lock held.
    std::uint32_t Take(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg,
                       std::atomic<std::uint64_t>* io_pun64NbCalls = nullptr);
    // Gives back what was taken last, in the same order.
    void PutBack(std::span<const DUZ_MSG_HANDLE> in_Messages);
    // Takes out every message of a peer, or every one for 0. They come as a chain through hNext.
    DUZ_MSG_HANDLE Remove(DUZ_ADAPTER_HANDLE in_hAdapter);
    // From the head, with the queue's lock held: the visitor must not call into the application.
    template <typename Visitor> void ForEach(Visitor&& in_Visit)
    {
        const std::lock_guard guard(mLock);
        TakeOver();
        for (DUZ_MSG_HANDLE hMsg = mhHead; hMsg; hMsg = DuzBufHeaderOf(hMsg)->hNext)
            in_Visit(*hMsg);
    }

    // Exact: a receiver may go to sleep on it.
    bool IsEmpty();
    // Whether something has come since a receiver last looked; a cheap hint.
    bool HasNew() const { return mhNewest.load(std::memory_order_relaxed) != nullptr; }
    // Exact while nobody sends or receives.
    std::uint32_t Count() const
    {
        // In this order: every message that counts as taken then counts as appended too.
        const std::uint64_t un64Taken = mun64Taken.load(std::memory_order_acquire);
        return static_cast<std::uint32_t>(mun64Appended.load(std::memory_order_acquire) - un64Taken);
    }
    std::uint64_t TotalAppended() const { return mun64Appended.load(std::memory_order_relaxed); }
    std::uint64_t TotalTaken() const { return mun64Taken.load(std::memory_order_relaxed); }
    // Raises a maximum to the number of messages that wait.
    void RaiseMaximum(std::atomic<std::uint32_t>& io_un32Maximum);

  private:
    void TakeOver();
    void FetchRecent();
    void CountTaken(std::uint64_t in_un64Nb)
    {
        mun64Taken.store(mun64Taken.load(std::memory_order_relaxed) + in_un64Nb, std::memory_order_release);
    }

    // On a cache line of their own, because senders write them all the time.
    alignas(64) std::atomic<DUZ_MSG_HANDLE> mhNewest = nullptr;
    std::atomic<std::uint64_t> mun64Appended = 0;
    std::atomic<std::uint64_t> mun64TakenBefore = 0; // an older mun64Taken

    // Where the latest messages are. Along the chain a receiver would wait for one cache miss after the
    // other; with this it asks for all lines at once. Nothing depends on it, so it may be overwritten at any
    // time.
    std::array<std::atomic<DuzBufHeader*>, 1024> mapRecent{};

    alignas(64) std::mutex mLock; // guards what follows; taken after the main lock
    DUZ_MSG_HANDLE mhHead = nullptr;
    DUZ_MSG_HANDLE mhTail = nullptr;
    std::uint64_t mun64Fetched = 0; // mun64Appended at the last FetchRecent()
    std::atomic<std::uint64_t> mun64Taken = 0;
};

inline void DuzFilterQueue::RaiseMaximum(std::atomic<std::uint32_t>& io_un32Maximum)
{
    // The receivers' counter is read only when the count could be a new maximum.
    const std::uint64_t un64Appended = mun64Appended.load(std::memory_order_relaxed);
    std::uint32_t un32Maximum = io_un32Maximum.load(std::memory_order_relaxed);
    if (un64Appended - mun64TakenBefore.load(std::memory_order_relaxed) <= un32Maximum)
        return;
    const std::uint64_t un64Taken = mun64Taken.load(std::memory_order_relaxed);
    mun64TakenBefore.store(un64Taken, std::memory_order_relaxed);
    // Negative when others have sent and received meanwhile.
    const auto n64Count = static_cast<std::int64_t>(un64Appended - un64Taken);
    while (n64Count > un32Maximum &&
           !io_un32Maximum.compare_exchange_weak(un32Maximum, static_cast<std::uint32_t>(n64Count),
                                                 std::memory_order_relaxed)) {
    }
}
