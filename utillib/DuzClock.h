// The rule by which the process's clock follows the platform's, apart from reading it.
#pragma once

#include <atomic>
#include <cstdint>

// The time to report when the platform says un64Now. A step back of less than a second is hidden by
// repeating the last time; a larger one is real and taken over.
inline std::uint64_t DuzClockFollow(std::atomic<std::uint64_t>& last, std::uint64_t un64Now)
{
    std::uint64_t un64Last = last.load(std::memory_order_relaxed);
    // Within one millisecond nothing is written, so that threads that poll the clock share its cache line.
    while (un64Now != un64Last) {
        if (un64Now < un64Last && un64Last - un64Now < 1000)
            return un64Last;
        if (last.compare_exchange_weak(un64Last, un64Now, std::memory_order_relaxed))
            break;
    }
    return un64Now;
}
