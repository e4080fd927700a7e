#include "classes/common/CKPCAFDateTime.h"

#include <cstring>

namespace {

constexpr char DEFAULT_FORMAT[] = "%Y-%m-%d %H:%M:%S%z";

} // namespace

CKPCAFDateTime::CKPCAFDateTime()
{
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    mSeconds = now.tv_sec;
    mun32Milliseconds = static_cast<std::uint32_t>(now.tv_nsec / 1'000'000);
}

CKPCAFString CKPCAFDateTime::ToString(const char* in_pszFormat) const
{
    tm local{};
    if (!localtime_r(&mSeconds, &local))
        return "Failed to convert time to string.";
    char szText[1024];
// The declaration's attribute lets the compiler check the callers' formats; it warns of this one all the
// same.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wformat-nonliteral"
    const std::size_t length =
        std::strftime(szText, sizeof(szText), in_pszFormat ? in_pszFormat : DEFAULT_FORMAT, &local);
#pragma GCC diagnostic pop
    return length ? szText : "";
}

DUZ_RESULT CKPCAFDateTime::GetStringDateTime(char* out_pszDate, char* out_pszTime, std::uint32_t in_fPrecise)
{
    // Within one second only the milliseconds change, and the calendar is by far the dearest part.
    struct Second {
        std::time_t mSeconds = -1;
        char mszDate[32];
        char mszTime[16];
        char mszZone[16];
    };
    static thread_local Second stSecond;

    if (!out_pszDate || !out_pszTime)
        return DUZ_RESULT_NULL_PARAM;
    const CKPCAFDateTime now;
    if (now.mSeconds != stSecond.mSeconds) {
        tm local{};
        if (!localtime_r(&now.mSeconds, &local))
            return DUZ_RESULT_FAIL;
        std::strftime(stSecond.mszDate, sizeof(stSecond.mszDate), "%Y-%m-%d", &local);
        std::strftime(stSecond.mszTime, sizeof(stSecond.mszTime), "%H:%M:%S", &local);
        std::strftime(stSecond.mszZone, sizeof(stSecond.mszZone), "%z", &local);
        stSecond.mSeconds = now.mSeconds;
    }
    std::strcpy(out_pszDate, stSecond.mszDate);
    char* pEnd = stpcpy(out_pszTime, stSecond.mszTime);
    if (in_fPrecise) {
        *pEnd++ = '.';
        *pEnd++ = static_cast<char>('0' + now.mun32Milliseconds / 100);
        *pEnd++ = static_cast<char>('0' + now.mun32Milliseconds / 10 % 10);
        *pEnd++ = static_cast<char>('0' + now.mun32Milliseconds % 10);
        std::strcpy(pEnd, stSecond.mszZone);
    }
    return DUZ_RESULT_OK;
}
