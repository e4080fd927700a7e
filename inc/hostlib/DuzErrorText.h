// Result codes as texts for people.
#pragma once

#include "utillib/DuzResult.h"

// A constant text for a code of the common or the API class: its name, " : " and what it means.
DUZ_RESULT DUZGetErrorDescription(DUZ_RESULT in_Result, const char** out_ppszDescription);

// The symbolic name of any code, cut to the buffer and always terminated. Codes without a name show their
// class and their value.
DUZ_RESULT DUZGetErrorString(DUZ_RESULT in_Result, std::uint32_t in_un32Size, char* out_pszBuffer);
