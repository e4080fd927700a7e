// Each message of a peer is taken once and in order, whichever network brings it.
#include "PeerFixture.h"

#include "LibraryMsg.h"

namespace {

using Marks = std::vector<std::uint32_t>;

class SequenceTest : public PeerFixture {
  protected:
    void Receive(bool fGw0, std::uint32_t un32Number, std::uint32_t un32Mark)
    {
        gateway.Receive(ADAPTER, fGw0, {Marked(un32Number, un32Mark)});
    }
    DUZ_FILTER_HANDLE hFilter = FilterFor();
};

TEST_F(SequenceTest, TakesEachNumberOnceFromEitherNetwork)
{
    gateway.Report(ADAPTER, AdapterRecord("AB123456"), true, true);
    const std::uint32_t un32NbBefore = NbAllocated(lib);
    // The first number is the base, and 0 is left out when they wrap.
    Receive(true, 0xFFFFFFFE, 1);
    Receive(false, 0xFFFFFFFE, 2);
    Receive(false, 0xFFFFFFFF, 3);
    Receive(true, 1, 4);
    Receive(true, 3, 5); // ahead of its turn: it will come again
    Receive(false, 2, 6);
    Receive(true, 0, 7); // has no number
    Receive(true, 3, 8);
    EXPECT_EQ(TakeMarks(hFilter), (Marks{1, 3, 4, 6, 7, 8}));
    EXPECT_EQ(NbAllocated(lib), un32NbBefore);
}

TEST_F(SequenceTest, AMalformedMessageUsesItsNumberUp)
{
    AdapterUp();
    const std::uint32_t un32NbBefore = NbAllocated(lib);
    Receive(true, 1, 1);
    const auto Change = [](std::uint32_t un32Number, const std::function<void(_DUZ_MSG_HEADER&)>& change) {
        return Marked(un32Number, 99).With(change);
    };
    gateway.Receive(ADAPTER, true,
                    {Change(2, [](auto& msg) { msg.un32Length = 105; }),
                     Change(3, [](auto& msg) { msg.un32PayloadLength = 17; }),
                     Change(4, [](auto& msg) { msg.un32PayloadMaxLength = 0xA00001; }),
                     Change(5, [](auto& msg) { msg.un32PayloadStart = 96; }),
                     Change(6, [](auto& msg) { msg.un32PayloadStart = 4; }),
                     Change(7, [](auto& msg) { msg.un32PayloadStart = 0xFFFFFFF0; }),
                     Change(8,
                            [](auto& msg) {
                                msg.un32PayloadLength = 0xFFFFFFF8;
                                msg.un32PayloadMaxLength = 0xFFFFFFF8;
                            }),
                     Marked(9, 2)});
    EXPECT_EQ(TakeMarks(hFilter), (Marks{1, 2}));
    EXPECT_TRUE(lib.Errors.Wait("Received corrupted message (un32Length = 105, > 104)\n"));
    EXPECT_TRUE(lib.Errors.Wait("Message received has unsupported payload start! (96 > 88)\n"));
    EXPECT_TRUE(
        lib.Errors.Wait("DuzFilterApply: Invalid message (sent by adapter running more recent build?), "
                        "dropping.\n",
                        7));
    // Not even a header.
    gateway.Receive(ADAPTER, true, {WireMsg(std::vector<std::uint8_t>(10))});
    EXPECT_EQ(NbAllocated(lib), un32NbBefore);
}

TEST_F(SequenceTest, WidensTheHeaderOfAnOlderPeer)
{
    AdapterUp();
    Receive(true, 1, 1);
    // Without the last 8 bytes of the header.
    std::vector<std::uint8_t> image = Marked(2, 2).Image();
    image.erase(image.begin() + 80, image.begin() + 88);
    WireMsg shorter(image);
    shorter.Header().un32PayloadStart = 80u;
    shorter.Header().un32Length = 96u;
    gateway.Receive(ADAPTER, true, {shorter});
    DUZ_MSG_HANDLE hMsg = nullptr;
    ASSERT_EQ(DUZReceiveMsg(lib, hFilter, 0, &hMsg), DUZ_RESULT_API_OK);
    DUZReleaseMsgEx(lib, &hMsg);
    ASSERT_EQ(DUZReceiveMsg(lib, hFilter, 0, &hMsg), DUZ_RESULT_API_OK);
    EXPECT_EQ(hMsg->un32PayloadStart, 88u);
    EXPECT_EQ(hMsg->un32Length, 104u);
    EXPECT_EQ(LoadBe32(hMsg->Payload() + 8), 2u);
    DUZReleaseMsgEx(lib, &hMsg);
}

TEST_F(SequenceTest, APeerThatCountsAnewIsDisconnectedOnce)
{
    AdapterUp();
    Receive(true, 5, 1);
    gateway.Receive(ADAPTER, true, {Marked(1, 2).Number(1, 8), Marked(2, 3).Number(2, 8)});
    EXPECT_EQ(gateway.Get(ADAPTER).un32NbDisconnects, 1u);
    EXPECT_TRUE(lib.Errors.Wait(
        "WARNING: Adapter un16ConnectionCount changed 7 -> 8. Reseting sequence numbering.\n"));
    EXPECT_EQ(TakeMarks(hFilter), Marks{1});

    gateway.Report(ADAPTER, AdapterRecord("AB123456"), false, false, DUZ_GW_CAUSE_DISABLED);
    AdapterUp();
    gateway.Receive(ADAPTER, true, {Marked(1, 4).Number(1, 8)});
    EXPECT_EQ(TakeMarks(hFilter), Marks{4});
}

// Old peers send nothing again, so what comes too early has to be kept.
TEST_F(SequenceTest, PutsSkewedNetworksOfOldPeersInOrder)
{
    const _DUZ_GW_ADAPTER_RECORD record = AdapterRecord("AB123456", 799);
    gateway.Report(ADAPTER, record, true, true);
    Receive(false, 1, 1);
    Receive(false, 4, 4);
    Receive(false, 5, 5);
    Receive(true, 2, 2);
    Receive(true, 2, 2);
    EXPECT_EQ(TakeMarks(hFilter), (Marks{1, 2}));
    Receive(true, 3, 3);
    EXPECT_EQ(TakeMarks(hFilter), (Marks{3, 4, 5}));

    // The network that would have brought 6 is lost.
    Receive(false, 7, 7);
    Receive(false, 8, 8);
    EXPECT_EQ(TakeMarks(hFilter), Marks{});
    gateway.Report(ADAPTER, record, false, true, DUZ_GW_CAUSE_POLL_TIMEOUT);
    EXPECT_EQ(TakeMarks(hFilter), (Marks{7, 8}));
    Receive(false, 10, 10);
    EXPECT_EQ(TakeMarks(hFilter), Marks{10});
}

TEST_F(SequenceTest, AcknowledgesTheSixteenthMessageAtOnce)
{
    AdapterUp();
    std::vector<WireMsg> messages;
    for (std::uint32_t i = 1; i <= 15; ++i)
        messages.push_back(Marked(i, i));
    gateway.Receive(ADAPTER, true, messages);
    EXPECT_TRUE(TakeSent(ADAPTER, DUZ_MSG_ID_GW_OP_HOST_ACK).empty());
    gateway.Receive(ADAPTER, true, {Marked(16, 16)});
    const std::vector<WireMsg> acks = TakeSent(ADAPTER, DUZ_MSG_ID_GW_OP_HOST_ACK);
    ASSERT_EQ(acks.size(), 1u);
    const _DUZ_MSG_HEADER& ack = acks[0].Header();
    EXPECT_EQ(ack.un32Length, 96u);
    EXPECT_EQ(ack.un32AckedRxSequence, 16u);
    EXPECT_EQ(ack.un32TxSequence, 0u);
    EXPECT_EQ(ack.un16ConnectionCount, 0u);

    // A lost network may have swallowed it.
    gateway.Report(ADAPTER, AdapterRecord("AB123456"), true, true);
    gateway.Report(ADAPTER, AdapterRecord("AB123456"), false, true, DUZ_GW_CAUSE_POLL_TIMEOUT);
    EXPECT_TRUE(Await([&] { return !TakeSent(ADAPTER, DUZ_MSG_ID_GW_OP_HOST_ACK).empty(); }));
}

} // namespace
