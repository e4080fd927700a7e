#include "Wire.h"

#include <algorithm>
#include <array>
#include <cstdio>

namespace board {

void storeText(std::uint8_t* field, std::size_t size, std::string_view text)
{
    const std::size_t length = std::min(text.size(), size - 1);
    std::memcpy(field, text.data(), length);
    std::memset(field + length, 0, size - length);
}

std::string loadText(const std::uint8_t* field, std::size_t size)
{
    return {reinterpret_cast<const char*>(field), strnlen(reinterpret_cast<const char*>(field), size)};
}

std::string toText(std::uint32_t id)
{
    std::array<char, 11> text;
    std::snprintf(text.data(), text.size(), "0x%08X", id);
    return text.data();
}

void storeHead(std::uint8_t* image, const MessageHead& message, std::uint32_t payloadLength)
{
    std::memset(image, 0, head::SIZE);
    store32(image + head::MSG_ID, message.msgId);
    store32(image + head::MSG_TYPE, message.type);
    store32(image + head::LENGTH, static_cast<std::uint32_t>(head::SIZE) + payloadLength);
    store32(image + head::PAYLOAD_LENGTH, payloadLength);
    store32(image + head::PAYLOAD_MAX_LENGTH, payloadLength);
    store32(image + head::PAYLOAD_START, static_cast<std::uint32_t>(head::SIZE));
    store32(image + head::SERIAL, message.serial);
    store64(image + head::USER_CONTEXT_1, message.userContext1);
    store32(image + head::TAG, 1);
    store32(image + head::FORMAT, 1);
    store64(image + head::USER_CONTEXT_2, message.userContext2);
    store16(image + head::FRAGMENT, message.fragment);
}

} // namespace board
