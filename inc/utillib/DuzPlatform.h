// What every library needs of the operating system: a recursive lock, an event that stays set until it
// is reset, threads that start through one entry, one clock for the process, and random numbers.
#pragma once

#include "utillib/DuzResult.h"

#include <cstdint>

constexpr std::uint32_t DUZ_INFINITE = 0xFFFFFFFF;

// --- Critical section -----------------------------------------------------------------------------
// Recursive; a holder of low priority is raised while a thread of higher priority waits, where the
// platform can do that.
struct DuzCriticalSection;
using DUZ_CRITICAL_SECTION = DuzCriticalSection*;

DUZ_RESULT DUZ_CRITICAL_SECTION_CREATE(DUZ_CRITICAL_SECTION* out_phSection);
DUZ_RESULT DUZ_CRITICAL_SECTION_DESTROY(DUZ_CRITICAL_SECTION in_hSection);
int DUZ_CRITICAL_SECTION_ENTER(DUZ_CRITICAL_SECTION in_hSection);
int DUZ_CRITICAL_SECTION_LEAVE(DUZ_CRITICAL_SECTION in_hSection);

// Holds a critical section for a scope. A null section is no lock.
class DuzSectionGuard {
  public:
    explicit DuzSectionGuard(DUZ_CRITICAL_SECTION in_hSection) : mhSection(in_hSection)
    {
        if (mhSection)
            DUZ_CRITICAL_SECTION_ENTER(mhSection);
    }
    ~DuzSectionGuard()
    {
        if (mhSection)
            DUZ_CRITICAL_SECTION_LEAVE(mhSection);
    }
    DuzSectionGuard(const DuzSectionGuard&) = delete;
    DuzSectionGuard& operator=(const DuzSectionGuard&) = delete;

  private:
    DUZ_CRITICAL_SECTION mhSection;
};

// --- Event ----------------------------------------------------------------------------------------
struct DuzEvent;
using DUZ_EVENT = DuzEvent*;

DUZ_RESULT DUZ_EVENT_CREATE(DUZ_EVENT* out_phEvent, std::uint32_t in_un32InitialState);
DUZ_RESULT DUZ_EVENT_SET(DUZ_EVENT in_hEvent);
void DUZ_EVENT_RESET(DUZ_EVENT in_hEvent);
bool DUZ_EVENT_IS_SET(DUZ_EVENT in_hEvent);
// DUZ_RESULT_OK, DUZ_RESULT_TIMEOUT or DUZ_RESULT_FAIL. Never clears the event: whoever waits for the
// next occurrence resets it first, under the lock of the state that the event guards.
DUZ_RESULT DUZ_EVENT_WAIT(DUZ_EVENT in_hEvent, std::uint32_t in_un32TimeoutMs);
// Wakes whoever still waits. The owner makes sure that nobody starts to wait any more.
DUZ_RESULT DUZ_EVENT_DESTROY(DUZ_EVENT in_hEvent);

// --- Thread ---------------------------------------------------------------------------------------
struct DuzThread;
using DUZ_THREAD = DuzThread*;
using DUZ_THREAD_ENTRY = std::uint32_t (*)(void* in_pArgument);

// High and Highest are round-robin real-time priorities; where the platform refuses them the thread runs
// at the normal one.
enum class DuzThreadPriority { Normal, High, Highest };

// On failure the handle is null, so that nobody joins a thread that never ran.
DUZ_RESULT DUZ_THREAD_CREATE_ACTUAL(DUZ_THREAD* out_phThread, DUZ_THREAD_ENTRY in_pFctEntry,
                                    void* in_pArgument,
                                    DuzThreadPriority in_Priority = DuzThreadPriority::Normal);
// Waits for the end of the thread, frees its record, clears the handle.
DUZ_RESULT DUZ_THREAD_JOIN(DUZ_THREAD* io_phThread, std::uint32_t* out_pun32Result = nullptr);

// --- Clock, random numbers, file names ------------------------------------------------------------
// Milliseconds of one clock for the whole process, which hides backward steps of less than a second.
std::uint64_t DuzGetClock64();
// The same, cut to 32 bits: it wraps after 49.7 days, so compare differences only.
std::uint32_t DUZGetClock();

// 0 to 2^31 - 1
std::uint32_t DUZ_RAND();

// The base name inside a path, as log lines show source files.
const char* DuzFileNameFromPath(const char* in_pszPath);
