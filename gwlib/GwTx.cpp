#include "GwTx.h"

#include <sys/socket.h>
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <ctime>
#include <span>
#include <utility>

namespace {

// Larger messages leave straight from their buffers; smaller ones are cheaper to copy than to list.
constexpr std::uint32_t MAX_COPIED = 1024;
constexpr std::uint32_t MAX_WRITE = 0x40000;
constexpr std::uint64_t STREAM_GAP_NS = 10'000;
constexpr std::uint32_t HELD_BYTES = 0x4000;

enum class PieceKind : std::uint8_t { RestOfUnit, Header, Poll, PollReply, Message };

struct Piece {
    const void* pData;
    std::uint32_t un32Size;
    PieceKind Kind;
};

// Everything queued, a header for each batch, the rest of an earlier batch, and the polls.
constexpr std::size_t MAX_HEADERS = DUZ_GW_TX_SLOTS / DUZ_GW_MAX_BATCH + 2;
constexpr std::size_t MAX_PIECES = DUZ_GW_TX_SLOTS + MAX_HEADERS + 3;

union PollUnit {
    std::array<std::uint8_t, sizeof(DuzGwMultiHeader)> aun8Host;
    DuzGwAdapterPoll Adapter;
};

} // namespace

// What one write consists of. Belongs to the thread that set fWriting.
struct DuzGwTxBuffer {
    std::array<Piece, MAX_PIECES> Pieces;
    std::array<DuzGwMultiHeader, MAX_HEADERS> Headers;
    PollUnit Poll;
    PollUnit PollReply;
    std::array<iovec, MAX_PIECES> Vectors;
    std::array<std::uint8_t, 0x10000> Copies;
};

namespace {

// Adapters get bare images and a poll of their own.
bool IsAdapterFraming(const DuzGwLibContext* in_pContext)
{
    return in_pContext->Params.un32GwDiscoveryId == DuzGwPacketId("GWDI");
}

bool CarriesMessages(const DuzGwPeer& in_Peer, std::size_t in_Path)
{
    const DuzGwPath& Path = in_Peer.Paths[in_Path];
    const std::uint8_t un8Active = in_Peer.TxQueue.un8ActiveGateway;
    return Path.fReportedUp && Path.IsTxOpen() && !Path.fClose &&
           (un8Active == DUZ_GW_NO_GATEWAY || un8Active == in_Path ||
            in_Peer.Redundancy.un32PollDelayMs == 0);
}

std::uint32_t DuzGwLibPrepareTCPPollingData(const DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer,
                                            bool in_fReply, PollUnit& out_Unit)
{
    if (!IsAdapterFraming(in_pContext)) {
        out_Unit.aun8Host.fill(in_fReply ? 0xFF : 0);
        return sizeof(out_Unit.aun8Host);
    }
    const std::uint64_t un64HostId = in_pContext->Params.un64PollHostCtxId;
    out_Unit.Adapter = {
        .aun8Zero = {},
        .un32BodyLength = 32,
        .un32MsgId = DUZ_GW_ADAPTER_POLL_ID,
        .un32Zero = 0,
        .aun32HostId = {static_cast<std::uint32_t>(un64HostId >> 32), static_cast<std::uint32_t>(un64HostId)},
        .un32NetworkDownDelayMs = in_Peer.Redundancy.un32NetworkDownDelayMs,
        .un32AdapterDownDelayMs = in_Peer.Redundancy.un32AdapterDownDelayMs,
        .un32PollDelayMs = in_Peer.Redundancy.un32PollDelayMs,
        .un32PreferredGateway = in_Peer.Redundancy.un32PreferredGateway};
    return sizeof(out_Unit.Adapter);
}

// The pieces of the next write, in stream order: what was begun, then polls, then new batches.
std::span<const Piece> Collect(const DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path)
{
    DuzGwTxQueue& Queue = io_Peer.TxQueue;
    DuzGwTxStream& Tx = io_Peer.Paths[in_Path].Tx;
    DuzGwTxBuffer& Buffer = *Tx.pBuffer;
    const bool fBare = IsAdapterFraming(in_pContext);
    std::size_t nPieces = 0;
    std::size_t nHeaders = 0;
    std::uint32_t un32Total = 0;
    std::uint32_t un32Next = Tx.un32Position;

    const auto add = [&](const void* pData, std::uint32_t un32Size, PieceKind Kind) {
        Buffer.Pieces[nPieces++] = {pData, un32Size, Kind};
        un32Total += un32Size;
    };
    const auto addMessage = [&] {
        const _DUZ_GW_TX_ENTRY& Entry = Queue.Slot(un32Next);
        const std::uint32_t un32Skip = un32Next == Tx.un32Position ? Tx.un32Offset : 0;
        add(static_cast<const std::uint8_t*>(Entry.pMsg) + un32Skip, Entry.un32Size - un32Skip,
            PieceKind::Message);
        ++un32Next;
    };

    if (Tx.un32UnitSize != 0)
        add(&Tx.aun8Unit[Tx.un32UnitWritten], Tx.un32UnitSize - Tx.un32UnitWritten, PieceKind::RestOfUnit);
    const std::uint32_t un32Begun = fBare ? (Tx.un32Offset != 0) : Tx.un32Announced;
    for (std::uint32_t i = 0; i < un32Begun && un32Total < MAX_WRITE; ++i)
        addMessage();
    if (un32Next - Tx.un32Position < un32Begun)
        return std::span(Buffer.Pieces).first(nPieces);

    if (Tx.fReplyPending)
        add(&Buffer.PollReply, DuzGwLibPrepareTCPPollingData(in_pContext, io_Peer, true, Buffer.PollReply),
            PieceKind::PollReply);
    if (Tx.fPollPending)
        add(&Buffer.Poll, DuzGwLibPrepareTCPPollingData(in_pContext, io_Peer, false, Buffer.Poll),
            PieceKind::Poll);

    if (!CarriesMessages(io_Peer, in_Path))
        return std::span(Buffer.Pieces).first(nPieces);
    while (un32Next != Queue.un32Write && un32Total < MAX_WRITE) {
        const std::uint32_t un32Count = std::min(Queue.un32Write - un32Next, DUZ_GW_MAX_BATCH);
        if (!fBare) {
            DuzGwMultiHeader& Header = Buffer.Headers[nHeaders++];
            Header = {};
            Header.un32Count = un32Count;
            for (std::uint32_t i = 0; i < un32Count; ++i)
                Header.aun32Sizes[i] = Queue.Slot(un32Next + i).un32Size;
            add(&Header, sizeof(Header), PieceKind::Header);
        }
        for (std::uint32_t i = 0; i < un32Count && un32Total < MAX_WRITE; ++i)
            addMessage();
    }
    return std::span(Buffer.Pieces).first(nPieces);
}

// Small pieces side by side in one vector, large ones where they lie.
std::span<iovec> Gather(DuzGwTxBuffer& io_Buffer, std::span<const Piece> in_Pieces)
{
    std::size_t nVectors = 0;
    std::size_t nCopied = 0;
    bool fLastIsCopy = false;
    for (const Piece& piece : in_Pieces) {
        const bool fCopy =
            piece.un32Size <= MAX_COPIED && nCopied + piece.un32Size <= io_Buffer.Copies.size();
        if (!fCopy) {
            io_Buffer.Vectors[nVectors++] = {const_cast<void*>(piece.pData), piece.un32Size};
        } else {
            std::uint8_t* const pCopy = &io_Buffer.Copies[nCopied];
            std::memcpy(pCopy, piece.pData, piece.un32Size);
            nCopied += piece.un32Size;
            if (fLastIsCopy)
                io_Buffer.Vectors[nVectors - 1].iov_len += piece.un32Size;
            else
                io_Buffer.Vectors[nVectors++] = {pCopy, piece.un32Size};
        }
        fLastIsCopy = fCopy;
    }
    return std::span(io_Buffer.Vectors).first(nVectors);
}

void KeepRestOfUnit(DuzGwTxStream& io_Tx, const Piece& in_Piece, std::uint32_t in_un32Written)
{
    if (in_un32Written == in_Piece.un32Size)
        return;
    std::memcpy(io_Tx.aun8Unit.data(), in_Piece.pData, in_Piece.un32Size);
    io_Tx.un32UnitSize = in_Piece.un32Size;
    io_Tx.un32UnitWritten = in_un32Written;
}

void Account(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path,
             std::span<const Piece> in_Pieces, std::size_t in_Written)
{
    DuzGwTxStream& Tx = io_Peer.Paths[in_Path].Tx;
    const int nPath = static_cast<int>(in_Path);
    for (const Piece& piece : in_Pieces) {
        if (in_Written == 0)
            break;
        const auto un32Taken = static_cast<std::uint32_t>(std::min<std::size_t>(in_Written, piece.un32Size));
        in_Written -= un32Taken;
        switch (piece.Kind) {
        case PieceKind::RestOfUnit:
            Tx.un32UnitWritten += un32Taken;
            if (Tx.un32UnitWritten == Tx.un32UnitSize)
                Tx.un32UnitSize = Tx.un32UnitWritten = 0;
            break;
        case PieceKind::Header:
            Tx.un32Announced = static_cast<const DuzGwMultiHeader*>(piece.pData)->un32Count;
            KeepRestOfUnit(Tx, piece, un32Taken);
            DuzGwLibTrace(in_pContext, 2, "%s : Finished sending MultiMsgHeader to gw%d",
                          io_Peer.strName.c_str(), nPath);
            break;
        case PieceKind::PollReply:
            Tx.fReplyPending = false;
            KeepRestOfUnit(Tx, piece, un32Taken);
            DuzGwLibTrace(in_pContext, 2, "%s : Finished sending TCP Poll Reply to gw%d",
                          io_Peer.strName.c_str(), nPath);
            break;
        case PieceKind::Poll:
            Tx.fPollPending = false;
            KeepRestOfUnit(Tx, piece, un32Taken);
            DuzGwLibTrace(in_pContext, 2, "%s : Finished sending TCP Polling to gw%d",
                          io_Peer.strName.c_str(), nPath);
            break;
        case PieceKind::Message:
            if (un32Taken < piece.un32Size) {
                Tx.un32Offset += un32Taken;
                break;
            }
            Tx.un32Offset = 0;
            ++Tx.un32Position;
            if (Tx.un32Announced != 0)
                --Tx.un32Announced;
            break;
        }
    }
}

void DuzGwLibUpdateGwUsed(DuzGwPeer& io_Peer)
{
    DuzGwTxQueue& Queue = io_Peer.TxQueue;
    if (!io_Peer.fUdpPolled || Queue.un8ActiveGateway != DUZ_GW_NO_GATEWAY || !Queue.fAnyDone)
        return;
    const std::size_t preferred = io_Peer.Redundancy.un32PreferredGateway == 0 ? 0 : 1;
    for (const std::size_t path : {preferred, 1 - preferred}) {
        if (io_Peer.Paths[path].fReportedUp && !io_Peer.Paths[path].fClose) {
            Queue.un8ActiveGateway = static_cast<std::uint8_t>(path);
            return;
        }
    }
}

// While a path closes, messages may be passed that nobody has written. The owner sends them again when it
// hears of the closing.
bool IsWindowHeld(const DuzGwPeer& in_Peer)
{
    return in_Peer.TxQueue.fWindowHeld || in_Peer.Paths[0].fClose || in_Peer.Paths[1].fClose;
}

void FreeDone(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer)
{
    DuzGwTxQueue& Queue = io_Peer.TxQueue;
    const std::uint32_t un32Done = std::min(io_Peer.Paths[0].Tx.un32Position - Queue.un32Done,
                                            io_Peer.Paths[1].Tx.un32Position - Queue.un32Done);
    if (un32Done == 0)
        return;
    // What both ends' socket buffers may hold: the system doubles the size that is asked for.
    const std::uint32_t un32WindowLimit =
        2 * (DUZ_GW_SEND_BUFFER + 512u) + 2 * (io_Peer.un16ReceiveWindow + 512u);
    const bool fHeld = IsWindowHeld(io_Peer);
    for (std::uint32_t i = 0; i < un32Done; ++i, ++Queue.un32Done) {
        const _DUZ_GW_TX_ENTRY& Entry = Queue.Slot(Queue.un32Done);
        if (Queue.un32QueuedBefore > 0)
            --Queue.un32QueuedBefore;
        else if (!fHeld)
            Queue.Window.Append(Entry.un32Sequence, Entry.un32Size, un32WindowLimit);
        if (Entry.fFreeAfterSend)
            in_pContext->Lock.MsgsToFree.push_back(Entry.pMsg);
    }
    Queue.fAnyDone = true;
    DuzGwLibUpdateGwUsed(io_Peer);
    // At half, so that the owner is not called for every single slot.
    if (Queue.fWasFull && Queue.Used() <= DUZ_GW_TX_SLOTS / 2)
        DuzGwLibWakeRxThread(in_pContext);
}

// An owner that sends one message right after the other would pay a system call for each. So from the second
// on they are held back until there are some, or until the Rx thread finds that they have waited long enough.
// A request after a pause still leaves at once.
bool HoldBack(DuzGwTxStream& io_Tx, std::uint32_t in_un32Bytes)
{
    const std::uint64_t un64NowNs = DuzGwLibClockNs();
    const bool fStream = un64NowNs - std::exchange(io_Tx.un64LastSendNs, un64NowNs) < STREAM_GAP_NS;
    io_Tx.un32HeldBytes += in_un32Bytes;
    if (!fStream || io_Tx.un32HeldBytes >= HELD_BYTES)
        return false;
    io_Tx.un64LastHeldNs = un64NowNs;
    if (io_Tx.un64HeldSinceNs == 0)
        io_Tx.un64HeldSinceNs = un64NowNs;
    return true;
}

} // namespace

void DuzGwTxBufferDelete::operator()(DuzGwTxBuffer* in_pBuffer) const
{
    delete in_pBuffer;
}

std::uint64_t DuzGwLibClockNs()
{
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC, &now);
    return static_cast<std::uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(now.tv_nsec);
}

bool DuzGwLibCheckTxWriteNeeded(const DuzGwPeer& in_Peer, std::size_t in_Path)
{
    const DuzGwPath& Path = in_Peer.Paths[in_Path];
    const DuzGwTxStream& Tx = Path.Tx;
    return Path.IsTxOpen() && !Path.fClose && !Tx.fWriting && Tx.fWritable &&
           (Tx.HoldsMessages() || Tx.un32UnitSize != 0 || Tx.fPollPending || Tx.fReplyPending ||
            (Tx.un32Position != in_Peer.TxQueue.un32Write && CarriesMessages(in_Peer, in_Path)));
}

void DuzGwLibTxWriteNow(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path)
{
    DuzGwPath& Path = io_Peer.Paths[in_Path];
    DuzGwTxStream& Tx = Path.Tx;
    if (!DuzGwLibCheckTxWriteNeeded(io_Peer, in_Path))
        return;
    if (!Tx.pBuffer)
        Tx.pBuffer.reset(new DuzGwTxBuffer);
    const std::span<const Piece> Pieces = Collect(in_pContext, io_Peer, in_Path);
    const int nSocket = Path.pTxSocket->Get();

    // Taken back before the write: the Rx thread may hear that there is room again while it still runs.
    Tx.fWritable = false;
    Tx.fWriting = true;
    Tx.un64HeldSinceNs = 0;
    Tx.un32HeldBytes = 0;
    std::size_t nWanted = 0;
    ssize_t nWritten = 0;
    int nErrno = 0;
    {
        const DuzGwRelease released(in_pContext);
        const std::span<iovec> Vectors = Gather(*Tx.pBuffer, Pieces);
        for (const iovec& vector : Vectors)
            nWanted += vector.iov_len;
        msghdr message{};
        message.msg_iov = Vectors.data();
        message.msg_iovlen = Vectors.size();
        nWritten = sendmsg(nSocket, &message, MSG_NOSIGNAL | MSG_DONTWAIT);
        nErrno = errno;
    }
    Tx.fWriting = false;

    if (nWritten >= 0) {
        Tx.fWritable = Tx.fWritable || static_cast<std::size_t>(nWritten) == nWanted;
        Account(in_pContext, io_Peer, in_Path, Pieces, static_cast<std::size_t>(nWritten));
    } else if (nErrno == EINTR) {
        Tx.fWritable = true;
    } else if (nErrno != EAGAIN) {
        DuzGwLibTrace(in_pContext, 5,
                      "%s: DuzGwLibTxWriteNow: write failed on gw%d (errno %d: %s). Socket probably remotely "
                      "closed.",
                      io_Peer.strName.c_str(), static_cast<int>(in_Path), nErrno, strerrordesc_np(nErrno));
        Path.un32DownCause = DUZ_GW_CAUSE_TX_ERROR;
        DuzGwLibClosePath(in_pContext, &io_Peer, in_Path, DUZ_GW_CAUSE_TX_ERROR);
    }
    DuzGwLibTxQueueConsume(in_pContext, io_Peer);
    // The closing waited for this write, or messages that came meanwhile do.
    if (Path.fClose || DuzGwLibCheckTxWriteNeeded(io_Peer, in_Path))
        DuzGwLibWakeRxThread(in_pContext);
}

void DuzGwLibTxQueueConsume(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer)
{
    for (std::size_t path = 0; path < io_Peer.Paths.size(); ++path) {
        DuzGwTxStream& Tx = io_Peer.Paths[path].Tx;
        if (!Tx.fWriting && !Tx.HoldsMessages() && !CarriesMessages(io_Peer, path))
            Tx.un32Position = io_Peer.TxQueue.un32Write;
    }
    FreeDone(in_pContext, io_Peer);
}

void DuzGwLibTxClosed(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::size_t in_Path)
{
    DuzGwTxStream& Tx = io_Peer.Paths[in_Path].Tx;
    Tx = DuzGwTxStream{};
    Tx.un32Position = io_Peer.TxQueue.un32Write;
    DuzGwLibTxQueueConsume(in_pContext, io_Peer);
}

void DuzGwLibResetActiveGateway(DuzGwPeer& io_Peer)
{
    io_Peer.TxQueue.un8ActiveGateway = DUZ_GW_NO_GATEWAY;
    io_Peer.TxQueue.fAnyDone = false;
}

// --- The owner's calls ------------------------------------------------------------------------------------

std::uint32_t DuzGwLibCanSendMsg(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                                 std::uint32_t* out_pun32Delivered)
{
    *out_pun32Delivered = 0;
    const DuzGwGuard guard(in_hGwLib);
    DuzGwPeer* const pPeer = DuzGwLibFindPeer(in_hGwLib, in_hPeer);
    if (!pPeer)
        return 0;
    DuzGwTxQueue& Queue = pPeer->TxQueue;
    const bool fHeld = IsWindowHeld(*pPeer);
    if (!fHeld)
        *out_pun32Delivered = Queue.Window.Delivered();
    // Nothing counts as delivered now, so the owner would have to keep whatever it went on sending.
    const std::uint32_t un32Free =
        fHeld && !Queue.Teller.IsThisThread() ? 0 : DUZ_GW_TX_SLOTS - 1 - Queue.Used();
    Queue.fWasFull = un32Free == 0;
    return un32Free;
}

DUZ_RESULT DuzGwLibSendMsgs(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                            std::uint32_t in_un32Count, const _DUZ_GW_TX_ENTRY* in_aEntries,
                            bool in_fWriteNow)
{
    const DuzGwGuard guard(in_hGwLib);
    DuzGwPeer* const pPeer = DuzGwLibFindPeer(in_hGwLib, in_hPeer);
    if (!pPeer)
        return DUZ_RESULT_NOT_ACCESSIBLE;

    DuzGwTxQueue& Queue = pPeer->TxQueue;
    DUZ_RESULT result = DUZ_RESULT_OK;
    std::uint32_t un32Bytes = 0;
    for (const _DUZ_GW_TX_ENTRY& Entry : std::span(in_aEntries, in_un32Count)) {
        if (Queue.Used() == DUZ_GW_TX_SLOTS - 1) {
            result = DUZ_RESULT_OUT_OF_RESOURCE;
            break;
        }
        Queue.Slot(Queue.un32Write++) = Entry;
        un32Bytes += Entry.un32Size;
    }
    Queue.fWasFull = Queue.Used() == DUZ_GW_TX_SLOTS - 1;
    DuzGwLibTxQueueConsume(in_hGwLib, *pPeer);
    for (std::size_t path = 0; path < pPeer->Paths.size(); ++path) {
        if (!DuzGwLibCheckTxWriteNeeded(*pPeer, path))
            continue;
        const bool fNow = in_fWriteNow && result == DUZ_RESULT_OK;
        if (!fNow)
            DuzGwLibWakeRxThread(in_hGwLib);
        else if (!HoldBack(pPeer->Paths[path].Tx, un32Bytes))
            DuzGwLibTxWriteNow(in_hGwLib, *pPeer, path);
        else if (!in_hGwLib->fRxWatchesStreams)
            DuzGwLibWakeRxThread(in_hGwLib);
    }
    DuzGwLibTrace(in_hGwLib, 2, "DuzGwLibSendMsg: 0x%08X: (message added to TX queue)", in_hPeer);
    return result;
}
