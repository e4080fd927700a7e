#include "Casr2Text.h"

#include "AppendFormat.h"

#include <iterator>

namespace {

constexpr std::uint32_t TONE_FIRST_FORWARD = 40;
constexpr std::uint32_t TONE_FIRST_BACKWARD = 60;
constexpr std::uint32_t TONE_CUSTOM = 200;

// In the order of the tones' frequency pairs, which is not that of the signals' numbers.
constexpr const char* FORWARD_TONES[] = {
    "MFR2_FWD1", "MFR2_FWD2",  "MFR2_FWD4",  "MFR2_FWD7",  "MFR2_FWD11",
    "MFR2_FWD3", "MFR2_FWD5",  "MFR2_FWD8",  "MFR2_FWD12", "MFR2_FWD6",
    "MFR2_FWD9", "MFR2_FWD13", "MFR2_FWD10", "MFR2_FWD14", "MFR2_FWD15",
};
constexpr const char* BACKWARD_TONES[] = {
    "MFR2_BCK1", "MFR2_BCK2",  "MFR2_BCK4",  "MFR2_BCK7",  "MFR2_BCK11",
    "MFR2_BCK3", "MFR2_BCK5",  "MFR2_BCK8",  "MFR2_BCK12", "MFR2_BCK6",
    "MFR2_BCK9", "MFR2_BCK13", "MFR2_BCK10", "MFR2_BCK14", "MFR2_BCK15",
};

// _KPB_CASR2_CALL_STATE
constexpr const char* CALL_STATES[] = {
    "IDLE",          "FWD_PLACED",     "FWD_SIGNALING",
    "FWD_ALERTING",  "FWD_ACTIVE",     "FWD_TERMINATING",
    "BWD_SIGNALING", "BWD_VALIDATING", "BWD_SIGNALING_GROUP_B",
    "BWD_ALERTING",  "BWD_ACTIVE",     "BWD_TERMINATING",
};

// _KPB_CASR2_INTERNAL_CALL_STATE
constexpr const char* INTERNAL_CALL_STATES[] = {
    "IDLE",
    "FWD_SEIZURE",
    "FWD_HOLD_SEIZURE",
    "FWD_HOLD_SEIZURE_TERMINATE",
    "FWD_ALLOC_RES",
    "FWD_SIGNALING",
    "FWD_WAIT_ABCD_ANSWER",
    "FWD_FREE_RES",
    "FWD_ANSWERING",
    "FWD_TERMINATING",
    "FWD_HOLD_IDLE",
    "BWD_ALLOC_RES",
    "BWD_SIGNALING",
    "BWD_VALIDATING",
    "BWD_WAIT_REFUSED",
    "BWD_WAIT_ANSWER",
    "BWD_FREE_RES",
    "BWD_ANSWERING",
    "BWD_TERMINATING",
    "BWD_TERMINATE_WAIT",
    "BWD_TERMINATE_ANSWER",
    "BWD_TERMINATE_CLEAR_BWD",
    "BWD_TERMINATE_HOLD_IDLE",
    "FWD_METERING",
};

static_assert(std::size(FORWARD_TONES) == 15 && std::size(BACKWARD_TONES) == 15);
static_assert(std::size(CALL_STATES) == 12 && std::size(INTERNAL_CALL_STATES) == 24);

// A number below the first wraps around, past the end.
template <std::size_t N> const char* NameOf(const char* const (&names)[N], std::uint32_t un32Index)
{
    return un32Index < N ? names[un32Index] : "Unknown";
}

const char* ToneName(std::uint32_t un32Code)
{
    if (un32Code == TONE_CUSTOM)
        return "CUSTOM";
    return un32Code < TONE_FIRST_BACKWARD ? NameOf(FORWARD_TONES, un32Code - TONE_FIRST_FORWARD)
                                          : NameOf(BACKWARD_TONES, un32Code - TONE_FIRST_BACKWARD);
}

void AppendStart(std::string& io_Text, const char* pszEntityName, std::uint32_t un32Timeslot,
                 std::uint32_t un32Direction, std::uint32_t un32TimeStamp)
{
    const char* pszDirection = un32Direction == 1 ? "IN  " : un32Direction == 2 ? "OUT " : "--- ";
    AppendFormat(io_Text, "%12s  TS=%2d  %sT=%10u, ", pszEntityName, static_cast<int>(un32Timeslot),
                 pszDirection, un32TimeStamp);
}

} // namespace

void WriteFormattedCasr2CasBitsTrace(std::string& io_Text, const char* in_pszEntityName,
                                     const _KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS& in_Notif)
{
    AppendStart(io_Text, in_pszEntityName, in_Notif.un32Timeslot, in_Notif.un32Direction,
                in_Notif.un32TimeStamp);
    const std::uint8_t* pun8Old = in_Notif.aun8Previous;
    const std::uint8_t* pun8New = in_Notif.aun8New;
    AppendFormat(io_Text, "%u%u%u%u->%u%u%u%u, DBT=%10u, DBC=%u\n", pun8Old[0], pun8Old[1], pun8Old[2],
                 pun8Old[3], pun8New[0], pun8New[1], pun8New[2], pun8New[3],
                 in_Notif.un32SecondTime - in_Notif.un32FirstTime, in_Notif.un32Count.Get());
}

void WriteFormattedCasr2ToneTrace(std::string& io_Text, const char* in_pszEntityName,
                                  const _KPB_SIGTRACE_NOTIF_CASR2_TONE& in_Notif)
{
    AppendStart(io_Text, in_pszEntityName, in_Notif.un32Timeslot, in_Notif.un32Direction,
                in_Notif.un32TimeStamp);
    const _KPB_VP_DIGIT_PARAMS& digit = in_Notif.Digit;
    AppendFormat(io_Text, "%-10s (%3u) lvl=%3d, ", ToneName(digit.un32Code), digit.un32Code.Get(),
                 static_cast<std::int32_t>(digit.un32Level));
    if (digit.un32Code == TONE_CUSTOM)
        AppendFormat(io_Text, ", Custom=%3u %3u %3u %3u,  ", digit.aun32Custom[0].Get(),
                     digit.aun32Custom[1].Get(), digit.aun32Custom[2].Get(), digit.aun32Custom[3].Get());
    AppendFormat(io_Text, "V=%d\n", static_cast<std::int32_t>(in_Notif.un32Value));
}

void WriteFormattedCasr2ExtendedStateTrace(std::string& io_Text, const char* in_pszEntityName,
                                           const _KPB_SIGTRACE_NOTIF_EXTENDED_STATE& in_Notif)
{
    AppendStart(io_Text, in_pszEntityName, in_Notif.un32Timeslot, 0, in_Notif.un32TimeStamp);
    AppendFormat(io_Text, "CS=%2u (%21s), IS=%2u (%26s)\n", in_Notif.un32CallState.Get(),
                 NameOf(CALL_STATES, in_Notif.un32CallState), in_Notif.un32InternalCallState.Get(),
                 NameOf(INTERNAL_CALL_STATES, in_Notif.un32InternalCallState));
}
