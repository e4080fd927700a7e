#include "HashTables.h"

DUZ_HASH64_HANDLE DUZHash64CreateWithKeyInternal(std::uint32_t in_un32Max, const char* in_pszFile,
                                                 std::uint32_t in_un32Line)
{
    return DUZHash64CreatePrivate(in_un32Max, nullptr, nullptr, true, in_pszFile, in_un32Line);
}

DUZ_HASH64_HANDLE DUZHash64CreateInternal(std::uint32_t in_un32Max, DUZ_HASH64_GET_KEY in_pFctGetKey,
                                          void* in_pContext, const char* in_pszFile,
                                          std::uint32_t in_un32Line)
{
    return DUZHash64CreatePrivate(in_un32Max, in_pFctGetKey, in_pContext, false, in_pszFile, in_un32Line);
}

DUZ_HASH64_HANDLE DUZHash64CreatePrivate(std::uint32_t in_un32Max, DUZ_HASH64_GET_KEY in_pFctGetKey,
                                         void* in_pContext, bool in_fStoreKeys, const char*, std::uint32_t)
{
    if (!in_pFctGetKey && !in_fStoreKeys)
        return nullptr;
    const WideKeyRules rules{.mpFctGetKey = in_pFctGetKey, .mpContext = in_pContext};
    return TryMakeUnique<DuzHash64>(rules, in_fStoreKeys, in_un32Max).release();
}
