// An ISDN or LAPD frame in the old form of capture: as a Linux host would have captured it on its D-channel.
#pragma once

#include "PcapRecord.h"

struct LinuxLapdHeader {
    be16 un16PacketType; // 4: sent, 0: received
    be16 un16Zero;
    be16 un16Length;
    std::uint8_t un8Side;
    std::uint8_t aun8Zero[7];
    be16 un16Protocol;
};
static_assert(sizeof(LinuxLapdHeader) == 16 && offsetof(LinuxLapdHeader, un16Protocol) == 14);

inline void AddLapdRecord(PcapRecord& io_Record, bool in_fSent, std::uint8_t in_un8Side,
                          std::span<const std::uint8_t> in_Frame)
{
    LinuxLapdHeader header{};
    header.un16PacketType = in_fSent ? 4 : 0;
    header.un16Length = static_cast<std::uint16_t>(in_Frame.size());
    header.un8Side = in_un8Side;
    header.un16Protocol = 0x0030;
    io_Record.Add(header);
    io_Record.Add(in_Frame);
}
