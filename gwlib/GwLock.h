// The instance lock, and what waits until it is given up: wake-ups of the library's threads, which would run
// into the lock otherwise, and log lines and messages to free, since the owner's callbacks may call the
// library.
//
// The lock is never taken twice by one thread: public functions take it, internal ones run under it.
#pragma once

#include "gwlib/DuzGwLib.h"
#include "utillib/DuzLockOwner.h"
#include "utillib/DuzPlatform.h"

#include <cstdint>
#include <string>
#include <vector>

struct DuzGwLogLine {
    std::uint32_t un32Level; // DUZ_GW_LOG_ERROR: for the error callback
    std::string strText;
};
constexpr std::uint32_t DUZ_GW_LOG_ERROR = 0;

struct DuzGwLock {
    DUZ_CRITICAL_SECTION hCriticalSection = nullptr;
    DuzLockOwner Owner;
    // Guarded by the lock.
    std::uint32_t un32Wakes = 0; // bits of DuzGwThreadId
    std::vector<DuzGwLogLine> Lines;
    std::vector<void*> MsgsToFree;
};

void DuzGwLibLockEnter(DuzGwLibContext* in_pContext);
void DuzGwLibLockLeave(DuzGwLibContext* in_pContext);

class DuzGwGuard {
  public:
    explicit DuzGwGuard(DuzGwLibContext* in_pContext) : mpContext(in_pContext)
    {
        DuzGwLibLockEnter(mpContext);
    }
    ~DuzGwGuard() { DuzGwLibLockLeave(mpContext); }
    DuzGwGuard(const DuzGwGuard&) = delete;
    DuzGwGuard& operator=(const DuzGwGuard&) = delete;

  private:
    DuzGwLibContext* mpContext;
};

// Gives the lock back for a scope: around callbacks and waits. Look up again afterwards what was looked up
// before, or hold on to it with a reference of its own.
class DuzGwRelease {
  public:
    explicit DuzGwRelease(DuzGwLibContext* in_pContext) : mpContext(in_pContext)
    {
        DuzGwLibLockLeave(mpContext);
    }
    ~DuzGwRelease() { DuzGwLibLockEnter(mpContext); }
    DuzGwRelease(const DuzGwRelease&) = delete;
    DuzGwRelease& operator=(const DuzGwRelease&) = delete;

  private:
    DuzGwLibContext* mpContext;
};

// With or without the lock. Levels run from 1, the most detailed, to 9.
void DuzGwLibTrace(DuzGwLibContext* in_pContext, std::uint32_t in_un32Level, const char* in_pszFormat, ...)
    __attribute__((format(printf, 3, 4)));
void DuzGwLibError(DuzGwLibContext* in_pContext, const char* in_pszFormat, ...)
    __attribute__((format(printf, 2, 3)));
// A failed system call: "TEXT, errno = N (its text)".
void DuzGwLibErrnoError(DuzGwLibContext* in_pContext, int in_nErrno, const char* in_pszFormat, ...)
    __attribute__((format(printf, 3, 4)));
