// What the console will ask of a running controller.
#include "CZUZerIzazu.h"

#include "ToolProcess.h"

#include <gtest/gtest.h>

class CZUZerIzazuTest : public testing::Test {
  protected:
    void SetUp() override
    {
        std::filesystem::current_path(mFolder.Path());
        ASSERT_EQ(setenv("DUZ_GW_PORT", std::to_string(mBoard.udpPort()).c_str(), 1), 0);
        ASSERT_EQ(setenv("DUZ_GW_REMOTE_ADDR", "(127.0.0.2/127.0.0.3:0)", 1), 0);
        ASSERT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK);
        char szProgram[] = "tool", szOption[] = "-c", szFile[] = "my.xml";
        char* aArguments[] = {szProgram, szOption, szFile};
        ASSERT_EQ(mCmdLine.ParseCmdLineArgs(3, aArguments), DUZ_RESULT_OK);
    }
    void TearDown() override
    {
        EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);
        std::filesystem::current_path("/");
    }
    // The names in the file and those of the board differ in case.
    static void Configure(const std::string& trunks, const std::string& others = "")
    {
        std::ofstream("my.xml") << "<zuzerizazu><signaling>" << others
                                << "<ss7 adapter='Board_1' grpname='links'>" << trunks
                                << "</ss7></signaling></zuzerizazu>";
    }
    static DUZ_RESULT DetachFirst(CZUZerIzazu& controller)
    {
        const CKPCAFMutexAutoGetGive lock(&controller.mMutex);
        CZUZerIzazuGrp& group = *controller.mGroups.Find("links");
        return controller.DetachEntity(group, *group.mEntities.front());
    }

    WorkFolder mFolder;
    board::BoardProcess mBoard{{"--serial", "board_1"}};
    CZUZerIzazuCfgCmdLine mCmdLine;
};

TEST_F(CZUZerIzazuTest, ReloadsItsConfigurationAndStopsSingleTraces)
{
    Configure("<trunk idx='1' timeslot='16'/>");
    CZUZerIzazu controller(mCmdLine);
    ASSERT_EQ(controller.Init(), DUZ_RESULT_OK);
    EXPECT_EQ(mBoard.command("refuse 0x04020003"), "ok");
    std::thread loop([&] { EXPECT_EQ(controller.MainLoop(), DUZ_RESULT_OK); });
    while (mBoard.command("take 0x04020003") == "ok none")
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    // What was refused is tried again whenever the board has told its stacks.
    EXPECT_EQ(mBoard.command("sound 0x04020003"), "ok");
    EXPECT_EQ(controller.ReloadConfig(), DUZ_RESULT_OK);
    EXPECT_EQ(mBoard.waitFor("traces=1"), "");

    Configure("<trunk idx='1' timeslot='16'/><trunk idx='2' timeslot='16'/>",
              "<sysmgr name='board_1_tucl' grpname='ip'/>");
    EXPECT_EQ(controller.ReloadConfig(), DUZ_RESULT_OK);
    EXPECT_EQ(mBoard.waitFor("traces=3"), "");
    EXPECT_EQ(DetachFirst(controller), DUZ_RESULT_OK);
    EXPECT_EQ(mBoard.waitFor("traces=2"), "");

    // One line has been stopped, the other one is still recorded.
    EXPECT_EQ(mBoard.command("flood ss7 10"), "ok");
    EXPECT_EQ(mBoard.waitFor("sources=0"), "");
    kill(getpid(), SIGTERM);
    loop.join();
    EXPECT_EQ(controller.Clear(), DUZ_RESULT_OK);
    EXPECT_EQ(mBoard.counter("traces"), 0u);
    EXPECT_GT(std::filesystem::file_size("links_000.cap"), 24u + 10 * 60);
}
