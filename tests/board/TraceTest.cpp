// What a host that traces may rely on: the stacks it finds, the requests it makes, and what it is shown.
#include "BoardProcess.h"
#include "TestHost.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <vector>

namespace board {
namespace {

constexpr const char* GW0 = "127.0.0.2";
constexpr std::uint32_t LINE_TRACE = 0x04020003;
constexpr std::uint32_t SS7_FRAME = 0x04020005;
constexpr std::uint32_t ISDN_FRAME = 0x04020008;
constexpr std::uint32_t PACKET_TRACE = 0x04390040;
constexpr std::uint32_t PACKET = 0x04390041;
constexpr std::uint32_t CAS_ON = 0x04530001;
constexpr std::uint32_t CAS_OFF = 0x04530002;
constexpr std::uint32_t CAS_STATE = 0x04530012;

using Payload = std::vector<std::uint8_t>;

std::string toHex(Bytes bytes)
{
    std::string text;
    for (const std::uint8_t byte : bytes) {
        std::array<char, 3> digits;
        std::snprintf(digits.data(), digits.size(), "%02x", byte);
        text += digits.data();
    }
    return text;
}

class Tracing : public testing::Test {
  protected:
    void SetUp() override
    {
        host.createFilter(1, {{}});
        ASSERT_EQ(board.waitFor("filters=1"), "");
    }

    Payload ask(std::uint32_t msgId, const Payload& payload)
    {
        host.send({.msgId = msgId, .userContext1 = 7, .userContext2 = 9}, payload);
        const Received answer = host.next();
        EXPECT_EQ(answer.msgId(), msgId);
        EXPECT_EQ(answer.word(head::MSG_TYPE), TYPE_ANSWER);
        EXPECT_EQ(load64(answer.image.data() + head::USER_CONTEXT_1), 7U);
        return {answer.image.begin() + head::SIZE, answer.image.end()};
    }
    Payload query(std::uint32_t msgId, std::size_t size, std::uint32_t item = 0)
    {
        Payload payload(size);
        store32(payload.data() + 8, 1);
        store32(payload.data() + 12, item);
        return ask(msgId, payload);
    }
    std::vector<std::uint32_t> list(std::uint32_t msgId, std::uint32_t item = 0)
    {
        const Payload answer = query(msgId, 24, item);
        std::vector<std::uint32_t> ids(load32(answer.data() + 16));
        EXPECT_EQ(answer.size(), 20 + 4 * ids.size());
        for (std::size_t i = 0; i < ids.size(); ++i) {
            ids[i] = load32(answer.data() + 20 + 4 * i);
        }
        return ids;
    }

    static Payload lineTrace(std::uint32_t on, std::uint32_t trunk)
    {
        Payload payload(32);
        store32(payload.data() + 8, 1);
        store32(payload.data() + 12, on);
        store32(payload.data() + 16, trunk);
        store32(payload.data() + 20, 0x00010000);
        payload[24] = 0xFF;
        return payload;
    }
    Payload packetTrace(std::uint32_t on, std::uint64_t id)
    {
        Payload payload(80);
        store32(payload.data() + 8, 1);
        store32(payload.data() + 12, list(0x04390004).back());
        store32(payload.data() + 16, on);
        storeText(payload.data() + 24, 16, "any");
        storeText(payload.data() + 40, 16, "255.255.255.255");
        store64(payload.data() + 72, id);
        return payload;
    }
    static Payload casTrace(std::size_t size, std::uint32_t mode)
    {
        Payload payload(size);
        store32(payload.data() + 8, 1);
        store32(payload.data() + 12, 6);
        store32(payload.data() + 16, mode);
        return payload;
    }
    void traceEverything()
    {
        for (const std::uint32_t trunk : {1, 2, 3, 4, 5}) {
            ask(LINE_TRACE, lineTrace(1, trunk));
        }
        ask(PACKET_TRACE, packetTrace(1, 44));
        ask(CAS_ON, casTrace(32, 2));
        EXPECT_EQ(board.counter("traces"), 7U);
    }

    // Runs a command to the end of what it sends, and returns that.
    std::vector<Received> watch(const std::string& command)
    {
        const unsigned long long before = board.counter("traced");
        EXPECT_EQ(board.command(command), "ok");
        EXPECT_EQ(board.waitFor("sources=0"), "");
        std::vector<Received> received(board.counter("traced") - before);
        for (Received& message : received) {
            message = host.next();
        }
        return received;
    }

    BoardProcess board;
    HostConnection host{GW0, board.tcpPort()};
};

TEST_F(Tracing, HostsFindEveryStack)
{
    const Payload configuration = query(0x04090001, 2688);
    ASSERT_EQ(configuration.size(), 2752U);
    std::map<std::uint32_t, std::uint32_t> counts;
    for (std::size_t i = 0; i < load32(configuration.data() + 2668); ++i) {
        const std::uint8_t* entry = configuration.data() + 2672 + 16 * i;
        counts[load32(entry + 4)] = std::min(load32(entry + 8), load32(entry + 12));
    }
    EXPECT_EQ(counts, (std::map<std::uint32_t, std::uint32_t>{{31, 2}, {20, 1}, {59, 1}, {110, 1}, {64, 1}}));

    // A name of one letter, whose contexts are known by heart: 38^11 - 1 and 38^12 - 1.
    ASSERT_EQ(board.command("stack set 1 A trunk=77 timeslots=0x80000002 bits=0x7E"), "ok");
    const std::vector<std::uint32_t> links = list(0x04210014, list(0x04210005).at(0));
    ASSERT_EQ(links.size(), 2U);
    const Payload link = query(0x04210012, 312, links[1]);
    ASSERT_EQ(link.size(), 312U);
    EXPECT_EQ(load32(link.data() + 12) >> 31, 0U);
    EXPECT_EQ(load32(link.data() + 32), 3U);
    EXPECT_EQ(load32(link.data() + 160) & 0xFFF, 77U);
    EXPECT_EQ(load32(link.data() + 168 + 4), 1U);
    EXPECT_EQ(load32(link.data() + 168 + 8), 0U);
    EXPECT_EQ(load32(link.data() + 168 + 4 * 31), 1U);
    EXPECT_EQ(load64(link.data() + 296), 238572050223552511U);
    EXPECT_EQ(load64(link.data() + 304), 9065737908494995455U);

    const Payload isdn = query(0x04080003, 120, list(0x04080004).at(0));
    ASSERT_EQ(isdn.size(), 124U);
    EXPECT_EQ(load32(isdn.data() + 24), 4U);
    EXPECT_EQ(isdn[32], 1U);
    EXPECT_EQ(load32(isdn.data() + 112), 2U);
    EXPECT_EQ(load32(isdn.data() + 120) & 0xFFF, 4U);
    const Payload lapd = query(0x04540012, 112, list(0x04540014, list(0x04540005).at(0)).at(0));
    ASSERT_EQ(lapd.size(), 112U);
    EXPECT_EQ(load32(lapd.data() + 88), 16U);
    EXPECT_EQ(query(0x04390003, 40, list(0x04390004).at(0)).size(), 40U);
    const Payload cas = query(0x04510003, 63032, list(0x04510004).at(0));
    ASSERT_EQ(cas.size(), 63032U);
    EXPECT_EQ(load32(cas.data() + 16) & 0xFFF, 6U);

    // Refused, unknown, malformed, and spoilt.
    ASSERT_EQ(board.command("refuse 0x04080004 0x82010007"), "ok");
    const Payload refusal = query(0x04080004, 24);
    EXPECT_EQ(refusal.size(), 24U);
    EXPECT_EQ(load32(refusal.data() + 12), 0x82010007U);
    EXPECT_EQ(load32(query(0x04510003, 63032, 1).data() + 12) >> 31, 1U);
    EXPECT_EQ(board.counter("faults"), 0U);
    EXPECT_EQ(load32(query(0x04510003, 24, 1).data() + 12) >> 31, 1U);
    EXPECT_EQ(board.counter("faults"), 1U);
    ASSERT_EQ(board.command("spoil 0x04210005 16 ffffffff"), "ok");
    ASSERT_EQ(board.command("spoil 0x04210005 cut 22"), "ok");
    const Payload spoilt = query(0x04210005, 24);
    EXPECT_EQ(spoilt.size(), 22U);
    EXPECT_EQ(load32(spoilt.data() + 16), 0xFFFFFFFFU);
}

TEST_F(Tracing, ShowsOnlyWhatIsSwitchedOn)
{
    EXPECT_TRUE(watch("calls 1000 4 0").empty());

    const Payload request = lineTrace(1, 2);
    const Payload answer = ask(LINE_TRACE, request);
    EXPECT_EQ(load32(answer.data() + 12) >> 31, 0U);
    EXPECT_EQ(load32(answer.data() + 16), 2U);
    const std::string taken = board.command("take 0x04020003");
    EXPECT_TRUE(taken.ends_with(toHex(request))) << taken;
    EXPECT_EQ(load32(ask(LINE_TRACE, lineTrace(1, 99)).data() + 12) >> 31, 1U) << "no such line";

    std::vector<Received> seen = watch("calls 1000 4 0");
    EXPECT_FALSE(seen.empty());
    for (const Received& message : seen) {
        ASSERT_EQ(message.msgId(), SS7_FRAME);
        EXPECT_EQ(message.word(88 + 12), 2U);
        EXPECT_EQ(message.image.size() % 8, 0U);
    }
    ask(LINE_TRACE, lineTrace(0, 2));
    EXPECT_TRUE(watch("calls 1000 4 0").empty());

    // Packets name their trace in the second user context.
    EXPECT_EQ(load32(ask(PACKET_TRACE, packetTrace(1, 1234)).data() + 12) >> 31, 0U);
    seen = watch("calls 1000 1 0");
    EXPECT_EQ(seen.size(), 12U);
    for (const Received& message : seen) {
        ASSERT_EQ(message.msgId(), PACKET);
        EXPECT_EQ(load64(message.image.data() + head::USER_CONTEXT_2), 1234U);
    }
    ask(PACKET_TRACE, packetTrace(0, 1234));

    // Only the extended trace has call states. The answers differ in where they put the result.
    for (const std::uint32_t mode : {1U, 2U}) {
        const Payload on = ask(CAS_ON, casTrace(32, mode));
        EXPECT_EQ(load32(on.data() + 12), 6U);
        EXPECT_EQ(load32(on.data() + 20), 0x02010000U);
        std::set<std::uint32_t> ids;
        for (const Received& message : watch("calls 1000 1 0")) {
            ids.insert(message.msgId());
        }
        EXPECT_EQ(ids.size(), mode + 1);
        EXPECT_EQ(ids.contains(CAS_STATE), mode == 2);
    }
    const Payload off = ask(CAS_OFF, casTrace(24, 0));
    EXPECT_EQ(load32(off.data() + 12), 0x02010000U);
    EXPECT_EQ(load32(off.data() + 16), 6U);
    EXPECT_EQ(board.counter("traces"), 0U);
    EXPECT_EQ(board.counter("faults"), 0U);
}

TEST_F(Tracing, FloodsWithFramesThatCanBeCounted)
{
    traceEverything();
    struct Case {
        const char* kind;
        std::uint32_t msgId;
        std::size_t frame;
    };
    constexpr std::uint64_t COUNT = 100000;
    for (const Case& test : {Case{"ss7", SS7_FRAME, 36}, Case{"isdn", ISDN_FRAME, 32},
                             Case{"lapd", ISDN_FRAME, 32}, Case{"tucl", PACKET, 88}}) {
        ASSERT_EQ(board.command("flood " + std::string(test.kind) + " " + std::to_string(COUNT)), "ok");
        for (std::uint64_t i = 0; i < COUNT; ++i) {
            const Received message = host.next();
            ASSERT_EQ(message.msgId(), test.msgId);
            const std::size_t length = message.word(88 + test.frame - 4);
            ASSERT_EQ(length, 60 + i % 241);
            ASSERT_EQ(load64(message.image.data() + 88 + test.frame + length - 8), i);
            if (i % 1000 == 999) {
                host.acknowledge(message.number());
            }
        }
        EXPECT_EQ(board.waitFor("sources=0"), "");
    }
}

TEST_F(Tracing, SendsWhatNoBoardShould)
{
    traceEverything();
    EXPECT_EQ(board.command("malformed ss7 cut 20"), "ok notifications=7");
    for (int i = 0; i < 7; ++i) {
        EXPECT_EQ(host.next().image.size(), 88U + 20U);
    }
    EXPECT_EQ(board.command("malformed isdn length 0xFFFFFFFF"), "ok notifications=11");
    for (int i = 0; i < 11; ++i) {
        EXPECT_EQ(host.next().word(88 + 28), 0xFFFFFFFFU);
    }
    EXPECT_EQ(board.command("malformed sigtran interface ../x"), "ok notifications=5");
    EXPECT_EQ(loadText(host.next().image.data() + 88 + 24, 16), "../x");
    ASSERT_EQ(board.command("restart"), "ok");
    EXPECT_EQ(board.counter("traces"), 0U);
}

// One capture file of an analyser, written by hand.
class Capture {
  public:
    Capture(const std::filesystem::path& path, std::uint32_t linkType) : m_file(path, std::ios::binary)
    {
        Payload head(24);
        store32(head.data(), 0xA1B2C3D4);
        store16(head.data() + 4, 2);
        store16(head.data() + 6, 4);
        store32(head.data() + 16, 65535);
        store32(head.data() + 20, linkType);
        write(head);
    }
    void add(const Payload& before, Bytes frame)
    {
        Payload head(16);
        store32(head.data() + 4, m_count++);
        store32(head.data() + 8, static_cast<std::uint32_t>(before.size() + frame.size()));
        store32(head.data() + 12, static_cast<std::uint32_t>(before.size() + frame.size()));
        write(head);
        write(before);
        write(frame);
    }

  private:
    void write(Bytes bytes)
    {
        m_file.write(reinterpret_cast<const char*>(bytes.data()), static_cast<std::streamsize>(bytes.size()));
    }
    std::ofstream m_file;
    std::uint32_t m_count = 0;
};

struct Expected {
    std::string filter;
    std::uint64_t frames;
};

// Has the analyser count the frames of a capture for each filter. It answers with a table that has one row of
// numbers: an interval, then frames and bytes for each.
void expectFrames(const std::string& path, const std::vector<Expected>& expected)
{
    std::string command = "tshark -o 'sctp.checksum:CRC 32C' -q -r " + path + " -z 'io,stat,0";
    for (const Expected& entry : expected) {
        command += "," + entry.filter;
    }
    FILE* output = popen((command + "' 2>/dev/null").c_str(), "r");
    ASSERT_NE(output, nullptr);
    std::vector<std::string> cells;
    std::array<char, 4096> line;
    while (std::fgets(line.data(), line.size(), output) != nullptr) {
        if (std::strstr(line.data(), "<>") != nullptr) {
            std::istringstream row(line.data());
            for (std::string cell; std::getline(row, cell, '|');) {
                cells.push_back(cell);
            }
        }
    }
    EXPECT_EQ(pclose(output), 0) << command;
    ASSERT_GE(cells.size(), 2 + 2 * expected.size()) << command;
    for (std::size_t i = 0; i < expected.size(); ++i) {
        EXPECT_EQ(std::stoull(cells[2 + 2 * i]), expected[i].frames) << path << ": " << expected[i].filter;
    }
}

// The second opinion on the frames themselves: a protocol analyser finds whole calls and nothing wrong.
TEST_F(Tracing, AnAnalyserUnderstandsTheTraffic)
{
    if (std::system("tshark --version >/dev/null 2>&1") != 0) {
        GTEST_SKIP() << "tshark isn't installed";
    }
    ASSERT_EQ(board.command("stack set 1 annexa=1"), "ok");
    traceEverything();
    std::vector<Received> seen = watch("calls 1000 8 0");
    for (const char* kind : {"ss7", "isdn", "tucl"}) {
        const std::vector<Received> more = watch("flood " + std::string(kind) + " 482");
        seen.insert(seen.end(), more.begin(), more.end());
    }

    std::string folder = (std::filesystem::temp_directory_path() / "boardXXXXXX").string();
    ASSERT_NE(mkdtemp(folder.data()), nullptr);
    {
        Capture ss7(folder + "/ss7", 139);
        Capture isdn(folder + "/isdn", 177);
        Capture ip(folder + "/ip", 101);
        for (const Received& message : seen) {
            const std::uint8_t* p = message.image.data() + 88;
            if (message.msgId() == SS7_FRAME) {
                ss7.add({p[31], p[9], 0, p[15]}, {p + 36, load32(p + 32)});
            } else if (message.msgId() == ISDN_FRAME) {
                ASSERT_EQ(p[15], 0U); // the user's side
                Payload head(16);
                head[1] = p[27] != 0 ? 4 : 0;
                head[15] = 0x30;
                isdn.add(head, {p + 32, load32(p + 28)});
            } else if (message.msgId() == PACKET) {
                const std::uint32_t length = load32(p + 84);
                const bool isRaw = load32(p + 16) == 3;
                Payload head(isRaw ? 20 : 28);
                head[0] = 0x45;
                head[8] = 64;
                head[9] = isRaw ? 132 : 17;
                store16(head.data() + 2, static_cast<std::uint16_t>(head.size() + length));
                const bool sent = load32(p + 12) != 1;
                head[15] = sent ? 2 : 77;
                head[19] = sent ? 77 : 2;
                if (!isRaw) {
                    store16(head.data() + 20, load16(p + (sent ? 74 : 78)));
                    store16(head.data() + 22, load16(p + (sent ? 78 : 74)));
                    store16(head.data() + 24, static_cast<std::uint16_t>(8 + length));
                }
                ip.add(head, {p + 88, length});
            }
        }
    }

    const Expected nothingWrong{"_ws.malformed || _ws.expert", 0};
    expectFrames(folder + "/ss7", {nothingWrong,
                                   {"isup.message_type == 1 && mtp3.opc == 2057 && mtp3.dpc == 4106", 4},
                                   {"isup.cic == 3", 5},
                                   {"isup.called == \"4185550007\"", 1},
                                   {"sccp.message_type == 0x13 && sccp.ssn == 252", 482},
                                   {"mtp2.li == 0 || mtp2.sf == 5", 9}});
    expectFrames(folder + "/isdn", {nothingWrong,
                                    {"q931.message_type == 0x05", 16},
                                    {"q931.call_ref == 00:03 || q931.call_ref == 80:03", 16},
                                    {"q931.message_type == 0x20", 482}});
    expectFrames(folder + "/ip", {nothingWrong,
                                  {"sip.Method == \"INVITE\" && sdp", 8},
                                  {"sip.CSeq.method == \"BYE\"", 16},
                                  {"sctp.checksum.status == 1 && m3ua && isup", 40},
                                  {"echo", 482}});
    if (!HasFailure()) {
        std::filesystem::remove_all(folder);
    }
}

} // namespace
} // namespace board
