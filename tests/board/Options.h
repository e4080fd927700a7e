// Who the board is, as the command line says.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace board {

struct Options {
    std::string name = "simboard";
    std::string serial = "SB100001";
    std::string alternateName = "simboard-alternate";
    // The board's address on gw0 and gw1; empty for a board with one network.
    std::array<std::string, 2> addresses{"127.0.0.2", "127.0.0.3"};
    std::uint16_t udpPort = 12358;
    std::uint16_t tcpPort = 0;
    std::uint32_t build = 0x02070A01;
    std::uint32_t type = 1;
    std::uint32_t recordVersion = 3;
    std::uint32_t recordSize = 560;
    std::uint32_t firstNumber = 1;
    std::uint32_t announceMs = 30000;
    bool keepRunning = false;
    std::vector<std::string> commands;
};

// Exits with a message when the command line is wrong, and after --help.
Options parseOptions(int argc, char** argv);

} // namespace board
