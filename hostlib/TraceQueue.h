// Lines on their way to the trace thread, and the outputs that they end in.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "utillib/DuzPlatform.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <memory>
#include <thread>

constexpr std::uint32_t DUZ_MAX_QUEUED_TRACES = 2048;
constexpr std::uint32_t DUZ_MAX_TRACE_LENGTH = 2046;

struct DuzTraceLine {
    std::uint32_t un32Level = 0;
    std::unique_ptr<char[]> pszText;
};

struct DuzTraceQueue {
    // Serialises the outputs, and guards them and their callbacks in the library's parameters. The callbacks
    // run with it held.
    DUZ_CRITICAL_SECTION hPrintCriticalSection = nullptr;
    std::FILE* pErrorStream = nullptr;
    // The thread that runs a print callback now. A line that the callback causes is not given to a callback
    // again: one that logs would never come to an end.
    std::atomic<std::thread::id> CallbackThread;

    // Traces below it go nowhere; above every level while there is no output for traces.
    std::atomic<std::uint64_t> un64LowestTraceLevel = 1ull << 32;

    DUZ_CRITICAL_SECTION hTraceQueueCriticalSection = nullptr; // guards what follows
    std::array<DuzTraceLine, DUZ_MAX_QUEUED_TRACES> aLines;
    std::uint32_t un32Count = 0;
    std::uint32_t un32NbDropped = 0;
    bool fRunning = false; // while it isn't, lines are printed by the thread that logs them

    DUZ_THREAD hThread = nullptr;
    DUZ_EVENT hWakeEvent = nullptr;
};

// Takes the outputs over from the library's parameters, under the print lock.
void DuzTraceOutputsUpdate(DUZ_LIB_HANDLE in_hLib);
// Whether the calling thread runs one of this library's print callbacks.
bool DuzIsPrintCallback(DUZ_LIB_HANDLE in_hLib);

// Without a trace thread the library works too, so there is no failure.
void DuzTraceThreadStart(DUZ_LIB_HANDLE in_hLib);
// Returns when every queued line is printed. Without the main lock: a print callback may be waiting for it.
void DuzTraceThreadStop(DUZ_LIB_HANDLE in_hLib);

// Sends what pools of buffers complain about to this library's error lines, unless another one has them.
void DuzPoolPrintersInstall(DUZ_LIB_HANDLE in_hLib);
void DuzPoolPrintersRemove(DUZ_LIB_HANDLE in_hLib);
