#include "CZUZerIzazuAdapter.h"

#include "CZUZerIzazuAdapterPage.h"
#include "CZUZerIzazuCfgCmdLine.h"
#include "StackDiscovery.h"
#include "classes/cli/CKPCAFCli.h"
#include "classes/comm/CKPCAFComm.h"
#include "classes/common/RevudLog.h"
#include "hostlib/DuzApi.h"
#include "utillib/DuzText.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <new>
#include <thread>
#include <utility>

namespace {

// How long nothing may come from an adapter that still owes answers, before the tool goes on without them.
constexpr std::uint32_t SILENCE_MS = 5000;
constexpr std::uint32_t RETRY_MS = 1000;

using CmdLine = CZUZerIzazuCfgCmdLine;

struct TracedType {
    _ZUZERIZAZU_ENTITY_TYPE Type;
    std::uint32_t CmdLine::*pfTraced;
    const char* pszGroup; // null when each entity has its own
    bool fIsdn;           // the old form of its captures can hold one entity only
    bool fText;           // has no capture form
};
constexpr TracedType TRACED_TYPES[] = {
    {ZUZERIZAZU_ENTITY_TYPE_SS7, &CmdLine::mfSs7, "SS7", false, false},
    {ZUZERIZAZU_ENTITY_TYPE_ISDN, &CmdLine::mfIsdn, "ISDN", true, false},
    {ZUZERIZAZU_ENTITY_TYPE_LAPD, &CmdLine::mfIsdn, "LAPD", true, false},
    {ZUZERIZAZU_ENTITY_TYPE_CASR2, &CmdLine::mfCasr2, nullptr, false, true},
    {ZUZERIZAZU_ENTITY_TYPE_SIP, &CmdLine::mfIp, "IP", false, false},
};

template <std::size_t N> void Terminate(char (&io_szText)[N])
{
    io_szText[N - 1] = '\0';
}

} // namespace

CZUZerIzazuAdapter::CZUZerIzazuAdapter() : CKPCAFLogTrace(REVUD_SUBMODULE_KPLT) {}

CZUZerIzazuAdapter::~CZUZerIzazuAdapter()
{
    const DUZ_RESULT result = Clear();
    if (DuzFailed(result))
        REVUD::LogFailure("CZUZerIzazuAdapter::~CZUZerIzazuAdapter", "Clear Failed.", result);
}

DUZ_RESULT CZUZerIzazuAdapter::Init(DUZ_ADAPTER_HANDLE in_hAdapter)
{
    constexpr const char* FUNCTION = "CZUZerIzazuAdapter::Init";
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    const DUZ_RESULT result = REVUD::CatchToResult(FUNCTION, [&] {
        mhAdapter = in_hAdapter;
        mhDuzLib = CKPCAFComm::GetHostLibInstance();
        if (!mhDuzLib)
            return REVUD::LogFailure(FUNCTION, "CKPCAFComm must be initialized first",
                                     DUZ_RESULT_INVALID_STATE);
        if (DuzFailed(DUZGetAdapterInfo(mhDuzLib, mhAdapter, &mAdapterInfo)))
            return REVUD::LogFailure(FUNCTION, "Host information not found", DUZ_RESULT_NOT_FOUND);
        Terminate(mAdapterInfo.szAdapterName);
        Terminate(mAdapterInfo.szIpAddress0);

        mptrPage = new CZUZerIzazuAdapterPage(this);
        const DUZ_RESULT pageResult = CKPCAFCli::AddPage(mptrPage);
        if (DuzFailed(pageResult))
            return REVUD::LogFailure(FUNCTION, "Failed to add CLI page for adapter.", pageResult);
        return StartWorker();
    });
    if (DuzFailed(result))
        Clear();
    return result;
}

DUZ_RESULT CZUZerIzazuAdapter::StartWorker()
{
    // Before the first question goes out: an answer that finds no filter is lost.
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1;
    criterion.un32FilterMask = DUZ_FILTER_USER_CONTEXT1;
    criterion.un64UserContext1 = mhAdapter;
    DUZ_RESULT result = DUZCreateMsgFilter(mhDuzLib, 1, &criterion, &mhFilter);
    if (DuzFailed(result))
        return REVUD::LogFailure("CZUZerIzazuAdapter::Init", "Failed to create hostlib filter", result);
    mpDiscovery = std::make_unique<StackDiscovery>(*this, mhDuzLib, mAdapterInfo, mhAdapter);
    result = Start(0);
    if (!DuzFailed(result))
        StartDiscovery();
    return result;
}

DUZ_RESULT CZUZerIzazuAdapter::Clear()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    if (std::exchange(mfCleared, true))
        return DUZ_RESULT_OK;
    if (mptrPage) {
        mptrPage->SetEnabled(0);
        {
            // The console may be inside the page, and wait for this lock.
            const CKPCAFMutexAutoGiveGet unlock(&mMutex);
            CKPCAFCli::RemovePage(mptrPage);
        }
        mptrPage.Detach();
    }
    DUZ_RESULT result = DUZ_RESULT_OK;
    {
        const CKPCAFMutexAutoGiveGet unlock(&mMutex);
        Stop(0);
        if (mhFilter)
            DUZWakeMsgFilter(mhDuzLib, mhFilter);
        result = Stop(1);
    }
    mpDiscovery.reset();
    if (mhFilter)
        DUZDestroyMsgFilter(mhDuzLib, &mhFilter);
    if (std::exchange(mhDuzLib, nullptr))
        CKPCAFComm::ReleaseHostLibInstance();
    return result;
}

// --- The worker -------------------------------------------------------------------------------------------
void CZUZerIzazuAdapter::Run()
{
    while (!mfStop) {
        DUZ_MSG_HANDLE hMsg = nullptr;
        const DUZ_RESULT result = DUZReceiveMsg(mhDuzLib, mhFilter, 100, &hMsg);
        if (DuzFailed(result) && result != DUZ_RESULT_API_TIMEOUT &&
            result != DUZ_RESULT_API_FILTER_AWAKENED) {
            LogTrace(KPERR, "CZUZerIzazuAdapter::Run: Failed to read from filter (0x%08x)", result);
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
        const CKPCAFMutexAutoGetGive lock(&mMutex);
        if (hMsg) {
            HandleMsg(*hMsg);
            DUZReleaseMsg(mhDuzLib, &hMsg);
        }
        ReportIfDue();
    }
}

void CZUZerIzazuAdapter::HandleMsg(const _DUZ_MSG_HEADER& in_Msg)
{
    if (!mpDiscovery->HandleAnswer(in_Msg)) {
        LogTrace(KPERR, "CZUZerIzazuAdapter::Run: Unexpected message id (0x%08x) received",
                 in_Msg.MsgId.Get());
        return;
    }
    ScheduleReport();
}

// At once when everything is known. Late answers count, too: the main loop then hears of the adapter again.
void CZUZerIzazuAdapter::ScheduleReport()
{
    mfReportDue = true;
    mun32ReportTime = DUZGetClock() + (mpDiscovery->GetNbOpen() != 0 ? SILENCE_MS : 0);
}

void CZUZerIzazuAdapter::ReportIfDue()
{
    if (!mfReportDue || static_cast<std::int32_t>(DUZGetClock() - mun32ReportTime) < 0)
        return;
    if (mpDiscovery->GetNbOpen() != 0)
        LogTrace(KPERR, "<Sync> %s: %u answers are missing, going on with what was found", GetAdapterName(),
                 mpDiscovery->GetNbOpen());
    if (mfSynchronizeAgain) {
        StartDiscovery();
        return;
    }
    mfReady = true;
    mfReportDue = DuzFailed(SendAdapterNotifReady());
    mun32ReportTime = DUZGetClock() + RETRY_MS;
}

// --- What others ask for ----------------------------------------------------------------------------------
void CZUZerIzazuAdapter::StartDiscovery()
{
    mfReady = false;
    mfSynchronizeAgain = false;
    mpDiscovery->Start();
    ScheduleReport();
}

DUZ_RESULT CZUZerIzazuAdapter::Synchronize()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    if (!mpDiscovery)
        return DUZ_RESULT_NOT_INITIALIZED;
    // The answers of two discoveries couldn't be told apart.
    if (mfReady)
        StartDiscovery();
    else
        mfSynchronizeAgain = true;
    return DUZ_RESULT_OK;
}

std::uint32_t CZUZerIzazuAdapter::IsAdapterReady()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return mfReady;
}

std::uint32_t CZUZerIzazuAdapter::GetTuclModule()
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return mpDiscovery ? mpDiscovery->GetTuclModule() : 0;
}

bool CZUZerIzazuAdapter::GetEntityInformation(const CKPCAFString& in_strEntityName,
                                              CZUZerIzazuEntityParams* out_pEntity)
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return !DuzFailed(REVUD::CatchToResult("CZUZerIzazuAdapter::GetEntityInformation", [&] {
        const CZUZerIzazuEntityParams* const pStack =
            mpDiscovery ? mpDiscovery->Stacks().Find(in_strEntityName) : nullptr;
        if (!pStack)
            return DUZ_RESULT_NOT_FOUND;
        CZUZerIzazuEntityParams copy = *pStack;
        *out_pEntity = std::move(copy);
        return DUZ_RESULT_OK;
    }));
}

DUZ_RESULT CZUZerIzazuAdapter::ActivateAllTraces(const CZUZerIzazuCfgCmdLine& in_CmdLine)
{
    const CKPCAFMutexAutoGetGive lock(&mMutex);
    return REVUD::CatchToResult("CZUZerIzazuAdapter::ActivateAllTraces", [&] {
        if (!mpDiscovery)
            return DUZ_RESULT_OK;
        mpDiscovery->Stacks().First();
        while (const CZUZerIzazuEntityParams* const pStack = mpDiscovery->Stacks().Next()) {
            const TracedType& type = *std::ranges::find(TRACED_TYPES, pStack->mun32Type, &TracedType::Type);
            if (!(in_CmdLine.*type.pfTraced))
                continue;
            CKPCAFString strGroup = type.pszGroup;
            if (!in_CmdLine.mfRegroup || !type.pszGroup || (type.fIsdn && in_CmdLine.mfOldIsdn))
                strGroup.Format("%s_%s", GetAdapterName(), pStack->mstrGroupName.c_str());
            SendAdapterNotifActivateMonitoring(pStack->mstrEntityName, strGroup, pStack->mun32Port,
                                               type.fText ? 0 : in_CmdLine.mfPcap,
                                               in_CmdLine.mfCasr2Extended);
        }
        return DUZ_RESULT_OK;
    });
}

// --- Messages to the main loop ----------------------------------------------------------------------------
template <typename NOTIF, typename FILL>
DUZ_RESULT CZUZerIzazuAdapter::SendNotif(const char* in_pszFunction, std::uint32_t in_un32MsgId, FILL in_Fill)
{
    DUZ_MSG_HANDLE hMsg = nullptr;
    DUZ_RESULT result = DUZGetMsg(mhDuzLib, sizeof(NOTIF), &hMsg);
    if (DuzFailed(result))
        return REVUD::LogFailure(in_pszFunction, "DUZGetMsg failed", result);
    hMsg->MsgId = in_un32MsgId;
    hMsg->MsgType = DUZ_MSG_TYPE_NOTIFICATION;
    hMsg->hAdapter = DUZ_HOSTLIB_ADAPTER_HANDLE;
    hMsg->un32PayloadLength = sizeof(NOTIF);
    NOTIF& notif = *new (hMsg->Payload()) NOTIF{};
    notif.AdapterInfo = mAdapterInfo;
    in_Fill(notif);
    result = DUZSendMsg(mhDuzLib, &hMsg, nullptr);
    return DuzFailed(result) ? REVUD::LogFailure(in_pszFunction, "DUZSendMsg failed", result) : DUZ_RESULT_OK;
}

DUZ_RESULT CZUZerIzazuAdapter::SendAdapterNotifReady()
{
    LogTrace(KPMSG, "\033[36m<Sync> %s: NotifReady", GetAdapterName());
    return SendNotif<_ZUZERIZAZU_NOTIF_ADAPTER_READY>("CZUZerIzazuAdapter::SendAdapterNotifReady",
                                                      ZUZERIZAZU_NOTIF_ADAPTER_READY, [](auto&) {});
}

DUZ_RESULT CZUZerIzazuAdapter::SendAdapterNotifActivateMonitoring(const CKPCAFString& in_strEntityName,
                                                                  const CKPCAFString& in_strGroupName,
                                                                  std::uint32_t in_un32Port,
                                                                  std::uint32_t in_fCapFile,
                                                                  std::uint32_t in_fExtended)
{
    LogTrace(KPMSG, "\033[33mActivate traces on %s:%s in group=%s", GetAdapterName(),
             in_strEntityName.c_str(), in_strGroupName.c_str());
    return SendNotif<_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING>(
        "CZUZerIzazuAdapter::SendAdapterNotifActivateMonitoring", ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING,
        [&](_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING& notif) {
            Snprintf(notif.szEntityName, sizeof(notif.szEntityName), "%s", in_strEntityName.c_str());
            Snprintf(notif.szGroupName, sizeof(notif.szGroupName), "%s", in_strGroupName.c_str());
            notif.un32Port = in_un32Port;
            notif.fCapFile = in_fCapFile;
            notif.fExtended = in_fExtended;
        });
}
