// Taking and giving back blocks: the quick way through the calling thread's cache, and the way to the pools,
// the heap and the queue of releases behind it.
#pragma once

#include "LibContext.h"
#include "MsgBuffer.h"

// Configured block sizes count a buffer header of 16 bytes.
constexpr std::uint32_t DUZ_BUF_COUNTED_HEADER_SIZE = 16;
constexpr std::uint32_t DUZ_MIN_MSG_SIZE = 96;

constexpr std::uint64_t DuzBufBlockSize(std::uint32_t un32RequestedSize)
{
    return (std::uint64_t{un32RequestedSize} + DUZ_BUF_COUNTED_HEADER_SIZE + 7) & ~std::uint64_t{7};
}

// Where a cache that is full puts its surplus.
enum class DuzBufSurplus {
    ToPool,
    ToReleaseQueue, // for the next thread that leaves the main lock: mostly a sender, who needs blocks
};

namespace duzbuf {

// One for each thread, which serves the library that the thread has called last.
extern constinit thread_local DuzBufCache tCache;
// Moves it to another library, or to the library's new list of pools.
void SwitchCache(DUZ_LIB_HANDLE in_hLib);
void Spill(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Class,
           DuzBufSurplus in_Surplus);
// A block of the heap or of an earlier list of pools.
void GiveBackOther(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, DuzBufHeader* in_pBlock,
                   DuzBufSurplus in_Surplus);
// Returns the first of a new range.
std::uint32_t RefillSerials(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache);

inline std::uint32_t ClassOf(const DuzBufCache& in_Cache, std::uint64_t in_un64BlockSize)
{
    for (std::uint32_t i = 0; i < in_Cache.un32NbPools; ++i) {
        if (in_Cache.aun32BufSize[i] >= in_un64BlockSize)
            return i;
    }
    return DUZ_BUF_HEAP_CLASS;
}

inline void Keep(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Class,
                 DuzBufHeader* in_pBlock, DuzBufSurplus in_Surplus)
{
    DuzBufCache::Class& Class = io_Cache.aClasses[in_un32Class];
    const std::uint32_t un32Nb = Class.un32Nb.load(std::memory_order_relaxed);
    Class.apBlocks[un32Nb] = in_pBlock;
    Class.un32Nb.store(un32Nb + 1, std::memory_order_relaxed);
    if (un32Nb >= Class.un32Limit) [[unlikely]]
        Spill(in_hLib, io_Cache, in_un32Class, in_Surplus);
}

inline DuzBufHeader* HandOut(DuzBufHeader* io_pBlock, std::uint32_t in_un32Size)
{
    io_pBlock->un32RequestedSize = in_un32Size;
    io_pBlock->un32ReceivedSize = 0;
    io_pBlock->State.store(DuzBufState::Owned, std::memory_order_relaxed);
    return io_pBlock;
}

} // namespace duzbuf

// Whether the thread's cache serves this library and its current pools.
inline bool DuzBufCacheFits(DUZ_LIB_HANDLE in_hLib)
{
    return duzbuf::tCache.un32Generation.load(std::memory_order_relaxed) ==
           in_hLib->Buffers.un32Generation.load(std::memory_order_relaxed);
}

// What the calling thread keeps of the library's blocks.
inline DuzBufCache& DuzBufCacheOf(DUZ_LIB_HANDLE in_hLib)
{
    if (!DuzBufCacheFits(in_hLib)) [[unlikely]]
        duzbuf::SwitchCache(in_hLib);
    return duzbuf::tCache;
}

// A block that the thread already holds, or null.
inline DuzBufHeader* DuzBufTakeCached(DuzBufCache& io_Cache, std::uint32_t in_un32Class,
                                      std::uint32_t in_un32Size)
{
    DuzBufCache::Class& Class = io_Cache.aClasses[in_un32Class];
    const std::uint32_t un32Nb = Class.un32Nb.load(std::memory_order_relaxed);
    if (in_un32Class == DUZ_BUF_HEAP_CLASS || un32Nb == 0) [[unlikely]]
        return nullptr;
    Class.un32Nb.store(un32Nb - 1, std::memory_order_relaxed);
    Class.Counters.Hit.Add(1);
    return duzbuf::HandOut(Class.apBlocks[un32Nb - 1], in_un32Size);
}

// Who sends a message mostly wants another one like it soon. The block for that was last written or read by
// the receiver, so its lines have to come over from there, and can do so now.
inline void DuzBufPrefetchNext(DUZ_LIB_HANDLE in_hLib, const DuzBufHeader& in_Block)
{
    constexpr std::uint32_t LINE = 64;
    constexpr std::uint32_t MAX_LENGTH = 32 * LINE;
    const DuzBufCache& Cache = duzbuf::tCache;
    if (!DuzBufCacheFits(in_hLib) || in_Block.un32ListGeneration != Cache.un32Generation)
        return;
    const DuzBufCache::Class& Class = Cache.aClasses[in_Block.un32PoolIndex];
    const std::uint32_t un32Nb = Class.un32Nb.load(std::memory_order_relaxed);
    if (un32Nb == 0)
        return;
    const auto* const pNext = reinterpret_cast<const char*>(Class.apBlocks[un32Nb - 1]);
    const std::uint32_t un32Length = std::min(in_Block.un32RequestedSize, MAX_LENGTH);
    for (std::uint32_t i = 0; i < un32Length; i += LINE)
        __builtin_prefetch(pNext + i, 1);
}

// A block from wherever one can be had.
DuzBufHeader* DuzBufTake(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache, std::uint32_t in_un32Size,
                         bool in_fExactPool);

// The caller has brought the state to Freed, so that the block is its alone.
[[gnu::always_inline]] inline void DuzBufGiveBack(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache,
                                                  DuzBufHeader* in_pBlock, DuzBufSurplus in_Surplus)
{
    if (in_pBlock->un32ListGeneration != io_Cache.un32Generation.load(std::memory_order_relaxed))
        [[unlikely]] {
        duzbuf::GiveBackOther(in_hLib, io_Cache, in_pBlock, in_Surplus);
        return;
    }
    const std::uint32_t un32Class = in_pBlock->un32PoolIndex;
    io_Cache.aClasses[un32Class].Counters.HitRelease.Add(1);
    duzbuf::Keep(in_hLib, io_Cache, un32Class, in_pBlock, in_Surplus);
}

inline std::uint32_t DuzNextSerial(DUZ_LIB_HANDLE in_hLib, DuzBufCache& io_Cache)
{
    std::uint32_t un32Serial = io_Cache.un32NextSerial.load(std::memory_order_relaxed);
    if (un32Serial == io_Cache.un32EndSerial.load(std::memory_order_relaxed)) [[unlikely]]
        un32Serial = duzbuf::RefillSerials(in_hLib, io_Cache);
    io_Cache.un32NextSerial.store(un32Serial + 1, std::memory_order_relaxed);
    return un32Serial;
}

// Frees what applications have released; called by whoever leaves the main lock.
void DuzFreeReleasedMessages(DUZ_LIB_HANDLE in_hLib);
