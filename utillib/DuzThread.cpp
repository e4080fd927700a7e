#include "utillib/DuzPlatform.h"

#include <pthread.h>
#include <sched.h>

#include <memory>
#include <new>

struct DuzThread {
    pthread_t mId;
    DUZ_THREAD_ENTRY mpFctEntry;
    void* mpArgument;
};

namespace {

constexpr std::size_t STACK_SIZE = 0x100000;

void* DuzThreadCreateEntryPoint(void* pStart)
{
    const auto* const pThread = static_cast<const DuzThread*>(pStart);
    const std::uint32_t un32Result = pThread->mpFctEntry(pThread->mpArgument);
    return reinterpret_cast<void*>(static_cast<std::uintptr_t>(un32Result));
}

// Refused to a process without the right to real-time priorities: the thread then runs at the normal one.
void RaisePriority(pthread_t id, DuzThreadPriority priority)
{
    sched_param parameters{};
    parameters.sched_priority = sched_get_priority_max(SCHED_RR);
    if (priority == DuzThreadPriority::High)
        parameters.sched_priority -= 1;
    (void)pthread_setschedparam(id, SCHED_RR, &parameters);
}

} // namespace

DUZ_RESULT DUZ_THREAD_CREATE_ACTUAL(DUZ_THREAD* out_phThread, DUZ_THREAD_ENTRY in_pFctEntry,
                                    void* in_pArgument, DuzThreadPriority in_Priority)
{
    *out_phThread = nullptr;
    std::unique_ptr<DuzThread> thread(new (std::nothrow) DuzThread{{}, in_pFctEntry, in_pArgument});
    if (!thread)
        return DUZ_RESULT_NOT_ENOUGH_MEMORY;

    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0)
        return DUZ_RESULT_OUT_OF_RESOURCE;
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_JOINABLE);
    pthread_attr_setstacksize(&attributes, STACK_SIZE);
    if (in_Priority != DuzThreadPriority::Normal)
        pthread_attr_setscope(&attributes, PTHREAD_SCOPE_SYSTEM);
    const int nError = pthread_create(&thread->mId, &attributes, DuzThreadCreateEntryPoint, thread.get());
    pthread_attr_destroy(&attributes);
    if (nError != 0)
        return DUZ_RESULT_OUT_OF_RESOURCE;

    if (in_Priority != DuzThreadPriority::Normal)
        RaisePriority(thread->mId, in_Priority);
    *out_phThread = thread.release();
    return DUZ_RESULT_OK;
}

DUZ_RESULT DUZ_THREAD_JOIN(DUZ_THREAD* io_phThread, std::uint32_t* out_pun32Result)
{
    if (!*io_phThread)
        return DUZ_RESULT_INVALID_HANDLE;
    void* pResult = nullptr;
    // Fails when a thread joins itself; its record is still in use then.
    if (pthread_join((*io_phThread)->mId, &pResult) != 0)
        return DUZ_RESULT_FAIL;
    if (out_pun32Result)
        *out_pun32Result = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(pResult));
    delete *io_phThread;
    *io_phThread = nullptr;
    return DUZ_RESULT_OK;
}
