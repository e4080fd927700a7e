#include "PeerEvents.h"

#include "LibContext.h"
#include "LibraryMsg.h"
#include "MsgBuffer.h"

#include <cstring>
#include <ctime>
#include <utility>

namespace {

// What follows the first 8 bytes of each event's payload.
struct AdapterAddedBody {
    _DUZ_ADAPTER_INFO Info;
    be32 un32Reserved;
};
struct AdapterRemovedBody {
    be32 hAdapter;
    _DUZ_ADAPTER_INFO Info;
};
struct HostRemovedBody {
    be32 hHost;
    be32 un32Reserved;
    _DUZ_HOST_INFO Info;
};
struct PathsBody {
    be32 hPeer;
    be32 fGw0Up;
    be32 fGw1Up;
    char szIpAddress0[64];
    char szIpAddress1[64];
};
struct GwUpBody {
    PathsBody Paths;
    be32 un32Reserved;
};
struct GwDownBody {
    PathsBody Paths;
    be32 un32Cause;
    be32 aun32Reserved[2];
};
static_assert(sizeof(AdapterAddedBody) == 416 && sizeof(AdapterRemovedBody) == 416);
static_assert(sizeof(HostRemovedBody) == 432);
static_assert(sizeof(GwUpBody) == 144 && sizeof(GwDownBody) == 152 && offsetof(GwDownBody, un32Cause) == 140);

const char* CauseText(std::uint32_t un32Cause)
{
    switch (un32Cause) {
    case DUZ_GW_CAUSE_UNKNOWN:
        return "Unknown cause";
    case DUZ_GW_CAUSE_PROTOCOL_ERROR:
        return "Protocol error";
    case DUZ_GW_CAUSE_DISABLED:
        return "Disabled";
    case DUZ_GW_CAUSE_CLOSED:
        return "Socket closed in a clean manner";
    case DUZ_GW_CAUSE_RX_ERROR:
        return "Rx error";
    case DUZ_GW_CAUSE_TX_ERROR:
        return "Tx error";
    case DUZ_GW_CAUSE_TX_TIMEOUT:
        return "Tx timeout";
    case DUZ_GW_CAUSE_POLL_TIMEOUT:
        return "Poll timeout";
    case DUZ_GW_CAUSE_RECONNECTED:
        return "Reconnected";
    case DUZ_GW_CAUSE_TCP_POLL_TIMEOUT:
        return "TCP Poll timeout";
    case DUZ_GW_CAUSE_NOT_ESTABLISHED:
        return "Network redundancy not established yet";
    case DUZ_GW_CAUSE_CLOSING:
        return "Hostlib Closing";
    default:
        return "Unknown cause (case missing in switch statement)";
    }
}

struct LocalTime {
    LocalTime()
    {
        const std::time_t now = std::time(nullptr);
        std::tm local{};
        std::strftime(szText, sizeof(szText), "%m/%d/%Y %H:%M:%S", localtime_r(&now, &local));
    }
    char szText[32];
};

bool ShowsAsAdapter(const _DUZ_PEER_CONTEXT& peer)
{
    return peer.fIsAdapter || peer.fActsAsAdapter;
}

template <typename Body>
void Post(DUZ_LIB_HANDLE hLib, const _DUZ_PEER_CONTEXT& peer, DuzFilterContext* pFilter,
          std::uint32_t un32MsgId, const Body& body, const char* pszCall)
{
    DUZ_MSG_HANDLE hMsg =
        DuzLibraryMsgCreate(hLib, un32MsgId, DUZ_MSG_TYPE_NOTIFICATION, peer.hPeer, sizeof(Body));
    if (!hMsg) {
        (void)DuzLogFailure(hLib, pszCall, "DUZ_RESULT_API_NOT_ENOUGH_MEMORY",
                            DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
        return;
    }
    std::memcpy(&DuzLibraryMsgBody<Body>(*hMsg), &body, sizeof(body));
    DuzMsgDispatchToFilters(hLib, nullptr, pFilter, &hLib->Filters.Regular, nullptr, &hMsg);
    if (hMsg)
        (void)DuzBufFree(hLib, hMsg);
}

PathsBody PathsOf(const _DUZ_PEER_CONTEXT& peer)
{
    PathsBody body{};
    body.hPeer = peer.hPeer;
    body.fGw0Up = std::uint32_t{peer.fGw0Up};
    body.fGw1Up = std::uint32_t{peer.fGw1Up};
    const bool fAdapter = ShowsAsAdapter(peer);
    std::memcpy(body.szIpAddress0, fAdapter ? peer.AdapterInfo.szIpAddress0 : peer.HostInfo.szIpAddress0,
                sizeof(body.szIpAddress0));
    std::memcpy(body.szIpAddress1, fAdapter ? peer.AdapterInfo.szIpAddress1 : peer.HostInfo.szIpAddress1,
                sizeof(body.szIpAddress1));
    return body;
}

const char* AddressOf(const PathsBody& paths, bool fGw0)
{
    return fGw0 ? paths.szIpAddress0 : paths.szIpAddress1;
}

} // namespace

void DuzHostSendAddedEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, DuzFilterContext* in_pFilter)
{
    constexpr const char* CALL = "DuzHostSendAdapterAddedEvent";
    if (!in_pFilter) {
        io_Peer.fAddedEventSent = true;
        DUZ_LOG_ERR(in_hLib, " DuzHostSendAdapterAddedEvent: %s: %s added\n", LocalTime().szText,
                    io_Peer.strName.c_str());
    }
    if (ShowsAsAdapter(io_Peer))
        Post(in_hLib, io_Peer, in_pFilter, DUZ_MSG_ID_API_NOTIF_ADAPTER_ADDED,
             AdapterAddedBody{io_Peer.AdapterInfo, 0}, CALL);
    else
        Post(in_hLib, io_Peer, in_pFilter, DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_ADDED, io_Peer.HostInfo, CALL);
}

void DuzHostSendRemovedEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer)
{
    constexpr const char* CALL = "DuzHostSendAdapterRemovedEvent";
    if (!std::exchange(io_Peer.fAddedEventSent, false))
        return;
    DUZ_LOG_ERR(in_hLib, "%s: %s removed (cause: %s)\n", LocalTime().szText, io_Peer.strName.c_str(),
                CauseText(io_Peer.un32LastDownCause));
    if (ShowsAsAdapter(io_Peer))
        Post(in_hLib, io_Peer, nullptr, DUZ_MSG_ID_API_NOTIF_ADAPTER_REMOVED,
             AdapterRemovedBody{io_Peer.hPeer, io_Peer.AdapterInfo}, CALL);
    else
        Post(in_hLib, io_Peer, nullptr, DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_REMOVED,
             HostRemovedBody{io_Peer.hPeer, 0, io_Peer.HostInfo}, CALL);
}

void DuzHostSendGwUpEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                          DuzFilterContext* in_pFilter)
{
    const GwUpBody body{PathsOf(io_Peer), 0};
    if (!in_pFilter)
        DUZ_LOG_TRC(in_hLib, 10, "%s: %s:%s gw%d UP\n", LocalTime().szText, io_Peer.strName.c_str(),
                    AddressOf(body.Paths, in_fGw0), in_fGw0 ? 0 : 1);
    Post(in_hLib, io_Peer, in_pFilter,
         ShowsAsAdapter(io_Peer) ? DUZ_MSG_ID_API_NOTIF_ADAPTER_GW_UP
                                 : DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_GW_UP,
         body, "DuzHostSendGwUpEvent");
}

void DuzHostSendGwDownEvent(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT& io_Peer, bool in_fGw0,
                            std::uint32_t in_un32Cause)
{
    io_Peer.un32LastDownCause = in_hLib->fClosing ? DUZ_GW_CAUSE_CLOSING : in_un32Cause;
    const GwDownBody body{PathsOf(io_Peer), io_Peer.un32LastDownCause, {}};
    DUZ_LOG_TRC(in_hLib, 10, "%s: %s:%s gw%d DOWN (%s)\n", LocalTime().szText, io_Peer.strName.c_str(),
                AddressOf(body.Paths, in_fGw0), in_fGw0 ? 0 : 1, CauseText(io_Peer.un32LastDownCause));
    Post(in_hLib, io_Peer, nullptr,
         ShowsAsAdapter(io_Peer) ? DUZ_MSG_ID_API_NOTIF_ADAPTER_GW_DOWN
                                 : DUZ_MSG_ID_API_NOTIF_REMOTE_HOST_GW_DOWN,
         body, "DuzHostSendGwDownEvent");
}

void DuzTellFilterOfPeers(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter)
{
    for (_DUZ_PEER_CONTEXT* pPeer = DuzPeerFirst(in_hLib); pPeer; pPeer = DuzPeerNext(in_hLib, pPeer)) {
        if (!pPeer->fAnnounced || !pPeer->fAddedEventSent)
            continue;
        DuzHostSendAddedEvent(in_hLib, *pPeer, in_pFilter);
        DuzHostSendGwUpEvent(in_hLib, *pPeer, true, in_pFilter);
        DuzHostSendGwUpEvent(in_hLib, *pPeer, false, in_pFilter);
    }
}
