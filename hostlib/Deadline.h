// Time-outs as points in time on DuzGetClock64(), so that an interrupted wait goes on to the same moment.
#pragma once

#include "Filter.h"

inline std::uint64_t DuzDeadlineIn(std::uint32_t in_un32TimeoutMs)
{
    if (in_un32TimeoutMs == 0)
        return 0;
    return in_un32TimeoutMs == DUZ_INFINITE ? DUZ_NO_DEADLINE : DuzGetClock64() + in_un32TimeoutMs;
}

// What is left of it as a time-out.
inline std::uint32_t DuzTimeUntil(std::uint64_t in_un64Deadline)
{
    if (in_un64Deadline == 0)
        return 0;
    if (in_un64Deadline == DUZ_NO_DEADLINE)
        return DUZ_INFINITE;
    const std::uint64_t un64Now = DuzGetClock64();
    return un64Now >= in_un64Deadline ? 0 : static_cast<std::uint32_t>(in_un64Deadline - un64Now);
}
