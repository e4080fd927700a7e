// Runs a simulated board beside a test and speaks with it. Any test program may include this header; it
// needs nothing to link, only that `simboard` lies in the folder of the test program.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>
#include <vector>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

namespace board {

class BoardProcess {
  public:
    // By default the board takes a free discovery port.
    explicit BoardProcess(const std::vector<std::string>& options = {})
    {
        int toBoard[2];
        int fromBoard[2];
        if (pipe2(toBoard, O_CLOEXEC) != 0 || pipe2(fromBoard, O_CLOEXEC) != 0) {
            throw std::runtime_error("no pipe for simboard");
        }
        const std::string program =
            (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "simboard").string();
        std::vector<std::string> words{program, "--udp-port", "0"};
        words.insert(words.end(), options.begin(), options.end());
        std::vector<char*> arguments;
        for (std::string& word : words) {
            arguments.push_back(word.data());
        }
        arguments.push_back(nullptr);

        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, toBoard[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, fromBoard[1], STDOUT_FILENO);
        const int error = posix_spawn(&m_pid, program.c_str(), &actions, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        ::close(toBoard[0]);
        ::close(fromBoard[1]);
        m_to.reset(fdopen(toBoard[1], "w"));
        m_from.reset(fdopen(fromBoard[0], "r"));
        if (error != 0) {
            throw std::runtime_error("can't start " + program);
        }
        const std::string ready = readLine();
        unsigned udp = 0;
        unsigned tcp = 0;
        if (std::sscanf(ready.c_str(), "ready udp=%u tcp=%u", &udp, &tcp) != 2) {
            m_to.reset();
            waitpid(m_pid, nullptr, 0);
            throw std::runtime_error("simboard didn't start: " + ready);
        }
        m_udpPort = static_cast<std::uint16_t>(udp);
        m_tcpPort = static_cast<std::uint16_t>(tcp);
    }
    BoardProcess(const BoardProcess&) = delete;
    BoardProcess& operator=(const BoardProcess&) = delete;

    // The board ends with its input.
    ~BoardProcess()
    {
        m_to.reset();
        waitpid(m_pid, nullptr, 0);
    }

    std::uint16_t udpPort() const { return m_udpPort; }
    std::uint16_t tcpPort() const { return m_tcpPort; }
    pid_t pid() const { return m_pid; }

    // Runs one command (`simboard --help` lists them) and returns its line of answer.
    std::string command(const std::string& line)
    {
        std::fprintf(m_to.get(), "%s\n", line.c_str());
        std::fflush(m_to.get());
        return readLine();
    }

    // Waits for a counter, as in "hosts=1"; an empty text when it came true, else what the board said.
    std::string waitFor(const std::string& condition, int milliseconds = 20000)
    {
        const std::string answer = command("wait " + condition + " " + std::to_string(milliseconds));
        return answer.rfind("ok", 0) == 0 ? "" : answer;
    }

    // One counter of `stats`.
    unsigned long long counter(const std::string& name)
    {
        const std::string stats = command("stats") + " ";
        const std::size_t found = stats.find(" " + name + "=");
        if (found == std::string::npos) {
            throw std::runtime_error("simboard has no counter " + name);
        }
        return std::strtoull(stats.c_str() + found + name.size() + 2, nullptr, 10);
    }

  private:
    struct Close {
        void operator()(FILE* file) const { std::fclose(file); }
    };

    std::string readLine()
    {
        std::string line;
        for (int c = std::fgetc(m_from.get()); c != EOF && c != '\n'; c = std::fgetc(m_from.get())) {
            line += static_cast<char>(c);
        }
        return line;
    }

    pid_t m_pid = -1;
    std::unique_ptr<FILE, Close> m_to;
    std::unique_ptr<FILE, Close> m_from;
    std::uint16_t m_udpPort = 0;
    std::uint16_t m_tcpPort = 0;
};

} // namespace board
