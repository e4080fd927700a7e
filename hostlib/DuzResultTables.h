// The result codes of other modules, known here only by their names: those of all classes, and the codes
// of four adapter managers.
#pragma once

#include "utillib/DuzResult.h"

#include <span>

struct AdapterResult {
    DUZ_RESULT result;
    const char* pszName; // after "KPB_RESULT_"
    const char* pszText;
};

struct AdapterClass {
    std::uint32_t un32Class;
    const char* pszPrefix; // of its names for the codes that every class shares, after "KPB_RESULT_"
    std::span<const AdapterResult> results; // searched after the shared codes; the first match counts
};

// Empty for a class without a name.
const char* ResultClassName(std::uint32_t un32Class);

// Null for a class whose codes aren't known.
const AdapterClass* FindAdapterClass(std::uint32_t un32Class);
