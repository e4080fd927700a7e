// The signalling stacks that the board claims to run, and what it answers when a host asks for them.
//
// A host finds them step by step: a configuration, a list for each family, for SS7 and LAPD a list of links,
// then the parameters of each. Stack names travel packed into one or two user contexts.
#pragma once

#include "Board.h"

#include <array>
#include <map>
#include <string>
#include <vector>

namespace board {

class Arguments;

enum class StackKind { SS7, ISDN, CASR2, TUCL, LAPD };
// "ss7" and so on; throws for a text that is none.
StackKind parseStackKind(const std::string& text);

struct Stack {
    StackKind kind = StackKind::SS7;
    std::string name; // empty for one without a name
    std::uint32_t id = 0;
    std::uint32_t trunk = 0;
    std::uint32_t timeslots = 0x00010000; // one bit each
    std::uint8_t bits = 0xFF;             // which bits of a timeslot carry the link
    std::uint32_t family = 1;             // the SS7 or LAPD stack that a link belongs to
    std::uint32_t backupTrunk = 0;        // of ISDN's second D-channel, 0 without one
    std::uint32_t variant = 4;            // of ISDN
    bool userSide = true;
    bool annexA = false; // MTP2's long header

    // Where the numbering of the line stands: frames received, frames sent.
    std::array<std::uint32_t, 2> numbers{};
};

// Packs up to 12 characters of A to Z, 0 to 9 and _ into a user context.
std::uint64_t packName(std::string_view name);

class Stacks {
  public:
    explicit Stacks(Board& board);

    std::vector<Stack>& all() { return m_stacks; }
    // The stacks of a kind in turn; null when there is none.
    Stack* pick(StackKind kind, std::uint64_t turn);
    Stack* find(StackKind kind, std::uint32_t id);

    // KIND NAME [KEY=VALUE...]
    void add(const Arguments& arguments);
    // NUMBER [NAME] [KEY=VALUE...]
    void change(const Arguments& arguments);
    void remove(std::size_t number);
    std::string describe() const;

    // What the answers to a message id suffer before they leave.
    struct Treatment {
        std::uint32_t refusal = 0; // a result code
        std::map<std::size_t, std::vector<std::uint8_t>> patches;
        std::size_t length = static_cast<std::size_t>(-1);
    };
    std::map<std::uint32_t, Treatment> treatments;
    std::uint32_t refusal(std::uint32_t msgId) const;
    void answer(const Request& request, std::vector<std::uint8_t> payload);

  private:
    void onQuery(const Request& request);
    std::vector<std::uint8_t> configuration() const;
    std::vector<std::uint8_t> list(std::vector<std::uint32_t> ids) const;

    Board& m_board;
    std::vector<Stack> m_stacks;
    std::uint32_t m_nextId = 0x00A10001;
};

} // namespace board
