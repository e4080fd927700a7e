// Opening is a list of steps; closing, and a failure on the way, undo them from the last one made to the
// first.
#include "LibContext.h"
#include "hostlib/DuzPlainApi.h"
#include "utillib/DuzText.h"

#include <unistd.h>

#include <cstring>
#include <ctime>
#include <new>
#include <span>
#include <utility>

namespace {

struct OpenStep {
    const char* pszFailure;
    DUZ_RESULT (*pFctMake)(DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS& callersParams);
    void (*pFctUndo)(DUZ_LIB_HANDLE hLib);
};

void UndoNothing(DUZ_LIB_HANDLE) {}

// A critical section is a member of one of the context's parts.
template <auto Part, auto Section> constexpr OpenStep SectionStep(const char* pszFailure)
{
    return {pszFailure,
            [](DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS&) {
                return DUZ_CRITICAL_SECTION_CREATE(&(hLib->*Part.*Section));
            },
            [](DUZ_LIB_HANDLE hLib) {
                DUZ_CRITICAL_SECTION_DESTROY(std::exchange(hLib->*Part.*Section, nullptr));
            }};
}

template <auto Make> DUZ_RESULT Locked(DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS&)
{
    const DuzMainGuard guard(hLib);
    return Make(hLib);
}
template <auto Undo> void UndoLocked(DUZ_LIB_HANDLE hLib)
{
    const DuzMainGuard guard(hLib);
    Undo(hLib);
}

DUZ_RESULT CompleteNames(DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS& params)
{
    if (params.szHostName[0] == '\0') {
        gethostname(params.szHostName, sizeof(params.szHostName) - 1);
        params.szHostName[sizeof(params.szHostName) - 1] = '\0';
        if (params.szHostName[0] == '\0')
            Snprintf(params.szHostName, sizeof(params.szHostName), "%s", hLib->Network.szLocalGw0);
    }
    if (params.szApplicationName[0] == '\0')
        Snprintf(params.szApplicationName, sizeof(params.szApplicationName), "Unnamed_app_%08X",
                 DUZGetClock());

    // Not the whole record: the pools have completed the library's copy.
    _DUZ_LIB_PARAMS& own = hLib->Params;
    Snprintf(own.szHostName, sizeof(own.szHostName), "%.127s", params.szHostName);
    Snprintf(own.szApplicationName, sizeof(own.szApplicationName), "%.127s", params.szApplicationName);
    Snprintf(own.szGwAddress0, sizeof(own.szGwAddress0), "%.63s", params.szGwAddress0);
    Snprintf(own.szGwAddress1, sizeof(own.szGwAddress1), "%.63s", params.szGwAddress1);
    std::memcpy(own.aun16GwPorts, params.aun16GwPorts, sizeof(own.aun16GwPorts));
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT TakeExtraGateways(DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS& params)
{
    // What the environment names serves applications that name none.
    const DuzExtraGateways& environment = hLib->Network.EnvironmentDefault;
    return params.paExtraGwAddr
               ? DuzExtraGatewaysReplace(hLib, params.un32NbExtraGwAddr, params.paExtraGwAddr)
               : DuzExtraGatewaysReplace(hLib, environment.un32Count, environment.aEntries.get());
}

DUZ_RESULT EnableAdapters(DUZ_LIB_HANDLE hLib)
{
    return hLib->Params.fDisableAdapterComm ? DUZ_RESULT_API_OK
                                            : DuzGatewayEnable(hLib, DuzGatewayKind::Adapters, true);
}
DUZ_RESULT EnableHosts(DUZ_LIB_HANDLE hLib)
{
    return hLib->Params.fEnableHostComm ? DuzGatewayEnable(hLib, DuzGatewayKind::Hosts, true)
                                        : DUZ_RESULT_API_OK;
}

using Lib = DuzLibContext;
constexpr OpenStep STEPS[] = {
    {nullptr,
     [](DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS&) {
         DuzPoolPrintersInstall(hLib);
         return DUZ_RESULT_API_OK;
     },
     DuzPoolPrintersRemove},
    SectionStep<&Lib::MainLock, &DuzMainLock::hCriticalSection>("Could not create hCriticalSection"),
    SectionStep<&Lib::MainLock, &DuzMainLock::hEventsToSetCriticalSection>(
        "Could not create hEventsToSetCriticalSection"),
    SectionStep<&Lib::Trace, &DuzTraceQueue::hTraceQueueCriticalSection>(
        "Could not create hTraceQueueCriticalSection"),
    SectionStep<&Lib::MainLock, &DuzMainLock::hMessagesToReleaseCriticalSection>(
        "Could not create hMessagesToReleaseCriticalSection"),
    SectionStep<&Lib::Buffers, &DuzMsgBufferPools::hBufferCriticalSection>(
        "Could not create critical section"),
    {"Could not allocate pre-allocated buffer pools",
     [](DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS&) { return DUZUpdatePreAllocPoolsList(hLib); },
     DUZUpdatePreFreePoolsList},
    SectionStep<&Lib::Trace, &DuzTraceQueue::hPrintCriticalSection>("Could not create critical section"),
    {"Could not initialize ip interfaces list",
     [](DUZ_LIB_HANDLE, _DUZ_LIB_PARAMS&) {
         const DUZ_RESULT result = DUZGetIpInterfacesInit();
         if (DuzFailed(result))
             DUZGetIpInterfacesUninit();
         return result;
     },
     [](DUZ_LIB_HANDLE) { DUZGetIpInterfacesUninit(); }},
    {"DuzIpAddressesPrepare failed",
     [](DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS& params) { return DuzIpAddressesPrepare(hLib, &params); },
     UndoNothing},
    {nullptr, CompleteNames, UndoNothing},
    {"Could not allocate paExtraGwAddr", TakeExtraGateways, UndoNothing},
    {nullptr,
     [](DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS&) {
         DuzTraceThreadStart(hLib);
         return DUZ_RESULT_API_OK;
     },
     DuzTraceThreadStop},
    {"Adapter init failed", Locked<DuzHostAdapterInit>, UndoLocked<DuzHostAdapterUninit>},
    {"Filter init failed", Locked<DuzFilterInit>, UndoLocked<DuzFilterUninit>},
    // After the filters, so that its threads are gone before they are.
    {"Gateway Library Init failed", Locked<DuzGatewayLibInit>, DuzGatewayLibUninit},
    {"Could not start the posting thread", Locked<DuzCreateMsgReceiveThread>,
     UndoLocked<DuzDestroyMsgReceiveThread>},
    {"Adapters Gateway Library enable failed", Locked<EnableAdapters>, UndoNothing},
    {"Host Gateway Library enable failed", Locked<EnableHosts>, UndoNothing},
};

void Undo(DUZ_LIB_HANDLE hLib, std::span<const OpenStep> steps)
{
    for (auto step = steps.rbegin(); step != steps.rend(); ++step)
        step->pFctUndo(hLib);
}

DUZ_RESULT MakeAll(DUZ_LIB_HANDLE hLib, _DUZ_LIB_PARAMS& params)
{
    for (const OpenStep& step : STEPS) {
        const DUZ_RESULT result = step.pFctMake(hLib, params);
        if (DuzFullyOk(result))
            continue;
        DuzLogFailure(hLib, "DUZOpenLib", step.pszFailure, result);
        hLib->fClosing = true;
        Undo(hLib, {STEPS, &step});
        return result;
    }
    return DUZ_RESULT_API_OK;
}

void LogRemovedGateways(DUZ_LIB_HANDLE hLib)
{
    const DuzMainGuard guard(hLib);
    for (const _DUZ_EXTRA_GW_ADDR& entry :
         std::span(hLib->Params.paExtraGwAddr, hLib->Params.un32NbExtraGwAddr))
        if (entry.un16Port == 0)
            DUZ_LOG_ERR(hLib, "Removing %.64s/%.64s from GW remote address (not on DUZ_GW_PORT=%u)\n",
                        entry.szFirst, entry.szSecond, hLib->Params.aun16GwPorts[0]);
}

// A callback that closed the library would wait for its own end. Those that run under the main lock are
// known by its depth.
bool IsInsideCallback(DUZ_LIB_HANDLE hLib)
{
    if (DuzIsPrintCallback(hLib) || DuzIsPostingThread(hLib) || DuzIsErrorHandler(hLib))
        return true;
    const DuzMainGuard guard(hLib);
    return hLib->MainLock.un32Depth > 1;
}

} // namespace

DUZ_RESULT DUZOpenLib(_DUZ_LIB_PARAMS* io_pParams, DUZ_LIB_HANDLE* out_phLib)
{
    if (out_phLib)
        *out_phLib = nullptr;
    if (!io_pParams || !out_phLib)
        return DuzLogFailure(nullptr, "DUZOpenLib", DUZ_RESULT_API_NULL_PARAM);

    io_pParams->un32BuildNumber = DUZ_BUILD_NUMBER;
    std::strcpy(io_pParams->szVersion, DUZ_VERSION_STRING);
    DUZ_RESULT result = DUZValidateLibParams(nullptr, io_pParams);
    if (!DuzFullyOk(result))
        return DuzLogFailure(nullptr, "DUZOpenLib", "DUZValidateLibParams failed", result);

    std::unique_ptr<DuzLibContext> lib(new (std::nothrow) DuzLibContext);
    if (!lib)
        return DuzLogFailure(nullptr, "DUZOpenLib", DUZ_RESULT_API_NOT_ENOUGH_MEMORY);
    lib->Clock.un64NowMs = lib->Clock.un64OpenMs = DuzGetClock64();
    lib->Clock.un64NowCalendar = lib->Clock.un64OpenCalendar = static_cast<std::uint64_t>(std::time(nullptr));
    lib->Params = *io_pParams;
    // The list belongs to the caller until the library has its own copy.
    lib->Params.paExtraGwAddr = nullptr;
    lib->Params.un32NbExtraGwAddr = 0;
    DuzTraceOutputsUpdate(lib.get());

    result = MakeAll(lib.get(), *io_pParams);
    if (!DuzFullyOk(result))
        return result;
    LogRemovedGateways(lib.get());
    io_pParams->un32BuildNumber = static_cast<std::uint32_t>(lib->Network.un64HostId);
    *out_phLib = lib.release();
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZCloseLibEx(DUZ_LIB_HANDLE* io_phLib)
{
    if (!io_phLib || !*io_phLib)
        return DuzLogFailure(nullptr, "DUZCloseLib", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    if (IsInsideCallback(*io_phLib))
        return DuzLogFailure(*io_phLib, "DUZCloseLib", DUZ_RESULT_API_INVALID_STATE);

    const std::unique_ptr<DuzLibContext> lib(*io_phLib);
    lib->fClosing = true;
    UndoLocked<DuzMsgSendUninit>(lib.get());
    Undo(lib.get(), STEPS);
    *io_phLib = nullptr;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZPollAdapters(DUZ_LIB_HANDLE in_hLib)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZPollAdapters", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    DuzGatewayDiscoverNow(in_hLib);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZPollLibrary(DUZ_LIB_HANDLE in_hLib)
{
    if (!in_hLib)
        return DuzLogFailure(in_hLib, "DUZPollLibrary", DUZ_RESULT_API_INVALID_LIB_HANDLE);
    for (const DUZ_CRITICAL_SECTION hSection :
         {in_hLib->Trace.hPrintCriticalSection, in_hLib->Buffers.hBufferCriticalSection,
          in_hLib->Debug.hSection, in_hLib->MainLock.hMessagesToReleaseCriticalSection})
        const DuzSectionGuard guard(hSection);
    const DuzMainGuard guard(in_hLib);
    DuzGatewayPoll(in_hLib);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DUZCreateAssociation(DUZ_LIB_HANDLE in_hLib)
{
    return DuzLogFailure(in_hLib, "DUZCreateAssociation",
                         in_hLib ? DUZ_RESULT_API_NOT_SUPPORTED : DUZ_RESULT_API_INVALID_LIB_HANDLE);
}

DUZ_RESULT DUZDestroyAssociation(DUZ_LIB_HANDLE in_hLib)
{
    return DuzLogFailure(in_hLib, "DUZDestroyAssociation",
                         in_hLib ? DUZ_RESULT_API_NOT_SUPPORTED : DUZ_RESULT_API_INVALID_LIB_HANDLE);
}
