#include "classes/common/CKPCAFThread.h"

#include "classes/common/RevudLog.h"

namespace {

thread_local const CKPCAFThread* stpSelf = nullptr;

DuzThreadPriority PlatformPriority(_REVUD_THREAD_PRIO prio)
{
    switch (prio) {
    case REVUD_THREAD_PRIO_HIGH:
        return DuzThreadPriority::High;
    case REVUD_THREAD_PRIO_HIGHEST:
        return DuzThreadPriority::Highest;
    default:
        return DuzThreadPriority::Normal;
    }
}

} // namespace

CKPCAFThread::CKPCAFThread(_REVUD_THREAD_PRIO in_Prio, std::uint32_t in_un32EventQlen) : mPrio(in_Prio)
{
    if (in_un32EventQlen != 0)
        mpEvents = std::make_unique<CKPCAFPipe<std::unique_ptr<CKPCAFEvent>>>(in_un32EventQlen);
}

CKPCAFThread::~CKPCAFThread()
{
    // Too late to be safe, since the deriving class is gone; but better than a thread that goes on.
    if (CKPCAFThread::IsRunning())
        REVUD::LogTrace(KPERR, "BUG: CKPCAFThread::~CKPCAFThread: the thread still runs\n");
    CKPCAFThread::Stop(1);
}

DUZ_RESULT CKPCAFThread::Start(std::uint32_t in_fWait)
{
    // Asked before the lock is taken: the thread itself must not wait here for whoever is joining it.
    const auto Refuse = [] {
        return REVUD::LogFailure("CKPCAFThread::Start", "Can't start an already started thread",
                                 DUZ_RESULT_INVALID_STATE);
    };
    if (mState.load() != State::Idle)
        return Refuse();
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    if (mState.load() != State::Idle)
        return Refuse();

    Join();
    mfStop.store(0);
    mState.store(State::Starting);
    const DUZ_RESULT result =
        DUZ_THREAD_CREATE_ACTUAL(&mhThread, Entry, this, PlatformPriority(mPrio.load()));
    if (DuzFailed(result)) {
        mState.store(State::Idle);
        return REVUD::LogFailure("CKPCAFThread::Start", "Failed to create thread", result);
    }
    if (in_fWait)
        mState.wait(State::Starting);
    return DUZ_RESULT_OK;
}

std::uint32_t CKPCAFThread::Entry(void* in_pThread)
{
    auto* const pThread = static_cast<CKPCAFThread*>(in_pThread);
    stpSelf = pThread;
    pThread->mState.store(State::Running);
    pThread->mState.notify_all();
    const DUZ_RESULT result = REVUD::CatchToResult("CKPCAFThread::Run", [&] {
        pThread->Run();
        return DUZ_RESULT_OK;
    });
    pThread->mState.store(State::Idle);
    return result;
}

DUZ_RESULT CKPCAFThread::Stop(std::uint32_t in_fWait)
{
    mfStop.store(1);
    if (mpEvents)
        mpEvents->Wake();
    if (!in_fWait)
        return DUZ_RESULT_OK;
    if (stpSelf == this) {
        REVUD::LogTrace(KPERR, "BUG: CKPCAFThread::Stop: a thread can't wait for its own end\n");
        return DUZ_RESULT_INVALID_STATE;
    }
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    // Again, as a start on another thread may just have taken the request back.
    CKPCAFThread::Stop(0);
    Join();
    return DUZ_RESULT_OK;
}

void CKPCAFThread::Join()
{
    if (mhThread)
        DUZ_THREAD_JOIN(&mhThread);
}

std::uint32_t CKPCAFThread::IsRunning()
{
    return mState.load() != State::Idle;
}

DUZ_RESULT CKPCAFThread::SetPrio(_REVUD_THREAD_PRIO in_Prio)
{
    mPrio.store(in_Prio);
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFThread::SetEventQlen(std::uint32_t in_un32EventQlen)
{
    if (IsRunning() || EventGetCount() != 0)
        return REVUD::LogFailure("CKPCAFThread::SetEventQlen", "The event queue is in use",
                                 DUZ_RESULT_INVALID_STATE);
    return REVUD::CatchToResult("CKPCAFThread::SetEventQlen", [&] {
        mpEvents = in_un32EventQlen
                       ? std::make_unique<CKPCAFPipe<std::unique_ptr<CKPCAFEvent>>>(in_un32EventQlen)
                       : nullptr;
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFThread::EventPost(CKPCAFEvent* in_pEvent)
{
    if (!in_pEvent)
        return DUZ_RESULT_NULL_PARAM;
    if (!mpEvents)
        return DUZ_RESULT_NOT_INITIALIZED;
    std::unique_ptr<CKPCAFEvent> event(in_pEvent);
    if (mpEvents->Put(std::move(event)))
        return DUZ_RESULT_OK;
    (void)event.release();
    return DUZ_RESULT_OUT_OF_RESOURCE;
}

DUZ_RESULT CKPCAFThread::EventWait(std::uint32_t in_un32TimeoutMs)
{
    if (!mpEvents)
        return DUZ_RESULT_NOT_INITIALIZED;
    std::unique_ptr<CKPCAFEvent> event;
    for (;;) {
        // What was posted before the stop is still delivered.
        const bool fStop = mfStop.load() != 0;
        const DUZ_RESULT result = mpEvents->Get(&event, fStop ? 0 : in_un32TimeoutMs);
        if (DuzFullyOk(result)) {
            OnEvent(event.release());
            return result;
        }
        if (fStop)
            return DUZ_RESULT_OPERATION_INCOMPLETE;
        // Woken: either to stop, or by a stop that came before this start.
        if (result != DUZ_RESULT_OPERATION_INCOMPLETE)
            return result;
    }
}

std::uint32_t CKPCAFThread::EventGetCount()
{
    return mpEvents ? mpEvents->GetCount() : 0;
}

void CKPCAFThread::OnEvent(CKPCAFEvent* in_pEvent)
{
    const std::unique_ptr<CKPCAFEvent> event(in_pEvent);
}
