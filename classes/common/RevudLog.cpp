#include "classes/common/RevudLog.h"

#include "classes/common/CKPCAFException.h"
#include "utillib/DuzPlatform.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <new>
#include <stdexcept>

namespace {

// Format strings of the log end in a newline or not; a terminal wants exactly one. The whole line goes out
// in one piece, so that threads don't mix theirs.
__attribute__((format(printf, 2, 0))) void PrintToStandardError(_DUZ_TRACE_LEVEL, const char* pszFormat,
                                                                va_list args)
{
    const std::size_t length = std::strlen(pszFormat);
    const bool fEndsLine = length != 0 && pszFormat[length - 1] == '\n';
    flockfile(stderr);
    std::vfprintf(stderr, pszFormat, args);
    if (!fEndsLine)
        std::fputc('\n', stderr);
    funlockfile(stderr);
}

// Of the sink's type but for the attribute, which a template argument can't carry.
std::atomic<void (*)(_DUZ_TRACE_LEVEL, const char*, va_list)> spFctSink{PrintToStandardError};

} // namespace

REVUD::LOG_SINK REVUD::SetLogSink(LOG_SINK in_pFctSink)
{
    const LOG_SINK pFctOld = spFctSink.exchange(in_pFctSink ? in_pFctSink : PrintToStandardError);
    return pFctOld == PrintToStandardError ? nullptr : pFctOld;
}

void REVUD::LogTrace(_DUZ_TRACE_LEVEL in_Level, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    spFctSink.load()(in_Level, in_pszFormat, args);
    va_end(args);
}

DUZ_RESULT REVUD::LogFailure(const char* in_pszFunction, const char* in_pszReason, DUZ_RESULT in_Result,
                             const char* in_pszFile, std::uint32_t in_un32Line)
{
    LogTrace(KPERR, "%s: %s (%X) %s:%d\n", in_pszFunction, in_pszReason, in_Result,
             DuzFileNameFromPath(in_pszFile), static_cast<int>(in_un32Line));
    return in_Result;
}

DUZ_RESULT REVUD::LogException(const char* in_pszFunction, const char* in_pszFile, std::uint32_t in_un32Line)
{
    const auto Log = [&](const char* pszReason, DUZ_RESULT result) {
        return LogFailure(in_pszFunction, pszReason, result, in_pszFile, in_un32Line);
    };
    try {
        throw;
    } catch (const std::bad_alloc&) {
        return Log("std::bad_alloc", DUZ_RESULT_NOT_ENOUGH_MEMORY);
    } catch (const std::length_error&) {
        return Log("std::length_error", DUZ_RESULT_INVALID_PARAM);
    } catch (const std::out_of_range&) {
        return Log("std::out_of_range", DUZ_RESULT_OUT_OF_RANGE);
    } catch (const CKPCAFException& exception) {
        return Log(exception.what(), exception.Result());
    }
}
