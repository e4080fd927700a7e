// There is no gateway library in this build: no instance is ever made, so nobody is found on a network.
// Everything within this host works.
#include "Gateway.h"

#include "LibContext.h"
#include "utillib/DuzText.h"

#include <ifaddrs.h>
#include <net/if.h>
#include <netinet/in.h>
#include <unistd.h>

#include <algorithm>
#include <new>

namespace {

constexpr std::uint16_t DEFAULT_PORT = 12358;

std::uint64_t MakeHostId(DUZ_LIB_HANDLE hLib)
{
    std::uint32_t un32Address = DuzFirstLocalAddress();
    if (un32Address == 0) {
        DUZ_LOG_ERR(hLib, "DuzGatewayLibInit: Failed to get local IP, can't generate unique host id!!!\n");
        un32Address = DUZ_RAND();
    }
    return (std::uint64_t{un32Address} << 32) | static_cast<std::uint32_t>(getpid());
}

} // namespace

std::uint32_t DuzFirstLocalAddress()
{
    ifaddrs* pInterfaces = nullptr;
    if (getifaddrs(&pInterfaces) != 0)
        return 0;
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> owner(pInterfaces, freeifaddrs);
    for (const ifaddrs* p = pInterfaces; p; p = p->ifa_next)
        if (p->ifa_addr && p->ifa_addr->sa_family == AF_INET && !(p->ifa_flags & IFF_LOOPBACK))
            return LoadBe32(&reinterpret_cast<const sockaddr_in*>(p->ifa_addr)->sin_addr);
    return 0;
}

DUZ_RESULT DuzExtraGatewaysReplace(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32Count,
                                   const _DUZ_EXTRA_GW_ADDR* in_paEntries)
{
    DuzExtraGateways copy;
    if (in_un32Count > 0 && in_paEntries) {
        copy.aEntries.reset(new (std::nothrow) _DUZ_EXTRA_GW_ADDR[in_un32Count]);
        if (!copy.aEntries)
            return DUZ_RESULT_API_NOT_ENOUGH_MEMORY;
        std::copy_n(in_paEntries, in_un32Count, copy.aEntries.get());
        copy.un32Count = in_un32Count;
    }
    std::swap(in_hLib->Network.ExtraGateways, copy);
    in_hLib->Params.paExtraGwAddr = in_hLib->Network.ExtraGateways.aEntries.get();
    in_hLib->Params.un32NbExtraGwAddr = in_hLib->Network.ExtraGateways.un32Count;
    return DUZ_RESULT_API_OK;
}

void DuzExtraGatewaysCompletePorts(DUZ_LIB_HANDLE in_hLib)
{
    const _DUZ_LIB_PARAMS& params = in_hLib->Params;
    for (std::uint32_t i = 0; i < params.un32NbExtraGwAddr; ++i) {
        std::uint16_t& un16Port = params.paExtraGwAddr[i].un16Port;
        if (un16Port == 0)
            un16Port = params.aun16GwPorts[0];
        else if (params.fExtraGwLibPortOnly && un16Port != params.aun16GwPorts[0])
            un16Port = 0;
    }
}

DUZ_RESULT DuzIpAddressesPrepare(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams)
{
    DuzNetwork& network = in_hLib->Network;
    if (io_pParams->aun16GwPorts[0] == 0)
        io_pParams->aun16GwPorts[0] = DEFAULT_PORT;
    network.un16Port = io_pParams->aun16GwPorts[0];
    Snprintf(network.szLocalGw0, sizeof(network.szLocalGw0), "%.63s", io_pParams->szGwAddress0);
    Snprintf(network.szLocalGw1, sizeof(network.szLocalGw1), "%.63s", io_pParams->szGwAddress1);
    network.fLocalGw0Resolved = network.fLocalGw1Resolved = true;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzIpAddressesUpdate(DUZ_LIB_HANDLE)
{
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzGatewayLibInit(DUZ_LIB_HANDLE in_hLib)
{
    if (in_hLib->Network.un64HostId == 0)
        in_hLib->Params.un64HostId = in_hLib->Network.un64HostId = MakeHostId(in_hLib);
    if (!in_hLib->Params.fDisableAdapterComm || in_hLib->Params.fEnableHostComm)
        DUZ_LOG_TRC(in_hLib, 9, "There is no gateway in this build: no peer will be found\n");
    return DUZ_RESULT_API_OK;
}

void DuzGatewayLibUninit(DUZ_LIB_HANDLE) {}

DUZ_RESULT DuzGatewayEnable(DUZ_LIB_HANDLE, DuzGatewayKind, bool)
{
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzGatewaySetParam(DUZ_LIB_HANDLE, DuzGatewayKind)
{
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzGatewayGetPeerRedundancy(DUZ_LIB_HANDLE, const _DUZ_PEER_CONTEXT*,
                                       _DUZ_NETWORK_REDUNDANCY_PARAMETERS*)
{
    return DUZ_RESULT_API_NOT_FOUND;
}

DUZ_RESULT DuzGatewaySetPeerRedundancy(DUZ_LIB_HANDLE, const _DUZ_PEER_CONTEXT*,
                                       const _DUZ_NETWORK_REDUNDANCY_PARAMETERS*)
{
    return DUZ_RESULT_API_OK;
}

void DuzGatewayDiscoverNow(DUZ_LIB_HANDLE) {}

void DuzGatewayPoll(DUZ_LIB_HANDLE) {}
