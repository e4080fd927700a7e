// The copies of whole messages. New ones come from here, so that no library has to be open.
#include "MsgElementFixture.h"

#include "hostlib/DuzPlainApi.h"

#include <gtest/gtest.h>

#include <optional>

namespace {

std::optional<TestMsg> gNewMsg;
bool gfOutOfMemory = false;

} // namespace

DUZ_RESULT DUZGetMsg(DUZ_LIB_HANDLE, std::uint32_t in_un32PayloadSize, DUZ_MSG_HANDLE* out_phMsg)
{
    if (gfOutOfMemory)
        return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
    gNewMsg.emplace(in_un32PayloadSize);
    *out_phMsg = gNewMsg->Handle();
    return DUZ_RESULT_API_OK;
}

namespace {

class MsgElementDup : public testing::Test {
  protected:
    MsgElementDup()
    {
        gfOutOfMemory = false;
        std::memset(mSource.Payload<void>(), 0, 64);
        _DUZ_MSG_HEADER& header = *mSource.Handle();
        header.MsgId = 0x08250001;
        header.MsgType = DUZ_MSG_TYPE_NOTIFICATION;
        header.hAdapter = 0xCB000001;
        header.un64UserContext1 = 0x1122334455667788;
        header.un64UserContext2 = 0x99AABBCCDDEEFF00;
        header.un32SerialNumber = 77;
        DUZMsgElementInit(&header, 8);
        DUZMsgElementStringAdd(&header, mSource.Payload<_DUZ_MSG_ELEMENT_SET>(), "text");
    }

    const TestMsg mSource{64};
    DUZ_MSG_HANDLE mhCopy = nullptr;
};

TEST_F(MsgElementDup, CopiesIdentityAndPayload)
{
    for (const bool fUsedOnly : {true, false}) {
        ASSERT_EQ(DUZMsgElementDupMsg(nullptr, mSource.Handle(), &mhCopy, fUsedOnly), DUZ_RESULT_OK);
        EXPECT_EQ(mhCopy->un32PayloadMaxLength, fUsedOnly ? 32u : 64u);
        EXPECT_EQ(mhCopy->un32PayloadLength, mhCopy->un32PayloadMaxLength);
        EXPECT_EQ(std::memcmp(mhCopy->Payload(), mSource.Handle()->Payload(), mhCopy->un32PayloadLength), 0);
    }
    EXPECT_EQ(mhCopy->MsgId, 0x08250001u);
    EXPECT_EQ(mhCopy->MsgType, DUZ_MSG_TYPE_NOTIFICATION);
    EXPECT_EQ(mhCopy->hAdapter, 0xCB000001u);
    EXPECT_EQ(mhCopy->un64UserContext1, 0x1122334455667788u);
    EXPECT_EQ(mhCopy->un64UserContext2, 0x99AABBCCDDEEFF00u);
    EXPECT_EQ(mhCopy->un32SerialNumber, 0u);
}

TEST_F(MsgElementDup, ResizedCopyCanGrow)
{
    ASSERT_EQ(DUZMsgElementDupMsgResize(nullptr, mSource.Handle(), &mhCopy, 400), DUZ_RESULT_OK);
    auto* pSet = gNewMsg->Payload<_DUZ_MSG_ELEMENT_SET>();
    ASSERT_EQ(DUZMsgElementStringAdd(mhCopy, pSet, "much longer than the source had room for, which is 64"),
              DUZ_RESULT_OK);
    EXPECT_EQ(DUZMsgElementCount(pSet), 2);
    EXPECT_STREQ(static_cast<char*>(DUZMsgElementGet(pSet, 0)), "text");
}

TEST_F(MsgElementDup, FailureGivesNoMessage)
{
    mhCopy = mSource.Handle();
    EXPECT_EQ(DUZMsgElementDupMsgResize(nullptr, mSource.Handle(), &mhCopy, 31), DUZ_RESULT_BUFFER_TOO_SMALL);
    EXPECT_EQ(mhCopy, nullptr);
    gfOutOfMemory = true;
    mhCopy = mSource.Handle();
    EXPECT_EQ(DUZMsgElementDupMsg(nullptr, mSource.Handle(), &mhCopy, 1), DUZ_RESULT_NOT_ENOUGH_MEMORY);
    EXPECT_EQ(mhCopy, nullptr);
}

} // namespace
