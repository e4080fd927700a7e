// What the library writes, and what it tells its owner about it.
#include "StreamOwner.h"

#include <gtest/gtest.h>

#include <chrono>

namespace {

std::vector<Bytes> Messages(std::size_t in_Count, std::size_t in_Size = 100)
{
    std::vector<Bytes> result;
    for (std::uint32_t i = 0; i < in_Count; ++i)
        result.push_back(Pattern(in_Size, i));
    return result;
}

// An adapter that answers on two addresses, so that it has two paths.
struct TwoPaths {
    explicit TwoPaths(const std::function<void(_DUZ_GW_LIB_PARAMS&)>& in_Adjust = {})
        : Owner(Family::Adapters, 100, in_Adjust), Port0("127.0.0.2"), Port1("127.0.0.3", Port0.Port()),
          hPeer(Owner.Find(Port0.Port(), 1, "127.0.0.2", "127.0.0.3")), Gw0(Port0.Accept()),
          Gw1(Port1.Accept())
    {
        Gw0.Send(Bytes(4, 1));
        Gw1.Send(Bytes(4, 1));
        EXPECT_TRUE(Owner.WaitUp(hPeer, true, true));
    }
    StreamOwner Owner;
    Listener Port0;
    Listener Port1;
    DUZ_GW_PEER_HANDLE hPeer;
    FarEnd Gw0;
    FarEnd Gw1;
};

// The next message that an adapter gets; polls are blocks that begin with 0.
Bytes NextImage(FarEnd& io_Far, std::size_t in_Size)
{
    for (;;) {
        Bytes Start = io_Far.Receive(92);
        if (LoadBe32(Start.data()) != 0) {
            Append(Start, io_Far.Receive(in_Size - 92));
            return Start;
        }
        io_Far.Send(Bytes(64, 0xFF));
    }
}

TEST(TxStream, HostsGetBatchesOfFifteen)
{
    StreamOwner owner(Family::Hosts, 100);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port());
    FarEnd far = listener.Accept();
    far.Receive(444);
    EXPECT_TRUE(owner.WaitUp(hPeer));
    const std::vector<Bytes> All = Messages(20);
    EXPECT_EQ(owner.Send(hPeer, All), DUZ_RESULT_OK);
    EXPECT_EQ(far.ReceiveBatch(), std::vector<Bytes>(All.begin(), All.begin() + 15));
    EXPECT_EQ(far.ReceiveBatch(), std::vector<Bytes>(All.begin() + 15, All.end()));

    // A poll is answered, perhaps after one of the library's own.
    far.Send(Bytes(64, 0));
    Bytes Unit = far.Receive(64);
    if (Unit == Bytes(64, 0))
        Unit = far.Receive(64);
    EXPECT_EQ(Unit, Bytes(64, 0xFF));
}

// Messages that follow each other closely wait for more of them, but not when the owner closes.
TEST(TxStream, WhatWasSentLeavesBeforeTheEnd)
{
    for (int i = 0; i < 20; ++i) {
        StreamOwner owner(Family::Hosts, 100);
        Listener listener;
        const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port());
        FarEnd far = listener.Accept();
        far.Receive(444);
        EXPECT_TRUE(owner.WaitUp(hPeer));
        for (const Bytes& Message : Messages(5))
            EXPECT_EQ(owner.Send(hPeer, {Message}), DUZ_RESULT_OK);
        owner.Destroy();
        std::size_t nGot = 0;
        while (nGot < 5)
            nGot += far.ReceiveBatch().size();
    }
}

TEST(TxStream, BothPathsCarryTheFirstMessageThenOne)
{
    TwoPaths t;
    const std::vector<Bytes> All = Messages(3);
    EXPECT_EQ(t.Owner.Send(t.hPeer, {All[0]}), DUZ_RESULT_OK);
    EXPECT_EQ(NextImage(t.Gw0, 100), All[0]);
    EXPECT_EQ(NextImage(t.Gw1, 100), All[0]);
    EXPECT_EQ(t.Owner.Send(t.hPeer, {All[1]}), DUZ_RESULT_OK);
    EXPECT_EQ(NextImage(t.Gw0, 100), All[1]);

    // After its loss the other one takes over.
    t.Gw0.Close();
    EXPECT_TRUE(t.Owner.WaitUp(t.hPeer, false, true));
    EXPECT_EQ(t.Owner.Send(t.hPeer, {All[2]}), DUZ_RESULT_OK);
    EXPECT_EQ(NextImage(t.Gw1, 100), All[2]) << "and has seen nothing in between";
}

// Until the owner has heard of the loss it can't tell what has to be sent again.
TEST(TxStream, TakesNothingNewWhileAPathCloses)
{
    TwoPaths t;
    const auto room = [&] {
        std::uint32_t un32Delivered = 0;
        return DuzGwLibCanSendMsg(t.Owner.Lib(), t.hPeer, &un32Delivered);
    };
    std::uint32_t un32Room = 1;
    t.Owner.OnBatch = [&](DUZ_GW_PEER_HANDLE hPeer, DUZ_GW_CLOSE_FLAG*) {
        DuzGwLibForceDisconnect(t.Owner.Lib(), hPeer, true, false);
        un32Room = room();
    };
    t.Gw0.Send(Batch({Pattern(50, 1)}));
    EXPECT_TRUE(t.Owner.Wait([&] { return t.Owner.nReady == 1; }));
    EXPECT_EQ(un32Room, 0u);
    EXPECT_EQ(room(), 255u);
    EXPECT_TRUE(t.Owner.WaitUp(t.hPeer, false, true));
}

// The path that loses the choice is in the middle of a message: the stream would break if it left that out.
TEST(TxStream, APathFinishesWhatItBegan)
{
    TwoPaths t([](_DUZ_GW_LIB_PARAMS& Params) { Params.Redundancy.un32PollDelayMs = 100; });
    const Bytes Large = Pattern(2'000'000, 1);
    const Bytes Second = Pattern(200, 2);
    EXPECT_EQ(t.Owner.Send(t.hPeer, {Large}), DUZ_RESULT_OK);
    EXPECT_EQ(NextImage(t.Gw0, Large.size()), Large);
    // gw0 is told to carry the messages while gw1 still holds half of the first one.
    {
        const DuzGwGuard guard(t.Owner.Lib());
        DuzGwLibFindPeer(t.Owner.Lib(), t.hPeer)->TxQueue.un8ActiveGateway = 0;
    }
    EXPECT_EQ(t.Owner.Send(t.hPeer, {Second}), DUZ_RESULT_OK);
    EXPECT_EQ(NextImage(t.Gw0, 200), Second);
    EXPECT_EQ(NextImage(t.Gw1, Large.size()), Large);
    EXPECT_EQ(LoadBe32(t.Gw1.Receive(92).data()), 0u) << "then only polls";
}

TEST(TxStream, AFullQueueRefusesAndTellsWhenThereIsRoom)
{
    StreamOwner owner(Family::Hosts, 100, NoPolls);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port());
    FarEnd far = listener.Accept();
    far.Receive(444);
    EXPECT_TRUE(owner.WaitUp(hPeer));

    std::uint32_t un32Delivered = 0;
    // There is none while the owner is being told that the path is up.
    EXPECT_TRUE(owner.Wait([&] { return DuzGwLibCanSendMsg(owner.Lib(), hPeer, &un32Delivered) == 255; }));
    const int nReady = owner.nReady;

    // The far end reads nothing: the socket fills, then the queue.
    std::vector<Bytes> Sent;
    while (DuzGwLibCanSendMsg(owner.Lib(), hPeer, &un32Delivered) > 0) {
        Sent.push_back(Pattern(50000, static_cast<std::uint32_t>(Sent.size())));
        ASSERT_EQ(owner.Send(hPeer, {Sent.back()}), DUZ_RESULT_OK);
    }
    EXPECT_EQ(owner.Send(hPeer, {Pattern(10, 0)}), DUZ_RESULT_OUT_OF_RESOURCE);
    EXPECT_EQ(owner.nReady, nReady);

    std::vector<Bytes> Got;
    while (Got.size() < Sent.size()) {
        for (Bytes& Image : far.ReceiveBatch())
            Got.push_back(std::move(Image));
    }
    EXPECT_TRUE(Got == Sent);
    EXPECT_TRUE(owner.Wait([&] { return owner.nReady == nReady + 1; }));
    EXPECT_TRUE(owner.Wait([&] { return DuzGwLibCanSendMsg(owner.Lib(), hPeer, &un32Delivered) == 255; }));
    EXPECT_EQ(owner.Send(hPeer + 1, {Pattern(10, 0)}), DUZ_RESULT_NOT_ACCESSIBLE);
}

TEST(TxStream, TellsWhatCanNotBeLostAnyMore)
{
    StreamOwner owner(Family::Hosts, 100);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port());
    FarEnd far = listener.Accept();
    far.Receive(444);
    EXPECT_TRUE(owner.WaitUp(hPeer));
    // Only what is queued after the owner has been told of the path counts; what is read comes later still.
    far.Send(Batch({Pattern(10, 0)}));
    EXPECT_TRUE(owner.Wait([&] { return !owner.Received.empty(); }));
    std::uint32_t un32Delivered = 0;
    const auto send = [&](std::uint32_t un32First, std::uint32_t un32Count) {
        for (std::uint32_t i = 0; i < un32Count; ++i) {
            EXPECT_EQ(owner.Send(hPeer, {Pattern(50000, i)}, un32First + i), DUZ_RESULT_OK);
            EXPECT_EQ(far.ReceiveBatch().size(), 1u);
        }
        EXPECT_TRUE(
            owner.Wait([&] { return DuzGwLibCanSendMsg(owner.Lib(), hPeer, &un32Delivered) == 255; }));
    };
    send(100, 5);
    EXPECT_EQ(un32Delivered, 0u);
    send(105, 15);
    EXPECT_GE(un32Delivered, 100u);
    EXPECT_LT(un32Delivered, 119u - 262140 / 50000) << "both ends' buffers may hold that much";
}

TEST(TxStream, APollDelayOfZeroMeansNoPolls)
{
    TwoPaths t(NoPolls);
    EXPECT_EQ(t.Owner.Send(t.hPeer, {Pattern(100, 1)}), DUZ_RESULT_OK);
    // Without polls a loss would go unnoticed, so both carry everything.
    EXPECT_EQ(t.Gw0.Receive(100), Pattern(100, 1));
    EXPECT_EQ(t.Gw1.Receive(100), Pattern(100, 1));
    EXPECT_TRUE(t.Gw0.IsQuiet(0));
}

TEST(TxStream, ASilentPeerIsMissedAndAPausedOneIsNot)
{
    TwoPaths t([](_DUZ_GW_LIB_PARAMS& Params) { Params.Redundancy.un32PollDelayMs = 10; });
    const auto silence = [&](std::size_t path) {
        const DuzGwGuard guard(t.Owner.Lib());
        return DuzGwLibTcpSilenceMs(*DuzGwLibFindPeer(t.Owner.Lib(), t.hPeer), path, DuzGetClock64());
    };
    // gw1 answers every poll, gw0 none.
    while (silence(0) < 300) {
        t.Gw1.Receive(92);
        t.Gw1.Send(Bytes(64, 0xFF));
    }
    EXPECT_LT(silence(1), silence(0));
    DuzGwLibPausePeer(t.Owner.Lib(), t.hPeer, true);
    EXPECT_EQ(silence(0), 0u);
    DuzGwLibPausePeer(t.Owner.Lib(), t.hPeer, false);
    EXPECT_LT(silence(0), 300u) << "the answers may still lie unread";
}

} // namespace
