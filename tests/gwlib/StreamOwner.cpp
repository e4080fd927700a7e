#include "StreamOwner.h"

#include "utillib/DuzText.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <cstdarg>
#include <cstring>
#include <random>
#include <stdexcept>

namespace {

constexpr int LIMIT_MS = 20000;
constexpr std::uint32_t HOST_ADDRESS = 0x0A000001;

sockaddr_in SocketAddress(std::uint32_t in_un32Address, std::uint16_t in_un16Port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    StoreBe16(&address.sin_port, in_un16Port);
    StoreBe32(&address.sin_addr, in_un32Address);
    return address;
}

_DUZ_GW_HOST_RECORD HostRecordOf(std::uint32_t in_un32Id, std::uint16_t in_un16Port,
                                 std::uint32_t in_un32Build)
{
    _DUZ_GW_HOST_RECORD record{};
    record.un32Id = DuzGwPacketId("HLPA");
    record.un8One = 1;
    record.un32TcpPort = in_un16Port;
    record.Params.aun32HostId[0] = HOST_ADDRESS;
    record.Params.aun32HostId[1] = in_un32Id;
    record.Params.un32Version = 2;
    Snprintf(record.Params.szHostName, sizeof(record.Params.szHostName), "far%u", in_un32Id);
    Snprintf(record.Params.szApplicationName, sizeof(record.Params.szApplicationName), "test");
    Snprintf(record.Params.szIpAddress0, sizeof(record.Params.szIpAddress0), "127.0.0.1");
    record.Params.un32BuildNumber = in_un32Build;
    record.Params.un8MsgFormat = 1;
    return record;
}

} // namespace

Bytes Pattern(std::size_t in_Size, std::uint32_t in_un32Seed)
{
    // Pieces of one random sequence: made once, since sanitizers make every single byte expensive.
    static const Bytes RANDOM = [] {
        std::mt19937 random(1);
        Bytes result(0x40000);
        std::ranges::generate(result, [&] { return static_cast<std::uint8_t>(random()); });
        return result;
    }();
    Bytes result(in_Size);
    std::size_t from = in_un32Seed * 7919u % (RANDOM.size() / 2);
    for (std::size_t done = 0; done < in_Size; from = 0) {
        const std::size_t piece = std::min(in_Size - done, RANDOM.size() - from);
        std::memcpy(&result[done], &RANDOM[from], piece);
        done += piece;
    }
    return result;
}

void Append(Bytes& io_To, const Bytes& in_What)
{
    io_To.insert(io_To.end(), in_What.begin(), in_What.end());
}

Bytes Batch(const std::vector<Bytes>& in_Images)
{
    Bytes result(64, 0xEE); // what lies after the last size means nothing
    StoreBe32(result.data(), static_cast<std::uint32_t>(in_Images.size()));
    for (std::size_t i = 0; i < in_Images.size(); ++i)
        StoreBe32(&result[4 + 4 * i], static_cast<std::uint32_t>(in_Images[i].size()));
    for (const Bytes& Image : in_Images)
        Append(result, Image);
    return result;
}

Bytes HostOpening(std::uint32_t in_un32Id, std::uint32_t in_un32Build)
{
    const _DUZ_GW_HOST_RECORD record = HostRecordOf(in_un32Id, 1, in_un32Build);
    Bytes result(4 + sizeof(record));
    StoreBe32(result.data(), sizeof(record));
    std::memcpy(&result[4], &record, sizeof(record));
    return result;
}

// --- StreamOwner ------------------------------------------------------------------------------------------

StreamOwner::StreamOwner(Family in_Family, std::uint32_t in_un32Id,
                         const std::function<void(_DUZ_GW_LIB_PARAMS&)>& in_Adjust)
{
    const bool fAdapters = in_Family == Family::Adapters;
    _DUZ_GW_LIB_PARAMS Params{};
    Params.un32GwDiscoveryId = DuzGwPacketId(fAdapters ? "GWDI" : "HLDI");
    Params.un32GwReplyId = DuzGwPacketId(fAdapters ? "GWPA" : "HLPA");
    Params.un64PollHostCtxId = 0x0A00000100000064;
    Params.un8PeerHandlesBase = fAdapters ? 202 : 203;
    Params.fIsGw0 = Params.fIsGw1 = true;
    Params.fWaitConnections = !fAdapters;
    Params.fDetectAdapters = fAdapters;
    Params.HostGwParms = HostRecordOf(in_un32Id, 0, 0x02070A01).Params;
    Params.Redundancy = {.fConfigured = 0,
                         .un32PollDelayMs = 2000,
                         .un32NetworkDownDelayMs = 4500,
                         .un32AdapterDownDelayMs = 10000,
                         .fGw0Enabled = 1,
                         .fGw1Enabled = 1,
                         .un32PreferredGateway = 0};
    Params.Callbacks = {.pContext = this,
                        .pFctRxHandlerMultiple = Rx,
                        .pFctUpDownHandler = UpDown,
                        .pFctGetEthAvailability = [](void*, std::uint32_t* out_pun32) { *out_pun32 = 1; },
                        .pFctAllocMsg = Alloc,
                        .pFctFreeMsgMultiple = Free,
                        .pFctErrorLog = Error,
                        .pFctTraceLog = Trace,
                        .pFctTxReady = Ready};
    if (in_Adjust)
        in_Adjust(Params);
    EXPECT_EQ(DuzGwLibAllocate(&Params, &mhGwLib), DUZ_RESULT_OK);
    EXPECT_EQ(DuzGwLibEnable(mhGwLib), DUZ_RESULT_OK);
}

void StreamOwner::Destroy()
{
    if (!mhGwLib)
        return;
    DuzGwLibDestroy(std::exchange(mhGwLib, nullptr));
    EXPECT_TRUE(mMessages.empty()) << mMessages.size() << " messages were not freed";
    for (const auto& [hPeer, State] : States)
        EXPECT_FALSE(State.fGw0 || State.fGw1) << "the owner still believes in a path";
}

DUZ_GW_PEER_HANDLE StreamOwner::Find(std::uint16_t in_un16Port, std::uint32_t in_un32Id,
                                     const std::string& in_strAddress0, const std::string& in_strAddress1,
                                     std::uint32_t in_un32Build)
{
    const DuzGwGuard guard(mhGwLib);
    std::shared_ptr<DuzGwPeer> pPeer;
    std::uint32_t un32Source = DuzGwLibAddressOf(in_strAddress0.c_str());
    const auto make = [&](auto& Record, std::uint32_t un32Second) {
        auto& Params = Record.Params;
        Snprintf(Params.szIpAddress0, sizeof(Params.szIpAddress0), "%s", in_strAddress0.c_str());
        Snprintf(Params.szIpAddress1, sizeof(Params.szIpAddress1), "%s", in_strAddress1.c_str());
        if (pPeer)
            DuzGwLibUpdatePeer(mhGwLib, &Record, &un32Source, 0, pPeer.get());
        else
            DuzGwLibCreatePeer(mhGwLib, &Record, un32Source, 0, &pPeer);
        // It is heard on its other network too.
        if (pPeer && un32Second != 0)
            DuzGwLibUpdatePeer(mhGwLib, &Record, &un32Second, 0, pPeer.get());
    };
    const std::uint32_t un32Second = DuzGwLibAddressOf(in_strAddress1.c_str());
    if (mhGwLib->Params.fDetectAdapters) {
        _DUZ_GW_ADAPTER_RECORD record{};
        record.un32Id = DuzGwPacketId("GWPA");
        record.un32TcpPort = in_un16Port;
        record.Params.un32FormatVersion = 3;
        record.Params.un32BuildNumber = in_un32Build;
        Snprintf(record.Params.szSerialNumber, sizeof(record.Params.szSerialNumber), "AB%06u", in_un32Id);
        pPeer = DuzGwLibFindAdapterPeerBySerialNumber(mhGwLib, record.Params.szSerialNumber);
        make(record, un32Second);
    } else {
        _DUZ_GW_HOST_RECORD record = HostRecordOf(in_un32Id, in_un16Port, in_un32Build);
        pPeer = DuzGwLibFindHostPeerById(mhGwLib, record.Params.HostId());
        make(record, un32Second);
    }
    return pPeer ? pPeer->hPeer : 0;
}

DUZ_RESULT StreamOwner::Send(DUZ_GW_PEER_HANDLE in_hPeer, const std::vector<Bytes>& in_Messages,
                             std::uint32_t in_un32FirstNumber)
{
    std::vector<_DUZ_GW_TX_ENTRY> Entries;
    for (const Bytes& Message : in_Messages) {
        void* const pMsg = Alloc(this, static_cast<std::uint32_t>(Message.size()));
        std::memcpy(pMsg, Message.data(), Message.size());
        const std::uint32_t un32Number =
            in_un32FirstNumber == 0 ? 0 : in_un32FirstNumber + static_cast<std::uint32_t>(Entries.size());
        Entries.push_back({pMsg, static_cast<std::uint32_t>(Message.size()), un32Number, 1});
    }
    const DUZ_RESULT result =
        DuzGwLibSendMsgs(mhGwLib, in_hPeer, static_cast<std::uint32_t>(Entries.size()), Entries.data(), true);
    if (result == DUZ_RESULT_OK)
        return result;
    // Only whole calls are refused here: the tests ask for room first.
    for (_DUZ_GW_TX_ENTRY& Entry : Entries)
        Free(this, 1, &Entry.pMsg);
    return result;
}

bool StreamOwner::Wait(const std::function<bool()>& in_Condition)
{
    std::unique_lock lock(mMutex);
    return mChanged.wait_for(lock, std::chrono::milliseconds(LIMIT_MS), in_Condition);
}

bool StreamOwner::WaitUp(DUZ_GW_PEER_HANDLE in_hPeer, bool in_fGw0, bool in_fGw1)
{
    return Wait([&] { return States[in_hPeer].fGw0 == in_fGw0 && States[in_hPeer].fGw1 == in_fGw1; });
}

StreamOwner::PathState StreamOwner::StateOf(DUZ_GW_PEER_HANDLE in_hPeer)
{
    const std::lock_guard lock(mMutex);
    return States[in_hPeer];
}

DUZ_GW_PEER_HANDLE StreamOwner::FirstPeer()
{
    const std::lock_guard lock(mMutex);
    return States.empty() ? 0 : States.begin()->first;
}

bool StreamOwner::HasError(const std::string& in_strPart)
{
    return Wait([&] { return mstrErrors.find(in_strPart) != std::string::npos; });
}

void StreamOwner::Rx(void* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer, bool, std::uint32_t in_un32Count,
                     void** in_apMsg, const std::uint32_t* in_aun32Size, DUZ_GW_CLOSE_FLAG* out_pfClose)
{
    StreamOwner& Owner = Self(in_pContext);
    if (Owner.OnBatch)
        Owner.OnBatch(in_hPeer, out_pfClose);
    Owner.Note([&] {
        Owner.BatchSizes.push_back(in_un32Count);
        for (std::uint32_t i = 0; i < in_un32Count; ++i) {
            auto Message = Owner.mMessages.extract(in_apMsg[i]);
            ASSERT_TRUE(Message);
            ASSERT_EQ(Message.mapped().size(), in_aun32Size[i]);
            Owner.Received.push_back(std::move(Message.mapped()));
        }
    });
}

void StreamOwner::UpDown(void* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer, const void*, bool in_fGw0Up,
                         bool in_fGw1Up, std::uint32_t in_un32Cause)
{
    StreamOwner& Owner = Self(in_pContext);
    Owner.Note([&] {
        PathState& State = Owner.States[in_hPeer];
        EXPECT_TRUE(State.fGw0 != in_fGw0Up || State.fGw1 != in_fGw1Up) << "no news";
        State = {in_fGw0Up, in_fGw1Up, in_un32Cause, State.nReports + 1};
    });
}

void* StreamOwner::Alloc(void* in_pContext, std::uint32_t in_un32Size)
{
    StreamOwner& Owner = Self(in_pContext);
    Bytes Message(in_un32Size);
    void* const pMsg = Message.data();
    Owner.Note([&] {
        Owner.LargestAllocation = std::max<std::size_t>(Owner.LargestAllocation, in_un32Size);
        Owner.mMessages.emplace(pMsg, std::move(Message));
    });
    return pMsg;
}

void StreamOwner::Free(void* in_pContext, std::uint32_t in_un32Count, void** io_apMsg)
{
    StreamOwner& Owner = Self(in_pContext);
    Owner.Note([&] {
        for (std::uint32_t i = 0; i < in_un32Count; ++i)
            EXPECT_EQ(Owner.mMessages.erase(io_apMsg[i]), 1u) << "freed twice";
    });
}

void StreamOwner::Error(void* in_pContext, const char* in_pszFormat, ...)
{
    char szText[2048];
    va_list args;
    va_start(args, in_pszFormat);
    Vsnprintf(szText, sizeof(szText), in_pszFormat, args);
    va_end(args);
    Self(in_pContext).Note([&] { Self(in_pContext).mstrErrors += szText; });
}

void StreamOwner::Ready(void* in_pContext, DUZ_GW_PEER_HANDLE)
{
    Self(in_pContext).Note([&] { ++Self(in_pContext).nReady; });
}

// --- The far end ------------------------------------------------------------------------------------------

FarEnd FarEnd::Connect(std::uint16_t in_un16Port)
{
    DuzGwFd socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    const sockaddr_in address = SocketAddress(DUZ_GW_LOOPBACK, in_un16Port);
    if (connect(socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0)
        throw std::runtime_error("connect failed");
    return FarEnd(std::move(socket));
}

void FarEnd::Send(const Bytes& in_What)
{
    std::size_t done = 0;
    while (done < in_What.size()) {
        const ssize_t nSent = send(Fd(), &in_What[done], in_What.size() - done, MSG_NOSIGNAL);
        if (nSent <= 0)
            return; // the other side may well close on what it got
        done += static_cast<std::size_t>(nSent);
    }
}

Bytes FarEnd::Receive(std::size_t in_Size)
{
    Bytes result(in_Size);
    std::size_t done = 0;
    while (done < in_Size) {
        if (IsQuiet(LIMIT_MS))
            throw std::runtime_error("nothing came");
        const ssize_t nRead = recv(Fd(), &result[done], in_Size - done, 0);
        if (nRead <= 0)
            throw std::runtime_error("closed");
        done += static_cast<std::size_t>(nRead);
    }
    return result;
}

bool FarEnd::IsQuiet(int in_nMs)
{
    pollfd awaited{.fd = Fd(), .events = POLLIN, .revents = 0};
    return poll(&awaited, 1, in_nMs) == 0;
}

bool FarEnd::IsClosed()
{
    Bytes dropped(65536);
    while (!IsQuiet(LIMIT_MS)) {
        if (recv(Fd(), dropped.data(), dropped.size(), 0) <= 0)
            return true;
    }
    return false;
}

std::vector<Bytes> FarEnd::ReceiveBatch()
{
    for (;;) {
        const Bytes Header = Receive(64);
        const std::uint32_t un32Count = LoadBe32(Header.data());
        if (un32Count == DUZ_GW_COUNT_POLL) {
            Send(Bytes(64, 0xFF));
            continue;
        }
        if (un32Count == DUZ_GW_COUNT_POLL_REPLY)
            continue;
        std::vector<Bytes> Images;
        for (std::uint32_t i = 0; i < un32Count; ++i)
            Images.push_back(Receive(LoadBe32(&Header[4 + 4 * i])));
        return Images;
    }
}

Listener::Listener(const std::string& in_strAddress, std::uint16_t in_un16Port)
    : mSocket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
{
    sockaddr_in address = SocketAddress(DuzGwLibAddressOf(in_strAddress.c_str()), in_un16Port);
    socklen_t size = sizeof(address);
    if (bind(mSocket.Get(), reinterpret_cast<const sockaddr*>(&address), size) != 0 ||
        listen(mSocket.Get(), 5) != 0)
        throw std::runtime_error("bind failed");
    getsockname(mSocket.Get(), reinterpret_cast<sockaddr*>(&address), &size);
    mun16Port = LoadBe16(&address.sin_port);
}

FarEnd Listener::Accept()
{
    pollfd awaited{.fd = mSocket.Get(), .events = POLLIN, .revents = 0};
    if (poll(&awaited, 1, LIMIT_MS) != 1)
        throw std::runtime_error("nobody connected");
    return FarEnd(DuzGwFd(accept4(mSocket.Get(), nullptr, nullptr, SOCK_CLOEXEC)));
}
