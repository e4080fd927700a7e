// The pre-allocated pools that messages come from, and their counters.
#pragma once

#include "hostlib/DuzLibParams.h"
#include "utillib/DuzPlatform.h"

struct DuzMsgBufferPools {
    DUZ_CRITICAL_SECTION hBufferCriticalSection = nullptr; // guards the pools and counters
};
