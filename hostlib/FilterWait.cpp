// How threads wait on a filter, and what ends their waiting.
//
// The event of a filter stays set until somebody resets it, and any reader may do that before it blocks. A
// reader that a wake has reached but that hasn't run yet would then sleep on. So nobody resets the event as
// long as such readers are left.
#include "Deadline.h"
#include "LibContext.h"

#include <chrono>
#include <thread>

namespace {

// The threads waited for have already been woken. Sleeping instead of yielding lets them run even when this
// thread has a real-time priority and they have not.
void LetOthersRun(DUZ_LIB_HANDLE in_hLib)
{
    DuzMainRelease release(in_hLib);
    std::this_thread::sleep_for(std::chrono::microseconds(50));
}

} // namespace

std::uint64_t DuzThisThread()
{
    static std::atomic<std::uint64_t> sun64Last{0};
    thread_local const std::uint64_t tun64This = ++sun64Last;
    return tun64This;
}

DUZ_RESULT DuzFilterWait(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter,
                         std::uint64_t in_un64DeadlineMs)
{
    for (;;) {
        if (in_pFilter->fDying || !in_pFilter->fActive)
            return DUZ_RESULT_API_INVALID_FIL_HANDLE;
        if (!in_pFilter->Queue.IsEmpty())
            return DUZ_RESULT_API_OK;
        if (in_pFilter->fWakePending) {
            in_pFilter->fWakePending = false;
            return in_pFilter->WakeResult;
        }
        const std::uint32_t un32TimeoutMs = DuzTimeUntil(in_un64DeadlineMs);
        if (un32TimeoutMs == 0)
            return DUZ_RESULT_API_TIMEOUT;
        if (in_pFilter->un32NbWoken > 0) {
            LetOthersRun(in_hLib);
            continue;
        }

        // A sender queues its message and then looks whether somebody is blocked. So this thread says that it
        // is, and then looks at the queue once more.
        const std::uint64_t un64WakeGeneration = in_pFilter->un64WakeGeneration;
        ++in_pFilter->un32NbBlocked;
        DUZ_EVENT_RESET(in_pFilter->hEvent);
        if (!in_pFilter->Queue.IsEmpty()) {
            if (--in_pFilter->un32NbBlocked > 0) // the event may have been set for them
                DUZ_EVENT_SET(in_pFilter->hEvent);
            return DUZ_RESULT_API_OK;
        }
        {
            DuzMainRelease release(in_hLib);
            (void)DUZ_EVENT_WAIT(in_pFilter->hEvent, un32TimeoutMs);
        }
        --in_pFilter->un32NbBlocked;
        if (un64WakeGeneration != in_pFilter->un64WakeGeneration) {
            --in_pFilter->un32NbWoken;
            // The peer may have answered just before it went.
            if (in_pFilter->fImplicit && !in_pFilter->Queue.IsEmpty())
                continue;
            return in_pFilter->WakeResult;
        }
    }
}

void DuzFilterWake(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, DUZ_RESULT in_Result)
{
    in_pFilter->WakeResult = in_Result;
    if (in_pFilter->un32NbBlocked == 0) {
        in_pFilter->fWakePending = true;
        return;
    }
    ++in_pFilter->un64WakeGeneration;
    in_pFilter->un32NbWoken = in_pFilter->un32NbBlocked;
    DUZ_HOSTLIB_EVENT_SET(in_hLib, in_pFilter->hEvent);
}

void DuzFilterExpelUsers(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    in_pFilter->fDying = true;
    if (in_pFilter->un32NbBlocked > 0)
        DuzFilterWake(in_hLib, in_pFilter, DUZ_RESULT_API_FILTER_AWAKENED);
    while (in_pFilter->un32NbUsers != 0)
        LetOthersRun(in_hLib);
}

void DuzHostAwakeImplictitFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer)
{
    for (DuzFilterContext* pFilter = in_hLib->Filters.Implicit.pFirst; pFilter; pFilter = pFilter->pNext)
        if (pFilter->un32NbParams > 0 && pFilter->aParams[0].hAdapter == in_pPeer->hPeer)
            DuzFilterWake(in_hLib, pFilter, DUZ_RESULT_API_ADA_NOT_READY);
}
