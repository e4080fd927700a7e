// The gateway library connects a process to its peers over one or two IPv4 networks, gw0 and gw1: it finds
// them with datagrams, keeps a TCP connection to each on each network, and carries batches of messages. It
// knows nothing of what a message holds; its owner gives and takes the buffers.
//
// IPv4 addresses are numbers in host order throughout; 0 is none.
#pragma once

#include "gwlib/DuzGwRecords.h"
#include "utillib/DuzResult.h"

#include <cstdint>

struct DuzGwLibContext;
using DUZ_GW_LIB_HANDLE = DuzGwLibContext*;
using DUZ_GW_PEER_HANDLE = std::uint32_t;

constexpr std::uint32_t DUZ_GW_MAX_PORTS = 17;
constexpr std::uint32_t DUZ_GW_MAX_PEERS = 64;
constexpr std::uint32_t DUZ_GW_MAX_INTERFACES = 16;
constexpr std::uint32_t DUZ_GW_MAX_MSG_SIZE = 0x3FFFFF;

// What happened to a path. The numbers travel in the life-cycle events.
enum _DUZ_GW_DOWN_CAUSE : std::uint32_t {
    DUZ_GW_CAUSE_UNKNOWN = 0,
    DUZ_GW_CAUSE_PROTOCOL_ERROR = 1,
    DUZ_GW_CAUSE_DISABLED = 2,
    DUZ_GW_CAUSE_CLOSED = 3,
    DUZ_GW_CAUSE_RX_ERROR = 4,
    DUZ_GW_CAUSE_TX_ERROR = 5,
    DUZ_GW_CAUSE_TX_TIMEOUT = 6,
    DUZ_GW_CAUSE_POLL_TIMEOUT = 7,
    DUZ_GW_CAUSE_RECONNECTED = 8,
    DUZ_GW_CAUSE_TCP_POLL_TIMEOUT = 9,
    DUZ_GW_CAUSE_NOT_ESTABLISHED = 10,
    DUZ_GW_CAUSE_CLOSING = 11,
};

struct _DUZ_GW_REDUNDANCY {
    std::uint32_t fConfigured;
    std::uint32_t un32PollDelayMs; // 0: no polls
    std::uint32_t un32NetworkDownDelayMs;
    std::uint32_t un32AdapterDownDelayMs;
    std::uint32_t fGw0Enabled;
    std::uint32_t fGw1Enabled;
    std::uint32_t un32PreferredGateway;

    bool operator==(const _DUZ_GW_REDUNDANCY&) const = default;
};

struct _DUZ_GW_EXTRA_ADDR {
    char szFirst[64];  // an address on gw0, or a host name
    char szSecond[64]; // an address on gw1, or an application name; may be empty
    std::uint32_t un32Gw0Address;
    std::uint32_t un32Gw1Address;
    std::uint16_t un16Port; // 0: disabled
    std::uint16_t un16Reserved;
};

// Set by the receive callback to close the connection that the messages came from.
using DUZ_GW_CLOSE_FLAG = std::uint32_t;

// The library holds none of its locks while it calls these, so they may call it back.
struct _DUZ_GW_CALLBACKS {
    void* pContext;
    // The owner has the messages from here. in_aun32Size: the bytes that really came of each.
    void (*pFctRxHandlerMultiple)(void* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer, bool in_fGw0,
                                  std::uint32_t in_un32Count, void** in_apMsg,
                                  const std::uint32_t* in_aun32Size, DUZ_GW_CLOSE_FLAG* out_pfClose);
    // in_pRecord: the peer's info record, an adapter's or a host's as its first word tells.
    void (*pFctUpDownHandler)(void* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer, const void* in_pRecord,
                              bool in_fGw0Up, bool in_fGw1Up, std::uint32_t in_un32Cause);
    void (*pFctGetEthAvailability)(void* in_pContext, std::uint32_t* out_pun32Availability);
    void* (*pFctAllocMsg)(void* in_pContext, std::uint32_t in_un32Size);
    void (*pFctFreeMsgMultiple)(void* in_pContext, std::uint32_t in_un32Count, void** io_apMsg);
    void (*pFctErrorLog)(void* in_pContext, const char* in_pszFormat, ...)
        __attribute__((format(printf, 2, 3)));
    // May be null. Levels run from 1, the most detailed, to 9.
    void (*pFctTraceLog)(void* in_pContext, std::uint32_t in_un32Level, const char* in_pszFormat, ...)
        __attribute__((format(printf, 3, 4)));
    // May be null. The peer's queue was full and has room again. Comes from the receive thread.
    void (*pFctTxReady)(void* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer);
};

struct _DUZ_GW_LIB_PARAMS {
    std::uint16_t aun16UdpPorts[DUZ_GW_MAX_PORTS]; // the first is the library's port; 0 = unused
    std::uint32_t un32NbExtraGwAddr;
    const _DUZ_GW_EXTRA_ADDR* paExtraGwAddr; // copied
    bool fDisableAutoDiscovery;
    std::uint32_t un32GwDiscoveryId;
    std::uint32_t un32GwDiscoverySpecificId;
    std::uint32_t un32GwPollId;
    std::uint32_t un32GwReplyId;
    std::uint64_t un64PollHostCtxId;
    bool fUseSeparatePollSocket;
    bool fUseTCPNagle;
    std::uint8_t un8PeerHandlesBase;
    bool fRxThreadHighPriority;
    bool fIsGw0;
    bool fIsGw1;
    bool fLocalLoopbackOnly;
    bool fWaitConnections;
    bool fDetectAdapters;
    std::uint32_t un32HostType;
    bool fNoLocalIpAddress;
    _DUZ_GW_ADAPTER_PARAMS AdapterGwParams;
    _DUZ_GW_HOST_PARAMS HostGwParms;
    bool fNegateAllowedSubnets;
    std::uint32_t un32NbAllowedSubnets;
    const std::uint32_t* pun32AllowedSubnetAddrs; // copied
    _DUZ_GW_REDUNDANCY Redundancy;
    _DUZ_GW_CALLBACKS Callbacks;
};

// A message to send: the caller keeps it until it is told that it was delivered, or the library frees it.
struct _DUZ_GW_TX_ENTRY {
    void* pMsg;
    std::uint32_t un32Size;
    std::uint32_t un32Sequence; // the owner's number, 0 for none
    std::uint8_t fFreeAfterSend;
};

DUZ_RESULT DuzGwLibAllocate(const _DUZ_GW_LIB_PARAMS* in_pParams, DUZ_GW_LIB_HANDLE* out_phGwLib);
DUZ_RESULT DuzGwLibEnable(DUZ_GW_LIB_HANDLE in_hGwLib);
DUZ_RESULT DuzGwLibDisable(DUZ_GW_LIB_HANDLE in_hGwLib);
DUZ_RESULT DuzGwLibDestroy(DUZ_GW_LIB_HANDLE in_hGwLib);
DUZ_RESULT DuzGwLibPoll(DUZ_GW_LIB_HANDLE in_hGwLib);
DUZ_RESULT DuzGwLibForceDiscover(DUZ_GW_LIB_HANDLE in_hGwLib);

// How many messages the peer's queue takes now; *out_pun32Delivered: the newest number that can't be lost in
// a socket any more, 0 for none.
std::uint32_t DuzGwLibCanSendMsg(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                                 std::uint32_t* out_pun32Delivered);
// DUZ_RESULT_OUT_OF_RESOURCE: the queue was full from some entry on; the caller keeps that one and the rest.
DUZ_RESULT DuzGwLibSendMsgs(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                            std::uint32_t in_un32Count, const _DUZ_GW_TX_ENTRY* in_aEntries,
                            bool in_fWriteNow);

DUZ_RESULT DuzGwLibSetParam(DUZ_GW_LIB_HANDLE in_hGwLib, const _DUZ_GW_LIB_PARAMS* in_pParams);
DUZ_RESULT DuzGwLibSetRedundancyParams(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                                       const _DUZ_GW_REDUNDANCY* in_pRedundancy);
DUZ_RESULT DuzGwLibGetRedundancyParams(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                                       _DUZ_GW_REDUNDANCY* out_pRedundancy);
DUZ_RESULT DuzGwLibForceDisconnect(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer, bool in_fGw0,
                                   bool in_fGw1);
// Stops or resumes reading from one peer; its polls go on, its time-outs are suspended. For an owner whose
// queues for this peer are full.
DUZ_RESULT DuzGwLibPausePeer(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer, bool in_fPause);

// --- This host's interfaces, for the whole process ---------------------------------------------------
DUZ_RESULT DUZGetIpInterfacesInit();
DUZ_RESULT DUZGetIpInterfacesRefresh();
void DUZGetIpInterfacesUninit();
// In: the room in the arrays; out: how many were copied. With null addresses: how many there are.
DUZ_RESULT DUZGetIpInterfaces(std::uint32_t* io_pun32Count, std::uint32_t* out_aun32Addresses,
                              std::uint32_t* out_aun32Broadcasts, std::uint32_t* out_aun32Netmasks);
