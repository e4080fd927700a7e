// What leaves for a peer: numbers, repetitions after a change of the networks, and the flow control of
// adapters.
#include "PeerFixture.h"

#include "LibraryMsg.h"
#include "TxPump.h"

namespace {

class TxPumpTest : public PeerFixture {
  protected:
    TxPumpTest()
        : PeerFixture([this](_DUZ_LIB_PARAMS& params) {
              params.un32SendFifoSize = 2000;
              params.pFctErrorHandler = Drop;
              params.pErrorHandlerContext = &aun32Causes;
          })
    {
    }
    static void Drop(void* pCauses, DUZ_LIB_HANDLE, DUZ_ADAPTER_HANDLE, const _DUZ_LIB_ERROR_INFO* pInfo,
                     std::uint32_t* pun32Action)
    {
        static_cast<std::vector<std::uint32_t>*>(pCauses)->push_back(pInfo->un32Cause);
        *pun32Action = DUZ_LIB_ERROR_ACTION_NONE;
    }

    std::uint32_t Send(DUZ_ADAPTER_HANDLE hPeer, std::uint32_t un32Type = DUZ_MSG_TYPE_OPERATION)
    {
        DUZ_MSG_HANDLE hMsg = NewMsg(lib);
        hMsg->hAdapter = hPeer;
        hMsg->MsgType = un32Type;
        const std::uint32_t un32Serial = hMsg->un32SerialNumber;
        EXPECT_EQ(DUZSendMsgEx(lib, &hMsg, nullptr), DUZ_RESULT_API_OK);
        return un32Serial;
    }
    void Acknowledge(DUZ_ADAPTER_HANDLE hPeer, std::uint32_t un32Number)
    {
        WireMsg ack;
        ack.Header().MsgId = std::uint32_t{DUZ_MSG_ID_GW_OP_HOST_ACK};
        ack.Header().un32AckedRxSequence = un32Number;
        gateway.Receive(hPeer, true, {ack});
    }
    static std::vector<std::uint32_t> NumbersOf(const std::vector<WireMsg>& messages)
    {
        std::vector<std::uint32_t> numbers;
        for (const WireMsg& msg : messages)
            numbers.push_back(msg.Header().un32TxSequence);
        return numbers;
    }

    std::vector<std::uint32_t> aun32Causes;
};

TEST_F(TxPumpTest, RepeatsWhatIsNotConfirmedAfterEveryChange)
{
    {
        const DuzMainGuard guard(lib);
        lib->Peers.un32NumbersStartAfter = 0xFFFFFFF0;
    }
    HostUp();
    const std::uint32_t un32Last = gateway.TakeSent(HOST).back().Header().un32TxSequence;
    Acknowledge(HOST, un32Last);
    std::vector<std::uint32_t> expected;
    for (std::uint32_t i = 0, un32Number = un32Last; i < 20; ++i) {
        un32Number = DuzNextSequence(un32Number);
        expected.push_back(un32Number);
        Send(HOST);
    }
    const std::vector<WireMsg> sent = gateway.TakeSent(HOST);
    EXPECT_EQ(NumbersOf(sent), expected);
    EXPECT_EQ(expected.back(), 20 - (0xFFFFFFFF - un32Last));
    EXPECT_EQ(sent[0].Header().un64SenderHostId, lib->Network.un64HostId);
    EXPECT_NE(sent[0].Header().un16ConnectionCount, 0);

    Acknowledge(HOST, expected[4]);
    Acknowledge(HOST, expected[19] + 1); // was never sent
    expected.erase(expected.begin(), expected.begin() + 5);
    const _DUZ_GW_HOST_RECORD record = HostRecord("host", "app", 0x0A00000800000009);
    gateway.Report(HOST, record, true, true);
    EXPECT_EQ(NumbersOf(gateway.TakeSent(HOST)), expected);

    // The second loss comes while the messages are being repeated.
    gateway.Change(HOST, [](FakeGateway::Peer& peer) { peer.un32Room = 3; });
    gateway.Report(HOST, record, false, true, DUZ_GW_CAUSE_POLL_TIMEOUT);
    EXPECT_EQ(gateway.Get(HOST).un32NbDisconnects, 0u);
    gateway.Change(HOST, [](FakeGateway::Peer& peer) {
        peer.un32Room = 255;
        peer.Sent.clear();
    });
    gateway.Report(HOST, record, true, true);
    EXPECT_EQ(NumbersOf(gateway.TakeSent(HOST)), expected);
    Acknowledge(HOST, expected.back());
    EXPECT_EQ(NbAllocated(lib), 0u);
}

TEST_F(TxPumpTest, StartsAnewOnlyWhenAMessageMayBeLost)
{
    const _DUZ_GW_HOST_RECORD record = HostRecord("host", "app", 0x0A00000800000009);
    gateway.Report(HOST, record, true, true);
    const std::uint32_t un32Last = gateway.TakeSent(HOST).back().Header().un32TxSequence;
    Acknowledge(HOST, un32Last);
    for (std::uint32_t i = 0; i <= DUZ_RETRANSMIT_RING_SIZE; ++i)
        Send(HOST);
    EXPECT_TRUE(lib.Errors.Wait("ERROR: TxPending fifo full"));

    // The message that had no room has arrived, so nothing is lost with one network.
    Acknowledge(HOST, un32Last + 1);
    gateway.Report(HOST, record, false, true, DUZ_GW_CAUSE_POLL_TIMEOUT);
    EXPECT_EQ(gateway.Get(HOST).un32NbDisconnects, 0u);
    gateway.Report(HOST, record, true, true);

    while (gateway.TakeSent(HOST).size() > 0)
        gateway.TellRoom(HOST);
    Send(HOST);
    gateway.Report(HOST, record, false, true, DUZ_GW_CAUSE_POLL_TIMEOUT);
    EXPECT_EQ(gateway.Get(HOST).un32NbDisconnects, 1u);
    const DuzMainGuard guard(lib);
    EXPECT_EQ(DuzHostAdapterOrHostByHandle(lib, HOST), nullptr); // not until it has connected again
}

TEST_F(TxPumpTest, WaitsForTheGateway)
{
    HostUp();
    gateway.TakeSent(HOST);
    gateway.Change(HOST, [](FakeGateway::Peer& peer) { peer.un32Room = 0; });
    for (int i = 0; i < 5; ++i)
        Send(HOST);
    EXPECT_EQ(DUZWaitSentMsg(lib, 0), DUZ_RESULT_API_TIMEOUT);
    EXPECT_TRUE(gateway.TakeSent(HOST).empty());
    gateway.Change(HOST, [](FakeGateway::Peer& peer) { peer.un32Room = 255; });
    gateway.TellRoom(HOST);
    EXPECT_EQ(DUZWaitSentMsg(lib, 0), DUZ_RESULT_API_OK);
    EXPECT_EQ(gateway.TakeSent(HOST).size(), 5u);
}

TEST_F(TxPumpTest, RequestsWaitUntilTheAdapterHasAnsweredHalf)
{
    AdapterUp();
    gateway.TakeSent(ADAPTER);
    std::vector<std::uint32_t> serials;
    for (int i = 0; i < 800; ++i)
        serials.push_back(Send(ADAPTER));
    EXPECT_EQ(TakeSent(ADAPTER, TEST_MSG_ID).size(), 769u);

    std::uint32_t un32Number = 0;
    const auto Answer = [&](std::uint32_t un32Serial) {
        WireMsg response = Marked(++un32Number, 0);
        response.Header().MsgType = std::uint32_t{DUZ_MSG_TYPE_RESPONSE};
        response.Header().un32SerialNumber = un32Serial;
        gateway.Receive(ADAPTER, true, {response});
    };
    for (int i = 0; i < 384; ++i)
        Answer(serials[static_cast<std::size_t>(i)]);
    EXPECT_TRUE(TakeSent(ADAPTER, TEST_MSG_ID).empty());
    Answer(serials[384]);
    EXPECT_EQ(TakeSent(ADAPTER, TEST_MSG_ID).size(), 31u);
    Answer(serials[384]);
    EXPECT_TRUE(lib.Errors.Wait("BUG: Received response with unexpected serial number"));

    // Only requests have an answer to wait for.
    for (int i = 0; i < 1000; ++i)
        Send(ADAPTER, DUZ_MSG_TYPE_NOTIFICATION);
    EXPECT_EQ(TakeSent(ADAPTER, TEST_MSG_ID).size(), 1000u);
}

TEST_F(TxPumpTest, GivesUpRequestsThatAreNeverAnswered)
{
    AdapterUp();
    for (int i = 0; i < 770; ++i)
        Send(ADAPTER);
    {
        const DuzMainGuard guard(lib);
        _DUZ_PEER_CONTEXT* const pPeer = DuzHostAdapterOrHostByHandle(lib, ADAPTER);
        EXPECT_TRUE(pPeer->fFlowControlled);
        lib->Clock.un64NowMs += 59000;
        DuzCheckRspAwaitedTimeout(lib, pPeer);
        EXPECT_TRUE(pPeer->fFlowControlled);
        lib->Clock.un64NowMs +=
            1400; // the clock may have been read a little later than the messages were sent
        DuzCheckRspAwaitedTimeout(lib, pPeer);
        EXPECT_FALSE(pPeer->fFlowControlled);
    }
    EXPECT_TRUE(
        lib.Errors.Wait("ERROR: Timeout waiting for adapter response: AB123456, MsgId 0x7010001, size 104"));
}

TEST_F(TxPumpTest, AnAdaptersHostsShareItsLimits)
{
    AdapterUp();
    WireMsg list;
    list.Resize(112).Number(1).Word(96, 1).Word(100, 9).Word(104, 3).Word(108, 0x01000000);
    list.Header().MsgId = std::uint32_t{DUZ_MSG_ID_GW_OP_HOST_CONNECTED_LIST};
    gateway.Receive(ADAPTER, true, {list});
    gateway.TakeSent(ADAPTER);
    for (int i = 0; i < 200; ++i)
        Send(ADAPTER);
    EXPECT_EQ(TakeSent(ADAPTER, TEST_MSG_ID).size(), 768u / (3 * 2) + 1);
}

} // namespace
