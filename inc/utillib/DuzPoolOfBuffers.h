// Pools of equal-sized buffers, with an index that finds a buffer in use by its key.
//
// A pool holds a fixed number of buffers. The buffers in use are walked from the newest to the oldest and
// stay where they are until they are freed; all of them vanish with the pool. A pool with a get-key callback
// reads keys out of its buffers, so write the key into a buffer right after allocating it, and don't change
// it while the buffer is in use.
//
// A dynamic pool allocates each buffer when it is taken and gives it out zeroed; a fixed one gives the
// buffer out as its last user left it. No call takes a lock: the owner of a pool guards it.
#pragma once

#include "utillib/DuzHash.h"

#include <cstdarg>
#include <cstdint>

struct DuzPoolOfBuffers;
using DUZ_POOL_OF_BUFFERS_HANDLE = DuzPoolOfBuffers*;

using DUZ_POOL_GET_KEY = DUZ_HASH_GET_KEY;
// Not 0 when buffer A must come after buffer B.
using DUZ_POOL_COMPARE = int (*)(void* in_pContext, void* in_pBufferA, void* in_pBufferB);

struct DUZ_POOL_OF_BUFFERS_STATS {
    std::uint32_t un32MemorySize;
    std::uint32_t un32BuffersSize;
    std::uint32_t un32NbBuffers;
    std::uint32_t un32NbUsedBuffers;
};

// Receives every text about a misused pool; null stands for the standard error. Set it only while no other
// thread uses a pool. The context word is the hook's owner's.
typedef void (*DUZ_POOL_PRINT_HOOK)(const char* in_pszFormat, va_list in_Args)
    __attribute__((format(printf, 1, 0)));
extern DUZ_POOL_PRINT_HOOK g_pFctDuzPoolOfBuffersvPrintf;
extern void* g_pCtxDuzPoolOfBuffersvPrintf;

// A pool that reaches both the buffer size and the total size is created dynamic.
extern std::uint32_t g_un32DuzPoolOfBuffersMallocBufSizeThreshold;
extern std::uint32_t g_un32DuzPoolOfBuffersMallocTotalSizeThreshold;

// --- Pools ------------------------------------------------------------------------------------------------
// Without a get-key callback there is no key index, whatever the flags say. Integer keys are kept in the
// index; text keys are the addresses of texts inside the buffers. Null when a size is 0 or memory is short.
DUZ_POOL_OF_BUFFERS_HANDLE
DUZPoolOfBuffersCreatePrivate(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                              DUZ_POOL_GET_KEY in_pFctGetKey, void* in_pContext, bool in_fIntegerKeys,
                              bool in_fTextKeys, const char* in_pszFile = __builtin_FILE(),
                              std::uint32_t in_un32Line = __builtin_LINE(), bool in_fDynamic = false);
DUZ_RESULT DUZPoolOfBuffersDestroy(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool);
DUZ_RESULT DUZPoolOfBuffersSetCreateFileLine(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, const char* in_pszFile,
                                             std::uint32_t in_un32Line);

// --- Buffers ----------------------------------------------------------------------------------------------
// Null when the pool is full or a buffer in use has the key.
void* DUZPoolOfBuffersAllocPrivate(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, DUZ_HASH_KEY in_Key,
                                   const char* in_pszFile = __builtin_FILE(),
                                   std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZPoolOfBuffersFreePrivate(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer,
                                       const char* in_pszFile = __builtin_FILE(),
                                       std::uint32_t in_un32Line = __builtin_LINE());
// A free in two steps, for a record that must be taken down while walks still meet it: the first step takes
// its key away, the second gives the buffer back.
DUZ_RESULT DUZPoolOfBuffersFreePrivatePartial(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer,
                                              const char* in_pszFile = __builtin_FILE(),
                                              std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZPoolOfBuffersFreePrivateFinal(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer,
                                            const char* in_pszFile = __builtin_FILE(),
                                            std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZPoolOfBuffersSetBufferCreateFileLine(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer,
                                                   const char* in_pszFile = __builtin_FILE(),
                                                   std::uint32_t in_un32Line = __builtin_LINE());

// --- Look-up and walks: null when there is no such buffer -------------------------------------------------
void* DUZPoolOfBuffersFind(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, DUZ_HASH_KEY in_Key);
void* DUZPoolOfBuffersFirst(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool);
void* DUZPoolOfBuffersLast(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool);
// To free the buffer that a walk stands on, fetch the next one first.
void* DUZPoolOfBuffersNext(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer);
void* DUZPoolOfBuffersPrev(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer);
DUZ_RESULT DUZPoolOfBuffersReinsertFirst(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer);
DUZ_RESULT DUZPoolOfBuffersSort(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, DUZ_POOL_COMPARE in_pFctCompare);
// The copies are walked in the reverse order.
DUZ_RESULT DUZPoolOfBuffersCopyAll(DUZ_POOL_OF_BUFFERS_HANDLE in_hSource,
                                   DUZ_POOL_OF_BUFFERS_HANDLE in_hDestination);
// An index names a buffer's place and stays the same while the buffer is in use.
void* DUZPoolOfBuffersFindBufferByIndex(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, std::uint32_t in_un32Index);
DUZ_RESULT DUZPoolOfBuffersGetBufferIndex(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer,
                                          std::uint32_t* out_pun32Index);

// --- Inspection -------------------------------------------------------------------------------------------
DUZ_RESULT DUZPoolOfBuffersGetUsage(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, std::uint32_t* out_pun32Free,
                                    std::uint32_t* out_pun32Used);
DUZ_RESULT DUZPoolOfBuffersGetStats(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool,
                                    DUZ_POOL_OF_BUFFERS_STATS* out_pStats);
// Judges any address, without touching what it points to: for handles that users hand back.
DUZ_RESULT DUZPoolOfBuffersValidateBuffer(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, const void* in_pAddress);
DUZ_RESULT DUZPoolOfBuffersValidate(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, bool in_fVerbose,
                                    DUZ_PRINT_CALLBACK in_pFctPrint, void* in_pPrintContext);
std::uint32_t DUZPoolOfBuffersGetReqMemory(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                                           bool in_fDynamic, DUZ_POOL_GET_KEY in_pFctGetKey,
                                           bool in_fIntegerKeys, bool in_fTextKeys);

// --- Short forms ------------------------------------------------------------------------------------------
inline DUZ_POOL_OF_BUFFERS_HANDLE
DUZPoolOfBuffersCreate(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                       DUZ_POOL_GET_KEY in_pFctGetKey = nullptr, void* in_pContext = nullptr,
                       bool in_fIntegerKeys = false, bool in_fTextKeys = false, bool in_fDynamic = false,
                       const char* in_pszFile = __builtin_FILE(),
                       std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZPoolOfBuffersCreatePrivate(in_un32NbBuffers, in_un32BufferSize, in_pFctGetKey, in_pContext,
                                         in_fIntegerKeys, in_fTextKeys, in_pszFile, in_un32Line, in_fDynamic);
}
inline void* DUZPoolOfBuffersAlloc(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, DUZ_HASH_KEY in_Key,
                                   const char* in_pszFile = __builtin_FILE(),
                                   std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZPoolOfBuffersAllocPrivate(in_hPool, in_Key, in_pszFile, in_un32Line);
}
inline DUZ_RESULT DUZPoolOfBuffersFree(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer,
                                       const char* in_pszFile = __builtin_FILE(),
                                       std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZPoolOfBuffersFreePrivate(in_hPool, in_pBuffer, in_pszFile, in_un32Line);
}
