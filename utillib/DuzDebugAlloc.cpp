#include "utillib/DuzDebugAlloc.h"

#include <algorithm>
#include <array>
#include <cstdarg>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace {

using Guard = std::array<unsigned char, 8>;
constexpr Guard GUARD = {0x5B, 0xC5, 0x3A, 0x22, 0x5F, 0xC9, 0x3E, 0x26};

// In front of the data of a full block; another guard follows the data.
struct Block {
    Block* pNext;
    Block* pPrevious;
    const char* pszFile; // null: never reported as a leak
    std::size_t size;
    std::uint16_t un16Line;
    std::uint16_t un16Number;
    Guard guard;
    std::uint32_t un32Magic;

    unsigned char* Data() { return reinterpret_cast<unsigned char*>(this + 1); }
    const char* File() const { return pszFile ? pszFile : ""; }
};

// As large as the alignment that callers of malloc may rely on.
struct PartialHeader {
    std::array<std::uint32_t, 4> magics;
};

// Both kinds are told apart by the word before the data.
static_assert(offsetof(Block, un32Magic) + 4 == sizeof(Block));
static_assert(sizeof(Block) % alignof(std::max_align_t) == 0);
static_assert(sizeof(PartialHeader) % alignof(std::max_align_t) == 0);

// Guards all that follows, and the blocks' headers but for their guards and magics.
std::recursive_mutex& Lock()
{
    static std::recursive_mutex sLock;
    return sLock;
}
constinit Block g_abqueue{&g_abqueue, &g_abqueue, nullptr, 0, 0, 0, {}, 0};
bool bufimode = false;
std::uint32_t g_un32NbAllocBuffers = 0;
std::uint32_t g_un32BufferCount = 0;

// A complaint that should be heard: it ends with the terminal's bell.
__attribute__((format(printf, 1, 2))) void Ring(const char* pszFormat, ...)
{
    char text[512];
    va_list args;
    va_start(args, pszFormat);
    std::vsnprintf(text, sizeof(text), pszFormat, args);
    va_end(args);
    std::fprintf(stderr, "%s\a\n", text);
}

// The memory before a pointer from another heap is that heap's own, which the address sanitizer guards.
__attribute__((no_sanitize("address"))) std::uint32_t MagicBefore(const void* pData)
{
    return static_cast<const std::uint32_t*>(pData)[-1];
}

Block* BlockOf(const void* pData)
{
    return const_cast<Block*>(static_cast<const Block*>(pData)) - 1;
}

PartialHeader* PartialHeaderOf(void* pData)
{
    return static_cast<PartialHeader*>(pData) - 1;
}

// With the lock held.
bool NextPointsBack(const Block& block)
{
    return block.pNext->pPrevious == &block;
}
bool PreviousPointsBack(const Block& block)
{
    return block.pPrevious->pNext == &block;
}
bool CheckLinks(const Block& block)
{
    const bool fNext = NextPointsBack(block);
    const bool fPrevious = PreviousPointsBack(block);
    if (!fNext)
        Ring("smalloc: Corrupted 'prev' pointer list");
    if (!fPrevious)
        Ring("smalloc: Corrupted 'next' pointer list");
    return fNext && fPrevious;
}

bool CheckGuard(const Block& block, const unsigned char* pGuard, const char* pszWhich)
{
    if (std::equal(GUARD.begin(), GUARD.end(), pGuard))
        return true;
    std::fprintf(stderr, "smalloc: Memory region %s bound broken.\n Allocated at %s:%d (alloc number %u)\n",
                 pszWhich, block.File(), block.un16Line, unsigned{block.un16Number});
    return false;
}

// A full block whose data are not yet set.
Block* smalloc(const char* pszFile, std::uint32_t un32Line, std::size_t size)
{
    if (size == 0) {
        Ring("smalloc: Trying to allocate 0 bytes,%s:%d", pszFile, static_cast<int>(un32Line));
        return nullptr;
    }
    std::size_t total = 0;
    if (__builtin_add_overflow(size, sizeof(Block) + sizeof(GUARD), &total))
        return nullptr;
    auto* const pBlock = static_cast<Block*>(std::malloc(total));
    if (!pBlock)
        return nullptr;

    const std::lock_guard guard(Lock());
    CheckLinks(g_abqueue);
    *pBlock = {&g_abqueue,
               g_abqueue.pPrevious,
               bufimode ? nullptr : pszFile,
               size,
               static_cast<std::uint16_t>(un32Line),
               static_cast<std::uint16_t>(g_un32BufferCount++),
               GUARD,
               DUZ_FULL_BLOCK};
    std::copy(GUARD.begin(), GUARD.end(), pBlock->Data() + size);
    g_abqueue.pPrevious->pNext = pBlock;
    g_abqueue.pPrevious = pBlock;
    ++g_un32NbAllocBuffers;
    return pBlock;
}

// A full block that has passed the check.
void Release(Block* pBlock)
{
    {
        const std::lock_guard guard(Lock());
        // Only if another thread released it since the check: then it isn't ours any more.
        const int nBroken = !NextPointsBack(*pBlock) + !PreviousPointsBack(*pBlock);
        for (int i = 0; i < nBroken; ++i)
            Ring("smalloc: Removing from already empty queue");
        if (nBroken != 0)
            return;
        pBlock->pNext->pPrevious = pBlock->pPrevious;
        pBlock->pPrevious->pNext = pBlock->pNext;
        --g_un32NbAllocBuffers;
    }
    std::memset(static_cast<void*>(pBlock), 0xAA, sizeof(Block) + pBlock->size + sizeof(GUARD));
    // Otherwise the compiler drops the fill: it knows that nobody may read the memory any more.
    asm volatile("" : : "r"(pBlock) : "memory");
    std::free(pBlock);
}

void* MarkPartial(void* pStart)
{
    if (!pStart)
        return nullptr;
    auto* const pHeader = static_cast<PartialHeader*>(pStart);
    pHeader->magics.fill(DUZ_PARTIAL_BLOCK);
    return pHeader + 1;
}

// Calls the function for each block of the list, with the lock held, up to a broken link.
template <typename Function> void ForEachBlock(std::FILE* pStream, Function function)
{
    for (Block* pBlock = g_abqueue.pNext; pBlock != &g_abqueue; pBlock = pBlock->pNext) {
        if (!NextPointsBack(*pBlock) || !PreviousPointsBack(*pBlock)) {
            std::fprintf(pStream,
                         "\nOrphaned buffers exist.  Dump terminated following\n"
                         "  discovery of bad links in chain of orphaned buffers.\n"
                         "  Buffer address with bad links: %lx\n",
                         reinterpret_cast<unsigned long>(pBlock));
            return;
        }
        function(*pBlock);
    }
}

void DumpData(std::FILE* pStream, Block& block)
{
    constexpr std::size_t BYTES_PER_LINE = 16;
    for (std::size_t i = 0; i < block.size; ++i) {
        const bool fLineEnds = (i + 1) % BYTES_PER_LINE == 0 || i + 1 == block.size;
        std::fprintf(pStream, " %02X%s", unsigned{block.Data()[i]}, fLineEnds ? "\n" : "");
    }
}

// The block of the data, or null when it isn't an intact full one.
Block* CheckedBlockOf(const void* pData)
{
    return do_sm_check_bounds(pData) == DUZ_FULL_BLOCK ? BlockOf(pData) : nullptr;
}

} // namespace

void* sm_malloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Size)
{
    Block* const pBlock = smalloc(in_pszFile, in_un32Line, in_Size);
    return pBlock ? std::memset(pBlock->Data(), 0x55, in_Size) : nullptr;
}

void* sm_calloc(const char* in_pszFile, std::uint32_t in_un32Line, std::size_t in_Count, std::size_t in_Size)
{
    std::size_t total = 0;
    if (__builtin_mul_overflow(in_Count, in_Size, &total))
        return nullptr;
    Block* const pBlock = smalloc(in_pszFile, in_un32Line, total);
    return pBlock ? std::memset(pBlock->Data(), 0, total) : nullptr;
}

void* sm_realloc(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData, std::size_t in_Size)
{
    if (in_Size == 0) {
        if (in_pData)
            sm_free(in_pszFile, in_un32Line, in_pData);
        return nullptr;
    }
    if (!in_pData)
        return sm_malloc(in_pszFile, in_un32Line, in_Size);

    const std::uint32_t un32Kind = do_sm_check_bounds(in_pData);
    if (un32Kind == DUZ_PARTIAL_BLOCK) {
        std::size_t total = 0;
        if (__builtin_add_overflow(in_Size, sizeof(PartialHeader), &total))
            return nullptr;
        return MarkPartial(std::realloc(PartialHeaderOf(in_pData), total));
    }
    if (un32Kind != DUZ_FULL_BLOCK)
        return nullptr;

    Block* const pOld = BlockOf(in_pData);
    Block* const pNew = smalloc(in_pszFile, in_un32Line, in_Size);
    if (!pNew)
        return nullptr;
    const std::size_t kept = std::min(pOld->size, in_Size);
    std::memcpy(pNew->Data(), in_pData, kept);
    std::memset(pNew->Data() + kept, 0, in_Size - kept);
    Release(pOld);
    return pNew->Data();
}

void sm_free(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData)
{
    if (!in_pData) {
        Ring("smalloc: Trying to free NULL pointer,%s:%d", in_pszFile, static_cast<int>(in_un32Line));
        return;
    }
    const std::uint32_t un32Kind = do_sm_check_bounds(in_pData);
    if (un32Kind == DUZ_FULL_BLOCK)
        Release(BlockOf(in_pData));
    else if (un32Kind == DUZ_PARTIAL_BLOCK)
        std::free(PartialHeaderOf(in_pData));
}

void sm_static(int in_nFlag)
{
    const std::lock_guard guard(Lock());
    bufimode = in_nFlag > 0;
}

std::uint32_t do_sm_dump(std::uint32_t in_fDumpData)
{
    return do_sm_dump_to_file(stderr, in_fDumpData);
}

std::uint32_t do_sm_dump_to_file(std::FILE* in_pStream, std::uint32_t in_fDumpData)
{
    const std::lock_guard guard(Lock());
    std::uint32_t un32NbLeaks = 0;
    ForEachBlock(in_pStream, [&](Block& block) {
        if (!block.pszFile)
            return;
        if (un32NbLeaks++ == 0)
            std::fprintf(in_pStream, "**************** MEMORY LEAKS DETECTED ******************\n");
        std::fprintf(in_pStream, "-> 0x%p: %zu bytes allocated (alloc number %u) at line %d of\n   %s\n",
                     static_cast<void*>(block.Data()), block.size, unsigned{block.un16Number}, block.un16Line,
                     block.pszFile);
        if (in_fDumpData)
            DumpData(in_pStream, block);
    });
    if (un32NbLeaks != 0)
        std::fprintf(in_pStream, "*********************************************************\n");
    else
        std::fprintf(in_pStream,
                     "\n\n******************** Memory Dump (%u leaks) ********************************\n",
                     0u);
    return un32NbLeaks;
}

std::uint32_t do_sm_restart()
{
    const std::lock_guard guard(Lock());
    ForEachBlock(stderr, [](Block& block) { block.pszFile = nullptr; });
    return g_un32NbAllocBuffers;
}

std::uint32_t do_sm_check_bounds(const void* in_pData)
{
    if (!in_pData)
        return 0;
    const std::uint32_t un32Magic = MagicBefore(in_pData);
    if (un32Magic == DUZ_PARTIAL_BLOCK)
        return DUZ_PARTIAL_BLOCK;
    if (un32Magic != DUZ_FULL_BLOCK) {
        Ring("smalloc: buffer has invalid magic value (corrupted? alloc using smalloc, but not free?");
        return 0;
    }
    Block& block = *BlockOf(in_pData);
    const bool fLower = CheckGuard(block, block.guard.data(), "lower");
    const bool fUpper = CheckGuard(block, block.Data() + block.size, "upper");
    const std::lock_guard guard(Lock());
    return CheckLinks(block) && fLower && fUpper ? DUZ_FULL_BLOCK : 0;
}

std::uint32_t do_sm_check_all_bounds()
{
    const std::lock_guard guard(Lock());
    std::uint32_t un32NbDamaged = 0;
    for (Block* pBlock = g_abqueue.pNext; pBlock != &g_abqueue; pBlock = pBlock->pNext) {
        un32NbDamaged += do_sm_check_bounds(pBlock->Data()) != DUZ_FULL_BLOCK;
        if (!NextPointsBack(*pBlock))
            break; // what follows may be no block
    }
    return un32NbDamaged;
}

void do_sm_print_file(const void* in_pData, std::FILE* in_pStream)
{
    const std::lock_guard guard(Lock());
    if (const Block* const pBlock = CheckedBlockOf(in_pData))
        std::fprintf(in_pStream, "%s:%d> ", pBlock->File(), pBlock->un16Line);
}

void do_sm_change_file(void* in_pData, const char* in_pszFile, std::uint32_t in_un32Line)
{
    const std::lock_guard guard(Lock());
    if (Block* const pBlock = CheckedBlockOf(in_pData)) {
        pBlock->pszFile = in_pszFile;
        pBlock->un16Line = static_cast<std::uint16_t>(in_un32Line);
    }
}

void do_sm_get_alloc_file_line(const void* in_pData, const char** out_ppszFile, std::uint32_t* out_pun32Line)
{
    const std::lock_guard guard(Lock());
    const Block* const pBlock = CheckedBlockOf(in_pData);
    *out_ppszFile = pBlock ? pBlock->File() : "";
    *out_pun32Line = pBlock ? pBlock->un16Line : 0xFFFFFFFF;
}

void* partial_sm_malloc(const char*, std::uint32_t, std::size_t in_Size)
{
    std::size_t total = 0;
    if (__builtin_add_overflow(in_Size, sizeof(PartialHeader), &total))
        return nullptr;
    return MarkPartial(std::malloc(total));
}

void* partial_sm_calloc(const char*, std::uint32_t, std::size_t in_Count, std::size_t in_Size)
{
    std::size_t total = 0;
    if (__builtin_mul_overflow(in_Count, in_Size, &total) ||
        __builtin_add_overflow(total, sizeof(PartialHeader), &total))
        return nullptr;
    return MarkPartial(std::calloc(1, total));
}

void* partial_sm_realloc(const char* in_pszFile, std::uint32_t in_un32Line, void* in_pData,
                         std::size_t in_Size)
{
    if (!in_pData && in_Size != 0)
        return partial_sm_malloc(in_pszFile, in_un32Line, in_Size);
    return sm_realloc(in_pszFile, in_un32Line, in_pData, in_Size);
}
