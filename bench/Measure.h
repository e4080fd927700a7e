// What the benchmarks of the network have in common when they measure.
#pragma once

#include <sys/resource.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

// Of the whole process, in seconds.
inline double CpuSeconds()
{
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto Seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return Seconds(usage.ru_utime) + Seconds(usage.ru_stime);
}

inline double SecondsSince(std::chrono::steady_clock::time_point start)
{
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline double Percentile(std::vector<double> values, std::size_t percent)
{
    const std::size_t index = std::min(values.size() * percent / 100, values.size() - 1);
    std::ranges::nth_element(values, values.begin() + static_cast<std::ptrdiff_t>(index));
    return values[index];
}

inline double Median(const std::vector<double>& values)
{
    return Percentile(values, 50);
}

// How many messages may wait on each side, as an application chooses it that knows their size.
constexpr std::uint32_t QueueLength(std::uint32_t un32Size)
{
    return std::min(4000u, 0x1000000 / un32Size);
}

// Rates: more is better.
inline void PrintRates(const std::string& strCase, double dOurs, double dPeer)
{
    std::printf("%s: ours %.0f msg/s, peer %.0f msg/s, ratio %.2f\n", strCase.c_str(), dOurs, dPeer,
                dOurs / dPeer);
}

// Both sides write and read every byte, as applications do.
inline void Fill(void* pPayload, std::uint32_t un32Size, std::uint64_t un64Value)
{
    std::fill_n(static_cast<std::uint64_t*>(pPayload), un32Size / 8, un64Value);
}
inline std::uint64_t Sum(const void* pPayload, std::uint32_t un32Size)
{
    const auto* const pun64 = static_cast<const std::uint64_t*>(pPayload);
    std::uint64_t un64Sum = 0;
    for (std::uint32_t i = 0; i < un32Size / 8; ++i)
        un64Sum += pun64[i];
    return un64Sum;
}
