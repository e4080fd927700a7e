// The levels of trace lines, shared by every library, the framework and the tool. A larger level is more
// important; a line passes a threshold that is not above its own level.
#pragma once

#include <cstdint>

using _DUZ_TRACE_LEVEL = std::uint32_t;

constexpr _DUZ_TRACE_LEVEL KPLV0 = 0;
constexpr _DUZ_TRACE_LEVEL KPLV1 = 1;
constexpr _DUZ_TRACE_LEVEL KPLV2 = 2;
constexpr _DUZ_TRACE_LEVEL KPLV3 = 3;
constexpr _DUZ_TRACE_LEVEL KPLV4 = 4;
constexpr _DUZ_TRACE_LEVEL KPMSG = 0x7FFFFFFD;
constexpr _DUZ_TRACE_LEVEL KPERR = 0x7FFFFFFE;
// As a threshold: no line at all.
constexpr _DUZ_TRACE_LEVEL KPDIS = 0x7FFFFFFF;
