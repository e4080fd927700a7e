#include "GwHandles.h"

#include "GwContext.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string_view>

namespace {

constexpr std::string_view NUMBERED_PREFIX = "KPB_";
// From here on handles belong to peers without a number of their own, to this host, and to everybody.
constexpr DUZ_GW_PEER_HANDLE FIRST_RESERVED = 0xCA000000;

DUZ_GW_PEER_HANDLE NumberIn(const char* in_pszText)
{
    const char* const pszNumber = in_pszText + std::strcspn(in_pszText, "0123456789");
    return static_cast<DUZ_GW_PEER_HANDLE>(
        std::min<unsigned long>(std::strtoul(pszNumber, nullptr, 0), 0xFFFFFFFF));
}

} // namespace

// Serial numbers are two letters and six digits, which are readable in the handle.
DUZ_RESULT DuzGwLibBuildPeerHandle(const char* in_pszName, std::uint32_t in_un32Number,
                                   std::uint8_t in_un8Base, DUZ_GW_PEER_HANDLE* out_phPeer)
{
    std::uint32_t un32Low = in_un32Number;
    if (in_pszName) {
        const std::string_view Name = in_pszName;
        if (Name.starts_with(NUMBERED_PREFIX)) {
            *out_phPeer = NumberIn(in_pszName + NUMBERED_PREFIX.size());
            return DUZ_RESULT_OK;
        }
        un32Low = 0;
        for (std::size_t i = 0; i < 8; ++i) {
            const bool fDigit = i < Name.size() && Name[i] >= '0' && Name[i] <= '9';
            un32Low = un32Low << 4 | (fDigit ? static_cast<std::uint32_t>(Name[i] - '0') : 0u);
        }
    }
    *out_phPeer = std::uint32_t{in_un8Base} << 24 | (un32Low & 0xFFFFFF);
    return DUZ_RESULT_OK;
}

bool DuzGwLibIsHandleStolen(const char* in_pszName, DUZ_GW_PEER_HANDLE in_hPeer)
{
    return std::string_view(in_pszName).starts_with(NUMBERED_PREFIX) &&
           (in_hPeer == 0 || in_hPeer >= FIRST_RESERVED);
}
