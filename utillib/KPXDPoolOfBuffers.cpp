#include "KPXDPoolOfBuffers.h"

#include <cstdlib>

namespace {

constexpr std::uint32_t FIRST_NB_INDEXES = 16;
constexpr std::uint32_t FREE_INDEXES_AHEAD = 8; // keep the search for a free index short

DUZ_HASH_KEY AddressIsKey(void*, void* pBuffer)
{
    return reinterpret_cast<DUZ_HASH_KEY>(pBuffer);
}

DUZ_HASH_VALUE AddressOf(const void* pBuffer)
{
    return reinterpret_cast<DUZ_HASH_VALUE>(pBuffer);
}

} // namespace

KPXDPoolOfBuffers::KPXDPoolOfBuffers(std::uint32_t un32Max, std::uint32_t un32BufferSize,
                                     DUZ_POOL_GET_KEY pFctGetKey, void* pContext, bool fTextKeys)
    : DuzPoolOfBuffers{true}, mun32Max(un32Max), mun32BufferSize(un32BufferSize), mpFctGetKey(pFctGetKey),
      mpContext(pContext), mInUse(PointerKeyRules{.mpFctGetKey = AddressIsKey}, false, 0xFFFFFFFF),
      mNodes(FIRST_NB_INDEXES)
{
    const PointerKeyRules rules{.mpFctGetKey = pFctGetKey, .mpContext = pContext, .mfTextKeys = fTextKeys};
    if (pFctGetKey)
        mpKeys = std::make_unique<DuzHash>(rules, false, 0xFFFFFFFF);
}

KPXDPoolOfBuffers::~KPXDPoolOfBuffers()
{
    while (DuzLink* const pNode = mUsed.pFirst) {
        mUsed.Remove(pNode);
        std::free(static_cast<Node*>(pNode));
    }
}

std::uint32_t KPXDPoolOfBuffers::RequiredMemory(std::uint32_t un32NbBuffers, std::uint32_t un32BufferSize)
{
    const std::size_t buffer = sizeof(Node*) + sizeof(Node) + un32BufferSize;
    return static_cast<std::uint32_t>(sizeof(KPXDPoolOfBuffers) + buffer * un32NbBuffers +
                                      DuzHash::RequiredMemory(un32NbBuffers, false));
}

void* KPXDPoolOfBuffers::Alloc(DUZ_HASH_KEY key, const char*, std::uint32_t, std::uint32_t un32Size)
{
    if (un32Size == 0)
        un32Size = mun32BufferSize;
    if (mun32Max != 0 && mUsed.un32Count >= mun32Max)
        return nullptr;
    if (mUsed.un32Count + FREE_INDEXES_AHEAD >= mNodes.size()) {
        try {
            mNodes.resize(mNodes.size() * 2);
        } catch (const std::bad_alloc&) {
            return nullptr;
        }
    }
    const auto after = [this](std::uint32_t i) { return i + 1 == mNodes.size() ? 0 : i + 1; };
    while (mNodes[mun32NextIndex])
        mun32NextIndex = after(mun32NextIndex);
    const std::uint32_t un32Index = mun32NextIndex;
    mun32NextIndex = after(mun32NextIndex);

    auto* const pNode = static_cast<Node*>(std::calloc(1, sizeof(Node) + std::size_t{un32Size}));
    if (!pNode)
        return nullptr;
    pNode->mun32Index = un32Index;
    pNode->mun32Size = un32Size;
    void* const pBuffer = pNode + 1;
    const DUZ_HASH_VALUE address = AddressOf(pBuffer);
    if (mInUse.Insert(address, address) != DUZ_RESULT_OK) {
        std::free(pNode);
        return nullptr;
    }
    if (mpKeys && mpKeys->Insert(key, address) != DUZ_RESULT_OK) {
        mInUse.Remove(address, nullptr);
        std::free(pNode);
        return nullptr;
    }
    mNodes[un32Index] = pNode;
    mUsed.PushFront(pNode);
    return pBuffer;
}

DUZ_RESULT KPXDPoolOfBuffers::Free(void* pBuffer, FreeSteps steps, const char*, std::uint32_t)
{
    Node* pNode = nullptr;
    if (const DUZ_RESULT result = Locate(pBuffer, pNode); result != DUZ_RESULT_OK)
        return result;
    if (steps.mfKey && mpKeys) {
        // After a half free the key may belong to a newer buffer, which must stay findable.
        const std::uint32_t un32Slot = mpKeys->FindSlot(KeyOf(pBuffer));
        if (un32Slot != DuzHash::NO_SLOT && mpKeys->ValueAt(un32Slot) == AddressOf(pBuffer))
            mpKeys->RemoveAt(un32Slot);
    }
    if (steps.mfBuffer) {
        mInUse.Remove(AddressOf(pBuffer), nullptr);
        mNodes[pNode->mun32Index] = nullptr;
        mUsed.Remove(pNode);
        std::free(pNode);
    }
    return DUZ_RESULT_OK;
}

DUZ_RESULT KPXDPoolOfBuffers::Locate(const void* pAddress, Node*& pNode) const
{
    if (!pAddress)
        return DUZ_RESULT_NULL_PARAM;
    const std::uint32_t un32Slot = mInUse.FindSlot(AddressOf(pAddress));
    if (un32Slot == DuzHash::NO_SLOT)
        return DUZ_RESULT_OUT_OF_RANGE;
    pNode = reinterpret_cast<Node*>(mInUse.ValueAt(un32Slot)) - 1;
    return DUZ_RESULT_OK;
}

void* KPXDPoolOfBuffers::Find(DUZ_HASH_KEY key) const
{
    DUZ_HASH_VALUE address = 0;
    if (mpKeys)
        mpKeys->Find(key, &address);
    return reinterpret_cast<void*>(address);
}

void* KPXDPoolOfBuffers::Next(void* pBuffer) const
{
    Node* pNode = nullptr;
    return Locate(pBuffer, pNode) == DUZ_RESULT_OK ? BufferOrNull(pNode->pNext) : nullptr;
}

void* KPXDPoolOfBuffers::Prev(void* pBuffer) const
{
    Node* pNode = nullptr;
    return Locate(pBuffer, pNode) == DUZ_RESULT_OK ? BufferOrNull(pNode->pPrev) : nullptr;
}

DUZ_RESULT KPXDPoolOfBuffers::ReinsertFirst(void* pBuffer)
{
    Node* pNode = nullptr;
    const DUZ_RESULT result = Locate(pBuffer, pNode);
    if (result == DUZ_RESULT_OK) {
        mUsed.Remove(pNode);
        mUsed.PushFront(pNode);
    }
    return result;
}

void KPXDPoolOfBuffers::Sort(DUZ_POOL_COMPARE pFctCompare)
{
    struct Comparison {
        void* mpContext;
        DUZ_POOL_COMPARE mpFctCompare;
    } comparison{mpContext, pFctCompare};
    const DUZ_LIST_COMPARE pFctCompareNodes = [](void* pContext, void* pNodeA, void* pNodeB) {
        const auto& [pCallerContext, pFct] = *static_cast<const Comparison*>(pContext);
        return pFct(pCallerContext, static_cast<Node*>(pNodeA) + 1, static_cast<Node*>(pNodeB) + 1);
    };
    DuzListSortInternal(&mUsed, pFctCompareNodes, &comparison, &mUsed.pFirst, &mUsed.pLast);
}

DUZ_RESULT KPXDPoolOfBuffers::CopyAll(KPXDPoolOfBuffers& destination) const
{
    // A buffer that finds no place doesn't keep the others from being copied.
    DUZ_RESULT result = DUZ_RESULT_OK;
    for (DuzLink* pNode = mUsed.pFirst; pNode; pNode = pNode->pNext) {
        void* const pBuffer = BufferOrNull(pNode);
        const std::uint32_t un32Size = static_cast<Node*>(pNode)->mun32Size;
        if (void* const pCopy = destination.Alloc(KeyOf(pBuffer), __FILE__, __LINE__, un32Size))
            std::memcpy(pCopy, pBuffer, un32Size);
        else
            result = DUZ_RESULT_FAIL;
    }
    return result;
}

void* KPXDPoolOfBuffers::FindBufferByIndex(std::uint32_t un32Index) const
{
    return un32Index < mNodes.size() ? BufferOrNull(mNodes[un32Index]) : nullptr;
}

DUZ_RESULT KPXDPoolOfBuffers::GetBufferIndex(void* pBuffer, std::uint32_t* pun32Index) const
{
    Node* pNode = nullptr;
    const DUZ_RESULT result = Locate(pBuffer, pNode);
    if (result == DUZ_RESULT_OK && pun32Index)
        *pun32Index = pNode->mun32Index;
    return result;
}

void KPXDPoolOfBuffers::GetUsage(std::uint32_t& un32Free, std::uint32_t& un32Used) const
{
    un32Free = (mun32Max ? mun32Max : 0xFFFFFFFF) - mUsed.un32Count;
    un32Used = mUsed.un32Count;
}

void KPXDPoolOfBuffers::GetStats(DUZ_POOL_OF_BUFFERS_STATS& stats) const
{
    std::size_t bytes = sizeof(*this);
    for (const DuzLink* pNode = mUsed.pFirst; pNode; pNode = pNode->pNext)
        bytes += sizeof(Node) + static_cast<const Node*>(pNode)->mun32Size;
    stats = {static_cast<std::uint32_t>(bytes), mun32BufferSize, mun32Max, mUsed.un32Count};
}

DUZ_RESULT KPXDPoolOfBuffers::ValidateBuffer(const void* pAddress) const
{
    Node* pNode = nullptr;
    if (const DUZ_RESULT result = Locate(pAddress, pNode); result != DUZ_RESULT_OK)
        return result;
    return !mpKeys || Find(KeyOf(pNode + 1)) == pAddress ? DUZ_RESULT_OK : DUZ_RESULT_MISMATCH;
}

DUZ_RESULT KPXDPoolOfBuffers::SetBufferCreateFileLine(void* pBuffer, const char*, std::uint32_t) const
{
    Node* pNode = nullptr;
    return Locate(pBuffer, pNode);
}

DUZ_RESULT KPXDPoolOfBuffers::Validate(bool fVerbose, DUZ_PRINT_CALLBACK pFctPrint, void* pPrintContext) const
{
    const auto un32NodeSize = static_cast<std::uint32_t>(sizeof(Node)) + mun32BufferSize;
    return ValidatePool(mUsed, mpKeys.get(), {mun32Max, mun32BufferSize}, un32NodeSize, fVerbose, pFctPrint,
                        pPrintContext);
}
