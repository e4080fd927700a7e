#include "RemoteFilters.h"

namespace board {
namespace {

constexpr std::uint32_t TYPE = 0x2;
constexpr std::uint32_t MSG_ID = 0x4;
constexpr std::uint32_t GROUP = 0x8;
constexpr std::uint32_t USER_CONTEXT_1 = 0x20;
constexpr std::uint32_t USER_CONTEXT_2 = 0x40;
// A test's bit, moved up so far, asks for the opposite.
constexpr int MUST_DIFFER = 8;
constexpr std::uint32_t NEGATIVE = 0x40000000;

} // namespace

void RemoteFilters::create(std::uint32_t number, Bytes criteria)
{
    std::vector<Criterion>& filter = m_filters[number];
    filter.clear();
    for (; criteria.size() >= CRITERION_SIZE; criteria = criteria.subspan(CRITERION_SIZE)) {
        const std::uint8_t* p = criteria.data();
        filter.push_back(
            {load32(p + 4), load32(p + 12), load32(p + 16), load32(p + 20), load64(p + 32), load64(p + 40)});
    }
}

// The peer's handle and the serial number play no part: the board doesn't know the handle that the host gave
// it, and the host sends no criterion that another peer's handle would decide.
bool RemoteFilters::Criterion::satisfied(const MessageHead& message) const
{
    const auto passes = [this](std::uint32_t test, bool equal) {
        return !((mask & test) != 0 && !equal) && !((mask & test << MUST_DIFFER) != 0 && equal);
    };
    return passes(TYPE, (message.type & typeMask) != 0) && passes(MSG_ID, message.msgId == msgId) &&
           passes(GROUP, message.msgId >> 16 == group) &&
           passes(USER_CONTEXT_1, message.userContext1 == userContext1) &&
           passes(USER_CONTEXT_2, message.userContext2 == userContext2);
}

bool RemoteFilters::wants(const MessageHead& message) const
{
    for (const auto& [number, criteria] : m_filters) {
        for (const Criterion& criterion : criteria) {
            if (criterion.satisfied(message)) {
                if ((criterion.mask & NEGATIVE) == 0) {
                    return true;
                }
                break;
            }
        }
    }
    return false;
}

} // namespace board
