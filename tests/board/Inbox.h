// The latest messages from hosts, kept for whoever wants to look at their bytes.
#pragma once

#include "Wire.h"

#include <array>
#include <vector>

namespace board {

class Inbox {
  public:
    static constexpr std::size_t MESSAGES = 1024;
    // Of a longer image only the beginning is kept.
    static constexpr std::size_t IMAGE_BYTES = 65536;

    struct Message {
        std::size_t network = 0;
        std::vector<std::uint8_t> image;
        bool taken = true;
    };

    // The oldest message makes place for the new one, and leaves it its memory.
    void add(std::size_t network, Bytes image);
    // The oldest message that was not taken before, of one id or (0) of any; null when there is none.
    const Message* take(std::uint32_t msgId);
    void clear();

  private:
    std::array<Message, MESSAGES> m_messages;
    std::size_t m_next = 0;
};

} // namespace board
