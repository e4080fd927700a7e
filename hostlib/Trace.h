// The library's own lines: errors (level 0, always written) and traces (from the configured level on).
// They are queued to a thread of their own, so that no other thread waits for a slow output.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzResult.h"

#include <cstdarg>

std::uint32_t DUZ_LOG_V(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Level, const char* in_pszFormat,
                        va_list in_Args) __attribute__((format(printf, 3, 0)));
// A null library is allowed: the line goes to standard error.
void DUZ_LOG_ERR(DUZ_LIB_HANDLE in_hLib, const char* in_pszFormat, ...) __attribute__((format(printf, 2, 3)));
void DUZ_LOG_TRC(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Level, const char* in_pszFormat, ...)
    __attribute__((format(printf, 3, 4)));
// One finished error line, written at once.
void DUZ_LOG_ERR_V_ACTUAL(DUZ_LIB_HANDLE in_hLib, const char* in_pszText);

// The usual failure line, "CALL: REASON\n", and its code in one expression.
DUZ_RESULT DuzLogFailure(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall, const char* in_pszReason,
                         DUZ_RESULT in_Result);
// The same with the result's symbolic name as the reason.
DUZ_RESULT DuzLogFailure(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall, DUZ_RESULT in_Result);

// Whether traces of this level go anywhere: asked before costly lines are put together.
bool DuzTracesLevel(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Level);

// Returns the characters stored, at most size - 1: successive calls can append to one buffer.
std::uint32_t duz_snprintf(char* out_pszBuffer, std::uint32_t in_un32Size, const char* in_pszFormat, ...)
    __attribute__((format(printf, 3, 4)));
