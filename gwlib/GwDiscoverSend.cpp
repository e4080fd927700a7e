// What an instance asks on its networks, and how it introduces itself.
#include "GwDiscover.h"
#include "GwSockets.h"

#include <sys/socket.h>

#include <cctype>
#include <cerrno>
#include <cstring>
#include <optional>

namespace {

int SocketOf(const DuzGwLibContext* in_pContext, std::size_t in_Path)
{
    const DuzGwFd& PollSocket = in_pContext->PollSockets[in_Path];
    return (PollSocket.IsOpen() ? PollSocket : in_pContext->UdpSockets[0]).Get();
}

std::optional<std::size_t> PathOfInterface(const DuzGwLibContext* in_pContext, std::uint32_t in_un32Address)
{
    if (!DuzGwLibHasLocalAddress(in_pContext))
        return DuzGwLibIsAllowedNetwork(in_pContext, in_un32Address) ? std::optional<std::size_t>(0)
                                                                     : std::nullopt;
    for (const std::size_t path : {1u, 0u}) {
        if (in_un32Address == in_pContext->aun32LocalAddresses[path])
            return path;
    }
    return std::nullopt;
}

bool IsNamed(const _DUZ_GW_EXTRA_ADDR& in_Entry)
{
    return !std::isdigit(static_cast<unsigned char>(in_Entry.szFirst[0]));
}

void SendAreYou(DuzGwLibContext* in_pContext, const _DUZ_GW_EXTRA_ADDR& in_Entry, std::size_t in_Path,
                std::uint32_t in_un32Address, bool in_fForced)
{
    _DUZ_GW_ARE_YOU areYou{};
    areYou.un32Id = in_pContext->Params.un32GwDiscoverySpecificId;
    areYou.fForced = in_fForced;
    std::memcpy(areYou.szHostName, in_Entry.szFirst, strnlen(in_Entry.szFirst, sizeof(in_Entry.szFirst)));
    std::memcpy(areYou.szApplicationName, in_Entry.szSecond,
                strnlen(in_Entry.szSecond, sizeof(in_Entry.szSecond)));
    DuzGwLibSendDatagram(in_pContext, in_Path, in_un32Address, in_Entry.un16Port, &areYou, sizeof(areYou));
}

void ProbeNetwork(DuzGwLibContext* in_pContext, std::size_t in_Path, std::uint32_t in_un32Broadcast,
                  bool in_fForced)
{
    DuzGwLibTrace(in_pContext, 4, "DuzGwLibForceDiscoverInternal: Sending 'who is there' to 0x%08X...",
                  in_un32Broadcast);
    for (const std::uint16_t un16Port : in_pContext->Params.aun16UdpPorts) {
        if (un16Port == 0 || in_pContext->Params.fDisableAutoDiscovery)
            continue;
        DuzGwLibSendWhoIsThere(in_pContext, in_Path, in_un32Broadcast, un16Port);
        DuzGwLibAdvertise(in_pContext, true, in_un32Broadcast, un16Port, in_Path == 0);
    }
    for (const _DUZ_GW_EXTRA_ADDR& Entry : in_pContext->ExtraAddresses) {
        if (IsNamed(Entry) && Entry.un16Port != 0)
            SendAreYou(in_pContext, Entry, in_Path, in_un32Broadcast, in_fForced);
    }
}

void TraceInterfaces(DuzGwLibContext* in_pContext)
{
    const DuzGwInterfaces& Interfaces = in_pContext->Interfaces;
    DuzGwLibTrace(in_pContext, 4, "DuzGwLibForceDiscoverInternal: Listing local IP interfaces...");
    DuzGwLibTrace(in_pContext, 4,
                  "DuzGwLibForceDiscoverInternal: Found %u local IP interfaces:", Interfaces.un32Count);
    for (std::uint32_t i = 0; i < Interfaces.un32Count; ++i) {
        char szAddress[64];
        char szNetmask[64];
        char szBroadcast[64];
        DuzGwLibAddressText(Interfaces.aun32Addresses[i], szAddress);
        DuzGwLibAddressText(Interfaces.aun32Netmasks[i], szNetmask);
        DuzGwLibAddressText(Interfaces.aun32Broadcasts[i], szBroadcast);
        DuzGwLibTrace(in_pContext, 4, "DuzGwLibForceDiscoverInternal:     %2u: %s, mask %s, broadcast %s", i,
                      szAddress, szNetmask, szBroadcast);
    }
}

} // namespace

bool DuzGwLibSendDatagram(DuzGwLibContext* in_pContext, std::size_t in_Path, std::uint32_t in_un32Address,
                          std::uint16_t in_un16Port, const void* in_pBytes, std::size_t in_Size)
{
    const sockaddr_in address = DuzGwLibSocketAddress(in_un32Address, in_un16Port);
    return sendto(SocketOf(in_pContext, in_Path), in_pBytes, in_Size, MSG_DONTWAIT,
                  reinterpret_cast<const sockaddr*>(&address), sizeof(address)) >= 0;
}

void DuzGwLibSendWhoIsThere(DuzGwLibContext* in_pContext, std::size_t in_Path, std::uint32_t in_un32Address,
                            std::uint16_t in_un16Port)
{
    const _DUZ_GW_WHO_IS_THERE whoIsThere{in_pContext->Params.un32GwDiscoveryId};
    DuzGwLibSendDatagram(in_pContext, in_Path, in_un32Address, in_un16Port, &whoIsThere, sizeof(whoIsThere));
}

DUZ_RESULT DuzGwLibAdvertise(DuzGwLibContext* in_pContext, bool in_fAnnounce, std::uint32_t in_un32Address,
                             std::uint16_t in_un16Port, bool in_fGw0)
{
    if (!in_pContext->Params.fWaitConnections || in_pContext->fDisabled)
        return DUZ_RESULT_OK;
    const std::size_t path = in_fGw0 ? 0 : 1;
    bool fSent = false;
    if (in_pContext->Params.fDetectAdapters) {
        DuzGwLibTrace(in_pContext, 4, "DuzGwLibAdvertise: Sending our adapter info to 0x%08X",
                      in_un32Address);
        fSent = DuzGwLibSendDatagram(in_pContext, path, in_un32Address, in_un16Port,
                                     &in_pContext->OwnAdapterRecord, sizeof(in_pContext->OwnAdapterRecord));
    } else {
        DuzGwLibTrace(in_pContext, 6, "DuzGwLibAdvertise: Sending our host info to 0x%08X", in_un32Address);
        _DUZ_GW_HOST_RECORD record = in_pContext->OwnHostRecord;
        record.un8Kind = in_fAnnounce ? DUZ_GW_HOST_RECORD_ANNOUNCE : DUZ_GW_HOST_RECORD_REPLY;
        fSent = DuzGwLibSendDatagram(in_pContext, path, in_un32Address, in_un16Port, &record, sizeof(record));
    }
    if (fSent)
        return DUZ_RESULT_OK;
    const int nErrno = errno;
    char szAddress[64];
    DuzGwLibAddressText(in_un32Address, szAddress);
    DuzGwLibErrnoError(in_pContext, nErrno, "DuzGwLibAdvertise: sendto( %d, %s:%u ) failed",
                       SocketOf(in_pContext, path), szAddress, in_un16Port);
    return DUZ_RESULT_FAIL;
}

DUZ_RESULT DuzGwLibForceDiscoverInternal(DuzGwLibContext* in_pContext, bool in_fForced,
                                         bool in_fProbeInterfaces)
{
    DuzGwLibRefreshInterfaces(in_pContext);
    TraceInterfaces(in_pContext);
    const DuzGwInterfaces& Interfaces = in_pContext->Interfaces;
    for (std::uint32_t i = 0; in_fProbeInterfaces && i < Interfaces.un32Count; ++i) {
        if (const auto path = PathOfInterface(in_pContext, Interfaces.aun32Addresses[i]))
            ProbeNetwork(in_pContext, *path, Interfaces.aun32Broadcasts[i], in_fForced);
    }
    for (const std::size_t path : {0u, 1u}) {
        for (const _DUZ_GW_EXTRA_ADDR& Entry : in_pContext->ExtraAddresses) {
            const std::uint32_t un32Address = path == 0 ? Entry.un32Gw0Address : Entry.un32Gw1Address;
            if (IsNamed(Entry) || Entry.un16Port == 0 || un32Address == 0 || un32Address == 0xFFFFFFFF)
                continue;
            DuzGwLibSendWhoIsThere(in_pContext, path, un32Address, Entry.un16Port);
            DuzGwLibAdvertise(in_pContext, true, un32Address, Entry.un16Port, path == 0);
        }
    }
    in_pContext->fRediscover = in_pContext->fRediscoverInterfaces = false;
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibForceDiscover(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    const DuzGwGuard guard(in_hGwLib);
    return DuzGwLibForceDiscoverInternal(in_hGwLib, true, true);
}
