// The peers that an instance knows: found, made and taken leave of.
#include "GwContext.h"
#include "GwHandles.h"

#include <algorithm>
#include <cstring>
#include <string>

namespace {

template <typename Predicate>
const std::shared_ptr<DuzGwPeer>& FindPeer(const DuzGwLibContext* in_pContext, Predicate in_Matches)
{
    static const std::shared_ptr<DuzGwPeer> NONE;
    const auto found =
        std::ranges::find_if(in_pContext->Peers, [&](const auto& pPeer) { return in_Matches(*pPeer); });
    return found == in_pContext->Peers.end() ? NONE : *found;
}

// Also finds a peer that is being destroyed: its handle is not free yet.
const std::shared_ptr<DuzGwPeer>& FindHolder(const DuzGwLibContext* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer)
{
    return FindPeer(in_pContext, [in_hPeer](const DuzGwPeer& Peer) { return Peer.hPeer == in_hPeer; });
}

DUZ_RESULT HandleFromName(DuzGwLibContext* in_pContext, const char* in_pszName,
                          DUZ_GW_PEER_HANDLE* out_phPeer)
{
    DuzGwLibBuildPeerHandle(in_pszName, 0, in_pContext->Params.un8PeerHandlesBase, out_phPeer);
    if (DuzGwLibIsHandleStolen(in_pszName, *out_phPeer)) {
        DuzGwLibError(in_pContext, "DuzGwLibCreatePeer: Refusing '%s': Handle 0x%08X is reserved\n",
                      in_pszName, *out_phPeer);
        return DUZ_RESULT_OUT_OF_RESOURCE;
    }
    if (const auto& pHolder = FindHolder(in_pContext, *out_phPeer)) {
        DuzGwLibError(in_pContext, "DuzGwLibCreatePeer: Adapter handle conflict: '%s' with '%s'\n",
                      in_pszName, pHolder->strName.c_str());
        return DUZ_RESULT_OUT_OF_RESOURCE;
    }
    return DUZ_RESULT_OK;
}

DUZ_RESULT ChooseHandle(DuzGwLibContext* in_pContext, const void* in_pRecord, DUZ_GW_PEER_HANDLE* out_phPeer)
{
    if (in_pContext->Params.fDetectAdapters) {
        const auto& Record = *static_cast<const _DUZ_GW_ADAPTER_RECORD*>(in_pRecord);
        return HandleFromName(in_pContext, Record.Params.szSerialNumber, out_phPeer);
    }
    const auto& Record = *static_cast<const _DUZ_GW_HOST_RECORD*>(in_pRecord);
    if (Record.un8HostType != 0)
        return HandleFromName(in_pContext, Record.Params.szHostName, out_phPeer);
    do {
        DuzGwLibBuildPeerHandle(nullptr, in_pContext->un16NextHostPeer++,
                                in_pContext->Params.un8PeerHandlesBase, out_phPeer);
    } while (FindHolder(in_pContext, *out_phPeer));
    return DUZ_RESULT_OK;
}

void TraceCreation(DuzGwLibContext* in_pContext, const void* in_pRecord, DUZ_GW_PEER_HANDLE in_hPeer,
                   std::uint32_t in_un32SourceAddress)
{
    if (in_pContext->Params.fDetectAdapters) {
        const auto& Record = *static_cast<const _DUZ_GW_ADAPTER_RECORD*>(in_pRecord);
        DuzGwLibTrace(in_pContext, 9,
                      "DuzGwLibCreatePeer: (Remote 0%08X) Creating adapter %s for IP 0x%08X...", in_hPeer,
                      Record.Params.szSerialNumber, in_un32SourceAddress);
    } else {
        const auto& Record = *static_cast<const _DUZ_GW_HOST_RECORD*>(in_pRecord);
        DuzGwLibTrace(in_pContext, 9,
                      "DuzGwLibCreatePeer: (Remote 0%08X) Creating host %s.%s for IP 0x%08X...", in_hPeer,
                      Record.Params.szHostName, Record.Params.szApplicationName, in_un32SourceAddress);
    }
}

// Anybody can introduce more peers than there is room for. Those that never came to anything give way; who is
// still there introduces itself again.
bool MakeRoom(DuzGwLibContext* in_pContext)
{
    std::vector<std::shared_ptr<DuzGwPeer>>& Peers = in_pContext->Peers;
    if (Peers.size() < DUZ_GW_MAX_PEERS)
        return true;
    const auto oldest = std::find_if(Peers.rbegin(), Peers.rend(), [](const auto& pPeer) {
        return !pPeer->fReported && pPeer->IsIdle() && pPeer.use_count() == 1;
    });
    if (oldest == Peers.rend())
        return false;
    DuzGwLibDestroyPeer(in_pContext, std::shared_ptr(*oldest));
    return true;
}

} // namespace

DuzGwPeer* DuzGwLibFindPeer(DuzGwLibContext* in_pContext, DUZ_GW_PEER_HANDLE in_hPeer)
{
    const auto& pPeer = FindHolder(in_pContext, in_hPeer);
    return pPeer && !pPeer->fDestroying ? pPeer.get() : nullptr;
}

std::shared_ptr<DuzGwPeer> DuzGwLibFindHostPeerById(DuzGwLibContext* in_pContext, std::uint64_t in_un64HostId)
{
    return FindPeer(in_pContext, [in_un64HostId](const DuzGwPeer& Peer) {
        return Peer.HostRecord.Params.HostId() == in_un64HostId;
    });
}

std::shared_ptr<DuzGwPeer> DuzGwLibFindAdapterPeerBySerialNumber(DuzGwLibContext* in_pContext,
                                                                 const char* in_pszSerialNumber)
{
    return FindPeer(in_pContext, [in_pszSerialNumber](const DuzGwPeer& Peer) {
        return std::strcmp(Peer.AdapterRecord.Params.szSerialNumber, in_pszSerialNumber) == 0;
    });
}

std::shared_ptr<DuzGwPeer> DuzGwLibFindPeerByIp(DuzGwLibContext* in_pContext, std::uint32_t in_un32Address,
                                                bool* out_pfGw0)
{
    const auto& pPeer = FindPeer(in_pContext, [in_un32Address](const DuzGwPeer& Peer) {
        return std::ranges::find(Peer.Paths, in_un32Address, &DuzGwPath::un32Address) != Peer.Paths.end();
    });
    if (pPeer && out_pfGw0)
        *out_pfGw0 = pPeer->Paths[0].un32Address == in_un32Address;
    return pPeer;
}

DUZ_RESULT DuzGwLibCreatePeer(DuzGwLibContext* in_pContext, const void* in_pRecord,
                              std::uint32_t in_un32SourceAddress, std::uint16_t in_un16SourcePort,
                              std::shared_ptr<DuzGwPeer>* out_ppPeer)
{
    out_ppPeer->reset();
    DUZ_GW_PEER_HANDLE hPeer = 0;
    const DUZ_RESULT result = ChooseHandle(in_pContext, in_pRecord, &hPeer);
    if (DuzFailed(result))
        return result;
    // Not reported: the peer's next datagram tries again.
    if (!MakeRoom(in_pContext))
        return DUZ_RESULT_OUT_OF_RESOURCE;
    TraceCreation(in_pContext, in_pRecord, hPeer, in_un32SourceAddress);

    const auto pPeer = std::make_shared<DuzGwPeer>();
    pPeer->hPeer = hPeer;
    pPeer->Redundancy = in_pContext->Params.Redundancy;
    pPeer->un64CreatedMs = DuzGetClock64();
    for (DuzGwPath& Path : pPeer->Paths)
        Path.un64DownSinceMs = pPeer->un64CreatedMs;
    in_pContext->Peers.insert(in_pContext->Peers.begin(), pPeer);
    DuzGwLibUpdatePeer(in_pContext, in_pRecord, &in_un32SourceAddress, in_un16SourcePort, pPeer.get());
    DuzGwLibWakeConnectThread(in_pContext);
    *out_ppPeer = pPeer;
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibDestroyPeer(DuzGwLibContext* in_pContext, const std::shared_ptr<DuzGwPeer>& in_pPeer)
{
    const std::string strName = in_pPeer->strName;
    DuzGwLibTrace(in_pContext, 8, "DuzGwLibDestroyPeer: 0x%08X (%s)...", in_pPeer->hPeer, strName.c_str());
    DuzGwLibTrace(in_pContext, 5, "DuzGwLibDestroyPeer: %s: destroying gw0 rx thread...", strName.c_str());
    DuzGwLibTrace(in_pContext, 5, "DuzGwLibDestroyPeer: %s: destroying Tx thread...", strName.c_str());
    DuzGwLibDisconnectPeer(in_pContext, in_pPeer);
    std::erase(in_pContext->Peers, in_pPeer);
    return DUZ_RESULT_OK;
}
