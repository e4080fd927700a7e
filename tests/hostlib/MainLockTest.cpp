#include "LibContext.h"
#include "MsgBuffer.h"
#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"

#include <future>
#include <thread>

namespace {

struct Event {
    Event() { EXPECT_EQ(DUZ_EVENT_CREATE(&h, 0), DUZ_RESULT_OK); }
    ~Event() { DUZ_EVENT_DESTROY(h); }
    Event(const Event&) = delete;
    Event& operator=(const Event&) = delete;
    bool IsSet() const { return DUZ_EVENT_IS_SET(h); }

    DUZ_EVENT h = nullptr;
};

TEST(MainLock, SetsEventsWhenTheOutermostHolderLeaves)
{
    const OpenLibrary Library;
    const Event event;
    {
        DuzMainGuard outer(Library);
        {
            DuzMainGuard inner(Library);
            DUZ_HOSTLIB_EVENT_SET(Library, event.h);
        }
        EXPECT_FALSE(event.IsSet());
    }
    EXPECT_TRUE(event.IsSet());

    // Nobody is about to leave the lock: the event can't wait for that.
    DUZ_EVENT_RESET(event.h);
    DUZ_HOSTLIB_EVENT_SET(Library, event.h);
    EXPECT_TRUE(event.IsSet());
}

TEST(MainLock, SetsAnEventAtOnceWhenTooManyWait)
{
    const OpenLibrary Library;
    std::vector<Event> events(DUZ_MAX_DEFERRED_EVENTS + 1);
    {
        DuzMainGuard guard(Library);
        for (int nTwice = 0; nTwice < 2; ++nTwice) // the second time takes no further places
            for (std::size_t i = 0; i < DUZ_MAX_DEFERRED_EVENTS; ++i)
                DUZ_HOSTLIB_EVENT_SET(Library, events[i].h);
        EXPECT_FALSE(events[DUZ_MAX_DEFERRED_EVENTS - 1].IsSet());
        DUZ_HOSTLIB_EVENT_SET(Library, events.back().h);
        EXPECT_TRUE(events.back().IsSet());
    }
    for (const Event& event : events)
        EXPECT_TRUE(event.IsSet());
}

TEST(MainLock, ForgetsADestroyedEvent)
{
    const OpenLibrary Library;
    DUZ_EVENT hEvent = nullptr;
    ASSERT_EQ(DUZ_EVENT_CREATE(&hEvent, 0), DUZ_RESULT_OK);
    const Event other;
    DuzMainGuard guard(Library);
    DUZ_HOSTLIB_EVENT_SET(Library, hEvent);
    DUZ_HOSTLIB_EVENT_SET(Library, other.h);
    DUZ_HOSTLIB_EVENT_DESTROY(Library, &hEvent);
    EXPECT_EQ(hEvent, nullptr);
    {
        DuzMainRelease release(Library); // the sanitizer sees it when the destroyed one is set
        EXPECT_TRUE(other.IsSet());
    }
}

TEST(MainLock, IsGivenUpAndTakenBackWithAllItsLevels)
{
    const OpenLibrary Library;
    const auto OthersCanEnter = [&] {
        auto done = std::async(std::launch::async, [&] { DuzMainGuard guard(Library); });
        const bool fEntered = done.wait_for(std::chrono::seconds(20)) == std::future_status::ready;
        return fEntered;
    };
    DuzMainGuard outer(Library);
    {
        DuzMainGuard inner(Library);
        {
            DuzMainRelease release(Library);
            EXPECT_TRUE(OthersCanEnter());
        }
        EXPECT_EQ(Library->MainLock.un32Depth, 2u);
    }
    EXPECT_EQ(Library->MainLock.un32Depth, 1u);
}

TEST(MainLock, LetsOneThreadInAtATime)
{
    const OpenLibrary Library;
    constexpr int THREADS = 8;
    constexpr int ROUNDS = 20000;
    int nCount = 0;
    {
        std::vector<std::jthread> threads;
        for (int t = 0; t < THREADS; ++t)
            threads.emplace_back([&] {
                const Event event;
                for (int i = 0; i < ROUNDS; ++i) {
                    DuzMainGuard guard(Library);
                    ++nCount;
                    if (i % 64 == 0)
                        DUZ_HOSTLIB_EVENT_SET(Library, event.h);
                    if (i % 256 == 0)
                        DuzMainRelease release(Library);
                }
            });
    }
    EXPECT_EQ(nCount, THREADS * ROUNDS);
}

TEST(MainLock, FreesReleasedMessagesWhenItIsLeft)
{
    const OpenLibrary Library;
    // Too large to be kept by the thread that releases it.
    DUZ_MSG_HANDLE hMsg = nullptr;
    ASSERT_EQ(DUZGetMsg(Library, 100000, &hMsg), DUZ_RESULT_API_OK);
    DuzMainGuard guard(Library); // the library's own threads leave the lock too
    const std::uint32_t un32Before = Library->MainLock.un32NbMessagesToRelease;
    EXPECT_EQ(DUZReleaseMsgEx(Library, &hMsg), DUZ_RESULT_OK);
    EXPECT_EQ(Library->MainLock.un32NbMessagesToRelease, un32Before + 1);
    DUZ_HOSTLIB_CRITICAL_SECTION_LEAVE(Library);
    DUZ_HOSTLIB_CRITICAL_SECTION_ENTER(Library);
    EXPECT_EQ(Library->MainLock.un32NbMessagesToRelease, 0u);
}

} // namespace
