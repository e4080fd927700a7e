// Traffic of the boards' IP stacks, and H.248 messages, in a capture: Ethernet, IPv4 and, where the data
// doesn't bring its own transport header, UDP.
#pragma once

#include "PcapRecord.h"
#include "TraceMessages.h"

void AddTuclRecord(PcapRecord& io_Record, const _KPB_TUCL_NOTIF_TRACE& in_Notif,
                   std::span<const std::uint8_t> in_Packet);
// Between a media gateway and its controller, at addresses of our own. Direction 2 comes from the controller.
void AddH248Record(PcapRecord& io_Record, std::uint32_t in_un32Direction,
                   std::span<const std::uint8_t> in_Message);
