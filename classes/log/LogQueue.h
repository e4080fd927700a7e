// What lies between the threads that log and the writer.
//
// The queue is there from the first line to the end of the process, whether the log is up or not: so threads
// may log at any time without a lock, and what comes before the log is up simply waits in it.
#pragma once

#include "classes/common/CKPCAFPipe.h"
#include "classes/log/CKPCAFLog.h"
#include "classes/log/CKPCAFLogTrace.h"

#include <atomic>
#include <cstdint>
#include <memory>

class LogQueue {
  public:
    static constexpr std::uint32_t MAX_LINES = 8192;
    static constexpr std::uint32_t MAX_EARLY_LINES = 1024;
    // With the terminator.
    static constexpr std::uint32_t MAX_TEXT = 2048;

    static LogQueue& Get();

    // --- For every thread ---------------------------------------------------------------------------------
    // Formats the line and puts it in the queue. A line that finds no place is counted and gives false.
    bool Put(_REVUD_SUBMODULE_TYPE subModule, _DUZ_TRACE_LEVEL level, char** ppszPrefixes,
             std::uint32_t un32NbPrefixes, const char* pszFormat, va_list args)
        __attribute__((format(printf, 6, 0)));
    bool Put(_REVUD_SUBMODULE_TYPE subModule, _DUZ_TRACE_LEVEL level, const char* pszFormat, ...)
        __attribute__((format(printf, 4, 5)));

    // On the standard streams, if no console is up and the line is an error or the echo is on. Left out, and
    // counted, while nobody reads there: that must neither stop the log nor keep the program from ending.
    void Echo(_DUZ_TRACE_LEVEL level, const char* pszText);
    void SetEcho(bool fEcho) { mfEcho.store(fEcho); }
    void SetConsoleUp(bool fUp) { mfConsoleUp.store(fUp); }

    // While there is no writer, only the first lines are kept, and Put itself echoes them.
    void SetWriterUp(bool fUp);

    // --- For the writer -----------------------------------------------------------------------------------
    // Calls use(line, fEarly) with the next line, if there is one.
    template <typename USE> bool TakeLine(USE&& use)
    {
        return mPipe.GetWith([&](Record& record) {
            use(CKPCAFLogLine{record.mLevel, record.mSubModule, record.mTime,
                              record.mpLongText ? record.mpLongText.get() : record.maText},
                record.mfEarly);
            record.mpLongText.reset();
        });
    }
    std::uint32_t GetNbLost() const { return mun32NbLost.load(); }
    std::uint32_t TakeNbLost() { return mun32NbLost.exchange(0); }
    // Returns when there is a line, after the time, or when woken.
    void Wait(std::uint32_t un32TimeoutMs) { mPipe.Wait(un32TimeoutMs); }
    void Wake() { mPipe.Wake(); }

  private:
    LogQueue() : mPipe(MAX_LINES) {}

    // Few lines are longer than the text here; those cost an allocation.
    struct Record {
        std::timespec mTime;
        _DUZ_TRACE_LEVEL mLevel;
        _REVUD_SUBMODULE_TYPE mSubModule;
        bool mfEarly;
        std::unique_ptr<char[]> mpLongText;
        char maText[208];
    };

    std::atomic<bool> mfWriterUp{false};
    std::atomic<bool> mfEcho{true};
    std::atomic<bool> mfConsoleUp{false};
    std::atomic<std::uint32_t> maun32NbNotEchoed[2]{}; // on standard output and standard error
    std::atomic<std::uint32_t> mun32NbEarly{0};
    alignas(64) std::atomic<std::uint32_t> mun32NbLost{0};
    CKPCAFPipe<Record> mPipe;
};
