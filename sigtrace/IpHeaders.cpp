#include "IpHeaders.h"

#include <arpa/inet.h>

void CalculateIpHeaderChecksum(_ZUZERIZAZU_IP* io_pHeader)
{
    io_pHeader->un16Checksum = 0;
    std::uint32_t un32Sum = 0;
    for (std::size_t offset = 0; offset < sizeof(*io_pHeader); offset += 2)
        un32Sum += LoadBe16(reinterpret_cast<const std::uint8_t*>(io_pHeader) + offset);
    while (un32Sum > 0xFFFF)
        un32Sum = (un32Sum & 0xFFFF) + (un32Sum >> 16);
    io_pHeader->un16Checksum = static_cast<std::uint16_t>(~un32Sum);
}

std::uint32_t IpAddressOf(std::string_view in_Text)
{
    char szText[32];
    if (in_Text.empty())
        return 0;
    if (in_Text.size() >= sizeof(szText))
        return INADDR_NONE;
    szText[in_Text.copy(szText, sizeof(szText))] = '\0';
    const in_addr_t address = inet_addr(szText);
    return LoadBe32(&address);
}
