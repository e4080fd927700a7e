// A worker thread with, if wanted, a queue of events. Derive from it and implement Run.
//
// The deriving class stops its thread, and waits for it, before its own members go: in its destructor at the
// latest. Start and Stop may be called from any thread.
#pragma once

#include "classes/common/CKPCAFEvent.h"
#include "classes/common/CKPCAFMutex.h"
#include "classes/common/CKPCAFPipe.h"

#include <atomic>
#include <cstdint>
#include <memory>

// High and Highest are real-time priorities, where the platform grants them.
enum _REVUD_THREAD_PRIO : std::uint32_t {
    REVUD_THREAD_PRIO_DEFAULT = 1,
    REVUD_THREAD_PRIO_NORMAL = 2,
    REVUD_THREAD_PRIO_HIGH = 3,
    REVUD_THREAD_PRIO_HIGHEST = 4,
};

class CKPCAFThread {
  public:
    // A queue length of 0 is no queue.
    explicit CKPCAFThread(_REVUD_THREAD_PRIO in_Prio = REVUD_THREAD_PRIO_DEFAULT,
                          std::uint32_t in_un32EventQlen = 0);
    virtual ~CKPCAFThread();
    CKPCAFThread(const CKPCAFThread&) = delete;
    CKPCAFThread& operator=(const CKPCAFThread&) = delete;

    // With the flag set it returns when the thread runs.
    virtual DUZ_RESULT Start(std::uint32_t in_fWait);
    // Asks the thread to leave. With the flag set it returns when Run has.
    virtual DUZ_RESULT Stop(std::uint32_t in_fWait);
    // From the start until Run has returned.
    virtual std::uint32_t IsRunning();
    // Counts from the next start on.
    virtual DUZ_RESULT SetPrio(_REVUD_THREAD_PRIO in_Prio);
    // Only while the thread doesn't run, nobody posts and no event waits.
    virtual DUZ_RESULT SetEventQlen(std::uint32_t in_un32EventQlen);
    // Takes the event over if it succeeds; otherwise (no queue, or a full one) it stays the caller's.
    virtual DUZ_RESULT EventPost(CKPCAFEvent* in_pEvent);
    // For the thread itself: hands the next event to OnEvent. DUZ_RESULT_TIMEOUT when none came,
    // DUZ_RESULT_OPERATION_INCOMPLETE when the thread is asked to leave and no event is left.
    virtual DUZ_RESULT EventWait(std::uint32_t in_un32TimeoutMs);
    virtual std::uint32_t EventGetCount();

  protected:
    // The body of the thread: leaves soon after mfStop is set.
    virtual void Run() = 0;
    // Owns the event.
    virtual void OnEvent(CKPCAFEvent* in_pEvent);

    std::atomic<std::uint32_t> mfStop{0};

  private:
    enum class State { Idle, Starting, Running };

    static std::uint32_t Entry(void* in_pThread);
    void Join();

    CKPCAFMutex mMutex; // one start or join at a time; guards the handle
    DUZ_THREAD mhThread = nullptr;
    std::atomic<_REVUD_THREAD_PRIO> mPrio;
    std::atomic<State> mState{State::Idle};
    std::unique_ptr<CKPCAFPipe<std::unique_ptr<CKPCAFEvent>>> mpEvents;
};
