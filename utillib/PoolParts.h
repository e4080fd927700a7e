// What the fixed and the dynamic pools share.
#pragma once

#include "HashTables.h"
#include "utillib/DuzListSort.h"

#include <algorithm>
#include <optional>

// What a free takes away: a half-freed buffer has no key any more, but is still walked.
struct FreeSteps {
    bool mfKey;
    bool mfBuffer;
};

// A pool's size as it is made from the one that was asked for.
struct PoolSize {
    std::uint32_t mun32NbBuffers;
    std::uint32_t mun32BufferSize;

    static std::optional<PoolSize> Make(std::uint32_t un32NbBuffers, std::uint32_t un32BufferSize)
    {
        constexpr std::uint32_t LARGEST_BUFFER = 0x7FFFFFFF; // leaves room for the node around it
        if (un32NbBuffers == 0 || un32BufferSize == 0 || un32BufferSize > LARGEST_BUFFER)
            return std::nullopt;
        return PoolSize{std::max(un32NbBuffers, 2u), (un32BufferSize + 7) / 8 * 8};
    }
    bool Reaches(std::uint32_t un32BufferThreshold, std::uint32_t un32TotalThreshold) const
    {
        return mun32BufferSize >= un32BufferThreshold &&
               mun32BufferSize * mun32NbBuffers >= un32TotalThreshold;
    }
};

// Checks the key index of a pool, which may be null, and reports the pool when asked to or in error.
template <typename Table>
DUZ_RESULT ValidatePool(const DuzLinkedList& used, const Table* pKeys, const PoolSize& size,
                        std::uint32_t un32NodeSize, bool fVerbose, DUZ_PRINT_CALLBACK pFctPrint,
                        void* pContext)
{
    if (!pFctPrint)
        pFctPrint = PrintToStdout;
    if (fVerbose)
        pFctPrint(pContext, "--------------- Pool of buffer ---------------\n");
    std::uint32_t un32Walked = 0;
    for (const DuzLink* pNode = used.pFirst; pNode; pNode = pNode->pNext)
        ++un32Walked;

    const bool fError = pKeys && pKeys->Validate(fVerbose, pFctPrint, pContext) != DUZ_RESULT_OK;
    if (fVerbose || fError) {
        pFctPrint(pContext, "--------------- stats Pool of buffer ---------------\n");
        pFctPrint(pContext, "Find %d items, total database items = %d\n", un32Walked, used.un32Count);
        pFctPrint(pContext, "Stats:\n");
        pFctPrint(pContext, "     un32BuffersSize    = %d\n", size.mun32BufferSize);
        pFctPrint(pContext, "     un32NbBuffers      = %d\n", size.mun32NbBuffers);
        pFctPrint(pContext, "     un32NbUsedBuffers  = %d\n", used.un32Count);
        pFctPrint(pContext, "     un32BufferNodeSize = %d\n", un32NodeSize);
        pFctPrint(pContext, "--------------- end Pool of buffer ---------------\n");
    }
    return fError ? DUZ_RESULT_FAIL : DUZ_RESULT_OK;
}
