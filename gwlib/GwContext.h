// An instance of the library, and the functions by which its parts meet. Internal functions run under the
// instance lock, except where it says otherwise.
//
// Four threads: "gwlib_discover" sends and receives datagrams and makes peers of them; "gwlib_connect" and
// "gwlib_accept" make connections; "gwlib_rx_read" reads and writes all that are made, tells the owner which
// paths are up, and is the only one that closes them.
#pragma once

#include "GwFd.h"
#include "GwLock.h"
#include "GwPeer.h"
#include "gwlib/DuzGwLib.h"

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

constexpr std::uint32_t DUZ_GW_LOOPBACK = 0x7F000001;

struct DuzGwSubnet {
    std::uint32_t un32Subnet; // 0: no interface of this host is on it
    std::uint32_t un32Netmask;
};

struct DuzGwInterfaces {
    std::uint32_t un32Count = 0;
    std::array<std::uint32_t, DUZ_GW_MAX_INTERFACES> aun32Addresses{};
    std::array<std::uint32_t, DUZ_GW_MAX_INTERFACES> aun32Broadcasts{};
    std::array<std::uint32_t, DUZ_GW_MAX_INTERFACES> aun32Netmasks{};
};

enum class DuzGwThreadId : std::uint8_t { Discover, Accept, Rx, Connect };

struct DuzGwThread {
    DuzGwLibContext* pContext = nullptr;
    const char* pszName = nullptr;
    DUZ_THREAD_ENTRY pFctEntry = nullptr;
    DUZ_THREAD hThread = nullptr; // null when it doesn't run
    DUZ_EVENT hRunning = nullptr;
    DuzGwWake Wake; // readable when the thread should look at its work again, or stop
    std::atomic<bool> fStop = false;
    // For a thread that keeps them: fWanted (under the lock) asks it to look again, and while it is awake it
    // does so before it waits.
    bool fWanted = false;
    std::atomic<bool> fAwake = false;
};

struct DuzGwLibContext {
    _DUZ_GW_LIB_PARAMS Params{}; // but for its lists, which are in the vectors below
    std::vector<_DUZ_GW_EXTRA_ADDR> ExtraAddresses;
    std::vector<DuzGwSubnet> AllowedSubnets;
    bool fDisabled = false;
    bool fDestroying = false;
    std::array<std::uint32_t, 2> aun32LocalAddresses{}; // on gw0 and gw1, 0 = none
    DuzGwInterfaces Interfaces;                         // a copy, refreshed by DuzGwLibRefreshInterfaces

    DuzGwLock Lock;

    std::array<DuzGwFd, DUZ_GW_MAX_PORTS> UdpSockets; // one a port, closed for an unused one
    std::array<DuzGwFd, 2> PollSockets;
    DuzGwFd AcceptSocket;
    _DUZ_GW_ADAPTER_RECORD OwnAdapterRecord{}; // one of these, when the instance accepts connections
    _DUZ_GW_HOST_RECORD OwnHostRecord{};

    // Newest first. A thread that gives the lock back keeps a peer alive with a reference of its own.
    std::vector<std::shared_ptr<DuzGwPeer>> Peers;
    std::uint16_t un16NextHostPeer = 0; // for the handles of host applications

    // When to look for peers; times in ms, 0 = not running.
    bool fRediscover = false;           // extra addresses
    bool fRediscoverInterfaces = false; // the networks too
    std::uint64_t un64RediscoverMs = 0;
    std::uint64_t un64RediscoverInterfacesMs = 0;

    std::array<DuzGwThread, 4> Threads; // by DuzGwThreadId
    bool fNewConnections = false;       // the Rx thread finds some that it doesn't serve yet
    bool fRxWatchesStreams = false;     // the Rx thread wakes soon to see what senders hold back
    DUZ_EVENT hPathClosed = nullptr;    // set whenever a path is done with

    bool UsesPath(std::size_t in_Path) const { return in_Path == 0 ? Params.fIsGw0 : Params.fIsGw1; }
};

// --- Threads and wakes ------------------------------------------------------------------------------------
// The thread finds its wake readable once the caller has given the lock back.
void DuzGwLibWakeThread(DuzGwLibContext* in_pContext, DuzGwThreadId in_Thread);
inline void DuzGwLibWakeRxThread(DuzGwLibContext* in_pContext)
{
    DuzGwLibWakeThread(in_pContext, DuzGwThreadId::Rx);
}
inline void DuzGwLibWakeConnectThread(DuzGwLibContext* in_pContext)
{
    DuzGwLibWakeThread(in_pContext, DuzGwThreadId::Connect);
}

// Thread bodies: take a DuzGwThread and return when its fStop is set.
std::uint32_t DuzGwLibDiscoverThread(void* in_pThread);
std::uint32_t DuzGwLibAcceptThread(void* in_pThread);
std::uint32_t DuzGwLibRxSingleThreadRead(void* in_pThread);
std::uint32_t DuzGwLibConnectThread(void* in_pThread);

// --- Sockets and addresses --------------------------------------------------------------------------------
// Opens the poll sockets that are closed and whose network has a local address; both rediscovery flags are
// set when one opens.
DUZ_RESULT DuzGwLibOpenPollSockets(DuzGwLibContext* in_pContext);
// The local addresses, from their texts.
void DuzGwLibResolveLocalAddresses(DuzGwLibContext* in_pContext);
// Copies the parameters' extra entries and finds their addresses.
void DuzGwLibSetExtraAddresses(DuzGwLibContext* in_pContext, const _DUZ_GW_LIB_PARAMS& in_Params);
void DuzGwLibResolveAllowedSubnets(DuzGwLibContext* in_pContext, std::span<const std::uint32_t> in_Addresses);
// szIpAddress0 or szIpAddress1 of the parameters that the instance's family uses.
template <typename Params> auto& DuzGwLibLocalAddressText(Params& io_Params, std::size_t in_Path)
{
    if (io_Params.fDetectAdapters)
        return in_Path == 0 ? io_Params.AdapterGwParams.szIpAddress0 : io_Params.AdapterGwParams.szIpAddress1;
    return in_Path == 0 ? io_Params.HostGwParms.szIpAddress0 : io_Params.HostGwParms.szIpAddress1;
}
// 0 for an empty text and for what is no address in dotted decimal.
std::uint32_t DuzGwLibAddressOf(const char* in_pszText);
void DuzGwLibAddressText(std::uint32_t in_un32Address, char (&out_szText)[64]);
void DuzGwLibRefreshInterfaces(DuzGwLibContext* in_pContext);
bool DuzGwLibIsOwnAddress(const DuzGwLibContext* in_pContext, std::uint32_t in_un32Address);
// A peer that runs on this host is reached over gw0 and the loopback address alone. Returns whether it does.
bool DuzGwLibUseLoopbackIfLocal(DuzGwLibContext* in_pContext, DuzGwPeer* io_pPeer);
// The record that this instance opens connections with and sends to those who ask.
std::span<const std::uint8_t> DuzGwLibOwnRecord(const DuzGwLibContext* in_pContext);

// --- Connections ------------------------------------------------------------------------------------------
// Asks the Rx thread to close what is open on the path; the owner is told the cause, unless the path has an
// earlier one. May give the lock back for a last write; the peer stays. False when nothing is open.
bool DuzGwLibClosePath(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer, std::size_t in_Path,
                       std::uint32_t in_un32Cause);
// Closes both paths and waits, without the lock, until no thread works for the peer any more and the owner
// knows that it is gone. Its messages are free then.
void DuzGwLibDisconnectPeer(DuzGwLibContext* in_pContext, const std::shared_ptr<DuzGwPeer>& in_pPeer);
// For how long a poll over TCP has waited for any sign of life; 0 while none waits, and while the owner has
// paused the peer.
std::uint64_t DuzGwLibTcpSilenceMs(const DuzGwPeer& in_Peer, std::size_t in_Path, std::uint64_t in_un64NowMs);
// After a change of the redundancy parameters: both paths poll at once, and which one carries the messages
// is chosen anew.
void DuzGwLibRestartRedundancy(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer);

// --- Peers ------------------------------------------------------------------------------------------------
// Null for an unknown handle and for a peer that is being destroyed.
DuzGwPeer* DuzGwLibFindPeer(DuzGwLibContext* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer);
std::shared_ptr<DuzGwPeer> DuzGwLibFindHostPeerById(DuzGwLibContext* in_pContext,
                                                    std::uint64_t in_un64HostId);
std::shared_ptr<DuzGwPeer> DuzGwLibFindAdapterPeerBySerialNumber(DuzGwLibContext* in_pContext,
                                                                 const char* in_pszSerialNumber);
std::shared_ptr<DuzGwPeer> DuzGwLibFindPeerByIp(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address,
                                                bool* out_pfGw0 = nullptr);
DUZ_RESULT DuzGwLibBuildPeerHandle(const char* in_pszName, std::uint32_t in_un32Number,
                                   std::uint8_t in_un8Base, DUZ_GW_PEER_HANDLE* out_phPeer);

// in_pRecord: a whole _DUZ_GW_ADAPTER_RECORD or _DUZ_GW_HOST_RECORD, as the instance's family has it, zeroed
// where nothing was received. A source port of 0: the record opened a TCP connection.
DUZ_RESULT DuzGwLibCreatePeer(DuzGwLibContext* in_pContext, const void* in_pRecord,
                              std::uint32_t in_un32SourceAddress, std::uint16_t in_un16SourcePort,
                              std::shared_ptr<DuzGwPeer>* out_ppPeer);
// The source address becomes 127.0.0.1 for a peer on this host.
DUZ_RESULT DuzGwLibUpdatePeer(DuzGwLibContext* in_pContext, const void* in_pRecord,
                              std::uint32_t* io_pun32SourceAddress, std::uint16_t in_un16SourcePort,
                              DuzGwPeer* in_pPeer);
// Gives the lock back while it waits.
DUZ_RESULT DuzGwLibDestroyPeer(DuzGwLibContext* in_pContext, const std::shared_ptr<DuzGwPeer>& in_pPeer);

// --- Discovery --------------------------------------------------------------------------------------------
// Whether to listen to this address at all, and on which network it is. Holds for datagrams and connections.
bool DuzGwLibAcceptSource(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address, bool* out_pfGw0);
DUZ_RESULT DuzGwLibAdvertise(DuzGwLibContext* in_pContext, bool in_fAnnounce, std::uint32_t in_un32Address,
                             std::uint16_t in_un16Port, bool in_fGw0);
DUZ_RESULT DuzGwLibForceDiscoverInternal(DuzGwLibContext* in_pContext, bool in_fForced,
                                         bool in_fProbeInterfaces);
