// Allocation of framework objects behind a header that tells, when they are deleted, whether they are what
// the caller believes, how many there are and how large each is. So an object can be deleted through any of
// its bases.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

struct alignas(16) DuzNewHeader {
    static constexpr std::uint32_t MAGIC = 0xCAFA110C;

    std::uint32_t un32FirstMagic;
    std::uint32_t un32NbElements;
    std::uint64_t un64ElementSize;
    void (*pFctFree)(void*);
    std::uint32_t un32Reserved;
    std::uint32_t un32LastMagic;
};
static_assert(sizeof(DuzNewHeader) == 32);

// Room for the elements, or a CKPCAFNewException.
void* DuzNewBlock(std::size_t in_ElementSize, std::uint32_t in_un32NbElements, const char* in_pszType,
                  const char* in_pszFile, std::uint32_t in_un32Line);
// The header of a block; a damaged one throws a CKPCAFNewException. The pointer that the caller gave is for
// the message.
DuzNewHeader* DuzCheckNewHeader(void* in_pBlock, const void* in_pGiven, const char* in_pszFile,
                                std::uint32_t in_un32Line);
void DuzFreeNewBlock(DuzNewHeader* in_pHeader) noexcept;

template <typename T, typename... ARGS>
T* DuzNewPrivate(const char* in_pszType, const char* in_pszFile, std::uint32_t in_un32Line, ARGS&&... in_Args)
{
    static_assert(alignof(T) <= alignof(DuzNewHeader));
    void* const pBlock = DuzNewBlock(sizeof(T), 1, in_pszType, in_pszFile, in_un32Line);
    try {
        return new (pBlock) T(std::forward<ARGS>(in_Args)...);
    } catch (...) {
        DuzFreeNewBlock(static_cast<DuzNewHeader*>(pBlock) - 1);
        throw;
    }
}

// A macro for the name of the type and the place of the call: REVUD_NEW(Type, constructor's arguments...).
#define REVUD_NEW(TYPE, ...)                                                                                 \
    DuzNewPrivate<TYPE>(#TYPE, __builtin_FILE(), __builtin_LINE() __VA_OPT__(, ) __VA_ARGS__)

// Destroys and frees what a pointer leads to and clears the pointer. Null is nothing to do.
template <typename T>
void DuzDeletePrivate(T** io_ppObject, const char* in_pszFile = __builtin_FILE(),
                      std::uint32_t in_un32Line = __builtin_LINE())
{
    if (!*io_ppObject)
        return;
    // The header lies in front of the whole object, of which T may be a part.
    void* pBlock = *io_ppObject;
    if constexpr (std::is_polymorphic_v<T>)
        pBlock = dynamic_cast<void*>(*io_ppObject);
    DuzNewHeader* const pHeader = DuzCheckNewHeader(pBlock, *io_ppObject, in_pszFile, in_un32Line);

    auto* const pFirst = reinterpret_cast<std::byte*>(*io_ppObject);
    *io_ppObject = nullptr;
    for (std::uint32_t i = pHeader->un32NbElements; i-- != 0;)
        std::destroy_at(reinterpret_cast<T*>(pFirst + i * pHeader->un64ElementSize));
    DuzFreeNewBlock(pHeader);
}

template <typename T>
void REVUD_DELETE(T*& io_pObject, const char* in_pszFile = __builtin_FILE(),
                  std::uint32_t in_un32Line = __builtin_LINE())
{
    DuzDeletePrivate(&io_pObject, in_pszFile, in_un32Line);
}
