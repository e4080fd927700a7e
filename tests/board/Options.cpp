#include "Options.h"

#include "Traffic.h"

#include <cstdio>
#include <cstdlib>
#include <stdexcept>
#include <string_view>

namespace board {
namespace {

struct Option {
    const char* name;
    const char* argument; // empty for a switch
    const char* help;
    void (*set)(Options&, const std::string&);
};

template <class Number> void setNumber(Number& target, const std::string& text)
{
    target = static_cast<Number>(Arguments({text}).number(0, static_cast<Number>(-1)));
}

constexpr std::array OPTIONS{
    Option{"--name", "TEXT", "name of the board (simboard)",
           [](Options& o, const std::string& v) { o.name = v; }},
    Option{"--serial", "TEXT", "serial number, the board's identity (SB100001)",
           [](Options& o, const std::string& v) { o.serial = v; }},
    Option{"--alternate-name", "TEXT", "a further name (simboard-alternate)",
           [](Options& o, const std::string& v) { o.alternateName = v; }},
    Option{"--gw0", "ADDRESS", "address on the first network (127.0.0.2)",
           [](Options& o, const std::string& v) { o.addresses[0] = v; }},
    Option{"--gw1", "ADDRESS", "address on the second network, \"none\" without one (127.0.0.3)",
           [](Options& o, const std::string& v) { o.addresses[1] = v == "none" ? "" : v; }},
    Option{"--udp-port", "PORT", "discovery port, 0 for a free one (12358)",
           [](Options& o, const std::string& v) { setNumber(o.udpPort, v); }},
    Option{"--tcp-port", "PORT", "port for the hosts' connections, 0 for a free one (0)",
           [](Options& o, const std::string& v) { setNumber(o.tcpPort, v); }},
    Option{"--build", "NUMBER", "build number, by which hosts choose the protocol (0x02070A01)",
           [](Options& o, const std::string& v) { setNumber(o.build, v); }},
    Option{"--type", "NUMBER", "adapter type (1)",
           [](Options& o, const std::string& v) { setNumber(o.type, v); }},
    Option{"--record-version", "NUMBER", "format version of the info record, 1 to 3 (3)",
           [](Options& o, const std::string& v) { setNumber(o.recordVersion, v); }},
    Option{"--record-size", "BYTES", "send only the beginning of the info record (560)",
           [](Options& o, const std::string& v) { setNumber(o.recordSize, v); }},
    Option{"--first-number", "NUMBER", "sequence number of the first message to each host (1)",
           [](Options& o, const std::string& v) { setNumber(o.firstNumber, v); }},
    Option{"--announce", "MS", "time between two announcements, 0 for none but the first (30000)",
           [](Options& o, const std::string& v) { setNumber(o.announceMs, v); }},
    Option{"--do", "COMMAND", "run a command at the start, without its answer; may be repeated",
           [](Options& o, const std::string& v) { o.commands.push_back(v); }},
    Option{"--keep-running", "", "go on after the end of the input, until a signal",
           [](Options& o, const std::string&) { o.keepRunning = true; }},
};

void printHelp()
{
    std::printf(
        "simboard: an adapter board for host libraries to find, connect to and talk with.\n\n"
        "Its first line of output is \"ready udp=PORT tcp=PORT\". After it, it takes commands from its\n"
        "input. What a host does against the protocol is counted (faults=) and told on stderr.\n\n"
        "Options\n");
    for (const Option& option : OPTIONS) {
        const std::string usage = std::string(option.name) + " " + option.argument;
        std::printf("  %-24s %s\n", usage.c_str(), option.help);
    }
    std::printf("\n%s%s", Control::help(), TraceSide::help());
}

} // namespace

Options parseOptions(int argc, char** argv)
{
    Options options;
    for (int i = 1; i < argc; ++i) {
        const std::string_view word = argv[i];
        if (word == "--help") {
            printHelp();
            std::exit(0);
        }
        bool known = false;
        for (const Option& option : OPTIONS) {
            if (word != option.name) {
                continue;
            }
            known = true;
            const bool takesValue = *option.argument != '\0';
            if (takesValue && ++i == argc) {
                throw std::invalid_argument(std::string(word) + " needs a value");
            }
            option.set(options, takesValue ? argv[i] : "");
        }
        if (!known) {
            throw std::invalid_argument("unknown option " + std::string(word) + ", see --help");
        }
    }
    if (options.recordSize > RECORD_SIZE || options.firstNumber == 0) {
        throw std::invalid_argument("a record has at most 560 bytes, and numbers begin at 1");
    }
    return options;
}

} // namespace board
