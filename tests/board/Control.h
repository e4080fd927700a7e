// The line-oriented control channel: a command a line in, an answer a line out.
//
// An answer begins with "ok" or "error"; what follows "ok" are KEY=VALUE pairs. Commands run in order, and
// `wait` holds back those behind it, so a script needs no sleeps. `simboard --help` lists them all.
// Groups of handlers may enter commands of their own with `add`.
#pragma once

#include "Board.h"

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace board {

// The words of one command behind its name. Reading one that is missing or wrong throws a readable text.
class Arguments {
  public:
    explicit Arguments(std::vector<std::string> words) : m_words(std::move(words)) {}
    bool has(std::size_t index) const { return index < m_words.size(); }
    const std::string& text(std::size_t index) const;
    // The words from one on.
    Arguments from(std::size_t index) const;
    // Decimal, or hexadecimal with 0x.
    std::uint64_t number(std::size_t index, std::uint64_t maximum = 0xFFFFFFFF) const;
    std::uint32_t word(std::size_t index) const { return static_cast<std::uint32_t>(number(index)); }
    // Pairs of hexadecimal digits; "-" stands for no bytes.
    std::vector<std::uint8_t> bytes(std::size_t index) const;
    // "gw0" or "gw1".
    std::size_t network(std::size_t index) const;
    // "on" or "off".
    bool flag(std::size_t index) const;

  private:
    std::vector<std::string> m_words;
};

class Control {
  public:
    // Returns what follows "ok"; throws std::invalid_argument for "error".
    using Command = std::function<std::string(const Arguments&)>;

    explicit Control(Board& board);

    void add(const std::string& name, Command command) { m_commands[name] = std::move(command); }
    // Takes bytes as they come; lines may be cut anywhere.
    void feed(std::string_view text) { m_input += text; }
    // Runs one command at once and returns its answer without the "ok"; throws as commands do.
    std::string execute(const std::string& line);
    // Runs the complete lines, up to a `wait` that isn't satisfied yet.
    void turn(Milliseconds time);
    bool hasQuit() const { return m_quit; }
    bool isIdle() const { return !m_waits && m_input.find('\n') == std::string::npos; }

    static const char* help();

  private:
    void run(const std::string& line);
    void addCommands();
    void addFaultCommands();
    void wait(const Arguments& arguments);
    bool continueWait(Milliseconds time);
    std::uint64_t statistic(const std::string& name) const;

    Board& m_board;
    std::map<std::string, Command> m_commands;
    std::string m_input;
    bool m_quit = false;

    bool m_waits = false;
    std::string m_waitFor;
    char m_waitHow = '=';
    std::uint64_t m_waitValue = 0;
    Milliseconds m_waitUntil = 0;
};

// A run of numbered notifications, as fast as the hosts take them or at a given pace.
class Burst : public Source {
  public:
    static constexpr std::size_t LEAST_PAYLOAD = 16;
    Burst(std::uint32_t msgId, std::uint64_t count, std::size_t payloadSize, std::uint64_t perSecond);
    Result run(Board& board, Milliseconds time) override;

  private:
    MessageHead m_message;
    std::vector<std::uint8_t> m_payload;
    const std::uint64_t m_count;
    const std::uint64_t m_perSecond;
    std::uint64_t m_sent = 0;
    Milliseconds m_start;
};

} // namespace board
