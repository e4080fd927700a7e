#include "IuaRecord.h"

namespace {

constexpr std::size_t FRAME_HEADER_SIZE = 4; // LAPD's address and control fields
// A name is never that long; the record has room for it.
constexpr std::size_t MAX_INFO = 4096;

} // namespace

void AddIuaRecord(PcapRecord& io_Record, const IuaLink& in_Link, bool in_fSent,
                  std::span<const std::uint8_t> in_Frame)
{
    const std::string_view info = in_Link.Info.substr(0, MAX_INFO);
    const std::size_t padding = -info.size() % 4;
    const bool fData = in_Frame.size() > FRAME_HEADER_SIZE;
    const std::size_t iuaSize =
        sizeof(IuaHeaders) + info.size() + padding + (fData ? in_Frame.size() : std::size_t{0});

    io_Record.Add(EthernetHeader{});

    _ZUZERIZAZU_IP ip{};
    ip.un16Length = static_cast<std::uint16_t>(sizeof(ip) + sizeof(SctpDataHeaders) + iuaSize);
    ip.un8Protocol = IP_PROTOCOL_SCTP;
    (in_fSent ? ip.un32Source : ip.un32Destination) = in_Link.un32Address;
    CalculateIpHeaderChecksum(&ip);
    io_Record.Add(ip);

    SctpDataHeaders sctp{};
    sctp.un8ChunkFlags = 3;
    sctp.un16ChunkLength = static_cast<std::uint16_t>(16 + iuaSize);
    sctp.un16Stream = static_cast<std::uint16_t>(in_Link.un32Trunk);
    sctp.un32PayloadProtocol = 1;
    io_Record.Add(sctp);

    std::uint8_t aun8FrameHeader[FRAME_HEADER_SIZE] = {};
    std::copy_n(in_Frame.begin(), std::min(in_Frame.size(), FRAME_HEADER_SIZE), aun8FrameHeader);
    IuaHeaders iua{};
    iua.un8Version = 1;
    iua.un8Class = 5;
    iua.un8Type = in_fSent ? 1 : 2;
    iua.un32Length = static_cast<std::uint32_t>(iuaSize);
    iua.Interface = {IUA_TAG_INTERFACE, std::uint16_t{8}};
    iua.un32Interface = in_Link.un32Trunk;
    iua.Dlci = {IUA_TAG_DLCI, std::uint16_t{8}};
    iua.un16Address = LoadBe16(aun8FrameHeader);
    iua.un16Control = LoadBe16(aun8FrameHeader + 2);
    iua.Info = {IUA_TAG_INFO, static_cast<std::uint16_t>(sizeof(IuaParameter) + info.size())};
    io_Record.Add(iua);
    io_Record.Add({reinterpret_cast<const std::uint8_t*>(info.data()), info.size()});
    io_Record.AddZeros(padding);

    if (fData) {
        // The parameter's header takes the place of the frame's, so both have the same length.
        static_assert(sizeof(IuaParameter) == FRAME_HEADER_SIZE);
        io_Record.Add(IuaParameter{IUA_TAG_DATA, static_cast<std::uint16_t>(in_Frame.size())});
        io_Record.Add(in_Frame.subspan(FRAME_HEADER_SIZE));
    }
}
