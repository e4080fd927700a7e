// What applications are told when network paths to peers come and go.
#include "PeerFixture.h"

#include "LibraryMsg.h"

#include <sched.h>

#include <thread>

namespace {

constexpr std::uint32_t EVENTS_GROUP = 0x0201;

class PeerEventsTest : public PeerFixture {
  protected:
    std::vector<WireMsg> TakeEvents(DUZ_FILTER_HANDLE hFilter)
    {
        std::vector<WireMsg> events;
        DUZ_MSG_HANDLE hMsg = nullptr;
        while (DUZReceiveMsg(lib, hFilter, 0, &hMsg) == DUZ_RESULT_API_OK) {
            const auto* const pun8Image = reinterpret_cast<const std::uint8_t*>(hMsg);
            events.emplace_back(std::vector(pun8Image, pun8Image + hMsg->un32Length));
            DUZReleaseMsgEx(lib, &hMsg);
        }
        return events;
    }
    static std::vector<std::uint32_t> IdsOf(const std::vector<WireMsg>& events)
    {
        std::vector<std::uint32_t> ids;
        for (const WireMsg& event : events)
            ids.push_back(event.Header().MsgId);
        return ids;
    }
    std::vector<std::uint32_t> TakeEventIds() { return IdsOf(TakeEvents(hEvents)); }

    DUZ_FILTER_HANDLE hEvents = FilterFor(EVENTS_GROUP);
};

const char* TextAt(const WireMsg& msg, std::size_t offset)
{
    return reinterpret_cast<const char*>(&msg.Image().at(offset));
}

TEST_F(PeerEventsTest, AnAdapterComesAndGoes)
{
    using Ids = std::vector<std::uint32_t>;
    const _DUZ_GW_ADAPTER_RECORD record = AdapterRecord("AB123456");
    gateway.Report(ADAPTER, record, true, false);
    const std::vector<WireMsg> up = TakeEvents(hEvents);
    ASSERT_EQ(IdsOf(up), (Ids{0x02010001, 0x02010003}));
    EXPECT_EQ(up[0].Header().un32Length, 512u);
    EXPECT_EQ(up[0].Header().un32PayloadLength, 424u);
    EXPECT_EQ(up[0].Header().MsgType, 4u);
    EXPECT_EQ(up[0].Header().hAdapter, ADAPTER);
    EXPECT_EQ(up[0].Word(96), 1u);
    EXPECT_EQ(up[0].Word(100), ADAPTER);
    EXPECT_EQ(up[0].Word(104), 5u); // the adapter's type
    EXPECT_STREQ(TextAt(up[0], 120), "10.0.0.9");
    EXPECT_STREQ(TextAt(up[0], 376), "AB123456");
    EXPECT_EQ(up[0].Word(504), DUZ_BUILD_NUMBER);
    EXPECT_EQ(up[1].Header().un32Length, 240u);
    EXPECT_EQ(up[1].Word(96), ADAPTER);
    EXPECT_EQ(up[1].Word(100), 1u);
    EXPECT_EQ(up[1].Word(104), 0u);
    EXPECT_STREQ(TextAt(up[1], 172), "10.1.0.9");

    gateway.Report(ADAPTER, record, true, true);
    gateway.Report(ADAPTER, record, true, true);
    EXPECT_EQ(TakeEventIds(), Ids{0x02010003});

    // Whoever comes late learns of the peer too: added, then both networks.
    const DUZ_FILTER_HANDLE hLate = FilterFor(EVENTS_GROUP);
    EXPECT_EQ(IdsOf(TakeEvents(hLate)), (Ids{0x02010001, 0x02010003, 0x02010003}));
    EXPECT_TRUE(TakeEventIds().empty());

    gateway.Report(ADAPTER, record, false, true, DUZ_GW_CAUSE_TCP_POLL_TIMEOUT);
    gateway.Report(ADAPTER, record, false, false, DUZ_GW_CAUSE_CLOSED);
    const std::vector<WireMsg> down = TakeEvents(hEvents);
    ASSERT_EQ(IdsOf(down), (Ids{0x02010004, 0x02010004, 0x02010002}));
    EXPECT_EQ(down[0].Header().un32Length, 248u);
    EXPECT_EQ(down[0].Word(100), 0u);
    EXPECT_EQ(down[0].Word(104), 1u);
    EXPECT_EQ(down[0].Word(236), 9u);
    EXPECT_EQ(down[1].Word(236), 3u);
    EXPECT_EQ(down[2].Header().un32Length, 512u);
    EXPECT_EQ(down[2].Word(96), ADAPTER);
    EXPECT_STREQ(TextAt(down[2], 380), "AB123456");
    EXPECT_TRUE(lib.Errors.Wait("AB123456 removed (cause: Socket closed in a clean manner)\n"));

    // It comes back under its old handle, and numbering starts anew.
    gateway.Report(ADAPTER, record, false, true);
    EXPECT_EQ(TakeEventIds(), (Ids{0x02010001, 0x02010003}));
}

TEST_F(PeerEventsTest, AHostIsAnnouncedWhenItHasSaidWhatItWants)
{
    using Ids = std::vector<std::uint32_t>;
    HostUp();
    EXPECT_EQ(TakeEventIds(), Ids{0x02010013});
    WireMsg done;
    done.Header().MsgId = std::uint32_t{DUZ_MSG_ID_GW_OP_HOST_FILTER_DONE};
    done.Word(96, 5);
    gateway.Receive(HOST, true, {done, done});
    const std::vector<WireMsg> added = TakeEvents(hEvents);
    ASSERT_EQ(IdsOf(added), Ids{0x02010011});
    EXPECT_EQ(added[0].Header().un32Length, 520u);
    EXPECT_EQ(added[0].Word(100), HOST);
    EXPECT_STREQ(TextAt(added[0], 96 + 152), "host");
    EXPECT_EQ(added[0].Word(96 + 416), 0x0A000008u);

    gateway.Report(HOST, HostRecord("host", "app", 0x0A00000800000009), false, false, DUZ_GW_CAUSE_RX_ERROR);
    const std::vector<WireMsg> gone = TakeEvents(hEvents);
    ASSERT_EQ(IdsOf(gone), (Ids{0x02010014, 0x02010012}));
    EXPECT_EQ(gone[1].Header().un32Length, 528u);
    EXPECT_STREQ(TextAt(gone[1], 104 + 280), "app");

    HostUp(0x02021500); // knows no such message
    EXPECT_EQ(TakeEventIds(), (Ids{0x02010011, 0x02010013}));
}

TEST_F(PeerEventsTest, AHostCanShowItselfAsAnAdapter)
{
    _DUZ_GW_HOST_RECORD record = HostRecord("host", "app", 0x0A00000800000009, 0x02021500);
    record.un8HostType = DUZ_ADAPTER_TYPE_HOST;
    gateway.Report(HOST, record, true, false);
    const std::vector<WireMsg> events = TakeEvents(hEvents);
    ASSERT_EQ(IdsOf(events), (std::vector<std::uint32_t>{0x02010001, 0x02010003}));
    EXPECT_EQ(events[0].Word(104), DUZ_ADAPTER_TYPE_HOST);
    EXPECT_STREQ(TextAt(events[0], 376), "host");
    _DUZ_ADAPTER_INFO info;
    EXPECT_EQ(DUZGetAdapterInfo(lib, HOST, &info), DUZ_RESULT_API_OK);
}

TEST_F(PeerEventsTest, APeerWithoutRoomIsDisconnected)
{
    for (DUZ_ADAPTER_HANDLE i = 0; i <= DUZ_MAX_PEERS; ++i)
        gateway.Report(HOST + i, HostRecord("host", "app", i + 1, 0x02021500), true, false);
    EXPECT_EQ(gateway.Get(HOST + DUZ_MAX_PEERS - 1).un32NbDisconnects, 0u);
    EXPECT_EQ(gateway.Get(HOST + DUZ_MAX_PEERS).un32NbDisconnects, 1u);
    EXPECT_TRUE(lib.Errors.Wait("DuzHostAdapterPathAdd: DUZ_RESULT_API_NOT_ENOUGH_MEMORY\n"));
    // One leaves, and there is room.
    gateway.Report(HOST, HostRecord("host", "app", 1, 0x02021500), false, false);
    gateway.Report(HOST + DUZ_MAX_PEERS, HostRecord("host", "app", 99, 0x02021500), true, false);
    EXPECT_EQ(gateway.Get(HOST + DUZ_MAX_PEERS).un32NbDisconnects, 1u);
}

TEST(GatewayInstances, AreNotTiedToAGuessedAddress)
{
    FakeGateway gateway;
    OpenLibrary lib([](_DUZ_LIB_PARAMS& params) {
        params.fDisableAdapterComm = 0;
        params.fEnableHostComm = 1;
    });
    {
        const DuzMainGuard guard(lib);
        ASSERT_TRUE(lib->Network.fGuessLocal);
        std::strcpy(lib->Network.szLocalGw0, "10.0.0.1"); // as after the first peer
    }
    _DUZ_LIB_PARAMS params = lib.Params;
    params.fDisableAutoDiscovery = 1;
    EXPECT_EQ(DUZModifLibParams(lib, &params), DUZ_RESULT_API_OK);
    EXPECT_TRUE(gateway.apParams[0]->fDisableAutoDiscovery);
    EXPECT_STREQ(gateway.apParams[0]->AdapterGwParams.szIpAddress0, "");
    EXPECT_STREQ(gateway.apParams[1]->HostGwParms.szIpAddress0, "");
}

TEST(GatewayInstances, SearchNetworksThatComeLate)
{
    FakeGateway gateway;
    OpenLibrary lib;
    if (DuzFirstLocalAddress() == 0)
        GTEST_SKIP() << "this host has no network";
    // A thread of its own, since it doesn't come back to this host's interfaces.
    bool fAllowed = false;
    std::uint32_t un32Address = 0;
    std::thread([&] {
        fAllowed = unshare(CLONE_NEWNET) == 0;
        const DuzMainGuard guard(lib);
        EXPECT_EQ(DuzIpAddressesUpdate(lib), DUZ_RESULT_API_OK);
        un32Address = DuzFirstLocalAddress();
    }).join();
    if (!fAllowed)
        GTEST_SKIP() << "this user may not make network namespaces";
    EXPECT_EQ(un32Address, 0u);
}

TEST(GatewayInstances, FollowTheParameters)
{
    FakeGateway gateway;
    OpenLibrary lib([](_DUZ_LIB_PARAMS& params) { params.fDisableAdapterComm = 0; });
    ASSERT_NE(gateway.apParams[0], nullptr);
    EXPECT_TRUE(gateway.afEnabled[0]);
    EXPECT_EQ(gateway.apParams[0]->un32GwReplyId, 0x47575041u);
    EXPECT_EQ(gateway.apParams[0]->un8PeerHandlesBase, 202);
    EXPECT_EQ(gateway.apParams[1], nullptr);

    // The adapters' instance goes on when the other one can't be made.
    gateway.fRefuseHosts = true;
    _DUZ_LIB_PARAMS params = lib.Params;
    params.fEnableHostComm = 1;
    EXPECT_TRUE(DuzFailed(DUZModifLibParams(lib, &params)));
    EXPECT_TRUE(lib.Errors.Wait("Hosts Gateway Library Allocate failed\n"));
    EXPECT_NE(gateway.apParams[0], nullptr);
    gateway.fRefuseHosts = false;
    EXPECT_EQ(DUZModifLibParams(lib, &params), DUZ_RESULT_API_OK);
    ASSERT_NE(gateway.apParams[1], nullptr);
    EXPECT_TRUE(gateway.afEnabled[1]);
    EXPECT_EQ(gateway.apParams[1]->HostGwParms.HostId(), lib->Network.un64HostId);
    EXPECT_STREQ(gateway.apParams[1]->HostGwParms.szApplicationName, lib.Params.szApplicationName);

    params.fDisableAdapterComm = 1;
    EXPECT_EQ(DUZModifLibParams(lib, &params), DUZ_RESULT_API_OK);
    EXPECT_FALSE(gateway.afEnabled[0]);
    lib.Close();
    EXPECT_EQ(gateway.apParams[0], nullptr);
    EXPECT_EQ(gateway.apParams[1], nullptr);
}

} // namespace
