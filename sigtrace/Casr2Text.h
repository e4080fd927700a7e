// What happens on a CAS R2 timeslot, as text: a change of its signalling bits, a tone, a change of its call
// state. One line each, without the time in front.
#pragma once

#include "TraceMessages.h"

#include <string>

void WriteFormattedCasr2CasBitsTrace(std::string& io_Text, const char* in_pszEntityName,
                                     const _KPB_SIGTRACE_NOTIF_CASR2_CAS_BITS& in_Notif);
void WriteFormattedCasr2ToneTrace(std::string& io_Text, const char* in_pszEntityName,
                                  const _KPB_SIGTRACE_NOTIF_CASR2_TONE& in_Notif);
void WriteFormattedCasr2ExtendedStateTrace(std::string& io_Text, const char* in_pszEntityName,
                                           const _KPB_SIGTRACE_NOTIF_EXTENDED_STATE& in_Notif);
