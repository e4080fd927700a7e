// A mutex with priority inheritance hands itself over to the thread that has waited longest, through the
// kernel, and stays unused until that thread runs. Under contention by threads of equal priority everybody
// then waits for wake-ups. So a thread first tries for a while by itself, spinning and then sleeping as with
// an ordinary mutex, and queues at the mutex only when nobody has woken it for a millisecond: then somebody
// of lower priority may hold it up, and inherits. It also does when others have been faster too often.
#include "utillib/DuzPlatform.h"

#include <linux/futex.h>
#include <pthread.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <ctime>
#include <memory>
#include <new>

struct DuzCriticalSection {
    pthread_mutex_t mMutex;
    std::atomic<std::uint32_t> mun32NbSleepers{0};
    std::atomic<std::uint32_t> mun32NbWakes{0}; // what the sleepers sleep on
    // One sleeper has been woken and has not tried yet: more would only get into each other's way.
    std::atomic<bool> mfWaking{false};
    // Only for those who spin, so that they don't pull the mutex away from its holder.
    alignas(64) std::atomic<bool> mfTaken{false};
};

namespace {

constexpr int SPINS = 50;
constexpr int WAKES = 16; // after which a sleeper that always comes too late queues
constexpr long SLEEP_NS = 1'000'000;

// Priority inheritance is a wish: a platform that refuses it, in the attributes or only when the mutex is
// made, still gets a recursive lock.
bool InitRecursive(pthread_mutex_t* pMutex, bool fInheritPriority)
{
    pthread_mutexattr_t attributes;
    if (pthread_mutexattr_init(&attributes) != 0)
        return false;
    bool fOk = pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE) == 0;
    if (fOk && fInheritPriority)
        (void)pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    fOk = fOk && pthread_mutex_init(pMutex, &attributes) == 0;
    pthread_mutexattr_destroy(&attributes);
    return fOk;
}

bool TrySpinning(DuzCriticalSection& io_Section)
{
    for (int i = 0; i < SPINS; ++i) {
        if (!io_Section.mfTaken.load(std::memory_order_relaxed) &&
            pthread_mutex_trylock(&io_Section.mMutex) == 0)
            return true;
        __builtin_ia32_pause();
    }
    return false;
}

bool TrySleeping(DuzCriticalSection& io_Section)
{
    const timespec timeout{0, SLEEP_NS};
    bool fGot = false;
    bool fTimeout = false;
    io_Section.mun32NbSleepers.fetch_add(1);
    for (int i = 0; i < WAKES && !fGot && !fTimeout; ++i) {
        const std::uint32_t un32NbWakes = io_Section.mun32NbWakes.load();
        io_Section.mfWaking.store(false);
        fGot = TrySpinning(io_Section);
        if (!fGot)
            fTimeout = syscall(SYS_futex, &io_Section.mun32NbWakes, FUTEX_WAIT_PRIVATE, un32NbWakes, &timeout,
                               nullptr, 0) != 0 &&
                       errno == ETIMEDOUT;
    }
    io_Section.mfWaking.store(false);
    io_Section.mun32NbSleepers.fetch_sub(1);
    return fGot;
}

} // namespace

DUZ_RESULT DUZ_CRITICAL_SECTION_CREATE(DUZ_CRITICAL_SECTION* out_phSection)
{
    *out_phSection = nullptr;
    std::unique_ptr<DuzCriticalSection> section(new (std::nothrow) DuzCriticalSection{});
    if (!section)
        return DUZ_RESULT_NOT_ENOUGH_MEMORY;
    if (!InitRecursive(&section->mMutex, true) && !InitRecursive(&section->mMutex, false))
        return DUZ_RESULT_FAIL;
    *out_phSection = section.release();
    return DUZ_RESULT_OK;
}

DUZ_RESULT DUZ_CRITICAL_SECTION_DESTROY(DUZ_CRITICAL_SECTION in_hSection)
{
    if (in_hSection) {
        pthread_mutex_destroy(&in_hSection->mMutex);
        delete in_hSection;
    }
    return DUZ_RESULT_OK;
}

int DUZ_CRITICAL_SECTION_ENTER(DUZ_CRITICAL_SECTION in_hSection)
{
    int nResult = 0;
    if (pthread_mutex_trylock(&in_hSection->mMutex) != 0 && !TrySpinning(*in_hSection) &&
        !TrySleeping(*in_hSection))
        nResult = pthread_mutex_lock(&in_hSection->mMutex);
    in_hSection->mfTaken.store(true, std::memory_order_relaxed);
    return nResult;
}

int DUZ_CRITICAL_SECTION_LEAVE(DUZ_CRITICAL_SECTION in_hSection)
{
    // Once the mutex is free its next holder may destroy the section: nothing of it is touched any more then.
    // Whoever goes to sleep too late to be seen here has the mutex before that, because it spins first.
    std::atomic<std::uint32_t>* const pWakes = &in_hSection->mun32NbWakes;
    const bool fWake = in_hSection->mun32NbSleepers.load(std::memory_order_relaxed) != 0 &&
                       !in_hSection->mfWaking.exchange(true);
    if (fWake)
        pWakes->fetch_add(1);
    // Wrong after an inner level is left; then it costs the spinning threads some attempts.
    in_hSection->mfTaken.store(false, std::memory_order_relaxed);
    const int nResult = pthread_mutex_unlock(&in_hSection->mMutex);
    if (fWake)
        syscall(SYS_futex, pWakes, FUTEX_WAKE_PRIVATE, 1, nullptr, nullptr, 0);
    return nResult;
}
