// The dynamic pool: each buffer is allocated, zeroed, when it is taken, so that a large or seldom filled pool
// doesn't hold its whole capacity in memory.
//
// Callers see it as a DuzPoolOfBuffers. It says nothing about misuse, only returns results. An index of the
// buffers in use judges every address that comes back from a caller, so that a foreign or freed one is
// refused without being read.
#pragma once

#include "PoolParts.h"
#include "utillib/DuzPoolOfBuffers.h"

// The part of a pool that its handle leads to.
struct DuzPoolOfBuffers {
    bool mfDynamic = false;
};

class KPXDPoolOfBuffers : public DuzPoolOfBuffers {
  public:
    // A maximum of 0 is no limit. Throws std::bad_alloc.
    KPXDPoolOfBuffers(std::uint32_t un32Max, std::uint32_t un32BufferSize, DUZ_POOL_GET_KEY pFctGetKey,
                      void* pContext, bool fTextKeys);
    ~KPXDPoolOfBuffers();
    KPXDPoolOfBuffers(const KPXDPoolOfBuffers&) = delete;
    KPXDPoolOfBuffers& operator=(const KPXDPoolOfBuffers&) = delete;

    static std::uint32_t RequiredMemory(std::uint32_t un32NbBuffers, std::uint32_t un32BufferSize);

    std::uint32_t BufferSize() const { return mun32BufferSize; }
    DUZ_HASH_KEY KeyOf(void* pBuffer) const { return mpFctGetKey ? mpFctGetKey(mpContext, pBuffer) : 0; }

    // A size of 0 is the pool's own.
    void* Alloc(DUZ_HASH_KEY key, const char* pszFile, std::uint32_t un32Line, std::uint32_t un32Size = 0);
    DUZ_RESULT Free(void* pBuffer, FreeSteps steps, const char* pszFile, std::uint32_t un32Line);

    void* Find(DUZ_HASH_KEY key) const;
    void* First() const { return BufferOrNull(mUsed.pFirst); }
    void* Last() const { return BufferOrNull(mUsed.pLast); }
    void* Next(void* pBuffer) const;
    void* Prev(void* pBuffer) const;
    DUZ_RESULT ReinsertFirst(void* pBuffer);
    void Sort(DUZ_POOL_COMPARE pFctCompare);
    DUZ_RESULT CopyAll(KPXDPoolOfBuffers& destination) const;
    void* FindBufferByIndex(std::uint32_t un32Index) const;
    DUZ_RESULT GetBufferIndex(void* pBuffer, std::uint32_t* pun32Index) const;

    void GetUsage(std::uint32_t& un32Free, std::uint32_t& un32Used) const;
    void GetStats(DUZ_POOL_OF_BUFFERS_STATS& stats) const;
    DUZ_RESULT ValidateBuffer(const void* pAddress) const;
    DUZ_RESULT SetBufferCreateFileLine(void* pBuffer, const char* pszFile, std::uint32_t un32Line) const;
    DUZ_RESULT Validate(bool fVerbose, DUZ_PRINT_CALLBACK pFctPrint, void* pPrintContext) const;

  private:
    // Precedes its buffer; the alignment is the one that malloc gives.
    struct alignas(16) Node : DuzLink {
        std::uint32_t mun32Index;
        std::uint32_t mun32Size;
    };

    static void* BufferOrNull(DuzLink* pNode) { return pNode ? static_cast<Node*>(pNode) + 1 : nullptr; }
    // DUZ_RESULT_OK only for a buffer in use.
    DUZ_RESULT Locate(const void* pAddress, Node*& pNode) const;

    const std::uint32_t mun32Max;
    const std::uint32_t mun32BufferSize;
    const DUZ_POOL_GET_KEY mpFctGetKey;
    void* const mpContext;
    std::unique_ptr<DuzHash> mpKeys; // null without a get-key callback
    DuzHash mInUse;                  // the addresses of the buffers in use
    DuzLinkedList mUsed{};
    std::vector<Node*> mNodes; // by index; null where an index is free
    std::uint32_t mun32NextIndex = 0;
};
