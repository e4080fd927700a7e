// The table of peers: who is in it, and how its records are found.
#include "Peer.h"

#include "FlowControl.h"
#include "Fragments.h"
#include "LibContext.h"
#include "MsgBuffer.h"
#include "RemoteFilter.h"
#include "RxPath.h"
#include "TxPump.h"
#include "utillib/DuzText.h"

#include <cstring>
#include <new>
#include <utility>

namespace {

constexpr std::uint32_t HASH_SIZE = 128;

void LeaveReadyList(DuzPeerTable& table, _DUZ_PEER_CONTEXT* pPeer)
{
    if (!pPeer->fReady)
        return;
    _DUZ_PEER_CONTEXT* pBefore = nullptr;
    for (_DUZ_PEER_CONTEXT* p = table.pFirstReady; p != pPeer; p = p->pNextReady)
        pBefore = p;
    (pBefore ? pBefore->pNextReady : table.pFirstReady) = pPeer->pNextReady;
    if (table.pLastReady == pPeer)
        table.pLastReady = pBefore;
    --table.un32NbReady;
    pPeer->pNextReady = nullptr;
    pPeer->fReady = false;
}

} // namespace

_DUZ_PEER_CONTEXT::_DUZ_PEER_CONTEXT() = default;
_DUZ_PEER_CONTEXT::~_DUZ_PEER_CONTEXT() = default;

DUZ_RESULT DuzHostAdapterInit(DUZ_LIB_HANDLE in_hLib)
{
    DuzPeerTable& table = in_hLib->Peers;
    table.hPool = DUZPoolOfBuffersCreate(DUZ_MAX_PEERS, sizeof(_DUZ_PEER_CONTEXT));
    if (!table.hPool)
        return DuzLogFailure(in_hLib, "DuzHostAdapterInit", "Can't alloc hPoolOfAdapters",
                             DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    table.hHashByHandle = DUZHashCreateWithKeyInternal(HASH_SIZE);
    if (!table.hHashByHandle) {
        DUZPoolOfBuffersDestroy(std::exchange(table.hPool, nullptr));
        return DuzLogFailure(in_hLib, "DuzHostAdapterInit", "Can't alloc hHashOfAdaptersHandle",
                             DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    }
    return DUZ_RESULT_API_OK;
}

void DuzHostAdapterUninit(DUZ_LIB_HANDLE in_hLib)
{
    DuzPeerTable& table = in_hLib->Peers;
    while (_DUZ_PEER_CONTEXT* const pPeer = DuzPeerFirst(in_hLib))
        DuzPeerDestroy(in_hLib, pPeer);
    if (DuzFailed(DUZHashDestroy(std::exchange(table.hHashByHandle, nullptr))))
        DUZ_LOG_ERR(in_hLib, "DuzHostAdapterUninit: %s\n", "Can't Destroy hHashOfAdaptersHandle");
    if (DuzFailed(DUZPoolOfBuffersDestroy(std::exchange(table.hPool, nullptr))))
        DUZ_LOG_ERR(in_hLib, "DuzHostAdapterUninit: %s\n", "Can't Destroy hPoolOfAdapters");
}

_DUZ_PEER_CONTEXT* DuzPeerCreate(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer, const char* in_pszName)
{
    DuzPeerTable& table = in_hLib->Peers;
    void* const pBuffer = DUZPoolOfBuffersAlloc(table.hPool, in_hPeer);
    if (!pBuffer)
        return nullptr;
    if (DuzFailed(DUZHashInsert(table.hHashByHandle, in_hPeer, reinterpret_cast<DUZ_HASH_VALUE>(pBuffer)))) {
        DUZPoolOfBuffersFree(table.hPool, pBuffer);
        return nullptr;
    }
    auto* const pPeer = new (pBuffer) _DUZ_PEER_CONTEXT;
    pPeer->hPeer = in_hPeer;
    pPeer->strName = in_pszName;
    const _DUZ_NETWORK_REDUNDANCY_PARAMETERS& redundancy = in_hLib->Params.NetworkRedundancy;
    pPeer->fBothGatewaysEnabled = redundancy.fGw0Enabled && redundancy.fGw1Enabled;
    pPeer->un32PollDelayMs = redundancy.un32PollDelayMs;
    pPeer->un32AdapterDownDelayMs = redundancy.un32AdapterDownDelayMs;
    return pPeer;
}

void DuzPeerDestroy(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer)
{
    DuzPeerTable& table = in_hLib->Peers;
    DuzTxClear(in_hLib, *in_pPeer);
    DuzRxFreeParked(in_hLib, *in_pPeer);
    DuzFragUninit(in_hLib, *in_pPeer);
    if (in_pPeer->FlowControl.hAwaited)
        DUZPoolOfBuffersDestroy(in_pPeer->FlowControl.hAwaited);
    in_pPeer->un32RxSeq = in_pPeer->un32RxAckSeq = in_pPeer->un32RxBytesUnacked = 0;
    DuzAckPendingUpdate(in_hLib, *in_pPeer);
    DUZHashRemove(table.hHashByHandle, in_pPeer->hPeer, nullptr);
    in_pPeer->~_DUZ_PEER_CONTEXT();
    DUZPoolOfBuffersFree(table.hPool, in_pPeer);
}

void DuzHostFreeAdapterSendFifo(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer)
{
    DuzSendFifo& fifo = in_pPeer->SendFifo;
    for (; fifo.un32Count > 0; --fifo.un32Count) {
        DuzBufFree(in_hLib, fifo.ahMsg[fifo.un32ReadIndex]);
        fifo.un32ReadIndex = (fifo.un32ReadIndex + 1) % fifo.un32Capacity;
    }
    in_pPeer->fTxHighWatermark = false;
    DuzPeerHasSentAll(in_hLib, in_pPeer);
}

void DuzPeerHasSentAll(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer)
{
    LeaveReadyList(in_hLib->Peers, in_pPeer);
    DuzMsgSentWaitWake(in_hLib);
}

std::string DuzPeerDisplayName(const _DUZ_PEER_CONTEXT& in_Peer)
{
    const auto Text = [](const auto& field) { return std::string(field, strnlen(field, sizeof(field))); };
    if (in_Peer.fIsAdapter)
        return Text(in_Peer.AdapterInfo.szAdapterName);
    return Text(in_Peer.HostInfo.szHostName) + "." + Text(in_Peer.HostInfo.szApplicationName);
}

_DUZ_PEER_CONTEXT* DuzHostAdapterOrHostByHandle(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer)
{
    DUZ_HASH_VALUE value = 0;
    if (DuzFailed(DUZHashFind(in_hLib->Peers.hHashByHandle, in_hPeer, &value)))
        return nullptr;
    return reinterpret_cast<_DUZ_PEER_CONTEXT*>(value);
}

_DUZ_PEER_CONTEXT* DuzHostAdapterByHandle(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer)
{
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
    return pPeer && (pPeer->fIsAdapter || pPeer->fActsAsAdapter) ? pPeer : nullptr;
}

_DUZ_PEER_CONTEXT* DuzHostRemoteHostByHandle(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer)
{
    _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(in_hLib, in_hPeer);
    return pPeer && !pPeer->fIsAdapter && !pPeer->fActsAsAdapter ? pPeer : nullptr;
}

_DUZ_PEER_CONTEXT* DuzPeerFirst(DUZ_LIB_HANDLE in_hLib)
{
    return static_cast<_DUZ_PEER_CONTEXT*>(DUZPoolOfBuffersFirst(in_hLib->Peers.hPool));
}

_DUZ_PEER_CONTEXT* DuzPeerNext(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer)
{
    return static_cast<_DUZ_PEER_CONTEXT*>(DUZPoolOfBuffersNext(in_hLib->Peers.hPool, in_pPeer));
}
