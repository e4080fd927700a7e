#include "classes/common/CKPCAFNew.h"

#include "classes/common/CKPCAFException.h"
#include "utillib/DuzPlatform.h"

#include <cstdlib>

void* DuzNewBlock(std::size_t in_ElementSize, std::uint32_t in_un32NbElements, const char* in_pszType,
                  const char* in_pszFile, std::uint32_t in_un32Line)
{
    std::size_t size = 0;
    void* pMemory = nullptr;
    if (!__builtin_mul_overflow(in_ElementSize, in_un32NbElements, &size) &&
        !__builtin_add_overflow(size, sizeof(DuzNewHeader), &size))
        pMemory = std::malloc(size);
    if (!pMemory) {
        CKPCAFString strMessage;
        strMessage.Format("REVUD_NEW failed to alloc %u bytes for %s[%u]: %s:%u",
                          static_cast<std::uint32_t>(size), in_pszType, in_un32NbElements,
                          DuzFileNameFromPath(in_pszFile), in_un32Line);
        throw CKPCAFNewException(strMessage, DUZ_RESULT_ACCESS_DENIED);
    }
    return new (pMemory) DuzNewHeader{DuzNewHeader::MAGIC, in_un32NbElements, in_ElementSize, std::free, 0,
                                      DuzNewHeader::MAGIC} +
           1;
}

DuzNewHeader* DuzCheckNewHeader(void* in_pBlock, const void* in_pGiven, const char* in_pszFile,
                                std::uint32_t in_un32Line)
{
    DuzNewHeader* const pHeader = static_cast<DuzNewHeader*>(in_pBlock) - 1;
    if (pHeader->un32FirstMagic != DuzNewHeader::MAGIC || pHeader->un32LastMagic != DuzNewHeader::MAGIC) {
        CKPCAFString strMessage;
        strMessage.Format("********** Corrupted buffer 0x%p (base class ptr would be 0x%p) passed to "
                          "REVUD_DELETE (%s:%u)",
                          in_pBlock, in_pGiven, DuzFileNameFromPath(in_pszFile), in_un32Line);
        throw CKPCAFNewException(strMessage, DUZ_RESULT_MISMATCH);
    }
    return pHeader;
}

void DuzFreeNewBlock(DuzNewHeader* in_pHeader) noexcept
{
    in_pHeader->pFctFree(in_pHeader);
}
