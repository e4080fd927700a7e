#include "MsgBuffer.h"

#include "MsgBufferCache.h"
#include "Trace.h"
#include "hostlib/DuzPlainApi.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

constexpr _DUZ_MSG_HEADER FreshHeader()
{
    _DUZ_MSG_HEADER Header{};
    Header.MsgId = DUZ_MSG_ID_NOT_INITIALIZED;
    Header.un32PayloadStart = DUZ_MSG_HEADER_SIZE;
    Header.un32DebugTag = 1;
    Header.un32Format = 1;
    return Header;
}
constexpr _DUZ_MSG_HEADER FRESH_HEADER = FreshHeader();

DUZ_MSG_HANDLE Fill(DuzBufHeader* in_pBlock, std::uint32_t in_un32Size, std::uint32_t in_un32Serial)
{
    const auto hMsg = reinterpret_cast<DUZ_MSG_HANDLE>(in_pBlock + 1);
    std::memcpy(static_cast<void*>(hMsg), &FRESH_HEADER, sizeof(FRESH_HEADER));
    hMsg->un32Length = in_un32Size;
    hMsg->un32PayloadMaxLength = in_un32Size - DUZ_MSG_HEADER_SIZE;
    hMsg->un32SerialNumber = in_un32Serial;
    return hMsg;
}

[[gnu::noinline]] DUZ_RESULT MsgAllocateSlowly(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize,
                                               DUZ_MSG_HANDLE* out_phMsg, bool in_fNoMaximum)
{
    *out_phMsg = nullptr;
    if (in_un32PayloadSize > 0xFFFFFFFF - DUZ_MSG_HEADER_SIZE) {
        DUZ_LOG_ERR(in_hLib, "%s\n", "DuzMsgAllocate: This message size is invalid");
        return DUZ_RESULT_API_MSGSZ_INVALID;
    }
    const std::uint32_t un32Size = std::max(in_un32PayloadSize + DUZ_MSG_HEADER_SIZE, DUZ_MIN_MSG_SIZE);
    if (un32Size > DUZ_MAX_MSG_SIZE && !in_fNoMaximum) {
        DUZ_LOG_ERR(in_hLib, "%s\n", "DuzMsgAllocate: This message size is not supported");
        return DUZ_RESULT_API_MSGSZ_NOT_SUPPORTED;
    }
    DuzBufCache& Cache = DuzBufCacheOf(in_hLib);
    DuzBufHeader* const pBlock = DuzBufTake(in_hLib, Cache, un32Size, false);
    if (!pBlock) {
        DUZ_LOG_ERR(in_hLib, "%s\n", "DuzMsgAllocate: DUZ_RESULT_API_NOT_ENOUGH_MEMORY");
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    }
    *out_phMsg = Fill(pBlock, un32Size, DuzNextSerial(in_hLib, Cache));
    return DUZ_RESULT_API_OK;
}

// Nearly every message finds a block and a serial number at hand. All else is kept out of this function.
inline DUZ_RESULT MsgAllocate(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize,
                              DUZ_MSG_HANDLE* out_phMsg, bool in_fNoMaximum)
{
    DuzBufCache& Cache = duzbuf::tCache;
    if (DuzBufCacheFits(in_hLib) && Cache.NbSerials() > 0 &&
        in_un32PayloadSize <= DUZ_MAX_MSG_SIZE - DUZ_MSG_HEADER_SIZE) [[likely]] {
        const std::uint32_t un32Size = std::max(in_un32PayloadSize + DUZ_MSG_HEADER_SIZE, DUZ_MIN_MSG_SIZE);
        const std::uint32_t un32Class = duzbuf::ClassOf(Cache, DuzBufBlockSize(un32Size));
        if (DuzBufHeader* const pBlock = DuzBufTakeCached(Cache, un32Class, un32Size)) [[likely]] {
            *out_phMsg = Fill(pBlock, un32Size, DuzNextSerial(in_hLib, Cache));
            return DUZ_RESULT_API_OK;
        }
    }
    return MsgAllocateSlowly(in_hLib, in_un32PayloadSize, out_phMsg, in_fNoMaximum);
}

[[gnu::cold, gnu::noinline]] DUZ_RESULT LogWrongState(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall,
                                                      const void* in_pBuffer, DuzBufState in_State)
{
    if (in_State == DuzBufState::Sent)
        DUZ_LOG_ERR(in_hLib, "%s: Trying to free already sent buffer %p\n", in_pszCall, in_pBuffer);
    else
        DUZ_LOG_ERR(in_hLib, "%s: Corrupted buffer %p (Buffer header overwritten)\n", in_pszCall, in_pBuffer);
    return DUZ_RESULT_API_FAIL;
}

// Of all who try, one wins.
DUZ_RESULT Claim(DUZ_LIB_HANDLE in_hLib, const char* in_pszCall, DUZ_MSG_HANDLE in_hMsg, DuzBufState in_State)
{
    DuzBufState State = DuzBufState::Owned;
    if (DuzBufHeaderOf(in_hMsg)->State.compare_exchange_strong(State, in_State)) [[likely]]
        return DUZ_RESULT_OK;
    return LogWrongState(in_hLib, in_pszCall, in_hMsg, State);
}

// The library frees what it was given to send as well as what it has allocated itself.
DUZ_RESULT BufFree(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, DUZ_MSG_HANDLE in_hMsg)
{
    DuzBufHeader* const pBlock = DuzBufHeaderOf(in_hMsg);
    DuzBufState State = pBlock->State.load(std::memory_order_relaxed);
    do {
        if (State != DuzBufState::Owned && State != DuzBufState::Sent)
            return LogWrongState(in_hLib, "DuzBufFree", in_hMsg, State);
    } while (!pBlock->State.compare_exchange_weak(State, DuzBufState::Freed));
    DuzBufGiveBack(in_hLib, io_Cache, pBlock, DuzBufSurplus::ToPool);
    return DUZ_RESULT_OK;
}

} // namespace

DUZ_RESULT DuzMsgAllocateInternal(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize,
                                  DUZ_MSG_HANDLE* out_phMsg, bool in_fNoMaximum)
{
    return MsgAllocate(in_hLib, in_un32PayloadSize, out_phMsg, in_fNoMaximum);
}

DUZ_MSG_HANDLE DuzMsgCopyCreate(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    const DuzBufHeader* const pSource = DuzBufHeaderOf(in_hMsg);
    const std::uint32_t un32Length = in_hMsg->un32Length;
    if (un32Length < DUZ_MSG_HEADER_SIZE || un32Length > pSource->un32RequestedSize) {
        // An application has written over its message's length.
        DUZ_LOG_ERR(in_hLib, "%s\n", "DuzMsgAllocate: This message size is invalid");
        return nullptr;
    }
    const auto hCopy = static_cast<DUZ_MSG_HANDLE>(DuzBufMalloc(in_hLib, un32Length, false));
    if (hCopy) {
        std::memcpy(static_cast<void*>(hCopy), in_hMsg, un32Length);
        hCopy->un32SerialNumber = DuzNextSerial(in_hLib, DuzBufCacheOf(in_hLib));
        DuzBufHeaderOf(hCopy)->un32ReceivedSize = pSource->un32ReceivedSize;
        in_hLib->Counters.un32RxMsgCopy.fetch_add(1, std::memory_order_relaxed);
    }
    return hCopy;
}

void* DuzBufMalloc(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Size, bool in_fExactPool)
{
    // An image from the network may be shorter than any message that this library makes.
    DuzBufHeader* const pBlock =
        DuzBufTake(in_hLib, DuzBufCacheOf(in_hLib), std::max(in_un32Size, DUZ_MIN_MSG_SIZE), in_fExactPool);
    return pBlock ? pBlock + 1 : nullptr;
}

DUZ_RESULT DuzBufFree(DUZ_LIB_HANDLE in_hLib, void* in_pBuffer)
{
    return BufFree(in_hLib, DuzBufCacheOf(in_hLib), static_cast<DUZ_MSG_HANDLE>(in_pBuffer));
}

DUZ_RESULT DuzBufFreeMultiple(DUZ_LIB_HANDLE in_hLib, std::span<const DUZ_MSG_HANDLE> in_Buffers)
{
    DuzBufCache& Cache = DuzBufCacheOf(in_hLib);
    DUZ_RESULT Result = DUZ_RESULT_OK;
    for (const DUZ_MSG_HANDLE hMsg : in_Buffers)
        Result = BufFree(in_hLib, Cache, hMsg);
    return Result;
}

void DuzBufLetGo(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    std::atomic_ref nbMore(DuzBufHeaderOf(in_hMsg)->un32NbMoreHolders);
    if (nbMore.load(std::memory_order_acquire) == 0 || nbMore.fetch_sub(1, std::memory_order_acq_rel) == 0)
        (void)DuzBufFree(in_hLib, in_hMsg);
}

DUZ_RESULT DuzBufMarkSent(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    return Claim(in_hLib, "DuzBufMarkSent", in_hMsg, DuzBufState::Sent);
}

void DuzBufMarkReceived(DUZ_MSG_HANDLE in_hMsg)
{
    DuzBufHeaderOf(in_hMsg)->State.store(DuzBufState::Owned, std::memory_order_release);
}

DUZ_RESULT DUZGetMsg(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg)
{
    if (!in_hLib || !out_phMsg) [[unlikely]] {
        if (out_phMsg)
            *out_phMsg = nullptr;
        return DuzLogFailure(in_hLib, "DUZGetMsg",
                             in_hLib ? DUZ_RESULT_API_NULL_PARAM : DUZ_RESULT_API_INVALID_LIB_HANDLE);
    }
    return MsgAllocate(in_hLib, in_un32PayloadSize, out_phMsg, false);
}

DUZ_RESULT DUZReleaseMsgEx(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE* io_phMsg)
{
    if (!in_hLib || !io_phMsg || !*io_phMsg) [[unlikely]] {
        return DuzLogFailure(in_hLib, "DUZReleaseMsg",
                             in_hLib ? DUZ_RESULT_API_INVALID_MSG_HANDLE : DUZ_RESULT_API_INVALID_LIB_HANDLE);
    }
    const DUZ_MSG_HANDLE hMsg = std::exchange(*io_phMsg, nullptr);
    const DUZ_RESULT Result = Claim(in_hLib, "DuzBufFree", hMsg, DuzBufState::Freed);
    if (Result == DUZ_RESULT_OK) [[likely]] {
        DuzBufGiveBack(in_hLib, DuzBufCacheOf(in_hLib), DuzBufHeaderOf(hMsg), DuzBufSurplus::ToReleaseQueue);
    }
    return Result;
}

DUZ_RESULT DUZTestMsgEx(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg)
{
    if (!in_hLib || !in_hMsg) {
        return DuzLogFailure(in_hLib, "DUZTestMsg",
                             in_hLib ? DUZ_RESULT_API_INVALID_MSG_HANDLE : DUZ_RESULT_API_INVALID_LIB_HANDLE);
    }
    return in_hLib->Debug.hTable ? DUZTestMsgDbg(in_hLib, in_hMsg) : DUZ_RESULT_API_OK;
}
