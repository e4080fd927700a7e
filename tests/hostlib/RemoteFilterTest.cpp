// What peers are told of this host's filters, and what this host does with theirs.
#include "PeerFixture.h"

#include "LibraryMsg.h"
#include "RemoteFilter.h"

namespace {

constexpr std::uint32_t NOTIFICATIONS = DUZ_MSG_TYPE_NOTIFICATION;

_DUZ_FILTER_PARAMS Criterion(std::uint32_t un32Mask, std::uint32_t un32Group = 0, std::uint32_t un32Types = 0,
                             DUZ_ADAPTER_HANDLE hAdapter = 0)
{
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1u;
    criterion.un32FilterMask = un32Mask;
    criterion.MsgGroup = un32Group;
    criterion.MsgTypeMask = un32Types;
    criterion.hAdapter = hAdapter;
    return criterion;
}

class RemoteFilterTest : public PeerFixture {
  protected:
    DUZ_FILTER_HANDLE Create(std::vector<_DUZ_FILTER_PARAMS> criteria)
    {
        DUZ_FILTER_HANDLE hFilter = nullptr;
        EXPECT_EQ(
            DUZCreateMsgFilterEx(lib, static_cast<std::uint32_t>(criteria.size()), criteria.data(), &hFilter),
            DUZ_RESULT_API_OK);
        return hFilter;
    }
    void Modify(DUZ_FILTER_HANDLE hFilter, _DUZ_FILTER_PARAMS criterion)
    {
        EXPECT_EQ(DUZModifyMsgFilter(lib, hFilter, 1, &criterion, nullptr), DUZ_RESULT_API_OK);
    }
    // The last digit of each remote-filter message.
    std::string TakeOperations(DUZ_ADAPTER_HANDLE hPeer)
    {
        std::string strIds;
        for (const WireMsg& msg : gateway.TakeSent(hPeer))
            if (msg.Header().MsgGroup() == DUZ_GW_MSG_GROUP &&
                msg.Header().MsgId != DUZ_MSG_ID_GW_OP_HOST_ACK)
                strIds += std::to_string(msg.Header().MsgId & 0xF);
        return strIds;
    }
};

TEST_F(RemoteFilterTest, TellsWhichEventsAreWanted)
{
    Create({Criterion(DUZ_FILTER_MSG_GROUP, 0x0201)}); // made here
    AdapterUp();
    HostUp();
    const std::vector<WireMsg> clear = TakeSent(HOST, DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR);
    ASSERT_EQ(clear.size(), 1u);
    EXPECT_EQ(clear[0].Header().un32Length, 616u);
    EXPECT_EQ(clear[0].Word(96), 5u);
    EXPECT_EQ(clear[0].Word(100), 1u);
    EXPECT_STREQ(reinterpret_cast<const char*>(&clear[0].Image()[488]), DUZ_VERSION_STRING);
    EXPECT_EQ(TakeOperations(ADAPTER), "04");

    const struct {
        std::vector<_DUZ_FILTER_PARAMS> criteria;
        bool fAdapter;
        bool fHost;
    } CASES[] = {
        {{Criterion(0)}, true, true},
        {{Criterion(DUZ_FILTER_MSG_TYPE, 0, DUZ_MSG_TYPE_RESPONSE)}, false, false},
        {{Criterion(DUZ_FILTER_NOT_MSG_TYPE, 0, NOTIFICATIONS)}, false, false},
        {{Criterion(DUZ_FILTER_MSG_GROUP, 0x0701)}, false, true},
        {{Criterion(DUZ_FILTER_MSG_GROUP, 0x0401)}, true, false},
        {{Criterion(DUZ_FILTER_ADAPTER, 0, 0, ADAPTER)}, true, false},
        {{Criterion(0), Criterion(DUZ_FILTER_NEGATIVE | DUZ_FILTER_NOT_ADAPTER, 0, 0, HOST)}, false, true},
        // Refuses one group of the others only.
        {{Criterion(0),
          Criterion(DUZ_FILTER_NEGATIVE | DUZ_FILTER_NOT_ADAPTER | DUZ_FILTER_MSG_GROUP, 0x0401, 0, HOST)},
         true,
         true},
    };
    for (const auto& test : CASES) {
        SCOPED_TRACE(&test - CASES);
        DUZ_FILTER_HANDLE hFilter = Create(test.criteria);
        EXPECT_EQ(TakeOperations(ADAPTER), test.fAdapter ? "1" : "");
        EXPECT_EQ(TakeOperations(HOST), test.fHost ? "1" : "");
        DUZDestroyMsgFilterEx(lib, &hFilter);
        EXPECT_EQ(TakeOperations(ADAPTER), test.fAdapter ? "2" : "");
        EXPECT_EQ(TakeOperations(HOST), test.fHost ? "2" : "");
    }
}

TEST_F(RemoteFilterTest, PassesChangesOnAsThePeerUnderstandsThem)
{
    const struct {
        std::uint32_t un32Build;
        const char* pszAtStart;
        const char* pszModified;
    } CASES[] = {{0x004E0000, "", ""},
                 {0x00540000, "01", "21"},
                 {0x00540001, "01", "1"},
                 {DUZ_BUILD_NUMBER, "014", "1"}};
    const DUZ_FILTER_HANDLE hFilter = Create({Criterion(DUZ_FILTER_MSG_GROUP, 0x0401)});
    for (const auto& test : CASES) {
        SCOPED_TRACE(test.un32Build);
        AdapterUp(test.un32Build);
        EXPECT_EQ(TakeOperations(ADAPTER), test.pszAtStart);
        Modify(hFilter, Criterion(DUZ_FILTER_MSG_GROUP, 0x0402));
        EXPECT_EQ(TakeOperations(ADAPTER), test.pszModified);
        Modify(hFilter, Criterion(DUZ_FILTER_MSG_GROUP, 0x0701));
        EXPECT_EQ(TakeOperations(ADAPTER), *test.pszModified ? "2" : "");
        Modify(hFilter, Criterion(DUZ_FILTER_MSG_GROUP, 0x0401));
        EXPECT_EQ(TakeOperations(ADAPTER), *test.pszModified ? "1" : "");
        gateway.Report(ADAPTER, AdapterRecord("AB123456"), false, false);
    }
}

WireMsg CreateOperation(std::uint32_t un32Number, const std::vector<_DUZ_FILTER_PARAMS>& criteria)
{
    WireMsg msg;
    msg.Resize(112 + criteria.size() * sizeof(_DUZ_FILTER_PARAMS));
    msg.Header().MsgId = std::uint32_t{DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE};
    msg.Word(96, 5).Word(104, un32Number).Word(108, static_cast<std::uint32_t>(criteria.size()));
    if (!criteria.empty())
        std::memcpy(&msg.Image()[112], criteria.data(), criteria.size() * sizeof(_DUZ_FILTER_PARAMS));
    return msg;
}

TEST_F(RemoteFilterTest, SendsEventsOnlyWhereTheyAreWanted)
{
    HostUp();
    const auto IsSent = [&](std::uint32_t un32Group) {
        gateway.TakeSent(HOST);
        DUZ_MSG_HANDLE hMsg = NewMsg(lib, 0, un32Group);
        hMsg->MsgType = NOTIFICATIONS;
        hMsg->hAdapter = DUZ_HOSTLIB_BROADCAST_HANDLE;
        EXPECT_EQ(DUZSendMsgEx(lib, &hMsg, nullptr), DUZ_RESULT_API_OK);
        return !gateway.TakeSent(HOST).empty();
    };
    EXPECT_FALSE(IsSent(0x0701));
    gateway.Receive(
        HOST, true,
        {CreateOperation(1, {Criterion(DUZ_FILTER_NEGATIVE | DUZ_FILTER_MSG_GROUP, 0x0701), Criterion(0)})});
    EXPECT_FALSE(IsSent(0x0701));
    EXPECT_TRUE(IsSent(0x0702));
    // What one filter refuses another may want; this host's handle and serial numbers don't count.
    gateway.Receive(
        HOST, true,
        {CreateOperation(2, {Criterion(DUZ_FILTER_ADAPTER | DUZ_FILTER_SERIAL_NUMBER, 0, 0, 77)})});
    EXPECT_TRUE(IsSent(0x0701));
    gateway.Receive(HOST, true, {CreateOperation(2, {Criterion(DUZ_FILTER_MSG_GROUP, 0x0703)})});
    EXPECT_FALSE(IsSent(0x0701));

    WireMsg clear;
    clear.Resize(616).Word(96, 5);
    clear.Header().MsgId = std::uint32_t{DUZ_MSG_ID_GW_OP_HOST_FILTER_CLEAR};
    gateway.Receive(HOST, true, {clear});
    EXPECT_FALSE(IsSent(0x0702));
}

TEST_F(RemoteFilterTest, AnswersInThePeersByteOrder)
{
    HostUp();
    const auto Swap = [](WireMsg& msg, std::size_t offset) {
        msg.Word(offset, __builtin_bswap32(msg.Word(offset)));
    };
    WireMsg create = CreateOperation(3, {Criterion(DUZ_FILTER_MSG_GROUP, 0x0701)});
    for (std::size_t offset : {44, 96, 104, 108, 112, 116, 120, 124, 128, 132, 136})
        Swap(create, offset);
    gateway.TakeSent(HOST);
    gateway.Receive(HOST, true, {create});
    const std::vector<WireMsg> answers = TakeSent(HOST, DUZ_MSG_ID_GW_OP_HOST_FILTER_CREATE);
    ASSERT_EQ(answers.size(), 1u);
    EXPECT_EQ(answers[0].Header().MsgType, 2u);
    EXPECT_EQ(answers[0].Word(96), 0x05000000u);
    EXPECT_EQ(answers[0].Word(100), __builtin_bswap32(DUZ_RESULT_API_OK));
    EXPECT_EQ(answers[0].Word(104), 0x03000000u);
    const DuzMainGuard guard(lib);
    const DuzRemoteFilters& Filters = *DuzHostAdapterOrHostByHandle(lib, HOST)->pRemoteFilters;
    ASSERT_EQ(Filters.Filters.size(), 1u);
    EXPECT_EQ(Filters.Filters[0].un32Number, 3u);
    EXPECT_EQ(Filters.Filters[0].Criteria[0].MsgGroup, 0x0701u);
}

TEST_F(RemoteFilterTest, KeepsNoEndlessAnswersForWhoNeverReads)
{
    HostUp();
    gateway.Change(HOST, [](FakeGateway::Peer& peer) { peer.un32Room = 0; });
    const std::uint32_t un32Limit = lib.Params.un32SendFifoSize;
    const std::vector<WireMsg> some(100, CreateOperation(1, {Criterion(0)}));
    for (std::uint32_t i = 0; i <= un32Limit + 100; i += 100)
        gateway.Receive(HOST, true, some);
    const DuzMainGuard guard(lib);
    EXPECT_EQ(DuzHostAdapterOrHostByHandle(lib, HOST)->SendFifo.un32Count, un32Limit);
}

TEST_F(RemoteFilterTest, RefusesWhatMakesNoSense)
{
    HostUp();
    AdapterUp();
    const auto ResultOf = [&](DUZ_ADAPTER_HANDLE hPeer, const WireMsg& msg) -> std::uint32_t {
        gateway.TakeSent(hPeer);
        gateway.Receive(hPeer, true, {msg});
        const std::vector<WireMsg> answers = TakeSent(hPeer, msg.Header().MsgId);
        return answers.empty() ? 0 : answers[0].Word(100);
    };
    EXPECT_EQ(ResultOf(HOST, CreateOperation(1, {})), DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_EQ(ResultOf(HOST, CreateOperation(1, std::vector(129, Criterion(0)))),
              DUZ_RESULT_API_INVALID_PARAM);
    EXPECT_EQ(ResultOf(ADAPTER, CreateOperation(1, {Criterion(0)})), DUZ_RESULT_API_NOT_SUPPORTED);
    // These get no answer.
    EXPECT_EQ(ResultOf(HOST, CreateOperation(1, {Criterion(0)}).Word(108, 2)), 0u);
    EXPECT_EQ(ResultOf(HOST, CreateOperation(1, {Criterion(0)}).Word(108, 0xFFFFFFFF)), 0u);
    EXPECT_EQ(ResultOf(HOST, CreateOperation(1, {Criterion(0)}).Word(96, 6)), 0u);
    WireMsg destroy;
    destroy.Header().MsgId = std::uint32_t{DUZ_MSG_ID_GW_OP_HOST_FILTER_DESTROY};
    EXPECT_EQ(ResultOf(HOST, WireMsg(destroy).Resize(96)), 0u);
    EXPECT_EQ(ResultOf(HOST, WireMsg(destroy).Resize(112).Word(96, 5)), 0u);
    EXPECT_EQ(ResultOf(HOST, WireMsg(destroy).Word(96, 5)), DUZ_RESULT_API_OK);
}

} // namespace
