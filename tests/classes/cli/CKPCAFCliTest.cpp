#include "classes/cli/CKPCAFCli.h"

#include "../common/LogCapture.h"

#include <gtest/gtest.h>

#include <csignal>
#include <unistd.h>

namespace {

class Page : public IKPCAFCliPage {
  public:
    explicit Page(int& nAlive) : mnAlive(nAlive) { ++mnAlive; }
    // A page may use the console manager to its end.
    ~Page() override
    {
        --mnAlive;
        CKPCAFCli::IsInitialized();
    }
    DUZ_RESULT Display() override { return DUZ_RESULT_OK; }
    DUZ_RESULT HandleChoice(int, _DUZ_CLI_TOOLS_CMD*, std::uint32_t*) override { return DUZ_RESULT_OK; }
    DUZ_RESULT ValidateUserInput(_DUZ_CLI_TOOLS_CMD*, std::uint32_t*) override { return DUZ_RESULT_OK; }
    DUZ_RESULT ApplyUserInput(_DUZ_CLI_TOOLS_CMD*) override { return DUZ_RESULT_OK; }
    const char* GetTitle() override { return "page"; }
    std::uint32_t IsEnabled() override { return 1; }
    void SetEnabled(std::uint32_t) override {}

  private:
    int& mnAlive;
};

} // namespace

TEST(CKPCAFCli, OwnsPagesUntilTheyAreRemoved)
{
    LogCapture log;
    int nAlive = 0;
    const auto NewPage = [&] { return CKPCAFPtr<IKPCAFCliPage>(new Page(nAlive)); };
    EXPECT_EQ(CKPCAFCli::AddPage(NewPage()), DUZ_RESULT_NOT_READY);
    EXPECT_EQ(CKPCAFCli::RemovePage(NewPage()), DUZ_RESULT_NOT_READY);

    std::atomic<std::uint32_t> fQuit = 0;
    ASSERT_EQ(CKPCAFCli::Init({}, &fQuit), DUZ_RESULT_OK);
    CKPCAFPtr<IKPCAFCliPage> first = NewPage();
    EXPECT_EQ(CKPCAFCli::AddPage(first), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFCli::AddPage(NewPage()), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFCli::RemovePage(first), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFCli::RemovePage(first), DUZ_RESULT_NOT_FOUND);
    EXPECT_TRUE(log.Contains("Page not found."));
    first.Detach();
    EXPECT_EQ(nAlive, 1);
    EXPECT_EQ(CKPCAFCli::Uninit(), DUZ_RESULT_OK);
    EXPECT_EQ(nAlive, 0);
}

TEST(CKPCAFCli, SignalsSetTheQuitFlag)
{
    LogCapture log;
    static int snOwnHandler;
    std::signal(SIGTERM, [](int) { ++snOwnHandler; });
    std::atomic<std::uint32_t> fQuit = 0;
    ASSERT_EQ(CKPCAFCli::Init({}, &fQuit), DUZ_RESULT_OK);
    for (const int nSignal : {SIGINT, SIGHUP, SIGALRM, SIGQUIT, SIGTERM, SIGUSR1}) {
        fQuit = 0;
        std::raise(nSignal);
        EXPECT_EQ(fQuit, 1u) << nSignal;
    }
    std::atomic<std::uint32_t> fOther = 0;
    EXPECT_EQ(CKPCAFCli::SetParam({}, &fOther), DUZ_RESULT_OK);
    fQuit = 0;
    std::raise(SIGTERM);
    EXPECT_EQ(fQuit, 0u);
    EXPECT_EQ(fOther, 1u);

    EXPECT_EQ(CKPCAFCli::Uninit(), DUZ_RESULT_OK);
    EXPECT_TRUE(log.Contains("\033[33mSignal 1 (SIGHUP) received. Engaging exit sequence (quitting!)."));
    EXPECT_EQ(snOwnHandler, 0);
    std::raise(SIGTERM);
    EXPECT_EQ(snOwnHandler, 1);
    std::signal(SIGTERM, SIG_DFL);

    // Output may break while the application ends.
    int anPipe[2];
    ASSERT_EQ(pipe(anPipe), 0);
    close(anPipe[0]);
    EXPECT_EQ(write(anPipe[1], "", 1), -1);
    close(anPipe[1]);
}

TEST(CKPCAFCli, LeavesSignalsAloneWhenTold)
{
    LogCapture log;
    static int snOwnHandler;
    std::signal(SIGUSR1, [](int) { ++snOwnHandler; });
    std::atomic<std::uint32_t> fQuit = 0;
    CKPCAFCliParams params;
    ASSERT_EQ(CKPCAFCli::Init(params, &fQuit), DUZ_RESULT_OK);
    params.mfSignals = 0;
    EXPECT_EQ(CKPCAFCli::SetParam(params, &fQuit), DUZ_RESULT_OK);
    std::raise(SIGUSR1);
    EXPECT_EQ(snOwnHandler, 1);
    EXPECT_EQ(fQuit, 0u);
    EXPECT_EQ(CKPCAFCli::Uninit(), DUZ_RESULT_OK);
    std::signal(SIGUSR1, SIG_DFL);
}
