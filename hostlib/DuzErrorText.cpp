#include "hostlib/DuzErrorText.h"

#include "DuzResultTables.h"

#include "utillib/DuzText.h"

#include <algorithm>
#include <iterator>

namespace {

struct CommonResult {
    std::uint32_t un32Code;
    const char* pszShortName;
    const char* pszDescription;
};

struct ApiResult {
    DUZ_RESULT result;
    const char* pszName;
    const char* pszDescription;
};

#define COMMON_ROW(code, name, text) {code, #name, "DUZ_RESULT_" #name " : " text},
#define API_ROW(value, name, text) {value, "DUZ_RESULT_API_" #name, "DUZ_RESULT_API_" #name " : " text},
constexpr CommonResult COMMON_RESULTS[] = {DUZ_COMMON_RESULTS(COMMON_ROW)};
constexpr ApiResult API_RESULTS[] = {DUZ_API_RESULTS(API_ROW)};
#undef COMMON_ROW
#undef API_ROW

// What the adapters' managers call the common codes, in the same order.
constexpr const char* ADAPTER_TEXTS[] = {"Success",         "Fail",           "FatalError",
                                         "Timeout",         "MisMatch",       "AccessDenied",
                                         "OutOfRange",      "OutOfMemory",    "OutOfResource",
                                         "NullParam",       "InvalidParam",   "InvalidContext",
                                         "InvalidHandle",   "InvalidDevice",  "InvalidConfig",
                                         "InvalidState",    "InvalidMessage", "InvalidOperation",
                                         "NotEnoughMemory", "NotSupported",   "NotInitialized",
                                         "NotFound",        "NotReady",       "NotAccessible",
                                         "NotResponding",   "NotImplemented", "BufferTootSmall",
                                         "UnsuppVersion",   "OpIncomplete"};
static_assert(std::size(ADAPTER_TEXTS) == std::size(COMMON_RESULTS));

constexpr std::uint32_t ClassOf(DUZ_RESULT result)
{
    return (result >> 16) & 0x3FFF;
}
constexpr std::uint32_t CodeOf(DUZ_RESULT result)
{
    return result & 0xFFFF;
}

const CommonResult* FindCommon(std::uint32_t un32Code)
{
    const auto* const pFound = std::ranges::find(COMMON_RESULTS, un32Code, &CommonResult::un32Code);
    return pFound != std::end(COMMON_RESULTS) ? pFound : nullptr;
}

void WriteAdapterResult(const AdapterClass& adapterClass, DUZ_RESULT result, std::uint32_t un32Size,
                        char* pszBuffer)
{
    const CommonResult* const pCommon = FindCommon(CodeOf(result));
    if (pCommon && result == DuzMakeResult(adapterClass.un32Class, pCommon->un32Code)) {
        Snprintf(pszBuffer, un32Size, "KPB_RESULT_%s%s: %s", adapterClass.pszPrefix, pCommon->pszShortName,
                 ADAPTER_TEXTS[pCommon - COMMON_RESULTS]);
        return;
    }
    const auto found = std::ranges::find(adapterClass.results, result, &AdapterResult::result);
    if (found != adapterClass.results.end())
        Snprintf(pszBuffer, un32Size, "KPB_RESULT_%s: %s", found->pszName, found->pszText);
    else
        Snprintf(pszBuffer, un32Size, "UnkErrorCode");
}

} // namespace

DUZ_RESULT DUZGetErrorDescription(DUZ_RESULT in_Result, const char** out_ppszDescription)
{
    if (!out_ppszDescription)
        return DUZ_RESULT_API_NULL_PARAM;
    if (ClassOf(in_Result) != DUZ_CLASS_COMMON && ClassOf(in_Result) != DUZ_CLASS_API) {
        *out_ppszDescription = "Error class not supported by this function";
        return DUZ_RESULT_API_OK;
    }
    // The code alone decides here: callers also pass codes whose class or failure bit got lost.
    const std::uint32_t un32Code = CodeOf(in_Result);
    const auto* const pApi =
        std::ranges::find(API_RESULTS, un32Code, [](const ApiResult& row) { return CodeOf(row.result); });
    if (const CommonResult* const pCommon = FindCommon(un32Code))
        *out_ppszDescription = pCommon->pszDescription;
    else if (pApi != std::end(API_RESULTS))
        *out_ppszDescription = pApi->pszDescription;
    else
        *out_ppszDescription = "Unkown error code";
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZGetErrorString(DUZ_RESULT in_Result, std::uint32_t in_un32Size, char* out_pszBuffer)
{
    if (!out_pszBuffer)
        return DUZ_RESULT_API_NULL_PARAM;
    if (in_un32Size == 0)
        return DUZ_RESULT_API_INVALID_PARAM;

    const std::uint32_t un32Class = ClassOf(in_Result);
    const char* const pszClass = ResultClassName(un32Class);
    const CommonResult* const pCommon = FindCommon(CodeOf(in_Result));
    const auto* const pApi = std::ranges::find(API_RESULTS, in_Result, &ApiResult::result);

    if (pApi != std::end(API_RESULTS))
        Snprintf(out_pszBuffer, in_un32Size, "%s", pApi->pszName);
    else if (pCommon && in_Result == DuzMakeResult(DUZ_CLASS_COMMON, pCommon->un32Code))
        Snprintf(out_pszBuffer, in_un32Size, "DUZ_RESULT_%s", pCommon->pszShortName);
    else if (pCommon && in_Result == DuzMakeResult(DUZ_CLASS_API, pCommon->un32Code))
        Snprintf(out_pszBuffer, in_un32Size, "DUZ_RESULT_API_%s", pCommon->pszShortName);
    else if (const AdapterClass* const pAdapterClass = FindAdapterClass(un32Class))
        WriteAdapterResult(*pAdapterClass, in_Result, in_un32Size, out_pszBuffer);
    else if (pCommon)
        Snprintf(out_pszBuffer, in_un32Size, "%s.%s", pszClass, pCommon->pszShortName);
    else
        Snprintf(out_pszBuffer, in_un32Size, "%s%s0x%08X", pszClass, *pszClass ? "." : "", in_Result);
    return DUZ_RESULT_API_OK;
}
