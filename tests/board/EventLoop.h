// One thread, one epoll: every descriptor of the board names the function that serves it.
#pragma once

#include <cstdint>
#include <functional>
#include <unordered_map>
#include <utility>

#include <unistd.h>

namespace board {

// Milliseconds of the monotonic clock.
using Milliseconds = std::int64_t;
Milliseconds now();

// Owns a descriptor.
class Descriptor {
  public:
    Descriptor() = default;
    explicit Descriptor(int fd) : m_fd(fd) {}
    Descriptor(Descriptor&& other) noexcept : m_fd(std::exchange(other.m_fd, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept
    {
        std::swap(m_fd, other.m_fd);
        return *this;
    }
    ~Descriptor()
    {
        if (m_fd >= 0) {
            ::close(m_fd);
        }
    }
    int get() const { return m_fd; }
    explicit operator bool() const { return m_fd >= 0; }

  private:
    int m_fd = -1;
};

class EventLoop {
  public:
    EventLoop();

    // `ready` runs while the descriptor can be read, or written when that is asked for. False when the
    // descriptor can't be waited for (a plain file, which is always ready).
    bool watch(int fd, std::function<void()> ready);
    void wantWrite(int fd, bool wanted);
    // Must come before the descriptor is closed: its number is soon given away again.
    void forget(int fd);

    // Serves what is ready, waiting for it at most so long.
    void wait(int timeoutMs);

  private:
    Descriptor m_epoll;
    std::unordered_map<int, std::function<void()>> m_watched;
};

} // namespace board
