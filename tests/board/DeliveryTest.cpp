// What a host library may rely on: framing, numbering, acknowledgement, and nothing lost with a network.
#include "BoardProcess.h"
#include "TestHost.h"

#include <algorithm>
#include <string>
#include <vector>

namespace board {
namespace {

constexpr const char* GW0 = "127.0.0.2";
constexpr const char* GW1 = "127.0.0.3";
constexpr std::uint32_t EVENT = 0x04020005;
constexpr std::uint32_t OPERATION = 0x04050001;
const std::vector<HostConnection::Criterion> EVERYTHING{{}};

std::vector<std::uint32_t> numbers(HostConnection& host, std::size_t count)
{
    std::vector<std::uint32_t> result;
    for (std::size_t i = 0; i < count; ++i) {
        result.push_back(host.next().number());
    }
    return result;
}

void notify(BoardProcess& board, int count)
{
    for (int i = 0; i < count; ++i) {
        ASSERT_EQ(board.command("notify 0x04020005 0000000000000000"), "ok hosts=1");
    }
}

TEST(Delivery, HandshakeAndBatchesHaveTheExactBytes)
{
    BoardProcess board({"--first-number", "0xFFFFFFFF"});
    HostConnection host(GW0, board.tcpPort());
    EXPECT_EQ(host.readBytes(64), std::vector<std::uint8_t>(64, 0xFF)); // answer to the poll block
    host.createFilter(7, EVERYTHING);

    // The request comes back as an answer, with version and result.
    std::vector<std::uint8_t> unit = host.readBytes(64 + 160);
    ASSERT_EQ(unit.size(), 64U + 160U);
    const std::uint8_t* image = unit.data() + 64;
    EXPECT_EQ(load32(unit.data()), 1U);
    EXPECT_EQ(load32(unit.data() + 4), 160U);
    EXPECT_EQ(load32(image), 0x020D0101U);
    EXPECT_EQ(load32(image + 4), 2U);
    EXPECT_EQ(load32(image + 64), 0xFFFFFFFFU);
    EXPECT_EQ(load32(image + 96), 5U);
    EXPECT_EQ(load32(image + 100) >> 31, 0U);
    EXPECT_EQ(load32(image + 104), 7U);

    EXPECT_EQ(board.command("notify 0x04020005 0000000000000000cafe"), "ok hosts=1");
    unit = host.readBytes(64 + 98);
    ASSERT_EQ(unit.size(), 64U + 98U);
    std::vector<std::uint8_t> expected(98);
    store32(expected.data(), EVENT);
    store32(expected.data() + 4, 4);
    store32(expected.data() + 8, 98);
    store32(expected.data() + 12, 10);
    store32(expected.data() + 16, 10);
    store32(expected.data() + 20, 88);
    store32(expected.data() + 40, 1);
    store32(expected.data() + 44, 1);
    store32(expected.data() + 64, 1); // 0 is no number: 1 follows 0xFFFFFFFF
    store16(expected.data() + 82, 1);
    expected[96] = 0xCA;
    expected[97] = 0xFE;
    EXPECT_EQ(load32(unit.data()), 1U);
    EXPECT_EQ(load32(unit.data() + 4), 98U);
    EXPECT_EQ(std::vector<std::uint8_t>(unit.begin() + 64, unit.end()), expected);
}

TEST(Delivery, SendsAgainOnTheOtherNetworkWhatWasNotAcknowledged)
{
    BoardProcess board({"--first-number", "0xFFFFFFFC"});
    auto first = std::make_unique<HostConnection>(GW0, board.tcpPort());
    first->createFilter(1, EVERYTHING); // answered with 0xFFFFFFFC
    ASSERT_EQ(board.waitFor("filters=1"), "");
    HostConnection second(GW1, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw1=1"), "");

    notify(board, 5);
    EXPECT_EQ(numbers(*first, 5), (std::vector<std::uint32_t>{0xFFFFFFFD, 0xFFFFFFFE, 0xFFFFFFFF, 1, 2}));
    first->acknowledge(0xFFFFFFFF);
    ASSERT_EQ(board.waitFor("unacknowledged=2"), "");

    ASSERT_EQ(board.command("drop gw0"), "ok");
    EXPECT_TRUE(first->hasEnded());
    EXPECT_EQ(numbers(second, 2), (std::vector<std::uint32_t>{1, 2}));
    notify(board, 1);

    // The preferred network comes back and takes over; the second loss finds everything still there.
    first = std::make_unique<HostConnection>(GW0, board.tcpPort());
    EXPECT_EQ(numbers(*first, 3), (std::vector<std::uint32_t>{1, 2, 3}));
    ASSERT_EQ(board.command("drop gw0"), "ok");
    notify(board, 1);
    EXPECT_EQ(numbers(second, 5), (std::vector<std::uint32_t>{3, 1, 2, 3, 4}));
    second.acknowledge(4);
    EXPECT_EQ(board.waitFor("unacknowledged=0"), "");
    EXPECT_EQ(board.counter("faults"), 0U);
}

TEST(Delivery, GivesUpANetworkThatFellSilent)
{
    BoardProcess board;
    HostConnection lost(GW0, board.tcpPort(), HOST_ID, 100);
    lost.createFilter(1, EVERYTHING);
    ASSERT_EQ(board.waitFor("filters=1"), "");
    HostConnection other(GW1, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw1=1"), "");
    ASSERT_EQ(board.command("silence gw0 on"), "ok");
    notify(board, 1);
    EXPECT_EQ(other.next().msgId(), EVENT);
    EXPECT_EQ(board.counter("gw0"), 0U);
    EXPECT_EQ(board.counter("timeouts"), 1U);
}

TEST(Delivery, TakesEachNumberOnceAndInOrder)
{
    BoardProcess board;
    HostConnection first(GW0, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw0=1"), "");
    HostConnection second(GW1, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw1=1"), "");
    const std::vector<std::uint8_t> payload{0, 0, 0, 0, 0, 0, 0, 0, 0xAB, 0xCD, 0xEF, 1};

    // The first number sets the base, whatever it is.
    first.send({.msgId = OPERATION, .number = 0xFFFFFFFF, .serial = 77, .userContext1 = 5, .userContext2 = 6},
               payload);
    const Received answer = first.next();
    EXPECT_EQ(answer.msgId(), OPERATION);
    EXPECT_EQ(answer.word(4), 2U);
    EXPECT_EQ(answer.word(24), 77U);
    EXPECT_EQ(load64(answer.image.data() + 32), 5U);
    EXPECT_EQ(load64(answer.image.data() + 48), 6U);
    EXPECT_EQ(answer.word(84), 0xFFFFFFFFU); // acknowledges the request
    EXPECT_TRUE(std::equal(payload.begin(), payload.end(), answer.image.begin() + 88, answer.image.end()));

    second.send({.msgId = OPERATION, .number = 0xFFFFFFFF}, payload);
    ASSERT_EQ(board.waitFor("duplicates=1"), "");
    second.send({.msgId = OPERATION, .number = 2}, payload);
    ASSERT_EQ(board.waitFor("gaps=1"), "");
    second.send({.msgId = OPERATION, .number = 1, .serial = 78}, payload);
    EXPECT_EQ(first.next().word(24), 78U);

    // Nothing answers a notification, so the acknowledgement comes on its own.
    second.send({.msgId = OPERATION, .number = 2, .type = 4}, payload);
    const Received acknowledgement = first.nextOfAny();
    EXPECT_EQ(acknowledgement.msgId(), 0x020D0012U);
    EXPECT_EQ(acknowledgement.image.size(), 96U);
    EXPECT_EQ(acknowledgement.number(), 0U);
    EXPECT_EQ(acknowledgement.word(84), 2U);

    // Another connection count: the host numbers afresh.
    first.send({.msgId = OPERATION, .number = 1, .serial = 79, .count = 2}, payload);
    EXPECT_EQ(first.next().word(24), 79U);
}

TEST(Delivery, KeepsToTheFilters)
{
    struct Case {
        const char* name;
        std::vector<HostConnection::Criterion> criteria;
        const char* answer;
    };
    using Criterion = HostConnection::Criterion;
    // The notification is 0x04020005 with user context 2 = 9.
    const std::vector<Case> cases{
        {"group and type", {Criterion{.mask = 0xA, .typeMask = 4, .group = 0x0402}}, "ok hosts=1"},
        {"answers only", {Criterion{.mask = 0x2, .typeMask = 2}}, "ok hosts=0"},
        {"not answers", {Criterion{.mask = 0x200, .typeMask = 2}}, "ok hosts=1"},
        {"other group", {Criterion{.mask = 0x8, .group = 0x0453}}, "ok hosts=0"},
        {"id must differ", {Criterion{.mask = 0x400, .msgId = EVENT}}, "ok hosts=0"},
        {"second criterion",
         {Criterion{.mask = 4, .msgId = 1}, Criterion{.mask = 4, .msgId = EVENT}},
         "ok hosts=1"},
        {"context 1", {Criterion{.mask = 0x20, .userContext1 = 9}}, "ok hosts=0"},
        {"context 2", {Criterion{.mask = 0x40, .userContext2 = 9}}, "ok hosts=1"},
        {"negative first", {Criterion{.mask = 0x40000004, .msgId = EVENT}, Criterion{}}, "ok hosts=0"},
        {"peer and serial play no part", {Criterion{.mask = 0x11}}, "ok hosts=1"},
    };
    BoardProcess board;
    HostConnection host(GW0, board.tcpPort());
    ASSERT_EQ(board.waitFor("hosts=1"), "");
    EXPECT_EQ(board.command("notify 0x04020005 0000000000000000"), "ok hosts=0") << "no filter yet";
    unsigned long long received = 0;
    for (const Case& test : cases) {
        host.createFilter(1, test.criteria); // replaces the one before
        ASSERT_EQ(board.waitFor("received=" + std::to_string(++received)), "");
        EXPECT_EQ(board.command("notify 0x04020005 0000000000000000 9"), test.answer) << test.name;
    }
    // A filter that refuses doesn't speak for the others.
    host.createFilter(0, {Criterion{.mask = 0x40000000}});
    ASSERT_EQ(board.waitFor("filters=2"), "");
    EXPECT_EQ(board.command("notify 0x04020005 0000000000000000"), "ok hosts=1");

    std::vector<std::uint8_t> clear(528);
    store32(clear.data() + 8, 5);
    host.send({.msgId = 0x020D0100}, clear);
    EXPECT_EQ(board.waitFor("filters=0"), "");
}

TEST(Delivery, SendsLongPayloadsInFragments)
{
    BoardProcess board({"--do", "fragment 108"});
    HostConnection host(GW0, board.tcpPort());
    std::vector<std::uint8_t> payload(8 + 250);
    for (std::size_t i = 0; i < payload.size(); ++i) {
        payload[i] = static_cast<std::uint8_t>(i);
    }
    host.send({.msgId = OPERATION, .serial = 5}, payload);
    std::vector<std::uint8_t> body;
    const std::vector<std::pair<std::uint16_t, std::uint32_t>> expected{{1, 108}, {2, 108}, {0x8003, 58}};
    for (const auto& [fragment, length] : expected) {
        const Received message = host.next();
        EXPECT_EQ(load16(message.image.data() + 80), fragment);
        EXPECT_EQ(message.word(12), length);
        EXPECT_EQ(message.word(24), 5U);
        EXPECT_TRUE(std::equal(payload.begin(), payload.begin() + 8, message.image.begin() + 88));
        body.insert(body.end(), message.image.begin() + 96, message.image.end());
    }
    EXPECT_TRUE(std::equal(payload.begin() + 8, payload.end(), body.begin(), body.end()));
}

TEST(Delivery, WithholdsAnswersUntilTold)
{
    BoardProcess board({"--do", "answer off 0x04050001"});
    HostConnection host(GW0, board.tcpPort());
    const std::vector<std::uint8_t> payload(16);
    host.send({.msgId = OPERATION, .serial = 1}, payload);
    host.send({.msgId = OPERATION + 1, .serial = 2}, payload);
    EXPECT_EQ(host.next().word(24), 2U);
    EXPECT_EQ(board.counter("withheld"), 1U);
    ASSERT_EQ(board.command("answer on"), "ok");
    EXPECT_EQ(host.next().word(24), 1U);
}

// An old board keeps nothing, so it sends everything on both networks, acknowledged or not.
TEST(Delivery, AnOldBuildSendsOnBothNetworksAndWaitsForNoAcknowledgement)
{
    BoardProcess board({"--build", "799"});
    HostConnection first(GW0, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw0=1"), "");
    HostConnection second(GW1, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw1=1"), "");
    ASSERT_EQ(board.command("hold gw0 on"), "ok");
    notify(board, 2);
    EXPECT_EQ(numbers(second, 2), (std::vector<std::uint32_t>{1, 2}));
    EXPECT_EQ(board.counter("unacknowledged"), 2U);
    ASSERT_EQ(board.command("hold gw0 off"), "ok");
    EXPECT_EQ(numbers(first, 2), (std::vector<std::uint32_t>{1, 2}));
    EXPECT_EQ(board.waitFor("unacknowledged=0"), "");
}

// More than the board keeps unacknowledged, over a network that is lost on the way.
TEST(Delivery, ABurstArrivesWholeThroughALostNetwork)
{
    constexpr std::uint64_t COUNT = 200000;
    BoardProcess board;
    auto host = std::make_unique<HostConnection>(GW0, board.tcpPort());
    host->createFilter(1, EVERYTHING);
    ASSERT_EQ(board.waitFor("filters=1"), "");
    HostConnection other(GW1, board.tcpPort());
    ASSERT_EQ(board.waitFor("gw1=1"), "");
    ASSERT_EQ(board.command("burst 0x04020005 200000 100"), "ok");

    HostConnection* current = host.get();
    bool dropped = false;
    std::uint32_t last = 1;
    for (std::uint64_t expected = 0; expected < COUNT;) {
        const Received message = current->next();
        if (message.msgId() == 0) { // the connection is gone
            ASSERT_EQ(current, host.get());
            current = &other;
            continue;
        }
        if (message.number() != last + 1) {
            ASSERT_LE(message.number(), last) << "a gap";
            continue;
        }
        last = message.number();
        ASSERT_EQ(load64(message.image.data() + 96), expected);
        ++expected;
        if (expected == COUNT / 3) {
            ASSERT_EQ(board.command("drop gw0"), "ok");
            dropped = true;
        }
        if (expected % 1000 == 0) {
            (dropped ? other : *current).acknowledge(last);
        }
    }
    EXPECT_EQ(current, &other);
    other.acknowledge(last);
    EXPECT_EQ(board.waitFor("unacknowledged=0"), "");
    EXPECT_GT(board.counter("retransmitted"), 0U);
}

TEST(Delivery, ABrokenStreamEndsOnlyItself)
{
    BoardProcess board;
    HostConnection good(GW0, board.tcpPort());
    HostConnection bad(GW1, board.tcpPort(), HOST_ID + 1);
    ASSERT_EQ(board.waitFor("hosts=2"), "");
    std::vector<std::uint8_t> image(88, 0xFF);
    bad.write(image);
    ASSERT_EQ(board.waitFor("hosts=1"), "");
    EXPECT_EQ(board.counter("faults"), 1U);
    good.send({.msgId = OPERATION}, std::vector<std::uint8_t>(8));
    EXPECT_EQ(good.next().msgId(), OPERATION);
}

} // namespace
} // namespace board
