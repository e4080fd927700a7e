#include "PoolKinds.h"

DUZ_POOL_PRINT_HOOK g_pFctDuzPoolOfBuffersvPrintf = nullptr;
void* g_pCtxDuzPoolOfBuffersvPrintf = nullptr;
std::uint32_t g_un32DuzPoolOfBuffersMallocBufSizeThreshold = 0xFFFFFFFF;
std::uint32_t g_un32DuzPoolOfBuffersMallocTotalSizeThreshold = 0xFFFFFFFF;

DUZ_POOL_OF_BUFFERS_HANDLE
DUZPoolOfBuffersCreatePrivate(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                              DUZ_POOL_GET_KEY in_pFctGetKey, void* in_pContext, bool in_fIntegerKeys,
                              bool in_fTextKeys, const char*, std::uint32_t, bool in_fDynamic)
{
    const std::optional<PoolSize> size = PoolSize::Make(in_un32NbBuffers, in_un32BufferSize);
    if (!size)
        return nullptr;
    if (in_fDynamic || size->Reaches(g_un32DuzPoolOfBuffersMallocBufSizeThreshold,
                                     g_un32DuzPoolOfBuffersMallocTotalSizeThreshold))
        return TryMakeUnique<KPXDPoolOfBuffers>(size->mun32NbBuffers, size->mun32BufferSize, in_pFctGetKey,
                                                in_pContext, in_fTextKeys)
            .release();

    std::unique_ptr<DuzHash> pKeys;
    if (in_pFctGetKey) {
        const PointerKeyRules rules{
            .mpFctGetKey = in_pFctGetKey, .mpContext = in_pContext, .mfTextKeys = in_fTextKeys};
        pKeys = TryMakeUnique<DuzHash>(rules, in_fIntegerKeys && !in_fTextKeys, size->mun32NbBuffers);
        if (!pKeys)
            return nullptr;
    }
    return TryMakeUnique<FixedPool<PointerKeyPool>>(*size, in_pFctGetKey, in_pContext, std::move(pKeys),
                                                    false)
        .release();
}

void* DUZPoolOfBuffersAllocPrivate(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, DUZ_HASH_KEY in_Key,
                                   const char* in_pszFile, std::uint32_t in_un32Line)
{
    return CallPool<PointerKeyPool>(in_hPool, "DUZPoolOfBuffersAlloc", NO_BUFFER,
                                    [&](auto& pool) { return pool.Alloc(in_Key, in_pszFile, in_un32Line); });
}

DUZ_RESULT DUZPoolOfBuffersReinsertFirst(DUZ_POOL_OF_BUFFERS_HANDLE in_hPool, void* in_pBuffer)
{
    return CallPool<PointerKeyPool>(in_hPool, __func__, DUZ_RESULT_NULL_PARAM,
                                    [&](auto& pool) { return pool.ReinsertFirst(in_pBuffer); });
}

DUZ_RESULT DUZPoolOfBuffersCopyAll(DUZ_POOL_OF_BUFFERS_HANDLE in_hSource,
                                   DUZ_POOL_OF_BUFFERS_HANDLE in_hDestination)
{
    if (!in_hSource || !in_hDestination)
        return DUZ_RESULT_NULL_PARAM;
    if (in_hSource->mfDynamic && in_hDestination->mfDynamic)
        return static_cast<const KPXDPoolOfBuffers*>(in_hSource)
            ->CopyAll(static_cast<KPXDPoolOfBuffers&>(*in_hDestination));

    const auto GetSize = [](const auto& pool) { return pool.BufferSize(); };
    const std::uint32_t un32Size = OnPool(*in_hSource, GetSize);
    if (un32Size != OnPool(*in_hDestination, GetSize)) {
        ComplainAboutPool<PointerKeyPool>("Process 0x%X: DUZPoolOfBuffersCopyAll:BUG!!! Source and "
                                          "destination pool do not have the same buffer size!!!\n",
                                          ProcessId());
        return DUZ_RESULT_INVALID_PARAM;
    }
    return OnPool(*in_hSource, [&](const auto& source) {
        for (void* pBuffer = source.First(); pBuffer; pBuffer = source.Next(pBuffer)) {
            void* const pCopy = DUZPoolOfBuffersAlloc(in_hDestination, source.KeyOf(pBuffer));
            if (!pCopy) {
                ComplainAboutPool<PointerKeyPool>("Process 0x%X: DUZPoolOfBuffersCopyAll:BUG!!! Out of "
                                                  "buffer in the destination pool!!!\n",
                                                  ProcessId());
                return DUZ_RESULT_FAIL;
            }
            std::memcpy(pCopy, pBuffer, un32Size);
        }
        return DUZ_RESULT_OK;
    });
}

std::uint32_t DUZPoolOfBuffersGetReqMemory(std::uint32_t in_un32NbBuffers, std::uint32_t in_un32BufferSize,
                                           bool in_fDynamic, DUZ_POOL_GET_KEY in_pFctGetKey,
                                           bool in_fIntegerKeys, bool in_fTextKeys)
{
    const std::uint32_t un32Pool =
        in_fDynamic ? KPXDPoolOfBuffers::RequiredMemory(in_un32NbBuffers, in_un32BufferSize)
                    : FixedPool<PointerKeyPool>::RequiredMemory({in_un32NbBuffers, in_un32BufferSize}, false);
    const bool fStoreKeys = in_fIntegerKeys && !in_fTextKeys;
    return un32Pool + (in_pFctGetKey ? DUZHashGetReqMemory(in_un32NbBuffers, fStoreKeys) : 0);
}
