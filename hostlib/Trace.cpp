#include "Trace.h"

#include "LibContext.h"
#include "hostlib/DuzErrorText.h"
#include "utillib/DuzPoolOfBuffers64.h"
#include "utillib/DuzText.h"

#include <cstring>
#include <ctime>
#include <new>
#include <utility>

namespace {

constexpr std::uint32_t TRACE_THREAD_PERIOD_MS = 1000;
constexpr std::uint64_t ADDRESS_CHECK_PERIOD_MS = 10000;

// Under the print lock. False when the line has to go elsewhere.
bool CallPrintCallback(DUZ_LIB_HANDLE hLib, DUZ_PRINT_FCT pFctPrint, void* pContext, const char* pszText)
{
    if (!pFctPrint || DuzIsPrintCallback(hLib))
        return false;
    hLib->Trace.CallbackThread = std::this_thread::get_id();
    pFctPrint(pContext, hLib, pszText);
    hLib->Trace.CallbackThread = std::thread::id();
    return true;
}

void WriteLine(DUZ_LIB_HANDLE hLib, std::uint32_t un32Level, const char* pszText)
{
    if (un32Level == 0) {
        DUZ_LOG_ERR_V_ACTUAL(hLib, pszText);
        return;
    }
    const DuzSectionGuard guard(hLib->Trace.hPrintCriticalSection);
    if (hLib->Params.pTraceFile)
        std::fputs(pszText, hLib->Params.pTraceFile);
    CallPrintCallback(hLib, hLib->Params.pFctTracePrint, hLib->Params.pTracePrintContext, pszText);
}

// False while no thread prints: the caller does it.
bool QueueLine(DuzTraceQueue& queue, DuzTraceLine& line)
{
    const DuzSectionGuard guard(queue.hTraceQueueCriticalSection);
    if (!queue.fRunning)
        return false;
    if (queue.un32Count == DUZ_MAX_QUEUED_TRACES) {
        ++queue.un32NbDropped;
        return true;
    }
    queue.aLines[queue.un32Count++] = std::move(line);
    DUZ_EVENT_SET(queue.hWakeEvent);
    return true;
}

void RefreshClock(DuzLibClock& clock)
{
    clock.un64NowMs = DuzGetClock64();
    clock.un64NowCalendar = static_cast<std::uint64_t>(std::time(nullptr));
}

void UpdateAddresses(DUZ_LIB_HANDLE hLib)
{
    const DuzMainGuard guard(hLib);
    (void)DuzIpAddressesUpdate(hLib);
}

std::uint32_t DUZLogThread(void* pArgument)
{
    const auto hLib = static_cast<DUZ_LIB_HANDLE>(pArgument);
    DuzTraceQueue& queue = hLib->Trace;
    std::array<DuzTraceLine, DUZ_MAX_QUEUED_TRACES> aTaken;
    std::uint64_t un64LastAddressCheckMs = DuzGetClock64();

    for (bool fRunning = true; fRunning;) {
        {
            const DuzSectionGuard guard(queue.hTraceQueueCriticalSection);
            if (queue.un32Count == 0 && queue.fRunning)
                DUZ_EVENT_RESET(queue.hWakeEvent);
        }
        DUZ_EVENT_WAIT(queue.hWakeEvent, TRACE_THREAD_PERIOD_MS);

        RefreshClock(hLib->Clock);
        if (hLib->Clock.un64NowMs - un64LastAddressCheckMs >= ADDRESS_CHECK_PERIOD_MS) {
            un64LastAddressCheckMs = hLib->Clock.un64NowMs;
            UpdateAddresses(hLib);
        }

        std::uint32_t un32NbDropped = 0;
        std::uint32_t un32NbTaken = 0;
        {
            const DuzSectionGuard guard(queue.hTraceQueueCriticalSection);
            fRunning = queue.fRunning; // nothing is queued after it was cleared: this is the last pass
            std::swap(un32NbTaken, queue.un32Count);
            std::swap(un32NbDropped, queue.un32NbDropped);
            std::move(queue.aLines.begin(), queue.aLines.begin() + un32NbTaken, aTaken.begin());
        }
        for (std::uint32_t i = 0; i < un32NbTaken; ++i) {
            WriteLine(hLib, aTaken[i].un32Level, aTaken[i].pszText.get());
            aTaken[i].pszText.reset();
        }
        if (un32NbDropped > 0) {
            char szText[128];
            Snprintf(szText, sizeof(szText),
                     "ERROR: Hostlib dropped %u traces, due to higher traces rate than print rate\n",
                     un32NbDropped);
            DUZ_LOG_ERR_V_ACTUAL(hLib, szText);
        }
    }
    return 0;
}

// The pools are shared by the whole process, so one library at a time prints for them. A library that closes
// waits until no thread prints through it.
std::atomic<DUZ_LIB_HANDLE> sPoolPrinterLib = nullptr;
std::atomic<std::uint32_t> sun32NbPoolPrinterUsers = 0;

__attribute__((format(printf, 1, 0))) void DUZHostLibPoolOfBuffersErrorvPrintf(const char* in_pszFormat,
                                                                               va_list in_Args)
{
    ++sun32NbPoolPrinterUsers;
    DUZ_LOG_V(sPoolPrinterLib, 0, in_pszFormat, in_Args);
    --sun32NbPoolPrinterUsers;
}

} // namespace

std::uint32_t DUZ_LOG_V(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Level, const char* in_pszFormat,
                        va_list in_Args)
{
    if (!in_hLib) {
        std::vfprintf(stderr, in_pszFormat, in_Args);
        return 0;
    }
    if (!DuzTracesLevel(in_hLib, in_un32Level))
        return 0;

    while (in_pszFormat[0] == '\n' && in_pszFormat[1] != '\0')
        ++in_pszFormat;
    char szText[DUZ_MAX_TRACE_LENGTH + 1];
    szText[0] = '\0';
    const std::uint32_t un32Length = Vsnprintf(szText, sizeof(szText), in_pszFormat, in_Args);
    if (szText[0] == '\0')
        return 0;

    if (in_hLib->Params.un32TraceMode == 1 && !DuzIsPrintCallback(in_hLib)) {
        DuzTraceLine line{in_un32Level,
                          std::unique_ptr<char[]>(new (std::nothrow) char[std::size_t{un32Length} + 1])};
        if (!line.pszText) {
            DUZ_LOG_ERR_V_ACTUAL(in_hLib,
                                 "ERROR: Out of memory to post messages to print to hostlib print thread!\n");
            return un32Length;
        }
        std::memcpy(line.pszText.get(), szText, std::size_t{un32Length} + 1);
        if (QueueLine(in_hLib->Trace, line))
            return un32Length;
    }
    WriteLine(in_hLib, in_un32Level, szText);
    return un32Length;
}

void DUZ_LOG_ERR(DUZ_LIB_HANDLE in_hLib, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    DUZ_LOG_V(in_hLib, 0, in_pszFormat, args);
    va_end(args);
}

void DUZ_LOG_TRC(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Level, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    DUZ_LOG_V(in_hLib, in_un32Level, in_pszFormat, args);
    va_end(args);
}

void DUZ_LOG_ERR_V_ACTUAL(DUZ_LIB_HANDLE in_hLib, const char* in_pszText)
{
    if (!in_hLib) {
        std::fputs(in_pszText, stderr);
        return;
    }
    const DuzSectionGuard guard(in_hLib->Trace.hPrintCriticalSection);
    std::FILE* const pStream = in_hLib->Trace.pErrorStream;
    if (pStream)
        std::fputs(in_pszText, pStream);
    if (!CallPrintCallback(in_hLib, in_hLib->Params.pFctErrorPrint, in_hLib->Params.pErrorPrintContext,
                           in_pszText) &&
        !pStream)
        std::fputs(in_pszText, stderr);
}

DUZ_RESULT DuzLogFailure(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall, const char* in_pszReason,
                         DUZ_RESULT in_Result)
{
    DUZ_LOG_ERR(in_hLib, "%s: %s\n", in_pszCall, in_pszReason);
    return in_Result;
}

DUZ_RESULT DuzLogFailure(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall, DUZ_RESULT in_Result)
{
    char szName[128];
    DUZGetErrorString(in_Result, sizeof(szName), szName);
    return DuzLogFailure(in_hLib, in_pszCall, szName, in_Result);
}

bool DuzTracesLevel(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Level)
{
    return in_un32Level == 0 ||
           in_un32Level >= in_hLib->Trace.un64LowestTraceLevel.load(std::memory_order_relaxed);
}

std::uint32_t duz_snprintf(char* out_pszBuffer, std::uint32_t in_un32Size, const char* in_pszFormat, ...)
{
    va_list args;
    va_start(args, in_pszFormat);
    const std::uint32_t un32Length = Vsnprintf(out_pszBuffer, in_un32Size, in_pszFormat, args);
    va_end(args);
    return un32Length;
}

bool DuzIsPrintCallback(DUZ_LIB_HANDLE in_hLib)
{
    return in_hLib->Trace.CallbackThread.load(std::memory_order_relaxed) == std::this_thread::get_id();
}

void DuzTraceOutputsUpdate(DUZ_LIB_HANDLE in_hLib)
{
    const _DUZ_LIB_PARAMS& params = in_hLib->Params;
    in_hLib->Trace.pErrorStream = params.pErrorFile;
    in_hLib->Trace.un64LowestTraceLevel =
        params.pTraceFile || params.pFctTracePrint ? std::uint64_t{params.un32TraceLevel} : 1ull << 32;
}

void DuzTraceThreadStart(DUZ_LIB_HANDLE in_hLib)
{
    DuzTraceQueue& queue = in_hLib->Trace;
    if (DuzFailed(DUZ_EVENT_CREATE(&queue.hWakeEvent, 0)))
        return;
    // Before the thread, which ends when it finds this cleared.
    queue.fRunning = true;
    if (DuzFailed(DUZ_THREAD_CREATE_ACTUAL(&queue.hThread, DUZLogThread, in_hLib)))
        queue.fRunning = false;
}

void DuzTraceThreadStop(DUZ_LIB_HANDLE in_hLib)
{
    DuzTraceQueue& queue = in_hLib->Trace;
    if (queue.hThread) {
        {
            const DuzSectionGuard guard(queue.hTraceQueueCriticalSection);
            queue.fRunning = false;
            DUZ_EVENT_SET(queue.hWakeEvent);
        }
        DUZ_THREAD_JOIN(&queue.hThread);
    }
    DUZ_EVENT_DESTROY(std::exchange(queue.hWakeEvent, nullptr));
}

void DuzPoolPrintersInstall(DUZ_LIB_HANDLE in_hLib)
{
    if (g_pFctDuzPoolOfBuffersvPrintf || g_pFctDuzPoolOfBuffers64vPrintf)
        return;
    sPoolPrinterLib = in_hLib;
    g_pCtxDuzPoolOfBuffersvPrintf = in_hLib;
    g_pFctDuzPoolOfBuffersvPrintf = DUZHostLibPoolOfBuffersErrorvPrintf;
    g_pFctDuzPoolOfBuffers64vPrintf = DUZHostLibPoolOfBuffersErrorvPrintf;
}

void DuzPoolPrintersRemove(DUZ_LIB_HANDLE in_hLib)
{
    if (sPoolPrinterLib != in_hLib)
        return;
    for (DUZ_POOL_PRINT_HOOK* const pHook :
         {&g_pFctDuzPoolOfBuffersvPrintf, &g_pFctDuzPoolOfBuffers64vPrintf})
        if (*pHook == DUZHostLibPoolOfBuffersErrorvPrintf)
            *pHook = nullptr;
    if (g_pCtxDuzPoolOfBuffersvPrintf == in_hLib)
        g_pCtxDuzPoolOfBuffersvPrintf = nullptr;
    sPoolPrinterLib = nullptr;
    while (sun32NbPoolPrinterUsers != 0)
        std::this_thread::yield();
}
