// What goes over the board's lines: calls, message by message, and floods of numbered frames.
#pragma once

#include "Control.h"
#include "Frames.h"
#include "Traces.h"

namespace board {

// A kind of call: how many steps it takes, and what is seen at each.
struct CallKind {
    const char* name;
    StackKind stack;
    std::size_t steps;
    void (*play)(Traces& traces, Stack& stack, const Call& call, std::size_t step);
};
std::span<const CallKind> callKinds();

// Calls of every kind that the board has a stack for, so many a second.
class Calls : public Source {
  public:
    // A count of 0 goes on for ever.
    Calls(Traces& traces, Stacks& stacks, std::uint64_t perSecond, std::uint64_t count,
          Milliseconds betweenMessages);
    Result run(Board& board, Milliseconds time) override;

  private:
    struct Running {
        const CallKind* kind;
        Call call;
        std::size_t step = 0;
    };
    Traces& m_traces;
    Stacks& m_stacks;
    const std::uint64_t m_perSecond;
    const std::uint64_t m_count;
    const Milliseconds m_between;
    const Milliseconds m_start = now();
    std::uint64_t m_placed = 0;
    std::vector<Running> m_running;
};

// Numbered frames as fast as the hosts take them, or at a given pace, over the traced lines of one kind in
// turn. While nobody traces any, it waits.
class Flood : public Source {
  public:
    static constexpr std::size_t LEAST = 60;
    static constexpr std::size_t MOST = 300;

    Flood(Traces& traces, Stacks& stacks, StackKind kind, std::uint64_t count, std::uint64_t perSecond);
    Result run(Board& board, Milliseconds time) override;

  private:
    bool sendNext();

    Traces& m_traces;
    Stacks& m_stacks;
    const StackKind m_kind;
    const std::uint64_t m_count;
    const std::uint64_t m_perSecond;
    Milliseconds m_start = now();
    std::uint64_t m_sent = 0;
    Frame m_frame;
};

// Everything that makes the board one that can be traced, with its commands.
class TraceSide {
  public:
    TraceSide(Board& board, Control& control);
    static const char* help();

  private:
    void addStackCommands(Control& control);
    void addTrafficCommands(Control& control);
    std::uint64_t sendMalformed(const Arguments& arguments);

    Board& m_board;
    Stacks m_stacks;
    Traces m_traces;
};

} // namespace board
