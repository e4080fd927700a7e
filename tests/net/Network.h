// Network namespaces, joined by two cables, and host applications in them. Nothing leaves the machine.
#pragma once

#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

#include <fcntl.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

// For a state that another process brings about; false when it doesn't come.
[[nodiscard]] inline bool Await(const std::function<bool()>& condition,
                                std::chrono::seconds limit = std::chrono::seconds(60))
{
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

inline bool Run(const std::string& strCommand)
{
    return std::system((strCommand + " 2>/dev/null").c_str()) == 0;
}

// Machines 0 and 1, on the networks gw0 (10.70.0.0/24) and gw1 (10.71.0.0/24).
class Network {
  public:
    Network() : mstrPrefix("duz" + std::to_string(getpid()) + "-")
    {
        mfUsable = true;
        for (int machine = 0; machine < 2 && mfUsable; ++machine)
            mfUsable =
                Run("ip netns add " + Name(machine)) && Run("ip -n " + Name(machine) + " link set lo up");
        for (int network = 0; network < 2 && mfUsable; ++network) {
            const std::string strLink = "gw" + std::to_string(network);
            mfUsable = Run("ip -n " + Name(0) + " link add " + strLink + " type veth peer name " + strLink +
                           " netns " + Name(1));
            for (int machine = 0; machine < 2 && mfUsable; ++machine)
                mfUsable = Run("ip -n " + Name(machine) + " addr add " + Address(machine, network) +
                               "/24 brd + dev " + strLink) &&
                           Run("ip -n " + Name(machine) + " link set " + strLink + " up");
        }
    }
    ~Network()
    {
        for (int machine = 0; machine < 2; ++machine)
            Run("ip netns del " + Name(machine));
    }
    Network(const Network&) = delete;
    Network& operator=(const Network&) = delete;

    bool IsUsable() const { return mfUsable; }
    std::string Name(int machine) const { return mstrPrefix + std::to_string(machine); }
    static std::string Address(int machine, int network)
    {
        return "10.7" + std::to_string(network) + ".0." + std::to_string(machine + 1);
    }

    // Whatever is sent over the network is lost, and nobody is told.
    void BlackHole(int network, bool fOn)
    {
        for (int machine = 0; machine < 2; ++machine) {
            const std::string strPeer = Address(1 - machine, network) + " dev gw" + std::to_string(network);
            ASSERT_TRUE(Run(
                "ip -n " + Name(machine) + " neigh " +
                (fOn ? "replace " + strPeer + " lladdr 02:00:00:00:00:99 nud permanent" : "del " + strPeer)));
        }
    }

  private:
    std::string mstrPrefix;
    bool mfUsable = false;
};

// A program that answers each line it is sent with one line.
class HostProcess {
  public:
    HostProcess(const Network& network, int machine, const std::string& strName,
                const std::vector<std::string>& options = {})
    {
        const std::string strProgram =
            (std::filesystem::read_symlink("/proc/self/exe").parent_path() / "testhost").string();
        std::vector<std::string> words{"ip",
                                       "netns",
                                       "exec",
                                       network.Name(machine),
                                       "env",
                                       "DUZ_GW_ADDRESS_0=" + Network::Address(machine, 0),
                                       "DUZ_GW_ADDRESS_1=" + Network::Address(machine, 1),
                                       strProgram,
                                       "--name",
                                       strName};
        words.insert(words.end(), options.begin(), options.end());
        std::vector<char*> arguments;
        for (std::string& strWord : words)
            arguments.push_back(strWord.data());
        arguments.push_back(nullptr);

        std::array<int, 2> toHost{};
        std::array<int, 2> fromHost{};
        if (pipe2(toHost.data(), O_CLOEXEC) != 0 || pipe2(fromHost.data(), O_CLOEXEC) != 0)
            throw std::runtime_error("no pipe");
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_adddup2(&actions, toHost[0], STDIN_FILENO);
        posix_spawn_file_actions_adddup2(&actions, fromHost[1], STDOUT_FILENO);
        const int nError = posix_spawnp(&mPid, "ip", &actions, nullptr, arguments.data(), environ);
        posix_spawn_file_actions_destroy(&actions);
        close(toHost[0]);
        close(fromHost[1]);
        mpTo.reset(fdopen(toHost[1], "w"));
        mpFrom.reset(fdopen(fromHost[0], "r"));
        if (nError != 0 || ReadLine() != "ready")
            throw std::runtime_error("can't start " + strProgram);
    }
    ~HostProcess()
    {
        if (mPid > 0)
            Wait();
    }
    HostProcess(const HostProcess&) = delete;
    HostProcess& operator=(const HostProcess&) = delete;

    std::string Do(const std::string& strCommand)
    {
        std::fprintf(mpTo.get(), "%s\n", strCommand.c_str());
        std::fflush(mpTo.get());
        return ReadLine();
    }
    // The number behind "name=" in the answer to "status".
    std::uint64_t Status(const std::string& strName)
    {
        const std::string strStatus = " " + Do("status");
        const std::size_t at = strStatus.find(" " + strName + "=");
        return at == std::string::npos ? 0 : std::strtoull(&strStatus[at + strName.size() + 2], nullptr, 10);
    }
    void Signal(int nSignal) { kill(mPid, nSignal); }
    // Ends the program; returns its exit status.
    int Wait()
    {
        mpTo.reset();
        int nStatus = 0;
        waitpid(std::exchange(mPid, -1), &nStatus, 0);
        return nStatus;
    }
    std::size_t ResidentMb() const
    {
        std::size_t total = 0;
        std::size_t resident = 0;
        const std::unique_ptr<std::FILE, int (*)(std::FILE*)> pFile(
            std::fopen(("/proc/" + std::to_string(mPid) + "/statm").c_str(), "r"), std::fclose);
        if (!pFile || std::fscanf(pFile.get(), "%zu %zu", &total, &resident) != 2)
            return 0;
        return resident * 4096 >> 20;
    }

  private:
    std::string ReadLine()
    {
        std::string strLine;
        for (int c; (c = std::fgetc(mpFrom.get())) != EOF && c != '\n';)
            strLine += static_cast<char>(c);
        return strLine;
    }

    struct Close {
        void operator()(std::FILE* pFile) const { std::fclose(pFile); }
    };
    pid_t mPid = -1;
    std::unique_ptr<std::FILE, Close> mpTo;
    std::unique_ptr<std::FILE, Close> mpFrom;
};
