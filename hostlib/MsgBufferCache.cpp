#include "MsgBufferCache.h"

#include "Trace.h"

#include <pthread.h>

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <new>
#include <span>
#include <system_error>

namespace {

constexpr std::uint32_t SERIALS_AT_A_TIME = 256;

// A thread that ends and a library that closes both take caches apart. Taken before the buffer lock.
constinit std::mutex gEndOfCaches;

void Detach(DuzBufCache& io_Cache)
{
    if (!io_Cache.hLib)
        return;
    DuzMsgBufferPools& Pools = io_Cache.hLib->Buffers;
    DuzSectionGuard guard(Pools.hBufferCriticalSection);
    DuzBufCacheEmpty(Pools, io_Cache);
    DuzBufCache** ppCache = &Pools.pFirstCache;
    while (*ppCache != &io_Cache)
        ppCache = &(*ppCache)->pNext;
    *ppCache = io_Cache.pNext;
    io_Cache.hLib = nullptr;
    io_Cache.un32Generation = DUZ_BUF_NO_GENERATION;
    io_Cache.un32NbPools = 0;
    io_Cache.aClasses[DUZ_BUF_HEAP_CLASS].un32Limit = 0;
}

void Attach(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache)
{
    DuzMsgBufferPools& Pools = in_hLib->Buffers;
    DuzSectionGuard guard(Pools.hBufferCriticalSection);
    // What was freed of a library after its pools had gone is of no interest to this one.
    for (DuzBufCache::Class& Class : io_Cache.aClasses)
        DuzBufCounters().TakeOver(Class.Counters);
    for (std::uint32_t i = 0; i < Pools.un32NbPools; ++i) {
        io_Cache.aun32BufSize[i] = Pools.aPools[i].un32BufSize;
        // No thread keeps so much that it would starve the others.
        io_Cache.aClasses[i].un32Limit = std::min(DUZ_MAX_CACHED_BUFFERS, Pools.aPools[i].un32NbBuf / 4);
    }
    io_Cache.aClasses[DUZ_BUF_HEAP_CLASS].un32Limit = DUZ_MAX_CACHED_BUFFERS;
    io_Cache.un32NbPools = Pools.un32NbPools;
    io_Cache.un32Generation = Pools.un32Generation.load(std::memory_order_relaxed);
    io_Cache.hLib = in_hLib;
    io_Cache.pNext = Pools.pFirstCache;
    Pools.pFirstCache = &io_Cache;
}

void ThreadEnds(void* io_pCache)
{
    std::lock_guard guard(gEndOfCaches);
    Detach(*static_cast<DuzBufCache*>(io_pCache));
}

// Has ThreadEnds called for this thread. The destructor of a thread_local object would come too early: those
// of the application may still release messages, and then nobody would give the cache back a second time.
void WatchThisThread()
{
    static const pthread_key_t sKey = [] {
        pthread_key_t key{};
        if (const int nError = pthread_key_create(&key, ThreadEnds))
            throw std::system_error(nError, std::generic_category(), "pthread_key_create");
        return key;
    }();
    if (const int nError = pthread_setspecific(sKey, &duzbuf::tCache))
        throw std::system_error(nError, std::generic_category(), "pthread_setspecific");
}

// The blocks are of one kind.
void GiveAway(DUZ_LIB_HANDLE in_hLib, std::span<const DuzReleasedMessage> in_Blocks, DuzBufSurplus in_Surplus)
{
    if (in_Surplus == DuzBufSurplus::ToReleaseQueue) {
        DuzMainLock& Lock = in_hLib->MainLock;
        DuzSectionGuard guard(Lock.hMessagesToReleaseCriticalSection);
        const std::uint32_t un32Nb = Lock.un32NbMessagesToRelease.load(std::memory_order_relaxed);
        if (in_Blocks.size() <= DUZ_MAX_MESSAGES_TO_RELEASE - un32Nb) {
            std::ranges::copy(in_Blocks, Lock.aMessagesToRelease.begin() + un32Nb);
            Lock.un32NbMessagesToRelease.store(un32Nb + static_cast<std::uint32_t>(in_Blocks.size()),
                                               std::memory_order_relaxed);
            return;
        }
    }
    if (in_Blocks.front().un32PoolIndex == DUZ_BUF_NO_POOL) {
        for (const DuzReleasedMessage& Block : in_Blocks)
            std::free(Block.pBlock);
        return;
    }
    DuzSectionGuard guard(in_hLib->Buffers.hBufferCriticalSection);
    for (const DuzReleasedMessage& Block : in_Blocks)
        DuzPoolPut(in_hLib->Buffers, Block.pBlock, Block.un32PoolIndex, Block.un32ListGeneration);
}

// Frees the last of the messages that applications have released. False when there were fewer than asked for.
bool FreeReleasedMessages(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Max)
{
    DuzMainLock& Lock = in_hLib->MainLock;
    std::array<DuzReleasedMessage, 64> aBlocks;
    std::uint32_t un32Nb = 0;
    {
        // Nothing is freed with the lock held: whoever releases should not wait for the heap.
        DuzSectionGuard guard(Lock.hMessagesToReleaseCriticalSection);
        const std::uint32_t un32Waiting = Lock.un32NbMessagesToRelease.load(std::memory_order_relaxed);
        un32Nb = std::min<std::uint32_t>({un32Waiting, in_un32Max, aBlocks.size()});
        std::copy_n(Lock.aMessagesToRelease.begin() + (un32Waiting - un32Nb), un32Nb, aBlocks.begin());
        Lock.un32NbMessagesToRelease.store(un32Waiting - un32Nb, std::memory_order_relaxed);
    }
    for (const DuzReleasedMessage& Block : std::span(aBlocks).first(un32Nb)) {
        if (Block.un32ListGeneration == io_Cache.un32Generation || Block.un32PoolIndex == DUZ_BUF_HEAP_CLASS)
            duzbuf::Keep(in_hLib, io_Cache, Block.un32PoolIndex, Block.pBlock, DuzBufSurplus::ToPool);
        else
            GiveAway(in_hLib, {&Block, 1}, DuzBufSurplus::ToPool);
    }
    return un32Nb == std::min<std::uint32_t>(in_un32Max, aBlocks.size());
}

void FreeAllReleasedMessages(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache)
{
    while (FreeReleasedMessages(in_hLib, io_Cache, DUZ_MAX_MESSAGES_TO_RELEASE)) {
    }
}

enum class Refilled { Yes, PoolEmpty, NoMemory };

// Puts blocks of the pool into the empty class.
Refilled Refill(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Class)
{
    DuzMsgBufferPools& Pools = in_hLib->Buffers;
    DuzBufCache::Class& Class = io_Cache.aClasses[in_un32Class];
    // What was released last is still in some cache; the pool's blocks may not even exist yet.
    if (in_hLib->MainLock.un32NbMessagesToRelease.load(std::memory_order_relaxed) > 0) {
        (void)FreeReleasedMessages(in_hLib, io_Cache, std::max(1u, (Class.un32Limit + 1) / 2));
        if (Class.un32Nb.load(std::memory_order_relaxed) > 0)
            return Refilled::Yes;
        if (Pools.aun32NbFree[in_un32Class].load(std::memory_order_relaxed) == 0)
            FreeAllReleasedMessages(in_hLib, io_Cache);
        if (Class.un32Nb.load(std::memory_order_relaxed) > 0)
            return Refilled::Yes;
    }
    if (Pools.aun32NbFree[in_un32Class].load(std::memory_order_relaxed) == 0)
        return Refilled::PoolEmpty;
    {
        DuzSectionGuard guard(Pools.hBufferCriticalSection);
        // The list may just have been rebuilt; the thread's next call takes notice of it.
        if (Pools.un32Generation.load(std::memory_order_relaxed) != io_Cache.un32Generation ||
            Pools.aun32NbFree[in_un32Class].load(std::memory_order_relaxed) == 0)
            return Refilled::PoolEmpty;
        const std::uint32_t un32Nb =
            DuzPoolTake(Pools, in_un32Class, std::max(1u, (Class.un32Limit + 1) / 2), Class.apBlocks.data());
        Class.un32Nb.store(un32Nb, std::memory_order_relaxed);
        if (un32Nb > 0)
            return Refilled::Yes;
    }
    DUZ_LOG_ERR(in_hLib, "DuzBufMalloc: malloc failed, out of memory!\n");
    return Refilled::NoMemory;
}

DuzBufHeader* TakeFromHeap(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Class,
                           std::uint32_t in_un32Size)
{
    const std::uint64_t un64BlockSize = DuzBufBlockSize(in_un32Size);
    DuzBufCache::Class& Spare = io_Cache.aClasses[DUZ_BUF_HEAP_CLASS];
    DuzBufHeader* pBlock = nullptr;
    if (Spare.un32Nb.load(std::memory_order_relaxed) == 0 && un64BlockSize <= DUZ_MAX_KEPT_HEAP_BLOCK_SIZE)
        (void)Refill(in_hLib, io_Cache, DUZ_BUF_HEAP_CLASS);
    if (const std::uint32_t un32Nb = Spare.un32Nb.load(std::memory_order_relaxed)) {
        DuzBufHeader* const pSpare = Spare.apBlocks[un32Nb - 1];
        if (pSpare->un32BlockSize >= un64BlockSize && pSpare->un32BlockSize / 2 <= un64BlockSize) {
            Spare.un32Nb.store(un32Nb - 1, std::memory_order_relaxed);
            pBlock = pSpare;
        }
    }
    if (!pBlock) {
        void* const pMemory = std::malloc(un64BlockSize - DUZ_BUF_COUNTED_HEADER_SIZE + sizeof(DuzBufHeader));
        if (!pMemory) {
            DUZ_LOG_ERR(in_hLib, "DuzBufMalloc: malloc failed, out of memory!\n");
            return nullptr;
        }
        pBlock = new (pMemory) DuzBufHeader{DuzBufState::Freed,
                                            DUZ_BUF_NO_POOL,
                                            0,
                                            DUZ_BUF_HEAP_GENERATION,
                                            nullptr,
                                            0,
                                            static_cast<std::uint32_t>(un64BlockSize)};
    }
    io_Cache.aClasses[in_un32Class].Counters.MissMalloc.Add(1);
    return duzbuf::HandOut(pBlock, in_un32Size);
}

} // namespace

namespace duzbuf {

constinit thread_local DuzBufCache tCache;

void SwitchCache(DUZ_LIB_HANDLE in_hLib)
{
    WatchThisThread();
    std::lock_guard guard(gEndOfCaches);
    Detach(tCache);
    if (in_hLib->Buffers.un32Generation.load(std::memory_order_relaxed) != DUZ_BUF_HEAP_GENERATION)
        Attach(in_hLib, tCache);
}

void Spill(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Class,
           DuzBufSurplus in_Surplus)
{
    DuzBufCache::Class& Class = io_Cache.aClasses[in_un32Class];
    const std::uint32_t un32Generation =
        in_un32Class == DUZ_BUF_HEAP_CLASS ? DUZ_BUF_HEAP_GENERATION : io_Cache.un32Generation.load();
    const std::uint32_t un32Nb = Class.un32Nb.load(std::memory_order_relaxed);
    const std::uint32_t un32Keep = (Class.un32Limit + 1) / 2;
    const std::uint32_t un32NbAway = un32Nb - un32Keep;

    // The oldest go: what was used last is still in the processor's cache.
    std::array<DuzReleasedMessage, DUZ_MAX_CACHED_BUFFERS + 1> aAway;
    for (std::uint32_t i = 0; i < un32NbAway; ++i)
        aAway[i] = {Class.apBlocks[i], in_un32Class, un32Generation};
    std::copy_n(Class.apBlocks.begin() + un32NbAway, un32Keep, Class.apBlocks.begin());
    Class.un32Nb.store(un32Keep, std::memory_order_relaxed);
    GiveAway(in_hLib, std::span(aAway).first(un32NbAway), in_Surplus);
}

void GiveBackOther(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, DuzBufHeader* in_pBlock,
                   DuzBufSurplus in_Surplus)
{
    const DuzReleasedMessage Block{in_pBlock, in_pBlock->un32PoolIndex, in_pBlock->un32ListGeneration};
    if (Block.un32ListGeneration != DUZ_BUF_HEAP_GENERATION) {
        io_Cache.aClasses[DUZ_BUF_HEAP_CLASS].Counters.HitRelease.Add(1);
        GiveAway(in_hLib, {&Block, 1}, in_Surplus);
        return;
    }
    const std::uint32_t un32Class = ClassOf(io_Cache, DuzBufBlockSize(in_pBlock->un32RequestedSize));
    io_Cache.aClasses[un32Class].Counters.MissFree.Add(1);
    if (in_pBlock->un32BlockSize <= DUZ_MAX_KEPT_HEAP_BLOCK_SIZE)
        Keep(in_hLib, io_Cache, DUZ_BUF_HEAP_CLASS, in_pBlock, in_Surplus);
    else
        GiveAway(in_hLib, {&Block, 1}, in_Surplus);
}

std::uint32_t RefillSerials(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache)
{
    const std::uint32_t un32First =
        in_hLib->Buffers.un32LastSerial.fetch_add(SERIALS_AT_A_TIME, std::memory_order_relaxed) + 1;
    io_Cache.un32NextSerial.store(un32First, std::memory_order_relaxed);
    io_Cache.un32EndSerial.store(un32First + SERIALS_AT_A_TIME, std::memory_order_relaxed);
    return un32First;
}

} // namespace duzbuf

void DuzFreeReleasedMessages(DUZ_LIB_HANDLE in_hLib)
{
    FreeAllReleasedMessages(in_hLib, DuzBufCacheOf(in_hLib));
}

void DUZUpdatePreFreePoolsList(DUZ_LIB_HANDLE in_hLib)
{
    DuzMsgBufferPools& Pools = in_hLib->Buffers;
    std::lock_guard endGuard(gEndOfCaches);
    DuzSectionGuard guard(Pools.hBufferCriticalSection);
    while (Pools.pFirstCache)
        Detach(*Pools.pFirstCache);
    DuzMainLock& Lock = in_hLib->MainLock; // its own locks may be gone already, and nobody else is left
    const std::uint32_t un32NbReleased = Lock.un32NbMessagesToRelease.exchange(0, std::memory_order_relaxed);
    for (const DuzReleasedMessage& Block : std::span(Lock.aMessagesToRelease).first(un32NbReleased))
        DuzPoolPut(Pools, Block.pBlock, Block.un32PoolIndex, Block.un32ListGeneration);
    Pools.aPools.reset();
    Pools.OfHeap.Clear();
    Pools.un32NbPools = 0;
    Pools.un32Generation.store(DUZ_BUF_HEAP_GENERATION, std::memory_order_relaxed);
}

DuzBufHeader* DuzBufTake(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Size,
                         bool in_fExactPool)
{
    const std::uint64_t un64BlockSize = DuzBufBlockSize(in_un32Size);
    const std::uint32_t un32Class = duzbuf::ClassOf(io_Cache, un64BlockSize);
    if (in_fExactPool &&
        (un32Class == DUZ_BUF_HEAP_CLASS || io_Cache.aun32BufSize[un32Class] != un64BlockSize))
        return nullptr;
    if (DuzBufHeader* const pBlock = DuzBufTakeCached(io_Cache, un32Class, in_un32Size))
        return pBlock;
    if (un32Class != DUZ_BUF_HEAP_CLASS) {
        switch (Refill(in_hLib, io_Cache, un32Class)) {
        case Refilled::Yes:
            return DuzBufTakeCached(io_Cache, un32Class, in_un32Size);
        case Refilled::PoolEmpty:
            break;
        case Refilled::NoMemory:
            return nullptr;
        }
    }
    return in_fExactPool ? nullptr : TakeFromHeap(in_hLib, io_Cache, un32Class, in_un32Size);
}
