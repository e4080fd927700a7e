// Two host applications on two networks, which fail.
#include "Network.h"

namespace {

// Short times, so that a lost network is noticed soon.
const std::vector<std::string> QUICK = {"--poll", "100", "--network-down", "1000", "--adapter-down", "2100"};

std::vector<std::string> Options(std::vector<std::string> more)
{
    more.insert(more.end(), QUICK.begin(), QUICK.end());
    return more;
}

class HostsTest : public testing::Test {
  protected:
    void SetUp() override
    {
        if (!network.IsUsable())
            GTEST_SKIP() << "this machine allows no network namespaces";
    }
    // Which networks lead to the only other application: "11" for both.
    static bool AwaitPaths(HostProcess& a, HostProcess& b, const std::string& strPaths)
    {
        return Await([&] { return a.Do("peers") == "1 " + strPaths && b.Do("peers") == "1 " + strPaths; });
    }
    // Until the application has been told of so many others; takes its events.
    static bool AwaitAdded(HostProcess& host, int nOthers)
    {
        return Await([&] {
            const std::string strEvents = host.Do("events");
            for (std::size_t at = 0; (at = strEvents.find(" 02010011", at)) != std::string::npos; ++at)
                --nOthers;
            return nOthers == 0;
        });
    }
    static void ExpectAllArrived(HostProcess& from, HostProcess& to)
    {
        EXPECT_TRUE(Await([&] { return to.Status("received") == from.Status("sent"); }))
            << from.Do("status") << " / " << to.Do("status");
        EXPECT_EQ(to.Status("bad"), 0u);
        EXPECT_EQ(to.Status("gaps"), 0u);
    }

    Network network;
};

struct Load {
    friend std::ostream& operator<<(std::ostream& out, const Load& load) { return out << load.pszName; }

    const char* pszName;
    const char* pszFirstNumber;
    const char* pszSizes; // smallest, largest, messages in a burst
    // After a loss: the time until the network counts as lost, one poll more, and what a busy machine adds.
    std::uint64_t un64LongestPauseMs;
};

class LoadTest : public HostsTest, public testing::WithParamInterface<Load> {};

TEST_P(LoadTest, EveryMessageArrivesOnceAndInOrderWhileNetworksFail)
{
    const std::vector<std::string> options =
        Options({"--first-number", GetParam().pszFirstNumber, "--send-fifo", "500"});
    HostProcess a(network, 0, "a", options);
    HostProcess b(network, 1, "b", options);
    ASSERT_TRUE(AwaitPaths(a, b, "11"));
    ASSERT_TRUE(AwaitAdded(a, 1));
    EXPECT_EQ(a.Do("send b 0 " + std::string(GetParam().pszSizes)), "ok");
    EXPECT_EQ(b.Do("send a 0 " + std::string(GetParam().pszSizes)), "ok");
    // Each loss follows at once when both networks are there again: what may be lost is still being repeated.
    for (const int lost : {0, 1, 1, 0}) {
        a.Do("events");
        a.Do("pause");
        b.Do("pause");
        network.BlackHole(lost, true);
        ASSERT_TRUE(AwaitPaths(a, b, lost == 0 ? "01" : "10"));
        // Only this network went down, because the other side was silent.
        EXPECT_EQ(a.Do("events"), lost == 0 ? "events 02010014:0:1:9" : "events 02010014:1:0:9");
        // Both are receiving again, whichever network carried their messages.
        for (HostProcess* const pHost : {&a, &b}) {
            const std::uint64_t un64Received = pHost->Status("received");
            ASSERT_TRUE(Await([&] { return pHost->Status("received") > un64Received; }));
            EXPECT_LE(std::stoul(pHost->Do("pause")), GetParam().un64LongestPauseMs);
        }
        network.BlackHole(lost, false);
        ASSERT_TRUE(AwaitPaths(a, b, "11"));
    }
    a.Do("stop");
    b.Do("stop");
    ExpectAllArrived(a, b);
    ExpectAllArrived(b, a);
    EXPECT_TRUE(Await([&] { return a.Do("allocated") == "0" && b.Do("allocated") == "0"; }));
    EXPECT_EQ(a.Do("quit"), "closed");
    EXPECT_EQ(b.Do("quit"), "closed");
}

INSTANTIATE_TEST_SUITE_P(Sizes, LoadTest,
                         // Large messages take a sanitizer seconds to repeat.
                         testing::Values(Load{"Small", "1", "96 200 16", 1000 + 100 + 900},
                                         Load{"MixedWithNumbersThatWrap", "0xFFFFFFF0", "96 300000 1",
                                              10000}),
                         [](const auto& load) { return load.param.pszName; });

TEST_F(HostsTest, ASlowReceiverHoldsNobodyElseUp)
{
    HostProcess a(network, 0, "a", Options({"--send-fifo", "500"}));
    HostProcess slow(network, 1, "slow", Options({"--receive-fifo", "500"}));
    HostProcess other(network, 1, "other", QUICK);
    ASSERT_TRUE(Await([&] { return a.Do("peers") == "2 11 11"; }));
    ASSERT_TRUE(AwaitAdded(a, 2));
    slow.Do("hold");
    const std::size_t before = slow.ResidentMb();
    EXPECT_EQ(a.Do("send slow 0 10000 10000 1"), "ok");
    // Longer than it would take to give a silent peer up.
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(3);
    std::uint64_t un64Received = 0;
    while (std::chrono::steady_clock::now() < end) {
        ASSERT_EQ(other.Do("send a 2000 1000 1000 1"), "ok");
        un64Received += 2000;
        ASSERT_TRUE(Await([&] { return a.Status("received") == un64Received; }));
    }
    EXPECT_EQ(a.Do("events"), "events");
    EXPECT_EQ(a.Do("peers"), "2 11 11");
    EXPECT_LT(slow.ResidentMb(), before + 50);

    slow.Do("go");
    a.Do("stop");
    ExpectAllArrived(a, slow);
}

TEST_F(HostsTest, AStoppedOrKilledPeerComesBack)
{
    HostProcess a(network, 0, "a", QUICK);
    auto pPeer = std::make_unique<HostProcess>(network, 1, "b", QUICK);
    ASSERT_TRUE(AwaitPaths(a, *pPeer, "11"));
    a.Do("send b 0 96 5000 1");
    pPeer->Do("send a 0 96 5000 1");
    pPeer->Signal(SIGSTOP);
    ASSERT_TRUE(Await([&] { return a.Do("peers") == "0"; }));
    pPeer->Signal(SIGCONT);
    // They would find each other by themselves, but not that soon.
    ASSERT_TRUE(Await([&] { return a.Do("search") == "ok" && a.Do("peers") == "1 11"; }));
    const std::uint64_t un64Before = pPeer->Status("received");
    ASSERT_EQ(a.Do("send b 1000 96 5000 1"), "ok");
    EXPECT_TRUE(Await([&] { return pPeer->Status("received") >= un64Before + 1000; }));

    pPeer->Do("send a 0 96 5000 1");
    pPeer->Signal(SIGKILL);
    pPeer = std::make_unique<HostProcess>(network, 1, "b", QUICK);
    ASSERT_TRUE(AwaitPaths(a, *pPeer, "11"));
    ASSERT_EQ(a.Do("send b 1000 96 5000 1"), "ok");
    EXPECT_TRUE(Await([&] { return pPeer->Status("received") == 1000; }));
    EXPECT_EQ(pPeer->Status("gaps"), 0u);
}

TEST_F(HostsTest, ClosesUnderTraffic)
{
    HostProcess a(network, 0, "a", QUICK);
    for (int i = 0; i < 5; ++i) {
        HostProcess b(network, 1, "b", QUICK);
        ASSERT_TRUE(AwaitPaths(a, b, "11"));
        a.Do("send b 0 96 20000 1");
        b.Do("send a 0 96 20000 1");
        ASSERT_TRUE(Await([&] { return b.Status("received") > 100; }));
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(b.Do("quit"), "closed");
        EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(5));
        EXPECT_EQ(b.Wait(), 0);
        ASSERT_TRUE(Await([&] { return a.Do("peers") == "0"; }));
    }
    EXPECT_TRUE(Await([&] { return a.Do("allocated") == "0"; }));
    EXPECT_EQ(a.Do("quit"), "closed");
    EXPECT_EQ(a.Wait(), 0);
}

// Applications on one machine reach each other over the loopback alone.
TEST_F(HostsTest, TalkWithinOneMachine)
{
    HostProcess a(network, 0, "a", QUICK);
    HostProcess b(network, 0, "b", QUICK);
    ASSERT_TRUE(AwaitPaths(a, b, "10"));
    a.Do("send b 20000 96 3000 1");
    b.Do("send a 20000 96 3000 1");
    EXPECT_TRUE(Await([&] { return a.Status("received") == 20000 && b.Status("received") == 20000; }));
    ExpectAllArrived(a, b);
    ExpectAllArrived(b, a);
}

} // namespace
