// The host library and an adapter board, on the loopback's addresses: nothing leaves the machine.
#include "LocalMessages.h"
#include "OpenLibrary.h"
#include "board/BoardProcess.h"

#include <cstdio>

namespace {

constexpr std::uint32_t EVENTS_GROUP = 0x0201;
constexpr std::uint32_t BOARD_GROUP = 0x0402;

class BoardTest : public testing::Test {
  protected:
    void Start(const std::vector<std::string>& options = {})
    {
        pBoard = std::make_unique<board::BoardProcess>(options);
        std::snprintf(entry.szFirst, sizeof(entry.szFirst), "127.0.0.2");
        std::snprintf(entry.szSecond, sizeof(entry.szSecond), "127.0.0.3");
        entry.un16Port = pBoard->udpPort();
        pLib = std::make_unique<OpenLibrary>([this](_DUZ_LIB_PARAMS& params) {
            params.fDisableAdapterComm = 0;
            params.fDisableAutoDiscovery = 1;
            params.aun16GwPorts[0] = pBoard->udpPort();
            params.un32NbExtraGwAddr = 1;
            params.paExtraGwAddr = &entry;
            params.NetworkRedundancy = {1, 200, 1000, 2100, 1, 1, 0, 0};
        });
        hLib = *pLib;
        hEvents = OpenFilter(hLib, EVENTS_GROUP);
        hMessages = OpenFilter(hLib, BOARD_GROUP);
        ASSERT_TRUE(Await([&] {
            std::uint32_t un32Nb = 0;
            std::uint32_t fGw0Up = 0;
            std::uint32_t fGw1Up = 0;
            return DUZGetAdaptersList(hLib, 1, &un32Nb, &hBoard) == DUZ_RESULT_API_OK && un32Nb == 1 &&
                   DUZGetNetworkRedundancyState(hLib, hBoard, nullptr, &fGw0Up, &fGw1Up) ==
                       DUZ_RESULT_API_OK &&
                   fGw0Up && fGw1Up;
        }));
    }
    void TearDown() override
    {
        pLib = nullptr;
        if (pBoard) {
            EXPECT_EQ(pBoard->counter("faults"), 0u);
        }
    }

    // The counts in the payloads of a burst; stops at the first that is not the next.
    std::uint64_t ReceiveBurst(std::uint64_t un64Count)
    {
        std::uint64_t un64Next = 0;
        DUZ_MSG_HANDLE hMsg = nullptr;
        while (un64Next < un64Count && DUZReceiveMsg(hLib, hMessages, 30000, &hMsg) == DUZ_RESULT_API_OK) {
            const bool fNext = LoadBe64(hMsg->Payload() + 8) == un64Next;
            DUZReleaseMsgEx(hLib, &hMsg);
            if (!fNext)
                break;
            ++un64Next;
        }
        return un64Next;
    }
    void SendRequest(DUZ_FILTER_HANDLE* phResponse = nullptr)
    {
        DUZ_MSG_HANDLE hMsg = NewMsg(hLib, 5, BOARD_GROUP);
        hMsg->hAdapter = hBoard;
        ASSERT_EQ(DUZSendMsgEx(hLib, &hMsg, phResponse), DUZ_RESULT_API_OK);
    }

    _DUZ_EXTRA_GW_ADDR entry{};
    std::unique_ptr<board::BoardProcess> pBoard;
    std::unique_ptr<OpenLibrary> pLib;
    DUZ_LIB_HANDLE hLib = nullptr;
    DUZ_ADAPTER_HANDLE hBoard = 0;
    DUZ_FILTER_HANDLE hEvents = nullptr;
    DUZ_FILTER_HANDLE hMessages = nullptr;
};

TEST_F(BoardTest, AnswersRequests)
{
    Start({"--first-number", "0xFFFFFFF0"});
    for (int i = 0; i < 40; ++i) {
        DUZ_FILTER_HANDLE hResponse = nullptr;
        SendRequest(&hResponse);
        DUZ_MSG_HANDLE hMsg = nullptr;
        ASSERT_EQ(DUZReceiveMsg(hLib, hResponse, 20000, &hMsg), DUZ_RESULT_API_OK);
        EXPECT_EQ(hMsg->hAdapter, hBoard);
        DUZReleaseMsgEx(hLib, &hMsg);
        DUZDestroyMsgFilterEx(hLib, &hResponse);
    }
}

TEST_F(BoardTest, LosesNothingWithANetwork)
{
    Start({"--first-number", "0xFFFFFF00"});
    ASSERT_EQ(pBoard->waitFor("filters=1"), ""); // that of the events concerns nobody but this host
    EXPECT_EQ(pBoard->command("burst 0x04020001 30000 64 20000").substr(0, 2), "ok");
    EXPECT_EQ(ReceiveBurst(3000), 3000u);
    EXPECT_EQ(pBoard->command("silence gw0 on").substr(0, 2), "ok");
    std::uint64_t un64Next = 3000;
    DUZ_MSG_HANDLE hMsg = nullptr;
    while (un64Next < 30000 && DUZReceiveMsg(hLib, hMessages, 30000, &hMsg) == DUZ_RESULT_API_OK) {
        ASSERT_EQ(LoadBe64(hMsg->Payload() + 8), un64Next++);
        DUZReleaseMsgEx(hLib, &hMsg);
    }
    EXPECT_EQ(un64Next, 30000u);
    // All are acknowledged, though this host has nothing else to send.
    EXPECT_EQ(pBoard->waitFor("unacknowledged=0"), "");
}

TEST_F(BoardTest, PutsFragmentsTogether)
{
    Start();
    ASSERT_EQ(pBoard->waitFor("filters=1"), "");
    EXPECT_EQ(pBoard->command("fragment 5000").substr(0, 2), "ok");
    EXPECT_EQ(pBoard->command("burst 0x04020001 50 60000").substr(0, 2), "ok");
    EXPECT_EQ(ReceiveBurst(50), 50u);
}

TEST_F(BoardTest, RequestsStopJustPastTheLimitAndGoOn)
{
    Start();
    const auto un64Before = pBoard->counter("received");
    EXPECT_EQ(pBoard->command("answer off").substr(0, 2), "ok");
    for (int i = 0; i < 1000; ++i)
        SendRequest();
    EXPECT_EQ(pBoard->waitFor("withheld=769"), "");
    EXPECT_EQ(pBoard->command("answer on").substr(0, 2), "ok");
    EXPECT_EQ(pBoard->waitFor("received=" + std::to_string(un64Before + 1000)), "");
}

// The board turns to the other network while the first one is still busy, and sends nothing again.
TEST_F(BoardTest, AnOldBoardsSkewedNetworksAreOneStream)
{
    Start({"--build", "799"});
    EXPECT_EQ(pBoard->command("hold gw0 on").substr(0, 2), "ok");
    EXPECT_EQ(pBoard->command("burst 0x04020001 250 64").substr(0, 2), "ok");
    EXPECT_EQ(pBoard->command("paths both").substr(0, 2), "ok");
    EXPECT_EQ(pBoard->command("burst 0x04020001 250 64").substr(0, 2), "ok");
    EXPECT_EQ(pBoard->waitFor("sent>=250"), "");
    EXPECT_EQ(pBoard->command("hold gw0 off").substr(0, 2), "ok");
    EXPECT_EQ(ReceiveBurst(250), 250u);
    EXPECT_EQ(ReceiveBurst(250), 250u);
}

} // namespace
