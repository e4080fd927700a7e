// Where a group's records go: the names and numbers of its files, a full disk, the standard output.
#include "GrpFixture.h"

#include "../classes/common/LogCapture.h"

#include <sys/resource.h>
#include <sys/wait.h>

#include <csignal>
#include <functional>

namespace {

using Names = std::vector<std::string>;

class GrpFiles : public GrpFixture {
  protected:
    // What a process that runs this prints on its standard output.
    static std::string OutputOf(const std::function<void()>& Run)
    {
        int anPipe[2];
        EXPECT_EQ(pipe(anPipe), 0);
        std::fflush(stdout);
        const pid_t child = fork();
        if (child == 0) {
            dup2(anPipe[1], STDOUT_FILENO);
            close(anPipe[0]);
            close(anPipe[1]);
            Run();
            _exit(testing::Test::HasFailure());
        }
        close(anPipe[1]);
        std::string output;
        char aBytes[4096];
        for (ssize_t size; (size = read(anPipe[0], aBytes, sizeof(aBytes))) > 0;)
            output.append(aBytes, static_cast<std::size_t>(size));
        close(anPipe[0]);
        int nStatus = -1;
        waitpid(child, &nStatus, 0);
        EXPECT_EQ(nStatus, 0);
        return output;
    }
};

TEST_F(GrpFiles, TakeTheNextFreeNumberEachTime)
{
    for (const char* pszTaken : {"G_000.cap", "G_002.cap", "G_003.log"})
        std::ofstream(pszTaken) << "old";
    {
        CZUZerIzazuGrp group;
        SetUpGroup(group, ZUZERIZAZU_ENTITY_TYPE_SS7, true);
        EXPECT_EQ(group.ForceLogRotation(), DUZ_RESULT_OK);
        WriteSs7(group, "1");
        EXPECT_TRUE(group.mstrFileName == "G_001.cap");
        EXPECT_NE(group.mun32StartTime, 0u);
        LogCapture log;
        EXPECT_EQ(group.ForceLogRotation(), DUZ_RESULT_OK);
        EXPECT_EQ(log.Text(), "Close log file G_001.cap for group=G ");
        EXPECT_TRUE(group.mstrFileName == "");
        WriteSs7(group, "2");
        EXPECT_TRUE(group.mstrFileName == "G_003.cap");
    }
    EXPECT_EQ(Files(), (Names{"G_000.cap", "G_001.cap", "G_002.cap", "G_003.cap", "G_003.log"}));
    EXPECT_EQ(Content("G_002.cap"), "old");
    EXPECT_EQ(ReadCapture(Content("G_001.cap"), 139).size(), 1u);
    EXPECT_EQ(ReadCapture(Content("G_003.cap"), 139).size(), 1u);
}

TEST_F(GrpFiles, EndAfterTenMebibytes)
{
    constexpr std::size_t LIMIT = 10'485'760;
    constexpr std::size_t RECORD = 16 + 4 + 300;
    constexpr std::size_t FULL = (LIMIT - 24) / RECORD; // up to the limit or below
    constexpr std::size_t LAST = (LIMIT - 24) % RECORD; // exactly to the limit
    static_assert(LAST >= 20);
    {
        CZUZerIzazuGrp group;
        SetUpGroup(group, ZUZERIZAZU_ENTITY_TYPE_SS7, true);
        for (std::size_t i = 0; i < FULL; ++i)
            WriteSs7(group, std::string(300, 'x'));
        WriteSs7(group, std::string(LAST - 20, 'x'));
        WriteSs7(group, "still in the first");
        WriteSs7(group, "second");
    }
    EXPECT_EQ(ReadCapture(Content("G_000.cap"), 139).size(), FULL + 2);
    EXPECT_EQ(ReadCapture(Content("G_001.cap"), 139).size(), 1u);
    EXPECT_EQ(Files().size(), 2u);
}

TEST_F(GrpFiles, StayInTheWorkingDirectoryUnlessTheOperatorSaysOtherwise)
{
    std::filesystem::create_directory("sub");
    const auto Write = [](const char* pszName, bool fTrusted) {
        CZUZerIzazuGrp group;
        SetUpGroup(group, ZUZERIZAZU_ENTITY_TYPE_SS7, true);
        group.mstrGroupName = pszName;
        group.mfTrustedName = fTrusted;
        WriteSs7(group, "x");
        EXPECT_TRUE(std::filesystem::exists(group.mstrFileName.c_str())) << pszName;
        return std::string(group.mstrFileName);
    };
    EXPECT_EQ(Write("../x", false), "_._x_000.cap");
    EXPECT_EQ(Write("/etc/x\n\x7F", false), "_etc_x___000.cap");
    EXPECT_EQ(Write(":STDOUT:", false), "__000.cap");
    EXPECT_EQ(Write(":STDOUT:", true), "__001.cap");
    EXPECT_EQ(Write(":STDOUT:/../x", false), "__.._x_000.cap");
    EXPECT_EQ(Write(std::string(500, 'n').c_str(), false).size(), 248u);
    EXPECT_EQ(Write("sub/x", true), "sub/x_000.cap");
    EXPECT_EQ(Write("../x", true), "../x_000.cap");
}

TEST_F(GrpFiles, AreTriedAgainWhenTheyCantBeOpened)
{
    LogCapture log;
    CZUZerIzazuGrp group;
    SetUpGroup(group, ZUZERIZAZU_ENTITY_TYPE_SS7, true);
    group.mstrGroupName = "later/G";
    group.mfTrustedName = 1;
    EXPECT_EQ(WriteSs7(group, "x"), DUZ_RESULT_OK);
    EXPECT_TRUE(log.Text().starts_with(
        "CZUZerIzazuGrp::CreateNewFile: Failed to open later/G_000.cap file. (82000001) CZUZerIzazuGrp"));
    std::filesystem::create_directory("later");
    std::uint32_t un32Written = 1;
    for (; group.mstrFileName == ""; ++un32Written) {
        WriteSs7(group, "x");
        usleep(1000);
    }
    EXPECT_EQ(log.Text(), "Writing to later/G_000.cap again for group=later/G, " +
                              std::to_string(un32Written - 1) + " packets lost");
    EXPECT_EQ(group.mun32TxPackets, un32Written);
    EXPECT_EQ(group.mun64LostPackets, un32Written - 1);
    EXPECT_EQ(group.CloseFile(), DUZ_RESULT_OK);
    EXPECT_EQ(ReadCapture(Content("later/G_000.cap"), 139).size(), 1u);
}

TEST_F(GrpFiles, AreReadableSoonAfterTheLastPacket)
{
    CZUZerIzazuGrp group;
    SetUpGroup(group, ZUZERIZAZU_ENTITY_TYPE_SS7, true);
    group.FlushIdle();
    EXPECT_TRUE(Files().empty());
    for (std::size_t count : {1, 2}) {
        WriteSs7(group, "x");
        group.FlushIdle();
        EXPECT_EQ(ReadCapture(Content("G_000.cap"), 139).size(), count);
    }
}

// A limit on the size of files stands for a full disk, since it can be taken away again.
TEST_F(GrpFiles, SurviveAFullDisk)
{
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited{};
    getrlimit(RLIMIT_FSIZE, &unlimited);
    rlimit limit = unlimited;
    limit.rlim_cur = 400'000;

    LogCapture log;
    CZUZerIzazuGrp group;
    SetUpGroup(group, ZUZERIZAZU_ENTITY_TYPE_SS7, true);
    const std::string frame(300, 'x');

    setrlimit(RLIMIT_FSIZE, &limit);
    for (int i = 0; i < 5000; ++i)
        WriteSs7(group, frame);
    const std::uint64_t un64Lost = group.mun64LostPackets;
    const std::size_t inFile = ReadCapture(Content("G_000.cap"), 139).size();
    const std::string logWhenFull = log.Text();
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_GT(un64Lost, 0u);
    EXPECT_GT(inFile, 0u);
    EXPECT_EQ(logWhenFull, "Failed to write to G_000.cap for group=G: File too large");

    group.FlushIdle();
    EXPECT_EQ(log.Text(),
              "Writing to G_000.cap again for group=G, " + std::to_string(un64Lost) + " packets lost");
    WriteSs7(group, frame);
    group.FlushIdle();
    EXPECT_EQ(ReadCapture(Content("G_000.cap"), 139).size(), 5001 - un64Lost);

    // Full to the end: what is lost then is counted too.
    limit.rlim_cur = std::filesystem::file_size("G_000.cap") + 1000;
    setrlimit(RLIMIT_FSIZE, &limit);
    for (int i = 0; i < 10; ++i)
        WriteSs7(group, frame);
    const DUZ_RESULT result = group.CloseFile();
    limit.rlim_cur = 10;
    setrlimit(RLIMIT_FSIZE, &limit);
    WriteSs7(group, frame); // not even a header
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_TRUE(DuzFailed(result));
    EXPECT_EQ(Files(), Names{"G_000.cap"});
    EXPECT_EQ(ReadCapture(Content("G_000.cap"), 139).size(), 5012 - group.mun64LostPackets);
}

TEST_F(GrpFiles, GroupsShareTheStandardOutput)
{
    const std::string output = OutputOf([] {
        LogCapture log;
        CZUZerIzazuGrp isdn, lapd, old, text;
        for (CZUZerIzazuGrp* pGroup : {&isdn, &lapd, &old, &text})
            pGroup->mfStdout = 1;
        SetUpGroup(isdn, ZUZERIZAZU_ENTITY_TYPE_ISDN, true);
        for (CZUZerIzazuGrp* pGroup : {&lapd, &old, &text}) {
            pGroup->mun32Type = ZUZERIZAZU_ENTITY_TYPE_LAPD;
            pGroup->mfCapFile = pGroup != &text;
        }
        old.mfOldIsdn = 1;
        EXPECT_EQ(isdn.JoinOutput(), DUZ_RESULT_OK);
        EXPECT_EQ(lapd.JoinOutput(), DUZ_RESULT_OK);
        EXPECT_EQ(old.JoinOutput(), DUZ_RESULT_FAIL);
        EXPECT_TRUE(log.Text().find("can't be written to the standard output") != std::string::npos);
        EXPECT_EQ(text.JoinOutput(), DUZ_RESULT_FAIL);
        CZUZerIzazuEntityParams entity;
        EXPECT_EQ(isdn.AddEntity(entity).mun32LinkNumber, 1u);
        CZUZerIzazuEntityParams& link = lapd.AddEntity(entity);
        EXPECT_EQ(link.mun32LinkNumber, 2u);

        lapd.WriteIsdnPacketData(link, 1, 0, Bytes("first"));
        isdn.WriteIsdnPacketData(*isdn.mEntities.front(), 1, 0, Bytes("second"));
        old.WriteIsdnPacketData(old.AddEntity(entity), 1, 0, Bytes("refused"));
        EXPECT_EQ(old.mun64LostPackets, 1u);
        EXPECT_EQ(isdn.ForceLogRotation(), DUZ_RESULT_OK);
        EXPECT_TRUE(isdn.mstrFileName == ":STDOUT:");
        isdn.CloseFile();
        lapd.WriteIsdnPacketData(link, 1, 0, Bytes("third"));
    });
    const std::vector<CapRecord> records = ReadCapture(output, 1);
    ASSERT_EQ(records.size(), 3u);
    EXPECT_TRUE(records[1].mData.ends_with("nd"));
    EXPECT_TRUE(records[2].mData.ends_with("d"));
    EXPECT_TRUE(Files().empty());
}

} // namespace
