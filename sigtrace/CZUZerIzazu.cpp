#include "CZUZerIzazu.h"

#include "CZUZerIzazuPage.h"
#include "classes/cli/CKPCAFCli.h"
#include "classes/comm/CKPCAFComm.h"
#include "classes/common/RevudLog.h"
#include "hostlib/DuzApi.h"
#include "utillib/DuzPlatform.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

namespace {

// How long the adapters have to confirm that their traces are off.
constexpr std::uint32_t STOP_TIMEOUT_MS = 5000;

} // namespace

CZUZerIzazu::CZUZerIzazu(const CZUZerIzazuCfgCmdLine& in_CmdLine)
    : CKPCAFLogTrace(REVUD_SUBMODULE_KPLT), mCmdLine(in_CmdLine), mConfiguration(in_CmdLine),
      mun64UserContext(static_cast<std::uint64_t>(std::int64_t{getpid()})),
      mAdapters({}, ZUZERIZAZU_MAX_ADAPTERS), mGroups({}, ZUZERIZAZU_MAX_GROUPS)
{
    mGlobalsParams.mpLogParams = &mConfiguration.mLogParams;
    // From here on no line may reach the standard output, which belongs to the packets.
    if (mCmdLine.mfStdout)
        REVUD::GlobalSetParam(mGlobalsParams);
    mGlobalsParams.mpCommParams = &mConfiguration.mCommParams;
    mGlobalsParams.mpCliParams = &mConfiguration.mCliParams;
    mGlobalsParams.mpfQuit = &mfQuit;
}

CZUZerIzazu::~CZUZerIzazu()
{
    const DUZ_RESULT result = Clear();
    if (DuzFailed(result))
        REVUD::LogFailure("CZUZerIzazu::~CZUZerIzazu", "Clear Failed.", result);
}

// --- Start ------------------------------------------------------------------------------------------------
DUZ_RESULT CZUZerIzazu::Init()
{
    constexpr const char* FUNCTION = "CZUZerIzazu::Init";
    const DUZ_RESULT result = REVUD::CatchToResult(FUNCTION, [&] {
        const CKPCAFMutexAutoGetGive lock(&mMutex);
        if (mCmdLine.mfDb)
            return REVUD::LogFailure(FUNCTION, "Management applications (-db) aren't supported yet",
                                     DUZ_RESULT_NOT_SUPPORTED);
        // What is wrong with the file has been logged; the command line holds all the same.
        (void)mConfiguration.LoadFromXml(GetConfigFilePath(), mCmdLine, *this);
        DUZ_RESULT step = CheckWhatToTrace();
        if (DuzFailed(step))
            return step;
        step = REVUD::GlobalSetParam(mGlobalsParams);
        if (DuzFailed(step))
            return REVUD::LogFailure(FUNCTION, "GlobalSetParam Failed", step);
        mhDuzLib = CKPCAFComm::GetHostLibInstance();
        if (!mhDuzLib)
            return REVUD::LogFailure(FUNCTION, "CKPCAFComm must be initialized first",
                                     DUZ_RESULT_INVALID_STATE);
        if (DuzFailed(DUZGetRemoteHostInfo(mhDuzLib, DUZ_HOSTLIB_ADAPTER_HANDLE, &mHostInfo)))
            return REVUD::LogFailure(FUNCTION, "Host information not found", DUZ_RESULT_NOT_FOUND);
        step = CKPCAFComm::GetGwPort(&mun32GwPort);
        if (DuzFailed(step))
            return REVUD::LogFailure(FUNCTION, "CAFComm should be initialized, unable to get gw port", step);
        mptrPage = new CZUZerIzazuPage(this);
        step = CKPCAFCli::AddPage(mptrPage);
        if (DuzFailed(step))
            return REVUD::LogFailure(FUNCTION, "Failed to add CLI page to manager.", step);
        step = InitalizeApplication();
        return DuzFailed(step) ? REVUD::LogFailure(FUNCTION, "InitalizeApplication failed.", step)
                               : DUZ_RESULT_OK;
    });
    if (DuzFailed(result))
        Clear();
    return result;
}

// Without anything to trace the tool would run for ever and record nothing.
DUZ_RESULT CZUZerIzazu::CheckWhatToTrace()
{
    bool fH248 = mCmdLine.mfH248 != 0;
    bool fOther = mCmdLine.mfSs7 || mCmdLine.mfIsdn || mCmdLine.mfCasr2 || mCmdLine.mfIp;
    for (const CZUZerIzazuEntityParams& entity : mConfiguration.mSigTraceParams.mEntities)
        (entity.mun32Type == ZUZERIZAZU_ENTITY_TYPE_H248 ? fH248 : fOther) = true;
    if (fH248)
        LogTrace(KPMSG, "H.248 traces aren't available yet");
    return fOther ? DUZ_RESULT_OK
                  : REVUD::LogFailure("CZUZerIzazu::Init", "There is nothing to trace",
                                      fH248 ? DUZ_RESULT_NOT_SUPPORTED : DUZ_RESULT_INVALID_CONFIG);
}

DUZ_RESULT CZUZerIzazu::InitalizeApplication()
{
    constexpr const char* FUNCTION = "CZUZerIzazu::InitalizeApplication";
    DUZ_RESULT result = mConfiguration.PrintCfg(GetConfigFilePath(), mCmdLine, *this);
    if (DuzFailed(result))
        return REVUD::LogFailure(FUNCTION, "PrintCfg Failed", result);
    result = mptrPage->Attach();
    return DuzFailed(result) ? REVUD::LogFailure(FUNCTION, "Failed to attach SigTrace to CLI.", result)
                             : DUZ_RESULT_OK;
}

CKPCAFString& CZUZerIzazu::GetConfigFilePath()
{
    return mCmdLine.mfDb ? mCmdLine.mstrDbConfigFile : mCmdLine.mstrConfigFile;
}

DUZ_RESULT CZUZerIzazu::ReloadConfig()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    const DUZ_RESULT result = mConfiguration.Reload(mGlobalsParams, mCmdLine, *this);
    if (DuzFailed(result))
        return result;
    mAdapters.First();
    while (KnownAdapter* const pAdapter = mAdapters.Next())
        pAdapter->mpAdapter->Synchronize();
    return DUZ_RESULT_OK;
}

// --- End --------------------------------------------------------------------------------------------------

// An adapter confirms behind everything that it has sent before. So what was still on its way is recorded,
// and the requests have certainly left when the connection closes.
void CZUZerIzazu::StopTraces()
{
    const auto NbOpenRequests = [&] {
        std::uint32_t un32Nb = 0;
        mAdapters.First();
        while (const KnownAdapter* const pAdapter = mAdapters.Next())
            un32Nb += pAdapter->mun32NbOpenRequests;
        return un32Nb;
    };

    mfStopping = true;
    ForEachEntity([&](CZUZerIzazuGrp&, CZUZerIzazuEntityParams& io_Entity) {
        KnownAdapter* const pAdapter = mAdapters.Find(io_Entity.mstrAdapterName);
        if (pAdapter && io_Entity.mfActive)
            (void)ActivateEntityTraces(*pAdapter->mpAdapter, io_Entity, 0);
    });
    if (!mhFilter)
        return;
    // What waits here already is recorded, however long it takes.
    std::uint32_t un32NbWaiting = 0;
    (void)DUZWaitMsg(mhDuzLib, mhFilter, 0, &un32NbWaiting);
    for (std::uint32_t un32StartMs = DUZGetClock();
         NbOpenRequests() != 0 && DUZGetClock() - un32StartMs < STOP_TIMEOUT_MS;) {
        un32NbWaiting -= std::min(ReceiveMsgs(), un32NbWaiting);
        if (un32NbWaiting != 0)
            un32StartMs = DUZGetClock();
    }
    if (const std::uint32_t un32NbOpen = NbOpenRequests(); un32NbOpen != 0) {
        std::uint32_t un32NbDropped = 0;
        DUZFlushMsgs(mhDuzLib, mhFilter, &un32NbDropped);
        LogTrace(KPERR, "%u requests for traces weren't answered; %u messages dropped at the end", un32NbOpen,
                 un32NbDropped);
    }
    ReportDropped();
    DUZDestroyMsgFilter(mhDuzLib, &mhFilter);
}

DUZ_RESULT CZUZerIzazu::Clear()
{
    return REVUD::CatchToResult("CZUZerIzazu::Clear", [&] {
        const CKPCAFMutexAutoGetGive lock(&mMutex);
        if (std::exchange(mfCleared, true))
            return DUZ_RESULT_OK;
        StopTraces();
        for (mAdapters.First(); KnownAdapter* const pKnown = mAdapters.Next(); mAdapters.First())
            FreeAdapter(*pKnown);
        mGroups.Clear({});
        if (mptrPage) {
            mptrPage->SetEnabled(0);
            {
                // The console may be inside the page, and wait for this lock.
                const CKPCAFMutexAutoGiveGet unlock(&mMutex);
                CKPCAFCli::RemovePage(mptrPage);
            }
            mptrPage.Detach();
        }
        if (std::exchange(mhDuzLib, nullptr))
            CKPCAFComm::ReleaseHostLibInstance();
        mGlobalsParams.Clear();
        const CKPCAFMutexAutoGiveGet unlock(&mMutex);
        return REVUD::GlobalSetParam(mGlobalsParams);
    });
}
