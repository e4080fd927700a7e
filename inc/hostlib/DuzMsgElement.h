// Lists of variable-size elements inside one message, so that the message stays one block that is sent,
// copied and received whole.
//
// The payload starts with a fixed part, the message's own record. Behind it lie the elements in the order
// in which they were added, whatever set they belong to, and two end marks close the used payload. The
// head of a set is one word, in the fixed part or inside an element of another set; all zero is an empty
// set. Everything is linked by distances, so a copied payload needs no repair.
//
// Every writer uses the 16-bit form, which a payload of 256 KiB bounds. The 32-bit form has no such limit;
// it is chosen by initialising the message with DUZMsgElementInit32, and every reader accepts both.
//
// None of this takes a lock: a message belongs to the thread that holds it.
#pragma once

#include "hostlib/DuzMsgHeader.h"
#include "utillib/DuzResult.h"

#include <cstring>
#include <string_view>

// --- Format ---------------------------------------------------------------------------------------
// Distances are in bytes where the name says so, else in 4-byte words.

struct _DUZ_MSG_ELEMENT_SET {
    // Bit 15 set: a 32-bit head; the other 31 bits of both halves are the distance to its root in bytes.
    be16 un16Count;
    be16 un16First; // from this head to the header of the first element
};
static_assert(sizeof(_DUZ_MSG_ELEMENT_SET) == 4 && alignof(_DUZ_MSG_ELEMENT_SET) == 2);

constexpr std::uint16_t DUZ_MSG_ELEMENT_MARK = 0xC0CA;
constexpr std::uint16_t DUZ_MSG_ELEMENT_LAST = 0xFFFF;
struct _DUZ_MSG_ELEMENT_HEADER {
    be16 un16Mark;
    be16 un16Size;   // as asked for; the data behind this header take it rounded up to 8
    be16 un16Offset; // of this header, from the start of the message header
    be16 un16Next;   // from this header to that of the set's next element
};
static_assert(sizeof(_DUZ_MSG_ELEMENT_HEADER) == 8 && offsetof(_DUZ_MSG_ELEMENT_HEADER, un16Next) == 6);

constexpr std::uint32_t DUZ_MSG_ELEMENT_MARK32 = 0xC032CA32;
constexpr std::uint32_t DUZ_MSG_ELEMENT_LAST32 = 0xFFFFFFFF;
struct _DUZ_MSG_ELEMENT_HEADER32 {
    be32 un32Mark;
    be32 un32Size;
    be32 un32Offset;
    be32 un32Next;
};
static_assert(sizeof(_DUZ_MSG_ELEMENT_HEADER32) == 16 && offsetof(_DUZ_MSG_ELEMENT_HEADER32, un32Next) == 12);

// What the head of a 32-bit set leads to. The first element's header follows it, the index precedes it.
struct _DUZ_MSG_ELEMENT_ROOT32 {
    be32 un32Mark; // that of an element
    be32 un32Count;
};
static_assert(sizeof(_DUZ_MSG_ELEMENT_ROOT32) == 8);

constexpr std::uint32_t DUZ_MSG_ELEMENT_INDEX_MARK32 = 0xC032C3A2;
struct _DUZ_MSG_ELEMENT_INDEX32 {
    be32 un32Mark;
    std::uint8_t un8Valid;
    std::uint8_t aun8Reserved[3];
    be32 un32Reserved;
    be32 un32LastElementBytes; // from the set's head to the header of its last element
};
static_assert(sizeof(_DUZ_MSG_ELEMENT_INDEX32) == 16 &&
              offsetof(_DUZ_MSG_ELEMENT_INDEX32, un32LastElementBytes) == 12);

struct _DUZ_MSG_ELEMENT_END {
    be32 un32First;
    be32 un32Second;
};
static_assert(sizeof(_DUZ_MSG_ELEMENT_END) == 8);

// --- Reading what a peer sent ---------------------------------------------------------------------

// An element found, or none. Its data start at a multiple of 8 from the start of the message.
struct DuzMsgElement {
    const void* pData = nullptr;
    std::uint32_t un32Size = 0;

    explicit operator bool() const { return pData != nullptr; }

    // The element as the record T, or null when it is too short to hold one.
    template <typename T> const T* As() const
    {
        static_assert(alignof(T) <= 8 && std::is_trivially_copyable_v<T>);
        return pData && un32Size >= sizeof(T) ? static_cast<const T*>(pData) : nullptr;
    }
    // A peer's text may lack its NUL.
    std::string_view Text() const
    {
        const auto* pszText = static_cast<const char*>(pData);
        return pData ? std::string_view(pszText, strnlen(pszText, un32Size)) : std::string_view();
    }
};

// Reads the sets of a received message, whose every length and distance the peer chose: nothing outside
// the bytes that really came is touched, and a list only leads forward, so every walk ends.
//
//     DuzMsgElementReader reader(hMsg, nbReceived);
//     for (DuzMsgElement e = reader.GetNext(&pRecord->Names); e; e = reader.GetNext(&pRecord->Names,
//     e.pData))
class DuzMsgElementReader {
  public:
    DuzMsgElementReader(const _DUZ_MSG_HEADER* in_pMsg, std::size_t in_nbBytes);

    // The fixed part as the record T, or null when the payload is too short to hold one.
    template <typename T> const T* Payload() const
    {
        const std::uint32_t un32Size = mun32End - DUZ_MSG_HEADER_SIZE;
        return un32Size > 0 ? DuzMsgElement{mpMsg + DUZ_MSG_HEADER_SIZE, un32Size}.As<T>() : nullptr;
    }

    // The elements that can be read, which may be fewer than the set claims to have. Walks the list.
    std::uint32_t Count(const _DUZ_MSG_ELEMENT_SET* in_pSet) const;
    DuzMsgElement Get(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index) const;
    // The element behind the one whose data are given; the first one for null.
    DuzMsgElement GetNext(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement = nullptr) const;

  private:
    struct Set;
    struct Link;
    Set FindSet(const _DUZ_MSG_ELEMENT_SET* in_pSet) const;
    Link ReadLink(bool in_f32, std::uint64_t in_un64Header) const;
    Link Follow(bool in_f32, const Link& in_Link) const;

    const std::uint8_t* mpMsg;
    std::uint32_t mun32End; // of the used payload, from the start of the message
};

// --- Reading one's own messages -------------------------------------------------------------------
// These find the message through the elements themselves, so they trust the set's head and the message's
// lengths. Every problem reads as "no element": null, size 0. The sizes may be null. The 16-bit ones cut
// the count and the sizes of a 32-bit set to 16 bits.

void* DUZMsgElementGet(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index,
                       std::uint16_t* out_pun16Size = nullptr);
void* DUZMsgElementGetNext(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement,
                           std::uint16_t* out_pun16Size = nullptr);
void* DUZMsgElementGet32(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index,
                         std::uint32_t* out_pun32Size = nullptr);
void* DUZMsgElementGetNext32(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement,
                             std::uint32_t* out_pun32Size = nullptr);
std::uint16_t DUZMsgElementCount(const _DUZ_MSG_ELEMENT_SET* in_pSet);
std::uint32_t DUZMsgElementCount32(const _DUZ_MSG_ELEMENT_SET* in_pSet);

// --- Writing --------------------------------------------------------------------------------------

// Payload bytes to ask for. A sum that 32 bits can't hold gives 0xFFFFFFFF, which no message has.
std::uint32_t DUZMsgElementComputeSize(std::uint32_t in_un32Size);
std::uint32_t DUZMsgElementComputeSize32(std::uint32_t in_un32Size);
std::uint32_t DUZMsgComputeSize(std::uint32_t in_un32FixedSize, std::uint32_t in_un32Count,
                                const std::uint32_t* in_pun32Sizes);
std::uint32_t DUZMsgComputeSize32(std::uint32_t in_un32FixedSize, std::uint32_t in_un32Count,
                                  const std::uint32_t* in_pun32Sizes);

// Zeroes the fixed part, which makes every set head in it empty, and drops all elements.
DUZ_RESULT DUZMsgElementInit(DUZ_MSG_HANDLE in_hMsg, std::uint32_t in_un32FixedSize);
DUZ_RESULT DUZMsgElementInit32(DUZ_MSG_HANDLE in_hMsg, std::uint32_t in_un32FixedSize);

// Appends a zeroed element to a set of the message. A failure leaves the message as it was.
// The ...Next forms take the set's last element in io_ppElement (or null), which saves the walk along the
// list; they return the new one there, ready for the next call.
DUZ_RESULT DUZMsgElementAlloc(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                              std::uint32_t in_un32Size, void** out_ppElement);
DUZ_RESULT DUZMsgElementAllocNext(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                  std::uint32_t in_un32Size, void** io_ppElement);
DUZ_RESULT DUZMsgElementAlloc32(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                std::uint32_t in_un32Size, void** out_ppElement);
DUZ_RESULT DUZMsgElementAllocNext32(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                    std::uint32_t in_un32Size, void** io_ppElement);
DUZ_RESULT DUZMsgElementStringAdd(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                  const char* in_pszText);

// --- Copying --------------------------------------------------------------------------------------

// Appends an element as large as the source's at that index. The caller fills it. No such source element
// is a success that gives null.
DUZ_RESULT DUZMsgElementDup(const _DUZ_MSG_ELEMENT_SET* in_pSource, std::uint32_t in_un32Index,
                            DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet, void** out_ppElement,
                            std::uint16_t* out_pun16Size);
DUZ_RESULT DUZMsgElementDup32(const _DUZ_MSG_ELEMENT_SET* in_pSource, std::uint32_t in_un32Index,
                              DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet, void** out_ppElement,
                              std::uint32_t* out_pun32Size);

// Fills the new element from the source's. A failure stops the copy. The size is cut to 16 bits.
using DUZ_MSG_ELEMENT_COPY = DUZ_RESULT (*)(void* in_pContext, const void* in_pSource, DUZ_MSG_HANDLE in_hMsg,
                                            void* io_pElement, std::uint16_t in_un16Size);

// DupSet replaces the destination's elements, AppendSet adds to them. Without a callback the bytes are
// copied. With one set as source and destination, the callback visits every element in place.
DUZ_RESULT DUZMsgElementDupSet(const _DUZ_MSG_ELEMENT_SET* in_pSource, DUZ_MSG_HANDLE in_hMsg,
                               _DUZ_MSG_ELEMENT_SET* io_pSet, DUZ_MSG_ELEMENT_COPY in_pFctCopy,
                               void* in_pContext);
DUZ_RESULT DUZMsgElementAppendSet(const _DUZ_MSG_ELEMENT_SET* in_pSource, DUZ_MSG_HANDLE in_hMsg,
                                  _DUZ_MSG_ELEMENT_SET* io_pSet, DUZ_MSG_ELEMENT_COPY in_pFctCopy,
                                  void* in_pContext);

// A new message with the source's identity, target, contexts and payload. The source stays the caller's.
// in_un32UsedOnly: room for the used payload only; else the copy's used length is the source's full room.
DUZ_RESULT DUZMsgElementDupMsg(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER* in_hSource,
                               DUZ_MSG_HANDLE* out_phMsg, std::uint32_t in_un32UsedOnly);
// The same with other room, so that the copy's sets can grow.
DUZ_RESULT DUZMsgElementDupMsgResize(DUZ_LIB_HANDLE in_hLib, const _DUZ_MSG_HEADER* in_hSource,
                                     DUZ_MSG_HANDLE* out_phMsg, std::uint32_t in_un32PayloadSize);

// --- Second names ---------------------------------------------------------------------------------

inline DUZ_RESULT DuzMsgElementAlloc(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                     std::uint32_t in_un32Size, void** out_ppElement)
{
    return DUZMsgElementAlloc(in_hMsg, io_pSet, in_un32Size, out_ppElement);
}
inline DUZ_RESULT DuzMsgElementAllocNext(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                         std::uint32_t in_un32Size, void** io_ppElement)
{
    return DUZMsgElementAllocNext(in_hMsg, io_pSet, in_un32Size, io_ppElement);
}
inline void* DuzMsgElementGet(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index,
                              std::uint16_t* out_pun16Size = nullptr)
{
    return DUZMsgElementGet(in_pSet, in_un32Index, out_pun16Size);
}
inline void* DuzMsgElementGetNext(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement,
                                  std::uint16_t* out_pun16Size = nullptr)
{
    return DUZMsgElementGetNext(in_pSet, in_pElement, out_pun16Size);
}
// This one counts the fixed size from the start of the message header.
inline DUZ_RESULT DuzMsgElementInit(DUZ_MSG_HANDLE in_hMsg, std::uint32_t in_un32FixedSize)
{
    return DUZMsgElementInit(in_hMsg, in_un32FixedSize - DUZ_MSG_HEADER_SIZE);
}
