// The pre-allocated pools that messages come from.
//
// A pool under one lock would make eight threads slower than the heap. So every thread keeps a few blocks of
// each pool for itself (DuzBufCache), and touches the pool only for a batch of them.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "utillib/DuzPlatform.h"

#include <array>
#include <atomic>
#include <memory>

struct DuzBufHeader;

constexpr std::uint32_t DUZ_MAX_CACHED_BUFFERS = 32; // of one pool in one thread
// Stands beside the pools for what is larger than all of them, and for small blocks of the heap: while a pool
// is too small for what goes on, these are kept for the next messages as well.
constexpr std::uint32_t DUZ_BUF_HEAP_CLASS = DUZ_API_MAX_PREALLOC_BUF_POOLS;
constexpr std::uint32_t DUZ_MAX_KEPT_HEAP_BLOCKS = 1024;
constexpr std::uint32_t DUZ_MAX_KEPT_HEAP_BLOCK_SIZE = 8192;

// A list of pools has a number that no other list in the process ever had. 0 stands for the heap.
constexpr std::uint32_t DUZ_BUF_HEAP_GENERATION = 0;
constexpr std::uint32_t DUZ_BUF_NO_GENERATION = 0xFFFFFFFF;

// Written by one thread at a time, read by any.
class DuzTally {
  public:
    void Add(std::uint64_t un64Count) { mun64.store(Get() + un64Count, std::memory_order_relaxed); }
    std::uint64_t Get() const { return mun64.load(std::memory_order_relaxed); }
    std::uint64_t Clear()
    {
        const std::uint64_t un64 = Get();
        mun64.store(0, std::memory_order_relaxed);
        return un64;
    }

  private:
    std::atomic<std::uint64_t> mun64 = 0;
};

struct DuzBufCounters {
    DuzTally Hit;        // blocks taken from the pool
    DuzTally HitRelease; // blocks given back to it
    DuzTally MissMalloc; // blocks from the heap because the pool was empty, or none was large enough
    DuzTally MissFree;   // such blocks given back to the heap

    void TakeOver(DuzBufCounters& io_Other)
    {
        Hit.Add(io_Other.Hit.Clear());
        HitRelease.Add(io_Other.HitRelease.Clear());
        MissMalloc.Add(io_Other.MissMalloc.Clear());
        MissFree.Add(io_Other.MissFree.Clear());
    }
};

// What one thread keeps of one library. Only that thread touches it, except for the counts, until the library
// closes.
struct alignas(64) DuzBufCache {
    struct Class {
        std::atomic<std::uint32_t> un32Nb = 0;
        std::uint32_t un32Limit = 0;
        std::array<DuzBufHeader*, DUZ_MAX_CACHED_BUFFERS + 1> apBlocks{}; // one more: spilled when it is full
        DuzBufCounters Counters;
    };

    // Of the list of pools that the blocks here come from; changed under the buffer lock. A library that
    // closes takes the cache away from a thread that may just be turning to another one.
    std::atomic<std::uint32_t> un32Generation = DUZ_BUF_NO_GENERATION;
    std::uint32_t un32NbPools = 0;
    std::array<std::uint32_t, DUZ_API_MAX_PREALLOC_BUF_POOLS> aun32BufSize{};

    // Serial numbers that this thread may give: all threads share one counter and would fight for it.
    std::atomic<std::uint32_t> un32NextSerial = 0;
    std::atomic<std::uint32_t> un32EndSerial = 0;
    std::uint32_t NbSerials() const { return un32EndSerial - un32NextSerial; }

    std::array<Class, DUZ_BUF_HEAP_CLASS + 1> aClasses;

    DUZ_LIB_HANDLE hLib = nullptr; // changed under a lock of the whole process, because both may go first
    DuzBufCache* pNext = nullptr;  // of the same library; guarded by the buffer lock
};

struct DuzBufPool {
    DuzBufPool() = default;
    ~DuzBufPool() { Clear(); }
    DuzBufPool(const DuzBufPool&) = delete;
    DuzBufPool& operator=(const DuzBufPool&) = delete;

    std::uint32_t un32BufSize = 0; // as configured
    std::uint32_t un32NbBuf = 0;
    std::uint32_t un32NbUnmade = 0; // free ones that were never needed: they take no memory yet
    std::uint32_t un32NbMade = 0;   // in apFree
    std::unique_ptr<DuzBufHeader*[]> apFree;

    void Clear(); // frees what it holds
    std::uint32_t NbFree() const { return un32NbUnmade + un32NbMade; }
};

struct DuzMsgBufferPools {
    DUZ_CRITICAL_SECTION hBufferCriticalSection = nullptr; // guards all but the atomics; taken last

    // Of the current list; 0 while there is none. Every call reads it, so nothing that changes lies beside
    // it.
    alignas(64) std::atomic<std::uint32_t> un32Generation = 0;
    alignas(64) std::atomic<std::uint32_t> un32LastSerial = 0; // of the ranges given to threads

    std::uint32_t un32NbPools = 0;
    std::unique_ptr<DuzBufPool[]> aPools;
    DuzBufPool OfHeap;
    // What the pools hold, for whoever wants to know before taking the lock.
    std::array<std::atomic<std::uint32_t>, DUZ_BUF_HEAP_CLASS + 1> aun32NbFree{};

    DuzBufCache* pFirstCache = nullptr;
    // Of threads that have ended.
    std::array<DuzBufCounters, DUZ_BUF_HEAP_CLASS + 1> aCounters;
    DuzBufCounters OfOldPools;
    std::uint32_t un32NbSerialsLost = 0; // of threads that have ended
};

// --- All under the buffer lock --------------------------------------------------------------------
// Up to in_un32Max blocks that were in use before, else a new one. 0: the pool is empty, or out of memory.
std::uint32_t DuzPoolTake(DuzMsgBufferPools& io_Pools, std::uint32_t in_un32Pool, std::uint32_t in_un32Max,
                          DuzBufHeader** out_apBlocks);
// A block goes back to its pool, or to one of its size when the list has been rebuilt meanwhile, or to the
// heap.
void DuzPoolPut(DuzMsgBufferPools& io_Pools, DuzBufHeader* in_pBlock, std::uint32_t in_un32Pool,
                std::uint32_t in_un32Generation);
// Takes over all that the cache holds and has counted.
void DuzBufCacheEmpty(DuzMsgBufferPools& io_Pools, DuzBufCache& io_Cache);
