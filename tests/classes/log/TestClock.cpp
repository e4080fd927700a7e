#include "TestClock.h"

#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>

static std::atomic<std::time_t> sOffset{0};

// Takes the place of the C library's for the whole program.
extern "C" int clock_gettime(clockid_t clock, std::timespec* out_pTime) noexcept
{
    if (clock != CLOCK_REALTIME)
        return static_cast<int>(syscall(SYS_clock_gettime, clock, out_pTime));
    timespec_get(out_pTime, TIME_UTC);
    out_pTime->tv_sec += sOffset.load(std::memory_order_relaxed);
    return 0;
}

void MoveClock(std::time_t seconds)
{
    sOffset += seconds;
}

void SetClock(std::time_t seconds)
{
    std::timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    MoveClock(seconds - now.tv_sec);
}
