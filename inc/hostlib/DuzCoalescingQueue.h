// Gathers outgoing messages and sends them together, for an owner that receives on one filter.
//
// The queue has no lock: its owner serialises the calls. The owner's mutex, when it is given, is released
// while a receive call waits, so that other threads of the owner can add messages meanwhile.
#pragma once

#include "hostlib/DuzFilterParams.h"
#include "utillib/DuzPlatform.h"

struct _DUZ_COALESCING_QUEUE_PARAMS {
    std::uint32_t un32QueueSize;
    DUZ_FILTER_HANDLE hFilter;
    DUZ_CRITICAL_SECTION hMutex; // or null
};

struct DuzCoalescingQueue;
using DUZ_COALESCING_QUEUE = DuzCoalescingQueue*;

// Null on failure.
DUZ_COALESCING_QUEUE DuzApiCoalescingQueueCreate(DUZ_LIB_HANDLE in_hLib,
                                                 const _DUZ_COALESCING_QUEUE_PARAMS* in_pQueueParams);
// Releases what is still pending.
DUZ_RESULT DuzApiCoalescingQueueDestroy(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue);

// A full queue is sent first.
DUZ_RESULT DuzApiCoalescingAddMsgInternal(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                          DUZ_MSG_HANDLE in_hMsg, const char* in_pszFile = __builtin_FILE(),
                                          std::uint32_t in_un32Line = __builtin_LINE());
// Sends what is pending.
DUZ_RESULT DuzApiCoalescingKickInternal(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                        const char* in_pszFile = __builtin_FILE(),
                                        std::uint32_t in_un32Line = __builtin_LINE());
// Sends what is pending, then receives up to *io_pun32NbMsg messages from the queue's filter.
DUZ_RESULT DuzApiCoalescingReceiveMsgInternal(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                              std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                              DUZ_MSG_HANDLE* out_ahMsg,
                                              const char* in_pszFile = __builtin_FILE(),
                                              std::uint32_t in_un32Line = __builtin_LINE());
// Hands the pending messages back; without an array only their number is told.
DUZ_RESULT DuzApiCoalescingRetrieveMsgsToSend(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                              std::uint32_t* out_pun32Count, DUZ_MSG_HANDLE* out_ahMsg);
