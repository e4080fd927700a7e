#include "Traffic.h"

#include <algorithm>
#include <stdexcept>

namespace board {
namespace {

constexpr std::uint32_t RESULT_FAIL = 0x82010001;

// Where a notification says how long its frame is; 0 for one without a frame.
std::size_t lengthOffset(std::uint32_t msgId)
{
    return msgId == SS7_FRAME ? 32 : msgId == ISDN_FRAME ? 28 : msgId == PACKET ? 84 : 0;
}

} // namespace

const char* TraceSide::help()
{
    return R"( Stacks and traces
  stacks                       the stacks that hosts can find, numbered from 0
  stack add KIND NAME [KEY=VALUE...]
                               one more; KIND is ss7, isdn, lapd, casr2 or tucl, NAME "-" for none, and the
                               values are trunk, timeslots (a bit each), bits (0xFF, 0x7F, 0x7E), family (the
                               stack that an SS7 or LAPD link belongs to); for isdn variant, backup (trunk of
                               the second D-channel) and user (0 or 1); for ss7 annexa (0 or 1)
  stack set NUMBER [NAME] [KEY=VALUE...]
  stack remove NUMBER
  refuse MSGID [RESULT]        refuse a query or a trace request from now on
  spoil MSGID OFFSET HEX       put these bytes into the answers, or with "cut" for OFFSET and a number for HEX
                               cut the answers' payload there
  sound MSGID                  no longer refuse or spoil
  calls RATE [COUNT [MS]]      calls of every kind, RATE a second each, COUNT of them (0 or nothing: for ever),
                               with MS milliseconds (100) between two messages of a call; shown to whoever
                               traces them
  flood KIND COUNT [RATE]      COUNT frames of ss7, isdn, lapd or tucl to whoever traces them, RATE a second or
                               as fast as the slowest host takes them. Their sizes go from 60 to 300 bytes and
                               begin again; the last 8 bytes of each count from 0
  malformed KIND HOW           a whole call (ss7, isdn, lapd, sip, sigtran or casr2) to whoever traces it, with
                               every notification wrong; answers notifications=. HOW is one of
                                 cut [BYTES]      its payload ends there; without BYTES, at every length in turn
                                 length VALUE     the frame says that it is so long
                                 texts            the texts lack their NUL (sip and sigtran)
                                 interface TEXT   the interface is named so (sip and sigtran)
)";
}

TraceSide::TraceSide(Board& board, Control& control)
    : m_board(board), m_stacks(board), m_traces(board, m_stacks)
{
    addStackCommands(control);
    addTrafficCommands(control);
}

void TraceSide::addStackCommands(Control& control)
{
    control.add("stacks", [this](const Arguments&) { return m_stacks.describe(); });
    control.add("stack", [this](const Arguments& a) {
        const std::string& what = a.text(0);
        if (what == "add") {
            m_stacks.add(a.from(1));
        } else if (what == "set") {
            m_stacks.change(a.from(1));
        } else if (what == "remove") {
            m_stacks.remove(a.number(1));
        } else {
            throw std::invalid_argument("neither add, set nor remove: " + what);
        }
        return std::string();
    });
    control.add("refuse", [this](const Arguments& a) {
        m_stacks.treatments[a.word(0)].refusal = a.has(1) ? a.word(1) : RESULT_FAIL;
        return std::string();
    });
    control.add("spoil", [this](const Arguments& a) {
        Stacks::Treatment treatment = m_stacks.treatments[a.word(0)];
        if (a.text(1) == "cut") {
            treatment.length = a.number(2);
        } else {
            treatment.patches[a.number(1, 65536)] = a.bytes(2);
        }
        m_stacks.treatments[a.word(0)] = treatment;
        return std::string();
    });
    control.add("sound", [this](const Arguments& a) {
        m_stacks.treatments.erase(a.word(0));
        return std::string();
    });
}

void TraceSide::addTrafficCommands(Control& control)
{
    control.add("calls", [this](const Arguments& a) {
        if (a.number(0, 100000) == 0) {
            throw std::invalid_argument("a rate is 1 or more");
        }
        m_board.addSource(std::make_unique<Calls>(m_traces, m_stacks, a.number(0), a.has(1) ? a.number(1) : 0,
                                                  a.has(2) ? static_cast<Milliseconds>(a.number(2)) : 100));
        return std::string();
    });
    control.add("flood", [this](const Arguments& a) {
        const StackKind kind = parseStackKind(a.text(0));
        if (kind == StackKind::CASR2) {
            throw std::invalid_argument("CAS R2 has no frames");
        }
        m_board.addSource(std::make_unique<Flood>(m_traces, m_stacks, kind, a.number(1, ~0ULL),
                                                  a.has(2) ? a.number(2) : 0));
        return std::string();
    });
    control.add("malformed",
                [this](const Arguments& a) { return "notifications=" + std::to_string(sendMalformed(a)); });
}

std::uint64_t TraceSide::sendMalformed(const Arguments& a)
{
    const std::span<const CallKind> kinds = callKinds();
    const auto kind = std::find_if(kinds.begin(), kinds.end(),
                                   [&a](const CallKind& candidate) { return candidate.name == a.text(0); });
    if (kind == kinds.end()) {
        throw std::invalid_argument("no such kind of call: " + a.text(0));
    }
    const std::string& how = a.text(1);
    const bool hasValue = how == "length" || (how == "cut" && a.has(2));
    const std::uint32_t value = hasValue ? a.word(2) : 0;
    const std::string name = how == "interface" ? a.text(2) : "";
    if (!hasValue && how != "cut" && how != "texts" && how != "interface") {
        throw std::invalid_argument("no such fault: " + how);
    }

    std::uint64_t count = 0;
    const auto send = [this, &count](const MessageHead& message, Bytes payload) {
        count += m_board.notify(message, payload) != 0 ? 1 : 0;
    };
    m_traces.diversion = [&](const MessageHead& message, Bytes sound) {
        std::vector<std::uint8_t> payload(sound.begin(), sound.end());
        if (how == "cut") {
            const std::size_t first = hasValue ? std::min<std::size_t>(value, sound.size()) : 0;
            const std::size_t last = hasValue ? first : sound.size() - 1;
            for (std::size_t length = first; length <= last; ++length) {
                send(message, sound.first(length));
            }
            return;
        }
        if (how == "length" && lengthOffset(message.msgId) != 0) {
            store32(payload.data() + lengthOffset(message.msgId), value);
        } else if (how == "texts" && message.msgId == PACKET) {
            std::fill(payload.begin() + 24, payload.begin() + 72, 'X');
        } else if (how == "interface" && message.msgId == PACKET) {
            storeText(payload.data() + 24, 16, name);
        } else {
            return;
        }
        send(message, payload);
    };
    if (Stack* stack = m_stacks.pick(kind->stack, 0)) {
        for (std::size_t step = 0; step < kind->steps; ++step) {
            kind->play(m_traces, *stack, {}, step);
        }
    }
    m_traces.diversion = nullptr;
    return count;
}

} // namespace board
