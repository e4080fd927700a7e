#include "GwHandshake.h"

#include "GwContext.h"
#include "GwSockets.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>

namespace {

constexpr std::uint64_t STEP_TIMEOUT_MS = 1000;

} // namespace

DuzGwHandshake::DuzGwHandshake(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address,
                               std::uint16_t in_un16Port)
    : mpContext(in_pContext), mun32Address(in_un32Address), mun16Port(in_un16Port)
{
    char szAddress[64];
    DuzGwLibAddressText(in_un32Address, szAddress);
    mstrTarget = std::string("DuzGwLibConnectTo '") + szAddress + ':' + std::to_string(in_un16Port) + '\'';
    Enter(State::Connecting, 0, 0);
    Connect();
}

DuzGwHandshake::DuzGwHandshake(DuzGwLibContext* in_pContext, DuzGwFd&& io_Accepted,
                               std::uint32_t in_un32Source)
    : mpContext(in_pContext), mSocket(std::move(io_Accepted)), mun32Address(in_un32Source)
{
    DuzGwLibTrace(mpContext, 2, "DuzGwLibAcceptPeer: Reading sizeof remote info...");
    Enter(State::ReadingLength, 4, 4);
}

void DuzGwHandshake::Enter(State in_State, std::size_t in_BufferSize, std::size_t in_Wanted)
{
    mState = in_State;
    mun64DeadlineMs = DuzGetClock64() + STEP_TIMEOUT_MS;
    mBytes.assign(in_BufferSize, 0);
    mWanted = in_Wanted;
    mDone = 0;
}

void DuzGwHandshake::Fail(int in_nErrno)
{
    switch (mState) {
    case State::Connecting:
        DuzGwLibErrnoError(mpContext, in_nErrno, "%s: connect timed-out", mstrTarget.c_str());
        break;
    case State::Writing:
        DuzGwLibErrnoError(mpContext, in_nErrno, "%s: write gwp packet failed", mstrTarget.c_str());
        break;
    case State::ReadingWord:
        DuzGwLibErrnoError(mpContext, in_nErrno, "%s: read pid failed", mstrTarget.c_str());
        break;
    default:
        DuzGwLibErrnoError(mpContext, in_nErrno, "DuzGwLibAcceptPeer: failed to read gw packet (read %d)",
                           static_cast<int>(mDone));
        break;
    }
    mSocket.Close();
    mState = State::Failed;
}

void DuzGwHandshake::Connect()
{
    mSocket = DuzGwFd(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    if (!mSocket.IsOpen()) {
        DuzGwLibErrnoError(mpContext, errno, "%s: socket() failed", mstrTarget.c_str());
        mState = State::Failed;
        return;
    }
    // Refused options are logged; the connection works without them.
    if (!mpContext->Params.fUseTCPNagle)
        DuzGwLibSetOption(mpContext, mSocket, {IPPROTO_TCP, TCP_NODELAY, "TCP_NODELAY"}, 1, mstrTarget);
    DuzGwLibSetBuffers(mpContext, mSocket, mstrTarget);

    const sockaddr_in address = DuzGwLibSocketAddress(mun32Address, mun16Port);
    if (connect(mSocket.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof(address)) != 0 &&
        errno != EINPROGRESS)
        Fail(errno);
}

void DuzGwHandshake::FinishConnect()
{
    pollfd awaited = Awaited();
    if (poll(&awaited, 1, 0) <= 0)
        return;
    int nError = 0;
    socklen_t size = sizeof(nError);
    getsockopt(mSocket.Get(), SOL_SOCKET, SO_ERROR, &nError, &size);
    // The kernel may have given the connection the very port that it tries to reach. With nobody listening
    // there it is then connected to itself.
    sockaddr_in local{};
    size = sizeof(local);
    getsockname(mSocket.Get(), reinterpret_cast<sockaddr*>(&local), &size);
    if (LoadBe32(&local.sin_addr) == mun32Address && LoadBe16(&local.sin_port) == mun16Port)
        nError = ECONNREFUSED;

    if (nError != 0)
        Fail(nError);
    else
        Introduce();
}

void DuzGwHandshake::Introduce()
{
    if (mpContext->Params.fWaitConnections) {
        const std::span<const std::uint8_t> Own = DuzGwLibOwnRecord(mpContext);
        Enter(State::Writing, 4 + Own.size(), 4 + Own.size());
        // An address may be added to the record at any time.
        const DuzGwGuard guard(mpContext);
        StoreBe32(mBytes.data(), static_cast<std::uint32_t>(Own.size()));
        std::ranges::copy(Own, mBytes.begin() + 4);
    } else if (mpContext->Params.fDetectAdapters) {
        Enter(State::ReadingWord, 4, 4);
    } else {
        mState = State::Done;
    }
}

// Moves what can be moved of the wanted bytes, in the direction of the state.
void DuzGwHandshake::Transfer()
{
    while (mDone < mWanted) {
        std::uint8_t* const pRest = &mBytes[mDone];
        const ssize_t nMoved = mState == State::Writing
                                   ? send(mSocket.Get(), pRest, mWanted - mDone, MSG_NOSIGNAL | MSG_DONTWAIT)
                                   : recv(mSocket.Get(), pRest, mWanted - mDone, MSG_DONTWAIT);
        if (nMoved > 0)
            mDone += static_cast<std::size_t>(nMoved);
        else if (nMoved == 0)
            return Fail(0);
        else if (errno == EAGAIN)
            return;
        else if (errno != EINTR)
            return Fail(errno);
    }
    if (mState != State::ReadingLength) {
        mState = State::Done;
        return;
    }
    const std::uint32_t un32Size = LoadBe32(mBytes.data());
    if (un32Size > DUZ_GW_MAX_DATAGRAM)
        return Fail(0);
    DuzGwLibTrace(mpContext, 2, "DuzGwLibAcceptPeer: Reading remote %s info (%d bytes)...",
                  mpContext->Params.fDetectAdapters ? "adapter" : "host", static_cast<int>(un32Size));
    Enter(State::ReadingRecord, DUZ_GW_MAX_DATAGRAM, un32Size);
    Transfer();
}

DuzGwHandshake::State DuzGwHandshake::Step()
{
    if (mState == State::Connecting)
        FinishConnect();
    if (mState != State::Connecting && mState != State::Done && mState != State::Failed)
        Transfer();
    if (mState != State::Done && mState != State::Failed && DuzGetClock64() >= mun64DeadlineMs)
        Fail(ETIMEDOUT);
    return mState;
}

pollfd DuzGwHandshake::Awaited() const
{
    const bool fOut = mState == State::Connecting || mState == State::Writing;
    return {.fd = mSocket.Get(), .events = static_cast<short>(fOut ? POLLOUT : POLLIN), .revents = 0};
}
