#include "Traffic.h"

#include <algorithm>

namespace board {
namespace {

// Frames a turn, so that acknowledgements and polls get theirs.
constexpr std::uint64_t TURN = 4096;
constexpr std::size_t LARGEST_HEAD = 88;
constexpr Packet ECHO{Packet::UDP, Packet::OTHER, 7, 7};

} // namespace

Flood::Flood(Traces& traces, Stacks& stacks, StackKind kind, std::uint64_t count, std::uint64_t perSecond)
    : m_traces(traces), m_stacks(stacks), m_kind(kind), m_count(count), m_perSecond(perSecond)
{
}

Source::Result Flood::run(Board& board, Milliseconds time)
{
    std::uint64_t due = m_count;
    if (m_perSecond != 0) {
        due = std::min(m_count, static_cast<std::uint64_t>(time - m_start) * m_perSecond / 1000);
    }
    const std::uint64_t stop = std::min(due, m_sent + TURN);
    while (m_sent < stop && board.hasRoom(LARGEST_HEAD + MOST)) {
        if (!sendNext()) {
            // Nobody looks. What falls due meanwhile must not come all at once when somebody does.
            m_start = time - static_cast<Milliseconds>(m_perSecond == 0 ? 0 : m_sent * 1000 / m_perSecond);
            return Result::WAITING;
        }
        ++m_sent;
    }
    if (m_sent == m_count) {
        return Result::ENDED;
    }
    return m_sent == stop && stop < due ? Result::MORE : Result::WAITING;
}

bool Flood::sendNext()
{
    const std::size_t size = LEAST + m_sent % (MOST - LEAST + 1);
    if (m_kind == StackKind::TUCL) {
        makeNumberedUdp(m_frame, size, m_sent);
        return m_traces.packet(ECHO, true, m_frame);
    }
    for (std::size_t i = 0; i < m_stacks.all().size(); ++i) {
        Stack* stack = m_stacks.pick(m_kind, m_sent + i);
        if (stack != nullptr && m_traces.isOn(*stack)) {
            if (m_kind == StackKind::SS7) {
                makeNumberedSs7(m_frame, *stack, size, m_sent);
            } else {
                makeNumberedIsdn(m_frame, *stack, size, m_sent);
            }
            return m_traces.frame(*stack, stack->trunk, true, m_frame);
        }
    }
    return false;
}

} // namespace board
