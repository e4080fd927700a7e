#include "LibContext.h"
#include "OpenLibrary.h"
#include "hostlib/DuzPlainApi.h"

#include <cstring>

namespace {

void SendToThisHost(DUZ_LIB_HANDLE hLib)
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    ASSERT_EQ(DUZGetMsg(hLib, 100, &hMsg), DUZ_RESULT_API_OK);
    hMsg->MsgId = 0x09990001u;
    hMsg->MsgType = std::uint32_t{DUZ_MSG_TYPE_NOTIFICATION};
    hMsg->hAdapter = DUZ_HOSTLIB_ADAPTER_HANDLE;
    ASSERT_EQ(DUZSendMsgEx(hLib, &hMsg, nullptr), DUZ_RESULT_API_OK);
}

TEST(Stats, FollowMessagesThroughAFilter)
{
    OpenLibrary lib;
    DUZ_FILTER_HANDLE hFilter = nullptr;
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1u;
    ASSERT_EQ(DUZCreateMsgFilterEx(lib, 1, &criterion, &hFilter), DUZ_RESULT_API_OK);
    for (int i = 0; i < 3; ++i)
        SendToThisHost(lib);
    DUZ_MSG_HANDLE hMsg = nullptr;
    ASSERT_EQ(DUZReceiveMsg(lib, hFilter, 0, &hMsg), DUZ_RESULT_API_OK);

    _DUZ_FILTER_STATS filterStats;
    ASSERT_EQ(DUZLibGetFilterStats(lib, hFilter, &filterStats), DUZ_RESULT_API_OK);
    EXPECT_EQ(filterStats.un64NbMsgQueuedTotal, 3u);
    EXPECT_EQ(filterStats.un32NbMsgQueued, 2u);
    EXPECT_EQ(filterStats.un32NbMsgQueuedMax, 3u);
    EXPECT_EQ(filterStats.un64NbReceiveWithMsg, 1u);

    _DUZ_LIB_STATS stats;
    ASSERT_EQ(DUZLibGetStats(lib, &stats), DUZ_RESULT_API_OK);
    EXPECT_EQ(stats.un32CurrentAllocated, 3u);
    EXPECT_EQ(stats.un64RxMsgConsumedByApp, 1u);
    EXPECT_EQ(stats.un32FilterAlloc, 1u);

    EXPECT_FALSE(DuzFailed(DUZReleaseMsgEx(lib, &hMsg)));
    EXPECT_FALSE(DuzFailed(DUZDestroyMsgFilterEx(lib, &hFilter)));
    ASSERT_EQ(DUZLibGetStats(lib, &stats), DUZ_RESULT_API_OK);
    EXPECT_EQ(stats.un32CurrentAllocated, 0u);
    EXPECT_EQ(stats.un32FilterFreed, 1u);
}

TEST(Stats, RefuseNullArguments)
{
    OpenLibrary lib;
    _DUZ_LIB_STATS stats;
    std::memset(&stats, 0xAA, sizeof(stats));
    EXPECT_EQ(DUZLibGetStats(nullptr, &stats), DUZ_RESULT_API_INVALID_LIB_HANDLE);
    EXPECT_EQ(stats.un64TxMsg, 0u);
    _DUZ_FILTER_STATS filterStats;
    std::memset(&filterStats, 0xAA, sizeof(filterStats));
    EXPECT_EQ(DUZLibGetFilterStats(lib, nullptr, &filterStats), DUZ_RESULT_API_NULL_PARAM);
    EXPECT_EQ(filterStats.un64NbMsgQueuedTotal, 0u);
}

TEST(Stats, AreDumpedInOrder)
{
    OpenLibrary lib([](_DUZ_LIB_PARAMS& params) {
        params.un32NbPreAllocBufferPools = 1;
        params.aun32PreAllocBufferPools[0] = {512, 3};
    });
    {
        const DuzMainGuard guard(lib);
        _DUZ_PEER_CONTEXT* const pPeer = DuzPeerCreate(lib, 202, "serial");
        ASSERT_NE(pPeer, nullptr);
        std::strcpy(pPeer->HostInfo.szHostName, "host");
        std::strcpy(pPeer->HostInfo.szApplicationName, "app");
        pPeer->un32TxAckSeqRetransmit = 7;
    }
    ASSERT_EQ(DUZLibStats(lib), DUZ_RESULT_API_OK);
    ASSERT_TRUE(lib.Errors.Wait("DUZLibStats end"));
    std::string text;
    for (const std::string& line : lib.Errors.Lines())
        text += line;
    std::size_t position = 0;
    for (const char* pszPart :
         {"DUZLibStats:\n  BufPoolHit          = 0\n  BufPoolHit release  = 0\n",
          "  CurrentAllocated    = 0\n  BufPool size 512: (3/3 in pool)\n    BufPoolHit          = 0\n",
          "  BufPool size > 512: (no buffer pool)\n    BufPoolMiss(malloc) = 0\n",
          "  RxMsg              = 0\n", "  RxMsgMatchNoQ      = 0\n  SignoMatchNoQ      = 0x0\n",
          "  MsgSerial          = ", "  FilterOwned        = 0\n\n  AdapterList        = 1\n",
          "  Adapters:\n    host.app:\n", "      TxMsg            = 0\n",
          "      TxAckSeq         = 7 (to retransmit) 0 (to free)\n", "DUZLibStats end\n\n"}) {
        const std::size_t found = text.find(pszPart, position);
        ASSERT_NE(found, std::string::npos) << pszPart << "not after " << position << " in\n" << text;
        position = found;
    }
}

} // namespace
