#include "MsgElementFixture.h"

#include <gtest/gtest.h>

#include <string>

namespace {

using SET = _DUZ_MSG_ELEMENT_SET;
using Bytes = std::vector<std::uint8_t>;

struct TwoSets {
    be32 aun32Reserved[2];
    SET A;
    SET B;
};

// The record that holds the heads, two sets filled in turn, and a set inside an element of another.
void FillNested(const TestMsg& msg)
{
    auto* pFixed = msg.Payload<TwoSets>();
    void* pOuter = nullptr;
    void* pElement = nullptr;
    ASSERT_EQ(DUZMsgElementAlloc(msg.Handle(), &pFixed->A, 4, &pOuter), DUZ_RESULT_OK);
    ASSERT_EQ(DUZMsgElementStringAdd(msg.Handle(), &pFixed->B, "hi"), DUZ_RESULT_OK);
    ASSERT_EQ(DUZMsgElementAlloc(msg.Handle(), static_cast<SET*>(pOuter), 9, &pElement), DUZ_RESULT_OK);
    std::memset(pElement, 0x55, 9);
    ASSERT_EQ(DUZMsgElementAlloc(msg.Handle(), &pFixed->A, 0, &pElement), DUZ_RESULT_OK);
}

TEST(MsgElement, NestedSetsHaveTheirExactBytes16)
{
    const TestMsg msg(88);
    ASSERT_EQ(DUZMsgElementInit(msg.Handle(), sizeof(TwoSets)), DUZ_RESULT_OK);
    FillNested(msg);
    const Bytes expected = {
        0,    0,    0,    0,    0,    0,    0,    0,    // 88: from the start of the message
        0,    2,    0,    2,    0,    1,    0,    5,    // 96: A leads to 104; 100: B leads to 120
        0xC0, 0xCA, 0,    4,    0,    26,   0,    14,   // 104: first of A, next at 160
        0,    1,    0,    6,    0,    0,    0,    0,    // 112: its data, a head that leads to 136
        0xC0, 0xCA, 0,    3,    0,    30,   0xFF, 0xFF, // 120: B's text
        'h',  'i',  0,    0,    0,    0,    0,    0,    //
        0xC0, 0xCA, 0,    9,    0,    34,   0xFF, 0xFF, // 136: the nested element
        0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, //
        0x55, 0,    0,    0,    0,    0,    0,    0,    //
        0xC0, 0xCA, 0,    0,    0,    40,   0xFF, 0xFF, // 160: last of A, without data
        0xDE, 0xAD, 0x12, 0x34, 0x43, 0x21, 0xDA, 0xED, //
    };
    EXPECT_EQ(msg.Used(), expected);
}

TEST(MsgElement, NestedSetsHaveTheirExactBytes32)
{
    const TestMsg msg(216); // room for a whole new set is asked even for the last element
    ASSERT_EQ(DUZMsgElementInit32(msg.Handle(), sizeof(TwoSets)), DUZ_RESULT_OK);
    FillNested(msg);
    const Bytes expected = {
        0,    0,    0,    0,    0,    0,    0,    0,    // 88
        0x80, 0,    0,    24,   0x80, 0,    0,    68,   // 96: A leads to 120; 100: B leads to 168
        0xC0, 0x32, 0xC3, 0xA2, 1,    0,    0,    0,    // 104: A's index
        0,    0,    0,    0,    0,    0,    0,    160,  // last element at 256
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    2,    // 120: A's root
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    4,    // 128: first of A, next at 256
        0,    0,    0,    32,   0,    0,    0,    32,   //
        0x80, 0,    0,    72,   0,    0,    0,    0,    // 144: its data, a head that leads to 216
        0xC0, 0x32, 0xC3, 0xA2, 1,    0,    0,    0,    // 152: B's index
        0,    0,    0,    0,    0,    0,    0,    76,   // last element at 176
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    1,    // 168: B's root
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    3,    // 176: B's text
        0,    0,    0,    44,   0xFF, 0xFF, 0xFF, 0xFF, //
        'h',  'i',  0,    0,    0,    0,    0,    0,    //
        0xC0, 0x32, 0xC3, 0xA2, 1,    0,    0,    0,    // 200: the nested set's index
        0,    0,    0,    0,    0,    0,    0,    80,   // last element at 224
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    1,    // 216: its root
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    9,    // 224: the nested element
        0,    0,    0,    56,   0xFF, 0xFF, 0xFF, 0xFF, //
        0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, 0x55, //
        0x55, 0,    0,    0,    0,    0,    0,    0,    //
        0xC0, 0x32, 0xCA, 0x32, 0,    0,    0,    0,    // 256: last of A, without data
        0,    0,    0,    64,   0xFF, 0xFF, 0xFF, 0xFF, //
        0x32, 0xAD, 0x12, 0x34, 0x43, 0x21, 0xDA, 0x32, //
    };
    EXPECT_EQ(msg.Used(), expected);
}

TEST(MsgElement, ComputesRoom)
{
    const std::uint32_t aun32Sizes[] = {3, 16};
    EXPECT_EQ(DUZMsgComputeSize(10, 2, aun32Sizes), 64u);
    EXPECT_EQ(DUZMsgComputeSize32(10, 2, aun32Sizes), 128u);
    EXPECT_EQ(DUZMsgElementComputeSize(0), 8u);
    EXPECT_EQ(DUZMsgElementComputeSize32(1), 48u);
    // A wrapped sum would give a small message for a huge request.
    const std::uint32_t aun32Huge[] = {0x80000000, 0x80000000};
    EXPECT_EQ(DUZMsgComputeSize(0, 2, aun32Huge), 0xFFFFFFFFu);
    EXPECT_EQ(DUZMsgElementComputeSize32(0xFFFFFFF9), 0xFFFFFFFFu);
}

TEST(MsgElement, InitNeedsRoomForTheEndMarks)
{
    const TestMsg fits(32);
    EXPECT_EQ(DuzMsgElementInit(fits.Handle(), DUZ_MSG_HEADER_SIZE + 24), DUZ_RESULT_OK);
    const Bytes expected = {0, 0, 0, 0, 0, 0, 0, 0, 0,    0,    0,    0,    0,    0,    0,    0,
                            0, 0, 0, 0, 0, 0, 0, 0, 0xDE, 0xAD, 0x12, 0x34, 0x43, 0x21, 0xDA, 0xED};
    EXPECT_EQ(fits.Used(), expected);

    const TestMsg tooSmall(31);
    EXPECT_EQ(DUZMsgElementInit(tooSmall.Handle(), 24), DUZ_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(tooSmall.Handle()->un32PayloadLength, 0u);
    tooSmall.Handle()->un32PayloadLength = 31;
    EXPECT_EQ(tooSmall.Used(), Bytes(31, 0));
    EXPECT_EQ(DUZMsgElementInit(tooSmall.Handle(), 0xFFFFFFFF), DUZ_RESULT_BUFFER_TOO_SMALL);
}

TEST(MsgElement, RefusedAllocationLeavesTheMessageAsItWas)
{
    struct Case {
        const char* pszName;
        std::uint32_t un32Size;
        DUZ_RESULT Expected;
        void (*pFctSpoil)(const TestMsg&);
    };
    const auto nothing = [](const TestMsg&) {};
    const Case cases[] = {
        {"more than the room", 200, DUZ_RESULT_BUFFER_TOO_SMALL, nothing},
        {"size over 16 bits", 0xFFF9, DUZ_RESULT_INVALID_PARAM, nothing},
        {"size that wraps", 0xFFFFFFFF, DUZ_RESULT_INVALID_PARAM, nothing},
        {"room over 256 KiB", 1, DUZ_RESULT_MISMATCH,
         [](const TestMsg& m) { m.Handle()->un32PayloadMaxLength = 0x40001; }},
        {"nothing used", 1, DUZ_RESULT_MISMATCH, [](const TestMsg& m) { m.Handle()->un32PayloadLength = 0; }},
        {"uneven length", 1, DUZ_RESULT_INVALID_MESSAGE,
         [](const TestMsg& m) { m.Handle()->un32PayloadLength += 1; }},
        {"length over the room", 1, DUZ_RESULT_INVALID_MESSAGE,
         [](const TestMsg& m) { m.Handle()->un32PayloadLength = 0x10000; }},
        {"end marks gone", 1, DUZ_RESULT_NOT_INITIALIZED,
         [](const TestMsg& m) { m.Payload<std::uint8_t>()[m.Handle()->un32PayloadLength - 1] = 0; }},
        {"wrong mark", 1, DUZ_RESULT_BUFFER_TOO_SMALL,
         [](const TestMsg& m) { m.Payload<std::uint8_t>()[16] = 0; }},
        {"list longer than its count", 1, DUZ_RESULT_BUFFER_TOO_SMALL,
         [](const TestMsg& m) { m.Payload<TwoSets>()->A.un16Count = 1; }},
        {"a link that leads nowhere", 1, DUZ_RESULT_BUFFER_TOO_SMALL,
         [](const TestMsg& m) { m.Payload<std::uint8_t>()[16 + 7] = 0; }},
        {"a 32-bit head", 1, DUZ_RESULT_BUFFER_TOO_SMALL,
         [](const TestMsg& m) { m.Payload<TwoSets>()->A.un16Count = 0x8002; }},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.pszName);
        const TestMsg msg(160);
        DUZMsgElementInit(msg.Handle(), sizeof(TwoSets));
        FillNested(msg);
        c.pFctSpoil(msg);
        const Bytes before = msg.Copy();
        void* pElement = &pElement;
        EXPECT_EQ(DUZMsgElementAlloc(msg.Handle(), &msg.Payload<TwoSets>()->A, c.un32Size, &pElement),
                  c.Expected);
        EXPECT_EQ(pElement, nullptr);
        EXPECT_EQ(msg.Copy(), before);
    }
}

TEST(MsgElement, HeadMustLieInThePayloadBeforeTheEndMarks)
{
    for (const bool f32 : {false, true}) {
        const TestMsg msg(160);
        (f32 ? DUZMsgElementInit32 : DUZMsgElementInit)(msg.Handle(), 8);
        const Bytes before = msg.Copy();
        void* pElement = nullptr;
        auto* pHeads = msg.Payload<SET>();
        EXPECT_EQ(DUZMsgElementAlloc(msg.Handle(), pHeads - 1, 1, &pElement), DUZ_RESULT_MISMATCH);
        EXPECT_EQ(DUZMsgElementAlloc(msg.Handle(), pHeads + 2, 1, &pElement), DUZ_RESULT_BUFFER_TOO_SMALL);
        EXPECT_EQ(DUZMsgElementAlloc(msg.Handle(), pHeads + 3, 1, &pElement), DUZ_RESULT_BUFFER_TOO_SMALL);
        EXPECT_EQ(DUZMsgElementAlloc(msg.Handle(), pHeads + 4, 1, &pElement), DUZ_RESULT_MISMATCH);
        EXPECT_EQ(msg.Copy(), before);
        EXPECT_EQ(DUZMsgElementAlloc(msg.Handle(), pHeads + 1, 1, &pElement), DUZ_RESULT_OK);
    }
}

TEST(MsgElement, OwnOffsetEndsBeforeTheLargestPayloadDoes)
{
    const TestMsg msg(0x40000);
    DUZMsgElementInit(msg.Handle(), 8);
    auto* pSet = msg.Payload<SET>();
    void* pElement = nullptr;
    // The last of these ends 8 bytes before message offset 0x40000.
    for (const std::uint32_t un32Size : {0xFFF8u, 0xFFF8u, 0xFFF8u, 0xFF90u})
        ASSERT_EQ(DUZMsgElementAllocNext(msg.Handle(), pSet, un32Size, &pElement), DUZ_RESULT_OK);
    ASSERT_EQ(DUZMsgElementAllocNext(msg.Handle(), pSet, 0, &pElement), DUZ_RESULT_OK);
    EXPECT_EQ(DUZMsgElementGet(pSet, 4), pElement);
    const Bytes before = msg.Copy();
    EXPECT_EQ(DUZMsgElementAllocNext(msg.Handle(), pSet, 0, &pElement), DUZ_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(msg.Copy(), before);
}

TEST(MsgElement, StringsTooLongFor16BitsFitOnlyThe32BitForm)
{
    const std::string text(0x10005, 'x');
    const TestMsg small(0x20000);
    DUZMsgElementInit(small.Handle(), 8);
    auto* pSmall = small.Payload<SET>();
    EXPECT_EQ(DUZMsgElementStringAdd(small.Handle(), pSmall, nullptr), DUZ_RESULT_INVALID_PARAM);
    EXPECT_EQ(DUZMsgElementStringAdd(small.Handle(), pSmall, text.c_str()), DUZ_RESULT_INVALID_PARAM);
    EXPECT_EQ(DUZMsgElementCount(pSmall), 0);

    const TestMsg large(0x50000);
    DUZMsgElementInit32(large.Handle(), 8);
    auto* pLarge = large.Payload<SET>();
    ASSERT_EQ(DUZMsgElementStringAdd(large.Handle(), pLarge, text.c_str()), DUZ_RESULT_OK);
    EXPECT_EQ(DuzMsgElementReader(large.Handle(), large.Image().size()).Get(pLarge, 0).Text(), text);
    std::uint16_t un16Size = 0;
    EXPECT_STREQ(static_cast<char*>(DUZMsgElementGet(pLarge, 0, &un16Size)), text.c_str());
    EXPECT_EQ(un16Size, 6);

    // Its length must not be cut on the way to a 16-bit set either.
    EXPECT_EQ(DUZMsgElementAppendSet(pLarge, small.Handle(), pSmall, nullptr, nullptr),
              DUZ_RESULT_INVALID_PARAM);
    EXPECT_EQ(DUZMsgElementCount(pSmall), 0);
}

// What holds in both forms.
class MsgElementForms : public testing::TestWithParam<bool> {
  protected:
    MsgElementForms()
    {
        for (const TestMsg* pMsg : {&mMsg, &mOther})
            (GetParam() ? DUZMsgElementInit32 : DUZMsgElementInit)(pMsg->Handle(), sizeof(TwoSets));
    }
    void Add(const TestMsg& msg, SET* pSet, std::initializer_list<const char*> texts)
    {
        for (const char* pszText : texts)
            ASSERT_EQ(DUZMsgElementStringAdd(msg.Handle(), pSet, pszText), DUZ_RESULT_OK);
    }
    // The texts of a set, after a check that all ways to read it agree.
    static std::string Read(const TestMsg& msg, const SET* pSet)
    {
        const DuzMsgElementReader reader(msg.Handle(), msg.Image().size());
        std::string all;
        std::uint32_t un32Count = 0;
        const void* pElement = nullptr;
        std::uint16_t un16Size = 0;
        while ((pElement = DUZMsgElementGetNext(pSet, pElement, &un16Size))) {
            const DuzMsgElement element = reader.Get(pSet, un32Count);
            EXPECT_EQ(element.pData, pElement);
            EXPECT_EQ(element.un32Size, un16Size);
            EXPECT_EQ(DUZMsgElementGet(pSet, un32Count), pElement);
            all += std::string(element.Text()) + ' ';
            un32Count++;
        }
        EXPECT_EQ(un16Size, 0);
        EXPECT_EQ(DUZMsgElementGet(pSet, un32Count, &un16Size), nullptr);
        EXPECT_FALSE(reader.Get(pSet, un32Count));
        EXPECT_EQ(reader.Count(pSet), un32Count);
        EXPECT_EQ(DUZMsgElementCount(pSet), un32Count);
        EXPECT_EQ(DUZMsgElementCount32(pSet), un32Count);
        return all;
    }

    const TestMsg mMsg{1000};
    const TestMsg mOther{1000};
    SET* const mpA = &mMsg.Payload<TwoSets>()->A;
    SET* const mpB = &mMsg.Payload<TwoSets>()->B;
    SET* const mpOtherA = &mOther.Payload<TwoSets>()->A;
};
INSTANTIATE_TEST_SUITE_P(, MsgElementForms, testing::Values(false, true),
                         [](const auto& form) { return form.param ? "Form32" : "Form16"; });

TEST_P(MsgElementForms, AppendsBehindTheGivenElement)
{
    void* pElement = nullptr;
    void* pFirst = nullptr;
    for (const char* pszText : {"a", "b", "c"}) {
        ASSERT_EQ(DUZMsgElementAllocNext(mMsg.Handle(), mpA, 2, &pElement), DUZ_RESULT_OK);
        std::memcpy(pElement, pszText, 2);
        pFirst = pFirst ? pFirst : pElement;
    }
    EXPECT_EQ(Read(mMsg, mpA), "a b c ");

    // One that is not the last must not cut the others off.
    ASSERT_EQ(DUZMsgElementAllocNext(mMsg.Handle(), mpA, 2, &pFirst), DUZ_RESULT_OK);
    std::memcpy(pFirst, "d", 2);
    EXPECT_EQ(Read(mMsg, mpA), "a b c d ");

    // One that is no element is refused, and stays the caller's.
    for (void* pWrong : {static_cast<void*>(mpA), static_cast<void*>(mpOtherA)}) {
        void* pGiven = pWrong;
        EXPECT_EQ(DUZMsgElementAllocNext(mMsg.Handle(), mpA, 2, &pGiven), DUZ_RESULT_BUFFER_TOO_SMALL);
        EXPECT_EQ(pGiven, pWrong);
    }
    EXPECT_EQ(Read(mMsg, mpA), "a b c d ");

    // An empty set takes none: here one is left over from another message.
    EXPECT_EQ(DUZMsgElementAllocNext(mOther.Handle(), mpOtherA, 2, &pElement), DUZ_RESULT_OK);
    EXPECT_EQ(DUZMsgElementGet(mpOtherA, 0), pElement);
}

TEST_P(MsgElementForms, CopiesSets)
{
    EXPECT_EQ(Read(mMsg, mpA), "");
    Add(mMsg, mpA, {"one", "", "three"});
    Add(mOther, mpOtherA, {"old"});
    const auto copy = [&](auto& function, SET* pTo) {
        return function(mpA, mMsg.Handle(), pTo, nullptr, nullptr);
    };

    ASSERT_EQ(DUZMsgElementAppendSet(mpA, mOther.Handle(), mpOtherA, nullptr, nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(Read(mOther, mpOtherA), "old one  three ");
    ASSERT_EQ(DUZMsgElementDupSet(mpA, mOther.Handle(), mpOtherA, nullptr, nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(Read(mOther, mpOtherA), "one  three ");

    // Within one message, and onto itself, which must not empty the set.
    ASSERT_EQ(copy(DUZMsgElementDupSet, mpB), DUZ_RESULT_OK);
    ASSERT_EQ(copy(DUZMsgElementDupSet, mpA), DUZ_RESULT_OK);
    EXPECT_EQ(Read(mMsg, mpB), "one  three ");
    EXPECT_EQ(Read(mMsg, mpA), "one  three ");

    // An empty source empties the destination.
    *mpB = SET{0, 0};
    ASSERT_EQ(DUZMsgElementDupSet(mpB, mOther.Handle(), mpOtherA, nullptr, nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(Read(mOther, mpOtherA), "");
}

TEST_P(MsgElementForms, CopyCallbackFillsTheElementAndCanStop)
{
    Add(mMsg, mpA, {"a", "b", "stop", "c"});
    const DUZ_MSG_ELEMENT_COPY upper = [](void* pCalls, const void* pSource, DUZ_MSG_HANDLE, void* pElement,
                                          std::uint16_t un16Size) -> DUZ_RESULT {
        ++*static_cast<int*>(pCalls);
        const auto* pszSource = static_cast<const char*>(pSource);
        if (un16Size == sizeof("stop"))
            return DUZ_RESULT_FAIL;
        static_cast<char*>(pElement)[0] = static_cast<char>(pszSource[0] - 'a' + 'A');
        return DUZ_RESULT_OK;
    };
    int nbCalls = 0;
    EXPECT_EQ(DUZMsgElementDupSet(mpA, mOther.Handle(), mpOtherA, upper, &nbCalls), DUZ_RESULT_FAIL);
    EXPECT_EQ(nbCalls, 3);
    EXPECT_EQ(Read(mOther, mpOtherA), "A B  ");
    // In place: every element is visited, none is added.
    EXPECT_EQ(DUZMsgElementDupSet(mpA, mMsg.Handle(), mpA, upper, &nbCalls), DUZ_RESULT_FAIL);
    EXPECT_EQ(Read(mMsg, mpA), "A B stop c ");
}

TEST_P(MsgElementForms, DupAllocatesTheSameSizeAndCopiesNothing)
{
    Add(mMsg, mpA, {"a", "four"});
    void* pElement = nullptr;
    std::uint16_t un16Size = 0;
    ASSERT_EQ(DUZMsgElementDup(mpA, 1, mOther.Handle(), mpOtherA, &pElement, &un16Size), DUZ_RESULT_OK);
    EXPECT_EQ(un16Size, 5);
    EXPECT_EQ(DUZMsgElementGet(mpOtherA, 0), pElement);
    EXPECT_EQ(Read(mOther, mpOtherA), " ");
    EXPECT_EQ(DUZMsgElementDup(mpA, 2, mOther.Handle(), mpOtherA, &pElement, &un16Size), DUZ_RESULT_OK);
    EXPECT_EQ(pElement, nullptr);
    EXPECT_EQ(un16Size, 0);
    EXPECT_EQ(DUZMsgElementCount(mpOtherA), 1);

    std::uint32_t un32Size = 0;
    EXPECT_EQ(DUZMsgElementDup32(mpA, 1, mOther.Handle(), mpOtherA, &pElement, &un32Size),
              GetParam() ? DUZ_RESULT_OK : DUZ_RESULT_NOT_INITIALIZED);
}

TEST_P(MsgElementForms, ReaderNeedsNoOwnOffsetsAndChecksRecordSizes)
{
    Add(mMsg, mpA, {"seven.."});
    // As in a message whose header was widened on its way in.
    auto* pHeader = static_cast<std::uint8_t*>(DUZMsgElementGet(mpA, 0)) - (GetParam() ? 8 : 4);
    std::memset(pHeader, 0, GetParam() ? 4 : 2);
    const DuzMsgElementReader reader(mMsg.Handle(), mMsg.Image().size());
    const DuzMsgElement element = reader.Get(mpA, 0);
    EXPECT_EQ(element.Text(), "seven..");
    EXPECT_NE(element.As<be64>(), nullptr);
    EXPECT_EQ(element.As<TwoSets>(), nullptr);
    EXPECT_EQ(DUZMsgElementGet(mpA, 0), nullptr);

    EXPECT_EQ(reader.Payload<TwoSets>(), mMsg.Payload<TwoSets>());
    EXPECT_EQ(DuzMsgElementReader(mMsg.Handle(), DUZ_MSG_HEADER_SIZE + 15).Payload<TwoSets>(), nullptr);
    EXPECT_EQ(DuzMsgElementReader(nullptr, 0).Payload<TwoSets>(), nullptr);
}

} // namespace
