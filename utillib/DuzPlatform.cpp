#include "utillib/DuzPlatform.h"

#include <cstdlib>
#include <ctime>
#include <mutex>

std::uint32_t DUZ_RAND()
{
    struct Generator {
        Generator() { srand48_r(static_cast<long>(std::time(nullptr)) + DUZGetClock(), &mState); }
        std::mutex mLock; // guards mState
        drand48_data mState{};
    };
    static Generator sGenerator;

    const std::lock_guard guard(sGenerator.mLock);
    long lDraw = 0;
    lrand48_r(&sGenerator.mState, &lDraw);
    return static_cast<std::uint32_t>(lDraw);
}

const char* DuzFileNameFromPath(const char* in_pszPath)
{
    constexpr std::size_t MAX_SCANNED = 256;

    const char* pszName = in_pszPath;
    for (std::size_t i = 0; i < MAX_SCANNED && in_pszPath[i] != '\0'; ++i) {
        const bool fSeparator = in_pszPath[i] == '/' || in_pszPath[i] == '\\';
        // A separator at the very end starts no name.
        if (fSeparator && in_pszPath[i + 1] != '\0')
            pszName = in_pszPath + i + 1;
    }
    return pszName;
}
