// An event is one word that the kernel knows only while somebody sleeps on it. Every message sets an
// event and mostly nobody waits, so a set without a sleeper must not cost a lock or a system call.
#include "utillib/DuzPlatform.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <ctime>
#include <new>
#include <thread>

namespace {

enum State : std::uint32_t {
    Clear,
    Set,
    Awaited, // clear, and somebody may sleep: the next set has to wake them
};

} // namespace

struct DuzEvent {
    std::atomic<std::uint32_t> mun32State;
    // Threads in the slow part of a wait. Only the destruction reads it: they look at the state once more
    // after they wake.
    std::atomic<std::uint32_t> mun32NbWaiters{0};
};

static_assert(sizeof(std::atomic<std::uint32_t>) == 4 && std::atomic<std::uint32_t>::is_always_lock_free);

namespace {

void WakeAll(std::atomic<std::uint32_t>* pState)
{
    syscall(SYS_futex, pState, FUTEX_WAKE_PRIVATE, INT_MAX, nullptr, nullptr, 0);
}

// Sleeps while the state is Awaited, at most until the deadline on the monotonic clock (null: no limit).
int Sleep(std::atomic<std::uint32_t>* pState, const timespec* pDeadline)
{
    const long result = syscall(SYS_futex, pState, FUTEX_WAIT_BITSET_PRIVATE, std::uint32_t{Awaited},
                                pDeadline, nullptr, FUTEX_BITSET_MATCH_ANY);
    return result == 0 ? 0 : errno;
}

timespec DeadlineIn(std::uint32_t un32Ms)
{
    timespec deadline{};
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += un32Ms / 1000;
    deadline.tv_nsec += static_cast<long>(un32Ms % 1000) * 1'000'000;
    if (deadline.tv_nsec >= 1'000'000'000) {
        deadline.tv_sec += 1;
        deadline.tv_nsec -= 1'000'000'000;
    }
    return deadline;
}

DUZ_RESULT SleepUntilSet(std::atomic<std::uint32_t>& state, const timespec* pDeadline)
{
    for (;;) {
        std::uint32_t un32State = state.load();
        if (un32State == Set)
            return DUZ_RESULT_OK;
        if (un32State == Clear && !state.compare_exchange_strong(un32State, Awaited))
            continue;
        switch (Sleep(&state, pDeadline)) {
        case 0:
        case EAGAIN: // set, or set and reset, before the kernel looked
        case EINTR:
            break;
        case ETIMEDOUT:
            return state.load() == Set ? DUZ_RESULT_OK : DUZ_RESULT_TIMEOUT;
        default:
            return DUZ_RESULT_FAIL;
        }
    }
}

} // namespace

DUZ_RESULT DUZ_EVENT_CREATE(DUZ_EVENT* out_phEvent, std::uint32_t in_un32InitialState)
{
    *out_phEvent = new (std::nothrow) DuzEvent{in_un32InitialState ? Set : Clear};
    return *out_phEvent ? DUZ_RESULT_OK : DUZ_RESULT_NOT_ENOUGH_MEMORY;
}

DUZ_RESULT DUZ_EVENT_SET(DUZ_EVENT in_hEvent)
{
    std::atomic<std::uint32_t>* const pState = &in_hEvent->mun32State;
    if (pState->load() == Set)
        return DUZ_RESULT_OK;
    // After the exchange a waiter may already have returned and destroyed the event: only its address is
    // still used, and a wake-up at an address without sleepers does nothing.
    if (pState->exchange(Set) == Awaited)
        WakeAll(pState);
    return DUZ_RESULT_OK;
}

void DUZ_EVENT_RESET(DUZ_EVENT in_hEvent)
{
    // Awaited is clear already, and has to stay: its sleepers need the wake-up of the next set.
    std::uint32_t un32State = Set;
    if (in_hEvent->mun32State.load() == Set)
        in_hEvent->mun32State.compare_exchange_strong(un32State, Clear);
}

bool DUZ_EVENT_IS_SET(DUZ_EVENT in_hEvent)
{
    return in_hEvent->mun32State.load() == Set;
}

DUZ_RESULT DUZ_EVENT_WAIT(DUZ_EVENT in_hEvent, std::uint32_t in_un32TimeoutMs)
{
    if (in_hEvent->mun32State.load() == Set)
        return DUZ_RESULT_OK;
    if (in_un32TimeoutMs == 0)
        return DUZ_RESULT_TIMEOUT;

    in_hEvent->mun32NbWaiters.fetch_add(1);
    DUZ_RESULT result;
    if (in_un32TimeoutMs == DUZ_INFINITE) {
        result = SleepUntilSet(in_hEvent->mun32State, nullptr);
    } else {
        const timespec deadline = DeadlineIn(in_un32TimeoutMs);
        result = SleepUntilSet(in_hEvent->mun32State, &deadline);
    }
    in_hEvent->mun32NbWaiters.fetch_sub(1);
    return result;
}

DUZ_RESULT DUZ_EVENT_DESTROY(DUZ_EVENT in_hEvent)
{
    if (!in_hEvent)
        return DUZ_RESULT_OK;
    DUZ_EVENT_SET(in_hEvent);
    // The woken threads are on their way out. Sleeping instead of yielding lets them run even when this
    // thread has a real-time priority and they have not.
    while (in_hEvent->mun32NbWaiters.load() != 0)
        std::this_thread::sleep_for(std::chrono::microseconds(50));
    delete in_hEvent;
    return DUZ_RESULT_OK;
}
