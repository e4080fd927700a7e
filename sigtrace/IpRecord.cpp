#include "IpRecord.h"

#include "IpHeaders.h"

#include <utility>

namespace {

constexpr std::array<std::uint8_t, 6> MAC_1 = {1, 1, 1, 1, 1, 1};
constexpr std::array<std::uint8_t, 6> MAC_2 = {2, 2, 2, 2, 2, 2};

struct Endpoint {
    std::uint32_t un32Address;
    std::uint32_t un32Port;
};

void AddIp(PcapRecord& io_Record, std::uint8_t un8Protocol, const Endpoint& from, const Endpoint& to,
           std::size_t size)
{
    _ZUZERIZAZU_IP ip{};
    ip.un16Length = static_cast<std::uint16_t>(sizeof(ip) + size);
    ip.un8Protocol = un8Protocol;
    ip.un32Source = from.un32Address;
    ip.un32Destination = to.un32Address;
    CalculateIpHeaderChecksum(&ip);
    io_Record.Add(ip);
}

void AddUdp(PcapRecord& io_Record, const Endpoint& from, const Endpoint& to,
            std::span<const std::uint8_t> data)
{
    const std::size_t size = sizeof(UdpHeader) + data.size();
    AddIp(io_Record, IP_PROTOCOL_UDP, from, to, size);
    io_Record.Add(UdpHeader{static_cast<std::uint16_t>(from.un32Port),
                            static_cast<std::uint16_t>(to.un32Port), static_cast<std::uint16_t>(size)});
    io_Record.Add(data);
}

} // namespace

void AddTuclRecord(PcapRecord& io_Record, const _KPB_TUCL_NOTIF_TRACE& in_Notif,
                   std::span<const std::uint8_t> in_Packet)
{
    Endpoint from{IpAddressOf(DuzFieldText(in_Notif.szLocalAddress)), in_Notif.un32LocalPort};
    Endpoint to{IpAddressOf(DuzFieldText(in_Notif.szRemoteAddress)), in_Notif.un32RemotePort};
    if (in_Notif.un32Direction == KPB_TUCL_TRACE_DIRECTION_RECEIVED)
        std::swap(from, to);

    io_Record.Add(EthernetHeader{MAC_2, MAC_1});
    if (in_Notif.un32Transport == KPB_TUCL_TRACE_TRANSPORT_RAW) {
        const bool fSctp = in_Notif.un32Protocol == KPB_TUCL_TRACE_PROTOCOL_SCTP;
        AddIp(io_Record, fSctp ? IP_PROTOCOL_SCTP : IP_PROTOCOL_UDP, from, to, in_Packet.size());
        io_Record.Add(in_Packet);
    } else {
        AddUdp(io_Record, from, to, in_Packet);
    }
}

void AddH248Record(PcapRecord& io_Record, std::uint32_t in_un32Direction,
                   std::span<const std::uint8_t> in_Message)
{
    static const Endpoint sGateway{IpAddressOf("192.168.0.1"), 2944};
    static const Endpoint sController{IpAddressOf("192.168.0.2"), 2945};
    if (in_un32Direction == 2) {
        io_Record.Add(EthernetHeader{MAC_1, MAC_2});
        AddUdp(io_Record, sController, sGateway, in_Message);
    } else {
        io_Record.Add(EthernetHeader{MAC_2, MAC_1});
        AddUdp(io_Record, sGateway, sController, in_Message);
    }
}
