#include "Board.h"

#include <algorithm>
#include <cerrno>
#include <system_error>

#include <arpa/inet.h>
#include <sys/socket.h>

namespace board {
namespace {

constexpr std::uint32_t LIBRARY_GROUP = 0x020D;

Descriptor listenOn(std::uint16_t& port)
{
    Descriptor result(socket(AF_INET, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
    const int on = 1;
    setsockopt(result.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
    // Every address, for a host that finds the board on its own machine connects to 127.0.0.1.
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(port);
    socklen_t size = sizeof address;
    if (bind(result.get(), reinterpret_cast<sockaddr*>(&address), size) != 0 ||
        listen(result.get(), 16) != 0 ||
        getsockname(result.get(), reinterpret_cast<sockaddr*>(&address), &size) != 0) {
        throw std::system_error(errno, std::generic_category(), "TCP port " + std::to_string(port));
    }
    port = ntohs(address.sin_port);
    return result;
}

MessageHead answerHead(const Request& request)
{
    const std::uint8_t* p = request.image.data();
    return {.msgId = request.msgId(),
            .type = TYPE_ANSWER,
            .serial = load32(p + head::SERIAL),
            .userContext1 = load64(p + head::USER_CONTEXT_1),
            .userContext2 = load64(p + head::USER_CONTEXT_2)};
}

} // namespace

Board::Board(EventLoop& loop, Options& options)
    : m_loop(loop), m_options(options), m_discovery(loop, options), m_tcpPort(options.tcpPort)
{
    m_listener = listenOn(m_tcpPort);
    m_loop.watch(m_listener.get(), [this] { acceptLink(); });
    addLibraryHandlers(*this);
    m_discovery.start(m_tcpPort);
}

Board::~Board()
{
    m_loop.forget(m_listener.get());
}

void Board::acceptLink()
{
    Descriptor socket(accept4(m_listener.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
    if (!socket) {
        return;
    }
    sockaddr_in own{};
    socklen_t size = sizeof own;
    getsockname(socket.get(), reinterpret_cast<sockaddr*>(&own), &size);
    const std::size_t network = m_options.addresses[1] == inet_ntoa(own.sin_addr) ? 1 : 0;
    if (m_silent[network]) {
        m_swallowed.push_back(std::move(socket));
        return;
    }
    Receiver& receiver = *this;
    m_links.push_back(std::make_unique<Link>(m_loop, receiver, counters, std::move(socket), network));
}

// The host's first words on a connection tell whose it is.
void Board::join(Link& link, std::uint64_t hostId)
{
    auto found = std::find_if(m_hosts.begin(), m_hosts.end(),
                              [hostId](const auto& host) { return host->id() == hostId; });
    if (found == m_hosts.end()) {
        m_connectionCount =
            static_cast<std::uint16_t>(m_connectionCount == 0xFFFF ? 1 : m_connectionCount + 1);
        m_hosts.push_back(std::make_unique<HostSession>(hostId, m_options.build, m_options.firstNumber,
                                                        m_connectionCount, rules, counters));
        found = m_hosts.end() - 1;
    }
    (*found)->attach(link);
}

void Board::onPollBlock(Link& link, std::uint64_t hostId)
{
    if (link.session == nullptr) {
        join(link, hostId);
    } else if (link.session->id() != hostId) {
        counters.fault("the host id changed during a connection");
    }
}

void Board::onImage(Link& link, Bytes image)
{
    if (link.session == nullptr) {
        join(link, load64(image.data() + head::HOST_ID));
    }
    HostSession& host = *link.session;
    if (!host.accept(image)) {
        return;
    }
    inbox.add(link.network(), image);
    if (load32(image.data() + head::MSG_TYPE) != TYPE_REQUEST) {
        return;
    }
    const Request request{host, image};
    const auto handler = m_handlers.find(request.msgId());
    if (handler != m_handlers.end()) {
        handler->second(*this, request);
    } else {
        answer(request, request.payload());
    }
}

void Board::answer(const Request& request, Bytes payload)
{
    const MessageHead message = answerHead(request);
    const bool withheld = m_withheldIds.contains(message.msgId) ||
                          (m_withheldIds.contains(0) && message.msgId >> 16 != LIBRARY_GROUP);
    if (withheld) {
        m_withheld.push_back({request.host.id(), message, {payload.begin(), payload.end()}});
    } else {
        request.host.send(message, payload);
    }
}

void Board::withhold(std::uint32_t msgId)
{
    m_withheldIds.insert(msgId);
}

void Board::releaseAnswers(bool send)
{
    m_withheldIds.clear();
    for (const Answer& answer : std::exchange(m_withheld, {})) {
        for (const auto& host : m_hosts) {
            if (send && host->id() == answer.host) {
                host->send(answer.message, answer.payload);
            }
        }
    }
}

std::size_t Board::notify(const MessageHead& message, Bytes payload)
{
    std::size_t count = 0;
    for (const auto& host : m_hosts) {
        if (host->wants(message)) {
            host->send(message, payload);
            ++count;
        }
    }
    counters.unwanted += count == 0 ? 1 : 0;
    return count;
}

bool Board::hasRoom(std::size_t payloadSize) const
{
    return std::all_of(m_hosts.begin(), m_hosts.end(),
                       [payloadSize](const auto& host) { return host->hasRoom(payloadSize); });
}

bool Board::turn(Milliseconds time)
{
    bool more = false;
    for (std::size_t i = 0; i < m_sources.size();) {
        const Source::Result result = m_sources[i]->run(*this, time);
        more = more || result == Source::Result::MORE;
        if (result == Source::Result::ENDED) {
            m_sources.erase(m_sources.begin() + static_cast<std::ptrdiff_t>(i));
        } else {
            ++i;
        }
    }
    for (const auto& link : m_links) {
        link->poll(time);
        checkSilence(*link, time);
    }
    sweep();
    for (const auto& host : m_hosts) {
        host->pump(time);
    }
    m_discovery.tick(time);
    return more;
}

// A host that has a second connection is given up earlier on the first.
void Board::checkSilence(Link& link, Milliseconds time)
{
    const Link::Timing& timing = link.timing();
    const bool hasOther = link.session != nullptr && link.session->link(1 - link.network()) != nullptr;
    const Milliseconds limit = hasOther ? timing.networkDownMs : timing.adapterDownMs;
    if (timing.pollMs == 0 || link.silentFor(time) <= limit) {
        return;
    }
    if (!link.isSilent()) {
        ++counters.timeouts;
        link.close();
    } else if (link.session != nullptr) {
        // The end of the connection can't reach the host either.
        ++counters.timeouts;
        link.session->detach(link);
    }
}

// Connections and hosts are only removed here, where nothing is in the middle of using them.
void Board::sweep()
{
    std::erase_if(m_links, [](const auto& link) {
        if (!link->isOpen() && link->session != nullptr) {
            link->session->detach(*link);
        }
        return !link->isOpen();
    });
    std::erase_if(m_hosts, [](const auto& host) { return !host->hasLinks(); });
}

void Board::drop(std::size_t network)
{
    for (const auto& link : m_links) {
        if (link->network() == network) {
            link->close();
        }
    }
}

void Board::silence(std::size_t network, bool silent)
{
    m_silent.at(network) = silent;
    m_discovery.silence(network, silent);
    for (const auto& link : m_links) {
        if (link->network() != network) {
            continue;
        }
        if (!silent && link->session == nullptr) {
            link->close(); // given up meanwhile
        }
        link->silence(silent);
    }
    if (!silent) {
        m_swallowed.clear();
    }
}

void Board::restart()
{
    drop(0);
    drop(1);
    sweep();
    m_sources.clear();
    m_withheld.clear();
    inbox.clear();
    m_forget();
    m_discovery.announce();
}

} // namespace board
