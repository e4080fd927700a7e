// The thread that serves every open connection: it reads them, writes what senders left to it, polls, tells
// the owner which paths are up, and closes them. Only this thread uses the descriptors of open connections,
// except that senders write to them, which the path's fWriting shows.
#include "GwRxStream.h"
#include "GwThread.h"
#include "GwTx.h"

#include <sys/epoll.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>
#include <vector>

namespace {

constexpr std::uint64_t MAX_WAIT_MS = 2000;
constexpr std::uint64_t STALL_MS = 4000;
constexpr std::uint64_t MAX_HELD_NS = 50'000;
constexpr std::uint64_t STREAM_END_NS = 1'000'000;
// How much one connection may do before the others have their turn.
constexpr int READS_A_TURN = 16;
constexpr int WRITES_A_TURN = 4;
constexpr int MAX_LAST_TURNS = 64; // when a connection closes and the peer goes on sending
constexpr std::size_t READ_BUFFER_SIZE = 0x10000;
// Peers on this host answer over the loopback interface, which loses nothing.
constexpr std::uint32_t LOCAL_POLL_DELAY_MS = 4000;
constexpr std::uint32_t LOCAL_POLL_BUILD = 0x02030201;

struct Connection;

// A socket in the epoll set. Its events come once for each change, so nothing has to be taken out of the set
// while a peer is paused or a socket is full.
struct Registration {
    Connection* pConnection;
    int nSocket = -1;
};

struct Connection {
    Connection(DuzGwLibContext* in_pContext, std::shared_ptr<DuzGwPeer> in_pPeer, std::size_t in_Path)
        : pPeer(std::move(in_pPeer)), Path(in_Path), Rx(in_pContext, *pPeer, in_Path)
    {
    }

    std::shared_ptr<DuzGwPeer> pPeer;
    std::size_t Path;
    DuzGwRxStream Rx;
    std::vector<std::uint8_t> Kept; // read, but the owner paused the peer before it could have them

    Registration RxSocket{this};
    Registration TxSocket{this}; // the same socket, unless each direction has one
    bool fUp = false;            // the owner knows that the path is up
    bool fReadable = false;
    bool fHangup = false; // the peer is gone: read until the end
    bool fWritable = false;
    std::uint32_t un32EndCause = DUZ_GW_CAUSE_UNKNOWN; // nothing more will come

    DuzGwPath& PathOfPeer() const { return pPeer->Paths[Path]; }
    bool CanRead() const
    {
        return fUp && un32EndCause == DUZ_GW_CAUSE_UNKNOWN && Rx.MayPass() && (fReadable || !Kept.empty());
    }
};

class RxThread {
  public:
    explicit RxThread(DuzGwThread& in_Self) : mSelf(in_Self), mpContext(in_Self.pContext) {}
    void Run();

  private:
    void Wait(std::uint64_t in_un64Ns);
    void Read(Connection& io_Connection);
    bool ReadOnce(Connection& io_Connection);

    // Under the lock, which they may give back.
    void FindNewConnections();
    void Register(Registration& io_Registration, const DuzGwFd* in_pSocket, std::uint32_t in_un32Events);
    void Serve(Connection& io_Connection, std::uint64_t in_un64NowMs);
    void ReportState(Connection& io_Connection, bool in_fUp);
    void Poll(Connection& io_Connection, std::uint64_t in_un64NowMs);
    void TellRoom(DuzGwPeer& io_Peer);
    void Close(Connection& io_Connection);

    DuzGwThread& mSelf;
    DuzGwLibContext* const mpContext;
    DuzGwFd mEpoll;
    std::vector<std::unique_ptr<Connection>> mConnections;
    std::uint64_t mun64NextPollMs = 0;
    std::uint64_t mun64NowNs = 0;
    std::array<std::uint8_t, READ_BUFFER_SIZE> mBuffer;
};

void RxThread::Run()
{
    mEpoll = DuzGwFd(epoll_create1(EPOLL_CLOEXEC));
    epoll_event wake{.events = EPOLLIN, .data = {.ptr = nullptr}};
    epoll_ctl(mEpoll.Get(), EPOLL_CTL_ADD, mSelf.Wake.Fd(), &wake);

    std::uint64_t un64LastMs = DuzGetClock64();
    const DuzGwGuard guard(mpContext);
    while (!mSelf.fStop || !mConnections.empty()) {
        const std::uint64_t un64NowMs = DuzGetClock64();
        if (un64NowMs - un64LastMs >= STALL_MS) {
            DuzGwLibError(
                mpContext,
                "DuzGwLibRxSingleThreadRead WARNING: Was not scheduled, or blocked while waiting for "
                "msg data, for %d msec.\n",
                static_cast<int>(un64NowMs - un64LastMs));
            mpContext->fRediscover = mpContext->fRediscoverInterfaces = true;
            mpContext->un64RediscoverMs = mpContext->un64RediscoverInterfacesMs = un64NowMs;
        }
        un64LastMs = un64NowMs;

        mSelf.fWanted = false;
        mun64NowNs = DuzGwLibClockNs();
        mpContext->fRxWatchesStreams = false;
        mun64NextPollMs = un64NowMs + MAX_WAIT_MS;
        if (std::exchange(mpContext->fNewConnections, false))
            FindNewConnections();
        for (const auto& pConnection : mConnections)
            Serve(*pConnection, un64NowMs);
        std::erase_if(mConnections,
                      [](const auto& pConnection) { return !pConnection->PathOfPeer().fServed; });

        const bool fMore = mSelf.fWanted || std::ranges::any_of(mConnections, [](const auto& pConnection) {
                               return pConnection->CanRead();
                           });
        mSelf.fAwake = fMore;
        const DuzGwRelease released(mpContext);
        Wait(fMore                          ? 0
             : mpContext->fRxWatchesStreams ? MAX_HELD_NS
                                            : (mun64NextPollMs - un64NowMs) * 1'000'000);
        mSelf.fAwake = true;
        for (const auto& pConnection : mConnections) {
            if (pConnection->CanRead())
                Read(*pConnection);
        }
    }
}

void RxThread::Wait(std::uint64_t in_un64Ns)
{
    std::array<epoll_event, 64> Events;
    const timespec limit{static_cast<time_t>(in_un64Ns / 1'000'000'000),
                         static_cast<long>(in_un64Ns % 1'000'000'000)};
    const int nEvents =
        epoll_pwait2(mEpoll.Get(), Events.data(), static_cast<int>(Events.size()), &limit, nullptr);
    if (nEvents < 0 && errno == EINTR)
        DuzGwLibTrace(mpContext, 3, "DuzGwLibRxSingleThreadRead: select() interrupted: errno %d (%s).\n",
                      EINTR, strerrordesc_np(EINTR));
    else if (nEvents < 0) {
        DuzGwLibError(mpContext, "DuzGwLibRxSingleThreadRead: select() failed, errno %d (%s).\n", errno,
                      strerrordesc_np(errno));
        std::this_thread::sleep_for(std::chrono::milliseconds(100));
        return;
    }
    for (int i = 0; i < nEvents; ++i) {
        const auto* const pRegistration =
            static_cast<const Registration*>(Events[static_cast<std::size_t>(i)].data.ptr);
        if (!pRegistration) {
            mSelf.Wake.Clear();
            continue;
        }
        const std::uint32_t un32Events = Events[static_cast<std::size_t>(i)].events;
        Connection& connection = *pRegistration->pConnection;
        const bool fHangup = (un32Events & (EPOLLRDHUP | EPOLLHUP | EPOLLERR)) != 0;
        if (pRegistration == &connection.RxSocket) {
            connection.fReadable = connection.fReadable || fHangup || (un32Events & EPOLLIN) != 0;
            connection.fHangup = connection.fHangup || fHangup;
        } else if (fHangup) {
            connection.un32EndCause = DUZ_GW_CAUSE_CLOSED;
        }
        if ((un32Events & EPOLLOUT) != 0)
            connection.fWritable = true;
    }
}

void RxThread::Read(Connection& io_Connection)
{
    if (!io_Connection.Kept.empty()) {
        std::vector<std::uint8_t>& Kept = io_Connection.Kept;
        Kept.erase(Kept.begin(), Kept.begin() + static_cast<std::ptrdiff_t>(io_Connection.Rx.Process(Kept)));
    }
    bool fCame = false;
    // What is kept comes first: the owner may end the pause at any moment.
    for (int i = 0;
         i < READS_A_TURN && io_Connection.fReadable && io_Connection.Kept.empty() && io_Connection.CanRead();
         ++i)
        fCame = ReadOnce(io_Connection) || fCame;

    // Adapters must answer a poll; a host application shows with anything it sends that it is there.
    if (io_Connection.Rx.fPollReplyCame || (fCame && !mpContext->Params.fDetectAdapters)) {
        DuzGwPath& Path = io_Connection.PathOfPeer();
        const std::uint64_t un64NowMs = DuzGetClock64();
        Path.un64SignOfLifeMs = un64NowMs;
        Path.un64PollSinceMs = 0;
        if (!mpContext->Params.fDetectAdapters)
            Path.un64PollBaseMs = un64NowMs;
        io_Connection.Rx.fPollReplyCame = false;
    }
}

// True when something came.
bool RxThread::ReadOnce(Connection& io_Connection)
{
    DuzGwRxStream& Rx = io_Connection.Rx;
    const std::span<std::uint8_t> Direct = Rx.DirectRoom();
    const std::span<std::uint8_t> Target =
        Direct.empty() ? std::span(mBuffer).first(Rx.ReadAhead(mBuffer.size())) : Direct;
    const ssize_t nRead = recv(io_Connection.RxSocket.nSocket, Target.data(), Target.size(), MSG_DONTWAIT);
    if (nRead > 0) {
        const auto bytes = static_cast<std::size_t>(nRead);
        // Less than there was room for: the rest has yet to come, and is announced when it does.
        io_Connection.fReadable = bytes == Target.size() || io_Connection.fHangup;
        if (!Direct.empty()) {
            Rx.DirectReceived(bytes);
        } else {
            const auto Left = Target.first(bytes).subspan(Rx.Process(Target.first(bytes)));
            io_Connection.Kept.assign(Left.begin(), Left.end());
        }
        return true;
    }
    const int nErrno = errno;
    if (nRead == 0) {
        io_Connection.un32EndCause = DUZ_GW_CAUSE_CLOSED;
    } else if (nErrno == EAGAIN) {
        io_Connection.fReadable = false;
    } else if (nErrno != EINTR) {
        io_Connection.un32EndCause = DUZ_GW_CAUSE_RX_ERROR;
        DuzGwLibError(mpContext, "%s:gw%u socket read failed, result %d, errno %d (%s)\n",
                      io_Connection.Rx.Name(), static_cast<unsigned>(io_Connection.Path),
                      static_cast<int>(nRead), nErrno, strerrordesc_np(nErrno));
    }
    return false;
}

void RxThread::FindNewConnections()
{
    for (const std::shared_ptr<DuzGwPeer>& pPeer : mpContext->Peers) {
        for (std::size_t path = 0; path < pPeer->Paths.size(); ++path) {
            DuzGwPath& Path = pPeer->Paths[path];
            if (!Path.IsOpen())
                continue;
            if (!Path.fServed) {
                Path.fServed = true;
                mConnections.push_back(std::make_unique<Connection>(mpContext, pPeer, path));
            }
            const auto pConnection = std::ranges::find_if(mConnections, [&](const auto& pEach) {
                return pEach->pPeer == pPeer && pEach->Path == path;
            });
            const bool fShared = Path.pRxSocket == Path.pTxSocket;
            Register((*pConnection)->RxSocket, Path.pRxSocket.get(),
                     EPOLLIN | EPOLLRDHUP | EPOLLET | (fShared ? EPOLLOUT : 0u));
            if (!fShared)
                Register((*pConnection)->TxSocket, Path.pTxSocket.get(), EPOLLOUT | EPOLLRDHUP | EPOLLET);
        }
    }
}

void RxThread::Register(Registration& io_Registration, const DuzGwFd* in_pSocket, std::uint32_t in_un32Events)
{
    if (!in_pSocket || io_Registration.nSocket >= 0)
        return;
    io_Registration.nSocket = in_pSocket->Get();
    epoll_event event{.events = in_un32Events, .data = {.ptr = &io_Registration}};
    if (epoll_ctl(mEpoll.Get(), EPOLL_CTL_ADD, in_pSocket->Get(), &event) != 0)
        io_Registration.pConnection->un32EndCause = DUZ_GW_CAUSE_RX_ERROR;
}

void RxThread::Serve(Connection& io_Connection, std::uint64_t in_un64NowMs)
{
    DuzGwPeer& Peer = *io_Connection.pPeer;
    DuzGwPath& Path = io_Connection.PathOfPeer();

    if (!Peer.IsPathEnabled(io_Connection.Path)) {
        Path.un32DownCause = DUZ_GW_CAUSE_DISABLED;
        DuzGwLibClosePath(mpContext, &Peer, io_Connection.Path, DUZ_GW_CAUSE_DISABLED);
    } else if (io_Connection.Rx.FailureCause() != DUZ_GW_CAUSE_UNKNOWN) {
        Path.un32DownCause = io_Connection.Rx.FailureCause();
        DuzGwLibClosePath(mpContext, &Peer, io_Connection.Path, Path.un32DownCause);
    } else if (io_Connection.un32EndCause != DUZ_GW_CAUSE_UNKNOWN) {
        DuzGwLibClosePath(mpContext, &Peer, io_Connection.Path, io_Connection.un32EndCause);
    } else if (io_Connection.Rx.IsClosedByOwner() || mSelf.fStop) {
        DuzGwLibClosePath(mpContext, &Peer, io_Connection.Path, DUZ_GW_CAUSE_UNKNOWN);
    }
    if (Path.fClose) {
        if (!Path.Tx.fWriting)
            Close(io_Connection);
        return;
    }

    if (Path.IsUp() && !io_Connection.fUp)
        ReportState(io_Connection, true);
    if (std::exchange(io_Connection.fWritable, false))
        Path.Tx.fWritable = true;
    if (std::exchange(io_Connection.Rx.fPollCame, false))
        Path.Tx.fReplyPending = true;
    Poll(io_Connection, in_un64NowMs);
    if (Path.Tx.un64LastHeldNs + STREAM_END_NS > mun64NowNs)
        mpContext->fRxWatchesStreams = true;
    for (int i = 0; i < WRITES_A_TURN && Path.Tx.un64HeldSinceNs + MAX_HELD_NS <= mun64NowNs &&
                    DuzGwLibCheckTxWriteNeeded(Peer, io_Connection.Path);
         ++i)
        DuzGwLibTxWriteNow(mpContext, Peer, io_Connection.Path);
    TellRoom(Peer);
}

void RxThread::Poll(Connection& io_Connection, std::uint64_t in_un64NowMs)
{
    const DuzGwPeer& Peer = *io_Connection.pPeer;
    DuzGwPath& Path = io_Connection.PathOfPeer();
    const bool fLocal = !mpContext->Params.fDetectAdapters && Peer.un32Build > LOCAL_POLL_BUILD &&
                        Peer.Paths[0].un32Address == DUZ_GW_LOOPBACK;
    const std::uint32_t un32DelayMs = Peer.Redundancy.un32PollDelayMs;
    if (un32DelayMs == 0 || !Path.IsTxOpen())
        return;
    const std::uint64_t un64DueMs = Path.un64PollBaseMs + (fLocal ? LOCAL_POLL_DELAY_MS : un32DelayMs);
    if (in_un64NowMs < un64DueMs) {
        mun64NextPollMs = std::min(mun64NextPollMs, un64DueMs);
        return;
    }
    Path.Tx.fPollPending = true;
    Path.un64PollBaseMs = in_un64NowMs;
    if (Path.un64PollSinceMs == 0)
        Path.un64PollSinceMs = in_un64NowMs;
}

void RxThread::TellRoom(DuzGwPeer& io_Peer)
{
    DuzGwTxQueue& Queue = io_Peer.TxQueue;
    if (!Queue.fWasFull || Queue.Used() > DUZ_GW_TX_SLOTS / 2)
        return;
    Queue.fWasFull = false;
    const _DUZ_GW_CALLBACKS& Callbacks = mpContext->Params.Callbacks;
    if (!Callbacks.pFctTxReady)
        return;
    const DuzGwRelease released(mpContext);
    Callbacks.pFctTxReady(Callbacks.pContext, io_Peer.hPeer);
}

// Tells the owner that a path came up or went down.
void RxThread::ReportState(Connection& io_Connection, bool in_fUp)
{
    DuzGwPeer& Peer = *io_Connection.pPeer;
    DuzGwPath& Path = io_Connection.PathOfPeer();
    Path.fReportedUp = in_fUp;
    Peer.fReported = true;
    Peer.TxQueue.fWindowHeld = true;
    Peer.TxQueue.Teller.Set();
    // The callback sees copies: a datagram may bring a new record meanwhile.
    const _DUZ_GW_ADAPTER_RECORD AdapterRecord = Peer.AdapterRecord;
    const _DUZ_GW_HOST_RECORD HostRecord = Peer.HostRecord;
    const bool fGw0Up = Peer.Paths[0].fReportedUp;
    const bool fGw1Up = Peer.Paths[1].fReportedUp;
    const std::uint32_t un32Cause = Path.un32DownCause;
    {
        const DuzGwRelease released(mpContext);
        DuzGwLibTrace(mpContext, 4, "DuzGwLibTxThread %s : Passing peer gw%d state (%s) to upper layer",
                      io_Connection.Rx.Name(), static_cast<int>(io_Connection.Path),
                      in_fUp ? "Connected" : "Disconnected");
        const _DUZ_GW_CALLBACKS& Callbacks = mpContext->Params.Callbacks;
        Callbacks.pFctUpDownHandler(
            Callbacks.pContext, Peer.hPeer,
            mpContext->Params.fDetectAdapters ? static_cast<const void*>(&AdapterRecord) : &HostRecord,
            fGw0Up, fGw1Up, un32Cause);
    }
    Peer.AdapterRecord.un8One = 0;
    Peer.HostRecord.un8One = 0;
    Peer.TxQueue.Window.Clear();
    Peer.TxQueue.un32QueuedBefore = Peer.TxQueue.Used();
    Peer.TxQueue.fWindowHeld = false;
    Peer.TxQueue.Teller.Clear();
    io_Connection.fUp = in_fUp;
}

void RxThread::Close(Connection& io_Connection)
{
    DuzGwPeer& Peer = *io_Connection.pPeer;
    DuzGwPath& Path = io_Connection.PathOfPeer();
    const int nPath = static_cast<int>(io_Connection.Path);
    {
        // What has come still counts: the peer may take it for delivered.
        const DuzGwRelease released(mpContext);
        io_Connection.Rx.BeginEnd();
        io_Connection.fReadable = true;
        io_Connection.un32EndCause = DUZ_GW_CAUSE_UNKNOWN; // it may have been the end of the other direction
        for (int i = 0; i < MAX_LAST_TURNS && io_Connection.CanRead(); ++i)
            Read(io_Connection);
        io_Connection.Rx.End();
    }

    DuzGwLibTrace(mpContext, 4, "DuzGwLibRxSocketClose %s:gw%d Closing socket", Peer.strName.c_str(), nPath);
    if (Path.IsTxOpen())
        DuzGwLibTrace(mpContext, 4, "DuzGwLibTxThread %s : Closing gw%d Tx socket", Peer.strName.c_str(),
                      nPath);
    const std::uint64_t un64NowMs = DuzGetClock64();
    Path.pRxSocket = nullptr;
    Path.pTxSocket = nullptr;
    Path.un64RxAcceptedMs = 0;
    Path.un64LastHeardMs = 0;
    Path.un64PollSinceMs = 0;
    Path.un64TxClosedMs = Path.un64DownSinceMs = un64NowMs;
    DuzGwLibResetActiveGateway(Peer);
    DuzGwLibTxClosed(mpContext, Peer, io_Connection.Path);
    if (mpContext->un64RediscoverMs == 0)
        mpContext->un64RediscoverMs = un64NowMs;
    if (mpContext->un64RediscoverInterfacesMs == 0)
        mpContext->un64RediscoverInterfacesMs = un64NowMs;

    if (Path.fReportedUp)
        ReportState(io_Connection, false);
    if (!Peer.Paths[0].fReportedUp && !Peer.Paths[1].fReportedUp)
        Peer.fPaused = false;
    Path.un32DownCause = DUZ_GW_CAUSE_UNKNOWN;
    Path.fClose = false;
    Path.fServed = false;
    DUZ_EVENT_SET(mpContext->hPathClosed);
    DuzGwLibWakeConnectThread(mpContext);
    DuzGwLibWakeThread(mpContext, DuzGwThreadId::Accept);
    TellRoom(Peer);
}

} // namespace

std::uint32_t DuzGwLibRxSingleThreadRead(void* in_pThread)
{
    DuzGwThread& Self = *static_cast<DuzGwThread*>(in_pThread);
    DuzGwLibTrace(Self.pContext, 8, "DuzGwLibRxSingleThreadRead started");
    const auto pThread = std::make_unique<RxThread>(Self);
    pThread->Run();
    DuzGwLibTrace(Self.pContext, 8, "DuzGwLibRxSingleThreadRead terminated");
    return DUZ_RESULT_OK;
}
