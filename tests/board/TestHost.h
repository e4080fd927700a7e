// The host's side of the protocol, as little of it as the board's tests need, packed by hand once more.
#pragma once

#include "Wire.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <string>
#include <vector>

#include <arpa/inet.h>
#include <sys/socket.h>
#include <sys/time.h>
#include <unistd.h>

namespace board {

constexpr std::uint64_t HOST_ID = 0x7F00000100001234;

inline sockaddr_in socketAddress(const char* address, std::uint16_t port)
{
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_port = htons(port);
    inet_pton(AF_INET, address, &result.sin_addr);
    return result;
}

// A message as it came out of a batch.
struct Received {
    std::vector<std::uint8_t> image;
    std::uint32_t word(std::size_t offset) const { return load32(image.data() + offset); }
    std::uint32_t msgId() const { return word(head::MSG_ID); }
    std::uint32_t number() const { return word(head::SEQUENCE); }
};

// One connection to the board. Reads give up after 20 s, which fails the test.
class HostConnection {
  public:
    HostConnection(const char* address, std::uint16_t port, std::uint64_t id = HOST_ID,
                   std::uint32_t pollMs = 60000)
        : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        const timeval limit{.tv_sec = 20, .tv_usec = 0};
        setsockopt(m_socket, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        const sockaddr_in to = socketAddress(address, port);
        EXPECT_EQ(connect(m_socket, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
        EXPECT_EQ(readBytes(4).size(), 4U); // the board's process id
        sendPollBlock(id, pollMs);
    }
    HostConnection(const HostConnection&) = delete;
    HostConnection& operator=(const HostConnection&) = delete;
    ~HostConnection() { ::close(m_socket); }

    void write(Bytes bytes)
    {
        EXPECT_EQ(::send(m_socket, bytes.data(), bytes.size(), MSG_NOSIGNAL),
                  static_cast<ssize_t>(bytes.size()));
    }

    // The delays are long, since a test host that is busy elsewhere must not be given up. Only one that asks
    // for short polls is.
    void sendPollBlock(std::uint64_t id, std::uint32_t pollMs)
    {
        std::array<std::uint8_t, 92> block{};
        store32(block.data() + 56, 32);
        store32(block.data() + 60, 0x020D0006);
        store64(block.data() + 68, id);
        store32(block.data() + 76, 3 * pollMs);
        store32(block.data() + 80, 180000);
        store32(block.data() + 84, pollMs);
        write(block);
    }

    struct Request {
        std::uint32_t msgId;
        std::uint32_t number = 0;
        std::uint32_t acknowledged = 0;
        std::uint32_t type = 1;
        std::uint32_t serial = 0;
        std::uint64_t userContext1 = 0;
        std::uint64_t userContext2 = 0;
        std::uint16_t count = 1;
    };
    void send(const Request& request, Bytes payload)
    {
        std::vector<std::uint8_t> image(88 + payload.size());
        std::uint8_t* p = image.data();
        store32(p, request.msgId);
        store32(p + 4, request.type);
        store32(p + 8, static_cast<std::uint32_t>(image.size()));
        store32(p + 12, static_cast<std::uint32_t>(payload.size()));
        store32(p + 16, static_cast<std::uint32_t>(payload.size()));
        store32(p + 20, 88);
        store32(p + 24, request.serial);
        store32(p + 28, 0xCA100001);
        store64(p + 32, request.userContext1);
        store32(p + 40, 1);
        store32(p + 44, 1);
        store64(p + 48, request.userContext2);
        store32(p + 64, request.number);
        store64(p + 72, HOST_ID);
        store16(p + 82, request.number == 0 ? std::uint16_t{0} : request.count);
        store32(p + 84, request.acknowledged);
        std::copy(payload.begin(), payload.end(), p + 88);
        write(image);
    }
    void acknowledge(std::uint32_t number)
    {
        send({.msgId = 0x020D0012, .acknowledged = number}, std::array<std::uint8_t, 8>{});
    }

    // One criterion a filter: mask, type mask, message id, group and the user contexts.
    struct Criterion {
        std::uint32_t mask = 0;
        std::uint32_t typeMask = 0;
        std::uint32_t msgId = 0;
        std::uint32_t group = 0;
        std::uint64_t userContext1 = 0;
        std::uint64_t userContext2 = 0;
    };
    void createFilter(std::uint32_t filter, const std::vector<Criterion>& criteria)
    {
        std::vector<std::uint8_t> payload(24 + 48 * criteria.size());
        store32(payload.data() + 8, 5);
        store32(payload.data() + 16, filter);
        store32(payload.data() + 20, static_cast<std::uint32_t>(criteria.size()));
        std::uint8_t* p = payload.data() + 24;
        for (const Criterion& criterion : criteria) {
            store32(p, 1);
            store32(p + 4, criterion.mask);
            store32(p + 12, criterion.typeMask);
            store32(p + 16, criterion.msgId);
            store32(p + 20, criterion.group);
            store64(p + 32, criterion.userContext1);
            store64(p + 40, criterion.userContext2);
            p += 48;
        }
        send({.msgId = 0x020D0101}, payload);
    }

    std::vector<std::uint8_t> readBytes(std::size_t count)
    {
        std::vector<std::uint8_t> bytes(count);
        for (std::size_t done = 0; done < count;) {
            const ssize_t got = recv(m_socket, bytes.data() + done, count - done, 0);
            if (got <= 0) {
                bytes.resize(done);
                break;
            }
            done += static_cast<std::size_t>(got);
        }
        return bytes;
    }

    // The next message that is not the library's own. All zeros when the connection ended.
    Received next()
    {
        Received message = nextOfAny();
        while (message.msgId() >> 16 == 0x020D) {
            message = nextOfAny();
        }
        return message;
    }

    Received nextOfAny()
    {
        while (m_sizes.empty()) {
            const std::vector<std::uint8_t> header = readBytes(64);
            if (header.size() < 64) {
                return {std::vector<std::uint8_t>(88)};
            }
            const std::uint32_t count = load32(header.data());
            if (count == 0 || count == 0xFFFFFFFF) { // a poll, or the answer to one
                continue;
            }
            EXPECT_LE(count, 15U);
            for (std::uint32_t i = std::min(count, 15U); i > 0; --i) {
                m_sizes.push_back(load32(header.data() + 4 * i));
            }
        }
        const std::size_t size = m_sizes.back();
        m_sizes.pop_back();
        Received message{readBytes(size)};
        if (message.image.size() < size) { // cut off in its midst
            message.image.assign(88, 0);
        }
        return message;
    }

    bool hasEnded()
    {
        errno = 0;
        return readBytes(1).empty() && errno != EAGAIN;
    }

  private:
    int m_socket;
    std::vector<std::uint32_t> m_sizes; // of the batch under way, the last first
};

} // namespace board
