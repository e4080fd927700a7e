// Whether the peers are still there, and where to look for those that aren't.
#include "GwDiscover.h"

#include <algorithm>

namespace {

constexpr std::uint32_t LAST_UNSUPERVISED_ADAPTER_BUILD = 626;
constexpr std::uint32_t LAST_IMPATIENT_LOCAL_BUILD = 0x02030201;
constexpr std::uint64_t LOCAL_TIMEOUT_MS = 10000;
// A peer that has been gone for an hour is asked for in the first two seconds of each minute only.
constexpr std::uint64_t PATIENCE_MS = 3600000;
constexpr std::uint64_t BACKOFF_MS = 60000;
constexpr std::uint64_t BACKOFF_OPEN_MS = 2000;

// While one network is down, or there is only one for the peer, the last one gets more time.
std::uint64_t TimeoutOf(const DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer)
{
    const _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    if (!Params.fDetectAdapters && in_Peer.fTcpPolled && in_Peer.un32Build > LAST_IMPATIENT_LOCAL_BUILD &&
        in_Peer.Paths[0].un32Address == DUZ_GW_LOOPBACK)
        return LOCAL_TIMEOUT_MS;
    const bool fLast =
        Params.fIsGw0 && Params.fIsGw1 && !std::ranges::all_of(in_Peer.Paths, &DuzGwPath::IsTxOpen);
    return fLast ? in_Peer.Redundancy.un32AdapterDownDelayMs : in_Peer.Redundancy.un32NetworkDownDelayMs;
}

std::uint64_t SilenceMs(const DuzGwPeer& in_Peer, std::size_t in_Path, std::uint64_t in_un64NowMs)
{
    if (in_Peer.fTcpPolled)
        return DuzGwLibTcpSilenceMs(in_Peer, in_Path, in_un64NowMs);
    const DuzGwPath& Path = in_Peer.Paths[in_Path];
    if (Path.un64LastHeardMs == 0 || Path.un64UdpPollMs < Path.un64LastHeardMs)
        return 0;
    return Path.un64UdpPollMs - Path.un64LastHeardMs;
}

void SendPoll(DuzGwLibContext* in_pContext, const DuzGwPeer& in_Peer, std::size_t in_Path)
{
    const std::uint64_t un64HostId = in_pContext->Params.un64PollHostCtxId;
    const _DUZ_GW_POLL poll{
        .un32Id = in_pContext->Params.un32GwPollId,
        .un32Unused = 0,
        .aun32HostId = {static_cast<std::uint32_t>(un64HostId >> 32), static_cast<std::uint32_t>(un64HostId)},
        .un32NetworkDownDelayMs = in_Peer.Redundancy.un32NetworkDownDelayMs,
        .un32AdapterDownDelayMs = in_Peer.Redundancy.un32AdapterDownDelayMs,
        .un32PollDelayMs = in_Peer.Redundancy.un32PollDelayMs,
        .un32PreferredGateway = in_Peer.Redundancy.un32PreferredGateway,
    };
    const DuzGwPath& Path = in_Peer.Paths[in_Path];
    const auto send = [&](std::uint16_t un16Port) {
        if (un16Port != 0)
            DuzGwLibSendDatagram(in_pContext, in_Path, Path.un32Address, un16Port, &poll, sizeof(poll));
    };
    if (Path.un16UdpPort != 0)
        send(Path.un16UdpPort);
    else
        std::ranges::for_each(in_pContext->Params.aun16UdpPorts, send);
}

void PollOldHost(DuzGwLibContext* in_pContext, DuzGwPeer& io_Peer, std::uint64_t in_un64NowMs)
{
    for (std::size_t path = 0; path < io_Peer.Paths.size(); ++path) {
        DuzGwPath& Path = io_Peer.Paths[path];
        if (Path.un32Address == 0 ||
            (!io_Peer.fPollNow && in_un64NowMs - Path.un64UdpPollMs <= io_Peer.Redundancy.un32PollDelayMs))
            continue;
        SendPoll(in_pContext, io_Peer, path);
        Path.un64UdpPollMs = in_un64NowMs;
    }
    io_Peer.fPollNow = false;
}

} // namespace

std::uint64_t DuzGwLibSupervisePeer(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer,
                                    std::uint64_t in_un64NowMs)
{
    DuzGwPeer& Peer = *in_pPeer;
    const bool fAdapter = in_pContext->Params.fDetectAdapters;
    std::uint64_t un64SafeMs = UINT64_MAX;
    if ((fAdapter && Peer.un32Build <= LAST_UNSUPERVISED_ADAPTER_BUILD) ||
        (Peer.Redundancy.un32PollDelayMs == 0 && !Peer.fPollNow))
        return un64SafeMs;

    std::uint64_t un64TimeoutMs = TimeoutOf(in_pContext, Peer);
    for (std::size_t path = 0; path < Peer.Paths.size(); ++path) {
        if (!in_pContext->UsesPath(path) || !Peer.IsPathEnabled(path) || !Peer.Paths[path].IsTxOpen() ||
            Peer.Paths[path].fClose)
            continue;
        const std::uint64_t un64SilenceMs = SilenceMs(Peer, path, in_un64NowMs);
        const int nPath = static_cast<int>(path);
        if (Peer.fTcpPolled)
            DuzGwLibTrace(in_pContext, un64SilenceMs >= un64TimeoutMs / 2 ? 2 : 1,
                          "DuzGwLibDiscoverThread: Remote %s: gw%d TCP poll elapsed %dms",
                          Peer.strName.c_str(), nPath, static_cast<int>(un64SilenceMs));
        if (un64SilenceMs <= un64TimeoutMs) {
            // Silence may grow twice as fast as time, see DuzGwLibTcpSilenceMs.
            un64SafeMs = std::min(un64SafeMs, (un64TimeoutMs - un64SilenceMs) / 2 + 1);
            continue;
        }
        if (Peer.fTcpPolled)
            DuzGwLibTrace(in_pContext, 9, "DuzGwLibDiscoverThread: Remote %s: gw%d TCP timeout (%dms > %dms)",
                          Peer.strName.c_str(), nPath, static_cast<int>(un64SilenceMs),
                          static_cast<int>(un64TimeoutMs));
        DuzGwLibClosePath(in_pContext, in_pPeer, path,
                          Peer.fTcpPolled ? DUZ_GW_CAUSE_TCP_POLL_TIMEOUT : DUZ_GW_CAUSE_POLL_TIMEOUT);
        un64TimeoutMs = Peer.Redundancy.un32AdapterDownDelayMs;
    }
    if (!fAdapter && !Peer.fTcpPolled) {
        PollOldHost(in_pContext, Peer, in_un64NowMs);
        un64SafeMs = std::min<std::uint64_t>(un64SafeMs, Peer.Redundancy.un32PollDelayMs);
    }
    return un64SafeMs;
}

void DuzGwLibSearchPeer(DuzGwLibContext* in_pContext, DuzGwPeer* in_pPeer, std::uint64_t in_un64NowMs)
{
    for (std::size_t path = 0; path < in_pPeer->Paths.size(); ++path) {
        const DuzGwPath& Path = in_pPeer->Paths[path];
        const std::uint64_t un64DownMs =
            Path.un64DownSinceMs == 0 ? 0 : in_un64NowMs - std::min(in_un64NowMs, Path.un64DownSinceMs);
        if ((un64DownMs >= PATIENCE_MS && un64DownMs % BACKOFF_MS >= BACKOFF_OPEN_MS) ||
            !in_pContext->UsesPath(path) || !in_pPeer->IsPathEnabled(path) || Path.un32Address == 0 ||
            Path.IsTxOpen())
            continue;
        if (!in_pContext->Params.fDetectAdapters) {
            if (Path.un16UdpPort != 0)
                DuzGwLibAdvertise(in_pContext, false, Path.un32Address, Path.un16UdpPort, path == 0);
            continue;
        }
        for (const std::uint16_t un16Port : in_pContext->Params.aun16UdpPorts) {
            if (un16Port == 0)
                continue;
            DuzGwLibTrace(in_pContext, 5,
                          "DuzGwLibDiscoverThread: Searching for remote %s gw%d (%s:%u) (%dms)...",
                          in_pPeer->strName.c_str(), static_cast<int>(path), Path.pszAddress, un16Port,
                          static_cast<int>(un64DownMs));
            DuzGwLibSendWhoIsThere(in_pContext, path, Path.un32Address, un16Port);
        }
    }
}
