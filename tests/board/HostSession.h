// What the board keeps for one host application: the messages between them, numbered and acknowledged over
// up to two connections.
//
// A session begins with the host's first connection and ends with its last. Hosts are told apart by the id in
// their poll blocks, which is address and process: two libraries in one process look like one host, and the
// connections of one replace those of the other.
#pragma once

#include "Counters.h"
#include "Link.h"
#include "RemoteFilters.h"
#include "TxRing.h"

#include <array>
#include <deque>
#include <string>
#include <vector>

namespace board {

// What tests change about the way the board sends.
struct SendRules {
    // Longest payload that leaves in one piece; longer ones go as fragments.
    std::uint32_t fragmentSize = BATCH_MAX_IMAGE - head::SIZE;
    bool bothNetworks = false;
    std::array<bool, 2> held{};
    // Connection count that replaces a session's own, or 0.
    std::uint16_t connectionCount = 0;
};

class HostSession {
  public:
    // How a host introduces itself when it clears its filters.
    struct Introduction {
        std::string host;
        std::string application;
        std::array<std::string, 2> addresses;
        std::string version;
    };

    HostSession(std::uint64_t id, std::uint32_t build, std::uint32_t firstNumber, std::uint16_t count,
                const SendRules& rules, Counters& counters);

    std::uint64_t id() const { return m_id; }
    void attach(Link& link);
    void detach(Link& link);
    bool hasLinks() const { return m_links[0] != nullptr || m_links[1] != nullptr; }
    Link* link(std::size_t network) const { return m_links.at(network); }

    // Does the connection's bookkeeping for an image. True when the message is to be handled.
    bool accept(Bytes image);

    bool wants(const MessageHead& message) const { return !m_hasFilters || filters.wants(message); }
    // Never refuses: what the ring can't take yet waits in memory.
    void send(const MessageHead& message, Bytes payload);
    // A whole image, of which only the connection's words are written anew. False when there is no room.
    bool sendImage(Bytes image);
    // Whether a message of this size would go into the ring at once.
    bool hasRoom(std::size_t payloadSize) const;
    // Writes what can be written, and acknowledges.
    void pump(Milliseconds time);

    std::uint64_t unacknowledged() const { return m_ring.end() - m_ring.begin(); }
    std::size_t waiting() const { return m_waiting.size(); }
    std::uint32_t lastReceived() const { return m_lastReceived; }

    RemoteFilters filters;
    Introduction introduction;
    std::uint32_t flowControlLevel = 0;
    // How long notifications may wait for company, so that more of them share a batch.
    std::uint32_t delayMs = 0;

  private:
    // A message on its way into the ring, fragment by fragment.
    struct Progress {
        MessageHead message;
        std::size_t done = 0;
        std::uint16_t fragments = 0;
    };
    struct Waiting {
        Progress progress;
        std::vector<std::uint8_t> payload;
    };
    bool store(Progress& progress, Bytes payload);
    bool storeImage(const MessageHead& message, Bytes start, Bytes body);
    void fillRing();
    bool sendsOn(const Link& link) const;
    void chooseActive();
    bool acknowledgementDue(Milliseconds time) const;
    void acknowledge(Link& link);
    Link::Stamp stamp() const;

    const std::uint64_t m_id;
    const std::uint16_t m_count;
    const bool m_hasFilters;
    const bool m_acknowledges;
    const bool m_stampsCount;
    const SendRules& m_rules;
    Counters& m_counters;
    std::array<Link*, 2> m_links{};
    Link* m_active = nullptr;

    TxRing m_ring;
    std::deque<Waiting> m_waiting;
    Milliseconds m_delayedUntil = 0;

    std::uint16_t m_hostCount = 0;
    std::uint32_t m_lastReceived = 0;
    std::uint32_t m_lastAcknowledged = 0;
    std::uint32_t m_bytesSinceAcknowledgement = 0;
    Milliseconds m_lastAcknowledgement = 0;
};

} // namespace board
