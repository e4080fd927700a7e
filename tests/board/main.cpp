// simboard: the simulated board as a program. `simboard --help` says how to drive it.
#include "Traffic.h"

#include <array>
#include <csignal>
#include <cstdio>
#include <exception>

namespace {

int runBoard(int argc, char** argv)
{
    board::Options options = board::parseOptions(argc, argv);
    board::EventLoop loop;
    board::Board device(loop, options);
    board::Control control(device);
    const board::TraceSide traceSide(device, control);
    for (const std::string& command : options.commands) {
        control.execute(command);
    }
    std::printf("ready udp=%u tcp=%u\n", options.udpPort, device.tcpPort());

    bool ended = false;
    const auto read = [&] {
        std::array<char, 65536> buffer;
        const ssize_t count = ::read(STDIN_FILENO, buffer.data(), buffer.size());
        if (count > 0) {
            control.feed({buffer.data(), static_cast<std::size_t>(count)});
        } else {
            ended = true;
            loop.forget(STDIN_FILENO);
        }
    };
    if (!loop.watch(STDIN_FILENO, read)) {
        while (!ended) { // a file is all there already
            read();
        }
    }

    bool more = false;
    while (!control.hasQuit() && !(ended && control.isIdle() && !options.keepRunning)) {
        loop.wait(more ? 0 : 10);
        const board::Milliseconds time = board::now();
        control.turn(time);
        more = device.turn(board::now()); // not before the start of what a command has just started
    }
    return 0;
}

} // namespace

int main(int argc, char** argv)
{
    std::signal(SIGPIPE, SIG_IGN);
    try {
        return runBoard(argc, argv);
    } catch (const std::exception& error) {
        std::fprintf(stderr, "simboard: %s\n", error.what());
        return 1;
    }
}
