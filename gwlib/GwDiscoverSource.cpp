// Which networks belong to an instance, and so whom it listens to.
#include "GwDiscover.h"

#include <algorithm>

namespace {

// An address in the list of extra ones is trusted, whatever network it is on.
bool AcceptExtraAddress(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address, bool* out_pfGw0)
{
    for (const _DUZ_GW_EXTRA_ADDR& Entry : in_pContext->ExtraAddresses) {
        if (in_un32Address == Entry.un32Gw0Address || in_un32Address == Entry.un32Gw1Address) {
            *out_pfGw0 = in_un32Address == Entry.un32Gw0Address;
            DuzGwLibTrace(in_pContext, 1,
                          "DuzGwLibDiscoverThread: Received packet from 0x%08X (gw%d in extra addr list).",
                          in_un32Address, *out_pfGw0 ? 0 : 1);
            return true;
        }
    }
    return false;
}

bool AcceptNeighbour(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address, bool* out_pfGw0)
{
    const DuzGwInterfaces& Interfaces = in_pContext->Interfaces;
    for (std::uint32_t i = 0; i < Interfaces.un32Count; ++i) {
        if (((in_un32Address ^ Interfaces.aun32Addresses[i]) & Interfaces.aun32Netmasks[i]) != 0)
            continue;
        for (const std::size_t path : {0u, 1u}) {
            if (Interfaces.aun32Addresses[i] != in_pContext->aun32LocalAddresses[path])
                continue;
            DuzGwLibTrace(in_pContext, 1, "DuzGwLibDiscoverThread Packet from 0x%08X match our gw%d subnet.",
                          in_un32Address, static_cast<int>(path));
            *out_pfGw0 = path == 0;
            return true;
        }
    }
    DuzGwLibTrace(in_pContext, 2,
                  "DuzGwLibDiscoverThread Packet from 0x%08X does NOT match our subnet. Ignoring.",
                  in_un32Address);
    return false;
}

} // namespace

bool DuzGwLibHasLocalAddress(const DuzGwLibContext* in_pContext)
{
    return in_pContext->aun32LocalAddresses[0] != 0 || in_pContext->aun32LocalAddresses[1] != 0;
}

bool DuzGwLibIsAllowedNetwork(const DuzGwLibContext* in_pContext, std::uint32_t in_un32Address)
{
    const std::vector<DuzGwSubnet>& Subnets = in_pContext->AllowedSubnets;
    const bool fListed = std::ranges::any_of(Subnets, [in_un32Address](const DuzGwSubnet& Subnet) {
        return Subnet.un32Subnet != 0 && Subnet.un32Subnet == (in_un32Address & Subnet.un32Netmask);
    });
    return Subnets.empty() || fListed != in_pContext->Params.fNegateAllowedSubnets;
}

bool DuzGwLibAcceptSource(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address, bool* out_pfGw0)
{
    *out_pfGw0 = true;
    if (in_pContext->Params.fLocalLoopbackOnly) {
        DuzGwLibTrace(in_pContext, 1, "DuzGwLibDiscoverThread: Only local loopback are allowed ");
        return in_un32Address == DUZ_GW_LOOPBACK;
    }
    if (!DuzGwLibHasLocalAddress(in_pContext) && DuzGwLibIsAllowedNetwork(in_pContext, in_un32Address))
        return true;
    if (AcceptExtraAddress(in_pContext, in_un32Address, out_pfGw0))
        return true;
    if (in_pContext->Params.fDisableAutoDiscovery) {
        DuzGwLibTrace(in_pContext, 1,
                      "DuzGwLibDiscoverThread: Ignoring packet from 0x%08X (Auto Discovery disabled).",
                      in_un32Address);
        return false;
    }
    return AcceptNeighbour(in_pContext, in_un32Address, out_pfGw0);
}
