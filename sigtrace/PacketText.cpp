#include "PacketText.h"

#include "AppendFormat.h"

namespace {

void AppendHexByte(std::string& io_Text, std::uint8_t un8Byte)
{
    constexpr char DIGITS[] = "0123456789ABCDEF";
    io_Text += DIGITS[un8Byte >> 4];
    io_Text += DIGITS[un8Byte & 15];
}

bool IsLineEnd(std::uint8_t un8Byte)
{
    return un8Byte == '\r' || un8Byte == '\n';
}

} // namespace

void AppendHexDump(std::string& io_Text, std::span<const std::uint8_t> in_Data)
{
    for (std::size_t i = 0; i < in_Data.size(); ++i) {
        if (i != 0 && i % 8 == 0)
            io_Text += ' ';
        if (i != 0 && i % 32 == 0)
            io_Text += '\n';
        AppendHexByte(io_Text, in_Data[i]);
    }
}

void AppendProtocolText(std::string& io_Text, std::span<const std::uint8_t> in_Data)
{
    bool fAtLineEnd = false;
    for (const std::uint8_t un8Byte : in_Data) {
        if (IsLineEnd(un8Byte)) {
            if (!fAtLineEnd)
                io_Text += '\n';
        } else if (un8Byte >= 0x20 && un8Byte <= 0x7E) {
            io_Text += static_cast<char>(un8Byte);
        } else {
            AppendHexByte(io_Text, un8Byte);
        }
        fAtLineEnd = IsLineEnd(un8Byte);
    }
}

void AppendTuclText(std::string& io_Text, const _KPB_TUCL_NOTIF_TRACE& in_Notif,
                    std::span<const std::uint8_t> in_Packet)
{
    const std::string_view interface = DuzFieldText(in_Notif.szInterface);
    const std::string_view local = DuzFieldText(in_Notif.szLocalAddress);
    const std::string_view remote = DuzFieldText(in_Notif.szRemoteAddress);
    AppendFormat(io_Text, "    If:%-4.*s  Lcl:%.*s:%u  Rem:%.*s:%u  Captured time: %u ms\n",
                 static_cast<int>(interface.size()), interface.data(), static_cast<int>(local.size()),
                 local.data(), in_Notif.un32LocalPort.Get(), static_cast<int>(remote.size()), remote.data(),
                 in_Notif.un32RemotePort.Get(), in_Notif.un32CaptureTimeMs.Get());
    if (in_Notif.un32Protocol == KPB_TUCL_TRACE_PROTOCOL_TEXT)
        AppendProtocolText(io_Text, in_Packet);
    else
        AppendHexDump(io_Text, in_Packet);
    io_Text += "\n\n";
}

void AppendH248Text(std::string& io_Text, std::uint32_t in_un32Direction,
                    std::span<const std::uint8_t> in_Message)
{
    io_Text += in_un32Direction == 1 ? "MG -> MGC " : "MGC -> MG ";
    AppendProtocolText(io_Text, in_Message);
    io_Text += !in_Message.empty() && IsLineEnd(in_Message.back()) ? "\n" : "\n\n";
}
