// Runs the tool as an operator does, in a folder of its own, and finds the boards of a test on loopback.
#pragma once

#include "../board/BoardProcess.h"

#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>
#include <thread>
#include <utility>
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

class ChildProcess {
  public:
    // Its standard output is a pipe, its standard error the file "stderr" in the folder. The variables
    // replace all others of this system.
    ChildProcess(const std::filesystem::path& folder, std::vector<std::string> words,
                 std::vector<std::string> variables = {})
    {
        int aPipe[2];
        if (pipe2(aPipe, O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe for " + words[0]);
        mnOutput = aPipe[0];
        for (char** ppsz = environ; *ppsz; ++ppsz)
            if (std::string(*ppsz).rfind("DUZ_", 0) != 0)
                variables.push_back(*ppsz);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, aPipe[1], STDOUT_FILENO);
        posix_spawn_file_actions_addopen(&actions, STDERR_FILENO, (folder / "stderr").c_str(),
                                         O_WRONLY | O_CREAT | O_APPEND, 0666);
        posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
        const int nError = posix_spawnp(&mPid, words[0].c_str(), &actions, nullptr, Pointers(words).data(),
                                        Pointers(variables).data());
        posix_spawn_file_actions_destroy(&actions);
        ::close(aPipe[1]);
        if (nError != 0)
            throw std::runtime_error("can't start " + words[0]);
    }
    ChildProcess(const ChildProcess&) = delete;
    ChildProcess& operator=(const ChildProcess&) = delete;
    ~ChildProcess()
    {
        CloseOutput();
        if (mPid > 0) {
            ::kill(mPid, SIGKILL);
            ::waitpid(mPid, nullptr, 0);
        }
    }

    void Signal(int nSignal)
    {
        if (mPid > 0) // -1 would be everybody
            ::kill(mPid, nSignal);
    }

    // The exit status; -1 when it is still running after the time, or was killed.
    int Wait(std::chrono::milliseconds time = std::chrono::seconds(60))
    {
        const auto end = std::chrono::steady_clock::now() + time;
        int nStatus = 0;
        while (::wait4(mPid, &nStatus, WNOHANG, &mUsage) == 0) {
            if (std::chrono::steady_clock::now() >= end)
                return -1;
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        mPid = -1;
        return WIFEXITED(nStatus) ? WEXITSTATUS(nStatus) : -1;
    }
    // Of the whole process, once it has ended.
    std::chrono::microseconds CpuTime() const
    {
        const auto Of = [](const timeval& time) {
            return std::chrono::seconds(time.tv_sec) + std::chrono::microseconds(time.tv_usec);
        };
        return Of(mUsage.ru_utime) + Of(mUsage.ru_stime);
    }

    // What comes on its standard output until it ends, or until there are so many bytes.
    std::string ReadOutput(std::size_t size = std::string::npos)
    {
        std::string output;
        char aBuffer[65536];
        while (output.size() < size) {
            pollfd readable{mnOutput, POLLIN, 0};
            const std::size_t room = std::min(sizeof(aBuffer), size - output.size());
            const ssize_t count = ::poll(&readable, 1, 60000) > 0 ? ::read(mnOutput, aBuffer, room) : 0;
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
    static std::vector<char*> Pointers(std::vector<std::string>& texts)
    {
        std::vector<char*> pointers;
        for (std::string& text : texts)
            pointers.push_back(text.data());
        pointers.push_back(nullptr);
        return pointers;
    }

    pid_t mPid = -1;
    int mnOutput = -1;
    rusage mUsage{};
};

class ToolProcess : public ChildProcess {
  public:
    ToolProcess(const std::filesystem::path& folder, std::uint16_t port,
                const std::vector<std::string>& options,
                const std::string& boards = "(127.0.0.2/127.0.0.3:0)")
        : ChildProcess(folder, Words(options),
                       {"DUZ_GW_PORT=" + std::to_string(port), "DUZ_GW_REMOTE_ADDR=" + boards})
    {
    }

  private:
    static std::vector<std::string> Words(const std::vector<std::string>& options)
    {
        std::vector<std::string> words{
            (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "zuzerizazu").string()};
        words.insert(words.end(), options.begin(), options.end());
        return words;
    }
};
