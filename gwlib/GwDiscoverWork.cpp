// What the search for peers does without being asked: every 10 s it looks at the extra addresses, every 30 s
// at the networks, and at once when something changed.
#include "GwDiscover.h"

#include <algorithm>

namespace {

constexpr std::uint64_t CHECK_MS = 100;
constexpr std::uint64_t SEARCH_MS = 500;
constexpr std::uint64_t DISCOVER_MS = 999;
constexpr std::uint64_t STALL_MS = 4000;
constexpr std::uint64_t MAX_IDLE_MS = 2000;
constexpr std::uint64_t EXTRA_ADDRESSES_MS = 9999;
constexpr std::uint64_t INTERFACES_MS = 29999;
constexpr std::uint64_t UNCONNECTED_MS = 10000;

// True when the timer ran out. It starts anew then.
bool HasElapsed(std::uint64_t& io_un64TimerMs, std::uint64_t in_un64DelayMs, std::uint64_t in_un64NowMs)
{
    const bool fElapsed = io_un64TimerMs != 0 && in_un64NowMs > io_un64TimerMs &&
                          in_un64NowMs - io_un64TimerMs > in_un64DelayMs;
    if (fElapsed || io_un64TimerMs == 0)
        io_un64TimerMs = in_un64NowMs;
    return fElapsed;
}

} // namespace

DuzGwDiscoverWork::DuzGwDiscoverWork(DuzGwLibContext* in_pContext, std::uint64_t in_un64NowMs)
    : mpContext(in_pContext), mun64LastCheckMs(in_un64NowMs), mun64LastSearchMs(in_un64NowMs),
      mun64LastDiscoverMs(in_un64NowMs)
{
}

std::uint64_t DuzGwDiscoverWork::Run(std::uint64_t in_un64NowMs)
{
    std::uint64_t un64IdleMs = MAX_IDLE_MS;
    const std::uint64_t un64SinceCheckMs = in_un64NowMs - mun64LastCheckMs;
    if (un64SinceCheckMs > CHECK_MS) {
        if (un64SinceCheckMs > STALL_MS) {
            mpContext->fRediscover = mpContext->fRediscoverInterfaces = true;
            DuzGwLibError(mpContext,
                          "DuzGwLibDiscoverThread: WARNING: Was not scheduled for %d msec. Will poll remote "
                          "%s again.\n",
                          static_cast<int>(un64SinceCheckMs),
                          mpContext->Params.fDetectAdapters ? "adapters" : "hosts");
        }
        if (!mpContext->Params.fDetectAdapters)
            DestroyStalePeers(in_un64NowMs);
        for (const std::shared_ptr<DuzGwPeer>& pPeer : mpContext->Peers)
            un64IdleMs = std::min(un64IdleMs, DuzGwLibSupervisePeer(mpContext, pPeer.get(), in_un64NowMs));
        if (in_un64NowMs - mun64LastSearchMs > SEARCH_MS) {
            for (const std::shared_ptr<DuzGwPeer>& pPeer : mpContext->Peers)
                DuzGwLibSearchPeer(mpContext, pPeer.get(), in_un64NowMs);
            mun64LastSearchMs = in_un64NowMs;
        }
        mun64LastCheckMs = in_un64NowMs;
    }
    DiscoverIfDue(in_un64NowMs);
    // A datagram may have come right after a check: the next one is still due in time.
    return un64SinceCheckMs > CHECK_MS ? std::max(un64IdleMs, CHECK_MS + 1) : CHECK_MS + 1 - un64SinceCheckMs;
}

// Other hosts come and go under new ids. Who is still there introduces itself again.
void DuzGwDiscoverWork::DestroyStalePeers(std::uint64_t in_un64NowMs)
{
    const auto isStale = [in_un64NowMs](const std::shared_ptr<DuzGwPeer>& pPeer) {
        const bool fNeverConnected =
            pPeer->un64CreatedMs != 0 && in_un64NowMs > pPeer->un64CreatedMs + UNCONNECTED_MS;
        // A thread that works for the peer has a reference too.
        return pPeer->IsIdle() && pPeer.use_count() == 1 && (pPeer->fReported || fNeverConnected);
    };
    for (;;) {
        const auto stale = std::ranges::find_if(mpContext->Peers, isStale);
        if (stale == mpContext->Peers.end())
            return;
        DuzGwLibDestroyPeer(mpContext, std::shared_ptr(*stale));
    }
}

void DuzGwDiscoverWork::DiscoverIfDue(std::uint64_t in_un64NowMs)
{
    DuzGwLibContext& Context = *mpContext;
    const _DUZ_GW_CALLBACKS& Callbacks = Context.Params.Callbacks;
    if (!Callbacks.pFctGetEthAvailability || (in_un64NowMs - mun64LastDiscoverMs <= DISCOVER_MS &&
                                              !Context.fRediscover && !Context.fRediscoverInterfaces))
        return;
    if (HasElapsed(Context.un64RediscoverMs, EXTRA_ADDRESSES_MS, in_un64NowMs))
        Context.fRediscover = true;
    if (HasElapsed(Context.un64RediscoverInterfacesMs, INTERFACES_MS, in_un64NowMs))
        Context.fRediscoverInterfaces = true;

    std::uint32_t un32Availability = mun32Availability;
    {
        const DuzGwRelease released(mpContext);
        Callbacks.pFctGetEthAvailability(Callbacks.pContext, &un32Availability);
    }
    if (un32Availability != mun32Availability) {
        mun32Availability = un32Availability;
        Context.fRediscover = Context.fRediscoverInterfaces = true;
    }
    if (Context.fRediscover || Context.fRediscoverInterfaces)
        DuzGwLibForceDiscoverInternal(mpContext, true, Context.fRediscoverInterfaces);
    mun64LastDiscoverMs = in_un64NowMs;
}
