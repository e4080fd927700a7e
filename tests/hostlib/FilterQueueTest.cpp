#include "FilterQueue.h"

#include <gtest/gtest.h>

#include <memory>
#include <thread>
#include <vector>

namespace {

struct TestMsg {
    DuzBufHeader Buffer{};
    _DUZ_MSG_HEADER Msg{};
};
static_assert(offsetof(TestMsg, Msg) == sizeof(DuzBufHeader));

class FilterQueueTest : public testing::Test {
  protected:
    DUZ_MSG_HANDLE Append(DUZ_ADAPTER_HANDLE hAdapter, std::uint32_t un32Serial)
    {
        mMessages.push_back(std::make_unique<TestMsg>());
        _DUZ_MSG_HEADER& msg = mMessages.back()->Msg;
        msg.hAdapter = hAdapter;
        msg.un32SerialNumber = un32Serial;
        mQueue.Append(&msg);
        return &msg;
    }
    std::vector<std::uint32_t> TakeSerials(std::uint32_t un32Max)
    {
        std::vector<DUZ_MSG_HANDLE> messages(un32Max);
        messages.resize(mQueue.Take(un32Max, messages.data()));
        std::vector<std::uint32_t> serials;
        for (const DUZ_MSG_HANDLE hMsg : messages)
            serials.push_back(hMsg->un32SerialNumber);
        return serials;
    }

    using Serials = std::vector<std::uint32_t>;
    DuzFilterQueue mQueue;
    std::vector<std::unique_ptr<TestMsg>> mMessages;
};

TEST_F(FilterQueueTest, KeepsTheOrderOverBothParts)
{
    for (std::uint32_t i = 1; i <= 3; ++i)
        Append(1, i);
    EXPECT_EQ(TakeSerials(1), Serials{1});
    Append(1, 4);
    EXPECT_EQ(TakeSerials(1), Serials{2});
    EXPECT_FALSE(mQueue.IsEmpty());
    EXPECT_EQ(TakeSerials(9), (Serials{3, 4}));
    EXPECT_TRUE(mQueue.IsEmpty());
    EXPECT_EQ(mQueue.TotalAppended(), 4u);
}

TEST_F(FilterQueueTest, RemovesOnePeerAndKeepsTheOthersInOrder)
{
    for (const DUZ_ADAPTER_HANDLE hOther : {7u, 0u}) { // a part, then all
        for (std::uint32_t i = 1; i <= 6; ++i)
            Append(i % 2 ? 7 : 8, i);
        EXPECT_EQ(TakeSerials(1), Serials{1}); // so that the messages lie in both parts
        Append(7, 7);

        Serials removed;
        for (DUZ_MSG_HANDLE hMsg = mQueue.Remove(hOther); hMsg; hMsg = DuzBufHeaderOf(hMsg)->hNext)
            removed.push_back(hMsg->un32SerialNumber);
        EXPECT_EQ(removed, hOther ? (Serials{3, 5, 7}) : (Serials{2, 3, 4, 5, 6, 7}));
        EXPECT_EQ(mQueue.Count(), hOther ? 3u : 0u);

        Append(8, 8); // the tail must be right after the last message was removed
        EXPECT_EQ(TakeSerials(9), hOther ? (Serials{2, 4, 6, 8}) : Serials{8});
    }
}

TEST_F(FilterQueueTest, KnowsTheHighestCount)
{
    std::atomic<std::uint32_t> un32Maximum = 0;
    const auto append = [&](int n) {
        while (n-- > 0) {
            Append(1, 1);
            mQueue.RaiseMaximum(un32Maximum);
        }
    };
    append(3);
    EXPECT_EQ(TakeSerials(2).size(), 2u);
    append(2);
    EXPECT_EQ(un32Maximum, 3u);
    append(2);
    EXPECT_EQ(un32Maximum, 5u);
}

// Senders and receivers as the library runs them: each receiver must see each sender's messages in order,
// and every message must arrive once.
TEST_F(FilterQueueTest, ManySendersAndReceivers)
{
    constexpr std::uint32_t SENDERS = 3;
    constexpr std::uint32_t RECEIVERS = 3;
    constexpr std::uint32_t PER_SENDER = 30000;
    std::vector<TestMsg> messages(SENDERS * PER_SENDER);
    std::atomic<std::uint32_t> un32Received = 0;
    std::atomic<bool> fOrdered = true;
    std::atomic<bool> fCountSane = true;

    std::vector<std::jthread> threads;
    for (std::uint32_t s = 0; s < SENDERS; ++s)
        threads.emplace_back([&, s] {
            for (std::uint32_t i = 0; i < PER_SENDER; ++i) {
                _DUZ_MSG_HEADER& msg = messages[s * PER_SENDER + i].Msg;
                msg.hAdapter = s;
                msg.un32SerialNumber = i + 1;
                mQueue.Append(&msg);
            }
        });
    for (std::uint32_t r = 0; r < RECEIVERS; ++r)
        threads.emplace_back([&, r] {
            std::uint32_t aun32Last[SENDERS] = {};
            DUZ_MSG_HANDLE ahMsg[16];
            while (un32Received < messages.size()) {
                const std::uint32_t un32Nb = mQueue.Take(r + 1, ahMsg);
                if (mQueue.Count() > messages.size())
                    fCountSane = false;
                for (std::uint32_t i = 0; i < un32Nb; ++i) {
                    std::uint32_t& un32Last = aun32Last[ahMsg[i]->hAdapter];
                    if (ahMsg[i]->un32SerialNumber <= un32Last)
                        fOrdered = false;
                    un32Last = ahMsg[i]->un32SerialNumber;
                }
                un32Received += un32Nb;
            }
        });
    threads.clear();
    EXPECT_EQ(un32Received, messages.size());
    EXPECT_EQ(mQueue.TotalTaken(), messages.size());
    EXPECT_TRUE(fOrdered);
    EXPECT_TRUE(fCountSane);
    EXPECT_TRUE(mQueue.IsEmpty());
}

} // namespace
