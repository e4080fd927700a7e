// Logging to a file on a thread of its own, against spdlog's asynchronous logger.
//
// Both have a queue of 8192 lines, never stop the caller when it is full, and write the same line with the
// same time stamp. (When the queue is full, ours drops the new line and counts it, spdlog the oldest.) Two
// questions: what a call costs its caller while the queue has room (threads log in bursts, as they do in a
// busy program), and how many lines a second reach the file when every thread does nothing but log.
#include "classes/common/RevudLog.h"
#include "classes/log/CKPCAFLog.h"

#include <spdlog/async.h>
#include <spdlog/sinks/basic_file_sink.h>
#include <spdlog/spdlog.h>

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <thread>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::uint32_t QUEUE_SIZE = 8192;
constexpr int RUNS = 7;
constexpr std::uint32_t BURST = 500; // of all threads together
constexpr std::uint32_t BURSTS = 400;
constexpr std::uint32_t FLOOD = 2'000'000;

std::string sDirectory;

class Ours {
  public:
    Ours()
    {
        CKPCAFLogParams params;
        params.mstrPath = (sDirectory + "/ours").c_str();
        params.mfConsoleEcho = 0;
        params.mfCompress = 0;
        params.mun32MaxFileSize = CKPCAFLogParams::MAX_FILE_SIZE;
        if (DuzFailed(CKPCAFLog::Init(params)))
            std::abort();
    }
    ~Ours() { CKPCAFLog::Uninit(); }
    static void Log(std::uint32_t un32Thread, std::uint32_t un32Line)
    {
        REVUD::LogTrace(KPMSG, "Message 0x%08X from %s received by thread %u, line %u\n", 0x02010001,
                        "adapter_12", un32Thread, un32Line);
    }
};

class Peer {
  public:
    Peer()
    {
        spdlog::init_thread_pool(QUEUE_SIZE, 1);
        mpLogger = spdlog::basic_logger_mt<spdlog::async_factory_nonblock>("BASE", sDirectory + "/peer.log");
        mpLogger->set_pattern("%Y-%m-%d %H:%M:%S.%e%z %n %L %v");
    }
    ~Peer()
    {
        mpLogger.reset();
        spdlog::shutdown();
    }
    void Log(std::uint32_t un32Thread, std::uint32_t un32Line)
    {
        mpLogger->info("Message 0x{:08X} from {} received by thread {}, line {}", 0x02010001, "adapter_12",
                       un32Thread, un32Line);
    }

  private:
    std::shared_ptr<spdlog::logger> mpLogger;
};

double CpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto Seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return Seconds(usage.ru_utime) + Seconds(usage.ru_stime);
}

// Runs the work on several threads that start together.
template <typename WORK> void OnThreads(std::uint32_t un32NbThreads, WORK&& work)
{
    std::atomic<std::uint32_t> un32Ready = 0;
    std::vector<std::jthread> threads;
    for (std::uint32_t t = 0; t < un32NbThreads; ++t)
        threads.emplace_back([&, t] {
            ++un32Ready;
            while (un32Ready != un32NbThreads)
                std::this_thread::yield();
            work(t);
        });
}

std::uint64_t TakeNbLines()
{
    std::uint64_t un64NbLines = 0;
    for (const auto& entry : std::filesystem::directory_iterator(sDirectory)) {
        std::ifstream file(entry.path());
        for (std::string line; std::getline(file, line);)
            un64NbLines += line.find("Message") != line.npos;
        std::filesystem::remove(entry.path());
    }
    return un64NbLines;
}

struct Result {
    double dP50; // ns a call
    double dP99;
    double dFlood;    // lines a second
    double dFloodCpu; // lines a second of processor time
    double dKept;     // percent
};

template <typename LOG> Result Run(std::uint32_t un32NbThreads)
{
    Result result{};
    {
        LOG log;
        const std::uint32_t un32PerBurst = BURST / un32NbThreads;
        std::vector<std::vector<std::uint32_t>> times(un32NbThreads);
        OnThreads(un32NbThreads, [&](std::uint32_t t) {
            times[t].reserve(BURSTS * un32PerBurst);
            for (std::uint32_t b = 0; b < BURSTS; ++b) {
                for (std::uint32_t i = 0; i < un32PerBurst; ++i) {
                    const auto start = Clock::now();
                    log.Log(t, i);
                    times[t].push_back(static_cast<std::uint32_t>((Clock::now() - start).count()));
                }
                std::this_thread::sleep_for(std::chrono::milliseconds(2));
            }
        });
        std::vector<std::uint32_t> all;
        for (const auto& some : times)
            all.insert(all.end(), some.begin(), some.end());
        std::ranges::sort(all);
        result.dP50 = all[all.size() / 2];
        result.dP99 = all[all.size() * 99 / 100];
    }
    if (TakeNbLines() != std::uint64_t{BURST / un32NbThreads} * un32NbThreads * BURSTS)
        std::fprintf(stderr, "lines were lost though there was room\n");

    const double dCpuStart = CpuSeconds();
    const auto start = Clock::now();
    {
        LOG log;
        OnThreads(un32NbThreads, [&](std::uint32_t t) {
            for (std::uint32_t i = 0; i < FLOOD / un32NbThreads; ++i)
                log.Log(t, i);
        });
    }
    const std::chrono::duration<double> wall = Clock::now() - start;
    const double dCpu = CpuSeconds() - dCpuStart;
    const auto dLines = static_cast<double>(TakeNbLines());
    result.dFlood = dLines / wall.count();
    result.dFloodCpu = dLines / dCpu;
    result.dKept = 100 * dLines / FLOOD;
    return result;
}

double Median(const std::array<Result, RUNS>& results, double Result::*pMember)
{
    std::array<double, RUNS> values;
    std::ranges::transform(results, values.begin(), [&](const Result& result) { return result.*pMember; });
    std::ranges::nth_element(values, values.begin() + RUNS / 2);
    return values[RUNS / 2];
}

} // namespace

int main()
{
    char szDirectory[] = "/tmp/bench_logXXXXXX";
    sDirectory = mkdtemp(szDirectory);
    for (const std::uint32_t un32NbThreads : {1u, 8u}) {
        std::array<Result, RUNS> ours{};
        std::array<Result, RUNS> peer{};
        for (int i = 0; i < RUNS; ++i) { // in turn, so that both see the same machine
            ours[static_cast<std::size_t>(i)] = Run<Ours>(un32NbThreads);
            peer[static_cast<std::size_t>(i)] = Run<Peer>(un32NbThreads);
        }
        const auto Print = [&](const char* pszCase, double Result::*pMember, const char* pszUnit,
                               bool fLessIsBetter) {
            const double dOurs = Median(ours, pMember);
            const double dPeer = Median(peer, pMember);
            std::printf("log %u thread%s, %s: ours %.0f %s, peer %.0f %s, ratio %.2f\n", un32NbThreads,
                        un32NbThreads == 1 ? "" : "s", pszCase, dOurs, pszUnit, dPeer, pszUnit,
                        fLessIsBetter ? dPeer / dOurs : dOurs / dPeer);
        };
        Print("call p50", &Result::dP50, "ns", true);
        Print("call p99", &Result::dP99, "ns", true);
        Print("flood", &Result::dFlood, "lines/s", false);
        Print("flood, per CPU second", &Result::dFloodCpu, "lines/s", false);
        Print("flood, share that reaches the file", &Result::dKept, "%", false);
    }
    std::filesystem::remove_all(sDirectory);
}
