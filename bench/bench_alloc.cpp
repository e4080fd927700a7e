// Getting and releasing messages, against malloc and free of as many bytes.
//
// "1 held": each thread frees what it has just got. "32 held": each thread gets 32 before it frees them, as
// messages that wait in queues do. The peer only allocates; ours also fills in the message's header.
#include "hostlib/DuzLib.h"
#include "hostlib/DuzPlainApi.h"

#include <algorithm>
#include <array>
#include <barrier>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <thread>
#include <vector>

namespace {

constexpr std::uint32_t PAIRS = 2'000'000; // of each thread
constexpr int RUNS = 7;

class Ours {
  public:
    explicit Ours(std::uint32_t un32Payload) : mun32Payload(un32Payload)
    {
        auto params = std::make_unique<_DUZ_LIB_PARAMS>();
        params->un32TransportType = DUZ_TRANSPORT_TYPE_GATEWAY;
        params->fDisableAdapterComm = 1;
        if (DuzFailed(DUZOpenLib(params.get(), &mhLib)))
            std::exit(1);
    }
    ~Ours() { DUZCloseLibEx(&mhLib); }
    DUZ_MSG_HANDLE Get() const
    {
        DUZ_MSG_HANDLE hMsg = nullptr;
        DUZGetMsg(mhLib, mun32Payload, &hMsg);
        return hMsg;
    }
    void Release(DUZ_MSG_HANDLE hMsg) const { DUZReleaseMsgEx(mhLib, &hMsg); }

  private:
    std::uint32_t mun32Payload;
    DUZ_LIB_HANDLE mhLib = nullptr;
};

class Peer {
  public:
    explicit Peer(std::uint32_t un32Payload) : mSize(un32Payload + DUZ_MSG_HEADER_SIZE) {}
    void* Get() const { return std::malloc(mSize); }
    void Release(void* p) const { std::free(p); }

  private:
    std::size_t mSize;
};

// Keeps the compiler from leaving out an allocation that nobody uses.
template <typename T> void Use(T* p)
{
    asm volatile("" : : "r"(p) : "memory");
}

double CpuNs()
{
    timespec now{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &now);
    return static_cast<double>(now.tv_sec) * 1e9 + static_cast<double>(now.tv_nsec);
}

struct Cost {
    double dWall = 0; // nanoseconds for each pair of calls of one thread
    double dCpu = 0;
};

template <typename Allocator, std::size_t HELD>
Cost Run(std::uint32_t un32Payload, std::uint32_t un32NbThreads)
{
    const Allocator allocator(un32Payload);
    std::vector<Cost> costs(un32NbThreads);
    std::barrier start(static_cast<std::ptrdiff_t>(un32NbThreads));
    {
        std::vector<std::jthread> threads;
        for (Cost& cost : costs)
            threads.emplace_back([&] {
                std::array<decltype(allocator.Get()), HELD> held;
                const auto Pairs = [&](std::uint32_t un32Nb) {
                    for (std::uint32_t i = 0; i < un32Nb; i += HELD) {
                        for (auto& p : held)
                            Use(p = allocator.Get());
                        for (auto& p : held)
                            allocator.Release(p);
                    }
                };
                Pairs(10000); // first contact with the memory
                start.arrive_and_wait();
                const double dCpu = CpuNs();
                const auto wall = std::chrono::steady_clock::now();
                Pairs(PAIRS);
                cost.dWall = std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - wall)
                                 .count() /
                             PAIRS;
                cost.dCpu = (CpuNs() - dCpu) / PAIRS;
            });
    }
    Cost mean;
    for (const Cost& cost : costs) {
        mean.dWall += cost.dWall / un32NbThreads;
        mean.dCpu += cost.dCpu / un32NbThreads;
    }
    return mean;
}

void Print(const char* pszCase, const char* pszKind, std::array<Cost, RUNS> ours, std::array<Cost, RUNS> peer,
           double Cost::*pMember)
{
    const auto Median = [&](std::array<Cost, RUNS>& costs) {
        std::ranges::sort(costs, {}, pMember);
        return costs[RUNS / 2].*pMember;
    };
    const double dOurs = Median(ours);
    const double dPeer = Median(peer);
    std::printf("alloc %s%s: ours %.1f ns, peer %.1f ns, ratio %.2f\n", pszCase, pszKind, dOurs, dPeer,
                dPeer / dOurs);
}

template <std::size_t HELD> void Compare(std::uint32_t un32Payload, std::uint32_t un32NbThreads)
{
    std::array<Cost, RUNS> ours;
    std::array<Cost, RUNS> peer;
    for (std::size_t i = 0; i < RUNS; ++i) { // in turn, so that both see the same machine
        ours[i] = Run<Ours, HELD>(un32Payload, un32NbThreads);
        peer[i] = Run<Peer, HELD>(un32Payload, un32NbThreads);
    }
    char szCase[64];
    std::snprintf(szCase, sizeof(szCase), "%u bytes, %u thread%s, %zu held", un32Payload, un32NbThreads,
                  un32NbThreads == 1 ? "" : "s", HELD);
    Print(szCase, "", ours, peer, &Cost::dWall);
    Print(szCase, ", CPU", ours, peer, &Cost::dCpu);
}

} // namespace

int main()
{
    for (const std::uint32_t un32NbThreads : {1u, 8u})
        for (const std::uint32_t un32Payload : {64u, 1024u, 4000u}) {
            Compare<1>(un32Payload, un32NbThreads);
            Compare<32>(un32Payload, un32NbThreads);
        }
}
