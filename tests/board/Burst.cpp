#include "Control.h"

#include <algorithm>

namespace board {
namespace {

// Notifications a turn, so that acknowledgements and polls get theirs.
constexpr std::uint64_t TURN = 4096;

} // namespace

Burst::Burst(std::uint32_t msgId, std::uint64_t count, std::size_t payloadSize, std::uint64_t perSecond)
    : m_message{.msgId = msgId}, m_payload(payloadSize), m_count(count), m_perSecond(perSecond),
      m_start(now())
{
    for (std::size_t i = LEAST_PAYLOAD; i < payloadSize; ++i) {
        m_payload[i] = static_cast<std::uint8_t>(i);
    }
}

Source::Result Burst::run(Board& board, Milliseconds time)
{
    std::uint64_t due = m_count;
    if (m_perSecond != 0) {
        due = std::min(m_count, static_cast<std::uint64_t>(time - m_start) * m_perSecond / 1000);
    }
    const std::uint64_t stop = std::min(due, m_sent + TURN);
    while (m_sent < stop && board.hasRoom(m_payload.size())) {
        store64(m_payload.data() + 8, m_sent);
        board.notify(m_message, m_payload);
        ++m_sent;
    }
    if (m_sent == m_count) {
        return Result::ENDED;
    }
    return m_sent == stop && stop < due ? Result::MORE : Result::WAITING;
}

} // namespace board
