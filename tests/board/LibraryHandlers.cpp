// The host library's own messages to a board. Each answer is the request sent back with the format version at
// payload byte 8 and the result at byte 12.
#include "Board.h"

#include <vector>

namespace board {
namespace {

constexpr std::uint32_t FILTER_CLEAR = 0x020D0100;
constexpr std::uint32_t FILTER_CREATE = 0x020D0101;
constexpr std::uint32_t FILTER_DESTROY = 0x020D0102;
constexpr std::uint32_t FLOW_CONTROL_LEVEL = 0x020D0104;
constexpr std::uint32_t HOST_LIST = 0x020D0105;
constexpr std::uint32_t MESSAGE_DELAY = 0x020D0106;

constexpr std::uint32_t VERSION = 5;

void answerWith(Board& board, const Request& request, std::uint32_t result)
{
    std::vector<std::uint8_t> payload(request.payload().begin(), request.payload().end());
    store32(payload.data() + 8, VERSION);
    store32(payload.data() + 12, result);
    board.answer(request, payload);
}

void clearFilters(Board& board, const Request& request)
{
    const std::uint8_t* p = request.payload().data();
    request.host.introduction = {loadText(p + 16, 128),
                                 loadText(p + 144, 128),
                                 {loadText(p + 272, 64), loadText(p + 336, 64)},
                                 loadText(p + 400, 128)};
    request.host.filters.clear();
    answerWith(board, request, RESULT_OK);
}

void createFilter(Board& board, const Request& request)
{
    const Bytes payload = request.payload();
    const std::uint32_t count = load32(payload.data() + 20);
    if (count == 0 || count > RemoteFilters::MAX_CRITERIA ||
        payload.size() != 24 + RemoteFilters::CRITERION_SIZE * count) {
        board.counters.fault("remote filter with " + std::to_string(count) + " criteria in " +
                             std::to_string(payload.size()) + " bytes of payload");
        answerWith(board, request, RESULT_INVALID_PARAM);
        return;
    }
    request.host.filters.create(load32(payload.data() + 16), payload.subspan(24));
    answerWith(board, request, RESULT_OK);
}

void destroyFilter(Board& board, const Request& request)
{
    request.host.filters.destroy(load32(request.payload().data() + 12));
    answerWith(board, request, RESULT_OK);
}

void setFlowControlLevel(Board& board, const Request& request)
{
    request.host.flowControlLevel = load32(request.payload().data() + 12);
    answerWith(board, request, RESULT_OK);
}

void setMessageDelay(Board& board, const Request& request)
{
    request.host.delayMs = load32(request.payload().data() + 16);
    answerWith(board, request, RESULT_OK);
}

} // namespace

void addLibraryHandlers(Board& board)
{
    struct Entry {
        std::uint32_t msgId;
        // Of the payload; a filter is as long as its criteria.
        std::size_t size;
        void (*handle)(Board&, const Request&);
    };
    for (const Entry& entry :
         {Entry{FILTER_CLEAR, 528, clearFilters}, Entry{FILTER_CREATE, 0, createFilter},
          Entry{FILTER_DESTROY, 16, destroyFilter}, Entry{FLOW_CONTROL_LEVEL, 16, setFlowControlLevel},
          Entry{MESSAGE_DELAY, 24, setMessageDelay}}) {
        board.onRequest(entry.msgId, [entry](Board& target, const Request& request) {
            const Bytes payload = request.payload();
            const bool sound = entry.size == 0 ? payload.size() >= 24 : payload.size() == entry.size;
            if (!sound || load32(payload.data() + 8) != VERSION) {
                target.counters.fault("malformed library message " + toText(entry.msgId) +
                                      " with a payload of " + std::to_string(payload.size()));
                return;
            }
            entry.handle(target, request);
        });
    }
}

void sendHostList(Board& board, bool shared)
{
    constexpr std::size_t ENTRY = 512;
    const auto count = static_cast<std::uint32_t>(board.hosts().size());
    std::vector<std::uint8_t> payload(24 + ENTRY * count);
    store32(payload.data() + 8, 1);
    store32(payload.data() + 12, count);
    store32(payload.data() + 16, count);
    payload[20] = shared ? 1 : 0;
    std::uint8_t* entry = payload.data() + 24;
    for (const auto& host : board.hosts()) {
        const HostSession::Introduction& who = host->introduction;
        storeText(entry, 128, who.host);
        storeText(entry + 128, 128, who.application);
        storeText(entry + 256, 64, who.addresses[0]);
        storeText(entry + 320, 64, who.addresses[1]);
        storeText(entry + 384, 128, who.version);
        entry += ENTRY;
    }
    // The library takes the list itself, whatever filters it has.
    for (const auto& host : board.hosts()) {
        host->send({.msgId = HOST_LIST}, payload);
    }
}

} // namespace board
