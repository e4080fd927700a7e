// This host's own address on each of the two networks: from the parameters, the environment, the interfaces,
// or, when nobody configured any, from the first peers.
#include "GatewayTexts.h"
#include "LibContext.h"
#include "hostlib/DuzGwAddr.h"
#include "utillib/DuzText.h"

#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>
#include <span>

namespace {

constexpr std::uint16_t DEFAULT_PORT = 12358;
constexpr std::uint32_t ENV_SIZE = 1024;
constexpr std::uint32_t IP_NONE = 0xFFFFFFFF;
constexpr const char* LOOPBACK = "127.0.0.1";

struct Interface {
    std::uint32_t un32Address;
    std::uint32_t un32Netmask;
};

DUZ_RESULT GetInterfaces(std::vector<Interface>& interfaces)
{
    std::array<std::uint32_t, DUZ_GW_MAX_INTERFACES> aun32Addresses{};
    std::array<std::uint32_t, DUZ_GW_MAX_INTERFACES> aun32Netmasks{};
    std::uint32_t un32Count = DUZ_GW_MAX_INTERFACES;
    const DUZ_RESULT result =
        DUZGetIpInterfaces(&un32Count, aun32Addresses.data(), nullptr, aun32Netmasks.data());
    if (DuzFailed(result))
        return result;
    for (std::uint32_t i = 0; i < un32Count; ++i)
        interfaces.push_back({aun32Addresses[i], aun32Netmasks[i]});
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT LogNoInterfaces(DUZ_LIB_HANDLE hLib, DUZ_RESULT result)
{
    DUZ_LOG_ERR(hLib, "%s, result 0x%08X\n", "ERROR: Host library could not get list of local IP addresses!",
                result);
    return result;
}

// Empty for no address and for "any".
template <std::size_t Size> void SetAddressText(char (&szText)[Size], std::uint32_t un32Address)
{
    if (un32Address == 0 || un32Address == IP_NONE)
        szText[0] = '\0';
    else
        Snprintf(szText, Size, "%u.%u.%u.%u", un32Address >> 24, un32Address >> 16 & 0xFF,
                 un32Address >> 8 & 0xFF, un32Address & 0xFF);
}

// What is wanted may be an interface's own address or that of its subnet.
bool FindWanted(const std::vector<Interface>& interfaces, std::uint32_t& un32Wanted)
{
    for (const Interface& interface : interfaces) {
        if (interface.un32Address != un32Wanted &&
            (interface.un32Address & interface.un32Netmask) != un32Wanted)
            continue;
        un32Wanted = interface.un32Address;
        return true;
    }
    return false;
}

std::uint32_t FromEnvironment(std::initializer_list<const char*> names)
{
    char szValue[ENV_SIZE];
    for (const char* const pszName : names)
        if (DuzGetEnv(pszName, szValue, sizeof(szValue)))
            return *szValue >= '0' && *szValue <= '9' ? DUZ_INET_ADDR(szValue) : IP_NONE;
    return IP_NONE;
}

std::uint32_t DuzGetLocalIpAddrToUse(const _DUZ_LIB_PARAMS& params, bool fGw0)
{
    if (const char* const pszAddress = fGw0 ? params.szGwAddress0 : params.szGwAddress1; *pszAddress)
        return DUZ_INET_ADDR(pszAddress);
    return fGw0 ? FromEnvironment({"DUZ_GW_ADDRESS", "DUZ_GW_ADDRESS_0"})
                : FromEnvironment({"DUZ_GW_ADDRESS_1"});
}

// "Any" address: each network that wants one gets an interface that no other one has.
void ChooseAny(const std::vector<Interface>& interfaces, std::uint32_t& un32Wanted0,
               std::uint32_t& un32Wanted1)
{
    for (const Interface& interface : interfaces) {
        if (un32Wanted0 != 0 && un32Wanted1 != 0)
            return;
        if (interface.un32Address == un32Wanted0 || interface.un32Address == un32Wanted1)
            continue;
        (un32Wanted0 == 0 ? un32Wanted0 : un32Wanted1) = interface.un32Address;
    }
}

std::uint16_t PortFromEnvironment(DUZ_LIB_HANDLE hLib)
{
    char szValue[ENV_SIZE];
    if (!DuzGetEnv("DUZ_GW_PORT", szValue, sizeof(szValue)))
        return DEFAULT_PORT;
    const auto un16Port = static_cast<std::uint16_t>(std::strtoul(szValue, nullptr, 0));
    if (un16Port != 0)
        return un16Port;
    DUZ_LOG_ERR(hLib, "WARNING: DUZLibrary invalid DUZ_GW_PORT specified (%s). Will use default (%d)\n",
                szValue, DEFAULT_PORT);
    return DEFAULT_PORT;
}

void ReadExtraGateways(DUZ_LIB_HANDLE hLib)
{
    char szValue[ENV_SIZE];
    if (!DuzGetEnv("DUZ_GW_REMOTE_ADDR", szValue, sizeof(szValue)))
        return;
    char szError[DUZ_GW_ADDR_ERROR_SIZE];
    std::uint32_t un32Count = 0;
    if (DuzFailed(DUZParseExtraGwAddr(szValue, &un32Count, nullptr, szError)))
        DUZ_LOG_ERR(hLib, "%s\n", szError);
    DuzExtraGateways& Extra = hLib->Network.EnvironmentDefault;
    un32Count = std::min(un32Count, DUZ_MAX_EXTRA_GW_ADDR);
    Extra.aEntries.reset(un32Count > 0 ? new (std::nothrow) _DUZ_EXTRA_GW_ADDR[un32Count] : nullptr);
    Extra.un32Count = Extra.aEntries ? un32Count : 0;
    if (Extra.aEntries)
        (void)DUZParseExtraGwAddr(szValue, &Extra.un32Count, Extra.aEntries.get(), szError);
}

// By the name of this host, for one without an interface.
std::uint32_t AddressOfHostName(DUZ_LIB_HANDLE hLib)
{
    char szName[128] = "";
    if (gethostname(szName, sizeof(szName) - 1) != 0) {
        DUZ_LOG_ERR(hLib, "DuzGatewayLibInit: Failed to get local IP address (gethostname failed)!\n");
        return 0;
    }
    addrinfo hints{};
    hints.ai_family = AF_INET;
    addrinfo* pFound = nullptr;
    if (getaddrinfo(szName, nullptr, &hints, &pFound) != 0 || !pFound) {
        DUZ_LOG_ERR(
            hLib,
            "DuzGatewayLibInit: Failed to get local IP address - gethostbyname(\"%s\") returned NULL!\n",
            szName);
        return 0;
    }
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> owner(pFound, freeaddrinfo);
    return LoadBe32(&reinterpret_cast<const sockaddr_in*>(pFound->ai_addr)->sin_addr);
}

} // namespace

std::uint32_t DuzFirstLocalAddress()
{
    std::vector<Interface> interfaces;
    (void)GetInterfaces(interfaces);
    return interfaces.empty() ? 0 : interfaces[0].un32Address;
}

std::uint64_t DuzMakeHostId(DUZ_LIB_HANDLE in_hLib)
{
    std::vector<Interface> interfaces;
    (void)GetInterfaces(interfaces);
    std::uint32_t un32Address = interfaces.empty() ? AddressOfHostName(in_hLib) : interfaces[0].un32Address;
    for (const char* const pszLocal : {in_hLib->Network.szLocalGw1, in_hLib->Network.szLocalGw0}) {
        const std::uint32_t un32Local = DUZ_INET_ADDR(pszLocal);
        if (std::ranges::any_of(interfaces, [&](const Interface& i) { return i.un32Address == un32Local; }))
            un32Address = un32Local;
    }
    if (un32Address == 0 || un32Address == INADDR_LOOPBACK) {
        DUZ_LOG_ERR(in_hLib, "DuzGatewayLibInit: Failed to get local IP, can't generate unique host id!!!\n");
        un32Address = DUZ_RAND();
    }
    return (std::uint64_t{un32Address} << 32) | static_cast<std::uint32_t>(getpid());
}

DUZ_RESULT DuzIpAddressesPrepare(DUZ_LIB_HANDLE in_hLib, _DUZ_LIB_PARAMS* io_pParams)
{
    DuzNetwork& Network = in_hLib->Network;
    std::vector<Interface> interfaces;
    if (const DUZ_RESULT result = GetInterfaces(interfaces); DuzFailed(result))
        return LogNoInterfaces(in_hLib, result);

    std::uint32_t un32Wanted0 = DuzGetLocalIpAddrToUse(*io_pParams, true);
    std::uint32_t un32Wanted1 = DuzGetLocalIpAddrToUse(*io_pParams, false);
    ChooseAny(interfaces, un32Wanted0, un32Wanted1);
    Network.fGuessLocal = un32Wanted0 == IP_NONE && un32Wanted1 == IP_NONE;

    const auto Take = [&](std::uint32_t un32Wanted, char(&szParam)[64], char(&szLocal)[64], int nNetwork) {
        const bool fFound = un32Wanted == 0 || un32Wanted == IP_NONE || FindWanted(interfaces, un32Wanted);
        SetAddressText(szParam, un32Wanted);
        SetAddressText(szLocal, fFound ? un32Wanted : 0);
        if (!fFound)
            DUZ_LOG_ERR(in_hLib,
                        "WARNING: DUZ_GW_ADDRESS_%d is set to '%s', which is not an available local IP "
                        "address!)\n",
                        nNetwork, szParam);
        return fFound;
    };
    Network.fLocalGw0Resolved = Take(un32Wanted0, io_pParams->szGwAddress0, Network.szLocalGw0, 0);
    Network.fLocalGw1Resolved = Take(un32Wanted1, io_pParams->szGwAddress1, Network.szLocalGw1, 1);

    const std::uint16_t un16Port = PortFromEnvironment(in_hLib);
    if (io_pParams->aun16GwPorts[0] == 0)
        io_pParams->aun16GwPorts[0] = un16Port;
    Network.un16Port = io_pParams->aun16GwPorts[0];
    ReadExtraGateways(in_hLib);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzIpAddressesUpdate(DUZ_LIB_HANDLE in_hLib)
{
    DuzNetwork& Network = in_hLib->Network;
    if (Network.fGuessLocal) {
        // Every network is searched, also one whose interface comes up late.
        const DUZ_RESULT refreshed = DUZGetIpInterfacesRefresh();
        return DuzFailed(refreshed) ? LogNoInterfaces(in_hLib, refreshed) : DUZ_RESULT_API_OK;
    }
    if (Network.fLocalGw0Resolved && Network.fLocalGw1Resolved)
        return DUZ_RESULT_API_OK;
    std::vector<Interface> interfaces;
    DUZ_RESULT result = DUZGetIpInterfacesRefresh();
    if (!DuzFailed(result))
        result = GetInterfaces(interfaces);
    if (DuzFailed(result))
        return LogNoInterfaces(in_hLib, result);

    const auto Resolve = [&](bool fGw0, bool& fResolved, char(&szParam)[64], char(&szLocal)[64]) {
        std::uint32_t un32Wanted = DuzGetLocalIpAddrToUse(in_hLib->Params, fGw0);
        if (fResolved || !FindWanted(interfaces, un32Wanted))
            return false;
        SetAddressText(szParam, un32Wanted);
        SetAddressText(szLocal, un32Wanted);
        return fResolved = true;
    };
    const bool fGw0 =
        Resolve(true, Network.fLocalGw0Resolved, in_hLib->Params.szGwAddress0, Network.szLocalGw0);
    const bool fGw1 =
        Resolve(false, Network.fLocalGw1Resolved, in_hLib->Params.szGwAddress1, Network.szLocalGw1);
    if (fGw0 || fGw1)
        for (const DuzGatewayKind kind : {DuzGatewayKind::Adapters, DuzGatewayKind::Hosts})
            (void)DuzGatewaySetParam(in_hLib, kind);
    return DUZ_RESULT_API_OK;
}

void DuzHostGuessLocalIPs(DUZ_LIB_HANDLE in_hLib, const char* in_pszPeerAddress0,
                          const char* in_pszPeerAddress1)
{
    if (!*in_pszPeerAddress0 || std::strcmp(in_pszPeerAddress0, LOOPBACK) == 0)
        return;
    std::vector<Interface> interfaces;
    (void)GetInterfaces(interfaces);
    const auto Guess = [&](char(&szLocal)[64], const char* pszPeer) {
        const std::uint32_t un32Peer = DUZ_INET_ADDR(pszPeer);
        if (*szLocal || un32Peer == 0 || un32Peer == IP_NONE)
            return;
        for (const Interface& interface : interfaces)
            if (((interface.un32Address ^ un32Peer) & interface.un32Netmask) == 0)
                SetAddressText(szLocal, interface.un32Address);
    };
    Guess(in_hLib->Network.szLocalGw0, in_pszPeerAddress0);
    if (std::strcmp(in_pszPeerAddress1, LOOPBACK) != 0)
        Guess(in_hLib->Network.szLocalGw1, in_pszPeerAddress1);
}
