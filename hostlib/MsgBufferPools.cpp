#include "MsgBufferPools.h"

#include "LibContext.h"
#include "MsgBufferCache.h"
#include "hostlib/DuzLibStats.h"

#include <algorithm>
#include <cstdlib>
#include <new>
#include <span>

namespace {

struct BuiltInList {
    std::uint32_t un32MinReceiveFifoSize;
    std::uint32_t un32NbPools;
    _DUZ_PREALLOC_BUF_POOL aPools[6];
};

// The more messages may wait, the more blocks are kept.
constexpr BuiltInList BUILT_IN_LISTS[] = {
    {512000, 6, {{384, 8192}, {512, 4096}, {1024, 1024}, {4096, 256}, {8192, 16}, {20000, 64}}},
    {128000, 6, {{384, 2048}, {512, 512}, {1024, 256}, {4096, 128}, {8192, 8}, {20000, 48}}},
    {0, 5, {{384, 256}, {512, 64}, {1024, 64}, {4096, 16}, {8192, 8}}},
};

void ChooseBuiltInList(_DUZ_LIB_PARAMS& io_Params)
{
    const BuiltInList& List = *std::ranges::find_if(BUILT_IN_LISTS, [&](const BuiltInList& list) {
        return io_Params.un32ReceiveFifoSize >= list.un32MinReceiveFifoSize;
    });
    io_Params.un32NbPreAllocBufferPools = List.un32NbPools;
    std::copy_n(List.aPools, List.un32NbPools, io_Params.aun32PreAllocBufferPools);
}

bool DescribesCurrentList(const _DUZ_LIB_PARAMS& in_Params, const DuzMsgBufferPools& in_Pools)
{
    return in_Pools.aPools && in_Pools.un32NbPools == in_Params.un32NbPreAllocBufferPools &&
           std::equal(in_Params.aun32PreAllocBufferPools,
                      in_Params.aun32PreAllocBufferPools + in_Params.un32NbPreAllocBufferPools,
                      in_Pools.aPools.get(), [](const _DUZ_PREALLOC_BUF_POOL& a, const DuzBufPool& b) {
                          return a.un32BufSize == b.un32BufSize && a.un32NbBuf == b.un32NbBuf;
                      });
}

DuzBufPool* FindPool(DuzBufPool* in_aPools, std::uint32_t in_un32NbPools, std::uint32_t in_un32BufSize)
{
    DuzBufPool* const pEnd = in_aPools + in_un32NbPools;
    DuzBufPool* const pPool = std::find_if(
        in_aPools, pEnd, [&](const DuzBufPool& pool) { return pool.un32BufSize == in_un32BufSize; });
    return pPool == pEnd ? nullptr : pPool;
}

std::uint32_t NewGeneration()
{
    static std::atomic<std::uint32_t> sun32Last{0};
    std::uint32_t un32;
    do {
        un32 = sun32Last.fetch_add(1, std::memory_order_relaxed) + 1;
    } while (un32 == DUZ_BUF_HEAP_GENERATION || un32 == DUZ_BUF_NO_GENERATION);
    return un32;
}

// The blocks get 64-byte lines of their own: neighbours are in use by different threads.
DuzBufHeader* MakeBlock(const DuzBufPool& in_Pool, std::uint32_t in_un32Index,
                        std::uint32_t in_un32Generation)
{
    const std::size_t size = std::size_t{in_Pool.un32BufSize} + sizeof(DuzBufHeader);
    void* const pMemory = std::aligned_alloc(64, (size + 63) & ~std::size_t{63});
    if (!pMemory)
        return nullptr;
    return new (pMemory)
        DuzBufHeader{DuzBufState::Freed, in_un32Index, 0, in_un32Generation, nullptr, 0, in_Pool.un32BufSize};
}

} // namespace

void DuzBufPool::Clear()
{
    while (un32NbMade > 0)
        std::free(apFree[--un32NbMade]);
}

std::uint32_t DuzPoolTake(DuzMsgBufferPools& io_Pools, std::uint32_t in_un32Pool, std::uint32_t in_un32Max,
                          DuzBufHeader** out_apBlocks)
{
    DuzBufPool& Pool = in_un32Pool == DUZ_BUF_HEAP_CLASS ? io_Pools.OfHeap : io_Pools.aPools[in_un32Pool];
    std::uint32_t un32Nb = std::min(in_un32Max, Pool.un32NbMade);
    if (un32Nb > 0) {
        Pool.un32NbMade -= un32Nb;
        std::copy_n(Pool.apFree.get() + Pool.un32NbMade, un32Nb, out_apBlocks);
    } else if (Pool.un32NbUnmade > 0) {
        out_apBlocks[0] =
            MakeBlock(Pool, in_un32Pool, io_Pools.un32Generation.load(std::memory_order_relaxed));
        un32Nb = out_apBlocks[0] ? 1 : 0;
        Pool.un32NbUnmade -= un32Nb;
    }
    io_Pools.aun32NbFree[in_un32Pool].store(Pool.NbFree(), std::memory_order_relaxed);
    return un32Nb;
}

void DuzPoolPut(DuzMsgBufferPools& io_Pools, DuzBufHeader* in_pBlock, std::uint32_t in_un32Pool,
                std::uint32_t in_un32Generation)
{
    const std::uint32_t un32Generation = io_Pools.un32Generation.load(std::memory_order_relaxed);
    DuzBufPool* pPool = nullptr;
    std::uint32_t un32Pool = in_un32Pool;
    if (in_un32Pool == DUZ_BUF_HEAP_CLASS) {
        pPool = &io_Pools.OfHeap;
    } else if (in_un32Generation == un32Generation) {
        pPool = &io_Pools.aPools[in_un32Pool];
    } else if (in_un32Generation != DUZ_BUF_HEAP_GENERATION) {
        pPool = FindPool(io_Pools.aPools.get(), io_Pools.un32NbPools, in_pBlock->un32BlockSize);
        if (pPool) {
            un32Pool = static_cast<std::uint32_t>(pPool - io_Pools.aPools.get());
            in_pBlock->un32PoolIndex = un32Pool;
            in_pBlock->un32ListGeneration = un32Generation;
        }
    }
    if (!pPool || pPool->NbFree() == pPool->un32NbBuf) {
        std::free(in_pBlock);
        return;
    }
    pPool->apFree[pPool->un32NbMade++] = in_pBlock;
    io_Pools.aun32NbFree[un32Pool].store(pPool->NbFree(), std::memory_order_relaxed);
}

void DuzBufCacheEmpty(DuzMsgBufferPools& io_Pools, DuzBufCache& io_Cache)
{
    const std::uint32_t un32Generation = io_Cache.un32Generation;
    const bool fSamePools = un32Generation == io_Pools.un32Generation.load(std::memory_order_relaxed);
    for (std::uint32_t i = 0; i <= DUZ_BUF_HEAP_CLASS; ++i) {
        DuzBufCache::Class& Class = io_Cache.aClasses[i];
        const bool fHeap = i == DUZ_BUF_HEAP_CLASS;
        const std::uint32_t un32Nb = Class.un32Nb.exchange(0, std::memory_order_relaxed);
        for (DuzBufHeader* const pBlock : std::span(Class.apBlocks).first(un32Nb))
            DuzPoolPut(io_Pools, pBlock, i, fHeap ? DUZ_BUF_HEAP_GENERATION : un32Generation);
        (fHeap || fSamePools ? io_Pools.aCounters[i] : io_Pools.OfOldPools).TakeOver(Class.Counters);
    }
    io_Pools.un32NbSerialsLost += io_Cache.NbSerials();
    io_Cache.un32NextSerial.store(io_Cache.un32EndSerial.load(std::memory_order_relaxed),
                                  std::memory_order_relaxed);
}

DUZ_RESULT DUZUpdatePreAllocPoolsList(DUZ_LIB_HANDLE in_hLib)
{
    DuzMsgBufferPools& Pools = in_hLib->Buffers;
    _DUZ_LIB_PARAMS& Params = in_hLib->Params;
    DuzSectionGuard guard(Pools.hBufferCriticalSection);

    if (Params.un32NbPreAllocBufferPools == 0)
        ChooseBuiltInList(Params);
    if (DescribesCurrentList(Params, Pools))
        return DUZ_RESULT_OK;

    const std::uint32_t un32NbPools = Params.un32NbPreAllocBufferPools;
    std::unique_ptr<DuzBufPool[]> aPools(new (std::nothrow) DuzBufPool[un32NbPools]);
    if (!aPools)
        return DUZ_RESULT_NOT_ENOUGH_MEMORY;
    for (std::uint32_t i = 0; i < un32NbPools; ++i) {
        aPools[i].un32BufSize = Params.aun32PreAllocBufferPools[i].un32BufSize;
        aPools[i].un32NbBuf = Params.aun32PreAllocBufferPools[i].un32NbBuf;
        aPools[i].apFree.reset(new (std::nothrow) DuzBufHeader*[aPools[i].un32NbBuf]);
        if (!aPools[i].apFree)
            return DUZ_RESULT_NOT_ENOUGH_MEMORY;
    }

    if (!Pools.OfHeap.apFree) {
        Pools.OfHeap.apFree.reset(new (std::nothrow) DuzBufHeader*[DUZ_MAX_KEPT_HEAP_BLOCKS]);
        if (!Pools.OfHeap.apFree)
            return DUZ_RESULT_NOT_ENOUGH_MEMORY;
        Pools.OfHeap.un32NbBuf = DUZ_MAX_KEPT_HEAP_BLOCKS;
    }

    const std::uint32_t un32Generation = NewGeneration();
    for (std::uint32_t i = 0; i < un32NbPools; ++i) {
        DuzBufPool& New = aPools[i];
        New.un32NbUnmade = New.un32NbBuf;
        DuzBufPool* const pOld = FindPool(Pools.aPools.get(), Pools.un32NbPools, New.un32BufSize);
        if (pOld) {
            // The blocks that are out keep their places for when they come back.
            New.un32NbUnmade -= std::min(New.un32NbBuf, pOld->un32NbBuf - pOld->NbFree());
            while (pOld->un32NbMade > 0 && New.un32NbUnmade > 0) {
                DuzBufHeader* const pBlock = pOld->apFree[--pOld->un32NbMade];
                pBlock->un32PoolIndex = i;
                pBlock->un32ListGeneration = un32Generation;
                New.apFree[New.un32NbMade++] = pBlock;
                --New.un32NbUnmade;
            }
        }
        Pools.aun32NbFree[i].store(New.NbFree(), std::memory_order_relaxed);
    }

    Pools.aPools = std::move(aPools);
    Pools.un32NbPools = un32NbPools;
    Pools.un32Generation.store(un32Generation, std::memory_order_relaxed);
    // The threads' caches come over by themselves.
    for (std::uint32_t i = 0; i < DUZ_BUF_HEAP_CLASS; ++i)
        Pools.OfOldPools.TakeOver(Pools.aCounters[i]);
    return DUZ_RESULT_OK;
}

void DuzBufGetCounters(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_STATS* io_pStats, std::uint32_t* out_pun32MsgSerial)
{
    DuzFreeReleasedMessages(in_hLib);

    DuzMsgBufferPools& Pools = in_hLib->Buffers;
    DuzSectionGuard guard(Pools.hBufferCriticalSection);
    const std::uint32_t un32Generation = Pools.un32Generation.load(std::memory_order_relaxed);
    _DUZ_LIB_STATS Stats{};
    std::uint32_t un32MsgSerial =
        Pools.un32LastSerial.load(std::memory_order_relaxed) - Pools.un32NbSerialsLost;

    const auto AddToLibrary = [&](const DuzBufCounters& counters) {
        Stats.un64BufPoolHit += counters.Hit.Get();
        Stats.un64BufPoolHitRelease += counters.HitRelease.Get();
        Stats.un64BufPoolMissMalloc += counters.MissMalloc.Get();
        Stats.un64BufPoolMissFree += counters.MissFree.Get();
    };
    const auto AddToPool = [&](_DUZ_LIB_STATS_POOL& io_Pool, const DuzBufCounters& counters) {
        io_Pool.un64Hit += counters.Hit.Get();
        io_Pool.un64HitRelease += counters.HitRelease.Get();
        io_Pool.un64MissMalloc += counters.MissMalloc.Get();
        io_Pool.un64MissFree += counters.MissFree.Get();
    };
    AddToLibrary(Pools.OfOldPools);
    std::ranges::for_each(Pools.aCounters, AddToLibrary);
    for (std::uint32_t i = 0; i < Pools.un32NbPools; ++i) {
        Stats.aPools[i].un32NbFree = Pools.aPools[i].NbFree();
        AddToPool(Stats.aPools[i], Pools.aCounters[i]);
    }
    for (const DuzBufCache* pCache = Pools.pFirstCache; pCache; pCache = pCache->pNext) {
        un32MsgSerial -= pCache->NbSerials();
        for (const DuzBufCache::Class& Class : pCache->aClasses)
            AddToLibrary(Class.Counters);
        if (pCache->un32Generation != un32Generation)
            continue;
        for (std::uint32_t i = 0; i < Pools.un32NbPools; ++i) {
            AddToPool(Stats.aPools[i], pCache->aClasses[i].Counters);
            Stats.aPools[i].un32NbFree += pCache->aClasses[i].un32Nb.load(std::memory_order_relaxed);
        }
    }

    if (io_pStats) {
        io_pStats->un32NbPools = Pools.un32NbPools;
        std::ranges::copy(Stats.aPools, io_pStats->aPools);
        io_pStats->un64BufPoolHit = Stats.un64BufPoolHit;
        io_pStats->un64BufPoolHitRelease = Stats.un64BufPoolHitRelease;
        io_pStats->un64BufPoolMissMalloc = Stats.un64BufPoolMissMalloc;
        io_pStats->un64BufPoolMissFree = Stats.un64BufPoolMissFree;
        io_pStats->un32CurrentAllocated =
            static_cast<std::uint32_t>(Stats.un64BufPoolHit + Stats.un64BufPoolMissMalloc -
                                       Stats.un64BufPoolHitRelease - Stats.un64BufPoolMissFree);
    }
    if (out_pun32MsgSerial)
        *out_pun32MsgSerial = un32MsgSerial;
}
