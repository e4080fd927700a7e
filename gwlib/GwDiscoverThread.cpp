// The thread that hears datagrams and lets the time pass for the search for peers.
#include "GwDiscover.h"

#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

namespace {

constexpr int PAUSE_MS = 100;

class DiscoverThread {
  public:
    explicit DiscoverThread(DuzGwThread& in_Self) : mSelf(in_Self), mpContext(in_Self.pContext) {}
    void Run();

  private:
    // In the order in which they are read; the wake comes first and the poll sockets next.
    static constexpr std::size_t FIRST_POLL_SOCKET = 1;
    static constexpr std::size_t FIRST_UDP_SOCKET = 3;

    void CollectSockets();
    bool Wait(std::uint64_t in_un64Ms);
    void Receive(std::size_t in_Socket);
    void Pause();

    DuzGwThread& mSelf;
    DuzGwLibContext* const mpContext;
    std::array<pollfd, FIRST_UDP_SOCKET + DUZ_GW_MAX_PORTS> mSockets{};
    alignas(std::uint64_t) std::array<std::uint8_t, DUZ_GW_MAX_DATAGRAM> mBuffer;
};

void DiscoverThread::Run()
{
    const DuzGwGuard guard(mpContext);
    DuzGwDiscoverWork Work(mpContext, DuzGetClock64());
    DuzGwLibForceDiscoverInternal(mpContext, true, true);
    std::uint64_t un64IdleMs = 0;
    while (!mSelf.fStop) {
        if (!Wait(un64IdleMs))
            continue;
        if (mSelf.fStop)
            return;
        const auto ready = std::find_if(mSockets.begin() + FIRST_POLL_SOCKET, mSockets.end(),
                                        [](const pollfd& Socket) { return Socket.revents != 0; });
        if (ready != mSockets.end())
            Receive(static_cast<std::size_t>(ready - mSockets.begin()));
        un64IdleMs = Work.Run(DuzGetClock64());
    }
}

void DiscoverThread::CollectSockets()
{
    // poll() skips the closed ones, which are -1.
    const auto collect = [this](std::size_t socket, int nFd) {
        mSockets[socket] = {.fd = nFd, .events = POLLIN, .revents = 0};
    };
    collect(0, mSelf.Wake.Fd());
    for (std::size_t path = 0; path < mpContext->PollSockets.size(); ++path)
        collect(FIRST_POLL_SOCKET + path, mpContext->PollSockets[path].Get());
    for (std::size_t i = 0; i < mpContext->UdpSockets.size(); ++i)
        collect(FIRST_UDP_SOCKET + i, mpContext->UdpSockets[i].Get());
}

bool DiscoverThread::Wait(std::uint64_t in_un64Ms)
{
    CollectSockets();
    const int nFirst = mSockets[FIRST_UDP_SOCKET].fd;
    const auto traced = [nFirst](int nFd) { return nFd < 0 ? nFirst : nFd; };
    DuzGwLibTrace(mpContext, 1,
                  "DuzGwLibDiscoverThread select... bcast=%d ,iPollSocketGw0= %d , iPollSocketGw0= %d, ",
                  nFirst, traced(mSockets[FIRST_POLL_SOCKET].fd), traced(mSockets[FIRST_POLL_SOCKET + 1].fd));
    int nReady = 0;
    int nErrno = 0;
    {
        const DuzGwRelease released(mpContext);
        nReady = poll(mSockets.data(), mSockets.size(), static_cast<int>(in_un64Ms));
        nErrno = errno;
        mSelf.Wake.Clear();
    }
    if (nReady >= 0)
        return true;
    if (nErrno == EINTR) {
        DuzGwLibTrace(mpContext, 3, "DuzGwLibDiscoverThread: select() interrupted: errno %d (%s).\n", nErrno,
                      strerrordesc_np(nErrno));
    } else {
        DuzGwLibError(mpContext, "DuzGwLibDiscoverThread: select() failed, errno %d (%s).\n", nErrno,
                      strerrordesc_np(nErrno));
        Pause();
    }
    return false;
}

void DiscoverThread::Receive(std::size_t in_Socket)
{
    const bool fPrivate = in_Socket < FIRST_UDP_SOCKET;
    if (fPrivate)
        DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread receiving from poll socket...");
    else
        DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread receiving from broadcast socket port %u...",
                      mpContext->Params.aun16UdpPorts[in_Socket - FIRST_UDP_SOCKET]);
    sockaddr_in source{};
    socklen_t size = sizeof(source);
    ssize_t nReceived = 0;
    {
        const DuzGwRelease released(mpContext);
        nReceived = recvfrom(mSockets[in_Socket].fd, mBuffer.data(), mBuffer.size(), MSG_DONTWAIT,
                             reinterpret_cast<sockaddr*>(&source), &size);
    }
    if (nReceived < 0) {
        DuzGwLibTrace(mpContext, 2, "DuzGwLibDiscoverThread receiving 0 bytes. Peer may have rebooted.");
        return;
    }
    if (mpContext->fDisabled) {
        DuzGwLibTrace(mpContext, 1, "DuzGwLibDiscoverThread: Ignoring, remote detect is disabled.");
        Pause();
        return;
    }
    const auto bytes = static_cast<std::size_t>(nReceived);
    std::fill(mBuffer.begin() + nReceived, mBuffer.end(), std::uint8_t{0});
    DuzGwLibHandleDatagram(mpContext, {.Bytes = std::span(mBuffer).first(bytes),
                                       .un32SourceAddress = LoadBe32(&source.sin_addr),
                                       .un16SourcePort = LoadBe16(&source.sin_port),
                                       .fPrivate = fPrivate});
}

// Ends early when the thread is to stop.
void DiscoverThread::Pause()
{
    const DuzGwRelease released(mpContext);
    pollfd wake{.fd = mSelf.Wake.Fd(), .events = POLLIN, .revents = 0};
    poll(&wake, 1, PAUSE_MS);
}

} // namespace

std::uint32_t DuzGwLibDiscoverThread(void* in_pThread)
{
    DuzGwThread& Self = *static_cast<DuzGwThread*>(in_pThread);
    DuzGwLibTrace(Self.pContext, 9, "DuzGwLibDiscoverThread started");
    DiscoverThread(Self).Run();
    DuzGwLibTrace(Self.pContext, 9, "DuzGwLibDiscoverThread terminated");
    return DUZ_RESULT_API_OK;
}
