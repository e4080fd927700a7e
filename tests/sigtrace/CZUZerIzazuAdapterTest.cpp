// The adapter's worker against a simulated board.
#include "CZUZerIzazuAdapter.h"

#include "../board/BoardProcess.h"
#include "../classes/common/LogCapture.h"
#include "CZUZerIzazuCfgCmdLine.h"
#include "classes/cli/CKPCAFCli.h"
#include "classes/comm/CKPCAFComm.h"
#include "hostlib/DuzApi.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <string>
#include <thread>
#include <utility>
#include <vector>

namespace {

using Texts = std::vector<std::string>;

class CZUZerIzazuAdapterTest : public testing::Test {
  protected:
    void SetUp() override
    {
        CKPCAFCommParams params;
        params.mstrApplicationName = "adapter test";
        params.mun16GwPort = mBoard.udpPort();
        params.mstrRemoteAddr = "(127.0.0.2/127.0.0.3:0)";
        ASSERT_EQ(CKPCAFComm::Init(params), DUZ_RESULT_OK);
        ASSERT_EQ(CKPCAFCli::Init({.mfSignals = 0, .mfHeadless = 1}, nullptr), DUZ_RESULT_OK);
        mhLib = CKPCAFComm::GetHostLibInstance();
        _DUZ_FILTER_PARAMS criterion{};
        criterion.un32Version = 1;
        criterion.un32FilterMask = DUZ_FILTER_MSG_GROUP;
        criterion.MsgGroup = ZUZERIZAZU_NOTIF_ADAPTER_READY >> 16;
        ASSERT_EQ(DUZCreateMsgFilter(mhLib, 1, &criterion, &mhFilter), DUZ_RESULT_API_OK);

        ASSERT_EQ(CKPCAFComm::Start(), DUZ_RESULT_OK);
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(60);
        for (std::uint32_t un32Count = 0; un32Count == 0;) {
            ASSERT_LT(std::chrono::steady_clock::now(), end) << "the board wasn't found";
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
            DUZGetAdaptersList(mhLib, 1, &un32Count, &mhAdapter);
        }
    }
    void TearDown() override
    {
        mAdapter.Clear();
        if (mhFilter)
            DUZDestroyMsgFilter(mhLib, &mhFilter);
        CKPCAFComm::ReleaseHostLibInstance();
        EXPECT_EQ(CKPCAFCli::Uninit(), DUZ_RESULT_OK);
        EXPECT_EQ(CKPCAFComm::Uninit(), DUZ_RESULT_OK) << "the adapter has kept the library";
        EXPECT_EQ(mBoard.counter("faults"), 0u);
    }

    void Command(const std::string& command)
    {
        ASSERT_EQ(mBoard.command(command).substr(0, 2), "ok") << command;
    }
    void ReplaceStacks(const Texts& stacks)
    {
        while (mBoard.command("stack remove 0").substr(0, 2) == "ok")
            ;
        for (const std::string& stack : stacks)
            Command("stack add " + stack);
    }

    // The payload of the next notification to the main loop; fails the test when another one comes.
    template <typename NOTIF> NOTIF Next(std::uint32_t un32MsgId)
    {
        NOTIF notif{};
        DUZ_MSG_HANDLE hMsg = nullptr;
        EXPECT_EQ(DUZReceiveMsg(mhLib, mhFilter, 60000, &hMsg), DUZ_RESULT_API_OK);
        if (!hMsg)
            return notif;
        EXPECT_EQ(hMsg->MsgId, un32MsgId);
        EXPECT_EQ(hMsg->MsgType, DUZ_MSG_TYPE_NOTIFICATION);
        EXPECT_EQ(hMsg->un32PayloadLength, sizeof(NOTIF));
        if (hMsg->MsgId == un32MsgId)
            std::memcpy(static_cast<void*>(&notif), hMsg->Payload(), sizeof(notif));
        DUZReleaseMsg(mhLib, &hMsg);
        EXPECT_STREQ(notif.AdapterInfo.szAdapterName, "SB100001");
        return notif;
    }
    void WaitReady()
    {
        Next<_ZUZERIZAZU_NOTIF_ADAPTER_READY>(ZUZERIZAZU_NOTIF_ADAPTER_READY);
        EXPECT_EQ(mAdapter.IsAdapterReady(), 1u);
    }

    // What the main loop is asked to trace, as "entity group", sorted.
    Texts Activated(const CZUZerIzazuCfgCmdLine& cmdLine = {})
    {
        EXPECT_EQ(mAdapter.ActivateAllTraces(cmdLine), DUZ_RESULT_OK);
        std::uint32_t un32Count = 0;
        DUZWaitMsg(mhLib, mhFilter, 0, &un32Count);
        Texts texts;
        while (un32Count-- != 0) {
            const auto notif =
                Next<_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING>(ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING);
            texts.push_back(std::string(notif.szEntityName) + " " + notif.szGroupName +
                            (notif.fCapFile ? "" : " text") + (notif.fExtended ? " extended" : ""));
            EXPECT_EQ(notif.un32Port, 0u);
        }
        std::sort(texts.begin(), texts.end());
        return texts;
    }
    // "type trunk timeslots bits group|port|address" of a stack.
    std::string Stack(const char* pszName)
    {
        CZUZerIzazuEntityParams stack;
        if (!mAdapter.GetEntityInformation(pszName, &stack))
            return "none";
        EXPECT_EQ(stack.mstrEntityName, pszName);
        EXPECT_EQ(stack.mstrAdapterName, "SB100001");
        CKPCAFString strText;
        strText.Format("%u %u %08X %02X %s|%s|%s", stack.mun32Type, stack.mun32Trunk, stack.mun32TimeslotMask,
                       stack.mun8TimeslotBitMask, stack.mstrGroupName.c_str(), stack.mstrEthPort.c_str(),
                       stack.mstrIpMask.c_str());
        return strText.c_str();
    }

    LogCapture mLog;
    board::BoardProcess mBoard;
    DUZ_LIB_HANDLE mhLib = nullptr;
    DUZ_FILTER_HANDLE mhFilter = nullptr;
    DUZ_ADAPTER_HANDLE mhAdapter = 0;
    CZUZerIzazuAdapter mAdapter;
};

} // namespace

TEST_F(CZUZerIzazuAdapterTest, FindsStacksOfEveryKind)
{
    ReplaceStacks({"ss7 LINK_WITH_A_LONG_NAME trunk=1 timeslots=0x80010002 bits=0x7E",
                   "ss7 - trunk=2 family=2", "ss7 - trunk=3 bits=0x7F family=2",
                   "isdn PRI trunk=4 backup=5 bits=0x7F", "isdn - trunk=6 variant=8 user=0",
                   "isdn WRONG trunk=6 variant=9", "casr2 CAS trunk=63", "tucl T", "tucl U",
                   "lapd L trunk=4095 timeslots=0x80000000"});
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    WaitReady();

    const std::pair<const char*, const char*> STACKS[] = {
        {"LINK_WITH_A_LONG_NAME", "2 1 80010002 7E ss7_trk_01_80010002_7e||"},
        {"[Undefined]", "2 2 00010000 FF ss7_trk_02_00010000_ff||"},
        {"ss7_trk_03_00010000_7f", "2 3 00010000 7F ss7_trk_03_00010000_7f||"},
        {"PRI", "3 4 00010000 7F isdn_trk_04_00010000_7f|PRI:NET5:USER       |127.0.0.2"},
        {"PRI_BAK", "3 5 00010000 7F isdn_dbak_05_00010000_7f|PRI_BAK:NET5:USER   |127.0.0.2"},
        {"AAAAAAAAAAAA", "3 6 01000000 FF isdn_trk_06_01000000_ff|AAAAAAAAAAAA:JAPAN INS:NET  |127.0.0.2"},
        {"WRONG", "none"},
        {"CAS", "5 63 00000000 00 casr2_trk_63||"},
        {"SB100001_T", "4 0 00000000 FF ip_any_0|any|255.255.255.255"},
        {"SB100001_U", "4 0 00000000 FF ip_any_0|any|255.255.255.255"},
        {"L", "7 4095 80000000 FF lapd_trk_4095_80000000_ff||"},
    };
    for (const auto& [pszName, pszStack] : STACKS)
        EXPECT_EQ(Stack(pszName), pszStack);
    EXPECT_TRUE(mLog.Contains("Unknown isdn variant"));
    CKPCAFString strModule;
    strModule.Format("tucl:U:trunk=0:timeslots=0x00010000:bits=0xFF:id=0x%08X", mAdapter.GetTuclModule());
    EXPECT_NE(mBoard.command("stacks").find(strModule), std::string::npos) << "the last one is the module";
}

TEST_F(CZUZerIzazuAdapterTest, AsksTheMainLoopForWhatTheCommandLineNames)
{
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    WaitReady();

    CZUZerIzazuCfgCmdLine cmdLine;
    EXPECT_EQ(Activated(cmdLine),
              (Texts{"CASR2_TRUNK SB100001_casr2_trk_06 text", "ISDN_PRI ISDN", "ISDN_PRI_BAK ISDN",
                     "LAPD_LINK LAPD", "SB100001_TUCL IP", "SS7_LINK_1 SS7", "SS7_LINK_2_RESERVE SS7"}));

    cmdLine.mfSs7 = cmdLine.mfIp = 0;
    cmdLine.mfOldIsdn = cmdLine.mfCasr2Extended = 1;
    EXPECT_EQ(Activated(cmdLine), (Texts{"CASR2_TRUNK SB100001_casr2_trk_06 text extended",
                                         "ISDN_PRI SB100001_isdn_trk_03_00010000_ff extended",
                                         "ISDN_PRI_BAK SB100001_isdn_dbak_04_00010000_ff extended",
                                         "LAPD_LINK SB100001_lapd_trk_05_00010000_ff extended"}));

    cmdLine = {};
    cmdLine.mfIsdn = cmdLine.mfCasr2 = cmdLine.mfRegroup = cmdLine.mfPcap = 0;
    EXPECT_EQ(Activated(cmdLine), (Texts{"SB100001_TUCL SB100001_ip_any_0 text",
                                         "SS7_LINK_1 SB100001_ss7_trk_01_00010000_ff text",
                                         "SS7_LINK_2_RESERVE SB100001_ss7_trk_02_00010000_ff text"}));

    cmdLine.mfSs7 = cmdLine.mfIp = 0;
    EXPECT_EQ(Activated(cmdLine), Texts());

    const std::string longName(200, 'n');
    mAdapter.SendAdapterNotifActivateMonitoring(longName.c_str(), longName.c_str(), 5060, 1, 0);
    const auto notif = Next<_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING>(ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING);
    EXPECT_EQ(notif.szEntityName, longName.substr(0, 127));
    EXPECT_EQ(notif.szGroupName, longName.substr(0, 127));
    EXPECT_EQ(notif.un32Port, 5060u);
}

TEST_F(CZUZerIzazuAdapterTest, GoesOnWithoutAnAnswerAndTakesItLate)
{
    Command("answer off 0x04080003"); // ISDN parameters
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    WaitReady();
    EXPECT_NE(Stack("SS7_LINK_1"), "none");
    EXPECT_NE(Stack("LAPD_LINK"), "none");
    EXPECT_EQ(Stack("ISDN_PRI"), "none");

    Command("answer on");
    WaitReady();
    EXPECT_NE(Stack("ISDN_PRI"), "none");
    EXPECT_EQ(Activated().size(), 7u);
}

TEST_F(CZUZerIzazuAdapterTest, FindsEachStackOnceWhenItStartsAgainOnTheWay)
{
    Command("answer off 0x04210014"); // SS7 links
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    ASSERT_EQ(mBoard.waitFor("withheld=1"), "");
    EXPECT_EQ(mAdapter.Synchronize(), DUZ_RESULT_OK);
    EXPECT_EQ(mAdapter.IsAdapterReady(), 0u);
    ReplaceStacks({"ss7 NEW", "ss7 OTHER"});
    Command("answer on");
    WaitReady();
    EXPECT_EQ(Activated(), (Texts{"NEW SS7", "OTHER SS7"}));
}

TEST_F(CZUZerIzazuAdapterTest, SurvivesDamagedAnswers)
{
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    WaitReady();
    const auto Again = [&](const char* pszId, const std::string& damage) {
        SCOPED_TRACE(pszId + damage);
        Command("spoil " + std::string(pszId) + damage);
        EXPECT_EQ(mAdapter.Synchronize(), DUZ_RESULT_OK);
        WaitReady();
        Command("sound " + std::string(pszId));
        return Activated().size();
    };
    const struct {
        const char* pszId;
        std::size_t Size; // that the answer needs
        std::size_t NbLeft;
    } ANSWERS[] = {
        {"0x04090001", 2752, 0}, {"0x04210005", 24, 5},  {"0x04210014", 28, 5}, {"0x04210012", 312, 5},
        {"0x04080004", 24, 5},   {"0x04080003", 124, 5}, {"0x04510004", 24, 6}, {"0x04510003", 40, 6},
        {"0x04390004", 24, 6},   {"0x04390003", 40, 6},  {"0x04540005", 24, 6}, {"0x04540014", 24, 6},
        {"0x04540012", 112, 6},
    };
    for (const auto& answer : ANSWERS) {
        for (const std::size_t size : {std::size_t{0}, std::size_t{13}, std::size_t{16}, std::size_t{20}})
            EXPECT_EQ(Again(answer.pszId, " cut " + std::to_string(size)), answer.NbLeft);
        Again(answer.pszId, " cut " + std::to_string(answer.Size - 1));
        EXPECT_EQ(Again(answer.pszId, " cut " + std::to_string(answer.Size)), 7u);
    }
    // Counts that nothing stands behind.
    EXPECT_EQ(Again("0x04090001", " 2668 ffffffff"), 7u);
    EXPECT_EQ(Again("0x04210005", " 16 ffffffff"), 7u);
    EXPECT_EQ(Again("0x04080003", " 112 ffffffff"), 7u);
    EXPECT_EQ(Again("0x04080003", " 32 ff"), 6u) << "a second D-channel outside of the list";
}

TEST_F(CZUZerIzazuAdapterTest, IsReadyWithMoreStacksThanItCanKeep)
{
    Texts stacks;
    for (std::uint32_t i = 1; i <= ZUZERIZAZU_MAX_ENTITIES_PER_ADAPTER + 1; ++i)
        stacks.push_back("lapd L" + std::to_string(i) + " trunk=" + std::to_string(i));
    ReplaceStacks(stacks);
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    WaitReady();
    EXPECT_EQ(Activated().size(), ZUZERIZAZU_MAX_ENTITIES_PER_ADAPTER);
    EXPECT_EQ(mAdapter.Synchronize(), DUZ_RESULT_OK);
    WaitReady();
    EXPECT_EQ(Activated().size(), ZUZERIZAZU_MAX_ENTITIES_PER_ADAPTER);
}

TEST_F(CZUZerIzazuAdapterTest, IsReadyWhenEverythingIsRefused)
{
    Command("refuse 0x04090001 0x82010001");
    ASSERT_EQ(mAdapter.Init(mhAdapter), DUZ_RESULT_OK);
    WaitReady();
    EXPECT_TRUE(
        mLog.Contains("CZUZerIzazuAdapter::HandleAdapterConfigGetResponse: Adapter config get failed"));
    EXPECT_EQ(Activated(), Texts());
}

TEST_F(CZUZerIzazuAdapterTest, LetsGoOfEverythingAfterAFailedStart)
{
    EXPECT_EQ(mAdapter.Init(0xCA123456), DUZ_RESULT_NOT_FOUND);
    EXPECT_TRUE(mLog.Contains("Host information not found"));
    EXPECT_EQ(mAdapter.Synchronize(), DUZ_RESULT_NOT_INITIALIZED);
    EXPECT_EQ(mAdapter.Clear(), DUZ_RESULT_OK);

    ASSERT_EQ(CKPCAFCli::Uninit(), DUZ_RESULT_OK);
    CZUZerIzazuAdapter other;
    EXPECT_EQ(other.Init(mhAdapter), DUZ_RESULT_NOT_READY);
    EXPECT_TRUE(mLog.Contains("Failed to add CLI page for adapter."));
}
