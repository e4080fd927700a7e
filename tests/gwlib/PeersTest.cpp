#include "GwHandles.h"
#include "TestNetwork.h"

#include <algorithm>
#include <set>

namespace {

using Peers = TestNetwork;

TEST(PeerHandles, ComeFromNames)
{
    const struct {
        const char* pszName;
        std::uint32_t un32Number;
        DUZ_GW_PEER_HANDLE hPeer;
        bool fStolen;
    } CASES[] = {
        {"KPB_12", 0, 12, false},
        {"KPB_0x1F", 0, 31, false},
        {"KPB_012", 0, 10, false},
        {"KPB_no7-8", 0, 7, false},
        {"KPB_0xDA000001", 0, 0xDA000001, true}, // this host
        {"KPB_0xCB000000", 0, 0xCB000000, true}, // another host
        {"KPB_99999999999", 0, 0xFFFFFFFF, true},
        {"KPB_", 0, 0, true},
        {"XY123456", 0, 0xCA123456, false},
        {"XY1234567", 0, 0xCA123456, false},
        {"1234", 0, 0xCA340000, false},
        {"", 0, 0xCA000000, false},
        {nullptr, 0x1234, 0xCA001234, false},
    };
    for (const auto& test : CASES) {
        SCOPED_TRACE(test.pszName ? test.pszName : "none");
        DUZ_GW_PEER_HANDLE hPeer = 0;
        EXPECT_EQ(DuzGwLibBuildPeerHandle(test.pszName, test.un32Number, 202, &hPeer), DUZ_RESULT_OK);
        EXPECT_EQ(hPeer, test.hPeer);
        EXPECT_EQ(test.pszName && DuzGwLibIsHandleStolen(test.pszName, hPeer), test.fStolen);
    }
}

// Of two hosts exactly one connects, whatever their ids look like as bytes.
TEST_F(Peers, AgreeWhoConnects)
{
    _DUZ_GW_LIB_PARAMS first = HostParams();
    _DUZ_GW_LIB_PARAMS second = HostParams();
    first.HostGwParms = HostRecord(GW0 | 0x0201, 0, 100).Params;
    second.HostGwParms = HostRecord(GW0 | 0x0102, 0, 5).Params;
    const auto modeFor = [](const _DUZ_GW_LIB_PARAMS& own, const _DUZ_GW_LIB_PARAMS& other,
                            std::uint32_t un32Build) {
        _DUZ_GW_HOST_RECORD record = HostRecord(GW0 | 9, 0, 1);
        record.Params.aun32HostId[0] = other.HostGwParms.aun32HostId[0];
        record.Params.aun32HostId[1] = other.HostGwParms.aun32HostId[1];
        record.Params.un32BuildNumber = un32Build;
        TestInstance instance(own);
        return instance.MakePeer(record, GW0 | 9)->CnxMode;
    };
    EXPECT_EQ(modeFor(first, second, 0x00540002), DuzGwCnxMode::Out);
    EXPECT_EQ(modeFor(second, first, 0x00540002), DuzGwCnxMode::In);
    EXPECT_EQ(modeFor(first, second, 0x00540001), DuzGwCnxMode::Separate);

    TestInstance adapters(AdapterParams());
    EXPECT_EQ(adapters.MakePeer(AdapterRecord("XY000001", GW0 | 9, 0), GW0 | 9)->CnxMode, DuzGwCnxMode::Out);
}

TEST_F(Peers, KeepTheirModeWhileConnected)
{
    TestInstance instance(HostParams());
    _DUZ_GW_HOST_RECORD record = HostRecord(GW0 | 9, GW1 | 9, 1);
    const auto pPeer = instance.MakePeer(record, GW0 | 9);
    ASSERT_EQ(pPeer->CnxMode, DuzGwCnxMode::In);
    record.Params.un32BuildNumber = 0x00540001;
    pPeer->Paths[1].fConnecting = true;
    instance.UpdatePeer(pPeer, record, GW0 | 9);
    EXPECT_EQ(pPeer->CnxMode, DuzGwCnxMode::In);
    pPeer->Paths[1].fConnecting = false;
    instance.UpdatePeer(pPeer, record, GW0 | 9);
    EXPECT_EQ(pPeer->CnxMode, DuzGwCnxMode::Separate);
}

TEST_F(Peers, AreHeardOnThePathOfTheirAddress)
{
    TestInstance instance(HostParams());
    const _DUZ_GW_HOST_RECORD record = HostRecord(GW0 | 9, GW1 | 9, 1);
    const auto pPeer = instance.MakePeer(record, GW1 | 9, 777);
    EXPECT_EQ(pPeer->Paths[0].un64LastHeardMs, 0u);
    EXPECT_NE(pPeer->Paths[1].un64LastHeardMs, 0u);
    EXPECT_EQ(pPeer->Paths[1].un16UdpPort, 777);
    instance.UpdatePeer(pPeer, record, GW0 | 9, 0); // over TCP: no port to learn
    EXPECT_NE(pPeer->Paths[0].un64LastHeardMs, 0u);
    EXPECT_EQ(pPeer->Paths[0].un16UdpPort, 0);

    EXPECT_FALSE(instance.HasError("bad IP config"));
    instance.UpdatePeer(pPeer, record, GW2 | 9, 888);
    EXPECT_TRUE(instance.HasError("ERROR. Probably bad IP config on remote host host9.app1 (0).\n"
                                  "       Received packet from IP 10.92.0.9, but host lib configured to use "
                                  "10.90.0.9 (10.90.0.9,0x0A5A0009) or 10.91.0.9 (10.91.0.9,0x0A5B0009)\n"));
    EXPECT_EQ(pPeer->Paths[1].un16UdpPort, 777);
}

TEST_F(Peers, OnThisHostAreReachedOverLoopback)
{
    TestInstance hosts(HostParams());
    const _DUZ_GW_HOST_RECORD record = HostRecord(GW0 | 9, GW1 | 1, 2);
    const auto pHost = hosts.MakePeer(record, GW1 | 1);
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(pHost->Paths[0].un32Address, DUZ_GW_LOOPBACK);
        EXPECT_STREQ(pHost->HostRecord.Params.szIpAddress0, "127.0.0.1");
        EXPECT_EQ(pHost->Paths[1].un32Address, 0u);
        EXPECT_NE(pHost->Paths[0].un64LastHeardMs, 0u);
        // Its next record has the old addresses again, and comes while it is connected.
        pHost->Paths[0].fConnecting = true;
        pHost->Paths[0].un64LastHeardMs = 0;
        hosts.UpdatePeer(pHost, record, GW0 | 1);
    }
    pHost->Paths[0].fConnecting = false;
    EXPECT_FALSE(hosts.HasError("bad IP config"));

    // Simulated adapters have two loopback addresses, to stand for two networks.
    TestInstance adapters(AdapterParams());
    const auto pAdapter = adapters.MakePeer(AdapterRecord("XY1", 0x7F000002, 0x7F000003), 0x7F000002);
    EXPECT_EQ(pAdapter->Paths[1].un32Address, 0x7F000003u);
}

TEST_F(Peers, WithoutAddressKeepTheFirstSource)
{
    TestInstance instance(HostParams());
    _DUZ_GW_HOST_RECORD record = HostRecord(0, 0, 7);
    const auto pPeer = instance.MakePeer(record, GW0 | 9);
    EXPECT_EQ(pPeer->Paths[0].un32Address, GW0 | 9);
    record.un32TcpPort = 10;
    instance.UpdatePeer(pPeer, record, GW1 | 9);
    EXPECT_EQ(pPeer->un16TcpPort, 9);
    instance.UpdatePeer(pPeer, record, GW0 | 9);
    EXPECT_EQ(pPeer->un16TcpPort, 10);

    // Once it knows its addresses, it is heard on both.
    const _DUZ_GW_HOST_RECORD complete = HostRecord(GW0 | 9, GW1 | 9, 7);
    instance.UpdatePeer(pPeer, complete, GW0 | 9);
    instance.UpdatePeer(pPeer, complete, GW1 | 9);
    EXPECT_NE(pPeer->Paths[1].un64LastHeardMs, 0u);

    const auto pLocal = instance.MakePeer(HostRecord(0, 0, 8), GW0 | 1);
    EXPECT_EQ(pLocal->Paths[0].un32Address, DUZ_GW_LOOPBACK);
    pLocal->Paths[0].un64LastHeardMs = 0;
    instance.UpdatePeer(pLocal, HostRecord(0, 0, 8), GW0 | 1);
    EXPECT_NE(pLocal->Paths[0].un64LastHeardMs, 0u);
}

TEST_F(Peers, NeverShareAHandle)
{
    TestInstance adapters(AdapterParams());
    EXPECT_NE(adapters.MakePeer(AdapterRecord("XY123456", GW0 | 9, 0), GW0 | 9), nullptr);
    EXPECT_EQ(adapters.MakePeer(AdapterRecord("ZZ123456", GW0 | 8, 0), GW0 | 8), nullptr);
    EXPECT_TRUE(adapters.HasError("Adapter handle conflict: 'ZZ123456' with 'XY123456'"));
    EXPECT_EQ(adapters.MakePeer(AdapterRecord("KPB_0xDA000000", GW0 | 8, 0), GW0 | 8), nullptr);

    TestInstance hosts(HostParams());
    _DUZ_GW_HOST_RECORD actsAsAdapter = HostRecord(GW0 | 9, 0, 1000);
    actsAsAdapter.un8HostType = 6;
    EXPECT_EQ(hosts.MakePeer(actsAsAdapter, GW0 | 9)->hPeer, 0xCB009000u); // "host9"
    EXPECT_EQ(hosts.MakePeer(actsAsAdapter, GW0 | 9), nullptr);

    hosts->un16NextHostPeer = 0xFFFE;
    std::set<DUZ_GW_PEER_HANDLE> Handles;
    std::shared_ptr<DuzGwPeer> pPeer;
    for (std::uint32_t i = 1; i < DUZ_GW_MAX_PEERS; ++i) {
        pPeer = hosts.MakePeer(HostRecord(GW0 | 9, 0, i), GW0 | 9);
        ASSERT_NE(pPeer, nullptr);
        Handles.insert(pPeer->hPeer);
    }
    EXPECT_EQ(Handles.size(), DUZ_GW_MAX_PEERS - 1);
    EXPECT_EQ(*Handles.begin(), 0xCB000000u);
    EXPECT_EQ(*Handles.rbegin(), 0xCB00FFFFu);

    // The first one that was never connected gives way to another one.
    hosts->Peers.back()->fReported = true;
    EXPECT_NE(hosts.MakePeer(HostRecord(GW0 | 9, 0, 998), GW0 | 9), nullptr);
    const DuzGwGuard guard(hosts);
    EXPECT_EQ(DuzGwLibFindPeer(hosts, 0xCB009000u), hosts->Peers.back().get());
    EXPECT_EQ(DuzGwLibFindPeer(hosts, 0xCB00FFFEu), nullptr);
    for (const auto& pEach : hosts->Peers)
        pEach->fReported = true;
    const _DUZ_GW_HOST_RECORD tooMany = HostRecord(GW0 | 9, 0, 999);
    std::shared_ptr<DuzGwPeer> pNone;
    EXPECT_EQ(DuzGwLibCreatePeer(hosts, &tooMany, GW0 | 9, PORT, &pNone), DUZ_RESULT_OUT_OF_RESOURCE);

    EXPECT_EQ(DuzGwLibFindHostPeerById(hosts, pPeer->HostRecord.Params.HostId()), pPeer);
    DuzGwLibDestroyPeer(hosts, pPeer);
    EXPECT_EQ(DuzGwLibFindPeer(hosts, pPeer->hPeer), nullptr);
    EXPECT_EQ(hosts->Peers.size(), DUZ_GW_MAX_PEERS - 1);
}

} // namespace
