// The log file being written, and the change to the next one: at a new date, when it is full, when asked.
//
// A file that can't be written is reported once, in the log's own way, and tried again every second; lines
// that find no place meanwhile are counted, and the file says how many are missing.
#pragma once

#include "LogArchive.h"
#include "LogFormat.h"

#include "classes/common/CKPCAFFile.h"

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

class LogFiles {
  public:
    // Opens the first file, or the next one when its name or format change.
    void SetParam(const CKPCAFLogParams& params);
    // Returns the number of lines that are lost without the file saying so.
    std::uint32_t Close();

    // The weight is the number of lines that are missing if this one is.
    void Write(const CKPCAFLogLine& line, std::uint32_t un32Weight = 1);
    // Takes the lines so far to the file. False when some are left, to be tried again.
    bool Flush();

    DUZ_RESULT Rotate(CKPCAFString* out_pstrOldName, CKPCAFString* out_pstrNewName);
    CKPCAFString GetPath() const;

  private:
    // Until it works again.
    struct Failure {
        void Set(const char* pszWhat, const std::string& strPath);

        bool mfSet = false;
        bool mfReported = false;
    };

    // Closes the current file only when there is a new one.
    bool OpenNext(const std::string& strDate);
    std::unique_ptr<CKPCAFFile> CreateFirstFree(const std::string& strDate, std::string* out_pstrPath);
    void CloseCurrent();
    bool IsOpenDue() const;

    void AppendOwn(_DUZ_TRACE_LEVEL level, std::uint32_t un32Weight, const char* pszFormat, ...)
        __attribute__((format(printf, 4, 5)));
    // False when something is left.
    bool WriteOut();
    bool WriteGathered();

    mutable std::mutex mMutex; // guards everything below but the archive, which has its own

    // For the next file.
    std::string mstrBase; // what its name begins with
    const LogFormat* mpNextFormat = nullptr;
    LogIdentity mIdentity;
    std::uint32_t mun32MaxFileSize = 0;

    // The current file.
    std::unique_ptr<CKPCAFFile> mpFile;
    const LogFormat* mpFormat = nullptr;
    std::string mstrPath;
    std::string mstrDate;
    std::uint32_t mun32NextSegment = 0;
    std::uint64_t mun64Size = 0;
    bool mfHasLines = false;

    LogClock mClock;
    std::time_t mLatest = 0; // of the lines' times
    std::string mstrLine;

    // Lines on their way to the disk: gathered here, then in the file's buffer.
    std::string mstrGathered;
    std::uint32_t mun32NbGathered = 0;
    std::uint32_t mun32NbBuffered = 0;
    std::uint32_t mun32NbLost = 0;

    Failure mOpenFailure;
    Failure mWriteFailure;
    std::uint32_t mun32LastOpenMs = 0;

    LogArchive mArchive;
};
