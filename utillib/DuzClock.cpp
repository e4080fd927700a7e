#include "DuzClock.h"

#include "utillib/DuzPlatform.h"

#include <sys/time.h>

#include <ctime>

std::uint64_t DuzGetClock64()
{
    static std::atomic<std::uint64_t> sun64Last{0};

    timespec now{};
    if (clock_gettime(CLOCK_MONOTONIC, &now) != 0 && clock_gettime(CLOCK_REALTIME, &now) != 0) {
        timeval time{};
        gettimeofday(&time, nullptr);
        return static_cast<std::uint64_t>(time.tv_sec) * 1000 +
               static_cast<std::uint64_t>(time.tv_usec) / 1000;
    }
    return DuzClockFollow(sun64Last, static_cast<std::uint64_t>(now.tv_sec) * 1000 +
                                         static_cast<std::uint64_t>(now.tv_nsec) / 1'000'000);
}

std::uint32_t DUZGetClock()
{
    return static_cast<std::uint32_t>(DuzGetClock64());
}
