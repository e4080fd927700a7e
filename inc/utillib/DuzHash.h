// Open-addressing hash tables: one key leads to one pointer-sized value.
//
// A table holds values only: it never follows or frees them, and has no way to walk them. Walk the
// container that owns the records instead. No call takes a lock; the lock that guards the records guards
// the table too.
#pragma once

#include "utillib/DuzResult.h"

#include <cstdint>

// Wide enough for an address: texts and records are found by theirs. All ones, in 32 bits or in full
// width, is not a value.
using DUZ_HASH_KEY = std::uintptr_t;
using DUZ_HASH_VALUE = std::uintptr_t;

struct DuzHash;
using DUZ_HASH_HANDLE = DuzHash*;

// Reads the key out of a stored value.
using DUZ_HASH_GET_KEY = DUZ_HASH_KEY (*)(void* in_pContext, void* in_pValue);
// Not 0 when the stored value carries the key.
using DUZ_HASH_COMPARE = int (*)(void* in_pContext, void* in_pValue, DUZ_HASH_KEY in_Key);
using DUZ_HASH_FUNCTION = std::uint32_t (*)(void* in_pContext, DUZ_HASH_KEY in_Key);
// Where the validations of tables and pools write; a null one stands for the standard output.
typedef void (*DUZ_PRINT_CALLBACK)(void* in_pContext, const char* in_pszFormat, ...)
    __attribute__((format(printf, 2, 3)));

struct DUZ_HASH_STATS {
    std::uint32_t un32MemorySize;
    std::uint32_t un32TotalInserts;
    std::uint32_t un32TotalFind;
    std::uint32_t un32TotalRemove;
    std::uint32_t un32TotalCollision;
    std::uint32_t un32TotalRehash;
    std::uint32_t un32MaxItems;
    std::uint32_t un32NbItems;
};

// --- Creation: null when memory is short or the callbacks don't suffice; a maximum of 0 is no limit -------
// Integer keys, kept in the table.
DUZ_HASH_HANDLE DUZHashCreateWithKeyInternal(std::uint32_t in_un32Max,
                                             const char* in_pszFile = __builtin_FILE(),
                                             std::uint32_t in_un32Line = __builtin_LINE());
// Keys are the addresses of texts that lie in the stored records.
DUZ_HASH_HANDLE DUZHashCreateWithStringInternal(std::uint32_t in_un32Max, DUZ_HASH_GET_KEY in_pFctGetKey,
                                                void* in_pContext, const char* in_pszFile = __builtin_FILE(),
                                                std::uint32_t in_un32Line = __builtin_LINE());
// The compare callback may be null; with one, the hash callback may not.
DUZ_HASH_HANDLE DUZHashCreateInternal(std::uint32_t in_un32Max, DUZ_HASH_GET_KEY in_pFctGetKey,
                                      DUZ_HASH_COMPARE in_pFctCompare, DUZ_HASH_FUNCTION in_pFctHash,
                                      void* in_pContext, const char* in_pszFile = __builtin_FILE(),
                                      std::uint32_t in_un32Line = __builtin_LINE());
// Sized for the maximum once and for all.
DUZ_HASH_HANDLE DUZHashCreateWithCompareFctInternal(std::uint32_t in_un32Max, DUZ_HASH_COMPARE in_pFctCompare,
                                                    DUZ_HASH_FUNCTION in_pFctHash, void* in_pContext,
                                                    const char* in_pszFile = __builtin_FILE(),
                                                    std::uint32_t in_un32Line = __builtin_LINE());
DUZ_HASH_HANDLE DUZHashCreatePrivate(std::uint32_t in_un32Max, DUZ_HASH_GET_KEY in_pFctGetKey,
                                     DUZ_HASH_COMPARE in_pFctCompare, DUZ_HASH_FUNCTION in_pFctHash,
                                     void* in_pContext, bool in_fStoreKeys,
                                     const char* in_pszFile = __builtin_FILE(),
                                     std::uint32_t in_un32Line = __builtin_LINE());
DUZ_RESULT DUZHashDestroy(DUZ_HASH_HANDLE in_hHash);

// --- Entries ----------------------------------------------------------------------------------------------
// DUZ_RESULT_ACCESS_DENIED when the key is there already, DUZ_RESULT_OUT_OF_RESOURCE when the table is full.
DUZ_RESULT DUZHashInsert(DUZ_HASH_HANDLE in_hHash, DUZ_HASH_KEY in_Key, DUZ_HASH_VALUE in_Value);
// DUZ_RESULT_NOT_FOUND, with the value cleared, when the key is absent. The out value may be null.
DUZ_RESULT DUZHashFind(DUZ_HASH_HANDLE in_hHash, DUZ_HASH_KEY in_Key, DUZ_HASH_VALUE* out_pValue);
DUZ_RESULT DUZHashRemove(DUZ_HASH_HANDLE in_hHash, DUZ_HASH_KEY in_Key, DUZ_HASH_VALUE* out_pValue);
DUZ_RESULT DUZHashFindInternal(DUZ_HASH_HANDLE in_hHash, DUZ_HASH_KEY in_Key, std::uint32_t* out_pun32Slot);
// Rebuilds the table at the size that suits its count.
DUZ_RESULT DUZHashResize(DUZ_HASH_HANDLE in_hHash);
DUZ_RESULT DUZHashEmptyInternal(DUZ_HASH_HANDLE in_hHash);

// --- Inspection -------------------------------------------------------------------------------------------
std::uint32_t DUZHashGetCount(DUZ_HASH_HANDLE in_hHash);
DUZ_RESULT DUZHashGetStats(DUZ_HASH_HANDLE in_hHash, DUZ_HASH_STATS* out_pStats);
std::uint32_t DUZHashGetReqMemory(std::uint32_t in_un32NbEntries, bool in_fStoreKeys);
// DUZ_RESULT_FAIL when an entry can't be reached from its key any more.
DUZ_RESULT DUZHashValidate(DUZ_HASH_HANDLE in_hHash, bool in_fVerbose, DUZ_PRINT_CALLBACK in_pFctPrint,
                           void* in_pPrintContext);
DUZ_RESULT DUZHashSetCreateFileLine(DUZ_HASH_HANDLE in_hHash, const char* in_pszFile,
                                    std::uint32_t in_un32Line);
