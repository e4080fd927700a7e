// The messages that wait in one filter.
//
// Senders and receivers would meet at the main lock for every single message. So the queue has two parts:
// senders append to the incoming part under the main lock, receivers take from the outgoing part under the
// queue's own lock, and only a receiver that finds its part empty takes the main lock, to move over all that
// has come in meanwhile. The messages stay in order.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzPlatform.h"

#include <atomic>
#include <cstdint>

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

    // --- without the main lock ---
    // Only what is in the outgoing part; 0 says nothing about the incoming one.
    std::uint32_t TakeOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg);

    // Exact for whoever holds the main lock while nobody receives; a recent value for anybody else.
    std::uint32_t Count() const
    {
        return static_cast<std::uint32_t>(mun64Appended.load(std::memory_order_acquire) -
                                          mun64Taken.load(std::memory_order_acquire));
    }
    std::uint64_t TotalAppended() const { return mun64Appended.load(std::memory_order_relaxed); }
    std::uint64_t TotalTaken() const { return mun64Taken.load(std::memory_order_relaxed); }

  private:
    struct List {
        DUZ_MSG_HANDLE hHead = nullptr;
        DUZ_MSG_HANDLE hTail = nullptr;
    };
    std::uint32_t TakeFromOutgoing(std::uint32_t in_un32Max, DUZ_MSG_HANDLE* out_ahMsg);

    List mIncoming;                               // guarded by the main lock
    std::atomic<std::uint64_t> mun64Appended = 0; // written under the main lock

    alignas(64) DUZ_CRITICAL_SECTION mhReadLock = nullptr; // taken after the main lock
    List mOutgoing;                                        // guarded by mhReadLock
    std::atomic<std::uint64_t> mun64Taken = 0;             // written under mhReadLock
};
