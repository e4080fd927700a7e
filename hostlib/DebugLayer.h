// The table of every live message and filter that the debug layer keeps while it is on.
//
// One library of a process can have it on. What is in the table is alive: a record goes before its object is
// freed, so whoever holds the layer's lock may read the objects that he finds there.
#pragma once

#include "hostlib/DuzDebugApi.h"
#include "utillib/DuzPlatform.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <atomic>

constexpr std::uint32_t DUZ_LIB_DEBUG_TAG = 0x484C4942;  // "HLIB"
constexpr std::uint32_t DUZ_MSG_DEBUG_TAG = 0x484D5347;  // "HMSG": in the table
constexpr std::uint32_t DUZ_MSG_NO_DEBUG_TAG = 1;        // not in the table
constexpr std::uint32_t DUZ_MSG_DEBUG_MARK = 0xDB00DB00; // has been in the table; tells a stale handle
constexpr std::uint32_t DUZ_MAX_DEBUG_RECORDS = 32768;

// The library whose layer is on, or null. Written under the layer's lock. The calls of DuzDebugApi.h read
// it first and, finding null, do nothing beyond the plain call.
extern std::atomic<DUZ_LIB_HANDLE> g_pContextLib;

struct DuzDebugLayer {
    std::uint32_t un32Tag = 0; // DUZ_LIB_DEBUG_TAG while the layer is on
    // The process's one debug lock; null before the layer is first on. Taken after the main lock.
    DUZ_CRITICAL_SECTION hSection = nullptr;
    DUZ_POOL_OF_BUFFERS_HANDLE hTable = nullptr; // of _DUZ_DEBUG_RECORD; null while the layer is off
    std::atomic<std::uint32_t> un32NbItems = 0;
};

enum class DuzDebugKind : std::uint32_t { Freed = 0, Filter = 1, Message = 2 };

struct _DUZ_DEBUG_RECORD {
    void* pObject; // the key
    const char* pszFile;
    DuzDebugKind Kind;
    std::uint32_t un32Line;
    std::uint32_t un32ClockMs;
};

DUZ_RESULT DuzDebugInit(DUZ_LIB_HANDLE in_hLib);
void DuzDebugUninit(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DuzDebugLibAdd(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DuzDebugLibRemove(DUZ_LIB_HANDLE in_hLib);
DUZ_RESULT DuzDebugLibValidate(DUZ_LIB_HANDLE in_hLib);

// --- The table; each call does nothing for a library whose layer is off
// ------------------------------------- DUZ_RESULT_API_OUT_OF_RESOURCE when the table is full.
DUZ_RESULT DuzDebugFilterAdd(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter, const char* in_pszFile,
                             std::uint32_t in_un32Line);
DUZ_RESULT DuzDebugFilterRemove(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter);
DUZ_RESULT DuzDebugFilterValidate(DUZ_LIB_HANDLE in_hLib, DUZ_FILTER_HANDLE in_hFilter);

// The posting thread calls the first two as well: what a callback gets is tracked like what a receive call
// returns.
DUZ_RESULT DuzDebugMsgAdd(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, const char* in_pszFile,
                          std::uint32_t in_un32Line);
DUZ_RESULT DuzDebugMsgRemove(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fCheckTag);
// A message that has never been in the table is valid.
DUZ_RESULT DuzDebugMsgValidate(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
