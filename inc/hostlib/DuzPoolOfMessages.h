// Messages allocated in advance, so that taking one costs no allocation.
//
// What DUZGetMsgFromPool hands out is an ordinary message: it is sent or released like any other and doesn't
// come back to the pool.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "hostlib/DuzMsgCalls.h"

struct _DUZ_POOL_OF_MESSAGES_PARAMS {
    std::uint32_t un32NbPreAllocBufferPools; // size classes, 1 to DUZ_API_MAX_PREALLOC_BUF_POOLS
    // Payload size and number of messages of each class, in ascending order of size.
    _DUZ_PREALLOC_BUF_POOL aun32PreAllocBufferPools[DUZ_API_MAX_PREALLOC_BUF_POOLS];
};

// Null on failure.
DUZ_RESULT DUZPoolOfMessagesAllocDbg(DUZ_LIB_HANDLE in_hLib, const _DUZ_POOL_OF_MESSAGES_PARAMS* in_pParams,
                                     DUZ_POOL_OF_MESSAGES* out_phPool, const char* in_pszFile,
                                     std::uint32_t in_un32Line);
inline DUZ_RESULT DUZPoolOfMessagesAlloc(DUZ_LIB_HANDLE in_hLib,
                                         const _DUZ_POOL_OF_MESSAGES_PARAMS* in_pParams,
                                         DUZ_POOL_OF_MESSAGES* out_phPool,
                                         const char* in_pszFile = __builtin_FILE(),
                                         std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZPoolOfMessagesAllocDbg(in_hLib, in_pParams, out_phPool, in_pszFile, in_un32Line);
}
// Frees the messages that are still in the pool.
DUZ_RESULT DUZPoolOfMessagesDestroy(DUZ_LIB_HANDLE in_hLib, DUZ_POOL_OF_MESSAGES in_hPool);
