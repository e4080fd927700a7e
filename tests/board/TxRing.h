// The numbered messages that a host has not acknowledged yet.
//
// Every connection to the host reads this one ring from a position of its own. Sending again after a lost
// network is then no special case: the other connection simply starts at the oldest message that is left.
#pragma once

#include "Wire.h"

#include <memory>

namespace board {

class TxRing {
  public:
    static constexpr std::size_t MAX_MESSAGES = 65536;
    static constexpr std::size_t BYTES = 16U << 20;

    struct Entry {
        std::uint8_t* image;
        std::uint32_t size;
        std::uint32_t number;
        bool sent;
    };

    explicit TxRing(std::uint32_t firstNumber) : m_next(firstNumber) {}

    // Room for one message image, already numbered; null while the ring is full. The caller fills it.
    std::uint8_t* append(std::size_t size);
    bool fits(std::size_t size) const { return place(size) != NONE; }

    // Positions count messages since the start and never wrap, unlike the numbers on the wire.
    std::uint64_t begin() const { return m_begin; }
    std::uint64_t end() const { return m_end; }
    Entry& at(std::uint64_t position) { return m_entries[position % MAX_MESSAGES]; }

    void release(std::uint64_t position);
    // Forgets everything up to `number`. False when it names a message that was never sent.
    bool acknowledge(std::uint32_t number);

  private:
    static constexpr std::size_t NONE = static_cast<std::size_t>(-1);
    std::size_t place(std::size_t size) const;

    std::unique_ptr<std::uint8_t[]> m_bytes = std::make_unique_for_overwrite<std::uint8_t[]>(BYTES);
    std::unique_ptr<Entry[]> m_entries = std::make_unique_for_overwrite<Entry[]>(MAX_MESSAGES);
    std::size_t m_write = 0;
    std::uint64_t m_begin = 0;
    std::uint64_t m_end = 0;
    std::uint32_t m_next;
};

} // namespace board
