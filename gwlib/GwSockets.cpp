#include "GwSockets.h"

#include <arpa/inet.h>
#include <sys/socket.h>

#include <cerrno>
#include <cstring>

namespace {

constexpr int UDP_BUFFER_SIZE = 65535;
constexpr int ACCEPT_BACKLOG = 20;

// Reuse, so that every instance of every process on this host hears the same ports.
bool PrepareDatagramSocket(DuzGwLibContext* in_pContext, DuzGwFd& out_Socket, const std::string& in_strCaller)
{
    out_Socket = DuzGwFd(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!out_Socket.IsOpen()) {
        DuzGwLibErrnoError(in_pContext, errno, "%s: socket() failed", in_strCaller.c_str());
        return false;
    }
    if (!DuzGwLibSetOption(in_pContext, out_Socket, {SOL_SOCKET, SO_REUSEADDR, "SO_REUSEADDR"}, 1,
                           in_strCaller) ||
        !DuzGwLibSetOption(in_pContext, out_Socket, {SOL_SOCKET, SO_BROADCAST, "SO_BROADCAST"}, 1,
                           in_strCaller))
        return false;
    DuzGwLibSetOption(in_pContext, out_Socket, {SOL_SOCKET, SO_SNDBUF, "SO_SNDBUF"}, UDP_BUFFER_SIZE,
                      in_strCaller);
    DuzGwLibSetOption(in_pContext, out_Socket, {SOL_SOCKET, SO_RCVBUF, "SO_RCVBUF"}, UDP_BUFFER_SIZE,
                      in_strCaller);
    return true;
}

bool Bind(const DuzGwFd& in_Socket, std::uint16_t in_un16Port)
{
    const sockaddr_in address = DuzGwLibSocketAddress(INADDR_ANY, in_un16Port);
    return bind(in_Socket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0;
}

bool DUZGwLibOpenBroadcastSocket(DuzGwLibContext* in_pContext, std::uint16_t in_un16Port, DuzGwFd& out_Socket)
{
    DuzGwFd socket;
    if (!PrepareDatagramSocket(in_pContext, socket, "DUZGwLibOpenBroadcastSocket"))
        return false;
    if (!Bind(socket, in_un16Port)) {
        DuzGwLibErrnoError(in_pContext, errno, "DUZGwLibOpenBroadcastSocket: bind(0.0.0.0:%u) failed.\n",
                           in_un16Port);
        return false;
    }
    out_Socket = std::move(socket);
    return true;
}

// Not bound: the system gives it a port when it first sends, and the answers come back there.
bool DUZGwLibOpenPollReplySocket(DuzGwLibContext* in_pContext, DuzGwFd& out_Socket)
{
    DuzGwFd socket;
    if (!PrepareDatagramSocket(in_pContext, socket, "DUZGwLibOpenPollReplySocket"))
        return false;
    out_Socket = std::move(socket);
    return true;
}

void BuildOwnRecord(DuzGwLibContext* in_pContext, std::uint16_t in_un16AcceptPort)
{
    const _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    if (Params.fDetectAdapters) {
        in_pContext->OwnAdapterRecord = {.un32Id = Params.un32GwReplyId,
                                         .aun8Zero = {},
                                         .un8One = 1,
                                         .un32TcpPort = in_un16AcceptPort,
                                         .Params = Params.AdapterGwParams};
    } else {
        in_pContext->OwnHostRecord = {.un32Id = Params.un32GwReplyId,
                                      .un8Kind = DUZ_GW_HOST_RECORD_CONNECT,
                                      .un8HostType = static_cast<std::uint8_t>(Params.un32HostType),
                                      .un8Zero = 0,
                                      .un8One = 1,
                                      .un32TcpPort = in_un16AcceptPort,
                                      .un32Zero = 0,
                                      .Params = Params.HostGwParms};
    }
}

// On a port that the system chooses; the own record tells it.
bool DUZGwLibOpenAcceptSocket(DuzGwLibContext* in_pContext)
{
    const char* pszStep = nullptr;
    DuzGwFd socket(::socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    if (!socket.IsOpen())
        pszStep = "socket() failed";
    else if (!DuzGwLibSetOption(in_pContext, socket, {SOL_SOCKET, SO_REUSEADDR, "SO_REUSEADDR"}, 1,
                                "DUZGwLibOpenAcceptSocket"))
        return false;
    else if (!Bind(socket, 0))
        pszStep = "bind(0) failed.\n";
    else if (getsockname(socket.Get(), reinterpret_cast<sockaddr*>(&address), &size) != 0)
        pszStep = "getsockname failed";
    else if (listen(socket.Get(), ACCEPT_BACKLOG) != 0)
        pszStep = "listen() failed";
    if (pszStep) {
        DuzGwLibErrnoError(in_pContext, errno, "DUZGwLibOpenAcceptSocket: %s", pszStep);
        return false;
    }
    BuildOwnRecord(in_pContext, LoadBe16(&address.sin_port));
    in_pContext->AcceptSocket = std::move(socket);
    return true;
}

} // namespace

bool DuzGwLibSetOption(DuzGwLibContext* in_pContext, const DuzGwFd& in_Socket,
                       const DuzGwSocketOption& in_Option, int in_nValue, const std::string& in_strCaller)
{
    if (setsockopt(in_Socket.Get(), in_Option.nLevel, in_Option.nOption, &in_nValue, sizeof(in_nValue)) == 0)
        return true;
    DuzGwLibErrnoError(in_pContext, errno, "%s: setsockopt(%s) failed", in_strCaller.c_str(),
                       in_Option.pszName);
    return false;
}

bool DuzGwLibSetBuffers(DuzGwLibContext* in_pContext, const DuzGwFd& in_Socket,
                        const std::string& in_strCaller)
{
    return DuzGwLibSetOption(in_pContext, in_Socket, {SOL_SOCKET, SO_SNDBUF, "SO_SNDBUF"}, DUZ_GW_SEND_BUFFER,
                             in_strCaller) &&
           DuzGwLibSetOption(in_pContext, in_Socket, {SOL_SOCKET, SO_RCVBUF, "SO_RCVBUF"},
                             DUZ_GW_RECEIVE_BUFFER, in_strCaller);
}

sockaddr_in DuzGwLibSocketAddress(std::uint32_t in_un32Address, std::uint16_t in_un16Port)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    StoreBe16(&address.sin_port, in_un16Port);
    StoreBe32(&address.sin_addr, in_un32Address);
    return address;
}

std::span<const std::uint8_t> DuzGwLibOwnRecord(const DuzGwLibContext* in_pContext)
{
    if (in_pContext->Params.fDetectAdapters)
        return {reinterpret_cast<const std::uint8_t*>(&in_pContext->OwnAdapterRecord),
                sizeof(in_pContext->OwnAdapterRecord)};
    return {reinterpret_cast<const std::uint8_t*>(&in_pContext->OwnHostRecord),
            sizeof(in_pContext->OwnHostRecord)};
}

DUZ_RESULT DuzGwLibOpenPollSockets(DuzGwLibContext* in_pContext)
{
    const _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    if (!Params.fUseSeparatePollSocket)
        return DUZ_RESULT_OK;
    for (std::size_t path = 0; path < in_pContext->PollSockets.size(); ++path) {
        if (!in_pContext->UsesPath(path) || in_pContext->PollSockets[path].IsOpen() ||
            (DuzGwLibLocalAddressText(in_pContext->Params, path)[0] == '\0' && !Params.fNoLocalIpAddress))
            continue;
        if (!DUZGwLibOpenPollReplySocket(in_pContext, in_pContext->PollSockets[path]))
            return DUZ_RESULT_FAIL;
        in_pContext->fRediscover = in_pContext->fRediscoverInterfaces = true;
    }
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibSocketsCreate(DuzGwLibContext* in_pContext)
{
    constexpr DUZ_RESULT UNKNOWN_FAILURE = 0xFFFFFFFF;
    const auto fail = [in_pContext](const char* pszStep, DUZ_RESULT result) {
        DuzGwLibError(in_pContext, "DuzGwLibSocketsCreate: %s\n", pszStep);
        return result;
    };
    const _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    for (std::size_t i = 0; i < DUZ_GW_MAX_PORTS; ++i) {
        if (Params.aun16UdpPorts[i] != 0 &&
            !DUZGwLibOpenBroadcastSocket(in_pContext, Params.aun16UdpPorts[i], in_pContext->UdpSockets[i]))
            return fail("Failed to create UDP subnet broadcast socket", UNKNOWN_FAILURE);
    }
    if (DuzFailed(DuzGwLibOpenPollSockets(in_pContext)))
        return fail("Failed to create UDP poll sockets", DUZ_RESULT_FAIL);
    if (Params.fWaitConnections && !DUZGwLibOpenAcceptSocket(in_pContext))
        return fail("Failed to create TCP connections accept socket", UNKNOWN_FAILURE);
    for (DuzGwThread& Thread : in_pContext->Threads) {
        if (!Thread.Wake.Open())
            return fail("eventfd() failed", UNKNOWN_FAILURE);
    }
    return DUZ_RESULT_OK;
}
