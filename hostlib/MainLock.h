// The library's main lock, and what is put off until it is given up.
//
// A thread that is woken while the waker still holds the lock runs straight into it. So events are noted
// while the lock is held and set when its outermost holder leaves. Messages that applications release are
// collected in the same way and freed in one go by whoever leaves the lock next.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzLockOwner.h"
#include "utillib/DuzPlatform.h"

#include <array>
#include <atomic>

constexpr std::uint32_t DUZ_MAX_DEFERRED_EVENTS = 128;
constexpr std::uint32_t DUZ_MAX_MESSAGES_TO_RELEASE = 2048;

struct DuzBufHeader;

// Tells where the block belongs, so that it can go there without being read: it lies in the releasing
// processor's cache.
struct DuzReleasedMessage {
    DuzBufHeader* pBlock;
    std::uint32_t un32PoolIndex;
    std::uint32_t un32ListGeneration;
};

struct DuzMainLock {
    DUZ_CRITICAL_SECTION hCriticalSection = nullptr;
    std::uint32_t un32Depth = 0; // guarded by hCriticalSection
    DuzLockOwner Owner; // so that entering again costs no more than a look

    // Guards the events to set; taken after the main lock.
    DUZ_CRITICAL_SECTION hEventsToSetCriticalSection = nullptr;
    std::atomic<std::uint32_t> un32NbEventsToSet = 0;
    std::array<DUZ_EVENT, DUZ_MAX_DEFERRED_EVENTS> ahEventsToSet{};
    std::atomic<std::uint32_t> un32NbSettingEvents = 0; // threads that set some right now

    DUZ_CRITICAL_SECTION hMessagesToReleaseCriticalSection = nullptr;
    std::atomic<std::uint32_t> un32NbMessagesToRelease = 0;
    std::array<DuzReleasedMessage, DUZ_MAX_MESSAGES_TO_RELEASE> aMessagesToRelease{};
};

void DUZ_HOSTLIB_CRITICAL_SECTION_ENTER(DUZ_LIB_HANDLE in_hLib);
void DUZ_HOSTLIB_CRITICAL_SECTION_LEAVE(DUZ_LIB_HANDLE in_hLib);
// Sets the event when the calling thread gives the main lock up; at once when it doesn't hold it, or when too
// many events wait already.
void DUZ_HOSTLIB_EVENT_SET(DUZ_LIB_HANDLE in_hLib, DUZ_EVENT in_hEvent);
void DUZ_HOSTLIB_EVENT_DESTROY(DUZ_LIB_HANDLE in_hLib, DUZ_EVENT* io_phEvent);

class DuzMainGuard {
  public:
    explicit DuzMainGuard(DUZ_LIB_HANDLE in_hLib) : mhLib(in_hLib)
    {
        DUZ_HOSTLIB_CRITICAL_SECTION_ENTER(mhLib);
    }
    ~DuzMainGuard() { DUZ_HOSTLIB_CRITICAL_SECTION_LEAVE(mhLib); }
    DuzMainGuard(const DuzMainGuard&) = delete;
    DuzMainGuard& operator=(const DuzMainGuard&) = delete;

  private:
    DUZ_LIB_HANDLE mhLib;
};

// Gives up every level of the lock that this thread holds, and takes them all back at the end of the
// scope: around callbacks into the application and around every wait. Whatever was looked up before must
// be looked up again afterwards.
class DuzMainRelease {
  public:
    explicit DuzMainRelease(DUZ_LIB_HANDLE in_hLib);
    ~DuzMainRelease();
    DuzMainRelease(const DuzMainRelease&) = delete;
    DuzMainRelease& operator=(const DuzMainRelease&) = delete;

  private:
    DUZ_LIB_HANDLE mhLib;
    std::uint32_t mun32Levels;
};
