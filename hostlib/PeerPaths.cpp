#include "PeerPaths.h"

#include "FlowControl.h"
#include "Fragments.h"
#include "LibContext.h"
#include "PeerEvents.h"
#include "RemoteFilter.h"
#include "RxPath.h"
#include "TxPump.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace {

constexpr const char* ADD = "DuzHostAdapterPathAdd";

// A text of a record from the network, which may lack its end.
template <std::size_t Size> std::string TextOf(const char (&szField)[Size])
{
    return {szField, strnlen(szField, Size)};
}

template <std::size_t Size> void SetText(char (&szField)[Size], const std::string& strText)
{
    std::memset(szField, 0, Size);
    Snprintf(szField, Size, "%s", strText.c_str());
}

// Either kind of record, as far as it makes no difference.
struct PeerRecord {
    PeerRecord(const _DUZ_GW_ADAPTER_RECORD* in_pAdapter, const _DUZ_GW_HOST_RECORD* in_pHost)
        : pAdapter(in_pAdapter), pHost(in_pHost)
    {
        if (pAdapter) {
            const _DUZ_GW_ADAPTER_PARAMS& Params = pAdapter->Params;
            strName = TextOf(Params.szSerialNumber);
            strAddress0 = TextOf(Params.szIpAddress0);
            if (Params.un32FormatVersion >= 2)
                strAddress1 = TextOf(Params.szIpAddress1);
            un32Build = Params.un32BuildNumber;
            return;
        }
        const _DUZ_GW_HOST_PARAMS& Params = pHost->Params;
        char szId[24];
        Snprintf(szId, sizeof(szId), "-%08X%08X", Params.aun32HostId[0].Get(), Params.aun32HostId[1].Get());
        strName = TextOf(Params.szHostName) + "-" + TextOf(Params.szApplicationName) + szId;
        strAddress0 = TextOf(Params.szIpAddress0);
        strAddress1 = TextOf(Params.szIpAddress1);
        un32Build = Params.un32BuildNumber;
    }

    const _DUZ_GW_ADAPTER_RECORD* pAdapter;
    const _DUZ_GW_HOST_RECORD* pHost;
    std::string strName;
    std::string strAddress0;
    std::string strAddress1;
    std::uint32_t un32Build = 0;
};

void RefreshAddresses(_DUZ_PEER_CONTEXT& peer, const PeerRecord& record)
{
    if (peer.fIsAdapter || peer.fActsAsAdapter) {
        SetText(peer.AdapterInfo.szIpAddress0, record.strAddress0);
        if (!record.pAdapter || record.pAdapter->Params.un32FormatVersion >= 2)
            SetText(peer.AdapterInfo.szIpAddress1, record.strAddress1);
    }
    if (record.pHost) {
        SetText(peer.HostInfo.szIpAddress0, record.strAddress0);
        SetText(peer.HostInfo.szIpAddress1, record.strAddress1);
    }
}

void FillAdapterInfo(_DUZ_PEER_CONTEXT& peer, const _DUZ_GW_ADAPTER_PARAMS& params)
{
    _DUZ_ADAPTER_INFO& Info = peer.AdapterInfo;
    Info = {};
    Info.un32Version = 1u;
    Info.hAdapter = peer.hPeer;
    Info.un32AdapterType = params.un32AdapterType;
    std::copy(std::begin(params.aun32Info), std::end(params.aun32Info), Info.aun32Info);
    SetText(Info.szName, TextOf(params.szName));
    SetText(Info.szAdapterName, TextOf(params.szSerialNumber));
    peer.AdapterInfoMore = {};
    peer.AdapterInfoMore.un32Version = 1u;
    SetText(peer.AdapterInfoMore.szAlternateName,
            TextOf(params.un32FormatVersion >= 3 ? params.szAlternateName : params.szSerialNumber));
}

void FillHostInfo(_DUZ_PEER_CONTEXT& peer, const _DUZ_GW_HOST_RECORD& record)
{
    const _DUZ_GW_HOST_PARAMS& Params = record.Params;
    _DUZ_HOST_INFO& Info = peer.HostInfo;
    Info = {};
    Info.un32Version = 1u;
    Info.hHost = peer.hPeer;
    std::copy(std::begin(Params.aun32HostParams), std::end(Params.aun32HostParams), Info.aun32HostParams);
    SetText(Info.szHostName, TextOf(Params.szHostName));
    SetText(Info.szApplicationName, TextOf(Params.szApplicationName));
    Info.un64HostId = Params.HostId();
    peer.un32Format = Params.un8MsgFormat;

    peer.fActsAsAdapter = record.un8HostType != 0;
    if (!peer.fActsAsAdapter)
        return;
    _DUZ_ADAPTER_INFO& Adapter = peer.AdapterInfo;
    Adapter = {};
    Adapter.un32Version = 1u;
    Adapter.hAdapter = peer.hPeer;
    Adapter.un32AdapterType = std::uint32_t{record.un8HostType};
    SetText(Adapter.szName, TextOf(Params.szApplicationName));
    SetText(Adapter.szAdapterName, TextOf(Params.szHostName));
    peer.AdapterInfoMore = {};
    peer.AdapterInfoMore.un32Version = 1u;
    SetText(peer.AdapterInfoMore.szAlternateName, TextOf(Params.szHostName));
}

_DUZ_PEER_CONTEXT* DuzHostAdapterByPath(DUZ_LIB_HANDLE hLib, const std::string& strName)
{
    _DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(hLib);
    while (pPeer && pPeer->strName != strName)
        pPeer = DuzPeerNext(hLib, pPeer);
    return pPeer;
}

_DUZ_PEER_CONTEXT* NewPeer(DUZ_LIB_HANDLE hLib, DUZ_ADAPTER_HANDLE hPeer, const PeerRecord& record)
{
    _DUZ_PEER_CONTEXT* const pPeer = DuzPeerCreate(hLib, hPeer, record.strName.c_str());
    if (!pPeer) {
        DUZ_LOG_ERR(hLib, "%s: %s\n", ADD,
                    DuzHostAdapterOrHostByHandle(hLib, hPeer)
                        ? "Failed to insert adapter into hash of adapter handles"
                        : "DUZ_RESULT_API_NOT_ENOUGH_MEMORY");
        return nullptr;
    }
    pPeer->fIsAdapter = record.pAdapter != nullptr;
    pPeer->un32EchoValue = hLib->Params.un32RemoteFilterEchoValue;
    pPeer->un32FlowControlConfigured = hLib->Params.NetworkRedundancy.un32FlowControlMode;
    const char* pszFailure = nullptr;
    if (DuzFailed(DuzFragInit(hLib, *pPeer)))
        pszFailure = "Failed to allocate hash table";
    else if (pPeer->fIsAdapter && DuzFailed(DuzFlowControlInit(*pPeer)))
        pszFailure = "Failed to allocate pool of awaited responses";
    else if (!pPeer->fIsAdapter && DuzFailed(DuzRemoteHostFiltersInit(hLib, *pPeer)))
        pszFailure = "Failed to allocate hash table";
    if (!pszFailure)
        return pPeer;
    DUZ_LOG_ERR(hLib, "%s: %s\n", ADD, pszFailure);
    DuzPeerDestroy(hLib, pPeer);
    return nullptr;
}

bool AllocateQueues(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer)
{
    DuzSendFifo& Fifo = peer.SendFifo;
    if (!Fifo.ahMsg) {
        Fifo.ahMsg.reset(new (std::nothrow) DUZ_MSG_HANDLE[hLib->Params.un32SendFifoSize]);
        Fifo.un32Capacity = Fifo.un32Limit = Fifo.ahMsg ? hLib->Params.un32SendFifoSize : 0;
    }
    return Fifo.ahMsg && peer.Retransmit.Allocate();
}

// Both sides count from their first number again.
void RestartTransport(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer)
{
    DuzTxClear(hLib, peer);
    DuzRxFreeParked(hLib, peer);
    DuzFragPendingFree(hLib, peer);
    peer.un32RxSeq = peer.un32RxAckSeq = peer.un32TxAckSeqRetransmit = peer.un32TxAckSeqFree = 0;
    peer.un32TxSeq = hLib->Peers.un32NumbersStartAfter;
    peer.un16RxConnectionCount = 0;
    peer.fRxBaseKnown = peer.fRxRefused = peer.fRxPaused = false;
    DuzAckPendingUpdate(hLib, peer);
    DuzFlowControlRestart(peer);
    // One counter for all peers: a peer that this host forgot, but that never noticed, sees a new one too.
    std::uint16_t& un16Count = hLib->Peers.un16LastConnectionCount;
    if (++un16Count == 0)
        un16Count = 1;
    peer.un16ConnectionCount = un16Count;
}

void TellWhatIsWanted(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer)
{
    (void)DuzSendRemoteFilterClear(hLib, peer);
    for (const DuzFilterContext* pFilter = hLib->Filters.Regular.pFirst; pFilter; pFilter = pFilter->pNext)
        (void)DuzSendRemoteFilterCreate(hLib, peer, *pFilter);
    if (!peer.fIsAdapter && peer.un32Build >= DUZ_BUILD_FILTERS_DONE)
        (void)DuzSendRemoteFilterDone(hLib, peer);
}

void FirstPathUp(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT& peer, const PeerRecord& record)
{
    peer.fAnnounced = true;
    peer.fAddedEventSent = false;
    RestartTransport(hLib, peer);
    if (record.pAdapter)
        FillAdapterInfo(peer, record.pAdapter->Params);
    else
        FillHostInfo(peer, *record.pHost);
    RefreshAddresses(peer, record);
    peer.AdapterInfo.un32BuildNumber = peer.HostInfo.un32BuildNumber = record.un32Build;
    if (record.un32Build > DUZ_BUILD_NUMBER)
        DUZ_LOG_ERR(hLib,
                    "**** WARNING: '%s' runs build number 0x%0X more recent than current host (0x%0X)\n",
                    peer.strName.c_str(), record.un32Build, DUZ_BUILD_NUMBER);
    ++(peer.fIsAdapter || peer.fActsAsAdapter ? hLib->Counters.un32AdapterAdd
                                              : hLib->Counters.un32AdapterHaAdd);

    // A recent host application is announced once it has said which events it wants.
    if (peer.fIsAdapter || peer.un32Build < DUZ_BUILD_FILTERS_DONE)
        DuzHostSendAddedEvent(hLib, peer, nullptr);
    TellWhatIsWanted(hLib, peer);
    DuzPeerSetFlowControl(peer, peer.un32FlowControlConfigured);
    DuzFlowControlLimitsUpdate(peer);
    (void)DuzSendRemoteFlowControlLevel(hLib, peer);
}

// Without a path nothing of the peer's traffic is left.
void DuzHostAdapterRemove(DUZ_LIB_HANDLE hLib, _DUZ_PEER_CONTEXT* pPeer, bool fFree)
{
    ++hLib->Counters.un32AdapterRemoved;
    pPeer->fAnnounced = false;
    pPeer->un32RxSeq = pPeer->un32RxAckSeq = pPeer->un32TxSeq = 0;
    pPeer->un16RxConnectionCount = 0;
    pPeer->un32RxBytesUnacked = 0;
    DuzAckPendingUpdate(hLib, *pPeer);
    DuzTxClear(hLib, *pPeer);
    DuzRxFreeParked(hLib, *pPeer);
    DuzFragPendingFree(hLib, *pPeer);
    DuzHostAwakeImplictitFilters(hLib, pPeer);
    if (fFree)
        DuzPeerDestroy(hLib, pPeer);
}

void Forget(DUZ_LIB_HANDLE hLib, DUZ_ADAPTER_HANDLE hPeer)
{
    DuzHostAdapterDown(hLib, hPeer, true, DUZ_GW_CAUSE_RECONNECTED);
    DuzHostAdapterDown(hLib, hPeer, false, DUZ_GW_CAUSE_RECONNECTED);
    if (_DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(hLib, hPeer))
        DuzHostAdapterRemove(hLib, pPeer, true);
}

} // namespace

DUZ_RESULT DuzHostAdapterPathAdd(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                 const _DUZ_GW_ADAPTER_RECORD* in_pAdapter,
                                 const _DUZ_GW_HOST_RECORD* in_pHost, bool in_fGw0)
{
    const PeerRecord record(in_pAdapter, in_pHost);
    if (in_hLib->Network.fGuessLocal)
        DuzHostGuessLocalIPs(in_hLib, record.strAddress0.c_str(), record.strAddress1.c_str());

    _DUZ_PEER_CONTEXT* pPeer = DuzHostAdapterByPath(in_hLib, record.strName);
    if (!pPeer || pPeer->hPeer != in_hPeer) {
        // The gateway may have found a peer anew after it had forgotten it, or given the handle of an adapter
        // that left to another one.
        if (pPeer)
            Forget(in_hLib, pPeer->hPeer);
        pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
        if (pPeer && !pPeer->fAnnounced)
            Forget(in_hLib, in_hPeer);
        pPeer = nullptr;
    }
    const bool fNew = !pPeer;
    if (fNew)
        pPeer = NewPeer(in_hLib, in_hPeer, record);
    if (!pPeer)
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    if (!AllocateQueues(in_hLib, *pPeer)) {
        if (fNew)
            DuzPeerDestroy(in_hLib, pPeer);
        return DuzLogFailure(in_hLib, ADD, DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    }

    pPeer->un32Build = record.un32Build;
    pPeer->AdapterInfo.un32BuildNumber = pPeer->HostInfo.un32BuildNumber = record.un32Build;

    bool& fUp = in_fGw0 ? pPeer->fGw0Up : pPeer->fGw1Up;
    const bool fFirst = !pPeer->IsUp();
    if (!fFirst)
        RefreshAddresses(*pPeer, record);
    if (fUp)
        return DUZ_RESULT_API_OK;
    fUp = true;
    if (fFirst)
        FirstPathUp(in_hLib, *pPeer, record);
    DuzHostSendGwUpEvent(in_hLib, *pPeer, in_fGw0, nullptr);
    DuzTxPathChanged(in_hLib, *pPeer);
    return DUZ_RESULT_API_OK;
}

void DuzHostAdapterDown(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer, bool in_fGw0,
                        std::uint32_t in_un32Cause)
{
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
    if (!pPeer || !pPeer->fAnnounced)
        return;
    bool& fUp = in_fGw0 ? pPeer->fGw0Up : pPeer->fGw1Up;
    bool& fOtherUp = in_fGw0 ? pPeer->fGw1Up : pPeer->fGw0Up;
    if (!fUp)
        return;
    fUp = false;
    // A message that the lost path may have swallowed can't be sent again: only a new start is left.
    const bool fOtherToo = fOtherUp && pPeer->fTxMayLose;
    if (fOtherToo) {
        fOtherUp = false;
        if (const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(in_hLib, *pPeer))
            DuzGwLibForceDisconnect(hGwLib, in_hPeer, !in_fGw0, in_fGw0);
    }
    pPeer->fRxRefused = false;
    DuzRxPathLost(in_hLib, *pPeer, in_fGw0);
    for (const bool fGw0 : {true, false})
        if (fGw0 == in_fGw0 || fOtherToo)
            DuzHostSendGwDownEvent(in_hLib, *pPeer, fGw0,
                                   fGw0 == in_fGw0 ? in_un32Cause : DUZ_GW_CAUSE_NOT_ESTABLISHED);
    DuzTxPathChanged(in_hLib, *pPeer);
    if (pPeer->IsUp())
        return;

    pPeer->fAnnounced = false;
    DuzFlowControlRestart(*pPeer);
    DuzHostSendRemovedEvent(in_hLib, *pPeer);
    DuzHostAdapterRemove(in_hLib, pPeer, !pPeer->fIsAdapter);
}

void DuzHostGwLibUpDownHandler(void* in_pLib, DUZ_ADAPTER_HANDLE in_hPeer, const void* in_pRecord,
                               bool in_fGw0Up, bool in_fGw1Up, std::uint32_t in_un32Cause)
{
    const auto hLib = static_cast<DUZ_LIB_HANDLE>(in_pLib);
    const bool fAdapter = LoadBe32(in_pRecord) == DuzGwPacketId("GWPA");
    const auto* const pAdapter = fAdapter ? static_cast<const _DUZ_GW_ADAPTER_RECORD*>(in_pRecord) : nullptr;
    const auto* const pHost = fAdapter ? nullptr : static_cast<const _DUZ_GW_HOST_RECORD*>(in_pRecord);

    const DuzMainGuard guard(hLib);
    for (const bool fGw0 : {true, false}) {
        if ((fGw0 ? in_fGw0Up : in_fGw1Up) &&
            DuzFailed(DuzHostAdapterPathAdd(hLib, in_hPeer, pAdapter, pHost, fGw0))) {
            // The gateway tries again later: there may be room then.
            if (const DUZ_GW_LIB_HANDLE hGwLib = DuzGatewayOf(hLib, fAdapter))
                DuzGwLibForceDisconnect(hGwLib, in_hPeer, true, true);
            return;
        }
    }
    // Afterwards: a path that is lost may take the other one with it, which must not be added again then.
    for (const bool fGw0 : {true, false})
        if (!(fGw0 ? in_fGw0Up : in_fGw1Up))
            DuzHostAdapterDown(hLib, in_hPeer, fGw0, in_un32Cause);
    if (_DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(hLib, in_hPeer))
        DuzPumpPeer(hLib, *pPeer, false);
}
