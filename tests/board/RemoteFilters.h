// The filters that a host registered at the board, which asks them before it sends a notification.
#pragma once

#include "Wire.h"

#include <map>
#include <vector>

namespace board {

class RemoteFilters {
  public:
    static constexpr std::uint32_t MAX_CRITERIA = 128;
    static constexpr std::size_t CRITERION_SIZE = 48;

    void clear() { m_filters.clear(); }
    // Replaces a filter of the same number. `criteria` holds whole 48-byte records.
    void create(std::uint32_t number, Bytes criteria);
    void destroy(std::uint32_t number) { m_filters.erase(number); }
    std::size_t size() const { return m_filters.size(); }

    // In each filter the first criterion that is satisfied decides; one filter that accepts is enough.
    bool wants(const MessageHead& message) const;

  private:
    struct Criterion {
        std::uint32_t mask;
        std::uint32_t typeMask;
        std::uint32_t msgId;
        std::uint32_t group;
        std::uint64_t userContext1;
        std::uint64_t userContext2;
        bool satisfied(const MessageHead& message) const;
    };
    std::map<std::uint32_t, std::vector<Criterion>> m_filters;
};

} // namespace board
