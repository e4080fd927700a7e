// What hosts have asked to see, and the notifications that show it to them.
//
// Only what is switched on is told. A trace stays on when its host has gone, as nobody switched it off.
#pragma once

#include "Stacks.h"

#include <functional>

namespace board {

constexpr std::uint32_t LINE_TRACE = 0x04020003;
constexpr std::uint32_t SS7_FRAME = 0x04020005;
constexpr std::uint32_t ISDN_FRAME = 0x04020008;
constexpr std::uint32_t PACKET_TRACE = 0x04390040;
constexpr std::uint32_t PACKET = 0x04390041;
constexpr std::uint32_t CAS_ON = 0x04530001;
constexpr std::uint32_t CAS_OFF = 0x04530002;
constexpr std::uint32_t CAS_BITS = 0x04530010;
constexpr std::uint32_t CAS_TONE = 0x04530011;
constexpr std::uint32_t CAS_STATE = 0x04530012;

// How an IP packet was seen.
struct Packet {
    // UDP and TCP packets come without their header. RAW ones begin with that of the layer above IP.
    enum Transport : std::uint32_t { UDP = 1, TCP = 2, RAW = 3 };
    enum Protocol : std::uint32_t { OTHER = 0, TEXT = 1, SCTP = 2 };
    std::uint32_t transport = UDP;
    std::uint32_t protocol = TEXT;
    std::uint32_t localPort = 0;
    std::uint32_t remotePort = 0;
};

constexpr const char* LOCAL_ADDRESS = "10.20.0.2";
constexpr const char* REMOTE_ADDRESS = "10.20.0.77";

class Traces {
  public:
    Traces(Board& board, Stacks& stacks);

    // Each returns false when nobody was told.
    bool frame(const Stack& stack, std::uint32_t trunk, bool sent, Bytes bytes);
    bool packet(const Packet& packet, bool sent, Bytes bytes);
    using Abcd = std::array<std::uint8_t, 4>;
    bool casBits(const Stack& stack, std::uint32_t timeslot, bool sent, const Abcd& before, const Abcd& now);
    bool casTone(const Stack& stack, std::uint32_t timeslot, bool sent, std::uint32_t code);
    bool casState(const Stack& stack, std::uint32_t timeslot, std::uint32_t state, std::uint32_t internal);

    bool isOn(const Stack& stack) const;
    bool hasPacketTrace(const Packet& packet) const;
    void clear();

    // While it is set, a notification goes to it instead of to the hosts.
    std::function<void(const MessageHead&, Bytes)> diversion;

  private:
    struct Line {
        std::uint32_t trunk;
        std::uint32_t timeslots;
        std::uint8_t bits;
        bool operator==(const Line&) const = default;
    };
    struct PacketTrace {
        std::uint64_t id;
        std::string port;
        std::string address;
        std::uint32_t transport;
        std::uint32_t number;
        bool wants(const Packet& packet) const;
    };
    void onLineTrace(const Request& request);
    void onPacketTrace(const Request& request);
    void onCasOn(const Request& request);
    void onCasOff(const Request& request);
    void answer(const Request& request, std::size_t resultOffset, std::uint32_t result);
    bool check(const Request& request, std::size_t size);
    void count();

    std::uint8_t* begin(std::size_t size);
    bool tell(std::uint32_t msgId, std::uint64_t userContext2 = 0);
    bool hasLine(const Stack& stack, std::uint32_t trunk) const;
    std::uint32_t timeStamp() const { return static_cast<std::uint32_t>(now() - m_start); }

    Board& m_board;
    Stacks& m_stacks;
    const Milliseconds m_start = now();
    std::vector<Line> m_lines;
    std::vector<PacketTrace> m_packets;
    std::map<std::uint32_t, std::uint32_t> m_casModes; // by trunk
    std::vector<std::uint8_t> m_payload;               // of the notification in the making; keeps its memory
};

} // namespace board
