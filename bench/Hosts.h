// Two hosts for benchmarks: network namespaces joined by a veth pair. Where the machine doesn't allow these,
// both are this machine, and what they say to each other goes over the loopback interface.
//
// Every measured program runs in a process of its own. The process that starts them never has threads, so
// they are forked and nothing more.
#pragma once

#include <sys/types.h>

#include <array>
#include <cstddef>
#include <functional>
#include <string>
#include <type_traits>

// Ends the process with a message.
void Check(bool fOk, const char* pszWhat);

// Joins a process with its parent, and with those that the parent starts later.
class Line {
  public:
    explicit Line(int nSocket) : mnSocket(nSocket) {}
    template <typename Value> void Put(const Value& value) const
    {
        static_assert(std::is_trivially_copyable_v<Value>);
        Write(&value, sizeof(value));
    }
    // Waits for it.
    template <typename Value> Value Get() const
    {
        static_assert(std::is_trivially_copyable_v<Value>);
        Value value;
        Read(&value, sizeof(value));
        return value;
    }

  private:
    void Write(const void* pBytes, std::size_t size) const;
    void Read(void* pBytes, std::size_t size) const;

    int mnSocket;
};

class Process {
  public:
    Process(pid_t pid, int nSocket) : line(nSocket), mPid(pid), mnSocket(nSocket) {}
    ~Process(); // waits for its end
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    const Line line;

  private:
    pid_t mPid;
    int mnSocket;
};

class Hosts {
  public:
    Hosts();

    const std::string& Address(std::size_t host) const { return mAddresses[host]; }
    Process Start(std::size_t host, const std::function<void(const Line&)>& fctMain) const;

  private:
    bool Join();

    std::array<std::string, 2> mAddresses;
    std::array<int, 2> mNamespaces{-1, -1};
};
