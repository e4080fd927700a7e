// The board itself: its hosts, what it answers them, and what it tells them of its own accord.
//
// Requests go to the handler of their message id; one without a handler comes back as it is, as an answer.
// Groups of handlers live in files of their own and enter themselves with `onRequest` (see
// LibraryHandlers.cpp). Whatever produces notifications is a Source.
#pragma once

#include "Discovery.h"
#include "HostSession.h"
#include "Inbox.h"

#include <functional>
#include <memory>
#include <set>
#include <unordered_map>

namespace board {

class Board;

struct Request {
    HostSession& host;
    Bytes image;

    std::uint32_t msgId() const { return load32(image.data()); }
    Bytes payload() const { return image.subspan(head::SIZE, load32(image.data() + head::PAYLOAD_LENGTH)); }
};

// Something that goes on telling the hosts news.
class Source {
  public:
    enum class Result {
        MORE,    // there would be more to say at once
        WAITING, // for time to pass, or for room
        ENDED,
    };
    virtual ~Source() = default;
    // Sends some of what is due, as long as the board has room for it.
    virtual Result run(Board& board, Milliseconds time) = 0;
};

class Board : private Link::Receiver {
  public:
    using Handler = std::function<void(Board&, const Request&)>;

    Board(EventLoop& loop, Options& options);
    ~Board();

    void onRequest(std::uint32_t msgId, Handler handler) { m_handlers[msgId] = std::move(handler); }
    // Answers carry the request's id, serial number and user contexts.
    void answer(const Request& request, Bytes payload);

    // Tells every host that has a filter for it, and returns how many there are.
    std::size_t notify(const MessageHead& message, Bytes payload);
    // Whether a notification of this size could leave at once to every host. Sources wait for it, so that the
    // slowest host sets their pace and nothing is lost.
    bool hasRoom(std::size_t payloadSize) const;
    void addSource(std::unique_ptr<Source> source) { m_sources.push_back(std::move(source)); }

    // One round of work; true when the next should follow at once.
    bool turn(Milliseconds time);

    // Holds back the answers to one message id, or (0) to all but the library's own messages.
    void withhold(std::uint32_t msgId);
    void releaseAnswers(bool send);

    void drop(std::size_t network);
    void silence(std::size_t network, bool silent);
    // Everything the board knew is gone, as after a power failure.
    void restart();
    // For what others keep in the board's name.
    void onRestart(std::function<void()> forget) { m_forget = std::move(forget); }

    Discovery& discovery() { return m_discovery; }
    const Options& options() const { return m_options; }
    std::uint16_t tcpPort() const { return m_tcpPort; }
    const std::vector<std::unique_ptr<HostSession>>& hosts() const { return m_hosts; }
    const std::vector<std::unique_ptr<Link>>& links() const { return m_links; }
    std::size_t sources() const { return m_sources.size(); }
    std::size_t withheld() const { return m_withheld.size(); }

    SendRules rules;
    Counters counters;
    Inbox inbox;

  private:
    struct Answer {
        std::uint64_t host;
        MessageHead message;
        std::vector<std::uint8_t> payload;
    };

    void onPollBlock(Link& link, std::uint64_t hostId) override;
    void onImage(Link& link, Bytes image) override;
    void acceptLink();
    void join(Link& link, std::uint64_t hostId);
    void checkSilence(Link& link, Milliseconds time);
    void sweep();

    EventLoop& m_loop;
    Options& m_options;
    Discovery m_discovery;
    Descriptor m_listener;
    std::uint16_t m_tcpPort = 0;
    std::array<bool, 2> m_silent{};
    // Connections that came in on a silent network: never answered, never refused.
    std::vector<Descriptor> m_swallowed;

    std::vector<std::unique_ptr<Link>> m_links;
    std::vector<std::unique_ptr<HostSession>> m_hosts;
    std::uint16_t m_connectionCount = 0;

    std::unordered_map<std::uint32_t, Handler> m_handlers;
    std::vector<std::unique_ptr<Source>> m_sources;
    std::function<void()> m_forget = [] {};
    std::set<std::uint32_t> m_withheldIds;
    std::vector<Answer> m_withheld;
};

// The messages of the host library itself: remote filters, flow-control level, message delay.
void addLibraryHandlers(Board& board);
// Tells the hosts who else is connected. `shared` asks them to leave each other room.
void sendHostList(Board& board, bool shared);

} // namespace board
