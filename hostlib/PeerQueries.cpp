// What the peer table tells applications about peers, and the settings that they change for one peer.
#include "LibContext.h"
#include "LibraryMsg.h"
#include "MsgBuffer.h"
#include "RemoteFilter.h"
#include "TxPump.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <string_view>

namespace {

constexpr std::uint32_t MAX_MSG_DELAY = 250;
constexpr std::uint32_t MAX_FLOW_CONTROL_LEVEL = 16;
constexpr std::uint64_t SETTLE_TIME_MS = 5000;
constexpr const char* LOOPBACK = "127.0.0.1";

struct MsgDelayBody {
    be32 un32Kind;
    be32 un32Reserved;
    be32 un32Delay;
    be32 un32Reserved2;
};
static_assert(sizeof(MsgDelayBody) == 16);

template <std::size_t Size> bool Equals(const char (&szField)[Size], std::string_view text)
{
    return std::string_view(szField, strnlen(szField, Size)) == text;
}

template <std::size_t Size> void SetText(char (&szField)[Size], const char* pszText)
{
    std::memset(szField, 0, Size); // records leave the process: no remains of an older text
    Snprintf(szField, Size, "%s", pszText);
}

template <std::size_t Size> void ReplaceLoopback(char (&szAddress)[Size], const char* pszLocal)
{
    if (Equals(szAddress, LOOPBACK) && *pszLocal)
        SetText(szAddress, pszLocal);
}

template <typename Belongs>
DUZ_RESULT GetList(DUZ_LIB_HANDLE hLib, std::uint32_t un32Capacity, std::uint32_t* pun32Count,
                   DUZ_ADAPTER_HANDLE* ahPeers, Belongs belongs)
{
    std::uint32_t un32Count = 0;
    DUZ_RESULT result = DUZ_RESULT_API_OK;
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(hLib); pPeer; pPeer = DuzPeerNext(hLib, pPeer)) {
        if (!pPeer->fAnnounced || !belongs(*pPeer))
            continue;
        if (un32Count == un32Capacity) {
            result = DUZ_RESULT_API_INCOMPLETE;
            break;
        }
        ahPeers[un32Count++] = pPeer->hPeer;
    }
    std::sort(ahPeers, ahPeers + un32Count);
    *pun32Count = un32Count;
    return result;
}

bool ShowsAsAdapter(const _DUZ_PEER_CONTEXT& peer)
{
    return peer.fIsAdapter || peer.fActsAsAdapter;
}

void FillOwnInfo(DUZ_LIB_HANDLE hLib, DUZ_ADAPTER_HANDLE hHost, _DUZ_HOST_INFO& info)
{
    const _DUZ_LIB_PARAMS& params = hLib->Params;
    info = {};
    info.un32Version = 1;
    info.hHost = hHost;
    std::copy(std::begin(params.aun32HostParams), std::end(params.aun32HostParams), info.aun32HostParams);
    SetText(info.szIpAddress0, hLib->Network.szLocalGw0);
    SetText(info.szIpAddress1, hLib->Network.szLocalGw1);
    SetText(info.szHostName, params.szHostName);
    SetText(info.szApplicationName, params.szApplicationName);
    info.un32BuildNumber = DUZ_BUILD_NUMBER;
    info.un64HostId = hLib->Network.un64HostId;
}

// A host application on this machine may be known by the loopback only, which means nothing to others.
void MendLoopback(DUZ_LIB_HANDLE hLib, _DUZ_HOST_INFO& info)
{
    const DuzNetwork& network = hLib->Network;
    if (Equals(info.szIpAddress0, LOOPBACK) || Equals(info.szIpAddress1, LOOPBACK)) {
        if (*network.szLocalGw0)
            SetText(info.szIpAddress0, network.szLocalGw0);
        if (*network.szLocalGw1)
            SetText(info.szIpAddress1, network.szLocalGw1);
    }
    if (!Equals(info.szIpAddress0, LOOPBACK) || DuzGetClock64() - hLib->Clock.un64OpenMs < SETTLE_TIME_MS)
        return;
    if (const std::uint32_t un32Address = DuzFirstLocalAddress()) {
        Snprintf(info.szIpAddress0, sizeof(info.szIpAddress0), "%u.%u.%u.%u", un32Address >> 24,
                 (un32Address >> 16) & 0xFF, (un32Address >> 8) & 0xFF, un32Address & 0xFF);
        SetText(info.szIpAddress1, "");
    }
}

DUZ_RESULT ConfigurePeer(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer,
                         const _DUZ_NETWORK_REDUNDANCY_PARAMETERS& params)
{
    const DUZ_RESULT result = DuzGatewaySetPeerRedundancy(hLib, &peer, &params);
    peer.fBothGatewaysEnabled = params.fGw0Enabled && params.fGw1Enabled;
    peer.un32PollDelayMs = params.un32PollDelayMs;
    peer.un32AdapterDownDelayMs = params.un32AdapterDownDelayMs;

    const std::uint32_t un32Before = peer.un32FlowControlConfigured;
    DuzPeerSetFlowControl(peer, params.un32FlowControlMode);
    DuzFlowControlLimitsUpdate(peer);
    if (peer.un32FlowControlConfigured != un32Before) {
        DUZ_LOG_TRC(hLib, 9, "Adapter %s: Flow-control level set to: API: %u, Effective: %u\n",
                    peer.strName.c_str(), peer.un32FlowControlConfigured, peer.un32FlowControlEffective);
        if (peer.fAnnounced)
            (void)DuzSendRemoteFlowControlLevel(hLib, peer);
        DuzPumpPeer(hLib, peer, true);
    }
    return result;
}

} // namespace

void DuzPeerSetFlowControl(_DUZ_PEER_CONTEXT& io_Peer, std::uint32_t in_un32Level)
{
    io_Peer.un32FlowControlConfigured = in_un32Level;
    if (in_un32Level == 0)
        return;
    io_Peer.un32FlowControlEffective = std::min(in_un32Level, MAX_FLOW_CONTROL_LEVEL);
    if (in_un32Level != DUZ_INFINITE)
        io_Peer.un32FlowControlConfigured = io_Peer.un32FlowControlEffective;
}

DUZ_RESULT DuzHostAdapterGetList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                 std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahPeers)
{
    return GetList(in_hLib, in_un32Capacity, out_pun32Count, out_ahPeers, ShowsAsAdapter);
}

DUZ_RESULT DuzHostRemoteHostGetList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                    std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahPeers)
{
    return GetList(in_hLib, in_un32Capacity, out_pun32Count, out_ahPeers, std::not_fn(ShowsAsAdapter));
}

DUZ_RESULT DuzHostAdapterGetInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                 _DUZ_ADAPTER_INFO* out_pInfo)
{
    const _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterByHandle(in_hLib, in_hPeer);
    if (!pPeer)
        return DuzLogFailure(in_hLib, "DuzHostAdapterGetInfo", "Invalid Handle",
                             DUZ_RESULT_API_INVALID_HANDLE);
    *out_pInfo = pPeer->AdapterInfo;
    ReplaceLoopback(out_pInfo->szIpAddress0, in_hLib->Network.szLocalGw0);
    ReplaceLoopback(out_pInfo->szIpAddress1, in_hLib->Network.szLocalGw1);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzHostAdapterGetInfoMore(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                     _DUZ_ADAPTER_INFO_MORE* out_pInfo)
{
    const _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterByHandle(in_hLib, in_hPeer);
    if (!pPeer)
        return DuzLogFailure(in_hLib, "DuzHostAdapterGetInfoMore", "Invalid Handle",
                             DUZ_RESULT_API_INVALID_HANDLE);
    *out_pInfo = pPeer->AdapterInfoMore;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzHostAdapterFind(DUZ_LIB_HANDLE in_hLib, const char* in_pszName, _DUZ_ADAPTER_INFO* out_pInfo)
{
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer)) {
        if (!Equals(pPeer->AdapterInfo.szAdapterName, in_pszName) &&
            !Equals(pPeer->AdapterInfo.szName, in_pszName) &&
            !Equals(pPeer->AdapterInfoMore.szAlternateName, in_pszName))
            continue;
        const DUZ_RESULT result = DuzHostAdapterGetInfo(in_hLib, pPeer->hPeer, out_pInfo);
        if (DuzFailed(result))
            return DuzLogFailure(in_hLib, "DuzHostAdapterFind", "Failed to get found adapter info!", result);
        return result;
    }
    return DUZ_RESULT_API_NOT_FOUND;
}

DUZ_RESULT DuzHostRemoteHostGetInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                    _DUZ_HOST_INFO* out_pInfo)
{
    if ((in_hPeer & 0xFFFF0000) == DUZ_HOSTLIB_ADAPTER_HANDLE) {
        FillOwnInfo(in_hLib, in_hPeer, *out_pInfo);
        return DUZ_RESULT_API_OK;
    }
    const _DUZ_PEER_CONTEXT* const pPeer = DuzHostRemoteHostByHandle(in_hLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_API_INVALID_HANDLE;
    *out_pInfo = pPeer->HostInfo;
    MendLoopback(in_hLib, *out_pInfo);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzHostRemoteHostGetInfoById(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64HostId,
                                        _DUZ_HOST_INFO* out_pInfo)
{
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer))
        if (!ShowsAsAdapter(*pPeer) && pPeer->HostInfo.un64HostId == in_un64HostId)
            return DuzHostRemoteHostGetInfo(in_hLib, pPeer->hPeer, out_pInfo);
    return DUZ_RESULT_API_NOT_FOUND;
}

DUZ_RESULT DUZHostAdapterMsgDelay(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                  std::uint32_t in_un32Delay)
{
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterByHandle(in_hLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_API_INVALID_HANDLE;
    const DUZ_MSG_HANDLE hMsg = DuzLibraryMsgCreate(in_hLib, DUZ_MSG_ID_GW_OP_ADAPTER_MSG_DELAY,
                                                    DUZ_MSG_TYPE_OPERATION, in_hPeer, sizeof(MsgDelayBody));
    if (!hMsg)
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    DuzLibraryMsgBody<MsgDelayBody>(*hMsg) = {5u, 0u, std::min(in_un32Delay, MAX_MSG_DELAY), 0u};

    const DUZ_RESULT result = DuzBufMarkSent(in_hLib, hMsg);
    return DuzFailed(result) ? result : DuzMsgSendTo(in_hLib, pPeer, hMsg, true);
}

DUZ_RESULT DuzHostConfigureNetworkRedundancy(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                             const _DUZ_NETWORK_REDUNDANCY_PARAMETERS* in_pParams)
{
    if (in_hPeer != 0) {
        _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
        if (!pPeer)
            return DuzLogFailure(in_hLib, "DuzHostConfigureNetworkRedundancy", "Invalid Handle",
                                 DUZ_RESULT_API_INVALID_HANDLE);
        return ConfigurePeer(in_hLib, *pPeer, *in_pParams);
    }
    DUZ_RESULT result = DUZ_RESULT_API_OK;
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer)) {
        const DUZ_RESULT peerResult = ConfigurePeer(in_hLib, *pPeer, *in_pParams);
        if (DuzFailed(peerResult))
            result = peerResult;
    }
    return result;
}

DUZ_RESULT DuzHostGetNetworkRedundancyState(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                            _DUZ_NETWORK_REDUNDANCY_PARAMETERS* out_pParams,
                                            std::uint32_t* out_pfGw0Up, std::uint32_t* out_pfGw1Up)
{
    constexpr const char* CALL = "DuzHostGetNetworkRedundancyState";
    const _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
    if (!pPeer)
        return DuzLogFailure(in_hLib, CALL, DUZ_RESULT_API_INVALID_HANDLE);
    if (out_pParams) {
        if (DuzFailed(DuzGatewayGetPeerRedundancy(in_hLib, pPeer, out_pParams)))
            return DuzLogFailure(in_hLib, CALL, "Failed to retrieve network redundancy parameters",
                                 DUZ_RESULT_API_INVALID_HANDLE);
        out_pParams->un32FlowControlMode = pPeer->un32FlowControlConfigured;
    }
    if (out_pfGw0Up)
        *out_pfGw0Up = pPeer->fGw0Up;
    if (out_pfGw1Up)
        *out_pfGw1Up = pPeer->fGw1Up;
    return DUZ_RESULT_API_OK;
}
