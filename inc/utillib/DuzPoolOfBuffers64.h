// The pools of DuzPoolOfBuffers.h for 64-bit keys. Instead of dynamic pools there is a separate-buffer mode,
// which allocates each buffer when it is taken and gives it out zeroed; the number of buffers is fixed in
// both modes.
#pragma once

#include "utillib/DuzHash64.h"
#include "utillib/DuzPoolOfBuffers.h"

struct DuzPoolOfBuffers64;
using DUZ_POOL_OF_BUFFERS64_HANDLE = DuzPoolOfBuffers64*;

using DUZ_POOL64_GET_KEY = DUZ_HASH64_GET_KEY;

extern DUZ_POOL_PRINT_HOOK g_pFctDuzPoolOfBuffers64vPrintf;

// A pool that reaches both the buffer size and the total size is created in separate-buffer mode.
extern std::uint32_t g_un32DuzPoolOfBuffers64MallocBufSizeThreshold;
extern std::uint32_t g_un32DuzPoolOfBuffers64MallocTotalSizeThreshold;

DUZ_POOL_OF_BUFFERS64_HANDLE
DUZPoolOfBuffers64CreatePrivate(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                                DUZ_POOL64_GET_KEY in_pFctGetKey, void* in_pContext,
                                const char* in_pszFile = __builtin_FILE(),
                                std::uint32_t in_un32Line = __builtin_LINE(), bool in_fSeparate = false);
DUZ_RESULT DUZPoolOfBuffers64Destroy(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool);
DUZ_RESULT DUZPoolOfBuffers64SetCreateFileLine(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, const char* in_pszFile,
                                               std::uint32_t in_un32Line);

void* DUZPoolOfBuffers64AllocPrivate(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, std::uint64_t in_un64Key);
DUZ_RESULT DUZPoolOfBuffers64FreePrivate(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer,
                                         const char* in_pszFile = __builtin_FILE(),
                                         std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZPoolOfBuffers64FreePrivatePartial(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer,
                                                const char* in_pszFile = __builtin_FILE(),
                                                std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZPoolOfBuffers64FreePrivateFinal(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer,
                                              const char* in_pszFile = __builtin_FILE(),
                                              std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZPoolOfBuffers64SetBufferCreateFileLine(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer,
                                                     const char* in_pszFile = __builtin_FILE(),
                                                     std::uint32_t in_un32Line = __builtin_LINE());

void* DUZPoolOfBuffers64Find(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, std::uint64_t in_un64Key);
void* DUZPoolOfBuffers64First(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool);
void* DUZPoolOfBuffers64Last(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool);
void* DUZPoolOfBuffers64Next(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer);
void* DUZPoolOfBuffers64Prev(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer);
DUZ_RESULT DUZPoolOfBuffers64Sort(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, DUZ_POOL_COMPARE in_pFctCompare);
void* DUZPoolOfBuffers64FindBufferByIndex(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, std::uint32_t in_un32Index);
DUZ_RESULT DUZPoolOfBuffers64GetBufferIndex(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer,
                                            std::uint32_t* out_pun32Index);

DUZ_RESULT DUZPoolOfBuffers64GetUsage(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, std::uint32_t* out_pun32Free,
                                      std::uint32_t* out_pun32Used);
DUZ_RESULT DUZPoolOfBuffers64GetStats(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool,
                                      DUZ_POOL_OF_BUFFERS_STATS* out_pStats);
DUZ_RESULT DUZPoolOfBuffers64ValidateBuffer(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, const void* in_pAddress);
DUZ_RESULT DUZPoolOfBuffers64Validate(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, bool in_fVerbose,
                                      DUZ_PRINT_CALLBACK in_pFctPrint, void* in_pPrintContext);
std::uint32_t DUZPoolOfBuffers64GetReqMemory(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                                             bool in_fSeparate, DUZ_POOL64_GET_KEY in_pFctGetKey,
                                             bool in_fIntegerKeys, bool in_fTextKeys);

inline DUZ_POOL_OF_BUFFERS64_HANDLE
DUZPoolOfBuffers64Create(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                         DUZ_POOL64_GET_KEY in_pFctGetKey = nullptr, void* in_pContext = nullptr,
                         bool in_fSeparate = false, const char* in_pszFile = __builtin_FILE(),
                         std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZPoolOfBuffers64CreatePrivate(in_un32NbBuffers, in_un32BufferSize, in_pFctGetKey, in_pContext,
                                           in_pszFile, in_un32Line, in_fSeparate);
}
inline void* DUZPoolOfBuffers64Alloc(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, std::uint64_t in_un64Key)
{
    return DUZPoolOfBuffers64AllocPrivate(in_hPool, in_un64Key);
}
inline DUZ_RESULT DUZPoolOfBuffers64Free(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, void* in_pBuffer,
                                         const char* in_pszFile = __builtin_FILE(),
                                         std::uint32_t in_un32Line = __builtin_LINE())
{
    return DUZPoolOfBuffers64FreePrivate(in_hPool, in_pBuffer, in_pszFile, in_un32Line);
}
