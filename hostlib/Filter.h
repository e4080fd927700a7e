// One filter, the lists that the filters are on, and the way of a message into them.
// Everything here runs under the library's main lock unless it says otherwise.
#pragma once

#include "FilterGate.h"
#include "FilterQueue.h"
#include "hostlib/DuzFilterParams.h"
#include "utillib/DuzPlatform.h"

#include <atomic>
#include <memory>

struct _DUZ_PEER_CONTEXT;
struct DuzExclusiveFilter;

constexpr std::uint32_t DUZ_NO_QUEUE_LIMIT = 0xFFFFFFFF;
constexpr std::uint32_t DUZ_FILTER_DEBUG_TAG = 0x48414441; // "HADA"

// Filters that got messages from a batch and shall be signalled once at its end.
struct DuzFilterBatch {
    DuzFilterContext* pFirst = nullptr;
    DuzFilterContext* pLast = nullptr;
};

// The fields are grouped by who writes them, so that senders and receivers rarely wait for each other's
// cache lines.
struct DuzFilterContext {
    // --- what every dispatched message reads ---
    DuzFilterContext* pNext = nullptr; // on the active regular, active implicit or free implicit list
    std::atomic<bool> fActive = false;
    bool fImplicit = false;
    std::uint32_t un32QueueLimit = DUZ_NO_QUEUE_LIMIT;
    // Negative criteria first, each kind in the order given.
    std::uint32_t un32NbParams = 0;
    std::uint32_t un32NbNegative = 0;
    std::unique_ptr<_DUZ_FILTER_PARAMS[]> aParams;
    std::uint32_t un32Number = 0;
    _DUZ_FILTER_CALLBACK_PARAMS Callbacks{};

    // Awaited by blocked threads only; see DuzFilterWait().
    DUZ_EVENT hEvent = nullptr;

    // Keys that the filter has claimed.
    DuzExclusiveFilter* pFirstClaim = nullptr;

    // Where the application created it, for leak warnings.
    bool fStamped = false;
    const char* pszFile = "";
    std::uint32_t un32Line = 0;
    std::uint32_t un32DebugTag1 = 0;
    std::uint32_t un32DebugTag2 = 0;

    std::atomic<std::uint32_t> un32LastTick = 0; // library clock; 0 = none

    // --- written now and then, under the main lock ---
    alignas(64) std::atomic<std::uint32_t> un32NbQueuedMax = 0; // without the lock
    // Read by the statistics.
    std::uint32_t fError = 0;
    DUZ_RESULT ErrorResult = DUZ_RESULT_API_OK;
    DuzFilterBatch* pBatch = nullptr; // the batch whose list the filter is on
    DuzFilterContext* pNextInBatch = nullptr;

    // A wake reaches every thread that is blocked at that moment; with none blocked it stays for the next
    // call. Guarded by the main lock.
    std::atomic<std::uint32_t> un32NbBlocked = 0; // threads that wait for the event; read by senders
    std::uint32_t un32NbWoken = 0;        // those of them that a wake has reached and that have not left yet
    std::uint64_t un64WakeGeneration = 0; // one more for each wake
    bool fWakePending = false;
    DUZ_RESULT WakeResult = DUZ_RESULT_API_FILTER_AWAKENED;

    DuzFilterQueue Queue;

    // --- written by receivers ---
    // Threads inside a receive or wait call (DuzFilterUser); whoever destroys the filter wakes them and waits
    // for 0.
    alignas(64) std::atomic<std::uint32_t> un32NbUsers = 0;
    std::atomic<bool> fDying = false;
    std::uint64_t un64LastCallbackMs = 0;
    std::atomic<std::uint64_t> un64NbReceiveWithMsg = 0;
    std::atomic<std::uint64_t> un64NbReceiveWithoutMsg = 0;

    // The thread that last received here with a time-out. Messages that this very thread sends with the
    // filter named for coalescing wait here, the newest first, until the next receive call on the filter.
    std::atomic<std::uint64_t> un64WaitingThread = 0; // 0 = none; see DuzThisThread()
    std::atomic<DUZ_MSG_HANDLE> hPendingSend = nullptr;
};

// Held by a thread for the whole of a receive or wait call: the filter stays until it has left.
class DuzFilterUser {
  public:
    explicit DuzFilterUser(DuzFilterContext* in_pFilter) : mpFilter(in_pFilter)
    {
        mpFilter->un32NbUsers.fetch_add(1);
    }
    ~DuzFilterUser() { mpFilter->un32NbUsers.fetch_sub(1); }
    DuzFilterUser(const DuzFilterUser&) = delete;
    DuzFilterUser& operator=(const DuzFilterUser&) = delete;

  private:
    DuzFilterContext* mpFilter;
};

struct DuzFilterList {
    DuzFilterContext* pFirst = nullptr;
    DuzFilterContext* pLast = nullptr;
    std::atomic<std::uint32_t> un32LastLeakCheck = 0; // library clock
};

struct DuzFilterTable {
    DuzFilterGate Gate;
    DuzFilterList Regular; // active, in the order of activation
    DuzFilterList Implicit;
    DuzFilterList FreeImplicit;
    std::uint32_t un32LastNumber = 0;
};

// A number of the calling thread that no other living thread has; never 0.
std::uint64_t DuzThisThread();

DUZ_RESULT DuzFilterInit(DUZ_LIB_HANDLE in_hLib);
void DuzFilterUninit(DUZ_LIB_HANDLE in_hLib);

DUZ_RESULT DuzFilterCreate(DUZ_LIB_HANDLE in_hLib, std::uint32_t in_un32NbParams,
                           _DUZ_FILTER_PARAMS* io_aParams, DuzFilterContext** out_ppFilter);
DUZ_RESULT DuzFilterModify(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter,
                           std::uint32_t in_un32NbParams, _DUZ_FILTER_PARAMS* io_aParams,
                           const _DUZ_FILTER_CALLBACK_PARAMS* in_pCallbackParams);
DUZ_RESULT DuzFilterActivate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
DUZ_RESULT DuzFilterDeactivate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter,
                               std::uint32_t* out_pun32NbFreed);
// Wakes whoever is blocked on the filter and gives the main lock up until they have left.
DUZ_RESULT DuzFilterDestroy(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
// Whether a handle still stands for the filter with this number. Never reads a filter that has gone.
bool DuzFilterIsActive(DUZ_LIB_HANDLE in_hLib, const DuzFilterContext* in_pFilter,
                       std::uint32_t in_un32Number);
// in_hAdapter 0: every message.
DUZ_RESULT DuzFilterFlush(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, std::uint32_t* out_pun32Count,
                          DUZ_ADAPTER_HANDLE in_hAdapter);
void DuzFiltersFlushAdapter(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DuzFilterList& in_List);

DUZ_RESULT DuzFilterImplicitCreate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext** out_ppFilter);
DUZ_RESULT DuzFilterImplicitAllocate(DUZ_LIB_HANDLE in_hLib, DuzFilterContext** out_ppFilter);
DUZ_RESULT DuzFilterImplicitRelease(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);
void DuzHostAwakeImplictitFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer);

// Blocks until the filter holds a message (DUZ_RESULT_API_OK), a wake (its result), the deadline on
// DuzGetClock64() (DUZ_RESULT_API_TIMEOUT) or the end of the filter (DUZ_RESULT_API_INVALID_FIL_HANDLE). A
// deadline that has passed, such as 0, only looks. Called with the main lock, which is given up while the
// thread sleeps, and inside a DuzFilterUser. Another receiver may be faster with the message: whoever finds
// none calls again.
constexpr std::uint64_t DUZ_NO_DEADLINE = UINT64_MAX;
DUZ_RESULT DuzFilterWait(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter,
                         std::uint64_t in_un64DeadlineMs);
// Wakes the threads blocked on the filter, or the next one that comes; they return in_Result.
void DuzFilterWake(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, DUZ_RESULT in_Result);
// For a filter that goes: wakes its threads, lets nobody wait any more, and gives the main lock up until they
// have left.
void DuzFilterExpelUsers(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter);

// Whether every test that the criterion names passes.
bool DuzFilterSatisfies(const _DUZ_MSG_HEADER& in_Msg, const _DUZ_FILTER_PARAMS& in_Criterion);
// Offers a message to one filter (in_pSingle) or to a list; io_phMsg becomes null when a filter took it.
void DuzMsgDispatchToFilters(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer,
                             DuzFilterContext* in_pSingle, DuzFilterList* in_pList, DuzFilterBatch* io_pBatch,
                             DUZ_MSG_HANDLE* io_phMsg);
// The same for a message of this host, without the main lock, when exactly one regular filter selects it and
// nothing else has to be done. False: the message has not gone anywhere.
bool DuzMsgDispatchQuickly(DUZ_LIB_HANDLE in_hLib, DUZ_MSG_HANDLE in_hMsg);
void DuzMsgPostToFilter(DUZ_LIB_HANDLE in_hLib, _DUZ_PEER_CONTEXT* in_pPeer, DuzFilterContext* in_pFilter,
                        DUZ_MSG_HANDLE* io_phMsg, DuzFilterBatch* io_pBatch);
// Somebody shall look at the filter's queue: at the end of the batch when there is one.
void DuzFilterAnnounce(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, DuzFilterBatch* io_pBatch);
// Signals every filter of the batch once.
void DuzFilterBatchSignal(DUZ_LIB_HANDLE in_hLib, DuzFilterBatch& io_Batch);
// Accounting for a message that has left a queue. May run without the main lock: it takes it itself for a
// message that came from a peer.
void DuzFilterUpdateMsgPopStats(DUZ_LIB_HANDLE in_hLib, DuzFilterContext* in_pFilter, DUZ_MSG_HANDLE in_hMsg,
                                bool in_fNotify);
