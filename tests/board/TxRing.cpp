#include "TxRing.h"

namespace board {

// Where the next image would begin. An image lies in one piece, so the end of the memory may stay unused.
std::size_t TxRing::place(std::size_t size) const
{
    if (m_begin == m_end) {
        return size <= BYTES ? 0 : NONE;
    }
    if (m_end - m_begin == MAX_MESSAGES) {
        return NONE;
    }
    const auto oldest = static_cast<std::size_t>(m_entries[m_begin % MAX_MESSAGES].image - m_bytes.get());
    if (m_write <= oldest) {
        return oldest - m_write >= size ? m_write : NONE;
    }
    if (BYTES - m_write >= size) {
        return m_write;
    }
    return oldest >= size ? 0 : NONE;
}

std::uint8_t* TxRing::append(std::size_t size)
{
    const std::size_t start = place(size);
    if (start == NONE) {
        return nullptr;
    }
    std::uint8_t* image = m_bytes.get() + start;
    m_write = start + size;
    m_entries[m_end % MAX_MESSAGES] = {image, static_cast<std::uint32_t>(size), m_next, false};
    ++m_end;
    m_next = nextNumber(m_next);
    return image;
}

void TxRing::release(std::uint64_t position)
{
    if (position > m_begin) {
        m_begin = position;
    }
}

bool TxRing::acknowledge(std::uint32_t number)
{
    if (m_begin == m_end || isAfter(m_entries[m_begin % MAX_MESSAGES].number, number)) {
        return !isAfter(number, m_next - 1); // said before
    }
    for (std::uint64_t position = m_begin; position != m_end; ++position) {
        const Entry& entry = at(position);
        if (!entry.sent) {
            return false;
        }
        if (entry.number == number) {
            m_begin = position + 1;
            return true;
        }
    }
    return false;
}

} // namespace board
