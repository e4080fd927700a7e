// A message on the heap with exactly the bytes that it needs, so that AddressSanitizer sees any step
// outside it.
#pragma once

#include "hostlib/DuzMsgElement.h"

#include <memory>
#include <span>
#include <vector>

class TestMsg {
  public:
    explicit TestMsg(std::uint32_t un32Room)
        : mnbBytes(DUZ_MSG_HEADER_SIZE + un32Room), mpBytes(new std::uint8_t[mnbBytes])
    {
        std::memset(mpBytes.get(), 0xEE, mnbBytes);
        std::memset(mpBytes.get(), 0, DUZ_MSG_HEADER_SIZE);
        Handle()->un32Length = static_cast<std::uint32_t>(mnbBytes);
        Handle()->un32PayloadMaxLength = un32Room;
        Handle()->un32PayloadStart = DUZ_MSG_HEADER_SIZE;
    }
    explicit TestMsg(std::span<const std::uint8_t> image)
        : mnbBytes(image.size()), mpBytes(new std::uint8_t[image.size()])
    {
        std::memcpy(mpBytes.get(), image.data(), image.size());
    }

    DUZ_MSG_HANDLE Handle() const { return reinterpret_cast<DUZ_MSG_HANDLE>(mpBytes.get()); }
    template <typename T> T* Payload() const
    {
        return reinterpret_cast<T*>(mpBytes.get() + DUZ_MSG_HEADER_SIZE);
    }
    std::span<std::uint8_t> Image() const { return {mpBytes.get(), mnbBytes}; }
    std::vector<std::uint8_t> Used() const
    {
        const auto* p = Payload<std::uint8_t>();
        return {p, p + Handle()->un32PayloadLength};
    }
    std::vector<std::uint8_t> Copy() const { return {mpBytes.get(), mpBytes.get() + mnbBytes}; }

  private:
    std::size_t mnbBytes;
    std::unique_ptr<std::uint8_t[]> mpBytes;
};
