// Instances that talk to each other at full load.
#include "StreamOwner.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

namespace {

// Every message as large as its number says, which the other side can check.
std::size_t SizeOf(std::uint32_t in_un32Number)
{
    const std::size_t aSizes[] = {96, 100, 1000, 64, 5000, 96, 70000, 200};
    return aSizes[in_un32Number % 8] + in_un32Number % 3;
}

void SendAll(StreamOwner& io_Owner, DUZ_GW_PEER_HANDLE in_hPeer, std::uint32_t in_un32Count)
{
    std::uint32_t un32Delivered = 0;
    for (std::uint32_t i = 0; i < in_un32Count;) {
        const std::uint32_t un32Room = DuzGwLibCanSendMsg(io_Owner.Lib(), in_hPeer, &un32Delivered);
        if (un32Room == 0) {
            const int nReady = io_Owner.nReady;
            if (DuzGwLibCanSendMsg(io_Owner.Lib(), in_hPeer, &un32Delivered) == 0)
                io_Owner.Wait([&] { return io_Owner.nReady != nReady; });
            continue;
        }
        std::vector<Bytes> Some;
        for (std::uint32_t n = std::min({un32Room, in_un32Count - i, 1 + i % 4}); n > 0; --n, ++i)
            Some.push_back(Pattern(SizeOf(i), i));
        EXPECT_EQ(io_Owner.Send(in_hPeer, Some), DUZ_RESULT_OK);
    }
}

struct Pair {
    Pair()
    {
        hAtA = A.Find(B.AcceptPort(), 1);
        EXPECT_TRUE(A.WaitUp(hAtA));
        EXPECT_TRUE(B.Wait([&] { return !B.States.empty(); }));
        hAtB = B.FirstPeer();
    }
    StreamOwner A{Family::Hosts, 100};
    StreamOwner B{Family::Hosts, 1};
    DUZ_GW_PEER_HANDLE hAtA = 0;
    DUZ_GW_PEER_HANDLE hAtB = 0;
};

TEST(Traffic, ArrivesWholeAndInOrderBothWays)
{
    constexpr std::uint32_t COUNT = 5000;
    Pair pair;
    std::thread other([&] { SendAll(pair.B, pair.hAtB, COUNT); });
    SendAll(pair.A, pair.hAtA, COUNT);
    other.join();
    for (StreamOwner* const pOwner : {&pair.A, &pair.B}) {
        ASSERT_TRUE(pOwner->Wait([&] { return pOwner->Received.size() == COUNT; }));
        for (std::uint32_t i = 0; i < COUNT; ++i)
            ASSERT_TRUE(pOwner->Received[i] == Pattern(SizeOf(i), i)) << i;
    }
}

// As applications do that pause a peer when too much waits and resume it when some of that is taken.
TEST(Traffic, KeepsItsOrderWhilePausesBeginAndEnd)
{
    constexpr std::uint32_t COUNT = 8000;
    Pair pair;
    pair.B.OnBatch = [&](DUZ_GW_PEER_HANDLE hPeer, DUZ_GW_CLOSE_FLAG*) {
        DuzGwLibPausePeer(pair.B.Lib(), hPeer, true);
    };
    std::atomic<bool> fStop = false;
    std::thread resuming([&] {
        while (!fStop)
            DuzGwLibPausePeer(pair.B.Lib(), pair.hAtB, false);
    });
    SendAll(pair.A, pair.hAtA, COUNT);
    EXPECT_TRUE(pair.B.Wait([&] { return pair.B.Received.size() == COUNT; }));
    fStop = true;
    resuming.join();
    for (std::uint32_t i = 0; i < pair.B.Received.size(); ++i)
        ASSERT_TRUE(pair.B.Received[i] == Pattern(SizeOf(i), i)) << i;
}

// The owners find what was not freed, or freed twice.
TEST(Traffic, EndsCleanlyAtAnyMoment)
{
    for (int round = 0; round < 20; ++round) {
        Pair pair;
        const auto flood = [](StreamOwner& Owner, DUZ_GW_PEER_HANDLE hPeer, const std::atomic<bool>& fStop) {
            std::uint32_t un32Delivered = 0;
            while (!fStop) {
                // With room for one, the library would keep that one and refuse the other.
                if (DuzGwLibCanSendMsg(Owner.Lib(), hPeer, &un32Delivered) >= 2)
                    Owner.Send(hPeer, {Pattern(96, 1), Pattern(30000, 2)});
                else
                    std::this_thread::yield();
            }
        };
        std::atomic<bool> fStopA = false;
        std::atomic<bool> fStopB = false;
        std::thread atA(flood, std::ref(pair.A), pair.hAtA, std::cref(fStopA));
        std::thread atB(flood, std::ref(pair.B), pair.hAtB, std::cref(fStopB));
        pair.B.Wait([&] { return pair.B.Received.size() > static_cast<std::size_t>(round) * 5; });
        // B's application stops sending, as it must before it destroys the instance; A's goes on.
        fStopB = true;
        atB.join();
        pair.B.Destroy();
        EXPECT_TRUE(pair.A.WaitUp(pair.hAtA, false));
        fStopA = true;
        atA.join();
    }
}

} // namespace
