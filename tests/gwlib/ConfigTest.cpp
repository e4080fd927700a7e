#include "TestNetwork.h"

#include <cstring>

namespace {

using Config = TestNetwork;

TEST_F(Config, RefusesAnotherIdentity)
{
    TestInstance instance(HostParams());
    _DUZ_GW_LIB_PARAMS changed = HostParams();
    changed.un32GwPollId = 1;
    changed.aun16UdpPorts[1] = 99;
    EXPECT_EQ(DuzGwLibSetParam(instance, &changed), DUZ_RESULT_INVALID_PARAM);
    EXPECT_TRUE(instance.HasError("DuzGwLibSetParam: un32GwPollId cannot be modified\n"));
    EXPECT_EQ(instance->Params.aun16UdpPorts[1], 0);

    changed = HostParams();
    changed.HostGwParms.szApplicationName[0] = 'X';
    EXPECT_EQ(DuzGwLibSetParam(instance, &changed), DUZ_RESULT_INVALID_PARAM);
    changed = HostParams();
    changed.AdapterGwParams.szName[0] = 'X'; // not used by this instance
    EXPECT_EQ(DuzGwLibSetParam(instance, &changed), DUZ_RESULT_OK);
}

// The second network's interface came up after the instance.
TEST_F(Config, FillsMissingAddresses)
{
    const _DUZ_GW_LIB_PARAMS complete = HostParams();
    _DUZ_GW_LIB_PARAMS partial = complete;
    partial.HostGwParms.szIpAddress1[0] = '\0';
    TestInstance instance(partial);
    {
        const DuzGwGuard guard(instance);
        DuzGwLibForceDiscoverInternal(instance, true, true);
    }
    EXPECT_FALSE(instance->PollSockets[1].IsOpen());

    // Nothing new: no reason to search.
    EXPECT_EQ(DuzGwLibSetParam(instance, &partial), DUZ_RESULT_OK);
    EXPECT_FALSE(instance->fRediscoverInterfaces);

    _DUZ_GW_LIB_PARAMS moved = complete;
    std::strcpy(moved.HostGwParms.szIpAddress0, "10.92.0.1");
    EXPECT_EQ(DuzGwLibSetParam(instance, &moved), DUZ_RESULT_OK);
    EXPECT_EQ(instance->aun32LocalAddresses[0], GW0 | 1);
    EXPECT_EQ(instance->aun32LocalAddresses[1], GW1 | 1);
    EXPECT_STREQ(instance->OwnHostRecord.Params.szIpAddress0, "10.90.0.1");
    EXPECT_STREQ(instance->OwnHostRecord.Params.szIpAddress1, "10.91.0.1");
    EXPECT_TRUE(instance->PollSockets[1].IsOpen());
    EXPECT_TRUE(instance->fRediscoverInterfaces);
}

TEST_F(Config, DisablesAPathOfAPeer)
{
    TestInstance instance(HostParams());
    const auto pPeer = instance.MakePeer(HostRecord(GW0 | 9, GW1 | 9, 1), GW0 | 9);
    _DUZ_GW_REDUNDANCY redundancy{};
    EXPECT_EQ(DuzGwLibGetRedundancyParams(instance, 12, &redundancy), DUZ_RESULT_INVALID_HANDLE);
    EXPECT_EQ(DuzGwLibSetRedundancyParams(instance, 12, &redundancy), DUZ_RESULT_INVALID_HANDLE);
    EXPECT_EQ(DuzGwLibForceDisconnect(instance, 12, true, true), DUZ_RESULT_INVALID_HANDLE);
    ASSERT_EQ(DuzGwLibGetRedundancyParams(instance, pPeer->hPeer, &redundancy), DUZ_RESULT_OK);
    EXPECT_EQ(redundancy, instance->Params.Redundancy);

    for (DuzGwPath& Path : pPeer->Paths)
        Path.pRxSocket = Path.pTxSocket = std::make_shared<const DuzGwFd>();
    EXPECT_EQ(DuzGwLibSetRedundancyParams(instance, pPeer->hPeer, &redundancy), DUZ_RESULT_OK);
    EXPECT_FALSE(pPeer->fPollNow);
    redundancy.fGw0Enabled = 0;
    EXPECT_EQ(DuzGwLibSetRedundancyParams(instance, pPeer->hPeer, &redundancy), DUZ_RESULT_OK);
    EXPECT_TRUE(pPeer->fPollNow);
    EXPECT_TRUE(pPeer->Paths[0].fClose);
    EXPECT_EQ(pPeer->Paths[0].un32DownCause, DUZ_GW_CAUSE_DISABLED);
    EXPECT_FALSE(pPeer->Paths[1].fClose);
    EXPECT_EQ(DuzGwLibForceDisconnect(instance, pPeer->hPeer, false, true), DUZ_RESULT_OK);
    EXPECT_TRUE(pPeer->Paths[1].fClose);
}

} // namespace
