#include "Link.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace board {
namespace {

// Enough to fill a socket in one call. More would only make polls wait behind messages.
constexpr std::size_t FRAMED_BYTES = 256U << 10;
constexpr std::size_t READ_BYTES = 64U << 10;
// How often one connection is read before the others get their turn.
constexpr int READS = 16;

} // namespace

void Counters::fault(const std::string& text)
{
    ++faults;
    std::fprintf(stderr, "simboard: %s\n", text.c_str());
}

Link::Link(EventLoop& loop, Receiver& receiver, Counters& counters, Descriptor socket, std::size_t network)
    : m_loop(loop), m_receiver(receiver), m_counters(counters), m_socket(std::move(socket)),
      m_network(network), m_lastHeard(now()), m_lastPoll(m_lastHeard)
{
    const int on = 1;
    setsockopt(m_socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    m_loop.watch(m_socket.get(), [this] { read(); });
    // The host reads exactly these 4 bytes before the first header. They are the board's process id.
    store32(m_out.room(4), static_cast<std::uint32_t>(getpid()));
    m_out.add(4);
    flush();
}

Link::~Link()
{
    close();
}

void Link::close()
{
    if (m_socket) {
        m_loop.forget(m_socket.get());
        m_socket = Descriptor();
    }
}

void Link::silence(bool silent)
{
    if (silent == m_silent || !m_socket) {
        return;
    }
    m_silent = silent;
    if (silent) {
        m_loop.forget(m_socket.get());
    } else {
        m_lastHeard = now();
        m_waitsForRoom = false;
        m_loop.watch(m_socket.get(), [this] { read(); });
        flush();
    }
}

bool Link::isBacklogged() const
{
    return m_out.size() >= FRAMED_BYTES || m_silent || !m_socket;
}

void Link::sendFrom(TxRing& ring, const Stamp& stamp)
{
    position = std::max(position, ring.begin());
    while (position != ring.end() && !isBacklogged()) {
        std::size_t count = 0;
        std::size_t bytes = 0;
        while (count < BATCH_MAX_MESSAGES && position + count != ring.end() && bytes < FRAMED_BYTES) {
            bytes += ring.at(position + count).size;
            ++count;
        }
        std::uint8_t* out = m_out.room(BATCH_HEADER_SIZE + bytes);
        // The slots behind the count mean nothing, so they hold what a careless reader would trip over.
        std::memset(out, 0xEE, BATCH_HEADER_SIZE);
        store32(out, static_cast<std::uint32_t>(count));
        std::uint8_t* image = out + BATCH_HEADER_SIZE;
        for (std::size_t i = 0; i < count; ++i) {
            TxRing::Entry& entry = ring.at(position + i);
            store32(out + 4 + 4 * i, entry.size);
            std::memcpy(image, entry.image, entry.size);
            store32(image + head::SEQUENCE, entry.number);
            store16(image + head::CONNECTION_COUNT, stamp.connectionCount);
            store32(image + head::ACKNOWLEDGED, stamp.acknowledged);
            image += entry.size;
            ++(entry.sent ? m_counters.retransmitted : m_counters.sent);
            entry.sent = true;
        }
        position += count;
        m_out.add(BATCH_HEADER_SIZE + bytes);
        flush();
    }
}

void Link::sendAlone(Bytes image)
{
    std::uint8_t* out = m_out.room(BATCH_HEADER_SIZE + image.size());
    std::memset(out, 0xEE, BATCH_HEADER_SIZE);
    store32(out, 1);
    store32(out + 4, static_cast<std::uint32_t>(image.size()));
    std::memcpy(out + BATCH_HEADER_SIZE, image.data(), image.size());
    m_out.add(BATCH_HEADER_SIZE + image.size());
    flush();
}

void Link::sendRaw(Bytes bytes)
{
    std::memcpy(m_out.room(bytes.size()), bytes.data(), bytes.size());
    m_out.add(bytes.size());
    flush();
}

void Link::flush()
{
    if (m_silent || !m_socket) {
        return;
    }
    while (!m_out.empty()) {
        const ssize_t count = send(m_socket.get(), m_out.data(), m_out.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count < 0) {
            if (errno == EINTR) {
                continue;
            }
            if (errno != EAGAIN) {
                close();
                return;
            }
            break;
        }
        m_out.consume(static_cast<std::size_t>(count));
    }
    if (m_out.empty() == m_waitsForRoom) {
        m_waitsForRoom = !m_waitsForRoom;
        m_loop.wantWrite(m_socket.get(), m_waitsForRoom);
    }
}

void Link::poll(Milliseconds time)
{
    if (m_timing.pollMs != 0 && time - m_lastPoll >= m_timing.pollMs && !isBacklogged()) {
        m_lastPoll = time;
        std::memset(m_out.room(BATCH_HEADER_SIZE), 0, BATCH_HEADER_SIZE);
        m_out.add(BATCH_HEADER_SIZE);
        flush();
    }
}

void Link::read()
{
    flush();
    for (int i = 0; i < READS && m_socket; ++i) {
        const ssize_t count = recv(m_socket.get(), m_in.room(READ_BYTES), READ_BYTES, MSG_DONTWAIT);
        if (count < 0 && (errno == EAGAIN || errno == EINTR)) {
            return;
        }
        if (count <= 0) {
            close();
            return;
        }
        m_lastHeard = now();
        m_in.add(static_cast<std::size_t>(count));
        while (m_socket && parse()) {
        }
    }
}

// Takes one unit off the stream; false while it is not complete.
bool Link::parse()
{
    if (m_in.size() < 12) {
        return false;
    }
    if (load32(m_in.data()) == 0) {
        return takePollBlock();
    }
    const std::uint32_t length = load32(m_in.data() + head::LENGTH);
    if (length < head::SIZE || length > HOST_MAX_IMAGE) {
        m_counters.fault("message image of " + std::to_string(length) + " bytes, closing gw" +
                         std::to_string(m_network));
        close();
        return false;
    }
    if (m_in.size() < length) {
        return false;
    }
    m_receiver.onImage(*this, {m_in.data(), length});
    m_in.consume(length);
    return true;
}

bool Link::takePollBlock()
{
    if (m_in.size() < POLL_BLOCK_SIZE) {
        return false;
    }
    const std::uint8_t* block = m_in.data();
    const bool zeros = std::all_of(block, block + 56, [](std::uint8_t byte) { return byte == 0; });
    if (!zeros || load32(block + 56) != 32 || load32(block + 60) != 0x020D0006 || load32(block + 64) != 0) {
        m_counters.fault("malformed poll block, closing gw" + std::to_string(m_network));
        close();
        return false;
    }
    m_timing = {load32(block + 76), load32(block + 80), load32(block + 84), load32(block + 88)};
    ++m_counters.pollBlocks;
    m_receiver.onPollBlock(*this, load64(block + 68));
    m_in.consume(POLL_BLOCK_SIZE);
    // A poll and the answer to the board's own poll look the same, so every block is answered. The host
    // doesn't answer answers.
    std::memset(m_out.room(BATCH_HEADER_SIZE), 0xFF, BATCH_HEADER_SIZE);
    m_out.add(BATCH_HEADER_SIZE);
    flush();
    return true;
}

} // namespace board
