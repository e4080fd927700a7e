// Building the lists of elements in a message.
#include "hostlib/DuzMsgElement.h"

#include <algorithm>
#include <utility>

namespace {

// A 16-bit own offset reaches no further; a message with more room is for the 32-bit form.
constexpr std::uint32_t MAX_PAYLOAD16 = 0x40000;
// The largest size whose room, rounded up to 8, still fits 16 bits.
constexpr std::uint32_t MAX_SIZE16 = 0xFFF8;
// Bit 15 of a head names the form.
constexpr std::uint32_t MAX_COUNT16 = 0x7FFF;

constexpr std::uint64_t RoundUp(std::uint64_t in_un64Size)
{
    return (in_un64Size + 7) & ~std::uint64_t{7};
}

template <typename T> T Load(const std::uint8_t* p)
{
    T record;
    std::memcpy(&record, p, sizeof(record));
    return record;
}

template <typename T> void Store(std::uint8_t* p, const T& in_Record)
{
    std::memcpy(p, &in_Record, sizeof(in_Record));
}

struct Form16 {
    using Header = _DUZ_MSG_ELEMENT_HEADER;
    static constexpr std::uint32_t MARK = DUZ_MSG_ELEMENT_MARK;
    static constexpr _DUZ_MSG_ELEMENT_END END = {0xDEAD1234, 0x4321DAED};
    static constexpr std::uint32_t OVERHEAD = sizeof(Header);

    static std::uint32_t Mark(const Header& in_Header) { return in_Header.un16Mark; }
    static bool IsLast(const Header& in_Header) { return in_Header.un16Next == DUZ_MSG_ELEMENT_LAST; }
    static void Link(Header& io_Header, std::uint64_t in_un64Bytes)
    {
        io_Header.un16Next = static_cast<std::uint16_t>(in_un64Bytes / 4);
    }
    static Header Make(std::uint32_t in_un32Size, std::uint64_t in_un64Offset)
    {
        return {DUZ_MSG_ELEMENT_MARK, static_cast<std::uint16_t>(in_un32Size),
                static_cast<std::uint16_t>(in_un64Offset / 4), DUZ_MSG_ELEMENT_LAST};
    }
};

struct Form32 {
    using Header = _DUZ_MSG_ELEMENT_HEADER32;
    static constexpr std::uint32_t MARK = DUZ_MSG_ELEMENT_MARK32;
    static constexpr _DUZ_MSG_ELEMENT_END END = {0x32AD1234, 0x4321DA32};
    // What a set's first element takes. Room for it is asked for every element.
    static constexpr std::uint32_t OVERHEAD =
        sizeof(_DUZ_MSG_ELEMENT_INDEX32) + sizeof(_DUZ_MSG_ELEMENT_ROOT32) + sizeof(Header);

    static std::uint32_t Mark(const Header& in_Header) { return in_Header.un32Mark; }
    static bool IsLast(const Header& in_Header) { return in_Header.un32Next == DUZ_MSG_ELEMENT_LAST32; }
    static void Link(Header& io_Header, std::uint64_t in_un64Bytes)
    {
        io_Header.un32Next = static_cast<std::uint32_t>(in_un64Bytes / 4);
    }
    static Header Make(std::uint32_t in_un32Size, std::uint64_t in_un64Offset)
    {
        return {DUZ_MSG_ELEMENT_MARK32, in_un32Size, static_cast<std::uint32_t>(in_un64Offset / 4),
                DUZ_MSG_ELEMENT_LAST32};
    }
};

template <typename Form> constexpr bool IS32 = std::is_same_v<Form, Form32>;

template <typename Form> std::uint64_t ComputeSize(std::uint32_t in_un32Size)
{
    return RoundUp(in_un32Size) + Form::OVERHEAD;
}

template <typename Form>
std::uint64_t ComputeSize(std::uint32_t in_un32FixedSize, std::uint32_t in_un32Count,
                          const std::uint32_t* in_pun32Sizes)
{
    std::uint64_t un64Size = RoundUp(in_un32FixedSize) + sizeof(_DUZ_MSG_ELEMENT_END);
    for (std::uint32_t i = 0; i < in_un32Count; i++)
        un64Size += ComputeSize<Form>(in_pun32Sizes[i]);
    return un64Size;
}

std::uint32_t Saturate(std::uint64_t in_un64Size)
{
    return static_cast<std::uint32_t>(std::min(in_un64Size, std::uint64_t{0xFFFFFFFF}));
}

template <typename Form> DUZ_RESULT Init(DUZ_MSG_HANDLE in_hMsg, std::uint32_t in_un32FixedSize)
{
    if (!in_hMsg)
        return DUZ_RESULT_API_INVALID_MSG_HANDLE;
    const std::uint64_t un64Fixed = RoundUp(in_un32FixedSize);
    if (un64Fixed + sizeof(Form::END) > in_hMsg->un32PayloadMaxLength) {
        std::memset(in_hMsg->Payload(), 0, in_hMsg->un32PayloadMaxLength);
        return DUZ_RESULT_BUFFER_TOO_SMALL;
    }
    std::memset(in_hMsg->Payload(), 0, un64Fixed);
    Store(in_hMsg->Payload() + un64Fixed, Form::END);
    in_hMsg->un32PayloadLength = static_cast<std::uint32_t>(un64Fixed + sizeof(Form::END));
    return DUZ_RESULT_OK;
}

template <typename Form> bool EndsWithMarksOf(const _DUZ_MSG_HEADER* in_pMsg)
{
    const std::uint32_t un32Length = in_pMsg->un32PayloadLength;
    return un32Length >= sizeof(Form::END) && un32Length <= in_pMsg->un32PayloadMaxLength &&
           std::memcmp(in_pMsg->Payload() + un32Length - sizeof(Form::END), &Form::END, sizeof(Form::END)) ==
               0;
}

// One message while an element is appended. Positions are bytes from the start of the message.
template <typename Form> class Appender {
  public:
    Appender(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet)
        : mhMsg(in_hMsg), mpMsg(reinterpret_cast<std::uint8_t*>(in_hMsg)), mpSet(io_pSet),
          mun64Head(Position(io_pSet)), mun64End(std::uint64_t{in_hMsg->un32PayloadStart} +
                                                 in_hMsg->un32PayloadLength - sizeof(_DUZ_MSG_ELEMENT_END))
    {
    }

    DUZ_RESULT Append(std::uint32_t in_un32Size, void** io_ppElement)
    {
        void* const pGiven = std::exchange(*io_ppElement, nullptr);
        const DUZ_RESULT result = Check(in_un32Size);
        if (result != DUZ_RESULT_OK)
            return result;
        if (!FindCount())
            return DUZ_RESULT_BUFFER_TOO_SMALL;
        // An empty set has no last element: what a caller still carries from another set doesn't matter.
        if (mun32Count > 0 && pGiven && !IsElement(pGiven)) {
            *io_ppElement = pGiven;
            return DUZ_RESULT_BUFFER_TOO_SMALL;
        }
        std::uint64_t un64Header = mun64End;
        if (mun32Count == 0) {
            un64Header = StartSet();
        } else {
            const std::uint64_t un64Last = FindLast(pGiven);
            if (un64Last == 0)
                return DUZ_RESULT_BUFFER_TOO_SMALL;
            auto last = HeaderAt(un64Last);
            Form::Link(last, un64Header - un64Last);
            Store(mpMsg + un64Last, last);
        }
        CountUp(un64Header);
        Store(mpMsg + un64Header, Form::Make(in_un32Size, un64Header));
        std::uint8_t* const pData = mpMsg + un64Header + sizeof(Header);
        const std::uint64_t un64Room = RoundUp(in_un32Size);
        std::memset(pData, 0, un64Room);
        Store(pData + un64Room, Form::END);
        mhMsg->un32PayloadLength = static_cast<std::uint32_t>(Position(pData) + un64Room + sizeof(Form::END) -
                                                              mhMsg->un32PayloadStart);
        *io_ppElement = pData;
        return DUZ_RESULT_OK;
    }

  private:
    using Header = typename Form::Header;

    // Everything that must hold before the first byte is written, but for the set's own links.
    DUZ_RESULT Check(std::uint32_t in_un32Size) const
    {
        const std::uint32_t un32Length = mhMsg->un32PayloadLength;
        const std::uint32_t un32Room = mhMsg->un32PayloadMaxLength;
        if (!IS32<Form> && un32Room > MAX_PAYLOAD16)
            return DUZ_RESULT_MISMATCH;
        // A head off the 4-byte grid couldn't say where its first element is.
        if (mun64Head - mhMsg->un32PayloadStart >= un32Length || mun64Head % 4 != 0)
            return DUZ_RESULT_MISMATCH;
        if (un32Length % 8 != 0 || un32Length > un32Room)
            return DUZ_RESULT_INVALID_MESSAGE;
        if (!EndsWithMarksOf<Form>(mhMsg))
            return DUZ_RESULT_NOT_INITIALIZED;
        if (!IS32<Form> && in_un32Size > MAX_SIZE16)
            return DUZ_RESULT_INVALID_PARAM;
        if (un32Length + ComputeSize<Form>(in_un32Size) > un32Room)
            return DUZ_RESULT_BUFFER_TOO_SMALL;
        if (mun64End < mun64Head + sizeof(*mpSet))
            return DUZ_RESULT_BUFFER_TOO_SMALL;
        // The payload's room is counted without the message header, the own offset with it: the last 88
        // bytes of the largest payload can hold data, but no element's header.
        if (!IS32<Form> && mun64End / 4 > 0xFFFF)
            return DUZ_RESULT_BUFFER_TOO_SMALL;
        if (IS32<Form> && mun64End + sizeof(_DUZ_MSG_ELEMENT_INDEX32) - mun64Head > 0x7FFFFFFF)
            return DUZ_RESULT_BUFFER_TOO_SMALL;
        return DUZ_RESULT_OK;
    }

    std::uint64_t Position(const void* p) const
    {
        return reinterpret_cast<std::uintptr_t>(p) - reinterpret_cast<std::uintptr_t>(mpMsg);
    }

    Header HeaderAt(std::uint64_t in_un64Position) const { return Load<Header>(mpMsg + in_un64Position); }

    bool IsElementHeader(std::uint64_t in_un64Position) const
    {
        return in_un64Position >= mhMsg->un32PayloadStart && in_un64Position <= mun64End - sizeof(Header) &&
               Form::Mark(HeaderAt(in_un64Position)) == Form::MARK;
    }
    bool IsElement(const void* in_pElement) const
    {
        return IsElementHeader(Position(in_pElement) - sizeof(Header));
    }

    // False: the head is not one of this form, or leads nowhere.
    bool FindCount()
    {
        const std::uint32_t un32Word = LoadBe32(mpSet);
        if (un32Word == 0)
            return true;
        if constexpr (IS32<Form>) {
            const std::uint32_t un32Bytes = un32Word & 0x7FFFFFFF;
            mun64Root = mun64Head + un32Bytes;
            if (un32Word == un32Bytes || un32Bytes < sizeof(*mpSet) ||
                mun64Root + sizeof(_DUZ_MSG_ELEMENT_ROOT32) > mun64End)
                return false;
            const auto root = Load<_DUZ_MSG_ELEMENT_ROOT32>(mpMsg + mun64Root);
            mun32Count = root.un32Count;
            return root.un32Mark == DUZ_MSG_ELEMENT_MARK32;
        } else {
            mun32Count = un32Word >> 16;
            return mun32Count < MAX_COUNT16;
        }
    }

    // The header of the set's last element, or 0 for a broken list. Whatever element the search starts at,
    // it goes on to the end, so that no element is ever cut off.
    std::uint64_t FindLast(const void* in_pGiven) const
    {
        const DuzMsgElementReader reader(mhMsg, mun64End);
        const void* pLast = in_pGiven ? in_pGiven : IndexedElement();
        // A walk from the first element must find as many as the set counts.
        const bool fWhole = !pLast;
        if (fWhole)
            pLast = reader.Get(mpSet, 0).pData;
        std::uint32_t un32Count = 1;
        while (const DuzMsgElement next = reader.GetNext(mpSet, pLast)) {
            pLast = next.pData;
            un32Count++;
        }
        if (!pLast || !IsElement(pLast) || (fWhole && un32Count != mun32Count))
            return 0;
        const std::uint64_t un64Last = Position(pLast) - sizeof(Header);
        return Form::IsLast(HeaderAt(un64Last)) ? un64Last : 0;
    }

    _DUZ_MSG_ELEMENT_INDEX32 LoadIndex() const
    {
        return Load<_DUZ_MSG_ELEMENT_INDEX32>(mpMsg + mun64Root - sizeof(_DUZ_MSG_ELEMENT_INDEX32));
    }

    // The last element by the index of a 32-bit set; null without a usable index.
    const void* IndexedElement() const
    {
        if constexpr (IS32<Form>) {
            const auto index = LoadIndex();
            const std::uint64_t un64Last = mun64Head + index.un32LastElementBytes;
            if (index.un32Mark == DUZ_MSG_ELEMENT_INDEX_MARK32 && index.un8Valid && IsElementHeader(un64Last))
                return mpMsg + un64Last + sizeof(Header);
        }
        return nullptr;
    }

    // Points the head at the place of the end marks, where the set's first element goes. Returns the
    // position of that element's header.
    std::uint64_t StartSet()
    {
        if constexpr (IS32<Form>) {
            mun64Root = mun64End + sizeof(_DUZ_MSG_ELEMENT_INDEX32);
            StoreBe32(mpSet, static_cast<std::uint32_t>(mun64Root - mun64Head) | 0x80000000);
            const std::uint64_t un64Header = mun64Root + sizeof(_DUZ_MSG_ELEMENT_ROOT32);
            Store(mpMsg + mun64End, _DUZ_MSG_ELEMENT_INDEX32{DUZ_MSG_ELEMENT_INDEX_MARK32, 1, {}, 0, 0});
            Store(mpMsg + mun64Root, _DUZ_MSG_ELEMENT_ROOT32{DUZ_MSG_ELEMENT_MARK32, 0});
            return un64Header;
        } else {
            mpSet->un16First = static_cast<std::uint16_t>((mun64End - mun64Head) / 4);
            return mun64End;
        }
    }

    void CountUp(std::uint64_t in_un64NewHeader)
    {
        if constexpr (IS32<Form>) {
            Store(mpMsg + mun64Root, _DUZ_MSG_ELEMENT_ROOT32{DUZ_MSG_ELEMENT_MARK32, mun32Count + 1});
            auto index = LoadIndex();
            if (index.un32Mark == DUZ_MSG_ELEMENT_INDEX_MARK32 && index.un8Valid) {
                index.un32LastElementBytes = static_cast<std::uint32_t>(in_un64NewHeader - mun64Head);
                Store(mpMsg + mun64Root - sizeof(index), index);
            }
        } else {
            mpSet->un16Count = static_cast<std::uint16_t>(mun32Count + 1);
        }
    }

    DUZ_MSG_HANDLE mhMsg;
    std::uint8_t* mpMsg;
    _DUZ_MSG_ELEMENT_SET* mpSet;
    std::uint64_t mun64Head;
    std::uint64_t mun64End;      // where the end marks are, and the next element goes
    std::uint64_t mun64Root = 0; // of a 32-bit set
    std::uint32_t mun32Count = 0;
};

template <typename Form>
DUZ_RESULT AllocNext(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet, std::uint32_t in_un32Size,
                     void** io_ppElement)
{
    if (!in_hMsg)
        return DUZ_RESULT_API_INVALID_MSG_HANDLE;
    if (!io_pSet || !io_ppElement)
        return DUZ_RESULT_API_NULL_PARAM;
    return Appender<Form>(in_hMsg, io_pSet).Append(in_un32Size, io_ppElement);
}

} // namespace

std::uint32_t DUZMsgElementComputeSize(std::uint32_t in_un32Size)
{
    return Saturate(ComputeSize<Form16>(in_un32Size));
}

std::uint32_t DUZMsgElementComputeSize32(std::uint32_t in_un32Size)
{
    return Saturate(ComputeSize<Form32>(in_un32Size));
}

std::uint32_t DUZMsgComputeSize(std::uint32_t in_un32FixedSize, std::uint32_t in_un32Count,
                                const std::uint32_t* in_pun32Sizes)
{
    return Saturate(ComputeSize<Form16>(in_un32FixedSize, in_un32Count, in_pun32Sizes));
}

std::uint32_t DUZMsgComputeSize32(std::uint32_t in_un32FixedSize, std::uint32_t in_un32Count,
                                  const std::uint32_t* in_pun32Sizes)
{
    return Saturate(ComputeSize<Form32>(in_un32FixedSize, in_un32Count, in_pun32Sizes));
}

DUZ_RESULT DUZMsgElementInit(DUZ_MSG_HANDLE in_hMsg, std::uint32_t in_un32FixedSize)
{
    return Init<Form16>(in_hMsg, in_un32FixedSize);
}

DUZ_RESULT DUZMsgElementInit32(DUZ_MSG_HANDLE in_hMsg, std::uint32_t in_un32FixedSize)
{
    return Init<Form32>(in_hMsg, in_un32FixedSize);
}

DUZ_RESULT DUZMsgElementAllocNext(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                  std::uint32_t in_un32Size, void** io_ppElement)
{
    if (in_hMsg && EndsWithMarksOf<Form32>(in_hMsg))
        return AllocNext<Form32>(in_hMsg, io_pSet, in_un32Size, io_ppElement);
    return AllocNext<Form16>(in_hMsg, io_pSet, in_un32Size, io_ppElement);
}

DUZ_RESULT DUZMsgElementAllocNext32(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                    std::uint32_t in_un32Size, void** io_ppElement)
{
    return AllocNext<Form32>(in_hMsg, io_pSet, in_un32Size, io_ppElement);
}

DUZ_RESULT DUZMsgElementAlloc(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                              std::uint32_t in_un32Size, void** out_ppElement)
{
    if (out_ppElement)
        *out_ppElement = nullptr;
    return DUZMsgElementAllocNext(in_hMsg, io_pSet, in_un32Size, out_ppElement);
}

DUZ_RESULT DUZMsgElementAlloc32(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                std::uint32_t in_un32Size, void** out_ppElement)
{
    if (out_ppElement)
        *out_ppElement = nullptr;
    return DUZMsgElementAllocNext32(in_hMsg, io_pSet, in_un32Size, out_ppElement);
}

DUZ_RESULT DUZMsgElementStringAdd(DUZ_MSG_HANDLE in_hMsg, _DUZ_MSG_ELEMENT_SET* io_pSet,
                                  const char* in_pszText)
{
    if (!in_pszText)
        return DUZ_RESULT_INVALID_PARAM;
    const std::size_t nbBytes = std::strlen(in_pszText) + 1;
    void* pElement = nullptr;
    const DUZ_RESULT result = DUZMsgElementAlloc(in_hMsg, io_pSet, Saturate(nbBytes), &pElement);
    if (result == DUZ_RESULT_OK)
        std::memcpy(pElement, in_pszText, nbBytes);
    return result;
}
