#include "classes/log/CKPCAFLog.h"

#include "LogFiles.h"
#include "LogListeners.h"
#include "LogQueue.h"

#include "classes/common/CKPCAFThread.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <chrono>
#include <thread>

namespace {

// How often a file that can't be written is tried again while no lines come, and lost lines are reported
// while more are lost.
constexpr std::uint32_t RETRY_PERIOD_MS = 1000;
constexpr char LINES_LOST[] = "%u log lines lost";

// While lines keep coming the writer looks for them by itself: to be woken would cost the threads that log a
// system call each. The pause has to be over before a flood can fill the queue.
constexpr std::uint32_t FLOOD_LINES = 512;
constexpr std::chrono::microseconds PAUSE{1000};
constexpr std::chrono::microseconds FLOOD_PAUSE{20};

class LogWriter : public CKPCAFThread {
  public:
    DUZ_RESULT Stop(std::uint32_t in_fWait) override
    {
        mfStop.store(1);
        LogQueue::Get().Wake();
        return CKPCAFThread::Stop(in_fWait);
    }

    LogFiles mFiles;
    LogListeners mListeners;

  private:
    void Run() override;
    std::uint32_t TakeLines();
    bool ReportLost(bool fNow);
    void Write(const CKPCAFLogLine& line, std::uint32_t un32Weight);

    LogQueue& mQueue = LogQueue::Get();
    std::uint32_t mun32LastReportMs = 0;
};

// Whatever the queue holds when the thread is asked to leave is still written.
void LogWriter::Run()
{
    mun32LastReportMs = DUZGetClock() - RETRY_PERIOD_MS;
    for (;;) {
        const bool fStop = mfStop.load() != 0;
        const std::uint32_t un32NbLines = TakeLines();
        const bool fReported = ReportLost(fStop);
        if (un32NbLines == LogQueue::MAX_LINES)
            continue;
        const bool fWritten = mFiles.Flush();
        if (fStop && un32NbLines == 0)
            return;
        if (un32NbLines == 0)
            mQueue.Wait(fWritten && fReported ? DUZ_INFINITE : RETRY_PERIOD_MS);
        else if (!fStop)
            std::this_thread::sleep_for(un32NbLines < FLOOD_LINES ? PAUSE : FLOOD_PAUSE);
    }
}

// At most as many as the queue holds.
std::uint32_t LogWriter::TakeLines()
{
    const auto Use = [&](const CKPCAFLogLine& line, bool fEarly) {
        // An early line was printed when it came, but no threshold was known then.
        if (!fEarly)
            mQueue.Echo(line.mLevel, line.mpszText);
        else if (line.mLevel < REVUD::GetSubModTraceLevel(line.mSubModule))
            return;
        Write(line, 1);
    };
    std::uint32_t un32NbLines = 0;
    while (un32NbLines < LogQueue::MAX_LINES && mQueue.TakeLine(Use))
        ++un32NbLines;
    return un32NbLines;
}

// False when there is something to report, but later.
bool LogWriter::ReportLost(bool fNow)
{
    if (mQueue.GetNbLost() == 0)
        return true;
    if (!fNow && DUZGetClock() - mun32LastReportMs < RETRY_PERIOD_MS)
        return false;
    mun32LastReportMs = DUZGetClock();
    const std::uint32_t un32NbLost = mQueue.TakeNbLost();
    char szText[64];
    Snprintf(szText, sizeof(szText), LINES_LOST, un32NbLost);
    std::timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    mQueue.Echo(KPERR, szText);
    Write({KPERR, REVUD_SUBMODULE_BASE, now, szText}, un32NbLost);
    return true;
}

void LogWriter::Write(const CKPCAFLogLine& line, std::uint32_t un32Weight)
{
    mListeners.Call(line);
    mFiles.Write(line, un32Weight);
}

LogWriter& Writer()
{
    // Never destroyed: it may still run when the process ends.
    static LogWriter* const spWriter = std::make_unique<LogWriter>().release();
    return *spWriter;
}

std::mutex sMutex; // one change of the state at a time
std::atomic<bool> sfInitialized{false};

bool IsValid(const CKPCAFLogParams& params)
{
    return params.mun32MaxFileSize >= CKPCAFLogParams::MIN_FILE_SIZE &&
           params.mun32MaxFileSize <= CKPCAFLogParams::MAX_FILE_SIZE &&
           params.mLevel <= CKPCAFLogParams::MAX_LEVEL &&
           std::ranges::all_of(params.maSubModuleLevels, [](_DUZ_TRACE_LEVEL level) {
               return level <= CKPCAFLogParams::MAX_LEVEL || level == CKPCAFLogParams::COMMON_LEVEL;
           });
}

DUZ_RESULT Apply(const CKPCAFLogParams& params)
{
    if (!IsValid(params))
        return REVUD::LogFailure("CKPCAFLog::SetParam", "Parameter out of range", DUZ_RESULT_INVALID_PARAM);
    return REVUD::CatchToResult("CKPCAFLog::SetParam", [&] {
        LogQueue::Get().SetEcho(params.mfConsoleEcho != 0);
        for (std::uint32_t i = 0; i < REVUD_NB_SUBMODULES; ++i) {
            const _DUZ_TRACE_LEVEL level = params.maSubModuleLevels[i];
            REVUD::SetSubModTraceLevel(static_cast<_REVUD_SUBMODULE_TYPE>(i),
                                       level == CKPCAFLogParams::COMMON_LEVEL ? params.mLevel : level);
        }
        Writer().mFiles.SetParam(params);
        return DUZ_RESULT_OK;
    });
}

// The lines of REVUD::LogTrace.
__attribute__((format(printf, 2, 0))) void Sink(_DUZ_TRACE_LEVEL level, const char* pszFormat, va_list args)
{
    if (level >= REVUD::GetSubModTraceLevel(REVUD_SUBMODULE_BASE))
        LogQueue::Get().Put(REVUD_SUBMODULE_BASE, level, nullptr, 0, pszFormat, args);
}
// From the start of every program that has the log, so that no early line is missed.
[[maybe_unused]] const REVUD::LOG_SINK spFctDefaultSink = REVUD::SetLogSink(Sink);

} // namespace

DUZ_RESULT CKPCAFLog::Init(const CKPCAFLogParams& in_Params)
{
    const std::lock_guard lock(sMutex);
    if (sfInitialized.load())
        return REVUD::LogFailure("CKPCAFLog::Init", "Already initialized", DUZ_RESULT_INVALID_STATE);
    DUZ_RESULT result = Apply(in_Params);
    if (DuzFailed(result))
        return result;
    LogQueue::Get().SetWriterUp(true);
    result = Writer().Start(0);
    if (DuzFailed(result)) {
        LogQueue::Get().SetWriterUp(false);
        Writer().mFiles.Close();
        return result;
    }
    sfInitialized.store(true);
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFLog::SetParam(const CKPCAFLogParams& in_Params)
{
    const std::lock_guard lock(sMutex);
    if (!sfInitialized.load())
        return REVUD::LogFailure("CKPCAFLog::SetParam", "Not initialized", DUZ_RESULT_NOT_INITIALIZED);
    return Apply(in_Params);
}

DUZ_RESULT CKPCAFLog::Uninit()
{
    const std::lock_guard lock(sMutex);
    if (!sfInitialized.load())
        return DUZ_RESULT_OK;
    LogQueue& queue = LogQueue::Get();
    queue.SetWriterUp(false);
    const DUZ_RESULT result = Writer().Stop(1);
    if (DuzFailed(result)) {
        queue.SetWriterUp(true);
        return result;
    }
    sfInitialized.store(false);
    for (std::uint32_t i = 0; i < REVUD_NB_SUBMODULES; ++i)
        REVUD::SetSubModTraceLevel(static_cast<_REVUD_SUBMODULE_TYPE>(i), KPLV0);
    if (const std::uint32_t un32NbLost = Writer().mFiles.Close())
        REVUD::LogTrace(KPERR, LINES_LOST, un32NbLost);
    return DUZ_RESULT_OK;
}

std::uint32_t CKPCAFLog::IsInitialized()
{
    return sfInitialized.load();
}

void CKPCAFLog::SetConsoleUp(std::uint32_t in_fUp)
{
    LogQueue::Get().SetConsoleUp(in_fUp != 0);
}

DUZ_RESULT CKPCAFLog::AddListener(IKPCAFLogListener* in_pListener)
{
    if (!in_pListener)
        return DUZ_RESULT_NULL_PARAM;
    return REVUD::CatchToResult("CKPCAFLog::AddListener", [&] {
        Writer().mListeners.Add(in_pListener);
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFLog::RemoveListener(IKPCAFLogListener* in_pListener)
{
    return Writer().mListeners.Remove(in_pListener) ? DUZ_RESULT_OK : DUZ_RESULT_NOT_FOUND;
}

DUZ_RESULT REVUD::ForceLogRotate(CKPCAFString* out_pstrOldName, CKPCAFString* out_pstrNewName)
{
    return Writer().mFiles.Rotate(out_pstrOldName, out_pstrNewName);
}

CKPCAFString REVUD::GetCurrentLogFile()
{
    const CKPCAFString strPath = Writer().mFiles.GetPath();
    return strPath.length() ? strPath : CKPCAFString("NOT_AVAILABLE");
}
