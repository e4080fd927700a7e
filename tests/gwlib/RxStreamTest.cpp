// What the library makes of the bytes that a peer sends.
#include "StreamOwner.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

namespace {

struct Connected {
    explicit Connected(Family in_Family = Family::Hosts) : Owner(in_Family, 1)
    {
        if (in_Family == Family::Adapters) {
            Owner.Find(Port.Port());
            Far = Port.Accept();
            Far.Send(Bytes(4, 7));
        } else {
            Far = FarEnd::Connect(Owner.AcceptPort());
            Far.Send(HostOpening(100));
        }
        EXPECT_TRUE(Owner.Wait([&] { return !Owner.States.empty(); }));
        hPeer = Owner.FirstPeer();
        // The first poll, lest the far end resets the connection when it closes with something unread.
        Far.Receive(in_Family == Family::Adapters ? 92 : 64);
    }
    StreamOwner Owner;
    Listener Port;
    FarEnd Far;
    DUZ_GW_PEER_HANDLE hPeer = 0;
};

TEST(RxStream, GivesABatchInOneCall)
{
    Connected c;
    const std::vector<Bytes> Images(15, Bytes{9});
    Bytes Stream = Batch(Images);
    // In two pieces that cut the header.
    c.Far.Send(Bytes(Stream.begin(), Stream.begin() + 10));
    c.Far.Send(Bytes(Stream.begin() + 10, Stream.end()));
    EXPECT_TRUE(c.Owner.Wait([&] { return !c.Owner.Received.empty(); }));
    EXPECT_EQ(c.Owner.Received, Images);
    EXPECT_EQ(c.Owner.BatchSizes, std::vector<std::size_t>{15});
}

// Small and large messages, polls between the batches, cut at any place.
TEST(RxStream, DoesNotCareHowTheBytesAreCut)
{
    std::mt19937 random(20261225);
    std::vector<Bytes> Sent;
    Bytes Stream;
    for (std::uint32_t i = 0; i < 15; ++i) {
        std::vector<Bytes> Images(1 + random() % 15);
        for (Bytes& Image : Images) {
            const std::size_t aSizes[] = {1, 96, 1000, 8192, 65536, 300000};
            Image = Pattern(aSizes[random() % 6] + random() % 50, static_cast<std::uint32_t>(Sent.size()));
            Sent.push_back(Image);
        }
        Append(Stream, Batch(Images));
        if (i % 7 == 0)
            Append(Stream, Bytes(64, i % 2 ? 0xFF : 0x00));
    }
    // Connected only now: the far end answers no polls, so it must not keep the library waiting.
    Connected c;
    for (std::size_t done = 0; done < Stream.size();) {
        const std::size_t piece =
            std::min<std::size_t>(1 + random() % (random() % 2 ? 100 : 200000), Stream.size() - done);
        const auto begin = Stream.begin() + static_cast<std::ptrdiff_t>(done);
        c.Far.Send(Bytes(begin, begin + static_cast<std::ptrdiff_t>(piece)));
        done += piece;
    }
    EXPECT_TRUE(c.Owner.Wait([&] { return c.Owner.Received.size() == Sent.size(); }));
    EXPECT_TRUE(c.Owner.Received == Sent);
}

TEST(RxStream, ClosesOnWhatCannotBe)
{
    const auto header = [](std::uint32_t un32Count, std::uint32_t un32Size) {
        Bytes Header(64, 0);
        StoreBe32(Header.data(), un32Count);
        StoreBe32(&Header[4], un32Size);
        return Header;
    };
    const std::pair<Bytes, const char*> Cases[] = {
        {header(16, 1), "claiming 16 messages inside"},
        {header(0xFFFFFFFE, 1), "claiming -2 messages inside"},
        {header(1, 0), "gw0 (message size 0)"},
        {header(1, 0x400000), "gw0 (message size 4194304, max allowed 4194304)"},
    };
    for (const auto& [Header, pszError] : Cases) {
        Connected c;
        // What came whole before it still counts.
        Bytes Stream = Batch({Pattern(50, 1)});
        Append(Stream, Header);
        Append(Stream, Bytes(1000, 3));
        c.Far.Send(Stream);
        EXPECT_TRUE(c.Owner.HasError(pszError));
        EXPECT_TRUE(c.Owner.WaitUp(c.hPeer, false));
        EXPECT_EQ(c.Owner.StateOf(c.hPeer).un32Cause, DUZ_GW_CAUSE_PROTOCOL_ERROR);
        EXPECT_EQ(c.Owner.Received.size(), 1u);
        EXPECT_TRUE(c.Far.IsClosed());
    }
}

TEST(RxStream, TakesNoMemoryForMessagesThatDoNotCome)
{
    Connected c;
    Bytes Header(64, 0);
    StoreBe32(Header.data(), 15);
    for (std::size_t i = 0; i < 15; ++i)
        StoreBe32(&Header[4 + 4 * i], DUZ_GW_MAX_MSG_SIZE);
    c.Far.Send(Header);
    c.Far.Close();
    EXPECT_TRUE(c.Owner.WaitUp(c.hPeer, false));
    EXPECT_EQ(c.Owner.LargestAllocation, 0u);
}

// The peer may count them as delivered. What came of the last one is freed, as the owner finds out.
TEST(RxStream, HandsOverTheWholeMessagesOfAHalfBatch)
{
    Connected c;
    Bytes Stream = Batch({Pattern(50, 1), Pattern(50, 2)});
    Append(Stream, Batch({Pattern(50, 3), Pattern(20000, 4)}));
    Stream.resize(Stream.size() - 1);
    c.Far.Send(Stream);
    c.Far.Close();
    EXPECT_TRUE(c.Owner.WaitUp(c.hPeer, false));
    EXPECT_EQ(c.Owner.Received, (std::vector{Pattern(50, 1), Pattern(50, 2), Pattern(50, 3)}));
    EXPECT_EQ(c.Owner.StateOf(c.hPeer).un32Cause, DUZ_GW_CAUSE_CLOSED);
}

TEST(RxStream, LetsTheOwnerClose)
{
    Connected c;
    c.Owner.OnBatch = [](DUZ_GW_PEER_HANDLE, DUZ_GW_CLOSE_FLAG* out_pfClose) { *out_pfClose = 1; };
    c.Far.Send(Batch({Pattern(50, 1)}));
    EXPECT_TRUE(c.Far.IsClosed());
    EXPECT_TRUE(c.Owner.WaitUp(c.hPeer, false));
}

TEST(RxStream, PausesOnePeerAlone)
{
    Connected c;
    FarEnd other = FarEnd::Connect(c.Owner.AcceptPort());
    other.Send(HostOpening(101));
    EXPECT_TRUE(c.Owner.Wait([&] { return c.Owner.States.size() == 2; }));

    // Paused from within the first batch: the second one, read with it, has to wait too.
    c.Owner.OnBatch = [&](DUZ_GW_PEER_HANDLE hPeer, DUZ_GW_CLOSE_FLAG*) {
        if (hPeer == c.hPeer)
            DuzGwLibPausePeer(c.Owner.Lib(), hPeer, true);
    };
    Bytes Stream = Batch({Pattern(50, 1)});
    Append(Stream, Batch({Pattern(50, 2)}));
    c.Far.Send(Stream);
    EXPECT_TRUE(c.Owner.Wait([&] { return c.Owner.Received.size() == 1; }));
    other.Send(Batch({Pattern(50, 3)}));
    EXPECT_TRUE(c.Owner.Wait([&] { return c.Owner.Received.size() == 2; }));
    EXPECT_EQ(c.Owner.Received[1], Pattern(50, 3));

    DuzGwLibPausePeer(c.Owner.Lib(), c.hPeer, false);
    EXPECT_TRUE(c.Owner.Wait([&] { return c.Owner.Received.size() == 3; }));
    EXPECT_EQ(c.Owner.Received[2], Pattern(50, 2));
    DuzGwLibPausePeer(c.Owner.Lib(), c.hPeer, true);
    c.Far.Send(Batch({Pattern(50, 4)}));
    c.Far.Close();
    c.Owner.OnBatch = {};
}

} // namespace
