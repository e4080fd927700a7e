#include "LogQueue.h"

#include "LogPrintf.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <new>

namespace {

// For the first line that a reader keeps waiting.
constexpr int ECHO_PATIENCE_MS = 1000;

// A pipe that is ready takes a whole line without blocking.
bool WaitUntilWritable(std::FILE* pStream, int nTimeoutMs)
{
    pollfd writable{fileno(pStream), POLLOUT, 0};
    int nReady = 0;
    do
        nReady = ::poll(&writable, 1, nTimeoutMs);
    while (nReady < 0 && errno == EINTR);
    return nReady != 0;
}

} // namespace

LogQueue& LogQueue::Get()
{
    // Never destroyed: destructors of other static objects may still log.
    static LogQueue* const spQueue = std::unique_ptr<LogQueue>(new LogQueue).release();
    return *spQueue;
}

bool LogQueue::Put(_REVUD_SUBMODULE_TYPE subModule, _DUZ_TRACE_LEVEL level, char** ppszPrefixes,
                   std::uint32_t un32NbPrefixes, const char* pszFormat, va_list args)
{
    std::timespec time;
    clock_gettime(CLOCK_REALTIME, &time);

    // Formatted aside, since the writer can't pass a place in the queue that is taken but not filled yet.
    char szText[MAX_TEXT];
    std::uint32_t un32Length = 0;
    for (std::uint32_t i = 0; i < un32NbPrefixes; ++i) {
        const std::size_t length =
            std::min<std::size_t>(std::strlen(ppszPrefixes[i]), MAX_TEXT - 1 - un32Length);
        std::memcpy(szText + un32Length, ppszPrefixes[i], length);
        un32Length += static_cast<std::uint32_t>(length);
    }
    un32Length += LogPrintf(szText + un32Length, MAX_TEXT - un32Length, pszFormat, args);
    while (un32Length != 0 && szText[un32Length - 1] == '\n')
        --un32Length;
    szText[un32Length] = '\0';

    const bool fEarly = !mfWriterUp.load(std::memory_order_relaxed);
    if (fEarly)
        Echo(level, szText);

    std::uint32_t un32Size = un32Length + 1;
    std::unique_ptr<char[]> pLongText;
    if (un32Size > sizeof(Record::maText)) {
        pLongText.reset(new (std::nothrow) char[un32Size]);
        if (pLongText) {
            std::memcpy(pLongText.get(), szText, un32Size);
        } else {
            un32Size = sizeof(Record::maText);
            szText[un32Size - 1] = '\0';
        }
    }
    const auto Fill = [&](Record& record) noexcept {
        record.mTime = time;
        record.mLevel = level;
        record.mSubModule = subModule;
        record.mfEarly = fEarly;
        if (pLongText)
            record.mpLongText = std::move(pLongText);
        else
            std::memcpy(record.maText, szText, un32Size);
    };
    if ((!fEarly || mun32NbEarly.fetch_add(1) < MAX_EARLY_LINES) && mPipe.PutWith(Fill))
        return true;
    mun32NbLost.fetch_add(1);
    return false;
}

bool LogQueue::Put(_REVUD_SUBMODULE_TYPE subModule, _DUZ_TRACE_LEVEL level, const char* pszFormat, ...)
{
    va_list args;
    va_start(args, pszFormat);
    const bool fPut = Put(subModule, level, nullptr, 0, pszFormat, args);
    va_end(args);
    return fPut;
}

void LogQueue::Echo(_DUZ_TRACE_LEVEL level, const char* pszText)
{
    const bool fError = level >= KPERR;
    if (mfConsoleUp.load() || !(fError || mfEcho.load()))
        return;
    std::FILE* const pStream = fError ? stderr : stdout;
    std::atomic<std::uint32_t>& un32NbNotEchoed = maun32NbNotEchoed[fError];
    flockfile(pStream);
    if (!WaitUntilWritable(pStream, un32NbNotEchoed.load() == 0 ? ECHO_PATIENCE_MS : 0)) {
        ++un32NbNotEchoed;
        funlockfile(pStream);
        return;
    }
    if (const std::uint32_t un32Nb = un32NbNotEchoed.exchange(0))
        std::fprintf(pStream, "%u log lines not shown\n", un32Nb);
    std::fputs(pszText, pStream);
    // A line that begins a colour leaves its end to the next one.
    std::fputs(std::strchr(pszText, '\033') ? "\033[m\n" : "\n", pStream);
    std::fflush(pStream);
    funlockfile(pStream);
}

void LogQueue::SetWriterUp(bool fUp)
{
    mfWriterUp.store(fUp);
    mun32NbEarly.store(0);
}
