// Every trace line belongs to a sub-module, which has a name of four characters and a threshold of its own:
// a line is written when its level is at or above it.
#pragma once

#include "utillib/DuzResult.h"
#include "utillib/DuzTraceLevel.h"

#include <cstdint>

// Applications may use the numbers in between.
enum _REVUD_SUBMODULE_TYPE : std::uint32_t {
    REVUD_SUBMODULE_BASE = 1,
    REVUD_SUBMODULE_HOST = 2, // what the host library prints
    REVUD_SUBMODULE_SERVICE = 4,
    REVUD_SUBMODULE_CMC = 5,
    REVUD_SUBMODULE_CALL = 6,
    REVUD_SUBMODULE_TEST = 11,
    REVUD_SUBMODULE_KPLT = 37,
};
constexpr std::uint32_t REVUD_NB_SUBMODULES = 65;

namespace REVUD {

const char* GetSubModName(_REVUD_SUBMODULE_TYPE in_SubModule);

// 0 while the log is down, so that every line passes and is kept for its start.
_DUZ_TRACE_LEVEL GetSubModTraceLevel(_REVUD_SUBMODULE_TYPE in_SubModule);
// Until the log's parameters are set again.
DUZ_RESULT SetSubModTraceLevel(_REVUD_SUBMODULE_TYPE in_SubModule, _DUZ_TRACE_LEVEL in_Level);

} // namespace REVUD
