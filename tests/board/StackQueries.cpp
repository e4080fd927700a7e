// The answers to the thirteen queries for stacks. Bytes that no host is known to read are 0xEE, so that one
// that reads a field at the wrong place finds no innocent zero.
#include "Stacks.h"

#include <algorithm>
#include <bit>

namespace board {
namespace {

constexpr std::size_t REFUSAL_SIZE = 24;

enum class Asks { CONFIGURATION, STACKS, LINKS, PARAMETERS };

struct Query {
    std::uint32_t msgId;
    std::size_t size; // of its payload
    Asks asks;
    StackKind kind;
};

constexpr std::array QUERIES{
    Query{0x04090001, 2688, Asks::CONFIGURATION, {}},
    Query{0x04210005, 24, Asks::STACKS, StackKind::SS7},
    Query{0x04210014, 24, Asks::LINKS, StackKind::SS7},
    Query{0x04210012, 312, Asks::PARAMETERS, StackKind::SS7},
    Query{0x04080004, 24, Asks::STACKS, StackKind::ISDN},
    Query{0x04080003, 120, Asks::PARAMETERS, StackKind::ISDN},
    Query{0x04510004, 24, Asks::STACKS, StackKind::CASR2},
    Query{0x04510003, 63032, Asks::PARAMETERS, StackKind::CASR2},
    Query{0x04390004, 24, Asks::STACKS, StackKind::TUCL},
    Query{0x04390003, 40, Asks::PARAMETERS, StackKind::TUCL},
    Query{0x04540005, 24, Asks::STACKS, StackKind::LAPD},
    Query{0x04540014, 24, Asks::LINKS, StackKind::LAPD},
    Query{0x04540012, 112, Asks::PARAMETERS, StackKind::LAPD},
};

// The kinds of the configuration's records.
constexpr std::array CAPABILITIES{
    std::pair{31U, StackKind::SS7},   std::pair{20U, StackKind::ISDN}, std::pair{59U, StackKind::CASR2},
    std::pair{110U, StackKind::TUCL}, std::pair{64U, StackKind::LAPD},
};

bool hasLinks(StackKind kind)
{
    return kind == StackKind::SS7 || kind == StackKind::LAPD;
}

std::vector<std::uint8_t> makeAnswer(std::size_t size, std::uint32_t result = RESULT_OK)
{
    std::vector<std::uint8_t> payload(size, 0xEE);
    store64(payload.data(), 0);
    store32(payload.data() + 8, 1);
    store32(payload.data() + 12, result);
    return payload;
}

// The number is in the low 12 bits only.
std::uint32_t trunkWord(std::uint32_t trunk)
{
    return 0x0A5BF000 | trunk;
}

std::uint32_t bitMode(const Stack& stack)
{
    return stack.bits == 0x7F ? 2 : stack.bits == 0x7E ? 3 : 1;
}

void storeNames(std::uint8_t* field, const std::string& name)
{
    store64(field, name.empty() ? 0 : packName(name.substr(0, 12)));
    store64(field + 8, name.empty() ? 0 : packName(name.size() > 12 ? name.substr(12) : ""));
}

void storeOneName(std::uint8_t* field, const std::string& name)
{
    store64(field, name.empty() ? 0 : packName(name));
}

std::vector<std::uint8_t> ss7Parameters(const Stack& stack)
{
    std::vector<std::uint8_t> payload = makeAnswer(312);
    std::uint8_t* p = payload.data();
    store32(p + 32, bitMode(stack));
    store32(p + 160, trunkWord(stack.trunk));
    for (std::size_t i = 0; i < 32; ++i) {
        store32(p + 168 + 4 * i, stack.timeslots >> i & 1);
    }
    storeNames(p + 296, stack.name);
    return payload;
}

std::vector<std::uint8_t> isdnParameters(const Stack& stack)
{
    const std::uint32_t trunks = stack.backupTrunk == 0 ? 1 : 2;
    std::vector<std::uint8_t> payload = makeAnswer(116 + 4 * trunks);
    std::uint8_t* p = payload.data();
    store32(p + 20, stack.userSide ? 1 : 2);
    store32(p + 24, stack.variant);
    store32(p + 28, stack.bits == 0xFF ? 0 : 0x200);
    p[32] = static_cast<std::uint8_t>(trunks - 1);
    storeOneName(p + 104, stack.name);
    store32(p + 112, trunks);
    store32(p + 116, trunkWord(stack.trunk));
    if (trunks == 2) {
        store32(p + 120, trunkWord(stack.backupTrunk));
    }
    return payload;
}

std::vector<std::uint8_t> parameters(const Stack& stack)
{
    std::vector<std::uint8_t> payload;
    switch (stack.kind) {
    case StackKind::SS7:
        return ss7Parameters(stack);
    case StackKind::ISDN:
        return isdnParameters(stack);
    case StackKind::CASR2:
        payload = makeAnswer(63032);
        store32(payload.data() + 16, trunkWord(stack.trunk));
        storeOneName(payload.data() + 32, stack.name);
        break;
    case StackKind::TUCL:
        payload = makeAnswer(40);
        storeNames(payload.data() + 24, stack.name);
        break;
    case StackKind::LAPD:
        payload = makeAnswer(112);
        store32(payload.data() + 52, bitMode(stack));
        store32(payload.data() + 80, trunkWord(stack.trunk));
        store32(payload.data() + 88, static_cast<std::uint32_t>(std::countr_zero(stack.timeslots)));
        storeNames(payload.data() + 96, stack.name);
        break;
    }
    return payload;
}

} // namespace

Stacks::Stacks(Board& board) : m_board(board)
{
    const auto own = [this](Stack stack) {
        stack.id = m_nextId++;
        m_stacks.push_back(std::move(stack));
    };
    own({.kind = StackKind::SS7, .name = "SS7_LINK_1", .trunk = 1});
    own({.kind = StackKind::SS7, .name = "SS7_LINK_2_RESERVE", .trunk = 2});
    own({.kind = StackKind::ISDN, .name = "ISDN_PRI", .trunk = 3, .backupTrunk = 4});
    own({.kind = StackKind::LAPD, .name = "LAPD_LINK", .trunk = 5});
    own({.kind = StackKind::CASR2, .name = "CASR2_TRUNK", .trunk = 6});
    own({.kind = StackKind::TUCL, .name = "TUCL"});
    for (const Query& query : QUERIES) {
        m_board.onRequest(query.msgId, [this](Board&, const Request& request) { onQuery(request); });
    }
}

std::uint32_t Stacks::refusal(std::uint32_t msgId) const
{
    const auto found = treatments.find(msgId);
    return found == treatments.end() ? 0 : found->second.refusal;
}

void Stacks::answer(const Request& request, std::vector<std::uint8_t> payload)
{
    const auto found = treatments.find(request.msgId());
    if (found != treatments.end()) {
        for (const auto& [offset, bytes] : found->second.patches) {
            payload.resize(std::max(payload.size(), offset + bytes.size()));
            std::copy(bytes.begin(), bytes.end(), payload.begin() + static_cast<std::ptrdiff_t>(offset));
        }
        payload.resize(std::min(payload.size(), found->second.length));
    }
    m_board.answer(request, payload);
}

std::vector<std::uint8_t> Stacks::configuration() const
{
    std::vector<std::uint8_t> payload = makeAnswer(2672 + 16 * CAPABILITIES.size());
    store32(payload.data() + 2668, static_cast<std::uint32_t>(CAPABILITIES.size()));
    std::uint8_t* entry = payload.data() + 2672;
    for (const auto& [code, kind] : CAPABILITIES) {
        const auto count = static_cast<std::uint32_t>(std::count_if(
            m_stacks.begin(), m_stacks.end(), [wanted = kind](const Stack& s) { return s.kind == wanted; }));
        store32(entry + 4, code);
        // The smaller one counts, whichever it is.
        store32(entry + (code % 2 == 0 ? 8 : 12), count);
        store32(entry + (code % 2 == 0 ? 12 : 8), 128);
        entry += 16;
    }
    return payload;
}

std::vector<std::uint8_t> Stacks::list(std::vector<std::uint32_t> ids) const
{
    std::vector<std::uint8_t> payload = makeAnswer(20 + 4 * ids.size());
    store32(payload.data() + 16, static_cast<std::uint32_t>(ids.size()));
    for (std::size_t i = 0; i < ids.size(); ++i) {
        store32(payload.data() + 20 + 4 * i, ids[i]);
    }
    return payload;
}

void Stacks::onQuery(const Request& request)
{
    const Query& query = *std::find_if(QUERIES.begin(), QUERIES.end(),
                                       [&](const Query& q) { return q.msgId == request.msgId(); });
    const Bytes payload = request.payload();
    if (payload.size() != query.size || load32(payload.data() + 8) != 1) {
        m_board.counters.fault("malformed query " + toText(query.msgId) + " with a payload of " +
                               std::to_string(payload.size()));
        answer(request, makeAnswer(REFUSAL_SIZE, RESULT_INVALID_PARAM));
        return;
    }
    if (const std::uint32_t result = refusal(query.msgId)) {
        answer(request, makeAnswer(REFUSAL_SIZE, result));
        return;
    }
    const std::uint32_t item = load32(payload.data() + 12);
    std::vector<std::uint32_t> ids;
    switch (query.asks) {
    case Asks::CONFIGURATION:
        answer(request, configuration());
        return;
    case Asks::STACKS:
        for (const Stack& stack : m_stacks) {
            const std::uint32_t id = hasLinks(stack.kind) ? stack.family : stack.id;
            if (stack.kind == query.kind && std::find(ids.begin(), ids.end(), id) == ids.end()) {
                ids.push_back(id);
            }
        }
        answer(request, list(ids));
        return;
    case Asks::LINKS:
        for (const Stack& stack : m_stacks) {
            if (stack.kind == query.kind && stack.family == item) {
                ids.push_back(stack.id);
            }
        }
        answer(request, list(ids));
        return;
    case Asks::PARAMETERS:
        const Stack* stack = find(query.kind, item);
        answer(request,
               stack != nullptr ? parameters(*stack) : makeAnswer(REFUSAL_SIZE, RESULT_INVALID_PARAM));
        return;
    }
}

} // namespace board
