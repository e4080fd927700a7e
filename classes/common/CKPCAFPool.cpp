#include "classes/common/CKPCAFPool.h"

DUZ_HASH_KEY CKPCAFPoolElementKeyGetString(void*, void* in_pElement)
{
    return reinterpret_cast<DUZ_HASH_KEY>(static_cast<CKPCAFHashKeyString*>(in_pElement)->Key());
}

DUZ_HASH_KEY CKPCAFPoolElementKeyGetAddr(void*, void* in_pElement)
{
    return static_cast<CKPCAFHashKeyUInt32*>(in_pElement)->Key();
}

std::uint64_t CKPCAFPool64ElementKeyGet(void*, void* in_pElement)
{
    return static_cast<CKPCAFHashKeyUInt64*>(in_pElement)->Key();
}
