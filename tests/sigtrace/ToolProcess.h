// Runs the tool as an operator does, in a folder of its own, and finds the boards of a test on loopback.
#pragma once

#include "../board/BoardProcess.h"

#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <vector>

class WorkFolder {
  public:
    WorkFolder() : mPath(std::filesystem::temp_directory_path() / "toolXXXXXX")
    {
        std::string path = mPath;
        mPath = mkdtemp(path.data());
    }
    ~WorkFolder() { std::filesystem::remove_all(mPath); }
    WorkFolder(const WorkFolder&) = delete;
    WorkFolder& operator=(const WorkFolder&) = delete;

    std::filesystem::path operator/(const std::string& name) const { return mPath / name; }
    const std::filesystem::path& Path() const { return mPath; }

  private:
    std::filesystem::path mPath;
};

inline std::string ReadFile(const std::filesystem::path& path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

class ToolProcess {
  public:
    // Its standard output is a pipe, its standard error the file "stderr" in the folder.
    ToolProcess(const std::filesystem::path& folder, std::uint16_t port,
                const std::vector<std::string>& options,
                const std::string& boards = "(127.0.0.2/127.0.0.3:0)")
    {
        int aPipe[2];
        if (pipe2(aPipe, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe for the tool");
        mnOutput = aPipe[0];
        std::vector<std::string> words{
            (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "zuzerizazu").string()};
        words.insert(words.end(), options.begin(), options.end());
        std::vector<char*> arguments;
        for (std::string& word : words)
            arguments.push_back(word.data());
        arguments.push_back(nullptr);
        std::vector<std::string> variables{"DUZ_GW_PORT=" + std::to_string(port),
                                           "DUZ_GW_REMOTE_ADDR=" + boards, "DUZ_SERVICE_MODE=1"};
        std::vector<char*> environment;
        for (std::string& variable : variables)
            environment.push_back(variable.data());
        for (char** ppsz = environ; *ppsz; ++ppsz)
            if (std::string(*ppsz).rfind("DUZ_", 0) != 0)
                environment.push_back(*ppsz);
        environment.push_back(nullptr);

        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, aPipe[1], STDOUT_FILENO);
        posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, (folder / "stderr").c_str(),
                                         O_WRONLY | O_CREAT | O_APPEND, 0666);
        posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
        const int nError =
            posix_spawn(&mPid, words[0].c_str(), &actions, nullptr, arguments.data(), environment.data());
        posix_spawn_file_actions_destroy(&actions);
        ::close(aPipe[1]);
        if (nError != 0)
            throw std::runtime_error("can't start " + words[0]);
    }
    ToolProcess(const ToolProcess&) = delete;
    ToolProcess& operator=(const ToolProcess&) = delete;
    ~ToolProcess()
    {
        CloseOutput();
        if (mPid > 0) {
            ::kill(mPid, SIGKILL);
            ::waitpid(mPid, nullptr, 0);
        }
    }

    void Signal(int nSignal) { ::kill(mPid, nSignal); }
    pid_t Pid() const { return mPid; }

    // The exit status; -1 when the tool is still running after the time, or was killed.
    int Wait(std::chrono::milliseconds time = std::chrono::seconds(60))
    {
        const auto end = std::chrono::steady_clock::now() + time;
        int nStatus = 0;
        while (::waitpid(mPid, &nStatus, WNOHANG) == 0) {
            if (std::chrono::steady_clock::now() >= end)
                return -1;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        mPid = -1;
        return WIFEXITED(nStatus) ? WEXITSTATUS(nStatus) : -1;
    }

    // What comes on its standard output until it ends, or until there are so many bytes.
    std::string ReadOutput(std::size_t size = std::string::npos)
    {
        std::string output;
        char aBuffer[65536];
        while (output.size() < size) {
            pollfd readable{mnOutput, POLLIN, 0};
            const ssize_t count =
                ::poll(&readable, 1, 60000) > 0
                    ? ::read(mnOutput, aBuffer, std::min(sizeof(aBuffer), size - output.size()))
                    : 0;
            if (count <= 0)
                break;
            output.append(aBuffer, static_cast<std::size_t>(count));
        }
        return output;
    }
    void CloseOutput()
    {
        if (mnOutput >= 0)
            ::close(std::exchange(mnOutput, -1));
    }

  private:
    pid_t mPid = -1;
    int mnOutput = -1;
};
