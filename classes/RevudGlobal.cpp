#include "classes/RevudGlobal.h"

#include "classes/cli/CKPCAFCli.h"
#include "classes/comm/CKPCAFComm.h"
#include "classes/common/RevudLog.h"
#include "classes/log/CKPCAFLog.h"
#include "utillib/DuzDebugAlloc.h"
#include "utillib/DuzPoolOfBuffers.h"
#include "utillib/DuzPoolOfBuffers64.h"
#include "utillib/DuzText.h"

#include <memory>
#include <new>
#include <ranges>

namespace {

struct Module {
    const char* pszName;
    bool (*pFctWanted)(const CKPCAFGlobalsParams& in_Params);
    std::uint32_t (*pFctIsInitialized)();
    DUZ_RESULT (*pFctInit)(const CKPCAFGlobalsParams& in_Params);
    DUZ_RESULT (*pFctSetParam)(const CKPCAFGlobalsParams& in_Params);
    DUZ_RESULT (*pFctUninit)();
};

using PARAMS = const CKPCAFGlobalsParams&;

// In the order in which they come up, since each may use those above it.
constexpr Module MODULES[] = {
    {"CKPCAFLog", [](PARAMS params) { return params.mpLogParams != nullptr; }, CKPCAFLog::IsInitialized,
     [](PARAMS params) { return CKPCAFLog::Init(*params.mpLogParams); },
     [](PARAMS params) { return CKPCAFLog::SetParam(*params.mpLogParams); }, CKPCAFLog::Uninit},
    {"CKPCAFComm", [](PARAMS params) { return params.mpCommParams != nullptr; }, CKPCAFComm::IsInitialized,
     [](PARAMS params) { return CKPCAFComm::Init(*params.mpCommParams); },
     [](PARAMS params) { return CKPCAFComm::SetParam(*params.mpCommParams); }, CKPCAFComm::Uninit},
    {"CKPCAFCli", [](PARAMS params) { return params.mpCliParams != nullptr; }, CKPCAFCli::IsInitialized,
     [](PARAMS params) { return CKPCAFCli::Init(*params.mpCliParams, params.mpfQuit); },
     [](PARAMS params) { return CKPCAFCli::SetParam(*params.mpCliParams, params.mpfQuit); },
     CKPCAFCli::Uninit},
};

DUZ_RESULT ModuleFailed(const Module& in_Module, const char* in_pszCall, DUZ_RESULT in_Result)
{
    CKPCAFString strReason;
    return REVUD::LogFailure("REVUD::GlobalSetParam",
                             strReason.Format("%s::%s Failed.", in_Module.pszName, in_pszCall), in_Result);
}

// Goes on after a failure, which concerns one module only.
DUZ_RESULT TakeDown(const CKPCAFGlobalsParams& in_Params)
{
    DUZ_RESULT result = DUZ_RESULT_OK;
    for (const Module& module : std::views::reverse(MODULES)) {
        if (module.pFctWanted(in_Params) || !module.pFctIsInitialized())
            continue;
        if (const DUZ_RESULT failure = module.pFctUninit(); DuzFailed(failure))
            result = ModuleFailed(module, "Uninit", failure);
        else if (CKPCAFLog::IsInitialized()) // else the line would wait for the next log
            REVUD::LogTrace(KPLV4, "%s un-initialized.", module.pszName);
    }
    return result;
}

DUZ_RESULT BringUp(const CKPCAFGlobalsParams& in_Params)
{
    for (const Module& module : MODULES) {
        if (!module.pFctWanted(in_Params))
            continue;
        const bool fUp = module.pFctIsInitialized();
        const DUZ_RESULT result = (fUp ? module.pFctSetParam : module.pFctInit)(in_Params);
        if (DuzFailed(result))
            return ModuleFailed(module, fUp ? "SetParam" : "Init", result);
        if (!fUp)
            REVUD::LogTrace(KPLV4, "%s initialized.", module.pszName);
    }
    return DUZ_RESULT_OK;
}

void SayWhatIsMissing(const CKPCAFGlobalsParams& in_Params)
{
    const auto Say = [](const void* pParams, const char* pszModule) {
        if (pParams)
            REVUD::LogTrace(KPMSG, "There is no %s in this build", pszModule);
    };
    Say(in_Params.mpCommParams, "service detector");
    Say(in_Params.mpTestParams, "test harness");
    Say(in_Params.mpCmcLibParams, "call-control library");
}

// Misused pools say so in the log.
__attribute__((format(printf, 1, 0))) void LogPoolError(const char* in_pszFormat, va_list in_Args)
{
    char szText[1024];
    Vsnprintf(szText, sizeof(szText), in_pszFormat, in_Args);
    REVUD::LogTrace(KPERR, "%s", szText[0] == '\n' ? szText + 1 : szText);
}

void SetPoolHooks(DUZ_POOL_PRINT_HOOK in_pFctOld, DUZ_POOL_PRINT_HOOK in_pFctNew)
{
    for (DUZ_POOL_PRINT_HOOK* const pHook :
         {&g_pFctDuzPoolOfBuffersvPrintf, &g_pFctDuzPoolOfBuffers64vPrintf})
        if (*pHook == in_pFctOld)
            *pHook = in_pFctNew;
}

} // namespace

DUZ_RESULT REVUD::GlobalInit()
{
    constexpr const char* FUNCTION = "REVUD::GlobalInit";
    if (nmpCaf)
        return LogFailure(FUNCTION, "Cannot init twice.", DUZ_RESULT_INVALID_OPERATION);
    return CatchToResult(FUNCTION, [] {
        const auto Free = [](void* pBlock) { sm_free(__builtin_FILE(), __builtin_LINE(), pBlock); };
        std::unique_ptr<void, decltype(Free)> block(
            sm_malloc(__builtin_FILE(), __builtin_LINE(), sizeof(CKPCAFGlobal)));
        if (!block)
            throw std::bad_alloc();
        nmpCaf = new (block.get()) CKPCAFGlobal;
        (void)block.release();
        SetPoolHooks(nullptr, LogPoolError);
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT REVUD::GlobalSetParam(CKPCAFGlobalsParams& in_Params)
{
    constexpr const char* FUNCTION = "REVUD::GlobalSetParam";
    if (!nmpCaf)
        return LogFailure(FUNCTION, "Please call REVUD::GlobalInit() first", DUZ_RESULT_INVALID_STATE);
    if (in_Params.mpCliParams && !in_Params.mpfQuit)
        return LogFailure(FUNCTION, "mpfQuit must be provided if mpCliParams is used",
                          DUZ_RESULT_INVALID_PARAM);

    const CKPCAFMutexAutoGetGive guard(&nmpCaf->mMutex);
    const DUZ_RESULT takenDown = TakeDown(in_Params);
    const DUZ_RESULT result = BringUp(in_Params);
    if (DuzFailed(result))
        return result;
    SayWhatIsMissing(in_Params);
    if (in_Params.mpCommParams && in_Params.mfStartComm)
        if (const DUZ_RESULT started = CKPCAFComm::Start(); DuzFailed(started))
            return started;
    return takenDown;
}

DUZ_RESULT REVUD::GlobalPoll()
{
    if (!nmpCaf)
        return DUZ_RESULT_INVALID_STATE;
    // Asking takes each module's lock.
    for (const Module& module : MODULES)
        module.pFctIsInitialized();
    return CKPCAFComm::IsInitialized() ? CKPCAFComm::Poll() : DUZ_RESULT_OK;
}

DUZ_RESULT REVUD::GlobalUninit()
{
    if (!nmpCaf)
        return DUZ_RESULT_OK;
    CKPCAFGlobalsParams nothing;
    const DUZ_RESULT result = GlobalSetParam(nothing);
    SetPoolHooks(LogPoolError, nullptr);
    std::destroy_at(nmpCaf);
    sm_free(__builtin_FILE(), __builtin_LINE(), nmpCaf);
    nmpCaf = nullptr;
    return result;
}
