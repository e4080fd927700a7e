// The thread that takes the connections that peers make. It hears them all out at the same time, so that one
// that says nothing delays nobody.
#include "GwConnection.h"
#include "GwHandshake.h"
#include "GwSockets.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>
#include <vector>

namespace {

constexpr std::uint64_t MAX_WAIT_MS = 10000;
constexpr std::uint64_t PAUSE_MS = 100;
constexpr std::size_t MAX_HANDSHAKES = 64;

struct Incoming {
    DuzGwHandshake Handshake;
    std::shared_ptr<DuzGwPeer> pPeer = nullptr; // known, and waiting for its old connection to close
    std::size_t Path = 0;
    bool fDone = false;
};

class AcceptThread {
  public:
    explicit AcceptThread(DuzGwThread& in_Self) : mSelf(in_Self), mpContext(in_Self.pContext) {}
    void Run();

  private:
    void Wait();
    void Accept();
    // Under the lock.
    void DuzGwLibAcceptPeer(Incoming& io_Incoming);
    std::shared_ptr<DuzGwPeer> Identify(DuzGwHandshake& io_Handshake, std::uint32_t* io_pun32Source);
    bool ChoosePath(const DuzGwPeer& in_Peer, std::uint32_t in_un32Source, std::size_t* out_pPath);
    bool InstallWhenFree(Incoming& io_Incoming);

    DuzGwThread& mSelf;
    DuzGwLibContext* const mpContext;
    std::vector<Incoming> mIncoming;
    std::uint64_t mun64PausedUntilMs = 0;
};

void AcceptThread::Run()
{
    while (!mSelf.fStop) {
        Wait();
        const DuzGwGuard guard(mpContext);
        for (Incoming& incoming : mIncoming) {
            if (incoming.pPeer)
                incoming.fDone = InstallWhenFree(incoming);
            else if (incoming.Handshake.Current() == DuzGwHandshake::State::Done)
                DuzGwLibAcceptPeer(incoming);
            else
                incoming.fDone = incoming.Handshake.Current() == DuzGwHandshake::State::Failed;
        }
        std::erase_if(mIncoming, [](const Incoming& incoming) { return incoming.fDone; });
    }
}

void AcceptThread::Wait()
{
    const std::uint64_t un64NowMs = DuzGetClock64();
    std::uint64_t un64UntilMs = un64NowMs + MAX_WAIT_MS;
    std::vector<pollfd> Awaited{{.fd = mSelf.Wake.Fd(), .events = POLLIN, .revents = 0}};
    for (const Incoming& incoming : mIncoming) {
        if (incoming.pPeer)
            continue;
        Awaited.push_back(incoming.Handshake.Awaited());
        un64UntilMs = std::min(un64UntilMs, incoming.Handshake.DeadlineMs());
    }
    // Connections that are not taken now stay with the system.
    const bool fListen = mIncoming.size() < MAX_HANDSHAKES && un64NowMs >= mun64PausedUntilMs;
    if (fListen)
        Awaited.push_back({.fd = mpContext->AcceptSocket.Get(), .events = POLLIN, .revents = 0});
    else
        un64UntilMs = std::min(un64UntilMs, un64NowMs + PAUSE_MS);

    DuzGwLibTrace(mpContext, 1, "DuzGwLibAcceptThread select...");
    const int nReady = poll(Awaited.data(), Awaited.size(),
                            static_cast<int>(un64UntilMs - std::min(un64NowMs, un64UntilMs)));
    if (nReady == 0)
        DuzGwLibTrace(mpContext, 1, "DuzGwLibAcceptThread select timeout...");
    else if (nReady < 0 && errno == EINTR)
        DuzGwLibTrace(mpContext, 3, "DuzGwLibAcceptThread: select() interrupted: errno %d (%s).\n", EINTR,
                      strerrordesc_np(EINTR));
    else if (nReady < 0) {
        DuzGwLibError(mpContext, "DuzGwLibAcceptThread: select() failed, errno %d (%s).\n", errno,
                      strerrordesc_np(errno));
        std::this_thread::sleep_for(std::chrono::milliseconds(PAUSE_MS));
    }
    mSelf.Wake.Clear();
    for (Incoming& incoming : mIncoming) {
        if (!incoming.pPeer)
            incoming.Handshake.Step();
    }
    if (fListen && nReady > 0 && Awaited.back().revents != 0)
        Accept();
}

void AcceptThread::Accept()
{
    {
        const DuzGwGuard guard(mpContext);
        if (mpContext->fDisabled) {
            DuzGwLibTrace(mpContext, 1, "DuzGwLibAcceptThread: Ignoring, remote detect is disabled.");
            mun64PausedUntilMs = DuzGetClock64() + PAUSE_MS;
            return;
        }
    }
    DuzGwLibTrace(mpContext, 9, "DuzGwLibAcceptThread: Accepting peer....");
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    DuzGwFd socket(accept4(mpContext->AcceptSocket.Get(), reinterpret_cast<sockaddr*>(&address), &size,
                           SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket.IsOpen()) {
        if (errno != EAGAIN && errno != EINTR) {
            DuzGwLibErrnoError(mpContext, errno, "DuzGwLibAcceptPeer: accept() failed!");
            // Out of descriptors, most likely: the connection would be reported again at once.
            mun64PausedUntilMs = DuzGetClock64() + PAUSE_MS;
        }
        return;
    }
    const std::uint32_t un32Source = LoadBe32(&address.sin_addr);
    {
        // Strangers are not even listened to, as with datagrams. Those come from a local peer's real address,
        // its connections from the loopback address.
        const DuzGwGuard guard(mpContext);
        bool fGw0 = false;
        if (un32Source != DUZ_GW_LOOPBACK && !DuzGwLibAcceptSource(mpContext, un32Source, &fGw0))
            return;
    }
    if (!mpContext->Params.fUseTCPNagle &&
        !DuzGwLibSetOption(mpContext, socket, {IPPROTO_TCP, TCP_NODELAY, "TCP_NODELAY"}, 1,
                           "DuzGwLibAcceptPeer"))
        return;
    mIncoming.push_back({DuzGwHandshake(mpContext, std::move(socket), un32Source)});
}

void AcceptThread::DuzGwLibAcceptPeer(Incoming& io_Incoming)
{
    DuzGwHandshake& Handshake = io_Incoming.Handshake;
    std::uint32_t un32Source = Handshake.PeerAddress();
    io_Incoming.fDone = true;
    const std::shared_ptr<DuzGwPeer> pPeer = Identify(Handshake, &un32Source);
    if (!pPeer)
        return;
    if (pPeer->CnxMode == DuzGwCnxMode::Out) {
        DuzGwLibTrace(mpContext, 6,
                      "DuzGwLibAcceptPeer: Refusing connection from %s because ConnectionMode is 'OUT only'",
                      pPeer->strName.c_str());
        return;
    }
    if (!DuzGwLibSetBuffers(mpContext, Handshake.Socket(), "DuzGwLibAcceptPeer") ||
        !ChoosePath(*pPeer, un32Source, &io_Incoming.Path))
        return;
    io_Incoming.pPeer = pPeer;
    io_Incoming.fDone = InstallWhenFree(io_Incoming);
}

// The peer that the opening record introduces, known already or new.
std::shared_ptr<DuzGwPeer> AcceptThread::Identify(DuzGwHandshake& io_Handshake, std::uint32_t* io_pun32Source)
{
    const bool fAdapter = mpContext->Params.fDetectAdapters;
    const std::span<std::uint8_t> Record = io_Handshake.Record();
    const std::size_t least = fAdapter ? DUZ_GW_ADAPTER_RECORD_MIN : sizeof(_DUZ_GW_HOST_RECORD);
    if (io_Handshake.RecordSize() < least || LoadBe32(Record.data()) != mpContext->Params.un32GwReplyId)
        return nullptr;

    std::shared_ptr<DuzGwPeer> pPeer;
    if (fAdapter) {
        auto& Adapter = *reinterpret_cast<_DUZ_GW_ADAPTER_RECORD*>(Record.data());
        for (char* const pszText :
             {Adapter.Params.szSerialNumber, Adapter.Params.szAlternateName, Adapter.Params.szName})
            pszText[sizeof(Adapter.Params.szName) - 1] = '\0';
        for (char* const pszText : {Adapter.Params.szIpAddress0, Adapter.Params.szIpAddress1})
            pszText[sizeof(Adapter.Params.szIpAddress0) - 1] = '\0';
        DuzGwLibTrace(mpContext, 8, "DuzGwLibAcceptPeer: Remote adapter info received for %s",
                      Adapter.Params.szAlternateName);
        pPeer = DuzGwLibFindAdapterPeerBySerialNumber(mpContext, Adapter.Params.szSerialNumber);
    } else {
        auto& Host = *reinterpret_cast<_DUZ_GW_HOST_RECORD*>(Record.data());
        for (char* const pszText : {Host.Params.szHostName, Host.Params.szApplicationName})
            pszText[sizeof(Host.Params.szHostName) - 1] = '\0';
        for (char* const pszText : {Host.Params.szIpAddress0, Host.Params.szIpAddress1})
            pszText[sizeof(Host.Params.szIpAddress0) - 1] = '\0';
        DuzGwLibTrace(mpContext, 8, "DuzGwLibAcceptPeer: Remote host info received for %s.%s",
                      Host.Params.szHostName, Host.Params.szApplicationName);
        if (Host.Params.HostId() == mpContext->Params.HostGwParms.HostId())
            return nullptr; // nobody else may come under this host's own name
        pPeer = DuzGwLibFindHostPeerById(mpContext, Host.Params.HostId());
    }

    if (pPeer) {
        DuzGwLibTrace(mpContext, 6,
                      "DuzGwLibAcceptPeer: 0x%08X: Updating remote peer context (for IP 0x%08X)",
                      pPeer->hPeer, *io_pun32Source);
        DuzGwLibUpdatePeer(mpContext, Record.data(), io_pun32Source, 0, pPeer.get());
    } else {
        DuzGwLibTrace(mpContext, 6, "DuzGwLibAcceptPeer: Creating remote peer context (for IP 0x%08X)",
                      *io_pun32Source);
        DuzGwLibCreatePeer(mpContext, Record.data(), *io_pun32Source, 0, &pPeer);
    }
    return pPeer && !pPeer->fDestroying ? pPeer : nullptr;
}

bool AcceptThread::ChoosePath(const DuzGwPeer& in_Peer, std::uint32_t in_un32Source, std::size_t* out_pPath)
{
    const std::uint32_t un32Gw0 = in_Peer.Paths[0].un32Address;
    const std::uint32_t un32Gw1 = in_Peer.Paths[1].un32Address;
    if ((un32Gw0 == 0 && un32Gw1 == 0) || in_un32Source == un32Gw0 || in_un32Source == DUZ_GW_LOOPBACK) {
        *out_pPath = 0;
    } else if (in_un32Source == un32Gw1) {
        *out_pPath = 1;
    } else {
        DuzGwLibTrace(mpContext, 6,
                      "DuzGwLibAcceptPeer: Refusing connection from unknown GW (addr 0x%08X) for %s",
                      in_un32Source, in_Peer.strName.c_str());
        return false;
    }
    if (mpContext->UsesPath(*out_pPath) && in_Peer.IsPathEnabled(*out_pPath))
        return true;
    DuzGwLibTrace(mpContext, 6, "DuzGwLibAcceptPeer: Refusing connection from GW%d for %s",
                  static_cast<int>(*out_pPath), in_Peer.strName.c_str());
    return false;
}

// A peer that connects again has given up its old connection. Returns false while that one closes.
bool AcceptThread::InstallWhenFree(Incoming& io_Incoming)
{
    DuzGwPeer& Peer = *io_Incoming.pPeer;
    DuzGwPath& Path = Peer.Paths[io_Incoming.Path];
    if (Peer.fDestroying)
        return true;
    const bool fOnlyRx = Peer.CnxMode == DuzGwCnxMode::Separate;
    if (Path.fClose || Path.IsRxOpen() || (!fOnlyRx && Path.fServed)) {
        if (!Path.fClose)
            DuzGwLibTrace(mpContext, 8,
                          "DuzGwLibAcceptPeer: Waiting for previous gw%d Rx connection to close for %s...",
                          static_cast<int>(io_Incoming.Path), Peer.strName.c_str());
        DuzGwLibClosePath(mpContext, &Peer, io_Incoming.Path, DUZ_GW_CAUSE_RECONNECTED);
        return false;
    }
    DuzGwLibInstallConnection(mpContext, Peer, io_Incoming.Path, io_Incoming.Handshake.TakeSocket(), true);
    DuzGwLibTrace(mpContext, 8, "DuzGwLibAcceptPeer: Done. Peer is 0x%08X (%s, %s-%s).", Peer.hPeer,
                  Peer.strName.c_str(), Peer.Paths[0].pszAddress, Peer.Paths[1].pszAddress);
    return true;
}

} // namespace

std::uint32_t DuzGwLibAcceptThread(void* in_pThread)
{
    DuzGwThread& Self = *static_cast<DuzGwThread*>(in_pThread);
    DuzGwLibTrace(Self.pContext, 9, "DuzGwLibAcceptThread started");
    AcceptThread(Self).Run();
    DuzGwLibTrace(Self.pContext, 9, "DuzGwLibAcceptThread terminated");
    return DUZ_RESULT_OK;
}
