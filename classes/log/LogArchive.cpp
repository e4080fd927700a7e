#include "LogArchive.h"

#include "classes/common/CKPCAFFile.h"
#include "classes/common/RevudLog.h"

#include <fcntl.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <memory>

namespace {

constexpr char SUFFIX[] = ".gz";

// False leaves the reason in errno.
bool CompressTo(const std::string& strSource, const std::string& strTarget)
{
    using File = std::unique_ptr<std::FILE, int (*)(std::FILE*)>;
    const File pSource(std::fopen(strSource.c_str(), "rbe"), std::fclose);
    const File pTarget(std::fopen(strTarget.c_str(), "wbe"), std::fclose);
    if (!pSource || !pTarget)
        return false;
    const int nTarget = fileno(pTarget.get());
    const int nDuplicate = ::fcntl(nTarget, F_DUPFD_CLOEXEC, 0);
    // The fastest level: under a flood of lines the archive has to keep up.
    std::unique_ptr<gzFile_s, int (*)(gzFile)> pGz(gzdopen(nDuplicate, "wb1"), gzclose);
    if (!pGz) {
        ::close(nDuplicate);
        return false;
    }
    std::array<char, 65536> buffer;
    while (const std::size_t size = std::fread(buffer.data(), 1, buffer.size(), pSource.get())) {
        if (gzwrite(pGz.get(), buffer.data(), static_cast<unsigned>(size)) <= 0)
            return false;
    }
    // On the disk before the original goes, or a power failure could take both.
    return !std::ferror(pSource.get()) && gzclose(pGz.release()) == Z_OK && ::fsync(nTarget) == 0;
}

// The original goes only when its copy is complete and has its name.
bool Compress(const std::string& strPath)
{
    const std::string strTarget = strPath + SUFFIX;
    const std::string strTemporary = strTarget + ".tmp";
    if (CompressTo(strPath, strTemporary) && std::rename(strTemporary.c_str(), strTarget.c_str()) == 0) {
        ::unlink(strPath.c_str());
        return true;
    }
    const int nError = errno;
    ::unlink(strTemporary.c_str());
    REVUD::LogTrace(KPERR, "Failed to compress log file '%s': %s\n", strPath.c_str(), std::strerror(nError));
    return false;
}

} // namespace

void LogArchive::SetParam(bool fCompress, std::uint32_t un32MaxFilesPerDay)
{
    const std::lock_guard lock(mMutex);
    mfCompress = fCompress;
    mun32MaxFilesPerDay = un32MaxFilesPerDay;
}

void LogArchive::Add(const std::string& strPath, const std::string& strDate)
{
    {
        const std::lock_guard lock(mMutex);
        mFiles.push_back({strPath, strDate, mfCompress});
    }
    // One event that waits is enough: the thread then looks at all files.
    auto event = std::make_unique<CKPCAFEvent>(0);
    if (!DuzFailed(EventPost(event.get())))
        (void)event.release();
}

void LogArchive::Run()
{
    while (EventWait(DUZ_INFINITE) != DUZ_RESULT_OPERATION_INCOMPLETE) {
    }
}

void LogArchive::OnEvent(CKPCAFEvent* in_pEvent)
{
    const std::unique_ptr<CKPCAFEvent> event(in_pEvent);
    std::unique_lock lock(mMutex);
    for (;;) {
        Trim();
        const auto file = std::ranges::find(mFiles, true, &File::mfToCompress);
        if (file == mFiles.end())
            return;
        file->mfToCompress = false;
        const std::string strPath = file->mstrPath;
        lock.unlock();
        const bool fDone = Compress(strPath);
        lock.lock();
        if (fDone)
            file->mstrPath += SUFFIX;
    }
}

void LogArchive::Trim()
{
    if (mFiles.empty())
        return;
    const std::string strToday = mFiles.back().mstrDate;
    // Of earlier days everything stays.
    std::erase_if(mFiles, [&](const File& file) { return file.mstrDate != strToday && !file.mfToCompress; });
    if (mun32MaxFilesPerDay == 0)
        return;
    // One of the day's files is the one being written.
    while (static_cast<std::size_t>(std::ranges::count(mFiles, strToday, &File::mstrDate)) >=
           mun32MaxFilesPerDay) {
        const auto oldest = std::ranges::find(mFiles, strToday, &File::mstrDate);
        ::unlink(oldest->mstrPath.c_str());
        mFiles.erase(oldest);
    }
}
