// The board's side of discovery: small datagrams that ask who is there, and the 560-byte record that answers.
//
// A board listens on two sockets a network. One is bound to its own address, the other to the network's
// broadcast address: a socket bound to every address would steal the datagrams that are meant for the host
// libraries on the same machine and port.
#pragma once

#include "EventLoop.h"
#include "Options.h"
#include "Wire.h"

#include <array>

#include <netinet/in.h>

namespace board {

constexpr std::size_t RECORD_SIZE = 560;

std::array<std::uint8_t, RECORD_SIZE> buildRecord(const Options& options, std::uint16_t tcpPort);

struct DatagramAnswer {
    bool sendRecord = false;
    // The asker wants the board to make itself known to everybody, too.
    bool announce = false;
};
DatagramAnswer answerTo(Bytes datagram, const Options& options);

class Discovery {
  public:
    // Binds the sockets; a UDP port of 0 in the options becomes the one that was free.
    Discovery(EventLoop& loop, Options& options);
    void start(std::uint16_t tcpPort);

    // Sends the record to everybody on each network.
    void announce();
    void tick(Milliseconds time);
    // A silent network neither hears nor speaks.
    void silence(std::size_t network, bool silent) { m_networks.at(network).silent = silent; }

    std::uint64_t answered() const { return m_answered; }

  private:
    struct Network {
        Descriptor own;
        Descriptor broadcast;
        sockaddr_in everybody{};
        bool silent = false;
    };
    void receive(Network& network, int fd);
    void send(const Network& network, const sockaddr_in& to);

    EventLoop& m_loop;
    const Options& m_options;
    std::array<Network, 2> m_networks;
    std::array<std::uint8_t, RECORD_SIZE> m_record{};
    Milliseconds m_lastAnnounce = 0;
    std::uint64_t m_answered = 0;
};

} // namespace board
