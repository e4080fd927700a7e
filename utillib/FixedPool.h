// The pool with a fixed number of buffers: nodes in one block, each on the list of used nodes or on the
// stack of free ones. Kind says how its keys are stored and how its complaints are worded.
//
// In separate-buffer mode the nodes hold only the addresses of buffers that are allocated one by one, and a
// second index leads from a buffer to its node.
#pragma once

#include "Divisor.h"
#include "PoolParts.h"
#include "utillib/DuzPlatform.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <cstddef>
#include <cstdlib>
#include <unistd.h>

template <typename Kind>
__attribute__((format(printf, 1, 2))) void ComplainAboutPool(const char* pszFormat, ...)
{
    va_list args;
    va_start(args, pszFormat);
    if (Kind::PrintHook())
        Kind::PrintHook()(pszFormat, args);
    else
        std::vfprintf(stderr, pszFormat, args);
    va_end(args);
}

inline unsigned ProcessId()
{
    return static_cast<unsigned>(getpid());
}

template <typename Kind> class FixedPool : public Kind::Pool {
  public:
    using Table = typename Kind::Table;
    using Key = typename Table::Key;
    using GetKey = Key (*)(void*, void*);

    // A pool without a key table has no keys. Throws std::bad_alloc.
    FixedPool(const PoolSize& size, GetKey pFctGetKey, void* pContext, std::unique_ptr<Table> pKeys,
              bool fSeparate)
        : mSize(size), mNodeSize(NodeSize(size, fSeparate)), mpFctGetKey(pFctGetKey), mpContext(pContext),
          mpKeys(std::move(pKeys)), mfUsed(size.mun32NbBuffers),
          mpNodes(std::make_unique_for_overwrite<std::byte[]>(std::size_t{size.mun32NbBuffers} *
                                                              mNodeSize.Value()))
    {
        if (fSeparate)
            mpSeparateBuffers = std::make_unique<DuzHash64>(WideKeyRules{GetSeparateBufferKey, nullptr},
                                                            false, size.mun32NbBuffers);
    }
    ~FixedPool()
    {
        for (DuzLink* pNode = mUsed.pFirst; mpSeparateBuffers && pNode; pNode = pNode->pNext)
            std::free(BufferOf(pNode));
    }
    FixedPool(const FixedPool&) = delete;
    FixedPool& operator=(const FixedPool&) = delete;

    static std::uint32_t RequiredMemory(const PoolSize& size, bool fSeparate)
    {
        return static_cast<std::uint32_t>(sizeof(FixedPool) +
                                          std::size_t{size.mun32NbBuffers} * NodeSize(size, fSeparate));
    }

    std::uint32_t BufferSize() const { return mSize.mun32BufferSize; }
    Key KeyOf(void* pBuffer) const { return mpFctGetKey ? mpFctGetKey(mpContext, pBuffer) : 0; }

    void* Alloc(Key key, const char* pszFile, std::uint32_t un32Line)
    {
        DuzLink* const pNode = mpFree                              ? mpFree
                               : mun32Fresh < mSize.mun32NbBuffers ? NodeAt(mun32Fresh)
                                                                   : nullptr;
        if (!pNode)
            return nullptr;
        void* const pBuffer = mpSeparateBuffers ? AllocSeparateBuffer(pNode) : BufferOf(pNode);
        if (!pBuffer)
            return nullptr;
        if (mpKeys) {
            const DUZ_RESULT result = mpKeys->Insert(key, reinterpret_cast<DUZ_HASH_VALUE>(pBuffer));
            if (result == DUZ_RESULT_ACCESS_DENIED)
                Kind::ComplainAboutKey(key, pszFile, un32Line);
            // A record with an empty name is a good record, only nobody finds it by its name.
            if (result != DUZ_RESULT_OK && result != DUZ_RESULT_INVALID_PARAM) {
                if (mpSeparateBuffers)
                    FreeSeparateBuffer(pBuffer);
                return nullptr;
            }
        }
        if (pNode == mpFree)
            mpFree = pNode->pNext;
        else
            ++mun32Fresh;
        mfUsed[IndexOf(pNode)] = true;
        mUsed.PushFront(pNode);
        return pBuffer;
    }

    DUZ_RESULT Free(void* pBuffer, FreeSteps steps, const char* pszFile, std::uint32_t un32Line)
    {
        DuzLink* const pNode = GetNodeFromBuffer(pBuffer, pszFile, un32Line);
        if (!pNode)
            return DUZ_RESULT_INVALID_PARAM;
        if (!NodeUsed(pNode)) {
            ComplainAboutPool<Kind>("\nProcess 0x%X: DUZPool:BUG!!! Invalid buffers %p state, Trying to free "
                                    "twice the same buffer (%d:%s)!!!\n",
                                    ProcessId(), pBuffer, un32Line, DuzFileNameFromPath(pszFile));
            return DUZ_RESULT_INVALID_STATE;
        }
        if (steps.mfKey && mpKeys)
            RemoveKey(pBuffer, pszFile, un32Line);
        if (steps.mfBuffer) {
            mUsed.Remove(pNode);
            mfUsed[IndexOf(pNode)] = false;
            if (mpSeparateBuffers)
                FreeSeparateBuffer(pBuffer);
            pNode->pNext = mpFree;
            mpFree = pNode;
        }
        return DUZ_RESULT_OK;
    }

    void* Find(Key key) const
    {
        DUZ_HASH_VALUE address = 0;
        if (mpKeys)
            mpKeys->Find(key, &address);
        return reinterpret_cast<void*>(address);
    }
    void* First() const { return BufferOrNull(mUsed.pFirst); }
    void* Last() const { return BufferOrNull(mUsed.pLast); }
    void* Next(void* pBuffer) const
    {
        const DuzLink* const pNode = GetNodeFromBuffer(pBuffer);
        if (pNode && !NodeUsed(pNode)) {
            if (Kind::REPORTS_NEXT_OF_FREED)
                ComplainAboutPool<Kind>("\nProcess 0x%X: DUZPool:BUG!!! Calling DUZPoolOfBuffersNext with a "
                                        "buffer that already been freed (%p)!!!\n",
                                        ProcessId(), pBuffer);
            return nullptr;
        }
        return pNode ? BufferOrNull(pNode->pNext) : nullptr;
    }
    void* Prev(void* pBuffer) const
    {
        const DuzLink* const pNode = GetNodeFromBuffer(pBuffer);
        return pNode && NodeUsed(pNode) ? BufferOrNull(pNode->pPrev) : nullptr;
    }

    DUZ_RESULT ReinsertFirst(void* pBuffer)
    {
        DuzLink* const pNode = GetNodeFromBuffer(pBuffer);
        if (!pNode)
            return DUZ_RESULT_INVALID_PARAM;
        if (!NodeUsed(pNode)) {
            ComplainAboutPool<Kind>("\nProcess 0x%X: DUZPool:BUG!!! Calling DUZPoolOfBuffersReinsertFirst "
                                    "with a buffer that already been freed (%p)!!!\n",
                                    ProcessId(), pBuffer);
            return DUZ_RESULT_INVALID_STATE;
        }
        mUsed.Remove(pNode);
        mUsed.PushFront(pNode);
        return DUZ_RESULT_OK;
    }

    void Sort(DUZ_POOL_COMPARE pFctCompare)
    {
        struct Comparison {
            const FixedPool* mpPool;
            DUZ_POOL_COMPARE mpFctCompare;
        } comparison{this, pFctCompare};
        const DUZ_LIST_COMPARE pFctCompareNodes = [](void* pContext, void* pNodeA, void* pNodeB) {
            const auto& [pPool, pFct] = *static_cast<const Comparison*>(pContext);
            return pFct(pPool->mpContext, pPool->BufferOf(static_cast<DuzLink*>(pNodeA)),
                        pPool->BufferOf(static_cast<DuzLink*>(pNodeB)));
        };
        DuzListSortInternal(&mUsed, pFctCompareNodes, &comparison, &mUsed.pFirst, &mUsed.pLast);
    }

    void* FindBufferByIndex(std::uint32_t un32Index) const
    {
        return un32Index < mSize.mun32NbBuffers && mfUsed[un32Index] ? BufferOf(NodeAt(un32Index)) : nullptr;
    }
    DUZ_RESULT GetBufferIndex(void* pBuffer, std::uint32_t* pun32Index) const
    {
        const DuzLink* const pNode = GetNodeFromBuffer(pBuffer);
        if (!pNode)
            return DUZ_RESULT_INVALID_PARAM;
        if (pun32Index)
            *pun32Index = IndexOf(pNode);
        return DUZ_RESULT_OK;
    }

    void GetUsage(std::uint32_t& un32Free, std::uint32_t& un32Used) const
    {
        un32Free = mSize.mun32NbBuffers - mUsed.un32Count;
        un32Used = mUsed.un32Count;
    }
    void GetStats(DUZ_POOL_OF_BUFFERS_STATS& stats) const
    {
        stats = {RequiredMemory(mSize, mpSeparateBuffers != nullptr), mSize.mun32BufferSize,
                 mSize.mun32NbBuffers, mUsed.un32Count};
    }

    DUZ_RESULT ValidateBuffer(const void* pAddress) const
    {
        const Place place = Locate(pAddress);
        if (place.mFault == Fault::Unknown)
            ComplainAboutPool<Kind>("Process 0x%X: DUZPool:BUG!!! Attempted to access unknown buffer %p in "
                                    "pool of buffers %p!!!\n",
                                    ProcessId(), pAddress, static_cast<const void*>(this));
        if (!place.mpNode)
            return DUZ_RESULT_INVALID_HANDLE;
        return NodeUsed(place.mpNode) ? DUZ_RESULT_OK : DUZ_RESULT_NOT_INITIALIZED;
    }
    DUZ_RESULT SetBufferCreateFileLine(void* pBuffer, const char* pszFile, std::uint32_t un32Line) const
    {
        const DuzLink* const pNode = GetNodeFromBuffer(pBuffer, pszFile, un32Line);
        if (!pNode)
            return DUZ_RESULT_INVALID_PARAM;
        if (NodeUsed(pNode))
            return DUZ_RESULT_OK;
        ComplainAboutPool<Kind>("\nProcess 0x%X: DUZPool:BUG!!! Invalid buffers %p state, Trying to set "
                                "file/line on already freed buffer (%d:%s)!!!\n",
                                ProcessId(), pBuffer, un32Line, DuzFileNameFromPath(pszFile));
        return DUZ_RESULT_INVALID_STATE;
    }
    DUZ_RESULT Validate(bool fVerbose, DUZ_PRINT_CALLBACK pFctPrint, void* pPrintContext) const
    {
        return ValidatePool(mUsed, mpKeys.get(), mSize, mNodeSize.Value(), fVerbose, pFctPrint,
                            pPrintContext);
    }

  private:
    struct SeparateNode : DuzLink {
        void* mpBuffer;
    };
    enum class Fault { None, Misaligned, OutOfRange, Unknown };
    struct Place {
        DuzLink* mpNode;
        Fault mFault;
    };

    // Keeps every buffer on a 16-byte boundary, as malloc does.
    static std::uint32_t NodeSize(const PoolSize& size, bool fSeparate)
    {
        constexpr std::uint32_t ALIGNMENT = 16;
        if (fSeparate)
            return sizeof(SeparateNode);
        return (static_cast<std::uint32_t>(sizeof(DuzLink)) + size.mun32BufferSize + ALIGNMENT - 1) /
               ALIGNMENT * ALIGNMENT;
    }

    DuzLink* NodeAt(std::uint32_t un32Index) const
    {
        return reinterpret_cast<DuzLink*>(&mpNodes[std::size_t{un32Index} * mNodeSize.Value()]);
    }
    std::uint32_t IndexOf(const DuzLink* pNode) const
    {
        const auto offset =
            static_cast<std::size_t>(reinterpret_cast<const std::byte*>(pNode) - mpNodes.get());
        return static_cast<std::uint32_t>(mNodeSize.Divide(offset).mQuotient);
    }
    bool NodeUsed(const DuzLink* pNode) const { return mfUsed[IndexOf(pNode)]; }
    void* BufferOf(DuzLink* pNode) const
    {
        return mpSeparateBuffers ? static_cast<SeparateNode*>(pNode)->mpBuffer : pNode + 1;
    }
    void* BufferOrNull(DuzLink* pNode) const { return pNode ? BufferOf(pNode) : nullptr; }

    // Finds the node of any address without reading what lies there.
    Place Locate(const void* pAddress) const
    {
        const auto address = reinterpret_cast<std::uintptr_t>(pAddress);
        if (mpSeparateBuffers) {
            const std::uint32_t un32Slot = mpSeparateBuffers->FindSlot(address);
            if (un32Slot == DuzHash64::NO_SLOT)
                return {nullptr, Fault::Unknown};
            return {reinterpret_cast<DuzLink*>(mpSeparateBuffers->ValueAt(un32Slot)), Fault::None};
        }
        const std::uintptr_t offset =
            address - sizeof(DuzLink) - reinterpret_cast<std::uintptr_t>(mpNodes.get());
        const auto [un64Index, un32Inside] = mNodeSize.Divide(offset);
        if (un32Inside != 0)
            return {nullptr, Fault::Misaligned};
        if (un64Index >= mSize.mun32NbBuffers)
            return {nullptr, Fault::OutOfRange};
        return {reinterpret_cast<DuzLink*>(&mpNodes[offset]), Fault::None};
    }
    DuzLink* GetNodeFromBuffer(const void* pBuffer, const char* pszFile = __builtin_FILE(),
                               std::uint32_t un32Line = __builtin_LINE()) const
    {
        const Place place = Locate(pBuffer);
        if (!place.mpNode)
            ComplainAboutAddress(place.mFault, pBuffer, pszFile, un32Line);
        return place.mpNode;
    }
    void ComplainAboutAddress(Fault fault, const void* pBuffer, const char* pszFile,
                              std::uint32_t un32Line) const
    {
        const void* const pPool = this;
        const char* const pszName = DuzFileNameFromPath(pszFile);
        if (fault == Fault::Misaligned)
            ComplainAboutPool<Kind>(Kind::MISALIGNED, ProcessId(), pBuffer, pPool, un32Line, pszName);
        else if (fault == Fault::OutOfRange)
            ComplainAboutPool<Kind>(Kind::OUT_OF_RANGE, ProcessId(), pBuffer, pPool, un32Line, pszName);
        else
            ComplainAboutPool<Kind>("Process 0x%X: DUZPool:BUG!!! Attempted to access unknown buffer %p in "
                                    "pool of buffers %p.  (%d:%s)\n",
                                    ProcessId(), pBuffer, pPool, un32Line, pszName);
    }

    void RemoveKey(void* pBuffer, const char* pszFile, std::uint32_t un32Line)
    {
        const std::uint32_t un32Slot = mpKeys->FindSlot(KeyOf(pBuffer));
        if (un32Slot == Table::NO_SLOT)
            ComplainAboutPool<Kind>("\nProcess 0x%X: DUZPool:Error: Caller freeing element which hashing key "
                                    "can't be retrieved (%d:%s)!\n",
                                    ProcessId(), un32Line, DuzFileNameFromPath(pszFile));
        // After a half free the key may belong to a newer buffer, which must stay findable.
        else if (mpKeys->ValueAt(un32Slot) != reinterpret_cast<DUZ_HASH_VALUE>(pBuffer))
            ComplainAboutPool<Kind>(
                "\nProcess 0x%X: DUZPool:BUG!!! Invalid pool of buffers %p state! Buffer node mismatch when "
                "trying to remove node of buffer %p from hash table (%d:%s)!!!\n",
                ProcessId(), static_cast<void*>(this), pBuffer, un32Line, DuzFileNameFromPath(pszFile));
        else
            mpKeys->RemoveAt(un32Slot);
    }

    static std::uint64_t GetSeparateBufferKey(void*, void* pNode)
    {
        return reinterpret_cast<std::uintptr_t>(static_cast<SeparateNode*>(pNode)->mpBuffer);
    }
    // Zeroed, as callers of separately allocated buffers count on.
    void* AllocSeparateBuffer(DuzLink* pNode)
    {
        void* const pBuffer = std::calloc(1, mSize.mun32BufferSize);
        if (!pBuffer)
            return nullptr;
        static_cast<SeparateNode*>(pNode)->mpBuffer = pBuffer;
        const auto address = reinterpret_cast<std::uintptr_t>(pBuffer);
        if (mpSeparateBuffers->Insert(address, reinterpret_cast<DUZ_HASH_VALUE>(pNode)) == DUZ_RESULT_OK)
            return pBuffer;
        std::free(pBuffer);
        return nullptr;
    }
    void FreeSeparateBuffer(void* pBuffer)
    {
        mpSeparateBuffers->Remove(reinterpret_cast<std::uintptr_t>(pBuffer), nullptr);
        std::free(pBuffer);
    }

    const PoolSize mSize;
    const Divisor mNodeSize;
    const GetKey mpFctGetKey;
    void* const mpContext;
    const std::unique_ptr<Table> mpKeys;
    std::unique_ptr<DuzHash64> mpSeparateBuffers; // buffer to node; only in separate-buffer mode
    DuzLinkedList mUsed{};
    DuzLink* mpFree = nullptr;    // the node freed last is taken first
    std::uint32_t mun32Fresh = 0; // nodes from here on were never taken, and their memory never touched
    std::vector<bool> mfUsed;
    const std::unique_ptr<std::byte[]> mpNodes;
};
