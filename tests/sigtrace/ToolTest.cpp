// The whole tool against simulated boards: what an operator must be able to rely on.
#include "GrpFixture.h"
#include "ToolProcess.h"

#include <algorithm>
#include <cstring>
#include <memory>

namespace {

using board::BoardProcess;
using Options = std::vector<std::string>;

constexpr std::uint32_t MTP2 = 139;

class ToolTest : public testing::Test {
  protected:
    void TearDown() override
    {
        mTool.reset();
        EXPECT_EQ(mBoard.counter("faults"), 0u);
    }

    void Start(const Options& options, const std::string& boards = "(127.0.0.2/127.0.0.3:0)")
    {
        mTool = std::make_unique<ToolProcess>(mFolder.Path(), mBoard.udpPort(), options, boards);
    }
    // Ends it as a service manager does. The traces have to be off.
    void End()
    {
        mTool->Signal(SIGTERM);
        EXPECT_EQ(mTool->Wait(), 0) << ReadFile(mFolder / "stderr");
        EXPECT_EQ(mBoard.counter("traces"), 0u);
    }
    static void Command(BoardProcess& board, const std::string& command)
    {
        ASSERT_EQ(board.command(command).substr(0, 2), "ok") << command;
    }
    // Returns when all of it has left the board.
    void Flood(const std::string& flood)
    {
        Command(mBoard, "flood " + flood);
        ASSERT_EQ(mBoard.waitFor("sources=0", 60000), "");
        ASSERT_EQ(mBoard.waitFor("waiting=0", 60000), "");
    }

    std::string Text(const std::string& name) const { return ReadFile(mFolder / name); }
    std::string Log() const
    {
        std::string log;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(mFolder.Path()))
            if (entry.path().filename().string().rfind("zuzerizazu_", 0) == 0)
                log += ReadFile(entry.path());
        return log;
    }
    // The numbers that a flood has put into its frames, over all files of a group.
    static void AppendNumbers(std::vector<std::uint64_t>& io_Numbers, const std::string& capture)
    {
        for (const CapRecord& record : ReadCapture(capture, MTP2))
            io_Numbers.push_back(LoadBe64(record.mData.data() + record.mData.size() - 8));
    }
    std::vector<std::uint64_t> Numbers(const std::string& group, std::size_t first = 0) const
    {
        std::vector<std::uint64_t> numbers;
        for (std::size_t i = first;; ++i) {
            char szName[64];
            std::snprintf(szName, sizeof(szName), "%s_%03zu.cap", group.c_str(), i);
            if (!std::filesystem::exists(mFolder / szName))
                return numbers;
            AppendNumbers(numbers, Text(szName));
        }
    }
    static void ExpectAll(const std::vector<std::uint64_t>& numbers, std::size_t count)
    {
        EXPECT_EQ(numbers.size(), count);
        for (std::size_t i = 0; i < numbers.size(); ++i)
            ASSERT_EQ(numbers[i], i) << "missing, twice or out of order";
    }

    WorkFolder mFolder;
    BoardProcess mBoard;
    std::unique_ptr<ToolProcess> mTool;
};

// The requests byte by byte: 8 bytes for the transport, version 1, then what each kind needs.
TEST_F(ToolTest, AsksForEachKindOfTraceAndEndsIt)
{
    const auto Payload = [&](const char* pszMsgId) {
        const std::string answer = mBoard.command(std::string("take ") + pszMsgId);
        const std::size_t image = answer.find("image=");
        return image == std::string::npos ? "" : answer.substr(image + 6 + 2 * 88);
    };
    Start({"-x"});
    ASSERT_EQ(mBoard.waitFor("traces=7"), "");
    const std::string zero(16, '0');
    EXPECT_EQ(Payload("0x04020003"), zero + "00000001"
                                            "00000001"
                                            "00000005"
                                            "00010000"
                                            "ff00000000000000");
    EXPECT_EQ(Payload("0x04530001"), zero + "00000001"
                                            "00000006"
                                            "00000002"
                                            "000000000000000000000000");
    const std::string ip = Payload("0x04390040");
    EXPECT_EQ(ip.substr(0, 24), zero + "00000001");
    EXPECT_EQ(ip.substr(32), "00000001"
                             "00000000"
                             "616e7900000000000000000000000000"
                             "3235352e3235352e3235352e32353500"
                             "00000000"
                             "00000000"
                             "0000000000000000"
                             "0000000000000004");
    while (!Payload("0x04020003").empty())
        ;
    Command(mBoard, "calls 100 3 1");
    ASSERT_EQ(mBoard.waitFor("sources=0"), "");
    End();
    EXPECT_EQ(Payload("0x04020003").substr(0, 32), zero + "00000001"
                                                          "00000000");
    EXPECT_EQ(Payload("0x04530002"), zero + "00000001"
                                            "00000006"
                                            "0000000000000000");
    EXPECT_EQ(Payload("0x04390040").substr(32, 8), "00000000");

    EXPECT_FALSE(ReadCapture(Text("SS7_000.cap"), MTP2).empty());
    EXPECT_NE(Text("SB100001_casr2_trk_06_000.log").find("[END]"), std::string::npos);
}

TEST_F(ToolTest, ABurstWaitsForASlowReader)
{
    constexpr std::size_t COUNT = 100000;
    Start({"-ss7", "-stdout"});
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    Flood("ss7 " + std::to_string(COUNT)); // while nobody reads
    std::string stream = mTool->ReadOutput(1 << 20);
    mTool->Signal(SIGTERM);
    stream += mTool->ReadOutput();
    EXPECT_EQ(mTool->Wait(), 0);
    std::vector<std::uint64_t> numbers;
    AppendNumbers(numbers, stream);
    ExpectAll(numbers, COUNT);
}

TEST_F(ToolTest, EndsWhateverHappensToItsOutput)
{
    const auto EndsSoon = [&] {
        EXPECT_EQ(mTool->Wait(std::chrono::seconds(20)), 0) << ReadFile(mFolder / "stderr");
        EXPECT_EQ(mBoard.counter("traces"), 0u);
    };
    Command(mBoard, "calls 200");
    Start({"-ss7", "-stdout"});
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    mTool->ReadOutput(100);
    mTool->CloseOutput();
    EndsSoon();
    EXPECT_NE(Text("stderr").find("stdout broken pipe condition detected"), std::string::npos);

    // The pipe is full, and nobody reads.
    for (const bool fSignal : {true, false}) {
        Start(fSignal ? Options{"-ss7", "-stdout"} : Options{"-ss7", "-stdout", "-e", "3000"});
        ASSERT_EQ(mBoard.waitFor("traces=2"), "");
        Command(mBoard, "flood ss7 20000");
        ASSERT_EQ(mBoard.waitFor("sources=1", 60000), "");
        if (fSignal)
            mTool->Signal(SIGTERM);
        EndsSoon();
    }

    Start({"-ss7", "-stdout", "-e", "1000"});
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    EXPECT_FALSE(ReadCapture(mTool->ReadOutput(), MTP2).empty());
    EndsSoon();

    // A daemon is nobody's child.
    Start({"-ss7", "-d", "-e", "1000"});
    EXPECT_EQ(mTool->Wait(), 0);
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    ASSERT_EQ(mBoard.waitFor("traces=0"), "");
    ASSERT_EQ(mBoard.waitFor("hosts=0"), "");
    EXPECT_NE(Log().find("Test duration (1) completed"), std::string::npos);
    EXPECT_FALSE(ReadCapture(Text("SS7_000.cap"), MTP2).empty());
}

TEST_F(ToolTest, TracesAgainABoardThatRestarts)
{
    Start({"-ss7", "-adapter", "another,sb100001"});
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    Flood("ss7 10");
    // Its link moves meanwhile.
    Command(mBoard, "stack set 0 trunk=9");
    Command(mBoard, "restart");
    ASSERT_EQ(mBoard.waitFor("traces=2", 60000), "");
    Flood("ss7 10");
    End();
    const std::vector<std::uint64_t> numbers = Numbers("SS7");
    ASSERT_EQ(numbers.size(), 20u);
    EXPECT_EQ(numbers[19], 9u);
}

TEST_F(ToolTest, TracesEqualLinksOfTwoBoardsAndWhatIsKnownOfAThird)
{
    const std::string port = std::to_string(mBoard.udpPort());
    BoardProcess second({"--udp-port", port, "--serial", "SB2", "--gw0", "127.0.0.4", "--gw1", "127.0.0.5"});
    BoardProcess third({"--udp-port", port, "--serial", "SB3", "--gw0", "127.0.0.6", "--gw1", "127.0.0.7",
                        "--do", "answer off 0x04080004"});
    Start({}, "(127.0.0.2/127.0.0.3:0)(127.0.0.4/127.0.0.5:0)(127.0.0.6/127.0.0.7:0)");
    EXPECT_EQ(mBoard.waitFor("traces=7"), "");
    EXPECT_EQ(second.waitFor("traces=7"), "");
    EXPECT_EQ(third.waitFor("traces=5"), "") << "all but the ISDN lines";
    for (BoardProcess* pBoard : {&mBoard, &second, &third}) {
        Command(*pBoard, "flood ss7 10");
        EXPECT_EQ(pBoard->waitFor("sources=0"), "");
    }
    End();
    EXPECT_EQ(second.counter("traces") + third.counter("traces"), 0u);
    EXPECT_EQ(Numbers("SS7").size(), 30u);
}

TEST_F(ToolTest, KeepsOldFilesAndEveryPacketOfThirtyMebibytes)
{
    constexpr std::size_t COUNT = 160000;
    std::ofstream(mFolder / "SS7_001.cap") << "old";
    Start({"-ss7"});
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    Flood("ss7 " + std::to_string(COUNT));
    End();
    EXPECT_EQ(Text("SS7_001.cap"), "old");
    std::vector<std::uint64_t> numbers;
    AppendNumbers(numbers, Text("SS7_000.cap"));
    EXPECT_TRUE(std::filesystem::exists(mFolder / "SS7_003.cap"));
    std::ranges::copy(Numbers("SS7", 2), std::back_inserter(numbers));
    ExpectAll(numbers, COUNT);
}

TEST_F(ToolTest, LosesNothingWhenANetworkFails)
{
    constexpr std::size_t COUNT = 200000;
    Start({"-ss7"});
    ASSERT_EQ(mBoard.waitFor("gw1=1"), "");
    ASSERT_EQ(mBoard.waitFor("traces=2"), "");
    Command(mBoard, "flood ss7 " + std::to_string(COUNT) + " 20000");
    ASSERT_EQ(mBoard.waitFor("traced>=50000"), "");
    Command(mBoard, "drop gw0");
    ASSERT_EQ(mBoard.waitFor("gw0=0"), "");
    ASSERT_EQ(mBoard.waitFor("gw0=1"), "");
    Command(mBoard, "silence gw1 on"); // found out only by its silence
    ASSERT_EQ(mBoard.waitFor("sources=0", 60000), "");
    ASSERT_EQ(mBoard.waitFor("waiting=0", 60000), "");
    End();
    ExpectAll(Numbers("SS7"), COUNT);
}

TEST_F(ToolTest, SurvivesWhatNoBoardShouldSend)
{
    std::filesystem::create_directory(mFolder / "work");
    mTool = std::make_unique<ToolProcess>(mFolder / "work", mBoard.udpPort(), Options{"-x"});
    ASSERT_EQ(mBoard.waitFor("traces=7"), "");
    for (const char* pszKind : {"ss7", "isdn", "lapd", "sip", "sigtran", "casr2"})
        for (const char* pszHow :
             {"cut", "length 0xFFFFFFFF", "length 0x10000", "texts", "interface ../../x"})
            Command(mBoard, std::string("malformed ") + pszKind + " " + pszHow);
    Flood("ss7 10");
    End();
    EXPECT_NE(Log().find("malformed messages dropped"), std::string::npos);
    // Names and counts in the answers, on the next try. Every entity gets a file of its own.
    Command(mBoard, "stack add ss7 -");
    for (const char* pszSpoilt : {"0x04210005 16 ffffffff", "0x04210014 16 ffffffff", "0x04540014 cut 17",
                                  "0x04080003 112 ffffffff", "0x04020003 cut 13"})
        Command(mBoard, std::string("spoil ") + pszSpoilt);
    mTool = std::make_unique<ToolProcess>(mFolder / "work", mBoard.udpPort(), Options{"-single"});
    ASSERT_EQ(mBoard.waitFor("traces>=3", 60000), "");
    End();
    for (const auto& entry : std::filesystem::directory_iterator(mFolder.Path()))
        EXPECT_EQ(entry.path().filename(), "work") << "a file outside the working directory";
}

TEST_F(ToolTest, SaysWhatItCannotDo)
{
    struct Case {
        Options options;
        const char* pszReason;
    };
    for (const Case& test : {Case{{"-h248"}, "H.248 traces aren't available yet"}, Case{{"-db"}, "(-db)"},
                             Case{{"-c", "missing.xml"}, "There is nothing to trace"},
                             Case{{"-stdout"}, "Only one (1) protocol"}, Case{{"-e", "soon"}, "soon"}}) {
        std::filesystem::remove(mFolder / "stderr");
        Start(test.options);
        const std::string output = mTool->ReadOutput();
        EXPECT_GT(mTool->Wait(), 0);
        EXPECT_NE((Text("stderr") + output).find(test.pszReason), std::string::npos)
            << Text("stderr") << output;
    }
    Start({"-e", "0"});
    EXPECT_EQ(mTool->Wait(), 0);
    EXPECT_EQ(mBoard.command("take 0x04020003"), "ok none");
}

} // namespace
