// This host's interfaces: one list for the process, of which every instance keeps a copy.
#include "GwContext.h"

#include <ifaddrs.h>
#include <netinet/in.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <span>

namespace {

std::mutex g_IpInterfaceMutex; // guards what follows
DuzGwInterfaces g_Interfaces;
std::uint32_t g_un32NbUsers = 0; // libraries of this process that are open

std::uint32_t AddressOf(const sockaddr* in_pAddress)
{
    return LoadBe32(&reinterpret_cast<const sockaddr_in*>(in_pAddress)->sin_addr);
}

bool IsUsable(std::uint32_t in_un32Address, std::uint32_t in_un32Netmask)
{
    const std::uint32_t un32FirstOctet = in_un32Address >> 24;
    return un32FirstOctet >= 1 && un32FirstOctet <= 223 && in_un32Netmask != 0 &&
           (in_un32Address | in_un32Netmask) != 0xFFFFFFFF && in_un32Address != DUZ_GW_LOOPBACK - 1 &&
           in_un32Address != DUZ_GW_LOOPBACK;
}

void CopyTo(std::span<const std::uint32_t> in_From, std::uint32_t* out_aun32To)
{
    if (out_aun32To)
        std::ranges::copy(in_From, out_aun32To);
}

} // namespace

DUZ_RESULT DUZGetIpInterfacesInit()
{
    {
        const std::lock_guard lock(g_IpInterfaceMutex);
        ++g_un32NbUsers;
    }
    return DUZGetIpInterfacesRefresh();
}

DUZ_RESULT DUZGetIpInterfacesRefresh()
{
    ifaddrs* pFirst = nullptr;
    if (getifaddrs(&pFirst) != 0)
        return DUZ_RESULT_FAIL;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> All(pFirst, freeifaddrs);

    DuzGwInterfaces found;
    for (const ifaddrs* pEach = pFirst; pEach && found.un32Count < DUZ_GW_MAX_INTERFACES;
         pEach = pEach->ifa_next) {
        if (!pEach->ifa_name || !*pEach->ifa_name || !pEach->ifa_addr || !pEach->ifa_netmask ||
            pEach->ifa_addr->sa_family != AF_INET)
            continue;
        const std::uint32_t un32Address = AddressOf(pEach->ifa_addr);
        const std::uint32_t un32Netmask = AddressOf(pEach->ifa_netmask);
        if (!IsUsable(un32Address, un32Netmask))
            continue;
        found.aun32Addresses[found.un32Count] = un32Address;
        found.aun32Netmasks[found.un32Count] = un32Netmask;
        // Not what the system says: an interface set up without a broadcast address reports its own address.
        found.aun32Broadcasts[found.un32Count] = un32Address | ~un32Netmask;
        ++found.un32Count;
    }
    const std::lock_guard lock(g_IpInterfaceMutex);
    if (g_un32NbUsers == 0)
        return DUZ_RESULT_INVALID_STATE;
    g_Interfaces = found;
    return DUZ_RESULT_OK;
}

void DUZGetIpInterfacesUninit()
{
    const std::lock_guard lock(g_IpInterfaceMutex);
    if (g_un32NbUsers > 0 && --g_un32NbUsers == 0)
        g_Interfaces.un32Count = 0;
}

DUZ_RESULT DUZGetIpInterfaces(std::uint32_t* io_pun32Count, std::uint32_t* out_aun32Addresses,
                              std::uint32_t* out_aun32Broadcasts, std::uint32_t* out_aun32Netmasks)
{
    if (!io_pun32Count)
        return DUZ_RESULT_NULL_PARAM;
    const std::lock_guard lock(g_IpInterfaceMutex);
    if (g_un32NbUsers == 0)
        return DUZ_RESULT_INVALID_STATE;
    if (!out_aun32Addresses) {
        *io_pun32Count = g_Interfaces.un32Count;
        return DUZ_RESULT_OK;
    }
    *io_pun32Count = std::min(*io_pun32Count, g_Interfaces.un32Count);
    CopyTo(std::span(g_Interfaces.aun32Addresses).first(*io_pun32Count), out_aun32Addresses);
    CopyTo(std::span(g_Interfaces.aun32Broadcasts).first(*io_pun32Count), out_aun32Broadcasts);
    CopyTo(std::span(g_Interfaces.aun32Netmasks).first(*io_pun32Count), out_aun32Netmasks);
    return DUZ_RESULT_OK;
}

void DuzGwLibRefreshInterfaces(DuzGwLibContext* in_pContext)
{
    DuzGwInterfaces& Interfaces = in_pContext->Interfaces;
    Interfaces.un32Count = DUZ_GW_MAX_INTERFACES;
    if (DuzFailed(DUZGetIpInterfaces(&Interfaces.un32Count, Interfaces.aun32Addresses.data(),
                                     Interfaces.aun32Broadcasts.data(), Interfaces.aun32Netmasks.data())))
        Interfaces.un32Count = 0;
}

bool DuzGwLibIsOwnAddress(const DuzGwLibContext* in_pContext, std::uint32_t in_un32Address)
{
    const DuzGwInterfaces& Interfaces = in_pContext->Interfaces;
    const auto Addresses = std::span(Interfaces.aun32Addresses).first(Interfaces.un32Count);
    return std::ranges::find(Addresses, in_un32Address) != Addresses.end();
}
