// The main loop: takes what comes for the controller, and does what is due from time to time.
#include "CZUZerIzazu.h"
#include "CZUZerIzazuPage.h"
#include "FieldString.h"
#include "classes/common/RevudLog.h"
#include "hostlib/DuzApi.h"
#include "utillib/DuzPlatform.h"

#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <memory>
#include <mutex>
#include <span>
#include <thread>
#include <utility>

namespace {

constexpr std::uint32_t PERIOD_MS = 1000;
constexpr std::uint32_t BATCH = 256;
constexpr std::uint32_t RECEIVE_TIMEOUT_MS = 100; // bounds how late the quit flag is seen

struct AdapterAdded {
    std::uint8_t aun8Zero[8];
    _DUZ_ADAPTER_INFO Info;
};
struct AdapterRemoved {
    std::uint8_t aun8Zero[8];
    be32 hAdapter;
    _DUZ_ADAPTER_INFO Info;
};
static_assert(offsetof(AdapterAdded, Info.szAdapterName) == 288);
static_assert(offsetof(AdapterRemoved, Info.szAdapterName) == 292);

_DUZ_FILTER_PARAMS WithGroup(std::uint32_t in_un32MsgId)
{
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1;
    criterion.un32FilterMask = DUZ_FILTER_MSG_GROUP;
    criterion.MsgGroup = in_un32MsgId >> 16;
    return criterion;
}

_DUZ_FILTER_PARAMS WithId(std::uint32_t in_un32MsgId)
{
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1;
    criterion.un32FilterMask = DUZ_FILTER_MSG_ID;
    criterion.MsgId = in_un32MsgId;
    return criterion;
}

_DUZ_FILTER_PARAMS ResponsesTo(std::uint64_t in_un64UserContext)
{
    _DUZ_FILTER_PARAMS criterion{};
    criterion.un32Version = 1;
    criterion.un32FilterMask = DUZ_FILTER_MSG_TYPE | DUZ_FILTER_USER_CONTEXT1;
    criterion.MsgTypeMask = DUZ_MSG_TYPE_RESPONSE;
    criterion.un64UserContext1 = in_un64UserContext;
    return criterion;
}

} // namespace

DUZ_RESULT CZUZerIzazu::CreateFilter()
{
    _DUZ_FILTER_PARAMS aCriteria[] = {
        WithGroup(ZUZERIZAZU_NOTIF_ADAPTER_READY),     WithId(DUZ_MSG_ID_API_NOTIF_ADAPTER_ADDED),
        WithId(DUZ_MSG_ID_API_NOTIF_ADAPTER_REMOVED),  ResponsesTo(mun64UserContext),
        WithGroup(KPB_MSG_ID_TSI_CTR_NOTIF_SS7_TRACE), WithId(KPB_MSG_ID_TUCL_NOTIF_TRACE),
        WithGroup(KPB_MSG_ID_SIGTRACE_OP_ALLOC),
    };
    return DUZCreateMsgFilter(mhDuzLib, std::size(aCriteria), aCriteria, &mhFilter);
}

DUZ_RESULT CZUZerIzazu::MainLoop()
{
    constexpr const char* FUNCTION = "CZUZerIzazu::MainLoop";
    return REVUD::CatchToResult(FUNCTION, [&] {
        const CKPCAFMutexAutoGetGive lock(&mMutex);
        if (mCmdLine.mun32DurationMs == 0) {
            mfQuit = 1;
            LogTrace(KPMSG, "Test duration is 0, do nothing!!!!");
            return DUZ_RESULT_OK;
        }
        // Stays until the traces are switched off. It is told of the adapters that are there already.
        const DUZ_RESULT result = CreateFilter();
        if (DuzFailed(result))
            return REVUD::LogFailure(FUNCTION, "Failed to create hostlib filter", result);
        std::jthread clock;
        if (mCmdLine.mun32DurationMs != ZUZERIZAZU_DURATION_NO_LIMIT)
            clock = std::jthread([this](const std::stop_token& in_Stop) { QuitWhenDue(in_Stop); });
        mun32LastPeriodMs = DUZGetClock();
        while (!mfQuit) {
            ReceiveMsgs();
            DoPeriodically();
        }
        return DUZ_RESULT_OK;
    });
}

// Has a thread of its own: the main loop may be waiting for a reader of the standard output, and only the
// quit flag ends that.
void CZUZerIzazu::QuitWhenDue(const std::stop_token& in_Stop)
{
    std::mutex mutex;
    std::unique_lock lock(mutex);
    std::condition_variable_any stopped;
    const std::uint32_t un32RunningMs = std::min(mptrPage->GetRunningMs(), mCmdLine.mun32DurationMs);
    stopped.wait_for(lock, in_Stop, std::chrono::milliseconds(mCmdLine.mun32DurationMs - un32RunningMs),
                     [] { return false; });
    if (in_Stop.stop_requested() || mfQuit.exchange(1) != 0)
        return;
    LogTrace(KPMSG, "Test duration (%u) completed, quitting application!", mCmdLine.mun32DurationMs / 1000);
}

std::uint32_t CZUZerIzazu::ReceiveMsgs()
{
    DUZ_MSG_HANDLE ahMsg[BATCH];
    std::uint32_t un32NbMsg = BATCH;
    {
        const CKPCAFMutexAutoGiveGet unlock(&mMutex);
        // With nothing to send; it takes more at once than the plain call.
        const DUZ_RESULT result =
            DUZSendReceiveMsgMultiple(mhDuzLib, 0, nullptr, mhFilter, RECEIVE_TIMEOUT_MS, &un32NbMsg, ahMsg);
        if (DuzFailed(result) && result != DUZ_RESULT_API_TIMEOUT &&
            result != DUZ_RESULT_API_FILTER_AWAKENED) {
            LogTrace(KPERR, "CZUZerIzazu::MainLoop: Failed to read from filter (0x%08x)", result);
            std::this_thread::sleep_for(std::chrono::seconds(1));
        }
    }
    for (DUZ_MSG_HANDLE& hMsg : std::span(ahMsg, un32NbMsg)) {
        HandleMsg(*hMsg);
        DUZReleaseMsg(mhDuzLib, &hMsg);
    }
    if (mCmdLine.mfStdout && un32NbMsg != 0)
        FlushGroups(); // somebody watches live
    return un32NbMsg;
}

// --- What is due from time to time ------------------------------------------------------------------------
void CZUZerIzazu::DoPeriodically()
{
    const std::uint32_t un32Now = DUZGetClock();
    if (un32Now - mun32LastPeriodMs < PERIOD_MS)
        return;
    mun32LastPeriodMs = un32Now;
    FlushGroups();
    ReportDropped();
    if (mCmdLine.mfStdout)
        CheckStandardOutput();
}

void CZUZerIzazu::FlushGroups()
{
    mGroups.First();
    while (CZUZerIzazuGrp* const pGroup = mGroups.Next())
        pGroup->FlushIdle();
}

void CZUZerIzazu::CheckStandardOutput()
{
    pollfd output{STDOUT_FILENO, 0, 0}; // asks for errors only
    if (poll(&output, 1, 0) <= 0)
        return;
    mfQuit = 1;
    std::fputs("CZUZerIzazu::MainLoop: stdout broken pipe condition detected, quitting application.\n\n",
               stderr);
}

// A flood of bad messages makes one line a second.
void CZUZerIzazu::ReportDropped()
{
    if (const std::uint32_t un32Nb = std::exchange(mun32NbMalformed, 0); un32Nb != 0)
        LogTrace(KPERR, "%u malformed messages dropped, the last with id 0x%08x", un32Nb,
                 mun32LastMalformedId);
    if (const std::uint32_t un32Nb = std::exchange(mun32NbStray, 0); un32Nb != 0)
        LogTrace(KPERR, "Adapter handle not found, %u notifications dropped", un32Nb);
}

// --- Adapters come and go ---------------------------------------------------------------------------------
void CZUZerIzazu::HandleAdapterAdded(const _DUZ_MSG_HEADER& in_Msg)
{
    const auto* const pAdded = DuzPayload(&in_Msg, in_Msg.un32Length).As<AdapterAdded>();
    if (!pAdded)
        return DropMalformed(in_Msg);
    if (mfStopping)
        return;
    KnownAdapter* const pKnown = mAdapters.Alloc({}, FieldString(pAdded->Info.szAdapterName));
    if (!pKnown) {
        LogTrace(KPERR, "Too many adapters detected (or increase max adapters)");
        return;
    }
    pKnown->mpAdapter = std::make_unique<CZUZerIzazuAdapter>();
    if (DuzFailed(pKnown->mpAdapter->Init(pAdded->Info.hAdapter)))
        FreeAdapter(*pKnown);
}

void CZUZerIzazu::HandleAdapterRemoved(const _DUZ_MSG_HEADER& in_Msg)
{
    const auto* const pRemoved = DuzPayload(&in_Msg, in_Msg.un32Length).As<AdapterRemoved>();
    if (!pRemoved)
        return DropMalformed(in_Msg);
    if (KnownAdapter* const pKnown = mAdapters.Find(FieldString(pRemoved->Info.szAdapterName)))
        FreeAdapter(*pKnown);
}

// Its entities stay in their groups, and are traced again when it comes back.
void CZUZerIzazu::FreeAdapter(KnownAdapter& io_Known)
{
    std::unique_ptr<CZUZerIzazuAdapter> pAdapter = std::move(io_Known.mpAdapter);
    mAdapters.Free({}, &io_Known);
    mIndex.RemoveAdapter(pAdapter->GetAdapterHandle());
    ForEachEntity([&](CZUZerIzazuGrp&, CZUZerIzazuEntityParams& io_Entity) {
        if (io_Entity.mstrAdapterName == pAdapter->GetAdapterName())
            io_Entity.mfActive = false;
    });
    // Its threads have to end first, and the console may be waiting for this lock inside its page.
    const CKPCAFMutexAutoGiveGet unlock(&mMutex);
    pAdapter.reset();
}
