// What an instance knows of a peer, and of the path to it on each of the two networks. Guarded by the
// instance lock, except where it says otherwise.
#pragma once

#include "GwFd.h"
#include "GwTxQueue.h"
#include "gwlib/DuzGwLib.h"

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

// Who makes the connections of a peer. Changes only while DuzGwPeer::IsIdle().
enum class DuzGwCnxMode : std::uint8_t {
    Undecided = 0, // as Out
    In = 1,        // the peer connects, this node never does
    Out = 2,       // this node connects, and refuses the peer's connections
    Separate = 3,  // old peers: each side connects for its own sending
};

struct DuzGwPath {
    // --- where the peer is ---
    char* pszAddress = nullptr; // the text in the peer's record
    std::uint32_t un32Address = 0;
    std::uint16_t un16UdpPort = 0; // where its last datagram came from, 0 = not known

    // --- the connection: made by the connect and accept threads, then used and closed by the Rx thread ---
    bool fConnecting = false; // an attempt of this node is on its way
    // One socket with two references, unless the mode is Separate.
    std::shared_ptr<const DuzGwFd> pTxSocket;
    std::shared_ptr<const DuzGwFd> pRxSocket;
    bool fServed = false;     // the Rx thread has the connection, or has not finished closing it
    bool fReportedUp = false; // what the owner was told last
    bool fClose = false;      // asks the Rx thread to close; see DuzGwLibClosePath
    std::uint32_t un32DownCause = DUZ_GW_CAUSE_UNKNOWN;

    // --- times in ms of DuzGetClock64(), 0 = never ---
    std::uint64_t un64LastHeardMs = 0; // an info record came this way, or a connection was made
    std::uint64_t un64UdpPollMs = 0;   // a poll datagram was sent
    std::uint64_t un64DownSinceMs = 0;
    std::uint64_t un64TxClosedMs = 0;
    std::uint64_t un64RxAcceptedMs = 0; // 0 again when that connection is closed
    // Written by the Rx thread without the lock.
    std::atomic<std::uint64_t> un64PollBaseMs = 0;  // the next poll over TCP is due one interval later
    std::atomic<std::uint64_t> un64PollSinceMs = 0; // the oldest poll without an answer
    std::atomic<std::uint64_t> un64SignOfLifeMs = 0;

    DuzGwTxStream Tx;

    bool IsTxOpen() const { return pTxSocket != nullptr; }
    bool IsRxOpen() const { return pRxSocket != nullptr; }
    bool IsOpen() const { return IsTxOpen() || IsRxOpen(); }
    bool IsUp() const { return IsTxOpen() && IsRxOpen(); }
};

struct DuzGwPeer {
    DUZ_GW_PEER_HANDLE hPeer = 0;
    _DUZ_GW_ADAPTER_RECORD AdapterRecord{}; // as last received, in an instance that detects adapters
    _DUZ_GW_HOST_RECORD HostRecord{};       // likewise, in the others
    std::string strName;                    // for people: a serial number, or host.application

    bool fReported = false; // the owner has heard of this peer
    bool fDestroying = false;
    std::uint64_t un64CreatedMs = 0;     // 0 once a connection of this node succeeded
    std::uint64_t un64LastConnectMs = 0; // 0: the connect thread may try at once

    std::uint16_t un16TcpPort = 0;
    std::uint16_t un16ReceiveWindow = 0xFFFF;
    std::uint8_t un8Capability0 = 1;
    std::uint8_t un8Capability1 = 1;
    _DUZ_GW_REDUNDANCY Redundancy{};
    bool fPollNow = false; // a poll datagram is due, whatever the time
    bool fUdpPolled = false;
    bool fTcpPolled = false;
    bool fAddressFromSource = false; // its record had none
    DuzGwCnxMode CnxMode = DuzGwCnxMode::Undecided;

    std::array<DuzGwPath, 2> Paths; // gw0, gw1
    DuzGwTxQueue TxQueue;
    std::atomic<bool> fPaused = false; // written under the lock

    std::uint32_t un32Build = 0; // the peer's software, from its record
    bool IsPathEnabled(std::size_t in_Path) const
    {
        return (in_Path == 0 ? Redundancy.fGw0Enabled : Redundancy.fGw1Enabled) != 0;
    }
    // Nothing is connected or about to be, and the owner believes that too.
    bool IsIdle() const;
};
