// The lock of the framework's objects, and the guards that take it.
//
// It may be taken again by the thread that holds it, and knows how often that happened: so a thread can give
// it up altogether around a call into foreign code, however deep it stands. Where the platform can do that,
// a holder of low priority is raised while a thread of higher priority waits.
//
// Guards and free functions take a null mutex for "no lock".
#pragma once

#include "utillib/DuzPlatform.h"

#include <pthread.h>

#include <atomic>
#include <cstdint>

class CKPCAFMutex {
  public:
    // Throws a CKPCAFException when the platform gives no lock.
    CKPCAFMutex();
    ~CKPCAFMutex() { DUZ_CRITICAL_SECTION_DESTROY(mhSection); }
    CKPCAFMutex(const CKPCAFMutex&) = delete;
    CKPCAFMutex& operator=(const CKPCAFMutex&) = delete;

    // One level.
    DUZ_RESULT Get();
    DUZ_RESULT Giv();

    // Every level that the calling thread holds, and their number; 0 when it holds none.
    std::uint32_t GivAll();
    void GetAll(std::uint32_t in_un32Levels);

  private:
    bool IsMine() const { return mOwner.load(std::memory_order_relaxed) == pthread_self(); }

    DUZ_CRITICAL_SECTION mhSection;
    // A thread can only find itself here when it holds the lock; the levels are the holder's.
    std::atomic<pthread_t> mOwner{};
    std::uint32_t mun32Levels = 0;
};

inline DUZ_RESULT CKPCAFMutexGetPrivate(CKPCAFMutex* in_pMutex)
{
    return in_pMutex ? in_pMutex->Get() : DUZ_RESULT_OK;
}
inline DUZ_RESULT CKPCAFMutexGivPrivate(CKPCAFMutex* in_pMutex)
{
    return in_pMutex ? in_pMutex->Giv() : DUZ_RESULT_OK;
}

// Holds a mutex for a scope.
class CKPCAFMutexAutoGetGive {
  public:
    explicit CKPCAFMutexAutoGetGive(CKPCAFMutex* in_pMutex) : mpMutex(in_pMutex)
    {
        CKPCAFMutexGetPrivate(mpMutex);
    }
    ~CKPCAFMutexAutoGetGive() { CKPCAFMutexGivPrivate(mpMutex); }
    CKPCAFMutexAutoGetGive(const CKPCAFMutexAutoGetGive&) = delete;
    CKPCAFMutexAutoGetGive& operator=(const CKPCAFMutexAutoGetGive&) = delete;

  private:
    CKPCAFMutex* mpMutex;
};

// Gives up, for a scope, every level of a mutex that the thread holds: for calls into other components and
// into the application, which may take their own locks.
class CKPCAFMutexAutoGiveGet {
  public:
    explicit CKPCAFMutexAutoGiveGet(CKPCAFMutex* in_pMutex)
        : mpMutex(in_pMutex), mun32Levels(mpMutex ? mpMutex->GivAll() : 0)
    {
    }
    ~CKPCAFMutexAutoGiveGet()
    {
        if (mun32Levels != 0)
            mpMutex->GetAll(mun32Levels);
    }
    CKPCAFMutexAutoGiveGet(const CKPCAFMutexAutoGiveGet&) = delete;
    CKPCAFMutexAutoGiveGet& operator=(const CKPCAFMutexAutoGiveGet&) = delete;

  private:
    CKPCAFMutex* mpMutex;
    std::uint32_t mun32Levels;
};
