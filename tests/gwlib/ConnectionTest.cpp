#include "StreamOwner.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uint32_t OLD_BUILD = 0x00540001; // each direction has a connection of its own

TEST(Connection, IntroducesItselfAndPolls)
{
    StreamOwner owner(Family::Hosts, 100);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port(), 1);
    FarEnd far = listener.Accept();
    const Bytes Opening = far.Receive(444);
    EXPECT_EQ(LoadBe32(Opening.data()), 440u);
    EXPECT_EQ(LoadBe32(&Opening[4]), DuzGwPacketId("HLPA"));
    EXPECT_EQ(Opening[8], DUZ_GW_HOST_RECORD_CONNECT);
    EXPECT_EQ(LoadBe32(&Opening[12]), owner.AcceptPort());
    EXPECT_EQ(far.Receive(64), Bytes(64, 0)) << "the first poll comes at once";
    EXPECT_TRUE(owner.WaitUp(hPeer));

    far.Close();
    EXPECT_TRUE(owner.WaitUp(hPeer, false));
    EXPECT_EQ(owner.StateOf(hPeer).un32Cause, DUZ_GW_CAUSE_CLOSED);
}

// The word that an adapter writes first may come together with its first messages.
TEST(Connection, ReadsOneWordOfAnAdapter)
{
    StreamOwner owner(Family::Adapters);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port());
    FarEnd far = listener.Accept();
    Bytes First{0, 0, 1, 2};
    Append(First, Batch({Pattern(100, 1)}));
    far.Send(First);
    EXPECT_TRUE(owner.Wait([&] { return owner.Received.size() == 1; }));
    EXPECT_EQ(owner.Received[0], Pattern(100, 1));
    EXPECT_TRUE(owner.WaitUp(hPeer));

    const Bytes Poll = far.Receive(92);
    EXPECT_EQ(Bytes(Poll.begin(), Poll.begin() + 56), Bytes(56, 0));
    const std::uint32_t aun32Words[] = {32, 0x020D0006, 0, 0x0A000001, 0x64, 4500, 10000, 2000, 0};
    for (std::size_t i = 0; i < std::size(aun32Words); ++i)
        EXPECT_EQ(LoadBe32(&Poll[56 + 4 * i]), aun32Words[i]) << i;
}

TEST(Connection, AcceptsAPeerThatSpeaksSlowly)
{
    StreamOwner owner(Family::Hosts, 1);
    // This one says nothing, and delays nobody.
    FarEnd silent = FarEnd::Connect(owner.AcceptPort());
    FarEnd far = FarEnd::Connect(owner.AcceptPort());
    const Bytes Opening = HostOpening(100);
    for (std::size_t i = 0; i < Opening.size(); i += 111)
        far.Send(Bytes(Opening.begin() + static_cast<std::ptrdiff_t>(i),
                       Opening.begin() + static_cast<std::ptrdiff_t>(i) + 111));
    far.Send(Batch({Pattern(10, 1)}));
    EXPECT_TRUE(owner.Wait([&] { return owner.Received.size() == 1; }));
    EXPECT_TRUE(silent.IsClosed());
}

TEST(Connection, RefusesWrongOpenings)
{
    StreamOwner owner(Family::Hosts, 50);
    const auto changed = [](std::uint32_t un32Id, std::size_t where, std::uint32_t un32Value) {
        Bytes Opening = HostOpening(un32Id);
        StoreBe32(&Opening[where], un32Value);
        return Opening;
    };
    Bytes Short = HostOpening(100);
    StoreBe32(Short.data(), 436);
    const std::pair<const char*, Bytes> Openings[] = {
        {"longer than any record", changed(100, 0, 1465)},
        {"shorter than its record", Short},
        {"another protocol", changed(100, 4, DuzGwPacketId("GWPA"))},
        {"our own identity", HostOpening(50)},
        {"a peer that we connect to", HostOpening(1)},
    };
    for (const auto& [pszWhat, Opening] : Openings) {
        FarEnd far = FarEnd::Connect(owner.AcceptPort());
        far.Send(Opening);
        EXPECT_TRUE(far.IsClosed()) << pszWhat;
    }
    EXPECT_TRUE(owner.States.empty());
}

TEST(Connection, ANewOneReplacesTheOld)
{
    StreamOwner owner(Family::Hosts, 1);
    FarEnd old = FarEnd::Connect(owner.AcceptPort());
    old.Send(HostOpening(100));
    EXPECT_TRUE(owner.Wait([&] { return owner.States.size() == 1 && owner.States.begin()->second.fGw0; }));
    FarEnd far = FarEnd::Connect(owner.AcceptPort());
    far.Send(HostOpening(100));
    far.Send(Batch({Pattern(10, 1)}));
    EXPECT_TRUE(old.IsClosed());
    EXPECT_TRUE(owner.Wait([&] { return owner.Received.size() == 1; }));
    EXPECT_EQ(owner.StateOf(owner.FirstPeer()).nReports, 3) << "up, down, up";
}

TEST(Connection, OldPeersHaveOneForEachDirection)
{
    StreamOwner owner(Family::Hosts, 100);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port(), 1, "127.0.0.1", "", OLD_BUILD);
    FarEnd in = listener.Accept();
    in.Receive(444);
    EXPECT_EQ(owner.StateOf(hPeer).nReports, 0);
    FarEnd out = FarEnd::Connect(owner.AcceptPort());
    out.Send(HostOpening(1, OLD_BUILD));
    out.Send(Batch({Pattern(10, 1)}));
    EXPECT_TRUE(owner.WaitUp(hPeer));
    EXPECT_TRUE(owner.Wait([&] { return owner.Received.size() == 1; }));
    EXPECT_EQ(owner.Send(hPeer, {Pattern(20, 2)}), DUZ_RESULT_OK);
    EXPECT_EQ(in.ReceiveBatch(), std::vector<Bytes>{Pattern(20, 2)});
    out.Close();
    EXPECT_TRUE(in.IsClosed()) << "neither direction lives without the other";
    EXPECT_TRUE(owner.WaitUp(hPeer, false));
}

// What it sent before it closed one of them counts, also when the owner had no room for it at once.
TEST(Connection, OldPeersLoseNothingWithOneDirection)
{
    StreamOwner owner(Family::Hosts, 100);
    Listener listener;
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(listener.Port(), 1, "127.0.0.1", "", OLD_BUILD);
    FarEnd in = listener.Accept();
    in.Receive(444);
    FarEnd out = FarEnd::Connect(owner.AcceptPort());
    out.Send(HostOpening(1, OLD_BUILD));
    EXPECT_TRUE(owner.WaitUp(hPeer));
    DuzGwLibPausePeer(owner.Lib(), hPeer, true);
    for (std::uint32_t i = 0; i < 3; ++i)
        out.Send(Batch({Pattern(10, i)}));
    in.Close();
    EXPECT_TRUE(owner.WaitUp(hPeer, false));
    EXPECT_EQ(owner.Received, (std::vector{Pattern(10, 0), Pattern(10, 1), Pattern(10, 2)}));
}

TEST(Connection, TriesAgainAfterARefusal)
{
    StreamOwner owner(Family::Hosts, 100);
    std::uint16_t un16Port = 0;
    {
        Listener closed;
        un16Port = closed.Port();
    }
    const DUZ_GW_PEER_HANDLE hPeer = owner.Find(un16Port, 1);
    EXPECT_TRUE(owner.HasError("connect timed-out, errno = 111"));
    Listener listener("127.0.0.1", un16Port);
    owner.Find(un16Port, 1);
    FarEnd far = listener.Accept();
    EXPECT_TRUE(owner.WaitUp(hPeer));
}

TEST(Connection, CanBeDestroyedBeforeItIsMade)
{
    StreamOwner owner(Family::Hosts, 100);
    Listener listener; // takes the connection, but the peer's record is never read
    owner.Find(listener.Port(), 1);
    owner.Destroy();
}

} // namespace
