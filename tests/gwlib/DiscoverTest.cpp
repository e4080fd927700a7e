#include "GwDiscover.h"
#include "TestNetwork.h"

#include <algorithm>
#include <cstring>

namespace {

using Discover = TestNetwork;

const std::uint32_t WHO_IS_THERE = DuzGwPacketId("HLDI");
const std::uint32_t ARE_YOU = DuzGwPacketId("HLDS");
const std::uint32_t POLL = DuzGwPacketId("HLPI");
const std::uint32_t RECORD = DuzGwPacketId("HLPA");

_DUZ_GW_EXTRA_ADDR Extra(const char* in_pszFirst, const char* in_pszSecond, std::uint16_t in_un16Port = PORT)
{
    _DUZ_GW_EXTRA_ADDR entry{};
    std::strcpy(entry.szFirst, in_pszFirst);
    std::strcpy(entry.szSecond, in_pszSecond);
    entry.un16Port = in_un16Port;
    return entry;
}

void Use(_DUZ_GW_LIB_PARAMS& out_Params, const std::vector<_DUZ_GW_EXTRA_ADDR>& in_Entries)
{
    out_Params.un32NbExtraGwAddr = static_cast<std::uint32_t>(in_Entries.size());
    out_Params.paExtraGwAddr = in_Entries.data();
}

// Each datagram as "last byte of the network, id, size, kind of a host record".
std::vector<std::string> Summary(const std::vector<Datagram>& in_Datagrams)
{
    std::vector<std::string> Lines;
    for (const Datagram& datagram : in_Datagrams) {
        std::string strLine = std::to_string(datagram.un32Source >> 8 & 0xFFFF) + ' ';
        for (std::size_t i = 0; i < 4; ++i)
            strLine += static_cast<char>(datagram.Bytes.at(i));
        strLine += ' ' + std::to_string(datagram.Bytes.size());
        if (datagram.Id() == RECORD)
            strLine += " kind " + std::to_string(datagram.Bytes.at(4));
        Lines.push_back(strLine);
    }
    return Lines;
}
using Lines = std::vector<std::string>;
const std::string NET0 = std::to_string(GW0 >> 8 & 0xFFFF);
const std::string NET1 = std::to_string(GW1 >> 8 & 0xFFFF);
const std::string NET2 = std::to_string(GW2 >> 8 & 0xFFFF);

Lines Pass(const _DUZ_GW_LIB_PARAMS& in_Params, FarSocket& in_Ear)
{
    TestInstance instance(in_Params);
    EXPECT_EQ(DuzGwLibForceDiscover(instance), DUZ_RESULT_OK);
    return Summary(in_Ear.Received());
}

TEST_F(Discover, ProbesItsNetworks)
{
    FarSocket everywhere(0);
    EXPECT_EQ(Pass(HostParams(), everywhere), (Lines{NET0 + " HLDI 4", NET0 + " HLPA 440 kind 2",
                                                     NET1 + " HLDI 4", NET1 + " HLPA 440 kind 2"}));
    // Who accepts no connections has nothing to say about itself.
    EXPECT_EQ(Pass(AdapterParams(), everywhere), (Lines{NET0 + " GWDI 4", NET1 + " GWDI 4"}));
}

TEST_F(Discover, ProbesExtraAddressesWithoutBroadcasts)
{
    FarSocket everywhere(0);
    FarSocket distant(GW2 | 9);
    FarSocket never(GW2 | 8);
    const std::vector<_DUZ_GW_EXTRA_ADDR> Entries{
        Extra("host9", "app"), Extra("10.92.0.9", "255.255.255.255"), Extra("10.92.0.8", "10.92.0.8", 0)};
    _DUZ_GW_LIB_PARAMS params = HostParams();
    params.fDisableAutoDiscovery = true;
    Use(params, Entries);
    TestInstance instance(params);
    DuzGwLibForceDiscover(instance);
    const std::vector<Datagram> Asked = everywhere.Received();
    EXPECT_EQ(Summary(Asked), (Lines{NET0 + " HLDS 264", NET1 + " HLDS 264"}));
    const auto& areYou = *reinterpret_cast<const _DUZ_GW_ARE_YOU*>(Asked.at(0).Bytes.data());
    EXPECT_EQ(areYou.fForced, 1u);
    EXPECT_STREQ(areYou.szHostName, "host9");
    EXPECT_STREQ(areYou.szApplicationName, "app");
    EXPECT_EQ(Summary(distant.Received()), (Lines{NET2 + " HLDI 4", NET2 + " HLPA 440 kind 2"}));
    EXPECT_TRUE(never.Received().empty());
}

TEST_F(Discover, UsesAllowedSubnetsWithoutLocalAddresses)
{
    FarSocket everywhere(0);
    const std::uint32_t aun32Allowed[] = {GW1 | 77, 0xC0A80001}; // the second is nowhere near
    _DUZ_GW_LIB_PARAMS params = AdapterParams();
    params.AdapterGwParams = {};
    params.fNoLocalIpAddress = true;
    EXPECT_EQ(Pass(params, everywhere), (Lines{NET0 + " GWDI 4", NET1 + " GWDI 4", NET2 + " GWDI 4"}));
    params.un32NbAllowedSubnets = 2;
    params.pun32AllowedSubnetAddrs = aun32Allowed;
    EXPECT_EQ(Pass(params, everywhere), Lines{NET1 + " GWDI 4"});
    params.fNegateAllowedSubnets = true;
    EXPECT_EQ(Pass(params, everywhere), (Lines{NET0 + " GWDI 4", NET2 + " GWDI 4"}));
}

TEST_F(Discover, ListensToItsNetworksAndExtraAddresses)
{
    const std::vector<_DUZ_GW_EXTRA_ADDR> Entries{Extra("10.92.0.8", "10.92.0.9")};
    const std::uint32_t un32Allowed = GW2 | 5;
    const auto params = [&](auto change) {
        _DUZ_GW_LIB_PARAMS result = HostParams();
        Use(result, Entries);
        change(result);
        return result;
    };
    const auto homeless = [&](bool fNegate) {
        return params([&](_DUZ_GW_LIB_PARAMS& p) {
            p.HostGwParms.szIpAddress0[0] = p.HostGwParms.szIpAddress1[0] = '\0';
            p.fNoLocalIpAddress = true;
            p.un32NbAllowedSubnets = 1;
            p.pun32AllowedSubnetAddrs = &un32Allowed;
            p.fNegateAllowedSubnets = fNegate;
        });
    };
    // For GW0|9, GW1|9, GW2|7, GW2|8, GW2|9 and loopback: the path, or - for a stranger.
    const struct {
        const char* pszName;
        _DUZ_GW_LIB_PARAMS Params;
        std::string strPaths;
    } CASES[] = {
        {"usual", params([](auto&) {}), "01-01-"},
        {"no auto discovery", params([](auto& p) { p.fDisableAutoDiscovery = true; }), "---01-"},
        {"loopback only", params([](auto& p) { p.fLocalLoopbackOnly = true; }), "-----0"},
        {"allowed subnet", homeless(false), "--000-"},
        {"all but one subnet", homeless(true), "00-010"},
    };
    for (const auto& test : CASES) {
        SCOPED_TRACE(test.pszName);
        TestInstance instance(test.Params);
        const DuzGwGuard guard(instance);
        std::string strPaths;
        for (const std::uint32_t un32Source :
             {GW0 | 9, GW1 | 9, GW2 | 7, GW2 | 8, GW2 | 9, DUZ_GW_LOOPBACK}) {
            bool fGw0 = false;
            const bool fAccepted = DuzGwLibAcceptSource(instance, un32Source, &fGw0);
            strPaths += !fAccepted ? '-' : fGw0 ? '0' : '1';
        }
        EXPECT_EQ(strPaths, test.strPaths);
    }
}

// A datagram as the discover thread hands it on.
void Handle(const TestInstance& in_Instance, const void* in_pBytes, std::size_t in_Size, bool in_fPrivate,
            std::uint32_t in_un32Source, std::uint16_t in_un16Port)
{
    alignas(8) std::uint8_t aun8Buffer[DUZ_GW_MAX_DATAGRAM]{};
    std::memcpy(aun8Buffer, in_pBytes, in_Size);
    const DuzGwGuard guard(in_Instance);
    DuzGwLibHandleDatagram(in_Instance, {.Bytes = std::span(aun8Buffer).first(in_Size),
                                         .un32SourceAddress = in_un32Source,
                                         .un16SourcePort = in_un16Port,
                                         .fPrivate = in_fPrivate});
}

TEST_F(Discover, AnswersQuestions)
{
    TestInstance instance(HostParams());
    FarSocket asker(GW1 | 9, 0);
    FarSocket everywhere(0);
    _DUZ_GW_ARE_YOU us{.un32Id = ARE_YOU, .fForced = 0, .szHostName = "host1", .szApplicationName = "app1"};
    _DUZ_GW_ARE_YOU forced = us;
    forced.fForced = 1;
    _DUZ_GW_ARE_YOU other = us;
    other.szApplicationName[3] = '2';
    _DUZ_GW_ARE_YOU endless = us;
    std::memset(endless.szHostName, 'x', 256);
    const _DUZ_GW_WHO_IS_THERE whoIsThere{WHO_IS_THERE};
    _DUZ_GW_POLL poll{};
    poll.un32Id = POLL;
    const struct {
        const char* pszName;
        const void* pBytes;
        std::size_t Size;
        bool fPrivate;
        bool fAnswered;
    } CASES[] = {
        {"who is there", &whoIsThere, 4, false, true},
        {"who is there, private", &whoIsThere, 4, true, false},
        {"who is there, cut", &whoIsThere, 3, false, false},
        {"are you", &us, sizeof(us), false, true},
        {"are you, cut", &us, sizeof(us) - 1, false, false},
        {"are you another", &other, sizeof(other), false, false},
        {"are you, without end", &endless, sizeof(endless), false, false},
        {"poll", &poll, sizeof(poll), true, true},
        {"nothing", &poll, 0, true, false},
        {"are you, forced", &forced, sizeof(forced), false, true},
    };
    for (const auto& test : CASES) {
        SCOPED_TRACE(test.pszName);
        EXPECT_TRUE(everywhere.Received().empty());
        Handle(instance, test.pBytes, test.Size, test.fPrivate, GW1 | 9, asker.Port());
        const std::vector<Datagram> Answers = asker.Received();
        EXPECT_EQ(Summary(Answers), test.fAnswered ? Lines{NET1 + " HLPA 440 kind 1"} : Lines{});
        // So that what it asks back comes to this instance and not to whoever bound the port last.
        for (const Datagram& answer : Answers)
            EXPECT_NE(answer.un16SourcePort, PORT);
    }
    EXPECT_EQ(everywhere.Received().size(), 4u); // whoever forces us looks for peers too

    DuzGwLibDisable(instance);
    Handle(instance, &whoIsThere, 4, false, GW1 | 9, asker.Port());
    EXPECT_TRUE(asker.Received().empty());
}

TEST_F(Discover, MakesPeersOfRecords)
{
    TestInstance hosts(HostParams());
    _DUZ_GW_HOST_RECORD record = HostRecord(GW0 | 9, GW1 | 9, 5);
    const auto receive = [&](std::uint8_t un8Kind, bool fPrivate) {
        record.un8Kind = un8Kind;
        record.Params.aun32HostId[1] += 1;
        Handle(hosts, &record, sizeof(record), fPrivate, GW0 | 9, 500);
        return hosts->Peers.size();
    };
    EXPECT_EQ(receive(DUZ_GW_HOST_RECORD_REPLY, false), 0u);
    EXPECT_EQ(receive(DUZ_GW_HOST_RECORD_ANNOUNCE, true), 0u);
    EXPECT_EQ(receive(DUZ_GW_HOST_RECORD_REPLY, true), 1u);
    EXPECT_EQ(receive(DUZ_GW_HOST_RECORD_ANNOUNCE, false), 2u);
    EXPECT_EQ(receive(DUZ_GW_HOST_RECORD_CONNECT, false), 3u);
    EXPECT_EQ(receive(DUZ_GW_HOST_RECORD_CONNECT, true), 4u);
    Handle(hosts, &record, sizeof(record), true, GW0 | 9, 501);
    EXPECT_EQ(hosts->Peers.size(), 4u);
    EXPECT_EQ(hosts->Peers[0]->Paths[0].un16UdpPort, 501);
    Handle(hosts, &record, sizeof(record) - 1, true, GW0 | 9, 502);
    EXPECT_EQ(hosts->Peers[0]->Paths[0].un16UdpPort, 501);
    const _DUZ_GW_HOST_RECORD own = HostRecord(GW0 | 1, GW1 | 1, 1);
    Handle(hosts, &own, sizeof(own), false, GW0 | 1, 500);
    EXPECT_EQ(hosts->Peers.size(), 4u);

    TestInstance adapters(AdapterParams());
    _DUZ_GW_ADAPTER_RECORD old = AdapterRecord("XY123456", GW0 | 9, GW1 | 9);
    old.Params.un32FormatVersion = 1;
    Handle(adapters, &old, DUZ_GW_ADAPTER_RECORD_MIN - 1, true, GW0 | 9, PORT);
    EXPECT_TRUE(adapters->Peers.empty());
    Handle(adapters, &old, DUZ_GW_ADAPTER_RECORD_MIN, true, GW0 | 9, PORT);
    ASSERT_EQ(adapters->Peers.size(), 1u);
    EXPECT_EQ(adapters->Peers[0]->hPeer, 0xCA123456u);
    EXPECT_EQ(adapters->Peers[0]->un32Build, 0u);
    EXPECT_EQ(adapters->Peers[0]->Paths[1].un32Address, 0u); // this version has one address
    EXPECT_STREQ(adapters->Peers[0]->AdapterRecord.Params.szName, "10.90.0.9");
}

TEST_F(Discover, SearchesForAnHourAndThenNowAndThen)
{
    TestInstance adapters(AdapterParams());
    FarSocket lost(GW0 | 9);
    const auto pPeer = adapters.MakePeer(AdapterRecord("XY123456", GW0 | 9, 0), GW0 | 9);
    const auto searches = [&](std::uint64_t un64DownMs) {
        const DuzGwGuard guard(adapters);
        DuzGwLibSearchPeer(adapters, pPeer.get(), pPeer->Paths[0].un64DownSinceMs + un64DownMs);
        return lost.Received().size();
    };
    EXPECT_EQ(searches(0), 1u);
    EXPECT_EQ(searches(3599999), 1u);
    EXPECT_EQ(searches(3601999), 1u);
    EXPECT_EQ(searches(3602000), 0u);
    EXPECT_EQ(searches(3659999), 0u);
    EXPECT_EQ(searches(3660500), 1u);
    pPeer->Redundancy.fGw0Enabled = 0;
    EXPECT_EQ(searches(0), 0u);

    TestInstance hosts(HostParams());
    const auto pHost = hosts.MakePeer(HostRecord(GW0 | 9, GW1 | 9, 1), GW0 | 9, lost.Port());
    const DuzGwGuard guard(hosts);
    DuzGwLibSearchPeer(hosts, pHost.get(), DuzGetClock64());
    EXPECT_EQ(Summary(lost.Received()), Lines{NET0 + " HLPA 440 kind 1"});
}

TEST_F(Discover, RepeatsItsPasses)
{
    const std::vector<_DUZ_GW_EXTRA_ADDR> Entries{Extra("10.92.0.9", "")};
    _DUZ_GW_LIB_PARAMS params = AdapterParams();
    Use(params, Entries);
    TestInstance instance(params);
    FarSocket networks(0);
    FarSocket extra(GW2 | 9);
    const std::uint64_t un64StartMs = DuzGetClock64();
    DuzGwDiscoverWork Work(instance, un64StartMs);
    const auto passesAfter = [&](std::uint64_t un64Ms) {
        const DuzGwGuard guard(instance);
        Work.Run(un64StartMs + un64Ms);
        return std::pair(extra.Received().size(), networks.Received().size() / 2);
    };
    using Passes = std::pair<std::size_t, std::size_t>;
    EXPECT_EQ(passesAfter(1000), Passes(1, 1)); // the owner says for the first time what it has
    for (std::uint64_t un64Ms = 2000; un64Ms <= 61000; un64Ms += 1000) {
        SCOPED_TRACE(un64Ms);
        EXPECT_EQ(passesAfter(un64Ms), Passes(un64Ms % 10000 == 1000, un64Ms % 30000 == 1000));
    }
    EXPECT_FALSE(instance.HasError("Was not scheduled"));
    EXPECT_EQ(passesAfter(65001), Passes(1, 1));
    EXPECT_TRUE(
        instance.HasError("WARNING: Was not scheduled for 4001 msec. Will poll remote adapters again."));
}

void Connect(DuzGwPath& out_Path)
{
    out_Path.pRxSocket = out_Path.pTxSocket = std::make_shared<const DuzGwFd>();
}

TEST_F(Discover, ClosesSilentPaths)
{
    TestInstance hosts(HostParams());
    const auto pPeer = hosts.MakePeer(HostRecord(GW0 | 9, GW1 | 9, 1), GW0 | 9);
    const std::uint64_t un64StartMs = DuzGetClock64();
    for (DuzGwPath& Path : pPeer->Paths) {
        Connect(Path);
        Path.un64SignOfLifeMs = Path.un64PollSinceMs = un64StartMs;
    }
    const auto supervise = [&](std::uint64_t un64Ms) {
        const DuzGwGuard guard(hosts);
        DuzGwLibSupervisePeer(hosts, pPeer.get(), un64StartMs + un64Ms);
        return std::pair(pPeer->Paths[0].fClose, pPeer->Paths[1].fClose);
    };
    EXPECT_EQ(supervise(4500), std::pair(false, false));
    // The second network gets more time once the first is lost.
    EXPECT_EQ(supervise(4501), std::pair(true, false));
    EXPECT_EQ(pPeer->Paths[0].un32DownCause, DUZ_GW_CAUSE_TCP_POLL_TIMEOUT);
    pPeer->Paths[0].pTxSocket = pPeer->Paths[0].pRxSocket = nullptr;
    EXPECT_EQ(supervise(10000), std::pair(true, false));
    EXPECT_EQ(supervise(10001), std::pair(true, true));
}

// Datagrams come at any time. None of them may put off the next look at the paths.
TEST_F(Discover, LooksForSilenceInTime)
{
    TestInstance hosts(HostParams());
    const auto pPeer = hosts.MakePeer(HostRecord(GW0 | 9, GW1 | 9, 1), GW0 | 9);
    pPeer->Redundancy.un32NetworkDownDelayMs = 500;
    const std::uint64_t un64StartMs = DuzGetClock64();
    for (DuzGwPath& Path : pPeer->Paths) {
        Connect(Path);
        Path.un64SignOfLifeMs = Path.un64PollSinceMs = un64StartMs;
    }
    DuzGwDiscoverWork Work(hosts, un64StartMs);
    const DuzGwGuard guard(hosts);
    std::uint64_t un64ClosedMs = 0;
    for (std::uint64_t un64Ms = 0, i = 0; !pPeer->Paths[0].fClose && un64Ms < 5000; ++i) {
        un64ClosedMs = un64Ms;
        const std::uint64_t un64IdleMs = Work.Run(un64StartMs + un64Ms);
        un64Ms += i % 2 == 0 ? 1 : un64IdleMs; // a datagram, or nothing until the time is over
    }
    EXPECT_TRUE(pPeer->Paths[0].fClose);
    EXPECT_LE(un64ClosedMs, 602u);
}

TEST_F(Discover, PollsOldHostsByDatagram)
{
    TestInstance hosts(HostParams());
    FarSocket old(GW0 | 9);
    _DUZ_GW_HOST_RECORD record = HostRecord(GW0 | 9, 0, 1);
    record.Params.un32BuildNumber = 799;
    const auto pPeer = hosts.MakePeer(record, GW0 | 9);
    Connect(pPeer->Paths[0]);
    Connect(pPeer->Paths[1]);
    const std::uint64_t un64StartMs = pPeer->Paths[0].un64LastHeardMs;
    const auto polls = [&](std::uint64_t un64Ms) {
        const DuzGwGuard guard(hosts);
        DuzGwLibSupervisePeer(hosts, pPeer.get(), un64StartMs + un64Ms);
        return old.Received();
    };
    const std::vector<Datagram> Polls = polls(0);
    ASSERT_EQ(Summary(Polls), Lines{NET0 + " HLPI 32"});
    const auto& poll = *reinterpret_cast<const _DUZ_GW_POLL*>(Polls[0].Bytes.data());
    EXPECT_EQ(poll.aun32HostId[0], GW0 | 1);
    EXPECT_EQ(poll.un32AdapterDownDelayMs, 10000u);
    EXPECT_EQ(polls(2000).size(), 0u);
    EXPECT_EQ(polls(2001).size(), 1u);
    EXPECT_EQ(polls(4501).size(), 1u);
    EXPECT_FALSE(pPeer->Paths[0].fClose);
    polls(4601);
    EXPECT_TRUE(pPeer->Paths[0].fClose);
    EXPECT_EQ(pPeer->Paths[0].un32DownCause, DUZ_GW_CAUSE_POLL_TIMEOUT);
}

TEST_F(Discover, ForgetsHostsThatAreGone)
{
    TestInstance hosts(HostParams());
    const std::weak_ptr<DuzGwPeer> pNew = hosts.MakePeer(HostRecord(GW0 | 9, 0, 1), GW0 | 9);
    const std::weak_ptr<DuzGwPeer> pLost = hosts.MakePeer(HostRecord(GW0 | 9, 0, 2), GW0 | 9);
    auto pUsed = hosts.MakePeer(HostRecord(GW0 | 9, 0, 3), GW0 | 9);
    const std::weak_ptr<DuzGwPeer> pConnecting = hosts.MakePeer(HostRecord(GW0 | 9, 0, 4), GW0 | 9);
    pLost.lock()->fReported = pUsed->fReported = true;
    pConnecting.lock()->Paths[0].fConnecting = true;
    const std::uint64_t un64StartMs = DuzGetClock64();
    DuzGwDiscoverWork Work(hosts, un64StartMs);
    const auto runAt = [&](std::uint64_t un64Ms) {
        const DuzGwGuard guard(hosts);
        Work.Run(un64StartMs + un64Ms);
    };
    runAt(200);
    EXPECT_TRUE(pLost.expired());
    EXPECT_FALSE(pNew.expired());
    runAt(10200);
    EXPECT_TRUE(pNew.expired());
    EXPECT_FALSE(pConnecting.expired());
    EXPECT_EQ(hosts->Peers.size(), 2u); // a thread has the used one
    pConnecting.lock()->Paths[0].fConnecting = false;
}

// The whole thing: two applications of one host, which share the port.
TEST_F(Discover, BringsApplicationsTogether)
{
    TestInstance first(HostParams(1));
    ASSERT_EQ(DuzGwLibEnable(first), DUZ_RESULT_OK);
    TestInstance second(HostParams(2));
    ASSERT_EQ(DuzGwLibEnable(second), DUZ_RESULT_OK);
    EXPECT_TRUE(first.WaitForPathsUp(1));
    EXPECT_TRUE(second.WaitForPathsUp(1));
}

} // namespace
