// Where messages live: blocks with a private header, from pre-allocated pools or from the heap.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzResult.h"

#include <atomic>
#include <span>

struct _DUZ_LIB_STATS;

enum class DuzBufState : std::uint32_t {
    Owned = 0xFB0ABABE, // by the application
    Sent = 0xFEFEBABE,  // by the library, from a send call on
    Freed = 0xFEEEBABE,
};

constexpr std::uint32_t DUZ_BUF_NO_POOL = 0xFFFFFFFF;

// Lies in front of every message header. Nothing of it leaves the process, which is why queue links are
// here and not in the payload.
struct alignas(16) DuzBufHeader {
    std::atomic<DuzBufState> State;
    std::uint32_t un32PoolIndex;
    std::uint32_t un32RequestedSize;  // message header and payload
    std::uint32_t un32ListGeneration; // which list of pools un32PoolIndex refers to; 0 = the heap
    DUZ_MSG_HANDLE hNext;             // in whatever queue the message waits
    union {
        std::uint32_t un32ReceivedSize;  // bytes that really came from the network, 0 for a message made here
        std::uint32_t un32NbMoreHolders; // once it waits for a peer; see DuzBufHold()
    };
    std::uint32_t un32BlockSize; // as pools count it
};

inline DuzBufHeader* DuzBufHeaderOf(DUZ_MSG_HANDLE in_hMsg)
{
    return reinterpret_cast<DuzBufHeader*>(in_hMsg) - 1;
}

DUZ_RESULT DuzMsgAllocateInternal(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32PayloadSize,
                                  DUZ_MSG_HANDLE* out_phMsg, bool in_fNoMaximum = false);
// A copy with a serial number of its own, or null.
DUZ_MSG_HANDLE DuzMsgCopyCreate(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);

void* DuzBufMalloc(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Size, bool in_fExactPool);
DUZ_RESULT DuzBufFree(DUZ_LIB_HANDLE in_hLib, void* in_pBuffer);
DUZ_RESULT DuzBufFreeMultiple(DUZ_LIB_HANDLE in_hLib, std::span<const DUZ_MSG_HANDLE> in_Buffers);

// The application's message becomes the library's. Only one caller of a handle can win this; the others
// get a failure and must not touch the message.
DUZ_RESULT DuzBufMarkSent(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
// The library's message becomes the application's.
void DuzBufMarkReceived(DUZ_MSG_HANDLE in_hMsg);

// On its way to a peer a message may be held in several places: it is freed when the last one lets it go. One
// holder needs no call of DuzBufHold().
inline void DuzBufHold(DUZ_MSG_HANDLE in_hMsg)
{
    std::atomic_ref(DuzBufHeaderOf(in_hMsg)->un32NbMoreHolders).fetch_add(1, std::memory_order_relaxed);
}
// Then nobody else reads the message, and it may be changed.
inline bool DuzBufHasOneHolder(DUZ_MSG_HANDLE in_hMsg)
{
    return std::atomic_ref(DuzBufHeaderOf(in_hMsg)->un32NbMoreHolders).load(std::memory_order_acquire) == 0;
}
void DuzBufLetGo(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);

// Builds the pools that the library's parameters describe, or builds them anew when these have changed.
DUZ_RESULT DUZUpdatePreAllocPoolsList(DUZ_LIB_HANDLE in_hLib);
void DUZUpdatePreFreePoolsList(DUZ_LIB_HANDLE in_hLib);

// Fills the pools and the library's buffer counters of the record, and tells how many serial numbers were
// given. Exact while no other thread gets or releases messages. Either out pointer may be null.
void DuzBufGetCounters(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_STATS* io_pStats, std::uint32_t* out_pun32MsgSerial);
