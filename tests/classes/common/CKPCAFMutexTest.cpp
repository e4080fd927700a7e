#include "classes/common/CKPCAFMutex.h"

#include "LogCapture.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

// Every thread stands at a different depth, and gives the lock up in the middle of its work.
TEST(Mutex, GivesUpAllLevelsAndTakesThemBack)
{
    CKPCAFMutex mutex;
    int nInside = 0, nTotal = 0; // guarded by the mutex
    const auto Work = [&](int nDepth) {
        const auto Descend = [&](const auto& self, int nLeft) -> void {
            const CKPCAFMutexAutoGetGive lock(&mutex);
            if (nLeft != 0)
                return self(self, nLeft - 1);
            EXPECT_EQ(++nInside, 1);
            --nInside;
            {
                const CKPCAFMutexAutoGiveGet unlock(&mutex);
                const CKPCAFMutexAutoGiveGet nothingLeft(&mutex);
            }
            EXPECT_EQ(++nInside, 1);
            --nInside;
            ++nTotal;
        };
        for (int i = 0; i < 2000; ++i)
            Descend(Descend, nDepth);
    };
    std::vector<std::thread> threads;
    for (int i = 0; i < 4; ++i)
        threads.emplace_back(Work, i);
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(nTotal, 8000);
    EXPECT_EQ(mutex.GivAll(), 0u);
}

TEST(Mutex, IsNoLockWhenNull)
{
    const CKPCAFMutexAutoGetGive lock(nullptr);
    const CKPCAFMutexAutoGiveGet unlock(nullptr);
    EXPECT_EQ(CKPCAFMutexGetPrivate(nullptr), DUZ_RESULT_OK);
    EXPECT_EQ(CKPCAFMutexGivPrivate(nullptr), DUZ_RESULT_OK);
}

TEST(Mutex, CantBeGivenByOthers)
{
    LogCapture log;
    CKPCAFMutex mutex;
    mutex.Get();
    std::thread([&] { EXPECT_EQ(mutex.Giv(), DUZ_RESULT_INVALID_STATE); }).join();
    EXPECT_TRUE(log.Contains("BUG"));
    EXPECT_EQ(mutex.Giv(), DUZ_RESULT_OK);
    EXPECT_EQ(mutex.Giv(), DUZ_RESULT_INVALID_STATE);
}

} // namespace
