#include "Discovery.h"

#include <cerrno>
#include <optional>
#include <stdexcept>
#include <system_error>

#include <arpa/inet.h>
#include <ifaddrs.h>

namespace board {
namespace {

constexpr std::uint32_t WHO_IS_THERE = 0x47574449; // GWDI
constexpr std::uint32_t ARE_YOU = 0x47574453;      // GWDS
constexpr std::uint32_t POLL = 0x47575049;         // GWPI
constexpr std::uint32_t RECORD = 0x47575041;       // GWPA

sockaddr_in socketAddress(in_addr address, std::uint16_t port)
{
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_addr = address;
    result.sin_port = htons(port);
    return result;
}

// Broadcast address of the interface whose network holds the board's address. Computed from the mask, since
// an interface may report itself in the place of its broadcast address.
std::optional<in_addr> broadcastAddress(in_addr own)
{
    ifaddrs* list = nullptr;
    if (getifaddrs(&list) != 0) {
        return {};
    }
    std::optional<in_addr> result;
    for (const ifaddrs* entry = list; entry != nullptr && !result; entry = entry->ifa_next) {
        if (entry->ifa_addr == nullptr || entry->ifa_netmask == nullptr ||
            entry->ifa_addr->sa_family != AF_INET) {
            continue;
        }
        const in_addr_t address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr)->sin_addr.s_addr;
        const in_addr_t mask = reinterpret_cast<const sockaddr_in*>(entry->ifa_netmask)->sin_addr.s_addr;
        if ((address & mask) == (own.s_addr & mask) && mask != 0xFFFFFFFF) {
            result = in_addr{own.s_addr | ~mask};
        }
    }
    freeifaddrs(list);
    return result;
}

Descriptor openSocket(const sockaddr_in& address)
{
    Descriptor result(socket(AF_INET, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(result.get(), SOL_SOCKET, SO_BROADCAST, &on, sizeof on);
    // The host libraries of this machine bind the same port. A free one is only given to who doesn't share
    // yet, though, else it may be another board's.
    if (address.sin_port != 0) {
        setsockopt(result.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    }
    if (bind(result.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) {
        throw std::system_error(errno, std::generic_category(),
                                std::string("UDP ") + inet_ntoa(address.sin_addr) + ":" +
                                    std::to_string(ntohs(address.sin_port)));
    }
    setsockopt(result.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    return result;
}

} // namespace

std::array<std::uint8_t, RECORD_SIZE> buildRecord(const Options& options, std::uint16_t tcpPort)
{
    std::array<std::uint8_t, RECORD_SIZE> record{};
    std::uint8_t* p = record.data();
    store32(p, RECORD);
    p[7] = 1;
    store32(p + 8, tcpPort);
    // The hosts carry these three words to their applications untouched, so any values serve.
    store32(p + 12, 0x11111111);
    store32(p + 16, 0x22222222);
    store32(p + 20, 0x33333333);
    storeText(p + 24, 128, options.name);
    storeText(p + 152, 128, options.serial);
    store32(p + 280, options.recordVersion);
    storeText(p + 284, 64, options.addresses[0]);
    storeText(p + 348, 64, options.addresses[1]);
    store32(p + 412, 1);
    store32(p + 416, 1);
    store32(p + 420, options.build);
    store32(p + 428, options.type);
    storeText(p + 432, 128, options.alternateName);
    return record;
}

DatagramAnswer answerTo(Bytes datagram, const Options& options)
{
    if (datagram.size() < 4) {
        return {};
    }
    const std::uint8_t* p = datagram.data();
    switch (load32(p)) {
    case WHO_IS_THERE:
        return {.sendRecord = true};
    case ARE_YOU: {
        if (datagram.size() < 264) {
            return {};
        }
        const std::string asked = loadText(p + 8, 128);
        const bool me = asked == options.serial || asked == options.name;
        return {.sendRecord = me, .announce = me && load32(p + 4) != 0};
    }
    case POLL:
        return {.sendRecord = datagram.size() >= 32};
    default:
        return {};
    }
}

Discovery::Discovery(EventLoop& loop, Options& options) : m_loop(loop), m_options(options)
{
    for (std::size_t i = 0; i < m_networks.size(); ++i) {
        if (options.addresses[i].empty()) {
            continue;
        }
        Network& network = m_networks[i];
        in_addr address{};
        if (inet_pton(AF_INET, options.addresses[i].c_str(), &address) != 1) {
            throw std::invalid_argument("not an IPv4 address: " + options.addresses[i]);
        }
        network.own = openSocket(socketAddress(address, options.udpPort));
        sockaddr_in bound{};
        socklen_t size = sizeof bound;
        getsockname(network.own.get(), reinterpret_cast<sockaddr*>(&bound), &size);
        options.udpPort = ntohs(bound.sin_port);
        m_loop.watch(network.own.get(), [this, &network] { receive(network, network.own.get()); });

        if (const auto everybody = broadcastAddress(address)) {
            network.everybody = socketAddress(*everybody, options.udpPort);
            network.broadcast = openSocket(network.everybody);
            m_loop.watch(network.broadcast.get(),
                         [this, &network] { receive(network, network.broadcast.get()); });
        }
    }
}

void Discovery::start(std::uint16_t tcpPort)
{
    m_record = buildRecord(m_options, tcpPort);
    announce();
}

void Discovery::announce()
{
    m_lastAnnounce = now();
    for (const Network& network : m_networks) {
        if (network.broadcast) {
            send(network, network.everybody);
        }
    }
}

void Discovery::tick(Milliseconds time)
{
    if (m_options.announceMs != 0 && time - m_lastAnnounce >= m_options.announceMs) {
        announce();
    }
}

void Discovery::receive(Network& network, int fd)
{
    std::array<std::uint8_t, 1464> buffer;
    sockaddr_in from{};
    socklen_t size = sizeof from;
    const ssize_t count =
        recvfrom(fd, buffer.data(), buffer.size(), 0, reinterpret_cast<sockaddr*>(&from), &size);
    if (count < 0 || network.silent) {
        return;
    }
    const DatagramAnswer answer = answerTo({buffer.data(), static_cast<std::size_t>(count)}, m_options);
    if (answer.sendRecord) {
        ++m_answered;
        send(network, from);
    }
    if (answer.announce) {
        announce();
    }
}

void Discovery::send(const Network& network, const sockaddr_in& to)
{
    if (!network.silent) {
        // A lost datagram is no matter: the hosts ask again.
        (void)sendto(network.own.get(), m_record.data(), m_options.recordSize, 0,
                     reinterpret_cast<const sockaddr*>(&to), sizeof to);
    }
}

} // namespace board
