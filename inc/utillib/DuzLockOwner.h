// Which thread holds a lock, for locks that put things off until they are given up: only their holder may.
#pragma once

#include <atomic>

class DuzLockOwner {
  public:
    // By the holder, right after it took the lock and right before it gives it up.
    void Set() { mpMark.store(ThisThread(), std::memory_order_relaxed); }
    void Clear() { mpMark.store(nullptr, std::memory_order_relaxed); }
    // By anybody.
    bool IsThisThread() const { return mpMark.load(std::memory_order_relaxed) == ThisThread(); }

  private:
    static const void* ThisThread()
    {
        static constinit thread_local char tacMark = 0;
        return &tacMark;
    }
    std::atomic<const void*> mpMark = nullptr;
};
