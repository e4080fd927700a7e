// Lines on their way to the trace thread.
#pragma once

#include "utillib/DuzPlatform.h"

#include <array>
#include <atomic>
#include <cstdio>
#include <memory>

constexpr std::uint32_t DUZ_MAX_QUEUED_TRACES = 2048;

struct DuzTraceLine {
    std::uint32_t un32Level = 0;
    std::unique_ptr<char[]> pszText;
};

struct DuzTraceQueue {
    // Serialises the outputs. Callbacks for printing run with it held.
    DUZ_CRITICAL_SECTION hPrintCriticalSection = nullptr;
    std::FILE* pErrorStream = nullptr; // guarded by the print lock

    DUZ_CRITICAL_SECTION hTraceQueueCriticalSection = nullptr; // guards what follows
    std::array<DuzTraceLine, DUZ_MAX_QUEUED_TRACES> aLines;
    std::uint32_t un32ReadIndex = 0;
    std::uint32_t un32Count = 0;
    std::uint32_t un32NbDropped = 0;
    std::array<char, 2047> acFormatted{};

    DUZ_THREAD hThread = nullptr;
    DUZ_EVENT hWakeEvent = nullptr;
    DUZ_EVENT hDoneEvent = nullptr;
    std::atomic<bool> fRunning = false;
    std::atomic<bool> fFinished = false;
};
