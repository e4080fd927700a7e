#include "HashTables.h"

namespace {

constexpr std::uint32_t NO_LIMIT = 0xFFFFFFFF;

std::uint32_t Limit(std::uint32_t un32Max)
{
    return un32Max == 0 ? NO_LIMIT : un32Max;
}

} // namespace

DUZ_HASH_HANDLE DUZHashCreateWithKeyInternal(std::uint32_t in_un32Max, const char* in_pszFile,
                                             std::uint32_t in_un32Line)
{
    return DUZHashCreatePrivate(in_un32Max, nullptr, nullptr, nullptr, nullptr, true, in_pszFile,
                                in_un32Line);
}

DUZ_HASH_HANDLE DUZHashCreateWithStringInternal(std::uint32_t in_un32Max, DUZ_HASH_GET_KEY in_pFctGetKey,
                                                void* in_pContext, const char*, std::uint32_t)
{
    if (!in_pFctGetKey)
        return nullptr;
    const PointerKeyRules rules{.mpFctGetKey = in_pFctGetKey, .mpContext = in_pContext, .mfTextKeys = true};
    return TryMakeUnique<DuzHash>(rules, false, Limit(in_un32Max)).release();
}

DUZ_HASH_HANDLE DUZHashCreateInternal(std::uint32_t in_un32Max, DUZ_HASH_GET_KEY in_pFctGetKey,
                                      DUZ_HASH_COMPARE in_pFctCompare, DUZ_HASH_FUNCTION in_pFctHash,
                                      void* in_pContext, const char* in_pszFile, std::uint32_t in_un32Line)
{
    return DUZHashCreatePrivate(in_un32Max, in_pFctGetKey, in_pFctCompare, in_pFctHash, in_pContext, false,
                                in_pszFile, in_un32Line);
}

DUZ_HASH_HANDLE DUZHashCreateWithCompareFctInternal(std::uint32_t in_un32Max, DUZ_HASH_COMPARE in_pFctCompare,
                                                    DUZ_HASH_FUNCTION in_pFctHash, void* in_pContext,
                                                    const char*, std::uint32_t)
{
    if (!in_pFctCompare || !in_pFctHash)
        return nullptr;
    const PointerKeyRules rules{
        .mpFctCompare = in_pFctCompare, .mpFctHash = in_pFctHash, .mpContext = in_pContext};
    const std::uint32_t un32Capacity =
        in_un32Max == 0 ? TableSize::SMALLEST : TableSize::ForEntries(in_un32Max);
    return TryMakeUnique<DuzHash>(rules, Limit(in_un32Max), un32Capacity).release();
}

DUZ_HASH_HANDLE DUZHashCreatePrivate(std::uint32_t in_un32Max, DUZ_HASH_GET_KEY in_pFctGetKey,
                                     DUZ_HASH_COMPARE in_pFctCompare, DUZ_HASH_FUNCTION in_pFctHash,
                                     void* in_pContext, bool in_fStoreKeys, const char*, std::uint32_t)
{
    if ((in_pFctCompare && !in_pFctHash) || (!in_pFctGetKey && !in_fStoreKeys))
        return nullptr;
    const PointerKeyRules rules{.mpFctGetKey = in_pFctGetKey,
                                .mpFctCompare = in_pFctCompare,
                                .mpFctHash = in_pFctHash,
                                .mpContext = in_pContext};
    return TryMakeUnique<DuzHash>(rules, in_fStoreKeys, Limit(in_un32Max)).release();
}
