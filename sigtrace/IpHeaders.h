// The headers that packets without a wire of their own get, so that an analyser reads them as IP traffic.
#pragma once

#include "utillib/BigEndian.h"

#include <array>
#include <cstddef>
#include <string_view>

struct EthernetHeader {
    std::array<std::uint8_t, 6> aun8Destination;
    std::array<std::uint8_t, 6> aun8Source;
    be16 un16Type = std::uint16_t{0x0800};
};
static_assert(sizeof(EthernetHeader) == 14);

constexpr std::uint8_t IP_PROTOCOL_UDP = 17;
constexpr std::uint8_t IP_PROTOCOL_SCTP = 132;

struct _ZUZERIZAZU_IP {
    std::uint8_t un8VersionAndWords = 0x45;
    std::uint8_t un8Service = 0;
    be16 un16Length; // with this header
    be16 un16Identification = std::uint16_t{0};
    be16 un16Fragment = std::uint16_t{0};
    std::uint8_t un8TimeToLive = 64;
    std::uint8_t un8Protocol;
    be16 un16Checksum = std::uint16_t{0};
    be32 un32Source;
    be32 un32Destination;
};
static_assert(sizeof(_ZUZERIZAZU_IP) == 20 && offsetof(_ZUZERIZAZU_IP, un32Source) == 12);

struct UdpHeader {
    be16 un16SourcePort;
    be16 un16DestinationPort;
    be16 un16Length; // with this header
    be16 un16Checksum = std::uint16_t{0};
};
static_assert(sizeof(UdpHeader) == 8);

// Fills the checksum field.
void CalculateIpHeaderChecksum(_ZUZERIZAZU_IP* io_pHeader);

// 0 for no text, 0xFFFFFFFF for a text that is no address in dotted form.
std::uint32_t IpAddressOf(std::string_view in_Text);
