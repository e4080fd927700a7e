// The calls that applications make: the plain operation, and with the layer on the checks and the records
// around it.
#include "DebugLayer.h"
#include "LibContext.h"
#include "hostlib/DuzErrorText.h"
#include "hostlib/DuzPlainApi.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <span>

namespace {

// What a failure line says of the call: its name and its caller.
struct Site {
    const char* pszCall;
    const char* pszFile;
    std::uint32_t un32Line;
};

// Failures that belong to normal use and aren't logged.
using Quiet = std::initializer_list<DUZ_RESULT>;
constexpr Quiet g_LogAll{};
constexpr Quiet g_QuietSend{DUZ_RESULT_API_INVALID_ADA_HANDLE};
constexpr Quiet g_QuietReceive{DUZ_RESULT_API_TIMEOUT, DUZ_RESULT_API_FILTER_AWAKENED};
constexpr Quiet g_QuietReceiveOne{DUZ_RESULT_API_TIMEOUT, DUZ_RESULT_API_ADA_NOT_READY,
                                  DUZ_RESULT_API_FILTER_AWAKENED};

bool LayerIsOn()
{
    return g_pContextLib.load(std::memory_order_acquire) != nullptr;
}

DUZ_RESULT LogResult(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_RESULT in_Result,
                     const char* in_pszHandle = "")
{
    const char* pszDescription = "";
    DUZGetErrorDescription(in_Result, &pszDescription);
    DUZ_LOG_ERR(in_hLib, "%s:%u> %s: %s %s\n", in_Site.pszFile, in_Site.un32Line, in_Site.pszCall,
                pszDescription, in_pszHandle);
    return in_Result;
}

DUZ_RESULT LogRefused(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_RESULT in_Result,
                      const void* in_pHandle)
{
    char szHandle[32];
    Snprintf(szHandle, sizeof(szHandle), "(0x%08lX)", reinterpret_cast<unsigned long>(in_pHandle));
    return LogResult(in_Site, in_hLib, in_Result, szHandle);
}

DUZ_RESULT CheckLib(const Site& in_Site, DUZ_LIB_HANDLE in_hLib)
{
    const DUZ_RESULT Result = DuzDebugLibValidate(in_hLib);
    return DuzFailed(Result) ? LogRefused(in_Site, nullptr, Result, in_hLib) : Result;
}

DUZ_RESULT CheckFilter(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter)
{
    DUZ_RESULT Result = CheckLib(in_Site, in_hLib);
    if (DuzFailed(Result))
        return Result;
    Result = DuzDebugFilterValidate(in_hLib, in_hFilter);
    return DuzFailed(Result) ? LogRefused(in_Site, in_hLib, Result, in_hFilter) : Result;
}

// The result of a plain call as the application gets it. Successes that carry information keep it.
DUZ_RESULT Finish(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_RESULT in_Result,
                  Quiet in_Quiet = g_LogAll)
{
    if (!DuzFailed(in_Result))
        return in_Result == DUZ_RESULT_OK ? DUZ_RESULT_API_OK : in_Result;
    // A receive call may come back because its library is being closed. The log of that one is gone.
    if (std::ranges::find(in_Quiet, in_Result) == in_Quiet.end())
        LogResult(in_Site, LayerIsOn() ? in_hLib : nullptr, in_Result);
    return in_Result;
}

// --- Calls that are only checked ------------------------------------------------------------------

template <auto Plain, typename... Args>
DUZ_RESULT WithLib(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, Args... in_Args)
{
    if (!LayerIsOn())
        return Plain(in_hLib, in_Args...);
    const DUZ_RESULT Result = CheckLib(in_Site, in_hLib);
    return DuzFailed(Result) ? Result : Finish(in_Site, in_hLib, Plain(in_hLib, in_Args...));
}

template <auto Plain, typename... Args>
DUZ_RESULT WithFilter(const Site& in_Site, Quiet in_Quiet, DUZ_LIB_HANDLE in_hLib,
                      DUZ_FILTER_HANDLE in_hFilter, Args... in_Args)
{
    if (!LayerIsOn())
        return Plain(in_hLib, in_hFilter, in_Args...);
    const DUZ_RESULT Result = CheckFilter(in_Site, in_hLib, in_hFilter);
    return DuzFailed(Result) ? Result
                             : Finish(in_Site, in_hLib, Plain(in_hLib, in_hFilter, in_Args...), in_Quiet);
}

// --- Messages that come to the application --------------------------------------------------------

// The application keeps a message that finds no room in the table.
void Track(const Site& in_Site, const char* in_pszWarnedCall, DUZ_LIB_HANDLE in_hLib,
           std::span<const DUZ_MSG_HANDLE> in_Messages)
{
    for (const DUZ_MSG_HANDLE hMsg : in_Messages)
        if (DuzFailed(DuzDebugMsgAdd(in_hLib, hMsg, in_Site.pszFile, in_Site.un32Line)))
            DUZ_LOG_ERR(in_hLib, "%s:%u> Warning: %s: Debug Hash table is full\n", in_Site.pszFile,
                        in_Site.un32Line, in_pszWarnedCall);
}

template <typename PlainCall>
DUZ_RESULT GetTracked(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* out_phMsg,
                      PlainCall in_PlainCall)
{
    if (out_phMsg)
        *out_phMsg = nullptr;
    DUZ_RESULT Result = CheckLib(in_Site, in_hLib);
    if (DuzFailed(Result))
        return Result;
    Result = Finish(in_Site, in_hLib, in_PlainCall());
    if (!DuzFailed(Result))
        Track(in_Site, "DUZGetMsgDbg", in_hLib, {out_phMsg, 1});
    return Result;
}

// --- Messages that leave the application ----------------------------------------------------------

// Before the plain call: afterwards the address may already be another message's.
DUZ_RESULT Untrack(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    if (!in_hMsg)
        return DUZ_RESULT_API_OK;
    if (in_hMsg->un32DebugMark == DUZ_MSG_DEBUG_MARK) {
        const DUZ_RESULT Result = CheckLib(in_Site, in_hLib);
        if (DuzFailed(Result))
            return Result;
    }
    const DUZ_RESULT Result = DuzDebugMsgRemove(in_hLib, in_hMsg, /*in_fCheckTag=*/true);
    return DuzFailed(Result) ? LogRefused(in_Site, in_hLib, Result, in_hMsg) : Result;
}

void UntrackAll(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, std::span<DUZ_MSG_HANDLE> io_Messages)
{
    for (DUZ_MSG_HANDLE& hMsg : io_Messages) {
        if (hMsg && DuzFailed(DuzDebugMsgRemove(in_hLib, hMsg, /*in_fCheckTag=*/true))) {
            DUZ_LOG_ERR(in_hLib, "%s:%u> DUZSendMsgMultipleDbg: invalid message 0x%p\n", in_Site.pszFile,
                        in_Site.un32Line, static_cast<void*>(hMsg));
            hMsg = nullptr;
        }
    }
}

// --- Filters that come to the application ---------------------------------------------------------

// The place stays with the filter for the library's own warnings, also with the layer off.
DUZ_RESULT StampAndTrack(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter)
{
    DuzMainGuard Guard(in_hLib);
    in_hFilter->fStamped = true;
    in_hFilter->pszFile = in_Site.pszFile;
    in_hFilter->un32Line = in_Site.un32Line;
    return DuzDebugFilterAdd(in_hLib, in_hFilter, in_Site.pszFile, in_Site.un32Line);
}

template <typename PlainCall>
DUZ_RESULT SendTracked(const Site& in_Site, DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                       DUZ_FILTER_HANDLE* out_phImplicitFilter, PlainCall in_PlainCall)
{
    if (out_phImplicitFilter)
        *out_phImplicitFilter = nullptr;
    DUZ_RESULT Result = io_phMsg ? Untrack(in_Site, in_hLib, *io_phMsg) : DUZ_RESULT_API_OK;
    if (DuzFailed(Result)) {
        if (Result != DUZ_RESULT_API_INVALID_LIB_HANDLE)
            *io_phMsg = nullptr; // like every send that a library refuses
        return Result;
    }
    Result = Finish(in_Site, in_hLib, in_PlainCall(), g_QuietSend);
    if (DuzFailed(Result) || !out_phImplicitFilter || !*out_phImplicitFilter)
        return Result;
    const DUZ_RESULT Tracked = StampAndTrack(in_Site, in_hLib, *out_phImplicitFilter);
    if (!DuzFailed(Tracked))
        return Result;
    DUZDestroyMsgFilterEx(in_hLib, out_phImplicitFilter);
    *out_phImplicitFilter = nullptr;
    return LogResult(in_Site, in_hLib, Tracked);
}

} // namespace

// --- Opening and closing --------------------------------------------------------------------------

DUZ_RESULT DUZOpenLibDbg(_DUZ_LIB_PARAMS* io_pParams, DUZ_LIB_HANDLE* out_phLib, const char* in_pszVersion,
                         std::uint32_t in_un32BuildNumber, const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (out_phLib)
        *out_phLib = nullptr;
    const auto Fail = [&](DUZ_LIB_HANDLE in_hLib, DUZ_RESULT in_Result, const char* in_pszText) {
        DUZ_LOG_ERR(in_hLib, "%s:%u> DuzOpenLibDbg: %s\n", in_pszFile, in_un32Line, in_pszText);
        return in_Result;
    };
    char szMismatch[256];
    if (!in_pszVersion || std::strcmp(in_pszVersion, DUZ_VERSION_STRING) != 0) {
        Snprintf(szMismatch, sizeof(szMismatch), "ERROR: Application linked with '%s', hostlib is '%s' !!!",
                 in_pszVersion ? in_pszVersion : "", DUZ_VERSION_STRING);
        return Fail(nullptr, DUZ_RESULT_API_MISMATCH, szMismatch);
    }
    if (in_un32BuildNumber != DUZ_BUILD_NUMBER) {
        Snprintf(szMismatch, sizeof(szMismatch),
                 "ERROR: Application linked with build number 0x%08X, hostlib is 0x%08X !!!",
                 in_un32BuildNumber, DUZ_BUILD_NUMBER);
        return Fail(nullptr, DUZ_RESULT_API_MISMATCH, szMismatch);
    }

    DUZ_RESULT Result = DUZOpenLib(io_pParams, out_phLib);
    const DUZ_LIB_HANDLE hLib = DuzFailed(Result) ? nullptr : *out_phLib;
    if (hLib) {
        Result = DuzDebugInit(hLib);
        if (!DuzFailed(Result))
            Result = DuzDebugLibAdd(hLib);
    }
    if (!DuzFailed(Result))
        return DUZ_RESULT_API_OK;

    const char* pszDescription = "";
    DUZGetErrorDescription(Result, &pszDescription);
    Fail(hLib, Result, pszDescription);
    if (hLib) {
        DuzDebugUninit(hLib);
        DUZCloseLibEx(out_phLib);
    }
    return Result;
}

DUZ_RESULT DUZCloseLibDbg(DUZ_LIB_HANDLE* io_phLib, const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (!LayerIsOn())
        return DUZCloseLibEx(io_phLib);
    const Site Here{"DuzCloseLibDbg", in_pszFile, in_un32Line};
    const DUZ_LIB_HANDLE hLib = io_phLib ? *io_phLib : nullptr;
    DUZ_RESULT Result = CheckLib(Here, hLib);
    if (DuzFailed(Result))
        return Result;
    DUZPrintLeakDbg(hLib);
    Result = DuzDebugLibRemove(hLib);
    if (DuzFailed(Result))
        return LogRefused(Here, hLib, Result, hLib);
    DuzDebugUninit(hLib);
    Result = DUZCloseLibEx(io_phLib);
    return DuzFailed(Result) ? LogResult(Here, *io_phLib, Result) : DUZ_RESULT_API_OK;
}

// --- Messages -------------------------------------------------------------------------------------

DUZ_RESULT DUZGetMsgDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg,
                        const char* in_pszFile, std::uint32_t in_un32Line)
{
    const auto Plain = [&] { return DUZGetMsg(in_hLib, in_un32PayloadSize, out_phMsg); };
    return LayerIsOn() ? GetTracked({"DuzGetMsgDbg", in_pszFile, in_un32Line}, in_hLib, out_phMsg, Plain)
                       : Plain();
}

DUZ_RESULT DUZGetMsgFromPoolDbg(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool,
                                std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg,
                                const char* in_pszFile, std::uint32_t in_un32Line)
{
    const auto Plain = [&] { return DUZGetMsgFromPool(in_hLib, in_hPool, in_un32PayloadSize, out_phMsg); };
    if (!LayerIsOn())
        return Plain();
    const DUZ_RESULT Result =
        GetTracked({"DUZGetMsgFromPoolDbg", in_pszFile, in_un32Line}, in_hLib, out_phMsg, Plain);
    // What the application forgets to write shall show.
    if (!DuzFailed(Result))
        std::memset((*out_phMsg)->Payload(), 0xCF, (*out_phMsg)->un32PayloadMaxLength);
    return Result;
}

DUZ_RESULT DUZReleaseMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg, const char* in_pszFile,
                            std::uint32_t in_un32Line)
{
    if (!LayerIsOn())
        return DUZReleaseMsgEx(in_hLib, io_phMsg);
    const Site Here{"DuzReleaseMsgDbg", in_pszFile, in_un32Line};
    const DUZ_RESULT Result = io_phMsg ? Untrack(Here, in_hLib, *io_phMsg) : DUZ_RESULT_API_OK;
    return DuzFailed(Result) ? Result : Finish(Here, in_hLib, DUZReleaseMsgEx(in_hLib, io_phMsg));
}

// --- Sending --------------------------------------------------------------------------------------

DUZ_RESULT DUZSendMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                         DUZ_FILTER_HANDLE* out_phImplicitFilter, const char* in_pszFile,
                         std::uint32_t in_un32Line)
{
    const auto Plain = [&] { return DUZSendMsgEx(in_hLib, io_phMsg, out_phImplicitFilter); };
    return LayerIsOn() ? SendTracked({"DUZSendMsgDbg", in_pszFile, in_un32Line}, in_hLib, io_phMsg,
                                     out_phImplicitFilter, Plain)
                       : Plain();
}

DUZ_RESULT DUZSendMsg2Dbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg,
                          const _DUZ_SEND_OPTIONS* in_pOptions, const char* in_pszFile,
                          std::uint32_t in_un32Line)
{
    const auto Plain = [&] { return DUZSendMsg2Ex(in_hLib, io_phMsg, in_pOptions); };
    return LayerIsOn() ? SendTracked({"DUZSendMsg2Dbg", in_pszFile, in_un32Line}, in_hLib, io_phMsg,
                                     in_pOptions ? in_pOptions->phImplicitFilter : nullptr, Plain)
                       : Plain();
}

DUZ_RESULT DUZSendMsgMultipleDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsg, DUZ_MSG_HANDLE* io_ahMsg,
                                 const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (!LayerIsOn())
        return DUZSendMsgMultipleEx(in_hLib, in_un32NbMsg, io_ahMsg);
    const Site Here{"DUZSendMsgMultipleDbg", in_pszFile, in_un32Line};
    const DUZ_RESULT Result = CheckLib(Here, in_hLib);
    if (DuzFailed(Result))
        return Result;
    if (io_ahMsg)
        UntrackAll(Here, in_hLib, {io_ahMsg, in_un32NbMsg});
    return Finish(Here, in_hLib, DUZSendMsgMultipleEx(in_hLib, in_un32NbMsg, io_ahMsg), g_QuietSend);
}

// --- Receiving ------------------------------------------------------------------------------------

DUZ_RESULT DUZReceiveMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                            std::uint32_t in_un32TimeoutMs, DUZ_MSG_HANDLE* out_phMsg, const char* in_pszFile,
                            std::uint32_t in_un32Line)
{
    if (!LayerIsOn())
        return DUZReceiveMsg(in_hLib, in_hFilter, in_un32TimeoutMs, out_phMsg);
    const Site Here{"DUZReceiveMsgDbg", in_pszFile, in_un32Line};
    if (out_phMsg)
        *out_phMsg = nullptr;
    DUZ_RESULT Result = CheckFilter(Here, in_hLib, in_hFilter);
    if (DuzFailed(Result))
        return Result;
    Result = Finish(Here, in_hLib, DUZReceiveMsg(in_hLib, in_hFilter, in_un32TimeoutMs, out_phMsg),
                    g_QuietReceiveOne);
    if (!DuzFailed(Result))
        Track(Here, "DUZReceiveMsgDbg", in_hLib, {out_phMsg, 1});
    return Result;
}

DUZ_RESULT DUZReceiveMsgMultipleDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                    std::uint32_t in_un32TimeoutMs, std::uint32_t* out_pun32NbMsg,
                                    DUZ_MSG_HANDLE* out_ahMsg, const char* in_pszFile,
                                    std::uint32_t in_un32Line)
{
    if (!LayerIsOn())
        return DUZReceiveMsgMultiple(in_hLib, in_hFilter, in_un32TimeoutMs, out_pun32NbMsg, out_ahMsg);
    const Site Here{"DUZReceiveMsgMultipleDbg", in_pszFile, in_un32Line};
    if (out_pun32NbMsg)
        *out_pun32NbMsg = 0;
    if (out_ahMsg)
        std::fill_n(out_ahMsg, DUZ_RECEIVE_MULTIPLE_MAX, nullptr);
    DUZ_RESULT Result = CheckFilter(Here, in_hLib, in_hFilter);
    if (DuzFailed(Result))
        return Result;
    Result = Finish(Here, in_hLib,
                    DUZReceiveMsgMultiple(in_hLib, in_hFilter, in_un32TimeoutMs, out_pun32NbMsg, out_ahMsg),
                    g_QuietReceive);
    if (!DuzFailed(Result))
        Track(Here, "DUZReceiveMsgMultipleDbg", in_hLib, {out_ahMsg, *out_pun32NbMsg});
    return Result;
}

DUZ_RESULT DUZSendReceiveMsgMultipleDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbMsgToSend,
                                        DUZ_MSG_HANDLE* io_ahMsgToSend, DUZ_FILTER_HANDLE in_hFilter,
                                        std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                        DUZ_MSG_HANDLE* out_ahMsg, const char* in_pszFile,
                                        std::uint32_t in_un32Line)
{
    const auto Plain = [&] {
        return DUZSendReceiveMsgMultiple(in_hLib, in_un32NbMsgToSend, io_ahMsgToSend, in_hFilter,
                                         in_un32TimeoutMs, io_pun32NbMsg, out_ahMsg);
    };
    if (!LayerIsOn())
        return Plain();
    const Site Here{"DUZSendReceiveMsgMultipleDbg", in_pszFile, in_un32Line};
    DUZ_RESULT Result = CheckFilter(Here, in_hLib, in_hFilter);
    if (DuzFailed(Result)) {
        if (io_pun32NbMsg)
            *io_pun32NbMsg = 0;
        return Result;
    }
    // With an argument missing the plain call refuses, and the messages stay with the application.
    if (io_ahMsgToSend && io_pun32NbMsg && out_ahMsg)
        UntrackAll(Here, in_hLib, {io_ahMsgToSend, in_un32NbMsgToSend});
    Result = Finish(Here, in_hLib, Plain(), g_QuietReceive);
    if (!DuzFailed(Result))
        Track(Here, "DUZSendReceiveMsgMultipleDbg", in_hLib, {out_ahMsg, *io_pun32NbMsg});
    return Result;
}

DUZ_RESULT DUZWaitMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, std::uint32_t in_un32TimeoutMs,
                         std::uint32_t* out_pun32NbMsg, const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithFilter<DUZWaitMsg>({"DuzWaitMsgDbg", in_pszFile, in_un32Line}, g_QuietReceive, in_hLib,
                                  in_hFilter, in_un32TimeoutMs, out_pun32NbMsg);
}

DUZ_RESULT DUZFlushMsgsDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                           std::uint32_t* out_pun32NbMsg, const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithFilter<DUZFlushMsgs>({"DuzFlushMsgsDbg", in_pszFile, in_un32Line}, g_LogAll, in_hLib,
                                    in_hFilter, out_pun32NbMsg);
}

// --- Filters --------------------------------------------------------------------------------------

DUZ_RESULT DUZCreateMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                                 _DUZ_FILTER_PARAMS* io_aFilterParams, DUZ_FILTER_HANDLE* out_phFilter,
                                 const char* in_pszFile, std::uint32_t in_un32Line)
{
    const Site Here{"DuzCreateMsgFilterDbg", in_pszFile, in_un32Line};
    if (out_phFilter)
        *out_phFilter = nullptr;
    const bool fLayerIsOn = LayerIsOn();
    DUZ_RESULT Result = fLayerIsOn ? CheckLib(Here, in_hLib) : DUZ_RESULT_API_OK;
    if (DuzFailed(Result))
        return Result;
    Result = DUZCreateMsgFilterEx(in_hLib, in_un32NbParams, io_aFilterParams, out_phFilter);
    if (!DuzFailed(Result)) {
        const DUZ_RESULT Tracked = StampAndTrack(Here, in_hLib, *out_phFilter);
        if (!DuzFailed(Tracked))
            return fLayerIsOn ? Finish(Here, in_hLib, Result) : Result;
        Result = Tracked;
    }
    LogResult(Here, in_hLib, Result);
    if (out_phFilter && *out_phFilter) {
        DUZDestroyMsgFilterEx(in_hLib, out_phFilter);
        *out_phFilter = nullptr;
    }
    return Result;
}

DUZ_RESULT DUZModifyMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter,
                                 std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aFilterParams,
                                 const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams,
                                 const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithLib<DUZModifyMsgFilter>({"DuzModifyMsgFilterDbg", in_pszFile, in_un32Line}, in_hLib,
                                       in_hFilter, in_un32NbParams, io_aFilterParams, in_pCallbackParams);
}

DUZ_RESULT DUZDestroyMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE* io_phFilter,
                                  const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (!LayerIsOn())
        return DUZDestroyMsgFilterEx(in_hLib, io_phFilter);
    const Site Here{"DuzDestroyMsgFilterDbg", in_pszFile, in_un32Line};
    const DUZ_FILTER_HANDLE hFilter = io_phFilter ? *io_phFilter : nullptr;
    DUZ_RESULT Result = CheckLib(Here, in_hLib);
    if (DuzFailed(Result))
        return Result;
    Result = DuzDebugFilterRemove(in_hLib, hFilter);
    if (DuzFailed(Result))
        return LogRefused(Here, in_hLib, Result, hFilter);
    Result = Finish(Here, in_hLib, DUZDestroyMsgFilterEx(in_hLib, io_phFilter));
    if (Result == DUZ_RESULT_API_FILTER_FREED_W_MSG_IN_Q)
        LogResult(Here, in_hLib, Result);
    else if (DuzFailed(Result)) // it lives on, and must stay known to be destroyed later
        DuzDebugFilterAdd(in_hLib, hFilter, hFilter->pszFile, hFilter->un32Line);
    return Result;
}

DUZ_RESULT DUZWakeMsgFilterDbg(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, const char* in_pszFile,
                               std::uint32_t in_un32Line)
{
    return WithFilter<DUZWakeMsgFilter>({"DuzWakeMsgFilterDbg", in_pszFile, in_un32Line}, g_LogAll, in_hLib,
                                        in_hFilter);
}

// --- Peers ----------------------------------------------------------------------------------------

DUZ_RESULT DUZGetAdaptersListDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                 std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahAdapters,
                                 const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithLib<DUZGetAdaptersList>({"DuzGetAdaptersListDbg", in_pszFile, in_un32Line}, in_hLib,
                                       in_un32Capacity, out_pun32Count, out_ahAdapters);
}

DUZ_RESULT DUZGetRemoteHostsListDbg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                    std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahHosts,
                                    const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithLib<DUZGetRemoteHostsList>({"DuzGetRemoteHostsListDbg", in_pszFile, in_un32Line}, in_hLib,
                                          in_un32Capacity, out_pun32Count, out_ahHosts);
}

DUZ_RESULT DUZCreateAssociationDbg(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithLib<DUZCreateAssociation>({"DUZCreateAssociationDbg", in_pszFile, in_un32Line}, in_hLib);
}

DUZ_RESULT DUZDestroyAssociationDbg(DUZ_LIB_HANDLE in_hLib, const char* in_pszFile, std::uint32_t in_un32Line)
{
    return WithLib<DUZDestroyAssociation>({"DUZDestroyAssociationDbg", in_pszFile, in_un32Line}, in_hLib);
}
