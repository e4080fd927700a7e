// What a peer's info record changes: who the peer is, where it is, and who connects to whom.
#include "GwContext.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

namespace {

// From these builds on, peers answer polls over TCP, and use one socket for both directions.
constexpr std::uint32_t FIRST_TCP_POLL_BUILD = 800;
constexpr std::uint32_t LAST_SEPARATE_SOCKETS_BUILD = 0x00540001;
constexpr std::uint32_t ONE_ADDRESS_VERSION = 1; // of the record

template <typename Record> void Store(const Record& in_Record, Record& out_Stored, DuzGwPeer& io_Peer)
{
    const std::uint8_t un8Before = out_Stored.un8One;
    out_Stored = in_Record;
    if (out_Stored.un8One == 0)
        out_Stored.un8One = un8Before;
    io_Peer.Paths[0].pszAddress = out_Stored.Params.szIpAddress0;
    io_Peer.Paths[1].pszAddress = out_Stored.Params.szIpAddress1;
    io_Peer.un16TcpPort = static_cast<std::uint16_t>(out_Stored.un32TcpPort);
    io_Peer.un16ReceiveWindow = 0xFFFF;
    io_Peer.un32Build = out_Stored.Params.un32BuildNumber;
    io_Peer.fTcpPolled = io_Peer.un32Build >= FIRST_TCP_POLL_BUILD;
}

void StoreAdapterRecord(const _DUZ_GW_ADAPTER_RECORD& in_Record, DuzGwPeer& io_Peer)
{
    Store(in_Record, io_Peer.AdapterRecord, io_Peer);
    _DUZ_GW_ADAPTER_PARAMS& Params = io_Peer.AdapterRecord.Params;
    if (Params.un32FormatVersion == ONE_ADDRESS_VERSION)
        Params.szIpAddress1[0] = '\0';
    io_Peer.strName = Params.szSerialNumber;
    io_Peer.un8Capability0 = static_cast<std::uint8_t>(Params.un32Capability0);
    io_Peer.un8Capability1 = static_cast<std::uint8_t>(Params.un32Capability1);
    io_Peer.fUdpPolled = io_Peer.fTcpPolled;
}

void StoreHostRecord(const _DUZ_GW_HOST_RECORD& in_Record, std::uint32_t in_un32SourceAddress,
                     DuzGwPeer& io_Peer)
{
    Store(in_Record, io_Peer.HostRecord, io_Peer);
    _DUZ_GW_HOST_PARAMS& Params = io_Peer.HostRecord.Params;
    io_Peer.strName = std::string(Params.szHostName) + '.' + Params.szApplicationName;
    io_Peer.un8Capability0 = io_Peer.un8Capability1 = 1;
    io_Peer.fUdpPolled = true;
    io_Peer.fAddressFromSource =
        DuzGwLibAddressOf(Params.szIpAddress0) == 0 && DuzGwLibAddressOf(Params.szIpAddress1) == 0;
    if (io_Peer.fAddressFromSource)
        DuzGwLibAddressText(in_un32SourceAddress, Params.szIpAddress0);
}

// A peer without an address of its own is known by the one that it was first heard from. What it sends from
// others would make it move to and fro.
bool IsFromOtherAddress(const DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer,
                        std::uint32_t in_un32SourceAddress)
{
    const std::uint32_t un32Known = in_Peer.Paths[0].un32Address;
    return in_Peer.fAddressFromSource && in_un32SourceAddress != un32Known &&
           !(un32Known == DUZ_GW_LOOPBACK && DuzGwLibIsOwnAddress(in_pContext, in_un32SourceAddress));
}

// Adapters are numbered; two letters stand before the number.
std::uint32_t NumberOfAdapter(const char* in_pszSerialNumber)
{
    const std::size_t letters = std::min<std::size_t>(std::strlen(in_pszSerialNumber), 2);
    return static_cast<std::uint32_t>(std::strtoul(in_pszSerialNumber + letters, nullptr, 10));
}

// Both sides come to opposite results, so exactly one of them connects.
DuzGwCnxMode ChooseCnxMode(DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer)
{
    const _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    const bool fAdapter = Params.fDetectAdapters;
    const bool fTrace = in_Peer.CnxMode == DuzGwCnxMode::Undecided;
    const char* const pszName = in_Peer.strName.c_str();
    if (fAdapter && !Params.fWaitConnections)
        return DuzGwCnxMode::Out;
    if (in_Peer.un32Build <= LAST_SEPARATE_SOCKETS_BUILD) {
        if (fTrace)
            DuzGwLibTrace(in_pContext, 6, "Remote '%s' DOES NOT %s combined sockets mode\n", pszName,
                          fAdapter ? "support" : "supports");
        return DuzGwCnxMode::Separate;
    }
    const std::uint64_t un64Own =
        fAdapter ? NumberOfAdapter(Params.AdapterGwParams.szSerialNumber) : Params.HostGwParms.HostId();
    const std::uint64_t un64Peers = fAdapter ? NumberOfAdapter(in_Peer.AdapterRecord.Params.szSerialNumber)
                                             : in_Peer.HostRecord.Params.HostId();
    const bool fOut = un64Own > un64Peers;
    if (fTrace) {
        const int nDigits = fAdapter ? 8 : 16;
        DuzGwLibTrace(in_pContext, 6, "Remote '%s' supports combined sockets mode\n", pszName);
        DuzGwLibTrace(in_pContext, 6, "Remote '%s' CnxMode is %s (0x%0*llX %c 0x%0*llX)\n", pszName,
                      fOut ? "OUT" : "IN", nDigits, static_cast<unsigned long long>(un64Own),
                      fOut ? '>' : '<', nDigits, static_cast<unsigned long long>(un64Peers));
    }
    return fOut ? DuzGwCnxMode::Out : DuzGwCnxMode::In;
}

void ReportForeignAddress(DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer,
                          std::uint32_t in_un32SourceAddress)
{
    char szSource[64];
    DuzGwLibAddressText(in_un32SourceAddress, szSource);
    std::string strConfigured;
    for (const DuzGwPath& Path : in_Peer.Paths) {
        if (Path.un32Address == 0)
            continue;
        char szAddress[64];
        char szText[160];
        DuzGwLibAddressText(Path.un32Address, szAddress);
        Snprintf(szText, sizeof(szText), "%s%s (%s,0x%08X)", strConfigured.empty() ? "" : " or ", szAddress,
                 Path.pszAddress, Path.un32Address);
        strConfigured += szText;
    }
    const bool fLocal =
        in_un32SourceAddress == DUZ_GW_LOOPBACK || DuzGwLibIsOwnAddress(in_pContext, in_un32SourceAddress);
    DuzGwLibError(in_pContext,
                  "ERROR. Probably bad IP config on %s %s (%u).\n"
                  "       Received packet from IP %s, but host lib configured to use %s\n"
                  "       Please validate and fix IP configuration.\n",
                  fLocal ? "local host with application" : "remote host", in_Peer.strName.c_str(),
                  in_Peer.fAddressFromSource ? 1u : 0u, szSource, strConfigured.c_str());
}

// The peer lives, and can be reached on the path that its record came from.
void NoteLife(DuzGwLibContext* in_pContext, std::uint32_t in_un32SourceAddress,
              std::uint16_t in_un16SourcePort, DuzGwPeer& io_Peer)
{
    const auto pPath = std::ranges::find(io_Peer.Paths, in_un32SourceAddress, &DuzGwPath::un32Address);
    if (pPath == io_Peer.Paths.end()) {
        if (!in_pContext->Params.fDetectAdapters)
            ReportForeignAddress(in_pContext, io_Peer, in_un32SourceAddress);
        return;
    }
    pPath->un64LastHeardMs = DuzGetClock64();
    if (!pPath->IsTxOpen()) {
        io_Peer.un64LastConnectMs = 0;
        DuzGwLibWakeConnectThread(in_pContext);
    }
    if (in_un16SourcePort != 0)
        pPath->un16UdpPort = in_un16SourcePort;
}

} // namespace

DUZ_RESULT DuzGwLibUpdatePeer(DuzGwLibContext* in_pContext, const void* in_pRecord,
                              std::uint32_t* io_pun32SourceAddress, std::uint16_t in_un16SourcePort,
                              DuzGwPeer* in_pPeer)
{
    DuzGwPeer& Peer = *in_pPeer;
    DuzGwLibTrace(in_pContext, 2, "DuzGwLibUpdatePeer: 0x%08X (%s)...", Peer.hPeer, Peer.strName.c_str());
    DuzGwLibRefreshInterfaces(in_pContext);
    if (in_pContext->Params.fDetectAdapters) {
        StoreAdapterRecord(*static_cast<const _DUZ_GW_ADAPTER_RECORD*>(in_pRecord), Peer);
    } else {
        const auto& Record = *static_cast<const _DUZ_GW_HOST_RECORD*>(in_pRecord);
        if (IsFromOtherAddress(in_pContext, Peer, *io_pun32SourceAddress)) {
            DuzGwLibTrace(in_pContext, 2,
                          "Ignoring packets from host %s.%s, from IP 0x%08X (this gw is IP 0x%08X)\n",
                          Record.Params.szHostName, Record.Params.szApplicationName, *io_pun32SourceAddress,
                          Peer.Paths[0].un32Address);
            return DUZ_RESULT_OK;
        }
        StoreHostRecord(Record, *io_pun32SourceAddress, Peer);
    }

    for (DuzGwPath& Path : Peer.Paths)
        Path.un32Address = DuzGwLibAddressOf(Path.pszAddress);
    if (DuzGwLibUseLoopbackIfLocal(in_pContext, &Peer))
        *io_pun32SourceAddress = DUZ_GW_LOOPBACK;
    // Whose connection it is doesn't change while there is one.
    if (Peer.IsIdle())
        Peer.CnxMode = ChooseCnxMode(in_pContext, Peer);
    NoteLife(in_pContext, *io_pun32SourceAddress, in_un16SourcePort, Peer);
    return DUZ_RESULT_OK;
}
