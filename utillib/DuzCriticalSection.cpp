#include "utillib/DuzPlatform.h"

#include <pthread.h>

#include <memory>
#include <new>

struct DuzCriticalSection {
    pthread_mutex_t mMutex;
};

namespace {

// Priority inheritance is a wish: a platform that refuses it, in the attributes or only when the mutex is
// made, still gets a recursive lock.
bool InitRecursive(pthread_mutex_t* pMutex, bool fInheritPriority)
{
    pthread_mutexattr_t attributes;
    if (pthread_mutexattr_init(&attributes) != 0)
        return false;
    bool fOk = pthread_mutexattr_settype(&attributes, PTHREAD_MUTEX_RECURSIVE) == 0;
    if (fOk && fInheritPriority)
        (void)pthread_mutexattr_setprotocol(&attributes, PTHREAD_PRIO_INHERIT);
    fOk = fOk && pthread_mutex_init(pMutex, &attributes) == 0;
    pthread_mutexattr_destroy(&attributes);
    return fOk;
}

} // namespace

DUZ_RESULT DUZ_CRITICAL_SECTION_CREATE(DUZ_CRITICAL_SECTION* out_phSection)
{
    *out_phSection = nullptr;
    std::unique_ptr<DuzCriticalSection> section(new (std::nothrow) DuzCriticalSection{});
    if (!section)
        return DUZ_RESULT_NOT_ENOUGH_MEMORY;
    if (!InitRecursive(&section->mMutex, true) && !InitRecursive(&section->mMutex, false))
        return DUZ_RESULT_FAIL;
    *out_phSection = section.release();
    return DUZ_RESULT_OK;
}

DUZ_RESULT DUZ_CRITICAL_SECTION_DESTROY(DUZ_CRITICAL_SECTION in_hSection)
{
    if (in_hSection) {
        pthread_mutex_destroy(&in_hSection->mMutex);
        delete in_hSection;
    }
    return DUZ_RESULT_OK;
}

int DUZ_CRITICAL_SECTION_ENTER(DUZ_CRITICAL_SECTION in_hSection)
{
    return pthread_mutex_lock(&in_hSection->mMutex);
}

int DUZ_CRITICAL_SECTION_LEAVE(DUZ_CRITICAL_SECTION in_hSection)
{
    return pthread_mutex_unlock(&in_hSection->mMutex);
}
