// What the board has seen and done since it started; `stats` prints it.
#pragma once

#include <cstdint>
#include <string>

namespace board {

struct Counters {
    std::uint64_t received = 0;      // messages accepted from hosts, acknowledgements left out
    std::uint64_t duplicates = 0;    // numbered messages that had come before
    std::uint64_t gaps = 0;          // numbered messages ahead of their turn, dropped
    std::uint64_t sent = 0;          // numbered messages written for the first time
    std::uint64_t retransmitted = 0; // and written once more
    std::uint64_t unwanted = 0;      // notifications that no filter of any host selected
    std::uint64_t acksReceived = 0;  // stand-alone acknowledgements
    std::uint64_t acksSent = 0;
    std::uint64_t pollBlocks = 0; // 92-byte blocks from hosts
    std::uint64_t timeouts = 0;   // connections given up because the host fell silent
    std::uint64_t traces = 0;     // switched on at present
    std::uint64_t traced = 0;     // trace notifications that a host was told
    std::uint64_t faults = 0;     // what a host did against the protocol

    // Counts a fault and says it on stderr.
    void fault(const std::string& text);
};

} // namespace board
