// The table of every live message and filter that the debug layer keeps while it is on.
#pragma once

#include "hostlib/DuzFilterParams.h"
#include "utillib/DuzPlatform.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <atomic>

struct DuzDebugLayer {
    std::uint32_t un32Tag = 0;               // "HLIB" while the layer is on
    DUZ_CRITICAL_SECTION hSection = nullptr; // guards the table; taken after the main lock
    DuzPoolOfBuffers* hTable = nullptr;    // null while the layer is off
    std::atomic<std::uint32_t> un32NbItems = 0;
};

DUZ_RESULT DUZTestMsgDbg(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
// For the posting thread: what a callback gets is tracked like what a receive call returns. Does nothing
// while the layer is off.
DUZ_RESULT DuzDebugMsgAdd(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, const char* in_pszFile,
                          std::uint32_t in_un32Line);
DUZ_RESULT DuzDebugMsgRemove(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg, bool in_fCheckTag);
