// Pools of objects: a fixed number of them, found by their keys and walked from the newest to the oldest.
// An object stays where it is until it is freed. No lock is taken: the owner of a pool guards it.
#pragma once

#include "classes/common/CKPCAFDebugInfo.h"
#include "classes/common/CKPCAFHashKey.h"
#include "classes/common/RevudLog.h"
#include "utillib/DuzPoolOfBuffers.h"
#include "utillib/DuzPoolOfBuffers64.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <utility>

// --- What lies in a pool's buffers: the key in front, so that it can be read without knowing the rest -----
template <typename KEY, typename T> struct CKPCAFPoolElement {
    KEY mKey;
    T mElement;
};
template <typename T> using CKPCAFPoolElementString = CKPCAFPoolElement<CKPCAFHashKeyString, T>;
template <typename T> using CKPCAFPoolElementAddr = CKPCAFPoolElement<CKPCAFHashKeyUInt32, T>;
template <typename T> using CKPCAFPool64ElementUInt64 = CKPCAFPoolElement<CKPCAFHashKeyUInt64, T>;

// For pools of references to objects that live elsewhere.
struct CKPCAFPoolPointerElement {
    void* mpPointer = nullptr;
};

DUZ_HASH_KEY CKPCAFPoolElementKeyGetString(void* in_pContext, void* in_pElement);
DUZ_HASH_KEY CKPCAFPoolElementKeyGetAddr(void* in_pContext, void* in_pElement);
std::uint64_t CKPCAFPool64ElementKeyGet(void* in_pContext, void* in_pElement);

// --- What the pools with narrow and with 64-bit keys have in common ---------------------------------------
struct CKPCAFPoolCalls {
    using HANDLE = DUZ_POOL_OF_BUFFERS_HANDLE;
    static constexpr auto Destroy = DUZPoolOfBuffersDestroy;
    static constexpr auto FreePartial = DUZPoolOfBuffersFreePrivatePartial;
    static constexpr auto FreeFinal = DUZPoolOfBuffersFreePrivateFinal;
    static constexpr auto First = DUZPoolOfBuffersFirst;
    static constexpr auto Next = DUZPoolOfBuffersNext;
    static constexpr auto GetUsage = DUZPoolOfBuffersGetUsage;
    static constexpr char NAME[] = "CKPCAFPool::CKPCAFPool";
    static constexpr char LEFT_OVER[] = "~CKPCAFPool: error: Element still present in pool!!!\n";
};
struct CKPCAFPool64Calls {
    using HANDLE = DUZ_POOL_OF_BUFFERS64_HANDLE;
    static constexpr auto Destroy = DUZPoolOfBuffers64Destroy;
    static constexpr auto FreePartial = DUZPoolOfBuffers64FreePrivatePartial;
    static constexpr auto FreeFinal = DUZPoolOfBuffers64FreePrivateFinal;
    static constexpr auto First = DUZPoolOfBuffers64First;
    static constexpr auto Next = DUZPoolOfBuffers64Next;
    static constexpr auto GetUsage = DUZPoolOfBuffers64GetUsage;
    static constexpr char NAME[] = "CKPCAFPool64::CKPCAFPool64";
    static constexpr char LEFT_OVER[] = "~CKPCAFPool64: error: Element still present in pool!!!\n";
};

template <typename T, typename CALLS> class CKPCAFPoolBase {
  public:
    CKPCAFPoolBase(const CKPCAFPoolBase&) = delete;
    CKPCAFPoolBase& operator=(const CKPCAFPoolBase&) = delete;

    // Starts a walk, n elements behind the newest.
    void First(std::uint32_t in_un32Skip = 0)
    {
        mfAtStart = true;
        while (in_un32Skip-- != 0 && Next())
            ;
    }
    // Null at the end. Any element may be freed on the way.
    T* Next()
    {
        if (std::exchange(mfAtStart, false))
            mpNext = mhPool ? CALLS::First(mhPool) : nullptr;
        void* const pElement = mpNext;
        if (!pElement)
            return nullptr;
        mpNext = CALLS::Next(mhPool, pElement);
        return ObjectOf(pElement);
    }

    // Destroys the object while walks still meet it, but nobody finds it by its key any more.
    DUZ_RESULT Free(CKPCAFDebugInfo in_DebugInfo, T* in_pObject)
    {
        if (!mhPool)
            return DUZ_RESULT_NOT_INITIALIZED;
        if (!in_pObject)
            return DUZ_RESULT_NULL_PARAM;
        void* const pElement = reinterpret_cast<std::byte*>(in_pObject) - mObjectOffset;
        if (pElement == mpNext)
            mpNext = CALLS::Next(mhPool, pElement);
        const DUZ_RESULT result =
            CALLS::FreePartial(mhPool, pElement, in_DebugInfo.mpszFile, in_DebugInfo.mun32Line);
        if (DuzFailed(result))
            return result;
        mpFctDestroy(pElement);
        return CALLS::FreeFinal(mhPool, pElement, in_DebugInfo.mpszFile, in_DebugInfo.mun32Line);
    }
    DUZ_RESULT Clear(CKPCAFDebugInfo in_DebugInfo)
    {
        FreeAll(in_DebugInfo, nullptr);
        return DUZ_RESULT_OK;
    }
    std::uint32_t GetUsedCount() const
    {
        std::uint32_t un32Used = 0;
        if (mhPool)
            CALLS::GetUsage(mhPool, nullptr, &un32Used);
        return un32Used;
    }

  protected:
    CKPCAFPoolBase() = default;

    // Every element of one pool is an ELEMENT.
    template <typename ELEMENT> void SetUp(typename CALLS::HANDLE hPool, CKPCAFDebugInfo debugInfo)
    {
        static_assert(alignof(ELEMENT) <= 8, "the pools' buffers lie on multiples of 8");
        mhPool = hPool;
        // Where the compiler puts a member that follows a whole one.
        mObjectOffset = (sizeof(ELEMENT::mKey) + alignof(T) - 1) / alignof(T) * alignof(T);
        mpFctDestroy = [](void* pElement) { std::destroy_at(static_cast<ELEMENT*>(pElement)); };
        if (!mhPool)
            REVUD::LogFailure(CALLS::NAME, "Failed to create Pool", DUZ_RESULT_NOT_ENOUGH_MEMORY,
                              debugInfo.mpszFile, debugInfo.mun32Line);
    }
    ~CKPCAFPoolBase()
    {
        if (!mhPool)
            return;
        FreeAll({}, CALLS::LEFT_OVER);
        CALLS::Destroy(mhPool);
    }

    // Builds the key and then the object; null, with the buffer given back, when the object can't be built.
    template <typename ELEMENT, typename KEY>
    T* Build(void* pBuffer, KEY&& key, const CKPCAFDebugInfo& debugInfo)
    {
        if (!pBuffer)
            return nullptr;
        // The pool reads the key, so it has to be there before anything else happens.
        auto* const pKey = new (pBuffer) decltype(ELEMENT::mKey)(std::forward<KEY>(key));
        void* const pObject = static_cast<std::byte*>(pBuffer) + mObjectOffset;
        try {
            return new (pObject) T();
        } catch (...) {
            CALLS::FreePartial(mhPool, pBuffer, debugInfo.mpszFile, debugInfo.mun32Line);
            std::destroy_at(pKey);
            CALLS::FreeFinal(mhPool, pBuffer, debugInfo.mpszFile, debugInfo.mun32Line);
            REVUD::LogException("CKPCAFPool::Alloc", debugInfo.mpszFile, debugInfo.mun32Line);
            return nullptr;
        }
    }
    T* ObjectOf(void* pElement) const
    {
        return pElement
                   ? std::launder(reinterpret_cast<T*>(static_cast<std::byte*>(pElement) + mObjectOffset))
                   : nullptr;
    }

    typename CALLS::HANDLE mhPool = nullptr;

  private:
    void FreeAll(CKPCAFDebugInfo debugInfo, const char* pszComplaint)
    {
        while (void* const pElement = mhPool ? CALLS::First(mhPool) : nullptr) {
            if (pszComplaint)
                REVUD::LogTrace(KPERR, "%s", pszComplaint);
            if (DuzFailed(Free(debugInfo, ObjectOf(pElement))))
                break;
        }
    }

    bool mfAtStart = true;  // the walk begins with the newest element, whichever that will be
    void* mpNext = nullptr; // else: the element that it comes to next
    std::size_t mObjectOffset = 0;
    void (*mpFctDestroy)(void* pElement) = nullptr;
};

// --- Keyed by texts, or by 32-bit numbers -----------------------------------------------------------------
template <typename T> class CKPCAFPool : public CKPCAFPoolBase<T, CKPCAFPoolCalls> {
    using Base = CKPCAFPoolBase<T, CKPCAFPoolCalls>;
    using Base::mhPool;

  public:
    // Without text keys the elements are keyed by numbers. Texts that aren't case-sensitive are kept in
    // lower case. A dynamic pool takes the memory of an element when it is allocated. When the pool can't be
    // created this is logged, and every allocation fails.
    CKPCAFPool(CKPCAFDebugInfo in_DebugInfo, std::uint32_t in_un32Capacity, bool in_fTextKeys = true,
               bool in_fCaseSensitive = true, bool in_fDynamic = false)
        : mfTextKeys(in_fTextKeys), mfCaseSensitive(in_fCaseSensitive)
    {
        const auto Create = [&](std::size_t size, DUZ_POOL_GET_KEY pFctGetKey) {
            return DUZPoolOfBuffersCreatePrivate(in_un32Capacity, static_cast<std::uint32_t>(size),
                                                 pFctGetKey, nullptr, false, in_fTextKeys,
                                                 in_DebugInfo.mpszFile, in_DebugInfo.mun32Line, in_fDynamic);
        };
        if (mfTextKeys)
            this->template SetUp<CKPCAFPoolElementString<T>>(
                Create(sizeof(CKPCAFPoolElementString<T>), CKPCAFPoolElementKeyGetString), in_DebugInfo);
        else
            this->template SetUp<CKPCAFPoolElementAddr<T>>(
                Create(sizeof(CKPCAFPoolElementAddr<T>), CKPCAFPoolElementKeyGetAddr), in_DebugInfo);
    }

    // A new object; null when the pool is full or has the key already.
    T* Alloc(CKPCAFDebugInfo in_DebugInfo, CKPCAFHashKeyString in_Key)
    {
        if (!Takes(true))
            return nullptr;
        Fold(in_Key);
        void* const pBuffer =
            DUZPoolOfBuffersAllocPrivate(mhPool, reinterpret_cast<DUZ_HASH_KEY>(in_Key.Key()),
                                         in_DebugInfo.mpszFile, in_DebugInfo.mun32Line);
        return this->template Build<CKPCAFPoolElementString<T>>(pBuffer, std::move(in_Key), in_DebugInfo);
    }
    T* Alloc(CKPCAFDebugInfo in_DebugInfo, std::uint32_t in_un32Key)
    {
        if (!Takes(false))
            return nullptr;
        void* const pBuffer =
            DUZPoolOfBuffersAllocPrivate(mhPool, in_un32Key, in_DebugInfo.mpszFile, in_DebugInfo.mun32Line);
        return this->template Build<CKPCAFPoolElementAddr<T>>(pBuffer, in_un32Key, in_DebugInfo);
    }

    // Null when there is none.
    T* Find(CKPCAFHashKeyString in_Key)
    {
        if (!Takes(true))
            return nullptr;
        Fold(in_Key);
        return this->ObjectOf(DUZPoolOfBuffersFind(mhPool, reinterpret_cast<DUZ_HASH_KEY>(in_Key.Key())));
    }
    T* Find(std::uint32_t in_un32Key)
    {
        return Takes(false) ? this->ObjectOf(DUZPoolOfBuffersFind(mhPool, in_un32Key)) : nullptr;
    }

    using Base::Free;
    // DUZ_RESULT_NOT_FOUND when there is none.
    DUZ_RESULT Free(CKPCAFDebugInfo in_DebugInfo, const CKPCAFHashKeyString& in_Key)
    {
        return FreeFound(in_DebugInfo, Find(in_Key));
    }
    DUZ_RESULT Free(CKPCAFDebugInfo in_DebugInfo, std::uint32_t in_un32Key)
    {
        return FreeFound(in_DebugInfo, Find(in_un32Key));
    }

  private:
    // A key of the other kind finds nothing.
    bool Takes(bool fTextKey) const { return mhPool && fTextKey == mfTextKeys; }
    void Fold(CKPCAFHashKeyString& io_Key) const
    {
        if (!mfCaseSensitive)
            io_Key = CKPCAFString(io_Key.Key()).duz_tolower();
    }
    DUZ_RESULT FreeFound(const CKPCAFDebugInfo& debugInfo, T* pObject)
    {
        return pObject ? Free(debugInfo, pObject) : DUZ_RESULT_NOT_FOUND;
    }

    const bool mfTextKeys;
    const bool mfCaseSensitive;
};

// --- Keyed by 64-bit numbers ------------------------------------------------------------------------------
template <typename T> class CKPCAFPool64 : public CKPCAFPoolBase<T, CKPCAFPool64Calls> {
    using Base = CKPCAFPoolBase<T, CKPCAFPool64Calls>;
    using Base::mhPool;
    using Element = CKPCAFPool64ElementUInt64<T>;

  public:
    // Without keys the elements can only be walked.
    CKPCAFPool64(CKPCAFDebugInfo in_DebugInfo, std::uint32_t in_un32Capacity, bool in_fKeys = true)
    {
        this->template SetUp<Element>(
            DUZPoolOfBuffers64CreatePrivate(in_un32Capacity, sizeof(Element),
                                            in_fKeys ? CKPCAFPool64ElementKeyGet : nullptr, nullptr,
                                            in_DebugInfo.mpszFile, in_DebugInfo.mun32Line),
            in_DebugInfo);
    }

    // A new object; null when the pool is full or has the key already.
    T* Alloc(CKPCAFDebugInfo in_DebugInfo, std::uint64_t in_un64Key)
    {
        void* const pBuffer = mhPool ? DUZPoolOfBuffers64AllocPrivate(mhPool, in_un64Key) : nullptr;
        if (pBuffer)
            DUZPoolOfBuffers64SetBufferCreateFileLine(mhPool, pBuffer, in_DebugInfo.mpszFile,
                                                      in_DebugInfo.mun32Line);
        return this->template Build<Element>(pBuffer, in_un64Key, in_DebugInfo);
    }
    T* Find(std::uint64_t in_un64Key)
    {
        return mhPool ? this->ObjectOf(DUZPoolOfBuffers64Find(mhPool, in_un64Key)) : nullptr;
    }
};
