#include "LibContext.h"
#include "LocalMessages.h"

#include <functional>
#include <mutex>

namespace {

// A callback filter whose callback is a function of the test. It records what it got.
struct Posted {
    using Action = std::function<void(std::uint32_t* io_pun32Nb, DUZ_MSG_HANDLE* io_ahMsg)>;

    Posted(DUZ_LIB_HANDLE in_hLib, std::uint32_t un32Group, std::uint32_t un32Max = 16, Action in_Action = {},
           std::uint32_t un32DelayMs = 0)
        : hLib(in_hLib), hFilter(OpenFilter(in_hLib, un32Group)), action(std::move(in_Action))
    {
        SetCallback(hLib, hFilter, Receive, this, un32Max, un32DelayMs);
    }

    static void Receive(void* pContext, DUZ_LIB_HANDLE hLib, DUZ_FILTER_HANDLE, std::uint32_t* io_pun32Nb,
                        DUZ_MSG_HANDLE* io_ahMsg)
    {
        auto* const pThis = static_cast<Posted*>(pContext);
        const std::uint32_t un32Nb = *io_pun32Nb;
        for (std::uint32_t i = 0; i < un32Nb; ++i) {
            const std::uint64_t un64Value = TakeValue(hLib, &io_ahMsg[i]);
            const std::lock_guard guard(pThis->mutex);
            pThis->values.push_back(un64Value);
        }
        *io_pun32Nb = 0;
        if (pThis->action)
            pThis->action(io_pun32Nb, io_ahMsg);
        const std::lock_guard guard(pThis->mutex);
        pThis->calls.push_back(un32Nb);
    }

    std::size_t NbValues()
    {
        const std::lock_guard guard(mutex);
        return values.size();
    }
    std::size_t NbCalls()
    {
        const std::lock_guard guard(mutex);
        return calls.size();
    }

    DUZ_LIB_HANDLE hLib;
    DUZ_FILTER_HANDLE hFilter;
    Action action;
    std::mutex mutex;
    std::vector<std::uint64_t> values;
    std::vector<std::uint32_t> calls;
};

// Keeps the posting thread inside a callback, so that the next pass finds all that a test has prepared.
class Gate {
  public:
    explicit Gate(DUZ_LIB_HANDLE hLib)
        : mPosted(hLib, 0x07FF, 1, [this](std::uint32_t*, DUZ_MSG_HANDLE*) {
              mfInside = true;
              mfOpen.wait(false);
          })
    {
        SendValue(hLib, 1, 0x07FF);
        EXPECT_TRUE(Await([this] { return mfInside.load(); }));
    }
    void Open()
    {
        mfOpen = true;
        mfOpen.notify_all();
    }

  private:
    std::atomic<bool> mfInside = false;
    std::atomic<bool> mfOpen = false;
    Posted mPosted;
};

} // namespace

TEST(PostingThread, HandsOverInBatches)
{
    OpenLibrary lib;
    Gate gate(lib);
    Posted posted(lib, TEST_GROUP, 2);
    for (std::uint64_t i = 1; i <= 5; ++i)
        SendValue(lib, i);
    gate.Open();
    ASSERT_TRUE(Await([&] { return posted.NbCalls() == 3; }));
    EXPECT_EQ(posted.calls, (std::vector<std::uint32_t>{2, 2, 1}));
    EXPECT_EQ(posted.values, (std::vector<std::uint64_t>{1, 2, 3, 4, 5}));
}

TEST(PostingThread, CallsBackWhenATimerRunsOut)
{
    OpenLibrary lib;
    const auto start = std::chrono::steady_clock::now();
    Posted posted(lib, TEST_GROUP, 1, {}, 20);
    ASSERT_TRUE(Await([&] { return posted.NbCalls() >= 6; }));
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(95));
    EXPECT_EQ(posted.calls[5], 0u);
    EXPECT_EQ(DUZDestroyMsgFilterEx(lib, &posted.hFilter), DUZ_RESULT_API_OK);
}

TEST(PostingThread, SendsWhatACallbackLeavesAlsoUnderConstantLoad)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hReplies = OpenFilter(lib, 0x0702);
    std::uint64_t un64Replies = 0;
    // Each callback makes the next one necessary: no pass is ever idle.
    Posted posted(lib, TEST_GROUP, 4, [&](std::uint32_t* io_pun32Nb, DUZ_MSG_HANDLE* io_ahMsg) {
        io_ahMsg[0] = NewMsg(lib, 1);
        io_ahMsg[1] = NewMsg(lib, ++un64Replies, 0x0702);
        *io_pun32Nb = 2;
    });
    SendValue(lib, 1);
    for (std::uint64_t i = 1; i <= 200; ++i)
        ASSERT_EQ(ReceiveValue(lib, hReplies, 20'000), i);

    // Nor does constant load keep a filter from being changed or destroyed.
    for (const std::uint32_t un32Max : {8u, 16u})
        SetCallback(lib, posted.hFilter, Posted::Receive, &posted, un32Max);
    EXPECT_FALSE(DuzFailed(DUZDestroyMsgFilterEx(lib, &posted.hFilter)));
}

TEST(PostingThread, ServesMoreBusyFiltersThanAPassTakes)
{
    OpenLibrary lib;
    constexpr std::uint32_t NB_FILTERS = 12;
    std::vector<std::unique_ptr<Posted>> posted;
    Gate gate(lib);
    for (std::uint32_t i = 0; i < NB_FILTERS; ++i) {
        const std::uint32_t un32Group = TEST_GROUP + i;
        // They never run out of messages.
        posted.push_back(std::make_unique<Posted>(
            lib, un32Group, 1, [&lib, un32Group](std::uint32_t* io_pun32Nb, DUZ_MSG_HANDLE* io_ahMsg) {
                io_ahMsg[0] = NewMsg(lib, 1, un32Group);
                *io_pun32Nb = 1;
            }));
        SendValue(lib, 1, un32Group);
    }
    gate.Open();
    for (const auto& pPosted : posted)
        EXPECT_TRUE(Await([&] { return pPosted->NbCalls() >= 3; }));
    for (const auto& pPosted : posted)
        EXPECT_FALSE(DuzFailed(DUZDestroyMsgFilterEx(lib, &pPosted->hFilter)));
}

TEST(PostingThread, CallbackMayDestroyAndChangeFiltersOfTheSamePass)
{
    OpenLibrary lib;
    Gate gate(lib);
    Posted* pSecond = nullptr;
    Posted* pThird = nullptr;
    Posted* pFirst = nullptr;
    Posted first(lib, 0x0701, 4, [&](std::uint32_t* io_pun32Nb, DUZ_MSG_HANDLE* io_ahMsg) {
        EXPECT_FALSE(DuzFailed(DUZDestroyMsgFilterEx(lib, &pSecond->hFilter)));
        SetCallback(lib, pThird->hFilter, nullptr, nullptr);
        io_ahMsg[0] = NewMsg(lib, 99, 0x0704);
        *io_pun32Nb = 1;
        EXPECT_FALSE(DuzFailed(DUZDestroyMsgFilterEx(lib, &pFirst->hFilter)));
    });
    Posted second(lib, 0x0702);
    Posted third(lib, 0x0703);
    pFirst = &first;
    pSecond = &second;
    pThird = &third;
    DUZ_FILTER_HANDLE hReplies = OpenFilter(lib, 0x0704);
    for (const std::uint32_t un32Group : {0x0701, 0x0702, 0x0703}) {
        SendValue(lib, 1, un32Group);
        SendValue(lib, 2, un32Group);
    }
    gate.Open();
    EXPECT_EQ(ReceiveValue(lib, hReplies, 20'000), 99u);
    EXPECT_EQ(first.NbCalls(), 1u);
    EXPECT_EQ(second.NbCalls(), 0u);
    EXPECT_EQ(third.NbCalls(), 0u);
    // What the pass had taken for the third waits for a receive call now.
    EXPECT_EQ(ReceiveValue(lib, third.hFilter), 1u);
    EXPECT_EQ(ReceiveValue(lib, third.hFilter), 2u);
    EXPECT_EQ(NbAllocated(lib), 0u);
}
