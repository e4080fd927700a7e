// The thread that connects to peers. All attempts are on their way at the same time; what becomes of them
// goes to the Rx thread.
#include "GwConnection.h"
#include "GwHandshake.h"

#include <algorithm>
#include <vector>

namespace {

constexpr std::uint64_t MAX_WAIT_MS = 1000;
constexpr std::uint64_t RETRY_MS = 1000;
constexpr std::uint64_t HEARD_MS = 2000; // a peer that was silent for longer may be gone

struct Attempt {
    std::shared_ptr<DuzGwPeer> pPeer;
    std::size_t Path;
    DuzGwHandshake Handshake;
};

std::uint64_t AgeMs(std::uint64_t in_un64NowMs, std::uint64_t in_un64TimeMs)
{
    return in_un64TimeMs == 0 ? UINT64_MAX : in_un64NowMs - std::min(in_un64NowMs, in_un64TimeMs);
}

class ConnectThread {
  public:
    explicit ConnectThread(DuzGwThread& in_Self) : mSelf(in_Self), mpContext(in_Self.pContext) {}
    void Run();

  private:
    void DuzGwLibConnectToPeer(const std::shared_ptr<DuzGwPeer>& in_pPeer);
    bool IsDue(const DuzGwPeer& in_Peer, std::size_t in_Path);
    void Wait();
    void Finish(Attempt& io_Attempt);

    DuzGwThread& mSelf;
    DuzGwLibContext* const mpContext;
    std::vector<Attempt> mAttempts;
};

void ConnectThread::Run()
{
    const DuzGwGuard guard(mpContext);
    while (!mSelf.fStop || !mAttempts.empty()) {
        for (const std::shared_ptr<DuzGwPeer>& pPeer : mpContext->Peers) {
            if (!mSelf.fStop && !pPeer->fDestroying)
                DuzGwLibConnectToPeer(pPeer);
        }
        for (Attempt& attempt : mAttempts)
            Finish(attempt);
        std::erase_if(mAttempts,
                      [](const Attempt& attempt) { return !attempt.pPeer->Paths[attempt.Path].fConnecting; });
        if (mSelf.fStop)
            continue;
        const DuzGwRelease released(mpContext);
        Wait();
    }
}

void ConnectThread::DuzGwLibConnectToPeer(const std::shared_ptr<DuzGwPeer>& in_pPeer)
{
    DuzGwPeer& Peer = *in_pPeer;
    const std::uint64_t un64NowMs = DuzGetClock64();
    if (AgeMs(un64NowMs, Peer.un64LastConnectMs) <= RETRY_MS || Peer.CnxMode == DuzGwCnxMode::In ||
        std::ranges::all_of(Peer.Paths, &DuzGwPath::IsTxOpen) ||
        std::ranges::any_of(Peer.Paths, &DuzGwPath::fClose))
        return;
    DuzGwLibRefreshInterfaces(mpContext);
    DuzGwLibUseLoopbackIfLocal(mpContext, in_pPeer.get());
    for (std::size_t path = 0; path < Peer.Paths.size(); ++path) {
        if (!IsDue(Peer, path))
            continue;
        DuzGwPath& Path = Peer.Paths[path];
        Peer.un64LastConnectMs = un64NowMs;
        Path.fConnecting = true;
        DuzGwLibTrace(mpContext, 4, "DuzGwLibConnectToGW %s: DuzGwLibConnectTo gw%d: %s:%d.",
                      Peer.strName.c_str(), static_cast<int>(path), Path.pszAddress, Peer.un16TcpPort);
        mAttempts.push_back({in_pPeer, path, DuzGwHandshake(mpContext, Path.un32Address, Peer.un16TcpPort)});
    }
}

bool ConnectThread::IsDue(const DuzGwPeer& in_Peer, std::size_t in_Path)
{
    const DuzGwPath& Path = in_Peer.Paths[in_Path];
    if (!mpContext->UsesPath(in_Path) || !in_Peer.IsPathEnabled(in_Path) || Path.IsTxOpen() ||
        Path.fConnecting || (Path.fServed && in_Peer.CnxMode != DuzGwCnxMode::Separate))
        return false;
    const std::uint64_t un64NowMs = DuzGetClock64();
    const std::uint64_t un64HeardMs = AgeMs(un64NowMs, Path.un64LastHeardMs);
    const std::uint64_t un64TxClosedMs = AgeMs(un64NowMs, Path.un64TxClosedMs);
    const std::uint64_t un64RxUpMs = AgeMs(un64NowMs, Path.un64RxAcceptedMs);
    DuzGwLibTrace(mpContext, 2, "DuzGwLibConnectToGW %s: Testing if ready to connect gw%d (%s,%d,%d,%d).",
                  in_Peer.strName.c_str(), static_cast<int>(in_Path), Path.pszAddress ? Path.pszAddress : "",
                  static_cast<int>(un64HeardMs), static_cast<int>(un64TxClosedMs),
                  static_cast<int>(un64RxUpMs));
    // After a loss the peer gets the time to notice it too, unless it has come back by itself.
    const std::uint64_t un64DownMs =
        std::uint64_t{in_Peer.Redundancy.un32NetworkDownDelayMs} + in_Peer.Redundancy.un32AdapterDownDelayMs;
    return Path.un32Address != 0 && un64HeardMs < HEARD_MS &&
           !(un64TxClosedMs <= un64DownMs + 1000 && un64RxUpMs > un64DownMs + 2000);
}

// Without the lock: only this thread touches the attempts.
void ConnectThread::Wait()
{
    std::vector<pollfd> Awaited{{.fd = mSelf.Wake.Fd(), .events = POLLIN, .revents = 0}};
    const std::uint64_t un64NowMs = DuzGetClock64();
    std::uint64_t un64UntilMs = un64NowMs + MAX_WAIT_MS;
    for (const Attempt& attempt : mAttempts) {
        if (attempt.Handshake.Current() == DuzGwHandshake::State::Failed)
            return;
        Awaited.push_back(attempt.Handshake.Awaited());
        un64UntilMs = std::min(un64UntilMs, attempt.Handshake.DeadlineMs());
    }
    poll(Awaited.data(), Awaited.size(), static_cast<int>(un64UntilMs - std::min(un64NowMs, un64UntilMs)));
    mSelf.Wake.Clear();
    for (Attempt& attempt : mAttempts)
        attempt.Handshake.Step();
}

void ConnectThread::Finish(Attempt& io_Attempt)
{
    DuzGwPeer& Peer = *io_Attempt.pPeer;
    DuzGwPath& Path = Peer.Paths[io_Attempt.Path];
    const DuzGwHandshake::State State = io_Attempt.Handshake.Current();
    const bool fGivenUp = mSelf.fStop || Peer.fDestroying || !Peer.IsPathEnabled(io_Attempt.Path);
    if (!fGivenUp && State != DuzGwHandshake::State::Done && State != DuzGwHandshake::State::Failed)
        return;
    Path.fConnecting = false;
    if (!fGivenUp && State == DuzGwHandshake::State::Done) {
        DuzGwLibTrace(mpContext, 4, "DuzGwLibConnectToGW %s: Connected to gw%d: %s:%d.", Peer.strName.c_str(),
                      static_cast<int>(io_Attempt.Path), Path.pszAddress, Peer.un16TcpPort);
        Peer.un64LastConnectMs = 0;
        Peer.un64CreatedMs = 0;
        DuzGwLibInstallConnection(mpContext, Peer, io_Attempt.Path, io_Attempt.Handshake.TakeSocket(), false);
    }
    DUZ_EVENT_SET(mpContext->hPathClosed);
}

} // namespace

std::uint32_t DuzGwLibConnectThread(void* in_pThread)
{
    DuzGwThread& Self = *static_cast<DuzGwThread*>(in_pThread);
    DuzGwLibTrace(Self.pContext, 8, "DuzGwLibConnectThread started");
    ConnectThread(Self).Run();
    return DUZ_RESULT_OK;
}
