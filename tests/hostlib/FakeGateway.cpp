#include "FakeGateway.h"

#include "MainLock.h"

#include <cstdio>
#include <span>

struct DuzGwLibContext {
    _DUZ_GW_LIB_PARAMS Params;
};

namespace {

FakeGateway* gpFake = nullptr;

int KindOf(DUZ_GW_LIB_HANDLE hGwLib)
{
    return hGwLib->Params.fDetectAdapters ? 0 : 1;
}

} // namespace

FakeGateway::FakeGateway()
{
    gpFake = this;
}
FakeGateway::~FakeGateway()
{
    gpFake = nullptr;
}

void FakeGateway::Report(DUZ_GW_PEER_HANDLE hPeer, const _DUZ_GW_HOST_RECORD& record, bool fGw0Up,
                         bool fGw1Up, std::uint32_t un32Cause)
{
    const _DUZ_GW_CALLBACKS& Callbacks = apParams[1]->Callbacks;
    Callbacks.pFctUpDownHandler(Callbacks.pContext, hPeer, &record, fGw0Up, fGw1Up, un32Cause);
}

void FakeGateway::Report(DUZ_GW_PEER_HANDLE hPeer, const _DUZ_GW_ADAPTER_RECORD& record, bool fGw0Up,
                         bool fGw1Up, std::uint32_t un32Cause)
{
    const _DUZ_GW_CALLBACKS& Callbacks = apParams[0]->Callbacks;
    Callbacks.pFctUpDownHandler(Callbacks.pContext, hPeer, &record, fGw0Up, fGw1Up, un32Cause);
}

void FakeGateway::Receive(DUZ_GW_PEER_HANDLE hPeer, bool fGw0, const std::vector<WireMsg>& messages)
{
    const _DUZ_GW_CALLBACKS& Callbacks = apParams[(hPeer >> 24) == 0xCB]->Callbacks;
    std::vector<void*> apMsg;
    std::vector<std::uint32_t> aun32Size;
    for (const WireMsg& msg : messages) {
        aun32Size.push_back(static_cast<std::uint32_t>(msg.Image().size()));
        apMsg.push_back(Callbacks.pFctAllocMsg(Callbacks.pContext, aun32Size.back()));
        std::memcpy(apMsg.back(), msg.Image().data(), msg.Image().size());
    }
    DUZ_GW_CLOSE_FLAG fClose = 0;
    Callbacks.pFctRxHandlerMultiple(Callbacks.pContext, hPeer, fGw0, static_cast<std::uint32_t>(apMsg.size()),
                                    apMsg.data(), aun32Size.data(), &fClose);
}

void FakeGateway::TellRoom(DUZ_GW_PEER_HANDLE hPeer)
{
    const _DUZ_GW_CALLBACKS& Callbacks = apParams[(hPeer >> 24) == 0xCB]->Callbacks;
    Callbacks.pFctTxReady(Callbacks.pContext, hPeer);
}

std::vector<WireMsg> FakeGateway::TakeSent(DUZ_GW_PEER_HANDLE hPeer)
{
    std::vector<WireMsg> sent;
    Change(hPeer, [&](Peer& peer) { sent.swap(peer.Sent); });
    return sent;
}

void FakeGateway::Change(DUZ_GW_PEER_HANDLE hPeer, const std::function<void(Peer&)>& change)
{
    const auto hLib =
        static_cast<DUZ_LIB_HANDLE>((apParams[0] ? apParams[0] : apParams[1])->Callbacks.pContext);
    const DuzMainGuard guard(hLib);
    change(Peers[hPeer]);
}

FakeGateway::Peer FakeGateway::Get(DUZ_GW_PEER_HANDLE hPeer)
{
    Peer copy;
    Change(hPeer, [&](const Peer& peer) { copy = peer; });
    return copy;
}

_DUZ_GW_ADAPTER_RECORD AdapterRecord(const char* pszSerial, std::uint32_t un32Build)
{
    _DUZ_GW_ADAPTER_RECORD record{};
    record.un32Id = DuzGwPacketId("GWPA");
    _DUZ_GW_ADAPTER_PARAMS& Params = record.Params;
    Params.aun32Info[2] = 3u;
    std::snprintf(Params.szName, sizeof(Params.szName), "board %s", pszSerial);
    std::snprintf(Params.szSerialNumber, sizeof(Params.szSerialNumber), "%s", pszSerial);
    Params.un32FormatVersion = 3u;
    std::snprintf(Params.szIpAddress0, sizeof(Params.szIpAddress0), "10.0.0.9");
    std::snprintf(Params.szIpAddress1, sizeof(Params.szIpAddress1), "10.1.0.9");
    std::snprintf(Params.szAlternateName, sizeof(Params.szAlternateName), "alternate %s", pszSerial);
    Params.un32BuildNumber = un32Build;
    Params.un32AdapterType = 5u;
    return record;
}

_DUZ_GW_HOST_RECORD HostRecord(const char* pszHost, const char* pszApplication, std::uint64_t un64HostId,
                               std::uint32_t un32Build)
{
    _DUZ_GW_HOST_RECORD record{};
    record.un32Id = DuzGwPacketId("HLPA");
    _DUZ_GW_HOST_PARAMS& Params = record.Params;
    Params.aun32HostId[0] = static_cast<std::uint32_t>(un64HostId >> 32);
    Params.aun32HostId[1] = static_cast<std::uint32_t>(un64HostId);
    std::snprintf(Params.szHostName, sizeof(Params.szHostName), "%s", pszHost);
    std::snprintf(Params.szApplicationName, sizeof(Params.szApplicationName), "%s", pszApplication);
    std::snprintf(Params.szIpAddress0, sizeof(Params.szIpAddress0), "10.0.0.8");
    std::snprintf(Params.szIpAddress1, sizeof(Params.szIpAddress1), "10.1.0.8");
    Params.un32BuildNumber = un32Build;
    Params.un8MsgFormat = 1;
    return record;
}

// --- The library's view -----------------------------------------------------------------------------------

DUZ_RESULT DuzGwLibAllocate(const _DUZ_GW_LIB_PARAMS* in_pParams, DUZ_GW_LIB_HANDLE* out_phGwLib)
{
    *out_phGwLib = nullptr;
    if (!in_pParams->fDetectAdapters && gpFake->fRefuseHosts)
        return DUZ_RESULT_FAIL;
    *out_phGwLib = new DuzGwLibContext{*in_pParams};
    gpFake->apParams[KindOf(*out_phGwLib)] = &(*out_phGwLib)->Params;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibEnable(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    gpFake->afEnabled[KindOf(in_hGwLib)] = true;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibDisable(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    gpFake->afEnabled[KindOf(in_hGwLib)] = false;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibDestroy(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    gpFake->apParams[KindOf(in_hGwLib)] = nullptr;
    delete in_hGwLib;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibPoll(DUZ_GW_LIB_HANDLE)
{
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibForceDiscover(DUZ_GW_LIB_HANDLE)
{
    return DUZ_RESULT_OK;
}
std::uint32_t DuzGwLibCanSendMsg(DUZ_GW_LIB_HANDLE, DUZ_GW_PEER_HANDLE in_hPeer,
                                 std::uint32_t* out_pun32Delivered)
{
    *out_pun32Delivered = gpFake->Peers[in_hPeer].un32Delivered;
    return gpFake->Peers[in_hPeer].un32Room;
}
DUZ_RESULT DuzGwLibSendMsgs(DUZ_GW_LIB_HANDLE in_hGwLib, DUZ_GW_PEER_HANDLE in_hPeer,
                            std::uint32_t in_un32Count, const _DUZ_GW_TX_ENTRY* in_aEntries, bool)
{
    FakeGateway::Peer& Peer = gpFake->Peers[in_hPeer];
    const _DUZ_GW_CALLBACKS& Callbacks = in_hGwLib->Params.Callbacks;
    for (const _DUZ_GW_TX_ENTRY& Entry : std::span(in_aEntries, in_un32Count)) {
        const auto* const pun8Image = static_cast<const std::uint8_t*>(Entry.pMsg);
        Peer.Sent.emplace_back(std::vector(pun8Image, pun8Image + Entry.un32Size));
        void* pMsg = Entry.pMsg;
        if (Entry.fFreeAfterSend)
            Callbacks.pFctFreeMsgMultiple(Callbacks.pContext, 1, &pMsg);
    }
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibSetParam(DUZ_GW_LIB_HANDLE in_hGwLib, const _DUZ_GW_LIB_PARAMS* in_pParams)
{
    in_hGwLib->Params = *in_pParams;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibSetRedundancyParams(DUZ_GW_LIB_HANDLE, DUZ_GW_PEER_HANDLE in_hPeer,
                                       const _DUZ_GW_REDUNDANCY* in_pRedundancy)
{
    gpFake->Peers[in_hPeer].Redundancy = *in_pRedundancy;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibGetRedundancyParams(DUZ_GW_LIB_HANDLE, DUZ_GW_PEER_HANDLE in_hPeer,
                                       _DUZ_GW_REDUNDANCY* out_pRedundancy)
{
    *out_pRedundancy = gpFake->Peers[in_hPeer].Redundancy;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibForceDisconnect(DUZ_GW_LIB_HANDLE, DUZ_GW_PEER_HANDLE in_hPeer, bool, bool)
{
    ++gpFake->Peers[in_hPeer].un32NbDisconnects;
    return DUZ_RESULT_OK;
}
DUZ_RESULT DuzGwLibPausePeer(DUZ_GW_LIB_HANDLE, DUZ_GW_PEER_HANDLE in_hPeer, bool in_fPause)
{
    gpFake->Peers[in_hPeer].fPaused = in_fPause;
    return DUZ_RESULT_OK;
}
