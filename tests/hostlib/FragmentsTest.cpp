#include "PeerFixture.h"

#include <numeric>

namespace {

class FragmentsTest : public PeerFixture {
  protected:
    FragmentsTest() { AdapterUp(); }

    // The payload: 8 bytes of the library, then the body, which is filled with one value.
    WireMsg Piece(std::uint32_t un32Serial, std::uint16_t un16Fragment, std::uint32_t un32Body,
                  std::uint8_t un8Fill)
    {
        WireMsg msg;
        msg.Resize(96 + un32Body).Number(++mun32Number);
        msg.Header().MsgId = TEST_MSG_ID;
        msg.Header().un32SerialNumber = un32Serial;
        msg.Header().un16Fragment = un16Fragment;
        std::fill(msg.Image().begin() + 88, msg.Image().end(), un8Fill);
        return msg;
    }
    // The whole payload, or nothing.
    std::vector<std::uint8_t> Take()
    {
        DUZ_MSG_HANDLE hMsg = nullptr;
        if (DUZReceiveMsg(lib, hFilter, 0, &hMsg) != DUZ_RESULT_API_OK)
            return {};
        EXPECT_EQ(hMsg->un16Fragment, 0);
        EXPECT_EQ(hMsg->un32Length, 88 + hMsg->un32PayloadLength);
        std::vector payload(hMsg->Payload(), hMsg->Payload() + hMsg->un32PayloadLength);
        DUZReleaseMsgEx(lib, &hMsg);
        return payload;
    }

    DUZ_FILTER_HANDLE hFilter = FilterFor();
    std::uint32_t mun32Number = 0;
};

TEST_F(FragmentsTest, ArePutTogetherInOrder)
{
    gateway.Receive(ADAPTER, true, {Piece(1, 1, 100, 1), Piece(2, 1, 8, 9), Piece(1, 2, 100, 2)});
    EXPECT_TRUE(Take().empty());
    gateway.Receive(ADAPTER, true,
                    {Piece(1, 0x8003, 50, 3), Piece(2, 0xFFFF, 8, 8), Piece(3, 0x8000, 16, 7)});

    std::vector<std::uint8_t> expected(8, 3);
    expected.insert(expected.end(), 100, 1);
    expected.insert(expected.end(), 100, 2);
    expected.insert(expected.end(), 50, 3);
    expected.resize(274); // counts the first 8 bytes of each piece
    EXPECT_EQ(Take(), expected);
    EXPECT_EQ(Take().size(), 32u);
    EXPECT_EQ(Take(), std::vector<std::uint8_t>(24, 7));
}

TEST_F(FragmentsTest, AMessageWithAMissingPieceIsDroppedWhole)
{
    const std::uint32_t un32NbBefore = NbAllocated(lib);
    WireMsg tooShort = Piece(1, 2, 0, 2);
    tooShort.Header().un32PayloadLength = 7u;
    gateway.Receive(ADAPTER, true, {Piece(1, 1, 100, 1).Number(1), tooShort.Number(2)});
    gateway.Receive(ADAPTER, true, {Piece(1, 3, 100, 3), Piece(1, 0x8004, 100, 4)});
    EXPECT_TRUE(Take().empty());
    EXPECT_TRUE(lib.Errors.Wait("DuzFragReassemble: Fifo Error during reassembly\n"));
    gateway.Receive(ADAPTER, true, {Piece(1, 0x8000, 8, 5)});
    EXPECT_EQ(Take().size(), 16u);
    EXPECT_EQ(NbAllocated(lib), un32NbBefore);

    // Those of a peer that leaves go too, and no peer can fill the memory with them.
    for (int i = 0; i < 40; ++i)
        gateway.Receive(ADAPTER, true, {Piece(7, 1, 0x200000, 1)});
    EXPECT_LT(NbAllocated(lib), un32NbBefore + 40);
    gateway.Receive(ADAPTER, true, {Piece(8, 1, 100, 1)});
    gateway.Report(ADAPTER, AdapterRecord("AB123456"), false, false);
    EXPECT_EQ(NbAllocated(lib), 0u);
}

} // namespace
