// A pointer that shares its object: the last one to let go frees it.
//
// Different pointers to one object may be used by different threads. One pointer that several threads read
// and change needs its owner's lock, like any other variable.
#pragma once

#include "classes/common/CKPCAFException.h"
#include "classes/common/CKPCAFNew.h"
#include "classes/common/RevudLog.h"

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <memory>
#include <type_traits>
#include <utility>

// How the object was allocated, and so how it is freed.
enum class CKPCAFPtrAllocator : std::uint32_t {
    Unknown = 0,
    New = 1,
    Malloc = 2,
    RevudNew = 3,
};

template <typename T> class CKPCAFPtr {
  public:
    CKPCAFPtr() noexcept = default;
    // Takes the object over, also when it throws.
    explicit CKPCAFPtr(T* in_pObject, CKPCAFPtrAllocator in_Allocator = CKPCAFPtrAllocator::New)
        : mpObject(in_pObject), mAllocator(in_Allocator)
    {
        if (!mpObject)
            return;
        try {
            mpun32Count = new std::atomic<std::uint32_t>(1);
        } catch (...) {
            Free(mpObject, mAllocator);
            throw;
        }
    }
    CKPCAFPtr(const CKPCAFPtr& in_Pointer) noexcept
        : mpObject(in_Pointer.mpObject), mpun32Count(in_Pointer.mpun32Count),
          mAllocator(in_Pointer.mAllocator)
    {
        Share();
    }
    CKPCAFPtr(CKPCAFPtr&& in_Pointer) noexcept { Swap(in_Pointer); }
    // From a pointer to a derived type.
    template <typename U>
    requires(std::is_convertible_v<U*, T*> && !std::is_same_v<U, T>) CKPCAFPtr(const CKPCAFPtr<U>& in_Pointer)
    noexcept
        : mpObject(in_Pointer.mpObject), mpun32Count(in_Pointer.mpun32Count),
          mAllocator(in_Pointer.mAllocator)
    {
        static_assert(std::has_virtual_destructor_v<T>, "the object will be deleted through its base");
        Share();
    }
    ~CKPCAFPtr() { Detach(); }

    CKPCAFPtr& operator=(const CKPCAFPtr& in_Pointer) noexcept
    {
        CKPCAFPtr(in_Pointer).Swap(*this);
        return *this;
    }
    CKPCAFPtr& operator=(CKPCAFPtr&& in_Pointer) noexcept
    {
        CKPCAFPtr(std::move(in_Pointer)).Swap(*this);
        return *this;
    }
    // Lets go of the old object first. The one that it holds already changes nothing.
    CKPCAFPtr& operator=(T* in_pObject)
    {
        if (in_pObject != mpObject) {
            Detach();
            CKPCAFPtr(in_pObject).Swap(*this);
        }
        return *this;
    }

    // Lets go of the object.
    void Detach() noexcept
    {
        // Emptied first: the object's destructor may come back to this pointer.
        T* const pObject = std::exchange(mpObject, nullptr);
        std::atomic<std::uint32_t>* const pun32Count = std::exchange(mpun32Count, nullptr);
        const CKPCAFPtrAllocator allocator = std::exchange(mAllocator, CKPCAFPtrAllocator::Unknown);
        if (!pun32Count || pun32Count->fetch_sub(1, std::memory_order_acq_rel) > 1)
            return;
        delete pun32Count;
        Free(pObject, allocator);
    }

    T* Get() const noexcept { return mpObject; }
    T* operator->() const noexcept { return mpObject; }
    T& operator*() const noexcept { return *mpObject; }
    explicit operator bool() const noexcept { return mpObject != nullptr; }
    friend bool operator==(const CKPCAFPtr& in_Pointer, const T* in_pObject) noexcept
    {
        return in_Pointer.mpObject == in_pObject;
    }
    friend bool operator==(const CKPCAFPtr& in_Left, const CKPCAFPtr& in_Right) noexcept
    {
        return in_Left.mpObject == in_Right.mpObject;
    }

  private:
    template <typename U> friend class CKPCAFPtr;

    void Share() noexcept
    {
        if (mpun32Count)
            mpun32Count->fetch_add(1, std::memory_order_relaxed);
    }
    void Swap(CKPCAFPtr& io_Pointer) noexcept
    {
        std::swap(mpObject, io_Pointer.mpObject);
        std::swap(mpun32Count, io_Pointer.mpun32Count);
        std::swap(mAllocator, io_Pointer.mAllocator);
    }

    static void Free(T* pObject, CKPCAFPtrAllocator allocator) noexcept
    {
        switch (allocator) {
        case CKPCAFPtrAllocator::New:
            delete pObject;
            break;
        case CKPCAFPtrAllocator::Malloc:
            if constexpr (std::is_polymorphic_v<T>)
                std::free(dynamic_cast<void*>(pObject));
            else
                std::free(pObject);
            break;
        case CKPCAFPtrAllocator::RevudNew:
            // A damaged object stays allocated: a destructor can't pass the exception on.
            try {
                DuzDeletePrivate(&pObject);
            } catch (const CKPCAFException& exception) {
                REVUD::LogFailure("CKPCAFPtr", exception.what(), exception.Result());
            }
            break;
        default:
            REVUD::LogTrace(KPERR, "CKPCAFPtr: Unknown allocator type, can't free!");
        }
    }

    T* mpObject = nullptr;
    std::atomic<std::uint32_t>* mpun32Count = nullptr;
    CKPCAFPtrAllocator mAllocator = CKPCAFPtrAllocator::Unknown;
};
