// A moment, to the millisecond, shown in local time.
#pragma once

#include "classes/common/CKPCAFString.h"
#include "utillib/DuzResult.h"

#include <cstdint>
#include <ctime>

class CKPCAFDateTime {
  public:
    // Now.
    CKPCAFDateTime();
    CKPCAFDateTime(std::time_t in_Seconds, std::uint32_t in_un32Milliseconds)
        : mSeconds(in_Seconds), mun32Milliseconds(in_un32Milliseconds)
    {
    }

    std::time_t GetSeconds() const { return mSeconds; }
    std::uint32_t GetMilliseconds() const { return mun32Milliseconds; }

    // In the format of strftime; null is "%Y-%m-%d %H:%M:%S%z". A moment that the calendar can't hold gives a
    // text that says so.
    CKPCAFString ToString(const char* in_pszFormat) const __attribute__((format(strftime, 2, 0)));

    // The current date, 2026-12-13, and time, 09:05:02.048-0500, for buffers of 64 bytes; without the flag
    // the time ends after the seconds. Made for records written by the thousand.
    static DUZ_RESULT GetStringDateTime(char* out_pszDate, char* out_pszTime, std::uint32_t in_fPrecise);

  private:
    std::time_t mSeconds;
    std::uint32_t mun32Milliseconds;
};
