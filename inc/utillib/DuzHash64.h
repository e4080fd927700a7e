// The hash table of DuzHash.h for 64-bit integer keys.
#pragma once

#include "utillib/DuzHash.h"

struct DuzHash64;
using DUZ_HASH64_HANDLE = DuzHash64*;

using DUZ_HASH64_GET_KEY = std::uint64_t (*)(void* in_pContext, void* in_pValue);

// Here a maximum of 0 is just that: such a table refuses every entry.
DUZ_HASH64_HANDLE DUZHash64CreateWithKeyInternal(std::uint32_t in_un32Max,
                                                 const char* in_pszFile = __builtin_FILE(),
                                                 std::uint32_t in_un32Line = __builtin_LINE());
DUZ_HASH64_HANDLE DUZHash64CreateInternal(std::uint32_t in_un32Max, DUZ_HASH64_GET_KEY in_pFctGetKey,
                                          void* in_pContext, const char* in_pszFile = __builtin_FILE(),
                                          std::uint32_t in_un32Line = __builtin_LINE());
DUZ_HASH64_HANDLE DUZHash64CreatePrivate(std::uint32_t in_un32Max, DUZ_HASH64_GET_KEY in_pFctGetKey,
                                         void* in_pContext, bool in_fStoreKeys,
                                         const char* in_pszFile = __builtin_FILE(),
                                         std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZHash64Destroy(DUZ_HASH64_HANDLE in_hHash);

DUZ_RESULT DUZHash64Insert(DUZ_HASH64_HANDLE in_hHash, std::uint64_t in_un64Key, DUZ_HASH_VALUE in_Value);
DUZ_RESULT DUZHash64Find(DUZ_HASH64_HANDLE in_hHash, std::uint64_t in_un64Key, DUZ_HASH_VALUE* out_pValue);
DUZ_RESULT DUZHash64Remove(DUZ_HASH64_HANDLE in_hHash, std::uint64_t in_un64Key, DUZ_HASH_VALUE* out_pValue);
DUZ_RESULT DUZHash64FindInternal(DUZ_HASH64_HANDLE in_hHash, std::uint64_t in_un64Key,
                                 std::uint32_t* out_pun32Slot);
DUZ_RESULT DUZHash64Resize(DUZ_HASH64_HANDLE in_hHash);
DUZ_RESULT DUZHash64EmptyInternal(DUZ_HASH64_HANDLE in_hHash);

std::uint32_t DUZHash64GetCount(DUZ_HASH64_HANDLE in_hHash);
DUZ_RESULT DUZHash64GetStats(DUZ_HASH64_HANDLE in_hHash, DUZ_HASH_STATS* out_pStats);
std::uint32_t DUZHash64GetReqMemory(std::uint32_t in_un32NbEntries, bool in_fStoreKeys);
DUZ_RESULT DUZHash64Validate(DUZ_HASH64_HANDLE in_hHash, bool in_fVerbose, DUZ_PRINT_CALLBACK in_pFctPrint,
                             void* in_pPrintContext);
DUZ_RESULT DUZHash64SetCreateFileLine(DUZ_HASH64_HANDLE in_hHash, const char* in_pszFile,
                                      std::uint32_t in_un32Line);
