#include "classes/log/RevudSubModule.h"

#include <array>
#include <atomic>
#include <cstddef>

namespace {

using Name = std::array<char, 5>;

constexpr std::array<Name, REVUD_NB_SUBMODULES> NAMES = [] {
    std::array<Name, REVUD_NB_SUBMODULES> names{};
    for (std::size_t i = 0; i < names.size(); ++i)
        names[i] = {'M', static_cast<char>('0' + i / 10), static_cast<char>('0' + i % 10), ' ', '\0'};
    names[REVUD_SUBMODULE_BASE] = {"BASE"};
    names[REVUD_SUBMODULE_HOST] = {"HOST"};
    names[REVUD_SUBMODULE_SERVICE] = {"SER "};
    names[REVUD_SUBMODULE_CMC] = {"CMC "};
    names[REVUD_SUBMODULE_CALL] = {"CALL"};
    names[REVUD_SUBMODULE_TEST] = {"TEST"};
    names[REVUD_SUBMODULE_KPLT] = {"KPLT"};
    return names;
}();

std::array<std::atomic<_DUZ_TRACE_LEVEL>, REVUD_NB_SUBMODULES> saLevels;

} // namespace

const char* REVUD::GetSubModName(_REVUD_SUBMODULE_TYPE in_SubModule)
{
    return in_SubModule < REVUD_NB_SUBMODULES ? NAMES[in_SubModule].data() : "????";
}

_DUZ_TRACE_LEVEL REVUD::GetSubModTraceLevel(_REVUD_SUBMODULE_TYPE in_SubModule)
{
    return in_SubModule < REVUD_NB_SUBMODULES ? saLevels[in_SubModule].load(std::memory_order_relaxed) : 0;
}

DUZ_RESULT REVUD::SetSubModTraceLevel(_REVUD_SUBMODULE_TYPE in_SubModule, _DUZ_TRACE_LEVEL in_Level)
{
    if (in_SubModule >= REVUD_NB_SUBMODULES)
        return DUZ_RESULT_INVALID_PARAM;
    saLevels[in_SubModule].store(in_Level, std::memory_order_relaxed);
    return DUZ_RESULT_OK;
}
