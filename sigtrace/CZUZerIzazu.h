// The controller: owns the adapters and the trace groups, and runs the main loop, in which everything about
// them happens. There is one in the process.
//
// What it does lies in one file for each subject: CZUZerIzazu (start and end), CZUZerIzazuMainLoop,
// CZUZerIzazuActivation (which entities are traced) and CZUZerIzazuNotif (what the adapters send of them).
#pragma once

#include "CZUZerIzazuAdapter.h"
#include "CZUZerIzazuCfgCmdLine.h"
#include "CZUZerIzazuGrp.h"
#include "Configuration.h"
#include "EntityIndex.h"
#include "classes/common/CKPCAFMutex.h"
#include "classes/common/CKPCAFPool.h"
#include "classes/common/CKPCAFPtr.h"
#include "classes/log/CKPCAFLogTrace.h"
#include "hostlib/DuzFilterParams.h"
#include "hostlib/DuzPeerInfo.h"

#include <atomic>
#include <cstdint>
#include <memory>
#include <stop_token>

class CZUZerIzazuPage;

class CZUZerIzazu : public CKPCAFLogTrace {
  public:
    explicit CZUZerIzazu(const CZUZerIzazuCfgCmdLine& in_CmdLine);
    ~CZUZerIzazu() override;

    DUZ_RESULT Init();
    // Returns when the quit flag is set.
    DUZ_RESULT MainLoop();
    // Switches the traces off, records what comes until then, and takes everything down; for good.
    DUZ_RESULT Clear();

    // A file with any error changes nothing. The adapters are asked for their stacks again.
    DUZ_RESULT ReloadConfig();
    CKPCAFString& GetConfigFilePath();

    // The entity belongs to the group, and is gone afterwards. Does nothing while its adapter is away.
    DUZ_RESULT DetachEntity(CZUZerIzazuGrp& io_Group, CZUZerIzazuEntityParams& io_Entity);

  private:
    friend class CZUZerIzazuPage;
    friend class CZUZerIzazuTest;

    struct KnownAdapter {
        std::unique_ptr<CZUZerIzazuAdapter> mpAdapter;
        std::uint32_t mun32NbOpenRequests = 0; // to switch a trace on or off
    };

    // --- start and end ---
    DUZ_RESULT InitalizeApplication();
    DUZ_RESULT CheckWhatToTrace();
    void StopTraces();

    // --- the main loop ---
    DUZ_RESULT CreateFilter();
    void QuitWhenDue(const std::stop_token& in_Stop);
    // How many there were.
    std::uint32_t ReceiveMsgs();
    void HandleMsg(const _DUZ_MSG_HEADER& in_Msg);
    void DoPeriodically();
    void FlushGroups();
    void CheckStandardOutput();
    void ReportDropped();
    void HandleAdapterAdded(const _DUZ_MSG_HEADER& in_Msg);
    void HandleAdapterRemoved(const _DUZ_MSG_HEADER& in_Msg);
    void FreeAdapter(KnownAdapter& io_Known);

    // --- which entities are traced ---
    void HandleNotifAdapterReady(const _DUZ_MSG_HEADER& in_Msg);
    void HandleNotifActivateMonitoring(const _DUZ_MSG_HEADER& in_Msg);
    // The entity gets its identifier. A trusted group name is the operator's own.
    DUZ_RESULT AttachEntityToGroup(CZUZerIzazuAdapter& in_Adapter, CZUZerIzazuEntityParams& io_Entity,
                                   bool in_fTrustedName);
    CZUZerIzazuGrp* CreateGroup(const CZUZerIzazuEntityParams& in_Entity, bool in_fTrustedName);
    void ResumeTraces(CZUZerIzazuAdapter& in_Adapter);
    void SwitchOn(CZUZerIzazuAdapter& in_Adapter, CZUZerIzazuGrp& io_Group,
                  CZUZerIzazuEntityParams& io_Entity);
    DUZ_RESULT ActivateEntityTraces(CZUZerIzazuAdapter& in_Adapter, CZUZerIzazuEntityParams& io_Entity,
                                    std::uint32_t in_fOn);
    template <typename REQUEST>
    DUZ_RESULT SendRequest(CZUZerIzazuAdapter& in_Adapter, std::uint32_t in_un32MsgId,
                           const REQUEST& in_Request, std::uint64_t in_un64UserContext2 = 0);
    std::uint32_t GetNextEntityId() { return mun32NextEntityId++; }
    KnownAdapter* FindAdapter(DUZ_ADAPTER_HANDLE in_hAdapter);
    template <typename WORK> void ForEachEntity(WORK&& in_Work);

    // --- what the adapters send ---
    void HandleOpAnswer(const _DUZ_MSG_HEADER& in_Msg);
    void HandleTsiCtrNotifSs7Trace(const _DUZ_MSG_HEADER& in_Msg);
    void HandleTsiCtrNotifIsdnTrace(const _DUZ_MSG_HEADER& in_Msg);
    void HandleTuclNotifTrace(const _DUZ_MSG_HEADER& in_Msg);
    template <typename NOTIF, auto WRITE> void HandleCasr2Notif(const _DUZ_MSG_HEADER& in_Msg);
    void DropMalformed(const _DUZ_MSG_HEADER& in_Msg);
    void DropStray(const _DUZ_MSG_HEADER& in_Msg);

    // Guards everything below. Taken before an adapter's own lock. The main loop gives it up only while it
    // waits, and around calls that wait for threads that may need it.
    CKPCAFMutex mMutex;
    CZUZerIzazuCfgCmdLine mCmdLine;
    Configuration mConfiguration;
    CKPCAFGlobalsParams mGlobalsParams;
    DUZ_LIB_HANDLE mhDuzLib = nullptr;
    DUZ_FILTER_HANDLE mhFilter = nullptr;
    _DUZ_HOST_INFO mHostInfo{};
    std::uint32_t mun32GwPort = 0;
    CKPCAFPtr<CZUZerIzazuPage> mptrPage;
    std::atomic<std::uint32_t> mfQuit{0}; // others set it without the lock, signal handlers too
    bool mfStopping = false;              // nothing is switched on any more
    bool mfCleared = false;
    std::uint32_t mun32NextEntityId = 1;
    // Comes back in the answers to this process's requests.
    const std::uint64_t mun64UserContext;
    std::uint32_t mun32RxPackets = 0; // CAS R2 events aside
    std::uint32_t mun32LastPeriodMs = 0;
    std::uint32_t mun32NbMalformed = 0; // since the last report
    std::uint32_t mun32LastMalformedId = 0;
    std::uint32_t mun32NbStray = 0; // since the last report

    CKPCAFPool<KnownAdapter> mAdapters; // by name
    CKPCAFPool<CZUZerIzazuGrp> mGroups; // by name
    EntityIndex mIndex;
};

template <typename WORK> void CZUZerIzazu::ForEachEntity(WORK&& in_Work)
{
    mGroups.First();
    while (CZUZerIzazuGrp* const pGroup = mGroups.Next())
        for (const auto& pEntity : pGroup->mEntities)
            in_Work(*pGroup, *pEntity);
}
