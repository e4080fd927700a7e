// The two gateway instances: what they are made of, and when they come and go.
#include "Gateway.h"

#include "GatewayTexts.h"
#include "LibContext.h"
#include "PeerPaths.h"
#include "RxPath.h"
#include "TxPump.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>
#include <new>
#include <span>
#include <utility>

namespace {

constexpr std::uint8_t ADAPTER_HANDLES = 202;
constexpr std::uint8_t HOST_HANDLES = 203;

void DuzHostGwLibErrorLog(void* pLib, const char* pszFormat, ...) __attribute__((format(printf, 2, 3)));
void DuzHostGwLibErrorLog(void* pLib, const char* pszFormat, ...)
{
    va_list args;
    va_start(args, pszFormat);
    (void)DUZ_LOG_V(static_cast<DUZ_LIB_HANDLE>(pLib), 0, pszFormat, args);
    va_end(args);
}

void DuzHostGwLibTraceLog(void* pLib, std::uint32_t un32Level, const char* pszFormat, ...)
    __attribute__((format(printf, 3, 4)));
void DuzHostGwLibTraceLog(void* pLib, std::uint32_t un32Level, const char* pszFormat, ...)
{
    const auto hLib = static_cast<DUZ_LIB_HANDLE>(pLib);
    if (!DuzTracesLevel(hLib, un32Level))
        return;
    va_list args;
    va_start(args, pszFormat);
    (void)DUZ_LOG_V(hLib, un32Level, pszFormat, args);
    va_end(args);
    DUZ_LOG_TRC(hLib, un32Level, "\n");
}

void DuzHostGwLibGetEthAvailabilityHandler(void*, std::uint32_t* pun32Availability)
{
    *pun32Availability = 1;
}

// The peer's queue in the gateway was full: what waits here can go on.
void DuzHostGwLibTxReady(void* pLib, DUZ_GW_PEER_HANDLE hPeer)
{
    const auto hLib = static_cast<DUZ_LIB_HANDLE>(pLib);
    const DuzMainGuard guard(hLib);
    if (_DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(hLib, hPeer))
        DUZHostPostReadyMessagesToGwLib(hLib, pPeer, false);
}

_DUZ_GW_CALLBACKS Callbacks(DUZ_LIB_HANDLE hLib)
{
    const bool fTraces = hLib->Params.pTraceFile || hLib->Params.pFctTracePrint;
    return {.pContext = hLib,
            .pFctRxHandlerMultiple = DuzHostGwLibRxHandlerMultiple,
            .pFctUpDownHandler = DuzHostGwLibUpDownHandler,
            .pFctGetEthAvailability = DuzHostGwLibGetEthAvailabilityHandler,
            .pFctAllocMsg = DuzHostGwLibAllocMsg,
            .pFctFreeMsgMultiple = DuzHostGwLibFreeMsgMultiple,
            .pFctErrorLog = DuzHostGwLibErrorLog,
            .pFctTraceLog = fTraces ? DuzHostGwLibTraceLog : nullptr,
            .pFctTxReady = DuzHostGwLibTxReady};
}

void FillHostParams(DUZ_LIB_HANDLE hLib, _DUZ_GW_HOST_PARAMS& host)
{
    const _DUZ_LIB_PARAMS& Own = hLib->Params;
    const std::uint64_t un64HostId = hLib->Network.un64HostId;
    host.aun32HostId[0] = static_cast<std::uint32_t>(un64HostId >> 32);
    host.aun32HostId[1] = static_cast<std::uint32_t>(un64HostId);
    host.un32Version = 2u;
    Snprintf(host.szHostName, sizeof(host.szHostName), "%s", Own.szHostName);
    Snprintf(host.szApplicationName, sizeof(host.szApplicationName), "%s", Own.szApplicationName);
    std::copy(std::begin(Own.aun32HostParams), std::end(Own.aun32HostParams), host.aun32HostParams);
    host.un32BuildNumber = DUZ_BUILD_NUMBER;
    host.un8MsgFormat = 1;
}

// An instance's parameters, with the lists that they point to.
struct InstanceParams {
    InstanceParams(DUZ_LIB_HANDLE hLib, DuzGatewayKind kind)
    {
        const _DUZ_LIB_PARAMS& Own = hLib->Params;
        const bool fAdapters = kind == DuzGatewayKind::Adapters;
        std::copy(std::begin(Own.aun16GwPorts), std::end(Own.aun16GwPorts), Params.aun16UdpPorts);
        static_assert(sizeof(_DUZ_GW_EXTRA_ADDR) == sizeof(_DUZ_EXTRA_GW_ADDR));
        ExtraGateways.resize(Own.un32NbExtraGwAddr);
        if (!ExtraGateways.empty())
            std::memcpy(ExtraGateways.data(), Own.paExtraGwAddr,
                        ExtraGateways.size() * sizeof(ExtraGateways[0]));
        Params.un32NbExtraGwAddr = Own.un32NbExtraGwAddr;
        Params.paExtraGwAddr = ExtraGateways.data();
        Params.fDisableAutoDiscovery = Own.fDisableAutoDiscovery != 0;
        Params.un32GwDiscoveryId = DuzGwPacketId(fAdapters ? "GWDI" : "HLDI");
        Params.un32GwDiscoverySpecificId = DuzGwPacketId(fAdapters ? "GWDS" : "HLDS");
        Params.un32GwPollId = DuzGwPacketId(fAdapters ? "GWPI" : "HLPI");
        Params.un32GwReplyId = DuzGwPacketId(fAdapters ? "GWPA" : "HLPA");
        Params.un64PollHostCtxId = hLib->Network.un64HostId;
        Params.fUseSeparatePollSocket = true;
        Params.un8PeerHandlesBase = fAdapters ? ADAPTER_HANDLES : HOST_HANDLES;
        Params.fRxThreadHighPriority = Own.un32RxThreadPriority == 1;
        Params.fIsGw0 = Params.fIsGw1 = true;
        Params.fWaitConnections = !fAdapters;
        Params.fDetectAdapters = fAdapters;
        Params.un32HostType = fAdapters ? 0 : Own.HostType;
        Params.fNoLocalIpAddress = hLib->Network.fGuessLocal;
        if (!fAdapters)
            FillHostParams(hLib, Params.HostGwParms);
        // A guess is good enough to be shown, but would keep the instance from the other networks.
        if (!hLib->Network.fGuessLocal) {
            const auto SetAddresses = [hLib](auto& Record) {
                std::memcpy(Record.szIpAddress0, hLib->Network.szLocalGw0, sizeof(Record.szIpAddress0));
                std::memcpy(Record.szIpAddress1, hLib->Network.szLocalGw1, sizeof(Record.szIpAddress1));
            };
            if (fAdapters)
                SetAddresses(Params.AdapterGwParams);
            else
                SetAddresses(Params.HostGwParms);
        }

        char szSubnets[1024];
        if (DuzGetEnv("DUZ_GW_SUBNETS", szSubnets, sizeof(szSubnets)))
            Subnets = DuzHostParseGwSubnets(szSubnets, &Params.fNegateAllowedSubnets);
        Params.un32NbAllowedSubnets = static_cast<std::uint32_t>(Subnets.size());
        Params.pun32AllowedSubnetAddrs = Subnets.data();

        const _DUZ_NETWORK_REDUNDANCY_PARAMETERS& Redundancy = Own.NetworkRedundancy;
        Params.Redundancy = DuzGwRedundancyOf(Redundancy);
        if (!fAdapters)
            Params.Redundancy.un32PreferredGateway = 0;
        Params.Callbacks = Callbacks(hLib);
    }

    _DUZ_GW_LIB_PARAMS Params{};
    std::vector<_DUZ_GW_EXTRA_ADDR> ExtraGateways;
    std::vector<std::uint32_t> Subnets;
};

DUZ_GW_LIB_HANDLE& HandleOf(DUZ_LIB_HANDLE hLib, DuzGatewayKind kind)
{
    return kind == DuzGatewayKind::Adapters ? hLib->Network.hAdapters : hLib->Network.hHosts;
}

DUZ_RESULT Create(DUZ_LIB_HANDLE hLib, DuzGatewayKind kind, const char* pszFailure)
{
    DUZ_GW_LIB_HANDLE& hGwLib = HandleOf(hLib, kind);
    if (hGwLib)
        return DUZ_RESULT_API_OK;
    const InstanceParams params(hLib, kind);
    const DUZ_RESULT result = DuzGwLibAllocate(&params.Params, &hGwLib);
    if (!DuzFailed(result))
        return DUZ_RESULT_API_OK;
    DUZ_LOG_ERR(hLib, "%s\n", pszFailure);
    hGwLib = nullptr;
    return result;
}

bool IsSameEntry(const _DUZ_EXTRA_GW_ADDR& first, const _DUZ_EXTRA_GW_ADDR& second)
{
    return std::memcmp(&first, &second, sizeof(first)) == 0;
}

// An entry without a port gets the library's, and one with another port is disabled if the parameters say so.
// In the library's own list, which an application may read and give back, 0 already means disabled.
_DUZ_EXTRA_GW_ADDR WithPort(const _DUZ_LIB_PARAMS& params, std::span<const _DUZ_EXTRA_GW_ADDR> present,
                            _DUZ_EXTRA_GW_ADDR entry)
{
    const std::uint16_t un16LibPort = params.aun16GwPorts[0];
    if (entry.un16Port != 0) {
        if (params.fExtraGwLibPortOnly && entry.un16Port != un16LibPort)
            entry.un16Port = 0;
    } else if (std::ranges::none_of(present, [&](const auto& own) { return IsSameEntry(own, entry); })) {
        entry.un16Port = un16LibPort;
    }
    return entry;
}

} // namespace

_DUZ_GW_REDUNDANCY DuzGwRedundancyOf(const _DUZ_NETWORK_REDUNDANCY_PARAMETERS& in_Params)
{
    return {in_Params.fConfigured,
            in_Params.un32PollDelayMs,
            in_Params.un32NetworkDownDelayMs,
            in_Params.un32AdapterDownDelayMs,
            in_Params.fGw0Enabled,
            in_Params.fGw1Enabled,
            in_Params.un32PreferredGateway};
}

DUZ_RESULT DuzExtraGatewaysReplace(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Count,
                                   const _DUZ_EXTRA_GW_ADDR* in_paEntries, bool* out_pfChanged)
{
    DuzExtraGateways& Present = in_hLib->Network.ExtraGateways;
    DuzExtraGateways copy;
    if (in_un32Count > 0 && in_paEntries) {
        copy.aEntries.reset(new (std::nothrow) _DUZ_EXTRA_GW_ADDR[in_un32Count]);
        if (!copy.aEntries)
            return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
        copy.un32Count = in_un32Count;
        std::transform(in_paEntries, in_paEntries + in_un32Count, copy.aEntries.get(),
                       [&](const _DUZ_EXTRA_GW_ADDR& entry) {
                           return WithPort(in_hLib->Params, Present.Entries(), entry);
                       });
    }
    const bool fChanged = !std::ranges::equal(Present.Entries(), copy.Entries(), IsSameEntry);
    if (out_pfChanged)
        *out_pfChanged = fChanged;
    if (fChanged)
        std::swap(Present, copy);
    in_hLib->Params.paExtraGwAddr = Present.aEntries.get();
    in_hLib->Params.un32NbExtraGwAddr = Present.un32Count;
    return DUZ_RESULT_API_OK;
}

DUZ_GW_LIB_HANDLE DuzGatewayOf(DUZ_LIB_HANDLE in_hLib, bool in_fAdapters)
{
    return in_fAdapters ? in_hLib->Network.hAdapters : in_hLib->Network.hHosts;
}

DUZ_GW_LIB_HANDLE DuzGatewayOf(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT& in_Peer)
{
    return DuzGatewayOf(in_hLib, in_Peer.fIsAdapter);
}

DUZ_RESULT DuzGatewayLibInit(DUZ_LIB_HANDLE in_hLib)
{
    DuzNetwork& Network = in_hLib->Network;
    if (Network.un64HostId == 0)
        in_hLib->Params.un64HostId = Network.un64HostId = DuzMakeHostId(in_hLib);
    const bool fHadAdapters = Network.hAdapters != nullptr;
    DUZ_RESULT result = DUZ_RESULT_API_OK;
    if (!in_hLib->Params.fDisableAdapterComm)
        result = Create(in_hLib, DuzGatewayKind::Adapters, "Adapters Gateway Library Allocate failed");
    if (DuzFailed(result) || !in_hLib->Params.fEnableHostComm)
        return result;
    result = Create(in_hLib, DuzGatewayKind::Hosts, "Hosts Gateway Library Allocate failed");
    // An instance that was just made has no threads yet. One that works already goes on.
    if (DuzFailed(result) && !fHadAdapters && Network.hAdapters)
        (void)DuzGwLibDestroy(std::exchange(Network.hAdapters, nullptr));
    return result;
}

void DuzGatewayLibUninit(DUZ_LIB_HANDLE in_hLib)
{
    for (const DuzGatewayKind kind : {DuzGatewayKind::Hosts, DuzGatewayKind::Adapters}) {
        DUZ_GW_LIB_HANDLE hGwLib = nullptr;
        {
            // Whoever holds the lock uses the instances; from here on nobody finds this one.
            const DuzMainGuard guard(in_hLib);
            hGwLib = std::exchange(HandleOf(in_hLib, kind), nullptr);
        }
        if (hGwLib)
            (void)DuzGwLibDestroy(hGwLib);
    }
}

DUZ_RESULT DuzGatewayEnable(DUZ_LIB_HANDLE in_hLib, DuzGatewayKind in_Kind, bool in_fEnable)
{
    const DUZ_GW_LIB_HANDLE hGwLib = HandleOf(in_hLib, in_Kind);
    if (!hGwLib)
        return DUZ_RESULT_API_OK;
    const DUZ_RESULT result = in_fEnable ? DuzGwLibEnable(hGwLib) : DuzGwLibDisable(hGwLib);
    return DuzFailed(result) ? result : DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzGatewaySetParam(DUZ_LIB_HANDLE in_hLib, DuzGatewayKind in_Kind)
{
    const DUZ_GW_LIB_HANDLE hGwLib = HandleOf(in_hLib, in_Kind);
    if (!hGwLib)
        return DUZ_RESULT_API_OK;
    const InstanceParams params(in_hLib, in_Kind);
    const DUZ_RESULT result = DuzGwLibSetParam(hGwLib, &params.Params);
    return DuzFailed(result) ? result : DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzGatewayGetPeerRedundancy(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT* in_pPeer,
                                       _DUZ_NETWORK_REDUNDANCY_PARAMETERS* out_pParams)
{
    const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, *in_pPeer);
    _DUZ_GW_REDUNDANCY redundancy{};
    if (!hGwLib || DuzFailed(DuzGwLibGetRedundancyParams(hGwLib, in_pPeer->hPeer, &redundancy)))
        return DUZ_RESULT_API_NOT_FOUND;
    *out_pParams = {redundancy.fConfigured,
                    redundancy.un32PollDelayMs,
                    redundancy.un32NetworkDownDelayMs,
                    redundancy.un32AdapterDownDelayMs,
                    redundancy.fGw0Enabled,
                    redundancy.fGw1Enabled,
                    redundancy.un32PreferredGateway,
                    0};
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzGatewaySetPeerRedundancy(DUZ_LIB_HANDLE in_hLib, const _DUZ_PEER_CONTEXT* in_pPeer,
                                       const _DUZ_NETWORK_REDUNDANCY_PARAMETERS* in_pParams)
{
    const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, *in_pPeer);
    if (!hGwLib)
        return DUZ_RESULT_API_OK;
    const _DUZ_GW_REDUNDANCY redundancy = DuzGwRedundancyOf(*in_pParams);
    const DUZ_RESULT result = DuzGwLibSetRedundancyParams(hGwLib, in_pPeer->hPeer, &redundancy);
    return DuzFailed(result) ? result : DUZ_RESULT_API_OK;
}

void DuzGatewayDiscoverNow(DUZ_LIB_HANDLE in_hLib)
{
    DUZ_GW_LIB_HANDLE ahGwLibs[2];
    {
        const DuzMainGuard guard(in_hLib);
        ahGwLibs[0] = in_hLib->Network.hAdapters;
        ahGwLibs[1] = in_hLib->Network.hHosts;
    }
    for (const DUZ_GW_LIB_HANDLE hGwLib : ahGwLibs)
        if (hGwLib)
            (void)DuzGwLibForceDiscover(hGwLib);
}

void DuzGatewayPoll(DUZ_LIB_HANDLE in_hLib)
{
    for (const DUZ_GW_LIB_HANDLE hGwLib : {in_hLib->Network.hAdapters, in_hLib->Network.hHosts})
        if (hGwLib)
            (void)DuzGwLibPoll(hGwLib);
}
