#include "classes/common/CKPCAFFile.h"

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

namespace {

class File : public testing::Test {
  protected:
    File()
    {
        char szDirectory[] = "/tmp/fileXXXXXX";
        mPath = std::string(mkdtemp(szDirectory)) + "/file";
    }
    ~File() override { std::filesystem::remove_all(std::filesystem::path(mPath).parent_path()); }

    std::string Content() const
    {
        std::ifstream stream(mPath, std::ios::binary);
        return {std::istreambuf_iterator<char>(stream), {}};
    }
    static DUZ_RESULT Write(CKPCAFFile& file, const std::string& data, std::uint32_t* out_pun32Kept)
    {
        *out_pun32Kept = static_cast<std::uint32_t>(data.size());
        return file.Write(reinterpret_cast<const unsigned char*>(data.data()), out_pun32Kept);
    }

    std::string mPath;
};

TEST_F(File, WritesInOrderAndKnowsItsSize)
{
    CKPCAFFileParams params;
    params.mun32BufferSize = 100;
    CKPCAFFile file(&params);
    std::uint32_t un32Kept = 0;
    EXPECT_EQ(Write(file, "x", &un32Kept), DUZ_RESULT_NOT_INITIALIZED);
    EXPECT_EQ(un32Kept, 0u);
    EXPECT_EQ(file.Open((mPath + "/none").c_str(), "wb"), 0x82000001u);
    EXPECT_FALSE(file.IsOpened());
    EXPECT_FALSE(CKPCAFFile::IsFile(mPath.c_str()));

    ASSERT_EQ(file.Open(mPath.c_str(), "w"), DUZ_RESULT_OK);
    std::string expected;
    for (const std::size_t size : {30, 99, 1, 100, 250, 3, 0, 101}) { // also larger than the buffer
        const std::string data(size, static_cast<char>('a' + size % 26));
        EXPECT_EQ(Write(file, data, &un32Kept), DUZ_RESULT_OK);
        EXPECT_EQ(un32Kept, size);
        expected += data;
        EXPECT_EQ(file.GetSize(), expected.size());
    }
    EXPECT_EQ(file.Write("end"), DUZ_RESULT_OK);
    EXPECT_EQ(file.Flush(), DUZ_RESULT_OK);
    EXPECT_EQ(Content(), expected + "end");

    // Opening closes what was open, and a file that is only read has the size that the file system tells.
    EXPECT_EQ(file.Write("!"), DUZ_RESULT_OK);
    ASSERT_EQ(file.Open(mPath.c_str(), "r"), DUZ_RESULT_OK);
    EXPECT_EQ(file.GetSize(), expected.size() + 4);
    EXPECT_TRUE(file.GetCurrentPath() == mPath.c_str());
    EXPECT_EQ(file.Close(), DUZ_RESULT_OK);
    EXPECT_EQ(file.GetSize(), 0u);
    EXPECT_TRUE(CKPCAFFile::IsFile(mPath.c_str()));
    EXPECT_FALSE(CKPCAFFile::IsFile("/tmp"));
}

// A limit on the size of files stands for a full disk, since it can be taken away again.
TEST_F(File, KeepsWholeRecordsAndGoesOnWhenThereIsRoomAgain)
{
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited{};
    getrlimit(RLIMIT_FSIZE, &unlimited);
    rlimit limit = unlimited;

    CKPCAFFileParams params;
    params.mun32BufferSize = 64;
    CKPCAFFile file(&params);
    ASSERT_EQ(file.Open(mPath.c_str(), "wb"), DUZ_RESULT_OK);
    std::string expected;
    std::uint32_t un32Lost = 0, un32Kept = 0;
    const auto WriteRecords = [&](int nFirst, int nLast) {
        DUZ_RESULT result = DUZ_RESULT_OK;
        for (int i = nFirst; i < nLast; ++i) {
            const std::string record = "<" + std::to_string(i) + ">";
            const DUZ_RESULT writeResult = Write(file, record, &un32Kept);
            if (DuzFailed(writeResult)) {
                result = writeResult;
                EXPECT_EQ(errno, EFBIG);
            }
            if (un32Kept == 0)
                ++un32Lost;
            else
                expected += record;
        }
        return result;
    };

    limit.rlim_cur = 100;
    setrlimit(RLIMIT_FSIZE, &limit);
    const DUZ_RESULT fullResult = WriteRecords(0, 200);
    const DUZ_RESULT flushResult = file.Flush();
    setrlimit(RLIMIT_FSIZE, &unlimited);
    EXPECT_EQ(fullResult, DUZ_RESULT_FAIL);
    EXPECT_EQ(flushResult, DUZ_RESULT_FAIL);
    EXPECT_GT(un32Lost, 0u);
    const std::string full = Content();
    EXPECT_GT(full.size(), 0u);
    EXPECT_TRUE(full.ends_with('>') && expected.starts_with(full)) << full;
    std::uint32_t un32InFile = 0, un32InAll = 0;
    for (const char c : full)
        un32InFile += c == '>';
    for (const char c : expected)
        un32InAll += c == '>';
    EXPECT_EQ(file.GetNbGathered(), un32InAll - un32InFile);

    EXPECT_EQ(file.Flush(), DUZ_RESULT_OK);
    EXPECT_EQ(WriteRecords(1000, 1100), DUZ_RESULT_OK);
    EXPECT_EQ(file.GetSize(), expected.size());
    EXPECT_EQ(file.Close(), DUZ_RESULT_OK);
    EXPECT_EQ(Content(), expected);
}

TEST_F(File, ReportsWhatIsLostOnClosing)
{
    CKPCAFFile file;
    ASSERT_EQ(file.Open("/dev/full", "wb"), DUZ_RESULT_OK);
    file.Write("lost");
    EXPECT_EQ(file.Close(), DUZ_RESULT_FAIL);
    EXPECT_EQ(file.Close(), DUZ_RESULT_OK);
}

// What is printed, or opened, after the capture has ended must not reach its reader.
TEST_F(File, LeavesNothingBehindOnStandardOutput)
{
    int anPipe[2];
    ASSERT_EQ(pipe(anPipe), 0);
    std::fflush(stdout);
    const pid_t child = fork();
    if (child == 0) {
        dup2(anPipe[1], STDOUT_FILENO);
        close(anPipe[1]);
        CKPCAFFile file;
        file.Open(":STDOUT:", "wb");
        file.Write("capture");
        file.Close();
        CKPCAFFile other;
        other.Open(mPath.c_str(), "w");
        std::printf("stray\n");
        std::fflush(stdout);
        other.Write("other");
        other.Close();
        _exit(0);
    }
    close(anPipe[1]);
    std::string output;
    char aBytes[64];
    for (ssize_t size; (size = read(anPipe[0], aBytes, sizeof(aBytes))) > 0;)
        output.append(aBytes, static_cast<std::size_t>(size));
    close(anPipe[0]);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(output, "capture");
    EXPECT_EQ(Content(), "other");
}

} // namespace
