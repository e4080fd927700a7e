#include "classes/cli/CKPCAFCli.h"

#include "CKPCAFQuitSignals.h"
#include "classes/common/RevudLog.h"

#include <algorithm>
#include <utility>

constinit std::mutex CKPCAFCli::sMutex;
constinit CKPCAFCli* CKPCAFCli::spInstance = nullptr;

CKPCAFCli::CKPCAFCli() = default;
CKPCAFCli::~CKPCAFCli() = default;

DUZ_RESULT CKPCAFCli::Apply(const CKPCAFCliParams& in_Params, std::atomic<std::uint32_t>* in_pfQuit)
{
    if (!in_Params.mfSignals)
        mQuitSignals.reset();
    else if (mQuitSignals)
        mQuitSignals->SetFlag(in_pfQuit);
    else
        mQuitSignals = std::make_unique<CKPCAFQuitSignals>(in_pfQuit);
    return DUZ_RESULT_OK;
}

DUZ_RESULT CKPCAFCli::Init(const CKPCAFCliParams& in_Params, std::atomic<std::uint32_t>* in_pfQuit)
{
    constexpr const char* FUNCTION = "CKPCAFCli::Init";
    return REVUD::CatchToResult(FUNCTION, [&] {
        const std::lock_guard guard(sMutex);
        if (spInstance)
            return REVUD::LogFailure(FUNCTION, "Cannot init twice.", DUZ_RESULT_INVALID_OPERATION);
        std::unique_ptr<CKPCAFCli> cli(new CKPCAFCli);
        const DUZ_RESULT result = cli->Apply(in_Params, in_pfQuit);
        if (!in_Params.mfHeadless)
            REVUD::LogTrace(KPMSG, "There is no console in this build: running without one");
        spInstance = cli.release();
        return result;
    });
}

DUZ_RESULT CKPCAFCli::SetParam(const CKPCAFCliParams& in_Params, std::atomic<std::uint32_t>* in_pfQuit)
{
    constexpr const char* FUNCTION = "CKPCAFCli::SetParam";
    return REVUD::CatchToResult(FUNCTION, [&] {
        const std::lock_guard guard(sMutex);
        return spInstance ? spInstance->Apply(in_Params, in_pfQuit)
                          : REVUD::LogFailure(FUNCTION, "Must init first", DUZ_RESULT_NOT_READY);
    });
}

DUZ_RESULT CKPCAFCli::Uninit()
{
    std::unique_ptr<CKPCAFCli> cli; // goes after the lock
    const std::lock_guard guard(sMutex);
    cli.reset(std::exchange(spInstance, nullptr));
    return DUZ_RESULT_OK;
}

std::uint32_t CKPCAFCli::IsInitialized()
{
    const std::lock_guard guard(sMutex);
    return spInstance != nullptr;
}

DUZ_RESULT CKPCAFCli::AddPage(CKPCAFPtr<IKPCAFCliPage> in_ptrPage)
{
    constexpr const char* FUNCTION = "CKPCAFCli::AddPage";
    if (!in_ptrPage)
        return REVUD::LogFailure(FUNCTION, "No page given.", DUZ_RESULT_NULL_PARAM);
    return REVUD::CatchToResult(FUNCTION, [&] {
        const std::lock_guard guard(sMutex);
        if (!spInstance)
            return REVUD::LogFailure(FUNCTION, "Must init first", DUZ_RESULT_NOT_READY);
        spInstance->mPages.push_back(std::move(in_ptrPage));
        return DUZ_RESULT_OK;
    });
}

DUZ_RESULT CKPCAFCli::RemovePage(CKPCAFPtr<IKPCAFCliPage> in_ptrPage)
{
    constexpr const char* FUNCTION = "CKPCAFCli::RemovePage";
    // The caller's pointer keeps the page alive until the lock is given back.
    const std::lock_guard guard(sMutex);
    if (!spInstance)
        return REVUD::LogFailure(FUNCTION, "Must init first", DUZ_RESULT_NOT_READY);
    const auto page = std::ranges::find(spInstance->mPages, in_ptrPage);
    if (page == spInstance->mPages.end())
        return REVUD::LogFailure(FUNCTION, "Page not found.", DUZ_RESULT_NOT_FOUND);
    spInstance->mPages.erase(page);
    return DUZ_RESULT_OK;
}
