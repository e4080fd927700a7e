#include "FilterFixture.h"
#include "hostlib/DuzPlainApi.h"

#include <atomic>
#include <thread>

namespace {

using FilterTest = FilterFixture;

TEST_F(FilterTest, TestsWhatTheMaskNames)
{
    const Fields same{.hAdapter = 7,
                      .MsgType = DUZ_MSG_TYPE_OPERATION,
                      .MsgId = 0x07010002,
                      .MsgGroup = 0x0701,
                      .un32SerialNumber = 99,
                      .un64UserContext1 = 0x100000002,
                      .un64UserContext2 = 0x300000004};
    struct Case {
        std::uint32_t un32Test;
        void (*pfctChange)(Fields&);
    };
    const Case cases[] = {
        {DUZ_FILTER_ADAPTER, [](Fields& m) { m.hAdapter = 8; }},
        {DUZ_FILTER_MSG_TYPE, [](Fields& m) { m.MsgType = DUZ_MSG_TYPE_RESPONSE; }},
        {DUZ_FILTER_MSG_ID, [](Fields& m) { m.MsgId = 0x07010003; }},
        {DUZ_FILTER_MSG_GROUP, [](Fields& m) { m.MsgId = 0x07020002; }},
        {DUZ_FILTER_SERIAL_NUMBER, [](Fields& m) { m.un32SerialNumber = 98; }},
        {DUZ_FILTER_USER_CONTEXT1, [](Fields& m) { m.un64UserContext1 = 0x200000002; }},
        {DUZ_FILTER_USER_CONTEXT1, [](Fields& m) { m.un64UserContext1 = 0x100000003; }},
        {DUZ_FILTER_USER_CONTEXT2, [](Fields& m) { m.un64UserContext2 = 0x400000004; }},
        {DUZ_FILTER_USER_CONTEXT2, [](Fields& m) { m.un64UserContext2 = 0x300000005; }},
    };
    constexpr std::uint32_t ALL = 0x7F;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.un32Test);
        Fields other = same;
        test.pfctChange(other);
        struct {
            std::uint32_t un32Mask;
            bool fSame;
            bool fOther;
        } const masks[] = {
            {test.un32Test, true, false},
            {test.un32Test << 8, false, true},
            {ALL, true, false},
            {ALL & ~test.un32Test, true,
             test.un32Test != DUZ_FILTER_MSG_GROUP}, // the group is part of the id
            {0, true, true},
        };
        for (const auto& mask : masks) {
            SCOPED_TRACE(mask.un32Mask);
            Fields masked = same;
            masked.un32Mask = mask.un32Mask;
            masked.MsgType |= DUZ_MSG_TYPE_NOTIFICATION; // a type is tested against a mask
            DuzFilterContext* const pFilter = Create({masked});
            EXPECT_EQ(Offer(same), mask.fSame);
            EXPECT_EQ(Offer(other), mask.fOther);
            EXPECT_EQ(Destroy(pFilter), DUZ_RESULT_API_OK);
        }
    }
}

TEST_F(FilterTest, NegativeCriteriaDecideFirst)
{
    const Fields group{.un32Mask = DUZ_FILTER_MSG_GROUP, .MsgGroup = 0x0701};
    const Fields notOne{.un32Mask = DUZ_FILTER_NEGATIVE | DUZ_FILTER_MSG_ID, .MsgId = 0x07010001};
    DuzFilterContext* const pFilter = Create({group, notOne});
    EXPECT_TRUE(Offer({.MsgId = 0x07010002}));
    EXPECT_FALSE(Offer({.MsgId = 0x07010001}));

    EXPECT_EQ(Modify(pFilter, {notOne}), DUZ_RESULT_API_OK);
    EXPECT_FALSE(Offer({.MsgId = 0x07010002})); // nothing selects it any more
}

TEST_F(FilterTest, EveryFilterGetsTheMessageAndTheLastOneGetsItself)
{
    DuzFilterContext* const apFilters[] = {Create({Fields{}}), Create({Fields{}}), Create({Fields{}})};
    const DUZ_MSG_HANDLE hMsg = Message({.MsgId = 0x07010001, .un64UserContext1 = 5});
    const std::uint32_t un32Serial = hMsg->un32SerialNumber;
    EXPECT_TRUE(Offer(hMsg));
    for (DuzFilterContext* const pFilter : apFilters) {
        const DUZ_MSG_HANDLE hTaken = Take(pFilter);
        ASSERT_TRUE(hTaken);
        EXPECT_EQ(hTaken->un64UserContext1, 5u);
        EXPECT_EQ(hTaken == hMsg, pFilter == apFilters[2]);
        EXPECT_EQ(hTaken->un32SerialNumber == un32Serial, pFilter == apFilters[2]);
        EXPECT_FALSE(Take(pFilter));
    }
}

TEST_F(FilterTest, AnImplicitFilterHoldsOneResponse)
{
    DuzMainGuard guard(lib);
    DuzFilterContext* pFilter = nullptr;
    ASSERT_EQ(DuzFilterImplicitAllocate(lib, &pFilter), DUZ_RESULT_API_OK);
    pFilter->aParams[0].un32FilterMask = DUZ_FILTER_SERIAL_NUMBER;
    pFilter->aParams[0].un32SerialNumber = 12;
    ASSERT_EQ(DuzFilterActivate(lib, pFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(DuzFilterActivate(lib, pFilter), DUZ_RESULT_API_INVALID_STATE);
    for (int i = 0; i < 2; ++i) {
        DUZ_MSG_HANDLE hMsg = Message({.MsgId = 0x07010001, .un32SerialNumber = 12});
        DuzMsgDispatchToFilters(lib, nullptr, nullptr, &lib->Filters.Implicit, nullptr, &hMsg);
        EXPECT_FALSE(hMsg);
    }
    EXPECT_EQ(pFilter->Queue.Count(), 1u);
    EXPECT_EQ(pFilter->ErrorResult, DUZ_RESULT_API_RXFIFO_OVERFLOW);

    EXPECT_EQ(DuzFilterImplicitRelease(lib, pFilter), DUZ_RESULT_API_INVALID_STATE);
    std::uint32_t un32Freed = 0;
    EXPECT_EQ(DuzFilterDeactivate(lib, pFilter, &un32Freed), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Freed, 1u);
    EXPECT_EQ(DuzFilterImplicitRelease(lib, pFilter), DUZ_RESULT_API_OK);
    EXPECT_EQ(lib->Filters.FreeImplicit.pLast, pFilter);
    EXPECT_EQ(pFilter->fError, 0u);
}

TEST_F(FilterTest, WarnsOfMessagesThatNobodyTakes)
{
    DuzFilterContext* const pFilter = Create({Fields{}});
    const auto offerLater = [&](std::uint32_t un32Ms) {
        DuzMainGuard guard(lib); // the library's threads don't refresh the clock meanwhile
        pFilter->un32LastTick = static_cast<std::uint32_t>(lib->Clock.un64NowMs) - un32Ms;
        lib->Filters.Regular.un32LastLeakCheck = 0;
        Offer();
    };
    const char* const pszLine = "Possible leak (1) Msg waiting in filter";
    offerLater(9000); // empty until now
    offerLater(4000);
    offerLater(9000); // two by now
    ASSERT_TRUE(lib.Errors.Wait("Possible leak (2) Msg waiting in filter"));
    EXPECT_EQ(lib.Errors.Count(pszLine), 0u);
}

class FilterPeerTest : public FilterFixture {
  protected:
    void SetUp() override
    {
        DuzMainGuard guard(lib);
        mpPeer = DuzPeerCreate(lib, 0xCB000001, "peer");
        ASSERT_TRUE(mpPeer);
    }
    _DUZ_PEER_CONTEXT* mpPeer = nullptr;
};

TEST_F(FilterPeerTest, CountsWhatAPeerHasWaiting)
{
    DuzFilterContext* const pFilter = Create({Fields{}});
    {
        DuzMainGuard guard(lib);
        lib->Params.un32ReceiveFifoSize = 10; // marks at 8 and 5
    }
    const auto offer = [&](int n) {
        while (n-- > 0)
            Offer(Message({}), mpPeer);
    };
    offer(8);
    EXPECT_FALSE(mpPeer->fRxHighWatermark);
    offer(1);
    EXPECT_TRUE(mpPeer->fRxHighWatermark);
    Offer(Message({.hAdapter = mpPeer->hPeer})); // as if from there, but made here
    EXPECT_EQ(mpPeer->un32NbRxPending, 9u);
    for (int i = 0; i < 4; ++i)
        Take(pFilter);
    EXPECT_TRUE(mpPeer->fRxHighWatermark);
    Take(pFilter);
    EXPECT_FALSE(mpPeer->fRxHighWatermark);
    EXPECT_EQ(mpPeer->un32NbRxPending, 4u);

    DuzMainGuard guard(lib);
    DuzFiltersFlushAdapter(lib, mpPeer, lib->Filters.Regular);
    EXPECT_EQ(mpPeer->un32NbRxPending, 0u);
    EXPECT_TRUE(pFilter->Queue.IsEmpty());
}

TEST_F(FilterPeerTest, TellsTheApplicationWhichMessagesWereTaken)
{
    DuzFilterContext* const pFilter = Create({Fields{}});
    static int snNbTaken;
    {
        DuzMainGuard guard(lib);
        lib->Params.pFctMsgTaken = [](void*, DUZ_LIB_HANDLE, DUZ_MSG_HANDLE) { ++snNbTaken; };
    }
    struct {
        std::uint32_t MsgId;
        std::uint32_t un32Format;
        bool fFromAdapter;
        bool fFromPeer;
        int nTold; // without and with adapters included
        int nToldWithAdapters;
    } const cases[] = {
        {0x07010001, 2, false, true, 1, 1}, {0x07010001, 1, false, true, 0, 1},
        {0x04010001, 2, true, true, 0, 1},  {0x02010001, 2, false, true, 0, 0},
        {0x020D0001, 2, false, true, 0, 0}, {0x07010001, 2, false, false, 0, 0},
    };
    for (const auto& test : cases) {
        for (const bool fInclude : {false, true}) {
            SCOPED_TRACE(testing::Message() << &test - cases << fInclude);
            {
                const DuzMainGuard guard(lib);
                lib->Params.fMsgTakenIncludeAdapters = fInclude;
                mpPeer->fIsAdapter = test.fFromAdapter;
            }
            for (const bool fNotify : {true, false}) {
                const DUZ_MSG_HANDLE hMsg = Message({.MsgId = test.MsgId});
                hMsg->un32Format = test.un32Format;
                Offer(hMsg, test.fFromPeer ? mpPeer : nullptr);
                snNbTaken = 0;
                Take(pFilter, fNotify);
                EXPECT_EQ(snNbTaken, !fNotify ? 0 : fInclude ? test.nToldWithAdapters : test.nTold);
            }
        }
    }
}

TEST_F(FilterTest, NumbersEventsAsTheyAreTaken)
{
    DuzFilterContext* const apFilters[] = {Create({Fields{}}), Create({Fields{}})};
    for (const std::uint32_t un32Serial : {70u, 30u})
        Offer({.MsgType = DUZ_MSG_TYPE_NOTIFICATION, .un32SerialNumber = un32Serial});
    const std::uint32_t un32First = Take(apFilters[1])->un32SerialNumber;
    EXPECT_EQ(Take(apFilters[0])->un32SerialNumber, un32First + 1);
    EXPECT_EQ(Take(apFilters[1])->un32SerialNumber, un32First + 2);
}

TEST_F(FilterTest, ANewQueuedCallbackLearnsWhatWaits)
{
    DuzFilterContext* const pFilter = Create({Fields{}});
    for (const std::uint32_t un32Id : {1u, 2u})
        Offer({.MsgId = un32Id});
    std::vector<std::uint32_t> told;
    _DUZ_FILTER_CALLBACK_PARAMS callbacks{};
    callbacks.pvFilterMsgQueuedContext = &told;
    callbacks.pFctFilterMsgQueued = [](void* pTold, DUZ_LIB_HANDLE, DUZ_FILTER_HANDLE,
                                       const _DUZ_MSG_QUEUED_INFO* pInfo) {
        static_cast<std::vector<std::uint32_t>*>(pTold)->push_back(pInfo->MsgId);
    };
    DuzMainGuard guard(lib);
    for (int i = 0; i < 2; ++i) // the second time it isn't new
        EXPECT_EQ(DuzFilterModify(lib, pFilter, 0, nullptr, &callbacks), DUZ_RESULT_API_OK);
    Offer({.MsgId = 3});
    EXPECT_EQ(told, (std::vector<std::uint32_t>{1, 2, 3}));
    EXPECT_EQ(Take(pFilter)->MsgId, 1u);
}

// --- Threads ---------------------------------------------------------------------------------------

class FilterWaitTest : public FilterFixture {
  public:
    DUZ_RESULT Wait(DuzFilterContext* pFilter, std::uint64_t un64DeadlineMs = DUZ_NO_DEADLINE)
    {
        DuzFilterUser user(pFilter);
        DuzMainGuard guard(lib);
        return DuzFilterWait(lib, pFilter, un64DeadlineMs);
    }
    void AwaitBlocked(DuzFilterContext* pFilter, std::uint32_t un32Nb)
    {
        for (;;) {
            {
                DuzMainGuard guard(lib);
                if (pFilter->un32NbBlocked == un32Nb && pFilter->un32NbWoken == 0)
                    return;
            }
            std::this_thread::yield();
        }
    }
};

TEST_F(FilterWaitTest, AWakeWithoutReadersStaysForTheNextCall)
{
    DuzFilterContext* const pFilter = Create({Fields{}});
    {
        DuzMainGuard guard(lib);
        DuzFilterWake(lib, pFilter, DUZ_RESULT_API_ADA_NOT_READY);
    }
    EXPECT_EQ(Wait(pFilter), DUZ_RESULT_API_ADA_NOT_READY);
    EXPECT_EQ(Wait(pFilter, 0), DUZ_RESULT_API_TIMEOUT);
    EXPECT_EQ(Wait(pFilter, DuzGetClock64() + 5), DUZ_RESULT_API_TIMEOUT);
    Offer();
    EXPECT_EQ(Wait(pFilter), DUZ_RESULT_API_OK);
}

TEST_F(FilterWaitTest, EachWakeReachesEveryBlockedReaderOnce)
{
    constexpr std::uint32_t READERS = 4;
    constexpr std::uint32_t WAKES = 300;
    DuzFilterContext* const pFilter = Create({Fields{}});
    std::atomic<std::uint32_t> un32NbWoken = 0;
    std::vector<std::jthread> readers;
    for (std::uint32_t i = 0; i < READERS; ++i)
        readers.emplace_back([&] {
            // A reader that comes back at once must not swallow the wake of one that hasn't run yet.
            for (std::uint32_t un32Nb = 0; un32Nb < WAKES; ++un32Nb) {
                EXPECT_EQ(Wait(pFilter), DUZ_RESULT_API_FILTER_AWAKENED);
                ++un32NbWoken;
            }
        });
    for (std::uint32_t i = 0; i < WAKES; ++i) {
        AwaitBlocked(pFilter, READERS);
        EXPECT_EQ(un32NbWoken, i * READERS);
        DuzMainGuard guard(lib);
        DuzFilterWake(lib, pFilter, DUZ_RESULT_API_FILTER_AWAKENED);
    }
    readers.clear();
    EXPECT_EQ(un32NbWoken, WAKES * READERS);
}

TEST_F(FilterWaitTest, ReadersMissNoMessage)
{
    constexpr std::uint32_t MESSAGES = 20000;
    DuzFilterContext* const pFilter = Create({Fields{}});
    std::atomic<std::uint32_t> un32Received = 0;
    std::vector<std::jthread> readers;
    for (int i = 0; i < 3; ++i)
        readers.emplace_back([&] {
            DUZ_MSG_HANDLE hMsg = nullptr;
            for (;;) {
                if (pFilter->Queue.Take(1, &hMsg) == 0) {
                    if (Wait(pFilter) != DUZ_RESULT_API_OK)
                        return;
                    continue;
                }
                DuzFilterUpdateMsgPopStats(lib, pFilter, hMsg, true);
                (void)DuzBufFree(lib, hMsg);
                ++un32Received;
            }
        });
    for (std::uint32_t i = 0; i < MESSAGES; ++i) {
        DuzMainGuard guard(lib);
        DUZ_MSG_HANDLE hMsg = Message({});
        DuzFilterBatch batch;
        DuzMsgDispatchToFilters(lib, nullptr, nullptr, &lib->Filters.Regular, i % 2 ? &batch : nullptr,
                                &hMsg);
        DuzFilterBatchSignal(lib, batch);
    }
    while (un32Received < MESSAGES)
        std::this_thread::yield();
    AwaitBlocked(pFilter, 3);
    DuzMainGuard guard(lib);
    DuzFilterWake(lib, pFilter, DUZ_RESULT_API_FILTER_AWAKENED);
    DuzMainRelease release(lib);
    readers.clear();
}

// One callback of a posting pass turns the other filter's off, whose message then is for a reader that
// already waits.
TEST_F(FilterWaitTest, AReaderGetsWhatWasMeantForACallback)
{
    struct Scene {
        FilterWaitTest* pTest;
        DuzFilterContext* pOther;
        std::jthread reader;
        std::atomic<DUZ_RESULT> result = 0;
    } scene{this, nullptr, {}};
    DuzFilterContext* const pFirst = Create({Fields{}});
    scene.pOther = Create({Fields{}});
    _DUZ_FILTER_CALLBACK_PARAMS callbacks{};
    callbacks.un32FilterMaxMsgPerCallback = 1;
    callbacks.pvFilterMsgReceivedContext = &scene;
    callbacks.pFctFilterMsgReceived = [](void* pContext, DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE,
                                         std::uint32_t* pun32NbMsg, DUZ_MSG_HANDLE* ahMsg) {
        Scene& s = *static_cast<Scene*>(pContext);
        EXPECT_EQ(DUZReleaseMsgEx(hLib, &ahMsg[0]), DUZ_RESULT_OK);
        *pun32NbMsg = 0;
        const _DUZ_FILTER_CALLBACK_PARAMS none{};
        EXPECT_EQ(DUZModifyMsgFilter(hLib, s.pOther, 0, nullptr, &none), DUZ_RESULT_API_OK);
        s.reader = std::jthread([&s] { s.result = s.pTest->Wait(s.pOther); });
        s.pTest->AwaitBlocked(s.pOther, 1);
    };
    {
        DuzMainGuard guard(lib); // both messages are there before the pass begins
        for (DuzFilterContext* const pFilter : {pFirst, scene.pOther})
            EXPECT_EQ(DuzFilterModify(lib, pFilter, 0, nullptr, &callbacks), DUZ_RESULT_API_OK);
        EXPECT_TRUE(Offer());
    }
    while (scene.result == 0)
        std::this_thread::yield();
    EXPECT_EQ(scene.result, DUZ_RESULT_API_OK);
    DuzMainGuard guard(lib); // the callback has returned
    DuzWaitNoMorePostingToFilters(lib);
}

TEST_F(FilterWaitTest, TwoThreadsDestroyAFilterThatOthersWaitOn)
{
    for (int i = 0; i < 100; ++i) {
        DuzFilterContext* const pFilter = Create({Fields{}});
        DuzFilterBatch batch;
        std::atomic<int> nDestroyed = 0;
        std::vector<std::jthread> threads;
        for (int r = 0; r < 2; ++r)
            threads.emplace_back([&] { EXPECT_EQ(Wait(pFilter), DUZ_RESULT_API_FILTER_AWAKENED); });
        AwaitBlocked(pFilter, 2);
        {
            // The receive path has the filter on its list while it gives the lock up.
            DuzMainGuard guard(lib);
            DUZ_MSG_HANDLE hMsg = Message({});
            DuzMsgPostToFilter(lib, nullptr, pFilter, &hMsg, &batch);
            EXPECT_EQ(batch.pFirst, pFilter);
        }
        for (int d = 0; d < 2; ++d)
            threads.emplace_back([&, hFilter = pFilter]() mutable {
                nDestroyed += !DuzFailed(DUZDestroyMsgFilterEx(lib, &hFilter));
            });
        threads.clear();
        EXPECT_EQ(nDestroyed, 1);
        EXPECT_FALSE(batch.pFirst || batch.pLast);
    }
}

} // namespace
