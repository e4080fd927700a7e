#include "classes/common/CKPCAFMutex.h"

#include "classes/common/CKPCAFException.h"
#include "classes/common/RevudLog.h"

CKPCAFMutex::CKPCAFMutex()
{
    const DUZ_RESULT result = DUZ_CRITICAL_SECTION_CREATE(&mhSection);
    if (DuzFailed(result))
        throw CKPCAFException("Failed to create mutex", result);
}

DUZ_RESULT CKPCAFMutex::Get()
{
    if (!IsMine()) {
        if (DUZ_CRITICAL_SECTION_ENTER(mhSection) != 0)
            return DUZ_RESULT_FAIL;
        mOwner.store(pthread_self(), std::memory_order_relaxed);
    }
    ++mun32Levels;
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFMutex::Giv()
{
    if (!IsMine()) {
        REVUD::LogTrace(KPERR, "BUG: CKPCAFMutex::Giv: the calling thread doesn't hold this mutex\n");
        return DUZ_RESULT_INVALID_STATE;
    }
    if (--mun32Levels == 0) {
        mOwner.store({}, std::memory_order_relaxed);
        DUZ_CRITICAL_SECTION_LEAVE(mhSection);
    }
    return DUZ_RESULT_OK;
}

std::uint32_t CKPCAFMutex::GivAll()
{
    if (!IsMine())
        return 0;
    const std::uint32_t un32Levels = mun32Levels;
    mun32Levels = 1;
    Giv();
    return un32Levels;
}

void CKPCAFMutex::GetAll(std::uint32_t in_un32Levels)
{
    if (in_un32Levels != 0 && DuzFullyOk(Get()))
        mun32Levels += in_un32Levels - 1;
}
