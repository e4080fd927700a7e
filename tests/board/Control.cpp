#include "Control.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdio>
#include <sstream>
#include <stdexcept>

namespace board {
namespace {

struct Statistic {
    const char* name;
    std::uint64_t (*read)(const Board&);
};

std::uint64_t openLinks(const Board& board, std::size_t network)
{
    const auto& hosts = board.hosts();
    return static_cast<std::uint64_t>(std::count_if(
        hosts.begin(), hosts.end(), [network](const auto& host) { return host->link(network) != nullptr; }));
}

template <class Read> std::uint64_t sumOverHosts(const Board& board, Read read)
{
    std::uint64_t sum = 0;
    for (const auto& host : board.hosts()) {
        sum += read(*host);
    }
    return sum;
}

constexpr std::array STATISTICS{
    Statistic{"hosts", [](const Board& b) -> std::uint64_t { return b.hosts().size(); }},
    Statistic{"gw0", [](const Board& b) { return openLinks(b, 0); }},
    Statistic{"gw1", [](const Board& b) { return openLinks(b, 1); }},
    Statistic{"filters",
              [](const Board& b) {
                  return sumOverHosts(b, [](const HostSession& host) { return host.filters.size(); });
              }},
    Statistic{"received", [](const Board& b) { return b.counters.received; }},
    Statistic{"duplicates", [](const Board& b) { return b.counters.duplicates; }},
    Statistic{"gaps", [](const Board& b) { return b.counters.gaps; }},
    Statistic{"sent", [](const Board& b) { return b.counters.sent; }},
    Statistic{"retransmitted", [](const Board& b) { return b.counters.retransmitted; }},
    Statistic{"unacknowledged",
              [](const Board& b) {
                  return sumOverHosts(b, [](const HostSession& host) { return host.unacknowledged(); });
              }},
    Statistic{"waiting",
              [](const Board& b) {
                  return sumOverHosts(b, [](const HostSession& host) { return host.waiting(); });
              }},
    Statistic{"unwanted", [](const Board& b) { return b.counters.unwanted; }},
    Statistic{"withheld", [](const Board& b) -> std::uint64_t { return b.withheld(); }},
    Statistic{"sources", [](const Board& b) -> std::uint64_t { return b.sources(); }},
    Statistic{"acks_received", [](const Board& b) { return b.counters.acksReceived; }},
    Statistic{"acks_sent", [](const Board& b) { return b.counters.acksSent; }},
    Statistic{"poll_blocks", [](const Board& b) { return b.counters.pollBlocks; }},
    Statistic{"timeouts", [](const Board& b) { return b.counters.timeouts; }},
    Statistic{"traces", [](const Board& b) { return b.counters.traces; }},
    Statistic{"traced", [](const Board& b) { return b.counters.traced; }},
    Statistic{"faults", [](const Board& b) { return b.counters.faults; }},
};

std::string toHex(Bytes bytes)
{
    constexpr const char* DIGITS = "0123456789abcdef";
    std::string text;
    text.reserve(2 * bytes.size());
    for (const std::uint8_t byte : bytes) {
        text += DIGITS[byte >> 4];
        text += DIGITS[byte & 15];
    }
    return text;
}

template <class Number> bool parse(std::string_view text, Number& number, int base)
{
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    return error == std::errc() && end == text.data() + text.size();
}

std::uint64_t parseNumber(const std::string& text)
{
    const bool hexadecimal = text.starts_with("0x") || text.starts_with("0X");
    std::uint64_t number = 0;
    if (!parse(std::string_view(text).substr(hexadecimal ? 2 : 0), number, hexadecimal ? 16 : 10)) {
        throw std::invalid_argument("not a number: " + text);
    }
    return number;
}

} // namespace

const std::string& Arguments::text(std::size_t index) const
{
    if (!has(index)) {
        throw std::invalid_argument("argument " + std::to_string(index + 1) + " is missing");
    }
    return m_words[index];
}

Arguments Arguments::from(std::size_t index) const
{
    const auto count = static_cast<std::ptrdiff_t>(std::min(index, m_words.size()));
    return Arguments({m_words.begin() + count, m_words.end()});
}

std::uint64_t Arguments::number(std::size_t index, std::uint64_t maximum) const
{
    const std::uint64_t value = parseNumber(text(index));
    if (value > maximum) {
        throw std::invalid_argument("too large: " + text(index));
    }
    return value;
}

std::vector<std::uint8_t> Arguments::bytes(std::size_t index) const
{
    const std::string& digits = text(index);
    if (digits == "-") {
        return {};
    }
    std::vector<std::uint8_t> result(digits.size() / 2);
    for (std::size_t i = 0; i < result.size(); ++i) {
        if (digits.size() % 2 != 0 || !parse(std::string_view(digits).substr(2 * i, 2), result[i], 16)) {
            throw std::invalid_argument("not pairs of hexadecimal digits");
        }
    }
    return result;
}

std::size_t Arguments::network(std::size_t index) const
{
    if (text(index) != "gw0" && text(index) != "gw1") {
        throw std::invalid_argument("neither gw0 nor gw1: " + text(index));
    }
    return text(index) == "gw0" ? 0 : 1;
}

bool Arguments::flag(std::size_t index) const
{
    if (text(index) != "on" && text(index) != "off") {
        throw std::invalid_argument("neither on nor off: " + text(index));
    }
    return text(index) == "on";
}

Control::Control(Board& board) : m_board(board)
{
    addCommands();
    addFaultCommands();
}

const char* Control::help()
{
    return R"(Commands, one a line; each is answered with a line "ok [KEY=VALUE...]" or "error TEXT".
Numbers are decimal or 0x...; HEX is pairs of digits, "-" for none; N is 0 or 1.
 Notifications
  notify MSGID HEX [CONTEXT2]  one with this payload, whose first 8 bytes are the transport's and stay 0;
                               answers hosts=, the number of hosts that have a filter for it
  burst MSGID COUNT SIZE [RATE]
                               COUNT of them with SIZE bytes of payload (16 or more), RATE a second or as fast
                               as the slowest host takes them; payload bytes 8 to 15 count from 0
  image HEX                    a whole image, header too, to every host, asking no filter; the words of the
                               connection are filled in
  hostlist on|off              the list of connected hosts, with the shared-limit flag on or off
  echo VALUE                   a new echo value for the hosts
 Answers
  answer off [MSGID]           withhold the answers to one message id, or to all but the library's own messages
  answer on|drop               send what was withheld, or forget it, and answer again
  reply MSGID HEX              from now on answer this id with this payload, instead of the request's own
 Networks
  drop gwN                     close the connections of a network; the hosts may connect again
  silence gwN on|off           swallow and say nothing there, with connections left open
  hold gwN on|off              keep the messages back there, while polls go on
  paths active|both            send on the network that the host prefers, or everything on both
  restart                      forget all hosts, as after a power failure
  announce                     send the info record to everybody
  raw gwN HEX                  these bytes into the stream of every connection there, between two batches
  count VALUE                  stamp this connection count on all messages; 0 for the true one again
  fragment SIZE                send payloads above SIZE bytes (16 or more) in fragments
 Looking
  stats                        all counters
  wait NAME=VALUE [MS]         until a counter of stats has the value (also NAME>=VALUE, NAME<=VALUE);
                               an error after MS milliseconds, 10000 when not given
  take [MSGID]                 the oldest message from a host that was not taken yet, or "ok none"; the latest
                               1024 are kept, of each at most 65536 bytes
  hosts                        who is connected, as they introduced themselves
  quit                         end the program, as the end of the input does without --keep-running
)";
}

void Control::addCommands()
{
    add("notify", [this](const Arguments& a) {
        const MessageHead message{.msgId = a.word(0), .userContext2 = a.has(2) ? a.number(2, ~0ULL) : 0};
        const std::vector<std::uint8_t> payload = a.bytes(1);
        return "hosts=" + std::to_string(m_board.notify(message, payload));
    });
    add("burst", [this](const Arguments& a) {
        const std::uint64_t size = a.number(2, HOST_MAX_IMAGE - head::SIZE);
        if (size < Burst::LEAST_PAYLOAD) {
            throw std::invalid_argument("a payload of a burst has 16 bytes or more");
        }
        m_board.addSource(
            std::make_unique<Burst>(a.word(0), a.number(1, ~0ULL), size, a.has(3) ? a.number(3) : 0));
        return std::string();
    });
    add("image", [this](const Arguments& a) {
        const std::vector<std::uint8_t> image = a.bytes(0);
        if (image.size() < head::SIZE) {
            throw std::invalid_argument("an image has 88 bytes or more");
        }
        for (const auto& host : m_board.hosts()) {
            if (!host->sendImage(image)) {
                throw std::invalid_argument("no room, too much is unacknowledged");
            }
        }
        return std::string();
    });
    add("hostlist", [this](const Arguments& a) {
        sendHostList(m_board, a.flag(0));
        return std::string();
    });
    add("echo", [this](const Arguments& a) {
        std::array<std::uint8_t, 16> payload{};
        store32(payload.data() + 8, 5);
        store32(payload.data() + 12, a.word(0));
        for (const auto& host : m_board.hosts()) {
            host->send({.msgId = 0x020D0103, .type = TYPE_REQUEST}, payload);
        }
        return std::string();
    });
    add("answer", [this](const Arguments& a) {
        if (a.text(0) == "drop") {
            m_board.releaseAnswers(false);
        } else if (a.flag(0)) {
            m_board.releaseAnswers(true);
        } else {
            m_board.withhold(a.has(1) ? a.word(1) : 0);
        }
        return std::string();
    });
    add("reply", [this](const Arguments& a) {
        m_board.onRequest(a.word(0), [payload = a.bytes(1)](Board& board, const Request& request) {
            board.answer(request, payload);
        });
        return std::string();
    });
    add("stats", [this](const Arguments&) {
        std::string text;
        for (const Statistic& entry : STATISTICS) {
            text +=
                std::string(text.empty() ? "" : " ") + entry.name + "=" + std::to_string(entry.read(m_board));
        }
        return text;
    });
    add("wait", [this](const Arguments& a) {
        wait(a);
        return std::string();
    });
    add("take", [this](const Arguments& a) {
        const Inbox::Message* message = m_board.inbox.take(a.has(0) ? a.word(0) : 0);
        return message == nullptr
                   ? std::string("none")
                   : "network=gw" + std::to_string(message->network) + " image=" + toHex(message->image);
    });
    add("hosts", [this](const Arguments&) {
        std::ostringstream text;
        text << "count=" << m_board.hosts().size();
        std::size_t index = 0;
        for (const auto& host : m_board.hosts()) {
            const HostSession::Introduction& who = host->introduction;
            const std::string prefix = " " + std::to_string(index++) + ".";
            text << prefix << "host=" << who.host << prefix << "application=" << who.application << prefix
                 << "version=" << who.version << prefix << "filters=" << host->filters.size() << prefix
                 << "level=" << host->flowControlLevel << prefix << "delay=" << host->delayMs;
        }
        return text.str();
    });
    add("quit", [this](const Arguments&) {
        m_quit = true;
        return std::string();
    });
}

void Control::addFaultCommands()
{
    add("drop", [this](const Arguments& a) {
        m_board.drop(a.network(0));
        return std::string();
    });
    add("silence", [this](const Arguments& a) {
        m_board.silence(a.network(0), a.flag(1));
        return std::string();
    });
    add("hold", [this](const Arguments& a) {
        m_board.rules.held.at(a.network(0)) = a.flag(1);
        return std::string();
    });
    add("paths", [this](const Arguments& a) {
        if (a.text(0) != "both" && a.text(0) != "active") {
            throw std::invalid_argument("neither active nor both: " + a.text(0));
        }
        m_board.rules.bothNetworks = a.text(0) == "both";
        return std::string();
    });
    add("restart", [this](const Arguments&) {
        m_board.restart();
        return std::string();
    });
    add("announce", [this](const Arguments&) {
        m_board.discovery().announce();
        return std::string();
    });
    add("raw", [this](const Arguments& a) {
        const std::size_t network = a.network(0);
        const std::vector<std::uint8_t> bytes = a.bytes(1);
        for (const auto& host : m_board.hosts()) {
            if (Link* link = host->link(network)) {
                link->sendRaw(bytes);
            }
        }
        return std::string();
    });
    add("count", [this](const Arguments& a) {
        m_board.rules.connectionCount = static_cast<std::uint16_t>(a.number(0, 0xFFFF));
        return std::string();
    });
    add("fragment", [this](const Arguments& a) {
        const std::uint64_t size = a.number(0, BATCH_MAX_IMAGE - head::SIZE);
        if (size < 16) {
            throw std::invalid_argument("a fragment has 16 bytes or more");
        }
        m_board.rules.fragmentSize = static_cast<std::uint32_t>(size);
        return std::string();
    });
}

std::uint64_t Control::statistic(const std::string& name) const
{
    for (const Statistic& entry : STATISTICS) {
        if (name == entry.name) {
            return entry.read(m_board);
        }
    }
    throw std::invalid_argument("no such counter: " + name);
}

void Control::wait(const Arguments& arguments)
{
    const std::string& condition = arguments.text(0);
    const std::size_t sign = condition.find('=');
    if (sign == std::string::npos || sign == 0) {
        throw std::invalid_argument("not a condition: " + condition);
    }
    const char before = condition[sign - 1];
    m_waitHow = before == '<' || before == '>' ? before : '=';
    m_waitFor = condition.substr(0, m_waitHow == '=' ? sign : sign - 1);
    m_waitValue = parseNumber(condition.substr(sign + 1));
    m_waitUntil = now() + static_cast<Milliseconds>(arguments.has(1) ? arguments.number(1) : 10000);
    statistic(m_waitFor);
    m_waits = true;
}

bool Control::continueWait(Milliseconds time)
{
    const std::uint64_t value = statistic(m_waitFor);
    const bool satisfied = value == m_waitValue || (m_waitHow == '<' && value < m_waitValue) ||
                           (m_waitHow == '>' && value > m_waitValue);
    if (satisfied || time >= m_waitUntil) {
        std::printf("%s%s=%llu\n", satisfied ? "ok " : "error still ", m_waitFor.c_str(),
                    static_cast<unsigned long long>(value));
        m_waits = false;
    }
    return m_waits;
}

void Control::turn(Milliseconds time)
{
    while (!m_quit && !(m_waits && continueWait(time))) {
        const std::size_t end = m_input.find('\n');
        if (end == std::string::npos) {
            break;
        }
        const std::string line = m_input.substr(0, end);
        m_input.erase(0, end + 1);
        run(line);
    }
    std::fflush(stdout);
}

void Control::run(const std::string& line)
{
    if (line.find_first_not_of(" \t\r") == std::string::npos || line[0] == '#') {
        return;
    }
    try {
        const std::string answer = execute(line);
        if (!m_waits) { // a wait answers when it is over
            std::printf("ok%s%s\n", answer.empty() ? "" : " ", answer.c_str());
        }
    } catch (const std::invalid_argument& error) {
        std::printf("error %s\n", error.what());
    }
}

std::string Control::execute(const std::string& line)
{
    std::istringstream stream(line);
    std::string name;
    stream >> name;
    std::vector<std::string> words;
    for (std::string word; stream >> word;) {
        words.push_back(std::move(word));
    }
    const auto command = m_commands.find(name);
    if (command == m_commands.end()) {
        throw std::invalid_argument("no such command: " + name);
    }
    return command->second(Arguments(std::move(words)));
}

} // namespace board
