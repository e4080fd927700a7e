// The peers: adapters and other host applications that a network path leads to. Under the main lock.
#pragma once

#include "RetransmitRing.h"
#include "hostlib/DuzLibParams.h"
#include "hostlib/DuzPeerInfo.h"
#include "utillib/DuzHash.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <array>
#include <memory>
#include <string>

struct DuzFilterBatch;
struct DuzFilterContext;
struct DuzFragments;
struct DuzRemoteFilters;

constexpr std::uint32_t DUZ_MAX_PEERS = 64;

// What a peer can do depends on its build.
constexpr std::uint32_t DUZ_BUILD_ACKNOWLEDGES = 800; // and gets lost messages again
constexpr std::uint32_t DUZ_BUILD_REMOTE_FILTERS = 0x004E0001;
constexpr std::uint32_t DUZ_BUILD_COUNTS_CONNECTIONS = 0x00530304;
constexpr std::uint32_t DUZ_BUILD_FILTERS_DONE = 0x02021501;

// Messages on their way to a peer.
struct DuzSendFifo {
    std::unique_ptr<DUZ_MSG_HANDLE[]> ahMsg;
    std::uint32_t un32Capacity = 0;
    // For what applications send. The library's own messages never wait, so they may make the ring larger.
    std::uint32_t un32Limit = 0xFFFFFFFF;
    std::uint32_t un32ReadIndex = 0;
    std::uint32_t un32Count = 0;
};

// Messages that came ahead of their turn, in order, linked through their buffer headers.
struct DuzParkedMsgs {
    DUZ_MSG_HANDLE hFirst = nullptr;
    DUZ_MSG_HANDLE hLast = nullptr;
    std::uint32_t un32Count = 0;
    std::uint64_t un64Bytes = 0;
};

// Requests to an adapter whose responses are still to come: how much they may be together.
struct DuzFlowControl {
    DuzPoolOfBuffers* hAwaited = nullptr; // by serial number
    std::uint64_t un64Sent = 0;           // bytes, since the first path came up
    std::uint64_t un64Answered = 0;
    std::uint32_t un32Requests = 0; // without an answer
    std::uint32_t un32ByteLimit = 0;
    std::uint32_t un32RequestLimit = 0;
    bool fSharedLimit = false; // other hosts load the adapter too
};

struct _DUZ_PEER_CONTEXT {
    _DUZ_PEER_CONTEXT();
    ~_DUZ_PEER_CONTEXT();
    _DUZ_PEER_CONTEXT(const _DUZ_PEER_CONTEXT&) = delete;
    _DUZ_PEER_CONTEXT& operator=(const _DUZ_PEER_CONTEXT&) = delete;

    bool fIsAdapter = false;
    bool fActsAsAdapter = false; // a host application that shows itself as an adapter
    DUZ_ADAPTER_HANDLE hPeer = 0;
    bool fAnnounced = false; // at least one path is up
    bool fAddedEventSent = false;
    std::string strName;
    _DUZ_ADAPTER_INFO AdapterInfo{};
    _DUZ_ADAPTER_INFO_MORE AdapterInfoMore{};
    _DUZ_HOST_INFO HostInfo{};
    std::uint32_t un32Format = 0; // the peer's message format word; 0 for an adapter
    std::uint32_t un32Build = 0;

    // --- network paths ---
    bool fGw0Up = false;
    bool fGw1Up = false;
    std::uint32_t un32LastDownCause = 0;
    bool fBothGatewaysEnabled = false;
    std::uint32_t un32PollDelayMs = 0;
    std::uint32_t un32AdapterDownDelayMs = 0;
    std::uint32_t un32FlowControlConfigured = 0;
    std::uint32_t un32FlowControlEffective = 0;

    // --- sending ---
    DuzSendFifo SendFifo;
    DuzRetransmitRing Retransmit;
    std::uint16_t un16ConnectionCount = 0; // changes whenever the peer's first path comes up
    DuzFlowControl FlowControl;            // of adapters
    bool fFlowControlled = false;
    bool fTxMayLose = false;            // a message that wasn't confirmed had to leave the ring
    std::uint32_t un32TxDroppedSeq = 0; // the last such message
    bool fTxHighWatermark = false;
    bool fTxHighWatermarkReported = false;
    std::uint64_t un64LastTxMs = 0;
    bool fReady = false; // on the list of peers with messages to send
    _DUZ_PEER_CONTEXT* pNextReady = nullptr;

    // --- receiving ---
    std::uint32_t un32NbRxPending = 0; // messages that wait in filters
    bool fRxHighWatermark = false;
    bool fRxHighWatermarkReported = false;
    bool fRxRefused = false;                 // its connections are being closed
    bool fRxPaused = false;                  // nothing is read from the peer until some have been taken
    std::uint16_t un16RxConnectionCount = 0; // the peer's, 0 = none yet
    bool fRxBaseKnown = false;               // whether un32RxSeq counts from the peer's first number
    std::uint32_t un32RxBytesUnacked = 0;
    std::uint64_t un64LastAckMs = 0;
    bool fAckPending = false;
    std::array<DuzParkedMsgs, 2> Parked; // of peers that send nothing again, by the path
    std::unique_ptr<DuzFragments> pFragments;

    // --- what each side's filters want of the other ---
    std::uint32_t un32EchoValue = 0;
    std::unique_ptr<DuzRemoteFilters> pRemoteFilters; // of host applications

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
    std::uint32_t un32RxSeq = 0;              // last number received in order
    std::uint32_t un32TxSeq = 0;              // last number given
    std::uint32_t un32RxAckSeq = 0;           // last number that the peer was told of
    std::uint32_t un32TxAckSeqRetransmit = 0; // last number that the peer has acknowledged
    std::uint32_t un32TxAckSeqFree = 0;       // last number that can't be lost in a socket any more

    bool IsUp() const { return fGw0Up || fGw1Up; }
    bool Acknowledges() const { return un32Build >= DUZ_BUILD_ACKNOWLEDGES; }
};

struct DuzPeerTable {
    DuzPoolOfBuffers* hPool = nullptr; // of _DUZ_PEER_CONTEXT, constructed in place
    DUZ_HASH_HANDLE hHashByHandle = nullptr;
    _DUZ_PEER_CONTEXT* pFirstReady = nullptr;
    _DUZ_PEER_CONTEXT* pLastReady = nullptr;
    std::uint32_t un32NbReady = 0;
    std::uint32_t un32NbWithPendingAck = 0;
    std::uint16_t un16LastConnectionCount = 0;
    std::uint32_t un32NumbersStartAfter = 0; // tests let the numbers wrap soon
};

DUZ_RESULT DuzHostAdapterInit(DUZ_LIB_HANDLE in_hLib);
void DuzHostAdapterUninit(DUZ_LIB_HANDLE in_hLib);

// A new peer that nobody has announced yet, or null when the table is full or has the handle.
_DUZ_PEER_CONTEXT* DuzPeerCreate(DUZ_LIB_HANDLE in_hLib, DUZ_ADAPTER_HANDLE in_hPeer, const char* in_pszName);
void DuzPeerDestroy(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);
// The peer's send FIFO has become empty.
void DuzPeerHasSentAll(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);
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
