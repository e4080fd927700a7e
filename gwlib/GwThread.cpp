#include "GwThread.h"

#include <pthread.h>

namespace {

// Names the thread and tells its creator that it runs.
std::uint32_t Run(void* in_pThread)
{
    DuzGwThread& Self = *static_cast<DuzGwThread*>(in_pThread);
    pthread_setname_np(pthread_self(), Self.pszName);
    DUZ_EVENT_SET(Self.hRunning);
    return Self.pFctEntry(in_pThread);
}

} // namespace

DUZ_RESULT DuzGwLibCreateThread(DuzGwLibContext* in_pContext, DuzGwThreadId in_Thread,
                                DUZ_THREAD_ENTRY in_pFctEntry, const char* in_pszName)
{
    DuzGwThread& Thread = in_pContext->Threads[static_cast<std::size_t>(in_Thread)];
    const void* const pRecord = &Thread;
    Thread.pContext = in_pContext;
    Thread.pszName = in_pszName;
    Thread.pFctEntry = in_pFctEntry;
    Thread.fStop = false;
    DuzGwLibTrace(in_pContext, 4, "DuzGwLibCreateThread: Creating thread %s (%p)", in_pszName, pRecord);
    const bool fHigh = in_Thread == DuzGwThreadId::Rx && in_pContext->Params.fRxThreadHighPriority;
    const DUZ_RESULT result =
        DuzFailed(DUZ_EVENT_CREATE(&Thread.hRunning, 0))
            ? DUZ_RESULT_OUT_OF_RESOURCE
            : DUZ_THREAD_CREATE_ACTUAL(&Thread.hThread, Run, &Thread,
                                       fHigh ? DuzThreadPriority::High : DuzThreadPriority::Normal);
    if (DuzFailed(result)) {
        DuzGwLibErrnoError(in_pContext, EAGAIN, "DuzGwLibCreateThread: Failed to create thread!");
        return DUZ_RESULT_OUT_OF_RESOURCE;
    }
    DuzGwLibTrace(in_pContext, 4, "DuzGwLibCreateThread: Waiting for thread %s (%p) to be running...",
                  in_pszName, pRecord);
    {
        const DuzGwRelease released(in_pContext);
        DUZ_EVENT_WAIT(Thread.hRunning, DUZ_INFINITE);
    }
    DuzGwLibTrace(in_pContext, 4, "DuzGwLibCreateThread: Thread %s (%p) now running...", in_pszName, pRecord);
    return DUZ_RESULT_OK;
}

void DuzGwLibDestroyThread(DuzGwLibContext* in_pContext, DuzGwThreadId in_Thread)
{
    DuzGwThread& Thread = in_pContext->Threads[static_cast<std::size_t>(in_Thread)];
    if (Thread.hThread) {
        const void* const pRecord = &Thread;
        Thread.fStop = true;
        DuzGwLibWakeThread(in_pContext, in_Thread);
        DuzGwLibTrace(in_pContext, 4, "DuzGwLibDestroyThread: Waiting for thread %p to be done...", pRecord);
        {
            const DuzGwRelease released(in_pContext);
            DUZ_THREAD_JOIN(&Thread.hThread);
        }
        DuzGwLibTrace(in_pContext, 4, "DuzGwLibDestroyThread: Thread %p now done...", pRecord);
    }
    DUZ_EVENT_DESTROY(Thread.hRunning);
    Thread.hRunning = nullptr;
}
