// Walking the lists of elements in a message: one bounded reader, and the calls that find the message
// through its elements and then use the same reader.
#include "hostlib/DuzMsgElement.h"

#include <algorithm>
#include <optional>

namespace {

// A message may hold anything, so records are copied out of it instead of being laid over it.
template <typename T> T Load(const std::uint8_t* p)
{
    T record;
    std::memcpy(&record, p, sizeof(record));
    return record;
}

// Where a set's head leads: to its first element, or to the root in front of it.
struct Target {
    bool f32;
    std::uint64_t un64Bytes; // from the head; 0: an empty set
    std::uint32_t un32Count; // not known yet in the 32-bit form
};

Target ReadHead(const std::uint8_t* in_pHead)
{
    const std::uint32_t un32Word = LoadBe32(in_pHead);
    if (un32Word & 0x80000000)
        return {true, un32Word & 0x7FFFFFFF, 0};
    const std::uint32_t un32Count = un32Word >> 16;
    return {false, un32Count ? (un32Word & 0xFFFF) * std::uint64_t{4} : 0, un32Count};
}

std::uint64_t Distance(const void* in_pFrom, const void* in_pTo)
{
    return reinterpret_cast<std::uintptr_t>(in_pTo) - reinterpret_cast<std::uintptr_t>(in_pFrom);
}

} // namespace

struct DuzMsgElementReader::Set {
    bool f32 = false;
    std::uint32_t un32Count = 0;
    std::uint64_t un64First = 0;
};

struct DuzMsgElementReader::Link {
    DuzMsgElement Element;
    std::uint64_t un64End = 0;  // of its data
    std::uint64_t un64Next = 0; // header of the next element; 0: this is the last
};

DuzMsgElementReader::DuzMsgElementReader(const _DUZ_MSG_HEADER* in_pMsg, std::size_t in_nbBytes)
    : mpMsg(reinterpret_cast<const std::uint8_t*>(in_pMsg)), mun32End(DUZ_MSG_HEADER_SIZE)
{
    if (!in_pMsg || in_nbBytes < DUZ_MSG_HEADER_SIZE)
        return;
    const auto header = Load<_DUZ_MSG_HEADER>(mpMsg);
    // Reception has moved the payload of an older peer's shorter header here, without mending the
    // elements' own offsets. That is why this reader never looks at them.
    if (header.un32PayloadStart != DUZ_MSG_HEADER_SIZE)
        return;
    const std::uint64_t un64Used = std::uint64_t{DUZ_MSG_HEADER_SIZE} + header.un32PayloadLength;
    mun32End = static_cast<std::uint32_t>(
        std::min({un64Used, std::uint64_t{in_nbBytes}, std::uint64_t{0xFFFFFFFF}}));
}

DuzMsgElementReader::Set DuzMsgElementReader::FindSet(const _DUZ_MSG_ELEMENT_SET* in_pSet) const
{
    const std::uint64_t un64Head = Distance(mpMsg, in_pSet);
    if (!in_pSet || un64Head < DUZ_MSG_HEADER_SIZE || un64Head > mun32End ||
        mun32End - un64Head < sizeof(*in_pSet))
        return {};
    const Target target = ReadHead(mpMsg + un64Head);
    if (target.un64Bytes < sizeof(*in_pSet))
        return {};
    const std::uint64_t un64Target = un64Head + target.un64Bytes;
    if (!target.f32)
        return {false, target.un32Count, un64Target};
    if (un64Target + sizeof(_DUZ_MSG_ELEMENT_ROOT32) > mun32End)
        return {};
    const auto root = Load<_DUZ_MSG_ELEMENT_ROOT32>(mpMsg + un64Target);
    if (root.un32Mark != DUZ_MSG_ELEMENT_MARK32)
        return {};
    return {true, root.un32Count, un64Target + sizeof(root)};
}

DuzMsgElementReader::Link DuzMsgElementReader::ReadLink(bool in_f32, std::uint64_t in_un64Header) const
{
    const std::uint64_t un64Data =
        in_un64Header + (in_f32 ? sizeof(_DUZ_MSG_ELEMENT_HEADER32) : sizeof(_DUZ_MSG_ELEMENT_HEADER));
    if (in_un64Header < DUZ_MSG_HEADER_SIZE || in_un64Header % 8 != 0 || un64Data > mun32End)
        return {};
    std::uint32_t un32Size;
    std::uint64_t un64Next = 0;
    if (in_f32) {
        const auto header = Load<_DUZ_MSG_ELEMENT_HEADER32>(mpMsg + in_un64Header);
        if (header.un32Mark != DUZ_MSG_ELEMENT_MARK32)
            return {};
        un32Size = header.un32Size;
        if (header.un32Next != DUZ_MSG_ELEMENT_LAST32)
            un64Next = in_un64Header + std::uint64_t{header.un32Next} * 4;
    } else {
        const auto header = Load<_DUZ_MSG_ELEMENT_HEADER>(mpMsg + in_un64Header);
        if (header.un16Mark != DUZ_MSG_ELEMENT_MARK)
            return {};
        un32Size = header.un16Size;
        if (header.un16Next != DUZ_MSG_ELEMENT_LAST)
            un64Next = in_un64Header + std::uint64_t{header.un16Next} * 4;
    }
    const std::uint64_t un64End = un64Data + ((std::uint64_t{un32Size} + 7) & ~std::uint64_t{7});
    if (un64End > mun32End)
        return {};
    return {{mpMsg + un64Data, un32Size}, un64End, un64Next};
}

// An element was always added behind all others, so a next one that starts before this one's end is none.
DuzMsgElementReader::Link DuzMsgElementReader::Follow(bool in_f32, const Link& in_Link) const
{
    return in_Link.Element && in_Link.un64Next >= in_Link.un64End ? ReadLink(in_f32, in_Link.un64Next)
                                                                  : Link();
}

std::uint32_t DuzMsgElementReader::Count(const _DUZ_MSG_ELEMENT_SET* in_pSet) const
{
    const Set set = FindSet(in_pSet);
    std::uint32_t un32Count = 0;
    if (set.un32Count > 0) {
        for (Link link = ReadLink(set.f32, set.un64First); link.Element && un32Count < set.un32Count;
             link = Follow(set.f32, link))
            un32Count++;
    }
    return un32Count;
}

DuzMsgElement DuzMsgElementReader::Get(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index) const
{
    const Set set = FindSet(in_pSet);
    if (in_un32Index >= set.un32Count)
        return {};
    Link link = ReadLink(set.f32, set.un64First);
    for (std::uint32_t i = 0; i < in_un32Index && link.Element; i++)
        link = Follow(set.f32, link);
    return link.Element;
}

DuzMsgElement DuzMsgElementReader::GetNext(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement) const
{
    if (!in_pElement)
        return Get(in_pSet, 0);
    const Set set = FindSet(in_pSet);
    if (set.un32Count == 0)
        return {};
    const std::uint64_t un64Data = Distance(mpMsg, in_pElement);
    if (un64Data > mun32End)
        return {};
    const std::uint64_t un64Header =
        un64Data - (set.f32 ? sizeof(_DUZ_MSG_ELEMENT_HEADER32) : sizeof(_DUZ_MSG_ELEMENT_HEADER));
    if (un64Header > un64Data) // the address lies right behind the start of the message
        return {};
    return Follow(set.f32, ReadLink(set.f32, un64Header)).Element;
}

namespace {

// The message around a set, found through the own offset of the set's first element.
std::optional<DuzMsgElementReader> ReaderOf(const _DUZ_MSG_ELEMENT_SET* in_pSet)
{
    if (!in_pSet)
        return std::nullopt;
    const auto* pHead = reinterpret_cast<const std::uint8_t*>(in_pSet);
    const Target target = ReadHead(pHead);
    if (target.un64Bytes < sizeof(*in_pSet))
        return std::nullopt;
    std::uint64_t un64FromHead = target.un64Bytes;
    std::uint64_t un64FromMsg;
    if (target.f32) {
        if (LoadBe32(pHead + un64FromHead) != DUZ_MSG_ELEMENT_MARK32)
            return std::nullopt;
        un64FromHead += sizeof(_DUZ_MSG_ELEMENT_ROOT32);
        const auto header = Load<_DUZ_MSG_ELEMENT_HEADER32>(pHead + un64FromHead);
        if (header.un32Mark != DUZ_MSG_ELEMENT_MARK32)
            return std::nullopt;
        un64FromMsg = std::uint64_t{header.un32Offset} * 4;
    } else {
        const auto header = Load<_DUZ_MSG_ELEMENT_HEADER>(pHead + un64FromHead);
        if (header.un16Mark != DUZ_MSG_ELEMENT_MARK)
            return std::nullopt;
        un64FromMsg = std::uint64_t{header.un16Offset} * 4;
    }
    // The head lies in the payload, so the message starts at least a header's size in front of it.
    if (un64FromMsg < un64FromHead + DUZ_MSG_HEADER_SIZE)
        return std::nullopt;
    const auto* pMsg = reinterpret_cast<const _DUZ_MSG_HEADER*>(pHead + un64FromHead - un64FromMsg);
    return DuzMsgElementReader(pMsg, SIZE_MAX);
}

template <typename Size> void* Give(const DuzMsgElement& in_Element, Size* out_pSize)
{
    if (out_pSize)
        *out_pSize = static_cast<Size>(in_Element.un32Size);
    // As strchr does: who may write to the message may write to what is found in it.
    return const_cast<void*>(in_Element.pData);
}

template <typename Size>
void* Get(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index, Size* out_pSize)
{
    const auto reader = ReaderOf(in_pSet);
    return Give(reader ? reader->Get(in_pSet, in_un32Index) : DuzMsgElement(), out_pSize);
}

template <typename Size>
void* GetNext(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement, Size* out_pSize)
{
    const auto reader = ReaderOf(in_pSet);
    return Give(reader ? reader->GetNext(in_pSet, in_pElement) : DuzMsgElement(), out_pSize);
}

} // namespace

void* DUZMsgElementGet(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index,
                       std::uint16_t* out_pun16Size)
{
    return Get(in_pSet, in_un32Index, out_pun16Size);
}

void* DUZMsgElementGet32(const _DUZ_MSG_ELEMENT_SET* in_pSet, std::uint32_t in_un32Index,
                         std::uint32_t* out_pun32Size)
{
    return Get(in_pSet, in_un32Index, out_pun32Size);
}

void* DUZMsgElementGetNext(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement,
                           std::uint16_t* out_pun16Size)
{
    return GetNext(in_pSet, in_pElement, out_pun16Size);
}

void* DUZMsgElementGetNext32(const _DUZ_MSG_ELEMENT_SET* in_pSet, const void* in_pElement,
                             std::uint32_t* out_pun32Size)
{
    return GetNext(in_pSet, in_pElement, out_pun32Size);
}

std::uint32_t DUZMsgElementCount32(const _DUZ_MSG_ELEMENT_SET* in_pSet)
{
    if (!in_pSet)
        return 0;
    const auto* pHead = reinterpret_cast<const std::uint8_t*>(in_pSet);
    const Target target = ReadHead(pHead);
    if (!target.f32)
        return target.un32Count;
    if (target.un64Bytes < sizeof(*in_pSet))
        return 0;
    const auto root = Load<_DUZ_MSG_ELEMENT_ROOT32>(pHead + target.un64Bytes);
    return root.un32Mark == DUZ_MSG_ELEMENT_MARK32 ? root.un32Count.Get() : 0;
}

std::uint16_t DUZMsgElementCount(const _DUZ_MSG_ELEMENT_SET* in_pSet)
{
    return static_cast<std::uint16_t>(DUZMsgElementCount32(in_pSet));
}
