// The capture file's own format: one header, then a record for each packet. All of it is big-endian; readers
// learn that from the magic number.
#pragma once

#include "utillib/BigEndian.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <ctime>
#include <span>

enum PcapLinkType : std::uint32_t {
    PCAP_LINK_ETHERNET = 1,
    PCAP_LINK_MTP2_WITH_PHDR = 139,
    PCAP_LINK_LINUX_LAPD = 177,
};

struct PcapFileHeader {
    be32 un32Magic = 0xA1B2C3D4u;
    be16 un16Major = std::uint16_t{2};
    be16 un16Minor = std::uint16_t{4};
    be32 un32TimeZone = 0u;
    be32 un32Accuracy = 0u;
    be32 un32SnapLength = 65535u;
    be32 un32LinkType;
};
static_assert(sizeof(PcapFileHeader) == 24 && offsetof(PcapFileHeader, un32LinkType) == 20);

struct PcapRecordHeader {
    be32 un32Seconds;
    be32 un32Microseconds;
    be32 un32Included;
    be32 un32Original;
};
static_assert(sizeof(PcapRecordHeader) == 16);

// What of a packet goes into its record.
constexpr std::size_t PCAP_MAX_LINK_FRAME = 300;
constexpr std::size_t PCAP_MAX_IP_PACKET = 5000;

// One record, put together in place so that it can be written in one piece. The caller adds headers and
// data of the kinds in this folder, whose sizes together stay below the capacity.
class PcapRecord {
  public:
    template <typename T> void Add(const T& in_Header)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        std::memcpy(mBytes.data() + mSize, &in_Header, sizeof(T));
        mSize += sizeof(T);
    }
    void Add(std::span<const std::uint8_t> in_Data)
    {
        if (!in_Data.empty())
            std::memcpy(mBytes.data() + mSize, in_Data.data(), in_Data.size());
        mSize += in_Data.size();
    }
    void AddZeros(std::size_t in_Count)
    {
        std::memset(mBytes.data() + mSize, 0, in_Count);
        mSize += in_Count;
    }

    // Without the record's own header.
    std::size_t Size() const { return mSize - sizeof(PcapRecordHeader); }

    // Gives the record its header and returns all of it. in_CutOff: what the packet had more than was added.
    std::span<const std::uint8_t> Finish(const timespec& in_Time, std::size_t in_CutOff)
    {
        const PcapRecordHeader header{
            static_cast<std::uint32_t>(in_Time.tv_sec), static_cast<std::uint32_t>(in_Time.tv_nsec / 1000),
            static_cast<std::uint32_t>(Size()), static_cast<std::uint32_t>(Size() + in_CutOff)};
        std::memcpy(mBytes.data(), &header, sizeof(header));
        return {mBytes.data(), mSize};
    }

  private:
    static constexpr std::size_t CAPACITY = 5120;
    static_assert(CAPACITY >= sizeof(PcapRecordHeader) + 42 + PCAP_MAX_IP_PACKET);

    std::size_t mSize = sizeof(PcapRecordHeader);
    std::array<std::uint8_t, CAPACITY> mBytes; // set only as far as it is used
};

inline std::span<const std::uint8_t> PcapCut(std::span<const std::uint8_t> in_Packet, std::size_t in_Max)
{
    return in_Packet.first(std::min(in_Packet.size(), in_Max));
}
