#include "GwFd.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <cstdint>

void DuzGwFd::Close()
{
    if (mnFd >= 0)
        close(std::exchange(mnFd, -1));
}

bool DuzGwWake::Open()
{
    mEvent = DuzGwFd(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
    return mEvent.IsOpen();
}

void DuzGwWake::Set()
{
    // Fails only when the counter is about to overflow, and then it is readable anyhow.
    const std::uint64_t un64One = 1;
    [[maybe_unused]] const auto nWritten = write(mEvent.Get(), &un64One, sizeof(un64One));
}

void DuzGwWake::Clear()
{
    std::uint64_t un64Count = 0;
    [[maybe_unused]] const auto nRead = read(mEvent.Get(), &un64Count, sizeof(un64Count));
}
