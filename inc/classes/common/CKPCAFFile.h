// A file to write records to, or the process's standard output.
//
// Records are gathered and written out together: when the buffer is full, and at the first record after a
// second. A record is kept whole or not at all, and a file always ends with a whole one. So when the
// disk is full, what the file holds stays readable, and writing goes on where it stopped as soon as there is
// room.
//
// Every call takes the file's own lock. Calls that fail because the platform refused something leave the
// reason in errno.
#pragma once

#include "classes/common/CKPCAFMutex.h"
#include "classes/common/CKPCAFString.h"

#include <atomic>
#include <cstdint>
#include <cstdio>
#include <memory>

struct CKPCAFFileParams {
    std::uint32_t mun32BufferSize = 256 * 1024;
    // For a standard output that somebody reads: once this is set, nothing waits longer than 5 seconds for a
    // reader that has stopped to read. Lasts as long as the file.
    const std::atomic<std::uint32_t>* mpfQuit = nullptr;
};

class CKPCAFFile {
  public:
    explicit CKPCAFFile(const CKPCAFFileParams* in_pParams = nullptr);
    ~CKPCAFFile();
    CKPCAFFile(const CKPCAFFile&) = delete;
    CKPCAFFile& operator=(const CKPCAFFile&) = delete;

    // The mode is fopen's. A path that begins with ":STDOUT:" is the standard output. DUZ_RESULT_FAIL when
    // the file can't be opened.
    DUZ_RESULT Open(const char* in_pszPath, const char* in_pszMode);
    // After closing the standard output, what the process still prints there goes nowhere. Fails when
    // records are lost; the file is closed all the same.
    DUZ_RESULT Close();
    std::uint32_t IsOpened() const;
    // Of the last file opened.
    CKPCAFString GetCurrentPath() const;
    // With what is gathered but not written yet. 0 when nothing is open.
    std::uint64_t GetSize() const;

    // On return the size is the number of bytes kept: all, or 0 when the record is lost. A failure with all
    // bytes kept says that the file system refuses them for now and will be asked again.
    DUZ_RESULT Write(const unsigned char* in_pbyData, std::uint32_t* io_pun32Size);
    DUZ_RESULT Write(const CKPCAFString& in_strText);
    DUZ_RESULT Flush();
    // Records kept but not written yet: those that are lost if the file is closed and Flush still fails.
    std::uint32_t GetNbGathered() const;

    // Not 0 for an existing regular file.
    static std::uint32_t IsFile(const char* in_pszPath);

  private:
    DUZ_RESULT ClosePrivate();
    bool MakeRoom(std::uint32_t un32Size);
    bool WriteOut();
    bool IsWriteOutDue() const;
    std::size_t WriteForReader(const unsigned char* pbyData, std::size_t size);

    mutable CKPCAFMutex mMutex; // guards everything below
    const std::uint32_t mun32BufferSize;
    const std::atomic<std::uint32_t>* const mpfQuit;
    bool mfReaderLost = false;
    CKPCAFString mstrPath;
    // Used for its descriptor only. The standard output is not ours to close.
    std::unique_ptr<std::FILE, int (*)(std::FILE*)> mpStream{nullptr, std::fclose};
    int mnDescriptor = -1;
    bool mfOnlyGrows = false; // so that its size needs no system call
    std::uint64_t mun64Size = 0;

    std::unique_ptr<unsigned char[]> mpBuffer;
    std::uint32_t mun32Capacity = 0;
    std::uint32_t mun32Used = 0;
    std::uint32_t mun32Records = 0; // begun in the buffer
    std::uint32_t mun32LastWriteOutMs = 0;
    int mnError = 0; // of the last write-out
};
