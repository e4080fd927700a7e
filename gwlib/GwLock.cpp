#include "GwLock.h"

#include "GwContext.h"
#include "utillib/DuzText.h"

#include <cstdarg>
#include <cstring>
#include <utility>

namespace {

void Write(DuzGwLibContext* in_pContext, const DuzGwLogLine& in_Line)
{
    const _DUZ_GW_CALLBACKS& Callbacks = in_pContext->Params.Callbacks;
    if (in_Line.un32Level == DUZ_GW_LOG_ERROR)
        Callbacks.pFctErrorLog(Callbacks.pContext, "%s", in_Line.strText.c_str());
    else
        Callbacks.pFctTraceLog(Callbacks.pContext, in_Line.un32Level, "%s", in_Line.strText.c_str());
}

void Log(DuzGwLibContext* in_pContext, DuzGwLogLine&& in_Line)
{
    DuzGwLock& Lock = in_pContext->Lock;
    if (Lock.Owner.IsThisThread())
        Lock.Lines.push_back(std::move(in_Line));
    else
        Write(in_pContext, in_Line);
}

std::string Format(const char* in_pszFormat, va_list in_Args) __attribute__((format(printf, 1, 0)));
std::string Format(const char* in_pszFormat, va_list in_Args)
{
    char szText[1024];
    return {szText, Vsnprintf(szText, sizeof(szText), in_pszFormat, in_Args)};
}

} // namespace

void DuzGwLibLockEnter(DuzGwLibContext* in_pContext)
{
    DuzGwLock& Lock = in_pContext->Lock;
    DUZ_CRITICAL_SECTION_ENTER(Lock.hCriticalSection);
    Lock.Owner.Set();
}

void DuzGwLibLockLeave(DuzGwLibContext* in_pContext)
{
    DuzGwLock& Lock = in_pContext->Lock;
    const std::uint32_t un32Wakes = std::exchange(Lock.un32Wakes, 0);
    const std::vector<DuzGwLogLine> Lines = std::exchange(Lock.Lines, {});
    // Changes places with an empty one of this thread, so that neither has to grow again.
    thread_local std::vector<void*> taMsgsToFree;
    std::vector<void*> MsgsToFree = std::exchange(taMsgsToFree, {});
    std::swap(MsgsToFree, Lock.MsgsToFree);
    Lock.Owner.Clear();
    DUZ_CRITICAL_SECTION_LEAVE(Lock.hCriticalSection);

    for (std::size_t i = 0; un32Wakes >> i != 0; ++i) {
        if ((un32Wakes >> i & 1) != 0 && !in_pContext->Threads[i].fAwake)
            in_pContext->Threads[i].Wake.Set();
    }
    if (!MsgsToFree.empty()) {
        const _DUZ_GW_CALLBACKS& Callbacks = in_pContext->Params.Callbacks;
        Callbacks.pFctFreeMsgMultiple(Callbacks.pContext, static_cast<std::uint32_t>(MsgsToFree.size()),
                                      MsgsToFree.data());
        MsgsToFree.clear();
    }
    taMsgsToFree = std::move(MsgsToFree);
    for (const DuzGwLogLine& Line : Lines)
        Write(in_pContext, Line);
}

void DuzGwLibWakeThread(DuzGwLibContext* in_pContext, DuzGwThreadId in_Thread)
{
    in_pContext->Lock.un32Wakes |= 1u << static_cast<unsigned>(in_Thread);
    in_pContext->Threads[static_cast<std::size_t>(in_Thread)].fWanted = true;
}

void DuzGwLibTrace(DuzGwLibContext* in_pContext, std::uint32_t in_un32Level, const char* in_pszFormat, ...)
{
    if (!in_pContext->Params.Callbacks.pFctTraceLog)
        return;
    va_list args;
    va_start(args, in_pszFormat);
    Log(in_pContext, {in_un32Level, Format(in_pszFormat, args)});
    va_end(args);
}

void DuzGwLibError(DuzGwLibContext* in_pContext, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    Log(in_pContext, {DUZ_GW_LOG_ERROR, Format(in_pszFormat, args)});
    va_end(args);
}

void DuzGwLibErrnoError(DuzGwLibContext* in_pContext, int in_nErrno, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    const std::string strText = Format(in_pszFormat, args);
    va_end(args);
    DuzGwLibError(in_pContext, "%s, errno = %d (%s)\n", strText.c_str(), in_nErrno,
                  strerrordesc_np(in_nErrno));
}
