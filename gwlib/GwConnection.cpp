#include "GwConnection.h"

#include "GwTx.h"

#include <algorithm>
#include <chrono>
#include <thread>

void DuzGwLibInstallConnection(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path,
                               DuzGwFd&& io_Socket, bool in_fAccepted)
{
    DuzGwPath& Path = io_Peer.Paths[in_Path];
    const auto pSocket = std::make_shared<const DuzGwFd>(std::move(io_Socket));
    const bool fSeparate = io_Peer.CnxMode == DuzGwCnxMode::Separate;
    if (in_fAccepted || !fSeparate)
        Path.pRxSocket = pSocket;
    if (!in_fAccepted || !fSeparate)
        Path.pTxSocket = pSocket;

    const std::uint64_t un64NowMs = DuzGetClock64();
    Path.un64LastHeardMs = Path.un64SignOfLifeMs = un64NowMs;
    if (in_fAccepted)
        Path.un64RxAcceptedMs = un64NowMs;
    Path.un64PollBaseMs = 0;
    Path.un64PollSinceMs = 0;
    DuzGwLibResetActiveGateway(io_Peer);
    in_pContext->fNewConnections = true;
    DuzGwLibWakeRxThread(in_pContext);
    // It supervises the connection from now on.
    DuzGwLibWakeThread(in_pContext, DuzGwThreadId::Discover);
}

bool DuzGwLibClosePath(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer, std::size_t in_Path,
                       std::uint32_t in_un32Cause)
{
    DuzGwPath& Path = in_pPeer->Paths[in_Path];
    if (!Path.IsOpen())
        return false;
    if (Path.un32DownCause == DUZ_GW_CAUSE_UNKNOWN)
        Path.un32DownCause = in_un32Cause;
    if (!Path.fClose) {
        // What the owner has sent before it closes a path doesn't wait for more.
        if (Path.Tx.un64HeldSinceNs != 0 &&
            (in_un32Cause == DUZ_GW_CAUSE_UNKNOWN || in_un32Cause == DUZ_GW_CAUSE_DISABLED))
            DuzGwLibTxWriteNow(in_pContext, *in_pPeer, in_Path);
        Path.fClose = true;
        // The other path takes over what this one has not written yet.
        DuzGwLibResetActiveGateway(*in_pPeer);
        DuzGwLibWakeRxThread(in_pContext);
    }
    return true;
}

namespace {

// A write of the Rx thread that runs right now has taken what was there when it began. What the owner has
// sent since would be lost with the path.
void WriteTheRest(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path)
{
    const DuzGwTxStream& Tx = io_Peer.Paths[in_Path].Tx;
    const std::uint64_t un64EndMs = DuzGetClock64() + 100;
    while (Tx.fWriting && DuzGetClock64() < un64EndMs) {
        const DuzGwRelease released(in_pContext);
        std::this_thread::sleep_for(std::chrono::microseconds(50));
    }
    // Until all is written or the socket is full.
    while (DuzGwLibCheckTxWriteNeeded(io_Peer, in_Path))
        DuzGwLibTxWriteNow(in_pContext, io_Peer, in_Path);
}

} // namespace

void DuzGwLibDisconnectPeer(DuzGwLibContext* in_pContext, const std::shared_ptr<DuzGwPeer>& in_pPeer)
{
    in_pPeer->fDestroying = true;
    for (std::size_t path = 0; path < in_pPeer->Paths.size(); ++path)
        WriteTheRest(in_pContext, *in_pPeer, path);
    DuzGwLibWakeConnectThread(in_pContext);
    while (!in_pPeer->IsIdle()) {
        for (std::size_t path = 0; path < in_pPeer->Paths.size(); ++path)
            DuzGwLibClosePath(in_pContext, in_pPeer.get(), path, DUZ_GW_CAUSE_UNKNOWN);
        if (!in_pContext->Threads[static_cast<std::size_t>(DuzGwThreadId::Rx)].hThread) {
            // Connections were made, but the thread that serves them never started.
            for (DuzGwPath& Path : in_pPeer->Paths)
                Path.pRxSocket = Path.pTxSocket = nullptr;
        }
        DUZ_EVENT_RESET(in_pContext->hPathClosed);
        const DuzGwRelease released(in_pContext);
        DUZ_EVENT_WAIT(in_pContext->hPathClosed, 100);
    }
    DuzGwLibTxQueueConsume(in_pContext, *in_pPeer);
    DuzGwLibTrace(in_pContext, 8, "DuzGwLibConnectThread %s terminated", in_pPeer->strName.c_str());
}

std::uint64_t DuzGwLibTcpSilenceMs(const DuzGwPeer& in_Peer, std::size_t in_Path, std::uint64_t in_un64NowMs)
{
    const DuzGwPath& Path = in_Peer.Paths[in_Path];
    const std::uint64_t un64SinceMs = Path.un64PollSinceMs;
    const std::uint64_t un64LifeMs = Path.un64SignOfLifeMs;
    if (in_Peer.fPaused || un64SinceMs == 0 || un64SinceMs >= in_un64NowMs || un64LifeMs >= in_un64NowMs)
        return 0;
    // The peer had to say nothing before it was polled. So with long pauses between polls only part of the
    // silence counts: twice the time that it had to answer.
    return std::min(in_un64NowMs - un64LifeMs, 2 * (in_un64NowMs - un64SinceMs));
}

void DuzGwLibRestartRedundancy(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer)
{
    DuzGwLibResetActiveGateway(*in_pPeer);
    for (DuzGwPath& Path : in_pPeer->Paths)
        Path.un64PollBaseMs = 0;
    DuzGwLibWakeRxThread(in_pContext);
    DuzGwLibWakeThread(in_pContext, DuzGwThreadId::Discover);
}

DUZ_RESULT DuzGwLibPausePeer(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer, bool in_fPause)
{
    const DuzGwGuard guard(in_hGwLib);
    DuzGwPeer* const pPeer = DuzGwLibFindPeer(in_hGwLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_INVALID_HANDLE;
    if (pPeer->fPaused == in_fPause)
        return DUZ_RESULT_OK;
    pPeer->fPaused = in_fPause;
    if (!in_fPause) {
        // What the peer answered meanwhile is yet to be read.
        for (DuzGwPath& Path : pPeer->Paths) {
            Path.un64PollSinceMs = 0;
            Path.un64SignOfLifeMs = DuzGetClock64();
        }
        DuzGwLibWakeRxThread(in_hGwLib);
    }
    return DUZ_RESULT_OK;
}
