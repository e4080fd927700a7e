#include "hostlib/DuzCoalescingQueue.h"

#include "Trace.h"
#include "hostlib/DuzDebugApi.h"

#include <algorithm>
#include <memory>
#include <new>

struct DuzCoalescingQueue {
    _DUZ_COALESCING_QUEUE_PARAMS Params{};
    std::uint32_t un32NbReceived = 0; // by the last receive call
    std::uint32_t un32NbPending = 0;
    std::unique_ptr<DUZ_MSG_HANDLE[]> ahPending;
};

namespace {

// The opposite of a guard: gives the owner's mutex back for a scope.
class OwnerAway {
  public:
    explicit OwnerAway(DUZ_CRITICAL_SECTION in_hMutex) : mhMutex(in_hMutex)
    {
        if (mhMutex)
            DUZ_CRITICAL_SECTION_LEAVE(mhMutex);
    }
    ~OwnerAway()
    {
        if (mhMutex)
            DUZ_CRITICAL_SECTION_ENTER(mhMutex);
    }
    OwnerAway(const OwnerAway&) = delete;
    OwnerAway& operator=(const OwnerAway&) = delete;

  private:
    DUZ_CRITICAL_SECTION mhMutex;
};

} // namespace

DUZ_COALESCING_QUEUE DuzApiCoalescingQueueCreate(DUZ_LIB_HANDLE in_hLib,
                                                 const _DUZ_COALESCING_QUEUE_PARAMS* in_pQueueParams)
{
    const auto Fail = [in_hLib](const char* pszReason) {
        DUZ_LOG_ERR(in_hLib, "DuzApiCoalescingQueueCreate: %s\n", pszReason);
        return nullptr;
    };
    if (!in_hLib)
        return nullptr;
    if (!in_pQueueParams)
        return Fail("in_pCoalescingQueueParams cannot be NULL");
    if (in_pQueueParams->un32QueueSize == 0)
        return Fail("un32QueueSize cannot be 0");
    std::unique_ptr<DuzCoalescingQueue> queue(new (std::nothrow) DuzCoalescingQueue);
    if (!queue)
        return Fail("calloc failed to allocate coalescing queue");
    queue->Params = *in_pQueueParams;
    queue->ahPending.reset(new (std::nothrow) DUZ_MSG_HANDLE[in_pQueueParams->un32QueueSize]{});
    if (!queue->ahPending)
        return Fail("calloc failed to allocate pahTxPendingMessages");
    return queue.release();
}

DUZ_RESULT DuzApiCoalescingQueueDestroy(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue)
{
    if (!in_hLib)
        return DUZ_RESULT_API_NULL_PARAM;
    if (!in_hQueue)
        return DuzLogFailure(in_hLib, "DuzApiCoalescingQueueDestroy", "in_hQueue cannot be NULL",
                             DUZ_RESULT_API_NULL_PARAM);
    const std::unique_ptr<DuzCoalescingQueue> queue(in_hQueue);
    for (std::uint32_t i = 0; i < queue->un32NbPending; ++i)
        (void)DUZReleaseMsgDbg(in_hLib, &queue->ahPending[i], __FILE__, __LINE__);
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzApiCoalescingAddMsgInternal(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                          DUZ_MSG_HANDLE in_hMsg, const char* in_pszFile,
                                          std::uint32_t in_un32Line)
{
    if (in_hQueue->un32NbPending == in_hQueue->Params.un32QueueSize)
        (void)DuzApiCoalescingKickInternal(in_hLib, in_hQueue, in_pszFile, in_un32Line);
    in_hQueue->ahPending[in_hQueue->un32NbPending++] = in_hMsg;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzApiCoalescingKickInternal(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                        const char* in_pszFile, std::uint32_t in_un32Line)
{
    if (in_hQueue->un32NbPending > 0)
        (void)DUZSendMsgMultipleDbg(in_hLib, in_hQueue->un32NbPending, in_hQueue->ahPending.get(), in_pszFile,
                                    in_un32Line);
    in_hQueue->un32NbPending = 0;
    return DUZ_RESULT_API_OK;
}

DUZ_RESULT DuzApiCoalescingReceiveMsgInternal(DUZ_LIB_HANDLE in_hLib, DUZ_COALESCING_QUEUE in_hQueue,
                                              std::uint32_t in_un32TimeoutMs, std::uint32_t* io_pun32NbMsg,
                                              DUZ_MSG_HANDLE* out_ahMsg, const char* in_pszFile,
                                              std::uint32_t in_un32Line)
{
    std::uint32_t un32Nb = *io_pun32NbMsg;
    *io_pun32NbMsg = 0;
    in_hQueue->un32NbReceived = 0;
    (void)DuzApiCoalescingKickInternal(in_hLib, in_hQueue, in_pszFile, in_un32Line);

    DUZ_RESULT result;
    {
        const DUZ_FILTER_HANDLE hFilter = in_hQueue->Params.hFilter;
        const OwnerAway away(in_hQueue->Params.hMutex);
        result = DUZSendReceiveMsgMultipleDbg(in_hLib, 0, nullptr, hFilter, in_un32TimeoutMs, &un32Nb,
                                              out_ahMsg, in_pszFile, in_un32Line);
    }
    if (DuzFailed(result))
        un32Nb = 0;
    *io_pun32NbMsg = un32Nb;
    in_hQueue->un32NbReceived = un32Nb;
    return result;
}

DUZ_RESULT DuzApiCoalescingRetrieveMsgsToSend(DUZ_LIB_HANDLE, DUZ_COALESCING_QUEUE in_hQueue,
                                              std::uint32_t* out_pun32Count, DUZ_MSG_HANDLE* out_ahMsg)
{
    if (out_pun32Count)
        *out_pun32Count = in_hQueue->un32NbPending;
    if (out_ahMsg) {
        std::copy_n(in_hQueue->ahPending.get(), in_hQueue->un32NbPending, out_ahMsg);
        in_hQueue->un32NbPending = 0;
    }
    return DUZ_RESULT_API_OK;
}
