// Where validations write when their caller gives no print callback.
#pragma once

#include <cstdarg>
#include <cstdio>

__attribute__((format(printf, 2, 3))) inline void PrintToStdout(void*, const char* pszFormat, ...)
{
    va_list args;
    va_start(args, pszFormat);
    std::vfprintf(stdout, pszFormat, args);
    va_end(args);
}
