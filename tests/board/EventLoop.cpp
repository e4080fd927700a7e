#include "EventLoop.h"

#include <array>
#include <cerrno>
#include <chrono>
#include <system_error>

#include <sys/epoll.h>

namespace board {

Milliseconds now()
{
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

EventLoop::EventLoop() : m_epoll(epoll_create1(EPOLL_CLOEXEC))
{
    if (!m_epoll) {
        throw std::system_error(errno, std::generic_category(), "epoll_create1");
    }
}

bool EventLoop::watch(int fd, std::function<void()> ready)
{
    epoll_event event{};
    event.events = EPOLLIN;
    event.data.fd = fd;
    if (epoll_ctl(m_epoll.get(), EPOLL_CTL_ADD, fd, &event) != 0) {
        return false;
    }
    m_watched[fd] = std::move(ready);
    return true;
}

void EventLoop::wantWrite(int fd, bool wanted)
{
    epoll_event event{};
    event.events = wanted ? EPOLLIN | EPOLLOUT : EPOLLIN;
    event.data.fd = fd;
    epoll_ctl(m_epoll.get(), EPOLL_CTL_MOD, fd, &event);
}

void EventLoop::forget(int fd)
{
    if (m_watched.erase(fd) != 0) {
        epoll_ctl(m_epoll.get(), EPOLL_CTL_DEL, fd, nullptr);
    }
}

void EventLoop::wait(int timeoutMs)
{
    std::array<epoll_event, 64> events;
    const int count = epoll_wait(m_epoll.get(), events.data(), static_cast<int>(events.size()), timeoutMs);
    for (int i = 0; i < count; ++i) {
        const auto found = m_watched.find(events[static_cast<std::size_t>(i)].data.fd);
        if (found != m_watched.end()) {
            // A copy, since the function may forget its own descriptor.
            const auto ready = found->second;
            ready();
        }
    }
}

} // namespace board
