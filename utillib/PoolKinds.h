// The pools of buffers behind the two kinds of handles, and how each words its complaints.
#pragma once

#include "FixedPool.h"
#include "KPXDPoolOfBuffers.h"
#include "utillib/DuzPoolOfBuffers64.h"

struct PointerKeyPool {
    using Pool = DuzPoolOfBuffers;
    using Table = DuzHash;
    static constexpr bool REPORTS_NEXT_OF_FREED = true;
    static constexpr char MISALIGNED[] =
        "Process 0x%X: DUZPool:BUG!!! Attempted to access not-aligned buffer %p in pool of buffers %p.  "
        "(%d:%s)\n";
    static constexpr char OUT_OF_RANGE[] =
        "Process 0x%X: DUZPool:BUG!!! Attempted to access out-of-range buffer %p in pool of buffers %p.  "
        "(%d:%s)\n";

    static DUZ_POOL_PRINT_HOOK PrintHook() { return g_pFctDuzPoolOfBuffersvPrintf; }
    static void ComplainAboutKey(DUZ_HASH_KEY key, const char* pszFile, std::uint32_t un32Line)
    {
        ComplainAboutPool<PointerKeyPool>("\nProcess 0x%X: DUZPool:Error: Caller trying to allocate two "
                                          "elements with the same hashing key (0x%08X).  (%d:%s)\n",
                                          ProcessId(), static_cast<unsigned>(key), un32Line,
                                          DuzFileNameFromPath(pszFile));
    }
};

struct DuzPoolOfBuffers64 {};

struct WideKeyPool {
    using Pool = DuzPoolOfBuffers64;
    using Table = DuzHash64;
    static constexpr bool REPORTS_NEXT_OF_FREED = false;
    static constexpr char MISALIGNED[] =
        "Process 0x%X: DUZPool:BUG!!! Attempted to free non-aligned buffer %p to pool of buffers %p.  "
        "(%d:%s)\n";
    static constexpr char OUT_OF_RANGE[] =
        "Process 0x%X: DUZPool:BUG!!! Attempted to free out-of-range buffer %p to pool of buffers %p.  "
        "(%d:%s)\n";

    static DUZ_POOL_PRINT_HOOK PrintHook() { return g_pFctDuzPoolOfBuffers64vPrintf; }
    static void ComplainAboutKey(std::uint64_t un64Key, const char*, std::uint32_t)
    {
        ComplainAboutPool<WideKeyPool>("\nProcess 0x%X: DUZPool:Error: Caller trying to allocate two "
                                       "elements with the same hashing key (0x%08X)!!!\n",
                                       ProcessId(), static_cast<unsigned>(un64Key));
    }
};

// Calls pFct with the pool that a handle stands for.
template <typename Function> auto OnPool(DuzPoolOfBuffers& pool, Function function)
{
    if (pool.mfDynamic)
        return function(static_cast<KPXDPoolOfBuffers&>(pool));
    return function(static_cast<FixedPool<PointerKeyPool>&>(pool));
}
template <typename Function> auto OnPool(DuzPoolOfBuffers64& pool, Function function)
{
    return function(static_cast<FixedPool<WideKeyPool>&>(pool));
}

constexpr void* NO_BUFFER = nullptr;

// The same for a handle that may be null, which is reported under the operation's name.
template <typename Kind, typename Result, typename Function>
Result CallPool(typename Kind::Pool* pPool, const char* pszOperation, Result resultOfNull, Function function)
{
    if (pPool)
        return OnPool(*pPool, function);
    ComplainAboutPool<Kind>("Process 0x%X: DUZPool:BUG!!! Trying %s on NULL pool of buffers!!!\n",
                            ProcessId(), pszOperation);
    return resultOfNull;
}
template <typename Kind, typename Function>
DUZ_RESULT CallPool(typename Kind::Pool* pPool, const char* pszOperation, const char* pszFile,
                    std::uint32_t un32Line, Function function)
{
    if (pPool)
        return OnPool(*pPool, function);
    ComplainAboutPool<Kind>("Process 0x%X: DUZPool:BUG!!! Trying %s on NULL pool of buffers (%d:%s)!!!\n",
                            ProcessId(), pszOperation, un32Line, DuzFileNameFromPath(pszFile));
    return DUZ_RESULT_NULL_PARAM;
}
