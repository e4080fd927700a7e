// Finds objects that belong to somebody else by integer keys. No lock is taken: the owner of a list guards
// it.
#pragma once

#include "classes/common/RevudLog.h"
#include "utillib/DuzHash.h"

#include <concepts>
#include <cstdint>

template <typename T, std::integral K> class CKPCAFHashList {
    static_assert(sizeof(K) <= sizeof(DUZ_HASH_KEY));

  public:
    explicit CKPCAFHashList(std::uint32_t in_un32MaxEntries)
        : mhHash(DUZHashCreateWithKeyInternal(in_un32MaxEntries))
    {
    }
    ~CKPCAFHashList()
    {
        if (!mhHash)
            return;
        const DUZ_RESULT result = DUZHashEmptyInternal(mhHash);
        if (DuzFailed(result))
            REVUD::LogFailure("CKPCAFHashList::~CKPCAFHashList", "Failed to Remove element", result);
        DUZHashDestroy(mhHash);
    }
    CKPCAFHashList(const CKPCAFHashList&) = delete;
    CKPCAFHashList& operator=(const CKPCAFHashList&) = delete;

    // Null when there is none.
    T* Find(K in_Key) const
    {
        DUZ_HASH_VALUE value = 0;
        if (mhHash)
            DUZHashFind(mhHash, static_cast<DUZ_HASH_KEY>(in_Key), &value);
        return reinterpret_cast<T*>(value);
    }
    // DUZ_RESULT_NOT_INITIALIZED when the table could not be created.
    DUZ_RESULT Insert(K in_Key, T* in_pObject)
    {
        return mhHash ? DUZHashInsert(mhHash, static_cast<DUZ_HASH_KEY>(in_Key),
                                      reinterpret_cast<DUZ_HASH_VALUE>(in_pObject))
                      : DUZ_RESULT_NOT_INITIALIZED;
    }
    DUZ_RESULT Remove(K in_Key)
    {
        return mhHash ? DUZHashRemove(mhHash, static_cast<DUZ_HASH_KEY>(in_Key), nullptr)
                      : DUZ_RESULT_NOT_INITIALIZED;
    }

  private:
    DUZ_HASH_HANDLE mhHash;
};
