// The life of an instance.
#include "GwSockets.h"
#include "GwThread.h"

#include <cstdio>
#include <new>

namespace {

DUZ_RESULT Prepare(DuzGwLibContext* in_pContext)
{
    if (DuzFailed(DUZ_EVENT_CREATE(&in_pContext->hPathClosed, 0)))
        return DUZ_RESULT_OUT_OF_MEMORY;
    const _DUZ_GW_LIB_PARAMS& Params = in_pContext->Params;
    DuzGwLibResolveLocalAddresses(in_pContext);
    DuzGwLibRefreshInterfaces(in_pContext);
    DuzGwLibResolveAllowedSubnets(
        in_pContext,
        {Params.pun32AllowedSubnetAddrs, Params.pun32AllowedSubnetAddrs ? Params.un32NbAllowedSubnets : 0});
    DuzGwLibSetExtraAddresses(in_pContext, Params);
    DuzGwLibTrace(in_pContext, 9, "DuzGwLibAllocate: Creating sockets...");
    const DUZ_RESULT result = DuzGwLibSocketsCreate(in_pContext);
    if (DuzFailed(result))
        DuzGwLibError(in_pContext, "DuzGwLibAllocate: %s\n", "Failed to allocate the discover sockets");
    return result;
}

struct ThreadStart {
    DuzGwThreadId Thread;
    DUZ_THREAD_ENTRY pFctEntry;
    const char* pszName;
    const char* pszFailure;
};
constexpr ThreadStart THREADS[] = {
    {DuzGwThreadId::Discover, DuzGwLibDiscoverThread, "gwlib_discover",
     "Failed to launch the discover thread"},
    {DuzGwThreadId::Accept, DuzGwLibAcceptThread, "gwlib_accept", "Failed to launch the accept thread"},
    {DuzGwThreadId::Rx, DuzGwLibRxSingleThreadRead, "gwlib_rx_read", "Failed to launch the Rx thread"},
    {DuzGwThreadId::Connect, DuzGwLibConnectThread, "gwlib_connect", "Failed to launch the connect thread"},
};

} // namespace

DUZ_RESULT DuzGwLibAllocate(const _DUZ_GW_LIB_PARAMS* in_pParams, DUZ_GW_LIB_HANDLE* out_phGwLib)
{
    *out_phGwLib = nullptr;
    std::unique_ptr<DuzGwLibContext> pContext(new (std::nothrow) DuzGwLibContext);
    if (!pContext || DuzFailed(DUZ_CRITICAL_SECTION_CREATE(&pContext->Lock.hCriticalSection))) {
        std::fprintf(stderr, "DuzGwLibAllocate: %s\n", "Can't allocate gateway library context.");
        return DUZ_RESULT_OUT_OF_MEMORY;
    }
    pContext->Params = *in_pParams;
    DuzGwLibTrace(pContext.get(), 9, "DuzGwLibAllocate: Initializing gwlib context...");
    DUZ_RESULT result = DUZ_RESULT_OK;
    {
        const DuzGwGuard guard(pContext.get());
        result = Prepare(pContext.get());
    }
    pContext->Params.paExtraGwAddr = nullptr;
    pContext->Params.pun32AllowedSubnetAddrs = nullptr;
    DuzGwLibContext* const pMade = pContext.release();
    if (DuzFailed(result)) {
        DuzGwLibDestroy(pMade);
        return result;
    }
    DuzGwLibTrace(pMade, 9, "DuzGwLibAllocate: Done...");
    *out_phGwLib = pMade;
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibEnable(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    const DuzGwGuard guard(in_hGwLib);
    if (in_hGwLib->fDisabled) {
        in_hGwLib->fDisabled = false;
        DuzGwLibTrace(in_hGwLib, 8, "DuzGwLibEnable: Re-enabling...");
        DuzGwLibWakeThread(in_hGwLib, DuzGwThreadId::Accept);
        return DUZ_RESULT_OK;
    }
    if (in_hGwLib->Threads[0].hThread)
        return DUZ_RESULT_OK;
    for (const ThreadStart& Start : THREADS) {
        if (Start.Thread == DuzGwThreadId::Discover)
            DuzGwLibTrace(in_hGwLib, 8, "DuzGwLibEnable: Creating discover thread...");
        if (Start.Thread == DuzGwThreadId::Accept) {
            DuzGwLibTrace(in_hGwLib, 8, "DuzGwLibEnable: Creating accept thread...");
            if (!in_hGwLib->Params.fWaitConnections)
                continue;
        }
        const DUZ_RESULT result =
            DuzGwLibCreateThread(in_hGwLib, Start.Thread, Start.pFctEntry, Start.pszName);
        if (DuzFailed(result)) {
            DuzGwLibError(in_hGwLib, "DuzGwLibEnable: %s\n", Start.pszFailure);
            return result;
        }
    }
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibDisable(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    const DuzGwGuard guard(in_hGwLib);
    DuzGwLibTrace(in_hGwLib, 8, "DuzGwLibDisable: Disabling...");
    in_hGwLib->fDisabled = true;
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibDestroy(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    const std::unique_ptr<DuzGwLibContext> pContext(in_hGwLib);
    {
        const DuzGwGuard guard(in_hGwLib);
        DuzGwLibTrace(in_hGwLib, 9, "DuzGwLibDestroy: Destroying gwlib context...");
        in_hGwLib->fDestroying = true;
        // First those that find and make peers. The Rx thread is needed to take leave of them.
        DuzGwLibDestroyThread(in_hGwLib, DuzGwThreadId::Discover);
        DuzGwLibDestroyThread(in_hGwLib, DuzGwThreadId::Accept);
        while (!in_hGwLib->Peers.empty())
            DuzGwLibDestroyPeer(in_hGwLib, std::shared_ptr(in_hGwLib->Peers.front()));
        DuzGwLibDestroyThread(in_hGwLib, DuzGwThreadId::Connect);
        DuzGwLibDestroyThread(in_hGwLib, DuzGwThreadId::Rx);
    }
    DUZ_EVENT_DESTROY(in_hGwLib->hPathClosed);
    DUZ_CRITICAL_SECTION_DESTROY(in_hGwLib->Lock.hCriticalSection);
    return DUZ_RESULT_OK;
}

DUZ_RESULT DuzGwLibPoll(DUZ_GW_LIB_HANDLE in_hGwLib)
{
    std::uint32_t un32Count = 0;
    DUZGetIpInterfaces(&un32Count, nullptr, nullptr, nullptr);
    const DuzGwGuard guard(in_hGwLib);
    return DUZ_RESULT_OK;
}
