// The bytes of the protocol, packed and read by hand.
//
// The board shares no header with the product on purpose: it is the second opinion on the wire. Every
// offset below is a byte position in a big-endian record, as a reader with a packet dump would count it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>
#include <string>
#include <string_view>

namespace board {

using Bytes = std::span<const std::uint8_t>;

inline std::uint16_t load16(const std::uint8_t* p)
{
    return static_cast<std::uint16_t>(p[0] << 8 | p[1]);
}

inline std::uint32_t load32(const std::uint8_t* p)
{
    return std::uint32_t{p[0]} << 24 | std::uint32_t{p[1]} << 16 | std::uint32_t{p[2]} << 8 | p[3];
}

inline std::uint64_t load64(const std::uint8_t* p)
{
    return std::uint64_t{load32(p)} << 32 | load32(p + 4);
}

inline void store16(std::uint8_t* p, std::uint16_t value)
{
    p[0] = static_cast<std::uint8_t>(value >> 8);
    p[1] = static_cast<std::uint8_t>(value);
}

inline void store32(std::uint8_t* p, std::uint32_t value)
{
    p[0] = static_cast<std::uint8_t>(value >> 24);
    p[1] = static_cast<std::uint8_t>(value >> 16);
    p[2] = static_cast<std::uint8_t>(value >> 8);
    p[3] = static_cast<std::uint8_t>(value);
}

inline void store64(std::uint8_t* p, std::uint64_t value)
{
    store32(p, static_cast<std::uint32_t>(value >> 32));
    store32(p + 4, static_cast<std::uint32_t>(value));
}

// A text in a fixed field: cut to leave its NUL, the rest zero.
void storeText(std::uint8_t* field, std::size_t size, std::string_view text);
// A text out of a fixed field, which may lack its NUL.
std::string loadText(const std::uint8_t* field, std::size_t size);
// "0x020D0100", for people.
std::string toText(std::uint32_t id);

// Whether `later` comes after `earlier` on the wrapping number line.
inline bool isAfter(std::uint32_t later, std::uint32_t earlier)
{
    return static_cast<std::int32_t>(later - earlier) > 0;
}

// Sequence numbers skip 0, which means "not numbered".
inline std::uint32_t nextNumber(std::uint32_t number)
{
    return number == 0xFFFFFFFF ? 1 : number + 1;
}

// The 88-byte header that begins every message image.
namespace head {
constexpr std::size_t MSG_ID = 0;
constexpr std::size_t MSG_TYPE = 4;
constexpr std::size_t LENGTH = 8;
constexpr std::size_t PAYLOAD_LENGTH = 12;
constexpr std::size_t PAYLOAD_MAX_LENGTH = 16;
constexpr std::size_t PAYLOAD_START = 20;
constexpr std::size_t SERIAL = 24;
constexpr std::size_t ADAPTER = 28;
constexpr std::size_t USER_CONTEXT_1 = 32;
constexpr std::size_t TAG = 40;
constexpr std::size_t FORMAT = 44;
constexpr std::size_t USER_CONTEXT_2 = 48;
constexpr std::size_t SEQUENCE = 64;
constexpr std::size_t HOST_ID = 72;
constexpr std::size_t FRAGMENT = 80;
constexpr std::size_t CONNECTION_COUNT = 82;
constexpr std::size_t ACKNOWLEDGED = 84;
constexpr std::size_t SIZE = 88;
} // namespace head

constexpr std::uint32_t TYPE_REQUEST = 1;
constexpr std::uint32_t TYPE_ANSWER = 2;
constexpr std::uint32_t TYPE_NOTIFICATION = 4;

constexpr std::uint32_t RESULT_OK = 0x02010000;
constexpr std::uint32_t RESULT_INVALID_PARAM = 0x8201000A;

// What a sender chooses of a message's header; the rest follows from the payload and the connection.
struct MessageHead {
    std::uint32_t msgId = 0;
    std::uint32_t type = TYPE_NOTIFICATION;
    std::uint32_t serial = 0;
    std::uint64_t userContext1 = 0;
    std::uint64_t userContext2 = 0;
    std::uint16_t fragment = 0;
};

// Writes all 88 bytes. The words of the connection (sequence number, count, acknowledgement) stay 0.
void storeHead(std::uint8_t* image, const MessageHead& message, std::uint32_t payloadLength);

// Board to host, every unit begins with a 64-byte header: count, then 15 sizes.
constexpr std::size_t BATCH_HEADER_SIZE = 64;
constexpr std::size_t BATCH_MAX_MESSAGES = 15;
constexpr std::uint32_t BATCH_MAX_IMAGE = 0x3FFFFF;

// Host to board, images come bare; a first word of 0 tells the 92-byte poll block from them.
constexpr std::size_t POLL_BLOCK_SIZE = 92;
constexpr std::uint32_t HOST_MAX_IMAGE = 0xA00000;

} // namespace board
