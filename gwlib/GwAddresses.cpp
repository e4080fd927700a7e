// Addresses between their texts and numbers in host order.
#include "GwContext.h"
#include "utillib/DuzText.h"

#include <arpa/inet.h>

#include <algorithm>
#include <cctype>

std::uint32_t DuzGwLibAddressOf(const char* in_pszText)
{
    in_addr address{};
    return inet_aton(in_pszText, &address) != 0 && address.s_addr != INADDR_NONE ? LoadBe32(&address) : 0;
}

void DuzGwLibAddressText(std::uint32_t in_un32Address, char (&out_szText)[64])
{
    Snprintf(out_szText, sizeof(out_szText), "%u.%u.%u.%u", in_un32Address >> 24, in_un32Address >> 16 & 0xFF,
             in_un32Address >> 8 & 0xFF, in_un32Address & 0xFF);
}

void DuzGwLibResolveLocalAddresses(DuzGwLibContext* in_pContext)
{
    for (std::size_t path = 0; path < in_pContext->aun32LocalAddresses.size(); ++path)
        in_pContext->aun32LocalAddresses[path] =
            DuzGwLibAddressOf(DuzGwLibLocalAddressText(in_pContext->Params, path));
}

void DuzGwLibSetExtraAddresses(DuzGwLibContext* in_pContext, const _DUZ_GW_LIB_PARAMS& in_Params)
{
    const auto resolve = [](const char* pszText) {
        // The others are names of nodes.
        return std::isdigit(static_cast<unsigned char>(*pszText)) ? DuzGwLibAddressOf(pszText) : 0;
    };
    in_pContext->ExtraAddresses.assign(in_Params.paExtraGwAddr,
                                       in_Params.paExtraGwAddr +
                                           (in_Params.paExtraGwAddr ? in_Params.un32NbExtraGwAddr : 0));
    for (_DUZ_GW_EXTRA_ADDR& Entry : in_pContext->ExtraAddresses) {
        Entry.un32Gw0Address = resolve(Entry.szFirst);
        Entry.un32Gw1Address = resolve(Entry.szSecond);
    }
}

void DuzGwLibResolveAllowedSubnets(DuzGwLibContext* in_pContext, std::span<const std::uint32_t> in_Addresses)
{
    const DuzGwInterfaces& Interfaces = in_pContext->Interfaces;
    for (const std::uint32_t un32Address : in_Addresses) {
        DuzGwSubnet subnet{0, 0};
        for (std::uint32_t i = 0; i < Interfaces.un32Count && subnet.un32Netmask == 0; ++i) {
            const std::uint32_t un32Netmask = Interfaces.aun32Netmasks[i];
            if ((un32Address & un32Netmask) == (Interfaces.aun32Addresses[i] & un32Netmask))
                subnet = {un32Address & un32Netmask, un32Netmask};
        }
        if (subnet.un32Netmask == 0) {
            char szAddress[64];
            DuzGwLibAddressText(un32Address, szAddress);
            DuzGwLibError(
                in_pContext,
                "DuzGwLibAllocate: Warning: Could not find local IP interface on the subnet of allowed "
                "IP '%s'. Will ignore.\n",
                szAddress);
        }
        in_pContext->AllowedSubnets.push_back(subnet);
    }
}

bool DuzGwLibUseLoopbackIfLocal(DuzGwLibContext* in_pContext, DuzGwPeer* io_pPeer)
{
    DuzGwPath& Gw0 = io_pPeer->Paths[0];
    DuzGwPath& Gw1 = io_pPeer->Paths[1];
    const auto isLocal = [in_pContext](const DuzGwPath& Path) {
        // An adapter may well be simulated on several loopback addresses.
        return DuzGwLibIsOwnAddress(in_pContext, Path.un32Address) ||
               (!in_pContext->Params.fDetectAdapters && Path.un32Address == DUZ_GW_LOOPBACK);
    };
    if (!isLocal(Gw0) && !isLocal(Gw1))
        return false;
    Snprintf(Gw0.pszAddress, 64, "127.0.0.1");
    Gw0.un32Address = DUZ_GW_LOOPBACK;
    *Gw1.pszAddress = '\0';
    Gw1.un32Address = 0;
    return true;
}
