#include "classes/comm/CKPCAFComm.h"

#include "classes/common/RevudLog.h"
#include "classes/log/CKPCAFLog.h"
#include "classes/log/CKPCAFLogTrace.h"
#include "hostlib/DuzGwAddr.h"
#include "utillib/DuzText.h"

#include <cstring>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

namespace {

// The host library's levels grow with importance, too, but are its own: 1 to 9, and 0 for errors. Their
// texts may come with line ends in front and behind, or consist of one.
void Log(_DUZ_TRACE_LEVEL in_Level, std::string_view in_Text)
{
    const std::size_t begin = in_Text.find_first_not_of('\n');
    if (begin == std::string_view::npos)
        return;
    in_Text = in_Text.substr(begin, in_Text.find_last_not_of('\n') + 1 - begin);
    CKPCAFLogTrace(REVUD_SUBMODULE_HOST)
        .LogTrace(in_Level, "%.*s", static_cast<int>(in_Text.size()), in_Text.data());
}
void LogError(void*, DUZ_LIB_HANDLE, const char* in_pszText)
{
    Log(KPERR, in_pszText);
}
void LogLibTrace(void*, DUZ_LIB_HANDLE, const char* in_pszText)
{
    Log(KPLV4, in_pszText);
}

// Whoever wants to see everything of the sub-module wants to see the library's details, too.
std::uint32_t LibTraceLevel()
{
    const bool fAll = CKPCAFLog::IsInitialized() && REVUD::GetSubModTraceLevel(REVUD_SUBMODULE_HOST) == KPLV0;
    return fAll ? 1 : 9;
}

template <std::size_t SIZE> void Copy(char (&out_szText)[SIZE], const char* in_pszText)
{
    Snprintf(out_szText, SIZE, "%s", in_pszText);
}

_DUZ_LIB_PARAMS ParamsToOpenWith(const CKPCAFCommParams& in_Params)
{
    _DUZ_LIB_PARAMS params{};
    params.un32ParamsVersion = 1;
    Copy(params.szApplicationName, in_Params.mstrApplicationName);
    Copy(params.szGwAddress0, in_Params.mszGwAddress0);
    Copy(params.szGwAddress1, in_Params.mszGwAddress1);
    params.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
    params.fDisableAdapterComm = 1;
    params.un32ReceiveFifoSize = in_Params.mun32ReceiveFifoSize;
    params.pFctErrorPrint = LogError;
    params.pFctTracePrint = LogLibTrace;
    return params;
}

// Fills in what may change while the library is open. What the parameters leave open stays as it is in the
// record: at the opening nothing, later what the library found in its environment. The record then points to
// the gateways.
DUZ_RESULT FillInChangeable(const CKPCAFCommParams& in_Params, _DUZ_LIB_PARAMS& io_Params,
                            std::vector<_DUZ_EXTRA_GW_ADDR>& out_Gateways)
{
    if (in_Params.mun16GwPort != 0)
        io_Params.aun16GwPorts[0] = in_Params.mun16GwPort;
    io_Params.NetworkRedundancy = {.fConfigured = 1,
                                   .un32PollDelayMs = in_Params.mun32PollDelayMs,
                                   .un32NetworkDownDelayMs = in_Params.mun32NetworkDownDelayMs,
                                   .un32AdapterDownDelayMs = in_Params.mun32AdapterDownDelayMs,
                                   .fGw0Enabled = 1,
                                   .fGw1Enabled = 1,
                                   .un32PreferredGateway = 0,
                                   .un32FlowControlMode = 0};
    io_Params.un32TraceLevel = LibTraceLevel();

    char szError[DUZ_GW_ADDR_ERROR_SIZE];
    std::uint32_t un32Count = 0;
    const DUZ_RESULT result = DUZParseExtraGwAddr(in_Params.mstrRemoteAddr, &un32Count, nullptr, szError);
    if (DuzFailed(result)) {
        Log(KPERR, szError);
        return result;
    }
    if (un32Count == 0) {
        // Not those of an earlier file: without a list the library takes its environment's.
        io_Params.paExtraGwAddr = nullptr;
        io_Params.un32NbExtraGwAddr = 0;
        return DUZ_RESULT_OK;
    }
    out_Gateways.resize(un32Count);
    DUZParseExtraGwAddr(in_Params.mstrRemoteAddr, &un32Count, out_Gateways.data(), szError);
    // The library does this only when it opens, and takes 0 for "disabled" later.
    for (_DUZ_EXTRA_GW_ADDR& gateway : out_Gateways)
        if (gateway.un16Port == 0)
            gateway.un16Port = io_Params.aun16GwPorts[0];
    io_Params.paExtraGwAddr = out_Gateways.data();
    io_Params.un32NbExtraGwAddr = un32Count;
    return DUZ_RESULT_OK;
}

// Puts back what can't change while the library is open. True when something had changed.
bool KeepFixed(const CKPCAFCommParams& in_Current, CKPCAFCommParams& io_New)
{
    const bool fSame = io_New.mstrApplicationName == in_Current.mstrApplicationName &&
                       std::strcmp(io_New.mszGwAddress0, in_Current.mszGwAddress0) == 0 &&
                       std::strcmp(io_New.mszGwAddress1, in_Current.mszGwAddress1) == 0;
    io_New.mstrApplicationName = in_Current.mstrApplicationName;
    Copy(io_New.mszGwAddress0, in_Current.mszGwAddress0);
    Copy(io_New.mszGwAddress1, in_Current.mszGwAddress1);
    return !fSame;
}

} // namespace

void CKPCAFCommParams::Apply(const CKPCAFCfgCmdLine& in_CmdLine)
{
    if (in_CmdLine.mun16GwPort != 0)
        mun16GwPort = in_CmdLine.mun16GwPort;
    if (in_CmdLine.mstrGwAddress0 != "")
        Copy(mszGwAddress0, in_CmdLine.mstrGwAddress0);
    if (in_CmdLine.mstrGwAddress1 != "")
        Copy(mszGwAddress1, in_CmdLine.mstrGwAddress1);
}

constinit std::mutex CKPCAFComm::sChangeMutex;
constinit std::mutex CKPCAFComm::sMutex;
constinit CKPCAFComm* CKPCAFComm::spInstance = nullptr;

template <typename WORK> DUZ_RESULT CKPCAFComm::WithInstance(const char* in_pszFunction, WORK&& in_Work)
{
    return REVUD::CatchToResult(in_pszFunction, [&] {
        const std::lock_guard guard(sChangeMutex);
        return spInstance ? in_Work(*spInstance)
                          : REVUD::LogFailure(in_pszFunction, "Must init first", DUZ_RESULT_NOT_READY);
    });
}

DUZ_RESULT CKPCAFComm::Init(const CKPCAFCommParams& in_Params)
{
    constexpr const char* FUNCTION = "CKPCAFComm::Init";
    return REVUD::CatchToResult(FUNCTION, [&] {
        const std::lock_guard guard(sChangeMutex);
        if (spInstance)
            return REVUD::LogFailure(FUNCTION, "Cannot init twice.", DUZ_RESULT_INVALID_OPERATION);
        std::unique_ptr<CKPCAFComm> comm(new CKPCAFComm(in_Params));
        _DUZ_LIB_PARAMS params = ParamsToOpenWith(in_Params);
        std::vector<_DUZ_EXTRA_GW_ADDR> gateways;
        DUZ_RESULT result = FillInChangeable(in_Params, params, gateways);
        if (!DuzFailed(result))
            result = DUZOpenLib(&params, &comm->mhDuzLib);
        if (DuzFailed(result))
            return REVUD::LogFailure(FUNCTION, "Failed to open the host library", result);
        const std::lock_guard pointerGuard(sMutex);
        spInstance = comm.release();
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFComm::Modify(const CKPCAFCommParams& in_Params)
{
    _DUZ_LIB_PARAMS params;
    DUZ_RESULT result = DUZGetLibParams(mhDuzLib, &params);
    std::vector<_DUZ_EXTRA_GW_ADDR> gateways;
    if (!DuzFailed(result))
        result = FillInChangeable(in_Params, params, gateways);
    params.fEnableHostComm = mfStarted;
    params.fDisableAdapterComm = !mfStarted;
    if (!DuzFailed(result))
        result = DUZModifLibParams(mhDuzLib, &params);
    return DuzFailed(result) ? result : DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFComm::Start()
{
    return WithInstance("CKPCAFComm::Start", [](CKPCAFComm& comm) {
        const std::uint32_t fWasStarted = std::exchange(comm.mfStarted, 1);
        const DUZ_RESULT result = fWasStarted ? DUZ_RESULT_OK : comm.Modify(comm.mParams);
        if (!DuzFailed(result))
            return result;
        comm.mfStarted = 0;
        return REVUD::LogFailure("CKPCAFComm::Start", "Failed to connect the host library", result);
    });
}

DUZ_RESULT CKPCAFComm::SetParam(const CKPCAFCommParams& in_Params)
{
    return WithInstance("CKPCAFComm::SetParam", [&](CKPCAFComm& comm) {
        CKPCAFCommParams params = in_Params;
        if (KeepFixed(comm.mParams, params))
            REVUD::LogTrace(KPMSG,
                            "The application's name and its gateway addresses change at its next start");
        const DUZ_RESULT result = comm.Modify(params);
        if (DuzFailed(result))
            return REVUD::LogFailure("CKPCAFComm::SetParam", "Failed to change the host library's parameters",
                                     result);
        comm.mParams = std::move(params);
        return result;
    });
}

DUZ_RESULT CKPCAFComm::ValidateParam(const CKPCAFCommParams& in_Params)
{
    return REVUD::CatchToResult("CKPCAFComm::ValidateParam", [&] {
        const std::lock_guard guard(sChangeMutex);
        _DUZ_LIB_PARAMS params = ParamsToOpenWith(in_Params);
        std::vector<_DUZ_EXTRA_GW_ADDR> gateways;
        DUZ_RESULT result = FillInChangeable(in_Params, params, gateways);
        if (!DuzFailed(result))
            result = DUZValidateLibParams(spInstance ? spInstance->mhDuzLib : nullptr, &params);
        return DuzFailed(result) ? result : DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFComm::Uninit()
{
    std::unique_ptr<CKPCAFComm> comm;
    {
        const std::scoped_lock guard(sChangeMutex, sMutex);
        if (!spInstance)
            return DUZ_RESULT_OK;
        // Closed, the library would be gone under its users.
        if (spInstance->mun32NbUsers != 0)
            return REVUD::LogFailure("CKPCAFComm::Uninit",
                                     "BUG: Called before ReleaseHostLibInstance() been called by all owners!",
                                     DUZ_RESULT_INVALID_STATE);
        comm.reset(std::exchange(spInstance, nullptr));
    }
    // Without the lock: the library waits for threads that may be about to borrow it.
    return DUZCloseLibEx(&comm->mhDuzLib) == DUZ_RESULT_API_OK ? DUZ_RESULT_OK : DUZ_RESULT_FAIL;
}

std::uint32_t CKPCAFComm::IsInitialized()
{
    const std::lock_guard guard(sMutex);
    return spInstance != nullptr;
}

DUZ_RESULT CKPCAFComm::Poll()
{
    return WithInstance("CKPCAFComm::Poll", [](CKPCAFComm& comm) {
        const DUZ_RESULT result = DUZPollLibrary(comm.mhDuzLib);
        return DuzFailed(result) ? result : DUZ_RESULT_OK;
    });
}

DUZ_LIB_HANDLE CKPCAFComm::GetHostLibInstance()
{
    const std::lock_guard guard(sMutex);
    if (!spInstance)
        return nullptr;
    ++spInstance->mun32NbUsers;
    return spInstance->mhDuzLib;
}

void CKPCAFComm::ReleaseHostLibInstance()
{
    const std::lock_guard guard(sMutex);
    if (!spInstance)
        return;
    if (spInstance->mun32NbUsers == 0)
        REVUD::LogTrace(KPERR, "CKPCAFComm::ReleaseHostLibInstance() called too many times!");
    else
        --spInstance->mun32NbUsers;
}

DUZ_RESULT CKPCAFComm::GetGwPort(std::uint32_t* out_pun32Port)
{
    *out_pun32Port = 0;
    const DUZ_LIB_HANDLE hDuzLib = GetHostLibInstance();
    if (!hDuzLib)
        return DUZ_RESULT_FAIL;
    _DUZ_LIB_PARAMS params;
    const DUZ_RESULT result = DUZGetLibParams(hDuzLib, &params);
    ReleaseHostLibInstance();
    if (DuzFailed(result))
        return DUZ_RESULT_FAIL;
    *out_pun32Port = params.aun16GwPorts[0];
    return DUZ_RESULT_OK;
}
