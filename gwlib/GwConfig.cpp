// Changes to a running instance, and to the paths of one of its peers.
#include "GwContext.h"

#include <cstring>

namespace {

const char* YesOrNo(std::uint32_t in_fValue)
{
    return in_fValue ? "true" : "false";
}

// Local addresses may be added later, so they are no part of the identity.
template <typename Record> bool IsSameButAddresses(Record in_First, Record in_Second)
{
    for (Record* const pRecord : {&in_First, &in_Second}) {
        std::memset(pRecord->szIpAddress0, 0, sizeof(pRecord->szIpAddress0));
        std::memset(pRecord->szIpAddress1, 0, sizeof(pRecord->szIpAddress1));
    }
    return std::memcmp(&in_First, &in_Second, sizeof(Record)) == 0;
}

// Null when the new parameters are those of the same instance.
const char* FindIdentityChange(const _DUZ_GW_LIB_PARAMS& in_Old, const _DUZ_GW_LIB_PARAMS& in_New)
{
    const struct {
        bool fSame;
        const char* pszText;
    } CHECKS[] = {
        {in_Old.un32GwDiscoveryId == in_New.un32GwDiscoveryId, "un32GwDiscoveryId cannot be modified"},
        {in_Old.un32GwDiscoverySpecificId == in_New.un32GwDiscoverySpecificId,
         "un32GwDiscoverySpecificId cannot be modified"},
        {in_Old.un32GwPollId == in_New.un32GwPollId, "un32GwPollId cannot be modified"},
        {in_Old.un32GwReplyId == in_New.un32GwReplyId, "un32GwReplyId cannot be modified"},
        {in_Old.un64PollHostCtxId == in_New.un64PollHostCtxId, "un64PollHostCtxId cannot be modified"},
        {in_Old.fUseSeparatePollSocket == in_New.fUseSeparatePollSocket,
         "fUseSeparatePollSocket cannot be modified"},
        {in_Old.fUseTCPNagle == in_New.fUseTCPNagle, "fUseTCPNagle cannot be modified"},
        {in_Old.un8PeerHandlesBase == in_New.un8PeerHandlesBase, "un8PeerHandlesBase cannot be modified"},
        {in_Old.fIsGw0 == in_New.fIsGw0, "fIsGw0 cannot be modified"},
        {in_Old.fIsGw1 == in_New.fIsGw1, "fIsGw1 cannot be modified"},
        {in_Old.fWaitConnections == in_New.fWaitConnections, "fWaitConnections cannot be modified"},
        {in_Old.fDetectAdapters == in_New.fDetectAdapters, "fDetectAdapters cannot be modified"},
        {!in_Old.fDetectAdapters || IsSameButAddresses(in_Old.AdapterGwParams, in_New.AdapterGwParams),
         "AdapterGwParams cannot be modified"},
        {in_Old.fDetectAdapters || IsSameButAddresses(in_Old.HostGwParms, in_New.HostGwParms),
         "HostGwParms cannot be modified"},
    };
    for (const auto& check : CHECKS) {
        if (!check.fSame)
            return check.pszText;
    }
    return nullptr;
}

bool ApplyExtraAddresses(DuzGwLibContext* in_pContext, const _DUZ_GW_LIB_PARAMS& in_New)
{
    const std::vector<_DUZ_GW_EXTRA_ADDR> Old = std::move(in_pContext->ExtraAddresses);
    DuzGwLibSetExtraAddresses(in_pContext, in_New);
    const std::vector<_DUZ_GW_EXTRA_ADDR>& New = in_pContext->ExtraAddresses;
    return New.size() != Old.size() ||
           (!New.empty() && std::memcmp(New.data(), Old.data(), New.size() * sizeof(New[0])) != 0);
}

// A network whose interface came up late. An address that is known stays: connections run over it.
bool ApplyMissingAddresses(DuzGwLibContext* in_pContext, const _DUZ_GW_LIB_PARAMS& in_New)
{
    _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    bool fChanged = false;
    for (std::size_t path = 0; path < in_pContext->aun32LocalAddresses.size(); ++path) {
        char(&szText)[64] = DuzGwLibLocalAddressText(Params, path);
        const char(&szNew)[64] = DuzGwLibLocalAddressText(in_New, path);
        if (szText[0] != '\0' || szNew[0] == '\0')
            continue;
        std::memcpy(szText, szNew, sizeof(szText));
        fChanged = true;
    }
    if (fChanged && Params.fWaitConnections) {
        in_pContext->OwnAdapterRecord.Params = Params.AdapterGwParams;
        in_pContext->OwnHostRecord.Params = Params.HostGwParms;
    }
    DuzGwLibResolveLocalAddresses(in_pContext);
    return fChanged;
}

} // namespace

DUZ_RESULT DuzGwLibSetParam(DUZ_GW_LIB_HANDLE in_hGwLib, const _DUZ_GW_LIB_PARAMS* in_pParams)
{
    const DuzGwGuard guard(in_hGwLib);
    _DUZ_GW_LIB_PARAMS& Params = in_hGwLib->Params;
    if (const char* const pszChange = FindIdentityChange(Params, *in_pParams)) {
        DuzGwLibError(in_hGwLib, "DuzGwLibSetParam: %s\n", pszChange);
        return DUZ_RESULT_INVALID_PARAM;
    }
    bool fChanged =
        std::memcmp(Params.aun16UdpPorts, in_pParams->aun16UdpPorts, sizeof(Params.aun16UdpPorts)) != 0 ||
        Params.fDisableAutoDiscovery != in_pParams->fDisableAutoDiscovery ||
        Params.Redundancy != in_pParams->Redundancy;
    // Only what is sent goes to the new ports. The sockets stay bound to the old ones.
    std::memcpy(Params.aun16UdpPorts, in_pParams->aun16UdpPorts, sizeof(Params.aun16UdpPorts));
    Params.fDisableAutoDiscovery = in_pParams->fDisableAutoDiscovery;
    Params.Redundancy = in_pParams->Redundancy;
    fChanged = ApplyExtraAddresses(in_hGwLib, *in_pParams) || fChanged;
    fChanged = ApplyMissingAddresses(in_hGwLib, *in_pParams) || fChanged;
    DuzGwLibOpenPollSockets(in_hGwLib);
    if (fChanged)
        in_hGwLib->fRediscover = in_hGwLib->fRediscoverInterfaces = true;
    DuzGwLibWakeThread(in_hGwLib, DuzGwThreadId::Discover);
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibSetRedundancyParams(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                                       const _DUZ_GW_REDUNDANCY* in_pRedundancy)
{
    const DuzGwGuard guard(in_hGwLib);
    DuzGwLibTrace(in_hGwLib, 8, "DuzGwLibSetRedundancyParams: 0x%08X: (%d-%d-%d, %s/%s)", in_hPeer,
                  static_cast<int>(in_pRedundancy->un32PollDelayMs),
                  static_cast<int>(in_pRedundancy->un32NetworkDownDelayMs),
                  static_cast<int>(in_pRedundancy->un32AdapterDownDelayMs),
                  YesOrNo(in_pRedundancy->fGw0Enabled), YesOrNo(in_pRedundancy->fGw1Enabled));
    DuzGwPeer* const pPeer = DuzGwLibFindPeer(in_hGwLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_INVALID_HANDLE;
    if (pPeer->Redundancy == *in_pRedundancy)
        return DUZ_RESULT_OK;
    const _DUZ_GW_REDUNDANCY Old = std::exchange(pPeer->Redundancy, *in_pRedundancy);
    if (Old.fGw0Enabled && !in_pRedundancy->fGw0Enabled)
        DuzGwLibClosePath(in_hGwLib, pPeer, 0, DUZ_GW_CAUSE_DISABLED);
    if (Old.fGw1Enabled && !in_pRedundancy->fGw1Enabled)
        DuzGwLibClosePath(in_hGwLib, pPeer, 1, DUZ_GW_CAUSE_DISABLED);
    pPeer->fPollNow = true;
    DuzGwLibRestartRedundancy(in_hGwLib, pPeer);
    DuzGwLibWakeConnectThread(in_hGwLib);
    DuzGwLibForceDiscoverInternal(in_hGwLib, true, true);
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibGetRedundancyParams(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                                       _DUZ_GW_REDUNDANCY* out_pRedundancy)
{
    const DuzGwGuard guard(in_hGwLib);
    DuzGwLibTrace(in_hGwLib, 8, "DuzGwLibGetRedundancyParams: 0x%08X", in_hPeer);
    const DuzGwPeer* const pPeer = DuzGwLibFindPeer(in_hGwLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_INVALID_HANDLE;
    if (out_pRedundancy)
        *out_pRedundancy = pPeer->Redundancy;
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibForceDisconnect(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer, bool in_fGw0,
                                   bool in_fGw1)
{
    const DuzGwGuard guard(in_hGwLib);
    DuzGwLibTrace(in_hGwLib, 9, "DuzGwLibForceDisconnect: 0x%08X: (%s/%s)", in_hPeer, YesOrNo(in_fGw0),
                  YesOrNo(in_fGw1));
    DuzGwPeer* const pPeer = DuzGwLibFindPeer(in_hGwLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_INVALID_HANDLE;
    if (in_fGw0)
        DuzGwLibClosePath(in_hGwLib, pPeer, 0, DUZ_GW_CAUSE_DISABLED);
    if (in_fGw1)
        DuzGwLibClosePath(in_hGwLib, pPeer, 1, DUZ_GW_CAUSE_DISABLED);
    return DUZ_RESULT_OK;
}
