// Packets as text.
#pragma once

#include "TraceMessages.h"

#include <string>

// Upper-case digits, in groups of 8 bytes and lines of 32.
void AppendHexDump(std::string& io_Text, std::span<const std::uint8_t> in_Data);
// Printable characters as they are, the others as digits, and any number of line ends as one.
void AppendProtocolText(std::string& io_Text, std::span<const std::uint8_t> in_Data);

void AppendTuclText(std::string& io_Text, const _KPB_TUCL_NOTIF_TRACE& in_Notif,
                    std::span<const std::uint8_t> in_Packet);
void AppendH248Text(std::string& io_Text, std::uint32_t in_un32Direction,
                    std::span<const std::uint8_t> in_Message);
