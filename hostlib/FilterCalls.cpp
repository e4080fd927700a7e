// The calls with which applications make, change, wake and destroy filters.
#include "LibContext.h"
#include "hostlib/DuzPlainApi.h"

#include <algorithm>
#include <span>

namespace {

// A filter whose reader was silent for longer had lost its reader.
constexpr std::uint32_t READER_SILENT_MS = 5000;

// A test together with its opposite can never pass.
bool HasContradiction(const _DUZ_FILTER_PARAMS& in_Criterion)
{
    constexpr std::uint32_t TESTS = 0x7F;
    const std::uint32_t un32Mask = in_Criterion.un32FilterMask;
    return (un32Mask & (un32Mask >> 8) & TESTS) != 0;
}

} // namespace

DUZ_RESULT DUZCreateMsgFilterEx(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                                _DUZ_FILTER_PARAMS* io_aFilterParams, DUZ_FILTER_HANDLE* out_phFilter)
{
    const auto Fail = [in_hLib](const char* pszReason, DUZ_RESULT result) {
        return DuzLogFailure(in_hLib, "DUZCreateMsgFilter", pszReason, result);
    };
    if (out_phFilter)
        *out_phFilter = nullptr;
    if (!in_hLib)
        return Fail("DUZ_RESULT_API_INVALID_LIB_HANDLE", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!io_aFilterParams)
        return Fail("in_aFilterParams is NULL", DUZ_RESULT_API_NULL_PARAM);
    if (!out_phFilter)
        return Fail("out_phFilter is NULL", DUZ_RESULT_API_NULL_PARAM);
    if (in_un32NbParams == 0)
        return Fail("No parameters in filter", DUZ_RESULT_API_INVALID_PARAM);
    if (in_un32NbParams > DUZ_MAX_FILTER_PARAMS)
        return Fail("Too many parameters in filter", DUZ_RESULT_API_INVALID_PARAM);
    if (std::ranges::any_of(std::span(io_aFilterParams, in_un32NbParams), HasContradiction))
        return Fail("Invalid filter mask", DUZ_RESULT_API_INVALID_PARAM);

    DuzMainGuard guard(in_hLib);
    DuzFilterContext* pFilter = nullptr;
    DUZ_RESULT result = DuzFilterCreate(in_hLib, in_un32NbParams, io_aFilterParams, &pFilter);
    if (DuzFailed(result))
        return result;
    result = DuzFilterActivate(in_hLib, pFilter);
    if (DuzFailed(result))
        (void)DuzFilterDestroy(in_hLib, pFilter);
    else
        *out_phFilter = pFilter;
    return result;
}

DUZ_RESULT DUZModifyMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                              std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aFilterParams,
                              const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams)
{
    const auto Fail = [in_hLib](const char* pszReason, DUZ_RESULT result) {
        return DuzLogFailure(in_hLib, "DUZModifyMsgFilter", pszReason, result);
    };
    if (!in_hLib)
        return Fail("DUZ_RESULT_API_INVALID_LIB_HANDLE", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (in_un32NbParams > 0 && !io_aFilterParams)
        return Fail("No parameters in filter", DUZ_RESULT_API_INVALID_PARAM);
    if (!in_hFilter)
        return Fail("DUZ_RESULT_API_NULL_PARAM", DUZ_RESULT_API_NULL_PARAM);
    if (in_un32NbParams > DUZ_MAX_FILTER_PARAMS)
        return Fail("Too many parameters in filter", DUZ_RESULT_API_INVALID_PARAM);
    if (in_pCallbackParams && in_pCallbackParams->pFctFilterMsgReceived) {
        if (in_pCallbackParams->un32FilterMaxMsgPerCallback == 0)
            return Fail("un32FilterMaxMsgPerCallback cannot be 0 when pFctFilterMsgReceived is used",
                        DUZ_RESULT_API_INVALID_PARAM);
        if (in_pCallbackParams->un32FilterMaxMsgPerCallback > DUZ_MAX_MSG_PER_RECEIVE_LOOP)
            return Fail("un32FilterMaxMsgPerCallback cannot be greater than "
                        "DUZ_MAX_MSG_PER_RECEIVE_LOOPwhen pFctFilterMsgReceived is used",
                        DUZ_RESULT_API_INVALID_PARAM);
    }
    DuzMainGuard guard(in_hLib);
    return DuzFilterModify(in_hLib, in_hFilter, in_un32NbParams, io_aFilterParams, in_pCallbackParams);
}

DUZ_RESULT DUZDestroyMsgFilterEx(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE* io_phFilter)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZDestroyMsgFilter", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!io_phFilter || !*io_phFilter)
        return DuzLogFailure(in_hLib, "DUZDestroyMsgFilter", DUZ_RESULT_API_INVALID_FIL_HANDLE);

    DuzMainGuard guard(in_hLib);
    DuzFilterContext* const pFilter = *io_phFilter;
    std::uint32_t un32NbFreed = 0;
    std::uint32_t un32SilentMs = 0;
    // Nothing of the filter is read before this has found it: another thread may have destroyed it.
    DUZ_RESULT result = DuzFilterDeactivate(in_hLib, pFilter, &un32NbFreed);
    if (!DuzFailed(result)) {
        un32SilentMs = DUZGetClock() - pFilter->un32LastTick;
        result = pFilter->fImplicit ? DuzFilterImplicitRelease(in_hLib, pFilter)
                                    : DuzFilterDestroy(in_hLib, pFilter);
    }
    if (DuzFailed(result))
        return DuzLogFailure(in_hLib, "DUZDestroyMsgFilter", "Filter Destroy Failed", result);
    *io_phFilter = nullptr;
    return un32NbFreed > 0 && un32SilentMs > READER_SILENT_MS ? DUZ_RESULT_API_FILTER_FREED_W_MSG_IN_Q
                                                              : DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZWakeMsgFilter(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZWakeMsgFilter", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!in_hFilter)
        return DuzLogFailure(in_hLib, "DUZWakeMsgFilter", DUZ_RESULT_API_INVALID_FIL_HANDLE);
    DuzMainGuard guard(in_hLib);
    DuzFilterWake(in_hLib, in_hFilter, DUZ_RESULT_API_FILTER_AWAKENED);
    return DUZ_RESULT_API_OK;
}
