// An SS7 frame in a capture: a header that tells what the wire doesn't, then the frame from its MTP2 header.
#pragma once

#include "PcapRecord.h"

struct Mtp2PseudoHeader {
    std::uint8_t fSent;
    std::uint8_t fAnnexA; // the frame's MTP2 header has 6 bytes instead of 3
    be16 un16LinkNumber;
};
static_assert(sizeof(Mtp2PseudoHeader) == 4);

inline void AddMtp2Record(PcapRecord& io_Record, bool in_fSent, bool in_fAnnexA,
                          std::uint32_t in_un32LinkNumber, std::span<const std::uint8_t> in_Frame)
{
    io_Record.Add(Mtp2PseudoHeader{in_fSent, in_fAnnexA, static_cast<std::uint16_t>(in_un32LinkNumber)});
    io_Record.Add(in_Frame);
}
