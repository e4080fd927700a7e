#include "classes/common/CKPCAFThread.h"

#include "LogCapture.h"

#include <gtest/gtest.h>

#include <atomic>
#include <memory>
#include <thread>
#include <vector>

namespace {

class Worker : public CKPCAFThread {
  public:
    explicit Worker(std::uint32_t in_un32EventQlen)
        : CKPCAFThread(REVUD_THREAD_PRIO_DEFAULT, in_un32EventQlen)
    {
    }
    ~Worker() override { Stop(1); }

    std::vector<std::uint32_t> mIds; // read when the thread has ended
    DUZ_RESULT mLastResult = 0;

  protected:
    void Run() override
    {
        do
            mLastResult = EventWait(DUZ_INFINITE);
        while (DuzFullyOk(mLastResult));
    }
    void OnEvent(CKPCAFEvent* in_pEvent) override
    {
        const std::unique_ptr<CKPCAFEvent> event(in_pEvent);
        mIds.push_back(event->GetId());
        if (event->GetId() == 99) {
            EXPECT_EQ(Stop(1), DUZ_RESULT_INVALID_STATE); // it can't wait for itself, but it will leave
            EXPECT_EQ(Start(0), DUZ_RESULT_INVALID_STATE);
        }
    }
};

TEST(Thread, DeliversItsEventsAndStartsAgain)
{
    LogCapture log;
    Worker worker(8);
    for (std::uint32_t un32Run = 0; un32Run < 3; ++un32Run) {
        worker.mIds.clear();
        ASSERT_EQ(worker.Start(un32Run % 2), DUZ_RESULT_OK);
        EXPECT_TRUE(worker.IsRunning());
        EXPECT_EQ(worker.Start(0), DUZ_RESULT_INVALID_STATE);
        EXPECT_TRUE(log.Contains("CKPCAFThread::Start: Can't start an already started thread (8200000F)"));
        for (std::uint32_t un32Id = 1; un32Id <= 5; ++un32Id)
            EXPECT_EQ(worker.EventPost(std::make_unique<CKPCAFEvent>(un32Id).release()), DUZ_RESULT_OK);
        EXPECT_EQ(worker.Stop(1), DUZ_RESULT_OK);
        EXPECT_FALSE(worker.IsRunning());
        EXPECT_EQ(worker.mIds, (std::vector<std::uint32_t>{1, 2, 3, 4, 5}));
        EXPECT_EQ(worker.mLastResult, DUZ_RESULT_OPERATION_INCOMPLETE);
        // A stop without a thread leaves a wake-up behind, which the next start must not take for a stop.
        worker.Stop(0);
    }
}

TEST(Thread, CantWaitForItself)
{
    LogCapture log;
    Worker worker(1);
    ASSERT_EQ(worker.Start(0), DUZ_RESULT_OK);
    EXPECT_EQ(worker.EventPost(std::make_unique<CKPCAFEvent>(99).release()), DUZ_RESULT_OK);
    EXPECT_EQ(worker.Stop(1), DUZ_RESULT_OK);
    EXPECT_TRUE(log.Contains("BUG"));
}

// A stop waits for the thread whose start it met half-way, so it has to reach that one, too.
TEST(Thread, StopsWhateverIsStartedMeanwhile)
{
    Worker worker(1);
    std::atomic<bool> fDone{false};
    std::thread starter([&] {
        for (int i = 0; i < 200;)
            i += !worker.IsRunning() && DuzFullyOk(worker.Start(0));
        fDone = true;
    });
    while (!fDone) {
        worker.Stop(1);
        std::this_thread::yield();
    }
    starter.join();
}

TEST(Thread, LeavesARefusedEventToTheCaller)
{
    const auto event = std::make_unique<CKPCAFEvent>(1);
    Worker without(0);
    EXPECT_EQ(without.EventPost(event.get()), DUZ_RESULT_NOT_INITIALIZED);
    EXPECT_EQ(without.SetEventQlen(1), DUZ_RESULT_OK);
    // Frees with its queue what nobody took.
    EXPECT_EQ(without.EventPost(std::make_unique<CKPCAFEvent>(2).release()), DUZ_RESULT_OK);
    EXPECT_EQ(without.EventPost(event.get()), DUZ_RESULT_OUT_OF_RESOURCE);
    EXPECT_EQ(without.EventGetCount(), 1u);
}

} // namespace
