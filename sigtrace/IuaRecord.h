// An ISDN or LAPD frame as a signalling gateway would carry it: Q.921 user data in IUA over SCTP. Analysers
// know this form everywhere, and it has room for the link's name.
#pragma once

#include "IpHeaders.h"
#include "PcapRecord.h"

#include <string_view>

struct SctpDataHeaders {
    std::uint8_t aun8CommonHeader[12];
    std::uint8_t un8ChunkType;
    std::uint8_t un8ChunkFlags; // 3: first and last fragment
    be16 un16ChunkLength;
    be32 un32Tsn;
    be16 un16Stream;
    be16 un16Sequence;
    be32 un32PayloadProtocol; // 1: IUA
};
static_assert(sizeof(SctpDataHeaders) == 28 && offsetof(SctpDataHeaders, un16ChunkLength) == 14);

struct IuaParameter {
    be16 un16Tag;
    be16 un16Length; // with this header, without padding
};
constexpr std::uint16_t IUA_TAG_INTERFACE = 1;
constexpr std::uint16_t IUA_TAG_INFO = 4;
constexpr std::uint16_t IUA_TAG_DLCI = 5;
constexpr std::uint16_t IUA_TAG_DATA = 14;

struct IuaHeaders { // the INFO text follows, and the data parameter when there is data
    std::uint8_t un8Version;
    std::uint8_t un8Zero;
    std::uint8_t un8Class; // 5: Q.921/Q.931 boundary
    std::uint8_t un8Type;  // 1: data request (sent), 2: data indication
    be32 un32Length;
    IuaParameter Interface;
    be32 un32Interface;
    IuaParameter Dlci;
    be16 un16Address; // the frame's first two fields
    be16 un16Control;
    IuaParameter Info;
};
static_assert(sizeof(IuaHeaders) == 28 && offsetof(IuaHeaders, un16Address) == 20);

struct IuaLink {
    std::uint32_t un32Trunk;
    std::string_view Info;
    std::uint32_t un32Address; // of the board
};

void AddIuaRecord(PcapRecord& io_Record, const IuaLink& in_Link, bool in_fSent,
                  std::span<const std::uint8_t> in_Frame);
