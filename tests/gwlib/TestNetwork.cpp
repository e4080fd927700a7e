#include "TestNetwork.h"

#include "GwSockets.h"
#include "utillib/DuzText.h"

#include <net/if.h>
#include <poll.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstring>

namespace {

std::string g_strObstacle; // why there are no networks

void Check(int in_nResult, const char* in_pszStep)
{
    if (in_nResult != 0 && g_strObstacle.empty())
        g_strObstacle = std::string(in_pszStep) + ": " + std::strerror(errno);
}

void Configure(int in_nSocket, const char* in_pszName, std::uint32_t in_un32Address)
{
    ifreq request{};
    Snprintf(request.ifr_name, sizeof(request.ifr_name), "%s", in_pszName);
    const auto set = [&](unsigned long un64Request, std::uint32_t un32Address) {
        const sockaddr_in address = DuzGwLibSocketAddress(un32Address, 0);
        std::memcpy(&request.ifr_addr, &address, sizeof(address));
        Check(ioctl(in_nSocket, un64Request, &request), in_pszName);
    };
    set(SIOCSIFADDR, in_un32Address);
    set(SIOCSIFNETMASK, 0xFFFFFF00);
}

constexpr char MARK[] = "mark";

} // namespace

void TestNetwork::SetUpTestSuite()
{
    static bool sfReady = false;
    if (!std::exchange(sfReady, true)) {
        Check(unshare(CLONE_NEWNET), "a network namespace");
        if (g_strObstacle.empty()) {
            const DuzGwFd socket(::socket(AF_INET, SOCK_DGRAM, 0));
            ifreq request{};
            Snprintf(request.ifr_name, sizeof(request.ifr_name), "lo");
            request.ifr_flags = IFF_UP;
            Check(ioctl(socket.Get(), SIOCSIFFLAGS, &request), "loopback");
            Configure(socket.Get(), "lo:0", GW0 | 1);
            Configure(socket.Get(), "lo:1", GW1 | 1);
            Configure(socket.Get(), "lo:2", GW2 | 1);
        }
    }
    DUZGetIpInterfacesInit();
}

void TestNetwork::SetUp()
{
    if (!g_strObstacle.empty())
        GTEST_SKIP() << "this machine forbids " << g_strObstacle;
}

FarSocket::FarSocket(std::uint32_t in_un32Address, std::uint16_t in_un16Port)
    : mSocket(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)), mun32Address(in_un32Address)
{
    const int nOn = 1;
    setsockopt(mSocket.Get(), SOL_SOCKET, SO_REUSEADDR, &nOn, sizeof(nOn));
    setsockopt(mSocket.Get(), SOL_SOCKET, SO_BROADCAST, &nOn, sizeof(nOn));
    sockaddr_in address = DuzGwLibSocketAddress(in_un32Address, in_un16Port);
    socklen_t size = sizeof(address);
    EXPECT_EQ(bind(mSocket.Get(), reinterpret_cast<const sockaddr*>(&address), size), 0);
    getsockname(mSocket.Get(), reinterpret_cast<sockaddr*>(&address), &size);
    mun16Port = LoadBe16(&address.sin_port);
}

void FarSocket::Send(std::uint32_t in_un32Address, std::uint16_t in_un16Port, const void* in_pBytes,
                     std::size_t in_Size)
{
    const sockaddr_in address = DuzGwLibSocketAddress(in_un32Address, in_un16Port);
    EXPECT_EQ(sendto(mSocket.Get(), in_pBytes, in_Size, 0, reinterpret_cast<const sockaddr*>(&address),
                     sizeof(address)),
              static_cast<ssize_t>(in_Size));
}

std::vector<Datagram> FarSocket::Received()
{
    // Datagrams on the loopback interface keep their order, so everything has come when the mark comes.
    Send(mun32Address == 0 ? GW2 | 0xFF : mun32Address, mun16Port, MARK, sizeof(MARK));
    std::vector<Datagram> All;
    for (;;) {
        pollfd awaited{.fd = mSocket.Get(), .events = POLLIN, .revents = 0};
        if (poll(&awaited, 1, 10000) != 1) {
            ADD_FAILURE() << "the mark is lost";
            return All;
        }
        Datagram datagram{std::vector<std::uint8_t>(2000), 0, 0};
        sockaddr_in source{};
        socklen_t size = sizeof(source);
        const ssize_t nReceived = recvfrom(mSocket.Get(), datagram.Bytes.data(), datagram.Bytes.size(), 0,
                                           reinterpret_cast<sockaddr*>(&source), &size);
        datagram.Bytes.resize(nReceived < 0 ? 0 : static_cast<std::size_t>(nReceived));
        datagram.un32Source = LoadBe32(&source.sin_addr);
        datagram.un16SourcePort = LoadBe16(&source.sin_port);
        if (datagram.Bytes.size() == sizeof(MARK) &&
            std::memcmp(datagram.Bytes.data(), MARK, sizeof(MARK)) == 0)
            return All;
        All.push_back(std::move(datagram));
    }
}

std::string AddressText(std::uint32_t in_un32Address)
{
    char szText[64];
    DuzGwLibAddressText(in_un32Address, szText);
    return in_un32Address == 0 ? "" : szText;
}

_DUZ_GW_HOST_RECORD HostRecord(std::uint32_t in_un32Address0, std::uint32_t in_un32Address1,
                               std::uint32_t in_un32ProcessId)
{
    _DUZ_GW_HOST_RECORD record{};
    record.un32Id = DuzGwPacketId("HLPA");
    record.un8One = 1;
    record.un32TcpPort = 9; // nobody listens there
    record.Params.aun32HostId[0] = in_un32Address0;
    record.Params.aun32HostId[1] = in_un32ProcessId;
    record.Params.un32Version = 2;
    Snprintf(record.Params.szHostName, 128, "host%u", in_un32Address0 & 0xFF);
    Snprintf(record.Params.szApplicationName, 128, "app%u", in_un32ProcessId);
    Snprintf(record.Params.szIpAddress0, 64, "%s", AddressText(in_un32Address0).c_str());
    Snprintf(record.Params.szIpAddress1, 64, "%s", AddressText(in_un32Address1).c_str());
    record.Params.un32BuildNumber = 0x02070A01;
    record.Params.un8MsgFormat = 1;
    return record;
}

_DUZ_GW_ADAPTER_RECORD AdapterRecord(const char* in_pszSerialNumber, std::uint32_t in_un32Address0,
                                     std::uint32_t in_un32Address1)
{
    _DUZ_GW_ADAPTER_RECORD record{};
    record.un32Id = DuzGwPacketId("GWPA");
    record.un8One = 1;
    record.un32TcpPort = 9;
    Snprintf(record.Params.szSerialNumber, 128, "%s", in_pszSerialNumber);
    record.Params.un32FormatVersion = 3;
    Snprintf(record.Params.szIpAddress0, 64, "%s", AddressText(in_un32Address0).c_str());
    Snprintf(record.Params.szIpAddress1, 64, "%s", AddressText(in_un32Address1).c_str());
    record.Params.un32BuildNumber = 800;
    return record;
}

_DUZ_GW_LIB_PARAMS HostParams(std::uint32_t in_un32ProcessId)
{
    _DUZ_GW_LIB_PARAMS params{};
    params.aun16UdpPorts[0] = PORT;
    params.un32GwDiscoveryId = DuzGwPacketId("HLDI");
    params.un32GwDiscoverySpecificId = DuzGwPacketId("HLDS");
    params.un32GwPollId = DuzGwPacketId("HLPI");
    params.un32GwReplyId = DuzGwPacketId("HLPA");
    params.fUseSeparatePollSocket = params.fWaitConnections = params.fIsGw0 = params.fIsGw1 = true;
    params.un8PeerHandlesBase = 203;
    params.HostGwParms = HostRecord(GW0 | 1, GW1 | 1, in_un32ProcessId).Params;
    params.un64PollHostCtxId = params.HostGwParms.HostId();
    params.Redundancy = {.fConfigured = 1,
                         .un32PollDelayMs = 2000,
                         .un32NetworkDownDelayMs = 4500,
                         .un32AdapterDownDelayMs = 10000,
                         .fGw0Enabled = 1,
                         .fGw1Enabled = 1,
                         .un32PreferredGateway = 0};
    return params;
}

_DUZ_GW_LIB_PARAMS AdapterParams()
{
    _DUZ_GW_LIB_PARAMS params = HostParams();
    params.un32GwDiscoveryId = DuzGwPacketId("GWDI");
    params.un32GwDiscoverySpecificId = DuzGwPacketId("GWDS");
    params.un32GwPollId = DuzGwPacketId("GWPI");
    params.un32GwReplyId = DuzGwPacketId("GWPA");
    params.fWaitConnections = false;
    params.fDetectAdapters = true;
    params.un8PeerHandlesBase = 202;
    params.AdapterGwParams = AdapterRecord("", GW0 | 1, GW1 | 1).Params;
    return params;
}

TestInstance::TestInstance(_DUZ_GW_LIB_PARAMS in_Params)
{
    DUZ_EVENT_CREATE(&mhUpDown, 0);
    _DUZ_GW_CALLBACKS& Callbacks = in_Params.Callbacks;
    Callbacks.pContext = this;
    Callbacks.pFctErrorLog = TakeError;
    Callbacks.pFctTraceLog = TakeTrace;
    Callbacks.pFctGetEthAvailability = [](void*, std::uint32_t* out_pun32) { *out_pun32 = 1; };
    Callbacks.pFctUpDownHandler = [](void* in_pContext, DUZ_GW_PEER_HANDLE, const void*, bool in_fGw0Up,
                                     bool in_fGw1Up, std::uint32_t) {
        TestInstance& self = Self(in_pContext);
        const std::lock_guard lock(self.mMutex);
        self.mPathsUp += in_fGw0Up || in_fGw1Up ? 1 : 0;
        DUZ_EVENT_SET(self.mhUpDown);
    };
    Callbacks.pFctFreeMsgMultiple = [](void*, std::uint32_t, void**) {};
    EXPECT_EQ(DuzGwLibAllocate(&in_Params, &mhGwLib), DUZ_RESULT_OK);
}

TestInstance::~TestInstance()
{
    DuzGwLibDestroy(mhGwLib);
    DUZ_EVENT_DESTROY(mhUpDown);
}

void TestInstance::TakeError(void* in_pContext, const char* in_pszFormat, ...)
{
    char szText[1024];
    va_list args;
    va_start(args, in_pszFormat);
    Vsnprintf(szText, sizeof(szText), in_pszFormat, args);
    va_end(args);
    const std::lock_guard lock(Self(in_pContext).mMutex);
    Self(in_pContext).mErrors.emplace_back(szText);
}

bool TestInstance::HasError(const std::string& in_strPart)
{
    const std::lock_guard lock(mMutex);
    return std::ranges::any_of(
        mErrors, [&](const std::string& strError) { return strError.find(in_strPart) != std::string::npos; });
}

bool TestInstance::WaitForPathsUp(std::size_t in_Count)
{
    for (const std::uint64_t un64UntilMs = DuzGetClock64() + 20000; DuzGetClock64() < un64UntilMs;) {
        {
            const std::lock_guard lock(mMutex);
            if (mPathsUp >= in_Count)
                return true;
            DUZ_EVENT_RESET(mhUpDown);
        }
        DUZ_EVENT_WAIT(mhUpDown, 1000);
    }
    return false;
}
