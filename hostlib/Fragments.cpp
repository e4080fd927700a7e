#include "Fragments.h"

#include "LibContext.h"
#include "LibraryMsg.h"
#include "MsgBuffer.h"

#include <cstring>
#include <new>
#include <utility>

namespace {

constexpr std::uint32_t MAX_REASSEMBLIES = 1024;
constexpr std::uint32_t MAX_FRAGMENTS = 65535;
constexpr std::uint64_t MAX_BYTES = 0x4000000; // of one peer
constexpr std::uint16_t LAST_FRAGMENT = 0x8000;

DuzReassembly* DuzFragReassemblyCreate(DUZ_LIB_HANDLE in_hLib, DuzFragments& io_Fragments,
                                       std::uint32_t in_un32SerialNumber)
{
    std::unique_ptr<DuzReassembly> pNew(new (std::nothrow) DuzReassembly{});
    if (!pNew) {
        DUZ_LOG_ERR(in_hLib, "DuzFragReassemblyCreate: %s\n", "DUZ_RESULT_API_NOT_ENOUGH_MEMORY");
        return nullptr;
    }
    if (DuzFailed(DUZHashInsert(io_Fragments.hBySerialNumber, in_un32SerialNumber,
                                reinterpret_cast<DUZ_HASH_VALUE>(pNew.get())))) {
        DUZ_LOG_ERR(in_hLib, "DuzFragReassemblyCreate: %s\n", "Could add reassemble element to hash table");
        return nullptr;
    }
    pNew->un32SerialNumber = in_un32SerialNumber;
    pNew->pNext = io_Fragments.pFirst;
    if (io_Fragments.pFirst)
        io_Fragments.pFirst->pPrev = pNew.get();
    io_Fragments.pFirst = pNew.get();
    return pNew.release();
}

DUZ_MSG_HANDLE TakeFirst(DuzFragments& io_Fragments, DuzReassembly& io_Element)
{
    const DUZ_MSG_HANDLE hMsg = io_Element.hFirst;
    io_Element.hFirst = std::exchange(DuzBufHeaderOf(hMsg)->hNext, nullptr);
    io_Fragments.un64Bytes -= hMsg->un32Length;
    return hMsg;
}

void FreePieces(DUZ_LIB_HANDLE in_hLib, DuzFragments& io_Fragments, DuzReassembly& io_Element)
{
    while (io_Element.hFirst)
        if (DuzFailed(DuzBufFree(in_hLib, TakeFirst(io_Fragments, io_Element))))
            DUZ_LOG_ERR(in_hLib, "DuzFragReassemblyDestroy: DuzBufFree Failed");
}

void DuzFragReassemblyDestroy(DUZ_LIB_HANDLE in_hLib, DuzFragments& io_Fragments, DuzReassembly* in_pElement)
{
    const std::unique_ptr<DuzReassembly> pElement(in_pElement);
    (pElement->pPrev ? pElement->pPrev->pNext : io_Fragments.pFirst) = pElement->pNext;
    if (pElement->pNext)
        pElement->pNext->pPrev = pElement->pPrev;
    if (DuzFailed(DUZHashRemove(io_Fragments.hBySerialNumber, pElement->un32SerialNumber, nullptr)))
        DUZ_LOG_ERR(in_hLib, "DuzFragReassemblyDestroy: Could not remove reassemble element to hash table");
    FreePieces(in_hLib, io_Fragments, *pElement);
}

// Whether the piece belongs to a message that can still be put together.
bool IsAcceptable(const DuzFragments& in_Fragments, const DuzReassembly& in_Element,
                  const _DUZ_MSG_HEADER& in_Piece)
{
    return !in_Element.fLost && in_Piece.un32PayloadLength >= DUZ_PAYLOAD_LINK_SIZE &&
           in_Element.un32Count < MAX_FRAGMENTS && in_Fragments.un64Bytes + in_Piece.un32Length <= MAX_BYTES;
}

DUZ_MSG_HANDLE Join(DUZ_LIB_HANDLE in_hLib, DuzFragments& io_Fragments, DuzReassembly& io_Element)
{
    constexpr std::uint32_t HEAD_SIZE = DUZ_MSG_HEADER_SIZE + DUZ_PAYLOAD_LINK_SIZE;
    const std::uint32_t un32Length = DUZ_MSG_HEADER_SIZE + io_Element.un32PayloadLength;
    const auto hWhole = static_cast<DUZ_MSG_HANDLE>(DuzBufMalloc(in_hLib, un32Length, false));
    if (!hWhole)
        return nullptr;
    auto* const pun8Whole = reinterpret_cast<std::uint8_t*>(hWhole);
    std::memcpy(pun8Whole, io_Element.hLast, HEAD_SIZE);
    std::uint8_t* pun8Body = pun8Whole + HEAD_SIZE;
    while (io_Element.hFirst) {
        const DUZ_MSG_HANDLE hPiece = TakeFirst(io_Fragments, io_Element);
        const std::uint32_t un32Body = hPiece->un32PayloadLength - DUZ_PAYLOAD_LINK_SIZE;
        std::memcpy(pun8Body, hPiece->Payload() + DUZ_PAYLOAD_LINK_SIZE, un32Body);
        pun8Body += un32Body;
        (void)DuzBufFree(in_hLib, hPiece);
    }
    // The length counts the first 8 bytes of every piece, as peers expect.
    std::memset(pun8Body, 0, static_cast<std::size_t>(pun8Whole + un32Length - pun8Body));
    hWhole->un16Fragment = 0;
    hWhole->un32Length = un32Length;
    hWhole->un32PayloadLength = hWhole->un32PayloadMaxLength = io_Element.un32PayloadLength;
    hWhole->un32PayloadStart = DUZ_MSG_HEADER_SIZE;
    DuzBufHeaderOf(hWhole)->un32ReceivedSize = un32Length;
    return hWhole;
}

} // namespace

DUZ_RESULT DuzFragInit(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    io_Peer.pFragments.reset(new (std::nothrow) DuzFragments);
    if (io_Peer.pFragments)
        io_Peer.pFragments->hBySerialNumber = DUZHashCreateWithKeyInternal(MAX_REASSEMBLIES);
    if (io_Peer.pFragments && io_Peer.pFragments->hBySerialNumber)
        return DUZ_RESULT_API_OK;
    io_Peer.pFragments = nullptr;
    return DuzLogFailure(in_hLib, "DuzFragInit", "Failed to allocate hash table",
                         DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
}

void DuzFragUninit(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    if (!io_Peer.pFragments)
        return;
    DuzFragPendingFree(in_hLib, io_Peer);
    DUZHashDestroy(io_Peer.pFragments->hBySerialNumber);
    io_Peer.pFragments = nullptr;
}

void DuzFragPendingFree(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    while (io_Peer.pFragments && io_Peer.pFragments->pFirst)
        DuzFragReassemblyDestroy(in_hLib, *io_Peer.pFragments, io_Peer.pFragments->pFirst);
}

DUZ_RESULT DuzFragReassemble(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DUZ_MSG_HANDLE* io_phMsg)
{
    constexpr const char* CALL = "DuzFragReassemble";
    DuzFragments& Fragments = *io_Peer.pFragments;
    const DUZ_MSG_HANDLE hPiece = std::exchange(*io_phMsg, nullptr);
    const std::uint32_t un32SerialNumber = hPiece->un32SerialNumber;
    const bool fLast = (hPiece->un16Fragment & LAST_FRAGMENT) != 0;

    DUZ_HASH_VALUE value = 0;
    (void)DUZHashFind(Fragments.hBySerialNumber, un32SerialNumber, &value);
    auto* pElement = reinterpret_cast<DuzReassembly*>(value);
    if (!pElement)
        pElement = DuzFragReassemblyCreate(in_hLib, Fragments, un32SerialNumber);
    if (!pElement) {
        (void)DuzBufFree(in_hLib, hPiece);
        return DuzLogFailure(in_hLib, CALL, "Could not create reassemble element",
                             DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    }

    if (IsAcceptable(Fragments, *pElement, *hPiece)) {
        (pElement->hFirst ? DuzBufHeaderOf(pElement->hLast)->hNext : pElement->hFirst) = hPiece;
        pElement->hLast = hPiece;
        DuzBufHeaderOf(hPiece)->hNext = nullptr;
        ++pElement->un32Count;
        pElement->un32PayloadLength += hPiece->un32PayloadLength;
        Fragments.un64Bytes += hPiece->un32Length;
    } else {
        pElement->fLost = true;
        FreePieces(in_hLib, Fragments, *pElement);
        (void)DuzBufFree(in_hLib, hPiece);
    }
    if (!fLast)
        return DUZ_RESULT_API_OK;

    DUZ_RESULT result = DUZ_RESULT_API_OK;
    if (pElement->fLost) {
        result = DuzLogFailure(in_hLib, CALL, "Fifo Error during reassembly", DUZ_RESULT_API_INVALID_STATE);
    } else {
        *io_phMsg = Join(in_hLib, Fragments, *pElement);
        if (!*io_phMsg)
            result = DuzLogFailure(in_hLib, CALL, "Could allocate reassmbly message",
                                   DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    }
    DuzFragReassemblyDestroy(in_hLib, Fragments, pElement);
    return result;
}
