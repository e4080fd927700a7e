#include "Traces.h"

#include <algorithm>

namespace board {
namespace {

constexpr std::uint32_t EXTENDED = 2;

} // namespace

Traces::Traces(Board& board, Stacks& stacks) : m_board(board), m_stacks(stacks)
{
    m_board.onRequest(LINE_TRACE, [this](Board&, const Request& request) { onLineTrace(request); });
    m_board.onRequest(PACKET_TRACE, [this](Board&, const Request& request) { onPacketTrace(request); });
    m_board.onRequest(CAS_ON, [this](Board&, const Request& request) { onCasOn(request); });
    m_board.onRequest(CAS_OFF, [this](Board&, const Request& request) { onCasOff(request); });
    m_board.onRestart([this] { clear(); });
}

void Traces::clear()
{
    m_lines.clear();
    m_packets.clear();
    m_casModes.clear();
    count();
}

void Traces::count()
{
    m_board.counters.traces = m_lines.size() + m_packets.size() + m_casModes.size();
}

// Answers a request that can't be understood, or that is to be refused, and returns false for it.
bool Traces::check(const Request& request, std::size_t size)
{
    const Bytes payload = request.payload();
    if (payload.size() != size || load32(payload.data() + 8) != 1) {
        m_board.counters.fault("malformed trace request " + toText(request.msgId()) + " with a payload of " +
                               std::to_string(payload.size()));
        std::vector<std::uint8_t> refusal(size);
        store32(refusal.data() + (request.msgId() == CAS_ON ? 20 : 12), RESULT_INVALID_PARAM);
        m_stacks.answer(request, refusal);
        return false;
    }
    return true;
}

// The request's payload with the result written into it.
void Traces::answer(const Request& request, std::size_t resultOffset, std::uint32_t result)
{
    std::vector<std::uint8_t> payload(request.payload().begin(), request.payload().end());
    store32(payload.data() + resultOffset, result);
    m_stacks.answer(request, std::move(payload));
}

void Traces::onLineTrace(const Request& request)
{
    if (!check(request, 32)) {
        return;
    }
    const std::uint8_t* p = request.payload().data();
    const Line line{load32(p + 16), load32(p + 20), p[24]};
    const std::vector<Stack>& stacks = m_stacks.all();
    const bool known = std::any_of(stacks.begin(), stacks.end(), [&line](const Stack& stack) {
        const bool hasFrames = stack.kind != StackKind::TUCL && stack.kind != StackKind::CASR2;
        const bool isTrunk =
            line.trunk == stack.trunk || (stack.kind == StackKind::ISDN && line.trunk == stack.backupTrunk);
        return hasFrames && isTrunk && line.timeslots == stack.timeslots && line.bits == stack.bits;
    });
    std::uint32_t result = m_stacks.refusal(LINE_TRACE);
    if (result == 0) {
        result = known ? RESULT_OK : RESULT_INVALID_PARAM;
    }
    if (result == RESULT_OK) {
        std::erase(m_lines, line);
        if (load32(p + 12) != 0) {
            m_lines.push_back(line);
        }
        count();
    }
    answer(request, 12, result);
}

void Traces::onPacketTrace(const Request& request)
{
    if (!check(request, 80)) {
        return;
    }
    const std::uint8_t* p = request.payload().data();
    std::uint32_t result = m_stacks.refusal(PACKET_TRACE);
    if (result == 0) {
        result = m_stacks.find(StackKind::TUCL, load32(p + 12)) != nullptr ? RESULT_OK : RESULT_INVALID_PARAM;
    }
    if (result == RESULT_OK) {
        const std::uint64_t id = load64(p + 72);
        std::erase_if(m_packets, [id](const PacketTrace& trace) { return trace.id == id; });
        if (load32(p + 16) != 0) {
            m_packets.push_back(
                {id, loadText(p + 24, 16), loadText(p + 40, 16), load32(p + 56), load32(p + 60)});
        }
        count();
    }
    answer(request, 12, result);
}

void Traces::onCasOn(const Request& request)
{
    if (!check(request, 32)) {
        return;
    }
    const std::uint8_t* p = request.payload().data();
    const std::uint32_t trunk = load32(p + 12);
    const std::vector<Stack>& stacks = m_stacks.all();
    const bool known = std::any_of(stacks.begin(), stacks.end(), [trunk](const Stack& stack) {
        return stack.kind == StackKind::CASR2 && stack.trunk == trunk;
    });
    std::uint32_t result = m_stacks.refusal(CAS_ON);
    if (result == 0) {
        result = known ? RESULT_OK : RESULT_INVALID_PARAM;
    }
    if (result == RESULT_OK) {
        m_casModes[trunk] = load32(p + 16);
        count();
    }
    answer(request, 20, result);
}

// This answer has the result where the request has the trunk, which moves behind it.
void Traces::onCasOff(const Request& request)
{
    if (!check(request, 24)) {
        return;
    }
    const std::uint32_t trunk = load32(request.payload().data() + 12);
    std::uint32_t result = m_stacks.refusal(CAS_OFF);
    if (result == 0) {
        result = RESULT_OK;
        m_casModes.erase(trunk);
        count();
    }
    std::vector<std::uint8_t> payload(24);
    store32(payload.data() + 8, 1);
    store32(payload.data() + 12, result);
    store32(payload.data() + 16, trunk);
    m_stacks.answer(request, std::move(payload));
}

bool Traces::hasLine(const Stack& stack, std::uint32_t trunk) const
{
    return std::find(m_lines.begin(), m_lines.end(), Line{trunk, stack.timeslots, stack.bits}) !=
           m_lines.end();
}

bool Traces::isOn(const Stack& stack) const
{
    return stack.kind == StackKind::CASR2 ? m_casModes.contains(stack.trunk) : hasLine(stack, stack.trunk);
}

// Empty texts, zeros and the widest mask mean any.
bool Traces::PacketTrace::wants(const Packet& packet) const
{
    const bool anyAddress = address.empty() || address == "0.0.0.0" || address == "255.255.255.255";
    return (port.empty() || port == "any" || port == "eth0") &&
           (anyAddress || address == LOCAL_ADDRESS || address == REMOTE_ADDRESS) &&
           (transport == 0 || transport == packet.transport) &&
           (number == 0 || number == packet.localPort || number == packet.remotePort);
}

bool Traces::hasPacketTrace(const Packet& packet) const
{
    return std::any_of(m_packets.begin(), m_packets.end(),
                       [&packet](const PacketTrace& trace) { return trace.wants(packet); });
}

// Payloads are padded to 8 bytes. The padding and what no host reads is 0xEE, for hosts that read too far.
std::uint8_t* Traces::begin(std::size_t size)
{
    m_payload.assign((size + 7) / 8 * 8, 0xEE);
    store64(m_payload.data(), 0);
    return m_payload.data();
}

bool Traces::tell(std::uint32_t msgId, std::uint64_t userContext2)
{
    const MessageHead message{.msgId = msgId, .userContext2 = userContext2};
    if (diversion) {
        diversion(message, m_payload);
        return true;
    }
    const bool told = m_board.notify(message, m_payload) != 0;
    m_board.counters.traced += told ? 1 : 0;
    return told;
}

bool Traces::frame(const Stack& stack, std::uint32_t trunk, bool sent, Bytes bytes)
{
    if (!hasLine(stack, trunk)) {
        return false;
    }
    const bool isSs7 = stack.kind == StackKind::SS7;
    const std::size_t head = isSs7 ? 36 : 32;
    std::uint8_t* p = begin(head + bytes.size());
    if (isSs7) {
        p[9] = stack.annexA ? 1 : 0;
        p[11] = stack.bits;
        store32(p + 12, trunk);
        store32(p + 16, stack.timeslots);
        store32(p + 20, 1); // ITU
        store32(p + 24, 1); // with point codes of 14 bits
    } else {
        p[14] = stack.bits;
        p[15] = stack.userSide ? 0 : 1;
        store32(p + 16, trunk);
        store32(p + 20, stack.timeslots);
    }
    store32(p + head - 8, sent ? 1 : 0);
    store32(p + head - 4, static_cast<std::uint32_t>(bytes.size()));
    std::copy(bytes.begin(), bytes.end(), p + head);
    return tell(isSs7 ? SS7_FRAME : ISDN_FRAME);
}

bool Traces::packet(const Packet& packet, bool sent, Bytes bytes)
{
    bool told = false;
    for (const PacketTrace& trace : m_packets) {
        if (!trace.wants(packet)) {
            continue;
        }
        std::uint8_t* p = begin(88 + bytes.size());
        store32(p + 12, sent ? 2 : 1);
        store32(p + 16, packet.transport);
        store32(p + 20, packet.protocol);
        storeText(p + 24, 16, "eth0");
        storeText(p + 40, 16, REMOTE_ADDRESS);
        storeText(p + 56, 16, LOCAL_ADDRESS);
        store32(p + 72, packet.localPort);
        store32(p + 76, packet.remotePort);
        store32(p + 80, timeStamp());
        store32(p + 84, static_cast<std::uint32_t>(bytes.size()));
        std::copy(bytes.begin(), bytes.end(), p + 88);
        told = tell(PACKET, trace.id) || told;
    }
    return told;
}

bool Traces::casBits(const Stack& stack, std::uint32_t timeslot, bool sent, const Abcd& before,
                     const Abcd& now)
{
    if (!isOn(stack)) {
        return false;
    }
    std::uint8_t* p = begin(48);
    store32(p + 12, stack.trunk);
    store32(p + 16, timeslot);
    store32(p + 20, timeStamp());
    store32(p + 24, sent ? 2 : 1);
    std::copy(before.begin(), before.end(), p + 28);
    std::copy(now.begin(), now.end(), p + 32);
    store32(p + 36, timeStamp());
    store32(p + 40, timeStamp() + 20);
    store32(p + 44, 1);
    return tell(CAS_BITS);
}

bool Traces::casTone(const Stack& stack, std::uint32_t timeslot, bool sent, std::uint32_t code)
{
    if (!isOn(stack)) {
        return false;
    }
    std::uint8_t* p = begin(68);
    store32(p + 12, stack.trunk);
    store32(p + 16, timeslot);
    store32(p + 20, timeStamp());
    store32(p + 28, sent ? 2 : 1);
    store32(p + 32, code);
    store32(p + 36, static_cast<std::uint32_t>(-11)); // level
    store32(p + 64, 1);
    return tell(CAS_TONE);
}

// Call states are part of the extended trace only.
bool Traces::casState(const Stack& stack, std::uint32_t timeslot, std::uint32_t state, std::uint32_t internal)
{
    const auto mode = m_casModes.find(stack.trunk);
    if (mode == m_casModes.end() || mode->second != EXTENDED) {
        return false;
    }
    std::uint8_t* p = begin(32);
    store32(p + 12, stack.trunk);
    store32(p + 16, timeslot);
    store32(p + 20, timeStamp());
    store32(p + 24, state);
    store32(p + 28, internal);
    return tell(CAS_STATE);
}

} // namespace board
