// Bytes between a socket and their reader: appended at the end, consumed from the front, always in one
// piece. The memory is kept, so that a steady flow allocates nothing.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <memory>

namespace board {

class ByteQueue {
  public:
    const std::uint8_t* data() const { return m_bytes.get() + m_begin; }
    std::size_t size() const { return m_end - m_begin; }
    bool empty() const { return m_begin == m_end; }

    // Room for `count` more bytes behind the last one; valid until the next call. `add` makes them count.
    std::uint8_t* room(std::size_t count)
    {
        if (m_capacity - m_end < count) {
            makeRoom(count);
        }
        return m_bytes.get() + m_end;
    }
    void add(std::size_t count) { m_end += count; }

    void consume(std::size_t count)
    {
        m_begin += count;
        if (m_begin == m_end) {
            m_begin = m_end = 0;
        }
    }

  private:
    void makeRoom(std::size_t count)
    {
        const std::size_t used = size();
        if (m_capacity >= 2 * (used + count)) {
            std::memmove(m_bytes.get(), data(), used);
        } else {
            m_capacity = std::max<std::size_t>(2 * (used + count), 65536);
            auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(m_capacity);
            if (used != 0) {
                std::memcpy(bytes.get(), data(), used);
            }
            m_bytes = std::move(bytes);
        }
        m_begin = 0;
        m_end = used;
    }

    std::unique_ptr<std::uint8_t[]> m_bytes;
    std::size_t m_capacity = 0;
    std::size_t m_begin = 0;
    std::size_t m_end = 0;
};

} // namespace board
