// One adapter that the tool has met. A worker thread asks it for its signalling stacks and tells the main
// loop, by messages to this host, when they are known; the main loop never waits for an adapter.
#pragma once

#include "CZUZerIzazuEntityParams.h"
#include "TraceMessages.h"
#include "classes/common/CKPCAFMutex.h"
#include "classes/common/CKPCAFPtr.h"
#include "classes/common/CKPCAFThread.h"
#include "classes/log/CKPCAFLogTrace.h"
#include "hostlib/DuzFilterParams.h"
#include "hostlib/DuzPeerInfo.h"

#include <memory>

class CZUZerIzazuAdapterPage;
class CZUZerIzazuCfgCmdLine;
class StackDiscovery;

// --- What the main loop is told -------------------------------------------------------------------------
// The adapter's stacks are known. It may come again: after each discovery, and when late answers came in.
struct _ZUZERIZAZU_NOTIF_ADAPTER_READY {
    std::uint8_t aun8Zero[8];
    _DUZ_ADAPTER_INFO AdapterInfo;
    std::uint8_t aun8Zero2[4];
};
static_assert(sizeof(_ZUZERIZAZU_NOTIF_ADAPTER_READY) == 424);
static_assert(offsetof(_ZUZERIZAZU_NOTIF_ADAPTER_READY, AdapterInfo) == 8);

// One of its stacks shall be traced.
struct _ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING {
    std::uint8_t aun8Zero[8];
    _DUZ_ADAPTER_INFO AdapterInfo;
    char szEntityName[128];
    char szGroupName[128];
    be32 un32Port;
    be32 fCapFile;  // pcap, not text
    be32 fExtended; // CAS R2 with call states
};
static_assert(sizeof(_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING) == 688);
static_assert(offsetof(_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING, szEntityName) == 420);
static_assert(offsetof(_ZUZERIZAZU_NOTIF_ACTIVATE_MONITORING, un32Port) == 676);

class CZUZerIzazuAdapter : public CKPCAFLogTrace, public CKPCAFThread {
  public:
    CZUZerIzazuAdapter();
    ~CZUZerIzazuAdapter() override;

    // Starts the worker and the first discovery. After a failure the object is of no more use.
    DUZ_RESULT Init(DUZ_ADAPTER_HANDLE in_hAdapter);
    // Stops the worker and lets go of everything; for good.
    DUZ_RESULT Clear();

    // Forgets the stacks and asks again. While a discovery runs, the next one waits for its end.
    DUZ_RESULT Synchronize();
    std::uint32_t IsAdapterReady();
    // False, with the record untouched, when the adapter has no stack of that name.
    bool GetEntityInformation(const CKPCAFString& in_strEntityName, CZUZerIzazuEntityParams* out_pEntity);

    // Asks the main loop to trace every stack whose protocol the command line names.
    DUZ_RESULT ActivateAllTraces(const CZUZerIzazuCfgCmdLine& in_CmdLine);
    DUZ_RESULT SendAdapterNotifReady();
    DUZ_RESULT SendAdapterNotifActivateMonitoring(const CKPCAFString& in_strEntityName,
                                                  const CKPCAFString& in_strGroupName,
                                                  std::uint32_t in_un32Port, std::uint32_t in_fCapFile,
                                                  std::uint32_t in_fExtended);

    // These don't change after Init.
    DUZ_ADAPTER_HANDLE GetAdapterHandle() const { return mhAdapter; }
    const _DUZ_ADAPTER_INFO& GetAdapterInfo() const { return mAdapterInfo; }
    const char* GetAdapterName() const { return mAdapterInfo.szAdapterName; }
    // The module that IP traces are asked of; 0 while none is known.
    std::uint32_t GetTuclModule();

  private:
    friend class CZUZerIzazuAdapterPage;

    void Run() override;
    DUZ_RESULT StartWorker();
    void StartDiscovery();
    void ScheduleReport();
    void HandleMsg(const _DUZ_MSG_HEADER& in_Msg);
    void ReportIfDue();
    template <typename NOTIF, typename FILL>
    DUZ_RESULT SendNotif(const char* in_pszFunction, std::uint32_t in_un32MsgId, FILL in_Fill);

    // Guards everything below, once Init has returned. The controller's lock is taken before it, and never
    // while it is held.
    CKPCAFMutex mMutex;
    bool mfCleared = false;
    bool mfReady = false;
    bool mfSynchronizeAgain = false;
    bool mfReportDue = false;          // the main loop doesn't know yet what was found
    std::uint32_t mun32ReportTime = 0; // when it is told, even if answers are missing
    DUZ_LIB_HANDLE mhDuzLib = nullptr;
    DUZ_ADAPTER_HANDLE mhAdapter = 0;
    DUZ_FILTER_HANDLE mhFilter = nullptr;
    _DUZ_ADAPTER_INFO mAdapterInfo{};
    CKPCAFPtr<CZUZerIzazuAdapterPage> mptrPage;
    std::unique_ptr<StackDiscovery> mpDiscovery;
};
