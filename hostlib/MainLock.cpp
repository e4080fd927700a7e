#include "MainLock.h"

#include "LibContext.h"
#include "MsgBufferCache.h"

#include <algorithm>
#include <chrono>
#include <span>
#include <thread>
#include <utility>

namespace {

void Take(DuzMainLock& io_Lock, std::uint32_t in_un32Levels)
{
    DUZ_CRITICAL_SECTION_ENTER(io_Lock.hCriticalSection);
    io_Lock.Owner.Set();
    io_Lock.un32Depth = in_un32Levels;
}

void Give(DuzMainLock& io_Lock)
{
    io_Lock.un32Depth = 0;
    io_Lock.Owner.Clear();
    DUZ_CRITICAL_SECTION_LEAVE(io_Lock.hCriticalSection);
}

void GiveWithAllThatWaits(DUZ_LIB_HANDLE in_hLib)
{
    DuzMainLock& Lock = in_hLib->MainLock;
    if (Lock.un32NbMessagesToRelease.load(std::memory_order_relaxed) > 0)
        DuzFreeReleasedMessages(in_hLib);
    if (Lock.un32NbEventsToSet.load(std::memory_order_relaxed) == 0) {
        Give(Lock);
        return;
    }
    // Setting an event may wake a thread, which takes long compared to all else that is done with the main
    // lock held. So nobody has to wait for it but who destroys an event.
    std::array<DUZ_EVENT, DUZ_MAX_DEFERRED_EVENTS> ahEvents;
    std::uint32_t un32Nb = 0;
    {
        DuzSectionGuard guard(Lock.hEventsToSetCriticalSection);
        un32Nb = Lock.un32NbEventsToSet.exchange(0, std::memory_order_relaxed);
        std::copy_n(Lock.ahEventsToSet.begin(), un32Nb, ahEvents.begin());
        Lock.un32NbSettingEvents.fetch_add(1);
    }
    Give(Lock);
    for (const DUZ_EVENT hEvent : std::span(ahEvents).first(un32Nb)) {
        if (hEvent)
            DUZ_EVENT_SET(hEvent);
    }
    Lock.un32NbSettingEvents.fetch_sub(1);
}

} // namespace

void DUZ_HOSTLIB_CRITICAL_SECTION_ENTER(DUZ_LIB_HANDLE in_hLib)
{
    DuzMainLock& Lock = in_hLib->MainLock;
    if (Lock.Owner.IsThisThread())
        ++Lock.un32Depth;
    else
        Take(Lock, 1);
}

void DUZ_HOSTLIB_CRITICAL_SECTION_LEAVE(DUZ_LIB_HANDLE in_hLib)
{
    DuzMainLock& Lock = in_hLib->MainLock;
    if (Lock.un32Depth > 1)
        --Lock.un32Depth;
    else
        GiveWithAllThatWaits(in_hLib);
}

void DUZ_HOSTLIB_EVENT_SET(DUZ_LIB_HANDLE in_hLib, DUZ_EVENT in_hEvent)
{
    DuzMainLock& Lock = in_hLib->MainLock;
    if (Lock.Owner.IsThisThread()) {
        // Events are reset under the main lock, so that this one stays as it is.
        if (DUZ_EVENT_IS_SET(in_hEvent))
            return;
        DuzSectionGuard guard(Lock.hEventsToSetCriticalSection);
        const std::uint32_t un32Nb = Lock.un32NbEventsToSet.load(std::memory_order_relaxed);
        const auto Deferred = std::span(Lock.ahEventsToSet).first(un32Nb);
        if (std::ranges::find(Deferred, in_hEvent) != Deferred.end())
            return;
        if (un32Nb < DUZ_MAX_DEFERRED_EVENTS) {
            Lock.ahEventsToSet[un32Nb] = in_hEvent;
            Lock.un32NbEventsToSet.store(un32Nb + 1, std::memory_order_relaxed);
            return;
        }
    }
    // Too many wait already, or nobody is about to give the lock up.
    DUZ_EVENT_SET(in_hEvent);
}

void DUZ_HOSTLIB_EVENT_DESTROY(DUZ_LIB_HANDLE in_hLib, DUZ_EVENT* io_phEvent)
{
    const DUZ_EVENT hEvent = std::exchange(*io_phEvent, nullptr);
    if (!hEvent)
        return;
    DuzMainLock& Lock = in_hLib->MainLock;
    {
        DuzSectionGuard guard(Lock.hEventsToSetCriticalSection);
        const std::uint32_t un32Nb = Lock.un32NbEventsToSet.load(std::memory_order_relaxed);
        std::ranges::replace(std::span(Lock.ahEventsToSet).first(un32Nb), hEvent, DUZ_EVENT{});
        // With this lock held nobody begins to set events.
        while (Lock.un32NbSettingEvents.load() > 0)
            std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    DUZ_EVENT_DESTROY(hEvent);
}

DuzMainRelease::DuzMainRelease(DUZ_LIB_HANDLE in_hLib)
    : mhLib(in_hLib), mun32Levels(in_hLib->MainLock.Owner.IsThisThread() ? in_hLib->MainLock.un32Depth : 0)
{
    if (mun32Levels > 0)
        GiveWithAllThatWaits(mhLib);
}

DuzMainRelease::~DuzMainRelease()
{
    if (mun32Levels > 0)
        Take(mhLib->MainLock, mun32Levels);
}
