// One TCP connection from a host, on one network.
//
// The two directions are framed differently. To the host go batches: a 64-byte header with a count and 15
// sizes, then up to 15 message images; a header of zeros is a poll, one of 0xFF the answer to one. From the
// host come bare message images, which carry their own length, and 92-byte poll blocks, which begin with 0.
#pragma once

#include "ByteQueue.h"
#include "Counters.h"
#include "EventLoop.h"
#include "TxRing.h"

namespace board {

class HostSession;

class Link {
  public:
    // Who takes what arrives.
    class Receiver {
      public:
        virtual void onPollBlock(Link& link, std::uint64_t hostId) = 0;
        virtual void onImage(Link& link, Bytes image) = 0;

      protected:
        ~Receiver() = default;
    };

    // What the host asks for in its poll block.
    struct Timing {
        std::uint32_t networkDownMs = 4500;
        std::uint32_t adapterDownMs = 10000;
        std::uint32_t pollMs = 2000;
        std::uint32_t preferredNetwork = 0;
    };

    // The connection's words of a message header, written as the message leaves.
    struct Stamp {
        std::uint32_t acknowledged;
        std::uint16_t connectionCount;
    };

    Link(EventLoop& loop, Receiver& receiver, Counters& counters, Descriptor socket, std::size_t network);
    ~Link();

    std::size_t network() const { return m_network; }
    bool isOpen() const { return static_cast<bool>(m_socket); }
    bool isSilent() const { return m_silent; }
    const Timing& timing() const { return m_timing; }
    void close();
    // Neither reads nor writes any more, though the connection stands: a network that swallows everything.
    void silence(bool silent);

    // Frames messages of the ring from this connection's position on, as far as the socket keeps up.
    void sendFrom(TxRing& ring, const Stamp& stamp);
    // Puts one message on its own behind what is already framed; the image is copied.
    void sendAlone(Bytes image);
    void sendRaw(Bytes bytes);
    void flush();
    void poll(Milliseconds time);
    Milliseconds silentFor(Milliseconds time) const { return time - m_lastHeard; }

    HostSession* session = nullptr;
    std::uint64_t position = 0;

  private:
    void read();
    bool parse();
    bool takePollBlock();
    bool isBacklogged() const;

    EventLoop& m_loop;
    Receiver& m_receiver;
    Counters& m_counters;
    Descriptor m_socket;
    const std::size_t m_network;
    ByteQueue m_in;
    ByteQueue m_out;
    Timing m_timing;
    Milliseconds m_lastHeard;
    Milliseconds m_lastPoll;
    bool m_silent = false;
    bool m_waitsForRoom = false;
};

} // namespace board
