#include "HostSession.h"

#include <algorithm>

namespace board {
namespace {

constexpr std::uint32_t ACKNOWLEDGEMENT = 0x020D0012;

// From these builds on a board knows the filters of its hosts, acknowledges, and stamps its connection count.
constexpr std::uint32_t BUILD_FILTERS = 0x004E0001;
constexpr std::uint32_t BUILD_ACKNOWLEDGES = 800;
constexpr std::uint32_t BUILD_CONNECTION_COUNT = 0x00530304;

constexpr std::uint32_t ACKNOWLEDGE_MESSAGES = 16;
constexpr std::uint32_t ACKNOWLEDGE_BYTES = 16384;
constexpr Milliseconds ACKNOWLEDGE_MS = 400;

// The first bytes of every payload belong to the transport; each fragment repeats them.
constexpr std::size_t PAYLOAD_HEAD = 8;

} // namespace

HostSession::HostSession(std::uint64_t id, std::uint32_t build, std::uint32_t firstNumber,
                         std::uint16_t count, const SendRules& rules, Counters& counters)
    : m_id(id), m_count(count), m_hasFilters(build >= BUILD_FILTERS),
      m_acknowledges(build >= BUILD_ACKNOWLEDGES), m_stampsCount(build >= BUILD_CONNECTION_COUNT),
      m_rules(rules), m_counters(counters), m_ring(firstNumber)
{
}

void HostSession::attach(Link& link)
{
    Link*& slot = m_links.at(link.network());
    if (slot != nullptr) {
        slot->close();
        detach(*slot);
    }
    slot = &link;
    link.session = this;
    // An old board has nothing to send again, so a connection that joins begins with the next message.
    link.position = m_acknowledges ? m_ring.begin() : m_ring.end();
    // The host may have lost what was acknowledged on the way.
    m_lastAcknowledged = 0;
}

void HostSession::detach(Link& link)
{
    link.session = nullptr;
    if (m_links.at(link.network()) == &link) {
        m_links.at(link.network()) = nullptr;
    }
    if (m_active == &link) {
        m_active = nullptr;
    }
    m_lastAcknowledged = 0;
}

bool HostSession::accept(Bytes image)
{
    const std::uint8_t* p = image.data();
    const std::uint32_t acknowledged = load32(p + head::ACKNOWLEDGED);
    if (acknowledged != 0 && m_acknowledges && !m_ring.acknowledge(acknowledged)) {
        m_counters.fault("host acknowledges number " + std::to_string(acknowledged) + ", never sent");
    }
    if (load32(p + head::MSG_ID) == ACKNOWLEDGEMENT) {
        ++m_counters.acksReceived;
        return false;
    }
    const std::uint32_t number = load32(p + head::SEQUENCE);
    const std::uint16_t count = load16(p + head::CONNECTION_COUNT);
    if (number != 0) {
        if (count != 0 && count != m_hostCount) {
            // The host numbers afresh, and its first number sets the base.
            m_hostCount = count;
            m_lastReceived = number == 1 ? 0 : number - 1;
        }
        if (number != nextNumber(m_lastReceived)) {
            ++(isAfter(number, m_lastReceived) ? m_counters.gaps : m_counters.duplicates);
            return false;
        }
        m_lastReceived = number;
        m_bytesSinceAcknowledgement += load32(p + head::PAYLOAD_LENGTH);
    }
    ++m_counters.received;

    const std::uint64_t start = load32(p + head::PAYLOAD_START);
    const std::uint64_t length = load32(p + head::PAYLOAD_LENGTH);
    if (start != head::SIZE || start + length > image.size() || load32(p + head::FORMAT) != 1) {
        m_counters.fault("malformed header of message " + toText(load32(p + head::MSG_ID)));
        return false;
    }
    return true;
}

void HostSession::send(const MessageHead& message, Bytes payload)
{
    Progress progress{.message = message};
    if (!m_waiting.empty() || !store(progress, payload)) {
        m_waiting.push_back({progress, {payload.begin(), payload.end()}});
    }
    if (message.type != TYPE_NOTIFICATION) {
        m_delayedUntil = 0;
    } else if (delayMs != 0 && m_delayedUntil == 0) {
        m_delayedUntil = now() + delayMs;
    }
}

bool HostSession::sendImage(Bytes image)
{
    std::uint8_t* target = m_waiting.empty() ? m_ring.append(image.size()) : nullptr;
    if (target != nullptr) {
        std::copy(image.begin(), image.end(), target);
    }
    return target != nullptr;
}

bool HostSession::hasRoom(std::size_t payloadSize) const
{
    return m_waiting.empty() &&
           m_ring.fits(head::SIZE + std::min<std::size_t>(payloadSize, m_rules.fragmentSize));
}

// Puts the rest of a message into the ring. False when the ring filled up before its end.
bool HostSession::store(Progress& progress, Bytes payload)
{
    if (progress.done == 0 && payload.size() <= m_rules.fragmentSize) {
        return storeImage(progress.message, {}, payload);
    }
    const Bytes start = payload.first(PAYLOAD_HEAD);
    const Bytes body = payload.subspan(PAYLOAD_HEAD);
    while (progress.done < body.size()) {
        const std::size_t piece =
            std::min<std::size_t>(body.size() - progress.done, m_rules.fragmentSize - PAYLOAD_HEAD);
        const bool last = progress.done + piece == body.size();
        const int index = 1 + progress.fragments % 0x7FFF;
        MessageHead message = progress.message;
        message.fragment = static_cast<std::uint16_t>(last ? 0x8000 | index : index);
        if (!storeImage(message, start, body.subspan(progress.done, piece))) {
            return false;
        }
        progress.done += piece;
        ++progress.fragments;
    }
    return true;
}

bool HostSession::storeImage(const MessageHead& message, Bytes start, Bytes body)
{
    const std::size_t size = start.size() + body.size();
    std::uint8_t* image = m_ring.append(head::SIZE + size);
    if (image == nullptr) {
        return false;
    }
    storeHead(image, message, static_cast<std::uint32_t>(size));
    std::copy(start.begin(), start.end(), image + head::SIZE);
    std::copy(body.begin(), body.end(), image + head::SIZE + start.size());
    return true;
}

void HostSession::fillRing()
{
    while (!m_waiting.empty() && store(m_waiting.front().progress, m_waiting.front().payload)) {
        m_waiting.pop_front();
    }
}

// The network that the host prefers carries the messages, else the other one.
void HostSession::chooseActive()
{
    Link* any = m_links[0] != nullptr ? m_links[0] : m_links[1];
    Link* preferred = any == nullptr ? nullptr : m_links[any->timing().preferredNetwork == 1 ? 1 : 0];
    Link* chosen = preferred != nullptr ? preferred : any;
    if (chosen != m_active) {
        m_active = chosen;
        // Only a connection that has been idle has anything to make up for.
        if (chosen != nullptr && m_acknowledges && !m_rules.bothNetworks) {
            chosen->position = m_ring.begin();
        }
    }
}

bool HostSession::sendsOn(const Link& link) const
{
    return (&link == m_active || m_rules.bothNetworks || !m_acknowledges) && !m_rules.held[link.network()];
}

Link::Stamp HostSession::stamp() const
{
    const std::uint16_t count = m_rules.connectionCount != 0 ? m_rules.connectionCount : m_count;
    return {m_acknowledges ? m_lastReceived : 0, m_stampsCount ? count : std::uint16_t{0}};
}

void HostSession::pump(Milliseconds time)
{
    chooseActive();
    const bool batchFull = m_active != nullptr && m_ring.end() >= m_active->position + BATCH_MAX_MESSAGES;
    bool more = time >= m_delayedUntil || batchFull;
    while (more) {
        m_delayedUntil = 0;
        fillRing();
        for (Link* link : m_links) {
            if (link != nullptr && sendsOn(*link) && link->position < m_ring.end()) {
                const std::uint64_t before = link->position;
                link->sendFrom(m_ring, stamp());
                if (link->position != before) {
                    m_lastAcknowledged = m_lastReceived;
                    m_bytesSinceAcknowledgement = 0;
                    m_lastAcknowledgement = time;
                }
            }
        }
        const std::uint64_t begin = m_ring.begin();
        if (!m_acknowledges) {
            // An old host library acknowledges nothing: a message is done when every connection has it.
            std::uint64_t done = m_ring.end();
            for (const Link* link : m_links) {
                done = link != nullptr ? std::min(done, link->position) : done;
            }
            m_ring.release(done);
        }
        more = m_ring.begin() != begin && !m_waiting.empty();
    }
    if (m_active != nullptr && m_acknowledges && acknowledgementDue(time)) {
        acknowledge(*m_active);
        m_lastAcknowledged = m_lastReceived;
        m_bytesSinceAcknowledgement = 0;
        m_lastAcknowledgement = time;
    }
}

bool HostSession::acknowledgementDue(Milliseconds time) const
{
    return m_lastReceived - m_lastAcknowledged >= ACKNOWLEDGE_MESSAGES ||
           m_bytesSinceAcknowledgement >= ACKNOWLEDGE_BYTES ||
           (m_lastReceived != m_lastAcknowledged && time - m_lastAcknowledgement >= ACKNOWLEDGE_MS);
}

void HostSession::acknowledge(Link& link)
{
    std::array<std::uint8_t, head::SIZE + PAYLOAD_HEAD> image{};
    storeHead(image.data(), {.msgId = ACKNOWLEDGEMENT, .type = TYPE_REQUEST}, PAYLOAD_HEAD);
    store32(image.data() + head::ACKNOWLEDGED, m_lastReceived);
    link.sendAlone(image);
    ++m_counters.acksSent;
}

} // namespace board
