// A gateway without networks: the test says what comes from peers and sees what is sent to them. A test
// program that uses it has no other one.
#pragma once

#include "OpenLibrary.h"
#include "gwlib/DuzGwLib.h"
#include "hostlib/DuzMsgHeader.h"

#include <cstring>
#include <functional>
#include <map>
#include <utility>
#include <vector>

// A message as it travels.
class WireMsg {
  public:
    WireMsg() : mImage(sizeof(_DUZ_MSG_HEADER) + 16)
    {
        Header().un32Format = Header().un32DebugTag = 1u;
        Header().MsgType = std::uint32_t{DUZ_MSG_TYPE_OPERATION};
        FixLengths();
    }
    explicit WireMsg(std::vector<std::uint8_t> image) : mImage(std::move(image)) {}

    // Changes lengths last: they follow the image's size.
    WireMsg& With(const std::function<void(_DUZ_MSG_HEADER&)>& change)
    {
        change(Header());
        return *this;
    }
    WireMsg& Resize(std::size_t size)
    {
        mImage.resize(size);
        FixLengths();
        return *this;
    }
    WireMsg& Number(std::uint32_t un32Number, std::uint16_t un16ConnectionCount = 7)
    {
        Header().un32TxSequence = un32Number;
        Header().un16ConnectionCount = un16ConnectionCount;
        return *this;
    }
    WireMsg& Word(std::size_t offset, std::uint32_t un32Value)
    {
        StoreBe32(&mImage.at(offset), un32Value);
        return *this;
    }

    _DUZ_MSG_HEADER& Header() { return *reinterpret_cast<_DUZ_MSG_HEADER*>(mImage.data()); }
    const _DUZ_MSG_HEADER& Header() const { return *reinterpret_cast<const _DUZ_MSG_HEADER*>(mImage.data()); }
    std::uint32_t Word(std::size_t offset) const { return LoadBe32(&mImage.at(offset)); }
    std::vector<std::uint8_t>& Image() { return mImage; }
    const std::vector<std::uint8_t>& Image() const { return mImage; }

  private:
    void FixLengths()
    {
        Header().un32Length = static_cast<std::uint32_t>(mImage.size());
        Header().un32PayloadStart = DUZ_MSG_HEADER_SIZE;
        Header().un32PayloadLength = Header().un32PayloadMaxLength =
            static_cast<std::uint32_t>(mImage.size()) - DUZ_MSG_HEADER_SIZE;
    }
    std::vector<std::uint8_t> mImage;
};

class FakeGateway {
  public:
    FakeGateway();
    ~FakeGateway();
    FakeGateway(const FakeGateway&) = delete;
    FakeGateway& operator=(const FakeGateway&) = delete;

    // --- what happens on the networks; the callbacks run at once ---
    void Report(DUZ_GW_PEER_HANDLE hPeer, const _DUZ_GW_HOST_RECORD& record, bool fGw0Up, bool fGw1Up,
                std::uint32_t un32Cause = 0);
    void Report(DUZ_GW_PEER_HANDLE hPeer, const _DUZ_GW_ADAPTER_RECORD& record, bool fGw0Up, bool fGw1Up,
                std::uint32_t un32Cause = 0);
    void Receive(DUZ_GW_PEER_HANDLE hPeer, bool fGw0, const std::vector<WireMsg>& messages);
    void TellRoom(DUZ_GW_PEER_HANDLE hPeer);

    // --- what the library did ---
    // Takes out what was sent to the peer since the last call.
    std::vector<WireMsg> TakeSent(DUZ_GW_PEER_HANDLE hPeer);

    // Reads or changes what the library sees of a peer.
    struct Peer;
    void Change(DUZ_GW_PEER_HANDLE hPeer, const std::function<void(Peer&)>& change);
    Peer Get(DUZ_GW_PEER_HANDLE hPeer);

    struct Peer {
        std::vector<WireMsg> Sent;
        std::uint32_t un32Room = 255;
        std::uint32_t un32Delivered = 0;
        bool fPaused = false;
        std::uint32_t un32NbDisconnects = 0;
        _DUZ_GW_REDUNDANCY Redundancy{};
    };
    std::map<DUZ_GW_PEER_HANDLE, Peer> Peers; // under the library's main lock
    // By kind: adapters, hosts. Null while there is none.
    const _DUZ_GW_LIB_PARAMS* apParams[2] = {};
    bool afEnabled[2] = {};
    bool fRefuseHosts = false; // to make their instance
};

_DUZ_GW_ADAPTER_RECORD AdapterRecord(const char* pszSerial, std::uint32_t un32Build = DUZ_BUILD_NUMBER);
_DUZ_GW_HOST_RECORD HostRecord(const char* pszHost, const char* pszApplication, std::uint64_t un64HostId,
                               std::uint32_t un32Build = DUZ_BUILD_NUMBER);
