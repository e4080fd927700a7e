// Formats the text of a line in the time of the thread that logs.
#pragma once

#include <cstdarg>
#include <cstdint>

// As Vsnprintf, and with the same result for every format, but faster for the plain conversions that nearly
// all lines consist of: texts, characters and integers.
std::uint32_t LogPrintf(char* out_pszText, std::uint32_t un32Size, const char* pszFormat, va_list args)
    __attribute__((format(printf, 3, 0)));
