// The peers: adapters and other host applications that a network path leads to. Under the main lock.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "hostlib/DuzPeerInfo.h"
#include "utillib/DuzHash.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <memory>
#include <string>

constexpr std::uint32_t DUZ_MAX_PEERS = 64;

// Messages on their way to a peer.
struct DuzSendFifo {
    std::unique_ptr<DUZ_MSG_HANDLE[]> ahMsg;
    std::uint32_t un32Capacity = 0;
    std::uint32_t un32ReadIndex = 0;
    std::uint32_t un32Count = 0;
};

struct _DUZ_PEER_CONTEXT {
    bool fIsAdapter = false;
    bool fActsAsAdapter = false; // a host application that shows itself as an adapter
    DUZ_ADAPTER_HANDLE hPeer = 0;
    bool fAnnounced = false; // at least one path is up
    std::string strName;
    _DUZ_ADAPTER_INFO AdapterInfo{};
    _DUZ_ADAPTER_INFO_MORE AdapterInfoMore{};
    _DUZ_HOST_INFO HostInfo{};
    std::uint32_t un32Format = 0; // the peer's message format word; 0 for an adapter

    // --- network paths ---
    bool fGw0Up = false;
    bool fGw1Up = false;
    bool fBothGatewaysEnabled = false;
    std::uint32_t un32PollDelayMs = 0;
    std::uint32_t un32AdapterDownDelayMs = 0;
    std::uint32_t un32FlowControlConfigured = 0;
    std::uint32_t un32FlowControlEffective = 0;

    // --- sending ---
    DuzSendFifo SendFifo;
    bool fFlowControlled = false;
    bool fTxHighWatermark = false;
    bool fTxHighWatermarkReported = false;
    std::uint64_t un64LastTxMs = 0;
    bool fReady = false; // on the list of peers with messages to send
    _DUZ_PEER_CONTEXT* pNextReady = nullptr;

    // --- receiving ---
    std::uint32_t un32NbRxPending = 0; // messages that wait in filters
    bool fRxHighWatermark = false;

    // --- counters and sequence numbers, as the statistics print them ---
    struct {
        std::uint32_t un32TxMsg = 0;
        std::uint32_t un32TxMsgRedundant = 0;
        std::uint32_t un32TxMsgQueued = 0;
        std::uint32_t un32TxPureAck = 0;
        std::uint32_t un32TxMsgDropped = 0;
        std::uint32_t un32TxRetransmit = 0;
        std::uint32_t un32RxMsg = 0;
        std::uint32_t un32RxMsgRedundant = 0;
        std::uint32_t un32RxPureAck = 0;
    } Stats;
    std::uint32_t un32RxSeq = 0;
    std::uint32_t un32TxSeq = 0;
    std::uint32_t un32RxAckSeq = 0;
    std::uint32_t un32TxAckSeqRetransmit = 0;
    std::uint32_t un32TxAckSeqFree = 0;
};

struct DuzPeerTable {
    DuzPoolOfBuffers* hPool = nullptr; // of _DUZ_PEER_CONTEXT, constructed in place
    DUZ_HASH_HANDLE hHashByHandle = nullptr;
    _DUZ_PEER_CONTEXT* pFirstReady = nullptr;
    _DUZ_PEER_CONTEXT* pLastReady = nullptr;
    std::uint32_t un32NbReady = 0;
    std::uint32_t un32NbWithPendingAck = 0;
};

DUZ_RESULT DuzHostAdapterInit(DUZ_LIB_HANDLE in_hLib);
void DuzHostAdapterUninit(DUZ_LIB_HANDLE in_hLib);

// A new peer that nobody has announced yet, or null when the table is full or has the handle.
_DUZ_PEER_CONTEXT* DuzPeerCreate(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer, const char* in_pszName);
void DuzPeerDestroy(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);
// Frees what waits to be sent to the peer.
void DuzHostFreeAdapterSendFifo(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);
// Takes the configured flow-control level; 0 leaves the effective one.
void DuzPeerSetFlowControl(_DUZ_PEER_CONTEXT& io_Peer, std::uint32_t in_un32Level);
// How the statistics call it.
std::string DuzPeerDisplayName(const _DUZ_PEER_CONTEXT& in_Peer);

_DUZ_PEER_CONTEXT* DuzHostAdapterOrHostByHandle(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer);
_DUZ_PEER_CONTEXT* DuzHostAdapterByHandle(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer);
_DUZ_PEER_CONTEXT* DuzHostRemoteHostByHandle(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer);
// Every peer, in table order; null after the last. The next one is fetched before anything is done to a peer
// that may remove it.
_DUZ_PEER_CONTEXT* DuzPeerFirst(DUZ_LIB_HANDLE in_hLib);
_DUZ_PEER_CONTEXT* DuzPeerNext(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);

DUZ_RESULT DuzHostAdapterGetList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                 std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahPeers);
DUZ_RESULT DuzHostRemoteHostGetList(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Capacity,
                                    std::uint32_t* out_pun32Count, DUZ_ADAPTER_HANDLE* out_ahPeers);
DUZ_RESULT DuzHostAdapterGetInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                 _DUZ_ADAPTER_INFO* out_pInfo);
DUZ_RESULT DuzHostAdapterGetInfoMore(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                     _DUZ_ADAPTER_INFO_MORE* out_pInfo);
DUZ_RESULT DuzHostAdapterFind(DUZ_LIB_HANDLE in_hLib, const char* in_pszName, _DUZ_ADAPTER_INFO* out_pInfo);
DUZ_RESULT DuzHostRemoteHostGetInfo(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                    _DUZ_HOST_INFO* out_pInfo);
DUZ_RESULT DuzHostRemoteHostGetInfoById(DUZ_LIB_HANDLE in_hLib, std::uint64_t in_un64HostId,
                                        _DUZ_HOST_INFO* out_pInfo);
DUZ_RESULT DUZHostAdapterMsgDelay(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                  std::uint32_t in_un32Delay);
DUZ_RESULT DuzHostConfigureNetworkRedundancy(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                             const _DUZ_NETWORK_REDUNDANCY_PARAMETERS* in_pParams);
DUZ_RESULT DuzHostGetNetworkRedundancyState(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer,
                                            _DUZ_NETWORK_REDUNDANCY_PARAMETERS* out_pParams,
                                            std::uint32_t* out_pfGw0Up, std::uint32_t* out_pfGw1Up);
