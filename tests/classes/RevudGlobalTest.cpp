#include "classes/RevudGlobal.h"

#include "cfg/TempDir.h"
#include "classes/cli/CKPCAFCli.h"
#include "classes/comm/CKPCAFComm.h"
#include "classes/log/CKPCAFLog.h"
#include "common/LogCapture.h"
#include "utillib/DuzDebugAlloc.h"
#include "utillib/DuzPoolOfBuffers.h"

#include <gtest/gtest.h>

#include <malloc.h>

#include <filesystem>
#include <iterator>

namespace {

struct Application {
    Application()
    {
        LogParams.mstrPath = (Dir.Path() + "/log").c_str();
        LogParams.mfConsoleEcho = 0;
        CommParams.mstrApplicationName = "global test";
        Params.mpLogParams = &LogParams;
        Params.mpCommParams = &CommParams;
        Params.mpCliParams = &CliParams;
        Params.mpfQuit = &fQuit;
    }

    TempDir Dir;
    CKPCAFLogParams LogParams;
    CKPCAFCommParams CommParams;
    CKPCAFCliParams CliParams;
    std::atomic<std::uint32_t> fQuit = 0;
    CKPCAFGlobalsParams Params;
};

std::ptrdiff_t CountEntries(const char* pszDirectory)
{
    return std::distance(std::filesystem::directory_iterator(pszDirectory), {});
}

} // namespace

TEST(RevudGlobal, RefusesWhatCantWork)
{
    LogCapture log;
    Application application;
    EXPECT_EQ(REVUD::GlobalSetParam(application.Params), DUZ_RESULT_INVALID_STATE);
    EXPECT_EQ(REVUD::GlobalPoll(), DUZ_RESULT_INVALID_STATE);
    EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);

    ASSERT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK);
    EXPECT_EQ(REVUD::GlobalInit(), DUZ_RESULT_INVALID_OPERATION);
    application.Params.mpfQuit = nullptr;
    EXPECT_EQ(REVUD::GlobalSetParam(application.Params), DUZ_RESULT_INVALID_PARAM);
    EXPECT_TRUE(log.Contains("mpfQuit must be provided if mpCliParams is used"));
    EXPECT_EQ(CKPCAFLog::IsInitialized(), 0u);
    EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);
}

TEST(RevudGlobal, ModulesFollowTheirParameters)
{
    LogCapture log;
    Application application;
    CKPCAFGlobalsParams& params = application.Params;
    const auto ExpectUp = [](bool fLog, bool fComm, bool fCli) {
        EXPECT_EQ(CKPCAFLog::IsInitialized(), fLog);
        EXPECT_EQ(CKPCAFComm::IsInitialized(), fComm);
        EXPECT_EQ(CKPCAFCli::IsInitialized(), fCli);
        EXPECT_EQ(REVUD::GlobalPoll(), DUZ_RESULT_OK);
    };
    ASSERT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK);
    ExpectUp(false, false, false);
    params.mpTestParams = reinterpret_cast<CKPCAFTestParams*>(&application);
    ASSERT_EQ(REVUD::GlobalSetParam(params), DUZ_RESULT_OK);
    ExpectUp(true, true, true);
    EXPECT_TRUE(log.Contains("There is no test harness in this build"));

    application.CommParams.mun16GwPort = 23599;
    params.mpCliParams = nullptr;
    ASSERT_EQ(REVUD::GlobalSetParam(params), DUZ_RESULT_OK);
    ExpectUp(true, true, false);
    std::uint32_t un32Port = 0;
    EXPECT_EQ(CKPCAFComm::GetGwPort(&un32Port), DUZ_RESULT_OK);
    EXPECT_EQ(un32Port, 23599u);

    // A module that fails doesn't take the others along.
    application.CommParams.mun32PollDelayMs = 5000;
    EXPECT_TRUE(DuzFailed(REVUD::GlobalSetParam(params)));
    EXPECT_TRUE(log.Contains("CKPCAFComm::SetParam Failed."));
    ExpectUp(true, true, false);

    params.Clear();
    EXPECT_EQ(REVUD::GlobalSetParam(params), DUZ_RESULT_OK);
    ExpectUp(false, false, false);
    EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);
}

TEST(RevudGlobal, MisusedPoolsSaySoInTheLog)
{
    LogCapture log;
    ASSERT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK);
    DUZPoolOfBuffersFirst(nullptr);
    EXPECT_TRUE(log.Contains("DUZPool"));
    EXPECT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);
    EXPECT_EQ(g_pFctDuzPoolOfBuffersvPrintf, nullptr);
}

TEST(RevudGlobal, LeavesNothingBehind)
{
    LogCapture log;
    Application application;
    const auto UpAndDown = [&] {
        ASSERT_EQ(REVUD::GlobalInit(), DUZ_RESULT_OK);
        ASSERT_EQ(REVUD::GlobalSetParam(application.Params), DUZ_RESULT_OK);
        ASSERT_EQ(REVUD::GlobalSetParam(application.Params), DUZ_RESULT_OK);
        ASSERT_EQ(REVUD::GlobalUninit(), DUZ_RESULT_OK);
        log.Text();
    };
    // What is made once and kept is there afterwards; the log remembers the names of the files it keeps.
    application.LogParams.mun32MaxFilesPerDay = 1;
    for (int i = 0; i < 3; ++i)
        UpAndDown();
    const std::ptrdiff_t nFiles = CountEntries("/proc/self/fd");
    const std::ptrdiff_t nThreads = CountEntries("/proc/self/task");
    const std::size_t heap = mallinfo2().uordblks;
    constexpr std::size_t TIMES = 100;
    for (std::size_t i = 0; i < TIMES; ++i)
        UpAndDown();
    EXPECT_EQ(CountEntries("/proc/self/fd"), nFiles);
    EXPECT_EQ(CountEntries("/proc/self/task"), nThreads);
    EXPECT_EQ(do_sm_dump(0), 0u);
    // The threads' caches of free blocks count as used, so it is never quite the same. The address sanitizer
    // finds what is lost; this finds what is kept and grows.
    EXPECT_LT(mallinfo2().uordblks, heap + TIMES * 100);
}

// Applications register the shut-down before they use the framework, so it comes after the end of all that
// the framework made at its first use.
TEST(RevudGlobalDeathTest, GoesDownInTheExitHandler)
{
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    EXPECT_EXIT(
        {
            static Application sApplication; // outlives the framework
            std::atexit([] {
                if (DuzFailed(REVUD::GlobalUninit()) || nmpCaf)
                    _exit(2);
            });
            if (DuzFailed(REVUD::GlobalInit()) || DuzFailed(REVUD::GlobalSetParam(sApplication.Params)))
                _exit(1);
            std::exit(0);
        },
        testing::ExitedWithCode(0), "");
}
