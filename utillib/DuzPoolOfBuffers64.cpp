#include "PoolKinds.h"

DUZ_POOL_PRINT_HOOK g_pFctDuzPoolOfBuffers64vPrintf = nullptr;
std::uint32_t g_un32DuzPoolOfBuffers64MallocBufSizeThreshold = 0xFFFFFFFF;
std::uint32_t g_un32DuzPoolOfBuffers64MallocTotalSizeThreshold = 0xFFFFFFFF;

DUZ_POOL_OF_BUFFERS64_HANDLE
DUZPoolOfBuffers64CreatePrivate(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                                DUZ_POOL64_GET_KEY in_pFctGetKey, void* in_pContext, const char*,
                                std::uint32_t, bool in_fSeparate)
{
    const std::optional<PoolSize> size = PoolSize::Make(in_un32NbBuffers, in_un32BufferSize);
    if (!size)
        return nullptr;
    const bool fSeparate = in_fSeparate || size->Reaches(g_un32DuzPoolOfBuffers64MallocBufSizeThreshold,
                                                         g_un32DuzPoolOfBuffers64MallocTotalSizeThreshold);
    std::unique_ptr<DuzHash64> pKeys;
    if (in_pFctGetKey) {
        pKeys =
            TryMakeUnique<DuzHash64>(WideKeyRules{in_pFctGetKey, in_pContext}, false, size->mun32NbBuffers);
        if (!pKeys)
            return nullptr;
    }
    return TryMakeUnique<FixedPool<WideKeyPool>>(*size, in_pFctGetKey, in_pContext, std::move(pKeys),
                                                 fSeparate)
        .release();
}

void* DUZPoolOfBuffers64AllocPrivate(DUZ_POOL_OF_BUFFERS64_HANDLE in_hPool, std::uint64_t in_un64Key)
{
    return CallPool<WideKeyPool>(in_hPool, "DUZPoolOfBuffers64Alloc", NO_BUFFER,
                                 [&](auto& pool) { return pool.Alloc(in_un64Key, __FILE__, __LINE__); });
}

std::uint32_t DUZPoolOfBuffers64GetReqMemory(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                                             bool in_fSeparate, DUZ_POOL64_GET_KEY in_pFctGetKey,
                                             bool in_fIntegerKeys, bool in_fTextKeys)
{
    const bool fStoreKeys = in_fIntegerKeys && !in_fTextKeys;
    return FixedPool<WideKeyPool>::RequiredMemory({in_un32NbBuffers, in_un32BufferSize}, in_fSeparate) +
           (in_fSeparate ? DUZHash64GetReqMemory(in_un32NbBuffers, false) : 0) +
           (in_pFctGetKey ? DUZHash64GetReqMemory(in_un32NbBuffers, fStoreKeys) : 0);
}
