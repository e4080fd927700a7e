// Checking, reading and changing the record that configures a library.
#include "hostlib/DuzLibParams.h"

#include "LibContext.h"
#include "utillib/DuzText.h"

#include <cstring>

namespace {

constexpr std::uint32_t DEFAULT_FIFO_SIZE = 32768;
constexpr std::uint32_t MIN_FIFO_SIZE = 2;
constexpr std::uint32_t MAX_SEND_FIFO_SIZE = 65535;
constexpr std::uint32_t MAX_RECEIVE_FIFO_SIZE = 512000;

constexpr std::uint32_t MIN_POLL_DELAY_MS = 100;
constexpr std::uint32_t DEFAULT_POLL_DELAY_MS = 2000;
constexpr std::uint32_t MAX_POLL_DELAY_MS = 5000;
constexpr std::uint32_t MIN_NETWORK_DOWN_DELAY_MS = 500;
constexpr std::uint32_t DEFAULT_NETWORK_DOWN_DELAY_MS = 4500;
constexpr std::uint32_t DEFAULT_ADAPTER_DOWN_DELAY_MS = 10000;
constexpr std::uint32_t MAX_ADAPTER_DOWN_DELAY_MS = 15000;
constexpr std::int32_t MAX_FLOW_CONTROL_MODE = 16;

bool CompleteFifoSize(std::uint32_t& un32Size, std::uint32_t un32Max)
{
    if (un32Size == 0)
        un32Size = DEFAULT_FIFO_SIZE;
    return un32Size >= MIN_FIFO_SIZE && un32Size <= un32Max;
}

void FillRedundancyDefaults(_DUZ_NETWORK_REDUNDANCY_PARAMETERS& redundancy)
{
    redundancy.un32PollDelayMs = DEFAULT_POLL_DELAY_MS;
    redundancy.un32NetworkDownDelayMs = DEFAULT_NETWORK_DOWN_DELAY_MS;
    redundancy.un32AdapterDownDelayMs = DEFAULT_ADAPTER_DOWN_DELAY_MS;
    redundancy.fGw0Enabled = 1;
    redundancy.fGw1Enabled = 1;
    redundancy.un32PreferredGateway = 0;
}

// What is wrong with the delays, or null.
const char* CompleteDelays(DUZ_LIB_HANDLE hLib, _DUZ_NETWORK_REDUNDANCY_PARAMETERS& redundancy)
{
    std::uint32_t& un32Poll = redundancy.un32PollDelayMs;
    std::uint32_t& un32NetworkDown = redundancy.un32NetworkDownDelayMs;
    std::uint32_t& un32AdapterDown = redundancy.un32AdapterDownDelayMs;

    if (un32Poll == 0) // peers aren't polled, and the other delays mean nothing
        return nullptr;
    if (un32Poll < MIN_POLL_DELAY_MS) {
        DUZ_LOG_ERR(hLib, "WARNING: un32PollDelayMs is too small (%ums). Will use %ums instead.\n", un32Poll,
                    MIN_POLL_DELAY_MS);
        un32Poll = MIN_POLL_DELAY_MS;
    } else if (un32Poll > MAX_POLL_DELAY_MS) {
        DUZ_LOG_ERR(hLib, "WARNING: un32PollDelayMs is too big (%ums). Will use %ums instead.\n", un32Poll,
                    MAX_POLL_DELAY_MS);
        un32Poll = MAX_POLL_DELAY_MS;
    }
    if (un32NetworkDown == 0)
        un32NetworkDown = DEFAULT_NETWORK_DOWN_DELAY_MS;
    if (un32AdapterDown == 0)
        un32AdapterDown = DEFAULT_ADAPTER_DOWN_DELAY_MS;

    if (un32NetworkDown < un32Poll || un32Poll > un32AdapterDown)
        return "Delay(s) is/are smaller than polling period";
    if (un32NetworkDown < MIN_NETWORK_DOWN_DELAY_MS)
        return "un32NetworkDownDelayMs too small";
    if (un32AdapterDown <= std::uint64_t{2} * un32NetworkDown)
        return "un32AdapterDownDelayMs must be more than 2 times un32NetworkDownDelayMs";
    if (un32AdapterDown > MAX_ADAPTER_DOWN_DELAY_MS)
        return "un32AdapterDownDelayMs must be smaller or equal to "
               "DUZ_NETWORK_REDUNDANCY_MAX_ADAPTER_DOWN_DELAY_MS";
    return nullptr;
}

DUZ_RESULT ValidateRedundancy(DUZ_LIB_HANDLE hLib, const char* pszCall,
                              _DUZ_NETWORK_REDUNDANCY_PARAMETERS& redundancy)
{
    const char* pszError = CompleteDelays(hLib, redundancy);
    if (!pszError && redundancy.un32PreferredGateway > 1)
        pszError = "un32PreferredGateway must be 0 or 1";
    if (pszError) {
        DUZ_LOG_ERR(hLib, "DUZValidateNetworkRedundancyParams: %s\n", pszError);
        return DuzLogFailure(hLib, pszCall, "Invalid network redundancy parameters",
                             DUZ_RESULT_API_INVALID_PARAM);
    }

    const auto n32Mode = static_cast<std::int32_t>(redundancy.un32FlowControlMode);
    if (n32Mode > 2 * MAX_FLOW_CONTROL_MODE) {
        DUZ_LOG_ERR(hLib, "DUZValidateNetworkRedundancyParams: WARNING: Invalid FlowControlMode. Will use "
                          "default instead.\n");
        redundancy.un32FlowControlMode = 0;
    } else if (n32Mode > MAX_FLOW_CONTROL_MODE || n32Mode < 0) {
        redundancy.un32FlowControlMode = MAX_FLOW_CONTROL_MODE;
    }
    return DUZ_RESULT_API_OK;
}

bool HasTraceOutput(const _DUZ_LIB_PARAMS& params)
{
    return params.pTraceFile || params.pFctTracePrint;
}

// Steps 1 and 2: where the lines go.
void ModifyOutputs(DUZ_LIB_HANDLE hLib, const _DUZ_LIB_PARAMS& wanted)
{
    _DUZ_LIB_PARAMS& own = hLib->Params;
    const DuzSectionGuard guard(hLib->Trace.hPrintCriticalSection);
    // At open a null file means none; here it means the standard one.
    if (own.pErrorFile != wanted.pErrorFile)
        own.pErrorFile = wanted.pErrorFile ? wanted.pErrorFile : stderr;
    own.pTraceFile = wanted.pTraceFile;
    own.pFctErrorPrint = wanted.pFctErrorPrint;
    own.pErrorPrintContext = wanted.pErrorPrintContext;
    own.pFctTracePrint = wanted.pFctTracePrint;
    own.pTracePrintContext = wanted.pTracePrintContext;
    own.un32TraceLevel = wanted.un32TraceLevel;
    DuzTraceOutputsUpdate(hLib);
}

struct GatewayTexts {
    const char* pszInitFailed;
    const char* pszEnableFailed;
    const char* pszDisableFailed;
};
constexpr GatewayTexts HOST_TEXTS = {"Host Gateway Library init failed", "Host Gateway Library enable failed",
                                     "Host Gateway Library disable failed"};
constexpr GatewayTexts ADAPTER_TEXTS = {"Adapters Gateway Library init failed",
                                        "Adapter Gateway Library enable failed",
                                        "Adapter Gateway Library disable failed"};

// One parameter decides whether an instance runs. After a failure it is as before, so that the next change
// tries again.
DUZ_RESULT ModifyGateway(DUZ_LIB_HANDLE hLib, DuzGatewayKind kind, const GatewayTexts& texts,
                         std::uint32_t& un32Own, std::uint32_t un32Wanted, bool fEnable)
{
    if (un32Own == un32Wanted)
        return DUZ_RESULT_API_OK;
    const std::uint32_t un32Before = un32Own;
    un32Own = un32Wanted;
    const char* pszFailure = texts.pszInitFailed;
    DUZ_RESULT result = fEnable ? DuzGatewayLibInit(hLib) : DUZ_RESULT_API_OK;
    if (DuzFullyOk(result)) {
        pszFailure = fEnable ? texts.pszEnableFailed : texts.pszDisableFailed;
        result = DuzGatewayEnable(hLib, kind, fEnable);
    }
    if (DuzFullyOk(result))
        return DUZ_RESULT_API_OK;
    un32Own = un32Before;
    return DuzLogFailure(hLib, "DUZModifLibParams", pszFailure, result);
}

// The list and the ports: whether any of them differed.
DUZ_RESULT ModifyNetwork(DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS& wanted, bool& fChanged)
{
    _DUZ_LIB_PARAMS& own = hLib->Params;
    if (own.fDisableAutoDiscovery != wanted.fDisableAutoDiscovery) {
        own.fDisableAutoDiscovery = wanted.fDisableAutoDiscovery;
        fChanged = true;
    }

    if (wanted.aun16GwPorts[0] == 0)
        wanted.aun16GwPorts[0] = hLib->Network.un16Port;
    const DuzExtraGateways& environment = hLib->Network.EnvironmentDefault;
    if (!wanted.paExtraGwAddr && environment.un32Count > 0) {
        wanted.paExtraGwAddr = environment.aEntries.get();
        wanted.un32NbExtraGwAddr = environment.un32Count;
    }
    if (std::memcmp(own.aun16GwPorts, wanted.aun16GwPorts, sizeof(own.aun16GwPorts)) != 0) {
        std::memcpy(own.aun16GwPorts, wanted.aun16GwPorts, sizeof(own.aun16GwPorts));
        hLib->Network.un16Port = own.aun16GwPorts[0];
        fChanged = true;
    }

    bool fNewList = false;
    const DUZ_RESULT result =
        DuzExtraGatewaysReplace(hLib, wanted.un32NbExtraGwAddr, wanted.paExtraGwAddr, &fNewList);
    if (DuzFailed(result))
        return DuzLogFailure(hLib, "DUZModifLibParams", "Could not allocate paExtraGwAddr", result);
    fChanged = fChanged || fNewList;
    own.NetworkRedundancy = wanted.NetworkRedundancy;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT ModifyPools(DUZ_LIB_HANDLE hLib, const _DUZ_LIB_PARAMS& wanted)
{
    _DUZ_LIB_PARAMS& own = hLib->Params;
    own.un32NbPreAllocBufferPools = wanted.un32NbPreAllocBufferPools;
    std::memcpy(own.aun32PreAllocBufferPools, wanted.aun32PreAllocBufferPools,
                sizeof(own.aun32PreAllocBufferPools));
    const DUZ_RESULT result = DUZUpdatePreAllocPoolsList(hLib);
    if (DuzFailed(result))
        return DuzLogFailure(hLib, "DUZModifLibParams", "Failed to update pre-allocated buffer pools",
                             result);
    return DUZ_RESULT_API_OK;
}

} // namespace

DUZ_RESULT DUZValidateLibParams(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams)
{
    const auto Fail = [in_hLib](const char* pszText, DUZ_RESULT result) {
        return DuzLogFailure(in_hLib, "DUZValidateLibParams", pszText, result);
    };
    const auto FailNamed = [in_hLib](DUZ_RESULT result) {
        return DuzLogFailure(in_hLib, "DUZValidateLibParams", result);
    };
    if (!io_pParams)
        return FailNamed(DUZ_RESULT_API_NULL_PARAM);

    _DUZ_LIB_PARAMS& params = *io_pParams;
    if (params.un32TransportType != DUZ_TRANSPORT_TYPE_GATEWAY)
        return FailNamed(DUZ_RESULT_API_INVALID_TRANSPORT_TYPE);
    if (params.un32NbExtraGwAddr > DUZ_MAX_EXTRA_GW_ADDR)
        return Fail("un32NbExtraGwAddr is too big", DUZ_RESULT_API_OUT_OF_RANGE);
    if (params.un32RxThreadPriority > 1)
        return FailNamed(DUZ_RESULT_API_INVALID_RX_THREAD_PRIO);
    if (!CompleteFifoSize(params.un32SendFifoSize, MAX_SEND_FIFO_SIZE))
        return FailNamed(DUZ_RESULT_API_INVALID_SEND_FIFO_SIZE);
    if (!CompleteFifoSize(params.un32ReceiveFifoSize, MAX_RECEIVE_FIFO_SIZE))
        return FailNamed(DUZ_RESULT_API_INVALID_RECV_FIFO_SIZE);
    if (params.un32NbPreAllocBufferPools > DUZ_API_MAX_PREALLOC_BUF_POOLS)
        return FailNamed(DUZ_RESULT_API_INVALID_NB_PREALLOC_BUF_POOLS);
    if (params.HostType != 0 && params.HostType != DUZ_ADAPTER_TYPE_HOST)
        return Fail("HostType parameter is invalid, DUZ_ADAPTER_TYPE_HOST should be used",
                    DUZ_RESULT_API_INVALID_PARAM);
    if (params.un32RemoteFilterEchoValue == 0)
        params.un32RemoteFilterEchoValue = 1;

    if (!params.NetworkRedundancy.fConfigured)
        FillRedundancyDefaults(params.NetworkRedundancy);
    const DUZ_RESULT result = ValidateRedundancy(in_hLib, "DUZValidateLibParams", params.NetworkRedundancy);
    if (DuzFailed(result))
        return result;
    if (!params.NetworkRedundancy.fGw0Enabled && !params.NetworkRedundancy.fGw1Enabled)
        return Fail("Both gw are disabled!", DUZ_RESULT_API_INVALID_PARAM);

    if (params.un32TraceMode == 0)
        params.un32TraceMode = 1;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZGetLibParams(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* out_pParams)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZGetLibParams", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!out_pParams)
        return DuzLogFailure(in_hLib, "DUZGetLibParams", DUZ_RESULT_API_NULL_PARAM);
    const DuzMainGuard guard(in_hLib);
    *out_pParams = in_hLib->Params;
    if (out_pParams->szGwAddress0[0] == '\0' && out_pParams->szGwAddress1[0] == '\0') {
        std::strcpy(out_pParams->szGwAddress0, "ANY");
        std::strcpy(out_pParams->szGwAddress1, "ANY");
    }
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZModifLibParams(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams)
{
    constexpr const char* CALL = "DUZModifLibParams";
    if (!in_hLib)
        return DuzLogFailure(in_hLib, CALL, DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!io_pParams)
        return DuzLogFailure(in_hLib, CALL, DUZ_RESULT_API_NULL_PARAM);
    DUZ_RESULT result = DUZValidateLibParams(in_hLib, io_pParams);
    if (DuzFailed(result))
        return DuzLogFailure(in_hLib, CALL, "DUZValidateLibParams failed", result);

    const DuzMainGuard guard(in_hLib);
    _DUZ_LIB_PARAMS& own = in_hLib->Params;
    const _DUZ_LIB_PARAMS& wanted = *io_pParams;

    const bool fHadTraceOutput = HasTraceOutput(own);
    ModifyOutputs(in_hLib, wanted);
    bool fGatewaysChanged = HasTraceOutput(own) != fHadTraceOutput;

    own.pFctErrorHandler = wanted.pFctErrorHandler;
    own.pErrorHandlerContext = wanted.pErrorHandlerContext;
    own.pFctMsgTaken = wanted.pFctMsgTaken;
    own.pMsgTakenContext = wanted.pMsgTakenContext;
    own.fMsgTakenIncludeAdapters = wanted.fMsgTakenIncludeAdapters;

    result = ModifyGateway(in_hLib, DuzGatewayKind::Hosts, HOST_TEXTS, own.fEnableHostComm,
                           wanted.fEnableHostComm, wanted.fEnableHostComm != 0);
    if (DuzFailed(result))
        return result;
    result = ModifyGateway(in_hLib, DuzGatewayKind::Adapters, ADAPTER_TEXTS, own.fDisableAdapterComm,
                           wanted.fDisableAdapterComm, wanted.fDisableAdapterComm == 0);
    if (DuzFailed(result))
        return result;

    result = ModifyNetwork(in_hLib, *io_pParams, fGatewaysChanged);
    if (DuzFailed(result))
        return result;
    if (fGatewaysChanged) {
        result = DuzGatewaySetParam(in_hLib, DuzGatewayKind::Adapters);
        if (DuzFailed(result))
            return DuzLogFailure(in_hLib, CALL,
                                 "Failed to apply new gw parameters to Adapter Gateway Library", result);
        result = DuzGatewaySetParam(in_hLib, DuzGatewayKind::Hosts);
        if (DuzFailed(result))
            return DuzLogFailure(in_hLib, CALL, "Failed to apply new gw parameters to Host Gateway Library",
                                 result);
    }
    return ModifyPools(in_hLib, wanted);
}

DUZ_RESULT DUZGetLibInfo(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_INFO* out_pInfo)
{
    if (!out_pInfo)
        return in_hLib ? DuzLogFailure(in_hLib, "DUZGetLibInfo", DUZ_RESULT_API_NULL_PARAM)
                       : DUZ_RESULT_API_NULL_PARAM;
    _DUZ_LIB_INFO& info = *out_pInfo;
    info = {};
    info.un32InfoVersion = 1;
    info.un32BuildNumber = info.un32BuildNumber2 = DUZ_BUILD_NUMBER;
    std::strcpy(info.szVersion, DUZ_VERSION_STRING);
    if (!in_hLib) {
        info.Params.un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        info.Params.un32BuildNumber = DUZ_BUILD_NUMBER;
        std::strcpy(info.Params.szVersion, DUZ_VERSION_STRING);
        return DUZ_RESULT_API_OK;
    }

    const DuzMainGuard guard(in_hLib);
    info.Params = in_hLib->Params;
    info.un32HostInfoVersion = 1;
    info.hHost = DUZ_HOSTLIB_ADAPTER_HANDLE;
    std::memcpy(info.aun32HostParams, info.Params.aun32HostParams, sizeof(info.aun32HostParams));
    std::memcpy(info.szGwAddress0, in_hLib->Network.szLocalGw0, sizeof(info.szGwAddress0));
    std::memcpy(info.szGwAddress1, in_hLib->Network.szLocalGw1, sizeof(info.szGwAddress1));
    std::memcpy(info.szHostName, info.Params.szHostName, sizeof(info.szHostName));
    std::memcpy(info.szApplicationName, info.Params.szApplicationName, sizeof(info.szApplicationName));
    info.un32HostBuildNumber = DUZ_BUILD_NUMBER;
    info.un64HostId = in_hLib->Network.un64HostId;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZConfigureNetworkRedundancy(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                                         _DUZ_NETWORK_REDUNDANCY_PARAMETERS* io_pRedundancy)
{
    constexpr const char* CALL = "DUZConfigureNetworkRedundancy";
    if (!in_hLib)
        return DuzLogFailure(in_hLib, CALL, DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (!io_pRedundancy)
        return DuzLogFailure(in_hLib, CALL, DUZ_RESULT_API_NULL_PARAM);
    const DUZ_RESULT result = ValidateRedundancy(in_hLib, CALL, *io_pRedundancy);
    if (DuzFailed(result))
        return result;
    const DuzMainGuard guard(in_hLib);
    return DuzHostConfigureNetworkRedundancy(in_hLib, in_hAdapter, io_pRedundancy);
}

DUZ_RESULT DUZGetNetworkRedundancyState(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hAdapter,
                                        _DUZ_NETWORK_REDUNDANCY_PARAMETERS* out_pRedundancy,
                                        std::uint32_t* out_pfGw0Up, std::uint32_t* out_pfGw1Up)
{
    if (!in_hLib || in_hAdapter == 0)
        return DuzLogFailure(in_hLib, "DUZGetNetworkRedundancyState", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    const DuzMainGuard guard(in_hLib);
    return DuzHostGetNetworkRedundancyState(in_hLib, in_hAdapter, out_pRedundancy, out_pfGw0Up, out_pfGw1Up);
}
