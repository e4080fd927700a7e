#include "DuzClock.h"

#include "utillib/DuzPlatform.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

namespace {

// The inner leave must not free the section: the plain counter would lose counts.
TEST(CriticalSection, IsHeldUntilTheOutermostLeave)
{
    constexpr int ROUNDS = 50000;
    DUZ_CRITICAL_SECTION hSection = nullptr;
    ASSERT_EQ(DUZ_CRITICAL_SECTION_CREATE(&hSection), DUZ_RESULT_OK);
    volatile int nCount = 0;
    const auto count = [&] {
        for (int i = 0; i < ROUNDS; ++i) {
            const DuzSectionGuard outer(hSection);
            {
                const DuzSectionGuard inner(hSection);
            }
            nCount = nCount + 1;
        }
    };
    std::thread other(count);
    count();
    other.join();
    EXPECT_EQ(nCount, 2 * ROUNDS);
    EXPECT_EQ(DUZ_CRITICAL_SECTION_DESTROY(hSection), DUZ_RESULT_OK);
}

TEST(Event, StaysSetUntilReset)
{
    DUZ_EVENT hEvent = nullptr;
    ASSERT_EQ(DUZ_EVENT_CREATE(&hEvent, 7), DUZ_RESULT_OK);
    EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, 0), DUZ_RESULT_OK);
    EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, DUZ_INFINITE), DUZ_RESULT_OK);
    DUZ_EVENT_RESET(hEvent);
    EXPECT_FALSE(DUZ_EVENT_IS_SET(hEvent));
    EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, 0), DUZ_RESULT_TIMEOUT);

    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, 30), DUZ_RESULT_TIMEOUT);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(30));

    // A wait that timed out leaves nothing behind that would hide the next set.
    DUZ_EVENT_SET(hEvent);
    DUZ_EVENT_SET(hEvent);
    EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, 0), DUZ_RESULT_OK);
    DUZ_EVENT_DESTROY(hEvent);
}

// Two threads hand a plain counter to and fro. A lost wake-up hangs the test; a set that publishes nothing
// is a data race for the thread sanitizer.
TEST(Event, HandsOverBetweenThreads)
{
    constexpr int ROUNDS = 20000;
    DUZ_EVENT hPing = nullptr;
    DUZ_EVENT hPong = nullptr;
    ASSERT_EQ(DUZ_EVENT_CREATE(&hPing, 0), DUZ_RESULT_OK);
    ASSERT_EQ(DUZ_EVENT_CREATE(&hPong, 0), DUZ_RESULT_OK);
    int nCount = 0;
    std::thread other([&] {
        for (int i = 0; i < ROUNDS; ++i) {
            EXPECT_EQ(DUZ_EVENT_WAIT(hPing, i % 2 ? DUZ_INFINITE : 60'000), DUZ_RESULT_OK);
            DUZ_EVENT_RESET(hPing);
            ++nCount;
            DUZ_EVENT_SET(hPong);
        }
    });
    for (int i = 0; i < ROUNDS; ++i) {
        ++nCount;
        DUZ_EVENT_SET(hPing);
        EXPECT_EQ(DUZ_EVENT_WAIT(hPong, DUZ_INFINITE), DUZ_RESULT_OK);
        DUZ_EVENT_RESET(hPong);
    }
    other.join();
    EXPECT_EQ(nCount, 2 * ROUNDS);
    DUZ_EVENT_DESTROY(hPing);
    DUZ_EVENT_DESTROY(hPong);
}

// A reset between a wait's start and its end must not take the wake-up of the next set away.
TEST(Event, SetReachesWaitersAcrossResets)
{
    DUZ_EVENT hEvent = nullptr;
    ASSERT_EQ(DUZ_EVENT_CREATE(&hEvent, 0), DUZ_RESULT_OK);
    std::atomic<int> nReleased{0};
    std::vector<std::thread> waiters;
    for (int i = 0; i < 4; ++i) {
        waiters.emplace_back([&] {
            EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, DUZ_INFINITE), DUZ_RESULT_OK);
            ++nReleased;
        });
    }
    for (int i = 0; i < 1000; ++i) {
        DUZ_EVENT_SET(hEvent);
        DUZ_EVENT_RESET(hEvent);
    }
    DUZ_EVENT_SET(hEvent);
    for (std::thread& waiter : waiters)
        waiter.join();
    EXPECT_EQ(nReleased, 4);
    DUZ_EVENT_DESTROY(hEvent);
}

// The waiter may free the event as soon as it returns, while the setter is still inside its call.
TEST(Event, MayBeDestroyedByTheThreadThatItReleased)
{
    for (int i = 0; i < 500; ++i) {
        DUZ_EVENT hEvent = nullptr;
        ASSERT_EQ(DUZ_EVENT_CREATE(&hEvent, 0), DUZ_RESULT_OK);
        std::thread setter([hEvent] { DUZ_EVENT_SET(hEvent); });
        EXPECT_EQ(DUZ_EVENT_WAIT(hEvent, DUZ_INFINITE), DUZ_RESULT_OK);
        DUZ_EVENT_DESTROY(hEvent);
        setter.join();
    }
}

std::uint32_t ReturnArgument(void* pArgument)
{
    return *static_cast<std::uint32_t*>(pArgument);
}

TEST(Thread, GivesItsResultToTheJoin)
{
    // Raised priorities are usually refused to tests; the thread has to run all the same.
    for (const auto priority :
         {DuzThreadPriority::Normal, DuzThreadPriority::High, DuzThreadPriority::Highest}) {
        std::uint32_t un32Argument = 0xFEDCBA98;
        DUZ_THREAD hThread = nullptr;
        ASSERT_EQ(DUZ_THREAD_CREATE_ACTUAL(&hThread, ReturnArgument, &un32Argument, priority), DUZ_RESULT_OK);
        std::uint32_t un32Result = 0;
        EXPECT_EQ(DUZ_THREAD_JOIN(&hThread, &un32Result), DUZ_RESULT_OK);
        EXPECT_EQ(un32Result, un32Argument);
        EXPECT_EQ(hThread, nullptr);
        EXPECT_EQ(DUZ_THREAD_JOIN(&hThread), DUZ_RESULT_INVALID_HANDLE);
    }
}

TEST(Clock, HidesStepsBackOfLessThanASecond)
{
    std::atomic<std::uint64_t> last{0};
    EXPECT_EQ(DuzClockFollow(last, 10'000), 10'000u);
    EXPECT_EQ(DuzClockFollow(last, 9'500), 10'000u);
    EXPECT_EQ(DuzClockFollow(last, 9'001), 10'000u);
    EXPECT_EQ(DuzClockFollow(last, 9'000), 9'000u);
    EXPECT_EQ(DuzClockFollow(last, 9'001), 9'001u);
}

TEST(Random, Draws31Bits)
{
    std::uint32_t un32Union = 0;
    for (int i = 0; i < 1000; ++i)
        un32Union |= DUZ_RAND();
    EXPECT_EQ(un32Union, 0x7FFFFFFFu);
}

TEST(FileName, IsWhatFollowsTheLastSeparator)
{
    const struct {
        const char* pszPath;
        const char* pszName;
    } CASES[] = {{"a/b/c.txt", "c.txt"}, {"dir\\file", "file"}, {"name", "name"}, {"a/b/", "b/"},
                 {"a/b\\c", "c"},        {"a\\b/c", "c"},       {"/", "/"},       {"", ""}};
    for (const auto& test : CASES)
        EXPECT_STREQ(DuzFileNameFromPath(test.pszPath), test.pszName) << test.pszPath;
    // Only the first 256 characters are searched.
    const std::string Long = "d/" + std::string(254, 'x') + "/y";
    EXPECT_STREQ(DuzFileNameFromPath(Long.c_str()), Long.c_str() + 2);
}

} // namespace
