#include "LogFiles.h"

#include "LogQueue.h"

#include "classes/common/RevudDataFile.h"
#include "classes/common/RevudLog.h"
#include "hostlib/DuzLibParams.h"
#include "hostlib/DuzPlatformInfo.h"
#include "utillib/DuzPlatform.h"
#include "utillib/DuzText.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <system_error>
#include <utility>

namespace {

constexpr std::size_t GATHERED_SIZE = 64 * 1024;
constexpr std::uint32_t OPEN_PERIOD_MS = 1000;
// Threads hand in their lines a little out of order. Only a larger step back means that the clock was set.
constexpr std::time_t MAX_DISORDER_S = 60;

std::timespec Now()
{
    std::timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    return now;
}

std::string Today()
{
    LogClock clock;
    clock.Set(Now());
    return std::string(clock.Date());
}

// Browsers look for the style sheet beside the log.
void ProvideStyleSheet(const std::string& strLogPath)
{
    static constexpr char NAME[] = "kplog.xsl";
    std::error_code error;
    const std::filesystem::path target = std::filesystem::path(strLogPath).replace_filename(NAME);
    if (!std::filesystem::exists(target, error))
        std::filesystem::copy_file(REVUD::FindDataFile(NAME).c_str(), target, error);
}

LogIdentity MakeIdentity(const std::string& strApplication)
{
    char szHost[256] = "";
    ::gethostname(szHost, sizeof(szHost) - 1);
    return {strApplication, DUZ_VERSION_STRING, szHost, ::getpid()};
}

} // namespace

// Reported in the log itself, which shows errors in other places than the file too.
void LogFiles::Failure::Set(const char* pszWhat, const std::string& strPath)
{
    const char* const pszReason = std::strerror(errno);
    mfSet = true;
    if (!mfReported)
        mfReported = LogQueue::Get().Put(REVUD_SUBMODULE_BASE, KPERR, "Failed to %s log file '%s': %s",
                                         pszWhat, strPath.c_str(), pszReason);
}

void LogFiles::SetParam(const CKPCAFLogParams& params)
{
    std::string strApplication = params.mstrApplicationName.c_str();
    if (strApplication.empty())
        strApplication = program_invocation_short_name;
    // The program may change its working directory later.
    std::error_code error;
    const std::string strBase =
        std::filesystem::absolute(params.mstrPath.length() ? params.mstrPath.c_str() : strApplication, error);
    const LogFormat* const pFormat = &LogFormat::Get(params.mFormat);
    mArchive.SetParam(params.mfCompress, params.mun32MaxFilesPerDay);

    const std::lock_guard lock(mMutex);
    mun32MaxFileSize = params.mun32MaxFileSize;
    if (strBase == mstrBase && pFormat == mpNextFormat && strApplication == mIdentity.mstrApplication)
        return;
    if (!mpNextFormat)
        mArchive.Open();
    if (strBase != mstrBase)
        mun32NextSegment = 0;
    mstrBase = strBase;
    mpNextFormat = pFormat;
    mIdentity = MakeIdentity(strApplication);
    OpenNext(Today());
}

std::uint32_t LogFiles::Close()
{
    std::uint32_t un32NbLost = 0;
    {
        const std::lock_guard lock(mMutex);
        CloseCurrent();
        mpFile.reset();
        mstrPath.clear();
        mstrBase.clear();
        mpNextFormat = nullptr;
        mOpenFailure = {};
        un32NbLost = std::exchange(mun32NbLost, 0);
    }
    mArchive.Close();
    return un32NbLost;
}

void LogFiles::Write(const CKPCAFLogLine& line, std::uint32_t un32Weight)
{
    const std::lock_guard lock(mMutex);
    mClock.Set(line.mTime);
    const std::time_t seconds = line.mTime.tv_sec;
    if (seconds >= mLatest || mLatest - seconds > MAX_DISORDER_S) {
        mLatest = seconds;
        if (mClock.Date() != mstrDate && IsOpenDue())
            OpenNext(std::string(mClock.Date()));
    }
    if (!mpFile) {
        mun32NbLost += un32Weight;
        return;
    }
    mstrLine.clear();
    mpFormat->AppendLine(mstrLine, mClock, line);
    if (mfHasLines && mun64Size + mstrLine.size() > mun32MaxFileSize && IsOpenDue())
        OpenNext(mstrDate);
    mstrGathered += mstrLine;
    mun64Size += mstrLine.size();
    mun32NbGathered += un32Weight;
    mfHasLines = true;
    if (mstrGathered.size() >= GATHERED_SIZE)
        WriteOut();
}

bool LogFiles::Flush()
{
    const std::lock_guard lock(mMutex);
    if (!mpFile && IsOpenDue())
        OpenNext(Today());
    return mpFile && WriteOut();
}

DUZ_RESULT LogFiles::Rotate(CKPCAFString* out_pstrOldName, CKPCAFString* out_pstrNewName)
{
    const std::lock_guard lock(mMutex);
    if (!mpNextFormat)
        return DUZ_RESULT_NOT_INITIALIZED;
    if (out_pstrOldName)
        *out_pstrOldName = mstrPath.c_str();
    const bool fOpened = OpenNext(Today());
    if (out_pstrNewName)
        *out_pstrNewName = mstrPath.c_str();
    return fOpened ? DUZ_RESULT_OK : DUZ_RESULT_FAIL;
}

CKPCAFString LogFiles::GetPath() const
{
    const std::lock_guard lock(mMutex);
    return mstrPath.c_str();
}

// --- Changing files ---------------------------------------------------------------------------------------

// On a full disk a change of files would only lose what the current one still keeps in memory.
bool LogFiles::IsOpenDue() const
{
    return !mWriteFailure.mfSet && (!mOpenFailure.mfSet || DUZGetClock() - mun32LastOpenMs >= OPEN_PERIOD_MS);
}

// Other processes may write beside this one, and compress what they have closed.
std::unique_ptr<CKPCAFFile> LogFiles::CreateFirstFree(const std::string& strDate, std::string* out_pstrPath)
{
    if (strDate != mstrDate)
        mun32NextSegment = 0;
    auto pFile = std::make_unique<CKPCAFFile>();
    for (;; ++mun32NextSegment) {
        char szSegment[20] = "";
        if (mun32NextSegment != 0)
            Snprintf(szSegment, sizeof(szSegment), "_seg%03u", mun32NextSegment);
        *out_pstrPath = mstrBase + "_" + strDate + szSegment + ".log";
        errno = 0;
        if (DuzFailed(pFile->Open(out_pstrPath->c_str(), "wxe"))) {
            if (errno == EEXIST)
                continue;
            return nullptr;
        }
        // Only now it is certain that no compressed file takes the place of a plain one in between.
        if (!CKPCAFFile::IsFile((*out_pstrPath + ".gz").c_str())) {
            ++mun32NextSegment;
            return pFile;
        }
        pFile->Close();
        ::unlink(out_pstrPath->c_str());
    }
}

bool LogFiles::OpenNext(const std::string& strDate)
{
    std::string strPath;
    std::unique_ptr<CKPCAFFile> pFile = CreateFirstFree(strDate, &strPath);
    if (!pFile) {
        mOpenFailure.Set("open", strPath);
        mun32LastOpenMs = DUZGetClock();
        return false;
    }
    mOpenFailure = {};
    if (mpFile) {
        CloseCurrent();
        mArchive.Add(mstrPath, mstrDate);
    }
    mpFile = std::move(pFile);
    mpFormat = mpNextFormat;
    mstrPath = strPath;
    mstrDate = strDate;

    if (mpFormat == &LogFormat::Get(CKPCAFLogFormat::Xml))
        ProvideStyleSheet(strPath);
    mpFormat->AppendStart(mstrGathered, mIdentity);
    mun64Size = mstrGathered.size();
    const std::uint32_t un32Flavor = DUZ_GET_PLATFORM_FLAVOR();
    AppendOwn(KPMSG, 0, "Application %s, version %s, build 0x%08X, host %s, pid %d, platform %s (%u)",
              mIdentity.mstrApplication.c_str(), mIdentity.mstrVersion.c_str(), DUZ_BUILD_NUMBER,
              mIdentity.mstrHost.c_str(), mIdentity.mnPid, DUZ_PLATFORM_FLAVOR_TO_PARTNER_STRING(un32Flavor),
              un32Flavor);
    mfHasLines = false;
    return true;
}

void LogFiles::CloseCurrent()
{
    if (!mpFile)
        return;
    WriteOut();
    mpFormat->AppendEnd(mstrGathered);
    WriteGathered();
    if (DuzFailed(mpFile->Close()))
        mun32NbLost += mun32NbBuffered;
    mun32NbBuffered = 0;
    mWriteFailure = {};
}

// --- Writing ----------------------------------------------------------------------------------------------

void LogFiles::AppendOwn(_DUZ_TRACE_LEVEL level, std::uint32_t un32Weight, const char* pszFormat, ...)
{
    char szText[LogQueue::MAX_TEXT];
    va_list args;
    va_start(args, pszFormat);
    Vsnprintf(szText, sizeof(szText), pszFormat, args);
    va_end(args);
    const std::timespec now = Now();
    LogClock clock;
    clock.Set(now);
    const std::size_t before = mstrGathered.size();
    mpFormat->AppendLine(mstrGathered, clock, {level, REVUD_SUBMODULE_BASE, now, szText});
    mun64Size += mstrGathered.size() - before;
    mun32NbGathered += un32Weight;
}

bool LogFiles::WriteOut()
{
    if (!WriteGathered())
        return false;
    if (mun32NbLost == 0)
        return true;
    const std::uint32_t un32NbLost = std::exchange(mun32NbLost, 0);
    AppendOwn(KPERR, un32NbLost, "%u log lines lost", un32NbLost);
    return WriteGathered();
}

bool LogFiles::WriteGathered()
{
    const std::uint32_t un32NbLines = std::exchange(mun32NbGathered, 0);
    auto un32Size = static_cast<std::uint32_t>(mstrGathered.size());
    DUZ_RESULT result = DUZ_RESULT_OK;
    if (un32Size != 0)
        result = mpFile->Write(reinterpret_cast<const unsigned char*>(mstrGathered.data()), &un32Size);
    if (un32Size == mstrGathered.size()) {
        mun32NbBuffered += un32NbLines;
    } else {
        mun32NbLost += un32NbLines;
        mun64Size -= mstrGathered.size();
    }
    mstrGathered.clear();
    // When writing has just failed, the file knows when to try again.
    if (!DuzFailed(result))
        result = mpFile->Flush();
    if (DuzFailed(result)) {
        mWriteFailure.Set("write", mstrPath);
        return false;
    }
    mun32NbBuffered = 0;
    mWriteFailure = {};
    return true;
}
