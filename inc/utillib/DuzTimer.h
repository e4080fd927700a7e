// A timer wheel: at most one timer for each of the caller's contexts, handed back when the owner polls.
//
// The wheel has no clock, thread or lock. The owner passes the time in milliseconds of its own clock, which
// may wrap, to every call, and guards the wheel. A context is known by its address; the wheel never reads
// it, and writes nothing but its usage flag when the owner asks for one.
#pragma once

#include "utillib/DuzResult.h"

#include <cstdint>

struct DuzTimer;
using DUZ_TIMER_HANDLE = DuzTimer*;

constexpr std::uint32_t DUZ_TIMER_NO_USAGE_FLAG = 0xFFFFFFFF;

// Null for a resolution of 0, a delay that isn't positive as a signed number, more than 0x100000 timers, or
// when memory is short. With 0 timers the wheel grows as needed.
DUZ_TIMER_HANDLE DUZTimerCreate(std::uint32_t in_un32MaxTimers, std::uint32_t in_un32ResolutionMs,
                                std::uint32_t in_un32MaxDelayMs, std::uint32_t in_un32StartTimeMs);
DUZ_RESULT DUZTimerDestroy(DUZ_TIMER_HANDLE in_hTimer);
DUZ_RESULT DUZTimerResize(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32MaxTimers);
// The byte at this offset in each context is 1 while its timer is armed, else 0.
DUZ_RESULT DUZTimerSetUsageFlagOffset(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32Offset);

// Disarm a context before arming it again: DUZ_RESULT_OUT_OF_RESOURCE for one that is armed, as for a full
// wheel. A time beyond the longest delay gives DUZ_RESULT_OUT_OF_RANGE, or with the clamp flag the longest
// delay.
DUZ_RESULT DUZTimerInsert(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32ExpireTimeMs, void* in_pContext);
DUZ_RESULT DUZTimerInsertNormalized(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32ExpireTimeMs,
                                    void* in_pContext, bool in_fClamp);
DUZ_RESULT DUZTimerRemove(DUZ_TIMER_HANDLE in_hTimer, void* in_pContext);
// DUZ_RESULT_OK while the context is armed, else DUZ_RESULT_NOT_FOUND.
DUZ_RESULT DUZTimerFind(DUZ_TIMER_HANDLE in_hTimer, void* in_pContext);

// Disarms the expired timers and writes their contexts to the array, whose size comes in with the count.
// DUZ_RESULT_BUFFER_TOO_SMALL: there are more, poll again. Without an array they are only counted.
DUZ_RESULT DUZTimerPoll(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32NowMs, std::uint32_t* io_pun32Count,
                        void** out_ppContexts);
// How many milliseconds the owner may wait before the next poll.
std::uint32_t DUZTimerGetNextExpireTime(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t in_un32NowMs);

DUZ_RESULT DUZTimerGetUsage(DUZ_TIMER_HANDLE in_hTimer, std::uint32_t* out_pun32Free,
                            std::uint32_t* out_pun32Used);
std::uint32_t DUZTimerGetReqMemory(std::uint32_t in_un32MaxTimers, std::uint32_t in_un32ResolutionMs,
                                   std::uint32_t in_un32MaxDelayMs);
