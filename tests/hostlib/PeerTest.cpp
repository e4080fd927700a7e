#include "Peer.h"

#include "LibContext.h"
#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"

#include <array>
#include <cstring>

namespace {

constexpr std::uint64_t HOST_ID = 0x0A00000100001234;

// Puts peers into the table as if a network path had come up.
class PeerTest : public testing::Test {
  protected:
    PeerTest()
    {
        const DuzMainGuard guard(lib);
        std::strcpy(lib->Network.szLocalGw0, "10.0.0.1");
    }
    _DUZ_PEER_CONTEXT* AddAdapter(DUZ_ADAPTER_HANDLE hPeer, const char* pszSerial)
    {
        const DuzMainGuard guard(lib);
        _DUZ_PEER_CONTEXT* const pPeer = Add(hPeer, pszSerial);
        pPeer->fIsAdapter = true;
        pPeer->AdapterInfo.hAdapter = hPeer;
        std::strcpy(pPeer->AdapterInfo.szAdapterName, pszSerial);
        std::strcpy(pPeer->AdapterInfo.szIpAddress0, "127.0.0.1");
        std::strcpy(pPeer->AdapterInfo.szIpAddress1, "10.1.0.9");
        return pPeer;
    }
    _DUZ_PEER_CONTEXT* AddHost(DUZ_ADAPTER_HANDLE hPeer, std::uint64_t un64HostId)
    {
        const DuzMainGuard guard(lib);
        _DUZ_PEER_CONTEXT* const pPeer = Add(hPeer, "host");
        pPeer->HostInfo.hHost = hPeer;
        pPeer->HostInfo.un64HostId = un64HostId;
        std::strcpy(pPeer->HostInfo.szIpAddress0, "10.0.0.9");
        return pPeer;
    }
    _DUZ_PEER_CONTEXT* Add(DUZ_ADAPTER_HANDLE hPeer, const char* pszName)
    {
        const DuzMainGuard guard(lib);
        _DUZ_PEER_CONTEXT* const pPeer = DuzPeerCreate(lib, hPeer, pszName);
        pPeer->fAnnounced = true;
        pPeer->SendFifo.ahMsg = std::make_unique<DUZ_MSG_HANDLE[]>(4);
        pPeer->SendFifo.un32Capacity = 4;
        return pPeer;
    }

    OpenLibrary lib;
};

TEST_F(PeerTest, ListsWhatIsAnnouncedInOrderOfHandles)
{
    std::array<DUZ_ADAPTER_HANDLE, 4> ahPeers{};
    std::uint32_t un32Count = 9;
    EXPECT_EQ(DUZGetAdaptersList(lib, 4, &un32Count, ahPeers.data()), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Count, 0u);

    AddAdapter(30, "C");
    AddAdapter(10, "A");
    AddHost(0xCB000001, HOST_ID);
    AddHost(20, 1)->fActsAsAdapter = true;
    AddAdapter(40, "gone")->fAnnounced = false;
    EXPECT_EQ(DUZGetAdaptersList(lib, 3, &un32Count, ahPeers.data()), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Count, 3u);
    EXPECT_EQ(ahPeers, (std::array<DUZ_ADAPTER_HANDLE, 4>{10, 20, 30, 0}));

    ahPeers = {};
    EXPECT_EQ(DUZGetAdaptersList(lib, 2, &un32Count, ahPeers.data()), DUZ_RESULT_API_INCOMPLETE);
    EXPECT_EQ(un32Count, 2u);
    EXPECT_LT(ahPeers[0], ahPeers[1]);
    EXPECT_EQ(ahPeers[2], 0u);

    EXPECT_EQ(DUZGetRemoteHostsList(lib, 4, &un32Count, ahPeers.data()), DUZ_RESULT_API_OK);
    EXPECT_EQ(un32Count, 1u);
    EXPECT_EQ(ahPeers[0], 0xCB000001);
}

TEST_F(PeerTest, TellsAboutAdapters)
{
    AddHost(0xCB000001, HOST_ID);
    std::strcpy(AddAdapter(10, "KPB_10")->AdapterInfoMore.szAlternateName, "alternate");
    _DUZ_ADAPTER_INFO info;
    for (const char* pszName : {"KPB_10", "alternate"}) {
        ASSERT_EQ(DUZFindAdapter(lib, pszName, &info), DUZ_RESULT_API_OK);
        EXPECT_EQ(info.hAdapter, 10u);
    }
    // Only this host knows the loopback address by that name.
    EXPECT_STREQ(info.szIpAddress0, "10.0.0.1");
    EXPECT_STREQ(info.szIpAddress1, "10.1.0.9");

    EXPECT_EQ(DUZFindAdapter(lib, "KPB_1", &info), DUZ_RESULT_API_NOT_FOUND);
    EXPECT_EQ(DUZFindAdapter(lib, "", &info), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(DUZGetAdapterInfo(lib, 0xCB000001, &info), DUZ_RESULT_API_INVALID_HANDLE);
    EXPECT_EQ(DUZGetAdapterInfo(lib, 0, &info), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(DUZGetAdapterInfo(lib, 10, nullptr), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_TRUE(lib.Errors.Wait("DuzHostAdapterGetInfo: Invalid Handle\n"));
    EXPECT_TRUE(lib.Errors.Wait("DUZGetAdapterInfo: DUZ_RESULT_API_NULL_PARAM\n"));
}

TEST_F(PeerTest, TellsAboutHosts)
{
    AddHost(0xCB000001, HOST_ID);
    _DUZ_HOST_INFO info;
    ASSERT_EQ(DUZFindRemoteHostById(lib, HOST_ID, &info), DUZ_RESULT_API_OK);
    EXPECT_EQ(info.hHost, 0xCB000001);
    EXPECT_STREQ(info.szIpAddress0, "10.0.0.9");
    EXPECT_EQ(DUZFindRemoteHostById(lib, HOST_ID + 1, &info), DUZ_RESULT_API_NOT_FOUND);
    EXPECT_EQ(DUZGetRemoteHostInfo(lib, 0xCB000002, &info), DUZ_RESULT_API_INVALID_HANDLE);

    ASSERT_EQ(DUZGetRemoteHostInfo(lib, 0xDA00FFFF, &info), DUZ_RESULT_API_OK);
    EXPECT_EQ(info.hHost, 0xDA00FFFF);
    EXPECT_STREQ(info.szHostName, lib.Params.szHostName);
    EXPECT_STREQ(info.szIpAddress0, "10.0.0.1");
    EXPECT_EQ(info.un32BuildNumber, DUZ_BUILD_NUMBER);
}

TEST_F(PeerTest, SendsACappedMessageDelay)
{
    const _DUZ_PEER_CONTEXT* const pPeer = AddAdapter(10, "A");
    EXPECT_EQ(DUZAdapterMsgDelay(lib, 11, 5), DUZ_RESULT_API_INVALID_HANDLE);
    ASSERT_EQ(DUZAdapterMsgDelay(lib, 10, 1000), DUZ_RESULT_API_OK);
    const DuzMainGuard guard(lib);
    ASSERT_EQ(pPeer->SendFifo.un32Count, 1u);
    const _DUZ_MSG_HEADER& msg = *pPeer->SendFifo.ahMsg[0];
    const auto* const pun8Image = reinterpret_cast<const std::uint8_t*>(&msg);
    EXPECT_EQ(msg.MsgId, 0x020D0106u);
    EXPECT_EQ(msg.un32Length, 112u);
    EXPECT_EQ(LoadBe32(pun8Image + 96), 5u);
    EXPECT_EQ(LoadBe32(pun8Image + 104), 250u);
}

TEST_F(PeerTest, KeepsRedundancySettingsPerPeer)
{
    const _DUZ_PEER_CONTEXT* const pPeer = AddAdapter(10, "A");
    _DUZ_NETWORK_REDUNDANCY_PARAMETERS redundancy{1, 1000, 3000, 9000, 1, 0, 0, 0xFFFFFFFF};
    EXPECT_EQ(DUZConfigureNetworkRedundancy(lib, 11, &redundancy), DUZ_RESULT_API_INVALID_HANDLE);
    ASSERT_EQ(DUZConfigureNetworkRedundancy(lib, 0, &redundancy), DUZ_RESULT_API_OK);
    EXPECT_FALSE(pPeer->fBothGatewaysEnabled);
    EXPECT_EQ(pPeer->un32PollDelayMs, 1000u);
    EXPECT_EQ(pPeer->un32FlowControlEffective, 16u);
    redundancy.un32AdapterDownDelayMs = 6000;
    EXPECT_EQ(DUZConfigureNetworkRedundancy(lib, 0, &redundancy), DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_TRUE(lib.Errors.Wait("DUZConfigureNetworkRedundancy: Invalid network redundancy parameters\n"));
}

TEST_F(PeerTest, HoldsALimitedNumber)
{
    for (DUZ_ADAPTER_HANDLE hPeer = 1; hPeer <= DUZ_MAX_PEERS; ++hPeer)
        AddAdapter(hPeer, "A");
    const DuzMainGuard guard(lib);
    EXPECT_EQ(DuzPeerCreate(lib, 100, "one too many"), nullptr);
    DuzPeerDestroy(lib, DuzHostAdapterOrHostByHandle(lib, 7));
    EXPECT_EQ(DuzHostAdapterOrHostByHandle(lib, 7), nullptr);
    EXPECT_EQ(DuzPeerCreate(lib, 8, "handle in use"), nullptr);
    EXPECT_NE(DuzPeerCreate(lib, 100, "in the free place"), nullptr);
}

} // namespace
