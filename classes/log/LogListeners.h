// Who is told of every line beside the log files.
#pragma once

#include "classes/log/CKPCAFLog.h"

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <thread>
#include <vector>

class LogListeners {
  public:
    void Add(IKPCAFLogListener* pListener);
    // Waits for the end of a call that is under way, unless that call itself removes the listener.
    bool Remove(IKPCAFLogListener* pListener);

    // For the writer alone.
    void Call(const CKPCAFLogLine& line);

  private:
    std::mutex mMutex; // guards everything below; not held during calls
    std::condition_variable mCallEnded;
    std::vector<IKPCAFLogListener*> mListeners; // with holes, so that a walk misses nobody
    IKPCAFLogListener* mpCalled = nullptr;
    std::thread::id mCaller;
    std::atomic<std::uint32_t> mun32Count{0};
};
