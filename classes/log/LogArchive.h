// The log files that this process has closed: compresses them, and deletes the oldest when a day has too
// many. It never touches a file that another process has written.
#pragma once

#include "classes/common/CKPCAFThread.h"

#include <cstdint>
#include <list>
#include <mutex>
#include <string>

class LogArchive : private CKPCAFThread {
  public:
    LogArchive() : CKPCAFThread(REVUD_THREAD_PRIO_DEFAULT, 1) {}
    ~LogArchive() override { Close(); }

    DUZ_RESULT Open() { return Start(0); }
    // Returns when everything is compressed.
    void Close() { Stop(1); }

    void SetParam(bool fCompress, std::uint32_t un32MaxFilesPerDay);
    void Add(const std::string& strPath, const std::string& strDate);

  private:
    struct File {
        std::string mstrPath;
        std::string mstrDate;
        bool mfToCompress;
    };

    void Run() override;
    void OnEvent(CKPCAFEvent* in_pEvent) override;
    // Deletes and forgets what isn't needed any more. Called with the lock held.
    void Trim();

    // Files are deleted and renamed by the thread alone; the lock guards the members below.
    std::mutex mMutex;
    std::list<File> mFiles; // the oldest first
    bool mfCompress = true;
    std::uint32_t mun32MaxFilesPerDay = 0;
};
