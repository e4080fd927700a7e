#include "classes/common/CKPCAFFile.h"

#include "classes/common/RevudLog.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <new>

namespace {

// After this time the next record takes what is gathered to the file; and a full disk is asked again.
constexpr std::uint32_t WRITE_OUT_PERIOD_MS = 1000;

constexpr char STDOUT_PATH[] = ":STDOUT:";

// The number of bytes written; less than asked for leaves the reason in errno.
std::size_t WriteToDescriptor(int nDescriptor, const unsigned char* pbyData, std::size_t size)
{
    std::size_t written = 0;
    while (written < size) {
        const ssize_t result = ::write(nDescriptor, pbyData + written, size - written);
        if (result > 0) {
            written += static_cast<std::size_t>(result);
        } else if (result == 0) {
            errno = ENOSPC;
            break;
        } else if (errno == EAGAIN) {
            // A terminal or pipe that somebody who shares it has made non-blocking.
            pollfd writable{nDescriptor, POLLOUT, 0};
            ::poll(&writable, 1, -1);
        } else if (errno != EINTR) {
            break;
        }
    }
    return written;
}

// Removes the last bytes written, when they are the end of a regular file.
bool TakeBack(int nDescriptor, std::size_t size)
{
    struct stat status {};
    const off_t end = ::lseek(nDescriptor, 0, SEEK_CUR);
    if (end < static_cast<off_t>(size) || ::fstat(nDescriptor, &status) != 0 || !S_ISREG(status.st_mode) ||
        status.st_size != end)
        return false;
    const off_t start = end - static_cast<off_t>(size);
    return ::ftruncate(nDescriptor, start) == 0 && ::lseek(nDescriptor, start, SEEK_SET) == start;
}

// Closing descriptor 1 would hand it to the next file opened, which would then receive stray prints.
void SilenceStandardOutput()
{
    std::fflush(stdout);
    const int nNull = ::open("/dev/null", O_WRONLY | O_CLOEXEC);
    if (nNull >= 0) {
        ::dup2(nNull, STDOUT_FILENO);
        ::close(nNull);
    }
}

} // namespace

CKPCAFFile::CKPCAFFile(const CKPCAFFileParams* in_pParams)
    : mun32BufferSize(in_pParams ? in_pParams->mun32BufferSize : CKPCAFFileParams().mun32BufferSize),
      mpfQuit(in_pParams ? in_pParams->mpfQuit : nullptr)
{
}

CKPCAFFile::~CKPCAFFile()
{
    if (DuzFailed(ClosePrivate()))
        REVUD::LogFailure("CKPCAFFile::~CKPCAFFile", "Failed to write the end of the file", DUZ_RESULT_FAIL);
}

DUZ_RESULT CKPCAFFile::Open(const char* in_pszPath, const char* in_pszMode)
{
    if (!in_pszPath || !in_pszMode)
        return DUZ_RESULT_NULL_PARAM;
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    if (DuzFailed(ClosePrivate()))
        REVUD::LogFailure("CKPCAFFile::Open", "Failed to write the end of the previous file",
                          DUZ_RESULT_FAIL);

    if (std::strncmp(in_pszPath, STDOUT_PATH, sizeof(STDOUT_PATH) - 1) == 0) {
        std::fflush(stdout);
        mnDescriptor = STDOUT_FILENO;
        mfOnlyGrows = false;
    } else {
        mpStream.reset(std::fopen(in_pszPath, in_pszMode));
        if (!mpStream)
            return DUZ_RESULT_FAIL;
        mnDescriptor = fileno(mpStream.get());
        mun64Size = GetSize();
        mfOnlyGrows = in_pszMode[0] != 'r';
    }
    return REVUD::CatchToResult("CKPCAFFile::Open", [&] {
        mstrPath = in_pszPath;
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFFile::Close()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return ClosePrivate();
}

DUZ_RESULT CKPCAFFile::ClosePrivate()
{
    if (mnDescriptor < 0)
        return DUZ_RESULT_OK;
    bool fOk = WriteOut();
    if (mpStream)
        fOk = std::fclose(mpStream.release()) == 0 && fOk;
    else
        SilenceStandardOutput();
    mnDescriptor = -1;
    mfOnlyGrows = false;
    mun32Used = 0;
    mun32Records = 0;
    mnError = 0;
    return fOk ? DUZ_RESULT_OK : DUZ_RESULT_FAIL;
}

std::uint32_t CKPCAFFile::IsOpened() const
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return mnDescriptor >= 0;
}

CKPCAFString CKPCAFFile::GetCurrentPath() const
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return mstrPath;
}

std::uint64_t CKPCAFFile::GetSize() const
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    if (mfOnlyGrows)
        return mun64Size;
    struct stat status {};
    if (mnDescriptor < 0 || ::fstat(mnDescriptor, &status) != 0)
        return 0;
    return static_cast<std::uint64_t>(status.st_size);
}

DUZ_RESULT CKPCAFFile::Write(const unsigned char* in_pbyData, std::uint32_t* io_pun32Size)
{
    if (!io_pun32Size)
        return DUZ_RESULT_NULL_PARAM;
    const std::uint32_t un32Size = *io_pun32Size;
    if (un32Size == 0)
        return DUZ_RESULT_OK;
    *io_pun32Size = 0;
    if (!in_pbyData)
        return DUZ_RESULT_NULL_PARAM;

    const CKPCAFMutexAutoGetGive lock(&mMutex);
    if (mnDescriptor < 0)
        return DUZ_RESULT_NOT_INITIALIZED;
    if (un32Size <= mun32Capacity - mun32Used || MakeRoom(un32Size)) {
        std::memcpy(mpBuffer.get() + mun32Used, in_pbyData, un32Size);
        mun32Used += un32Size;
        ++mun32Records;
        mun64Size += un32Size;
        *io_pun32Size = un32Size;
        if (IsWriteOutDue())
            WriteOut();
    }
    if (mnError == 0)
        return DUZ_RESULT_OK;
    errno = mnError;
    return DUZ_RESULT_FAIL;
}

DUZ_RESULT CKPCAFFile::Write(const CKPCAFString& in_strText)
{
    auto un32Size = static_cast<std::uint32_t>(in_strText.length());
    return Write(reinterpret_cast<const unsigned char*>(in_strText.c_str()), &un32Size);
}

DUZ_RESULT CKPCAFFile::Flush()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return WriteOut() ? DUZ_RESULT_OK : DUZ_RESULT_FAIL;
}

std::uint32_t CKPCAFFile::GetNbGathered() const
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return mun32Records;
}

std::uint32_t CKPCAFFile::IsFile(const char* in_pszPath)
{
    struct stat status {};
    return in_pszPath && ::stat(in_pszPath, &status) == 0 && S_ISREG(status.st_mode);
}

bool CKPCAFFile::IsWriteOutDue() const
{
    return DUZGetClock() - mun32LastWriteOutMs >= WRITE_OUT_PERIOD_MS;
}

// Empties the buffer; a record larger than that gets a larger buffer.
bool CKPCAFFile::MakeRoom(std::uint32_t un32Size)
{
    // A full disk is slow to say so: not for every record.
    if (mnError != 0 && !IsWriteOutDue())
        return false;
    // Even a failure may have made some room, when a pipe took a part.
    if (!WriteOut() || un32Size <= mun32Capacity)
        return un32Size <= mun32Capacity - mun32Used;
    const std::uint32_t un32Capacity = un32Size > mun32BufferSize ? un32Size : mun32BufferSize;
    mpBuffer.reset(new (std::nothrow) unsigned char[un32Capacity]);
    mun32Capacity = mpBuffer ? un32Capacity : 0;
    if (!mpBuffer)
        mnError = ENOMEM;
    return mpBuffer != nullptr;
}

// A pipe that says that it has room takes this much without blocking.
std::size_t CKPCAFFile::WriteForReader(const unsigned char* pbyData, std::size_t size)
{
    constexpr std::uint32_t WAIT_MS = 5000;
    std::size_t written = 0;
    std::uint32_t un32QuitMs = 0;
    while (written < size) {
        pollfd writable{mnDescriptor, POLLOUT, 0};
        if (::poll(&writable, 1, mfReaderLost ? 0 : 100) <= 0) {
            if (*mpfQuit && un32QuitMs == 0)
                un32QuitMs = DUZGetClock();
            mfReaderLost = mfReaderLost || (*mpfQuit && DUZGetClock() - un32QuitMs >= WAIT_MS);
            if (!mfReaderLost)
                continue;
            errno = ETIMEDOUT;
            break;
        }
        const std::size_t piece = std::min<std::size_t>(size - written, PIPE_BUF);
        const std::size_t taken = WriteToDescriptor(mnDescriptor, pbyData + written, piece);
        written += taken;
        if (taken < piece)
            break;
    }
    return written;
}

bool CKPCAFFile::WriteOut()
{
    mun32LastWriteOutMs = DUZGetClock();
    mnError = 0;
    if (mun32Used == 0)
        return true;
    std::size_t written = mpfQuit ? WriteForReader(mpBuffer.get(), mun32Used)
                                  : WriteToDescriptor(mnDescriptor, mpBuffer.get(), mun32Used);
    if (written == mun32Used) {
        mun32Used = 0;
        mun32Records = 0;
        return true;
    }
    mnError = errno;
    // The buffer begins with a whole record; the last one that went out may be cut.
    if (written != 0 && TakeBack(mnDescriptor, written))
        written = 0;
    mun32Used -= static_cast<std::uint32_t>(written);
    std::memmove(mpBuffer.get(), mpBuffer.get() + written, mun32Used);
    errno = mnError;
    return false;
}
