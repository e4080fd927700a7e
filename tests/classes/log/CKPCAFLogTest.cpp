#include "classes/log/CKPCAFLog.h"
#include "classes/log/CKPCAFLogTrace.h"

#include "LogDirectory.h"
#include "TestClock.h"

#include "classes/common/RevudLog.h"

#include <gtest/gtest.h>

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <thread>

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr int NB_LINES = 400'000;
#else
constexpr int NB_LINES = 5'000'000;
#endif

namespace {

class Log : public testing::Test {
  protected:
    Log()
    {
        mParams.mstrPath = (mDirectory.Path() + "/log").c_str();
        mParams.mfConsoleEcho = 0;
        // Takes what earlier tests left behind.
        const LogDirectory other;
        CKPCAFLogParams params = mParams;
        params.mstrPath = (other.Path() + "/log").c_str();
        CKPCAFLog::Init(params);
        CKPCAFLog::Uninit();
    }
    ~Log() override { CKPCAFLog::Uninit(); }

    std::size_t Count(const std::string& strPart) const
    {
        std::size_t count = 0;
        mDirectory.ForEachLine([&](std::string_view line) { count += line.find(strPart) != line.npos; });
        return count;
    }
    // What a line says about others.
    static std::uint64_t NbLost(std::string_view line)
    {
        if (line.find(" log lines lost") == line.npos)
            return 0;
        return std::stoul(std::string(line.substr(line.find(" ERR ") + 5)));
    }
    std::uint64_t NbLost() const
    {
        std::uint64_t un64Lost = 0;
        mDirectory.ForEachLine([&](std::string_view line) { un64Lost += NbLost(line); });
        return un64Lost;
    }

    LogDirectory mDirectory;
    CKPCAFLogParams mParams;
};

void LogTo(CKPCAFLogTrace& trace, const char* pszFormat, ...) __attribute__((format(printf, 2, 3)));
void LogTo(CKPCAFLogTrace& trace, const char* pszFormat, ...)
{
    _DUZ_VA_LIST args;
    va_start(args.mArgs, pszFormat);
    char aFirst[] = "one: ", aSecond[] = "two: ";
    char* apszPrefixes[] = {aFirst, aSecond};
    trace.LogTrace(KPMSG, pszFormat, args);
    trace.LogTrace(KPMSG, apszPrefixes, 2, pszFormat, args);
    va_end(args.mArgs);
}

TEST_F(Log, SeparatesSubModules)
{
    mParams.maSubModuleLevels[REVUD_SUBMODULE_CALL] = KPLV0;
    ASSERT_EQ(CKPCAFLog::Init(mParams), DUZ_RESULT_OK);
    CKPCAFLogTrace call(REVUD_SUBMODULE_CALL), service(REVUD_SUBMODULE_SERVICE);
    // Not a text: formatting it would crash.
    const char* const pszNoText = reinterpret_cast<const char*>(1);
    service.LogTrace(KPLV1, "%s", pszNoText);
    REVUD::LogTrace(KPLV1, "%s", pszNoText);
    REVUD::SetSubModTraceLevel(REVUD_SUBMODULE_SERVICE, KPDIS);
    service.LogTrace(KPERR, "%s", pszNoText);
    call.LogTrace(KPLV0, "detail %d\n", 1);
    REVUD::LogTrace(KPLV2, "base\n\n");
    LogTo(call, "%s %d", "text", 5);
    REVUD::LogTrace(KPMSG, "%s", std::string(3000, 'x').c_str());
    EXPECT_EQ(REVUD::GetSubModTraceLevel(REVUD_SUBMODULE_KPLT), KPLV2);
    CKPCAFLog::Uninit();
    EXPECT_EQ(REVUD::GetSubModTraceLevel(REVUD_SUBMODULE_KPLT), KPLV0);

    std::vector<std::string> texts;
    mDirectory.ForEachLine([&](std::string_view line) { texts.emplace_back(line.substr(29)); });
    ASSERT_EQ(texts.size(), 6u);
    EXPECT_EQ(texts[0].substr(0, 21), "BASE MSG Application ");
    EXPECT_EQ(texts[1], "CALL 0 detail 1");
    EXPECT_EQ(texts[2], "BASE 2 base");
    EXPECT_EQ(texts[3], "CALL MSG text 5");
    EXPECT_EQ(texts[4], "CALL MSG one: two: text 5");
    EXPECT_EQ(texts[5], "BASE MSG " + std::string(2047, 'x'));
}

TEST_F(Log, ReplaysWhatCameEarly)
{
    EXPECT_STREQ(REVUD::GetCurrentLogFile(), "NOT_AVAILABLE");
    EXPECT_EQ(REVUD::ForceLogRotate(), DUZ_RESULT_NOT_INITIALIZED);
    CKPCAFLogTrace service(REVUD_SUBMODULE_SERVICE);
    service.LogTrace(KPLV1, "below");
    for (int i = 0; i < 1100; ++i)
        service.LogTrace(KPLV2, "early %d.", i);
    ASSERT_EQ(CKPCAFLog::Init(mParams), DUZ_RESULT_OK);
    CKPCAFLog::Uninit();
    EXPECT_EQ(Count("below"), 0u);
    EXPECT_EQ(Count("early "), 1023u);
    EXPECT_EQ(Count("early 1022."), 1u);
    EXPECT_EQ(NbLost(), 77u);
}

TEST_F(Log, EchoesUntilAConsoleIsUp)
{
    testing::internal::CaptureStdout();
    testing::internal::CaptureStderr();
    const auto LogBoth = [](const char* pszWhen) {
        REVUD::LogTrace(KPMSG, "message %s\n", pszWhen);
        REVUD::LogTrace(KPERR, "error %s", pszWhen);
    };
    mParams.mfConsoleEcho = 1;
    CKPCAFLog::Init(mParams);
    LogBoth("1");
    CKPCAFLog::Uninit();
    LogBoth("2");
    CKPCAFLog::Init(mParams);
    CKPCAFLog::Uninit();
    mParams.mfConsoleEcho = 0;
    CKPCAFLog::Init(mParams);
    LogBoth("3");
    CKPCAFLog::Uninit();
    LogBoth("4");
    CKPCAFLog::SetConsoleUp(1);
    LogBoth("5");
    CKPCAFLog::SetConsoleUp(0);
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "message 1\nmessage 2\n");
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "error 1\nerror 2\nerror 3\nerror 4\n");
}

// A pager that waits for a key, or a terminal that was stopped.
TEST_F(Log, GoesOnWhenNobodyReadsTheEcho)
{
    constexpr int NB_ECHOED = 5000;
    int anPipe[2];
    ASSERT_EQ(pipe(anPipe), 0);
    std::fflush(stdout);
    const int nStdout = dup(STDOUT_FILENO);
    dup2(anPipe[1], STDOUT_FILENO);
    close(anPipe[1]);
    mParams.mfConsoleEcho = 1;
    CKPCAFLog::Init(mParams);
    for (int i = 0; i < NB_ECHOED; ++i)
        REVUD::LogTrace(KPMSG, "a line that fills the pipe %d\n", i);
    CKPCAFLog::Uninit();
    EXPECT_EQ(Count("a line that fills the pipe"), std::size_t{NB_ECHOED});

    std::string shown(1 << 20, '\0');
    shown.resize(static_cast<std::size_t>(read(anPipe[0], shown.data(), shown.size())));
    REVUD::LogTrace(KPMSG, "read again");
    dup2(nStdout, STDOUT_FILENO);
    close(nStdout);
    std::string rest(1000, '\0');
    rest.resize(static_cast<std::size_t>(read(anPipe[0], rest.data(), rest.size())));
    close(anPipe[0]);
    const auto nShown = std::ranges::count(shown, '\n');
    EXPECT_EQ(rest, std::to_string(NB_ECHOED - nShown) + " log lines not shown\nread again\n");
}

class Listener : public IKPCAFLogListener {
  public:
    // Removes itself after a line with this text.
    explicit Listener(const char* pszLastLine = "never") : mstrLastLine(pszLastLine) {}

    void OnLogLine(const CKPCAFLogLine& in_Line) noexcept override
    {
        ++mnNbLines;
        const std::lock_guard lock(mMutex);
        mstrTexts += std::string(in_Line.mpszText) + "|";
        if (mstrLastLine == in_Line.mpszText)
            CKPCAFLog::RemoveListener(this);
        if (std::strcmp(in_Line.mpszText, "answer") == 0)
            REVUD::LogTrace(KPMSG, "answered");
    }
    int NbLines() const { return mnNbLines; }
    std::string Texts()
    {
        const std::lock_guard lock(mMutex);
        return mstrTexts;
    }

  private:
    const std::string mstrLastLine;
    std::atomic<int> mnNbLines{0};
    std::mutex mMutex;
    std::string mstrTexts;
};

TEST_F(Log, TellsListeners)
{
    Listener leaves("leave"), stays, goes;
    for (Listener* const pListener : {&leaves, &stays, &goes})
        EXPECT_EQ(CKPCAFLog::AddListener(pListener), DUZ_RESULT_OK);
    CKPCAFLog::Init(mParams);
    REVUD::LogTrace(KPMSG, "\033[31mred\033[m\n");
    REVUD::LogTrace(KPMSG, "answer");
    REVUD::LogTrace(KPMSG, "leave");
    REVUD::LogTrace(KPMSG, "last");
    while (stays.Texts().find("last") == std::string::npos)
        std::this_thread::yield();
    EXPECT_EQ(CKPCAFLog::RemoveListener(&goes), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFLog::RemoveListener(&goes), DUZ_RESULT_NOT_FOUND);
    REVUD::LogTrace(KPMSG, "end");
    CKPCAFLog::Uninit();
    EXPECT_EQ(CKPCAFLog::RemoveListener(&stays), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFLog::RemoveListener(&leaves), DUZ_RESULT_NOT_FOUND);
    EXPECT_EQ(leaves.Texts(), "\033[31mred\033[m|answer|leave|");
    EXPECT_EQ(stays.Texts().find("\033[31mred\033[m|answer|leave|last|"), 0u);
    EXPECT_NE(stays.Texts().find("|answered|"), std::string::npos);
    EXPECT_EQ(goes.Texts().find("end"), std::string::npos);
}

TEST_F(Log, RefusesParametersOutOfRange)
{
    mParams.mun32MaxFileSize = CKPCAFLogParams::MIN_FILE_SIZE - 1;
    EXPECT_EQ(CKPCAFLog::Init(mParams), DUZ_RESULT_INVALID_PARAM);
    mParams.mun32MaxFileSize = CKPCAFLogParams::MIN_FILE_SIZE;
    ASSERT_EQ(CKPCAFLog::Init(mParams), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFLog::Init(mParams), DUZ_RESULT_INVALID_STATE);
    const CKPCAFString strFirst = REVUD::GetCurrentLogFile();
    mParams.mstrPath += "2";
    mParams.mLevel = KPLV4 + 1;
    EXPECT_EQ(CKPCAFLog::SetParam(mParams), DUZ_RESULT_INVALID_PARAM);
    EXPECT_TRUE(REVUD::GetCurrentLogFile() == strFirst);
    mParams.mLevel = KPLV4;
    EXPECT_EQ(CKPCAFLog::SetParam(mParams), DUZ_RESULT_OK);
    EXPECT_NE(std::strstr(REVUD::GetCurrentLogFile(), "/log2_"), nullptr);
}

// Eight threads log as fast as they can while files fill up, are compressed, and the date changes.
TEST_F(Log, LosesNothingUncounted)
{
    constexpr int NB_THREADS = 8;
    mParams.mun32MaxFilesPerDay = 0;
    mParams.mun32MaxFileSize = 4 * 1024 * 1024;
    ASSERT_EQ(CKPCAFLog::Init(mParams), DUZ_RESULT_OK);
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < NB_THREADS; ++t)
            threads.emplace_back([t] {
                CKPCAFLogTrace trace(REVUD_SUBMODULE_KPLT);
                for (int i = 0; i < NB_LINES / NB_THREADS; ++i) {
                    trace.LogTrace(KPMSG, "thread %d line %d\n", t, i);
                    if (t == 0 && i == NB_LINES / NB_THREADS / 2)
                        MoveClock(24 * 3600);
                }
            });
    }
    CKPCAFLog::Uninit();

    std::vector<int> last(NB_THREADS, -1);
    std::uint64_t un64NbLines = 0;
    std::string strFirstDate, strLastDate;
    mDirectory.ForEachLine([&](std::string_view line) {
        un64NbLines += NbLost(line);
        const std::size_t start = line.find("KPLT MSG thread");
        if (start == line.npos)
            return;
        int nThread = 0, nLine = 0;
        ASSERT_EQ(std::sscanf(std::string(line.substr(start)).c_str(), "KPLT MSG thread %d line %d", &nThread,
                              &nLine),
                  2);
        ++un64NbLines;
        strLastDate = line.substr(0, 10);
        if (strFirstDate.empty())
            strFirstDate = strLastDate;
        // Files sort by date and segment, so that the order holds across them too.
        EXPECT_GT(nLine, last[static_cast<std::size_t>(nThread)]);
        last[static_cast<std::size_t>(nThread)] = nLine;
    });
    EXPECT_EQ(un64NbLines, static_cast<std::uint64_t>(NB_LINES));
    EXPECT_LT(strFirstDate, strLastDate);
    std::size_t plain = 0;
    for (const std::string& name : mDirectory.Names())
        plain += name.find(".gz") == name.npos;
    EXPECT_EQ(plain, 1u);
}

// A limit on the size of files stands for a full disk, since it can be taken away again.
TEST_F(Log, SurvivesAFullDisk)
{
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit unlimited{};
    getrlimit(RLIMIT_FSIZE, &unlimited);
    rlimit limit = unlimited;
    limit.rlim_cur = 100'000;
    const auto Line = [](int nLine) { REVUD::LogTrace(KPMSG, "line %d of %s\n", nLine, "many"); };

    Listener listener;
    CKPCAFLog::AddListener(&listener);
    testing::internal::CaptureStderr();
    CKPCAFLog::Init(mParams);
    setrlimit(RLIMIT_FSIZE, &limit);
    constexpr int NB_FULL = 20'000;
    for (int i = 0; i < NB_FULL; ++i) {
        Line(i);
        // So that the queue always has room.
        while (i % 1000 == 999 && listener.NbLines() <= i)
            std::this_thread::yield();
    }
    setrlimit(RLIMIT_FSIZE, &unlimited);
    // Without further lines the log finds out by itself that there is room again.
    while (Count("log lines lost") == 0)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    Line(NB_FULL);
    CKPCAFLog::Uninit();
    CKPCAFLog::RemoveListener(&listener);

    const std::string strErrors = testing::internal::GetCapturedStderr();
    EXPECT_EQ(strErrors.find("Failed to write log file '"), 0u) << strErrors;
    EXPECT_EQ(strErrors.find("Failed", 1), strErrors.npos) << strErrors;
    EXPECT_EQ(Count("line 20000 of many"), 1u);
    EXPECT_GT(NbLost(), 0u);
    // The report of the failure is a line too.
    EXPECT_EQ(Count(" of many") + Count("Failed to write") + NbLost(), NB_FULL + 2u);
}

} // namespace
