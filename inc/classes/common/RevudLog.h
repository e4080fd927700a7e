// How the framework logs, seen from below: one call that every class can make, and the place where the log
// module above plugs itself in.
#pragma once

#include "utillib/DuzResult.h"
#include "utillib/DuzTraceLevel.h"

#include <cstdarg>
#include <cstdint>
#include <utility>

namespace REVUD {

// Receives every line, from any thread and unformatted, so that a line below the threshold costs nothing.
// It may be called while locks are held: it must not call back into the code that logs.
typedef void (*LOG_SINK)(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, va_list in_Args)
    __attribute__((format(printf, 2, 0)));

// Returns the sink that was there. Without one (null) the lines go to standard error. A thread that logs
// at this moment may still be in the old sink, which therefore has to stay callable.
LOG_SINK SetLogSink(LOG_SINK in_pFctSink);

// One line of the base sub-module.
void LogTrace(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, ...) __attribute__((format(printf, 2, 3)));

// The line that every failure leaves where it happens: function, reason, code, source file and line. Returns
// the code.
DUZ_RESULT LogFailure(const char* in_pszFunction, const char* in_pszReason, DUZ_RESULT in_Result,
                      const char* in_pszFile = __builtin_FILE(),
                      std::uint32_t in_un32Line = __builtin_LINE());

// For a catch (...) at the edge of a method that reports by code: logs the exception and returns its code.
// What is neither of the framework nor a matter of memory, length or range is thrown on.
DUZ_RESULT LogException(const char* in_pszFunction, const char* in_pszFile = __builtin_FILE(),
                        std::uint32_t in_un32Line = __builtin_LINE());

// Runs work that returns a result code; an exception becomes one.
template <typename WORK>
DUZ_RESULT CatchToResult(const char* in_pszFunction, WORK&& in_Work,
                         const char* in_pszFile = __builtin_FILE(),
                         std::uint32_t in_un32Line = __builtin_LINE())
{
    try {
        return std::forward<WORK>(in_Work)();
    } catch (...) {
        return LogException(in_pszFunction, in_pszFile, in_un32Line);
    }
}

} // namespace REVUD
