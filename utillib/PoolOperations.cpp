// The calls that work alike on both kinds of pools, written once: each refuses a null pool by name and hands
// over to the pool behind the handle.
#include "PoolKinds.h"

namespace {

template <typename Pool> DUZ_RESULT Destroy(Pool* pPool)
{
    if (!pPool)
        return DUZ_RESULT_NULL_PARAM;
    OnPool(*pPool, [](auto& pool) { delete &pool; });
    return DUZ_RESULT_OK;
}

template <typename Kind>
DUZ_RESULT Free(typename Kind::Pool* pPool, void* pBuffer, FreeSteps steps, const char* pszOperation,
                const char* pszFile, std::uint32_t un32Line)
{
    return CallPool<Kind>(pPool, pszOperation, pszFile, un32Line,
                          [&](auto& pool) { return pool.Free(pBuffer, steps, pszFile, un32Line); });
}

template <typename Kind>
DUZ_RESULT Sort(typename Kind::Pool* pPool, DUZ_POOL_COMPARE pFctCompare, const char* pszOperation)
{
    return CallPool<Kind>(pPool, pszOperation, DUZ_RESULT_INVALID_HANDLE, [&](auto& pool) -> DUZ_RESULT {
        if (!pFctCompare) {
            ComplainAboutPool<Kind>("Process 0x%X: DUZPool:BUG!!! Trying %s with NULL in_pFctCompare!!!\n",
                                    ProcessId(), pszOperation);
            return DUZ_RESULT_NULL_PARAM;
        }
        pool.Sort(pFctCompare);
        return DUZ_RESULT_OK;
    });
}

template <typename Kind>
DUZ_RESULT GetUsage(typename Kind::Pool* pPool, std::uint32_t* pun32Free, std::uint32_t* pun32Used,
                    const char* pszOperation)
{
    return CallPool<Kind>(pPool, pszOperation, DUZ_RESULT_NULL_PARAM, [&](const auto& pool) {
        std::uint32_t un32Free = 0;
        std::uint32_t un32Used = 0;
        pool.GetUsage(un32Free, un32Used);
        if (pun32Free)
            *pun32Free = un32Free;
        if (pun32Used)
            *pun32Used = un32Used;
        return DUZ_RESULT_OK;
    });
}

template <typename Kind>
DUZ_RESULT GetStats(typename Kind::Pool* pPool, DUZ_POOL_OF_BUFFERS_STATS* pStats, const char* pszOperation)
{
    return CallPool<Kind>(pPool, pszOperation, DUZ_RESULT_NULL_PARAM, [&](const auto& pool) {
        if (pStats)
            pool.GetStats(*pStats);
        return DUZ_RESULT_OK;
    });
}

} // namespace

#define DUZ_POOL_OPERATIONS(PREFIX, KIND, KEY)                                                               \
    DUZ_RESULT PREFIX##Destroy(KIND::Pool* in_hPool)                                                         \
    {                                                                                                        \
        return Destroy(in_hPool);                                                                            \
    }                                                                                                        \
    DUZ_RESULT PREFIX##SetCreateFileLine(KIND::Pool*, const char*, std::uint32_t)                            \
    {                                                                                                        \
        return DUZ_RESULT_OK;                                                                                \
    }                                                                                                        \
    DUZ_RESULT PREFIX##FreePrivate(KIND::Pool* in_hPool, void* in_pBuffer, const char* in_pszFile,           \
                                   std::uint32_t in_un32Line)                                                \
    {                                                                                                        \
        return Free<KIND>(in_hPool, in_pBuffer, {true, true}, #PREFIX "Free", in_pszFile, in_un32Line);      \
    }                                                                                                        \
    DUZ_RESULT PREFIX##FreePrivatePartial(KIND::Pool* in_hPool, void* in_pBuffer, const char* in_pszFile,    \
                                          std::uint32_t in_un32Line)                                         \
    {                                                                                                        \
        return Free<KIND>(in_hPool, in_pBuffer, {true, false}, __func__, in_pszFile, in_un32Line);           \
    }                                                                                                        \
    DUZ_RESULT PREFIX##FreePrivateFinal(KIND::Pool* in_hPool, void* in_pBuffer, const char* in_pszFile,      \
                                        std::uint32_t in_un32Line)                                           \
    {                                                                                                        \
        return Free<KIND>(in_hPool, in_pBuffer, {false, true}, __func__, in_pszFile, in_un32Line);           \
    }                                                                                                        \
    DUZ_RESULT PREFIX##SetBufferCreateFileLine(KIND::Pool* in_hPool, void* in_pBuffer,                       \
                                               const char* in_pszFile, std::uint32_t in_un32Line)            \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, in_pszFile, in_un32Line, [&](const auto& pool) {           \
            return pool.SetBufferCreateFileLine(in_pBuffer, in_pszFile, in_un32Line);                        \
        });                                                                                                  \
    }                                                                                                        \
    void* PREFIX##Find(KIND::Pool* in_hPool, KEY in_Key)                                                     \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, NO_BUFFER,                                                 \
                              [&](const auto& pool) { return pool.Find(in_Key); });                          \
    }                                                                                                        \
    void* PREFIX##First(KIND::Pool* in_hPool)                                                                \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, NO_BUFFER, [](const auto& pool) { return pool.First(); }); \
    }                                                                                                        \
    void* PREFIX##Last(KIND::Pool* in_hPool)                                                                 \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, NO_BUFFER, [](const auto& pool) { return pool.Last(); });  \
    }                                                                                                        \
    void* PREFIX##Next(KIND::Pool* in_hPool, void* in_pBuffer)                                               \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, NO_BUFFER,                                                 \
                              [&](const auto& pool) { return pool.Next(in_pBuffer); });                      \
    }                                                                                                        \
    void* PREFIX##Prev(KIND::Pool* in_hPool, void* in_pBuffer)                                               \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, NO_BUFFER,                                                 \
                              [&](const auto& pool) { return pool.Prev(in_pBuffer); });                      \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Sort(KIND::Pool* in_hPool, DUZ_POOL_COMPARE in_pFctCompare)                           \
    {                                                                                                        \
        return Sort<KIND>(in_hPool, in_pFctCompare, __func__);                                               \
    }                                                                                                        \
    void* PREFIX##FindBufferByIndex(KIND::Pool* in_hPool, std::uint32_t in_un32Index)                        \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, NO_BUFFER,                                                 \
                              [&](const auto& pool) { return pool.FindBufferByIndex(in_un32Index); });       \
    }                                                                                                        \
    DUZ_RESULT PREFIX##GetBufferIndex(KIND::Pool* in_hPool, void* in_pBuffer, std::uint32_t* out_pun32Index) \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, DUZ_RESULT_NULL_PARAM, [&](const auto& pool) {             \
            return pool.GetBufferIndex(in_pBuffer, out_pun32Index);                                          \
        });                                                                                                  \
    }                                                                                                        \
    DUZ_RESULT PREFIX##GetUsage(KIND::Pool* in_hPool, std::uint32_t* out_pun32Free,                          \
                                std::uint32_t* out_pun32Used)                                                \
    {                                                                                                        \
        return GetUsage<KIND>(in_hPool, out_pun32Free, out_pun32Used, __func__);                             \
    }                                                                                                        \
    DUZ_RESULT PREFIX##GetStats(KIND::Pool* in_hPool, DUZ_POOL_OF_BUFFERS_STATS* out_pStats)                 \
    {                                                                                                        \
        return GetStats<KIND>(in_hPool, out_pStats, __func__);                                               \
    }                                                                                                        \
    DUZ_RESULT PREFIX##ValidateBuffer(KIND::Pool* in_hPool, const void* in_pAddress)                         \
    {                                                                                                        \
        if (!in_hPool || !in_pAddress)                                                                       \
            return DUZ_RESULT_NULL_PARAM;                                                                    \
        return OnPool(*in_hPool, [&](const auto& pool) { return pool.ValidateBuffer(in_pAddress); });        \
    }                                                                                                        \
    DUZ_RESULT PREFIX##Validate(KIND::Pool* in_hPool, bool in_fVerbose, DUZ_PRINT_CALLBACK in_pFctPrint,     \
                                void* in_pPrintContext)                                                      \
    {                                                                                                        \
        return CallPool<KIND>(in_hPool, __func__, DUZ_RESULT_NULL_PARAM, [&](const auto& pool) {             \
            return pool.Validate(in_fVerbose, in_pFctPrint, in_pPrintContext);                               \
        });                                                                                                  \
    }

DUZ_POOL_OPERATIONS(DUZPoolOfBuffers, PointerKeyPool, DUZ_HASH_KEY)
DUZ_POOL_OPERATIONS(DUZPoolOfBuffers64, WideKeyPool, std::uint64_t)
